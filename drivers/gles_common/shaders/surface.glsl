// What a surface makes of light. It is described by what the material's code wrote: albedo, metallic, roughness, specular, transmission,
// rim, rim_tint, clearcoat, clearcoat_gloss, anisotropy, normal, tangent, binormal; `view` leads to the eye. Light gathers in
// diffuse_light and specular_light.

#include "drivers/gles_common/shaders/oren_nayar.glsl"

float schlick_fresnel(float cosine) {
	float m = 1.0 - cosine;
	return m * m * m * m * m;
}

// What a surface reflects when it is seen from straight ahead.
vec3 get_f0() {
	return mix(vec3(0.16 * specular * specular), albedo, metallic);
}

float get_ggx_visibility(float n_dot_l, float n_dot_v, float alpha) {
	return 0.5 / mix(2.0 * n_dot_l * n_dot_v, n_dot_l + n_dot_v, alpha);
}

// The part of light that leaves again in all directions.
vec3 get_diffuse(vec3 light, float n_dot_l, float n_dot_v, float l_dot_h) {
	float lit = max(n_dot_l, 0.0);
#if defined(DIFFUSE_LAMBERT_WRAP)
	return vec3(max(0.0, (n_dot_l + roughness) / ((1.0 + roughness) * (1.0 + roughness))));
#elif defined(DIFFUSE_OREN_NAYAR)
	return get_oren_nayar(dot(light, view), n_dot_l, n_dot_v, roughness, albedo);
#elif defined(DIFFUSE_TOON)
	return vec3(smoothstep(-roughness, max(roughness, 0.01), n_dot_l));
#elif defined(DIFFUSE_BURLEY)
	float f = 2.0 * l_dot_h * l_dot_h * roughness - 0.5;
	return vec3((1.0 + f * schlick_fresnel(abs(n_dot_v))) * (1.0 + f * schlick_fresnel(lit)) * lit / M_PI);
#else
	return vec3(lit / M_PI);
#endif
}

vec3 get_specular(vec3 light, vec3 halfway, float n_dot_l, float n_dot_v, float n_dot_h, float l_dot_h) {
#if defined(SPECULAR_BLINN) || defined(SPECULAR_PHONG)
	float shininess = exp2(15.0 * (1.0 - roughness) + 1.0) * 0.25;
	float energy = (shininess + 8.0) / (8.0 * M_PI);
#endif
#if defined(SPECULAR_BLINN)
	return vec3(pow(n_dot_h, shininess) * n_dot_l * energy);
#elif defined(SPECULAR_PHONG)
	float r_dot_v = max(0.0, dot(normalize(-reflect(light, normal)), view));
	return vec3(pow(r_dot_v, shininess) * energy / max(4.0 * n_dot_v * n_dot_l, 0.75));
#elif defined(SPECULAR_TOON)
	float r_dot_v = dot(normalize(-reflect(light, normal)), view);
	float middle = (1.0 - roughness) * (1.0 - roughness);
	return vec3(smoothstep(middle - roughness * 0.5, middle + roughness * 0.5, r_dot_v) * middle);
#elif defined(SPECULAR_SCHLICK_GGX)
	float alpha = roughness * roughness;
#ifdef LIGHT_USE_ANISOTROPY
	float aspect = sqrt(1.0 - anisotropy * 0.9);
	float ax = alpha / aspect;
	float ay = alpha * aspect;
	vec3 v = vec3(ay * dot(tangent, halfway), ax * dot(binormal, halfway), ax * ay * n_dot_h);
	float v2 = max(dot(v, v), 1e-10);
	float d = ax * ay * ax * ay * ax * ay / (v2 * v2 * M_PI);
	float g = 0.5 /
			max(n_dot_l * length(vec3(ax * dot(tangent, view), ay * dot(binormal, view), n_dot_v)) +
							n_dot_v * length(vec3(ax * dot(tangent, light), ay * dot(binormal, light), n_dot_l)),
					1e-6);
#else
	float alpha2 = alpha * alpha;
	float spread = 1.0 + (alpha2 - 1.0) * n_dot_h * n_dot_h;
	float d = alpha2 / (M_PI * spread * spread);
	float g = get_ggx_visibility(n_dot_l, n_dot_v, alpha);
#endif
	return n_dot_l * d * g * mix(vec3(schlick_fresnel(l_dot_h)), vec3(1.0), get_f0());
#else
	return vec3(0.0);
#endif
}

// Light comes from the direction `light`; `specular_amount` is how much of it shines back.
void add_light(vec3 light, vec3 light_color, vec3 attenuation, float specular_amount) {
	float signed_n_dot_l = dot(normal, light);
	float signed_n_dot_v = dot(normal, view);
	vec3 halfway = normalize(view + light);
	float n_dot_l = max(signed_n_dot_l, 0.0);
	float n_dot_v = max(abs(signed_n_dot_v), 1e-6);
	float n_dot_h = max(dot(normal, halfway), 0.0);
	float l_dot_h = max(dot(light, halfway), 0.0);

	if (metallic < 1.0) {
		vec3 diffuse = get_diffuse(light, signed_n_dot_l, signed_n_dot_v, l_dot_h);
		diffuse_light += light_color * albedo * diffuse * attenuation;
#ifdef TRANSMISSION_USED
		diffuse_light += light_color * albedo * (vec3(1.0 / M_PI) - diffuse) * transmission * attenuation;
#endif
#ifdef LIGHT_USE_RIM
		float rim_light = pow(max(0.0, 1.0 - n_dot_v), max(0.0, (1.0 - roughness) * 16.0));
		diffuse_light += rim_light * rim * mix(vec3(1.0), albedo, rim_tint) * light_color * attenuation;
#endif
	}
	if (roughness > 0.0) {
		vec3 reflected = get_specular(light, halfway, n_dot_l, n_dot_v, n_dot_h, l_dot_h);
		specular_light += reflected * light_color * specular_amount * attenuation;
#ifdef LIGHT_USE_CLEARCOAT
		float coat = mix(0.1, 0.001, clearcoat_gloss);
		float coat2 = coat * coat;
		float dr = (coat2 - 1.0) / (M_PI * log(coat2) * (1.0 + (coat2 - 1.0) * n_dot_h * n_dot_h));
		float fr = mix(0.04, 1.0, schlick_fresnel(l_dot_h));
		float gr = get_ggx_visibility(n_dot_l, n_dot_v, 0.25);
		specular_light += 0.25 * clearcoat * gr * fr * dr * n_dot_l * light_color * specular_amount * attenuation;
#endif
	}
}

// With the code of the material, if it has any.
void shine(vec3 light, vec3 light_color, vec3 attenuation, float specular_amount) {
#ifdef USE_LIGHT_SHADER_CODE
	run_light_code(light, light_color, attenuation);
#else
	add_light(light, light_color, attenuation, specular_amount);
#endif
#ifdef USE_SHADOW_TO_OPACITY
	alpha = min(alpha, clamp(1.0 - length(attenuation), 0.0, 1.0));
#endif
}

// How much of the surroundings is mirrored, and not scattered.
vec3 get_surroundings_fresnel(float n_dot_v) {
	vec3 f0 = get_f0();
	return f0 + (max(vec3(1.0 - roughness), f0) - f0) * schlick_fresnel(n_dot_v);
}

// What a surface reflects of its whole surroundings, after they were blurred as its roughness asks for.
vec3 reflect_environment(vec3 light) {
#ifdef DIFFUSE_TOON
	return light * specular * metallic * albedo * 2.0;
#else
	float n_dot_v = clamp(dot(normal, view), 0.0, 1.0);
	vec4 r = roughness * vec4(-1.0, -0.0275, -0.572, 0.022) + vec4(1.0, 0.0425, 1.04, -0.04);
	float a = min(r.x * r.x, exp2(-9.28 * n_dot_v)) * r.x + r.y;
	vec2 scale = vec2(-1.04, 1.04) * a + r.zw;
	return light * (scale.x * get_surroundings_fresnel(n_dot_v) + scale.y);
#endif
}
