#include "core/geometry/geometry.h"

static constexpr int MAX_ATLAS_WIDTH = 4096;

namespace {

struct _AtlasWorkRect {
	Vector2i size;
	Vector2i position;
	// In the caller's list.
	int index = 0;
};

struct WidestFirst {
	bool operator()(const _AtlasWorkRect &p_a, const _AtlasWorkRect &p_b) const { return p_a.size.width > p_b.size.width; }
};

} // namespace

// Rectangles go side by side into runs. One that ends no lower than the run's first stays open: the next is put under it.
// False when the atlas gets too high for the coordinates.
static bool pack(LocalVector<_AtlasWorkRect> &r_rects, int p_width, Vector2i &r_size) {
	LocalVector<int> column_heights;
	column_heights.resize(p_width);
	int64_t first_bottom = 0;
	int column = 0;
	r_size = Vector2i();
	for (_AtlasWorkRect &rect : r_rects) {
		if (column + rect.size.width > p_width) {
			column = 0;
		}
		int *begin = column_heights.ptr() + column, *end = begin + rect.size.width;
		rect.position = Vector2i(column, *std::max_element(begin, end));
		const int64_t bottom = int64_t(rect.position.y) + rect.size.height;
		if (bottom > INT32_MAX) {
			return false;
		}
		std::fill(begin, end, int(bottom));
		r_size = Vector2i(MAX(r_size.x, column + rect.size.width), MAX(r_size.y, int(bottom)));
		if (column == 0) {
			first_bottom = bottom;
		}
		if (column == 0 || bottom > first_bottom) {
			column += rect.size.width;
		}
	}
	return true;
}

void Geometry::make_atlas(const Vector<Vector2i> &p_rects, Vector<Vector2i> &r_positions, Vector2i &r_size) {
	FAIL_IF(p_rects.size() == 0);
	LocalVector<_AtlasWorkRect> rects;
	for (int i = 0; i < p_rects.size(); ++i) {
		FAIL_IF(p_rects[i].width <= 0);
		FAIL_IF(p_rects[i].height <= 0);
		rects.push_back({ p_rects[i], Vector2i(), i });
	}
	rects.sort_custom<WidestFirst>();

	// Textures are as wide and high as a power of two: the squarest of those wins, the narrowest among equals.
	LocalVector<_AtlasWorkRect> best;
	Vector2i best_size;
	real_t best_aspect = 1e20;
	for (int width = 1; width <= MAX_ATLAS_WIDTH; width *= 2) {
		Vector2i size;
		if (width < rects[0].size.width || !pack(rects, width, size)) {
			continue;
		}
		const real_t w = next_power_of_2(size.width), h = next_power_of_2(size.height);
		const real_t aspect = h > w ? h / w : w / h;
		if (aspect < best_aspect) {
			best = rects;
			best_size = size;
			best_aspect = aspect;
		}
	}
	FAIL_IF(best.empty(), "The rectangles are too large for an atlas.");

	Vector<Vector2i> positions;
	positions.resize(p_rects.size());
	for (const _AtlasWorkRect &rect : best) {
		positions.set(rect.index, rect.position);
	}
	r_positions = positions;
	r_size = best_size;
}
