/*
 * Draws one of several textures according to the button's state and can limit clicks to the set
 * bits of a mask. When drawing, _draw picks the texture, and _place works out which part of it
 * goes where, by the expand flag and the stretch mode. The result stays in source_region,
 * drawn_rect and tiled. has_point reads these to map a point back to a pixel of the mask, so a
 * change in how textures are placed has to be matched there.
 */
#include "scene/gui/buttons/texture_button.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

// Returns the first valid texture, or the last one even if it is null. The result refers to one of
// the arguments, so these must live on, as the members passed here do.
template <typename... Others>
static const Ref<Texture> &first_of(const Ref<Texture> &p_texture, const Others &...p_others) {
	if constexpr (sizeof...(p_others) == 0) {
		return p_texture;
	} else {
		return p_texture.is_valid() ? p_texture : first_of(p_others...);
	}
}

// A state without a texture borrows another's: a pressed button shows pressed, else hover, else
// normal. The result is null when none of the candidates is set.
const Ref<Texture> &TextureButton::_get_state_texture() const {
	switch (get_draw_mode()) {
		case DRAW_PRESSED:
		case DRAW_HOVER_PRESSED: return first_of(pressed, hover, normal);
		case DRAW_HOVER: return first_of(hover, normal);
		case DRAW_DISABLED: return first_of(disabled, normal);
		case DRAW_NORMAL: break;
	}
	return normal;
}

// The texture's part whose shape is that of the room, at a scale at which it covers it.
static Rect2 cover(const Size2 &p_texture, const Size2 &p_room) {
	// A texture of 100 by 50 in a room of 200 by 200 has scales 2 and 4. At 4 it is 400 by 200 and
	// overhangs by 200, which is 50 texture pixels, so the part starts at 25, 0 and is 50 by 50.
	const Size2 scales = p_room / p_texture;
	const float scale = scales.x > scales.y ? scales.x : scales.y;
	const Vector2 overhang = ((p_texture * scale - p_room) / scale).abs();
	return Rect2(overhang * 0.5, p_room / scale);
}

// Starts with the whole texture at its own size in the corner. Without expand that is final, and
// the stretch mode does not count.
void TextureButton::_place(const Ref<Texture> &p_texture) {
	const Size2 room = get_size();
	const Size2 texture_size = p_texture->get_size();
	source_region = Rect2(Point2(), texture_size);
	drawn_rect = source_region;
	tiled = false;
	if (!expand) {
		return;
	}
	switch (stretch_mode) {
		case STRETCH_KEEP: break;
		case STRETCH_TILE: tiled = true; [[fallthrough]];
		case STRETCH_SCALE: drawn_rect.size = room; break;
		case STRETCH_KEEP_CENTERED: drawn_rect.position = (room - texture_size) * 0.5; break;
		case STRETCH_KEEP_ASPECT:
		case STRETCH_KEEP_ASPECT_CENTERED: {
			// Tries the full height first. A texture of 200 by 100 in a room of 100 by 100 would
			// be 200 wide, so the width decides and gives 100 by 50; centered, it starts at 0, 25.
			Size2 size(texture_size.x * room.y / texture_size.y, room.y);
			if (size.x > room.x) {
				size = Size2(room.x, texture_size.y * room.x / texture_size.x);
			}
			drawn_rect.size = size;
			if (stretch_mode == STRETCH_KEEP_ASPECT_CENTERED) {
				drawn_rect.position = (room - size) * 0.5;
			}
		} break;
		case STRETCH_KEEP_ASPECT_COVERED:
			drawn_rect.size = room;
			source_region = cover(texture_size, room);
			break;
	}
}

void TextureButton::_draw() {
	const Ref<Texture> &texture = _get_state_texture();
	// The texture may be null, and _place can divide by its size, so both sides must be positive
	// first. An empty drawn_rect tells has_point that nothing was drawn.
	const Size2 texture_size = get_picture_size(texture);
	if (texture_size.x <= 0 || texture_size.y <= 0) {
		drawn_rect = Rect2();
	} else {
		_place(texture);
		if (tiled) {
			draw_texture_rect(texture, drawn_rect, true);
		} else {
			draw_texture_rect_region(texture, drawn_rect, source_region, Color(1, 1, 1), false, Ref<Texture>(), false);
		}
	}
	if (focused.is_valid() && has_focus()) {
		draw_texture_rect(focused, drawn_rect, false);
	}
}

void TextureButton::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		_draw();
	}
}

// With expand the pictures have no say. Otherwise the normal texture counts first, then pressed,
// hover and at last the mask.
Size2 TextureButton::get_minimum_size() const {
	Size2 size = BaseButton::get_minimum_size();
	if (!expand) {
		const Ref<Texture> &texture = first_of(normal, pressed, hover);
		size = texture.is_valid() ? texture->get_size() : click_mask.is_valid() ? click_mask->get_size() : Size2();
	}
	return size.abs();
}

// The place within its tile: 130 with tiles of 50 is 130 - 2 * 50 = 30. The cast cuts towards
// zero, which suits places that are not negative.
static float fold_into_tile(float p_place, float p_tile) { return p_place - int64_t(p_place / p_tile) * p_tile; }

bool TextureButton::has_point(const Point2 &p_point) const {
	if (click_mask.is_null()) {
		return BaseButton::has_point(p_point);
	}
	const Size2 mask_size = click_mask->get_size();
	if (mask_size.x <= 0 || mask_size.y <= 0) {
		return false;
	}
	Point2 pixel = p_point;
	// Unless a drawing says otherwise, the mask lies at its own size in the corner.
	Rect2 shown(Point2(), mask_size);
	if (drawn_rect.size.x > 0 && drawn_rect.size.y > 0) {
		if (tiled) {
			if (drawn_rect.has_point(p_point)) {
				pixel = Point2(fold_into_tile(p_point.x, mask_size.x), fold_into_tile(p_point.y, mask_size.y));
			}
		} else {
			Vector2 scale = mask_size / drawn_rect.size;
			Point2 origin = drawn_rect.position;
			if (stretch_mode == STRETCH_KEEP_ASPECT_COVERED) {
				// The texture was scaled alike along both axes, so one factor serves for both. In
				// the example at cover, a mask of 100 by 50 gives 0.5 and 0.25. With 0.25 the
				// origin becomes -100, and the point 0, 0 lands on pixel 25, where the shown part
				// begins.
				const float smaller = MIN(scale.x, scale.y);
				scale = Vector2(smaller, smaller);
				origin -= source_region.position / smaller;
			}
			pixel = (p_point - origin) * scale;
			// Pixels that were cropped away cannot be hit. A start of at least 0 also keeps out a
			// pixel such as -0.5, which int() below would turn into 0.
			shown.position = Point2(MAX(source_region.position.x, 0.0f), MAX(source_region.position.y, 0.0f));
			shown.size = Size2(MIN(mask_size.x, source_region.size.x), MIN(mask_size.y, source_region.size.y));
		}
	}
	// Beyond the mask nothing is hit, though the part that is shown may reach further.
	return shown.has_point(pixel) && pixel.x < mask_size.x && pixel.y < mask_size.y &&
			click_mask->get_bit(Point2(int(pixel.x), int(pixel.y)));
}

void TextureButton::_set_texture(Ref<Texture> &r_texture, const Ref<Texture> &p_texture) {
	r_texture = p_texture;
	update();
}

void TextureButton::set_normal_texture(const Ref<Texture> &p_texture) {
	_set_texture(normal, p_texture);
	minimum_size_changed();
}

void TextureButton::set_click_mask(const Ref<BitMap> &p_mask) {
	click_mask = p_mask;
	update();
}

// Changes both the minimum size and the placing, whereas the stretch mode needs just a redraw.
void TextureButton::set_expand(bool p_expand) {
	expand = p_expand;
	minimum_size_changed();
	update();
}

void TextureButton::set_stretch_mode(StretchMode p_mode) {
	stretch_mode = p_mode;
	update();
}

void TextureButton::_bind_methods() {
	ClassDB::bind_method({ "set_normal_texture", "texture" }, &TextureButton::set_normal_texture);
	ClassDB::bind_method({ "set_pressed_texture", "texture" }, &TextureButton::set_pressed_texture);
	ClassDB::bind_method({ "set_hover_texture", "texture" }, &TextureButton::set_hover_texture);
	ClassDB::bind_method({ "set_disabled_texture", "texture" }, &TextureButton::set_disabled_texture);
	ClassDB::bind_method({ "set_focused_texture", "texture" }, &TextureButton::set_focused_texture);
	ClassDB::bind_method({ "set_click_mask", "mask" }, &TextureButton::set_click_mask);
	ClassDB::bind_method({ "set_expand", "p_expand" }, &TextureButton::set_expand);
	ClassDB::bind_method({ "set_stretch_mode", "p_mode" }, &TextureButton::set_stretch_mode);
	ClassDB::bind_method({ "get_normal_texture" }, &TextureButton::get_normal_texture);
	ClassDB::bind_method({ "get_pressed_texture" }, &TextureButton::get_pressed_texture);
	ClassDB::bind_method({ "get_hover_texture" }, &TextureButton::get_hover_texture);
	ClassDB::bind_method({ "get_disabled_texture" }, &TextureButton::get_disabled_texture);
	ClassDB::bind_method({ "get_focused_texture" }, &TextureButton::get_focused_texture);
	ClassDB::bind_method({ "get_click_mask" }, &TextureButton::get_click_mask);
	ClassDB::bind_method({ "get_expand" }, &TextureButton::get_expand);
	ClassDB::bind_method({ "get_stretch_mode" }, &TextureButton::get_stretch_mode);

	BIND_GROUP("Textures", "texture_");
	const auto bind_texture = [](const char *p_name, const char *p_setter, const char *p_getter, const char *p_type = "Texture") {
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, p_name, PROPERTY_HINT_RESOURCE_TYPE, p_type), p_setter, p_getter);
	};
	bind_texture("texture_normal", "set_normal_texture", "get_normal_texture");
	bind_texture("texture_pressed", "set_pressed_texture", "get_pressed_texture");
	bind_texture("texture_hover", "set_hover_texture", "get_hover_texture");
	bind_texture("texture_disabled", "set_disabled_texture", "get_disabled_texture");
	bind_texture("texture_focused", "set_focused_texture", "get_focused_texture");
	bind_texture("texture_click_mask", "set_click_mask", "get_click_mask", "BitMap");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "expand", PROPERTY_HINT_RESOURCE_TYPE, "bool"), "set_expand", "get_expand");
	// The names must stand in the order of the enum, since the property holds its number.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "stretch_mode", PROPERTY_HINT_ENUM,
						  "Scale,Tile,Keep,Keep Centered,Keep Aspect,Keep Aspect Centered,Keep Aspect Covered"),
			"set_stretch_mode", "get_stretch_mode");

	BIND_ENUM_CONSTANT(STRETCH_SCALE);
	BIND_ENUM_CONSTANT(STRETCH_TILE);
	BIND_ENUM_CONSTANT(STRETCH_KEEP);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_CENTERED);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT_CENTERED);
	BIND_ENUM_CONSTANT(STRETCH_KEEP_ASPECT_COVERED);
}
