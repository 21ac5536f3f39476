// A 2D physics server with one active space, for tests. Gravity pulls along +y with 98 units per second squared.
#pragma once

#include "servers/physics_2d/physics_2d_server_sw.h"
#include "tests/reports.h"

#include <functional>
#include <gtest/gtest.h>

// Hears what the server tells of bodies and areas.
class PhysicsReceiver : public Object {
	OBJECT_CLASS(PhysicsReceiver, Object)

public:
	// Must be set before the server calls this object, as calling an empty std::function throws.
	std::function<void(const StringName &p_method, const Variant **p_args, int p_count)> on_call;

	// Takes over every method name, so the receiver needs no methods of its own for callbacks.
	Variant call(const StringName &p_method, const Variant **p_args, int p_count, Variant::CallError &r_error) override {
		on_call(p_method, p_args, p_count);
		return Variant();
	}
};

class Physics2DWorld : public testing::Test {
	// In the order of creation, with the space first. TearDown frees from the back, so bodies and
	// areas go before their shapes, and the space goes last.
	Vector<RID> made;

protected:
	static constexpr real_t STEP = 1 / 60.f;

	Physics2DServer *server = memnew(Physics2DServerSW);
	RID space;

	void SetUp() override {
		server->init();
		space = keep(server->space_create());
		server->space_set_active(space, true);
		// The space itself is passed as the area, which addresses its default area.
		server->area_set_param(space, Physics2DServer::AREA_PARAM_GRAVITY, 98);
		server->area_set_param(space, Physics2DServer::AREA_PARAM_GRAVITY_VECTOR, Vector2(0, 1));
	}
	void TearDown() override {
		const Silence silence;
		for (int i = made.size(); i-- > 0;) {
			server->free(made[i]);
		}
		server->finish();
		memdelete(server);
	}

	RID keep(const RID &p_rid) {
		made.push_back(p_rid);
		return p_rid;
	}
	RID add_box(const Vector2 &p_half_extents) {
		const RID shape = keep(server->rectangle_shape_create());
		server->shape_set_data(shape, p_half_extents);
		return shape;
	}
	RID add_body(Physics2DServer::BodyMode p_mode, const RID &p_shape, const Vector2 &p_position) {
		const RID body = keep(server->body_create());
		server->body_set_mode(body, p_mode);
		// An invalid RID makes a body without shapes.
		if (p_shape.is_valid()) {
			server->body_add_shape(body, p_shape);
		}
		// Placed before it joins the space, so that it never touches anything at the origin.
		server->body_set_state(body, Physics2DServer::BODY_STATE_TRANSFORM, Transform2D(0, p_position));
		server->body_set_space(body, space);
		return body;
	}
	RID add_area(const RID &p_shape, const Vector2 &p_position) {
		const RID area = keep(server->area_create());
		server->area_add_shape(area, p_shape);
		server->area_set_transform(area, Transform2D(0, p_position));
		server->area_set_space(area, space);
		return area;
	}

	// Callbacks are delivered before the server steps, so what the last step caused is heard only
	// at the next step() or flush(). With gravity of 98, a free body gains about 1.63 units per
	// second in each step.
	void step(int p_steps = 1) {
		for (int i = 0; i < p_steps; ++i) {
			server->sync();
			server->flush_queries();
			server->end_sync();
			server->step(STEP);
		}
	}
	// Delivers what the last step caused without moving time on.
	void flush() {
		server->sync();
		server->flush_queries();
		server->end_sync();
	}

	Transform2D get_transform(const RID &p_body) { return server->body_get_state(p_body, Physics2DServer::BODY_STATE_TRANSFORM); }
	Vector2 get_position(const RID &p_body) { return get_transform(p_body).get_origin(); }
	Vector2 get_velocity(const RID &p_body) { return server->body_get_state(p_body, Physics2DServer::BODY_STATE_LINEAR_VELOCITY); }
	bool is_sleeping(const RID &p_body) { return server->body_get_state(p_body, Physics2DServer::BODY_STATE_SLEEPING); }
};
