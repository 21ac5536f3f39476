/*
 * Runs drag and drop between controls. Pointer motion collects in drag.accum until _try_drag asks
 * the pressed control and its parents for data; _gui_force_drag starts with data handed to it.
 * Meanwhile drag holds the data and the preview's id, and _move_drag_preview keeps the preview at
 * the pointer and in this viewport. _end_drag offers the data through _gui_drop, then clears the
 * state and tells the viewports. Handlers called on the way can free controls or the viewport,
 * hence the guards.
 */
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"

// Pixels that the pointer moves, with the left button held, before it drags.
static constexpr float DRAG_THRESHOLD = 10;

void ViewportGUI::_try_drag(const Ref<InputEventMouseMotion> &p_event) {
	drag.accum += p_event->get_relative();
	// The sum is a vector, not a path length: 6 right and 8 down is exactly 10 and does not drag
	// yet, and moving back shortens it.
	if (drag.accum.length() <= DRAG_THRESHOLD) {
		return;
	}
	// Set before a control is asked, so a refusal counts as an attempt too.
	drag.attempted = true;
	const ObjectGuard guard(viewport);
	for (CanvasItem *item = mouse_focus; item; item = item->get_parent_item()) {
		Control *control = Object::cast_to<Control>(item);
		if (!control) {
			continue;
		}
		const ObjectGuard control_guard(control);
		// Subtracting the sum leads back to where the pointer started, so the control is asked
		// about that point and not about where the pointer is now.
		const Vector2 pressed = control->get_global_transform_with_canvas().affine_inverse().xform(p_event->get_position() - drag.accum);
		drag.dragging = true;
		drag.data = control->get_drag_data(pressed);
		if (drag.data.get_type() != Variant::NIL) {
			break;
		}
		if (_get_drag_preview()) {
			PRINT_ERROR("Don't set a drag preview and return null data. Preview was deleted and drag request ignored.");
			_delete_drag_preview();
		}
		drag.dragging = false;
		if (!guard || !control_guard || control->get_mouse_filter() == Control::MOUSE_FILTER_STOP) {
			return;
		}
	}
	if (!guard) {
		// Data was given, but the viewport went meanwhile, so no DRAG_BEGIN is sent.
		_forget_drag();
	} else if (drag.data.get_type() != Variant::NIL) {
		mouse_focus = nullptr;
		mouse_focus_mask = 0;
		drag.preview_viewport = viewport->get_viewport_rid();
		drag.began_in = viewport->get_instance_id();
		_propagate_viewport_notification(viewport, Node::NOTIFICATION_DRAG_BEGIN);
	}
}

// Drops what is dragged on the control, if that takes it.
void ViewportGUI::_end_drag(Control *p_over, const Vector2 &p_position) {
	// Both ids are read first, because _forget_drag zeroes began_in and the drop can run code that
	// frees a viewport. Forgetting comes after _gui_drop, which still reads the data.
	const ObjectID here = viewport->get_instance_id();
	const ObjectID began_in = drag.began_in;
	if (p_over) {
		_gui_drop(p_over, p_position, false);
	}
	_forget_drag();
	const auto tell = [](ObjectID p_viewport) {
		if (Viewport *told = Object::cast_to<Viewport>(ObjectDB::get_instance(p_viewport))) {
			_propagate_viewport_notification(told, Node::NOTIFICATION_DRAG_END);
		}
	};
	tell(here);
	if (began_in != here) {
		tell(began_in);
	}
}

void ViewportGUI::_forget_drag() {
	drag.data = Variant();
	drag.dragging = false;
	drag.began_in = 0;
	_delete_drag_preview();
}

Control *ViewportGUI::_get_drag_preview() {
	return drag.preview_id ? Object::cast_to<Control>(ObjectDB::get_instance(drag.preview_id)) : nullptr;
}

void ViewportGUI::_delete_drag_preview() {
	if (Control *preview = _get_drag_preview()) {
		// Zeroed before the deletion, so code that runs during it finds no preview to delete
		// again.
		drag.preview_id = 0;
		memdelete(preview);
	}
}

void ViewportGUI::_move_drag_preview(const Vector2 &p_position) {
	Control *preview = _get_drag_preview();
	if (!preview) {
		return;
	}
	const ObjectGuard guard(viewport);
	const ObjectGuard preview_guard(preview);
	if (drag.preview_viewport != viewport->get_viewport_rid()) {
		drag.preview_viewport = viewport->get_viewport_rid();
		if (Node *parent = preview->get_parent()) {
			parent->remove_child(preview);
			if (guard && preview_guard) {
				viewport->add_child(preview);
			}
		}
	}
	if (preview_guard && preview->is_inside_tree()) {
		preview->set_position(preview->get_canvas_transform().affine_inverse().xform(p_position));
	}
}

void ViewportGUI::_gui_force_drag(Control *p_base, const Variant &p_data, Control *p_preview) {
	FAIL_IF(p_data.get_type() == Variant::NIL, "Drag data must be a value.");
	drag.dragging = drag.is_new = true;
	drag.data = p_data;
	mouse_focus = nullptr;
	if (p_preview) {
		_gui_set_drag_preview(p_base, p_preview);
	}
}

void ViewportGUI::_gui_set_drag_preview(Control *p_base, Control *p_control) {
	FAIL_NULL(p_control);
	FAIL_IF(!Object::cast_to<Control>((Object *)p_control));
	FAIL_IF(p_control->is_inside_tree());
	// The preview is added to the tree here and freed by _delete_drag_preview, so it must not
	// belong to another parent.
	FAIL_IF(p_control->get_parent() != 0);
	const ObjectGuard base_guard(p_base);
	_delete_drag_preview();
	if (!base_guard) {
		return;
	}
	drag.preview_id = p_control->get_instance_id();
	drag.preview_viewport = viewport->get_viewport_rid();
	p_control->set_as_toplevel(true);
	p_control->set_position(p_base->get_canvas_transform().affine_inverse().xform(last_mouse_pos));
	const ObjectGuard guard(p_control);
	p_base->get_root_parent_control()->add_child(p_control);
	if (guard) {
		p_control->raise();
	}
}

// The position is the control's own. Returns whether somebody takes what is dragged.
bool ViewportGUI::_gui_drop(Control *p_at_control, Vector2 p_at_position, bool p_just_check) {
	for (CanvasItem *item = p_at_control; item; item = item->get_parent_item()) {
		if (Control *control = Object::cast_to<Control>(item)) {
			const ObjectGuard guard(control);
			const bool can_drop = control->can_drop_data(p_at_position, drag.data);
			if (!guard) {
				return false;
			}
			if (can_drop) {
				if (!p_just_check) {
					// A copy is passed, so the argument survives if drop_data leads to drag.data
					// being cleared.
					control->drop_data(p_at_position, Variant(drag.data));
				}
				return true;
			}
			if (control->get_mouse_filter() == Control::MOUSE_FILTER_STOP) {
				return false;
			}
		}
		// Carries the point into the parent's space: (3, 2) in an unrotated, unscaled item placed
		// at (10, 5) is (13, 7) there.
		p_at_position = item->get_transform().xform(p_at_position);
	}
	return false;
}
