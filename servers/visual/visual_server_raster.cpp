#include "servers/visual/visual_server_raster.h"

Rasterizer *(*Rasterizer::create_func)() = nullptr;

void VisualServerRaster::free(const RID &p_rid) {
	if (p_rid.is_null()) {
		return;
	}
	++change_count;
	FAIL_IF(!viewport.free(p_rid) && !storage->free(p_rid));
}

void VisualServerRaster::draw(bool p_swap_buffers, double p_frame_step) {
	get_singleton()->emit_signal("frame_pre_draw");
	change_count = 0;
	rasterizer->begin_frame(p_frame_step);
	rasterizer->clear_screen(default_clear_color);
	rasterizer->draw_window_margins(black_bars);
	rasterizer->end_frame(p_swap_buffers);
	get_singleton()->emit_signal("frame_post_draw");
}

void VisualServerRaster::set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) {
	++change_count;
	rasterizer->set_boot_image(p_image, p_color, p_scale, p_use_filter);
}
