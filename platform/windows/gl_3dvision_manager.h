// NVIDIA's stereo screens, which take a full-screen window's pictures through Direct3D. The platform has one of these for its window.
//
// It becomes active only if the project asks for it ("--hvk-3dvision" or its setting, and then a script), the window was opened
// full-screen, the newer renderer draws, and the adapter is NVIDIA's.
#pragma once

#include "platform/windows/dx_interop_state.h"
#include "servers/arvr/stereo_output.h"

class HVKGL3DVisionManager final : public StereoOutput {
	DXInteropState interop;
	const HWND window;
	const Size2 size;
	// Whether all but the script want it.
	const bool can_be_used;
	bool active = false;
	// Set by scripts, on another thread than the one that draws.
	std::atomic<bool> use_quad_buffer = false;
	std::atomic<bool> is_start_wanted = false;

	void start_output();

public:
	static bool is_adapter_suitable(const String &p_name) { return p_name.find("NVIDIA") != -1 || p_name.find("GTX") != -1; }

	HVKGL3DVisionManager(HWND p_window, const Size2 &p_size, bool p_can_be_used);
	// With the window's context, when nothing draws any more.
	~HVKGL3DVisionManager() { singleton = nullptr; }

	void set_enabled(bool p_enabled) override;
	bool is_active() override;

	uint32_t get_framebuffer(ARVRInterface::Eyes p_eye) const override {
		return interop.get_framebuffer(p_eye == ARVRInterface::EYE_RIGHT);
	}
	uint32_t get_color_texture(ARVRInterface::Eyes p_eye) const override {
		return interop.get_color_texture(p_eye == ARVRInterface::EYE_RIGHT);
	}
	uint32_t get_depth_texture() const override { return interop.get_depth_texture(); }

	void bind_eye_target(ARVRInterface::Eyes p_eye) override { interop.begin_eye(p_eye == ARVRInterface::EYE_RIGHT); }
	void unbind_eye_targets() override { interop.end_eyes(); }
	void present_stereo_frame() override { interop.present(); }
};
