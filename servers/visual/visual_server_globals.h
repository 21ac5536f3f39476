// The parts of the rendering server, for one another. `VisualServerRaster` sets them when it is made and clears them at its end;
// in between they don't change. Only the thread that draws may use them.
#pragma once

class Rasterizer;
class RasterizerCanvas;
class RasterizerScene;
class RasterizerStorage;
class VisualServerCanvas;
class VisualServerScene;
class VisualServerViewport;

struct VisualServerGlobals {
	static inline RasterizerStorage *storage = nullptr;
	static inline RasterizerCanvas *canvas_render = nullptr;
	static inline RasterizerScene *scene_render = nullptr;
	static inline Rasterizer *rasterizer = nullptr;

	static inline VisualServerCanvas *canvas = nullptr;
	static inline VisualServerViewport *viewport = nullptr;
	static inline VisualServerScene *scene = nullptr;

	// What was changed since the last frame began.
	static inline int change_count = 0;

	// Between the frame's beginning and its end. Its signals come before and after that.
	static inline bool is_drawing = false;

	// For what changes while it is drawn, without anybody calling the server: lets the next frame be drawn too.
	static void request_redraw() { ++change_count; }
};

using VSG = VisualServerGlobals;
