// Plain rectangles: `Panel` draws a box of the theme, `ColorRect` a colour, `ReferenceRect` an outline.
#pragma once

#include "scene/gui/controls/control.h"

class Panel : public Control {
	OBJECT_CLASS(Panel, Control);

protected:
	void _notification(int p_what);

public:
	// Nothing is clicked through it.
	Panel() { set_mouse_filter(MOUSE_FILTER_STOP); }
};

class ColorRect : public Control {
	OBJECT_CLASS(ColorRect, Control);

	Color color = Color(1, 1, 1, 1);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_frame_color(const Color &p_color);
	Color get_frame_color() const { return color; }
};

// Shows where something is while a scene is made. Running scenes see it only when it is told so.
class ReferenceRect : public Control {
	OBJECT_CLASS(ReferenceRect, Control);

	Color border_color = Color(1, 0, 0);
	float border_width = 1;
	bool editor_only = true;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_border_color(const Color &p_color);
	Color get_border_color() const { return border_color; }
	// Not below 0.
	void set_border_width(float p_width);
	float get_border_width() const { return border_width; }
	void set_editor_only(bool p_enabled);
	bool get_editor_only() const { return editor_only; }
};
