// What bodies and areas have in common: a place in a space, shapes, collision layers, and the ids of the objects that they stand
// for. Made and freed by `Physics2DServerSW`; used by the thread that runs the server.
//
// Every enabled shape of an object that is in a space has one element in the space's broad phase. Added, replaced and moved shapes
// get there when the server drains its list of pending shape updates, and so do all shapes of an object that enters a space: scripts add
// most things first and place them afterwards, and until then all lie on each other. Removed and disabled ones leave at once.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/rid.h"
#include "core/containers/self_list.h"
#include "core/math/transform_2d.h"
#include "core/object/object.h"
#include "core/variant/variant.h"
#include "servers/physics_2d/collision/shape_2d_sw.h"

class Space2DSW;

class CollisionObject2DSW : public ShapeOwner2DSW {
public:
	enum Kind : int {
		KIND_AREA,
		KIND_BODY,
	};

	// One use of a shape. Its place in the list is the shape index that contacts, queries and the broad phase speak of.
	struct Shape {
		Transform2D local_transform;
		Transform2D local_inv_transform;
		// 0 when the broad phase doesn't know the shape.
		uint32_t broadphase_id = 0;
		// What the broad phase was last told, in the space's coordinates.
		Rect2 aabb;
		Shape2DSW *shape = nullptr;
		Variant metadata;
		bool disabled = false;
		bool one_way_collision = false;
		real_t one_way_collision_margin = 0;
	};

private:
	const Kind kind;
	RID self;
	ObjectID instance_id = 0;
	ObjectID canvas_instance_id = 0;
	bool pickable = true;
	bool static_in_broadphase = true;
	// Waits among the server's newcomers.
	bool is_newcomer = false;
	// Shapes have since the last update, or the place of a newcomer.
	bool has_changed = false;

	void _queue_shape_update();
	// Of the shape at the index and of all behind it.
	void _remove_from_broadphase(uint32_t p_first);
	// Makes the missing elements too.
	template <typename GetRect>
	void _place_in_broadphase(const GetRect &p_get_rect);

protected:
	LocalVector<Shape> shapes;

	static bool _is_finite(const Transform2D &p_transform) {
		const Vector2 sum = p_transform[0] * 0 + p_transform[1] * 0 + p_transform[2] * 0;
		return sum.x + sum.y == 0;
	}

	explicit CollisionObject2DSW(Kind p_kind, bool p_static_in_broadphase) :
			kind(p_kind), static_in_broadphase(p_static_in_broadphase), shape_update_link(this) {}

	void _change_space(Space2DSW *p_space);
	void _set_transform(const Transform2D &p_transform, bool p_update_shapes = true);
	void _set_inv_transform(const Transform2D &p_inv_transform) { inv_transform = p_inv_transform; }
	void _set_broadphase_static(bool p_static);
	void _remove_from_broadphase();
	void _update_broadphase_rects();
	// Over the way of a motion, so that a fast body meets what lies on it.
	void _update_broadphase_rects_swept(const Vector2 &p_motion);

	// Before shapes leave the broad phase, and with them the pairs that tell who touches the object.
	virtual void _on_shapes_leaving() {}
	// After the broad phase has heard of a change of shapes or layers.
	virtual void _on_shapes_changed() = 0;

public:
	// In the server's list of pending shape updates, or among its newcomers.
	SelfList<CollisionObject2DSW> shape_update_link;

	// Layers that the object is in and layers that it looks at. Change them with the setters, which tell the broad phase.
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;

private:
	// Last, next to what the step reads of a body.
	Transform2D inv_transform;
	Transform2D transform;
	Space2DSW *space = nullptr;

public:
	Kind get_kind() const { return kind; }
	const RID &get_self() const { return self; }
	void set_self(const RID &p_self) { self = p_self; }
	ObjectID get_instance_id() const { return instance_id; }
	void set_instance_id(ObjectID p_instance_id) { instance_id = p_instance_id; }
	ObjectID get_canvas_instance_id() const { return canvas_instance_id; }
	void set_canvas_instance_id(ObjectID p_instance_id) { canvas_instance_id = p_instance_id; }
	bool is_pickable() const { return pickable; }
	void set_pickable(bool p_pickable) { pickable = p_pickable; }

	const Transform2D &get_transform() const { return transform; }
	const Transform2D &get_inv_transform() const { return inv_transform; }
	Space2DSW *get_space() const { return space; }
	// Null takes the object out of all spaces.
	virtual void set_space(Space2DSW *p_space) = 0;

	void set_collision_layer(uint32_t p_layer);
	void set_collision_mask(uint32_t p_mask);
	// Whether either looks at a layer that the other is in.
	bool test_collision_mask(const CollisionObject2DSW *p_other) const {
		return collision_layer & p_other->collision_mask || p_other->collision_layer & collision_mask;
	}

	int get_shape_count() const { return int(shapes.size()); }
	void add_shape(Shape2DSW *p_shape, const Transform2D &p_transform = Transform2D(), bool p_disabled = false);
	void set_shape(int p_index, Shape2DSW *p_shape);
	void set_shape_transform(int p_index, const Transform2D &p_transform);
	void set_shape_metadata(int p_index, const Variant &p_metadata);
	void set_shape_as_disabled(int p_idx, bool p_disabled);
	void set_shape_as_one_way_collision(int p_idx, bool p_one_way_collision, real_t p_margin);
	void remove_shape(int p_index);
	void clear_shapes();
	// Every use of the shape.
	void remove_shape(Shape2DSW *p_shape) override;
	void _shape_changed() override;
	// For a newcomer.
	void enter_broadphase();

	Shape2DSW *get_shape(int p_index) const {
		FAIL_INDEX_V(p_index, shapes.size(), nullptr);
		return shapes.ptr()[p_index].shape;
	}
	Transform2D get_shape_transform(int p_index) const {
		FAIL_INDEX_V(p_index, shapes.size(), Transform2D());
		return shapes.ptr()[p_index].local_transform;
	}
	Transform2D get_shape_inv_transform(int p_index) const {
		FAIL_INDEX_V(p_index, shapes.size(), Transform2D());
		return shapes.ptr()[p_index].local_inv_transform;
	}
	Rect2 get_shape_aabb(int p_index) const {
		FAIL_INDEX_V(p_index, shapes.size(), Rect2());
		return shapes.ptr()[p_index].aabb;
	}
	Variant get_shape_metadata(int p_index) const {
		FAIL_INDEX_V(p_index, shapes.size(), Variant());
		return shapes.ptr()[p_index].metadata;
	}
	// A shape that isn't there takes part in nothing.
	bool is_shape_set_as_disabled(int p_idx) const {
		FAIL_INDEX_V(p_idx, shapes.size(), true);
		return shapes.ptr()[p_idx].disabled;
	}
	bool is_shape_set_as_one_way_collision(int p_idx) const {
		FAIL_INDEX_V(p_idx, shapes.size(), false);
		return shapes.ptr()[p_idx].one_way_collision;
	}
	real_t get_shape_one_way_collision_margin(int p_idx) const {
		FAIL_INDEX_V(p_idx, shapes.size(), 0);
		return shapes.ptr()[p_idx].one_way_collision_margin;
	}
};
