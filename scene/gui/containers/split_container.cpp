/*
 * Lays out two children along one axis with a gap between them, and lets the mouse move that gap.
 * A layout finds where the gap would lie by size flags and stretch ratios, adds split_offset
 * within the limits that the minimum sizes set, and leaves the result in separator_position, which
 * the hit test and the grabber then read. A drag changes only split_offset and queues a sort, so
 * the children move with the next layout. `vertical` doubles as the index of the axis: 0 is x, 1
 * is y.
 */
#include "scene/gui/containers/split_container.h"

#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// p_index counts only visible controls that aren't top-level, since the other tests come before
// the decrement. With a hidden child, A and B, index 1 passes the hidden one, drops to 0 at A and
// returns B.
Control *SplitContainer::_get_split_child(int p_index) const {
	for (int i = 0; i < get_child_count(); ++i) {
		Control *child = cast_to<Control>(get_child(i));
		if (child && child->is_visible_in_tree() && !child->is_set_as_toplevel() && p_index-- == 0) {
			return child;
		}
	}
	return nullptr;
}

// A first child that doesn't expand gets its minimum and the gap follows it. Otherwise a second
// one that doesn't expand gets its minimum at the far end. Only when both expand do the stretch
// ratios count.
int SplitContainer::_get_natural_position(const Control *p_first, const Control *p_second, int p_separation) const {
	const int axis = vertical;
	const auto expands = [this](const Control *p_child) {
		return ((vertical ? p_child->get_v_size_flags() : p_child->get_h_size_flags()) & SIZE_EXPAND) != 0;
	};
	if (!expands(p_first)) {
		return to_pixels(p_first->get_combined_minimum_size()[axis]);
	}
	const float length = get_size()[axis];
	if (!expands(p_second)) {
		return to_pixels(length - p_second->get_combined_minimum_size()[axis] - p_separation);
	}
	const float ratios = p_second->get_stretch_ratio() + p_first->get_stretch_ratio();
	// Two ratios of 0 would divide by zero, so each child gets half. With a length of 400, ratios
	// 1 and 3 and a gap of 12, the gap begins at 400 * 0.25 - 6 = 94.
	const float share = ratios == 0 ? 0.5f : p_first->get_stretch_ratio() / ratios;
	return to_pixels(length * share - p_separation / 2);
}

void SplitContainer::_layout_children() {
	Control *first = _get_split_child(0);
	Control *second = _get_split_child(1);
	const int axis = vertical;
	const Size2 size = get_size();
	// A single child fills the container. separator_position keeps its old value then, which
	// _can_drag keeps out of use by asking for a second child.
	if (!second) {
		if (first) {
			fit_child_in_rect(first, Rect2(Point2(), size));
		}
		return;
	}
	const int separation = dragger_visibility == DRAGGER_HIDDEN_COLLAPSED ? 0 : get_constant("separation"_name);
	separator_position = _get_natural_position(first, second, separation);
	if (!collapsed) {
		// The first child is the last one to get too little.
		const float lowest = first->get_combined_minimum_size()[axis] - separator_position;
		// Both limits are offsets from the natural position. With a size of 200, minimums of 50
		// and 60, a gap of 10 and a natural position of 95 they are -45 and 35, so an offset of 80
		// becomes 35 and the gap begins at 130.
		const float highest = size[axis] - second->get_combined_minimum_size()[axis] - separation - separator_position;
		const int offset = split_offset < lowest ? to_pixels(lowest) : split_offset > highest ? to_pixels(highest) : split_offset;
		// Added as double, because the sum of two ints may leave the range of int.
		separator_position = to_pixels(double(separator_position) + offset);
		// Only a drag or clamp_split_offset() gives up what exceeds the limits. An offset from
		// set_split_offset() is kept whole and takes effect once there is room. While collapsed,
		// the flag stays set for a later layout.
		if (std::exchange(clamp_pending, false)) {
			split_offset = offset;
		}
	}

	Rect2 rect(Point2(), size);
	rect.size[axis] = separator_position;
	Rect2 second_rect(Point2(), size);
	second_rect.position[axis] = double(separator_position) + separation;
	second_rect.size[axis] = size[axis] - second_rect.position[axis];
	// Fitting the first child may free this container or the second child. So the guard is asked
	// afterwards, and the second child is looked up again by its ID.
	const ObjectGuard guard(this);
	const ObjectID second_id = second->get_instance_id();
	fit_child_in_rect(first, rect);
	if (!guard) {
		return;
	}
	// The grabber is drawn at separator_position, which has just been set.
	update();
	if (Control *child = _find_child_by_id(second_id)) {
		fit_child_in_rect(child, second_rect);
	}
}

// Lengths add up along the axis and the larger breadth counts across it. Side by side, 50x20 and
// 60x30 with a gap of 12 and a narrower grabber need 122x30. The gap counts only when there is a
// second child.
Size2 SplitContainer::get_minimum_size() const {
	const int axis = vertical;
	double length = 0;
	int breadth = 0;
	for (int i = 0; i < 2; ++i) {
		const Control *child = _get_split_child(i);
		if (!child) {
			break;
		}
		if (i == 1 && dragger_visibility != DRAGGER_HIDDEN_COLLAPSED) {
			length += MAX(get_constant("separation"_name), to_pixels(get_picture_size(get_icon("grabber"_name))[axis]));
		}
		const Size2 minimum = child->get_combined_minimum_size();
		length = to_pixels(length + minimum[axis]);
		breadth = MAX(breadth, to_pixels(minimum[1 - axis]));
	}
	return vertical ? Size2(breadth, length) : Size2(length, breadth);
}

bool SplitContainer::_can_drag() const { return !collapsed && dragger_visibility == DRAGGER_VISIBLE && _get_split_child(1) != nullptr; }

bool SplitContainer::_is_over_separator(const Point2 &p_position) const {
	const float place = p_position[vertical];
	// Both edges are outside: a gap of 12 at 100 takes positions above 100 and below 112.
	return place > separator_position && place < double(separator_position) + get_constant("separation"_name);
}

Control::CursorShape SplitContainer::get_cursor_shape(const Point2 &p_position) const {
	// During a drag the pointer may run ahead of the gap or past its limits; the cursor keeps its
	// shape all the same.
	if (drag_active || (_can_drag() && _is_over_separator(p_position))) {
		return vertical ? CURSOR_VSPLIT : CURSOR_HSPLIT;
	}
	return Container::get_cursor_shape(p_position);
}

void SplitContainer::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (!_can_drag()) {
		return;
	}
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->get_button_index() != BUTTON_LEFT) {
			return;
		}
		// A release ends the drag wherever the pointer is, while a press must hit the gap to begin
		// one.
		if (!button->is_pressed()) {
			drag_active = false;
		} else if (_is_over_separator(button->get_position())) {
			drag_active = true;
			drag_start_position = to_pixels(button->get_position()[vertical]);
			drag_start_offset = split_offset;
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		const bool is_over = _is_over_separator(motion->get_position());
		if (std::exchange(hovering_separator, is_over) != is_over && get_constant("autohide"_name)) {
			update();
		}
		if (drag_active) {
			// Counted from the start of the drag, not from the last motion, so what a layout cuts
			// off doesn't add up. Pressed at 100 with an offset of 5, the pointer at 130 gives 35.
			split_offset = to_pixels(motion->get_position()[vertical] - drag_start_position + drag_start_offset);
			clamp_pending = true;
			queue_sort();
			// Carries the offset that the pointer asks for; the queued layout may still limit it.
			emit_signal("dragged"_name, split_offset);
		}
	}
}

void SplitContainer::_draw_grabber() {
	if (!_can_drag() || (!drag_active && !hovering_separator && get_constant("autohide"_name))) {
		return;
	}
	const Ref<Texture> grabber = get_icon("grabber"_name);
	if (grabber.is_null()) {
		return;
	}
	const int axis = vertical;
	const Size2 size = grabber->get_size();
	Point2 place;
	// Centred in the gap: 12 wide with a grabber of 8 starts it 2 pixels in. A larger grabber
	// gives a negative number and juts out on both sides.
	place[axis] = separator_position + (get_constant("separation"_name) - to_pixels(size[axis])) / 2;
	place[1 - axis] = to_pixels((get_size()[1 - axis] - size[1 - axis]) * 0.5);
	draw_texture(grabber, place);
}

void SplitContainer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_SORT_CHILDREN: _layout_children(); break;
		case NOTIFICATION_EXIT_TREE:
		// Hiding or leaving the tree ends a drag, as the release may not arrive here any more. The
		// pointer leaving only ends the hovering, so a drag goes on outside.
		case NOTIFICATION_VISIBILITY_CHANGED: drag_active = false; [[fallthrough]];
		case NOTIFICATION_MOUSE_EXIT:
			hovering_separator = false;
			if (get_constant("autohide"_name)) {
				update();
			}
			break;
		case NOTIFICATION_THEME_CHANGED: minimum_size_changed(); break;
		case NOTIFICATION_DRAW: _draw_grabber(); break;
	}
}

void SplitContainer::set_split_offset(int p_offset) {
	if (split_offset != p_offset) {
		split_offset = p_offset;
		queue_sort();
	}
}

void SplitContainer::clamp_split_offset() {
	clamp_pending = true;
	queue_sort();
}

void SplitContainer::set_collapsed(bool p_collapsed) {
	if (collapsed != p_collapsed) {
		// split_offset stays as it is, so the gap returns to its place when this is undone.
		collapsed = p_collapsed;
		queue_sort();
	}
}

void SplitContainer::set_dragger_visibility(DraggerVisibility p_visibility) {
	dragger_visibility = p_visibility;
	// The mode decides both the width of the gap and whether the grabber is drawn, hence a layout
	// and a drawing.
	queue_sort();
	update();
}

void SplitContainer::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &SplitContainer::_gui_input);
	ClassDB::bind_method({ "set_split_offset", "offset" }, &SplitContainer::set_split_offset);
	ClassDB::bind_method({ "get_split_offset" }, &SplitContainer::get_split_offset);
	ClassDB::bind_method({ "clamp_split_offset" }, &SplitContainer::clamp_split_offset);
	ClassDB::bind_method({ "set_collapsed", "collapsed" }, &SplitContainer::set_collapsed);
	ClassDB::bind_method({ "is_collapsed" }, &SplitContainer::is_collapsed);
	ClassDB::bind_method({ "set_dragger_visibility", "mode" }, &SplitContainer::set_dragger_visibility);
	ClassDB::bind_method({ "get_dragger_visibility" }, &SplitContainer::get_dragger_visibility);

	BIND_SIGNAL(MethodInfo("dragged", PropertyInfo(Variant::INT, "offset")));

	BIND_PROPERTY(PropertyInfo(Variant::INT, "split_offset"), "set_split_offset", "get_split_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collapsed"), "set_collapsed", "is_collapsed");
	// The names stand in the order of the enum's values, which the property stores as an int.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "dragger_visibility", PROPERTY_HINT_ENUM, "Visible,Hidden,Hidden & Collapsed"),
			"set_dragger_visibility", "get_dragger_visibility");

	BIND_ENUM_CONSTANT(DRAGGER_VISIBLE);
	BIND_ENUM_CONSTANT(DRAGGER_HIDDEN);
	BIND_ENUM_CONSTANT(DRAGGER_HIDDEN_COLLAPSED);
}
