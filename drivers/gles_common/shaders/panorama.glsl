// The whole surroundings in one picture: longitude across, latitude from the top down.
vec2 panorama_uv(vec3 direction) {
	const float PI = 3.14159265359;
	float longitude = atan(direction.x, direction.z);
	if (longitude < 0.0) {
		longitude += 2.0 * PI;
	}
	return vec2(longitude / (2.0 * PI), acos(clamp(direction.y, -1.0, 1.0)) / PI);
}
