/*
 * Draws up to three pictures over each other, the middle one only as far as the ratio of the
 * range. With nine-patch stretching and a mode that fills from a side, the pictures are fitted to
 * the control and their margins kept. Otherwise the progress picture is cut to a rectangle, or in
 * the radial modes to a polygon around a centre, whose outer points are found by following rays to
 * the picture's edge. Setters store their value and ask for a redraw, and also announce a new
 * minimum size where they can change it.
 */
#include "scene/gui/controls/texture_progress.h"

#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

// The turns that point into the corners. A sweep may begin before 0 and end after 1.
static constexpr float CORNERS[] = { -0.125f, -0.375f, -0.625f, -0.875f, 0.125f, 0.375f, 0.625f, 0.875f, 1.125f, 1.375f, 1.625f, 1.875f };

// The offset is added in pixels before dividing by the size: a picture of 100 by 50 with an offset
// of (25, 0) gives (75, 25) / (100, 50) = (0.75, 0.5). Clamping keeps the centre inside the
// picture, so the distances to the edges in radial_value_to_uv are never negative.
Point2 TextureProgress::get_radial_center_uv() const {
	const Size2 size = get_picture_size(progress);
	if (size.x <= 0 || size.y <= 0) {
		return Point2();
	}
	const Point2 center = (size * 0.5 + radial_center_offset) / size;
	return Point2(CLAMP(center.x, 0.0f, 1.0f), CLAMP(center.y, 0.0f, 1.0f));
}

Point2 TextureProgress::radial_value_to_uv(float p_turns) const {
	if (progress.is_null()) {
		return Point2();
	}
	// Sweeps start between 0 and 1 and are at most one turn long, so they stay between -1 and 2,
	// and one turn added or taken away is enough.
	if (p_turns < 0) {
		p_turns += 1;
	}
	if (p_turns > 1) {
		p_turns -= 1;
	}
	const Point2 center = get_radial_center_uv();
	// An angle of 0 points right, but a turn of 0 points straight up, hence the quarter turn less.
	// As y grows downwards, larger angles go clockwise.
	const float angle = p_turns * 2.0 * Math_PI - Math_PI / 2;
	Vector2 direction(std::cos(angle), std::sin(angle));
	float reach = 1;
	// Scaled as if the centre were in the middle, so that diagonals go into the corners.
	const auto meet_edge = [&](float &r_component, float p_distance, int p_sign) {
		// The ray moves away from this edge and can't meet it.
		if (r_component * p_sign < 0) {
			return;
		}
		r_component = r_component * 2.0 * p_distance;
		const float crossing = p_distance / (r_component * p_sign);
		// A component of 0 makes the division give infinity or NaN, and neither passes this test,
		// so an edge parallel to the ray is left out.
		if (crossing >= 0 && crossing < reach) {
			reach = crossing;
		}
	};
	meet_edge(direction.x, center.x, -1);
	meet_edge(direction.x, 1 - center.x, 1);
	meet_edge(direction.y, center.y, -1);
	meet_edge(direction.y, 1 - center.y, 1);
	// With the centre at (0.75, 0.5) and a turn of 0.125, the direction (0.707, -0.707) is scaled
	// to (0.354, -0.707) and the reach is 0.707. The ray ends at (1, 0), the upper right corner,
	// although the centre is not in the middle.
	return center + direction * reach;
}

void TextureProgress::_draw_radial(double p_ratio) {
	const Size2 size = nine_patch_stretch ? get_size() : progress->get_size();
	const float filled = p_ratio * radial_fill_degrees / 360;
	// A full circle would begin and end at the same point, so the whole picture is drawn as a
	// rectangle instead of a polygon.
	if (filled == 1) {
		const Rect2 whole(Point2(), size);
		draw_texture_rect_region(progress, whole, whole, tint_progress, false, Ref<Texture>(), false);
		return;
	}
	if (filled == 0) {
		return;
	}
	float start = radial_initial_angle / 360;
	if (mode == FILL_CLOCKWISE_AND_COUNTER_CLOCKWISE) {
		// Half of the filling goes to either side of the initial angle: from 0.25 with half a turn
		// filled, the sweep runs from 0 to 0.5.
		start -= filled * 0.5f;
	}
	const float end = mode == FILL_COUNTER_CLOCKWISE ? start - filled : start + filled;
	const float first = MIN(start, end);
	const float last = MAX(start, end);
	Vector<float> turns;
	turns.push_back(first);
	turns.push_back(last);
	// Corners inside the sweep become points of the polygon, or a straight line between its
	// neighbours would cut them off. A sweep from 0 to 0.5 passes the corners at 0.125 and 0.375.
	for (const float corner : CORNERS) {
		if (corner > first && corner < last) {
			turns.push_back(corner);
		}
	}
	// The ends were added before the corners; the outline would cross itself if the points didn't
	// go round in order.
	turns.sort();

	Vector<Point2> uvs;
	Vector<Point2> points;
	// Skips a point that is already in the outline. When the centre is clamped into a corner, for
	// instance, rays towards that corner end at the centre itself.
	const auto add = [&](const Point2 &p_uv) {
		for (int i = 0; i < uvs.size(); ++i) {
			if (uvs[i].x == p_uv.x && uvs[i].y == p_uv.y) {
				return;
			}
		}
		uvs.push_back(p_uv);
		points.push_back(p_uv * size);
	};
	add(get_radial_center_uv());
	for (int i = 0; i < turns.size(); ++i) {
		add(radial_value_to_uv(turns[i]));
	}
	Vector<Color> colors;
	colors.push_back(tint_progress);
	draw_polygon(points, colors, uvs, progress);
}

// Cuts the picture at its own size. At a ratio of 0.25, a picture 200 wide shows its last 50
// pixels from x = 150 when filled from the right, and 50 pixels from x = 75 when filled from the
// middle.
void TextureProgress::_draw_filled(double p_ratio) {
	const Size2 size = progress->get_size();
	const float width = p_ratio * size.x;
	const float height = p_ratio * size.y;
	Rect2 region(Point2(), size);
	switch (mode) {
		case FILL_LEFT_TO_RIGHT: region.size.x = width; break;
		case FILL_RIGHT_TO_LEFT: region = Rect2(size.x - width, 0, width, size.y); break;
		case FILL_TOP_TO_BOTTOM: region.size.y = height; break;
		case FILL_BOTTOM_TO_TOP: region = Rect2(0, size.y - height, size.x, height); break;
		case FILL_BILINEAR_LEFT_AND_RIGHT: region = Rect2((size.x - width) * 0.5, 0, width, size.y); break;
		case FILL_BILINEAR_TOP_AND_BOTTOM: region = Rect2(0, (size.y - height) * 0.5, size.x, height); break;
		case FILL_CLOCKWISE:
		case FILL_COUNTER_CLOCKWISE:
		case FILL_CLOCKWISE_AND_COUNTER_CLOCKWISE: _draw_radial(p_ratio); return;
	}
	// The same rectangle is both source and destination, so the picture is uncovered in place and
	// not squeezed.
	draw_texture_rect_region(progress, region, region, tint_progress, false, Ref<Texture>(), false);
}

void TextureProgress::draw_stretched_progress(const Ref<Texture> &p_texture, double p_ratio, const Color &p_modulate) {
	Vector2 topleft(stretch_margins[MARGIN_LEFT], stretch_margins[MARGIN_TOP]);
	Vector2 bottomright(stretch_margins[MARGIN_RIGHT], stretch_margins[MARGIN_BOTTOM]);
	Rect2 source(Point2(), p_texture->get_size());
	Rect2 rect(Point2(), get_size());
	// Below the full ratio, the part of the texture, the place and the margins are all shortened
	// along the axis. Take a control 200 wide, a texture 100 wide, margins of 20, and filling from
	// the left. At 0.5, 100 pixels are filled, with the cap of 20 and 60 * 80 / 160 = 30 texture
	// pixels of the middle. At 0.95, 190 are filled, with the whole middle and 10 pixels of the
	// last cap.
	if (p_ratio < 1) {
		const int axis = mode == FILL_TOP_TO_BOTTOM || mode == FILL_BOTTOM_TO_TOP ? 1 : 0;
		const bool is_backwards = mode == FILL_RIGHT_TO_LEFT || mode == FILL_BOTTOM_TO_TOP;
		const double total = rect.size[axis];
		double texture_length = source.size[axis];
		double first = topleft[axis];
		double last = bottomright[axis];
		const double filled = total * p_ratio;
		// The cap at the empty end goes first, then the middle, and the other cap only when there is not even room for it.
		const double middle = MAX(0.0, texture_length - first - last) * MIN(1.0, MAX(0.0, filled - first) / MAX(1.0, total - first - last));
		last = MAX(0.0, last - (total - filled));
		first = MIN(first, filled);
		texture_length = MIN(texture_length, first + middle + last);
		if (is_backwards) {
			// Filling from the right or the bottom uses the far end of both: with 50 of 100
			// texture pixels on 100 of 200 pixels, the source moves by 50 and the place by 100.
			source.position[axis] += source.size[axis] - texture_length;
			rect.position[axis] += total - filled;
			std::swap(first, last);
		}
		source.size[axis] = texture_length;
		rect.size[axis] = filled;
		topleft[axis] = first;
		bottomright[axis] = last;
	}
	// The server is called directly here, so the texture gets the chance to adjust both rectangles
	// first.
	p_texture->map_rect_region(rect, source, rect, source);
	VisualServer::get_singleton()->canvas_item_add_nine_patch(get_canvas_item(), rect, source, p_texture->get_rid(), topleft, bottomright,
			VisualServer::NINE_PATCH_STRETCH, VisualServer::NINE_PATCH_STRETCH, true, p_modulate);
}

void TextureProgress::_draw() {
	// Relies on the order of FillMode: the four modes that fill from a side come first.
	const bool is_stretched = nine_patch_stretch && mode <= FILL_BOTTOM_TO_TOP;
	const auto draw_whole = [&](const Ref<Texture> &p_texture, const Color &p_tint) {
		if (p_texture.is_valid()) {
			is_stretched ? draw_stretched_progress(p_texture, 1, p_tint) : draw_texture(p_texture, Point2(), p_tint);
		}
	};
	draw_whole(under, tint_under);
	// The drawing below uses the progress texture without checking it for null, so this check has
	// to stay in front.
	if (progress.is_valid()) {
		is_stretched ? draw_stretched_progress(progress, get_as_ratio(), tint_progress) : _draw_filled(get_as_ratio());
	}
	draw_whole(over, tint_over);
}

void TextureProgress::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		_draw();
	}
}

Size2 TextureProgress::get_minimum_size() const {
	if (nine_patch_stretch) {
		// Added in 64 bits, as two large margins could overflow an int.
		return Size2(int64_t(stretch_margins[MARGIN_LEFT]) + stretch_margins[MARGIN_RIGHT],
				int64_t(stretch_margins[MARGIN_TOP]) + stretch_margins[MARGIN_BOTTOM]);
	}
	const Ref<Texture> &texture = under.is_valid() ? under : over.is_valid() ? over : progress;
	return texture.is_valid() ? texture->get_size() : Size2(1, 1);
}

void TextureProgress::set_under_texture(const Ref<Texture> &p_texture) {
	under = p_texture;
	update();
	minimum_size_changed();
}

void TextureProgress::set_progress_texture(const Ref<Texture> &p_texture) {
	progress = p_texture;
	update();
	minimum_size_changed();
}

void TextureProgress::set_over_texture(const Ref<Texture> &p_texture) {
	over = p_texture;
	update();
	// The picture above counts for the minimum size only when there is none below.
	if (under.is_null()) {
		minimum_size_changed();
	}
}

void TextureProgress::set_fill_mode(int p_fill) {
	// The count of FillMode values; a new mode needs a higher limit.
	FAIL_INDEX(p_fill, 9);
	mode = FillMode(p_fill);
	update();
}

void TextureProgress::set_tint_under(const Color &p_tint) {
	tint_under = p_tint;
	update();
}

void TextureProgress::set_tint_progress(const Color &p_tint) {
	tint_progress = p_tint;
	update();
}

void TextureProgress::set_tint_over(const Color &p_tint) {
	tint_over = p_tint;
	update();
}

void TextureProgress::set_radial_initial_angle(float p_angle) {
	// The remainder of an infinite angle would be NaN. Finite angles end up from 0 to 360, which
	// the list of corners depends on: -90 becomes 270, 450 becomes 90, and 360 stays.
	FAIL_IF(!std::isfinite(p_angle));
	if (p_angle < 0 || p_angle > 360) {
		p_angle = std::fmod(p_angle, 360.0f);
		if (p_angle < 0) {
			p_angle += 360;
		}
	}
	radial_initial_angle = p_angle;
	update();
}

void TextureProgress::set_fill_degrees(float p_angle) {
	// CLAMP compares, and comparisons let NaN through; infinities are brought to 0 or 360.
	FAIL_IF(Math::is_nan(p_angle));
	radial_fill_degrees = CLAMP(p_angle, 0.0f, 360.0f);
	update();
}

void TextureProgress::set_radial_center_offset(const Point2 &p_offset) {
	radial_center_offset = p_offset;
	update();
}

void TextureProgress::set_nine_patch_stretch(bool p_stretch) {
	nine_patch_stretch = p_stretch;
	update();
	minimum_size_changed();
}

void TextureProgress::set_stretch_margin(Margin p_margin, int p_value) {
	FAIL_INDEX((int)p_margin, 4);
	stretch_margins[p_margin] = p_value;
	update();
	minimum_size_changed();
}

int TextureProgress::get_stretch_margin(Margin p_margin) const {
	FAIL_INDEX_V((int)p_margin, 4, 0);
	return stretch_margins[p_margin];
}

void TextureProgress::_bind_methods() {
	ClassDB::bind_method({ "set_under_texture", "tex" }, &TextureProgress::set_under_texture);
	ClassDB::bind_method({ "get_under_texture" }, &TextureProgress::get_under_texture);
	ClassDB::bind_method({ "set_progress_texture", "tex" }, &TextureProgress::set_progress_texture);
	ClassDB::bind_method({ "get_progress_texture" }, &TextureProgress::get_progress_texture);
	ClassDB::bind_method({ "set_over_texture", "tex" }, &TextureProgress::set_over_texture);
	ClassDB::bind_method({ "get_over_texture" }, &TextureProgress::get_over_texture);
	ClassDB::bind_method({ "set_fill_mode", "mode" }, &TextureProgress::set_fill_mode);
	ClassDB::bind_method({ "get_fill_mode" }, &TextureProgress::get_fill_mode);
	ClassDB::bind_method({ "set_tint_under", "tint" }, &TextureProgress::set_tint_under);
	ClassDB::bind_method({ "get_tint_under" }, &TextureProgress::get_tint_under);
	ClassDB::bind_method({ "set_tint_progress", "tint" }, &TextureProgress::set_tint_progress);
	ClassDB::bind_method({ "get_tint_progress" }, &TextureProgress::get_tint_progress);
	ClassDB::bind_method({ "set_tint_over", "tint" }, &TextureProgress::set_tint_over);
	ClassDB::bind_method({ "get_tint_over" }, &TextureProgress::get_tint_over);
	ClassDB::bind_method({ "set_radial_initial_angle", "mode" }, &TextureProgress::set_radial_initial_angle);
	ClassDB::bind_method({ "get_radial_initial_angle" }, &TextureProgress::get_radial_initial_angle);
	ClassDB::bind_method({ "set_radial_center_offset", "mode" }, &TextureProgress::set_radial_center_offset);
	ClassDB::bind_method({ "get_radial_center_offset" }, &TextureProgress::get_radial_center_offset);
	ClassDB::bind_method({ "set_fill_degrees", "mode" }, &TextureProgress::set_fill_degrees);
	ClassDB::bind_method({ "get_fill_degrees" }, &TextureProgress::get_fill_degrees);
	ClassDB::bind_method({ "set_stretch_margin", "margin", "value" }, &TextureProgress::set_stretch_margin);
	ClassDB::bind_method({ "get_stretch_margin", "margin" }, &TextureProgress::get_stretch_margin);
	ClassDB::bind_method({ "set_nine_patch_stretch", "stretch" }, &TextureProgress::set_nine_patch_stretch);
	ClassDB::bind_method({ "get_nine_patch_stretch" }, &TextureProgress::get_nine_patch_stretch);

	const auto bind_texture = [](const char *p_name, const char *p_setter, const char *p_getter) {
		BIND_PROPERTY(PropertyInfo(Variant::OBJECT, p_name, PROPERTY_HINT_RESOURCE_TYPE, "Texture"), p_setter, p_getter);
	};
	BIND_GROUP("Textures", "texture_");
	bind_texture("texture_under", "set_under_texture", "get_under_texture");
	bind_texture("texture_over", "set_over_texture", "get_over_texture");
	bind_texture("texture_progress", "set_progress_texture", "get_progress_texture");
	// The editor stores the position of a name in this list, so the names must follow the order of
	// FillMode.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "fill_mode", PROPERTY_HINT_ENUM,
						  "Left to Right,Right to Left,Top to Bottom,Bottom to Top,Clockwise,Counter Clockwise,Bilinear (Left and "
						  "Right),Bilinear (Top and Bottom), Clockwise and Counter Clockwise"),
			"set_fill_mode", "get_fill_mode");
	BIND_GROUP("Tint", "tint_");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "tint_under"), "set_tint_under", "get_tint_under");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "tint_over"), "set_tint_over", "get_tint_over");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "tint_progress"), "set_tint_progress", "get_tint_progress");
	BIND_GROUP("Radial Fill", "radial_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radial_initial_angle", PROPERTY_HINT_RANGE, "0.0,360.0,0.1,slider"),
			"set_radial_initial_angle", "get_radial_initial_angle");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radial_fill_degrees", PROPERTY_HINT_RANGE, "0.0,360.0,0.1,slider"), "set_fill_degrees",
			"get_fill_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "radial_center_offset"), "set_radial_center_offset", "get_radial_center_offset");
	BIND_GROUP("Stretch", "stretch_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "nine_patch_stretch"), "set_nine_patch_stretch", "get_nine_patch_stretch");
	// In the order of Margin, since the index is handed to the setter and the getter as their
	// margin.
	static constexpr const char *margins[] = { "stretch_margin_left", "stretch_margin_top", "stretch_margin_right",
		"stretch_margin_bottom" };
	for (int i = 0; i < 4; ++i) {
		BIND_PROPERTY(
				PropertyInfo(Variant::INT, margins[i], PROPERTY_HINT_RANGE, "0,16384,1"), "set_stretch_margin", "get_stretch_margin", i);
	}

	BIND_ENUM_CONSTANT(FILL_LEFT_TO_RIGHT);
	BIND_ENUM_CONSTANT(FILL_RIGHT_TO_LEFT);
	BIND_ENUM_CONSTANT(FILL_TOP_TO_BOTTOM);
	BIND_ENUM_CONSTANT(FILL_BOTTOM_TO_TOP);
	BIND_ENUM_CONSTANT(FILL_CLOCKWISE);
	BIND_ENUM_CONSTANT(FILL_COUNTER_CLOCKWISE);
	BIND_ENUM_CONSTANT(FILL_BILINEAR_LEFT_AND_RIGHT);
	BIND_ENUM_CONSTANT(FILL_BILINEAR_TOP_AND_BOTTOM);
	BIND_ENUM_CONSTANT(FILL_CLOCKWISE_AND_COUNTER_CLOCKWISE);
}
