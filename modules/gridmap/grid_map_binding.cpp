/*
 * Turns the map into stored properties and back, and makes its methods known to scripts by name.
 * Cells and baked meshes go through `_set` and `_get` as the dynamic properties "data" and
 * "baked_meshes", while plain settings are bound to their setters and getters. Loading cells
 * rebuilds `cell_map` and the octants together; loading meshes only marks the octants that exist.
 */
#include "core/object/class_db.h"
#include "modules/gridmap/grid_map.h"

// How files hold the cells: three numbers each, the place's lower and upper half and the cell.
static constexpr int NUMBERS_PER_CELL = 3;

// Replaces all cells. The count of numbers must be a multiple of three, which `_set` checks, since
// the loop reads three at a time. An empty array leaves an empty map. Baked meshes are not
// touched, so those loaded earlier stay in use.
void GridMap::_restore_cells(const PoolVector<int> &p_cells) {
	cell_map.clear();
	_remove_all_octants();
	const PoolVector<int>::Read numbers = p_cells.read();
	for (int i = 0; i < p_cells.size(); i += NUMBERS_PER_CELL) {
		// The casts to `uint32_t` keep a negative lower half from filling the upper one with ones.
		// Cell (1, -1, 2) is stored as -65535 and 2: the lower half is 0xFFFF0001, with x in its
		// low 16 bits and y above, and the upper half holds z.
		const IndexKey key(uint64_t(uint32_t(numbers[i])) | uint64_t(uint32_t(numbers[i + 1])) << 32);
		// 196613 is 3 * 65536 + 5, so item 5 with orientation 3. The constructor of `Cell` cuts
		// the item to 16 bits and the orientation to 5.
		_add_cell(key, Cell(numbers[i + 2], numbers[i + 2] >> 16));
	}
}

bool GridMap::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "data") {
		const Dictionary data = p_value;
		if (const Variant *stored = data.getptr("cells")) {
			const PoolVector<int> cells = *stored;
			// Checked before anything is cleared, so an array of the wrong length leaves the
			// present cells as they are. A dictionary without "cells" also changes nothing, but
			// counts as handled.
			FAIL_IF_V(cells.size() % NUMBERS_PER_CELL, false);
			_restore_cells(cells);
		}
		return true;
	}
	if (p_name == "baked_meshes") {
		// The old instances are freed first, so the new array replaces the set instead of adding
		// to it. Null entries are skipped and move the later meshes down by one index.
		_free_baked_meshes();
		const Array meshes = p_value;
		for (int i = 0; i < meshes.size(); ++i) {
			const Ref<Mesh> mesh = meshes[i];
			CONTINUE_IF(mesh.is_null());
			_add_baked_mesh(mesh);
		}
		// Octants must be built anew because the vector may have become empty or filled: with
		// meshes they drop their multimeshes, without any they get them back.
		_mark_all_dirty();
		return true;
	}
	return false;
}

bool GridMap::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "data") {
		PoolVector<int> cells;
		FAIL_IF_V(cells.resize(cell_map.size() * NUMBERS_PER_CELL) != OK, false);
		int *number = cells.write().ptr();
		// Walks the map in key order, so the same cells give the same array whatever order they
		// were set in. The layout must match what `_restore_cells` reads.
		for (const auto &[key, cell] : cell_map) {
			const uint64_t place = key.to_stored();
			*number++ = int(uint32_t(place));
			*number++ = int(uint32_t(place >> 32));
			*number++ = cell.item | cell.orientation << 16;
		}
		Dictionary data;
		data["cells"] = cells;
		r_value = data;
		return true;
	}
	if (p_name == "baked_meshes") {
		Array meshes;
		for (const BakedMesh &baked : baked_meshes) {
			meshes.push_back(baked.mesh);
		}
		r_value = meshes;
		return true;
	}
	return false;
}

// Meshes come before the cells: those would be baked again.
void GridMap::_get_property_list(List<PropertyInfo> *p_list) const {
	// Listed only when there are some, so a map that was never baked stores no empty array. Both
	// properties have storage usage alone: they are saved, but not offered for editing.
	if (!baked_meshes.empty()) {
		p_list->push_back(PropertyInfo(Variant::ARRAY, "baked_meshes", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_STORAGE));
	}
	p_list->push_back(PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_STORAGE));
}

void GridMap::_bind_methods() {
	// The names here, and those of the properties below, are what scripts and saved scenes refer
	// to; renaming one breaks them even if the C++ side still builds. Defaults after the method
	// pointer belong to the last arguments.
	ClassDB::bind_method({ "set_collision_layer", "layer" }, &GridMap::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &GridMap::get_collision_layer);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &GridMap::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &GridMap::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &GridMap::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &GridMap::get_collision_mask_bit);
	ClassDB::bind_method({ "set_collision_layer_bit", "bit", "value" }, &GridMap::set_collision_layer_bit);
	ClassDB::bind_method({ "get_collision_layer_bit", "bit" }, &GridMap::get_collision_layer_bit);
	ClassDB::bind_method({ "set_mesh_library", "mesh_library" }, &GridMap::set_mesh_library);
	ClassDB::bind_method({ "get_mesh_library" }, &GridMap::get_mesh_library);
	ClassDB::bind_method({ "set_cell_size", "size" }, &GridMap::set_cell_size);
	ClassDB::bind_method({ "get_cell_size" }, &GridMap::get_cell_size);
	ClassDB::bind_method({ "set_cell_scale", "scale" }, &GridMap::set_cell_scale);
	ClassDB::bind_method({ "get_cell_scale" }, &GridMap::get_cell_scale);
	ClassDB::bind_method({ "set_octant_size", "size" }, &GridMap::set_octant_size);
	ClassDB::bind_method({ "get_octant_size" }, &GridMap::get_octant_size);
	ClassDB::bind_method({ "set_cell_item", "x", "y", "z", "item", "orientation" }, &GridMap::set_cell_item, 0);
	ClassDB::bind_method({ "get_cell_item", "x", "y", "z" }, &GridMap::get_cell_item);
	ClassDB::bind_method({ "get_cell_item_orientation", "x", "y", "z" }, &GridMap::get_cell_item_orientation);
	ClassDB::bind_method({ "world_to_map", "pos" }, &GridMap::world_to_map);
	ClassDB::bind_method({ "map_to_world", "x", "y", "z" }, &GridMap::map_to_world);
	// Has to stay bound under this exact name: `_mark_dirty` queues the call by its string.
	ClassDB::bind_method({ "_update_octants_callback" }, &GridMap::_update_octants_callback);
	ClassDB::bind_method({ "resource_changed", "resource" }, &GridMap::resource_changed);
	ClassDB::bind_method({ "set_center_x", "enable" }, &GridMap::set_center_x);
	ClassDB::bind_method({ "get_center_x" }, &GridMap::get_center_x);
	ClassDB::bind_method({ "set_center_y", "enable" }, &GridMap::set_center_y);
	ClassDB::bind_method({ "get_center_y" }, &GridMap::get_center_y);
	ClassDB::bind_method({ "set_center_z", "enable" }, &GridMap::set_center_z);
	ClassDB::bind_method({ "get_center_z" }, &GridMap::get_center_z);
	// Clipping has a method but no property, so it is not stored with the map.
	ClassDB::bind_method({ "set_clip", "enabled", "clipabove", "floor", "axis" }, &GridMap::set_clip, true, 0, Vector3::AXIS_X);
	ClassDB::bind_method({ "clear" }, &GridMap::clear);
	ClassDB::bind_method({ "get_used_cells" }, &GridMap::get_used_cells);
	ClassDB::bind_method({ "get_meshes" }, &GridMap::get_meshes);
	ClassDB::bind_method({ "get_bake_meshes" }, &GridMap::get_bake_meshes);
	ClassDB::bind_method({ "get_bake_mesh_instance", "idx" }, &GridMap::get_bake_mesh_instance);
	ClassDB::bind_method({ "clear_baked_meshes" }, &GridMap::clear_baked_meshes);
	ClassDB::bind_method({ "make_baked_meshes", "gen_lightmap_uv", "lightmap_uv_texel_size" }, &GridMap::make_baked_meshes, false, 0.1);
	ClassDB::bind_method({ "set_use_in_baked_light", "use_in_baked_light" }, &GridMap::set_use_in_baked_light);
	ClassDB::bind_method({ "get_use_in_baked_light" }, &GridMap::get_use_in_baked_light);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh_library", PROPERTY_HINT_RESOURCE_TYPE, "MeshLibrary"), "set_mesh_library",
			"get_mesh_library");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_in_baked_light"), "set_use_in_baked_light", "get_use_in_baked_light");
	BIND_GROUP("Cell", "cell_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "cell_size"), "set_cell_size", "get_cell_size");
	// The property carries the prefix of its group, unlike its setter and getter. The range is a
	// hint for the editor.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "cell_octant_size", PROPERTY_HINT_RANGE, "1,1024,1"), "set_octant_size", "get_octant_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cell_center_x"), "set_center_x", "get_center_x");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cell_center_y"), "set_center_y", "get_center_y");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cell_center_z"), "set_center_z", "get_center_z");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "cell_scale"), "set_cell_scale", "get_cell_scale");
	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");

	BIND_CONSTANT(INVALID_CELL_ITEM);
	BIND_SIGNAL(MethodInfo("cell_size_changed", PropertyInfo(Variant::VECTOR3, "cell_size")));
}
