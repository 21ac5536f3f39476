// A button for fingers. While one holds it an action of the input map is pressed, so that a game needn't know of touches. What can be
// touched is a shape, a mask, or without both the picture's rectangle.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/textures/bit_map.h"

class TouchScreenButton : public Node2D {
	OBJECT_CLASS(TouchScreenButton, Node2D);

public:
	enum VisibilityMode : int {
		VISIBILITY_ALWAYS,
		VISIBILITY_TOUCHSCREEN_ONLY,
	};

private:
	Ref<Texture> texture;
	Ref<Texture> texture_pressed;
	Ref<BitMap> bitmask;
	Ref<Shape2D> shape;
	// The shape's origin is in the middle of the picture.
	bool shape_centered = true;
	// While collisions are debugged.
	bool shape_visible = true;
	// Stands for a touched point.
	Ref<RectangleShape2D> touch_probe;
	StringName action;
	// What was pressed must be released, even if the action was changed meanwhile.
	StringName pressed_action;
	// A finger may slide onto the button and off it.
	bool passby_press = false;
	// -1 for none.
	int held_finger = -1;
	VisibilityMode visibility_mode = VISIBILITY_ALWAYS;

	bool _is_active() const;
	Vector2 _get_size() const;
	Vector2 _get_shape_offset() const { return shape_centered ? _get_size() * 0.5f : Vector2(); }
	void _draw_button();
	void _input(const Ref<InputEvent> &p_event);
	void _follow_finger(const Ref<InputEvent> &p_event);
	bool _touch_hits_button(const Vector2 &p_position) const;
	void _send_action(bool p_pressed) const;
	void _press_button(int p_finger);
	void _release_button(bool p_exiting_tree = false);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	TouchScreenButton();

	void set_texture(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture() const { return texture; }
	void set_texture_pressed(const Ref<Texture> &p_texture);
	Ref<Texture> get_texture_pressed() const { return texture_pressed; }
	void set_bitmask(const Ref<BitMap> &p_bitmask) { bitmask = p_bitmask; }
	Ref<BitMap> get_bitmask() const { return bitmask; }
	void set_shape(const Ref<Shape2D> &p_shape);
	Ref<Shape2D> get_shape() const { return shape; }
	void set_shape_centered(bool p_centered);
	bool is_shape_centered() const { return shape_centered; }
	void set_shape_visible(bool p_visible);
	bool is_shape_visible() const { return shape_visible; }
	void set_action(const String &p_action) { action = p_action; }
	String get_action() const { return action; }
	void set_visibility_mode(VisibilityMode p_mode);
	VisibilityMode get_visibility_mode() const { return visibility_mode; }
	void set_passby_press(bool p_enabled) { passby_press = p_enabled; }
	bool is_passby_press_enabled() const { return passby_press; }
	bool is_pressed() const { return held_finger != -1; }

	Rect2 get_anchoring_rect() const override { return texture.is_valid() ? Rect2(Vector2(), texture->get_size()) : Rect2(); }
};
