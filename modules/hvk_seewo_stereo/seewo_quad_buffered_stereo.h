// A stereo display by SeeWo: as one by VoxelSense, with the eyes where they belong.
#pragma once

#include "modules/hvk_voxelsense_stereo/voxelsense_quad_buffered_stereo.h"

class HVKSeeWoQuadBufferedStereo : public HVKVoxelSenseQuadBufferedStereo {
	OBJECT_CLASS(HVKSeeWoQuadBufferedStereo, HVKVoxelSenseQuadBufferedStereo);

protected:
	static void _bind_methods();

	bool _is_left_eye_on_the_right() const override { return false; }

public:
	void set_use_seewo_quad_buffer(bool p_enabled) { _use_stereo_output("Seewo", p_enabled); }

	StringName get_name() const override { return "hvk_seewo_stereo"; }
};
