/*
 * Shows one texture in a control, placed and scaled by the stretch mode and mirrored if asked.
 * Drawing first works out a rectangle, and for the covering mode also the part of the picture to
 * show, then applies the flips and picks the matching draw call. The control listens to the
 * texture's "changed" signal, so that a picture altered from elsewhere is redrawn and measured
 * again.
 */
#include "scene/gui/controls/texture_rect.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"
#include "scene/textures/atlas_texture.h"

// In whole pixels.
static Size2 keep_aspect(const Size2 &p_picture, const Size2 &p_room) {
	// Tries the full height first and falls back to the full width if the picture is then too
	// wide. A picture of 200 by 100 in a room of 100 by 100 would be 200 wide, so it becomes 100
	// by 50.
	const int picture_width = to_pixels(p_picture.x);
	const int picture_height = to_pixels(p_picture.y);
	int width = to_pixels(picture_width * p_room.y / picture_height);
	int height = to_pixels(p_room.y);
	if (float(width) > p_room.x) {
		width = to_pixels(p_room.x);
		// Multiplied in 64 bits, since the product of two lengths may not fit an int.
		height = int64_t(picture_height) * width / picture_width;
	}
	return Size2(width, height);
}

void TextureRect::_draw() {
	const Size2 picture = get_picture_size(texture);
	// The modes below divide by the size of the picture, so an empty or missing one has to stop
	// here.
	if (picture.x <= 0 || picture.y <= 0) {
		return;
	}
	const Size2 room = get_size();
	Rect2 rect;
	// Only where a part of the picture is shown.
	Rect2 region;
	switch (stretch_mode) {
		case STRETCH_SCALE_ON_EXPAND: rect.size = expand ? room : picture; break;
		case STRETCH_SCALE:
		case STRETCH_TILE: rect.size = room; break;
		case STRETCH_KEEP: rect.size = picture; break;
		// A picture larger than the room gets a negative position and sticks out equally on both
		// sides.
		case STRETCH_KEEP_CENTERED: rect = Rect2((room - picture) * 0.5, picture); break;
		case STRETCH_KEEP_ASPECT: rect.size = keep_aspect(picture, room); break;
		case STRETCH_KEEP_ASPECT_CENTERED:
			rect.size = keep_aspect(picture, room);
			rect.position = (room - rect.size) * 0.5;
			break;
		case STRETCH_KEEP_ASPECT_COVERED: {
			rect.size = room;
			const Size2 scales = room / picture;
			// The larger scale fills the room both ways, and what sticks out is cut off evenly. A
			// picture of 200 by 100 in a room of 100 by 100 has a scale of 1, so the region begins
			// at (50, 0) and measures 100 by 100.
			const float scale = scales.x > scales.y ? scales.x : scales.y;
			// An empty room gives a scale of 0, which must not be divided by; the region then
			// stays empty.
			if (scale > 0) {
				region = Rect2(((picture * scale - room) / scale).abs() * 0.5, room / scale);
			}
		} break;
	}
	const bool has_region = region.size.x > 0 && region.size.y > 0;
	const AtlasTexture *atlas = cast_to<AtlasTexture>(texture.ptr());
	if (atlas && !has_region) {
		// The atlas's margin changes sides with the picture.
		const Vector2 shift = rect.size / picture * atlas->get_margin().position * 2;
		rect.position += Vector2(flip_h ? shift.x : 0, flip_v ? shift.y : 0);
	}
	// A negative size tells the draw calls to mirror the picture, so positions have to be worked
	// out before this.
	rect.size *= Vector2(flip_h ? -1 : 1, flip_v ? -1 : 1);
	if (has_region) {
		draw_texture_rect_region(texture, rect, region, Color(1, 1, 1), false, Ref<Texture>(), false);
	} else {
		draw_texture_rect(texture, rect, stretch_mode == STRETCH_TILE);
	}
}

void TextureRect::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		_draw();
	}
}

// With expand set, the control may become smaller than its picture.
Size2 TextureRect::get_minimum_size() const { return expand ? Size2() : get_picture_size(texture); }

void TextureRect::_texture_changed() {
	if (texture.is_valid()) {
		update();
		minimum_size_changed();
	}
}

void TextureRect::set_texture(const Ref<Texture> &p_texture) {
	// Setting the same texture again would otherwise disconnect and reconnect the signal for
	// nothing.
	if (texture == p_texture) {
		return;
	}
	if (texture.is_valid()) {
		// The old texture may live on elsewhere, and its changes no longer concern this control.
		texture->disconnect("changed"_name, this, "_texture_changed"_name);
	}
	texture = p_texture;
	if (texture.is_valid()) {
		texture->connect("changed"_name, this, "_texture_changed"_name);
	}
	update();
	minimum_size_changed();
}

void TextureRect::set_expand(bool p_enable) {
	expand = p_enable;
	update();
	minimum_size_changed();
}

void TextureRect::set_flip_h(bool p_enable) {
	flip_h = p_enable;
	update();
}

void TextureRect::set_flip_v(bool p_enable) {
	flip_v = p_enable;
	update();
}

void TextureRect::set_stretch_mode(StretchMode p_mode) {
	stretch_mode = p_mode;
	update();
}

void TextureRect::_bind_methods() {
	ClassDB::bind_method({ "set_texture", "texture" }, &TextureRect::set_texture);
	ClassDB::bind_method({ "get_texture" }, &TextureRect::get_texture);
	ClassDB::bind_method({ "set_expand", "enable" }, &TextureRect::set_expand);
	ClassDB::bind_method({ "has_expand" }, &TextureRect::has_expand);
	ClassDB::bind_method({ "set_flip_h", "enable" }, &TextureRect::set_flip_h);
	ClassDB::bind_method({ "is_flipped_h" }, &TextureRect::is_flipped_h);
	ClassDB::bind_method({ "set_flip_v", "enable" }, &TextureRect::set_flip_v);
	ClassDB::bind_method({ "is_flipped_v" }, &TextureRect::is_flipped_v);
	ClassDB::bind_method({ "set_stretch_mode", "stretch_mode" }, &TextureRect::set_stretch_mode);
	ClassDB::bind_method({ "get_stretch_mode" }, &TextureRect::get_stretch_mode);
	// Bound because the signal is connected to this method by its name.
	ClassDB::bind_method({ "_texture_changed" }, &TextureRect::_texture_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "expand"), "set_expand", "has_expand");
	// The names must follow the order of StretchMode, as the position in the list is the stored
	// value.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "stretch_mode", PROPERTY_HINT_ENUM,
						  "Scale On Expand (Compat),Scale,Tile,Keep,Keep Centered,Keep Aspect,Keep Aspect Centered,Keep Aspect Covered"),
			"set_stretch_mode", "get_stretch_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_h"), "set_flip_h", "is_flipped_h");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "flip_v"), "set_flip_v", "is_flipped_v");

	BIND_ENUM_CONSTANT(STRETCH_SCALE_ON_EXPAND);
	BIND_ENUM_CONSTANT(STRETCH_SCALE);
	BIND_ENUM_CONSTANT(STRETCH_TILE);
	BIND_ENUM_CONSTANT(STRETCH_KEEP);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_CENTERED);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT_CENTERED);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT_COVERED);
}
