/*
 * Turns the tiles of a set into named properties such as "12/autotile/spacing" and back, which is
 * how a set is stored and loaded. One table holds each key with its type, its hint and two
 * functions, and listing, reading and writing all go through it. _get and _set split the name at
 * the first slash, look up the rest in the table and call the function found there, which leads to
 * the ordinary setters and getters of TileSet. Maps by subtile travel as flat arrays, packed and
 * unpacked by the helpers in the second half. Writing to an unknown id creates the tile, while
 * reading from one fails.
 */
#include "core/object/class_db.h"
#include "scene/2d/tiles/tile_set.h"

// A property that every tile has: its name is the tile's number, "/" and the key.
struct TileProperty {
	// The order counts, as _get_property_list compares these as numbers: a tile lists each
	// property whose value is not above its own. An atlas tile at WITH_SUBTILES thus leaves out
	// just those marked WITH_BITMASK.
	enum Listing {
		ALWAYS,
		WITH_SUBTILES,
		WITH_BITMASK,
	};

	Variant::Type type;
	// Keys are part of the stored form, so a renamed key no longer finds the values saved under
	// the old one.
	const char *key;
	void (*set)(TileSet *p_tile_set, int p_id, const Variant &p_value);
	Variant (*get)(const TileSet *p_tile_set, int p_id);
	// Concerns the list alone: _get and _set serve a key whatever the mode of the tile.
	Listing listing = ALWAYS;
	PropertyHint hint = PROPERTY_HINT_NONE;
	const char *hint_string = "";

	// In the order in which they are stored.
	static const TileProperty TABLE[];

	// T comes from the setter's own signature, so the value is converted to just what that setter
	// takes. The number of parameters chooses between the two overloads.
	template <typename T>
	static void call_setter(TileSet *p_tile_set, void (TileSet::*p_setter)(int, T), int p_id, const Variant &p_value) {
		(p_tile_set->*p_setter)(p_id, VariantCast<T>::from(p_value));
	}
	// What is set for one shape is set for all; without any it makes the first.
	template <typename T>
	static void call_setter(TileSet *p_tile_set, void (TileSet::*p_setter)(int, int, T), int p_id, const Variant &p_value) {
		// The count is read anew after each call. With no shapes, the first pass makes shape 0,
		// the count becomes 1 and the loop ends; with three, it runs for 0, 1 and 2.
		int shape = 0;
		do {
			(p_tile_set->*p_setter)(p_id, shape, VariantCast<T>::from(p_value));
		} while (++shape < p_tile_set->tile_get_shape_count(p_id));
	}

	// The member pointer is a template argument, so each setter gets a plain function of its own,
	// and all of these fit the one pointer type in the table.
	template <auto SETTER>
	static void set_with(TileSet *p_tile_set, int p_id, const Variant &p_value) {
		call_setter(p_tile_set, SETTER, p_id, p_value);
	}
	template <auto GETTER>
	static Variant get_with(const TileSet *p_tile_set, int p_id) {
		// A getter that accepts a second number is one for shapes, and shape 0 answers for the
		// whole tile.
		if constexpr (requires { (p_tile_set->*GETTER)(p_id, 0); }) {
			return (p_tile_set->*GETTER)(p_id, 0);
		} else {
			return (p_tile_set->*GETTER)(p_id);
		}
	}
};

#define ACCESSORS(m_setter, m_getter) &set_with<&TileSet::m_setter>, &get_with<&TileSet::m_getter>
// An enum hint names the values 0, 1, 2 in turn, so its words have to keep the order of the enum.
const TileProperty TileProperty::TABLE[] = {
	{ Variant::STRING, "name", ACCESSORS(tile_set_name, tile_get_name) },
	{ Variant::OBJECT, "texture", ACCESSORS(tile_set_texture, tile_get_texture), ALWAYS, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
	{ Variant::OBJECT, "normal_map", ACCESSORS(tile_set_normal_map, tile_get_normal_map), ALWAYS, PROPERTY_HINT_RESOURCE_TYPE, "Texture" },
	{ Variant::VECTOR2, "tex_offset", ACCESSORS(tile_set_texture_offset, tile_get_texture_offset) },
	{ Variant::OBJECT, "material", ACCESSORS(tile_set_material, tile_get_material), ALWAYS, PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial" },
	{ Variant::COLOR, "modulate", ACCESSORS(tile_set_modulate, tile_get_modulate) },
	{ Variant::RECT2, "region", ACCESSORS(tile_set_region, tile_get_region) },
	{ Variant::INT, "tile_mode", ACCESSORS(tile_set_tile_mode, tile_get_tile_mode), ALWAYS, PROPERTY_HINT_ENUM,
			"SINGLE_TILE,AUTO_TILE,ATLAS_TILE" },
	{ Variant::INT, "autotile/bitmask_mode", ACCESSORS(autotile_set_bitmask_mode, autotile_get_bitmask_mode), WITH_BITMASK,
			PROPERTY_HINT_ENUM, "2X2,3X3 (minimal),3X3" },
	{ Variant::ARRAY, "autotile/bitmask_flags", ACCESSORS(_set_bitmask_flags, _get_bitmask_flags), WITH_BITMASK },
	{ Variant::VECTOR2, "autotile/icon_coordinate", ACCESSORS(autotile_set_icon_coordinate, autotile_get_icon_coordinate), WITH_SUBTILES },
	{ Variant::VECTOR2, "autotile/tile_size", ACCESSORS(autotile_set_size, autotile_get_size), WITH_SUBTILES },
	{ Variant::INT, "autotile/spacing", ACCESSORS(autotile_set_spacing, autotile_get_spacing), WITH_SUBTILES, PROPERTY_HINT_RANGE,
			"0,256,1" },
	{ Variant::ARRAY, "autotile/occluder_map", ACCESSORS(_set_occluder_map, _get_occluder_map), WITH_SUBTILES },
	{ Variant::ARRAY, "autotile/navpoly_map", ACCESSORS(_set_navpoly_map, _get_navpoly_map), WITH_SUBTILES },
	{ Variant::ARRAY, "autotile/priority_map", ACCESSORS(_set_priority_map, _get_priority_map), WITH_SUBTILES },
	{ Variant::ARRAY, "autotile/z_index_map", ACCESSORS(_set_z_index_map, _get_z_index_map), WITH_SUBTILES },
	{ Variant::VECTOR2, "occluder_offset", ACCESSORS(tile_set_occluder_offset, tile_get_occluder_offset) },
	{ Variant::OBJECT, "occluder", ACCESSORS(tile_set_light_occluder, tile_get_light_occluder), ALWAYS, PROPERTY_HINT_RESOURCE_TYPE,
			"OccluderPolygon2D" },
	{ Variant::VECTOR2, "navigation_offset", ACCESSORS(tile_set_navigation_polygon_offset, tile_get_navigation_polygon_offset) },
	{ Variant::OBJECT, "navigation", ACCESSORS(tile_set_navigation_polygon, tile_get_navigation_polygon), ALWAYS,
			PROPERTY_HINT_RESOURCE_TYPE, "NavigationPolygon" },
	{ Variant::VECTOR2, "shape_offset", ACCESSORS(tile_set_shape_offset, tile_get_shape_offset) },
	{ Variant::TRANSFORM2D, "shape_transform", ACCESSORS(tile_set_shape_transform, tile_get_shape_transform) },
	{ Variant::OBJECT, "shape", ACCESSORS(tile_set_shape, tile_get_shape), ALWAYS, PROPERTY_HINT_RESOURCE_TYPE, "Shape2D" },
	{ Variant::BOOL, "shape_one_way", ACCESSORS(tile_set_shape_one_way, tile_get_shape_one_way) },
	{ Variant::REAL, "shape_one_way_margin", ACCESSORS(tile_set_shape_one_way_margin, tile_get_shape_one_way_margin), ALWAYS,
			PROPERTY_HINT_RANGE, "0,128,0.01" },
	// Last, as it replaces what the single values have made.
	{ Variant::ARRAY, "shapes", ACCESSORS(_tile_set_shapes, _tile_get_shapes) },
	{ Variant::INT, "z_index", ACCESSORS(tile_set_z_index, tile_get_z_index), ALWAYS, PROPERTY_HINT_RANGE, "-4096,4096,1" },
};
#undef ACCESSORS

// Returns null for an unknown key, which both callers have to check. The pointer leads into the
// static table and stays valid.
static const TileProperty *find_property(const String &p_key) {
	const TileProperty *found = std::find_if(std::begin(TileProperty::TABLE), std::end(TileProperty::TABLE),
			[&](const TileProperty &p_property) { return p_key == p_property.key; });
	return found == std::end(TileProperty::TABLE) ? nullptr : found;
}

void TileSet::_get_property_list(List<PropertyInfo> *p_list) const {
	for (const auto &[id, tile] : tile_map) {
		const String prefix = itos(id) + "/";
		TileProperty::Listing listing = TileProperty::ALWAYS;
		if (tile.tile_mode == AUTO_TILE) {
			listing = TileProperty::WITH_BITMASK;
		} else if (tile.tile_mode == ATLAS_TILE) {
			listing = TileProperty::WITH_SUBTILES;
		}
		for (const TileProperty &property : TileProperty::TABLE) {
			if (property.listing <= listing) {
				// Kept out of the editor's inspector but still stored. What depends on the mode is
				// marked as internal too.
				const uint32_t usage =
						PROPERTY_USAGE_NOEDITOR | (property.listing == TileProperty::ALWAYS ? 0 : PROPERTY_USAGE_ENGINE_INTERNAL);
				p_list->push_back(PropertyInfo(property.type, prefix + property.key, property.hint, property.hint_string, usage));
			}
		}
	}
}

bool TileSet::_get(const StringName &p_name, Variant &r_value) const {
	const String name = p_name;
	// Only the first slash divides, since keys may hold more: "12/autotile/spacing" gives the id
	// 12 and the key "autotile/spacing".
	const int slash = name.find("/");
	if (slash < 0) {
		return false;
	}
	const int id = int(name.left(slash).to_int());
	FAIL_IF_V(!tile_map.has(id), false);
	const String key = name.substr(slash + 1);
	const TileProperty *property = find_property(key);
	if (property) {
		r_value = property->get(this, id);
	}
	// An unknown key under "autotile/" counts as handled too, with r_value left as it was.
	return property || key.begins_with("autotile/");
}

bool TileSet::_set(const StringName &p_name, const Variant &p_value) {
	const String name = p_name;
	const int slash = name.find("/");
	if (slash < 0) {
		return false;
	}
	const int id = int(name.left(slash).to_int());
	// Properties arrive one by one when a set is loaded, so whichever comes first for an id has to
	// create its tile.
	if (!tile_map.has(id)) {
		create_tile(id);
	}
	const String key = name.substr(slash + 1);
	if (const TileProperty *property = find_property(key)) {
		property->set(this, id, p_value);
		return true;
	}
	// Read but not listed, so it is stored again as "tile_mode". False leaves the mode as it is.
	if (key == "is_autotile") {
		// A form from long ago.
		if (p_value) {
			tile_set_tile_mode(id, AUTO_TILE);
		}
		return true;
	}
	return key.begins_with("autotile/");
}

template <typename T>
static Array make_pairs(const Map<Vector2, T> &p_map) {
	// Coordinates and values alternate: 5 at (0, 0) and 7 at (1, 0) become [(0, 0), 5, (1, 0), 7].
	Array pairs;
	for (const auto &[coord, value] : p_map) {
		pairs.push_back(coord);
		pairs.push_back(value);
	}
	return pairs;
}

// Each value of the type belongs to the coordinate before it.
template <typename Visit>
static void visit_pairs(const Array &p_pairs, Variant::Type p_type, const Visit &p_visit) {
	// A value ahead of the first coordinate goes to (0, 0). Elements of any other type are passed
	// over, and a coordinate without a value has no effect.
	Vector2 coord;
	for (int i = 0; i < p_pairs.size(); ++i) {
		const Variant &element = p_pairs[i];
		if (element.get_type() == Variant::VECTOR2) {
			coord = element;
		} else if (element.get_type() == p_type) {
			p_visit(coord, element);
		}
	}
}

void TileSet::_set_bitmask_flags(int p_id, const Array &p_flags) {
	// The array replaces the map, so subtiles that it does not name must lose their old flags
	// first.
	autotile_clear_bitmask_map(p_id);
	visit_pairs(p_flags, Variant::INT, [&](const Vector2 &coord, const Variant &flag) { autotile_set_bitmask(p_id, coord, flag); });
}

Array TileSet::_get_bitmask_flags(int p_id) const { return make_pairs(tile_map[p_id].autotile.flags); }

void TileSet::_set_occluder_map(int p_id, const Array &p_occluders) {
	// There is no check for the tile here: by way of the table, _set has already created it.
	tile_map[p_id].autotile.occluder_map.clear();
	visit_pairs(p_occluders, Variant::OBJECT,
			[&](const Vector2 &coord, const Variant &occluder) { autotile_set_light_occluder(p_id, occluder, coord); });
}

Array TileSet::_get_occluder_map(int p_id) const { return make_pairs(tile_map[p_id].autotile.occluder_map); }

void TileSet::_set_navpoly_map(int p_id, const Array &p_polygons) {
	tile_map[p_id].autotile.navpoly_map.clear();
	visit_pairs(p_polygons, Variant::OBJECT,
			[&](const Vector2 &coord, const Variant &polygon) { autotile_set_navigation_polygon(p_id, polygon, coord); });
}

Array TileSet::_get_navpoly_map(int p_id) const { return make_pairs(tile_map[p_id].autotile.navpoly_map); }

// The numbers are stored with their coordinates, without those that a missing entry stands for.
static Array make_triples(const Map<Vector2, int> &p_map, int p_default) {
	Array triples;
	for (const auto &[coord, value] : p_map) {
		// With the default 1, priorities of 1 at (0, 0) and 4 at (2, 1) give the single triple (2,
		// 1, 4).
		if (value != p_default) {
			triples.push_back(Vector3(coord.x, coord.y, value));
		}
	}
	return triples;
}

void TileSet::_set_priority_map(int p_id, const Array &p_priorities) {
	Map<Vector2, int> &priorities = tile_map[p_id].autotile.priority_map;
	priorities.clear();
	for (int i = 0; i < p_priorities.size(); ++i) {
		// Leaves out 1, which a missing entry means anyway, and all below it, because the random
		// draws need positive weights.
		if (const Vector3 triple = p_priorities[i]; triple.z > 1) {
			priorities[Vector2(triple.x, triple.y)] = truncate_to_int(triple.z);
		}
	}
}

Array TileSet::_get_priority_map(int p_id) const { return make_triples(tile_map[p_id].autotile.priority_map, 1); }

void TileSet::_set_z_index_map(int p_id, const Array &p_z_indices) {
	Map<Vector2, int> &z_indices = tile_map[p_id].autotile.z_index_map;
	z_indices.clear();
	for (int i = 0; i < p_z_indices.size(); ++i) {
		// Unlike priorities, negative numbers are kept; only 0 is left to the missing entry.
		if (const Vector3 triple = p_z_indices[i]; triple.z != 0) {
			z_indices[Vector2(triple.x, triple.y)] = truncate_to_int(triple.z);
		}
	}
}

Array TileSet::_get_z_index_map(int p_id) const { return make_triples(tile_map[p_id].autotile.z_index_map, 0); }
