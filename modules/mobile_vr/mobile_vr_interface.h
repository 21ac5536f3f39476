// A phone in a box with two lenses: the window shows both eyes side by side, bent the other way than the lenses do, and the phone's
// sensors tell how the head is turned.
//
//	var interface = ARVRServer.find_interface("Native mobile")
//	if interface and interface.initialize():
//		get_viewport().arvr = true
#pragma once

#include "servers/arvr/arvr_interface.h"

class MobileVRInterface : public ARVRInterface {
	OBJECT_CLASS(MobileVRInterface, ARVRInterface);

	std::atomic<bool> initialized = false;

	// In metres.
	float eye_height = 1.85f;
	// These are in centimetres.
	float iod = 6;
	float display_width = 14.5f;
	float display_to_lens = 4;
	// How much larger the eyes' pictures are than what the window shows of them: bending needs some beyond the edges.
	float oversample = 1.5f;
	// Of the lenses, for the square of the distance from the middle, and for the square of that.
	float k1 = 0.215f;
	float k2 = 0.215f;

	// From the phone to the room.
	Basis head_basis;
	uint64_t last_step_usec = 0;
	// From then on the compass isn't asked any more.
	bool gyro_seen = false;
	bool first_sample = true;
	Vector3 smoothed_accel;
	Vector3 smoothed_mag;

	void _fuse_sensors();

protected:
	static void _bind_methods();

public:
	~MobileVRInterface() override;

	void set_eye_height(float p_eye_height) { eye_height = p_eye_height; }
	float get_eye_height() const { return eye_height; }
	void set_iod(float p_iod) { iod = p_iod; }
	float get_iod() const { return iod; }
	void set_display_width(float p_display_width) { display_width = p_display_width; }
	float get_display_width() const { return display_width; }
	void set_display_to_lens(float p_display_to_lens) { display_to_lens = p_display_to_lens; }
	float get_display_to_lens() const { return display_to_lens; }
	void set_oversample(float p_oversample) { oversample = p_oversample; }
	float get_oversample() const { return oversample; }
	void set_k1(float p_k1) { k1 = p_k1; }
	float get_k1() const { return k1; }
	void set_k2(float p_k2) { k2 = p_k2; }
	float get_k2() const { return k2; }

	StringName get_name() const override { return "Native mobile"; }
	int get_capabilities() const override { return ARVR_STEREO; }
	bool is_initialized() const override { return initialized; }
	bool initialize() override;
	void uninitialize() override;

	Size2 get_render_targetsize() override;
	bool is_stereo() override { return true; }
	Transform get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) override;
	CameraMatrix get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) override;
	void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) override;
	bool is_shown_in_window() const override { return true; }

	void process() override;
	void notification(int p_what) override {}
};
