/*
 * Draws a box of plain colours, with optional border, rounded corners, shadow and soft edges, as
 * one array of coloured triangles. The setters here store a value and emit the change; nothing is
 * computed until draw. That grows the rectangle by the expand margins, lets _fit shrink borders
 * and radii to what the box can hold, and has BoxMesh append one ring after another. Rings added
 * later lie over earlier ones, so the order of the calls in draw is the order of the layers. The
 * stored widths and radii are never changed by fitting.
 */
#include "scene/gui/styles/style_box_flat.h"

#include "core/object/class_db.h"
#include "servers/visual/visual_server.h"

void StyleBoxFlat::set_bg_color(const Color &p_color) {
	bg_color = p_color;
	emit_changed();
}

void StyleBoxFlat::set_border_color(const Color &p_color) {
	border_color = p_color;
	emit_changed();
}

void StyleBoxFlat::set_border_width_all(int p_width) {
	std::fill_n(border_width, 4, p_width);
	emit_changed();
}

// The thinnest of the four sides, which is 0 as soon as one side has no border and the others are
// not negative.
int StyleBoxFlat::get_border_width_min() const { return *std::min_element(border_width, border_width + 4); }

void StyleBoxFlat::set_border_width(Margin p_margin, int p_width) {
	FAIL_INDEX((int)p_margin, 4);
	border_width[p_margin] = p_width;
	emit_changed();
}

int StyleBoxFlat::get_border_width(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return border_width[p_margin];
}

void StyleBoxFlat::set_border_blend(bool p_blend) {
	border_blend = p_blend;
	emit_changed();
}

void StyleBoxFlat::set_corner_radius_individual(int p_top_left, int p_top_right, int p_bottom_right, int p_bottom_left) {
	// The parameters run clockwise from the top left, but each is stored under its own enum value.
	corner_radius[CORNER_TOP_LEFT] = p_top_left;
	corner_radius[CORNER_TOP_RIGHT] = p_top_right;
	corner_radius[CORNER_BOTTOM_RIGHT] = p_bottom_right;
	corner_radius[CORNER_BOTTOM_LEFT] = p_bottom_left;
	emit_changed();
}

void StyleBoxFlat::set_corner_radius(Corner p_corner, int p_radius) {
	FAIL_INDEX((int)p_corner, 4);
	corner_radius[p_corner] = p_radius;
	emit_changed();
}

int StyleBoxFlat::get_corner_radius(Corner p_corner) const {
	FAIL_INDEX_V((int)p_corner, 4, 0);
	return corner_radius[p_corner];
}

// Cuts the fraction off. What no integer can hold becomes the nearest one, what is no number 0.
static int to_pixels(float p_length) {
	// Converting a float that an int cannot hold is undefined, so both limits are tested before
	// the cast. NaN fails both comparisons and is caught by the third test. Since the fraction is
	// cut towards zero, -2.7 becomes -2.
	return p_length >= 1 << 30 ? 1 << 30 : p_length <= -(1 << 30) ? -(1 << 30) : std::isnan(p_length) ? 0 : int(p_length);
}

void StyleBoxFlat::set_expand_margin_size(Margin p_expand_margin, float p_size) {
	FAIL_INDEX((int)p_expand_margin, 4);
	// Margins are kept in whole pixels although the interface uses floats: 2.9 is read back as 2.
	expand_margin[p_expand_margin] = to_pixels(p_size);
	emit_changed();
}

float StyleBoxFlat::get_expand_margin_size(Margin p_expand_margin) const {
	FAIL_INDEX_V((int)p_expand_margin, 4, 0.0);
	return expand_margin[p_expand_margin];
}

void StyleBoxFlat::set_expand_margin_individual(float p_left, float p_top, float p_right, float p_bottom) {
	expand_margin[MARGIN_LEFT] = to_pixels(p_left);
	expand_margin[MARGIN_TOP] = to_pixels(p_top);
	expand_margin[MARGIN_RIGHT] = to_pixels(p_right);
	expand_margin[MARGIN_BOTTOM] = to_pixels(p_bottom);
	emit_changed();
}

void StyleBoxFlat::set_draw_center(bool p_enable) {
	draw_center = p_enable;
	emit_changed();
}

void StyleBoxFlat::set_shadow_color(const Color &p_color) {
	shadow_color = p_color;
	emit_changed();
}

void StyleBoxFlat::set_shadow_size(int p_size) {
	shadow_size = p_size;
	emit_changed();
}

void StyleBoxFlat::set_shadow_offset(const Vector2 &p_offset) {
	shadow_offset = p_offset;
	emit_changed();
}

void StyleBoxFlat::set_anti_aliased(bool p_enable) {
	anti_aliased = p_enable;
	emit_changed();
}

void StyleBoxFlat::set_aa_size(int p_size) {
	// Bounds the width of the fade: draw derives (aa_size + 1) / 2 from it, so from 1 to 3 pixels.
	aa_size = CLAMP(p_size, 1, 5);
	emit_changed();
}

void StyleBoxFlat::set_corner_detail(int p_detail) {
	// Both limits matter to BoxMesh. Its table of directions has 21 entries for each corner, which
	// is a detail of 20 plus one, and the detail is a divisor, so it must not be 0. Raise the
	// upper limit only together with the table.
	corner_detail = CLAMP(p_detail, 1, 20);
	emit_changed();
}

float StyleBoxFlat::get_style_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0.0);
	// By default the content thus begins where the border ends. The stored width counts here, not
	// the one fitted to a small box.
	return border_width[p_margin];
}

bool StyleBoxFlat::_has_border() const {
	return std::any_of(border_width, border_width + 4, [](int p_width) { return p_width > 0; });
}

static Rect2 grow_by_side(const Rect2 &p_rect, const int p_by[4], float p_factor = 1) {
	// A factor of -1 shrinks the rectangle by the same amounts; draw uses that to get from the box
	// to the area inside its border.
	return p_rect.grow_individual(
			p_by[MARGIN_LEFT] * p_factor, p_by[MARGIN_TOP] * p_factor, p_by[MARGIN_RIGHT] * p_factor, p_by[MARGIN_BOTTOM] * p_factor);
}

Rect2 StyleBoxFlat::get_draw_area(const Rect2 &p_rect) const {
	const Rect2 area = grow_by_side(p_rect, expand_margin);
	// The shadow is the expanded box, moved and then grown on all sides. For a box from (0, 0) to
	// (100, 50), an offset of (2, 3) and a size of 4 it reaches from (-2, -1) to (106, 57), and
	// the union with the box is the same.
	return shadow_size > 0 ? area.merge(Rect2(area.position + shadow_offset, area.size).grow(shadow_size)) : area;
}

// Two borders or corners that share a length are shrunk in proportion when it is too short for both.
static void fit_pair(const int p_wanted[4], int r_fitted[4], int p_a, int p_b, int p_length, int p_max_a, int p_max_b) {
	// Added in 64 bits, as two large widths could overflow an int.
	const int64_t sum = int64_t(p_wanted[p_a]) + p_wanted[p_b];
	const auto fit = [&](int p_which, int p_max) {
		const int wanted = p_wanted[p_which];
		// Widths of 30 and 10 on a length of 20 are halved to 15 and 5. The division cannot be by
		// zero: the sum is greater than a length that _fit never lets fall below 0.
		const int fitted = sum > p_length ? to_pixels(wanted * (float(p_length) / float(sum))) : wanted;
		// Takes the minimum with what is already there, so a second call for the same corner can
		// only tighten the first.
		r_fitted[p_which] = MIN(MIN(r_fitted[p_which], fitted), p_max);
	};
	fit(p_a, p_max_a);
	fit(p_b, p_max_b);
}

// Makes widths and radii small enough for a box of this size.
void StyleBoxFlat::_fit(const Size2 &p_size, int r_border_width[4], int r_corner_radius[4]) const {
	const int width = to_pixels(MAX(p_size.x, 0.0f)), height = to_pixels(MAX(p_size.y, 0.0f));
	// The starting value has to be larger than any result, because fit_pair only ever lowers it.
	std::fill_n(r_border_width, 4, INT32_MAX);
	std::fill_n(r_corner_radius, 4, INT32_MAX);
	fit_pair(border_width, r_border_width, MARGIN_TOP, MARGIN_BOTTOM, height, height, height);
	fit_pair(border_width, r_border_width, MARGIN_LEFT, MARGIN_RIGHT, width, width, width);
	// The length left beside one border, which limits the radii at the opposite side. A negative
	// border width makes it larger than the length, hence 64 bits and the cap.
	const auto get_rest = [r_border_width](int p_length, Margin p_margin) {
		return int(MIN<int64_t>(int64_t(p_length) - r_border_width[p_margin], INT32_MAX));
	};
	// Uses the fitted borders, so these must be done before the corners. In a height of 40 with a
	// bottom border of 10, the top corners get a radius of at most 30.
	const int above_bottom = get_rest(height, MARGIN_BOTTOM), below_top = get_rest(height, MARGIN_TOP);
	const int before_right = get_rest(width, MARGIN_RIGHT), after_left = get_rest(width, MARGIN_LEFT);
	// Every corner lies on two sides and is fitted twice, here along the height and below along
	// the width; the smaller result stays.
	fit_pair(corner_radius, r_corner_radius, CORNER_TOP_RIGHT, CORNER_BOTTOM_RIGHT, height, above_bottom, below_top);
	fit_pair(corner_radius, r_corner_radius, CORNER_TOP_LEFT, CORNER_BOTTOM_LEFT, height, above_bottom, below_top);
	fit_pair(corner_radius, r_corner_radius, CORNER_TOP_LEFT, CORNER_TOP_RIGHT, width, before_right, after_left);
	fit_pair(corner_radius, r_corner_radius, CORNER_BOTTOM_LEFT, CORNER_BOTTOM_RIGHT, width, before_right, after_left);
}

// The triangles of a box: bands between two rounded rectangles, each with a colour at either edge.
class BoxMesh {
	// Borrowed, not copied: the four radii must outlive the mesh. In draw they are a local array
	// declared before it.
	const int *corner_radius;
	int detail;
	// Of the points of all corners, clockwise from the left end of the first.
	Vector2 directions[4 * 21];

	// One rounded rectangle as four arcs. With a radius of 0 the centre is the corner itself, and
	// all points of that arc coincide.
	struct Outline {
		Point2 centers[4];
		float radii[4];
	};

	// The further the rectangle lies inside the box, the smaller its corners: the lines stay parallel.
	Outline _get_outline(const Rect2 &p_box, const Rect2 &p_rect) const {
		// How far each side of the rectangle lies inside the box. The values are negative where it
		// reaches beyond, as the outer edge of a shadow does.
		const int left = to_pixels(p_rect.position.x - p_box.position.x), top = to_pixels(p_rect.position.y - p_box.position.y);
		const int right = to_pixels(p_box.size.x - p_rect.size.x - left), bottom = to_pixels(p_box.size.y - p_rect.size.y - top);
		Outline outline;
		const auto get_radius = [this](int p_corner, int p_a, int p_b) {
			// The smaller of the two distances counts. A radius of 10 with distances of 4 and 6
			// becomes 6; a shadow that reaches out by 8 gets 18. It ends at 0, where the corner is
			// square.
			return float(MAX<int64_t>(int64_t(corner_radius[p_corner]) - MIN(p_a, p_b), 0));
		};
		float *radii = outline.radii;
		radii[CORNER_TOP_LEFT] = get_radius(CORNER_TOP_LEFT, top, left);
		radii[CORNER_TOP_RIGHT] = get_radius(CORNER_TOP_RIGHT, top, right);
		radii[CORNER_BOTTOM_RIGHT] = get_radius(CORNER_BOTTOM_RIGHT, bottom, right);
		radii[CORNER_BOTTOM_LEFT] = get_radius(CORNER_BOTTOM_LEFT, bottom, left);
		const Point2 begin = p_rect.position, end = p_rect.position + p_rect.size;
		outline.centers[CORNER_TOP_LEFT] = begin + Vector2(radii[CORNER_TOP_LEFT], radii[CORNER_TOP_LEFT]);
		outline.centers[CORNER_TOP_RIGHT] = Point2(end.x - radii[CORNER_TOP_RIGHT], begin.y + radii[CORNER_TOP_RIGHT]);
		outline.centers[CORNER_BOTTOM_RIGHT] = end - Vector2(radii[CORNER_BOTTOM_RIGHT], radii[CORNER_BOTTOM_RIGHT]);
		outline.centers[CORNER_BOTTOM_LEFT] = Point2(begin.x + radii[CORNER_BOTTOM_LEFT], end.y - radii[CORNER_BOTTOM_LEFT]);
		return outline;
	}

public:
	Vector<Vector2> vertices;
	Vector<Color> colors;
	Vector<int> indices;

	BoxMesh(const int p_corner_radius[4], int p_detail) : corner_radius(p_corner_radius) {
		const bool is_rounded = std::any_of(p_corner_radius, p_corner_radius + 4, [](int p_radius) { return p_radius != 0; });
		// Square corners need no arc, but keep two points each. A ring that reaches beyond such a
		// box still gets a radius there, and its corner is then a single slanted line.
		detail = is_rounded ? p_detail : 1;
		for (int i = 0; i < 4 * (detail + 1); ++i) {
			// The angle in quarter turns: the step within the corner, plus the corner, plus 2 to
			// begin at the left. With a detail of 2 the first corner has 180, 225 and 270 degrees,
			// and the second begins at 270 again. This repeated direction, taken from another
			// centre, yields the straight edge between two corners.
			const double angle = (double(i % (detail + 1)) / detail + i / (detail + 1) + 2) * (Math_PI / 2);
			directions[i] = Vector2(float(std::cos(angle)), float(std::sin(angle)));
		}
	}

	// Corners are those of a box at `p_box`. With `p_fill` what the inner rectangle surrounds is filled, too.
	void build_ring(const Rect2 &p_box, const Rect2 &p_outer, const Rect2 &p_inner, const Color &p_inner_color, const Color &p_outer_color,
			bool p_fill = false) {
		// Both outlines have the same number of points in the same order, so point i of one always
		// faces point i of the other.
		const Outline outer = _get_outline(p_box, p_outer), inner = _get_outline(p_box, p_inner);
		// Rings share the arrays, so the indices of this one have to be shifted by the vertices
		// already present.
		const int first = vertices.size();
		const int points = 4 * (detail + 1), count = 2 * points;
		vertices.resize(first + count);
		colors.resize(first + count);
		Vector2 *vertex = vertices.ptrw() + first;
		Color *color = colors.ptrw() + first;
		// Inner and outer points alternate: even offsets are inner, odd ones outer. The index
		// arithmetic below depends on it.
		for (int i = 0; i < points; ++i) {
			const int corner = i / (detail + 1);
			*vertex++ = inner.centers[corner] + directions[i] * inner.radii[corner];
			*vertex++ = outer.centers[corner] + directions[i] * outer.radii[corner];
			*color++ = p_inner_color;
			*color++ = p_outer_color;
		}

		const int first_index = indices.size();
		// One triangle for each vertex of the band, and for the filling two for every second
		// offset below points. This must equal what the two loops write, as they write through a
		// raw pointer.
		indices.resize(first_index + count * 3 + (p_fill ? (points + 1) / 2 * 6 : 0));
		int *index = indices.ptrw() + first_index;
		const auto add_triangle = [&index, first](int p_a, int p_b, int p_c) {
			*index++ = first + p_a;
			*index++ = first + p_b;
			*index++ = first + p_c;
		};
		// Zigzags between the two outlines. The modulo closes the ring: with 16 vertices, the last
		// triangle joins 15, 1 and 0.
		for (int i = 0; i < count; ++i) {
			add_triangle(i, (i + 2) % count, (i + 1) % count);
		}
		// Fills the inner outline with strips from left to right, each between two neighbouring
		// points at the top and their mirror images at the bottom. Steps of 2 visit inner points
		// only. With 16 vertices the strips are 0, 2, 12, 14, then 2, 4, 10, 12, then 4, 6, 8, 10;
		// the last round collapses to a line and covers nothing.
		for (int i = 0; p_fill && i < points; i += 2) {
			add_triangle(i, count - 4 - i, i + 2);
			add_triangle(i, count - 2 - i, count - 4 - i);
		}
	}
};

// Keeps red, green and blue, so that a fade changes only the opacity and does not drift towards
// black.
static Color make_transparent(const Color &p_color) { return Color(p_color.r, p_color.g, p_color.b, 0); }

void StyleBoxFlat::draw(const RID &p_canvas_item, const Rect2 &p_rect) const {
	const bool has_border = _has_border();
	if (!has_border && !draw_center && shadow_size <= 0) {
		return;
	}
	const Rect2 box = grow_by_side(p_rect, expand_margin);
	// A box without area shows nothing, and its size is a divisor for the texture coordinates at
	// the end.
	if (std::abs(box.size.x) < 1e-10 || std::abs(box.size.y) < 1e-10) {
		return;
	}

	// A box with square corners keeps hard edges even when anti_aliased is set.
	const bool is_smooth = anti_aliased && std::any_of(corner_radius, corner_radius + 4, [](int p_radius) { return p_radius > 0; });
	const float fade = (aa_size + 1) * 0.5f;
	const bool blend = border_blend && has_border;
	const Color border_end = make_transparent(border_color);
	// What a blended border turns into at its inner edge: the background, or nothing when the
	// centre is left open.
	const Color border_blended = draw_center ? bg_color : border_end;

	int fitted_border[4], fitted_corner[4];
	_fit(box.size, fitted_border, fitted_corner);
	const Rect2 infill = grow_by_side(box, fitted_border, -1);
	// Room for the fade at the outside, and for the one towards the centre.
	Rect2 border = box, infill_inner = infill, infill_faded = infill;
	// A side with a border gives room for two fades: the border's outer edge moves in by the fade,
	// and the filling ends a little further inside. A side without one can only soften the
	// filling, which grows outwards. An aa_size of 2 gives a fade of 1.5, so the border moves by
	// 1.5 and the filling by 1.
	for (int side = 0; is_smooth && side < 4; ++side) {
		if (border_width[side] > 0) {
			border = border.grow_margin(side, -fade);
			infill_inner = infill_inner.grow_margin(side, -std::trunc(fade));
		} else {
			infill_faded = infill_faded.grow_margin(side, std::trunc(fade));
		}
	}

	BoxMesh mesh(fitted_corner, corner_detail);
	if (shadow_size > 0) {
		const Rect2 shadow(box.position + shadow_offset, box.size);
		mesh.build_ring(shadow, shadow.grow(shadow_size), shadow, shadow_color, make_transparent(shadow_color));
		// With an open centre the shadow would be seen through the box, so its middle is filled
		// only under a drawn centre.
		if (draw_center) {
			mesh.build_ring(shadow, shadow, shadow, shadow_color, shadow_color, true);
		}
	}
	if (has_border) {
		// The inner colour is passed before the outer one. Without blending both are the same and
		// the band is plain.
		mesh.build_ring(border, border, infill, blend ? border_blended : border_color, border_color);
	}
	// Here the filling reaches right up to the border. The remaining case, a smooth box with an
	// unblended border, is filled below, where the fade needs room.
	if (draw_center && (!is_smooth || blend || !has_border)) {
		mesh.build_ring(border, infill, infill, bg_color, bg_color, true);
	}
	if (is_smooth) {
		if (draw_center && !blend) {
			if (has_border) {
				mesh.build_ring(border, infill_inner, infill_inner, bg_color, bg_color, true);
			}
			// Softens the sides without a border. Where there is one, both rectangles have the
			// same edge and the band has no width.
			mesh.build_ring(box, infill_faded, infill, bg_color, make_transparent(bg_color));
		}
		if (has_border) {
			if (!blend) {
				// Leads from the border colour into the centre, over the strip left free between
				// infill and infill_inner.
				mesh.build_ring(border, infill, infill_inner, border_blended, border_color);
			}
			// Lets the border run out towards the edge of the box, within the room taken from its
			// sides above.
			mesh.build_ring(border, box, border, border_color, border_end);
		}
	}

	// Texture coordinates run from 0 to 1 over this rectangle. It includes the fade, which can lie
	// outside the box: for a width of 100 and a fade of 1 the box's left edge is at 1/102. A
	// shadow may still go beyond the range.
	const Rect2 uv_rect = is_smooth ? box.grow(fade) : box;
	Vector<Vector2> uvs;
	uvs.resize(mesh.vertices.size());
	std::transform(mesh.vertices.begin(), mesh.vertices.end(), uvs.ptrw(),
			[&uv_rect](const Vector2 &p_vertex) { return (p_vertex - uv_rect.position) / uv_rect.size; });
	VisualServer::get_singleton()->canvas_item_add_triangle_array(p_canvas_item, mesh.indices, mesh.vertices, mesh.colors, uvs);
}

void StyleBoxFlat::_bind_methods() {
	ClassDB::bind_method({ "set_bg_color", "color" }, &StyleBoxFlat::set_bg_color);
	ClassDB::bind_method({ "get_bg_color" }, &StyleBoxFlat::get_bg_color);
	ClassDB::bind_method({ "set_border_color", "color" }, &StyleBoxFlat::set_border_color);
	ClassDB::bind_method({ "get_border_color" }, &StyleBoxFlat::get_border_color);
	ClassDB::bind_method({ "set_border_width_all", "width" }, &StyleBoxFlat::set_border_width_all);
	ClassDB::bind_method({ "get_border_width_min" }, &StyleBoxFlat::get_border_width_min);
	ClassDB::bind_method({ "set_border_width", "margin", "width" }, &StyleBoxFlat::set_border_width);
	ClassDB::bind_method({ "get_border_width", "margin" }, &StyleBoxFlat::get_border_width);
	ClassDB::bind_method({ "set_border_blend", "blend" }, &StyleBoxFlat::set_border_blend);
	ClassDB::bind_method({ "get_border_blend" }, &StyleBoxFlat::get_border_blend);
	ClassDB::bind_method(
			{ "set_corner_radius_individual", "radius_top_left", "radius_top_right", "radius_bottom_right", "radius_bottom_left" },
			&StyleBoxFlat::set_corner_radius_individual);
	ClassDB::bind_method({ "set_corner_radius_all", "radius" }, &StyleBoxFlat::set_corner_radius_all);
	ClassDB::bind_method({ "set_corner_radius", "corner", "radius" }, &StyleBoxFlat::set_corner_radius);
	ClassDB::bind_method({ "get_corner_radius", "corner" }, &StyleBoxFlat::get_corner_radius);
	// Scripts know this method without the _size at the end, and the properties below must use
	// that name.
	ClassDB::bind_method({ "set_expand_margin", "margin", "size" }, &StyleBoxFlat::set_expand_margin_size);
	ClassDB::bind_method({ "set_expand_margin_all", "size" }, &StyleBoxFlat::set_expand_margin_all);
	ClassDB::bind_method({ "set_expand_margin_individual", "size_left", "size_top", "size_right", "size_bottom" },
			&StyleBoxFlat::set_expand_margin_individual);
	ClassDB::bind_method({ "get_expand_margin", "margin" }, &StyleBoxFlat::get_expand_margin_size);
	ClassDB::bind_method({ "set_draw_center", "draw_center" }, &StyleBoxFlat::set_draw_center);
	ClassDB::bind_method({ "is_draw_center_enabled" }, &StyleBoxFlat::is_draw_center_enabled);
	ClassDB::bind_method({ "set_shadow_color", "color" }, &StyleBoxFlat::set_shadow_color);
	ClassDB::bind_method({ "get_shadow_color" }, &StyleBoxFlat::get_shadow_color);
	ClassDB::bind_method({ "set_shadow_size", "size" }, &StyleBoxFlat::set_shadow_size);
	ClassDB::bind_method({ "get_shadow_size" }, &StyleBoxFlat::get_shadow_size);
	ClassDB::bind_method({ "set_shadow_offset", "offset" }, &StyleBoxFlat::set_shadow_offset);
	ClassDB::bind_method({ "get_shadow_offset" }, &StyleBoxFlat::get_shadow_offset);
	ClassDB::bind_method({ "set_anti_aliased", "anti_aliased" }, &StyleBoxFlat::set_anti_aliased);
	ClassDB::bind_method({ "is_anti_aliased" }, &StyleBoxFlat::is_anti_aliased);
	ClassDB::bind_method({ "set_aa_size", "size" }, &StyleBoxFlat::set_aa_size);
	ClassDB::bind_method({ "get_aa_size" }, &StyleBoxFlat::get_aa_size);
	ClassDB::bind_method({ "set_corner_detail", "detail" }, &StyleBoxFlat::set_corner_detail);
	ClassDB::bind_method({ "get_corner_detail" }, &StyleBoxFlat::get_corner_detail);

	// The range is only a hint for the editor. The setters of widths and radii take other values
	// as they are, which is why _fit has to cope with them.
	const auto pixels = [](const char *p_name) { return PropertyInfo(Variant::INT, p_name, PROPERTY_HINT_RANGE, "0,1024,1"); };
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "bg_color"), "set_bg_color", "get_bg_color");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "draw_center"), "set_draw_center", "is_draw_center_enabled");
	BIND_GROUP("Border Width", "border_width_");
	// The last argument goes to the setter and getter as their index, so one pair of methods
	// serves all four sides.
	BIND_PROPERTY(pixels("border_width_left"), "set_border_width", "get_border_width", MARGIN_LEFT);
	BIND_PROPERTY(pixels("border_width_top"), "set_border_width", "get_border_width", MARGIN_TOP);
	BIND_PROPERTY(pixels("border_width_right"), "set_border_width", "get_border_width", MARGIN_RIGHT);
	BIND_PROPERTY(pixels("border_width_bottom"), "set_border_width", "get_border_width", MARGIN_BOTTOM);
	BIND_GROUP("Border", "border_");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "border_color"), "set_border_color", "get_border_color");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "border_blend"), "set_border_blend", "get_border_blend");
	BIND_GROUP("Corner Radius", "corner_radius_");
	BIND_PROPERTY(pixels("corner_radius_top_left"), "set_corner_radius", "get_corner_radius", CORNER_TOP_LEFT);
	BIND_PROPERTY(pixels("corner_radius_top_right"), "set_corner_radius", "get_corner_radius", CORNER_TOP_RIGHT);
	BIND_PROPERTY(pixels("corner_radius_bottom_right"), "set_corner_radius", "get_corner_radius", CORNER_BOTTOM_RIGHT);
	BIND_PROPERTY(pixels("corner_radius_bottom_left"), "set_corner_radius", "get_corner_radius", CORNER_BOTTOM_LEFT);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "corner_detail", PROPERTY_HINT_RANGE, "1,20,1"), "set_corner_detail", "get_corner_detail");
	BIND_GROUP("Expand Margin", "expand_margin_");
	for (const auto &[name, side] : { std::pair("expand_margin_left", MARGIN_LEFT), std::pair("expand_margin_right", MARGIN_RIGHT),
				 std::pair("expand_margin_top", MARGIN_TOP), std::pair("expand_margin_bottom", MARGIN_BOTTOM) }) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, "0,2048,1"), "set_expand_margin", "get_expand_margin", side);
	}
	BIND_GROUP("Shadow", "shadow_");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "shadow_color"), "set_shadow_color", "get_shadow_color");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "shadow_size", PROPERTY_HINT_RANGE, "0,100,1,or_greater"), "set_shadow_size", "get_shadow_size");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "shadow_offset"), "set_shadow_offset", "get_shadow_offset");
	BIND_GROUP("Anti Aliasing", "anti_aliasing_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "anti_aliasing"), "set_anti_aliased", "is_anti_aliased");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "anti_aliasing_size", PROPERTY_HINT_RANGE, "1,5,1"), "set_aa_size", "get_aa_size");
}
