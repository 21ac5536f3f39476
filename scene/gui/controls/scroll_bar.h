// A range that scrolls something: the grabber's length is the page that is seen. Whoever owns the bar sets its bounds and page, and
// listens to "value_changed".
//
// On touch screens another control can be dragged in its place, the "drag node"; the bar moves on by itself after a flick.
#pragma once

#include "core/base/alignment.h"
#include "scene/gui/controls/range.h"

class ScrollBar : public Range {
	OBJECT_CLASS(ScrollBar, Range);

	enum Part {
		PART_NONE,
		PART_DECREMENT,
		PART_TRACK,
		PART_INCREMENT,
	};

	const Orientation orientation;
	float custom_step = -1;
	Part highlight = PART_NONE;

	// While the grabber is dragged.
	bool is_grabbed = false;
	// From the end of the button before the track.
	float grab_offset = 0;
	float grab_ratio = 0;

	// Moves the value to a page that was jumped to.
	bool smooth_scrolling = false;
	bool is_scrolling_smoothly = false;
	double target_value = 0;

	ObjectID drag_node_id = 0;
	NodePath drag_node_path;
	bool drag_node_enabled = true;
	// A finger drags it, or has let go of it while it still moves.
	bool is_touched = false;
	bool is_coasting = false;
	// Along the bar: in values a second, how far the finger went back, that at the last measurement, and the value at the press.
	float drag_speed = 0;
	float drag_travel = 0;
	float sampled_travel = 0;
	float drag_origin = 0;
	float time_since_motion = 0;

	// In pixels along the bar.
	struct Lengths {
		float bar;
		// The buttons at the ends.
		float decrement;
		float increment;
		// How far the grabber can go, and how long it is.
		double travel;
		double grabber;
	};
	Lengths _measure() const;
	float _get_grabber_min_length() const;
	double _get_click_step() const { return custom_step >= 0 ? custom_step : get_step(); }
	void _press(float p_place);
	void _jump(double p_distance);
	void _handle_keys(const Ref<InputEvent> &p_event);
	void _draw();
	void _scroll_smoothly(float p_delta);
	void _coast(float p_delta);
	void _connect_drag_node();
	void _disconnect_drag_node();

	void _gui_input(const Ref<InputEvent> &p_event);
	void _drag_node_input(const Ref<InputEvent> &p_event);
	void _drag_node_exit();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	explicit ScrollBar(Orientation p_orientation);

public:
	Size2 get_minimum_size() const override;

	// Of the buttons at the ends and the keys; that of the range when it is negative.
	void set_custom_step(float p_step) { custom_step = p_step; }
	float get_custom_step() const { return custom_step; }
	// Relative to the scroll bar.
	void set_drag_node_path(const NodePath &p_path);
	void set_drag_node_enabled(bool p_enabled) { drag_node_enabled = p_enabled; }
	void set_smooth_scrolling(bool p_enabled) { smooth_scrolling = p_enabled; }
};

class HScrollBar : public ScrollBar {
	OBJECT_CLASS(HScrollBar, ScrollBar);

public:
	HScrollBar() : ScrollBar(HORIZONTAL) { set_v_size_flags(0); }
};

class VScrollBar : public ScrollBar {
	OBJECT_CLASS(VScrollBar, ScrollBar);

public:
	VScrollBar() : ScrollBar(VERTICAL) { set_h_size_flags(0); }
};
