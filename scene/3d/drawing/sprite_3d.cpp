/*
 * Shows one frame of a texture, or of a region within it, as a flat quad in the world. The texture
 * is cut into `hframes` by `vframes` equal cells, and `frame` counts them row by row. The setters
 * check and store their value and then call `_queue_update`; `_draw_quad` works out the quad anew
 * from the stored state. Changes inside the texture take the same path through its `changed`
 * signal.
 */
#include "scene/3d/drawing/sprite_3d.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

// A mark for outside tools; the engine only carries it.
static constexpr uint32_t PROPERTY_USAGE_BIT_25 = 1 << 25;

void Sprite3D::_draw_quad() {
	// Cleared first, so that a missing or empty texture leaves nothing of the last quad on show.
	set_base(RID());
	if (texture.is_null() || texture->get_size().x == 0 || texture->get_size().y == 0) {
		return;
	}
	const Rect2 base = region_enabled ? region_rect : Rect2(0, 0, texture->get_width(), texture->get_height());
	// A texture of 128 by 64 with 4 by 2 frames gives cells of 32 by 32. The frame at (3, 1) is
	// then read from (96, 32) on, counted from the start of the region if there is one.
	const Vector2 size = base.size / Vector2(hframes, vframes);
	_write_quad(texture, Rect2(is_centered() ? get_offset() - size * 0.5f : get_offset(), size),
			Rect2(base.position + get_frame_coords() * size, size), 1);
}

Rect2 Sprite3D::get_item_rect() const {
	if (texture.is_null()) {
		return Rect2(0, 0, 1, 1);
	}
	Vector2i size(region_enabled ? region_rect.size : texture->get_size());
	if (!region_enabled) {
		size = Vector2i(size.x / hframes, size.y / vframes);
	}
	// A size of zero becomes 1 by 1, so that the rectangle isn't empty.
	return Rect2(is_centered() ? get_offset() - Vector2(size / 2) : get_offset(), size == Vector2i() ? Vector2(1, 1) : Vector2(size));
}

void Sprite3D::set_texture(const Ref<Texture> &p_texture) {
	// The same texture must not get as far as `connect`, since its signal is already connected.
	if (p_texture == texture) {
		return;
	}
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (texture.is_valid()) {
		// Otherwise changes of the old texture would go on updating this sprite.
		texture->disconnect(changed, this, "_queue_update");
	}
	texture = p_texture;
	if (texture.is_valid()) {
		texture->set_flags(texture->get_flags());
		texture->connect(changed, this, "_queue_update");
	}
	_queue_update();
}

void Sprite3D::set_region(bool p_enabled) {
	if (p_enabled != region_enabled) {
		region_enabled = p_enabled;
		_queue_update();
	}
}

void Sprite3D::set_region_rect(const Rect2 &p_rect) {
	if (p_rect != region_rect) {
		region_rect = p_rect;
		_queue_update();
	}
}

void Sprite3D::set_frame(int p_frame) {
	// Multiplied in 64 bits, because the setters put no upper limit on the amounts: 65536 by 65536
	// frames wouldn't fit an int.
	FAIL_INDEX(p_frame, int64_t(vframes) * hframes);
	frame = p_frame;
	_queue_update();
	// Sent after every accepted call, even when the number is the one it had.
	emit_signal(SceneStringNames::get_singleton()->frame_changed);
}

void Sprite3D::set_frame_coords(Vector2 p_coord) {
	// What no int can hold is refused like other places beyond the last frame.
	const auto bound = [](float p_value) { return p_value > -1e9f ? MIN(p_value, 1e9f) : -1e9f; };
	// NaN fails the comparison in `bound` and becomes -1e9, which the index check refuses. Without
	// the bounds, turning such values into an int would be undefined.
	p_coord = Vector2(bound(p_coord.x), bound(p_coord.y));
	FAIL_INDEX(int(p_coord.x), hframes);
	FAIL_INDEX(int(p_coord.y), vframes);
	// Fractions are cut off. With 4 columns, (3, 1) becomes 3 + 1 * 4 = 7, the last frame of two
	// rows.
	set_frame(int(int(p_coord.x) + int64_t(p_coord.y) * hframes));
}

void Sprite3D::set_vframes(int p_amount) {
	// `_draw_quad` and `get_item_rect` divide by the amounts, so zero must never be stored.
	FAIL_IF(p_amount < 1);
	vframes = p_amount;
	_queue_update();
}

void Sprite3D::set_hframes(int p_amount) {
	FAIL_IF(p_amount < 1);
	hframes = p_amount;
	_queue_update();
}

void Sprite3D::validate_property_info(PropertyInfo &r_property) const {
	// The range follows the amounts: 4 by 2 frames give "0,7,1".
	if (r_property.name == "frame") {
		r_property.hint = PROPERTY_HINT_RANGE;
		r_property.hint_string = "0," + itos(int64_t(vframes) * hframes - 1) + ",1";
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	} else if (r_property.name == "frame_coords") {
		r_property.usage |= PROPERTY_USAGE_BIT_25;
	}
}

void Sprite3D::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &Sprite3D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &Sprite3D::get_texture);
	ClassDB::bind_method({ "set_region", "enabled" }, &Sprite3D::set_region);
	ClassDB::bind_method({ "is_region" }, &Sprite3D::is_region);
	ClassDB::bind_method({ "set_region_rect", "rect" }, &Sprite3D::set_region_rect);
	ClassDB::bind_method({ "get_region_rect" }, &Sprite3D::get_region_rect);
	ClassDB::bind_method({ "set_frame", "frame" }, &Sprite3D::set_frame);
	ClassDB::bind_method({ "get_frame" }, &Sprite3D::get_frame);
	ClassDB::bind_method({ "set_frame_coords", "coords" }, &Sprite3D::set_frame_coords);
	ClassDB::bind_method({ "get_frame_coords" }, &Sprite3D::get_frame_coords);
	ClassDB::bind_method({ "set_vframes", "vframes" }, &Sprite3D::set_vframes);
	ClassDB::bind_method({ "get_vframes" }, &Sprite3D::get_vframes);
	ClassDB::bind_method({ "set_hframes", "hframes" }, &Sprite3D::set_hframes);
	ClassDB::bind_method({ "get_hframes" }, &Sprite3D::get_hframes);

	BIND_SIGNAL(MethodInfo("frame_changed"));

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_GROUP("Animation", "");
	// The amounts stand before `frame` so that a scene being loaded sets them first; `set_frame`
	// would refuse a number beyond the amounts it knows.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "hframes", PROPERTY_HINT_RANGE, "1,16384,1"), "set_hframes", "get_hframes");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "vframes", PROPERTY_HINT_RANGE, "1,16384,1"), "set_vframes", "get_vframes");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "frame"), "set_frame", "get_frame");
	// Shown in the editor but not saved, as `frame` already holds the same place.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "frame_coords", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "set_frame_coords",
			"get_frame_coords");
	BIND_GROUP("Region", "region_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "region_enabled"), "set_region", "is_region");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "region_rect"), "set_region_rect", "get_region_rect");
}
