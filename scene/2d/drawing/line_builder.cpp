/*
 * Walks along the points once and puts out vertices and triangles on the way. `build` measures the
 * line if something depends on its length; then `_begin_line` lays the first vertices,
 * `_add_joint` closes a segment at each inner point, and `_end_line` closes the last one. They
 * hand on their state in members: `last_vertex` is the open end of the strip, to which the next
 * quad is joined, and `direction`, `distance`, `color` and `factor` describe the place reached.
 * `build` doesn't reset them.
 */
#include "scene/2d/drawing/line_builder.h"

// How many steps all arcs of a line may have together, about.
static constexpr int MAX_ARC_STEPS = 1 << 20;

// Keeps the arrays in step: `colors` is as long as `vertices` or holds the single colour from
// `_begin_line`, and `uvs` is as long or empty.
int LineBuilder::_add_vertex(const Vector2 &p_position, const Color &p_color, const Vector2 &p_uv) {
	vertices.push_back(p_position);
	if (interpolate_color) {
		colors.push_back(p_color);
	}
	if (texture_mode != Line2D::LINE_TEXTURE_NONE) {
		uvs.push_back(p_uv);
	}
	return vertices.size() - 1;
}

void LineBuilder::_add_triangle(int p_a, int p_b, int p_c) {
	indices.push_back(p_a);
	indices.push_back(p_b);
	indices.push_back(p_c);
}

// The allowance is shared among the points. With 262144 of them, 1048576 / 262144 leaves 4 steps
// for half a turn even if 8 are asked for; where the division gives 0, one step remains.
float LineBuilder::_get_arc_step() const {
	const int precision = MIN(round_precision, MAX(MAX_ARC_STEPS / points.size(), 1));
	return float(Math_PI / float(precision));
}

// Rounds up, so that no step is longer than asked: an angle of 1 in steps of 0.4 gives 2.5, hence
// 3. NaN fails the comparison and counts as 0 instead of being cast to an int.
int LineBuilder::_get_step_count(float p_angle, float p_step) {
	const float count = std::abs(p_angle) / p_step;
	return count > 0 ? int(std::ceil(count)) : 0;
}

void LineBuilder::begin_strip(const Vector2 &p_up, const Vector2 &p_down, const Color &p_color, float p_uvx) {
	last_vertex[SIDE_UP] = _add_vertex(p_up, p_color, Vector2(p_uvx, 0));
	last_vertex[SIDE_DOWN] = _add_vertex(p_down, p_color, Vector2(p_uvx, 1));
}

void LineBuilder::add_strip_quad(const Vector2 &p_up, const Vector2 &p_down, const Color &p_color, float p_uvx) {
	// `begin_strip` overwrites `last_vertex`, so the old pair must be read first.
	const int old_up = last_vertex[SIDE_UP], old_down = last_vertex[SIDE_DOWN];
	begin_strip(p_up, p_down, p_color, p_uvx);
	_add_triangle(old_up, last_vertex[SIDE_DOWN], old_down);
	_add_triangle(old_up, last_vertex[SIDE_UP], last_vertex[SIDE_DOWN]);
}

// Moves the outer edge on while the inner vertex stays, so that several calls in a row make a fan
// around it. `colors` can't be empty here, as `_begin_line` has filled it.
void LineBuilder::add_strip_triangle(const Vector2 &p_point, StripSide p_inner) {
	int &outer = last_vertex[_opposite(p_inner)];
	const Color color = colors[colors.size() - 1];
	const Vector2 uv = uvs.empty() ? Vector2() : uvs[outer];
	const int added = _add_vertex(p_point, color, uv);
	_add_triangle(outer, added, last_vertex[p_inner]);
	outer = added;
}

// The radius comes from the newest outer vertex, so a strip must be open. The last point is taken
// from the whole angle, not from the summed steps: an angle of 1 in steps of 0.4 has points at 0,
// 0.4, 0.8 and then 1.
void LineBuilder::add_strip_arc(const Vector2 &p_center, float p_angle, StripSide p_inner) {
	const Vector2 start = vertices[last_vertex[_opposite(p_inner)]] - p_center;
	const float radius = start.length();
	const auto get_point = [&](float p_at) { return p_center + Vector2(std::cos(p_at), std::sin(p_at)) * radius; };
	const float step = _get_arc_step();
	float angle = start.angle();
	for (int i = _get_step_count(p_angle, step); i > 0; --i) {
		add_strip_triangle(get_point(angle), p_inner);
		angle += p_angle < 0 ? -step : step;
	}
	add_strip_triangle(get_point(start.angle() + p_angle), p_inner);
}

// The triangles count on the rim's vertices following the centre directly: half a turn at a
// precision of 8 gives 9 on the rim and 8 triangles. `last_vertex` isn't touched, so the strip can
// go on.
void LineBuilder::add_arc_fan(
		const Vector2 &p_center, const Vector2 &p_start, float p_angle, const Color &p_color, const Rect2 &p_uv_rect) {
	const float radius = p_start.length();
	const float step = _get_arc_step();
	const int count = _get_step_count(p_angle, step);
	const int center = _add_vertex(p_center, p_color, p_uv_rect.position + p_uv_rect.size * 0.5f);
	const auto add_rim = [&](float p_at, float p_uv_angle) {
		const Vector2 uv = (Vector2(std::cos(p_uv_angle), std::sin(p_uv_angle)) + Vector2(1, 1)) * 0.5f;
		_add_vertex(p_center + Vector2(std::cos(p_at), std::sin(p_at)) * radius, p_color, p_uv_rect.position + uv * p_uv_rect.size);
	};
	// This is the top middle of the rectangle, where the line's upper edge is. A negative angle,
	// as in the begin cap, goes through the left half from there, and a positive one through the
	// right half.
	constexpr float UV_START = float(-Math_PI / 2);
	float angle = p_start.angle();
	float uv_angle = UV_START;
	for (int i = 0; i < count; ++i) {
		add_rim(angle, uv_angle);
		angle += p_angle < 0 ? -step : step;
		uv_angle += p_angle < 0 ? -step : step;
	}
	add_rim(p_start.angle() + p_angle, UV_START + p_angle);
	for (int i = 0; i < count; ++i) {
		_add_triangle(center, center + i + 1, center + i + 2);
	}
}

// Where two segments cross.
static bool intersect_segments(const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c, const Vector2 &p_d, Vector2 &r_point) {
	const Vector2 first = p_b - p_a, second = p_d - p_c, between = p_a - p_c;
	const float cross = first.cross(second);
	// Segments that are almost parallel have no usable crossing. NaN ends here too, which `<=`
	// would let through.
	if (!(std::abs(cross) > 0.001f)) {
		return false;
	}
	const float on_first = (between.y * second.x - between.x * second.y) / cross;
	const float on_second = (between.y * first.x - between.x * first.y) / cross;
	r_point = p_a + first * on_first;
	return on_first >= 0 && on_first <= 1 && on_second >= 0 && on_second <= 1;
}

// Along the points, with the caps; only where something depends on it.
void LineBuilder::_measure() {
	is_measured = gradient || curve || texture_mode == Line2D::LINE_TEXTURE_TILE || texture_mode == Line2D::LINE_TEXTURE_STRETCH;
	if (!is_measured) {
		return;
	}
	for (int i = 1; i < points.size(); ++i) {
		length += points[i].distance_to(points[i - 1]);
	}
	// A cap adds half the width at its end. Segments of 30 and 40 with a width of 10, two caps and
	// no curve make 70 + 5 + 5 = 80.
	const auto get_cap_length = [&](Line2D::LineCapMode p_mode, float p_at) {
		const bool is_cap = p_mode == Line2D::LINE_CAP_BOX || p_mode == Line2D::LINE_CAP_ROUND;
		return is_cap ? half_width * (curve ? curve->interpolate_baked(p_at) : 1) : 0;
	};
	length += get_cap_length(begin_cap_mode, 0);
	length += get_cap_length(end_cap_mode, 1);
}

float LineBuilder::_get_uvx() const {
	switch (texture_mode) {
		// A tile is as high as the line is wide. With an aspect of 2 and a width of 10 it is 20
		// long, so a distance of 40 gives 2.
		case Line2D::LINE_TEXTURE_TILE: return distance / (tile_aspect * width);
		case Line2D::LINE_TEXTURE_STRETCH: return _get_fraction(distance);
		default: return 0;
	}
}

float LineBuilder::_get_cap_uv_width() const {
	switch (texture_mode) {
		case Line2D::LINE_TEXTURE_TILE: return factor / tile_aspect;
		case Line2D::LINE_TEXTURE_STRETCH: return _get_fraction(factor * width);
		default: return 0;
	}
}

void LineBuilder::_begin_line() {
	const Vector2 from = points[0];
	direction = (points[1] - from).normalized();
	color = gradient ? gradient->get_color(0) : default_color;
	if (!gradient) {
		colors.push_back(default_color);
	}
	factor = curve ? curve->interpolate_baked(0) : 1;
	const Vector2 side = _get_side(direction);
	if (begin_cap_mode == Line2D::LINE_CAP_BOX) {
		const Vector2 cap = direction * half_width * factor;
		begin_strip(from + side - cap, from - side - cap, color, 0);
		distance = factor * half_width;
	} else if (begin_cap_mode == Line2D::LINE_CAP_ROUND) {
		// The fan turns backwards from the upper edge to the lower one and fills the left half of
		// its rectangle, so the strip goes on from the middle.
		const float uv_width = _get_cap_uv_width();
		add_arc_fan(from, side, float(-Math_PI), color, Rect2(0, 0, uv_width, 1));
		begin_strip(from + side, from - side, color, uv_width * 0.5f);
		distance = factor * half_width;
	} else {
		begin_strip(from + side, from - side, color, 0);
	}
}

void LineBuilder::_add_joint(const Vector2 &p_from, const Vector2 &p_at, const Vector2 &p_beyond) {
	const Vector2 next_direction = (p_beyond - p_at).normalized();
	// The line bends towards the inner side: going right and then up, the tangent points up as
	// well and the product is positive, hence `SIDE_UP`.
	const StripSide inner = direction.tangent().dot(next_direction) > 0 ? SIDE_UP : SIDE_DOWN;
	if (is_measured) {
		distance += p_from.distance_to(p_at);
	}
	if (gradient) {
		color = gradient->get_color_at_offset(_get_fraction(distance));
	}
	if (curve) {
		factor = curve->interpolate_baked(_get_fraction(distance));
	}
	const Vector2 side = _get_side(direction), next_side = _get_side(next_direction);

	// The ends of this segment and of the next one, by side.
	Vector2 ends[] = { p_at + side, p_at - side };
	Vector2 starts[] = { p_at + next_side, p_at - next_side };
	const StripSide outer = _opposite(inner);
	const Vector2 inward = ends[inner] - p_at, next_inward = starts[inner] - p_at;
	Vector2 corner;
	const bool do_edges_meet = intersect_segments(p_from + inward, p_at + inward, p_at + next_inward, p_beyond + next_inward, corner);
	bool is_sharp = false;
	if (do_edges_meet) {
		ends[inner] = starts[inner] = corner;
		// Compared in squares. At a right angle with a half width of 5, the corner is 5 away in
		// both directions, so 50 / 25 = 2 is within the default limit of 2 * 2. The outer tip is
		// the corner mirrored at the point.
		const float reach = factor * factor * half_width * half_width;
		is_sharp = joint_mode == Line2D::LINE_JOINT_SHARP && corner.distance_squared_to(p_at) / reach <= sharp_limit * sharp_limit;
		if (is_sharp) {
			ends[outer] = p_at * 2 - corner;
		}
	}
	const float uvx = _get_uvx();
	add_strip_quad(ends[SIDE_UP], ends[SIDE_DOWN], color, uvx);
	if (!is_sharp) {
		if (joint_mode == Line2D::LINE_JOINT_ROUND) {
			add_strip_arc(p_at, (ends[outer] - p_at).angle_to(starts[outer] - p_at), inner);
		} else if (joint_mode == Line2D::LINE_JOINT_SHARP || joint_mode == Line2D::LINE_JOINT_BEVEL) {
			add_strip_triangle(starts[outer], inner);
		}
		// Where the edges meet, `last_vertex` already holds the start of the next segment.
		if (!do_edges_meet) {
			begin_strip(starts[SIDE_UP], starts[SIDE_DOWN], color, uvx);
		}
	}
	// Set last, since `side` above needs the old direction; `_end_line` then finds that of the
	// last segment.
	direction = next_direction;
}

void LineBuilder::_end_line() {
	const Vector2 from = points[points.size() - 2], end = points[points.size() - 1];
	if (is_measured) {
		distance += from.distance_to(end);
	}
	if (gradient) {
		color = gradient->get_color(gradient->get_point_count() - 1);
	}
	if (curve) {
		factor = curve->interpolate_baked(1);
	}
	const Vector2 side = _get_side(direction);
	const Vector2 cap = end_cap_mode == Line2D::LINE_CAP_BOX ? direction * half_width * factor : Vector2();
	const float uvx = _get_uvx();
	add_strip_quad(end + side + cap, end - side + cap, color, uvx);
	if (end_cap_mode == Line2D::LINE_CAP_ROUND) {
		const float uv_width = _get_cap_uv_width();
		add_arc_fan(end, side, float(Math_PI), color, Rect2(uvx - uv_width * 0.5f, 0, uv_width, 1));
	}
}

void LineBuilder::build() {
	if (points.size() < 2) {
		return;
	}
	// The aspect is a divisor for tiles, but it is checked in every texture mode; without a
	// positive one nothing is built.
	FAIL_IF(tile_aspect <= 0.f);
	half_width = width * 0.5f;
	interpolate_color = gradient;
	_measure();
	_begin_line();
	for (int i = 1; i < points.size() - 1; ++i) {
		_add_joint(points[i - 1], points[i], points[i + 1]);
	}
	_end_line();
}
