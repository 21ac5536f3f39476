// Where one can walk in 3D: polygons that share vertices. Besides, the numbers with which tools make them of a scene; they are only kept
// here.
#pragma once

#include "core/object/resource.h"

// The names are enough as long as this header only holds and passes references to these classes.
// Code that calls their methods has to include their own headers.
class ArrayMesh;
class Mesh;

// The setters of the numbers don't touch the polygons: a changed radius or slope means nothing for
// those already there until a tool makes new ones.
class NavigationMesh : public Resource {
	OBJECT_CLASS(NavigationMesh, Resource);

public:
	// The property saves these as plain ints, and its hint lists them in the same order. A new one
	// therefore belongs directly before the MAX entry, which is their count and the bound in the
	// setter.
	enum SamplePartitionType : int {
		SAMPLE_PARTITION_WATERSHED,
		SAMPLE_PARTITION_MONOTONE,
		SAMPLE_PARTITION_LAYERS,
		SAMPLE_PARTITION_MAX,
	};
	// With the first of these, `collision_mask` is hidden in the editor, since no colliders are
	// looked at.
	enum ParsedGeometryType : int {
		PARSED_GEOMETRY_MESH_INSTANCES,
		PARSED_GEOMETRY_STATIC_COLLIDERS,
		PARSED_GEOMETRY_BOTH,
		PARSED_GEOMETRY_MAX,
	};
	// With the first of these, `source_group_name` is hidden in the editor; the other two need it.
	enum SourceGeometryMode : int {
		SOURCE_GEOMETRY_NAVMESH_CHILDREN,
		SOURCE_GEOMETRY_GROUPS_WITH_CHILDREN,
		SOURCE_GEOMETRY_GROUPS_EXPLICIT,
		SOURCE_GEOMETRY_MAX,
	};

private:
	struct Polygon {
		// Into `vertices`, in order around the polygon. Nobody has checked them.
		Vector<int> indices;
	};
	// Replacing these leaves the polygons' indices as they are, so a new array with another order
	// or length needs new polygons, too.
	PoolVector<Vector3> vertices;
	Vector<Polygon> polygons;
	// Made once.
	Ref<ArrayMesh> debug_edge_mesh;

	// What a new resource starts with, down to the filters. The editor's limits for these are in
	// the table in _bind_methods().
	float cell_size = 0.3f;
	float cell_height = 0.2f;
	float agent_height = 2;
	float agent_radius = 0.6f;
	float agent_max_climb = 0.9f;
	// Degrees.
	float agent_max_slope = 45;
	float region_min_size = 8;
	float region_merge_size = 20;
	float edge_max_length = 12;
	float edge_max_error = 1.3f;
	// A float like its neighbours, though the editor steps it by whole numbers.
	float verts_per_poly = 6;
	float detail_sample_distance = 6;
	float detail_sample_max_error = 1;
	int sample_partition_type = SAMPLE_PARTITION_WATERSHED;
	int parsed_geometry_type = PARSED_GEOMETRY_MESH_INSTANCES;
	// All 32 bits are set, so no layer is left out until somebody clears its bit.
	uint32_t collision_mask = 0xFFFFFFFF;
	int source_geometry_mode = SOURCE_GEOMETRY_NAVMESH_CHILDREN;
	StringName source_group_name = "navmesh";
	bool filter_low_hanging_obstacles = false;
	bool filter_ledge_spans = false;
	bool filter_walkable_low_height_spans = false;

	// These two serve the "polygons" property, which needs one Array for all polygons. Other code
	// adds and reads them one at a time.
	void _set_polygons(const Array &p_polygons);
	Array _get_polygons() const;

protected:
	static void _bind_methods();
	// Changes the description it is given, not the value of the property.
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	NavigationMesh();
	~NavigationMesh() override;

	void set_vertices(const PoolVector<Vector3> &p_vertices) { vertices = p_vertices; }
	PoolVector<Vector3> get_vertices() const { return vertices; }
	// Appends, so the new polygon's index is the count from before the call. Fewer than three
	// corners are kept as well, but add nothing to the outline.
	void add_polygon(const Vector<int> &p_polygon) { polygons.push_back({ p_polygon }); }
	int get_polygon_count() const { return polygons.size(); }
	Vector<int> get_polygon(int p_idx) const;
	// Leaves the vertices, so that new polygons can be laid over the same points.
	void clear_polygons() { polygons.clear(); }
	// Takes all triangles that are given by indices.
	void create_from_mesh(const Ref<Mesh> &p_mesh);
	// The outline of all polygons together.
	Ref<Mesh> get_debug_edge_mesh();

	void set_cell_size(float p_value) { cell_size = p_value; }
	float get_cell_size() const { return cell_size; }
	void set_cell_height(float p_value) { cell_height = p_value; }
	float get_cell_height() const { return cell_height; }
	void set_agent_height(float p_value) { agent_height = p_value; }
	float get_agent_height() const { return agent_height; }
	void set_agent_radius(float p_value) { agent_radius = p_value; }
	float get_agent_radius() { return agent_radius; }
	void set_agent_max_climb(float p_value) { agent_max_climb = p_value; }
	float get_agent_max_climb() const { return agent_max_climb; }
	void set_agent_max_slope(float p_value) { agent_max_slope = p_value; }
	float get_agent_max_slope() const { return agent_max_slope; }
	void set_region_min_size(float p_value) { region_min_size = p_value; }
	float get_region_min_size() const { return region_min_size; }
	void set_region_merge_size(float p_value) { region_merge_size = p_value; }
	float get_region_merge_size() const { return region_merge_size; }
	void set_edge_max_length(float p_value) { edge_max_length = p_value; }
	float get_edge_max_length() const { return edge_max_length; }
	void set_edge_max_error(float p_value) { edge_max_error = p_value; }
	float get_edge_max_error() const { return edge_max_error; }
	void set_verts_per_poly(float p_value) { verts_per_poly = p_value; }
	float get_verts_per_poly() const { return verts_per_poly; }
	void set_detail_sample_distance(float p_value) { detail_sample_distance = p_value; }
	float get_detail_sample_distance() const { return detail_sample_distance; }
	void set_detail_sample_max_error(float p_value) { detail_sample_max_error = p_value; }
	float get_detail_sample_max_error() const { return detail_sample_max_error; }
	void set_sample_partition_type(int p_value);
	int get_sample_partition_type() const { return sample_partition_type; }
	void set_parsed_geometry_type(int p_value);
	int get_parsed_geometry_type() const { return parsed_geometry_type; }
	void set_collision_mask(uint32_t p_mask) { collision_mask = p_mask; }
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_mask_bit(int p_bit, bool p_value);
	// The shift binds tighter than the `&`, and what is left becomes true if it isn't zero: mask 5
	// with bit 2 gives 5 & 4 = 4, so true. Numbers wrap at 32 as in the setter.
	bool get_collision_mask_bit(int p_bit) const { return collision_mask & 1u << (p_bit & 31); }
	void set_source_geometry_mode(int p_geometry_mode);
	int get_source_geometry_mode() const { return source_geometry_mode; }
	void set_source_group_name(const StringName &p_group_name) { source_group_name = p_group_name; }
	StringName get_source_group_name() const { return source_group_name; }
	void set_filter_low_hanging_obstacles(bool p_value) { filter_low_hanging_obstacles = p_value; }
	bool get_filter_low_hanging_obstacles() const { return filter_low_hanging_obstacles; }
	void set_filter_ledge_spans(bool p_value) { filter_ledge_spans = p_value; }
	bool get_filter_ledge_spans() const { return filter_ledge_spans; }
	void set_filter_walkable_low_height_spans(bool p_value) { filter_walkable_low_height_spans = p_value; }
	bool get_filter_walkable_low_height_spans() const { return filter_walkable_low_height_spans; }
};
