// The queries of one space, which owns it.
#pragma once

#include "servers/physics_3d/physics_server.h"

class SpaceBullet;
class btCollisionShape;

// Bound for life to the space it is built with. Results are written to storage of the caller.
class BulletPhysicsDirectSpaceState : public PhysicsDirectSpaceState {
	OBJECT_CLASS(BulletPhysicsDirectSpaceState, PhysicsDirectSpaceState);

	// Not owned. As the space owns this object, a pointer from space_get_direct_state is dead once
	// the space is deleted.
	SpaceBullet *const space;

public:
	explicit BulletPhysicsDirectSpaceState(SpaceBullet *p_space) : space(p_space) {}

	// The array must have room for p_result_max entries, since a bare pointer carries no length.
	int intersect_point(const Vector3 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude,
			uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) override;
	bool intersect_ray(const Vector3 &p_from, const Vector3 &p_to, RayResult &r_result, const Set<RID> &p_exclude,
			uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_pick_ray) override;
	// p_shape names a shape, not a body. A shape has no place of its own, so p_transform gives it
	// one.
	int intersect_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeResult *r_results, int p_result_max,
			const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) override;
	bool cast_motion(const RID &p_shape, const Transform &p_transform, const Vector3 &p_motion, real_t p_margin, real_t &r_closest_safe,
			real_t &r_closest_unsafe, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
			bool p_collide_with_areas, ShapeRestInfo *r_rest_info) override;
	// Unlike in intersect_shape, the count comes back in r_result_count, and the return value is
	// only a bool.
	bool collide_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, Vector3 *r_results, int p_result_max,
			int &r_result_count, const Set<RID> &p_exclude, uint32_t p_collision_mask, bool p_collide_with_bodies,
			bool p_collide_with_areas) override;
	bool rest_info(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeRestInfo *r_rest_info, const Set<RID> &p_exclude,
			uint32_t p_collision_mask, bool p_collide_with_bodies, bool p_collide_with_areas) override;
	// Takes no mask and no exclusions, as it asks about the one object that is named.
	Vector3 get_closest_point_to_object_volume(const RID &p_object, const Vector3 &p_point) const override;
};
