// The light of a pass that adds one light alone, in the view.
uniform vec4 light_color;
uniform float light_specular;
uniform vec3 light_direction;
uniform vec3 light_position;
uniform float light_range;
uniform float light_attenuation;
uniform float light_spot_attenuation;
// The cosine of the angle to the border of the cone.
uniform float light_spot_angle;

#include "drivers/gles_common/shaders/light_falloff.glsl"

// The way from a place to the light, and how much of it arrives there.
float reach_light(vec3 place, out vec3 light) {
#ifdef LIGHT_MODE_DIRECTIONAL
	light = -light_direction;
	return 1.0;
#else
	vec3 way = light_position - place;
	light = normalize(way);
	float attenuation = get_range_attenuation(length(way) / light_range, light_attenuation);
#ifdef LIGHT_MODE_SPOT
	attenuation *= get_cone_attenuation(dot(-light, light_direction), light_spot_angle, light_spot_attenuation);
#endif
	return attenuation;
#endif
}
