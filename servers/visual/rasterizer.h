// What the rendering server asks of a renderer; nothing in front of these classes knows how a picture is made.
//
// A renderer registers itself in `Rasterizer::create_func` before the server is made. The server owns the renderer, and the
// renderer its storage.
#pragma once

#include "servers/visual_server.h"

// Keeps what handles name on the renderer's side. What a renderer leaves out changes nothing and answers an empty value.
class RasterizerStorage {
public:
#define STORAGE_CALL(route, result, name, params, args)                                                                                    \
	virtual result name params { return result(); }
#include "servers/visual/visual_server_calls.inc"

	virtual RID light_create(VisualServer::LightType p_type) { return RID(); }
	// False when the handle isn't the storage's.
	virtual bool free(const RID &p_rid) = 0;
	virtual void set_debug_generate_wireframes(bool p_generate) {}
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
	// How much faster time passes for shaders.
	virtual void set_shader_time_scale(float p_scale) {}
	virtual ~Rasterizer() = default;
};
