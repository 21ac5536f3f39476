/*
 * Gives textures of known size to the picture controls and compares the rectangles, nine patches
 * and polygons they draw with values worked out by hand. A test sets up a control on a GUIStage,
 * changes its mode or size, and fetches the result through get_drawn(), whose template argument
 * picks the kind of drawing. Most checks are tables of cases run on one control, so settings made
 * before a table hold for all its rows.
 */
#include "scene/gui/controls/nine_patch_rect.h"
#include "scene/gui/controls/panel.h"
#include "scene/gui/controls/separator.h"
#include "scene/gui/controls/texture_progress.h"
#include "scene/gui/controls/texture_rect.h"
#include "tests/reports.h"
#include "tests/scene/gui/drawn_control.h"

TEST(TextureRect, PlacesItsPicture) {
	GUIStage stage;
	TextureRect *rect = stage.add<TextureRect>();
	const Ref<Texture> wide = make_picture(64, 32);
	const Ref<Texture> square = make_picture(64, 64);
	rect->set_texture(wide);
	EXPECT_EQ(rect->get_minimum_size(), Size2(64, 32));
	rect->set_expand(true);
	// An expanding control gives up the minimum of its picture, which lets the cases below make it
	// smaller than 64.
	EXPECT_EQ(rect->get_minimum_size(), Size2());
	const struct {
		Ref<Texture> texture;
		int mode;
		Size2 size;
		Rect2 drawn;
		Rect2 source;
	} cases[] = {
		{ wide, TextureRect::STRETCH_SCALE_ON_EXPAND, Size2(100, 100), Rect2(0, 0, 100, 100), Rect2() },
		{ wide, TextureRect::STRETCH_KEEP_CENTERED, Size2(10, 100), Rect2(-27, 34, 64, 32), Rect2() },
		{ wide, TextureRect::STRETCH_KEEP_ASPECT, Size2(100, 100), Rect2(0, 0, 100, 50), Rect2() },
		{ wide, TextureRect::STRETCH_KEEP_ASPECT_CENTERED, Size2(100, 100), Rect2(0, 25, 100, 50), Rect2() },
		{ make_picture(3, 3), TextureRect::STRETCH_KEEP_ASPECT, Size2(10.7, 10.7), Rect2(0, 0, 10, 10), Rect2() },
		{ square, TextureRect::STRETCH_KEEP_ASPECT_COVERED, Size2(100, 50), Rect2(0, 0, 100, 50), Rect2(0, 16, 64, 32) },
	};
	// Centred, 64 in a width of 10 begins at (10 - 64) / 2 = -27. Keeping the aspect scales 64x32
	// by 100 / 64 to 100x50. A size of 10.7 is rounded down to whole pixels. To cover 100x50, the
	// square is scaled by the same 100 / 64, so only 50 / 1.5625 = 32 of its rows are used, from
	// row 16 on.
	for (const auto &[texture, mode, size, drawn, source] : cases) {
		rect->set_texture(texture);
		rect->set_stretch_mode(TextureRect::StretchMode(mode));
		rect->set_size(size);
		const std::vector<DrawnRect> rects = get_drawn<DrawnRect>(rect);
		ASSERT_EQ(rects.size(), 1u) << mode;
		EXPECT_EQ(rects[0].rect, drawn) << mode;
		// An empty source in the table means that the row doesn't check it.
		if (!source.has_no_area()) {
			EXPECT_EQ(rects[0].source, source) << mode;
		}
	}
	// With a width of 0 there is no aspect to keep, so nothing may be drawn.
	rect->set_texture(make_picture(0, 5));
	EXPECT_TRUE(get_drawn<DrawnRect>(rect).empty());
	// Textures that grow take the control with them.
	const Ref<ImageTexture> growing = make_picture(5, 5);
	rect->set_expand(false);
	rect->set_texture(growing);
	// Lets the control settle with the small picture, so that the growth below can only come from
	// the "changed" signal.
	MessageQueue::get_singleton()->flush();
	growing->create(200, 200, Image::FORMAT_RGBA8);
	growing->emit_signal("changed");
	MessageQueue::get_singleton()->flush();
	EXPECT_EQ(rect->get_size(), Size2(200, 200));
}

TEST(NinePatchRect, KeepsItsMargins) {
	GUIStage stage;
	NinePatchRect *rect = stage.add<NinePatchRect>();
	rect->set_texture(make_picture(30, 30));
	const int margins[] = { 8, 4, 9, 5 };
	for (int i = 0; i < 4; ++i) {
		rect->set_patch_margin(Margin(i), margins[i]);
	}
	// Left and right make 8 + 9, top and bottom 4 + 5. Four different margins would reveal a
	// mix-up.
	EXPECT_EQ(rect->get_minimum_size(), Size2(17, 9));
	rect->set_size(Size2(100, 50));
	rect->set_draw_center(false);
	const std::vector<DrawnNinePatch> patches = get_drawn<DrawnNinePatch>(rect);
	ASSERT_EQ(patches.size(), 1u);
	EXPECT_EQ(patches[0].rect, Rect2(0, 0, 100, 50));
	EXPECT_EQ(patches[0].margin[MARGIN_RIGHT], 9);
	EXPECT_FALSE(patches[0].draw_center);
	const Silence silence;
	Reports reports;
	rect->set_patch_margin(Margin(-1), 10);
	// The valid sides are 0 to 3. Both calls are reported, and reading gives 0.
	EXPECT_EQ(rect->get_patch_margin(Margin(4)), 0);
	EXPECT_TRUE(reports.has("set_patch_margin") && reports.has("get_patch_margin"));
}

TEST(TextureProgress, FillsByItsMode) {
	GUIStage stage;
	TextureProgress *bar = stage.add<TextureProgress>();
	EXPECT_EQ(bar->get_minimum_size(), Size2(1, 1));
	bar->set_progress_texture(make_picture(200, 20));
	// A quarter of the picture: 50 of its 200 pixels across, or 5 of its 20 upwards. The bilinear
	// mode spreads the 50 evenly around the centre at 100, from 75 to 125.
	bar->set_value(25);
	const struct {
		int mode;
		Rect2 filled;
	} cases[] = {
		{ TextureProgress::FILL_LEFT_TO_RIGHT, Rect2(0, 0, 50, 20) },
		{ TextureProgress::FILL_RIGHT_TO_LEFT, Rect2(150, 0, 50, 20) },
		{ TextureProgress::FILL_BOTTOM_TO_TOP, Rect2(0, 15, 200, 5) },
		{ TextureProgress::FILL_BILINEAR_LEFT_AND_RIGHT, Rect2(75, 0, 50, 20) },
	};
	for (const auto &[mode, filled] : cases) {
		bar->set_fill_mode(mode);
		EXPECT_EQ(get_drawn<DrawnRect>(bar)[0].rect, filled) << mode;
	}

	// The centre, and then along the edges.
	const struct {
		int mode;
		double value;
		std::vector<Vector2> points;
	} sweeps[] = {
		{ TextureProgress::FILL_CLOCKWISE, 50, { { 100, 10 }, { 100, 0 }, { 200, 0 }, { 200, 20 }, { 100, 20 } } },
		{ TextureProgress::FILL_COUNTER_CLOCKWISE, 25, { { 100, 10 }, { 0, 10 }, { 0, 0 }, { 100, 0 } } },
		{ TextureProgress::FILL_CLOCKWISE_AND_COUNTER_CLOCKWISE, 50, { { 100, 10 }, { 0, 10 }, { 0, 0 }, { 200, 0 }, { 200, 10 } } },
	};
	// Half a turn clockwise starts at the top centre (100, 0) and passes both right corners to
	// (100, 20). Counter-clockwise fills have their points in clockwise order as well: a quarter
	// runs from (0, 10) over the corner to the top. The mode for both directions gives a quarter
	// to each side.
	for (const auto &[mode, value, points] : sweeps) {
		bar->set_fill_mode(mode);
		bar->set_value(value);
		const Vector<Vector2> drawn = get_drawn<DrawnPolygon>(bar)[0].points;
		ASSERT_EQ(drawn.size(), int(points.size())) << mode;
		for (int i = 0; i < drawn.size(); ++i) {
			EXPECT_LT(drawn[i].distance_to(points[i]), 1e-3) << mode << " " << i;
		}
	}

	const struct { float given, kept; } angles[] = { { 725, 5 }, { -30, 330 }, { 360, 360 }, { 3.6e10f, 0 } };
	for (const auto &[given, kept] : angles) {
		bar->set_radial_initial_angle(given);
		// The tolerance is 0 for the ordinary angles. At 3.6e10 a float moves in steps of
		// thousands, so there the result only has to lie within one turn of 0.
		EXPECT_NEAR(bar->get_radial_initial_angle(), kept, 360 * (given > 1e9)) << given;
	}
	const Silence silence;
	Reports reports;
	bar->set_radial_initial_angle(1);
	// Infinity has no remainder, so the call is refused and the former angle of 1 stays.
	bar->set_radial_initial_angle(INFINITY);
	EXPECT_EQ(bar->get_radial_initial_angle(), 1);
	bar->set_fill_mode(9);
	EXPECT_TRUE(reports.has("p_fill"));
}

TEST(TextureProgress, StretchesWithoutItsCaps) {
	GUIStage stage;
	TextureProgress *bar = stage.add<TextureProgress>();
	bar->set_progress_texture(make_picture(30, 30));
	bar->set_nine_patch_stretch(true);
	bar->set_stretch_margin(MARGIN_LEFT, 10);
	bar->set_stretch_margin(MARGIN_RIGHT, 10);
	bar->set_size(Size2(100, 30));
	bar->set_value(50);
	const struct {
		int mode;
		Rect2 rect, source;
		float left, right;
	} cases[] = {
		{ TextureProgress::FILL_LEFT_TO_RIGHT, Rect2(0, 0, 50, 30), Rect2(0, 0, 15, 30), 10, 0 },
		{ TextureProgress::FILL_RIGHT_TO_LEFT, Rect2(50, 0, 50, 30), Rect2(15, 0, 15, 30), 0, 10 },
	};
	// The caps keep their 10 pixels, and the middle 10 of the picture stretch to 80. A fill of 50
	// covers one cap and 40 of those 80, which is half the middle: 10 + 5 = 15 pixels of the
	// source. The cut end has no cap, so its margin is 0.
	for (const auto &[mode, rect, source, left, right] : cases) {
		bar->set_fill_mode(mode);
		const DrawnNinePatch drawn = get_drawn<DrawnNinePatch>(bar)[0];
		EXPECT_EQ(drawn.rect, rect) << mode;
		EXPECT_EQ(drawn.source, source) << mode;
		EXPECT_EQ(drawn.margin[MARGIN_LEFT], left) << mode;
		EXPECT_EQ(drawn.margin[MARGIN_RIGHT], right) << mode;
	}
}

TEST(Separator, LiesAcrossItsContainer) {
	GUIStage stage;
	HSeparator *line = stage.add<HSeparator>();
	line->add_constant_override("separation", 7);
	// The constant sets the thickness: the height of a horizontal line, the width of an upright
	// one.
	EXPECT_EQ(line->get_minimum_size(), Size2(3, 7));
	VSeparator *upright = stage.add<VSeparator>();
	upright->add_constant_override("separation", 7);
	EXPECT_EQ(upright->get_minimum_size(), Size2(7, 3));
}
