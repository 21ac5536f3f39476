// What the rendering server asks of a renderer; nothing in front of these classes knows how a picture is made.
//
// A renderer registers itself in `Rasterizer::create_func` before the server is made. The server owns the renderer, and the
// renderer its storage.
#pragma once

#include "servers/visual_server.h"

// Keeps what handles name on the renderer's side.
class RasterizerStorage {
public:
	virtual RID texture_create() = 0;
	virtual void texture_allocate(const RID &p_texture, int p_width, int p_height, int p_depth_3d, Image::Format p_format,
			VisualServer::TextureType p_type, uint32_t p_flags) = 0;
	virtual void texture_set_data(const RID &p_texture, const Ref<Image> &p_image, int p_layer) = 0;
	virtual Ref<Image> texture_get_data(const RID &p_texture, int p_layer) const = 0;
	virtual void texture_set_flags(const RID &p_texture, uint32_t p_flags) = 0;
	virtual uint32_t texture_get_flags(const RID &p_texture) const = 0;
	virtual Image::Format texture_get_format(const RID &p_texture) const = 0;
	virtual VisualServer::TextureType texture_get_type(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_width(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_height(const RID &p_texture) const = 0;
	virtual uint32_t texture_get_depth(const RID &p_texture) const = 0;
	virtual void texture_set_size_override(const RID &p_texture, int p_width, int p_height, int p_depth) = 0;
	virtual void texture_set_path(const RID &p_texture, const String &p_path) = 0;
	virtual String texture_get_path(const RID &p_texture) const = 0;
	virtual void texture_set_proxy(const RID &p_texture, const RID &p_proxy) = 0;
	virtual void texture_debug_usage(List<VisualServer::TextureInfo> *r_info) = 0;
	// False when the handle isn't the storage's.
	virtual bool free(const RID &p_rid) = 0;
	virtual String get_video_adapter_name() const = 0;
	virtual String get_video_adapter_vendor() const = 0;
	virtual ~RasterizerStorage() = default;
};

// In pixels from each side.
struct WindowMargins {
	int left = 0;
	int top = 0;
	int right = 0;
	int bottom = 0;
};

class Rasterizer {
protected:
	static Rasterizer *(*create_func)();

public:
	static Rasterizer *create() { return create_func(); }

	virtual RasterizerStorage *get_storage() = 0;
	virtual void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) = 0;
	virtual void initialize() = 0;
	virtual void begin_frame(double p_frame_step) = 0;
	// Fills the window.
	virtual void clear_screen(const Color &p_color) = 0;
	// Paints the window black outside of them.
	virtual void draw_window_margins(const WindowMargins &p_margins) = 0;
	virtual void end_frame(bool p_swap_buffers) = 0;
	virtual void finalize() = 0;
	virtual bool is_low_end() const = 0;
	virtual ~Rasterizer() = default;
};
