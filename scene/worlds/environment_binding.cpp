// What scripts, scene files and editors see of `Environment`.
#include "core/object/property_table.h"
#include "scene/worlds/environment.h"

// Registers an environment's render settings with the class database from one constant table,
// whose rows give a type, a property name, setter and getter names, usage flags and an editor
// hint. _bind_methods first registers the C++ accessors under string names, then hands over this
// table, whose rows refer to those names, and last registers the enum constants. Later,
// validate_property_info takes one property at a time and replaces its usage flags according to
// the object's current background mode, its feature switches and the renderer. Name prefixes tie
// the two sides together: they form the editor groups here and choose what gets hidden there.
static constexpr PropertyRow PROPERTIES[] = {
	property_group("Background", "background_"),
	{ Variant::INT, "background_mode", "set_background", "get_background", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
			"Clear Color,Custom Color,Sky,Color+Sky,Canvas,Keep,Camera Feed" },
	{ Variant::OBJECT, "background_sky", "set_sky", "get_sky", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RESOURCE_TYPE, "Sky" },
	{ Variant::REAL, "background_sky_custom_fov", "set_sky_custom_fov", "get_sky_custom_fov", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,180,0.1" },
	{ Variant::BASIS, "background_sky_orientation", "set_sky_orientation", "get_sky_orientation" },
	{ Variant::VECTOR3, "background_sky_rotation", "set_sky_rotation", "get_sky_rotation", 0 },
	{ Variant::VECTOR3, "background_sky_rotation_degrees", "set_sky_rotation_degrees", "get_sky_rotation_degrees", PROPERTY_USAGE_EDITOR },
	{ Variant::COLOR, "background_color", "set_bg_color", "get_bg_color" },
	{ Variant::REAL, "background_energy", "set_bg_energy", "get_bg_energy", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,16,0.01" },
	{ Variant::INT, "background_canvas_max_layer", "set_canvas_max_layer", "get_canvas_max_layer", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "-1000,1000,1" },
	{ Variant::INT, "background_camera_feed_id", "set_camera_feed_id", "get_camera_feed_id", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"1,10,1" },
	property_group("Ambient Light", "ambient_light_"),
	{ Variant::COLOR, "ambient_light_color", "set_ambient_light_color", "get_ambient_light_color" },
	{ Variant::REAL, "ambient_light_energy", "set_ambient_light_energy", "get_ambient_light_energy", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0,16,0.01" },
	{ Variant::REAL, "ambient_light_sky_contribution", "set_ambient_light_sky_contribution", "get_ambient_light_sky_contribution",
			PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0,1,0.01" },
	property_group("Fog", "fog_"),
	{ Variant::BOOL, "fog_enabled", "set_fog_enabled", "is_fog_enabled" },
	{ Variant::COLOR, "fog_color", "set_fog_color", "get_fog_color" },
	{ Variant::COLOR, "fog_sun_color", "set_fog_sun_color", "get_fog_sun_color" },
	{ Variant::REAL, "fog_sun_amount", "set_fog_sun_amount", "get_fog_sun_amount", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,1,0.01" },
	{ Variant::BOOL, "fog_depth_enabled", "set_fog_depth_enabled", "is_fog_depth_enabled" },
	{ Variant::REAL, "fog_depth_begin", "set_fog_depth_begin", "get_fog_depth_begin", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,4000,0.1" },
	{ Variant::REAL, "fog_depth_end", "set_fog_depth_end", "get_fog_depth_end", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0,4000,0.1,or_greater" },
	{ Variant::REAL, "fog_depth_curve", "set_fog_depth_curve", "get_fog_depth_curve", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_EXP_EASING },
	{ Variant::BOOL, "fog_transmit_enabled", "set_fog_transmit_enabled", "is_fog_transmit_enabled" },
	{ Variant::REAL, "fog_transmit_curve", "set_fog_transmit_curve", "get_fog_transmit_curve", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_EXP_EASING },
	{ Variant::BOOL, "fog_height_enabled", "set_fog_height_enabled", "is_fog_height_enabled" },
	{ Variant::REAL, "fog_height_min", "set_fog_height_min", "get_fog_height_min", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"-4000,4000,0.1,or_lesser,or_greater" },
	{ Variant::REAL, "fog_height_max", "set_fog_height_max", "get_fog_height_max", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"-4000,4000,0.1,or_lesser,or_greater" },
	{ Variant::REAL, "fog_height_curve", "set_fog_height_curve", "get_fog_height_curve", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_EXP_EASING },
	property_group("DOF Far Blur", "dof_blur_far_"),
	{ Variant::BOOL, "dof_blur_far_enabled", "set_dof_blur_far_enabled", "is_dof_blur_far_enabled" },
	{ Variant::REAL, "dof_blur_far_distance", "set_dof_blur_far_distance", "get_dof_blur_far_distance", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_EXP_RANGE, "0.01,8192,0.01" },
	{ Variant::REAL, "dof_blur_far_transition", "set_dof_blur_far_transition", "get_dof_blur_far_transition", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_EXP_RANGE, "0.01,8192,0.01" },
	{ Variant::REAL, "dof_blur_far_amount", "set_dof_blur_far_amount", "get_dof_blur_far_amount", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0,1,0.01" },
	{ Variant::INT, "dof_blur_far_quality", "set_dof_blur_far_quality", "get_dof_blur_far_quality", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_ENUM, "Low,Medium,High" },
	property_group("DOF Near Blur", "dof_blur_near_"),
	{ Variant::BOOL, "dof_blur_near_enabled", "set_dof_blur_near_enabled", "is_dof_blur_near_enabled" },
	{ Variant::REAL, "dof_blur_near_distance", "set_dof_blur_near_distance", "get_dof_blur_near_distance", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_EXP_RANGE, "0.01,8192,0.01" },
	{ Variant::REAL, "dof_blur_near_transition", "set_dof_blur_near_transition", "get_dof_blur_near_transition", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_EXP_RANGE, "0.01,8192,0.01" },
	{ Variant::REAL, "dof_blur_near_amount", "set_dof_blur_near_amount", "get_dof_blur_near_amount", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0,1,0.01" },
	{ Variant::INT, "dof_blur_near_quality", "set_dof_blur_near_quality", "get_dof_blur_near_quality", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_ENUM, "Low,Medium,High" },
	property_group("SS Reflections", "ss_reflections_"),
	{ Variant::BOOL, "ss_reflections_enabled", "set_ssr_enabled", "is_ssr_enabled", PROPERTY_USAGE_MARKED },
	{ Variant::INT, "ss_reflections_max_steps", "set_ssr_max_steps", "get_ssr_max_steps", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"1,512,1" },
	{ Variant::REAL, "ss_reflections_fade_in", "set_ssr_fade_in", "get_ssr_fade_in", PROPERTY_USAGE_MARKED, PROPERTY_HINT_EXP_EASING },
	{ Variant::REAL, "ss_reflections_fade_out", "set_ssr_fade_out", "get_ssr_fade_out", PROPERTY_USAGE_MARKED, PROPERTY_HINT_EXP_EASING },
	{ Variant::REAL, "ss_reflections_depth_tolerance", "set_ssr_depth_tolerance", "get_ssr_depth_tolerance", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.1,128,0.1" },
	{ Variant::BOOL, "ss_reflections_roughness", "set_ssr_rough", "is_ssr_rough", PROPERTY_USAGE_MARKED },
	property_group("Screen Space Ambient Occlusion", "ssao_"),
	{ Variant::BOOL, "ssao_enabled", "set_ssao_enabled", "is_ssao_enabled" },
	{ Variant::REAL, "ssao_radius", "set_ssao_radius", "get_ssao_radius", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0.1,128,0.1" },
	{ Variant::REAL, "ssao_intensity", "set_ssao_intensity", "get_ssao_intensity", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0.0,128,0.1" },
	{ Variant::REAL, "ssao_radius2", "set_ssao_radius2", "get_ssao_radius2", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0.0,128,0.1" },
	{ Variant::REAL, "ssao_intensity2", "set_ssao_intensity2", "get_ssao_intensity2", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
			"0.0,128,0.1" },
	{ Variant::REAL, "ssao_bias", "set_ssao_bias", "get_ssao_bias", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "0.001,8,0.001" },
	{ Variant::REAL, "ssao_light_affect", "set_ssao_direct_light_affect", "get_ssao_direct_light_affect", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0.00,1,0.01" },
	{ Variant::REAL, "ssao_ao_channel_affect", "set_ssao_ao_channel_affect", "get_ssao_ao_channel_affect", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0.00,1,0.01" },
	{ Variant::COLOR, "ssao_color", "set_ssao_color", "get_ssao_color", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_COLOR_NO_ALPHA },
	{ Variant::INT, "ssao_quality", "set_ssao_quality", "get_ssao_quality", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM, "Low,Medium,High" },
	{ Variant::INT, "ssao_blur", "set_ssao_blur", "get_ssao_blur", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM, "Disabled,1x1,2x2,3x3" },
	{ Variant::REAL, "ssao_edge_sharpness", "set_ssao_edge_sharpness", "get_ssao_edge_sharpness", PROPERTY_USAGE_DEFAULT,
			PROPERTY_HINT_RANGE, "0,32,0.01" },
	property_group("Glow", "glow_"),
	{ Variant::BOOL, "glow_enabled", "set_glow_enabled", "is_glow_enabled", PROPERTY_USAGE_MARKED },
	{ Variant::BOOL, "glow_levels/1", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 0 },
	{ Variant::BOOL, "glow_levels/2", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 1 },
	{ Variant::BOOL, "glow_levels/3", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 2 },
	{ Variant::BOOL, "glow_levels/4", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 3 },
	{ Variant::BOOL, "glow_levels/5", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 4 },
	{ Variant::BOOL, "glow_levels/6", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 5 },
	{ Variant::BOOL, "glow_levels/7", "set_glow_level", "is_glow_level_enabled", PROPERTY_USAGE_MARKED, PROPERTY_HINT_NONE, "", 6 },
	{ Variant::REAL, "glow_intensity", "set_glow_intensity", "get_glow_intensity", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"0.0,8.0,0.01" },
	{ Variant::REAL, "glow_strength", "set_glow_strength", "get_glow_strength", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"0.0,2.0,0.01" },
	{ Variant::REAL, "glow_bloom", "set_glow_bloom", "get_glow_bloom", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0.0,1.0,0.01" },
	{ Variant::INT, "glow_blend_mode", "set_glow_blend_mode", "get_glow_blend_mode", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Additive,Screen,Softlight,Replace" },
	{ Variant::REAL, "glow_hdr_threshold", "set_glow_hdr_bleed_threshold", "get_glow_hdr_bleed_threshold", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.0,4.0,0.01" },
	{ Variant::REAL, "glow_hdr_luminance_cap", "set_glow_hdr_luminance_cap", "get_glow_hdr_luminance_cap", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.0,256.0,0.01" },
	{ Variant::REAL, "glow_hdr_scale", "set_glow_hdr_bleed_scale", "get_glow_hdr_bleed_scale", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"0.0,4.0,0.01" },
	{ Variant::BOOL, "glow_bicubic_upscale", "set_glow_bicubic_upscale", "is_glow_bicubic_upscale_enabled", PROPERTY_USAGE_MARKED },
	property_group("Color Correction", "adjustment_"),
	{ Variant::BOOL, "adjustment_enabled", "set_adjustment_enable", "is_adjustment_enabled", PROPERTY_USAGE_MARKED },
	{ Variant::REAL, "adjustment_brightness", "set_adjustment_brightness", "get_adjustment_brightness", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.01,8,0.01" },
	{ Variant::REAL, "adjustment_contrast", "set_adjustment_contrast", "get_adjustment_contrast", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.01,8,0.01" },
	{ Variant::REAL, "adjustment_saturation", "set_adjustment_saturation", "get_adjustment_saturation", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.01,8,0.01" },
	{ Variant::OBJECT, "adjustment_color_correction", "set_adjustment_color_correction", "get_adjustment_color_correction",
			PROPERTY_USAGE_MARKED, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
	property_group("Tonemap", "tonemap_"),
	{ Variant::INT, "tonemap_mode", "set_tonemapper", "get_tonemapper", PROPERTY_USAGE_MARKED, PROPERTY_HINT_ENUM,
			"Linear,Reinhard,Filmic,Aces" },
	{ Variant::REAL, "tonemap_exposure", "set_tonemap_exposure", "get_tonemap_exposure", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE,
			"0,16,0.01" },
	{ Variant::REAL, "tonemap_white", "set_tonemap_white", "get_tonemap_white", PROPERTY_USAGE_MARKED, PROPERTY_HINT_RANGE, "0,16,0.01" },
	property_group("Auto Exposure", "auto_exposure_"),
	{ Variant::BOOL, "auto_exposure_enabled", "set_tonemap_auto_exposure", "get_tonemap_auto_exposure", PROPERTY_USAGE_MARKED },
	{ Variant::REAL, "auto_exposure_scale", "set_tonemap_auto_exposure_grey", "get_tonemap_auto_exposure_grey", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.01,64,0.01" },
	{ Variant::REAL, "auto_exposure_min_luma", "set_tonemap_auto_exposure_min", "get_tonemap_auto_exposure_min", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0,16,0.01" },
	{ Variant::REAL, "auto_exposure_max_luma", "set_tonemap_auto_exposure_max", "get_tonemap_auto_exposure_max", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0,16,0.01" },
	{ Variant::REAL, "auto_exposure_speed", "set_tonemap_auto_exposure_speed", "get_tonemap_auto_exposure_speed", PROPERTY_USAGE_MARKED,
			PROPERTY_HINT_RANGE, "0.01,64,0.01" },
};

// Properties that change nothing as things are: kept and hidden.
void Environment::validate_property_info(PropertyInfo &r_property) const {
	// NOEDITOR leaves a property out of the inspector but keeps it in saved scenes, so a value
	// tuned earlier survives while its feature is switched off and is there again when the feature
	// comes back.
	static constexpr uint32_t HIDDEN = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// Decisions below are made on the property's name alone, so renaming a row in PROPERTIES can
	// silently take it out of these rules. Names that match none of them, such as background_mode
	// and background_energy, keep the usage given in the table.
	const String &name = r_property.name;
	// BG_COLOR_SKY counts for both this flag and has_color, since that mode uses a sky and a
	// colour together. In that mode neither the sky properties nor background_color are hidden.
	const bool has_sky = background_mode == BG_SKY || background_mode == BG_COLOR_SKY;
	const bool has_color = background_mode == BG_COLOR || background_mode == BG_COLOR_SKY;
	// With BG_COLOR, has_sky is false and has_color is true: background_sky, its custom_fov,
	// orientation and rotation forms, ambient_light_sky_contribution and
	// background_canvas_max_layer are hidden, while background_color stays. The sky test is a
	// prefix test, so a new background_sky... property follows it without further work. The
	// ambient property is compared by its full name because the other ambient_light_ settings do
	// not depend on a sky.
	if ((!has_sky && (name.begins_with("background_sky") || name == "ambient_light_sky_contribution")) ||
			(!has_color && name == "background_color") || (background_mode != BG_CANVAS && name == "background_canvas_max_layer")) {
		// This is an assignment and not an added flag because PROPERTY_USAGE_DEFAULT already
		// contains the editor bit, and or-ing more bits in would leave the property visible.
		// Whatever usage the table gave is lost for this PropertyInfo; the table itself is
		// constant and stays as it was.
		r_property.usage = HIDDEN;
	}
	// Handled apart from the other background rules because the camera feed id gets plain
	// NOEDITOR, without the ENGINE_INTERNAL flag that HIDDEN carries.
	if (background_mode != BG_CAMERA_FEED && name == "background_camera_feed_id") {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	}

	// Pairs each switchable feature with its current state. The array is built anew on each call
	// because the flags belong to this object and may have changed since the last one. Ambient
	// light and tonemap are left out as they have no "enabled" property of their own. A feature
	// added here needs a property named exactly prefix plus "enabled", or nothing would be left in
	// the inspector to turn it on.
	const struct {
		// Must equal the name prefix used by the feature's rows in PROPERTIES, with the trailing
		// underscore. None of these prefixes is the start of another, so a property belongs to at
		// most one group; dof_blur_far_ and dof_blur_near_ are switched independently.
		const char *prefix;
		// Copy of the switch at the time of the call. A PropertyInfo validated before the switch
		// changes keeps its old usage until the property is validated again.
		bool enabled;
	} groups[] = {
		{ "fog_", fog_enabled },
		{ "auto_exposure_", auto_exposure_enabled },
		{ "ss_reflections_", ss_reflections_enabled },
		{ "ssao_", ssao_enabled },
		{ "dof_blur_far_", dof_blur_far_enabled },
		{ "dof_blur_near_", dof_blur_near_enabled },
		{ "glow_", glow_enabled },
		{ "adjustment_", adjustment_enabled },
	};
	// Runs after the background rules and can only hide more: no branch here gives a property its
	// visibility back.
	for (const auto &group : groups) {
		// With fog off, "fog_color" starts with "fog_" and differs from "fog_enabled", so it is
		// hidden, while "fog_enabled" itself stays so that the user can turn fog on again.
		// "fog_depth_enabled" is hidden too, because the comparison is with the full name and not
		// with its ending. The inner switches do not hide anything themselves: with fog on and
		// fog_depth_enabled off, fog_depth_begin is still shown. The prefix is wrapped in String
		// because two C strings cannot be joined with +.
		if (!group.enabled && name.begins_with(group.prefix) && name != String(group.prefix) + "enabled") {
			r_property.usage = HIDDEN;
		}
	}
	// The server pointer is tested before use, so without a visual server the renderer rule is
	// skipped and properties keep the result of the rules above.
	const VisualServer *server = VisualServer::get_singleton();
	if (server && server->is_low_feature_renderer()) {
		// Unlike the loop above, this one makes no exception for the switches: on a low-feature
		// renderer "ssao_enabled" disappears along with "ssao_radius", whether or not the feature
		// is on. It is also the one place where tonemap_ properties are hidden. Fog, glow,
		// depth-of-field blur and adjustment are not listed and still follow their own switches.
		for (const char *prefix : { "auto_exposure_", "tonemap_", "ss_reflections_", "ssao_" }) {
			if (name.begins_with(prefix)) {
				// A name already hidden by its group simply receives the same value again, so the
				// order of the two loops does not change the outcome.
				r_property.usage = HIDDEN;
			}
		}
	}
}

// Order matters here: methods first, then the properties that name them, then enum constants. In a
// bind_method call the first string is the name scripts use and the rest are argument names, in
// the order of the C++ parameters. The compiler checks the member pointers but not the strings, so
// a misspelt name shows up only at run time. Renaming one breaks scripts that call it and the
// PROPERTIES row that refers to it.
void Environment::_bind_methods() {
	// The background_mode row lists its choices as text, and the editor numbers such labels from 0
	// in the order written: picking "Sky", the third label, passes 2 to this setter. The labels
	// therefore have to stay in the numeric order of the BG_ constants; inserting one in the
	// middle would shift the later choices.
	ClassDB::bind_method({ "set_background", "mode" }, &Environment::set_background);
	ClassDB::bind_method({ "set_sky", "sky" }, &Environment::set_sky);
	// The row offers 0 to 180 in steps of 0.1. Range hints of this kind shape the inspector's
	// slider and do not limit a script that calls the setter directly, so any limit that must hold
	// for scripts belongs in the setter.
	ClassDB::bind_method({ "set_sky_custom_fov", "scale" }, &Environment::set_sky_custom_fov);
	// Sky rotation is offered in three forms: a basis here, Euler angles in radians, and Euler
	// angles in degrees. In the table only the basis has default usage, which makes it the form
	// meant for scene files.
	ClassDB::bind_method({ "set_sky_orientation", "orientation" }, &Environment::set_sky_orientation);
	// Its row has usage 0, so by the table it is neither stored nor shown and serves scripts. The
	// degrees form next to it is marked for the editor only, where degrees are easier to type than
	// radians or a basis.
	ClassDB::bind_method({ "set_sky_rotation", "euler_radians" }, &Environment::set_sky_rotation);
	ClassDB::bind_method({ "set_sky_rotation_degrees", "euler_degrees" }, &Environment::set_sky_rotation_degrees);
	ClassDB::bind_method({ "set_bg_color", "color" }, &Environment::set_bg_color);
	ClassDB::bind_method({ "set_bg_energy", "energy" }, &Environment::set_bg_energy);
	// The row limits the inspector to whole layers from -1000 to 1000, and validate_property_info
	// shows it only while the background mode is BG_CANVAS.
	ClassDB::bind_method({ "set_canvas_max_layer", "layer" }, &Environment::set_canvas_max_layer);
	ClassDB::bind_method({ "set_ambient_light_color", "color" }, &Environment::set_ambient_light_color);
	ClassDB::bind_method({ "set_ambient_light_energy", "energy" }, &Environment::set_ambient_light_energy);
	// Although grouped with ambient light, this property follows the background mode: it is shown
	// for BG_SKY and BG_COLOR_SKY and hidden otherwise.
	ClassDB::bind_method({ "set_ambient_light_sky_contribution", "energy" }, &Environment::set_ambient_light_sky_contribution);
	// The inspector offers ids 1 to 10 and shows the property only in BG_CAMERA_FEED mode.
	ClassDB::bind_method({ "set_camera_feed_id", "camera_feed_id" }, &Environment::set_camera_feed_id);
	ClassDB::bind_method({ "get_background" }, &Environment::get_background);
	ClassDB::bind_method({ "get_sky" }, &Environment::get_sky);
	ClassDB::bind_method({ "get_sky_custom_fov" }, &Environment::get_sky_custom_fov);
	ClassDB::bind_method({ "get_sky_orientation" }, &Environment::get_sky_orientation);
	ClassDB::bind_method({ "get_sky_rotation" }, &Environment::get_sky_rotation);
	ClassDB::bind_method({ "get_sky_rotation_degrees" }, &Environment::get_sky_rotation_degrees);
	ClassDB::bind_method({ "get_bg_color" }, &Environment::get_bg_color);
	ClassDB::bind_method({ "get_bg_energy" }, &Environment::get_bg_energy);
	ClassDB::bind_method({ "get_canvas_max_layer" }, &Environment::get_canvas_max_layer);
	ClassDB::bind_method({ "get_ambient_light_color" }, &Environment::get_ambient_light_color);
	ClassDB::bind_method({ "get_ambient_light_energy" }, &Environment::get_ambient_light_energy);
	ClassDB::bind_method({ "get_ambient_light_sky_contribution" }, &Environment::get_ambient_light_sky_contribution);
	ClassDB::bind_method({ "get_camera_feed_id" }, &Environment::get_camera_feed_id);
	// Master switch for the fog_ group. Depth, transmit and height fog have switches of their own
	// further down, and those are themselves hidden while this one is off.
	ClassDB::bind_method({ "set_fog_enabled", "enabled" }, &Environment::set_fog_enabled);
	ClassDB::bind_method({ "is_fog_enabled" }, &Environment::is_fog_enabled);
	ClassDB::bind_method({ "set_fog_color", "color" }, &Environment::set_fog_color);
	ClassDB::bind_method({ "get_fog_color" }, &Environment::get_fog_color);
	ClassDB::bind_method({ "set_fog_sun_color", "color" }, &Environment::set_fog_sun_color);
	ClassDB::bind_method({ "get_fog_sun_color" }, &Environment::get_fog_sun_color);
	ClassDB::bind_method({ "set_fog_sun_amount", "amount" }, &Environment::set_fog_sun_amount);
	ClassDB::bind_method({ "get_fog_sun_amount" }, &Environment::get_fog_sun_amount);
	ClassDB::bind_method({ "set_fog_depth_enabled", "enabled" }, &Environment::set_fog_depth_enabled);
	ClassDB::bind_method({ "is_fog_depth_enabled" }, &Environment::is_fog_depth_enabled);
	ClassDB::bind_method({ "set_fog_depth_begin", "distance" }, &Environment::set_fog_depth_begin);
	ClassDB::bind_method({ "get_fog_depth_begin" }, &Environment::get_fog_depth_begin);
	// The hint ends in or_greater, so 4000 is where the slider stops but a larger end distance can
	// still be typed in. The matching begin distance has no such suffix and stops at 4000 in the
	// inspector.
	ClassDB::bind_method({ "set_fog_depth_end", "distance" }, &Environment::set_fog_depth_end);
	ClassDB::bind_method({ "get_fog_depth_end" }, &Environment::get_fog_depth_end);
	// The row uses the EXP_EASING hint, so the inspector draws the number as an easing curve and
	// not as a plain slider. The transmit and height curves and the reflection fades are presented
	// the same way.
	ClassDB::bind_method({ "set_fog_depth_curve", "curve" }, &Environment::set_fog_depth_curve);
	ClassDB::bind_method({ "get_fog_depth_curve" }, &Environment::get_fog_depth_curve);
	ClassDB::bind_method({ "set_fog_transmit_enabled", "enabled" }, &Environment::set_fog_transmit_enabled);
	ClassDB::bind_method({ "is_fog_transmit_enabled" }, &Environment::is_fog_transmit_enabled);
	ClassDB::bind_method({ "set_fog_transmit_curve", "curve" }, &Environment::set_fog_transmit_curve);
	ClassDB::bind_method({ "get_fog_transmit_curve" }, &Environment::get_fog_transmit_curve);
	ClassDB::bind_method({ "set_fog_height_enabled", "enabled" }, &Environment::set_fog_height_enabled);
	ClassDB::bind_method({ "is_fog_height_enabled" }, &Environment::is_fog_height_enabled);
	// Heights may be negative, and both height rows carry or_lesser and or_greater, so the -4000
	// to 4000 span guides the slider without capping typed values at either end.
	ClassDB::bind_method({ "set_fog_height_min", "height" }, &Environment::set_fog_height_min);
	ClassDB::bind_method({ "get_fog_height_min" }, &Environment::get_fog_height_min);
	ClassDB::bind_method({ "set_fog_height_max", "height" }, &Environment::set_fog_height_max);
	ClassDB::bind_method({ "get_fog_height_max" }, &Environment::get_fog_height_max);
	ClassDB::bind_method({ "set_fog_height_curve", "curve" }, &Environment::set_fog_height_curve);
	ClassDB::bind_method({ "get_fog_height_curve" }, &Environment::get_fog_height_curve);
	// Published as the property tonemap_mode, whose name differs from the accessors' names. The
	// row's four labels have to stay in the numeric order of the TONE_MAPPER_ constants bound at
	// the end.
	ClassDB::bind_method({ "set_tonemapper", "mode" }, &Environment::set_tonemapper);
	ClassDB::bind_method({ "get_tonemapper" }, &Environment::get_tonemapper);
	ClassDB::bind_method({ "set_tonemap_exposure", "exposure" }, &Environment::set_tonemap_exposure);
	ClassDB::bind_method({ "get_tonemap_exposure" }, &Environment::get_tonemap_exposure);
	ClassDB::bind_method({ "set_tonemap_white", "white" }, &Environment::set_tonemap_white);
	ClassDB::bind_method({ "get_tonemap_white" }, &Environment::get_tonemap_white);
	// The auto-exposure accessors carry "tonemap" in their names but their properties start with
	// auto_exposure_, which puts them in a group of their own with its own switch. The names do
	// not line up one to one: this setter serves auto_exposure_enabled, the grey one serves
	// auto_exposure_scale, and the min and max ones serve the min_luma and max_luma properties.
	ClassDB::bind_method({ "set_tonemap_auto_exposure", "auto_exposure" }, &Environment::set_tonemap_auto_exposure);
	ClassDB::bind_method({ "get_tonemap_auto_exposure" }, &Environment::get_tonemap_auto_exposure);
	ClassDB::bind_method({ "set_tonemap_auto_exposure_max", "exposure_max" }, &Environment::set_tonemap_auto_exposure_max);
	ClassDB::bind_method({ "get_tonemap_auto_exposure_max" }, &Environment::get_tonemap_auto_exposure_max);
	ClassDB::bind_method({ "set_tonemap_auto_exposure_min", "exposure_min" }, &Environment::set_tonemap_auto_exposure_min);
	ClassDB::bind_method({ "get_tonemap_auto_exposure_min" }, &Environment::get_tonemap_auto_exposure_min);
	ClassDB::bind_method({ "set_tonemap_auto_exposure_speed", "exposure_speed" }, &Environment::set_tonemap_auto_exposure_speed);
	ClassDB::bind_method({ "get_tonemap_auto_exposure_speed" }, &Environment::get_tonemap_auto_exposure_speed);
	ClassDB::bind_method({ "set_tonemap_auto_exposure_grey", "exposure_grey" }, &Environment::set_tonemap_auto_exposure_grey);
	ClassDB::bind_method({ "get_tonemap_auto_exposure_grey" }, &Environment::get_tonemap_auto_exposure_grey);
	// The short form "ssr" exists only in the method names; the properties start with
	// ss_reflections_. The hiding rules look at property names, so "ss_reflections_" is the prefix
	// they use.
	ClassDB::bind_method({ "set_ssr_enabled", "enabled" }, &Environment::set_ssr_enabled);
	ClassDB::bind_method({ "is_ssr_enabled" }, &Environment::is_ssr_enabled);
	ClassDB::bind_method({ "set_ssr_max_steps", "max_steps" }, &Environment::set_ssr_max_steps);
	ClassDB::bind_method({ "get_ssr_max_steps" }, &Environment::get_ssr_max_steps);
	ClassDB::bind_method({ "set_ssr_fade_in", "fade_in" }, &Environment::set_ssr_fade_in);
	ClassDB::bind_method({ "get_ssr_fade_in" }, &Environment::get_ssr_fade_in);
	ClassDB::bind_method({ "set_ssr_fade_out", "fade_out" }, &Environment::set_ssr_fade_out);
	ClassDB::bind_method({ "get_ssr_fade_out" }, &Environment::get_ssr_fade_out);
	ClassDB::bind_method({ "set_ssr_depth_tolerance", "depth_tolerance" }, &Environment::set_ssr_depth_tolerance);
	ClassDB::bind_method({ "get_ssr_depth_tolerance" }, &Environment::get_ssr_depth_tolerance);
	ClassDB::bind_method({ "set_ssr_rough", "rough" }, &Environment::set_ssr_rough);
	ClassDB::bind_method({ "is_ssr_rough" }, &Environment::is_ssr_rough);
	ClassDB::bind_method({ "set_ssao_enabled", "enabled" }, &Environment::set_ssao_enabled);
	ClassDB::bind_method({ "is_ssao_enabled" }, &Environment::is_ssao_enabled);
	ClassDB::bind_method({ "set_ssao_radius", "radius" }, &Environment::set_ssao_radius);
	ClassDB::bind_method({ "get_ssao_radius" }, &Environment::get_ssao_radius);
	ClassDB::bind_method({ "set_ssao_intensity", "intensity" }, &Environment::set_ssao_intensity);
	ClassDB::bind_method({ "get_ssao_intensity" }, &Environment::get_ssao_intensity);
	ClassDB::bind_method({ "set_ssao_radius2", "radius" }, &Environment::set_ssao_radius2);
	ClassDB::bind_method({ "get_ssao_radius2" }, &Environment::get_ssao_radius2);
	ClassDB::bind_method({ "set_ssao_intensity2", "intensity" }, &Environment::set_ssao_intensity2);
	ClassDB::bind_method({ "get_ssao_intensity2" }, &Environment::get_ssao_intensity2);
	ClassDB::bind_method({ "set_ssao_bias", "bias" }, &Environment::set_ssao_bias);
	ClassDB::bind_method({ "get_ssao_bias" }, &Environment::get_ssao_bias);
	// Backs the property ssao_light_affect, which drops the word "direct". Searching for the
	// property name alone will not find this accessor.
	ClassDB::bind_method({ "set_ssao_direct_light_affect", "amount" }, &Environment::set_ssao_direct_light_affect);
	ClassDB::bind_method({ "get_ssao_direct_light_affect" }, &Environment::get_ssao_direct_light_affect);
	ClassDB::bind_method({ "set_ssao_ao_channel_affect", "amount" }, &Environment::set_ssao_ao_channel_affect);
	ClassDB::bind_method({ "get_ssao_ao_channel_affect" }, &Environment::get_ssao_ao_channel_affect);
	ClassDB::bind_method({ "set_ssao_color", "color" }, &Environment::set_ssao_color);
	ClassDB::bind_method({ "get_ssao_color" }, &Environment::get_ssao_color);
	// Takes a mode and not a size: the row's labels are Disabled, 1x1, 2x2 and 3x3, so choosing
	// "2x2" passes 2 because it is the third label counting from 0.
	ClassDB::bind_method({ "set_ssao_blur", "mode" }, &Environment::set_ssao_blur);
	ClassDB::bind_method({ "get_ssao_blur" }, &Environment::get_ssao_blur);
	ClassDB::bind_method({ "set_ssao_quality", "quality" }, &Environment::set_ssao_quality);
	ClassDB::bind_method({ "get_ssao_quality" }, &Environment::get_ssao_quality);
	ClassDB::bind_method({ "set_ssao_edge_sharpness", "edge_sharpness" }, &Environment::set_ssao_edge_sharpness);
	ClassDB::bind_method({ "get_ssao_edge_sharpness" }, &Environment::get_ssao_edge_sharpness);
	ClassDB::bind_method({ "set_dof_blur_far_enabled", "enabled" }, &Environment::set_dof_blur_far_enabled);
	ClassDB::bind_method({ "is_dof_blur_far_enabled" }, &Environment::is_dof_blur_far_enabled);
	// Distance and transition, far and near alike, use an exponential range from 0.01 to 8192. A
	// linear slider over that span would leave almost no room for settings close to the camera.
	ClassDB::bind_method({ "set_dof_blur_far_distance", "intensity" }, &Environment::set_dof_blur_far_distance);
	ClassDB::bind_method({ "get_dof_blur_far_distance" }, &Environment::get_dof_blur_far_distance);
	ClassDB::bind_method({ "set_dof_blur_far_transition", "intensity" }, &Environment::set_dof_blur_far_transition);
	ClassDB::bind_method({ "get_dof_blur_far_transition" }, &Environment::get_dof_blur_far_transition);
	ClassDB::bind_method({ "set_dof_blur_far_amount", "intensity" }, &Environment::set_dof_blur_far_amount);
	ClassDB::bind_method({ "get_dof_blur_far_amount" }, &Environment::get_dof_blur_far_amount);
	ClassDB::bind_method({ "set_dof_blur_far_quality", "intensity" }, &Environment::set_dof_blur_far_quality);
	ClassDB::bind_method({ "get_dof_blur_far_quality" }, &Environment::get_dof_blur_far_quality);
	ClassDB::bind_method({ "set_dof_blur_near_enabled", "enabled" }, &Environment::set_dof_blur_near_enabled);
	ClassDB::bind_method({ "is_dof_blur_near_enabled" }, &Environment::is_dof_blur_near_enabled);
	ClassDB::bind_method({ "set_dof_blur_near_distance", "intensity" }, &Environment::set_dof_blur_near_distance);
	ClassDB::bind_method({ "get_dof_blur_near_distance" }, &Environment::get_dof_blur_near_distance);
	ClassDB::bind_method({ "set_dof_blur_near_transition", "intensity" }, &Environment::set_dof_blur_near_transition);
	ClassDB::bind_method({ "get_dof_blur_near_transition" }, &Environment::get_dof_blur_near_transition);
	ClassDB::bind_method({ "set_dof_blur_near_amount", "intensity" }, &Environment::set_dof_blur_near_amount);
	ClassDB::bind_method({ "get_dof_blur_near_amount" }, &Environment::get_dof_blur_near_amount);
	ClassDB::bind_method({ "set_dof_blur_near_quality", "level" }, &Environment::set_dof_blur_near_quality);
	ClassDB::bind_method({ "get_dof_blur_near_quality" }, &Environment::get_dof_blur_near_quality);
	ClassDB::bind_method({ "set_glow_enabled", "enabled" }, &Environment::set_glow_enabled);
	ClassDB::bind_method({ "is_glow_enabled" }, &Environment::is_glow_enabled);
	// The only setter here with two arguments, since one method serves the seven glow_levels
	// properties. Each row ends in a fixed index that is passed ahead of the value: setting
	// "glow_levels/3" to true calls set_glow_level(2, true), and reading it calls
	// is_glow_level_enabled(2). Property names count from 1 and indices from 0, so both must move
	// together when a level is added.
	ClassDB::bind_method({ "set_glow_level", "idx", "enabled" }, &Environment::set_glow_level);
	ClassDB::bind_method({ "is_glow_level_enabled", "idx" }, &Environment::is_glow_level_enabled);
	ClassDB::bind_method({ "set_glow_intensity", "intensity" }, &Environment::set_glow_intensity);
	ClassDB::bind_method({ "get_glow_intensity" }, &Environment::get_glow_intensity);
	ClassDB::bind_method({ "set_glow_strength", "strength" }, &Environment::set_glow_strength);
	ClassDB::bind_method({ "get_glow_strength" }, &Environment::get_glow_strength);
	ClassDB::bind_method({ "set_glow_bloom", "amount" }, &Environment::set_glow_bloom);
	ClassDB::bind_method({ "get_glow_bloom" }, &Environment::get_glow_bloom);
	ClassDB::bind_method({ "set_glow_blend_mode", "mode" }, &Environment::set_glow_blend_mode);
	ClassDB::bind_method({ "get_glow_blend_mode" }, &Environment::get_glow_blend_mode);
	// The property is glow_hdr_threshold, without "bleed"; glow_hdr_scale is likewise served by
	// the bleed_scale accessors.
	ClassDB::bind_method({ "set_glow_hdr_bleed_threshold", "threshold" }, &Environment::set_glow_hdr_bleed_threshold);
	ClassDB::bind_method({ "get_glow_hdr_bleed_threshold" }, &Environment::get_glow_hdr_bleed_threshold);
	ClassDB::bind_method({ "set_glow_hdr_luminance_cap", "amount" }, &Environment::set_glow_hdr_luminance_cap);
	ClassDB::bind_method({ "get_glow_hdr_luminance_cap" }, &Environment::get_glow_hdr_luminance_cap);
	ClassDB::bind_method({ "set_glow_hdr_bleed_scale", "scale" }, &Environment::set_glow_hdr_bleed_scale);
	ClassDB::bind_method({ "get_glow_hdr_bleed_scale" }, &Environment::get_glow_hdr_bleed_scale);
	ClassDB::bind_method({ "set_glow_bicubic_upscale", "enabled" }, &Environment::set_glow_bicubic_upscale);
	ClassDB::bind_method({ "is_glow_bicubic_upscale_enabled" }, &Environment::is_glow_bicubic_upscale_enabled);
	// The setter is spelt "enable" while its getter and the property say "enabled". The row
	// repeats this exact spelling, so changing it here means changing it there as well.
	ClassDB::bind_method({ "set_adjustment_enable", "enabled" }, &Environment::set_adjustment_enable);
	ClassDB::bind_method({ "is_adjustment_enabled" }, &Environment::is_adjustment_enabled);
	ClassDB::bind_method({ "set_adjustment_brightness", "brightness" }, &Environment::set_adjustment_brightness);
	ClassDB::bind_method({ "get_adjustment_brightness" }, &Environment::get_adjustment_brightness);
	ClassDB::bind_method({ "set_adjustment_contrast", "contrast" }, &Environment::set_adjustment_contrast);
	ClassDB::bind_method({ "get_adjustment_contrast" }, &Environment::get_adjustment_contrast);
	ClassDB::bind_method({ "set_adjustment_saturation", "saturation" }, &Environment::set_adjustment_saturation);
	ClassDB::bind_method({ "get_adjustment_saturation" }, &Environment::get_adjustment_saturation);
	// Takes an object where the other adjustment setters take plain values. The row's resource
	// hint makes the inspector offer only Texture resources for it.
	ClassDB::bind_method({ "set_adjustment_color_correction", "color_correction" }, &Environment::set_adjustment_color_correction);
	ClassDB::bind_method({ "get_adjustment_color_correction" }, &Environment::get_adjustment_color_correction);

	// Comes after the bind_method calls because the rows name their setters and getters by string,
	// and those names should exist by the time the table is read. A new setting therefore needs
	// its two methods bound above as well as a row in PROPERTIES.
	bind_properties(get_class_static(), PROPERTIES);

	// Each constant is registered with its own C++ value, so the order of these lines has no
	// effect on the numbers. BG_KEEP comes first here although "Keep" is the sixth label of
	// background_mode.
	BIND_ENUM_CONSTANT(BG_KEEP);
	BIND_ENUM_CONSTANT(BG_CLEAR_COLOR);
	BIND_ENUM_CONSTANT(BG_COLOR);
	BIND_ENUM_CONSTANT(BG_SKY);
	BIND_ENUM_CONSTANT(BG_COLOR_SKY);
	BIND_ENUM_CONSTANT(BG_CANVAS);
	BIND_ENUM_CONSTANT(BG_CAMERA_FEED);
	// Has no label in the background_mode hint, so scripts can read it but the inspector does not
	// offer it as a mode.
	BIND_ENUM_CONSTANT(BG_MAX);
	BIND_ENUM_CONSTANT(GLOW_BLEND_MODE_ADDITIVE);
	BIND_ENUM_CONSTANT(GLOW_BLEND_MODE_SCREEN);
	BIND_ENUM_CONSTANT(GLOW_BLEND_MODE_SOFTLIGHT);
	BIND_ENUM_CONSTANT(GLOW_BLEND_MODE_REPLACE);
	BIND_ENUM_CONSTANT(TONE_MAPPER_LINEAR);
	BIND_ENUM_CONSTANT(TONE_MAPPER_REINHARDT);
	BIND_ENUM_CONSTANT(TONE_MAPPER_FILMIC);
	BIND_ENUM_CONSTANT(TONE_MAPPER_ACES);
	// One set of quality constants serves both the far and the near blur, whose rows carry the
	// same "Low,Medium,High" labels. A new level has to be added to both hints.
	BIND_ENUM_CONSTANT(DOF_BLUR_QUALITY_LOW);
	BIND_ENUM_CONSTANT(DOF_BLUR_QUALITY_MEDIUM);
	BIND_ENUM_CONSTANT(DOF_BLUR_QUALITY_HIGH);
	BIND_ENUM_CONSTANT(SSAO_BLUR_DISABLED);
	BIND_ENUM_CONSTANT(SSAO_BLUR_1x1);
	BIND_ENUM_CONSTANT(SSAO_BLUR_2x2);
	BIND_ENUM_CONSTANT(SSAO_BLUR_3x3);
	// Separate from the blur quality constants even though the labels read the same, so ambient
	// occlusion levels can change without touching depth of field.
	BIND_ENUM_CONSTANT(SSAO_QUALITY_LOW);
	BIND_ENUM_CONSTANT(SSAO_QUALITY_MEDIUM);
	BIND_ENUM_CONSTANT(SSAO_QUALITY_HIGH);
}
