/*
 * Turns outlines with holes into convex pieces in three stages. Holes are first spliced into
 * outlines, so that a single ring of points describes each shape; rings with a corner that turns
 * right are then cut into triangles, ear by ear; last, triangles grow together again across common
 * edges as long as the result stays convex. Left of an edge counts as inside throughout, which is
 * why the orientation of the input matters. Splicing leaves several corners at one position, so
 * later stages compare points by their coordinates and not by index.
 */
#include "libraries/misc/triangulator/triangulator.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iterator>

using Point = TriangulatorPoint;
using Polygons = std::vector<TriangulatorPoly>;

TriangulatorPoly::Orientation TriangulatorPoly::get_orientation() const {
	// Far from the origin, the terms are far greater than the area.
	double area = 0;
	for (size_t i = 0; i < points.size(); ++i) {
		const Point &from = points[i], &to = points[(i + 1) % points.size()];
		// Sums up twice the signed area. The square (0, 0), (4, 0), (4, 4), (0, 4) gives 0 + 16 +
		// 16 + 0 = 32, so it runs counter-clockwise.
		area += double(from.x) * to.y - double(from.y) * to.x;
	}
	return area > 0 ? ORIENTATION_CCW : (area < 0 ? ORIENTATION_CW : ORIENTATION_NONE);
}

void TriangulatorPoly::set_orientation(Orientation p_orientation) {
	const Orientation orientation = get_orientation();
	// Without area there is no direction to correct, so such points keep their order.
	if (orientation != ORIENTATION_NONE && orientation != p_orientation) {
		std::reverse(points.begin(), points.end());
	}
}

// Above 0 when the way from p1 over p2 to p3 turns left.
static float turn(const Point &p1, const Point &p2, const Point &p3) {
	// Twice the signed area of the triangle; 0 when the three points are on one line.
	return (p3.y - p1.y) * (p2.x - p1.x) - (p3.x - p1.x) * (p2.y - p1.y);
}

static bool is_convex(const Point &p1, const Point &p2, const Point &p3) { return turn(p1, p2, p3) > 0; }

// The edges belong to the triangle.
static bool is_inside(const Point &p1, const Point &p2, const Point &p3, const Point &p_point) {
	// Seen from a counter-clockwise triangle, the way from one corner over an inner point to the
	// next corner turns right. On an edge the turn is 0, which also passes.
	return !is_convex(p1, p_point, p2) && !is_convex(p2, p_point, p3) && !is_convex(p3, p_point, p1);
}

// Whether the polygon's corner p2 opens towards the point.
static bool in_cone(const Point &p1, const Point &p2, const Point &p3, const Point &p_point) {
	const bool is_left_of_first = is_convex(p1, p2, p_point), is_left_of_second = is_convex(p2, p3, p_point);
	// A convex corner opens only where both its edges have the point on their left. At a reflex
	// corner the opening is wider than a half turn, so one of them is enough.
	return is_convex(p1, p2, p3) ? is_left_of_first && is_left_of_second : is_left_of_first || is_left_of_second;
}

static Point direction(const Point &p_from, const Point &p_to) {
	const float x = p_to.x - p_from.x, y = p_to.y - p_from.y;
	const float length = std::sqrt(x * x + y * y);
	// Points in the same place have no direction; the zero vector avoids a division by 0.
	return length == 0 ? Point() : Point{ x / length, y / length };
}

// On which side of a line a point lies: the sign tells. 0 on the line.
static float get_side(const Point &p_from, const Point &p_to, const Point &p_point) {
	return (p_point.x - p_from.x) * (p_to.y - p_from.y) + (p_point.y - p_from.y) * (p_from.x - p_to.x);
}

// Whether no edge crosses the way or touches it, but for those that have an end in common with it.
static bool is_visible(const Polygons &p_polygons, const Point &p_from, const Point &p_to) {
	for (const TriangulatorPoly &outline : p_polygons) {
		// Holes need no test: the way starts at the rightmost point of all holes left and leads
		// further right, so none can lie across it.
		if (outline.hole || outline.points.empty()) {
			continue;
		}
		const Point *last = &outline.points.back();
		float last_side = get_side(p_from, p_to, *last);
		for (const Point &point : outline.points) {
			const float side = get_side(p_from, p_to, point);
			// Most edges lie on one side of the way.
			if (!(last_side * side > 0) && !(get_side(*last, point, p_from) * get_side(*last, point, p_to) > 0) &&
					!(p_from == *last || p_from == point || p_to == *last || p_to == point)) {
				return false;
			}
			last = &point;
			last_side = side;
		}
	}
	return true;
}

// Joins each hole to an outline by a bridge: two edges on top of each other, from the hole's rightmost point to a point of the
// outline that it sees.
static bool remove_holes(Polygons &r_polygons) {
	struct Place {
		size_t polygon = SIZE_MAX;
		size_t point = 0;
	};
	// An empty hole has no point to start a bridge from. It would never be joined and would end up
	// among the pieces.
	std::erase_if(r_polygons, [](const TriangulatorPoly &p_polygon) { return p_polygon.hole && p_polygon.points.empty(); });
	// Each round replaces a hole and an outline by one outline, so the loop ends when the holes
	// are used up.
	while (true) {
		Place hole;
		Point hole_point;
		for (size_t i = 0; i < r_polygons.size(); ++i) {
			const std::vector<Point> &points = r_polygons[i].points;
			for (size_t j = 0; r_polygons[i].hole && j < points.size(); ++j) {
				if (hole.polygon == SIZE_MAX || points[j].x > hole_point.x) {
					hole = { i, j };
					hole_point = points[j];
				}
			}
		}
		if (hole.polygon == SIZE_MAX) {
			return true;
		}

		// Of those that the hole sees, the one whose direction is nearest to straight right; the last one of several.
		struct Candidate {
			float direction_x;
			Place place;
		};
		std::vector<Candidate> candidates;
		// Runs backwards because the stable sort below keeps this order among equal directions,
		// which puts the last point first.
		for (size_t i = r_polygons.size(); i-- > 0;) {
			const std::vector<Point> &points = r_polygons[i].points;
			const size_t count = points.size();
			for (size_t j = r_polygons[i].hole ? 0 : count; j-- > 0;) {
				const Point &point = points[j];
				// After an earlier bridge, an outline has two corners at each end of it. The cone
				// picks the one that opens towards this hole.
				if (point.x > hole_point.x && in_cone(points[(j + count - 1) % count], point, points[(j + 1) % count], hole_point)) {
					candidates.push_back({ direction(hole_point, point).x, { i, j } });
				}
			}
		}
		// The x of a unit vector is 1 straight to the right; a point 3 right and 4 up gets 0.6.
		// Sorting first means that the costly visibility test stops at the first success.
		std::stable_sort(candidates.begin(), candidates.end(),
				[](const Candidate &p_a, const Candidate &p_b) { return p_a.direction_x > p_b.direction_x; });
		const auto found = std::find_if(candidates.begin(), candidates.end(), [&](const Candidate &p_candidate) {
			return is_visible(r_polygons, hole_point, r_polygons[p_candidate.place.polygon].points[p_candidate.place.point]);
		});
		if (found == candidates.end()) {
			return false;
		}
		const Place bridge = found->place;

		const std::vector<Point> &outer = r_polygons[bridge.polygon].points, &inner = r_polygons[hole.polygon].points;
		TriangulatorPoly joined;
		// Both ends of the bridge appear twice, hence 2 more. Outline A B C D and hole P Q R,
		// bridged from B to Q, become A B Q R P Q B C D.
		joined.points.reserve(outer.size() + inner.size() + 2);
		joined.points.assign(outer.begin(), outer.begin() + bridge.point + 1);
		joined.points.insert(joined.points.end(), inner.begin() + hole.point, inner.end());
		joined.points.insert(joined.points.end(), inner.begin(), inner.begin() + hole.point + 1);
		joined.points.insert(joined.points.end(), outer.begin() + bridge.point, outer.end());
		// The higher index goes first, as erasing the lower one would shift it. Both must wait
		// until the points are copied, since `outer` and `inner` refer to these polygons.
		r_polygons.erase(r_polygons.begin() + std::max(hole.polygon, bridge.polygon));
		r_polygons.erase(r_polygons.begin() + std::min(hole.polygon, bridge.polygon));
		r_polygons.push_back(std::move(joined));
	}
}

namespace {

// Corner of a polygon from which ears are being cut.
struct PartitionVertex {
	Point p;
	// The links form a ring of the corners not yet cut. They point into the vector that holds the
	// corners, which therefore must not grow.
	PartitionVertex *previous = nullptr;
	PartitionVertex *next = nullptr;
	bool is_active = true;
	bool is_ear = false;
	// Cosine: the sharpest ear has the largest.
	float angle = 0;
};

} // namespace

static void update_vertex(PartitionVertex &r_vertex, const std::vector<PartitionVertex> &p_vertices) {
	const Point &p1 = r_vertex.previous->p, &p2 = r_vertex.p, &p3 = r_vertex.next->p;
	const Point to_previous = direction(p2, p1), to_next = direction(p2, p3);
	r_vertex.angle = to_previous.x * to_next.x + to_previous.y * to_next.y;
	// Points at the position of a corner are ignored: the twins that a bridge leaves would
	// otherwise lie on the triangle's edge and block the ear.
	r_vertex.is_ear = is_convex(p1, p2, p3) && std::none_of(p_vertices.begin(), p_vertices.end(), [&](const PartitionVertex &p_other) {
		const Point &p = p_other.p;
		return !(p == p1 || p == p2 || p == p3) && is_inside(p1, p2, p3, p);
	});
}

static bool triangulate_ears(const TriangulatorPoly &p_polygon, Polygons &r_triangles) {
	const size_t count = p_polygon.points.size();
	if (count < 3) {
		return false;
	}
	if (count == 3) {
		r_triangles.push_back(p_polygon);
		return true;
	}
	std::vector<PartitionVertex> vertices(count);
	for (size_t i = 0; i < count; ++i) {
		vertices[i].p = p_polygon.points[i];
		vertices[i].previous = &vertices[(i + count - 1) % count];
		vertices[i].next = &vertices[(i + 1) % count];
	}
	for (PartitionVertex &vertex : vertices) {
		update_vertex(vertex, vertices);
	}
	const auto cut = [&](PartitionVertex &r_vertex) {
		r_triangles.push_back({ { r_vertex.previous->p, r_vertex.p, r_vertex.next->p } });
		r_vertex.is_active = false;
		r_vertex.previous->next = r_vertex.next;
		r_vertex.next->previous = r_vertex.previous;
	};
	// Each round takes away one corner and yields one triangle, so n corners give n - 2 triangles
	// together with the last cut.
	for (size_t left = count; left > 3; --left) {
		PartitionVertex *ear = nullptr;
		for (PartitionVertex &vertex : vertices) {
			if (vertex.is_active && vertex.is_ear && (!ear || vertex.angle > ear->angle)) {
				ear = &vertex;
			}
		}
		if (!ear) {
			return false;
		}
		cut(*ear);
		// A cut corner keeps its own links, which lead to the two neighbours here. Only their
		// triangles have changed; the others stay valid, because the ear test looks at all
		// corners, cut ones included.
		update_vertex(*ear->previous, vertices);
		update_vertex(*ear->next, vertices);
	}
	cut(*std::find_if(vertices.begin(), vertices.end(), [](const PartitionVertex &p_vertex) { return p_vertex.is_active; }));
	return true;
}

// Drops the common edge of two pieces when both its ends stay convex without it. False when there is none to drop.
static bool merge_with_neighbor(Polygons &r_pieces, size_t p_piece) {
	const std::vector<Point> &a = r_pieces[p_piece].points;
	for (size_t i1 = 0; i1 < a.size(); ++i1) {
		const size_t i2 = (i1 + 1) % a.size();
		// Only later pieces are tried, so erasing one never moves the piece being grown.
		for (size_t other = p_piece + 1; other < r_pieces.size(); ++other) {
			const std::vector<Point> &b = r_pieces[other].points;
			size_t j1 = 0;
			// Both pieces run counter-clockwise, so the second one has the common edge in the
			// opposite direction.
			while (j1 < b.size() && !(b[j1] == a[i2] && b[(j1 + 1) % b.size()] == a[i1])) {
				++j1;
			}
			if (j1 == b.size()) {
				continue;
			}
			const size_t j2 = (j1 + 1) % b.size();
			// These are the two corners where the outlines will meet. A straight corner counts as
			// not convex here and keeps the edge.
			if (!is_convex(a[(i1 + a.size() - 1) % a.size()], a[i1], b[(j2 + 1) % b.size()]) ||
					!is_convex(b[(j1 + b.size() - 1) % b.size()], a[i2], a[(i2 + 1) % a.size()])) {
				break;
			}
			std::vector<Point> merged;
			merged.reserve(a.size() + b.size() - 2);
			// Each loop leaves out its last end of the common edge, which the other one adds.
			// Triangles (0, 0), (4, 0), (4, 4) and (0, 0), (4, 4), (0, 4) thus give the square
			// with 3 + 3 - 2 = 4 points.
			for (size_t i = i2; i != i1; i = (i + 1) % a.size()) {
				merged.push_back(a[i]);
			}
			for (size_t j = j2; j != j1; j = (j + 1) % b.size()) {
				merged.push_back(b[j]);
			}
			r_pieces[p_piece].points = std::move(merged);
			r_pieces.erase(r_pieces.begin() + other);
			return true;
		}
	}
	return false;
}

static bool partition_convex_polygon(TriangulatorPoly &p_polygon, Polygons &r_pieces) {
	const std::vector<Point> &points = p_polygon.points;
	const size_t count = points.size();
	size_t i = 0;
	// Looks for a corner that turns right. Without one the polygon is passed on whole, straight
	// corners included.
	while (i < count && !(turn(points[(i + count - 1) % count], points[i], points[(i + 1) % count]) < 0)) {
		++i;
	}
	if (i == count) {
		r_pieces.push_back(std::move(p_polygon));
		return true;
	}
	// Collected apart from the result, so that a polygon that fails halfway adds nothing to it,
	// and merging never touches the pieces of other polygons.
	Polygons pieces;
	if (!triangulate_ears(p_polygon, pieces)) {
		return false;
	}
	for (size_t piece = 0; piece < pieces.size(); ++piece) {
		while (merge_with_neighbor(pieces, piece)) {
		}
	}
	std::move(pieces.begin(), pieces.end(), std::back_inserter(r_pieces));
	return true;
}

bool TriangulatorPartition::partition_convex(Polygons p_polygons, Polygons &r_pieces) {
	// The polygons are the function's own copy, which the steps may change and empty. The first
	// failure stops the rest.
	return remove_holes(p_polygons) && std::all_of(p_polygons.begin(), p_polygons.end(), [&](TriangulatorPoly &p_polygon) {
		return partition_convex_polygon(p_polygon, r_pieces);
	});
}
