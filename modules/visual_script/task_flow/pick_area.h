// Areas around 3D nodes that physics can't find, because they are only drawn:
//
//	PickAreaMeasure measure;
//	measure.measure_node_visual_box(target);
//	if (!measure.has_collision) {
//		measure.build_manual_pick_area(target);
//	}
#pragma once

#include "core/math/aabb.h"

class Area;
class Node;
class Spatial;

struct PickAreaMeasure {
	// In global coordinates.
	AABB visual_box;
	// Whether there was anything to measure.
	bool found = false;
	// The target has a collision shape of its own, or an area below it has one.
	bool has_collision = false;

	// The target alone.
	void measure_node_visual_box(const Spatial *p_target);
	// What is visible below the node. Areas with a shape can be picked from then on.
	void measure_subtree_visual_box(const Node *p_node);
	void merge_visual_box(const AABB &p_box);
	// A box around all that was measured, along the axes of the world. The area is a child of the target and belongs to the scene; a
	// target gets one only. Null while it takes no children.
	Area *build_manual_pick_area(Spatial *p_target) const;
};
