// Gives the 2D items below it a canvas of their own, above or below those of other layers, with a transform of its own: what stays
// put while the camera moves, such as a score, or what moves at another pace.
//
// The layer shows in the viewport that it is in, or in the one it is given. Between equal layers the order among siblings decides.
#pragma once

#include "core/math/transform_2d.h"
#include "scene/tree/node.h"

class CanvasLayer : public Node {
	OBJECT_CLASS(CanvasLayer, Node);

	int layer = 1;
	Transform2D transform;
	// The transform in parts, unless `are_parts_stale`; radians.
	mutable Vector2 offset;
	mutable float rotation = 0;
	mutable Vector2 scale = Vector2(1, 1);
	mutable bool are_parts_stale = false;

	RID canvas;
	// By id, since a viewport may go before the layer does.
	ObjectID custom_viewport_id = 0;
	ObjectID current_viewport_id = 0;
	bool follow_viewport = false;
	float follow_viewport_scale = 1;
	int sort_counter = 0;

	void _update_parts() const;
	void _update_transform();
	void _send_transform();
	void _send_stacking();
	void _enter_viewport(Viewport *p_viewport);
	void _exit_viewport();
	Viewport *_get_current_viewport() const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	CanvasLayer();
	~CanvasLayer() override;

	void set_layer(int p_layer);
	int get_layer() const { return layer; }
	void set_transform(const Transform2D &p_transform);
	const Transform2D &get_transform() const { return transform; }
	// From the canvas to the viewport that shows it, as it is drawn: with what a layer that follows the viewport gets from it.
	Transform2D get_final_transform() const;
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const;
	void set_rotation(float p_radians);
	float get_rotation() const;
	void set_rotation_degrees(float p_degrees);
	float get_rotation_degrees() const;
	void set_scale(const Vector2 &p_scale);
	Vector2 get_scale() const;

	// Lets the canvas move with the viewport's own, at this pace.
	void set_follow_viewport(bool p_enable);
	bool is_following_viewport() const { return follow_viewport; }
	void set_follow_viewport_scale(float p_scale);
	float get_follow_viewport_scale() const { return follow_viewport_scale; }
	// Tells the server, also when the viewport has got another world.
	void update_follow_viewport();

	// Where the layer shows instead of its own viewport; a node that is none ends that.
	void set_custom_viewport(Node *p_viewport);
	Node *get_custom_viewport() const;

	RID get_canvas() const { return canvas; }
	// The places of the items that hang directly on the canvas, which the tree gives out in its own order.
	int next_sort_index() { return sort_counter++; }
	void reset_sort_index() { sort_counter = 0; }
	// Invalid outside the tree.
	RID get_viewport_rid() const;
	Vector2 get_viewport_visible_size() const;
};
