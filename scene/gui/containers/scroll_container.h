// Shows its content through a window with scroll bars, which come when they are needed.
//
// The bars are children of the container. Scripts may restyle them, move them elsewhere or free them; an axis without a bar doesn't
// scroll. A drawing decides which bars show, by the size that the last layout has found for the content; when that changes the room,
// another layout follows.
//
// Vectors and arrays have an entry for each axis: 0 is horizontal.
#pragma once

#include "scene/gui/controls/container.h"

class HScrollBar;
class InputEventMouseButton;
class ScrollBar;
class VScrollBar;

class ScrollContainer : public Container {
	OBJECT_CLASS(ScrollContainer, Container);

	ObjectID bar_ids[2] = {};
	bool scroll_enabled[2] = { true, true };
	bool follow_focus = false;
	// What has got the focus in this frame, unless somebody has scrolled since. 0 for none.
	ObjectID followed_id = 0;
	// How far a finger moves before it scrolls, in pixels.
	int deadzone = 0;
	Size2 content_min_size;
	Vector2 scroll_offset;
	// How often bars have come or gone in the flush of the message queue in which the last one did.
	int bar_turns = 0;
	uint32_t turning_flush = 0;

	// A finger drags the content, or has let go of it while it still moves.
	bool touch_dragging = false;
	bool coasting = false;
	bool past_deadzone = false;
	// Pixels a second.
	Vector2 drag_velocity;
	Vector2 drag_travel;
	// What it was when the speed was measured.
	Vector2 sampled_travel;
	Vector2 drag_origin;
	float idle_time = 0;

	ScrollBar *_add_bar(ScrollBar *p_bar, const char *p_name);
	ScrollBar *_get_bar(int p_axis) const;
	// Null unless the bar shows.
	ScrollBar *_get_shown_bar(int p_axis) const;
	Control *_as_content(Node *p_node) const;
	void _layout();
	bool _hides_bar(bool p_is_shown, bool p_content_fits);
	void _refresh_scrollbars();
	void _scroll_pages(int p_axis, double p_pages);
	void _scroll_by_button(const InputEventMouseButton &p_event);
	void _press_content();
	void _drag_content(const Vector2 &p_relative);
	void _coast(float p_delta);
	void _end_drag();
	void _set_scroll(int p_axis, int p_value);
	int _get_scroll(int p_axis) const;
	void _set_scroll_enabled(int p_axis, bool p_enable);

	void _scroll_moved(float p_value);
	void _gui_input(const Ref<InputEvent> &p_event);
	void _update_scrollbar_position();
	bool _scroll_to(const Control *p_control);
	void _ensure_focused_visible(Control *p_control);
	void _ensure_still_visible();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ScrollContainer();

	Size2 get_minimum_size() const override;
	bool clips_input() const override { return true; }
	String get_configuration_warning() const override;

	void set_h_scroll(int p_value) { _set_scroll(0, p_value); }
	int get_h_scroll() const { return _get_scroll(0); }
	void set_v_scroll(int p_value) { _set_scroll(1, p_value); }
	int get_v_scroll() const { return _get_scroll(1); }
	// Without scrolling the container is as large as its content.
	void set_enable_h_scroll(bool p_enable) { _set_scroll_enabled(0, p_enable); }
	bool is_h_scroll_enabled() const { return scroll_enabled[0]; }
	void set_enable_v_scroll(bool p_enable) { _set_scroll_enabled(1, p_enable); }
	bool is_v_scroll_enabled() const { return scroll_enabled[1]; }
	void set_deadzone(int p_deadzone) { deadzone = p_deadzone; }
	int get_deadzone() const { return deadzone; }
	// Scrolls to what gets the focus.
	void set_follow_focus(bool p_enabled) { follow_focus = p_enabled; }
	bool is_following_focus() const { return follow_focus; }
	// Null when somebody has freed them.
	HScrollBar *get_h_scrollbar() const;
	VScrollBar *get_v_scrollbar() const;
};
