/*
 * Implements the nodes that hand a script something from its surroundings: an engine singleton, a
 * node, the scene tree, a resource path or its own object. The singleton and the path are fixed
 * when the instance is created and served as constants. The others start from the script's owner
 * at each step, so they follow changes in the scene. The estimate methods tell the editor what
 * class to expect without running the script.
 */
#include "modules/visual_script/nodes/scene_access.h"

#include "core/engine/engine.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"

// Engine singleton

VisualScriptNodeInstance *QNRVisualScriptEngineSingleton::create_node_instance(VisualScriptInstance *p_instance) {
	// The lookup happens once, here, and the result is served as a constant. A singleton that is
	// registered or replaced later is not picked up by this instance.
	return memnew(VisualScriptNodeInstanceConstant(Engine::get_singleton()->get_singleton_object(singleton)));
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptEngineSingleton::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	OutputTypeEstimate estimate;
	estimate.type = Variant::OBJECT;
	// An unknown name still counts as an object, just without class or script. With a live
	// singleton both are taken from the object itself, so a scripted singleton brings its script
	// along.
	if (const Object *object = Engine::get_singleton()->get_singleton_object(singleton)) {
		estimate.class_name = object->get_class();
		estimate.script = Ref<Script>(object->get_script());
	}
	return estimate;
}

void QNRVisualScriptEngineSingleton::validate_property_info(PropertyInfo &r_property) const {
	// Short names that scripts know besides the full ones.
	static constexpr const char *ABBREVIATIONS[] = { "VS", "PS", "PS2D", "AS", "TS", "SS", "SS2D" };
	List<Engine::Singleton> singletons;
	Engine::get_singleton()->get_singletons(&singletons);
	List<StringName> names;
	for (const Engine::Singleton &entry : singletons) {
		// Whole names are compared, so "PS" is left out of the choices but a longer name starting
		// with it is not. This affects only the list, as set_singleton accepts the short names,
		// too.
		if (std::none_of(std::begin(ABBREVIATIONS), std::end(ABBREVIATIONS), [&](const char *p_name) { return entry.name == p_name; })) {
			names.push_back(entry.name);
		}
	}
	r_property.hint = PROPERTY_HINT_ENUM;
	r_property.hint_string = join_names(names);
}

void QNRVisualScriptEngineSingleton::set_singleton(const String &p_name) {
	// The name is not checked, so it may be one that no singleton has; estimate_output_type allows
	// for that.
	singleton = p_name;
	ports_changed_notify();
}

void QNRVisualScriptEngineSingleton::_bind_methods() {
	ClassDB::bind_method({ "set_singleton", "name" }, &QNRVisualScriptEngineSingleton::set_singleton);
	ClassDB::bind_method({ "get_singleton" }, &QNRVisualScriptEngineSingleton::get_singleton);
	// The property is called "constant" although its accessors speak of a singleton. Stored
	// scripts use that name, so changing it would lose their setting.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "constant"), "set_singleton", "get_singleton");
}

// Scene node

class VisualScriptNodeInstanceSceneNode : public VisualScriptNodeInstance {
public:
	// Points to the running script and is not owned here. It has no initial value and must be set
	// before the first step.
	VisualScriptInstance *instance;
	NodePath path;

	int step(const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) override {
		// The path is resolved at each step, so a node that was replaced under the same path is
		// found. When there is none, the output stays untouched and find_node has the error
		// arguments to report it.
		if (const Node *node = find_node(instance, path, r_error, r_error_text)) {
			*p_outputs[0] = node;
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSceneNode::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSceneNode *instance = memnew(VisualScriptNodeInstanceSceneNode);
	// The local variable is the node's runtime object, while its field of the same name is the
	// script instance.
	instance->instance = p_instance;
	instance->path = path;
	return instance;
}

PropertyInfo QNRVisualScriptSceneNode::get_output_value_port_info(int p_port) const {
	const String name = path.simplified();
	// A path to the owner itself simplifies to ".", which would say little as a port label, so the
	// label is left empty.
	return PropertyInfo(Variant::OBJECT, name == "." ? String() : name);
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptSceneNode::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	// The path is not looked up here, so nothing more exact than the base class Node can be
	// promised.
	return { Variant::OBJECT, "Node", Ref<Script>() };
}

void QNRVisualScriptSceneNode::set_node_path(const NodePath &p_path) {
	path = p_path;
	ports_changed_notify();
}

void QNRVisualScriptSceneNode::_bind_methods() {
	ClassDB::bind_method({ "set_node_path", "path" }, &QNRVisualScriptSceneNode::set_node_path);
	ClassDB::bind_method({ "get_node_path" }, &QNRVisualScriptSceneNode::get_node_path);
	// Has to come before the "hvk_unknown" property below, which refers to the flag's accessors by
	// name.
	bind_unknown_flag<QNRVisualScriptSceneNode>();
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "node_path", PropertyHint(VISUAL_SCRIPT_HINT_NODE_PATH)), "set_node_path", "get_node_path");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hvk_unknown", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "hvk_set_unknown",
			"hvk_get_unknown");
}

// Scene tree

class VisualScriptNodeInstanceSceneTree : public VisualScriptNodeInstance {
public:
	VisualScriptInstance *instance;

	int step(const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) override {
		// The cast also gives null for a null owner, so one check covers a missing owner and one
		// that is no Node.
		const Node *node = Object::cast_to<Node>(instance->get_owner());
		if (!node) {
			return fail_step(r_error, r_error_text, "Base object is not a Node!");
		}
		// Asked for at each step, because the owner can enter or leave the tree while the script
		// lives. Outside the tree this is an error, not a null output.
		const SceneTree *tree = node->get_tree();
		if (!tree) {
			return fail_step(r_error, r_error_text, "Attempt to get SceneTree while node is not in the active tree.");
		}
		*p_outputs[0] = tree;
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSceneTree::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSceneTree *instance = memnew(VisualScriptNodeInstanceSceneTree);
	instance->instance = p_instance;
	return instance;
}

PropertyInfo QNRVisualScriptSceneTree::get_output_value_port_info(int p_port) const {
	return PropertyInfo(Variant::OBJECT, "Scene Tree", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), "SceneTree");
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptSceneTree::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	// Unlike a node path, this result has one known class, so the estimate can name it exactly.
	return { Variant::OBJECT, "SceneTree", Ref<Script>() };
}

// Resource path

VisualScriptNodeInstance *QNRVisualScriptResourcePath::create_node_instance(VisualScriptInstance *p_instance) {
	// The output is the path as text; nothing is loaded. Like the singleton it is fixed at this
	// point, so a later set_resource_path needs a new instance.
	return memnew(VisualScriptNodeInstanceConstant(path));
}

void QNRVisualScriptResourcePath::set_resource_path(const String &p_path) {
	path = p_path;
	ports_changed_notify();
}

void QNRVisualScriptResourcePath::_bind_methods() {
	ClassDB::bind_method({ "set_resource_path", "path" }, &QNRVisualScriptResourcePath::set_resource_path);
	ClassDB::bind_method({ "get_resource_path" }, &QNRVisualScriptResourcePath::get_resource_path);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "path", PROPERTY_HINT_FILE), "set_resource_path", "get_resource_path");
}

// Self

class VisualScriptNodeInstanceSelf : public VisualScriptNodeInstance {
public:
	VisualScriptInstance *instance;

	// Reports no error: if the script has no owner, the output is simply a null object.
	int step(const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &, String &) override {
		*p_outputs[0] = instance->get_owner();
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSelf::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceSelf *instance = memnew(VisualScriptNodeInstanceSelf);
	instance->instance = p_instance;
	return instance;
}

PropertyInfo QNRVisualScriptSelf::get_output_value_port_info(int p_port) const {
	const Ref<QNRVisualScript> script = get_visual_script();
	// The label is the class that the script extends, or "instance" while the node belongs to no
	// script.
	return PropertyInfo(Variant::OBJECT, script.is_valid() ? String(script->get_instance_base_type()) : "instance");
}

QNRVisualScriptNode::OutputTypeEstimate QNRVisualScriptSelf::estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const {
	const Ref<QNRVisualScript> script = get_visual_script();
	// Passing the script along as well as the base class lets the editor know members that only
	// the script declares. Without a script the estimate falls back to Object.
	return { Variant::OBJECT, script.is_valid() ? script->get_instance_base_type() : StringName("Object"), script };
}
