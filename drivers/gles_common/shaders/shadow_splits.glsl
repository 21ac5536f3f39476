// The sun's shadow at `vertex`. The view is cut into up to four parts, which end at `shadow_split_offsets` and have a matrix each; the
// program brings `sample_split`, which looks into the map with one.
float get_directional_shadow() {
	float depth = -vertex.z;
#if defined(LIGHT_USE_PSSM4)
	if (depth >= shadow_split_offsets.w) {
		return 1.0;
	}
	mat4 matrix = shadow_matrix4;
	mat4 next_matrix = shadow_matrix4;
	vec2 range = vec2(0.0);
	if (depth < shadow_split_offsets.x) {
		matrix = shadow_matrix1;
		next_matrix = shadow_matrix2;
		range = vec2(0.0, shadow_split_offsets.x);
	} else if (depth < shadow_split_offsets.y) {
		matrix = shadow_matrix2;
		next_matrix = shadow_matrix3;
		range = shadow_split_offsets.xy;
	} else if (depth < shadow_split_offsets.z) {
		matrix = shadow_matrix3;
		range = shadow_split_offsets.yz;
	}
#elif defined(LIGHT_USE_PSSM2)
	if (depth >= shadow_split_offsets.y) {
		return 1.0;
	}
	mat4 matrix = shadow_matrix2;
	mat4 next_matrix = shadow_matrix2;
	vec2 range = vec2(0.0);
	if (depth < shadow_split_offsets.x) {
		matrix = shadow_matrix1;
		range = vec2(0.0, shadow_split_offsets.x);
	}
#else
	if (depth >= shadow_split_offsets.x) {
		return 1.0;
	}
	mat4 matrix = shadow_matrix1;
#endif
	float shadow = sample_split(matrix);
#ifdef LIGHT_USE_PSSM_BLEND
	if (range.y > 0.0) {
		shadow = mix(shadow, sample_split(next_matrix), smoothstep(range.x, range.y, depth));
	}
#endif
	return shadow;
}
