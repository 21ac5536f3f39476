/*
 * Checks the hash grid against plain comparisons of rectangles. A wrapper gives each element a
 * subindex equal to its ID, so the callbacks can keep a map of the overlaps reported so far, and
 * queries come back as lists of those numbers. The tests move elements, switch them between static
 * and moving, or remove them, and compare the map, the event count or the query results with what
 * is expected.
 */
#include "core/algorithms/random_pcg.h"
#include "core/base/memory.h"
#include "core/engine/project_settings.h"
#include "servers/physics_2d/broad_phase_2d_hash_grid.h"
#include "servers/physics_2d/collision_object_2d_sw.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace {

using ID = BroadPhase2DSW::ID;

// Just enough of a collision object to own elements: it joins no space and has nothing to update
// when shapes change.
struct Owner : CollisionObject2DSW {
	Owner() : CollisionObject2DSW(KIND_AREA, false) {}
	void set_space(Space2DSW *) override {}
	void _on_shapes_changed() override {}
};

// Subindices are the numbers that the grid will give. Keeps what the callbacks tell.
struct Grid {
	std::unique_ptr<BroadPhase2DSW> phase{ new BroadPhase2DHashGrid };
	// With the number of times that the pair was asked for since it began to overlap.
	std::map<std::pair<int, int>, int> pairs;
	int events = 0;

	// The same pair may come in either order. The braces select the form of minmax that returns
	// values and not references.
	static std::pair<int, int> key(int p_a, int p_b) { return std::minmax({ p_a, p_b }); }

	Grid() {
		// The broad phase keeps this pointer as user data, so a Grid must stay at its address.
		phase->set_pair_callback(
				[](CollisionObject2DSW *p_a, int p_index_a, CollisionObject2DSW *p_b, int p_index_b, void *p_grid) -> void * {
					Grid *grid = static_cast<Grid *>(p_grid);
					++grid->events;
					++grid->pairs[key(p_index_a, p_index_b)];
					// A refused pair is recorded too, but with null as its data, and the grid may
					// ask for it again at later moves.
					return p_a->test_collision_mask(p_b) ? p_grid : nullptr;
				},
				this);
		phase->set_unpair_callback(
				[](CollisionObject2DSW *p_a, int p_index_a, CollisionObject2DSW *p_b, int p_index_b, void *p_data, void *p_grid) {
					Grid *grid = static_cast<Grid *>(p_grid);
					++grid->events;
					EXPECT_TRUE(p_data == nullptr || p_data == p_grid);
					// Fails if the end of a pair is told twice or without a beginning.
					EXPECT_EQ(grid->pairs.erase(key(p_index_a, p_index_b)), 1u);
				},
				this);
	}

	ID add(CollisionObject2DSW *p_owner, const Rect2 &p_rect, bool p_static = false) {
		// IDs are expected to count up from 1, which lets the tests name elements by number. The
		// static state is set before the first real move, so that two static elements do not pair
		// on the way.
		const ID id = phase->create(p_owner, ++last_id);
		EXPECT_EQ(id, ID(last_id));
		phase->set_static(id, p_static);
		phase->move(id, p_rect);
		return id;
	}
	// p_max must not exceed 2048, the room in both arrays.
	std::vector<int> find(const Rect2 &p_rect, int p_max = 2048) {
		CollisionObject2DSW *objects[2048];
		std::vector<int> indices(2048);
		indices.resize(phase->query_rect(p_rect, objects, p_max, indices.data()));
		return indices;
	}
	std::vector<int> find(const Vector2 &p_from, const Vector2 &p_to) {
		CollisionObject2DSW *objects[2048];
		std::vector<int> indices(2048);
		indices.resize(phase->query_segment(p_from, p_to, objects, 2048, indices.data()));
		return indices;
	}

private:
	int last_id = 0;
};

template <typename T>
std::vector<T> sorted(std::vector<T> p_elements) {
	std::sort(p_elements.begin(), p_elements.end());
	return p_elements;
}

} // namespace

// Whatever is done to it, the grid must tell of exactly the overlaps that a comparison of all with all finds.
TEST(BroadPhase2DHashGrid, agrees_with_a_search_of_everything) {
	// A plain model of what the grid was told. An empty Rect2 stands for an element that overlaps
	// nothing.
	struct Element {
		Rect2 rect;
		Owner *owner;
		bool is_static = false;
		bool is_removed = false;
	};
	PcgGenerator random(11);
	const auto random_range = [&](real_t p_from, real_t p_to) { return random.random(float(p_from), float(p_to)); };
	// With 60 elements for 40 owners some must share one, and those may not pair.
	Owner owners[40];
	std::vector<Element> elements(60);
	Grid grid;
	for (Element &element : elements) {
		element.owner = &owners[random.random(0, 39)];
		grid.add(element.owner, Rect2());
	}

	const auto random_rect = [&](const Rect2 &p_from) {
		// Half of the draws, 8 to 15, only shift the last rectangle by up to 9 units; the others
		// jump or take extreme sizes.
		switch (random.random(0, 15)) {
			case 0: return Rect2();
			case 1: return Rect2(NAN, 0, 10, 10);
			case 2: return Rect2(-INFINITY, 0, INFINITY, 10);
			case 3: return Rect2(-1e30, -1e30, 2e30, 2e30);
			// A floor, and a line over more cells than there can be.
			case 4: return Rect2(random_range(-5000, 0), random_range(-500, 500), 6000, 2000);
			case 5: return Rect2(-1e9, random_range(-500, 500), 2e9, 0.001);
			case 6:
			case 7: return Rect2(random_range(-700, 700), random_range(-700, 700), random_range(0, 300), random_range(0, 300));
			default: return Rect2(p_from.position + Vector2(random_range(-9, 9), random_range(-9, 9)), p_from.size);
		}
	};
	for (int round = 0; round < 6000; ++round) {
		const int index = random.random(0, int(elements.size()) - 1);
		Element &element = elements[index];
		const ID id = index + 1;
		if (element.is_removed) {
			continue;
		}
		if (round % 50 == 0) {
			element.is_static = !element.is_static;
			grid.phase->set_static(id, element.is_static);
		} else if (round % 501 == 0) {
			// Happens in rounds 501, 1002 and so on up to 5511, so at most 11 of the 60 elements
			// go.
			element.is_removed = true;
			grid.phase->remove(id);
		} else {
			const Rect2 rect = random_rect(element.rect);
			grid.phase->move(id, rect);
			// Case 2 ends at -INFINITY + INFINITY, which is NaN. The grid must treat such
			// rectangles as empty; testing x is enough, as only x gets these values.
			element.rect = std::isfinite(rect.position.x) && std::isfinite(rect.get_end().x) ? rect : Rect2();
		}

		if (round % 10 == 0) {
			std::set<std::pair<int, int>> expected, found;
			for (size_t a = 0; a < elements.size(); ++a) {
				for (size_t b = a + 1; b < elements.size(); ++b) {
					const Element &first = elements[a], &second = elements[b];
					if (!first.is_removed && !second.is_removed && first.owner != second.owner && !(first.is_static && second.is_static) &&
							first.rect != Rect2() && second.rect != Rect2() && first.rect.intersects(second.rect)) {
						expected.insert({ a + 1, b + 1 });
					}
				}
			}
			for (const auto &[pair, count] : grid.pairs) {
				found.insert(pair);
			}
			ASSERT_EQ(found, expected) << round;

			const Rect2 wanted(random_range(-700, 700), random_range(-700, 700), random_range(0, 300), random_range(0, 3000));
			const Vector2 from = wanted.position, to(random_range(-900, 900), random_range(-900, 900));
			std::vector<int> in_rect, on_segment;
			for (size_t i = 0; i < elements.size(); ++i) {
				if (!elements[i].is_removed && elements[i].rect != Rect2()) {
					if (elements[i].rect.intersects(wanted)) {
						in_rect.push_back(i + 1);
					}
					if (elements[i].rect.intersects_segment(from, to)) {
						on_segment.push_back(i + 1);
					}
				}
			}
			// The lists of the model are in ascending order, while the grid answers in an order of
			// its own.
			ASSERT_EQ(sorted(grid.find(wanted)), in_rect) << round;
			ASSERT_EQ(sorted(grid.find(from, to)), on_segment) << round;
		}
	}
}

TEST(BroadPhase2DHashGrid, tells_once_of_each_overlap_and_again_when_layers_change) {
	Owner a, b, c;
	Grid grid;
	const ID id_a = grid.add(&a, Rect2(0, 0, 10, 10));
	const ID id_b = grid.add(&b, Rect2(10, 0, 10, 10));
	EXPECT_TRUE(grid.pairs.empty());
	for (int x = 9; x > -9; --x) {
		// The boxes overlap at all 18 positions from 9 to -8, but only the first may raise an
		// event.
		grid.phase->move(id_b, Rect2(x, 0, 10, 10));
	}
	EXPECT_EQ(grid.events, 1);

	// It ends when neither looks for the other any more, and is asked for at every move from then on only when they do.
	a.collision_layer = b.collision_layer = 2;
	// The rectangle is the same as before; the move is what makes the grid look at the changed
	// layers.
	grid.phase->move(id_a, Rect2(0, 0, 10, 10));
	EXPECT_EQ(grid.events, 2);
	EXPECT_TRUE(grid.pairs.empty());
	grid.phase->move(id_a, Rect2(1, 0, 10, 10));
	EXPECT_EQ(grid.events, 2);
	// One direction is enough: a now looks for layer 2, where b is.
	a.collision_mask = 2;
	grid.phase->move(id_b, Rect2(0, 0, 10, 10));
	EXPECT_EQ(grid.pairs.size(), 1u);

	// Another shape of the same object is no neighbour.
	grid.add(&a, Rect2(0, 0, 10, 10));
	EXPECT_EQ(grid.pairs.size(), 2u);
	grid.phase->remove(id_b);
	EXPECT_TRUE(grid.pairs.empty());
	// Three events up to the renewed pair, one for the added shape, and two as b leaves both.
	EXPECT_EQ(grid.events, 6);
}

TEST(BroadPhase2DHashGrid, queries) {
	Owner a, b, c, d;
	Grid grid;
	grid.add(&a, Rect2(-5000, -5000, 10000, 10000), true);
	grid.add(&b, Rect2(300, 10, 10, 10), true);
	grid.add(&c, Rect2(300, 20, 10, 10));
	grid.add(&d, Rect2(30, 10, 10, 10));

	// By cells, moving ones first in each, and what is large at the end.
	EXPECT_EQ(grid.find(Rect2(0, 0, 400, 100)), (std::vector<int>{ 4, 3, 2, 1 }));
	EXPECT_EQ(grid.find(Rect2(0, 0, 400, 100), 2), (std::vector<int>{ 4, 3 }));
	EXPECT_EQ(grid.find(Rect2(0, 0, 400, 100), 0), std::vector<int>());
	// Touches the right edge of 4 and a corner of 2, and touching is no overlap.
	EXPECT_EQ(grid.find(Rect2(40, 0, 260, 10)), (std::vector<int>{ 1 }));
	EXPECT_EQ(grid.find(Rect2(-1e30, -1e30, 2e30, 2e30)).size(), 4u);
	EXPECT_EQ(grid.find(Rect2(NAN, 0, 1, 1)).size(), 0u);

	// Cells come in the direction of the segment, so 2 at x = 300 precedes 4 at x = 30. Element 3
	// begins only at y = 20.
	EXPECT_EQ(grid.find(Vector2(400, 15), Vector2(0, 15)), (std::vector<int>{ 2, 4, 1 }));
	EXPECT_EQ(grid.find(Vector2(-1e9, 15), Vector2(1e9, 15)).size(), 3u);
	// A segment of no length finds nothing, even inside 2.
	EXPECT_EQ(grid.find(Vector2(305, 15), Vector2(305, 15)).size(), 0u);
	EXPECT_EQ(grid.find(Vector2(NAN, 15), Vector2(0, 15)).size(), 0u);
	EXPECT_EQ(grid.find(Vector2(-INFINITY, 15), Vector2(0, 15)).size(), 0u);
}

TEST(BroadPhase2DHashGrid, long_thin_elements_take_no_more_room_than_they_need) {
	Owner line, stone;
	Grid grid;
	const ID id = grid.add(&line, Rect2(-2e5, 0, 4e5, 10));
	grid.add(&stone, Rect2(1e5, 290, 10, 10));
	const uint64_t usage = Memory::get_mem_usage();
	for (int y = 0; y < 300; y += 3) {
		grid.phase->move(id, Rect2(-2e5, y, 4e5, 10));
	}
	EXPECT_LT(Memory::get_mem_usage(), usage + 10'000'000);
	EXPECT_EQ(grid.pairs.size(), 1u);
}

TEST(BroadPhase2DHashGrid, unknown_elements_and_wild_settings) {
	for (const char *name : { "physics/2d/cell_size", "physics/2d/bp_hash_table_size" }) {
		for (const int64_t value : { int64_t(0), int64_t(-5), int64_t(1) << 40 }) {
			const Variant previous = ProjectSettings::get_singleton()->get(name);
			// Set before the Grid is made, so that it is built under the wild value. EXPECT goes
			// on after a failure, so the previous value is put back even then.
			ProjectSettings::get_singleton()->set(name, value);
			Owner a, b;
			Grid grid;
			grid.add(&a, Rect2(0, 0, 10, 10));
			grid.add(&b, Rect2(5, 5, 10, 10));
			EXPECT_EQ(grid.pairs.size(), 1u) << name << " " << value;
			ProjectSettings::get_singleton()->set(name, previous);
		}
	}

	const Silence silence;
	Reports reports;
	BroadPhase2DHashGrid grid;
	// No element was created in this grid, so each call must report the unknown ID, and the
	// getters must return their defaults.
	grid.move(1, Rect2(0, 0, 1, 1));
	grid.set_static(1, true);
	grid.remove(1);
	EXPECT_EQ(grid.get_object(1), nullptr);
	EXPECT_FALSE(grid.is_static(1));
	EXPECT_EQ(grid.get_subindex(1), -1);
	EXPECT_EQ(reports.take(),
			"BroadPhase2DHashGrid::move: Condition \"!E\" is true.\n"
			"BroadPhase2DHashGrid::set_static: Condition \"!E\" is true.\n"
			"BroadPhase2DHashGrid::remove: Condition \"!E\" is true.\n"
			"BroadPhase2DHashGrid::get_object: Condition \"!E\" is true. Returned: 0\n"
			"BroadPhase2DHashGrid::is_static: Condition \"!E\" is true. Returned: false\n"
			"BroadPhase2DHashGrid::get_subindex: Condition \"!E\" is true. Returned: -1");
}
