/*
 * Answers questions about a 2D space between its steps: what a ray, point or shape meets, how far
 * a shape can move and where it touches. Each query takes the server's lock, gives up if the space
 * is locked, lets the broad phase write candidates into arrays belonging to the space, filters
 * them and tests the rest exactly. As those arrays are shared, a query must finish with its
 * candidates before the next lookup.
 */
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// Keeps the deepest contact the solver reports. An equal depth doesn't replace it, so the first
// found wins a tie. With best_depth at zero or above, a contact without depth is turned away
// before the division below.
void _rest_contact_callback(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata) {
	RestContactData &data = *static_cast<RestContactData *>(p_userdata);
	const Vector2 way = p_point_b - p_point_a;
	const real_t depth = way.length();
	if (depth < data.min_depth || depth <= data.best_depth) {
		return;
	}
	const Vector2 normal = way / depth;
	// A zero one_way_dir switches this rule off. Otherwise the normal must point against it: with
	// (0, 1), a normal of (0, -1) gives -1 and passes, while a sideways (1, 0) gives 0 and is
	// dropped.
	if (data.one_way_dir != Vector2() && (depth > data.one_way_depth || data.one_way_dir.dot(normal) > -0.00001)) {
		return;
	}
	data.best_depth = depth;
	data.best_point = p_point_b;
	data.best_normal = normal;
	data.best_object = data.tested_object;
	data.best_shape = data.tested_shape;
	data.best_local_shape = data.tested_local_shape;
}

// What a query counts of what the broad phase found.
struct Physics2DDirectSpaceStateSW::Filter {
	const Set<RID> &exclude;
	uint32_t collision_layer;
	bool collide_with_bodies;
	bool collide_with_areas;
	bool pick_point = false;
	bool on_canvas = false;
	ObjectID canvas_instance_id = 0;

	bool accepts(const CollisionObject2DSW *p_object) const {
		const bool is_wanted_kind = p_object->get_kind() == CollisionObject2DSW::KIND_AREA ? collide_with_areas : collide_with_bodies;
		// One shared bit is enough: layers 6 and mask 4 give 4, which counts. A mask of 0 matches
		// nothing.
		return p_object->collision_layer & collision_layer && is_wanted_kind && !exclude.has(p_object->get_self()) &&
				(!pick_point || p_object->is_pickable()) && (!on_canvas || p_object->get_canvas_instance_id() == canvas_instance_id);
	}

	// Calls with each object, its shape's index, the shape and where that is.
	template <typename F>
	void for_each(const Space2DSW *p_space, int p_amount, F p_function) const {
		// Reads what the latest lookup left in the space, so p_function must not start another
		// one, which would overwrite entries still to come.
		for (int i = 0; i < p_amount; ++i) {
			const CollisionObject2DSW *object = p_space->query_results[i];
			if (accepts(object)) {
				const int index = p_space->query_subindices[i];
				p_function(object, index, object->get_shape(index), object->get_transform() * object->get_shape_transform(index));
			}
		}
	}
};

// Pending shape changes are flushed first, or the broad phase would answer from outdated
// rectangles. Entries of the two result arrays belong together by index.
static int _cull_rect(Space2DSW *p_space, const Rect2 &p_rect) {
	Physics2DServerSW::current->flush_pending_shape_updates();
	return p_space->get_broadphase()->query_rect(p_rect, p_space->query_results, Space2DSW::QUERY_RESULT_MAX, p_space->query_subindices);
}

// All the way of a moving shape.
static int _cull_motion(
		Space2DSW *p_space, const Shape2DSW *p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin) {
	const Rect2 rect = p_xform.xform(p_shape->get_aabb());
	// A rectangle from x 0 to 10, moved by 30 with a margin of 1, gives -1 to 41. Slanted motion
	// takes in corners the shape doesn't cross, so callers still test exactly.
	return _cull_rect(p_space, rect.merge(Rect2(rect.position + p_motion, rect.size)).grow(p_margin));
}

template <typename R>
static void _describe(R &r_result, const CollisionObject2DSW *p_object, int p_shape) {
	r_result.rid = p_object->get_self();
	r_result.collider_id = p_object->get_instance_id();
	r_result.shape = p_shape;
	r_result.metadata = p_object->get_shape_metadata(p_shape);
	if constexpr (requires { r_result.collider; }) {
		r_result.collider = r_result.collider_id ? ObjectDB::get_instance(r_result.collider_id) : nullptr;
	}
}

bool Physics2DDirectSpaceStateSW::intersect_ray(const Vector2 &p_from, const Vector2 &p_to, RayResult &r_result, const Set<RID> &p_exclude,
		uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, false);
	Physics2DServerSW::current->flush_pending_shape_updates();
	const Vector2 direction = (p_to - p_from).normalized();
	// Measured along direction from the world's origin, not from p_from: a ray from (100, 0) to
	// (500, 0) that hits at x = 300 stores 300.
	real_t nearest = 1e10;
	bool is_found = false;

	const Filter filter{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas };
	const auto test = [&](const CollisionObject2DSW *p_object, int p_index, const Shape2DSW *p_shape, const Transform2D &p_xform) {
		// Nothing of it lies before the nearest hit so far.
		const Rect2 rect = p_object->get_shape_aabb(p_index);
		// The sum is the smallest projection of the rectangle's corners. With direction (-1, 0)
		// and a rectangle from x 10 to 30 it is -10 - 20 = -30: the right edge, which the ray
		// reaches first.
		if (direction.dot(rect.position) + MIN(direction.x * rect.size.x, real_t(0)) + MIN(direction.y * rect.size.y, real_t(0)) >
				nearest) {
			return;
		}
		const Transform2D inverse = p_object->get_shape_inv_transform(p_index) * p_object->get_inv_transform();
		Vector2 point, normal;
		if (!p_shape->intersect_segment(inverse.xform(p_from), inverse.xform(p_to), point, normal)) {
			return;
		}
		point = p_xform.xform(point);
		const real_t distance = direction.dot(point);
		if (distance < nearest) {
			nearest = distance;
			is_found = true;
			r_result.position = point;
			// Multiplying by the transposed inverse keeps the normal perpendicular to the surface
			// even under uneven scaling, but changes its length, hence normalized.
			r_result.normal = inverse.basis_xform_inv(normal).normalized();
			_describe(r_result, p_object, p_index);
		}
	};

	// Piece by piece, each longer than the one before: most rays end early, and what lies behind need not be looked up.
	const real_t length = p_from.distance_to(p_to);
	Vector2 begin = p_from;
	// The reach counts from p_from: a ray of 3000 is looked up from 0 to 256, 256 to 1024 and 1024
	// to 3000. Zero length gets a single pass.
	for (real_t reach = 256;; reach *= 4) {
		const Vector2 end = reach < length ? p_from + direction * reach : p_to;
		const int amount = space->get_broadphase()->query_segment(
				begin, end, space->query_results, Space2DSW::QUERY_RESULT_MAX, space->query_subindices);
		filter.for_each(space, amount, test);
		// Candidates are tested against the whole ray, so a hit may lie beyond this piece, where a
		// shape not yet looked up could be nearer. Only a hit within the pieces covered ends the
		// search early.
		if (!(reach < length) || (is_found && nearest <= direction.dot(end))) {
			return is_found;
		}
		begin = end;
	}
}

int Physics2DDirectSpaceStateSW::_point_query(const Vector2 &p_point, ShapeResult *r_results, int p_result_max, const Filter &p_filter) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, 0);
	if (p_result_max <= 0) {
		return 0;
	}
	int count = 0;
	const int amount = _cull_rect(space, Rect2(p_point, Size2()).grow(0.00001));
	p_filter.for_each(
			space, amount, [&](const CollisionObject2DSW *p_object, int p_index, const Shape2DSW *p_shape, const Transform2D &p_xform) {
				// Checking count first keeps the write inside r_results; once that is full,
				// further candidates are passed over. affine_inverse also undoes scaling on the
				// way into the shape's space.
				if (count < p_result_max && p_shape->contains_point(p_xform.affine_inverse().xform(p_point))) {
					_describe(r_results[count++], p_object, p_index);
				}
			});
	return count;
}

int Physics2DDirectSpaceStateSW::intersect_point(const Vector2 &p_point, ShapeResult *r_results, int p_result_max,
		const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_pick_point) {
	return _point_query(
			p_point, r_results, p_result_max, { p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas, p_pick_point });
}

int Physics2DDirectSpaceStateSW::intersect_point_on_canvas(const Vector2 &p_point, ObjectID p_canvas_instance_id, ShapeResult *r_results,
		int p_result_max, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas,
		bool p_pick_point) {
	// The separate flag makes 0 a usable canvas ID, selecting the objects whose own ID is 0.
	return _point_query(p_point, r_results, p_result_max,
			{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas, p_pick_point, true, p_canvas_instance_id });
}

int Physics2DDirectSpaceStateSW::intersect_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
		ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, 0);
	if (p_result_max <= 0) {
		return 0;
	}
	const Shape2DSW *shape = Physics2DServerSW::current->get_shape(p_shape);
	FAIL_IF_V(!shape, 0);

	int count = 0;
	const Filter filter{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas };
	const int amount = _cull_rect(space, p_xform.xform(shape->get_aabb()).grow(p_margin));
	filter.for_each(space, amount,
			[&](const CollisionObject2DSW *p_object, int p_index, const Shape2DSW *p_other, const Transform2D &p_other_xform) {
				if (count < p_result_max &&
						CollisionSolver2DSW::solve(
								shape, p_xform, p_motion, p_other, p_other_xform, Vector2(), nullptr, nullptr, nullptr, p_margin)) {
					_describe(r_results[count++], p_object, p_index);
				}
			});
	return count;
}

// Sorts the candidates by a cheap lower bound on when they can be touched, then halves the motion
// to narrow down the first touch. If nothing is hit, both fractions are 1 and the result is still
// true. False means a locked space or an unknown shape, with both outputs left as they were.
bool Physics2DDirectSpaceStateSW::cast_motion(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
		real_t &r_closest_safe, real_t &r_closest_unsafe, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, false);
	const Shape2DSW *shape = Physics2DServerSW::current->get_shape(p_shape);
	FAIL_IF_V(!shape, false);

	// What stands in the way of the shape's rectangle, which most of what lies in the rectangle around the way does not. The nearest comes
	// first: what lies beyond the first hit then needs no test.
	struct Obstacle {
		// Up to this fraction nothing of it can be touched.
		real_t free_until;
		int found;
		bool operator<(const Obstacle &p_other) const {
			// The index breaks ties, as std::sort promises no order among equals.
			return free_until != p_other.free_until ? free_until < p_other.free_until : found < p_other.found;
		}
	};
	Obstacle obstacles[Space2DSW::QUERY_RESULT_MAX];
	int obstacle_count = 0;
	const Rect2 start = p_xform.xform(shape->get_aabb());
	const Vector2 center = start.position + start.size * real_t(0.5), direction = p_motion.normalized();
	// A ray reaches straight ahead, not along its way.
	const bool is_ray = shape->get_type() == Physics2DServer::SHAPE_RAY;
	const Filter filter{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas };
	const int amount = _cull_motion(space, shape, p_xform, p_motion, p_margin);
	for (int i = 0; i < amount; ++i) {
		const CollisionObject2DSW *object = space->query_results[i];
		if (!filter.accepts(object)) {
			continue;
		}
		// The extra 0.01 makes the bound err on the early side: too early costs a test, too late
		// would skip a touch.
		const Rect2 rect = object->get_shape_aabb(space->query_subindices[i]).grow(p_margin + real_t(0.01));
		Vector2 entry = center;
		// Growing the obstacle by half the shape's size lets the center stand for the whole shape.
		// With a shape 10 wide, an obstacle from x 100 to 120 becomes 95 to 125, and the center is
		// at 95 just when the front edge meets 100.
		if (is_ray ||
				Rect2(rect.position - start.size * real_t(0.5), rect.size + start.size)
						.intersects_segment(center, center + p_motion, &entry)) {
			// Entering after 25 of a motion of 100 gives 2500 / 10000 = 0.25. A start inside
			// yields 0, which also avoids dividing by zero when there is no motion.
			obstacles[obstacle_count++] = { entry == center ? 0 : p_motion.dot(entry - center) / p_motion.length_squared(), i };
		}
	}
	std::sort(obstacles, obstacles + obstacle_count);

	real_t best_safe = 1, best_unsafe = 1;
	for (int i = 0; i < obstacle_count && obstacles[i].free_until <= best_unsafe; ++i) {
		const CollisionObject2DSW *object = space->query_results[obstacles[i].found];
		const int index = space->query_subindices[obstacles[i].found];
		const Transform2D xform = object->get_transform() * object->get_shape_transform(index);
		const auto touches = [&](real_t p_fraction) {
			Vector2 axis = direction;
			return CollisionSolver2DSW::solve(
					shape, p_xform, p_motion * p_fraction, object->get_shape(index), xform, Vector2(), nullptr, nullptr, &axis, p_margin);
		};
		// What it touches at the start doesn't hold it.
		if ((obstacles[i].free_until == 0 && touches(0)) || !touches(best_unsafe)) {
			continue;
		}
		// Eight halvings leave a gap of 1/256: with the first touch at 0.3 they end at low
		// 0.296875 and high 0.30078125. This relies on touches staying true from the first touch
		// on.
		real_t low = 0, high = 1;
		for (int j = 0; j < 8; ++j) {
			const real_t fraction = (low + high) * real_t(0.5);
			// Saves calls to solve: below free_until nothing can touch, and from best_unsafe on a
			// touch is already established.
			const bool is_free = fraction < obstacles[i].free_until || (fraction < best_unsafe && !touches(fraction));
			(is_free ? low : high) = fraction;
		}
		if (low < best_safe) {
			best_safe = low;
			best_unsafe = high;
		}
	}
	r_closest_safe = best_safe;
	r_closest_unsafe = best_unsafe;
	return true;
}

bool Physics2DDirectSpaceStateSW::collide_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
		Vector2 *r_results, int p_result_max, int &r_result_count, const Set<RID> &p_exclude, uint32_t p_collision_layer,
		bool p_collide_with_bodies, bool p_collide_with_areas) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, false);
	if (p_result_max <= 0) {
		return false;
	}
	const Shape2DSW *shape = Physics2DServerSW::current->get_shape(p_shape);
	FAIL_IF_V(!shape, 0);

	// One buffer serves all candidates, so p_result_max applies to the whole query, not to each
	// shape.
	ShapeContactBuffer buffer;
	buffer.capacity = p_result_max;
	buffer.pairs = r_results;
	const Filter filter{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas };
	const int amount = _cull_motion(space, shape, p_xform, p_motion, p_margin);
	filter.for_each(space, amount, [&](const CollisionObject2DSW *, int, const Shape2DSW *p_other, const Transform2D &p_other_xform) {
		CollisionSolver2DSW::solve(shape, p_xform, p_motion, p_other, p_other_xform, Vector2(), Physics2DServerSW::shape_contact_callback,
				&buffer, nullptr, p_margin);
	});
	r_result_count = buffer.count;
	return buffer.count > 0;
}

bool Physics2DDirectSpaceStateSW::rest_info(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin,
		ShapeRestInfo *r_info, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
		bool p_collide_with_areas) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_IF_V(space->locked, false);
	const Shape2DSW *shape = Physics2DServerSW::current->get_shape(p_shape);
	FAIL_IF_V(!shape, 0);

	RestContactData rest;
	rest.min_depth = space->test_motion_min_contact_depth;
	const Filter filter{ p_exclude, p_collision_layer, p_collide_with_bodies, p_collide_with_areas };
	const int amount = _cull_motion(space, shape, p_xform, p_motion, p_margin);
	filter.for_each(space, amount,
			[&](const CollisionObject2DSW *p_object, int p_index, const Shape2DSW *p_other, const Transform2D &p_other_xform) {
				// Must be set before solve, whose callback copies them along with a contact that
				// becomes the best.
				rest.tested_object = p_object;
				rest.tested_shape = p_index;
				CollisionSolver2DSW::solve(
						shape, p_xform, p_motion, p_other, p_other_xform, Vector2(), _rest_contact_callback, &rest, nullptr, p_margin);
			});
	if (rest.best_depth == 0 || !rest.best_object) {
		return false;
	}
	_describe(*r_info, rest.best_object, rest.best_shape);
	r_info->point = rest.best_point;
	r_info->normal = rest.best_normal;
	r_info->linear_velocity = Vector2();
	if (rest.best_object->get_kind() == CollisionObject2DSW::KIND_BODY) {
		const Body2DSW *body = static_cast<const Body2DSW *>(rest.best_object);
		// A turning body moves differently at each point, so the offset from its origin is passed.
		// An area keeps the zero set above.
		r_info->linear_velocity = body->get_velocity_at(rest.best_point - body->get_transform().get_origin());
	}
	return true;
}
