// Colours along a line: stops, each an offset and a colour, with a straight blend between neighbours.
//
// Stops stay in the order in which they came until somebody asks for one by its index or for a colour; that sorts them by offset.
// Only `remove_point` and the two lists count in the order of storage. Threads may ask for colours at once, as long as none changes them.
#pragma once

#include "core/containers/vector.h"
#include "core/math/color.h"
#include "core/object/resource.h"

#include <atomic>

class Gradient : public Resource {
	OBJECT_CLASS(Gradient, Resource);

	struct Point {
		float offset = 0;
		Color color = Color(0, 0, 0, 1);
		bool operator<(const Point &p_point) const { return offset < p_point.offset; }
	};
	Vector<Point> points;
	std::atomic<bool> stops_sorted = true;

	void _sort();

protected:
	static void _bind_methods();

public:
	// From opaque black at 0 to opaque white at 1.
	Gradient();

	void add_point(float p_offset, const Color &p_color);
	void remove_point(int p_index);
	void set_offset(int pos, float p_offset);
	float get_offset(int pos);
	void set_color(int pos, const Color &p_color);
	Color get_color(int pos);
	int get_point_count() const { return points.size(); }

	void set_offsets(const Vector<float> &p_offsets);
	Vector<float> get_offsets() const;
	void set_colors(const Vector<Color> &p_colors);
	Vector<Color> get_colors() const;

	// Scripts call it "interpolate".
	Color get_color_at_offset(float p_offset) {
		const int count = points.size();
		if (count == 0) {
			return Color(0, 0, 0, 1);
		}
		if (unlikely(!stops_sorted)) {
			_sort();
		}
		const Point *stops = points.ptr();
		int low = 0;
		int high = count;
		// The first stop behind the offset.
		while (low < high) {
			const int middle = (low + high) / 2;
			if (stops[middle].offset > p_offset) {
				high = middle;
			} else {
				low = middle + 1;
			}
		}
		if (low == 0) {
			return stops[0].color;
		}
		const Point &first = stops[low - 1];
		if (low == count || first.offset == p_offset) {
			return first.color;
		}
		const float t = (p_offset - first.offset) / (stops[low].offset - first.offset);
		return first.color.linear_interpolate(stops[low].color, t);
	}
};
