// Where one can walk in 2D: convex polygons that share vertices. They can be made of outlines, as people draw them, and don't follow later
// changes of those by themselves.
#pragma once

#include "core/object/resource.h"

class NavigationPolygon : public Resource {
	OBJECT_CLASS(NavigationPolygon, Resource);

	struct Polygon {
		// Into `vertices`, in order around the polygon. Nobody has checked them.
		Vector<int> indices;
	};
	PoolVector<Vector2> vertices;
	Vector<Polygon> polygons;
	// Closed.
	Vector<PoolVector<Vector2>> outlines;

	void _set_polygons(const Array &p_polygons);
	Array _get_polygons() const;
	void _set_outlines(const Array &p_outlines);
	Array _get_outlines() const;

protected:
	static void _bind_methods();

public:
	void set_vertices(const PoolVector<Vector2> &p_vertices) { vertices = p_vertices; }
	PoolVector<Vector2> get_vertices() const { return vertices; }
	void add_polygon(const Vector<int> &p_polygon) { polygons.push_back({ p_polygon }); }
	int get_polygon_count() const { return polygons.size(); }
	Vector<int> get_polygon(int p_idx);
	void clear_polygons() { polygons.clear(); }

	void add_outline(const PoolVector<Vector2> &p_outline) { outlines.push_back(p_outline); }
	void add_outline_at_index(const PoolVector<Vector2> &p_outline, int p_index) { outlines.insert(p_index, p_outline); }
	int get_outline_count() const { return outlines.size(); }
	void set_outline(int p_idx, const PoolVector<Vector2> &p_outline);
	PoolVector<Vector2> get_outline(int p_idx) const;
	void remove_outline(int p_idx);
	void clear_outlines() { outlines.clear(); }
	// An outline within another is a hole, one within a hole is ground again. All stays as it is when outlines cross.
	void make_polygons_from_outlines();
};
