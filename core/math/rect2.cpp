/*
 * Tests an upright rectangle against a transformed one and against a segment. The first looks for
 * a line that separates the two, trying this rectangle's sides and then the transform's axes. The
 * second borrows the box test of AABB by laying everything in the plane z = 0.
 */
#include "core/math/rect2.h"

#include "core/math/aabb.h"
#include "core/math/transform_2d.h"
#include "core/text/ustring.h"

// Apart when some side of either rectangle separates them.
bool Rect2::intersects_transformed(const Transform2D &p_xform, const Rect2 &p_rect) const {
	const Point2 end = get_end(), other_end = p_rect.get_end();
	const Point2 placed[4] = {
		p_xform.xform(p_rect.position),
		p_xform.xform(Point2(other_end.x, p_rect.position.y)),
		p_xform.xform(Point2(p_rect.position.x, other_end.y)),
		p_xform.xform(other_end),
	};
	const Point2 own[4] = { position, Point2(end.x, position.y), Point2(position.x, end.y), end };

	const auto reaches = [&](auto &&p_test) { return p_test(placed[0]) || p_test(placed[1]) || p_test(placed[2]) || p_test(placed[3]); };
	// If no placed corner gets past an edge, that edge separates them. The comparisons are strict,
	// so merely touching an edge counts as apart.
	if (!reaches([&](const Point2 &p_point) { return p_point.y > position.y; }) ||
			!reaches([&](const Point2 &p_point) { return p_point.y < end.y; }) ||
			!reaches([&](const Point2 &p_point) { return p_point.x > position.x; }) ||
			!reaches([&](const Point2 &p_point) { return p_point.x < end.x; })) {
		return false;
	}

	for (int axis = 0; axis < 2; ++axis) {
		// Starting from a real corner instead of 0 keeps the ranges right when all projections lie
		// on one side of 0.
		real_t min_a = p_xform[axis].dot(own[0]), max_a = min_a;
		real_t min_b = p_xform[axis].dot(placed[0]), max_b = min_b;
		for (int i = 1; i < 4; ++i) {
			const real_t a = p_xform[axis].dot(own[i]), b = p_xform[axis].dot(placed[i]);
			min_a = MIN(a, min_a);
			max_a = MAX(a, max_a);
			min_b = MIN(b, min_b);
			max_b = MAX(b, max_b);
		}
		// Ranges 0 to 2 and 3 to 5 leave a gap, as 3 > 2; one gap on either axis is enough.
		if (min_a > max_b || min_b > max_a) {
			return false;
		}
	}
	return true;
}

bool Rect2::intersects_segment(const Point2 &p_from, const Point2 &p_to, Point2 *r_position, Vector2 *r_normal) const {
	const auto flat = [](const Vector2 &p_v) { return Vector3(p_v.x, p_v.y, 0); };
	Vector3 clip, normal;
	// The outputs are written only after a hit, and either may be null.
	if (!AABB(flat(position), flat(size)).intersects_segment(flat(p_from), flat(p_to), &clip, &normal)) {
		return false;
	}
	if (r_position) {
		*r_position = Point2(clip.x, clip.y);
	}
	if (r_normal) {
		*r_normal = Vector2(normal.x, normal.y);
	}
	return true;
}

Rect2::operator String() const { return String(position) + ", " + String(size); }
