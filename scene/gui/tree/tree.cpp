/*
 * Builds the tree control with its child controls and timers, owns the items, keeps their cells in
 * step with the columns and decides which cells are selected. The child parts report back by
 * method name, so the names connected in the constructor have to be among those bound at the end.
 * Items hang from `root` or stand in `detached_items`; the other pointers to them are borrowed,
 * and `_forget` clears them. It also raises `changes`, as `set_columns` does, which `_tell`
 * compares around a signal: that is how the selection code learns that a handler has pulled items
 * or cells away, and stops.
 */
#include "scene/gui/tree/tree.h"

#include "core/input/input.h"
#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

// An editor is hidden before it is added, so that it doesn't show until it is opened. As a top
// level control it doesn't follow the tree's transform and has to be placed on the canvas.
template <typename T>
static ChildPart<T> add_part(Tree *p_tree, bool p_is_editor) {
	T *part = memnew(T);
	if (p_is_editor) {
		part->hide();
	}
	p_tree->add_child(part);
	if (p_is_editor) {
		part->set_as_toplevel(true);
	}
	return ChildPart<T>(part);
}

// `p_method` is looked up by name when the timer ends, so it has to be bound in `_bind_methods`.
static ChildPart<Timer> add_timer(Tree *p_tree, const StringName &p_method) {
	Timer *timer = memnew(Timer);
	timer->connect("timeout"_name, p_tree, p_method);
	p_tree->add_child(timer);
	return ChildPart<Timer>(timer);
}

Tree::Tree() {
	// There is at least one column from the start, and `set_columns` refuses fewer, so `p_columns
	// - 1` is a valid column there.
	columns.resize(1);
	set_focus_mode(FOCUS_ALL);
	popup_menu = add_part<PopupMenu>(this, true);
	text_editor = add_part<LineEdit>(this, true);
	value_editor = add_part<HSlider>(this, true);
	h_scroll = add_part<HScrollBar>(this, false);
	v_scroll = add_part<VScrollBar>(this, false);
	range_click_timer = add_timer(this, "_range_click_timeout"_name);
	left_click_timer = add_timer(this, "_hvk_timeout_clicked_left_button"_name);
	h_scroll.get()->connect("value_changed"_name, this, "_scroll_moved"_name);
	v_scroll.get()->connect("value_changed"_name, this, "_scroll_moved"_name);
	text_editor.get()->connect("text_entered"_name, this, "_text_editor_enter"_name);
	text_editor.get()->connect("modal_closed"_name, this, "_text_editor_modal_close"_name);
	popup_menu.get()->connect("id_pressed"_name, this, "_popup_select"_name);
	value_editor.get()->connect("value_changed"_name, this, "_value_editor_changed"_name);
	set_notify_transform(true);
	set_mouse_filter(MOUSE_FILTER_STOP);
	set_clip_contents(true);
}

Tree::~Tree() {
	if (root) {
		memdelete(root);
	}
	// The loop takes nothing out itself: it ends because deleting an item erases it from the list,
	// which is the last step of `_forget`.
	while (!detached_items.empty()) {
		memdelete(detached_items[detached_items.size() - 1]);
	}
}

// Clears what the tree holds of an item that is going away. Raising `changes` makes each `_tell`
// that is still under way return false, so its caller doesn't touch the item again.
void Tree::_forget(TreeItem *p_item) {
	++changes;
	update();
	// `row` may be out of date, so it counts only if the row at that place is the item's. Rows
	// above it stay measured.
	if (_is_measured(p_item)) {
		_drop_rows(p_item->row);
	}
	// Has to come before the loop below, which sets both pointers to null and would hide the
	// match.
	if (p_item == editor_item || p_item == edited_item) {
		_end_range_drag();
		pointer.holds_editor_cell = false;
	}
	// Goes through the addresses of the members, so one comparison serves them all. A new member
	// that holds an item has to be added here, or it would dangle.
	for (TreeItem **held : { &root, &selected_item, &editor_item, &edited_item, &pointer.hovered_item, &pointer.drop_target_item,
				 &pointer.button_item, &pointer.deferred_select_item, &pointer.last_clicked_item, &pointer.range_click_item }) {
		if (*held == p_item) {
			*held = nullptr;
		}
	}
	detached_items.erase(p_item);
}

void Tree::_end_range_drag() {
	if (pointer.range_drag_active) {
		pointer.range_drag_active = false;
		Input::get_singleton()->set_mouse_mode(Input::MOUSE_MODE_VISIBLE);
		// Moving the pointer needs the viewport, which is there only inside the scene tree. The
		// mouse mode is restored in either case.
		if (is_inside_tree()) {
			warp_mouse(pointer.range_drag_position);
		}
	}
}

// Redraws only if something was hovered. `hovered_column` keeps its old value, so it means
// something only together with `hovered_item`.
void Tree::_forget_hovered() {
	if (pointer.hovered_title >= 0 || pointer.hovered_item) {
		pointer.hovered_title = -1;
		pointer.hovered_item = nullptr;
		update();
	}
}

// Gives the item one cell for each column, which the loops over `columns.size()` rely on when they
// index the cells. The item isn't linked yet: that is up to the caller.
TreeItem *Tree::_make_item() {
	TreeItem *item = memnew(TreeItem(this));
	item->cells.resize(columns.size());
	return item;
}

// In an empty tree the first call without a parent makes the root and ignores `p_idx`; the second
// makes a child of that root. A given parent is used even if there is no root, as it may be a
// detached item.
TreeItem *Tree::create_item(TreeItem *p_parent, int p_idx) {
	FAIL_IF_V(blocked > 0, nullptr);
	FAIL_IF_V(p_parent && p_parent->tree != this, nullptr);
	TreeItem *item = _make_item();
	if (!p_parent && !root) {
		root = item;
		_drop_rows(0);
	} else {
		item->_link(p_parent ? p_parent : root, p_idx);
	}
	return item;
}

// Deletes the hierarchy but leaves `detached_items` alone. A drag of a number ends first, so that
// the mouse pointer doesn't stay hidden. `root` isn't reset here, but by `_forget` when the item
// goes.
void Tree::clear() {
	FAIL_IF(blocked > 0);
	_end_range_drag();
	pointer.holds_editor_cell = false;
	if (root) {
		memdelete(root);
	}
	selected_item = edited_item = editor_item = nullptr;
	update();
}

// Covers `p_top` and all below it, folded or not, and stops at the end of that branch. Null does
// nothing, so a tree without a root needs no check.
void Tree::_resize_item_cells(TreeItem *p_top) {
	for (TreeItem *item = p_top; item; item = item->_get_following(true, p_top)) {
		item->cells.resize(columns.size());
	}
}

void Tree::set_columns(int p_columns) {
	FAIL_IF(p_columns < 1);
	FAIL_IF(blocked > 0);
	// Cells are about to be resized, so code that waits in a `_tell` must not go on with the
	// columns it knew.
	++changes;
	_drop_rows(0);
	columns.resize(p_columns);
	_resize_item_cells(root);
	// Detached items need the same number of cells, as code that indexes them by column doesn't
	// ask where they hang.
	for (TreeItem *item : detached_items) {
		_resize_item_cells(item);
	}
	// With the cursor in column 4, going down to 3 columns moves it to column 2. A column of -1,
	// for no cursor, stays -1.
	selected_column = MIN(selected_column, p_columns - 1);
	pointer.last_clicked_column = MIN(pointer.last_clicked_column, p_columns - 1);
	update();
}

// More than any screen has, and little enough to add many up.
static constexpr int MAX_COLUMN_WIDTH = 1 << 20;

// A width below 1 is ignored without an error. Measured rows are kept, since they hold
// indentation, top and height, but no column widths.
void Tree::set_column_min_width(int p_column, int p_min_width) {
	FAIL_INDEX(p_column, columns.size());
	if (p_min_width >= 1) {
		// At this limit 2047 columns still add up within a 32-bit int.
		columns.write[p_column].min_width = MIN(p_min_width, MAX_COLUMN_WIDTH);
		update();
	}
}

void Tree::set_column_expand(int p_column, bool p_expand) {
	FAIL_INDEX(p_column, columns.size());
	columns.write[p_column].expand = p_expand;
	update();
}

void Tree::set_column_title(int p_column, const String &p_title) {
	FAIL_INDEX(p_column, columns.size());
	columns.write[p_column].title = p_title;
	update();
}

String Tree::get_column_title(int p_column) const {
	FAIL_INDEX_V(p_column, columns.size(), String());
	return columns[p_column].title;
}

void Tree::set_column_titles_visible(bool p_visible) {
	column_titles_visible = p_visible;
	update();
}

void Tree::set_hide_root(bool p_enable) {
	hide_root = p_enable;
	_drop_rows(0);
	update();
}

void Tree::set_hide_folding(bool p_hide) {
	hide_folding = p_hide;
	update();
}

void Tree::set_drop_mode_flags(int p_flags) {
	if (drop_mode_flags == p_flags) {
		return;
	}
	drop_mode_flags = p_flags;
	// Without a drop mode there is no target to mark, so the last one must not linger.
	if (p_flags == 0) {
		pointer.drop_target_item = nullptr;
	}
	update();
}

// Begins behind `p_from`, whose own cells aren't looked at, so a caller may deselect them before
// it asks for the next.
TreeItem *Tree::get_next_selected(TreeItem *p_from) {
	FAIL_IF_V(p_from && p_from->tree != this, nullptr);
	for (TreeItem *item = p_from ? p_from->_get_following(true) : root; item; item = item->_get_following(true)) {
		for (const TreeItem::Cell &cell : std::as_const(item->cells)) {
			if (cell.selected) {
				return item;
			}
		}
	}
	return nullptr;
}

// Sends no signals, unlike `select_cell`. Clearing an item before going on is fine, because the
// search only moves forward.
void Tree::deselect_all() {
	for (TreeItem *item = get_next_selected(nullptr); item; item = get_next_selected(item)) {
		for (int i = 0; i < item->cells.size(); ++i) {
			item->cells.write[i].selected = false;
		}
	}
	selected_item = nullptr;
	selected_column = -1;
	update();
}

int Tree::count_selected_cells() const {
	int count = 0;
	for (const TreeItem *item = root; item; item = item->_get_following(true)) {
		for (const TreeItem::Cell &cell : item->cells) {
			// A cell that is marked but no longer selectable isn't counted, though
			// `get_next_selected` does find it.
			count += cell.selectable && cell.selected;
		}
	}
	return count;
}

// Marks the cell, or the whole row, in place of all others.
bool Tree::_select_alone(TreeItem *p_item, int p_column) {
	const bool is_row = select_mode == SELECT_ROW;
	const int first = is_row ? 0 : p_column;
	const int last = is_row ? columns.size() - 1 : p_column;
	bool can_select = false;
	bool was_chosen = p_item == selected_item && first == selected_column;
	for (int i = first; i <= last; ++i) {
		const TreeItem::Cell &cell = std::as_const(p_item->cells)[i];
		can_select |= cell.selectable;
		// Cells that can't be selected don't count against it: a row of selected, unselectable,
		// selected is chosen already if the cursor is there, and then tells nothing unless
		// `allow_reselect` is set.
		was_chosen &= cell.selected || !cell.selectable;
	}
	if (!can_select || !p_item->_is_within(root)) {
		return true;
	}
	// All cells and the cursor are set before the first signal, so handlers see the final state
	// and no item is touched after it.
	for (TreeItem *item = root; item; item = item->_get_following(true)) {
		for (int i = 0; i < columns.size(); ++i) {
			const TreeItem::Cell &cell = std::as_const(item->cells)[i];
			const bool selects = item == p_item && i >= first && i <= last;
			if (cell.selectable && cell.selected != selects) {
				item->cells.write[i].selected = selects;
			}
		}
	}
	selected_item = p_item;
	selected_column = first;
	if (was_chosen && !allow_reselect) {
		return true;
	}
	// If a handler of the first signal removes items or the tree, the second one isn't sent. Row
	// mode tells only "item_selected".
	return (is_row || _tell("cell_selected"_name)) && _tell("item_selected"_name);
}

// In multi mode the walk begins at `p_current`, and items before it keep their state. Without
// `p_range_end` one cell is selected and the others are deselected; with it the cursor stays where
// it was, and cells outside the range are left alone unless they are folded away.
bool Tree::select_cell(TreeItem *p_selected, TreeItem *p_current, int p_column, TreeItem *p_range_end) {
	if (select_mode != SELECT_MULTI) {
		return _select_alone(p_selected, p_column);
	}
	bool in_range = false;
	// The first item behind the folded ones.
	const TreeItem *fold_end = nullptr;
	bool is_folded = false;
	for (TreeItem *item = p_current; item; item = item->_get_following(true)) {
		// Ends the fold before this item's cells are looked at. If nothing follows the folded
		// branch, `fold_end` is null and the rest of the walk counts as folded.
		is_folded = is_folded && item != fold_end;
		const bool is_end = p_range_end && (item == p_selected || item == p_range_end);
		// The ends may come in either order. With rows A, B, C, D and the ends D and B, the range
		// starts at B; D is an end as well, but doesn't start it.
		const bool starts = is_end && !in_range;
		in_range |= starts;
		for (int i = 0; i < columns.size(); ++i) {
			const TreeItem::Cell &cell = std::as_const(item->cells)[i];
			const bool was_selected = cell.selected;
			if (!cell.selectable) {
				continue;
			}
			if (!p_range_end && item == p_selected && i == p_column) {
				// For a cell that is selected already, without `allow_reselect`: if the cursor is
				// there nothing is told, and if it is elsewhere it moves and only "cell_selected"
				// is sent.
				const bool selects = !was_selected || allow_reselect;
				if (!selects && selected_item == p_selected && selected_column == i) {
					continue;
				}
				item->cells.write[i].selected = true;
				selected_item = p_selected;
				selected_column = i;
				if (!_tell("cell_selected"_name)) {
					return false;
				}
				if (selects && !_tell("multi_selected"_name, item, i, true)) {
					return false;
				}
			} else if (!p_range_end || is_folded) {
				if (was_selected) {
					// Told while the cell is still marked. The mark is cleared only afterwards,
					// and not at all if the handler may have freed the item.
					if (!_tell("multi_selected"_name, item, i, false)) {
						return false;
					}
					item->cells.write[i].selected = false;
				}
			} else if (in_range && !was_selected) {
				item->cells.write[i].selected = true;
				if (!_tell("multi_selected"_name, item, i, true)) {
					return false;
				}
			}
		}
		// Only after the cells were handled, so that the row at the second end belongs to the
		// range.
		if (is_end && !starts) {
			in_range = false;
		}
		// A collapsed item inside a folded branch is passed over, or its nearer end would replace
		// the outer one and the fold would end too early.
		if (item->collapsed && !is_folded) {
			is_folded = true;
			fold_end = item->_get_following(false);
		}
	}
	return true;
}

static PropertyInfo item_argument() {
	return PropertyInfo(Variant::OBJECT, "item", PROPERTY_HINT_RESOURCE_TYPE, "TreeItem", PROPERTY_USAGE_DEFAULT, "TreeItem");
}

void Tree::_bind_methods() {
	// The methods with a leading underscore are bound because signals reach them by name, not as
	// an interface for scripts.
	ClassDB::bind_method({ "_range_click_timeout" }, &Tree::_range_click_timeout);
	ClassDB::bind_method({ "_hvk_timeout_clicked_left_button" }, &Tree::_hvk_timeout_clicked_left_button);
	ClassDB::bind_method({ "_gui_input" }, &Tree::_gui_input);
	ClassDB::bind_method({ "_popup_select" }, &Tree::_popup_select);
	ClassDB::bind_method({ "_text_editor_enter" }, &Tree::text_editor_enter);
	ClassDB::bind_method({ "_text_editor_modal_close" }, &Tree::_text_editor_modal_close);
	ClassDB::bind_method({ "_value_editor_changed" }, &Tree::_value_editor_changed);
	ClassDB::bind_method({ "_scroll_moved" }, &Tree::_scroll_moved);
	ClassDB::bind_method({ "clear" }, &Tree::clear);
	// The wrapper takes any object and casts it. What isn't a `TreeItem` becomes null, and so the
	// new item goes to the root. The defaults belong to `parent` and `idx`.
	ClassDB::bind_method({ "create_item", "parent", "idx" }, &Tree::_create_item, Variant(), -1);
	ClassDB::bind_method({ "get_root" }, &Tree::get_root);
	ClassDB::bind_method({ "set_column_min_width", "column", "min_width" }, &Tree::set_column_min_width);
	ClassDB::bind_method({ "set_column_expand", "column", "expand" }, &Tree::set_column_expand);
	ClassDB::bind_method({ "get_column_width", "column" }, &Tree::get_column_width);
	ClassDB::bind_method({ "set_hide_root", "enable" }, &Tree::set_hide_root);
	ClassDB::bind_method({ "is_root_hidden" }, &Tree::is_root_hidden);
	ClassDB::bind_method({ "get_next_selected", "from" }, &Tree::_get_next_selected);
	ClassDB::bind_method({ "get_selected" }, &Tree::get_selected);
	ClassDB::bind_method({ "get_selected_column" }, &Tree::get_selected_column);
	ClassDB::bind_method({ "get_pressed_button" }, &Tree::get_pressed_button);
	ClassDB::bind_method({ "set_select_mode", "mode" }, &Tree::set_select_mode);
	ClassDB::bind_method({ "get_select_mode" }, &Tree::get_select_mode);
	ClassDB::bind_method({ "set_columns", "amount" }, &Tree::set_columns);
	ClassDB::bind_method({ "get_columns" }, &Tree::get_columns);
	ClassDB::bind_method({ "get_edited" }, &Tree::get_edited);
	ClassDB::bind_method({ "get_edited_column" }, &Tree::get_edited_column);
	ClassDB::bind_method({ "edit_selected" }, &Tree::edit_selected);
	ClassDB::bind_method({ "get_custom_popup_rect" }, &Tree::get_custom_popup_rect);
	ClassDB::bind_method({ "get_item_area_rect", "item", "column" }, &Tree::_get_item_area_rect, -1);
	ClassDB::bind_method({ "get_item_at_position", "position" }, &Tree::get_item_at_position);
	ClassDB::bind_method({ "get_column_at_position", "position" }, &Tree::get_column_at_position);
	ClassDB::bind_method({ "get_drop_section_at_position", "position" }, &Tree::get_drop_section_at_position);
	ClassDB::bind_method({ "ensure_cursor_is_visible" }, &Tree::ensure_cursor_is_visible);
	ClassDB::bind_method({ "set_column_titles_visible", "visible" }, &Tree::set_column_titles_visible);
	ClassDB::bind_method({ "are_column_titles_visible" }, &Tree::are_column_titles_visible);
	ClassDB::bind_method({ "set_column_title", "column", "title" }, &Tree::set_column_title);
	ClassDB::bind_method({ "get_column_title", "column" }, &Tree::get_column_title);
	ClassDB::bind_method({ "get_scroll" }, &Tree::get_scroll);
	ClassDB::bind_method({ "scroll_to_item", "item" }, &Tree::_scroll_to_item);
	ClassDB::bind_method({ "set_hide_folding", "hide" }, &Tree::set_hide_folding);
	ClassDB::bind_method({ "is_folding_hidden" }, &Tree::is_folding_hidden);
	ClassDB::bind_method({ "set_drop_mode_flags", "flags" }, &Tree::set_drop_mode_flags);
	ClassDB::bind_method({ "get_drop_mode_flags" }, &Tree::get_drop_mode_flags);
	ClassDB::bind_method({ "set_allow_rmb_select", "allow" }, &Tree::set_allow_rmb_select);
	ClassDB::bind_method({ "get_allow_rmb_select" }, &Tree::get_allow_rmb_select);
	ClassDB::bind_method({ "set_allow_reselect", "allow" }, &Tree::set_allow_reselect);
	ClassDB::bind_method({ "get_allow_reselect" }, &Tree::get_allow_reselect);
	ClassDB::bind_method({ "hvk_set_tree_translation", "translation" }, &Tree::hvk_set_tree_translation);
	ClassDB::bind_method({ "hvk_get_tree_translation" }, &Tree::hvk_get_tree_translation);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "columns"), "set_columns", "get_columns");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_reselect"), "set_allow_reselect", "get_allow_reselect");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_rmb_select"), "set_allow_rmb_select", "get_allow_rmb_select");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hide_folding"), "set_hide_folding", "is_folding_hidden");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hide_root"), "set_hide_root", "is_root_hidden");
	// The order of the names gives the bits, so it has to match `DropModeFlags`: "On Item" is 1,
	// "In between" is 2, and both together are 3.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "drop_mode_flags", PROPERTY_HINT_FLAGS, "On Item,In between"), "set_drop_mode_flags",
			"get_drop_mode_flags");
	// The place of a name is the stored number, so the order has to be that of `SelectMode`:
	// "Multi" is 2.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "select_mode", PROPERTY_HINT_ENUM, "Single,Row,Multi"), "set_select_mode", "get_select_mode");

	const PropertyInfo position(Variant::VECTOR2, "position"), column(Variant::INT, "column");
	BIND_SIGNAL(MethodInfo("item_selected"));
	BIND_SIGNAL(MethodInfo("cell_selected"));
	// The arguments have to keep the order in which `select_cell` passes them: item, column, and
	// whether the cell becomes selected.
	BIND_SIGNAL(MethodInfo("multi_selected", item_argument(), column, PropertyInfo(Variant::BOOL, "selected")));
	BIND_SIGNAL(MethodInfo("item_rmb_selected", position));
	BIND_SIGNAL(MethodInfo("empty_rmb", position));
	BIND_SIGNAL(MethodInfo("empty_tree_rmb_selected", position));
	// These carry no arguments; after "item_edited", for one, a handler asks `get_edited` and
	// `get_edited_column` for the cell.
	for (const char *name : { "item_edited", "item_rmb_edited", "item_checked", "item_rmb_checked", "item_custom_button_pressed",
				 "item_double_clicked", "key_place_to_camera" }) {
		BIND_SIGNAL(MethodInfo(name));
	}
	BIND_SIGNAL(MethodInfo("item_collapsed", item_argument()));
	BIND_SIGNAL(MethodInfo("button_pressed", item_argument(), column, PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("custom_popup_edited", PropertyInfo(Variant::BOOL, "arrow_clicked")));
	BIND_SIGNAL(MethodInfo("item_activated"));
	BIND_SIGNAL(MethodInfo("column_title_pressed", column));
	BIND_SIGNAL(MethodInfo("nothing_selected"));

	BIND_ENUM_CONSTANT(SELECT_SINGLE);
	BIND_ENUM_CONSTANT(SELECT_ROW);
	BIND_ENUM_CONSTANT(SELECT_MULTI);
	BIND_ENUM_CONSTANT(DROP_MODE_DISABLED);
	BIND_ENUM_CONSTANT(DROP_MODE_ON_ITEM);
	BIND_ENUM_CONSTANT(DROP_MODE_INBETWEEN);
}
