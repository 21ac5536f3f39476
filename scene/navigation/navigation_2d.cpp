/*
 * Keeps the registered polygons joined in a graph and finds the place on them that is nearest to a
 * point. Registering transforms and rounds the corners once and keeps just their cell keys, so
 * that corners which nearly meet become one and the graph can join their edges. A move therefore
 * takes the polygons out and builds them anew. The public methods take the mutex, and the private
 * ones rely on its being held.
 */
#include "scene/navigation/navigation_2d.h"

#include "core/geometry/geometry.h"
#include "core/object/class_db.h"

// In units. Most corners are meant to lie on the border of two cells: by rounding they lie before it or behind it.
static constexpr float ROUNDING = 0.01f;

// A cell is as large as a unit, and its key holds its two numbers.
uint64_t Navigation2D::_get_cell_key(const Vector2 &p_point) {
	const auto get_cell = [](float p_coordinate) {
		constexpr float LIMIT = 2147483520.0f; // the greatest that an int holds
		// 2.995 falls into cell 3, and 2.98 into cell 2. The clamp is needed because a float
		// outside the range of an int has no defined conversion; what isn't a number would pass
		// through it, and takes cell 0.
		const float cell = std::floor(p_coordinate + ROUNDING);
		return std::isnan(cell) ? 0 : uint32_t(int32_t(CLAMP(cell, -LIMIT, LIMIT)));
	};
	// The point (-1, 2) gives 0x00000002FFFFFFFF. The cells are unsigned by now, so that a
	// negative x doesn't spill into the half of y.
	return uint64_t(get_cell(p_point.y)) << 32 | get_cell(p_point.x);
}

int Navigation2D::navpoly_add(const Ref<NavigationPolygon> &p_mesh, const Transform2D &p_xform, Object *p_owner) {
	FAIL_IF_V(p_mesh.is_null(), -1);
	const MutexLock lock(mutex);
	const int id = next_id++;
	NavMesh &nm = navpoly_map[id];
	nm.owner = p_owner ? p_owner->get_instance_id() : 0;
	nm.transform = p_xform;
	nm.navigation_polygon = p_mesh;
	_navpoly_link(id);
	return id;
}

void Navigation2D::navpoly_set_transform(int p_id, const Transform2D &p_xform) {
	const MutexLock lock(mutex);
	FAIL_IF(!navpoly_map.has(p_id));
	NavMesh &nm = navpoly_map[p_id];
	if (nm.transform != p_xform) {
		_navpoly_unlink(p_id);
		nm.transform = p_xform;
		_navpoly_link(p_id);
	}
}

void Navigation2D::navpoly_remove(int p_id) {
	// Goes when the lock has been left: somebody may hear of its end.
	Ref<NavigationPolygon> navigation_polygon;
	const MutexLock lock(mutex);
	FAIL_IF(!navpoly_map.has(p_id));
	navigation_polygon = navpoly_map[p_id].navigation_polygon;
	// The graph points into these polygons, so they have to leave it before they are erased.
	_navpoly_unlink(p_id);
	navpoly_map.erase(p_id);
}

void Navigation2D::_navpoly_link(int p_id) {
	NavMesh &nm = navpoly_map[p_id];
	const PoolVector<Vector2> vertices = nm.navigation_polygon->get_vertices();
	if (vertices.empty()) {
		return;
	}
	const PoolVector<Vector2>::Read read = vertices.read();
	for (int i = 0; i < nm.navigation_polygon->get_polygon_count(); ++i) {
		const Vector<int> indices = nm.navigation_polygon->get_polygon(i);
		const bool valid = std::all_of(indices.begin(), indices.end(), [&](int p_idx) { return p_idx >= 0 && p_idx < vertices.size(); });
		CONTINUE_IF(!valid);
		Polygon polygon;
		float winding = 0;
		for (int j = 0; j < indices.size(); ++j) {
			const Vector2 point = nm.transform.xform(read[indices[j]]);
			const Vector2 next = nm.transform.xform(read[indices[(j + 1) % indices.size()]]);
			polygon.edges.push_back({ _get_cell_key(point) });
			// The sum is twice the area, with a sign: the square (0,0), (1,0), (1,1), (0,1) gives
			// -2 and isn't clockwise. It is taken after the transform, since a mirroring one
			// reverses the order.
			winding += (next.x - point.x) * (next.y + point.y);
		}
		polygon.clockwise = winding > 0;
		nm.polygons.push_back(polygon);
	}
	// Joined when the list is complete: the graph keeps pointers, and a growing list could move
	// its polygons.
	for (Polygon &polygon : nm.polygons) {
		graph.join(&polygon);
	}
	nm.linked = true;
}

void Navigation2D::_navpoly_unlink(int p_id) {
	NavMesh &nm = navpoly_map[p_id];
	FAIL_IF(!nm.linked);
	for (Polygon &polygon : nm.polygons) {
		graph.part(&polygon);
	}
	nm.polygons.clear();
	nm.linked = false;
}

Vector2 Navigation2D::_get_closest_on_edge(const Polygon &p_polygon, int p_edge, const Vector2 &p_to) {
	return Geometry::get_closest_point_to_segment_2d(p_to, _get_corner(p_polygon, p_edge), _get_edge_end(p_polygon, p_edge));
}

// Its borders belong to it, and so do the lines between the triangles that it is cut into.
bool Navigation2D::_has_point(const Polygon &p_polygon, const Vector2 &p_point) {
	// A fan of triangles from corner 0, which fits convex polygons. In (0,0), (2,0), (0,2) the
	// point (1,0) gives the products 0, 2 and 2, and the zero counts for either side.
	for (int i = 2; i < p_polygon.get_edge_count(); ++i) {
		const Vector2 a = _get_corner(p_polygon, 0) - p_point, b = _get_corner(p_polygon, i - 1) - p_point,
					  c = _get_corner(p_polygon, i) - p_point;
		const float ab = a.cross(b), bc = b.cross(c), ca = c.cross(a);
		const bool is_on_left = ab >= 0 && bc >= 0 && ca >= 0, is_on_right = ab <= 0 && bc <= 0 && ca <= 0;
		// Both when the triangle has no area.
		if (is_on_left != is_on_right) {
			return true;
		}
	}
	return false;
}

// A point inside a polygon is taken as it is, otherwise the nearest point of an edge. The polygon
// met first wins a tie.
Navigation2D::Place Navigation2D::_find_place(const Vector2 &p_point, Measure p_measure) {
	for (auto &[id, nm] : navpoly_map) {
		for (Polygon &polygon : nm.polygons) {
			if (_has_point(polygon, p_point)) {
				return { p_point, nm.owner, &polygon };
			}
		}
	}
	Place place;
	// Squared distances reach this limit at 1e10 units, plain ones at 1e20.
	float closest_distance = 1e20f;
	for (auto &[id, nm] : navpoly_map) {
		for (Polygon &polygon : nm.polygons) {
			for (int i = 0; i < polygon.get_edge_count(); ++i) {
				const Vector2 closest = _get_closest_on_edge(polygon, i, p_point);
				const float distance = (closest.*p_measure)(p_point);
				if (distance < closest_distance) {
					closest_distance = distance;
					place = { closest, nm.owner, &polygon };
				}
			}
		}
	}
	return place;
}

Vector2 Navigation2D::get_closest_point(const Vector2 &p_to_point) {
	const MutexLock lock(mutex);
	return _find_place(p_to_point).point;
}

Object *Navigation2D::get_closest_point_owner(const Vector2 &p_to_point) {
	const MutexLock lock(mutex);
	// The owner is kept as an id, so that one freed in the meantime isn't reached through a stale
	// pointer.
	return ObjectDB::get_instance(_find_place(p_to_point).owner);
}

void Navigation2D::_bind_methods() {
	// The last values are the defaults for scripts: no owner here, and an optimized path below.
	ClassDB::bind_method({ "navpoly_add", "mesh", "xform", "owner" }, &Navigation2D::navpoly_add, Variant());
	ClassDB::bind_method({ "navpoly_set_transform", "id", "xform" }, &Navigation2D::navpoly_set_transform);
	ClassDB::bind_method({ "navpoly_remove", "id" }, &Navigation2D::navpoly_remove);
	ClassDB::bind_method({ "get_simple_path", "start", "end", "optimize" }, &Navigation2D::get_simple_path, true);
	ClassDB::bind_method({ "get_closest_point", "to_point" }, &Navigation2D::get_closest_point);
	ClassDB::bind_method({ "get_closest_point_owner", "to_point" }, &Navigation2D::get_closest_point_owner);
}
