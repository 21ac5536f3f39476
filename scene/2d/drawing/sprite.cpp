/*
 * Draws one frame of a texture, or of a region of it, cut into a grid of `hframes` by `vframes`.
 * Drawing and the test for opaque pixels both take their geometry from `_get_drawn_frame`, so a
 * hit agrees with what is on screen, while `get_rect` works out its own rectangle in whole pixels.
 * Setters store a value and then ask for a redraw or report a changed rectangle. Those that emit
 * signals hold an `ObjectGuard`, as a listener may free the sprite.
 */
#include "scene/2d/drawing/sprite.h"

#include "core/engine/engine.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/textures/filter_clip.h"
#include "scene/tree/scene_string_names.h"

// A mark for outside tools; the engine only carries it.
static constexpr uint32_t PROPERTY_USAGE_BIT_25 = 1 << 25;

// Needs a texture unless the region is enabled. A 128x64 texture with 4 by 2 frames gives a size
// of 32x32; frame coordinates (1, 1) then read from (32, 32), and a centred sprite without offset
// is placed at (-16, -16).
Sprite::DrawnFrame Sprite::_get_drawn_frame() const {
	const Rect2 base = region_enabled ? region_rect : Rect2(0, 0, texture->get_width(), texture->get_height());
	const Vector2 size = base.size / Vector2(hframes, vframes);
	Vector2 position = centered ? offset - size * 0.5f : offset;
	if (Engine::get_singleton()->get_use_gpu_pixel_snap()) {
		position = position.floor();
	}
	// A flip is passed on as a negative size while the position stays the top left corner, so
	// users of the rectangle must take the absolute size before measuring with it.
	return { Rect2(base.position + get_frame_coords() * size, size),
		Rect2(position, Vector2(flip_h ? -size.x : size.x, flip_v ? -size.y : size.y)), region_enabled && region_filter_clip };
}

void Sprite::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && texture.is_valid()) {
		const DrawnFrame drawn = _get_drawn_frame();
		// A named object, so that it lasts until the draw call below has been made.
		const FilterClip clip(get_canvas_item(), drawn.clip_uv);
		texture->draw_rect_region(get_canvas_item(), drawn.rect, drawn.source, Color(1, 1, 1), false, normal_map, drawn.clip_uv);
	}
}

Rect2 Sprite::get_rect() const {
	if (texture.is_null()) {
		return Rect2(0, 0, 1, 1);
	}
	// Fractions are dropped here but kept when drawing: a region 33 wide with 2 columns gives 16,
	// though 16.5 is drawn.
	Vector2i size = truncate_to_int(region_enabled ? region_rect.size : texture->get_size());
	size = Vector2i(int(size.x / hframes), int(size.y / vframes));
	Vector2 position = centered ? offset - Vector2(size) * 0.5f : offset;
	if (Engine::get_singleton()->get_use_gpu_pixel_snap()) {
		position = position.floor();
	}
	// Only a size of zero both ways is replaced, as with a 3x3 texture cut into 4 by 4 frames.
	return Rect2(position, size == Vector2i() ? Vector2(1, 1) : Vector2(size));
}

// Where a texture that repeats shows the point again. Every second repetition may be mirrored.
static float wrap_coordinate(float p_value, float p_size, bool p_is_mirrored) {
	const float rest = std::fmod(p_value, p_size);
	// With a size of 64, 70 lies 6 into repetition 1. Mirrored, that is pixel 64 - 6 - 1 = 57;
	// otherwise it is 6. At 130 the repetition is 2, which is even, so the result is 2 either way.
	return p_is_mirrored && std::fmod(std::trunc(p_value / p_size), 2) == 1 ? p_size - rest - 1 : rest;
}

bool Sprite::is_pixel_opaque(const Vector2 &p_point) const {
	const Vector2 texture_size = texture.is_valid() ? texture->get_size() : Vector2();
	if (texture_size.x == 0 || texture_size.y == 0) {
		return false;
	}
	const DrawnFrame drawn = _get_drawn_frame();
	const Vector2 size = drawn.rect.size.abs();
	// The place becomes a fraction of the frame, 0 at the left or top edge and 1 at the far one.
	Vector2 place = (p_point - drawn.rect.position) / size;
	// Written as a negated test so that NaN, which comes from dividing zero by a frame size of
	// zero, is turned away too. The far edges count as outside.
	if (!(place.x >= 0 && place.x < 1 && place.y >= 0 && place.y < 1)) {
		return false;
	}
	// From fraction to texture pixels: 8 into a frame 32 wide is 0.25, or 0.75 when flipped, and
	// with a source starting at 32 that reads 32 + 24 = 56.
	place = Vector2(flip_h ? 1 - place.x : place.x, flip_v ? 1 - place.y : place.y) * drawn.source.size + drawn.source.position;
	const uint32_t flags = texture->get_flags();
	// A region may reach beyond the texture, so the place is brought back the way the texture is
	// shown: by repeating, or else by holding the last column or row.
	if (flags & Texture::FLAG_REPEAT) {
		const bool is_mirrored = flags & Texture::FLAG_MIRRORED_REPEAT;
		place = Vector2(wrap_coordinate(place.x, texture_size.x, is_mirrored), wrap_coordinate(place.y, texture_size.y, is_mirrored));
	} else {
		place = Vector2(MIN(place.x, texture_size.x - 1), MIN(place.y, texture_size.y - 1));
	}
	return texture->is_pixel_opaque(truncate_to_int(place.x), truncate_to_int(place.y));
}

void Sprite::_texture_changed() {
	if (texture.is_valid()) {
		update();
	}
}

void Sprite::set_texture(const Ref<Texture> &p_texture) {
	// Going on with the same texture would redraw and emit `texture_changed` for nothing.
	if (p_texture == texture) {
		return;
	}
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// The old texture must be let go before it is replaced, or its changes would go on redrawing
	// this sprite.
	if (texture.is_valid()) {
		texture->disconnect(changed, this, "_texture_changed");
	}
	texture = p_texture;
	if (texture.is_valid()) {
		texture->connect(changed, this, "_texture_changed");
	}
	update();
	// The signal goes out once the new texture is in place, so listeners see it. If one of them
	// frees the sprite, the last step is skipped.
	const ObjectGuard guard(this);
	emit_signal("texture_changed");
	if (guard) {
		item_rect_changed();
	}
}

void Sprite::set_normal_map(const Ref<Texture> &p_normal_map) {
	normal_map = p_normal_map;
	update();
}

void Sprite::set_centered(bool p_centered) {
	centered = p_centered;
	item_rect_changed();
}

void Sprite::set_offset(const Vector2 &p_offset) {
	offset = p_offset;
	item_rect_changed();
}

// A flip turns the picture in place. `get_rect` does not depend on it, so a redraw is enough.
void Sprite::set_flip_h(bool p_flip) {
	flip_h = p_flip;
	update();
}

void Sprite::set_flip_v(bool p_flip) {
	flip_v = p_flip;
	update();
}

void Sprite::set_region(bool p_enabled) {
	if (p_enabled != region_enabled) {
		region_enabled = p_enabled;
		update();
	}
}

void Sprite::set_region_rect(const Rect2 &p_rect) {
	if (p_rect == region_rect) {
		return;
	}
	region_rect = p_rect;
	// While the region is off, the rectangle is only stored; neither drawing nor `get_rect` reads
	// it.
	if (region_enabled) {
		item_rect_changed();
	}
}

// Takes effect only while the region is enabled, since `_get_drawn_frame` asks for both.
void Sprite::set_region_filter_clip(bool p_enabled) {
	region_filter_clip = p_enabled;
	update();
}

void Sprite::set_frame(int p_frame) {
	FAIL_INDEX(p_frame, vframes * hframes);
	const ObjectGuard guard(this);
	// This runs before the new number is stored, so whatever it sets off still sees the old frame.
	// `frame_changed` follows even when the number is the same.
	if (frame != p_frame) {
		item_rect_changed();
	}
	if (guard) {
		frame = p_frame;
		emit_signal(SceneStringNames::get_singleton()->frame_changed);
	}
}

void Sprite::set_frame_coords(Vector2 p_coord) {
	// What no int can hold is refused like other places beyond the last frame.
	const auto bound = [](float p_value) { return p_value > -1e9f ? MIN(p_value, 1e9f) : -1e9f; };
	// The bounds fit in an int, which makes the casts below well defined. NaN fails the
	// comparison, becomes -1e9 and is refused as a negative index.
	p_coord = Vector2(bound(p_coord.x), bound(p_coord.y));
	FAIL_INDEX(int(p_coord.x), hframes);
	FAIL_INDEX(int(p_coord.y), vframes);
	// Frames are numbered row by row: with 4 columns, (1, 2) is frame 1 + 2 * 4 = 9. The product
	// is taken in 64 bits so that it cannot overflow.
	set_frame(int(int(p_coord.x) + int64_t(p_coord.y) * hframes));
}

void Sprite::set_vframes(int p_amount) {
	// Frame sizes are divided by this count, so zero must never be stored.
	FAIL_IF(p_amount < 1, "Amount of vframes cannot be smaller than 1.");
	vframes = p_amount;
	item_rect_changed();
}

// The frame number is kept, though it may then name another cell: (1, 1) is frame 5 with 4 columns
// but frame 6 with 5.
void Sprite::set_hframes(int p_amount) {
	FAIL_IF(p_amount < 1, "Amount of hframes cannot be smaller than 1.");
	hframes = p_amount;
	item_rect_changed();
}

void Sprite::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "frame") {
		r_property.hint = PROPERTY_HINT_RANGE;
		// The range follows the present grid: 4 by 2 frames give "0,7,1".
		r_property.hint_string = "0," + itos(vframes * hframes - 1) + ",1";
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	} else if (r_property.name == "frame_coords") {
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	}
}

void Sprite::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &Sprite::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Sprite::get_texture);
	ClassDB::bind_method({ "set_normal_map", "normal_map" }, &Sprite::set_normal_map);
	ClassDB::bind_method({ "get_normal_map" }, &Sprite::get_normal_map);
	ClassDB::bind_method({ "set_centered", "centered" }, &Sprite::set_centered);
	ClassDB::bind_method({ "is_centered" }, &Sprite::is_centered);
	ClassDB::bind_method({ "set_offset", "offset" }, &Sprite::set_offset);
	ClassDB::bind_method({ "get_offset" }, &Sprite::get_offset);
	ClassDB::bind_method({ "set_flip_h", "flip_h" }, &Sprite::set_flip_h);
	ClassDB::bind_method({ "is_flipped_h" }, &Sprite::is_flipped_h);
	ClassDB::bind_method({ "set_flip_v", "flip_v" }, &Sprite::set_flip_v);
	ClassDB::bind_method({ "is_flipped_v" }, &Sprite::is_flipped_v);
	ClassDB::bind_method({ "set_region", "enabled" }, &Sprite::set_region);
	ClassDB::bind_method({ "is_region" }, &Sprite::is_region);
	ClassDB::bind_method({ "is_pixel_opaque", "pos" }, &Sprite::is_pixel_opaque);
	ClassDB::bind_method({ "set_region_rect", "rect" }, &Sprite::set_region_rect);
	ClassDB::bind_method({ "get_region_rect" }, &Sprite::get_region_rect);
	ClassDB::bind_method({ "set_region_filter_clip", "enabled" }, &Sprite::set_region_filter_clip);
	ClassDB::bind_method({ "is_region_filter_clip_enabled" }, &Sprite::is_region_filter_clip_enabled);
	ClassDB::bind_method({ "set_frame", "frame" }, &Sprite::set_frame);
	ClassDB::bind_method({ "get_frame" }, &Sprite::get_frame);
	ClassDB::bind_method({ "set_frame_coords", "coords" }, &Sprite::set_frame_coords);
	ClassDB::bind_method({ "get_frame_coords" }, &Sprite::get_frame_coords);
	ClassDB::bind_method({ "set_vframes", "vframes" }, &Sprite::set_vframes);
	ClassDB::bind_method({ "get_vframes" }, &Sprite::get_vframes);
	ClassDB::bind_method({ "set_hframes", "hframes" }, &Sprite::set_hframes);
	ClassDB::bind_method({ "get_hframes" }, &Sprite::get_hframes);
	ClassDB::bind_method({ "get_rect" }, &Sprite::get_rect);
	// `set_texture` connects this by name, so it has to be bound.
	ClassDB::bind_method({ "_texture_changed" }, &Sprite::_texture_changed);

	BIND_SIGNAL(MethodInfo("frame_changed"));
	BIND_SIGNAL(MethodInfo("texture_changed"));

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "normal_map", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_normal_map", "get_normal_map");
	BIND_GROUP("Offset", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "centered"), "set_centered", "is_centered");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "offset"), "set_offset", "get_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_h"), "set_flip_h", "is_flipped_h");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_v"), "set_flip_v", "is_flipped_v");
	BIND_GROUP("Animation", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "hframes", PROPERTY_HINT_RANGE, "1,16384,1"), "set_hframes", "get_hframes");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "vframes", PROPERTY_HINT_RANGE, "1,16384,1"), "set_vframes", "get_vframes");
	// Stays after `hframes` and `vframes`: properties are restored in this order, and `set_frame`
	// refuses a number beyond the grid.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "frame"), "set_frame", "get_frame");
	// Shown in the editor but not saved, since `frame` already holds the same choice.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "frame_coords", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "set_frame_coords",
			"get_frame_coords");
	BIND_GROUP("Region", "region_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "region_enabled"), "set_region", "is_region");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "region_rect"), "set_region_rect", "get_region_rect");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "region_filter_clip"), "set_region_filter_clip", "is_region_filter_clip_enabled");
}
