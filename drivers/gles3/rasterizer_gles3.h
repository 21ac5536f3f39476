// The OpenGL 3.3 renderer. It shows the clear colour and the boot image; what scenes draw is still to come, so its storage only
// keeps pictures.
#pragma once

#include "servers/visual/rasterizer_storage_memory.h"

class RasterizerGLES3 : public Rasterizer {
	class Storage : public RasterizerStorageMemory {
	public:
		String get_video_adapter_name() const override;
		String get_video_adapter_vendor() const override;
	};
	Storage storage;

public:
	// Whether the context that is current can do what the renderer needs.
	static Error is_viable(void *(*p_get_address)(const char *p_name));
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerGLES3; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) override;
	void initialize() override;
	void begin_frame(double p_frame_step) override {}
	void clear_screen(const Color &p_color) override;
	void draw_window_margins(const WindowMargins &p_margins) override;
	void end_frame(bool p_swap_buffers) override;
	void finalize() override {}
	bool is_low_end() const override { return false; }
};
