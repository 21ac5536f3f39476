// Finds places for small pictures in one large square picture. They are never taken away again.
#pragma once

#include "core/containers/local_vector.h"
#include "core/math/vector2.h"

class GlyphAtlas {
	// The first free row of each column.
	LocalVector<int> column_heights;

public:
	explicit GlyphAtlas(int p_side = 0);
	// The highest place, of those the leftmost. False when there is no room.
	bool place(const Size2i &p_size, Point2i &r_position);
};
