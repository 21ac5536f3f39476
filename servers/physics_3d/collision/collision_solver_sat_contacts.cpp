/*
 * Turns the features that two overlapping shapes show each other into pairs of contact points and
 * hands the pairs to the callback. The last function is the way in: it puts the lesser feature
 * type first, turns the callback's swap and normal to match, and picks the routine from a table.
 * Where B is flat and A is more than a point, the routine gathers candidate points in A's feature
 * and drops those that are already clear of B's plane. That check reads the callback's normal, so
 * the normal must be set before the call.
 */
#include "core/geometry/geometry.h"
#include "servers/physics_3d/collision/collision_solver_sat.h"

namespace {

using ContactsFunction = void (*)(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback);

// The flat side that circles and faces show.
struct Circle {
	// Has to stay the first member, since members are set up in the order they are declared: u and
	// v read it, and the plane reads all three.
	Vector3 center;
	// Radius vectors at right angles.
	Vector3 u;
	Vector3 v;
	Plane plane;

	// Expects the center first, then two points on the rim a quarter turn apart.
	explicit Circle(const Vector3 *p_points) :
			center(p_points[0]), u(p_points[1] - center), v(p_points[2] - center), plane(center, u.cross(v).normalized()) {}

	Vector3 get_rim_point(real_t p_angle) const { return center + u * std::cos(p_angle) + v * std::sin(p_angle); }
	// Whether the column over the disc holds the point.
	bool is_over(const Vector3 &p_point) const { return (plane.project(p_point) - center).length_squared() <= u.length_squared(); }
	// Where an edge passes through that column's wall. Returns how many points there are.
	int cross_rim(const Vector3 &p_a, const Vector3 &p_b, Vector3 *r_points) const;
};

int Circle::cross_rim(const Vector3 &p_a, const Vector3 &p_b, Vector3 *r_points) const {
	const Vector3 from = plane.project(p_a) - center, line = plane.project(p_b) - center - from;
	const real_t a = line.dot(line), b = 2 * line.dot(from), c = from.dot(from) - u.length_squared();
	const real_t discriminant = double(b * b) - 4.0 * a * c;
	// Negative means that the line misses the rim; written this way, NaN leaves here too.
	if (!(discriminant >= 0)) {
		return 0;
	}
	const real_t root = std::sqrt(discriminant);
	// An edge at right angles to the disc flattens to a point, so a and b are 0 and both shares
	// become NaN. The range tests below then fail and no point is returned.
	const real_t near = (-b - root) / (2.0 * a), far = (root - b) / (2.0 * a);
	int count = 0;
	if (near > 0 && near < 1) {
		r_points[count++] = p_a + (p_b - p_a) * near;
	}
	// A line that just touches the rim has two equal roots, which would give the same point twice.
	if (far > 0 && far < 1 && !Math::is_equal_approx(near, far)) {
		r_points[count++] = p_a + (p_b - p_a) * far;
	}
	return count;
}

} // namespace

// Endless in both directions.
static Vector3 closest_point_on_line(const Vector3 &p_point, const Vector3 &p_a, const Vector3 &p_b) {
	return Geometry::get_closest_point_to_segment_uncapped(p_point, p_a, p_b);
}

// A point of A that lies over B's plane has left B already.
static void report_below_plane(const Vector3 &p_point, const Plane &p_plane, const ContactPairCallback &p_callback) {
	const Vector3 projected = p_plane.project(p_point);
	// Compares along the way out for A, so it doesn't matter which way B's points wind. With the
	// normal (0, 1, 0) and B's plane at y = 0, a point at y = -0.2 is reported with its projection
	// at y = 0, while one at y = 0.1 or right on the plane is dropped.
	if (p_callback.normal.dot(p_point) < p_callback.normal.dot(projected)) {
		p_callback.report(p_point, projected);
	}
}

static void _generate_contacts_point_point(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 1);
	FAIL_IF(p_point_count_B != 1);
	p_callback.report(*p_points_A, *p_points_B);
}

static void _generate_contacts_point_edge(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 1);
	FAIL_IF(p_point_count_B != 2);
	p_callback.report(*p_points_A, closest_point_on_line(*p_points_A, p_points_B[0], p_points_B[1]));
}

static void _generate_contacts_point_face(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 1);
	FAIL_IF(p_point_count_B < 3);
	p_callback.report(*p_points_A, Plane(p_points_B[0], p_points_B[1], p_points_B[2]).project(*p_points_A));
}

static void _generate_contacts_point_circle(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 1);
	FAIL_IF(p_point_count_B != 3);
	// The center and two rim points span the disc's plane as well as three corners span a face's.
	p_callback.report(*p_points_A, Plane(p_points_B[0], p_points_B[1], p_points_B[2]).project(*p_points_A));
}

static void _generate_contacts_edge_edge(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 2);
	FAIL_IF(p_point_count_B != 2);
	const Vector3 edge_a = p_points_A[1] - p_points_A[0], edge_b = p_points_B[1] - p_points_B[0];
	// At right angles to B's edge and to the direction across both edges, so the plane through B's
	// edge with this normal cuts A's line where it comes nearest to B's.
	const Vector3 c = edge_a.cross(edge_b).cross(edge_b);
	// Works out to minus the squared length of the edges' cross product, so it nears 0 as they
	// become parallel and can't be divided by then.
	const real_t den = edge_a.dot(c);
	if (std::abs(den) < CMP_EPSILON2) {
		// Parallel: the inner two of the four ends bound what they have in common.
		const Vector3 axis = edge_a.normalized();
		// A base is what remains of an edge's position without its part along the axis; adding an
		// end's value gives a point on that edge's line. With A from 0 to 4 and B from 1 to 6
		// along the axis, the sorted ends are 0, 1, 4, 6 and the contacts sit at 1 and 4.
		const Vector3 base_a = p_points_A[0] - axis * axis.dot(p_points_A[0]);
		const Vector3 base_b = p_points_B[0] - axis * axis.dot(p_points_B[0]);
		real_t ends[] = { axis.dot(p_points_A[0]), axis.dot(p_points_A[1]), axis.dot(p_points_B[0]), axis.dot(p_points_B[1]) };
		std::sort(ends, ends + 4);
		p_callback.report(base_a + axis * ends[1], base_b + axis * ends[1]);
		p_callback.report(base_a + axis * ends[2], base_b + axis * ends[2]);
		return;
	}
	// With A from (0, 0, 0) to (2, 0, 0) and B from (1, 1, -1) to (1, 1, 1), c is (-8, 0, 0) and
	// den is -16, so the share is 0.5 and the contact joins (1, 0, 0) to (1, 1, 0). The clamp
	// below keeps the point on A's edge when the lines come nearest beyond it.
	const real_t share = (c.dot(p_points_B[0]) - p_points_A[0].dot(c)) / den;
	const Vector3 point = p_points_A[0] + edge_a * CLAMP(share, real_t(0), real_t(1));
	p_callback.report(point, closest_point_on_line(point, p_points_B[0], p_points_B[1]));
}

// Cuts A's edge or face to the column over B's face.
static void _generate_contacts_face_face(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A < 2);
	FAIL_IF(p_point_count_B < 3);
	constexpr int max_clip = 32;
	Vector3 buffers[2][max_clip];
	Vector3 *source = buffers[0], *destination = buffers[1];
	int count = p_point_count_A;
	std::copy_n(p_points_A, count, source);

	const Plane plane(p_points_B[0], p_points_B[1], p_points_B[2]);
	for (int i = 0; i < p_point_count_B && count; ++i) {
		const Vector3 &corner = p_points_B[i], &next_corner = p_points_B[i + 1 < p_point_count_B ? i + 1 : 0];
		// Faces out of B's face whichever way its corners wind, because the winding turns both the
		// edge and the plane's normal. The tests below count on that: a distance of 0 or less is
		// inside.
		const Plane side(corner, (corner - next_corner).cross(plane.normal).normalized());
		// An edge is no loop: the way back from its second point would meet the plane again.
		const bool edge_mode = count == 2;
		int dst_idx = 0;
		for (int j = 0; j < count; ++j) {
			const Vector3 &a = source[j], &b = source[j + 1 < count ? j + 1 : 0];
			const real_t distance_a = side.distance_to(a), distance_b = side.distance_to(b);
			if (distance_a <= 0) {
				FAIL_IF(dst_idx >= max_clip);
				destination[dst_idx++] = a;
			}
			// The ends must be strictly on opposite sides: one right on the plane was kept as a
			// corner and mustn't come again as a crossing.
			if (distance_a * distance_b < 0 && !(edge_mode && j)) {
				FAIL_IF(dst_idx >= max_clip);
				const Vector3 line = b - a;
				// The divisor is the distance gained from a to b: with -1 at a and 3 at b it is 4,
				// which puts the crossing a quarter of the way along.
				destination[dst_idx++] = a + line * (-distance_a / side.normal.dot(line));
			}
		}
		// The next round reads what this one wrote, so after the loop the result is in source,
		// whichever buffer that is.
		SWAP(source, destination);
		count = dst_idx;
	}
	for (int i = 0; i < count; ++i) {
		report_below_plane(source[i], plane, p_callback);
	}
}

static void _generate_contacts_edge_circle(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 2);
	FAIL_IF(p_point_count_B != 3);
	const Circle circle(p_points_B);
	// An end on the rim may count once more as a crossing: two points are all an edge can have.
	Vector3 points[4];
	int num_points = 0;
	for (int i = 0; i < 2; ++i) {
		if (circle.is_over(p_points_A[i])) {
			points[num_points++] = p_points_A[i];
		}
	}
	// The ends come first, so the cut to two drops crossings, not ends.
	num_points = MIN(2, num_points + circle.cross_rim(p_points_A[0], p_points_A[1], points + num_points));
	for (int i = 0; i < num_points; ++i) {
		report_below_plane(points[i], circle.plane, p_callback);
	}
}

// The border of what both share: the face's corners over the disc, its edges where they cross the rim, and points of the rim within it.
static void _generate_contacts_face_circle(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A < 3);
	FAIL_IF(p_point_count_B != 3);
	const Circle circle(p_points_B);
	const Plane face(p_points_A[0], p_points_A[1], p_points_A[2]);
	for (int i = 0; i < p_point_count_A; ++i) {
		if (circle.is_over(p_points_A[i])) {
			report_below_plane(p_points_A[i], circle.plane, p_callback);
		}
		Vector3 crossings[2];
		const int count = circle.cross_rim(p_points_A[i], p_points_A[i + 1 < p_point_count_A ? i + 1 : 0], crossings);
		for (int j = 0; j < count; ++j) {
			report_below_plane(crossings[j], circle.plane, p_callback);
		}
	}

	constexpr int RIM_POINTS = 8;
	for (int i = 0; i < RIM_POINTS; ++i) {
		const Vector3 rim = circle.get_rim_point(i * real_t(Math_TAU / RIM_POINTS));
		// Moves the rim point along the disc's normal into A's plane. If it is 0.4 over that plane
		// and the two normals have a dot product of 0.8, the step back is 0.5.
		const Vector3 point = rim - circle.plane.normal * (face.distance_to(rim) / face.normal.dot(circle.plane.normal));
		bool is_left = false, is_right = false;
		for (int j = 0; j < p_point_count_A; ++j) {
			const Vector3 &corner = p_points_A[j], &next_corner = p_points_A[j + 1 < p_point_count_A ? j + 1 : 0];
			const real_t side = (next_corner - corner).cross(point - corner).dot(face.normal);
			is_left |= side > 0;
			is_right |= side < 0;
		}
		// A point outside a convex face is left of some edges and right of others; one inside has
		// the same side for all, whichever way the corners wind. A point right on an edge counts
		// as inside.
		if (!(is_left && is_right)) {
			report_below_plane(point, circle.plane, p_callback);
		}
	}
}

static void _generate_contacts_circle_circle(const Vector3 *p_points_A, int p_point_count_A, const Vector3 *p_points_B, int p_point_count_B,
		const ContactPairCallback &p_callback) {
	FAIL_IF(p_point_count_A != 3);
	FAIL_IF(p_point_count_B != 3);
	const Circle a(p_points_A), b(p_points_B);
	const real_t radius_a = a.u.length(), radius_b = b.u.length();
	// How far B's center lies over A's plane, and where in that plane.
	const Vector3 offset = b.center - a.center;
	const Vector3 height = a.plane.normal * a.plane.normal.dot(offset);
	Vector3 across = offset - height;
	const real_t distance = across.length();

	Vector3 points[4];
	int num_points = 0;
	if (distance >= CMP_EPSILON2 && distance > radius_a - radius_b && distance > radius_b - radius_a) {
		across /= distance;
		// The two rims cross on a line across the one between the centers.
		const real_t share = (1 + (radius_a * radius_a - radius_b * radius_b) / (distance * distance)) * real_t(0.5);
		// With radii 3 and 4 and centers 5 apart, the share is 0.36, so the rims cross 1.8 along
		// and 2.4 to either side. The last two points, at 3 and at 5 - 4 = 1, are the far ends of
		// the common area on the line between the centers.
		const real_t along = share * distance;
		const Vector3 middle = a.center + across * along;
		// Discs that barely touch can make the difference slightly negative by rounding, and its
		// root would be NaN.
		const Vector3 half = a.plane.normal.cross(across) * std::sqrt(MAX(radius_a * radius_a - along * along, real_t(0)));
		points[num_points++] = middle + half;
		points[num_points++] = middle - half;
		points[num_points++] = a.center + across * radius_a;
		points[num_points++] = b.center - across * radius_b - height;
	} else {
		// One disc inside the other: three points of its rim.
		for (int i = 0; i < 3; ++i) {
			const real_t angle = i * Math_TAU / 3;
			// The smaller disc gives the points. Taking off the height brings those of B to the
			// level of A's plane, as they are to be A's side of the contact.
			points[num_points++] = radius_a < radius_b ? a.get_rim_point(angle) : b.get_rim_point(angle) - height;
		}
	}
	for (int i = 0; i < num_points; ++i) {
		report_below_plane(points[i], b.plane, p_callback);
	}
}

void _generate_contacts_from_supports(const SupportSet &p_supports_A, const SupportSet &p_supports_B, ContactPairCallback &p_callback) {
	const int p_point_count_A = p_supports_A.count, p_point_count_B = p_supports_B.count;
	FAIL_IF(p_point_count_A < 1);
	FAIL_IF(p_point_count_B < 1);

	// By the type of A, then B, the lesser one first. An edge against a face is a face of two points.
	static constexpr ContactsFunction functions[4][4] = {
		{ _generate_contacts_point_point, _generate_contacts_point_edge, _generate_contacts_point_face, _generate_contacts_point_circle },
		{ nullptr, _generate_contacts_edge_edge, _generate_contacts_face_face, _generate_contacts_edge_circle },
		{ nullptr, nullptr, _generate_contacts_face_face, _generate_contacts_face_circle },
		{ nullptr, nullptr, nullptr, _generate_contacts_circle_circle },
	};
	const SupportSet *a = &p_supports_A, *b = &p_supports_B;
	// Swap and normal turn together, so the result function still gets the caller's order. The
	// callback stays turned after the call.
	if (a->type > b->type) {
		SWAP(a, b);
		p_callback.swap = !p_callback.swap;
		p_callback.normal = -p_callback.normal;
	}
	const ContactsFunction contacts_func = functions[a->type][b->type];
	// The empty entries are all below the diagonal, where the ordering above never leads.
	FAIL_IF(!contacts_func);
	contacts_func(a->points, a->count, b->points, b->count, p_callback);
}
