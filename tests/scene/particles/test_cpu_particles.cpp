/*
 * Runs the 2D and 3D particle nodes for a number of frames and checks the transforms and colors
 * that arrive in the rendering server's multimesh, not the nodes' inner state. The fixture steps
 * the scene, draws, and reads single instances back by index, where a transform without extent
 * means that the particle is not shown. Frames last a sixtieth of a second, so expected places
 * follow from speed and age. Further tests cover how many random numbers are drawn and which
 * settings are refused.
 */
#include "core/algorithms/random_pcg.h"
#include "core/object/class_db.h"
#include "scene/2d/particles/cpu_particles_2d.h"
#include "scene/3d/camera.h"
#include "scene/3d/particles/cpu_particles.h"
#include "scene/meshes/flat_meshes.h"
#include "tests/reports.h"
#include "tests/scene/drawn_item.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

// Particles as the rendering server gets them.
class CPUParticlesTest : public testing::Test {
protected:
	SceneStage stage;
	VisualServer *server = VisualServer::get_singleton();

	static void SetUpTestSuite() { ClassDB::register_virtual_class<VisualServer>(); }

	// Draws once after the last frame, so what is read back afterwards is the state at the end of
	// all the steps.
	void step(int p_frames) {
		for (int i = 0; i < p_frames; ++i) {
			stage.step();
		}
		server->draw(false, 0);
	}
	// The 2D node draws its particles through a single multimesh command on its canvas item, while
	// the 3D node has the multimesh as its base.
	Transform2D get_place(const CPUParticles2D *p_node, int p_index) {
		const auto &command = get_only_command<RasterizerCanvas::Item::CommandMultiMesh>(p_node->get_canvas_item());
		return server->multimesh_instance_get_transform_2d(command.multimesh, p_index);
	}
	Transform get_place(const CPUParticles *p_node, int p_index) {
		return server->multimesh_instance_get_transform(p_node->get_base(), p_index);
	}
	// A particle that is not alive has a transform of zeros, hence a determinant of 0.
	static bool is_shown(const Transform2D &p_place) { return p_place.basis_determinant() != 0; }
	static bool is_shown(const Transform &p_place) { return p_place.basis.determinant() != 0; }
	template <typename Node>
	int count_shown(const Node *p_node) {
		int count = 0;
		for (int i = 0; i < p_node->get_amount(); ++i) {
			count += is_shown(get_place(p_node, i));
		}
		return count;
	}
	// Four, that fly off one after the other at 10 a second to the right.
	CPUParticles2D *add_stream() {
		// With the default lifetime of 1 second, four particles start 0.25 seconds apart.
		CPUParticles2D *node = memnew(CPUParticles2D);
		node->set_amount(4);
		node->set_spread(0);
		node->set_gravity(Vector2());
		node->set_param(CPUParticles2D::PARAM_INITIAL_LINEAR_VELOCITY, 10);
		stage.tree->get_root()->add_child(node);
		return node;
	}
};

TEST_F(CPUParticlesTest, AreEmittedInTheirTurn) {
	CPUParticles2D *node = add_stream();
	node->set_param(CPUParticles2D::PARAM_SCALE, 3);
	step(36);
	for (int i = 0; i < 3; ++i) {
		// 36 frames are 0.6 seconds, so the first three are 0.6, 0.35 and 0.1 seconds old and
		// stand at 6, 3.5 and 1. The fourth starts at 0.75 and is still hidden.
		EXPECT_NEAR(get_place(node, i)[2].x, 10 * (0.6 - i * 0.25), 1e-3);
		EXPECT_TRUE(get_place(node, i)[0].is_equal_approx(Vector2(3, 0)));
	}
	EXPECT_EQ(get_place(node, 3), Transform2D(0, 0, 0, 0, 0, 0));

	// The oldest comes first, also across the turn of the cycle.
	node->set_draw_order(CPUParticles2D::DRAW_ORDER_LIFETIME);
	// At 1.2 seconds the first particle has begun again and is 0.2 seconds old, which makes it the
	// youngest. The order is now the second, third, fourth and first, at 9.5, 7, 4.5 and 2.
	step(36);
	for (int i = 0; i < 4; ++i) {
		EXPECT_NEAR(get_place(node, i)[2].x, 10 * (0.95 - i * 0.25), 1e-3);
	}

	// All start together now, so even the last one has flown for a full frame.
	node->set_explosiveness_ratio(1);
	node->restart();
	step(1);
	EXPECT_NEAR(get_place(node, 3)[2].x, 10 / 60.0, 1e-3);
}

TEST_F(CPUParticlesTest, StayInTheWorldWhenTheNodeMoves) {
	CPUParticles2D *node = add_stream();
	node->set_position(Vector2(100, 0));
	node->set_use_local_coordinates(false);
	step(6);
	// After 0.1 seconds the particle is at 101 in the world, which is 1 as seen from the node.
	EXPECT_LT(get_place(node, 0)[2].distance_to(Vector2(1, 0)), 1e-3);
	node->set_position(Vector2(300, 50));
	step(6);
	// The particle has reached (102, 0) in the world. Seen from the node at (300, 50) that is
	// (-198, -50).
	EXPECT_LT(get_place(node, 0)[2].distance_to(Vector2(-198, -50)), 1e-3);

	// Those of a burst begin where scripts place the node, also when they do so afterwards.
	CPUParticles *burst = memnew(CPUParticles);
	burst->set_explosiveness_ratio(1);
	burst->set_gravity(Vector3());
	burst->set_param(CPUParticles::PARAM_INITIAL_LINEAR_VELOCITY, 0);
	burst->set_use_local_coordinates(false);
	stage.tree->get_root()->add_child(burst);
	// The node is moved after it was added in the first round and after restart() in the second.
	// Both times the burst must start at the new place, and a later move by 1 leaves it behind at
	// -1.
	for (const int x : { 7, 2 }) {
		burst->set_translation(Vector3(x, 0, 0));
		step(1);
		EXPECT_LT(get_place(burst, 0).origin.length(), 1e-3);
		burst->set_translation(Vector3(x + 1, 0, 0));
		step(1);
		EXPECT_LT(get_place(burst, 0).origin.distance_to(Vector3(-1, 0, 0)), 1e-3);
		burst->restart();
	}
}

TEST_F(CPUParticlesTest, EndAfterOneShotAndBeginAnew) {
	CPUParticles2D *node = add_stream();
	node->set_one_shot(true);
	node->set_lifetime_randomness(1);
	// The lifetimes are random here, so the seed keeps the test the same from run to run.
	Math::seed(1);
	step(59);
	EXPECT_TRUE(node->is_emitting());
	step(62);
	EXPECT_FALSE(node->is_emitting());
	EXPECT_EQ(count_shown(node), 0);
	// The node goes on processing for a while after the last particle has gone, and stops by
	// itself later.
	EXPECT_TRUE(node->is_processing_internal());
	step(30);
	EXPECT_FALSE(node->is_processing_internal());

	// Those that ended long ago wait for their turn.
	node->restart();
	step(1);
	EXPECT_EQ(count_shown(node), 1);

	// In slow motion they take their time, too.
	node->set_lifetime_randomness(0);
	node->set_one_shot(false);
	node->restart();
	step(60);
	node->set_speed_scale(0.25f);
	node->set_emitting(false);
	// 100 frames at a quarter of the speed are about 0.42 seconds for the particles. Those aged
	// 0.5 and 0.25 reach 0.92 and 0.67 and are still shown, while the one aged 0.75 is past its
	// lifetime of 1.
	step(100);
	EXPECT_EQ(count_shown(node), 2);
	step(200);
	EXPECT_FALSE(node->is_processing_internal());
}

TEST_F(CPUParticlesTest, KeepTheirSizeWhileTheyStand) {
	CPUParticles2D *node = add_stream();
	node->set_param(CPUParticles2D::PARAM_INITIAL_LINEAR_VELOCITY, 0);
	node->set_param(CPUParticles2D::PARAM_SCALE, 2);
	node->set_particle_flag(CPUParticles2D::FLAG_ALIGN_Y_TO_VELOCITY, true);
	CPUParticles *flat = stage.add<CPUParticles>();
	flat->set_param(CPUParticles::PARAM_INITIAL_LINEAR_VELOCITY, 0);
	flat->set_param(CPUParticles::PARAM_SCALE, 2);
	flat->set_particle_flag(CPUParticles::FLAG_ALIGN_Y_TO_VELOCITY, true);
	flat->set_particle_flag(CPUParticles::FLAG_DISABLE_Z, true);
	step(20);
	// Without a velocity there is no direction to align to, and the axis must still keep the
	// length given by the scale.
	EXPECT_FLOAT_EQ(get_place(node, 0)[1].length(), 2);
	EXPECT_FLOAT_EQ(get_place(flat, 0).basis.get_axis(1).length(), 2);
}

// What else draws random numbers gets the same ones whatever the particles do.
TEST_F(CPUParticlesTest, DrawSoManyNumbersEach) {
	// Counts the numbers drawn by one restart and one frame. The generator is copied right after
	// seeding; then the copy is advanced until it yields the number that the real one gives next.
	// If 8 were drawn, the copy skips 8 and matches on the ninth. What the node draws before the
	// seed does not count. The node is deleted here, so callers pass a fresh one.
	const auto count_draws = [&](auto *p_node, int p_shape) {
		using Node = std::remove_pointer_t<decltype(p_node)>;
		p_node->set_emission_shape(typename Node::EmissionShape(p_shape));
		p_node->set_amount(1);
		stage.tree->get_root()->add_child(p_node);
		p_node->restart();
		Math::seed(7);
		PcgGenerator expected = Math::default_rand;
		p_node->restart();
		stage.step();
		const uint32_t next = Math::rand();
		int count = 0;
		// The limit ends the search if the number does not turn up.
		while (count < 50 && expected.rand() != next) {
			++count;
		}
		memdelete(p_node);
		return count;
	};
	// Indexed by the number of the emission shape. The last two choose among given points, and
	// without points they draw nothing.
	static constexpr int SHAPE_DRAWS_2D[] = { 0, 2, 2, 0, 0 }, SHAPE_DRAWS_3D[] = { 0, 2, 3, 0, 0 };
	for (int i = 0; i < 5; ++i) {
		EXPECT_EQ(count_draws(memnew(CPUParticles2D), i), 8 + SHAPE_DRAWS_2D[i]) << i;
		EXPECT_EQ(count_draws(memnew(CPUParticles), i), 9 + SHAPE_DRAWS_3D[i]) << i;
	}
	CPUParticles2D *with_points = memnew(CPUParticles2D);
	with_points->set_emission_points({ Vector2(5, 6) });
	// Picking one of the points takes a draw even when there is just one: 8 + 1 = 9.
	EXPECT_EQ(count_draws(with_points, CPUParticles2D::EMISSION_SHAPE_DIRECTED_POINTS), 9);
}

TEST_F(CPUParticlesTest, FlyInTheirDirection) {
	CPUParticles *node = memnew(CPUParticles);
	node->set_spread(0);
	stage.tree->get_root()->add_child(node);
	for (const Vector3 &direction : { Vector3(1, 0, 0), Vector3(0, -1, 0), Vector3(-1, 1, 0), Vector3(0, 1, -1) }) {
		node->set_direction(direction);
		node->restart();
		step(6);
		// Both sides are made unit vectors, so the distance flown does not matter.
		EXPECT_LT(get_place(node, 0).origin.normalized().distance_to(direction.normalized()), 0.1) << String(direction).utf8().get_data();
	}
	// Around the emitter, also where nothing falls.
	node->set_param(CPUParticles::PARAM_TANGENTIAL_ACCEL, 50);
	node->set_direction(Vector3(1, 0, 0));
	// Zero gravity gives no axis to turn around, and the push must still go to the same side as
	// with a slight pull downwards.
	for (const float gravity : { -0.001f, 0.0f }) {
		node->set_gravity(Vector3(0, gravity, 0));
		node->restart();
		step(6);
		EXPECT_LT(get_place(node, 0).origin.z, -0.01f) << gravity;
	}
}

TEST_F(CPUParticlesTest, AreSortedByDepth) {
	Camera *camera = stage.add<Camera>();
	camera->make_current();
	CPUParticles *node = memnew(CPUParticles);
	// Away from the origin, and turned around.
	node->set_transform(Transform(Basis(Vector3(0, 1, 0), Math_PI), Vector3(70, 0, -500)));
	node->set_emission_shape(CPUParticles::EMISSION_SHAPE_POINTS);
	// The half turn makes a larger z lie farther from the camera at the origin. The point with x =
	// 9 tells depth from distance: it ends up at (61, 0, -503), about 506.7 away, while the point
	// with z = 2 is at (70, 0, -502), about 506.9 away. Sorting by distance would swap the two.
	node->set_emission_points({ Vector3(0, 0, 1), Vector3(0, 0, 2), Vector3(9, 0, 3), Vector3(0, 0, 4) });
	node->set_param(CPUParticles::PARAM_INITIAL_LINEAR_VELOCITY, 0);
	node->set_explosiveness_ratio(1);
	node->set_draw_order(CPUParticles::DRAW_ORDER_VIEW_DEPTH);
	stage.tree->get_root()->add_child(node);
	step(2);
	EXPECT_EQ(count_shown(node), 50);
	for (int i = 1; i < 50; ++i) {
		// Farthest first, which here means falling z in the node's own space.
		EXPECT_GE(get_place(node, i - 1).origin.z, get_place(node, i).origin.z);
	}
}

TEST_F(CPUParticlesTest, HaveTheirColor) {
	CPUParticles *node = stage.add<CPUParticles>();
	node->set_color(Color(0.5f, 2, -1, 0.25f));
	step(1);
	const Color color = server->multimesh_instance_get_color(node->get_base(), 0) * 255;
	// Channels are clamped to the range from 0 to 1 and cut down to whole steps of 255: 0.5 gives
	// 127.5 and so 127, 2 gives 255, -1 gives 0, and 0.25 gives 63.75 and so 63.
	EXPECT_EQ(color, Color(127, 255, 0, 63));
}

TEST_F(CPUParticlesTest, RunAheadForABoundedTime) {
	CPUParticles2D *node = add_stream();
	node->set_amount(1);
	// Taken literally, this time at the frame rate below would need more steps than could ever be
	// run, so the node has to cut it short for the test to end.
	node->set_pre_process_time(1e30f);
	node->set_fixed_fps(1000000000);
	step(1);
	EXPECT_EQ(count_shown(node), 1);
}

TEST_F(CPUParticlesTest, RefuseWhatMakesNoSense) {
	const Silence silence;
	Reports reports;
	CPUParticles2D *node = stage.add<CPUParticles2D>();
	node->set_amount(0);
	node->set_amount(INT32_MAX);
	node->set_lifetime(0);
	node->set_param(CPUParticles2D::PARAM_MAX, 5);
	node->set_emission_shape(CPUParticles2D::EmissionShape(-1));
	node->convert_from_particles(node);
	EXPECT_EQ(reports.take(),
			"CPUParticles2D::set_amount: Condition \"p_amount < 1\" is true.: Amount of particles must be greater than 0.\n"
			"CPUParticles2D::set_amount: Condition \"p_amount > MAX_PARTICLES\" is true.: Amount of particles cannot be greater than "
			"4194304.\n"
			"CPUParticles2D::set_lifetime: Condition \"p_lifetime <= 0\" is true.: Particles lifetime must be greater than 0.\n"
			"CPUParticles2D::set_param: Index p_param = 12 is out of bounds (PARAM_MAX = 12).\n"
			"CPUParticles2D::set_emission_shape: Index p_shape = -1 is out of bounds (EMISSION_SHAPE_MAX = 5).\n"
			"CPUParticles2D::convert_from_particles: Condition \"!particles\" is true.: Only Particles2D nodes can be converted to "
			"CPUParticles2D.");
	// The refused values left the defaults in place.
	EXPECT_EQ(node->get_amount(), 8);
	EXPECT_EQ(node->get_lifetime(), 1);
}
