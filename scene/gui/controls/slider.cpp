/*
 * Turns mouse, wheel and key input into a value of the range, and draws track, filling, ticks and
 * grabber from that value. A left press moves the value to the pointer and stores where the drag
 * began; motions that follow are measured from that stored start until the release. The
 * orientation doubles as the index of the axis in points and sizes, so 1 - orientation is the
 * direction across. Setting the value or the focus can run other code that deletes the slider,
 * hence the guards where members are used afterwards.
 */
#include "scene/gui/controls/slider.h"

#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

Slider::Slider(Orientation p_orientation) : orientation(p_orientation) { set_focus_mode(FOCUS_ALL); }

Ref<Texture> Slider::_get_grabber() const {
	return get_icon(!editable ? "grabber_disabled"_name : _is_highlighted() ? "grabber_highlight"_name : "grabber"_name);
}

void Slider::_press(const Point2 &p_position) {
	const int axis = orientation;
	grab_position = to_pixels(p_position[axis]);
	const float grabber = get_picture_size(_get_grabber())[axis];
	// The grabber stays within the control, so its middle moves by the length less one grabber.
	// With a length of 100 and a grabber of 20, a press at 50 gives (50 - 10) / 80 = 0.5.
	const double travel = get_size()[axis] - grabber;
	if (travel <= 0) {
		return;
	}
	// The middle of the grabber comes under the pointer.
	const double ratio = (grab_position - grabber / 2.0) / travel;
	const ObjectGuard guard(this);
	// Vertical sliders grow upwards while y grows downwards, so the ratio is turned round.
	set_as_ratio(orientation == VERTICAL ? 1 - ratio : ratio);
	if (guard) {
		is_grabbed = true;
		// Read back instead of kept from above, where a press within half a grabber of an end
		// gives a ratio below 0 or above 1.
		grab_ratio = get_as_ratio();
	}
}

void Slider::_drag(const Point2 &p_position) {
	const int axis = orientation;
	const float travel = to_pixels(get_size()[axis]) - get_picture_size(get_icon("grabber"_name))[axis];
	if (travel > 0) {
		// Measured from the press and not from the last motion, so rounding of the value to steps
		// doesn't add up over a drag. With a travel of 80, a motion of 20 pixels adds 0.25 to the
		// ratio at the press.
		const float motion = p_position[axis] - grab_position;
		set_as_ratio(grab_ratio + (orientation == VERTICAL ? -motion : motion) / travel);
	}
}

void Slider::_handle_keys(const Ref<InputEvent> &p_event) {
	struct Key {
		const StringName &action;
		Orientation axis;
		int direction;
	};
	const Key keys[] = { { "ui_left"_name, HORIZONTAL, -1 }, { "ui_right"_name, HORIZONTAL, 1 }, { "ui_up"_name, VERTICAL, 1 },
		{ "ui_down"_name, VERTICAL, -1 } };
	for (const Key &key : keys) {
		if (p_event->is_action_pressed(key.action, true)) {
			// What goes across the axis is for somebody else, such as the focus.
			if (key.axis == orientation) {
				accept_event();
				set_value(get_value() + key.direction * get_step());
			}
			return;
		}
	}
	// Unlike the check above, the one below doesn't ask whether the key went down, so a release
	// has to be dropped here.
	if (!p_event->is_pressed()) {
		return;
	}
	const bool is_home = p_event->is_action("ui_home"_name);
	if (is_home || p_event->is_action("ui_end"_name)) {
		accept_event();
		set_value(is_home ? get_min() : get_max());
	}
}

void Slider::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	// Comes before the check for being editable, so that a slider that is locked in the middle of
	// a drag still lets go of its grabber.
	if (button && button->get_button_index() == BUTTON_LEFT && !button->is_pressed()) {
		is_grabbed = false;
		return;
	}
	if (!editable) {
		return;
	}
	if (button) {
		const int index = button->get_button_index();
		if (index == BUTTON_LEFT) {
			// Only presses get here, since releases of the left button have returned above.
			_press(button->get_position());
		} else if (scrollable && button->is_pressed() && (index == BUTTON_WHEEL_UP || index == BUTTON_WHEEL_DOWN)) {
			const ObjectGuard guard(this);
			grab_focus();
			if (guard) {
				set_value(get_value() + (index == BUTTON_WHEEL_UP ? get_step() : -get_step()));
			}
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (is_grabbed) {
			_drag(motion->get_position());
		}
	} else {
		_handle_keys(p_event);
	}
}

void Slider::_draw() {
	const int width = to_pixels(get_size().x);
	const int height = to_pixels(get_size().y);
	const Ref<StyleBox> track = get_stylebox("slider"_name);
	const Ref<StyleBox> filling = get_stylebox(_is_highlighted() ? "grabber_area_highlight"_name : "grabber_area"_name);
	const Ref<Texture> grabber = _get_grabber();
	const Ref<Texture> tick = get_icon("tick"_name);
	const Size2 grabber_size = get_picture_size(grabber);
	const double ratio = get_as_ratio();

	const int axis = orientation;
	const int thickness = to_pixels(get_whole_box_size(track)[1 - axis]);
	const float half_grabber = grabber_size[axis] / 2;
	const float travel = (orientation == VERTICAL ? height : width) - grabber_size[axis];
	// Where the track begins across the axis.
	const int side = ((orientation == VERTICAL ? width : height) - thickness) / 2;

	if (orientation == VERTICAL) {
		draw_box(track, this, Rect2(width / 2 - thickness / 2, 0, thickness, height));
		// The filling starts at the middle of the grabber and ends at the bottom. With a height of
		// 100, a grabber of 20 and a ratio of 0.5, it begins at 100 - 40 - 10 = 50 and is 50 long.
		draw_box(filling, this,
				Rect2(side, to_pixels(height - travel * ratio - half_grabber), thickness, to_pixels(half_grabber + travel * ratio)));
	} else {
		draw_box(track, this, Rect2(0, side, width, thickness));
		draw_box(filling, this, Rect2(0, side, to_pixels(half_grabber + travel * ratio), thickness));
	}
	if (tick_count > 1 && tick.is_valid()) {
		// Puts the middle of a tick where the middle of the grabber stops. With a travel of 80, a
		// grabber of 20 and ticks 4 long, the offset is 8, and five ticks begin at 8, 28, 48, 68
		// and 88.
		const int offset = to_pixels(half_grabber - (orientation == VERTICAL ? tick->get_height() : tick->get_width()) / 2);
		const int border = ticks_on_borders ? 0 : 1;
		// More than one on a pixel can't be told apart, and no screen has so many pixels.
		const int stride = MAX(to_pixels(tick_count / CLAMP(travel, 1.0f, 16384.0f)), 1);
		// 64 bits keep i + stride from overflowing when the count is near the highest int. 4096
		// ticks on a travel of 400 pixels give a stride of 10.
		for (int64_t i = border; i < int64_t(tick_count) - border; i += stride) {
			const int place = to_pixels(i * travel / (tick_count - 1) + offset);
			draw_picture(tick, this, orientation == VERTICAL ? Point2(side, place) : Point2(place, side));
		}
	}
	if (orientation == VERTICAL) {
		draw_picture(grabber, this, Point2(width / 2 - to_pixels(grabber_size.x) / 2, to_pixels(height - ratio * travel - grabber_size.y)));
	} else {
		draw_picture(grabber, this, Point2(to_pixels(travel * ratio), height / 2 - to_pixels(grabber_size.y) / 2));
	}
}

void Slider::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_MOUSE_ENTER:
		case NOTIFICATION_MOUSE_EXIT:
			is_mouse_inside = p_what == NOTIFICATION_MOUSE_ENTER;
			update();
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
		// The release may go elsewhere once the slider is hidden or out of the tree; without this
		// it could come back still grabbed.
		case NOTIFICATION_EXIT_TREE: is_mouse_inside = is_grabbed = false; break;
		case NOTIFICATION_THEME_CHANGED:
			minimum_size_changed();
			update();
			break;
		case NOTIFICATION_DRAW: _draw(); break;
	}
}

Size2 Slider::get_minimum_size() const {
	const Size2 track = get_whole_box_size(get_stylebox("slider"_name));
	const Size2 grabber = get_picture_size(get_icon("grabber"_name));
	Size2 size(to_pixels(track.x), to_pixels(track.y));
	float &thickness = size[1 - orientation];
	// Only the thickness makes room for the grabber; along the axis the track's own size is the
	// minimum.
	thickness = MAX(thickness, float(to_pixels(grabber[1 - orientation])));
	return size;
}

void Slider::set_ticks(int p_count) {
	tick_count = p_count;
	update();
}

void Slider::set_ticks_on_borders(bool p_enabled) {
	ticks_on_borders = p_enabled;
	update();
}

void Slider::set_editable(bool p_editable) {
	editable = p_editable;
	update();
}

void Slider::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &Slider::_gui_input);
	ClassDB::bind_method({ "set_ticks", "count" }, &Slider::set_ticks);
	ClassDB::bind_method({ "get_ticks" }, &Slider::get_ticks);
	ClassDB::bind_method({ "get_ticks_on_borders" }, &Slider::get_ticks_on_borders);
	ClassDB::bind_method({ "set_ticks_on_borders", "ticks_on_border" }, &Slider::set_ticks_on_borders);
	ClassDB::bind_method({ "set_editable", "editable" }, &Slider::set_editable);
	ClassDB::bind_method({ "is_editable" }, &Slider::is_editable);
	ClassDB::bind_method({ "set_scrollable", "scrollable" }, &Slider::set_scrollable);
	ClassDB::bind_method({ "is_scrollable" }, &Slider::is_scrollable);

	// Setters and getters are looked up by name, so these strings must match the methods bound
	// above.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editable"), "set_editable", "is_editable");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "scrollable"), "set_scrollable", "is_scrollable");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tick_count", PROPERTY_HINT_RANGE, "0,4096,1"), "set_ticks", "get_ticks");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "ticks_on_borders"), "set_ticks_on_borders", "get_ticks_on_borders");
}
