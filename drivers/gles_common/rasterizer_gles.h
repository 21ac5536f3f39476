// What both OpenGL renderers do around their drawing: they run the frame and bring finished pictures to the window.
#pragma once

#include "drivers/gles_common/rasterizer_storage_gles.h"
#include "servers/visual/rasterizer/rasterizer.h"

class RasterizerGLES : public Rasterizer {
	RasterizerStorageGLES *storage;

	// Seconds that shaders have seen.
	double time_total = 0;
	float time_scale = 1;

	void _blit(const RasterizerStorageGLES::RenderTarget *p_rt, const Rect2 &p_screen_rect, int p_window_height);

protected:
	// A texture, and a framebuffer around it.
	struct Picture {
		GLuint fbo;
		GLuint texture;
		Vector2 size;
	};

	// The storage belongs to the heir, which may still have to make it.
	explicit RasterizerGLES(RasterizerStorageGLES *p_storage) : storage(p_storage) {}

	// Before anything else is initialized.
	void _start(const char *p_driver, const char *p_version);

	// What a renderer does. Both rectangles are in pixels and count from the bottom; a negative height turns the picture upside down.
	virtual void _copy_to_window(const Picture &p_picture, const Rect2 &p_source, const Rect2 &p_target, bool p_use_filter) = 0;
	virtual void _begin_scene() = 0;
	virtual void _draw_lens_distortion(const Rect2 &p_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_oversample) = 0;

public:
	void set_boot_image(const Ref<Image> &p_image, const Color &p_color, bool p_scale, bool p_use_filter) override;
	void set_shader_time_scale(float p_scale) override { time_scale = p_scale; }
	void begin_frame(double p_frame_step) override;
	void end_frame(bool p_swap_buffers) override;

	void set_current_render_target(const RID &p_render_target) override;
	void restore_render_target(bool p_3d) override;
	void clear_render_target(const Color &p_color) override;
	void blit_render_target_to_screen(const RID &p_render_target, const Rect2 &p_screen_rect, int p_screen) override;
	void hvk_blit_render_target_to_screen(
			const RID &p_render_target, const Rect2 &p_screen_rect, const Size2 &p_window_size, int p_screen) override;
	void output_lens_distorted_to_screen(const RID &p_render_target, const Rect2 &p_screen_rect, float p_k1, float p_k2,
			const Vector2 &p_eye_center, float p_oversample) override;
	const char *check_gl_error(bool p_print) override;
};
