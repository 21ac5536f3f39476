layout(std140) uniform LightData {
	// From the canvas into the light's texture, into the light's own space, and from there into its shadows.
	mat4 light_matrix;
	mat4 light_local_matrix;
	mat4 shadow_matrix;
	vec4 light_source_color;
	vec4 light_shadow_color;
	vec2 light_pos;
	float shadowpixel_size;
	float shadow_gradient;
	float light_source_height;
	float light_outside_alpha;
	float shadow_distance_mult;
};
