/*
 * Opens, places and closes popups, and lays out the children of a panel. The `popup_centered`
 * methods work out a rectangle and hand it to `_show_popup`, which shows the popup, sizes it,
 * moves it into view and gives the focus away. `popped_up` is set as the last step; from then on
 * `_notification` watches for the popup being hidden or leaving the tree, and `_tell_hidden`
 * reports it. Handlers may free the popup at many of these steps, hence the guards between them.
 */
#include "scene/gui/popups/popup.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

Popup::Popup() {
	// `PopupPanel` leaves out toplevel children, so a popup inside of a panel is not laid out as
	// its content.
	set_as_toplevel(true);
	hide();
}

void Popup::_tell_hidden() {
	// Cleared first, so that a handler that hides the popup again or takes it out of the tree does
	// not cause a second report.
	popped_up = false;
	const ObjectGuard guard(this);
	notification(NOTIFICATION_POPUP_HIDE);
	if (guard) {
		emit_signal("popup_hide"_name);
	}
}

void Popup::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// A popup that was stored while it was open begins closed, too.
			if (is_visible()) {
				hide();
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			// Also true when a parent was hidden. A popup that was not fully opened has nothing to
			// report.
			if (popped_up && !is_visible_in_tree()) {
				_tell_hidden();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			// Leaving the tree does not hide the popup, so the report has to be made here.
			if (popped_up) {
				_tell_hidden();
			}
			break;
	}
}

void Popup::_show_popup(const Rect2 &p_bounds, bool p_centered) {
	const ObjectGuard guard(this);
	emit_signal("about_to_show"_name);
	if (guard) {
		show_modal(exclusive);
	}
	if (guard && p_bounds.size.x > 0 && p_bounds.size.y > 0) {
		set_size(p_bounds.size);
		if (guard && get_size() != p_bounds.size) {
			// Text that is wrapped at the new width needs less height than it did.
			set_size(p_bounds.size);
		}
		if (guard) {
			// Asked for 200x100 at (300, 200) and needing 240x100, a centred popup grows by (40,
			// 0) and moves to (280, 200). Any other keeps its corner and grows to the right and
			// down.
			const Size2 growth = get_size() - p_bounds.size;
			set_position(p_centered && growth != Size2() ? p_bounds.position - (growth * 0.5).floor() : p_bounds.position);
		}
	}
	if (guard) {
		_clamp_to_viewport();
	}
	if (Control *focusable = guard ? find_next_valid_focus() : nullptr) {
		focusable->grab_focus();
	}
	if (guard) {
		_after_popup();
	}
	if (guard) {
		notification(NOTIFICATION_POST_POPUP);
	}
	// Set last, so changes of visibility during the opening send no "popup_hide".
	if (guard) {
		popped_up = true;
	}
}

void Popup::_clamp_to_viewport() {
	const Rect2 room = get_shown_canvas_rect();
	// The furthest corner at which all of the popup still fits. In a room from 0 to 1000, a popup
	// 300 wide at 800 moves back to 700. One 1200 wide gets -200 here, and the MAX below puts it
	// at 0, so that its beginning stays in view.
	const Point2 last = room.get_end() - get_size() * get_scale();
	Point2 position = get_global_position();
	for (int axis = 0; axis < 2; ++axis) {
		position[axis] = MAX(MIN(position[axis], last[axis]), room.position[axis]);
	}
	if (position != get_position()) {
		set_global_position(position);
	}
}

Rect2 Popup::_get_centered(const Size2 &p_size) const {
	const Rect2 room = get_shown_canvas_rect();
	// Rounded down to whole pixels: 300 in a room of 1001 leaves 350.5 and starts at 350.
	return Rect2(room.position + ((room.size - p_size) * 0.5).floor(), p_size);
}

void Popup::popup_centered(const Size2 &p_size) { _show_popup(_get_centered(p_size == Size2() ? get_size() : p_size), true); }

void Popup::popup_centered_ratio(float p_ratio) { _show_popup(_get_centered((get_shown_canvas_rect().size * p_ratio).floor()), true); }

void Popup::popup_centered_minsize(const Size2 &p_minsize) {
	const ObjectGuard guard(this);
	// Read before the minimum is set, since that may resize the popup at once.
	const Size2 size = get_size();
	set_custom_minimum_size(p_minsize);
	if (guard) {
		_clamp_to_viewport();
	}
	if (guard) {
		// Not what it has grown to in between, for text that was wrapped at the old width.
		const bool has_size = size.x > 0 && size.y > 0;
		// From 400x300 with a minimum of 500x200, the popup has grown to 500x300, but 400x300 is
		// asked for. `_show_popup` then finds it 100 wider and moves it 50 to the left, so it is
		// centred all the same.
		popup_centered(has_size ? Size2(MIN(size.x, get_size().x), MIN(size.y, get_size().y)) : Size2());
	}
}

void Popup::popup_centered_clamped(const Size2 &p_size, float p_fallback_ratio) {
	// In a room of 1000x600 with a ratio of 0.75 the limit is 750x450, so 2000x300 becomes
	// 750x300.
	const Size2 limit = get_shown_canvas_rect().size * p_fallback_ratio;
	popup_centered(Size2(MIN(p_size.x, limit.x), MIN(p_size.y, limit.y)));
}

void Popup::set_as_minsize() {
	Size2 total;
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		if (!child || !child->is_visible()) {
			continue;
		}
		const Size2 size = child->get_combined_minimum_size();
		for (int axis = 0; axis < 2; ++axis) {
			// Relies on the order left, top, right, bottom: axis 0 takes left and right, axis 1
			// top and bottom.
			const Margin begin = Margin(MARGIN_LEFT + axis);
			const Margin end = Margin(MARGIN_RIGHT + axis);
			const float distance =
					child->get_margin(begin) * (1 - child->get_anchor(begin)) + child->get_margin(end) * child->get_anchor(end);
			total[axis] = MAX(total[axis], size[axis] + distance);
		}
	}
	set_size(total);
}

void Popup::_bind_methods() {
	ClassDB::bind_method({ "popup_centered", "size" }, &Popup::popup_centered, Size2());
	ClassDB::bind_method({ "popup_centered_ratio", "ratio" }, &Popup::popup_centered_ratio, 0.75);
	ClassDB::bind_method({ "popup_centered_minsize", "minsize" }, &Popup::popup_centered_minsize, Size2());
	ClassDB::bind_method({ "popup_centered_clamped", "size", "fallback_ratio" }, &Popup::popup_centered_clamped, Size2(), 0.75);
	ClassDB::bind_method({ "popup", "bounds" }, &Popup::popup, Rect2());
	ClassDB::bind_method({ "set_as_minsize" }, &Popup::set_as_minsize);
	ClassDB::bind_method({ "set_exclusive", "enable" }, &Popup::set_exclusive);
	ClassDB::bind_method({ "is_exclusive" }, &Popup::is_exclusive);

	BIND_SIGNAL(MethodInfo("about_to_show"));
	BIND_SIGNAL(MethodInfo("popup_hide"));

	BIND_GROUP("Popup", "popup_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "popup_exclusive"), "set_exclusive", "is_exclusive");

	BIND_CONSTANT(NOTIFICATION_POST_POPUP);
	BIND_CONSTANT(NOTIFICATION_POPUP_HIDE);
}

void PopupPanel::_place_children() {
	const Ref<StyleBox> panel = get_stylebox("panel"_name);
	const Point2 position = panel.is_valid() ? panel->get_offset() : Point2();
	const Size2 size = get_size() - get_box_size(panel);
	// Handlers of "resized" may free any of them.
	const ObjectGuard guard(this);
	// The count is read anew each time, as handlers may remove children on the way.
	for (int i = 0; guard && i < get_child_count(); ++i) {
		Control *child = cast_to<Control>(get_child(i));
		if (!child || child->is_set_as_toplevel()) {
			continue;
		}
		const ObjectGuard child_guard(child);
		child->set_position(position);
		if (child_guard) {
			child->set_size(size);
		}
	}
}

void PopupPanel::_notification(int p_what) {
	switch (p_what) {
		// Nobody tells of a size that was set outside of the tree.
		case NOTIFICATION_POST_ENTER_TREE:
		// Scripts add children in `_ready`.
		case NOTIFICATION_READY:
		// Another theme may bring a panel with other margins, which moves the content.
		case NOTIFICATION_THEME_CHANGED:
		case NOTIFICATION_RESIZED: _place_children(); break;
		case NOTIFICATION_DRAW: draw_box(get_stylebox("panel"_name), this, Rect2(Point2(), get_size())); break;
	}
}

Size2 PopupPanel::get_minimum_size() const {
	Size2 size;
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		// Leaves out the same children as `_place_children`. The others share one place, so the
		// largest need counts for each axis: 100x40 and 60x80 give 100x80, plus the frame.
		if (child && !child->is_set_as_toplevel()) {
			const Size2 needed = child->get_combined_minimum_size();
			size = Size2(MAX(size.x, needed.x), MAX(size.y, needed.y));
		}
	}
	return size + get_box_size(get_stylebox("panel"_name));
}
