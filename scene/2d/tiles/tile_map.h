// Paints a level of cells, each with a tile of its `TileSet`. Setting a cell costs the same in a map of any size: cells are grouped in
// square quadrants, a change marks its quadrant, and the next flush of the message queue builds the marked ones anew.
//
// A quadrant owns what the servers know of its cells: items that draw them, one for each run of cells with the same material and z
// index; a body with their shapes, unless the map's parent collides for it; their walkable polygons, when there is a `Navigation2D`
// above the map; their occluders.
//
// Cells are numbered from -32768 to 32767 in both directions and repeat beyond that; tiles from -8388608 to 8388607. Everything is
// walked row by row.
//
// Sources: tile_map.cpp (settings, life in the tree), tile_map_cells.cpp (cells, places, quadrants), tile_map_update.cpp (what a
// quadrant gives to the servers), tile_map_data.cpp (how cells are stored), tile_map_autotiles.cpp, tile_map_binding.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/2d/node_2d.h"
#include "scene/2d/tiles/tile_set.h"

class CollisionObject2D;
class Navigation2D;

class TileMap : public Node2D {
	OBJECT_CLASS(TileMap, Node2D);

public:
	enum Mode : int {
		MODE_SQUARE,
		MODE_ISOMETRIC,
		MODE_CUSTOM,
	};

	// Which rows or columns lie half a cell further than the others: the odd ones.
	enum HalfOffset : int {
		HALF_OFFSET_X,
		HALF_OFFSET_Y,
		HALF_OFFSET_DISABLED,
		HALF_OFFSET_NEGATIVE_X,
		HALF_OFFSET_NEGATIVE_Y,
	};

	enum TileOrigin : int {
		TILE_ORIGIN_TOP_LEFT,
		TILE_ORIGIN_CENTER,
		TILE_ORIGIN_BOTTOM_LEFT,
	};

	enum {
		INVALID_CELL = -1,
	};

private:
	// How cells are stored: with two or three numbers each.
	enum DataFormat : int {
		FORMAT_1,
		FORMAT_2,
	};

	// Of a cell, or of a quadrant.
	struct PosKey {
		int16_t x;
		int16_t y;

		PosKey(int p_x, int p_y) : x(int16_t(p_x)), y(int16_t(p_y)) {}
		bool operator<(const PosKey &p_key) const { return y == p_key.y ? x < p_key.x : y < p_key.y; }
		bool operator==(const PosKey &p_key) const = default;
		operator Vector2() const { return Vector2(x, y); }
	};

	struct Cell {
		int32_t id : 24 = 0;
		uint32_t flip_h : 1 = false;
		uint32_t flip_v : 1 = false;
		uint32_t transpose : 1 = false;
		int16_t autotile_coord_x = 0;
		int16_t autotile_coord_y = 0;

		bool operator==(const Cell &p_cell) const = default;
		Vector2 get_autotile_coord() const { return Vector2(autotile_coord_x, autotile_coord_y); }
		void set_autotile_coord(const Vector2 &p_coord) {
			autotile_coord_x = int16_t(truncate_to_int(p_coord.x));
			autotile_coord_y = int16_t(truncate_to_int(p_coord.y));
		}
	};
	using CellMap = Map<PosKey, Cell>;

	// Transforms are relative to the map.
	struct NavPoly {
		int id = 0;
		Transform2D xform;
	};
	struct Occluder {
		RID id;
		Transform2D xform;
	};

	struct Quadrant {
		static constexpr uint32_t NO_OWNER = UINT32_MAX;

		PosKey key{ 0, 0 };
		// In the map's space.
		Vector2 pos;
		int cell_count = 0;
		Vector<RID> canvas_items;
		// Those among them that draw tiles; the others show shapes and navigation.
		Vector<RID> tile_items;
		// Where the items come among those of all quadrants, from the lowest number on; 0 before that is known.
		int draw_index = 0;
		// Empty while the map's parent collides; the owner is only used then.
		RID body;
		uint32_t shape_owner_id = NO_OWNER;
		LocalVector<NavPoly> navpoly_ids;
		LocalVector<Occluder> occluder_instances;
		SelfList<Quadrant> dirty_list{ this };
	};
	// For the update.
	struct UpdatePass;
	struct Batch;
	struct CellPlace;

	Ref<TileSet> tile_set;
	Size2i cell_size = Size2i(64, 64);
	int quadrant_size = 16;
	Mode mode = MODE_SQUARE;
	Transform2D custom_transform = Transform2D(64, 0, 0, 64, 0, 0);
	HalfOffset half_offset = HALF_OFFSET_DISABLED;
	TileOrigin tile_origin = TILE_ORIGIN_TOP_LEFT;
	bool y_sort_mode = false;
	bool show_collision = false;
	bool compatibility_mode = false;
	bool centered_textures = false;
	bool clip_uv = false;
	bool use_parent = false;
	bool use_kinematic = false;
	float friction = 1;
	float bounce = 0;
	uint32_t collision_layer = 1;
	uint32_t collision_mask = 1;
	int occluder_light_mask = 1;
	int format = FORMAT_1;

	CellMap cell_map;
	SelfList<Quadrant>::List dirty_quadrant_list;
	// Destroyed before the list that they may be in.
	Map<PosKey, Quadrant> quadrant_map;
	// An update will come; it does nothing when this isn't set.
	QueuedCall quadrants_update;
	bool quadrant_rect_dirty = true;
	bool quadrant_order_dirty = false;
	bool used_rect_dirty = true;
	Rect2 used_rect;
	// Both are above the map, and null outside the tree.
	CollisionObject2D *collision_parent = nullptr;
	Navigation2D *navigation = nullptr;

	// Settings.
	void _rebuild_and_announce();
	template <typename T>
	void _set_and_announce(T &r_setting, const T &p_value) {
		r_setting = p_value;
		_rebuild_and_announce();
	}
	void _set_body_param(Physics2DServer::BodyParameter p_param, float p_value);
	void _enter_tree();
	void _exit_tree();
	void _update_quadrant_transforms();
	void _update_items_material();
	bool _is_material_inherited() const { return get_use_parent_material() || get_material().is_valid(); }

	// Cells and quadrants.
	int _get_effective_quadrant_size() const { return y_sort_mode ? 1 : quadrant_size; }
	PosKey _to_quadrant(const PosKey &p_cell) const;
	Quadrant &_add_quadrant(const PosKey &p_key);
	void _remove_quadrant(Map<PosKey, Quadrant>::Element *p_quadrant);
	void _free_canvas_items(Quadrant &r_quadrant);
	void _free_polygons(Quadrant &r_quadrant);
	void _erase_cell(const PosKey &p_key);
	void _mark_quadrant_dirty(Quadrant &r_quadrant);
	void _clear_quadrants();
	void _recreate_quadrants();
	// The first one for null, null at the end.
	CellMap::Element *_get_next_cell(const Quadrant &p_quadrant, CellMap::Element *p_previous);
	void _set_celld(const Vector2 &p_position, const Dictionary &p_data);

	// Places.
	Transform2D _get_cell_transform() const;
	Vector2 _get_cell_draw_offset() const;
	Vector2 _map_cell_to_world(int p_x, int p_y, bool p_ignore_half_offset = false) const;
	bool _is_placed_by_origin() const { return compatibility_mode && !centered_textures; }
	static Vector2 _get_flip_correction(const Cell &p_cell, const Size2 &p_size);
	Vector2 _get_centering(const Size2 &p_size) const;
	Transform2D _get_transform_in_cell(const CellPlace &p_place, Vector2 p_offset) const;

	// The update.
	void _update_quadrant(const UpdatePass &p_pass, Quadrant &r_quadrant);
	void _begin_batch(const UpdatePass &p_pass, Quadrant &r_quadrant, Batch &r_batch, const Ref<ShaderMaterial> &p_material, int p_z_index);
	static RID _add_debug_item(Quadrant &r_quadrant, const Batch &p_batch, int p_z_index);
	void _draw_tile(const Batch &p_batch, const CellPlace &p_place);
	void _add_cell_shapes(const UpdatePass &p_pass, const Quadrant &p_quadrant, Batch &r_batch, const CellPlace &p_place);
	void _add_cell_shape(int &r_index, const Quadrant &p_quadrant, const Ref<Shape2D> &p_shape, const TileSet::ShapeData &p_data,
			const Transform2D &p_xform, const Vector2 &p_cell);
	void _add_cell_navigation(const UpdatePass &p_pass, Quadrant &r_quadrant, const Batch &p_batch, const CellPlace &p_place);
	static void _draw_navigation(const RID &p_item, const Ref<NavigationPolygon> &p_polygon, const Color &p_color);
	void _add_cell_occluder(Quadrant &r_quadrant, const CellPlace &p_place);
	void _update_draw_order();
	static void _set_draw_index(Quadrant &r_quadrant, int p_index);

	// Storage.
	void _set_tile_data(const PoolIntArray &p_data);
	PoolIntArray _get_tile_data() const;
	void _set_old_cell_size(int p_size) { set_cell_size(Size2(p_size, p_size)); }
	int _get_old_cell_size() const { return cell_size.x; }

	void _update_cells(const Vector2 &p_first, const Vector2 &p_last);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	TileMap();
	~TileMap() override;

	// Without a set the map has no cells.
	void set_tileset(const Ref<TileSet> &p_tileset);
	Ref<TileSet> get_tileset() const { return tile_set; }

	// What follows builds the whole map anew.
	void set_mode(Mode p_mode) { _set_and_announce(mode, p_mode); }
	Mode get_mode() const { return mode; }
	void set_half_offset(HalfOffset p_half_offset) { _set_and_announce(half_offset, p_half_offset); }
	HalfOffset get_half_offset() const { return half_offset; }
	// For MODE_CUSTOM: the axes are the steps from cell to cell.
	void set_custom_transform(const Transform2D &p_xform) { _set_and_announce(custom_transform, p_xform); }
	Transform2D get_custom_transform() const { return custom_transform; }
	// In whole pixels.
	void set_cell_size(const Size2 &p_size);
	Size2 get_cell_size() const { return cell_size; }
	// Cells to a side. Large ones are drawn faster, small ones change faster.
	void set_quadrant_size(int p_size);
	int get_quadrant_size() const { return quadrant_size; }
	// Where a texture lies in its cell; only with the compatibility mode.
	void set_tile_origin(TileOrigin p_tile_origin) { _set_and_announce(tile_origin, p_tile_origin); }
	TileOrigin get_tile_origin() const { return tile_origin; }
	// Draws only what the tile's region has, also when the texture is filtered.
	void set_clip_uv(bool p_enable);
	bool get_clip_uv() const { return clip_uv; }
	// Sorts cells and children of the map together, by y; each cell is a quadrant then.
	void set_y_sort_mode(bool p_enable);
	bool is_y_sort_mode_enabled() const { return y_sort_mode; }
	// Places textures as older projects expect it.
	void set_compatibility_mode(bool p_enable) { _set_and_announce(compatibility_mode, p_enable); }
	bool is_compatibility_mode_enabled() const { return compatibility_mode; }
	void set_centered_textures(bool p_enable) { _set_and_announce(centered_textures, p_enable); }
	bool is_centered_textures_enabled() const { return centered_textures; }
	// While the tree shows shapes.
	void set_show_collision(bool p_enable);
	bool is_show_collision_enabled() const { return show_collision; }
	void set_collision_use_kinematic(bool p_use_kinematic);
	bool get_collision_use_kinematic() const { return use_kinematic; }
	// Gives the shapes to the parent, a `CollisionObject2D`.
	void set_collision_use_parent(bool p_use_parent);
	bool get_collision_use_parent() const { return use_parent; }

	void set_collision_layer(uint32_t p_layer);
	uint32_t get_collision_layer() const { return collision_layer; }
	void set_collision_mask(uint32_t p_mask);
	uint32_t get_collision_mask() const { return collision_mask; }
	void set_collision_layer_bit(int p_bit, bool p_value);
	bool get_collision_layer_bit(int p_bit) const;
	void set_collision_mask_bit(int p_bit, bool p_value);
	bool get_collision_mask_bit(int p_bit) const;
	void set_collision_friction(float p_friction);
	float get_collision_friction() const { return friction; }
	void set_collision_bounce(float p_bounce);
	float get_collision_bounce() const { return bounce; }
	void set_occluder_light_mask(int p_mask);
	int get_occluder_light_mask() const { return occluder_light_mask; }

	// INVALID_CELL erases. Neighbours keep their subtiles.
	void set_cell(int p_x, int p_y, int p_tile, bool p_flip_x = false, bool p_flip_y = false, bool p_transpose = false,
			const Vector2 &p_autotile_coord = Vector2());
	void set_cellv(const Vector2 &p_position, int p_tile, bool p_flip_x = false, bool p_flip_y = false, bool p_transpose = false);
	int get_cell(int p_x, int p_y) const;
	int get_cellv(const Vector2 &p_position) const;
	bool is_cell_x_flipped(int p_x, int p_y) const;
	bool is_cell_y_flipped(int p_x, int p_y) const;
	bool is_cell_transposed(int p_x, int p_y) const;
	Vector2 get_cell_autotile_coord(int p_x, int p_y) const;
	void clear();
	Array get_used_cells() const;
	Array get_used_cells_by_id(int p_id) const;
	// In cells.
	Rect2 get_used_rect();

	// From a cell to its corner in the map's space, and back from any point in it.
	Vector2 map_to_world(const Vector2 &p_map_position, bool p_ignore_half_ofs = false) const;
	Vector2 world_to_map(const Vector2 &p_world_position) const;

	// Builds what has changed now, and not only with the next flush.
	void update_dirty_quadrants();

	// Choose the subtiles anew that fit the neighbours: of a cell, of one and those around it, or of a rectangle with a border of one
	// cell. A rectangle that is a single cell stands for the whole map.
	void update_cell_bitmask(int p_x, int p_y);
	void update_bitmask_area(const Vector2 &p_position);
	void update_bitmask_region(const Vector2 &p_start = Vector2(), const Vector2 &p_end = Vector2());
	// Erases cells whose tile the set doesn't have.
	void fix_invalid_tiles();

	void set_light_mask(int p_light_mask) override;
	void set_self_modulate(const Color &p_self_modulate) override;
	void set_material(const Ref<Material> &p_material) override;
	void set_use_parent_material(bool p_enable) override;
	void change_callback(Object *p_changed, const char *p_property) override;
	void validate_property_info(PropertyInfo &r_property) const override;
	String get_configuration_warning() const override;
};
