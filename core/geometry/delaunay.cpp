#include "core/geometry/delaunay.h"

#include "core/containers/local_vector.h"
#include "core/math/rect2.h"

namespace {

struct Edge {
	int points[2];
	// Between two triangles that are both replaced.
	bool is_inner = false;
};

} // namespace

// Points on the circle are inside. Three points on a line have no circle, or one that holds half the plane.
static bool in_circumcircle(const Vector2 *p_points, const Delaunay2D::Triangle &p_triangle, const Vector2 &p_point) {
	const Vector2 p1 = p_points[p_triangle.points[0]], p2 = p_points[p_triangle.points[1]], p3 = p_points[p_triangle.points[2]];
	const real_t ab = p1.length_squared(), cd = p2.length_squared(), ef = p3.length_squared();
	const real_t x = (ab * (p3.y - p2.y) + cd * (p1.y - p3.y) + ef * (p2.y - p1.y)) /
			(p1.x * (p3.y - p2.y) + p2.x * (p1.y - p3.y) + p3.x * (p2.y - p1.y));
	const real_t y = (ab * (p3.x - p2.x) + cd * (p1.x - p3.x) + ef * (p2.x - p1.x)) /
			(p1.y * (p3.x - p2.x) + p2.y * (p1.x - p3.x) + p3.y * (p2.x - p1.x));
	const Vector2 center = Vector2(x, y) * 0.5;
	return p_point.distance_squared_to(center) <= p1.distance_squared_to(center);
}

// By position: points may coincide.
static bool same_edge(const Vector2 *p_points, const Edge &p_a, const Edge &p_b) {
	const Vector2 &a0 = p_points[p_a.points[0]], &a1 = p_points[p_a.points[1]];
	const Vector2 &b0 = p_points[p_b.points[0]], &b1 = p_points[p_b.points[1]];
	return (a0.is_equal_approx(b0) && a1.is_equal_approx(b1)) || (a0.is_equal_approx(b1) && a1.is_equal_approx(b0));
}

// Adds one point after the other. The triangles whose circumcircle holds it make room for a fan around it. All begins in one large
// triangle, which is taken out again at the end.
Vector<Delaunay2D::Triangle> Delaunay2D::triangulate(const Vector<Vector2> &p_points) {
	const int count = p_points.size();
	Vector<Triangle> result;
	if (count < 3) {
		return result;
	}
	Rect2 bounds(p_points[0], Vector2());
	LocalVector<Vector2> points;
	points.reserve(count + 3);
	for (const Vector2 &point : p_points) {
		bounds.expand_to(point);
		points.push_back(point);
	}
	const real_t size = MAX(bounds.size.width, bounds.size.height);
	const Vector2 center = bounds.position + bounds.size * 0.5;
	points.push_back(Vector2(center.x - 20 * size, center.y - size));
	points.push_back(Vector2(center.x, center.y + 20 * size));
	points.push_back(Vector2(center.x + 20 * size, center.y - size));

	LocalVector<Triangle> triangles = { { { count, count + 1, count + 2 } } };
	LocalVector<Edge> edges;
	for (int i = 0; i < count; ++i) {
		edges.clear();
		uint32_t kept = 0;
		for (const Triangle &triangle : triangles) {
			if (in_circumcircle(points.ptr(), triangle, points[i])) {
				const int *p = triangle.points;
				edges.push_back({ { p[0], p[1] } });
				edges.push_back({ { p[1], p[2] } });
				edges.push_back({ { p[2], p[0] } });
			} else {
				triangles[kept++] = triangle;
			}
		}
		triangles.resize(kept);
		for (uint32_t j = 0; j < edges.size(); ++j) {
			for (uint32_t k = j + 1; k < edges.size(); ++k) {
				if (same_edge(points.ptr(), edges[j], edges[k])) {
					edges[j].is_inner = edges[k].is_inner = true;
				}
			}
		}
		for (const Edge &edge : edges) {
			if (!edge.is_inner) {
				triangles.push_back({ { edge.points[0], edge.points[1], i } });
			}
		}
	}
	for (const Triangle &triangle : triangles) {
		if (triangle.points[0] < count && triangle.points[1] < count && triangle.points[2] < count) {
			result.push_back(triangle);
		}
	}
	return result;
}
