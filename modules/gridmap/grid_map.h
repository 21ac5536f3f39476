// Places the items of a mesh library on a grid in space. Setting a cell costs the same in a map of any size: cells are grouped in cubic
// octants, a change marks its octant, and the next flush of the message queue builds the marked ones anew.
//
// An octant owns what the servers know of its cells: a multimesh for each item, a body with all shapes, the places to walk on, when there
// is a `Navigation` above the map. Baked meshes, one an octant, take the place of the multimeshes until a cell changes.
//
// Cells are numbered from -32768 to 32767 in each direction and repeat beyond that.
//
// Sources: grid_map.cpp (cells, places, settings), grid_map_octants.cpp (what an octant gives to the servers), grid_map_baked.cpp,
// grid_map_binding.cpp (what scripts see and files hold).
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/self_list.h"
#include "core/containers/set.h"
#include "core/object/queued_call.h"
#include "scene/3d/spatial.h"
#include "scene/meshes/mesh_library.h"

class Navigation;

class GridMap : public Spatial {
	OBJECT_CLASS(GridMap, Spatial);

public:
	enum {
		INVALID_CELL_ITEM = -1,
	};

private:
	// Of a cell, or of an octant. Everything is walked by z, then y, then x, with 0 before the numbers below it.
	struct IndexKey {
		int16_t x = 0;
		int16_t y = 0;
		int16_t z = 0;

		IndexKey(int p_x, int p_y, int p_z) : x(int16_t(p_x)), y(int16_t(p_y)), z(int16_t(p_z)) {}
		explicit IndexKey(uint64_t p_stored) : IndexKey(int(p_stored), int(p_stored >> 16), int(p_stored >> 32)) {}
		uint64_t to_stored() const { return uint64_t(uint16_t(x)) | uint64_t(uint16_t(y)) << 16 | uint64_t(uint16_t(z)) << 32; }
		bool operator<(const IndexKey &p_key) const { return to_stored() < p_key.to_stored(); }
		bool operator==(const IndexKey &p_key) const = default;
	};

	struct Cell {
		uint16_t item = 0;
		uint8_t orientation = 0;

		static constexpr int ORIENTATION_MASK = 31;
		Cell() = default;
		Cell(int p_item, int p_orientation) : item(uint16_t(p_item)), orientation(uint8_t(p_orientation & ORIENTATION_MASK)) {}
	};
	using CellMap = Map<IndexKey, Cell>;

	struct Octant {
		struct NavMesh {
			// -1 while no navigation knows it.
			int id = -1;
			Ref<NavigationMesh> mesh;
			// In the map's space.
			Transform transform;
		};
		struct MultimeshInstance {
			RID instance;
			RID multimesh;
		};

		Set<IndexKey> cells;
		LocalVector<MultimeshInstance> multimeshes;
		LocalVector<NavMesh> navmeshes;
		RID body;
		// Lines around the shapes, when these are shown.
		RID debug_mesh;
		RID debug_instance;
		SelfList<Octant> dirty_list{ this };
		IndexKey key{ 0, 0, 0 };
	};

	struct BakedMesh {
		Ref<Mesh> mesh;
		RID instance;
	};

	Ref<MeshLibrary> mesh_library;
	bool use_in_baked_light = false;
	Vector3 cell_size = Vector3(2, 2, 2);
	int octant_size = 8;
	bool center_x = true;
	bool center_y = true;
	bool center_z = true;
	float cell_scale = 1;
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;
	// Kept for tools; nothing is cut away in the player.
	bool clip_enabled = false;
	bool clip_above = true;
	int clip_floor = 0;
	Vector3::Axis clip_axis = Vector3::AXIS_Z;

	CellMap cell_map;
	SelfList<Octant>::List dirty_octants;
	// Destroyed before the list that they may be in.
	Map<IndexKey, Octant> octant_map;
	QueuedCall octants_update;
	Vector<BakedMesh> baked_meshes;
	// Above the map, or null; only while it is in a world.
	Navigation *navigation_node = nullptr;
	Transform last_global_transform;

	// Cells.
	static bool _is_in_range(int p_x, int p_y, int p_z);
	IndexKey _to_octant(const IndexKey &p_cell) const;
	Vector3 _get_centering() const;
	Transform _get_cell_transform(const IndexKey &p_key, const Cell &p_cell) const;
	// The mesh that a cell shows, if any.
	Ref<Mesh> _get_cell_mesh(const Cell &p_cell) const;
	void _add_cell(const IndexKey &p_key, const Cell &p_cell);
	template <typename T>
	void _set_and_update(T &r_setting, const T &p_value) {
		r_setting = p_value;
		_mark_all_dirty();
	}

	// Octants.
	Octant &_add_octant(const IndexKey &p_key);
	void _remove_octant(Octant &r_octant);
	void _remove_all_octants();
	void _mark_dirty(Octant &r_octant);
	void _mark_all_dirty();
	void _octant_update(Octant &r_octant);
	void _add_debug_lines(const Octant &p_octant, const PoolVector<Vector3> &p_vertices);
	void _free_content(Octant &r_octant);
	void _place_instance(const RID &p_instance) const;
	void _octant_enter_world(Octant &r_octant);
	void _octant_exit_world(Octant &r_octant);
	void _octant_transform(const Octant &p_octant);
	void _register_navigation(Octant &r_octant);
	void _unregister_navigation(Octant &r_octant);
	void _enter_world();
	void _exit_world();
	void _apply_transform();
	void _apply_visibility();
	void _apply_collision_layers();
	void _set_layer_bit(uint32_t &r_layers, int p_bit, bool p_value);

	// Baked meshes.
	void _add_baked_mesh(const Ref<Mesh> &p_mesh);
	void _free_baked_meshes();

	void _restore_cells(const PoolVector<int> &p_cells);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	GridMap();
	~GridMap() override;

	// An item below 0 empties the cell. The orientation is one of the 24 that `Basis::set_orthogonal_index` knows.
	void set_cell_item(int p_x, int p_y, int p_z, int p_item, int p_orientation = 0);
	// `INVALID_CELL_ITEM` for an empty cell.
	int get_cell_item(int p_x, int p_y, int p_z) const;
	int get_cell_item_orientation(int p_x, int p_y, int p_z) const;
	void clear();
	Array get_used_cells() const;
	// Places are in the map's own space.
	Vector3 world_to_map(const Vector3 &p_position) const;
	Vector3 map_to_world(int p_x, int p_y, int p_z) const;
	// A transform, its mesh, the next transform …
	Array get_meshes() const;

	void set_mesh_library(const Ref<MeshLibrary> &p_library);
	Ref<MeshLibrary> get_mesh_library() const { return mesh_library; }
	// The library calls this.
	void resource_changed(const Ref<Resource> &p_resource);
	void set_cell_size(const Vector3 &p_size);
	Vector3 get_cell_size() const { return cell_size; }
	void set_cell_scale(float p_scale) { _set_and_update(cell_scale, p_scale); }
	float get_cell_scale() const { return cell_scale; }
	void set_octant_size(int p_size);
	int get_octant_size() const { return octant_size; }
	void set_center_x(bool p_enable) { _set_and_update(center_x, p_enable); }
	bool get_center_x() const { return center_x; }
	void set_center_y(bool p_enable) { _set_and_update(center_y, p_enable); }
	bool get_center_y() const { return center_y; }
	void set_center_z(bool p_enable) { _set_and_update(center_z, p_enable); }
	bool get_center_z() const { return center_z; }
	void set_clip(bool p_enabled, bool p_clip_above = true, int p_floor = 0, Vector3::Axis p_axis = Vector3::AXIS_X);

	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_layer_bit(int p_bit, bool p_value) { _set_layer_bit(collision_layer, p_bit, p_value); }
	bool get_collision_layer_bit(int p_bit) const { return collision_layer >> (p_bit & 31) & 1; }
	void set_collision_mask_bit(int p_bit, bool p_value) { _set_layer_bit(collision_mask, p_bit, p_value); }
	bool get_collision_mask_bit(int p_bit) const { return collision_mask >> (p_bit & 31) & 1; }

	// One mesh for each octant, with a surface for each material. Baking again adds a second set.
	void make_baked_meshes(bool p_gen_lightmap_uv = false, float p_lightmap_uv_texel_size = 0.1f);
	void clear_baked_meshes();
	void set_use_in_baked_light(bool p_use) { use_in_baked_light = p_use; }
	bool get_use_in_baked_light() const { return use_in_baked_light; }
	// A mesh, its transform, the next mesh …; bakes them when there are none.
	Array get_bake_meshes();
	RID get_bake_mesh_instance(int p_idx) const;

	void _update_octants_callback();
};
