// A* from the polygon of the start to that of the end; then, from the end back to the start, a funnel that is narrowed until a corner is in
// the way.
#include "core/geometry/geometry.h"
#include "scene/3d/navigation.h"

// In units; nearer points are the same.
static constexpr double SAME_PLACE = 1e-5;

Vector3 Navigation::_get_closest_entry(const Polygon &p_polygon, int p_edge, const Vector3 &p_to) {
	return Geometry::get_closest_point_to_segment(p_to, _get_corner(p_polygon, p_edge), _get_cell_vertex(p_polygon.get_edge_end(p_edge)));
}

// Whether there is a way. It stands in the polygons then, from the end back.
bool Navigation::_search(Polygon *p_begin, const Place &p_end, const Vector3 &p_begin_point) {
	_visit_polygons([](Polygon &p_polygon, const NavMesh &) { p_polygon.prev_edge = -1; });
	LocalVector<Polygon *> open;
	const auto open_neighbors = [&](const Polygon &p_polygon, const Vector3 &p_from, float p_distance, bool p_is_first) {
		for (int i = 0; i < p_polygon.get_edge_count(); ++i) {
			Polygon *neighbor = p_polygon.edges[i].neighbor;
			if (!neighbor) {
				continue;
			}
			const Vector3 entry = _get_closest_entry(p_polygon, i, p_from);
			const float distance = p_from.distance_to(entry) + p_distance;
			const bool is_new = p_is_first || neighbor->prev_edge == -1;
			if (is_new || neighbor->distance > distance) {
				neighbor->prev_edge = p_polygon.edges[i].neighbor_edge;
				neighbor->distance = distance;
				neighbor->entry = entry;
			}
			if (is_new) {
				open.push_back(neighbor);
			}
		}
	};
	open_neighbors(*p_begin, p_begin_point, 0, true);
	while (!open.empty()) {
		uint32_t best = 0;
		float best_cost = 1e30f;
		for (uint32_t i = 0; i < open.size(); ++i) {
			const float cost = open[i]->distance + open[i]->entry.distance_to(p_end.point);
			if (cost < best_cost) {
				best = i;
				best_cost = cost;
			}
		}
		const Polygon *polygon = open[best];
		if (polygon == p_end.polygon) {
			return true;
		}
		open_neighbors(*polygon, polygon->entry, polygon->distance, false);
		open.remove(best);
	}
	return false;
}

PoolVector3Array Navigation::get_simple_path(const Vector3 &p_start, const Vector3 &p_end, bool p_optimize) {
	const MutexLock lock(mutex);
	const Place begin = _find_place(p_start), end = _find_place(p_end);
	Vector<Vector3> path;
	if (!begin.polygon || !end.polygon) {
		return PoolVector3Array();
	}
	path.push_back(end.point);
	if (begin.polygon == end.polygon) {
		path.push_back(begin.point);
	} else if (!_search(begin.polygon, end, begin.point)) {
		return PoolVector3Array();
	} else if (p_optimize) {
		_pull_tight(begin, end, path);
	} else {
		for (const Polygon *polygon = end.polygon; polygon != begin.polygon; polygon = polygon->edges[polygon->prev_edge].neighbor) {
			path.push_back(polygon->entry);
		}
		path.push_back(begin.point);
	}
	path.invert();
	PoolVector3Array result;
	for (const Vector3 &point : path) {
		result.push_back(point);
	}
	return result;
}

void Navigation::_pull_tight(const Place &p_begin, const Place &p_end, Vector<Vector3> &r_path) const {
	struct Side {
		Vector3 point;
		const Polygon *polygon;
	};
	Side apex{ p_end.point, p_end.polygon }, left = apex, right = apex;
	// Above 0 when the third point lies to the left of the way from the first to the second.
	const auto get_side = [&](const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_point) {
		return (p_from - p_point).cross(p_from - p_to).dot(up_vector);
	};
	// Where the apex lies on an edge, the funnel begins as wide as that: neither side has passed the other.
	const auto is_half_turn = [&](const Vector3 &p_a, const Vector3 &p_b) {
		const Vector3 to_a = p_a - apex.point, to_b = p_b - apex.point;
		return std::abs(to_a.cross(to_b).dot(up_vector)) < to_a.dot(to_b) * -1e-5f;
	};
	const Polygon *polygon = p_end.polygon;
	const auto turn_at = [&](const Side &p_corner) {
		_clip_path(r_path, apex.polygon, p_corner.point, p_corner.polygon);
		polygon = p_corner.polygon;
		apex = left = right = Side(p_corner);
		if (r_path[r_path.size() - 1] != apex.point) {
			r_path.push_back(apex.point);
		}
	};
	while (polygon) {
		Vector3 next_left = p_begin.point, next_right = p_begin.point;
		if (polygon != p_begin.polygon) {
			next_left = _get_corner(*polygon, polygon->prev_edge);
			next_right = _get_cell_vertex(polygon->get_edge_end(polygon->prev_edge));
			if (polygon->clockwise) {
				std::swap(next_left, next_right);
			}
		}
		bool has_turned = false;
		if (get_side(apex.point, left.point, next_left) >= 0) {
			if (left.point == apex.point || get_side(apex.point, next_left, right.point) > 0 || is_half_turn(next_left, right.point)) {
				left = { next_left, polygon };
			} else {
				turn_at(right);
				has_turned = true;
			}
		}
		if (!has_turned && get_side(apex.point, right.point, next_right) <= 0) {
			if (right.point == apex.point || get_side(apex.point, next_right, left.point) < 0 || is_half_turn(next_right, left.point)) {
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
	if (r_path[r_path.size() - 1] != p_begin.point) {
		r_path.push_back(p_begin.point);
	}
}

// Adds where the way to the next corner crosses edges, so that it follows the height of the ground.
void Navigation::_clip_path(Vector<Vector3> &r_path, const Polygon *p_from, const Vector3 &p_to, const Polygon *p_to_polygon) const {
	const Vector3 from = r_path[r_path.size() - 1];
	const Vector3 normal = (from - p_to).cross(up_vector);
	if (from.distance_to(p_to) < SAME_PLACE || normal == Vector3()) {
		return;
	}
	const Plane cut(from, normal.normalized());
	while (p_from != p_to_polygon) {
		const Vector3 a = _get_corner(*p_from, p_from->prev_edge), b = _get_cell_vertex(p_from->get_edge_end(p_from->prev_edge));
		p_from = p_from->edges[p_from->prev_edge].neighbor;
		FAIL_IF(!p_from);
		Vector3 point;
		if (a.distance_to(b) > SAME_PLACE && cut.intersects_segment(a, b, &point) && point.distance_to(p_to) > SAME_PLACE &&
				point.distance_to(r_path[r_path.size() - 1]) > SAME_PLACE) {
			r_path.push_back(point);
		}
	}
}
