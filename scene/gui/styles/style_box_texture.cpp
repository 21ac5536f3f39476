/*
 * Draws a texture region as a nine-patch, handing the actual slicing to the rendering server. The
 * same four margins serve as slice widths in draw and as the style margins reported for layout,
 * while the expand margins only enlarge the area drawn on. Choosing a texture also resets the
 * region, so a custom region has to be set afterwards. Setters signal a change so that users of
 * the box can react, and several of them stay silent when the value is the same.
 */
#include "scene/gui/styles/style_box_texture.h"

#include "core/object/class_db.h"

void StyleBoxTexture::set_texture(const Ref<Texture> &p_texture) {
	// Setting the same texture again leaves a custom region untouched and sends no signals.
	if (texture == p_texture) {
		return;
	}
	texture = p_texture;
	// Done before the signals go out, so that a listener already finds the region that belongs to
	// the new texture. A null texture leaves an empty region.
	region_rect = texture.is_valid() ? Rect2(Point2(), texture->get_size()) : Rect2();
	emit_signal("texture_changed");
	emit_changed();
}

// Unlike set_texture, this does not touch the region: draw takes the source rectangle from the
// main texture and passes the normal map along by its RID.
void StyleBoxTexture::set_normal_map(const Ref<Texture> &p_normal_map) {
	if (normal_map != p_normal_map) {
		normal_map = p_normal_map;
		emit_changed();
	}
}

void StyleBoxTexture::set_margin_size(Margin p_margin, float p_size) {
	// The margin is used directly as an array index, so a value outside 0 to 3 must be turned away
	// before the write; nothing is stored or signalled then.
	FAIL_INDEX((int)p_margin, 4);
	margin[p_margin] = p_size;
	emit_changed();
}

float StyleBoxTexture::get_margin_size(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0.0);
	return margin[p_margin];
}

// Answers with the slice width itself, so widening a border slice also widens the margin reported
// for that side.
float StyleBoxTexture::get_style_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0.0);
	return margin[p_margin];
}

void StyleBoxTexture::set_expand_margin_size(Margin p_expand_margin, float p_size) {
	FAIL_INDEX((int)p_expand_margin, 4);
	expand_margin[p_expand_margin] = p_size;
	emit_changed();
}

float StyleBoxTexture::get_expand_margin_size(Margin p_expand_margin) const {
	FAIL_INDEX_V((int)p_expand_margin, 4, 0.0);
	return expand_margin[p_expand_margin];
}

// Writes all four sides before signalling once, where four calls of set_expand_margin_size would
// signal four times. set_expand_margin_all goes through here too.
void StyleBoxTexture::set_expand_margin_individual(float p_left, float p_top, float p_right, float p_bottom) {
	expand_margin[MARGIN_LEFT] = p_left;
	expand_margin[MARGIN_TOP] = p_top;
	expand_margin[MARGIN_RIGHT] = p_right;
	expand_margin[MARGIN_BOTTOM] = p_bottom;
	emit_changed();
}

void StyleBoxTexture::set_region_rect(const Rect2 &p_region) {
	if (region_rect != p_region) {
		region_rect = p_region;
		emit_changed();
	}
}

void StyleBoxTexture::set_draw_center(bool p_enable) {
	draw_center = p_enable;
	emit_changed();
}

void StyleBoxTexture::set_modulate(const Color &p_color) {
	if (modulate != p_color) {
		modulate = p_color;
		emit_changed();
	}
}

void StyleBoxTexture::set_h_axis_stretch_mode(AxisStretchMode p_mode) {
	// The 3 is the number of stretch modes. A new mode needs a higher limit in both axis setters,
	// and an entry in the property hints and bound constants below.
	FAIL_INDEX((int)p_mode, 3);
	axis_stretch_horizontal = p_mode;
	emit_changed();
}

void StyleBoxTexture::set_v_axis_stretch_mode(AxisStretchMode p_mode) {
	FAIL_INDEX((int)p_mode, 3);
	axis_stretch_vertical = p_mode;
	emit_changed();
}

// The part of the region left after taking off the minimum size, measured on the texture and not
// on the drawn box: a 64 by 64 region with a minimum size of 20 by 20 gives 44 by 44.
Size2 StyleBoxTexture::get_center_size() const { return texture.is_valid() ? region_rect.size - get_minimum_size() : Size2(); }

// Pushes each side outwards by its own margin. A box at x 10, 100 wide, with 5 on the left and 3
// on the right, becomes one at x 5, 108 wide.
Rect2 StyleBoxTexture::get_draw_area(const Rect2 &p_rect) const {
	return p_rect.grow_individual(
			expand_margin[MARGIN_LEFT], expand_margin[MARGIN_TOP], expand_margin[MARGIN_RIGHT], expand_margin[MARGIN_BOTTOM]);
}

void StyleBoxTexture::draw(const RID &p_canvas_item, const Rect2 &p_rect) const {
	if (texture.is_null()) {
		return;
	}
	Rect2 rect, source;
	// The texture may supply its own target and source rectangles. If it reports false, both are
	// set here, so the call below never depends on what was left in them.
	if (!texture->map_rect_region(p_rect, region_rect, rect, source)) {
		rect = p_rect;
		source = region_rect;
	}
	// The stretch modes are cast straight to the server's enum below. This stops the build if the
	// last mode no longer has the same number in both.
	static_assert(int(AXIS_STRETCH_MODE_TILE_FIT) == int(VisualServer::NINE_PATCH_TILE_FIT));
	// Expansion comes after the mapping and affects the target only, so the same source is spread
	// over a larger area. The slice widths go in as two pairs, left and top, then right and
	// bottom. Without a normal map an empty RID is passed.
	VisualServer::get_singleton()->canvas_item_add_nine_patch(p_canvas_item, get_draw_area(rect), source, texture->get_rid(),
			Vector2(margin[MARGIN_LEFT], margin[MARGIN_TOP]), Vector2(margin[MARGIN_RIGHT], margin[MARGIN_BOTTOM]),
			VisualServer::NinePatchAxisMode(axis_stretch_horizontal), VisualServer::NinePatchAxisMode(axis_stretch_vertical), draw_center,
			modulate, normal_map.is_valid() ? normal_map->get_rid() : RID());
}

void StyleBoxTexture::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &StyleBoxTexture::set_texture);
	ClassDB::bind_method({ "get_texture" }, &StyleBoxTexture::get_texture);
	ClassDB::bind_method({ "set_normal_map", "normal_map" }, &StyleBoxTexture::set_normal_map);
	ClassDB::bind_method({ "get_normal_map" }, &StyleBoxTexture::get_normal_map);
	ClassDB::bind_method({ "set_margin_size", "margin", "size" }, &StyleBoxTexture::set_margin_size);
	ClassDB::bind_method({ "get_margin_size", "margin" }, &StyleBoxTexture::get_margin_size);
	ClassDB::bind_method({ "set_expand_margin_size", "margin", "size" }, &StyleBoxTexture::set_expand_margin_size);
	ClassDB::bind_method({ "set_expand_margin_all", "size" }, &StyleBoxTexture::set_expand_margin_all);
	ClassDB::bind_method({ "set_expand_margin_individual", "size_left", "size_top", "size_right", "size_bottom" },
			&StyleBoxTexture::set_expand_margin_individual);
	ClassDB::bind_method({ "get_expand_margin_size", "margin" }, &StyleBoxTexture::get_expand_margin_size);
	ClassDB::bind_method({ "set_region_rect", "region" }, &StyleBoxTexture::set_region_rect);
	ClassDB::bind_method({ "get_region_rect" }, &StyleBoxTexture::get_region_rect);
	ClassDB::bind_method({ "set_draw_center", "enable" }, &StyleBoxTexture::set_draw_center);
	ClassDB::bind_method({ "is_draw_center_enabled" }, &StyleBoxTexture::is_draw_center_enabled);
	ClassDB::bind_method({ "set_modulate", "color" }, &StyleBoxTexture::set_modulate);
	ClassDB::bind_method({ "get_modulate" }, &StyleBoxTexture::get_modulate);
	ClassDB::bind_method({ "set_h_axis_stretch_mode", "mode" }, &StyleBoxTexture::set_h_axis_stretch_mode);
	ClassDB::bind_method({ "get_h_axis_stretch_mode" }, &StyleBoxTexture::get_h_axis_stretch_mode);
	ClassDB::bind_method({ "set_v_axis_stretch_mode", "mode" }, &StyleBoxTexture::set_v_axis_stretch_mode);
	ClassDB::bind_method({ "get_v_axis_stretch_mode" }, &StyleBoxTexture::get_v_axis_stretch_mode);

	BIND_SIGNAL(MethodInfo("texture_changed"));

	// The region comes after the texture, which sets it.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "normal_map", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_normal_map", "get_normal_map");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "region_rect"), "set_region_rect", "get_region_rect");
	// Shared by both margin groups below, so their properties appear in the same order: left,
	// right, top, bottom.
	constexpr std::pair<const char *, Margin> SIDES[] = { { "left", MARGIN_LEFT }, { "right", MARGIN_RIGHT }, { "top", MARGIN_TOP },
		{ "bottom", MARGIN_BOTTOM } };
	BIND_GROUP("Margin", "margin_");
	for (const auto &[name, side] : SIDES) {
		// The side is bound as an index that goes in front of the value: writing margin_left calls
		// set_margin_size with MARGIN_LEFT. One setter and getter pair thus serves four
		// properties. The range guides the editor; the setter itself does not clamp.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, String("margin_") + name, PROPERTY_HINT_RANGE, "0,2048,1"), "set_margin_size",
				"get_margin_size", side);
	}
	BIND_GROUP("Expand Margin", "expand_margin_");
	for (const auto &[name, side] : SIDES) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, String("expand_margin_") + name, PROPERTY_HINT_RANGE, "0,2048,1"),
				"set_expand_margin_size", "get_expand_margin_size", side);
	}
	BIND_GROUP("Axis Stretch", "axis_stretch_");
	// The names in the hint stand for 0, 1 and 2 by position, so their order must follow
	// AxisStretchMode.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis_stretch_horizontal", PROPERTY_HINT_ENUM, "Stretch,Tile,Tile Fit"),
			"set_h_axis_stretch_mode", "get_h_axis_stretch_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "axis_stretch_vertical", PROPERTY_HINT_ENUM, "Stretch,Tile,Tile Fit"),
			"set_v_axis_stretch_mode", "get_v_axis_stretch_mode");
	BIND_GROUP("Modulate", "modulate_");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "modulate_color"), "set_modulate", "get_modulate");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "draw_center"), "set_draw_center", "is_draw_center_enabled");

	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_STRETCH);
	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_TILE);
	BIND_ENUM_CONSTANT(AXIS_STRETCH_MODE_TILE_FIT);
}
