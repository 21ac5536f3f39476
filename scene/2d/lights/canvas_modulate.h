// Colours all that is drawn on its canvas while it is visible. A canvas has one colour: of several nodes the last one to show counts, and
// when any of them goes, the last one in the tree of those that stay. Without any, the canvas is white.
#pragma once

#include "scene/2d/node_2d.h"

class CanvasModulate : public Node2D {
	OBJECT_CLASS(CanvasModulate, Node2D);

	Color color = Color(1, 1, 1);

	void _apply(bool p_visible);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_color(const Color &p_color);
	Color get_color() const { return color; }
};
