// Ground of square cells, one unit wide each, around the origin.
#pragma once

#include "scene/shapes/shape.h"

class HeightMapShape : public Shape {
	OBJECT_CLASS(HeightMapShape, Shape);

	int map_width = 2;
	int map_depth = 2;
	// Row by row.
	PoolVector<real_t> map_data;
	// All heights lie between these.
	float min_height = 0;
	float max_height = 0;

	void _set_side(int &r_side, int p_value);

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	HeightMapShape();

	// In heights, of which there is one more than there are cells. Those that there are keep their place in the array.
	void set_map_width(int p_width) { _set_side(map_width, p_width); }
	int get_map_width() const { return map_width; }
	void set_map_depth(int p_depth) { _set_side(map_depth, p_depth); }
	int get_map_depth() const { return map_depth; }
	// Ignored unless there is one for each place.
	void set_map_data(const PoolVector<real_t> &p_data);
	PoolVector<real_t> get_map_data() const { return map_data; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};
