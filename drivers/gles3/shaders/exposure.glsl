// Measures how bright a picture is, in steps from large to small, and lets the eye get used to it.
[conditionals]
EXPOSURE_BEGIN
EXPOSURE_END
EXPOSURE_FORCE_SET
[uniforms]
source_render_size
target_size
exposure_adjust
min_luminance
max_luminance
[samplers]
source_exposure 0
prev_exposure 1
[vertex]
layout(location = 0) in vec2 vertex_attrib;

void main() {
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
layout(location = 0) out float exposure;

uniform sampler2D source_exposure;
#ifdef EXPOSURE_BEGIN
uniform vec2 source_render_size;
uniform vec2 target_size;
#endif
#ifdef EXPOSURE_END
uniform sampler2D prev_exposure;
uniform float exposure_adjust;
uniform float min_luminance;
uniform float max_luminance;
#endif

void main() {
	ivec2 texel = ivec2(gl_FragCoord.xy);
#ifdef EXPOSURE_BEGIN
	ivec2 source_size = ivec2(source_render_size);
	ivec2 first = texel * source_size / ivec2(target_size);
	ivec2 end = max((texel + 1) * source_size / ivec2(target_size), first + 1);
	vec3 sum = vec3(0.0);
	for (int x = first.x; x < end.x; x++) {
		for (int y = first.y; y < end.y; y++) {
			sum += texelFetch(source_exposure, ivec2(x, y), 0).rgb;
		}
	}
	exposure = max(sum.r, max(sum.g, sum.b)) / float((end.x - first.x) * (end.y - first.y));
#else
	float sum = 0.0;
	for (int x = 0; x < 3; x++) {
		for (int y = 0; y < 3; y++) {
			sum += texelFetch(source_exposure, texel * 3 + ivec2(x, y), 0).r;
		}
	}
	exposure = sum / 9.0;
#ifdef EXPOSURE_END
#ifndef EXPOSURE_FORCE_SET
	float previous = texelFetch(prev_exposure, ivec2(0), 0).r;
	exposure = previous + (exposure - previous) * exposure_adjust;
#endif
	exposure = clamp(exposure, min_luminance, max_luminance);
#endif
#endif
}
