/*
 * Turns clicks, wheel, keys and drags into values of a `Range`, and draws the bar with its two
 * buttons and grabber. `_gui_input()` handles the bar's own events, with `_press()` deciding what
 * a click hits; `_measure()` gives input and drawing the same lengths. A second path listens to
 * another control, the drag node, whose touch drags move the value and may coast on after release.
 * Smooth jumps and coasting advance in the internal physics step, which is switched on when
 * needed, and a smooth jump goes first. The orientation serves as the index of the axis, so one
 * code covers both directions.
 */
#include "scene/gui/controls/scroll_bar.h"

#include "core/engine/os.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// All in values a second.
constexpr float SMOOTH_SPEED = 500;
// Taken from the speed each second: a drag let go at 500 coasts for half a second.
constexpr float FRICTION = 1000;
// A finger that rests for longer stops the movement.
constexpr float REST_TIME = 0.1f;

// A step of 0 turns rounding off, so the value can follow the pointer smoothly.
ScrollBar::ScrollBar(Orientation p_orientation) : orientation(p_orientation) { set_step(0); }

float ScrollBar::_get_grabber_min_length() const { return get_whole_box_size(get_stylebox("grabber"_name))[orientation]; }

// `travel` is the room left for the grabber beyond its shortest length. With a travel of 100, a
// shortest length of 10 and a page of 20 in a range of 100, the grabber is 10 + 20 = 30 long. At
// the last value, 80, it starts at 80 and ends at 110, exactly where the room ends. An empty range
// gives no grabber and avoids a division by 0.
ScrollBar::Lengths ScrollBar::_measure() const {
	const int axis = orientation;
	const float shortest = _get_grabber_min_length();
	Lengths lengths;
	lengths.bar = get_size()[axis];
	lengths.decrement = get_picture_size(get_icon("decrement"_name))[axis];
	lengths.increment = get_picture_size(get_icon("increment"_name))[axis];
	lengths.travel =
			double(lengths.bar) - get_box_size(get_stylebox("scroll"_name))[axis] - lengths.increment - lengths.decrement - shortest;
	const float range = get_max() - get_min();
	const float page = MAX(get_page(), 0.0);
	lengths.grabber = range > 0 ? shortest + lengths.travel * (page / range) : 0;
	return lengths;
}

// Counts from the target of a jump under way, so quick clicks add up: two pages of 20 from 0 lead
// to 40, even if the value has only reached 5.
void ScrollBar::_jump(double p_distance) {
	double target = (is_scrolling_smoothly ? target_value : get_value()) + p_distance;
	// `_scroll_smoothly()` runs until the target is reached, so a target that `set_value()` would
	// cut off would keep it running.
	target = target < get_min() ? get_min() : MIN(target, get_max() - get_page());
	target_value = target;
	if (smooth_scrolling) {
		is_scrolling_smoothly = true;
		set_physics_process_internal(true);
	} else {
		set_value(target);
	}
}

void ScrollBar::_press(float p_place) {
	const Lengths lengths = _measure();
	if (p_place < lengths.decrement) {
		set_value(get_value() - _get_click_step());
		return;
	}
	if (p_place > lengths.bar - lengths.increment) {
		set_value(get_value() + _get_click_step());
		return;
	}
	const double place = double(p_place) - lengths.decrement;
	const double grabber = lengths.travel * get_as_ratio();
	if (place < grabber) {
		_jump(-get_page());
	} else if (place < grabber + lengths.grabber) {
		is_grabbed = true;
		// Place and ratio at the press are kept, and motion is measured from them, so the grabber
		// doesn't jump to the pointer.
		grab_offset = place;
		grab_ratio = get_as_ratio();
		update();
	} else {
		_jump(get_page());
	}
}

void ScrollBar::_handle_keys(const Ref<InputEvent> &p_event) {
	struct Key {
		const StringName &action;
		Orientation axis;
		int direction;
	};
	const Key keys[] = { { "ui_left"_name, HORIZONTAL, -1 }, { "ui_right"_name, HORIZONTAL, 1 }, { "ui_up"_name, VERTICAL, -1 },
		{ "ui_down"_name, VERTICAL, 1 } };
	for (const Key &key : keys) {
		if (p_event->is_action_pressed(key.action, true)) {
			// An arrow key of the other axis ends the search without moving the value.
			if (key.axis == orientation) {
				set_value(get_value() + key.direction * _get_click_step());
			}
			return;
		}
	}
	if (p_event->is_action("ui_home"_name)) {
		set_value(get_min());
	} else if (p_event->is_action("ui_end"_name)) {
		set_value(get_max());
	}
}

void ScrollBar::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr());
	// Motion counts as scrolling only while the grabber is held; mere hovering sends no signal.
	if (!motion || is_grabbed) {
		const ObjectGuard guard(this);
		emit_signal("scrolling"_name);
		if (!guard) {
			return;
		}
	}
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		accept_event();
		const int index = button->get_button_index();
		if (button->is_pressed() && (index == BUTTON_WHEEL_DOWN || index == BUTTON_WHEEL_UP)) {
			// A quarter of a page for each notch: 10 for a page of 40.
			set_value(get_value() + get_page() * (index == BUTTON_WHEEL_DOWN ? 0.25 : -0.25));
			return;
		}
		if (index != BUTTON_LEFT) {
			return;
		}
		if (!button->is_pressed()) {
			is_grabbed = false;
			update();
			return;
		}
		// `_press()` may set the value, and a handler of that may free the bar.
		const ObjectGuard guard(this);
		_press(button->get_position()[orientation]);
		if (!guard || !is_grabbed) {
			return;
		}
	} else if (motion) {
		accept_event();
		const float place = motion->get_position()[orientation];
		const Lengths lengths = _measure();
		if (is_grabbed) {
			if (lengths.travel > 0) {
				// The distance from the press becomes a share of the travel: grabbed at 0.25, a
				// move of 50 over a travel of 200 gives 0.5.
				set_as_ratio(grab_ratio + (place - lengths.decrement - grab_offset) / lengths.travel);
			}
			return;
		}
		const Part part = place < lengths.decrement		  ? PART_DECREMENT
				: place > lengths.bar - lengths.increment ? PART_INCREMENT
														  : PART_TRACK;
		if (highlight != part) {
			highlight = part;
			update();
		}
	}
	if (p_event->is_pressed()) {
		_handle_keys(p_event);
	}
}

void ScrollBar::_drag_node_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (!drag_node_enabled) {
		return;
	}
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->get_button_index() != BUTTON_LEFT) {
			return;
		}
		if (button->is_pressed()) {
			drag_speed = drag_travel = sampled_travel = time_since_motion = 0;
			drag_origin = get_value();
			// Without a touchscreen, drags on the node move nothing.
			is_touched = OS::get_singleton()->has_touchscreen_ui_hint();
			is_coasting = false;
			if (is_touched) {
				set_physics_process_internal(true);
			}
		} else if (is_touched) {
			// A finger that had come to rest leaves a speed of 0, and the movement ends at once.
			is_coasting = drag_speed != 0;
			if (!is_coasting) {
				is_touched = false;
				set_physics_process_internal(false);
			}
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (is_touched && !is_coasting) {
			// The value moves against the finger, as content that is pulled along: 30 pixels up
			// add 30 to a vertical bar.
			drag_travel -= motion->get_relative()[orientation];
			time_since_motion = 0;
			// Set from the origin and the whole travel, so rounding doesn't add up from event to
			// event.
			set_value(drag_origin + drag_travel);
		}
	}
}

void ScrollBar::_connect_drag_node() {
	Control *node = has_node(drag_node_path) ? cast_to<Control>(get_node(drag_node_path)) : nullptr;
	// An id is kept instead of a pointer, so that a node that has been freed is simply not found.
	drag_node_id = node ? node->get_instance_id() : 0;
	if (node) {
		node->connect("gui_input"_name, this, "_drag_node_input"_name);
		node->connect("tree_exiting"_name, this, "_drag_node_exit"_name, Vector<Variant>(), CONNECT_ONESHOT);
	}
}

void ScrollBar::_disconnect_drag_node() {
	if (Object *node = ObjectDB::get_instance(drag_node_id)) {
		node->disconnect("gui_input"_name, this, "_drag_node_input"_name);
		node->disconnect("tree_exiting"_name, this, "_drag_node_exit"_name);
	}
	drag_node_id = 0;
}

void ScrollBar::_drag_node_exit() {
	// The connection that calls this is gone already.
	if (Object *node = ObjectDB::get_instance(drag_node_id)) {
		node->disconnect("gui_input"_name, this, "_drag_node_input"_name);
	}
	drag_node_id = 0;
}

void ScrollBar::set_drag_node_path(const NodePath &p_path) {
	// Outside the tree only the path is stored; entering the tree makes the connections.
	if (is_inside_tree()) {
		_disconnect_drag_node();
	}
	drag_node_path = p_path;
	if (is_inside_tree()) {
		_connect_drag_node();
	}
}

void ScrollBar::_scroll_smoothly(float p_delta) {
	const double rest = target_value - get_value();
	const double step = (rest < 0 ? -SMOOTH_SPEED : SMOOTH_SPEED) * p_delta;
	// The last step would reach or pass the target and lands on it instead. At 0.02 seconds a step
	// is 10, so a rest of 25 takes 10, 10 and 5.
	if (ABS(step) < ABS(rest)) {
		set_value(get_value() + step);
		return;
	}
	// Cleared before the value is set, since a handler may start a new jump, which clearing
	// afterwards would stop.
	is_scrolling_smoothly = false;
	set_physics_process_internal(false);
	set_value(target_value);
}

// While the finger is down this only measures its speed; after the release it moves the value and
// slows down.
void ScrollBar::_coast(float p_delta) {
	if (!is_coasting) {
		// A step of no time measures nothing.
		if ((time_since_motion == 0 || time_since_motion > REST_TIME) && p_delta > 0) {
			// A travel of 6 within 0.02 seconds is a speed of 300. Short gaps between motions keep
			// the last speed; after a longer rest the travel hasn't changed, which gives 0.
			drag_speed = (drag_travel - sampled_travel) / p_delta;
			sampled_travel = drag_travel;
		}
		time_since_motion += p_delta;
		return;
	}
	float place = get_value() + drag_speed * p_delta;
	const double end = get_max() - get_page();
	bool is_over = false;
	if (place < 0) {
		place = 0;
		is_over = true;
	}
	if (place > end) {
		place = end;
		is_over = true;
	}
	// Friction works on the amount, and the sign is put back after. An amount below 0 means that
	// the movement is used up.
	const float speed = ABS(drag_speed) - FRICTION * p_delta;
	drag_speed = drag_speed < 0 ? -speed : speed;
	if (is_over || speed < 0) {
		is_touched = is_coasting = false;
		set_physics_process_internal(false);
	}
	set_value(place);
}

void ScrollBar::_draw() {
	const int axis = orientation;
	const Ref<Texture> decrement = get_icon(highlight == PART_DECREMENT ? "decrement_highlight"_name : "decrement"_name);
	const Ref<Texture> increment = get_icon(highlight == PART_INCREMENT ? "increment_highlight"_name : "increment"_name);
	const Ref<StyleBox> track = get_stylebox(has_focus() ? "scroll_focus"_name : "scroll"_name);
	const Ref<StyleBox> grabber = get_stylebox(is_grabbed ? "grabber_pressed"_name
					: highlight == PART_TRACK			  ? "grabber_highlight"_name
														  : "grabber"_name);
	const float start = get_picture_size(decrement)[axis];
	Point2 place;
	draw_picture(decrement, this, place);

	Rect2 area(Point2(), get_size());
	area.position[axis] = start;
	area.size[axis] -= start + get_picture_size(increment)[axis];
	draw_box(track, this, area);

	place[axis] = start + area.size[axis];
	draw_picture(increment, this, place);

	// Drawn last, so that the grabber lies on top of the track.
	const Lengths lengths = _measure();
	Rect2 bar(Point2(), get_size());
	bar.position[axis] =
			start + lengths.travel * get_as_ratio() + get_box_margin(track, orientation == VERTICAL ? MARGIN_TOP : MARGIN_LEFT);
	bar.size[axis] = lengths.grabber;
	draw_box(grabber, this, bar);
}

void ScrollBar::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _connect_drag_node(); break;
		// Leaving the tree also drops the grab and the highlight, as hiding does, so neither is
		// still there when the bar returns.
		case NOTIFICATION_EXIT_TREE: _disconnect_drag_node(); [[fallthrough]];
		case NOTIFICATION_VISIBILITY_CHANGED:
			is_grabbed = false;
			highlight = PART_NONE;
			update();
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (is_scrolling_smoothly) {
				_scroll_smoothly(get_physics_process_delta_time());
			} else if (is_touched) {
				_coast(get_physics_process_delta_time());
			}
			break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_MOUSE_EXIT:
			highlight = PART_NONE;
			update();
			break;
	}
}

Size2 ScrollBar::get_minimum_size() const {
	const int axis = orientation;
	const Size2 increment = get_picture_size(get_icon("increment"_name));
	const Ref<StyleBox> track = get_stylebox("scroll"_name);
	Size2 size;
	// Across the bar the larger part decides; along it the parts add up.
	size[1 - axis] = MAX(increment[1 - axis], get_whole_box_size(track)[1 - axis]);
	size[axis] =
			increment[axis] + get_picture_size(get_icon("decrement"_name))[axis] + get_box_size(track)[axis] + _get_grabber_min_length();
	return size;
}

void ScrollBar::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &ScrollBar::_gui_input);
	ClassDB::bind_method({ "set_custom_step", "step" }, &ScrollBar::set_custom_step);
	ClassDB::bind_method({ "get_custom_step" }, &ScrollBar::get_custom_step);
	// The connections to the drag node call these two by name, so they have to be registered.
	ClassDB::bind_method({ "_drag_node_input" }, &ScrollBar::_drag_node_input);
	ClassDB::bind_method({ "_drag_node_exit" }, &ScrollBar::_drag_node_exit);

	BIND_SIGNAL(MethodInfo("scrolling"));
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "custom_step", PROPERTY_HINT_RANGE, "-1,4096"), "set_custom_step", "get_custom_step");
}
