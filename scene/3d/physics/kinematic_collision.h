// A contact of a `KinematicBody`, for scripts. The body shows other contacts through the same object later.
#pragma once

#include "core/object/reference.h"
#include "scene/3d/physics/collision_object.h"
#include "scene/physics/kinematic_motion.h"

class KinematicCollision : public Reference {
	OBJECT_CLASS(KinematicCollision, Reference);

protected:
	static void _bind_methods() { KinematicContactView<CollisionObject, Vector3>::bind<KinematicCollision>(Variant::VECTOR3); }

public:
	KinematicContactView<CollisionObject, Vector3> view;

	Vector3 get_position() const { return view.contact.position; }
	Vector3 get_normal() const { return view.contact.normal; }
	Vector3 get_travel() const { return view.contact.travel; }
	Vector3 get_remainder() const { return view.contact.remainder; }
	// The node that gave the shape; null when it, or its object, is gone.
	Object *get_local_shape() const { return view.get_local_shape(); }
	Object *get_collider() const { return view.get_collider(); }
	ObjectID get_collider_id() const { return view.contact.collider_id; }
	Object *get_collider_shape() const { return view.get_collider_shape(); }
	int get_collider_shape_index() const { return view.contact.collider_shape_index; }
	Vector3 get_collider_velocity() const { return view.contact.collider_velocity; }
	Variant get_collider_metadata() const { return view.contact.collider_metadata; }
};
