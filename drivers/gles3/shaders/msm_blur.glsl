// Averages a map of moments along one axis. The map and the target are of one size.
[conditionals]
MSM_BLUR_HORIZONTAL
[uniforms]
blur_size
[samplers]
source 0
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

uniform sampler2D source;
// Texels from the middle to one end.
uniform int blur_size;

void main() {
	vec2 texel = 1.0 / vec2(textureSize(source, 0));
#ifdef MSM_BLUR_HORIZONTAL
	texel.y = 0.0;
#else
	texel.x = 0.0;
#endif
	vec4 sum = textureLod(source, uv_interp, 0.0);
	for (int i = 1; i < blur_size; i++) {
		sum += textureLod(source, uv_interp + texel * float(i), 0.0) + textureLod(source, uv_interp - texel * float(i), 0.0);
	}
	frag_color = sum / float(2 * blur_size - 1);
}
