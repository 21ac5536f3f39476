#include "scene/2d/lights/canvas_modulate.h"

void CanvasModulate::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_CANVAS:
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
	VisualServer::get_singleton()->canvas_set_modulate(canvas, p_visible ? color : Color(1, 1, 1));
	// The group of all that colour the same canvas.
	const StringName group = "_canvas_modulate_" + itos(canvas.get_id());
	if (p_visible) {
		add_to_group(group);
	} else if (is_in_group(group)) {
		remove_from_group(group);
	}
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
