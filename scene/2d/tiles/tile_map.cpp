/*
 * Holds the map's settings and what happens to it in the tree. Settings that change what a
 * quadrant consists of rebuild all quadrants, while those that the servers can change on a live
 * object, such as friction, layers or light masks, are written to the existing ones. Entering the
 * tree finds the parent that collides and the navigation node and then builds; leaving takes
 * bodies, shapes and polygons out again. The mode `use_parent` decides throughout whether
 * quadrants have bodies or shape owners.
 */
#include "scene/2d/tiles/tile_map.h"

#include "core/object/object_guard.h"
#include "scene/2d/physics/collision_object_2d.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/physics/collision_bits.h"
#include "scene/tree/scene_string_names.h"
#include "scene/worlds/world_2d.h"

// Without this no NOTIFICATION_TRANSFORM_CHANGED would arrive, and bodies and occluders would stay
// behind when the map moves.
TileMap::TileMap() { set_notify_transform(true); }

TileMap::~TileMap() {
	if (tile_set.is_valid()) {
		// Others may hold the set longer than the map lives, so it must not keep a pointer to the
		// map.
		tile_set->remove_change_receptor(this);
	}
	clear();
}

void TileMap::_rebuild_and_announce() {
	// The rebuild can run code that frees the map; the signal is only emitted if it is still
	// there.
	const ObjectGuard guard(this);
	_recreate_quadrants();
	if (guard) {
		emit_signal("settings_changed");
	}
}

void TileMap::set_tileset(const Ref<TileSet> &p_tileset) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// The old set is let go before the new one is connected, so giving the same set again doesn't
	// connect twice.
	if (tile_set.is_valid()) {
		tile_set->disconnect(changed, this, "_recreate_quadrants");
		tile_set->remove_change_receptor(this);
	}
	tile_set = p_tileset;
	if (tile_set.is_valid()) {
		tile_set->connect(changed, this, "_recreate_quadrants");
		tile_set->add_change_receptor(this);
	} else {
		clear();
	}
	_rebuild_and_announce();
}

void TileMap::set_cell_size(const Size2 &p_size) {
	FAIL_IF(p_size.x < 1 || p_size.y < 1);
	// Fractions are cut off: (16.9, 32) becomes (16, 32). MAX keeps the size at 1 or more even for
	// a NaN, which passes the comparison above.
	_set_and_announce(cell_size, Size2i(MAX(truncate_to_int(p_size.x), 1), MAX(truncate_to_int(p_size.y), 1)));
}

void TileMap::set_quadrant_size(int p_size) {
	FAIL_IF(p_size < 1, "Quadrant size cannot be smaller than 1.");
	_set_and_announce(quadrant_size, p_size);
}

void TileMap::set_y_sort_mode(bool p_enable) {
	y_sort_mode = p_enable;
	// The server sorts only whole items, hence the rebuild after it: the quadrants shrink from
	// `quadrant_size` to one cell, or grow back.
	VisualServer::get_singleton()->canvas_item_set_sort_children_by_y(get_canvas_item(), y_sort_mode);
	_rebuild_and_announce();
}

void TileMap::set_clip_uv(bool p_enable) {
	if (clip_uv != p_enable) {
		clip_uv = p_enable;
		_recreate_quadrants();
	}
}

void TileMap::set_show_collision(bool p_enable) {
	show_collision = p_enable;
	_recreate_quadrants();
}

void TileMap::set_collision_use_kinematic(bool p_use_kinematic) {
	use_kinematic = p_use_kinematic;
	_recreate_quadrants();
}

void TileMap::set_collision_use_parent(bool p_use_parent) {
	if (use_parent == p_use_parent) {
		return;
	}
	// Has to come before the switch: the quadrants must be taken down under the old mode, while
	// `use_parent` and `collision_parent` still tell where their shapes are.
	_clear_quadrants();
	use_parent = p_use_parent;
	// The parent gets the shapes where the map's own transform puts them.
	set_notify_local_transform(use_parent);
	collision_parent = use_parent && is_inside_tree() ? cast_to<CollisionObject2D>(get_parent()) : nullptr;
	_recreate_quadrants();
}

// Changes the bodies in place. With `use_parent` there are none, and the value is only kept in its
// member.
void TileMap::_set_body_param(Physics2DServer::BodyParameter p_param, float p_value) {
	for (auto &[key, quadrant] : quadrant_map) {
		if (!use_parent) {
			Physics2DServer::get_singleton()->body_set_param(quadrant.body, p_param, p_value);
		}
	}
}

void TileMap::set_collision_friction(float p_friction) {
	friction = p_friction;
	_set_body_param(Physics2DServer::BODY_PARAM_FRICTION, friction);
}

void TileMap::set_collision_bounce(float p_bounce) {
	bounce = p_bounce;
	_set_body_param(Physics2DServer::BODY_PARAM_BOUNCE, bounce);
}

void TileMap::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	for (auto &[key, quadrant] : quadrant_map) {
		if (!use_parent) {
			Physics2DServer::get_singleton()->body_set_collision_layer(quadrant.body, collision_layer);
		}
	}
}

void TileMap::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	for (auto &[key, quadrant] : quadrant_map) {
		if (!use_parent) {
			Physics2DServer::get_singleton()->body_set_collision_mask(quadrant.body, collision_mask);
		}
	}
}

// A single bit is changed by writing the whole number again, which also brings it to the body of
// each quadrant.
void TileMap::set_collision_layer_bit(int p_bit, bool p_value) { set_collision_layer(with_bit(collision_layer, p_bit, p_value)); }
bool TileMap::get_collision_layer_bit(int p_bit) const { return has_bit(collision_layer, p_bit); }
void TileMap::set_collision_mask_bit(int p_bit, bool p_value) { set_collision_mask(with_bit(collision_mask, p_bit, p_value)); }
bool TileMap::get_collision_mask_bit(int p_bit) const { return has_bit(collision_mask, p_bit); }

void TileMap::set_occluder_light_mask(int p_mask) {
	occluder_light_mask = p_mask;
	for (const auto &[key, quadrant] : quadrant_map) {
		for (const Occluder &occluder : quadrant.occluder_instances) {
			VisualServer::get_singleton()->canvas_light_occluder_set_light_mask(occluder.id, occluder_light_mask);
		}
	}
}

void TileMap::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _enter_tree(); break;
		case NOTIFICATION_EXIT_TREE: _exit_tree(); break;
		// The parent holds the shapes in its own space, so moving the map within the parent means
		// adding them anew. The map's own bodies are moved by the other notification instead.
		case NOTIFICATION_LOCAL_TRANSFORM_CHANGED:
			if (use_parent) {
				_recreate_quadrants();
			}
			break;
		case NOTIFICATION_TRANSFORM_CHANGED: _update_quadrant_transforms(); break;
	}
}

void TileMap::_enter_tree() {
	_clear_quadrants();
	// Takes the nearest `Navigation2D` up the chain of `Node2D` ancestors; an ancestor of another
	// kind ends the search. It relies on `navigation` being null at the start, which `_exit_tree`
	// sees to.
	for (Node2D *node = this; node && !navigation; node = cast_to<Node2D>(node->get_parent())) {
		navigation = cast_to<Navigation2D>(node);
	}
	collision_parent = use_parent ? cast_to<CollisionObject2D>(get_parent()) : nullptr;
	quadrants_update.begin();
	_recreate_quadrants();
}

// The quadrants stay in the map and only withdraw from the world around them. Both pointers are
// cleared after the loop, which still needs the parent to remove the owners.
void TileMap::_exit_tree() {
	for (auto &[key, quadrant] : quadrant_map) {
		if (!use_parent) {
			// An empty space takes the body out of the simulation without freeing it.
			Physics2DServer::get_singleton()->body_set_space(quadrant.body, RID());
		} else if (collision_parent) {
			collision_parent->remove_shape_owner(quadrant.shape_owner_id);
			// The parent no longer knows the old id, so it must not be used again.
			quadrant.shape_owner_id = Quadrant::NO_OWNER;
		}
		_free_polygons(quadrant);
	}
	collision_parent = nullptr;
	navigation = nullptr;
}

void TileMap::_update_quadrant_transforms() {
	if (!is_inside_tree()) {
		return;
	}
	const Transform2D global_transform = get_global_transform();
	const Transform2D navigation_transform = navigation ? get_relative_transform_to_parent(navigation) : Transform2D();
	for (auto &[key, quadrant] : quadrant_map) {
		if (!use_parent) {
			// The body sits at the quadrant's corner: at `pos` (1024, 0) in a map moved to (100,
			// 50) it comes to (1124, 50).
			Physics2DServer::get_singleton()->body_set_state(
					quadrant.body, Physics2DServer::BODY_STATE_TRANSFORM, global_transform * Transform2D(0, quadrant.pos));
		}
		for (const NavPoly &polygon : quadrant.navpoly_ids) {
			// `navigation` isn't checked here, so `navpoly_ids` must be empty whenever it is null.
			// Polygons are placed relative to that node, not to the world.
			navigation->navpoly_set_transform(polygon.id, navigation_transform * polygon.xform);
		}
		for (const Occluder &occluder : quadrant.occluder_instances) {
			VisualServer::get_singleton()->canvas_light_occluder_set_transform(occluder.id, global_transform * occluder.xform);
		}
	}
}

// Items are separate objects in the server and have to be told to use the map's material, be it
// its own or one that it inherits itself.
void TileMap::_update_items_material() {
	for (const auto &[key, quadrant] : quadrant_map) {
		for (const RID &item : quadrant.canvas_items) {
			VisualServer::get_singleton()->canvas_item_set_use_parent_material(item, _is_material_inherited());
		}
	}
}

void TileMap::set_material(const Ref<Material> &p_material) {
	// The base comes first, since `_is_material_inherited` reads the values that it stores.
	Node2D::set_material(p_material);
	_update_items_material();
}

void TileMap::set_use_parent_material(bool p_enable) {
	Node2D::set_use_parent_material(p_enable);
	_update_items_material();
}

void TileMap::set_light_mask(int p_light_mask) {
	Node2D::set_light_mask(p_light_mask);
	for (const auto &[key, quadrant] : quadrant_map) {
		for (const RID &item : quadrant.canvas_items) {
			VisualServer::get_singleton()->canvas_item_set_light_mask(item, get_light_mask());
		}
	}
}

void TileMap::set_self_modulate(const Color &p_self_modulate) {
	Node2D::set_self_modulate(p_self_modulate);
	for (const auto &[key, quadrant] : quadrant_map) {
		// Self modulation doesn't pass from an item to its children, so each gets it directly.
		// Only items that draw tiles do; those for shapes and navigation keep their colours.
		for (const RID &item : quadrant.tile_items) {
			VisualServer::get_singleton()->canvas_item_set_self_modulate(item, get_self_modulate());
		}
	}
}

// Only passes the news on to listeners. Rebuilding hangs on the set's `changed` signal, connected
// in `set_tileset`.
void TileMap::change_callback(Object *p_changed, const char *p_property) {
	if (tile_set.is_valid() && p_changed == tile_set.ptr()) {
		emit_signal("settings_changed");
	}
}

void TileMap::validate_property_info(PropertyInfo &r_property) const {
	Node2D::validate_property_info(r_property);
	// The parent's own settings count now, so `collision_layer` and the like leave the inspector
	// but are still saved. The switch itself stays visible, or it couldn't be turned off there.
	if (use_parent && r_property.name.begins_with("collision_") && r_property.name != "collision_use_parent") {
		r_property.usage = PROPERTY_USAGE_NOEDITOR;
	}
}

String TileMap::get_configuration_warning() const {
	return use_parent && !collision_parent ? String() : Node2D::get_configuration_warning();
}
