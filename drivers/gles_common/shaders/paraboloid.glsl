// All directions in one picture, twice as high as it is wide: ahead (+z) in its first half, behind in the second.
vec2 paraboloid_uv(vec3 direction) {
	vec3 normal = normalize(direction);
	vec2 uv = normal.xy / (1.0 + abs(normal.z)) * vec2(0.5, 0.25) + vec2(0.5, 0.25);
	return vec2(uv.x, normal.z < 0.0 ? 1.0 - uv.y : uv.y);
}
