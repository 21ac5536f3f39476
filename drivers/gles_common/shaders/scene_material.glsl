// Runs the code of a surface's material for a pixel. The program has the uniform screen_pixel_size, and opaque_prepass_threshold where it
// is needed.
#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

FRAGMENT_SHADER_GLOBALS

// What the material's code sees. It has functions of its own, which it may leave early.
vec3 vertex = vec3(0.0);
vec3 view = vec3(0.0);
vec3 normal = vec3(0.0);
vec3 tangent = vec3(0.0);
vec3 binormal = vec3(0.0);
vec3 albedo = vec3(1.0);
vec3 transmission = vec3(0.0);
vec3 emission = vec3(0.0);
vec3 normalmap = vec3(0.5);
vec2 anisotropy_flow = vec2(1.0, 0.0);
vec2 screen_uv = vec2(0.0);
bool is_front = true;
float normaldepth = 1.0;
float alpha = 1.0;
float alpha_scissor = 0.5;
float metallic = 0.0;
float specular = 0.5;
float roughness = 1.0;
float rim = 0.0;
float rim_tint = 0.0;
float clearcoat = 0.0;
float clearcoat_gloss = 0.0;
float anisotropy = 0.0;
float sss_strength = 0.0;
float ao = 1.0;
float ao_light_affect = 0.0;

vec3 diffuse_light = vec3(0.0);
vec3 specular_light = vec3(0.0);

void run_light_code(vec3 light, vec3 light_color, vec3 attenuation) {
LIGHT_SHADER_CODE
}

void run_material() {
FRAGMENT_SHADER_CODE
}

// Drops what the material made transparent enough.
void clip_alpha() {
#ifdef ALPHA_SCISSOR_USED
	if (alpha < alpha_scissor) {
		discard;
	}
#endif
#ifdef USE_OPAQUE_PREPASS
	if (alpha < opaque_prepass_threshold) {
		discard;
	}
#endif
#ifdef ENABLE_CLIP_ALPHA
	if (alpha < 0.99) {
		discard;
	}
#endif
}

// Where a surface looks nowhere, it looks at the eye.
vec3 normalize_or_face_eye(vec3 vector) {
	return dot(vector, vector) > 0.0 ? normalize(vector) : -normalize(vertex_interp);
}

void describe_surface() {
#ifdef DO_SIDE_CHECK
	is_front = gl_FrontFacing == (winding_interp > 0.0);
#endif
	float side = is_front ? 1.0 : -1.0;
	vertex = vertex_interp;
	view = -normalize(vertex_interp);
	normal = normalize_or_face_eye(normal_interp * side);
#ifdef USE_TANGENTS
	// Meshes may have none.
	tangent = tangent_interp / max(length(tangent_interp), 1e-10) * side;
	binormal = binormal_interp / max(length(binormal_interp), 1e-10) * side;
#endif
	screen_uv = gl_FragCoord.xy * screen_pixel_size;

	run_material();

#ifdef ENABLE_NORMALMAP
	vec3 map = vec3(normalmap.xy * 2.0 - 1.0, 0.0);
	map.z = sqrt(max(0.0, 1.0 - dot(map.xy, map.xy)));
	normal = mix(normal, tangent * map.x + binormal * map.y + normal * map.z, normaldepth);
#endif
	normal = normalize_or_face_eye(normal);
#ifdef LIGHT_USE_ANISOTROPY
	if (anisotropy > 0.01) {
		vec3 along = tangent;
		tangent = normalize(along * anisotropy_flow.x + binormal * anisotropy_flow.y);
		binormal = normalize(binormal * anisotropy_flow.x - along * anisotropy_flow.y);
	}
#endif
#ifndef USE_SHADOW_TO_OPACITY
	clip_alpha();
#endif
}
