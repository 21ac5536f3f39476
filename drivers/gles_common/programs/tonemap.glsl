// Makes the picture that a screen can show out of the light of a view.
[conditionals]
DRAW_XR_CAMERA
V_FLIP
USE_AUTO_EXPOSURE
USE_BCS
USE_FXAA
USE_COLOR_CORRECTION
USE_GLOW_FILTER_BICUBIC
USE_REINHARD_TONEMAPPER
USE_FILMIC_TONEMAPPER
USE_ACES_TONEMAPPER
USE_GLOW_LEVEL1
USE_GLOW_LEVEL2
USE_GLOW_LEVEL3
USE_GLOW_LEVEL4
USE_GLOW_LEVEL5
USE_GLOW_LEVEL6
USE_GLOW_LEVEL7
USE_GLOW_REPLACE
USE_GLOW_SCREEN
USE_GLOW_SOFTLIGHT
USE_DEBANDING
USE_MULTI_TEXTURE_GLOW
KEEP_3D_LINEAR
[uniforms]
exposure
white
auto_exposure_grey
glow_intensity
bcs
pixel_size
color_correction_pixel_size
glow_texture_size
keep_alpha
[attributes]
vertex_attrib 0
uv_in 4
[samplers]
source 0
source_auto_exposure 1
source_glow 2
color_correction 3
source_glow1 4
source_glow2 5
source_glow3 6
source_glow4 7
source_glow5 8
source_glow6 9
source_glow7 10
[blocks]
XRDrawPostProcessData 9
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec2 vertex_attrib;
ATTRIBUTE vec2 uv_in;

VARYING vec2 uv_interp;
#ifdef DRAW_XR_CAMERA
out vec2 clip_position_interp;
#endif

void main() {
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
	uv_interp = uv_in;
#ifdef V_FLIP
	uv_interp.y = 1.0 - uv_interp.y;
#endif
#ifdef DRAW_XR_CAMERA
	clip_position_interp = vertex_attrib;
#endif
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"
#if defined(USE_GLOW_LEVEL1) || defined(USE_GLOW_LEVEL2) || defined(USE_GLOW_LEVEL3) || defined(USE_GLOW_LEVEL4) || \
		defined(USE_GLOW_LEVEL5) || defined(USE_GLOW_LEVEL6) || defined(USE_GLOW_LEVEL7)
#define USING_GLOW
#endif

VARYING vec2 uv_interp;

uniform sampler2D source;
uniform float exposure;
uniform float white;
uniform bool keep_alpha;
#ifdef USE_AUTO_EXPOSURE
uniform sampler2D source_auto_exposure;
uniform float auto_exposure_grey;
#endif
#ifdef USING_GLOW
#ifdef USE_MULTI_TEXTURE_GLOW
uniform sampler2D source_glow1;
uniform sampler2D source_glow2;
uniform sampler2D source_glow3;
uniform sampler2D source_glow4;
uniform sampler2D source_glow5;
uniform sampler2D source_glow6;
uniform sampler2D source_glow7;
#define READ_GLOW(map, level) read_glow(map, level, 0.0)
#else
uniform sampler2D source_glow;
#define READ_GLOW(map, level) read_glow(source_glow, level, float(level))
#endif
uniform float glow_intensity;
uniform vec2 glow_texture_size;
#endif
#ifdef USE_BCS
uniform vec3 bcs;
#endif
#ifdef USE_FXAA
uniform vec2 pixel_size;
#endif
#ifdef USE_COLOR_CORRECTION
uniform sampler2D color_correction;
uniform vec2 color_correction_pixel_size;
#endif
#ifdef DRAW_XR_CAMERA
in vec2 clip_position_interp;
layout(std140) uniform XRDrawPostProcessData {
	vec2 left_up_pos;
	vec2 right_up_pos;
	vec2 left_down_pos;
	vec2 right_down_pos;
};
#include "drivers/gles_common/shaders/quadrilateral.glsl"
#endif

#include "drivers/gles_common/shaders/srgb.glsl"
#if defined(USING_GLOW) && defined(USE_GLOW_FILTER_BICUBIC)
#include "drivers/gles_common/shaders/bicubic.glsl"
#endif

#ifdef USE_FXAA
float get_luma(vec3 color) {
	return dot(color, vec3(0.299, 0.587, 0.114));
}

vec3 read_source(vec2 offset, float full_exposure) {
	return texture2DLod(source, uv_interp + offset * pixel_size, 0.0).rgb * full_exposure;
}

// Blurs along edges.
vec3 smooth_edges(vec3 color, float full_exposure) {
	const float REDUCE_MIN = 1.0 / 128.0;
	const float REDUCE_FACTOR = 1.0 / 8.0;
	const float MAX_SPAN = 8.0;
	float left_up = get_luma(read_source(vec2(-1.0, -1.0), full_exposure));
	float right_up = get_luma(read_source(vec2(1.0, -1.0), full_exposure));
	float left_down = get_luma(read_source(vec2(-1.0, 1.0), full_exposure));
	float right_down = get_luma(read_source(vec2(1.0, 1.0), full_exposure));
	float middle = get_luma(color);
	float darkest = min(middle, min(min(left_up, right_up), min(left_down, right_down)));
	float brightest = max(middle, max(max(left_up, right_up), max(left_down, right_down)));

	vec2 way = vec2(left_down + right_down - left_up - right_up, left_up + left_down - right_up - right_down);
	float reduce = max((left_up + right_up + left_down + right_down) * 0.25 * REDUCE_FACTOR, REDUCE_MIN);
	way = clamp(way / (min(abs(way.x), abs(way.y)) + reduce), -MAX_SPAN, MAX_SPAN);
	vec3 near = 0.5 * (read_source(way * (1.0 / 3.0 - 0.5), full_exposure) + read_source(way * (2.0 / 3.0 - 0.5), full_exposure));
	vec3 far = 0.5 * near + 0.25 * (read_source(way * -0.5, full_exposure) + read_source(way * 0.5, full_exposure));
	float luma = get_luma(far);
	return luma < darkest || luma > brightest ? near : far;
}
#endif

#if defined(USE_FILMIC_TONEMAPPER)
vec3 bend(vec3 x) {
	const float BIAS = 2.0;
	const float A = 0.22 * BIAS * BIAS;
	const float B = 0.30 * BIAS;
	const float C = 0.10;
	const float D = 0.20;
	const float E = 0.01;
	const float F = 0.30;
	return (x * (A * x + C * B) + D * E) / (x * (A * x + B) + D * F) - E / F;
}
#elif defined(USE_ACES_TONEMAPPER)
vec3 bend(vec3 x) {
	const float BIAS = 0.85;
	const float A = 2.51 * BIAS * BIAS;
	const float B = 0.03 * BIAS;
	const float C = 2.43 * BIAS * BIAS;
	const float D = 0.59 * BIAS;
	const float E = 0.14;
	return x * (A * x + B) / (x * (C * x + D) + E);
}
#endif

vec3 map_tones(vec3 color) {
	color = max(color, vec3(0.0));
#if defined(USE_REINHARD_TONEMAPPER)
	return clamp((white * color + color) / (color * white + white), 0.0, 1.0);
#elif defined(USE_FILMIC_TONEMAPPER) || defined(USE_ACES_TONEMAPPER)
	return clamp(bend(color) / bend(vec3(white)), 0.0, 1.0);
#else
	return color;
#endif
}

vec3 to_screen(vec3 color) {
#ifdef KEEP_3D_LINEAR
	return color;
#else
	return linear_to_srgb(clamp(color, 0.0, 1.0));
#endif
}

#ifdef USING_GLOW
vec3 read_glow(sampler2D map, int level, float lod) {
#ifdef USE_GLOW_FILTER_BICUBIC
	vec4 places;
	vec2 weights;
	get_bicubic_taps(uv_interp, floor(glow_texture_size / exp2(float(level))), places, weights);
	vec3 first = mix(texture2DLod(map, places.yz, lod), texture2DLod(map, places.xz, lod), weights.x).rgb;
	vec3 second = mix(texture2DLod(map, places.yw, lod), texture2DLod(map, places.xw, lod), weights.x).rgb;
	return mix(second, first, weights.y);
#else
	return texture2DLod(map, uv_interp, lod).rgb;
#endif
}

vec3 gather_glow() {
	vec3 glow = vec3(0.0);
#ifdef USE_GLOW_LEVEL1
	glow += READ_GLOW(source_glow1, 1);
#endif
#ifdef USE_GLOW_LEVEL2
	glow += READ_GLOW(source_glow2, 2);
#endif
#ifdef USE_GLOW_LEVEL3
	glow += READ_GLOW(source_glow3, 3);
#endif
#ifdef USE_GLOW_LEVEL4
	glow += READ_GLOW(source_glow4, 4);
#endif
#ifdef USE_GLOW_LEVEL5
	glow += READ_GLOW(source_glow5, 5);
#endif
#ifdef USE_GLOW_LEVEL6
	glow += READ_GLOW(source_glow6, 6);
#endif
#ifdef USE_GLOW_LEVEL7
	glow += READ_GLOW(source_glow7, 7);
#endif
	return glow * glow_intensity;
}

vec3 blend_glow(vec3 color, vec3 glow) {
#if defined(USE_GLOW_REPLACE)
	return glow;
#elif defined(USE_GLOW_SCREEN)
	color = clamp(color, 0.0, 1.0);
	return max(color + glow - color * glow, vec3(0.0));
#elif defined(USE_GLOW_SOFTLIGHT)
	color = clamp(color, 0.0, 1.0);
	vec3 light = glow * 0.5 + 0.5;
	vec3 darker = color - (1.0 - 2.0 * light) * color * (1.0 - color);
	vec3 lighter_dark = color + (2.0 * light - 1.0) * (4.0 * color * (4.0 * color + 1.0) * (color - 1.0) + 7.0 * color);
	vec3 lighter_bright = color + (2.0 * light - 1.0) * (sqrt(color) - color);
	vec3 lighter = mix(lighter_bright, lighter_dark, vec3(lessThanEqual(color, vec3(0.25))));
	return mix(lighter, darker, vec3(lessThanEqual(light, vec3(0.5))));
#else
	return color + glow;
#endif
}
#endif

#ifdef USE_COLOR_CORRECTION
// Textures that repeat mix both ends at their border.
vec4 read_correction(float value) {
	vec2 border = color_correction_pixel_size * 0.5;
	return texture2DLod(color_correction, vec2(clamp(value, border.x, 1.0 - border.x), border.y), 0.0);
}
#endif

void main() {
	vec4 seen = texture2DLod(source, uv_interp, 0.0);
	float full_exposure = exposure;
#ifdef USE_AUTO_EXPOSURE
	full_exposure /= max(texelFetch(source_auto_exposure, ivec2(0), 0).r, 0.0001) / auto_exposure_grey;
#endif
	vec3 color = seen.rgb * full_exposure;
#ifdef USE_FXAA
	color = smooth_edges(color, full_exposure);
#endif
#ifdef USE_DEBANDING
	// Noise of less than a step of the screen's.
	vec3 dither = vec3(dot(vec2(171.0, 231.0), gl_FragCoord.xy));
	color += (fract(dither / vec3(103.0, 71.0, 97.0)) - 0.5) / 255.0;
#endif
	color = to_screen(map_tones(color));
#ifdef USING_GLOW
	color = blend_glow(color, to_screen(clamp(map_tones(gather_glow()), 0.0, 1.0)));
#endif
#ifdef USE_BCS
	color = mix(vec3(0.0), color, bcs.x);
	color = mix(vec3(0.5), color, bcs.y);
	color = max(mix(vec3(dot(vec3(0.33333), color)), color, bcs.z), vec3(0.0));
#endif
#ifdef USE_COLOR_CORRECTION
	color = vec3(read_correction(color.r).r, read_correction(color.g).g, read_correction(color.b).b);
#endif
	frag_color = vec4(color, keep_alpha ? seen.a : 1.0);
#ifdef DRAW_XR_CAMERA
	if (!is_in_quadrilateral(clip_position_interp, left_up_pos, right_up_pos, right_down_pos, left_down_pos)) {
		frag_color.a = seen.a;
	}
#endif
}
