// Upright box. Its end is position + size; a negative size is kept until `abs` turns it round.
#pragma once

#include "core/math/plane.h"

struct AABB {
	Vector3 position;
	Vector3 size;

	constexpr AABB() = default;
	constexpr AABB(const Vector3 &p_position, const Vector3 &p_size) : position(p_position), size(p_size) {}

	constexpr Vector3 get_end() const { return position + size; }
	constexpr void set_end(const Vector3 &p_end) { size = p_end - position; }

	constexpr bool operator==(const AABB &p_box) const { return position == p_box.position && size == p_box.size; }
	constexpr bool operator!=(const AABB &p_box) const { return !(*this == p_box); }
	bool is_equal_approx(const AABB &p_box) const { return position.is_equal_approx(p_box.position) && size.is_equal_approx(p_box.size); }

	// The volume.
	constexpr real_t get_area() const { return size.x * size.y * size.z; }
	constexpr bool has_no_area() const { return size.x <= 0 || size.y <= 0 || size.z <= 0; }
	constexpr bool has_no_surface() const { return size.x <= 0 && size.y <= 0 && size.z <= 0; }

	// All faces belong to the box.
	constexpr bool has_point(const Vector3 &p_point) const {
		const Vector3 end = get_end();
		return !(p_point.x < position.x || p_point.y < position.y || p_point.z < position.z || p_point.x > end.x || p_point.y > end.y ||
				p_point.z > end.z);
	}

	// Boxes that only touch do not intersect.
	constexpr bool intersects(const AABB &p_box) const {
		const Vector3 end = get_end(), other_end = p_box.get_end();
		return !(position.x >= other_end.x || end.x <= p_box.position.x || position.y >= other_end.y || end.y <= p_box.position.y ||
				position.z >= other_end.z || end.z <= p_box.position.z);
	}

	// Strict at the far side: a box does not enclose itself.
	constexpr bool encloses(const AABB &p_box) const {
		const Vector3 end = get_end(), other_end = p_box.get_end();
		return position.x <= p_box.position.x && position.y <= p_box.position.y && position.z <= p_box.position.z && end.x > other_end.x &&
				end.y > other_end.y && end.z > other_end.z;
	}

	// Boxes that touch have a flat one in common; those that lie apart give all zeros.
	AABB intersection(const AABB &p_box) const;

	constexpr void merge_with(const AABB &p_box) {
		const Vector3 end = get_end(), other_end = p_box.get_end();
		position = Vector3(MIN(position.x, p_box.position.x), MIN(position.y, p_box.position.y), MIN(position.z, p_box.position.z));
		size = Vector3(MAX(end.x, other_end.x), MAX(end.y, other_end.y), MAX(end.z, other_end.z)) - position;
	}
	constexpr AABB merge(const AABB &p_box) const {
		AABB box = *this;
		box.merge_with(p_box);
		return box;
	}

	constexpr void expand_to(const Vector3 &p_point) {
		Vector3 begin = position, end = get_end();
		begin = Vector3(MIN(p_point.x, begin.x), MIN(p_point.y, begin.y), MIN(p_point.z, begin.z));
		end = Vector3(MAX(p_point.x, end.x), MAX(p_point.y, end.y), MAX(p_point.z, end.z));
		position = begin;
		size = end - begin;
	}
	constexpr AABB expand(const Vector3 &p_point) const {
		AABB box = *this;
		box.expand_to(p_point);
		return box;
	}

	constexpr AABB grow(real_t p_by) const {
		return AABB(position - Vector3(p_by, p_by, p_by), size + Vector3(2 * p_by, 2 * p_by, 2 * p_by));
	}
	// The same box with a size that is not negative.
	AABB abs() const {
		return AABB(position + Vector3(MIN(size.x, real_t(0)), MIN(size.y, real_t(0)), MIN(size.z, real_t(0))), size.abs());
	}

	// Among equal sides the earlier axis.
	constexpr int get_longest_axis_index() const { return size.max_axis(); }
	constexpr int get_shortest_axis_index() const { return size.x > size.y ? (size.y > size.z ? 2 : 1) : (size.x > size.z ? 2 : 0); }
	real_t get_longest_axis_size() const { return size[get_longest_axis_index()]; }
	real_t get_shortest_axis_size() const { return size[get_shortest_axis_index()]; }
	Vector3 get_longest_axis() const;
	Vector3 get_shortest_axis() const;

	// The corner farthest against the direction.
	constexpr Vector3 get_support(const Vector3 &p_dir) const {
		const Vector3 end = get_end();
		return Vector3(p_dir.x > 0 ? position.x : end.x, p_dir.y > 0 ? position.y : end.y, p_dir.z > 0 ? position.z : end.z);
	}
	// 8 corners: bit 2 of the index takes the far x, bit 1 the far y, bit 0 the far z.
	Vector3 get_endpoint(int p_corner) const;
	// 12 edges.
	void get_edge(int p_edge, Vector3 &r_from, Vector3 &r_to) const;

	// Whether corners lie on both sides.
	bool intersects_plane(const Plane &p_plane) const;
	// A ray that starts inside hits.
	bool intersects_ray(const Vector3 &p_from, const Vector3 &p_dir) const;
	// On a hit, where the segment enters and the outward normal of that face; (0, 0, 0) when it starts inside.
	bool intersects_segment(const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_clip = nullptr, Vector3 *r_normal = nullptr) const;

	operator String() const;
};
