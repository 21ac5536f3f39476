/*
 * Keeps a grid of heights with its bounds and sends all of it to the physics server as one
 * dictionary, at construction and after each accepted change. The array holds width times depth
 * heights, which the drawing code relies on for its indexing. New heights never alter the sides,
 * so the sides have to be set first.
 */
#include "scene/shapes/height_map_shape.h"

#include "core/object/class_db.h"

// The four zeros match the default sides of 2 by 2.
HeightMapShape::HeightMapShape() : Shape(PhysicsServer::SHAPE_HEIGHTMAP), map_data{ 0, 0, 0, 0 } { HeightMapShape::_update_shape(); }

void HeightMapShape::_update_shape() {
	Dictionary data;
	data["width"] = map_width;
	data["depth"] = map_depth;
	data["heights"] = map_data;
	data["min_height"] = min_height;
	data["max_height"] = max_height;
	_send_data(data);
	Shape::_update_shape();
}

void HeightMapShape::_set_side(int &r_side, int p_value) {
	if (p_value < 1 || p_value == r_side) {
		return;
	}
	const int old_size = map_data.size();
	// r_side is one of the two sides, so the division is exact and leaves the other one: 2 by 3
	// with the width set to 5 gives 6 / 2 * 5 = 15. In 64 bits the product can't overflow before
	// it is checked.
	const int64_t new_size = int64_t(map_width) * map_depth / r_side * p_value;
	// Four times what editors offer.
	constexpr int64_t MAX_HEIGHTS = 1 << 26;
	FAIL_IF(new_size > MAX_HEIGHTS, "The height map is too large.");
	FAIL_IF(map_data.resize(int(new_size)) != OK);
	// Only now, as a refusal above must leave the side in step with the array.
	r_side = p_value;
	// New places are filled with 0, so the bounds must take it in: 3 to 5 becomes 0 to 5. After
	// shrinking they may be wider than needed, but still hold.
	if (new_size > old_size) {
		std::fill_n(map_data.write().ptr() + old_size, new_size - old_size, real_t(0));
		min_height = MIN(min_height, 0.0f);
		max_height = MAX(max_height, 0.0f);
	}
	_update_shape();
	notify_change_to_owners();
}

void HeightMapShape::set_map_data(const PoolVector<real_t> &p_data) {
	if (p_data.size() != map_data.size()) {
		return;
	}
	map_data = p_data;
	const PoolVector<real_t>::Read heights = map_data.read();
	// Starts from a real height, since starting from 0 would stretch bounds of 3 to 5. There is at
	// least one, as no side is below 1.
	min_height = max_height = heights[0];
	for (real_t height : heights) {
		min_height = MIN(min_height, height);
		max_height = MAX(max_height, height);
	}
	_update_shape();
	notify_change_to_owners();
}

Vector<Vector3> HeightMapShape::get_debug_mesh_lines() const {
	// Lines along the rows, then across them: 2 by 2 has 1 * 2 + 2 * 1 = 4 lines, so 8 points.
	const int64_t line_count = int64_t(map_width - 1) * map_depth + int64_t(map_width) * (map_depth - 1);
	Vector<Vector3> lines;
	FAIL_IF_V(line_count * 2 > INT32_MAX || lines.resize(int(line_count * 2)) != OK, Vector<Vector3>());
	const PoolVector<real_t>::Read heights = map_data.read();
	// Puts the middle of the grid on the origin: a width of 3 runs from -1 to 1.
	const Vector2 start((map_width - 1) * -0.5f, (map_depth - 1) * -0.5f);
	Vector3 *point = lines.ptrw();
	for (int z = 0; z < map_depth; ++z) {
		for (int x = 0; x < map_width; ++x) {
			const real_t *height = heights.ptr() + z * map_width + x;
			const Vector3 from(start.x + x, height[0], start.y + z);
			// Each place draws only to its next neighbors, so no line comes twice. In the last
			// column height[1] would belong to the next row.
			if (x < map_width - 1) {
				*point++ = from;
				*point++ = Vector3(from.x + 1, height[1], from.z);
			}
			if (z < map_depth - 1) {
				*point++ = from;
				*point++ = Vector3(from.x, height[map_width], from.z + 1);
			}
		}
	}
	return lines;
}

void HeightMapShape::_bind_methods() {
	ClassDB::bind_method({ "set_map_width", "width" }, &HeightMapShape::set_map_width);
	ClassDB::bind_method({ "get_map_width" }, &HeightMapShape::get_map_width);
	ClassDB::bind_method({ "set_map_depth", "height" }, &HeightMapShape::set_map_depth);
	ClassDB::bind_method({ "get_map_depth" }, &HeightMapShape::get_map_depth);
	ClassDB::bind_method({ "set_map_data", "data" }, &HeightMapShape::set_map_data);
	ClassDB::bind_method({ "get_map_data" }, &HeightMapShape::get_map_data);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "map_width", PROPERTY_HINT_RANGE, "1,4096,1"), "set_map_width", "get_map_width");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "map_depth", PROPERTY_HINT_RANGE, "1,4096,1"), "set_map_depth", "get_map_depth");
	BIND_PROPERTY(PropertyInfo(Variant::POOL_REAL_ARRAY, "map_data"), "set_map_data", "get_map_data");
}
