// Lets an outline cast shadows in the light of its canvas. It draws nothing.
#pragma once

#include "scene/2d/lights/occluder_polygon_2d.h"
#include "scene/2d/node_2d.h"

class LightOccluder2D : public Node2D {
	OBJECT_CLASS(LightOccluder2D, Node2D);

	// On the rendering server; empty only without one.
	RID occluder_rid;
	// Compared with the lights' masks for shadows. To scripts, this is the property "light_mask" and not the item's own mask.
	int occluder_mask = 1;
	Ref<OccluderPolygon2D> occluder_polygon;

	void _poly_changed() { update(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	LightOccluder2D();
	~LightOccluder2D() override;

	void set_occluder_polygon(const Ref<OccluderPolygon2D> &p_polygon);
	Ref<OccluderPolygon2D> get_occluder_polygon() const { return occluder_polygon; }
	void set_occluder_light_mask(int p_mask);
	int get_occluder_light_mask() const { return occluder_mask; }
};
