/*
 * Passes input events to the tree's groups for this viewport, turns window pixels into viewport
 * coordinates, and hands GUI requests on to `gui`. Whether an event is handled is kept by the
 * tree, not here, so outside the tree events are dropped and marking them does nothing. Mouse
 * positions go through one transform, and warping the mouse uses its inverse.
 */
#include "core/engine/os.h"
#include "core/input/input.h"
#include "core/input/input_event.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/tree/viewport.h"

void Viewport::_vp_input(const Ref<InputEvent> &p_event) {
	if (is_inside_tree()) {
		get_tree()->_call_input_pause(input_group, SceneStringNames::get_singleton()->_input, p_event);
	}
}

void Viewport::_vp_unhandled_input(const Ref<InputEvent> &p_event) {
	if (!is_inside_tree()) {
		return;
	}
	SceneTree *tree = get_tree();
	const SceneStringNames &names = *SceneStringNames::get_singleton();
	// Copied, since a handler run by the first call may free this viewport; from there on no
	// member is read.
	const StringName key_group = unhandled_key_input_group;
	tree->_call_input_pause(unhandled_input_group, names._unhandled_input, p_event);
	// Key events get a second round, through a group of their own, if the first round left them
	// unhandled.
	if (!tree->is_input_handled() && cast_to<InputEventKey>(p_event.ptr())) {
		tree->_call_input_pause(key_group, names._unhandled_key_input, p_event);
	}
}

void Viewport::_vp_input_text(const String &p_text) {}

void Viewport::input(const Ref<InputEvent> &p_local_event) { _vp_input(p_local_event); }
void Viewport::unhandled_input(const Ref<InputEvent> &p_local_event) { _vp_unhandled_input(p_local_event); }

void Viewport::set_input_as_handled() {
	if (is_inside_tree()) {
		get_tree()->set_input_as_handled();
	}
}

bool Viewport::is_input_handled() const { return is_inside_tree() && get_tree()->is_input_handled(); }

// From pixels of the window.
Transform2D Viewport::_window_to_viewport_transform() const {
	Transform2D attach;
	const Rect2 &rect = screen_attach_rect;
	if (rect.size.x != 0 && rect.size.y != 0) {
		// With a size of 400x300 shown in a rect of 800x600 at (100, 50), the scale is 0.5 and the
		// origin (-50, -25): window pixel (500, 350) becomes (200, 150). An empty rect would
		// divide by zero, so it leaves the identity.
		const Vector2 scale = size / rect.size;
		attach = Transform2D(Vector2(scale.x, 0), Vector2(0, scale.y), -rect.position * scale);
	}
	return get_final_transform().affine_inverse() * attach;
}

// Where the node lies that shows the viewport.
Vector2 Viewport::_parent_window_offset() const {
	static const StringName get_global_position = StringName::create_static("get_global_position");
	Node *shown_by = get_parent();
	return shown_by && shown_by->has_method(get_global_position) ? Vector2(shown_by->call(get_global_position)) : Vector2();
}

Vector2 Viewport::get_mouse_position() const {
	// The offset is in window pixels, so it comes off before the transform scales.
	return _window_to_viewport_transform().xform(Input::get_singleton()->get_mouse_position() - _parent_window_offset());
}

void Viewport::warp_mouse(const Vector2 &p_to_position) {
	Input::get_singleton()->warp_mouse_position(_window_to_viewport_transform().affine_inverse().xform(p_to_position));
}

void Viewport::_gui_show_tooltip() { gui->_gui_show_tooltip(); }
void Viewport::_gui_remove_focus() { gui->_gui_remove_focus(); }
void Viewport::_post_gui_grab_click_focus() { gui->_post_gui_grab_click_focus(); }
void Viewport::_subwindow_visibility_changed() { gui->_subwindow_visibility_changed(); }
Control *Viewport::get_modal_stack_top() const { return gui->get_modal_stack_top(); }
bool Viewport::gui_has_modal_stack() const { return gui->gui_has_modal_stack(); }
Variant Viewport::gui_get_drag_data() const { return gui->gui_get_drag_data(); }
bool Viewport::gui_is_dragging() const { return gui->gui_is_dragging(); }
