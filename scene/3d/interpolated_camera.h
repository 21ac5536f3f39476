// A camera that glides after another 3D node, and takes over the view of another camera as it does.
#pragma once

#include "scene/3d/camera.h"

class InterpolatedCamera : public Camera {
	OBJECT_CLASS(InterpolatedCamera, Camera);

	bool enabled = false;
	// The part of the way that it covers in a second's first moment; nothing keeps it from going too far in a long frame.
	float speed = 1;
	NodePath target;

	void _follow();
	void _set_target(Object *p_target);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_target_path(const NodePath &p_path) { target = p_path; }
	NodePath get_target_path() const { return target; }
	void set_target(const Spatial *p_target);
	void set_speed(float p_speed) { speed = p_speed; }
	float get_speed() const { return speed; }
	void set_interpolation_enabled(bool p_enable);
	bool is_interpolation_enabled() const { return enabled; }
};
