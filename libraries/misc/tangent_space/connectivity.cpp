/*
 * Gives equal corners one common name in the corner list, then uses those names to find which
 * triangles meet at an edge. weld_corners sorts the entries into cells along the longest axis, and
 * Welder halves each cell until one place is left, where it compares whole corners.
 * build_neighbours lists the edges by corner names, sorts them to bring equal ones together, and
 * pairs those that run in opposite directions. It needs the welded names, since triangles with
 * unmerged corners would share no edge.
 */
#include "libraries/misc/tangent_space/tangent_space_internal.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <unordered_map>

// Holds a copy of the position, so that splitting can reorder these while the list keeps its
// order.
struct WeldVertex {
	TangentVector pos;
	// In the corner list.
	int entry;
};

static int get_longest_axis(const TangentVector &p_min, const TangentVector &p_max) {
	const TangentVector extent = p_max - p_min;
	return extent.y > extent.x && extent.y > extent.z ? 1 : extent.z > extent.x ? 2 : 0;
}

static void expand(float p_value, float &r_min, float &r_max) {
	if (r_min > p_value) {
		r_min = p_value;
	} else if (r_max < p_value) {
		r_max = p_value;
	}
}

struct CornerHash {
	size_t operator()(const TangentCorner &p_corner) const {
		uint64_t hash = 0;
		const TangentVector &position = p_corner.position, &normal = p_corner.normal;
		for (float number : { position.x, position.y, position.z, normal.x, normal.y, normal.z, p_corner.u, p_corner.v }) {
			// The same for both zeros.
			hash = (hash ^ std::bit_cast<uint32_t>(number + 0.0f)) * 0x9E3779B97F4A7C15u;
			hash ^= hash >> 32;
		}
		return hash;
	}
};

class Welder {
	const std::vector<TangentCorner> &corners;
	CornerList &list;

	// Each entry takes the name of the first one that is equal.
	void _weld(const WeldVertex *p_vertices, int p_left, int p_right) {
		// Up to 33 entries are compared in pairs; beyond that a hash table avoids the quadratic
		// cost.
		if (p_right - p_left > 32) {
			std::unordered_map<TangentCorner, int, CornerHash> first;
			for (int l = p_left; l <= p_right; ++l) {
				int &name = list[p_vertices[l].entry];
				name = first.try_emplace(corners[name], name).first->second;
			}
			return;
		}
		for (int l = p_left; l <= p_right; ++l) {
			int &name = list[p_vertices[l].entry];
			for (int l2 = p_left; l2 < l; ++l2) {
				const int other = list[p_vertices[l2].entry];
				if (corners[name] == corners[other]) {
					name = other;
					break;
				}
			}
		}
	}

public:
	Welder(const std::vector<TangentCorner> &p_corners, CornerList &r_list) : corners(p_corners), list(r_list) {}

	// Splits the longest side in the middle until all that is left lies in one place.
	void merge(WeldVertex *r_vertices, int p_left, int p_right) {
		TangentVector min = r_vertices[p_left].pos, max = min;
		for (int l = p_left + 1; l <= p_right; ++l) {
			expand(r_vertices[l].pos.x, min.x, max.x);
			expand(r_vertices[l].pos.y, min.y, max.y);
			expand(r_vertices[l].pos.z, min.z, max.z);
		}
		const int channel = get_longest_axis(min, max);
		const float separator = 0.5f * (max[channel] + min[channel]);
		// Fails when the extent is zero, or when the middle of two adjacent floats rounds to one
		// of them. Otherwise both halves get at least one entry, so the recursion ends.
		if (!(separator < max[channel] && separator > min[channel])) {
			_weld(r_vertices, p_left, p_right);
			return;
		}

		int left = p_left, right = p_right;
		while (left < right) {
			while (left < right && r_vertices[left].pos[channel] < separator) {
				++left;
			}
			while (left < right && !(r_vertices[right].pos[channel] < separator)) {
				--right;
			}
			if (left < right) {
				std::swap(r_vertices[left], r_vertices[right]);
				++left;
				--right;
			}
		}
		// The entry where both meet may not have been tested yet. Afterwards everything up to
		// right is below the separator and everything from left on isn't.
		if (left == right) {
			if (r_vertices[left].pos[channel] < separator) {
				++left;
			} else {
				--right;
			}
		}
		if (p_left < right) {
			merge(r_vertices, p_left, right);
		}
		if (left < p_right) {
			merge(r_vertices, left, p_right);
		}
	}
};

void weld_corners(const std::vector<TangentCorner> &p_corners, const TangentVector &p_first_position, CornerList &r_list) {
	// Entry 0 is represented by the given position, so its own may lie outside this range;
	// get_cell clamps it.
	TangentVector min = p_first_position, max = min;
	for (size_t i = 1; i < r_list.size(); ++i) {
		const TangentVector &position = p_corners[r_list[i]].position;
		expand(position.x, min.x, max.x);
		expand(position.y, min.y, max.y);
		expand(position.z, min.z, max.z);
	}
	const int axis = get_longest_axis(min, max);

	// Sorts the entries into cells along that axis.
	constexpr int CELLS = 2048;
	const auto get_cell = [&](int p_entry) {
		// With a range from 0 to 8, position 2 falls into cell 512 and position 8 into the last,
		// 2047. If all lie in one place, 0 / 0 gives NaN, which fails both tests below and ends in
		// cell 0.
		const float cell = (p_corners[r_list[p_entry]].position[axis] - min[axis]) / (max[axis] - min[axis]) * CELLS;
		return cell >= CELLS ? CELLS - 1 : cell > 0 ? int(cell) : 0;
	};
	std::vector<int> starts(CELLS + 1);
	for (size_t i = 0; i < r_list.size(); ++i) {
		++starts[get_cell(i) + 1];
	}
	// Counts of 2, 0 and 3 become starts 0, 2, 2 and 5: cell i reaches from starts[i] up to
	// starts[i + 1].
	for (int i = 0; i < CELLS; ++i) {
		starts[i + 1] += starts[i];
	}
	std::vector<WeldVertex> vertices(r_list.size());
	std::vector<int> next(starts.begin(), starts.end() - 1);
	for (size_t i = 0; i < r_list.size(); ++i) {
		vertices[next[get_cell(i)]++] = { p_corners[r_list[i]].position, int(i) };
	}

	Welder welder(p_corners, r_list);
	for (int i = 0; i < CELLS; ++i) {
		// Equal positions get the same cell, so no pair is missed by welding the cells one by one.
		if (starts[i + 1] - starts[i] >= 2) {
			welder.merge(vertices.data() + starts[i], 0, starts[i + 1] - starts[i] - 1);
		}
	}
}

struct TriEdge {
	// The lower name of its corners, the higher one, the triangle.
	int channels[3];

	bool has_corners_of(const TriEdge &p_edge) const { return channels[0] == p_edge.channels[0] && channels[1] == p_edge.channels[1]; }
};

static constexpr uint32_t SORT_SEED = 39871946;

// Not stable, and which equal edge comes first decides who are neighbours: no other sort will do.
static void sort_edges(TriEdge *r_edges, int p_left, int p_right, int p_channel, uint32_t p_seed) {
	const int count = p_right - p_left + 1;
	if (count < 2) {
		return;
	}
	if (count == 2) {
		if (r_edges[p_left].channels[p_channel] > r_edges[p_right].channels[p_channel]) {
			std::swap(r_edges[p_left], r_edges[p_right]);
		}
		return;
	}
	// The first seed is fixed and the sum wraps as unsigned, so the same edges give the same
	// pivots on each run.
	p_seed += std::rotl(p_seed, int(p_seed & 31)) + 3;
	const int pivot = r_edges[p_left + p_seed % uint32_t(count)].channels[p_channel];
	int left = p_left, right = p_right;
	// The scans need no bounds check: the pivot's value is in the range at first, and later the
	// swapped edges stop both sides.
	do {
		while (r_edges[left].channels[p_channel] < pivot) {
			++left;
		}
		while (r_edges[right].channels[p_channel] > pivot) {
			--right;
		}
		if (left <= right) {
			std::swap(r_edges[left], r_edges[right]);
			++left;
			--right;
		}
	} while (left <= right);
	if (p_left < right) {
		sort_edges(r_edges, p_left, right, p_channel, p_seed);
	}
	if (left < p_right) {
		sort_edges(r_edges, left, p_right, p_channel, p_seed);
	}
}

// The number of the edge in the triangle, and the corner that it comes from there.
static int get_edge_number(const int *p_corners, const TriEdge &p_edge, int &r_from) {
	const auto is_end = [&](int p_corner) { return p_corner == p_edge.channels[0] || p_corner == p_edge.channels[1]; };
	// Edge i runs from corner i to the next one: for corners 5, 9, 7 the edge between 5 and 7 is
	// number 2 and comes from 7.
	const int number = is_end(p_corners[0]) ? (is_end(p_corners[1]) ? 0 : 2) : 1;
	r_from = p_corners[number];
	return number;
}

void build_neighbours(std::vector<TriInfo> &r_triangles, const CornerList &p_list, int p_triangle_count) {
	std::vector<TriEdge> edges(size_t(p_triangle_count) * 3);
	for (int f = 0; f < p_triangle_count; ++f) {
		for (int i = 0; i < 3; ++i) {
			const int a = p_list[f * 3 + i], b = p_list[f * 3 + (i + 1) % 3];
			edges[f * 3 + i] = { { std::min(a, b), std::max(a, b), f } };
		}
	}
	const int count = int(edges.size());
	sort_edges(edges.data(), 0, count - 1, 0, SORT_SEED);
	// The last run stays as it is, both times.
	for (int i = 1, start = 0; i < count; ++i) {
		if (edges[start].channels[0] != edges[i].channels[0]) {
			sort_edges(edges.data(), start, i - 1, 1, SORT_SEED);
			start = i;
		}
	}
	for (int i = 1, start = 0; i < count; ++i) {
		if (!edges[start].has_corners_of(edges[i])) {
			sort_edges(edges.data(), start, i - 1, 2, SORT_SEED);
			start = i;
		}
	}

	// Each edge takes the next free one that runs the other way.
	for (int start = 0, end = 0; start < count; start = end) {
		while (end < count && edges[start].has_corners_of(edges[end])) {
			++end;
		}
		// By whether they come from the lower corner: none before is free.
		int next_free[2] = { start, start };
		for (int i = start; i < end; ++i) {
			const int f = edges[i].channels[2];
			int from;
			int &neighbour = r_triangles[f].neighbour[get_edge_number(&p_list[f * 3], edges[i], from)];
			if (neighbour != -1) {
				continue;
			}
			// What this cursor has passed runs the same way or is taken, so it need not be looked
			// at again.
			int &j = next_free[from != edges[i].channels[0]];
			for (j = std::max(j, i + 1); j < end; ++j) {
				const int t = edges[j].channels[2];
				int other_from;
				int &other_neighbour = r_triangles[t].neighbour[get_edge_number(&p_list[t * 3], edges[j], other_from)];
				// Triangles 1, 2, 3 and 2, 1, 4 run along their common edge in opposite ways and
				// become each other's neighbour. Both slots are filled at once, so a third
				// triangle at this edge can't take either of them.
				if (other_from != from && other_neighbour == -1) {
					neighbour = t;
					other_neighbour = f;
					break;
				}
			}
		}
	}
}
