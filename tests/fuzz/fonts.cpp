// Font files: outlines, and tables as text.
#include "scene/fonts/bitmap_font.h"
#include "scene/fonts/dynamic_font.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/fuzz/input_file.h"

void make_seeds() {
	add_seed(FileAccess::get_file_as_array("/usr/share/fonts/truetype/noto/NotoSansHebrew-Regular.ttf"));
	add_seed("info face=\"A font\"\ncommon lineHeight=20 base=16\nchar id=65 x=1 y=2 width=3 height=4 xoffset=-1 yoffset=5 page=0\n"
			 "kerning first=65 second=65 amount=-1\n");
}

void read_input(const uint8_t *p_data, int p_size) {
	// The comma expression runs make_current once, and before `server` is built, since local
	// statics are set up in the order they are declared.
	static const bool is_headless = (RasterizerHeadless::make_current(), true);
	static VisualServerRaster server;
	expect(is_headless);
	InputFile::set(p_data, p_size);
	const RID item = server.canvas_item_create();
	{
		const Ref<BitmapFont> table(memnew(BitmapFont));
		// Any input has to be accepted here, a font or not, so this parser may skip what it can't
		// use but not fail.
		expect(table->create_from_fnt("res://input") == OK);
		table->draw(item, Point2(), "AA b");
		table->set("chars", table->get("chars"));
		table->set("kernings", table->get("kernings"));

		const Ref<DynamicFontData> data = ResourceFormatLoaderDynamicFont().load("res://input.ttf");
		const Ref<DynamicFont> font(memnew(DynamicFont));
		font->set_outline_size(1);
		font->set_font_data(data);
		font->draw(item, Point2(), u"Ag .\u05d0\u05d1");
		expect(font->get_available_chars().length() <= 0x10000);
	}
	// Comes after the block, so both fonts have already let go of their data, and `item` outlives
	// everything drawn on it.
	DynamicFont::hvk_clear_shared_font_data();
	server.free(item);
}
