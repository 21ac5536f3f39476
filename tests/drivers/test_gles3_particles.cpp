/*
 * Runs particle systems step by step and judges them by their bounding box, phase and cycle. The
 * fixture gives each test a system whose particles start together at a speed of 4 and live for 1,
 * with frames of 0.25, so a step moves them by 1 and four steps make a cycle. Settings take effect
 * on the particles in the next step.
 */
#include "tests/gles_storage.h"

using VS = VisualServer;

class GLES3Particles : public GLES3Storage {
protected:
	const RID rid = storage.particles_create();
	RasterizerStorageGLES3::Particles *const particles = storage.get_particles(rid);
	const RID shader = storage.shader_create();

	GLES3Particles() {
		storage.shader_set_code(shader,
				"shader_type particles; uniform float speed = 4.0; void vertex() { if (RESTART) { VELOCITY = vec3(speed, 0.0, 0.0); } }");
		const RID material = storage.material_create();
		storage.material_set_shader(material, shader);
		storage.particles_set_process_material(rid, material);
		storage.particles_set_lifetime(rid, 1);
		storage.particles_set_explosiveness_ratio(rid, 1);
		storage.particles_set_emitting(rid, true);
		storage.frame.delta = 0.25;
	}
	// Each step has to be requested anew before the update that carries it out.
	void step(int p_count = 1) {
		for (int i = 0; i < p_count; ++i) {
			storage.particles_request_process(rid);
			storage.update_dirty_resources();
		}
	}
};

TEST_F(GLES3Particles, move_and_come_to_rest) {
	// Nobody said how many there may be at most.
	storage.particles_set_amount(rid, 4);
	step(3);
	EXPECT_NEAR(storage.particles_get_current_aabb(rid).position.x, 2, 1.01);
	EXPECT_NEAR(particles->phase, 0.75, 1e-5);
	EXPECT_FALSE(storage.particles_is_inactive(rid));
	storage.particles_set_one_shot(rid, true);
	// Three steps and two more make 1.25 lifetimes, so the first cycle has ended and a one-shot
	// system stops emitting.
	step(2);
	EXPECT_EQ(particles->cycle_number, 1u);
	EXPECT_FALSE(storage.particles_get_emitting(rid));
	step(6);
	EXPECT_TRUE(storage.particles_is_inactive(rid));
	// More of them, sorted by depth, begin anew.
	storage.particles_set_amount(rid, 100);
	storage.particles_set_draw_order(rid, VS::PARTICLES_DRAW_ORDER_VIEW_DEPTH);
	storage.particles_set_emitting(rid, true);
	// The old amount is drawn until a step has processed the new one.
	EXPECT_EQ(particles->get_drawn_amount(), 4);
	step(2);
	EXPECT_EQ(particles->get_drawn_amount(), 100);
	EXPECT_TRUE(particles->particle_valid_histories[0] && particles->particle_valid_histories[1]);
}

TEST_F(GLES3Particles, burst_again_while_the_last_ones_live) {
	storage.particles_set_amount(rid, 4);
	storage.particles_set_one_shot(rid, true);
	for (const int pause : { 0, 1, 3 }) {
		// Until the cycle is over.
		step(5);
		ASSERT_FALSE(storage.particles_get_emitting(rid));
		step(pause);
		storage.particles_set_emitting(rid, true);
		// Older particles would have flown for more than five steps. One left over would push the
		// end of the box beyond 2.
		step(2);
		// Each has flown for two steps of 1.
		EXPECT_NEAR(storage.particles_get_current_aabb(rid).get_end().x, 2, 0.01) << pause;
		EXPECT_TRUE(storage.particles_get_emitting(rid));
	}
}

TEST_F(GLES3Particles, step_at_their_own_rate) {
	storage.particles_set_amount(rid, 1);
	storage.particles_set_lifetime(rid, 1000);
	storage.particles_set_fixed_fps(rid, 20);
	storage.frame.delta = 0.075;
	// Steps last 1/20 = 0.05. The first frame of 0.075 leaves 0.025; with the second that makes
	// 0.1, two whole steps and no rest.
	const float REMAINDERS[] = { 0.025, 0 };
	for (const float remainder : REMAINDERS) {
		step();
		// Without the small addition, a remainder just below 0.05 would count as nearly a whole
		// step instead of none.
		EXPECT_NEAR(std::fmod(particles->frame_remainder + 1e-5f, 0.05f), remainder, 1e-4);
	}
	// Numbers that would take for ever.
	for (const float number : { 1e9f, INFINITY, NAN }) {
		storage.particles_set_pre_process_time(rid, number);
		storage.particles_set_lifetime(rid, 0);
		storage.particles_set_speed_scale(rid, number);
		storage.particles_restart(rid);
		step();
		// Comparisons with NaN are false, so a phase of NaN fails here too.
		EXPECT_TRUE(particles->phase >= 0 && particles->phase < 1);
	}
	const Silence silence;
	Reports reports;
	storage.particles_set_amount(rid, -1);
	storage.hvk_particles_set_max_amount(rid, INT32_MAX);
	EXPECT_TRUE(reports.has("p_amount < 0"));
	EXPECT_EQ(particles->amount, 1);
}

TEST_F(GLES3Particles, bend_their_way_in_long_frames) {
	storage.shader_set_code(shader, "shader_type particles; void vertex() { VELOCITY.x += DELTA; }");
	storage.particles_set_amount(rid, 1);
	storage.particles_set_lifetime(rid, 10);
	storage.frame.delta = 2;
	// With n equal parts of the frame the way is 2 * (1 + 1 / n): 4 for one part, 2.2 for ten. The
	// tolerance therefore asks for about ten parts or more.
	step();
	// Half of the square of the time. In a single step it would be all of it.
	EXPECT_NEAR(storage.particles_get_current_aabb(rid).position.x, 2, 0.2);
	for (const float endless : { INFINITY, NAN }) {
		storage.frame.delta = endless;
		step();
	}
}
