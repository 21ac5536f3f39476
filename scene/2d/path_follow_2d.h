// Goes where its offset along the curve of its parent, a `Path2D`, is. It moves when it is told a place, not when the curve changes.
#pragma once

#include "scene/2d/node_2d.h"

class Path2D;

class PathFollow2D : public Node2D {
	OBJECT_CLASS(PathFollow2D, Node2D);

	// The parent; null outside the tree.
	Path2D *path = nullptr;
	// From the beginning of the curve.
	float offset = 0;
	// Along the curve and across it when the node turns with it, otherwise along the path's axes.
	float h_offset = 0;
	float v_offset = 0;
	// How far ahead the direction is looked for.
	float lookahead = 4;
	bool cubic_interp = true;
	bool loop = true;
	bool rotate = true;

	// 0 without a curve.
	float _get_length() const;
	void _place_on_curve();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_offset(float p_offset);
	float get_offset() const { return offset; }
	void set_h_offset(float p_offset);
	float get_h_offset() const { return h_offset; }
	void set_v_offset(float p_offset);
	float get_v_offset() const { return v_offset; }
	// From 0 to 1.
	void set_unit_offset(float p_offset);
	float get_unit_offset() const;
	void set_rotate(bool p_enable);
	bool is_rotating() const { return rotate; }

	// These three count from the next place on.
	void set_cubic_interpolation(bool p_enable) { cubic_interp = p_enable; }
	bool get_cubic_interpolation() const { return cubic_interp; }
	void set_loop(bool p_loop) { loop = p_loop; }
	bool has_loop() const { return loop; }
	void set_lookahead(float p_lookahead) { lookahead = p_lookahead; }
	float get_lookahead() const { return lookahead; }
};
