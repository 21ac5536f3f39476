// Upright rectangle. Its end is position + size; a negative size is kept until `abs` turns it round. `Rect2i` is its twin
// for pixels.
#pragma once

#include "core/math/vector2.h"

struct Transform2D;

struct Rect2 {
	Point2 position;
	Size2 size;

	constexpr Rect2() = default;
	constexpr Rect2(const Point2 &p_position, const Size2 &p_size) : position(p_position), size(p_size) {}
	constexpr Rect2(real_t p_x, real_t p_y, real_t p_width, real_t p_height) : position(p_x, p_y), size(p_width, p_height) {}

	constexpr Point2 get_end() const { return position + size; }
	constexpr void set_end(const Point2 &p_end) { size = p_end - position; }

	constexpr bool operator==(const Rect2 &p_rect) const { return position == p_rect.position && size == p_rect.size; }
	constexpr bool operator!=(const Rect2 &p_rect) const { return !(*this == p_rect); }
	bool is_equal_approx(const Rect2 &p_rect) const {
		return position.is_equal_approx(p_rect.position) && size.is_equal_approx(p_rect.size);
	}

	constexpr real_t get_area() const { return size.x * size.y; }
	constexpr bool has_no_area() const { return size.x <= 0 || size.y <= 0; }

	// The far edges do not belong to the rectangle.
	constexpr bool has_point(const Point2 &p_point) const {
		const Point2 end = get_end();
		return !(p_point.x < position.x || p_point.y < position.y || p_point.x >= end.x || p_point.y >= end.y);
	}

	// Rectangles that only touch intersect when borders are included.
	constexpr bool intersects(const Rect2 &p_rect, bool p_include_borders = false) const {
		const Point2 end = get_end(), other_end = p_rect.get_end();
		if (p_include_borders) {
			return !(position.x > other_end.x || p_rect.position.x > end.x || position.y > other_end.y || p_rect.position.y > end.y);
		}
		return !(position.x >= other_end.x || p_rect.position.x >= end.x || position.y >= other_end.y || p_rect.position.y >= end.y);
	}

	constexpr bool encloses(const Rect2 &p_rect) const {
		const Point2 end = get_end(), other_end = p_rect.get_end();
		return p_rect.position.x >= position.x && p_rect.position.y >= position.y && other_end.x <= end.x && other_end.y <= end.y;
	}

	// What both have in common; all zeros when they do not intersect.
	constexpr Rect2 clip(const Rect2 &p_rect) const {
		if (!intersects(p_rect)) {
			return Rect2();
		}
		const Point2 end = get_end(), other_end = p_rect.get_end();
		const Point2 from(MAX(position.x, p_rect.position.x), MAX(position.y, p_rect.position.y));
		return Rect2(from, Point2(MIN(end.x, other_end.x), MIN(end.y, other_end.y)) - from);
	}

	// The smallest rectangle that holds both; one without area counts with its position.
	constexpr Rect2 merge(const Rect2 &p_rect) const {
		const Point2 end = get_end(), other_end = p_rect.get_end();
		const Point2 from(MIN(position.x, p_rect.position.x), MIN(position.y, p_rect.position.y));
		return Rect2(from, Point2(MAX(end.x, other_end.x), MAX(end.y, other_end.y)) - from);
	}

	constexpr void expand_to(const Point2 &p_point) {
		Point2 from = position, end = get_end();
		_expand_axis(from.x, end.x, p_point.x);
		_expand_axis(from.y, end.y, p_point.y);
		position = from;
		size = end - from;
	}
	constexpr Rect2 expand(const Point2 &p_point) const {
		Rect2 rect = *this;
		rect.expand_to(p_point);
		return rect;
	}

	constexpr Rect2 grow(real_t p_by) const { return Rect2(position - Vector2(p_by, p_by), size + Vector2(2 * p_by, 2 * p_by)); }
	constexpr Rect2 grow_individual(real_t p_left, real_t p_top, real_t p_right, real_t p_bottom) const {
		return Rect2(position.x - p_left, position.y - p_top, size.x + p_left + p_right, size.y + p_top + p_bottom);
	}
	// A margin that is none of the four `Margin` values changes nothing.
	constexpr Rect2 grow_margin(int p_margin, real_t p_by) const {
		return grow_individual(p_margin == MARGIN_LEFT ? p_by : 0, p_margin == MARGIN_TOP ? p_by : 0, p_margin == MARGIN_RIGHT ? p_by : 0,
				p_margin == MARGIN_BOTTOM ? p_by : 0);
	}

	// The same area with a size that is not negative.
	Rect2 abs() const {
		return Rect2(position.x + MIN(size.x, real_t(0)), position.y + MIN(size.y, real_t(0)), std::abs(size.x), std::abs(size.y));
	}

	// Against another rectangle that the transform places.
	bool intersects_transformed(const Transform2D &p_xform, const Rect2 &p_rect) const;
	// On a hit, where the segment enters and the outward normal of that side; (0, 0) when it starts inside.
	bool intersects_segment(const Point2 &p_from, const Point2 &p_to, Point2 *r_position = nullptr, Vector2 *r_normal = nullptr) const;

	operator String() const;

private:
	static constexpr void _expand_axis(real_t &r_from, real_t &r_end, real_t p_value) {
		if (p_value < r_from) {
			r_from = p_value;
		}
		if (p_value > r_end) {
			r_end = p_value;
		}
	}
};

struct Rect2i {
	Point2i position;
	Size2i size;

	constexpr Rect2i() = default;
	constexpr Rect2i(const Point2i &p_position, const Size2i &p_size) : position(p_position), size(p_size) {}
	constexpr Rect2i(int32_t p_x, int32_t p_y, int32_t p_width, int32_t p_height) : position(p_x, p_y), size(p_width, p_height) {}
	constexpr explicit Rect2i(const Rect2 &p_rect) : position(p_rect.position), size(p_rect.size) {}
	constexpr operator Rect2() const { return Rect2(position, size); }

	constexpr bool operator==(const Rect2i &p_rect) const { return position == p_rect.position && size == p_rect.size; }
	constexpr bool operator!=(const Rect2i &p_rect) const { return !(*this == p_rect); }

	constexpr bool has_no_area() const { return size.x <= 0 || size.y <= 0; }

	// What both have in common, of size 0 where they only touch; all zeros when they lie apart.
	constexpr Rect2i clip(const Rect2i &p_rect) const {
		Rect2i result;
		return _clip_axis(position.x, size.x, p_rect.position.x, p_rect.size.x, result.position.x, result.size.x) &&
						_clip_axis(position.y, size.y, p_rect.position.y, p_rect.size.y, result.position.y, result.size.y)
				? result
				: Rect2i();
	}

private:
	// In 64 bits: positions and sizes come from callers and their sums may pass the range.
	static constexpr bool _clip_axis(int64_t p_a, int64_t p_size_a, int64_t p_b, int64_t p_size_b, int32_t &r_position, int32_t &r_size) {
		const int64_t from = MAX(p_a, p_b), end = MIN(p_a + p_size_a, p_b + p_size_b);
		r_position = int32_t(from);
		r_size = int32_t(end - from);
		return !(p_b > p_a + p_size_a || p_a > p_b + p_size_b);
	}
};
