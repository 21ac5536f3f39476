// Finds ways over the navigation polygons that others register with it, in its own space. Polygons are joined where they have an edge
// between the same two places, which are cells of a grid: all answers are given on its corners.
//
// What changes in a resource shows when the resource is registered again or moves. Any thread may ask while resources come and
// go.
//
// Sources: navigation_2d.cpp, navigation_2d_path.cpp (the search for a way).
#pragma once

#include "core/base/main_first_mutex.h"
#include "scene/2d/node_2d.h"
#include "scene/navigation/navigation_graph.h"
#include "scene/navigation/navigation_polygon.h"

class Navigation2D : public Node2D {
	OBJECT_CLASS(Navigation2D, Node2D);

	using Graph = NavigationGraph<Vector2>;
	using Polygon = Graph::Polygon;

	struct NavMesh {
		// The node whose resource it is; 0 for nobody's.
		ObjectID owner = 0;
		Transform2D transform;
		Ref<NavigationPolygon> navigation_polygon;
		// A mesh without vertices is never linked.
		bool linked = false;
		// In the graph.
		LocalVector<Polygon> polygons;
	};

	// A point in a polygon or on its edge.
	struct Place {
		Vector2 point;
		ObjectID owner = 0;
		Polygon *polygon = nullptr;
	};
	using Measure = real_t (Vector2::*)(const Vector2 &) const;

	// Guards the rest: a search leaves its marks in the polygons. No signal and no script is called under it.
	MainFirstMutex mutex;
	Graph graph;
	Map<int, NavMesh> navpoly_map;
	int next_id = 1;

	static uint64_t _get_cell_key(const Vector2 &p_point);
	static Vector2 _get_cell_vertex(uint64_t p_key) { return Vector2(float(int32_t(p_key)), float(int32_t(p_key >> 32))); }
	static Vector2 _get_corner(const Polygon &p_polygon, int p_edge) { return _get_cell_vertex(p_polygon.edges[p_edge].point); }
	static Vector2 _get_edge_end(const Polygon &p_polygon, int p_edge) { return _get_cell_vertex(p_polygon.get_edge_end(p_edge)); }
	static Vector2 _get_closest_on_edge(const Polygon &p_polygon, int p_edge, const Vector2 &p_to);
	static bool _has_point(const Polygon &p_polygon, const Vector2 &p_point);
	void _navpoly_link(int p_id);
	void _navpoly_unlink(int p_id);
	// Without a polygon when all are farther away than the measure can tell.
	Place _find_place(const Vector2 &p_point, Measure p_measure = &Vector2::distance_squared_to);

	bool _search(const Polygon &p_begin, const Polygon &p_end, const Vector2 &p_start);
	static void _pull_tight(const Place &p_begin, const Place &p_end, Vector<Vector2> &r_path);

protected:
	static void _bind_methods();

public:
	// The id is for the calls below; -1 without a resource. The owner is what `get_closest_point_owner` answers.
	int navpoly_add(const Ref<NavigationPolygon> &p_mesh, const Transform2D &p_xform, Object *p_owner = nullptr);
	void navpoly_set_transform(int p_id, const Transform2D &p_xform);
	void navpoly_remove(int p_id);

	// With both ends, which are moved to the nearest edge when they lie outside; empty when no way leads there. It goes straight from
	// corner to corner when optimized, and otherwise over the middles of the edges.
	Vector<Vector2> get_simple_path(const Vector2 &p_start, const Vector2 &p_end, bool p_optimize = true);
	Vector2 get_closest_point(const Vector2 &p_to_point);
	Object *get_closest_point_owner(const Vector2 &p_to_point);
};
