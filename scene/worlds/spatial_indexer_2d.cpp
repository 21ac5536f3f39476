/*
 * Keeps notifiers in the grid cells that their rectangles touch and tells them when viewports
 * begin or cease to share a cell with them. Rectangles become cell ranges first, and only a
 * changed range alters the grid or sets `changed`. `_update_visibility` works in two steps: it
 * compares each viewport's cells with its sightings and gathers reports, then delivers them,
 * checking each against the maps, which callbacks may have altered.
 */
#include "scene/worlds/spatial_indexer_2d.h"

#include "core/base/error_macros.h"

// The inner casts keep a negative column from spreading its sign into the row: column -1 in row 2
// gives 0x00000002ffffffff.
static uint64_t make_cell_key(int p_x, int p_y) { return uint64_t(uint32_t(p_y)) << 32 | uint32_t(p_x); }

bool SpatialIndexer2D::CellRange::overlaps(const CellRange &p_other) const {
	// An empty range overlaps nothing, as its beginning already lies past its end.
	return MAX(begin_x, p_other.begin_x) <= MIN(end_x, p_other.end_x) && MAX(begin_y, p_other.begin_y) <= MIN(end_y, p_other.end_y);
}

int64_t SpatialIndexer2D::CellRange::get_cell_count() const {
	// A side may have up to 2^32 cells, so it is reckoned in 64 bits and cut to 2^31; the product
	// is then 2^62 at most.
	constexpr int64_t MAX_SIDE = int64_t(1) << 31;
	const int64_t width = int64_t(end_x) - begin_x + 1, height = int64_t(end_y) - begin_y + 1;
	return width > 0 && height > 0 ? MIN(width, MAX_SIDE) * MIN(height, MAX_SIDE) : 0;
}

// Towards zero, so the first cell reaches to both sides.
int SpatialIndexer2D::_get_cell(float p_coordinate) const {
	constexpr float LIMIT = 2147483520.0f; // the greatest that an int holds
	// With cells of 100, both 99 and -99 give 0, while -150 gives -1. Without the clamp,
	// converting a greater float to int would be undefined.
	return int(CLAMP(p_coordinate, -LIMIT, LIMIT)) / cell_size;
}

SpatialIndexer2D::CellRange SpatialIndexer2D::_get_range(const Rect2 &p_rect) const {
	const Vector2 end = p_rect.position + p_rect.size;
	// One NaN makes the whole sum NaN, as do infinities of opposite signs. Such a rectangle gets
	// the empty range and touches no cell.
	if (std::isnan(p_rect.position.x + p_rect.position.y + end.x + end.y)) {
		return CellRange();
	}
	return { _get_cell(p_rect.position.x), _get_cell(p_rect.position.y), _get_cell(end.x), _get_cell(end.y) };
}

// Going from columns 0 to 2 to columns 1 to 3 of a row inserts into column 3 and erases from
// column 0 only. `p_from` must be the range of the last move, as the cells to leave are taken to
// exist.
void SpatialIndexer2D::_move_in_cells(Notifier *p_notifier, const CellRange &p_from, const CellRange &p_to) {
	const auto walk = [&](const CellRange &p_range, const CellRange &p_except, auto p_visit) {
		if (p_range.get_cell_count() > MAX_NOTIFIER_CELLS) {
			return;
		}
		// A range that is too wide was never entered in the cells, so it can't excuse any: coming
		// from one, the notifier goes into every cell of the new range, and going to one, it
		// leaves every old cell.
		const bool is_except_listed = p_except.get_cell_count() <= MAX_NOTIFIER_CELLS;
		for (int x = p_range.begin_x; x <= p_range.end_x; ++x) {
			for (int y = p_range.begin_y; y <= p_range.end_y; ++y) {
				if (!is_except_listed || !p_except.has(x, y)) {
					p_visit(make_cell_key(x, y));
				}
			}
		}
	};
	walk(p_to, p_from, [&](uint64_t p_key) { cells[p_key].insert(p_notifier); });
	walk(p_from, p_to, [&](uint64_t p_key) {
		Map<uint64_t, Set<Notifier *>>::Element *cell = cells.find(p_key);
		cell->value().erase(p_notifier);
		if (cell->value().empty()) {
			cells.erase(cell);
		}
	});
	if (p_to.get_cell_count() > MAX_NOTIFIER_CELLS) {
		wide_notifiers.insert(p_notifier);
	} else {
		wide_notifiers.erase(p_notifier);
	}
	changed = true;
}

void SpatialIndexer2D::_notifier_add(Notifier *p_notifier, const Rect2 &p_rect) {
	FAIL_IF(notifiers.has(p_notifier));
	const CellRange range = _get_range(p_rect);
	notifiers[p_notifier] = range;
	_move_in_cells(p_notifier, CellRange(), range);
}

void SpatialIndexer2D::_notifier_update(Notifier *p_notifier, const Rect2 &p_rect) {
	Map<Notifier *, CellRange>::Element *E = notifiers.find(p_notifier);
	FAIL_IF(!E);
	const CellRange range = _get_range(p_rect);
	// Moving about within the same cells ends here and causes no new pass.
	if (E->value() != range) {
		_move_in_cells(p_notifier, std::exchange(E->value(), range), range);
	}
}

void SpatialIndexer2D::_notifier_remove(Notifier *p_notifier) {
	Map<Notifier *, CellRange>::Element *E = notifiers.find(p_notifier);
	FAIL_IF(!E);
	// Comes before the erasing, because the range is passed by reference out of the entry.
	_move_in_cells(p_notifier, E->value(), CellRange());
	notifiers.erase(E);
	Vector<Viewport *> seen_by;
	for (auto &[viewport, data] : viewports) {
		if (const Map<Notifier *, Sighting>::Element *sighting = data.notifiers.find(p_notifier)) {
			if (sighting->value().is_told) {
				seen_by.push_back(viewport);
			}
			data.notifiers.erase(p_notifier);
		}
	}
	// Callbacks may change `viewports`, so they wait until the loop over it is done, and each
	// viewport is looked up again.
	for (Viewport *viewport : seen_by) {
		if (viewports.has(viewport)) {
			p_notifier->_exit_viewport(viewport);
		}
	}
}

void SpatialIndexer2D::_add_viewport(Viewport *p_viewport) {
	FAIL_IF(viewports.has(p_viewport));
	// A rectangle without size at the origin still lies in cell 0, 0, so that cell is in sight
	// until the first `_update_viewport`.
	viewports[p_viewport].range = _get_range(Rect2());
	changed = true;
}

void SpatialIndexer2D::_update_viewport(Viewport *p_viewport, const Rect2 &p_rect) {
	Map<Viewport *, ViewportData>::Element *E = viewports.find(p_viewport);
	FAIL_IF(!E);
	const CellRange range = _get_range(p_rect);
	if (E->value().range != range) {
		E->value().range = range;
		changed = true;
	}
}

void SpatialIndexer2D::_remove_viewport(Viewport *p_viewport) {
	FAIL_IF(!viewports.has(p_viewport));
	ViewportData &data = viewports[p_viewport];
	// Keeps a pass started by a callback from adding sightings while this loop empties them.
	data.is_leaving = true;
	while (Map<Notifier *, Sighting>::Element *first = data.notifiers.front()) {
		Notifier *notifier = first->key();
		const bool is_told = first->value().is_told;
		data.notifiers.erase(first);
		if (is_told) {
			notifier->_exit_viewport(p_viewport);
		}
	}
	viewports.erase(p_viewport);
}

// Calls the visitor once for each shared cell, so a notifier that lies in several comes up
// repeatedly. A viewport of 100 by 100 cells still looks up each one; a larger one goes through
// the occupied cells.
template <typename Visit>
void SpatialIndexer2D::_visit_notifiers(const CellRange &p_range, Visit p_visit) const {
	const auto visit_cell = [&](const Set<Notifier *> &p_cell) {
		for (Notifier *notifier : p_cell) {
			p_visit(notifier);
		}
	};
	if (p_range.get_cell_count() <= MAX_WALKED_CELLS) {
		for (int x = p_range.begin_x; x <= p_range.end_x; ++x) {
			for (int y = p_range.begin_y; y <= p_range.end_y; ++y) {
				if (const Map<uint64_t, Set<Notifier *>>::Element *cell = cells.find(make_cell_key(x, y))) {
					visit_cell(cell->value());
				}
			}
		}
	} else {
		for (const auto &[key, cell] : cells) {
			if (p_range.has(int(uint32_t(key)), int(key >> 32))) {
				visit_cell(cell);
			}
		}
	}
	for (Notifier *notifier : wide_notifiers) {
		if (notifiers.find(notifier)->value().overlaps(p_range)) {
			p_visit(notifier);
		}
	}
}

void SpatialIndexer2D::_update_visibility() {
	if (!changed) {
		return;
	}
	changed = false;
	struct Report {
		Viewport *viewport;
		Notifier *notifier;
		uint64_t pass;
		bool is_entry;
	};
	Vector<Report> reports;
	for (auto &entry : viewports) {
		Viewport *viewport = entry.key;
		ViewportData &data = entry.value;
		if (data.is_leaving) {
			continue;
		}
		++pass;
		_visit_notifiers(data.range, [&](Notifier *p_notifier) {
			Sighting &sighting = data.notifiers[p_notifier];
			// Passes count from 1, so 0 marks a sighting just created. It is set below, so further
			// cells of the same notifier add no second report.
			if (sighting.pass == 0) {
				reports.push_back({ viewport, p_notifier, pass, true });
			}
			sighting.pass = pass;
		});
		for (const auto &[notifier, sighting] : data.notifiers) {
			if (sighting.pass != pass) {
				reports.push_back({ viewport, notifier, pass, false });
			}
		}
	}

	// Whoever hears of it may take back what the next reports say.
	for (const Report &report : reports) {
		Map<Viewport *, ViewportData>::Element *viewport = viewports.find(report.viewport);
		Map<Notifier *, Sighting>::Element *sighting = viewport ? viewport->value().notifiers.find(report.notifier) : nullptr;
		if (!sighting) {
			continue;
		}
		const bool was_told = sighting->value().is_told;
		if (report.is_entry && !was_told) {
			sighting->value().is_told = true;
			report.notifier->_enter_viewport(report.viewport);
		} else if (!report.is_entry && sighting->value().pass < report.pass) {
			viewport->value().notifiers.erase(sighting);
			if (was_told) {
				report.notifier->_exit_viewport(report.viewport);
			}
		}
	}
}
