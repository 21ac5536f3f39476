/*
 * Lists the built-in variables of each shader stage and the render modes of each shader mode, and
 * loads both into shader_modes when a ShaderTypes is constructed. The tables keep names as text
 * parted by blanks, which the constructor splits. The result has the form that
 * ShaderLanguage::compile_source() takes: functions by stage name and a list of render modes. A
 * new variable or render mode thus needs a change to a table, not to the code.
 */
#include "servers/visual/shader_language/shader_types.h"

// Whether shader code may assign to a variable. The constructor stores it as the second value of a
// built_ins entry, true for READ_ONLY.
enum Access {
	WRITABLE,
	READ_ONLY,
};

// Variables of one type, with blanks between their names.
struct BuiltInGroup {
	// Picks, together with stage, the functions entry the names go into. Several groups may share
	// the pair, one for each mix of type and access.
	VisualServer::ShaderMode mode;
	// Also the name of the shader function itself, as _parse_function() looks a function up by its
	// own name to find its stage.
	const char *stage;
	Access access;
	ShaderLanguage::DataType type;
	// Where a list runs over two literals, the first must end with a blank, or the names at the
	// seam would merge: AO and AO_LIGHT_AFFECT would become AOAO_LIGHT_AFFECT.
	const char *names;
};

// A name may differ in type or access between stages and modes: in spatial shaders UV is writable
// in vertex but read-only in fragment, and VERTEX is a vec3 there but a vec2 in canvas item
// shaders. Within one mode and stage it should stand once, since the constructor assigns by name
// and a later group would replace the earlier. A mode has just the stages its groups name.
// Particles have only vertex, so _parse_function(), given that map, takes a function named
// fragment for a helper.
static constexpr BuiltInGroup BUILT_INS[] = {
	{ VisualServer::SHADER_SPATIAL, "vertex", WRITABLE, ShaderLanguage::TYPE_FLOAT, "POINT_SIZE ROUGHNESS" },
	{ VisualServer::SHADER_SPATIAL, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC2, "UV UV2" },
	{ VisualServer::SHADER_SPATIAL, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC3, "VERTEX NORMAL TANGENT BINORMAL" },
	{ VisualServer::SHADER_SPATIAL, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC4, "POSITION COLOR" },
	{ VisualServer::SHADER_SPATIAL, "vertex", WRITABLE, ShaderLanguage::TYPE_MAT4, "WORLD_MATRIX PROJECTION_MATRIX MODELVIEW_MATRIX" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_BOOL, "OUTPUT_IS_SRGB" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_INT, "INSTANCE_ID" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_VEC2, "VIEWPORT_SIZE" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_VEC4, "INSTANCE_CUSTOM" },
	{ VisualServer::SHADER_SPATIAL, "vertex", READ_ONLY, ShaderLanguage::TYPE_MAT4,
			"INV_CAMERA_MATRIX CAMERA_MATRIX INV_PROJECTION_MATRIX" },
	{ VisualServer::SHADER_SPATIAL, "fragment", WRITABLE, ShaderLanguage::TYPE_FLOAT,
			"NORMALMAP_DEPTH ALPHA METALLIC SPECULAR ROUGHNESS RIM RIM_TINT CLEARCOAT CLEARCOAT_GLOSS ANISOTROPY SSS_STRENGTH AO "
			"AO_LIGHT_AFFECT DEPTH ALPHA_SCISSOR" },
	{ VisualServer::SHADER_SPATIAL, "fragment", WRITABLE, ShaderLanguage::TYPE_VEC2, "ANISOTROPY_FLOW SCREEN_UV" },
	{ VisualServer::SHADER_SPATIAL, "fragment", WRITABLE, ShaderLanguage::TYPE_VEC3,
			"NORMAL TANGENT BINORMAL NORMALMAP ALBEDO TRANSMISSION EMISSION" },
	{ VisualServer::SHADER_SPATIAL, "fragment", WRITABLE, ShaderLanguage::TYPE_SAMPLER2D, "SCREEN_TEXTURE DEPTH_TEXTURE" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_BOOL, "FRONT_FACING OUTPUT_IS_SRGB" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_VEC2, "UV UV2 POINT_COORD VIEWPORT_SIZE" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_VEC3, "VERTEX VIEW" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_VEC4, "FRAGCOORD COLOR" },
	{ VisualServer::SHADER_SPATIAL, "fragment", READ_ONLY, ShaderLanguage::TYPE_MAT4,
			"WORLD_MATRIX INV_CAMERA_MATRIX CAMERA_MATRIX PROJECTION_MATRIX INV_PROJECTION_MATRIX" },
	{ VisualServer::SHADER_SPATIAL, "light", WRITABLE, ShaderLanguage::TYPE_FLOAT, "ALPHA" },
	{ VisualServer::SHADER_SPATIAL, "light", WRITABLE, ShaderLanguage::TYPE_VEC3, "DIFFUSE_LIGHT SPECULAR_LIGHT" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_BOOL, "OUTPUT_IS_SRGB" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME METALLIC ROUGHNESS" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_VEC2, "VIEWPORT_SIZE UV UV2" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_VEC3,
			"NORMAL VIEW LIGHT LIGHT_COLOR ATTENUATION ALBEDO TRANSMISSION" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_VEC4, "FRAGCOORD" },
	{ VisualServer::SHADER_SPATIAL, "light", READ_ONLY, ShaderLanguage::TYPE_MAT4,
			"WORLD_MATRIX INV_CAMERA_MATRIX CAMERA_MATRIX PROJECTION_MATRIX INV_PROJECTION_MATRIX" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", WRITABLE, ShaderLanguage::TYPE_FLOAT, "POINT_SIZE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC2, "VERTEX UV" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC4, "COLOR MODULATE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", READ_ONLY, ShaderLanguage::TYPE_BOOL, "AT_LIGHT_PASS" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", READ_ONLY, ShaderLanguage::TYPE_VEC2, "TEXTURE_PIXEL_SIZE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", READ_ONLY, ShaderLanguage::TYPE_VEC4, "INSTANCE_CUSTOM" },
	{ VisualServer::SHADER_CANVAS_ITEM, "vertex", READ_ONLY, ShaderLanguage::TYPE_MAT4, "WORLD_MATRIX PROJECTION_MATRIX EXTRA_MATRIX" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", WRITABLE, ShaderLanguage::TYPE_FLOAT, "NORMALMAP_DEPTH" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", WRITABLE, ShaderLanguage::TYPE_VEC3, "NORMAL NORMALMAP" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", WRITABLE, ShaderLanguage::TYPE_VEC4, "COLOR" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", READ_ONLY, ShaderLanguage::TYPE_BOOL, "AT_LIGHT_PASS" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", READ_ONLY, ShaderLanguage::TYPE_VEC2,
			"UV TEXTURE_PIXEL_SIZE SCREEN_UV SCREEN_PIXEL_SIZE POINT_COORD" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", READ_ONLY, ShaderLanguage::TYPE_VEC4, "FRAGCOORD MODULATE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "fragment", READ_ONLY, ShaderLanguage::TYPE_SAMPLER2D, "TEXTURE NORMAL_TEXTURE SCREEN_TEXTURE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", WRITABLE, ShaderLanguage::TYPE_FLOAT, "LIGHT_HEIGHT" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", WRITABLE, ShaderLanguage::TYPE_VEC2, "LIGHT_VEC SHADOW_VEC" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", WRITABLE, ShaderLanguage::TYPE_VEC4, "LIGHT_COLOR LIGHT SHADOW_COLOR" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", READ_ONLY, ShaderLanguage::TYPE_VEC2,
			"UV TEXTURE_PIXEL_SIZE SCREEN_UV LIGHT_UV POINT_COORD" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", READ_ONLY, ShaderLanguage::TYPE_VEC3, "NORMAL" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", READ_ONLY, ShaderLanguage::TYPE_VEC4, "FRAGCOORD COLOR MODULATE" },
	{ VisualServer::SHADER_CANVAS_ITEM, "light", READ_ONLY, ShaderLanguage::TYPE_SAMPLER2D, "TEXTURE" },
	{ VisualServer::SHADER_PARTICLES, "vertex", WRITABLE, ShaderLanguage::TYPE_BOOL, "ACTIVE" },
	{ VisualServer::SHADER_PARTICLES, "vertex", WRITABLE, ShaderLanguage::TYPE_FLOAT, "MASS" },
	{ VisualServer::SHADER_PARTICLES, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC3, "VELOCITY" },
	{ VisualServer::SHADER_PARTICLES, "vertex", WRITABLE, ShaderLanguage::TYPE_VEC4, "COLOR CUSTOM" },
	{ VisualServer::SHADER_PARTICLES, "vertex", WRITABLE, ShaderLanguage::TYPE_MAT4, "TRANSFORM" },
	{ VisualServer::SHADER_PARTICLES, "vertex", READ_ONLY, ShaderLanguage::TYPE_BOOL, "RESTART" },
	{ VisualServer::SHADER_PARTICLES, "vertex", READ_ONLY, ShaderLanguage::TYPE_INT, "INDEX" },
	{ VisualServer::SHADER_PARTICLES, "vertex", READ_ONLY, ShaderLanguage::TYPE_UINT, "NUMBER RANDOM_SEED" },
	{ VisualServer::SHADER_PARTICLES, "vertex", READ_ONLY, ShaderLanguage::TYPE_FLOAT, "TIME LIFETIME DELTA" },
	{ VisualServer::SHADER_PARTICLES, "vertex", READ_ONLY, ShaderLanguage::TYPE_MAT4, "EMISSION_TRANSFORM" },
};

// Entry n belongs to the ShaderMode of value n, so the order must follow that enum.
// _parse_render_modes() refuses a word that isn't in the list it is given: unshaded stands in the
// first two entries but not in the third. The blank at the end of a literal that goes on in the
// next line is needed here too.
static constexpr const char *RENDER_MODES[VisualServer::SHADER_MAX] = {
	"blend_mix blend_add blend_sub blend_mul depth_draw_opaque depth_draw_always depth_draw_never depth_draw_alpha_prepass "
	"depth_test_disable stencil_test_disable stencil_write_disable cull_back cull_front cull_disabled unshaded diffuse_lambert "
	"diffuse_lambert_wrap diffuse_oren_nayar diffuse_burley diffuse_toon specular_schlick_ggx specular_blinn specular_phong specular_toon "
	"specular_disabled skip_vertex_transform world_vertex_coords ensure_correct_normals shadows_disabled ambient_light_disabled "
	"shadow_to_opacity vertex_lighting",
	"skip_vertex_transform blend_mix blend_add blend_sub blend_mul blend_premul_alpha blend_disabled unshaded light_only",
	"disable_force disable_velocity keep_data",
};

// Null until a ShaderTypes is constructed, so that must happen before anything reads through it.
// Constructing another one would redirect it.
ShaderTypes *ShaderTypes::singleton = nullptr;

ShaderTypes::ShaderTypes() {
	singleton = this;
	for (const BuiltInGroup &group : BUILT_INS) {
		const StringName stage = group.stage;
		// The first group for a mode and stage creates the entry and later ones add to it. It has
		// to be a reference, as additions to a copy would be lost.
		ShaderLanguage::FunctionInfo &function = shader_modes[group.mode].functions[stage];
		// Each group of a stage sets this again with the same result: false for vertex, true for
		// fragment and light. _parse_function() takes it over into the function's can_discard.
		function.can_discard = stage != "vertex";
		for (const String &name : String(group.names).split(" ")) {
			// The group WRITABLE, TYPE_VEC2, 'UV UV2' adds UV and UV2, each as { TYPE_VEC2, false
			// }.
			function.built_ins[name] = { group.type, group.access == READ_ONLY };
		}
	}
	// Counts by number because RENDER_MODES is a plain array, while shader_modes is keyed by the
	// enum, hence the cast.
	for (int mode = 0; mode < VisualServer::SHADER_MAX; ++mode) {
		for (const String &name : String(RENDER_MODES[mode]).split(" ")) {
			shader_modes[VisualServer::ShaderMode(mode)].modes.push_back(name);
		}
	}
}
