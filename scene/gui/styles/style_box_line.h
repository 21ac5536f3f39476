// One straight line along the upper or left edge of its rectangle, and the only box that is drawn at its scale.
#pragma once

#include "core/math/color.h"
#include "scene/gui/styles/style_box.h"

class StyleBoxLine : public StyleBox {
	OBJECT_CLASS(StyleBoxLine, StyleBox);

	Color color = Color(0, 0, 0);
	int thickness = 1;
	bool vertical = false;
	// How far the line reaches beyond both ends.
	float grow_begin = 1;
	float grow_end = 1;

protected:
	static void _bind_methods();
	float get_style_margin(Margin p_margin) const override;

public:
	void draw(const RID &p_canvas_item, const Rect2 &p_rect) const override;

	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	void set_thickness(int p_thickness);
	int get_thickness() const { return thickness; }
	void set_vertical(bool p_vertical);
	bool is_vertical() const { return vertical; }
	void set_grow_begin(float p_offset);
	float get_grow_begin() const { return grow_begin; }
	void set_grow_end(float p_offset);
	float get_grow_end() const { return grow_end; }
};
