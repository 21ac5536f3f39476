/*
 * Keeps a sparse grid of items from a mesh library. `cell_map` holds the item and orientation of
 * each used cell, while `octant_map` groups the same cells into blocks, and `_add_cell` and
 * `set_cell_item` keep the two in step. A change to a cell marks its octant dirty, and a change of
 * the library or the clipping marks them all. Grid coordinates become positions through the cell
 * size plus an optional shift of half a cell.
 */
#include "modules/gridmap/grid_map.h"

#include "scene/3d/navigation.h"

// Without this a spatial node isn't told of NOTIFICATION_TRANSFORM_CHANGED.
GridMap::GridMap() { set_notify_transform(true); }

GridMap::~GridMap() {
	// The library would otherwise keep a pointer to a deleted owner.
	if (mesh_library.is_valid()) {
		mesh_library->unregister_owner(this);
	}
	_remove_all_octants();
	_free_baked_meshes();
}

void GridMap::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD: _enter_world(); break;
		case NOTIFICATION_EXIT_WORLD: _exit_world(); break;
		case NOTIFICATION_VISIBILITY_CHANGED: _apply_visibility(); break;
		case NOTIFICATION_TRANSFORM_CHANGED: _apply_transform(); break;
	}
}

// Cells.

bool GridMap::_is_in_range(int p_x, int p_y, int p_z) {
	// Coordinates from -1048575 to 1048575 pass. They are widened to 64 bits first, since the
	// smallest `int` has no positive counterpart for `std::abs`.
	constexpr int64_t LIMIT = 1 << 20;
	for (const int64_t coordinate : { p_x, p_y, p_z }) {
		FAIL_INDEX_V(std::abs(coordinate), LIMIT, false);
	}
	return true;
}

// Divided towards 0: the middle octant is the widest.
GridMap::IndexKey GridMap::_to_octant(const IndexKey &p_cell) const {
	// With a size of 8, cells -7 to 7 share octant 0, while -8 and 8 go to -1 and 1.
	return IndexKey(p_cell.x / octant_size, p_cell.y / octant_size, p_cell.z / octant_size);
}

Vector3 GridMap::_get_centering() const { return Vector3(cell_size.x * center_x, cell_size.y * center_y, cell_size.z * center_z) * 0.5f; }

Transform GridMap::_get_cell_transform(const IndexKey &p_key, const Cell &p_cell) const {
	Transform transform;
	transform.basis.set_orthogonal_index(p_cell.orientation);
	transform.basis.scale(Vector3(cell_scale, cell_scale, cell_scale));
	// With cells 2 wide and centered, the cell at x = 3 lies at 3 * 2 + 1 = 7.
	transform.origin = Vector3(p_key.x, p_key.y, p_key.z) * cell_size + _get_centering();
	return transform;
}

Ref<Mesh> GridMap::_get_cell_mesh(const Cell &p_cell) const {
	// A cell may name an item that the library lacks; it stays in the map but has no mesh.
	return mesh_library.is_valid() && mesh_library->has_item(p_cell.item) ? mesh_library->get_item_mesh(p_cell.item) : Ref<Mesh>();
}

void GridMap::_add_cell(const IndexKey &p_key, const Cell &p_cell) {
	const IndexKey octant_key = _to_octant(p_key);
	Map<IndexKey, Octant>::Element *found = octant_map.find(octant_key);
	Octant &octant = found ? found->value() : _add_octant(octant_key);
	octant.cells.insert(p_key);
	cell_map[p_key] = p_cell;
	_mark_dirty(octant);
}

void GridMap::set_cell_item(int p_x, int p_y, int p_z, int p_item, int p_orientation) {
	if (!_is_in_range(p_x, p_y, p_z)) {
		return;
	}
	// Baked meshes show the cells as they were, so an edit discards them.
	if (!baked_meshes.empty()) {
		clear_baked_meshes();
	}
	const IndexKey key(p_x, p_y, p_z);
	// A negative item empties the cell.
	if (p_item >= 0) {
		_add_cell(key, Cell(p_item, p_orientation));
	} else if (cell_map.erase(key)) {
		Octant &octant = octant_map[_to_octant(key)];
		octant.cells.erase(key);
		_mark_dirty(octant);
	}
}

int GridMap::get_cell_item(int p_x, int p_y, int p_z) const {
	// A cell out of range reads like an empty one.
	const CellMap::Element *found = _is_in_range(p_x, p_y, p_z) ? cell_map.find(IndexKey(p_x, p_y, p_z)) : nullptr;
	return found ? found->value().item : INVALID_CELL_ITEM;
}

int GridMap::get_cell_item_orientation(int p_x, int p_y, int p_z) const {
	const CellMap::Element *found = _is_in_range(p_x, p_y, p_z) ? cell_map.find(IndexKey(p_x, p_y, p_z)) : nullptr;
	return found ? found->value().orientation : INVALID_CELL_ITEM;
}

void GridMap::clear() {
	cell_map.clear();
	_remove_all_octants();
	clear_baked_meshes();
}

Array GridMap::get_used_cells() const {
	Array cells;
	cells.resize(cell_map.size());
	int i = 0;
	for (const auto &[key, cell] : cell_map) {
		cells[i++] = Vector3(key.x, key.y, key.z);
	}
	return cells;
}

// Rounds down, not towards 0: with cells 2 wide, x = -1 gives -0.5 and so cell -1.
Vector3 GridMap::world_to_map(const Vector3 &p_position) const { return (p_position / cell_size).floor(); }

Vector3 GridMap::map_to_world(int p_x, int p_y, int p_z) const { return Vector3(p_x, p_y, p_z) * cell_size + _get_centering(); }

// The array alternates between a transform and its mesh, so two cells with meshes give four
// entries.
Array GridMap::get_meshes() const {
	Array meshes;
	for (const auto &[key, cell] : cell_map) {
		if (const Ref<Mesh> mesh = _get_cell_mesh(cell); mesh.is_valid()) {
			meshes.push_back(_get_cell_transform(key, cell));
			meshes.push_back(mesh);
		}
	}
	return meshes;
}

// Settings.

void GridMap::set_mesh_library(const Ref<MeshLibrary> &p_library) {
	if (mesh_library.is_valid()) {
		mesh_library->unregister_owner(this);
	}
	mesh_library = p_library;
	if (mesh_library.is_valid()) {
		mesh_library->register_owner(this);
	}
	_mark_all_dirty();
}

void GridMap::resource_changed(const Ref<Resource> &p_resource) { _mark_all_dirty(); }

void GridMap::set_cell_size(const Vector3 &p_size) {
	// `world_to_map` divides by the size, so none of its parts may come near 0.
	FAIL_IF(p_size.x < 0.001 || p_size.y < 0.001 || p_size.z < 0.001);
	_set_and_update(cell_size, p_size);
	emit_signal("cell_size_changed", cell_size);
}

void GridMap::set_octant_size(int p_size) {
	// `_to_octant` divides by it.
	FAIL_IF(p_size == 0);
	if (p_size == octant_size) {
		return;
	}
	// The keys of octants depend on the size: cell 6 is in octant 0 with a size of 8, but in
	// octant 1 with 4. So all are removed and filled anew.
	_remove_all_octants();
	octant_size = p_size;
	for (const auto &[key, cell] : cell_map) {
		// Writes to `cell_map` during the loop over it, which works because the key is already
		// there and no element is added.
		_add_cell(key, cell);
	}
}

void GridMap::set_clip(bool p_enabled, bool p_clip_above, int p_floor, Vector3::Axis p_axis) {
	const bool is_same = p_floor == clip_floor && p_clip_above == clip_above && p_axis == clip_axis;
	// While clipping stays off, the other values make no difference, so they aren't even stored.
	if (p_enabled == clip_enabled && (!p_enabled || is_same)) {
		return;
	}
	clip_enabled = p_enabled;
	clip_above = p_clip_above;
	clip_floor = p_floor;
	clip_axis = p_axis;
	_mark_all_dirty();
	_update_octants_callback();
}

void GridMap::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	_apply_collision_layers();
}

void GridMap::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	_apply_collision_layers();
}

void GridMap::_set_layer_bit(uint32_t &r_layers, int p_bit, bool p_value) {
	// The mask keeps the shift within 32 bits: bit 33 means bit 1.
	const uint32_t bit = 1u << (p_bit & 31);
	r_layers = p_value ? r_layers | bit : r_layers & ~bit;
	_apply_collision_layers();
}
