/*
 * Stores the cells in a map ordered by row and then column, and groups them into square quadrants
 * that hold the physics bodies, canvas items and polygons. Unless the quadrants have been cleared,
 * each cell has one, whose cell_count says how many cells it holds. Changing a cell marks its
 * quadrant dirty, and update_dirty_quadrants does the work later. Quadrant keys depend on the
 * quadrant size, so a new size needs _recreate_quadrants. The rest converts between cells and
 * positions, where world_to_map takes back the half offset that _map_cell_to_world adds.
 */
#include "core/object/message_queue.h"
#include "scene/2d/physics/collision_object_2d.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/worlds/world_2d.h"

void TileMap::set_cell(int p_x, int p_y, int p_tile, bool p_flip_x, bool p_flip_y, bool p_transpose, const Vector2 &p_autotile_coord) {
	const PosKey key(p_x, p_y);
	if (p_tile == INVALID_CELL) {
		_erase_cell(key);
		return;
	}
	Cell value;
	value.id = p_tile;
	value.flip_h = p_flip_x;
	value.flip_v = p_flip_y;
	value.transpose = p_transpose;
	value.set_autotile_coord(p_autotile_coord);

	const int old_count = cell_map.size();
	// The lookup creates a missing cell, so the size tells new from replaced. A new cell that
	// happens to equal a default Cell must still be counted.
	Cell &cell = cell_map[key];
	const bool is_new = cell_map.size() > old_count;
	if (!is_new && cell == value) {
		return;
	}
	cell = value;
	const PosKey quadrant_key = _to_quadrant(key);
	Map<PosKey, Quadrant>::Element *found = quadrant_map.find(quadrant_key);
	Quadrant &quadrant = found ? found->value() : _add_quadrant(quadrant_key);
	quadrant.cell_count += is_new;
	_mark_quadrant_dirty(quadrant);
	used_rect_dirty = true;
}

void TileMap::_erase_cell(const PosKey &p_key) {
	// p_key is read again after the erase, so it must not refer to the key stored in the map.
	if (!cell_map.erase(p_key)) {
		return;
	}
	used_rect_dirty = true;
	Map<PosKey, Quadrant>::Element *quadrant = quadrant_map.find(_to_quadrant(p_key));
	FAIL_NULL(quadrant);
	if (--quadrant->value().cell_count == 0) {
		_remove_quadrant(quadrant);
	} else {
		_mark_quadrant_dirty(quadrant->value());
	}
}

void TileMap::set_cellv(const Vector2 &p_position, int p_tile, bool p_flip_x, bool p_flip_y, bool p_transpose) {
	set_cell(truncate_to_int(p_position.x), truncate_to_int(p_position.y), p_tile, p_flip_x, p_flip_y, p_transpose);
}

void TileMap::_set_celld(const Vector2 &p_position, const Dictionary &p_data) {
	const Variant values[] = { p_position.x, p_position.y, p_data.get_valid("id"), p_data.get_valid("flip_h"), p_data.get_valid("flip_y"),
		p_data.get_valid("transpose"), p_data.get_valid("auto_coord") };
	const Variant *arguments[std::size(values)];
	std::transform(std::begin(values), std::end(values), arguments, [](const Variant &p_value) { return &p_value; });
	Variant::CallError error;
	call("set_cell", arguments, std::size(values), error);
}

int TileMap::get_cell(int p_x, int p_y) const {
	const CellMap::Element *cell = cell_map.find(PosKey(p_x, p_y));
	return cell ? cell->value().id : INVALID_CELL;
}

int TileMap::get_cellv(const Vector2 &p_position) const { return get_cell(truncate_to_int(p_position.x), truncate_to_int(p_position.y)); }

bool TileMap::is_cell_x_flipped(int p_x, int p_y) const {
	const CellMap::Element *cell = cell_map.find(PosKey(p_x, p_y));
	return cell && cell->value().flip_h;
}

bool TileMap::is_cell_y_flipped(int p_x, int p_y) const {
	const CellMap::Element *cell = cell_map.find(PosKey(p_x, p_y));
	return cell && cell->value().flip_v;
}

bool TileMap::is_cell_transposed(int p_x, int p_y) const {
	const CellMap::Element *cell = cell_map.find(PosKey(p_x, p_y));
	return cell && cell->value().transpose;
}

Vector2 TileMap::get_cell_autotile_coord(int p_x, int p_y) const {
	const CellMap::Element *cell = cell_map.find(PosKey(p_x, p_y));
	return cell ? cell->value().get_autotile_coord() : Vector2();
}

void TileMap::clear() {
	_clear_quadrants();
	cell_map.clear();
	used_rect_dirty = true;
}

Array TileMap::get_used_cells() const {
	Array cells;
	cells.resize(cell_map.size());
	int i = 0;
	for (const auto &[key, cell] : cell_map) {
		cells[i++] = Vector2(key);
	}
	return cells;
}

Array TileMap::get_used_cells_by_id(int p_id) const {
	Array cells;
	for (const auto &[key, cell] : cell_map) {
		if (cell.id == p_id) {
			cells.push_back(Vector2(key));
		}
	}
	return cells;
}

Rect2 TileMap::get_used_rect() {
	if (used_rect_dirty) {
		used_rect = Rect2();
		if (!cell_map.empty()) {
			// Starting from a key keeps (0, 0) out of the rectangle. Cells (2, 3) and (5, 4) give
			// a size of (3, 1), and the added one makes it (4, 2), since the far cells count in
			// full.
			used_rect.position = cell_map.front()->key();
			for (const auto &[key, cell] : cell_map) {
				used_rect.expand_to(key);
			}
			used_rect.size += Vector2(1, 1);
		}
		used_rect_dirty = false;
	}
	return used_rect;
}

TileMap::PosKey TileMap::_to_quadrant(const PosKey &p_cell) const {
	const int64_t size = _get_effective_quadrant_size();
	// Rounds down, also below zero: with size 16, cell -1 gives (-1 - 15) / 16 = -1 and cell -17
	// gives -2. Plain division would put cell -1 into quadrant 0.
	const auto divide = [size](int64_t p_position) { return int((p_position >= 0 ? p_position : p_position - (size - 1)) / size); };
	return PosKey(divide(p_cell.x), divide(p_cell.y));
}

// Walks through the cells of one quadrant: null gives the first, and each result is passed back in
// for the next. The previous cell must still be in the map.
TileMap::CellMap::Element *TileMap::_get_next_cell(const Quadrant &p_quadrant, CellMap::Element *p_previous) {
	const int64_t size = _get_effective_quadrant_size();
	// Borders are cut to the 16 bits of a key. With size 100, quadrant 327 would end at 32799 and
	// wrap round to negative coordinates.
	const int left = int(MAX(p_quadrant.key.x * size, int64_t(INT16_MIN))), top = int(MAX(p_quadrant.key.y * size, int64_t(INT16_MIN)));
	const int right = int(MIN((p_quadrant.key.x + 1) * size - 1, int64_t(INT16_MAX)));
	const int bottom = int(MIN((p_quadrant.key.y + 1) * size - 1, int64_t(INT16_MAX)));
	CellMap::Element *cell = p_previous ? p_previous->next() : cell_map.lower_bound(PosKey(left, top));
	// Cells of other quadrants lie in the same rows, on both sides.
	while (cell && cell->key().y <= bottom && (cell->key().x < left || cell->key().x > right)) {
		// From the left the search jumps to the quadrant's first column in this row, from the
		// right to that column in the next row. With size 16 and quadrant (1, 0), cell (40, 2)
		// leads to (16, 3), and a cell (3, 4) found there leads to (16, 4).
		const bool is_on_left = cell->key().x < left;
		// Below the last row there is nothing to find, and at 32767 the next row would wrap round
		// to the top.
		if (!is_on_left && cell->key().y == bottom) {
			return nullptr;
		}
		cell = cell_map.lower_bound(PosKey(left, cell->key().y + !is_on_left));
	}
	return cell && cell->key().y <= bottom ? cell : nullptr;
}

TileMap::Quadrant &TileMap::_add_quadrant(const PosKey &p_key) {
	// Expects a key without a quadrant, as a second call would make a second body and lose the
	// first.
	Quadrant &quadrant = quadrant_map[p_key];
	quadrant.key = p_key;
	const int size = _get_effective_quadrant_size();
	quadrant.pos = _map_cell_to_world(p_key.x * size, p_key.y * size) + _get_cell_draw_offset();
	if (tile_origin == TILE_ORIGIN_CENTER) {
		quadrant.pos += cell_size / 2;
	} else if (tile_origin == TILE_ORIGIN_BOTTOM_LEFT) {
		quadrant.pos.y += cell_size.y;
	}

	if (!use_parent) {
		Physics2DServer *server = Physics2DServer::get_singleton();
		quadrant.body = server->body_create();
		server->body_set_mode(quadrant.body, use_kinematic ? Physics2DServer::BODY_MODE_KINEMATIC : Physics2DServer::BODY_MODE_STATIC);
		server->body_attach_object_instance_id(quadrant.body, get_instance_id());
		server->body_set_collision_layer(quadrant.body, collision_layer);
		server->body_set_collision_mask(quadrant.body, collision_mask);
		server->body_set_param(quadrant.body, Physics2DServer::BODY_PARAM_FRICTION, friction);
		server->body_set_param(quadrant.body, Physics2DServer::BODY_PARAM_BOUNCE, bounce);
		Transform2D xform(0, quadrant.pos);
		// Outside the tree there is no world to join, so the body gets just the position within
		// the map.
		if (is_inside_tree()) {
			xform = get_global_transform() * xform;
			server->body_set_space(quadrant.body, get_world_2d()->get_space());
		}
		server->body_set_state(quadrant.body, Physics2DServer::BODY_STATE_TRANSFORM, xform);
	} else if (collision_parent) {
		quadrant.shape_owner_id = collision_parent->create_shape_owner(this);
	}
	quadrant_rect_dirty = true;
	quadrant_order_dirty = true;
	return quadrant;
}

void TileMap::_remove_quadrant(Map<PosKey, Quadrant>::Element *p_quadrant) {
	Quadrant &quadrant = p_quadrant->value();
	// Undoes what _add_quadrant did, so use_parent and collision_parent must still have the values
	// from then. Clear the quadrants before changing either.
	if (!use_parent) {
		Physics2DServer::get_singleton()->free(quadrant.body);
	} else if (collision_parent) {
		collision_parent->remove_shape_owner(quadrant.shape_owner_id);
	}
	_free_canvas_items(quadrant);
	_free_polygons(quadrant);
	quadrant_map.erase(p_quadrant);
	quadrant_rect_dirty = true;
}

void TileMap::_free_canvas_items(Quadrant &r_quadrant) {
	for (const RID &item : r_quadrant.canvas_items) {
		VisualServer::get_singleton()->free(item);
	}
	r_quadrant.canvas_items.clear();
	r_quadrant.tile_items.clear();
}

// Frees the polygons to walk on and those that throw shadows.
void TileMap::_free_polygons(Quadrant &r_quadrant) {
	for (const NavPoly &polygon : r_quadrant.navpoly_ids) {
		navigation->navpoly_remove(polygon.id);
	}
	r_quadrant.navpoly_ids.clear();
	for (const Occluder &occluder : r_quadrant.occluder_instances) {
		VisualServer::get_singleton()->free(occluder.id);
	}
	r_quadrant.occluder_instances.clear();
}

void TileMap::_clear_quadrants() {
	while (!quadrant_map.empty()) {
		_remove_quadrant(quadrant_map.front());
	}
}

void TileMap::_recreate_quadrants() {
	_clear_quadrants();
	// Remembers the last quadrant, as neighbours in a row often share one. Adding to the map does
	// not move its elements, so the pointer stays good.
	Quadrant *quadrant = nullptr;
	for (const auto &[key, cell] : cell_map) {
		const PosKey quadrant_key = _to_quadrant(key);
		if (!quadrant || !(quadrant->key == quadrant_key)) {
			Map<PosKey, Quadrant>::Element *found = quadrant_map.find(quadrant_key);
			quadrant = found ? &found->value() : &_add_quadrant(quadrant_key);
		}
		++quadrant->cell_count;
		if (!quadrant->dirty_list.in_list()) {
			dirty_quadrant_list.add(&quadrant->dirty_list);
		}
		quadrants_update.begin();
	}
	update_dirty_quadrants();
}

void TileMap::_mark_quadrant_dirty(Quadrant &r_quadrant) {
	// The list can hold a quadrant once. The update itself is queued, so a run of set_cell calls
	// does not redo the quadrant after each cell.
	if (!r_quadrant.dirty_list.in_list()) {
		dirty_quadrant_list.add(&r_quadrant.dirty_list);
	}
	// Outside the tree the update comes with entering it.
	quadrants_update.ask(
			[this] { return is_inside_tree() ? MessageQueue::get_singleton()->push_call(this, "update_dirty_quadrants") : OK; });
}

Transform2D TileMap::_get_cell_transform() const {
	switch (mode) {
		case MODE_SQUARE: return Transform2D(cell_size.x, 0, 0, cell_size.y, 0, 0);
		case MODE_ISOMETRIC: {
			const Vector2 half = Vector2(cell_size) * 0.5f;
			// The columns are the steps for x and y. A cell size of (64, 32) gives (32, 16) and
			// (-32, 16), so cell (1, 1) starts at (0, 32).
			return Transform2D(half.x, half.y, -half.x, half.y, 0, 0);
		}
		case MODE_CUSTOM: return custom_transform;
	}
	return Transform2D();
}

// From the corner of a cell to that of the rectangle around it.
Vector2 TileMap::_get_cell_draw_offset() const {
	switch (mode) {
		// The corner of an isometric cell is the top of its diamond, half a width to the right of
		// the rectangle's left side.
		case MODE_ISOMETRIC: return Vector2(cell_size.x * -0.5f, 0);
		case MODE_CUSTOM: {
			const Vector2 &x = custom_transform[0], &y = custom_transform[1];
			return Vector2(MIN(0.0f, MIN(x.x, y.x)), MIN(0.0f, MIN(x.y, y.y)));
		}
		default: return Vector2();
	}
}

Vector2 TileMap::_map_cell_to_world(int p_x, int p_y, bool p_ignore_half_offset) const {
	const Transform2D xform = _get_cell_transform();
	const Vector2 position = xform.xform(Vector2(p_x, p_y));
	if (p_ignore_half_offset) {
		return position;
	}
	switch (half_offset) {
		// The lowest bit finds odd rows below zero too, as -3 & 1 is 1. With HALF_OFFSET_X and
		// square cells of 64, cell (2, 3) goes to (128, 192) + (32, 0) = (160, 192).
		case HALF_OFFSET_X: return p_y & 1 ? position + xform[0] * 0.5f : position;
		case HALF_OFFSET_NEGATIVE_X: return p_y & 1 ? position - xform[0] * 0.5f : position;
		case HALF_OFFSET_Y: return p_x & 1 ? position + xform[1] * 0.5f : position;
		case HALF_OFFSET_NEGATIVE_Y: return p_x & 1 ? position - xform[1] * 0.5f : position;
		default: return position;
	}
}

Vector2 TileMap::map_to_world(const Vector2 &p_map_position, bool p_ignore_half_ofs) const {
	return _map_cell_to_world(truncate_to_int(p_map_position.x), truncate_to_int(p_map_position.y), p_ignore_half_ofs);
}

Vector2 TileMap::world_to_map(const Vector2 &p_world_position) const {
	// A border belongs to the cell after it, also when rounding has put the point just before it.
	constexpr float TOLERANCE = 0.00005f;
	Vector2 position = _get_cell_transform().affine_inverse().xform(p_world_position) + Vector2(TOLERANCE, TOLERANCE);
	// The remainder of -3 is -1, so the test is against 0 and not 1.
	const auto is_odd = [](double p_place) { return std::fmod(std::floor(p_place), 2) != 0; };
	switch (half_offset) {
		// With square cells of 64, (160, 192) has become about (2.5, 3); row 3 is odd, so x goes
		// back to 2.
		case HALF_OFFSET_X: position.x -= is_odd(position.y) ? 0.5f : 0.0f; break;
		case HALF_OFFSET_NEGATIVE_X: position.x += is_odd(position.y) ? 0.5f : 0.0f; break;
		case HALF_OFFSET_Y: position.y -= is_odd(position.x) ? 0.5f : 0.0f; break;
		case HALF_OFFSET_NEGATIVE_Y: position.y += is_odd(position.x) ? 0.5f : 0.0f; break;
		default: break;
	}
	// Rounding down matters below zero, where -0.5 lies in cell -1.
	return position.floor();
}
