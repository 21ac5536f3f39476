/*
 * Checks how light, transparency, fog and render modes add up to the colour of a pixel, and that
 * the scene programs can be built. Tests of colour place cubes and lights before the camera, draw,
 * and compare the middle of the picture with a sum worked out by hand. Such sums are made first
 * and then passed through shown, which turns them into the colour to expect on the screen. Two
 * tests look at programs instead: one links chosen sets of conditionals, the other feeds random
 * code to a material and watches the reports.
 */
#include "tests/random_shader.h"
#include "tests/scene_view.h"

class SceneLights : public SceneView {
protected:
	// Expects a light that isn't kept yet, as it is kept here. What comes back is the instance and
	// not the light, so callers can hide or free it. Without rotation the light shines along -z,
	// onto the sides that the camera sees.
	RID add_light(const RID &p_light, const Vector3 &p_origin, const Color &p_color) {
		server.light_set_color(keep(p_light), p_color);
		return add(p_light, Transform(Basis(), p_origin));
	}
	RID add_sun(const Color &p_color) { return add_light(server.directional_light_create(), Vector3(), p_color); }
	void set_ambient_light(const Color &p_color) { server.environment_set_ambient_light(environment, p_color, 1, 0); }
};
SCENE_VIEW_TESTS(SceneLights);

TEST_P(SceneLights, lights_a_cube) {
	server.environment_set_bg_color(environment, Color(0.1, 0.3, 0.5));
	add_sun(Color(1, 1, 1));
	add_cube(make_material("void fragment() { ALBEDO = vec3(0.5, 1.0, 0.0); SPECULAR = 0.0; }"));
	draw();
	// A surface that faces the sun sends back all that it gets.
	expect_color(32, 32, shown(Color(0.5, 1, 0)));
	expect_color(2, 32, Color(0.1, 0.3, 0.5));

	// Nothing of an equal frame is new.
	const int last_count = program_count;
	draw();
	EXPECT_EQ(program_count, last_count);
}

TEST_P(SceneLights, adds_up_lights_of_all_kinds) {
	const RID white = make_material("void fragment() { SPECULAR = 0.0; }");
	add_cube(white, Vector3(0, 0, -1));
	set_ambient_light(shown(Color(0, 0.1, 0)));
	const RID omni = server.omni_light_create();
	// The cube is two units wide and centred at z = -1, so its front is at z = 0. The lamp is 2 of
	// 4 units away and the spot 3 of 6, which leaves half of each.
	server.light_set_param(omni, VisualServer::LIGHT_PARAM_RANGE, 4);
	add_light(omni, Vector3(0, 0, 2), Color(1, 0, 0));
	const RID spot = server.spot_light_create();
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_RANGE, 6);
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_SPOT_ANGLE, 10);
	const RID spot_instance = add_light(spot, Vector3(0, 0, 3), Color(0, 0, 1));
	draw();
	// Both are half of their range away.
	expect_color(32, 32, shown(Color(0.5, 0.1, 0.5)));
	// The cone is narrower than the cube.
	EXPECT_EQ(get_color(23, 32).b, 0);
	EXPECT_GT(get_color(23, 32).r, 0.4);

	// A second sun, and one that takes light away, are drawn over it.
	server.instance_set_visible(spot_instance, false);
	add_sun(shown(Color(0, 0, 0.3)));
	const RID shade = add_sun(shown(Color(0.3, 0, 0)));
	add_sun(shown(Color(0, 0.2, 0.3)));
	draw();
	// The lamp and the ambient light give (0.5, 0.1, 0). The suns add 0.3 blue, then 0.3 red, then
	// (0, 0.2, 0.3), which makes (0.8, 0.3, 0.6). Without shade, red falls back to 0.5.
	expect_color(32, 32, shown(Color(0.8, 0.3, 0.6)));
	server.free(shade);
	draw();
	expect_color(32, 32, shown(Color(0.5, 0.3, 0.6)));
}

TEST_P(SceneLights, draws_what_is_transparent_from_the_back_to_the_front) {
	const auto make_glass = [this](const char *p_color, const char *p_mode = "unshaded") {
		return make_material(String("render_mode ") + p_mode + "; void fragment() { ALBEDO = " + p_color + "; ALPHA = 0.5; }");
	};
	const RID red = make_glass("vec3(1.0, 0.0, 0.0)");
	add_cube(red, Vector3(0, 0, 1));
	add_cube(make_glass("vec3(0.0, 1.0, 0.0)"), Vector3(0, 0, -1));
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.0, 0.0, 1.0); }"), Vector3(0, 0, -3));
	draw();
	// From the back: blue (0, 0, 1), half green over it (0, 0.5, 0.5), half red over that (0.5,
	// 0.25, 0.25).
	expect_color(32, 32, shown(Color(0.5, 0.25, 0.25)));
	// Priority goes before distance, so red is now drawn first although it is nearest: (0.5, 0,
	// 0.5), then green makes it (0.25, 0.5, 0.25).
	server.material_set_render_priority(red, -1);
	draw();
	expect_color(32, 32, shown(Color(0.25, 0.5, 0.25)));
	server.material_set_render_priority(red, 0);
	// A shader without code, beside a glass that adds. No colour is compared after this draw.
	server.material_set_shader(red, keep(server.shader_create()));
	add_cube(make_glass("vec3(1.0, 0.0, 0.0)", "unshaded, blend_add"), Vector3(0, 0, 1));
	draw();
}

TEST_P(SceneLights, brightens_nothing_that_is_there_to_darken) {
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(0.5); }"), Vector3(0, 0, -3));
	for (const char *mode : { "sub", "mul" }) {
		SCOPED_TRACE(mode);
		const RID cube =
				add_cube(make_material(String("render_mode blend_") + mode + "; void fragment() { ALBEDO = vec3(0.5); SPECULAR = 0.0; }"));
		std::vector<RID> suns;
		// Starts with the grey behind, so even the first sun may not make it brighter.
		float last = shown(Color(0.5, 0, 0)).r;
		for (int i = 0; i < 3; ++i) {
			suns.push_back(add_sun(Color(0.3, 0.3, 0.3)));
			draw();
			// Equal is allowed, as a further sun may change nothing. What it must not do is
			// lighten a surface that subtracts or multiplies.
			EXPECT_LE(get_color(32, 32).r, last);
			last = get_color(32, 32).r;
		}
		for (const RID &sun : suns) {
			server.instance_set_visible(sun, false);
		}
		server.instance_set_visible(cube, false);
	}
}

TEST_P(SceneLights, draws_many_at_once) {
	const RID multimesh = keep(server.multimesh_create());
	server.multimesh_allocate(multimesh, 3, VisualServer::MULTIMESH_TRANSFORM_3D, VisualServer::MULTIMESH_COLOR_8BIT,
			VisualServer::MULTIMESH_CUSTOM_DATA_FLOAT);
	server.multimesh_set_mesh(multimesh, server.get_test_cube());
	const Color colors[] = { Color(1, 0, 0), Color(0, 1, 0), Color(0, 0, 1) };
	for (int i = 0; i < 3; ++i) {
		// Scaled to 0.4, the cubes are 0.8 units wide and leave gaps between places one unit
		// apart.
		server.multimesh_instance_set_transform(multimesh, i, Transform(Basis().scaled(Vector3(0.4, 0.4, 0.4)), Vector3(i - 1, 0, 0)));
		server.multimesh_instance_set_color(multimesh, i, colors[i]);
		server.multimesh_instance_set_custom_data(multimesh, i, Color(0, 0, 0, 0.5));
	}
	// INSTANCE_CUSTOM is there for vertices only, so a varying carries its alpha of 0.5 on. The
	// colour of the copy times 0.5 is what gets shown.
	add(multimesh, Transform(),
			make_material("render_mode unshaded; varying float half; void vertex() { half = INSTANCE_CUSTOM.a; } void fragment() { ALBEDO "
						  "= COLOR.rgb * half; }"));
	draw();
	expect_color(21, 32, shown(Color(0.5, 0, 0)));
	expect_color(32, 32, shown(Color(0, 0.5, 0)));
	expect_color(43, 32, shown(Color(0, 0, 0.5)));
	// The first copy stays and the others vanish, though their data is still set.
	server.multimesh_set_visible_instances(multimesh, 1);
	draw();
	expect_color(21, 32, shown(Color(0.5, 0, 0)));
	expect_color(32, 32, Color(0, 0, 0));
}

TEST_P(SceneLights, fades_into_fog) {
	server.environment_set_fog(environment, true, Color(0, 0, 1, 1), Color(1, 1, 1), 0);
	// The front of the cube is 4 units from the camera: (4 - 2) / (6 - 2) = 0.5, an equal mix of
	// red and blue.
	server.environment_set_fog_depth(environment, true, 2, 6, 1, false, 1);
	add_cube(make_material("render_mode unshaded; void fragment() { ALBEDO = vec3(1.0, 0.0, 0.0); }"));
	draw();
	// Halfway.
	expect_color(32, 32, shown(Color(0.5, 0, 0.5)));

	// Within full fog, what changes the colours behind it changes nothing.
	server.environment_set_fog_depth(environment, true, 1, 2, 1, false, 1);
	for (const char *mode : { "add", "sub", "mul" }) {
		add_cube(make_material(String("render_mode blend_") + mode + "; void fragment() { EMISSION = vec3(0.5); }"));
		draw();
		expect_color(32, 32, Color(0, 0, 1));
	}
}

// What the conditionals are for, each at least once.
TEST_F(SceneLights, links_all_variants) {
	using Scene = SceneShaderGLES3;
	const std::vector<Scene::Conditional> VARIANTS[] = {
		{ Scene::RENDER_DEPTH, Scene::SHADELESS, Scene::USE_SKELETON, Scene::USE_OPAQUE_PREPASS },
		{ Scene::RENDER_DEPTH, Scene::RENDER_DEPTH_DUAL_PARABOLOID, Scene::SHADELESS, Scene::USE_INSTANCING },
		{ Scene::RENDER_DEPTH, Scene::SHADELESS, Scene::SHADOW_MODE_MSM, Scene::SHADOW_MODE_MSM_NORMAL, Scene::ENABLE_CLIP_ALPHA },
		{ Scene::SHADELESS, Scene::DRAW_XR_CAMERA, Scene::USE_MULTIPLE_RENDER_TARGETS },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_VERTEX_LIGHTING, Scene::USE_LIGHT_DIRECTIONAL, Scene::USE_SHADOW,
				Scene::LIGHT_DIRECTIONAL_SHADOW },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_LIGHT_DIRECTIONAL, Scene::USE_SHADOW, Scene::LIGHT_DIRECTIONAL_SHADOW,
				Scene::LIGHT_USE_PSSM4, Scene::LIGHT_USE_PSSM_BLEND, Scene::SHADOW_MODE_PCF_13, Scene::USE_RADIANCE_MAP },
		{ Scene::USE_LIGHT_DIRECTIONAL, Scene::USE_SHADOW, Scene::LIGHT_DIRECTIONAL_SHADOW, Scene::LIGHT_USE_PSSM2,
				Scene::LIGHT_USE_PSSM_BLEND, Scene::SHADOW_MODE_PCF_5, Scene::USE_CONTACT_SHADOWS, Scene::USE_MULTIPLE_RENDER_TARGETS },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_LIGHT_DIRECTIONAL, Scene::USE_SHADOW, Scene::LIGHT_DIRECTIONAL_SHADOW,
				Scene::SHADOW_MODE_MSM, Scene::SHADOW_MODE_MSM_NORMAL, Scene::USE_RADIANCE_MAP, Scene::USE_RADIANCE_MAP_ARRAY,
				Scene::USE_CONTACT_SHADOWS },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_SHADOW, Scene::SHADOW_MODE_MSM, Scene::USE_SHADOW_TO_OPACITY },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_LIGHTMAP },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_LIGHTMAP, Scene::USE_LIGHTMAP_LAYERED, Scene::USE_LIGHTMAP_FILTER_BICUBIC },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_LIGHTMAP_CAPTURE, Scene::AMBIENT_LIGHT_DISABLED },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_GI_PROBES, Scene::USE_MULTIPLE_RENDER_TARGETS },
		{ Scene::USE_FORWARD_LIGHTING, Scene::USE_GI_PROBES, Scene::VCT_QUALITY_HIGH, Scene::USE_LIGHTMAP_FILTER_BICUBIC },
	};
	Scene scene;
	scene.init();
	// These sizes go into the text of the program, so they have to be there before the first bind.
	for (const char *define : { "MAX_LIGHT_DATA_STRUCTS 8", "MAX_FORWARD_LIGHTS 8", "MAX_REFLECTION_DATA_STRUCTS 8" }) {
		scene.custom_defines.push_back((String("#define ") + define).ascii());
	}
	for (const auto &variant : VARIANTS) {
		for (size_t i = 0; i < Scene::PROGRAM.conditionals.size(); ++i) {
			// Sets every conditional, on or off, so nothing is left over from the variant before.
			// The position in the list is also the value of the enum.
			scene.set_conditional(Scene::Conditional(i), std::find(variant.begin(), variant.end(), i) != variant.end());
		}
		// On failure the position in VARIANTS is printed, counted from 0.
		EXPECT_TRUE(scene.bind()) << &variant - VARIANTS;
	}
}

// Settings of a surface that no other test needs, with each of the models for its light.
TEST_P(SceneLights, takes_all_models_of_light) {
	add_sun(Color(1, 1, 1));
	const RID cube = add_cube(RID());
	// Each entry is put between "render_mode " and the semicolon, so a new one needs commas but no
	// end.
	for (const char *modes : { "diffuse_lambert_wrap, specular_blinn", "diffuse_oren_nayar, specular_phong", "diffuse_burley",
				 "diffuse_toon, specular_toon", "specular_schlick_ggx", "vertex_lighting, specular_disabled, shadows_disabled",
				 "shadow_to_opacity, ambient_light_disabled", "world_vertex_coords, ensure_correct_normals", "cull_disabled" }) {
		server.instance_geometry_set_material_override(cube,
				make_material(String("render_mode ") + modes +
						"; void fragment() { RIM = 0.5; CLEARCOAT = 0.5; ANISOTROPY = 0.5; TRANSMISSION = vec3(0.1); AO = 0.9;"
						" NORMALMAP = vec3(0.6, 0.5, 1.0); SSS_STRENGTH = 0.1; DEPTH = FRAGCOORD.z; }"));
		draw();
		// The models differ in brightness, so no exact colour is asked for, just that the
		// strongest channel isn't dark.
		EXPECT_GT(get_color(32, 32).get_v(), 0.1) << modes;
	}
}

// Whatever the language accepts, the program takes.
TEST_P(SceneLights, takes_all_code) {
	const char *seeds = getenv("SEEDS");
	const RID material = make_material("");
	add_sun(Color(1, 1, 1));
	add_cube(material);
	// SEEDS sets how many seeds are tried, from 0 on: 100 runs 0 to 99. Text that isn't a number
	// counts as 0 and tries none.
	for (int seed = 0; seed < (seeds ? atoi(seeds) : 4); ++seed) {
		const std::string code = RandomShader(seed).write(VisualServer::SHADER_SPATIAL);
		const RID shader = server.shader_create();
		server.shader_set_code(shader, code.c_str());
		server.material_set_shader(material, shader);
		Reports reports;
		draw();
		// The name lacks its number so that it matches the programs of either renderer. The code
		// is printed as well, to repeat a failure.
		EXPECT_FALSE(reports.has("SceneShaderGLES")) << reports.take() << code;
		server.free(shader);
		// Stops at the first seed that fails, but after the shader has been freed.
		if (HasFailure()) {
			break;
		}
	}
	// The result isn't used. Random code may cause messages of the context, while this test judges
	// the reports alone.
	context.take_messages();
}
