/*
 * Builds the default theme from tables of boxes, icons, fonts, colours and constants.
 * build_default_theme() just stores the scale choice and the font in two statics and registers
 * make_default_theme(), which reads them when it runs. ThemeBuilder then draws the pictures and
 * enters the items, and the filled theme is set as the default, along with a fallback icon, style
 * and font. release_default_theme() empties these slots again.
 */
#include "scene/gui/default_theme/default_theme.h"

#include "scene/gui/default_theme/theme_fonts.h"
#include "scene/gui/default_theme/theme_items.h"
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/styles/style_box_texture.h"
#include "scene/gui/theme.h"

using namespace default_theme;

// What the theme is to be made with.
static bool is_hidpi = false;
static Ref<Font> custom_font;

class ThemeBuilder {
	const Ref<Theme> theme;
	const float theme_scale;
	// Boxes share them, icons don't.
	HashMap<const ThemeImage *, Ref<ImageTexture>> box_textures;

public:
	ThemeBuilder(const Ref<Theme> &p_theme, float p_scale) : theme(p_theme), theme_scale(p_scale) {}

	Ref<ImageTexture> theme_icon(const ThemeImage &p_image) const {
		const Ref<ImageTexture> texture(memnew(ImageTexture));
		texture->create_from_image(draw_theme_image(p_image, theme_scale), Texture::FLAG_FILTER);
		return texture;
	}

	Ref<StyleBox> theme_texture_box(const Box &p_box) {
		// The key is the picture's address, so equal pictures under two names get a texture each.
		// A missing entry is created empty here and filled through the reference, which stays
		// valid because theme_icon() leaves the map alone.
		Ref<ImageTexture> &texture = box_textures[p_box.image];
		if (texture.is_null()) {
			texture = theme_icon(*p_box.image);
		}
		const Ref<StyleBoxTexture> box(memnew(StyleBoxTexture));
		box->set_texture(texture);
		const auto &[left, top, right, bottom] = p_box.margins;
		// The cuts lie in the scaled picture and must grow with it: 6 becomes 12 at twice the
		// size.
		box->set_margin_size(MARGIN_LEFT, left * theme_scale);
		box->set_margin_size(MARGIN_TOP, top * theme_scale);
		box->set_margin_size(MARGIN_RIGHT, right * theme_scale);
		box->set_margin_size(MARGIN_BOTTOM, bottom * theme_scale);
		const Sides &expand = p_box.expand;
		box->set_expand_margin_individual(
				expand.left * theme_scale, expand.top * theme_scale, expand.right * theme_scale, expand.bottom * theme_scale);
		return box;
	}

	Ref<StyleBox> theme_box(const Box &p_box) {
		// Takes what the theme holds under another name, so that item must come earlier in BOXES.
		// Content margins given here are ignored.
		if (p_box.same_type) {
			return theme->get_stylebox(p_box.same_name, p_box.same_type);
		}
		Ref<StyleBox> box;
		// A picture wins over a background colour. With neither, the box is empty but still gets
		// its content margins.
		if (p_box.image) {
			box = theme_texture_box(p_box);
		} else if (p_box.background.a > 0) {
			const Ref<StyleBoxFlat> flat(memnew(StyleBoxFlat));
			flat->set_bg_color(p_box.background);
			if (p_box.border_width > 0) {
				flat->set_border_color(p_box.border);
				flat->set_border_width_all(p_box.border_width);
			}
			flat->set_corner_radius_all(p_box.corner_radius);
			box = flat;
		} else {
			box = Ref<StyleBox>(memnew(StyleBoxEmpty));
		}
		box->set_default_margin(MARGIN_LEFT, p_box.content.left * theme_scale);
		box->set_default_margin(MARGIN_TOP, p_box.content.top * theme_scale);
		box->set_default_margin(MARGIN_RIGHT, p_box.content.right * theme_scale);
		box->set_default_margin(MARGIN_BOTTOM, p_box.content.bottom * theme_scale);
		return box;
	}

	void fill(const Ref<Font> &p_large_font) {
		for (const BoxItem &item : BOXES) {
			theme->set_stylebox(item.name, item.type, theme_box(item.box));
		}
		const Ref<ImageTexture> no_picture(memnew(ImageTexture));
		for (const IconItem &item : ICONS) {
			Ref<ImageTexture> icon = item.image ? theme_icon(*item.image) : no_picture;
			// Flipping both ways is a half turn: an arrow to the right becomes one to the left.
			if (item.is_turned) {
				const Ref<Image> image = icon->get_data();
				image->flip_y();
				image->flip_x();
				icon.instance();
				icon->create_from_image(image);
			}
			theme->set_icon(item.name, item.type, icon);
		}
		for (const FontItem &item : FONTS) {
			theme->set_font(item.name, item.type, item.is_large ? p_large_font : Ref<Font>());
		}
		for (const ColorItem &item : COLORS) {
			theme->set_color(item.name, item.type, item.color);
		}
		for (const ConstantItem &item : CONSTANTS) {
			// Fixed values stay as they are; others are scaled, 4 becoming 8 at twice the size.
			theme->set_constant(item.name, item.type, item.is_fixed ? item.value : int(item.value * theme_scale));
		}
	}
};

static void make_default_theme() {
	const Ref<Theme> theme(memnew(Theme));
	Ref<Font> font = custom_font;
	if (font.is_null()) {
		font = is_hidpi ? Ref<Font>(theme_bitmap_font()) : Ref<Font>(theme_dynamic_font(13));
	}
	ThemeBuilder builder(theme, is_hidpi ? 2 : 1);
	builder.fill(font);
	Theme::set_default(theme);
	Theme::set_fallback_icon(builder.theme_icon(img_blank_icon));
	Theme::set_fallback_style(builder.theme_box(textured(img_blank_icon, all(2))));
	Theme::set_fallback_font(font);
}

void build_default_theme(bool p_hidpi, const Ref<Font> &p_font) {
	is_hidpi = p_hidpi;
	custom_font = p_font;
	Theme::set_default_maker(make_default_theme);
}

void release_default_theme() {
	// The maker goes first, so that a later request can't build the theme again. The static font
	// would otherwise be held until the program ends.
	Theme::set_default_maker(nullptr);
	custom_font = Ref<Font>();
	Theme::set_project_default(Ref<Theme>());
	Theme::set_default(Ref<Theme>());
	Theme::set_fallback_icon(Ref<Texture>());
	Theme::set_fallback_style(Ref<StyleBox>());
	Theme::set_fallback_font(Ref<Font>());
}
