/*
 * Checks what surrounds the drawing of a scene: reading back screen and depth, flipping,
 * transparency, backgrounds, and contents kept from the frame before. Tests set up the viewport or
 * environment, draw, and compare pixels counted from the top left. Where flipping matters they go
 * through draw_flipped, which turns the picture back, so one set of expected pixels serves both
 * directions.
 */
#include "servers/camera/camera_feed.h"
#include "tests/scene_view.h"

using VS = VisualServer;

// What a view is drawn into, and what is there before.
class SceneTargets : public SceneView {
protected:
	const RID red = make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }");

	// The picture is upright, however the target keeps it.
	void draw_flipped(bool p_is_flipped) {
		server.viewport_set_vflip(viewport, p_is_flipped);
		draw();
		if (p_is_flipped) {
			// The picture is unlocked while its rows are swapped, and left locked again as it was
			// found, ready for reading pixels.
			picture->unlock();
			picture->flip_y();
			picture->lock();
		}
	}
};
SCENE_VIEW_TESTS(SceneTargets);

TEST_P(SceneTargets, let_materials_read_the_picture_and_its_depths) {
	add_cube(red, Vector3(-2, 0, -3));
	// step gives 1 where the depth is at most 0.999, so blue marks places with something behind
	// the glass. The empty background has depth 1 and gets none.
	const RID glass = make_material("render_mode unshaded; void fragment() { ALBEDO = textureLod(SCREEN_TEXTURE, SCREEN_UV, 0.0).rgb * 0.5"
									" + vec3(0.0, 0.0, step(texture(DEPTH_TEXTURE, SCREEN_UV).r, 0.999)); }");
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(2, 2, 0.1)), Vector3()), glass);
	for (const VS::ViewportMSAA msaa : { VS::VIEWPORT_MSAA_DISABLED, VS::VIEWPORT_MSAA_4X }) {
		server.viewport_set_msaa(viewport, msaa);
		draw();
		// Half of the red cube plus blue. Beside the cube there is neither color nor a nearer
		// depth, so the next pixel is black. With MSAA the samples must be resolved before the
		// glass can read them.
		expect_color(20, 32, shown(Color(0.5, 0, 1)));
		expect_color(44, 32, Color(0, 0, 0));
	}
}

TEST_P(SceneTargets, have_the_same_places_for_materials_when_flipped) {
	add_cube(red, Vector3(0, 1, 0));
	// Covers the view, and shows what lies above.
	add_cube(make_material(
			"render_mode unshaded, depth_test_disable; void vertex() { POSITION = vec4(VERTEX.xy, 0.0, 1.0); } void fragment() {"
			" ALBEDO = vec3(textureLod(SCREEN_TEXTURE, SCREEN_UV + vec2(0.0, 0.25), 0.0).r, 0.0, step(FRAGCOORD.y, 32.0)); }"));
	for (const VS::ViewportMSAA msaa : { VS::VIEWPORT_MSAA_DISABLED, VS::VIEWPORT_MSAA_4X }) {
		server.viewport_set_msaa(viewport, msaa);
		for (const bool is_flipped : { false, true }) {
			draw_flipped(is_flipped);
			expect_color(32, 10, Color(0, 0, 0));
			// In a picture 64 high, 0.25 is 16 rows, so row 28 shows row 12 and row 42 shows row
			// 26, both on the cube. Row 60 shows row 44, below it. Blue starts in the lower half,
			// as FRAGCOORD.y counts from the bottom.
			expect_color(32, 28, Color(1, 0, 0));
			expect_color(32, 42, Color(1, 0, 1));
			expect_color(32, 60, Color(0, 0, 1));
		}
	}
}

TEST_P(SceneTargets, may_be_transparent) {
	server.viewport_set_transparent_background(viewport, true);
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); ALPHA = 0.5; }"));
	for (const bool is_smooth : { false, true }) {
		server.viewport_set_use_fxaa(viewport, is_smooth);
		draw();
		// The alpha must come through the FXAA pass as well, both half covered and empty.
		EXPECT_NEAR(get_color(32, 32).a, 0.5, 0.01);
		EXPECT_EQ(get_color(2, 2).a, 0);
	}
}

// Canvases up to a layer are drawn first, and stay where they are however the picture is turned.
TEST_P(SceneTargets, show_canvases_behind_the_scene) {
	const RID canvas = keep(server.canvas_create());
	server.viewport_attach_canvas(viewport, canvas);
	const RID item = keep(server.canvas_item_create());
	server.canvas_item_set_parent(item, canvas);
	// Covers the top quarter only, so a canvas turned along with the scene would show up at row 60
	// instead of row 4.
	server.canvas_item_add_rect(item, Rect2(0, 0, SIZE, SIZE / 4), Color(0, 0.5, 0));
	server.environment_set_background(environment, VS::ENV_BG_CANVAS);
	server.environment_set_canvas_max_layer(environment, 0);
	add_cube(red);
	for (const bool is_flipped : { false, true }) {
		draw_flipped(is_flipped);
		expect_color(32, 32, Color(1, 0, 0));
		expect_color(32, 4, Color(0, 0.5, 0));
		expect_color(32, 60, Color(0, 0, 0));
	}
}

TEST_P(SceneTargets, show_what_a_camera_films_behind_the_scene) {
	const Silence silence;
	CameraServer camera_server;
	const Ref<CameraFeed> feed(memnew(CameraFeed));
	camera_server.add_feed(feed);
	feed->set_active(true);
	server.environment_set_background(environment, VS::EnvironmentBG(6));
	server.environment_set_camera_feed_id(environment, feed->get_id());
	add_cube(red);
	draw();
	// The feed is active but has no image yet, so the background has to be black.
	expect_color(32, 4, Color(0, 0, 0));

	// Green above blue, in all forms.
	const auto make_image = [](Image::Format p_format, const Color &p_above, const Color &p_below) {
		const Ref<Image> image(memnew(Image));
		image->create(8, 8, false, p_format);
		image->fill(p_below);
		image->lock();
		// The first 32 of 64 pixels are the upper four rows; the lower four keep the fill.
		for (int i = 0; i < 32; ++i) {
			image->set_pixel(i % 8, i / 8, p_above);
		}
		image->unlock();
		return image;
	};
	// Y, Cb and Cr of pure green and blue with BT.709 weights, chroma shifted by 0.5. For green, Y
	// is 0.7152 and Cb is 0.5 - 0.7152 / 1.8556 = 0.1146.
	const Color green(0.7152, 0.1146, 0.0458), blue(0.0722, 1, 0.4542);
	const std::function<void()> FORMS[] = {
		[&] { feed->set_RGB_img(make_image(Image::FORMAT_RGBA8, Color(0, 1, 0), Color(0, 0, 1))); },
		[&] { feed->set_YCbCr_img(make_image(Image::FORMAT_RGB8, green, blue)); },
		[&] {
			// Y goes in one image and the chroma in another, so Cb and Cr move from g and b to the
			// r and g that an RG8 image can store.
			feed->set_YCbCr_imgs(make_image(Image::FORMAT_R8, green, blue),
					make_image(Image::FORMAT_RG8, Color(green.g, green.b, 0), Color(blue.g, blue.b, 0)));
		},
	};
	for (const auto &film : FORMS) {
		film();
		draw();
		expect_color(32, 32, Color(1, 0, 0));
		// The older renderer takes YCbCr for that of older films.
		expect_color(32, 8, Color(0, 1, 0), is_old ? 0.12 : 0.02);
		expect_color(32, 56, Color(0, 0, 1), is_old ? 0.12 : 0.02);
	}
}

// Materials want them linear.
TEST_P(SceneTargets, show_the_colors_of_a_texture_in_2d_and_3d) {
	const Ref<Image> image(memnew(Image));
	image->create(4, 4, false, Image::FORMAT_RGB8);
	image->fill(Color(0.5, 0.25, 0.75));
	const RID texture = keep(server.texture_create_from_image(image));
	const RID material =
			make_material("render_mode unshaded; uniform sampler2D t : hint_albedo; void fragment() { ALBEDO = texture(t, UV).rgb; }");
	server.material_set_param(material, "t", texture);
	add_cube(material);
	const RID canvas = keep(server.canvas_create());
	server.viewport_attach_canvas(viewport, canvas);
	const RID item = keep(server.canvas_item_create());
	server.canvas_item_set_parent(item, canvas);
	server.canvas_item_add_texture_rect(item, Rect2(0, 0, SIZE, 8), texture);
	// The 2D pass wants the stored values and the 3D pass linear ones, from one texture in one
	// frame. The second draw starts with whatever state the first left on it.
	for (int i = 0; i < 2; ++i) {
		draw();
		expect_color(32, 4, Color(0.5, 0.25, 0.75));
		expect_color(32, 32, Color(0.5, 0.25, 0.75));
	}
}

TEST_P(SceneTargets, keep_what_was_there) {
	const RID first = add_cube(red, Vector3(0, 2, 0));
	const RID second = add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.0, 1.0, 0.0); }"), Vector3(2, 0, 0));
	for (const bool is_flipped : { false, true }) {
		// Set back in each round, since the round before ended with ENV_BG_KEEP.
		server.environment_set_background(environment, VS::ENV_BG_COLOR);
		server.environment_set_bg_color(environment, Color(0, 0, 1));
		server.instance_set_visible(first, true);
		server.instance_set_visible(second, false);
		draw_flipped(is_flipped);
		// From here the frame is not cleared: the hidden red cube and the blue must survive from
		// the last draw. A wrong flip would bring the red out at the bottom.
		server.environment_set_background(environment, VS::ENV_BG_KEEP);
		server.instance_set_visible(first, false);
		server.instance_set_visible(second, true);
		draw_flipped(is_flipped);
		expect_color(32, 8, Color(1, 0, 0));
		expect_color(54, 32, Color(0, 1, 0));
		expect_color(32, 56, Color(0, 0, 1));
	}
}
