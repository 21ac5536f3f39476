/*
 * Keeps points in order of their offsets and finds values on the cubic pieces between them, one at
 * a time or as a table of even samples. Adding or moving a point changes the list, brings the
 * linear slopes around it up to date and then calls `invalidate_bake`, which drops the table and
 * tells listeners. A reading goes from `find_segment`, a binary search that relies on the order,
 * to `interpolate_in_segment`. The value range stands apart: it limits no value and has its own
 * signal. For storage the points become a flat array and come back from it.
 */
#include "scene/curves/curve.h"

#include "core/object/class_db.h"

// Values that `get_data` writes for each point.
static constexpr int ELEMS = 5;
// Points nearer than this have one offset.
static constexpr float SAME_OFFSET = 0.00001f;

// The table goes first, so that a listener that samples the curve on the signal doesn't read old
// values.
void Curve::invalidate_bake() {
	bake_table.drop();
	emit_changed();
}

// The slope of the straight line between two points; none where they lie above each other.
float Curve::_get_slope(int p_from, int p_to) const {
	const Vector2 way = _points[p_to].position - _points[p_from].position;
	// Equal offsets divide by 0 and give infinity, or no number if the values are equal too; both
	// become 0. From (0.2, 1) to (0.6, 3) the slope is 2 / 0.4 = 5.
	const float slope = way.y / way.x;
	return std::isfinite(slope) ? slope : 0;
}

// A point touches two segments, and each has a slope at both ends, so up to four tangents change
// here, two of them on the neighbours. Free sides are left alone. The table isn't dropped: callers
// do that afterwards, with `invalidate_bake`.
void Curve::refresh_linear_tangents(int p_index) {
	Point *points = _points.ptrw();
	if (p_index > 0) {
		const float slope = _get_slope(p_index - 1, p_index);
		if (points[p_index].left_mode == TANGENT_LINEAR) {
			points[p_index].left_tangent = slope;
		}
		if (points[p_index - 1].right_mode == TANGENT_LINEAR) {
			points[p_index - 1].right_tangent = slope;
		}
	}
	if (p_index + 1 < _points.size()) {
		const float slope = _get_slope(p_index, p_index + 1);
		if (points[p_index].right_mode == TANGENT_LINEAR) {
			points[p_index].right_tangent = slope;
		}
		if (points[p_index + 1].left_mode == TANGENT_LINEAR) {
			points[p_index + 1].left_tangent = slope;
		}
	}
}

// Points.

int Curve::_insert_point(Point p_point) {
	// What is no number becomes 0.
	p_point.position.x = p_point.position.x > 0 ? MIN(p_point.position.x, real_t(1)) : 0;
	const float offset = p_point.position.x;
	int index = 0;
	if (_points.size() == 1) {
		// With a single point there is no segment to search. A new point at the same offset goes
		// in front of it.
		index = offset > _points[0].position.x ? 1 : 0;
	} else if (!_points.empty()) {
		const int segment = find_segment(offset);
		// Segment 0 is also the answer for offsets before the first point, so these are told apart
		// here. With points at 0.2 and 0.6, 0.1 gets index 0, 0.4 gets index 1, and 0.9, for which
		// the last point is found, gets index 2.
		index = segment == 0 && offset < _points[0].position.x ? 0 : segment + 1;
	}
	_points.insert(index, p_point);
	return index;
}

int Curve::add_point(
		const Vector2 &p_position, float p_left_tangent, float p_right_tangent, TangentMode p_left_mode, TangentMode p_right_mode) {
	const int index = _insert_point({ p_position, p_left_tangent, p_right_tangent, p_left_mode, p_right_mode });
	// Only now does the point have neighbours, whose linear sides must turn towards it as well.
	refresh_linear_tangents(index);
	invalidate_bake();
	return index;
}

void Curve::remove_point(int p_index) {
	FAIL_INDEX(p_index, _points.size());
	_points.remove(p_index);
	invalidate_bake();
}

void Curve::clear_points() {
	_points.clear();
	invalidate_bake();
}

Vector2 Curve::get_point_position(int p_index) const {
	FAIL_INDEX_V(p_index, _points.size(), Vector2(0, 0));
	return _points[p_index].position;
}

void Curve::set_point_value(int p_index, float p_value) {
	FAIL_INDEX(p_index, _points.size());
	_points.write[p_index].position.y = p_value;
	// The offset stays, so the order does too; only slopes can change, also those of the
	// neighbours.
	refresh_linear_tangents(p_index);
	invalidate_bake();
}

int Curve::set_point_offset(int p_index, float p_offset) {
	FAIL_INDEX_V(p_index, _points.size(), -1);
	Point point = _points[p_index];
	point.position.x = p_offset;
	// Taken out and put in again, since the new offset may belong elsewhere in the order. With
	// points at 0, 0.5 and 1, moving index 0 to 0.7 leaves 0.5 and 1, and the point comes back as
	// index 1.
	_points.remove(p_index);
	const int new_index = _insert_point(point);
	if (new_index != p_index) {
		// Where the point left, two others have become neighbours. One of them now has the old
		// index, and as both of its sides are refreshed, it doesn't matter which way the point
		// moved.
		refresh_linear_tangents(p_index);
	}
	refresh_linear_tangents(new_index);
	// The point went and came.
	invalidate_bake();
	emit_changed();
	return new_index;
}

float Curve::get_point_left_tangent(int i) const {
	FAIL_INDEX_V(i, _points.size(), 0);
	return _points[i].left_tangent;
}

float Curve::get_point_right_tangent(int i) const {
	FAIL_INDEX_V(i, _points.size(), 0);
	return _points[i].right_tangent;
}

Curve::TangentMode Curve::get_point_left_mode(int i) const {
	FAIL_INDEX_V(i, _points.size(), TANGENT_FREE);
	return _points[i].left_mode;
}

Curve::TangentMode Curve::get_point_right_mode(int i) const {
	FAIL_INDEX_V(i, _points.size(), TANGENT_FREE);
	return _points[i].right_mode;
}

void Curve::set_point_left_tangent(int i, float p_tangent) {
	FAIL_INDEX(i, _points.size());
	_points.write[i].left_tangent = p_tangent;
	// A slope set by hand makes the side free; were it still linear, the next refresh would
	// overwrite it.
	_points.write[i].left_mode = TANGENT_FREE;
	invalidate_bake();
}

void Curve::set_point_right_tangent(int i, float p_tangent) {
	FAIL_INDEX(i, _points.size());
	_points.write[i].right_tangent = p_tangent;
	_points.write[i].right_mode = TANGENT_FREE;
	invalidate_bake();
}

void Curve::set_point_left_mode(int i, TangentMode p_mode) {
	FAIL_INDEX(i, _points.size());
	_points.write[i].left_mode = p_mode;
	// The slope is worked out at once, not at the next move of a point. The first point has no
	// left neighbour and keeps its tangent, and a side that becomes free keeps the last slope it
	// had.
	if (i > 0 && p_mode == TANGENT_LINEAR) {
		_points.write[i].left_tangent = _get_slope(i - 1, i);
	}
	invalidate_bake();
}

void Curve::set_point_right_mode(int i, TangentMode p_mode) {
	FAIL_INDEX(i, _points.size());
	_points.write[i].right_mode = p_mode;
	// As on the left side, but here it is the last point that has no neighbour.
	if (i + 1 < _points.size() && p_mode == TANGENT_LINEAR) {
		_points.write[i].right_tangent = _get_slope(i, i + 1);
	}
	invalidate_bake();
}

// Each point is compared with the last one that was kept, so the first of a cluster survives. Of
// 0.5, 0.500005 and 0.50002 the second goes, and the third stays, as it is 0.00002 from the first.
void Curve::clean_dupes() {
	const int count = _points.size();
	for (int i = 1; i < _points.size();) {
		if (_points[i].position.x - _points[i - 1].position.x <= SAME_OFFSET) {
			// The next point moves to this index, so `i` must not advance.
			_points.remove(i);
		} else {
			++i;
		}
	}
	if (_points.size() != count) {
		invalidate_bake();
	}
}

// The range.

void Curve::set_min_value(float p_min) {
	// The first call for either end is taken unchecked, so a range beyond the default one can be
	// set end by end: 5 is accepted while the greatest value is still 1. Later calls stop 0.01
	// below the greatest value, so 5 would become 0.99.
	const double greatest = max_value - 0.01;
	if (range_set_flags && p_min > greatest) {
		min_value = greatest;
	} else {
		min_value = p_min;
		range_set_flags |= 2;
	}
	emit_signal("range_changed");
}

void Curve::set_max_value(float p_max) {
	// The counterpart, which stops 0.01 above the smallest value once an end was set: with 0 as
	// the smallest, -1 becomes 0.01.
	const double smallest = min_value + 0.01;
	if (range_set_flags && p_max < smallest) {
		max_value = smallest;
	} else {
		max_value = p_max;
		range_set_flags |= 1;
	}
	emit_signal("range_changed");
}

void Curve::apply_default_shape(float p_min, float p_max) {
	if (_points.empty() && min_value == 0 && max_value == 1) {
		add_point(Vector2(0, 1));
		add_point(Vector2(1, 1));
		set_min_value(p_min);
		set_max_value(p_max);
	}
}

// Values.

int Curve::find_segment(float p_offset) const {
	// Offsets before the first point give 0, those after the last one give the last index, which
	// begins no segment; callers must check for it. With points at 0, 0.25, 0.5 and 1, an offset
	// of 0.3 tries index 1 first and stops there, as 0.3 lies between 0.25 and 0.5.
	int low = 0;
	int high = _points.size() - 1;
	while (high - low > 1) {
		const int middle = (low + high) / 2;
		// While the loop runs, `middle` is less than `high`, so the point after it exists.
		if (_points[middle].position.x < p_offset && _points[middle + 1].position.x < p_offset) {
			low = middle;
		} else if (_points[middle].position.x > p_offset) {
			high = middle;
		} else {
			return middle;
		}
	}
	return p_offset > _points[high].position.x ? high : low;
}

float Curve::interpolate_in_segment(int p_segment, float p_local) const {
	const Point &a = _points[p_segment];
	const Point &b = _points[p_segment + 1];
	const float width = b.position.x - a.position.x;
	// So narrow a segment would divide by nearly 0; the curve jumps to the value of its end.
	if (Math::abs(width) <= SAME_OFFSET) {
		return b.position.y;
	}
	const float t = p_local / width;
	const float rest = 1 - t;
	// The control values lie a third of the width from each end, which makes the offset grow
	// evenly with `t`, so no equation has to be solved for it. With width 0.6, values 0 and 1, and
	// slopes 5 and 0, both controls are 1 and the middle is 0.875.
	const float a_control = a.position.y + width / 3 * a.right_tangent;
	const float b_control = b.position.y - width / 3 * b.left_tangent;
	return a.position.y * rest * rest * rest + 3 * a_control * rest * rest * t + 3 * b_control * rest * t * t + b.position.y * t * t * t;
}

float Curve::interpolate(float p_offset) const {
	if (_points.size() < 2) {
		return _points.empty() ? 0 : _points[0].position.y;
	}
	const int segment = find_segment(p_offset);
	// After the last point its value holds, and there is no next point to read.
	if (segment == _points.size() - 1) {
		return _points[segment].position.y;
	}
	const float local = p_offset - _points[segment].position.x;
	return segment == 0 && !(local > 0) ? _points[0].position.y : interpolate_in_segment(segment, local);
}

Vector<float> Curve::_make_bake_table() const {
	Vector<float> baked;
	baked.resize(bake_resolution);
	float *table = baked.ptrw();
	for (int i = 0; i < bake_resolution; ++i) {
		// With a resolution of 100 the samples end at 0.99, not at 1, which is why the last entry
		// is overwritten below.
		table[i] = interpolate(float(i) / bake_resolution);
	}
	if (!_points.empty()) {
		// With a resolution of 1 both lines write the same entry, and the last point wins.
		table[0] = _points[0].position.y;
		table[bake_resolution - 1] = _points[_points.size() - 1].position.y;
	}
	return baked;
}

void Curve::set_bake_resolution(int p_resolution) {
	// At least one entry must exist, as `interpolate_baked` reads the first and the last without
	// asking.
	FAIL_IF(p_resolution < 1);
	FAIL_IF(p_resolution > 1000);
	bake_resolution = p_resolution;
	bake_table.drop();
}

// Stored form.

Array Curve::get_data() const {
	// The order of the five values is the stored format, and `set_data` reads them by position.
	Array data;
	for (const Point &point : _points) {
		data.push_back(point.position);
		data.push_back(point.left_tangent);
		data.push_back(point.right_tangent);
		data.push_back(int(point.left_mode));
		data.push_back(int(point.right_mode));
	}
	return data;
}

void Curve::set_data(const Array &input) {
	FAIL_IF(input.size() % ELEMS != 0);
	_points.clear();
	Vector<Point> points;
	for (int i = 0; i < input.size(); i += ELEMS) {
		FAIL_IF(input[i].get_type() != Variant::VECTOR2);
		FAIL_IF(!input[i + 1].is_num());
		FAIL_IF(input[i + 2].get_type() != Variant::REAL);
		FAIL_IF(input[i + 3].get_type() != Variant::INT);
		// Compared in 64 bits, before it is narrowed to the enum; a huge number could otherwise
		// wrap round to a valid mode.
		const int64_t left_mode = input[i + 3];
		FAIL_IF(left_mode < 0 || left_mode >= TANGENT_MODE_COUNT);
		FAIL_IF(input[i + 4].get_type() != Variant::INT);
		const int64_t right_mode = input[i + 4];
		FAIL_IF(right_mode < 0 || right_mode >= TANGENT_MODE_COUNT);
		points.push_back({ input[i], input[i + 1], input[i + 2], TangentMode(left_mode), TangentMode(right_mode) });
	}
	// Offsets and slopes are taken as stored: nothing is sorted, clamped or worked out again.
	_points = points;
	invalidate_bake();
}

void Curve::_bind_methods() {
	ClassDB::bind_method({ "get_point_count" }, &Curve::get_point_count);
	// Scripts get these defaults, native callers those in the header, so the two must be changed
	// together.
	ClassDB::bind_method({ "add_point", "position", "left_tangent", "right_tangent", "left_mode", "right_mode" }, &Curve::add_point, 0, 0,
			int(TANGENT_FREE), int(TANGENT_FREE));
	ClassDB::bind_method({ "remove_point", "index" }, &Curve::remove_point);
	ClassDB::bind_method({ "clear_points" }, &Curve::clear_points);
	ClassDB::bind_method({ "get_point_position", "index" }, &Curve::get_point_position);
	ClassDB::bind_method({ "set_point_value", "index", "y" }, &Curve::set_point_value);
	ClassDB::bind_method({ "set_point_offset", "index", "offset" }, &Curve::set_point_offset);
	ClassDB::bind_method({ "interpolate", "offset" }, &Curve::interpolate);
	ClassDB::bind_method({ "interpolate_baked", "offset" }, &Curve::interpolate_baked);
	ClassDB::bind_method({ "get_point_left_tangent", "index" }, &Curve::get_point_left_tangent);
	ClassDB::bind_method({ "get_point_right_tangent", "index" }, &Curve::get_point_right_tangent);
	ClassDB::bind_method({ "get_point_left_mode", "index" }, &Curve::get_point_left_mode);
	ClassDB::bind_method({ "get_point_right_mode", "index" }, &Curve::get_point_right_mode);
	ClassDB::bind_method({ "set_point_left_tangent", "index", "tangent" }, &Curve::set_point_left_tangent);
	ClassDB::bind_method({ "set_point_right_tangent", "index", "tangent" }, &Curve::set_point_right_tangent);
	ClassDB::bind_method({ "set_point_left_mode", "index", "mode" }, &Curve::set_point_left_mode);
	ClassDB::bind_method({ "set_point_right_mode", "index", "mode" }, &Curve::set_point_right_mode);
	ClassDB::bind_method({ "get_min_value" }, &Curve::get_min_value);
	ClassDB::bind_method({ "set_min_value", "min" }, &Curve::set_min_value);
	ClassDB::bind_method({ "get_max_value" }, &Curve::get_max_value);
	ClassDB::bind_method({ "set_max_value", "max" }, &Curve::set_max_value);
	ClassDB::bind_method({ "clean_dupes" }, &Curve::clean_dupes);
	ClassDB::bind_method({ "bake" }, &Curve::bake);
	ClassDB::bind_method({ "get_bake_resolution" }, &Curve::get_bake_resolution);
	ClassDB::bind_method({ "set_bake_resolution", "resolution" }, &Curve::set_bake_resolution);
	ClassDB::bind_method({ "_get_data" }, &Curve::get_data);
	ClassDB::bind_method({ "_set_data", "data" }, &Curve::set_data);

	// The limits are hints for editors; the setters don't check them.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "min_value", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_min_value", "get_min_value");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_value", PROPERTY_HINT_RANGE, "-1024,1024,0.01"), "set_max_value", "get_max_value");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "bake_resolution", PROPERTY_HINT_RANGE, "1,1000,1"), "set_bake_resolution", "get_bake_resolution");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "_data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");

	BIND_SIGNAL(MethodInfo("range_changed"));

	BIND_ENUM_CONSTANT(TANGENT_FREE);
	BIND_ENUM_CONSTANT(TANGENT_LINEAR);
	BIND_ENUM_CONSTANT(TANGENT_MODE_COUNT);
}
