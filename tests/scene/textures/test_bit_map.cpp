/*
 * Writes bit maps as rows of text, changes them and compares the rows, stored bytes or traced
 * outlines that result. One helper turns text into a map and another turns it back, so growing and
 * shrinking can be read as pictures.
 */
#include "scene/textures/bit_map.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"

// Rows of '#' and '.', with blanks between them.
static Ref<BitMap> make_bit_map(const std::string &p_rows) {
	const Ref<BitMap> map(memnew(BitMap));
	// Without a blank, find returns its largest value and the text's length becomes the width. The
	// last row lacks a blank, hence the + 1: 11 characters of width 3 give 12 / 4 = 3 rows.
	const int width = int(MIN(p_rows.find(' '), p_rows.size())), height = int(p_rows.size() + 1) / (width + 1);
	map->create(Size2(width, height));
	for (int i = 0; i < width * height; ++i) {
		map->set_bit(Point2(i % width, i / width), p_rows[i / width * (width + 1) + i % width] == '#');
	}
	return map;
}

static std::string to_rows(const Ref<BitMap> &p_map) {
	std::string rows;
	for (int y = 0; y < p_map->get_size().y; ++y) {
		rows += y ? " " : "";
		for (int x = 0; x < p_map->get_size().x; ++x) {
			rows += p_map->get_bit(Point2(x, y)) ? '#' : '.';
		}
	}
	return rows;
}

TEST(BitMap, KeepsBitsInFiles) {
	const Ref<BitMap> map = make_bit_map("... .#. ...");
	Dictionary data = map->get("data");
	EXPECT_EQ(Vector2(data["size"]), Vector2(3, 3));
	// Bits are numbered row by row from the lowest: (1, 1) is bit 1 * 3 + 1 = 4, and 1 << 4 is 16.
	EXPECT_EQ(PoolVector<uint8_t>(data["data"])[0], 16);
	EXPECT_EQ(map->get_true_bit_count(), 1);

	// Fewer bytes than pixels, and sizes that are none.
	data["size"] = Vector2(100, 100);
	map->set("data", data);
	EXPECT_FALSE(map->get_bit(Point2(99, 99)));
	// The bits keep their numbers, so in a row of 100 bit 4 falls on (4, 0). Those without a byte
	// are clear.
	EXPECT_TRUE(map->get_bit(Point2(4, 0)));
	Reports reports;
	const Silence silence;
	for (const Vector2 &size : { Vector2(1e9f, 1e9f), Vector2(NAN, 5), Vector2(0.5f, 4) }) {
		data["size"] = size;
		map->set("data", data);
		EXPECT_FALSE(reports.take().empty());
	}
	EXPECT_EQ(map->get_size(), Size2(100, 100));
	// Reading rounds, writing cuts off.
	map->set_bit(Point2(2.5f, 0), true);
	EXPECT_TRUE(map->get_bit(Point2(1.5f, 0)));
	map->set_bit(Point2(1e30f, 0), true);
	EXPECT_FALSE(reports.empty());
}

TEST(BitMap, Grows) {
	const Ref<BitMap> map = make_bit_map("..... ..... ..#.. ..... .....");
	const Rect2 all(0, 0, 5, 5);
	map->grow_mask(1, all);
	EXPECT_EQ(to_rows(map), "..... ..#.. .###. ..#.. .....");
	map->grow_mask(-1, all);
	EXPECT_EQ(to_rows(map), "..... ..... ..#.. ..... .....");
	// The rectangle limits what is written: growing by 2 reaches (4, 2) and (2, 4), but not (0, 2)
	// or (2, 0).
	map->grow_mask(2, Rect2(1, 1, 10, 10));
	EXPECT_EQ(to_rows(map), "..... .###. .#### .###. ..#..");
	map->set_bit_rect(Rect2(-3, -3, 100, 100), true);
	// What lies outside the map counts as clear, so a full map loses its border.
	map->grow_mask(-1, all);
	EXPECT_EQ(to_rows(map), "..... .###. .###. .###. .....");
	// An int can't hold the positive counterpart of this number, yet the map must simply end up
	// empty.
	map->grow_mask(INT32_MIN, all);
	EXPECT_EQ(map->get_true_bit_count(), 0);
}

TEST(BitMap, BecomesPolygons) {
	struct {
		const char *rows;
		const char *polygons;
	} const maps[] = {
		{ "#", "0,1 1,1 1,0 0,0; " },
		{ "## ..", "0,1 2,1 2,0 0,0; " },
		{ "### ### ###", "0,3 3,3 3,0 0,0; " },
		// One region, whose outline closes around its first pixel.
		{ "#. .#", "0,1 1,1 1,0 0,0; " },
		{ "#.# ... ...", "0,1 1,1 1,0 0,0; 2,1 3,1 3,0 2,0; " },
	};
	for (const auto &[rows, expected] : maps) {
		std::string text;
		for (const Vector<Vector2> &polygon : make_bit_map(rows)->trace_opaque_polygons(Rect2(0, 0, 10, 10), 2)) {
			for (const Vector2 &point : polygon) {
				text += std::to_string(int(point.x)) + "," + std::to_string(int(point.y)) + " ";
			}
			// Replaces the blank after the last point.
			text.back() = ';';
			text += " ";
		}
		EXPECT_EQ(text, expected) << rows;
	}

	// A disc keeps its shape with fewer points.
	const Ref<BitMap> disc(memnew(BitMap));
	disc->create(Size2(100, 100));
	for (int i = 0; i < 10000; ++i) {
		disc->set_bit(Point2(i % 100, i / 100), Vector2(i % 100 - 50, i / 100 - 50).length() < 40);
	}
	const Array polygons = disc->call("opaque_to_polygons", Rect2(0, 0, 100, 100));
	ASSERT_EQ(polygons.size(), 1);
	const PoolVector<Vector2> polygon = polygons[0];
	EXPECT_LT(polygon.size(), 30);
	for (int i = 0; i < polygon.size(); ++i) {
		// Simplifying may move the outline by no more than 2 from the radius of 40.
		EXPECT_NEAR(polygon[i].distance_to(Vector2(50, 50)), 40, 2);
	}
}
