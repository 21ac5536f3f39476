// Where an omni light's shadow map has what lies in a direction, with the distance as a part of the range. Each half of what the light
// sees has half of its slot; `part` is the first one.
vec3 get_omni_place(vec3 place, vec4 part, float range) {
	float distance = length(place);
	place /= distance;
	if (place.z >= 0.0) {
		part.xy += part.z > part.w ? vec2(0.0, part.w) : vec2(part.z, 0.0);
	}
	place.xy = place.xy / (1.0 + abs(place.z)) * 0.5 + 0.5;
	return vec3(part.xy + place.xy * part.zw, distance / range);
}
