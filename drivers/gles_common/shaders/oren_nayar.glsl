// Light that leaves a rough surface, such as clay, in all directions: as much at its borders as in its middle.
vec3 get_oren_nayar(float l_dot_v, float n_dot_l, float n_dot_v, float roughness, vec3 albedo) {
	float s = l_dot_v - n_dot_l * n_dot_v;
	float t = mix(1.0, max(n_dot_l, n_dot_v), step(0.0, s));
	float sigma2 = roughness * roughness;
	vec3 a = vec3(1.0 - sigma2 * 0.5 / (sigma2 + 0.33)) + albedo * (sigma2 * 0.17 / (sigma2 + 0.13));
	float b = 0.45 * sigma2 / (sigma2 + 0.09);
	return max(n_dot_l, 0.0) * max(a + vec3(b * s / max(t, 0.0001)), vec3(0.0)) / M_PI;
}
