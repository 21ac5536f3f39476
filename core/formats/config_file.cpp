/*
 * Keeps settings as values grouped by section and key, and turns them into text and back.
 * Everything works on the one nested map `values`: the loaders open a file or take a string and
 * hand a stream to _parse, which stores each assignment through set_value, while the savers open a
 * file and hand it to _write_to_file, which walks the map. The encrypted forms differ from the
 * plain ones in how the file is opened. A failed open returns its error and leaves `values`
 * untouched.
 */
#include "core/formats/config_file.h"

#include "core/files/file_access_encrypted.h"
#include "core/object/class_db.h"

// Nil removes the key, and the section too once that is empty: if "x" is the only key of "a",
// setting it to nil makes has_section("a") false. The removal looks the section up with getptr,
// because operator[] would create a missing one just to erase from it.
void ConfigFile::set_value(const String &p_section, const String &p_key, const Variant &p_value) {
	if (p_value.get_type() != Variant::NIL) {
		values[p_section][p_key] = p_value;
		return;
	}
	if (OrderedHashMap<String, Variant> *section = values.getptr(p_section)) {
		section->erase(p_key);
		if (section->empty()) {
			values.erase(p_section);
		}
	}
}

Variant ConfigFile::get_value(const String &p_section, const String &p_key, Variant p_default) const {
	const OrderedHashMap<String, Variant> *section = values.getptr(p_section);
	// A missing section skips the second lookup, so both kinds of absence end up at the default.
	if (const Variant *value = section ? section->getptr(p_key) : nullptr) {
		return *value;
	}
	// A nil default counts as none, so a caller that passes nil on purpose gets the report too,
	// and nil in return.
	FAIL_IF_V(p_default.get_type() == Variant::NIL, Variant(),
			vformat("Couldn't find the given section \"%s\" and key \"%s\", and no default was given.", p_section, p_key));
	return p_default;
}

bool ConfigFile::has_section_key(const String &p_section, const String &p_key) const {
	const OrderedHashMap<String, Variant> *section = values.getptr(p_section);
	return section && section->has(p_key);
}

Vector<String> ConfigFile::get_sections() const {
	Vector<String> sections;
	for (const auto &section : values) {
		sections.push_back(section.key);
	}
	return sections;
}

void ConfigFile::get_section_keys(const String &p_section, List<String> *r_keys) const {
	// For a missing section the list stays as it was; otherwise the keys are appended to what it
	// already holds.
	FAIL_IF(!values.has(p_section), vformat("Cannot get keys from nonexistent section \"%s\".", p_section));
	for (const auto &entry : values[p_section]) {
		r_keys->push_back(entry.key);
	}
}

// A missing section is reported by get_section_keys and gives an empty Vector here.
Vector<String> ConfigFile::_get_section_keys(const String &p_section) const {
	List<String> list;
	get_section_keys(p_section, &list);
	Vector<String> keys;
	for (const String &key : list) {
		keys.push_back(key);
	}
	return keys;
}

void ConfigFile::erase_section(const String &p_section) {
	FAIL_IF(!values.has(p_section), vformat("Cannot erase nonexistent section \"%s\".", p_section));
	values.erase(p_section);
}

void ConfigFile::erase_section_key(const String &p_section, const String &p_key) {
	FAIL_IF(!values.has(p_section), vformat("Cannot erase key \"%s\" from nonexistent section \"%s\".", p_key, p_section));
	FAIL_IF(!values[p_section].has(p_key), vformat("Cannot erase nonexistent key \"%s\" from section \"%s\".", p_key, p_section));
	// The section stays even if this was its last key, whereas set_value with nil would drop it.
	values[p_section].erase(p_key);
}

// The end of the stream is the successful way out. After an error, what was stored up to that
// point stays in `values`.
Error ConfigFile::_parse(const String &p_source, VariantParser::Stream *p_stream) {
	String section;
	String error_text;
	int line = 1;
	while (true) {
		VariantParser::Tag tag;
		String key;
		Variant value;
		const Error err = VariantParser::parse_tag_assign_eof(p_stream, line, error_text, tag, key, value, nullptr, true);
		if (err == ERR_FILE_EOF) {
			return OK;
		}
		if (err != OK) {
			PRINT_ERROR(vformat("ConfigFile parse error at %s:%d: %s.", p_source, line, error_text));
			return err;
		}
		// A key may be empty.
		if (!key.empty() || value.get_type() != Variant::NIL) {
			// A key with a nil value gets here too, and removes what an earlier line or file has
			// set.
			set_value(section, key, value);
		} else if (!tag.name.empty()) {
			// A header only changes where the next assignments go, so one with no keys under it
			// creates no section.
			section = tag.name;
		}
	}
}

Error ConfigFile::_read_from_file(const String &p_path, FileAccess *p_file) {
	// Declared before the stream and so destroyed after it, which keeps the stream's borrowed
	// pointer valid to the end.
	const FileAccessRef file = p_file;
	VariantParser::StreamFile stream;
	stream.file = p_file;
	return _parse(p_path, &stream);
}

Error ConfigFile::_write_to_file(FileAccess *p_file) {
	const FileAccessRef file = p_file;
	bool is_first = true;
	// A blank line precedes each header but the first: two sections come out as
	// "[a]\n\nx=1\n\n[b]\n\ny=2\n".
	const auto write_section = [&](const String &p_name, const OrderedHashMap<String, Variant> &p_keys) {
		file->store_string((is_first ? "[" : "\n[") + VariantWriter::get_section_text(p_name) + "]\n\n");
		is_first = false;
		for (const auto &[key, value] : p_keys) {
			String text;
			VariantWriter::write_to_string(value, text);
			file->store_string(key.property_name_encode() + "=" + text + "\n");
		}
	};
	// Behind another header its keys would be read into that one's section.
	if (const OrderedHashMap<String, Variant> *unnamed = values.getptr("")) {
		write_section("", *unnamed);
	}
	for (const auto &[name, keys] : values) {
		if (!name.empty()) {
			write_section(name, keys);
		}
	}
	// The error is asked for after closing, so that a failure while closing can still reach the
	// caller.
	file->close();
	return file->get_error();
}

Error ConfigFile::load(const String &p_path) {
	Error err;
	FileAccess *file = FileAccess::open(p_path, FileAccess::READ, &err);
	// `err` has no value of its own until open sets it, so it is read only when there is no file.
	return file ? _read_from_file(p_path, file) : err;
}

Error ConfigFile::parse(const String &p_data) {
	VariantParser::StreamString stream;
	stream.text = p_data;
	// The name takes the place of a path in error reports.
	return _parse("<string>", &stream);
}

Error ConfigFile::save(const String &p_path) {
	Error err;
	FileAccess *file = FileAccess::open_to_replace(p_path, &err);
	return file ? _write_to_file(file) : err;
}

Error ConfigFile::load_encrypted(const String &p_path, const Vector<uint8_t> &p_key) {
	Error err;
	FileAccess *file = FileAccessEncrypted::open_encrypted(p_path, p_key, FileAccessEncrypted::MODE_READ, &err);
	return file ? _read_from_file(p_path, file) : err;
}

Error ConfigFile::load_encrypted_pass(const String &p_path, const String &p_password) {
	// The key comes from the password in the same way as in save_encrypted_pass, so a password
	// opens what it has saved.
	return load_encrypted(p_path, FileAccessEncrypted::get_password_key(p_password));
}

Error ConfigFile::save_encrypted(const String &p_path, const Vector<uint8_t> &p_key) {
	Error err;
	FileAccess *file = FileAccessEncrypted::open_encrypted(p_path, p_key, FileAccessEncrypted::MODE_WRITE_AES256, &err);
	return file ? _write_to_file(file) : err;
}

Error ConfigFile::save_encrypted_pass(const String &p_path, const String &p_password) {
	return save_encrypted(p_path, FileAccessEncrypted::get_password_key(p_password));
}

void ConfigFile::_bind_methods() {
	ClassDB::bind_method({ "set_value", "section", "key", "value" }, &ConfigFile::set_value);
	ClassDB::bind_method({ "get_value", "section", "key", "default" }, &ConfigFile::get_value, Variant());
	ClassDB::bind_method({ "has_section", "section" }, &ConfigFile::has_section);
	ClassDB::bind_method({ "has_section_key", "section", "key" }, &ConfigFile::has_section_key);
	ClassDB::bind_method({ "get_sections" }, &ConfigFile::get_sections);
	// Bound to the form that returns a Vector, since the other one fills a List through a pointer.
	ClassDB::bind_method({ "get_section_keys", "section" }, &ConfigFile::_get_section_keys);
	ClassDB::bind_method({ "erase_section", "section" }, &ConfigFile::erase_section);
	ClassDB::bind_method({ "erase_section_key", "section", "key" }, &ConfigFile::erase_section_key);
	ClassDB::bind_method({ "load", "path" }, &ConfigFile::load);
	ClassDB::bind_method({ "parse", "data" }, &ConfigFile::parse);
	ClassDB::bind_method({ "save", "path" }, &ConfigFile::save);
	ClassDB::bind_method({ "load_encrypted", "path", "key" }, &ConfigFile::load_encrypted);
	ClassDB::bind_method({ "load_encrypted_pass", "path", "password" }, &ConfigFile::load_encrypted_pass);
	ClassDB::bind_method({ "save_encrypted", "path", "key" }, &ConfigFile::save_encrypted);
	ClassDB::bind_method({ "save_encrypted_pass", "path", "password" }, &ConfigFile::save_encrypted_pass);
	ClassDB::bind_method({ "clear" }, &ConfigFile::clear);
}
