// The 2D renderer of OpenGL 2.1.
#pragma once

#include "drivers/gles2/rasterizer_storage_gles2.h"
#include "drivers/gles_common/rasterizer_canvas_gles.h"

// Takes its drawing from `RasterizerCanvasGLES` and only ties it to the storage of this renderer.
class RasterizerCanvasGLES2 final : public RasterizerCanvasGLES {
public:
	explicit RasterizerCanvasGLES2(RasterizerStorageGLES2 *p_storage) : RasterizerCanvasGLES(p_storage) {}
};
