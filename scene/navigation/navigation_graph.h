// Walkable polygons, joined wherever two of them have an edge between the same two corners: what navigation in 2D and in 3D share. A
// search leaves its marks in the polygons, so only one thread at a time may use a graph, also to ask.
//
// Whoever owns the polygons keeps them in one place of the memory from `join` to `part`.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"

template <typename V>
class NavigationGraph {
public:
	struct Polygon {
		struct Edge {
			// Stands for the corner where the edge begins. It ends where the next one begins.
			uint64_t point = 0;
			Polygon *neighbor = nullptr;
			// The number that the edge has in the neighbour.
			int neighbor_edge = -1;
		};
		LocalVector<Edge> edges;
		bool clockwise = false;

		// Marks of a search: where its way enters the polygon, how long it is until there, and through which edge; -1 before it comes.
		V entry;
		float distance = 0;
		int prev_edge = -1;
		// Cheaper polygons are tried first, where the search doesn't work it out anew.
		float cost = 0;

		int get_edge_count() const { return int(edges.size()); }
		uint64_t get_edge_end(int p_edge) const { return edges[(p_edge + 1) % edges.size()].point; }
	};

private:
	struct EdgeKey {
		// The smaller one first, so that the direction doesn't count.
		uint64_t a, b;

		EdgeKey(const Polygon &p_polygon, int p_edge) : a(p_polygon.edges[p_edge].point), b(p_polygon.get_edge_end(p_edge)) {
			if (a > b) {
				std::swap(a, b);
			}
		}
		bool operator<(const EdgeKey &p_key) const { return a != p_key.a ? a < p_key.a : b < p_key.b; }
	};

	struct Holder {
		Polygon *polygon;
		int edge;

		bool operator==(const Holder &) const = default;
		typename Polygon::Edge &get() const { return polygon->edges[edge]; }
	};

	// Who has an edge, in the order of their coming. The first two are joined; the others wait until one of these goes.
	Map<EdgeKey, LocalVector<Holder>> connections;

	static void _connect(const LocalVector<Holder> &p_holders, bool p_is_joined) {
		if (p_holders.size() >= 2) {
			const Holder &first = p_holders[0], &second = p_holders[1];
			first.get().neighbor = p_is_joined ? second.polygon : nullptr;
			first.get().neighbor_edge = p_is_joined ? second.edge : -1;
			second.get().neighbor = p_is_joined ? first.polygon : nullptr;
			second.get().neighbor_edge = p_is_joined ? first.edge : -1;
		}
	}

public:
	void join(Polygon *p_polygon) {
		for (int i = 0; i < p_polygon->get_edge_count(); ++i) {
			LocalVector<Holder> &holders = connections[EdgeKey(*p_polygon, i)];
			holders.push_back({ p_polygon, i });
			if (holders.size() == 2) {
				_connect(holders, true);
			}
		}
	}

	void part(Polygon *p_polygon) {
		for (int i = 0; i < p_polygon->get_edge_count(); ++i) {
			const EdgeKey key(*p_polygon, i);
			LocalVector<Holder> &holders = connections[key];
			_connect(holders, false);
			holders.erase({ p_polygon, i });
			_connect(holders, true);
			if (holders.empty()) {
				connections.erase(key);
			}
		}
	}
};
