// What GI probes hold: a tree of cells, made from those of its last level that have something in them.
#pragma once

#include "core/containers/pool_vector.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

struct Leaf {
	int x, y, z;
	uint32_t albedo, emission, normal, alpha;
};

// Walks from the root to each leaf, one bit of the coordinates per level, highest first. With 4
// levels, a leaf at (5, 0, 1) takes child 1 for bit 2, child 0 for bit 1 and child 5 for bit 0.
inline PoolVector<int> make_cells(int p_level_count, int p_width, int p_height, int p_depth, const std::vector<Leaf> &p_leaves) {
	std::vector<std::array<uint32_t, 12>> cells;
	const auto add_cell = [&](int p_level) {
		cells.emplace_back();
		// All bits set in the first eight values means that there is no such child.
		cells.back().fill(0xFFFFFFFF);
		cells.back()[11] = p_level << 16 | 255 << 8;
		return uint32_t(cells.size() - 1);
	};
	add_cell(0);
	for (const Leaf &leaf : p_leaves) {
		uint32_t cell = 0;
		for (int level = 1; level < p_level_count; ++level) {
			const int bit = p_level_count - 1 - level;
			const int child = (leaf.x >> bit & 1) | (leaf.y >> bit & 1) << 1 | (leaf.z >> bit & 1) << 2;
			if (cells[cell][child] == 0xFFFFFFFF) {
				// Adding may move the vector's storage, so the parent is looked up afresh
				// afterwards.
				const uint32_t added = add_cell(level);
				cells[cell][child] = added;
			}
			cell = cells[cell][child];
		}
		// A later leaf at the same place overwrites the earlier one.
		cells[cell][8] = leaf.albedo;
		cells[cell][9] = leaf.emission;
		cells[cell][10] = leaf.normal;
		cells[cell][11] = (p_level_count - 1) << 16 | leaf.alpha << 8;
	}
	PoolVector<int> data;
	data.resize(16 + int(cells.size()) * 12);
	const auto write = data.write();
	const int header[16] = { 0, p_level_count, p_width, p_height, p_depth, int(cells.size()) };
	std::copy_n(header, 16, write.ptr());
	memcpy(write.ptr() + 16, cells.data(), cells.size() * 48);
	return data;
}
