/*
 * Places a node on the baked curve of its parent and, if wanted, turns it the way the curve goes.
 * Entering the tree finds the path, and leaving it forgets the path again. The setters for the
 * offsets and for turning store their value and then call `_place_on_curve`, which does all the
 * placing. A length of 0 stands for every case without a usable curve and leaves the node where it
 * is.
 */
#include "scene/2d/path_follow_2d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/2d/path_2d.h"

void PathFollow2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// Null if the parent is of another class, in which case the node simply stays put.
			path = cast_to<Path2D>(get_parent());
			_place_on_curve();
			break;
		case NOTIFICATION_EXIT_TREE: path = nullptr; break;
	}
}

float PathFollow2D::_get_length() const { return path && path->get_curve().is_valid() ? path->get_curve()->get_baked_length() : 0; }

void PathFollow2D::_place_on_curve() {
	const float length = _get_length();
	if (length == 0) {
		return;
	}
	const Ref<Curve2D> curve = path->get_curve();
	Vector2 place = curve->interpolate_baked(offset, cubic_interp);
	if (!rotate) {
		set_position(place + Vector2(h_offset, v_offset));
		return;
	}
	// The direction is that from the place to a second point a little further on.
	float ahead = offset + lookahead;
	// The way goes on over the seam of a closed curve only.
	if (loop && ahead >= length && curve->get_point_position(0) == curve->get_point_position(curve->get_point_count() - 1)) {
		// On a closed curve of length 100, offset 98 and lookahead 4 give 102, which becomes 2,
		// just past the seam.
		ahead = std::fmod(ahead, length);
	}
	const Vector2 place_ahead = curve->interpolate_baked(ahead, cubic_interp);
	// If both points coincide, as at the end of an open curve, there is no direction to read. The
	// way from a point behind is used instead.
	const Vector2 way = place_ahead == place ? place - curve->interpolate_baked(offset - lookahead, cubic_interp) : place_ahead - place;
	const Vector2 direction = way.normalized();
	// The direction has length 1, so the offsets keep their size. With direction (0, 1),
	// `h_offset` 10 and `v_offset` 5 the place moves by (-5, 10).
	place += Vector2(h_offset * direction.x - v_offset * direction.y, h_offset * direction.y + v_offset * direction.x);
	// Turning the node may run other code that deletes it. The guard tells whether the node still
	// lives before the position is set.
	const ObjectGuard guard(this);
	set_rotation(direction.angle());
	if (guard) {
		set_position(place);
	}
}

void PathFollow2D::set_offset(float p_offset) {
	// Without a length, such as before the node enters the tree, the offset is kept as given and
	// neither wrapped nor clamped.
	offset = p_offset;
	const float length = _get_length();
	if (length != 0) {
		if (loop) {
			// With length 100, 250 becomes 50 and -10 becomes 90.
			offset = Math::fposmod(p_offset, length);
			// A whole number of rounds ends at the end.
			if (std::abs(p_offset) >= CMP_EPSILON2 && std::abs(offset) < CMP_EPSILON2) {
				offset = length;
			}
		} else {
			offset = CLAMP(p_offset, 0.0f, length);
		}
	}
	_place_on_curve();
}

void PathFollow2D::set_h_offset(float p_offset) {
	h_offset = p_offset;
	_place_on_curve();
}

void PathFollow2D::set_v_offset(float p_offset) {
	v_offset = p_offset;
	_place_on_curve();
}

void PathFollow2D::set_unit_offset(float p_offset) {
	// Without a length the value is dropped, as there is nothing to scale it by. Otherwise 0.25 on
	// a length of 200 becomes the offset 50, which is wrapped or clamped like any other.
	if (const float length = _get_length(); length != 0) {
		set_offset(p_offset * length);
	}
}

float PathFollow2D::get_unit_offset() const {
	const float length = _get_length();
	// Avoids a division by zero when there is no curve to measure.
	return length != 0 ? offset / length : 0;
}

void PathFollow2D::set_rotate(bool p_enable) {
	rotate = p_enable;
	_place_on_curve();
}

void PathFollow2D::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name == "offset") {
		// The editor's slider ends where the curve does: a length of 250 gives the range 0 to 250.
		// Without a curve it falls back to 10000.
		const float end = path && path->get_curve().is_valid() ? _get_length() : 10000;
		r_property.hint_string = "0," + rtos(end) + ",0.01,or_lesser,or_greater";
	}
}

void PathFollow2D::_bind_methods() {
	ClassDB::bind_method({ "set_offset", "offset" }, &PathFollow2D::set_offset);
	ClassDB::bind_method({ "get_offset" }, &PathFollow2D::get_offset);
	ClassDB::bind_method({ "set_h_offset", "h_offset" }, &PathFollow2D::set_h_offset);
	ClassDB::bind_method({ "get_h_offset" }, &PathFollow2D::get_h_offset);
	ClassDB::bind_method({ "set_v_offset", "v_offset" }, &PathFollow2D::set_v_offset);
	ClassDB::bind_method({ "get_v_offset" }, &PathFollow2D::get_v_offset);
	ClassDB::bind_method({ "set_unit_offset", "unit_offset" }, &PathFollow2D::set_unit_offset);
	ClassDB::bind_method({ "get_unit_offset" }, &PathFollow2D::get_unit_offset);
	ClassDB::bind_method({ "set_rotate", "enable" }, &PathFollow2D::set_rotate);
	ClassDB::bind_method({ "is_rotating" }, &PathFollow2D::is_rotating);
	ClassDB::bind_method({ "set_cubic_interpolation", "enable" }, &PathFollow2D::set_cubic_interpolation);
	ClassDB::bind_method({ "get_cubic_interpolation" }, &PathFollow2D::get_cubic_interpolation);
	ClassDB::bind_method({ "set_loop", "loop" }, &PathFollow2D::set_loop);
	ClassDB::bind_method({ "has_loop" }, &PathFollow2D::has_loop);
	ClassDB::bind_method({ "set_lookahead", "lookahead" }, &PathFollow2D::set_lookahead);
	ClassDB::bind_method({ "get_lookahead" }, &PathFollow2D::get_lookahead);

	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "offset", PROPERTY_HINT_RANGE, "0,10000,0.01,or_lesser,or_greater"), "set_offset", "get_offset");
	// For the editor alone and not saved, because it follows from the offset and the length.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_offset", PROPERTY_HINT_RANGE, "0,1,0.0001,or_lesser,or_greater", PROPERTY_USAGE_EDITOR),
			"set_unit_offset", "get_unit_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "h_offset"), "set_h_offset", "get_h_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "v_offset"), "set_v_offset", "get_v_offset");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "rotate"), "set_rotate", "is_rotating");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cubic_interp"), "set_cubic_interpolation", "get_cubic_interpolation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "has_loop");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "lookahead", PROPERTY_HINT_RANGE, "0.001,1024.0,0.001"), "set_lookahead", "get_lookahead");
}
