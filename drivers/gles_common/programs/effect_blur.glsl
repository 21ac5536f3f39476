// Steps from one picture to a softer one: smaller pictures, glow, what is out of focus, and corners that little light reaches.
[conditionals]
USE_BLUR_SECTION
SSAO_MERGE
DOF_QUALITY_LOW
DOF_QUALITY_MEDIUM
DOF_QUALITY_HIGH
GLOW_FIRST_PASS
GLOW_USE_AUTO_EXPOSURE
GAUSSIAN_HORIZONTAL
GAUSSIAN_VERTICAL
GLOW_GAUSSIAN_HORIZONTAL
GLOW_GAUSSIAN_VERTICAL
DOF_FAR_BLUR
USE_ORTHOGONAL_PROJECTION
DOF_NEAR_BLUR
DOF_NEAR_FIRST_TAP
[uniforms]
blur_section
lod
pixel_size
ssao_color
glow_strength
dof_begin
dof_end
dof_dir
dof_radius
exposure
luminance_cap
auto_exposure_grey
glow_bloom
glow_hdr_threshold
glow_hdr_scale
camera_z_far
camera_z_near
[attributes]
vertex_attrib 0
uv_in 4
[samplers]
source_color 0
source_ssao 1
dof_source_depth 1
source_auto_exposure 1
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec2 vertex_attrib;
ATTRIBUTE vec2 uv_in;

#ifdef USE_BLUR_SECTION
uniform vec4 blur_section;
#endif

VARYING vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
#ifdef USE_BLUR_SECTION
	uv_interp = blur_section.xy + uv_interp * blur_section.zw;
	gl_Position.xy = uv_interp * 2.0 - 1.0;
#endif
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"

VARYING vec2 uv_interp;

uniform sampler2D source_color;

#if defined(SSAO_MERGE)
uniform sampler2D source_ssao;
uniform vec4 ssao_color;

void main() {
	vec4 color = texture2DLod(source_color, uv_interp, 0.0);
	float visibility = texture2DLod(source_ssao, uv_interp, 0.0).r;
	frag_color = vec4(mix(color.rgb, color.rgb * mix(ssao_color.rgb, vec3(1.0), visibility), color.a), 1.0);
}

#elif defined(DOF_FAR_BLUR) || defined(DOF_NEAR_BLUR)
#if defined(DOF_QUALITY_LOW)
const float KERNEL[5] = float[](0.153388, 0.221461, 0.250301, 0.221461, 0.153388);
#elif defined(DOF_QUALITY_HIGH)
const float KERNEL[21] = float[](0.028174, 0.032676, 0.037311, 0.041944, 0.046421, 0.050582, 0.054261, 0.057307, 0.059587, 0.060998,
		0.061476, 0.060998, 0.059587, 0.057307, 0.054261, 0.050582, 0.046421, 0.041944, 0.037311, 0.032676, 0.028174);
#else
const float KERNEL[11] =
		float[](0.055037, 0.072806, 0.090506, 0.105726, 0.116061, 0.119726, 0.116061, 0.105726, 0.090506, 0.072806, 0.055037);
#endif
const int MIDDLE = KERNEL.length() / 2;
#ifdef USE_ORTHOGONAL_PROJECTION
const bool IS_ORTHOGONAL = true;
#else
const bool IS_ORTHOGONAL = false;
#endif

uniform sampler2D dof_source_depth;
uniform float dof_begin;
uniform float dof_end;
uniform vec2 dof_dir;
uniform float dof_radius;
uniform float camera_z_far;
uniform float camera_z_near;

#include "drivers/gles_common/shaders/linear_depth.glsl"

float get_depth(vec2 uv) {
	return get_linear_depth(texture2DLod(dof_source_depth, uv, 0.0).r, camera_z_near, camera_z_far, IS_ORTHOGONAL);
}

#ifdef DOF_FAR_BLUR
void main() {
	float amount = smoothstep(dof_begin, dof_end, get_depth(uv_interp));
	vec4 sum = vec4(0.0);
	float weights = 0.0;
	for (int i = 0; i < KERNEL.length(); i++) {
		vec2 uv = uv_interp + dof_dir * float(i - MIDDLE) * amount * dof_radius;
		float weight = KERNEL[i];
		if (i != MIDDLE) {
			// Sharp things don't shine into their surroundings.
			float tap_amount = smoothstep(dof_begin, dof_end, get_depth(uv));
			weight *= tap_amount * tap_amount * tap_amount;
		}
		sum += texture2DLod(source_color, uv, 0.0) * weight;
		weights += weight;
	}
	frag_color = weights > 0.0 ? sum / weights : sum;
}
#else
// The alpha is how much of it covers what is in focus.
void main() {
	vec4 sum = vec4(0.0);
	float largest = 0.0;
	for (int i = 0; i < KERNEL.length(); i++) {
		vec2 uv = uv_interp + dof_dir * float(i - MIDDLE) * dof_radius;
		vec4 color = texture2DLod(source_color, uv, 0.0);
		float amount = 1.0 - smoothstep(dof_end, dof_begin, get_depth(uv));
#ifdef DOF_NEAR_FIRST_TAP
		color.a = amount;
#endif
		sum += color * KERNEL[i];
		float influence = max(0.0, 1.0 - abs(float(i - MIDDLE)) / float(MIDDLE));
		largest = max(largest, amount * amount * amount * influence);
	}
	frag_color = vec4(sum.rgb, max(sum.a, sqrt(largest)));
}
#endif

#else
uniform float lod;
// Of the target.
uniform vec2 pixel_size;
#if defined(GLOW_GAUSSIAN_HORIZONTAL) || defined(GLOW_GAUSSIAN_VERTICAL)
uniform float glow_strength;
#endif
#ifdef GLOW_FIRST_PASS
uniform float exposure;
uniform float luminance_cap;
uniform float glow_bloom;
uniform float glow_hdr_threshold;
uniform float glow_hdr_scale;
#ifdef GLOW_USE_AUTO_EXPOSURE
uniform sampler2D source_auto_exposure;
uniform float auto_exposure_grey;
#endif
#endif

void main() {
#if defined(GAUSSIAN_HORIZONTAL)
	const float WEIGHTS[4] = float[](0.214607, 0.189879, 0.131514, 0.071303);
#elif defined(GLOW_GAUSSIAN_HORIZONTAL)
	const float WEIGHTS[4] = float[](0.174938, 0.165569, 0.140367, 0.106595);
#elif defined(GLOW_GAUSSIAN_VERTICAL)
	const float WEIGHTS[3] = float[](0.288713, 0.233062, 0.122581);
#else
	const float WEIGHTS[3] = float[](0.38774, 0.24477, 0.06136);
#endif
#if defined(GAUSSIAN_HORIZONTAL) || defined(GLOW_GAUSSIAN_HORIZONTAL)
	// The source is twice as large.
	vec2 tap = vec2(pixel_size.x * 0.5, 0.0);
#else
	vec2 tap = vec2(0.0, pixel_size.y);
#endif
	vec4 color = texture2DLod(source_color, uv_interp, lod) * WEIGHTS[0];
	for (int i = 1; i < WEIGHTS.length(); i++) {
		color += texture2DLod(source_color, uv_interp + tap * float(i), lod) * WEIGHTS[i];
		color += texture2DLod(source_color, uv_interp - tap * float(i), lod) * WEIGHTS[i];
	}
#if defined(GLOW_GAUSSIAN_HORIZONTAL) || defined(GLOW_GAUSSIAN_VERTICAL)
	color *= glow_strength;
#endif
#ifdef GLOW_FIRST_PASS
#ifdef GLOW_USE_AUTO_EXPOSURE
	color /= max(texelFetch(source_auto_exposure, ivec2(0), 0).r, 0.0001) / auto_exposure_grey;
#endif
	color *= exposure;
	float luminance = max(color.r, max(color.g, color.b));
	float feedback = max(smoothstep(glow_hdr_threshold, glow_hdr_threshold + glow_hdr_scale, luminance), glow_bloom);
	// What subtracts may have left less than no light, which would spread as darkness.
	color = clamp(color * feedback, 0.0, luminance_cap);
#endif
	frag_color = color;
}
#endif
