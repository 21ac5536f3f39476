// By the lengths of its sides, around the origin.
#pragma once

#include "modules/csg/csg_primitive.h"

class CSGBox : public CSGPrimitive {
	OBJECT_CLASS(CSGBox, CSGPrimitive);

	// Full lengths: the corners lie at half of them, so the default box reaches from -0.5 to 0.5
	// on each axis.
	float width = 1;
	float height = 1;
	float depth = 1;

protected:
	static void _bind_methods();
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	// The setters mark the shape dirty, even when the length stays the same.
	void set_width(float p_width);
	float get_width() const { return width; }
	void set_height(float p_height);
	float get_height() const { return height; }
	void set_depth(float p_depth);
	float get_depth() const { return depth; }
};
