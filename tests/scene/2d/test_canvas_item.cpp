// How items reach the rendering server: where they hang, in which order they are drawn, and what they draw.
#include "scene/2d/node_2d.h"
#include "scene/fonts/font.h"
#include "scene/tree/canvas_layer.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// Notes what is drawn, and the places in the order.
struct Canvas : VisualServerRaster {
	std::map<RID, int> draw_indices;
	std::string log;

	template <typename... Args>
	void note(const char *p_format, Args... p_args) {
		char line[128];
		snprintf(line, sizeof(line), p_format, p_args...);
		log += line;
	}
	std::string take() { return std::exchange(log, std::string()); }

	void canvas_item_set_draw_index(const RID &p_item, int p_index) override {
		draw_indices[p_item] = p_index;
		VisualServerRaster::canvas_item_set_draw_index(p_item, p_index);
	}
	// The drawing calls end in the log and don't reach the raster server; a test compares their
	// text in the order they came.
	void canvas_item_add_line(
			const RID &, const Vector2 &p_from, const Vector2 &p_to, const Color &, float p_width, bool p_antialiased) override {
		note("line %g,%g %g,%g %g\n", p_from.x, p_from.y, p_to.x, p_to.y, p_width);
	}
	void canvas_item_add_rect(const RID &, const Rect2 &p_rect, const Color &) override {
		note("rect %g,%g %g,%g\n", p_rect.position.x, p_rect.position.y, p_rect.size.x, p_rect.size.y);
	}
	void canvas_item_add_polyline(const RID &, const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float, bool) override {
		// 0 and a float make a float, so the format also fits an empty list.
		note("polyline of %d, ends at %.3f,%.3f\n", p_points.size(), p_points.empty() ? 0 : p_points[p_points.size() - 1].x,
				p_points.empty() ? 0 : p_points[p_points.size() - 1].y);
	}
	void canvas_item_add_set_transform(const RID &, const Transform2D &p_transform) override {
		const Vector2 x = p_transform.xform(Vector2(1, 0)), y = p_transform.xform(Vector2(0, 1));
		note("transform %.3f,%.3f %.3f,%.3f\n", x.x, x.y, y.x, y.y);
	}
	void canvas_item_clear(const RID &p_item) override {
		log += "clear\n";
		VisualServerRaster::canvas_item_clear(p_item);
	}
};

class Killer : public Object {
	OBJECT_CLASS(Killer, Object);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "kill" }, &Killer::kill); }

public:
	Node *victim = nullptr;

	// The pointer is emptied before the node is freed; a test sees by it that the handler ran.
	void kill() { memdelete(std::exchange(victim, nullptr)); }
};

struct CanvasItems : testing::Test {
	// The members are made in this order: the headless rasterizer is chosen before the server is
	// made, and the server is there before the stage whose items call it. They go in reverse.
	const bool is_headless = (RasterizerHeadless::make_current(), true);
	Canvas canvas;
	SceneStage stage;

	// An item that was never given an index reads as 0, because the lookup adds it.
	int index_of(const CanvasItem *p_item) { return canvas.draw_indices[p_item->get_canvas_item()]; }
};

struct Item : Node2D {
	std::string told;
	std::function<void(Item *)> on_draw;

protected:
	void notification_by_class(int p_what, bool p_reversed) override {
		// The base class runs first, and handlers called from there may free this item. After that
		// its members must not be touched, so the check comes before the switch.
		Node2D::notification_by_class(p_what, p_reversed);
		if (_is_notified_gone()) {
			return;
		}
		switch (p_what) {
			case NOTIFICATION_ENTER_TREE: told += "enter tree, "; break;
			case NOTIFICATION_EXIT_TREE: told += "exit tree, "; break;
			case NOTIFICATION_ENTER_CANVAS: told += "enter canvas, "; break;
			case NOTIFICATION_EXIT_CANVAS: told += "exit canvas, "; break;
			case NOTIFICATION_VISIBILITY_CHANGED: told += "visibility, "; break;
			case NOTIFICATION_DRAW:
				told += "draw, ";
				// A copy, because the handler may free the item and with it on_draw while it still
				// runs. Nothing of the item is used afterwards.
				if (const auto handler = on_draw) {
					handler(this);
				}
				break;
		}
	}
};

}

TEST_F(CanvasItems, AreDrawnOnceWhenTheyAreSeen) {
	Item *item = stage.add<Item>();
	item->on_draw = [](Item *p_item) { p_item->update(); };
	item->update();
	stage.step();
	stage.step();
	EXPECT_EQ(item->told, "enter canvas, enter tree, visibility, draw, ");
	item->told = "";
	item->update();
	item->set_as_toplevel(true);
	stage.step();
	EXPECT_EQ(item->told, "exit canvas, enter canvas, draw, draw, ");
	item->told = "";
	item->hide();
	item->update();
	stage.step();
	EXPECT_EQ(item->told, "visibility, ");
	item->get_parent()->remove_child(item);
	item->told = "";
	stage.tree->get_root()->add_child(item);
	stage.step();
	EXPECT_EQ(item->told, "enter canvas, enter tree, ");
	item->show();
	stage.step();
	EXPECT_EQ(item->told, "enter canvas, enter tree, visibility, draw, ");
}

TEST_F(CanvasItems, LookAtPointsFromStretchedAndMirroredParents) {
	Node2D *parent = stage.add<Node2D>(), *plank = stage.add<Node2D>(parent);
	const Vector2 target(100, -70);
	for (const Vector2 parent_scale : { Vector2(1, 1), Vector2(-1, 1), Vector2(3, 0.5) }) {
		parent->set_scale(parent_scale);
		parent->set_rotation(1);
		for (const Vector2 scale : { Vector2(4, 1), Vector2(1, -1), Vector2(0.5, -3) }) {
			plank->set_scale(scale);
			plank->look_at(target);
			const Transform2D transform = plank->get_transform();
			// The plank lies at the origin, so the target itself is the direction its x axis must
			// have, whatever the parent does.
			EXPECT_NEAR(plank->get_global_transform()[0].angle_to(target), 0, 1e-3);
			// The parent's stretch must not skew the plank: its axes stay at right angles and it
			// keeps its scale, signs included.
			EXPECT_NEAR(transform[0].normalized().dot(transform[1].normalized()), 0, 1e-5);
			EXPECT_TRUE(transform.get_scale().is_equal_approx(scale));
		}
	}
}

TEST_F(CanvasItems, LieInTheOrderOfTheTree) {
	CanvasLayer *layer = stage.add<CanvasLayer>();
	Node *folder = stage.add<Node>(layer);
	Node2D *first = stage.add<Node2D>(folder), *second = stage.add<Node2D>(layer), *child = stage.add<Node2D>(second);
	stage.add<Node2D>(second);
	Node2D *outside = stage.add<Node2D>();
	stage.step();
	// A plain node between them doesn't start a new count: both are counted together in the canvas
	// of the layer.
	EXPECT_EQ(index_of(first), 0);
	EXPECT_EQ(index_of(second), 1);
	// The GUI's background lies below.
	EXPECT_EQ(index_of(outside), 1);
	EXPECT_EQ(child->get_canvas(), layer->get_canvas());
	EXPECT_EQ(child->get_canvas_layer_id(), layer->get_instance_id());
	// Among siblings the new place counts at once; the moves in the layer below are read after a
	// step.
	second->move_child(child, 1);
	EXPECT_EQ(index_of(child), 1);
	layer->move_child(second, 0);
	stage.step();
	EXPECT_LT(index_of(second), index_of(first));
	layer->move_child(folder, 0);
	stage.step();
	EXPECT_LT(index_of(first), index_of(second));

	// Also when some have gone before others come.
	Node2D *crowded = stage.add<Node2D>();
	Node2D *last = nullptr;
	for (int i = 0; i < 6; ++i) {
		last = stage.add<Node2D>(crowded);
	}
	for (int i = 0; i < 3; ++i) {
		// The list shrinks meanwhile, so this takes the first, third and fifth of the six.
		memdelete(crowded->get_child(i));
	}
	// Three are left, but the last one may still have index 5; an index taken from the number of
	// children would put the new one before it.
	Node2D *late = stage.add<Node2D>(crowded);
	EXPECT_LT(index_of(last), index_of(late));
	memdelete(crowded->get_child(0));
	stage.step();
	EXPECT_EQ(index_of(late), 2);

	// What was top-level for a while counts from its siblings again.
	child->set_as_toplevel(true);
	child->set_as_toplevel(false);
	stage.step();
	EXPECT_EQ(index_of(child), 1);
}

TEST_F(CanvasItems, DrawWithinTheirTimeOnly) {
	Item *item = stage.add<Item>();
	stage.step();
	canvas.take();
	const Silence silence;
	Reports reports;
	item->draw_line(Vector2(), Vector2(1, 1), Color());
	EXPECT_TRUE(reports.has("Drawing is only allowed inside NOTIFICATION_DRAW, _draw() function or 'draw' signal."));
	reports.take();
	EXPECT_EQ(canvas.take(), "");

	item->on_draw = [](Item *p_item) {
		// The horizontal lines are longer by half the width, 2, at each end and the vertical ones
		// shorter, so that no corner is covered twice.
		p_item->draw_rect(Rect2(10, 10, 100, 50), Color(), false, 4);
		p_item->draw_arc(Vector2(1, 1), 2, 0, float(Math_PI) / 2, 5, Color());
		// The number of points is capped at 65536 instead of filling the memory; the arc still
		// ends at cos 1 and sin 1.
		p_item->draw_arc(Vector2(), 1, 0, 1, 2000000000, Color());
		// Turned first and then scaled: (0, 1) goes to (-1, 0) and then to (-2, 0). The rectangle
		// after it is logged in its own coordinates.
		p_item->draw_set_transform(Vector2(), float(Math_PI) / 2, Vector2(2, 1));
		p_item->draw_rect(Rect2(1, 2, 3, 4), Color());
	};
	item->update();
	stage.step();
	EXPECT_EQ(canvas.take(),
			"clear\n"
			"line 8,10 112,10 4\nline 110,12 110,58 4\nline 112,60 8,60 4\nline 10,58 10,12 4\n"
			"polyline of 5, ends at 1.000,3.000\n"
			"polyline of 65536, ends at 0.540,0.841\n"
			"transform -0.000,1.000 -2.000,-0.000\n"
			"rect 1,2 3,4\n");
	EXPECT_EQ(reports.take(), "");

	// One that is out of sight is blank, and gives no reason to draw frames.
	item->hide();
	// The first update wipes what it drew, the second finds nothing left to do.
	for (const char *expected : { "clear\n", "" }) {
		item->update();
		stage.step();
		EXPECT_EQ(canvas.take(), expected);
	}
}

// Each handler frees the parent of the item that tells it, and so the item.
TEST_F(CanvasItems, SurviveHandlersThatFreeThem) {
	const Silence silence;
	ClassDB::register_class<Killer>();
	for (const char *signal : { "visibility_changed", "draw", "hide" }) {
		Node2D *parent = stage.add<Node2D>();
		Item *item = stage.add<Item>(parent);
		Killer killer;
		killer.victim = parent;
		item->connect(signal, &killer, "kill");
		// The other two signals come with the first step; this one needs a reason.
		if (String(signal) == "hide") {
			item->hide();
		}
		stage.step();
		EXPECT_EQ(killer.victim, nullptr) << signal;
		// An item that died while it was drawn must not stay the current one.
		EXPECT_EQ(CanvasItem::get_current_item_drawn(), nullptr);
	}
	Node2D *parent = stage.add<Node2D>();
	stage.add<Item>(parent)->on_draw = [&](Item *) { memdelete(parent); };
	stage.step();
}
