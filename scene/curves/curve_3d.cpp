#include "scene/curves/curve_3d.h"

#include "core/object/class_db.h"

void Curve3D::_changed() {
	path.drop();
	emit_changed();
}

std::shared_ptr<const Curve3D::TurnedPath> Curve3D::_get_path() const {
	return path.get([this] {
		const auto baked = std::make_shared<TurnedPath>();
		baked->bake(points, bake_interval);
		if (up_vector_enabled) {
			baked->bake_up_vectors();
		}
		return baked;
	});
}

// Points.

void Curve3D::add_point(const Vector3 &p_position, const Vector3 &p_in, const Vector3 &p_out, int p_at_position) {
	const bool is_inside = p_at_position >= 0 && p_at_position < points.size();
	points.insert(is_inside ? p_at_position : points.size(), { p_in, p_out, p_position });
	_changed();
}

void Curve3D::hvk_add_points(const PoolVector3Array &p_positions, const PoolVector3Array &p_handles) {
	points.clear();
	const PoolVector3Array::Read positions = p_positions.read();
	const PoolVector3Array::Read handles = p_handles.read();
	// Positions without handles have straight pieces.
	const auto get_handle = [&](int p_index) { return p_index < p_handles.size() ? handles[p_index] : Vector3(); };
	for (int i = 0; i < p_positions.size(); ++i) {
		points.push_back({ get_handle(2 * i), get_handle(2 * i + 1), positions[i] });
	}
	_changed();
}

void Curve3D::set_point_position(int p_index, const Vector3 &p_position) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].position = p_position;
	_changed();
}

Vector3 Curve3D::get_point_position(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector3());
	return points[p_index].position;
}

void Curve3D::set_point_tilt(int p_index, float p_tilt) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].tilt = p_tilt;
	_changed();
}

float Curve3D::get_point_tilt(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), 0);
	return points[p_index].tilt;
}

void Curve3D::set_point_in(int p_index, const Vector3 &p_in) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].in = p_in;
	_changed();
}

Vector3 Curve3D::get_point_in(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector3());
	return points[p_index].in;
}

void Curve3D::set_point_out(int p_index, const Vector3 &p_out) {
	FAIL_INDEX(p_index, points.size());
	points.write[p_index].out = p_out;
	_changed();
}

Vector3 Curve3D::get_point_out(int p_index) const {
	FAIL_INDEX_V(p_index, points.size(), Vector3());
	return points[p_index].out;
}

void Curve3D::remove_point(int p_index) {
	FAIL_INDEX(p_index, points.size());
	points.remove(p_index);
	_changed();
}

void Curve3D::clear_points() {
	if (!points.empty()) {
		points.clear();
		_changed();
	}
}

void Curve3D::set_bake_interval(float p_distance) {
	bake_interval = p_distance;
	_changed();
}

// The path as it was drawn.

Vector3 Curve3D::interpolate(int p_index, float p_t) const {
	const int pc = points.size();
	FAIL_IF_V(pc == 0, Vector3());
	return Path::interpolate(points, p_index, p_t);
}

Vector3 Curve3D::interpolatef(float p_index) const {
	// What is no number counts as the beginning.
	const float index = p_index > 0 ? MIN(p_index, float(points.size())) : 0;
	return interpolate(int(index), std::fmod(index, 1.0f));
}

// The baked path.

Vector3 Curve3D::interpolate_baked(float p_offset, bool p_cubic) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, Vector3(), "No points in Curve3D.");
	return baked->get_point(p_offset, p_cubic);
}

float Curve3D::interpolate_baked_tilt(float p_offset) const {
	const auto baked = _get_path();
	const LocalVector<float> &tilts = baked->baked_tilts;
	const int pc = tilts.size();
	FAIL_IF_V(pc == 0, 0, "No tilts in Curve3D.");
	const auto [i, fraction] = baked->find_place(p_offset);
	return i == pc - 1 ? tilts[i] : Math::lerp(tilts[i], tilts[i + 1], fraction);
}

void Curve3D::set_up_vector_enabled(bool p_enable) {
	up_vector_enabled = p_enable;
	_changed();
}

void Curve3D::TurnedPath::bake_up_vectors() {
	Vector3 up(0, 1, 0);
	Vector3 forward(0, 0, 1);
	for (int i = 0; i < int(baked_points.size()); ++i) {
		const Vector3 way = i > 0 ? (baked_points[i] - baked_points[i - 1]).normalized() : forward;
		// Where two points coincide the direction stays.
		if (way != Vector3()) {
			const double slope = up.dot(way);
			if (slope > 0.99999) {
				up = -forward;
			} else if (slope < -0.99999) {
				up = forward;
			} else {
				up = way.cross(up.cross(way).normalized()).normalized();
			}
			forward = way;
		}
		baked_up_vectors.push_back(up);
		if (i == 1) {
			baked_up_vectors[0] = up;
		}
	}
}

// Turned about a direction, which two equal points don't have.
static Vector3 tilted(const Vector3 &p_up, const Vector3 &p_from, const Vector3 &p_to, float p_tilt) {
	const Vector3 axis = (p_to - p_from).normalized();
	return axis == Vector3() ? p_up : p_up.rotated(axis, p_tilt);
}

Vector3 Curve3D::interpolate_baked_up_vector(float p_offset, bool p_apply_tilt) const {
	const auto baked = _get_path();
	const LocalVector<Vector3> &ups = baked->baked_up_vectors;
	const int count = ups.size();
	FAIL_IF_V(count == 0, Vector3(0, 1, 0), "No up vectors in Curve3D.");
	if (count == 1) {
		return ups[0];
	}
	const LocalVector<Vector3> &places = baked->baked_points;
	const LocalVector<float> &tilts = baked->baked_tilts;
	const float offset = p_offset > 0 ? MIN(p_offset, baked->baked_length) : 0;
	const int i = MIN(int(double(offset) / baked->gap), count - 1);
	if (i == count - 1) {
		return p_apply_tilt ? tilted(ups[i], places[i - 1], places[i], tilts[i]) : ups[i];
	}
	Vector3 from = ups[i];
	Vector3 to = ups[i + 1];
	if (p_apply_tilt) {
		const int next = MIN(i + 2, count - 1);
		from = tilted(from, places[i], places[i + 1], tilts[i]);
		to = tilted(to, places[next - 1], places[next], tilts[i + 1]);
	}
	Vector3 axis = from.cross(to);
	const float angle = std::atan2(axis.length(), from.dot(to));
	axis = axis.length_squared() < 1e-10 ? (places[i + 1] - places[i]).normalized() : axis.normalized();
	const float fraction = std::fmod(offset, baked->gap) / baked->gap;
	return axis == Vector3() ? from : from.rotated(axis, angle * fraction);
}

Vector3 Curve3D::get_closest_point(const Vector3 &p_to_point) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, Vector3(), "No points in Curve3D.");
	float offset;
	return baked->find_closest(p_to_point, offset);
}

float Curve3D::get_closest_offset(const Vector3 &p_to_point) const {
	const auto baked = _get_path();
	const int pc = baked->baked_points.size();
	FAIL_IF_V(pc == 0, 0.0f, "No points in Curve3D.");
	float offset;
	baked->find_closest(p_to_point, offset);
	return offset;
}

// Stored form: three values for each point.

Dictionary Curve3D::_get_data() const {
	PoolVector3Array list;
	PoolRealArray tilts;
	for (const Point &point : points) {
		list.push_back(point.in);
		list.push_back(point.out);
		list.push_back(point.position);
		tilts.push_back(point.tilt);
	}
	Dictionary data;
	data["points"] = list;
	data["tilts"] = tilts;
	return data;
}

void Curve3D::_set_data(const Dictionary &p_data) {
	FAIL_IF(!p_data.has("points"));
	FAIL_IF(!p_data.has("tilts"));
	const PoolVector3Array list = *p_data.getptr("points");
	const int pc = list.size();
	FAIL_IF(pc % 3 != 0);
	const PoolRealArray tilts = *p_data.getptr("tilts");
	points.resize(pc / 3);
	Point *point = points.ptrw();
	for (int i = 0; i < points.size(); ++i) {
		point[i] = { list[3 * i], list[3 * i + 1], list[3 * i + 2], i < tilts.size() ? float(tilts[i]) : 0 };
	}
	path.drop();
}

void Curve3D::_bind_methods() {
	ClassDB::bind_method({ "get_point_count" }, &Curve3D::get_point_count);
	ClassDB::bind_method({ "add_point", "position", "in", "out", "at_position" }, &Curve3D::add_point, Vector3(), Vector3(), -1);
	ClassDB::bind_method({ "hvk_add_points", "ps", "cs" }, &Curve3D::hvk_add_points, PoolVector3Array(), PoolVector3Array());
	ClassDB::bind_method({ "hvk_remove_points", "ps" }, &Curve3D::hvk_remove_points, PoolVector3Array());
	ClassDB::bind_method({ "set_point_position", "idx", "position" }, &Curve3D::set_point_position);
	ClassDB::bind_method({ "get_point_position", "idx" }, &Curve3D::get_point_position);
	ClassDB::bind_method({ "set_point_tilt", "idx", "tilt" }, &Curve3D::set_point_tilt);
	ClassDB::bind_method({ "get_point_tilt", "idx" }, &Curve3D::get_point_tilt);
	ClassDB::bind_method({ "set_point_in", "idx", "position" }, &Curve3D::set_point_in);
	ClassDB::bind_method({ "get_point_in", "idx" }, &Curve3D::get_point_in);
	ClassDB::bind_method({ "set_point_out", "idx", "position" }, &Curve3D::set_point_out);
	ClassDB::bind_method({ "get_point_out", "idx" }, &Curve3D::get_point_out);
	ClassDB::bind_method({ "remove_point", "idx" }, &Curve3D::remove_point);
	ClassDB::bind_method({ "clear_points" }, &Curve3D::clear_points);
	ClassDB::bind_method({ "interpolate", "idx", "t" }, &Curve3D::interpolate);
	ClassDB::bind_method({ "interpolatef", "fofs" }, &Curve3D::interpolatef);
	ClassDB::bind_method({ "set_bake_interval", "distance" }, &Curve3D::set_bake_interval);
	ClassDB::bind_method({ "get_bake_interval" }, &Curve3D::get_bake_interval);
	ClassDB::bind_method({ "set_up_vector_enabled", "enable" }, &Curve3D::set_up_vector_enabled);
	ClassDB::bind_method({ "is_up_vector_enabled" }, &Curve3D::is_up_vector_enabled);
	ClassDB::bind_method({ "get_baked_length" }, &Curve3D::get_baked_length);
	ClassDB::bind_method({ "interpolate_baked", "offset", "cubic" }, &Curve3D::interpolate_baked, false);
	ClassDB::bind_method({ "interpolate_baked_up_vector", "offset", "apply_tilt" }, &Curve3D::interpolate_baked_up_vector, false);
	ClassDB::bind_method({ "get_baked_points" }, &Curve3D::get_baked_points);
	ClassDB::bind_method({ "get_baked_tilts" }, &Curve3D::get_baked_tilts);
	ClassDB::bind_method({ "get_baked_up_vectors" }, &Curve3D::get_baked_up_vectors);
	ClassDB::bind_method({ "get_closest_point", "to_point" }, &Curve3D::get_closest_point);
	ClassDB::bind_method({ "get_closest_offset", "to_point" }, &Curve3D::get_closest_offset);
	ClassDB::bind_method({ "tessellate", "max_stages", "tolerance_degrees" }, &Curve3D::tessellate, 5, 4);
	ClassDB::bind_method({ "_get_data" }, &Curve3D::_get_data);
	ClassDB::bind_method({ "_set_data" }, &Curve3D::_set_data);

	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "bake_interval", PROPERTY_HINT_RANGE, "0.01,512,0.01"), "set_bake_interval", "get_bake_interval");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "_data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_data", "_get_data");
	BIND_GROUP("Up Vector", "up_vector_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "up_vector_enabled"), "set_up_vector_enabled", "is_up_vector_enabled");
}
