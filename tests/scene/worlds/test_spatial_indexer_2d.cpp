/*
 * Checks when an index of square cells tells notifiers that they come into or go out of a
 * viewport's sight. Rectangles are handed in first, and _update_visibility then tells of the
 * changes; removing a viewport tells at once. The second test changes the index from within such a
 * call.
 */
#include "scene/worlds/spatial_indexer_2d.h"

#include <functional>
#include <gtest/gtest.h>

namespace {

struct Spot : SpatialIndexer2D::Notifier {
	std::string told;
	std::function<void()> on_enter;

	void _enter_viewport(Viewport *) override {
		told += "+";
		if (on_enter) {
			on_enter();
		}
	}
	void _exit_viewport(Viewport *) override { told += "-"; }
	// Empties the record, so each check sees only what was told since the last one.
	std::string take() { return std::exchange(told, std::string()); }
};

// The index only passes them on.
Viewport *const screen = reinterpret_cast<Viewport *>(16);

}

TEST(SpatialIndexer2D, TellsWhoIsInSight) {
	SpatialIndexer2D indexer(100);
	indexer._add_viewport(screen);
	indexer._update_viewport(screen, Rect2(0, 0, 250, 250));
	Spot spot;
	// Whole cells count, not exact overlap. With cells of 100 a view that ends at 250 reaches
	// through the cell from 200 to 300, so x = 299 is seen and x = 300 is not.
	const struct {
		Rect2 rect;
		bool is_seen;
	} cases[] = {
		{ Rect2(-10, -10, 20, 20), true },
		{ Rect2(-99, 0, 10, 10), true }, // the cells around the origin are one
		{ Rect2(-150, 0, 10, 10), false },
		{ Rect2(299, 0, 10, 10), true },
		{ Rect2(300, 0, 10, 10), false },
		{ Rect2(0, 0, -101, -101), false },
		{ Rect2(-1e9, -1e9, 2e9, 2e9), true },
		{ Rect2(1e9, -1e9, 1e12, 2e9), false },
		{ Rect2(NAN, 0, 10, 10), false },
	};
	bool was_seen = false;
	// Starts far outside the view, to match was_seen.
	indexer._notifier_add(&spot, Rect2(5000, 0, 1, 1));
	for (const auto &[rect, is_seen] : cases) {
		indexer._notifier_update(&spot, rect);
		indexer._update_visibility();
		// Only changes are told: a second update that repeated the news would give "++".
		indexer._update_visibility();
		EXPECT_EQ(spot.take(), is_seen == was_seen ? "" : is_seen ? "+" : "-") << rect.position.x;
		was_seen = is_seen;
	}

	indexer._notifier_update(&spot, Rect2(0, 0, 10, 10));
	// So many cells are not walked through one by one.
	indexer._update_viewport(screen, Rect2(-1e7, -1e7, 2e7, 2e7));
	indexer._update_visibility();
	EXPECT_EQ(spot.take(), "+");
	indexer._remove_viewport(screen);
	EXPECT_EQ(spot.take(), "-");
	indexer._notifier_remove(&spot);
	EXPECT_EQ(spot.take(), "");
}

// Whoever is told may make others come and go.
TEST(SpatialIndexer2D, SurvivesThoseItTells) {
	SpatialIndexer2D indexer(100);
	indexer._add_viewport(screen);
	Spot spots[3];
	for (Spot &spot : spots) {
		spot.on_enter = [&] {
			for (Spot &other : spots) {
				if (&other != &spot) {
					indexer._notifier_remove(&other);
				}
			}
			for (Spot &other : spots) {
				other.on_enter = nullptr;
			}
		};
		indexer._notifier_add(&spot, Rect2(0, 0, 1, 1));
	}
	indexer._update_visibility();
	// The first spot that is told removes the other two before their turn. Which one is first is
	// left open, so the records are joined.
	EXPECT_EQ(spots[0].told + spots[1].told + spots[2].told, "+");
	for (Spot &spot : spots) {
		if (spot.told.empty()) {
			indexer._notifier_add(&spot, Rect2(0, 0, 1, 1));
		}
	}
	spots[0].take();
	indexer._update_visibility();
	// This holds whichever spot was first: one told earlier keeps its "+" and isn't told again,
	// and one that was added anew gets its first.
	EXPECT_EQ(spots[1].told + spots[2].told, "++");
	indexer._remove_viewport(screen);
}
