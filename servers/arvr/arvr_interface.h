// A device that shows each eye a picture of its own, or that takes a single one: a headset, or a screen with glasses.
//
// Modules and native libraries derive from it and add one object to the `ARVRServer`, which holds it. A project finds it there by its
// name and initializes it. From then on viewports that want it are drawn through the primary interface, one eye after the other.
//
// `process` and all calls with an eye come from the thread that draws, those that scripts see from the main thread. `interface_mutex`
// is there for what both need; the base never takes it.
#pragma once

#include "core/containers/rid.h"
#include "core/math/camera_matrix.h"
#include "core/object/reference.h"

#include <atomic>

class ARVRInterface : public Reference {
	OBJECT_CLASS(ARVRInterface, Reference);

public:
	enum Capabilities : int {
		ARVR_NONE = 0,
		ARVR_MONO = 1,
		ARVR_STEREO = 2,
		ARVR_AR = 4,
		ARVR_EXTERNAL = 8,
	};

	enum Eyes : int {
		EYE_MONO,
		EYE_LEFT,
		EYE_RIGHT,
	};

	enum Tracking_status : int {
		ARVR_NORMAL_TRACKING,
		ARVR_EXCESSIVE_MOTION,
		ARVR_INSUFFICIENT_FEATURES,
		ARVR_UNKNOWN_TRACKING,
		ARVR_NOT_TRACKING,
	};

protected:
	Mutex interface_mutex;
	std::atomic<Tracking_status> tracking_status = ARVR_UNKNOWN_TRACKING;

	static void _bind_methods();

public:
	virtual StringName get_name() const { return "Unknown"; }
	// Of `Capabilities`.
	virtual int get_capabilities() const = 0;

	virtual bool is_initialized() const = 0;
	// Makes itself the primary interface when it succeeds.
	virtual bool initialize() = 0;
	virtual void uninitialize() = 0;
	void set_is_initialized(bool p_initialized);
	bool is_primary();
	void set_is_primary(bool p_enable);

	Tracking_status get_tracking_status() const { return tracking_status; }

	// For devices that look at the world.
	virtual bool get_anchor_detection_is_enabled() const { return false; }
	virtual void set_anchor_detection_is_enabled(bool p_enable) {}
	virtual int get_camera_feed_id() { return 0; }

	// In pixels, of each eye.
	virtual Size2 get_render_targetsize() = 0;
	virtual bool is_stereo() = 0;
	// Where the eye is: the given place of the room that the viewer moves in, then the server's reference frame, then the pose of the
	// head with its distances times the world scale.
	virtual Transform get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) = 0;
	virtual CameraMatrix get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) = 0;

	// Names of the graphics library for what the device wants to be drawn into; 0 when it has none.
	virtual uint32_t get_external_texture_for_eye(Eyes p_eye) { return 0; }
	virtual uint32_t get_external_depth_for_eye(Eyes p_eye) { return 0; }
	// The eye's picture is finished.
	virtual void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) = 0;
	virtual uint32_t hvk_get_external_fbo_for_eye(Eyes p_eye) { return 0; }
	// Whether the device shows both eyes in the window. Otherwise the window gets a mirror of what the left one sees.
	virtual bool is_shown_in_window() const { return false; }

	// Once a frame, before any viewport is drawn.
	virtual void process() = 0;
	// What the `ARVROrigin` is notified of.
	virtual void notification(int p_what) = 0;

	// Of the walls of a room whose walls are screens, the one that scripts have chosen for the device.
	static constexpr int NO_CAVE_ID = -9999;
	virtual int get_own_cave_id() const { return NO_CAVE_ID; }
	// The wall that is about to be drawn.
	virtual void set_current_cave_id(int p_cave_id) {}
};
