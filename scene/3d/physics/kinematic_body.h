// A body that scripts move: characters and platforms. It goes as far as the world lets it, and pushes what it meets.
#pragma once

#include "scene/3d/physics/kinematic_collision.h"
#include "scene/3d/physics/physics_body.h"

class KinematicBody : public PhysicsBody {
	OBJECT_CLASS(KinematicBody, PhysicsBody);

	using Motion = KinematicMotion<KinematicBody, PhysicsServer, Vector3>;
	friend Motion;

	Motion motion{ this };
	float safe_margin = 0.001f;
	Ref<KinematicCollision> move_collision_cache;
	LocalVector<Ref<KinematicCollision>> slide_collision_cache;

	bool _test_motion(const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia, PhysicsServer::MotionResult &r_result,
			bool p_exclude_rays) const;
	Vector3 _get_floor_carry() const { return motion.floor_velocity; }
	void _hold_locked_axes(Vector3 &r_motion) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	using VectorClass = Vector3;
	static constexpr float DEFAULT_FLOOR_ANGLE = float(Math_PI / 4);

	KinematicBody();

	// Up to the first contact; null when there is none.
	Ref<KinematicCollision> move_and_collide(
			const Vector3 &p_rel_vec, bool p_infinite_inertia = true, bool p_exclude_raycast_shapes = true, bool p_test_only = false);
	// For one frame. What is not steeper than the angle, in radians from `p_up_direction`, is floor. Returns what is left of the velocity.
	Vector3 move_and_slide(const Vector3 &p_linear_velocity, const Vector3 &p_up_direction = Vector3(), bool p_stop_on_slope = false,
			int p_max_slides = 4, float p_floor_max_angle = DEFAULT_FLOOR_ANGLE, bool p_infinite_inertia = true);
	// A body that stands on a floor stays on it when there is one within `p_snap`.
	Vector3 move_and_slide_with_snap(const Vector3 &p_linear_velocity, const Vector3 &p_snap, const Vector3 &p_up_direction = Vector3(),
			bool p_stop_on_slope = false, int p_max_slides = 4, float p_floor_max_angle = DEFAULT_FLOOR_ANGLE,
			bool p_infinite_inertia = true);
	bool test_move(const Transform &p_from, const Vector3 &p_rel_vec, bool p_infinite_inertia = true);

	// Of the last slide.
	bool is_on_floor() const { return motion.on_floor; }
	bool is_on_ceiling() const { return motion.on_ceiling; }
	bool is_on_wall() const { return motion.on_wall; }
	Vector3 get_floor_normal() const { return motion.floor_normal; }
	Vector3 get_floor_velocity() const { return motion.floor_velocity; }
	int get_slide_count() const { return int(motion.contacts.size()); }
	Ref<KinematicCollision> _get_slide_collision(int p_bounce);

	void set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock);
	bool get_axis_lock(PhysicsServer::BodyAxis p_axis) const;
	void set_safe_margin(float p_margin);
	float get_safe_margin() const { return safe_margin; }
};
