// What the programs of both OpenGL renderers call the built-ins of each kind of shader, and what they define for render modes.
#include "core/engine/project_settings.h"
#include "drivers/gles_common/shader_compiler.h"

// A row pairs a name with one shader mode, so the same name can stand in several rows with
// different texts: COLOR is color_interp for spatial shaders, color for canvas items and out_color
// for particles. _load_names sorts the rows into mode_tables by their mode.
struct BuiltIn {
	// Used directly as an index into mode_tables, so a new mode needs a slot there before it gets
	// rows here.
	VisualServer::ShaderMode mode;
	// Becomes the key in both builtin_renames and builtin_defines, which is how a rename and its
	// define are found by the same name.
	const char *name;
	// What the mode's program calls it.
	const char *text;
	// What its use defines there.
	const char *define = nullptr;
};

// Keep one row for a pair of mode and name, because a second would silently overwrite the first
// when the tables are filled. A text need not be a plain identifier: VERTEX becomes "vertex.xyz",
// which picks three components of a wider variable. Rows may share a define where either name
// needs the same part of the program: TANGENT and BINORMAL both bring ENABLE_TANGENT_INTERP. A row
// that ends after its text leaves the define null.
static constexpr BuiltIn BUILT_INS[] = {
	{ VisualServer::SHADER_SPATIAL, "WORLD_MATRIX", "world_transform" },
	{ VisualServer::SHADER_SPATIAL, "INV_CAMERA_MATRIX", "camera_inverse_matrix" },
	{ VisualServer::SHADER_SPATIAL, "CAMERA_MATRIX", "camera_matrix" },
	{ VisualServer::SHADER_SPATIAL, "PROJECTION_MATRIX", "projection_matrix" },
	{ VisualServer::SHADER_SPATIAL, "INV_PROJECTION_MATRIX", "inv_projection_matrix" },
	{ VisualServer::SHADER_SPATIAL, "MODELVIEW_MATRIX", "modelview" },
	{ VisualServer::SHADER_SPATIAL, "VERTEX", "vertex.xyz" },
	{ VisualServer::SHADER_SPATIAL, "NORMAL", "normal" },
	{ VisualServer::SHADER_SPATIAL, "TANGENT", "tangent", "ENABLE_TANGENT_INTERP" },
	{ VisualServer::SHADER_SPATIAL, "BINORMAL", "binormal", "ENABLE_TANGENT_INTERP" },
	{ VisualServer::SHADER_SPATIAL, "POSITION", "position", "OVERRIDE_POSITION" },
	{ VisualServer::SHADER_SPATIAL, "UV", "uv_interp", "ENABLE_UV_INTERP" },
	{ VisualServer::SHADER_SPATIAL, "UV2", "uv2_interp", "ENABLE_UV2_INTERP" },
	{ VisualServer::SHADER_SPATIAL, "COLOR", "color_interp", "ENABLE_COLOR_INTERP" },
	{ VisualServer::SHADER_SPATIAL, "POINT_SIZE", "point_size" },
	{ VisualServer::SHADER_SPATIAL, "INSTANCE_ID", "gl_InstanceID" },
	{ VisualServer::SHADER_SPATIAL, "TIME", "time" },
	{ VisualServer::SHADER_SPATIAL, "VIEWPORT_SIZE", "viewport_size" },
	{ VisualServer::SHADER_SPATIAL, "FRAGCOORD", "gl_FragCoord" },
	{ VisualServer::SHADER_SPATIAL, "FRONT_FACING", "is_front" },
	{ VisualServer::SHADER_SPATIAL, "NORMALMAP", "normalmap", "ENABLE_NORMALMAP" },
	{ VisualServer::SHADER_SPATIAL, "NORMALMAP_DEPTH", "normaldepth", "ENABLE_NORMALMAP" },
	{ VisualServer::SHADER_SPATIAL, "ALBEDO", "albedo" },
	{ VisualServer::SHADER_SPATIAL, "ALPHA", "alpha" },
	{ VisualServer::SHADER_SPATIAL, "METALLIC", "metallic" },
	{ VisualServer::SHADER_SPATIAL, "SPECULAR", "specular" },
	{ VisualServer::SHADER_SPATIAL, "ROUGHNESS", "roughness" },
	{ VisualServer::SHADER_SPATIAL, "RIM", "rim", "LIGHT_USE_RIM" },
	{ VisualServer::SHADER_SPATIAL, "RIM_TINT", "rim_tint", "LIGHT_USE_RIM" },
	{ VisualServer::SHADER_SPATIAL, "CLEARCOAT", "clearcoat", "LIGHT_USE_CLEARCOAT" },
	{ VisualServer::SHADER_SPATIAL, "CLEARCOAT_GLOSS", "clearcoat_gloss", "LIGHT_USE_CLEARCOAT" },
	{ VisualServer::SHADER_SPATIAL, "ANISOTROPY", "anisotropy", "LIGHT_USE_ANISOTROPY" },
	{ VisualServer::SHADER_SPATIAL, "ANISOTROPY_FLOW", "anisotropy_flow", "LIGHT_USE_ANISOTROPY" },
	{ VisualServer::SHADER_SPATIAL, "SSS_STRENGTH", "sss_strength", "ENABLE_SSS" },
	{ VisualServer::SHADER_SPATIAL, "TRANSMISSION", "transmission", "TRANSMISSION_USED" },
	{ VisualServer::SHADER_SPATIAL, "AO", "ao", "ENABLE_AO" },
	{ VisualServer::SHADER_SPATIAL, "AO_LIGHT_AFFECT", "ao_light_affect", "ENABLE_AO" },
	{ VisualServer::SHADER_SPATIAL, "EMISSION", "emission" },
	{ VisualServer::SHADER_SPATIAL, "POINT_COORD", "gl_PointCoord" },
	{ VisualServer::SHADER_SPATIAL, "INSTANCE_CUSTOM", "instance_custom", "ENABLE_INSTANCE_CUSTOM" },
	{ VisualServer::SHADER_SPATIAL, "SCREEN_UV", "screen_uv", "SCREEN_UV_USED" },
	{ VisualServer::SHADER_SPATIAL, "SCREEN_TEXTURE", "screen_texture", "SCREEN_TEXTURE_USED" },
	{ VisualServer::SHADER_SPATIAL, "DEPTH_TEXTURE", "depth_buffer" },
	{ VisualServer::SHADER_SPATIAL, "DEPTH", "gl_FragDepth", "DEPTH_USED" },
	{ VisualServer::SHADER_SPATIAL, "ALPHA_SCISSOR", "alpha_scissor", "ALPHA_SCISSOR_USED" },
	{ VisualServer::SHADER_SPATIAL, "OUTPUT_IS_SRGB", "SHADER_IS_SRGB" },
	{ VisualServer::SHADER_SPATIAL, "VIEW", "view" },
	{ VisualServer::SHADER_SPATIAL, "LIGHT_COLOR", "light_color" },
	{ VisualServer::SHADER_SPATIAL, "LIGHT", "light" },
	{ VisualServer::SHADER_SPATIAL, "ATTENUATION", "attenuation" },
	{ VisualServer::SHADER_SPATIAL, "DIFFUSE_LIGHT", "diffuse_light", "USE_LIGHT_SHADER_CODE" },
	{ VisualServer::SHADER_SPATIAL, "SPECULAR_LIGHT", "specular_light", "USE_LIGHT_SHADER_CODE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "VERTEX", "outvec.xy" },
	{ VisualServer::SHADER_CANVAS_ITEM, "UV", "uv" },
	{ VisualServer::SHADER_CANVAS_ITEM, "POINT_SIZE", "point_size" },
	{ VisualServer::SHADER_CANVAS_ITEM, "WORLD_MATRIX", "modelview_matrix" },
	{ VisualServer::SHADER_CANVAS_ITEM, "PROJECTION_MATRIX", "projection_matrix" },
	{ VisualServer::SHADER_CANVAS_ITEM, "EXTRA_MATRIX", "extra_matrix" },
	{ VisualServer::SHADER_CANVAS_ITEM, "TIME", "time" },
	{ VisualServer::SHADER_CANVAS_ITEM, "AT_LIGHT_PASS", "at_light_pass" },
	{ VisualServer::SHADER_CANVAS_ITEM, "INSTANCE_CUSTOM", "instance_custom" },
	{ VisualServer::SHADER_CANVAS_ITEM, "COLOR", "color", "COLOR_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "MODULATE", "final_modulate_alias", "MODULATE_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "NORMAL", "normal", "NORMAL_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "NORMALMAP", "normal_map", "NORMALMAP_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "NORMALMAP_DEPTH", "normal_depth" },
	{ VisualServer::SHADER_CANVAS_ITEM, "TEXTURE", "color_texture" },
	{ VisualServer::SHADER_CANVAS_ITEM, "TEXTURE_PIXEL_SIZE", "color_texpixel_size" },
	{ VisualServer::SHADER_CANVAS_ITEM, "NORMAL_TEXTURE", "normal_texture" },
	{ VisualServer::SHADER_CANVAS_ITEM, "SCREEN_UV", "screen_uv", "SCREEN_UV_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "SCREEN_TEXTURE", "screen_texture", "SCREEN_TEXTURE_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "SCREEN_PIXEL_SIZE", "screen_pixel_size", "SCREEN_UV_USED" },
	{ VisualServer::SHADER_CANVAS_ITEM, "FRAGCOORD", "gl_FragCoord" },
	{ VisualServer::SHADER_CANVAS_ITEM, "POINT_COORD", "gl_PointCoord" },
	{ VisualServer::SHADER_CANVAS_ITEM, "LIGHT_VEC", "light_vec" },
	{ VisualServer::SHADER_CANVAS_ITEM, "LIGHT_HEIGHT", "light_height" },
	{ VisualServer::SHADER_CANVAS_ITEM, "LIGHT_COLOR", "light_color" },
	{ VisualServer::SHADER_CANVAS_ITEM, "LIGHT_UV", "light_uv" },
	{ VisualServer::SHADER_CANVAS_ITEM, "LIGHT", "light", "USE_LIGHT_SHADER_CODE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "SHADOW_COLOR", "shadow_color" },
	{ VisualServer::SHADER_CANVAS_ITEM, "SHADOW_VEC", "shadow_vec", "SHADOW_VEC_USED" },
	{ VisualServer::SHADER_PARTICLES, "COLOR", "out_color" },
	{ VisualServer::SHADER_PARTICLES, "VELOCITY", "out_velocity_active.xyz" },
	{ VisualServer::SHADER_PARTICLES, "MASS", "mass" },
	{ VisualServer::SHADER_PARTICLES, "ACTIVE", "shader_active" },
	{ VisualServer::SHADER_PARTICLES, "RESTART", "restart" },
	{ VisualServer::SHADER_PARTICLES, "CUSTOM", "out_custom" },
	{ VisualServer::SHADER_PARTICLES, "TRANSFORM", "xform" },
	{ VisualServer::SHADER_PARTICLES, "TIME", "time" },
	{ VisualServer::SHADER_PARTICLES, "LIFETIME", "lifetime" },
	{ VisualServer::SHADER_PARTICLES, "DELTA", "local_delta" },
	{ VisualServer::SHADER_PARTICLES, "NUMBER", "particle_number" },
	{ VisualServer::SHADER_PARTICLES, "INDEX", "index" },
	{ VisualServer::SHADER_PARTICLES, "GRAVITY", "current_gravity" },
	{ VisualServer::SHADER_PARTICLES, "EMISSION_TRANSFORM", "emission_transform" },
	{ VisualServer::SHADER_PARTICLES, "RANDOM_SEED", "random_seed" },
};

// Ties a render mode to the define that switches it on in the program. Unlike in BuiltIn, the
// define has no default here, since _load_names turns it into a line without looking whether there
// is one.
struct RenderMode {
	// The same index into mode_tables as in BuiltIn. It keeps equal names apart:
	// skip_vertex_transform has a row for spatial shaders and another for canvas items.
	VisualServer::ShaderMode mode;
	// The key in mode_defines, in the spelling that the shader's author writes after render_mode.
	const char *name;
	// The bare word without "#define", which _get_define adds.
	const char *define;
};

// Different modes may lead to one define where the program needn't tell them apart: blend_add and
// blend_sub both give FADES_TO_BLACK, and cull_front and cull_disabled both give DO_SIDE_CHECK.
// The modes diffuse_burley and specular_schlick_ggx aren't listed, because what they define
// depends on the project settings; _load_names adds them after this table.
static constexpr RenderMode RENDER_MODES[] = {
	{ VisualServer::SHADER_SPATIAL, "skip_vertex_transform", "SKIP_TRANSFORM_USED" },
	{ VisualServer::SHADER_SPATIAL, "world_vertex_coords", "VERTEX_WORLD_COORDS_USED" },
	{ VisualServer::SHADER_SPATIAL, "ensure_correct_normals", "ENSURE_CORRECT_NORMALS" },
	{ VisualServer::SHADER_SPATIAL, "blend_add", "FADES_TO_BLACK" },
	{ VisualServer::SHADER_SPATIAL, "blend_sub", "FADES_TO_BLACK" },
	{ VisualServer::SHADER_SPATIAL, "blend_mul", "FADES_TO_WHITE" },
	{ VisualServer::SHADER_SPATIAL, "cull_front", "DO_SIDE_CHECK" },
	{ VisualServer::SHADER_SPATIAL, "cull_disabled", "DO_SIDE_CHECK" },
	{ VisualServer::SHADER_SPATIAL, "diffuse_oren_nayar", "DIFFUSE_OREN_NAYAR" },
	{ VisualServer::SHADER_SPATIAL, "diffuse_lambert_wrap", "DIFFUSE_LAMBERT_WRAP" },
	{ VisualServer::SHADER_SPATIAL, "diffuse_toon", "DIFFUSE_TOON" },
	{ VisualServer::SHADER_SPATIAL, "specular_blinn", "SPECULAR_BLINN" },
	{ VisualServer::SHADER_SPATIAL, "specular_phong", "SPECULAR_PHONG" },
	{ VisualServer::SHADER_SPATIAL, "specular_toon", "SPECULAR_TOON" },
	{ VisualServer::SHADER_SPATIAL, "specular_disabled", "SPECULAR_DISABLED" },
	{ VisualServer::SHADER_SPATIAL, "shadows_disabled", "SHADOWS_DISABLED" },
	{ VisualServer::SHADER_SPATIAL, "ambient_light_disabled", "AMBIENT_LIGHT_DISABLED" },
	{ VisualServer::SHADER_SPATIAL, "shadow_to_opacity", "USE_SHADOW_TO_OPACITY" },
	{ VisualServer::SHADER_CANVAS_ITEM, "skip_vertex_transform", "SKIP_TRANSFORM_USED" },
	{ VisualServer::SHADER_PARTICLES, "disable_force", "DISABLE_FORCE" },
	{ VisualServer::SHADER_PARTICLES, "disable_velocity", "DISABLE_VELOCITY" },
	{ VisualServer::SHADER_PARTICLES, "keep_data", "ENABLE_KEEP_DATA" },
};

// Makes a whole line of GLSL, so that "ENABLE_AO" becomes "#define ENABLE_AO" and a line feed. A
// directive reaches to the end of its line; without the line feed, whatever text is put after it
// would become part of the define.
CharString ShaderCompiler::_get_define(const char *p_name) { return ("#define " + String(p_name) + "\n").ascii(); }

// Fills the tables in three steps: the built-ins, the fixed render modes, then the two modes that
// depend on settings. It adds and overwrites entries but removes none, and it reads the settings
// just once. A setting changed later therefore doesn't reach the tables by itself, and a second
// call wouldn't take back a diffuse_burley entry that an earlier one had made.
void ShaderCompiler::_load_names() {
	for (const BuiltIn &built_in : BUILT_INS) {
		// Taken by reference, since a copy would lose the entries at the end of the turn.
		ModeTables &mode = mode_tables[built_in.mode];
		mode.builtin_renames[built_in.name] = built_in.text;
		// A built-in without a define gets no entry at all in builtin_defines. VIEW, for example,
		// has just its rename, while RIM has a rename and the line for LIGHT_USE_RIM.
		if (built_in.define) {
			mode.builtin_defines[built_in.name] = _get_define(built_in.define);
		}
	}
	// These modes get no rename, because a render mode is a switch and doesn't occur as a name in
	// the shader's statements.
	for (const RenderMode &render_mode : RENDER_MODES) {
		mode_tables[render_mode.mode].mode_defines[render_mode.name] = _get_define(render_mode.define);
	}

	// Projects may trade the better models for quicker ones.
	ModeTables &spatial = mode_tables[VisualServer::SHADER_SPATIAL];
	// The pointer is used at once and without a check, so the project settings have to exist
	// before the names are loaded.
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	// When the setting is on, diffuse_burley stays without an entry, so choosing it defines
	// nothing and the program keeps the diffuse model that it has without such a define. When it
	// is off, the mode gives the line for DIFFUSE_BURLEY.
	if (!settings->get("rendering/quality/shading/force_lambert_over_burley")) {
		spatial.mode_defines["diffuse_burley"] = _get_define("DIFFUSE_BURLEY");
	}
	// Read into a bool first, because the setting here picks between two defines instead of
	// deciding whether there is one.
	const bool is_blinn = settings->get("rendering/quality/shading/force_blinn_over_ggx");
	// This mode has an entry either way. With the setting on, it gives the line for
	// SPECULAR_BLINN, the same one that the table gives for specular_blinn, so both modes then
	// lead to the same specular code.
	spatial.mode_defines["specular_schlick_ggx"] = _get_define(is_blinn ? "SPECULAR_BLINN" : "SPECULAR_SCHLICK_GGX");
}
