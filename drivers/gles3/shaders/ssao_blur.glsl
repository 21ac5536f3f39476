// Blurs ambient occlusion along one axis, but not across edges of things.
[uniforms]
edge_sharpness
filter_scale
axis
camera_z_far
camera_z_near
screen_size
is_orthogonal
[samplers]
source_ssao 0
source_depth 1
[vertex]
layout(location = 0) in vec2 vertex_attrib;

void main() {
	gl_Position = vec4(vertex_attrib, 1.0, 1.0);
}

[fragment]
layout(location = 0) out float visibility;

uniform sampler2D source_ssao;
uniform sampler2D source_depth;
uniform float edge_sharpness;
// Texels from one tap to the next.
uniform int filter_scale;
uniform vec2 axis;
uniform float camera_z_far;
uniform float camera_z_near;
uniform vec2 screen_size;
uniform bool is_orthogonal;

#include "drivers/gles_common/shaders/linear_depth.glsl"

float get_depth(ivec2 texel) {
	return get_linear_depth(texelFetch(source_depth, texel, 0).r, camera_z_near, camera_z_far, is_orthogonal);
}

void main() {
	const int TAPS = 4;
	ivec2 texel = ivec2(gl_FragCoord.xy);
	float depth = get_depth(texel);
	if (depth > camera_z_far * 0.999) {
		discard;
	}
	float sum = 0.0;
	float weights = 0.0;
	for (int i = -TAPS; i <= TAPS; i++) {
		ivec2 tap = clamp(texel + ivec2(axis) * i * filter_scale, ivec2(0), ivec2(screen_size) - 1);
		float weight = exp(-float(i * i) / 8.0) * 0.199471;
		if (i != 0) {
			weight = (0.3 + weight) * max(0.0, 1.0 - edge_sharpness * abs(get_depth(tap) - depth));
		}
		sum += texelFetch(source_ssao, tap, 0).r * weight;
		weights += weight;
	}
	visibility = sum / (weights + 0.0001);
}
