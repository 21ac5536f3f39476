// The OpenGL 3.3 renderer: it runs the frame and brings finished pictures to the window. What is drawn lies in its storage.
#pragma once

#include "drivers/gles3/rasterizer_canvas_gles3.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/rasterizer/rasterizer.h"

class RasterizerGLES3 : public Rasterizer {
	RasterizerStorageGLES3 storage;
	RasterizerCanvasGLES3 canvas{ &storage };
	RasterizerSceneGLES3 scene{ &storage };

	// Seconds that shaders have seen.
	double time_total = 0;
	float time_scale = 1;

	static void APIENTRY _gl_debug_print(GLenum p_source, GLenum p_type, GLuint p_id, GLenum p_severity, GLsizei p_length,
			const GLchar *p_message, const void *p_userdata);
	void _blit(const RasterizerStorageGLES3::RenderTarget *p_rt, const Rect2 &p_screen_rect, int p_window_height);

public:
	// Whether the context that is current can do what the renderer needs.
	static Error is_viable(void *(*p_get_address)(const char *p_name), bool p_quad_buffered_stereo = false);
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerGLES3; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	RasterizerCanvas *get_canvas() override { return &canvas; }
	RasterizerScene *get_scene() override { return &scene; }
	void initialize() override;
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
	void hvk_quad_buffered_stereo(const RID &p_render_target, bool p_left_eye) override;
	const char *check_gl_error(bool p_print) override;
};
