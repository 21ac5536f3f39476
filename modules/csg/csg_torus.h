// A ring around the y axis.
#pragma once

#include "modules/csg/csg_primitive.h"

class CSGTorus : public CSGPrimitive {
	OBJECT_CLASS(CSGTorus, CSGPrimitive);

	// Which of them is larger doesn't matter.
	float inner_radius = 2;
	float outer_radius = 3;
	// Around the axis.
	int sides = 8;
	// Around the tube.
	int ring_sides = 6;
	bool smooth_faces = true;

protected:
	static void _bind_methods();
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	void set_inner_radius(float p_inner_radius);
	float get_inner_radius() const { return inner_radius; }
	void set_outer_radius(float p_outer_radius);
	float get_outer_radius() const { return outer_radius; }
	void set_sides(int p_sides);
	int get_sides() const { return sides; }
	void set_ring_sides(int p_ring_sides);
	int get_ring_sides() const { return ring_sides; }
	void set_smooth_faces(bool p_smooth_faces);
	bool get_smooth_faces() const { return smooth_faces; }
};
