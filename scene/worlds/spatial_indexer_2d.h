// Knows which notifiers are in sight of which viewports of a 2D world, by a grid of square cells: a notifier is in sight when its
// rectangle and that of the viewport touch the same cell, even if they are up to a cell apart.
//
// The world owns it. Notifiers and viewports leave before they go; what a notifier calls may make others come, move and go. Main
// thread only.
#pragma once

#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/containers/vector.h"
#include "core/math/rect2.h"

class Viewport;

class SpatialIndexer2D {
public:
	// What nodes implement that want to know who sees them.
	class Notifier {
	public:
		virtual void _enter_viewport(Viewport *p_viewport) = 0;
		virtual void _exit_viewport(Viewport *p_viewport) = 0;

	protected:
		~Notifier() = default;
	};

private:
	// Both ends are included; empty when an end lies before its beginning.
	struct CellRange {
		int begin_x = 0;
		int begin_y = 0;
		int end_x = -1;
		int end_y = -1;

		bool operator==(const CellRange &) const = default;
		bool has(int p_x, int p_y) const { return p_x >= begin_x && p_x <= end_x && p_y >= begin_y && p_y <= end_y; }
		bool overlaps(const CellRange &p_other) const;
		// No more than fit into 62 bits.
		int64_t get_cell_count() const;
	};

	struct Sighting {
		// In which the notifier was last found.
		uint64_t pass = 0;
		// The notifier knows that it is seen.
		bool is_told = false;
	};

	struct ViewportData {
		CellRange range;
		Map<Notifier *, Sighting> notifiers;
		bool is_leaving = false;
	};

	// Wider notifiers stay out of the cells and are looked at one by one.
	static constexpr int64_t MAX_NOTIFIER_CELLS = 4096;
	// A viewport with more cells looks through those that are occupied instead.
	static constexpr int64_t MAX_WALKED_CELLS = 10000;

	// Units of the world.
	const int cell_size;
	// By column in the low half of the key and row in the high one; only those with somebody in them.
	Map<uint64_t, Set<Notifier *>> cells;
	Map<Notifier *, CellRange> notifiers;
	Set<Notifier *> wide_notifiers;
	Map<Viewport *, ViewportData> viewports;
	// Somebody came, went or moved to other cells since the last pass.
	bool changed = false;
	uint64_t pass = 0;

	int _get_cell(float p_coordinate) const;
	CellRange _get_range(const Rect2 &p_rect) const;
	void _move_in_cells(Notifier *p_notifier, const CellRange &p_from, const CellRange &p_to);
	template <typename Visit>
	void _visit_notifiers(const CellRange &p_range, Visit p_visit) const;

public:
	explicit SpatialIndexer2D(int p_cell_size) : cell_size(MAX(p_cell_size, 1)) {}

	// Rectangles are in the world's coordinates.
	void _notifier_add(Notifier *p_notifier, const Rect2 &p_rect);
	void _notifier_update(Notifier *p_notifier, const Rect2 &p_rect);
	void _notifier_remove(Notifier *p_notifier);
	void _add_viewport(Viewport *p_viewport);
	void _update_viewport(Viewport *p_viewport, const Rect2 &p_rect);
	void _remove_viewport(Viewport *p_viewport);

	// Tells the notifiers what has changed. Costs nothing when nothing has.
	void _update_visibility();

	const Map<Viewport *, ViewportData> &get_viewports() const { return viewports; }
};
