// Every call of a 3D physics server in any order and with any arguments, in the middle of things that move and touch. The sanitizers tell
// what goes wrong.
#pragma once

#include "servers/physics_3d/physics_server.h"
#include "tests/random_caller.h"

// The included list is expanded with the macros above, each PHYSICS_CALL becoming a function that
// makes that one call with random arguments. FRAME_CALL expands to nothing, so those entries stay
// out of the table.
inline constexpr void (*RANDOM_PHYSICS_CALLS[])(RandomCaller<PhysicsServer> &p_caller) = {
#define PHYSICS_CALL(m_result, m_name, m_parameters)                                                                                       \
	[](RandomCaller<PhysicsServer> &p_caller) { p_caller.call(#m_name, &PhysicsServer::m_name); },
#define FRAME_CALL(...)
#include "servers/physics_3d/physics_calls.inc"
};

// The listener hears the callbacks.
inline void make_senseless_calls(PhysicsServer *p_server, Object *p_listener, int p_count) {
	RandomCaller<PhysicsServer> caller;
	caller.makes_families = false;
	// Repeated names are weights. When something is freed below, a body is drawn three times in
	// seven and a space twice. The draw there uses the number 7, which has to match this list.
	caller.partners = { "shape", "space", "space", "area", "body", "body", "body" };
	caller.receiver = p_listener;
	// Notes an id with the caller, so that later random calls can draw it, and passes it on.
	const auto add = [&](const char *p_family, const RID &p_rid) {
		caller.add(p_family, p_rid);
		return p_rid;
	};
	// Both start empty. The first free therefore gets an id that names nothing, and the first
	// joint has no second body.
	RID space, last_body;
	// Frees the space under whatever is still in it. The bodies and areas stay, and those made
	// later enter the new space.
	const auto change_space = [&] {
		p_server->free(space);
		space = add("space", p_server->space_create());
		p_server->space_set_active(space, true);
	};
	// Shapes described by several values share one dictionary. Its heights are width times depth,
	// 2 * 3 = 6. The types that take a single value or a list of points get theirs in the switch.
	const auto add_shape = [&] {
		const PhysicsServer::ShapeType type = PhysicsServer::ShapeType(caller.pick(10));
		Dictionary data;
		data["width"] = 2;
		data["depth"] = 3;
		data["heights"] = PoolRealArray({ caller.make<real_t>(), caller.make<real_t>(), 0, 1, 0, caller.make<real_t>() });
		data["radius"] = data["height"] = data["length"] = caller.make<real_t>();
		const RID shape = add("shape", p_server->shape_create(type));
		switch (type) {
			case PhysicsServer::SHAPE_PLANE: p_server->shape_set_data(shape, caller.make<Plane>()); break;
			case PhysicsServer::SHAPE_SPHERE: p_server->shape_set_data(shape, caller.make<real_t>()); break;
			case PhysicsServer::SHAPE_BOX: p_server->shape_set_data(shape, caller.make<Vector3>()); break;
			case PhysicsServer::SHAPE_CONVEX_POLYGON:
			case PhysicsServer::SHAPE_CONCAVE_POLYGON: p_server->shape_set_data(shape, caller.make<PoolVector<Vector3>>()); break;
			default: p_server->shape_set_data(shape, data);
		}
	};
	// There must be a space and a shape before the loop, which puts bodies and areas into the one
	// and gives them the other.
	change_space();
	add_shape();
	// With an empty id in each family a draw finds something even before the first one is made,
	// and the calls meet invalid ids as well.
	for (const char *family : { "area", "body", "joint", "soft_body" }) {
		add(family, RID());
	}

	for (int i = 0; i < p_count; ++i) {
		// Draws 0 to 9 are picked by hand to keep a busy scene going, with three of them making
		// bodies. The other 14 of 24 make a random call from the table.
		switch (caller.pick(24)) {
			case 0: add_shape(); break;
			case 1: {
				const RID area = add("area", p_server->area_create());
				p_server->area_add_shape(area, caller.pick("shape"), caller.make<Transform>());
				p_server->area_set_space(area, space);
				p_server->area_set_monitor_callback(area, p_listener, "on_body");
			} break;
			case 2:
			case 3:
			case 4: {
				const RID body = add("body", p_server->body_create(PhysicsServer::BodyMode(caller.pick(4)), caller.pick(2)));
				p_server->body_add_shape(body, caller.pick("shape"));
				p_server->body_set_state(body, PhysicsServer::BODY_STATE_TRANSFORM, caller.make<Transform>());
				p_server->body_set_space(body, space);
				p_server->body_set_force_integration_callback(body, p_listener, "integrate");
				const Transform a = caller.make<Transform>(), b = caller.make<Transform>();
				// Draws 5 to 7 add no joint, so some bodies stay loose. The other end is the body
				// made before, which may have been freed in the meantime.
				switch (caller.pick(8)) {
					case 0: add("joint", p_server->joint_create_pin(body, a.origin, last_body, b.origin)); break;
					case 1: add("joint", p_server->joint_create_hinge(body, a, last_body, b)); break;
					case 2: add("joint", p_server->joint_create_slider(body, a, last_body, b)); break;
					case 3: add("joint", p_server->joint_create_cone_twist(body, a, last_body, b)); break;
					case 4: add("joint", p_server->joint_create_generic_6dof(body, a, last_body, b)); break;
				}
				last_body = body;
			} break;
			case 5: {
				PhysicsDirectSpaceState *state = p_server->space_get_direct_state(space);
				// The random calls can bring the server to a point where it gives no state, and
				// then there is nothing to query.
				if (!state) {
					break;
				}
				PhysicsDirectSpaceState::RayResult result;
				real_t safe, unsafe;
				// Room for four contacts of two points each, matching the limit of 4 passed to
				// collide_shape.
				Vector3 points[8];
				int count;
				const RID shape = caller.pick("shape");
				const Transform place = caller.make<Transform>();
				state->intersect_ray(caller.make<Vector3>(), caller.make<Vector3>(), result, {}, ~0u, true, true);
				state->cast_motion(shape, place, caller.make<Vector3>(), caller.make<real_t>(), safe, unsafe, {}, ~0u, true, true);
				state->collide_shape(shape, place, caller.make<real_t>(), points, 4, count, {}, ~0u, true, true);
			} break;
			// Goes to the server directly and not through the caller, so the id can be drawn again
			// after its object is gone.
			case 6: p_server->free(caller.pick(caller.partners[caller.pick(7)])); break;
			case 7:
				// About one turn in 240, since everything made so far loses its space with it.
				if (caller.pick(10) == 0) {
					change_space();
				}
				break;
			case 8: p_server->flush_queries(); break;
			// Three steps in four have the usual length, so that things really move and touch. The
			// rest take a random one.
			case 9: p_server->step(caller.pick(4) ? 1.0 / 60 : caller.make<real_t>()); break;
			default: caller.call_any(RANDOM_PHYSICS_CALLS);
		}
	}
	caller.free_all();
	// Hands the server back active, whatever the random calls have done to it.
	p_server->set_active(true);
}
