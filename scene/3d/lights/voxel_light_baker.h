// Makes an octree of cells from the triangles in a box: what colour the surfaces in each cell have, how they shine and where they look;
// and, if asked for, which light reaches them. GI probes and lightmaps are baked with it.
//
//	VoxelLightBaker baker;
//	baker.start_bake(8, box);                      the longest side gets 2 ^ (8 - 1) cells
//	baker.add_mesh(place, mesh, materials, override);
//	baker.start_light_bake(1);                     only for `create_capture_data` and DEBUG_LIGHT; no meshes after that
//	baker.add_omni_light(...);
//	baker.finish_bake();
//	baker.create_gi_data();
//
// Made for one bake, on one thread. Places are those of the box; cells are counted from its lowest corner.
//
// Sources: voxel_light_baker.cpp, voxel_light_baker_light.cpp, voxel_light_baker_outputs.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "scene/materials/material.h"
#include "scene/meshes/mesh.h"
#include "servers/visual/baked_cells.h"

class MultiMesh;
class Texture;

class VoxelLightBaker {
public:
	enum DebugMode : int {
		DEBUG_ALBEDO,
		DEBUG_LIGHT,
	};

private:
	// A surface is sampled at so many places on a side of a cell.
	static constexpr int color_scan_width = 4;
	static constexpr int material_texture_size = 128;
	static constexpr uint32_t NO_CELL = NO_BAKED_CELL;

	struct Cell {
		// Bits 0, 1 and 2 of the place: the upper half in X, Y and Z.
		uint32_t children[8] = { NO_CELL, NO_CELL, NO_CELL, NO_CELL, NO_CELL, NO_CELL, NO_CELL, NO_CELL };
		// Sums while faces are added, then means. Only the last level has albedo and normal then.
		Vector3 albedo;
		Vector3 emission;
		Vector3 normal;
		float coverage = 0;
		int level = 0;
	};

	// What a cell sends and gets to -X, +X, -Y, +Y, -Z and +Z.
	struct Light {
		int x = 0, y = 0, z = 0;
		Vector3 reflected[6];
		Vector3 direct[6];
		// -1 ends the list.
		int next_leaf = 0;
	};

	// Rows of texels, or a single one for all.
	struct MaterialCache {
		Vector<Color> albedo;
		Vector<Color> emission;
	};

	// What all boxes that a triangle is compared with have in common.
	struct Face {
		Vector3 vertices[3];
		Vector3 edges[3];
		Vector3 lowest, highest;
		Vector3 cross;
		Plane plane;
		Vector3 normals[3];
		Vector2 uvs[3];

		explicit Face(const Vector3 p_vertices[3]);
		bool triangle_box_overlap(const Vector3 &p_center, const Vector3 &p_half) const;
		void get_attributes(const Vector3 &p_point, Vector2 &r_uv, Vector3 &r_normal) const;
	};

	LocalVector<Cell> bake_cells;
	// One for each cell, or none.
	LocalVector<Light> bake_light;
	int cell_subdiv = 0;
	int leaf_list_head = -1;
	int leaf_count = 0;
	Map<Ref<Material>, MaterialCache> material_cache;
	AABB requested_bounds;
	// Widened to a cube.
	AABB cube_bounds;
	int axis_cells[3] = {};
	Transform to_cell_xform;
	float cell_size = 0;
	float propagation = 0.85f;

	int _get_cube_size() const { return 1 << (cell_subdiv - 1); }
	static Vector3 _get_center(const AABB &p_box) { return p_box.position + p_box.size / 2; }
	static AABB _get_child_box(const AABB &p_box, int p_child);
	const MaterialCache &_material_entry(const Ref<Material> &p_material);
	static Vector<Color> _bake_material_texture(const Ref<Texture> &p_texture, const Color &p_multiply, const Color &p_add);
	void _voxelize_face(
			uint32_t p_cell, int p_level, const int p_corner[3], const Face &p_face, const MaterialCache &p_entry, const AABB &p_box);
	void _color_cell(Cell &r_cell, const Face &p_face, const MaterialCache &p_entry, const AABB &p_box) const;
	void _fix_up_cells(uint32_t p_cell, int p_level);

	uint32_t _cell_at(const Vector3 &p_point) const;
	void _ensure_light_records();
	void _link_light_records(uint32_t p_cell, int p_level, int p_x, int p_y, int p_z);
	static float _axis_step(const Vector3 &p_direction);
	bool _is_reached(uint32_t p_leaf, const Vector3 &p_target, const Vector3 &p_direction, double p_step_count, float p_step) const;
	void _light_leaf(uint32_t p_leaf, const Vector3 &p_energy, float p_attenuation, const Vector3 &p_direction, bool p_direct);
	struct Lamp;
	void _add_lamp(const Lamp &p_lamp);

	Color _get_debug_color(uint32_t p_cell, DebugMode p_mode) const;
	void _add_debug_cells(uint32_t p_cell, int p_level, const AABB &p_box, MultiMesh *r_multimesh, int &r_index, DebugMode p_mode) const;

public:
	// `p_subdiv` is the number of levels, 2 or more. Sides may be negative.
	void start_bake(int p_subdiv, const AABB &p_bounds);
	// Materials are those of the override, of the list, or of the mesh; whichever there is first.
	void add_mesh(const Transform &p_xform, const Ref<Mesh> &p_mesh, const Vector<Ref<Material>> &p_materials,
			const Ref<Material> &p_override_material);

	// How much of the light of its parts a cell keeps that has but a few: from 0 to 1.
	void start_light_bake(float p_propagation);
	// In the direction in which the light travels. All lights: `p_direct` for those that aren't there when the game runs.
	void add_directional_light(const Vector3 &p_direction, const Color &p_color, float p_energy, float p_indirect_energy, bool p_direct);
	void add_omni_light(const Vector3 &p_position, const Color &p_color, float p_energy, float p_indirect_energy, float p_radius,
			float p_attenuation, bool p_direct);
	// Shines against the axis. The angle, in degrees, is that from the middle to the edge.
	void add_spot_light(const Vector3 &p_position, const Vector3 &p_axis, const Color &p_color, float p_energy, float p_indirect_energy,
			float p_radius, float p_attenuation, float p_spot_angle, float p_spot_attenuation, bool p_direct);

	void finish_bake();

	// For the rendering server: a GI probe's data, and the cells of the upper levels for a lightmap's capture.
	PoolVector<int> create_gi_data() const;
	PoolVector<uint8_t> create_capture_data(int p_subdiv) const;
	// A cube for each cell of the last level.
	Ref<MultiMesh> create_debug_multimesh(DebugMode p_mode) const;
	float get_cell_size() const { return cell_size; }
	Transform get_to_cell_xform() const { return to_cell_xform; }
};
