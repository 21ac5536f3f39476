// Holds a curve for `PathFollow2D` nodes to travel along. It shows while navigation is debugged.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/curves/curve_2d.h"

class Path2D : public Node2D {
	OBJECT_CLASS(Path2D, Node2D);

	// In the node's own space.
	Ref<Curve2D> curve;

	bool _is_shown() const;
	void _curve_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Path2D();

	void set_curve(const Ref<Curve2D> &p_curve);
	Ref<Curve2D> get_curve() const { return curve; }
};
