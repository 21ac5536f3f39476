// Steps from one picture to a smaller and softer one.
[conditionals]
USE_BLUR_SECTION
GAUSSIAN_HORIZONTAL
GAUSSIAN_VERTICAL
[uniforms]
blur_section
lod
pixel_size
[samplers]
source_color 0
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

#ifdef USE_BLUR_SECTION
uniform vec4 blur_section;
#endif

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
#ifdef USE_BLUR_SECTION
	uv_interp = blur_section.xy + uv_interp * blur_section.zw;
	gl_Position.xy = uv_interp * 2.0 - 1.0;
#endif
}

[fragment]
in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

uniform sampler2D source_color;
uniform float lod;
// Of the target.
uniform vec2 pixel_size;

void main() {
#ifdef GAUSSIAN_HORIZONTAL
	// The source is twice as large.
	const float WEIGHTS[4] = float[](0.214607, 0.189879, 0.131514, 0.071303);
	vec2 tap = vec2(pixel_size.x * 0.5, 0.0);
#else
	const float WEIGHTS[3] = float[](0.38774, 0.24477, 0.06136);
	vec2 tap = vec2(0.0, pixel_size.y);
#endif
	vec4 color = textureLod(source_color, uv_interp, lod) * WEIGHTS[0];
	for (int i = 1; i < WEIGHTS.length(); i++) {
		color += textureLod(source_color, uv_interp + tap * float(i), lod) * WEIGHTS[i];
		color += textureLod(source_color, uv_interp - tap * float(i), lod) * WEIGHTS[i];
	}
	frag_color = color;
}
