/*
 * Checks how a tile map stores its cells and what it makes of them: drawn items, collision shapes,
 * navigation and occluders. The fixture shares one tile set among its maps and reads the results
 * straight from the servers, for the map groups its cells into quadrants and draws with canvas
 * items of its own below the node's. Changes to cells are gathered until a step of the stage or
 * update_dirty_quadrants() carries them out, so tests do one of these before they look. The later
 * tests cover the choice of subtiles by neighbours and maps that are freed, or can't queue their
 * update, in the middle of a change.
 */
#include "scene/2d/physics/static_body_2d.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world_2d.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

using CommandRect = RasterizerCanvas::Item::CommandRect;

// Frees a map in the middle of what it does.
class MapKiller : public Node {
	OBJECT_CLASS(MapKiller, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "kill" }, &MapKiller::kill); }

public:
	Node *victim = nullptr;

	void kill() {
		if (victim) {
			// The victim is forgotten before it is freed, so a signal sent again on the way finds
			// nothing left to do.
			memdelete(std::exchange(victim, nullptr));
		}
	}
};

// The characters belong to temporaries that end with this statement, so they are copied into a
// std::string.
std::string to_text(const Variant &p_value) { return String(p_value).utf8().get_data(); }

struct TileMapTest : testing::Test {
	SceneStage stage;
	Silence silence;
	const Ref<TileSet> tiles{ memnew(TileSet) };
	// The initializer calls add_map(), which uses the stage and the tile set, so both have to be
	// declared above it.
	TileMap *map = add_map(stage.tree->get_root());

	TileMapTest() {
		for (int id = 0; id < 3; ++id) {
			const Ref<ImageTexture> texture(memnew(ImageTexture));
			// The size differs in width and height, so that transposing shows in positions and
			// shapes.
			texture->create(32, 48, Image::FORMAT_RGBA8, 0);
			tiles->create_tile(id);
			tiles->tile_set_texture(id, texture);
		}
	}

	TileMap *add_map(Node *p_parent) {
		TileMap *added = stage.add<TileMap>(p_parent);
		added->set_tileset(tiles);
		return added;
	}
	std::vector<const VisualServerCanvas::Item *> get_items() const {
		// Sorted as the server draws them. The pointers last only until the map rebuilds its
		// quadrants, so call this again after each change.
		const auto &items = VSG::canvas->canvas_item_owner.getornull(map->get_canvas_item())->child_items.get_sorted();
		return { items.begin(), items.end() };
	}
	// Of a map with a single cell.
	const CommandRect &get_drawn() const {
		// Something to return a reference to when the expectation fails. An ASSERT can't be used
		// here, as it works only in functions that return nothing.
		static const CommandRect NONE;
		const auto items = get_items();
		const bool is_one = items.size() == 1 && items[0]->commands.size() == 1;
		EXPECT_TRUE(is_one);
		return is_one ? *static_cast<const CommandRect *>(items[0]->commands[0]) : NONE;
	}
	std::vector<int> count_drawn() const {
		std::vector<int> counts;
		for (const VisualServerCanvas::Item *item : get_items()) {
			counts.push_back(int(item->commands.size()));
		}
		return counts;
	}
};

}

TEST_F(TileMapTest, KeepsCells) {
	// Coordinates keep 16 bits: 70000 - 65536 = 4464. The same happens to the subtile of the next
	// cell.
	map->set_cell(70000, 0, 1);
	map->set_cell(-7, 2, -2, true, false, true, Vector2(-1, 70000));
	map->set_cell(5, -3, 5, true, false, false, Vector2(1, 2));
	map->set_cell(1, 1, 1);
	map->set_cellv(Vector2(1.9f, 1.2f), TileMap::INVALID_CELL);
	EXPECT_EQ(map->get_cell(4464, 0), 1);
	EXPECT_EQ(map->get_cell(1, 1), TileMap::INVALID_CELL);
	// Ordered by row first, then by column. The cell at (1, 1) is gone, since the fractions were
	// cut off and an invalid tile erases.
	EXPECT_EQ(to_text(map->get_used_cells()), "[(5, -3), (4464, 0), (-7, 2)]");
	EXPECT_EQ(to_text(map->get_used_cells_by_id(-2)), "[(-7, 2)]");
	EXPECT_EQ(map->get_used_rect(), Rect2(-7, -3, 4472, 6));

	// The numbers of files, also those of a tile below 0.
	EXPECT_EQ(to_text(map->get("tile_data")), "[-196603, 536870917, 131073, 4464, 1, 0, 196601, -1593835522, 292618239]");
	const struct {
		int format;
		Array data;
		const char *cells;
		int id;
		Vector2 coord;
	} cases[] = {
		{ 0, { 65536, 7 }, "[(0, 1)]", 7, Vector2() },
		{ 1, { -65536, -1073741821, 65535 }, "[(0, -1)]", 3, Vector2(-1, 0) },
		{ 1, { 65536, 7, 0, 1, 2 }, "[(0, 1)]", 7, Vector2() },
		{ 2, { 1, 2, 3 }, "[(0, 1)]", 7, Vector2() },
		{ 1, {}, "[]", -1, Vector2() },
	};
	// The cases build on each other. Format 0 has two numbers for a cell and no subtile, and
	// format 1 ignores what doesn't fill a group of three. The unknown format 2 is refused, so the
	// cells of the case before it are still there, while the empty array removes them.
	for (const auto &[format, data, cells, id, coord] : cases) {
		map->set("format", format);
		map->set("tile_data", data);
		EXPECT_EQ(to_text(map->get_used_cells()), cells);
		const Vector2 place = map->get_used_rect().position;
		EXPECT_EQ(map->get_cellv(place), id);
		EXPECT_EQ(map->get_cell_autotile_coord(int(place.x), int(place.y)), coord);
	}
	// Whatever was read, the map gives its data in format 1.
	EXPECT_EQ(map->get("format"), Variant(1));
}

TEST_F(TileMapTest, PlacesCells) {
	const struct {
		TileMap::Mode mode;
		TileMap::HalfOffset half_offset;
		Vector2 cell;
		Vector2 world;
	} cases[] = {
		{ TileMap::MODE_SQUARE, TileMap::HALF_OFFSET_DISABLED, Vector2(1.9f, -1.9f), Vector2(64, -32) },
		{ TileMap::MODE_SQUARE, TileMap::HALF_OFFSET_X, Vector2(0, 1), Vector2(32, 32) },
		{ TileMap::MODE_SQUARE, TileMap::HALF_OFFSET_NEGATIVE_X, Vector2(0, -3), Vector2(-32, -96) },
		{ TileMap::MODE_SQUARE, TileMap::HALF_OFFSET_Y, Vector2(1, -1), Vector2(64, -16) },
		{ TileMap::MODE_SQUARE, TileMap::HALF_OFFSET_NEGATIVE_Y, Vector2(-1, 0), Vector2(-64, -16) },
		{ TileMap::MODE_ISOMETRIC, TileMap::HALF_OFFSET_DISABLED, Vector2(1, 0), Vector2(32, 16) },
		{ TileMap::MODE_ISOMETRIC, TileMap::HALF_OFFSET_DISABLED, Vector2(0, 1), Vector2(-32, 16) },
		{ TileMap::MODE_CUSTOM, TileMap::HALF_OFFSET_DISABLED, Vector2(2, 1), Vector2(27, 15) },
	};
	// The fraction is dropped, which makes the cells 64 by 32.
	map->set_cell_size(Size2(64.9f, 32));
	// The axes are (10, 0) and (5, 10), the origin is (2, 5). Cell (2, 1) therefore lies at 2 * 10
	// + 5 + 2 = 27 and 10 + 5 = 15.
	map->set_custom_transform(Transform2D(10, 0, 5, 10, 2, 5));
	for (const auto &[mode, half_offset, cell, world] : cases) {
		map->set_mode(mode);
		map->set_half_offset(half_offset);
		// Half offsets move only odd rows or columns, also those below zero: row -3 goes 32 to the
		// left, column -1 goes 16 up.
		EXPECT_EQ(map->map_to_world(cell), world) << mode << half_offset;
		EXPECT_EQ(map->world_to_map(world), Vector2(std::trunc(cell.x), std::trunc(cell.y))) << mode << half_offset;
	}
	map->set_mode(TileMap::MODE_SQUARE);
	// A tiny bit left of the edge still counts as column 0, whereas a whole unit above it is row
	// -1.
	EXPECT_EQ(map->world_to_map(Vector2(-0.001f, -1)), Vector2(0, -1));
	map->set_cell_size(Size2(0.5f, 64));
	// A width below 1 is refused together with the valid height, so the old size stays.
	EXPECT_EQ(map->get_cell_size(), Size2(64, 32));
	// Rounding doesn't move a cell's corner to the row before.
	map->set_cell_size(Size2(20, 20));
	for (const auto half_offset : { TileMap::HALF_OFFSET_X, TileMap::HALF_OFFSET_Y, TileMap::HALF_OFFSET_NEGATIVE_X }) {
		map->set_half_offset(half_offset);
		for (int i = -20; i < 20; ++i) {
			EXPECT_EQ(map->world_to_map(map->map_to_world(Vector2(i, i))), Vector2(i, i)) << half_offset;
		}
	}
}

TEST_F(TileMapTest, DrawsTiles) {
	enum { H = 1, V = 2, TRANSPOSE = 4 };
	const struct {
		int flags;
		bool is_centered;
		bool is_compatible;
		TileMap::TileOrigin origin;
		Vector2 position;
	} cases[] = {
		{ 0, false, false, TileMap::TILE_ORIGIN_CENTER, Vector2(67, 4) },
		{ H, false, false, TileMap::TILE_ORIGIN_TOP_LEFT, Vector2(61, 4) },
		{ V, false, false, TileMap::TILE_ORIGIN_TOP_LEFT, Vector2(67, -4) },
		{ TRANSPOSE, false, false, TileMap::TILE_ORIGIN_TOP_LEFT, Vector2(68, 3) },
		{ 0, true, true, TileMap::TILE_ORIGIN_BOTTOM_LEFT, Vector2(64 + 16 + 3, 8 + 4) },
		{ TRANSPOSE, true, false, TileMap::TILE_ORIGIN_TOP_LEFT, Vector2(64 + 8 + 4, 16 + 3) },
		{ 0, false, true, TileMap::TILE_ORIGIN_BOTTOM_LEFT, Vector2(67, 4 + 64) },
		{ V, false, true, TileMap::TILE_ORIGIN_BOTTOM_LEFT, Vector2(67, -4 - 16 - 64) },
		{ H, false, true, TileMap::TILE_ORIGIN_CENTER, Vector2(61 - 32, 4 + 32) },
		{ H | TRANSPOSE, false, true, TileMap::TILE_ORIGIN_TOP_LEFT, Vector2(64 - 4 - 16, 3) },
	};
	// The offset takes part in the flips: a horizontal one turns 64 + 3 into 64 - 3, and
	// transposing swaps it to (4, 3).
	tiles->tile_set_texture_offset(0, Vector2(3, 4));
	tiles->tile_set_modulate(0, Color(1, 0.5, 1));
	for (const auto &[flags, is_centered, is_compatible, origin, position] : cases) {
		// Centring puts half of the space left in the 64 by 64 cell before the texture: 16 and 8,
		// or 8 and 16 when transposed. The origin then has no effect. Without centring, the
		// compatible mode moves by the origin: a bottom left one by a whole cell height, and the
		// centre by half a cell, against the flip.
		map->set_centered_textures(is_centered);
		map->set_compatibility_mode(is_compatible);
		map->set_tile_origin(origin);
		map->set_cell(1, 0, 0, flags & H, flags & V, flags & TRANSPOSE);
		// Draws at once, without a step, so each case replaces the one before in the same cell.
		map->update_dirty_quadrants();
		// With the place of its quadrant, which counts the origin in.
		const Vector2 quadrant = get_items().at(0)->xform.get_origin();
		EXPECT_TRUE((get_drawn().rect.position + quadrant).is_equal_approx(position)) << flags << is_centered << is_compatible << origin;
		EXPECT_EQ(get_drawn().modulate, Color(1, 0.5, 1));
		EXPECT_EQ(bool(get_drawn().flags & RasterizerCanvas::Item::RECT_FLAG_TRANSPOSE), bool(flags & TRANSPOSE));
	}

	// A subtile with its spacing.
	tiles->tile_set_region(1, Rect2(10, 0, 200, 100));
	tiles->tile_set_tile_mode(1, TileSet::ATLAS_TILE);
	tiles->autotile_set_size(1, Vector2(32, 32));
	tiles->autotile_set_spacing(1, 2);
	map->set_cell(1, 0, 1, false, false, false, Vector2(2, 1));
	map->update_dirty_quadrants();
	// Each subtile takes its size and the spacing: 10 + 2 * (32 + 2) = 78 across and 34 down,
	// counted from the tile's region.
	EXPECT_EQ(get_drawn().source, Rect2(78, 34, 32, 32));

	// The map's own colour reaches what is drawn already and what comes later, but not what shows shapes.
	const Color color(0.5, 0.5, 1);
	map->set_self_modulate(color);
	EXPECT_EQ(get_items().at(0)->self_modulate, color);
	stage.tree->set_debug_collisions_hint(true);
	map->set_show_collision(true);
	map->update_dirty_quadrants();
	map->set_self_modulate(color.inverted());
	// Quadrants are 16 cells wide, so this cell begins a second one, made after the colour was
	// set.
	map->set_cell(16, 0, 0);
	map->update_dirty_quadrants();
	for (VisualServerCanvas::Item *item : VSG::canvas->canvas_item_owner.getornull(map->get_canvas_item())->child_items.get_sorted()) {
		EXPECT_EQ(item->self_modulate, color.inverted());
		// The shapes are shown by a child item of their own, which keeps white.
		EXPECT_EQ(item->child_items.get_sorted()[0]->self_modulate, Color(1, 1, 1));
	}
}

TEST_F(TileMapTest, DrawsCellsThatAreAlikeTogether) {
	const Ref<ShaderMaterial> material(memnew(ShaderMaterial));
	tiles->tile_set_z_index(1, 4000);
	tiles->tile_set_material(2, material);
	tiles->create_tile(3);
	// Tile 3 has no texture and tile 9 isn't there.
	const int row[] = { 0, 9, 0, 3, 0, 1, 1, 2, 2, 0 };
	for (int x = 0; x < int(std::size(row)); ++x) {
		map->set_cell(x, 0, row[x]);
	}
	map->set_cell(0, 16, 0);
	stage.step();
	// Neighbours in the order of cells share an item while their z index and material are the
	// same. The three tiles 0 join across those that draw nothing, but the last one comes after
	// other materials and needs a new item. The final 1 is the quadrant that starts at row 16.
	EXPECT_EQ(count_drawn(), (std::vector<int>{ 3, 2, 2, 1, 1 }));
	// Quadrants stay in their order when one of them changes.
	map->set_cell(0, 1, 1);
	map->set_cell(0, -1, 0);
	stage.step();
	// Row -1 lies in a quadrant before the others. The tile in row 1 follows the last tile of row
	// 0 and can't join it because of its z index.
	EXPECT_EQ(count_drawn(), (std::vector<int>{ 1, 3, 2, 2, 1, 1, 1 }));
	EXPECT_EQ(get_items()[0]->index, INT32_MIN);
	// The indices count up from the lowest number over all quadrants, which puts these items
	// before children with ordinary indices.
	EXPECT_EQ(get_items()[6]->index, INT32_MIN + 6);
	// The server takes no more.
	tiles->tile_set_tile_mode(1, TileSet::AUTO_TILE);
	// Added to the tile's own 4000 this goes past 32 bits, so the sum has to be limited without
	// overflowing first.
	tiles->autotile_set_z_index(1, Vector2(), INT32_MAX);
	EXPECT_EQ(get_items()[2]->z_index, VisualServer::CANVAS_ITEM_Z_MAX);

	// Each cell for itself, to be sorted with the children.
	map->set_y_sort_mode(true);
	// There are 13 cells, and two of them draw nothing.
	EXPECT_EQ(get_items().size(), 11u);
	map->fix_invalid_tiles();
	EXPECT_EQ(map->get_cell(1, 0), TileMap::INVALID_CELL);
	map->set_tileset(Ref<TileSet>());
	EXPECT_EQ(get_items().size(), 0u);
	// Without a tile set the cells themselves are gone, not just their items.
	EXPECT_TRUE(map->get_used_cells().empty());
}

TEST_F(TileMapTest, GivesShapesToBodies) {
	const Ref<RectangleShape2D> box(memnew(RectangleShape2D));
	box->set_extents(Vector2(16, 24));
	// Moved by its extents, the box covers exactly the 32 by 48 of the texture. It belongs to
	// subtile (1, 0), which matters only once the tile has subtiles.
	tiles->tile_add_shape(0, box, Transform2D(0, Vector2(16, 24)), true, Vector2(1, 0));
	// A tile may hold an entry without a shape, which the map has to pass over.
	tiles->tile_add_shape(0, Ref<Shape2D>(), Transform2D());
	StaticBody2D *parent = stage.add<StaticBody2D>();
	TileMap *parts = add_map(parent);
	// This map makes no body of its own, its shapes go to the body above it.
	parts->set_collision_use_parent(true);
	parts->set_position(Vector2(0, 1000));
	for (TileMap *added : { map, parts }) {
		added->set_cell(20, 3, 0);
		added->set_cell(0, 0, 0, false, false, true);
	}
	Physics2DDirectSpaceState *space = Physics2DServer::get_singleton()->space_get_direct_state(map->get_world_2d()->get_space());
	const auto find = [&](const Vector2 &p_point) {
		Physics2DDirectSpaceState::ShapeResult result;
		const bool is_hit = space->intersect_point(p_point, &result, 1) > 0;
		return is_hit ? std::string(to_text(result.metadata)) + (result.collider == map ? " map" : " parent") : std::string();
	};
	// The idle step brings the map up to date, and the physics step follows so that the queries
	// see the result.
	const auto settle = [&] {
		stage.step();
		stage.physics->step(1 / 60.0f);
	};
	settle();
	// The cell begins at 20 * 64 = 1280 and 3 * 64 = 192. Its place comes back as the metadata of
	// the shape.
	EXPECT_EQ(find(Vector2(1300, 200)), "(20, 3) map");
	EXPECT_EQ(find(Vector2(40, 28)), "(0, 0) map");
	// Transposed, the box is 48 wide and 32 high. This point would be hit if it had kept its old
	// form.
	EXPECT_EQ(find(Vector2(28, 40)), "");
	EXPECT_EQ(find(Vector2(1300, 1200)), "(20, 3) parent");
	map->set_position(Vector2(100, 0));
	parts->set_position(Vector2(0, 2000));
	settle();
	EXPECT_EQ(find(Vector2(1400, 200)), "(20, 3) map");
	EXPECT_EQ(find(Vector2(1300, 2200)), "(20, 3) parent");
	// The parent's body itself hasn't moved, so the shapes in it have to follow the map and leave
	// their old place.
	EXPECT_EQ(find(Vector2(1300, 1200)), "");

	// Only the shape of the subtile that is shown.
	tiles->tile_set_tile_mode(0, TileSet::AUTO_TILE);
	map->set_cell(20, 3, 0, false, false, false, Vector2(1, 0));
	settle();
	// The transposed cell shows subtile (0, 0), which has no shape, while the other one now shows
	// (1, 0).
	EXPECT_EQ(find(Vector2(140, 28)), "");
	EXPECT_EQ(find(Vector2(1400, 200)), "(20, 3) map");
	parent->remove_child(parts);
	EXPECT_TRUE(parent->get_shape_owners().empty());
	// Once removed from its parent, the stage's tree no longer frees it.
	memdelete(parts);
}

TEST_F(TileMapTest, FollowsItsNavigationAndItsCanvas) {
	const Ref<NavigationPolygon> ground(memnew(NavigationPolygon));
	ground->set_vertices({ Vector2(0, 0), Vector2(64, 0), Vector2(64, 64), Vector2(0, 64) });
	// The ground has only four vertices, so 9 names none of them.
	ground->add_polygon({ 0, 1, 9 });
	ground->add_polygon({ 0, 1, 2, 3 });
	tiles->tile_set_navigation_polygon(0, ground);
	tiles->tile_set_light_occluder(0, Ref<OccluderPolygon2D>(memnew(OccluderPolygon2D)));
	stage.tree->set_debug_navigation_hint(true);
	Navigation2D *navigation = stage.add<Navigation2D>();
	stage.tree->get_root()->remove_child(map);
	// These cells are set while the map is outside the tree, and must take effect when it enters.
	map->set_cell(1, 0, 0);
	map->set_cell(2, 0, 0);
	// The navigation is found through a node in between, whose movements count as well.
	Node2D *between = stage.add<Node2D>(navigation);
	between->add_child(map);
	// One polygon names a vertex that isn't there. The others are shown, and later changes too.
	EXPECT_EQ(get_items().at(0)->child_items.owner, get_items().at(0));
	// A reference to the server's own set, so later sizes show without asking again.
	const auto &occluders = VSG::canvas->canvas_owner.getornull(map->get_canvas())->occluders;
	for (const float x : { 0.0f, 500.0f }) {
		between->set_position(Vector2(x, 0));
		stage.step();
		// The two cells reach from 64 to 192, so their left edge is nearest. At 500 it has moved
		// along with the parent.
		EXPECT_EQ(navigation->get_closest_point(Vector2(x, 20)), Vector2(x + 64, 20));
		ASSERT_EQ(occluders.size(), 2);
		EXPECT_EQ((*occluders.begin())->xform.get_origin(), Vector2(x + 64, 0));
	}
	map->set_cell(0, 0, 0);
	stage.step();
	// The new cell fills the gap from 500 to 564 and brings the edge closer.
	EXPECT_EQ(navigation->get_closest_point(Vector2(490, 20)), Vector2(500, 20));
	between->remove_child(map);
	EXPECT_EQ(occluders.size(), 0);
	// Leaving the tree takes the polygons out of the navigation at once, before any step.
	EXPECT_TRUE(navigation->get_simple_path(Vector2(500, 20), Vector2(520, 20)).empty());
	memdelete(map);
}

TEST_F(TileMapTest, ChoosesSubtilesByNeighbours) {
	// The neighbours' tiles, row by row, and the mask that belongs to them.
	const struct {
		const char *cells;
		int masks[3];
	} cases[] = {
		{ "    x    ", { 0, 16, 16 } },
		{ "x   x    ", { 0, 16, 17 } },
		{ "xx xx    ", { 1, 27, 27 } },
		{ "xxxxxxxxx", { 325, 511, 511 } },
		{ " xxxxxo  ", { 4, 62, 62 } },
	};
	tiles->tile_set_tile_mode(0, TileSet::AUTO_TILE);
	for (int mask = 0; mask < 512; ++mask) {
		// A subtile's column is its mask, so the coordinate the map chooses can be read as the
		// mask it found.
		tiles->autotile_set_bitmask(0, Vector2(mask, 1), mask ? mask : 1 << 25);
	}
	for (const auto &[cells, masks] : cases) {
		for (int i = 0; i < 9; ++i) {
			// The nine characters fill the 3 by 3 cells around (1, 1). Tile 1 is a neighbour of
			// another kind and counts like an empty one.
			map->set_cell(i % 3, i / 3, cells[i] == 'x' ? 0 : cells[i] == 'o' ? 1 : TileMap::INVALID_CELL);
		}
		for (int mode = 0; mode < 3; ++mode) {
			tiles->autotile_set_bitmask_mode(0, TileSet::BitmaskMode(mode));
			map->update_cell_bitmask(1, 1);
			const int found = int(map->get_cell_autotile_coord(1, 1).x);
			// The bits run from 1 at the top left to 256 at the bottom right, row by row. In the
			// first mode only the corners matter, 1 + 4 + 64 + 256 = 325, so the others are left
			// out. A corner counts there and in the second mode only with both sides next to it:
			// "x   x" gives 17 in the third mode alone.
			EXPECT_EQ(mode == TileSet::BITMASK_2X2 ? found & 325 : found, masks[mode]) << cells << mode;
		}
	}

	// Which cells are visited. Each stands alone or in a pair.
	tiles->autotile_set_bitmask_mode(0, TileSet::BITMASK_3X3);
	const struct {
		Vector2 start;
		Vector2 end;
		const char *visited;
	} regions[] = {
		{ Vector2(), Vector2(), "[(-30000, 0), (5, 5), (30000, 0)]" },
		{ Vector2(4, 4), Vector2(4, 4), "[(-30000, 0), (5, 5), (30000, 0)]" },
		{ Vector2(2, 3), Vector2(4, 5), "[(5, 5)]" },
		{ Vector2(2, 3), Vector2(3, 5), "[]" },
		{ Vector2(0, -1), Vector2(INFINITY, 1e20f), "[(-30000, 0), (5, 5), (30000, 0)]" },
		{ Vector2(0, -1), Vector2(30000, 2), "[(30000, 0)]" },
	};
	const Vector2 all[] = { Vector2(-30000, 0), Vector2(5, 5), Vector2(30000, 0) };
	map->clear();
	for (const auto &[start, end, visited] : regions) {
		for (const Vector2 &cell : all) {
			// All the subtiles with a mask lie in row 1, so a cell that still has (7, 7) wasn't
			// visited.
			map->set_cell(int(cell.x), int(cell.y), 0, false, false, false, Vector2(7, 7));
		}
		// The region grows by one cell on each side: an end of (4, 5) reaches (5, 5), and (3, 5)
		// doesn't. A start equal to the end stands for the whole map, even at (4, 4).
		map->update_bitmask_region(start, end);
		Array found;
		for (const Vector2 &cell : all) {
			if (map->get_cell_autotile_coord(int(cell.x), int(cell.y)) != Vector2(7, 7)) {
				found.push_back(cell);
			}
		}
		EXPECT_EQ(to_text(found), visited) << start.x << end.x;
	}
}

TEST_F(TileMapTest, MayBeFreedByWhoeverHearsOfIt) {
	MapKiller *killer = stage.add<MapKiller>();
	for (const char *signal : { "item_rect_changed", "settings_changed" }) {
		Node2D *parent = stage.add<Node2D>();
		TileMap *victim = add_map(parent);
		victim->set_cell(0, 0, 0);
		stage.step();
		victim->connect(signal, killer, "kill");
		// Freeing the parent takes the map along while set_cell_size() is still running in it.
		// Each signal gets a map of its own, which must not be touched afterwards.
		killer->victim = parent;
		victim->set_cell_size(Size2(10, 10));
		EXPECT_FALSE(killer->victim) << signal;
	}
}

TEST_F(TileMapTest, BearsAFullMessageQueue) {
	// Fills the queue with harmless calls until it takes no more, so the next change can't put its
	// update there.
	while (MessageQueue::get_singleton()->push_call(map, "get_cell", 1, 2) == OK) {
	}
	map->set_cell(0, 0, 0);
	MessageQueue::get_singleton()->flush();
	map->set_cell(1, 0, 0);
	stage.step();
	// Both cells are drawn. Had the map noted the first update as waiting although the queue
	// refused it, the second cell wouldn't have asked for another.
	EXPECT_EQ(count_drawn(), std::vector<int>{ 2 });
}
