/*
 * Keeps the tiles of a set by number and gives access to their values and shapes. Accessors check
 * first that the tile exists, because writing through the map's brackets would otherwise make one.
 * Where a change is announced, that comes after the new value is stored, so that a listener can
 * read it. Single shapes are changed by way of one function that makes missing ones, while a whole
 * list is built aside and then swapped in. Convex parts of a polygon are left as metadata on the
 * shape, where tile maps look for them.
 */
#include "scene/2d/tiles/tile_set.h"

#include "core/geometry/geometry.h"
#include "scene/shapes/polygon_shapes_2d.h"

void TileSet::create_tile(int p_id) {
	FAIL_IF(tile_map.has(p_id));
	// Starts as a single tile without a texture, so maps show nothing for it until it gets one.
	tile_map[p_id] = TileData();
	emit_changed();
}

void TileSet::remove_tile(int p_id) {
	FAIL_IF(!tile_map.has(p_id));
	tile_map.erase(p_id);
	emit_changed();
}

void TileSet::clear() {
	tile_map.clear();
	emit_changed();
}

// Gives null without a report, so a map can ask for cells whose tile is gone.
const TileSet::TileData *TileSet::find_tile(int p_id) const {
	const Map<int, TileData>::Element *E = tile_map.find(p_id);
	return E ? &E->value() : nullptr;
}

// Tiles 0, 1 and 7 give 8; gaps aren't filled. The sum is unsigned, so that it wraps after the
// highest int instead of overflowing.
int TileSet::get_last_unused_tile_id() const { return tile_map.empty() ? 0 : int(uint32_t(tile_map.back()->key()) + 1); }

int TileSet::find_tile_by_name(const String &p_name) const {
	// The numbers come in ascending order, which makes the first hit the lowest.
	for (const auto &[id, tile] : tile_map) {
		if (tile.name == p_name) {
			return id;
		}
	}
	return -1;
}

Array TileSet::get_tiles_ids() const {
	Array ids;
	for (const auto &[id, tile] : tile_map) {
		ids.push_back(id);
	}
	return ids;
}

// The accessors of a value of each tile. The last column tells whether maps hear of a change.
#define TILE_VALUE(m_name, m_type, m_missing, m_announce)                                                                                  \
	void TileSet::tile_set_##m_name(int p_id, const m_type &p_value) {                                                                     \
		FAIL_IF(!tile_map.has(p_id));                                                                                                      \
		tile_map[p_id].m_name = p_value;                                                                                                   \
		if (m_announce) {                                                                                                                  \
			emit_changed();                                                                                                                \
		}                                                                                                                                  \
	}                                                                                                                                      \
	m_type TileSet::tile_get_##m_name(int p_id) const {                                                                                    \
		FAIL_IF_V(!tile_map.has(p_id), m_missing);                                                                                         \
		return tile_map[p_id].m_name;                                                                                                      \
	}
// The first column is both the end of the method names and the name of the field in `TileData`, so
// the two have to agree. The third is what the getter returns when the tile is missing.
TILE_VALUE(name, String, String(), true)
TILE_VALUE(texture, Ref<Texture>, Ref<Texture>(), true)
TILE_VALUE(normal_map, Ref<Texture>, Ref<Texture>(), true)
TILE_VALUE(material, Ref<ShaderMaterial>, Ref<ShaderMaterial>(), true)
TILE_VALUE(modulate, Color, Color(1, 1, 1), true)
TILE_VALUE(texture_offset, Vector2, Vector2(), true)
TILE_VALUE(light_occluder, Ref<OccluderPolygon2D>, Ref<OccluderPolygon2D>(), false)
TILE_VALUE(occluder_offset, Vector2, Vector2(), false)
TILE_VALUE(navigation_polygon, Ref<NavigationPolygon>, Ref<NavigationPolygon>(), false)
TILE_VALUE(navigation_polygon_offset, Vector2, Vector2(), false)
#undef TILE_VALUE

void TileSet::tile_set_region(int p_id, const Rect2 &p_region) {
	FAIL_IF(!tile_map.has(p_id));
	// A region of (10.7, 0, 64.9, 32) is kept as (10, 0, 64, 32). One at the origin with both
	// sides below 1 turns into all zeros, which stands for the whole texture.
	tile_map[p_id].region = Rect2i(truncate_to_int(p_region.position.x), truncate_to_int(p_region.position.y),
			truncate_to_int(p_region.size.x), truncate_to_int(p_region.size.y));
	emit_changed();
}

Rect2 TileSet::tile_get_region(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), Rect2());
	return tile_map[p_id].region;
}

void TileSet::tile_set_tile_mode(int p_id, TileMode p_tile_mode) {
	FAIL_IF(!tile_map.has(p_id));
	// With a mode other than `SINGLE_TILE`, maps take the region's position as the start of a grid
	// and its size from the autotile data. Only then do they also compare the coordinates of
	// shapes.
	tile_map[p_id].tile_mode = p_tile_mode;
	emit_changed();
}

TileSet::TileMode TileSet::tile_get_tile_mode(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), SINGLE_TILE);
	return tile_map[p_id].tile_mode;
}

void TileSet::tile_set_z_index(int p_id, int p_z_index) {
	FAIL_IF(!tile_map.has(p_id));
	// Stored as given; a map adds the subtile's z and clamps the sum when it draws.
	tile_map[p_id].z_index = p_z_index;
	emit_changed();
}

int TileSet::tile_get_z_index(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), 0);
	return tile_map[p_id].z_index;
}

int TileSet::tile_get_shape_count(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), 0);
	return tile_map[p_id].shapes.size();
}

// The caller must have checked that the tile exists and that the number is from 0 to `MAX_SHAPES`
// - 1. With 2 shapes, asking for number 5 makes 6 of them, and 2 to 4 stay without a shape, which
// maps skip. The reference is good only until the list changes again.
TileSet::ShapeData &TileSet::_get_shape_to_write(int p_id, int p_shape_id) {
	Vector<ShapeData> &shapes = tile_map[p_id].shapes;
	if (p_shape_id >= shapes.size()) {
		shapes.resize(p_shape_id + 1);
	}
	return shapes.write[p_shape_id];
}

void TileSet::tile_set_shape(int p_id, int p_shape_id, const Ref<Shape2D> &p_shape) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_shape_id < 0);
	// Checked before the list grows, so that a wild number can't ask for a huge one.
	FAIL_IF(p_shape_id >= MAX_SHAPES);
	_get_shape_to_write(p_id, p_shape_id).shape = p_shape;
	// Has to come before the signal, as maps that rebuild themselves read the parts. A null shape
	// is allowed: it empties the place but leaves its transform and one-way settings.
	_store_convex_decomposition(p_shape);
	emit_changed();
}

void TileSet::tile_set_shape_transform(int p_id, int p_shape_id, const Transform2D &p_transform) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_shape_id < 0);
	FAIL_IF(p_shape_id >= MAX_SHAPES);
	// May be called before the shape itself is set; the transform then waits in an entry without a
	// shape.
	_get_shape_to_write(p_id, p_shape_id).shape_transform = p_transform;
	emit_changed();
}

void TileSet::tile_set_shape_one_way(int p_id, int p_shape_id, bool p_one_way) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_shape_id < 0);
	FAIL_IF(p_shape_id >= MAX_SHAPES);
	_get_shape_to_write(p_id, p_shape_id).one_way = p_one_way;
	emit_changed();
}

void TileSet::tile_set_shape_one_way_margin(int p_id, int p_shape_id, float p_margin) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_shape_id < 0);
	FAIL_IF(p_shape_id >= MAX_SHAPES);
	_get_shape_to_write(p_id, p_shape_id).one_way_margin = p_margin;
	emit_changed();
}

// A shape that isn't there reads as one of a missing tile does, without a report.
#define SHAPE_GETTER(m_name, m_type, m_field, m_missing)                                                                                   \
	m_type TileSet::m_name(int p_id, int p_shape_id) const {                                                                               \
		FAIL_IF_V(!tile_map.has(p_id), m_missing);                                                                                         \
		FAIL_IF_V(p_shape_id < 0, m_missing);                                                                                              \
		const Vector<ShapeData> &shapes = tile_map[p_id].shapes;                                                                           \
		return p_shape_id < shapes.size() ? shapes[p_shape_id].m_field : m_missing;                                                        \
	}
SHAPE_GETTER(tile_get_shape, Ref<Shape2D>, shape, Ref<Shape2D>())
SHAPE_GETTER(tile_get_shape_transform, Transform2D, shape_transform, Transform2D())
SHAPE_GETTER(tile_get_shape_one_way, bool, one_way, false)
SHAPE_GETTER(tile_get_shape_one_way_margin, float, one_way_margin, 0)
#undef SHAPE_GETTER

void TileSet::tile_set_shape_offset(int p_id, int p_shape_id, const Vector2 &p_offset) {
	// Only the origin is replaced; rotation and scale stay. A shape that isn't there reads as the
	// identity and is then made by the write.
	Transform2D transform = tile_get_shape_transform(p_id, p_shape_id);
	transform.set_origin(p_offset);
	tile_set_shape_transform(p_id, p_shape_id, transform);
}

Vector2 TileSet::tile_get_shape_offset(int p_id, int p_shape_id) const { return tile_get_shape_transform(p_id, p_shape_id).get_origin(); }

void TileSet::tile_add_shape(
		int p_id, const Ref<Shape2D> &p_shape, const Transform2D &p_transform, bool p_one_way, const Vector2 &p_autotile_coord) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(tile_map[p_id].shapes.size() >= MAX_SHAPES);
	// The margin isn't given here and so stays at its default of 1.
	tile_map[p_id].shapes.push_back({ p_shape, p_transform, p_autotile_coord, p_one_way });
}

Vector<TileSet::ShapeData> TileSet::tile_get_shapes(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), Vector<ShapeData>());
	return tile_map[p_id].shapes;
}

Array TileSet::_tile_get_shapes(int p_id) const {
	FAIL_IF_V(!tile_map.has(p_id), Array());
	Array shapes;
	for (const ShapeData &shape : tile_map[p_id].shapes) {
		Dictionary entry;
		// `_tile_set_shapes` reads these same keys, so a name can only be changed in both.
		entry["shape"] = shape.shape;
		entry["shape_transform"] = shape.shape_transform;
		entry["one_way"] = shape.one_way;
		entry["one_way_margin"] = shape.one_way_margin;
		entry["autotile_coord"] = shape.autotile_coord;
		shapes.push_back(entry);
	}
	return shapes;
}

void TileSet::_tile_set_shapes(int p_id, const Array &p_shapes) {
	FAIL_IF(!tile_map.has(p_id));
	FAIL_IF(p_shapes.size() > MAX_SHAPES);
	// What an element doesn't say itself is taken from the tile's present shape 0: transform and
	// one-way, but not the margin. Without such a shape these are the identity and false.
	ShapeData first;
	first.shape_transform = tile_get_shape_transform(p_id, 0);
	first.one_way = tile_get_shape_one_way(p_id, 0);
	Vector<ShapeData> shapes;
	for (int i = 0; i < p_shapes.size(); ++i) {
		const Variant element = p_shapes[i];
		ShapeData shape = first;
		if (element.get_type() == Variant::OBJECT) {
			shape.shape = element;
			// An object that isn't a `Shape2D` becomes null and is left out, so the shapes after
			// it move up by one number.
			if (shape.shape.is_null()) {
				continue;
			}
		} else if (element.get_type() == Variant::DICTIONARY) {
			const Dictionary entry = element;
			// Nil when it is missing or of another type.
			const auto get = [&](const char *p_key, Variant::Type p_type) {
				const Variant *value = entry.getptr(p_key);
				return value && value->get_type() == p_type ? *value : Variant();
			};
			const Variant object = get("shape", Variant::OBJECT);
			// Only an entry without an object under "shape" is left out. One that holds a null
			// object stays as an empty place, which keeps the numbers of the later shapes.
			if (object.get_type() != Variant::OBJECT) {
				continue;
			}
			shape.shape = object;
			_store_convex_decomposition(shape.shape);
			if (const Variant transform = get("shape_transform", Variant::TRANSFORM2D); transform.get_type() != Variant::NIL) {
				shape.shape_transform = transform;
			} else if (const Variant offset = get("shape_offset", Variant::VECTOR2); offset.get_type() != Variant::NIL) {
				// Read only when there is no full transform. It replaces the one taken from shape
				// 0 altogether, so a rotation from there is lost.
				shape.shape_transform = Transform2D(0, offset);
			}
			if (const Variant one_way = get("one_way", Variant::BOOL); one_way.get_type() != Variant::NIL) {
				shape.one_way = one_way;
			}
			// Doesn't go through `get`, because whole numbers are as good as fractions here.
			if (const Variant *margin = entry.getptr("one_way_margin"); margin && margin->is_num()) {
				shape.one_way_margin = *margin;
			}
			shape.autotile_coord = get("autotile_coord", Variant::VECTOR2);
		} else {
			CONTINUE_IF(true, "Expected an array of objects or dictionaries for tile_set_shapes.");
		}
		shapes.push_back(shape);
	}
	// The old list stays untouched until all elements are read, since shape 0 is asked for above.
	tile_map[p_id].shapes = shapes;
	emit_changed();
}

// The physics server takes convex polygons only.
void TileSet::_store_convex_decomposition(const Ref<Shape2D> &p_shape) {
	// Null for any other kind of shape, which is then left as it is.
	const Ref<ConvexPolygonShape2D> polygon = p_shape;
	if (polygon.is_null()) {
		return;
	}
	const Vector<Vector<Vector2>> parts = Geometry::decompose_polygon_in_convex(polygon->get_points());
	// One part means that the outline is convex already, none that there is nothing to split.
	// Parts of an earlier outline are cleared, so that maps take the shape itself.
	if (parts.size() < 2) {
		polygon->set_meta("decomposed", Variant());
		return;
	}
	Array shapes;
	for (const Vector<Vector2> &part : parts) {
		const Ref<ConvexPolygonShape2D> shape = memnew(ConvexPolygonShape2D);
		shape->set_points(part);
		shapes.push_back(shape);
	}
	// The name has to match `parts_name` in the map's `UpdatePass`. The parts belong to the shape
	// and not to the tile, so tiles that share a shape share them too.
	polygon->set_meta("decomposed", shapes);
}
