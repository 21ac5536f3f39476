#include "core/engine/project_settings.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/viewport_gui.h"
#include "scene/tree/viewport.h"

static Vector2 to_tooltip_space(const Control *p_control, const Vector2 &p_position) {
	return p_control->get_global_transform().xform_inv(p_position);
}

void ViewportGUI::_gui_cancel_tooltip() {
	tooltip = nullptr;
	tooltip_timer = -1;
	tooltip_label = nullptr;
	if (Control *popup = std::exchange(tooltip_popup, nullptr)) {
		popup->queue_free();
	}
}

void ViewportGUI::step_tooltip(float p_delta) {
	if (tooltip_timer >= 0) {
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
				is_shown = text == String(tooltip_popup->call("get_tooltip_text"));
			}
		} else {
			_gui_cancel_tooltip();
		}
	}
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
		r_owner = control;
		if (!text.empty() || control->get_mouse_filter() == Control::MOUSE_FILTER_STOP || control->is_set_as_toplevel()) {
			break;
		}
		p_position = control->get_transform().xform(p_position);
	}
	return text;
}

void ViewportGUI::_gui_show_tooltip() {
	if (!tooltip) {
		return;
	}
	Control *owner = nullptr;
	const String text = _gui_get_tooltip(tooltip, to_tooltip_space(tooltip, tooltip_pos), owner).strip_edges();
	if (text.empty()) {
		return;
	}
}
