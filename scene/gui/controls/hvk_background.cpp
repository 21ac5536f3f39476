/*
 * Keeps one shared control behind the GUI and ties its mouse filter to the keyboard focus.
 * Entering the tree grabs the focus, which sets the filter to IGNORE; the viewport's
 * gui_focus_changed signal sets it to STOP as soon as another control has the focus. A click that
 * then reaches the control, or that is reported through notice_click_on_scenery, brings the focus
 * back, and the cycle starts again.
 */
#include "scene/gui/controls/hvk_background.h"

#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "scene/gui/viewport_gui.h"
#include "scene/viewport/viewport.h"

HVKBackground *HVKBackground::singleton = nullptr;

HVKBackground::HVKBackground() {
	set_name("BACKGROUND(index must be 0, DO NOT CHANGE!)");
	set_anchor(MARGIN_RIGHT, ANCHOR_END, true, true);
	set_anchor(MARGIN_BOTTOM, ANCHOR_END, true, true);
	set_focus_mode(FOCUS_CLICK);
	connect("focus_entered", this, "focus_entered");
	connect("focus_exited", this, "focus_exited");
}

HVKBackground::~HVKBackground() {
	// A copy that is destroyed must not clear the pointer to the shared control.
	if (singleton == this) {
		singleton = nullptr;
	}
}

HVKBackground *HVKBackground::get_singleton() {
	if (!singleton) {
		singleton = memnew(HVKBackground);
	}
	return singleton;
}

bool HVKBackground::is_background_focus() {
	// Without a background in the tree there is no focus owner to ask for, and the scene counts as
	// having the focus.
	if (!singleton || !singleton->is_inside_tree()) {
		return true;
	}
	const Control *owner = singleton->get_focus_owner();
	return !owner || owner == singleton;
}

void HVKBackground::attach_to(Node *p_root) {
	HVKBackground *background = get_singleton();
	if (!background->get_parent()) {
		p_root->add_child(background);
	}
}

void HVKBackground::fit(const Size2 &p_size) {
	if (singleton) {
		singleton->set_size(p_size);
	}
}

HVKBackground *HVKBackground::_find_in(const Viewport *p_viewport) {
	return singleton && singleton->is_inside_tree() && singleton->get_viewport() == p_viewport ? singleton : nullptr;
}

void HVKBackground::let_clicks_through(const Viewport *p_viewport) {
	if (HVKBackground *background = _find_in(p_viewport)) {
		// Only the filter changes here; the focus is not grabbed.
		background->focus_entered();
	}
}

void HVKBackground::notice_click_on_scenery(const Viewport *p_viewport, const Control *p_control) {
	HVKBackground *background = _find_in(p_viewport);
	// With IGNORE the clicks go through already. For a background in layer 0, a control in layer
	// -1 counts as scenery, one in layer 0 doesn't.
	if (background && background->get_mouse_filter() == MOUSE_FILTER_STOP &&
			(!p_control || p_control->get_canvas_layer_number() < background->get_canvas_layer_number())) {
		background->grab_focus();
	}
}

void HVKBackground::_notification(int p_what) {
	if (p_what == NOTIFICATION_ENTER_TREE && is_inside_tree()) {
		if (this != singleton && singleton && singleton->get_viewport() == get_viewport()) {
			// A copy beside the tree's own. The two would take the focus from each other, and every second click.
			set_mouse_filter(MOUSE_FILTER_IGNORE);
			return;
		}
		grab_focus();
		// The control may enter the same tree again, and connecting twice is an error.
		if (!get_viewport()->is_connected("gui_focus_changed", this, "on_gui_focus_changed")) {
			get_viewport()->connect("gui_focus_changed", this, "on_gui_focus_changed");
		}
	} else if (p_what == NOTIFICATION_MOVED_IN_PARENT && this == singleton && get_index() != 0) {
		// Copies beside it stay where they are, or both would move for ever.
		MessageQueue::get_singleton()->push_call(get_parent(), "move_child", this, 0);
	}
}

void HVKBackground::on_gui_focus_changed(Control *c) {
	FAIL_IF(!c, "The target of the focus switch should not be null!");
	if (c != this) {
		set_mouse_filter(MOUSE_FILTER_STOP);
	}
}

void HVKBackground::_bind_methods() {
	ClassDB::bind_method({ "focus_entered" }, &HVKBackground::focus_entered);
	ClassDB::bind_method({ "focus_exited" }, &HVKBackground::focus_exited);
	ClassDB::bind_method({ "on_gui_focus_changed" }, &HVKBackground::on_gui_focus_changed);
}
