#include "scene/gui/containers/grid_container.h"

#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

namespace {

// The columns or the rows, as far as there are children.
struct GridLines {
	struct Line {
		int minimum = 0;
		bool is_expanded = false;
	};
	LocalVector<Line> lines;
	// What each expanding line gets of the room that is left.
	int share = 0;

	void add(uint32_t p_index, float p_minimum, bool p_expands) {
		if (p_index >= lines.size()) {
			lines.push_back(Line());
		}
		Line &line = lines[p_index];
		line.minimum = MAX(line.minimum, to_pixels(p_minimum));
		line.is_expanded |= p_expands;
	}
	double get_minimum_sum() const {
		double sum = 0;
		for (const Line &line : lines) {
			sum += line.minimum;
		}
		return sum;
	}
	int get_length(uint32_t p_index) const { return lines[p_index].is_expanded ? share : lines[p_index].minimum; }

	// Empty lines expand, too. The widest ones don't take part when they need more than their share.
	void share_out(float p_room, int p_empty_count) {
		LocalVector<Line *> expanded;
		for (Line &line : lines) {
			if (line.is_expanded) {
				expanded.push_back(&line);
			} else {
				p_room -= line.minimum;
			}
		}
		std::stable_sort(expanded.begin(), expanded.end(), [](const Line *a, const Line *b) { return a->minimum > b->minimum; });
		uint32_t out = 0;
		while (out < expanded.size() && expanded[out]->minimum > p_room / (double(expanded.size() - out) + p_empty_count)) {
			p_room -= expanded[out]->minimum;
			expanded[out++]->is_expanded = false;
		}
		if (out < expanded.size()) {
			share = to_pixels(p_room / (double(expanded.size() - out) + p_empty_count));
		}
	}
};

} // namespace

void GridContainer::_resort() {
	const ObjectGuard guard(this);
	// Handlers may set another one.
	const int column_count = columns;
	const int64_t h_separation = get_constant("hseparation"_name);
	const int64_t v_separation = get_constant("vseparation"_name);
	GridLines column_lines, row_lines;
	LocalVector<ObjectID> cells;
	cells.reserve(get_child_count());
	for (int i = 0; guard && i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		if (!child || !child->is_visible_in_tree()) {
			continue;
		}
		const bool expands_h = child->get_h_size_flags() & SIZE_EXPAND;
		const bool expands_v = child->get_v_size_flags() & SIZE_EXPAND;
		const uint32_t cell = cells.size();
		cells.push_back(child->get_instance_id());
		const Size2 minimum = child->get_combined_minimum_size();
		column_lines.add(cell % column_count, minimum.x, expands_h);
		row_lines.add(cell / column_count, minimum.y, expands_v);
	}
	if (!guard) {
		return;
	}
	// The gaps are those of all children, also of those that take no cell.
	const int64_t child_count = get_child_count();
	const int64_t column_gaps = MAX(MIN(child_count, int64_t(column_count)) - 1, int64_t(0));
	const int64_t row_gaps = MAX((child_count + column_count - 1) / column_count - 1, int64_t(0));
	column_lines.share_out(get_size().x - float(h_separation * column_gaps), MAX(column_count - int(cells.size()), 0));
	row_lines.share_out(get_size().y - float(v_separation * row_gaps), 0);

	int64_t x = 0;
	int64_t y = 0;
	for (uint32_t i = 0; guard && i < cells.size(); ++i) {
		const uint32_t column = i % column_count;
		const uint32_t row = i / column_count;
		if (column == 0) {
			x = 0;
			if (row > 0) {
				y += row_lines.get_length(row - 1) + v_separation;
			}
		}
		const Rect2 rect(x, y, column_lines.get_length(column), row_lines.get_length(row));
		if (Control *child = _find_child_by_id(cells[i])) {
			fit_child_in_rect(child, rect);
		}
		x += column_lines.get_length(column) + h_separation;
	}
}

void GridContainer::_notification(int p_what) {
	if (p_what == NOTIFICATION_SORT_CHILDREN) {
		_resort();
	} else if (p_what == NOTIFICATION_THEME_CHANGED) {
		minimum_size_changed();
	}
}

Size2 GridContainer::get_minimum_size() const {
	GridLines column_lines, row_lines;
	int cell = 0;
	for (int i = 0; i < get_child_count(); ++i) {
		const Control *child = cast_to<Control>(get_child(i));
		if (child && child->is_visible()) {
			const Size2 minimum = child->get_combined_minimum_size();
			column_lines.add(cell % columns, minimum.x, false);
			row_lines.add(cell / columns, minimum.y, false);
			++cell;
		}
	}
	if (cell == 0) {
		return Size2();
	}
	return Size2(column_lines.get_minimum_sum() + double(get_constant("hseparation"_name)) * (column_lines.lines.size() - 1),
			row_lines.get_minimum_sum() + double(get_constant("vseparation"_name)) * (row_lines.lines.size() - 1));
}

void GridContainer::set_columns(int p_columns) {
	FAIL_IF(p_columns < 1);
	columns = p_columns;
	queue_sort();
	minimum_size_changed();
}

void GridContainer::_bind_methods() {
	ClassDB::bind_method({ "set_columns", "columns" }, &GridContainer::set_columns);
	ClassDB::bind_method({ "get_columns" }, &GridContainer::get_columns);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "columns", PROPERTY_HINT_RANGE, "1,1024,1"), "set_columns", "get_columns");
}
