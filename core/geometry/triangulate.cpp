#include "core/geometry/triangulate.h"

#include "core/containers/local_vector.h"

real_t polygon_signed_area(const Vector<Vector2> &p_contour) {
	// Far from the origin, the terms are far greater than the area.
	double sum = 0;
	const int count = p_contour.size();
	for (int i = 0; i < count; ++i) {
		const Vector2 &from = p_contour[i == 0 ? count - 1 : i - 1], &to = p_contour[i];
		sum += double(from.x) * to.y - double(from.y) * to.x;
	}
	return sum * 0.5;
}

// u, v and w are positions among the corners that remain. A relaxed test takes flat ears too, and lets corners lie on the
// triangle's border.
static bool is_clippable_ear(const Vector2 *p_contour, const int *p_remaining, int p_count, int p_u, int p_v, int p_w, bool p_relaxed) {
	const Vector2 a = p_contour[p_remaining[p_u]], b = p_contour[p_remaining[p_v]], c = p_contour[p_remaining[p_w]];
	const real_t smallest = p_relaxed ? -CMP_EPSILON : CMP_EPSILON;
	if (smallest > (c.y - a.y) * (b.x - a.x) - (c.x - a.x) * (b.y - a.y)) {
		return false;
	}
	for (int i = 0; i < p_count; ++i) {
		if (i == p_u || i == p_v || i == p_w) {
			continue;
		}
		const Vector2 p = p_contour[p_remaining[i]];
		const real_t t1 = (p.y - b.y) * (c.x - b.x) - (p.x - b.x) * (c.y - b.y);
		const real_t t2 = (p.y - c.y) * (a.x - c.x) - (p.x - c.x) * (a.y - c.y);
		const real_t t3 = (p.y - a.y) * (b.x - a.x) - (p.x - a.x) * (b.y - a.y);
		if (p_relaxed ? t1 > 0 && t2 > 0 && t3 > 0 : t1 >= 0 && t2 >= 0 && t3 >= 0) {
			return false;
		}
	}
	return true;
}

bool triangulate_by_ear_clipping(const Vector<Vector2> &p_contour, Vector<int> &r_triangles) {
	int count = p_contour.size();
	if (count < 3) {
		return false;
	}
	LocalVector<int> corners;
	corners.resize(count);
	int *remaining = corners.ptr();
	const bool is_counter_clockwise = polygon_signed_area(p_contour) > 0;
	for (int i = 0; i < count; ++i) {
		remaining[i] = is_counter_clockwise ? i : count - 1 - i;
	}

	// Two rounds without an ear end the strict tests, two more the whole attempt.
	int64_t budget = 2 * int64_t(count);
	bool is_relaxed = false;
	int v = count - 1;
	while (true) {
		if (budget > 0) {
			--budget;
		} else if (is_relaxed) {
			return false;
		} else {
			budget = 2 * int64_t(count);
			is_relaxed = true;
		}
		const int u = v >= count ? 0 : v;
		v = u + 1 >= count ? 0 : u + 1;
		const int w = v + 1 >= count ? 0 : v + 1;
		if (!is_clippable_ear(p_contour.ptr(), remaining, count, u, v, w, is_relaxed)) {
			continue;
		}
		for (const int corner : { u, v, w }) {
			r_triangles.push_back(remaining[corner]);
		}
		std::move(remaining + v + 1, remaining + count, remaining + v);
		if (--count == 2) {
			return true;
		}
		budget = 2 * int64_t(count);
	}
}
