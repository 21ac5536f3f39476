/*
 * Checks how particle materials become shaders, what limits and life cycle particle nodes have in
 * 2D and 3D, and what the CPU nodes take over from them. Apart from the shader compile test, the
 * tests work on a SceneStage, where time passes only through step(). What reaches the server is
 * read back from its getters, or from a small substitute that counts and records. Checks for both
 * dimensions are written once, as a template or generic lambda, so both nodes must keep the same
 * method names.
 */
#include "scene/2d/particles/cpu_particles_2d.h"
#include "scene/2d/particles/particles_2d.h"
#include "scene/3d/particles/cpu_particles.h"
#include "scene/3d/particles/particles.h"
#include "scene/materials/particles_shader.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/particles/particle_look.h"
#include "servers/visual/shader_language/shader_types.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

TEST(ParticlesMaterial, WritesShadersThatCompile) {
	ShaderTypes types;
	ShaderLanguage parser;
	// One parser compiles all 80 shaders, 5 shapes by 8 flag sets by 2, so each compile also has
	// to work after the one before it.
	const auto check = [&](uint32_t p_key) {
		const VisualServer::ShaderMode mode = VisualServer::SHADER_PARTICLES;
		const Error error =
				parser.compile_source(make_particles_shader(p_key), types.get_functions(mode), types.get_modes(mode), types.get_types());
		EXPECT_EQ(error, OK) << std::hex << p_key << ": " << parser.get_error_text().utf8().get_data();
	};
	for (uint32_t shape = 0; shape < 5; ++shape) {
		for (uint32_t flags = 0; flags < 8; ++flags) {
			// Without any texture, and with all.
			check(shape << PARTICLES_SHADER_SHAPE_SHIFT | flags << 17);
			// 0x10fff fills bits 0 to 11 and bit 16, just below the three flag bits, so flags of 5
			// add 0xa0000 without touching it. The emission colors bit is set for shapes 3 and 4
			// only.
			check(shape << PARTICLES_SHADER_SHAPE_SHIFT | flags << 17 | 0x10fff | PARTICLES_SHADER_TRAIL_SIZE |
					PARTICLES_SHADER_TRAIL_COLOR | (shape >= 3 ? PARTICLES_SHADER_EMISSION_COLORS : 0));
		}
	}
}

TEST(ParticlesMaterial, SharesShadersBetweenEqualFeatures) {
	SceneStage stage;
	VisualServer *server = VisualServer::get_singleton();
	const auto shader_of = [&](const Ref<ParticlesMaterial> &p_material) { return server->material_get_shader(p_material->get_rid()); };
	Ref<ParticlesMaterial> a(memnew(ParticlesMaterial)), b(memnew(ParticlesMaterial));
	a->set_spread(7);
	stage.step();
	const RID plain = shader_of(a);
	EXPECT_TRUE(plain.is_valid());
	// Spread is a value given to the shader and no part of its code, so 7 and the default lead to
	// the same RID.
	EXPECT_EQ(shader_of(b), plain);
	a->set_emission_color_texture(Ref<Texture>(memnew(CurveTexture)));
	stage.step();
	// A color texture alone changes nothing; only with the points shape does the code fetch from
	// it, which takes another shader.
	EXPECT_EQ(shader_of(a), plain);
	a->set_emission_shape(ParticlesMaterial::EMISSION_SHAPE_POINTS);
	stage.step();
	EXPECT_TRUE(server->shader_get_code(shader_of(a)).find("COLOR *= texelFetch(emission_texture_color") >= 0);

	// Nothing has no direction, which the shader asks for.
	a->set_gravity(Vector3());
	EXPECT_EQ(a->get_gravity(), Vector3());
	EXPECT_EQ(server->material_get_param(a->get_rid(), "gravity"), Variant(Vector3(0, -0.000001f, 0)));

	const Ref<CurveTexture> curve(memnew(CurveTexture)), untouched(memnew(CurveTexture));
	// Assigning a texture for damping gives it a curve that reaches up to 100, while the one for
	// the animation offset stays without a curve.
	a->set_param_texture(ParticlesMaterial::PARAM_DAMPING, curve);
	a->set_param_texture(ParticlesMaterial::PARAM_ANIM_OFFSET, untouched);
	EXPECT_EQ(curve->get_curve()->get_max_value(), 100);
	EXPECT_TRUE(untouched->get_curve().is_null());
}

// p_amount is what a fresh node starts with. 20000 is cut to the initial maximum of 10000,
// lowering the maximum to 5 pulls the amount down with it, and raising it to 50 leaves the amount
// at 5.
template <typename Node>
static void test_amounts(Node *p_node, int p_amount) {
	EXPECT_TRUE(p_node->is_emitting());
	EXPECT_EQ(p_node->get_amount(), p_amount);
	p_node->set_amount(20000);
	EXPECT_EQ(p_node->get_amount(), 10000);
	p_node->hvk_set_max_amount(5);
	EXPECT_EQ(p_node->get_amount(), 5);
	p_node->hvk_set_max_amount(50);
	EXPECT_EQ(p_node->get_amount(), 5);
	const Silence silence;
	Reports reports;
	// A maximum over MAX_PARTICLES is refused as a whole, not cut like an amount, so the 50 stays.
	p_node->hvk_set_max_amount(INT32_MAX);
	EXPECT_TRUE(reports.has("p_max_amount > MAX_PARTICLES"));
	EXPECT_EQ(p_node->get_max_amount(), 50);
	// Empties the list, because the comparison below is exact and would still find this report in
	// it.
	reports.take();
	p_node->hvk_set_max_amount(0);
	p_node->set_amount(0);
	p_node->set_lifetime(0);
	const std::string name = p_node->get_class().utf8().get_data();
	EXPECT_EQ(reports.take(),
			name + "::hvk_set_max_amount: Condition \"p_max_amount < 1\" is true.: Max Amount of particles cannot be smaller than 1.\n" +
					name + "::set_amount: Condition \"p_amount < 1\" is true.: Amount of particles cannot be smaller than 1.\n" + name +
					"::set_lifetime: Condition \"p_lifetime <= 0\" is true.: Particles lifetime must be greater than 0.");
}

TEST(GPUParticles, KeepToTheirMaximum) {
	SceneStage stage;
	test_amounts(stage.add<Particles2D>(), 8);
	test_amounts(stage.add<Particles>(), 50);
}

// A shot is over after three steps of its system, which no view asks for.
struct BlindServer : VisualServerRaster {
	// One counter for every system, since the overrides ignore the RID: a second node must not
	// emit before the first is done. It may drop below zero, which still reads as not emitting.
	int steps_left = 0;
	float speed_scale = 0;

	void particles_set_emitting(const RID &, bool p_emitting) override { steps_left = p_emitting ? 3 : 0; }
	bool particles_get_emitting(const RID &) override { return steps_left > 0; }
	void particles_request_process(const RID &) override { --steps_left; }
	void particles_set_speed_scale(const RID &, float p_scale) override { speed_scale = p_scale; }
};

TEST(GPUParticles, EndTheirShotWhereNobodyLooks) {
	RasterizerHeadless::make_current();
	// Has to exist before the stage, which makes a server of its own when it finds none, and by
	// its place here is destroyed after it.
	BlindServer server;
	SceneStage stage;
	const auto test = [&stage](auto *p_node) {
		const auto is_emitting_later = [&] {
			for (int i = 0; i < 5; ++i) {
				stage.step();
			}
			return p_node->is_emitting();
		};
		p_node->set_one_shot(true);
		// A hidden node doesn't use up its shot. Once shown, it requests the processing itself,
		// the three steps count down to 0 and its emitting turns off.
		p_node->hide();
		EXPECT_TRUE(is_emitting_later()) << "Hidden ones wait.";
		p_node->show();
		EXPECT_FALSE(is_emitting_later());
		p_node->restart();
		EXPECT_FALSE(is_emitting_later());
		EXPECT_FALSE(p_node->is_processing_internal());
	};
	test(stage.add<Particles>());
	test(stage.add<Particles2D>());
}

TEST(GPUParticles, GoOnAfterAPauseThatEndedWhileTheyWereAway) {
	RasterizerHeadless::make_current();
	BlindServer server;
	SceneStage stage;
	Node *level = stage.add<Particles>();
	stage.tree->set_pause(true);
	EXPECT_EQ(server.speed_scale, 0);
	// Outside the tree the node hears nothing of the end of the pause, so it has to look up the
	// state on its return, or its speed scale would stay 0.
	stage.tree->get_root()->remove_child(level);
	stage.tree->set_pause(false);
	stage.tree->get_root()->add_child(level);
	EXPECT_EQ(server.speed_scale, 1);
}

TEST(GPUParticles, ShareOneMaterialBetweenPasses) {
	SceneStage stage;
	Particles *node = stage.add<Particles>();
	{
		const Silence silence;
		node->set_draw_passes(INT32_MAX);
	}
	EXPECT_EQ(node->get_draw_passes(), 1);
	node->set_draw_passes(2);
	const Ref<QuadMesh> first(memnew(QuadMesh)), second(memnew(QuadMesh));
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial)), other(memnew(SpatialMaterial));
	node->set_draw_pass_mesh(0, first);
	node->set("material_draw", material);
	EXPECT_EQ(first->get_material(), Ref<Material>(material));
	second->set_material(other);
	// A mesh with its own material brings that to the first pass too, while the node's property
	// keeps the one it was given.
	node->set_draw_pass_mesh(1, second);
	EXPECT_EQ(first->get_material(), Ref<Material>(other));
	EXPECT_EQ(node->get("material_draw"), Variant(material));

	node->notification(NOTIFICATION_BUILD_DEFAULT_LOOK);
	EXPECT_EQ(node->get_configuration_warning(), "");
}

TEST(GPUParticles, AreTakenOverByTheCPU) {
	SceneStage stage;
	const Ref<ParticlesMaterial> material(memnew(ParticlesMaterial));
	const Ref<CurveTexture> texture(memnew(CurveTexture));
	texture->set_curve(Ref<Curve>(memnew(Curve)));
	material->set_param_texture(ParticlesMaterial::PARAM_LINEAR_ACCEL, texture);
	material->set_param(ParticlesMaterial::PARAM_ANGLE, 30);
	material->set_emission_shape(ParticlesMaterial::EMISSION_SHAPE_BOX);
	material->set_emission_box_extents(Vector3(4, 5, 6));
	material->set_flatness(0.5f);

	Particles *source = stage.add<Particles>();
	source->set_process_material(material);
	source->set_amount(70);
	source->set_draw_order(Particles::DRAW_ORDER_VIEW_DEPTH);
	source->set_draw_pass_mesh(0, Ref<Mesh>(memnew(QuadMesh)));
	CPUParticles *node = stage.add<CPUParticles>();
	node->convert_from_particles(source);
	EXPECT_EQ(node->get_amount(), 70);
	EXPECT_EQ(node->get_draw_order(), CPUParticles::DRAW_ORDER_VIEW_DEPTH);
	EXPECT_EQ(node->get_mesh(), source->get_draw_pass_mesh(0));
	EXPECT_EQ(node->get_flatness(), 0.5f);
	EXPECT_EQ(node->get_gravity(), Vector3(0, -9.8f, 0));
	// The CPU node uses the very same curve object, whose minimum became -200 when its texture was
	// assigned to the material.
	EXPECT_EQ(node->get_param_curve(CPUParticles::PARAM_LINEAR_ACCEL), texture->get_curve());
	EXPECT_EQ(texture->get_curve()->get_min_value(), -200);

	Particles2D *source_2d = stage.add<Particles2D>();
	// Made for space, it falls down in the plane from now on.
	source_2d->set_process_material(material);
	// The shared material itself gets the flag, so the 3D source loses z as well and the 3D checks
	// have to come before this. Gravity of (0, -9.8, 0) arrives below as (0, 98), as y points down
	// in 2D.
	EXPECT_TRUE(material->get_flag(ParticlesMaterial::FLAG_DISABLE_Z));
	CPUParticles2D *node_2d = stage.add<CPUParticles2D>();
	node_2d->convert_from_particles(source_2d);
	EXPECT_EQ(node_2d->get_gravity(), Vector2(0, 98));
	EXPECT_EQ(node_2d->get_emission_rect_extents(), Vector2(4, 5));
	EXPECT_EQ(node_2d->get_param(CPUParticles2D::PARAM_ANGLE), 30);
}
