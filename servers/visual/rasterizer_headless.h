// The renderer of a player without a window: frames pass, nothing is drawn.
#pragma once

#include "servers/visual/rasterizer_storage_memory.h"

class RasterizerHeadless : public Rasterizer {
	RasterizerStorageMemory storage;

public:
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerHeadless; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) override {}
	void initialize() override {}
	void begin_frame(double p_frame_step) override {}
	void clear_screen(const Color &p_color) override {}
	void draw_window_margins(const WindowMargins &p_margins) override {}
	void end_frame(bool p_swap_buffers) override {}
	void finalize() override {}
	bool is_low_end() const override { return false; }
};
