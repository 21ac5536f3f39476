// The canvases of the rendering server: the planes that 2D items are drawn on. Viewports show them.
#pragma once

#include "core/rid.h"
#include "core/set.h"

class VisualServerCanvas {
public:
	struct Canvas : RID_Data {
		// Those that show it; `VisualServerViewport` keeps the two sides together.
		Set<RID> viewports;
		// What it moves with, and how far.
		RID parent;
		float parent_scale = 1;
	};

	RID_Owner<Canvas> canvas_owner;

	~VisualServerCanvas();

	RID canvas_create() { return canvas_owner.make_rid(memnew(Canvas)); }
	void canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale);
};
