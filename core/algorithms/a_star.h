// Finds the cheapest way through a graph of points.
//
//	graph->add_point(1, Vector3(0, 0, 0));
//	graph->add_point(2, Vector3(0, 3, 0), 1.5);     entering it costs half as much again
//	graph->connect_points(1, 2);
//	PoolIntArray way = graph->get_id_path(1, 2);
//
// A step costs the distance, times the weight scale of the point it enters. A class that overrides `_compute_cost`, or a script that has a
// method of that name, decides otherwise; `_estimate_cost` guesses what is left from a point to the goal, and the way found is the cheapest
// as long as it never guesses too much (the heuristic is admissible). Both may change positions, weights and which points are enabled, but
// not which points there are and how they are connected.
//
// A search writes into the points: one graph belongs to one thread at a time.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "core/containers/oa_hash_map.h"
#include "core/math/vector2.h"
#include "core/math/vector3.h"
#include "core/object/reference.h"

class AStar : public Reference {
	OBJECT_CLASS(AStar, Reference);

	friend class AStar2D;

	struct Point {
		int id = 0;
		Vector3 position;
		real_t weight_scale = 1;
		// A search never enters a disabled point, but may start at one.
		bool enabled = true;
		// Where one can step from here, and from where one can only step here.
		OAHashMap<int, Point *> out_links{ 4 };
		OAHashMap<int, Point *> in_only_links{ 4 };

		// Left by the latest search that reached the point. It has a number, so nothing needs to be cleared before the next.
		Point *came_from = nullptr;
		real_t cost_from_start = 0;
		real_t estimated_total = 0;
		uint64_t opened_in_pass = 0;
		uint64_t closed_in_pass = 0;
	};

	// Bits: which ways a connection can be gone.
	enum Directions : uint8_t {
		NO_DIRECTION = 0,
		LOW_TO_HIGH = 1,
		HIGH_TO_LOW = 2,
		BOTH_WAYS = 3,
	};

	enum CostMethod : int {
		ESTIMATE_COST,
		COMPUTE_COST,
		COST_METHOD_MAX,
	};
	struct Search;

	mutable int next_id_hint = 0;
	uint64_t search_pass = 1;
	// By 64 bits, whose hash mixes them all: ids are often packed coordinates.
	HashMap<int64_t, Point *> points;
	// Decides the order of `get_points`; what scripts connect in that order decides between ways of equal length.
	uint32_t point_capacity = 64;
	// `Directions` by the ids of both points.
	Map<uint64_t, uint8_t> segments;
	// Set while a search runs.
	const Search *search = nullptr;

	static uint64_t _get_segment_key(int p_id, int p_with_id) {
		return uint64_t(uint32_t(MAX(p_id, p_with_id))) << 32 | uint32_t(MIN(p_id, p_with_id));
	}
	static uint8_t _get_direction(int p_id, int p_with_id) { return p_id < p_with_id ? LOW_TO_HIGH : HIGH_TO_LOW; }

	bool _find_point(int p_id, Point *&r_point) const;
	bool _call_script_cost(const Object &p_searcher, CostMethod p_method, int p_from_id, int p_to_id, real_t &r_cost) const;
	real_t _get_distance(int p_from_id, int p_to_id) const;
	// The searcher is the object that is asked for costs: this one, or the `AStar2D` around it.
	template <typename Searcher>
	bool _search_route(Searcher &p_searcher, Point *p_begin, Point *p_end);
	template <typename T, typename Searcher, typename GetValue>
	PoolVector<T> _get_path(Searcher &p_searcher, Point *p_begin, Point *p_end, GetValue p_get_value);

protected:
	static void _bind_methods();

public:
	AStar() = default;
	~AStar();

	virtual real_t _estimate_cost(int p_from_id, int p_to_id);
	virtual real_t _compute_cost(int p_from_id, int p_to_id);

	// Ids are the caller's own, 0 and up. Adding an id again moves the point and keeps its connections.
	int get_available_point_id() const;
	void add_point(int p_id, const Vector3 &p_position, real_t p_weight_scale = 1);
	void remove_point(int p_id);
	bool has_point(int p_id) const { return points.has(p_id); }
	Array get_points();
	int get_point_count() const { return points.size(); }
	int get_point_capacity() const { return int(point_capacity); }
	// Before many points are added.
	void reserve_space(int p_num_nodes);
	void clear();

	Vector3 get_point_position(int p_id) const;
	void set_point_position(int p_id, const Vector3 &p_position);
	real_t get_point_weight_scale(int p_id) const;
	void set_point_weight_scale(int p_id, real_t p_weight_scale);
	void set_point_disabled(int p_id, bool p_disabled = true);
	bool is_point_disabled(int p_id) const;

	// Unless connections are bidirectional, they mean the way from the first point to the second.
	void connect_points(int p_id, int p_with_id, bool p_bidirectional = true);
	void disconnect_points(int p_id, int p_with_id, bool p_bidirectional = true);
	// `p_bidirectional` means "in any direction" here.
	bool are_points_connected(int p_id, int p_with_id, bool p_bidirectional = true) const;
	// The points to which one can step.
	PoolIntArray get_point_connections(int p_id);

	// -1 when there is none. Of several at the same distance the one with the lowest id.
	int get_closest_point(const Vector3 &p_position, bool p_include_disabled = false) const;
	// On the connections between enabled points.
	Vector3 get_closest_position_in_segment(const Vector3 &p_position) const;

	// Both ends included; empty when there is no way.
	PoolVector3Array get_point_path(int p_from_id, int p_to_id);
	PoolIntArray get_id_path(int p_from_id, int p_to_id);
};

// The same for points in the plane.
class AStar2D : public Reference {
	OBJECT_CLASS(AStar2D, Reference);

	AStar graph;

	static Vector3 _to_3d(const Vector2 &p_position) { return Vector3(p_position.x, p_position.y, 0); }
	static Vector2 _to_2d(const Vector3 &p_position) { return Vector2(p_position.x, p_position.y); }

protected:
	static void _bind_methods();

public:
	virtual real_t _estimate_cost(int p_from_id, int p_to_id);
	virtual real_t _compute_cost(int p_from_id, int p_to_id);

	int get_available_point_id() const { return graph.get_available_point_id(); }
	void add_point(int p_id, const Vector2 &p_position, real_t p_weight_scale = 1) {
		graph.add_point(p_id, _to_3d(p_position), p_weight_scale);
	}
	void remove_point(int p_id) { graph.remove_point(p_id); }
	bool has_point(int p_id) const { return graph.has_point(p_id); }
	Array get_points() { return graph.get_points(); }
	int get_point_count() const { return graph.get_point_count(); }
	int get_point_capacity() const { return graph.get_point_capacity(); }
	void reserve_space(int p_num_nodes) { graph.reserve_space(p_num_nodes); }
	void clear() { graph.clear(); }

	Vector2 get_point_position(int p_id) const { return _to_2d(graph.get_point_position(p_id)); }
	void set_point_position(int p_id, const Vector2 &p_position) { graph.set_point_position(p_id, _to_3d(p_position)); }
	real_t get_point_weight_scale(int p_id) const { return graph.get_point_weight_scale(p_id); }
	void set_point_weight_scale(int p_id, real_t p_weight_scale) { graph.set_point_weight_scale(p_id, p_weight_scale); }
	void set_point_disabled(int p_id, bool p_disabled = true) { graph.set_point_disabled(p_id, p_disabled); }
	bool is_point_disabled(int p_id) const { return graph.is_point_disabled(p_id); }

	void connect_points(int p_id, int p_with_id, bool p_bidirectional = true) { graph.connect_points(p_id, p_with_id, p_bidirectional); }
	void disconnect_points(int p_id, int p_with_id) { graph.disconnect_points(p_id, p_with_id); }
	bool are_points_connected(int p_id, int p_with_id) const { return graph.are_points_connected(p_id, p_with_id); }
	PoolIntArray get_point_connections(int p_id) { return graph.get_point_connections(p_id); }

	int get_closest_point(const Vector2 &p_position, bool p_include_disabled = false) const {
		return graph.get_closest_point(_to_3d(p_position), p_include_disabled);
	}
	Vector2 get_closest_position_in_segment(const Vector2 &p_position) const {
		return _to_2d(graph.get_closest_position_in_segment(_to_3d(p_position)));
	}

	PoolVector2Array get_point_path(int p_from_id, int p_to_id);
	PoolIntArray get_id_path(int p_from_id, int p_to_id);
};
