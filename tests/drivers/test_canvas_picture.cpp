/*
 * Builds small 2D scenes through the visual server, draws them and compares single pixels with
 * colours worked out by hand. A test makes items, textures, materials and lights with the
 * fixture's helpers, adds draw commands to the items and hands a list of x, y and 0xRRGGBB to
 * expect_pixels. The two scenes built from random numbers pass an empty list, as they have no
 * colours known beforehand. The derived fixtures change project settings only while the shared
 * set-up runs and write them back before the first test, so the order inside their SetUpTestSuite
 * matters.
 */
#include "core/object/class_db.h"
#include "scene/textures/animated_texture.h"
#include "tests/canvas_picture.h"

#include <random>

INSTANTIATE_TEST_SUITE_P(GLES3, CanvasPicture, testing::Values(gl::Version::OPENGL_3_3));
INSTANTIATE_TEST_SUITE_P(GLES2, CanvasPicture, testing::Values(gl::Version::OPENGL_2_1));

TEST_P(CanvasPicture, draws_rectangles_in_their_order) {
	make_rect(Rect2(0, 0, 32, 64), Color(1, 0, 0));
	make_rect(Rect2(16, 0, 32, 32), Color(0, 0, 1));
	// Texels are 0xRRGGBBAA, row by row from the top. Stretched from 2 to 20 pixels each one
	// covers 10, so 45, 45 shows the first (green) and 55, 45 the second (yellow).
	const RID texture = make_texture(2, { 0x00FF00FF, 0xFFFF00FF, 0xFFFFFFFF, 0x808080FF });
	server.canvas_item_add_texture_rect(make_item(), Rect2(40, 40, 20, 20), texture);
	// Both rectangles cover 20, 8, and the later blue one has to win. At 20, 50 only the red one
	// is left, since the blue one ends at row 32.
	expect_pixels({ { 4, 4, 0xFF0000 }, { 20, 8, 0x0000FF }, { 20, 50, 0xFF0000 }, { 60, 4, 0 }, { 45, 45, 0x00FF00 }, { 55, 45, 0xFFFF00 },
			{ 45, 55, 0xFFFFFF }, { 55, 55, 0x808080 } });
}

// Drivers that flicker get rectangles in another way. Whole pixels stay where they are.
class CanvasWithWorkaround : public CanvasPicture {
protected:
	// GoogleTest calls this static method once for the suite, and it hides the one of the base
	// class, which therefore has to be called by name. The settings must be in place before that
	// call. They are written back as fixed values, not as what was read before, so these have to
	// agree with what the other suites expect.
	static void SetUpTestSuite() {
		ProjectSettings *settings = ProjectSettings::get_singleton();
		settings->set("rendering/batching/options/use_batching", false);
		settings->set("rendering/2d/options/use_nvidia_rect_flicker_workaround", true);
		settings->set("rendering/2d/snapping/use_gpu_pixel_snap", true);
		CanvasPicture::SetUpTestSuite();
		settings->set("rendering/batching/options/use_batching", true);
		settings->set("rendering/2d/options/use_nvidia_rect_flicker_workaround", false);
		settings->set("rendering/2d/snapping/use_gpu_pixel_snap", false);
	}
};

INSTANTIATE_TEST_SUITE_P(GLES3, CanvasWithWorkaround, testing::Values(gl::Version::OPENGL_3_3));

TEST_P(CanvasPicture, turns_textures_as_they_are_asked_to) { expect_turned_textures(); }
TEST_P(CanvasWithWorkaround, turns_textures_as_they_are_asked_to) { expect_turned_textures(); }

TEST_P(CanvasPicture, keeps_neighbours_out_of_regions_that_want_it) {
	// A region of one blue and one green pixel, with red all around.
	constexpr uint32_t RED = 0xFF0000FF, GREEN = 0x00FF00FF, BLUE = 0x0000FFFF;
	// Four texels wide and three rows high, with blue at 1, 1 and green at 2, 1. The filter flag
	// matters: without blending between texels no red could get into the region, and there would
	// be nothing to keep out.
	const RID texture =
			make_texture(4, { RED, RED, RED, RED, RED, BLUE, GREEN, RED, RED, RED, RED, RED }, VisualServer::TEXTURE_FLAG_FILTER);
	// Draws the same region twice into one item, at the given place with the filter clip and 32
	// pixels lower without it. The switch holds for the commands added after it, so both kinds can
	// live in one item.
	const auto add = [&](const Rect2 &p_rect, bool p_transpose = false) {
		const RID item = make_item();
		server.canvas_item_set_filter_clip(item, true);
		server.canvas_item_add_texture_rect_region(item, p_rect, texture, Rect2(1, 1, 2, 1), Color(1, 1, 1), p_transpose);
		server.canvas_item_set_filter_clip(item, false);
		server.canvas_item_add_texture_rect_region(
				item, Rect2(p_rect.position + Vector2(0, 32), p_rect.size), texture, Rect2(1, 1, 2, 1), Color(1, 1, 1), p_transpose);
		return item;
	};
	add(Rect2(0, 0, 16, 16));
	// A negative width mirrors the picture but leaves it where it is: it still fills columns 16 to
	// 31, now with green on the left.
	add(Rect2(16, 0, -16, 16));
	// Transposed, the region's two texels lie above each other, so blue is expected in the upper
	// half and green in the lower one.
	add(Rect2(32, 0, 16, 16), true);
	// Whoever works with coordinates gets the usual ones.
	server.canvas_item_set_material(add(Rect2(48, 0, 16, 16)), make_material("void fragment() { COLOR = texture(TEXTURE, UV); }"));
	// Sixteen pixels show two texels, so the middle of pixel 3 lies at 3.5 / 8 = 0.4375 texels.
	// That is before the middle of the blue texel at 0.5, where plain filtering would mix in red.
	// With the clip it has to be pure blue.
	expect_pixels({ { 0, 0, 0x0000FF }, { 3, 15, 0x0000FF }, { 15, 8, 0x00FF00 }, { 16, 0, 0x00FF00 }, { 31, 15, 0x0000FF },
			{ 32, 0, 0x0000FF }, { 47, 3, 0x0000FF }, { 32, 15, 0x00FF00 }, { 47, 12, 0x00FF00 } });
	const Ref<Image> picture = draw();
	picture->lock();
	// Here red must get in: at the first place because the material samples by itself, at the
	// others because the clip is off. The first pixel's middle is 0.0625 texels inside the region,
	// so the red neighbour weighs 0.5 - 0.0625 = 0.4375, just above the limit of 0.4.
	for (const Vector2i &place : { Vector2i(48, 8), Vector2i(0, 40), Vector2i(16, 40), Vector2i(40, 32) }) {
		EXPECT_GT(picture->get_pixel(place.x, place.y).r, 0.4) << place.x << ", " << place.y;
	}
	picture->unlock();
}

// The program moves all vertices to whole pixels.
class CanvasWithSnapping : public CanvasPicture {
protected:
	// The same pattern as in the fixture above: set, run the shared set-up, set back. Batching
	// stays as it is here.
	static void SetUpTestSuite() {
		ProjectSettings::get_singleton()->set("rendering/2d/snapping/use_gpu_pixel_snap", true);
		CanvasPicture::SetUpTestSuite();
		ProjectSettings::get_singleton()->set("rendering/2d/snapping/use_gpu_pixel_snap", false);
	}
};

INSTANTIATE_TEST_SUITE_P(GLES3, CanvasWithSnapping, testing::Values(gl::Version::OPENGL_3_3));

TEST_P(CanvasWithSnapping, stretches_regions_without_neighbours_evenly) {
	constexpr uint32_t RED = 0xFF0000FF, GREEN = 0x00FF00FF, BLUE = 0x0000FFFF;
	const RID texture = make_texture(4, { RED, BLUE, GREEN, RED }, VisualServer::TEXTURE_FLAG_FILTER);
	const RID item = make_item();
	server.canvas_item_set_filter_clip(item, true);
	server.canvas_item_add_texture_rect_region(item, Rect2(0, 0, 6, 4), texture, Rect2(1, 0, 2, 1));
	// Six pixels show two texels. The middle of pixel 2 lies at 2.5 / 3 = 0.833 texels, a third of
	// the way from blue (0.5) to green (1.5), which gives 0x55 green and 0xAA blue. Pixel 0 lies
	// at 0.167 and is held at pure blue.
	expect_pixels({ { 0, 0, 0x0000FF }, { 2, 2, 0x0055AA }, { 3, 2, 0x00AA55 }, { 5, 3, 0x00FF00 } });
}

TEST_P(CanvasPicture, draws_all_shapes) {
	const RID item = make_item();
	const Color red(1, 0, 0);
	const Color green(0, 1, 0);
	const Color blue(0, 0, 1);
	// Six wide around row 4, so it covers rows 1 to 6 and ends at column 16. The black pixel at
	// 18, 2 checks that end, and also that the circle beside it does not fill its corners.
	server.canvas_item_add_line(item, Vector2(0, 4), Vector2(16, 4), red, 6);
	// A line without a width is one pixel thin. The halves put it through the middles of row 10,
	// so that rounding can't move it to a neighbouring row.
	server.canvas_item_add_line(item, Vector2(0.5, 10.5), Vector2(16.5, 10.5), green);
	server.canvas_item_add_circle(item, Vector2(24, 8), 7, blue);
	server.canvas_item_add_polygon(item, { Vector2(32, 0), Vector2(47, 0), Vector2(47, 15), Vector2(32, 15) }, { green });
	// Three points make a triangle, whose long side runs from 48, 0 to 64, 16. So 60, 4 is inside
	// and 52, 12 is not.
	server.canvas_item_add_primitive(
			item, { Vector2(48, 0), Vector2(64, 0), Vector2(64, 16) }, { red, red, red }, Vector<Vector2>(), RID());
	server.canvas_item_add_polyline(item, { Vector2(0, 24), Vector2(8, 24), Vector2(16, 24) }, { red, red, red }, 8);
	// Points are taken in pairs, as separate lines: the first two give the green one, the last two
	// the blue one. Nothing joins them.
	server.canvas_item_add_multiline(
			item, { Vector2(16, 20.5), Vector2(31, 20.5), Vector2(16, 26.5), Vector2(31, 26.5) }, { green, green, blue, blue });
	// Red corners, green sides and a blue middle, which is left out once.
	const RID frame =
			make_texture(3, { 0xFF0000FF, 0x00FF00FF, 0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0x00FF00FF, 0xFF0000FF, 0x00FF00FF, 0xFF0000FF });
	// The margins of one texel stay one pixel wide while the rest stretches, so red is only in the
	// outermost corners, such as 32, 16 and 46, 30. The empty source rectangle stands for the
	// whole texture.
	server.canvas_item_add_nine_patch(item, Rect2(32, 16, 15, 15), Rect2(), frame, Vector2(1, 1), Vector2(1, 1));
	server.canvas_item_add_nine_patch(item, Rect2(48, 16, 15, 15), Rect2(), frame, Vector2(1, 1), Vector2(1, 1),
			VisualServer::NINE_PATCH_STRETCH, VisualServer::NINE_PATCH_STRETCH, false);
	server.canvas_item_add_nine_patch(item, Rect2(0, 32, 14, 14), Rect2(0, 0, 3, 3), frame, Vector2(1, 1), Vector2(1, 1),
			VisualServer::NINE_PATCH_TILE, VisualServer::NINE_PATCH_TILE_FIT);
	expect_pixels({ { 8, 4, 0xFF0000 }, { 8, 10, 0x00FF00 }, { 24, 8, 0x0000FF }, { 24, 13, 0x0000FF }, { 18, 2, 0 }, { 40, 8, 0x00FF00 },
			{ 60, 4, 0xFF0000 }, { 52, 12, 0 }, { 8, 21, 0xFF0000 }, { 8, 29, 0 }, { 24, 20, 0x00FF00 }, { 24, 26, 0x0000FF },
			{ 32, 16, 0xFF0000 }, { 40, 16, 0x00FF00 }, { 40, 24, 0x0000FF }, { 46, 30, 0xFF0000 }, { 46, 24, 0x00FF00 },
			{ 48, 16, 0xFF0000 }, { 56, 24, 0 }, { 62, 24, 0x00FF00 }, { 0, 32, 0xFF0000 }, { 7, 39, 0x0000FF } });
}

TEST_P(CanvasPicture, places_items_and_their_commands) {
	const RID parent = make_item();
	server.canvas_item_set_transform(parent, Transform2D(0, Vector2(16, 16)));
	const RID child = make_rect(Rect2(0, 0, 8, 4), Color(1, 0, 0), parent);
	// A quarter turn sends x downwards and y to the left. Together with the parent, a point x, y
	// of the child lands on 24 - y, 16 + x, so its red rectangle covers columns 20 to 23 and rows
	// 16 to 23.
	server.canvas_item_set_transform(child, Transform2D(Math_PI / 2, Vector2(8, 0)));
	// Applies to the commands that follow, inside the item's own transform. A point x, y now lands
	// on 24 - 2y, 26 + 2x, which puts the circle's centre 8, 2 on 20, 42.
	server.canvas_item_add_set_transform(child, Transform2D(2, 0, 0, 2, 10, 0));
	server.canvas_item_add_rect(child, Rect2(0, 0, 4, 4), Color(0, 1, 0));
	// The program takes over here.
	server.canvas_item_add_circle(child, Vector2(8, 2), 2, Color(0, 0, 1));
	server.canvas_item_add_rect(child, Rect2(10, 0, 4, 4), Color(1, 1, 0));
	// A command's transform replaces the one before instead of adding to it, so the identity leads
	// back to the item's own. The white rectangle then lands on columns 28 to 31 and rows 16 to
	// 19.
	server.canvas_item_add_set_transform(child, Transform2D());
	server.canvas_item_add_rect(child, Rect2(0, -8, 4, 4), Color(1, 1, 1));
	expect_pixels({ { 22, 20, 0xFF0000 }, { 20, 30, 0x00FF00 }, { 20, 42, 0x0000FF }, { 20, 50, 0xFFFF00 }, { 30, 18, 0xFFFFFF } });
}

TEST_P(CanvasPicture, clips_to_bounds_unless_told_otherwise) {
	const RID parent = make_rect(Rect2(8, 8, 24, 16), Color(1, 0, 0));
	// What hangs below the parent is cut to the bounds of the parent's own drawing, columns 8 to
	// 31 and rows 8 to 23. That is why the green child is missing at 4, 4 but present at 12, 12.
	server.canvas_item_set_clip(parent, true);
	make_rect(Rect2(0, 0, 16, 16), Color(0, 1, 0), parent);
	const RID outgoing = make_rect(Rect2(24, 16, 16, 16), Color(0, 0, 1), parent);
	// Lifts the clip only for the commands up to the matching false. Of the two white squares,
	// both outside the bounds, just the one at 48, 16 may show.
	server.canvas_item_add_clip_ignore(outgoing, true);
	server.canvas_item_add_rect(outgoing, Rect2(48, 16, 8, 8), Color(1, 1, 1));
	server.canvas_item_add_clip_ignore(outgoing, false);
	server.canvas_item_add_rect(outgoing, Rect2(48, 32, 8, 8), Color(1, 1, 1));
	// This one hangs on the canvas and not on the parent, so the clip must be over by the time it
	// is drawn.
	make_rect(Rect2(0, 40, 16, 16), Color(1, 1, 0));
	const std::vector<Pixel> pixels = { { 4, 4, 0 }, { 12, 12, 0x00FF00 }, { 20, 20, 0xFF0000 }, { 28, 20, 0x0000FF }, { 36, 28, 0 },
		{ 52, 20, 0xFFFFFF }, { 52, 36, 0 }, { 4, 44, 0xFFFF00 } };
	expect_pixels(pixels);
}

TEST_P(CanvasPicture, blends_as_materials_say) {
	make_rect(Rect2(0, 0, 64, 16), Color(0.4, 0.4, 0.4));
	const char *MODES[] = { "blend_mix", "blend_add", "blend_sub", "blend_mul", "blend_premul_alpha", "blend_disabled" };
	for (int i = 0; i < 6; ++i) {
		const RID item = make_rect(Rect2(i * 10, 0, 10, 32), Color(0.8, 0.2, 0, 0.5));
		server.canvas_item_set_material(item, make_material((String("render_mode ") + MODES[i] + ";").utf8().get_data()));
	}
	// With a source of 0.8 at half alpha over 0.4, red becomes 0.4 + 0.2 = 0.6 (0x99) when mixed,
	// 0.4 + 0.4 = 0.8 (0xCC) when added, 0 when subtracted, 0.32 (0x51) when multiplied and 0.8 +
	// 0.2 = 1 when premultiplied. The disabled mode is expected to look like mixing. Row 24 shows
	// the same over black.
	expect_pixels({ { 5, 8, 0x994C33 }, { 15, 8, 0xCC7F66 }, { 25, 8, 0x004C66 }, { 35, 8, 0x511400 }, { 45, 8, 0xFF6633 },
			{ 55, 8, 0x994C33 }, { 5, 24, 0x661900 }, { 35, 24, 0 }, { 45, 24, 0xCC3300 } });
}

TEST_P(CanvasPicture, colours_what_hangs_below) {
	server.canvas_set_modulate(canvas, Color(1, 0.6, 1));
	const RID parent = make_rect(Rect2(0, 0, 16, 16), Color(1, 1, 1));
	server.canvas_item_set_modulate(parent, Color(0.6, 1, 1));
	// Colours only the parent itself, while its modulate and that of the canvas also reach the
	// child. The parent becomes 0.6, 0.6, 0 and the child 0.6, 0.6, 1. The sibling gets the canvas
	// colour alone.
	server.canvas_item_set_self_modulate(parent, Color(1, 1, 0));
	make_rect(Rect2(16, 0, 16, 16), Color(1, 1, 1), parent);
	make_rect(Rect2(32, 0, 16, 16), Color(1, 0, 1));
	// Of a distance field only the shape counts.
	const RID shape = make_item();
	// Only alpha decides here: 0xFF is inside the shape and 0x40 is outside. The texture's red
	// must not show, the left half is white times the canvas colour.
	server.canvas_item_add_texture_rect(shape, Rect2(0, 16, 32, 16), make_texture(2, { 0xFF0000FF, 0xFF000040 }));
	server.canvas_item_set_distance_field_mode(shape, true);
	expect_pixels({ { 8, 8, 0x999900 }, { 24, 8, 0x9999FF }, { 40, 8, 0xFF00FF }, { 8, 24, 0xFF99FF }, { 24, 24, 0 } });
}

TEST_P(CanvasPicture, gives_materials_what_they_ask_for) {
	make_rect(Rect2(0, 0, 64, 16), Color(1, 0.4, 0));
	const RID texture = make_texture(1, { 0xFF8000FF });
	// Places count through a grid of four columns with cells of 16 pixels, so place 6 is at 32,
	// 16. Where the material doesn't change it, a cell shows texture times modulate: 1 * 0.4, 0.5
	// and 0, which is 0x668000.
	const auto add = [&](int p_place, const char *p_code) {
		const RID item = make_item();
		server.canvas_item_add_texture_rect(item, Rect2(p_place % 4 * 16, p_place / 4 * 16, 16, 16), texture);
		server.canvas_item_set_modulate(item, Color(0.4, 1, 1));
		const RID material = make_material(p_code);
		server.canvas_item_set_material(item, material);
		return material;
	};
	// The screen as it was before them, whatever they draw over.
	add(0, "void fragment() { COLOR = textureLod(SCREEN_TEXTURE, SCREEN_UV, 0.0).bgra; }");
	add(1, "void fragment() { COLOR = vec4(SCREEN_UV.x > 0.5 ? 1.0 : 0.0, FRAGCOORD.x < 32.0 ? 1.0 : 0.0, 0.0, 1.0); }");
	const RID tinted =
			add(4, "uniform vec4 tint; uniform sampler2D other : hint_black; void fragment() { COLOR = tint + texture(other, UV); }");
	server.material_set_param(tinted, "tint", Color(0, 0, 1));
	server.material_set_param(tinted, "other", make_texture(1, { 0x00FF00FF }));
	// Its sampler gets no parameter and has to fall back to black. Green here would mean that the
	// texture of the material before was still bound.
	add(5, "uniform sampler2D other : hint_black; void fragment() { COLOR = texture(other, UV) + vec4(0.0, 0.0, 1.0, 0.0); }");
	// A shader that reads MODULATE applies it itself. Red must be 0.4 (0x66), for a second
	// multiplication would leave 0.16. The texture is one texel wide, so its pixel size is 1 and
	// blue is full.
	add(6, "void fragment() { COLOR = vec4(MODULATE.r, texture(TEXTURE, UV).g, TEXTURE_PIXEL_SIZE.x, 1.0); }");
	add(7, "void vertex() { VERTEX = vec2(48.0, 16.0) + (VERTEX - vec2(48.0, 16.0)) * 0.5; }");
	add(8, "render_mode skip_vertex_transform; void vertex() { VERTEX = (WORLD_MATRIX * vec4(VERTEX + 16.0, 0.0, 1.0)).xy; }");
	{
		const Silence silence;
		// This code lacks a semicolon and doesn't compile. The item then has to stay empty, hence
		// the 0 at 24, 40. The draw below belongs in the same block, while the Silence still
		// exists.
		add(9, "void fragment() { COLOR = vec4(1.0) }");
		draw();
	}
	expect_pixels({ { 8, 8, 0x0066FF }, { 24, 8, 0x00FF00 }, { 8, 24, 0x00FFFF }, { 24, 24, 0x0000FF }, { 40, 24, 0x6680FF },
			{ 50, 18, 0x668000 }, { 60, 28, 0 }, { 8, 40, 0 }, { 24, 56, 0x668000 }, { 24, 40, 0 } });
}

TEST_P(CanvasPicture, lights_add_subtract_and_mix) {
	make_rect(Rect2(0, 0, 64, 32), Color(0.4, 0.2, 0.2));
	server.canvas_light_set_color(make_light(Vector2(8, 8), 12), Color(1, 0.5, 1));
	// Half the energy takes away a quarter of what is there and not half: 0.4 falls to 0.3 (0x4C)
	// and 0.2 to 0.15 (0x26).
	server.canvas_light_set_energy(make_light(Vector2(24, 8), 12, VisualServer::CANVAS_LIGHT_MODE_SUB), 0.5);
	// The item lit by this colour is 0.2 in all channels. Its alpha mixes that half and half with
	// the unlit 0.4, 0.2, 0.2, which gives 0.3, 0.2, 0.2.
	server.canvas_light_set_color(make_light(Vector2(40, 8), 12, VisualServer::CANVAS_LIGHT_MODE_MIX), Color(0.5, 1, 1, 0.5));
	// Lights pass by what shares no bit with them, or lies too high.
	const RID far = make_rect(Rect2(0, 32, 32, 32), Color(0.4, 0.2, 0.2));
	server.canvas_item_set_z_index(far, 5);
	const RID foreign = make_rect(Rect2(32, 32, 32, 32), Color(0.4, 0.2, 0.2));
	server.canvas_item_set_light_mask(foreign, 2);
	for (const int x : { 8, 40 }) {
		// One of these lights shines on each of the two lower rectangles. The left one has z 5,
		// above the range, and the right one has mask 2, so both have to keep their unlit colour.
		server.canvas_light_set_z_range(make_light(Vector2(x, 40), 12), -4, 4);
	}
	expect_pixels({ { 8, 8, 0xCC4C66 }, { 24, 8, 0x4C2626 }, { 40, 8, 0x4C3333 }, { 56, 8, 0x663333 }, { 8, 40, 0x663333 },
			{ 40, 40, 0x663333 } });
}

// Joining and reordering must never show.
TEST_P(CanvasPicture, looks_the_same_in_batches) {
	// The fixed seed gives the same row of numbers in each run, so a failing scene can be drawn
	// again.
	std::minstd_rand random(7);
	const auto pick = [&random](int p_count) { return int(random() % p_count); };
	const RID textures[] = { RID(), make_texture(2, { 0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFFFFFF }),
		make_texture(2, { 0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFFFF40 }), make_texture(1, { 0x8080FFFF }) };
	const RID materials[] = { RID(), RID(), RID(), make_material("void fragment() { COLOR = vec4(COLOR.brg, COLOR.a); }"),
		make_material("void vertex() { VERTEX += vec2(3.0, 0.0); }"), make_material("render_mode blend_add;"),
		make_material("void fragment() { COLOR = texture(SCREEN_TEXTURE, SCREEN_UV).gbra; }"),
		make_material("void vertex() { VERTEX = (EXTRA_MATRIX * vec4(VERTEX, 0.0, 1.0)).yx; }") };
	for (int scene = 0; scene < 12; ++scene) {
		std::vector<RID> items;
		for (int i = 0; i < 60; ++i) {
			const RID item = server.canvas_item_create();
			items.push_back(item);
			// About one item in four hangs below an earlier one. The test for i > 0 comes first
			// because pick(0) would divide by zero, and pick(i) stays below i, so an item can't
			// become its own parent.
			server.canvas_item_set_parent(item, i > 0 && pick(4) == 0 ? items[pick(i)] : canvas);
			server.canvas_item_set_material(item, materials[scene % 2 ? 0 : pick(std::size(materials))]);
			server.canvas_item_set_z_index(item, pick(8) == 0 ? pick(3) - 1 : 0);
			if (pick(4) == 0) {
				server.canvas_item_set_self_modulate(item, Color(pick(5) * 0.25, 1, 1, pick(3) * 0.5));
			}
			if (pick(4) == 0) {
				// Swaps the axes, which is a mirroring with 1 and a quarter turn with -1. Either
				// way whole pixels land on whole pixels.
				server.canvas_item_set_transform(item, Transform2D(0, pick(2) ? 1 : -1, 1, 0, pick(16), pick(16)));
			}
			server.canvas_item_set_clip(item, pick(10) == 0);
			// The limit is rolled anew in each round, which gives one to three commands per item.
			for (int j = 0; j <= pick(3); ++j) {
				// No pixel's middle lies between two of a texture.
				const Rect2 rect(pick(56), pick(56), 2 + pick(8) * 2, 2 + pick(8) * 2);
				const Color color(pick(5) * 0.25, pick(5) * 0.25, pick(5) * 0.25, pick(4) ? 1 : 0.5);
				const RID &texture = textures[pick(3)];
				// Seven of the eleven numbers have cases of their own. The other four all draw
				// textured rectangles, the commonest command here.
				switch (pick(11)) {
					case 0: server.canvas_item_add_rect(item, rect, color); break;
					case 1:
						server.canvas_item_add_polygon(
								item, { rect.position, Vector2(rect.get_end().x, rect.position.y), rect.get_end() }, { color });
						break;
					case 2:
						server.canvas_item_add_line(item, rect.position + Vector2(0.5, 0.5),
								Vector2(rect.get_end().x, rect.position.y) + Vector2(0.5, 0.5), color);
						break;
					case 3: server.canvas_item_add_set_transform(item, Transform2D(0, Vector2(pick(8), pick(8)))); break;
					case 4: server.canvas_item_add_circle(item, rect.position, 5, color); break;
					case 5:
						server.canvas_item_add_line(item, rect.position, rect.get_end() - Vector2(0, pick(9)), color, 2 + pick(3));
						break;
					case 6: {
						Vector<Vector2> points;
						// This limit too is rolled in each round: at least 4 points, at most 24.
						for (int k = 0; k < 4 + pick(3) * 10; ++k) {
							points.push_back(Vector2(pick(56), pick(56)));
						}
						const Vector<Color> colors{ color };
						if (pick(4)) {
							server.canvas_item_add_polyline(item, points, colors, 1 + pick(3), pick(4) == 0);
						} else {
							server.canvas_item_add_multiline(item, points, colors);
						}
						break;
					}
					default: server.canvas_item_add_texture_rect(item, rect, texture, false, color, pick(4) == 0); break;
				}
			}
		}
		SCOPED_TRACE(scene);
		expect_pixels({});
		// Parents were made before their children, so freeing from the back removes children
		// first. The items must be gone before the next scene, which draws on the same canvas.
		while (!items.empty()) {
			server.free(items.back());
			items.pop_back();
		}
		if (HasFailure()) {
			break;
		}
	}
}

TEST_P(CanvasPicture, lights_throw_shadows) {
	make_rect(Rect2(0, 0, 64, 64), Color(0.4, 0.4, 0.4));
	const RID light = make_light(Vector2(32, 32), 60);
	server.canvas_light_set_shadow_enabled(light, true);
	server.canvas_light_set_shadow_buffer_size(light, 256);
	// A wall on each side but the left one, which only one of both sides can see.
	const RID shape = keep(server.canvas_occluder_polygon_create());
	PoolVector<Vector2> line;
	line.push_back(Vector2(-8, -10));
	line.push_back(Vector2(8, -10));
	server.canvas_occluder_polygon_set_shape_as_lines(shape, line);
	for (int i = 0; i < 3; ++i) {
		const RID occluder = keep(server.canvas_light_occluder_create());
		server.canvas_light_occluder_attach_to_canvas(occluder, canvas);
		server.canvas_light_occluder_set_polygon(occluder, shape);
		server.canvas_light_occluder_set_transform(occluder, Transform2D(i * Math_PI / 2, Vector2(32, 32)));
	}
	constexpr uint32_t LIT = 0xCCCCCC, DARK = 0x666666;
	// The light doubles 0.4 to 0.8, and behind a wall 0.4 remains. At 12, 12 it is lit, because
	// the way there crosses the height of the upper wall 10 to the left, past its end at 8.
	expect_pixels(
			{ { 32, 28, LIT }, { 32, 10, DARK }, { 54, 32, DARK }, { 32, 54, DARK }, { 10, 32, LIT }, { 12, 12, LIT }, { 36, 32, LIT } });
	for (int filter = VisualServer::CANVAS_LIGHT_FILTER_PCF3; filter <= VisualServer::CANVAS_LIGHT_FILTER_PCF13; ++filter) {
		server.canvas_light_set_shadow_filter(light, VisualServer::CanvasLightShadowFilter(filter));
		expect_pixels({ { 32, 28, LIT }, { 32, 6, DARK }, { 10, 32, LIT } });
	}
	// The edge is soft, and far behind it all is dark.
	server.canvas_light_set_shadow_gradient_length(light, 0.2);
	expect_pixels({ { 32, 28, LIT }, { 32, 3, DARK }, { 10, 32, LIT } });
}

TEST_P(CanvasPicture, lights_see_which_way_normals_point) {
	// Towards the right. Light from there is bright, from the left there is none.
	const RID texture = make_texture(1, { 0xFFFFFFFF });
	// Red 0xFF means x = 1, and 0x80 in the others means about 0, so this normal points right
	// along the texture.
	const RID normals = make_texture(1, { 0xFF8080FF });
	const auto add = [&](const Vector2 &p_place, real_t p_angle, const Rect2 &p_rect) {
		const RID item = make_item();
		server.canvas_item_set_transform(item, Transform2D(p_angle, p_place));
		server.canvas_item_add_texture_rect(item, p_rect, texture, false, Color(0.2, 0.2, 0.2), false, normals);
	};
	server.canvas_light_set_energy(make_light(Vector2(32, 32), 64), 0.99);
	add(Vector2(8, 32), 0, Rect2(-4, -4, 8, 8));
	add(Vector2(56, 32), 0, Rect2(-4, -4, 8, 8));
	// Mirrored, and turned round.
	add(Vector2(46, 32), 0, Rect2(-4, -4, -8, 8));
	// Turning the item must turn its normals as well. After half a turn they point left, away from
	// the light, so this item stays dark although it is on the left side. A quarter turn points
	// them down, which lights the item above the light and not the one below.
	add(Vector2(20, 32), Math_PI, Rect2(-4, -4, 8, 8));
	add(Vector2(32, 8), Math_PI / 2, Rect2(-4, -4, 8, 8));
	add(Vector2(32, 56), Math_PI / 2, Rect2(-4, -4, 8, 8));
	constexpr uint32_t LIT = 0x656565, DARK = 0x333333;
	expect_pixels({ { 8, 32, LIT }, { 56, 32, DARK }, { 46, 32, LIT }, { 20, 32, DARK }, { 32, 8, LIT }, { 32, 56, DARK } });
}

TEST_P(CanvasPicture, lights_look_the_same_in_batches) {
	std::minstd_rand random(3);
	const auto pick = [&random](int p_count) { return int(random() % p_count); };
	const RID texture = make_texture(2, { 0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFFFFFF });
	const RID normals = make_texture(2, { 0xFF8080FF, 0x80FF80FF, 0x8080FFFF, 0x008080FF });
	const RID materials[] = { RID(), RID(), make_material("void light() { LIGHT = vec4(LIGHT_UV, 1.0, 1.0); }"),
		make_material("render_mode light_only;"), make_material("render_mode unshaded;"),
		make_material("void fragment() { NORMAL = vec3(0.6, 0.0, 0.8); }") };
	server.canvas_set_modulate(canvas, Color(0.5, 0.75, 1));
	for (int scene = 0; scene < 8; ++scene) {
		std::vector<RID> made;
		for (int i = 0; i < 4; ++i) {
			made.push_back(server.canvas_light_create());
			server.canvas_light_attach_to_canvas(made.back(), canvas);
			server.canvas_light_set_texture(made.back(), texture);
			server.canvas_light_set_scale(made.back(), 8 + pick(16));
			server.canvas_light_set_height(made.back(), pick(20));
			server.canvas_light_set_transform(made.back(), Transform2D(0, Vector2(pick(64), pick(64))));
			server.canvas_light_set_mode(made.back(), VisualServer::CanvasLightMode(pick(4)));
			// Masks run from 1 to 3 for lights and items alike. 1 and 2 share no bit and pass each
			// other by, while 3 meets both.
			server.canvas_light_set_item_cull_mask(made.back(), 1 + pick(3));
			if (scene % 2) {
				server.canvas_light_set_z_range(made.back(), VisualServer::CANVAS_ITEM_Z_MIN, VisualServer::CANVAS_ITEM_Z_MAX);
			}
		}
		for (int i = 0; i < 40; ++i) {
			const RID item = server.canvas_item_create();
			made.push_back(item);
			server.canvas_item_set_parent(item, canvas);
			server.canvas_item_set_light_mask(item, 1 + pick(3));
			server.canvas_item_set_z_index(item, pick(3));
			// The first four scenes do without materials, so a failure there comes from lights,
			// normals or order alone.
			server.canvas_item_set_material(item, materials[scene < 4 ? 0 : pick(std::size(materials))]);
			server.canvas_item_set_self_modulate(item, Color(1, 0.5 + pick(2) * 0.5, 1));
			server.canvas_item_set_transform(item, Transform2D(pick(4) * Math_PI / 2, Vector2(pick(64), pick(64))));
			const Rect2 rect(-8, -8, 8 + pick(4) * 2, 8 + pick(4) * 2);
			const Color color(1, pick(5) * 0.25, 1, pick(4) ? 1 : 0.5);
			if (pick(4) == 0) {
				server.canvas_item_add_polygon(item, { rect.position, Vector2(0, -8), rect.get_end() }, { color });
			} else {
				server.canvas_item_add_texture_rect(item, rect, texture, false, color, false, pick(2) ? normals : RID());
			}
		}
		SCOPED_TRACE(scene);
		expect_pixels({});
		for (const RID &rid : made) {
			server.free(rid);
		}
		if (HasFailure()) {
			break;
		}
	}
}

// Whoever draws only what has changed sees them move all the same.
TEST_P(CanvasPicture, animated_textures_ask_for_the_next_frame) {
	ClassDB::register_virtual_class<VisualServer>();
	ClassDB::register_class<AnimatedTexture>();
	const Ref<AnimatedTexture> texture(memnew(AnimatedTexture));
	const Ref<ImageTexture> frame(memnew(ImageTexture));
	frame->create_from_image(Ref<Image>(memnew(Image(2, 2, false, Image::FORMAT_RGBA8))));
	texture->set_frame_texture(0, frame);
	const RID item = make_item();
	// The empty item comes first and shows that drawing by itself leaves nothing changed. Only
	// then does a change reported after a draw prove that the texture has asked for another frame.
	for (const bool is_shown : { false, true }) {
		server.canvas_item_clear(item);
		if (is_shown) {
			texture->draw(item, Point2(8, 8));
		}
		for (const bool is_batched : { false, true }) {
			draw(is_batched);
			EXPECT_EQ(server.has_changed(), is_shown);
		}
	}
}

TEST_P(CanvasPicture, single_channels_are_red) {
	const RID material = make_material("void fragment() { COLOR = vec4(vec3(texture(TEXTURE, UV).r), 1.0); }");
	int x = 0;
	// Eight bits and floats must read alike: the shader spreads red over all channels, and 0.8
	// comes out as 0xCC for both.
	for (const Image::Format format : { Image::FORMAT_R8, Image::FORMAT_RF }) {
		const Ref<Image> image(memnew(Image(1, 1, false, format)));
		image->fill(Color(0.8, 0, 0));
		const RID texture = keep(server.texture_create());
		server.texture_allocate(texture, 1, 1, 0, format, VisualServer::TEXTURE_TYPE_2D, 0);
		server.texture_set_data(texture, image);
		const RID item = make_item();
		server.canvas_item_set_material(item, material);
		server.canvas_item_add_texture_rect(item, Rect2(x, 0, 16, 16), texture);
		x += 16;
	}
	expect_pixels({ { 8, 8, 0xCCCCCC }, { 24, 8, 0xCCCCCC } });
}
