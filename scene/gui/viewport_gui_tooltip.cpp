/*
 * Shows a control's tooltip once the pointer has rested over it. _track_tooltip remembers the
 * control and position and starts tooltip_timer, step_tooltip counts it down, and
 * _gui_show_tooltip builds and places the popup. The field tooltip is the control it is for and
 * tooltip_popup is what is shown; tooltip_label is set for the built-in panel and null for a
 * control's own popup. _gui_cancel_tooltip returns to idle, where the timer is negative.
 */
#include "core/engine/project_settings.h"
#include "core/object/object_guard.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/tooltip.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"

static Vector2 to_tooltip_space(const Control *p_control, const Vector2 &p_position) {
	return p_control->get_global_transform_with_canvas().affine_inverse().xform(p_position);
}

void ViewportGUI::_gui_cancel_tooltip() {
	tooltip = nullptr;
	tooltip_timer = -1;
	tooltip_label = nullptr;
	if (Control *popup = std::exchange(tooltip_popup, nullptr)) {
		// Queued and not deleted now, since the popup may be in the middle of a call.
		popup->queue_free();
	}
}

void ViewportGUI::step_tooltip(float p_delta) {
	// While the viewport rests in a pause, only what goes on tells what it is for.
	if (tooltip_timer >= 0 && (viewport->can_process() || (tooltip && tooltip->can_process()))) {
		// With a delay of 0.5 and steps of 0.25 the timer goes 0.25, 0, -0.25 and shows on the
		// third step. It is then negative, so this rests until the timer is set again.
		tooltip_timer -= p_delta;
		if (tooltip_timer < 0) {
			_gui_show_tooltip();
		}
	}
}

// The pointer moved, without a button. It has to rest for a while before the tooltip shows, or another one.
void ViewportGUI::_track_tooltip(Control *p_over, const Vector2 &p_position) {
	const bool can_tooltip = _is_in_top_modal(p_over);
	bool is_shown = false;
	if (tooltip_popup) {
		if (can_tooltip && tooltip) {
			const ObjectGuard guard(viewport);
			const ObjectGuard over_guard(p_over);
			Control *owner = nullptr;
			const String text = _gui_get_tooltip(p_over, to_tooltip_space(tooltip, p_position), owner);
			if (!guard || !over_guard) {
				return;
			}
			if (text.empty()) {
				_gui_cancel_tooltip();
			} else if (tooltip_popup) {
				// The popup is tested again because get_tooltip may have run code that cancelled
				// it.
				is_shown = _is_tooltip_shown(text);
			}
		} else {
			_gui_cancel_tooltip();
		}
	}
	// Motion over the same text leaves things alone. Another text restarts the wait while the old
	// popup stays up, until _gui_show_tooltip replaces it. With tooltip_vr_mode, motion does not
	// restart the wait while a control is set.
	if (can_tooltip && !is_shown && (!tooltip_vr_mode || !tooltip)) {
		tooltip = p_over;
		tooltip_pos = p_position;
		tooltip_timer = tooltip_delay;
	}
}

// The first text on the way up, and whose it is.
String ViewportGUI::_gui_get_tooltip(Control *p_control, Vector2 p_position, Control *&r_owner) {
	String text;
	for (Control *control = p_control; control; control = control->get_parent_control()) {
		text = control->get_tooltip(p_position);
		// Set even when the text is empty, so it ends as the last control asked. With a null
		// p_control it is left untouched.
		r_owner = control;
		if (!text.empty() || control->get_mouse_filter() == Control::MOUSE_FILTER_STOP || control->is_set_as_toplevel()) {
			break;
		}
		p_position = control->get_transform().xform(p_position);
	}
	return text;
}

// A control's own popup tells by a method; without that it is made anew whenever the pointer has rested.
bool ViewportGUI::_is_tooltip_shown(const String &p_text) const {
	static const StringName get_tooltip_text = StringName::create_static("get_tooltip_text");
	if (tooltip_label) {
		return tooltip_label->get_text() == p_text;
	}
	return tooltip_popup->has_method(get_tooltip_text) && String(tooltip_popup->call(get_tooltip_text)) == p_text;
}

Control *ViewportGUI::_make_tooltip(const Control *p_owner, const String &p_text) {
	TooltipPanel *panel = memnew(TooltipPanel);
	tooltip_label = memnew(TooltipLabel);
	panel->add_child(tooltip_label);
	const Ref<StyleBox> box = p_owner->get_stylebox("panel", "TooltipPanel");
	if (box.is_valid()) {
		tooltip_label->set_anchor_and_margin(MARGIN_LEFT, Control::ANCHOR_BEGIN, box->get_margin(MARGIN_LEFT), true);
		tooltip_label->set_anchor_and_margin(MARGIN_TOP, Control::ANCHOR_BEGIN, box->get_margin(MARGIN_TOP), true);
		// The far edges are counted from the panel's end, hence the minus: a margin of 4 puts the
		// label's edge 4 inside.
		tooltip_label->set_anchor_and_margin(MARGIN_RIGHT, Control::ANCHOR_END, -box->get_margin(MARGIN_RIGHT), true);
		tooltip_label->set_anchor_and_margin(MARGIN_BOTTOM, Control::ANCHOR_END, -box->get_margin(MARGIN_BOTTOM), true);
	}
	tooltip_label->set_text(p_text);
	return panel;
}

void ViewportGUI::_gui_show_tooltip() {
	if (!tooltip) {
		return;
	}
	const ObjectGuard guard(viewport);
	Control *owner = nullptr;
	const String text = _gui_get_tooltip(tooltip, to_tooltip_space(tooltip, tooltip_pos), owner).strip_edges();
	if (!guard || !tooltip || text.empty()) {
		return;
	}
	tooltip_label = nullptr;
	if (Control *former = std::exchange(tooltip_popup, nullptr)) {
		memdelete(former);
	}
	const ObjectGuard owner_guard(owner);
	Control *popup = owner->make_custom_tooltip(text);
	if (!guard || !owner_guard || !tooltip) {
		if (popup) {
			memdelete(popup);
		}
		return;
	}
	if (!popup) {
		popup = _make_tooltip(owner, text);
	}
	tooltip_popup = popup;
	last_tooltip_popup = popup->get_instance_id();
	const ObjectGuard popup_guard(popup);
	popup->set_as_toplevel(true);
	popup->set_scale(tooltip->get_global_transform().get_scale());
	owner->add_child(popup);
	popup->set_created_by_parent();
	// Entering the tree can run the popup's own code, which may free it or take it out again.
	if (!popup_guard || !popup->is_inside_tree()) {
		return;
	}

	// Beside the pointer, but within what is seen.
	const Vector2 offset = ProjectSettings::get_singleton()->get("display/mouse_cursor/tooltip_position_offset");
	Point2 position = popup->get_canvas_transform().affine_inverse().xform(tooltip_pos + offset);
	const Size2 size = popup->get_minimum_size();
	const Size2 shown_size = size * popup->get_scale();
	const Rect2 room = popup->get_shown_canvas_rect();
	for (int axis = 0; axis < 2; ++axis) {
		if (position[axis] + shown_size[axis] > room.get_end()[axis]) {
			// With room ending at 1024, a popup 200 wide at 900 would reach 1100, so it starts at
			// 824.
			position[axis] = room.get_end()[axis] - shown_size[axis];
		} else if (position[axis] < room.position[axis]) {
			position[axis] = room.position[axis];
		}
	}
	popup->set_global_position(position);
	// The unscaled size, as the popup's scale is applied on top of it.
	popup->set_size(size);
	popup->raise();
	popup->show();
}
