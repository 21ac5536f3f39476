/*
 * Turns touches of the screen into presses of an input action. `_input` sorts the events: lifting
 * the holding finger releases, a new touch that hits presses, and with `passby_press` set
 * `_follow_finger` compares the finger's place with the current state. Both ways end in
 * `_press_button` and `_release_button`, which alone change `held_finger` and the set of held
 * buttons that all buttons share. That set decides which release really ends an action. Leaving
 * the tree, a pause and hiding let go of a held button too.
 */
#include "scene/2d/touch_screen_button.h"

#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

#include <algorithm>

// Several may hold one action, which lasts until the last of them is let go.
static Set<const TouchScreenButton *> held_buttons;

// Half extents of 0.5 make the probe a square one unit wide. They are set only while there is a
// physics server; the probe itself is made either way.
TouchScreenButton::TouchScreenButton() : touch_probe(memnew(RectangleShape2D)) {
	if (Physics2DServer::get_singleton()) {
		touch_probe->set_extents(Vector2(0.5f, 0.5f));
	}
}

bool TouchScreenButton::_is_active() const {
	return visibility_mode != VISIBILITY_TOUCHSCREEN_ONLY || OS::get_singleton()->has_touchscreen_ui_hint();
}

void TouchScreenButton::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (_is_active()) {
				update();
				set_process_input(is_visible_in_tree());
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			// Releasing also takes the button out of `held_buttons`, which keeps bare pointers.
			// The argument leaves out the event and the signal, so that only the state in `Input`
			// is put right.
			if (is_pressed()) {
				_release_button(true);
			}
			break;
		case NOTIFICATION_PAUSED:
			if (is_pressed()) {
				_release_button();
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			set_process_input(is_visible_in_tree());
			// A hidden button gets no more input and wouldn't hear of the finger being lifted, so
			// it has to let go now.
			if (is_pressed() && !is_visible_in_tree()) {
				_release_button();
			}
			break;
		case NOTIFICATION_DRAW:
			if (is_inside_tree() && _is_active()) {
				_draw_button();
			}
			break;
	}
}

// The picture goes before the shape. Half of this size is the offset of a centered shape: a
// picture of 64 by 32 puts it at (32, 16).
Vector2 TouchScreenButton::_get_size() const {
	if (texture.is_valid()) {
		return texture->get_size();
	}
	return shape.is_valid() ? shape->get_rect().size : Vector2();
}

void TouchScreenButton::_draw_button() {
	const Ref<Texture> &picture = is_pressed() && texture_pressed.is_valid() ? texture_pressed : texture;
	if (picture.is_valid()) {
		draw_texture(picture, Vector2());
	}
	if (shape_visible && shape.is_valid() && get_tree()->is_debugging_collisions_hint()) {
		draw_set_transform_matrix(Transform2D(0, _get_shape_offset()));
		shape->draw(get_canvas_item(), get_tree()->get_collision_debug_color());
	}
}

void TouchScreenButton::_input(const Ref<InputEvent> &p_event) {
	if (!get_tree() || p_event.is_null() || p_event->get_device() != 0) {
		return;
	}
	FAIL_IF(!is_visible_in_tree());
	const InputEventScreenTouch *touch = cast_to<InputEventScreenTouch>(p_event.ptr());
	// A lifted finger is handled first and its place isn't looked at, so the button is let go
	// wherever the finger ends. Another finger's lifting ends here without effect.
	if (touch && !touch->is_pressed()) {
		if (is_pressed() && touch->get_index() == held_finger) {
			_release_button();
		}
	} else if (passby_press) {
		_follow_finger(p_event);
	} else if (touch && !is_pressed() && _touch_hits_button(touch->get_position())) {
		_press_button(touch->get_index());
	}
}

void TouchScreenButton::_follow_finger(const Ref<InputEvent> &p_event) {
	const InputEventScreenTouch *touch = cast_to<InputEventScreenTouch>(p_event.ptr());
	const InputEventScreenDrag *drag = cast_to<InputEventScreenDrag>(p_event.ptr());
	if (!touch && !drag) {
		return;
	}
	const int finger = touch ? touch->get_index() : drag->get_index();
	// While one finger holds the button the others don't count. Otherwise finger 1, dragged about
	// outside, would release the button under finger 0.
	if (is_pressed() && finger != held_finger) {
		return;
	}
	const bool is_inside = _touch_hits_button(touch ? touch->get_position() : drag->get_position());
	if (is_inside && !is_pressed()) {
		_press_button(finger);
	} else if (!is_inside && is_pressed()) {
		_release_button();
	}
}

bool TouchScreenButton::_touch_hits_button(const Vector2 &p_position) const {
	// From here on the place is in the node's own space, with the picture's corner at the origin.
	const Vector2 place = get_global_transform_with_canvas().affine_inverse().xform(p_position);
	// The probe is centered on its transform. Moved by half a unit, it covers the unit square that
	// starts at the touched point: for (10, 20) from 10 to 11 and from 20 to 21. A miss doesn't
	// end the search, as a mask may still say yes.
	if (shape.is_valid() && shape->collide(Transform2D(0, _get_shape_offset()), touch_probe, Transform2D(0, place + Vector2(0.5f, 0.5f)))) {
		return true;
	}
	if (bitmask.is_valid()) {
		// In a mask 32 wide, a touch at x = 31.6 is read from column 31. The rectangle is tested
		// first, so that no bit is asked for outside the mask.
		const Vector2 size = bitmask->get_size();
		// The mask rounds; what is left of the last row and column belongs to them.
		return Rect2(Vector2(), size).has_point(place) && bitmask->get_bit(Vector2(MIN(place.x, size.x - 1), MIN(place.y, size.y - 1)));
	}
	// The picture counts only with neither shape nor mask, so a touch that misses the shape isn't
	// accepted for hitting the picture.
	return shape.is_null() && texture.is_valid() && Rect2(Vector2(), texture->get_size()).has_point(place);
}

// Tells nodes that wait for events rather than ask `Input`. It needs the tree, and a handler may
// free the button, so callers hold a guard.
void TouchScreenButton::_send_action(bool p_pressed) const {
	const Ref<InputEventAction> event(memnew(InputEventAction));
	event->set_action(pressed_action);
	event->set_pressed(p_pressed);
	get_tree()->input_event(event);
}

void TouchScreenButton::_press_button(int p_finger) {
	// The state is set before anyone is told, so that receivers already find the button pressed.
	held_finger = p_finger;
	pressed_action = action;
	held_buttons.insert(this);
	const ObjectGuard guard(this);
	if (pressed_action != StringName()) {
		Input::get_singleton()->action_press(pressed_action);
		_send_action(true);
	}
	if (guard) {
		update();
		emit_signal("pressed");
	}
}

void TouchScreenButton::_release_button(bool p_exiting_tree) {
	held_finger = -1;
	held_buttons.erase(this);
	const ObjectGuard guard(this);
	// The button has left the set by now, or it would find itself. If two buttons hold `jump`, the
	// first release finds the other and leaves the action pressed; the second finds none and ends
	// it.
	const bool is_held_elsewhere = std::any_of(held_buttons.begin(), held_buttons.end(),
			[&](const TouchScreenButton *p_other) { return p_other->pressed_action == pressed_action; });
	if (pressed_action != StringName() && !is_held_elsewhere) {
		Input::get_singleton()->action_release(pressed_action);
		if (!p_exiting_tree) {
			_send_action(false);
		}
	}
	if (guard && !p_exiting_tree) {
		update();
		emit_signal("released");
	}
}

void TouchScreenButton::set_texture(const Ref<Texture> &p_texture) {
	texture = p_texture;
	update();
}

void TouchScreenButton::set_texture_pressed(const Ref<Texture> &p_texture) {
	texture_pressed = p_texture;
	update();
}

void TouchScreenButton::set_shape(const Ref<Shape2D> &p_shape) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// Disconnecting first keeps a shape that is no longer used from causing redraws, and lets the
	// same shape be set again without a second connection.
	if (shape.is_valid()) {
		shape->disconnect(changed, this, "update");
	}
	shape = p_shape;
	if (shape.is_valid()) {
		shape->connect(changed, this, "update");
	}
	update();
}

void TouchScreenButton::set_shape_centered(bool p_centered) {
	shape_centered = p_centered;
	update();
}

void TouchScreenButton::set_shape_visible(bool p_visible) {
	shape_visible = p_visible;
	update();
}

void TouchScreenButton::set_visibility_mode(VisibilityMode p_mode) {
	visibility_mode = p_mode;
	update();
}

void TouchScreenButton::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &TouchScreenButton::set_texture);
	ClassDB::bind_method({ "get_texture" }, &TouchScreenButton::get_texture);
	ClassDB::bind_method({ "set_texture_pressed", "texture_pressed" }, &TouchScreenButton::set_texture_pressed);
	ClassDB::bind_method({ "get_texture_pressed" }, &TouchScreenButton::get_texture_pressed);
	ClassDB::bind_method({ "set_bitmask", "bitmask" }, &TouchScreenButton::set_bitmask);
	ClassDB::bind_method({ "get_bitmask" }, &TouchScreenButton::get_bitmask);
	ClassDB::bind_method({ "set_shape", "shape" }, &TouchScreenButton::set_shape);
	ClassDB::bind_method({ "get_shape" }, &TouchScreenButton::get_shape);
	ClassDB::bind_method({ "set_shape_centered", "bool" }, &TouchScreenButton::set_shape_centered);
	ClassDB::bind_method({ "is_shape_centered" }, &TouchScreenButton::is_shape_centered);
	ClassDB::bind_method({ "set_shape_visible", "bool" }, &TouchScreenButton::set_shape_visible);
	ClassDB::bind_method({ "is_shape_visible" }, &TouchScreenButton::is_shape_visible);
	ClassDB::bind_method({ "set_action", "action" }, &TouchScreenButton::set_action);
	ClassDB::bind_method({ "get_action" }, &TouchScreenButton::get_action);
	ClassDB::bind_method({ "set_visibility_mode", "mode" }, &TouchScreenButton::set_visibility_mode);
	ClassDB::bind_method({ "get_visibility_mode" }, &TouchScreenButton::get_visibility_mode);
	ClassDB::bind_method({ "set_passby_press", "enabled" }, &TouchScreenButton::set_passby_press);
	ClassDB::bind_method({ "is_passby_press_enabled" }, &TouchScreenButton::is_passby_press_enabled);
	ClassDB::bind_method({ "is_pressed" }, &TouchScreenButton::is_pressed);
	ClassDB::bind_method({ "_input" }, &TouchScreenButton::_input);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "normal", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "pressed", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture_pressed", "get_texture_pressed");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "bitmask", PROPERTY_HINT_RESOURCE_TYPE, "BitMap"), "set_bitmask", "get_bitmask");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "shape", PROPERTY_HINT_RESOURCE_TYPE, "Shape2D"), "set_shape", "get_shape");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shape_centered"), "set_shape_centered", "is_shape_centered");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shape_visible"), "set_shape_visible", "is_shape_visible");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "passby_press"), "set_passby_press", "is_passby_press_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "action"), "set_action", "get_action");
	// The names in the hint follow the order of `VisibilityMode`: `Always` is 0, `TouchScreen
	// Only` is 1.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "visibility_mode", PROPERTY_HINT_ENUM, "Always,TouchScreen Only"), "set_visibility_mode",
			"get_visibility_mode");

	BIND_SIGNAL(MethodInfo("pressed"));
	BIND_SIGNAL(MethodInfo("released"));

	BIND_ENUM_CONSTANT(VISIBILITY_ALWAYS);
	BIND_ENUM_CONSTANT(VISIBILITY_TOUCHSCREEN_ONLY);
}
