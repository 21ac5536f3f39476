#include "core/engine/project_settings.h"
#include "core/files/file_access_compressed.h"
#include "core/object/class_db.h"
#include "core/resources/resource_binary_values.h"
#include "core/resources/resource_format_binary.h"
#include "core/variant/value_depth.h"

using namespace BinaryFormat;

namespace {

// One save: finds what belongs into the file, then writes it into memory.
class BinaryResourceWriter final : BinaryValueWriter {
	struct Property {
		StringName name;
		Variant value;
	};

	struct SavedResource {
		Ref<Resource> resource;
		Vector<Property> properties;
		// Whether it is named by a number instead of a path of its own.
		bool is_local = false;
		int number = 0;
	};

	// In `saved_index` while the properties are searched.
	static constexpr int UNFINISHED = INT32_MAX;

	const String path;
	const uint32_t flags;

	// Those that a resource refers to come before it; the main one is the last.
	Vector<SavedResource> saved_resources;
	HashMap<const Resource *, int> saved_index;
	Vector<Ref<Resource>> external_resources;
	HashMap<const Resource *, int> external_index;
	Vector<StringName> strings;
	HashMap<StringName, int> string_map;
	// Files of fonts that are kept here: whoever copies the project needs to know them.
	Vector<String> font_paths;

	// Of the resource that is being written.
	int current = 0;

	int _get_string_index(const StringName &p_name);
	void _find_resources(const Variant &p_value, bool p_is_main = false);
	void _save_resource(const Ref<Resource> &p_resource, bool p_search);
	void _drop_defaults(SavedResource &r_saved);
	void _number_resources();

	String _get_written_path(const String &p_path) const {
		return flags & ResourceSaver::FLAG_RELATIVE_PATHS ? path.get_base_dir().path_to_file(p_path) : p_path;
	}
	void write_name(const StringName &p_name) override;
	void write_object(const Ref<Resource> &p_resource) override;

public:
	BinaryResourceWriter(const String &p_path, uint32_t p_flags) : path(p_path), flags(p_flags) {}

	Error write(const Ref<Resource> &p_resource);
	const BinaryOutput &get_output() const { return out; }
};

// Others belong to the file that refers to them.
bool has_own_file(const Resource *p_resource) { return !p_resource->get_path().empty() && p_resource->get_path().find("::") < 0; }

}

int BinaryResourceWriter::_get_string_index(const StringName &p_name) {
	if (const int *index = string_map.getptr(p_name)) {
		return *index;
	}
	strings.push_back(p_name);
	return string_map[p_name] = strings.size() - 1;
}

void BinaryResourceWriter::_find_resources(const Variant &p_value, bool p_is_main) {
	const Variant::Type type = p_value.get_type();
	if (type != Variant::OBJECT && type != Variant::ARRAY && type != Variant::DICTIONARY && type != Variant::NODE_PATH) {
		return;
	}
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		too_deep = true;
		return;
	}
	if (type == Variant::ARRAY) {
		const Array elements = p_value;
		for (const Variant &element : elements) {
			_find_resources(element);
		}
	} else if (type == Variant::DICTIONARY) {
		const Dictionary entries = p_value;
		for (const Variant *key = entries.next(); key; key = entries.next(key)) {
			_find_resources(*key);
			_find_resources(*entries.getptr(*key));
		}
	} else if (type == Variant::NODE_PATH) {
		const NodePath node_path = p_value;
		for (const StringName &name : node_path.get_names()) {
			_get_string_index(name);
		}
		for (const StringName &name : node_path.get_subnames()) {
			_get_string_index(name);
		}
	} else {
		const Ref<Resource> resource = p_value;
		if (resource.is_null() || external_index.has(resource.ptr()) || saved_index.has(resource.ptr())) {
			return;
		}
		if (!p_is_main && !(flags & ResourceSaver::FLAG_BUNDLE_RESOURCES)) {
			if (resource->get_class() == "DynamicFontData") {
				const String font_path = resource->call("get_font_path");
				if (!font_path.empty() && !font_paths.has(font_path)) {
					font_paths.push_back(font_path);
				}
			}
			if (has_own_file(resource.ptr())) {
				FAIL_IF(resource->get_path() == path,
						"Circular reference to resource being saved found: '" + path + "' will be null next time it's loaded.");
				external_index[resource.ptr()] = external_resources.size();
				external_resources.push_back(resource);
				return;
			}
		}
		_save_resource(resource, true);
	}
}

void BinaryResourceWriter::_save_resource(const Ref<Resource> &p_resource, bool p_search) {
	saved_index[p_resource.ptr()] = UNFINISHED;
	SavedResource saved;
	saved.resource = p_resource;
	List<PropertyInfo> properties;
	p_resource->get_property_list(&properties);
	for (const PropertyInfo &info : properties) {
		if (!(info.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Variant value = p_resource->get(info.name);
		if (p_search && info.usage & PROPERTY_USAGE_RESOURCE_NOT_PERSISTENT) {
			// Made anew by every call of the getter: this one is kept, and not searched.
			const Ref<Resource> made = value;
			if (made.is_valid() && !saved_index.has(made.ptr())) {
				_save_resource(made, false);
			}
		} else if (p_search) {
			_find_resources(value);
		}
		saved.properties.push_back({ info.name, value });
	}
	saved_index[p_resource.ptr()] = saved_resources.size();
	saved_resources.push_back(saved);
}

void BinaryResourceWriter::_drop_defaults(SavedResource &r_saved) {
	const StringName type = r_saved.resource->get_class();
	Vector<Property> stored;
	for (const Property &property : r_saved.properties) {
		if (flags & ResourceSaver::FLAG_OMIT_EDITOR_PROPERTIES && String(property.name).begins_with("__editor")) {
			continue;
		}
		const Variant initial = ClassDB::get_property_default_value(type, property.name);
		if (initial.get_type() == Variant::NIL || initial != property.value) {
			_get_string_index(property.name);
			stored.push_back(property);
		}
	}
	r_saved.properties = stored;
}

// Resources keep the numbers under which they were loaded, as far as these are not taken.
void BinaryResourceWriter::_number_resources() {
	static constexpr int MAX_NUMBER = 1 << 30;
	Set<int> used;
	int largest = 0;
	for (SavedResource *saved = saved_resources.ptrw(), *end = saved + saved_resources.size(); saved != end; ++saved) {
		saved->is_local = !has_own_file(saved->resource.ptr());
		const String number = saved->is_local ? saved->resource->get_path().get_slice("::", 1) : String();
		const int kept = number.is_valid_integer() ? number.to_int() : 0;
		if (kept > 0 && kept < MAX_NUMBER && !used.has(kept)) {
			saved->number = kept;
			used.insert(kept);
			largest = MAX(largest, kept);
		}
	}
	for (SavedResource *saved = saved_resources.ptrw(), *end = saved + saved_resources.size(); saved != end; ++saved) {
		if (saved->is_local && saved->number == 0) {
			saved->number = ++largest;
		}
	}
}

Error BinaryResourceWriter::write(const Ref<Resource> &p_resource) {
	_find_resources(p_resource, true);
	for (SavedResource *saved = saved_resources.ptrw(), *end = saved + saved_resources.size(); saved != end; ++saved) {
		_drop_defaults(*saved);
	}
	_number_resources();

	if (!(flags & ResourceSaver::FLAG_COMPRESS)) {
		out.store(MAGIC, MAGIC_LENGTH);
	}
	const bool is_big_endian = flags & ResourceSaver::FLAG_SAVE_BIG_ENDIAN;
	out.put_32(is_big_endian);
	out.put_32(0);
	out.set_swapped(is_big_endian);
	out.put_32(ENGINE_MAJOR);
	out.put_32(ENGINE_MINOR);
	out.put_32(FORMAT_VERSION);
	out.put_string(p_resource->get_class());
	out.put(uint64_t(0));
	for (int i = 0; i < RESERVED_FIELDS; ++i) {
		out.put_32(0);
	}

	out.put_32(strings.size());
	for (const StringName &name : strings) {
		out.put_string(name);
	}

	for (const Ref<Resource> &external : external_resources) {
		if (external->get_class_for_save() == "DynamicFontData") {
			font_paths.erase(external->get_path());
		}
	}
	out.put_32(external_resources.size() + font_paths.size());
	for (const Ref<Resource> &external : external_resources) {
		out.put_string(external->get_class_for_save());
		out.put_string(_get_written_path(external->get_path()));
	}
	for (const String &font_path : font_paths) {
		out.put_string("DynamicFontData");
		out.put_string(_get_written_path(font_path));
	}

	const bool take_paths_over = flags & ResourceSaver::FLAG_REPLACE_SUBRESOURCE_PATHS && path.begins_with("res://");
	out.put_32(saved_resources.size());
	Vector<int> offset_positions;
	for (const SavedResource &saved : saved_resources) {
		out.put_string(saved.is_local ? LOCAL_PREFIX + itos(saved.number) : saved.resource->get_path());
		if (saved.is_local && take_paths_over) {
			saved.resource.ptr()->set_path(path + "::" + itos(saved.number), true);
		}
		offset_positions.push_back(out.size());
		out.put(uint64_t(0));
	}

	for (current = 0; current < saved_resources.size(); ++current) {
		const SavedResource &saved = saved_resources[current];
		out.patch_64(offset_positions[current], out.size());
		out.put_string(saved.resource->get_class());
		out.put_32(saved.properties.size());
		for (const Property &property : saved.properties) {
			out.put_32(_get_string_index(property.name));
			write_value(property.value);
		}
	}
	out.store(MAGIC, MAGIC_LENGTH);
	FAIL_IF_V(too_deep, ERR_INVALID_DATA, "Values are nested too deeply to be saved: '" + path + "'.");
	return out.is_full() ? ERR_OUT_OF_MEMORY : OK;
}

void BinaryResourceWriter::write_name(const StringName &p_name) {
	if (const int *index = string_map.getptr(p_name)) {
		out.put_32(*index);
	} else {
		BinaryValueWriter::write_name(p_name);
	}
}

void BinaryResourceWriter::write_object(const Ref<Resource> &p_resource) {
	if (p_resource.is_null()) {
		out.put_32(OBJECT_EMPTY);
		return;
	}
	if (const int *index = external_index.getptr(p_resource.ptr())) {
		out.put_32(OBJECT_EXTERNAL);
		out.put_32(*index);
		return;
	}
	// The reader makes them in order, and knows only those before the current one.
	const int *index = saved_index.getptr(p_resource.ptr());
	if (!index || *index >= current) {
		out.put_32(OBJECT_EMPTY);
		FAIL_NOW("Resource was not pre cached for the resource section, most likely due to circular reference.");
	}
	const SavedResource &saved = saved_resources[*index];
	if (saved.is_local) {
		out.put_32(OBJECT_LOCAL);
		out.put_32(saved.number);
	} else {
		out.put_32(OBJECT_PATH);
		out.put_string(saved.resource->get_path());
	}
}

Error ResourceFormatSaverBinary::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	FAIL_IF_V(p_resource.is_null(), ERR_INVALID_PARAMETER);
	const String path = ProjectSettings::get_singleton()->localize_path(p_path);
	Error err;
	FileAccessRef file;
	if (p_flags & ResourceSaver::FLAG_COMPRESS) {
		FileAccessCompressed *compressed = memnew(FileAccessCompressed);
		file.reset(compressed);
		compressed->setup_format(COMPRESSED_MAGIC, Compression::MODE_ZSTD);
		err = compressed->_open(path, FileAccess::WRITE);
	} else {
		file.reset(FileAccess::open_to_replace(path, &err));
	}
	if (err != OK) {
		PRINT_WARNING("Cannot create file '" + path + "'.");
		return ERR_FILE_NOT_FOUND;
	}
	BinaryResourceWriter writer(path, p_flags);
	err = writer.write(p_resource);
	if (err != OK) {
		file->abandon();
		return err;
	}
	file->store_buffer(writer.get_output().ptr(), writer.get_output().size());
	file->close();
	return file->get_error();
}

void ResourceFormatSaverBinary::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	const String extension = p_resource->get_default_extension().to_lower();
	p_extensions->push_back(extension);
	if (extension != "resource") {
		p_extensions->push_back("resource");
	}
}
