// Settings in sections, kept in a text file:
//
//	[player]
//
//	name="Ada"
//	position=Vector2( 1, 2 )
//
// Sections and keys stay in the order in which they were first set; a key whose value is nil does not exist. Loading adds to
// what is there. Saving leaves either the whole new file or the old one.
#pragma once

#include "core/containers/ordered_hash_map.h"
#include "core/formats/variant_parser.h"
#include "core/object/reference.h"

class ConfigFile : public Reference {
	OBJECT_CLASS(ConfigFile, Reference);

	// Keys that stand in front of the first header belong to the section "".
	OrderedHashMap<String, OrderedHashMap<String, Variant>> values;

	Vector<String> _get_section_keys(const String &p_section) const;
	Error _parse(const String &p_source, VariantParser::Stream *p_stream);
	// Both take the file over.
	Error _read_from_file(const String &p_path, FileAccess *p_file);
	Error _write_to_file(FileAccess *p_file);

protected:
	static void _bind_methods();

public:
	void set_value(const String &p_section, const String &p_key, const Variant &p_value);
	// A missing value without a default is reported.
	Variant get_value(const String &p_section, const String &p_key, Variant p_default = Variant()) const;

	bool has_section(const String &p_section) const { return values.has(p_section); }
	bool has_section_key(const String &p_section, const String &p_key) const;
	Vector<String> get_sections() const;
	void get_section_keys(const String &p_section, List<String> *r_keys) const;

	void erase_section(const String &p_section);
	void erase_section_key(const String &p_section, const String &p_key);
	void clear() { values.clear(); }

	Error load(const String &p_path);
	Error parse(const String &p_data);
	Error save(const String &p_path);

	// The key has 32 bytes.
	Error load_encrypted(const String &p_path, const Vector<uint8_t> &p_key);
	Error load_encrypted_pass(const String &p_path, const String &p_password);
	Error save_encrypted(const String &p_path, const Vector<uint8_t> &p_key);
	Error save_encrypted_pass(const String &p_path, const String &p_password);
};
