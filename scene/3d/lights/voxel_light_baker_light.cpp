/*
 * Adds directional, omni and spot lights to the leaves of the baked octree. The first call makes a
 * light record for each cell, under the cell's index, and threads the leaves on a list, so the
 * surfaces have to be in by then. A light goes through that list, and a leaf is lit when a walk
 * from the light's side meets no other leaf before it. What arrives is added to the leaf's sums
 * for six sides, so several lights add up.
 */
#include "scene/3d/lights/voxel_light_baker.h"

// The place in this array is also the side's index in `direct` and `reflected`.
static constexpr Vector3 DIRECTIONS[6] = { { -1, 0, 0 }, { 1, 0, 0 }, { 0, -1, 0 }, { 0, 1, 0 }, { 0, 0, -1 }, { 0, 0, 1 } };

// A light that has a place, in cells.
struct VoxelLightBaker::Lamp {
	Vector3 position;
	Vector3 energy;
	float radius = 0;
	float attenuation = 1;
	bool direct = false;

	// Only a spot has them.
	Vector3 axis;
	bool is_spot = false;
	// In degrees, from the middle of the beam to its border. At 0 or less nothing is lit.
	float spot_angle = 0;
	float spot_attenuation = 1;
};

static Vector3 get_energy(const Color &p_color, float p_energy, float p_indirect_energy) {
	return Vector3(p_color.r, p_color.g, p_color.b) * p_energy * p_indirect_energy;
}

void VoxelLightBaker::start_light_bake(float p_propagation) {
	_ensure_light_records();
	propagation = p_propagation;
}

// The lights see what the surfaces are like in the end.
void VoxelLightBaker::_ensure_light_records() {
	// No records yet means that this is still to be done. They share the index of their cell, so
	// they are made after the bake is finished, and no cell may be added later.
	if (bake_light.empty()) {
		finish_bake();
		bake_light.resize(bake_cells.size());
		leaf_list_head = -1;
		_link_light_records(0, 0, 0, 0, 0);
	}
}

void VoxelLightBaker::_link_light_records(uint32_t p_cell, int p_level, int p_x, int p_y, int p_z) {
	Light &light = bake_light[p_cell];
	light.x = p_x;
	light.y = p_y;
	light.z = p_z;
	// Only the lowest level goes on the list. Each leaf is put in front, so the list runs from the
	// last one visited back to the first, and ends with -1.
	if (p_level == cell_subdiv - 1) {
		light.next_leaf = leaf_list_head;
		leaf_list_head = int(p_cell);
		return;
	}
	const int half = _get_cube_size() >> (p_level + 1);
	for (int i = 0; i < 8; ++i) {
		if (const uint32_t child = bake_cells[p_cell].children[i]; child != NO_CELL) {
			// The bits of the child's index are its halves: child 5 is 101 in binary, so it lies
			// further on x and z but not on y.
			_link_light_records(child, p_level + 1, p_x + half * (i & 1), p_y + half * (i >> 1 & 1), p_z + half * (i >> 2));
		}
	}
}

// Along the direction, from one cell to the next on the axis that it follows most.
float VoxelLightBaker::_axis_step(const Vector3 &p_direction) {
	// The direction (0.6, 0, 0.8) gives 1 / 0.8 = 1.25, which makes a step of (0.75, 0, 1). A zero
	// direction gives infinity, which the callers must sort out.
	const Vector3 lengths = p_direction.abs();
	return float(1.0 / lengths[lengths.max_axis()]);
}

uint32_t VoxelLightBaker::_cell_at(const Vector3 &p_point) const {
	const int size = _get_cube_size();
	int place[3];
	for (int axis = 0; axis < 3; ++axis) {
		// Not a number isn't in there either.
		if (!(p_point[axis] >= 0 && p_point[axis] < size)) {
			return NO_CELL;
		}
		place[axis] = int(p_point[axis]);
	}
	uint32_t cell = 0;
	for (int bit = cell_subdiv - 2; bit >= 0 && cell != NO_CELL; --bit) {
		// Takes one bit of each coordinate per level, the highest first. With a `cell_subdiv` of
		// 4, the place (5, 2, 7) leads through the children 5, 6 and 5.
		cell = bake_cells[cell].children[(place[0] >> bit & 1) | (place[1] >> bit & 1) << 1 | (place[2] >> bit & 1) << 2];
	}
	return cell;
}

// Comes to the target in whole steps. Nothing is in the way further off than the box is long.
bool VoxelLightBaker::_is_reached(
		uint32_t p_leaf, const Vector3 &p_target, const Vector3 &p_direction, double p_step_count, float p_step) const {
	const Vector3 step = p_direction * p_step;
	// Begins on the light's side and ends on the target itself, so the first leaf found is the one
	// that gets the light. The count is limited before it becomes an int, as a huge one wouldn't
	// fit.
	for (int i = int(MIN(p_step_count, double(_get_cube_size() + 1))); i >= 0; --i) {
		const uint32_t found = _cell_at(p_target - step * i);
		if (found != NO_CELL) {
			return found == p_leaf;
		}
	}
	return false;
}

void VoxelLightBaker::_light_leaf(
		uint32_t p_leaf, const Vector3 &p_energy, float p_attenuation, const Vector3 &p_direction, bool p_direct) {
	const Cell &cell = bake_cells[p_leaf];
	Light &light = bake_light[p_leaf];
	const Vector3 reflected = p_energy * cell.albedo * p_attenuation;
	for (int side = 0; side < 6; ++side) {
		// Without a normal, the six sides get the same. With the normal (0, 1, 0), only side 2
		// gets any: a side is the way one looks, and one looks down at a floor.
		light.reflected[side] += cell.normal == Vector3() ? reflected : reflected * MAX(real_t(0), DIRECTIONS[side].dot(-cell.normal));
		if (p_direct) {
			// Light that falls along (0, -1, 0) goes to side 3, which looks up to it. The albedo
			// doesn't count here.
			light.direct[side] += p_energy * MAX(real_t(0), DIRECTIONS[side].dot(-p_direction)) * p_attenuation;
		}
	}
}

void VoxelLightBaker::add_directional_light(
		const Vector3 &p_direction, const Color &p_color, float p_energy, float p_indirect_energy, bool p_direct) {
	_ensure_light_records();
	const float step = _axis_step(p_direction);
	// A zero direction has an infinite step, and one that is not a number fails as well.
	if (!std::isfinite(step) || !(step > 0)) {
		return;
	}
	const Vector3 energy = get_energy(p_color, p_energy, p_indirect_energy);
	const double distance = Vector3(axis_cells[0], axis_cells[1], axis_cells[2]).length() * 1.1 * p_direction.length();
	const double step_count = std::floor(distance / step) + 1;
	Vector3 offset;
	for (int axis = 0; axis < 3; ++axis) {
		// The target lies just inside the corner that faces the light: at 0.97 on an axis where
		// the light runs backwards, otherwise at 0.03.
		offset[axis] = 0.5f + (p_direction[axis] < 0 ? 0.47f : -0.47f);
	}
	for (int leaf = leaf_list_head; leaf >= 0; leaf = bake_light[leaf].next_leaf) {
		const Light &light = bake_light[leaf];
		if (_is_reached(leaf, Vector3(light.x, light.y, light.z) + offset, p_direction, step_count, step)) {
			_light_leaf(leaf, energy, 1, p_direction, p_direct);
		}
	}
}

void VoxelLightBaker::_add_lamp(const Lamp &p_lamp) {
	for (int leaf = leaf_list_head; leaf >= 0; leaf = bake_light[leaf].next_leaf) {
		const Light &light = bake_light[leaf];
		Vector3 target = Vector3(light.x, light.y, light.z) + Vector3(0.5f, 0.5f, 0.5f);
		if (!p_lamp.is_spot) {
			for (int axis = 0; axis < 3; ++axis) {
				// Moves the target from the middle towards the lamp, but keeps it inside the cell.
				target[axis] += p_lamp.position[axis] >= target[axis] ? 0.47f : -0.47f;
			}
		}
		const Vector3 direction = (target - p_lamp.position).normalized();
		const float step = _axis_step(direction);
		const Vector3 &normal = bake_cells[leaf].normal;
		// Faces that look away from the lamp, or nearly along its rays, stay dark. A leaf without
		// a normal is lit from anywhere.
		if (normal != Vector3() && double(normal.dot(-direction)) < 0.001) {
			continue;
		}
		const float distance = p_lamp.position.distance_to(target);
		// Also drops a target right at the lamp: it has no direction, so its step isn't finite.
		if (!(distance + step <= p_lamp.radius)) {
			continue;
		}
		// With radius 10, distance 4 and step 1, half is left; an exponent of 2 makes that 0.25.
		float attenuation = std::pow(float(1.0 - CLAMP((distance + step) / p_lamp.radius, 0.0f, 1.0f)), p_lamp.attenuation);
		if (p_lamp.is_spot) {
			// Rounding can push the product past 1, where the arc cosine is not a number.
			const double cosine = CLAMP(double(direction.dot(-p_lamp.axis)), -1.0, 1.0);
			const float angle = float(std::acos(cosine) * 180 / Math_PI);
			if (!(angle <= p_lamp.spot_angle) || p_lamp.spot_angle <= 0) {
				continue;
			}
			attenuation *= std::pow(1 - angle / p_lamp.spot_angle, p_lamp.spot_attenuation);
		}
		// Rounded down, so that the walk begins between lamp and target and nothing behind the
		// lamp casts a shadow.
		if (_is_reached(leaf, target, direction, std::floor(double(distance) / step), step)) {
			_light_leaf(leaf, p_lamp.energy, attenuation, direction, p_lamp.direct);
		}
	}
}

void VoxelLightBaker::add_omni_light(const Vector3 &p_position, const Color &p_color, float p_energy, float p_indirect_energy,
		float p_radius, float p_attenuation, bool p_direct) {
	_ensure_light_records();
	Lamp lamp;
	lamp.position = to_cell_xform.xform(p_position) + Vector3(0.5f, 0.5f, 0.5f);
	lamp.energy = get_energy(p_color, p_energy, p_indirect_energy);
	// The scale of the z axis stands for all three.
	lamp.radius = to_cell_xform.basis.get_axis(2).length() * p_radius;
	lamp.attenuation = p_attenuation;
	lamp.direct = p_direct;
	_add_lamp(lamp);
}

void VoxelLightBaker::add_spot_light(const Vector3 &p_position, const Vector3 &p_axis, const Color &p_color, float p_energy,
		float p_indirect_energy, float p_radius, float p_attenuation, float p_spot_angle, float p_spot_attenuation, bool p_direct) {
	_ensure_light_records();
	Lamp lamp;
	lamp.position = to_cell_xform.xform(p_position) + Vector3(0.5f, 0.5f, 0.5f);
	lamp.energy = get_energy(p_color, p_energy, p_indirect_energy);
	lamp.radius = to_cell_xform.basis.get_axis(2).length() * p_radius;
	lamp.attenuation = p_attenuation;
	lamp.direct = p_direct;
	lamp.is_spot = true;
	// Points against the beam: `_add_lamp` negates it before it compares directions.
	lamp.axis = to_cell_xform.basis.xform(p_axis).normalized();
	lamp.spot_angle = p_spot_angle;
	lamp.spot_attenuation = p_spot_attenuation;
	_add_lamp(lamp);
}
