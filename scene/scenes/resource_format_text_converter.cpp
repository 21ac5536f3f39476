// Turns text resources into binary ones. References are passed on as they are written, so that a project can be converted file by
// file, in any order.
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/resource_binary_values.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/scenes/resource_interactive_loader_text.h"

using namespace BinaryFormat;

// What a reference leads to.
class ReferencedResource : public Resource {
	OBJECT_CLASS(ReferencedResource, Resource);

public:
	const ObjectKind kind;
	// The resource's index among the other files, or its number in this one.
	const int number;

	ReferencedResource(ObjectKind p_kind, int p_number) : kind(p_kind), number(p_number) {}
};

// Drives a ResourceInteractiveLoaderText over the file and answers its lookups with
// ReferencedResource objects, so that no resource is loaded or made for a reference. Each resource
// goes into `out` once its properties are read. The head needs the final counts and offsets, so
// write() builds it last and stores it in front of `out`.
class TextToBinaryConverter final : BinaryValueWriter, ResourcePlaceholders {
	struct Property {
		String name;
		Variant value;
	};
	struct External {
		String type;
		String path;
	};
	struct Internal {
		int number;
		// Where it begins in `out`.
		int position;
	};

	ResourceInteractiveLoaderText &text;
	Vector<External> externals;
	Vector<Internal> internals;

	// The number from the text is dropped, and a reference is written as its place in `externals`.
	// If a file lists id=7 first and id=3 second, ExtResource( 7 ) becomes 0 and ExtResource( 3 )
	// becomes 1. A path given through Resource() gets a new entry at each use.
	Ref<Resource> get_external(const String &p_path, const String &p_type) override {
		externals.push_back({ p_type, p_path });
		return memnew(ReferencedResource(OBJECT_EXTERNAL, externals.size() - 1));
	}
	// Local numbers stay as they are, since _write_head() names the resources of the file by the
	// same numbers.
	Ref<Resource> get_local(int p_id) override { return memnew(ReferencedResource(OBJECT_LOCAL, p_id)); }

	// Null, or an object that is no placeholder, becomes OBJECT_EMPTY, and no number follows that.
	void write_object(const Ref<Resource> &p_resource) override {
		const ReferencedResource *referenced = Object::cast_to<ReferencedResource>(p_resource.ptr());
		out.put_32(referenced ? referenced->kind : OBJECT_EMPTY);
		if (referenced) {
			out.put_32(referenced->number);
		}
	}

	void _add(int p_number, const String &p_type, const Vector<Property> &p_properties);
	Error _convert_resource();
	Error _convert_scene();
	void _write_head(BinaryOutput &r_head) const;

public:
	// The converter must exist before the first tag after the header is read, or references would
	// be loaded for real. `text` must not read on once the converter is gone, since it is given a
	// pointer to it.
	explicit TextToBinaryConverter(ResourceInteractiveLoaderText &p_text) : text(p_text) { text.placeholders = this; }

	// The reader takes the last resource for the main one.
	Error read();
	Error write(const String &p_destination) const;
};

void TextToBinaryConverter::_add(int p_number, const String &p_type, const Vector<Property> &p_properties) {
	// The position counts from the start of `out`, as the size of the head is not known yet.
	// _write_head() adds it.
	internals.push_back({ p_number, out.size() });
	out.put_string(p_type);
	out.put_32(p_properties.size());
	for (const Property &property : p_properties) {
		out.put_text(property.name.utf8(), INLINE_NAME);
		write_value(property.value);
	}
}

Error TextToBinaryConverter::read() {
	// The caller has read the first tag. Each call in these loops leaves the tag after its own in
	// `text.next_tag`, so the loops read none themselves.
	while (text.error == OK && text.next_tag.name == "ext_resource") {
		text._read_ext_resource();
	}
	while (text.error == OK && text.next_tag.name == "sub_resource") {
		_convert_resource();
	}
	if (text.error != OK) {
		return text.error;
	}
	// An [ext_resource] below a [sub_resource] gets here, too, and is refused like an unknown tag.
	if (text.next_tag.name == (text.is_scene ? "node" : "resource")) {
		return text.is_scene ? _convert_scene() : _convert_resource();
	}
	return text._fail(ERR_FILE_CORRUPT, "Unexpected tag: " + text.next_tag.name);
}

Error TextToBinaryConverter::_convert_resource() {
	const bool is_main = text.next_tag.name == "resource";
	const Variant *type = text.get_field("type");
	const Variant *id = text.get_field("id");
	if (!is_main && (!type || !id)) {
		return text._fail(ERR_FILE_CORRUPT, type ? "Missing 'index' in external resource tag" : "Missing 'type' in external resource tag");
	}
	// Both are copied now, because `type` and `id` point into `text.next_tag`, which the first
	// _read_item() below empties.
	const String type_name = is_main ? text.res_type : String(*type);
	const int number = is_main ? 0 : int(*id);

	Vector<Property> properties;
	Property property;
	while (true) {
		const ResourceInteractiveLoaderText::Item item = text._read_item(property.name, property.value, true);
		if (item == ResourceInteractiveLoaderText::ITEM_ASSIGNMENT) {
			// Binary files have names only. Whoever has a setting without one takes it under any.
			property.name = property.name.empty() ? String("setting") : property.name;
			properties.push_back(property);
			continue;
		}
		if (item == ResourceInteractiveLoaderText::ITEM_BAD) {
			return text.error;
		}
		// A sub resource must be followed by a tag and the main one by the end of the file. The
		// comparison is true for the wrong pairs: main with a tag, or sub resource with the end.
		if (is_main == (item == ResourceInteractiveLoaderText::ITEM_TAG)) {
			return text._fail(ERR_FILE_CORRUPT, is_main ? "Extra tag found when parsing main resource file" : "Unexpected end of file");
		}
		_add(number, type_name, properties);
		return OK;
	}
}

Error TextToBinaryConverter::_convert_scene() {
	// The scene only carries the data. Its instances and the resources in its values are
	// placeholders, which write_object() turns into numbers.
	const Ref<PackedScene> scene = text._read_nodes();
	if (scene.is_null()) {
		return text.error;
	}
	List<PropertyInfo> infos;
	scene->get_property_list(&infos);
	Vector<Property> properties;
	for (const PropertyInfo &info : infos) {
		if (info.usage & PROPERTY_USAGE_STORAGE) {
			properties.push_back({ info.name, scene->get(info.name) });
		}
	}
	_add(0, "PackedScene", properties);
	return OK;
}

// Without a table of names: they stand where they are used.
void TextToBinaryConverter::_write_head(BinaryOutput &r_head) const {
	r_head.store(MAGIC, MAGIC_LENGTH);
	for (const uint32_t value : { 0u, 0u, ENGINE_MAJOR, ENGINE_MINOR, FORMAT_VERSION }) {
		r_head.put_32(value);
	}
	r_head.put_string(text.is_scene ? String("PackedScene") : text.res_type);
	r_head.put(uint64_t(0));
	for (int i = 0; i < RESERVED_FIELDS + 1; ++i) {
		r_head.put_32(0);
	}
	r_head.put_32(externals.size());
	for (const External &external : externals) {
		r_head.put_string(external.type);
		r_head.put_string(external.path);
	}
	r_head.put_32(internals.size());
	// Offsets count from the start of the file and are known only when the last entry is in, so
	// zeros are written first and patched below. With a head of 200 bytes, a resource at 48 in
	// `out` gets 248.
	Vector<int> offset_positions;
	for (const Internal &internal : internals) {
		r_head.put_string(LOCAL_PREFIX + itos(internal.number));
		offset_positions.push_back(r_head.size());
		r_head.put(uint64_t(0));
	}
	for (int i = 0; i < internals.size(); ++i) {
		r_head.patch_64(offset_positions[i], r_head.size() + internals[i].position);
	}
}

Error TextToBinaryConverter::write(const String &p_destination) const {
	// What can be checked is checked before the destination is opened, so that a failed conversion
	// leaves a file there alone.
	FAIL_IF_V(too_deep, ERR_INVALID_DATA, "Values are nested too deeply to be saved: '" + p_destination + "'.");
	BinaryOutput head;
	_write_head(head);
	if (head.is_full() || out.is_full()) {
		return ERR_OUT_OF_MEMORY;
	}
	const FileAccessRef file(FileAccess::open_to_replace(p_destination));
	if (!file) {
		return ERR_CANT_OPEN;
	}
	file->store_buffer(head.ptr(), head.size());
	file->store_buffer(out.ptr(), out.size());
	file->store_buffer(reinterpret_cast<const uint8_t *>(MAGIC), MAGIC_LENGTH);
	file->close();
	// Asked after closing, so that an error while closing counts, too.
	return file->get_error();
}

Error ResourceFormatLoaderText::convert_file_to_binary(const String &p_source, const String &p_destination) {
	FileAccess *file = FileAccess::open(p_source, FileAccess::READ);
	FAIL_IF_V(!file, ERR_CANT_OPEN, "Cannot open file '" + p_source + "'.");
	const Ref<ResourceInteractiveLoaderText> text(
			memnew(ResourceInteractiveLoaderText(ProjectSettings::get_singleton()->localize_path(p_source))));
	text->open(file);
	TextToBinaryConverter converter(*text.ptr());
	const Error err = text->error == OK && text->read_tag() ? converter.read() : text->error;
	return err == OK ? converter.write(p_destination) : err;
}
