/*
 * Lights the voxel tree of a probe and writes the result as texels or compressed blocks, a mipmap
 * for each tree level from the leaves up. The constructor checks the cells, places them by walking
 * the tree and lays out the mipmaps, which stay empty when a check fails. relight() then takes
 * away the lights that changed or went, adds the new ones, averages from the leaves to the root
 * and writes the mipmaps. The energy of the leaves is kept between calls as whole numbers, so only
 * differences have to be worked out.
 */
#include "servers/visual/scene/gi_probe_voxels.h"

#include <bit>
#include <cstring>

// This much energy is a brightness of 1, so whole numbers can hold fractions of it.
static constexpr int ONE = 1024;

// Towards 0. What no number can be made of is nothing: lights may have any values.
static int truncate(double p_value) { return std::abs(p_value) < 1e9 ? int(p_value) : 0; }

static real_t get_byte(uint32_t p_bytes, int p_shift) { return real_t(p_bytes >> p_shift & 0xFF); }

static Vector3 get_normal(uint32_t p_normal) {
	// From 0..255 to -1..1: 0 becomes -1, 255 becomes 1, and 128 about 0.004, as no byte gives
	// exactly 0.
	return Vector3(get_byte(p_normal, 16), get_byte(p_normal, 8), get_byte(p_normal, 0)) * real_t(2.0 / 255) - Vector3(1, 1, 1);
}

GIProbeVoxels::GIProbeVoxels(const PoolVector<int> &p_cell_data, bool p_compress) : cell_data(p_cell_data) {
	if (cell_data.size() <= HEADER_SIZE) {
		return;
	}
	_data = cell_data.read();
	const int level_count = _data[1];
	// As many whole cells as the numbers behind the header can hold; the count in the header must
	// not go beyond them.
	const uint32_t max_cell_count = (cell_data.size() - HEADER_SIZE) / (sizeof(Cell) / sizeof(int));
	cell_count = _data[5];
	FAIL_IF(cell_count > max_cell_count);
	// The MIN keeps the shift within an int however large the level count is. 8 levels mean 1 << 7
	// = 128 leaves along a side.
	FAIL_IF(level_count < 1 || 1 << MIN(level_count - 1, 30) > MAX_SIZE);
	for (int axis = 0; axis < 3; ++axis) {
		dimensions[axis] = _data[2 + axis];
		// A power of two, because sizes are halved from mipmap to mipmap and must not leave a
		// remainder. An axis may be shorter than the tree's cube, but not longer.
		FAIL_IF(dimensions[axis] < 1 || dimensions[axis] > 1 << (level_count - 1) || !std::has_single_bit(uint32_t(dimensions[axis])));
	}
	// Points into the numbers that _data holds, so it is good only as long as _data is kept.
	cells = reinterpret_cast<const Cell *>(_data.ptr() + HEADER_SIZE);
	local_data.resize(cell_count);
	level_cells.resize(level_count);
	const int corner[3] = {};
	// Starts with the root. Without any cells this fails, too.
	FAIL_IF(!_place_cell(0, 0, corner));

	// A block covers 4x4 texels, so both sides need at least four. _make_mipmaps sizes its memory
	// by this, so it has to be known before.
	_is_compressed = p_compress && dimensions[0] >= 4 && dimensions[1] >= 4;
	_make_mipmaps();
	if (_is_compressed) {
		_make_blocks();
	}
}

// With all that is below it. False when the cells are no tree, or lie outside of the probe.
bool GIProbeVoxels::_place_cell(uint32_t p_cell, int p_level, const int p_corner[3]) {
	// A cell that is met twice ends the walk, so neither loops nor shared children get through.
	if (p_cell >= cell_count || local_data[p_cell].is_placed) {
		return false;
	}
	const int last_level = level_cells.size() - 1;
	LocalData &data = local_data[p_cell];
	data.is_placed = true;
	for (int axis = 0; axis < 3; ++axis) {
		if (p_corner[axis] >= dimensions[axis]) {
			return false;
		}
		// The corner is counted in leaves, the position in cells of this level: two levels above
		// the leaves, corner 12 is at 12 >> 2 = 3.
		data.pos[axis] = uint16_t(p_corner[axis] >> (last_level - p_level));
	}
	level_cells[p_level].push_back(p_cell);
	const Cell &cell = cells[p_cell];
	if (p_level == last_level) {
		// The lowest byte scales the three colour bytes above it, with 255 standing for 8. White
		// at full strength thus gives 8 * 1024 = 8192. This is the leaf's own glow, and lights are
		// added on top, so it must not be reset.
		const real_t intensity = get_byte(cell.emission, 0) / 255 * 8;
		for (int i = 0; i < 3; ++i) {
			data.energy[i] = truncate(get_byte(cell.emission, 24 - 8 * i) / 255 * intensity * ONE);
		}
		return true;
	}
	// The side of a child in leaves: below the root of a tree with 5 levels, 1 << 3 = 8.
	const int half = 1 << (last_level - p_level - 1);
	for (int i = 0; i < 8; ++i) {
		// Bit 0 of the child's number goes along x, bit 1 along y and bit 2 along z: child 5 is
		// shifted in x and z. _find_leaf counts on the same order.
		const int corner[3] = { p_corner[0] + half * (i & 1), p_corner[1] + half * (i >> 1 & 1), p_corner[2] + half * (i >> 2) };
		if (cell.children[i] != NO_CELL && !_place_cell(cell.children[i], p_level + 1, corner)) {
			return false;
		}
	}
	return true;
}

// Down to a single texel, or a single block, on the shortest side.
void GIProbeVoxels::_make_mipmaps() {
	const int min_size = _is_compressed ? 4 : 1;
	for (uint32_t i = 0; i < level_cells.size(); ++i) {
		const int width = dimensions[0] >> i;
		const int height = dimensions[1] >> i;
		const int depth = dimensions[2] >> i;
		mipmaps.push_back(LocalVector<uint8_t>());
		// Four bytes a texel, or one when compressed, as a block of 16 texels takes 16 bytes:
		// 16x16x16 needs 16384 or 4096.
		mipmaps[i].resize(uint32_t(width * height * depth * 4 / min_size));
		// Checked after the level was added, so the smallest one is included. 64x32x64 gets 6
		// mipmaps, or 4 when compressed, where 32 goes down to 4.
		if (width <= min_size || height <= min_size || depth <= min_size) {
			break;
		}
	}
}

void GIProbeVoxels::_make_blocks() {
	s3tc_blocks.resize(mipmaps.size());
	for (uint32_t mipmap = 0; mipmap < mipmaps.size(); ++mipmap) {
		const uint32_t row_size = dimensions[0] >> mipmap >> 2;
		const uint32_t row_count = dimensions[1] >> mipmap >> 2;
		Map<uint32_t, CompBlockS3TC> blocks;
		// Mipmaps count from the leaves, levels from the root, hence the subtraction.
		for (const uint32_t cell : level_cells[level_cells.size() - 1 - mipmap]) {
			// The key is the block's number in the mipmap, with z not grouped: position (5, 9, 1)
			// in a mipmap of 16x16 is block 1 + 4 * (2 + 4 * 1) = 25.
			const uint16_t *pos = local_data[cell].pos;
			// No two cells share a place, so there are sixteen at most.
			CompBlockS3TC &block = blocks[(pos[0] >> 2) + row_size * ((pos[1] >> 2) + row_count * pos[2])];
			block.sources[block.source_count++] = cell;
		}
		for (auto &[offset, block] : blocks) {
			block.offset = offset;
			// Light doesn't change alpha, so it is worked out once here, and _write_block just
			// copies it.
			_make_alpha(block);
			s3tc_blocks[mipmap].push_back(block);
		}
	}
}

// The highest and the lowest value, and for each texel a code of three bits for a step between them.
void GIProbeVoxels::_make_alpha(CompBlockS3TC &r_block) const {
	int alphas[16] = {};
	int highest = 0;
	// Texels without a cell have an alpha of 0, so the lowest is 0 unless the block is full.
	int lowest = r_block.source_count == 16 ? 255 : 0;
	for (uint32_t i = 0; i < r_block.source_count; ++i) {
		const uint32_t cell = r_block.sources[i];
		const int alpha = cells[cell].get_alpha();
		alphas[(local_data[cell].pos[1] & 3) * 4 + (local_data[cell].pos[0] & 3)] = alpha;
		highest = MAX(highest, alpha);
		lowest = MIN(lowest, alpha);
	}
	r_block.alpha[0] = uint8_t(highest);
	r_block.alpha[1] = uint8_t(lowest);
	// With a single value there are no steps, and the division below would be by 0.
	if (highest == lowest) {
		return;
	}
	uint64_t codes = 0;
	for (int i = 0; i < 16; ++i) {
		// Steps down from the highest, rounded. The format gives code 0 to the highest, 1 to the
		// lowest and 2 to 7 to what lies between: for 100 between 200 and 60, 40 * 7 / 140 = 2, so
		// it is 5 steps down and has code 6.
		const int down = 7 - int((alphas[i] - lowest) * 7.0 / (highest - lowest) + 0.5);
		const uint64_t code = down == 0 ? 0 : down == 7 ? 1 : down + 1;
		codes |= code << (3 * i);
	}
	// Sixteen codes of three bits are 48 bits, stored lowest byte first.
	for (int i = 0; i < 6; ++i) {
		r_block.alpha[2 + i] = uint8_t(codes >> (8 * i));
	}
}

bool GIProbeVoxels::has_changed_lights() const {
	if (light_cache.size() != pending_light_cache.size()) {
		return true;
	}
	// As the sizes are equal, looking from one side is enough: if all pending lights are known
	// unchanged, no old one can be left over.
	for (const auto &[light, cache] : pending_light_cache) {
		const auto *known = light_cache.find(light);
		if (!known || !(known->value() == cache)) {
			return true;
		}
	}
	return false;
}

void GIProbeVoxels::relight(const std::atomic<bool> *p_stop) {
	// Passes over lights that are the same in both maps. A changed light is in both with different
	// values, so it is taken away with the old ones and added with the new. Invisible lights were
	// never added and so aren't taken away. p_stop may be null.
	const auto apply_others = [this, p_stop](const Map<RID, LightCache> &p_lights, const Map<RID, LightCache> &p_same, int p_sign) {
		for (const auto &[light, cache] : p_lights) {
			if (p_stop && *p_stop) {
				return;
			}
			const auto *same = p_same.find(light);
			if (cache.visible && !(same && same->value() == cache)) {
				_apply_gi_probe_light(cache, p_sign);
			}
		}
	};
	apply_others(light_cache, pending_light_cache, -1);
	apply_others(pending_light_cache, light_cache, 1);
	// Only now, since taking away needs the values with which a light was added.
	light_cache = pending_light_cache;
	_average_gi_probe_levels();
	if (_is_compressed) {
		_write_blocks();
	} else {
		_write_texels();
	}
}

uint32_t GIProbeVoxels::_find_leaf(const Vector3 &p_point) const {
	const int x = int(std::floor(p_point.x));
	const int y = int(std::floor(p_point.y));
	const int z = int(std::floor(p_point.z));
	const int last_level = level_cells.size() - 1;
	// Numbers below 0 have all high bits, so they are outside, too.
	if ((x | y | z) >> last_level != 0) {
		return NO_CELL;
	}
	// Each bit of the position, from the highest, picks a child: with 3 levels below the root, x =
	// 5 goes right, left, right. A missing child ends the way with NO_CELL.
	uint32_t cell = 0;
	for (int bit = last_level - 1; bit >= 0 && cell != NO_CELL; --bit) {
		cell = cells[cell].children[(x >> bit & 1) | (y >> bit & 1) << 1 | (z >> bit & 1) << 2];
	}
	return cell;
}

// Lets the way begin no farther than a cell before the probe.
void GIProbeVoxels::_clip_to_box(Vector3 &r_from, const Vector3 &p_to, const Vector3 &p_direction) const {
	for (int axis = 0; axis < 3; ++axis) {
		// Along this axis the way hardly moves, and the division would have next to nothing below
		// the line.
		if (std::abs(p_direction[axis]) < 1e-10) {
			continue;
		}
		// The side where the way comes in, one cell outside: from -11 to 9 the border is -1, which
		// is (-1 + 11) / 20 = 0.5 of the way. A weight outside of 0 to 1 means that the start is
		// already past the border or the end lies before it, and nothing moves.
		const real_t border = p_direction[axis] < 0 ? dimensions[axis] + 1 : -1;
		const real_t weight = (border - r_from[axis]) / (p_to[axis] - r_from[axis]);
		if (weight > 0 && weight < 1) {
			r_from = r_from.linear_interpolate(p_to, weight);
		}
	}
}

// Whether the leaf is the first thing on the way.
bool GIProbeVoxels::_is_reached(uint32_t p_leaf, Vector3 p_from, const Vector3 &p_direction, real_t p_distance, real_t p_step) const {
	// Goes on for one step past the target, in case rounding has left the last point just short of
	// the leaf.
	for (; p_distance > -p_step; p_distance -= p_step) {
		const uint32_t cell = _find_leaf(p_from);
		if (cell != NO_CELL) {
			// The first occupied leaf decides: any other one than the target throws its shadow on
			// it.
			return cell == p_leaf;
		}
		p_from += p_direction * p_step;
	}
	return false;
}

// The distance from one layer of cells to the next.
static real_t get_cell_step_length(const Vector3 &p_direction) {
	// One step moves by exactly one cell along the longest axis: for (0.6, 0.8, 0) it is 1 / 0.8 =
	// 1.25.
	const Vector3 size = p_direction.abs();
	return 1 / size[size.max_axis()];
}

// On the side of the cell that looks that way.
static Vector3 get_target(const uint16_t p_pos[3], const Vector3 &p_towards) {
	Vector3 target;
	for (int axis = 0; axis < 3; ++axis) {
		// From the middle almost to the side, but still inside, so that _find_leaf finds this very
		// cell: position 3 gives 3.97 or 3.03.
		target[axis] = real_t(p_pos[axis] + 0.5 + (p_towards[axis] < 0 ? -0.47 : 0.47));
	}
	return target;
}

// Below this cosine a surface looks away from the light.
static constexpr real_t MIN_COSINE = 0.001;

// The part of the light that the leaf gets; 0 in the shadow of others.
real_t GIProbeVoxels::_get_sunlight(uint32_t p_leaf, const LightCache &p_light) const {
	const Vector3 direction = -p_light.transform.basis.get_axis(2).normalized();
	const real_t cosine = -get_normal(cells[p_leaf].normal).dot(direction);
	// Asked this way round so that a result that is no number ends here, too.
	if (!(cosine >= MIN_COSINE)) {
		return 0;
	}
	const Vector3 target = get_target(local_data[p_leaf].pos, -direction);
	// Farther back than the probe's diagonal, so the start is outside and no leaf that could throw
	// a shadow is left out.
	Vector3 from = target - direction * (Vector3(dimensions[0], dimensions[1], dimensions[2]).length() * real_t(1.1));
	_clip_to_box(from, target, direction);
	const real_t step = get_cell_step_length(direction);
	real_t distance = from.distance_to(target);
	// Rounded up to whole steps, so that the last one lands on the target: 7.3 with steps of 1.25
	// becomes 7.5, which is 6 steps.
	distance += step - std::fmod(distance, step);
	return _is_reached(p_leaf, target - direction * distance, direction, distance, step) ? cosine : 0;
}

real_t GIProbeVoxels::_get_lamplight(uint32_t p_leaf, const LightCache &p_light) const {
	const uint16_t *pos = local_data[p_leaf].pos;
	const Vector3 &origin = p_light.transform.origin;
	const Vector3 axis = p_light.transform.basis.get_axis(2);
	const Vector3 target = get_target(pos, origin - Vector3(pos[0] + 0.5, pos[1] + 0.5, pos[2] + 0.5));
	const Vector3 direction = (target - origin).normalized();
	real_t light = -get_normal(cells[p_leaf].normal).dot(direction);
	if (!(light >= MIN_COSINE)) {
		return 0;
	}
	const real_t step = get_cell_step_length(direction);
	// The scale of the light's transform stretches its range.
	const real_t range = p_light.range * axis.length();
	// One step more than the distance. Leaving beyond the range keeps the base of the power below
	// from being negative.
	const real_t reach = origin.distance_to(target) + step;
	if (!(reach <= range)) {
		return 0;
	}
	// A reach of 5 in a range of 20 leaves 0.75 with an attenuation of 1, and 0.5625 with 2.
	light *= std::pow(1 - reach / range, p_light.attenuation);
	if (p_light.type == VisualServer::LIGHT_SPOT) {
		// Rounding may push the cosine a little past 1, where acos has no answer.
		const real_t cosine = CLAMP(direction.dot(-axis.normalized()), real_t(-1), real_t(1));
		const real_t angle = std::acos(cosine) * real_t(180 / Math_PI);
		if (!(angle <= p_light.spot_angle)) {
			return 0;
		}
		// Fades from the middle of the cone to its edge: 15 of 45 degrees leave two thirds when
		// the attenuation is 1.
		light *= std::pow(1 - angle / p_light.spot_angle, p_light.spot_attenuation);
	}
	Vector3 from = origin;
	_clip_to_box(from, target, direction);
	real_t distance = from.distance_to(target);
	// From so far away that numbers are too coarse to say where it enters.
	if (distance > 4 * MAX_SIZE) {
		return 0;
	}
	// Rounded down, unlike for sunlight, so that the way doesn't begin behind the lamp: 7.3 with
	// steps of 1.25 becomes 6.25.
	distance -= std::fmod(distance, step);
	return _is_reached(p_leaf, target - direction * distance, direction, distance, step) ? light : 0;
}

// The same light always gives the same numbers: taking it away leaves nothing behind.
void GIProbeVoxels::_apply_gi_probe_light(const LightCache &p_light, int p_sign) {
	const float colors[3] = { p_light.color.r, p_light.color.g, p_light.color.b };
	float energy[3];
	for (int i = 0; i < 3; ++i) {
		energy[i] = float(truncate(p_light.energy * colors[i] * double(ONE)));
	}
	for (const uint32_t leaf : level_cells[level_cells.size() - 1]) {
		const real_t light = p_light.type == VisualServer::LIGHT_DIRECTIONAL ? _get_sunlight(leaf, p_light) : _get_lamplight(leaf, p_light);
		if (light != 0) {
			for (int i = 0; i < 3; ++i) {
				// As unsigned numbers, which may overflow and come back.
				const uint32_t change = uint32_t(truncate(energy[i] * light * get_byte(cells[leaf].albedo, 16 - 8 * i) / 255.0));
				// The change is truncated before its sign is applied, so adding and taking away
				// use one number: an energy of 1024, half the light and a full albedo make 512
				// both times.
				local_data[leaf].energy[i] = int(uint32_t(local_data[leaf].energy[i]) + (p_sign < 0 ? -change : change));
			}
		}
	}
}

// From the leaves up. Propagation is how little the empty cells among the children count.
void GIProbeVoxels::_average_gi_probe_levels() {
	// Begins just above the leaves, as each level needs the finished energy of the one below.
	for (int level = int(level_cells.size()) - 2; level >= 0; --level) {
		for (const uint32_t cell : level_cells[level]) {
			double sums[3] = {};
			int count = 0;
			for (const uint32_t child : cells[cell].children) {
				if (child != NO_CELL) {
					++count;
					for (int i = 0; i < 3; ++i) {
						sums[i] += local_data[child].energy[i];
					}
				}
			}
			// With 2 children, a propagation of 0 divides by 8, one of 1 by 2, and 0.5 by 5.
			// Without children and with 1 it is 0 / 0, which truncate() turns into 0.
			const double divisor = 8 + (count - 8) * double(propagation);
			for (int i = 0; i < 3; ++i) {
				local_data[cell].energy[i] = truncate(std::round(sums[i] / divisor));
			}
		}
	}
}

void GIProbeVoxels::_write_texels() {
	for (uint32_t mipmap = 0; mipmap < mipmaps.size(); ++mipmap) {
		const int width = dimensions[0] >> mipmap;
		const int height = dimensions[1] >> mipmap;
		for (const uint32_t cell : level_cells[level_cells.size() - 1 - mipmap]) {
			const LocalData &data = local_data[cell];
			uint8_t *texel = &mipmaps[mipmap][uint32_t((data.pos[2] * height + data.pos[1]) * width + data.pos[0]) * 4];
			for (int i = 0; i < 3; ++i) {
				// An energy of 1024 is 256 after the shift and is cut to 255; with a dynamic range
				// of 2 it becomes 128. Negative energy becomes 0.
				texel[i] = uint8_t(CLAMP(data.energy[i] / dynamic_range >> 2, 0, 255));
			}
			texel[3] = cells[cell].get_alpha();
		}
	}
}

void GIProbeVoxels::_write_blocks() {
	for (uint32_t mipmap = 0; mipmap < mipmaps.size(); ++mipmap) {
		for (const CompBlockS3TC &block : s3tc_blocks[mipmap]) {
			_write_block(block, &mipmaps[mipmap][block.offset * 16]);
		}
	}
}

// Five, six and five bits.
static uint16_t pack_color(const Vector3 &p_color) {
	const int red = int(CLAMP(p_color.x * 31, real_t(0), real_t(31)));
	const int green = int(CLAMP(p_color.y * 63, real_t(0), real_t(63)));
	const int blue = int(CLAMP(p_color.z * 31, real_t(0), real_t(31)));
	return uint16_t(red << 11 | green << 5 | blue);
}

// Two colours, and for each texel a code of two bits for a step between them.
void GIProbeVoxels::_write_block(const CompBlockS3TC &p_block, uint8_t *r_bytes) const {
	Vector3 colors[16];
	Vector3 sum;
	for (uint32_t i = 0; i < p_block.source_count; ++i) {
		const int *energy = local_data[p_block.sources[i]].energy;
		// Scaled so that the brightest colour the dynamic range allows is 1.
		colors[i] = Vector3(MAX(energy[0], 0), MAX(energy[1], 0), MAX(energy[2], 0)) / real_t(dynamic_range * double(ONE));
		sum += colors[i];
	}
	Vector3 begin;
	Vector3 end;
	real_t span = 0;
	if (p_block.source_count == 16) {
		// In a full block, the two colours farthest apart become the ends.
		begin = end = colors[0];
		for (int i = 0; i < 16; ++i) {
			for (int j = i + 1; j < 16; ++j) {
				const real_t distance = colors[i].distance_squared_to(colors[j]);
				if (distance > span) {
					span = distance;
					begin = colors[i];
					end = colors[j];
				}
			}
		}
		span = std::sqrt(span);
	} else {
		// Empty texels are black, so one end has to be.
		const Vector3 direction = sum.normalized();
		// The other end lies in the direction of the summed colour, as far out as the farthest
		// cell reaches along it.
		for (uint32_t i = 0; i < p_block.source_count; ++i) {
			span = MAX(span, colors[i].dot(direction));
		}
		end = direction * span;
	}
	uint16_t packed_begin = pack_color(begin);
	uint16_t packed_end = pack_color(end);
	// The other order would mean three steps and a hole.
	if (packed_end > packed_begin) {
		SWAP(begin, end);
		SWAP(packed_begin, packed_end);
	}

	// From step to code: the format has 0 for the first colour, 1 for the second, and 2 and 3 for
	// the thirds between.
	static constexpr uint32_t CODES[4] = { 0, 2, 3, 1 };
	// Code 1 for all sixteen texels. In a block with gaps black has become the second colour by
	// now, so texels without a cell stay black.
	uint32_t codes = 0x55555555;
	const Vector3 direction = (end - begin).normalized();
	for (uint32_t i = 0; i < p_block.source_count; ++i) {
		const uint16_t *pos = local_data[p_block.sources[i]].pos;
		// How far along the line between the ends, in thirds and rounded: 0.4 gives 1.2, so step 1
		// and code 2. When all colours are equal the span is 0, and dividing by it has to be
		// avoided.
		const int step = span > 0 ? int(CLAMP((colors[i] - begin).dot(direction) / span * 3 + real_t(0.5), real_t(0), real_t(3))) : 0;
		const int shift = 2 * ((pos[1] & 3) * 4 + (pos[0] & 3));
		codes = (codes & ~(3u << shift)) | CODES[step] << shift;
	}
	// Eight bytes of alpha, two for each colour and four of codes make the 16 by which
	// _write_blocks moves on.
	memcpy(r_bytes, p_block.alpha, 8);
	memcpy(r_bytes + 8, &packed_begin, 2);
	memcpy(r_bytes + 10, &packed_end, 2);
	memcpy(r_bytes + 12, &codes, 4);
}
