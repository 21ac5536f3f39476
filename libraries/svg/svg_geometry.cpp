// Outlines of shapes, all of them chains of cubic segments.
#include "libraries/svg/svg_parser.h"

#include <algorithm>
#include <cmath>

static constexpr float PI = 3.1415927f;
// How far the control points of a quarter circle stand from its ends.
static constexpr float KAPPA = 0.5522847493f;

static SvgVector operator+(SvgVector p_a, SvgVector p_b) { return { p_a.x + p_b.x, p_a.y + p_b.y }; }
static SvgVector operator-(SvgVector p_a, SvgVector p_b) { return { p_a.x - p_b.x, p_a.y - p_b.y }; }
static SvgVector operator*(SvgVector p_a, float p_factor) { return { p_a.x * p_factor, p_a.y * p_factor }; }

// A Bézier curve lies within the hull of its four points. So if both controls are inside the box
// of the ends, that box is exact; otherwise each axis is searched for places where the curve
// turns.
static SvgBounds curve_bounds(const SvgVector *p_points) {
	const SvgVector &start = p_points[0], &end = p_points[3];
	SvgBounds bounds = { std::min(start.x, end.x), std::min(start.y, end.y), std::max(start.x, end.x), std::max(start.y, end.y) };
	const auto is_inside = [&bounds](const SvgVector &p) {
		return p.x >= bounds.min_x && p.x <= bounds.max_x && p.y >= bounds.min_y && p.y <= bounds.max_y;
	};
	if (is_inside(p_points[1]) && is_inside(p_points[2])) {
		return bounds;
	}
	const auto widen = [p_points](float SvgVector::*p_axis, float &r_min, float &r_max) {
		static constexpr double EPSILON = 1e-12;
		const double p0 = p_points[0].*p_axis, p1 = p_points[1].*p_axis, p2 = p_points[2].*p_axis, p3 = p_points[3].*p_axis;
		// Of the derivative.
		const double a = -3 * p0 + 9 * p1 - 9 * p2 + 3 * p3, b = 6 * p0 - 12 * p1 + 6 * p2, c = 3 * p1 - 3 * p0;
		const double discriminant = b * b - 4 * a * c;
		// Outside of 0 to 1, so that a root which isn't found is passed over below.
		double roots[2] = { -1, -1 };
		if (std::abs(a) < EPSILON) {
			// The derivative is a straight line here. For the values 0, 4, 4, 0 it is -24 * t +
			// 12, with its root at 0.5, where the curve reaches 3 and not the 4 of its controls.
			if (std::abs(b) > EPSILON) {
				roots[0] = -c / b;
			}
		} else if (discriminant > EPSILON) {
			// With a discriminant of 0 or less the curve never turns back along this axis, so the
			// ends are enough.
			roots[0] = (-b + std::sqrt(discriminant)) / (2 * a);
			roots[1] = (-b - std::sqrt(discriminant)) / (2 * a);
		}
		for (const double t : roots) {
			if (t > EPSILON && t < 1 - EPSILON) {
				const double u = 1 - t;
				const float value = float(u * u * u * p0 + 3 * u * u * t * p1 + 3 * u * t * t * p2 + t * t * t * p3);
				r_min = std::min(r_min, value);
				r_max = std::max(r_max, value);
			}
		}
	};
	widen(&SvgVector::x, bounds.min_x, bounds.max_x);
	widen(&SvgVector::y, bounds.min_y, bounds.max_y);
	return bounds;
}

// Neighbouring segments share a point, hence the steps of 3. Adding to the index instead of
// subtracting from the size keeps short lists from wrapping around; fewer than 4 points leave the
// bounds empty.
SvgBounds svg_path_bounds(const std::vector<SvgVector> &p_points) {
	SvgBounds bounds;
	for (size_t i = 0; i + 3 < p_points.size(); i += 3) {
		bounds.merge(curve_bounds(&p_points[i]));
	}
	return bounds;
}

void SvgParser::move_to(SvgVector p_point) {
	// The new point replaces the last one, so the count stays one more than a multiple of 3, as
	// `svg_path_bounds` needs it.
	if (!points.empty()) {
		points.pop_back();
	}
	points.push_back(p_point);
}

void SvgParser::line_to(SvgVector p_point) {
	// Without a start there is nothing to draw from, as after an `M` that lacks its numbers.
	// Controls at the thirds make the pace even: from 0 to 9 they are 3 and 6.
	if (!points.empty()) {
		const SvgVector third = (p_point - points.back()) * (1 / 3.0f);
		cubic_to(points.back() + third, p_point - third, p_point);
	}
}

void SvgParser::cubic_to(SvgVector p_control_1, SvgVector p_control_2, SvgVector p_point) {
	if (!points.empty()) {
		// The points come by value because this may move the memory they were taken from, such as
		// `points[0]` in `add_path`.
		points.insert(points.end(), { p_control_1, p_control_2, p_point });
	}
}

void SvgParser::quadratic_to(SvgVector p_from, SvgVector p_control, SvgVector p_point) {
	static constexpr float TWO_THIRDS = 2 / 3.0f;
	// The same curve, one degree higher: from 0 towards 6 and back to 0, both controls become 4,
	// and the middle stays at 3.
	cubic_to(p_from + (p_control - p_from) * TWO_THIRDS, p_point + (p_control - p_point) * TWO_THIRDS, p_point);
}

// The arguments are those of the path command. The arc becomes segments of a quarter of the ellipse at most.
void SvgParser::arc_to(SvgVector p_from, const float *p_arguments, SvgVector p_point) {
	static constexpr double EPSILON = 1e-6;
	double rx = std::abs(p_arguments[0]), ry = std::abs(p_arguments[1]);
	const float rotation = p_arguments[2] / 180 * PI;
	const double cosine = std::cos(rotation), sine = std::sin(rotation);
	const bool is_large = std::abs(p_arguments[3]) > EPSILON, is_sweep = std::abs(p_arguments[4]) > EPSILON;
	const double dx = double(p_from.x) - p_point.x, dy = double(p_from.y) - p_point.y;
	// A radius of 0 would be divided by below, and ends that coincide don't determine an ellipse.
	// Both cases become a straight line.
	if (std::hypot(dx, dy) < EPSILON || rx < EPSILON || ry < EPSILON) {
		line_to(p_point);
		return;
	}

	// The way from the middle of the chord to its start, along the axes of the ellipse.
	const double x = (cosine * dx + sine * dy) / 2, y = (-sine * dx + cosine * dy) / 2;
	// Above 1 if the ellipse is too small to reach both ends; the radii then grow until it just
	// does. A chord of 10 with radii of 4 gives 25 / 16, so they become 4 * 1.25 = 5.
	const double excess = x * x / (rx * rx) + y * y / (ry * ry);
	if (excess > 1) {
		rx *= std::sqrt(excess);
		ry *= std::sqrt(excess);
	}
	const double along = rx * rx * y * y + ry * ry * x * x;
	// Two ellipses of this size pass through both ends, and the flags pick one by the sign. When
	// the radii had to grow, the difference is 0 but for rounding, which must not bring a negative
	// number under the root.
	const double distance = (is_large == is_sweep ? -1 : 1) * (along > 0 ? std::sqrt(std::max(rx * rx * ry * ry - along, 0.0) / along) : 0);
	const double center_x = distance * rx * y / ry, center_y = -distance * ry * x / rx;
	const double middle_x = (double(p_from.x) + p_point.x) / 2, middle_y = (double(p_from.y) + p_point.y) / 2;

	const double start_x = (x - center_x) / rx, start_y = (y - center_y) / ry;
	const double end_x = (-x - center_x) / rx, end_y = (-y - center_y) / ry;
	const double start = std::atan2(start_y, start_x);
	// The signed angle between the directions to both ends, by their cross and dot products, is
	// half a turn at most. The sweep flag then decides the way round: without it, 90 degrees
	// become -270.
	double sweep = std::atan2(start_x * end_y - start_y * end_x, start_x * end_x + start_y * end_y);
	if (!is_sweep && sweep > 0) {
		sweep -= 2 * PI;
	} else if (is_sweep && sweep < 0) {
		sweep += 2 * PI;
	}
	// Numbers that overflowed or were never finite end here, since turning them into an integer
	// count would be undefined.
	if (!std::isfinite(start + sweep)) {
		line_to(p_point);
		return;
	}

	// At least 1. A sweep of 200 degrees gives int(2.22 + 1) = 3.
	const int count = int(std::abs(sweep) / (PI / 2) + 1);
	const double half_step = sweep / count / 2;
	// The distance of the controls from the ends, relative to the radius: about 0.5523 for a
	// quarter, just as `KAPPA`. A negative sweep makes it negative, which keeps the tangents
	// pointing in the direction of travel.
	const double reach = half_step == 0 ? 0 : 4 / 3.0 * (1 - std::cos(half_step)) / std::sin(half_step);
	const auto rotate = [&](double p_x, double p_y) {
		return SvgVector{ float(cosine * p_x - sine * p_y), float(sine * p_x + cosine * p_y) };
	};
	const SvgVector center = rotate(center_x, center_y) + SvgVector{ float(middle_x), float(middle_y) };
	SvgVector previous, previous_tangent;
	// The first round only finds the start; each later one adds a segment.
	for (int i = 0; i <= count; ++i) {
		const double angle = start + sweep * i / count;
		const SvgVector position = center + rotate(std::cos(angle) * rx, std::sin(angle) * ry);
		const SvgVector tangent = rotate(-std::sin(angle) * rx * reach, std::cos(angle) * ry * reach);
		if (i > 0) {
			cubic_to(previous + previous_tangent, position - tangent, position);
		}
		previous = position;
		previous_tangent = tangent;
	}
}

// Stores a transformed copy of the chain, unless it is too short to hold a segment. `points`
// itself keeps its untransformed coordinates and isn't emptied: `build_path_data` resets it
// between chains.
void SvgParser::add_path(bool p_is_closed) {
	if (points.size() < 4) {
		return;
	}
	if (p_is_closed) {
		// Added even if the chain already ends at its start; the segment has no length then.
		line_to(points[0]);
	}
	SvgPath path;
	path.points.reserve(points.size());
	for (const SvgVector &point : points) {
		path.points.push_back(current().transform.apply(point));
	}
	path.is_closed = p_is_closed;
	path.bounds = svg_path_bounds(path.points);
	paths.push_back(std::move(path));
}

// Path data.

static int get_argument_count(char p_command) {
	// This bit turns a capital letter into a small one, so both kinds share a case.
	switch (p_command | 0x20) {
		case 'h':
		case 'v': return 1;
		case 'm':
		case 'l':
		case 't': return 2;
		case 's':
		case 'q': return 4;
		case 'c': return 6;
		case 'a': return 7;
	}
	// For `z` and unknown letters; numbers after them are skipped.
	return 0;
}

static bool is_separator(char p_char) { return svg_is_space(p_char) || p_char == ','; }

static void skip_separators(std::string_view &r_text) {
	while (!r_text.empty() && is_separator(r_text[0])) {
		r_text.remove_prefix(1);
	}
}

// Tools that save space write the two flags of an arc and what follows them without gaps.
static float read_arc_flag(std::string_view &r_text) {
	std::string_view rest = r_text;
	const float value = svg_read_number(rest);
	// Of 0110,20 the first call takes 0 and the second one 1, which leaves 10 for the coordinate.
	// 1.0 is read as a whole because its value is that of a flag, but 1.5 is the flag 1 followed
	// by .5.
	const bool stands_alone = r_text.size() == 1 || !svg_starts_number(r_text[1]) || (r_text[1] == '.' && (value == 0 || value == 1));
	if (stands_alone || (r_text[0] != '0' && r_text[0] != '1')) {
		r_text = rest;
		return value;
	}
	const float flag = float(r_text[0] - '0');
	r_text.remove_prefix(1);
	return flag;
}

// A letter sets how many arguments are needed, numbers gather in `args`, and each full set runs
// the command. So further sets repeat it without a new letter. Until the first `m` has got its
// point, other commands are ignored.
void SvgParser::build_path_data(std::string_view p_data) {
	char command = 0;
	int needed = 0, count = 0;
	float args[7];
	bool has_moved = false;
	SvgVector position, control;
	points.clear();

	const auto run = [&] {
		const char kind = command | 0x20;
		// Small letters count from the current point, capital ones from (0, 0).
		const SvgVector origin = command == kind ? position : SvgVector();
		const auto point = [&](int p_first) { return origin + SvgVector{ args[p_first], args[p_first + 1] }; };
		// Has to be taken before the position changes. With the position at 10 and the control at
		// 8 it is 12. Commands without controls set the control to the position, so that the
		// reflection falls there as well.
		const SvgVector reflected = position * 2 - control;
		const SvgVector from = position;
		switch (kind) {
			case 'm':
				position = control = point(0);
				move_to(position);
				// Further pairs draw lines.
				command = command == 'm' ? 'l' : 'L';
				has_moved = true;
				break;
			case 'l':
				position = control = point(0);
				line_to(position);
				break;
			case 'h':
				// At an x of 10, `h5` goes to 15 and `H5` to 5.
				position.x = origin.x + args[0];
				control = position;
				line_to(position);
				break;
			case 'v':
				position.y = origin.y + args[0];
				control = position;
				line_to(position);
				break;
			case 'c':
				control = point(2);
				position = point(4);
				cubic_to(point(0), control, position);
				break;
			case 's':
				control = point(0);
				position = point(2);
				cubic_to(reflected, control, position);
				break;
			case 'q':
				control = point(0);
				position = point(2);
				quadratic_to(from, control, position);
				break;
			case 't':
				// Stays as the control, so that a following `t` mirrors it in turn.
				control = reflected;
				position = point(0);
				quadratic_to(from, control, position);
				break;
			case 'a':
				// The point comes after the five numbers that describe the ellipse.
				position = control = point(5);
				arc_to(from, args, position);
				break;
		}
	};

	for (skip_separators(p_data); !p_data.empty(); skip_separators(p_data)) {
		const char first = p_data[0];
		if (svg_starts_number(first)) {
			const bool is_sign = first == '+' || first == '-';
			const bool is_number = !is_sign || (p_data.size() > 1 && svg_starts_number(p_data[1]) && p_data[1] != '+' && p_data[1] != '-');
			const bool is_flag = (command | 0x20) == 'a' && (count == 3 || count == 4);
			const float value = is_flag ? read_arc_flag(p_data) : svg_read_number(p_data);
			if (!is_number) {
				// A stray sign ends the command: its further numbers are ignored up to the next
				// letter.
				needed = 0;
			}
			if (needed > 0) {
				// `count` is below `needed`, which is 7 at most, so this stays inside of `args`.
				args[count++] = value;
				if (count == needed) {
					run();
					count = 0;
				}
			}
			continue;
		}

		p_data.remove_prefix(1);
		command = first;
		// Drops the arguments of an unfinished set.
		count = 0;
		needed = 0;
		if (command == 'M' || command == 'm') {
			// A new start ends the chain before it and leaves that one open.
			add_path(false);
			points.clear();
		} else if (!has_moved) {
			continue;
		} else if ((command == 'Z' || command == 'z') && !points.empty()) {
			position = control = points[0];
			add_path(true);
			// Only the start remains, so that commands after `z` can go on from there without an
			// `m`. If none follow, it is too short to become a path.
			points.assign(1, position);
		}
		needed = get_argument_count(command);
	}
	add_path(false);
}

// Elements.

void SvgParser::read_path(const Attributes &p_attributes) {
	std::string_view data;
	for (const Attribute &attribute : p_attributes) {
		if (attribute.name == "d") {
			data = attribute.value;
		} else {
			apply_attribute(attribute);
		}
	}
	// Waits for the end of the attributes, as `add_path` applies the current transform and a later
	// attribute may still change it.
	build_path_data(data);
}

void SvgParser::read_rect(const Attributes &p_attributes) {
	float x = 0, y = 0, width = 0, height = 0;
	float rx = -1, ry = -1; // Unset.
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute)) {
			continue;
		}
		const std::string_view name = attribute.name, value = attribute.value;
		if (name == "x") {
			x = horizontal(value);
		} else if (name == "y") {
			y = vertical(value);
		} else if (name == "width") {
			width = horizontal_size(value);
		} else if (name == "height") {
			height = vertical_size(value);
		} else if (name == "rx") {
			rx = std::abs(horizontal_size(value));
		} else if (name == "ry") {
			ry = std::abs(vertical_size(value));
		}
	}
	if (width == 0 || height == 0) {
		return;
	}
	// A radius given alone serves for both axes. An explicit 0 isn't replaced, and makes the
	// corners square.
	if (rx < 0 && ry > 0) {
		rx = ry;
	} else if (ry < 0 && rx > 0) {
		ry = rx;
	}
	// Unset radii become 0. Beyond half a side the corners would overlap, so 8 in a width of 10
	// becomes 5.
	rx = std::min(std::max(rx, 0.0f), width / 2);
	ry = std::min(std::max(ry, 0.0f), height / 2);

	const float right = x + width, bottom = y + height;
	if (rx < 0.00001f || ry < 0.0001f) {
		move_to({ x, y });
		line_to({ right, y });
		line_to({ right, bottom });
		line_to({ x, bottom });
	} else {
		// From the corner of the box to the controls: about 4.48 for a radius of 10.
		const float kx = rx * (1 - KAPPA), ky = ry * (1 - KAPPA);
		move_to({ x + rx, y });
		line_to({ right - rx, y });
		cubic_to({ right - kx, y }, { right, y + ky }, { right, y + ry });
		line_to({ right, bottom - ry });
		cubic_to({ right, bottom - ky }, { right - kx, bottom }, { right - rx, bottom });
		line_to({ x + rx, bottom });
		cubic_to({ x + kx, bottom }, { x, bottom - ky }, { x, bottom - ry });
		line_to({ x, y + ry });
		// Ends exactly at the start, so the line that `add_path` closes with has no length.
		cubic_to({ x, y + ky }, { x + kx, y }, { x + rx, y });
	}
	add_path(true);
}

void SvgParser::build_ellipse(SvgVector p_center, float p_rx, float p_ry) {
	// Put this way round, the test also turns down radii that are NaN.
	if (!(p_rx > 0 && p_ry > 0)) {
		return;
	}
	// Takes places on the unit circle to the ellipse. The four quarters below start at its right
	// end, and each begins where the one before stopped.
	const auto at = [&](float p_x, float p_y) { return p_center + SvgVector{ p_x * p_rx, p_y * p_ry }; };
	move_to(at(1, 0));
	cubic_to(at(1, KAPPA), at(KAPPA, 1), at(0, 1));
	cubic_to(at(-KAPPA, 1), at(-1, KAPPA), at(-1, 0));
	cubic_to(at(-1, -KAPPA), at(-KAPPA, -1), at(0, -1));
	cubic_to(at(KAPPA, -1), at(1, -KAPPA), at(1, 0));
	add_path(true);
}

void SvgParser::read_circle(const Attributes &p_attributes) {
	SvgVector center;
	float radius = 0;
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute)) {
			continue;
		}
		if (attribute.name == "cx") {
			center.x = horizontal(attribute.value);
		} else if (attribute.name == "cy") {
			center.y = vertical(attribute.value);
		} else if (attribute.name == "r") {
			radius = std::abs(diagonal_size(attribute.value));
		}
	}
	build_ellipse(center, radius, radius);
}

void SvgParser::read_ellipse(const Attributes &p_attributes) {
	SvgVector center;
	float rx = 0, ry = 0;
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute)) {
			continue;
		}
		if (attribute.name == "cx") {
			center.x = horizontal(attribute.value);
		} else if (attribute.name == "cy") {
			center.y = vertical(attribute.value);
		} else if (attribute.name == "rx") {
			rx = std::abs(horizontal_size(attribute.value));
		} else if (attribute.name == "ry") {
			ry = std::abs(vertical_size(attribute.value));
		}
	}
	build_ellipse(center, rx, ry);
}

void SvgParser::read_line(const Attributes &p_attributes) {
	SvgVector start, end;
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute)) {
			continue;
		}
		if (attribute.name == "x1") {
			start.x = horizontal(attribute.value);
		} else if (attribute.name == "y1") {
			start.y = vertical(attribute.value);
		} else if (attribute.name == "x2") {
			end.x = horizontal(attribute.value);
		} else if (attribute.name == "y2") {
			end.y = vertical(attribute.value);
		}
	}
	move_to(start);
	line_to(end);
	// Even with equal ends this is a whole segment, so it is kept.
	add_path(false);
}

void SvgParser::read_points(const Attributes &p_attributes, bool p_is_closed) {
	for (const Attribute &attribute : p_attributes) {
		if (apply_attribute(attribute) || attribute.name != "points") {
			continue;
		}
		std::string_view list = attribute.value;
		// Anything but a number counts as 0, and so do separators at the end.
		const auto read_value = [&list] {
			skip_separators(list);
			if (list.empty() || svg_starts_number(list[0])) {
				return svg_read_number(list);
			}
			// Drops a character at a time, so that the loop comes to an end on any text.
			list.remove_prefix(1);
			return 0.0f;
		};
		while (!list.empty()) {
			const float x = read_value();
			// A last x without its y is dropped: 1,2 3 gives a single point.
			if (list.empty()) {
				break;
			}
			const SvgVector point = { x, read_value() };
			// Counts on `points` being empty at first; otherwise the first pair would draw a line
			// from what is there.
			points.empty() ? move_to(point) : line_to(point);
		}
	}
	add_path(p_is_closed);
}
