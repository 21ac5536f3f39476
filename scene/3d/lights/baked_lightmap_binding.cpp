/*
 * Makes BakedLightmap known to scripts and to the editor. _bind_methods() registers the methods by
 * name, then the properties that refer to these names, and last the enum constants.
 * validate_property_info() adjusts single properties afterwards, hiding those that have no use
 * under the present settings. The link between the two functions is the property name, so a
 * renamed property or a changed prefix has to be followed up in both.
 */
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "scene/3d/lights/baked_lightmap.h"

// Works by name and prefix. In the custom color mode, for example, the color and the energy stay
// visible, while the sky and its rotation, which share the prefix "environment_custom_sky", are
// hidden.
void BakedLightmap::validate_property_info(PropertyInfo &r_property) const {
	const String name = r_property.name;
	const bool has_sky = environment_mode == ENVIRONMENT_MODE_CUSTOM_SKY;
	const bool has_color = environment_mode == ENVIRONMENT_MODE_CUSTOM_COLOR;
	// "capture_enabled" is exempt from its own prefix, as the switch would otherwise vanish once
	// it is off and could not be turned on again in the editor.
	if ((name.begins_with("environment_custom_sky") && !has_sky) || (name == "environment_custom_color" && !has_color) ||
			(name == "environment_custom_energy" && !has_sky && !has_color) ||
			(name.begins_with("capture") && name != "capture_enabled" && !capture_enabled)) {
		// Storage alone hides the property but still saves it, so a value is kept while another
		// mode is chosen.
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
	// bake() makes no atlas with this driver, so the atlas settings would have no effect.
	if (name.begins_with("atlas") && OS::get_singleton()->get_current_video_driver() == OS::VIDEO_DRIVER_GLES2) {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	}
}

void BakedLightmap::_bind_methods() {
	using P = PropertyInfo;
	// Setter and getter are plain strings that the compiler can't check. They have to match names
	// bound with bind_method() below, and those calls come before the first property.
	struct Property {
		PropertyInfo info;
		const char *setter;
		const char *getter;
	};
	const auto bind = [](const std::initializer_list<Property> &p_properties) {
		for (const Property &property : p_properties) {
			BIND_PROPERTY(property.info, property.setter, property.getter);
		}
	};

	ClassDB::bind_method({ "set_light_data", "data" }, &BakedLightmap::set_light_data);
	ClassDB::bind_method({ "get_light_data" }, &BakedLightmap::get_light_data);
	ClassDB::bind_method({ "set_bake_quality", "quality" }, &BakedLightmap::set_bake_quality);
	ClassDB::bind_method({ "get_bake_quality" }, &BakedLightmap::get_bake_quality);
	ClassDB::bind_method({ "set_bounces", "bounces" }, &BakedLightmap::set_bounces);
	ClassDB::bind_method({ "get_bounces" }, &BakedLightmap::get_bounces);
	ClassDB::bind_method({ "set_bias", "bias" }, &BakedLightmap::set_bias);
	ClassDB::bind_method({ "get_bias" }, &BakedLightmap::get_bias);
	ClassDB::bind_method({ "set_environment_mode", "mode" }, &BakedLightmap::set_environment_mode);
	ClassDB::bind_method({ "get_environment_mode" }, &BakedLightmap::get_environment_mode);
	ClassDB::bind_method({ "set_environment_custom_sky", "sky" }, &BakedLightmap::set_environment_custom_sky);
	ClassDB::bind_method({ "get_environment_custom_sky" }, &BakedLightmap::get_environment_custom_sky);
	ClassDB::bind_method(
			{ "set_environment_custom_sky_rotation_degrees", "rotation" }, &BakedLightmap::set_environment_custom_sky_rotation_degrees);
	ClassDB::bind_method({ "get_environment_custom_sky_rotation_degrees" }, &BakedLightmap::get_environment_custom_sky_rotation_degrees);
	ClassDB::bind_method({ "set_environment_custom_color", "color" }, &BakedLightmap::set_environment_custom_color);
	ClassDB::bind_method({ "get_environment_custom_color" }, &BakedLightmap::get_environment_custom_color);
	ClassDB::bind_method({ "set_environment_custom_energy", "energy" }, &BakedLightmap::set_environment_custom_energy);
	ClassDB::bind_method({ "get_environment_custom_energy" }, &BakedLightmap::get_environment_custom_energy);
	ClassDB::bind_method({ "set_environment_min_light", "min_light" }, &BakedLightmap::set_environment_min_light);
	ClassDB::bind_method({ "get_environment_min_light" }, &BakedLightmap::get_environment_min_light);
	ClassDB::bind_method({ "set_use_denoiser", "use_denoiser" }, &BakedLightmap::set_use_denoiser);
	ClassDB::bind_method({ "is_using_denoiser" }, &BakedLightmap::is_using_denoiser);
	ClassDB::bind_method({ "set_use_hdr", "use_denoiser" }, &BakedLightmap::set_use_hdr);
	ClassDB::bind_method({ "is_using_hdr" }, &BakedLightmap::is_using_hdr);
	ClassDB::bind_method({ "set_use_color", "use_denoiser" }, &BakedLightmap::set_use_color);
	ClassDB::bind_method({ "is_using_color" }, &BakedLightmap::is_using_color);
	ClassDB::bind_method({ "set_generate_atlas", "enabled" }, &BakedLightmap::set_generate_atlas);
	ClassDB::bind_method({ "is_generate_atlas_enabled" }, &BakedLightmap::is_generate_atlas_enabled);
	ClassDB::bind_method({ "set_max_atlas_size", "max_atlas_size" }, &BakedLightmap::set_max_atlas_size);
	ClassDB::bind_method({ "get_max_atlas_size" }, &BakedLightmap::get_max_atlas_size);
	ClassDB::bind_method({ "set_capture_quality", "capture_quality" }, &BakedLightmap::set_capture_quality);
	ClassDB::bind_method({ "get_capture_quality" }, &BakedLightmap::get_capture_quality);
	ClassDB::bind_method({ "set_extents", "extents" }, &BakedLightmap::set_extents);
	ClassDB::bind_method({ "get_extents" }, &BakedLightmap::get_extents);
	ClassDB::bind_method({ "set_default_texels_per_unit", "texels" }, &BakedLightmap::set_default_texels_per_unit);
	ClassDB::bind_method({ "get_default_texels_per_unit" }, &BakedLightmap::get_default_texels_per_unit);
	ClassDB::bind_method({ "set_capture_propagation", "propagation" }, &BakedLightmap::set_capture_propagation);
	ClassDB::bind_method({ "get_capture_propagation" }, &BakedLightmap::get_capture_propagation);
	ClassDB::bind_method({ "set_capture_enabled", "enabled" }, &BakedLightmap::set_capture_enabled);
	ClassDB::bind_method({ "get_capture_enabled" }, &BakedLightmap::get_capture_enabled);
	ClassDB::bind_method({ "set_capture_cell_size", "capture_cell_size" }, &BakedLightmap::set_capture_cell_size);
	ClassDB::bind_method({ "get_capture_cell_size" }, &BakedLightmap::get_capture_cell_size);
	ClassDB::bind_method({ "set_image_path", "image_path" }, &BakedLightmap::set_image_path);
	ClassDB::bind_method({ "get_image_path" }, &BakedLightmap::get_image_path);
	// The defaults belong to the two parameters: no node makes bake() start at the parent, and an
	// empty path makes it use the file of the present data or image_path.
	ClassDB::bind_method({ "bake", "from_node", "data_save_path" }, &BakedLightmap::bake, Variant(), "");
	// Binding makes these two reachable by name, as a call or signal connection by name requires.
	ClassDB::bind_method({ "_hvk_any_node_added", "node" }, &BakedLightmap::_hvk_any_node_added);
	ClassDB::bind_method({ "_hvk_any_node_renamed", "node" }, &BakedLightmap::_hvk_any_node_renamed);

	// Stands before the first group and therefore outside of them.
	bind({ { P(Variant::VECTOR3, "extents"), "set_extents", "get_extents" } });
	// With an empty prefix the group takes in whatever follows until the next group starts.
	BIND_GROUP("Tweaks", "");
	// The editor counts the names of an enum hint from 0, so "Ultra" is stored as 3 and the order
	// has to follow the enum. Ranges guide the editor's input; a script's value does not pass
	// through them.
	bind({
			{ P(Variant::INT, "quality", PROPERTY_HINT_ENUM, "Low,Medium,High,Ultra"), "set_bake_quality", "get_bake_quality" },
			{ P(Variant::INT, "bounces", PROPERTY_HINT_RANGE, "0,16,1"), "set_bounces", "get_bounces" },
			{ P(Variant::BOOL, "use_denoiser"), "set_use_denoiser", "is_using_denoiser" },
			{ P(Variant::BOOL, "use_hdr"), "set_use_hdr", "is_using_hdr" },
			{ P(Variant::BOOL, "use_color"), "set_use_color", "is_using_color" },
			{ P(Variant::REAL, "bias", PROPERTY_HINT_RANGE, "0.00001,0.1,0.00001,or_greater"), "set_bias", "get_bias" },
			{ P(Variant::REAL, "default_texels_per_unit", PROPERTY_HINT_RANGE, "0.0,64.0,0.01,or_greater"), "set_default_texels_per_unit",
					"get_default_texels_per_unit" },
	});
	// The prefix decides which properties belong to the group and is cut from the names shown in
	// it. validate_property_info() tests for the same beginning.
	BIND_GROUP("Atlas", "atlas_");
	bind({
			{ P(Variant::BOOL, "atlas_generate"), "set_generate_atlas", "is_generate_atlas_enabled" },
			{ P(Variant::INT, "atlas_max_size", PROPERTY_HINT_RANGE, "2048,8192,1"), "set_max_atlas_size", "get_max_atlas_size" },
	});
	BIND_GROUP("Environment", "environment_");
	// The order of the modes has to follow the enum here, too: "Custom Sky" is stored as 2.
	// Changing it would give saved scenes another mode.
	bind({
			{ P(Variant::INT, "environment_mode", PROPERTY_HINT_ENUM, "Disabled,Scene,Custom Sky,Custom Color"), "set_environment_mode",
					"get_environment_mode" },
			{ P(Variant::OBJECT, "environment_custom_sky", PROPERTY_HINT_RESOURCE_TYPE, "Sky"), "set_environment_custom_sky",
					"get_environment_custom_sky" },
			{ P(Variant::VECTOR3, "environment_custom_sky_rotation_degrees"), "set_environment_custom_sky_rotation_degrees",
					"get_environment_custom_sky_rotation_degrees" },
			{ P(Variant::COLOR, "environment_custom_color", PROPERTY_HINT_COLOR_NO_ALPHA), "set_environment_custom_color",
					"get_environment_custom_color" },
			{ P(Variant::REAL, "environment_custom_energy", PROPERTY_HINT_RANGE, "0,64,0.01"), "set_environment_custom_energy",
					"get_environment_custom_energy" },
			{ P(Variant::COLOR, "environment_min_light", PROPERTY_HINT_COLOR_NO_ALPHA), "set_environment_min_light",
					"get_environment_min_light" },
	});
	BIND_GROUP("Capture", "capture_");
	// _bake_capture() divides by the cell size, and halving it can add a level to the octree.
	// "or_greater" lets the editor accept cells above 2.0, but the lower end of 0.25 holds there.
	bind({
			{ P(Variant::BOOL, "capture_enabled"), "set_capture_enabled", "get_capture_enabled" },
			{ P(Variant::REAL, "capture_cell_size", PROPERTY_HINT_RANGE, "0.25,2.0,0.05,or_greater"), "set_capture_cell_size",
					"get_capture_cell_size" },
			{ P(Variant::INT, "capture_quality", PROPERTY_HINT_ENUM, "Low,Medium,High"), "set_capture_quality", "get_capture_quality" },
			{ P(Variant::REAL, "capture_propagation", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_capture_propagation",
					"get_capture_propagation" },
	});
	BIND_GROUP("Data", "");
	// A usage of 0 keeps "image_path" out of the editor and out of saved scenes, while scripts can
	// still set it by name. bake() falls back to it last and warns. "light_data" has the default
	// usage and is saved with the node.
	bind({
			{ P(Variant::STRING, "image_path", PROPERTY_HINT_DIR, "", 0), "set_image_path", "get_image_path" },
			{ P(Variant::OBJECT, "light_data", PROPERTY_HINT_RESOURCE_TYPE, "BakedLightmapData"), "set_light_data", "get_light_data" },
	});

	BIND_ENUM_CONSTANT(BAKE_QUALITY_LOW);
	BIND_ENUM_CONSTANT(BAKE_QUALITY_MEDIUM);
	BIND_ENUM_CONSTANT(BAKE_QUALITY_HIGH);
	BIND_ENUM_CONSTANT(BAKE_QUALITY_ULTRA);
	// bake() returns one of these values, so scripts can compare its result by name.
	BIND_ENUM_CONSTANT(BAKE_ERROR_OK);
	BIND_ENUM_CONSTANT(BAKE_ERROR_NO_SAVE_PATH);
	// Also the result when the node is freed while the meshes are being gathered.
	BIND_ENUM_CONSTANT(BAKE_ERROR_NO_MESHES);
	// Returned by _replace_data() when the data file could not be saved; the former content is
	// then back in place.
	BIND_ENUM_CONSTANT(BAKE_ERROR_CANT_CREATE_IMAGE);
	BIND_ENUM_CONSTANT(BAKE_ERROR_LIGHTMAP_SIZE);
	BIND_ENUM_CONSTANT(BAKE_ERROR_INVALID_MESH);
	// Covers a hook that asked to stop as well as a node that was freed during the bake.
	BIND_ENUM_CONSTANT(BAKE_ERROR_USER_ABORTED);
	// Stands for a missing lightmapper and for lightmapper results that bake() has no case for.
	BIND_ENUM_CONSTANT(BAKE_ERROR_NO_LIGHTMAPPER);
	// These follow the order of the "environment_mode" hint above.
	BIND_ENUM_CONSTANT(ENVIRONMENT_MODE_DISABLED);
	BIND_ENUM_CONSTANT(ENVIRONMENT_MODE_SCENE);
	BIND_ENUM_CONSTANT(ENVIRONMENT_MODE_CUSTOM_SKY);
	BIND_ENUM_CONSTANT(ENVIRONMENT_MODE_CUSTOM_COLOR);
}
