// A camera that looks past what stands between it and its parent: it moves forward until nothing does. The node stays where it is; only
// its view moves.
#pragma once

#include "core/containers/set.h"
#include "scene/3d/camera.h"

class ClippedCamera : public Camera {
	OBJECT_CLASS(ClippedCamera, Camera);

public:
	// In which step it looks for obstacles.
	enum ProcessMode : int {
		CLIP_PROCESS_PHYSICS,
		CLIP_PROCESS_IDLE,
	};

private:
	ProcessMode process_mode = CLIP_PROCESS_PHYSICS;
	// From the camera to its near plane; as long as this object lives.
	RID clip_shape;
	Vector<Vector3> shape_points;
	float margin = 0;
	// How far the view has moved.
	float clip_offset = 0;
	uint32_t collision_mask = 1;
	bool clip_to_areas = false;
	bool clip_to_bodies = true;
	Set<RID> exceptions;

	void _clip();
	static RID _get_collision_rid(Object *p_object);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ClippedCamera();
	~ClippedCamera() override;

	void set_margin(float p_margin) { margin = p_margin; }
	float get_margin() const { return margin; }
	void set_process_mode(ProcessMode p_mode);
	ProcessMode get_process_mode() const { return process_mode; }
	void set_collision_mask(uint32_t p_mask) { collision_mask = p_mask; }
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_mask_bit(int p_bit, bool p_value);
	bool get_collision_mask_bit(int p_bit) const { return collision_mask & 1u << (p_bit & 31); }
	void set_clip_to_areas(bool p_enable) { clip_to_areas = p_enable; }
	bool is_clip_to_areas_enabled() const { return clip_to_areas; }
	void set_clip_to_bodies(bool p_enable) { clip_to_bodies = p_enable; }
	bool is_clip_to_bodies_enabled() const { return clip_to_bodies; }

	// What it doesn't mind.
	void add_exception_rid(const RID &p_rid) { exceptions.insert(p_rid); }
	void remove_exception_rid(const RID &p_rid) { exceptions.erase(p_rid); }
	void add_exception(Object *p_object);
	void remove_exception(Object *p_object);
	void clear_exceptions() { exceptions.clear(); }

	float get_clip_offset() const { return clip_offset; }
	Transform get_camera_transform() const override;
};
