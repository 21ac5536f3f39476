/*
 * Draws small 3D scenes with the OpenGL 2 renderer and checks the colour at single pixels, besides
 * linking shader variants without drawing. The tests put meshes, lights and materials into a
 * scene, draw it and read the picture, or in the last test the window itself. They share the
 * renderer's live configuration: a test may switch features off in it, and the fixture puts the
 * saved copy back when the test is over.
 */
#include "servers/visual/visual_server_globals.h"
#include "tests/scene_view.h"

using VS = VisualServer;
using Scene = SceneShaderGLES2;

// What only the older renderer does, or does in another way.
class OldScene : public SceneView {
protected:
	// A reference into the renderer's storage, so what a test writes here takes effect at once.
	// The cast holds only because this suite runs with OpenGL 2.1 alone. It has to be declared
	// before last_config, which is copied from it.
	RasterizerStorageGLES2::Config &config = static_cast<RasterizerStorageGLES2 *>(VSG::storage)->config;
	const RasterizerStorageGLES2::Config last_config = config;
	const RID white = make_material("void fragment() { SPECULAR = 0.0; }");

	~OldScene() override { config = last_config; }

	RID add_sun(const Color &p_color) {
		const RID sun = keep(server.directional_light_create());
		server.light_set_color(sun, p_color);
		// What comes back is the instance in the scene, not the light, which keep has taken.
		return add(sun);
	}
};
INSTANTIATE_TEST_SUITE_P(GLES2, OldScene, testing::Values(gl::Version::OPENGL_2_1));

// What the conditionals are for, each at least once.
TEST_P(OldScene, links_all_variants) {
	const std::vector<Scene::Conditional> VARIANTS[] = {
		{ Scene::RENDER_DEPTH, Scene::USE_SKELETON, Scene::USE_DEPTH_PREPASS },
		{ Scene::RENDER_DEPTH, Scene::RENDER_DEPTH_DUAL_PARABOLOID, Scene::USE_INSTANCING, Scene::USE_RGBA_SHADOWS },
		{ Scene::RENDER_DEPTH, Scene::SHADOW_MODE_MSM, Scene::SHADOW_MODE_MSM_NORMAL, Scene::USE_SKELETON, Scene::USE_SKELETON_SOFTWARE },
		{ Scene::SHADELESS, Scene::FOG_DEPTH_ENABLED, Scene::FOG_HEIGHT_ENABLED, Scene::USE_VERTEX_LIGHTING },
		{ Scene::BASE_PASS, Scene::USE_RADIANCE_MAP, Scene::USE_REFLECTION_PROBE1, Scene::USE_REFLECTION_PROBE2, Scene::FOG_DEPTH_ENABLED },
		{ Scene::BASE_PASS, Scene::USE_VERTEX_LIGHTING, Scene::USE_REFLECTION_PROBE1, Scene::USE_REFLECTION_PROBE2, Scene::USE_LIGHTING,
				Scene::LIGHT_MODE_OMNI, Scene::FOG_HEIGHT_ENABLED },
		{ Scene::BASE_PASS, Scene::USE_LIGHTMAP, Scene::USE_LIGHTMAP_FILTER_BICUBIC, Scene::USE_SHADOW_TO_OPACITY },
		{ Scene::BASE_PASS, Scene::USE_LIGHTMAP_CAPTURE, Scene::AMBIENT_LIGHT_DISABLED },
		{ Scene::USE_LIGHTING, Scene::LIGHT_MODE_DIRECTIONAL, Scene::USE_SHADOW, Scene::LIGHT_USE_PSSM4, Scene::LIGHT_USE_PSSM_BLEND,
				Scene::SHADOW_MODE_PCF_13, Scene::FOG_DEPTH_ENABLED },
		{ Scene::USE_LIGHTING, Scene::LIGHT_MODE_DIRECTIONAL, Scene::USE_SHADOW, Scene::LIGHT_USE_PSSM2, Scene::LIGHT_USE_PSSM_BLEND,
				Scene::SHADOW_MODE_MSM, Scene::SHADOW_MODE_MSM_NORMAL },
		{ Scene::USE_LIGHTING, Scene::LIGHT_MODE_SPOT, Scene::USE_SHADOW, Scene::SHADOW_MODE_MSM },
		{ Scene::USE_LIGHTING, Scene::LIGHT_MODE_SPOT, Scene::USE_SHADOW, Scene::SHADOW_MODE_PCF_5, Scene::USE_RGBA_SHADOWS },
	};
	Scene scene;
	scene.init();
	for (const auto &variant : VARIANTS) {
		for (size_t i = 0; i < Scene::PROGRAM.conditionals.size(); ++i) {
			// The same shader object serves all variants, so each conditional is set or cleared
			// explicitly. Otherwise those of the previous variant would stay on.
			scene.set_conditional(Scene::Conditional(i), std::find(variant.begin(), variant.end(), i) != variant.end());
		}
		// The loop variable is a reference into the array, so the difference of the addresses is
		// the index of the variant that failed.
		EXPECT_TRUE(scene.bind()) << &variant - VARIANTS;
	}
}

// Of more lights than a view can have, the suns are the last to go.
TEST_P(OldScene, keeps_the_sun_among_many_lights) {
	add_cube(white);
	const RID lamp = keep(server.omni_light_create());
	// The 300 lamps are black and add no light, whichever of them are chosen. Any red in the
	// picture must come from the sun, which is added last and would be lost if the first lights
	// simply won.
	server.light_set_color(lamp, Color(0, 0, 0));
	for (int i = 0; i < 300; ++i) {
		add(lamp, Transform(Basis(), Vector3(i % 20 - 10, 0, -20 - i / 20)));
	}
	add_sun(Color(0.5, 0, 0));
	draw();
	expect_color(32, 32, Color(0.5, 0, 0));
}

// The picture and the baked light have places of their own.
TEST_P(OldScene, keeps_baked_light_and_the_screen_apart) {
	const Ref<Image> image(memnew(Image));
	image->create(4, 4, false, Image::FORMAT_RGB8);
	image->fill(Color(0, 0.5, 0));
	const RID lightmap = keep(server.texture_create_from_image(image));
	// Turns the red of the screen behind it into blue, so that blue tells which texture the shader
	// really read.
	const RID glass = make_material("void fragment() { SPECULAR = 0.0; EMISSION = vec3(0.0, 0.0, texture(SCREEN_TEXTURE, SCREEN_UV).r); }");
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }"), Vector3(0, 0, -3));
	const RID capture = add(keep(server.lightmap_capture_create()));
	for (const RID &material : { glass, white }) {
		const RID cube = add_cube(material, Vector3(material == glass ? -1 : 1, 0, 0));
		server.instance_set_use_lightmap(cube, capture, lightmap);
	}
	draw();
	// Green is the baked light, and blue comes from the red cube behind the glass. If the lightmap
	// were read in place of the screen, its red of 0 would leave no blue. The white cube next to
	// it shows the baked light alone.
	expect_color(28, 32, Color(0, 0.5, 1));
	expect_color(36, 32, Color(0, 0.5, 0));
}

// What is hardly transparent hides what is behind it, even if that is drawn later.
TEST_P(OldScene, draws_solid_parts_first) {
	add_cube(make_material("render_mode unshaded, depth_draw_alpha_prepass; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0);"
						   " ALPHA = SCREEN_UV.x < 0.5 ? 1.0 : 0.5; }"));
	const RID late = make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.0, 0.0, 1.0); ALPHA = 0.5; }");
	// The priority makes the blue cube draw after the red one although it is farther away. Without
	// it, sorting by distance would draw it first and depth would not matter.
	server.material_set_render_priority(late, 1);
	add_cube(late, Vector3(0, 0, -3));
	draw();
	expect_color(28, 32, Color(1, 0, 0));
	// On the left, alpha 1 has written depth and hides the blue cube. On the right, half red over
	// black is 0.5, and half blue over that leaves 0.25 red and 0.5 blue.
	expect_color(36, 32, Color(0.25, 0, 0.5));
}

// On cards without instances, depth textures, and textures for vertices.
TEST_P(OldScene, needs_little_of_a_card) {
	config.instancing_supported = false;
	config.use_skeleton_software = true;
	config.use_rgba_3d_shadows = true;
	config.support_shadow_cubemaps = false;
	const RID mesh = keep(server.mesh_create());
	Array arrays;
	arrays.resize(VS::ARRAY_MAX);
	PoolVector<Vector3> vertices;
	PoolVector<int> bones;
	PoolVector<float> weights;
	for (const Vector3 &corner : { Vector3(-1, -1, 0), Vector3(-1, 1, 0), Vector3(1, 1, 0), Vector3(1, -1, 0) }) {
		vertices.push_back(corner * 0.25f);
		for (int i = 0; i < 4; ++i) {
			// Each vertex has four bones. The first two entries are bones 0 and 1 at half weight,
			// the others are fillers without weight. Bone 1 is raised by 4 below, so the square
			// rises by 2, out of the middle of the picture.
			bones.push_back(i < 2 ? i : 0);
			weights.push_back(i < 2 ? 0.5 : 0);
		}
	}
	arrays[VS::ARRAY_VERTEX] = vertices;
	arrays[VS::ARRAY_BONES] = bones;
	arrays[VS::ARRAY_WEIGHTS] = weights;
	server.mesh_add_surface_from_arrays(mesh, VS::PRIMITIVE_TRIANGLE_FAN, arrays);
	const RID skeleton = keep(server.skeleton_create());
	server.skeleton_allocate(skeleton, 2);
	server.skeleton_bone_set_transform(skeleton, 1, Transform(Basis(), Vector3(0, 4, 0)));
	const RID plain = make_material("render_mode unshaded; void fragment() { ALBEDO = COLOR.rgb; }");
	server.instance_attach_skeleton(add(mesh, Transform(), plain), skeleton);

	const RID multimesh = keep(server.multimesh_create());
	server.multimesh_allocate(multimesh, 2, VS::MULTIMESH_TRANSFORM_3D, VS::MULTIMESH_COLOR_8BIT);
	server.multimesh_set_mesh(multimesh, mesh);
	for (int i = 0; i < 2; ++i) {
		// The two copies stand at x = -1 and 1, the first red and the second green, so a mixed-up
		// order of transforms or colours would show.
		server.multimesh_instance_set_transform(multimesh, i, Transform(Basis(), Vector3(i * 2 - 1, 0, 0)));
		server.multimesh_instance_set_color(multimesh, i, Color(i == 0, i == 1, 0));
	}
	add(multimesh, Transform(), plain);
	draw();
	// Both bones move it halfway.
	expect_color(32, 10, Color(1, 1, 1));
	expect_color(32, 32, Color(0, 0, 0));
	expect_color(21, 32, Color(1, 0, 0));
	expect_color(43, 32, Color(0, 1, 0));

	server.camera_set_transform(camera, Transform(Basis(Vector3(1, 0, 0), -0.9), Vector3(0, 8, 6)));
	server.viewport_set_shadow_atlas_size(viewport, 512);
	server.viewport_set_shadow_atlas_quadrant_subdivision(viewport, 0, 1);
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(8, 0.1, 8)), Vector3(0, -2, 0)), white);
	const RID lamp = keep(server.spot_light_create());
	server.light_set_shadow(lamp, true);
	server.light_set_param(lamp, VS::LIGHT_PARAM_RANGE, 20);
	server.light_set_param(lamp, VS::LIGHT_PARAM_SPOT_ANGLE, 60);
	// Spot lights shine along -Z, which this quarter turn points straight down. From height 6 it
	// is 8 down to the floor at -2, well within the range of 20.
	add(lamp, Transform(Basis(Vector3(1, 0, 0), -Math_PI / 2), Vector3(0, 6, 0)));
	draw();
	// Measured before anything stands in the light, with shadows already on, so the comparison
	// below differs only by the added block.
	const float bright = get_color(44, 36).r;
	EXPECT_GT(bright, 0.3);
	add(server.get_test_cube(), Transform(Basis().scaled(Vector3(1, 0.1, 1)), Vector3(1, 3, 1)), white);
	draw();
	float darkest = 1;
	// Takes the darkest pixel of a stretch, so the shadow needn't fall on one exact column.
	for (int x = 36; x < 56; ++x) {
		darkest = MIN(darkest, get_color(x, 44).r);
	}
	EXPECT_LT(darkest, bright * 0.3f);
}

// Upright, and where it belongs.
TEST_P(OldScene, can_draw_into_the_window) {
	HeadlessOS::get()->window_size = Size2(128, 64);
	server.environment_set_bg_color(environment, Color(0, 0, 1));
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }"), Vector3(0, 1, 0));
	// The window is twice as wide as high and the view starts at column 64, so a picture drawn at
	// the window's origin would be found out.
	server.viewport_attach_to_screen(viewport, Rect2(64, 0, SIZE, SIZE));
	server.viewport_set_render_direct_to_screen(viewport, true);
	{
		const Silence silence;
		// Without swapping, the frame is still in the buffer that is read below.
		server.draw(false, 0.01);
	}
	const auto read = [](int p_x, int p_y) {
		uint8_t pixel[4];
		// Framebuffer 0 is the window's own. The renderer may have left another one bound.
		gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
		gl::ReadPixels(p_x, p_y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
		return Color(pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f);
	};
	// Counted from the bottom.
	EXPECT_EQ(read(96, 42), Color(1, 0, 0));
	EXPECT_EQ(read(96, 20), Color(0, 0, 1));
	EXPECT_NE(read(32, 42), Color(1, 0, 0));
	// The OS object outlives this test, so the size has to go back. A failed EXPECT doesn't leave
	// the test, so this line is reached even then.
	HeadlessOS::get()->window_size = Size2();
}
