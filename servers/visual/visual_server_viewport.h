// The viewports of the rendering server, and which canvases each one shows: where, and which above which.
#pragma once

#include "core/map.h"
#include "core/math/transform_2d.h"
#include "servers/visual/visual_server_canvas.h"

class VisualServerViewport : public ViewportCalls {
public:
	struct Viewport : RID_Data {
		struct CanvasData {
			Transform2D transform;
			// Higher ones are drawn later; the sublayer decides between equal layers.
			int layer = 0;
			int sublayer = 0;
		};

		Map<RID, CanvasData> canvas_map;
	};

private:
	VisualServerCanvas &canvases;
	RID_Owner<Viewport> viewport_owner;

	Viewport::CanvasData *_get_canvas_data(const RID &p_viewport, const RID &p_canvas);

public:
	explicit VisualServerViewport(VisualServerCanvas &p_canvases) : canvases(p_canvases) {}
	~VisualServerViewport();

	RID viewport_create() { return viewport_owner.make_rid(memnew(Viewport)); }
	void viewport_attach_canvas(const RID &p_viewport, const RID &p_canvas);
	void viewport_remove_canvas(const RID &p_viewport, const RID &p_canvas);
	void viewport_set_canvas_transform(const RID &p_viewport, const RID &p_canvas, const Transform2D &p_offset);
	void viewport_set_canvas_stacking(const RID &p_viewport, const RID &p_canvas, int p_layer, int p_sublayer);

	// Of a viewport or a canvas; false when it is neither.
	bool free(const RID &p_rid);
	// From the lowest to the highest.
	Vector<RID> get_canvases_in_order(const RID &p_viewport) const;
};
