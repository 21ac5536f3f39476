#include "scene/curves/gradient.h"

#include "core/base/patient_lock.h"
#include "core/object/class_db.h"

Gradient::Gradient() {
	points.push_back({ 0, Color(0, 0, 0, 1) });
	points.push_back({ 1, Color(1, 1, 1, 1) });
}

void Gradient::_sort() {
	static const Mutex first_use;
	const PatientLock lock(first_use);
	if (!stops_sorted) {
		points.sort();
		stops_sorted = true;
	}
}

void Gradient::add_point(float p_offset, const Color &p_color) {
	points.push_back({ p_offset, p_color });
	stops_sorted = false;
	emit_changed();
}

void Gradient::remove_point(int p_index) {
	FAIL_INDEX(p_index, points.size());
	FAIL_IF(points.size() <= 1);
	points.remove(p_index);
	emit_changed();
}

void Gradient::set_offset(int pos, float p_offset) {
	FAIL_INDEX(pos, points.size());
	if (!stops_sorted) {
		_sort();
	}
	points.write[pos].offset = p_offset;
	stops_sorted = false;
	emit_changed();
}

float Gradient::get_offset(int pos) {
	FAIL_INDEX_V(pos, points.size(), 0);
	if (!stops_sorted) {
		_sort();
	}
	return points[pos].offset;
}

void Gradient::set_color(int pos, const Color &p_color) {
	FAIL_INDEX(pos, points.size());
	if (!stops_sorted) {
		_sort();
	}
	points.write[pos].color = p_color;
	emit_changed();
}

Color Gradient::get_color(int pos) {
	FAIL_INDEX_V(pos, points.size(), Color(0, 0, 0, 1));
	if (!stops_sorted) {
		_sort();
	}
	return points[pos].color;
}

void Gradient::set_offsets(const Vector<float> &p_offsets) {
	points.resize(p_offsets.size());
	Point *stops = points.ptrw();
	for (int i = 0; i < p_offsets.size(); ++i) {
		stops[i].offset = p_offsets[i];
	}
	stops_sorted = false;
	emit_changed();
}

Vector<float> Gradient::get_offsets() const {
	Vector<float> offsets;
	for (const Point &point : points) {
		offsets.push_back(point.offset);
	}
	return offsets;
}

void Gradient::set_colors(const Vector<Color> &p_colors) {
	if (p_colors.size() > points.size()) {
		stops_sorted = false;
	}
	points.resize(p_colors.size());
	Point *stops = points.ptrw();
	for (int i = 0; i < p_colors.size(); ++i) {
		stops[i].color = p_colors[i];
	}
	emit_changed();
}

Vector<Color> Gradient::get_colors() const {
	Vector<Color> colors;
	for (const Point &point : points) {
		colors.push_back(point.color);
	}
	return colors;
}

void Gradient::_bind_methods() {
	ClassDB::bind_method({ "add_point", "offset", "color" }, &Gradient::add_point);
	ClassDB::bind_method({ "remove_point", "point" }, &Gradient::remove_point);
	ClassDB::bind_method({ "set_offset", "point", "offset" }, &Gradient::set_offset);
	ClassDB::bind_method({ "get_offset", "point" }, &Gradient::get_offset);
	ClassDB::bind_method({ "set_color", "point", "color" }, &Gradient::set_color);
	ClassDB::bind_method({ "get_color", "point" }, &Gradient::get_color);
	ClassDB::bind_method({ "interpolate", "offset" }, &Gradient::get_color_at_offset);
	ClassDB::bind_method({ "get_point_count" }, &Gradient::get_point_count);
	ClassDB::bind_method({ "set_offsets", "offsets" }, &Gradient::set_offsets);
	ClassDB::bind_method({ "get_offsets" }, &Gradient::get_offsets);
	ClassDB::bind_method({ "set_colors", "colors" }, &Gradient::set_colors);
	ClassDB::bind_method({ "get_colors" }, &Gradient::get_colors);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_REAL_ARRAY, "offsets"), "set_offsets", "get_offsets");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_COLOR_ARRAY, "colors"), "set_colors", "get_colors");
}
