// Finds ways over the navigation meshes that others register with it, in a space of their choice; its own transform doesn't count. Meshes
// are joined where they have an edge between the same two places, which are cells of a grid: all answers are given on its corners.
//
// What changes in a mesh shows when the mesh is registered again. Any thread may ask while meshes come and go.
//
// Sources: navigation.cpp, navigation_path.cpp (the search for a way).
#pragma once

#include "core/base/main_first_mutex.h"
#include "scene/3d/spatial.h"
#include "scene/meshes/navigation_mesh.h"
#include "scene/navigation/navigation_graph.h"

class Navigation : public Spatial {
	OBJECT_CLASS(Navigation, Spatial);

	using Graph = NavigationGraph<Vector3>;
	using Polygon = Graph::Polygon;

	struct NavMesh {
		// The node whose mesh it is; 0 for nobody's.
		ObjectID owner = 0;
		Transform xform;
		Ref<NavigationMesh> navmesh;
		// In the graph.
		LocalVector<Polygon> polygons;
		// Holds the polygons, with room to spare for rounding.
		AABB bounds;
	};

	// Place on the nearest polygon.
	struct Place {
		Vector3 point;
		Vector3 normal;
		ObjectID owner = 0;
		Polygon *polygon = nullptr;
		float distance = 1e20f;
	};

	static constexpr float CELL_SIZE = 0.01f;

	// Guards the rest: a search leaves its marks in the polygons. No signal and no script is called under it.
	MainFirstMutex mutex;
	Graph graph;
	Map<int, NavMesh> navmesh_map;
	int next_id = 1;
	Vector3 up_vector{ 0, 1, 0 };

	static uint64_t _get_cell_key(const Vector3 &p_point);
	static Vector3 _get_cell_vertex(uint64_t p_key);
	static Vector3 _get_corner(const Polygon &p_polygon, int p_edge) { return _get_cell_vertex(p_polygon.edges[p_edge].point); }
	static Vector3 _get_closest_entry(const Polygon &p_polygon, int p_edge, const Vector3 &p_to);
	void _link(NavMesh &r_mesh);
	void _unlink(NavMesh &r_mesh);
	template <typename Visit>
	void _visit_polygons(Visit p_visit) {
		for (auto &[id, mesh] : navmesh_map) {
			for (Polygon &polygon : mesh.polygons) {
				p_visit(polygon, mesh);
			}
		}
	}
	template <typename Visit>
	static void _visit_triangles(const Polygon &p_polygon, Visit p_visit);
	Place _find_place(const Vector3 &p_point);

	bool _search(Polygon *p_begin, const Place &p_end, const Vector3 &p_begin_point);
	void _clip_path(Vector<Vector3> &r_path, const Polygon *p_from, const Vector3 &p_to, const Polygon *p_to_polygon) const;
	void _pull_tight(const Place &p_begin, const Place &p_end, Vector<Vector3> &r_path) const;

protected:
	static void _bind_methods();

public:
	// The id is for the calls below. The owner is what `get_closest_point_owner` answers.
	int navmesh_add(const Ref<NavigationMesh> &p_mesh, const Transform &p_xform, Object *p_owner = nullptr);
	void navmesh_set_transform(int p_id, const Transform &p_xform);
	void navmesh_remove(int p_id);

	// From the places that are nearest to the start and the end; empty when no way leads there. It goes straight from corner to corner
	// when optimized, with a point at each edge that it crosses, and otherwise from edge to edge.
	PoolVector3Array get_simple_path(const Vector3 &p_start, const Vector3 &p_end, bool p_optimize = true);
	// Where the segment meets the ground, if it does; otherwise the nearest point on an edge, unless only a collision counts.
	Vector3 get_closest_point_to_segment(const Vector3 &p_start, const Vector3 &p_end, bool p_use_collision = false);
	Vector3 get_closest_point(const Vector3 &p_to_point);
	Vector3 get_closest_point_normal(const Vector3 &p_to_point);
	Object *get_closest_point_owner(const Vector3 &p_to_point);

	// Counts for meshes that come later.
	void set_up_vector(const Vector3 &p_up);
	Vector3 get_up_vector() const { return up_vector; }
};
