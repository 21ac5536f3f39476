// How 2D content reaches the window: canvases above one another, and a root that is stretched over it.
#include "scene/2d/node_2d.h"
#include "scene/tree/canvas_layer.h"
#include "scene/worlds/world_2d.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// Stands in for the visual server and records the last bars it was told to draw as "left top right
// bottom", so a test can also see that no call came.
struct Screen : VisualServerRaster {
	std::string bars;

	void black_bars_set_margins(int p_left, int p_top, int p_right, int p_bottom) override {
		bars = std::to_string(p_left) + " " + std::to_string(p_top) + " " + std::to_string(p_right) + " " + std::to_string(p_bottom);
	}
};

// The order of the members matters: the rasterizer is made current first, then the server is
// built, then the stage that uses it. They are destroyed the other way round.
struct Canvases : testing::Test {
	const bool is_headless = (RasterizerHeadless::make_current(), true);
	Screen screen;
	SceneStage stage;
	Viewport *root = stage.tree->get_root();

	// Asks the server rather than the nodes, so the result is what gets drawn, from the lowest
	// canvas to the highest.
	Vector<RID> get_order(const Viewport *p_viewport) const {
		return screen.get_viewports().get_canvases_in_order(p_viewport->get_viewport_rid());
	}
};

}

TEST_F(Canvases, LieAboveOneAnother) {
	CanvasLayer *first = stage.add<CanvasLayer>();
	CanvasLayer *second = stage.add<CanvasLayer>();
	CanvasLayer *below = memnew(CanvasLayer);
	// A negative layer goes below the world's own canvas. The other two keep the same default
	// layer above it, and among equals the order in the tree decides.
	below->set_layer(-1);
	root->add_child(below);
	const RID world = root->get_world_2d()->get_canvas();
	EXPECT_EQ(get_order(root), Vector<RID>({ below->get_canvas(), world, first->get_canvas(), second->get_canvas() }));
	root->move_child(second, 0);
	EXPECT_EQ(get_order(root), Vector<RID>({ below->get_canvas(), world, second->get_canvas(), first->get_canvas() }));

	// A viewport may go while it shows a layer from elsewhere.
	Viewport *other = stage.add<Viewport>();
	// The layer leaves the root's list, which drops from four canvases to three, and lies above
	// the world of the other viewport.
	first->set_custom_viewport(other);
	EXPECT_EQ(get_order(root).size(), 3);
	EXPECT_EQ(get_order(other), Vector<RID>({ other->get_world_2d()->get_canvas(), first->get_canvas() }));
	memdelete(other);
	// The layer must forget the deleted viewport. Until it enters a tree again it belongs to none,
	// and its visible size falls back to (1, 1).
	EXPECT_EQ(first->get_custom_viewport(), nullptr);
	EXPECT_EQ(first->get_viewport_visible_size(), Vector2(1, 1));
	Reports reports;
	// Changing the layer and leaving the tree must not reach for the viewport that is gone, which
	// would be reported. Entering again puts the layer back on the root.
	first->set_layer(5);
	root->remove_child(first);
	root->add_child(first);
	EXPECT_EQ(get_order(root).size(), 4);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(Canvases, MoveTheirItems) {
	CanvasLayer *layer = stage.add<CanvasLayer>();
	// The plain Node in between interrupts the chain of 2D parents, so the canvas has to be found
	// by going further up to the layer.
	Node2D *parent = stage.add<Node2D>(stage.add<Node>(layer));
	Node2D *item = stage.add<Node2D>(parent);
	item->set_position(Vector2(1, 0));
	root->set_canvas_transform(Transform2D(0, Vector2(100, 0)));
	layer->set_rotation_degrees(90);
	layer->set_offset(Vector2(10, 0));
	EXPECT_FLOAT_EQ(layer->get_rotation(), Math_PI / 2);
	// The item at (1, 0) turns by 90 degrees to (0, 1) and is then moved by the offset to (10, 1).
	// The root's shift of 100 has no part in it, because the layer doesn't follow the viewport
	// yet.
	EXPECT_TRUE(item->get_global_transform_with_canvas().get_origin().is_equal_approx(Vector2(10, 1)));
	EXPECT_EQ(item->get_canvas(), layer->get_canvas());

	const Transform2D skewed(Vector2(2, 0), Vector2(3, -4), Vector2(5, 6));
	layer->set_transform(skewed);
	EXPECT_EQ(layer->get_transform(), skewed);
	// The second axis (3, -4) has a length of 5, and the negative determinant, 2 * -4 = -8, puts a
	// minus sign on it.
	EXPECT_EQ(layer->get_scale(), Vector2(2, -5));
	// Setting one part rebuilds the matrix from rotation, scale and offset, which can't express
	// the skew, so the 3 is lost.
	layer->set_offset(Vector2());
	EXPECT_TRUE(layer->get_transform().is_equal_approx(Transform2D(2, 0, 0, -5, 0, 0)));

	// With the camera, at half its pace, around the middle of the picture.
	root->set_size(Vector2(400, 300));
	layer->set_transform(Transform2D(0, Vector2(10, 0)));
	// The scale has no effect before following is switched on, hence 10 + 1 = 11.
	layer->set_follow_viewport_scale(0.5);
	EXPECT_EQ(item->get_global_transform_with_canvas().get_origin(), Vector2(11, 0));
	layer->set_follow_viewport(true);
	// Following adds the root's shift: 100 + 10 + 1 = 111. Halving the distance to the middle
	// (200, 150) gives 200 + (111 - 200) / 2 = 155.5 and 150 - 150 / 2 = 75.
	EXPECT_EQ(item->get_global_transform_with_canvas().get_origin(), Vector2(155.5, 75));
}

TEST_F(Canvases, FollowTheWindow) {
	const auto DISABLED = SceneTree::STRETCH_MODE_DISABLED;
	const auto CANVAS = SceneTree::STRETCH_MODE_2D;
	const auto VIEWPORT = SceneTree::STRETCH_MODE_VIEWPORT;
	const Vector2 WIDE(1000, 500);
	// "size" is the root's size in pixels, "seen" the area it shows in canvas units and
	// "on_screen" where that lands in the window. In the first case a height of 500 allows a width
	// of 1000, so the spare 200 become bars of 100. An odd spare of 201 rounds up to 101 on both
	// sides. Fractions of the base are dropped, a base with a zero side turns stretching off, and
	// shrink divides what is seen: 800 / 2 = 400.
	const struct {
		Vector2 window;
		SceneTree::StretchMode mode;
		SceneTree::StretchAspect aspect;
		Vector2 base;
		float shrink;
		Vector2 size;
		Vector2 seen;
		Rect2 on_screen;
		const char *bars;
	} CASES[] = {
		{ { 1200, 500 }, CANVAS, SceneTree::STRETCH_ASPECT_KEEP, WIDE, 1, WIDE, WIDE, { 100, 0, 1000, 500 }, "100 0 100 0" },
		{ { 1201, 500 }, CANVAS, SceneTree::STRETCH_ASPECT_KEEP_WIDTH, WIDE, 1, WIDE, WIDE, { 101, 0, 1000, 500 }, "101 0 101 0" },
		{ { 1201, 500 }, DISABLED, SceneTree::STRETCH_ASPECT_KEEP, WIDE, 1, { 1201, 500 }, { 1201, 500 }, { 0, 0, 1201, 500 }, "0 0 0 0" },
		{ { 1200, 500 }, CANVAS, SceneTree::STRETCH_ASPECT_EXPAND, WIDE, 1, { 1200, 500 }, { 1200, 500 }, { 0, 0, 1200, 500 }, "0 0 0 0" },
		{ { 500, 500 }, CANVAS, SceneTree::STRETCH_ASPECT_KEEP_HEIGHT, WIDE, 1, { 500, 250 }, WIDE, { 0, 125, 500, 250 }, "0 125 0 125" },
		{ { 500, 500 }, CANVAS, SceneTree::STRETCH_ASPECT_KEEP_WIDTH, WIDE, 1, { 500, 500 }, { 1000, 1000 }, { 0, 0, 500, 500 },
				"0 0 0 0" },
		{ { 1600, 1200 }, CANVAS, SceneTree::STRETCH_ASPECT_IGNORE, { 800.9, 600.9 }, 2, { 800, 600 }, { 400, 300 }, { 0, 0, 1600, 1200 },
				"0 0 0 0" },
		{ { 1600, 1200 }, VIEWPORT, SceneTree::STRETCH_ASPECT_KEEP, { 800, 600 }, 2, { 400, 300 }, { 400, 300 }, { 0, 0, 1600, 1200 },
				"0 0 0 0" },
		{ { 1600, 1200 }, CANVAS, SceneTree::STRETCH_ASPECT_KEEP, { 800, 0 }, 1, { 1600, 1200 }, { 1600, 1200 }, { 0, 0, 1600, 1200 },
				"0 0 0 0" },
		{ { 300, 200 }, DISABLED, SceneTree::STRETCH_ASPECT_KEEP, WIDE, 2, { 150, 100 }, { 150, 100 }, { 0, 0, 300, 200 }, "0 0 0 0" },
	};
	for (const auto &c : CASES) {
		HeadlessOS::get()->window_size = c.window;
		// The step still runs with the stretch of the previous case, so the call after it has to
		// replace whatever that case left behind, bars included.
		stage.step();
		stage.tree->set_screen_stretch(c.mode, c.aspect, c.base, c.shrink);
		const std::string name = "case " + std::to_string(&c - CASES);
		EXPECT_EQ(root->get_size(), c.size) << name;
		EXPECT_EQ(root->get_visible_rect().size, c.seen) << name;
		EXPECT_EQ(root->get_attach_to_screen_rect(), c.on_screen) << name;
		EXPECT_EQ(screen.bars, c.bars) << name;
	}
	// A project's own bars stay.
	screen.black_bars_set_margins(1, 2, 3, 4);
	// Neither the last case nor this setting needs bars, so the server must not be called at all;
	// even a call with zeros would wipe these margins.
	stage.tree->set_screen_stretch(DISABLED, SceneTree::STRETCH_ASPECT_KEEP, WIDE, 1);
	EXPECT_EQ(screen.bars, "1 2 3 4");
	// The window size lives in the shared HeadlessOS and would otherwise carry over into later
	// tests.
	HeadlessOS::get()->window_size = Vector2();
}
