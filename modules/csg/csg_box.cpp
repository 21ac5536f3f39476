/*
 * Builds a box around the origin from one pattern of four corners, turned to each of the six sides
 * and cut into two triangles. The setters store a length and mark the shape dirty, and the
 * bindings offer the three lengths and the material as properties.
 */
#include "modules/csg/csg_box.h"

std::unique_ptr<CSGBrush> CSGBox::_build_brush() {
	static constexpr Vector3 CORNERS[4] = { { 1, 1, 1 }, { 1, 1, -1 }, { 1, -1, -1 }, { 1, -1, 1 } };
	static constexpr Vector2 UVS[4] = { { 0, 0 }, { 0, 1 }, { 1, 1 }, { 1, 0 } };
	const Vector3 half = Vector3(width, height, depth) * 0.5;
	BrushBuilder builder(*this, 12);
	// The first three look along the axes, the others the opposite way.
	for (int side = 0; side < 6; ++side) {
		Corner corners[4];
		for (int i = 0; i < 4; ++i) {
			// Negating a corner moves it to the opposite side but keeps the direction of the
			// outline, so the corners are taken in reverse to face outwards.
			const Vector3 corner = side < 3 ? CORNERS[i] : -CORNERS[3 - i];
			for (int j = 0; j < 3; ++j) {
				// Shifts the axes round: for side 1 the pattern's x becomes y, so its constant 1
				// gives the top at half the height.
				const int axis = (side + j) % 3;
				corners[i].vertex[axis] = corner[j] * half[axis];
			}
			corners[i].uv = UVS[i];
		}
		builder.add_triangle(corners[0], corners[1], corners[2], false);
		builder.add_triangle(corners[2], corners[3], corners[0], false);
	}
	return builder.finish();
}

void CSGBox::set_width(float p_width) {
	width = p_width;
	_mark_dirty();
}

void CSGBox::set_height(float p_height) {
	height = p_height;
	_mark_dirty();
}

void CSGBox::set_depth(float p_depth) {
	depth = p_depth;
	_mark_dirty();
}

void CSGBox::_bind_methods() {
	ClassDB::bind_method({ "set_width", "width" }, &CSGBox::set_width);
	ClassDB::bind_method({ "get_width" }, &CSGBox::get_width);
	ClassDB::bind_method({ "set_height", "height" }, &CSGBox::set_height);
	ClassDB::bind_method({ "get_height" }, &CSGBox::get_height);
	ClassDB::bind_method({ "set_depth", "depth" }, &CSGBox::set_depth);
	ClassDB::bind_method({ "get_depth" }, &CSGBox::get_depth);
	_bind_material_methods<CSGBox>();

	// The range is a hint for the editor; the setters take other numbers too.
	for (const char *name : { "width", "height", "depth" }) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_EXP_RANGE, "0.001,1000.0,0.001,or_greater"), "set_" + String(name),
				"get_" + String(name));
	}
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");
}
