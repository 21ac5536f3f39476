/*
 * Registers the map's methods, properties, signal and constants with ClassDB, which makes them
 * reachable by name from scripts and the editor. Methods come first because the property table
 * refers to setters and getters by their bound names. Those names are strings, so the compiler
 * does not notice when one is changed in a single place. Some bindings also serve the class
 * itself, which reaches set_cell and update_dirty_quadrants by name.
 */
#include "core/object/property_table.h"
#include "scene/2d/tiles/tile_map.h"

void TileMap::_bind_methods() {
	// The first name in each list is what callers use, the others name the arguments in order.
	// Values after the method pointer are defaults for the last arguments.
	ClassDB::bind_method({ "set_tileset", "tileset" }, &TileMap::set_tileset);
	ClassDB::bind_method({ "get_tileset" }, &TileMap::get_tileset);
	ClassDB::bind_method({ "set_mode", "mode" }, &TileMap::set_mode);
	ClassDB::bind_method({ "get_mode" }, &TileMap::get_mode);
	ClassDB::bind_method({ "set_half_offset", "half_offset" }, &TileMap::set_half_offset);
	ClassDB::bind_method({ "get_half_offset" }, &TileMap::get_half_offset);
	ClassDB::bind_method({ "set_custom_transform", "custom_transform" }, &TileMap::set_custom_transform);
	ClassDB::bind_method({ "get_custom_transform" }, &TileMap::get_custom_transform);
	ClassDB::bind_method({ "set_cell_size", "size" }, &TileMap::set_cell_size);
	ClassDB::bind_method({ "get_cell_size" }, &TileMap::get_cell_size);
	ClassDB::bind_method({ "_set_old_cell_size", "size" }, &TileMap::_set_old_cell_size);
	ClassDB::bind_method({ "_get_old_cell_size" }, &TileMap::_get_old_cell_size);
	ClassDB::bind_method({ "set_quadrant_size", "size" }, &TileMap::set_quadrant_size);
	ClassDB::bind_method({ "get_quadrant_size" }, &TileMap::get_quadrant_size);
	ClassDB::bind_method({ "set_tile_origin", "origin" }, &TileMap::set_tile_origin);
	ClassDB::bind_method({ "get_tile_origin" }, &TileMap::get_tile_origin);
	ClassDB::bind_method({ "set_clip_uv", "enable" }, &TileMap::set_clip_uv);
	ClassDB::bind_method({ "get_clip_uv" }, &TileMap::get_clip_uv);
	ClassDB::bind_method({ "set_y_sort_mode", "enable" }, &TileMap::set_y_sort_mode);
	ClassDB::bind_method({ "is_y_sort_mode_enabled" }, &TileMap::is_y_sort_mode_enabled);
	ClassDB::bind_method({ "set_compatibility_mode", "enable" }, &TileMap::set_compatibility_mode);
	ClassDB::bind_method({ "is_compatibility_mode_enabled" }, &TileMap::is_compatibility_mode_enabled);
	ClassDB::bind_method({ "set_show_collision", "enable" }, &TileMap::set_show_collision);
	ClassDB::bind_method({ "is_show_collision_enabled" }, &TileMap::is_show_collision_enabled);
	ClassDB::bind_method({ "set_centered_textures", "enable" }, &TileMap::set_centered_textures);
	ClassDB::bind_method({ "is_centered_textures_enabled" }, &TileMap::is_centered_textures_enabled);
	// Read when a quadrant gets a body of its own: _add_quadrant then chooses between kinematic
	// and static mode.
	ClassDB::bind_method({ "set_collision_use_kinematic", "use_kinematic" }, &TileMap::set_collision_use_kinematic);
	ClassDB::bind_method({ "get_collision_use_kinematic" }, &TileMap::get_collision_use_kinematic);
	// When this is on, _add_quadrant makes no bodies and asks the parent collision object, if
	// there is one, for a shape owner.
	ClassDB::bind_method({ "set_collision_use_parent", "use_parent" }, &TileMap::set_collision_use_parent);
	ClassDB::bind_method({ "get_collision_use_parent" }, &TileMap::get_collision_use_parent);
	ClassDB::bind_method({ "set_collision_layer", "layer" }, &TileMap::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &TileMap::get_collision_layer);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &TileMap::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &TileMap::get_collision_mask);
	// The four methods that take a bit have no property row; the table exposes layer and mask as
	// whole numbers.
	ClassDB::bind_method({ "set_collision_layer_bit", "bit", "value" }, &TileMap::set_collision_layer_bit);
	ClassDB::bind_method({ "get_collision_layer_bit", "bit" }, &TileMap::get_collision_layer_bit);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &TileMap::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &TileMap::get_collision_mask_bit);
	ClassDB::bind_method({ "set_collision_friction", "value" }, &TileMap::set_collision_friction);
	ClassDB::bind_method({ "get_collision_friction" }, &TileMap::get_collision_friction);
	ClassDB::bind_method({ "set_collision_bounce", "value" }, &TileMap::set_collision_bounce);
	ClassDB::bind_method({ "get_collision_bounce" }, &TileMap::get_collision_bounce);
	ClassDB::bind_method({ "set_occluder_light_mask", "mask" }, &TileMap::set_occluder_light_mask);
	ClassDB::bind_method({ "get_occluder_light_mask" }, &TileMap::get_occluder_light_mask);
	// The four defaults belong to the last four of seven arguments, so x, y and tile are enough.
	// Passing INVALID_CELL as the tile erases the cell.
	ClassDB::bind_method({ "set_cell", "x", "y", "tile", "flip_x", "flip_y", "transpose", "autotile_coord" }, &TileMap::set_cell, false,
			false, false, Vector2());
	ClassDB::bind_method({ "set_cellv", "position", "tile", "flip_x", "flip_y", "transpose" }, &TileMap::set_cellv, false, false, false);
	// It calls set_cell by its bound name with the arguments in the order given above, so a change
	// to that list has to be made in both places.
	ClassDB::bind_method({ "_set_celld", "position", "data" }, &TileMap::_set_celld);
	ClassDB::bind_method({ "get_cell", "x", "y" }, &TileMap::get_cell);
	ClassDB::bind_method({ "get_cellv", "position" }, &TileMap::get_cellv);
	// The three flag getters give false for an empty cell as well, so get_cell is needed to tell
	// the cases apart.
	ClassDB::bind_method({ "is_cell_x_flipped", "x", "y" }, &TileMap::is_cell_x_flipped);
	ClassDB::bind_method({ "is_cell_y_flipped", "x", "y" }, &TileMap::is_cell_y_flipped);
	ClassDB::bind_method({ "is_cell_transposed", "x", "y" }, &TileMap::is_cell_transposed);
	ClassDB::bind_method({ "get_cell_autotile_coord", "x", "y" }, &TileMap::get_cell_autotile_coord);
	ClassDB::bind_method({ "fix_invalid_tiles" }, &TileMap::fix_invalid_tiles);
	ClassDB::bind_method({ "clear" }, &TileMap::clear);
	// Both lists of used cells are built anew on each call and are not tied to the map, so a
	// script may change cells while it goes through them.
	ClassDB::bind_method({ "get_used_cells" }, &TileMap::get_used_cells);
	ClassDB::bind_method({ "get_used_cells_by_id", "id" }, &TileMap::get_used_cells_by_id);
	ClassDB::bind_method({ "get_used_rect" }, &TileMap::get_used_rect);
	// Without the second argument the half offset of odd rows or columns is included, which makes
	// the result match world_to_map.
	ClassDB::bind_method({ "map_to_world", "map_position", "ignore_half_ofs" }, &TileMap::map_to_world, false);
	ClassDB::bind_method({ "world_to_map", "world_position" }, &TileMap::world_to_map);
	// Drops the quadrants but keeps the cells, from which _recreate_quadrants can build them
	// again.
	ClassDB::bind_method({ "_clear_quadrants" }, &TileMap::_clear_quadrants);
	ClassDB::bind_method({ "_recreate_quadrants" }, &TileMap::_recreate_quadrants);
	// _mark_quadrant_dirty puts this name in the message queue, so it must stay bound even if no
	// script calls it.
	ClassDB::bind_method({ "update_dirty_quadrants" }, &TileMap::update_dirty_quadrants);
	ClassDB::bind_method({ "update_bitmask_area", "position" }, &TileMap::update_bitmask_area);
	// Two equal corners select all used cells, so leaving out both arguments updates the whole
	// map.
	ClassDB::bind_method({ "update_bitmask_region", "start", "end" }, &TileMap::update_bitmask_region, Vector2(), Vector2());
	ClassDB::bind_method({ "_set_tile_data" }, &TileMap::_set_tile_data);
	ClassDB::bind_method({ "_get_tile_data" }, &TileMap::_get_tile_data);

	// Fields go by position, so a row with a hint must spell out PROPERTY_USAGE_DEFAULT before it,
	// while a plain row can stop after the getter. A group gathers the following rows that carry
	// its prefix. An enum hint without numbers counts from 0, so Isometric stands for 1 and the
	// entries must follow the order of the enum. A range hint gives minimum, maximum and step, and
	// guides the inspector without checking values that scripts pass.
	static constexpr PropertyRow PROPERTIES[] = {
		{ Variant::INT, "mode", "set_mode", "get_mode", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM, "Square,Isometric,Custom" },
		{ Variant::OBJECT, "tile_set", "set_tileset", "get_tileset", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RESOURCE_TYPE, "TileSet" },
		property_group("Cell", "cell_"),
		{ Variant::VECTOR2, "cell_size", "set_cell_size", "get_cell_size", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE, "1,8192,1" },
		{ Variant::INT, "cell_quadrant_size", "set_quadrant_size", "get_quadrant_size", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
				"1,128,1" },
		{ Variant::TRANSFORM2D, "cell_custom_transform", "set_custom_transform", "get_custom_transform" },
		{ Variant::INT, "cell_half_offset", "set_half_offset", "get_half_offset", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
				"Offset X,Offset Y,Disabled,Offset Negative X,Offset Negative Y" },
		{ Variant::INT, "cell_tile_origin", "set_tile_origin", "get_tile_origin", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_ENUM,
				"Top Left,Center,Bottom Left" },
		{ Variant::BOOL, "cell_y_sort", "set_y_sort_mode", "is_y_sort_mode_enabled" },
		{ Variant::BOOL, "show_collision", "set_show_collision", "is_show_collision_enabled" },
		{ Variant::BOOL, "compatibility_mode", "set_compatibility_mode", "is_compatibility_mode_enabled" },
		{ Variant::BOOL, "centered_textures", "set_centered_textures", "is_centered_textures_enabled" },
		{ Variant::BOOL, "cell_clip_uv", "set_clip_uv", "get_clip_uv" },
		property_group("Collision", "collision_"),
		{ Variant::BOOL, "collision_use_parent", "set_collision_use_parent", "get_collision_use_parent" },
		{ Variant::BOOL, "collision_use_kinematic", "set_collision_use_kinematic", "get_collision_use_kinematic" },
		{ Variant::REAL, "collision_friction", "set_collision_friction", "get_collision_friction", PROPERTY_USAGE_DEFAULT,
				PROPERTY_HINT_RANGE, "0,1,0.01" },
		{ Variant::REAL, "collision_bounce", "set_collision_bounce", "get_collision_bounce", PROPERTY_USAGE_DEFAULT, PROPERTY_HINT_RANGE,
				"0,1,0.01" },
		{ Variant::INT, "collision_layer", "set_collision_layer", "get_collision_layer", PROPERTY_USAGE_DEFAULT,
				PROPERTY_HINT_LAYERS_2D_PHYSICS },
		{ Variant::INT, "collision_mask", "set_collision_mask", "get_collision_mask", PROPERTY_USAGE_DEFAULT,
				PROPERTY_HINT_LAYERS_2D_PHYSICS },
		property_group("Occluder", "occluder_"),
		{ Variant::INT, "occluder_light_mask", "set_occluder_light_mask", "get_occluder_light_mask", PROPERTY_USAGE_DEFAULT,
				PROPERTY_HINT_LAYERS_2D_RENDER },
	};
	bind_properties(get_class_static(), PROPERTIES);
	// No row above declares format, so its default is registered separately.
	ClassDB::set_property_default_value(get_class_static(), "format", FORMAT_1);

	BIND_SIGNAL(MethodInfo("settings_changed"));

	// Bound as a plain constant outside the enums: get_cell returns it for an empty cell, and
	// set_cell takes it to erase one.
	BIND_CONSTANT(INVALID_CELL);
	BIND_ENUM_CONSTANT(MODE_SQUARE);
	BIND_ENUM_CONSTANT(MODE_ISOMETRIC);
	BIND_ENUM_CONSTANT(MODE_CUSTOM);
	BIND_ENUM_CONSTANT(HALF_OFFSET_X);
	BIND_ENUM_CONSTANT(HALF_OFFSET_Y);
	BIND_ENUM_CONSTANT(HALF_OFFSET_DISABLED);
	BIND_ENUM_CONSTANT(HALF_OFFSET_NEGATIVE_X);
	BIND_ENUM_CONSTANT(HALF_OFFSET_NEGATIVE_Y);
	BIND_ENUM_CONSTANT(TILE_ORIGIN_TOP_LEFT);
	BIND_ENUM_CONSTANT(TILE_ORIGIN_CENTER);
	BIND_ENUM_CONSTANT(TILE_ORIGIN_BOTTOM_LEFT);
}
