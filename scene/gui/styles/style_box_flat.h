// A box of plain colours: a centre, a border with a width for each side, rounded corners and a shadow. All of it is one list of
// triangles with coloured corners, made anew for each drawing.
#pragma once

#include "core/base/alignment.h"
#include "core/math/color.h"
#include "scene/gui/styles/style_box.h"

class StyleBoxFlat : public StyleBox {
	OBJECT_CLASS(StyleBoxFlat, StyleBox);

	Color bg_color = Color(0.6f, 0.6f, 0.6f);
	Color shadow_color = Color(0, 0, 0, 0.6f);
	Color border_color = Color(0.8f, 0.8f, 0.8f);
	// By `Margin`.
	int border_width[4] = {};
	// By `Margin`: how far the box reaches beyond its rectangle.
	int expand_margin[4] = {};
	// By `Corner`.
	int corner_radius[4] = {};
	// Lines that stand for a quarter of a circle.
	int corner_detail = 8;
	int shadow_size = 0;
	int aa_size = 1;
	Vector2 shadow_offset;
	bool draw_center = true;
	// The border fades to the centre's colour.
	bool border_blend = false;
	// Edges fade out over some pixels; only with rounded corners.
	bool anti_aliased = true;

	bool _has_border() const;
	void _fit(const Size2 &p_size, int r_border_width[4], int r_corner_radius[4]) const;

protected:
	static void _bind_methods();
	float get_style_margin(Margin p_margin) const override;

public:
	Rect2 get_draw_area(const Rect2 &p_rect) const override;
	void draw(const RID &p_canvas_item, const Rect2 &p_rect) const override;

	void set_bg_color(const Color &p_color);
	Color get_bg_color() const { return bg_color; }
	void set_border_color(const Color &p_color);
	Color get_border_color() const { return border_color; }
	void set_border_width_all(int p_width);
	int get_border_width_min() const;
	void set_border_width(Margin p_margin, int p_width);
	int get_border_width(Margin p_margin) const;
	void set_border_blend(bool p_blend);
	bool get_border_blend() const { return border_blend; }
	void set_corner_radius_individual(int p_top_left, int p_top_right, int p_bottom_right, int p_bottom_left);
	void set_corner_radius_all(int p_radius) { set_corner_radius_individual(p_radius, p_radius, p_radius, p_radius); }
	void set_corner_radius(Corner p_corner, int p_radius);
	int get_corner_radius(Corner p_corner) const;
	// Whole pixels are kept.
	void set_expand_margin_size(Margin p_expand_margin, float p_size);
	float get_expand_margin_size(Margin p_expand_margin) const;
	void set_expand_margin_individual(float p_left, float p_top, float p_right, float p_bottom);
	void set_expand_margin_all(float p_size) { set_expand_margin_individual(p_size, p_size, p_size, p_size); }
	void set_draw_center(bool p_enable);
	bool is_draw_center_enabled() const { return draw_center; }
	void set_shadow_color(const Color &p_color);
	Color get_shadow_color() const { return shadow_color; }
	void set_shadow_size(int p_size);
	int get_shadow_size() const { return shadow_size; }
	void set_shadow_offset(const Vector2 &p_offset);
	Vector2 get_shadow_offset() const { return shadow_offset; }
	void set_anti_aliased(bool p_enable);
	bool is_anti_aliased() const { return anti_aliased; }
	// 1 to 5.
	void set_aa_size(int p_size);
	int get_aa_size() const { return aa_size; }
	// 1 to 20.
	void set_corner_detail(int p_detail);
	int get_corner_detail() const { return corner_detail; }
};
