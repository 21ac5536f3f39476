/*
 * Keeps the registered meshes and answers which point on them is nearest. Registering a mesh turns
 * its corners into keys of grid cells and joins its polygons to the graph, where equal keys make
 * an edge shared; moving or removing it takes them out again first. Questions go through the
 * polygons of the meshes, cut into triangles whose corners are rebuilt from the keys. The public
 * methods here take the lock, and the private helpers rely on their caller to hold it.
 */
#include "scene/3d/navigation.h"

#include "core/geometry/geometry.h"
#include "core/object/class_db.h"

// Cells are numbered; a key holds the low bits of the three numbers.
static constexpr int BITS_X = 21, BITS_Y = 22, BITS_Z = 21;

// In units. Most corners are meant to lie on the border of two cells: by rounding they lie before it or behind it. Far out, by more.
static float _get_rounding(float p_coordinate) { return MAX(0.00009f, std::abs(p_coordinate) * 0x1p-22f); }

// The three numbers fill 64 bits. On x and z, 21 bits with a sign reach about 10485 units either
// way, and on y twice as far; beyond that the numbers wrap, and distant places share a key.
uint64_t Navigation::_get_cell_key(const Vector3 &p_point) {
	const auto get_cell = [](float p_coordinate, int p_bits) {
		constexpr float LIMIT = 2147483520.0f; // the greatest that an int holds
		// A corner meant for 0.03 may arrive as 0.0299999. With the rounding added it still falls
		// into cell 3 and not into cell 2, where it would miss its neighbor.
		const float cell = std::floor((p_coordinate + _get_rounding(p_coordinate)) / CELL_SIZE);
		// Limited before the conversion, which is undefined for what doesn't fit. The mask keeps
		// the low bits of negative numbers too: cell -1 becomes all ones.
		return std::isnan(cell) ? 0 : uint64_t(int64_t(CLAMP(cell, -LIMIT, LIMIT))) & ((uint64_t(1) << p_bits) - 1);
	};
	return get_cell(p_point.x, BITS_X) | get_cell(p_point.y, BITS_Y) << BITS_X | get_cell(p_point.z, BITS_Z) << (BITS_X + BITS_Y);
}

// Gives the lower corner of the cell, not its middle: cell 3 is at 0.03.
Vector3 Navigation::_get_cell_vertex(uint64_t p_key) {
	// To the top and back, for the sign.
	const auto get_coordinate = [&](int p_begin, int p_bits) {
		// For y this shifts 21 to the left and 42 back, which drops the other numbers and repeats
		// the sign bit. All ones come back as -1, so as -0.01.
		return float(int64_t(p_key << (64 - p_begin - p_bits)) >> (64 - p_bits)) * CELL_SIZE;
	};
	return Vector3(get_coordinate(0, BITS_X), get_coordinate(BITS_X, BITS_Y), get_coordinate(BITS_X + BITS_Y, BITS_Z));
}

int Navigation::navmesh_add(const Ref<NavigationMesh> &p_mesh, const Transform &p_xform, Object *p_owner) {
	const MutexLock lock(mutex);
	const int id = next_id++;
	// Filled in its place in the map, as the graph gets pointers to the polygons inside it.
	NavMesh &mesh = navmesh_map[id];
	mesh.owner = p_owner ? p_owner->get_instance_id() : 0;
	mesh.xform = p_xform;
	mesh.navmesh = p_mesh;
	_link(mesh);
	return id;
}

void Navigation::navmesh_set_transform(int p_id, const Transform &p_xform) {
	const MutexLock lock(mutex);
	FAIL_IF(!navmesh_map.has(p_id));
	NavMesh &mesh = navmesh_map[p_id];
	if (mesh.xform != p_xform) {
		// Has to come before `_link`, which only adds polygons and would keep the old ones beside
		// the new.
		_unlink(mesh);
		mesh.xform = p_xform;
		_link(mesh);
	}
}

void Navigation::navmesh_remove(int p_id) {
	// Goes when the lock has been left: somebody may hear of its end.
	Ref<NavigationMesh> navmesh;
	const MutexLock lock(mutex);
	FAIL_IF(!navmesh_map.has(p_id), "Trying to remove nonexisting navmesh with id: " + itos(p_id));
	navmesh = navmesh_map[p_id].navmesh;
	// Before the erasing, so that no neighbor is left with a pointer to a polygon that is gone.
	_unlink(navmesh_map[p_id]);
	navmesh_map.erase(p_id);
}

void Navigation::_link(NavMesh &r_mesh) {
	// The record stays registered all the same, but without polygons.
	FAIL_IF(r_mesh.navmesh.is_null());
	const PoolVector<Vector3> vertices = r_mesh.navmesh->get_vertices();
	const PoolVector<Vector3>::Read read = vertices.read();
	for (int i = 0; i < r_mesh.navmesh->get_polygon_count(); ++i) {
		const Vector<int> indices = r_mesh.navmesh->get_polygon(i);
		Polygon polygon;
		Vector3 first, last;
		float winding = 0;
		bool is_valid = true;
		for (int j = 0; j < indices.size() && is_valid; ++j) {
			// One bad index drops the whole polygon, not just the corner.
			is_valid = indices[j] >= 0 && indices[j] < vertices.size();
			if (is_valid) {
				const Vector3 point = r_mesh.xform.xform(read[indices[j]]);
				polygon.edges.push_back({ _get_cell_key(point) });
				if (j >= 2) {
					// Adds up the turns over each three corners in a row; `first` is the last but
					// one, not the polygon's first. With up as (0, 1, 0), the corners (0, 0, 0),
					// (0, 0, 1), (1, 0, 0) give 1, so clockwise. The path search picks the left
					// and right end of an edge by this.
					winding += up_vector.dot((last - first).cross(point - first));
				}
				first = j == 0 ? point : last;
				last = point;
			}
		}
		CONTINUE_IF(!is_valid);
		polygon.clockwise = winding > 0;
		r_mesh.polygons.push_back(polygon);
	}
	AABB bounds;
	bool has_corner = false;
	for (Polygon &polygon : r_mesh.polygons) {
		// Joined in a second loop, once the list is complete: while it grows, its polygons may
		// move in memory, and the graph holds pointers to them.
		graph.join(&polygon);
		for (int i = 0; i < polygon.get_edge_count(); ++i) {
			const Vector3 corner = _get_corner(polygon, i);
			// The first corner starts the box, as an empty one would draw in the origin. These are
			// the rounded corners, the same that the searches use.
			bounds = has_corner ? bounds.expand(corner) : AABB(corner, Vector3());
			has_corner = true;
		}
	}
	r_mesh.bounds = bounds.grow(CELL_SIZE);
}

void Navigation::_unlink(NavMesh &r_mesh) {
	for (Polygon &polygon : r_mesh.polygons) {
		// The graph has to let go of the polygons before the list frees them.
		graph.part(&polygon);
	}
	r_mesh.polygons.clear();
}

// A fan around corner 0: five corners give (0, 1, 2), (0, 2, 3) and (0, 3, 4). This covers convex
// polygons; fewer than three corners give nothing.
template <typename Visit>
void Navigation::_visit_triangles(const Polygon &p_polygon, Visit p_visit) {
	for (int i = 2; i < p_polygon.get_edge_count(); ++i) {
		p_visit(Face3(_get_corner(p_polygon, 0), _get_corner(p_polygon, i - 1), _get_corner(p_polygon, i)));
	}
}

Navigation::Place Navigation::_find_place(const Vector3 &p_point) {
	Place place;
	for (auto &[id, mesh] : navmesh_map) {
		const Vector3 begin = mesh.bounds.position, end = mesh.bounds.get_end();
		const Vector3 nearest(CLAMP(p_point.x, begin.x, end.x), CLAMP(p_point.y, begin.y, end.y), CLAMP(p_point.z, begin.z, end.z));
		// Nothing in the box can be nearer than the box itself, so a mesh further off than the
		// best place so far is passed over.
		if (nearest.distance_to(p_point) > place.distance) {
			continue;
		}
		for (Polygon &polygon : mesh.polygons) {
			_visit_triangles(polygon, [&, owner = mesh.owner](const Face3 &p_face) {
				const Vector3 point = p_face.get_closest_point_to(p_point);
				const float distance = point.distance_to(p_point);
				// Of places equally near, the first one found stays.
				if (distance < place.distance) {
					place = { point, p_face.get_plane().normal, owner, &polygon, distance };
				}
			});
		}
	}
	return place;
}

// Without a polygon to find, the point and the normal are those of an untouched `Place`, so zero.
Vector3 Navigation::get_closest_point(const Vector3 &p_to_point) {
	const MutexLock lock(mutex);
	return _find_place(p_to_point).point;
}

Vector3 Navigation::get_closest_point_normal(const Vector3 &p_to_point) {
	const MutexLock lock(mutex);
	return _find_place(p_to_point).normal;
}

Object *Navigation::get_closest_point_owner(const Vector3 &p_to_point) {
	const MutexLock lock(mutex);
	// Only an id is kept, so an owner that has been freed is looked up in vain instead of being
	// reached through an old pointer.
	return ObjectDB::get_instance(_find_place(p_to_point).owner);
}

void Navigation::set_up_vector(const Vector3 &p_up) {
	const MutexLock lock(mutex);
	// The path search goes by the new vector at once, while polygons that are already linked keep
	// the winding found with the old one.
	up_vector = p_up;
}

Vector3 Navigation::get_closest_point_to_segment(const Vector3 &p_start, const Vector3 &p_end, bool p_use_collision) {
	const MutexLock lock(mutex);
	// Starting as met turns the search along the edges off from the beginning. If nothing is hit
	// then, the answer is the zero vector.
	bool is_met = p_use_collision;
	Vector3 closest;
	float closest_distance = 1e20f;
	_visit_polygons([&](const Polygon &p_polygon, const NavMesh &) {
		_visit_triangles(p_polygon, [&](const Face3 &p_face) {
			Vector3 point;
			if (p_face.intersects_segment(p_start, p_end, &point)) {
				const float distance = p_start.distance_to(point);
				// The first hit replaces whatever an edge has given, even if that was nearer:
				// distances to edges are measured from the segment, those of hits from its start.
				// After that the hit nearest to the start wins.
				if (!is_met || distance < closest_distance) {
					closest = point;
					closest_distance = distance;
					is_met = true;
				}
			}
		});
		// Edges count only until something is hit, in this polygon or an earlier one.
		for (int i = 0; i < p_polygon.get_edge_count() && !is_met; ++i) {
			Vector3 on_segment, on_edge;
			Geometry::get_closest_points_between_segments(
					p_start, p_end, _get_corner(p_polygon, i), _get_cell_vertex(p_polygon.get_edge_end(i)), on_segment, on_edge);
			const float distance = on_segment.distance_to(on_edge);
			if (distance < closest_distance) {
				closest = on_edge;
				closest_distance = distance;
			}
		}
	});
	return closest;
}

void Navigation::_bind_methods() {
	// The value after the method is the default for the last argument, so scripts may leave out
	// the owner.
	ClassDB::bind_method({ "navmesh_add", "mesh", "xform", "owner" }, &Navigation::navmesh_add, Variant());
	ClassDB::bind_method({ "navmesh_set_transform", "id", "xform" }, &Navigation::navmesh_set_transform);
	ClassDB::bind_method({ "navmesh_remove", "id" }, &Navigation::navmesh_remove);
	ClassDB::bind_method({ "get_simple_path", "start", "end", "optimize" }, &Navigation::get_simple_path, true);
	ClassDB::bind_method(
			{ "get_closest_point_to_segment", "start", "end", "use_collision" }, &Navigation::get_closest_point_to_segment, false);
	ClassDB::bind_method({ "get_closest_point", "to_point" }, &Navigation::get_closest_point);
	ClassDB::bind_method({ "get_closest_point_normal", "to_point" }, &Navigation::get_closest_point_normal);
	ClassDB::bind_method({ "get_closest_point_owner", "to_point" }, &Navigation::get_closest_point_owner);
	ClassDB::bind_method({ "set_up_vector", "up" }, &Navigation::set_up_vector);
	ClassDB::bind_method({ "get_up_vector" }, &Navigation::get_up_vector);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "up_vector"), "set_up_vector", "get_up_vector");
}
