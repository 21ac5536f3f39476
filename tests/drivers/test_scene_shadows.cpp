/*
 * Checks where shadows fall by looking up points of the floor in the drawn picture, for suns, omni
 * lights and spot lights. The fixture builds floor, caster and camera; a test adds lights with
 * add_light, draws, and reads floor points through get_floor, which projects them with the same
 * camera. The filter mode lies in the global project settings, so it is shared by the tests and
 * put back afterwards. The last test skips the picture and follows the slots of a shadow atlas
 * through the renderer's own calls.
 */
#include "servers/visual/visual_server_globals.h"
#include "tests/scene_view.h"

using VS = VisualServer;

// A cube between a light above and a floor, seen from above at a slant.
class SceneShadows : public SceneView {
protected:
	// Members are set up after the base class, so make_material can already use the server here.
	const RID white = make_material("render_mode specular_disabled;");

	const Transform CAMERA{ Basis(Vector3(1, 0, 0), -0.9), Vector3(0, 8, 6) };

	SceneShadows() {
		server.camera_set_transform(camera, CAMERA);
		server.viewport_set_shadow_atlas_size(viewport, 512);
		server.viewport_set_shadow_atlas_quadrant_subdivision(viewport, 0, 1);
		// Quadrant 0 is a single slot and quadrant 1 is divided more finely, so the atlas offers
		// slots of different sizes.
		server.viewport_set_shadow_atlas_quadrant_subdivision(viewport, 1, 4);
		add(server.get_test_cube(), Transform(Basis().scaled(Vector3(8, 0.1, 8)), Vector3(0, -2, 0)), white);
		add(server.get_test_cube(), Transform(Basis().scaled(Vector3(1, 0.3, 1)), Vector3(-2, 0, 0)), white);
	}
	// The setting outlives the fixture, so a mode left behind would change the tests that run
	// next.
	~SceneShadows() override { set_filter_mode(0); }

	void set_filter_mode(int p_mode) { ProjectSettings::get_singleton()->set_setting("rendering/quality/shadows/filter_mode", p_mode); }
	// Straight above the cube.
	RID add_light(const RID &p_light, float p_x = -2) {
		server.light_set_shadow(keep(p_light), true);
		server.light_set_param(p_light, VS::LIGHT_PARAM_RANGE, 20);
		server.light_set_param(p_light, VS::LIGHT_PARAM_SPOT_ANGLE, 60);
		// Almost no falloff, so brightness on the floor tells shadow from light and hardly depends
		// on distance.
		server.light_set_param(p_light, VS::LIGHT_PARAM_ATTENUATION, 0.001);
		server.light_set_param(p_light, VS::LIGHT_PARAM_CONTACT_SHADOW_SIZE, 0);
		// The turn by -90 degrees points the light's -z axis straight down. The result is the
		// instance, which callers need to move or hide the light; p_light stays the handle for its
		// parameters.
		return add(p_light, Transform(Basis(Vector3(1, 0, 0), -Math_PI / 2), Vector3(p_x, 6, 0)));
	}
	Color get_floor(float p_x, float p_z) const {
		// The top of the floor is at -1.9: its center at -2 plus the scaled half height of 0.1.
		const Vector3 seen = CAMERA.affine_inverse().xform(Vector3(p_x, -1.9, p_z));
		// Half the picture divided by the tangent of 30 degrees, for a view 60 degrees high, then
		// by the depth. With SIZE 64, the point (-2, 0.5) is 11.17 deep, so scale is about 4.96
		// and the pixel is near (22, 41).
		const float scale = SIZE / 2 / std::tan(float(Math_PI) / 6) / -seen.z;
		return get_color(SIZE / 2 + seen.x * scale, SIZE / 2 - seen.y * scale);
	}
	void expect_shadow(float p_x = -2) const {
		// At z 0 the cube itself would hide the shadow: the line to the camera passes its
		// underside, y -0.3, at z 0.97, and the cube ends at 1. From z 0.5 it passes at 1.39 and
		// is clear.
		EXPECT_LT(get_floor(p_x, 0.5).r, 0.3);
		EXPECT_GT(get_floor(-p_x, 0.5).r, 0.5);
	}
};
SCENE_VIEW_TESTS(SceneShadows);

TEST_P(SceneShadows, fall_from_all_lights_in_all_filter_modes) {
	const RID split_sun = server.directional_light_create();
	server.light_directional_set_shadow_mode(split_sun, VS::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS);
	const RID omni = server.omni_light_create();
	server.light_omni_set_shadow_mode(omni, VS::LIGHT_OMNI_SHADOW_DUAL_PARABOLOID);
	const RID omni_with_cube = server.omni_light_create();
	server.light_omni_set_shadow_mode(omni_with_cube, VS::LIGHT_OMNI_SHADOW_CUBE);
	const struct {
		const char *name;
		RID light;
		std::vector<int> modes;
	} cases[] = {
		{ "sun", server.directional_light_create(), { 0, 1, 2, 3, 4 } },
		{ "sun with splits", split_sun, { 0, 3 } },
		{ "omni", omni, { 0, 3 } },
		{ "omni with cube", omni_with_cube, { 0, 3 } },
		{ "spot", server.spot_light_create(), { 3, 4 } },
	};
	for (const auto &[name, light, modes] : cases) {
		const RID instance = add_light(light);
		for (const int mode : modes) {
			SCOPED_TRACE(name + std::string(" in mode ") + std::to_string(mode));
			set_filter_mode(mode);
			draw();
			expect_shadow();
		}
		// A light left visible would brighten the shadow of the next case.
		server.instance_set_visible(instance, false);
	}
}

TEST_P(SceneShadows, leave_a_floor_without_stripes_when_a_lamp_shines_along_it) {
	const RID omni = server.omni_light_create();
	server.light_omni_set_shadow_mode(omni, VS::LIGHT_OMNI_SHADOW_CUBE);
	const struct {
		const char *name;
		RID lamp;
		float height;
		int atlas_size;
	} cases[] = {
		{ "a torch that somebody carries", server.spot_light_create(), -0.5, 2048 },
		{ "a lamp with a small part of the map", omni, 0.5, 256 },
	};
	for (const auto &[name, lamp, height, atlas_size] : cases) {
		SCOPED_TRACE(name);
		const RID instance = add_light(lamp);
		server.light_set_param(lamp, VS::LIGHT_PARAM_SHADOW_BIAS, 0.15);
		server.light_set_param(lamp, VS::LIGHT_PARAM_SPOT_ANGLE, 30);
		server.viewport_set_shadow_atlas_size(viewport, atlas_size);
		// Level and low, so light grazes the floor. The torch is 1.4 above it, and the lower edge
		// of its 30 degree cone lands at about z 1.58, just before the first sample at z 1.
		server.instance_set_transform(instance, Transform(Basis(), Vector3(3, height, 4)));
		draw();
		std::vector<float> lit;
		for (float z = 1; z > -3; z -= 0.1f) {
			lit.push_back(get_floor(3, z).r);
		}
		// The same lamp without shadows gives the values to compare with. Nothing stands between
		// lamp and samples, so any difference is the floor shadowing itself.
		server.light_set_shadow(lamp, false);
		draw();
		for (size_t i = 0; i < lit.size(); ++i) {
			EXPECT_NEAR(lit[i], get_floor(3, 1 - 0.1f * i).r, 0.05) << i;
		}
		server.instance_set_visible(instance, false);
	}
}

// One that looks up, below a lamp with the same mirrored parent.
TEST_P(SceneShadows, of_a_one_sided_leaf_fall_in_a_mirrored_level) {
	Array arrays;
	arrays.resize(VS::ARRAY_MAX);
	// Both triangles run clockwise seen from above. No normals are given, since the test looks at
	// the leaf's shadow and not at its color.
	arrays[VS::ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3(-1, 0, 1), Vector3(-1, 0, -1), Vector3(1, 0, -1), Vector3(-1, 0, 1),
		Vector3(1, 0, -1), Vector3(1, 0, 1) };
	const RID leaf = keep(server.mesh_create());
	server.mesh_add_surface_from_arrays(leaf, VS::PRIMITIVE_TRIANGLES, arrays);
	// The scale of -1 turns the winding of triangles around and moves x -2 to 2. If the winding
	// were not corrected for both leaf and lamp, the leaf could be culled and cast nothing.
	const Transform level(Basis().scaled(Vector3(-1, 1, 1)));
	add(leaf, level * Transform(Basis(), Vector3(-2, 0, 0)), white);
	server.instance_set_transform(
			add_light(server.spot_light_create()), level * Transform(Basis(Vector3(1, 0, 0), -Math_PI / 2), Vector3(-2, 6, 0)));
	draw();
	EXPECT_LT(get_floor(2, 0.5).r, 0.3);
	EXPECT_GT(get_floor(0, 0.5).r, 0.5);
}

// While a spot light is in sight, depths are compared instead. Lights that stand still must be drawn for both.
TEST_P(SceneShadows, stay_when_the_kind_of_map_changes) {
	set_filter_mode(3);
	add_light(server.omni_light_create());
	add_light(server.omni_light_create());
	const RID spot = add_light(server.spot_light_create());
	for (const bool is_visible : { false, true, false }) {
		server.instance_set_visible(spot, is_visible);
		draw();
		expect_shadow();
	}
	// A new size makes the old slots useless, so even lights that stand still have to be drawn
	// again.
	server.viewport_set_shadow_atlas_size(viewport, 256);
	draw();
	expect_shadow();
	const int last_count = program_count;
	draw();
	// Nothing has changed since the last draw, so program_count must not move.
	EXPECT_EQ(program_count, last_count);
}

// The older renderer keeps those of suns elsewhere.
TEST_P(SceneShadows, need_room_in_the_view) {
	const RID sun = server.directional_light_create();
	add_light(sun);
	server.viewport_set_shadow_atlas_size(viewport, 0);
	const auto count_draws = [this] {
		draw();
		return server.viewport_get_render_info(viewport, VS::VIEWPORT_RENDER_INFO_DRAW_CALLS_IN_FRAME);
	};
	const int count = count_draws();
	server.light_set_shadow(sun, false);
	// Switching the shadow off must save draw calls in the older renderer. In the other one the
	// count must not fall, because with an atlas of size 0 no shadow was drawn before either.
	EXPECT_EQ(count > count_draws(), is_old);
}

TEST_P(SceneShadows, of_two_suns_keep_apart) {
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(1, 0.3, 1)), Vector3(2, 0, 0)), white);
	for (const Color &color : { Color(1, 0, 0), Color(0, 1, 0) }) {
		const RID sun = server.directional_light_create();
		server.light_set_color(sun, color);
		const RID instance = add_light(sun);
		if (color.g > 0) {
			// From the side, so that its shadows lie further to the right.
			server.instance_set_transform(
					instance, Transform(Basis(Vector3(0, 0, 1), Math_PI / 4) * Basis(Vector3(1, 0, 0), -Math_PI / 2)));
		}
	}
	for (const int mode : { 0, 3 }) {
		set_filter_mode(mode);
		draw();
		SCOPED_TRACE(mode);
		// Red comes straight down and is blocked here. Green travels right and down at 45 degrees,
		// so over this point it passes y 0 at x -3.9, beyond the cube's edge at -3, and arrives
		// with about 0.71 of its strength.
		EXPECT_LT(get_floor(-2, 0.5).r, 0.1);
		EXPECT_GT(get_floor(-2, 0.5).g, shown(Color(0, 0.6, 0)).g);
		// The green shadow of the left cube is shifted by 1.9, from x -2 to -0.1, where red shines
		// freely. A sun reading the other's map would fail one of these two places.
		EXPECT_GT(get_floor(-0.1, 0.5).r, 0.9);
		EXPECT_LT(get_floor(-0.1, 0.5).g, 0.1);
	}
}

TEST_P(SceneShadows, share_an_atlas) {
	RasterizerScene *scene = VSG::scene_render;
	const RID atlas = scene->shadow_atlas_create();
	const RID light = keep(server.omni_light_create());
	RID lights[3];
	for (RID &instance : lights) {
		instance = scene->light_instance_create(light);
	}
	EXPECT_FALSE(scene->shadow_atlas_update_light(atlas, lights[0], 1, 1)) << "It has no size.";
	scene->shadow_atlas_set_size(atlas, 100);
	EXPECT_FALSE(scene->shadow_atlas_update_light(atlas, lights[0], 1, 1)) << "It has no slots.";
	{
		const Silence silence;
		// A negative size, a quadrant past the last one, 3, and a huge subdivision are given on
		// purpose.
		scene->shadow_atlas_set_size(atlas, -1);
		scene->shadow_atlas_set_quadrant_subdivision(atlas, 4, 1);
		scene->shadow_atlas_set_quadrant_subdivision(atlas, 0, 16384);
	}
	scene->shadow_atlas_set_quadrant_subdivision(atlas, 0, 1);
	scene->shadow_atlas_set_quadrant_subdivision(atlas, 3, 1);
	// Lights marked visible in the current pass hold on to their slots, which is why the third one
	// is refused below.
	scene->set_pass_context(1000);
	for (const RID &instance : lights) {
		scene->light_instance_mark_visible(instance);
	}
	for (int i = 0; i < 2; ++i) {
		EXPECT_TRUE(scene->shadow_atlas_update_light(atlas, lights[i], 1, 1));
		EXPECT_FALSE(scene->shadow_atlas_update_light(atlas, lights[i], 1, 1)) << "It is as it was.";
		// The last argument is a version: a new one asks for a redraw although the light has its
		// slot. The coverage of NAN must not upset the choice of a slot.
		EXPECT_TRUE(scene->shadow_atlas_update_light(atlas, lights[i], NAN, 2));
	}
	EXPECT_FALSE(scene->shadow_atlas_update_light(atlas, lights[2], 1, 1)) << "Both slots are in use.";
	EXPECT_TRUE(scene->free(lights[0]));
	EXPECT_TRUE(scene->shadow_atlas_update_light(atlas, lights[2], 1, 1));
	scene->shadow_atlas_set_quadrant_subdivision(atlas, 0, 3);
	scene->shadow_atlas_set_size(atlas, 256);
	// Version 2 was drawn before, yet the answer is true, since the new layout and size have taken
	// the old slot away.
	EXPECT_TRUE(scene->shadow_atlas_update_light(atlas, lights[1], 1, 2));
	EXPECT_TRUE(scene->free(atlas));
	// The second free must report that the atlas is unknown. The lights outlive it and are still
	// freed below.
	EXPECT_FALSE(scene->free(atlas));
	EXPECT_TRUE(scene->free(lights[1]));
	EXPECT_TRUE(scene->free(lights[2]));
}
