/*
 * Turns a rectangle into one filled, axis-aligned bar. The setters store a value and signal the
 * change; draw then works out the bar afresh from the stored values each time it is called, so
 * nothing has to be set in a certain order. The thickness also feeds the margins reported by
 * get_style_margin.
 */
#include "scene/gui/styles/style_box_line.h"

#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

void StyleBoxLine::set_color(const Color &p_color) {
	color = p_color;
	emit_changed();
}

void StyleBoxLine::set_thickness(int p_thickness) {
	thickness = p_thickness;
	emit_changed();
}

void StyleBoxLine::set_vertical(bool p_vertical) {
	vertical = p_vertical;
	emit_changed();
}

void StyleBoxLine::set_grow_begin(float p_offset) {
	grow_begin = p_offset;
	emit_changed();
}

void StyleBoxLine::set_grow_end(float p_offset) {
	grow_end = p_offset;
	emit_changed();
}

// Only the two sides that the line runs parallel to get a margin, half the thickness each, so
// together they make up the whole. With thickness 3 and vertical false, the top gives true !=
// false and so 1.5, the left false != false and so 0.
float StyleBoxLine::get_style_margin(Margin p_margin) const {
	const bool is_horizontal_side = p_margin == MARGIN_TOP || p_margin == MARGIN_BOTTOM;
	return is_horizontal_side != vertical ? thickness * 0.5f : 0;
}

void StyleBoxLine::draw(const RID &p_canvas_item, const Rect2 &p_rect) const {
	Point2 position(std::trunc(p_rect.position.x), std::trunc(p_rect.position.y));
	Size2 size(std::trunc(p_rect.size.x), std::trunc(p_rect.size.y));
	// These are references into position and size, so the changes below move and lengthen the
	// rectangle itself, along x or y as vertical decides.
	real_t &begin = vertical ? position.y : position.x;
	real_t &length = vertical ? size.y : size.x;
	// The growths may be fractions, hence the second truncation. From x 10, width 50 and growths
	// of 1.5 and 1, the line starts at 8 and is 52 long.
	begin = std::trunc(begin - grow_begin);
	length = std::trunc(length + (grow_begin + grow_end));
	(vertical ? size.x : size.y) = thickness;
	// Scale applies to the size alone and leaves the start where it is. Rounding up keeps a line
	// of thickness 1 visible at scale 0.5.
	VisualServer::get_singleton()->canvas_item_add_rect(p_canvas_item, Rect2(position, (size * get_scale()).ceil()), color);
}

void StyleBoxLine::_bind_methods() {
	ClassDB::bind_method({ "set_color", "color" }, &StyleBoxLine::set_color);
	ClassDB::bind_method({ "get_color" }, &StyleBoxLine::get_color);
	ClassDB::bind_method({ "set_thickness", "thickness" }, &StyleBoxLine::set_thickness);
	ClassDB::bind_method({ "get_thickness" }, &StyleBoxLine::get_thickness);
	ClassDB::bind_method({ "set_grow_begin", "offset" }, &StyleBoxLine::set_grow_begin);
	ClassDB::bind_method({ "get_grow_begin" }, &StyleBoxLine::get_grow_begin);
	ClassDB::bind_method({ "set_grow_end", "offset" }, &StyleBoxLine::set_grow_end);
	ClassDB::bind_method({ "get_grow_end" }, &StyleBoxLine::get_grow_end);
	ClassDB::bind_method({ "set_vertical", "vertical" }, &StyleBoxLine::set_vertical);
	ClassDB::bind_method({ "is_vertical" }, &StyleBoxLine::is_vertical);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "grow_begin", PROPERTY_HINT_RANGE, "-300,300,1"), "set_grow_begin", "get_grow_begin");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "grow_end", PROPERTY_HINT_RANGE, "-300,300,1"), "set_grow_end", "get_grow_end");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "thickness", PROPERTY_HINT_RANGE, "0,10"), "set_thickness", "get_thickness");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "vertical"), "set_vertical", "is_vertical");
}
