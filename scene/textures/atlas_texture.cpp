/*
 * Shows a piece of another texture as a texture of its own, with free space around it. The region
 * picks the piece; margin.position is the space left and above, margin.size that of both sides
 * together. The drawing methods work out a target and a source rectangle and meet in _draw, which
 * hands the atlas's handle to the rendering server; draw_rect_region gets its pair from
 * map_rect_region.
 */
#include "scene/textures/atlas_texture.h"

#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "scene/textures/filter_clip.h"

void AtlasTexture::set_atlas(const Ref<Texture> &p_atlas) {
	FAIL_IF(p_atlas == this);
	// A texture that leads back here would send stands_on round in a circle without end.
	FAIL_IF(p_atlas.is_valid() && p_atlas->stands_on(this), "The texture shows this one.");
	if (atlas != p_atlas) {
		atlas = p_atlas;
		emit_changed();
	}
}

void AtlasTexture::set_region(const Rect2 &p_region) {
	if (region != p_region) {
		region = p_region;
		emit_changed();
	}
}

void AtlasTexture::set_margin(const Rect2 &p_margin) {
	if (margin != p_margin) {
		margin = p_margin;
		emit_changed();
	}
}

void AtlasTexture::set_filter_clip(bool p_enable) {
	filter_clip = p_enable;
	emit_changed();
}

int AtlasTexture::get_width() const {
	// Each axis decides for itself. A region 32 wide with a margin size of 8 gives 40; at 0 the
	// atlas's width counts, without the margin.
	if (region.size.width == 0) {
		return atlas.is_valid() ? atlas->get_width() : 1;
	}
	return truncate_to_int(region.size.width + margin.size.width);
}

int AtlasTexture::get_height() const {
	if (region.size.height == 0) {
		return atlas.is_valid() ? atlas->get_height() : 1;
	}
	return truncate_to_int(region.size.height + margin.size.height);
}

bool AtlasTexture::is_pixel_opaque(int p_x, int p_y) const {
	if (atlas.is_null()) {
		return true;
	}
	// From this texture's pixels to the atlas's: with the region at 64 and a margin position of 4,
	// pixel 10 is atlas pixel 70. What falls outside the atlas counts as not opaque.
	const int x = truncate_to_int(p_x + region.position.x - margin.position.x);
	const int y = truncate_to_int(p_y + region.position.y - margin.position.y);
	return x >= 0 && x < atlas->get_width() && y >= 0 && y < atlas->get_height() && atlas->is_pixel_opaque(x, y);
}

void AtlasTexture::set_flags(uint32_t p_flags) {
	if (atlas.is_valid()) {
		// Reaches the atlas itself, so whatever else shows that texture is affected too.
		atlas->set_flags(p_flags);
	}
}

bool AtlasTexture::stands_on(const Texture *p_texture) const {
	return p_texture == this || (atlas.is_valid() && atlas->stands_on(p_texture));
}

// Needs an atlas; the callers check for one first.
Rect2 AtlasTexture::_get_shown_region() const {
	Rect2 shown = region;
	if (shown.size.width == 0) {
		shown.size.width = atlas->get_width();
	}
	if (shown.size.height == 0) {
		shown.size.height = atlas->get_height();
	}
	return shown;
}

void AtlasTexture::_draw(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	const FilterClip clip(p_canvas_item, filter_clip);
	VisualServer::get_singleton()->canvas_item_add_texture_rect_region(
			p_canvas_item, p_rect, atlas->get_rid(), p_src_rect, p_modulate, p_transpose, _get_rid_or_none(p_normal_map), filter_clip);
}

void AtlasTexture::draw(const RID &p_canvas_item, const Point2 &p_position, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (atlas.is_valid()) {
		const Rect2 shown = _get_shown_region();
		_draw(p_canvas_item, Rect2(p_position + margin.position, shown.size), shown, p_modulate, p_transpose, p_normal_map);
	}
}

void AtlasTexture::draw_rect(const RID &p_canvas_item, const Rect2 &p_rect, bool p_tile, const Color &p_modulate, bool p_transpose,
		const Ref<Texture> &p_normal_map) const {
	if (atlas.is_null()) {
		return;
	}
	const Rect2 shown = _get_shown_region();
	// Without a region the margin doesn't count, as in the size.
	const Size2 whole((region.size.width == 0 ? 0 : margin.size.width) + shown.size.width,
			(region.size.height == 0 ? 0 : margin.size.height) + shown.size.height);
	if (whole.width == 0 || whole.height == 0) {
		return;
	}
	// With a region 32 wide, margin position 4 and margin size 8, the whole is 40. Drawn 80 wide,
	// the scale is 2, and the piece starts 8 in and is 64 wide.
	const Vector2 scale = p_rect.size / whole;
	_draw(p_canvas_item, Rect2(p_rect.position + margin.position * scale, shown.size * scale), shown, p_modulate, p_transpose,
			p_normal_map);
}

void AtlasTexture::draw_rect_region(const RID &p_canvas_item, const Rect2 &p_rect, const Rect2 &p_src_rect, const Color &p_modulate,
		bool p_transpose, const Ref<Texture> &p_normal_map, bool p_clip_uv) const {
	Rect2 rect;
	Rect2 source;
	if (atlas.is_valid() && map_rect_region(p_rect, p_src_rect, rect, source)) {
		_draw(p_canvas_item, rect, source, p_modulate, p_transpose, p_normal_map);
	}
}

bool AtlasTexture::map_rect_region(const Rect2 &p_rect, const Rect2 &p_src_rect, Rect2 &r_rect, Rect2 &r_src_rect) const {
	if (atlas.is_null()) {
		return false;
	}
	Rect2 source = p_src_rect;
	// No size means as much as the region has. A size still 0 on one axis would divide by zero
	// below.
	if (source.size == Size2()) {
		source.size = region.size;
	}
	if (source.size.width == 0 || source.size.height == 0) {
		return false;
	}
	const Vector2 scale = p_rect.size / source.size;
	// Into the atlas's coordinates, to be cut to the region. With the region at 64 and 32 wide,
	// and margin position 4, a source from 0 to 40 becomes 60 to 100 and is cut to 64 to 96; the 4
	// lost on the left become the offset.
	source.position += region.position - margin.position;
	const Rect2 seen = region.clip(source);
	if (seen.size == Size2()) {
		return false;
	}
	Vector2 offset = seen.position - source.position;
	// Mirrored, the margin of the other side comes first.
	if (scale.x < 0) {
		// With 2 free on the left and 6 on the right, the whole texture has an offset of 2, which
		// becomes -(2 + 8 - 4) = -6, the right side's space. The negative scale makes it positive
		// again.
		offset.x = -(offset.x + margin.size.width - 2 * margin.position.x);
	}
	if (scale.y < 0) {
		offset.y = -(offset.y + margin.size.height - 2 * margin.position.y);
	}
	// Both results are written only on success. A negative scale stays in the size, so the target
	// remains mirrored.
	r_rect = Rect2(p_rect.position + offset * scale, seen.size * scale);
	r_src_rect = seen;
	return true;
}

void AtlasTexture::_bind_methods() {
	ClassDB::bind_method({ "set_atlas", "atlas" }, &AtlasTexture::set_atlas);
	ClassDB::bind_method({ "get_atlas" }, &AtlasTexture::get_atlas);
	ClassDB::bind_method({ "set_region", "region" }, &AtlasTexture::set_region);
	ClassDB::bind_method({ "get_region" }, &AtlasTexture::get_region);
	ClassDB::bind_method({ "set_margin", "margin" }, &AtlasTexture::set_margin);
	ClassDB::bind_method({ "get_margin" }, &AtlasTexture::get_margin);
	ClassDB::bind_method({ "set_filter_clip", "enable" }, &AtlasTexture::set_filter_clip);
	ClassDB::bind_method({ "has_filter_clip" }, &AtlasTexture::has_filter_clip);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "atlas", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_atlas", "get_atlas");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "region"), "set_region", "get_region");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "margin"), "set_margin", "get_margin");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "filter_clip"), "set_filter_clip", "has_filter_clip");
}
