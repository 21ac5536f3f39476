// A range that is set by dragging a grabber along a track, by clicking there, with the wheel or with the keys of the axis.
#pragma once

#include "core/base/alignment.h"
#include "scene/gui/controls/range.h"

class Slider : public Range {
	OBJECT_CLASS(Slider, Range);

	const Orientation orientation;
	int tick_count = 0;
	bool ticks_on_borders = false;
	bool editable = true;
	bool scrollable = true;
	bool is_mouse_inside = false;

	// From a press until its release.
	bool is_grabbed = false;
	int grab_position = 0;
	float grab_ratio = 0;

	bool _is_highlighted() const { return is_mouse_inside || has_focus(); }
	Ref<Texture> _get_grabber() const;
	void _press(const Point2 &p_position);
	void _drag(const Point2 &p_position);
	void _handle_keys(const Ref<InputEvent> &p_event);
	void _draw();
	void _gui_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	explicit Slider(Orientation p_orientation);

public:
	Size2 get_minimum_size() const override;

	// Marks along the track; none below 2.
	void set_ticks(int p_count);
	int get_ticks() const { return tick_count; }
	// Whether the first and the last of them are shown.
	void set_ticks_on_borders(bool p_enabled);
	bool get_ticks_on_borders() const { return ticks_on_borders; }
	void set_editable(bool p_editable);
	bool is_editable() const { return editable; }
	// With the wheel.
	void set_scrollable(bool p_scrollable) { scrollable = p_scrollable; }
	bool is_scrollable() const { return scrollable; }
};

class HSlider : public Slider {
	OBJECT_CLASS(HSlider, Slider);

public:
	HSlider() : Slider(HORIZONTAL) { set_v_size_flags(0); }
};

class VSlider : public Slider {
	OBJECT_CLASS(VSlider, Slider);

public:
	VSlider() : Slider(VERTICAL) { set_h_size_flags(0); }
};
