// Where an omni light's shadow map has what lies in a direction, with the distance as a part of the range. Each half of what the light
// sees has half of its slot; `part` is the first one.
vec3 get_omni_place(vec3 place, vec3 normal, vec4 part, float pixel_size, float range) {
	// A pixel has one distance for all that it covers: what lies at a slant must come nearer, or it would throw shadows on itself. It comes
	// as far as the filter looks.
#if defined(SHADOW_MODE_MSM)
	const float PIXELS = 1.5;
#elif defined(SHADOW_MODE_PCF_5) || defined(SHADOW_MODE_PCF_13)
	const float PIXELS = 5.0;
#else
	const float PIXELS = 2.5;
#endif
	vec3 rise = dot(normal, place) > 0.0 ? -normal : normal;
	place += rise * length(cross(normal, place)) * PIXELS * pixel_size / min(part.z, part.w);
	float distance = length(place);
	place /= distance;
	if (place.z >= 0.0) {
		part.xy += part.z > part.w ? vec2(0.0, part.w) : vec2(part.z, 0.0);
	}
	place.xy = place.xy / (1.0 + abs(place.z)) * 0.5 + 0.5;
	return vec3(part.xy + place.xy * part.zw, distance / range);
}
