/*
 * Checks that work on single cells of a TileMap does not grow with the map, by comparing one of
 * 1,000,000 cells with one of 16,000. It then loads the large map's cells from an array and sets
 * that against reading the same bytes from a file. Both maps share a tile set and stay in the tree
 * throughout.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/viewport/viewport.h"
#include "tests/temporary_dir.h"

namespace {

constexpr int SIDE = 1000;

TileMap *add_map(SceneTree *p_tree, const Ref<TileSet> &p_tiles, int p_rows) {
	TileMap *map = memnew(TileMap);
	map->set_tileset(p_tiles);
	p_tree->get_root()->add_child(map);
	for (int i = 0; i < SIDE * p_rows; ++i) {
		// Fills row by row: cell 2,500 is column 500 of row 2.
		map->set_cell(i % SIDE, i / SIDE, 0);
	}
	// Builds the quadrants now, so the first timed run does not pay for them.
	map->update_dirty_quadrants();
	return map;
}

void measure_tiles(SceneTree *p_tree) {
	const Ref<TileSet> tiles(memnew(TileSet));
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create(32, 32, Image::FORMAT_RGBA8);
	tiles->create_tile(0);
	tiles->tile_set_texture(0, texture);
	TileMap *large = add_map(p_tree, tiles, SIDE);
	// As high as a quadrant.
	TileMap *small = add_map(p_tree, tiles, 16);

	const auto set_and_erase = [](TileMap *p_map) {
		for (const int tile : { 0, int(TileMap::INVALID_CELL) }) {
			for (int i = 0; i < 100000; ++i) {
				// Works in rows -1 to -100, above the filled ones. The first pass sets the cells
				// and the second erases them, which leaves the map as it was for the next run.
				p_map->set_cell(i % SIDE, -1 - i / SIDE, tile);
			}
		}
	};
	compare(
			"set and erase 100,000 cells one by one, in 1,000,000 to 16,000", 2, [&] { set_and_erase(large); },
			[&] { set_and_erase(small); });
	const auto change = [](TileMap *p_map) {
		for (int i = 0; i < 100; ++i) {
			// Sets the flip one way and then the other, so at least one of the two calls changes
			// the cell, whatever an earlier run left.
			p_map->set_cell(i, 0, 0, i % 2 == 0);
			p_map->set_cell(i, 0, 0, i % 2 != 0);
			MessageQueue::get_singleton()->flush();
		}
	};
	compare(
			"change a cell and draw, in 1,000,000 to 16,000", 2, [&] { change(large); }, [&] { change(small); });

	const TemporaryDir dir;
	const PoolIntArray data = large->get("tile_data");
	// The pointer below is good only while this accessor lives.
	const PoolIntArray::Read read = data.read();
	dir.write("cells", std::string(reinterpret_cast<const char *>(read.ptr()), data.size() * sizeof(int)));
	large->set("format", 1);
	compare(
			"load 1,000,000 cells, to reading their file", 0, [&] { large->set("tile_data", data); },
			[&] { keep(dir.read("cells").size()); });
}

} // namespace

BENCHMARK(tiles) { in_headless_scene(measure_tiles); }
