// A stereo display by VoxelSense. It is a quad-buffered window like any other, unless the platform has a `StereoOutput`: then a script
// may have both eyes drawn into that one's surfaces, with `set_use_voxelsense_quad_buffer`.
#pragma once

#include "modules/hvk_stereo/quad_buffered_stereo.h"

class HVKVoxelSenseQuadBufferedStereo : public HVKQuadBufferedStereo {
	OBJECT_CLASS(HVKVoxelSenseQuadBufferedStereo, HVKQuadBufferedStereo);

protected:
	static void _bind_methods();

	// `p_display` begins the line that tells of it.
	static void _use_stereo_output(const char *p_display, bool p_enabled);
	bool _is_left_eye_on_the_right() const override { return true; }

public:
	void set_use_voxelsense_quad_buffer(bool p_enabled) { _use_stereo_output("Voxelsense", p_enabled); }

	StringName get_name() const override { return "hvk_voxelsense_stereo"; }
	uint32_t get_external_texture_for_eye(Eyes p_eye) override;
	uint32_t get_external_depth_for_eye(Eyes p_eye) override;
	uint32_t hvk_get_external_fbo_for_eye(Eyes p_eye) override;
	void commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) override;
};
