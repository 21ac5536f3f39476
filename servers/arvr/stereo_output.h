// A screen that shows each eye its picture in turn, whose driver takes both pictures in surfaces of its own and presents them itself.
// Viewports that are drawn through an `ARVRInterface` go there while it is active.
//
// The platform makes it and says so in `singleton` for as long as it lives; null where there is none. The thread that draws calls it.
#pragma once

#include "servers/arvr/arvr_interface.h"

class StereoOutput {
public:
	static inline StereoOutput *singleton = nullptr;

	// A project asks for it, or wants it no more; any thread may call. It becomes active only if the screen and its driver can do it.
	virtual void set_enabled(bool p_enabled) {}
	// Gets ready first when somebody has asked for it since.
	virtual bool is_active() = 0;

	// What the driver shares, as names of the graphics library: 0 until it was active.
	virtual uint32_t get_framebuffer(ARVRInterface::Eyes p_eye) const { return 0; }
	virtual uint32_t get_color_texture(ARVRInterface::Eyes p_eye) const { return 0; }
	virtual uint32_t get_depth_texture() const { return 0; }

	// In each frame: for each eye one, then the others.
	virtual void bind_eye_target(ARVRInterface::Eyes p_eye) = 0;
	virtual void unbind_eye_targets() = 0;
	virtual void present_stereo_frame() = 0;

protected:
	~StereoOutput() = default;
};
