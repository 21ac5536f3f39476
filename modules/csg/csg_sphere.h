// Of flat faces between rings around the y axis.
#pragma once

#include "modules/csg/csg_primitive.h"

class CSGSphere : public CSGPrimitive {
	OBJECT_CLASS(CSGSphere, CSGPrimitive);

	bool smooth_faces = true;
	float radius = 0.5f;
	int radial_segments = 12;
	// From pole to pole. One alone has no body.
	int rings = 6;

protected:
	static void _bind_methods();
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	void set_radius(float p_radius);
	float get_radius() const { return radius; }
	// At least 4.
	void set_radial_segments(int p_radial_segments);
	int get_radial_segments() const { return radial_segments; }
	// At least 1.
	void set_rings(int p_rings);
	int get_rings() const { return rings; }
	void set_smooth_faces(bool p_smooth_faces);
	bool get_smooth_faces() const { return smooth_faces; }
};
