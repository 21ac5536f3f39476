// What a part of the tree is seen through: it has a size, and its nodes' input comes through it. The root of a tree is one.
#pragma once

#include "scene/main/node.h"

class InputEvent;

class Viewport : public Node {
	OBJECT_CLASS(Viewport, Node);

	Vector2 size;
	// Content is drawn at this size instead, stretched to the viewport's own when `size_override_stretch` is set.
	bool size_override = false;
	bool size_override_stretch = false;
	Vector2 size_override_size;
	Vector2 size_override_margin;
	Rect2 to_screen_rect;

	// The tree calls these for every viewport; they reach the nodes that asked for input, last in tree order first.
	void _vp_input(const Ref<InputEvent> &p_event);
	void _vp_unhandled_input(const Ref<InputEvent> &p_event);
	void _vp_input_text(const String &p_text) {}

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_size(const Vector2 &p_size);
	Vector2 get_size() const { return size; }
	void set_size_override(bool p_enable, const Vector2 &p_size = Vector2(-1, -1), const Vector2 &p_margin = Vector2());
	bool is_size_override_enabled() const { return size_override; }
	Vector2 get_size_override() const { return size_override_size; }
	void set_size_override_stretch(bool p_enable) { size_override_stretch = p_enable; }
	bool is_size_override_stretch_enabled() const { return size_override_stretch; }
	// Where the viewport lies in its window.
	void set_attach_to_screen_rect(const Rect2 &p_rect) { to_screen_rect = p_rect; }
	Rect2 get_attach_to_screen_rect() const { return to_screen_rect; }
	// What its content sees.
	Rect2 get_visible_rect() const;
	void set_input_as_handled();
	bool is_input_handled() const;
};
