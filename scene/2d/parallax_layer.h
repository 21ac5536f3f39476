// A layer of the `ParallaxBackground` that is its parent, which places it while it is in the tree. With mirroring, the layer repeats
// without end.
#pragma once

#include "scene/2d/node_2d.h"

class ParallaxLayer : public Node2D {
	OBJECT_CLASS(ParallaxLayer, Node2D);

	// The layer's place as it was saved; it goes back there when it leaves the tree.
	Vector2 rest_position;
	Vector2 rest_scale;
	// Whether the background has placed the layer since that came into the tree.
	bool is_scrolled = false;
	// How fast the layer moves: 1 is as fast as the world.
	Vector2 motion_scale = Vector2(1, 1);
	Vector2 motion_offset;
	// The distance after which the picture repeats; 0 for never. Never negative.
	Vector2 motion_mirroring;

	void _place();
	void _push_mirroring();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// Of what the background moves, the place of rest.
	Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const override;

	void set_motion_scale(const Vector2 &p_scale);
	Vector2 get_motion_scale() const { return motion_scale; }
	void set_motion_offset(const Vector2 &p_offset);
	Vector2 get_motion_offset() const { return motion_offset; }
	void set_mirroring(const Vector2 &p_mirroring);
	Vector2 get_mirroring() const { return motion_mirroring; }

	// For the background.
	void set_scroll_from_background(const Vector2 &p_offset, float p_scale, const Vector2 &p_screen_offset);
};
