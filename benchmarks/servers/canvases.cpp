/*
 * Times the canvas side of the visual server on the headless rasterizer: moving nested items,
 * rebuilding what many items draw, and drawing a map sorted by y. The first two are held against
 * plain arrays that do the least comparable work, the last against itself with the walker at
 * another height. Each function builds a stage with a server of its own. The core types, the OS,
 * the project settings and the rasterizer are set up before the first stage and outlast the last
 * one.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"

static constexpr int ITEM_COUNT = 10000;

// A canvas in an active viewport of 1000 x 1000 that is updated at every draw. The server has to
// stay the first member, since canvas and viewport are initialised from it. The items are listed
// in order of creation, on which move_items() relies.
struct CanvasStage {
	VisualServerRaster server;
	const RID canvas = server.canvas_create();
	const RID viewport = server.viewport_create();
	std::vector<RID> items;

	CanvasStage() {
		server.viewport_set_size(viewport, 1000, 1000);
		server.viewport_attach_canvas(viewport, canvas);
		server.viewport_set_update_mode(viewport, VisualServer::VIEWPORT_UPDATE_ALWAYS);
		server.viewport_set_active(viewport, true);
	}
	RID add_item(const RID &p_parent) {
		const RID item = server.canvas_item_create();
		server.canvas_item_set_parent(item, p_parent);
		items.push_back(item);
		return item;
	}
};

// Sprites of which each carries another one.
static void move_items() {
	CanvasStage stage;
	// Each round adds a parent and then its child, so even indices are parents and odd ones
	// children: 0 carries 1, 2 carries 3.
	for (int i = 0; i < ITEM_COUNT / 2; ++i) {
		const RID item = stage.add_item(stage.canvas);
		stage.add_item(item);
	}
	for (const RID &item : stage.items) {
		stage.server.canvas_item_add_texture_rect(item, Rect2(-8, -8, 16, 16), RID());
	}
	// Shared by both sides: each call of draw or place moves it on, so no call finds the items
	// where the last one put them.
	int frame = 0;
	// A grid of 100 columns, 10 units apart, that sinks by a unit per frame and wraps at 1000.
	// Item 4250 in frame 600 gets x = 50 * 10 = 500 and y = (420 + 600) % 1000 = 20. For a child
	// this is an offset from its parent, so children in the right half of the grid end up outside
	// the viewport.
	const auto get_place = [&](int p_item) { return Vector2(p_item % 100 * 10, (p_item / 100 * 10 + frame) % 1000); };
	const auto draw = [&] {
		++frame;
		for (int i = 0; i < ITEM_COUNT; ++i) {
			stage.server.canvas_item_set_transform(stage.items[i], Transform2D(1, 0, 0, 1, get_place(i).x, get_place(i).y));
		}
		stage.server.draw(false, 0.016);
	};
	// The least that anybody could do.
	struct Sprite {
		Transform2D local;
		Transform2D global;
		Rect2 rect{ -8, -8, 16, 16 };
	};
	std::vector<Sprite> sprites(ITEM_COUNT);
	const auto place = [&] {
		++frame;
		int visible = 0;
		for (int i = 0; i < ITEM_COUNT; ++i) {
			Sprite &sprite = sprites[i];
			sprite.local.set_origin(get_place(i));
			// The parent comes just before its child, so its global transform is already that of
			// this frame.
			sprite.global = i % 2 ? sprites[i - 1].global * sprite.local : sprite.local;
			visible += Rect2(0, 0, 1000, 1000).intersects(sprite.global.xform(sprite.rect));
		}
		keep(visible);
	};
	compare("move and draw 10,000 items / place their rectangles in an array", 4, draw, place);
}

// An interface in which every text changes.
static void redraw_labels() {
	constexpr int LABEL_COUNT = 1000;
	constexpr int GLYPH_COUNT = 40;
	CanvasStage stage;
	for (int i = 0; i < LABEL_COUNT; ++i) {
		stage.add_item(stage.canvas);
	}
	const RID texture = stage.server.texture_create();
	// Throws away what each item draws and adds it anew, so no rectangle survives from one frame
	// to the next.
	const auto redraw = [&] {
		for (const RID &item : stage.items) {
			stage.server.canvas_item_clear(item);
			for (int i = 0; i < GLYPH_COUNT; ++i) {
				stage.server.canvas_item_add_texture_rect_region(item, Rect2(i * 8, 0, 8, 12), texture, Rect2(i * 8, 0, 8, 12));
			}
		}
		stage.server.draw(false, 0.016);
	};
	struct Glyph {
		Rect2 rect;
		Rect2 source;
		Color color;
		RID texture;
	};
	std::vector<std::vector<Glyph>> labels(LABEL_COUNT);
	const auto fill = [&] {
		for (std::vector<Glyph> &label : labels) {
			// Keeps the capacity, so from the second round on push_back() allocates nothing.
			label.clear();
			for (int i = 0; i < GLYPH_COUNT; ++i) {
				label.push_back({ Rect2(i * 8, 0, 8, 12), Rect2(i * 8, 0, 8, 12), Color(1, 1, 1), texture });
			}
		}
		keep(labels);
	};
	compare("redraw 1,000 labels of 40 letters / fill arrays that keep their room", 4, redraw, fill);
}

// Cells come in order; who walks among them doesn't.
static void sort_map_by_height() {
	CanvasStage stage;
	const RID map = stage.add_item(stage.canvas);
	stage.server.canvas_item_set_sort_children_by_y(map, true);
	const auto add = [&](const Vector2 &p_place) {
		const RID item = stage.add_item(map);
		stage.server.canvas_item_set_transform(item, Transform2D(0, p_place));
		stage.server.canvas_item_add_rect(item, Rect2(0, 0, 5, 5), Color(1, 1, 1));
		return item;
	};
	// 200 rows of 200 cells, 5 units apart, from (0, 0) to (995, 995). They are added row by row,
	// so y never falls from one cell to the next.
	for (int i = 0; i < 40000; ++i) {
		add(Vector2(i % 200 * 5, i / 200 * 5));
	}
	const RID walker = add(Vector2());
	// The walker was created last. At y = 1000 it also belongs last, behind the row at 995, and
	// the order of creation is already sorted. At 500 it has to get ahead of the 99 rows with a
	// greater y, which are 19,800 cells.
	const auto draw_with_walker_at = [&](real_t p_y) {
		stage.server.canvas_item_set_transform(walker, Transform2D(0, Vector2(500, p_y)));
		stage.server.draw(false, 0.016);
	};
	compare(
			"draw a map sorted by height with somebody in its middle / at its end", 1.3, [&] { draw_with_walker_at(500); },
			[&] { draw_with_walker_at(1000); });
}

BENCHMARK(canvases) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	ProjectSettings *settings = memnew(ProjectSettings);
	RasterizerHeadless::make_current();
	move_items();
	redraw_labels();
	sort_map_by_height();
	memdelete(settings);
	memdelete(os);
	unregister_core_types();
}
