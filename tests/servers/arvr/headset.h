// A device that exists in tests only: two eyes that are 2 units apart, in a head that the test moves.
#pragma once

#include "servers/arvr/arvr_server.h"

// Stands in for a device when the server or renderer asks for eyes, projections and commits. Its
// fields are open, so that a test can pose the head, switch states, and read how often it was
// processed and what it was notified of.
struct Headset : ARVRInterface {
	Transform head;
	bool initialized = true;
	bool stereo = true;
	int process_count = 0;
	std::vector<int> notifications;
	std::function<void(Eyes, const RID &)> on_commit;

	StringName get_name() const override { return "Test headset"; }
	int get_capabilities() const override { return ARVR_STEREO; }
	bool is_initialized() const override { return initialized; }
	// Assigns and returns the new state, so it reports success each time.
	bool initialize() override { return initialized = true; }
	void uninitialize() override { initialized = false; }
	Size2 get_render_targetsize() override { return Size2(64, 64); }
	bool is_stereo() override { return stereo; }
	Transform get_transform_for_eye(Eyes p_eye, const Transform &p_origin) override {
		const Vector3 offset(p_eye == EYE_LEFT ? -1 : p_eye == EYE_RIGHT ? 1 : 0, 0, 0);
		// Read from the right: the eye is offset within the head, which is then placed in the
		// reference frame and at the origin.
		return p_origin * ARVRServer::get_singleton()->get_reference_frame() * head * Transform(Basis(), offset);
	}
	CameraMatrix get_projection_for_eye(Eyes, real_t p_aspect, real_t p_z_near, real_t p_z_far) override {
		CameraMatrix projection;
		projection.set_perspective(90, p_aspect, p_z_near, p_z_far);
		return projection;
	}
	void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &) override {
		// Tests that don't look at commits leave this unset.
		if (on_commit) {
			on_commit(p_eye, p_render_target);
		}
	}
	void process() override { ++process_count; }
	void notification(int p_what) override { notifications.push_back(p_what); }
};
