// The OpenGL 3.3 renderer. What is drawn lies in its storage.
#pragma once

#include "drivers/gles3/rasterizer_canvas_gles3.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "drivers/gles_common/rasterizer_gles.h"

class RasterizerGLES3 : public RasterizerGLES {
	RasterizerStorageGLES3 storage;
	RasterizerCanvasGLES3 canvas{ &storage };
	RasterizerSceneGLES3 scene{ &storage };

	void _copy_to_window(const Picture &p_picture, const Rect2 &p_source, const Rect2 &p_target, bool p_use_filter) override;
	void _begin_scene() override { scene.iteration(); }
	void _draw_lens_distortion(const Rect2 &p_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_oversample) override {
		canvas.draw_lens_distortion_rect(p_rect, p_k1, p_k2, p_eye_center, p_oversample);
	}

public:
	RasterizerGLES3() : RasterizerGLES(&storage) {}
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
	void hvk_quad_buffered_stereo(const RID &p_render_target, bool p_left_eye) override;
};
