/*
 * Saves a resource, with the resources inside it, in a binary format. `save` opens the target, has
 * the writer build the whole output in memory, and stores those bytes when that succeeded. The
 * writer collects the resources, drops properties that hold their default, numbers what is left to
 * save, and then puts out header, name table, external resources, a list of the inner ones and at
 * last their properties. The name table goes out before the values that point into it, so names
 * have to be registered during collecting and dropping.
 */
#include "core/engine/project_settings.h"
#include "core/files/file_access_compressed.h"
#include "core/object/class_db.h"
#include "core/resources/resource_binary_values.h"
#include "core/resources/resource_collector.h"
#include "core/resources/resource_format_binary.h"

using namespace BinaryFormat;

namespace {

// One save, written into memory.
class BinaryResourceWriter final : ResourceCollector, BinaryValueWriter {
	Vector<StringName> strings;
	HashMap<StringName, int> string_map;
	// Files of fonts that are kept here: whoever copies the project needs to know them.
	Vector<String> font_paths;

	// Of the resource that is being written.
	int current = 0;

	int _get_string_index(const StringName &p_name);
	void _drop_defaults(SavedResource &r_saved);

	int get_old_number(const Ref<Resource> &p_resource, bool p_is_main) const override;
	void found_node_path(const NodePath &p_path) override;
	void found_resource(const Ref<Resource> &p_resource) override;
	void write_name(const StringName &p_name) override;
	void write_object(const Ref<Resource> &p_resource) override;

public:
	BinaryResourceWriter(const String &p_path, uint32_t p_flags) : ResourceCollector(p_path, p_flags, SearchOrder::AS_DECLARED) {}

	Error write(const Ref<Resource> &p_resource);
	using ResourceCollector::drop_replaced_resources;
	const BinaryOutput &get_output() const { return out; }
};

}

int BinaryResourceWriter::_get_string_index(const StringName &p_name) {
	if (const int *index = string_map.getptr(p_name)) {
		return *index;
	}
	strings.push_back(p_name);
	return string_map[p_name] = strings.size() - 1;
}

void BinaryResourceWriter::found_node_path(const NodePath &p_path) {
	for (const StringName &name : p_path.get_names()) {
		_get_string_index(name);
	}
	for (const StringName &name : p_path.get_subnames()) {
		_get_string_index(name);
	}
}

void BinaryResourceWriter::found_resource(const Ref<Resource> &p_resource) {
	if (p_resource->get_class() != "DynamicFontData") {
		return;
	}
	const String font_path = p_resource->call("get_font_path");
	if (!font_path.empty() && !font_paths.has(font_path)) {
		font_paths.push_back(font_path);
	}
}

void BinaryResourceWriter::_drop_defaults(SavedResource &r_saved) {
	const StringName type = r_saved.resource->get_class();
	Vector<Property> stored;
	for (const Property &property : r_saved.properties) {
		if (is_omitted(property)) {
			continue;
		}
		const Variant initial = ClassDB::get_property_default_value(type, property.name);
		// NIL stands for no known default, so such a property is stored even when its own value is
		// NIL. Names enter the table just for what is kept.
		if (initial.get_type() == Variant::NIL || initial != property.value) {
			_get_string_index(property.name);
			stored.push_back(property);
		}
	}
	r_saved.properties = stored;
}

// The number under which a resource was loaded stands in its path.
int BinaryResourceWriter::get_old_number(const Ref<Resource> &p_resource, bool p_is_main) const {
	if (has_own_file(p_resource)) {
		return NOT_NUMBERED;
	}
	const String number = p_resource->get_path().get_slice("::", 1);
	return number.is_valid_integer() ? MAX(0, number.to_int()) : 0;
}

Error BinaryResourceWriter::write(const Ref<Resource> &p_resource) {
	const Error err = collect(p_resource);
	if (err != OK) {
		return err;
	}
	// Has to come before the name table is written below, since it registers the property names.
	for (SavedResource *saved = saved_resources.ptrw(), *end = saved + saved_resources.size(); saved != end; ++saved) {
		_drop_defaults(*saved);
	}
	number_resources();

	// A compressed file gets COMPRESSED_MAGIC in `save` instead.
	if (!(flags & ResourceSaver::FLAG_COMPRESS)) {
		out.store(MAGIC, MAGIC_LENGTH);
	}
	const bool is_big_endian = flags & ResourceSaver::FLAG_SAVE_BIG_ENDIAN;
	// This field and the next go out before swapping is switched on, so a reader can learn the
	// byte order without knowing it yet.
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

	// A font that is an external resource anyway must not be listed twice. The remaining fonts go
	// behind the externals, so the positions of those don't shift.
	for (const Ref<Resource> &external : external_resources) {
		if (external->get_class_for_save() == "DynamicFontData") {
			font_paths.erase(external->get_path());
		}
	}
	out.put_32(external_resources.size() + font_paths.size());
	for (const Ref<Resource> &external : external_resources) {
		out.put_string(external->get_class_for_save());
		out.put_string(get_written_path(external->get_path()));
	}
	for (const String &font_path : font_paths) {
		out.put_string("DynamicFontData");
		out.put_string(get_written_path(font_path));
	}

	const bool take_paths_over = flags & ResourceSaver::FLAG_REPLACE_SUBRESOURCE_PATHS && local_path.begins_with("res://");
	out.put_32(saved_resources.size());
	Vector<int> offset_positions;
	for (const SavedResource &saved : saved_resources) {
		out.put_string(saved.number > 0 ? LOCAL_PREFIX + itos(saved.number) : saved.resource->get_path());
		if (saved.number > 0 && take_paths_over) {
			saved.resource.ptr()->set_path(local_path + "::" + itos(saved.number), true);
		}
		// The place of the offset is noted and filled with zero, as the properties have not been
		// written yet; patch_64 puts in the real position later, counted from the start of `out`.
		offset_positions.push_back(out.size());
		out.put(uint64_t(0));
	}

	// A member serves as the counter because write_object compares against it while the values are
	// written.
	for (current = 0; current < saved_resources.size(); ++current) {
		const SavedResource &saved = saved_resources[current];
		out.patch_64(offset_positions[current], out.size());
		out.put_string(saved.resource->get_class());
		out.put_32(saved.properties.size());
		for (const Property &property : saved.properties) {
			// _drop_defaults has registered the name, so this looks it up and adds nothing; the
			// table is already out.
			out.put_32(_get_string_index(property.name));
			write_value(property.value);
		}
	}
	out.store(MAGIC, MAGIC_LENGTH);
	// The depth is known only after the values were written, so the finished output is given up
	// here.
	FAIL_IF_V(too_deep, ERR_INVALID_DATA, "Values are nested too deeply to be saved: '" + local_path + "'.");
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
	// While resource 2 is written, 0 and 1 can be referred to, but 2 itself and 3 can't. An empty
	// object is still put out, so that the value has its place in the output.
	if (!index || *index >= current) {
		out.put_32(OBJECT_EMPTY);
		FAIL_NOW("Resource was not pre cached for the resource section, most likely due to circular reference.");
	}
	const SavedResource &saved = saved_resources[*index];
	if (saved.number > 0) {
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
		// Handed over before `_open`, so `file` owns the object when opening fails too.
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
		// Nothing has been stored yet; the file is told to give up instead of being closed as a
		// finished one.
		file->abandon();
		return err;
	}
	file->store_buffer(writer.get_output().ptr(), writer.get_output().size());
	// Closed before the error is asked for, so that a failure while closing counts too.
	file->close();
	err = file->get_error();
	if (err != OK) {
		return err;
	}
	// Waits until the file has been stored and closed without an error.
	writer.drop_replaced_resources();
	return OK;
}

void ResourceFormatSaverBinary::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	const String extension = p_resource->get_default_extension().to_lower();
	p_extensions->push_back(extension);
	if (extension != "resource") {
		p_extensions->push_back("resource");
	}
}
