// The rendering server as it stands in front of a renderer: keeps no pixels itself.
#pragma once

#include "servers/visual/rasterizer.h"
#include "servers/visual/visual_server_viewport.h"

#include <memory>

class VisualServerRaster : public VisualServer {
	const std::unique_ptr<Rasterizer> rasterizer{ Rasterizer::create() };
	RasterizerStorage *const storage = rasterizer->get_storage();

	VisualServerCanvas canvas;
	VisualServerViewport viewport{ canvas };
	WindowMargins black_bars;

	// What was changed since the last frame.
	int change_count = 0;
	Color default_clear_color;

public:
	RID texture_create() override { return storage->texture_create(); }
	void texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format, TextureType p_type,
			uint32_t p_flags) override {
		++change_count;
		storage->texture_allocate(p_texture, p_width, p_height, p_depth_3d, p_format, p_type, p_flags);
	}
	void texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) override {
		++change_count;
		storage->texture_set_data(p_texture, p_image, p_layer);
	}
	Ref<Image> texture_get_data(const RID &p_texture, int p_layer) const override { return storage->texture_get_data(p_texture, p_layer); }
	void texture_set_flags(const RID &p_texture, uint32_t p_flags) override {
		++change_count;
		storage->texture_set_flags(p_texture, p_flags);
	}
	uint32_t texture_get_flags(const RID &p_texture) const override { return storage->texture_get_flags(p_texture); }
	Image::Format texture_get_format(const RID &p_texture) const override { return storage->texture_get_format(p_texture); }
	TextureType texture_get_type(const RID &p_texture) const override { return storage->texture_get_type(p_texture); }
	uint32_t texture_get_width(const RID &p_texture) const override { return storage->texture_get_width(p_texture); }
	uint32_t texture_get_height(const RID &p_texture) const override { return storage->texture_get_height(p_texture); }
	uint32_t texture_get_depth(const RID &p_texture) const override { return storage->texture_get_depth(p_texture); }
	void texture_set_size_override(const RID &p_texture, int p_width, int p_height, int p_depth) override {
		++change_count;
		storage->texture_set_size_override(p_texture, p_width, p_height, p_depth);
	}
	void texture_set_path(const RID &p_texture, const String &p_path) override { storage->texture_set_path(p_texture, p_path); }
	String texture_get_path(const RID &p_texture) const override { return storage->texture_get_path(p_texture); }
	void texture_set_proxy(const RID &p_texture, const RID &p_proxy) override {
		++change_count;
		storage->texture_set_proxy(p_texture, p_proxy);
	}
	void texture_debug_usage(List<TextureInfo> *r_info) override { storage->texture_debug_usage(r_info); }

	RID viewport_create() override { return viewport.viewport_create(); }
	void viewport_attach_canvas(const RID &p_viewport, const RID &p_canvas) override {
		++change_count;
		viewport.viewport_attach_canvas(p_viewport, p_canvas);
	}
	void viewport_remove_canvas(const RID &p_viewport, const RID &p_canvas) override {
		++change_count;
		viewport.viewport_remove_canvas(p_viewport, p_canvas);
	}
	void viewport_set_canvas_transform(const RID &p_viewport, const RID &p_canvas, const Transform2D &p_offset) override {
		++change_count;
		viewport.viewport_set_canvas_transform(p_viewport, p_canvas, p_offset);
	}
	void viewport_set_canvas_stacking(const RID &p_viewport, const RID &p_canvas, int p_layer, int p_sublayer) override {
		++change_count;
		viewport.viewport_set_canvas_stacking(p_viewport, p_canvas, p_layer, p_sublayer);
	}
	const VisualServerViewport &get_viewports() const { return viewport; }

	RID canvas_create() override { return canvas.canvas_create(); }
	void canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale) override {
		++change_count;
		canvas.canvas_set_parent(p_canvas, p_parent, p_scale);
	}

	void black_bars_set_margins(int p_left, int p_top, int p_right, int p_bottom) override {
		++change_count;
		black_bars = { p_left, p_top, p_right, p_bottom };
	}

	void free(const RID &p_rid) override;

	void draw(bool p_swap_buffers, double p_frame_step) override;
	void sync() override {}
	bool has_changed() const override { return change_count > 0; }
	void init() override { rasterizer->initialize(); }
	void finish() override { rasterizer->finalize(); }
	void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) override;
	void set_default_clear_color(const Color &p_color) override { default_clear_color = p_color; }
	String get_video_adapter_name() const override { return storage->get_video_adapter_name(); }
	String get_video_adapter_vendor() const override { return storage->get_video_adapter_vendor(); }
	bool is_low_feature_renderer() const override { return rasterizer->is_low_end(); }
};
