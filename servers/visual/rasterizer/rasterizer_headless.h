// The renderer of a player without a window: frames pass and nothing is drawn, but what resources read back is kept.
#pragma once

#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

class RasterizerHeadless : public Rasterizer {
	RasterizerStorageMemory storage;
	RasterizerCanvas canvas;
	RasterizerScene scene;

public:
	// From now on the rendering server gets this one.
	static void make_current() {
		create_func = []() -> Rasterizer * { return new RasterizerHeadless; };
	}

	RasterizerStorage *get_storage() override { return &storage; }
	RasterizerCanvas *get_canvas() override { return &canvas; }
	RasterizerScene *get_scene() override { return &scene; }
	void begin_frame(double p_frame_step) override { storage.update_dirty_resources(); }
};
