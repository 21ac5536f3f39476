/*
 * Rebuilds the quadrants of a tile map that are marked dirty: what a quadrant has drawn, its
 * collision shapes, navigation polygons and occluders are cleared and made again from its cells.
 * Settings common to all quadrants are read once into a pass. Each cell's place is worked out once
 * and handed to the functions that draw it and add the rest, while a batch carries the current
 * canvas item from cell to cell. Draw order is settled after the last quadrant, since it depends
 * on how many items each one has.
 */
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"
#include "scene/2d/physics/area_2d.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/textures/filter_clip.h"
#include "scene/tree/scene_tree.h"

struct TileMap::UpdatePass {
	Vector2 draw_offset;
	// From the map to the `Navigation2D` above it.
	Transform2D navigation_transform;
	bool is_showing_shapes = false;
	Color shape_color;
	bool is_showing_navigation = false;
	Color navigation_color;
	// What `TileSet` keeps the convex parts of a shape under.
	const String parts_name = "decomposed";
};

// What the cells before handed on to the next one of a quadrant.
struct TileMap::Batch {
	RID item;
	Ref<ShaderMaterial> material;
	int z_index = 0;
	// Shows shapes above everything, while somebody wants to see them.
	RID shape_item;
	// Runs on over all batches of a quadrant, since they share one body or shape owner. A new
	// batch must not set it back.
	int shape_count = 0;
};

// A cell that is built just now, and its tile.
struct TileMap::CellPlace {
	const PosKey &key;
	const Cell &cell;
	const TileSet::TileData &tile;
	const bool has_subtiles;
	// Relative to the quadrant.
	const Vector2 offset;
	// Of the picture.
	const Rect2 region;
	const Size2 size;
};

void TileMap::update_dirty_quadrants() {
	// When the update can't run, the quadrants stay in the list for a later call. `end()` stands
	// first and so is called even outside the tree or without a set.
	if (!quadrants_update.end() || !is_inside_tree() || tile_set.is_null()) {
		return;
	}
	UpdatePass pass;
	pass.draw_offset = _get_cell_draw_offset();
	if (navigation) {
		pass.navigation_transform = get_relative_transform_to_parent(navigation);
	}
	pass.is_showing_shapes = show_collision && get_tree()->is_debugging_collisions_hint();
	pass.shape_color = get_tree()->get_collision_debug_color();
	pass.is_showing_navigation = get_tree()->is_debugging_navigation_hint();
	pass.navigation_color = get_tree()->get_navigation_debug_color();
	while (SelfList<Quadrant> *dirty = dirty_quadrant_list.first()) {
		dirty->remove_from_list();
		_update_quadrant(pass, *dirty->self());
	}
	if (quadrant_order_dirty) {
		_update_draw_order();
	}
	if (quadrant_rect_dirty) {
		// Set back before the call, because nothing of the map may be touched after it.
		quadrant_rect_dirty = false;
		// Whoever hears of it may free the map.
		item_rect_changed();
	}
}

// Quadrants are drawn one after the other, below the map's children. Only those that moved in the order are told.
void TileMap::_update_draw_order() {
	quadrant_order_dirty = false;
	int index = INT32_MIN;
	for (auto &[key, quadrant] : quadrant_map) {
		if (quadrant.draw_index != index) {
			_set_draw_index(quadrant, index);
		}
		// With 3, 0 and 2 items the quadrants begin at INT32_MIN, INT32_MIN + 3 and again
		// INT32_MIN + 3; an empty one takes no place.
		index += quadrant.canvas_items.size();
	}
}

void TileMap::_set_draw_index(Quadrant &r_quadrant, int p_index) {
	r_quadrant.draw_index = p_index;
	for (const RID &item : r_quadrant.canvas_items) {
		VisualServer::get_singleton()->canvas_item_set_draw_index(item, p_index++);
	}
}

void TileMap::_update_quadrant(const UpdatePass &p_pass, Quadrant &r_quadrant) {
	const int old_item_count = r_quadrant.canvas_items.size();
	_free_canvas_items(r_quadrant);
	// The shapes added below are numbered from 0 again, which only fits a body or owner that has
	// been emptied.
	if (!use_parent) {
		Physics2DServer::get_singleton()->body_clear_shapes(r_quadrant.body);
	} else if (collision_parent) {
		collision_parent->shape_owner_clear_shapes(r_quadrant.shape_owner_id);
	}
	_free_polygons(r_quadrant);

	Batch batch;
	const TileSet::TileData *tile = nullptr;
	int tile_id = INVALID_CELL;
	for (CellMap::Element *E = _get_next_cell(r_quadrant, nullptr); E; E = _get_next_cell(r_quadrant, E)) {
		const Cell &cell = E->value();
		// The tile is looked up only when the number differs from the last cell's. A missing tile
		// leaves null and is looked up again for each of its cells.
		if (!tile || cell.id != tile_id) {
			tile_id = cell.id;
			tile = tile_set->find_tile(tile_id);
		}
		// Without a texture a cell gets no shapes, navigation or occluder either.
		if (!tile || tile->texture.is_null()) {
			continue;
		}
		const bool has_subtiles = tile->tile_mode == TileSet::AUTO_TILE || tile->tile_mode == TileSet::ATLAS_TILE;
		Rect2 region = tile->region;
		// Wide enough that the z of tile and subtile can be added without overflow before the sum
		// is clamped.
		int64_t z_index = tile->z_index;
		if (has_subtiles) {
			const Vector2 coord = cell.get_autotile_coord();
			region.size = tile->autotile.size;
			// With a size of 64 by 64 and a spacing of 2, subtile (3, 1) starts (198, 66) behind
			// the start of the tile's region.
			region.position += (region.size + Vector2(tile->autotile.spacing, tile->autotile.spacing)) * coord;
			z_index += TileSet::get_for_subtile(tile->autotile.z_index_map, coord);
		}
		const Vector2 offset = _map_cell_to_world(E->key().x, E->key().y) - r_quadrant.pos + p_pass.draw_offset;
		const CellPlace place = { E->key(), cell, *tile, has_subtiles, offset, region,
			region == Rect2() ? tile->texture->get_size() : region.size };
		// The batch stores the clamped value, so the comparison has to use it too. Otherwise a z
		// beyond the limit would never match, and each such cell would begin a batch of its own.
		z_index = CLAMP(z_index, int64_t(VisualServer::CANVAS_ITEM_Z_MIN), int64_t(VisualServer::CANVAS_ITEM_Z_MAX));
		// Only the last batch can go on: materials A, A, B, A make three items. Putting the last
		// cell on the first item would draw it below B.
		if (!batch.item.is_valid() || tile->material != batch.material || z_index != batch.z_index) {
			_begin_batch(p_pass, r_quadrant, batch, tile->material, int(z_index));
		}
		_draw_tile(batch, place);
		_add_cell_shapes(p_pass, r_quadrant, batch, place);
		if (navigation) {
			_add_cell_navigation(p_pass, r_quadrant, batch, place);
		}
		_add_cell_occluder(r_quadrant, place);
	}
	// The quadrants behind this one only move when it needs more places or fewer.
	_set_draw_index(r_quadrant, r_quadrant.draw_index);
	quadrant_order_dirty = quadrant_order_dirty || r_quadrant.canvas_items.size() != old_item_count;
}

// Makes the canvas item that the following cells draw on, placed at the quadrant's position.
// `canvas_items` also holds the debug items and gives the draw order; `tile_items` holds only
// those with tiles.
void TileMap::_begin_batch(
		const UpdatePass &p_pass, Quadrant &r_quadrant, Batch &r_batch, const Ref<ShaderMaterial> &p_material, int p_z_index) {
	VisualServer *server = VisualServer::get_singleton();
	r_batch.item = server->canvas_item_create();
	r_batch.material = p_material;
	r_batch.z_index = p_z_index;
	if (p_material.is_valid()) {
		server->canvas_item_set_material(r_batch.item, p_material->get_rid());
	}
	server->canvas_item_set_parent(r_batch.item, get_canvas_item());
	server->canvas_item_set_use_parent_material(r_batch.item, _is_material_inherited());
	server->canvas_item_set_transform(r_batch.item, Transform2D(0, r_quadrant.pos));
	server->canvas_item_set_light_mask(r_batch.item, get_light_mask());
	server->canvas_item_set_z_index(r_batch.item, p_z_index);
	server->canvas_item_set_self_modulate(r_batch.item, get_self_modulate());
	r_quadrant.canvas_items.push_back(r_batch.item);
	r_quadrant.tile_items.push_back(r_batch.item);
	if (p_pass.is_showing_shapes) {
		r_batch.shape_item = _add_debug_item(r_quadrant, r_batch, VisualServer::CANVAS_ITEM_Z_MAX - 1);
	}
}

// The new item is a child of the batch's item and so takes over the quadrant's position. Being
// listed in `canvas_items`, it counts in the draw order too.
RID TileMap::_add_debug_item(Quadrant &r_quadrant, const Batch &p_batch, int p_z_index) {
	VisualServer *server = VisualServer::get_singleton();
	const RID item = server->canvas_item_create();
	server->canvas_item_set_parent(item, p_batch.item);
	server->canvas_item_set_z_as_relative_to_parent(item, false);
	server->canvas_item_set_z_index(item, p_z_index);
	r_quadrant.canvas_items.push_back(item);
	return item;
}

void TileMap::_draw_tile(const Batch &p_batch, const CellPlace &p_place) {
	// Tiles are drawn a little larger, so that no gap shines through between neighbours.
	constexpr float OVERLAP = 0.00001f;
	const Cell &cell = p_place.cell;
	const TileSet::TileData &tile = p_place.tile;
	Rect2 rect(p_place.offset.floor(), p_place.size + Vector2(OVERLAP, OVERLAP));
	Vector2 offset = tile.texture_offset;
	if (_is_placed_by_origin()) {
		offset += _get_flip_correction(cell, rect.size);
	}
	// The texture swaps its axes itself when it is drawn.
	if (cell.transpose) {
		SWAP(offset.x, offset.y);
		if (centered_textures) {
			// `rect.size` itself stays unswapped, so the swapped size is used here: a picture of
			// 64 by 32 in a cell of 64 by 64 moves by (32, 32) - (16, 32) = (16, 0).
			rect.position += Vector2(cell_size / 2) - Vector2(rect.size.y, rect.size.x) * 0.5f;
		}
	} else if (centered_textures) {
		rect.position += _get_centering(rect.size);
	}
	// A negative size mirrors.
	if (cell.flip_h) {
		// Comes after the centering, which needs the positive size. The offset is mirrored with
		// the picture.
		rect.size.x = -rect.size.x;
		offset.x = -offset.x;
	}
	if (cell.flip_v) {
		rect.size.y = -rect.size.y;
		offset.y = -offset.y;
	}
	if (!_is_placed_by_origin() || (tile_origin >= TILE_ORIGIN_TOP_LEFT && tile_origin <= TILE_ORIGIN_BOTTOM_LEFT)) {
		rect.position += offset;
	}
	if (_is_placed_by_origin()) {
		// A mirrored tile moves the other way: with a cell height of 64, the origin at the bottom
		// left and only `flip_v` set, by (0, -64).
		const Vector2 towards(cell.flip_h ? -1 : 1, cell.flip_v ? -1 : 1);
		if (tile_origin == TILE_ORIGIN_CENTER) {
			rect.position += towards * Vector2(cell_size / 2);
		} else if (tile_origin == TILE_ORIGIN_BOTTOM_LEFT) {
			rect.position += towards * (cell.transpose ? Vector2(cell_size.x, 0) : Vector2(0, cell_size.y));
		}
	}

	if (p_place.region == Rect2()) {
		tile.texture->draw_rect(p_batch.item, rect, false, tile.modulate, cell.transpose, tile.normal_map);
	} else {
		const FilterClip clip(p_batch.item, clip_uv);
		tile.texture->draw_rect_region(p_batch.item, rect, p_place.region, tile.modulate, cell.transpose, tile.normal_map, clip_uv);
	}
}

// Pictures that aren't square move when they are mirrored or transposed.
Vector2 TileMap::_get_flip_correction(const Cell &p_cell, const Size2 &p_size) {
	const bool h = p_cell.flip_h, v = p_cell.flip_v, transpose = p_cell.transpose;
	// At most one axis is corrected, by the difference of the sides: 32 by 64 with `flip_h` and
	// `transpose` gives (0, 32), with `flip_h` alone nothing.
	if (p_size.y > p_size.x && ((h && (v || transpose)) || (v && !transpose))) {
		return Vector2(0, p_size.y - p_size.x);
	}
	if (p_size.y < p_size.x && ((v && (h || transpose)) || (h && !transpose))) {
		return Vector2(p_size.x - p_size.y, 0);
	}
	return Vector2();
}

// To whole pixels.
Vector2 TileMap::_get_centering(const Size2 &p_size) const {
	// Half the size is cut to a whole number: in a cell 64 wide, a picture of 33 starts at 32 - 16
	// = 16 instead of 15.5.
	return Vector2(cell_size / 2) - Vector2(std::trunc(p_size.x * 0.5f), std::trunc(p_size.y * 0.5f));
}

// Where something lies that the tile has at an offset: transposed and mirrored like its picture.
Transform2D TileMap::_get_transform_in_cell(const CellPlace &p_place, Vector2 p_offset) const {
	// The offset is moved for the origin, swapped when transposed, then measured from the far side
	// when mirrored. The size is swapped along with it, since mirroring needs the sides as they
	// are seen. When neither origin nor centering applies, an offset of (10, 4) in a picture of 64
	// by 32, transposed and flipped in x, becomes (4, 10) and then (32 - 4, 10) = (28, 10).
	const Cell &cell = p_place.cell;
	Size2 size = p_place.size;
	if (_is_placed_by_origin()) {
		if (tile_origin == TILE_ORIGIN_BOTTOM_LEFT) {
			p_offset.y += cell_size.y;
		} else if (tile_origin == TILE_ORIGIN_CENTER) {
			p_offset += cell_size / 2;
		}
		p_offset += _get_flip_correction(cell, size);
	}
	Transform2D xform;
	if (cell.transpose) {
		xform = Transform2D(0, 1, 1, 0, 0, 0);
		SWAP(p_offset.x, p_offset.y);
		SWAP(size.x, size.y);
	}
	if (cell.flip_h) {
		xform.scale_basis(Vector2(-1, 1));
		p_offset.x = size.x - (_is_placed_by_origin() && tile_origin == TILE_ORIGIN_CENTER ? p_offset.x * 0.5f : p_offset.x);
	}
	if (cell.flip_v) {
		xform.scale_basis(Vector2(1, -1));
		p_offset.y = size.y + (_is_placed_by_origin() && tile_origin != TILE_ORIGIN_TOP_LEFT ? p_offset.y : -p_offset.y);
	}
	if (centered_textures) {
		p_offset += _get_centering(size);
	}
	xform.set_origin(p_place.offset.floor() + p_offset);
	return xform;
}

void TileMap::_add_cell_shapes(const UpdatePass &p_pass, const Quadrant &p_quadrant, Batch &r_batch, const CellPlace &p_place) {
	for (const TileSet::ShapeData &data : p_place.tile.shapes) {
		const bool is_elsewhere =
				p_place.tile.tile_mode != TileSet::SINGLE_TILE && data.autotile_coord != p_place.cell.get_autotile_coord();
		if (data.shape.is_null() || is_elsewhere) {
			continue;
		}
		// The shape's own origin has gone through the cell's turns and is in the first factor, so
		// the second must come without it, or it would count twice.
		const Transform2D xform = _get_transform_in_cell(p_place, data.shape_transform.get_origin()) * data.shape_transform.untranslated();
		if (p_pass.is_showing_shapes) {
			VisualServer::get_singleton()->canvas_item_add_set_transform(r_batch.shape_item, xform);
			data.shape->draw(r_batch.shape_item, p_pass.shape_color);
		}
		// A shape without parts is added whole. Otherwise its parts stand in for it, each with a
		// number of its own and the one-way settings of the whole.
		if (!data.shape->has_meta(p_pass.parts_name)) {
			_add_cell_shape(r_batch.shape_count, p_quadrant, data.shape, data, xform, p_place.key);
			continue;
		}
		const Array parts = data.shape->get_meta(p_pass.parts_name);
		for (int i = 0; i < parts.size(); ++i) {
			if (const Ref<ConvexPolygonShape2D> part = parts[i]; part.is_valid()) {
				_add_cell_shape(r_batch.shape_count, p_quadrant, part, data, xform, p_place.key);
			} else {
				print_error("The TileSet assigned to the TileMap " + get_name() + " has an invalid convex shape.");
			}
		}
	}
	if (p_pass.is_showing_shapes) {
		VisualServer::get_singleton()->canvas_item_add_set_transform(r_batch.shape_item, Transform2D());
	}
}

// Bodies know their shapes by the cell.
void TileMap::_add_cell_shape(int &r_index, const Quadrant &p_quadrant, const Ref<Shape2D> &p_shape, const TileSet::ShapeData &p_data,
		const Transform2D &p_xform, const Vector2 &p_cell) {
	Physics2DServer *server = Physics2DServer::get_singleton();
	RID body = p_quadrant.body;
	// For the quadrant's own body this is the number that the shape added next gets, as both count
	// up from 0.
	int index = r_index++;
	if (!use_parent) {
		server->body_add_shape(body, p_shape->get_rid(), p_xform);
	} else if (collision_parent) {
		collision_parent->shape_owner_add_shape(p_quadrant.shape_owner_id, p_shape);
		body = collision_parent->get_rid();
		// The parent can have shapes of other owners, so the number within this owner is turned
		// into one of the whole parent.
		index = collision_parent->shape_owner_get_shape_index(p_quadrant.shape_owner_id, index);
		// The shape lies in the parent's space, so the map's transform and the quadrant's position
		// come on top.
		const Transform2D xform = get_transform() * Transform2D(0, p_quadrant.pos) * p_xform;
		if (cast_to<Area2D>(collision_parent)) {
			server->area_set_shape_transform(body, index, xform);
			return;
		}
		server->body_set_shape_transform(body, index, xform);
	} else {
		return;
	}
	server->body_set_shape_metadata(body, index, p_cell);
	server->body_set_shape_as_one_way_collision(body, index, p_data.one_way, p_data.one_way_margin);
}

void TileMap::_add_cell_navigation(const UpdatePass &p_pass, Quadrant &r_quadrant, const Batch &p_batch, const CellPlace &p_place) {
	const TileSet::TileData &tile = p_place.tile;
	// A subtile without a polygon doesn't fall back on the tile's own.
	const Ref<NavigationPolygon> polygon = p_place.has_subtiles
			? TileSet::get_for_subtile(tile.autotile.navpoly_map, p_place.cell.get_autotile_coord())
			: tile.navigation_polygon;
	if (polygon.is_null()) {
		return;
	}
	const Transform2D xform = _get_transform_in_cell(p_place, p_place.has_subtiles ? Vector2() : tile.navigation_polygon_offset);
	const Transform2D map_xform = Transform2D(0, r_quadrant.pos) * xform;
	// Needs `navigation`, which the caller checks. The transform kept here is relative to the map,
	// so it doesn't depend on where the map lies in the navigation node.
	r_quadrant.navpoly_ids.push_back({ navigation->navpoly_add(polygon, p_pass.navigation_transform * map_xform), map_xform });
	if (p_pass.is_showing_navigation) {
		const RID item = _add_debug_item(r_quadrant, p_batch, VisualServer::CANVAS_ITEM_Z_MAX - 2);
		VisualServer::get_singleton()->canvas_item_set_transform(item, xform);
		_draw_navigation(item, polygon, p_pass.navigation_color);
	}
}

static bool are_indices_valid(const Vector<int> &p_indices, int vsize) {
	for (int idx : p_indices) {
		FAIL_INDEX_V(idx, vsize, false);
	}
	return true;
}

void TileMap::_draw_navigation(const RID &p_item, const Ref<NavigationPolygon> &p_polygon, const Color &p_color) {
	const PoolVector2Array vertices = p_polygon->get_vertices();
	Vector<Vector2> points;
	Vector<Color> colors;
	if (vertices.size() < 3 || points.resize(vertices.size()) != OK || colors.resize(vertices.size()) != OK) {
		return;
	}
	std::copy_n(vertices.read().ptr(), vertices.size(), points.ptrw());
	colors.fill(p_color);
	Vector<int> indices;
	for (int i = 0; i < p_polygon->get_polygon_count(); ++i) {
		const Vector<int> corners = p_polygon->get_polygon(i);
		// A polygon with an index outside the points is left out; the others are still drawn.
		if (!are_indices_valid(corners, points.size())) {
			continue;
		}
		for (int j = 2; j < corners.size(); ++j) {
			// A fan around the first corner, which suits convex polygons: corners 4, 5, 6, 7 give
			// (4, 5, 6) and (4, 6, 7). Fewer than three corners give nothing.
			indices.append_array({ corners[0], corners[j - 1], corners[j] });
		}
	}
	VisualServer::get_singleton()->canvas_item_add_triangle_array(p_item, indices, points, colors);
}

void TileMap::_add_cell_occluder(Quadrant &r_quadrant, const CellPlace &p_place) {
	const TileSet::TileData &tile = p_place.tile;
	const Ref<OccluderPolygon2D> polygon = p_place.has_subtiles
			? TileSet::get_for_subtile(tile.autotile.occluder_map, p_place.cell.get_autotile_coord())
			: tile.light_occluder;
	if (polygon.is_null()) {
		return;
	}
	VisualServer *server = VisualServer::get_singleton();
	const Transform2D xform = Transform2D(0, r_quadrant.pos) * _get_transform_in_cell(p_place, tile.occluder_offset);
	const RID occluder = server->canvas_light_occluder_create();
	// An occluder hangs on the canvas and not on the map's item, so it needs the global transform.
	// What is stored below leaves that out and stays right when the map moves.
	server->canvas_light_occluder_set_transform(occluder, get_global_transform() * xform);
	server->canvas_light_occluder_set_polygon(occluder, polygon->get_rid());
	server->canvas_light_occluder_attach_to_canvas(occluder, get_canvas());
	server->canvas_light_occluder_set_light_mask(occluder, occluder_light_mask);
	r_quadrant.occluder_instances.push_back({ occluder, xform });
}
