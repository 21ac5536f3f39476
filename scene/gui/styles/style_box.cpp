/*
 * Keeps the content margins common to all style boxes and derives from them the offset and minimum
 * size that controls lay out by. Each side is either set here or left to the derived style, and
 * get_margin decides which.
 */
#include "scene/gui/styles/style_box.h"

#include "core/object/class_db.h"
#include "scene/2d/canvas_item.h"

void StyleBox::set_default_margin(Margin p_margin, float p_offset) {
	// An index outside the four sides ends the call before anything is written or announced.
	FAIL_INDEX((int)p_margin, 4);
	content_margin[p_margin] = p_offset;
	emit_changed();
}

float StyleBox::get_default_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0.0);
	return content_margin[p_margin];
}

float StyleBox::get_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0.0);
	// Zero is a real margin; only negative values fall back. With a style margin of 3, a stored -1
	// gives 3 and a stored 0 gives 0.
	return content_margin[p_margin] < 0 ? get_style_margin(p_margin) : content_margin[p_margin];
}

Size2 StyleBox::get_minimum_size() const {
	return Size2(get_margin(MARGIN_LEFT) + get_margin(MARGIN_RIGHT), get_margin(MARGIN_TOP) + get_margin(MARGIN_BOTTOM));
}

Point2 StyleBox::get_offset() const { return Point2(get_margin(MARGIN_LEFT), get_margin(MARGIN_TOP)); }

// Defined here because the header only declares CanvasItem.
CanvasItem *StyleBox::get_current_item_drawn() const { return CanvasItem::get_current_item_drawn(); }

void StyleBox::_bind_methods() {
	ClassDB::bind_method({ "test_mask", "point", "rect" }, &StyleBox::test_mask);
	ClassDB::bind_method({ "set_default_margin", "margin", "offset" }, &StyleBox::set_default_margin);
	ClassDB::bind_method({ "get_default_margin", "margin" }, &StyleBox::get_default_margin);
	ClassDB::bind_method({ "get_scale" }, &StyleBox::get_scale);
	ClassDB::bind_method({ "set_scale", "scale" }, &StyleBox::set_scale);
	ClassDB::bind_method({ "get_margin", "margin" }, &StyleBox::get_margin);
	ClassDB::bind_method({ "get_minimum_size" }, &StyleBox::get_minimum_size);
	ClassDB::bind_method({ "get_center_size" }, &StyleBox::get_center_size);
	ClassDB::bind_method({ "get_offset" }, &StyleBox::get_offset);
	ClassDB::bind_method({ "get_current_item_drawn" }, &StyleBox::get_current_item_drawn);
	ClassDB::bind_method({ "draw", "canvas_item", "rect" }, &StyleBox::draw);

	BIND_GROUP("Content Margin", "content_margin_");
	// The four properties share one setter and getter, told apart by the margin passed along. The
	// range begins at -1 so that the fallback can be chosen.
	for (const auto &[name, margin] : { std::pair("content_margin_left", MARGIN_LEFT), std::pair("content_margin_right", MARGIN_RIGHT),
				 std::pair("content_margin_top", MARGIN_TOP), std::pair("content_margin_bottom", MARGIN_BOTTOM) }) {
		BIND_PROPERTY(
				PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, "-1,2048,1"), "set_default_margin", "get_default_margin", margin);
	}
}
