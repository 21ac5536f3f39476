// Calls of a 3D physics server in any order and with any arguments. The sanitizers tell what goes wrong.
#pragma once

#include "core/algorithms/random_pcg.h"
#include "servers/physics_3d/physics_server.h"

// The listener hears the callbacks. The space and the shape are there before and after.
inline void make_senseless_calls(
		PhysicsServer *p_server, Object *p_listener, const RID &p_space, const RID &p_box, int p_count, uint64_t p_seed = 1234) {
	PcgGenerator random(p_seed);
	const auto pick = [&](int p_count) { return int(random.rand() % p_count); };
	const auto number = [&]() -> real_t {
		const real_t odd[] = { 0, -1, 1e-30, 1e30, -1e38, INFINITY, NAN };
		return pick(12) ? random.random(-5.0f, 5.0f) : odd[pick(7)];
	};
	const auto vector = [&] { return Vector3(number(), number(), number()); };
	const auto transform = [&] {
		return Transform(pick(3) ? Basis(vector(), number()) : Basis::from_rows(vector(), vector(), vector()), vector());
	};
	Vector<RID> rids;
	rids.push_back(p_box);
	rids.push_back(p_space);
	const auto any = [&] { return pick(20) ? rids[pick(rids.size())] : RID(); };

	for (int i = 0; i < p_count; i++) {
		const RID a = any();
		const RID b = any();
		switch (pick(40)) {
			case 0: rids.push_back(p_server->body_create(PhysicsServer::BodyMode(pick(4)), pick(2))); break;
			case 1: rids.push_back(p_server->area_create()); break;
			case 2: rids.push_back(p_server->shape_create(PhysicsServer::ShapeType(pick(10)))); break;
			case 3: p_server->shape_set_data(a, pick(2) ? Variant(vector()) : Variant(number())); break;
			case 4: p_server->body_set_space(a, pick(4) ? p_space : b); break;
			case 5: p_server->area_set_space(a, pick(4) ? p_space : b); break;
			case 6: p_server->body_add_shape(a, pick(4) ? p_box : b, transform(), pick(5) == 0); break;
			case 7: p_server->area_add_shape(a, pick(4) ? p_box : b, transform(), pick(5) == 0); break;
			case 8: p_server->body_set_state(a, PhysicsServer::BODY_STATE_TRANSFORM, transform()); break;
			case 9: p_server->body_set_state(a, PhysicsServer::BodyState(pick(6)), vector()); break;
			case 10: p_server->area_set_transform(a, transform()); break;
			case 11: p_server->body_set_param(a, PhysicsServer::BodyParameter(pick(8)), number()); break;
			case 12: p_server->area_set_param(a, PhysicsServer::AreaParameter(pick(9)), number()); break;
			case 13: p_server->body_set_mode(a, PhysicsServer::BodyMode(pick(4))); break;
			case 14: p_server->body_remove_shape(a, pick(4) - 1); break;
			case 15: p_server->body_set_shape(a, pick(4) - 1, b); break;
			case 16: p_server->body_set_shape_transform(a, pick(4) - 1, transform()); break;
			case 17: p_server->body_set_shape_disabled(a, pick(4) - 1, pick(2)); break;
			case 18: p_server->body_apply_impulse(a, vector(), vector()); break;
			case 19: p_server->body_add_force(a, vector(), vector()); break;
			case 20: p_server->body_set_axis_velocity(a, vector()); break;
			case 21: p_server->body_set_collision_mask(a, pick(4)); break;
			case 22: p_server->body_set_max_contacts_reported(a, pick(6) - 1); break;
			case 23: p_server->body_set_force_integration_callback(a, p_listener, "integrate", Variant()); break;
			case 24: p_server->area_set_monitor_callback(a, p_listener, "on_body"); break;
			case 25: p_server->area_set_monitorable(a, pick(2)); break;
			case 26: p_server->body_add_collision_exception(a, b); break;
			case 27: p_server->step(pick(4) ? 1.0 / 60 : number()); break;
			case 28: p_server->flush_queries(); break;
			case 29:
				if (pick(3) == 0 && a != p_space && a != p_box) {
					p_server->free(a);
				}
				break;
			case 30: {
				PhysicsServer::MotionResult result;
				p_server->body_test_motion(a, transform(), vector(), pick(2), &result);
				break;
			}
			case 31: {
				Vector3 recover;
				PhysicsServer::SeparationResult results[2];
				p_server->body_test_ray_separation(a, transform(), pick(2), recover, results, pick(3), number());
				break;
			}
			case 32: {
				PhysicsDirectSpaceState::RayResult result;
				p_server->space_get_direct_state(p_space)->intersect_ray(vector(), vector(), result, {}, ~0u, true, true);
				break;
			}
			case 33: {
				real_t safe, unsafe;
				Vector3 points[8];
				int count;
				PhysicsDirectSpaceState *state = p_server->space_get_direct_state(p_space);
				state->cast_motion(a, transform(), vector(), number(), safe, unsafe, {}, ~0u, true, true);
				state->collide_shape(a, transform(), number(), points, 4, count, {}, ~0u, true, true);
				break;
			}
			case 34: {
				const RID joints[] = {
					p_server->joint_create_pin(a, vector(), b, vector()),
					p_server->joint_create_hinge(a, transform(), b, transform()),
					p_server->joint_create_slider(a, transform(), b, transform()),
					p_server->joint_create_cone_twist(a, transform(), b, transform()),
					p_server->joint_create_generic_6dof(a, transform(), b, transform()),
					p_server->joint_create_hinge_simple(a, vector(), vector(), b, vector(), vector()),
				};
				for (const RID &joint : joints) {
					if (joint.is_valid() && pick(3)) {
						p_server->free(joint);
					} else if (joint.is_valid()) {
						rids.push_back(joint);
					}
				}
				break;
			}
			case 35:
				p_server->joint_set_solver_priority(a, pick(5) - 1);
				p_server->joint_disable_collisions_between_bodies(a, pick(2));
				p_server->pin_joint_set_local_a(a, vector());
				p_server->hinge_joint_set_flag(a, PhysicsServer::HingeJointFlag(pick(3)), pick(2));
				p_server->generic_6dof_joint_set_flag(a, Vector3::Axis(pick(4)), PhysicsServer::G6DOFJointAxisFlag(pick(6)), pick(2));
				break;
			case 36:
				p_server->pin_joint_set_param(a, PhysicsServer::PinJointParam(pick(4)), number());
				p_server->hinge_joint_set_param(a, PhysicsServer::HingeJointParam(pick(9)), number());
				p_server->slider_joint_set_param(a, PhysicsServer::SliderJointParam(pick(23)), number());
				p_server->cone_twist_joint_set_param(a, PhysicsServer::ConeTwistJointParam(pick(6)), number());
				p_server->generic_6dof_joint_set_param(a, Vector3::Axis(pick(4)), PhysicsServer::G6DOFJointAxisParam(pick(20)), number());
				break;
			case 37: {
				const real_t heights[] = { number(), number(), number(), number(), number(), number() };
				PoolRealArray map;
				PoolVector<Vector3> points;
				for (const real_t height : heights) {
					map.push_back(height);
					points.push_back(vector());
				}
				Dictionary data;
				data["width"] = 2;
				data["depth"] = 3;
				data["heights"] = map;
				data["radius"] = data["height"] = data["length"] = number();
				p_server->shape_set_data(a, pick(2) ? Variant(data) : Variant(points));
				p_server->shape_set_margin(a, number());
				break;
			}
			case 39:
				// Such calls are dear.
				if (pick(25) == 0) {
					rids.push_back(p_server->space_create());
					p_server->space_set_active(rids[rids.size() - 1], true);
				}
				break;
			case 38:
				rids.push_back(p_server->soft_body_create(pick(2)));
				p_server->soft_body_set_space(a, pick(4) ? p_space : b);
				p_server->soft_body_pin_point(a, pick(4) - 1, pick(2));
				p_server->soft_body_set_transform(a, transform());
				p_server->soft_body_add_collision_exception(a, b);
				break;
		}
	}
}
