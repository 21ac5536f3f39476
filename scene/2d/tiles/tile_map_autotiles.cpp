/*
 * Chooses the subtile of a cell from the neighbours that share its ground. The public calls turn a
 * point, a region or the whole map into cells and pass them one by one to update_cell_bitmask,
 * which builds a bitmask, asks the tile set for a matching subtile and stores its coordinate. The
 * tile set can run scripts meanwhile, so the map and the cell are checked again before anything is
 * written.
 */
#include "core/object/object_guard.h"
#include "scene/2d/tiles/tile_map.h"

// Tells which neighbours belong to the same ground, as the tile's mode looks at them.
template <typename IsBound>
static uint16_t get_bitmask(TileSet::BitmaskMode p_mode, const IsBound &p_is_bound) {
	struct Neighbour {
		int bit;
		int x;
		int y;
	};
	static constexpr Neighbour CORNERS[] = { { TileSet::BIND_TOPLEFT, -1, -1 }, { TileSet::BIND_TOPRIGHT, 1, -1 },
		{ TileSet::BIND_BOTTOMLEFT, -1, 1 }, { TileSet::BIND_BOTTOMRIGHT, 1, 1 } };
	static constexpr Neighbour EDGES[] = { { TileSet::BIND_TOP, 0, -1 }, { TileSet::BIND_LEFT, -1, 0 }, { TileSet::BIND_RIGHT, 1, 0 },
		{ TileSet::BIND_BOTTOM, 0, 1 } };
	const bool corner_needs_edges = p_mode == TileSet::BITMASK_2X2 || p_mode == TileSet::BITMASK_3X3_MINIMAL;
	uint16_t mask = 0;
	for (const auto &[bit, x, y] : CORNERS) {
		// In these two modes a corner counts only together with both edges beside it: top left
		// needs (-1, -1), (0, -1) and (-1, 0).
		if (p_is_bound(x, y) && (!corner_needs_edges || (p_is_bound(0, y) && p_is_bound(x, 0)))) {
			mask |= bit;
		}
	}
	if (p_mode == TileSet::BITMASK_2X2) {
		return mask;
	}
	for (const auto &[bit, x, y] : EDGES) {
		if (p_is_bound(x, y)) {
			mask |= bit;
		}
	}
	return mask | TileSet::BIND_CENTER;
}

void TileMap::update_cell_bitmask(int p_x, int p_y) {
	FAIL_IF(tile_set.is_null(), "Cannot update cell bitmask if Tileset is not open.");
	const PosKey key(p_x, p_y);
	const Vector2 position(p_x, p_y);
	CellMap::Element *cell = cell_map.find(key);
	if (!cell) {
		return;
	}
	const int id = cell->value().id;
	const TileSet::TileMode tile_mode = tile_set->tile_get_tile_mode(id);
	if (tile_mode == TileSet::SINGLE_TILE) {
		cell->value().set_autotile_coord(Vector2());
		return;
	}
	const bool is_auto = tile_mode == TileSet::AUTO_TILE;
	if (!is_auto && (tile_mode != TileSet::ATLAS_TILE || tile_set->autotile_get_bitmask(id, position) != TileSet::BIND_CENTER)) {
		return;
	}

	// Scripts on the set may change cells and tiles, take the set away or free the map.
	const ObjectGuard guard(this);
	// This reference keeps the set alive while its scripts run, even if the map drops it.
	const Ref<TileSet> asked = tile_set;
	Vector2 coord;
	if (is_auto) {
		const uint16_t bitmask = get_bitmask(asked->autotile_get_bitmask_mode(id),
				[&](int x, int y) { return guard && asked->is_tile_bound(id, get_cell(key.x + x, key.y + y)); });
		if (guard) {
			coord = asked->autotile_get_subtile_for_bitmask(id, bitmask, this, position);
		}
	} else {
		coord = asked->atlastile_get_subtile_by_priority(id, this, position);
	}
	if (!guard || tile_set != asked) {
		return;
	}
	// The element found earlier may be gone by now, and a cell with another id must not get a
	// coordinate chosen for the old one.
	cell = cell_map.find(key);
	if (cell && cell->value().id == id) {
		cell->value().set_autotile_coord(coord);
		if (is_auto) {
			_mark_quadrant_dirty(quadrant_map.find(_to_quadrant(key))->value());
		}
	}
}

// From the first cell to the last, column by column.
void TileMap::_update_cells(const Vector2 &p_first, const Vector2 &p_last) {
	// In a larger area only used cells are visited, or it might take minutes to go through nothing.
	constexpr int64_t MAX_AREA = 65536;
	const ObjectGuard guard(this);
	const int64_t left = truncate_to_int(p_first.x), top = truncate_to_int(p_first.y);
	const int64_t right = truncate_to_int(std::floor(p_last.x)), bottom = truncate_to_int(std::floor(p_last.y));
	// Each side is cut to 65537 before multiplying, so the product fits in 64 bits, and a reversed
	// range counts as 0. An area of 300 by 300 gives 90000 and takes the other path.
	if (CLAMP(right - left + 1, int64_t(0), MAX_AREA + 1) * CLAMP(bottom - top + 1, int64_t(0), MAX_AREA + 1) <= MAX_AREA) {
		for (int64_t x = left; x <= right; ++x) {
			for (int64_t y = top; y <= bottom && guard; ++y) {
				update_cell_bitmask(int(x), int(y));
			}
		}
		return;
	}
	// Keys are copied first because an update may change cell_map. With left 32760 and right
	// 32775, key -32768 has an offset of 8 modulo 65536 and so lies inside.
	Vector<Vector2> cells;
	for (const auto &[key, cell] : cell_map) {
		// Cells have coordinates of 16 bits, so a larger area meets the same ones again.
		if (uint16_t(key.x - left) <= right - left && uint16_t(key.y - top) <= bottom - top) {
			cells.push_back(key);
		}
	}
	cells.sort();
	for (const Vector2 &cell : cells) {
		if (guard) {
			update_cell_bitmask(int(cell.x), int(cell.y));
		}
	}
}

void TileMap::update_bitmask_area(const Vector2 &p_position) { _update_cells(p_position - Vector2(1, 1), p_position + Vector2(1, 1)); }

void TileMap::update_bitmask_region(const Vector2 &p_start, const Vector2 &p_end) {
	// Equal or reversed corners select all used cells. Otherwise the border grows by one, since
	// the cells around the region look into it: (2, 3) to (5, 4) becomes (1, 2) to (6, 5).
	if (p_end.x >= p_start.x && p_end.y >= p_start.y && p_start != p_end) {
		_update_cells(p_start - Vector2(1, 1), p_end + Vector2(1, 1));
		return;
	}
	const ObjectGuard guard(this);
	const Array cells = get_used_cells();
	for (int i = 0; i < cells.size() && guard; ++i) {
		const Vector2 cell = cells[i];
		update_cell_bitmask(int(cell.x), int(cell.y));
	}
}

void TileMap::fix_invalid_tiles() {
	FAIL_IF(tile_set.is_null(), "Cannot fix invalid tiles if Tileset is not open.");
	for (const CellMap::Element *E = cell_map.front(); E;) {
		// The key is copied and the step taken before erasing, which destroys the element.
		const PosKey key = E->key();
		const bool is_valid = tile_set->has_tile(E->value().id);
		E = E->next();
		if (!is_valid) {
			_erase_cell(key);
		}
	}
}
