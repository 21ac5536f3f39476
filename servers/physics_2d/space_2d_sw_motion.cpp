#include "servers/physics_2d/collision/collision_solver_2d_sw.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/space_2d_sw.h"
#include "servers/physics_common/step_aside.h"

// No answer needs more passes to come out of what the body overlaps, or more contacts at a time.
static constexpr int MAX_PASSES = 4;
static constexpr int MAX_CONTACTS = 32;
static constexpr int MAX_EXCLUDED_PAIRS = 32;

namespace {

// Where the tests of a body count from. Far out in a wide level the world's coordinates are too coarse to tell what touches from what
// has a gap. In steps, so that nothing is rounded when it is taken off.
Vector2 _get_origin_near(const Transform2D &p_at) {
	constexpr real_t STEP = 4096;
	return (p_at[2] / STEP).round() * STEP;
}

// A shape that lets the moving one through, because it blocks the other way only.
struct ExcludedShapePair {
	const Shape2DSW *local_shape;
	const CollisionObject2DSW *against_object;
	int against_shape_index;
};

// One shape that may stop the moving body, seen from the origin of the test.
struct Obstacle {
	const Body2DSW *body;
	int shape_index;
	const Shape2DSW *shape;
	Transform2D body_xform;
	Transform2D xform;

	Obstacle(const Space2DSW *p_space, int p_candidate, const Vector2 &p_origin) :
			body(static_cast<const Body2DSW *>(p_space->query_results[p_candidate])), shape_index(p_space->query_subindices[p_candidate]),
			shape(body->get_shape(shape_index)), body_xform(body->get_transform()) {
		body_xform[2] -= p_origin;
		xform = body_xform * body->get_shape_transform(shape_index);
	}

	bool is_one_way() const { return body->is_shape_set_as_one_way_collision(shape_index); }
	Vector2 get_one_way_dir() const { return xform[1].normalized(); }
	// A platform that moves against its direction reaches deeper in one step.
	real_t get_one_way_depth(real_t p_margin) const {
		// The usual margin is one pixel. Who stands on it and is put one pixel lower falls through, which must not hang on rounding.
		constexpr real_t MARGIN_SHARE = 0.98;
		real_t depth = MAX(body->get_shape_one_way_collision_margin(shape_index) * MARGIN_SHARE, p_margin);
		if (body->get_mode() == Physics2DServer::BODY_MODE_KINEMATIC || body->get_mode() == Physics2DServer::BODY_MODE_RIGID) {
			const Vector2 motion = body->linear_velocity * Physics2DServerSW::current->get_last_step();
			depth += motion.length() * MAX(motion.normalized().dot(-get_one_way_dir()), real_t(0));
		}
		return depth;
	}
	Vector2 get_velocity_at(const Vector2 &p_point) const { return body->get_velocity_at(p_point - body_xform[2]); }
};

template <typename F>
void _for_each_obstacle(Space2DSW *p_space, int p_amount, const Vector2 &p_origin, bool p_infinite_inertia, F p_function) {
	for (int i = 0; i < p_amount; ++i) {
		if (!p_infinite_inertia || !static_cast<const Body2DSW *>(p_space->query_results[i])->is_dynamic()) {
			p_function(Obstacle(p_space, i, p_origin));
		}
	}
}

// The enabled shapes of the body that are, or are not, rays.
template <typename IsWanted, typename F>
void _for_each_shape(const Body2DSW *p_body, IsWanted p_is_wanted, F p_function) {
	for (int i = 0; i < p_body->get_shape_count(); ++i) {
		if (!p_body->is_shape_set_as_disabled(i) && p_is_wanted(p_body->get_shape(i))) {
			p_function(i, p_body->get_shape(i));
		}
	}
}

// The rectangle around the wanted shapes if the body were at the transform. False when there are none.
template <typename IsWanted>
bool _get_rect_at(const Body2DSW *p_body, const Transform2D &p_at, real_t p_margin, IsWanted p_is_wanted, Rect2 &r_rect) {
	bool is_found = false;
	_for_each_shape(p_body, p_is_wanted, [&](int p_index, const Shape2DSW *) {
		const Rect2 aabb = p_body->get_shape_aabb(p_index);
		r_rect = is_found ? r_rect.merge(aabb) : aabb;
		is_found = true;
	});
	r_rect = p_at.xform(p_body->get_inv_transform().xform(r_rect)).grow(p_margin);
	return is_found;
}

// How far a body gets, step by step. Finds its candidates in the arrays of the space.
class BodyMotionTest {
	Space2DSW *const space;
	Body2DSW *const body;
	const Transform2D from;
	const Vector2 origin;
	const Vector2 motion;
	const bool infinite_inertia;
	const real_t margin;
	const bool exclude_raycast_shapes;

	// Where the body is, before the motion, once it is out of what it overlapped: seen from the origin of the test.
	Transform2D body_transform;
	// Around it there, in the world.
	Rect2 body_rect;
	bool is_pushed_out = false;
	// Fractions of the motion: the last one where nothing is in the way, and the first one where something is.
	real_t safe = 1, unsafe = 1;
	// The shape that ends the motion; -1 for none.
	int best_shape = -1;
	RestContactData rest;

	ExcludedShapePair excluded_pairs[MAX_EXCLUDED_PAIRS];
	int excluded_pair_count = 0;

	bool _is_excluded(const Shape2DSW *p_shape, const Obstacle &p_obstacle) const {
		for (int i = 0; i < excluded_pair_count; ++i) {
			const ExcludedShapePair &pair = excluded_pairs[i];
			if (pair.local_shape == p_shape && pair.against_object == p_obstacle.body &&
					pair.against_shape_index == p_obstacle.shape_index) {
				return true;
			}
		}
		return false;
	}

	auto _get_filter() const {
		return [this](const Shape2DSW *p_shape) { return !exclude_raycast_shapes || p_shape->get_type() != Physics2DServer::SHAPE_RAY; };
	}

	// Where one of the shapes counts as standing, for the obstacle.
	Transform2D _get_place(int p_index, Transform2D p_xform, const Obstacle &p_obstacle) const {
		const Body2DSW *other = p_obstacle.body;
		if (other->get_mode() == Physics2DServer::BODY_MODE_KINEMATIC) {
			p_xform[2] += get_step_aside(p_xform[2] - p_obstacle.xform[2], body->get_shape_aabb(p_index).size,
					other->get_shape_aabb(p_obstacle.shape_index).size, margin, body->get_self() < other->get_self());
		}
		return p_xform;
	}

	// The pairs of points where the body, as it stands, touches obstacles. False when there are none.
	bool _collect_contacts(ShapeContactBuffer &r_buffer) {
		bool is_collided = false;
		excluded_pair_count = 0;
		const int amount = space->cull_body_candidates(body, body_rect);
		_for_each_shape(body, _get_filter(), [&](int p_index, const Shape2DSW *p_shape) {
			const Transform2D shape_xform = body_transform * body->get_shape_transform(p_index);
			_for_each_obstacle(space, amount, origin, infinite_inertia, [&](const Obstacle &p_obstacle) {
				r_buffer.one_way_dir = p_obstacle.is_one_way() ? p_obstacle.get_one_way_dir() : Vector2();
				r_buffer.one_way_depth = p_obstacle.is_one_way() ? p_obstacle.get_one_way_depth(margin) : 0;
				r_buffer.rejected_by_direction = 0;
				const int accepted_before = r_buffer.accepted;
				if (CollisionSolver2DSW::solve(p_shape, _get_place(p_index, shape_xform, p_obstacle), Vector2(), p_obstacle.shape,
							p_obstacle.xform, Vector2(), Physics2DServerSW::shape_contact_callback, &r_buffer, nullptr, margin) &&
						r_buffer.accepted > accepted_before) {
					is_collided = true;
				} else if (r_buffer.rejected_by_direction > 0 && excluded_pair_count < MAX_EXCLUDED_PAIRS) {
					excluded_pairs[excluded_pair_count++] = { p_shape, p_obstacle.body, p_obstacle.shape_index };
				}
			});
		});
		return is_collided;
	}

	// The solver gives rays no margin, but a motion lengthens them. Only for who goes along the ray, as in the search for a floor: a slope
	// must not hold who walks up.
	Vector2 _get_ray_reach(const Shape2DSW *p_shape, const Transform2D &p_xform) const {
		const Vector2 way = p_xform[1].normalized();
		const bool is_along_ray = p_shape->get_type() == Physics2DServer::SHAPE_RAY && motion.normalized().dot(way) > real_t(0.9);
		return is_along_ray ? way * margin : Vector2();
	}

	enum Encounter {
		PASSES,
		HITS,
		TOUCHES_AT_START,
	};

	// How one shape fares against one obstacle. With `HITS`, the fractions tell between which two it begins to touch.
	Encounter _meet(const Shape2DSW *p_shape, const Transform2D &p_xform, const Obstacle &p_obstacle, real_t &r_low, real_t &r_high) const {
		const auto touches = [&](real_t p_fraction, Vector2 *r_axis = nullptr, ShapeContactBuffer *r_buffer = nullptr) {
			return CollisionSolver2DSW::solve(p_shape, p_xform, motion * p_fraction, p_obstacle.shape, p_obstacle.xform, Vector2(),
					r_buffer ? Physics2DServerSW::shape_contact_callback : nullptr, r_buffer, r_axis);
		};
		if (!touches(1)) {
			return PASSES;
		}
		const Vector2 direction = motion.normalized();
		if (touches(0)) {
			return !p_obstacle.is_one_way() || direction.dot(p_obstacle.get_one_way_dir()) >= 0 ? TOUCHES_AT_START : PASSES;
		}
		r_low = 0;
		r_high = 1;
		for (int i = 0; i < 8; ++i) {
			const real_t fraction = (r_low + r_high) * real_t(0.5);
			Vector2 axis = direction;
			(touches(fraction, &axis) ? r_high : r_low) = fraction;
		}
		if (!p_obstacle.is_one_way()) {
			return HITS;
		}
		Vector2 pair[2];
		ShapeContactBuffer buffer;
		buffer.capacity = 1;
		buffer.pairs = pair;
		buffer.one_way_dir = p_obstacle.get_one_way_dir();
		buffer.one_way_depth = 1e21;
		Vector2 axis = direction;
		return touches(r_high + space->body_max_allowed_penetration, &axis, &buffer) && buffer.count > 0 ? HITS : PASSES;
	}

public:
	BodyMotionTest(Space2DSW *p_space, Body2DSW *p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
			real_t p_margin, bool p_exclude_raycast_shapes) :
			space(p_space),
			body(p_body), from(p_from), origin(_get_origin_near(p_from)), motion(p_motion), infinite_inertia(p_infinite_inertia),
			margin(p_margin), exclude_raycast_shapes(p_exclude_raycast_shapes), body_transform(p_from) {
		body_transform[2] -= origin;
	}

	// False when the body has no shapes to test. Comes first.
	bool find_body_rect() { return _get_rect_at(body, from, margin, _get_filter(), body_rect); }

	void push_out() {
		for (int pass = 0; pass < MAX_PASSES; ++pass) {
			Vector2 pairs[MAX_CONTACTS * 2];
			ShapeContactBuffer buffer;
			buffer.capacity = MAX_CONTACTS;
			buffer.pairs = pairs;
			if (!_collect_contacts(buffer)) {
				return;
			}
			Vector2 recover_motion;
			for (int i = 0; i < buffer.count; ++i) {
				const Vector2 a = pairs[2 * i], b = pairs[2 * i + 1];
				const Vector2 normal = (a - b).normalized();
				const real_t depth = normal.dot(a + recover_motion) - normal.dot(b);
				if (depth > 0) {
					recover_motion -= normal * depth * real_t(0.4);
				}
			}
			if (recover_motion == Vector2()) {
				return;
			}
			is_pushed_out = true;
			body_transform[2] += recover_motion;
			body_rect.position += recover_motion;
		}
	}

	// Along the motion as far as nothing is in the way.
	void advance() {
		bool is_stuck = false;
		const int amount = space->cull_body_candidates(body, body_rect.merge(Rect2(body_rect.position + motion, body_rect.size)));
		_for_each_shape(body, _get_filter(), [&](int p_index, const Shape2DSW *p_shape) {
			const Transform2D shape_xform = body_transform * body->get_shape_transform(p_index);
			_for_each_obstacle(space, amount, origin, infinite_inertia, [&](const Obstacle &p_obstacle) {
				if (is_stuck || _is_excluded(p_shape, p_obstacle)) {
					return;
				}
				real_t low = 0, high = 0;
				const Encounter encounter = _meet(p_shape, shape_xform, p_obstacle, low, high);
				is_stuck = encounter == TOUCHES_AT_START;
				if (is_stuck || (encounter == HITS && low < safe)) {
					safe = low;
					unsafe = high;
					best_shape = p_index;
				}
			});
		});
	}

	void find_rest_contact() {
		if (!is_pushed_out && safe >= 1) {
			return;
		}
		const Vector2 travel = motion * unsafe;
		const Transform2D rest_transform(body_transform[0], body_transform[1], body_transform[2] + travel);
		// What the margin holds off is no deeper than that.
		rest.min_depth = std::min({ space->test_motion_min_contact_depth, motion.length(), margin / 2 });
		const int amount = space->cull_body_candidates(body, Rect2(body_rect.position + travel, body_rect.size));
		_for_each_shape(body, _get_filter(), [&](int p_index, const Shape2DSW *p_shape) {
			if (best_shape != -1 && best_shape != p_index) {
				return;
			}
			const Transform2D shape_xform = rest_transform * body->get_shape_transform(p_index);
			const Vector2 reach = _get_ray_reach(p_shape, shape_xform);
			_for_each_obstacle(space, amount, origin, infinite_inertia, [&](const Obstacle &p_obstacle) {
				if (_is_excluded(p_shape, p_obstacle)) {
					return;
				}
				rest.one_way_dir = p_obstacle.is_one_way() ? p_obstacle.get_one_way_dir() : Vector2();
				rest.one_way_depth = p_obstacle.is_one_way() ? p_obstacle.get_one_way_depth(margin) : 0;
				rest.tested_object = p_obstacle.body;
				rest.tested_shape = p_obstacle.shape_index;
				rest.tested_local_shape = p_index;
				CollisionSolver2DSW::solve(p_shape, _get_place(p_index, shape_xform, p_obstacle), reach, p_obstacle.shape, p_obstacle.xform,
						Vector2(), _rest_contact_callback, &rest, nullptr, margin);
			});
		});
	}

	bool is_collided() const { return rest.best_depth != 0; }

	void write_result(Physics2DServer::MotionResult &r_result) const {
		const Vector2 recovery = body_transform[2] - (from[2] - origin);
		if (!is_collided()) {
			r_result.collider_id = 0;
			r_result.collider_shape = 0;
			r_result.motion = motion + recovery;
			r_result.remainder = Vector2();
			return;
		}
		const Body2DSW *collider = static_cast<const Body2DSW *>(rest.best_object);
		r_result.motion = motion * safe + recovery;
		r_result.remainder = motion - motion * safe;
		r_result.collision_point = rest.best_point + origin;
		r_result.collision_normal = rest.best_normal;
		r_result.collision_local_shape = rest.best_local_shape;
		r_result.collider = collider->get_self();
		r_result.collider_id = collider->get_instance_id();
		r_result.collider_shape = rest.best_shape;
		r_result.collider_metadata = collider->get_shape_metadata(rest.best_shape);
		r_result.collider_velocity = collider->get_velocity_at(rest.best_point - (collider->get_transform()[2] - origin));
	}
};

} // namespace

bool Space2DSW::test_body_motion(Body2DSW *p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
		real_t p_margin, Physics2DServer::MotionResult *r_result, bool p_exclude_raycast_shapes) {
	BodyMotionTest test(this, p_body, p_from, p_motion, p_infinite_inertia, p_margin, p_exclude_raycast_shapes);
	if (!test.find_body_rect()) {
		if (r_result) {
			*r_result = Physics2DServer::MotionResult();
			r_result->motion = p_motion;
		}
		return false;
	}
	test.push_out();
	test.advance();
	test.find_rest_contact();
	if (r_result) {
		test.write_result(*r_result);
	}
	return test.is_collided();
}

int Space2DSW::test_body_ray_separation(Body2DSW *p_body, const Transform2D &p_transform, bool p_infinite_inertia,
		Vector2 &r_recover_motion, Physics2DServer::SeparationResult *r_results, int p_result_max, real_t p_margin) {
	const auto is_ray = [](const Shape2DSW *p_shape) { return p_shape->get_type() == Physics2DServer::SHAPE_RAY; };
	Rect2 body_rect;
	if (!_get_rect_at(p_body, p_transform, p_margin, is_ray, body_rect)) {
		return 0;
	}
	for (int i = 0; i < p_result_max; ++i) {
		r_results[i].collision_depth = 0;
	}
	int result_count = 0;
	// The ray's result, or a new one; null when there is no room.
	const auto get_result = [&](int p_ray) -> Physics2DServer::SeparationResult * {
		for (int i = result_count; i-- > 0;) {
			if (r_results[i].collision_local_shape == p_ray) {
				return &r_results[i];
			}
		}
		if (result_count >= p_result_max) {
			return nullptr;
		}
		r_results[result_count].collision_local_shape = p_ray;
		return &r_results[result_count++];
	};

	const Vector2 origin = _get_origin_near(p_transform);
	Transform2D body_transform = p_transform;
	body_transform[2] -= origin;
	const Vector2 start = body_transform[2];
	for (int pass = 0; pass < MAX_PASSES; ++pass) {
		Vector2 recover_motion;
		const int amount = cull_body_candidates(p_body, body_rect);
		_for_each_shape(p_body, is_ray, [&](int p_index, const Shape2DSW *p_shape) {
			const Transform2D shape_xform = body_transform * p_body->get_shape_transform(p_index);
			_for_each_obstacle(this, amount, origin, p_infinite_inertia, [&](const Obstacle &p_obstacle) {
				Vector2 pairs[MAX_CONTACTS * 2];
				ShapeContactBuffer buffer;
				buffer.capacity = MAX_CONTACTS;
				buffer.pairs = pairs;
				if (!CollisionSolver2DSW::solve(p_shape, shape_xform, Vector2(), p_obstacle.shape, p_obstacle.xform, Vector2(),
							Physics2DServerSW::shape_contact_callback, &buffer, nullptr, p_margin)) {
					return;
				}
				Physics2DServer::SeparationResult *result = get_result(p_index);
				if (!result) {
					return;
				}
				for (int i = 0; i < buffer.count; ++i) {
					const Vector2 a = pairs[2 * i], b = pairs[2 * i + 1];
					add_missing_way(recover_motion, b - a);
					const real_t depth = a.distance_to(b);
					if (depth > result->collision_depth) {
						result->collision_depth = depth;
						result->collision_point = b + origin;
						result->collision_normal = (b - a).normalized();
						result->collider_shape = p_obstacle.shape_index;
						result->collider = p_obstacle.body->get_self();
						result->collider_id = p_obstacle.body->get_instance_id();
						result->collider_metadata = p_obstacle.body->get_shape_metadata(p_obstacle.shape_index);
						result->collider_velocity = p_obstacle.get_velocity_at(b);
					}
				}
			});
		});
		if (recover_motion == Vector2()) {
			break;
		}
		body_transform[2] += recover_motion;
		body_rect.position += recover_motion;
	}

	for (int i = 0; i < result_count;) {
		if (r_results[i].collision_depth == 0) {
			SWAP(r_results[i], r_results[--result_count]);
		} else {
			++i;
		}
	}
	r_recover_motion = body_transform[2] - start;
	return result_count;
}
