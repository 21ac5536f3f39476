/*
 * Keeps polygons as lists of indices into one shared vertex array, and passes them to scripts and
 * storage as properties. Polygons come in one by one, as a whole array, or from the indexed
 * triangles of a mesh, which replace what was there. The indices are stored unchecked, so the code
 * that draws the outline tests them before it reads a vertex. That outline is found by counting
 * how many triangles have each edge, and it is kept once it has been made. The other numbers are
 * stored and registered here, and take no part in these steps.
 */
#include "scene/meshes/navigation_mesh.h"

#include "core/containers/map.h"
#include "core/object/class_db.h"
#include "scene/materials/material.h"
#include "scene/meshes/array_mesh.h"

// Defined here and not in the header, because the member `debug_edge_mesh` refers to a class that
// the header only names. Here array_mesh.h is included, so the compiler knows the whole class when
// it has to release the reference.
NavigationMesh::NavigationMesh() = default;
NavigationMesh::~NavigationMesh() = default;

Vector<int> NavigationMesh::get_polygon(int p_idx) const {
	// An index below 0 or from the count on gives an empty list, which a caller can't tell from a
	// polygon that was stored empty.
	FAIL_INDEX_V(p_idx, polygons.size(), Vector<int>());
	return polygons[p_idx].indices;
}

void NavigationMesh::_set_polygons(const Array &p_polygons) {
	// The array replaces the old polygons, it doesn't add to them. Each element is converted to a
	// list of ints by the call of add_polygon(). No index is compared with `vertices`, so the two
	// properties can be set in either order.
	polygons.clear();
	for (const Variant &polygon : p_polygons) {
		add_polygon(polygon);
	}
}

Array NavigationMesh::_get_polygons() const {
	Array array;
	for (const Polygon &polygon : polygons) {
		array.push_back(polygon.indices);
	}
	return array;
}

void NavigationMesh::create_from_mesh(const Ref<Mesh> &p_mesh) {
	// Checked before anything is cleared, so a null mesh leaves the old vertices and polygons in
	// place.
	FAIL_IF(p_mesh.is_null());
	vertices = PoolVector<Vector3>();
	clear_polygons();
	for (int i = 0; i < p_mesh->get_surface_count(); ++i) {
		// Strips, fans, lines and points would need another reading of their indices, so such
		// surfaces are left out and the rest still counts.
		if (p_mesh->surface_get_primitive_type(i) != Mesh::PRIMITIVE_TRIANGLES) {
			continue;
		}
		const Array arrays = p_mesh->surface_get_arrays(i);
		// The constants below are positions in an array of exactly this size. An array of another
		// size, such as an empty one, has no such slots to read.
		if (arrays.size() != Mesh::ARRAY_MAX) {
			continue;
		}
		const PoolVector<Vector3> surface_vertices = arrays[Mesh::ARRAY_VERTEX];
		const PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		if (surface_vertices.empty() || indices.empty()) {
			continue;
		}
		// Indices of a surface count from its own first vertex, so they must be moved by the
		// number of vertices that came before. This has to be read before the append: if the first
		// surface had 4 vertices, index 0 of the second becomes 4. Equal vertices of different
		// surfaces are not merged.
		const int from = vertices.size();
		vertices.append_array(surface_vertices);
		const PoolVector<int>::Read r = indices.read();
		// One or two indices left over at the end make no triangle and are ignored: 7 indices give
		// two triangles, from j = 0 and j = 3.
		for (int j = 0; j + 2 < indices.size(); j += 3) {
			add_polygon({ r[j] + from, r[j + 1] + from, r[j + 2] + from });
		}
	}
}

// The greater end comes first, so that an edge is the same from both sides.
struct EdgeKey {
	Vector3 from;
	Vector3 to;

	// Both members use the same comparison with swapped results, so (a, b) and (b, a) give equal
	// keys. Two neighbours that go around in the same sense run along their common edge in
	// opposite directions, and would otherwise be counted apart.
	EdgeKey(const Vector3 &p_a, const Vector3 &p_b) : from(p_a < p_b ? p_b : p_a), to(p_a < p_b ? p_a : p_b) {}
	// Map takes two keys for the same when neither is less than the other. So both ends must take
	// part: with `from` alone, all edges that begin at one point would fall together.
	bool operator<(const EdgeKey &p_key) const { return from == p_key.from ? to < p_key.to : from < p_key.from; }
};

// Cuts each polygon into triangles, counts the triangles at each edge and keeps the edges that
// have just one. Edges are compared by position and not by index, since create_from_mesh() leaves
// a vertex of its own to every surface that touches a point.
Ref<Mesh> NavigationMesh::get_debug_edge_mesh() {
	if (debug_edge_mesh.is_valid()) {
		return debug_edge_mesh;
	}
	// With the number of triangles that have them.
	Map<EdgeKey, int> edges;
	const PoolVector<Vector3>::Read r = vertices.read();
	const int vertex_count = vertices.size();
	// Corners are rounded to this grid before they become keys, so that tiny differences between
	// vertices meant to be the same don't keep an edge from being found again.
	const Vector3 step(0.00001f, 0.00001f, 0.00001f);
	for (const Polygon &polygon : polygons) {
		const Vector<int> &corners = polygon.indices;
		// One index out of range drops the whole polygon, since reading it would go beyond the
		// vertex array. The other polygons are still drawn.
		if (std::any_of(corners.begin(), corners.end(), [=](int p_corner) { return p_corner < 0 || p_corner >= vertex_count; })) {
			continue;
		}
		// A fan around the first corner: corners 0, 1, 2, 3 give the triangles (0, 1, 2) and (0,
		// 2, 3). The diagonal 0-2 is counted twice and so disappears later, like an edge between
		// two polygons. With fewer than three corners the loop doesn't run.
		for (int i = 2; i < corners.size(); ++i) {
			const Vector3 triangle[3] = { r[corners[0]].snapped(step), r[corners[i - 1]].snapped(step), r[corners[i]].snapped(step) };
			for (int j = 0; j < 3; ++j) {
				// A new key starts at 0. The remainder closes the triangle: for j = 2 the edge
				// goes from corner 2 back to corner 0.
				++edges[EdgeKey(triangle[j], triangle[(j + 1) % 3])];
			}
		}
	}
	PoolVector<Vector3> lines;
	for (const auto *E = edges.front(); E; E = E->next()) {
		// Two or more triangles mean that the edge lies inside. Both ends must match for that:
		// where a long edge meets two short ones, none of the three finds its partner, and all are
		// drawn.
		if (E->get() == 1) {
			lines.push_back(E->key().from);
			lines.push_back(E->key().to);
		}
	}
	// Made even if there are no lines, so the caller gets a valid mesh, then without surfaces.
	debug_edge_mesh = Ref<ArrayMesh>(memnew(ArrayMesh));
	if (!lines.empty()) {
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		// Without an index array the vertices are taken in pairs, one line for each, which is why
		// both ends were pushed one after the other.
		arrays[Mesh::ARRAY_VERTEX] = lines;
		debug_edge_mesh->add_surface_from_arrays(Mesh::PRIMITIVE_LINES, arrays);
	}
	return debug_edge_mesh;
}

void NavigationMesh::set_sample_partition_type(int p_value) {
	FAIL_IF(p_value >= SAMPLE_PARTITION_MAX);
	sample_partition_type = p_value;
}

void NavigationMesh::set_parsed_geometry_type(int p_value) {
	FAIL_IF(p_value >= PARSED_GEOMETRY_MAX);
	parsed_geometry_type = p_value;
}

void NavigationMesh::set_source_geometry_mode(int p_geometry_mode) {
	// Refuses negative numbers as well as those from the count on; the old mode then stays.
	FAIL_INDEX(p_geometry_mode, SOURCE_GEOMETRY_MAX);
	source_geometry_mode = p_geometry_mode;
}

void NavigationMesh::set_collision_mask_bit(int p_bit, bool p_value) {
	// Only the lowest five bits of the number count, which keeps the shift below the 32 bits of
	// the mask: 3 gives 8, and 33 means the same bit as 1.
	const uint32_t bit = 1u << (p_bit & 31);
	collision_mask = p_value ? collision_mask | bit : collision_mask & ~bit;
}

// Takes properties out of the editor while they have no meaning: the mask when only mesh instances
// are parsed, the group name when the children are the source. With the storage flag alone they
// are still saved, so their values return when the choice changes back.
void NavigationMesh::validate_property_info(PropertyInfo &r_property) const {
	if ((r_property.name == "geometry/collision_mask" && parsed_geometry_type == PARSED_GEOMETRY_MESH_INSTANCES) ||
			(r_property.name == "geometry/source_group_name" && source_geometry_mode == SOURCE_GEOMETRY_NAVMESH_CHILDREN)) {
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
}

void NavigationMesh::_bind_methods() {
	ClassDB::bind_method({ "set_sample_partition_type", "sample_partition_type" }, &NavigationMesh::set_sample_partition_type);
	ClassDB::bind_method({ "get_sample_partition_type" }, &NavigationMesh::get_sample_partition_type);
	ClassDB::bind_method({ "set_parsed_geometry_type", "geometry_type" }, &NavigationMesh::set_parsed_geometry_type);
	ClassDB::bind_method({ "get_parsed_geometry_type" }, &NavigationMesh::get_parsed_geometry_type);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &NavigationMesh::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &NavigationMesh::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &NavigationMesh::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &NavigationMesh::get_collision_mask_bit);
	ClassDB::bind_method({ "set_source_geometry_mode", "mask" }, &NavigationMesh::set_source_geometry_mode);
	ClassDB::bind_method({ "get_source_geometry_mode" }, &NavigationMesh::get_source_geometry_mode);
	ClassDB::bind_method({ "set_source_group_name", "mask" }, &NavigationMesh::set_source_group_name);
	ClassDB::bind_method({ "get_source_group_name" }, &NavigationMesh::get_source_group_name);
	ClassDB::bind_method({ "set_cell_size", "cell_size" }, &NavigationMesh::set_cell_size);
	ClassDB::bind_method({ "get_cell_size" }, &NavigationMesh::get_cell_size);
	ClassDB::bind_method({ "set_cell_height", "cell_height" }, &NavigationMesh::set_cell_height);
	ClassDB::bind_method({ "get_cell_height" }, &NavigationMesh::get_cell_height);
	ClassDB::bind_method({ "set_agent_height", "agent_height" }, &NavigationMesh::set_agent_height);
	ClassDB::bind_method({ "get_agent_height" }, &NavigationMesh::get_agent_height);
	ClassDB::bind_method({ "set_agent_radius", "agent_radius" }, &NavigationMesh::set_agent_radius);
	ClassDB::bind_method({ "get_agent_radius" }, &NavigationMesh::get_agent_radius);
	ClassDB::bind_method({ "set_agent_max_climb", "agent_max_climb" }, &NavigationMesh::set_agent_max_climb);
	ClassDB::bind_method({ "get_agent_max_climb" }, &NavigationMesh::get_agent_max_climb);
	ClassDB::bind_method({ "set_agent_max_slope", "agent_max_slope" }, &NavigationMesh::set_agent_max_slope);
	ClassDB::bind_method({ "get_agent_max_slope" }, &NavigationMesh::get_agent_max_slope);
	ClassDB::bind_method({ "set_region_min_size", "region_min_size" }, &NavigationMesh::set_region_min_size);
	ClassDB::bind_method({ "get_region_min_size" }, &NavigationMesh::get_region_min_size);
	ClassDB::bind_method({ "set_region_merge_size", "region_merge_size" }, &NavigationMesh::set_region_merge_size);
	ClassDB::bind_method({ "get_region_merge_size" }, &NavigationMesh::get_region_merge_size);
	ClassDB::bind_method({ "set_edge_max_length", "edge_max_length" }, &NavigationMesh::set_edge_max_length);
	ClassDB::bind_method({ "get_edge_max_length" }, &NavigationMesh::get_edge_max_length);
	ClassDB::bind_method({ "set_edge_max_error", "edge_max_error" }, &NavigationMesh::set_edge_max_error);
	ClassDB::bind_method({ "get_edge_max_error" }, &NavigationMesh::get_edge_max_error);
	ClassDB::bind_method({ "set_verts_per_poly", "verts_per_poly" }, &NavigationMesh::set_verts_per_poly);
	ClassDB::bind_method({ "get_verts_per_poly" }, &NavigationMesh::get_verts_per_poly);
	ClassDB::bind_method({ "set_detail_sample_distance", "detail_sample_dist" }, &NavigationMesh::set_detail_sample_distance);
	ClassDB::bind_method({ "get_detail_sample_distance" }, &NavigationMesh::get_detail_sample_distance);
	ClassDB::bind_method({ "set_detail_sample_max_error", "detail_sample_max_error" }, &NavigationMesh::set_detail_sample_max_error);
	ClassDB::bind_method({ "get_detail_sample_max_error" }, &NavigationMesh::get_detail_sample_max_error);
	ClassDB::bind_method(
			{ "set_filter_low_hanging_obstacles", "filter_low_hanging_obstacles" }, &NavigationMesh::set_filter_low_hanging_obstacles);
	ClassDB::bind_method({ "get_filter_low_hanging_obstacles" }, &NavigationMesh::get_filter_low_hanging_obstacles);
	ClassDB::bind_method({ "set_filter_ledge_spans", "filter_ledge_spans" }, &NavigationMesh::set_filter_ledge_spans);
	ClassDB::bind_method({ "get_filter_ledge_spans" }, &NavigationMesh::get_filter_ledge_spans);
	ClassDB::bind_method({ "set_filter_walkable_low_height_spans", "filter_walkable_low_height_spans" },
			&NavigationMesh::set_filter_walkable_low_height_spans);
	ClassDB::bind_method({ "get_filter_walkable_low_height_spans" }, &NavigationMesh::get_filter_walkable_low_height_spans);
	ClassDB::bind_method({ "set_vertices", "vertices" }, &NavigationMesh::set_vertices);
	ClassDB::bind_method({ "get_vertices" }, &NavigationMesh::get_vertices);
	ClassDB::bind_method({ "add_polygon", "polygon" }, &NavigationMesh::add_polygon);
	ClassDB::bind_method({ "get_polygon_count" }, &NavigationMesh::get_polygon_count);
	ClassDB::bind_method({ "get_polygon", "idx" }, &NavigationMesh::get_polygon);
	ClassDB::bind_method({ "clear_polygons" }, &NavigationMesh::clear_polygons);
	ClassDB::bind_method({ "create_from_mesh", "mesh" }, &NavigationMesh::create_from_mesh);
	ClassDB::bind_method({ "_set_polygons", "polygons" }, &NavigationMesh::_set_polygons);
	ClassDB::bind_method({ "_get_polygons" }, &NavigationMesh::_get_polygons);

	BIND_CONSTANT(SAMPLE_PARTITION_WATERSHED);
	BIND_CONSTANT(SAMPLE_PARTITION_MONOTONE);
	BIND_CONSTANT(SAMPLE_PARTITION_LAYERS);
	BIND_CONSTANT(PARSED_GEOMETRY_MESH_INSTANCES);
	BIND_CONSTANT(PARSED_GEOMETRY_STATIC_COLLIDERS);
	BIND_CONSTANT(PARSED_GEOMETRY_BOTH);

	// For the raw vertices and polygons, which are saved with the resource but not offered for
	// editing.
	constexpr uint32_t data_usage = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	struct Property {
		Variant::Type type;
		const char *name;
		PropertyHint hint;
		const char *hint_string;
		// The accessors are named set_ and get_ and this.
		const char *accessor;
	};
	// The names on the left are the keys under which values are saved, so renaming one loses them
	// in existing resources. Choices in an enum hint are numbered from 0 and must follow the order
	// of the enum: "Monotone" is 1, as SAMPLE_PARTITION_MONOTONE is. Ranges guide the editor only;
	// the setters of these floats take any value.
	static constexpr Property PROPERTIES[] = {
		{ Variant::INT, "sample_partition_type/sample_partition_type", PROPERTY_HINT_ENUM, "Watershed,Monotone,Layers",
				"sample_partition_type" },
		{ Variant::INT, "geometry/parsed_geometry_type", PROPERTY_HINT_ENUM, "Mesh Instances,Static Colliders,Both",
				"parsed_geometry_type" },
		{ Variant::INT, "geometry/collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS, "", "collision_mask" },
		{ Variant::INT, "geometry/source_geometry_mode", PROPERTY_HINT_ENUM, "Navmesh Children, Group With Children, Group Explicit",
				"source_geometry_mode" },
		{ Variant::STRING, "geometry/source_group_name", PROPERTY_HINT_NONE, "", "source_group_name" },
		{ Variant::REAL, "cell/size", PROPERTY_HINT_RANGE, "0.1,1.0,0.01,or_greater", "cell_size" },
		{ Variant::REAL, "cell/height", PROPERTY_HINT_RANGE, "0.1,1.0,0.01,or_greater", "cell_height" },
		{ Variant::REAL, "agent/height", PROPERTY_HINT_RANGE, "0.1,5.0,0.01,or_greater", "agent_height" },
		{ Variant::REAL, "agent/radius", PROPERTY_HINT_RANGE, "0.1,5.0,0.01,or_greater", "agent_radius" },
		{ Variant::REAL, "agent/max_climb", PROPERTY_HINT_RANGE, "0.1,5.0,0.01,or_greater", "agent_max_climb" },
		{ Variant::REAL, "agent/max_slope", PROPERTY_HINT_RANGE, "0.0,90.0,0.1", "agent_max_slope" },
		{ Variant::REAL, "region/min_size", PROPERTY_HINT_RANGE, "0.0,150.0,0.01,or_greater", "region_min_size" },
		{ Variant::REAL, "region/merge_size", PROPERTY_HINT_RANGE, "0.0,150.0,0.01,or_greater", "region_merge_size" },
		{ Variant::REAL, "edge/max_length", PROPERTY_HINT_RANGE, "0.0,50.0,0.01,or_greater", "edge_max_length" },
		{ Variant::REAL, "edge/max_error", PROPERTY_HINT_RANGE, "0.1,3.0,0.01,or_greater", "edge_max_error" },
		{ Variant::REAL, "polygon/verts_per_poly", PROPERTY_HINT_RANGE, "3.0,12.0,1.0,or_greater", "verts_per_poly" },
		{ Variant::REAL, "detail/sample_distance", PROPERTY_HINT_RANGE, "0.0,16.0,0.01,or_greater", "detail_sample_distance" },
		{ Variant::REAL, "detail/sample_max_error", PROPERTY_HINT_RANGE, "0.0,16.0,0.01,or_greater", "detail_sample_max_error" },
		{ Variant::BOOL, "filter/low_hanging_obstacles", PROPERTY_HINT_NONE, "", "filter_low_hanging_obstacles" },
		{ Variant::BOOL, "filter/ledge_spans", PROPERTY_HINT_NONE, "", "filter_ledge_spans" },
		{ Variant::BOOL, "filter/filter_walkable_low_height_spans", PROPERTY_HINT_NONE, "", "filter_walkable_low_height_spans" },
	};
	BIND_PROPERTY(
			PropertyInfo(Variant::POOL_VECTOR3_ARRAY, "vertices", PROPERTY_HINT_NONE, "", data_usage), "set_vertices", "get_vertices");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "polygons", PROPERTY_HINT_NONE, "", data_usage), "_set_polygons", "_get_polygons");
	// The accessor names are put together from text, so the compiler can't check them. Each must
	// equal a name bound above: "cell_size" leads to "set_cell_size" and "get_cell_size".
	for (const Property &property : PROPERTIES) {
		BIND_PROPERTY(PropertyInfo(property.type, property.name, property.hint, property.hint_string), "set_" + String(property.accessor),
				"get_" + String(property.accessor));
	}
}
