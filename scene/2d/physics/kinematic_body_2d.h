// A body that scripts move: characters and platforms. It goes as far as the world lets it, and pushes what it meets.
//
// Or it is synced to physics: what moves the node then moves the server's body, and the node follows that one step later, together
// with everything that stands on it.
#pragma once

#include "scene/2d/physics/kinematic_collision_2d.h"
#include "scene/2d/physics/physics_body_2d.h"

class KinematicBody2D : public PhysicsBody2D {
	OBJECT_CLASS(KinematicBody2D, PhysicsBody2D);

	using Motion = KinematicMotion<KinematicBody2D, Physics2DServer, Vector2>;
	friend Motion;

	// Below the parent, as scripts read and set it.
	struct Place {
		Vector2 position;
		float rotation = 0;
		Vector2 scale;
	};

	Motion motion{ this };
	float safe_margin = 0.08f;
	bool sync_to_physics = false;
	// While synced: the server's, and whether the body has taken a step since it came. Until then it is at once where it is put.
	Transform2D physics_transform;
	bool has_stepped = false;
	// Where the node was put, where it is shown until the server has got there, and where the parent was then.
	Place own_place, shown_place;
	Transform2D parent_transform;
	Ref<KinematicCollision2D> move_collision_cache;
	LocalVector<Ref<KinematicCollision2D>> slide_collision_cache;

	bool _test_motion(const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia, Physics2DServer::MotionResult &r_result,
			bool p_exclude_rays) const;
	// The velocity of what it stands on.
	Vector2 _get_floor_carry() const;
	void _hold_locked_axes(Vector2 &r_motion) const {}
	void _direct_state_changed(Object *p_state);
	Place _get_place() const { return { get_position(), get_rotation(), get_scale() }; }
	void _take_places();
	void _take_what_was_set();
	Transform2D _get_own_transform() const;
	void _move_physics();
	void _follow_physics();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	using VectorClass = Vector2;
	static constexpr float DEFAULT_FLOOR_ANGLE = float(Math_PI / 4);

	KinematicBody2D() : PhysicsBody2D(Physics2DServer::BODY_MODE_KINEMATIC) {}

	// Up to the first contact; null when there is none.
	Ref<KinematicCollision2D> move_and_collide(
			const Vector2 &p_rel_vec, bool p_infinite_inertia = true, bool p_exclude_raycast_shapes = true, bool p_test_only = false);
	// For one frame. What is not steeper than the angle, in radians from `p_up_direction`, is floor. Returns what is left of the velocity.
	Vector2 move_and_slide(const Vector2 &p_linear_velocity, const Vector2 &p_up_direction = Vector2(), bool p_stop_on_slope = false,
			int p_max_slides = 4, float p_floor_max_angle = DEFAULT_FLOOR_ANGLE, bool p_infinite_inertia = true);
	// A body that stands on a floor stays on it when there is one within `p_snap`.
	Vector2 move_and_slide_with_snap(const Vector2 &p_linear_velocity, const Vector2 &p_snap, const Vector2 &p_up_direction = Vector2(),
			bool p_stop_on_slope = false, int p_max_slides = 4, float p_floor_max_angle = DEFAULT_FLOOR_ANGLE,
			bool p_infinite_inertia = true);
	bool test_move(const Transform2D &p_from, const Vector2 &p_rel_vec, bool p_infinite_inertia = true);

	// Of the last slide.
	bool is_on_floor() const { return motion.on_floor; }
	bool is_on_ceiling() const { return motion.on_ceiling; }
	bool is_on_wall() const { return motion.on_wall; }
	Vector2 get_floor_normal() const { return motion.floor_normal; }
	Vector2 get_floor_velocity() const { return motion.floor_velocity; }
	int get_slide_count() const { return int(motion.contacts.size()); }
	Ref<KinematicCollision2D> _get_slide_collision(int p_bounce);

	void set_safe_margin(float p_margin) { safe_margin = p_margin; }
	float get_safe_margin() const { return safe_margin; }
	void set_sync_to_physics(bool p_enable);
	bool is_sync_to_physics_enabled() const { return sync_to_physics; }
};
