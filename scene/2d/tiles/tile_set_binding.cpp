/*
 * Registers TileSet's methods and enum constants with ClassDB, so that scripts and other callers
 * that go by name can reach them. Each entry ties a public name and its argument names to a member
 * function. No tile is touched here: the entries share tile_map as their state, but it is read and
 * changed only when a bound method is called. Stored properties such as "3/name" take another way
 * in, through _set and _get, and end in many of the same functions.
 */
#include "core/object/class_db.h"
#include "scene/2d/tiles/tile_set.h"

// The strings are the interface that scripts see. A member function can be renamed without harm as
// long as its string stays, while a changed string breaks the scripts that call the old name.
void TileSet::_bind_methods() {
	ClassDB::bind_method({ "create_tile", "id" }, &TileSet::create_tile);
	ClassDB::bind_method({ "autotile_clear_bitmask_map", "id" }, &TileSet::autotile_clear_bitmask_map);
	// This coordinate is also the fallback of both functions that pick a subtile: for bitmasks
	// when no flags match, for an atlas when its grid is empty.
	ClassDB::bind_method({ "autotile_set_icon_coordinate", "id", "coord" }, &TileSet::autotile_set_icon_coordinate);
	ClassDB::bind_method({ "autotile_get_icon_coordinate", "id" }, &TileSet::autotile_get_icon_coordinate);
	// Priorities are weights for a random choice. With 3 on one matching subtile and 1 on another,
	// the first is drawn three times out of four.
	ClassDB::bind_method({ "autotile_set_subtile_priority", "id", "coord", "priority" }, &TileSet::autotile_set_subtile_priority);
	ClassDB::bind_method({ "autotile_get_subtile_priority", "id", "coord" }, &TileSet::autotile_get_subtile_priority);
	ClassDB::bind_method({ "autotile_set_z_index", "id", "coord", "z_index" }, &TileSet::autotile_set_z_index);
	ClassDB::bind_method({ "autotile_get_z_index", "id", "coord" }, &TileSet::autotile_get_z_index);
	// Here and for navigation polygons the setter takes the resource before the coordinate, the
	// other way round than for priority and z index. An empty reference removes the subtile's
	// entry.
	ClassDB::bind_method({ "autotile_set_light_occluder", "id", "light_occluder", "coord" }, &TileSet::autotile_set_light_occluder);
	ClassDB::bind_method({ "autotile_get_light_occluder", "id", "coord" }, &TileSet::autotile_get_light_occluder);
	ClassDB::bind_method(
			{ "autotile_set_navigation_polygon", "id", "navigation_polygon", "coord" }, &TileSet::autotile_set_navigation_polygon);
	ClassDB::bind_method({ "autotile_get_navigation_polygon", "id", "coord" }, &TileSet::autotile_get_navigation_polygon);
	ClassDB::bind_method({ "autotile_set_bitmask", "id", "bitmask", "flag" }, &TileSet::autotile_set_bitmask);
	ClassDB::bind_method({ "autotile_get_bitmask", "id", "coord" }, &TileSet::autotile_get_bitmask);
	ClassDB::bind_method({ "autotile_set_bitmask_mode", "id", "mode" }, &TileSet::autotile_set_bitmask_mode);
	ClassDB::bind_method({ "autotile_get_bitmask_mode", "id" }, &TileSet::autotile_get_bitmask_mode);
	ClassDB::bind_method({ "autotile_set_spacing", "id", "spacing" }, &TileSet::autotile_set_spacing);
	ClassDB::bind_method({ "autotile_get_spacing", "id" }, &TileSet::autotile_get_spacing);
	ClassDB::bind_method({ "autotile_set_size", "id", "size" }, &TileSet::autotile_set_size);
	ClassDB::bind_method({ "autotile_get_size", "id" }, &TileSet::autotile_get_size);
	ClassDB::bind_method({ "tile_set_name", "id", "name" }, &TileSet::tile_set_name);
	ClassDB::bind_method({ "tile_get_name", "id" }, &TileSet::tile_get_name);
	ClassDB::bind_method({ "tile_set_texture", "id", "texture" }, &TileSet::tile_set_texture);
	ClassDB::bind_method({ "tile_get_texture", "id" }, &TileSet::tile_get_texture);
	ClassDB::bind_method({ "tile_set_normal_map", "id", "normal_map" }, &TileSet::tile_set_normal_map);
	ClassDB::bind_method({ "tile_get_normal_map", "id" }, &TileSet::tile_get_normal_map);
	ClassDB::bind_method({ "tile_set_material", "id", "material" }, &TileSet::tile_set_material);
	ClassDB::bind_method({ "tile_get_material", "id" }, &TileSet::tile_get_material);
	ClassDB::bind_method({ "tile_set_modulate", "id", "color" }, &TileSet::tile_set_modulate);
	ClassDB::bind_method({ "tile_get_modulate", "id" }, &TileSet::tile_get_modulate);
	ClassDB::bind_method({ "tile_set_texture_offset", "id", "texture_offset" }, &TileSet::tile_set_texture_offset);
	ClassDB::bind_method({ "tile_get_texture_offset", "id" }, &TileSet::tile_get_texture_offset);
	ClassDB::bind_method({ "tile_set_region", "id", "region" }, &TileSet::tile_set_region);
	ClassDB::bind_method({ "tile_get_region", "id" }, &TileSet::tile_get_region);
	// shape_id counts from 0 and stays below tile_get_shape_count. The stored property "3/shape"
	// has no such number: reading it gives shape 0, setting it sets all shapes of the tile.
	ClassDB::bind_method({ "tile_set_shape", "id", "shape_id", "shape" }, &TileSet::tile_set_shape);
	ClassDB::bind_method({ "tile_get_shape", "id", "shape_id" }, &TileSet::tile_get_shape);
	ClassDB::bind_method({ "tile_set_shape_offset", "id", "shape_id", "shape_offset" }, &TileSet::tile_set_shape_offset);
	ClassDB::bind_method({ "tile_get_shape_offset", "id", "shape_id" }, &TileSet::tile_get_shape_offset);
	ClassDB::bind_method({ "tile_set_shape_transform", "id", "shape_id", "shape_transform" }, &TileSet::tile_set_shape_transform);
	ClassDB::bind_method({ "tile_get_shape_transform", "id", "shape_id" }, &TileSet::tile_get_shape_transform);
	ClassDB::bind_method({ "tile_set_shape_one_way", "id", "shape_id", "one_way" }, &TileSet::tile_set_shape_one_way);
	ClassDB::bind_method({ "tile_get_shape_one_way", "id", "shape_id" }, &TileSet::tile_get_shape_one_way);
	ClassDB::bind_method({ "tile_set_shape_one_way_margin", "id", "shape_id", "one_way" }, &TileSet::tile_set_shape_one_way_margin);
	ClassDB::bind_method({ "tile_get_shape_one_way_margin", "id", "shape_id" }, &TileSet::tile_get_shape_one_way_margin);
	// The values at the end are defaults for the last two arguments, matched from the right:
	// one_way is false and autotile_coord is (0, 0) when a script passes just three. An argument
	// added at the end needs a default too, or these two would move to the wrong places.
	ClassDB::bind_method({ "tile_add_shape", "id", "shape", "shape_transform", "one_way", "autotile_coord" }, &TileSet::tile_add_shape,
			false, Vector2());
	ClassDB::bind_method({ "tile_get_shape_count", "id" }, &TileSet::tile_get_shape_count);
	// Scripts exchange the whole list of shapes as one Array, through the same two functions that
	// serve the stored property "shapes".
	ClassDB::bind_method({ "tile_set_shapes", "id", "shapes" }, &TileSet::_tile_set_shapes);
	ClassDB::bind_method({ "tile_get_shapes", "id" }, &TileSet::_tile_get_shapes);
	ClassDB::bind_method({ "tile_set_tile_mode", "id", "tilemode" }, &TileSet::tile_set_tile_mode);
	ClassDB::bind_method({ "tile_get_tile_mode", "id" }, &TileSet::tile_get_tile_mode);
	ClassDB::bind_method({ "tile_set_navigation_polygon", "id", "navigation_polygon" }, &TileSet::tile_set_navigation_polygon);
	ClassDB::bind_method({ "tile_get_navigation_polygon", "id" }, &TileSet::tile_get_navigation_polygon);
	ClassDB::bind_method(
			{ "tile_set_navigation_polygon_offset", "id", "navigation_polygon_offset" }, &TileSet::tile_set_navigation_polygon_offset);
	ClassDB::bind_method({ "tile_get_navigation_polygon_offset", "id" }, &TileSet::tile_get_navigation_polygon_offset);
	ClassDB::bind_method({ "tile_set_light_occluder", "id", "light_occluder" }, &TileSet::tile_set_light_occluder);
	ClassDB::bind_method({ "tile_get_light_occluder", "id" }, &TileSet::tile_get_light_occluder);
	ClassDB::bind_method({ "tile_set_occluder_offset", "id", "occluder_offset" }, &TileSet::tile_set_occluder_offset);
	ClassDB::bind_method({ "tile_get_occluder_offset", "id" }, &TileSet::tile_get_occluder_offset);
	ClassDB::bind_method({ "tile_set_z_index", "id", "z_index" }, &TileSet::tile_set_z_index);
	ClassDB::bind_method({ "tile_get_z_index", "id" }, &TileSet::tile_get_z_index);
	ClassDB::bind_method({ "remove_tile", "id" }, &TileSet::remove_tile);
	ClassDB::bind_method({ "clear" }, &TileSet::clear);
	ClassDB::bind_method({ "get_last_unused_tile_id" }, &TileSet::get_last_unused_tile_id);
	ClassDB::bind_method({ "find_tile_by_name", "name" }, &TileSet::find_tile_by_name);
	ClassDB::bind_method({ "get_tiles_ids" }, &TileSet::get_tiles_ids);

	// BITMASK_2X2 makes a match ignore the edges and the center; with the other modes only the
	// subtile's own flags say what to ignore.
	BIND_ENUM_CONSTANT(BITMASK_2X2);
	BIND_ENUM_CONSTANT(BITMASK_3X3_MINIMAL);
	BIND_ENUM_CONSTANT(BITMASK_3X3);
	// These are joined with | into the flags of a subtile. Shifted left by 16, the same constant
	// says that this place does not matter in a match.
	BIND_ENUM_CONSTANT(BIND_TOPLEFT);
	BIND_ENUM_CONSTANT(BIND_TOP);
	BIND_ENUM_CONSTANT(BIND_TOPRIGHT);
	BIND_ENUM_CONSTANT(BIND_LEFT);
	BIND_ENUM_CONSTANT(BIND_CENTER);
	BIND_ENUM_CONSTANT(BIND_RIGHT);
	BIND_ENUM_CONSTANT(BIND_BOTTOMLEFT);
	BIND_ENUM_CONSTANT(BIND_BOTTOM);
	BIND_ENUM_CONSTANT(BIND_BOTTOMRIGHT);
	// The numbers behind these names are what "tile_mode" stores, so changing them would change
	// the meaning of saved tile sets.
	BIND_ENUM_CONSTANT(SINGLE_TILE);
	BIND_ENUM_CONSTANT(AUTO_TILE);
	BIND_ENUM_CONSTANT(ATLAS_TILE);
}
