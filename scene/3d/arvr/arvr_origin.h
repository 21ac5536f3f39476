// Where the room that the viewer moves in is placed in the world. Its children follow what is tracked there: an `ARVRCamera` the head,
// `ARVRController`s and `ARVRAnchor`s their devices.
#pragma once

#include "scene/3d/spatial.h"

class ARVRCamera;

class ARVROrigin : public Spatial {
	OBJECT_CLASS(ARVROrigin, Spatial);

	// The child that came last.
	ARVRCamera *tracked_camera = nullptr;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// For the camera itself, with which it comes and goes.
	void set_tracked_camera(ARVRCamera *p_camera) { tracked_camera = p_camera; }
	void clear_tracked_camera_if(const ARVRCamera *p_camera);

	// The server's: units to a metre.
	void set_world_scale(float p_world_scale);
	float get_world_scale() const;
};
