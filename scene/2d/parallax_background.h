// Scrolls the `ParallaxLayer` nodes that are its children behind the world, each at its own pace. It hears of each new view from the
// current camera of the viewport that it shows in.
#pragma once

#include "scene/tree/canvas_layer.h"

class ParallaxLayer;

class ParallaxBackground : public CanvasLayer {
	OBJECT_CLASS(ParallaxBackground, CanvasLayer);

	// Where the world's origin is on the screen, and how large the world is shown there.
	Vector2 scroll_offset;
	float zoom_scale = 1;
	Vector2 scroll_base_offset;
	Vector2 scroll_base_scale = Vector2(1, 1);
	// What stands for the camera on the screen; layers scroll around it.
	Vector2 camera_screen_offset;
	StringName camera_group;
	// The view stays between them, along each axis where the end lies behind the beginning.
	Vector2 scroll_limit_begin;
	Vector2 scroll_limit_end;
	// The layers got these last.
	Vector2 layer_offset;
	float layer_scale = 1;
	Vector2 layer_screen_offset;
	bool scroll_ignore_camera_zoom = false;

	void _camera_moved(const Transform2D &p_transform, const Vector2 &p_screen_offset);
	void _refresh_layers();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ParallaxBackground();

	void set_scroll_offset(const Vector2 &p_offset);
	Vector2 get_scroll_offset() const { return scroll_offset; }
	void set_scroll_base_offset(const Vector2 &p_offset);
	Vector2 get_scroll_base_offset() const { return scroll_base_offset; }
	void set_scroll_base_scale(const Vector2 &p_scale);
	Vector2 get_scroll_base_scale() const { return scroll_base_scale; }
	void set_limit_begin(const Vector2 &p_limit);
	Vector2 get_limit_begin() const { return scroll_limit_begin; }
	void set_limit_end(const Vector2 &p_limit);
	Vector2 get_limit_end() const { return scroll_limit_end; }
	// Counts from the next view on.
	void set_ignore_camera_zoom(bool p_ignore) { scroll_ignore_camera_zoom = p_ignore; }
	bool is_ignore_camera_zoom() const { return scroll_ignore_camera_zoom; }

	// For a layer that has changed.
	void scroll_layer(ParallaxLayer *p_layer) const;
};
