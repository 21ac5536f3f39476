// A renderer as the rendering server sees it: frames, the way to the window, and the three parts that do the rest. Nothing in front
// of these classes knows how a picture is made.
//
// A renderer registers itself in `create_func` before the server is made. The server owns it and calls it on one thread, the one that
// owns the graphics context. What a renderer leaves out does nothing. Within a frame, the server selects a render target, draws into it,
// selects the window and only then copies the target to it.
#pragma once

#include "core/image/image.h"
#include "core/math/rect2.h"
#include "servers/visual/rasterizer/rasterizer_canvas.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"

class Rasterizer {
protected:
	static Rasterizer *(*create_func)();

public:
	static Rasterizer *create() { return create_func(); }

	// The same ones as long as the renderer lives, which owns them.
	virtual RasterizerStorage *get_storage() = 0;
	virtual RasterizerCanvas *get_canvas() = 0;
	virtual RasterizerScene *get_scene() = 0;

	// Before everything but the three above.
	virtual void initialize() {}
	// After everything else.
	virtual void finalize() {}

	// A frame of its own: the image over the whole window and cropped, or at its own size in the middle.
	virtual void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter = true) {}
	// How much faster time passes for shaders.
	virtual void set_shader_time_scale(float p_scale) {}

	// Seconds since the last one.
	virtual void begin_frame(double p_frame_step) {}
	virtual void end_frame(bool p_swap_buffers) {}

	// An empty RID selects the window.
	virtual void set_current_render_target(const RID &p_render_target) {}
	// Draws into the current target again after something drew elsewhere.
	virtual void restore_render_target(bool p_3d) {}
	// May wait until something draws, or the window is selected.
	virtual void clear_render_target(const Color &p_color) {}

	// Ways to the window that is current, all while no render target is. Rectangles count from the window's top left corner.
	virtual void blit_render_target_to_screen(const RID &p_render_target, const Rect2 &p_screen_rect, int p_screen = 0) {}
	virtual void hvk_blit_render_target_to_screen(
			const RID &p_render_target, const Rect2 &p_screen_rect, const Size2 &p_window_size, int p_screen = 0) {}
	virtual void output_lens_distorted_to_screen(const RID &p_render_target, const Rect2 &p_screen_rect, float p_k1, float p_k2,
			const Vector2 &p_eye_center, float p_oversample) {}
	// Into one of the two pictures of a stereo window.
	virtual void hvk_quad_buffered_stereo(const RID &p_render_target, bool p_left_eye) {}

	virtual bool is_low_end() const { return false; }
	// The name of the error that the driver holds, or null.
	virtual const char *check_gl_error(bool p_print) { return nullptr; }

	virtual ~Rasterizer() = default;
};
