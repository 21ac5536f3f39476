// Finds ways within an area that has walls: points, some of which are joined by a wall. Where one point sees another across the area, one
// can go straight from one to the other.
//
//	finder->setup(points, { 0, 1, 1, 2, 2, 3, 3, 0 });
//	Vector<Vector2> way = finder->find_path(from, to);
//
// One thread at a time may set it up; any may ask meanwhile nobody does.
#pragma once

#include "core/containers/set.h"
#include "core/math/rect2.h"
#include "core/object/resource.h"

class PolygonPathFinder : public Resource {
	OBJECT_CLASS(PolygonPathFinder, Resource);

	struct Point {
		Vector2 position;
		Set<int> connections;
		// Lets ways over other points be tried first.
		float penalty = 0;
	};
	// A wall. The lower number comes first.
	struct Edge {
		int points[2];

		Edge(int p_a = -1, int p_b = -1) : points{ MIN(p_a, p_b), MAX(p_a, p_b) } {}
		bool operator<(const Edge &p_edge) const {
			return points[0] == p_edge.points[0] ? points[1] < p_edge.points[1] : points[0] < p_edge.points[0];
		}
		bool has(int p_point) const { return points[0] == p_point || points[1] == p_point; }
	};
	// What one goes to or comes from.
	struct Place {
		Vector2 position;
		// The point that is there; -1 for none.
		int point = -1;
		// The wall that the place lies on, when it was moved there.
		const Edge *edge = nullptr;
	};

	Vector2 outside_point;
	Rect2 bounds;
	Vector<Point> points;
	Set<Edge> edges;

	void _find_outside_point();
	const Edge *_find_closest_edge(const Vector2 &p_point, Vector2 &r_closest) const;
	bool _is_crossed(const Edge &p_edge, const Vector2 &p_from, const Vector2 &p_to) const;
	Place _get_place(int p_point) const { return { points[p_point].position, p_point, nullptr }; }
	Place _move_inside(const Vector2 &p_point) const;
	bool _begins_at(const Edge &p_edge, const Place &p_place) const;
	bool _is_in_sight(const Place &p_a, const Place &p_b) const;

	void _set_data(const Dictionary &p_data);
	Dictionary _get_data() const;

protected:
	static void _bind_methods();

public:
	// Each two connections are the ends of a wall.
	void setup(const Vector<Vector2> &p_points, const Vector<int> &p_connections);
	// With both ends; those that lie outside move to the nearest wall. Empty when there is no way.
	Vector<Vector2> find_path(const Vector2 &p_from, const Vector2 &p_to) const;
	bool is_point_inside(const Vector2 &p_point) const;
	// On the walls.
	Vector2 get_closest_point(const Vector2 &p_point) const;
	// Where the line crosses walls.
	Vector<Vector2> get_intersections(const Vector2 &p_from, const Vector2 &p_to) const;
	void set_point_penalty(int p_point, float p_penalty);
	float get_point_penalty(int p_point) const;
	Rect2 get_bounds() const { return bounds; }
};
