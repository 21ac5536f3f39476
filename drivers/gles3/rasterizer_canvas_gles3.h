// The 2D renderer of OpenGL 3.3: what both renderers draw, and particles that the graphics card moves.
#pragma once

#include "drivers/gles3/rasterizer_storage_gles3.h"
#include "drivers/gles_common/rasterizer_canvas_gles.h"

class RasterizerCanvasGLES3 final : public RasterizerCanvasGLES {
	RasterizerStorageGLES3 *particle_storage;

	void _draw_particles(const Item::CommandParticles &p_particles) override;

public:
	explicit RasterizerCanvasGLES3(RasterizerStorageGLES3 *p_storage) : RasterizerCanvasGLES(p_storage), particle_storage(p_storage) {}
};
