/*
 * Answers what the mouse asks of a control: whether a point hits it, what it drags and accepts,
 * and how it becomes modal. A script on the control may answer for it, and drag questions go to a
 * forwarding target first, if one is set. The drag and the modal stack concern several controls,
 * so they are left to the viewport's GUI, which can be reached only while the control is in the
 * tree.
 */
#include "core/engine/engine.h"
#include "core/object/object_guard.h"
#include "core/script/script_language.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/scene_string_names.h"
#include "scene/viewport/viewport.h"

static const SceneStringNames &names() { return *SceneStringNames::get_singleton(); }

void Control::set_mouse_filter(MouseFilter p_filter) {
	FAIL_INDEX(p_filter, 3);
	data.mouse_filter = p_filter;
}

void Control::accept_event() {
	if (is_inside_tree()) {
		get_viewport()->get_gui()._gui_accept_event();
	}
}

bool Control::has_point(const Point2 &p_point) const {
	if (ScriptInstance *instance = get_script_instance()) {
		const Variant point = p_point;
		const Variant *args[] = { &point };
		Variant::CallError error;
		const Variant result = instance->call(names().has_point, args, 1, error);
		if (error.error == Variant::CallError::CALL_OK) {
			return result;
		}
	}
	// Also decides when the script's call failed. Left and top edges are inside, right and bottom
	// ones aren't: at a width of 100, x = 99.5 hits and x = 100 misses.
	return p_point.x >= 0 && p_point.y >= 0 && p_point.x < data.cached_size.x && p_point.y < data.cached_size.y;
}

bool Control::clips_input() const {
	ScriptInstance *instance = get_script_instance();
	return instance && bool(instance->call(names()._clips_input));
}

void Control::set_default_cursor_shape(CursorShape p_shape) {
	FAIL_INDEX(int(p_shape), CURSOR_MAX);
	data.default_cursor = p_shape;
}

void Control::warp_mouse(const Point2 &p_to_position) {
	FAIL_IF(!is_inside_tree());
	get_viewport()->warp_mouse(get_global_transform_with_canvas().xform(p_to_position));
}

bool Control::holds_mouse_focus() const { return is_inside_tree() && get_viewport()->get_gui()._gui_is_mouse_focus(this); }

Control *Control::make_custom_tooltip(const String &p_text) const {
	static const StringName method = StringName::create_static("_make_custom_tooltip");
	ScriptInstance *instance = get_script_instance();
	return instance ? cast_to<Control>(instance->call(method, p_text).operator Object *()) : nullptr;
}

// Kept as an id, since the target may be freed while this control still names it.
// _ask_about_drag() looks it up for each question.
void Control::set_drag_forwarding(Control *p_target) { data.drag_owner = p_target ? p_target->get_instance_id() : 0; }

// Of the target that stands in for this control, or of its own script.
Variant Control::_ask_about_drag(
		const StringName &p_own, const StringName &p_forwarded, const Point2 &p_position, const Variant *p_data) const {
	const Variant position = p_position;
	const Variant self = const_cast<Control *>(this);
	const Variant *args[3] = { &position };
	int arg_count = 1;
	if (p_data) {
		args[arg_count++] = p_data;
	}
	Variant::CallError error;
	// The target gets this control as the last argument: after the position for get_drag_data_fw,
	// after position and data for the other two. While it lives, the control's own script isn't
	// asked.
	if (ObjectHolder target{ data.drag_owner }) {
		args[arg_count++] = &self;
		return target->call(p_forwarded, args, arg_count, error);
	}
	if (ScriptInstance *instance = get_script_instance()) {
		const Variant result = instance->call(p_own, args, arg_count, error);
		if (error.error == Variant::CallError::CALL_OK) {
			return result;
		}
	}
	// Nil reads as nothing to drag in get_drag_data() and as false in can_drop_data().
	return Variant();
}

Variant Control::get_drag_data(const Point2 &p_position) {
	static const StringName forwarded = StringName::create_static("get_drag_data_fw");
	return _ask_about_drag(names().get_drag_data, forwarded, p_position, nullptr);
}

bool Control::can_drop_data(const Point2 &p_position, const Variant &p_data) const {
	static const StringName forwarded = StringName::create_static("can_drop_data_fw");
	return _ask_about_drag(names().can_drop_data, forwarded, p_position, &p_data);
}

void Control::drop_data(const Point2 &p_position, const Variant &p_data) {
	static const StringName forwarded = StringName::create_static("drop_data_fw");
	_ask_about_drag(names().drop_data, forwarded, p_position, &p_data);
}

void Control::set_drag_preview(Control *p_control) {
	FAIL_IF(!is_inside_tree());
	FAIL_IF(!get_viewport()->gui_is_dragging());
	get_viewport()->get_gui()._gui_set_drag_preview(this, p_control);
}

void Control::force_drag(const Variant &p_data, Control *p_preview) {
	FAIL_IF(!is_inside_tree());
	// Nil is what get_drag_data() gives for no drag, so it can't be dragged itself.
	FAIL_IF(p_data.get_type() == Variant::NIL);
	get_viewport()->get_gui()._gui_force_drag(this, p_data, p_preview);
}

void Control::show_modal(bool p_exclusive) {
	FAIL_IF(!is_inside_tree());
	FAIL_IF(!data.SI);
	// Each of these calls may take the control away.
	const ObjectGuard guard(this);
	// A visible control is hidden first, so that show() makes a real change.
	if (is_visible_in_tree()) {
		hide();
	}
	if (!guard || !data.SI) {
		return;
	}
	FAIL_IF(data.MI != 0);
	show();
	if (guard) {
		raise();
	}
	// Handlers of show() and raise() may have freed the control, moved it or made it modal
	// already, so everything is tested again. The fields are filled before the GUI gets the
	// control.
	if (guard && data.SI && !data.MI) {
		data.modal_exclusive = p_exclusive;
		data.modal_frame = Engine::get_singleton()->get_frames_drawn();
		get_viewport()->get_gui()._gui_show_modal(this);
	}
}

void Control::_modal_stack_remove() {
	FAIL_IF(!is_inside_tree());
	// Both fields are cleared before the GUI is called, so a second call from within finds no
	// data.MI and does nothing.
	if (data.MI) {
		const ObjectID previous_owner = std::exchange(data.modal_prev_focus_owner, 0);
		get_viewport()->get_gui()._gui_remove_from_modal_stack(std::exchange(data.MI, nullptr), previous_owner);
	}
}

bool Control::is_modal_on_top() const { return is_inside_tree() && get_viewport()->get_gui()._gui_is_modal_on_top(this); }

bool Control::is_toplevel_in_tree() const { return is_inside_tree() && !data.parent_canvas_item && !data.RI && is_set_as_toplevel(); }

Control *Control::get_root_parent_control() const {
	const Control *root = nullptr;
	// Goes up through 2D nodes as well and remembers the last control passed. As it starts with
	// this control, the result is never null.
	for (const CanvasItem *item = this; item; item = item->get_parent_item()) {
		if (const Control *control = cast_to<Control>(item)) {
			root = control;
			if (control->data.RI || control->data.MI || control->is_toplevel_in_tree()) {
				break;
			}
		}
	}
	return const_cast<Control *>(root);
}
