/*
 * Checks the room that style boxes ask for and the shapes that they draw. Each drawing test draws
 * into a canvas item and takes the commands back out, so it compares real points, colours and
 * rectangles. Most expected numbers follow from margins, borders and scales by simple sums. The
 * flat box is also drawn with extreme settings, where nothing but getting through counts.
 */
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/styles/style_box_line.h"
#include "scene/gui/styles/style_box_texture.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_types.h"
#include "tests/scene/signal_counter.h"

using Item = RasterizerCanvas::Item;

TEST(StyleBox, LeavesRoomForItsContent) {
	const Ref<StyleBoxFlat> box(memnew(StyleBoxFlat));
	box->set_border_width_all(10);
	EXPECT_EQ(box->get_minimum_size(), Size2(20, 20));
	// A margin of 0 replaces the border's 10, while a negative one counts as not set and leaves
	// it: the offset is (0, 10).
	box->set("content_margin_left", 0);
	box->set("content_margin_top", -0.5);
	EXPECT_EQ(box->get_offset(), Point2(0, 10));
	// The scale is limited to 5.
	box->set_scale(10);
	EXPECT_EQ(box->get_scale(), 5);
	// The shadow reaches 5 beyond each side and lies 10 to the right, from (5, -5) to (115, 55).
	// Together with the box itself that makes 115 x 60 from (0, -5).
	box->set_shadow_size(5);
	box->set_shadow_offset(Vector2(10, 0));
	EXPECT_EQ(box->get_draw_area(Rect2(0, 0, 100, 50)), Rect2(0, -5, 115, 60));
}

// Starts from the first chosen point, since an empty rectangle would pull the origin in. There
// must be a point at p_begin; a step of 2 picks one edge of a mesh that alternates between two.
static Rect2 get_bounds(const Vector<Vector2> &p_points, int p_begin, int p_step) {
	Rect2 bounds(p_points[p_begin], Size2());
	for (int i = p_begin; i < p_points.size(); i += p_step) {
		bounds.expand_to(p_points[i]);
	}
	return bounds;
}

TEST(StyleBoxFlat, DrawsOneMesh) {
	DrawnItem item;
	const Ref<StyleBoxFlat> box(memnew(StyleBoxFlat));
	const Rect2 rect(10, 20, 100, 60);
	const auto draw = [&](const Rect2 &p_rect) {
		box->draw(item.rid, p_rect);
		return item.take<Item::CommandPolygon>();
	};

	const Item::CommandPolygon plain = draw(rect).at(0);
	EXPECT_EQ(plain.points.size(), 16);
	EXPECT_EQ(get_bounds(plain.points, 0, 1), rect);
	EXPECT_EQ(get_bounds(plain.uvs, 0, 1), Rect2(0, 0, 1, 1));
	EXPECT_EQ(plain.colors[0], Color(0.6f, 0.6f, 0.6f));
	// A box without width draws nothing, and neither does one with no centre and no border.
	EXPECT_TRUE(draw(Rect2(0, 0, 0, 10)).empty());
	box->set_draw_center(false);
	EXPECT_TRUE(draw(rect).empty());

	// Borders that don't fit share the room. Every other point is one of the inner edge.
	box->set_border_width(MARGIN_LEFT, 30);
	box->set_border_width(MARGIN_RIGHT, 90);
	EXPECT_EQ(get_bounds(draw(rect).at(0).points, 0, 2), Rect2(35, 20, 0, 60));

	// Rounded: the border, the centre, and the fades at the centre, the inner and the outer edge.
	box->set_border_width_all(4);
	box->set_draw_center(true);
	box->set_corner_radius_all(8);
	const Item::CommandPolygon mesh = draw(rect).at(0);
	// Four corners on two edges make eight arcs, and 8 steps give each 9 points, 72 in all. Square
	// corners do with 2 points an arc, hence the 16 above.
	constexpr int RING = 8 * (8 + 1);
	ASSERT_EQ(mesh.points.size(), 5 * RING);
	const Color center = box->get_bg_color(), border = box->get_border_color();
	// Two colours for each ring, one for each of the edges that alternate in it. Index 9, for
	// example, is ring 4, point 1, so point 4 * 72 + 1 = 289. The fades end in the same colour
	// with no alpha, so they don't darken on the way.
	const Color expected[] = { border, border, center, center, center, Color(center.r, center.g, center.b, 0), center, border, border,
		Color(border.r, border.g, border.b, 0) };
	for (int i = 0; i < 10; ++i) {
		EXPECT_EQ(mesh.colors[i / 2 * RING + i % 2], expected[i]) << i;
	}
	// The outer fade has to stay within the rectangle as well.
	EXPECT_EQ(get_bounds(mesh.points, 0, 1), rect);

	// What files may say.
	box->set_border_width_all(INT32_MAX);
	box->set_corner_radius_all(INT32_MAX);
	box->set_corner_radius(CORNER_TOP_LEFT, INT32_MIN);
	box->set_border_width(MARGIN_TOP, INT32_MIN);
	box->set_shadow_size(INT32_MAX);
	for (const float length : { 100.0f, 1e30f, float(NAN) }) {
		draw(Rect2(0, 0, length, 50));
	}
}

TEST(StyleBoxTexture, DrawsNinePatches) {
	DrawnItem item;
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(64, 32, Image::FORMAT_RGBA8);
	const Ref<StyleBoxTexture> box(memnew(StyleBoxTexture));
	SignalCounter *changes = memnew(SignalCounter);
	// Both signals go to one count. The first set_texture() gives two; the same texture again and
	// the region it already set give none.
	box->connect("changed", changes, "count");
	box->connect("texture_changed", changes, "count");
	box->set_texture(texture);
	box->set_texture(texture);
	box->set_region_rect(Rect2(0, 0, 64, 32));
	EXPECT_EQ(changes->take(), 2);
	memdelete(changes);

	for (int side = 0; side < 4; ++side) {
		box->set_margin_size(Margin(side), 8);
	}
	// The centre is what the margins leave: 64 - 16 by 32 - 16.
	EXPECT_EQ(box->get_center_size(), Size2(48, 16));
	// Left, top, right and bottom grow the drawn rectangle only: it starts at (10 - 2, 10 - 3) and
	// measures 100 + 6 by 50 + 8. The source and the patch margins stay.
	box->set_expand_margin_individual(2, 3, 4, 5);
	box->draw(item.rid, Rect2(10, 10, 100, 50));
	const Item::CommandNinePatch patch = item.take<Item::CommandNinePatch>().at(0);
	EXPECT_EQ(patch.rect, Rect2(8, 7, 106, 58));
	EXPECT_EQ(patch.source, Rect2(0, 0, 64, 32));
	EXPECT_EQ(patch.margin[MARGIN_BOTTOM], 8);

	Reports reports;
	const Silence silence;
	// Going through call() lets a number outside the enum reach the setter, which has to report it
	// and keep the old mode.
	box->call("set_h_axis_stretch_mode", 3);
	EXPECT_TRUE(reports.has("(int)p_mode"));
	EXPECT_EQ(box->get_h_axis_stretch_mode(), StyleBoxTexture::AXIS_STRETCH_MODE_STRETCH);
}

TEST(StyleBoxLine, LiesAlongAnEdge) {
	DrawnItem item;
	const Ref<StyleBoxLine> box(memnew(StyleBoxLine));
	const auto draw = [&](const Rect2 &p_rect) {
		box->draw(item.rid, p_rect);
		return item.take<Item::CommandRect>().at(0).rect;
	};
	// Position and size each lose their fraction, then the line grows by 1 at both ends: 10 - 1 =
	// 9 and 100 + 2 = 102.
	EXPECT_EQ(draw(Rect2(10.7f, 20.2f, 100.9f, 30)), Rect2(9, 20, 102, 1));
	box->set_vertical(true);
	EXPECT_EQ(draw(Rect2(10.7f, 20.2f, 100.9f, 30)), Rect2(10, 19, 1, 32));
	box->set_vertical(false);
	box->set_thickness(3);
	box->set_scale(1.5f);
	// The scale applies to the grown length, 102 * 1.5 = 153, and to the thickness, where 4.5
	// becomes 5. The start stays at -1, and the minimum size keeps the unscaled 3.
	EXPECT_EQ(draw(Rect2(0, 0, 100, 10)), Rect2(-1, 0, 153, 5));
	EXPECT_EQ(box->get_minimum_size(), Size2(0, 3));
}
