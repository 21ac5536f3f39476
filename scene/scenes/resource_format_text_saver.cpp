/*
 * Turns a resource, together with the resources built into it, into the text of one file.
 * ResourceFormatSaverText::save opens the target and hands over to TextResourceWriter, which
 * collects what has to be saved, settles the numbers, and then appends to one string: the header
 * with the external files, the sub resources, and last the main resource or the nodes of a scene.
 * The order matters, because a value can only refer to a sub resource that stands above it. The
 * string is stored in the file only after the whole write has succeeded.
 */
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "core/resources/resource_collector.h"
#include "core/text/text_buffer.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"

namespace {

// One save, written into memory.
class TextResourceWriter final : ResourceCollector {
	// As it was given.
	const String path;
	// Set when the file spells out the nodes of a scene.
	const Ref<PackedScene> scene;

	// Of the resource that is being written.
	int current = 0;
	String text;

	// Gives back the number from an earlier save: write stores it with set_sub_id, so that a
	// resource can keep its id from one save to the next.
	int get_old_number(const Ref<Resource> &p_resource, bool p_is_main) const override;

	// Looks among the external files first, then among the sub resources already written, and last
	// at the path of the resource itself.
	String _get_reference(const Ref<Resource> &p_resource) const;
	void _write_value(const Variant &p_value);
	void _write_property(const StringName &p_class, const String &p_name, const Variant &p_value);
	void _write_attribute(const char *p_name, const String &p_value);
	void _write_header(const Ref<Resource> &p_resource);
	void _write_resource(const SavedResource &p_saved);
	void _write_node(const SceneState &p_state, int p_idx);
	void _write_scene();

public:
	// The nodes are spelled out only when the path ends in .tscn and the resource is a
	// PackedScene; for another type the cast gives null. A PackedScene saved as .tscene is
	// therefore written like other resources, as properties in a [resource] section.
	TextResourceWriter(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) :
			// By name, which keeps the order in the file when a class declares its properties in another one.
			ResourceCollector(ProjectSettings::get_singleton()->localize_path(p_path), p_flags, SearchOrder::BY_NAME), path(p_path),
			scene(p_path.ends_with(".tscn") ? Ref<PackedScene>(p_resource) : nullptr) {}

	Error write(const Ref<Resource> &p_resource);
	using ResourceCollector::drop_replaced_resources;
	const String &get_text() const { return text; }
};

}

// The main one has a section of its own.
int TextResourceWriter::get_old_number(const Ref<Resource> &p_resource, bool p_is_main) const {
	if (p_is_main) {
		return NOT_NUMBERED;
	}
	// The number of a resource with its own file counts in that file and means nothing here. A
	// negative id is lifted to 0.
	return has_own_file(p_resource) ? 0 : MAX(0, p_resource->get_sub_id());
}

Error TextResourceWriter::write(const Ref<Resource> &p_resource) {
	const Error err = collect(p_resource);
	if (err != OK) {
		return err;
	}
	// The scenes that nodes are instanced from have to be in the external list before the header
	// prints it. One with the path of this very file is left out, and _get_reference writes null
	// for it.
	for (int i = 0; scene.is_valid() && i < scene.ptr()->get_state()->get_node_count(); ++i) {
		const Ref<PackedScene> instance = scene.ptr()->get_state()->get_node_instance(i);
		if (instance.is_valid() && has_own_file(instance) && instance->get_path() != local_path) {
			add_external(instance);
		}
	}
	// Only now are both lists complete; the header and the references rely on these numbers.
	number_resources();
	_write_header(p_resource);

	const bool take_paths_over = flags & ResourceSaver::FLAG_REPLACE_SUBRESOURCE_PATHS && path.begins_with("res://");
	// The last entry is the main resource and gets no [sub_resource] section. With three entries,
	// 0 and 1 are written here and the loop leaves `current` at 2, so the main one may refer to
	// both.
	for (current = 0; current < saved_resources.size() - 1; ++current) {
		const SavedResource &saved = saved_resources[current];
		text += "[sub_resource type=\"" + saved.resource->get_class() + "\" id=" + itos(saved.number) + "]\n";
		saved.resource->set_sub_id(saved.number);
		if (take_paths_over) {
			saved.resource->set_path(path + "::" + itos(saved.number), true);
		}
		_write_resource(saved);
		text += "\n";
	}
	if (scene.is_valid()) {
		_write_scene();
	} else {
		text += "[resource]\n";
		_write_resource(saved_resources[current]);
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
	// The main resource is counted too: two external files and one sub resource make 4. A resource
	// that stands alone makes 1, and the entry is left out.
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
		// Ids start at 1, and _get_reference adds the same 1 to the index.
		text += " id=" + itos(i + 1) + "]\n";
	}
	if (!external_resources.empty()) {
		text += "\n";
	}
}

void TextResourceWriter::_write_resource(const SavedResource &p_saved) {
	const StringName type = p_saved.resource->get_class();
	for (const Property &property : p_saved.properties) {
		if (is_omitted(property)) {
			continue;
		}
		bool has_initial = false;
		// Without a known default the value has to be written, whatever it is; with one, an equal
		// value is left out.
		const Variant initial = ClassDB::get_property_default_value(type, property.name, &has_initial);
		const bool is_default = has_initial && initial == property.value;
		// A null object is left out as well, unless the property asks for it to be saved.
		const bool is_empty =
				property.type == Variant::OBJECT && property.value.is_zero() && !(property.usage & PROPERTY_USAGE_SAVE_WHEN_NULL);
		if (!is_default && !is_empty) {
			_write_property(type, property.name, property.value);
		}
	}
}

String TextResourceWriter::_get_reference(const Ref<Resource> &p_resource) const {
	if (const int *index = external_index.getptr(p_resource.ptr())) {
		return "ExtResource( " + itos(*index + 1) + " )";
	}
	// The reader makes them in order, and knows only those before the current one.
	const int *index = saved_index.getptr(p_resource.ptr());
	// While entry 1 is written, entry 0 can be named but entry 2 can't, nor can entry 1 itself.
	// Those fall through to the checks below.
	if (index && *index < current) {
		return "SubResource( " + itos(saved_resources[*index].number) + " )";
	}
	if (has_own_file(p_resource)) {
		const String &own_path = p_resource->get_path();
		// A file can't load itself while it is being read, so a reference to its own path becomes
		// null.
		return own_path == local_path ? String("null") : "Resource( \"" + get_written_path(own_path).c_escape() + "\" )";
	}
	// The save goes on after this report, with null in place of the reference.
	FAIL_NOW_V("null", "Resource was not pre cached for the resource section, most likely due to circular reference.");
}

void TextResourceWriter::_write_value(const Variant &p_value) {
	String value;
	// Resources inside the value come back to _get_reference through this callback; the writer
	// travels along as the untyped pointer.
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
	// Infinity and NaN are kept away from the detour through digits.
	if (p_value.get_type() != Variant::REAL || !std::isfinite(double(p_value)) || !ClassDB::has_property(p_class, p_property)) {
		return p_value;
	}
	// Whether the class keeps a `float` is read from what the getter returns; -1 asks for the
	// return value instead of an argument.
	const MethodBind *getter = ClassDB::get_method(p_class, ClassDB::get_property_getter(p_class, p_property));
	if (!getter || getter->get_argument_metadata(-1) != ARGUMENT_FLOAT) {
		return p_value;
	}
	// Prints the shortest digits at `float` precision and reads them back as a double, so the
	// value writer then sees 0.1 itself.
	TextBuffer digits;
	digits.append_real(float(p_value));
	return digits.take().to_double();
}

// What a node was instanced from says what it is; empty when the file doesn't tell.
static StringName find_node_class(const SceneState &p_state, int p_idx) {
	// Follows the root node of each instanced scene until one has a type. If a node instances B,
	// whose root instances A, whose root is a Control, the answer is Control.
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
	// Escaped, so that a quote in the value doesn't end the attribute early.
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
	// The scene root "." is the usual owner and goes without saying.
	const NodePath owner = p_state.get_node_owner_path(p_idx);
	if (!owner.is_empty() && !(owner == NodePath("."))) {
		_write_attribute("owner", owner.simplified());
	}
	// A negative index means that none was recorded.
	const int index = p_state.get_node_index(p_idx);
	if (index >= 0) {
		_write_attribute("index", itos(index));
	}
	// Sorted by their text, so that the same groups give the same file whatever order they were
	// added in.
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
	// Found once for all properties of the node; shorten needs a real class even where the type
	// attribute is missing.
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
	// Connections come after all nodes, with one blank line before the first.
	for (int i = 0; i < state->get_connection_count(); ++i) {
		text += i == 0 ? "\n" : "";
		text += "[connection";
		_write_attribute("signal", state->get_connection_signal(i));
		_write_attribute("from", state->get_connection_source(i).simplified());
		_write_attribute("to", state->get_connection_target(i).simplified());
		_write_attribute("method", state->get_connection_method(i));
		// Plain CONNECT_PERSIST is the ordinary case and isn't spelled out.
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
		// Nothing has been stored yet, so the new file is given up instead of replacing the old
		// one.
		file->abandon();
		return err;
	}
	file->store_string(writer.get_text());
	// Closed before the error is asked for, since buffered data may fail to reach the disk only at
	// this point.
	file->close();
	err = file->get_error();
	if (err != OK) {
		return ERR_CANT_CREATE;
	}
	// Left until the file is known to be complete; a failed save returns before it.
	writer.drop_replaced_resources();
	return OK;
}

void ResourceFormatSaverText::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (p_resource->get_class() == "PackedScene") {
		p_extensions->push_back("tscene");
		p_extensions->push_back("tscn");
	} else {
		p_extensions->push_back("tresource");
	}
}
