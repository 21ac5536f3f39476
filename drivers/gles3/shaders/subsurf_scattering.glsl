// Spreads light along one axis, as it spreads below skin or wax.
[conditionals]
USE_ORTHOGONAL_PROJECTION
ENABLE_STRENGTH_WEIGHTING
ENABLE_FOLLOW_SURFACE
[uniforms]
max_radius
camera_z_far
camera_z_near
unit_size
dir
kernel
kernel_size
[samplers]
source_diffuse 0
source_sss 1
source_depth 2
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
#ifdef USE_ORTHOGONAL_PROJECTION
const bool IS_ORTHOGONAL = true;
#else
const bool IS_ORTHOGONAL = false;
#endif

in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

uniform sampler2D source_diffuse;
uniform sampler2D source_sss;
uniform sampler2D source_depth;
uniform float max_radius;
uniform float camera_z_far;
uniform float camera_z_near;
// Of the screen's half width, for something a unit away.
uniform float unit_size;
uniform vec2 dir;
// How much of each colour gets there, and where it is, from -1 to 1. The first is the middle.
uniform vec4 kernel[25];
uniform int kernel_size;

#include "drivers/gles_common/shaders/linear_depth.glsl"

float get_depth(vec2 uv) {
	return get_linear_depth(textureLod(source_depth, uv, 0.0).r, camera_z_near, camera_z_far, IS_ORTHOGONAL);
}

void main() {
	vec4 middle = textureLod(source_diffuse, uv_interp, 0.0);
	float strength = textureLod(source_sss, uv_interp, 0.0).r;
	frag_color = middle;
	if (strength == 0.0) {
		return;
	}
	float depth = get_depth(uv_interp);
	float scale = IS_ORTHOGONAL ? unit_size : unit_size / max(depth, camera_z_near);
	vec2 size = vec2(textureSize(source_diffuse, 0));
	// A unit is as high as it is wide.
	vec2 reach = dir * vec2(1.0, size.x / size.y) * 0.5 * max_radius * scale * strength;

	vec3 sum = middle.rgb * kernel[0].rgb;
	vec3 weights = kernel[0].rgb;
	for (int i = 1; i < kernel_size; i++) {
		vec2 uv = uv_interp + reach * kernel[i].a;
		vec3 color = textureLod(source_diffuse, uv, 0.0).rgb;
		vec3 weight = kernel[i].rgb;
#ifdef ENABLE_FOLLOW_SURFACE
		// What lies further in front or behind is another surface.
		color = mix(color, middle.rgb, clamp(abs(get_depth(uv) - depth) / max(max_radius, 0.0001), 0.0, 1.0));
#endif
#ifdef ENABLE_STRENGTH_WEIGHTING
		weight *= textureLod(source_sss, uv, 0.0).r;
#endif
		sum += color * weight;
		weights += weight;
	}
	frag_color.rgb = sum / weights;
}
