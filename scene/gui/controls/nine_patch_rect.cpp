/*
 * Draws a texture as a frame whose borders keep their size while the edges and the middle are
 * stretched or tiled. Setters store a value and ask for a redraw; _draw then reads all of them at
 * once and leaves the cutting into nine parts to the VisualServer. The four margins also make up
 * the minimum size, so changing one concerns the layout as well as the picture.
 */
#include "scene/gui/controls/nine_patch_rect.h"

#include "core/object/class_db.h"
#include "scene/textures/texture.h"

void NinePatchRect::_draw() {
	if (texture.is_null()) {
		return;
	}
	Rect2 rect(Point2(), get_size());
	Rect2 source = region_rect;
	// The texture may adjust both rectangles, so they are passed as input and as result, and only
	// the adjusted ones are used below.
	texture->map_rect_region(rect, source, rect, source);
	// The stretch modes are handed over by number in the call below. This stops the build if the
	// last one no longer matches the server's.
	static_assert(int(AXIS_STRETCH_MODE_TILE_FIT) == int(VisualServer::NINE_PATCH_TILE_FIT));
	VisualServer::get_singleton()->canvas_item_add_nine_patch(get_canvas_item(), rect, source, texture->get_rid(),
			Vector2(patch_margins[MARGIN_LEFT], patch_margins[MARGIN_TOP]),
			Vector2(patch_margins[MARGIN_RIGHT], patch_margins[MARGIN_BOTTOM]), VisualServer::NinePatchAxisMode(axis_h),
			VisualServer::NinePatchAxisMode(axis_v), draw_center);
}

void NinePatchRect::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		_draw();
	}
}

// Room for the borders alone, with nothing left for the middle: margins of 12 on the left and 20
// on the right ask for a width of 32. The sum is made in 64 bits, because two large ints, such as
// 2000000000 twice, would overflow.
Size2 NinePatchRect::get_minimum_size() const {
	return Size2(int64_t(patch_margins[MARGIN_LEFT]) + patch_margins[MARGIN_RIGHT],
			int64_t(patch_margins[MARGIN_TOP]) + patch_margins[MARGIN_BOTTOM]);
}

void NinePatchRect::set_texture(const Ref<Texture> &p_texture) {
	if (texture == p_texture) {
		return;
	}
	texture = p_texture;
	update();
	minimum_size_changed();
	// Sent last, so that a listener finds the new texture in place. Setting the same texture again
	// returns above and sends nothing.
	emit_signal("texture_changed");
}

void NinePatchRect::set_patch_margin(Margin p_margin, int p_value) {
	// The margin is an index into an array of four, so it is checked before the access.
	FAIL_INDEX((int)p_margin, 4);
	patch_margins[p_margin] = p_value;
	update();
	minimum_size_changed();
}

int NinePatchRect::get_patch_margin(Margin p_margin) const {
	// An index out of range reports an error and gives 0.
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return patch_margins[p_margin];
}

void NinePatchRect::set_region_rect(const Rect2 &p_rect) {
	if (region_rect == p_rect) {
		return;
	}
	region_rect = p_rect;
	// The region chooses what is taken from the texture and has no part in the minimum size, so
	// only the item's rectangle is announced.
	item_rect_changed();
}

void NinePatchRect::set_draw_center(bool p_enabled) {
	draw_center = p_enabled;
	update();
}

void NinePatchRect::set_h_axis_stretch_mode(AxisStretchMode p_mode) {
	axis_h = p_mode;
	update();
}

void NinePatchRect::set_v_axis_stretch_mode(AxisStretchMode p_mode) {
	axis_v = p_mode;
	update();
}

void NinePatchRect::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &NinePatchRect::set_texture);
	ClassDB::bind_method({ "get_texture" }, &NinePatchRect::get_texture);
	ClassDB::bind_method({ "set_patch_margin", "margin", "value" }, &NinePatchRect::set_patch_margin);
	ClassDB::bind_method({ "get_patch_margin", "margin" }, &NinePatchRect::get_patch_margin);
	ClassDB::bind_method({ "set_region_rect", "rect" }, &NinePatchRect::set_region_rect);
	ClassDB::bind_method({ "get_region_rect" }, &NinePatchRect::get_region_rect);
	ClassDB::bind_method({ "set_draw_center", "draw_center" }, &NinePatchRect::set_draw_center);
	ClassDB::bind_method({ "is_draw_center_enabled" }, &NinePatchRect::is_draw_center_enabled);
	ClassDB::bind_method({ "set_h_axis_stretch_mode", "mode" }, &NinePatchRect::set_h_axis_stretch_mode);
	ClassDB::bind_method({ "get_h_axis_stretch_mode" }, &NinePatchRect::get_h_axis_stretch_mode);
	ClassDB::bind_method({ "set_v_axis_stretch_mode", "mode" }, &NinePatchRect::set_v_axis_stretch_mode);
	ClassDB::bind_method({ "get_v_axis_stretch_mode" }, &NinePatchRect::get_v_axis_stretch_mode);

	BIND_SIGNAL(MethodInfo("texture_changed"));

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "draw_center"), "set_draw_center", "is_draw_center_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "region_rect"), "set_region_rect", "get_region_rect");
	BIND_GROUP("Patch Margin", "patch_margin_");
	// The order must be that of Margin, since the position is what the shared setter and getter
	// receive: "patch_margin_right" is at 2 and reaches them as MARGIN_RIGHT.
	static constexpr const char *margins[] = { "patch_margin_left", "patch_margin_top", "patch_margin_right", "patch_margin_bottom" };
	for (int i = 0; i < 4; ++i) {
		// The range guides the editor only; the setter stores whatever value a script passes.
		BIND_PROPERTY(PropertyInfo(Variant::INT, margins[i], PROPERTY_HINT_RANGE, "0,16384,1"), "set_patch_margin", "get_patch_margin", i);
	}
	BIND_GROUP("Axis Stretch", "axis_stretch_");
	// The names stand in the order of AxisStretchMode, because the editor stores their position:
	// Tile Fit is 2.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis_stretch_horizontal", PROPERTY_HINT_ENUM, "Stretch,Tile,Tile Fit"),
			"set_h_axis_stretch_mode", "get_h_axis_stretch_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis_stretch_vertical", PROPERTY_HINT_ENUM, "Stretch,Tile,Tile Fit"),
			"set_v_axis_stretch_mode", "get_v_axis_stretch_mode");

	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_STRETCH);
	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_TILE);
	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_TILE_FIT);
}
