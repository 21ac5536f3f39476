// What scripts, scene files and editors see of `SpatialMaterial`.
#include "core/object/property_table.h"
#include "scene/materials/spatial_material.h"

// Vectors whose parts an editor may change together.
static constexpr PropertyHint HINT_LINKED = PropertyHint(38);
// Only full renderers draw it.
static constexpr uint32_t USAGE_FULL_RENDERER = 1 << 22;

// Builds the row for one on/off switch among the many that share set_flag and get_flag. The
// enumerator travels in the last field as an index that goes in front of the value, so writing
// true to flags_unshaded amounts to set_flag(FLAG_UNSHADED, true). Without it the shared accessors
// could not tell which flag is meant. The usage defaults to PROPERTY_USAGE_DEFAULT, and rows that
// need other bits pass them as the third argument.
static constexpr PropertyRow flag(const char *p_name, int p_flag, uint32_t p_usage = PROPERTY_USAGE_DEFAULT) {
	// Fields are filled by position: type, name, setter, getter, usage, hint, hint text, index.
	// The hint and its text have to be written out even though a plain checkbox needs neither,
	// because the index comes after them.
	return { Variant::BOOL, p_name, "set_flag", "get_flag", p_usage, PROPERTY_HINT_NONE, "", p_flag };
}

// Same shape as flag(), but routed through set_feature and get_feature. The distinction matters
// further down: a feature can govern a whole group of properties in validate_property_info(), so a
// row built with the wrong helper would pass its number to the wrong pair of accessors and still
// compile, since both helpers take a plain int.
static constexpr PropertyRow feature(const char *p_name, int p_feature, uint32_t p_usage = PROPERTY_USAGE_DEFAULT) {
	return { Variant::BOOL, p_name, "set_feature", "get_feature", p_usage, PROPERTY_HINT_NONE, "", p_feature };
}

// Builds the row for one texture slot. All slots go through set_texture and get_texture, with
// p_param choosing the slot, so albedo_texture and metallic_texture differ only in name and index.
static constexpr PropertyRow texture(const char *p_name, int p_param, uint32_t p_usage = PROPERTY_USAGE_DEFAULT) {
	// The property type is OBJECT, which says nothing about the class expected. The resource type
	// hint narrows that to Texture, so an editor can offer suitable resources only.
	return { Variant::OBJECT, p_name, "set_texture", "get_texture", p_usage, PROPERTY_HINT_RESOURCE_TYPE, "Texture", p_param };
}

// Rows name their accessors as strings, so the compiler does not check them: each setter and
// getter written here needs a bind_method call of the same name in _bind_methods(). Property names
// are what scene files store, so renaming one cuts it off from saved materials. Place a new row
// below the group it belongs to and give it that group's prefix, because validate_property_info()
// also decides by the start of the name. Range hints guide editors; a script calling a setter is
// not held to them by this table.
static constexpr PropertyRow PROPERTIES[] = {
	property_group("Flags", "flags_"),
	feature("flags_transparent", SpatialMaterial::FEATURE_TRANSPARENT),
	flag("flags_use_shadow_to_opacity", SpatialMaterial::FLAG_USE_SHADOW_TO_OPACITY, PROPERTY_USAGE_MARKED),
	flag("flags_unshaded", SpatialMaterial::FLAG_UNSHADED),
	flag("flags_vertex_lighting", SpatialMaterial::FLAG_USE_VERTEX_LIGHTING, PROPERTY_USAGE_MARKED),
	flag("flags_no_depth_test", SpatialMaterial::FLAG_DISABLE_DEPTH_TEST, PROPERTY_USAGE_MARKED),
	flag("flags_use_point_size", SpatialMaterial::FLAG_USE_POINT_SIZE, PROPERTY_USAGE_MARKED),
	flag("flags_world_triplanar", SpatialMaterial::FLAG_TRIPLANAR_USE_WORLD, PROPERTY_USAGE_MARKED),
	flag("flags_fixed_size", SpatialMaterial::FLAG_FIXED_SIZE, PROPERTY_USAGE_MARKED),
	flag("flags_albedo_tex_force_srgb", SpatialMaterial::FLAG_ALBEDO_TEXTURE_FORCE_SRGB, PROPERTY_USAGE_MARKED),
	flag("flags_do_not_receive_shadows", SpatialMaterial::FLAG_DONT_RECEIVE_SHADOWS),
	flag("flags_disable_ambient_light", SpatialMaterial::FLAG_DISABLE_AMBIENT_LIGHT),
	flag("flags_ensure_correct_normals", SpatialMaterial::FLAG_ENSURE_CORRECT_NORMALS),
	property_group("Vertex Color", "vertex_color"),
	flag("vertex_color_use_as_albedo", SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, PROPERTY_USAGE_MARKED),
	flag("vertex_color_is_srgb", SpatialMaterial::FLAG_SRGB_VERTEX_COLOR, PROPERTY_USAGE_MARKED),
	property_group("Parameters", "params_"),
	{ Variant::INT, "params_diffuse_mode", "set_diffuse_mode", "get_diffuse_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Burley,Lambert,Lambert Wrap,Oren Nayar,Toon" },
	{ Variant::INT, "params_specular_mode", "set_specular_mode", "get_specular_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"SchlickGGX,Blinn,Phong,Toon,Disabled" },
	{ Variant::INT, "params_blend_mode", "set_blend_mode", "get_blend_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM, "Mix,Add,Sub,Mul" },
	{ Variant::INT, "params_cull_mode", "set_cull_mode", "get_cull_mode", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
			"Back,Front,Disabled" },
	{ Variant::INT, "params_depth_draw_mode", "set_depth_draw_mode", "get_depth_draw_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Opaque Only,Always,Never,Opaque Pre-Pass" },
	{ Variant::REAL, "params_line_width", "set_line_width", "get_line_width", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0.1,128,0.1" },
	{ Variant::REAL, "params_point_size", "set_point_size", "get_point_size", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0.1,128,0.1" },
	{ Variant::INT, "params_billboard_mode", "set_billboard_mode", "get_billboard_mode", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
			"Disabled,Enabled,Y-Billboard,Particle Billboard" },
	flag("params_billboard_keep_vertical", SpatialMaterial::FLAG_BILLBOARD_KEEP_VERTICAL, PROPERTY_USAGE_MARKED),
	flag("params_billboard_keep_scale", SpatialMaterial::FLAG_BILLBOARD_KEEP_SCALE, PROPERTY_USAGE_MARKED),
	{ Variant::BOOL, "params_grow", "set_grow_enabled", "is_grow_enabled", PROPERTY_USAGE_MARKED },
	{ Variant::REAL, "params_grow_amount", "set_grow", "get_grow", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "-16,16,0.001" },
	flag("params_use_alpha_scissor", SpatialMaterial::FLAG_USE_ALPHA_SCISSOR),
	{ Variant::REAL, "params_alpha_scissor_threshold", "set_alpha_scissor_threshold", "get_alpha_scissor_threshold", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0,1,0.01" },
	property_group("Particles Anim", "particles_anim_"),
	{ Variant::INT, "particles_anim_h_frames", "set_particles_anim_h_frames", "get_particles_anim_h_frames", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "1,128,1" },
	{ Variant::INT, "particles_anim_v_frames", "set_particles_anim_v_frames", "get_particles_anim_v_frames", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "1,128,1" },
	{ Variant::BOOL, "particles_anim_loop", "set_particles_anim_loop", "get_particles_anim_loop", PROPERTY_USAGE_MARKED },
	property_group("Albedo", "albedo_"),
	{ Variant::COLOR, "albedo_color", "set_albedo", "get_albedo" },
	texture("albedo_texture", SpatialMaterial::TEXTURE_ALBEDO),
	property_group("Metallic", "metallic_"),
	{ Variant::REAL, "metallic", "set_metallic", "get_metallic", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,1,0.01" },
	{ Variant::REAL, "metallic_specular", "set_specular", "get_specular", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,1,0.01" },
	texture("metallic_texture", SpatialMaterial::TEXTURE_METALLIC),
	{ Variant::INT, "metallic_texture_channel", "set_metallic_texture_channel", "get_metallic_texture_channel", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_ENUM, "Red,Green,Blue,Alpha,Gray" },
	property_group("Roughness", "roughness_"),
	{ Variant::REAL, "roughness", "set_roughness", "get_roughness", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,1,0.01" },
	texture("roughness_texture", SpatialMaterial::TEXTURE_ROUGHNESS),
	{ Variant::INT, "roughness_texture_channel", "set_roughness_texture_channel", "get_roughness_texture_channel", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_ENUM, "Red,Green,Blue,Alpha,Gray" },
	property_group("Emission", "emission_"),
	feature("emission_enabled", SpatialMaterial::FEATURE_EMISSION),
	{ Variant::COLOR, "emission", "set_emission", "get_emission", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_COLOR_NO_ALPHA },
	{ Variant::REAL, "emission_energy", "set_emission_energy", "get_emission_energy", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,16,0.01,or_greater" },
	{ Variant::INT, "emission_operator", "set_emission_operator", "get_emission_operator", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Add,Multiply" },
	flag("emission_on_uv2", SpatialMaterial::FLAG_EMISSION_ON_UV2, PROPERTY_USAGE_MARKED),
	texture("emission_texture", SpatialMaterial::TEXTURE_EMISSION, PROPERTY_USAGE_MARKED),
	property_group("NormalMap", "normal_"),
	feature("normal_enabled", SpatialMaterial::FEATURE_NORMAL_MAPPING),
	{ Variant::REAL, "normal_scale", "set_normal_scale", "get_normal_scale", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "-16,16,0.01" },
	texture("normal_texture", SpatialMaterial::TEXTURE_NORMAL),
	property_group("Rim", "rim_"),
	feature("rim_enabled", SpatialMaterial::FEATURE_RIM, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "rim", "set_rim", "get_rim", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,1,0.01" },
	{ Variant::REAL, "rim_tint", "set_rim_tint", "get_rim_tint", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,1,0.01" },
	texture("rim_texture", SpatialMaterial::TEXTURE_RIM, PROPERTY_USAGE_MARKED),
	property_group("Clearcoat", "clearcoat_"),
	feature("clearcoat_enabled", SpatialMaterial::FEATURE_CLEARCOAT, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "clearcoat", "set_clearcoat", "get_clearcoat", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,1,0.01" },
	{ Variant::REAL, "clearcoat_gloss", "set_clearcoat_gloss", "get_clearcoat_gloss", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"0,1,0.01" },
	texture("clearcoat_texture", SpatialMaterial::TEXTURE_CLEARCOAT, PROPERTY_USAGE_MARKED),
	property_group("Anisotropy", "anisotropy_"),
	feature("anisotropy_enabled", SpatialMaterial::FEATURE_ANISOTROPY, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "anisotropy", "set_anisotropy", "get_anisotropy", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "-1,1,0.01" },
	texture("anisotropy_flowmap", SpatialMaterial::TEXTURE_FLOWMAP, PROPERTY_USAGE_MARKED),
	property_group("Ambient Occlusion", "ao_"),
	feature("ao_enabled", SpatialMaterial::FEATURE_AMBIENT_OCCLUSION),
	{ Variant::REAL, "ao_light_affect", "set_ao_light_affect", "get_ao_light_affect", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,1,0.01" },
	texture("ao_texture", SpatialMaterial::TEXTURE_AMBIENT_OCCLUSION),
	flag("ao_on_uv2", SpatialMaterial::FLAG_AO_ON_UV2),
	{ Variant::INT, "ao_texture_channel", "set_ao_texture_channel", "get_ao_texture_channel", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
			"Red,Green,Blue,Alpha,Gray" },
	property_group("Depth", "depth_"),
	feature("depth_enabled", SpatialMaterial::FEATURE_DEPTH_MAPPING),
	{ Variant::REAL, "depth_scale", "set_depth_scale", "get_depth_scale", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "-16,16,0.001" },
	{ Variant::BOOL, "depth_deep_parallax", "set_depth_deep_parallax", "is_depth_deep_parallax_enabled" },
	{ Variant::INT, "depth_min_layers", "set_depth_deep_parallax_min_layers", "get_depth_deep_parallax_min_layers", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "1,64,1" },
	{ Variant::INT, "depth_max_layers", "set_depth_deep_parallax_max_layers", "get_depth_deep_parallax_max_layers", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "1,64,1" },
	{ Variant::BOOL, "depth_flip_tangent", "set_depth_deep_parallax_flip_tangent", "get_depth_deep_parallax_flip_tangent" },
	{ Variant::BOOL, "depth_flip_binormal", "set_depth_deep_parallax_flip_binormal", "get_depth_deep_parallax_flip_binormal" },
	texture("depth_texture", SpatialMaterial::TEXTURE_DEPTH),
	property_group("Subsurf Scatter", "subsurf_scatter_"),
	feature("subsurf_scatter_enabled", SpatialMaterial::FEATURE_SUBSURACE_SCATTERING, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "subsurf_scatter_strength", "set_subsurface_scattering_strength", "get_subsurface_scattering_strength",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,1,0.01" },
	texture("subsurf_scatter_texture", SpatialMaterial::TEXTURE_SUBSURFACE_SCATTERING, PROPERTY_USAGE_MARKED),
	property_group("Transmission", "transmission_"),
	feature("transmission_enabled", SpatialMaterial::FEATURE_TRANSMISSION, PROPERTY_USAGE_MARKED),
	{ Variant::COLOR, "transmission", "set_transmission", "get_transmission", PROPERTY_USAGE_MARKED, PROPERTY_HINT_COLOR_NO_ALPHA },
	texture("transmission_texture", SpatialMaterial::TEXTURE_TRANSMISSION, PROPERTY_USAGE_MARKED),
	property_group("Refraction", "refraction_"),
	feature("refraction_enabled", SpatialMaterial::FEATURE_REFRACTION, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "refraction_scale", "set_refraction", "get_refraction", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "-1,1,0.01" },
	texture("refraction_texture", SpatialMaterial::TEXTURE_REFRACTION, PROPERTY_USAGE_MARKED),
	{ Variant::INT, "refraction_texture_channel", "set_refraction_texture_channel", "get_refraction_texture_channel", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_ENUM, "Red,Green,Blue,Alpha,Gray" },
	property_group("Detail", "detail_"),
	feature("detail_enabled", SpatialMaterial::FEATURE_DETAIL, PROPERTY_USAGE_MARKED),
	texture("detail_mask", SpatialMaterial::TEXTURE_DETAIL_MASK, PROPERTY_USAGE_MARKED),
	{ Variant::INT, "detail_blend_mode", "set_detail_blend_mode", "get_detail_blend_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Mix,Add,Sub,Mul" },
	{ Variant::INT, "detail_uv_layer", "set_detail_uv", "get_detail_uv", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM, "UV1,UV2" },
	texture("detail_albedo", SpatialMaterial::TEXTURE_DETAIL_ALBEDO, PROPERTY_USAGE_MARKED),
	texture("detail_normal", SpatialMaterial::TEXTURE_DETAIL_NORMAL, PROPERTY_USAGE_MARKED),
	property_group("UV", "uv1_"),
	{ Variant::VECTOR3, "uv1_scale", "set_uv1_scale", "get_uv1_scale", PROPERTY_USAGE_DEFAULT, HINT_LINKED },
	{ Variant::VECTOR3, "uv1_offset", "set_uv1_offset", "get_uv1_offset", PROPERTY_USAGE_DEFAULT, HINT_LINKED },
	flag("uv1_triplanar", SpatialMaterial::FLAG_UV1_USE_TRIPLANAR, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "uv1_triplanar_sharpness", "set_uv1_triplanar_blend_sharpness", "get_uv1_triplanar_blend_sharpness",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_EXP_EASING },
	property_group("UV2", "uv2_"),
	{ Variant::VECTOR3, "uv2_scale", "set_uv2_scale", "get_uv2_scale", PROPERTY_USAGE_MARKED, HINT_LINKED },
	{ Variant::VECTOR3, "uv2_offset", "set_uv2_offset", "get_uv2_offset", PROPERTY_USAGE_MARKED, HINT_LINKED },
	flag("uv2_triplanar", SpatialMaterial::FLAG_UV2_USE_TRIPLANAR, PROPERTY_USAGE_MARKED),
	{ Variant::REAL, "uv2_triplanar_sharpness", "set_uv2_triplanar_blend_sharpness", "get_uv2_triplanar_blend_sharpness",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_EXP_EASING },
	property_group("Proximity Fade", "proximity_fade_"),
	{ Variant::BOOL, "proximity_fade_enable", "set_proximity_fade", "is_proximity_fade_enabled", PROPERTY_USAGE_MARKED },
	{ Variant::REAL, "proximity_fade_distance", "set_proximity_fade_distance", "get_proximity_fade_distance", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0,4096,0.01" },
	property_group("Distance Fade", "distance_fade_"),
	{ Variant::INT, "distance_fade_mode", "set_distance_fade", "get_distance_fade", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Disabled,PixelAlpha,PixelDither,ObjectDither" },
	{ Variant::REAL, "distance_fade_min_distance", "set_distance_fade_min_distance", "get_distance_fade_min_distance",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,4096,0.01" },
	{ Variant::REAL, "distance_fade_max_distance", "set_distance_fade_max_distance", "get_distance_fade_max_distance",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,4096,0.01" },
};

// Properties of what is switched off are kept and hidden.
void SpatialMaterial::validate_property_info(PropertyInfo &r_property) const {
	// Ties the start of a property name to the feature that makes those properties useful.
	// FEATURE_TRANSPARENT has no entry, since its only row is the switch flags_transparent and
	// nothing else depends on it. A new feature with settings of its own needs an entry here, or
	// its settings stay visible while it is off.
	static constexpr struct {
		// Written without a trailing underscore on purpose of matching: some groups have a
		// property named exactly like the prefix, such as rim, emission, clearcoat, anisotropy and
		// transmission. With "rim_" the property rim would be missed while rim_tint was hidden.
		const char *prefix;
		// The switch itself must be called prefix plus "_enabled" in the table, because the loop
		// below relies on that spelling to leave it visible.
		Feature feature;
	} groups[] = {
		{ "normal", FEATURE_NORMAL_MAPPING },
		{ "emission", FEATURE_EMISSION },
		{ "rim", FEATURE_RIM },
		{ "clearcoat", FEATURE_CLEARCOAT },
		{ "anisotropy", FEATURE_ANISOTROPY },
		{ "ao", FEATURE_AMBIENT_OCCLUSION },
		{ "depth", FEATURE_DEPTH_MAPPING },
		{ "subsurf_scatter", FEATURE_SUBSURACE_SCATTERING },
		{ "transmission", FEATURE_TRANSMISSION },
		{ "refraction", FEATURE_REFRACTION },
		{ "detail", FEATURE_DETAIL },
	};
	// A reference is enough, as the steps below change only the usage and leave the name alone.
	// They read the material's current state, so the outcome for one name can differ after a
	// switch is flipped. The order of the steps matters: some replace the usage and one adds to
	// it, and a later replacement wins.
	const String &name = r_property.name;
	// The match is on the start of the name, so no name falls under two entries: detail_normal
	// belongs to FEATURE_DETAIL, not to FEATURE_NORMAL_MAPPING, even though it contains "normal".
	for (const auto &group : groups) {
		// The switch is exempt because hiding it would leave no way to turn the feature back on in
		// an editor. With FEATURE_RIM off, rim and rim_tint pass all three tests and are hidden,
		// while rim_enabled fails the last one and stays. The joined string is built only when the
		// first two tests hold. The String() wrapper is required, since two C strings cannot be
		// added.
		if (!get_feature(group.feature) && name.begins_with(group.prefix) && name != String(group.prefix) + "_enabled") {
			// Assigns rather than clearing one bit, so whatever usage the table gave the row is
			// dropped, PROPERTY_USAGE_MARKED included. Storage alone keeps the value in saved
			// scenes, so switching the feature off, saving and switching it on again does not lose
			// the settings.
			r_property.usage = PROPERTY_USAGE_STORAGE;
		}
	}
	// Runs after the feature loop so that the bit is also added to properties which that loop has
	// just reduced to storage. Done the other way round, the assignment there would wipe it out.
	for (const char *prefix : { "refraction", "subsurf_scatter", "anisotropy", "clearcoat", "depth" }) {
		// There is no exception for the switches here: depth_enabled and refraction_enabled are
		// tagged together with the settings they govern.
		if (name.begins_with(prefix)) {
			// Uses OR so the visibility decided so far survives. A hidden clearcoat_gloss becomes
			// storage plus this bit and stays hidden; a visible one keeps its usage from the table
			// and gains the bit.
			r_property.usage |= USAGE_FULL_RENDERER;
		}
	}

	// Two kinds of property depend on this mode: the vertical switch for billboards and the sprite
	// sheet settings, whose names start with particles_anim_.
	const bool is_particle = billboard_mode == BILLBOARD_PARTICLES;
	// Each clause pairs a condition that is off with the names that mean nothing without it. These
	// are dependencies inside a group or on a mode, which the feature table above cannot express.
	// Most names are compared in full, so the controlling property, such as params_grow or
	// distance_fade_mode, does not match and remains available to switch things back on. When
	// adding a setting that depends on another, add a clause here and leave its controller out.
	if ((!is_particle && (name == "params_billboard_keep_vertical" || name.begins_with("particles_anim_"))) ||
			(!grow_enabled && name == "params_grow_amount") || (!proximity_fade_enabled && name == "proximity_fade_distance") ||
			(distance_fade == DISTANCE_FADE_DISABLED && (name == "distance_fade_max_distance" || name == "distance_fade_min_distance")) ||
			(!get_flag(FLAG_USE_ALPHA_SCISSOR) && name == "params_alpha_scissor_threshold") ||
			(!deep_parallax && (name == "depth_min_layers" || name == "depth_max_layers"))) {
		// Replaces the usage once more, including the renderer bit added above. With depth mapping
		// on and deep parallax off, depth_min_layers first gains that bit and then ends as storage
		// only, while depth_scale keeps it.
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
	// An unshaded material takes no lighting, so the settings that shape its response to light are
	// hidden. This comes last and overrules the earlier steps: with rim enabled, rim_tint survives
	// the feature loop and is hidden here.
	if (get_flag(FLAG_UNSHADED)) {
		// Metallic and roughness appear here but not in the feature table, as no feature switches
		// them. Albedo, detail, depth, refraction and the UV groups are absent and keep the usage
		// they have by now.
		for (const char *prefix : { "anisotropy", "ao", "clearcoat", "emission", "metallic", "normal", "rim", "roughness",
					 "subsurf_scatter", "transmission" }) {
			// Unlike the feature loop, this has no exemption for "_enabled", so normal_enabled and
			// rim_enabled disappear along with their settings. The way back is flags_unshaded,
			// whose name starts with none of these prefixes.
			if (name.begins_with(prefix)) {
				// Only the usage changes. The features and their values stay as they were set, and
				// turning off flags_unshaded brings them back into view.
				r_property.usage = PROPERTY_USAGE_STORAGE;
			}
		}
	}
}

// Registers the class in three stages: methods, then the properties that refer to those methods by
// name, then the enum constants. Nothing here touches a material object; it describes the class as
// a whole. To expose a new setting, bind its setter and getter here and add a row to PROPERTIES
// that repeats both names exactly.
void SpatialMaterial::_bind_methods() {
	// The first string in the braces is the name scripts call, and the rest name the arguments in
	// order. A setter of one value therefore lists one argument, and its getter lists none.
	ClassDB::bind_method({ "set_albedo", "albedo" }, &SpatialMaterial::set_albedo);
	ClassDB::bind_method({ "get_albedo" }, &SpatialMaterial::get_albedo);
	// Reached through the property metallic_specular, which sits in the metallic group. Method and
	// property names are separate, so neither can be derived from the other; the table is what
	// connects them.
	ClassDB::bind_method({ "set_specular", "specular" }, &SpatialMaterial::set_specular);
	ClassDB::bind_method({ "get_specular" }, &SpatialMaterial::get_specular);
	ClassDB::bind_method({ "set_metallic", "metallic" }, &SpatialMaterial::set_metallic);
	ClassDB::bind_method({ "get_metallic" }, &SpatialMaterial::get_metallic);
	ClassDB::bind_method({ "set_roughness", "roughness" }, &SpatialMaterial::set_roughness);
	ClassDB::bind_method({ "get_roughness" }, &SpatialMaterial::get_roughness);
	ClassDB::bind_method({ "set_emission", "emission" }, &SpatialMaterial::set_emission);
	ClassDB::bind_method({ "get_emission" }, &SpatialMaterial::get_emission);
	ClassDB::bind_method({ "set_emission_energy", "emission_energy" }, &SpatialMaterial::set_emission_energy);
	ClassDB::bind_method({ "get_emission_energy" }, &SpatialMaterial::get_emission_energy);
	ClassDB::bind_method({ "set_normal_scale", "normal_scale" }, &SpatialMaterial::set_normal_scale);
	ClassDB::bind_method({ "get_normal_scale" }, &SpatialMaterial::get_normal_scale);
	ClassDB::bind_method({ "set_rim", "rim" }, &SpatialMaterial::set_rim);
	ClassDB::bind_method({ "get_rim" }, &SpatialMaterial::get_rim);
	ClassDB::bind_method({ "set_rim_tint", "rim_tint" }, &SpatialMaterial::set_rim_tint);
	ClassDB::bind_method({ "get_rim_tint" }, &SpatialMaterial::get_rim_tint);
	ClassDB::bind_method({ "set_clearcoat", "clearcoat" }, &SpatialMaterial::set_clearcoat);
	ClassDB::bind_method({ "get_clearcoat" }, &SpatialMaterial::get_clearcoat);
	ClassDB::bind_method({ "set_clearcoat_gloss", "clearcoat_gloss" }, &SpatialMaterial::set_clearcoat_gloss);
	ClassDB::bind_method({ "get_clearcoat_gloss" }, &SpatialMaterial::get_clearcoat_gloss);
	ClassDB::bind_method({ "set_anisotropy", "anisotropy" }, &SpatialMaterial::set_anisotropy);
	ClassDB::bind_method({ "get_anisotropy" }, &SpatialMaterial::get_anisotropy);
	ClassDB::bind_method({ "set_depth_scale", "depth_scale" }, &SpatialMaterial::set_depth_scale);
	ClassDB::bind_method({ "get_depth_scale" }, &SpatialMaterial::get_depth_scale);
	// The property prefix is subsurf_scatter while the methods spell out subsurface_scattering.
	// The prefix tests in validate_property_info() look at the property name, so they use the
	// short form.
	ClassDB::bind_method({ "set_subsurface_scattering_strength", "strength" }, &SpatialMaterial::set_subsurface_scattering_strength);
	ClassDB::bind_method({ "get_subsurface_scattering_strength" }, &SpatialMaterial::get_subsurface_scattering_strength);
	ClassDB::bind_method({ "set_transmission", "transmission" }, &SpatialMaterial::set_transmission);
	ClassDB::bind_method({ "get_transmission" }, &SpatialMaterial::get_transmission);
	// Behind the property refraction_scale, whose hint runs from -1 to 1. Turning refraction on is
	// a separate matter and goes through set_feature.
	ClassDB::bind_method({ "set_refraction", "refraction" }, &SpatialMaterial::set_refraction);
	ClassDB::bind_method({ "get_refraction" }, &SpatialMaterial::get_refraction);
	ClassDB::bind_method({ "set_line_width", "line_width" }, &SpatialMaterial::set_line_width);
	ClassDB::bind_method({ "get_line_width" }, &SpatialMaterial::get_line_width);
	ClassDB::bind_method({ "set_point_size", "point_size" }, &SpatialMaterial::set_point_size);
	ClassDB::bind_method({ "get_point_size" }, &SpatialMaterial::get_point_size);
	// Backs detail_uv_layer, which offers UV1 and UV2 and corresponds to the DETAIL_UV constants
	// bound below.
	ClassDB::bind_method({ "set_detail_uv", "detail_uv" }, &SpatialMaterial::set_detail_uv);
	ClassDB::bind_method({ "get_detail_uv" }, &SpatialMaterial::get_detail_uv);
	ClassDB::bind_method({ "set_blend_mode", "blend_mode" }, &SpatialMaterial::set_blend_mode);
	ClassDB::bind_method({ "get_blend_mode" }, &SpatialMaterial::get_blend_mode);
	ClassDB::bind_method({ "set_depth_draw_mode", "depth_draw_mode" }, &SpatialMaterial::set_depth_draw_mode);
	ClassDB::bind_method({ "get_depth_draw_mode" }, &SpatialMaterial::get_depth_draw_mode);
	ClassDB::bind_method({ "set_cull_mode", "cull_mode" }, &SpatialMaterial::set_cull_mode);
	ClassDB::bind_method({ "get_cull_mode" }, &SpatialMaterial::get_cull_mode);
	ClassDB::bind_method({ "set_diffuse_mode", "diffuse_mode" }, &SpatialMaterial::set_diffuse_mode);
	ClassDB::bind_method({ "get_diffuse_mode" }, &SpatialMaterial::get_diffuse_mode);
	ClassDB::bind_method({ "set_specular_mode", "specular_mode" }, &SpatialMaterial::set_specular_mode);
	ClassDB::bind_method({ "get_specular_mode" }, &SpatialMaterial::get_specular_mode);
	// Takes the flag before the value, the order that rows built by flag() depend on. The getter
	// likewise takes the flag as its one argument. Swapping the parameters would break every flag
	// property at once, although the table itself would still compile.
	ClassDB::bind_method({ "set_flag", "flag", "enable" }, &SpatialMaterial::set_flag);
	ClassDB::bind_method({ "get_flag", "flag" }, &SpatialMaterial::get_flag);
	// Serves all rows built by feature(). Scripts may call it directly with a FEATURE constant:
	// set_feature(FEATURE_RIM, true) does the same as setting rim_enabled to true.
	ClassDB::bind_method({ "set_feature", "feature", "enable" }, &SpatialMaterial::set_feature);
	ClassDB::bind_method({ "get_feature", "feature" }, &SpatialMaterial::get_feature);
	// Serves all rows built by texture(), with the slot first and the resource second. The slot is
	// one of the TEXTURE constants below, so a script can fill slots in a loop instead of naming
	// each property.
	ClassDB::bind_method({ "set_texture", "param", "texture" }, &SpatialMaterial::set_texture);
	ClassDB::bind_method({ "get_texture", "param" }, &SpatialMaterial::get_texture);
	ClassDB::bind_method({ "set_detail_blend_mode", "detail_blend_mode" }, &SpatialMaterial::set_detail_blend_mode);
	ClassDB::bind_method({ "get_detail_blend_mode" }, &SpatialMaterial::get_detail_blend_mode);
	// The uv1 and uv2 methods form two parallel sets with the same argument names. Both vectors in
	// each set carry HINT_LINKED in the table, and the sharpness is edited on an easing curve
	// rather than within a numeric range.
	ClassDB::bind_method({ "set_uv1_scale", "scale" }, &SpatialMaterial::set_uv1_scale);
	ClassDB::bind_method({ "get_uv1_scale" }, &SpatialMaterial::get_uv1_scale);
	ClassDB::bind_method({ "set_uv1_offset", "offset" }, &SpatialMaterial::set_uv1_offset);
	ClassDB::bind_method({ "get_uv1_offset" }, &SpatialMaterial::get_uv1_offset);
	ClassDB::bind_method({ "set_uv1_triplanar_blend_sharpness", "sharpness" }, &SpatialMaterial::set_uv1_triplanar_blend_sharpness);
	ClassDB::bind_method({ "get_uv1_triplanar_blend_sharpness" }, &SpatialMaterial::get_uv1_triplanar_blend_sharpness);
	ClassDB::bind_method({ "set_uv2_scale", "scale" }, &SpatialMaterial::set_uv2_scale);
	ClassDB::bind_method({ "get_uv2_scale" }, &SpatialMaterial::get_uv2_scale);
	ClassDB::bind_method({ "set_uv2_offset", "offset" }, &SpatialMaterial::set_uv2_offset);
	ClassDB::bind_method({ "get_uv2_offset" }, &SpatialMaterial::get_uv2_offset);
	ClassDB::bind_method({ "set_uv2_triplanar_blend_sharpness", "sharpness" }, &SpatialMaterial::set_uv2_triplanar_blend_sharpness);
	ClassDB::bind_method({ "get_uv2_triplanar_blend_sharpness" }, &SpatialMaterial::get_uv2_triplanar_blend_sharpness);
	ClassDB::bind_method({ "set_billboard_mode", "mode" }, &SpatialMaterial::set_billboard_mode);
	ClassDB::bind_method({ "get_billboard_mode" }, &SpatialMaterial::get_billboard_mode);
	ClassDB::bind_method({ "set_particles_anim_h_frames", "frames" }, &SpatialMaterial::set_particles_anim_h_frames);
	ClassDB::bind_method({ "get_particles_anim_h_frames" }, &SpatialMaterial::get_particles_anim_h_frames);
	ClassDB::bind_method({ "set_particles_anim_v_frames", "frames" }, &SpatialMaterial::set_particles_anim_v_frames);
	ClassDB::bind_method({ "get_particles_anim_v_frames" }, &SpatialMaterial::get_particles_anim_v_frames);
	ClassDB::bind_method({ "set_particles_anim_loop", "loop" }, &SpatialMaterial::set_particles_anim_loop);
	ClassDB::bind_method({ "get_particles_anim_loop" }, &SpatialMaterial::get_particles_anim_loop);
	// The deep parallax methods appear in the table under shorter names:
	// set_depth_deep_parallax_min_layers backs depth_min_layers, for example. Those short names
	// begin with "depth", which is what puts them under FEATURE_DEPTH_MAPPING.
	ClassDB::bind_method({ "set_depth_deep_parallax", "enable" }, &SpatialMaterial::set_depth_deep_parallax);
	ClassDB::bind_method({ "is_depth_deep_parallax_enabled" }, &SpatialMaterial::is_depth_deep_parallax_enabled);
	ClassDB::bind_method({ "set_depth_deep_parallax_min_layers", "layer" }, &SpatialMaterial::set_depth_deep_parallax_min_layers);
	ClassDB::bind_method({ "get_depth_deep_parallax_min_layers" }, &SpatialMaterial::get_depth_deep_parallax_min_layers);
	ClassDB::bind_method({ "set_depth_deep_parallax_max_layers", "layer" }, &SpatialMaterial::set_depth_deep_parallax_max_layers);
	ClassDB::bind_method({ "get_depth_deep_parallax_max_layers" }, &SpatialMaterial::get_depth_deep_parallax_max_layers);
	ClassDB::bind_method({ "set_depth_deep_parallax_flip_tangent", "flip" }, &SpatialMaterial::set_depth_deep_parallax_flip_tangent);
	ClassDB::bind_method({ "get_depth_deep_parallax_flip_tangent" }, &SpatialMaterial::get_depth_deep_parallax_flip_tangent);
	ClassDB::bind_method({ "set_depth_deep_parallax_flip_binormal", "flip" }, &SpatialMaterial::set_depth_deep_parallax_flip_binormal);
	ClassDB::bind_method({ "get_depth_deep_parallax_flip_binormal" }, &SpatialMaterial::get_depth_deep_parallax_flip_binormal);
	// This sets the amount and set_grow_enabled sets the switch. The table maps them to
	// params_grow_amount and params_grow, so the method called set_grow is not the one behind
	// params_grow.
	ClassDB::bind_method({ "set_grow", "amount" }, &SpatialMaterial::set_grow);
	ClassDB::bind_method({ "get_grow" }, &SpatialMaterial::get_grow);
	ClassDB::bind_method({ "set_emission_operator", "operator" }, &SpatialMaterial::set_emission_operator);
	ClassDB::bind_method({ "get_emission_operator" }, &SpatialMaterial::get_emission_operator);
	ClassDB::bind_method({ "set_ao_light_affect", "amount" }, &SpatialMaterial::set_ao_light_affect);
	ClassDB::bind_method({ "get_ao_light_affect" }, &SpatialMaterial::get_ao_light_affect);
	ClassDB::bind_method({ "set_alpha_scissor_threshold", "threshold" }, &SpatialMaterial::set_alpha_scissor_threshold);
	ClassDB::bind_method({ "get_alpha_scissor_threshold" }, &SpatialMaterial::get_alpha_scissor_threshold);
	ClassDB::bind_method({ "set_grow_enabled", "enable" }, &SpatialMaterial::set_grow_enabled);
	ClassDB::bind_method({ "is_grow_enabled" }, &SpatialMaterial::is_grow_enabled);
	ClassDB::bind_method({ "set_metallic_texture_channel", "channel" }, &SpatialMaterial::set_metallic_texture_channel);
	ClassDB::bind_method({ "get_metallic_texture_channel" }, &SpatialMaterial::get_metallic_texture_channel);
	ClassDB::bind_method({ "set_roughness_texture_channel", "channel" }, &SpatialMaterial::set_roughness_texture_channel);
	ClassDB::bind_method({ "get_roughness_texture_channel" }, &SpatialMaterial::get_roughness_texture_channel);
	ClassDB::bind_method({ "set_ao_texture_channel", "channel" }, &SpatialMaterial::set_ao_texture_channel);
	ClassDB::bind_method({ "get_ao_texture_channel" }, &SpatialMaterial::get_ao_texture_channel);
	ClassDB::bind_method({ "set_refraction_texture_channel", "channel" }, &SpatialMaterial::set_refraction_texture_channel);
	ClassDB::bind_method({ "get_refraction_texture_channel" }, &SpatialMaterial::get_refraction_texture_channel);
	ClassDB::bind_method({ "set_proximity_fade", "enabled" }, &SpatialMaterial::set_proximity_fade);
	ClassDB::bind_method({ "is_proximity_fade_enabled" }, &SpatialMaterial::is_proximity_fade_enabled);
	ClassDB::bind_method({ "set_proximity_fade_distance", "distance" }, &SpatialMaterial::set_proximity_fade_distance);
	ClassDB::bind_method({ "get_proximity_fade_distance" }, &SpatialMaterial::get_proximity_fade_distance);
	// Takes a mode rather than a yes or no, unlike set_proximity_fade. DISTANCE_FADE_DISABLED is
	// the off value, and validate_property_info() hides both distances while it is set.
	ClassDB::bind_method({ "set_distance_fade", "mode" }, &SpatialMaterial::set_distance_fade);
	ClassDB::bind_method({ "get_distance_fade" }, &SpatialMaterial::get_distance_fade);
	ClassDB::bind_method({ "set_distance_fade_max_distance", "distance" }, &SpatialMaterial::set_distance_fade_max_distance);
	ClassDB::bind_method({ "get_distance_fade_max_distance" }, &SpatialMaterial::get_distance_fade_max_distance);
	ClassDB::bind_method({ "set_distance_fade_min_distance", "distance" }, &SpatialMaterial::set_distance_fade_min_distance);
	ClassDB::bind_method({ "get_distance_fade_min_distance" }, &SpatialMaterial::get_distance_fade_min_distance);

	// Placed after the method bindings because each row refers to its setter and getter by name,
	// and those names should be registered by the time the rows are processed.
	bind_properties(get_class_static(), PROPERTIES);

	// Makes the enumerators available to scripts under their own names, so a renamed enumerator
	// also changes what scripts must write. The texture constants are the slot numbers accepted by
	// set_texture and get_texture, and each one except TEXTURE_MAX has a row in the table.
	BIND_ENUM_CONSTANT(TEXTURE_ALBEDO);
	BIND_ENUM_CONSTANT(TEXTURE_METALLIC);
	BIND_ENUM_CONSTANT(TEXTURE_ROUGHNESS);
	BIND_ENUM_CONSTANT(TEXTURE_EMISSION);
	BIND_ENUM_CONSTANT(TEXTURE_NORMAL);
	BIND_ENUM_CONSTANT(TEXTURE_RIM);
	BIND_ENUM_CONSTANT(TEXTURE_CLEARCOAT);
	BIND_ENUM_CONSTANT(TEXTURE_FLOWMAP);
	BIND_ENUM_CONSTANT(TEXTURE_AMBIENT_OCCLUSION);
	BIND_ENUM_CONSTANT(TEXTURE_DEPTH);
	BIND_ENUM_CONSTANT(TEXTURE_SUBSURFACE_SCATTERING);
	BIND_ENUM_CONSTANT(TEXTURE_TRANSMISSION);
	BIND_ENUM_CONSTANT(TEXTURE_REFRACTION);
	BIND_ENUM_CONSTANT(TEXTURE_DETAIL_MASK);
	BIND_ENUM_CONSTANT(TEXTURE_DETAIL_ALBEDO);
	BIND_ENUM_CONSTANT(TEXTURE_DETAIL_NORMAL);
	BIND_ENUM_CONSTANT(TEXTURE_MAX);
	BIND_ENUM_CONSTANT(DETAIL_UV_1);
	BIND_ENUM_CONSTANT(DETAIL_UV_2);
	// These are the values for set_feature and get_feature. A feature added to the enum needs a
	// line here, a row built by feature(), and an entry in the groups of validate_property_info()
	// if it has settings to hide.
	BIND_ENUM_CONSTANT(FEATURE_TRANSPARENT);
	BIND_ENUM_CONSTANT(FEATURE_EMISSION);
	BIND_ENUM_CONSTANT(FEATURE_NORMAL_MAPPING);
	BIND_ENUM_CONSTANT(FEATURE_RIM);
	BIND_ENUM_CONSTANT(FEATURE_CLEARCOAT);
	BIND_ENUM_CONSTANT(FEATURE_ANISOTROPY);
	BIND_ENUM_CONSTANT(FEATURE_AMBIENT_OCCLUSION);
	BIND_ENUM_CONSTANT(FEATURE_DEPTH_MAPPING);
	BIND_ENUM_CONSTANT(FEATURE_SUBSURACE_SCATTERING);
	BIND_ENUM_CONSTANT(FEATURE_TRANSMISSION);
	BIND_ENUM_CONSTANT(FEATURE_REFRACTION);
	BIND_ENUM_CONSTANT(FEATURE_DETAIL);
	BIND_ENUM_CONSTANT(FEATURE_MAX);
	// Two properties draw on these modes: params_blend_mode for the material as a whole and
	// detail_blend_mode for the detail layer. Both offer the same labels, so a new mode has to be
	// added to both hint texts.
	BIND_ENUM_CONSTANT(BLEND_MODE_MIX);
	BIND_ENUM_CONSTANT(BLEND_MODE_ADD);
	BIND_ENUM_CONSTANT(BLEND_MODE_SUB);
	BIND_ENUM_CONSTANT(BLEND_MODE_MUL);
	// The labels in the table differ from these names: DEPTH_DRAW_DISABLED is shown as "Never" and
	// DEPTH_DRAW_ALPHA_OPAQUE_PREPASS as "Opaque Pre-Pass". An enum hint without explicit numbers
	// counts its labels from 0, so their order has to follow the values of the enumerators.
	BIND_ENUM_CONSTANT(DEPTH_DRAW_OPAQUE_ONLY);
	BIND_ENUM_CONSTANT(DEPTH_DRAW_ALWAYS);
	BIND_ENUM_CONSTANT(DEPTH_DRAW_DISABLED);
	BIND_ENUM_CONSTANT(DEPTH_DRAW_ALPHA_OPAQUE_PREPASS);
	BIND_ENUM_CONSTANT(CULL_BACK);
	BIND_ENUM_CONSTANT(CULL_FRONT);
	BIND_ENUM_CONSTANT(CULL_DISABLED);
	// Values for set_flag and get_flag. The flags are spread over several groups in the table,
	// such as ao_on_uv2 under ambient occlusion and uv1_triplanar under UV, but they all share
	// this one numbering.
	BIND_ENUM_CONSTANT(FLAG_UNSHADED);
	BIND_ENUM_CONSTANT(FLAG_USE_VERTEX_LIGHTING);
	BIND_ENUM_CONSTANT(FLAG_DISABLE_DEPTH_TEST);
	BIND_ENUM_CONSTANT(FLAG_ALBEDO_FROM_VERTEX_COLOR);
	BIND_ENUM_CONSTANT(FLAG_SRGB_VERTEX_COLOR);
	BIND_ENUM_CONSTANT(FLAG_USE_POINT_SIZE);
	BIND_ENUM_CONSTANT(FLAG_FIXED_SIZE);
	BIND_ENUM_CONSTANT(FLAG_BILLBOARD_KEEP_VERTICAL);
	BIND_ENUM_CONSTANT(FLAG_BILLBOARD_KEEP_SCALE);
	BIND_ENUM_CONSTANT(FLAG_UV1_USE_TRIPLANAR);
	BIND_ENUM_CONSTANT(FLAG_UV2_USE_TRIPLANAR);
	BIND_ENUM_CONSTANT(FLAG_AO_ON_UV2);
	BIND_ENUM_CONSTANT(FLAG_EMISSION_ON_UV2);
	BIND_ENUM_CONSTANT(FLAG_USE_ALPHA_SCISSOR);
	BIND_ENUM_CONSTANT(FLAG_TRIPLANAR_USE_WORLD);
	BIND_ENUM_CONSTANT(FLAG_ALBEDO_TEXTURE_FORCE_SRGB);
	BIND_ENUM_CONSTANT(FLAG_DONT_RECEIVE_SHADOWS);
	BIND_ENUM_CONSTANT(FLAG_DISABLE_AMBIENT_LIGHT);
	BIND_ENUM_CONSTANT(FLAG_ENSURE_CORRECT_NORMALS);
	BIND_ENUM_CONSTANT(FLAG_USE_SHADOW_TO_OPACITY);
	BIND_ENUM_CONSTANT(FLAG_MAX);
	BIND_ENUM_CONSTANT(DIFFUSE_BURLEY);
	BIND_ENUM_CONSTANT(DIFFUSE_LAMBERT);
	BIND_ENUM_CONSTANT(DIFFUSE_LAMBERT_WRAP);
	BIND_ENUM_CONSTANT(DIFFUSE_OREN_NAYAR);
	BIND_ENUM_CONSTANT(DIFFUSE_TOON);
	BIND_ENUM_CONSTANT(SPECULAR_SCHLICK_GGX);
	BIND_ENUM_CONSTANT(SPECULAR_BLINN);
	BIND_ENUM_CONSTANT(SPECULAR_PHONG);
	BIND_ENUM_CONSTANT(SPECULAR_TOON);
	BIND_ENUM_CONSTANT(SPECULAR_DISABLED);
	// BILLBOARD_FIXED_Y is the choice labelled "Y-Billboard". BILLBOARD_PARTICLES is the one
	// validate_property_info() checks before it shows the particles_anim_ settings.
	BIND_ENUM_CONSTANT(BILLBOARD_DISABLED);
	BIND_ENUM_CONSTANT(BILLBOARD_ENABLED);
	BIND_ENUM_CONSTANT(BILLBOARD_FIXED_Y);
	BIND_ENUM_CONSTANT(BILLBOARD_PARTICLES);
	// Shared by the channel properties of metallic, roughness, ambient occlusion and refraction.
	// Each of those rows repeats the label list "Red,Green,Blue,Alpha,Gray", so a change to this
	// enum has to be carried into four hint texts.
	BIND_ENUM_CONSTANT(TEXTURE_CHANNEL_RED);
	BIND_ENUM_CONSTANT(TEXTURE_CHANNEL_GREEN);
	BIND_ENUM_CONSTANT(TEXTURE_CHANNEL_BLUE);
	BIND_ENUM_CONSTANT(TEXTURE_CHANNEL_ALPHA);
	BIND_ENUM_CONSTANT(TEXTURE_CHANNEL_GRAYSCALE);
	BIND_ENUM_CONSTANT(EMISSION_OP_ADD);
	BIND_ENUM_CONSTANT(EMISSION_OP_MULTIPLY);
	// The mode for set_distance_fade. The first label, "Disabled", stands for this constant, and
	// the three that follow match the constants below in the same order.
	BIND_ENUM_CONSTANT(DISTANCE_FADE_DISABLED);
	BIND_ENUM_CONSTANT(DISTANCE_FADE_PIXEL_ALPHA);
	BIND_ENUM_CONSTANT(DISTANCE_FADE_PIXEL_DITHER);
	BIND_ENUM_CONSTANT(DISTANCE_FADE_OBJECT_DITHER);
}
