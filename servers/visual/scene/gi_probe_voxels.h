// The light in a GI probe: an octree of cells that were baked from what stands there, each with the energy that lights send it now,
// and the pictures that the renderer's 3D texture is made of.
//
// Lights are added and taken away one by one. The numbers are whole, so that nothing stays behind. `GIProbeBaker` does that on a thread
// of its own; `stage` says whose turn it is, and nobody else touches the rest meanwhile.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/pool_vector.h"
#include "core/containers/rid.h"
#include "core/math/color.h"
#include "core/math/transform.h"
#include "servers/visual/baked_cells.h"
#include "servers/visual/visual_server.h"

#include <atomic>

class GIProbeVoxels {
public:
	enum GIProbeStage : int {
		// The scene's thread looks for lights that changed.
		GI_PROBE_IDLE,
		GI_PROBE_BAKING,
		// The renderer has yet to get the new pictures.
		GI_PROBE_UPLOAD,
	};

	// All of a light that the cells show. Transforms are those of cells.
	struct LightCache {
		VisualServer::LightType type = VisualServer::LIGHT_DIRECTIONAL;
		Transform transform;
		Color color;
		float energy = 1;
		float range = 1;
		float attenuation = 1;
		float spot_angle = 1;
		float spot_attenuation = 1;
		bool visible = true;

		bool operator==(const LightCache &) const = default;
	};

private:
	static constexpr uint32_t NO_CELL = NO_BAKED_CELL;
	static constexpr int HEADER_SIZE = GIProbeCell::HEADER_SIZE;
	// Of the finest cells on a side. Files don't decide how much memory a texture takes.
	static constexpr int MAX_SIZE = 512;

	using Cell = GIProbeCell;

	struct LocalData {
		// Among the cells of its level.
		uint16_t pos[3];
		bool is_placed = false;
		// Red, green and blue; 1024 is 1.
		int energy[3];
	};

	// A block of 4 x 4 texels, compressed. Its transparency never changes.
	struct CompBlockS3TC {
		uint32_t offset = 0;
		uint32_t source_count = 0;
		uint32_t sources[16];
		uint8_t alpha[8] = {};
	};

	PoolVector<int> cell_data;
	PoolVector<int>::Read _data;
	const Cell *cells = nullptr;
	uint32_t cell_count = 0;
	LocalVector<LocalData> local_data;
	// The cells of each level. The last one has the finest, which are what light falls on.
	LocalVector<LocalVector<uint32_t>> level_cells;
	int dimensions[3] = {};
	LocalVector<LocalVector<uint8_t>> mipmaps;
	// Of each mipmap.
	LocalVector<LocalVector<CompBlockS3TC>> s3tc_blocks;
	bool _is_compressed = false;
	// What is in the cells.
	Map<RID, LightCache> light_cache;

	bool _place_cell(uint32_t p_cell, int p_level, const int p_corner[3]);
	void _make_mipmaps();
	void _make_blocks();
	void _make_alpha(CompBlockS3TC &r_block) const;

	uint32_t _find_leaf(const Vector3 &p_point) const;
	void _clip_to_box(Vector3 &r_from, const Vector3 &p_to, const Vector3 &p_direction) const;
	bool _is_reached(uint32_t p_leaf, Vector3 p_from, const Vector3 &p_direction, real_t p_distance, real_t p_step) const;
	real_t _get_sunlight(uint32_t p_leaf, const LightCache &p_light) const;
	real_t _get_lamplight(uint32_t p_leaf, const LightCache &p_light) const;
	void _apply_gi_probe_light(const LightCache &p_light, int p_sign);
	void _average_gi_probe_levels();
	void _write_texels();
	void _write_blocks();
	void _write_block(const CompBlockS3TC &p_block, uint8_t *r_bytes) const;

public:
	std::atomic<GIProbeStage> stage = GI_PROBE_IDLE;
	// What the next bake works from.
	Map<RID, LightCache> pending_light_cache;
	float propagation = 1;
	// The cells' energies are divided by it, so that bright ones keep their differences.
	int dynamic_range = 1;

	// Not valid when the data makes no sense. Probes that are too narrow for it aren't compressed.
	GIProbeVoxels(const PoolVector<int> &p_cell_data, bool p_compress);

	bool is_valid() const { return mipmaps.size() > 0; }
	bool is_compressed() const { return _is_compressed; }
	int get_size(int p_axis) const { return dimensions[p_axis]; }

	// Whether the pending lights differ from those in the cells.
	bool has_changed_lights() const;
	// Stops between two lights when it is told to, and is then good for nothing.
	void relight(const std::atomic<bool> *p_stop = nullptr);

	// The finest first. Compressed blocks, or bytes of red, green, blue and alpha.
	int get_mipmap_count() const { return mipmaps.size(); }
	const LocalVector<uint8_t> &get_mipmap(int p_mipmap) const { return mipmaps[p_mipmap]; }
};
