#include "servers/visual/visual_server_canvas.h"

VisualServerCanvas::~VisualServerCanvas() {
	List<RID> left;
	canvas_owner.get_owned_list(&left);
	for (const RID &canvas : left) {
		memdelete(canvas_owner.get(canvas));
	}
}

void VisualServerCanvas::canvas_set_parent(const RID &p_canvas, const RID &p_parent, float p_scale) {
	Canvas *canvas = canvas_owner.getornull(p_canvas);
	FAIL_IF(!canvas);
	canvas->parent = p_parent;
	canvas->parent_scale = p_scale;
}
