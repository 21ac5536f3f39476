/*
 * Keeps the settings of autotiles and atlas tiles, and picks the subtile to draw for a cell. The
 * setters and getters check that the tile exists and then work on its entry in tile_map, where the
 * data by subtile lies in maps keyed by coordinate. Both picking functions ask an attached script
 * first and otherwise draw at random, weighted by priority: among the subtiles whose flags match
 * for an autotile, among the whole grid for an atlas. They rely on the setters for positive sizes
 * and priorities.
 */
#include "core/containers/local_vector.h"
#include "scene/2d/tiles/tile_set.h"
#include "scene/tree/node.h"

// Cells name columns and rows in 16 bits.
constexpr int MAX_COLUMNS = 32768;

void TileSet::autotile_set_bitmask_mode(int p_id, BitmaskMode p_mode) {
	FAIL_IF(!tile_map.has(p_id));
	tile_map[p_id].autotile.bitmask_mode = p_mode;
	emit_changed();
}

TileSet::BitmaskMode TileSet::autotile_get_bitmask_mode(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), BITMASK_2X2);
	return tile_map[p_id].autotile.bitmask_mode;
}

void TileSet::autotile_set_icon_coordinate(int p_id, const Vector2 &p_coord) {
	FAIL_IF(!tile_map.has(p_id));
	tile_map[p_id].autotile.icon_coord = p_coord;
	emit_changed();
}

Vector2 TileSet::autotile_get_icon_coordinate(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), Vector2());
	return tile_map[p_id].autotile.icon_coord;
}

void TileSet::autotile_set_size(int p_id, const Size2 &p_size) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_size.x <= 0 || p_size.y <= 0);
	// NaN gets past the check above, since it compares false with everything. The size is a
	// divisor in count_subtiles, so it must be an ordinary number.
	FAIL_IF(!std::isfinite(p_size.x) || !std::isfinite(p_size.y));
	tile_map[p_id].autotile.size = p_size;
}

Size2 TileSet::autotile_get_size(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), Size2());
	return tile_map[p_id].autotile.size;
}

void TileSet::autotile_set_spacing(int p_id, int p_spacing) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_spacing < 0);
	tile_map[p_id].autotile.spacing = p_spacing;
	emit_changed();
}

int TileSet::autotile_get_spacing(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), 0);
	return tile_map[p_id].autotile.spacing;
}

template <typename T>
static void set_or_erase(Map<Vector2, T> &r_map, const Vector2 &p_coord, const T &p_value, bool p_keep) {
	// The caller decides what is worth keeping, as emptiness differs by type: 0 for flags, an
	// invalid reference for resources.
	if (p_keep) {
		r_map[p_coord] = p_value;
	} else {
		r_map.erase(p_coord);
	}
}

void TileSet::autotile_clear_bitmask_map(int p_id) {
	FAIL_IF(!tile_map.has(p_id));
	tile_map[p_id].autotile.flags.clear();
}

void TileSet::autotile_set_bitmask(int p_id, const Vector2 &p_coord, uint32_t p_flag) {
	FAIL_IF(!tile_map.has(p_id));
	// Without an entry a subtile is no candidate in autotile_get_subtile_for_bitmask, not even for
	// the bitmask 0.
	set_or_erase(tile_map[p_id].autotile.flags, p_coord, p_flag, p_flag != 0);
}

uint32_t TileSet::autotile_get_bitmask(int p_id, const Vector2 &p_coord) {
	FAIL_IF_V(!tile_map.has(p_id), 0);
	return get_for_subtile(tile_map[p_id].autotile.flags, p_coord);
}

void TileSet::autotile_set_subtile_priority(int p_id, const Vector2 &p_coord, int p_priority) {
	FAIL_IF(!tile_map.has(p_id));
	// Zero or less would upset the weighted draws, where the sum of priorities is a divisor and
	// each one is the width of a range.
	FAIL_IF(p_priority <= 0);
	tile_map[p_id].autotile.priority_map[p_coord] = p_priority;
}

int TileSet::autotile_get_subtile_priority(int p_id, const Vector2 &p_coord) {
	FAIL_IF_V(!tile_map.has(p_id), 1);
	return get_for_subtile(tile_map[p_id].autotile.priority_map, p_coord, 1);
}

void TileSet::autotile_set_z_index(int p_id, const Vector2 &p_coord, int p_z_index) {
	FAIL_IF(!tile_map.has(p_id));
	tile_map[p_id].autotile.z_index_map[p_coord] = p_z_index;
	emit_changed();
}

int TileSet::autotile_get_z_index(int p_id, const Vector2 &p_coord) {
	FAIL_IF_V(!tile_map.has(p_id), 1);
	return get_for_subtile(tile_map[p_id].autotile.z_index_map, p_coord);
}

void TileSet::autotile_set_light_occluder(int p_id, const Ref<OccluderPolygon2D> &p_light_occluder, const Vector2 &p_coord) {
	FAIL_IF(!tile_map.has(p_id));
	set_or_erase(tile_map[p_id].autotile.occluder_map, p_coord, p_light_occluder, p_light_occluder.is_valid());
}

Ref<OccluderPolygon2D> TileSet::autotile_get_light_occluder(int p_id, const Vector2 &p_coord) const {
	FAIL_IF_V(!tile_map.has(p_id), Ref<OccluderPolygon2D>());
	return get_for_subtile(tile_map[p_id].autotile.occluder_map, p_coord);
}

void TileSet::autotile_set_navigation_polygon(int p_id, const Ref<NavigationPolygon> &p_navigation_polygon, const Vector2 &p_coord) {
	FAIL_IF(!tile_map.has(p_id));
	set_or_erase(tile_map[p_id].autotile.navpoly_map, p_coord, p_navigation_polygon, p_navigation_polygon.is_valid());
}

Ref<NavigationPolygon> TileSet::autotile_get_navigation_polygon(int p_id, const Vector2 &p_coord) const {
	FAIL_IF_V(!tile_map.has(p_id), Ref<NavigationPolygon>());
	return get_for_subtile(tile_map[p_id].autotile.navpoly_map, p_coord);
}

static bool matches(uint32_t p_flags, uint16_t p_bitmask, TileSet::BitmaskMode p_mode) {
	if (p_mode == TileSet::BITMASK_2X2) {
		// Only corners count.
		p_flags |= (TileSet::BIND_TOP | TileSet::BIND_LEFT | TileSet::BIND_CENTER | TileSet::BIND_RIGHT | TileSet::BIND_BOTTOM) << 16;
	}
	// The low 16 bits of the flags are the wanted pattern, the high 16 mark what to ignore. Flags
	// 0x00020005 accept the bitmask 0x0007, as the only differing bit, 2, is ignored, but not
	// 0x0003, where bit 4 differs too.
	return ((p_flags ^ p_bitmask) & ~(p_flags >> 16) & 0xFFFF) == 0;
}

Vector2 TileSet::autotile_get_subtile_for_bitmask(int p_id, uint16_t p_bitmask, Node *p_tilemap_node, const Vector2 &p_tile_location) {
	FAIL_IF_V(!tile_map.has(p_id), Vector2());
	// The node is looked at only when there is a script, and must not be null then.
	if (get_script_instance() && p_tilemap_node->get_class_name() == "TileMap") {
		const Variant coord = call("_forward_subtile_selection", p_id, p_bitmask, p_tilemap_node, p_tile_location);
		// Any other result, such as nothing at all, leaves the choice to the draw below. A
		// coordinate is taken as it is, without a look at the flags.
		if (coord.get_type() == Variant::VECTOR2) {
			return coord;
		}
		// The script may have removed the tile.
		FAIL_IF_V(!tile_map.has(p_id), Vector2());
	}

	// Taken after the script has run, because a reference held across the call could outlive the
	// tile.
	const AutotileData &autotile = tile_map[p_id].autotile;
	struct Candidate {
		Vector2 coord;
		int priority;
	};
	LocalVector<Candidate> candidates;
	// In 64 bits, so that many large priorities can be added without overflow.
	int64_t priority_sum = 0;
	for (const auto &[coord, flags] : autotile.flags) {
		if (matches(flags, p_bitmask, autotile.bitmask_mode)) {
			candidates.push_back({ coord, get_for_subtile(autotile.priority_map, coord, 1) });
			priority_sum += candidates[candidates.size() - 1].priority;
		}
	}
	// Also keeps the sum from being 0 in the division below.
	if (candidates.empty()) {
		return autotile.icon_coord;
	}
	// Gives 0 up to the sum less 1. With priorities 3 and 1, the draws 0 to 2 fall to the first
	// candidate and 3 to the second.
	int64_t picked = Math::rand() % priority_sum;
	for (const Candidate &candidate : candidates) {
		picked -= candidate.priority;
		if (picked < 0) {
			return candidate.coord;
		}
	}
	return candidates[0].coord;
}

// How many subtiles lie side by side, the last one perhaps only in part.
static int count_subtiles(int p_length, float p_size) {
	// Rounded up, so a length of 100 with size 32 gives 3.125 and thus 4. The clamp comes before
	// the conversion and turns a negative length into 0.
	return truncate_to_int(std::ceil(CLAMP(p_length / p_size, 0.0f, float(MAX_COLUMNS))));
}

Vector2 TileSet::atlastile_get_subtile_by_priority(int p_id, Node *p_tilemap_node, const Vector2 &p_tile_location) {
	FAIL_IF_V(!tile_map.has(p_id), Vector2());
	if (get_script_instance()) {
		const Variant coord = call("_forward_atlas_subtile_selection", p_id, p_tilemap_node, p_tile_location);
		if (coord.get_type() == Variant::VECTOR2) {
			return coord;
		}
		// The script may have removed the tile.
		FAIL_IF_V(!tile_map.has(p_id), Vector2());
	}

	const TileData &tile = tile_map[p_id];
	const int64_t columns = count_subtiles(tile.region.size.x, tile.autotile.size.x);
	const int64_t rows = count_subtiles(tile.region.size.y, tile.autotile.size.y);
	if (columns == 0 || rows == 0) {
		return tile.autotile.icon_coord;
	}
	// Places in the grid are counted column by column, which is the order of the map. Whatever has no priority weighs 1.
	const auto get_place = [&](const Vector2 &p_coord) -> int64_t {
		// With 3 rows, (1, 2) is place 5. Priorities outside the grid or at fractions get -1 and
		// are ignored in both loops below.
		const bool is_in_grid = p_coord.x >= 0 && p_coord.x < columns && p_coord.y >= 0 && p_coord.y < rows && p_coord == p_coord.floor();
		return is_in_grid ? int64_t(p_coord.x) * rows + int64_t(p_coord.y) : -1;
	};
	// Starts with 1 for each place, so an entry adds only what it has beyond that.
	int64_t priority_sum = columns * rows;
	for (const auto &[coord, priority] : tile.autotile.priority_map) {
		if (get_place(coord) >= 0) {
			priority_sum += priority - 1;
		}
	}
	// The highest draw is the sum itself.
	int64_t picked = MIN(int64_t(Math::random(0.0f, float(priority_sum))), priority_sum - 1);
	// Take 3 columns, 2 rows and priority 4 at (1, 0), which is place 2: the sum is 9. Draws 0 and
	// 1 stop before it, 2 to 5 return it, and 6 shrinks by 3 to place 3, which is (1, 1).
	for (const auto &[coord, priority] : tile.autotile.priority_map) {
		const int64_t place = get_place(coord);
		if (place < 0) {
			continue;
		}
		// Stopping here relies on the entries coming in rising order of place.
		if (picked < place) {
			break;
		}
		if (picked < place + priority) {
			return coord;
		}
		picked -= priority - 1;
	}
	return Vector2(picked / rows, picked % rows);
}

bool TileSet::is_tile_bound(int p_drawn_id, int p_neighbor_id) {
	// A tile binds to itself without asking the script. For two different tiles only a true bool
	// from the script counts.
	if (p_drawn_id == p_neighbor_id) {
		return true;
	}
	const Variant is_bound = get_script_instance() ? call("_is_tile_bound", p_drawn_id, p_neighbor_id) : Variant();
	return is_bound.get_type() == Variant::BOOL && bool(is_bound);
}
