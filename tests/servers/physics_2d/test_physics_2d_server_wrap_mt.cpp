// The 2D physics server called from several threads.
#include "core/base/thread.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/physics_2d_server_wrap_mt.h"
#include "tests/reports.h"
#include "tests/servers/physics_2d/random_physics_2d_calls.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

using P2D = Physics2DServer;

// Length of one frame in seconds, handed to step() by each tick.
static constexpr real_t STEP = 1 / 60.f;

// Runs each test twice. With true the server steps on a thread of its own, with false it does not.
// The main thread drives frames through tick().
class Physics2DServerWrapMTTest : public testing::TestWithParam<bool> {
public:
	Physics2DServer *server = nullptr;
	RID space, body;

	// The parameter goes both into the project setting, as 2 or 1, and into the wrapper. One test
	// calls this a second time after deleting the server, so it must build everything anew and
	// rely on nothing left from before.
	void SetUp() override {
		ProjectSettings::get_singleton()->set("physics/2d/thread_model", GetParam() ? 2 : 1);
		server = memnew(Physics2DServerWrapMT(memnew(Physics2DServerSW), GetParam()));
		server->init();
		space = server->space_create();
		server->space_set_active(space, true);
		server->area_set_param(space, P2D::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1));
		body = server->body_create();
		server->body_set_space(body, space);
	}
	// The ids are freed while the server still runs, as calls made after finish() fail. The
	// setting goes back to 1 so that later tests don't inherit the threaded model.
	void TearDown() override {
		server->free(body);
		server->free(space);
		server->finish();
		memdelete(server);
		ProjectSettings::get_singleton()->set("physics/2d/thread_model", 1);
	}
	// One frame in the order the server needs. Between sync() and end_sync() the main thread may
	// look into the spaces even when they are stepped elsewhere, so p_scene runs there. The step
	// comes last, and what it brings about is seen in the next tick.
	void tick(const std::function<void()> &p_scene = [] {}) {
		server->sync();
		server->flush_queries();
		p_scene();
		server->end_sync();
		server->step(STEP);
	}
	Vector2 get_velocity() { return server->body_get_state(body, P2D::BODY_STATE_LINEAR_VELOCITY); }
};

INSTANTIATE_TEST_SUITE_P(OwnThread, Physics2DServerWrapMTTest, testing::Bool());

TEST_P(Physics2DServerWrapMTTest, TheMainThreadSeesWhatItHasJustSet) {
	EXPECT_EQ(P2D::get_singleton(), server);
	server->body_set_state(body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(3, 0));
	// The setter may only have been queued, so the getter has to wait until it has been carried
	// out.
	EXPECT_EQ(get_velocity().x, 3);
	for (int i = 0; i < 10; ++i) {
		tick([&] {
			Physics2DDirectBodyState *state = server->body_get_direct_state(body);
			ASSERT_TRUE(state);
			state->set_linear_velocity(Vector2(i, 0));
			Physics2DDirectSpaceState::RayResult hit;
			// The body has no shapes, so the ray has nothing to hit. The call shows that the space
			// can be queried at this point of the frame.
			EXPECT_FALSE(state->get_space_state()->intersect_ray(Vector2(), Vector2(1, 1), hit));
		});
	}
	// The last pass sets 9 and one step follows it. The tolerance leaves room for what that step
	// does to the speed. Gravity points along y and doesn't touch x.
	EXPECT_NEAR(get_velocity().x, 9, 0.1);
	EXPECT_EQ(server->get_process_info(P2D::INFO_ACTIVE_OBJECTS), 1);
	EXPECT_FALSE(server->is_flushing_queries());

	// Outside of its time with the spaces the main thread may not look into them when they are stepped elsewhere.
	const Silence silence;
	EXPECT_EQ(server->space_get_direct_state(space) == nullptr, GetParam());
	EXPECT_FALSE(server->body_test_motion(body, Transform2D(), Vector2(1, 0), true));
}

TEST_P(Physics2DServerWrapMTTest, OtherThreadsMakeChangeAndAsk) {
	std::atomic<int> done = 0;
	// Thread takes a plain function and one pointer, so what a lambda would capture travels in
	// this struct. The counter is a reference, which is why it can be raised through a const Work.
	struct Work {
		Physics2DServer *server;
		RID space;
		std::atomic<int> &done;
	} work{ server, space, done };
	Thread workers[4];
	for (Thread &worker : workers) {
		worker.start(
				[](void *p_work) {
					const Work &work = *static_cast<Work *>(p_work);
					const RID shape = work.server->circle_shape_create();
					work.server->shape_set_data(shape, 5);
					for (int i = 0; i < 20; ++i) {
						const RID own = work.server->body_create();
						work.server->body_set_mode(own, P2D::BODY_MODE_STATIC);
						work.server->body_add_shape(own, shape);
						work.server->body_set_space(own, work.space);
						work.server->body_set_state(own, P2D::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(i, i)));
						EXPECT_EQ(work.server->body_get_shape_count(own), 1);
						Vector2 points[2];
						int count = 0;
						// The body's only shape is tested against the same circle at the same
						// place, so they must overlap. A contact is a pair of points, so a limit
						// of 1 needs room for two.
						EXPECT_TRUE(work.server->body_collide_shape(
								own, 0, shape, work.server->body_get_state(own, P2D::BODY_STATE_TRANSFORM), Vector2(), points, 1, count));
						work.server->free(own);
					}
					work.server->free(shape);
					++work.done;
				},
				&work);
	}
	// Frames go on while the workers call, so their calls arrive in the middle of syncing,
	// flushing and stepping. The loop ends when all four have counted themselves.
	while (done < 4) {
		tick();
	}
	for (Thread &worker : workers) {
		worker.wait_to_finish();
	}
}

// The sanitizers watch.
TEST_P(Physics2DServerWrapMTTest, OtherThreadsMayCallAnythingInAnyOrder) {
	const Silence silence;
	std::atomic<int> done = 0;
	std::thread workers[3];
	for (std::thread &worker : workers) {
		// The seed is the worker's index, 0 to 2, worked out before the thread starts, so each
		// worker makes its own sequence of calls.
		worker = std::thread([&, seed = int(&worker - workers)] {
			RandomPhysics2DCaller caller(seed, nullptr);
			const RID own_space = server->space_create();
			server->space_set_active(own_space, true);
			caller.add("space", own_space);
			// An empty id in each family makes the calls meet ids that name nothing, too.
			for (const char *family : { "shape", "area", "body", "joint" }) {
				caller.add(family, RID());
			}
			for (int i = 0; i < 3000; ++i) {
				caller.call_any(RANDOM_PHYSICS_2D_CALLS);
			}
			// Done before counting itself finished, so the main thread still ticks while these
			// calls come in.
			caller.free_all();
			++done;
		});
	}
	while (done < 3) {
		tick();
	}
	for (std::thread &worker : workers) {
		worker.join();
	}
	// Runs what they have left behind.
	tick();
	tick();
}

TEST_P(Physics2DServerWrapMTTest, TheMainThreadFindsWhatOthersHaveMadeAsTheyLeftIt) {
	RID shape, made;
	std::thread([&] {
		shape = server->circle_shape_create();
		made = server->body_create();
		server->body_add_shape(made, shape);
	}).join();
	const Reports reports;
	// Needs the shape at index 0. Had this call overtaken the add_shape of the other thread, the
	// index would be out of range and reported.
	server->body_set_shape_as_one_way_collision(made, 0, true, 1);
	EXPECT_EQ(server->body_get_shape_count(made), 1);
	// The body is freed right after this. If the free came first, the mode would be set on a dead
	// id and leave a report.
	std::thread([&] { server->body_set_mode(made, P2D::BODY_MODE_STATIC); }).join();
	server->free(made);
	server->free(shape);
	tick();
	EXPECT_TRUE(reports.empty());
}

// Holds for both parameters: the check is on the calling thread, not on where the space is
// stepped.
TEST_P(Physics2DServerWrapMTTest, SomeAnswersAreForTheMainThreadAlone) {
	const Silence silence;
	Reports reports;
	Thread worker;
	worker.start(
			[](void *p_self) {
				auto *test = static_cast<Physics2DServerWrapMTTest *>(p_self);
				EXPECT_EQ(test->server->space_get_direct_state(test->space), nullptr);
				EXPECT_TRUE(test->server->space_get_contacts(test->space).empty());
				EXPECT_FALSE(test->server->body_test_motion(test->body, Transform2D(), Vector2(), true));
			},
			this);
	worker.wait_to_finish();
	EXPECT_TRUE(reports.has("Physics2DServerWrapMT::space_get_direct_state: Condition \"main_thread != Thread::get_caller_id()\" is true. "
							"Returned: 0"));
}

// Whoever still waits for an answer gets one, and later calls fail instead of waiting for ever.
TEST_P(Physics2DServerWrapMTTest, TheEndAnswersEverybody) {
	struct Work {
		Physics2DServer *server;
		RID body;
		std::atomic<bool> is_asking = false, is_over = false;
	} work{ server, body };
	Thread worker;
	worker.start(
			[](void *p_work) {
				Work &work = *static_cast<Work *>(p_work);
				// Set before the call, as the call itself may block until finish().
				work.is_asking = true;
				EXPECT_EQ(work.server->body_get_mode(work.body), P2D::BODY_MODE_RIGID);
				while (!work.is_over) {
					OS::get_singleton()->delay_usec(100);
				}
				const Silence silence;
				EXPECT_EQ(work.server->body_get_shape_count(work.body), 0);
				work.server->body_set_mode(work.body, P2D::BODY_MODE_STATIC);
			},
			&work);
	while (!work.is_asking) {
		OS::get_singleton()->delay_usec(100);
	}
	// Gives the worker time to get from the flag into its call. It is no guarantee, but the
	// expected answer is the same whether it comes from normal running or from finish().
	OS::get_singleton()->delay_usec(2000);
	server->finish();
	work.is_over = true;
	worker.wait_to_finish();
	server->free(body);
	server->free(space);
	memdelete(server);

	// TearDown frees ids and finishes a server, so it needs a living one in place of the one
	// deleted here.
	SetUp();
}

// A receiver that dies before its turn is nobody, not a wild pointer.
TEST_P(Physics2DServerWrapMTTest, ReceiversMayDieOnTheWay) {
	Object *receiver = memnew(Object);
	server->body_set_force_integration_callback(body, receiver, "anything");
	memdelete(receiver);
	tick();
	// The flush of a tick comes before its step, so only a second tick flushes what the first step
	// has queued.
	tick();
}

// Between two frames and in the middle of one, and with more to say than the queue holds.
TEST_P(Physics2DServerWrapMTTest, AnswersAThreadThatTheMainThreadWaitsFor) {
	// The main thread blocks in wait_to_finish() and makes no tick meanwhile. If the thread's
	// calls were served only by a tick, neither would ever go on. The thread sets 5001 velocities,
	// 0 to 5000, and must read back the last.
	const auto wait_for_thread = [this] {
		Thread thread;
		thread.start(
				[](void *p_test) {
					auto *test = static_cast<Physics2DServerWrapMTTest *>(p_test);
					for (int i = 0; i <= 5000; ++i) {
						test->server->body_set_state(test->body, P2D::BODY_STATE_LINEAR_VELOCITY, Vector2(i, 0));
					}
					EXPECT_EQ(test->get_velocity().x, 5000);
				},
				this);
		thread.wait_to_finish();
	};
	wait_for_thread();
	tick(wait_for_thread);
}
