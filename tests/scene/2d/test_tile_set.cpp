/*
 * Checks how a tile set stores its tiles as named properties, how it fills and numbers the shapes
 * of a tile, and how it picks a subtile by bitmask and by priority. The fixture gives each test a
 * fresh tile set whose "changed" signal feeds a counter. The tests on picking first set an icon
 * coordinate of (9, 9), and getting that back means that no subtile qualified.
 */
#include "core/algorithms/random_pcg.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// The stage is declared before the counter because members are built in this order and the counter
// is made through the stage.
struct TileSetTest : testing::Test {
	SceneStage stage;
	Silence silence;
	Reports reports;
	const Ref<TileSet> tiles{ memnew(TileSet) };
	SignalCounter *changes = stage.add<SignalCounter>();

	TileSetTest() { tiles->connect("changed", changes, "count"); }

	int count_properties(const char *p_prefix) const {
		List<PropertyInfo> properties;
		tiles->get_property_list(&properties);
		int count = 0;
		for (const PropertyInfo &property : properties) {
			count += property.name.begins_with(p_prefix);
		}
		return count;
	}
};

}

TEST_F(TileSetTest, IsStoredAsProperties) {
	// The first key of a tile makes it, also an unknown one; "x/" means tile 0.
	const struct {
		const char *name;
		Variant value;
		bool is_known;
		// Signals since the case before. The first key of tile 7 counts twice, for the new tile
		// and for its name. Later keys of that tile count once or, like the autotile ones, not at
		// all.
		int changes;
		// What reading gives back, which may differ from what was written. Fractions are cut
		// towards zero (32.9 to 32, -2.5 to -2) and NAN becomes 0. In the list of flags a Vector2
		// moves on to a subtile and a number sets its flags: 9 goes to the initial (0, 0), then 5
		// and 7 both go to (1, 0), where 7 stays.
		Variant stored;
	} cases[] = {
		{ "7/name", "grass", true, 2, "grass" },
		{ "7/region", Rect2(0.5, 1.7, 32.9, -2.5), true, 1, Rect2(0, 1, 32, -2) },
		{ "7/region", Rect2(1e30, NAN, 1, 1), true, 1, Rect2(2147483648.0f, 0, 1, 1) },
		{ "7/is_autotile", false, true, 0, Variant() },
		{ "7/tile_mode", 1, true, 1, 1 },
		{ "7/autotile/bitmask_flags", Array({ 9, Vector2(1, 0), 5, 7, "x", Vector2(2, 0), 16 }), true, 0,
				Array({ Vector2(0, 0), 9, Vector2(1, 0), 7, Vector2(2, 0), 16 }) },
		{ "7/autotile/bitmask_flags", Dictionary(), true, 0, Array() },
		{ "7/autotile/priority_map", Array({ Vector3(1, 2, 3), Vector3(4, 5, 1), Vector3(0, 0, 1e20) }), true, 0,
				Array({ Vector3(0, 0, 2147483648.0f), Vector3(1, 2, 3) }) },
		{ "7/autotile/z_index_map", Array({ Vector2(3, 3), Vector3(1, 1, -2) }), true, 0, Array({ Vector3(1, 1, -2) }) },
		{ "7/autotile/tile_size", Vector2(16, 0), true, 0, Vector2(64, 64) },
		{ "7/autotile/tile_size", Vector2(16, NAN), true, 0, Vector2(64, 64) },
		{ "7/autotile/nothing", 1, true, 0, Variant() },
		{ "x/name", "zero", true, 2, "zero" },
		{ "-5/nothing", 1, false, 1, Variant() },
		{ "nothing", 1, false, 0, Variant() },
	};
	// The cases build on one tile set, so their order matters. The count gets another name here,
	// as "changes" would hide the counter that the loop reads.
	for (const auto &[name, value, is_known, change_count, stored] : cases) {
		bool is_valid = false;
		tiles->set(name, value, &is_valid);
		EXPECT_EQ(is_valid, is_known) << name;
		EXPECT_EQ(changes->take(), change_count) << name;
		const Variant read = tiles->get(name);
		EXPECT_TRUE(read == stored || String(read) == String(stored)) << name << ": " << String(read).utf8().get_data();
	}
	EXPECT_EQ(String(Variant(tiles->get_tiles_ids())), "[-5, 0, 7]");
	EXPECT_EQ(tiles->get_last_unused_tile_id(), 8);
	EXPECT_EQ(tiles->find_tile_by_name("grass"), 7);
	EXPECT_EQ(tiles->find_tile_by_name("Grass"), -1);

	EXPECT_EQ(count_properties("7/"), 28);
	tiles->tile_set_tile_mode(7, TileSet::ATLAS_TILE);
	EXPECT_EQ(count_properties("7/"), 26);
	tiles->tile_set_tile_mode(7, TileSet::TileMode(7));
	EXPECT_EQ(count_properties("7/"), 19);
	EXPECT_EQ(tiles->get("7/autotile/bitmask_mode"), Variant(0));

	// Also when somebody copies it property by property.
	tiles->tile_add_shape(7, Ref<Shape2D>(memnew(ConvexPolygonShape2D)), Transform2D(1, Vector2(2, 3)), true, Vector2(4, 5));
	const Ref<TileSet> copy = tiles->duplicate();
	EXPECT_EQ(copy->tile_get_shape_count(0), 0);
	ASSERT_EQ(copy->tile_get_shape_count(7), 1);
	const TileSet::ShapeData shape = copy->tile_get_shapes(7)[0];
	EXPECT_EQ(shape.shape_transform, Transform2D(1, Vector2(2, 3)));
	EXPECT_EQ(shape.autotile_coord, Vector2(4, 5));
	EXPECT_TRUE(shape.one_way);
	EXPECT_EQ(shape.one_way_margin, 1);
}

TEST_F(TileSetTest, NumbersShapes) {
	tiles->create_tile(1);
	const Ref<ConvexPolygonShape2D> polygon(memnew(ConvexPolygonShape2D));
	EXPECT_EQ(tiles->tile_get_shape_one_way_margin(1, 0), 0);
	// Shape 2 on a tile without shapes also makes shapes 0 and 1 with defaults. So the margin of
	// shape 0 is 0 before, when there is no such shape, and 1 afterwards.
	tiles->tile_set_shape(1, 2, polygon);
	EXPECT_EQ(tiles->tile_get_shape_count(1), 3);
	EXPECT_EQ(tiles->tile_get_shape_one_way_margin(1, 0), 1);
	tiles->set("1/shape_one_way", true);
	EXPECT_TRUE(tiles->tile_get_shape_one_way(1, 2));
	tiles->tile_set_shape_offset(1, 0, Vector2(8, 9));

	// Takes what it isn't told from the first shape that there was.
	polygon->set_points({ Vector2(0, 0), Vector2(20, 0), Vector2(20, 20), Vector2(10, 20), Vector2(10, 10), Vector2(0, 10) });
	Dictionary placed, bare;
	placed["shape"] = polygon;
	placed["shape_offset"] = Vector2(4, 0);
	placed["one_way"] = false;
	bare["one_way"] = true;
	reports.take();
	// Four entries leave two shapes. The lone polygon takes offset (8, 9) and one-way from the old
	// shape 0, the 7 is reported, the first dictionary brings its own values, and the last one has
	// no shape and is dropped without a report.
	tiles->call("tile_set_shapes", 1, Array({ polygon, 7, placed, bare }));
	EXPECT_EQ(reports.take(),
			"TileSet::_tile_set_shapes: Condition \"true\" is true. Continuing.: Expected an array of objects or "
			"dictionaries for tile_set_shapes.");
	ASSERT_EQ(tiles->tile_get_shape_count(1), 2);
	EXPECT_EQ(tiles->tile_get_shape_offset(1, 0), Vector2(8, 9));
	EXPECT_TRUE(tiles->tile_get_shape_one_way(1, 0));
	EXPECT_EQ(tiles->tile_get_shape_offset(1, 1), Vector2(4, 0));
	EXPECT_FALSE(tiles->tile_get_shape_one_way(1, 1));
	EXPECT_GE(Array(polygon->get_meta("decomposed")).size(), 2);
	polygon->set_points({ Vector2(0, 0), Vector2(20, 0), Vector2(20, 20) });
	tiles->tile_set_shape(1, 0, polygon);
	EXPECT_FALSE(polygon->has_meta("decomposed"));

	changes->take();
	// Setting an index also makes the shapes below it, so one of two billion has to be refused
	// before the list grows.
	tiles->tile_set_shape_one_way(1, 2000000000, true);
	tiles->tile_set_shape_one_way(1, -1, true);
	tiles->tile_set_shape_offset(2, 0, Vector2());
	tiles->create_tile(1);
	EXPECT_EQ(reports.take(),
			"TileSet::tile_set_shape_one_way: Condition \"p_shape_id >= MAX_SHAPES\" is true.\n"
			"TileSet::tile_set_shape_one_way: Condition \"p_shape_id < 0\" is true.\n"
			"TileSet::tile_get_shape_transform: Condition \"!tile_map.has(p_id)\" is true. Returned: Transform2D()\n"
			"TileSet::tile_set_shape_transform: Condition \"!tile_map.has(p_id)\" is true.\n"
			"TileSet::create_tile: Condition \"tile_map.has(p_id)\" is true.");
	EXPECT_EQ(tiles->tile_get_shape_count(1), 2);
	EXPECT_EQ(changes->take(), 0);
}

TEST_F(TileSetTest, FindsSubtilesForNeighbours) {
	tiles->create_tile(0);
	tiles->autotile_set_icon_coordinate(0, Vector2(9, 9));
	const struct {
		TileSet::BitmaskMode mode;
		// In 2x2 mode the bits 2, 8 and 16 don't count, so 19 fits the masks 1 and 9 but not 5,
		// which asks for 4. In 3x3 mode the bits from 0x10000 up free the same bits 16 places
		// lower: 1 and 4 may be either way, so 21 fits, but 18 brings an unwanted 2.
		uint32_t flags;
		int mask;
		bool fits;
	} cases[] = {
		{ TileSet::BITMASK_2X2, 2 + 16 + 1, 1, true },
		{ TileSet::BITMASK_2X2, 2 + 16 + 1, 1 + 8, true },
		{ TileSet::BITMASK_2X2, 2 + 16 + 1, 1 + 4, false },
		{ TileSet::BITMASK_3X3, 16 + 0x10000 + 0x40000, 21, true },
		{ TileSet::BITMASK_3X3, 16 + 0x10000 + 0x40000, 18, false },
		{ TileSet::BITMASK_3X3_MINIMAL, 16 + 512, 16, false },
	};
	Node *map = stage.add<TileMap>();
	for (const auto &[mode, flags, mask, fits] : cases) {
		tiles->autotile_set_bitmask_mode(0, mode);
		tiles->autotile_set_bitmask(0, Vector2(3, 1), flags);
		EXPECT_EQ(tiles->autotile_get_subtile_for_bitmask(0, mask, map, Vector2()), fits ? Vector2(3, 1) : Vector2(9, 9)) << mask;
	}

	// By priority, those with a smaller column first. The sum is beyond 32 bits.
	tiles->autotile_set_bitmask_mode(0, TileSet::BITMASK_3X3);
	for (int i = 0; i < 4; ++i) {
		tiles->autotile_set_bitmask(0, Vector2(3 - i, 1), 16);
		tiles->autotile_set_subtile_priority(0, Vector2(3 - i, 1), i == 3 ? 1 : i + 1);
	}
	for (int i = 0; i < 20; ++i) {
		// A copy of the global generator foretells the number that the call below draws, so it has
		// to be taken first. Columns 0 to 3 have the priorities 1, 3, 2 and 1, seven lots in all:
		// 0 is column 0, 1 to 3 column 1, 4 and 5 column 2, and 6 column 3.
		PcgGenerator same = Math::default_rand;
		const uint32_t place = same.rand() % 7;
		const float column = place < 1 ? 0 : place < 4 ? 1 : place < 6 ? 2 : 3;
		EXPECT_EQ(tiles->autotile_get_subtile_for_bitmask(0, 16, map, Vector2()), Vector2(column, 1));
	}
	// Four times 2^30 is 2^32, which would wrap to 0 in 32 bits and leave a remainder by zero.
	for (int i = 0; i < 4; ++i) {
		tiles->autotile_set_subtile_priority(0, Vector2(i, 1), 1 << 30);
	}
	tiles->autotile_get_subtile_for_bitmask(0, 16, map, Vector2());
}

TEST_F(TileSetTest, DrawsLotsAmongTheSubtilesOfAnAtlas) {
	tiles->create_tile(0);
	tiles->autotile_set_icon_coordinate(0, Vector2(9, 9));
	tiles->autotile_set_size(0, Vector2(32, 32));
	const auto choose = [&] { return tiles->atlastile_get_subtile_by_priority(0, nullptr, Vector2()); };
	EXPECT_EQ(choose(), Vector2(9, 9));
	// The last column is there in part. Those that aren't in the grid don't count.
	tiles->tile_set_region(0, Rect2(0, 0, 65, 64));
	// The region holds 3 columns and 2 rows. Priorities 5 and 10 and four subtiles with the
	// default of 1 make 19 lots. The two with a million would take nearly every draw if they
	// counted.
	tiles->autotile_set_subtile_priority(0, Vector2(0, 1), 5);
	tiles->autotile_set_subtile_priority(0, Vector2(2, 0), 10);
	tiles->autotile_set_subtile_priority(0, Vector2(1.5, 0), 1000000);
	tiles->autotile_set_subtile_priority(0, Vector2(0, 2), 1000000);
	std::map<std::pair<float, float>, int> counts;
	constexpr int DRAWS = 19000;
	for (int i = 0; i < DRAWS; ++i) {
		const Vector2 coord = choose();
		++counts[{ coord.x, coord.y }];
	}
	EXPECT_EQ(counts.size(), 6u);
	for (const auto &[coord, count] : counts) {
		const int priority = tiles->autotile_get_subtile_priority(0, Vector2(coord.first, coord.second));
		// A thousand draws are expected for each lot. The margin is more than six standard
		// deviations wide: for priority 1 it is 200, with a deviation of about 31.
		EXPECT_NEAR(count, DRAWS / 19 * priority, 200 * std::sqrt(priority)) << coord.first << ", " << coord.second;
	}
	// Neither a grid without end nor a priority costs time or memory.
	tiles->autotile_set_size(0, Vector2(1e-30f, 1e-30f));
	tiles->autotile_set_subtile_priority(0, Vector2(2, 0), INT32_MAX);
	const Vector2 coord = choose();
	EXPECT_LT(coord.x, 32768);
	EXPECT_LT(coord.y, 32768);
}
