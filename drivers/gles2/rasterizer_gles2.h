// The OpenGL 2.1 renderer, for machines that can't run the other one.
#pragma once

#include "drivers/gles2/rasterizer_canvas_gles2.h"
#include "drivers/gles2/rasterizer_scene_gles2.h"
#include "drivers/gles_common/rasterizer_gles.h"

class RasterizerGLES2 : public RasterizerGLES {
	RasterizerStorageGLES2 storage;
	RasterizerCanvasGLES2 canvas{ &storage };
	RasterizerSceneGLES2 scene{ &storage };

	void _copy_to_window(const Picture &p_picture, const Rect2 &p_source, const Rect2 &p_target, bool p_use_filter) override;
	void _begin_scene() override { scene.iteration(); }
	void _draw_lens_distortion(const Rect2 &p_rect, float p_k1, float p_k2, const Vector2 &p_eye_center, float p_oversample) override {
		canvas.draw_lens_distortion_rect(p_rect, p_k1, p_k2, p_eye_center, p_oversample);
	}

public:
	RasterizerGLES2() : RasterizerGLES(&storage) {}
	// Whether the context that is current can do what the renderer needs.
	static Error is_viable(void *(*p_get_address)(const char *p_name));
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerGLES2; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	RasterizerCanvas *get_canvas() override { return &canvas; }
	RasterizerScene *get_scene() override { return &scene; }
	void initialize() override;
	bool is_low_end() const override { return true; }
};
