// Where a place of a cube map's side, from -1 to 1, lies in space. The sides come in the order -x, +x, -y, +y, -z, +z.
vec3 cube_direction(int side, vec2 position) {
	vec3 directions[6] = vec3[6](vec3(-1.0, -position.y, position.x), vec3(1.0, -position.y, -position.x),
			vec3(position.x, -1.0, -position.y), vec3(position.x, 1.0, position.y), vec3(-position.x, -position.y, -1.0),
			vec3(position.x, -position.y, 1.0));
	return normalize(directions[side]);
}
