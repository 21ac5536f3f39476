// The tiles that tile maps paint with. A tile has a number and says what it looks like, what bodies collide with, where one can walk
// and what throws a shadow. Its part of the texture is one picture, or a grid of subtiles: an autotile shows the one that fits its
// neighbours, an atlas tile any of them.
//
// Maps hear of changes by the signal "changed". Occluders, navigation polygons and the choice of subtiles change without it: they
// show when a map is updated for another reason. A script on the set may choose subtiles itself; the map that asks, and the set,
// may be gone when it has done so.
//
// Sources: tile_set.cpp (tiles and their shapes), tile_set_subtiles.cpp, tile_set_properties.cpp (how tiles are stored),
// tile_set_binding.cpp.
#pragma once

#include "core/containers/map.h"
#include "core/math/truncation.h"
#include "scene/2d/lights/occluder_polygon_2d.h"
#include "scene/materials/shader_material.h"
#include "scene/navigation/navigation_polygon.h"
#include "scene/shapes/shape_2d.h"
#include "scene/textures/texture.h"

class TileSet : public Resource {
	OBJECT_CLASS(TileSet, Resource);

public:
	enum TileMode : int {
		SINGLE_TILE,
		AUTO_TILE,
		ATLAS_TILE,
	};

	// Which neighbours a subtile cares for.
	enum BitmaskMode : int {
		BITMASK_2X2,
		BITMASK_3X3_MINIMAL,
		BITMASK_3X3,
	};

	// A neighbour's bit. Shifted left by 16 it means that this neighbour doesn't matter.
	enum AutotileBindings : int {
		BIND_TOPLEFT = 1,
		BIND_TOP = 2,
		BIND_TOPRIGHT = 4,
		BIND_LEFT = 8,
		BIND_CENTER = 16,
		BIND_RIGHT = 32,
		BIND_BOTTOMLEFT = 64,
		BIND_BOTTOM = 128,
		BIND_BOTTOMRIGHT = 256,
	};

	struct ShapeData {
		Ref<Shape2D> shape;
		Transform2D shape_transform;
		// The subtile that has it.
		Vector2 autotile_coord;
		bool one_way = false;
		float one_way_margin = 1;
	};

	// What is missing in the maps, which go by subtile, is told by the getters below.
	struct AutotileData {
		BitmaskMode bitmask_mode = BITMASK_2X2;
		Size2 size = Size2(64, 64);
		int spacing = 0;
		Vector2 icon_coord;
		Map<Vector2, uint32_t> flags;
		Map<Vector2, Ref<OccluderPolygon2D>> occluder_map;
		Map<Vector2, Ref<NavigationPolygon>> navpoly_map;
		Map<Vector2, int> priority_map;
		Map<Vector2, int> z_index_map;
	};

	struct TileData {
		String name;
		Ref<Texture> texture;
		Ref<Texture> normal_map;
		Vector2 texture_offset;
		// In pixels of the texture; all zeros for the whole of it.
		Rect2i region;
		Vector<ShapeData> shapes;
		Vector2 occluder_offset;
		Ref<OccluderPolygon2D> light_occluder;
		Vector2 navigation_polygon_offset;
		Ref<NavigationPolygon> navigation_polygon;
		Ref<ShaderMaterial> material;
		TileMode tile_mode = SINGLE_TILE;
		Color modulate = Color(1, 1, 1);
		AutotileData autotile;
		int z_index = 0;
	};

	// More of them in one tile are taken for damage.
	static constexpr int MAX_SHAPES = 65536;

	// What is stored for a subtile, or what all others have.
	template <typename T>
	static T get_for_subtile(const Map<Vector2, T> &p_map, const Vector2 &p_coord, const T &p_default = T()) {
		const typename Map<Vector2, T>::Element *E = p_map.find(p_coord);
		return E ? E->value() : p_default;
	}

private:
	Map<int, TileData> tile_map;

	ShapeData &_get_shape_to_write(int p_id, int p_shape_id);
	static void _store_convex_decomposition(const Ref<Shape2D> &p_shape);
	void _tile_set_shapes(int p_id, const Array &p_shapes);
	Array _tile_get_shapes(int p_id) const;

	// The subtiles' values as they are stored: pairs of coordinate and value, or vectors of coordinate and number.
	void _set_bitmask_flags(int p_id, const Array &p_flags);
	Array _get_bitmask_flags(int p_id) const;
	void _set_occluder_map(int p_id, const Array &p_occluders);
	Array _get_occluder_map(int p_id) const;
	void _set_navpoly_map(int p_id, const Array &p_polygons);
	Array _get_navpoly_map(int p_id) const;
	void _set_priority_map(int p_id, const Array &p_priorities);
	Array _get_priority_map(int p_id) const;
	void _set_z_index_map(int p_id, const Array &p_z_indices);
	Array _get_z_index_map(int p_id) const;

	friend struct TileProperty;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	void create_tile(int p_id);
	void remove_tile(int p_id);
	void clear();
	bool has_tile(int p_id) const { return tile_map.has(p_id); }
	// Null when there is none. For whoever reads much of a tile; good until tiles are removed.
	const TileData *find_tile(int p_id) const;
	// Above the highest.
	int get_last_unused_tile_id() const;
	// -1 when there is none; of several, the lowest number.
	int find_tile_by_name(const String &p_name) const;
	Array get_tiles_ids() const;

	void tile_set_name(int p_id, const String &p_name);
	String tile_get_name(int p_id) const;
	void tile_set_texture(int p_id, const Ref<Texture> &p_texture);
	Ref<Texture> tile_get_texture(int p_id) const;
	void tile_set_normal_map(int p_id, const Ref<Texture> &p_normal_map);
	Ref<Texture> tile_get_normal_map(int p_id) const;
	void tile_set_material(int p_id, const Ref<ShaderMaterial> &p_material);
	Ref<ShaderMaterial> tile_get_material(int p_id) const;
	void tile_set_modulate(int p_id, const Color &p_color);
	Color tile_get_modulate(int p_id) const;
	void tile_set_texture_offset(int p_id, const Vector2 &p_texture_offset);
	Vector2 tile_get_texture_offset(int p_id) const;
	// Cuts fractions off.
	void tile_set_region(int p_id, const Rect2 &p_region);
	Rect2 tile_get_region(int p_id) const;
	void tile_set_tile_mode(int p_id, TileMode p_tile_mode);
	TileMode tile_get_tile_mode(int p_id) const;
	void tile_set_z_index(int p_id, int p_z_index);
	int tile_get_z_index(int p_id) const;
	void tile_set_light_occluder(int p_id, const Ref<OccluderPolygon2D> &p_light_occluder);
	Ref<OccluderPolygon2D> tile_get_light_occluder(int p_id) const;
	void tile_set_occluder_offset(int p_id, const Vector2 &p_occluder_offset);
	Vector2 tile_get_occluder_offset(int p_id) const;
	void tile_set_navigation_polygon(int p_id, const Ref<NavigationPolygon> &p_navigation_polygon);
	Ref<NavigationPolygon> tile_get_navigation_polygon(int p_id) const;
	void tile_set_navigation_polygon_offset(int p_id, const Vector2 &p_navigation_polygon_offset);
	Vector2 tile_get_navigation_polygon_offset(int p_id) const;

	// Shapes are numbered from 0. Writing to one that isn't there makes it, and those before it.
	int tile_get_shape_count(int p_id) const;
	// A concave outline is split into convex parts, which the shape keeps as its metadata "decomposed".
	void tile_set_shape(int p_id, int p_shape_id, const Ref<Shape2D> &p_shape);
	Ref<Shape2D> tile_get_shape(int p_id, int p_shape_id) const;
	void tile_set_shape_offset(int p_id, int p_shape_id, const Vector2 &p_offset);
	Vector2 tile_get_shape_offset(int p_id, int p_shape_id) const;
	void tile_set_shape_transform(int p_id, int p_shape_id, const Transform2D &p_transform);
	Transform2D tile_get_shape_transform(int p_id, int p_shape_id) const;
	void tile_set_shape_one_way(int p_id, int p_shape_id, bool p_one_way);
	bool tile_get_shape_one_way(int p_id, int p_shape_id) const;
	void tile_set_shape_one_way_margin(int p_id, int p_shape_id, float p_margin);
	float tile_get_shape_one_way_margin(int p_id, int p_shape_id) const;
	void tile_add_shape(int p_id, const Ref<Shape2D> &p_shape, const Transform2D &p_transform, bool p_one_way = false,
			const Vector2 &p_autotile_coord = Vector2());
	Vector<ShapeData> tile_get_shapes(int p_id) const;

	// Subtiles are named by column and row. Scripts know the getters of flags, priority and z as methods that are not constant.
	void autotile_set_bitmask_mode(int p_id, BitmaskMode p_mode);
	BitmaskMode autotile_get_bitmask_mode(int p_id) const;
	// What is shown when nothing fits.
	void autotile_set_icon_coordinate(int p_id, const Vector2 &p_coord);
	Vector2 autotile_get_icon_coordinate(int p_id) const;
	void autotile_set_size(int p_id, const Size2 &p_size);
	Size2 autotile_get_size(int p_id) const;
	void autotile_set_spacing(int p_id, int p_spacing);
	int autotile_get_spacing(int p_id) const;
	// The neighbours that a subtile is made for; 0 for a subtile that is never chosen.
	void autotile_clear_bitmask_map(int p_id);
	void autotile_set_bitmask(int p_id, const Vector2 &p_coord, uint32_t p_flag);
	uint32_t autotile_get_bitmask(int p_id, const Vector2 &p_coord);
	// How much more often than one of priority 1 a subtile is chosen.
	void autotile_set_subtile_priority(int p_id, const Vector2 &p_coord, int p_priority);
	int autotile_get_subtile_priority(int p_id, const Vector2 &p_coord);
	void autotile_set_z_index(int p_id, const Vector2 &p_coord, int p_z_index);
	int autotile_get_z_index(int p_id, const Vector2 &p_coord);
	void autotile_set_light_occluder(int p_id, const Ref<OccluderPolygon2D> &p_light_occluder, const Vector2 &p_coord);
	Ref<OccluderPolygon2D> autotile_get_light_occluder(int p_id, const Vector2 &p_coord) const;
	void autotile_set_navigation_polygon(int p_id, const Ref<NavigationPolygon> &p_navigation_polygon, const Vector2 &p_coord);
	Ref<NavigationPolygon> autotile_get_navigation_polygon(int p_id, const Vector2 &p_coord) const;

	// For maps, which hold the set meanwhile. The node is the map, the position that of the cell.
	Vector2 autotile_get_subtile_for_bitmask(int p_id, uint16_t p_bitmask, Node *p_tilemap_node, const Vector2 &p_tile_location);
	Vector2 atlastile_get_subtile_by_priority(int p_id, Node *p_tilemap_node, const Vector2 &p_tile_location);
	// Whether a tile goes on in its neighbour; -1 for none.
	bool is_tile_bound(int p_drawn_id, int p_neighbor_id);
};
