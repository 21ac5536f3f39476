// Writes how far away what throws shadows is from a 2D light.
[conditionals]
USE_RGBA_SHADOWS
[uniforms]
projection_matrix
light_matrix
world_matrix
[vertex]
layout(location = 0) in vec3 vertex;

uniform mat4 projection_matrix;
uniform mat4 light_matrix;
uniform mat4 world_matrix;

out vec4 position_interp;

void main() {
	gl_Position = projection_matrix * light_matrix * world_matrix * vec4(vertex, 1.0);
	position_interp = gl_Position;
}

[fragment]
in vec4 position_interp;

#ifdef USE_RGBA_SHADOWS
layout(location = 0) out vec4 distance_buf;
#else
layout(location = 0) out float distance_buf;
#endif

void main() {
	float depth = (position_interp.z / position_interp.w + 1.0) * 0.5;
#ifdef USE_RGBA_SHADOWS
	vec4 packed_depth = fract(depth * vec4(255.0 * 255.0 * 255.0, 255.0 * 255.0, 255.0, 1.0));
	distance_buf = packed_depth - packed_depth.xxyz * vec4(0.0, 1.0 / 255.0, 1.0 / 255.0, 1.0 / 255.0);
#else
	distance_buf = depth;
#endif
}
