/*
 * Takes events in coordinates of the window, drops those meant for other viewports, converts the
 * rest and hands them on. An event goes through input() to the nodes of the input group and then
 * to the gui; in unhandled_input() it goes to the groups for unhandled input and, if nobody takes
 * it, waits in picking_queue for the next picking pass. Whether it is handled is kept in the
 * viewport or in the tree, depending on handle_input_locally. Nodes that are called may free the
 * viewport or take it out of the tree, so both are checked before its members are used again.
 */
#include "core/input/input.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/containers/viewport_container.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

// Touches, joypads and actions belong to no window; the main viewport takes them, with the mouse events that are made of touches. A key or
// mouse event without a window comes from one that must be silent while another one has all input.
bool Viewport::_is_input_for_me(const InputEvent *p_event) const {
	if (p_event->hvk_get_win_rid() == win_rid) {
		return true;
	}
	// Mouse events of device -1 are those made of touches, so they don't need a window. A joypad
	// event without one thus reaches the main viewport, but a real mouse event doesn't.
	const bool needs_window = cast_to<InputEventKey>(p_event) || (cast_to<InputEventMouse>(p_event) && p_event->get_device() != -1);
	return main_viewport && !needs_window && !p_event->hvk_get_win_rid().is_valid();
}

// Tools may run a tree without input.
bool Viewport::is_mouse_captured() {
	const Input *input = Input::get_singleton();
	return input && input->get_mouse_mode() == Input::MOUSE_MODE_CAPTURED;
}

void Viewport::_vp_input(const Ref<InputEvent> &p_event) {
	if (p_event.is_null()) {
		return;
	}
	if (_is_input_for_me(p_event.ptr()) && !gui_disable_input && _is_attached_to_screen()) {
		input(_event_to_viewport(p_event));
	} else {
		// The gui is told of events that the viewport doesn't take, too, and gets them
		// unconverted.
		gui->miss_event(p_event);
	}
}

void Viewport::_vp_unhandled_input(const Ref<InputEvent> &p_event) {
	if (p_event.is_null() || gui_disable_input || !_is_attached_to_screen()) {
		return;
	}
	const RID window = p_event->hvk_get_win_rid();
	if (!window.is_valid() || window == win_rid) {
		unhandled_input(_event_to_viewport(p_event));
	}
}

void Viewport::set_disable_input(bool p_disable) {
	const bool is_new = gui_disable_input != p_disable;
	// Set before end_input(), so that whatever this sets off finds input disabled already.
	// Disabling twice ends it only once.
	gui_disable_input = p_disable;
	if (is_new && p_disable) {
		gui->end_input();
	}
}

void Viewport::_vp_input_text(const String &p_text) { gui->input_text(p_text); }

void Viewport::input(const Ref<InputEvent> &p_local_event) {
	FAIL_IF(!is_inside_tree());
	FAIL_IF(p_local_event.is_null());
	const ObjectGuard guard(this);
	// The sender may drop its reference meanwhile.
	const Ref<InputEvent> event = p_local_event;
	// The local flag belongs to one event, so each starts unhandled. The flag of the tree isn't
	// reset here, which is why it is asked before the group is called.
	locally_handled = false;
	if (!is_input_handled()) {
		// A copy, since the member goes with the viewport if a node of the group frees it during
		// the call.
		const StringName group = input_group;
		get_tree()->_call_input_pause(group, SceneStringNames::get_singleton()->_input, event);
	}
	// The guard has to be asked first; the other two checks already read the viewport.
	if (guard && is_inside_tree() && !is_input_handled()) {
		gui->_gui_input_event(event);
	}
}

void Viewport::unhandled_input(const Ref<InputEvent> &p_local_event) {
	FAIL_IF(!is_inside_tree());
	FAIL_IF(p_local_event.is_null());
	const ObjectGuard guard(this);
	const Ref<InputEvent> event = p_local_event;
	// The tree, the names and both groups are fetched before any node is called: the second call
	// is made even if the first one has freed the viewport or taken it out of the tree.
	SceneTree *tree = get_tree();
	const SceneStringNames &names = *SceneStringNames::get_singleton();
	const StringName group = unhandled_input_group, key_group = unhandled_key_input_group;
	tree->_call_input_pause(group, names._unhandled_input, event);
	const bool is_key = cast_to<InputEventKey>(event.ptr());
	if (!tree->is_input_handled() && is_key) {
		tree->_call_input_pause(key_group, names._unhandled_key_input, event);
	}
	if (!guard || !physics_object_picking || tree->is_input_handled() || is_mouse_captured()) {
		return;
	}
	// Joypad events and actions have no place to pick at. Keys have none either, but are queued
	// because a pass takes the state of the modifiers from them.
	if (!is_key && !cast_to<InputEventMouse>(event.ptr()) && !cast_to<InputEventScreenDrag>(event.ptr()) &&
			!cast_to<InputEventScreenTouch>(event.ptr())) {
		return;
	}
	if (_misses_container(event.ptr())) {
		return;
	}
	// While the viewport is paused and no passes are made during a pause, clicks must not pile up
	// and reach objects later.
	if (is_inside_tree() && !can_process() && !_picks_during_pause()) {
		_pass_over_pick(event);
	} else {
		picking_queue.push_back({ event });
	}
}

void Viewport::set_input_as_handled() {
	const ObjectGuard guard(this);
	// Whoever handled the event covers the objects below, so hovering ends and waiting events
	// hover no more. Objects are told of it and may free the viewport, hence the guard.
	release_pick_hover(false);
	if (!guard) {
		return;
	}
	if (handle_input_locally) {
		locally_handled = true;
	} else {
		// Without local handling, the flag lives in the tree, so there has to be one.
		FAIL_IF(!is_inside_tree());
		get_tree()->set_input_as_handled();
	}
}

bool Viewport::is_input_handled() const {
	if (handle_input_locally) {
		return locally_handled;
	}
	FAIL_IF_V(!is_inside_tree(), false);
	return get_tree()->is_input_handled();
}

// From pixels of the window.
Transform2D Viewport::_window_to_viewport_transform() const {
	Transform2D attach;
	const Rect2 &rect = screen_attach_rect;
	// An empty rectangle means no scaling, and would divide by zero.
	if (rect.size.x != 0 && rect.size.y != 0) {
		const Vector2 scale = size / rect.size;
		// A viewport of 200x100 shown at (50, 0) with 400x200 has a scale of 0.5 and an origin of
		// (-25, 0), so (250, 100) in the window becomes (100, 50).
		attach = Transform2D(Vector2(scale.x, 0), Vector2(0, scale.y), -rect.position * scale);
	}
	return get_final_transform().affine_inverse() * attach;
}

// Where the node lies that shows the viewport.
Vector2 Viewport::_parent_window_offset() const {
	static const StringName get_global_position = StringName::create_static("get_global_position");
	Node *shown_by = get_parent();
	// Asked by name, so any type of parent with such a method will do; without one the offset is
	// zero.
	return shown_by && shown_by->has_method(get_global_position) ? Vector2(shown_by->call(get_global_position)) : Vector2();
}

Ref<InputEvent> Viewport::_event_to_viewport(const Ref<InputEvent> &p_event) const {
	return p_event->xformed_by(_window_to_viewport_transform(), -_parent_window_offset());
}

Vector2 Viewport::get_mouse_position() const {
	const ViewportContainer *container = cast_to<ViewportContainer>(get_parent());
	// Inside a container, the outer viewport is asked first, which may itself be in a container.
	// Its answer is taken back through the container's transform before the viewport's own.
	if (container && container->is_inside_tree() && !_is_attached_to_screen()) {
		const Vector2 outside = container->get_viewport()->get_mouse_position();
		return _window_to_viewport_transform().xform(container->get_viewports_transform().affine_inverse().xform(outside));
	}
	const Input *input = Input::get_singleton();
	// Without an Input singleton the answer is the zero vector.
	return input ? _window_to_viewport_transform().xform(input->get_mouse_position() - _parent_window_offset()) : Vector2();
}

Vector2 Viewport::get_place_in_window(const Vector2 &p_point) const {
	const Vector2 place = get_final_transform().xform(p_point);
	if (_is_attached_to_screen()) {
		// With the numbers from _window_to_viewport_transform(), (100, 50) gives (50, 0) + (100,
		// 50) * 2 = (250, 100). A viewport without a size has no scale to divide by.
		return size.x == 0 || size.y == 0 ? Vector2() : screen_attach_rect.position + place * screen_attach_rect.size / size;
	}
	const ViewportContainer *container = cast_to<ViewportContainer>(get_parent());
	if (container && container->is_inside_tree()) {
		// Goes outwards one container at a time, until a viewport is attached to the screen or has
		// no container.
		return container->get_viewport()->get_place_in_window(container->get_viewports_transform().xform(place));
	}
	return place + _parent_window_offset();
}

void Viewport::warp_mouse(const Vector2 &p_to_position) { Input::get_singleton()->warp_mouse_position(get_place_in_window(p_to_position)); }

// From here on, the gui does the work and the viewport only passes calls on.
void Viewport::_gui_show_tooltip() { gui->_gui_show_tooltip(); }
void Viewport::_gui_remove_focus() { gui->_gui_remove_focus(); }
void Viewport::_post_gui_grab_click_focus() { gui->_post_gui_grab_click_focus(); }
void Viewport::_subwindow_visibility_changed() { gui->_subwindow_visibility_changed(); }
Control *Viewport::get_modal_stack_top() const { return gui->get_modal_stack_top(); }
bool Viewport::gui_has_modal_stack() const { return gui->gui_has_modal_stack(); }
Variant Viewport::gui_get_drag_data() const { return gui->gui_get_drag_data(); }
bool Viewport::gui_is_dragging() const { return gui->gui_is_dragging(); }
