// What a project can set for the renderers, with its defaults. Those who use a setting read it themselves.
#include "core/engine/project_settings.h"
#include "servers/visual/visual_server.h"

#include <variant>

void VisualServer::_define_settings() {
	enum Flags : int {
		// The program must start anew before a change shows.
		RESTART = 1,
		// Defined by `global_def_hidden` instead of `global_def`. The flags are bits and can be
		// joined: `RESTART | HIDDEN` is 3.
		HIDDEN = 2,
	};
	// One row of the table. It holds plain types alone, so that the whole table can be a constant
	// of the compiler; the `Variant` is made later, in the loop.
	struct Setting {
		const char *name;
		// The way a default is written picks its type: `3600` is an int, `0.9` a double, `false` a
		// bool. Writing `1` instead of `1.0` therefore changes the type of the setting's default.
		std::variant<bool, int, double, const char *> value;
		// From here on a row may stop early. `{ name, 2048 }` is a visible setting that needs no
		// restart and has no hint.
		int flags = 0;
		// Read together with the next two, and ignored while `hint` is `PROPERTY_HINT_NONE`. It is
		// separate from the type of the default and may differ from it: the rollover time has the
		// int 3600 but is shown as a `REAL`.
		Variant::Type hint_type = Variant::NIL;
		PropertyHint hint = PROPERTY_HINT_NONE;
		// For a range the lowest value, the highest and the step, as in "1,16,1"; `or_greater`
		// lets the user go beyond the highest. For an enum the names, which count from zero.
		const char *hint_string = "";
	};
	// The settings store the position in this list, not the number of shadows: 1 is "1 Shadow", 2
	// is "4 Shadows", and 4 is "64 Shadows". A name put in between would shift the meaning of the
	// values behind it.
	static constexpr const char *SUBDIVISIONS = "Disabled,1 Shadow,4 Shadows,16 Shadows,64 Shadows,256 Shadows,1024 Shadows";
	// A name with an ending such as `.mobile` is the value for that kind of platform. To the loop
	// below it is a row like the others and takes nothing from the row without the ending:
	// `directional_shadow/size` asks for a restart and has a range,
	// `directional_shadow/size.mobile` has neither. Flags that shall hold for both must be written
	// in both, as with `force_vertex_shading`.
	static constexpr Setting SETTINGS[] = {
		{ "rendering/vram_compression/import_bptc", false, RESTART },
		{ "rendering/vram_compression/import_s3tc", true, RESTART },
		{ "rendering/vram_compression/import_etc", false, RESTART },
		{ "rendering/vram_compression/import_etc2", true, RESTART },
		{ "rendering/vram_compression/import_pvrtc", false, RESTART },
		{ "rendering/limits/time/time_rollover_secs", 3600, HIDDEN, Variant::REAL, PROPERTY_HINT_RANGE, "0,10000,1,or_greater" },
		{ "rendering/quality/directional_shadow/size", 4096, RESTART, Variant::INT, PROPERTY_HINT_RANGE, "256,16384" },
		{ "rendering/quality/directional_shadow/size.mobile", 2048 },
		{ "rendering/quality/shadow_atlas/size", 4096, RESTART, Variant::INT, PROPERTY_HINT_RANGE, "256,16384" },
		{ "rendering/quality/shadow_atlas/size.mobile", 2048 },
		{ "rendering/quality/shadow_atlas/cubemap_size", 512, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "64,16384" },
		{ "rendering/quality/shadow_atlas/quadrant_0_subdiv", 1, HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, SUBDIVISIONS },
		{ "rendering/quality/shadow_atlas/quadrant_1_subdiv", 2, HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, SUBDIVISIONS },
		{ "rendering/quality/shadow_atlas/quadrant_2_subdiv", 3, HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, SUBDIVISIONS },
		{ "rendering/quality/shadow_atlas/quadrant_3_subdiv", 4, HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, SUBDIVISIONS },
		{ "rendering/quality/shadows/filter_mode", 3, 0, Variant::INT, PROPERTY_HINT_ENUM, "Disabled,PCF5,PCF13,MSM(Normal),MSM(High)" },
		{ "rendering/quality/shadows/filter_mode.mobile", 2 },
		{ "rendering/quality/shadows/msm_light_bleed", 0.9, 0, Variant::REAL, PROPERTY_HINT_RANGE, "0,1.0,0.0001" },
		{ "rendering/quality/shadows/msm_shadow_depth_bias", 0.0, 0, Variant::REAL, PROPERTY_HINT_RANGE, "0,0.1,0.001" },
		{ "rendering/quality/shadows/msm_shadow_bias", 0.003, 0, Variant::REAL, PROPERTY_HINT_RANGE, "0,0.1,0.0001" },
		{ "rendering/quality/shadows/msm_shadow_blur_size", 2, 0, Variant::REAL, PROPERTY_HINT_RANGE, "0,10,1" },
		{ "rendering/quality/reflections/texture_array_reflections", true },
		{ "rendering/quality/reflections/texture_array_reflections.mobile", true },
		{ "rendering/quality/reflections/high_quality_ggx", true },
		{ "rendering/quality/reflections/high_quality_ggx.mobile", true },
		{ "rendering/quality/reflections/irradiance_max_size", 128, 0, Variant::INT, PROPERTY_HINT_RANGE, "32,2048" },
		{ "rendering/quality/shading/force_vertex_shading", false, HIDDEN },
		{ "rendering/quality/shading/force_vertex_shading.mobile", false, HIDDEN },
		{ "rendering/quality/shading/force_lambert_over_burley", false, HIDDEN },
		{ "rendering/quality/shading/force_lambert_over_burley.mobile", false, HIDDEN },
		{ "rendering/quality/shading/force_blinn_over_ggx", false, HIDDEN },
		{ "rendering/quality/shading/force_blinn_over_ggx.mobile", false, HIDDEN },
		{ "rendering/quality/depth_prepass/enable", true, HIDDEN },
		{ "rendering/quality/depth_prepass/disable_for_vendors", "PowerVR,Mali,Adreno,Apple", HIDDEN },
		{ "rendering/quality/filters/anisotropic_filter_level", 4, 0, Variant::INT, PROPERTY_HINT_RANGE, "1,16,1" },
		{ "rendering/quality/filters/use_nearest_mipmap_filter", false },
		{ "rendering/quality/skinning/software_skinning_fallback", true, HIDDEN },
		{ "rendering/quality/skinning/force_software_skinning", false, HIDDEN },
		{ "rendering/quality/spatial_partitioning/use_bvh", true, HIDDEN },
		{ "rendering/quality/spatial_partitioning/render_tree_balance", 0.0, HIDDEN, Variant::REAL, PROPERTY_HINT_RANGE, "0.0,1.0,0.01" },
		{ "rendering/2d/options/use_software_skinning", true, RESTART | HIDDEN },
		{ "rendering/2d/options/ninepatch_mode", 1, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, "Fixed,Scaling" },
		{ "rendering/2d/opengl/batching_send_null", 0, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, "Default (On),Off,On" },
		{ "rendering/2d/opengl/batching_stream", 0, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, "Default (Off),Off,On" },
		{ "rendering/2d/opengl/legacy_orphan_buffers", 0, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, "Default (On),Off,On" },
		{ "rendering/2d/opengl/legacy_stream", 0, RESTART | HIDDEN, Variant::INT, PROPERTY_HINT_ENUM, "Default (On),Off,On" },
		{ "rendering/batching/options/use_batching", true, HIDDEN },
		{ "rendering/batching/options/use_batching_in_editor", true, RESTART | HIDDEN },
		{ "rendering/batching/options/single_rect_fallback", false, HIDDEN },
		{ "rendering/batching/parameters/max_join_item_commands", 16, HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "0,65535" },
		{ "rendering/batching/parameters/colored_vertex_format_threshold", 0.25, HIDDEN, Variant::REAL, PROPERTY_HINT_RANGE,
				"0.0,1.0,0.01" },
		{ "rendering/batching/lights/scissor_area_threshold", 1.0, HIDDEN, Variant::REAL, PROPERTY_HINT_RANGE, "0.0,1.0" },
		{ "rendering/batching/lights/max_join_items", 32, HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "0,512" },
		{ "rendering/batching/parameters/batch_buffer_size", 16384, HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "1024,65535,1024" },
		{ "rendering/batching/parameters/item_reordering_lookahead", 4, HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "0,256" },
		{ "rendering/batching/debug/flash_batching", false, HIDDEN },
		{ "rendering/batching/debug/diagnose_frame", false, HIDDEN },
		{ "rendering/gles2/compatibility/disable_half_float", false, HIDDEN },
		{ "rendering/gles2/compatibility/enable_high_float.Android", false, HIDDEN },
		{ "rendering/batching/precision/uv_contract", false, HIDDEN },
		{ "rendering/batching/precision/uv_contract_amount", 100, HIDDEN, Variant::INT, PROPERTY_HINT_RANGE, "0,10000" },
	};
	// A server without a project is a test's.
	ProjectSettings *settings = ProjectSettings::get_singleton();
	if (!settings) {
		return;
	}
	for (const Setting &setting : SETTINGS) {
		// `std::visit` calls the lambda with the type that the row really holds, so a matching
		// constructor of `Variant` is chosen: 4096 becomes an `INT`, 0.9 a `REAL`, and the list of
		// vendors a `STRING`.
		const Variant value = std::visit([](auto p_value) { return Variant(p_value); }, setting.value);
		if (setting.flags & HIDDEN) {
			// `flags & RESTART` is 1 or 0, and tells whether a change needs a restart. `HIDDEN`
			// itself isn't passed on, for the choice of the function says it.
			global_def_hidden(setting.name, 2, value, setting.flags & RESTART);
		} else {
			global_def(setting.name, value, setting.flags & RESTART);
		}
		// Rows without a hint get no property info from here. For the others the name goes in
		// twice, as the key of the setting and as the name within its info.
		if (setting.hint != PROPERTY_HINT_NONE) {
			settings->set_custom_property_info(
					setting.name, PropertyInfo(setting.hint_type, setting.name, setting.hint, setting.hint_string));
		}
	}
}
