// Around the y axis; also a cone, with its top up.
#pragma once

#include "modules/csg/csg_primitive.h"

class CSGCylinder : public CSGPrimitive {
	OBJECT_CLASS(CSGCylinder, CSGPrimitive);

	float radius = 0.5f;
	float height = 1;
	int sides = 8;
	bool cone = false;
	bool smooth_faces = true;

protected:
	static void _bind_methods();
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	void set_radius(float p_radius);
	float get_radius() const { return radius; }
	void set_height(float p_height);
	float get_height() const { return height; }
	void set_sides(int p_sides);
	int get_sides() const { return sides; }
	void set_cone(bool p_cone);
	bool is_cone() const { return cone; }
	// The caps are always flat.
	void set_smooth_faces(bool p_smooth_faces);
	bool get_smooth_faces() const { return smooth_faces; }
};
