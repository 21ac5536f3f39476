// Draws every surface in 3D, with the code of its material: once with the light that is all around and one lamp, once more for each other
// lamp, or just how far away it is.
[conditionals]
USE_SKELETON
USE_SKELETON_SOFTWARE
USE_INSTANCING
RENDER_DEPTH
RENDER_DEPTH_DUAL_PARABOLOID
USE_VERTEX_LIGHTING
USE_REFLECTION_PROBE1
USE_REFLECTION_PROBE2
LIGHT_MODE_DIRECTIONAL
FOG_DEPTH_ENABLED
FOG_HEIGHT_ENABLED
LIGHT_MODE_OMNI
LIGHT_MODE_SPOT
USE_LIGHTMAP
USE_LIGHTMAP_CAPTURE
USE_LIGHTMAP_FILTER_BICUBIC
USE_RADIANCE_MAP
USE_LIGHTING
USE_SHADOW
USE_SHADOW_TO_OPACITY
USE_RGBA_SHADOWS
SHADOW_MODE_PCF_13
SHADOW_MODE_PCF_5
SHADOW_MODE_MSM
SHADOW_MODE_MSM_NORMAL
USE_DEPTH_PREPASS
BASE_PASS
AMBIENT_LIGHT_DISABLED
LIGHT_USE_PSSM4
LIGHT_USE_PSSM_BLEND
LIGHT_USE_PSSM2
SHADELESS
[uniforms]
skeleton_texture_size
camera_matrix
camera_inverse_matrix
projection_matrix
projection_inverse_matrix
world_transform
time
viewport_size
screen_pixel_size
light_bias
light_normal_bias
shadow_dual_paraboloid_render_zfar
shadow_dual_paraboloid_render_side
light_shadow_matrix
light_shadow_matrix2
light_shadow_matrix3
light_shadow_matrix4
light_split_offsets
light_clamp
shadow_pixel_size
light_color
shadow_color
light_specular
light_direction
light_position
light_range
light_attenuation
light_spot_attenuation
light_spot_angle
// The second one's follow in the same order.
refprobe1_local_matrix
refprobe1_box_extents
refprobe1_box_offset
refprobe1_use_box_project
refprobe1_exterior
refprobe1_intensity
refprobe1_ambient
refprobe2_local_matrix
refprobe2_box_extents
refprobe2_box_offset
refprobe2_use_box_project
refprobe2_exterior
refprobe2_intensity
refprobe2_ambient
fog_color_base
fog_sun_color_amount
fog_transmit_enabled
fog_transmit_curve
fog_depth_begin
fog_depth_curve
fog_max_distance
fog_height_min
fog_height_max
fog_height_curve
msm_light_bleed
msm_shadow_depth_bias
msm_shadow_bias
lightmap_energy
lightmap_texture_size
lightmap_uv_rect
lightmap_captures
radiance_inverse_xform
bg_color
bg_energy
ambient_sky_contribution
ambient_color
ambient_energy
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
bone_transform_row_0 13
bone_transform_row_1 14
bone_transform_row_2 15
[samplers]
bone_transforms -1
radiance_map -2
shadow_map -3
screen_texture -4
reflection_probe1 -5
reflection_probe2 -6
lightmap -7
depth_texture -8
[vertex]
#define M_PI 3.14159265359
#define SHADER_IS_SRGB true
#include "drivers/gles_common/shaders/vertex_words.glsl"
#include "drivers/gles_common/shaders/older_functions.glsl"
#include "drivers/gles_common/shaders/scene_varyings.glsl"
#include "drivers/gles_common/shaders/pass_data.glsl"

#include "drivers/gles_common/shaders/scene_vertex.glsl"

#ifdef USE_SKELETON
#ifdef USE_SKELETON_SOFTWARE
// What the bones make of this vertex.
attribute vec4 bone_transform_row_0;
attribute vec4 bone_transform_row_1;
attribute vec4 bone_transform_row_2;

mat4 get_bone_matrix() {
	return transpose(mat4(bone_transform_row_0, bone_transform_row_1, bone_transform_row_2, vec4(0.0, 0.0, 0.0, 1.0)));
}
#else
attribute vec4 bone_ids;
attribute vec4 bone_weights;
uniform sampler2D bone_transforms;
uniform vec2 skeleton_texture_size;

mat4 get_bone_matrix() {
	mat3x4 rows = mat3x4(0.0);
	for (int i = 0; i < 4; i++) {
		// Rows of 256 bones, three for each.
		vec2 texel = vec2(mod(bone_ids[i], 256.0), floor(bone_ids[i] / 256.0) * 3.0) + 0.5;
		rows += mat3x4(texture2DLod(bone_transforms, texel / skeleton_texture_size, 0.0),
						texture2DLod(bone_transforms, (texel + vec2(0.0, 1.0)) / skeleton_texture_size, 0.0),
						texture2DLod(bone_transforms, (texel + vec2(0.0, 2.0)) / skeleton_texture_size, 0.0)) *
				bone_weights[i];
	}
	return transpose(mat4(rows[0], rows[1], rows[2], vec4(0.0, 0.0, 0.0, 1.0)));
}
#endif
#endif

#ifdef RENDER_DEPTH
uniform float light_bias;
uniform float light_normal_bias;
uniform float shadow_dual_paraboloid_render_zfar;
uniform float shadow_dual_paraboloid_render_side;

#elif defined(USE_VERTEX_LIGHTING)
#ifdef USE_LIGHTING
#include "drivers/gles_common/shaders/pass_light.glsl"
varying vec3 diffuse_interp;
varying vec3 specular_interp;
#ifdef LIGHT_MODE_DIRECTIONAL
#define FOG_SUN_DIRECTION light_direction
#endif
#endif
#ifdef USE_FOG
#include "drivers/gles_common/shaders/fog.glsl"
varying vec4 fog_interp;
#endif

#if defined(USE_REFLECTION_PROBE1) || defined(USE_REFLECTION_PROBE2)
uniform mat4 refprobe1_local_matrix;
uniform vec3 refprobe1_box_extents;
uniform mat4 refprobe2_local_matrix;
uniform vec3 refprobe2_box_extents;
varying vec4 refprobe1_reflection_normal_blend;
varying vec3 refprobe1_ambient_normal;
varying vec4 refprobe2_reflection_normal_blend;
varying vec3 refprobe2_ambient_normal;

// Where the probe must look, and how near its walls are.
void find_reflection(mat4 matrix, vec3 extents, out vec4 direction_blend, out vec3 ambient_normal) {
	vec3 inner = abs((matrix * vec4(vertex_interp, 1.0)).xyz / extents);
	direction_blend = vec4(mat3(matrix) * normalize(reflect(vertex_interp, normal_interp)), max(inner.x, max(inner.y, inner.z)));
	ambient_normal = mat3(matrix) * normal_interp;
}
#endif

void light_vertex() {
#ifdef USE_LIGHTING
	diffuse_interp = vec3(0.0);
	specular_interp = vec3(0.0);
	vec3 light;
	float attenuation = reach_light(vertex_interp, light);
	add_light(light, light_color.rgb * attenuation, light_specular, diffuse_interp, specular_interp);
#endif
#ifdef USE_FOG
	fog_interp = get_fog(vertex_interp, vec3(0.0));
#endif
#if defined(USE_REFLECTION_PROBE1) || defined(USE_REFLECTION_PROBE2)
	find_reflection(refprobe1_local_matrix, refprobe1_box_extents, refprobe1_reflection_normal_blend, refprobe1_ambient_normal);
	find_reflection(refprobe2_local_matrix, refprobe2_box_extents, refprobe2_reflection_normal_blend, refprobe2_ambient_normal);
#endif
}
#endif

void main() {
	place_vertex();
#if defined(RENDER_DEPTH_DUAL_PARABOLOID)
	push_back(light_bias, shadow_dual_paraboloid_render_zfar, shadow_dual_paraboloid_render_side);
#elif defined(RENDER_DEPTH)
	push_back(light_bias, light_normal_bias);
#elif defined(USE_VERTEX_LIGHTING)
	light_vertex();
#endif
	gl_Position = project_vertex();
}

[fragment]
#define M_PI 3.14159265359
#define SHADER_IS_SRGB true
#ifdef SHADOW_MODE_MSM_NORMAL
#define MOMENTS_QUANTIZED
#endif
#ifdef USE_DEPTH_PREPASS
#define USE_OPAQUE_PREPASS
#ifdef RENDER_DEPTH
const float opaque_prepass_threshold = 0.1;
#else
const float opaque_prepass_threshold = 0.99;
#endif
#endif
#include "drivers/gles_common/shaders/fragment_words.glsl"
#include "drivers/gles_common/shaders/older_functions.glsl"
#include "drivers/gles_common/shaders/scene_varyings.glsl"
#include "drivers/gles_common/shaders/pass_data.glsl"

#ifdef SCREEN_TEXTURE_USED
uniform sampler2D screen_texture;
#endif
#ifdef DEPTH_TEXTURE_USED
uniform sampler2D depth_texture;
#endif

// Materials may write it, and nothing comes of it.
float ignored_depth = 0.0;

#include "drivers/gles_common/shaders/scene_material.glsl"

#ifdef SHADOW_MODE_MSM
#include "drivers/gles_common/shaders/moments.glsl"
#endif

#if !defined(RENDER_DEPTH) && !defined(SHADELESS)
#include "drivers/gles_common/shaders/surface.glsl"

#ifdef USE_LIGHTING
#include "drivers/gles_common/shaders/pass_light.glsl"
#ifdef LIGHT_MODE_DIRECTIONAL
#define FOG_SUN_DIRECTION light_direction
#endif
#ifdef USE_VERTEX_LIGHTING
varying vec3 diffuse_interp;
varying vec3 specular_interp;
#endif

#if defined(USE_SHADOW) && !defined(SHADOWS_DISABLED)
uniform sampler2D shadow_map;
uniform vec2 shadow_pixel_size;
uniform vec4 shadow_color;
// From the view into the map; for an omni light, into its own space.
uniform mat4 light_shadow_matrix;
// The first half of an omni light's part of the map.
uniform vec4 light_clamp;

#ifdef SHADOW_MODE_MSM
uniform float msm_light_bleed;
uniform float msm_shadow_depth_bias;
uniform float msm_shadow_bias;

float sample_shadow(vec3 place) {
	vec4 moments = decode_moments(texture2D(shadow_map, place.xy));
	return get_moments_light(moments, place.z - msm_shadow_depth_bias, msm_shadow_bias, msm_light_bleed);
}
#else
// 1 where nothing lies in front of the place; `x` and `y` are pixels to the side of it.
float see_light(vec3 place, float x, float y) {
	vec4 texel = texture2D(shadow_map, place.xy + vec2(x, y) * shadow_pixel_size);
#ifdef USE_RGBA_SHADOWS
	float depth = dot(texel, vec4(1.0 / (255.0 * 255.0 * 255.0), 1.0 / (255.0 * 255.0), 1.0 / 255.0, 1.0));
#else
	float depth = texel.r;
#endif
	return step(place.z, depth);
}

float sample_shadow(vec3 place) {
#if defined(SHADOW_MODE_PCF_13)
	// What lies between pixels belongs to both: nine of them, of which those at the border count as far as they are covered.
	vec2 f = fract(place.xy / shadow_pixel_size + 0.5);
	place.xy -= f * shadow_pixel_size;
	float light = see_light(place, 0.0, 0.0) + see_light(place, 1.0, 0.0) + see_light(place, 0.0, 1.0) + see_light(place, 1.0, 1.0);
	light += mix(see_light(place, -1.0, 0.0), see_light(place, 2.0, 0.0), f.x);
	light += mix(see_light(place, -1.0, 1.0), see_light(place, 2.0, 1.0), f.x);
	light += mix(see_light(place, 0.0, -1.0), see_light(place, 0.0, 2.0), f.y);
	light += mix(see_light(place, 1.0, -1.0), see_light(place, 1.0, 2.0), f.y);
	light += mix(mix(see_light(place, -1.0, -1.0), see_light(place, 2.0, -1.0), f.x),
			mix(see_light(place, -1.0, 2.0), see_light(place, 2.0, 2.0), f.x), f.y);
	return light / 9.0;
#elif defined(SHADOW_MODE_PCF_5)
	return (see_light(place, 0.0, 0.0) + see_light(place, -1.0, 0.0) + see_light(place, 1.0, 0.0) + see_light(place, 0.0, -1.0) +
				   see_light(place, 0.0, 1.0)) /
			5.0;
#else
	return see_light(place, 0.0, 0.0);
#endif
}
#endif

#if defined(LIGHT_MODE_DIRECTIONAL)
uniform mat4 light_shadow_matrix2;
uniform mat4 light_shadow_matrix3;
uniform mat4 light_shadow_matrix4;
uniform vec4 light_split_offsets;
#define shadow_matrix1 light_shadow_matrix
#define shadow_matrix2 light_shadow_matrix2
#define shadow_matrix3 light_shadow_matrix3
#define shadow_matrix4 light_shadow_matrix4
#define shadow_split_offsets light_split_offsets

float sample_split(mat4 matrix) {
	vec4 place = matrix * vec4(vertex, 1.0);
	return sample_shadow(place.xyz / place.w);
}

#include "drivers/gles_common/shaders/shadow_splits.glsl"
#else
#include "drivers/gles_common/shaders/omni_place.glsl"
#endif

float get_shadow() {
#if defined(LIGHT_MODE_DIRECTIONAL)
	return get_directional_shadow();
#else
	vec4 place = light_shadow_matrix * vec4(vertex, 1.0);
#if defined(LIGHT_MODE_OMNI)
	vec3 side = mat3(light_shadow_matrix) * normalize_or_face_eye(normal_interp);
	return sample_shadow(get_omni_place(place.xyz, side, light_clamp, shadow_pixel_size.y, light_range));
#elif defined(SHADOW_MODE_MSM)
	return get_moments_spot_light(shadow_map, place.xyz / place.w, shadow_pixel_size);
#else
	return sample_shadow(place.xyz / place.w);
#endif
#endif
}
#endif

void add_lamp() {
	vec3 attenuation = vec3(1.0);
#if defined(USE_SHADOW) && !defined(SHADOWS_DISABLED)
	attenuation = mix(shadow_color.rgb, vec3(1.0), get_shadow());
#endif
#ifdef USE_VERTEX_LIGHTING
	diffuse_light += diffuse_interp * albedo * attenuation;
	specular_light += specular_interp * attenuation;
#else
	vec3 light;
	attenuation *= reach_light(vertex, light);
	shine(light, light_color.rgb, attenuation, light_specular);
#endif
}
#endif

#ifdef BASE_PASS
uniform vec4 bg_color;
uniform float bg_energy;
uniform vec4 ambient_color;
uniform float ambient_energy;
vec3 ambient_light = vec3(0.0);
vec3 environment_light = vec3(0.0);

#ifdef USE_RADIANCE_MAP
uniform samplerCube radiance_map;
uniform mat4 radiance_inverse_xform;
uniform float ambient_sky_contribution;

// Panoramas look along +z where cameras look along -z.
vec3 get_radiance(vec3 direction, float level) {
	return textureCubeLod(radiance_map, (mat3(radiance_inverse_xform) * direction) * vec3(1.0, 1.0, -1.0), level).rgb * bg_energy;
}
#endif

#if defined(USE_REFLECTION_PROBE1) || defined(USE_REFLECTION_PROBE2)
#include "drivers/gles_common/shaders/probe_space.glsl"
uniform samplerCube reflection_probe1;
uniform mat4 refprobe1_local_matrix;
uniform vec3 refprobe1_box_extents;
uniform vec3 refprobe1_box_offset;
uniform bool refprobe1_use_box_project;
uniform bool refprobe1_exterior;
uniform float refprobe1_intensity;
uniform vec4 refprobe1_ambient;
uniform samplerCube reflection_probe2;
uniform mat4 refprobe2_local_matrix;
uniform vec3 refprobe2_box_extents;
uniform vec3 refprobe2_box_offset;
uniform bool refprobe2_use_box_project;
uniform bool refprobe2_exterior;
uniform float refprobe2_intensity;
uniform vec4 refprobe2_ambient;
#ifdef USE_VERTEX_LIGHTING
varying vec4 refprobe1_reflection_normal_blend;
varying vec3 refprobe1_ambient_normal;
varying vec4 refprobe2_reflection_normal_blend;
varying vec3 refprobe2_ambient_normal;
#endif

vec4 reflection_sum = vec4(0.0);
vec4 ambient_sum = vec4(0.0);

// The weights are in the alphas.
void add_reflection(samplerCube map, vec3 direction, vec3 ambient_normal, float weight, bool is_exterior, float intensity, vec4 ambient) {
	vec3 reflected = textureCubeLod(map, direction, roughness * 6.0).rgb * intensity;
	reflection_sum += vec4(is_exterior ? mix(environment_light, reflected, weight) : reflected, 1.0) * weight;
	vec3 around = mix(ambient.rgb, textureCubeLod(map, ambient_normal, 6.0).rgb, ambient.a);
	ambient_sum += vec4(is_exterior ? mix(ambient_light, around, weight) : around, 1.0) * weight;
}

vec3 find_reflection(mat4 matrix, vec3 extents, vec3 offset, bool use_box, out float weight) {
	vec3 place = (matrix * vec4(vertex, 1.0)).xyz;
	weight = get_probe_weight(place, extents);
	vec3 direction = mat3(matrix) * reflect(normalize(vertex), normal);
	return use_box ? project_to_box(place, direction, extents, offset) : direction;
}

void add_reflection_probes() {
	float weight;
	vec3 direction;
	vec3 ambient_normal;
#ifdef USE_REFLECTION_PROBE1
#ifdef USE_VERTEX_LIGHTING
	direction = refprobe1_reflection_normal_blend.xyz;
	weight = max(0.0, 1.0 - refprobe1_reflection_normal_blend.a * refprobe1_reflection_normal_blend.a);
	ambient_normal = refprobe1_ambient_normal;
#else
	direction = find_reflection(refprobe1_local_matrix, refprobe1_box_extents, refprobe1_box_offset, refprobe1_use_box_project, weight);
	ambient_normal = mat3(refprobe1_local_matrix) * normal;
#endif
	add_reflection(reflection_probe1, direction, ambient_normal, weight, refprobe1_exterior, refprobe1_intensity, refprobe1_ambient);
#endif
#ifdef USE_REFLECTION_PROBE2
#ifdef USE_VERTEX_LIGHTING
	direction = refprobe2_reflection_normal_blend.xyz;
	weight = max(0.0, 1.0 - refprobe2_reflection_normal_blend.a * refprobe2_reflection_normal_blend.a);
	ambient_normal = refprobe2_ambient_normal;
#else
	direction = find_reflection(refprobe2_local_matrix, refprobe2_box_extents, refprobe2_box_offset, refprobe2_use_box_project, weight);
	ambient_normal = mat3(refprobe2_local_matrix) * normal;
#endif
	add_reflection(reflection_probe2, direction, ambient_normal, weight, refprobe2_exterior, refprobe2_intensity, refprobe2_ambient);
#endif
	if (reflection_sum.a > 0.0) {
		environment_light = reflection_sum.rgb / reflection_sum.a;
#if !defined(USE_LIGHTMAP) && !defined(USE_LIGHTMAP_CAPTURE) && !defined(AMBIENT_LIGHT_DISABLED)
		ambient_light = ambient_sum.rgb / ambient_sum.a;
#endif
	}
}
#endif

#if defined(USE_LIGHTMAP)
#include "drivers/gles_common/shaders/lightmap.glsl"
#elif defined(USE_LIGHTMAP_CAPTURE)
uniform vec4 lightmap_captures[12];
#include "drivers/gles_common/shaders/captured_light.glsl"
#endif

void light_from_environment() {
	ambient_light = ambient_color.rgb;
#ifdef USE_RADIANCE_MAP
	environment_light = get_radiance(reflect(normalize(vertex), normal), roughness * 6.0);
	vec3 scattered = 1.0 - get_surroundings_fresnel(clamp(dot(normal, view), 0.0, 1.0));
	ambient_light = mix(ambient_light, get_radiance(normal, 4.0) * scattered, ambient_sky_contribution);
#else
	environment_light = bg_color.rgb * bg_energy;
#endif
	ambient_light *= ambient_energy;
#ifdef AMBIENT_LIGHT_DISABLED
	ambient_light = vec3(0.0);
#endif
#if defined(USE_REFLECTION_PROBE1) || defined(USE_REFLECTION_PROBE2)
	add_reflection_probes();
#endif
	environment_light = reflect_environment(environment_light);

#if defined(USE_LIGHTMAP)
	ambient_light = get_baked_light();
#elif defined(USE_LIGHTMAP_CAPTURE)
	vec3 captured = get_captured_light(lightmap_captures, normalize(mat3(camera_matrix) * normal));
	ambient_light = lightmap_captures[0].a > 0.5 ? ambient_light + captured : captured;
#endif
}
#endif
#endif

#ifdef USE_FOG
#if defined(USE_VERTEX_LIGHTING)
varying vec4 fog_interp;
#else
#include "drivers/gles_common/shaders/fog.glsl"
#endif
#endif

void main() {
#ifdef RENDER_DEPTH_DUAL_PARABOLOID
	if (dp_clip > 0.0) {
		discard;
	}
#endif
	describe_surface();

#ifdef RENDER_DEPTH
#if defined(SHADOW_MODE_MSM)
	frag_color = encode_moments(gl_FragCoord.z);
#elif defined(USE_RGBA_SHADOWS)
	vec4 digits = fract(min(gl_FragCoord.z, 0.99999) * vec4(255.0 * 255.0 * 255.0, 255.0 * 255.0, 255.0, 1.0));
	frag_color = digits - digits.xxyz * vec4(0.0, 1.0 / 255.0, 1.0 / 255.0, 1.0 / 255.0);
#endif
#else

#ifdef SHADELESS
	vec3 color = albedo;
#else
#ifdef USE_LIGHTING
	add_lamp();
#endif
	vec3 surroundings = vec3(0.0);
#ifdef BASE_PASS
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
	vec3 color = (surroundings + diffuse_light) * (1.0 - metallic) + specular_light;
#ifdef BASE_PASS
	color += emission;
#endif
#endif

#ifdef USE_FOG
#ifdef USE_VERTEX_LIGHTING
	vec4 fog = fog_interp;
#else
	vec4 fog = get_fog(vertex, color);
#endif
#if defined(BASE_PASS) || defined(SHADELESS)
	color = mix(color, fog.rgb, fog.a);
#else
	// The first pass has the colour of the fog.
	color *= 1.0 - fog.a;
#endif
#endif
	frag_color = vec4(color, alpha);
#endif
}
