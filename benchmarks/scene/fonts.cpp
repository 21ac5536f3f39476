/*
 * Times what text costs in the default theme's font, and what the theme itself costs. Measuring
 * and drawing 10,000 characters are set against adding up widths from a table, and drawing also
 * against recording as many rectangles. Building the theme is set against making empty textures.
 * Drawing ends with the commands in the canvas item, as no frame is drawn here.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/gui/default_theme/default_theme.h"
#include "scene/gui/default_theme/theme_fonts.h"
#include "scene/gui/default_theme/theme_items.h"
#include "scene/gui/theme.h"

#include <vector>

namespace {

// A page of text against the advances of its characters in one array.
void measure_text(VisualServer &server) {
	const RID item = server.canvas_item_create();
	{
		const Ref<DynamicFont> font = default_theme::theme_dynamic_font(16);
		String text;
		for (int i = 0; i < 10000; ++i) {
			// Makes words of six letters with a space between them: i = 0, 1, 2 give a, f, k, and
			// i = 6 gives the first space.
			text += CharType(i % 7 == 6 ? ' ' : 'a' + i * 5 % 26);
		}
		// Has an entry for each 16-bit value, so that a character can be the index; only printable
		// ASCII is filled, which covers the text.
		std::vector<float> advances(0x10000);
		for (int c = ' '; c < 127; ++c) {
			advances[c] = font->get_char_size(CharType(c)).x;
		}
		const auto add_advances = [&] {
			float width = 0;
			for (int i = 0; i < text.length(); ++i) {
				width += advances[text[i]];
			}
			keep(width);
		};
		compare(
				"measure 10000 characters", 20, [&] { keep(font->get_string_size(text)); }, add_advances);
		const auto draw = [&] {
			// Otherwise the item would gather the commands of earlier runs.
			server.canvas_item_clear(item);
			font->draw(item, Point2(), text);
		};
		compare("draw 10000 characters", 0, draw, add_advances);
		const auto add_rects = [&] {
			server.canvas_item_clear(item);
			for (int i = 0; i < text.length(); ++i) {
				server.canvas_item_add_texture_rect_region(item, Rect2(0, 0, 8, 8), item, Rect2(0, 0, 8, 8), Color(1, 1, 1));
			}
		};
		compare("draw 10000 characters, against rectangles", 2, draw, add_rects);
	}
	server.free(item);
}

// Whoever shows a control pays for it once, others never.
void measure_theme() {
	const auto make_theme = [] {
		// Pairs with the release below, so that each run builds the theme anew.
		build_default_theme(false, Ref<Font>());
		keep(Theme::get_default());
		release_default_theme();
	};
	const auto make_textures = [] {
		for (const auto &icon : default_theme::ICONS) {
			const Ref<ImageTexture> texture(memnew(ImageTexture));
			const default_theme::ThemeImage &picture = icon.image ? *icon.image : default_theme::img_blank_icon;
			texture->create_from_image(Ref<Image>(memnew(Image(picture.width, picture.height, false, Image::FORMAT_RGBA8))));
		}
	};
	compare("make the default theme, against empty icons", 0, make_theme, make_textures);
}

} // namespace

BENCHMARK(fonts) {
	in_headless_scene([](SceneTree *) {
		measure_text(*VisualServer::get_singleton());
		measure_theme();
	});
}
