/*
 * Draws small scenes and checks single pixels for what the environment and the viewport add to
 * them: sky, tone mapping, adjustments, glow, blur, occlusion, reflections and light below
 * surfaces. A test sets up a simple scene with known colors, draws, and compares the picture with
 * numbers worked out by hand or with an earlier picture. Settings persist between draws, so loops
 * switch off again what the next step must not see. Tests with a parameter also allow for an older
 * renderer, whose thresholds differ.
 */
#include "tests/scene_view.h"

using VS = VisualServer;

class SceneEffects : public SceneView {
protected:
	RID make_texture(const Ref<Image> &p_image, uint32_t p_flags = 0) {
		const RID texture = keep(server.texture_create());
		server.texture_allocate(
				texture, p_image->get_width(), p_image->get_height(), 0, p_image->get_format(), VS::TEXTURE_TYPE_2D, p_flags);
		server.texture_set_data(texture, p_image);
		return texture;
	}
	// Of linear light.
	RID make_light(const char *p_color) {
		// Unshaded, so no lamp or ambient light changes the color. The text is put into the shader
		// as it is and must be an expression of type vec3. What the picture shows is this after
		// conversion, for which the tests use shown().
		return make_material(String("render_mode unshaded; void fragment() { ALBEDO = ") + p_color + "; }");
	}
	RID add_wall(const RID &p_material, const Vector3 &p_origin = Vector3(0, 0, -1)) {
		return add(server.get_test_cube(), Transform(Basis().scaled(Vector3(20, 20, 0.1)), p_origin), p_material);
	}
	void set_tonemap(VS::EnvironmentToneMapper p_mapper, float p_exposure, float p_white, bool p_auto_exposure = false) {
		// Luminance limits of 0.05 and 8, speed and gray level are the same in all tests that come
		// through here. Only one test needs other limits and calls the server itself.
		server.environment_set_tonemap(environment, p_mapper, p_exposure, p_white, p_auto_exposure, 0.05, 8, 0.5, 0.4);
	}
	// Drawing the same scene once more must not build another program. Otherwise frames would keep
	// stalling.
	void expect_nothing_new() {
		const int last_count = program_count;
		draw();
		EXPECT_EQ(program_count, last_count);
	}
};
SCENE_VIEW_TESTS(SceneEffects);

TEST_P(SceneEffects, show_the_sky_where_surfaces_reflect_it) {
	// Ahead is where the panorama begins and ends, to the right is a quarter of it.
	Ref<Image> image(memnew(Image(64, 32, false, Image::FORMAT_RGB8)));
	image->lock();
	const Color quarters[] = { Color(1, 0, 0), Color(0, 1, 0), Color(0, 0, 1), Color(1, 1, 0) };
	for (int x = 0; x < 64; ++x) {
		for (int y = 0; y < 32; ++y) {
			// Colors end a little above the horizon, which is at row 16, and everything below is
			// black.
			image->set_pixel(x, y, y < 14 ? quarters[x / 16] : Color());
		}
	}
	image->unlock();
	const RID sky = keep(server.sky_create());
	server.sky_set_texture(sky, make_texture(image), 32);
	server.environment_set_sky(environment, sky);
	server.environment_set_background(environment, VS::ENV_BG_SKY);
	server.environment_set_bg_energy(environment, 1);
	for (const bool is_asymmetric : { false, true }) {
		if (is_asymmetric) {
			// Shifts the frustum by a thousandth of its size. That is too little to change the
			// picture, but makes the projection asymmetric, so the sky can't be drawn by assuming
			// a centered view.
			server.camera_set_frustum(camera, 0.1, Vector2(0, 0.0001), 0.1, 100);
		}
		draw();
		// Right of the middle begins the first quarter, and left of it the last one ends.
		expect_color(50, 10, quarters[0]);
		expect_color(14, 10, quarters[3]);
		expect_color(32, 60, Color());
	}
	server.camera_set_perspective(camera, 60, 0.1, 100);

	// A mirror in front of the camera shows what is behind it.
	add_wall(make_material("void fragment() { METALLIC = 1.0; ROUGHNESS = 0.0; }"), Vector3(0, 0, -1));
	draw();
	// Behind the camera is the border of the second and the third quarter. Turning right from
	// ahead leads through the second, and a mirror keeps right on the right, so green is seen
	// there and blue on the left.
	expect_color(50, 10, quarters[1], 0.1);
	expect_color(14, 10, quarters[2], 0.1);

	expect_nothing_new();
}

TEST_P(SceneEffects, keep_the_ground_out_of_the_zenith) {
	Ref<Image> image(memnew(Image(16, 8, false, Image::FORMAT_RGB8)));
	image->fill(Color(0, 0, 1));
	image->lock();
	for (int x = 0; x < 16; ++x) {
		// The lowest row differs. At the zenith, filtering with repetition would take half of its
		// color from there.
		image->set_pixel(x, 7, Color(1, 0, 0));
	}
	image->unlock();
	const RID sky = keep(server.sky_create());
	server.sky_set_texture(sky, make_texture(image, VS::TEXTURE_FLAGS_DEFAULT), 32);
	server.environment_set_sky(environment, sky);
	server.environment_set_background(environment, VS::ENV_BG_SKY);
	server.environment_set_bg_energy(environment, 1);
	// A quarter turn around x lifts the view from negative z to straight up.
	server.camera_set_transform(camera, Transform(Basis(Vector3(1, 0, 0), Math_PI / 2), Vector3()));
	draw();
	expect_color(32, 32, Color(0, 0, 1));
}

TEST_F(SceneEffects, map_tones) {
	add_wall(make_light("vec3(0.5, 0.25, 1.5)"));
	// Expected values are linear. With Reinhard and a white of 2, 0.5 becomes 0.5 * 3 / (0.5 * 2 +
	// 2) = 0.5 and 1.5 becomes 4.5 / 5 = 0.9.
	const struct {
		VS::EnvironmentToneMapper mapper;
		float exposure;
		float white;
		Color linear;
	} cases[] = {
		{ VS::ENV_TONE_MAPPER_LINEAR, 0.5, 1, Color(0.25, 0.125, 0.75) },
		{ VS::ENV_TONE_MAPPER_REINHARD, 1, 2, Color(0.500, 0.300, 0.900) },
		{ VS::ENV_TONE_MAPPER_FILMIC, 1, 4, Color(0.482, 0.286, 0.806) },
		{ VS::ENV_TONE_MAPPER_ACES, 1, 4, Color(0.583, 0.331, 0.883) },
	};
	for (const auto &[mapper, exposure, white, linear] : cases) {
		set_tonemap(mapper, exposure, white);
		draw();
		SCOPED_TRACE(mapper);
		expect_color(32, 32, shown(Color(linear.r, linear.g, linear.b)));
	}
}

TEST_P(SceneEffects, adjust_colors) {
	Ref<Image> ramp(memnew(Image(2, 1, false, Image::FORMAT_RGB8)));
	ramp->lock();
	ramp->set_pixel(0, 0, Color(1, 0, 0));
	ramp->set_pixel(1, 0, Color(0, 1, 0));
	ramp->unlock();
	add_wall(make_light("vec3(1.0, 0.8, 0.0)"));
	const float red = 1;
	const float green = shown(Color(0.8, 0, 0)).r;
	// Without saturation each channel becomes the mean of the three, and blue adds nothing to it.
	// The factor 0.5 is the brightness. Green is converted first because adjustments work on the
	// colors as shown.
	const float gray = (red + green) * 0.5f * 0.33333f;
	server.environment_set_adjustment(environment, true, 0.5, 1, 0, RID());
	draw();
	expect_color(32, 32, Color(gray, gray, gray));
	server.environment_set_adjustment(environment, true, 1, 1, 2, RID());
	draw();
	// Double saturation pushes blue away from the mean, below zero, where it has to be cut off.
	EXPECT_EQ(get_color(32, 32).b, 0);
	for (const uint32_t flags : { 0u, uint32_t(VS::TEXTURE_FLAGS_DEFAULT) }) {
		server.environment_set_adjustment(environment, true, 1, 1, 1, make_texture(ramp, flags));
		draw();
		// Each channel is looked up on its own: red at 1 finds the green end, which has no red,
		// green near 1 finds full green, and blue at 0 finds the red end. With default flags the
		// ramp would repeat, and red at 1 would be mixed with the other end unless the lookup
		// stops at the edge.
		expect_color(32, 32, Color(0, 1, 0));
	}
}

TEST_F(SceneEffects, get_used_to_the_brightness) {
	uint64_t &ticks = HeadlessOS::get()->fake_ticks;
	ticks = 1000000;
	set_tonemap(VS::ENV_TONE_MAPPER_LINEAR, 1, 1, true);
	add_wall(make_light("vec3(2.0, 1.0, 0.0)"));
	draw();
	// The first frame adapts at once. The brightest channel, 2, is brought to 0.4, a factor of
	// 0.2, so 1 becomes 0.2.
	expect_color(32, 32, shown(Color(0.4, 0.2, 0)), 0.03);
	// From now on it takes its time, unless frames are slow to come.
	ticks += 10000;
	draw();
	ticks += 10000;
	// Two short steps have passed by now, so adapting gradually has had its turn and must not need
	// new programs after this.
	expect_nothing_new();
	// Other tests share the clock.
	ticks = 0;
}

TEST_F(SceneEffects, start_within_the_limits_of_the_eye) {
	// The lower limit is 1 here, while the wall has only 0.5. The factor is therefore 0.4 / 1 and
	// the result 0.2; without the limit it would be 0.4.
	server.environment_set_tonemap(environment, VS::ENV_TONE_MAPPER_LINEAR, 1, 1, true, 1, 8, 0.5, 0.4);
	add_wall(make_light("vec3(0.5, 0.0, 0.0)"));
	draw();
	expect_color(32, 32, shown(Color(0.2, 0, 0)), 0.03);
}

TEST_P(SceneEffects, make_bright_things_glow) {
	// Far brighter than white, and without any green, so green beside the cube would have to come
	// from the glow itself.
	add_cube(make_light("vec3(8.0, 0.0, 0.0)"));
	for (const VS::EnvironmentGlowBlendMode mode :
			{ VS::GLOW_BLEND_MODE_ADDITIVE, VS::GLOW_BLEND_MODE_SCREEN, VS::GLOW_BLEND_MODE_SOFTLIGHT, VS::GLOW_BLEND_MODE_REPLACE }) {
		// The last level is more than there are. Only the newer renderer has pictures that are brighter than white.
		server.environment_set_glow(
				environment, true, 1 << 1 | 1 << 6, 1, 1, 0, mode, is_old ? 0 : 1, 1, 12, mode == VS::GLOW_BLEND_MODE_SCREEN);
		draw();
		SCOPED_TRACE(mode);
		// Soft light leaves black as it is.
		EXPECT_EQ(get_color(14, 32).r > 0.05f, mode != VS::GLOW_BLEND_MODE_SOFTLIGHT);
		EXPECT_EQ(get_color(14, 32).g, 0);
		EXPECT_GT(get_color(32, 32).r, 0.9);
	}
}

TEST_P(SceneEffects, take_light_away_without_a_dark_glow) {
	add_wall(make_light("vec3(0.3, 0.0, 0.0)"));
	server.environment_set_glow(environment, true, 1 << 2, 1, 1, 1, VS::GLOW_BLEND_MODE_REPLACE, 1, 1, 12, false);
	draw();
	// The glow replaces the picture, so this is the blurred wall alone, before anything is
	// subtracted.
	const float glow = get_color(10, 32).r;
	// Subtracts 8 from 0.3. Where pictures can hold negative numbers, blurring them would darken
	// everything around, so half of the glow must remain.
	add_cube(make_material("render_mode unshaded, blend_sub; void fragment() { ALBEDO = vec3(8.0, 0.0, 0.0); }"));
	draw();
	EXPECT_GT(get_color(10, 32).r, glow * 0.5f);
}

TEST_P(SceneEffects, blur_what_is_out_of_focus) {
	// The red cube is close and left of the middle, the green one far away. Each has a channel of
	// its own, so one row of pixels tells which of them is blurred.
	add_cube(make_light("vec3(1.0, 0.0, 0.0)"), Vector3(-1.2, 0, 0));
	add_cube(make_light("vec3(0.0, 1.0, 0.0)"), Vector3(8, 0, -15));
	// Pixels of an edge that are neither bright nor dark.
	const auto count_soft = [this](int p_channel) {
		int count = 0;
		for (int x = 0; x < SIZE; ++x) {
			const Color color = get_color(x, 32);
			const float value = p_channel == 0 ? color.r : color.g;
			count += value > (is_old ? 0.02f : 0.2f) && value < 0.95f;
		}
		return count;
	};
	draw();
	// Without blur both have hard edges, so soft pixels further down come from the effect.
	EXPECT_EQ(count_soft(0) + count_soft(1), 0);
	for (int quality = 0; quality < 3; ++quality) {
		const auto blur_quality = VS::EnvironmentDOFBlurQuality(quality);
		SCOPED_TRACE(quality);
		server.environment_set_dof_blur_far(environment, true, 8, 4, 0.6, blur_quality);
		// The last round left the near blur on, and it must be off while the far one is checked.
		server.environment_set_dof_blur_near(environment, false, 8, 4, 0.6, blur_quality);
		draw();
		EXPECT_EQ(count_soft(0), 0);
		EXPECT_GT(count_soft(1), 2);
		server.environment_set_dof_blur_far(environment, false, 8, 4, 0.6, blur_quality);
		// Near blur begins at 12, behind the red cube but before the green one.
		server.environment_set_dof_blur_near(environment, true, 12, 4, 0.6, blur_quality);
		draw();
		EXPECT_GT(count_soft(0), 2);
		EXPECT_EQ(count_soft(1), 0);
	}
}

TEST_P(SceneEffects, smooth_edges_and_bands) {
	// Turned slightly, so that its edges cross the rows and columns of pixels in steps.
	add(server.get_test_cube(), Transform(Basis(Vector3(0, 0, 1), 0.2), Vector3()), make_light("vec3(1.0, 0.0, 0.0)"));
	draw();
	int soft = 0;
	for (const bool is_smooth : { false, true }) {
		server.viewport_set_use_fxaa(viewport, is_smooth);
		server.viewport_set_use_debanding(viewport, is_smooth);
		draw();
		// Keeps the count of the round before. In the second round that is the one without
		// smoothing, and smoothing has to add more than 20 soft pixels.
		const int last_soft = std::exchange(soft, 0);
		for (int x = 0; x < SIZE; ++x) {
			for (int y = 0; y < SIZE; ++y) {
				const float red = get_color(x, y).r;
				soft += red > 0.1f && red < 0.95f;
			}
		}
		if (is_smooth) {
			EXPECT_GT(soft, last_soft + 20);
		}
	}
}

// A floor and a wall behind it.
class ScreenEffects : public SceneEffects {
protected:
	void add_room(const RID &p_floor, const RID &p_wall) {
		add(server.get_test_cube(), Transform(Basis().scaled(Vector3(20, 0.1, 20)), Vector3(0, -1.5, 0)), p_floor);
		add_wall(p_wall, Vector3(0, 0, -2));
	}
};

TEST_F(ScreenEffects, darken_corners) {
	// Ambient light alone is even, so every difference in brightness further down comes from
	// occlusion.
	server.environment_set_ambient_light(environment, Color(1, 1, 1), 0.5, 0);
	const RID gray = make_material("void fragment() { SPECULAR = 0.0; }");
	add_room(gray, gray);
	draw();
	const float bright = get_color(32, 20).r;
	for (int quality = 0; quality < 3; ++quality) {
		for (const VS::EnvironmentSSAOBlur blur : { VS::ENV_SSAO_BLUR_DISABLED, VS::ENV_SSAO_BLUR_1x1 }) {
			server.environment_set_ssao(
					environment, true, 1, 4, 0, 1, 0.01, 0, 0, Color(0, 0, 0), VS::EnvironmentSSAOQuality(quality), blur, 4);
			draw();
			EXPECT_NEAR(get_color(32, 8).r, bright, 0.03);
			float darkest = 1;
			// Searches the rows around the corner of floor and wall for the darkest one, as its
			// place depends on quality and blur.
			for (int y = 38; y < 48; ++y) {
				darkest = MIN(darkest, get_color(32, y).r);
			}
			EXPECT_LT(darkest, bright - 0.04f);
		}
	}
	expect_nothing_new();

	// They stay dark where a light takes more away than there is.
	const RID shade = keep(server.directional_light_create());
	server.light_set_negative(shade, true);
	add(shade, Transform(Basis(Vector3(1, 0, 0), -0.8), Vector3()));
	draw();
	for (int y = 0; y < SIZE; ++y) {
		// Weakening a negative number by occlusion would make it larger, and the corner would
		// shine. No pixel may be brighter than the plain wall was.
		EXPECT_LE(get_color(32, y).r, bright) << y;
	}
}

TEST_F(ScreenEffects, leave_an_open_floor_without_contact_shadows) {
	const RID sun = keep(server.directional_light_create());
	server.light_set_shadow(sun, true);
	// Shines almost along the floor. A ray towards such a light stays close to the surface for
	// long, so the floor could easily be taken for its own obstacle.
	add(sun, Transform(Basis(Vector3(1, 0, 0), -0.2), Vector3()));
	const RID gray = make_material("void fragment() { SPECULAR = 0.0; }");
	add_room(gray, gray);
	server.viewport_set_shadow_atlas_size(viewport, 256);
	// A size of 0 turns contact shadows off and gives the picture to compare with. There is
	// nothing on the floor, so turning them on must not change it.
	server.light_set_param(sun, VS::LIGHT_PARAM_CONTACT_SHADOW_SIZE, 0);
	const Ref<Image> plain = draw();
	server.light_set_param(sun, VS::LIGHT_PARAM_CONTACT_SHADOW_SIZE, 0.3);
	draw();
	for (int y = 0; y < SIZE; ++y) {
		EXPECT_NEAR(get_color(32, y).r, plain->get_pixel(32, y).r, 0.02) << y;
	}
}

TEST_F(ScreenEffects, mirror_what_is_in_sight) {
	add_room(make_material("void fragment() { METALLIC = 1.0; ROUGHNESS = 0.0; }"), make_light("vec3(0.0, 1.0, 0.0)"));
	draw();
	// A perfect metal shows nothing but reflections, and without the effect there is none of the
	// wall.
	EXPECT_LT(get_color(32, 50).g, 0.05);
	for (const bool is_rough : { false, true }) {
		// Also combined with several samples for each pixel, where the effect can't read the
		// picture directly and needs it resolved first.
		server.viewport_set_msaa(viewport, is_rough ? VS::VIEWPORT_MSAA_4X : VS::VIEWPORT_MSAA_DISABLED);
		server.environment_set_ssr(environment, true, 128, 0, 0.5, 0.3, is_rough);
		draw();
		EXPECT_GT(get_color(32, 50).g, 0.4);
	}
}

TEST_F(ScreenEffects, let_light_spread_below_surfaces) {
	// The left half is black and the right half white, with the border between columns 31 and 32.
	// Light found on the left has spread below the surface.
	add_wall(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(step(0.5, SCREEN_UV.x)); SSS_STRENGTH = 1.0; }"));
	draw();
	EXPECT_GT(get_color(30, 32).r, 0.1);
	EXPECT_GT(get_color(30, 32).r, get_color(30, 32).b + 0.02f) << "Red gets further.";
	// Far from the border it stays dark, so the spread has a limit.
	EXPECT_LT(get_color(4, 32).r, 0.05);
}

TEST_F(ScreenEffects, leave_alone_what_light_does_not_get_below) {
	add_wall(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(step(0.5, SCREEN_UV.x)); }"));
	// Below the rows that are checked there is something that does scatter light, so the effect
	// runs. It must skip the wall, whose material doesn't ask for it, and leave the border sharp.
	add_cube(make_material("void fragment() { SSS_STRENGTH = 1.0; }"), Vector3(0, -3, 0));
	draw();
	for (int y = 0; y < 32; ++y) {
		expect_color(31, y, Color(0, 0, 0));
		expect_color(32, y, Color(1, 1, 1));
	}
}
