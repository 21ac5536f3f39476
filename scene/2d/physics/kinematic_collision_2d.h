// A contact of a `KinematicBody2D`, for scripts. The body shows other contacts through the same object later.
#pragma once

#include "core/object/reference.h"
#include "scene/2d/physics/collision_object_2d.h"
#include "scene/physics/kinematic_motion.h"

class KinematicCollision2D : public Reference {
	OBJECT_CLASS(KinematicCollision2D, Reference);

protected:
	static void _bind_methods() { KinematicContactView<CollisionObject2D, Vector2>::bind<KinematicCollision2D>(Variant::VECTOR2); }

public:
	KinematicContactView<CollisionObject2D, Vector2> view;

	Vector2 get_position() const { return view.contact.position; }
	Vector2 get_normal() const { return view.contact.normal; }
	Vector2 get_travel() const { return view.contact.travel; }
	Vector2 get_remainder() const { return view.contact.remainder; }
	// The node that gave the shape; null when it, or its object, is gone.
	Object *get_local_shape() const { return view.get_local_shape(); }
	Object *get_collider() const { return view.get_collider(); }
	ObjectID get_collider_id() const { return view.contact.collider_id; }
	Object *get_collider_shape() const { return view.get_collider_shape(); }
	int get_collider_shape_index() const { return view.contact.collider_shape_index; }
	Vector2 get_collider_velocity() const { return view.contact.collider_velocity; }
	Variant get_collider_metadata() const { return view.contact.collider_metadata; }
};
