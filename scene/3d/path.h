// Holds a curve for `PathFollow` nodes to travel along, and says when it changes.
#pragma once

#include "scene/3d/spatial.h"
#include "scene/curves/curve_3d.h"

class Path : public Spatial {
	OBJECT_CLASS(Path, Spatial);

	// In the node's own space.
	Ref<Curve3D> curve;

	void _curve_changed();
	// These two are for tools, which show paths only on demand.
	void _set_menu_visible(bool p_visible) {}
	void _visibility_changed() {}

protected:
	static void _bind_methods();

public:
	Path() { set_curve(Ref<Curve3D>(memnew(Curve3D))); }

	void set_curve(const Ref<Curve3D> &p_curve);
	Ref<Curve3D> get_curve() const { return curve; }
};
