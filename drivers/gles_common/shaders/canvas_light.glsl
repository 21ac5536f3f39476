BEGIN_BLOCK(LightData)
	// From the canvas into the light's texture, into the light's own space, and from there into its shadows.
	MEMBER mat4 light_matrix;
	MEMBER mat4 light_local_matrix;
	MEMBER mat4 shadow_matrix;
	MEMBER vec4 light_source_color;
	MEMBER vec4 light_shadow_color;
	MEMBER vec2 light_pos;
	MEMBER float shadowpixel_size;
	MEMBER float shadow_gradient;
	MEMBER float light_source_height;
	MEMBER float light_outside_alpha;
	MEMBER float shadow_distance_mult;
END_BLOCK
