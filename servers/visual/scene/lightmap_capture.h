// The baked light around a point: what geometry without a lightmap of its own gets from a lightmap capture.
#pragma once

#include "core/containers/pool_vector.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"

// For one capture, as long as its cells don't change.
class LightmapCaptureSampler {
public:
	static constexpr int DIRECTION_COUNT = 12;

private:
	using Cell = RasterizerStorage::LightmapCaptureOctree;

	// As in `Color`, before it is multiplied by the energy.
	struct Light {
		Vector3 color;
		real_t alpha = 0;

		Light lerp(const Light &p_to, real_t p_weight) const {
			return { color.linear_interpolate(p_to.color, p_weight), alpha + (p_to.alpha - alpha) * p_weight };
		}
	};

	PoolVector<Cell>::Read read;
	// Null when there are none that make sense.
	const Cell *_cells = nullptr;
	uint32_t cell_count = 0;
	// Cells on a side at the finest level, and the number of that level.
	int size = 0;
	int last_level = 0;
	float energy = 0;
	Transform to_cell;

	Light _get_cell_light(const int p_cell[3], int p_level, const real_t p_weights[6]) const;
	Light _get_light(const Vector3 &p_position, int p_level, const real_t p_weights[6]) const;
	Light _trace_cone(const Vector3 &p_from, const Vector3 &p_direction) const;

public:
	LightmapCaptureSampler(const RID &p_capture, const Transform &p_transform);

	bool is_valid() const { return _cells; }
	// Adds to `DIRECTION_COUNT` colours, each for the light from one direction.
	void add_light(const Vector3 &p_position, Color *r_light) const;
};
