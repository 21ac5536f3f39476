/*
 * Answers the geometric questions about shapes: the points furthest along a direction, the first
 * hit of a segment and the moment of inertia. Each set_data fills the fields and, when it accepts
 * its input, ends in configure, which stores the bounding box and tells the owners. Positions are
 * in the shape's own space, and directions for get_supports must have length one. Shapes made of
 * several parts gather their hits in NearestHit, and the concave polygon reaches its segments
 * through a tree of boxes kept in one array.
 */
#include "servers/physics_2d/collision/shape_2d_sw.h"

#include "core/geometry/geometry.h"

// Directions this close to a normal count as the normal itself, so that a face answers with both its ends.
static constexpr double FACE_ALIGNMENT = 0.99998;

void Shape2DSW::configure(const Rect2 &p_aabb) {
	aabb = p_aabb;
	configured = true;
	// The box is stored first, so an owner that reads it in _shape_changed gets the new one.
	for (const auto &[owner, uses] : owners) {
		owner->_shape_changed();
	}
}

// Uses are counted, so an owner that was added twice must be removed twice before it stops hearing
// of changes.
void Shape2DSW::add_owner(ShapeOwner2DSW *p_owner) { ++owners[p_owner]; }

void Shape2DSW::remove_owner(ShapeOwner2DSW *p_owner) {
	auto *E = owners.find(p_owner);
	FAIL_IF(!E);
	if (--E->get() == 0) {
		owners.erase(E);
	}
}

Shape2DSW::~Shape2DSW() { FAIL_IF(owners.size()); }

// What a segment hits first: hits are offered in any order, and the one that lies nearest to the segment's begin stays.
struct NearestHit {
	const Vector2 direction;
	real_t distance = 1e10;
	Vector2 &r_point;
	Vector2 &r_normal;
	bool found = false;

	NearestHit(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) :
			direction((p_end - p_begin).normalized()), r_point(r_point), r_normal(r_normal) {}

	void offer(const Vector2 &p_point, const Vector2 &p_normal) {
		// This is measured from the origin instead of the segment's begin, which shifts all hits
		// alike. From (100, 0) towards greater x, hits at x = 104 and x = 107 give 104 and 107,
		// and the first stays. On a tie the earlier offer stays.
		const real_t d = direction.dot(p_point);
		if (d < distance) {
			distance = d;
			r_point = p_point;
			r_normal = p_normal;
			found = true;
		}
	}
	// For edges, which may have been hit from either side.
	void face_begin() {
		// This must follow the last offer. For a segment along (1, 0), a normal of (1, 0) becomes
		// (-1, 0) and so faces the begin.
		if (found && direction.dot(r_normal) > 0) {
			r_normal = -r_normal;
		}
	}
};

// Where a segment enters the circle around the origin. One that starts inside doesn't.
static bool _intersect_circle(const Vector2 &p_begin, const Vector2 &p_end, real_t p_radius, Vector2 &r_point) {
	const Vector2 line = p_end - p_begin;
	// These are the coefficients of the quadratic equation for the fraction t of the way. From
	// (-5, 0) to (5, 0) with radius 3 they are 100, -100 and 16, so squared is 3600 and t = (100 -
	// 60) / 200 = 0.2, which is the point (-3, 0).
	const real_t a = line.dot(line), b = 2 * p_begin.dot(line), c = p_begin.dot(p_begin) - p_radius * p_radius;
	const real_t squared = b * b - 4 * a * c;
	if (squared < 0) {
		return false;
	}
	// The smaller root is the way in. For a begin inside the circle it is negative and gets
	// refused below.
	const real_t t = (-b - std::sqrt(squared)) / (2 * a);
	// A segment without length gives NaN.
	if (!(t >= 0 && t <= 1.00001)) {
		return false;
	}
	r_point = p_begin + line * t;
	return true;
}

static real_t _get_box_inertia(real_t p_mass, const Vector2 &p_size) { return p_mass * p_size.length_squared() / 12.0; }

// ---- Line

bool LineShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	const Vector2 back = p_begin - p_end;
	const real_t den = normal.dot(back);
	// A segment nearly parallel to the line would divide by almost nothing. With normal (0, -1),
	// distance 0 and a way from (0, -4) to (0, 4), den is 8 and t is 4 / 8 = 0.5.
	if (std::abs(den) <= 1e-5) {
		return false;
	}
	const real_t t = (normal.dot(p_begin) - distance) / den;
	if (t < -1e-5 || t > 1.00001) {
		return false;
	}
	r_point = p_begin + back * -t;
	r_normal = normal;
	return true;
}

void LineShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::ARRAY);
	const Array arr = p_data;
	FAIL_IF(arr.size() != 2);
	// The normal must have length one, since the solver takes normal * distance as a point on the
	// line.
	normal = arr[0];
	distance = arr[1];
	configure(Rect2(-1e7, -1e7, 2e7, 2e7));
}

Variant LineShape2DSW::get_data() const { return Array{ normal, distance }; }

// ---- Ray

void RayShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	r_amount = 1;
	// The ray runs from the origin along y, so the sign of y alone decides; a level direction
	// gives the begin.
	r_supports[0] = p_direction.y > 0 ? Vector2(0, length) : Vector2();
}

void RayShape2DSW::set_data(const Variant &p_data) {
	const Dictionary data = p_data;
	length = data.get("length", 0);
	slips_on_slope = data.get("slips_on_slope", false);
	configure(Rect2(0, 0, 0.001, length));
}

Variant RayShape2DSW::get_data() const {
	Dictionary data;
	data["length"] = length;
	data["slips_on_slope"] = slips_on_slope;
	return data;
}

// ---- Segment

void SegmentShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	// The threshold is the cosine of about 0.36 degrees, and abs lets both sides of the segment
	// count as its face.
	if (std::abs(p_direction.dot(normal)) > FACE_ALIGNMENT) {
		r_amount = 2;
		r_supports[0] = a;
		r_supports[1] = b;
		return;
	}
	r_amount = 1;
	r_supports[0] = p_direction.dot(b - a) > 0 ? b : a;
}

bool SegmentShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	if (!Geometry::segment_intersects_segment_2d(p_begin, p_end, a, b, &r_point)) {
		return false;
	}
	r_normal = normal.dot(p_begin) > normal.dot(a) ? normal : -normal;
	return true;
}

real_t SegmentShape2DSW::get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const {
	return p_mass * (a * p_scale).distance_squared_to(b * p_scale) / 12;
}

void SegmentShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::RECT2);
	// The rectangle only carries the two ends. Rect2(1, 2, 5, 2) means a segment from (1, 2) to
	// (5, 2); its box is 4 wide and, being flat, gets a height of 0.001.
	const Rect2 ends = p_data;
	a = ends.position;
	b = ends.size;
	normal = normal_of(a, b);
	Rect2 rect = Rect2(a, Size2()).expand(b);
	for (int axis = 0; axis < 2; ++axis) {
		if (rect.size[axis] == 0) {
			rect.size[axis] = 0.001;
		}
	}
	configure(rect);
}

Variant SegmentShape2DSW::get_data() const { return Rect2(a, b); }

// ---- Circle

void CircleShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	r_amount = 1;
	r_supports[0] = p_direction * radius;
}

bool CircleShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	if (!_intersect_circle(p_begin, p_end, radius, r_point)) {
		return false;
	}
	r_normal = r_point.normalized();
	return true;
}

real_t CircleShape2DSW::get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const {
	// At scale (1, 1) the squared length is twice the squared radius, so a quarter of it gives the
	// half of a solid disc: mass 2 and radius 3 make 2 * 18 / 4 = 9.
	return p_mass * (p_scale * radius).length_squared() * real_t(0.25);
}

void CircleShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(!p_data.is_num());
	radius = p_data;
	configure(Rect2(-radius, -radius, radius * 2, radius * 2));
}

Variant CircleShape2DSW::get_data() const { return radius; }

// ---- Rectangle

bool RectangleShape2DSW::contains_point(const Vector2 &p_point) const { return Rect2(-half_extents, half_extents * 2).has_point(p_point); }

void RectangleShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	const Vector2 corner(p_direction.x < 0 ? -half_extents.x : half_extents.x, p_direction.y < 0 ? -half_extents.y : half_extents.y);
	// A direction close to an axis meets a whole side. With half_extents (4, 2), (1, 0) gives (4,
	// 2) and (4, -2), while (0.6, -0.8) gives the corner (4, -2) alone.
	if (std::abs(p_direction.x) >= FACE_ALIGNMENT) {
		r_amount = 2;
		r_supports[0] = Vector2(corner.x, half_extents.y);
		r_supports[1] = Vector2(corner.x, -half_extents.y);
	} else if (std::abs(p_direction.y) >= FACE_ALIGNMENT) {
		r_amount = 2;
		r_supports[0] = Vector2(half_extents.x, corner.y);
		r_supports[1] = Vector2(-half_extents.x, corner.y);
	} else {
		r_amount = 1;
		r_supports[0] = corner;
	}
}

bool RectangleShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	// The bounding box that set_data stored is the rectangle itself, so it gives the exact hit.
	return get_aabb().intersects_segment(p_begin, p_end, &r_point, &r_normal);
}

real_t RectangleShape2DSW::get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const {
	return _get_box_inertia(p_mass, half_extents * 2 * p_scale);
}

void RectangleShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::VECTOR2);
	half_extents = p_data;
	configure(Rect2(-half_extents, half_extents * 2));
}

Variant RectangleShape2DSW::get_data() const { return half_extents; }

// ---- Capsule

bool CapsuleShape2DSW::contains_point(const Vector2 &p_point) const {
	// Taking the straight part off y leaves a circle test. With height 10 and radius 3, (2, 6)
	// becomes (2, 1), and 5 < 9 puts it inside.
	return Vector2(p_point.x, MAX(std::abs(p_point.y) - height * real_t(0.5), real_t(0))).length_squared() < radius * radius;
}

void CapsuleShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	const real_t half_height = height * real_t(0.5);
	// Only a direction almost square to the y axis meets the straight side with its two ends;
	// others meet one cap. With height 10 and radius 3, (0, 1) gives (0, 8).
	if (std::abs(p_direction.y) < 1 - FACE_ALIGNMENT) {
		const real_t side = p_direction.x < 0 ? -radius : radius;
		r_amount = 2;
		r_supports[0] = Vector2(side, half_height);
		r_supports[1] = Vector2(side, -half_height);
		return;
	}
	r_amount = 1;
	r_supports[0] = p_direction * radius + Vector2(0, p_direction.y > 0 ? half_height : -half_height);
}

bool CapsuleShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	NearestHit hit(p_begin, p_end, r_point, r_normal);
	Vector2 point, normal;
	for (const Vector2 &offset : { Vector2(0, height * real_t(-0.5)), Vector2(0, height * real_t(0.5)) }) {
		// Moving the segment by the offset puts the cap's centre at the origin, where
		// _intersect_circle expects it. The normal is taken from the moved point, and the hit is
		// moved back.
		if (_intersect_circle(p_begin + offset, p_end + offset, radius, point)) {
			hit.offer(point - offset, point.normalized());
		}
	}
	// The caps and this middle part overlap, but a segment from outside meets the common outline
	// first, and that hit is the one kept.
	if (Rect2(-radius, height * real_t(-0.5), radius * 2, height).intersects_segment(p_begin, p_end, &point, &normal)) {
		hit.offer(point, normal);
	}
	return hit.found;
}

real_t CapsuleShape2DSW::get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const {
	return _get_box_inertia(p_mass, Vector2(radius * 2, radius * 2 + height) * p_scale);
}

void CapsuleShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::ARRAY && p_data.get_type() != Variant::VECTOR2);
	if (p_data.get_type() == Variant::ARRAY) {
		const Array arr = p_data;
		FAIL_IF(arr.size() != 2);
		height = arr[0];
		radius = arr[1];
	} else {
		const Vector2 size = p_data;
		radius = size.x;
		height = size.y;
	}
	// The height is the straight part without the caps: height 10 and radius 3 give a box at (-3,
	// -8) with size (6, 16).
	const Vector2 extents(radius, height * real_t(0.5) + radius);
	configure(Rect2(-extents, extents * 2));
}

Variant CapsuleShape2DSW::get_data() const { return Vector2(height, radius); }

// ---- Convex polygon

// Inside of all edges or, when the polygon runs the other way, outside of all.
bool ConvexPolygonShape2DSW::contains_point(const Vector2 &p_point) const {
	// A mix of both means outside, and a point exactly on an edge counts as in. Without points
	// both stay false, and so does the answer.
	bool out = false, in = false;
	for (const Point &point : points) {
		(point.normal.dot(p_point) - point.normal.dot(point.position) > 0 ? out : in) = true;
	}
	return in != out;
}

void ConvexPolygonShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	const Point *const p = points.ptr();
	const int point_count = points.size();
	int support_idx = -1;
	real_t furthest = -1e10;
	r_amount = 0;
	for (int i = 0; i < point_count; ++i) {
		// The normal of point i belongs to the edge from i to the next point, and the last edge
		// runs back to the first. An edge that faces the direction wins over the furthest point,
		// even when it comes later in the loop.
		if (p[i].normal.dot(p_direction) > FACE_ALIGNMENT) {
			r_amount = 2;
			r_supports[0] = p[i].position;
			r_supports[1] = p[i + 1 < point_count ? i + 1 : 0].position;
			return;
		}
		const real_t d = p_direction.dot(p[i].position);
		if (d > furthest) {
			furthest = d;
			support_idx = i;
		}
	}
	FAIL_IF(support_idx == -1, "Convex polygon shape support not found.");
	r_amount = 1;
	r_supports[0] = p[support_idx].position;
}

bool ConvexPolygonShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	NearestHit hit(p_begin, p_end, r_point, r_normal);
	for (int i = 0; i < points.size(); ++i) {
		const Vector2 &from = points[i].position, &to = points[(i + 1) % points.size()].position;
		Vector2 point;
		if (Geometry::segment_intersects_segment_2d(p_begin, p_end, from, to, &point)) {
			hit.offer(point, points[i].normal);
		}
	}
	hit.face_begin();
	return hit.found;
}

real_t ConvexPolygonShape2DSW::get_moment_of_inertia(real_t p_mass, const Vector2 &p_scale) const {
	const int point_count = points.size();
	FAIL_IF_V(point_count == 0, 0, "Convex polygon shape has no points.");
	Rect2 rect(points[0].position * p_scale, Size2());
	for (const Point &point : points) {
		rect.expand_to(point.position * p_scale);
	}
	return _get_box_inertia(p_mass, rect.size);
}

void ConvexPolygonShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::POOL_VECTOR2_ARRAY && p_data.get_type() != Variant::POOL_REAL_ARRAY);
	// The old points go before the count is checked, so a refused empty array leaves none, and
	// CollisionSolver2DSW::solve then finds no contact.
	points.clear();
	if (p_data.get_type() == Variant::POOL_VECTOR2_ARRAY) {
		const PoolVector2Array arr = p_data;
		FAIL_IF(arr.size() == 0);
		const PoolVector2Array::Read r = arr.read();
		for (int i = 0; i < arr.size(); ++i) {
			points.push_back({ r[i], SegmentShape2DSW::normal_of(r[i], r[(i + 1) % arr.size()]) });
		}
	} else {
		const PoolRealArray arr = p_data;
		// Each point takes four numbers, its position and then its normal, which is kept as given.
		// Leftovers are dropped: 10 numbers make 2 points.
		const int point_count = arr.size() / 4;
		FAIL_IF(point_count == 0);
		const PoolRealArray::Read r = arr.read();
		for (int i = 0; i < point_count * 4; i += 4) {
			points.push_back({ Vector2(r[i], r[i + 1]), Vector2(r[i + 2], r[i + 3]) });
		}
	}
	Rect2 rect(points[0].position, Size2());
	for (const Point &point : points) {
		rect.expand_to(point.position);
	}
	configure(rect);
}

Variant ConvexPolygonShape2DSW::get_data() const {
	PoolVector2Array positions;
	positions.resize(points.size());
	const PoolVector2Array::Write w = positions.write();
	for (int i = 0; i < w.size(); ++i) {
		// The normals stay behind; set_data works them out again from positions like these.
		w[i] = points[i].position;
	}
	return positions;
}

// ---- Concave polygon

// Calls p_visit with each segment whose nodes all pass p_test, in the tree's order.
template <typename Test, typename Visit>
void ConcavePolygonShape2DSW::_walk(Test p_test, Visit p_visit) const {
	if (bvh.empty()) {
		return;
	}
	// One waits on each level, and halving leaves fewer levels than an index has bits.
	int waiting[32];
	int count = 1;
	waiting[0] = 0;
	while (count > 0) {
		const BVH &node = bvh.ptr()[waiting[--count]];
		if (!p_test(node.aabb)) {
			continue;
		}
		// A negative left marks a leaf, whose right is the index of a segment instead of a node.
		if (node.left < 0) {
			const Segment &segment = segments.ptr()[node.right];
			p_visit(points.ptr()[segment.points[0]], points.ptr()[segment.points[1]]);
		} else {
			waiting[count++] = node.right;
			waiting[count++] = node.left;
		}
	}
}

void ConcavePolygonShape2DSW::cull(const Rect2 &p_local_aabb, Callback p_callback, void *p_userdata) const {
	_walk([&](const Rect2 &p_aabb) { return p_aabb.intersects(p_local_aabb); },
			[&](const Vector2 &p_a, const Vector2 &p_b) {
				// The segment lives only during the callback, which must not keep the pointer.
				const SegmentShape2DSW segment(p_a, p_b, SegmentShape2DSW::normal_of(p_a, p_b));
				p_callback(p_userdata, &segment);
			});
}

bool ConcavePolygonShape2DSW::intersect_segment(const Vector2 &p_begin, const Vector2 &p_end, Vector2 &r_point, Vector2 &r_normal) const {
	NearestHit hit(p_begin, p_end, r_point, r_normal);
	// A box that the segment misses drops all below it. The rest come in the tree's order and not
	// by distance, so the hits still have to be compared.
	_walk([&](const Rect2 &p_aabb) { return p_aabb.intersects_segment(p_begin, p_end); },
			[&](const Vector2 &p_a, const Vector2 &p_b) {
				Vector2 point;
				if (Geometry::segment_intersects_segment_2d(p_begin, p_end, p_a, p_b, &point)) {
					hit.offer(point, SegmentShape2DSW::normal_of(p_a, p_b));
				}
			});
	hit.face_begin();
	return hit.found;
}

void ConcavePolygonShape2DSW::get_supports(const Vector2 &p_direction, Vector2 *r_supports, int &r_amount) const {
	int idx = -1;
	real_t furthest = -1e10;
	r_amount = 0;
	for (int i = 0; i < points.size(); ++i) {
		const real_t d = p_direction.dot(points.ptr()[i]);
		if (d > furthest) {
			furthest = d;
			idx = i;
		}
	}
	FAIL_IF(idx == -1);
	r_amount = 1;
	r_supports[0] = points[idx];
}

struct BVH_CompareX {
	bool operator()(const ConcavePolygonShape2DSW::BVH &p_a, const ConcavePolygonShape2DSW::BVH &p_b) const {
		return p_a.aabb.position.x + p_a.aabb.size.x * 0.5 < p_b.aabb.position.x + p_b.aabb.size.x * 0.5;
	}
};

struct BVH_CompareY {
	bool operator()(const ConcavePolygonShape2DSW::BVH &p_a, const ConcavePolygonShape2DSW::BVH &p_b) const {
		return p_a.aabb.position.y + p_a.aabb.size.y * 0.5 < p_b.aabb.position.y + p_b.aabb.size.y * 0.5;
	}
};

// Moves the leaves about. Gives the index of the root.
int ConcavePolygonShape2DSW::_build_bvh(BVH *p_leaves, int p_count) {
	const int root = bvh.size();
	if (p_count == 1) {
		bvh.push_back(*p_leaves);
		return root;
	}
	Rect2 aabb = p_leaves[0].aabb;
	for (int i = 1; i < p_count; ++i) {
		aabb = aabb.merge(p_leaves[i].aabb);
	}
	if (aabb.size.x > aabb.size.y) {
		SortArray<BVH, BVH_CompareX>().sort(p_leaves, p_count);
	} else {
		SortArray<BVH, BVH_CompareY>().sort(p_leaves, p_count);
	}
	// Five leaves split into two and three. Halving by count, wherever the boxes lie, is what
	// keeps the tree shallow enough for the fixed stack in _walk.
	const int median = p_count / 2;
	// The node takes its place before its children do, so the root of the whole tree has index 0,
	// where _walk starts. The children are entered afterwards by index, since growing bvh may move
	// the nodes.
	bvh.push_back({ aabb, 0, 0 });
	const int left = _build_bvh(p_leaves, median);
	const int right = _build_bvh(p_leaves + median, p_count - median);
	bvh.write[root].left = left;
	bvh.write[root].right = right;
	return root;
}

void ConcavePolygonShape2DSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::POOL_VECTOR2_ARRAY && p_data.get_type() != Variant::POOL_REAL_ARRAY);
	// Numbers have no meaning here and give a shape without segments.
	const PoolVector2Array ends = p_data;
	const int len = ends.size();
	// An odd count is refused before anything is cleared, so the former shape stays.
	FAIL_IF(len % 2);
	segments.clear();
	points.clear();
	bvh.clear();
	if (len == 0) {
		configure(Rect2());
		return;
	}

	const PoolVector2Array::Read r = ends.read();
	Map<Vector2, int> indices;
	const auto get_index = [&](const Vector2 &p_point) {
		if (const auto *E = indices.find(p_point)) {
			return E->get();
		}
		// The size before the push is the new point's index. Ends A B, B C, C A thus become three
		// points and the segments (0, 1), (1, 2) and (2, 0).
		indices.insert(p_point, points.size());
		points.push_back(p_point);
		return points.size() - 1;
	};
	Vector<BVH> leaves;
	for (int i = 0; i < len; i += 2) {
		const int from = get_index(r[i]), to = get_index(r[i + 1]);
		// The leaf must be made before its segment is added, while the size still equals that
		// segment's index. Sorting later moves only the leaves, so the segments keep their order.
		leaves.push_back({ Rect2(r[i], Size2()).expand(r[i + 1]), -1, segments.size() });
		segments.push_back({ { from, to } });
	}
	_build_bvh(leaves.ptrw(), leaves.size());
	configure(bvh[0].aabb);
}

Variant ConcavePolygonShape2DSW::get_data() const {
	PoolVector2Array ends;
	ends.resize(segments.size() * 2);
	const PoolVector2Array::Write w = ends.write();
	for (int i = 0; i < w.size() / 2; ++i) {
		// Shared points are written out again for each segment, which restores the list of ends in
		// the order set_data received.
		w[i * 2] = points[segments[i].points[0]];
		w[i * 2 + 1] = points[segments[i].points[1]];
	}
	return ends;
}
