// What areas, bodies and soft bodies have in common: the Bullet object, who it may meet, where it is, and the space it is in.
//
// Bullet knows no scale: a transform's scale becomes `body_scale`, which goes into the shapes; that of a mirrored one is negative. The
// Bullet object's user pointer leads back here, its user index is the type.
#pragma once

#include "core/containers/vset.h"
#include "core/object/object.h"
#include "modules/bullet/shape_bullet.h"

#include <BulletCollision/CollisionDispatch/btCollisionObject.h>
#include <atomic>

class AreaBullet;
class SpaceBullet;
class btCompoundShape;

class CollisionObjectBullet : public RIDBullet {
public:
	enum Type : int {
		TYPE_AREA,
		TYPE_RIGID_BODY,
		TYPE_SOFT_BODY,
	};
	enum ObjectFlag : int {
		// An area that somebody listens to.
		OBJECT_FLAG_MONITORING_AREA = 1,
	};

private:
	const Type type;
	ObjectID instance_id = 0;
	uint32_t collision_layer = 0;
	uint32_t collision_mask = 0;
	bool collisions_enabled = true;
	bool ray_pickable = false;
	VSet<RID> collision_exceptions;
	// The areas that have this object on their lists.
	LocalVector<AreaBullet *> overlapping_areas;
	// The space's step that has to look at the object.
	uint64_t changed_in_step = 0;

	void _exceptions_changed();

protected:
	btCollisionObject *bt_collision_object = nullptr;
	// Static and kinematic bodies: Bullet doesn't move them.
	bool is_static = false;
	Vector3 body_scale = Vector3(1, 1, 1);
	// The shapes have an old scale, or old data.
	std::atomic<bool> shapes_dirty = false;
	SpaceBullet *space = nullptr;

	// Takes the object over.
	void setup_bullet_object(btCollisionObject *p_object);
	void destroy_bullet_object();

public:
	explicit CollisionObjectBullet(Type p_type) : type(p_type) {}
	~CollisionObjectBullet() override;

	Type get_type() const { return type; }
	btCollisionObject *get_bt_collision_object() const { return bt_collision_object; }
	bool is_static_object() const { return is_static; }

	void set_instance_id(ObjectID p_id) { instance_id = p_id; }
	ObjectID get_instance_id() const { return instance_id; }
	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	// Without them the object is noticed, but nothing bounces off it.
	void set_collisions_enabled(bool p_enabled);
	void set_ray_pickable(bool p_enabled) { ray_pickable = p_enabled; }
	bool is_ray_pickable() const { return ray_pickable; }
	void set_object_flags(int p_flags) { bt_collision_object->setUserIndex2(p_flags); }
	int get_object_flags() const { return bt_collision_object->getUserIndex2(); }

	void add_collision_exception(const CollisionObjectBullet *p_ignored);
	void remove_collision_exception(const CollisionObjectBullet *p_ignored);
	bool has_collision_exception(const CollisionObjectBullet *p_other) const { return collision_exceptions.has(p_other->get_self()); }
	const VSet<RID> &get_collision_exceptions() const { return collision_exceptions; }
	// Whether one of the two ignores the other.
	bool ignores(const CollisionObjectBullet *p_other) const {
		return has_collision_exception(p_other) || p_other->has_collision_exception(this);
	}

	void register_overlap(AreaBullet *p_area) { overlapping_areas.push_back(p_area); }

	void set_transform(const Transform &p_transform);
	Transform get_transform() const;
	Vector3 get_body_scale() const { return body_scale; }

	SpaceBullet *get_space() const { return space; }
	// Null takes the object out of its space.
	virtual void set_space(SpaceBullet *p_space) = 0;

	// Whether the coming check for overlaps has to look at the shapes: the object came, moved, or changed in another way.
	bool is_transform_changed() const;
	void note_change();
	virtual void mark_transform_changed() { note_change(); }
	virtual void set_bullet_transform(const btTransform &p_transform);
	virtual btTransform get_bullet_transform() const { return bt_collision_object->getWorldTransform(); }

	virtual void apply_body_scale() { shapes_dirty = true; }
	// After the transform was set: mirrored, or mirrored back. Bullet's axes never are, so they point elsewhere now.
	virtual void mirrored_anew(const btMatrix3x3 &p_old_basis) {}
	virtual void apply_collision_filters() = 0;

	// Whether the space has to call the three below in each step.
	virtual bool takes_part_in_steps() const = 0;
	// Before each step; scripts run, which may free this object.
	virtual void deliver_step_events() = 0;
	// Around the checks for overlaps and contacts after it.
	virtual void begin_step_checks() = 0;
	virtual void end_step_checks() = 0;

	virtual void on_enter_area(AreaBullet *p_area) = 0;
	virtual void on_exit_area(AreaBullet *p_area);
};

// One shape of an object, where it is in the world.
struct PlacedShapeBullet {
	const btCollisionShape *shape;
	const btCollisionObject *object;
	int index;
	btTransform transform;
};

// An object made of shapes. Bullet gets one: the only shape if it isn't moved, else all of them put together, where a disabled one
// leaves an empty place, so that the indices stay the same.
class RigidCollisionObjectBullet : public CollisionObjectBullet, public ShapeOwnerBullet {
	struct ShapeWrapper {
		ShapeBullet *shape = nullptr;
		// Owned. Null until it is needed.
		btCollisionShape *bt_shape = nullptr;
		btTransform transform;
		Vector3 scale;
		bool active = true;

		void set_transform(const Transform &p_transform);
	};

	LocalVector<ShapeWrapper> shapes;

	// -1 when no entry from there on has the shape.
	int index_of_shape(const ShapeBullet *p_shape, int p_from = 0) const;
	void shape_updated_at(int p_index);
	void _delete_bt_shape(ShapeWrapper &r_entry);
	void _delete_compound();
	// Of all shapes; null when there is just one, or none.
	btCompoundShape *_get_compound() const;
	btCollisionShape *_claim_bt_shape(int p_index);

protected:
	btCollisionShape *main_shape = nullptr;

	// Bullet has to be told, and what depends on the shapes.
	virtual void main_shape_changed() = 0;
	void destroy_shape_entry(int p_index);
	// Before the object enters a space.
	void renew_shapes() {
		if (shapes_dirty) {
			rebuild_shapes();
		}
	}

public:
	explicit RigidCollisionObjectBullet(Type p_type) : CollisionObjectBullet(p_type) {}
	~RigidCollisionObjectBullet() override;

	void add_shape(ShapeBullet *p_shape, const Transform &p_transform, bool p_disabled);
	void set_shape(int p_index, ShapeBullet *p_shape);
	void set_shape_transform(int p_index, const Transform &p_transform);
	void set_shape_disabled(int p_index, bool p_disabled);
	int get_shape_count() const { return int(shapes.size()); }
	ShapeBullet *get_shape(int p_index) const { return shapes[p_index].shape; }
	bool is_shape_disabled(int p_index) const { return !shapes[p_index].active; }
	// Along the axes of the shape, the body's scale included.
	Vector3 get_shape_scale(int p_index) const;
	// Without the scale, but mirrored as it was set.
	Transform get_shape_transform(int p_index) const;
	const btCollisionShape *get_bt_shape(int p_index) const { return shapes[p_index].bt_shape; }
	// Where Bullet has the shape, in the body.
	btTransform get_bt_shape_transform(int p_index) const;

	PlacedShapeBullet place_shape(int p_index) const {
		return { get_bt_shape(p_index), bt_collision_object, p_index,
			bt_collision_object->getWorldTransform() * get_bt_shape_transform(p_index) };
	}

	void remove_shape_full(int p_index);
	void remove_shape_full(ShapeBullet *p_shape) override;
	void clear_shapes();

	void shape_updated(const ShapeBullet *p_shape) override;
	bool put_off_update() override;
	void rebuild_shapes();
	void apply_body_scale() override;
};
