// A value that changes along an offset from 0 to 1: points with a slope on either side, and cubic pieces between them.
//
// `interpolate_baked` reads a lazy table, made when it is first asked for after a change. Threads may read a curve at once, as long as none
// changes it.
#pragma once

#include "core/base/first_use.h"
#include "core/containers/vector.h"
#include "core/math/math_funcs.h"
#include "core/math/vector2.h"
#include "core/object/resource.h"

class Curve : public Resource {
	OBJECT_CLASS(Curve, Resource);

public:
	enum TangentMode : int {
		// The slope is what was set.
		TANGENT_FREE,
		// The slope follows the straight line to the neighbour.
		TANGENT_LINEAR,
		TANGENT_MODE_COUNT,
	};

	struct Point {
		// The offset and the value there.
		Vector2 position;
		// Slopes on arriving at the point and on leaving it.
		float left_tangent = 0;
		float right_tangent = 0;
		TangentMode left_mode = TANGENT_FREE;
		TangentMode right_mode = TANGENT_FREE;
	};

private:
	// In ascending order of offsets, unless a file says otherwise.
	Vector<Point> _points;
	// Entry i stands for the offset i / `bake_resolution`; the last one is the last point's value.
	FirstUse<Vector<float>> bake_table;
	int bake_resolution = 100;
	// What editors show; values may lie outside.
	float min_value = 0;
	float max_value = 1;
	// 1: the greatest value was set, 2: the smallest.
	int range_set_flags = 0;

	float _get_slope(int p_from, int p_to) const;
	int _insert_point(Point p_point);
	Vector<float> _make_bake_table() const;

protected:
	static void _bind_methods();

public:
	int get_point_count() const { return _points.size(); }
	// Returns the index of the new point. Its offset is brought between 0 and 1.
	int add_point(const Vector2 &p_position, float p_left_tangent = 0, float p_right_tangent = 0, TangentMode p_left_mode = TANGENT_FREE,
			TangentMode p_right_mode = TANGENT_FREE);
	void remove_point(int p_index);
	void clear_points();
	Vector2 get_point_position(int p_index) const;
	void set_point_value(int p_index, float p_value);
	// Returns the point's new index.
	int set_point_offset(int p_index, float p_offset);
	float get_point_left_tangent(int i) const;
	float get_point_right_tangent(int i) const;
	TangentMode get_point_left_mode(int i) const;
	TangentMode get_point_right_mode(int i) const;
	void set_point_left_tangent(int i, float p_tangent);
	void set_point_right_tangent(int i, float p_tangent);
	void set_point_left_mode(int i, TangentMode p_mode);
	void set_point_right_mode(int i, TangentMode p_mode);
	// Removes points that lie where their predecessor does.
	void clean_dupes();

	float get_min_value() const { return min_value; }
	void set_min_value(float p_min);
	float get_max_value() const { return max_value; }
	void set_max_value(float p_max);
	// Gives a curve that nobody has touched a flat line at 1 and this range.
	void apply_default_shape(float p_min, float p_max);

	// The exact value.
	float interpolate(float p_offset) const;
	float interpolate_baked(float p_offset) {
		const Vector<float> baked = bake_table.get([this] { return _make_bake_table(); });
		const int size = baked.size();
		const float *table = baked.ptr();
		const float place = p_offset * size;
		// What is no number counts as the beginning.
		if (!(place > 0)) {
			return table[0];
		}
		if (place >= size - 1) {
			return table[size - 1];
		}
		const int i = int(place);
		return table[i] + (table[i + 1] - table[i]) * (place - i);
	}

	// For native callers: the segment that holds an offset, its value at a distance from its beginning, and the slopes of linear
	// sides around a point. The curve has points.
	int find_segment(float p_offset) const;
	float interpolate_in_segment(int p_segment, float p_local) const;
	void refresh_linear_tangents(int p_index);
	void invalidate_bake();

	void bake() {
		bake_table.renew([this] { return _make_bake_table(); });
	}
	int get_bake_resolution() const { return bake_resolution; }
	void set_bake_resolution(int p_resolution);

	Array get_data() const;
	void set_data(const Array &input);
};
