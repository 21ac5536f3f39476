// Spreads points of the unit square over the small mirrors of a surface: most of them turn their face to the normal, which is +z here, the more
// so the smoother the surface. Alpha is the square of its roughness.
vec3 ggx_mirror(vec2 point, float alpha) {
	float phi = 2.0 * 3.14159265359 * point.x;
	float cos_theta = sqrt((1.0 - point.y) / (1.0 + (alpha * alpha - 1.0) * point.y));
	float sin_theta = sqrt(1.0 - cos_theta * cos_theta);
	return vec3(sin_theta * cos(phi), sin_theta * sin(phi), cos_theta);
}
