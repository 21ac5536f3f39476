// The nearest polygons first, from the start until the end is reached; then, from the end back to the start, a funnel that is narrowed
// until a corner is in the way.
#include "scene/navigation/navigation_2d.h"

// Whether there is a way. It stands in the polygons then, from the end back.
bool Navigation2D::_search(const Polygon &p_begin, const Polygon &p_end, const Vector2 &p_start) {
	for (auto &[id, nm] : navpoly_map) {
		for (Polygon &polygon : nm.polygons) {
			// -1 means not met yet. The start polygon keeps it too, so the search may enter it
			// again; the walks back stop there before they read its marks.
			polygon.prev_edge = -1;
		}
	}
	LocalVector<Polygon *> open;
	const auto enter = [](Polygon &r_polygon, int p_edge, const Vector2 &p_entry, float p_distance) {
		r_polygon.prev_edge = p_edge;
		r_polygon.entry = p_entry;
		r_polygon.distance = p_distance;
		float way_out = 1e30f;
		for (int i = 0; i < r_polygon.get_edge_count(); ++i) {
			if (r_polygon.edges[i].neighbor) {
				way_out = MIN(way_out, p_entry.distance_to(_get_closest_on_edge(r_polygon, i, p_entry)));
			}
		}
		r_polygon.cost = p_distance + way_out;
	};

	// Of several edges to the same neighbor the last one counts here.
	bool is_reached = false;
	for (int i = 0; i < p_begin.get_edge_count(); ++i) {
		if (Polygon *neighbor = p_begin.edges[i].neighbor) {
			const Vector2 entry = _get_closest_on_edge(p_begin, i, p_start);
			enter(*neighbor, p_begin.edges[i].neighbor_edge, entry, p_start.distance_to(entry));
			open.push_back(neighbor);
			is_reached |= neighbor == &p_end;
		}
	}
	while (!is_reached) {
		uint32_t best = open.size();
		float best_cost = 1e30f;
		for (uint32_t i = 0; i < open.size(); ++i) {
			if (open[i]->cost < best_cost) {
				best = i;
				best_cost = open[i]->cost;
			}
		}
		// With an empty list, whatever is joined to the start has been tried.
		if (best == open.size()) {
			return false;
		}
		const Polygon &polygon = *open[best];
		for (int i = 0; i < polygon.get_edge_count() && !is_reached; ++i) {
			Polygon *neighbor = polygon.edges[i].neighbor;
			if (!neighbor) {
				continue;
			}
			// The way goes to the nearest point of the edge: from (0,0) with 4 behind it, an edge
			// from (3,-1) to (3,5) is entered at (3,0) with distance 7.
			const Vector2 entry = _get_closest_on_edge(polygon, i, polygon.entry);
			const float distance = polygon.entry.distance_to(entry) + polygon.distance;
			const bool is_new = neighbor->prev_edge == -1;
			if (is_new || distance < neighbor->distance) {
				enter(*neighbor, polygon.edges[i].neighbor_edge, entry, distance);
			}
			// A polygon joins the list when it is first met; a shorter way found later just renews
			// its marks. Meeting the end stops the search at once.
			if (is_new) {
				open.push_back(neighbor);
				is_reached = neighbor == &p_end;
			}
		}
		// New polygons were added behind, so `best` is still the place of this one.
		open.remove(best);
	}
	return true;
}

// Walks from the end to the start and keeps two sides, between which the apex sees straight
// through the edges passed so far. When one side would cross the other, the other's corner becomes
// a point of the path and the new apex. The caller sees to both ends.
void Navigation2D::_pull_tight(const Place &p_begin, const Place &p_end, Vector<Vector2> &r_path) {
	struct Side {
		Vector2 point;
		const Polygon *polygon;
	};
	const Polygon *polygon = p_end.polygon;
	Vector2 apex = p_end.point;
	Side left{ apex, polygon }, right = left;
	const auto turn_at = [&](const Side &p_corner) {
		// Back to the polygon where the corner was met, so that the edges after it are looked at
		// again from the new apex.
		polygon = p_corner.polygon;
		apex = p_corner.point;
		left = right = Side(p_corner);
		if (r_path.empty() || !r_path[r_path.size() - 1].is_equal_approx(apex)) {
			r_path.push_back(apex);
		}
	};
	// Where the apex lies on an edge, the funnel begins as wide as that: neither side has passed the other.
	const auto is_half_turn = [&](const Vector2 &p_a, const Vector2 &p_b) {
		const Vector2 to_a = p_a - apex, to_b = p_b - apex;
		// The apex (1,0) between (0,0) and (2,0) gives a cross of 0 and a dot of -1, and 0 <
		// 0.00001 holds. The bound grows with the lengths.
		return std::abs(to_a.cross(to_b)) < to_a.dot(to_b) * -1e-5f;
	};
	while (polygon) {
		// In the start polygon both sides meet in the start itself, which closes the funnel and
		// forces a turn if a corner is still in the way.
		Vector2 next_left = p_begin.point, next_right = p_begin.point;
		if (polygon != p_begin.polygon) {
			next_left = _get_corner(*polygon, polygon->prev_edge);
			next_right = _get_edge_end(*polygon, polygon->prev_edge);
			if (polygon->clockwise) {
				std::swap(next_left, next_right);
			}
		}
		bool has_turned = false;
		// Not negative when the new point narrows the funnel. With apex (0,0), left (1,-1) and
		// right (1,1), the point (2,-1) gives 1 and becomes the left side; (1,2) gives 3 but lies
		// past the right side, so the path turns at (1,1).
		if ((apex - next_left).cross(left.point - next_left) >= 0) {
			if (left.point.is_equal_approx(apex) || (apex - right.point).cross(next_left - right.point) > 0 ||
					is_half_turn(next_left, right.point)) {
				left = { next_left, polygon };
			} else {
				turn_at(right);
				has_turned = true;
			}
		}
		// After a turn `next_right` belongs to a polygon that the walk has gone back from.
		if (!has_turned && (apex - next_right).cross(right.point - next_right) <= 0) {
			if (right.point.is_equal_approx(apex) || (apex - left.point).cross(next_right - left.point) < 0 ||
					is_half_turn(next_right, left.point)) {
				right = { next_right, polygon };
			} else {
				turn_at(left);
			}
		}
		if (polygon == p_begin.polygon) {
			break;
		}
		polygon = polygon->edges[polygon->prev_edge].neighbor;
	}
}

// Ends the path exactly there, with one point where it was about to.
static void finish_at(const Vector2 &p_point, bool p_may_replace, Vector<Vector2> &r_path) {
	const int last = r_path.size() - 1;
	if (p_may_replace && r_path[last].is_equal_approx(p_point)) {
		r_path.ptrw()[last] = p_point;
	} else {
		r_path.push_back(p_point);
	}
}

Vector<Vector2> Navigation2D::get_simple_path(const Vector2 &p_start, const Vector2 &p_end, bool p_optimize) {
	const MutexLock lock(mutex);
	const Place begin = _find_place(p_start, &Vector2::distance_to), end = _find_place(p_end, &Vector2::distance_to);
	Vector<Vector2> path;
	if (!begin.polygon || !end.polygon) {
		return path;
	}
	if (begin.polygon == end.polygon) {
		return { begin.point, end.point };
	}
	if (!_search(*begin.polygon, *end.polygon, p_start)) {
		return path;
	}
	if (p_optimize) {
		_pull_tight(begin, end, path);
	} else {
		for (const Polygon *polygon = end.polygon; polygon != begin.polygon; polygon = polygon->edges[polygon->prev_edge].neighbor) {
			path.push_back((_get_corner(*polygon, polygon->prev_edge) + _get_edge_end(*polygon, polygon->prev_edge)) * 0.5f);
		}
	}
	finish_at(begin.point, !path.empty(), path);
	path.invert();
	// A path of one point holds just the start, which must not be replaced: even where both ends
	// meet, two points come back.
	finish_at(end.point, path.size() > 1, path);
	return path;
}
