// Base of what lives in a space: bodies and areas. Holds the shape slots, each a shape with its own place in the object, and keeps one
// broad-phase entry for every slot while the object is in a space.
//
// The server makes objects and deletes them after they have left their space and lost their slots. Changed slots are registered anew
// by `update_pending_shapes`, which the server calls before each step and before whatever needs the shapes as they are. So are the
// slots of an object that enters a space: scripts add most things first and place them afterwards, and until then all lie on each other.
#pragma once

#include "core/base/main_first_mutex.h"
#include "core/containers/local_vector.h"
#include "core/containers/self_list.h"
#include "core/math/transform.h"
#include "core/object/object.h"
#include "servers/physics_3d/broad_phase_sw.h"
#include "servers/physics_3d/collision/shape_sw.h"
#include "servers/physics_common/creation_order.h"

class SpaceSW;

class CollisionObjectSW : public ShapeOwnerSW, public CreationOrdered {
public:
	enum Type : int {
		TYPE_AREA,
		TYPE_BODY,
	};

private:
	struct Shape {
		Transform xform;
		Transform xform_inv;
		// 0 while the slot has no entry.
		BroadPhaseSW::ID bpid = 0;
		// The world's, as last given to the broad phase.
		AABB aabb_cache;
		ShapeSW *shape = nullptr;
		bool disabled = false;
	};

	const Type type;
	bool _static = true;
	bool ray_pickable = true;
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;
	LocalVector<Shape> shapes;
	SpaceSW *space = nullptr;
	Transform transform;
	Transform inv_transform;
	RID self;
	// Of the object outside the server that this one stands for; 0 when there is none.
	ObjectID instance_id = 0;

	SelfList<CollisionObjectSW> pending_shape_update_list{ this };
	static SelfList<CollisionObjectSW>::List pending_shape_updates;
	// What has entered a space since the last update, in that order: pairs are solved in the order in which they are made.
	static SelfList<CollisionObjectSW>::List newcomers;
	// Waits among them.
	bool is_newcomer = false;
	// Slots have since the last update, or the place of a newcomer. Without a space that waits: the object may belong to another thread.
	bool has_changed = false;

	void _queue_shape_update();
	void _move_shape(int p_index, const AABB &p_aabb);
	void _unregister_shapes_from(uint32_t p_index);
	void _filter_changed();

protected:
	explicit CollisionObjectSW(Type p_type) : type(p_type) {}

	// Whether `_set_transform` takes it.
	static bool _is_in_reach(const Transform &p_transform);
	// Refuses a transform that is too far away or not finite, with a report. The inverse is set apart, since it depends on the kind of
	// object how it is made.
	void _set_transform(const Transform &p_transform, bool p_update_shapes = true);
	void _set_inv_transform(const Transform &p_transform) { inv_transform = p_transform; }
	void _set_space(SpaceSW *p_space);
	// Tells the broad phase whether the object moves by itself: two static ones never meet.
	void _set_static(bool p_static);
	void _unregister_shapes() { _unregister_shapes_from(0); }
	void _update_shapes();
	// The boxes cover the way as well.
	void _update_shapes_with_motion(const Vector3 &p_motion);

	// After the slots were registered anew.
	virtual void _shapes_changed() = 0;
	// Before something changes on which others may rest.
	virtual void _wake_up_neighbours() {}

public:
	// Held by whatever changes something in a space or asks: queries bring the shapes of all spaces up to date, and any thread may ask.
	static const MainFirstMutex lock;

	~CollisionObjectSW() override;

	// Registers what waits for it. Changes of slots only queue the object.
	static void update_pending_shapes();

	// From `ShapeOwnerSW`: the data of a shape changed; a shape is about to be freed.
	void _shape_changed() override;
	void remove_shape(ShapeSW *p_shape) override;

	virtual void set_space(SpaceSW *p_space) = 0;

	void add_shape(ShapeSW *p_shape, const Transform &p_transform = Transform(), bool p_disabled = false);
	void set_shape(int p_index, ShapeSW *p_shape);
	void set_shape_transform(int p_index, const Transform &p_transform);
	void set_shape_as_disabled(int p_index, bool p_disabled);
	// Later slots move down by one.
	void remove_shape(int p_index);
	void clear_shapes() {
		while (!shapes.empty()) {
			remove_shape(0);
		}
	}

	int get_shape_count() const { return int(shapes.size()); }
	ShapeSW *get_shape(int p_index) const { return shapes[p_index].shape; }
	const Transform &get_shape_transform(int p_index) const { return shapes[p_index].xform; }
	const Transform &get_shape_inv_transform(int p_index) const { return shapes[p_index].xform_inv; }
	const AABB &get_shape_aabb(int p_index) const { return shapes[p_index].aabb_cache; }
	// The shape's measure in the scale of the world.
	real_t get_shape_area(int p_index) const;
	// A disabled slot touches nothing and no query finds it. It stays in the broad phase.
	bool is_shape_set_as_disabled(int p_idx) const {
		CRASH_INDEX(p_idx, shapes.size());
		return shapes.ptr()[p_idx].disabled;
	}
	bool is_shape_disabled(int p_index) const {
		CRASH_INDEX(p_index, shapes.size());
		return shapes.ptr()[p_index].disabled;
	}

	Type get_type() const { return type; }
	SpaceSW *get_space() const { return space; }
	const Transform &get_transform() const { return transform; }
	const Transform &get_inv_transform() const { return inv_transform; }
	bool is_static() const { return _static; }

	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
	void set_instance_id(ObjectID p_instance_id) { instance_id = p_instance_id; }
	ObjectID get_instance_id() const { return instance_id; }

	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	// One of the two looking for the other is enough.
	bool test_collision_mask(const CollisionObjectSW *p_other) const {
		return (collision_layer & p_other->collision_mask) || (p_other->collision_layer & collision_mask);
	}

	void set_ray_pickable(bool p_enable) { ray_pickable = p_enable; }
	bool is_ray_pickable() const { return ray_pickable; }
};
