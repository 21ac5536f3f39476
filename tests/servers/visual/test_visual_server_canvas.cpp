// What becomes of canvas items on their way to the renderer.
#include "tests/servers/visual/recording_renderer.h"

namespace {

using Item = RasterizerCanvas::Item;

// The order of the members matters: the viewport is made with the canvas, which must be there
// first. The server itself comes from the base and is older than both.
struct CanvasDrawing : RecordedDrawing {
	const RID canvas = server.canvas_create();
	const RID viewport = add_viewport(canvas);

	// Without what stands around it.
	std::string draw_items() {
		const std::string log = draw();
		// Skips "clear" and the space behind it, six characters. When nothing was drawn the log
		// reads "clear )": counted from the word, begin is 6 while " )" starts at 5, so the result
		// is empty instead of a substring with a wrapped length.
		const size_t begin = log.find("clear") + 6;
		return begin < log.find(" )") ? log.substr(begin, log.find(" )") - begin) : "";
	}
};

} // namespace

TEST_F(CanvasDrawing, KeepsTheOrderOfTheTree) {
	const RID a = add_item("a", canvas);
	const RID b = add_item("b", canvas);
	const RID child = add_item("child", a);
	const RID behind = add_item("behind", a);
	server.canvas_item_set_draw_behind_parent(behind, true);
	const RID grandchild = add_item("grandchild", child);
	// The number before the colon is the z index and is written once for the items that follow
	// with the same one. Children come after their parent, except for the one that is drawn behind
	// it.
	EXPECT_EQ(draw_items(), "0:behind a child grandchild b");

	// Siblings go by draw index first, so a falls behind b, which was added later but still has
	// the lower index. The z index outweighs the tree: the grandchild leaves its parent and comes
	// before everything at 0.
	server.canvas_item_set_draw_index(a, 2);
	server.canvas_item_set_z_index(grandchild, -1);
	EXPECT_EQ(draw_items(), "-1:grandchild 0:b behind a child");
	// Relative to the parent and never out of range.
	server.canvas_item_set_z_index(a, 4000);
	// The sum 4000 + 200 is cut to 4096, and the grandchild counts from the cut value: 4096 - 1 =
	// 4095. The item behind no longer adds its parent's 4000 and so keeps -4096.
	server.canvas_item_set_z_index(child, 200);
	server.canvas_item_set_z_index(behind, -4096);
	server.canvas_item_set_z_as_relative_to_parent(behind, false);
	EXPECT_EQ(draw_items(), "-4096:behind 0:b 4000:a 4095:grandchild 4096:child");

	server.canvas_item_set_z_as_relative_to_parent(child, false);
	// So faint an item is left out together with all that hangs below it, which is why the
	// grandchild is gone too.
	server.canvas_item_set_modulate(child, Color(1, 1, 1, 0.006));
	EXPECT_EQ(draw_items(), "-4096:behind 0:b 4000:a");
	// The self modulate belongs to the item alone. Even with an alpha of 0 it neither takes the
	// child out of the list nor reaches the grandchild, which gets just the modulate.
	server.canvas_item_set_self_modulate(child, Color(1, 1, 1, 0));
	server.canvas_item_set_modulate(child, Color(0.5, 1, 1, 1));
	EXPECT_EQ(draw_items(), "-4096:behind 0:b 199:grandchild 200:child 4000:a");
	EXPECT_EQ(find(grandchild)->final_modulate, Color(0.5, 1, 1, 1));
	// Hiding works down the tree whatever the z index is, so the item at the absolute -4096 goes
	// as well.
	server.canvas_item_set_visible(a, false);
	EXPECT_EQ(draw_items(), "0:b");

	// Out of sight, but for what touches the edge or copies the screen.
	server.canvas_item_set_transform(b, Transform2D(0, Vector2(100, 0)));
	EXPECT_EQ(draw_items(), "0:b");
	server.canvas_item_set_transform(b, Transform2D(0, Vector2(101, 0)));
	EXPECT_EQ(draw_items(), "");
	// Moved by 101, the rectangle reaches from 50 to 110. That brings the item back into view, and
	// what is to be copied is cut at the viewport's edge: 50 to 100.
	server.canvas_item_set_copy_to_backbuffer(b, true, Rect2(-51, 0, 60, 5));
	EXPECT_EQ(draw_items(), "0:b");
	EXPECT_EQ(find(b)->copy_back_buffer->screen_rect, Rect2(50, 0, 50, 5));
}

TEST_F(CanvasDrawing, SortsByHeight) {
	const RID ground = add_item("ground", canvas);
	server.canvas_item_set_sort_children_by_y(ground, true);
	add_item("low", ground, Vector2(0, 30));
	const RID group = add_item("group", ground, Vector2(0, 10));
	const RID high = add_item("high", group, Vector2(0, 5));
	const RID lowest = add_item("lowest", group, Vector2(0, 40));
	add_item("leaf", lowest, Vector2(0, -45));
	add_item("high2", ground, Vector2(0, 15));
	// The group doesn't sort its own children yet, so it moves as one block at its height of 10
	// and keeps its tree order inside: lowest stands at 10 + 40 = 50 but comes before high2 at 15.
	EXPECT_EQ(draw_items(), "0:ground group high lowest leaf high2 low");
	// Only those that sort by height themselves let theirs mix with the others, and then don't show.
	server.canvas_item_set_sort_children_by_y(group, true);
	server.canvas_item_set_modulate(group, Color(1, 0.5, 1));
	// Now heights add up through the group: high and high2 both stand at 15 and stay in tree
	// order, low is at 30 and lowest at 50. The leaf is at 50 - 45 = 5 but follows lowest, which
	// doesn't sort its children.
	EXPECT_EQ(draw_items(), "0:ground high high2 low lowest leaf");
	EXPECT_EQ(find(lowest)->final_transform.get_origin(), Vector2(0, 50));
	EXPECT_EQ(find(lowest)->final_modulate, Color(1, 0.5, 1));
	server.canvas_item_set_visible(high, false);
	// The leaf isn't freed with its parent, but it hangs nowhere now and so isn't drawn.
	server.free(lowest);
	EXPECT_EQ(draw_items(), "0:ground high2 low");
}

TEST_F(CanvasDrawing, SortsThoseWhoWalkIntoALargeMap) {
	const RID ground = add_item("0", canvas);
	server.canvas_item_set_sort_children_by_y(ground, true);
	std::vector<std::pair<int, int>> places;
	for (int i = 1; i <= 400; ++i) {
		// Cells in rows of ten, and some in front, between and behind them who stand anywhere.
		const bool walks = i < 5 || i % 90 == 0 || i > 390;
		// Item 90 would stand in row 9, but as one who walks it gets 90 * 37 % 40 = 10. The others
		// come in rising order already, so the list is nearly sorted except for a few strays.
		places.emplace_back(walks ? i * 37 % 40 : i / 10, i);
		add_item(std::to_string(i).c_str(), ground, Vector2(0, places.back().first));
	}
	// Pairs compare the height first and then the number, which is the order of adding. Items of
	// equal height are thus expected in tree order, so the server's sorting must be stable.
	std::sort(places.begin(), places.end());
	std::string expected = "0:0";
	for (const auto &[y, i] : places) {
		expected += " " + std::to_string(i);
	}
	EXPECT_EQ(draw_items(), expected);
}

TEST_F(CanvasDrawing, PassesMaterialsAndClipsDown) {
	const RID material = server.material_create();
	const RID top = add_item("top", canvas, Vector2(5.4, 0));
	const RID middle = add_item("middle", top, Vector2(3, 3));
	const RID bottom = add_item("bottom", middle);
	server.canvas_item_set_use_parent_material(middle, true);
	server.canvas_item_set_use_parent_material(bottom, true);
	server.canvas_item_set_material(top, material);
	server.canvas_item_set_clip(top, true);
	server.canvas_item_set_clip(middle, true);
	draw();
	// The owner is looked up through the whole chain: middle passes the question on to top,
	// because it uses its parent's material too.
	EXPECT_EQ(find(bottom)->material_owner, find(top));
	EXPECT_EQ(find(bottom)->final_clip_owner, find(middle));
	// Middle starts at 5.4 + 3 = 8.4, and the fraction is dropped. The 7 by 7 are what it has in
	// common with top, as a clip inside another can't reach beyond it.
	EXPECT_EQ(find(middle)->final_clip_rect, Rect2(8, 3, 7, 7));

	// Clearing takes away the clip along with the drawing commands, so bottom falls back to the
	// clip of top. Middle now ends the search for a material, although it was never given one.
	server.canvas_item_clear(middle);
	server.canvas_item_set_use_parent_material(middle, false);
	draw();
	EXPECT_EQ(find(bottom)->material_owner, find(middle));
	EXPECT_EQ(find(bottom)->final_clip_owner, find(top));
}

TEST_F(CanvasDrawing, MirrorsCopyByCopy) {
	const RID a = add_item("a", canvas);
	const RID child = add_item("child", a);
	add_item("b", canvas);
	server.canvas_item_set_z_index(child, 1);
	server.canvas_set_item_mirroring(canvas, a, Vector2(20, 30));
	// Two directions give four copies. Each is finished with all its z indices before the next
	// begins, so a child at 1 comes before the next copy of its parent at 0, and b waits for the
	// last one.
	EXPECT_EQ(draw_items(), "0:a 1:child 0:a 1:child 0:a 1:child 0:a 1:child 0:b");
	// The copies share one item, so what can be read afterwards is the transform of the copy drawn
	// last.
	EXPECT_EQ(find(child)->final_transform.get_origin(), Vector2(20, 30));
	server.canvas_set_item_mirroring(canvas, a, Vector2(20, 0));
	EXPECT_EQ(draw_items(), "0:a 1:child 0:a 1:child 0:b");

	Reports reports;
	const Silence silence;
	// Mirroring is kept by the canvas for the items directly on it, and the child hangs under a.
	server.canvas_set_item_mirroring(canvas, child, Vector2(1, 0));
	EXPECT_TRUE(reports.has("idx == -1"));
	// It comes back without.
	server.canvas_item_set_parent(a, canvas);
	EXPECT_EQ(draw_items(), "0:b a 1:child");
}

TEST_F(CanvasDrawing, HangsNothingUnderItself) {
	const RID a = add_item("a", canvas);
	const RID b = add_item("b", a);
	const RID c = add_item("c", b);
	Reports reports;
	const Silence silence;
	for (const RID &parent : { a, c, viewport }) {
		// An item can't hang under itself, under c, which is its own descendant, or under
		// something that is neither item nor canvas. A refused call still takes it off its old
		// parent, so nothing is drawn until it is put back.
		server.canvas_item_set_parent(a, parent);
		EXPECT_EQ(reports.take(), "VisualServerCanvas::canvas_item_set_parent: Method failed.: Invalid parent.");
		EXPECT_EQ(draw_items(), "");
		server.canvas_item_set_parent(a, canvas);
	}
	// Those below stay, and may hang elsewhere.
	server.free(b);
	EXPECT_EQ(draw_items(), "0:a");
	server.canvas_item_set_parent(c, a);
	EXPECT_EQ(draw_items(), "0:a c");
	// Items outlive their canvas: a and c come back, with c still below a, once a hangs on another
	// canvas that the viewport shows.
	server.free(canvas);
	EXPECT_EQ(draw_items(), "");
	const RID other = server.canvas_create();
	server.viewport_attach_canvas(viewport, other);
	server.canvas_item_set_parent(a, other);
	EXPECT_EQ(draw_items(), "0:a c");
	EXPECT_EQ(reports.take(), "");
}

// Many leave and come while nobody looks.
TEST_F(CanvasDrawing, SurvivesCrowds) {
	Vector<RID> items;
	for (int i = 0; i < 200; ++i) {
		items.push_back(server.canvas_item_create());
		server.canvas_item_set_parent(items[i], canvas);
		server.canvas_item_set_draw_index(items[i], i % 7);
	}
	for (int i = 0; i < 1000; ++i) {
		// As 31 and 200 have no common factor, the thousand steps visit each of the 200 items five
		// times. Every third step takes an item off the canvas, so items are both on and off it
		// when they are freed.
		server.canvas_item_set_parent(items[i * 31 % 200], i % 3 ? canvas : RID());
	}
	for (int i = 1; i < 200; ++i) {
		server.free(items[i]);
	}
	server.canvas_item_set_parent(items[0], canvas);
	add_item("last", canvas);
	name("first", items[0]);
	server.canvas_item_add_circle(items[0], Vector2(), 1, Color());
	EXPECT_EQ(draw_items(), "0:first last");
}

TEST_F(CanvasDrawing, KnowsWhereThingsAreDrawn) {
	const RID item = server.canvas_item_create();
	const auto get_rect = [&] { return find(item)->get_rect(); };
	EXPECT_EQ(get_rect(), Rect2());
	server.canvas_item_add_circle(item, Vector2(10, 10), 5, Color());
	EXPECT_EQ(get_rect(), Rect2(5, 5, 10, 10));
	// It moves whatever follows.
	server.canvas_item_add_set_transform(item, Transform2D(0, Vector2(100, 0)));
	server.canvas_item_add_clip_ignore(item, true);
	server.canvas_item_add_rect(item, Rect2(5, 5, 1, 1), Color());
	// The transform moves the rectangle to 105, so the whole reaches from 5 to 106, which is 101
	// wide. Ignoring the clip adds nothing to it.
	EXPECT_EQ(get_rect(), Rect2(5, 5, 101, 10));
	server.canvas_item_add_line(item, Vector2(5, 20), Vector2(50, 20), Color(), 4);
	// Half of the width of 4 is added around the line from 105 to 150: it reaches to 152 and down
	// to 22, giving 152 - 5 = 147 and 22 - 5 = 17.
	EXPECT_EQ(get_rect(), Rect2(5, 5, 147, 17));

	server.canvas_item_set_custom_rect(item, true, Rect2(1, 2, 3, 4));
	// A negative size extends to the left and up, so with the transform this covers 599 to 600 and
	// 4 to 5. It is recorded although the custom rectangle hides it, and counts as soon as that is
	// switched off.
	server.canvas_item_add_rect(item, Rect2(500, 5, -1, -1), Color());
	EXPECT_EQ(get_rect(), Rect2(1, 2, 3, 4));
	server.canvas_item_set_custom_rect(item, false);
	EXPECT_EQ(get_rect(), Rect2(5, 4, 595, 18));
	server.canvas_item_clear(item);
	EXPECT_EQ(get_rect(), Rect2());
}

TEST_F(CanvasDrawing, FollowsBones) {
	const RID skeleton = server.skeleton_create();
	server.skeleton_allocate(skeleton, 2, true);
	server.skeleton_bone_set_transform_2d(skeleton, 1, Transform2D(0, Vector2(0, 50)));
	server.skeleton_set_base_transform_2d(skeleton, Transform2D(0, Vector2(7, 0)));
	const RID item = server.canvas_item_create();
	server.canvas_item_set_parent(item, canvas);
	// The second triangle's bones are foreign to the skeleton.
	const Vector<Vector2> points = { { 0, 0 }, { 1, 0 }, { 0, 1 }, { 5, 5 }, { 6, 5 }, { 5, 6 } };
	Vector<int> bones;
	Vector<float> weights;
	// Each point has four bones and four weights. The first 12 entries tie three points to bone 1,
	// with 4 * 0.25 = 1 in total, and the rest alternate between -1 and 1000000, which must be
	// skipped without reading outside the skeleton.
	for (int i = 0; i < 24; ++i) {
		bones.push_back(i < 12 ? 1 : (i % 2 ? 1000000 : -1));
		weights.push_back(0.25);
	}
	server.canvas_item_add_triangle_array(item, Vector<int>(), points, Vector<Color>(), Vector<Vector2>(), bones, weights);
	server.canvas_item_attach_skeleton(item, skeleton);
	draw();
	// The bone takes the first triangle down to between 50 and 51, while the points as they were
	// given, 0 to 6, still count. The 7 of the base transform cancels out, since the bone moves
	// points relative to that place.
	EXPECT_EQ(find(item)->global_rect_cache, Rect2(0, 0, 6, 51));
	// Nobody tells the item. The bone turns around the skeleton's place.
	server.skeleton_bone_set_transform_2d(skeleton, 1, Transform2D(Vector2(-1, 0), Vector2(0, 1), Vector2()));
	draw();
	// Turned around x = 7, a point at 0 lands at 14. The rectangle has to be worked out anew for
	// each frame, as the skeleton changed without a call on the item.
	EXPECT_EQ(find(item)->global_rect_cache, Rect2(0, 0, 14, 6));
	server.free(skeleton);
	Reports reports;
	draw();
	EXPECT_EQ(find(item)->global_rect_cache, Rect2(0, 0, 6, 6));
	EXPECT_TRUE(reports.empty()) << reports.take();
}

TEST_F(CanvasDrawing, TurnsNegativeSizesIntoFlips) {
	const RID item = server.canvas_item_create();
	const RID texture = server.texture_create();
	server.canvas_item_add_texture_rect(item, Rect2(0, 0, -10, 20), texture, true, Color(1, 1, 1), true);
	server.canvas_item_add_texture_rect_region(item, Rect2(0, 0, -10, 20), texture, Rect2(1, 2, -3, -4));
	const auto *tiled = static_cast<Item::CommandRect *>(find(item)->commands[0]);
	// Transposing swaps the sides of the target, 10 by 20 becoming 20 by 10, but the source keeps
	// the size from before.
	EXPECT_EQ(tiled->rect, Rect2(0, 0, 20, 10));
	EXPECT_EQ(tiled->source, Rect2(0, 0, 10, 20));
	EXPECT_EQ(tiled->flags, Item::RECT_FLAG_REGION | Item::RECT_FLAG_TILE | Item::RECT_FLAG_FLIP_H | Item::RECT_FLAG_TRANSPOSE);
	const auto *region = static_cast<Item::CommandRect *>(find(item)->commands[1]);
	EXPECT_EQ(region->source, Rect2(1, 2, 3, 4));
	// Both widths are negative, so their two horizontal flips cancel out. Only the height of the
	// source is left to flip.
	EXPECT_EQ(region->flags, Item::RECT_FLAG_REGION | Item::RECT_FLAG_FLIP_V | Item::RECT_FLAG_CLIP_UV);
}

TEST_F(CanvasDrawing, ThickensLines) {
	const RID item = server.canvas_item_create();
	const Vector<Vector2> corner = { { 0, 0 }, { 10, 0 }, { 10, 10 } };
	const Color red(1, 0, 0), green(0, 1, 0), blue(0, 0, 1);
	// Three points give three line points when thin, and two triangle points each when thick, plus
	// an outline of six when antialiased. Colors are kept for each point only if there are as many
	// as points; otherwise a single one remains. A width that isn't a number takes the thick path.
	const struct {
		float width;
		bool antialiased;
		Vector<Color> colors;
		int triangles, triangle_colors, lines, line_colors;
	} CASES[] = {
		{ 1, true, {}, 0, 0, 3, 1 },
		{ 1, false, { red, green }, 0, 0, 3, 1 },
		{ 1, false, { red, green, blue }, 0, 0, 3, 3 },
		{ 2, false, { red, green }, 6, 1, 0, 0 },
		{ 2, true, { red, green, blue }, 6, 6, 6, 6 },
		{ NAN, true, {}, 6, 1, 6, 1 },
	};
	for (const auto &c : CASES) {
		server.canvas_item_clear(item);
		server.canvas_item_add_polyline(item, corner, c.colors, c.width, c.antialiased);
		const auto *line = static_cast<Item::CommandPolyLine *>(find(item)->commands[0]);
		EXPECT_EQ(line->triangles.size(), c.triangles);
		EXPECT_EQ(line->triangle_colors.size(), c.triangle_colors);
		EXPECT_EQ(line->lines.size(), c.lines);
		EXPECT_EQ(line->line_colors.size(), c.line_colors);
		if (c.width == 2) {
			EXPECT_TRUE(line->triangles[0].is_equal_approx(Vector2(0, -1)));
			// Half the width is 1, and every point is moved by that much to either side. At the
			// corner the two directions are averaged without being made longer, so the distance
			// stays 1 and isn't the 1.41 of a sharp corner.
			EXPECT_TRUE(line->triangles[2].is_equal_approx(Vector2(10, 0) + Vector2(Math_SQRT12, -Math_SQRT12)));
			EXPECT_TRUE(line->triangles[5].is_equal_approx(Vector2(9, 10)));
		}
		// The outline runs along one side and comes back along the other, so its last point is the
		// second one of the first pair and has the first color again.
		if (c.line_colors == 6) {
			EXPECT_EQ(line->line_colors[5], red);
			EXPECT_EQ(line->lines[5], line->triangles[1]);
		}
	}
}

TEST_F(CanvasDrawing, DrawsManyLinesAtOnceOrThick) {
	const RID item = server.canvas_item_create();
	const Vector<Vector2> points = { { 0, 0 }, { 10, 0 }, { 0, 5 }, { 10, 5 }, { 3, 3 } };
	server.canvas_item_add_multiline(item, points, Vector<Color>());
	EXPECT_TRUE(static_cast<Item::CommandPolyLine *>(find(item)->commands[0])->multiline);
	server.canvas_item_clear(item);
	server.canvas_item_add_multiline(item, points, Vector<Color>(), 4);
	// Every two points are a line of their own. Five points make two thick lines, and the last
	// point, which has no partner, is dropped.
	ASSERT_EQ(find(item)->commands.size(), 2u);
	EXPECT_EQ(static_cast<Item::CommandLine *>(find(item)->commands[1])->from, Vector2(0, 5));
}

TEST_F(CanvasDrawing, RefusesWhatRenderersCouldNotDraw) {
	const RID item = server.canvas_item_create();
	const Vector<Vector2> triangle = { { 0, 0 }, { 1, 0 }, { 0, 1 } };
	const Vector<Vector2> crossed = { { 0, 0 }, { 1, 1 }, { 1, 0 }, { 0, 1 } };
	const Vector<Color> none;
	const Vector<Color> two = { Color(), Color() };
	Reports reports;
	const Silence silence;
	// Emptying the reports keeps one case from passing on the message of another. The item must
	// also be left without commands, so no half-built command may remain after a refusal.
	const auto expect_report = [&](const char *p_condition) {
		EXPECT_TRUE(reports.has(p_condition)) << p_condition << "\n" << reports.take();
		reports.take();
		EXPECT_EQ(find(item)->commands.size(), 0u);
	};
	// The item doesn't exist either, but the report has to name the points: arguments are checked
	// before the item is looked up.
	server.canvas_item_add_polyline(RID(), { Vector2() }, none);
	expect_report("VisualServerCanvas::canvas_item_add_polyline: Condition \"p_points.size() < 2\" is true.");
	server.canvas_item_set_z_index(RID(), 4097);
	expect_report("p_z < VisualServer::CANVAS_ITEM_Z_MIN || p_z > VisualServer::CANVAS_ITEM_Z_MAX");
	server.canvas_item_add_rect(canvas, Rect2(), Color());
	expect_report("\"!canvas_item\" is true.");
	server.canvas_item_add_polygon(item, triangle, two);
	expect_report("color_size != 0 && color_size != 1 && color_size != pointcount");
	server.canvas_item_add_polygon(item, crossed, none);
	expect_report("Invalid polygon data, triangulation failed.");
	server.canvas_item_add_primitive(item, {}, none, {}, RID());
	expect_report("pointcount < 1");
	server.canvas_item_add_primitive(item, triangle, two, {}, RID());
	expect_report("p_colors.size()");
	server.canvas_item_add_triangle_array(item, { 0, 1, 3 }, triangle, none);
	expect_report("Index index = 3 is out of bounds");
	server.canvas_item_add_triangle_array(item, { 0, 1, 2, 0 }, triangle, none);
	expect_report("indices.size() % 3 != 0");
	server.canvas_item_add_triangle_array(item, {}, triangle, none, {}, {}, {}, RID(), 0x60000000);
	expect_report("p_count");
	server.canvas_item_add_triangle_array(item, {}, triangle, none, {}, { 1 });
	expect_report("p_bones.size() != vertex_count * 4");
	// A triangle that uses a point twice has no area but is valid, as all its indices are in range
	// and their number is divisible by three.
	server.canvas_item_add_triangle_array(item, { 0, 1, 1 }, triangle, none);
	EXPECT_EQ(static_cast<Item::CommandPolygon *>(find(item)->commands[0])->count, 3);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(CanvasDrawing, ReachesItemsWithLights) {
	Ref<Image> image(memnew(Image(20, 20, false, Image::FORMAT_L8)));
	const RID texture = server.texture_create_from_image(image);
	const auto add_light = [&](const char *p_name, const Vector2 &p_position) {
		const RID light = name(p_name, server.canvas_light_create());
		server.canvas_light_attach_to_canvas(light, canvas);
		server.canvas_light_set_texture(light, texture);
		server.canvas_light_set_transform(light, Transform2D(0, p_position));
		return light;
	};
	const RID lamp = add_light("lamp", Vector2(10, 10));
	const RID mask = add_light("mask", Vector2(90, 90));
	add_light("far", Vector2(200, 0));
	server.canvas_light_set_mode(mask, VisualServer::CANVAS_LIGHT_MODE_MASK);
	add_item("near", canvas);
	add_item("corner", canvas, Vector2(85, 85));
	// The texture is centered on its light, so lamp covers 0 to 20 and mask 80 to 100, while far
	// begins at 190 and is left out. The star marks the item that the mask light reaches.
	EXPECT_EQ(draw_items(), "0:near corner* +lamp +mask");
	// With another cull mask the light is still passed on but doesn't touch corner, so only the
	// star goes. The layer range takes lamp out altogether, as the canvas isn't on layers 1 to 5.
	server.canvas_light_set_item_cull_mask(mask, 2);
	server.canvas_light_set_layer_range(lamp, 1, 5);
	EXPECT_EQ(draw_items(), "0:near corner +mask");

	// Only what lies in its light can throw a shadow.
	server.canvas_light_set_shadow_enabled(lamp, true);
	const RID polygon = server.canvas_occluder_polygon_create();
	for (const float x : { 5.f, 50.f }) {
		const RID occluder = name(x == 5 ? "wall" : "tower", server.canvas_light_occluder_create());
		server.canvas_light_occluder_attach_to_canvas(occluder, canvas);
		server.canvas_light_occluder_set_polygon(occluder, polygon);
		server.canvas_light_occluder_set_transform(occluder, Transform2D(0, Vector2(x, 0)));
	}
	PoolVector<Vector2> shape;
	shape.push_back(Vector2(0, 0));
	shape.push_back(Vector2(1, 0));
	shape.push_back(Vector2(1, 1));
	// Both occluders were given the polygon while it was empty, so the shape must reach them
	// afterwards. Lamp covers 0 to 20: the wall at 5 is inside, the tower at 50 is not.
	server.canvas_occluder_polygon_set_shape(polygon, shape, true);
	EXPECT_EQ(draw_items(), "shadow wall 0:near corner +mask");
	server.free(polygon);
	EXPECT_EQ(draw_items(), "shadow 0:near corner +mask");
	server.free(canvas);
	server.free(lamp);
	EXPECT_EQ(draw_items(), "");
}

TEST_F(CanvasDrawing, KeepsShadowBuffersInSize) {
	// Logs a plus with the size for each new buffer and a minus for each release. A plain texture
	// stands in for the buffer, so that the base class can free it.
	struct : RasterizerStorageMemory {
		std::string log;
		RID canvas_light_shadow_buffer_create(int p_size) override {
			log += "+" + std::to_string(p_size);
			return texture_create();
		}
		bool free(const RID &p_rid) override {
			log += "-";
			return RasterizerStorageMemory::free(p_rid);
		}
	} storage;
	// This storage lives on the stack, so the global pointer must be set back before the test
	// ends. The checks in between don't return early, which keeps that certain.
	RasterizerStorage *previous = std::exchange(VSG::storage, &storage);
	const RID light = server.canvas_light_create();
	Reports reports;
	const Silence silence;
	server.canvas_light_set_shadow_enabled(light, false);
	server.canvas_light_set_shadow_enabled(light, true);
	server.canvas_light_set_shadow_enabled(light, true);
	// Sizes go up to the next power of two: 1500 becomes 2048, which the buffer has already, so
	// nothing is made. 3000 becomes 4096, and the old buffer is released before the new one is
	// created.
	server.canvas_light_set_shadow_buffer_size(light, 1500);
	server.canvas_light_set_shadow_buffer_size(light, 3000);
	EXPECT_TRUE(reports.empty());
	server.canvas_light_set_shadow_buffer_size(RID(), 31);
	EXPECT_EQ(reports.take(),
			"VisualServerCanvas::canvas_light_set_shadow_buffer_size: Condition \"p_size < 32 || p_size > 16384\" is true.");
	server.canvas_light_set_shadow_gradient_length(light, -0.5);
	EXPECT_TRUE(reports.has("p_length < 0"));
	// The light must go while this storage is still in place, or its last release wouldn't be
	// logged here.
	VSG::canvas->free(light);
	EXPECT_EQ(storage.log, "+2048-+4096-");
	VSG::storage = previous;
}
