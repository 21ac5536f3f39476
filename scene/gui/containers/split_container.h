// Puts two children side by side, or one above the other, with a gap that can be dragged.
#pragma once

#include "scene/gui/controls/container.h"

class SplitContainer : public Container {
	OBJECT_CLASS(SplitContainer, Container);

public:
	enum DraggerVisibility : int {
		DRAGGER_VISIBLE,
		// The gap stays.
		DRAGGER_HIDDEN,
		DRAGGER_HIDDEN_COLLAPSED,
	};

private:
	const bool vertical;
	// How far the gap was moved from where the children would have it.
	int split_offset = 0;
	// Keep the offset that the next layout makes of it.
	bool clamp_pending = false;
	// Where the gap begins, after a layout of two children.
	int separator_position = 0;
	bool collapsed = false;
	DraggerVisibility dragger_visibility = DRAGGER_VISIBLE;
	bool hovering_separator = false;

	bool drag_active = false;
	int drag_start_position = 0;
	int drag_start_offset = 0;

	// The first or second child that is seen.
	Control *_get_split_child(int p_index) const;
	int _get_natural_position(const Control *p_first, const Control *p_second, int p_separation) const;
	void _layout_children();
	bool _can_drag() const;
	bool _is_over_separator(const Point2 &p_position) const;
	void _draw_grabber();
	void _gui_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	explicit SplitContainer(bool p_vertical) : vertical(p_vertical) {}

public:
	Size2 get_minimum_size() const override;
	CursorShape get_cursor_shape(const Point2 &p_position = Point2()) const override;

	// May be beyond what the children leave room for; the layout goes only as far as it can.
	void set_split_offset(int p_offset);
	int get_split_offset() const { return split_offset; }
	// Forgets what the next layout can't use.
	void clamp_split_offset();
	// Nothing moves the gap, then.
	void set_collapsed(bool p_collapsed);
	bool is_collapsed() const { return collapsed; }
	void set_dragger_visibility(DraggerVisibility p_visibility);
	DraggerVisibility get_dragger_visibility() const { return dragger_visibility; }
};

class HSplitContainer : public SplitContainer {
	OBJECT_CLASS(HSplitContainer, SplitContainer);

public:
	HSplitContainer() : SplitContainer(false) {}
};

class VSplitContainer : public SplitContainer {
	OBJECT_CLASS(VSplitContainer, SplitContainer);

public:
	VSplitContainer() : SplitContainer(true) {}
};
