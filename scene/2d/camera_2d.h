// Decides what a viewport shows of its 2D world. While it is the current camera there, it places the viewport's canvas so that the
// view follows the node: at once, or softly, and not before the node leaves the middle of the view when drag margins are on. Limits
// keep the view inside a part of the world.
//
// Cameras of one viewport are in a group that is named after it, and so is who wants to hear of each new view: "_camera_moved" is
// called with the canvas transform and the place on the screen that stands for the camera.
#pragma once

#include "scene/2d/node_2d.h"

class Camera2D : public Node2D {
	OBJECT_CLASS(Camera2D, Node2D);

public:
	// What the camera's place is in the view.
	enum AnchorMode : int {
		ANCHOR_MODE_FIXED_TOP_LEFT,
		ANCHOR_MODE_DRAG_CENTER,
	};

	// When a soft camera moves.
	enum Camera2DProcessMode : int {
		CAMERA2D_PROCESS_PHYSICS,
		CAMERA2D_PROCESS_IDLE,
	};

private:
	// What the view follows, before and after smoothing; in the world.
	Vector2 camera_position;
	Vector2 smoothed_position;
	// By which the last view would be turned, in radians. A node that is flipped keeps it the same way up.
	float view_rotation = 0;
	// The next update jumps to the node.
	bool first_update = true;
	// May dangle; the id tells.
	Viewport *custom_viewport = nullptr;
	ObjectID custom_viewport_id = 0;
	// Where the camera is now; 0 outside the tree.
	ObjectID viewport_id = 0;
	StringName viewport_group;
	StringName canvas_group;

	Vector2 offset;
	// Units of the world in a pixel.
	Vector2 zoom = Vector2(1, 1);
	AnchorMode anchor_mode = ANCHOR_MODE_DRAG_CENTER;
	bool rotating = false;
	bool current = false;
	float smoothing_speed = 5;
	bool smoothing_enabled = false;
	// By `Margin`, these two; the second one as fractions of half the view.
	int limit[4] = { -10000000, -10000000, 10000000, 10000000 };
	float drag_margin[4] = { 0.2f, 0.2f, 0.2f, 0.2f };
	bool limit_smoothed = false;
	// For x and y, these three: whether the node drags the camera; where in the margins the camera is instead, from -1 to 1; and
	// whether that was set since the last update.
	bool drag_margin_enabled[2] = {};
	float drag_offset[2] = {};
	bool is_drag_offset_new[2] = {};
	Vector2 camera_screen_center;
	Camera2DProcessMode process_mode = CAMERA2D_PROCESS_IDLE;

	// For editors.
	bool editor_draw_screen = true;
	bool editor_draw_limits = false;
	bool editor_draw_drag_margin = false;

	Viewport *_get_current_viewport() const;
	void _attach_viewport();
	void _leave_viewport();
	// A camera that came before this one went may be current, too, and shows its view from now on.
	void _hand_over(Viewport *p_viewport);
	void _apply_process_mode();
	void _follow_node(const Vector2 &p_position, const Vector2 &p_screen);
	void _follow_node_along(int p_axis, float p_position, float p_screen);
	void _stop_at_limits(const Vector2 &p_half_view, const Vector2 &p_view);
	void _set_drag_offset(int p_axis, float p_offset);
	void _update_scroll();
	// Shows a change at once, while the camera goes on softly from where it was.
	void _update_scroll_only();
	void _make_current(Object *p_camera) { current = p_camera == this; }
	void _set_current(bool p_current);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	// From the world to the screen. Moves the camera on.
	virtual Transform2D get_camera_transform();

public:
	Camera2D();

	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }
	void set_anchor_mode(AnchorMode p_anchor_mode);
	AnchorMode get_anchor_mode() const { return anchor_mode; }
	// Whether the view turns with the node.
	void set_rotating(bool p_rotating);
	bool is_rotating() const { return rotating; }
	// One camera of a viewport is current at a time.
	void make_current();
	void clear_current();
	bool is_current() const { return current; }
	void set_process_mode(Camera2DProcessMode p_mode);
	Camera2DProcessMode get_process_mode() const { return process_mode; }

	// Edges that the view doesn't pass, in the world. They show with the next update.
	void set_limit(Margin p_margin, int p_limit);
	int get_limit(Margin p_margin) const;
	void set_limit_smoothing_enabled(bool p_enabled);
	bool is_limit_smoothing_enabled() const { return limit_smoothed; }
	void set_v_drag_enabled(bool p_enabled) { drag_margin_enabled[1] = p_enabled; }
	bool is_v_drag_enabled() const { return drag_margin_enabled[1]; }
	void set_h_drag_enabled(bool p_enabled) { drag_margin_enabled[0] = p_enabled; }
	bool is_h_drag_enabled() const { return drag_margin_enabled[0]; }
	void set_v_offset(float p_offset) { _set_drag_offset(1, p_offset); }
	float get_v_offset() const { return drag_offset[1]; }
	void set_h_offset(float p_offset) { _set_drag_offset(0, p_offset); }
	float get_h_offset() const { return drag_offset[0]; }
	void set_drag_margin(Margin p_margin, float p_drag_margin);
	float get_drag_margin(Margin p_margin) const;

	Vector2 get_camera_position() const { return camera_position; }
	Vector2 get_camera_screen_center() const { return camera_screen_center; }
	// Mirrors the view when it is negative.
	void set_zoom(const Vector2 &p_zoom);
	Vector2 get_zoom() const { return zoom; }
	// The camera moves this viewport instead of the one that it is in; a node that is none ends that.
	void set_custom_viewport(Node *p_viewport);
	Node *get_custom_viewport() const;
	void set_follow_smoothing(float p_speed) { smoothing_speed = p_speed; }
	float get_follow_smoothing() const { return smoothing_speed; }
	void set_enable_follow_smoothing(bool p_enabled);
	bool is_follow_smoothing_enabled() const { return smoothing_enabled; }
	void force_update_scroll() { _update_scroll(); }
	void reset_smoothing();
	// Puts the camera where the offsets in the margins say.
	void align();

	void set_screen_drawing_enabled(bool p_enabled) { editor_draw_screen = p_enabled; }
	bool is_screen_drawing_enabled() const { return editor_draw_screen; }
	void set_limit_drawing_enabled(bool p_enabled) { editor_draw_limits = p_enabled; }
	bool is_limit_drawing_enabled() const { return editor_draw_limits; }
	void set_margin_drawing_enabled(bool p_enabled) { editor_draw_drag_margin = p_enabled; }
	bool is_margin_drawing_enabled() const { return editor_draw_drag_margin; }
};
