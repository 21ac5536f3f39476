#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "core/text/text_buffer.h"
#include "core/variant/value_depth.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"

namespace {

// One save: finds what belongs into the file, then writes it into memory.
class TextResourceWriter {
	struct Property {
		String name;
		Variant value;
		// As declared.
		Variant::Type type;
		uint32_t usage;
	};

	struct SavedResource {
		Ref<Resource> resource;
		Vector<Property> properties;
		int id = 0;
	};

	const String path;
	// The same as resources name it.
	const String localized_path;
	const uint32_t flags;
	// Set when the file spells out the nodes of a scene.
	const Ref<PackedScene> scene;

	// Those that a resource refers to come before it; the main one is the last.
	Vector<SavedResource> saved_resources;
	Set<const Resource *> found;
	// By the numbers that values refer to; those of the file's own resources are known once they are written.
	HashMap<const Resource *, int> external_ids;
	HashMap<const Resource *, int> internal_ids;
	Vector<Ref<Resource>> external_resources;
	bool too_deep = false;

	String text;

	void _find_resources(const Variant &p_value, bool p_is_main = false);
	void _find_in_properties(const Ref<Resource> &p_resource, bool p_search);
	void _add_external(const Ref<Resource> &p_resource);
	void _number_resources();

	String _get_reference(const Ref<Resource> &p_resource) const;
	void _write_value(const Variant &p_value);
	void _write_property(const StringName &p_class, const String &p_name, const Variant &p_value);
	void _write_attribute(const char *p_name, const String &p_value);
	void _write_header(const Ref<Resource> &p_resource);
	void _write_resource(const SavedResource &p_saved);
	void _write_node(const SceneState &p_state, int p_idx);
	void _write_scene();

public:
	TextResourceWriter(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) :
			path(p_path), localized_path(ProjectSettings::get_singleton()->localize_path(p_path)), flags(p_flags),
			scene(p_path.ends_with(".tscn") ? Ref<PackedScene>(p_resource) : nullptr) {}

	Error write(const Ref<Resource> &p_resource);
	const String &get_text() const { return text; }
};

// Others belong to the file that refers to them.
bool has_own_file(const Ref<Resource> &p_resource) { return !p_resource->get_path().empty() && p_resource->get_path().find("::") < 0; }

}

void TextResourceWriter::_add_external(const Ref<Resource> &p_resource) {
	if (!external_ids.has(p_resource.ptr())) {
		external_resources.push_back(p_resource);
		external_ids[p_resource.ptr()] = external_resources.size();
	}
}

void TextResourceWriter::_find_resources(const Variant &p_value, bool p_is_main) {
	const Variant::Type type = p_value.get_type();
	if (type != Variant::OBJECT && type != Variant::ARRAY && type != Variant::DICTIONARY) {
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
		return;
	}
	if (type == Variant::DICTIONARY) {
		const Dictionary entries = p_value;
		for (const Variant *key = entries.next(); key; key = entries.next(key)) {
			_find_resources(*key);
			_find_resources(*entries.getptr(*key));
		}
		return;
	}
	const Ref<Resource> resource = p_value;
	if (resource.is_null() || found.has(resource.ptr())) {
		return;
	}
	if (!p_is_main && !(flags & ResourceSaver::FLAG_BUNDLE_RESOURCES) && has_own_file(resource)) {
		FAIL_IF(resource->get_path() == localized_path,
				"Circular reference to resource being saved found: '" + localized_path + "' will be null next time it's loaded.");
		_add_external(resource);
		return;
	}
	_find_in_properties(resource, true);
}

void TextResourceWriter::_find_in_properties(const Ref<Resource> &p_resource, bool p_search) {
	// Before its properties are searched, so that resources that hold each other come to an end.
	found.insert(p_resource.ptr());
	SavedResource saved;
	saved.resource = p_resource;
	List<PropertyInfo> properties;
	p_resource->get_property_list(&properties);
	for (const PropertyInfo &info : properties) {
		if (info.usage & PROPERTY_USAGE_STORAGE) {
			saved.properties.push_back({ info.name, p_resource->get(info.name), info.type, info.usage });
		}
	}
	if (p_search) {
		// By name, which keeps the order in the file when a class declares its properties in another one.
		Vector<const Property *> by_name;
		for (const Property &property : saved.properties) {
			by_name.push_back(&property);
		}
		std::stable_sort(by_name.ptrw(), by_name.ptrw() + by_name.size(),
				[](const Property *p_a, const Property *p_b) { return p_a->name < p_b->name; });
		for (const Property *property : by_name) {
			if (!(property->usage & PROPERTY_USAGE_RESOURCE_NOT_PERSISTENT)) {
				_find_resources(property->value);
			} else if (const Ref<Resource> made = property->value; made.is_valid() && !found.has(made.ptr())) {
				// Made anew by every call of the getter: this one is kept, and not searched.
				_find_in_properties(made, false);
			}
		}
	}
	saved_resources.push_back(saved);
}

// Resources keep the numbers that they were loaded or saved with, as far as these are not taken.
void TextResourceWriter::_number_resources() {
	static constexpr int MAX_NUMBER = 1 << 30;
	Set<int> used;
	int largest = 0;
	SavedResource *end = saved_resources.ptrw() + saved_resources.size() - 1;
	for (SavedResource *saved = saved_resources.ptrw(); saved != end; ++saved) {
		const int kept = has_own_file(saved->resource) ? 0 : saved->resource->get_sub_id();
		if (kept > 0 && kept < MAX_NUMBER && !used.has(kept)) {
			saved->id = kept;
			used.insert(kept);
			largest = MAX(largest, kept);
		}
	}
	for (SavedResource *saved = saved_resources.ptrw(); saved != end; ++saved) {
		if (saved->id == 0) {
			saved->id = ++largest;
			saved->resource->set_sub_id(saved->id);
		}
	}
}

Error TextResourceWriter::write(const Ref<Resource> &p_resource) {
	_find_resources(p_resource, true);
	FAIL_IF_V(too_deep, ERR_INVALID_DATA, "Values are nested too deeply to be saved: '" + path + "'.");
	for (int i = 0; scene.is_valid() && i < scene.ptr()->get_state()->get_node_count(); ++i) {
		const Ref<PackedScene> instance = scene.ptr()->get_state()->get_node_instance(i);
		if (instance.is_valid() && has_own_file(instance) && instance->get_path() != localized_path) {
			_add_external(instance);
		}
	}
	_number_resources();
	_write_header(p_resource);

	const bool take_paths_over = flags & ResourceSaver::FLAG_REPLACE_SUBRESOURCE_PATHS && path.begins_with("res://");
	for (int i = 0; i < saved_resources.size() - 1; ++i) {
		const SavedResource &saved = saved_resources[i];
		text += "[sub_resource type=\"" + saved.resource->get_class() + "\" id=" + itos(saved.id) + "]\n";
		if (take_paths_over) {
			Ref<Resource>(saved.resource)->set_path(path + "::" + itos(saved.id), true);
		}
		internal_ids[saved.resource.ptr()] = saved.id;
		_write_resource(saved);
		text += "\n";
	}
	if (scene.is_valid()) {
		_write_scene();
	} else {
		text += "[resource]\n";
		_write_resource(saved_resources[saved_resources.size() - 1]);
	}
	return OK;
}

void TextResourceWriter::_write_header(const Ref<Resource> &p_resource) {
	const String extension = path.get_extension();
	if (scene.is_valid()) {
		text += "[zb_scene ";
	} else {
		text += extension == "qdns" || extension == "tscene" ? "[qnr_resource " : "[zb_resource ";
		text += "type=\"" + p_resource->get_class() + "\" ";
	}
	const int load_steps = saved_resources.size() + external_resources.size();
	if (load_steps > 1) {
		text += "load_steps=" + itos(load_steps) + " ";
	}
	text += "format=2]\n\n";
	for (int i = 0; i < external_resources.size(); ++i) {
		const Ref<Resource> &external = external_resources[i];
		text += "[ext_resource";
		_write_attribute("path", external->get_path());
		_write_attribute("type", external->get_class_for_save());
		text += " id=" + itos(i + 1) + "]\n";
	}
	if (!external_resources.empty()) {
		text += "\n";
	}
}

void TextResourceWriter::_write_resource(const SavedResource &p_saved) {
	const StringName type = p_saved.resource->get_class();
	for (const Property &property : p_saved.properties) {
		if (flags & ResourceSaver::FLAG_OMIT_EDITOR_PROPERTIES && property.name.begins_with("__editor")) {
			continue;
		}
		bool has_initial = false;
		const Variant initial = ClassDB::get_property_default_value(type, property.name, &has_initial);
		const bool is_default = has_initial && initial == property.value;
		const bool is_empty =
				property.type == Variant::OBJECT && property.value.is_zero() && !(property.usage & PROPERTY_USAGE_SAVE_WHEN_NULL);
		if (!is_default && !is_empty) {
			_write_property(type, property.name, property.value);
		}
	}
}

String TextResourceWriter::_get_reference(const Ref<Resource> &p_resource) const {
	if (const int *id = external_ids.getptr(p_resource.ptr())) {
		return "ExtResource( " + itos(*id) + " )";
	}
	if (const int *id = internal_ids.getptr(p_resource.ptr())) {
		return "SubResource( " + itos(*id) + " )";
	}
	if (has_own_file(p_resource)) {
		const String &own_path = p_resource->get_path();
		if (own_path == localized_path) {
			return "null";
		}
		const bool is_relative = flags & ResourceSaver::FLAG_RELATIVE_PATHS;
		return "Resource( \"" + (is_relative ? localized_path.get_base_dir().path_to_file(own_path) : own_path).c_escape() + "\" )";
	}
	FAIL_NOW_V("null", "Resource was not pre cached for the resource section, most likely due to circular reference.");
}

void TextResourceWriter::_write_value(const Variant &p_value) {
	String value;
	VariantWriter::write_to_string(
			p_value, value,
			[](void *p_writer, const Ref<Resource> &p_resource) {
				return static_cast<const TextResourceWriter *>(p_writer)->_get_reference(p_resource);
			},
			this);
	text += value;
}

// A property that the class keeps as a `float` needs no more digits than that: 0.1, not 0.10000000149011612.
static Variant shorten(const StringName &p_class, const StringName &p_property, const Variant &p_value) {
	if (p_value.get_type() != Variant::REAL || !std::isfinite(double(p_value)) || !ClassDB::has_property(p_class, p_property)) {
		return p_value;
	}
	const MethodBind *getter = ClassDB::get_method(p_class, ClassDB::get_property_getter(p_class, p_property));
	if (!getter || getter->get_argument_metadata(-1) != ARGUMENT_FLOAT) {
		return p_value;
	}
	TextBuffer digits;
	digits.append_real(float(p_value));
	return digits.take().to_double();
}

// What a node was instanced from says what it is; empty when the file doesn't tell.
static StringName find_node_class(const SceneState &p_state, int p_idx) {
	const StringName type = p_state.get_node_type(p_idx);
	const Ref<PackedScene> instance = type.empty() ? p_state.get_node_instance(p_idx) : nullptr;
	return instance.is_valid() && instance->get_state()->get_node_count() > 0 ? find_node_class(*instance->get_state().ptr(), 0) : type;
}

void TextResourceWriter::_write_property(const StringName &p_class, const String &p_name, const Variant &p_value) {
	text += p_name.property_name_encode() + " = ";
	_write_value(shorten(p_class, p_name, p_value));
	text += "\n";
}

void TextResourceWriter::_write_attribute(const char *p_name, const String &p_value) {
	text += " " + String(p_name) + "=\"" + p_value.c_escape() + "\"";
}

void TextResourceWriter::_write_node(const SceneState &p_state, int p_idx) {
	text += "[node";
	_write_attribute("name", p_state.get_node_name(p_idx));
	const StringName type = p_state.get_node_type(p_idx);
	if (!type.empty()) {
		_write_attribute("type", type);
	}
	const NodePath parent = p_state.get_node_path(p_idx, true);
	if (!parent.is_empty()) {
		_write_attribute("parent", parent.simplified());
	}
	const NodePath owner = p_state.get_node_owner_path(p_idx);
	if (!owner.is_empty() && !(owner == NodePath("."))) {
		_write_attribute("owner", owner.simplified());
	}
	const int index = p_state.get_node_index(p_idx);
	if (index >= 0) {
		_write_attribute("index", itos(index));
	}
	Vector<StringName> groups = p_state.get_node_groups(p_idx);
	if (!groups.empty()) {
		groups.sort_custom<StringName::AlphCompare>();
		text += " groups=[\n";
		for (const StringName &group : groups) {
			text += "\"" + String(group).c_escape() + "\",\n";
		}
		text += "]";
	}
	if (p_state.is_node_instance_placeholder(p_idx)) {
		text += " instance_placeholder=";
		_write_value(p_state.get_node_instance_placeholder(p_idx));
	}
	const Ref<PackedScene> instance = p_state.get_node_instance(p_idx);
	if (instance.is_valid()) {
		text += " instance=";
		_write_value(instance);
	}
	text += "]\n";
	const StringName node_class = find_node_class(p_state, p_idx);
	for (int i = 0; i < p_state.get_node_property_count(p_idx); ++i) {
		_write_property(node_class, p_state.get_node_property_name(p_idx, i), p_state.get_node_property_value(p_idx, i));
	}
}

void TextResourceWriter::_write_scene() {
	const Ref<SceneState> state = scene.ptr()->get_state();
	for (int i = 0; i < state->get_node_count(); ++i) {
		text += i > 0 ? "\n" : "";
		_write_node(*state.ptr(), i);
	}
	for (int i = 0; i < state->get_connection_count(); ++i) {
		text += i == 0 ? "\n" : "";
		text += "[connection";
		_write_attribute("signal", state->get_connection_signal(i));
		_write_attribute("from", state->get_connection_source(i).simplified());
		_write_attribute("to", state->get_connection_target(i).simplified());
		_write_attribute("method", state->get_connection_method(i));
		const int connect_flags = state->get_connection_flags(i);
		if (connect_flags != Object::CONNECT_PERSIST) {
			text += " flags=" + itos(connect_flags);
		}
		const Array binds = state->get_connection_binds(i);
		if (!binds.empty()) {
			text += " binds= ";
			_write_value(binds);
		}
		text += "]\n";
	}
	const Vector<NodePath> &editable = state->get_editable_instances();
	for (int i = 0; i < editable.size(); ++i) {
		text += i == 0 ? "\n" : "";
		text += "[editable";
		_write_attribute("path", editable[i]);
		text += "]\n";
	}
}

Error ResourceFormatSaverText::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	FAIL_IF_V(p_resource.is_null(), ERR_INVALID_PARAMETER);
	if (p_path.ends_with(".sct") && p_resource->get_class() != "PackedScene") {
		return ERR_FILE_UNRECOGNIZED;
	}
	Error err;
	const FileAccessRef file(FileAccess::open_to_replace(p_path, &err));
	FAIL_IF_V(err != OK, ERR_CANT_OPEN, "Cannot save file '" + p_path + "'.");
	TextResourceWriter writer(p_path, p_resource, p_flags);
	err = writer.write(p_resource);
	if (err != OK) {
		file->abandon();
		return err;
	}
	file->store_string(writer.get_text());
	file->close();
	return file->get_error() == OK ? OK : ERR_CANT_CREATE;
}

void ResourceFormatSaverText::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (p_resource->get_class() == "PackedScene") {
		p_extensions->push_back("tscene");
		p_extensions->push_back("tscn");
	} else {
		p_extensions->push_back("tresource");
	}
}
