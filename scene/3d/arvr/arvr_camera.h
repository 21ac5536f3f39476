// The viewer's head: below an `ARVROrigin` it is moved to where the primary interface of the `ARVRServer` says. What lies under a point
// of the viewport follows from what that interface shows to a single eye; without one this is a camera like any other.
#pragma once

#include "scene/3d/camera.h"

class ARVRCamera : public Camera {
	OBJECT_CLASS(ARVRCamera, Camera);

protected:
	void _notification(int p_what);

public:
	Vector3 project_local_ray_normal(const Vector2 &p_screen_point) const override;
	// Always as far from the axis as it would be at the near plane.
	Vector3 project_position(const Vector2 &p_screen_point, float p_z_depth) const override;
	Vector2 unproject_position(const Vector3 &p_world_point) const override;
	Vector<Plane> get_frustum() const override;
};
