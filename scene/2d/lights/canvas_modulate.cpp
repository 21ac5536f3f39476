/*
 * Turns a node's visibility into the colour of its canvas. Entering, leaving, showing and hiding
 * lead to _apply, which keeps one group for each canvas, so that a node that goes can find another
 * to take over.
 */
#include "scene/2d/lights/canvas_modulate.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_tree.h"

void CanvasModulate::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_CANVAS:
			// A hidden node has no share in the colour, so it neither takes it here nor gives it
			// back on leaving.
			if (is_visible_in_tree()) {
				_apply(true);
			}
			break;
		case NOTIFICATION_EXIT_CANVAS:
			if (is_visible_in_tree()) {
				_apply(false);
			}
			break;
		case NOTIFICATION_VISIBILITY_CHANGED: _apply(is_visible_in_tree()); break;
	}
}

void CanvasModulate::_apply(bool p_visible) {
	const RID canvas = get_canvas();
	// The group of all that colour the same canvas.
	const StringName group = "_canvas_modulate_" + itos(canvas.get_id());
	Color canvas_color = color;
	if (p_visible) {
		add_to_group(group);
	} else {
		// Leaves before the group is read, or the node could find itself as its own successor.
		if (is_in_group(group)) {
			remove_from_group(group);
		}
		List<Node *> others;
		if (is_inside_tree()) {
			get_tree()->get_nodes_in_group(group, &others);
		}
		const CanvasModulate *last = others.empty() ? nullptr : cast_to<CanvasModulate>(others.back()->get());
		canvas_color = last ? last->color : Color(1, 1, 1);
	}
	VisualServer::get_singleton()->canvas_set_modulate(canvas, canvas_color);
}

void CanvasModulate::set_color(const Color &p_color) {
	color = p_color;
	if (is_visible_in_tree()) {
		VisualServer::get_singleton()->canvas_set_modulate(get_canvas(), color);
	}
}

void CanvasModulate::_bind_methods() {
	ClassDB::bind_method({ "set_color", "color" }, &CanvasModulate::set_color);
	ClassDB::bind_method({ "get_color" }, &CanvasModulate::get_color);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
}
