// What viewports ask of a device that shows each eye a picture of its own, or that takes a single one: a headset, or a screen with
// glasses. Interfaces of the XR server are of this kind.
//
// The thread that draws calls it.
#pragma once

#include "core/containers/rid.h"
#include "core/math/camera_matrix.h"

#include <cstdint>

class StereoView {
public:
	enum Eyes : int {
		EYE_MONO,
		EYE_LEFT,
		EYE_RIGHT,
	};

	virtual bool is_initialized() const = 0;
	// In pixels, of each eye.
	virtual Vector2 get_render_targetsize() = 0;
	virtual bool is_stereo() = 0;

	virtual Transform get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) = 0;
	virtual CameraMatrix get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) = 0;

	// Names of the graphics library for what the device wants to be drawn into; 0 when it has none.
	virtual uint32_t get_external_texture_for_eye(Eyes p_eye) { return 0; }
	virtual uint32_t get_external_depth_for_eye(Eyes p_eye) { return 0; }
	virtual uint32_t hvk_get_external_fbo_for_eye(Eyes p_eye) { return 0; }

	// The eye's picture is finished.
	virtual void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) = 0;

	// Of the walls of a room whose walls are screens, the one that is its own.
	static constexpr int NO_CAVE_ID = -9999;
	virtual int get_own_cave_id() const { return NO_CAVE_ID; }
	// The wall that is about to be drawn.
	virtual void set_current_cave_id(int p_cave_id) {}

protected:
	~StereoView() = default;
};

// Where viewports find the device. Whoever knows one says so in `singleton`, for as long as it lives.
class StereoSystem {
public:
	static inline StereoSystem *singleton = nullptr;

	// Where the room that the viewer moves in is placed in the world.
	static Transform get_origin_transform() { return singleton ? singleton->get_world_origin() : Transform(); }
	virtual Transform get_world_origin() const { return Transform(); }

	// Null while there is none. Good until `end_frame`.
	virtual StereoView *begin_frame() = 0;
	virtual void end_frame() = 0;
	// All eyes of a viewport were handed over.
	virtual void mark_commit_time() = 0;

protected:
	~StereoSystem() = default;
};

// Pictures for both eyes on one screen, which it shows in turn. The driver of the screen copies them itself.
class StereoScreen {
public:
	static inline StereoScreen *singleton = nullptr;

	virtual bool is_active() const = 0;
	virtual void bind_eye_target(StereoView::Eyes p_eye) = 0;
	virtual void unbind_eye_targets() = 0;
	virtual void present_stereo_frame() = 0;

protected:
	~StereoScreen() = default;
};
