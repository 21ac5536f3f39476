#include "modules/multi_player/multi_player_cfg.h"

#include "core/algorithms/random_pcg.h"
#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/formats/json.h"

Error MultiPlayerCfg::parse_json() {
	const String folder = OS::get_singleton()->get_multiplay_dir();
	Error err = OK;
	if (!DirAccess::exists(folder)) {
		err = DirAccessRef(DirAccess::create(DirAccess::ACCESS_FILESYSTEM))->make_dir_recursive(folder);
	}
	config_path = folder.plus_file("multi_player_cfg.json");
	if (!FileAccess::exists(config_path)) {
		const FileAccessRef made = FileAccess::open(config_path, FileAccess::WRITE, &err);
		return err;
	}
	const Vector<uint8_t> bytes = FileAccess::get_file_as_array(config_path, &err);
	// Empty is how the first start leaves it.
	if (err != OK || bytes.empty()) {
		return err;
	}
	String text;
	text.parse_utf8(reinterpret_cast<const char *>(bytes.ptr()), bytes.size());
	Variant value;
	String error_text;
	int error_line = 0;
	err = JSON::parse(text, value, error_text, error_line);
	if (err != OK) {
		PRINT_ERROR("failed json failed file @path: " + config_path);
		return err;
	}
	config = value;
	return OK;
}

Error MultiPlayerCfg::save() const {
	if (config_path.empty()) {
		return ERR_FILE_BAD_PATH;
	}
	Error err = OK;
	FileAccessRef file = FileAccess::open_to_replace(config_path, &err);
	if (!file) {
		return err;
	}
	file->store_string(JSON::print(config, "", true));
	file->close();
	return file->get_error();
}

String MultiPlayerCfg::get_value(const String &p_key) const {
	const Variant *value = config.getptr(p_key);
	return value ? String(*value) : String();
}

String MultiPlayerCfg::get_device_id() {
	const String known = get_value("device_id");
	if (!known.empty()) {
		return known;
	}
	String id = OS::get_singleton()->get_unique_id().replace("{", "").replace("}", "") + "-";
	PcgGenerator digits;
	digits.randomize();
	for (int i = 0; i < 10; ++i) {
		id += itos(digits.random(0, 9));
	}
	set_value("device_id", id);
	save();
	return id;
}
