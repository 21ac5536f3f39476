// The colour of the fog, and how much of it lies before a place in the view. Bright things shine through it.
vec4 get_fog(vec3 place, vec3 color) {
	vec4 fog = vec4(fog_color_base.rgb, 0.0);
#ifdef FOG_SUN_DIRECTION
	float sun_amount = pow(max(dot(-normalize(place), FOG_SUN_DIRECTION), 0.0), 8.0);
	fog.rgb = mix(fog.rgb, fog_sun_color_amount.rgb, fog_sun_color_amount.a * sun_amount);
#endif
	if (fog_depth_enabled) {
		float depth = smoothstep(fog_depth_begin, fog_max_distance, length(place));
		fog.a = pow(depth, fog_depth_curve) * fog_color_base.a;
		if (fog_transmit_enabled) {
			fog.rgb = mix(max(color, fog.rgb), fog.rgb, pow(depth, fog_transmit_curve));
		}
	}
	if (fog_height_enabled) {
		float height = (camera_matrix * vec4(place, 1.0)).y;
		fog.a = max(fog.a, pow(smoothstep(fog_height_min, fog_height_max, height), fog_height_curve));
	}
	// What only changes the colours behind it fades to what changes nothing: these have their own fog.
#if defined(FADES_TO_BLACK)
	fog.rgb = vec3(0.0);
#elif defined(FADES_TO_WHITE)
	fog.rgb = vec3(1.0);
#endif
	return fog;
}
