// Light that was captured from twelve directions, as it reaches a surface that looks along `normal` in the world.
vec3 get_captured_light(vec4 captures[12], vec3 normal) {
	vec3 sum = vec3(0.0);
	float weights = 0.0;
	for (int i = 0; i < 12; i++) {
		// The pole, then five around it at 60 degrees; the same again below.
		int place = i < 6 ? i : i - 6;
		float angle = float(place - 1) * 1.2566370614;
		vec3 direction = place == 0 ? vec3(0.0, 0.0, 1.0) : vec3(0.8660254 * cos(angle), 0.8660254 * sin(angle), 0.5);
		direction.z = i < 6 ? direction.z : -direction.z;
		float weight = max(0.0, dot(normal, direction));
		sum += captures[i].rgb * weight;
		weights += weight;
	}
	return sum / weights;
}
