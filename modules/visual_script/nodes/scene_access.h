// What surrounds a running script: singletons, nodes, the tree, files, and the object that has it.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// Gives a script single values from its surroundings: an engine singleton, a node found by path,
// the scene tree, a resource path or the owner object. The classes here are the editable side:
// they describe the output port, carry the caption and hold the setting, if there is one. When the
// script is instantiated, create_node_instance() makes the separate object that delivers the value
// at run time. Except for the resource path, they also override estimate_output_type(), so that a
// more exact type than the declared one can be worked out.
class QNRVisualScriptEngineSingleton : public VisualScriptValueNode {
	// The class system is told that the parent is QNRVisualScriptNode, although the C++ base is
	// VisualScriptValueNode. The other classes here do the same.
	OBJECT_CLASS(QNRVisualScriptEngineSingleton, QNRVisualScriptNode);

	String singleton;

protected:
	static void _bind_methods();

public:
	// The singleton's name doubles as the label of the port, so the label follows the setting.
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(Variant::OBJECT, singleton); }
	String get_caption() const override { return "Get Engine Singleton"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;
	// All properties offer the singletons, whatever they are.
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_singleton(const String &p_name);
	String get_singleton() { return singleton; }
};

class QNRVisualScriptSceneNode : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptSceneNode, QNRVisualScriptNode);

	// From the object that has the script.
	NodePath path = NodePath(".");

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Get Scene Node"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;

	// With the initial path "." the node gives the object that has the script, as long as no other
	// path is set.
	void set_node_path(const NodePath &p_path);
	NodePath get_node_path() { return path; }
};

// Has no setting, and therefore no _bind_methods() of its own.
class QNRVisualScriptSceneTree : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptSceneTree, QNRVisualScriptNode);

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Get Scene Tree"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;
};

// Only the path; nothing is loaded.
class QNRVisualScriptResourcePath : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptResourcePath, QNRVisualScriptNode);

	String path;

protected:
	static void _bind_methods();

public:
	// The type is STRING whatever the path is, and the path itself serves as the port's label.
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(Variant::STRING, path); }
	String get_caption() const override { return "Resource Path"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_resource_path(const String &p_path);
	String get_resource_path() { return path; }
};

class QNRVisualScriptSelf : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptSelf, QNRVisualScriptNode);

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	String get_caption() const override { return "Get Self"; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;
};
