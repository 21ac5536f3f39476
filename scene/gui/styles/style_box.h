// How a box of the GUI is drawn - a panel, the face of a button, a frame - and how much room its content keeps from each side.
// Controls find theirs in the theme. The classes derived from it each draw another kind of box.
#pragma once

#include "core/math/math_defs.h"
#include "core/math/rect2.h"
#include "core/object/resource.h"

class CanvasItem;

class StyleBox : public Resource {
	OBJECT_CLASS(StyleBox, Resource);
	RESOURCE_EXTENSION("stylebox");

	// By `Margin`. What is negative is left to the style.
	float content_margin[4] = { -1, -1, -1, -1 };
	float scale = 1;

protected:
	static void _bind_methods();

	// What the style itself needs.
	virtual float get_style_margin(Margin p_margin) const = 0;

public:
	// A property that takes any box is saved as such, whatever is found in the file later.
	String get_class_for_save() const override { return "StyleBox"; }

	// Whether the point belongs to a box that is drawn in the rectangle.
	virtual bool test_mask(const Point2 &p_point, const Rect2 &p_rect) const { return true; }
	virtual Size2 get_center_size() const { return Size2(); }
	// What drawing into the rectangle covers.
	virtual Rect2 get_draw_area(const Rect2 &p_rect) const { return p_rect; }
	virtual void draw(const RID &p_canvas_item, const Rect2 &p_rect) const = 0;

	void set_default_margin(Margin p_margin, float p_offset);
	float get_default_margin(Margin p_margin) const;
	// The one that counts.
	float get_margin(Margin p_margin) const;
	Size2 get_minimum_size() const;
	// Where the content begins.
	Point2 get_offset() const;
	// For styles that draw at another scale; from 0.1 to 5.
	void set_scale(float p_scale) { scale = MAX(MIN(p_scale, 5.0f), 0.1f); }
	float get_scale() const { return scale; }
	// Null unless an item is being drawn just now.
	CanvasItem *get_current_item_drawn() const;
};

class StyleBoxEmpty : public StyleBox {
	OBJECT_CLASS(StyleBoxEmpty, StyleBox);

protected:
	float get_style_margin(Margin p_margin) const override { return 0; }

public:
	void draw(const RID &p_canvas_item, const Rect2 &p_rect) const override {}
};
