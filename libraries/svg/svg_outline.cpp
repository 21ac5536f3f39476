// From shapes to edges: flattens curves and gives strokes their width.
#include "libraries/svg/svg_rasterizer.h"

#include <algorithm>
#include <cmath>

static constexpr float PI = 3.1415927f;
// How far a flattened curve may lie from the real one and when two points are one, in pixels.
static constexpr float TESSELLATION_TOLERANCE = 0.25f;
static constexpr float DISTANCE_TOLERANCE = 0.01f;
// Each level halves the curve, so one cubic becomes at most 1024 lines.
static constexpr int MAX_CURVE_DEPTH = 10;
static constexpr float MAX_MITER = 600;
// Farther out, edges are moved in. Leaves room for the arithmetic in 1/1024 pixels.
static constexpr float MAX_COORDINATE = 1e12f;
// Curve splits, dash cuts and the points of round caps and joins all draw on one budget per shape.
// A shape of 100 points starts with 131072 + 800.
static constexpr size_t DETAIL_PER_SHAPE = 1 << 17;
static constexpr size_t DETAIL_PER_POINT = 8;

static SvgVector operator+(SvgVector p_a, SvgVector p_b) { return { p_a.x + p_b.x, p_a.y + p_b.y }; }
static SvgVector operator-(SvgVector p_a, SvgVector p_b) { return { p_a.x - p_b.x, p_a.y - p_b.y }; }
static SvgVector operator*(SvgVector p_a, float p_factor) { return { p_a.x * p_factor, p_a.y * p_factor }; }

static SvgVector middle(SvgVector p_a, SvgVector p_b) { return (p_a + p_b) * 0.5f; }
static SvgVector position(const SvgPoint &p_point) { return { p_point.x, p_point.y }; }
// The way to the next point, turned by a quarter.
static SvgVector side(const SvgPoint &p_point) { return { p_point.dy, -p_point.dx }; }

static bool is_near(SvgVector p_a, SvgVector p_b) {
	const SvgVector way = p_b - p_a;
	return way.x * way.x + way.y * way.y < DISTANCE_TOLERANCE * DISTANCE_TOLERANCE;
}

// NaN fails the comparison and so counts as out of reach, too.
static bool is_in_reach(SvgVector p_point) { return std::abs(p_point.x) <= MAX_COORDINATE && std::abs(p_point.y) <= MAX_COORDINATE; }

void SvgRasterizer::begin_shape(const SvgShape &p_shape) {
	edges.clear();
	detail = DETAIL_PER_SHAPE;
	for (const SvgPath &path : p_shape.paths) {
		detail += path.points.size() * DETAIL_PER_POINT;
	}
}

// Points out of reach are left out.
void SvgRasterizer::add_point(SvgVector p_point, uint8_t p_flags) {
	// The earlier position stays but the new flags are added, so a curve's end remains a corner
	// when it falls on a point already there.
	if (!points.empty() && is_near(position(points.back()), p_point)) {
		points.back().flags |= p_flags;
	} else if (is_in_reach(p_point)) {
		points.push_back({ p_point.x, p_point.y });
		points.back().flags = p_flags;
	}
}

// Edges are stored with the smaller y first, and the last number keeps their direction: from (0,
// 5) to (0, 2) becomes (0, 2, 0, 5, -1). Level edges are dropped.
void SvgRasterizer::add_edge(SvgVector p_from, SvgVector p_to) {
	const auto clamp = [](SvgVector &r_point) {
		r_point = { std::clamp(r_point.x, -MAX_COORDINATE, MAX_COORDINATE), std::clamp(r_point.y, -MAX_COORDINATE, MAX_COORDINATE) };
	};
	// Clamping goes before the comparison, so that two ends moved to the same limit count as
	// level.
	clamp(p_from);
	clamp(p_to);
	if (p_from.y < p_to.y) {
		edges.push_back({ p_from.x, p_from.y, p_to.x, p_to.y, 1 });
	} else if (p_from.y > p_to.y) {
		edges.push_back({ p_to.x, p_to.y, p_from.x, p_from.y, -1 });
	}
}

// Adds the end of each piece but not p_1, which the caller must have added before. The first half
// goes first, which keeps the points in order along the curve.
void SvgRasterizer::flatten_cubic(SvgVector p_1, SvgVector p_2, SvgVector p_3, SvgVector p_4, int p_depth, uint8_t p_flags) {
	const SvgVector way = p_4 - p_1, to_2 = p_2 - p_4, to_3 = p_3 - p_4;
	// Each term is a control point's distance from the line p_1 to p_4, times the length of that
	// line. For a line of length 10 and both control points 0.2 away, 2 + 2 = 4, and 16 < 0.25 *
	// 100 is flat. At 0.3 away, 36 is not.
	const float height = std::abs(to_2.x * way.y - to_2.y * way.x) + std::abs(to_3.x * way.y - to_3.y * way.x);
	// Where both ends coincide there is no line to measure from. The other test would be 0 < 0,
	// and a curve shrunk to a point would be split down to the last level.
	const bool is_flat = way.x == 0 && way.y == 0 ? is_near(p_1, p_2) && is_near(p_1, p_3)
												  : height * height < TESSELLATION_TOLERANCE * (way.x * way.x + way.y * way.y);
	if (is_flat || p_depth == MAX_CURVE_DEPTH || detail == 0 || !is_in_reach(p_2) || !is_in_reach(p_3)) {
		add_point(p_4, p_flags);
		return;
	}
	--detail;
	const SvgVector p_12 = middle(p_1, p_2), p_23 = middle(p_2, p_3), p_34 = middle(p_3, p_4);
	const SvgVector p_123 = middle(p_12, p_23), p_234 = middle(p_23, p_34), p_1234 = middle(p_123, p_234);
	// The point in the middle gets no flags, as the curve is smooth there. Only the real end takes
	// the caller's.
	flatten_cubic(p_1, p_12, p_123, p_1234, p_depth + 1, 0);
	flatten_cubic(p_1234, p_234, p_34, p_4, p_depth + 1, p_flags);
}

void SvgRasterizer::flatten_fill(const SvgShape &p_shape, float p_scale) {
	begin_shape(p_shape);
	for (const SvgPath &path : p_shape.paths) {
		const std::vector<SvgVector> &curve = path.points;
		points.clear();
		// A path must have at least one point. After the first, every three more make a cubic that
		// starts where the last one ended.
		add_point(curve[0] * p_scale, 0);
		for (size_t i = 0; i + 3 < curve.size(); i += 3) {
			flatten_cubic(curve[i] * p_scale, curve[i + 1] * p_scale, curve[i + 2] * p_scale, curve[i + 3] * p_scale, 0, 0);
		}
		// Fills are closed whether or not the path is: the last point leads back to the first.
		for (size_t i = 0; i < points.size(); ++i) {
			add_edge(position(points[i]), position(points[i + 1 < points.size() ? i + 1 : 0]));
		}
	}
}

// Strokes.

void SvgRasterizer::flatten_stroke(const SvgShape &p_shape, float p_scale) {
	begin_shape(p_shape);
	for (const SvgPath &path : p_shape.paths) {
		const std::vector<SvgVector> &curve = path.points;
		points.clear();
		add_point(curve[0] * p_scale, SvgPoint::CORNER);
		for (size_t i = 0; i + 3 < curve.size(); i += 3) {
			flatten_cubic(curve[i] * p_scale, curve[i + 1] * p_scale, curve[i + 2] * p_scale, curve[i + 3] * p_scale, 0, SvgPoint::CORNER);
		}
		if (points.size() < 2) {
			continue;
		}
		bool is_closed = path.is_closed;
		// A path that returns to its start is closed even if not marked so. At least two points
		// remain, since add_point would have merged a second point this near to the first.
		if (is_near(position(points.back()), position(points[0]))) {
			points.pop_back();
			is_closed = true;
		}
		if (p_shape.line.dash_count > 0) {
			dash_stroke(p_shape.line, p_scale, is_closed);
		} else {
			prepare_stroke(p_shape.line);
			expand_stroke(p_shape.line, p_scale, is_closed);
		}
	}
}

void SvgRasterizer::dash_stroke(const SvgStroke &p_line, float p_scale, bool p_is_closed) {
	// With the first point repeated at the end, the closing line is walked and dashed like the
	// others.
	if (p_is_closed) {
		points.push_back(SvgPoint(points[0]));
	}
	// From here on dashed_points holds the whole line, and points collects just the dash under
	// way.
	dashed_points.swap(points);
	points.clear();

	float dashes[SvgStroke::MAX_DASHES];
	float total = 0;
	for (int i = 0; i < p_line.dash_count; ++i) {
		dashes[i] = std::min(p_line.dashes[i], MAX_COORDINATE);
		total += dashes[i];
	}
	// After an odd number of dashes, on and off change places, so the pattern repeats only after
	// two rounds: 5, 3, 2 has a period of 20.
	if (p_line.dash_count % 2 == 1) {
		total *= 2;
	}
	float offset = std::fmod(p_line.dash_offset, total);
	if (offset < 0) {
		offset += total;
	}
	int dash = 0;
	bool is_on = true;
	// Finds the dash in which the line starts. With dashes 5, 3 and offset 6, one step leaves
	// offset 1 in the second dash, which is off and has 2 left.
	while (offset > dashes[dash]) {
		offset -= dashes[dash];
		dash = (dash + 1) % p_line.dash_count;
		is_on = !is_on;
	}

	const auto finish_dash = [&] {
		// Gaps are collected like dashes but not drawn. A dash with a single point has no
		// direction and is left out.
		if (points.size() > 1 && is_on) {
			prepare_stroke(p_line);
			expand_stroke(p_line, p_scale, false);
		}
	};
	float left = (dashes[dash] - offset) * p_scale;
	SvgPoint current = dashed_points[0];
	points.push_back(current);
	// The index moves on only when a line is used up, so a long line can be cut many times, each
	// time from the last cut.
	for (size_t i = 1; i < dashed_points.size();) {
		const SvgVector way = position(dashed_points[i]) - position(current);
		const float distance = std::hypot(way.x, way.y);
		// What is left when there were too many dashes is drawn as it comes.
		if (distance > left && detail > 0) {
			// Every cut costs one, so the loop ends even when the dashes are tiny or some have
			// length 0.
			--detail;
			const SvgVector end = position(current) + way * (left / distance);
			add_point(end, SvgPoint::CORNER);
			finish_dash();
			is_on = !is_on;
			dash = (dash + 1) % p_line.dash_count;
			left = dashes[dash] * p_scale;
			current = { end.x, end.y };
			current.flags = SvgPoint::CORNER;
			points.assign(1, current);
		} else {
			left -= distance;
			current = dashed_points[i++];
			points.push_back(current);
		}
	}
	finish_dash();
}

void SvgRasterizer::prepare_stroke(const SvgStroke &p_line) {
	// Expects at least one point and must run before expand_stroke. All directions are needed
	// before the second loop, because the first point's predecessor is the last one.
	for (size_t i = 0; i < points.size(); ++i) {
		SvgPoint &point = points[i];
		const SvgVector way = position(points[i + 1 < points.size() ? i + 1 : 0]) - position(point);
		point.length = std::hypot(way.x, way.y);
		const float factor = point.length > 1e-6f ? 1 / point.length : 1;
		point.dx = way.x * factor;
		point.dy = way.y * factor;
	}
	const SvgPoint *previous = &points.back();
	for (SvgPoint &point : points) {
		// The middle of two sides of length 1 is as long as the cosine of half the turn. Dividing
		// by its square gives the way to the tip: for a right angle, (0, -1) and (1, 0) give (0.5,
		// -0.5), the square is 0.5, and the result is (1, -1).
		const SvgVector miter = middle(side(*previous), side(point));
		const float square = miter.x * miter.x + miter.y * miter.y;
		// When the line turns straight back, the sides cancel out and there is nothing to divide
		// by.
		const float factor = square > 1e-6f ? std::min(1 / square, MAX_MITER) : 1;
		point.dmx = miter.x * factor;
		point.dmy = miter.y * factor;
		point.flags &= SvgPoint::CORNER;
		// Going (1, 0) and then (0, -1) gives 1 and sets LEFT.
		if (point.dx * previous->dy - previous->dx * point.dy > 0) {
			point.flags |= SvgPoint::LEFT;
		}
		// One over the root of the square is the tip's distance in half widths. At a right angle,
		// a limit of 1.4 gives 0.5 * 1.96 < 1 and cuts the tip off, while a limit of 4 keeps it.
		if (point.flags & SvgPoint::CORNER &&
				(square * p_line.miter_limit * p_line.miter_limit < 1 || p_line.join != SvgStroke::JOIN_MITER)) {
			point.flags |= SvgPoint::BEVEL;
		}
		previous = &point;
	}
}

// The two sides of a stroke as they grow along the line.
struct SvgRasterizer::Outline {
	SvgRasterizer &rasterizer;
	const float width; // Half of the line's.
	// Points on a half circle, at least 2. Round joins take a share of it.
	const int cap_divisions;
	SvgVector left = {}, right = {};

	// The left side is drawn backwards and the right side forwards, so that together they run
	// around the stroke in one direction.
	void go_left(SvgVector p_to) {
		rasterizer.add_edge(p_to, left);
		left = p_to;
	}
	void go_right(SvgVector p_to) {
		rasterizer.add_edge(right, p_to);
		right = p_to;
	}

	void join(const SvgPoint &p_previous, const SvgPoint &p_point, SvgStroke::Join p_join) {
		const SvgVector point = position(p_point);
		const SvgVector side_0 = side(p_previous) * width, side_1 = side(p_point) * width;
		const SvgVector miter = SvgVector{ p_point.dmx, p_point.dmy } * width;
		const bool is_corner = p_point.flags & SvgPoint::CORNER, is_bevel = p_point.flags & SvgPoint::BEVEL;
		if (is_corner && p_join == SvgStroke::JOIN_ROUND) {
			join_round(p_previous, p_point);
			return;
		}
		// Outside of a bend the sides meet in a tip. Inside, where they would meet may lie beyond short lines.
		const bool is_left_blunt = is_corner && (is_bevel || !(p_point.flags & SvgPoint::LEFT));
		// A LEFT bend has its inside on the right as counted here: after (1, 0) the right side
		// lies at (0, -1), where the bend leads.
		const bool is_right_blunt = is_corner && (is_bevel || p_point.flags & SvgPoint::LEFT);
		if (is_left_blunt) {
			go_left(point - side_0);
			go_left(point - side_1);
		} else {
			go_left(point - miter);
		}
		if (is_right_blunt) {
			go_right(point + side_0);
			go_right(point + side_1);
		} else {
			go_right(point + miter);
		}
	}

	void join_round(const SvgPoint &p_previous, const SvgPoint &p_point) {
		const float from = std::atan2(-p_previous.dx, p_previous.dy);
		float turn = std::atan2(-p_point.dx, p_point.dy) - from;
		// Brings the turn into the range above -PI up to PI, the shorter way round: -1.5 PI
		// becomes 0.5 PI, and 1.5 PI becomes -0.5 PI.
		if (turn < PI) {
			turn += 2 * PI;
		}
		if (turn > PI) {
			turn -= 2 * PI;
		}
		// A quarter turn takes half of the cap's points. Two are the least, as the loop divides by
		// count - 1.
		const int count = spend(std::clamp(int(std::ceil(std::abs(turn) / PI * cap_divisions)), 2, cap_divisions));
		for (int i = 0; i < count; ++i) {
			const float angle = from + turn * i / (count - 1);
			const SvgVector spoke = SvgVector{ std::cos(angle), std::sin(angle) } * width;
			go_left(position(p_point) - spoke);
			go_right(position(p_point) + spoke);
		}
	}

	// The line goes on in the direction, which has length 1.
	void start_cap(SvgVector p_point, SvgVector p_direction, SvgStroke::Cap p_cap) {
		const SvgVector across = SvgVector{ p_direction.y, -p_direction.x } * width, back = p_direction * width;
		if (p_cap == SvgStroke::CAP_SQUARE) {
			p_point = p_point - back;
		}
		// Sets both sides to where the line starts, so a cap has to come before the first join of
		// an open line.
		left = p_point - across;
		right = p_point + across;
		if (p_cap != SvgStroke::CAP_ROUND) {
			rasterizer.add_edge(left, right);
			return;
		}
		// The half circle runs from the left side around the back to the right one.
		const int count = spend(cap_divisions);
		SvgVector previous = left;
		for (int i = 1; i < count; ++i) {
			const float angle = PI * i / (count - 1);
			const SvgVector next = p_point - across * std::cos(angle) - back * std::sin(angle);
			rasterizer.add_edge(previous, next);
			previous = next;
		}
		// Going on from the computed point instead of the exact one leaves no gap from rounding.
		right = previous;
	}

	// Draws a start cap that looks back along the line. Its left is therefore the line's right,
	// and the sides are connected crosswise.
	void end_cap(SvgVector p_point, SvgVector p_direction, SvgStroke::Cap p_cap) {
		const SvgVector last_left = left, last_right = right;
		start_cap(p_point, p_direction * -1, p_cap);
		rasterizer.add_edge(last_right, left);
		rasterizer.add_edge(right, last_left);
	}

private:
	// Grants what is left of the budget, but at least 2, the least a cap or join can be made of.
	// With 5 left and 12 wanted it grants 5, and after that 2 each time.
	int spend(int p_divisions) {
		const int divisions = int(std::clamp<size_t>(rasterizer.detail, 2, p_divisions));
		rasterizer.detail -= std::min<size_t>(rasterizer.detail, divisions);
		return divisions;
	}
};

// Needs points that went through prepare_stroke, and at least two of them if the line is open.
void SvgRasterizer::expand_stroke(const SvgStroke &p_line, float p_scale, bool p_is_closed) {
	const float width = std::min(p_line.width * p_scale / 2, MAX_COORDINATE);
	// The angle one piece of a round end may span within the tolerance. A half width of 10 gives
	// about 0.44 and so 8 points. For huge widths the step becomes 0, and the bound of 1000 below
	// catches the quotient.
	const float step = 2 * std::acos(width / (width + TESSELLATION_TOLERANCE));
	// With a wide stroke only a small part of a round end is seen at all.
	const int cap_divisions = std::max(2, int(std::ceil(std::min(PI / step, 1000.0f))));
	Outline outline = { *this, width, cap_divisions };

	const size_t count = points.size();
	if (p_is_closed) {
		const SvgPoint &last = points.back();
		// Starting in the middle of the last line puts the seam on a straight stretch, and every
		// point gets a full join.
		const SvgVector center = position(last) + SvgVector{ last.dx, last.dy } * (last.length / 2);
		const SvgVector start_left = center - side(last) * width, start_right = center + side(last) * width;
		outline.left = start_left;
		outline.right = start_right;
		const SvgPoint *previous = &last;
		for (const SvgPoint &point : points) {
			outline.join(*previous, point, p_line.join);
			previous = &point;
		}
		outline.go_left(start_left);
		outline.go_right(start_right);
		return;
	}
	outline.start_cap(position(points[0]), { points[0].dx, points[0].dy }, p_line.cap);
	for (size_t i = 1; i + 1 < count; ++i) {
		outline.join(points[i - 1], points[i], p_line.join);
	}
	// The direction comes from the last point but one, as the last point's own leads back to the
	// first.
	outline.end_cap(position(points[count - 1]), { points[count - 2].dx, points[count - 2].dy }, p_line.cap);
}
