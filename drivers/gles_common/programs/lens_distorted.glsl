// Bends a picture the other way than the lens of a headset does.
[uniforms]
offset
scale
eye_center
k1
k2
upscale
aspect_ratio
[attributes]
vertex_attrib 0
[samplers]
source 0
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec2 vertex_attrib;

uniform vec2 offset;
uniform vec2 scale;

VARYING vec2 uv_interp;

void main() {
	uv_interp = vertex_attrib * 2.0 - 1.0;
	gl_Position = vec4(vertex_attrib * scale + offset, 0.0, 1.0);
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"

VARYING vec2 uv_interp;

uniform sampler2D source;
uniform vec2 eye_center;
uniform float k1;
uniform float k2;
uniform float upscale;
uniform float aspect_ratio;

void main() {
	vec2 place = uv_interp - eye_center;
	place.y /= aspect_ratio;
	float distance2 = dot(place, place);
	place *= 1.0 + distance2 * (k1 + k2 * distance2);
	place.y *= aspect_ratio;
	place = (place + eye_center) / upscale;
	if (any(greaterThan(abs(place), vec2(1.0)))) {
		frag_color = vec4(0.0, 0.0, 0.0, 1.0);
	} else {
		frag_color = texture2DLod(source, (place + 1.0) / 2.0, 0.0);
	}
}
