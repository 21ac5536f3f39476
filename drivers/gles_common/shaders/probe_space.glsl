// How much a reflection probe counts at a place in its space: nothing from its walls on.
float get_probe_weight(vec3 place, vec3 extents) {
	vec3 inner = abs(place / extents);
	float middle = max(inner.x, max(inner.y, inner.z));
	if (middle > 1.0) {
		return 0.0;
	}
	float blend = mix(length(inner), middle, middle);
	return max(0.0, 1.0 - blend * blend);
}

// The direction from where the probe was to where a ray meets its walls.
vec3 project_to_box(vec3 place, vec3 direction, vec3 extents, vec3 offset) {
	vec3 to_max = (extents - place) / direction;
	vec3 to_min = (-extents - place) / direction;
	vec3 to_wall = mix(to_min, to_max, vec3(greaterThan(direction, vec3(0.0))));
	return place + direction * min(min(to_wall.x, to_wall.y), to_wall.z) - offset;
}
