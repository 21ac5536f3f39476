#include "main/device_info.h"

#include "core/files/file_access.h"
#include "core/formats/config_file.h"

void store_device_info(const String &p_path, const String &p_pass_phrase, const Dictionary &p_texts) {
	const Ref<ConfigFile> file(memnew(ConfigFile));
	const bool is_new = !FileAccess::exists(p_path);
	FAIL_IF(!is_new && file->load_encrypted_pass(p_path, p_pass_phrase) != OK, "load config file failed!");
	const bool was_changed = file->get_value("deviceInfo", "Ischanged", false);
	bool is_changed = is_new;
	// Stands first in a new file.
	file->set_value("deviceInfo", "Ischanged", is_changed);
	for (const Variant *key = p_texts.next(); key; key = p_texts.next(key)) {
		const Variant &text = *p_texts.getptr(*key);
		if (!file->has_section_key("1", *key) || file->get_value("1", *key) != text) {
			file->set_value("1", *key, text);
			is_changed = true;
		}
	}
	file->set_value("deviceInfo", "Ischanged", is_changed);
	if (is_changed || was_changed) {
		file->save_encrypted_pass(p_path, p_pass_phrase);
	}
}
