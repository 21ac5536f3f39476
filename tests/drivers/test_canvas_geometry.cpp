/*
 * Builds small 2D scenes through calls to the visual server and checks what the renderer makes of
 * them, with the test parameter telling which OpenGL version is in use. Most tests create items,
 * textures and materials with the helpers of the fixture, then compare single pixels, given as x,
 * y and colour. Others draw frame by frame and look at what the server reports, such as whether it
 * wants another frame or how many draw calls it took. Items are drawn in the order they are made,
 * so later ones cover earlier ones. The last two tests change global state, a GL function pointer
 * and the window size, and put it back before they end.
 */
#include "tests/canvas_picture.h"
#include "tests/headless_os.h"

using VS = VisualServer;

TEST_P(CanvasPicture, moves_polygons_with_their_bones) {
	const RID skeleton = keep(server.skeleton_create());
	server.skeleton_allocate(skeleton, 2, true);
	server.skeleton_set_base_transform_2d(skeleton, Transform2D(0, Vector2(4, 0)));
	server.skeleton_bone_set_transform_2d(skeleton, 0, Transform2D());
	server.skeleton_bone_set_transform_2d(skeleton, 1, Transform2D(0, Vector2(16, 8)));
	const Vector<Vector2> square{ Vector2(0, 0), Vector2(8, 0), Vector2(8, 8), Vector2(0, 8) };
	const Vector<int> indices{ 0, 1, 2, 0, 2, 3 };
	const auto add = [&](const Vector2 &p_place, int p_bone, const Color &p_color, bool p_antialiased) {
		const RID item = make_item();
		server.canvas_item_set_transform(item, Transform2D(0, p_place));
		server.canvas_item_attach_skeleton(item, skeleton);
		Vector<int> bones;
		Vector<float> weights;
		// Four influences for each of the four corners. Only the first has weight, so a corner
		// follows p_bone alone; the other three name bone 0 with weight 0.
		for (int i = 0; i < 16; ++i) {
			bones.push_back(i % 4 == 0 ? p_bone : 0);
			weights.push_back(i % 4 == 0 ? 1 : 0);
		}
		server.canvas_item_add_triangle_array(
				item, indices, square, { p_color }, Vector<Vector2>(), bones, weights, RID(), -1, RID(), p_antialiased);
		// What has no bones stays.
		server.canvas_item_add_rect(item, Rect2(0, 12, 4, 4), p_color);
	};
	// The second item uses the same bone at another place, so the bone's shift must add to the
	// item's own transform. The third uses the bone that moves nothing, and the fourth takes the
	// antialiased path.
	add(Vector2(0, 0), 1, Color(1, 0, 0), false);
	add(Vector2(0, 20), 1, Color(0, 1, 0), false);
	add(Vector2(32, 0), 0, Color(0, 0, 1), false);
	add(Vector2(32, 20), 1, Color(1, 1, 0), true);
	// The centre of a moved square is place + (16, 8) + (4, 4): for the second item (0, 20) gives
	// (20, 32). The entries with 0 check that nothing stayed at the unmoved place, and those at x
	// = 2 that the rectangles did not follow the bone.
	expect_pixels({ { 20, 12, 0xFF0000 }, { 4, 4, 0 }, { 2, 14, 0xFF0000 }, { 20, 32, 0x00FF00 }, { 2, 34, 0x00FF00 }, { 36, 4, 0x0000FF },
			{ 52, 32, 0xFFFF00 }, { 36, 24, 0 } });
}

TEST_P(CanvasPicture, draws_meshes_and_many_of_them) {
	const RID square = make_square();
	const RID item = make_item();
	server.canvas_item_add_mesh(item, square, Transform2D(0, Vector2(8, 8)), Color(1, 0, 0));
	// The x axis is doubled around 24, so the pixels at 18 and 30, six to either side, both have
	// to be covered.
	server.canvas_item_add_mesh(item, square, Transform2D(2, 0, 0, 1, 24, 8), Color(1, 1, 1), make_texture(1, { 0x00FF00FF }));
	// The three rows vary the layout of the data for an instance: 2D or 3D transform, and colour
	// and custom data as bytes, as floats or absent.
	const struct {
		VS::MultimeshTransformFormat transform;
		VS::MultimeshColorFormat color;
		VS::MultimeshCustomDataFormat custom;
	} FORMATS[] = {
		{ VS::MULTIMESH_TRANSFORM_2D, VS::MULTIMESH_COLOR_8BIT, VS::MULTIMESH_CUSTOM_DATA_NONE },
		{ VS::MULTIMESH_TRANSFORM_3D, VS::MULTIMESH_COLOR_FLOAT, VS::MULTIMESH_CUSTOM_DATA_FLOAT },
		{ VS::MULTIMESH_TRANSFORM_2D, VS::MULTIMESH_COLOR_NONE, VS::MULTIMESH_CUSTOM_DATA_8BIT },
	};
	// Used by the second multimesh only. Its custom data (-1, 0, 1) is added to the instance
	// colour: red becomes (0, 0, 1), green becomes (-1, 1, 1) and shows as 0x00FFFF. The -1 needs
	// the float format, as bytes hold no negative numbers.
	const RID material = make_material("void vertex() { COLOR += INSTANCE_CUSTOM; } void fragment() { COLOR = COLOR; }");
	for (int i = 0; i < 3; ++i) {
		const auto &[transform, color, custom] = FORMATS[i];
		const RID multimesh = keep(server.multimesh_create());
		server.multimesh_allocate(multimesh, 3, transform, color, custom);
		server.multimesh_set_mesh(multimesh, square);
		for (int j = 0; j < 3; ++j) {
			const Vector2 place(8 + j * 16, 24 + i * 12);
			if (transform == VS::MULTIMESH_TRANSFORM_2D) {
				server.multimesh_instance_set_transform_2d(multimesh, j, Transform2D(0, place));
			} else {
				// The depth grows to 100, but must not move or hide anything in a 2D picture.
				server.multimesh_instance_set_transform(multimesh, j, Transform(Basis(), Vector3(place.x, place.y, 50 * j)));
			}
			if (color != VS::MULTIMESH_COLOR_NONE) {
				server.multimesh_instance_set_color(multimesh, j, Color(j == 0, j == 1, j == 2));
			}
			if (custom != VS::MULTIMESH_CUSTOM_DATA_NONE) {
				server.multimesh_instance_set_custom_data(multimesh, j, Color(-1, 0, 1));
			}
		}
		// Only the first multimesh is cut to two instances, which leaves (40, 24) empty; -1 shows
		// them all.
		server.multimesh_set_visible_instances(multimesh, i == 0 ? 2 : -1);
		const RID many = make_item();
		server.canvas_item_add_multimesh(many, multimesh, RID());
		server.canvas_item_set_material(many, i == 1 ? material : RID());
	}
	expect_pixels({ { 8, 8, 0xFF0000 }, { 18, 8, 0x00FF00 }, { 30, 8, 0x00FF00 }, { 8, 24, 0xFF0000 }, { 24, 24, 0x00FF00 }, { 40, 24, 0 },
			{ 8, 36, 0x0000FF }, { 24, 36, 0x00FFFF }, { 40, 36, 0x0000FF }, { 8, 48, 0xFFFFFF }, { 40, 48, 0xFFFFFF } });
}

TEST_P(CanvasPicture, draws_particles_as_large_as_their_texture) {
	if (GetParam() == gl::Version::OPENGL_2_1) {
		GTEST_SKIP() << "This renderer has no particles.";
	}
	const RID shader = keep(server.shader_create());
	// Particle 0 stays at the origin in green, and particle 1 goes 16 to the right in yellow. With
	// the item at (16, 16) their centres are (16, 16) and (32, 16).
	server.shader_set_code(shader,
			"shader_type particles; void vertex() { TRANSFORM[3].x = float(INDEX) * 16.0; COLOR = vec4(float(INDEX), 1.0, 0.0, 1.0); }");
	const RID material = keep(server.material_create());
	server.material_set_shader(material, shader);
	const RID particles = keep(server.particles_create());
	server.particles_set_process_material(particles, material);
	// All particles start at once and live far longer than the test, so both are there when the
	// pixels are read.
	server.particles_set_explosiveness_ratio(particles, 1);
	server.particles_set_lifetime(particles, 1000);
	server.particles_set_amount(particles, 2);
	server.particles_set_emitting(particles, true);
	const RID item = make_item();
	server.canvas_item_set_transform(item, Transform2D(0, Vector2(16, 16)));
	server.canvas_item_add_particles(item, particles, make_texture(8, std::vector<uint32_t>(64, 0xFFFFFFFF)), RID());
	// They are asked for in the first frame and there from the second on.
	for (int i = 0; i < 3; ++i) {
		draw();
		// Nothing was set since the last frame, but running particles must keep asking for new
		// ones.
		EXPECT_TRUE(server.has_changed());
	}
	// The texture is 8 wide, so a particle reaches 4 from its centre: 13 lies inside 12 to 20,
	// while 24 lies in the gap before 28.
	expect_pixels({ { 16, 16, 0x00FF00 }, { 13, 13, 0x00FF00 }, { 24, 16, 0 }, { 32, 16, 0xFFFF00 }, { 35, 19, 0xFFFF00 }, { 48, 16, 0 } });
}

TEST_P(CanvasPicture, takes_what_is_larger_than_its_buffers) {
	// 20,000 triangles over each other, without room for their colours as vertices of a batch, nor for their indices.
	Vector<Vector2> points;
	Vector<int> indices;
	for (int i = 0; i < 4; ++i) {
		points.push_back(Vector2(i % 2 * 32, i / 2 * 32));
	}
	// The corners 0, 1, 3 make the upper right half of the square, so (28, 4) is red and (4, 28)
	// stays empty.
	for (int i = 0; i < 20000; ++i) {
		for (const int index : { 0, 1, 3 }) {
			indices.push_back(index);
		}
	}
	server.canvas_item_add_triangle_array(make_item(), indices, points, { Color(1, 0, 0) });
	// Lines that take twice the buffer.
	Vector<Vector2> ends;
	Vector<Color> colors;
	for (int i = 0; i < 8000; ++i) {
		// Both ends of a line share a row, as i / 2 is the same for them, and the rows repeat from
		// 40.5 to 47.5.
		const real_t y = 40.5 + i / 2 % 8;
		ends.push_back(Vector2(i % 2 * 64, y));
		// The last 1000 points, 500 lines, are pure blue and cover the eight rows again. If the
		// end of the data were lost, the earlier 0x00FFFF would show.
		colors.push_back(Color(0, i < 7000, 1));
	}
	server.canvas_item_add_multiline(make_item(), ends, colors);
	// More than a batch holds.
	const RID many = make_item();
	for (int i = 0; i < 5000; ++i) {
		// Heights grow from 1 to 5, and only the last thousand rectangles reach row 60, so that
		// pixel proves that the end of the list was drawn.
		server.canvas_item_add_rect(many, Rect2(i % 64, 56, 1, 1 + i / 1000), Color(0, 1, 0));
	}
	expect_pixels(
			{ { 28, 4, 0xFF0000 }, { 4, 28, 0 }, { 32, 41, 0x0000FF }, { 32, 47, 0x0000FF }, { 32, 56, 0x00FF00 }, { 32, 60, 0x00FF00 } });
}

TEST_P(CanvasPicture, asks_for_a_frame_when_a_viewport_comes_into_sight) {
	const RID inner = keep(server.viewport_create());
	server.viewport_set_size(inner, 8, 8);
	server.viewport_set_usage(inner, VisualServer::VIEWPORT_USAGE_2D);
	server.viewport_set_parent_viewport(inner, viewport);
	server.viewport_set_active(inner, true);
	draw();
	// The inner viewport is active, but its texture is not used yet. The frame that first meets
	// the texture asks for one more, and then there is rest again.
	EXPECT_FALSE(server.has_changed());
	server.canvas_item_add_texture_rect(make_item(), Rect2(0, 0, 8, 8), server.viewport_get_texture(inner));
	draw();
	EXPECT_TRUE(server.has_changed());
	draw();
	EXPECT_FALSE(server.has_changed());
}

TEST_P(CanvasPicture, shows_viewports_that_were_made_later_as_they_are) {
	const RID later = keep(server.viewport_create());
	const RID ground = keep(server.canvas_create());
	server.viewport_set_size(later, 8, 8);
	server.viewport_set_active(later, true);
	server.viewport_set_update_mode(later, VisualServer::VIEWPORT_UPDATE_ALWAYS);
	server.viewport_set_usage(later, VisualServer::VIEWPORT_USAGE_2D);
	server.viewport_attach_canvas(later, ground);
	server.canvas_item_add_texture_rect(make_item(), Rect2(0, 0, 8, 8), server.viewport_get_texture(later));
	draw();
	EXPECT_TRUE(server.has_changed()) << "This frame showed the picture before it was drawn.";
	// Drawn on the canvas of the later viewport after the first frame. The green shows only if
	// that viewport is now drawn before the one that uses its texture.
	make_rect(Rect2(0, 0, 8, 8), Color(0, 1, 0), ground);
	expect_pixels({ { 4, 4, 0x00FF00 } });
	EXPECT_FALSE(server.has_changed());
}

TEST_P(CanvasPicture, copies_the_part_of_the_screen_that_it_is_told) {
	make_rect(Rect2(0, 0, 64, 16), Color(1, 0, 0));
	make_rect(Rect2(0, 16, 64, 16), Color(0, 1, 0));
	const RID copier = make_item();
	// The copy is taken at this item's turn, after red and green but before blue, and reaches 20
	// rows down.
	server.canvas_item_set_copy_to_backbuffer(copier, true, Rect2(0, 0, 64, 20));
	make_rect(Rect2(0, 0, 64, 32), Color(0, 0, 1));
	const RID reader = make_rect(Rect2(0, 32, 64, 32), Color(1, 1, 1));
	server.canvas_item_set_material(
			reader, make_material("void fragment() { COLOR = textureLod(SCREEN_TEXTURE, SCREEN_UV + vec2(0.0, 0.5), 0.0); }"));
	expect_pixels({ { 32, 8, 0x0000FF }, { 32, 40, 0xFF0000 }, { 32, 50, 0x00FF00 } });
	if (GetParam() == gl::Version::OPENGL_2_1) {
		// The renderer keeps no smaller pictures.
		return;
	}
	// A soft copy of all of it, from the smaller ones.
	server.canvas_item_set_copy_to_backbuffer(copier, true, Rect2());
	// Height 0.75 from the bottom is row 16, where red meets green, so a blurred level has to hold
	// a fair share of both. The wide tolerance leaves the exact filter open.
	server.canvas_item_set_material(reader, make_material("void fragment() { COLOR = textureLod(SCREEN_TEXTURE, vec2(0.5, 0.75), 5.0); }"));
	const Ref<Image> picture = draw();
	picture->lock();
	const Color mixed = picture->get_pixel(32, 48);
	picture->unlock();
	EXPECT_NEAR(mixed.r, 0.4, 0.2);
	EXPECT_NEAR(mixed.g, 0.4, 0.2);
}

TEST_P(CanvasPicture, keeps_the_alpha_of_what_is_drawn_into) {
	make_rect(Rect2(0, 0, 32, 64), Color(1, 0, 0, 0.5));
	const auto get_pixels = [this] {
		const Ref<Image> picture = draw();
		picture->lock();
		const uint32_t drawn = picture->get_pixel(8, 8).to_rgba32();
		const uint32_t empty = picture->get_pixel(48, 8).to_rgba32();
		picture->unlock();
		return std::make_pair(drawn, empty);
	};
	// Values are 0xRRGGBBAA. Half-transparent red over opaque black gives red 0x80 with full
	// alpha, and the empty part is opaque black.
	EXPECT_EQ(get_pixels(), std::make_pair(0x800000FFu, 0xFFu));
	server.viewport_set_transparent_background(viewport, true);
	// The picture gets more bits of alpha when it is made anew.
	server.viewport_set_usage(viewport, VS::VIEWPORT_USAGE_2D_NO_SAMPLING);
	// Over a transparent background alpha stays at 0x80 and the red is already multiplied by it;
	// the empty part is 0 throughout.
	EXPECT_EQ(get_pixels(), std::make_pair(0x80000080u, 0u));
	// Upside down, clips included.
	server.viewport_set_transparent_background(viewport, false);
	server.viewport_set_vflip(viewport, true);
	const RID top = make_rect(Rect2(32, 0, 32, 16), Color(0, 1, 0));
	server.canvas_item_set_clip(top, true);
	make_rect(Rect2(32, 0, 32, 64), Color(0, 0, 1), top);
	// The blue child is 64 high, but its parent clips it to rows 0 to 16. Flipped, these are the
	// rows from 48 on, so 60 is blue while 4 and 40 stay empty.
	expect_pixels({ { 48, 60, 0x0000FF }, { 48, 4, 0 }, { 48, 40, 0 } });
}

TEST_P(CanvasPicture, takes_few_draws_for_many_items) {
	const RID textures[] = { make_texture(1, { 0xFF0000FF }), make_texture(1, { 0x00FF00FF }) };
	for (int i = 0; i < 60; ++i) {
		const RID item = make_item();
		server.canvas_item_set_transform(item, Transform2D(0.01 * i, Vector2(i, 32)));
		// Neighbours differ, but lie apart.
		const Rect2 rect(0, i % 2 * 16, 1, 1);
		// The textures change at items 20 and 40, which makes three runs and so three batched
		// draws. Different transforms and colours must not split a run.
		server.canvas_item_add_texture_rect(item, rect, textures[i / 20 % 2], false, Color(1, i / 60.0, 1));
	}
	const auto get_draws = [this](bool p_in_batches) {
		draw(p_in_batches);
		return server.viewport_get_render_info(viewport, VS::VIEWPORT_RENDER_INFO_2D_DRAW_CALLS_IN_FRAME);
	};
	EXPECT_EQ(get_draws(true), 3);
	EXPECT_EQ(get_draws(false), 60);
	// Shapes join rectangles.
	const RID shapes = make_item();
	for (int i = 0; i < 5; ++i) {
		const Color color(0, 1, 1);
		server.canvas_item_add_line(shapes, Vector2(i * 12, 0), Vector2(i * 12, 9), color, 3);
		server.canvas_item_add_rect(shapes, Rect2(i * 12, 12, 8, 4), color);
		server.canvas_item_add_circle(shapes, Vector2(i * 12, 20), 3, color);
		server.canvas_item_add_polyline(shapes, { Vector2(i * 12, 40), Vector2(i * 12, 50), Vector2(32, 60) }, { color }, 2);
	}
	EXPECT_EQ(get_draws(true), 4);
	// Five rounds of four shapes add 20 draws to the 60 without batches, but just one to the three
	// with them.
	EXPECT_EQ(get_draws(false), 80);
}

TEST_P(CanvasPicture, compiles_nothing_for_a_frame_like_the_last) {
	make_rect(Rect2(0, 0, 32, 64), Color(1, 0, 0, 0.5));
	server.canvas_item_add_texture_rect(make_item(), Rect2(0, 0, 8, 8), make_texture(1, { 0xFF0000FF }));
	const RID item = make_item();
	server.canvas_item_add_circle(item, Vector2(8, 8), 4, Color(1, 1, 1));
	server.canvas_item_set_material(item, make_material("void fragment() { COLOR = vec4(1.0); }"));
	// The first frame may compile what it needs; counting starts after it.
	draw();
	// The replacement below has to be a plain function pointer, so its lambda cannot capture and
	// needs statics. They outlive a run of the test, so the count is set back to 0.
	static int link_count;
	static const auto link = gl::LinkProgram;
	link_count = 0;
	gl::LinkProgram = [](GLuint p_program) {
		++link_count;
		link(p_program);
	};
	draw();
	// Put back before the check, so that later tests link without the counter.
	gl::LinkProgram = link;
	EXPECT_EQ(link_count, 0);
}

TEST_P(CanvasPicture, covers_the_window_around_the_picture) {
	const auto get_pixel = [](int p_x, int p_y) {
		uint8_t pixel[4] = {};
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
		// GL counts rows from the bottom, hence the turned y. Alpha is dropped, and the result
		// reads as 0xRRGGBB.
		gl::ReadPixels(p_x, SIZE - 1 - p_y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
		return pixel[0] << 16 | pixel[1] << 8 | pixel[2];
	};
	HeadlessOS::get()->window_size = Vector2(SIZE, SIZE);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	// Red marks what nothing has drawn over: (16, 16) must still be red once the bars are there.
	gl::ClearColor(1, 0, 0, 1);
	gl::Clear(GL_COLOR_BUFFER_BIT);
	// Margins of 8 at the left and 4 at top and bottom. The bars without an image are black, and
	// the bottom one, rows 60 to 63, takes the blue texture.
	server.black_bars_set_margins(8, 4, 0, 4);
	server.black_bars_set_images(RID(), RID(), RID(), make_texture(1, { 0x0000FFFF }));
	draw();
	EXPECT_EQ(get_pixel(4, 32), 0);
	EXPECT_EQ(get_pixel(32, 2), 0);
	EXPECT_EQ(get_pixel(32, 62), 0x0000FF);
	EXPECT_EQ(get_pixel(16, 16), 0xFF0000);
	server.black_bars_set_margins(0, 0, 0, 0);
	server.black_bars_set_images(RID(), RID(), RID(), RID());

	// A lens that bends nothing, and one that leaves the corners black.
	const RID target = VSG::storage->render_target_create();
	VSG::storage->render_target_set_size(target, 8, 8);
	// The clear goes to the current target, which is then unset again before the output to the
	// window.
	VSG::rasterizer->set_current_render_target(target);
	VSG::rasterizer->clear_render_target(Color(0, 0, 1));
	VSG::rasterizer->set_current_render_target(RID());
	const Rect2 half(0, 0, SIZE / 2, SIZE);
	// With both coefficients 0 the left half is filled into its corners, and (40, 50) outside it
	// keeps its red. With 0.5 and 0.1 the corner turns black, while the middle stays blue.
	VSG::rasterizer->output_lens_distorted_to_screen(target, half, 0, 0, Vector2(), 1);
	EXPECT_EQ(get_pixel(1, 62), 0x0000FF);
	EXPECT_EQ(get_pixel(40, 50), 0xFF0000);
	VSG::rasterizer->output_lens_distorted_to_screen(target, half, 0.5, 0.1, Vector2(), 1);
	EXPECT_EQ(get_pixel(1, 62), 0);
	EXPECT_EQ(get_pixel(16, 32), 0x0000FF);
	// Created directly in the storage and not handed to keep(), so it is freed here.
	VSG::storage->free(target);
	HeadlessOS::get()->window_size = Vector2();
}
