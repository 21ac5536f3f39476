// The generated shaders of 3D surfaces, compiled and drawn.
#include "scene/materials/spatial_material.h"
#include "scene/materials/spatial_shader.h"
#include "tests/scene_view.h"

using M = SpatialMaterial;

// Turns a shader key into code, puts it on a cube and draws that, to see that the code compiles
// and runs without complaint. The tests share the server, scenario and context of the base class.
class SpatialMaterials : public SceneView {
protected:
	// Everything made here is freed again at the end, so the next key meets a scene without this
	// cube.
	void expect_draws(const SpatialShaderKey &p_key) {
		const String code = make_spatial_shader_code(p_key, is_old);
		const RID shader = server.shader_create();
		server.shader_set_code(shader, code);
		const RID material = server.material_create();
		server.material_set_shader(material, shader);
		const RID cube = server.instance_create2(server.get_test_cube(), scenario);
		server.instance_geometry_set_material_override(cube, material);
		Reports reports;
		// A cube that was left out of the picture would raise no complaint either. A growing count
		// proves that its program was really built.
		const int last_count = program_count;
		draw();
		EXPECT_GT(program_count, last_count);
		// Joins the engine's reports with the messages of the context, and prints the generated
		// code if there are any.
		EXPECT_EQ(reports.take() + context.take_messages(), "") << code.utf8().get_data();
		// The user goes before what it uses: first the cube, then the material, then the shader.
		server.free(cube);
		server.free(material);
		server.free(shader);
	}
};
SCENE_VIEW_TESTS(SpatialMaterials);

// Each key packs many settings together, so that a few draws reach most branches of the generator.
// Fields that a key leaves out keep their defaults, and the first key is nothing but defaults.
TEST_P(SpatialMaterials, DrawWithEverySetting) {
	const RID sun = keep(server.directional_light_create());
	// With a shadow the surfaces go through the code for light and shadow as well.
	server.light_set_shadow(sun, true);
	add(sun);
	// Sets one bit for each feature: with three of them it would be (1 << 3) - 1 = 7.
	static constexpr uint64_t ALL_FEATURES = (1 << M::FEATURE_MAX) - 1;
	static constexpr uint64_t ALL_BUT_REFRACTION = ALL_FEATURES & ~(1 << M::FEATURE_REFRACTION);
	static constexpr uint64_t ON_UV2 = 1 << M::FLAG_AO_ON_UV2 | 1 << M::FLAG_EMISSION_ON_UV2;
	static constexpr uint64_t FROM_THREE_SIDES = 1 << M::FLAG_UV1_USE_TRIPLANAR | 1 << M::FLAG_UV2_USE_TRIPLANAR;
	static constexpr uint64_t VERTEX_COLORS = 1 << M::FLAG_ALBEDO_FROM_VERTEX_COLOR | 1 << M::FLAG_SRGB_VERTEX_COLOR;
	const SpatialShaderKey keys[] = {
		{},
		{ .features = ALL_FEATURES, .specular_mode = M::SPECULAR_BLINN, .texture_metallic = 1, .texture_roughness = 1 },
		{ .features = ALL_BUT_REFRACTION,
				.detail_uv = M::DETAIL_UV_2,
				.flags = ON_UV2 | VERTEX_COLORS,
				.detail_blend_mode = M::BLEND_MODE_ADD,
				.diffuse_mode = M::DIFFUSE_OREN_NAYAR,
				.deep_parallax = 1,
				.billboard_mode = M::BILLBOARD_PARTICLES,
				.grow = 1,
				.distance_fade = M::DISTANCE_FADE_OBJECT_DITHER,
				.emission_op = M::EMISSION_OP_MULTIPLY },
		{ .features = ALL_FEATURES,
				.detail_uv = M::DETAIL_UV_2,
				.flags = ON_UV2 | FROM_THREE_SIDES | 1 << M::FLAG_TRIPLANAR_USE_WORLD,
				.diffuse_mode = M::DIFFUSE_TOON,
				.specular_mode = M::SPECULAR_TOON,
				.texture_metallic = 1,
				.texture_roughness = 1 },
		{ .depth_draw_mode = M::DEPTH_DRAW_ALPHA_OPAQUE_PREPASS,
				.flags = 1 << M::FLAG_USE_ALPHA_SCISSOR | 1 << M::FLAG_BILLBOARD_KEEP_SCALE | 1 << M::FLAG_FIXED_SIZE,
				.diffuse_mode = M::DIFFUSE_LAMBERT_WRAP,
				.specular_mode = M::SPECULAR_PHONG,
				.billboard_mode = M::BILLBOARD_FIXED_Y,
				.distance_fade = M::DISTANCE_FADE_PIXEL_DITHER },
		{ .blend_mode = M::BLEND_MODE_SUB,
				.flags = 1 << M::FLAG_USE_VERTEX_LIGHTING | 1 << M::FLAG_USE_POINT_SIZE | 1 << M::FLAG_ALBEDO_TEXTURE_FORCE_SRGB,
				.billboard_mode = M::BILLBOARD_ENABLED,
				.proximity_fade = 1,
				.distance_fade = M::DISTANCE_FADE_PIXEL_ALPHA },
		{ .flags = 1 << M::FLAG_USE_SHADOW_TO_OPACITY | 1 << M::FLAG_ENSURE_CORRECT_NORMALS | 1 << M::FLAG_DISABLE_AMBIENT_LIGHT },
		{ .cull_mode = M::CULL_DISABLED, .flags = 1 << M::FLAG_UNSHADED | 1 << M::FLAG_DISABLE_DEPTH_TEST | VERTEX_COLORS },
	};
	for (const SpatialShaderKey &key : keys) {
		expect_draws(key);
	}
}

// On the left as a colour, on the right as plain numbers.
TEST_F(SpatialMaterials, ReadATextureInTwoWays) {
	const Ref<Image> image(memnew(Image(4, 4, false, Image::FORMAT_RGB8)));
	// A middle grey shows the difference best, as black and white stay the same in either reading.
	image->fill(Color(0.5, 0.5, 0.5));
	const RID texture = keep(server.texture_create_from_image(image));
	const RID material =
			make_material("render_mode unshaded;\n"
						  "uniform sampler2D colors : hint_albedo;\nuniform sampler2D numbers;\n"
						  "void fragment() { ALBEDO = (FRAGCOORD.x < 32.0 ? texture(colors, UV) : texture(numbers, UV)).rgb; }");
	// Both uniforms get the same texture, so a difference can come from the hint alone.
	server.material_set_param(material, "colors", texture);
	server.material_set_param(material, "numbers", texture);
	add_cube(material);
	draw();
	// The two pixels lie four to either side of the border at 32. The hinted texture is converted
	// when read and back when shown, so the grey returns as 0.5. The other is read as it is and
	// changes when shown, as shown() works out.
	expect_color(28, 32, Color(0.5, 0.5, 0.5));
	expect_color(36, 32, shown(Color(0.5, 0.5, 0.5)));
}
