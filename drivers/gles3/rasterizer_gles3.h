// The OpenGL 3.3 renderer. It shows the boot image and the black bars; what scenes draw is still to come.
#pragma once

#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "servers/visual/rasterizer/rasterizer.h"

class RasterizerGLES3 : public Rasterizer {
	class Canvas : public RasterizerCanvas {
	public:
		void draw_black_bars(const int p_margins[4], const RID p_images[4]) override;
	};
	RasterizerStorageGLES3 storage;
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
	void begin_frame(double p_frame_step) override;
	void end_frame(bool p_swap_buffers) override;
};
