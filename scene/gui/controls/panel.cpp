/*
 * Draws three plain rectangles, each as large as its control and starting at the control's own
 * origin. Drawing happens only in answer to `NOTIFICATION_DRAW`: the setters store a value and
 * call `update()` to ask for a new picture. The `_bind_methods()` functions register setters and
 * getters by name, and the properties then refer to them by those names.
 */
#include "scene/gui/controls/panel.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

void Panel::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		draw_box(get_stylebox("panel"_name), this, Rect2(Point2(), get_size()));
	}
}

void ColorRect::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		draw_rect(Rect2(Point2(), get_size()), color);
	}
}

void ColorRect::set_frame_color(const Color &p_color) {
	color = p_color;
	update();
}

void ColorRect::_bind_methods() {
	ClassDB::bind_method({ "set_frame_color", "color" }, &ColorRect::set_frame_color);
	ClassDB::bind_method({ "get_frame_color" }, &ColorRect::get_frame_color);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_frame_color", "get_frame_color");
}

void ReferenceRect::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && is_inside_tree() && !editor_only) {
		draw_rect(Rect2(Point2(), get_size()), border_color, false, border_width);
	}
}

void ReferenceRect::set_border_color(const Color &p_color) {
	border_color = p_color;
	update();
}

// The comparison also turns a width that is no number into 0, as it turns -2 into 0.
void ReferenceRect::set_border_width(float p_width) {
	border_width = p_width > 0 ? p_width : 0;
	update();
}

void ReferenceRect::set_editor_only(bool p_enabled) {
	editor_only = p_enabled;
	update();
}

void ReferenceRect::_bind_methods() {
	ClassDB::bind_method({ "get_border_color" }, &ReferenceRect::get_border_color);
	ClassDB::bind_method({ "set_border_color", "color" }, &ReferenceRect::set_border_color);
	ClassDB::bind_method({ "get_border_width" }, &ReferenceRect::get_border_width);
	ClassDB::bind_method({ "set_border_width", "width" }, &ReferenceRect::set_border_width);
	ClassDB::bind_method({ "get_editor_only" }, &ReferenceRect::get_editor_only);
	ClassDB::bind_method({ "set_editor_only", "enabled" }, &ReferenceRect::set_editor_only);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "border_color"), "set_border_color", "get_border_color");
	// The range is a hint for editing. The setter itself keeps only the lower bound, so code may
	// set 7.25.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "border_width", PROPERTY_HINT_RANGE, "0.0,5.0,0.1,or_greater"), "set_border_width",
			"get_border_width");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editor_only"), "set_editor_only", "get_editor_only");
}
