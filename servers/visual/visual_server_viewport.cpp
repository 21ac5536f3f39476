#include "servers/visual/visual_server_viewport.h"

VisualServerViewport::~VisualServerViewport() {
	List<RID> left;
	viewport_owner.get_owned_list(&left);
	for (const RID &viewport : left) {
		memdelete(viewport_owner.get(viewport));
	}
}

void VisualServerViewport::viewport_attach_canvas(const RID &p_viewport, const RID &p_canvas) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	FAIL_IF(viewport->canvas_map.has(p_canvas));
	VisualServerCanvas::Canvas *canvas = canvases.canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	canvas->viewports.insert(p_viewport);
	viewport->canvas_map[p_canvas] = Viewport::CanvasData();
}

void VisualServerViewport::viewport_remove_canvas(const RID &p_viewport, const RID &p_canvas) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF(!viewport);
	VisualServerCanvas::Canvas *canvas = canvases.canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	viewport->canvas_map.erase(p_canvas);
	canvas->viewports.erase(p_viewport);
}

// Null after a report.
VisualServerViewport::Viewport::CanvasData *VisualServerViewport::_get_canvas_data(const RID &p_viewport, const RID &p_canvas) {
	Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF_V(!viewport, nullptr);
	FAIL_IF_V(!viewport->canvas_map.has(p_canvas), nullptr);
	return &viewport->canvas_map[p_canvas];
}

void VisualServerViewport::viewport_set_canvas_transform(const RID &p_viewport, const RID &p_canvas, const Transform2D &p_offset) {
	if (Viewport::CanvasData *data = _get_canvas_data(p_viewport, p_canvas)) {
		data->transform = p_offset;
	}
}

void VisualServerViewport::viewport_set_canvas_stacking(const RID &p_viewport, const RID &p_canvas, int p_layer, int p_sublayer) {
	if (Viewport::CanvasData *data = _get_canvas_data(p_viewport, p_canvas)) {
		data->layer = p_layer;
		data->sublayer = p_sublayer;
	}
}

bool VisualServerViewport::free(const RID &p_rid) {
	if (viewport_owner.owns(p_rid)) {
		Viewport *viewport = viewport_owner.get(p_rid);
		while (!viewport->canvas_map.empty()) {
			viewport_remove_canvas(p_rid, viewport->canvas_map.back()->key());
		}
		viewport_owner.free(p_rid);
		memdelete(viewport);
		return true;
	}
	if (canvases.canvas_owner.owns(p_rid)) {
		VisualServerCanvas::Canvas *canvas = canvases.canvas_owner.get(p_rid);
		while (!canvas->viewports.empty()) {
			viewport_remove_canvas(canvas->viewports.front()->get(), p_rid);
		}
		canvases.canvas_owner.free(p_rid);
		memdelete(canvas);
		return true;
	}
	return false;
}

Vector<RID> VisualServerViewport::get_canvases_in_order(const RID &p_viewport) const {
	struct Key {
		int layer;
		int sublayer;
		RID canvas;
		auto operator<=>(const Key &p_other) const = default;
	};
	const Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF_V(!viewport, Vector<RID>());
	Vector<Key> keys;
	for (const auto &[canvas, data] : viewport->canvas_map) {
		keys.push_back({ data.layer, data.sublayer, canvas });
	}
	keys.sort();
	Vector<RID> order;
	for (const Key &key : keys) {
		order.push_back(key.canvas);
	}
	return order;
}
