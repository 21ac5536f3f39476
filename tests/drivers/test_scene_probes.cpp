/*
 * Draws small scenes and reads single pixels back, to check that probes bring in light from things
 * the camera does not see. Most scenes are built from materials, cubes and probes, drawn until the
 * probe has been filled, and judged at pixels whose place tells which object must show there. One
 * test leaves pictures aside and asks the renderer about the cells of a reflection atlas, which
 * needs a size and a subdivision before an instance can begin to render.
 */
#include "servers/visual/visual_server_globals.h"
#include "tests/gi_probe_cells.h"
#include "tests/scene_view.h"

using VS = VisualServer;

class SceneProbes : public SceneView {};
SCENE_VIEW_TESTS(SceneProbes);

TEST_P(SceneProbes, reflect_what_is_around_them) {
	server.scenario_set_reflection_atlas_size(scenario, 256, 4);
	const RID mirror = make_material("void fragment() { METALLIC = 1.0; ROUGHNESS = 0.0; }");
	// The cube reaches 1 to each side before it is scaled, so this is a wall of 16 by 16 with its
	// front at z -0.9.
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(8, 8, 0.1)), Vector3(0, 0, -1)), mirror);
	// Behind the camera, to the right of it, and above.
	const auto add_panel = [this](const Vector3 &p_origin, const char *p_color) {
		const RID panel = make_material(String("render_mode unshaded, cull_disabled; void fragment() { ALBEDO = ") + p_color + "; }");
		return add(server.get_test_cube(), Transform(Basis().scaled(Vector3(2, 2, 2)), p_origin), panel);
	};
	add_panel(Vector3(4, 4, 10), "vec3(1.0, 0.0, 0.0)");
	add_panel(Vector3(4, -4, 10), "vec3(0.0, 1.0, 0.0)");
	add_panel(Vector3(-4, 4, 10), "vec3(0.0, 0.0, 1.0)");
	draw();
	// Black without a probe, so the colors further down can only come from the probe.
	expect_color(50, 14, Color());

	const RID probe = keep(server.reflection_probe_create());
	server.reflection_probe_set_extents(probe, Vector3(20, 20, 20));
	server.reflection_probe_set_max_distance(probe, 50);
	add(probe);
	// A reflection is finished in steps, six of postprocessing alone in share_an_atlas, so several
	// frames pass before pixels are read.
	for (int i = 0; i < 16; ++i) {
		draw();
	}
	const auto expect_largest = [this](int p_x, int p_y, int p_channel) {
		const Color color = get_color(p_x, p_y);
		const float channels[] = { color.r, color.g, color.b };
		for (int i = 0; i < 3; ++i) {
			// Checks both directions: the wanted channel must exceed 0.4 and the other two must
			// not. For channel 0, (0.7, 0.1, 0.1) passes and (0.7, 0.5, 0.1) fails at i 1.
			EXPECT_EQ(channels[i] > 0.4f, i == p_channel) << p_x << ", " << p_y << ", " << i;
		}
	};
	expect_largest(50, 14, 0);
	expect_largest(50, 50, 1);
	expect_largest(14, 14, 2);
	// No panel stands at (-4, -4, 10), so a color here would mean that the reflection is turned or
	// mirrored.
	expect_color(14, 50, Color(), 0.1);
}

// One is drawn in each frame, the other one a little at a time.
TEST_P(SceneProbes, do_not_mix_what_they_see) {
	server.scenario_set_reflection_atlas_size(scenario, 256, 4);
	server.camera_set_cull_mask(camera, 1);
	const RID mirror = make_material("void fragment() { METALLIC = 1.0; ROUGHNESS = 0.0; }");
	for (int i = 0; i < 2; ++i) {
		add_cube(mirror, Vector3(i * 4 - 2, 0, -1));
		const RID room_material = make_material(String("render_mode unshaded, cull_disabled; void fragment() { ALBEDO = ") +
				(i == 0 ? "vec3(1.0, 0.0, 0.0); }" : "vec3(0.0, 1.0, 0.0); }"));
		const RID room = add(server.get_test_cube(), Transform(Basis().scaled(Vector3(20, 20, 20))), room_material);
		// The rooms get masks 2 and 4 while the camera has 1, so it sees neither. Their colors
		// reach the picture through the probe with the same mask.
		server.instance_set_layer_mask(room, 2 << i);
		const RID probe = keep(server.reflection_probe_create());
		// With centers at x -2 and 2, the boxes end at -0.5 and 0.5 and do not overlap, so no
		// place is lit by a blend of both.
		server.reflection_probe_set_extents(probe, Vector3(1.5, 1.5, 1.5));
		server.reflection_probe_set_max_distance(probe, 50);
		server.reflection_probe_set_cull_mask(probe, 2 << i);
		server.reflection_probe_set_update_mode(probe, i == 0 ? VS::REFLECTION_PROBE_UPDATE_ONCE : VS::REFLECTION_PROBE_UPDATE_ALWAYS);
		add(probe, Transform(Basis(), Vector3(i * 4 - 2, 0, -1)));
	}
	for (int i = 0; i < 9; ++i) {
		draw();
	}
	EXPECT_GT(get_color(14, 32).r, get_color(14, 32).g + 0.5f);
	EXPECT_GT(get_color(50, 32).g, get_color(50, 32).r + 0.5f);
}

TEST_F(SceneProbes, share_an_atlas) {
	RasterizerScene *scene = VSG::scene_render;
	const RID probe = keep(server.reflection_probe_create());
	const RID atlas = scene->reflection_atlas_create();
	RID probes[5];
	for (RID &instance : probes) {
		instance = scene->reflection_probe_instance_create(probe);
		EXPECT_TRUE(scene->reflection_probe_instance_needs_redraw(instance));
	}
	EXPECT_FALSE(scene->reflection_probe_instance_begin_render(probes[0], atlas));
	scene->reflection_atlas_set_size(atlas, 100);
	scene->reflection_atlas_set_subdivision(atlas, 3);
	for (int i = 0; i < 5; ++i) {
		// A subdivision of 3 gives four cells here, so probes[4] is refused until another instance
		// gives its cell up.
		EXPECT_EQ(scene->reflection_probe_instance_begin_render(probes[i], atlas), i < 4) << "There are four cells.";
	}
	for (int i = 0; i < 6; ++i) {
		EXPECT_FALSE(scene->reflection_probe_instance_has_reflection(probes[0])) << "It is still black.";
		// The first five steps return false and the sixth true. Until then the instance must not
		// count as having a reflection.
		EXPECT_EQ(scene->reflection_probe_instance_postprocess_step(probes[0]), i == 5);
	}
	EXPECT_TRUE(scene->reflection_probe_instance_has_reflection(probes[0]));
	EXPECT_FALSE(scene->reflection_probe_instance_needs_redraw(probes[0]));
	EXPECT_TRUE(scene->free(probes[0]));
	// Freeing probes[0] has emptied a cell, which the instance refused before can now take.
	EXPECT_TRUE(scene->reflection_probe_instance_begin_render(probes[4], atlas));
	scene->reflection_atlas_set_subdivision(atlas, 0);
	EXPECT_FALSE(scene->reflection_probe_instance_has_reflection(probes[4]));
	EXPECT_TRUE(scene->free(atlas));
	// Starts at 1 because probes[0] is gone already. The others outlive their atlas and must still
	// be freed without trouble.
	for (int i = 1; i < 5; ++i) {
		EXPECT_TRUE(scene->free(probes[i]));
	}
}

TEST_F(SceneProbes, bring_the_light_of_what_shines_around) {
	// Behind the camera everything is red.
	std::vector<Leaf> leaves;
	for (int i = 0; i < 64; ++i) {
		// A wall of 8 by 8 cells at z 7. Cells are world positions plus 4, so i 10 is cell (2, 1,
		// 7), which begins at (-2, -3, 3) in the world.
		leaves.push_back({ i % 8, i / 8, 7, 0, 0xFF0000FF, 0x808080, 255 });
	}
	const RID probe = keep(server.gi_probe_create());
	server.gi_probe_set_bounds(probe, AABB(Vector3(-4, -4, -4), Vector3(8, 8, 8)));
	server.gi_probe_set_to_cell_xform(probe, Transform(Basis(), Vector3(4, 4, 4)));
	server.gi_probe_set_dynamic_data(probe, make_cells(4, 8, 8, 8, leaves));
	const RID cube = add_cube(make_material("void fragment() { SPECULAR = 0.0; }"));
	server.instance_geometry_set_flag(cube, VS::INSTANCE_FLAG_USE_BAKED_LIGHT, true);
	draw();
	expect_color(32, 32, Color());
	add(probe);
	// They are lit on a thread of their own.
	while (get_color(32, 32).r < 0.2f) {
		// The pause gives the other thread time, and the draw renews the picture that the loop
		// condition reads.
		OS::get_singleton()->delay_usec(2000);
		draw();
	}
	EXPECT_LT(get_color(32, 32).g, 0.05);
}
