// Finds the project that is to run.
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/files/compression.h"
#include "core/files/dir_access.h"
#include "core/files/dir_access_project.h"
#include "core/files/file_access_pack.h"
#include "core/network/file_access_network.h"

// Takes off one slash at most: "C:\game\" becomes "C:/game".
static String _trim_slash(const String &p_dir) {
	const String dir = p_dir.replace("\\", "/");
	return dir.ends_with("/") ? dir.left(dir.length() - 1) : dir;
}

bool ProjectSettings::load_resource_pack(const String &p_pack, bool p_replace_files, int p_offset) {
	if (!PackedData::get_singleton() || PackedData::get_singleton()->add_pack(p_pack, p_replace_files, p_offset) != OK) {
		return false;
	}
	if (project_dir.empty()) {
		DirAccess::make_default<DirAccessPack>(DirAccess::ACCESS_RESOURCES);
	} else {
		DirAccess::make_default<DirAccessProject>(DirAccess::ACCESS_RESOURCES);
	}
	from_pack = true;
	return true;
}

// The override is read second so that its values replace those of the project. Its result is
// ignored, and it isn't read at all if the project's settings failed to load.
Error ProjectSettings::_load_from_resources(const String &p_override_file) {
	const Error err = _load_settings_text_or_binary("res://project.quenra", "res://project.binary");
	if (err == OK) {
		// Most projects have none.
		_load_settings_text(p_override_file);
	}
	return err;
}

// Tries a directory and, with `p_upwards`, its parents, going on after a damaged settings file as
// well as a missing one. If nothing loads, `project_dir` becomes the directory where the search
// began, and the error is that of the last one tried.
Error ProjectSettings::_search_directory(const String &p_path, bool p_upwards) {
	DirAccessRef dir = DirAccess::create(DirAccess::ACCESS_FILESYSTEM);
	FAIL_IF_V(!dir, ERR_CANT_CREATE, "Cannot create DirAccess for path '" + p_path + "'.");
	dir->change_dir(p_path);
	const String start = dir->get_current_dir();

	for (String current = start;; current = dir->get_current_dir()) {
		const Error err = _load_settings_text_or_binary(current.plus_file("project.quenra"), current.plus_file("project.binary"));
		if (err == OK) {
			_load_settings_text(current.plus_file("override.cfg"));
			project_dir = _trim_slash(current);
			return OK;
		}
		dir->change_dir("..");
		// At the root ".." leads nowhere new, which ends the climb: from /a/b it visits /a/b, /a
		// and /.
		if (!p_upwards || dir->get_current_dir() == current) {
			project_dir = start.replace("\\", "/");
			return err;
		}
	}
}

// Tries the possible sources in a fixed order, and the first that is present decides. If a pack
// opens but holds no loadable settings, that error is returned and the later places aren't tried.
Error ProjectSettings::_setup(const String &p_path, const String &p_main_pack, bool p_upwards) {
	if (FileAccessNetworkClient::get_singleton()) {
		return _load_from_resources("res://override.cfg");
	}

	if (!p_main_pack.empty()) {
		const bool ok = load_resource_pack(p_main_pack);
		FAIL_IF_V(!ok, ERR_CANT_OPEN, "Cannot open resource pack '" + p_main_pack + "'.");
		// The override is looked for beside the pack, not inside it.
		return _load_from_resources(p_main_pack.get_base_dir().plus_file("override.cfg"));
	}

	const String exec_path = OS::get_singleton()->get_executable_path();
	if (!exec_path.empty()) {
		const String exec_dir = exec_path.get_base_dir();
		const String filename = exec_path.get_file();
		// For "game.exe" this is "game", so "game.pck" is tried before "game.exe.pck" in each
		// place. The chain stops at the first pack that opens.
		const String basename = filename.get_basename();
		// In the executable itself, beside it, or in the working directory.
		if (load_resource_pack(exec_path) || load_resource_pack(exec_dir.plus_file(basename + ".pck")) ||
				load_resource_pack(exec_dir.plus_file(filename + ".pck")) || load_resource_pack(basename + ".pck") ||
				load_resource_pack(filename + ".pck")) {
			return _load_from_resources(exec_dir.plus_file("override.cfg"));
		}
	}

	const String resource_dir = OS::get_singleton()->get_resource_dir();
	if (!resource_dir.empty()) {
		// Set before loading, because `_load_settings_text` builds the path of the project's file
		// from it.
		project_dir = _trim_slash(resource_dir);
		return _load_from_resources("res://override.cfg");
	}

	return _search_directory(p_path, p_upwards);
}

Error ProjectSettings::add_content(const String &p_pack) {
	mutex.lock();
	// A copy, not the live map. With the live map, the override.cfg of the added pack couldn't
	// change settings that the pack itself had just brought.
	const Map<StringName, VariantContainer> present = settings;
	mutex.unlock();
	kept_settings = &present;
	const Error err = _setup("", p_pack, false);
	// The pointer leads to a local variable, so it must be cleared before this method returns.
	kept_settings = nullptr;
	return err;
}

Error ProjectSettings::setup(const String &p_path, const String &p_main_pack, bool p_upwards) {
	const Error err = _setup(p_path, p_main_pack, p_upwards);
	if (err == OK) {
		// This file is read last and so wins over the project and its override.cfg.
		const String custom_settings = global_def("application/config/project_settings_override", "");
		if (!custom_settings.empty()) {
			_load_settings_text(custom_settings);
		}
	}

	// Done even when no project was found. The levels then come from whatever the settings hold at
	// this point.
	Compression::zstd_long_distance_matching = get_setting("compression/formats/zstd/long_distance_matching");
	Compression::zstd_level = get_setting("compression/formats/zstd/compression_level");
	Compression::zstd_window_log_size = get_setting("compression/formats/zstd/window_log_size");
	Compression::zlib_level = get_setting("compression/formats/zlib/compression_level");
	Compression::gzip_level = get_setting("compression/formats/gzip/compression_level");
	return err;
}
