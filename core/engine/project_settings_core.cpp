// The settings that the core itself reads, with their defaults, and hints for some that others define later.
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/compression.h"

void ProjectSettings::_define_core_settings() {
	struct Hint {
		Variant::Type type = Variant::NIL;
		PropertyHint hint = PROPERTY_HINT_NONE;
		const char *hint_string = "";
	};
	const auto define = [this](const char *p_name, const Variant &p_default, const Hint &p_hint = Hint(), int p_hiddeness = 0) {
		global_def_hidden(p_name, p_hiddeness, p_default);
		if (p_hint.type != Variant::NIL) {
			custom_infos[p_name] = PropertyInfo(p_hint.type, p_name, p_hint.hint, p_hint.hint_string);
		}
	};

	PoolStringArray searched_extensions;
	searched_extensions.push_back("qs");
	if (Engine::get_singleton() && Engine::get_singleton()->has_singleton("QuenraSharp")) {
		searched_extensions.push_back("cs");
	}
	searched_extensions.push_back("shader");

	define("application/config/name", "");
	define("application/config/description", "", { Variant::STRING, PROPERTY_HINT_MULTILINE_TEXT });
	define("application/run/main_scene", "", { Variant::STRING, PROPERTY_HINT_FILE, "*.scene,*.resource" });
	define("application/run/disable_stdout", false, {}, 3);
	define("application/run/disable_stderr", false, {}, 3);
	define("application/config/use_custom_user_dir", false, {}, 2);
	define("application/config/custom_user_dir_name", "", {}, 2);
	define("application/config/project_settings_override", "", {}, 2);
	define("audio/default_bus_layout", "res://default_bus_layout.resource", { Variant::STRING, PROPERTY_HINT_FILE, "*.resource" });
	define("editor/search_in_file_extensions", searched_extensions, { Variant::POOL_STRING_ARRAY }, 2);
	define("editor/script_templates_search_path", "res://script_templates", { Variant::STRING, PROPERTY_HINT_DIR }, 2);

	_define_input_actions();

	define("display/window/stereo/hmd_resolution", 0, { Variant::INT, PROPERTY_HINT_ENUM, "full_hd,high_definition,standard_definition" });
	define("debug/settings/profiler/max_functions", 16384, { Variant::INT, PROPERTY_HINT_RANGE, "128,65535,1" });
	define("compression/formats/zstd/long_distance_matching", Compression::zstd_long_distance_matching, { Variant::BOOL });
	define("compression/formats/zstd/compression_level", Compression::zstd_level, { Variant::INT, PROPERTY_HINT_RANGE, "1,22,1" });
	define("compression/formats/zstd/window_log_size", Compression::zstd_window_log_size, { Variant::INT, PROPERTY_HINT_RANGE, "10,30,1" });
	define("compression/formats/zlib/compression_level", Compression::zlib_level, { Variant::INT, PROPERTY_HINT_RANGE, "-1,9,1" });
	define("compression/formats/gzip/compression_level", Compression::gzip_level, { Variant::INT, PROPERTY_HINT_RANGE, "-1,9,1" });
	define("android/modules", "");

	static constexpr const char *ORIENTATIONS =
			"landscape,portrait,reverse_landscape,reverse_portrait,sensor_landscape,sensor_portrait,sensor";
	static constexpr const char *THREAD_MODELS = "Single-Unsafe,Single-Safe,Multi-Threaded";
	static constexpr struct {
		const char *name;
		Variant::Type type;
		const char *values;
	} HINTS[] = {
		{ "display/window/handheld/orientation", Variant::STRING, ORIENTATIONS },
		{ "rendering/threads/thread_model", Variant::INT, THREAD_MODELS },
		{ "physics/2d/thread_model", Variant::INT, THREAD_MODELS },
		{ "rendering/quality/intended_usage/framebuffer_allocation", Variant::INT, "2D,2D Without Sampling,3D,3D Without Effects" },
	};
	for (const auto &hint : HINTS) {
		custom_infos[hint.name] = PropertyInfo(hint.type, hint.name, PROPERTY_HINT_ENUM, hint.values);
	}
}
