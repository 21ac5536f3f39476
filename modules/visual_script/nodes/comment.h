// A note in the graph. It does nothing.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

class QNRVisualScriptComment : public VisualScriptValueNode {
	// Names QNRVisualScriptNode as the parent, not the direct C++ base, so the class chain that
	// the object system knows passes over VisualScriptValueNode.
	OBJECT_CLASS(QNRVisualScriptComment, QNRVisualScriptNode);

	// Serves as the node's caption, while description is its text, so both setters change what the
	// graph displays.
	String title = "Comment";
	String description;
	// Of the frame that an editor draws.
	Vector2 size = Vector2(150, 150);

protected:
	static void _bind_methods();

public:
	// With no output port there is nothing to describe, hence the empty info below.
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(); }
	String get_caption() const override { return title; }
	String get_text() const override { return description; }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_title(const String &p_title) { change_setting(this, title, p_title); }
	String get_title() const { return title; }
	void set_description(const String &p_description) { change_setting(this, description, p_description); }
	String get_description() const { return description; }
	void set_size(const Vector2 &p_size) { change_setting(this, size, p_size); }
	Vector2 get_size() const { return size; }
};
