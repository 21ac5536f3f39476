/*
 * Draws small scenes through the visual server and reads single pixels back, to check where
 * geometry lands, which side of it shows and what hides what. Squares half a unit wide stand on a
 * grid of whole units, and a unit in the plane z = 0 takes 11 pixels, counted from the middle of
 * the picture at (32, 32). A test makes its meshes and materials, adds them as instances, calls
 * draw and then compares colours, so a change to the scene needs another draw before it can be
 * checked.
 */
#include "tests/scene_view.h"

using VS = VisualServer;

class SceneGeometry : public SceneView {
protected:
	// Shows the colour of the vertices unlit. A mesh without colours comes out white, while
	// immediate geometry and particles show the colours they bring.
	const RID white = make_material("render_mode unshaded; void fragment() { ALBEDO = COLOR.rgb; }");

	// A square of half a unit that looks at the camera. With bones, the first one moves it.
	Array make_square(const Vector3 &p_middle = Vector3(), bool p_has_bones = false) {
		PoolVector<Vector3> vertices;
		PoolVector<int> bones;
		PoolVector<float> weights;
		for (const Vector3 &corner : { Vector3(-1, -1, 0), Vector3(-1, 1, 0), Vector3(1, 1, 0), Vector3(1, -1, 0) }) {
			// The corners lie 0.25 from the middle, so squares on neighbouring places leave a gap
			// of half a unit and can't cover each other's pixel.
			vertices.push_back(p_middle + corner * 0.25f);
			for (int i = 0; i < 4; ++i) {
				bones.push_back(0);
				// A vertex has four pairs of bone and weight. The first weighs 1 and the rest 0,
				// so bone 0 moves the vertex fully.
				weights.push_back(i == 0);
			}
		}
		PoolVector<int> indices;
		// Both triangles run clockwise as seen from the camera, which makes this the front side.
		// Another order would have the square culled.
		for (const int index : { 0, 1, 2, 0, 2, 3 }) {
			indices.push_back(index);
		}
		Array arrays;
		arrays.resize(VS::ARRAY_MAX);
		arrays[VS::ARRAY_VERTEX] = vertices;
		arrays[VS::ARRAY_INDEX] = indices;
		if (p_has_bones) {
			arrays[VS::ARRAY_BONES] = bones;
			arrays[VS::ARRAY_WEIGHTS] = weights;
		}
		return arrays;
	}
	RID make_mesh(const Array &p_arrays, const Array &p_blend_shapes = Array()) {
		const RID mesh = keep(server.mesh_create());
		// The number of shapes has to be known before a surface is added that carries them.
		// Without shapes it is 0.
		server.mesh_set_blend_shape_count(mesh, p_blend_shapes.size());
		server.mesh_add_surface_from_arrays(mesh, VS::PRIMITIVE_TRIANGLES, p_arrays, p_blend_shapes);
		return mesh;
	}
	// The place of something that is a square away from the middle, for each step.
	bool is_white(int p_steps_x, int p_steps_y = 0) const { return get_color(32 + p_steps_x * 11, 32 - p_steps_y * 11).r > 0.5; }
};
SCENE_VIEW_TESTS(SceneGeometry);

TEST_P(SceneGeometry, moves_with_bones_and_blend_shapes) {
	const RID skinned = make_mesh(make_square(Vector3(), true));
	const RID skeleton = keep(server.skeleton_create());
	server.skeleton_allocate(skeleton, 1);
	// The bone lifts the square by one unit, from (-2, 0) to (-2, 1). The old place is checked
	// too, so a second, unmoved square would be noticed.
	server.skeleton_bone_set_transform(skeleton, 0, Transform(Basis(), Vector3(0, 1, 0)));
	server.instance_attach_skeleton(add(skinned, Transform(Basis(), Vector3(-2, 0, 0)), white), skeleton);

	// Two that share a mesh, but not their shape.
	Array shape = make_square(Vector3(0, 2, 0));
	// The shape brings vertices only. Its triangles are those of the base square.
	shape[VS::ARRAY_INDEX] = Variant();
	Array shapes;
	shapes.push_back(shape);
	const RID blended = make_mesh(make_square(), shapes);
	for (int i = 0; i < 2; ++i) {
		// The first copy has weight 0 and stays. The second has 0.5 of a shape that lies two units
		// up, so its middle lands at y = 1. Where shapes aren't drawn it remains at y = 0.
		server.instance_set_blend_shape_weight(add(blended, Transform(Basis(), Vector3(i, 0, 0)), white), 0, i * 0.5f);
	}
	draw();
	EXPECT_TRUE(is_white(-2, 1));
	EXPECT_FALSE(is_white(-2, 0));
	EXPECT_TRUE(is_white(0, 0));
	// Only the newer renderer draws shapes.
	EXPECT_EQ(is_white(1, 1), !is_old);
	EXPECT_EQ(is_white(1, 0), is_old);
}

TEST_P(SceneGeometry, shows_mirrored_instances_from_the_side_that_looks_here) {
	const RID square = make_mesh(make_square());
	// A negative scale on one axis turns the order of the corners around, so the front of the
	// square would count as its back unless the renderer makes up for it.
	const auto mirror = [](int p_x) { return Transform(Basis().scaled(Vector3(-1, 1, 1)), Vector3(p_x, 0, 0)); };
	// With culling off the square shows either way, so the colour has to tell the side: yellow for
	// the front, red for the back.
	add(square, mirror(-1),
			make_material("render_mode unshaded, cull_disabled; void fragment() { ALBEDO = vec3(1.0, FRONT_FACING ? 1.0 : 0.0, 0.0); }"));
	// This shader takes its axes from the camera and just the place from the instance. The
	// mirroring is lost on the way, though the transform of the instance still has it.
	add(square, mirror(0),
			make_material("render_mode unshaded; void vertex() { MODELVIEW_MATRIX = INV_CAMERA_MATRIX * "
						  "mat4(CAMERA_MATRIX[0], CAMERA_MATRIX[1], CAMERA_MATRIX[2], WORLD_MATRIX[3]); }"));
	// Its only copy is mirrored back.
	const RID copies = keep(server.multimesh_create());
	server.multimesh_allocate(copies, 1, VS::MULTIMESH_TRANSFORM_3D, VS::MULTIMESH_COLOR_NONE);
	server.multimesh_set_mesh(copies, square);
	server.multimesh_instance_set_transform(copies, 0, mirror(0));
	add(copies, mirror(1), make_material("render_mode unshaded;"));
	// Here the instance isn't mirrored but its copy is, so the transform of the instance alone
	// doesn't tell which way the corners run.
	add(copies, Transform(Basis(), Vector3(2, 0, 0)), make_material("render_mode unshaded;"));
	for (const int side : { 1, -1 }) {
		// A side of -1 mirrors the camera as well, which swaps left and right: the square at x =
		// -1 moves from pixel 21 to pixel 43. That is why the places below depend on side.
		server.camera_set_transform(camera, Transform(Basis().scaled(Vector3(side, 1, 1)), Vector3(0, 0, 5)));
		for (const bool is_flipped : { false, true }) {
			// Flipping the picture reverses the order of the corners once more. The squares lie in
			// the middle row, so they keep their places.
			server.viewport_set_vflip(viewport, is_flipped);
			draw();
			expect_color(32 - side * 11, 32, Color(1, 1, 0));
			expect_color(32, 32, Color(1, 1, 1));
			expect_color(32 + side * 11, 32, Color(1, 1, 1));
			EXPECT_TRUE(is_white(side * 2));
		}
	}
}

// They may be drawn at once, which nobody must be able to tell.
TEST_P(SceneGeometry, draws_each_copy_as_if_it_were_alone) {
	const RID square = make_mesh(make_square());
	std::vector<RID> copies;
	for (int i = 0; i < 10; ++i) {
		// Five columns and two rows: copy 7 stands at x = 7 % 5 - 2 = 0 and y = 7 / 5 = 1. Every
		// third copy, from the first on, is mirrored, so neighbours differ in the order of their
		// corners.
		copies.push_back(add(square, Transform(Basis().scaled(Vector3(i % 3 ? 1 : -1, 1, 1)), Vector3(i % 5 - 2, i / 5, 0))));
	}
	// Gives all copies the same material, draws once and counts the places that are white. The
	// copies differ in nothing but their transform then, which invites drawing them together.
	const auto count_white = [&](const char *p_code) {
		const RID material = make_material(p_code);
		for (const RID &copy : copies) {
			server.instance_geometry_set_material_override(copy, material);
		}
		draw();
		int count = 0;
		for (int i = 0; i < 10; ++i) {
			count += is_white(i % 5 - 2, i / 5);
		}
		return count;
	};
	// Each code is white only if a copy sees what it would see alone: no custom data, an
	// INSTANCE_ID of 0, and its own WORLD_MATRIX. In the last, a pixel is at most 0.25 from its
	// own middle, but at least 0.75 from that of a neighbour.
	for (const char *code : {
				 "render_mode unshaded; void vertex() { COLOR = vec4(1.0) - INSTANCE_CUSTOM; } void fragment() { ALBEDO = COLOR.rgb; }",
				 "render_mode unshaded; void vertex() { COLOR = vec4(INSTANCE_ID == 0 ? 1.0 : 0.0); } void fragment() { ALBEDO = "
				 "COLOR.rgb; }",
				 "render_mode unshaded; void fragment() { ALBEDO = vec3(abs(VERTEX.x - WORLD_MATRIX[3].x) < 0.3 ? 1.0 : 0.0); }",
		 }) {
		EXPECT_EQ(count_white(code), 10) << code;
	}
	const RID lamp = keep(server.omni_light_create());
	server.light_set_param(lamp, VS::LIGHT_PARAM_RANGE, 20);
	server.light_set_param(lamp, VS::LIGHT_PARAM_ENERGY, 8);
	server.light_set_cull_mask(lamp, 1);
	add(lamp, Transform(Basis(), Vector3(0, 0, 5)));
	// Copy 7 leaves the layer that the lamp shines on, while it shares mesh and material with the
	// others. Drawn with their lights it would be white too, so 9 are expected and the dark one
	// must be at (0, 1).
	server.instance_set_layer_mask(copies[7], 2);
	EXPECT_EQ(count_white("void fragment() { SPECULAR = 0.0; }"), 9);
	EXPECT_FALSE(is_white(0, 1));
}

TEST_P(SceneGeometry, is_lit_without_normals_and_when_pressed_flat) {
	add(keep(server.directional_light_create()));
	const String code = "void fragment() { SPECULAR = 0.0; }";
	const RID material = make_material(code);
	const RID square = make_mesh(make_square());
	const RID immediate = keep(server.immediate_create());
	server.immediate_begin(immediate, VS::PRIMITIVE_TRIANGLES);
	for (const Vector3 &corner : { Vector3(-0.3, -0.3, 0), Vector3(0, 0.3, 0), Vector3(0.3, -0.3, 0) }) {
		server.immediate_vertex(immediate, corner);
	}
	server.immediate_end(immediate);
	// A scale of 0 along z leaves a basis without an inverse, so normals can't be had by inverting
	// it.
	const Basis flat = Basis().scaled(Vector3(1, 1, 0));
	add(square, Transform(Basis(), Vector3(-1, 0, 0)), material);
	add(immediate, Transform(), material);
	add(square, Transform(flat, Vector3(1, 0, 0)), material);
	// This mode asks for normals that hold under uneven scales, which is the hardest case for a
	// basis that can't be inverted.
	add(square, Transform(flat, Vector3(0, 1, 0)), make_material("render_mode ensure_correct_normals; " + code));
	// Nothing is left of its normals.
	add(square, Transform(Basis(), Vector3(0, -1, 0)), make_material("void vertex() { NORMAL = vec3(0.0); }" + code));
	draw();
	// The places in order: flat at the right is the third, and the last two are one unit above and
	// one below the middle.
	for (const Point2 &place : { Point2(21, 32), Point2(32, 32), Point2(43, 32), Point2(32, 21), Point2(32, 43) }) {
		EXPECT_GT(get_color(place.x, place.y).r, 0.95) << place.x << ", " << place.y;
	}
}

TEST_P(SceneGeometry, streams_immediate_chunks) {
	const RID immediate = keep(server.immediate_create());
	// Two chunks in one object, side by side. The second must keep its own vertices and colours
	// and not take those of the first.
	for (int i = 0; i < 2; ++i) {
		server.immediate_begin(immediate, VS::PRIMITIVE_TRIANGLE_FAN);
		int count = 0;
		for (const Vector3 &corner : { Vector3(-1, -1, 0), Vector3(-1, 1, 0), Vector3(1, 1, 0), Vector3(1, -1, 0) }) {
			// Some colours come late.
			if (i == 0 || ++count > 2) {
				server.immediate_color(immediate, i == 0 ? Color(1, 0, 0) : Color(1, 1, 0));
			}
			server.immediate_vertex(immediate, corner * 0.25f + Vector3(i, 0, 0));
		}
		server.immediate_end(immediate);
	}
	add(immediate, Transform(), white);
	draw();
	expect_color(32, 32, Color(1, 0, 0));
	expect_color(43, 32, Color(1, 1, 0));
}

TEST_F(SceneGeometry, draws_particles) {
	const RID shader = keep(server.shader_create());
	// Particles 0, 1 and 2 go to x = -1, 0 and 1, and the one in the middle is yellow. A mix-up of
	// places and colours shows at once.
	server.shader_set_code(shader,
			"shader_type particles; void vertex() { TRANSFORM[3].x = float(INDEX) - 1.0; COLOR = vec4(1.0, float(INDEX == 1), 0.0, 1.0); "
			"}");
	const RID process = keep(server.material_create());
	server.material_set_shader(process, shader);
	const RID particles = keep(server.particles_create());
	server.particles_set_amount(particles, 3);
	// With full explosiveness all three start together, so none is missing while the first frames
	// are drawn.
	server.particles_set_explosiveness_ratio(particles, 1);
	server.particles_set_process_material(particles, process);
	server.particles_set_draw_passes(particles, 1);
	server.particles_set_draw_pass_mesh(particles, 0, make_mesh(make_square()));
	server.particles_set_emitting(particles, true);
	const RID instance = add(particles, Transform(), white);
	// The order of drawing may change, but neither the place nor the colour of a particle.
	for (const VS::ParticlesDrawOrder order :
			{ VS::PARTICLES_DRAW_ORDER_INDEX, VS::PARTICLES_DRAW_ORDER_LIFETIME, VS::PARTICLES_DRAW_ORDER_VIEW_DEPTH }) {
		server.particles_set_draw_order(particles, order);
		server.particles_restart(particles);
		for (int i = 0; i < 3; ++i) {
			draw();
		}
		SCOPED_TRACE(order);
		expect_color(21, 32, Color(1, 0, 0));
		expect_color(32, 32, Color(1, 1, 0));
		expect_color(43, 32, Color(1, 0, 0));
	}

	// Those that stay in the world begin where the instance is now.
	server.particles_set_use_local_coordinates(particles, false);
	server.shader_set_code(
			shader, "shader_type particles; void vertex() { if (RESTART) { TRANSFORM = EMISSION_TRANSFORM; } COLOR = vec4(1.0); }");
	for (const int x : { 1, -1 }) {
		// The restart comes before the move on purpose: the particles have to start from where the
		// instance is when drawn, not from where it was at the restart.
		server.particles_restart(particles);
		server.instance_set_transform(instance, Transform(Basis(), Vector3(x, 0, 0)));
		draw();
		EXPECT_TRUE(is_white(x));
	}
}

TEST_P(SceneGeometry, outlines_an_instance) {
	const RID cube = add_cube(white);
	const RID lines = make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }");
	server.material_set_line_width(lines, 1);
	server.hvk_material_set_is_additional_material(lines, true);
	server.hvk_instance_set_outline(cube, true);
	server.hvk_instance_set_additional_material(cube, lines);
	// What comes next is hidden again by what lies in front.
	add(make_mesh(make_square()), Transform(Basis(), Vector3(0, 0, -3)),
			make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.0, 0.0, 1.0); }"));
	draw();
	expect_color(32, 32, Color(1, 1, 1));
	int red = 0;
	for (int x = 0; x < SIZE; ++x) {
		const Color color = get_color(x, 32);
		// Neither the white cube nor the blue square counts, as white has green in it and blue has
		// no red.
		red += color.r > 0.9f && color.g < 0.1f;
	}
	EXPECT_GT(red, 1);
	// The cube is two units wide, at least 22 pixels. Fewer than 14 red ones mean that lines were
	// drawn around it and its face wasn't filled.
	EXPECT_LT(red, 14);
}

TEST_F(SceneGeometry, shows_what_is_drawn_for_debugging) {
	add_cube(white, Vector3(0, 0, -1));
	add_cube(white, Vector3(0, 0, -4));
	server.viewport_set_debug_draw(viewport, VS::VIEWPORT_DEBUG_DRAW_OVERDRAW);
	draw();
	// Once for each of both cubes.
	const Color once = get_color(21, 32);
	EXPECT_GT(once.g, 0.2);
	EXPECT_GT(get_color(32, 32).g, once.g + 0.05f);
	server.viewport_set_debug_draw(viewport, VS::VIEWPORT_DEBUG_DRAW_WIREFRAME);
	// Lines for a wireframe are made along with the mesh, so the switch has to be on while
	// make_mesh runs. The cubes were added before, and the last frame has to cope with both kinds.
	server.set_debug_generate_wireframes(true);
	add(make_mesh(make_square()), Transform(Basis().scaled(Vector3(4, 4, 1)), Vector3(0, 0, 1)), white);
	server.set_debug_generate_wireframes(false);
	draw();
}

TEST_P(SceneGeometry, stays_in_sight_whatever_it_does_with_depths) {
	// The codes begin with a semicolon or a comma because they continue the render_mode line
	// below. The first moves its depth back a little, so it would fail against its own true depth.
	// The second is red only where the depth texture still holds the far end, and not the cube
	// itself.
	for (const char *code : { "; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); DEPTH = FRAGCOORD.z + 0.001; }",
				 ", depth_draw_alpha_prepass; void fragment() { ALBEDO = vec3(step(0.999, texture(DEPTH_TEXTURE, SCREEN_UV).r), 0.0, 0.0); "
				 "}" }) {
		const RID cube = add_cube(make_material("render_mode unshaded" + String(code)));
		// Several frames in a row, so that depths left over from one would show in the next.
		for (int i = 0; i < 3; ++i) {
			draw();
			expect_color(32, 32, Color(1, 0, 0));
		}
		server.instance_set_visible(cube, false);
	}
}

// What lies behind in the same place must not shine through, and must not flicker where the depths of two passes meet.
TEST_P(SceneGeometry, hides_what_is_behind) {
	add_cube(white);
	// Isn't seen from here, and hides nothing, though both sides throw shadows.
	const RID back = add(make_mesh(make_square()), Transform(Basis(Vector3(0, 1, 0), Math_PI), Vector3(0, 0, 2)), white);
	// This must count for shadows alone. If it let the back side into a pass for depths, the
	// square at z = 2 would punch a hole into the white cube.
	server.instance_geometry_set_cast_shadows_setting(back, VS::SHADOW_CASTING_SETTING_DOUBLE_SIDED);
	// These reach the same position by different ways, and the last may discard pixels. In each
	// case the depths of the passes must agree exactly.
	for (const char *code : { "render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }",
				 "render_mode unshaded; void vertex() { VERTEX *= 1.0; } void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }",
				 "render_mode unshaded; void vertex() { POSITION = PROJECTION_MATRIX * (MODELVIEW_MATRIX * vec4(VERTEX, 1.0)); }"
				 " void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }",
				 "render_mode unshaded, world_vertex_coords; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); if (UV.x > 9.0) { discard; } "
				 "}" }) {
		// The tilt makes depth vary from pixel to pixel, so small differences in rounding can't
		// stay unnoticed in the 12 by 12 pixels read below.
		const RID red =
				add(server.get_test_cube(), Transform(Basis(Vector3(1, 2, 3).normalized(), 0.3), Vector3(0, 0, -3)), make_material(code));
		draw();
		expect_color(32, 32, Color(1, 1, 1));
		server.instance_set_transform(red, Transform(Basis(Vector3(1, 2, 3).normalized(), 0.3), Vector3(0, 0, 2)));
		draw();
		for (int x = 26; x < 38; ++x) {
			for (int y = 26; y < 38; ++y) {
				expect_color(x, y, Color(1, 0, 0));
			}
		}
		server.instance_set_visible(red, false);
	}
	// What is drawn first hides the rest without a pass for depths, too.
	server.viewport_set_usage(viewport, VS::VIEWPORT_USAGE_3D_NO_EFFECTS);
	const RID green = make_material("render_mode unshaded, depth_draw_alpha_prepass; void fragment() { ALBEDO = vec3(0.0, 1.0, 0.0); }");
	// A lower priority is drawn earlier. Green lies in front of the white cube, so unless it
	// writes its depth, white is painted over it.
	server.material_set_render_priority(green, -1);
	add_cube(green, Vector3(0, 0, 1));
	draw();
	expect_color(32, 32, Color(0, 1, 0));
}
