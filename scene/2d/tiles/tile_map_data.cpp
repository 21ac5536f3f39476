#include "scene/2d/tiles/tile_map.h"

// A cell is stored as numbers of 32 bits, which hold: x and y; the tile, and in the highest bits how it is turned; in the second
// format also column and row of the subtile.
constexpr int TILE_BITS = 24;
constexpr int FLIP_H_BIT = 29;
constexpr int FLIP_V_BIT = 30;
constexpr int TRANSPOSE_BIT = 31;

static int pack(int16_t p_low, int16_t p_high) { return int(uint32_t(uint16_t(p_high)) << 16 | uint16_t(p_low)); }

PoolIntArray TileMap::_get_tile_data() const {
	PoolIntArray data;
	FAIL_IF_V(data.resize(cell_map.size() * 3) != OK, PoolIntArray());
	PoolIntArray::Write write = data.write();
	int i = 0;
	for (const auto &[key, cell] : cell_map) {
		write[i++] = pack(key.x, key.y);
		write[i++] = int((uint32_t(cell.id) & ((1u << TILE_BITS) - 1)) | uint32_t(cell.flip_h) << FLIP_H_BIT |
				uint32_t(cell.flip_v) << FLIP_V_BIT | uint32_t(cell.transpose) << TRANSPOSE_BIT);
		write[i++] = pack(cell.autotile_coord_x, cell.autotile_coord_y);
	}
	return data;
}

// A last cell that is cut short is left out.
void TileMap::_set_tile_data(const PoolIntArray &p_data) {
	FAIL_IF(format > FORMAT_2);
	clear();
	const int stride = format == FORMAT_2 ? 3 : 2;
	const PoolIntArray::Read read = p_data.read();
	for (int i = 0; i + stride <= p_data.size(); i += stride) {
		const uint32_t place = uint32_t(read[i]), tile = uint32_t(read[i + 1]), subtile = stride == 3 ? uint32_t(read[i + 2]) : 0;
		set_cell(int16_t(place), int16_t(place >> 16), int(tile & ((1u << FLIP_H_BIT) - 1)), tile >> FLIP_H_BIT & 1, tile >> FLIP_V_BIT & 1,
				tile >> TRANSPOSE_BIT & 1, Vector2(int16_t(subtile), int16_t(subtile >> 16)));
	}
}

bool TileMap::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "format" && p_value.get_type() == Variant::INT) {
		format = p_value;
		return true;
	}
	if (p_name == "tile_data" && p_value.is_array()) {
		_set_tile_data(p_value);
		return true;
	}
	return false;
}

bool TileMap::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "format") {
		r_value = FORMAT_2;
		return true;
	}
	if (p_name == "tile_data") {
		r_value = _get_tile_data();
		return true;
	}
	return false;
}

void TileMap::_get_property_list(List<PropertyInfo> *p_list) const {
	constexpr uint32_t USAGE = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	// First, as it tells how to read the other.
	p_list->push_back(PropertyInfo(Variant::INT, "format", PROPERTY_HINT_NONE, "", USAGE));
	p_list->push_back(PropertyInfo(Variant::OBJECT, "tile_data", PROPERTY_HINT_NONE, "", USAGE));
}
