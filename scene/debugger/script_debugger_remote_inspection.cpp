// What the editor sees of objects, and how it changes them.
#include "core/formats/marshalls.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_saver.h"
#include "core/script/script.h"
#include "core/variant/value_depth.h"
#include "scene/debugger/script_debugger_remote.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/node.h"
#include "servers/visual/visual_server.h"

// Hints that only the editor's inspector knows.
static constexpr int HINT_OBJECT_ID = 23;
static constexpr int HINT_TOO_LARGE = 34;

namespace {

struct Entry {
	PropertyInfo info;
	Variant value;

	Entry(const PropertyInfo &p_info, const Variant &p_value) : info(p_info), value(p_value) {}
	Entry(const String &p_name, const Variant &p_value) : info(p_value.get_type(), p_name), value(p_value) {}
};

}

static Entry make_constant(const String &p_folder, const StringName &p_name, const Variant &p_value) {
	if (p_value.get_type() != Variant::OBJECT) {
		return Entry("Constants/" + p_folder + p_name, p_value);
	}
	const Object *object = p_value;
	return Entry(PropertyInfo(Variant::INT, "Constants/" + String(p_name), PropertyHint(HINT_OBJECT_ID), "Object"),
			object ? object->get_instance_id() : 0);
}

// The members and constants that the object's script and its bases declare. False when a getter has freed the object.
static bool list_script(Object *p_object, List<Entry> &r_entries) {
	const ScriptInstance *instance = p_object->get_script_instance();
	if (!instance) {
		return true;
	}
	const ObjectGuard guard(p_object);
	List<Entry> listed_constants;
	const Ref<Script> own = instance->get_script();
	for (Ref<Script> script = own; script.is_valid(); script = script->get_base_script()) {
		const String folder = script == own ? String() : script->get_path().get_file() + "/";
		Set<StringName> members;
		script->get_members(&members);
		for (const StringName &name : members) {
			Variant value;
			const bool is_known = p_object->get_script_instance() && p_object->get_script_instance()->get(name, value);
			if (!guard) {
				return false;
			}
			if (is_known) {
				r_entries.push_back(Entry("Members/" + folder + name, value));
			}
		}
		HashMap<StringName, Variant> constants;
		script->get_constants(&constants);
		for (const auto &[name, value] : constants) {
			listed_constants.push_back(make_constant(folder, name, value));
		}
	}
	for (const Entry &constant : listed_constants) {
		r_entries.push_back(constant);
	}
	return true;
}

// The list travels as one value. What would make that too large is left out.
static Array encode_entries(const List<Entry> &p_entries) {
	const ValueDepth::Silence silence;
	constexpr int HEADER_SIZE = 8;
	int64_t room = DebuggerLink::MAX_VALUE_SIZE - HEADER_SIZE;
	Array encoded;
	for (const Entry &entry : p_entries) {
		const PropertyInfo &info = entry.info;
		const Array line = { info.name, info.type, info.hint, info.hint_string, info.usage, Variant() };
		room -= measure_variant(line, DebuggerLink::MAX_VALUE_SIZE);
		encoded.push_back(line);
	}
	int i = 0;
	for (const Entry &entry : p_entries) {
		Array line = encoded[i++];
		const Ref<Resource> resource = entry.value;
		const Variant value = resource.is_valid() ? Variant(resource->get_path()) : entry.value;
		const int limit = int(MAX<int64_t>(room, 0));
		const int size = measure_variant(value, limit);
		if (size <= limit) {
			line[5] = value;
			room -= size;
		} else {
			line[2] = HINT_TOO_LARGE;
			line[3] = "";
		}
	}
	return encoded;
}

void ScriptDebuggerRemote::_send_inspected_object(ObjectID p_id) {
	const ObjectHolder holder(p_id);
	Object *object = holder.get();
	if (!object) {
		return;
	}
	const ObjectGuard guard(object);
	List<Entry> entries;
	if (!list_script(object, entries)) {
		return;
	}
	if (const Node *node = Object::cast_to<Node>(object)) {
		entries.push_front(Entry("Node/path", node->is_inside_tree() ? Variant(node->get_path()) : Variant("[Orphan]")));
	} else if (Script *script = Object::cast_to<Script>(object)) {
		HashMap<StringName, Variant> constants;
		script->get_constants(&constants);
		for (const auto &[name, value] : constants) {
			entries.push_front(make_constant("", name, value));
		}
	}
	List<PropertyInfo> properties;
	object->get_property_list(&properties, true);
	for (const PropertyInfo &property : properties) {
		if (guard && property.usage & (PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_CATEGORY)) {
			entries.push_back(Entry(property, object->get(property.name)));
		}
	}
	if (guard) {
		link.send("message:inspect_object", { p_id, object->get_class(), encode_entries(entries) });
	}
}

void ScriptDebuggerRemote::_apply_object_property(ObjectID p_id, const String &p_name, const Variant &p_value) {
	if (const ObjectHolder object{ p_id }) {
		// Members are listed below the file that declares them.
		object->set(p_name.begins_with("Members/") ? p_name.get_file() : p_name, p_value);
	}
}

void ScriptDebuggerRemote::_send_video_mem_report() {
	List<VisualServer::TextureInfo> textures;
	VisualServer::get_singleton()->texture_debug_usage(&textures);
	struct LargestFirst {
		bool operator()(const VisualServer::TextureInfo &p_a, const VisualServer::TextureInfo &p_b) const {
			return p_a.bytes == p_b.bytes ? p_a.texture < p_b.texture : p_a.bytes > p_b.bytes;
		}
	};
	textures.sort_custom<LargestFirst>();
	Array rows;
	for (const VisualServer::TextureInfo &texture : textures) {
		const String size = itos(texture.width) + "x" + itos(texture.height) + (texture.depth ? "x" + itos(texture.depth) : String());
		rows.append_array({ texture.path, "Texture", size + " " + Image::get_format_name(texture.format), texture.bytes });
	}
	link.send("message:video_mem", rows);
}

void ScriptDebuggerRemote::_save_node(ObjectID p_id, const String &p_path) {
	Node *node = Object::cast_to<Node>(ObjectDB::get_instance(p_id));
	FAIL_IF(!node);
	const Ref<PackedScene> scene(memnew(PackedScene));
	if (scene->pack(node) == OK) {
		ResourceSaver::save(p_path, scene);
	}
}
