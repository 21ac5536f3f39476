// The two forms of the settings file: text for people, binary for delivered projects.
#include "core/engine/project_settings.h"
#include "core/engine/version.h"
#include "core/files/file_access.h"
#include "core/formats/marshalls.h"
#include "core/formats/variant_parser.h"

static constexpr uint32_t BINARY_MAGIC = 0x47464345; // "ECFG"

// Gives a value the spelling that the settings file uses. Comparing two such texts tells whether a
// file would show a difference, which is how `save_custom` and `upgrade_settings` use it.
static String _get_text(const Variant &p_value) {
	String text;
	VariantWriter::write_to_string(p_value, text);
	return text;
}

// Both loaders hand their settings to this method. While `kept_settings` is set, a name that was
// already present is skipped, so added content can add settings but not change them. With
// "display/width" present, "display/width.mobile" is skipped too, because the part before its
// first dot is "display/width".
void ProjectSettings::_take_setting(const String &p_name, const Variant &p_value, bool p_is_override) {
	// A name with feature tags may answer for the one without, and custom features choose among such names.
	if (kept_settings && (kept_settings->has(p_name.get_slice(".", 0)) || kept_settings->has(p_name) || p_name == "_custom_features")) {
		return;
	}
	set_setting(p_name, p_value);
	MutexLock lock(mutex);
	// An override changes the value but not `project_text`, which goes on holding what the
	// project's own file said. Saving an override.cfg compares against that text.
	if (Map<StringName, VariantContainer>::Element *E = p_is_override ? nullptr : settings.find(p_name)) {
		E->get().project_text = _get_text(p_value);
	}
}

// Reads one tag or assignment per round. `section` lives outside the loop, so a tag holds for the
// keys below it: "[display]" followed by "width=800" sets "display/width". A parse error ends the
// reading, but settings read before it stay applied. A file that can't be opened for whatever
// reason gives ERR_FILE_NOT_FOUND, which callers treat as an absent file.
Error ProjectSettings::_load_settings_text(const String &p_path, bool p_is_override) {
	FileAccessRef f = FileAccess::open(p_path, FileAccess::READ);
	if (!f) {
		return ERR_FILE_NOT_FOUND;
	}

	VariantParser::StreamFile stream;
	stream.origin = VariantParser::FROM_PROJECT;
	stream.file = f.ptr();
	int config_version = 0;
	int lines = 1;
	String error_text;
	// The last tag that was read.
	VariantParser::Tag section;
	while (true) {
		String assign;
		Variant value;
		const Error err = VariantParser::parse_tag_assign_eof(&stream, lines, error_text, section, assign, value, nullptr, true);
		if (err == ERR_FILE_EOF) {
			break;
		}
		if (err != OK) {
			PRINT_ERROR("Error parsing " + p_path + " at line " + itos(lines) + ": " + error_text + " File might be corrupted.");
			return err;
		}
		// A line with just a tag yields neither key nor value, and the inner check keeps it from
		// becoming a setting.
		if (!section.name.empty()) {
			// A key may be empty.
			if (!assign.empty() || value.get_type() != Variant::NIL) {
				_take_setting(section.name + "/" + assign, value, p_is_override);
			}
		} else if (assign.empty()) {
			continue;
		} else if (assign == "config_version") {
			// `_save_settings_text` writes this line ahead of the settings, so a file in a newer
			// format is refused before its settings are applied. A file without the line counts as
			// version 0.
			config_version = value;
			FAIL_IF_V(config_version > CONFIG_VERSION, ERR_FILE_CANT_OPEN,
					vformat("Can't open project at '%s', its `config_version` (%d) is from a more recent and incompatible version of the "
							"engine. Expected config version: %d.",
							p_path, config_version, CONFIG_VERSION));
		} else if (assign != "hvk_version") {
			_take_setting(assign, value, p_is_override);
		}
	}
	f->close();
	// Runs once the whole file is read and goes over all settings, not just those that came from
	// this file.
	upgrade_settings(config_version);

	const String project_file = project_dir.plus_file("project.quenra");
	// The time noted is that of the project's own file, even when the file just read was an
	// override.
	if (FileAccess::exists(project_file)) {
		project_file_time = FileAccess::get_modified_time(project_file);
	}
	return OK;
}

// Turns an array under "input/" into a dictionary with "deadzone" and "events". Only arrays are
// touched, so a second run over converted actions changes nothing.
void ProjectSettings::upgrade_settings(int p_from_version) {
	if (p_from_version > 3) {
		return;
	}
	// Input actions used to be bare lists of events.
	for (auto &[name, container] : settings) {
		if (String(name).begins_with("input/") && container.value.get_type() == Variant::ARRAY) {
			Dictionary action;
			action["deadzone"] = Variant(0.5f);
			action["events"] = container.value;
			// Must be worked out before the value is replaced. If the value still is the one from
			// the project's file, its recorded text has to follow into the new form, or the next
			// save of an override.cfg would take the upgrade for a change. If an override has
			// replaced the value, the recorded text stays.
			const bool is_projects = container.project_text == _get_text(container.value);
			container.value = action;
			if (is_projects) {
				container.project_text = _get_text(action);
			}
		}
	}
}

// Expects the magic number, a count and then that many pairs of key and encoded value, each behind
// its length. The error from opening is passed on, so the caller can tell a missing file from an
// unreadable one. When the file ends too early, settings read before that point stay applied.
Error ProjectSettings::_load_settings_binary(const String &p_path) {
	Error err;
	FileAccessRef f = FileAccess::open(p_path, FileAccess::READ, &err);
	if (!f) {
		return err;
	}
	FAIL_IF_V(f->get_32() != BINARY_MAGIC, ERR_FILE_CORRUPT, "Corrupted header in binary project.binary (not ECFG).");

	// Reads a block whose length stands in front of it.
	const uint64_t length = f->get_len();
	Vector<uint8_t> block;
	const auto read_block = [&]() {
		const uint32_t size = f->get_32();
		// The order of the checks matters: the length is compared with what is left of the file
		// before memory is taken for it. In a file of 100 bytes, at position 40, a length of 70 is
		// refused because only 60 remain. MIN keeps the unsigned subtraction from wrapping around,
		// and the limit of INT32_MAX makes the casts to int exact.
		return !f->eof_reached() && size <= length - MIN(f->get_position(), length) && size <= INT32_MAX && block.resize(int(size)) == OK &&
				f->get_buffer(block.ptrw(), int(size)) == int(size);
	};

	const uint32_t count = f->get_32();
	for (uint32_t i = 0; i < count; ++i) {
		// After a failed block the start of the next one is unknown, so the whole load ends.
		FAIL_IF_V(!read_block(), ERR_FILE_CORRUPT, "'" + p_path + "' ends too early.");
		const String key = block.empty() ? String() : String::utf8(reinterpret_cast<const char *>(block.ptr()), block.size());
		FAIL_IF_V(!read_block(), ERR_FILE_CORRUPT, "'" + p_path + "' ends too early.");
		Variant value;
		err = decode_variant(value, block.ptr(), block.size(), nullptr, true);
		// A value that can't be decoded costs just this one setting. Both of its blocks have been
		// read, so the file already stands at the next key.
		CONTINUE_IF(err != OK, "Error decoding property: " + key + ".");
		// What is read later doesn't rename the program, whose saved files lie under its name.
		const bool is_name = key == "application/config/name";
		if (!is_name || String(get_setting(key)).empty()) {
			_take_setting(key, value, false);
			is_name_delivered |= is_name;
		}
	}
	return OK;
}

// The binary form wins where both exist. If it can't be loaded the text form is tried, and a
// missing binary file is passed over without a message. The error returned is that of the text
// file, so a damaged binary file without a text file beside it ends in ERR_FILE_NOT_FOUND.
Error ProjectSettings::_load_settings_text_or_binary(const String &p_text_path, const String &p_bin_path) {
	Error err = _load_settings_binary(p_bin_path);
	if (err == OK) {
		return OK;
	}
	if (err != ERR_FILE_NOT_FOUND) {
		PRINT_ERROR("Couldn't load file '" + p_bin_path + "', error code " + itos(err) + ".");
	}
	// Not an override: the values read here also become the `project_text` of their settings.
	err = _load_settings_text(p_text_path, false);
	if (err != OK && err != ERR_FILE_NOT_FOUND) {
		PRINT_ERROR("Couldn't load file '" + p_text_path + "', error code " + itos(err) + ".");
	}
	return err;
}

// A custom value goes before the current one. A name that isn't in `p_custom` must be in
// `settings`; `save_custom` lists names from these two maps and no others.
Variant ProjectSettings::_get_saved_value(const String &p_name, const CustomMap &p_custom) const {
	const CustomMap::Element *E = p_custom.find(p_name);
	// Its own: what answers for it here, under a name with feature tags, has a line of its own.
	return E ? E->get() : settings[p_name].value;
}

// Undoes the split made in `save_custom`: section "display" and key "window/size" give
// "display/window/size" again.
static String _get_full_name(const String &p_section, const String &p_key) { return p_section.empty() ? p_key : p_section + "/" + p_key; }

// Writes to a file that replaces the old one at the end, so a value that can't be written leaves
// the previous settings file in place.
Error ProjectSettings::_save_settings_text(
		const String &p_file, const SectionMap &p_props, const CustomMap &p_custom, const String &p_custom_features) {
	Error err;
	FileAccessRef file = FileAccess::open_to_replace(p_file, &err);
	FAIL_IF_V(err != OK, err, "Couldn't save project.quenra - " + p_file + ".");

	file->store_line("; Engine configuration file.");
	file->store_line("; It's best edited using the editor UI and not directly,");
	file->store_line("; since the parameters that go here are not all obvious.");
	file->store_line(";");
	file->store_line("; Format:");
	file->store_line(";   [section] ; section goes between []");
	file->store_line(";   param=value ; assign values to parameters");
	file->store_line("");
	// These lines must stand before the first section. Below a "[display]" tag the loader would
	// read this one as the setting "display/config_version".
	file->store_line("config_version=" + itos(CONFIG_VERSION));
	file->store_line("hvk_version=\"" PRODUCT_VERSION "\"");
	if (!p_custom_features.empty()) {
		file->store_line("custom_features=\"" + p_custom_features + "\"");
	}
	file->store_line("");

	bool is_first = true;
	for (const auto &[section, keys] : p_props) {
		if (!is_first) {
			file->store_line("");
		}
		is_first = false;
		// Settings without a section get no tag line. They are read back under the right name only
		// if no section stands above them.
		if (!section.empty()) {
			file->store_line("[" + VariantWriter::get_section_text(section) + "]");
			file->store_line("");
		}
		for (const String &key : keys) {
			String value;
			err = VariantWriter::write_to_string(_get_saved_value(_get_full_name(section, key), p_custom), value);
			if (err != OK) {
				file->abandon();
				FAIL_NOW_V(ERR_INVALID_DATA, "Error when trying to write project setting: " + _get_full_name(section, key) + ".");
			}
			file->store_line(key.property_name_encode() + "=" + value);
		}
	}
	file->close();
	// Asked for after closing, because the old file is replaced only then and that step can fail
	// too.
	return file->get_error();
}

// A key and its value, each behind its length.
static Error _store_binary_setting(FileAccess *p_file, const String &p_key, const Variant &p_value) {
	Vector<uint8_t> bytes;
	const Error err = encode_variant(p_value, bytes, true);
	FAIL_IF_V(err != OK, ERR_INVALID_DATA, "Error when trying to encode Variant.");
	// Writes the length and then the text, the same shape that `read_block` expects for keys and
	// values alike.
	p_file->store_pascal_string(p_key);
	p_file->store_32(bytes.size());
	p_file->store_buffer(bytes.ptr(), bytes.size());
	return OK;
}

// Writes what `_load_settings_binary` reads, in the same order. Sections exist here only as the
// first part of each full name.
Error ProjectSettings::_save_settings_binary(
		const String &p_file, const SectionMap &p_props, const CustomMap &p_custom, const String &p_custom_features) {
	Error err;
	FileAccessRef file = FileAccess::open_to_replace(p_file, &err);
	FAIL_IF_V(err != OK, err, "Couldn't save project.binary at " + p_file + ".");

	// The count stands in front of the settings, so it has to be known before the first one is
	// written. Custom features and two sections with 3 and 4 keys make 8. With too high a count
	// the loader would report that the file ends too early, and with too low a count it would
	// leave out the last settings.
	uint32_t count = p_custom_features.empty() ? 0 : 1;
	for (const auto &[section, keys] : p_props) {
		count += keys.size();
	}
	file->store_32(BINARY_MAGIC);
	file->store_32(count);

	// Stored first, so that the loader has the features before it meets names with feature tags.
	if (!p_custom_features.empty()) {
		err = _store_binary_setting(file.ptr(), "_custom_features", p_custom_features);
	}
	for (const auto &[section, keys] : p_props) {
		for (const String &key : keys) {
			// After a failure the loops run on without writing, which keeps the first error for
			// the check below.
			if (err == OK) {
				const String name = _get_full_name(section, key);
				err = _store_binary_setting(file.ptr(), name, _get_saved_value(name, p_custom));
			}
		}
	}
	if (err != OK) {
		file->abandon();
		return err;
	}
	file->close();
	return file->get_error();
}

// Gathers the names to write in a sorted set, splits them into sections and lets the ending of the
// path choose the format. Without `p_merge_with_current` just the custom values are written.
Error ProjectSettings::save_custom(
		const String &p_path, const CustomMap &p_custom, const Vector<String> &p_custom_features, bool p_merge_with_current) {
	FAIL_IF_V(p_path == "", ERR_INVALID_PARAMETER, "Project settings save path cannot be empty.");

	const bool is_override = p_path.ends_with("override.cfg");
	// Decides what is worth writing. An override.cfg needs what differs from the project's file,
	// other files what differs from the initial value. With an initial value of 1024 and 1280 in
	// the project's file, a current value of 1280 goes into project.quenra but not into
	// override.cfg, and a current value of 1024 the other way round. A setting that the project's
	// file doesn't mention is compared with its initial value in both cases.
	const auto is_changed = [is_override](const VariantContainer &p_container) {
		return is_override && !p_container.project_text.empty() ? p_container.project_text != _get_text(p_container.value)
																: p_container.value != p_container.initial_value;
	};
	Set<_VCSort> sorted;
	if (p_merge_with_current) {
		for (const auto &[name, container] : settings) {
			// Custom names are left to the loop below, so none is listed twice.
			if (!p_custom.has(name) && is_changed(container)) {
				sorted.insert({ name, container.value.get_type(), container.order, PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_STORAGE });
			}
		}
	}
	for (const auto &[name, value] : p_custom) {
		const Map<StringName, VariantContainer>::Element *known = settings.find(name);
		// Custom values are written even if they equal the initial value. A name that `settings`
		// doesn't know has no order of its own and gets a very high one.
		sorted.insert({ name, value.get_type(), known ? known->get().order : 0xFFFFFFF, PROPERTY_USAGE_STORAGE });
	}

	SectionMap sections;
	for (const _VCSort &entry : sorted) {
		// Only the first separator counts: "display/window/size" becomes key "window/size" in
		// section "display".
		const int separator = entry.name.find("/");
		// A name that begins with the separator is in no section.
		const bool has_section = separator > 0;
		sections[has_section ? entry.name.left(separator) : String()].push_back(has_section ? entry.name.right(separator + 1) : entry.name);
	}

	// The text stands between quotes in the file.
	String custom_features_text;
	for (const String &feature : p_custom_features) {
		// The features " demo " and `a"b` end up as "demo,ab".
		const String tag = feature.strip_edges().replace("\"", "").replace("\\", "").replace("\n", "").replace("\r", "");
		custom_features_text += custom_features_text.empty() ? tag : "," + tag;
	}

	if (p_path.ends_with(".quenra") || is_override) {
		return _save_settings_text(p_path, sections, p_custom, custom_features_text);
	}
	if (p_path.ends_with(".binary")) {
		return _save_settings_binary(p_path, sections, p_custom, custom_features_text);
	}
	FAIL_NOW_V(ERR_FILE_UNRECOGNIZED, "Unknown config file format: " + p_path + ".");
}

Error ProjectSettings::save() {
	const String path = project_dir.plus_file("project.quenra");
	const Error err = save_custom(path);
	if (err == OK) {
		// Without this the project's own save would look like a change made from outside to code
		// that compares the times.
		project_file_time = FileAccess::get_modified_time(path);
	}
	// Sent whether or not the save succeeded.
	emit_signal("_projects_name_updated");
	return err;
}
