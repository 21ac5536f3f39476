// The lights of a view, and which of them reach the surface that is drawn.
struct LightData {
	vec4 light_pos_inv_radius;
	vec4 light_direction_attenuation;
	vec4 light_color_energy;
	// How the cone fades, the cosine of its border, how much shines back, whether there is a shadow.
	vec4 light_params;
	vec4 light_clamp;
	vec4 shadow_color_contact;
	mat4 shadow_matrix;
};

#ifdef USE_LIGHT_DIRECTIONAL
layout(std140) uniform DirectionalLightData {
	vec4 light_pos_inv_radius;
	vec4 light_direction_attenuation;
	vec4 light_color_energy;
	vec4 light_params;
	vec4 light_clamp;
	vec4 shadow_color_contact;
	mat4 shadow_matrix1;
	mat4 shadow_matrix2;
	mat4 shadow_matrix3;
	mat4 shadow_matrix4;
	vec4 shadow_split_offsets;
};
#endif

#ifdef USE_FORWARD_LIGHTING
// Ten for each light. Arrays of structures would do too, but drivers take seconds for all their names.
layout(std140) uniform OmniLightData {
	vec4 omni_lights[MAX_LIGHT_DATA_STRUCTS * 10];
};
layout(std140) uniform SpotLightData {
	vec4 spot_lights[MAX_LIGHT_DATA_STRUCTS * 10];
};
#define LIGHT_VECTORS(lights, first) lights[first], lights[first + 1], lights[first + 2], lights[first + 3], lights[first + 4], lights[first + 5]
#define LIGHT_MATRIX(lights, first) mat4(lights[first + 6], lights[first + 7], lights[first + 8], lights[first + 9])
#define GET_LIGHT(lights, index) LightData(LIGHT_VECTORS(lights, (index) * 10), LIGHT_MATRIX(lights, (index) * 10))
uniform int omni_light_indices[MAX_FORWARD_LIGHTS];
uniform int omni_light_count;
uniform int spot_light_indices[MAX_FORWARD_LIGHTS];
uniform int spot_light_count;
#endif

#include "drivers/gles_common/shaders/light_falloff.glsl"

// The way from a place to a light, and how much of it arrives there.
float reach_omni_light(LightData source, vec3 place, out vec3 light) {
	vec3 way = source.light_pos_inv_radius.xyz - place;
	light = normalize(way);
	return get_range_attenuation(length(way) * source.light_pos_inv_radius.w, source.light_direction_attenuation.w);
}

float reach_spot_light(LightData source, vec3 place, out vec3 light) {
	float attenuation = reach_omni_light(source, place, light);
	float angle = dot(-light, source.light_direction_attenuation.xyz);
	return attenuation * get_cone_attenuation(angle, source.light_params.y, source.light_params.x);
}
