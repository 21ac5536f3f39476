// The OpenGL 3.3 renderer. It shows the boot image and the black bars; what scenes draw is still to come, so its storage only keeps
// pictures.
#pragma once

#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

class RasterizerGLES3 : public Rasterizer {
	class Storage : public RasterizerStorageMemory {
	public:
		String get_video_adapter_name() const override;
		String get_video_adapter_vendor() const override;
	};
	class Canvas : public RasterizerCanvas {
	public:
		void draw_black_bars(const int p_margins[4], const RID p_images[4]) override;
	};
	Storage storage;
	Canvas canvas;
	RasterizerScene scene;

	void _clear_window(const Color &p_color);

public:
	// Whether the context that is current can do what the renderer needs.
	static Error is_viable(void *(*p_get_address)(const char *p_name));
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerGLES3; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	RasterizerCanvas *get_canvas() override { return &canvas; }
	RasterizerScene *get_scene() override { return &scene; }
	void initialize() override;
	void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) override;
	void begin_frame(double p_frame_step) override { _clear_window(Color(0, 0, 0, 1)); }
	void end_frame(bool p_swap_buffers) override;
};
