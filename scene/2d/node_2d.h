// An item with a place: position, rotation and scale, or any transform of the plane. Angles are in radians where the name doesn't say
// degrees; "global" is relative to the world instead of the parent.
#pragma once

#include "scene/2d/canvas_item.h"

class Node2D : public CanvasItem {
	OBJECT_CLASS(Node2D, CanvasItem);

	// Always right. The three below are worked out from it after it was set whole, when somebody asks.
	Transform2D transform;
	mutable Vector2 position;
	mutable float rotation = 0;
	mutable Vector2 scale = Vector2(1, 1);
	mutable bool cached_values_stale = false;
	bool z_as_relative = true;
	int z_index = 0;

	void _refresh_cached_values() const;
	void _rebuild_transform();
	void _publish_transform();
	void _move_along(const Vector2 &p_axis, float p_delta, bool p_scaled);

protected:
	static void _bind_methods();

public:
	void set_position(const Vector2 &p_position);
	Vector2 get_position() const;
	void set_rotation(float p_radians);
	float get_rotation() const;
	void set_rotation_degrees(float p_degrees);
	float get_rotation_degrees() const;
	// Zeros become tiny, so that the transform can be undone.
	void set_scale(const Vector2 &p_scale);
	Vector2 get_scale() const;
	void set_transform(const Transform2D &p_transform);
	Transform2D get_transform() const override { return transform; }
	// Global; the identity without a parent on the canvas.
	Transform2D get_parent_transform() const;

	void rotate(float p_radians) { set_rotation(get_rotation() + p_radians); }
	// With `p_scaled`, in units of the node's own scale.
	void move_local_x(float p_delta, bool p_scaled = false) { _move_along(transform[0], p_delta, p_scaled); }
	void move_local_y(float p_delta, bool p_scaled = false) { _move_along(transform[1], p_delta, p_scaled); }
	void translate(const Vector2 &p_offset) { set_position(get_position() + p_offset); }
	void global_translate(const Vector2 &p_offset) { set_global_position(get_global_position() + p_offset); }
	void apply_scale(const Vector2 &p_ratio) { set_scale(get_scale() * p_ratio); }

	void set_global_position(const Vector2 &p_position);
	Vector2 get_global_position() const { return get_global_transform().get_origin(); }
	void set_global_rotation(float p_radians);
	float get_global_rotation() const { return get_global_transform().get_rotation(); }
	void set_global_rotation_degrees(float p_degrees);
	float get_global_rotation_degrees() const;
	void set_global_scale(const Vector2 &p_scale);
	Vector2 get_global_scale() const { return get_global_transform().get_scale(); }
	void set_global_transform(const Transform2D &p_transform);

	// What is higher is drawn above all that is lower on the canvas, whatever the order in the tree; from -4096 to 4096. It counts from
	// the parent's unless that is switched off.
	void set_z_index(int p_z);
	int get_z_index() const { return z_index; }
	void set_z_as_relative(bool p_enable);
	bool is_z_relative() const { return z_as_relative; }

	void look_at(const Vector2 &p_point) { rotate(get_angle_to(p_point)); }
	float get_angle_to(const Vector2 &p_point) const { return (to_local(p_point) * get_scale()).angle(); }
	Vector2 to_local(const Vector2 &p_global_point) const { return get_global_transform().affine_inverse().xform(p_global_point); }
	Vector2 to_global(const Vector2 &p_local_point) const { return get_global_transform().xform(p_local_point); }
	// From this node's space to that of an ancestor.
	Transform2D get_relative_transform_to_parent(const Node *p_parent) const;
};
