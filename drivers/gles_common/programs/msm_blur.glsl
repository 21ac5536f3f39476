// Averages a map of moments along one axis. The map and the target are of one size.
[conditionals]
MSM_BLUR_HORIZONTAL
[uniforms]
blur_size
tex_offset_x
tex_offset_y
[attributes]
vertex_attrib 0
uv_in 4
[samplers]
source 0
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec2 vertex_attrib;
ATTRIBUTE vec2 uv_in;

VARYING vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"

VARYING vec2 uv_interp;

uniform sampler2D source;
// Texels from the middle to one end.
uniform int blur_size;
uniform float tex_offset_x;
uniform float tex_offset_y;

void main() {
#ifdef MSM_BLUR_HORIZONTAL
	vec2 texel = vec2(tex_offset_x, 0.0);
#else
	vec2 texel = vec2(0.0, tex_offset_y);
#endif
	vec4 sum = texture2DLod(source, uv_interp, 0.0);
	for (int i = 1; i < blur_size; i++) {
		sum += texture2DLod(source, uv_interp + texel * float(i), 0.0) + texture2DLod(source, uv_interp - texel * float(i), 0.0);
	}
	frag_color = sum / float(2 * blur_size - 1);
}
