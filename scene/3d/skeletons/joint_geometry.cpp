/*
 * Keeps a bone's end within a cone of uneven width, and works out turns between directions and
 * between triangles. The triangle functions share one path: each triangle gets a set of axes, the
 * two sets give a turn, and that turn is used whole, in part or up to a limit. Nothing is stored
 * between calls, and input without a length or an area falls back to a simpler result instead of
 * failing.
 */
#include "scene/3d/skeletons/joint_geometry.h"

// Cones.

bool ConeLimit::is_free() const {
	// Floats next to 180 are about 0.000015 away, so only 180 itself passes. Written this way
	// round, the test also counts NaN as a limit.
	for (const float angle : angles) {
		if (!(std::abs(angle - 180) <= 0.00001f)) {
			return false;
		}
	}
	return true;
}

// An allowed candidate comes back untouched, whatever its distance from the joint; `p_length` is
// applied only when the bone is moved to the border.
Vector3 ConeLimit::constrain_to_cone(
		const Vector3 &p_candidate, float p_length, const Vector3 &p_parent, const Vector3 &p_joint, const Basis &p_from_world) const {
	if (is_free()) {
		return p_candidate;
	}
	const Vector3 axis = (p_joint - p_parent).normalized();
	const Vector3 bone = p_candidate - p_joint;
	const double along = bone.dot(axis);
	const bool is_behind = !(along > 0);

	Vector3 up(0, 1, 0);
	if (rotate > 0.00001f && axis != Vector3()) {
		up = Quat(axis, Math::deg2rad(rotate)).xform(up);
	}
	up = p_from_world.xform(up);
	Vector3 side = axis.cross(up).normalized();
	// The axis is parallel to up, which leaves no sideways direction, so another reference is
	// needed.
	if (side == Vector3()) {
		side = axis.cross(Vector3(0, 0, 1)).normalized();
	}
	const Vector3 down = axis.cross(side).normalized();
	const double x = bone.dot(side), y = bone.dot(down);

	// A bone that points right and up has x > 0 and y < 0 and so takes `angles[1]` and
	// `angles[0]`.
	const double x_angle = angles[x >= 0 ? 1 : 3], y_angle = angles[y >= 0 ? 2 : 0];
	// A half angle of 120 is treated as a forbidden cone of 60 that opens backwards, which keeps
	// the tangents positive.
	const auto fold = [](double p_angle) { return Math::deg2rad(p_angle > 90 ? 180 - p_angle : p_angle); };
	const double x_folded = fold(x_angle), y_folded = fold(y_angle);
	const double around = std::atan2(y, x);

	// The cone cut where the bone ends: an ellipse with these half axes, times |along|.
	const double x_size = std::tan(x_folded), y_size = std::tan(y_folded);
	const auto relative_square = [](double p_distance, double p_size) {
		// An angle of 0 has size 0. The test avoids 0 / 0 for a bone right on the axis; any other
		// distance becomes infinite and thus lies outside.
		return p_distance == 0 ? 0 : p_distance / p_size * (p_distance / p_size);
	};
	const double distance = relative_square(x, x_size) + relative_square(y, y_size);
	const double edge = along * along;

	const auto point_along = [&](double p_x, double p_y, double p_along) {
		const Vector3 direction = (side * real_t(p_x) + down * real_t(p_y) + axis * real_t(p_along)).normalized();
		// If parent and joint coincide, all three axes are zero and no direction is left, so the
		// candidate stays.
		return direction == Vector3() ? p_candidate : p_joint + direction * p_length;
	};

	if (x_angle <= 90 && y_angle <= 90) {
		// Inside a cone.
		return distance <= edge && !is_behind ? p_candidate : point_along(x_size * std::cos(around), y_size * std::sin(around), 1);
	}
	if (x_angle > 90 && y_angle > 90) {
		// Outside a cone that opens backwards.
		return distance >= edge || !is_behind ? p_candidate : point_along(x_size * std::cos(around), y_size * std::sin(around), -1);
	}

	// The border runs from the one to the other: it passes the plane through the joint where the turn from x to y reaches `split`.
	constexpr double quarter = Math_PI / 2;
	const bool is_x_wide = x_angle > 90;
	if (x == 0 && y == 0 && !is_behind) {
		return p_candidate;
	}
	const double turn = std::atan2(std::abs(y), std::abs(x));
	const double x_depth = std::cos(x_folded), y_depth = std::cos(y_folded);
	// With 120 for x and 60 for y both depths are 0.5, so the split is at 45 degrees. The border
	// then goes from 120 degrees off the axis at x, over 90 at the split, to 60 at y.
	const double split = quarter * x_depth / (x_depth + y_depth);
	double depth = 0;
	if (turn < split) {
		depth = x_depth * (split - turn) / split;
	} else if (turn > split) {
		depth = y_depth * (turn - split) / (quarter - split);
	}
	const bool is_wide_here = is_x_wide ? turn < split : turn > split;
	const double border_x = std::cos(around) * std::sin(x_folded), border_y = std::sin(around) * std::sin(y_folded);
	const double border_cosine = depth / std::sqrt(border_x * border_x + border_y * border_y + depth * depth);
	const double cosine = std::abs(along) / bone.length();
	// Behind the joint only the wide part of the quarter has room, up to the border. In front, the
	// wide part is wholly free.
	const bool is_allowed =
			is_behind ? is_wide_here && cosine < border_cosine : is_wide_here || (!is_x_wide && distance <= edge) || border_cosine < cosine;
	return is_allowed ? p_candidate : point_along(border_x, border_y, is_wide_here ? -depth : depth);
}

// Turns.

Quat rotation_between(const Vector3 &p_from, const Vector3 &p_to) {
	const Vector3 from = p_from.normalized(), to = p_to.normalized();
	const Vector3 normal = from.cross(to), axis = normal.normalized();
	// Using sine and cosine together keeps small angles exact, where an arc cosine alone would
	// lose them. Parallel, opposite or zero directions have no normal and give no turn.
	return axis == Vector3() ? Quat() : Quat(axis, std::atan2(normal.length(), from.dot(to)));
}

Quat average_rotation(const Quat *p_rotations, int p_count) {
	if (p_count == 0) {
		return Quat();
	}
	Quat sum = p_rotations[0];
	for (int i = 1; i < p_count; ++i) {
		// A quaternion and its negative are the same turn but would cancel out in the sum, so each
		// is flipped to the side of the first.
		sum += p_rotations[i].dot(p_rotations[0]) < 0 ? -p_rotations[i] : p_rotations[i];
	}
	return sum.normalized();
}

// Triangles.

// Along the first edge, in the triangle's plane, and upright. Points on one line have no such axes.
static bool get_axes(const Triangle &p_triangle, Basis &r_axes) {
	const Vector3 along = (p_triangle.first - p_triangle.origin).normalized();
	const Vector3 up = along.cross((p_triangle.second - p_triangle.origin).normalized());
	// The length is the sine of the angle between the edges, so triangles narrower than about
	// 0.006 degrees are refused.
	if (!(up.length_squared() > 1e-8f)) {
		return false;
	}
	const Vector3 aside = up.cross(along).normalized();
	r_axes = Basis::from_columns(along, aside, along.cross(aside));
	return true;
}

static Quat get_turn(const Triangle &p_from, const Triangle &p_to) {
	Basis from, to;
	if (get_axes(p_from, from) && get_axes(p_to, to)) {
		// The axes are orthonormal, so transposing inverts them: out of the first triangle's axes,
		// then into the second's.
		return (to * from.transposed()).get_quat();
	}
	return rotation_between(p_from.first - p_from.origin, p_to.first - p_to.origin);
}

static Triangle turned(const Triangle &p_triangle, const Quat &p_turn, const Vector3 &p_origin) {
	return { p_origin, p_origin + p_turn.xform(p_triangle.first - p_triangle.origin),
		p_origin + p_turn.xform(p_triangle.second - p_triangle.origin) };
}

Transform get_transfer(const Triangle &p_from, const Triangle &p_to) {
	const Basis turn(get_turn(p_from, p_to));
	return Transform(turn, p_to.origin - turn.xform(p_from.origin));
}

Triangle blend_triangles(const Triangle &p_from, const Triangle &p_to, const Vector3 &p_origin, float p_weight) {
	// Shape and size come from `p_from` alone. Weight 0 only moves it to the new origin, and
	// weight 1 turns it fully to how `p_to` lies.
	return turned(p_from, Quat().slerp(get_turn(p_from, p_to), p_weight), p_origin);
}

Triangle limit_loop_rotation(const Triangle &p_captured, const Triangle &p_current, float p_max_degrees) {
	Quat turn = get_turn(p_captured, p_current);
	// Both signs mean the same turn; the positive one has an angle of at most 180 degrees.
	if (turn.w < 0) {
		turn = -turn;
	}
	const Vector3 axis(turn.x, turn.y, turn.z);
	// These are the sine and cosine of half the angle. Turns below about 0.11 degrees, or that
	// close to a half turn, give the captured triangle unturned.
	if (axis.length() < 0.001f || turn.w < 0.001f) {
		return turned(p_captured, Quat(), p_current.origin);
	}
	const real_t limit = Math::deg2rad(p_max_degrees);
	// A `w` of 0.866 is a turn of 60 degrees: a limit of 45 cuts it, one of 180 lets it pass.
	// `MIN` keeps rounding above 1 from making the arc cosine NaN.
	if (2 * std::acos(MIN(turn.w, real_t(1))) > limit) {
		return turned(p_captured, Quat(axis.normalized(), limit), p_current.origin);
	}
	return p_current;
}
