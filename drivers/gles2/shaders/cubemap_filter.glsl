// Writes one side of a cube map: its source as it is, or blurred for a roughness.
[conditionals]
USE_SOURCE_PANORAMA
LOW_QUALITY
USE_DIRECT_WRITE
[uniforms]
face_id
roughness
[attributes]
vertex 0
uv 4
[samplers]
source_panorama 0
source_cube 0
radical_inverse_vdc_cache 1
[vertex]
attribute vec2 vertex;
attribute vec2 uv;

varying vec2 uv_interp;

void main() {
	uv_interp = uv;
	gl_Position = vec4(vertex, 0.0, 1.0);
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"
varying vec2 uv_interp;

#ifdef USE_SOURCE_PANORAMA
uniform sampler2D source_panorama;
#else
uniform samplerCube source_cube;
#endif
// How far each of 512 samples is along the unit.
uniform sampler2D radical_inverse_vdc_cache;
uniform int face_id;
uniform float roughness;

#include "drivers/gles_common/shaders/panorama.glsl"
#include "drivers/gles_common/shaders/srgb.glsl"
#include "drivers/gles_common/shaders/cube_face.glsl"
#include "drivers/gles_common/shaders/ggx.glsl"

vec3 read_source(vec3 direction) {
#ifdef USE_SOURCE_PANORAMA
	return texture2DLod(source_panorama, panorama_uv(normalize(direction)), 0.0).rgb;
#else
	return textureCubeLod(source_cube, direction, 0.0).rgb;
#endif
}

#ifdef LOW_QUALITY
const int SAMPLE_COUNT = 64;
#else
const int SAMPLE_COUNT = 512;
#endif

// Light that a surface of this roughness mirrors when it is seen from straight ahead.
vec3 filtered(vec3 normal) {
	vec3 up = abs(normal.z) < 0.999 ? vec3(0.0, 0.0, 1.0) : vec3(1.0, 0.0, 0.0);
	vec3 tangent = normalize(cross(up, normal));
	vec3 binormal = cross(normal, tangent);
	vec3 sum = vec3(0.0);
	float weight = 0.0;
	for (int i = 0; i < SAMPLE_COUNT; i++) {
		// The middle of a texel, so that rounding never finds its neighbour.
		float part = texture2D(radical_inverse_vdc_cache, vec2((float(i) + 0.5) / 512.0, 0.5)).x;
		vec3 mirror = ggx_mirror(vec2(float(i) / float(SAMPLE_COUNT), part), roughness * roughness);
		vec3 middle = mat3(tangent, binormal, normal) * mirror;
		vec3 direction = 2.0 * dot(normal, middle) * middle - normal;
		float n_dot_l = clamp(dot(normal, direction), 0.0, 1.0);
		if (n_dot_l > 0.0) {
			sum += srgb_to_linear(read_source(direction)) * n_dot_l;
			weight += n_dot_l;
		}
	}
	return linear_to_srgb(sum / weight);
}

void main() {
	vec3 normal = cube_direction(face_id, uv_interp * 2.0 - 1.0);
#ifdef USE_DIRECT_WRITE
	gl_FragColor = vec4(read_source(normal), 1.0);
#else
	gl_FragColor = vec4(filtered(normal), 1.0);
#endif
}
