/*
 * Gathers the light baked into an octree, as it reaches a point from twelve directions. The
 * constructor takes the cells, their energy and the way from world to cell space from the storage.
 * `add_light` sends out a cone for each direction with `_trace_cone`, whose samples come from
 * `_get_light`, which blends eight cells found by `_get_cell_light`. The energy and the transform
 * are copies, so a sampler has to be made anew when they change.
 */
#include "servers/visual/scene/lightmap_capture.h"

#include "servers/visual/visual_server_globals.h"

// Straight up and down, and five around each, 30 degrees from the horizon.
static constexpr Vector3 DIRECTIONS[LightmapCaptureSampler::DIRECTION_COUNT] = {
	{ 0, 0, 1 },
	{ 0.866025, 0, 0.5 },
	{ 0.267617, 0.823639, 0.5 },
	{ -0.700629, 0.509037, 0.5 },
	{ -0.700629, -0.509037, 0.5 },
	{ 0.267617, -0.823639, 0.5 },
	{ 0, 0, -1 },
	{ 0.866025, 0, -0.5 },
	{ 0.267617, 0.823639, -0.5 },
	{ -0.700629, 0.509037, -0.5 },
	{ -0.700629, -0.509037, -0.5 },
	{ 0.267617, -0.823639, -0.5 },
};

static bool is_finite(const Vector3 &p_vector) {
	return std::isfinite(p_vector.x) && std::isfinite(p_vector.y) && std::isfinite(p_vector.z);
}

// After an early return `_cells` is null and `size` is 0. `_trace_cone` then has no distance to
// go, so `add_light` adds nothing and reads no cell.
LightmapCaptureSampler::LightmapCaptureSampler(const RID &p_capture, const Transform &p_transform) {
	const PoolVector<Cell> *octree = VSG::storage->lightmap_capture_get_octree_ptr(p_capture);
	const int subdivision = VSG::storage->lightmap_capture_get_octree_cell_subdiv(p_capture);
	// Finer ones than these would be smaller than numbers can tell.
	if (!octree || octree->size() == 0 || subdivision < 1 || subdivision > 24) {
		return;
	}
	read = octree->read();
	_cells = read.ptr();
	cell_count = octree->size();
	last_level = subdivision - 1;
	size = 1 << last_level;
	energy = VSG::storage->lightmap_capture_get_energy(p_capture);
	// Applied from the right: out of the world into the capture's own space, then into cells.
	to_cell = VSG::storage->lightmap_capture_get_octree_cell_transform(p_capture) * p_transform.affine_inverse();
}

// Down from the root. The weights say how much of the light from each of the six sides counts.
LightmapCaptureSampler::Light LightmapCaptureSampler::_get_cell_light(const int p_cell[3], int p_level, const real_t p_weights[6]) const {
	// Each level uses one bit of each coordinate, the highest first. With `last_level` 2, cell (3,
	// 0, 1) is child 1 of the root, then child 5 of that. Level 0 stays at the root.
	uint32_t index = 0;
	for (int bit = last_level - 1; bit >= last_level - p_level; --bit) {
		const int child = (p_cell[0] >> bit & 1) | (p_cell[1] >> bit & 1) << 1 | (p_cell[2] >> bit & 1) << 2;
		index = _cells[index].children[child];
		// Nothing is there, or the cells came from a broken file.
		if (index >= cell_count) {
			return Light();
		}
	}
	const Cell &cell = _cells[index];
	Light light;
	light.alpha = cell.alpha;
	for (int side = 0; side < 6; ++side) {
		const uint16_t *from = cell.light[side];
		light.color += Vector3(from[0], from[1], from[2]) * p_weights[side];
	}
	return light;
}

// Between the eight cells around the position.
LightmapCaptureSampler::Light LightmapCaptureSampler::_get_light(const Vector3 &p_position, int p_level, const real_t p_weights[6]) const {
	const int step = size >> p_level;
	int cells[3][2];
	real_t weights[3];
	for (int axis = 0; axis < 3; ++axis) {
		cells[axis][0] = int(p_position[axis]);
		// Kept inside the octree. With `size` 8 and `step` 4, position 5 gives cells 5 and 7 and
		// weight 0.25; both are in the same coarse cell, so the border blends with itself.
		cells[axis][1] = MIN(cells[axis][0] + step, size - 1);
		weights[axis] = std::fmod(p_position[axis], real_t(step)) / step;
	}
	Light corners[8];
	for (int i = 0; i < 8; ++i) {
		const int cell[3] = { cells[0][i & 1], cells[1][i >> 1 & 1], cells[2][i >> 2] };
		corners[i] = _get_cell_light(cell, p_level, p_weights);
	}
	// Bit 0 of a corner's number is x, bit 1 is y and bit 2 is z. Each round joins neighbours
	// along one axis, leaving 4, 2 and then 1.
	for (int axis = 0, count = 4; axis < 3; ++axis, count /= 2) {
		for (int i = 0; i < count; ++i) {
			corners[i] = corners[i * 2].lerp(corners[i * 2 + 1], weights[axis]);
		}
	}
	return corners[0];
}

// The farther away, the wider the cone and the coarser the cells.
LightmapCaptureSampler::Light LightmapCaptureSampler::_trace_cone(const Vector3 &p_from, const Vector3 &p_direction) const {
	real_t weights[6];
	for (int side = 0; side < 6; ++side) {
		const real_t along = p_direction[side / 2];
		// Even sides face down their axis, odd ones up, so at most three of the six count. The
		// division turns the cells' whole numbers into colours, where 1024 is 1.
		weights[side] = MAX(side & 1 ? along : -along, real_t(0)) / 1024;
	}
	const real_t max_distance = size * real_t(1.7320508);
	Light light;
	for (real_t distance = 0; light.alpha < 0.95 && distance < max_distance;) {
		// At least one cell, so that each step moves on by half a cell or more and the level below
		// is not finer than `last_level`.
		const real_t radius = MAX(real_t(1), distance * real_t(1.154));
		Vector3 position = p_from + p_direction * distance;
		for (int axis = 0; axis < 3; ++axis) {
			position[axis] = CLAMP(position[axis], real_t(0), real_t(size - 1));
		}
		// With `last_level` 6 and a radius of 4 this is 4, one level exactly. A radius of 6 gives
		// about 3.42: level 4, blended by 0.58 with level 3.
		const real_t exact_level = MAX(last_level - std::log2(radius), real_t(0));
		const int level = int(std::ceil(exact_level));
		const Light fine = _get_light(position, level, weights);
		const Light sample = level == 0 ? fine : fine.lerp(_get_light(position, level - 1, weights), level - exact_level);
		// What is nearer hides what is behind it: two samples with an alpha of 0.5 make 0.5, then
		// 0.75.
		light.color += sample.color * (1 - light.alpha);
		light.alpha += sample.alpha * (1 - light.alpha);
		distance += radius * real_t(0.5);
	}
	return light;
}

void LightmapCaptureSampler::add_light(const Vector3 &p_position, Color *r_light) const {
	const Vector3 position = to_cell.xform(p_position);
	for (int i = 0; i < DIRECTION_COUNT; ++i) {
		const Vector3 direction = to_cell.basis.xform(DIRECTIONS[i]).normalized();
		// A transform that can't be inverted may lead here. Clamping doesn't remove NaN, and
		// turning it into a cell number is undefined.
		if (!is_finite(position) || !is_finite(direction)) {
			continue;
		}
		const Light light = _trace_cone(position, direction);
		// Added to what the caller has there, so colours must be set before the first call. The
		// energy scales the colour, not the alpha.
		r_light[i] += Color(light.color.x * energy, light.color.y * energy, light.color.z * energy, light.alpha);
	}
}
