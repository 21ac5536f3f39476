// The 3D half of the OpenGL 2.1 renderer. Only the thread that owns the context calls it.
#pragma once

#include "drivers/gles2/rasterizer_storage_gles2.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"

class RasterizerSceneGLES2 : public RasterizerScene {
	RasterizerStorageGLES2 *storage;

public:
	explicit RasterizerSceneGLES2(RasterizerStorageGLES2 *p_storage) : storage(p_storage) {}

	// Once, after the storage.
	void initialize() {}
	// Before each frame: reads the settings that may change.
	void iteration() {}
};
