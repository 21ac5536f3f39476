/*
 * Finds the border of a triangle mesh by counting edges: one that occurs once is border, one that
 * occurs more often lies inside. Points in the same place are first mapped to one index, so that
 * triangles without common indices still share edges. What remains is split where a point lies at
 * an edge's middle, and a second count removes the halves that a neighbour has too.
 */
#include "servers/visual/outline.h"

#include "core/containers/local_vector.h"

#include <algorithm>

namespace {

// Finds points by their place, within what rounding takes.
class PointFinder {
	struct Place {
		// Along a line to which hardly any other one is at right angles.
		real_t distance;
		int point;

		bool operator<(const Place &p_other) const { return distance < p_other.distance; }
	};
	const Vector<Vector2> &points;
	LocalVector<Place> places;
	real_t tolerance = 0;

	static real_t _get_distance(const Vector2 &p_place) {
		// The direction is about one unit long, so points are no farther apart along it than in
		// the plane, and `find` need only search as far as the tolerance.
		const real_t distance = p_place.dot(Vector2(0.8157, 0.5785));
		// A NaN would break the order that sorting and searching need.
		return std::isfinite(distance) ? distance : 0;
	}

public:
	explicit PointFinder(const Vector<Vector2> &p_points) : points(p_points) {
		places.resize(points.size());
		for (int i = 0; i < points.size(); ++i) {
			places[i] = { _get_distance(points[i]), i };
			tolerance = MAX(tolerance, MAX(std::abs(points[i].x), std::abs(points[i].y)) * real_t(2e-6));
		}
		std::sort(places.ptr(), places.ptr() + places.size());
	}

	// The first one there, or p_default.
	int find(const Vector2 &p_place, int p_default) const {
		const real_t distance = _get_distance(p_place);
		const Place *end = places.ptr() + places.size();
		const Place *place = std::lower_bound(places.ptr(), end, Place{ distance - tolerance, 0 });
		for (; place != end && place->distance <= distance + tolerance; ++place) {
			if (points[place->point].distance_squared_to(p_place) <= tolerance * tolerance) {
				return place->point;
			}
		}
		return p_default;
	}
};

// Both points, the lower one first.
using Edge = std::pair<int, int>;

void add_edge(LocalVector<Edge> &r_edges, int p_from, int p_to) {
	if (p_from != p_to) {
		r_edges.push_back(std::minmax(p_from, p_to));
	}
}

// Sorting puts equal edges side by side, and only runs of length one are kept. Triangles 0 1 2 and
// 0 2 3 share (0, 2), which goes; four edges stay.
void keep_single_edges(LocalVector<Edge> &r_edges) {
	Edge *begin = r_edges.ptr();
	Edge *end = begin + r_edges.size();
	std::sort(begin, end);
	uint32_t kept = 0;
	for (Edge *edge = begin; edge != end;) {
		Edge *next = std::find_if(edge, end, [edge](const Edge &p_other) { return p_other != *edge; });
		if (next - edge == 1) {
			begin[kept++] = *edge;
		}
		edge = next;
	}
	r_edges.resize(kept);
}

} // namespace

Vector<int> find_outline(const Vector<Vector2> &p_points, const Vector<int> &p_indices, int p_count) {
	const PointFinder finder(p_points);
	LocalVector<int> same_points;
	same_points.resize(p_points.size());
	for (int i = 0; i < p_points.size(); ++i) {
		same_points[i] = finder.find(p_points[i], i);
	}
	LocalVector<Edge> edges;
	const int *indices = p_indices.ptr();
	for (int i = 0; i < p_count; ++i) {
		add_edge(edges, same_points[indices[i]], same_points[indices[i % 3 == 2 ? i - 2 : i + 1]]);
	}
	keep_single_edges(edges);
	// The count is taken before halves are appended, so each edge is split once at most.
	for (uint32_t i = 0, count = edges.size(); i < count; ++i) {
		// A copy, since the entry is overwritten and adding an edge may move the list.
		const auto [from, to] = edges[i];
		const int middle = finder.find((p_points[from] + p_points[to]) * 0.5, from);
		if (middle != from && middle != to) {
			edges[i] = std::minmax(from, middle);
			add_edge(edges, middle, to);
		}
	}
	keep_single_edges(edges);

	Vector<int> pairs;
	pairs.resize(edges.size() * 2);
	int *next = pairs.ptrw();
	for (const auto &[from, to] : edges) {
		*next++ = from;
		*next++ = to;
	}
	return pairs;
}
