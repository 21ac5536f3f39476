/*
 * Keeps a node at its offset along the curve of its parent. Entering the tree looks up the parent
 * and places the node; later changes of offset, shift or rotation mode place it again through
 * _place_on_curve(). set_offset() also hands over the old offset, and the turning modes rotate the
 * node by what the curve did between the two. The other setters hand over the current offset, so
 * in these modes they add no turn.
 */
#include "scene/3d/path_follow.h"

#include "core/object/class_db.h"
#include "scene/3d/path.h"

void PathFollow::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			path = cast_to<Path>(get_parent());
			_place_on_curve();
			break;
		case NOTIFICATION_EXIT_TREE: path = nullptr; break;
	}
}

float PathFollow::_get_length() const { return path && path->get_curve().is_valid() ? path->get_curve()->get_baked_length() : 0; }

void PathFollow::_place_on_curve(float p_from) {
	const float length = _get_length();
	// Past this check the path and its curve exist, since without either the length is 0.
	if (length == 0) {
		return;
	}
	const Ref<Curve3D> curve = path->get_curve();
	Transform local = get_transform();
	local.origin = curve->interpolate_baked(offset, cubic_interp);
	const Vector3 shift(h_offset, v_offset, 0);
	if (rotation_mode == ROTATION_NONE) {
		local.origin += shift;
	} else if (rotation_mode == ROTATION_ORIENTED) {
		// The new basis has no scale, so the old one is saved and put back last. Before
		// translate() it would stretch the shift too: at scale 2, an h_offset of 1 would move the
		// node by 2.
		const Vector3 scale = local.basis.get_turned_scale();
		local.basis = _look_along_curve(curve.ptr());
		local.translate(shift);
		local.basis.scale_local(scale);
	} else {
		if (p_from != offset) {
			_turn_with_curve(curve.ptr(), p_from, local.basis);
		}
		local.translate(shift);
	}
	set_transform(local);
}

Vector3 PathFollow::_get_turning_axis(const Vector3 &p_axis) const {
	// An axis that loses all its parts comes out as zero, and the caller then skips the turn. With
	// ROTATION_Y, (0.6, 0.8, 0) becomes (0, 0.8, 0).
	return Vector3(rotation_mode == ROTATION_Y ? 0 : p_axis.x, p_axis.y, rotation_mode == ROTATION_XYZ ? p_axis.z : 0);
}

float PathFollow::_wrap(const Curve3D *p_curve, float p_offset) const {
	// The way goes on over the seam of a closed curve only.
	const float length = p_curve->get_baked_length();
	// On a closed curve of length 10, 10.2 becomes 0.2 and -0.2 becomes 9.8, while 10 itself stays
	// 10.
	const bool wraps = loop && (p_offset < 0 || p_offset > length) &&
			p_curve->get_point_position(0) == p_curve->get_point_position(p_curve->get_point_count() - 1);
	return wraps ? Math::fposmod(p_offset, length) : p_offset;
}

Vector3 PathFollow::_get_way(const Curve3D *p_curve, float p_offset) const {
	const float interval = p_curve->get_bake_interval();
	const Vector3 place = p_curve->interpolate_baked(p_offset, cubic_interp);
	Vector3 way = p_curve->interpolate_baked(_wrap(p_curve, p_offset + interval), cubic_interp) - place;
	if (way.length_squared() < CMP_EPSILON2) {
		way = place - p_curve->interpolate_baked(p_offset - interval, cubic_interp);
	}
	// The result has length 1 or is exactly zero. _turn_with_curve() needs the unit length for its
	// angles, and _look_along_curve() compares with zero.
	return way.length_squared() < CMP_EPSILON2 ? Vector3() : way.normalized();
}

void PathFollow::_turn_with_curve(const Curve3D *p_curve, float p_from, Basis &r_basis) const {
	const auto turn = [&](const Vector3 &p_axis, float p_angle) {
		const Vector3 axis = _get_turning_axis(p_axis);
		if (std::abs(p_angle) >= CMP_EPSILON2 && axis.length() >= CMP_EPSILON2) {
			r_basis.rotate(axis.normalized(), p_angle);
		}
	};
	const Vector3 way_before = _get_way(p_curve, p_from);
	const Vector3 way = _get_way(p_curve, offset);
	// For unit vectors the cross product is as long as the sine of the angle and the dot product
	// is its cosine, so atan2 gives 0 to half a turn. From (0, 0, 1) to (1, 0, 0) the bend is (0,
	// 1, 0) and the angle 90 degrees. A full reversal has no axis and leaves the node unturned.
	const Vector3 bend = way_before.cross(way);
	turn(bend, std::atan2(bend.length(), way_before.dot(way)));
	turn(way, p_curve->interpolate_baked_tilt(offset) - p_curve->interpolate_baked_tilt(p_from));
}

Basis PathFollow::_look_along_curve(const Curve3D *p_curve) const {
	const Vector3 way = _get_way(p_curve, offset);
	const Vector3 forward = way == Vector3() ? Vector3(0, 0, 1) : way;
	Vector3 up = p_curve->interpolate_baked_up_vector(offset, true);
	if (const float ahead = _wrap(p_curve, offset + p_curve->get_bake_interval()); ahead < offset) {
		// Half-way to where the next round begins.
		const Vector3 next_up = p_curve->interpolate_baked_up_vector(ahead, true);
		const Vector3 axis = up.cross(next_up);
		// Opposite up vectors give no axis of their own, so the turn then goes about the way.
		up.rotate(axis.length_squared() < CMP_EPSILON2 ? forward : axis.normalized(), std::atan2(axis.length(), up.dot(next_up)) / 2);
	}
	const Vector3 sideways = up.cross(forward).normalized();
	// The second cross product sets the up column square to the way even where the curve's up
	// vector leans.
	return Basis::from_columns(sideways, forward.cross(sideways).normalized(), forward);
}

void PathFollow::set_offset(float p_offset) {
	const float from = offset;
	offset = p_offset;
	// Outside the tree the length is 0 and neither branch below applies, so an offset set while a
	// scene loads is kept as given.
	const float length = _get_length();
	if (loop && length != 0) {
		// With a length of 10, 23 becomes 3 and -2 becomes 8. 20 comes out as 0 and is then moved
		// to 10, while a plain 0 stays 0.
		offset = Math::fposmod(p_offset, length);
		// A whole number of rounds ends at the end.
		if (std::abs(p_offset) >= CMP_EPSILON2 && std::abs(offset) < CMP_EPSILON2) {
			offset = length;
		}
	} else if (!loop && path && path->get_curve().is_valid()) {
		offset = CLAMP(p_offset, 0.0f, length);
	}
	_place_on_curve(from);
}

void PathFollow::set_h_offset(float p_offset) {
	h_offset = p_offset;
	_place_on_curve();
}

void PathFollow::set_v_offset(float p_offset) {
	v_offset = p_offset;
	_place_on_curve();
}

void PathFollow::set_unit_offset(float p_offset) {
	if (const float length = _get_length(); length != 0) {
		set_offset(p_offset * length);
	}
}

float PathFollow::get_unit_offset() const {
	const float length = _get_length();
	return length != 0 ? offset / length : 0;
}

void PathFollow::set_rotation_mode(RotationMode p_mode) {
	rotation_mode = p_mode;
	_place_on_curve();
}

void PathFollow::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "offset") {
		// The slider ends where the curve does, but the hints still let a value go past it, which
		// set_offset() then wraps or clamps.
		const float end = path && path->get_curve().is_valid() ? _get_length() : 10000;
		r_property.hint_string = "0," + rtos(end) + ",0.01,or_lesser,or_greater";
	}
}

void PathFollow::_bind_methods() {
	ClassDB::bind_method({ "set_offset", "offset" }, &PathFollow::set_offset);
	ClassDB::bind_method({ "get_offset" }, &PathFollow::get_offset);
	ClassDB::bind_method({ "set_h_offset", "h_offset" }, &PathFollow::set_h_offset);
	ClassDB::bind_method({ "get_h_offset" }, &PathFollow::get_h_offset);
	ClassDB::bind_method({ "set_v_offset", "v_offset" }, &PathFollow::set_v_offset);
	ClassDB::bind_method({ "get_v_offset" }, &PathFollow::get_v_offset);
	ClassDB::bind_method({ "set_unit_offset", "unit_offset" }, &PathFollow::set_unit_offset);
	ClassDB::bind_method({ "get_unit_offset" }, &PathFollow::get_unit_offset);
	ClassDB::bind_method({ "set_rotation_mode", "rotation_mode" }, &PathFollow::set_rotation_mode);
	ClassDB::bind_method({ "get_rotation_mode" }, &PathFollow::get_rotation_mode);
	ClassDB::bind_method({ "set_cubic_interpolation", "enable" }, &PathFollow::set_cubic_interpolation);
	ClassDB::bind_method({ "get_cubic_interpolation" }, &PathFollow::get_cubic_interpolation);
	ClassDB::bind_method({ "set_loop", "loop" }, &PathFollow::set_loop);
	ClassDB::bind_method({ "has_loop" }, &PathFollow::has_loop);

	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "offset", PROPERTY_HINT_RANGE, "0,10000,0.01,or_lesser,or_greater"), "set_offset", "get_offset");
	// This one is for the editor and is not saved: it follows from offset, and set_unit_offset()
	// does nothing while there is no length.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_offset", PROPERTY_HINT_RANGE, "0,1,0.0001,or_lesser,or_greater", PROPERTY_USAGE_EDITOR),
			"set_unit_offset", "get_unit_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "h_offset"), "set_h_offset", "get_h_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "v_offset"), "set_v_offset", "get_v_offset");
	// The names stand in the order of RotationMode, whose values pick them.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "rotation_mode", PROPERTY_HINT_ENUM, "None,Y,XY,XYZ,Oriented"), "set_rotation_mode",
			"get_rotation_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cubic_interp"), "set_cubic_interpolation", "get_cubic_interpolation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "has_loop");

	BIND_ENUM_CONSTANT(ROTATION_NONE);
	BIND_ENUM_CONSTANT(ROTATION_Y);
	BIND_ENUM_CONSTANT(ROTATION_XY);
	BIND_ENUM_CONSTANT(ROTATION_XYZ);
	BIND_ENUM_CONSTANT(ROTATION_ORIENTED);
}
