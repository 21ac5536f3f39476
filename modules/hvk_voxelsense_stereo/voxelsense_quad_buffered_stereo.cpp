/*
 * Connects the quad-buffered interface to the platform's `StereoOutput`. Scripts switch that
 * output on or off, and the getters pass on its textures and framebuffers for each eye. It may be
 * null, so each use checks it first, and the getters then return 0.
 */
#include "modules/hvk_voxelsense_stereo/voxelsense_quad_buffered_stereo.h"

#include "core/object/class_db.h"
#include "core/text/print_string.h"
#include "servers/arvr/stereo_output.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server_globals.h"

// The line is printed even when there is no output to switch, with 1 for on and 0 for off.
void HVKVoxelSenseQuadBufferedStereo::_use_stereo_output(const char *p_display, bool p_enabled) {
	print_line(String(p_display) + " quad buffer::set_use_quad_buffer value: " + itos(p_enabled));
	if (StereoOutput::singleton) {
		StereoOutput::singleton->set_enabled(p_enabled);
	}
}

uint32_t HVKVoxelSenseQuadBufferedStereo::get_external_texture_for_eye(Eyes p_eye) {
	return StereoOutput::singleton ? StereoOutput::singleton->get_color_texture(p_eye) : 0;
}

uint32_t HVKVoxelSenseQuadBufferedStereo::get_external_depth_for_eye(Eyes p_eye) {
	// One depth texture serves both eyes, unlike colour and framebuffer.
	return StereoOutput::singleton ? StereoOutput::singleton->get_depth_texture() : 0;
}

uint32_t HVKVoxelSenseQuadBufferedStereo::hvk_get_external_fbo_for_eye(Eyes p_eye) {
	return StereoOutput::singleton ? StereoOutput::singleton->get_framebuffer(p_eye) : 0;
}

void HVKVoxelSenseQuadBufferedStereo::commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) {
	const MutexLock lock(interface_mutex);
	FAIL_IF(!p_render_target.is_valid());
	// Unlike in the base class, the eye's own target is current during the call.
	VSG::rasterizer->set_current_render_target(p_render_target);
	VSG::rasterizer->hvk_quad_buffered_stereo(p_render_target, p_eye == EYE_LEFT);
}

void HVKVoxelSenseQuadBufferedStereo::_bind_methods() {
	ClassDB::bind_method({ "set_use_voxelsense_quad_buffer", "new_use_voxelsense_quad_buffer" },
			&HVKVoxelSenseQuadBufferedStereo::set_use_voxelsense_quad_buffer);
}
