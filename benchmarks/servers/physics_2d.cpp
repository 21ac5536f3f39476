/*
 * Builds the same scenes in our 2D physics server and in Box2D and times them side by side: a
 * pyramid of boxes, rays and circles cast into it, and a turning drum full of circles. Each scene
 * function feeds both worlds from the same numbers in metres, and our side converts them. Both
 * worlds take a fixed number of steps before a step is timed, so that bodies already press on each
 * other. The casts come after the timed steps and meet the pyramid as those have left it.
 */
#include "benchmarks/benchmark.h"
#include "core/algorithms/random_pcg.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "tests/headless_os.h"

#include <box2d/b2_distance.h>
#include <box2d/box2d.h>
#include <vector>

// The same scenes in both engines, in metres with gravity along -y; ours has 20 units to the metre, as games have. Nothing sleeps.
static constexpr real_t UNITS = 20;
static constexpr real_t STEP = 1 / 60.f;

// Scales and turns y around, since y points down on our side: (3, 2) becomes (60, -40). There is
// no offset, so it serves for directions and motions as well as for points.
static Vector2 _units(real_t p_x, real_t p_y) { return Vector2(p_x, -p_y) * UNITS; }

// Takes metres and keeps every RID it makes in one list. What is created directly on the server
// has to go through keep_until_end() too, or the destructor won't free it.
struct OurWorld {
	Physics2DServerSW server;
	std::vector<RID> made;
	RID space;

	OurWorld() {
		server.init();
		space = keep_until_end(server.space_create());
		server.space_set_active(space, true);
		// The space stands in for its default area here. Gravity is 10 m/s², which makes 200
		// units, and points along +y, which is down. Damping is zero, as in a Box2D body
		// definition that sets none.
		server.area_set_param(space, Physics2DServer::AREA_PARAM_GRAVITY, 10 * UNITS);
		server.area_set_param(space, Physics2DServer::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1));
		server.area_set_param(space, Physics2DServer::AREA_PARAM_LINEAR_DAMP, 0);
		server.area_set_param(space, Physics2DServer::AREA_PARAM_ANGULAR_DAMP, 0);
	}
	~OurWorld() {
		// Newest first, so the space, which was made before all else, goes last.
		for (; !made.empty(); made.pop_back()) {
			server.free(made.back());
		}
		server.finish();
	}
	RID keep_until_end(const RID &p_rid) {
		made.push_back(p_rid);
		return p_rid;
	}

	// Takes half extents, like SetAsBox() on the other side.
	RID add_box_shape(real_t p_half_width, real_t p_half_height) {
		const RID shape = keep_until_end(server.rectangle_shape_create());
		server.shape_set_data(shape, Vector2(p_half_width, p_half_height) * UNITS);
		return shape;
	}
	RID add_circle_shape(real_t p_radius) {
		const RID shape = keep_until_end(server.circle_shape_create());
		server.shape_set_data(shape, p_radius * UNITS);
		return shape;
	}
	RID add_body(Physics2DServer::BodyMode p_mode, const RID &p_shape, real_t p_x, real_t p_y) {
		const RID body = keep_until_end(server.body_create());
		server.body_set_mode(body, p_mode);
		// The drum starts without a shape and gets its sides afterwards.
		if (p_shape.is_valid()) {
			server.body_add_shape(body, p_shape, Transform2D(), false);
		}
		server.body_set_param(body, Physics2DServer::BODY_PARAM_FRICTION, 0.6);
		server.body_set_state(body, Physics2DServer::BODY_STATE_TRANSFORM, Transform2D(0, _units(p_x, p_y)));
		server.body_set_state(body, Physics2DServer::BODY_STATE_CAN_SLEEP, false);
		// Comes last, so that the body enters the space with its shape, place and state set and is
		// never there at the origin.
		server.body_set_space(body, space);
		return body;
	}
	// One physics frame: what the last step left to report is flushed between sync() and
	// end_sync(), and only then comes the next step.
	void step() {
		server.sync();
		server.flush_queries();
		server.end_sync();
		server.step(STEP);
	}
};

// Works in metres with y up, so the numbers of a scene go in as they are.
struct YardstickWorld {
	b2World world{ b2Vec2(0, -10) };

	YardstickWorld() {
		world.SetAllowSleeping(false);
		// Ours is off unless a body asks for it.
		world.SetContinuousPhysics(false);
	}

	b2Body *add_body(b2BodyType p_type, const b2Shape *p_shape, real_t p_x, real_t p_y) {
		b2BodyDef definition;
		definition.type = p_type;
		definition.position.Set(p_x, p_y);
		b2Body *body = world.CreateBody(&definition);
		if (p_shape) {
			add_shape(body, *p_shape);
		}
		return body;
	}
	// CreateFixture() clones the shape, so callers may change theirs afterwards or let it go. The
	// pyramid does so when it turns the ground's shape into that of a box.
	void add_shape(b2Body *p_body, const b2Shape &p_shape) {
		b2FixtureDef fixture;
		fixture.shape = &p_shape;
		fixture.density = 1;
		fixture.friction = 0.6f;
		p_body->CreateFixture(&fixture);
	}
	// Eight rounds for velocities and three for positions.
	void step() { world.Step(STEP, 8, 3); }
};

static void _compare_steps(const char *p_name, OurWorld &p_ours, YardstickWorld &p_yardstick, int p_settling_steps) {
	for (int i = 0; i < p_settling_steps; ++i) {
		p_ours.step();
		p_yardstick.step();
	}
	compare(
			p_name, 1, [&] { p_ours.step(); }, [&] { p_yardstick.step(); });
}

static void _measure_pyramid() {
	OurWorld ours;
	YardstickWorld yardstick;
	// The ground is 400 m wide and 2 m thick, with its top at y = 0.
	ours.add_body(Physics2DServer::BODY_MODE_STATIC, ours.add_box_shape(200, 1), 0, -1);
	b2PolygonShape shape;
	shape.SetAsBox(200, 1);
	yardstick.add_body(b2_staticBody, &shape, 0, -1);
	const RID box = ours.add_box_shape(0.5, 0.5);
	shape.SetAsBox(0.5, 0.5);
	constexpr int ROWS = 100;
	// Rows of 100, 99 and so on down to 1 box add up to 5,050. Boxes of 1 m stand 1.1 m apart, the
	// first of the lowest row at x = -50 * 1.1 = -55. Centres start at 0.495 and rise by 0.995, so
	// each box begins 5 mm deep in what is below it and has contacts from the first step.
	for (int row = 0; row < ROWS; ++row) {
		for (int i = 0; i < ROWS - row; ++i) {
			const real_t x = (i - (ROWS - row) * 0.5) * 1.1, y = 0.495 + row * 0.995;
			ours.add_body(Physics2DServer::BODY_MODE_RIGID, box, x, y);
			yardstick.add_body(b2_dynamicBody, &shape, x, y);
		}
	}
	_compare_steps("step a pyramid of 5,050 boxes", ours, yardstick, 30);

	Physics2DDirectSpaceState *state = ours.server.space_get_direct_state(ours.space);
	// A constant seed, so that each run casts the same rays.
	PcgGenerator random(1);
	// Covers the outline of the pyramid, about 110 m wide and 99.5 m high, with some air around
	// it.
	const auto get_point = [&] { return Vector2(random.random(-60.f, 60.f), random.random(0.f, 100.f)); };
	struct Ray {
		Vector2 from, to;
	};
	std::vector<Ray> rays;
	for (int i = 0; i < 1000; ++i) {
		const Vector2 from = get_point();
		rays.push_back({ from, get_point() });
	}
	struct Closest : b2RayCastCallback {
		bool hit = false;
		float ReportFixture(b2Fixture *, const b2Vec2 &, const b2Vec2 &, float p_fraction) override {
			hit = true;
			// Cuts the ray off at this hit, so that only nearer fixtures can still be reported and
			// the closest one remains.
			return p_fraction;
		}
	};
	compare(
			"cast 1,000 rays at it", 1,
			[&] {
				for (const Ray &ray : rays) {
					Physics2DDirectSpaceState::RayResult result;
					keep(state->intersect_ray(
							_units(ray.from.x, ray.from.y), _units(ray.to.x, ray.to.y), result, Set<RID>(), 0xFFFFFFFF, true, false));
				}
			},
			[&] {
				for (const Ray &ray : rays) {
					Closest closest;
					yardstick.world.RayCast(&closest, b2Vec2(ray.from.x, ray.from.y), b2Vec2(ray.to.x, ray.to.y));
					keep(closest.hit);
				}
			});

	// The yardstick's world has no such query, only what one is made of.
	struct Cast : b2QueryCallback {
		b2ShapeCastInput input;
		// The share of the way that is free; it stays 1 if nothing is hit.
		float fraction = 1;
		// Called for the fixtures whose boxes touch the searched one. The fixture goes in as the
		// resting proxy A, while the caller has set the circle as proxy B, with its motion, once
		// for all of them. Fixtures come in no order of distance, so the search goes on to the end
		// and the smallest fraction is kept.
		bool ReportFixture(b2Fixture *p_fixture) override {
			input.proxyA.Set(p_fixture->GetShape(), 0);
			input.transformA = p_fixture->GetBody()->GetTransform();
			b2ShapeCastOutput output;
			if (b2ShapeCast(&output, &input)) {
				fraction = std::min(fraction, output.lambda);
			}
			return true;
		}
	};
	constexpr real_t RADIUS = 0.4;
	const RID circle = ours.add_circle_shape(RADIUS);
	b2CircleShape yardstick_circle;
	yardstick_circle.m_radius = RADIUS;
	// Keeps the starting points but makes each way short, at most 10 m along either axis. It
	// writes over the rays, so it has to come after their timing.
	for (Ray &motion : rays) {
		motion.to = motion.from + Vector2(random.random(-10.f, 10.f), random.random(-10.f, 10.f));
	}
	compare(
			"cast 1,000 circles at it", 1,
			[&] {
				for (const Ray &motion : rays) {
					const Vector2 way = motion.to - motion.from;
					real_t safe, unsafe;
					state->cast_motion(circle, Transform2D(0, _units(motion.from.x, motion.from.y)), _units(way.x, way.y), 0, safe, unsafe,
							Set<RID>(), 0xFFFFFFFF, true, false);
					keep(safe);
				}
			},
			[&] {
				for (const Ray &motion : rays) {
					const b2Vec2 from(motion.from.x, motion.from.y), to(motion.to.x, motion.to.y), extent(RADIUS, RADIUS);
					Cast cast;
					cast.input.proxyB.Set(&yardstick_circle, 0);
					cast.input.transformB.Set(from, 0);
					cast.input.translationB = to - from;
					// The box around the circle at both ends of its way: from (0, 0) to (3, -2) it
					// spans (-0.4, -2.4) to (3.4, 0.4).
					yardstick.world.QueryAABB(&cast, { b2Min(from, to) - extent, b2Max(from, to) + extent });
					keep(cast.fraction);
				}
			});
}

static void _measure_tumbler() {
	OurWorld ours;
	YardstickWorld yardstick;
	const RID drum = ours.add_body(Physics2DServer::BODY_MODE_KINEMATIC, RID(), 0, 0);
	b2Body *yardstick_drum = yardstick.add_body(b2_kinematicBody, nullptr, 0, 0);
	yardstick_drum->SetAngularVelocity(0.5);
	// Four slabs, 1 m thick and 40 m long, with their middles 20 m from the centre. With y turned
	// around, angles turn around as well: for i = 1 the middle (0, 20) becomes (0, -400) on our
	// side and the angle -90 degrees.
	for (int i = 0; i < 4; ++i) {
		const real_t angle = i * Math_PI / 2;
		const Vector2 middle = Vector2(20, 0).rotated(angle);
		ours.server.body_add_shape(drum, ours.add_box_shape(0.5, 20), Transform2D(-angle, _units(middle.x, middle.y)), false);
		b2PolygonShape side;
		side.SetAsBox(0.5, 20, b2Vec2(middle.x, middle.y), angle);
		yardstick.add_shape(yardstick_drum, side);
	}
	const RID ball = ours.add_circle_shape(0.3);
	b2CircleShape yardstick_ball;
	yardstick_ball.m_radius = 0.3;
	// 40 rows of 50 circles, 0.6 m across and 0.7 m apart, so none overlap. They reach from
	// (-17.5, -14) to (16.8, 13.3), within the inner faces at 19.5 m.
	for (int i = 0; i < 2000; ++i) {
		const real_t x = (i % 50 - 25) * 0.7, y = (i / 50 - 20) * 0.7;
		ours.add_body(Physics2DServer::BODY_MODE_RIGID, ball, x, y);
		yardstick.add_body(b2_dynamicBody, &yardstick_ball, x, y);
	}
	real_t angle = 0;
	// Our drum is moved by a new transform before each step, while the yardstick's turns by its
	// angular velocity. Both make 0.5 radians a second, ours with the sign that fits a y pointing
	// down. The angle carries on from settling into timing, so the drum never jumps.
	const auto step_ours = [&] {
		angle -= 0.5 * STEP;
		ours.server.body_set_state(drum, Physics2DServer::BODY_STATE_TRANSFORM, Transform2D(angle, Vector2()));
		ours.step();
	};
	// Settles here and not in _compare_steps(), which wouldn't turn our drum.
	for (int i = 0; i < 200; ++i) {
		step_ours();
		yardstick.step();
	}
	compare("step 2,000 circles in a turning drum", 1, step_ours, [&] { yardstick.step(); });
}

BENCHMARK(physics_2d) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	// No pointer is kept, since the singleton leads back to it for the deletion below.
	memnew(ProjectSettings);
	_measure_pyramid();
	_measure_tumbler();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
