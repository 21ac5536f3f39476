// Writes one face, or one half, of surroundings blurred for a roughness or for diffuse light.
[conditionals]
USE_SOURCE_PANORAMA
USE_SOURCE_DUAL_PARABOLOID_ARRAY
USE_SOURCE_DUAL_PARABOLOID
LOW_QUALITY
USE_DUAL_PARABOLOID
USE_DIRECT_WRITE
COMPUTE_IRRADIANCE
[uniforms]
source_resolution
source_array_index
source_mip_level
face_id
roughness
z_flip
shared_steps
[samplers]
source_panorama 0
source_dual_paraboloid_array 0
source_dual_paraboloid 0
source_cube 0
[vertex]
layout(location = 0) in vec2 vertex;
layout(location = 4) in vec2 uv;

out vec2 uv_interp;

void main() {
	uv_interp = uv;
	gl_Position = vec4(vertex, 0.0, 1.0);
}

[fragment]
in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

#if defined(USE_SOURCE_PANORAMA)
uniform sampler2D source_panorama;
#elif defined(USE_SOURCE_DUAL_PARABOLOID_ARRAY)
uniform sampler2DArray source_dual_paraboloid_array;
uniform int source_array_index;
#elif defined(USE_SOURCE_DUAL_PARABOLOID)
uniform sampler2D source_dual_paraboloid;
#else
uniform samplerCube source_cube;
#endif

uniform float source_resolution;
uniform float source_mip_level;
uniform float roughness;
#ifdef USE_DUAL_PARABOLOID
uniform bool z_flip;
#else
uniform int face_id;
#endif
#ifdef COMPUTE_IRRADIANCE
// Texels of a square of so many in a row share the work: each takes its part of the directions, as they are averaged afterwards.
uniform int shared_steps;
#endif

const float PI = 3.14159265359;

#include "drivers/gles_common/shaders/panorama.glsl"
#include "drivers/gles_common/shaders/paraboloid.glsl"
#include "drivers/gles_common/shaders/cube_face.glsl"
#include "drivers/gles_common/shaders/ggx.glsl"

// Only panoramas and cube maps are read at a level of the caller's choice.
vec4 read_source(vec3 direction, float level) {
#if defined(USE_SOURCE_PANORAMA)
	return textureLod(source_panorama, panorama_uv(normalize(direction)), level);
#elif defined(USE_SOURCE_DUAL_PARABOLOID_ARRAY)
	return textureLod(source_dual_paraboloid_array, vec3(paraboloid_uv(direction), float(source_array_index)), 0.0);
#elif defined(USE_SOURCE_DUAL_PARABOLOID)
	return textureLod(source_dual_paraboloid, paraboloid_uv(direction), source_mip_level);
#else
	return textureLod(source_cube, vec3(direction.x, -direction.y, direction.z), level);
#endif
}

#ifdef USE_DUAL_PARABOLOID
vec3 texel_direction(vec2 position) {
	vec3 normal = normalize(vec3(position, 0.5 - 0.5 * dot(position, position)));
	return z_flip ? vec3(normal.x, -normal.yz) : normal;
}
#else
vec3 texel_direction(vec2 position) { return cube_direction(face_id, position); }
#endif

#ifdef COMPUTE_IRRADIANCE
vec4 filtered(vec3 normal) {
#ifdef LOW_QUALITY
	const float STEP = 0.1;
#else
	const float STEP = 0.03;
#endif
	vec3 tangent = normalize(cross(vec3(0.0, 1.0, 0.0), normal));
	vec3 binormal = cross(normal, tangent);
	vec3 sum = vec3(0.0);
	float count = 0.0;
	vec2 first = vec2(ivec2(gl_FragCoord.xy) % shared_steps) * STEP;
	float stride = float(shared_steps) * STEP;
	for (float phi = first.x; phi < 2.0 * PI; phi += stride) {
		for (float theta = first.y; theta < 0.5 * PI; theta += stride) {
			vec3 direction = sin(theta) * (cos(phi) * tangent + sin(phi) * binormal) + cos(theta) * normal;
			sum += read_source(direction, source_mip_level).rgb * cos(theta) * sin(theta);
			count += 1.0;
		}
	}
	return vec4(PI * sum / count, 1.0);
}
#else
#ifdef LOW_QUALITY
const uint SAMPLE_COUNT = 64u;
#else
const uint SAMPLE_COUNT = 512u;
#endif

// The bits of a number behind the point, in reverse.
float radical_inverse(uint bits) {
	bits = (bits << 16u) | (bits >> 16u);
	bits = ((bits & 0x55555555u) << 1u) | ((bits & 0xAAAAAAAAu) >> 1u);
	bits = ((bits & 0x33333333u) << 2u) | ((bits & 0xCCCCCCCCu) >> 2u);
	bits = ((bits & 0x0F0F0F0Fu) << 4u) | ((bits & 0xF0F0F0F0u) >> 4u);
	bits = ((bits & 0x00FF00FFu) << 8u) | ((bits & 0xFF00FF00u) >> 8u);
	return float(bits) * 2.3283064365386963e-10;
}

// Light that a surface of this roughness mirrors when it is seen from straight ahead.
vec4 filtered(vec3 normal) {
	if (roughness == 0.0) {
		return vec4(read_source(normal, 0.0).rgb, 1.0);
	}
	float alpha = roughness * roughness;
	vec3 up = abs(normal.z) < 0.999 ? vec3(0.0, 0.0, 1.0) : vec3(1.0, 0.0, 0.0);
	vec3 tangent = normalize(cross(up, normal));
	vec3 binormal = cross(normal, tangent);
	vec3 sum = vec3(0.0);
	float weight = 0.0;
	for (uint i = 0u; i < SAMPLE_COUNT; i++) {
		vec2 point = vec2(float(i) / float(SAMPLE_COUNT), radical_inverse(i));
		vec3 middle = mat3(tangent, binormal, normal) * ggx_mirror(point, alpha);
		vec3 direction = normalize(2.0 * dot(normal, middle) * middle - normal);
		float n_dot_l = dot(normal, direction);
		if (n_dot_l > 0.0) {
			float level = 0.0;
#if !defined(USE_SOURCE_DUAL_PARABOLOID_ARRAY) && !defined(USE_SOURCE_DUAL_PARABOLOID)
			// The rarer the samples, the larger the part of the source that each stands for.
			float n_dot_h = max(dot(normal, middle), 0.0);
			float spread = n_dot_h * n_dot_h * (alpha * alpha - 1.0) + 1.0;
			float distribution = alpha * alpha / (PI * spread * spread);
			float density = distribution * n_dot_h / (4.0 * n_dot_h) + 0.0001;
			float texel_angle = 4.0 * PI / (6.0 * source_resolution * source_resolution);
			float sample_angle = 1.0 / (float(SAMPLE_COUNT) * density + 0.0001);
			level = 0.5 * log2(sample_angle / texel_angle);
#endif
			sum += read_source(direction, level).rgb * n_dot_l;
			weight += n_dot_l;
		}
	}
	return vec4(sum / weight, 1.0);
}
#endif

void main() {
	vec3 normal = texel_direction(uv_interp * 2.0 - 1.0);
#ifdef USE_DIRECT_WRITE
	frag_color = vec4(read_source(normal, 0.0).rgb, 1.0);
#else
	frag_color = filtered(normal);
#endif
}
