/*
 * Holds the points of a path in the plane and answers two kinds of questions: about the pieces as
 * they were drawn, by index, and about the evenly baked path, by distance. Edits change `points`
 * or the interval and end in `_changed`, which drops the baked path. The next question by distance
 * bakes a new one through `_get_path`. The geometry itself is done by `BakedPath`, while indices
 * and empty curves are checked here first.
 */
#include "scene/curves/curve_2d.h"

#include "core/object/class_db.h"

void Curve2D::_changed() {
	// Dropped before the signal, so that whoever asks for the path on hearing it gets one made
	// from the new points.
	path.drop();
	emit_changed();
}

// Callers keep the pointer in a local variable while they read, so the path they hold lives on
// even if the curve drops it meanwhile.
std::shared_ptr<const Curve2D::Path> Curve2D::_get_path() const {
	return path.get([this] {
		const auto baked = std::make_shared<Path>();
		baked->bake(points, bake_interval);
		return baked;
	});
}

// Points.

void Curve2D::add_point(const Vector2 &p_position, const Vector2 &p_in, const Vector2 &p_out, int p_at_position) {
	// Any position that isn't an existing index appends, also the default of -1. With three
	// points, 1 inserts before the second, while 3 and -1 add at the end.
	const bool is_inside = p_at_position >= 0 && p_at_position < points.size();
	points.insert(is_inside ? p_at_position : points.size(), { p_in, p_out, p_position });
	_changed();
}

void Curve2D::set_point_position(int p_index, const Vector2 &p_position) {
	FAIL_INDEX(p_index, points.size());
	// The handles are relative to the position, so they move along and the bend at the point is
	// kept.
	points.write[p_index].position = p_position;
	_changed();
}

Vector2 Curve2D::get_point_position(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector2());
	return points[p_index].position;
}

void Curve2D::set_point_in(int p_index, const Vector2 &p_in) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].in = p_in;
	_changed();
}

Vector2 Curve2D::get_point_in(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector2());
	return points[p_index].in;
}

void Curve2D::set_point_out(int p_index, const Vector2 &p_out) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].out = p_out;
	_changed();
}

Vector2 Curve2D::get_point_out(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector2());
	return points[p_index].out;
}

void Curve2D::remove_point(int p_index) {
	FAIL_INDEX(p_index, points.size());
	points.remove(p_index);
	_changed();
}

void Curve2D::clear_points() {
	// Clearing an empty curve sends no signal.
	if (!points.empty()) {
		points.clear();
		_changed();
	}
}

void Curve2D::set_bake_interval(float p_distance) {
	// Stored as given; `bake` doesn't go below 0.01, and takes a wider gap for very long paths to
	// limit the number of points.
	bake_interval = p_distance;
	_changed();
}

// The path as it was drawn.

Vector2 Curve2D::interpolate(int p_index, float p_t) const {
	const int pc = points.size();
	// `Path::interpolate` brings an index outside the pieces to the first or last point, so it
	// needs at least one.
	FAIL_IF_V(pc == 0, Vector2());
	return Path::interpolate(points, p_index, p_t);
}

Vector2 Curve2D::interpolatef(float p_index) const {
	// What is no number counts as the beginning.
	const float index = p_index > 0 ? MIN(p_index, float(points.size())) : 0;
	// The whole part picks the piece and the rest is the place in it: 1.25 is a quarter into piece
	// 1. The limit keeps the conversion to `int` in range; with three points 7.5 becomes 3, which
	// gives the last point.
	return interpolate(int(index), std::fmod(index, 1.0f));
}

// The baked path.

Vector2 Curve2D::interpolate_baked(float p_offset, bool p_cubic) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, Vector2(), "No points in Curve2D.");
	// Offsets outside the path give its ends. With a gap of 5 and a length of 12, an offset of 11
	// falls into the third interval, which is only 2 long, so the fraction is 1 / 2.
	return baked->get_point(p_offset, p_cubic);
}

Vector2 Curve2D::get_closest_point(const Vector2 &p_to_point) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, Vector2(), "No points in Curve2D.");
	float offset;
	// Measured against the straight lines between baked points, so in bends the answer is only as
	// fine as the bake interval. All of them are tried.
	return baked->find_closest(p_to_point, offset);
}

float Curve2D::get_closest_offset(const Vector2 &p_to_point) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, 0.0f, "No points in Curve2D.");
	float offset;
	// Where several places are equally near, the first counts. The middle of the second interval
	// with a gap of 5 has the offset 5 + 2.5 = 7.5.
	baked->find_closest(p_to_point, offset);
	return offset;
}

// Stored form: three values for each point.

Dictionary Curve2D::_get_data() const {
	PoolVector2Array list;
	for (const Point &point : points) {
		// `_set_data` relies on this order. The tilt is left out, as it has no use in the plane.
		list.push_back(point.in);
		list.push_back(point.out);
		list.push_back(point.position);
	}
	Dictionary data;
	data["points"] = list;
	return data;
}

void Curve2D::_set_data(const Dictionary &p_data) {
	FAIL_IF(!p_data.has("points"));
	const PoolVector2Array list = *p_data.getptr("points");
	const int pc = list.size();
	FAIL_IF(pc % 3 != 0);
	// All checks are done by now, so refused data leaves the curve as it was. The pointer is
	// fetched after the resize, which may move the points.
	points.resize(pc / 3);
	Point *point = points.ptrw();
	for (int i = 0; i < points.size(); ++i) {
		point[i] = { list[3 * i], list[3 * i + 1], list[3 * i + 2] };
	}
	path.drop();
}

void Curve2D::_bind_methods() {
	ClassDB::bind_method({ "get_point_count" }, &Curve2D::get_point_count);
	ClassDB::bind_method({ "add_point", "position", "in", "out", "at_position" }, &Curve2D::add_point, Vector2(), Vector2(), -1);
	ClassDB::bind_method({ "set_point_position", "idx", "position" }, &Curve2D::set_point_position);
	ClassDB::bind_method({ "get_point_position", "idx" }, &Curve2D::get_point_position);
	ClassDB::bind_method({ "set_point_in", "idx", "position" }, &Curve2D::set_point_in);
	ClassDB::bind_method({ "get_point_in", "idx" }, &Curve2D::get_point_in);
	ClassDB::bind_method({ "set_point_out", "idx", "position" }, &Curve2D::set_point_out);
	ClassDB::bind_method({ "get_point_out", "idx" }, &Curve2D::get_point_out);
	ClassDB::bind_method({ "remove_point", "idx" }, &Curve2D::remove_point);
	ClassDB::bind_method({ "clear_points" }, &Curve2D::clear_points);
	ClassDB::bind_method({ "interpolate", "idx", "t" }, &Curve2D::interpolate);
	ClassDB::bind_method({ "interpolatef", "fofs" }, &Curve2D::interpolatef);
	ClassDB::bind_method({ "set_bake_interval", "distance" }, &Curve2D::set_bake_interval);
	ClassDB::bind_method({ "get_bake_interval" }, &Curve2D::get_bake_interval);
	ClassDB::bind_method({ "get_baked_length" }, &Curve2D::get_baked_length);
	ClassDB::bind_method({ "interpolate_baked", "offset", "cubic" }, &Curve2D::interpolate_baked, false);
	ClassDB::bind_method({ "get_baked_points" }, &Curve2D::get_baked_points);
	ClassDB::bind_method({ "get_closest_point", "to_point" }, &Curve2D::get_closest_point);
	ClassDB::bind_method({ "get_closest_offset", "to_point" }, &Curve2D::get_closest_offset);
	// In `BakedPath::tessellate`, 5 stages are the levels 0 to 5, thus at most 63 points added to
	// a piece, where it bends by more than 4 degrees.
	ClassDB::bind_method({ "tessellate", "max_stages", "tolerance_degrees" }, &Curve2D::tessellate, 5, 4);
	ClassDB::bind_method({ "_get_data" }, &Curve2D::_get_data);
	ClassDB::bind_method({ "_set_data" }, &Curve2D::_set_data);

	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "bake_interval", PROPERTY_HINT_RANGE, "0.01,512,0.01"), "set_bake_interval", "get_bake_interval");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "_data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
}
