/*
 * Finds ways through an area bounded by walls, using a graph of points that see each other. setup
 * or _set_data fills points and walls and picks a place outside; the queries then only read them.
 * Whether a place is inside is told by counting the walls between it and the outside place.
 * _is_in_sight joins that count with a look for walls in the way; setup links the points with it,
 * and find_path ties both ends to them before it searches by least cost. Places may point into the
 * set of walls, so they last only until the walls change.
 */
#include "scene/worlds/polygon_path_finder.h"

#include "core/containers/local_vector.h"
#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "core/text/print_string.h"

// Whoever goes there from inside crosses an odd number of walls. Not straight behind the corner, where walls may point to.
void PolygonPathFinder::_find_outside_point() {
	// The largest x and the largest y are taken separately, so the result lies beyond the points
	// in both directions. With a square from (0, 0) to (10, 10), x ends up between 30.451 and
	// about 40.655, y between 31.193 and about 43.734.
	for (int i = 0; i < points.size(); ++i) {
		const Vector2 &point = points[i].position;
		outside_point = i == 0 ? point : Vector2(MAX(outside_point.x, point.x), MAX(outside_point.y, point.y));
	}
	outside_point.x += 20.451 + 10.2039 * Math::random(0.0f, 1.0f);
	outside_point.y += 21.193 + 12.5412 * Math::random(0.0f, 1.0f);
}

void PolygonPathFinder::setup(const Vector<Vector2> &p_points, const Vector<int> &p_connections) {
	// Comes before the clearing, so an odd list leaves the finder as it was.
	FAIL_IF(p_connections.size() & 1);
	// Emptied first so that resize makes new points: old links and penalties are gone, and
	// penalties have to be set after setup.
	points.clear();
	edges.clear();
	bounds = Rect2();
	const int point_count = p_points.size();
	FAIL_IF(points.resize(point_count) != OK);
	Point *w = points.ptrw();
	for (int i = 0; i < point_count; ++i) {
		w[i].position = p_points[i];
		// An empty rectangle sits at the origin and would pull it in. Points (5, 5) and (8, 9)
		// give a position of (5, 5) and a size of (3, 4), not a box from (0, 0).
		if (i == 0) {
			bounds.position = p_points[i];
		} else {
			bounds.expand_to(p_points[i]);
		}
	}
	// Must precede the sight tests below, which count walls towards this point.
	_find_outside_point();

	for (int i = 0; i < p_connections.size(); i += 2) {
		// Edge sorts its ends, so 3, 0 and 0, 3 are one wall in the set. Were it kept twice, each
		// crossing would count double and the odd count would be lost.
		const Edge e(p_connections[i], p_connections[i + 1]);
		FAIL_INDEX(e.points[0], point_count);
		FAIL_INDEX(e.points[1], point_count);
		w[e.points[0]].connections.insert(e.points[1]);
		w[e.points[1]].connections.insert(e.points[0]);
		edges.insert(e);
	}
	// Only now are all the walls known that may block a view. Ends of a wall are linked already;
	// the other pairs are tested once and linked both ways. The work grows with the square of the
	// points times the walls.
	for (int i = 0; i < point_count; ++i) {
		for (int j = i + 1; j < point_count; ++j) {
			if (!edges.has(Edge(i, j)) && _is_in_sight(_get_place(i), _get_place(j))) {
				w[i].connections.insert(j);
				w[j].connections.insert(i);
			}
		}
	}
}

bool PolygonPathFinder::_is_crossed(const Edge &p_edge, const Vector2 &p_from, const Vector2 &p_to) const {
	return Geometry::segment_intersects_segment_2d(points[p_edge.points[0]].position, points[p_edge.points[1]].position, p_from, p_to);
}

bool PolygonPathFinder::is_point_inside(const Vector2 &p_point) const {
	int crosses = 0;
	// With the square from (0, 0) to (10, 10) and (35, 36) as outside point, the line from (5, 5)
	// crosses one wall: inside. From (-5, 5) it enters at (0, 8.875) and leaves through y = 10:
	// two walls, outside.
	for (const Edge &edge : edges) {
		crosses += _is_crossed(edge, p_point, outside_point);
	}
	return crosses & 1;
}

// Null when all are too far away.
const PolygonPathFinder::Edge *PolygonPathFinder::_find_closest_edge(const Vector2 &p_point, Vector2 &r_closest) const {
	const Edge *closest_edge = nullptr;
	float closest_dist = 1e20f;
	for (const Edge &edge : edges) {
		const Vector2 closest =
				Geometry::get_closest_point_to_segment_2d(p_point, points[edge.points[0]].position, points[edge.points[1]].position);
		const float distance = p_point.distance_squared_to(closest);
		// Distances are squared, so walls 1e10 or more away don't count. Of equally close walls
		// the first in the set's order wins. r_closest stays untouched when none is found.
		if (distance < closest_dist) {
			closest_dist = distance;
			closest_edge = &edge;
			r_closest = closest;
		}
	}
	return closest_edge;
}

// Whether the wall is met there already, so that it isn't in the way.
bool PolygonPathFinder::_begins_at(const Edge &p_edge, const Place &p_place) const {
	// A corner touches the walls it is an end of. A free place has the number -1, which no stored
	// wall has, so it touches none.
	if (p_place.point >= 0 || !p_place.edge) {
		return p_edge.has(p_place.point);
	}
	const Vector2 &position = p_place.position;
	const Vector2 closest =
			Geometry::get_closest_point_to_segment_2d(position, points[p_edge.points[0]].position, points[p_edge.points[1]].position);
	// A place moved onto a wall is rounded, and may be at a corner where other walls meet. The
	// tolerance grows with the coordinates: at (300, 200) it is 0.00501.
	return &p_edge == p_place.edge || position.distance_to(closest) < 1e-5 * (1 + std::abs(position.x) + std::abs(position.y));
}

// Whether one can go straight from one place to the other.
bool PolygonPathFinder::_is_in_sight(const Place &p_a, const Place &p_b) const {
	for (const Edge &edge : edges) {
		if (!_begins_at(edge, p_a) && !_begins_at(edge, p_b) && _is_crossed(edge, p_a.position, p_b.position)) {
			return false;
		}
	}
	// A way along a wall is allowed without the count, as a midpoint on the wall itself could come
	// out either way.
	const bool is_along_wall = (p_a.edge && (p_a.edge == p_b.edge || p_a.edge->has(p_b.point))) || (p_b.edge && p_b.edge->has(p_a.point));
	// Two free places were both found inside, and no wall lies between them. Other pairs need the
	// midpoint: in the outline (0, 0), (10, 0), (10, 10), (5, 5), (0, 10), nothing blocks (10, 10)
	// from (0, 10), but (5, 10) between them is outside.
	const bool is_surely_inside = p_a.point < 0 && !p_a.edge && p_b.point < 0 && !p_b.edge;
	// From a wall, it may go outside.
	return is_along_wall || is_surely_inside || p_a.position.is_equal_approx(p_b.position) ||
			is_point_inside(p_a.position * 0.5f + p_b.position * 0.5f);
}

PolygonPathFinder::Place PolygonPathFinder::_move_inside(const Vector2 &p_point) const {
	if (is_point_inside(p_point)) {
		return { p_point, -1, nullptr };
	}
	Place place;
	place.edge = _find_closest_edge(p_point, place.position);
	return place;
}

Vector<Vector2> PolygonPathFinder::find_path(const Vector2 &p_from, const Vector2 &p_to) const {
	const Place start = _move_inside(p_from), end = _move_inside(p_to);
	if (_is_in_sight(start, end)) {
		return { start.position, end.position };
	}

	struct Step {
		float distance = 0;
		// The point before it; the number of points for the start, and -1 for what hasn't been reached.
		int previous = -1;
		bool sees_end = false;
	};
	// One past the last point, so it can't be mistaken for a point when the way is followed back.
	const int start_idx = points.size();
	LocalVector<Step> steps;
	steps.resize(points.size());
	Set<int> open_list;
	for (int i = 0; i < points.size(); ++i) {
		steps[i] = Step();
		steps[i].sees_end = _is_in_sight(end, _get_place(i));
		if (_is_in_sight(start, _get_place(i))) {
			steps[i].distance = start.position.distance_to(points[i].position);
			steps[i].previous = start_idx;
			open_list.insert(i);
		}
	}

	// Ends, because each round takes one point off the list and a point gets on it only when first
	// reached.
	while (true) {
		int least_cost_point = -1;
		float least_cost = 1e30f;
		for (int i : open_list) {
			// The penalty changes the order of trying but is never added to the distance. A cost
			// of 1e30 or more is never picked, so such a penalty closes the point to ways.
			const float cost = steps[i].distance + points[i].position.distance_to(end.position) + points[i].penalty;
			if (cost < least_cost) {
				least_cost = cost;
				least_cost_point = i;
			}
		}
		if (least_cost_point < 0) {
			print_line("open list empty");
			return Vector<Vector2>();
		}

		const Step &step = steps[least_cost_point];
		const Vector2 &position = points[least_cost_point].position;
		for (int i : points[least_cost_point].connections) {
			const float distance = position.distance_to(points[i].position) + step.distance;
			if (steps[i].previous == -1) {
				open_list.insert(i);
			} else if (!(steps[i].distance > distance)) {
				// Not shorter than the way known already. Replacing only longer ones keeps the
				// chain of previous points free of circles.
				continue;
			}
			steps[i].previous = least_cost_point;
			steps[i].distance = distance;
		}
		if (step.sees_end) {
			// Gathered from the end backwards: if 7 was reached from 3, and 3 from the start, this
			// holds end, 7, 3, start until it is inverted.
			Vector<Vector2> path{ end.position };
			for (int i = least_cost_point; i != start_idx; i = steps[i].previous) {
				path.push_back(points[i].position);
			}
			path.push_back(start.position);
			path.invert();
			return path;
		}
		open_list.erase(least_cost_point);
	}
}

Vector2 PolygonPathFinder::get_closest_point(const Vector2 &p_point) const {
	Vector2 closest;
	const bool is_found = _find_closest_edge(p_point, closest);
	FAIL_IF_V(!is_found, Vector2(), "There is no wall.");
	return closest;
}

Vector<Vector2> PolygonPathFinder::get_intersections(const Vector2 &p_from, const Vector2 &p_to) const {
	Vector<Vector2> inters;
	for (const Edge &edge : edges) {
		Vector2 at;
		// At most one place for each wall, in the set's order of point numbers, not in order along
		// the line.
		if (Geometry::segment_intersects_segment_2d(points[edge.points[0]].position, points[edge.points[1]].position, p_from, p_to, &at)) {
			inters.push_back(at);
		}
	}
	return inters;
}

void PolygonPathFinder::set_point_penalty(int p_point, float p_penalty) {
	FAIL_INDEX(p_point, points.size());
	points.write[p_point].penalty = p_penalty;
}

float PolygonPathFinder::get_point_penalty(int p_point) const {
	FAIL_INDEX_V(p_point, points.size(), 0);
	return points[p_point].penalty;
}

// Numbers that name no point are left out.
void PolygonPathFinder::_set_data(const Dictionary &p_data) {
	FAIL_IF(!p_data.has("points"));
	FAIL_IF(!p_data.has("connections"));
	FAIL_IF(!p_data.has("segments"));
	FAIL_IF(!p_data.has("bounds"));
	const PoolVector<Vector2> p = p_data.get("points", Variant());
	const Array c = p_data.get("connections", Variant());
	// One list of links for each point. The checks up to the clearing leave the old data in place
	// when they fail.
	FAIL_IF(c.size() != p.size());
	const PoolVector<int> segments = p_data.get("segments", Variant());
	const int sc = segments.size();
	FAIL_IF(sc & 1);

	const PoolVector<real_t> penalties = p_data.get("penalties", PoolVector<real_t>());
	points.clear();
	edges.clear();
	FAIL_IF(points.resize(p.size()) != OK);
	Point *w = points.ptrw();
	for (int i = 0; i < points.size(); ++i) {
		w[i].position = p[i];
		// Data without penalties, or with a different number of them, gives 0 throughout.
		w[i].penalty = penalties.size() == p.size() ? penalties[i] : 0;
		const PoolVector<int> connections = c[i];
		// Links are taken as saved, without new sight tests, which spares the slow part of setup.
		for (int connection : connections.read()) {
			if (connection >= 0 && connection < points.size()) {
				w[i].connections.insert(connection);
			}
		}
	}
	for (int i = 0; i < sc; i += 2) {
		const Edge edge(segments[i], segments[i + 1]);
		// The lower number comes first in an edge, so these two comparisons cover both ends.
		if (edge.points[0] >= 0 && edge.points[1] < points.size()) {
			edges.insert(edge);
		}
	}
	bounds = p_data.get("bounds", Rect2());
	// Not part of the saved data, so it is chosen anew from the loaded points.
	_find_outside_point();
}

Dictionary PolygonPathFinder::_get_data() const {
	PoolVector<Vector2> p;
	PoolVector<real_t> penalties;
	Array connections;
	for (const Point &point : points) {
		p.push_back(point.position);
		penalties.push_back(point.penalty);
		PoolVector<int> c;
		for (int connection : point.connections) {
			c.push_back(connection);
		}
		connections.push_back(c);
	}
	PoolVector<int> segments;
	for (const Edge &edge : edges) {
		segments.push_back(edge.points[0]);
		segments.push_back(edge.points[1]);
	}
	Dictionary d;
	d["bounds"] = bounds;
	d["points"] = p;
	d["penalties"] = penalties;
	d["connections"] = connections;
	d["segments"] = segments;
	return d;
}

void PolygonPathFinder::_bind_methods() {
	ClassDB::bind_method({ "setup", "points", "connections" }, &PolygonPathFinder::setup);
	ClassDB::bind_method({ "find_path", "from", "to" }, &PolygonPathFinder::find_path);
	ClassDB::bind_method({ "get_intersections", "from", "to" }, &PolygonPathFinder::get_intersections);
	ClassDB::bind_method({ "get_closest_point", "point" }, &PolygonPathFinder::get_closest_point);
	ClassDB::bind_method({ "is_point_inside", "point" }, &PolygonPathFinder::is_point_inside);
	ClassDB::bind_method({ "set_point_penalty", "idx", "penalty" }, &PolygonPathFinder::set_point_penalty);
	ClassDB::bind_method({ "get_point_penalty", "idx" }, &PolygonPathFinder::get_point_penalty);
	ClassDB::bind_method({ "get_bounds" }, &PolygonPathFinder::get_bounds);
	ClassDB::bind_method({ "_set_data" }, &PolygonPathFinder::_set_data);
	ClassDB::bind_method({ "_get_data" }, &PolygonPathFinder::_get_data);

	BIND_PROPERTY(
			PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
}
