#include "scene/fonts/glyph_atlas.h"

GlyphAtlas::GlyphAtlas(int p_side) {
	column_heights.resize(p_side);
	std::fill(column_heights.begin(), column_heights.end(), 0);
}

bool GlyphAtlas::place(const Size2i &p_size, Point2i &r_position) {
	const int side = int(column_heights.size());
	if (p_size.x > side || p_size.y > side) {
		return false;
	}
	// Of the columns that the picture would cover those that no later one reaches, so that the first of them is the highest.
	LocalVector<int> peaks;
	peaks.resize(side);
	int first = 0, end = 0;
	Point2i best(0, side);
	for (int x = 0; x < side; ++x) {
		while (end > first && column_heights[peaks[end - 1]] <= column_heights[x]) {
			--end;
		}
		peaks[end++] = x;
		const int left = x + 1 - p_size.x;
		if (left < 0) {
			continue;
		}
		if (peaks[first] < left) {
			++first;
		}
		if (const int top = column_heights[peaks[first]]; top < best.y) {
			best = Point2i(left, top);
		}
	}
	if (best.y + p_size.y > side) {
		return false;
	}
	std::fill_n(column_heights.begin() + best.x, p_size.x, best.y + p_size.y);
	r_position = best;
	return true;
}
