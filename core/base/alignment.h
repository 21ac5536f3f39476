// How things lie in and along a rectangle on the screen. Its sides are `Margin`, in core/math/math_defs.h.
#pragma once

// Clockwise.
enum Corner : int {
	CORNER_TOP_LEFT,
	CORNER_TOP_RIGHT,
	CORNER_BOTTOM_RIGHT,
	CORNER_BOTTOM_LEFT,
};

enum Orientation : int {
	HORIZONTAL,
	VERTICAL,
};

enum HAlign : int {
	HALIGN_LEFT,
	HALIGN_CENTER,
	HALIGN_RIGHT,
};

enum VAlign : int {
	VALIGN_TOP,
	VALIGN_CENTER,
	VALIGN_BOTTOM,
};
