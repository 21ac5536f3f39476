// The canvases of the rendering server: the planes that 2D items are drawn on. Viewports show them.
#pragma once

#include "core/rid.h"
#include "core/set.h"
#include "servers/visual/visual_server_components.h"

class VisualServerCanvas : public CanvasCalls {
public:
	struct Canvas : RID_Data {
		// Those that show it; `VisualServerViewport` keeps the two sides together.
		Set<RID> viewports;
		// What it moves with, and how far.
		RID parent;
		float parent_scale = 1;
	};

	RID_Owner<Canvas> canvas_owner;
	// All canvases are drawn without what stretching the window adds.
	bool ignore_scale = false;

	~VisualServerCanvas();

	RID canvas_create() { return canvas_owner.make_rid(memnew(Canvas)); }
	void canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale);
};
