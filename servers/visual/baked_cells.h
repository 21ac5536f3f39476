// What bakes of light leave behind, and the rendering server reads: cells of octrees, as scenes store them. The first cell is the root.
// Bits 0, 1 and 2 of a child's place stand for the upper half in X, Y and Z.
#pragma once

#include <cstdint>

inline constexpr uint32_t NO_BAKED_CELL = 0xFFFFFFFF;

// Of a GI probe. Its data is a header of 16 integers - 0, the number of levels, the finest cells in X, Y and Z, the number of cells, how
// many of them are on the last level - and then the cells. Colours are bytes from the highest to the lowest.
struct GIProbeCell {
	static constexpr int HEADER_SIZE = 16;

	uint32_t children[8];
	uint32_t albedo;
	// With its intensity in the lowest byte, where 255 is 8.
	uint32_t emission;
	uint32_t normal;
	// The level in the upper half. Below, how much of the cell is solid.
	uint32_t level_alpha;

	uint8_t get_alpha() const { return uint8_t(level_alpha >> 8); }
};
static_assert(sizeof(GIProbeCell) == 48);

// Of a lightmap's capture, for what moves.
struct VoxelLightBakerOctree {
	static constexpr uint32_t CHILD_EMPTY = NO_BAKED_CELL;

	// From -X, +X, -Y, +Y, -Z and +Z; 1024 is 1.
	uint16_t light[6][3];
	// How much of the cell is solid.
	float alpha;
	uint32_t children[8];
};
static_assert(sizeof(VoxelLightBakerOctree) == 72);
