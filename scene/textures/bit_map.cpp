/*
 * Keeps a picture as packed bits and turns what is set into outlines. A successful create sizes
 * and clears the buffer; pixels are then found by the bit number x + y * width, once the position
 * is checked or the rectangle cut by _clip. For polygons, trace_opaque_polygons looks for a set
 * pixel without a mark, mark_region marks what hangs together with it, _march_square walks around
 * it, and reduce thins out the points.
 */
#include "scene/textures/bit_map.h"

#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/text/print_string.h"

// Cuts the fraction off. What lies far outside of any picture stays outside.
static int to_pixel(double p_value) { return std::abs(p_value) < 1 << 30 ? int(p_value) : p_value > 0 ? 1 << 30 : -(1 << 30); }

void BitMap::create(const Size2 &p_size) {
	FAIL_IF(p_size.width < 1);
	FAIL_IF(p_size.height < 1);
	// Written this way round, it also stops a NaN, which passes both tests above. The limit lets
	// the number of any bit fit into an int.
	FAIL_IF(!(std::floor(double(p_size.width)) * std::floor(double(p_size.height)) <= INT32_MAX));
	const int new_width = int(p_size.width), new_height = int(p_size.height);
	Vector<uint8_t> new_bits;
	// 10 by 10 pixels take 100 / 8 + 1 = 13 bytes, 8 by 8 take 9. The members change only after
	// this has worked, so a refused size leaves the old picture whole.
	FAIL_IF(new_bits.resize(new_width * new_height / 8 + 1) != OK);
	memset(new_bits.ptrw(), 0, new_bits.size());
	bits = new_bits;
	width = new_width;
	height = new_height;
}

void BitMap::create_from_image_alpha(const Ref<Image> &p_image, float p_threshold) {
	FAIL_IF(p_image.is_null() || p_image->is_empty());
	const Ref<Image> image(memnew(Image));
	// A copy is converted, so the caller's image keeps its format.
	image->copy_internals_from(p_image);
	image->convert(Image::FORMAT_LA8);
	FAIL_IF(image->get_format() != Image::FORMAT_LA8);

	create(image->get_size());
	const PoolVector<uint8_t> data = image->get_data();
	const PoolVector<uint8_t>::Read r = data.read();
	uint8_t *w = bits.ptrw();
	for (int i = 0; i < width * height; ++i) {
		// Each pixel has two bytes, the second one alpha. With a threshold of 0.1, an alpha of 25
		// gives 0.098 and stays clear, while 26 gives 0.102 and is set.
		if (r[i * 2 + 1] / 255.0 > p_threshold) {
			w[i / 8] |= 1 << i % 8;
		}
	}
}

void BitMap::set_bit(const Point2 &p_position, bool p_value) {
	const int x = to_pixel(p_position.x), y = to_pixel(p_position.y);
	FAIL_INDEX(x, width);
	FAIL_INDEX(y, height);
	_write_bit(bits.ptrw(), x + y * width, p_value);
}

bool BitMap::get_bit(const Point2 &p_position) const {
	// 2.6 reads pixel 3 here, where set_bit would write pixel 2. At whole numbers both mean the
	// same pixel.
	const int x = to_pixel(Math::round(p_position.x)), y = to_pixel(Math::round(p_position.y));
	FAIL_INDEX_V(x, width, false);
	FAIL_INDEX_V(y, height, false);
	return _is_set(x, y);
}

Rect2i BitMap::_clip(const Rect2 &p_rect) const {
	// Position and size are cut one by one: x 1.5 with width 2.7 gives pixels 1 and 2. Callers
	// index the bits by the result without further checks.
	const Rect2i rect(to_pixel(p_rect.position.x), to_pixel(p_rect.position.y), to_pixel(p_rect.size.x), to_pixel(p_rect.size.y));
	return Rect2i(0, 0, width, height).clip(rect);
}

void BitMap::set_bit_rect(const Rect2 &p_rect, bool p_value) {
	const Rect2i rect = _clip(p_rect);
	uint8_t *w = bits.ptrw();
	for (int y = rect.position.y; y < rect.position.y + rect.size.y; ++y) {
		for (int x = rect.position.x; x < rect.position.x + rect.size.x; ++x) {
			_write_bit(w, x + y * width, p_value);
		}
	}
}

int BitMap::get_true_bit_count() const {
	int count = 0;
	for (const uint8_t byte : bits) {
		count += std::popcount(byte);
	}
	return count;
}

void BitMap::grow_mask(int p_pixels, const Rect2 &p_rect) {
	const Rect2i region = _clip(p_rect);
	if (p_pixels == 0 || region.has_no_area()) {
		return;
	}
	// Set pixels spread, or clear ones and all that lies outside the rectangle.
	const bool grows = p_pixels > 0;
	const int64_t radius = std::abs(int64_t(p_pixels));
	const int left = to_pixel(std::ceil(p_rect.position.x)), right = to_pixel(std::ceil(p_rect.position.x + p_rect.size.x));
	const int top = to_pixel(std::ceil(p_rect.position.y)), bottom = to_pixel(std::ceil(p_rect.position.y + p_rect.size.y));

	// How far it is along the row to what spreads, for each pixel.
	constexpr int FAR = 1 << 30;
	LocalVector<int> distances;
	distances.resize(uint32_t(width) * height);
	for (int y = 0; y < height; ++y) {
		int *row = &distances[uint32_t(y) * width];
		// Beyond the sides of the picture nothing is set. That is no source when growing, but one
		// when shrinking, so that the outermost pixels are then at distance 1 at most.
		int distance = grows ? FAR : 0;
		for (int x = 0; x < width; ++x) {
			const bool is_inside = x >= left && x < right && y >= top && y < bottom && _is_set(x, y);
			row[x] = distance = is_inside == grows ? 0 : MIN(distance + 1, FAR);
		}
		// The first pass knows only sources to the left, this one adds those to the right. When
		// growing, the row 0 1 0 0 holds FAR, 0, 1, 2 before it and 1, 0, 1, 2 after it.
		distance = grows ? FAR : 0;
		for (int x = width - 1; x >= 0; --x) {
			distance = MIN(row[x], distance + 1);
			row[x] = distance;
		}
	}

	const auto is_reached = [&](int p_x, int p_y) {
		// The rows above and below the picture count as clear too, but have no distances. Row 0 is
		// 1 away from the one above it, so shrinking by 1 clears it.
		if (!grows && MIN(p_y + 1, height - p_y) <= radius) {
			return true;
		}
		const int last = int(MIN<int64_t>(p_y + radius, height - 1));
		for (int y = int(MAX<int64_t>(p_y - radius, 0)); y <= last; ++y) {
			const int64_t distance = distances[uint32_t(y) * width + p_x], down = y - p_y;
			// The reach is round: with radius 2, a source 1 along and 1 down counts, as 2 <= 4,
			// but one 2 along and 1 down does not, as 5 > 4.
			if (distance * distance + down * down <= radius * radius) {
				return true;
			}
		}
		return false;
	};
	uint8_t *w = bits.ptrw();
	// All distances were taken before the first write, so a pixel changed here does not spread in
	// turn.
	for (int y = region.position.y; y < region.position.y + region.size.y; ++y) {
		for (int x = region.position.x; x < region.position.x + region.size.x; ++x) {
			if (_is_set(x, y) != grows && is_reached(x, y)) {
				_write_bit(w, x + y * width, grows);
			}
		}
	}
}

// Marks all that is connected to the start, corners included. The order of steps shows: what it leaves out gets an outline of its own.
template <typename IsSet>
static void mark_region(const Rect2i &p_rect, const Point2i &p_start, IsSet p_is_set, LocalVector<bool> &r_marks) {
	// A pixel to come back to, and the neighbour for which its scan was left. Kept on a stack of
	// its own, as recursion could go as deep as there are pixels.
	struct Step {
		Point2i center;
		Point2i next;
	};
	LocalVector<Step> stack;
	Point2i center = p_start;
	Point2i next;
	bool is_new = true;
	bool is_back = false;
	// Each turn scans the three by three pixels around the center, column by column. A set one
	// without a mark becomes the new center; when none is left, the previous center comes back
	// from the stack. The center is scanned as well, and so a lone start gets its mark.
	do {
		if (is_new) {
			next = center - Point2i(1, 1);
			is_new = false;
		}
		for (int x = next.x; x <= center.x + 1 && !is_new; ++x) {
			for (int y = next.y; y <= center.y + 1; ++y) {
				if (is_back) {
					// The scan goes on below the neighbour it had left, and later columns start at
					// the center's own row. Back at 5, 5 from 4, 4 it looks at rows 5 and 6 of
					// columns 4, 5 and 6.
					next.y = center.y;
					is_back = false;
					continue;
				}
				const Point2i at = Point2i(x, y) - p_rect.position;
				if (at.x < 0 || at.y < 0 || at.x >= p_rect.size.x || at.y >= p_rect.size.y) {
					continue;
				}
				bool &mark = r_marks[uint32_t(at.y) * p_rect.size.x + at.x];
				if (!mark && p_is_set(x, y)) {
					mark = true;
					stack.push_back({ center, Point2i(x, y) });
					center = Point2i(x, y);
					is_new = true;
					break;
				}
			}
		}
		if (!is_new && !stack.empty()) {
			const Step step = stack[stack.size() - 1];
			stack.resize(stack.size() - 1);
			center = step.center;
			next = step.next;
			is_back = true;
		}
	} while (is_new || is_back);
}

// Walks along the corners of pixels, with what is set on its right, until it is back.
Vector<Vector2> BitMap::_march_square(const Rect2i &p_rect, const Point2i &p_start) const {
	static constexpr Point2i UP(0, -1), RIGHT(1, 0), DOWN(0, 1), LEFT(-1, 0);
	// By the pixels around the corner that are set: 1 and 2 above it, 4 and 8 below.
	static constexpr Point2i STEPS[] = { Point2i(), UP, RIGHT, RIGHT, LEFT, UP, RIGHT, RIGHT, DOWN, UP, DOWN, DOWN, LEFT, UP, LEFT };
	const auto get = [this, &p_rect](int p_x, int p_y) {
		const Point2i at = Point2i(p_x, p_y) - p_rect.position;
		return at.x >= 0 && at.y >= 0 && at.x < p_rect.size.x && at.y < p_rect.size.y && _is_set(p_x, p_y);
	};

	Vector<Vector2> _points;
	// Where two pixels touch at a corner only. The second visit turns the other way.
	Set<Point2i> saddles;
	Point2i at = p_start;
	Point2i last_step;
	const int64_t max_steps = 2 * (int64_t(width) + 1) * (int64_t(height) + 1);
	int64_t count = 0;
	do {
		// For a lone pixel the walk starts at its top left corner with 8 and goes down, then 2
		// sends it right, 1 up and 4 left, which closes it after four points.
		const int sv = get(at.x - 1, at.y - 1) | get(at.x, at.y - 1) << 1 | get(at.x - 1, at.y) << 2 | get(at.x, at.y) << 3;
		// No edge passes through such a corner. 15 can come up when the start was left out by
		// mark_region amid set pixels; the empty result is then dropped by the caller.
		FAIL_IF_V(sv == 0 || sv == 15, Vector<Vector2>());
		Point2i step = STEPS[sv];
		// At 6 the walk goes right first and left the next time, at 9 up and then down, so both
		// pixels end up in one outline.
		if (sv == 6 || sv == 9) {
			if (saddles.has(at)) {
				saddles.erase(at);
				step = sv == 6 ? LEFT : DOWN;
			} else {
				saddles.insert(at);
			}
		}
		at = at + step;
		const Vector2 point(at.x - p_rect.position.x, at.y + p_rect.position.y);
		// A straight run moves its last point along. No step is 0, 0, so the first turn adds a
		// point and there is one to move.
		if (step == last_step) {
			_points.set(_points.size() - 1, point);
		} else {
			_points.push_back(point);
		}
		last_step = step;
		++count;
		FAIL_IF_V(count > max_steps, _points);
	} while (at != p_start);
	return _points;
}

static float line_distance(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b) {
	if (p_a.x == p_b.x) {
		return std::abs(p_point.x - p_a.x);
	}
	if (p_a.y == p_b.y) {
		return std::abs(p_point.y - p_a.y);
	}
	// Measures to the endless line, not just the stretch between the points: 2, 0 is 1.41 away
	// from the line through 0, 0 and 4, 4.
	const float slope = (p_b.y - p_a.y) / (p_b.x - p_a.x);
	const float intercept = p_a.y - slope * p_a.x;
	return float(std::abs(slope * p_point.x - p_point.y + intercept) / std::sqrt(slope * slope + 1.0));
}

// Leaves out the points between two that lie close to the line between them.
static Vector<Vector2> simplify_polyline(const Vector<Vector2> &p_points, float p_epsilon) {
	struct Part {
		int begin;
		int end;
	};
	Vector<Vector2> result;
	LocalVector<Part> parts = { { 0, p_points.size() } };
	while (!parts.empty()) {
		const auto [begin, end] = parts[parts.size() - 1];
		parts.resize(parts.size() - 1);
		int farthest = -1;
		float max_distance = 0;
		for (int i = begin + 1; i < end - 1; ++i) {
			const float distance = line_distance(p_points[i], p_points[begin], p_points[end - 1]);
			if (distance > max_distance) {
				farthest = i;
				max_distance = distance;
			}
		}
		if (max_distance > p_epsilon) {
			// The rear part goes on first, so the front one is handled first and the points stay
			// in order. As `end` is one past the last point, 0 to 9 split at 4 gives points 0 to 3
			// and 4 to 8, none of them twice.
			parts.push_back({ farthest, end });
			parts.push_back({ begin, farthest });
		} else {
			result.push_back(p_points[begin]);
			if (end - begin > 1) {
				result.push_back(p_points[end - 1]);
			}
		}
	}
	return result;
}

static Vector<Vector2> reduce(const Vector<Vector2> &p_points, const Rect2i &p_rect, float p_epsilon) {
	const int size = p_points.size();
	print_verbose("BitMap: Pre reduce: " + itos(size));
	FAIL_IF_V(size < 3, Vector<Vector2>());
	if (size < 9) {
		return p_points;
	}
	// At most half of the shorter side: in a rectangle of 10 by 4, an epsilon of 5 becomes 2. At
	// 0, points exactly on the line still go.
	const float epsilon = p_epsilon < 0 ? 0 : MIN(p_epsilon, MIN(p_rect.size.x, p_rect.size.y) * 0.5f);
	Vector<Vector2> result = simplify_polyline(p_points, epsilon);
	const Vector2 first = result[0], last = result[result.size() - 1];
	// The two ends of the outline meet here. With an epsilon of 4, 0, 0 and 1, 1 are 1.41 apart,
	// less than 2, and become the one point 0, 1.
	if (last.y > first.y && last.distance_to(first) < epsilon * 0.5f) {
		result.set(0, Vector2(first.x, last.y));
		result.resize(result.size() - 1);
	}
	return result;
}

Vector<Vector<Vector2>> BitMap::trace_opaque_polygons(const Rect2 &p_rect, float p_epsilon) const {
	const Rect2i rect = _clip(p_rect);
	print_verbose(
			"BitMap: Rect: " + itos(rect.position.x) + ", " + itos(rect.position.y) + ", " + itos(rect.size.x) + ", " + itos(rect.size.y));
	Vector<Vector<Vector2>> polygons;
	if (rect.has_no_area()) {
		return polygons;
	}
	LocalVector<bool> marks;
	marks.resize(uint32_t(rect.size.x) * rect.size.y);
	std::fill(marks.begin(), marks.end(), false);
	for (int y = 0; y < rect.size.y; ++y) {
		for (int x = 0; x < rect.size.x; ++x) {
			const Point2i start = rect.position + Point2i(x, y);
			// Row by row, the first pixel met of a region has none of it above or to its left in
			// the row, so its top left corner lies on the outline. The marks keep the others from
			// starting again.
			if (marks[uint32_t(y) * rect.size.x + x] || !_is_set(start.x, start.y)) {
				continue;
			}
			mark_region(
					rect, start, [this](int p_x, int p_y) { return _is_set(p_x, p_y); }, marks);
			const Vector<Vector2> polygon = reduce(_march_square(rect, start), rect, p_epsilon);
			print_verbose("BitMap: Post reduce: " + itos(polygon.size()));
			if (polygon.size() >= 3) {
				polygons.push_back(polygon);
			} else {
				print_verbose("Invalid polygon, skipped");
			}
		}
	}
	return polygons;
}

Array BitMap::_opaque_to_polygons(const Rect2 &p_rect, float p_epsilon) const {
	Array result;
	for (const Vector<Vector2> &polygon : trace_opaque_polygons(p_rect, p_epsilon)) {
		result.push_back(polygon);
	}
	return result;
}

void BitMap::_set_data(const Dictionary &p_d) {
	FAIL_IF(!p_d.has("size"));
	FAIL_IF(!p_d.has("data"));
	// Has to come before the copy, as it sizes and clears the buffer that the bytes are laid over.
	create(p_d.get_valid("size"));
	// Files may hold any number of bytes; the rest stays clear.
	const PoolVector<uint8_t> data = p_d.get_valid("data");
	if (const int size = MIN(data.size(), bits.size()); size > 0) {
		memcpy(bits.ptrw(), data.read().ptr(), size);
	}
}

Dictionary BitMap::_get_data() const {
	PoolVector<uint8_t> data;
	data.resize(bits.size());
	if (!bits.empty()) {
		memcpy(data.write().ptr(), bits.ptr(), bits.size());
	}
	Dictionary result;
	result["size"] = get_size();
	result["data"] = data;
	return result;
}

void BitMap::_bind_methods() {
	ClassDB::bind_method({ "create", "size" }, &BitMap::create);
	ClassDB::bind_method({ "create_from_image_alpha", "image", "threshold" }, &BitMap::create_from_image_alpha, 0.1);
	ClassDB::bind_method({ "set_bit", "position", "bit" }, &BitMap::set_bit);
	ClassDB::bind_method({ "get_bit", "position" }, &BitMap::get_bit);
	ClassDB::bind_method({ "set_bit_rect", "rect", "bit" }, &BitMap::set_bit_rect);
	ClassDB::bind_method({ "get_true_bit_count" }, &BitMap::get_true_bit_count);
	ClassDB::bind_method({ "get_size" }, &BitMap::get_size);
	ClassDB::bind_method({ "_set_data" }, &BitMap::_set_data);
	ClassDB::bind_method({ "_get_data" }, &BitMap::_get_data);
	ClassDB::bind_method({ "grow_mask", "pixels", "rect" }, &BitMap::grow_mask);
	// Scripts get the variant that returns a plain Array, and may leave out the epsilon.
	ClassDB::bind_method({ "opaque_to_polygons", "rect", "epsilon" }, &BitMap::_opaque_to_polygons, 2.0);
	BIND_PROPERTY(
			PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
}
