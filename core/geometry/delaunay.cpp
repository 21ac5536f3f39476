#include "core/geometry/delaunay.h"

#include "core/containers/local_vector.h"
#include "core/math/rect2.h"

namespace {

struct Edge {
	int points[2];
	// Between two triangles that are both replaced.
	bool is_inner = false;
};

// The difference of two points is exact in double. Signs then agree between neighbours, without which triangles would overlap.
struct Arrow {
	double x, y;

	Arrow(const Vector2 &p_from, const Vector2 &p_to) : x(double(p_to.x) - p_from.x), y(double(p_to.y) - p_from.y) {}
	double cross(const Arrow &p_other) const { return x * p_other.y - y * p_other.x; }
	double length_squared() const { return x * x + y * y; }
};

} // namespace

// All triangles are clockwise, with y upwards. Their edges belong to them.
static bool has_point(const Vector2 *p_points, const Delaunay2D::Triangle &p_triangle, const Vector2 &p_point) {
	const Arrow a(p_point, p_points[p_triangle.points[0]]), b(p_point, p_points[p_triangle.points[1]]),
			c(p_point, p_points[p_triangle.points[2]]);
	const double ab = a.cross(b), bc = b.cross(c), ca = c.cross(a);
	return ab <= 0 && bc <= 0 && ca <= 0 && ab + bc + ca < 0;
}

// Points on the circle are inside.
static bool in_circumcircle(const Vector2 *p_points, const Delaunay2D::Triangle &p_triangle, const Vector2 &p_point) {
	const Arrow a(p_point, p_points[p_triangle.points[0]]), b(p_point, p_points[p_triangle.points[1]]),
			c(p_point, p_points[p_triangle.points[2]]);
	return a.length_squared() * b.cross(c) + b.length_squared() * c.cross(a) + c.length_squared() * a.cross(b) <= 0;
}

static bool are_neighbors(const Delaunay2D::Triangle &p_a, const Delaunay2D::Triangle &p_b) {
	int shared = 0;
	for (const int point : p_a.points) {
		shared += std::count(std::begin(p_b.points), std::end(p_b.points), point);
	}
	return shared >= 2;
}

// The triangle that holds the point, and from neighbour to neighbour those whose circumcircle does: together they have no hole, and the
// point sees all of their border. In the order of the triangles; none when no triangle holds the point.
static void find_replaced(const Vector2 *p_points, const LocalVector<Delaunay2D::Triangle> &p_triangles, const Vector2 &p_point,
		LocalVector<int> &r_replaced) {
	LocalVector<int> waiting;
	r_replaced.clear();
	for (int i = 0; i < int(p_triangles.size()); ++i) {
		if (r_replaced.empty() && has_point(p_points, p_triangles[i], p_point)) {
			r_replaced.push_back(i);
		} else if (in_circumcircle(p_points, p_triangles[i], p_point)) {
			waiting.push_back(i);
		}
	}
	for (uint32_t i = 0; i < r_replaced.size(); ++i) {
		const Delaunay2D::Triangle &triangle = p_triangles[r_replaced[i]];
		uint32_t kept = 0;
		for (const int other : waiting) {
			if (are_neighbors(triangle, p_triangles[other])) {
				r_replaced.push_back(other);
			} else {
				waiting[kept++] = other;
			}
		}
		waiting.resize(kept);
	}
	std::sort(r_replaced.begin(), r_replaced.end());
}

// Adds one point after the other. The triangles around it whose circumcircle holds it make room for a fan. All begins in one large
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
	// The nearer the corners, the more flat triangles at the border would go with them. Much farther away, rounding would make some.
	const real_t distance = 100 * size;
	points.push_back(Vector2(center.x - 20 * distance, center.y - distance));
	points.push_back(Vector2(center.x, center.y + 20 * distance));
	points.push_back(Vector2(center.x + 20 * distance, center.y - distance));

	LocalVector<Triangle> triangles = { { { count, count + 1, count + 2 } } };
	LocalVector<int> replaced;
	LocalVector<Edge> edges;
	for (int i = 0; i < count; ++i) {
		find_replaced(points.ptr(), triangles, points[i], replaced);
		edges.clear();
		uint32_t kept = 0, next = 0;
		for (uint32_t j = 0; j < triangles.size(); ++j) {
			if (next < replaced.size() && replaced[next] == int(j)) {
				++next;
				const int *p = triangles[j].points;
				edges.push_back({ { p[0], p[1] } });
				edges.push_back({ { p[1], p[2] } });
				edges.push_back({ { p[2], p[0] } });
			} else {
				triangles[kept++] = triangles[j];
			}
		}
		triangles.resize(kept);
		for (uint32_t j = 0; j < edges.size(); ++j) {
			for (uint32_t k = j + 1; k < edges.size(); ++k) {
				// Neighbours go along it in different directions.
				if (edges[j].points[0] == edges[k].points[1] && edges[j].points[1] == edges[k].points[0]) {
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
