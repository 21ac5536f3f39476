// Draws every surface in 3D, with the code of its material: its colours in the light of a view, or just how far away it is.
[conditionals]
USE_SKELETON
USE_INSTANCING
DRAW_XR_CAMERA
USE_LIGHTMAP
USE_LIGHT_DIRECTIONAL
USE_VERTEX_LIGHTING
USE_FORWARD_LIGHTING
RENDER_DEPTH_DUAL_PARABOLOID
RENDER_DEPTH
SHADOW_MODE_MSM
USE_RADIANCE_MAP
USE_RADIANCE_MAP_ARRAY
USE_MULTIPLE_RENDER_TARGETS
USE_CONTACT_SHADOWS
USE_SHADOW_TO_OPACITY
SHADOW_MODE_MSM_NORMAL
SHADOW_MODE_PCF_13
SHADOW_MODE_PCF_5
USE_SHADOW
USE_LIGHTMAP_LAYERED
USE_LIGHTMAP_FILTER_BICUBIC
USE_LIGHTMAP_CAPTURE
USE_GI_PROBES
VCT_QUALITY_HIGH
USE_OPAQUE_PREPASS
ENABLE_CLIP_ALPHA
AMBIENT_LIGHT_DISABLED
LIGHT_DIRECTIONAL_SHADOW
LIGHT_USE_PSSM4
LIGHT_USE_PSSM_BLEND
LIGHT_USE_PSSM2
SHADELESS
[uniforms]
world_transform
lightmap_uv_rect
omni_light_indices
omni_light_count
spot_light_indices
spot_light_count
msm_light_bleed
msm_shadow_depth_bias
msm_shadow_bias
reflection_indices
reflection_count
lightmap_layer
lightmap_energy
lightmap_texture_size
lightmap_captures
gi_probe_xform1
gi_probe_bounds1
gi_probe_cell_size1
gi_probe_multiplier1
gi_probe_bias1
gi_probe_normal_bias1
gi_probe_blend_ambient1
gi_probe_xform2
gi_probe_bounds2
gi_probe_cell_size2
gi_probe_multiplier2
gi_probe_bias2
gi_probe_normal_bias2
gi_probe2_enabled
gi_probe_blend_ambient2
[attributes]
vertex_attrib 0
normal_attrib 1
tangent_attrib 2
color_attrib 3
uv_attrib 4
uv2_attrib 5
bone_ids 6
bone_weights 7
instance_xform_row_0 8
instance_xform_row_1 9
instance_xform_row_2 10
instance_color 11
instance_custom_data 12
[samplers]
skeleton_texture -1
irradiance_map -6
radiance_map -2
directional_shadow -4
directional_shadow_msm -11
shadow_atlas -5
shadow_atlas_msm -12
reflection_atlas -3
screen_texture -7
depth_buffer -8
lightmap -9
gi_probe1 -9
gi_probe2 -10
[blocks]
SceneData 0
XRDrawData 7
DirectionalLightData 3
OmniLightData 4
SpotLightData 5
UniformData 1
Radiance 2
ReflectionProbeData 6
[vertex]
#define M_PI 3.14159265359
#define SHADER_IS_SRGB false
#include "drivers/gles_common/shaders/vertex_words.glsl"
#include "drivers/gles_common/shaders/scene_varyings.glsl"
#include "drivers/gles_common/shaders/scene_data.glsl"
uniform mat4 world_transform;
#ifdef USE_SKELETON
in uvec4 bone_ids;
in vec4 bone_weights;
uniform sampler2D skeleton_texture;
#endif
#if defined(USE_VERTEX_LIGHTING) && !defined(RENDER_DEPTH)
#include "drivers/gles_common/shaders/scene_lights.glsl"
// Of the sun, whose shadow comes later, and of all others.
out vec3 directional_diffuse_interp;
out vec3 directional_specular_interp;
out vec3 diffuse_light_interp;
out vec3 specular_light_interp;
#endif

#if defined(DRAW_XR_CAMERA) && !defined(RENDER_DEPTH)
layout(std140) uniform XRDrawData {
	vec2 left_up_pos;
	vec2 right_up_pos;
	vec2 left_down_pos;
	vec2 right_down_pos;
	vec4 door_position;
	mat4 door_world_transform;
	mat4 xr_standard_projection_matrix;
	mat4 xr_standard_camera_inverse_matrix;
};
out vec4 clip_position_interp;
out vec4 standard_position_interp;
#endif

#include "drivers/gles_common/shaders/scene_vertex.glsl"

#ifdef USE_SKELETON
mat4 get_bone_matrix() {
	mat3x4 rows = mat3x4(0.0);
	for (int i = 0; i < 4; i++) {
		ivec2 texel = ivec2(int(bone_ids[i]) % 256, int(bone_ids[i]) / 256 * 3);
		rows += mat3x4(texelFetch(skeleton_texture, texel, 0), texelFetch(skeleton_texture, texel + ivec2(0, 1), 0),
						texelFetch(skeleton_texture, texel + ivec2(0, 2), 0)) *
				bone_weights[i];
	}
	return transpose(mat4(rows[0], rows[1], rows[2], vec4(0.0, 0.0, 0.0, 1.0)));
}
#endif

#if defined(USE_VERTEX_LIGHTING) && !defined(RENDER_DEPTH)
void light_vertex() {
	directional_diffuse_interp = vec3(0.0);
	directional_specular_interp = vec3(0.0);
	diffuse_light_interp = vec3(0.0);
	specular_light_interp = vec3(0.0);
#ifdef USE_LIGHT_DIRECTIONAL
	add_light(-light_direction_attenuation.xyz, light_color_energy.rgb, light_params.z, directional_diffuse_interp,
			directional_specular_interp);
#endif
#ifdef USE_FORWARD_LIGHTING
	vec3 light;
	for (int i = 0; i < omni_light_count; i++) {
		LightData source = GET_LIGHT(omni_lights, omni_light_indices[i]);
		float attenuation = reach_omni_light(source, vertex.xyz, light);
		add_light(light, source.light_color_energy.rgb * attenuation, source.light_params.z, diffuse_light_interp, specular_light_interp);
	}
	for (int i = 0; i < spot_light_count; i++) {
		LightData source = GET_LIGHT(spot_lights, spot_light_indices[i]);
		float attenuation = reach_spot_light(source, vertex.xyz, light);
		add_light(light, source.light_color_energy.rgb * attenuation, source.light_params.z, diffuse_light_interp, specular_light_interp);
	}
#endif
}
#endif

void main() {
	place_vertex();
#if defined(RENDER_DEPTH_DUAL_PARABOLOID)
	push_back(z_offset, shadow_dual_paraboloid_render_zfar, shadow_dual_paraboloid_render_side);
#elif defined(RENDER_DEPTH)
	push_back(z_offset, z_slope_scale);
#elif defined(USE_VERTEX_LIGHTING)
	light_vertex();
#endif
	gl_Position = project_vertex();
#if defined(DRAW_XR_CAMERA) && !defined(RENDER_DEPTH)
	clip_position_interp = gl_Position;
	standard_position_interp =
			xr_standard_projection_matrix * xr_standard_camera_inverse_matrix * camera_matrix * vec4(vertex_interp, 1.0);
#endif
}

[fragment]
#define M_PI 3.14159265359
#define SHADER_IS_SRGB false
#ifdef SHADOW_MODE_MSM_NORMAL
#define MOMENTS_QUANTIZED
#endif

#define VARYING in
#include "drivers/gles_common/shaders/scene_varyings.glsl"
#ifdef USE_VERTEX_LIGHTING
in vec3 directional_diffuse_interp;
in vec3 directional_specular_interp;
in vec3 diffuse_light_interp;
in vec3 specular_light_interp;
#endif

#ifdef USE_MULTIPLE_RENDER_TARGETS
// The alpha is how much of it ambient occlusion darkens.
layout(location = 0) out vec4 diffuse_buffer;
// The alpha is the metal.
layout(location = 1) out vec4 specular_buffer;
layout(location = 2) out vec4 normal_mr_buffer;
layout(location = 3) out vec4 aPosition;
layout(location = 4) out vec4 aNormal;
layout(location = 5) out float sss_buffer;
#else
layout(location = 0) out vec4 frag_color;
#endif

#include "drivers/gles_common/shaders/scene_data.glsl"
uniform mat4 world_transform;
uniform sampler2D depth_buffer;
#ifdef SCREEN_TEXTURE_USED
uniform sampler2D screen_texture;
#endif

#include "drivers/gles_common/shaders/scene_material.glsl"

#ifdef SHADOW_MODE_MSM
#include "drivers/gles_common/shaders/moments.glsl"
#endif

#if !defined(RENDER_DEPTH) && !defined(SHADELESS)
#include "drivers/gles_common/shaders/surface.glsl"
#include "drivers/gles_common/shaders/scene_lights.glsl"
#include "drivers/gles_common/shaders/paraboloid.glsl"

#if !defined(SHADOWS_DISABLED) && defined(USE_SHADOW)
#define HAS_SHADOWS
#ifdef SHADOW_MODE_MSM
uniform float msm_light_bleed;
uniform float msm_shadow_depth_bias;
uniform float msm_shadow_bias;
#define ShadowMap sampler2D

float sample_shadow(ShadowMap map, vec2 pixel_size, vec3 place) {
	vec4 moments = decode_moments(texture(map, place.xy));
	return get_moments_light(moments, place.z - msm_shadow_depth_bias, msm_shadow_bias, msm_light_bleed);
}
#else
#define ShadowMap sampler2DShadow

float sample_shadow(ShadowMap map, vec2 pixel_size, vec3 place) {
	float light = texture(map, place);
#if defined(SHADOW_MODE_PCF_13) || defined(SHADOW_MODE_PCF_5)
	light += texture(map, place + vec3(pixel_size.x, 0.0, 0.0)) + texture(map, place - vec3(pixel_size.x, 0.0, 0.0));
	light += texture(map, place + vec3(0.0, pixel_size.y, 0.0)) + texture(map, place - vec3(0.0, pixel_size.y, 0.0));
#ifdef SHADOW_MODE_PCF_13
	light += texture(map, place + vec3(pixel_size.x, pixel_size.y, 0.0)) + texture(map, place - vec3(pixel_size.x, pixel_size.y, 0.0));
	light += texture(map, place + vec3(pixel_size.x, -pixel_size.y, 0.0)) + texture(map, place - vec3(pixel_size.x, -pixel_size.y, 0.0));
	light += texture(map, place + vec3(pixel_size.x * 2.0, 0.0, 0.0)) + texture(map, place - vec3(pixel_size.x * 2.0, 0.0, 0.0));
	light += texture(map, place + vec3(0.0, pixel_size.y * 2.0, 0.0)) + texture(map, place - vec3(0.0, pixel_size.y * 2.0, 0.0));
	return light / 13.0;
#else
	return light / 5.0;
#endif
#endif
	return light;
}
#endif
#endif

#ifdef USE_CONTACT_SHADOWS
// Whether something in the picture lies close before the surface, on the way to the light.
float trace_contact_shadow(vec3 light, float size) {
	const int STEPS = 24;
	// On a slant a surface would meet itself within a pixel.
	float distance = max(-vertex.z, 0.0);
	float pixel_size = 2.0 * screen_pixel_size.y / abs(projection_matrix[1][1]) * (projection_matrix[3][3] == 0.0 ? distance : 1.0);
	vec3 place = vertex + normal * max(distance * 0.002, pixel_size);
	vec3 step_way = light * size / float(STEPS);
	for (int i = 0; i < STEPS; i++) {
		place += step_way;
		vec4 clip_place = projection_matrix * vec4(place, 1.0);
		vec3 window_place = clip_place.xyz / clip_place.w * 0.5 + 0.5;
		if (clip_place.w <= 0.0 || any(lessThan(window_place, vec3(0.0))) || any(greaterThan(window_place, vec3(1.0)))) {
			break;
		}
		float depth = textureLod(depth_buffer, window_place.xy, 0.0).r;
		if (depth < window_place.z) {
			vec4 seen = inv_projection_matrix * vec4(vec3(window_place.xy, depth) * 2.0 - 1.0, 1.0);
			// What lies further in front doesn't hide the light.
			if (seen.z / seen.w - place.z < max(size, length(step_way) * 2.0)) {
				return smoothstep(0.7, 1.0, float(i) / float(STEPS));
			}
		}
	}
	return 1.0;
}
#endif

#ifdef USE_LIGHT_DIRECTIONAL
#if defined(HAS_SHADOWS) && defined(LIGHT_DIRECTIONAL_SHADOW)
#ifdef SHADOW_MODE_MSM
uniform sampler2D directional_shadow_msm;
#define directional_shadow directional_shadow_msm
#else
uniform sampler2DShadow directional_shadow;
#endif

float sample_split(mat4 matrix) {
	vec4 place = matrix * vec4(vertex, 1.0);
	return sample_shadow(directional_shadow, directional_shadow_pixel_size, place.xyz / place.w);
}

#include "drivers/gles_common/shaders/shadow_splits.glsl"
#endif

// What the shadow leaves of the sun.
vec3 get_directional_attenuation() {
	vec3 attenuation = vec3(1.0);
#if defined(HAS_SHADOWS) && defined(LIGHT_DIRECTIONAL_SHADOW)
	float shadow = get_directional_shadow();
#ifdef USE_CONTACT_SHADOWS
	if (shadow > 0.01 && shadow_color_contact.a > 0.0) {
		shadow = min(shadow, trace_contact_shadow(-light_direction_attenuation.xyz, shadow_color_contact.a));
	}
#endif
	attenuation = mix(shadow_color_contact.rgb, vec3(1.0), shadow);
#endif
	return attenuation;
}
#endif

#ifdef USE_FORWARD_LIGHTING
#if defined(HAS_SHADOWS) && !defined(USE_VERTEX_LIGHTING)
#ifdef SHADOW_MODE_MSM
uniform sampler2D shadow_atlas_msm;
#define shadow_atlas shadow_atlas_msm
#else
uniform sampler2DShadow shadow_atlas;
#endif

#include "drivers/gles_common/shaders/omni_place.glsl"

float get_omni_shadow(LightData source) {
	vec3 place = (source.shadow_matrix * vec4(vertex, 1.0)).xyz;
	vec3 side = mat3(source.shadow_matrix) * normalize_or_face_eye(normal_interp);
	place = get_omni_place(place, side, source.light_clamp, shadow_atlas_pixel_size.y, 1.0 / source.light_pos_inv_radius.w);
	return sample_shadow(shadow_atlas, shadow_atlas_pixel_size, place);
}

float get_spot_shadow(LightData source) {
	vec4 shadow_place = source.shadow_matrix * vec4(vertex, 1.0);
	vec3 place = shadow_place.xyz / shadow_place.w;
#ifdef SHADOW_MODE_MSM
	return get_moments_spot_light(shadow_atlas, place, shadow_atlas_pixel_size);
#else
	return sample_shadow(shadow_atlas, shadow_atlas_pixel_size, place);
#endif
}
#endif

vec3 get_local_attenuation(LightData source, vec3 light, float attenuation, bool is_spot) {
	vec3 result = vec3(attenuation);
#if defined(HAS_SHADOWS) && !defined(USE_VERTEX_LIGHTING)
	if (source.light_params.w > 0.5 && attenuation > 0.0) {
		float shadow = is_spot ? get_spot_shadow(source) : get_omni_shadow(source);
#ifdef USE_CONTACT_SHADOWS
		if (shadow > 0.01 && source.shadow_color_contact.a > 0.0) {
			float size = min(source.shadow_color_contact.a, length(source.light_pos_inv_radius.xyz - vertex));
			shadow = min(shadow, trace_contact_shadow(light, size));
		}
#endif
		result *= mix(source.shadow_color_contact.rgb, vec3(1.0), shadow);
	}
#endif
	return result;
}

void light_locally() {
	vec3 light;
	for (int i = 0; i < omni_light_count; i++) {
		LightData source = GET_LIGHT(omni_lights, omni_light_indices[i]);
		float attenuation = reach_omni_light(source, vertex, light);
		shine(light, source.light_color_energy.rgb, get_local_attenuation(source, light, attenuation, false), source.light_params.z);
	}
	for (int i = 0; i < spot_light_count; i++) {
		LightData source = GET_LIGHT(spot_lights, spot_light_indices[i]);
		float attenuation = reach_spot_light(source, vertex, light);
		shine(light, source.light_color_energy.rgb, get_local_attenuation(source, light, attenuation, true), source.light_params.z);
	}
}

// What comes from all around.
vec3 ambient_light = vec3(0.0);
vec3 environment_light = vec3(0.0);

#ifdef USE_RADIANCE_MAP
layout(std140) uniform Radiance {
	mat4 radiance_inverse_xform;
	float radiance_ambient_contribution;
};
uniform sampler2D irradiance_map;
#ifdef USE_RADIANCE_MAP_ARRAY
uniform sampler2DArray radiance_map;
#else
uniform sampler2D radiance_map;
#endif

// Panoramas look along +z where cameras look along -z.
vec2 get_sky_uv(vec3 direction) {
	return paraboloid_uv((mat3(radiance_inverse_xform) * direction) * vec3(1.0, 1.0, -1.0));
}

vec3 get_radiance(vec3 direction) {
	vec2 uv = get_sky_uv(direction);
	float level = roughness * 5.0;
#ifdef USE_RADIANCE_MAP_ARRAY
	float layer = floor(level);
	vec3 rougher = textureLod(radiance_map, vec3(uv, min(layer + 1.0, 5.0)), 0.0).rgb;
	// Mipmaps would show the seam between the halves.
	return mix(textureLod(radiance_map, vec3(uv, layer), 0.0).rgb, rougher, level - layer);
#else
	return textureLod(radiance_map, uv, level).rgb;
#endif
}
#endif

struct ReflectionData {
	vec4 box_extents;
	vec4 box_offset;
	// Intensity, nothing, interior, box projection.
	vec4 params;
	vec4 ambient;
	vec4 atlas_clamp;
	mat4 local_matrix;
};
layout(std140) uniform ReflectionProbeData {
	// Nine for each.
	vec4 reflections[MAX_REFLECTION_DATA_STRUCTS * 9];
};
uniform sampler2D reflection_atlas;
uniform int reflection_indices[MAX_FORWARD_LIGHTS];
uniform int reflection_count;

vec3 read_reflection(ReflectionData probe, vec3 direction, float level) {
	// The half that looks along -z comes first.
	vec2 uv = paraboloid_uv(vec3(direction.xy, -direction.z));
	// The probe's neighbours in the atlas must not shine in.
	vec2 border = 0.5 * exp2(level) / vec2(textureSize(reflection_atlas, 0)) / probe.atlas_clamp.zw;
	float half_start = uv.y < 0.5 ? 0.0 : 0.5;
	uv = clamp(uv, vec2(border.x, half_start + border.y), vec2(1.0 - border.x, half_start + 0.5 - border.y));
	return textureLod(reflection_atlas, probe.atlas_clamp.xy + uv * probe.atlas_clamp.zw, level).rgb;
}

#include "drivers/gles_common/shaders/probe_space.glsl"

// The weights are in the alphas.
void add_reflection_probe(ReflectionData probe, vec3 sky_light, vec3 sky_ambient, inout vec4 reflection_sum, inout vec4 ambient_sum) {
	vec3 place = (probe.local_matrix * vec4(vertex, 1.0)).xyz;
	float blend = get_probe_weight(place, probe.box_extents.xyz);
	if (blend <= 0.0) {
		return;
	}

	vec3 direction = mat3(probe.local_matrix) * reflect(normalize(vertex), normal);
	if (probe.params.w > 0.5) {
		direction = project_to_box(place, direction, probe.box_extents.xyz, probe.box_offset.xyz);
	}
	bool is_interior = probe.params.z > 0.5;
	vec3 reflected = read_reflection(probe, direction, roughness * 5.0) * probe.params.x;
	reflection_sum += vec4(is_interior ? reflected : mix(sky_light, reflected, blend), 1.0) * blend;

	vec3 ambient = mix(probe.ambient.rgb, read_reflection(probe, mat3(probe.local_matrix) * normal, 5.0), probe.ambient.a);
	ambient_sum += vec4(is_interior ? ambient : mix(sky_ambient, ambient, blend), 1.0) * blend;
}

#if defined(USE_LIGHTMAP)
#include "drivers/gles_common/shaders/lightmap.glsl"
#elif defined(USE_LIGHTMAP_CAPTURE)
uniform vec4 lightmap_captures[12];
#include "drivers/gles_common/shaders/captured_light.glsl"
#endif

#ifdef USE_GI_PROBES
uniform sampler3D gi_probe1;
uniform mat4 gi_probe_xform1;
uniform vec3 gi_probe_bounds1;
uniform vec3 gi_probe_cell_size1;
uniform float gi_probe_multiplier1;
uniform float gi_probe_bias1;
uniform float gi_probe_normal_bias1;
uniform bool gi_probe_blend_ambient1;
uniform sampler3D gi_probe2;
uniform mat4 gi_probe_xform2;
uniform vec3 gi_probe_bounds2;
uniform vec3 gi_probe_cell_size2;
uniform float gi_probe_multiplier2;
uniform float gi_probe_bias2;
uniform float gi_probe_normal_bias2;
uniform bool gi_probe2_enabled;
uniform bool gi_probe_blend_ambient2;

// The light within a cone, in cells. What is left of its alpha went through.
vec4 trace_cone(sampler3D probe, vec3 cell_size, vec3 place, vec3 direction, float tangent, float max_distance, float bias) {
	vec4 light = vec4(0.0);
	float distance = bias;
	while (distance < max_distance && light.a < 0.95) {
		float diameter = max(1.0, 2.0 * tangent * distance);
		vec4 cell = textureLod(probe, (place + distance * direction) * cell_size, log2(diameter));
		light += (1.0 - light.a) * vec4(cell.rgb, cell.a);
		distance += diameter * 0.5;
	}
	return light;
}

void add_gi_probe(sampler3D probe, mat4 matrix, vec3 bounds, vec3 cell_size, float multiplier, float bias, float normal_bias,
		bool blend_ambient, inout vec4 ambient_sum, inout vec4 reflection_sum) {
	vec3 place = (matrix * vec4(vertex, 1.0)).xyz;
	vec3 probe_normal = normalize(mat3(matrix) * normal);
	place += probe_normal * normal_bias;
	if (any(bvec2(any(lessThan(place, vec3(0.0))), any(greaterThan(place, bounds))))) {
		return;
	}
	// A probe fades over a tenth of its size.
	vec3 border = clamp(min(place, bounds - place) / (bounds * 0.1), 0.0, 1.0);
	float weight = min(border.x, min(border.y, border.z)) + 0.0001;
	float max_distance = length(bounds);

	vec3 up = abs(probe_normal.y) < 0.9 ? vec3(0.0, 1.0, 0.0) : vec3(1.0, 0.0, 0.0);
	vec3 side = normalize(cross(up, probe_normal));
	mat3 frame = mat3(side, cross(probe_normal, side), probe_normal);
#ifdef VCT_QUALITY_HIGH
	const int CONES = 6;
	const float TANGENT = 0.577;
	vec3 directions[6] = vec3[6](vec3(0.0, 0.0, 1.0), vec3(0.866025, 0.0, 0.5), vec3(0.267617, 0.823639, 0.5),
			vec3(-0.700629, 0.509037, 0.5), vec3(-0.700629, -0.509037, 0.5), vec3(0.267617, -0.823639, 0.5));
	float weights[6] = float[6](0.25, 0.15, 0.15, 0.15, 0.15, 0.15);
#else
	const int CONES = 4;
	const float TANGENT = 0.98269;
	vec3 directions[4] = vec3[4](vec3(0.707107, 0.0, 0.707107), vec3(0.0, 0.707107, 0.707107), vec3(-0.707107, 0.0, 0.707107),
			vec3(0.0, -0.707107, 0.707107));
	float weights[4] = float[4](0.25, 0.25, 0.25, 0.25);
#endif
	vec3 ambient = vec3(0.0);
	for (int i = 0; i < CONES; i++) {
		vec4 light = trace_cone(probe, cell_size, place, frame * directions[i], TANGENT, max_distance, bias);
		vec3 color = light.rgb * multiplier;
		if (blend_ambient) {
			color = mix(ambient_light, color, min(1.0, light.a / 0.95));
		}
		ambient += color * weights[i];
	}
	ambient_sum += vec4(ambient, 1.0) * weight;

	vec3 direction = normalize(mat3(matrix) * reflect(normalize(vertex), normal));
	vec4 light = trace_cone(probe, cell_size, place, direction, tan(roughness * 0.5 * M_PI * 0.99), max_distance, bias);
	vec3 reflected = light.rgb * multiplier;
	if (blend_ambient) {
		reflected = mix(environment_light, reflected, min(1.0, light.a / 0.95));
	}
	reflection_sum += vec4(reflected, 1.0) * weight;
}
#endif

void light_from_environment() {
	vec3 reflection = reflect(normalize(vertex), normal);
#ifdef AMBIENT_LIGHT_DISABLED
	ambient_light = vec3(0.0);
#else
	ambient_light = ambient_light_color.rgb * ambient_energy;
#endif
#ifdef USE_RADIANCE_MAP
	environment_light = get_radiance(reflection) * bg_energy;
#ifndef AMBIENT_LIGHT_DISABLED
	vec3 sky_ambient = textureLod(irradiance_map, get_sky_uv(normal), 0.0).rgb * bg_energy;
	ambient_light = mix(ambient_light_color.rgb, sky_ambient, radiance_ambient_contribution) * ambient_energy;
#endif
#else
	environment_light = bg_color.rgb * bg_energy;
#endif

	vec4 reflection_sum = vec4(0.0);
	vec4 ambient_sum = vec4(0.0);
#ifdef USE_GI_PROBES
	add_gi_probe(gi_probe1, gi_probe_xform1, gi_probe_bounds1, gi_probe_cell_size1, gi_probe_multiplier1, gi_probe_bias1,
			gi_probe_normal_bias1, gi_probe_blend_ambient1, ambient_sum, reflection_sum);
	if (gi_probe2_enabled) {
		add_gi_probe(gi_probe2, gi_probe_xform2, gi_probe_bounds2, gi_probe_cell_size2, gi_probe_multiplier2, gi_probe_bias2,
				gi_probe_normal_bias2, gi_probe_blend_ambient2, ambient_sum, reflection_sum);
	}
	if (ambient_sum.a > 0.0) {
		ambient_light = ambient_sum.rgb / ambient_sum.a;
		environment_light = reflection_sum.rgb / reflection_sum.a;
	}
	reflection_sum = vec4(0.0);
	ambient_sum = vec4(0.0);
#endif
	for (int i = 0; i < reflection_count; i++) {
		int first = reflection_indices[i] * 9;
		ReflectionData probe = ReflectionData(reflections[first], reflections[first + 1], reflections[first + 2], reflections[first + 3],
				reflections[first + 4], mat4(reflections[first + 5], reflections[first + 6], reflections[first + 7], reflections[first + 8]));
		add_reflection_probe(probe, environment_light, ambient_light, reflection_sum, ambient_sum);
	}
	if (reflection_sum.a > 0.0) {
		environment_light = reflection_sum.rgb / reflection_sum.a;
#if !defined(USE_LIGHTMAP) && !defined(USE_LIGHTMAP_CAPTURE) && !defined(AMBIENT_LIGHT_DISABLED)
		ambient_light = ambient_sum.rgb / ambient_sum.a;
#endif
	}
	environment_light = reflect_environment(environment_light) * reflection_multiplier;

#if defined(USE_LIGHTMAP)
	ambient_light = get_baked_light();
#elif defined(USE_LIGHTMAP_CAPTURE)
	vec3 captured = get_captured_light(lightmap_captures, normalize(mat3(camera_matrix) * normal));
	ambient_light = lightmap_captures[0].a > 0.5 ? ambient_light + captured : captured;
#endif
}
#endif
#endif

#ifndef RENDER_DEPTH
#define fog_color_base vec4(fog_color_enabled.rgb, fog_density)
#define fog_max_distance (fog_depth_end > 0.0 ? fog_depth_end : z_far)
#if defined(USE_LIGHT_DIRECTIONAL) && !defined(SHADELESS)
#define FOG_SUN_DIRECTION light_direction_attenuation.xyz
#endif
#include "drivers/gles_common/shaders/fog.glsl"
#endif

#if defined(DRAW_XR_CAMERA) && !defined(RENDER_DEPTH)
layout(std140) uniform XRDrawData {
	vec2 left_up_pos;
	vec2 right_up_pos;
	vec2 left_down_pos;
	vec2 right_down_pos;
	vec4 door_position;
	mat4 door_world_transform;
	mat4 xr_standard_projection_matrix;
	mat4 xr_standard_camera_inverse_matrix;
};
in vec4 clip_position_interp;
in vec4 standard_position_interp;
#include "drivers/gles_common/shaders/quadrilateral.glsl"

// What lies behind the door can only be seen through it.
void clip_to_door() {
	vec4 door = xr_standard_projection_matrix * xr_standard_camera_inverse_matrix * door_world_transform * door_position;
	if (door.w == 0.0 || standard_position_interp.w == 0.0) {
		return;
	}
	float door_depth = door.z / door.w * 0.5 + 0.5;
	float depth = standard_position_interp.z / standard_position_interp.w * 0.5 + 0.5;
	vec2 place = clip_position_interp.xy / clip_position_interp.w;
	if (depth < 1.0 && depth > door_depth && !is_in_quadrilateral(place, left_up_pos, right_up_pos, right_down_pos, left_down_pos)) {
		discard;
	}
}
#endif

void main() {
#ifdef RENDER_DEPTH_DUAL_PARABOLOID
	if (dp_clip > 0.0) {
		discard;
	}
#endif
#if defined(DRAW_XR_CAMERA) && !defined(RENDER_DEPTH)
	clip_to_door();
#endif
#ifdef DEPTH_USED
	gl_FragDepth = gl_FragCoord.z;
#endif

	describe_surface();

#ifdef RENDER_DEPTH
#ifdef SHADOW_MODE_MSM
	frag_color = encode_moments(gl_FragCoord.z);
#endif
#else

	float metal = 0.0;
	float occlusion = 1.0;
#ifdef SHADELESS
	diffuse_light = albedo;
#else
#ifdef USE_VERTEX_LIGHTING
	diffuse_light = diffuse_light_interp * albedo;
	specular_light = specular_light_interp;
#endif
#ifdef USE_LIGHT_DIRECTIONAL
	vec3 sun_attenuation = get_directional_attenuation();
#ifdef USE_VERTEX_LIGHTING
	diffuse_light += directional_diffuse_interp * albedo * sun_attenuation;
	specular_light += directional_specular_interp * sun_attenuation;
#else
	shine(-light_direction_attenuation.xyz, light_color_energy.rgb, sun_attenuation, light_params.z);
#endif
#endif

	vec3 surroundings = vec3(0.0);
#ifdef USE_FORWARD_LIGHTING
#ifndef USE_VERTEX_LIGHTING
	light_locally();
#endif
	light_from_environment();
	specular_light += environment_light;
#ifdef USE_SHADOW_TO_OPACITY
	alpha = min(alpha, clamp(length(ambient_light), 0.0, 1.0));
#endif
	surroundings = ambient_light * albedo;
#endif
#ifdef USE_SHADOW_TO_OPACITY
	clip_alpha();
#endif
#ifdef ENABLE_AO
	surroundings *= ao;
	float light_ao = mix(1.0, ao, ao_light_affect);
	diffuse_light *= light_ao;
	specular_light *= light_ao;
#endif
	metal = metallic;
	diffuse_light *= 1.0 - metallic;
	surroundings *= 1.0 - metallic;
	// Lights reach what is hidden from the sky.
	float ambient_share = max(surroundings.r, max(surroundings.g, surroundings.b)) /
			max(max(surroundings.r + diffuse_light.r, max(surroundings.g + diffuse_light.g, surroundings.b + diffuse_light.b)), 0.0001);
	// Some lights take light away.
	occlusion = mix(clamp(ambient_share, 0.0, 1.0), 1.0, ambient_occlusion_affect_light);
#ifdef ENABLE_AO
	occlusion *= ambient_occlusion_affect_ao_channel;
#endif
	diffuse_light += surroundings;
#ifdef USE_FORWARD_LIGHTING
	diffuse_light += emission;
#endif
#endif

	vec4 fog = fog_color_enabled.a < 0.5 ? vec4(0.0) : get_fog(vertex, diffuse_light + specular_light);
#if defined(USE_FORWARD_LIGHTING) || defined(SHADELESS)
	diffuse_light = mix(diffuse_light, fog.rgb, fog.a);
#else
	diffuse_light *= 1.0 - fog.a;
#endif
	specular_light *= 1.0 - fog.a;

#ifdef USE_MULTIPLE_RENDER_TARGETS
#if defined(USE_FORWARD_LIGHTING) || defined(SHADELESS)
	diffuse_buffer = vec4(diffuse_light, occlusion);
	specular_buffer = vec4(specular_light, metal);
	normal_mr_buffer = vec4(normal * 0.5 + 0.5, roughness);
	aPosition = vec4(vertex_interp, 1.0);
	aNormal = vec4(normalize_or_face_eye(normal_interp), 1.0);
	sss_buffer = sss_strength;
#else
	// A further light is added to what the first one left.
	diffuse_buffer = vec4(diffuse_light, 0.0);
	specular_buffer = vec4(specular_light, 0.0);
	normal_mr_buffer = vec4(0.0);
	aPosition = vec4(0.0);
	aNormal = vec4(0.0);
	sss_buffer = 0.0;
#endif
#else
	frag_color = vec4(diffuse_light + specular_light, alpha);
#endif
#endif
}
