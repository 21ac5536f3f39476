// Makes half of an omni light's shadow map out of what the light sees on six sides.
[conditionals]
SHADOW_MODE_MSM
SHADOW_MODE_MSM_NORMAL
[uniforms]
z_flip
z_far
z_near
bias
[attributes]
vertex_attrib 0
[samplers]
source_cube 0
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"

ATTRIBUTE vec2 vertex_attrib;

VARYING vec2 place_interp;

void main() {
	place_interp = vertex_attrib;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"
#ifdef SHADOW_MODE_MSM_NORMAL
#define MOMENTS_QUANTIZED
#endif
#include "drivers/gles_common/shaders/moments.glsl"

VARYING vec2 place_interp;

uniform samplerCube source_cube;
// The half behind the light.
uniform bool z_flip;
uniform float z_far;
uniform float z_near;
uniform float bias;

void main() {
	// Corners show a bit of the other half, for filters that look across the edge.
	float square = dot(place_interp, place_interp);
	vec3 direction = vec3(place_interp * 2.0, square - 1.0) / (square + 1.0);
	direction.z *= z_flip ? -1.0 : 1.0;

#ifdef SHADOW_MODE_MSM
	float depth = decode_moments(textureCube(source_cube, direction)).x;
#else
	float depth = textureCube(source_cube, direction).r;
#endif
	depth = 2.0 * z_near * z_far / (z_far + z_near - (depth * 2.0 - 1.0) * (z_far - z_near));
	// The depth was measured along the axis of the side.
	vec3 along = abs(direction);
	float distance = depth / max(along.x, max(along.y, along.z));
	distance = clamp((distance + bias) / z_far, 0.0, 1.0);
#ifdef SHADOW_MODE_MSM
	frag_color = encode_moments(distance);
#else
	gl_FragDepth = distance;
#endif
}
