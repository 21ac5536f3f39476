// A window whose picture is one for the left eye and one for the right, seen through glasses; or a wall of a room whose walls are such
// windows.
//
//	var interface = ARVRServer.find_interface("hvk_stereo")
//	interface.initialize()
//	interface.set_display_size(Vector2(2, 1))       # of the screen, in the unit of all lengths here
//	interface.set_head_position(Vector3(0, 0, 1.5)) # each frame, as a tracker tells it
//	get_viewport().arvr = true
//
// The screen is a window into the scene: what it shows depends on where the head is, not on where it looks. Where each wall is stands
// in the rendering server's `Hvk_Cave_Info`. Scripts write that of the wall they chose, and drawing reads that of the wall it draws.
#pragma once

#include "servers/arvr/arvr_interface.h"

struct Hvk_Cave_Info;

class HVKQuadBufferedStereo : public ARVRInterface {
	OBJECT_CLASS(HVKQuadBufferedStereo, ARVRInterface);

	std::atomic<bool> initialized = false;
	// From the middle of the head to an eye.
	std::atomic<float> interocular = 0.005f;
	// With the `interface_mutex`.
	Vector3 head_position;
	// What scripts have set last; a wall that they choose gets it.
	Size2 display_size = Size2(600, 480);
	Vector3 display_center;
	std::atomic<int> viewport_id = 1;
	std::atomic<int> current_cave_id = 1;

	static Hvk_Cave_Info *_get_wall(int p_id);
	real_t _get_eye_offset(Eyes p_eye) const { return interocular * ((p_eye == EYE_LEFT) == _is_left_eye_on_the_right() ? 1 : -1); }
	Vector3 _get_head_position() const;

protected:
	static void _bind_methods();

	// Some glasses are worn so.
	virtual bool _is_left_eye_on_the_right() const { return false; }

public:
	// The screen's size says how much is seen.
	void set_fov(float p_fov) {}
	void set_interocular(float p_interocular) { interocular = p_interocular; }
	void set_head_position(const Vector3 &p_position);
	// Of the screen, in degrees around each axis.
	void set_head_rotation(const Vector3 &p_rotation);
	void set_display_size(const Size2 &p_size);
	void set_display_center(const Vector3 &p_center);
	void set_viewport_id(int p_viewport_id);
	void set_origin_world_scale(const Vector3 &p_scale);
	void hvk_set_xr_mode(bool p_enabled);

	StringName get_name() const override { return "hvk_stereo"; }
	int get_capabilities() const override { return ARVR_STEREO; }
	bool is_initialized() const override { return initialized; }
	bool initialize() override;
	void uninitialize() override;

	Size2 get_render_targetsize() override;
	bool is_stereo() override { return true; }
	// Neither the reference frame nor the world's scale matters: the screen stands where it stands.
	Transform get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) override;
	CameraMatrix get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) override;
	void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) override;

	void process() override {}
	void notification(int p_what) override {}

	int get_own_cave_id() const override { return viewport_id; }
	void set_current_cave_id(int p_cave_id) override { current_cave_id = p_cave_id; }
};
