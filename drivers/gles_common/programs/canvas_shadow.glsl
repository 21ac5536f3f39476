// Writes how far away what throws shadows is from a 2D light.
[conditionals]
USE_RGBA_SHADOWS
[uniforms]
projection_matrix
light_matrix
world_matrix
[attributes]
vertex 0
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec3 vertex;

uniform mat4 projection_matrix;
uniform mat4 light_matrix;
uniform mat4 world_matrix;

VARYING vec4 position_interp;

void main() {
	gl_Position = projection_matrix * light_matrix * world_matrix * vec4(vertex, 1.0);
	position_interp = gl_Position;
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"

VARYING vec4 position_interp;

void main() {
	float depth = (position_interp.z / position_interp.w + 1.0) * 0.5;
#ifdef USE_RGBA_SHADOWS
	vec4 packed_depth = fract(depth * vec4(255.0 * 255.0 * 255.0, 255.0 * 255.0, 255.0, 1.0));
	frag_color = packed_depth - packed_depth.xxyz * vec4(0.0, 1.0 / 255.0, 1.0 / 255.0, 1.0 / 255.0);
#else
	frag_color = vec4(depth);
#endif
}
