// How far away something is, in the units of the scene, from what a depth buffer says.
float get_linear_depth(float depth, float near, float far, bool is_orthogonal) {
	depth = depth * 2.0 - 1.0;
	if (is_orthogonal) {
		return (depth + (far + near) / (far - near)) * (far - near) / 2.0;
	}
	return 2.0 * near * far / (far + near - depth * (far - near));
}
