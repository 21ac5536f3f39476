/*
 * Keeps one row of a tree: its cells, one for each column, and its links to parent, siblings and
 * children. Most setters check the column, write the cell and tell the owning tree to update the
 * row and mostly to redraw; an item without a tree just stores the value. Changes to links or
 * folding make the tree drop its measured rows from the affected position on. The cursor lives in
 * the tree while the selected flags live in the cells, so select and deselect keep both in step.
 * Folding and selecting can send signals, after which a guard is asked before members are used
 * again.
 */
#include "scene/gui/tree/tree_item.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/tree/tree.h"

// The row is updated before the redraw is asked for, so the tree can take in the new content
// first.
void TreeItem::_changed() {
	if (tree) {
		tree->_update_row(this);
		tree->update();
	}
}

// The one path for plain cell fields; a bad column changes nothing. With p_redraw false the tree
// still updates the row but is not asked to redraw, which suits metadata, tooltips and the
// selectable and custom button flags.
template <typename T>
void TreeItem::_write(int p_column, T Cell::*p_field, const T &p_value, bool p_redraw) {
	FAIL_INDEX(p_column, cells.size());
	cells.write[p_column].*p_field = p_value;
	if (p_redraw) {
		_changed();
	} else if (tree) {
		tree->_update_row(this);
	}
}

// A bad column gives p_failure, which the colour getters set to black.
template <typename T>
T TreeItem::_read(int p_column, T Cell::*p_field, const T &p_failure) const {
	FAIL_INDEX_V(p_column, cells.size(), p_failure);
	return cells[p_column].*p_field;
}

TreeItem::~TreeItem() {
	// Leaves first, in a loop: the stack would not hold a deep tree.
	while (children) {
		TreeItem *leaf = children;
		while (leaf->children) {
			leaf = leaf->children;
		}
		// The leaf's own destructor unlinks it from its parent, and that is what moves children on
		// and ends the loop. Having no children itself, it does not recurse.
		memdelete(leaf);
	}
	if (parent) {
		_unlink();
	}
	if (tree) {
		tree->_forget(this);
	}
}

// Needs a parent. The rows are dropped first, while row still gives the place this item had. The
// item keeps its tree and its own children, so a whole branch moves with it.
void TreeItem::_unlink() {
	if (tree && tree->_is_measured(this)) {
		tree->_drop_rows(row);
	}
	(prev ? prev->next : parent->children) = next;
	(next ? next->prev : parent->last_child) = prev;
	parent = prev = next = nullptr;
	if (tree) {
		tree->update();
	}
}

// Expects the links to be null, as _unlink leaves them. With children A, B and C, index 1 puts the
// item between A and B. A negative index, or one past the end, leaves next null and appends.
void TreeItem::_link(TreeItem *p_parent, int p_index) {
	if (p_index >= 0) {
		next = p_parent->children;
		for (int i = 0; next && i < p_index; ++i) {
			next = next->next;
		}
	}
	prev = next ? next->prev : p_parent->last_child;
	parent = p_parent;
	(prev ? prev->next : parent->children) = this;
	(next ? next->prev : parent->last_child) = this;
	if (tree) {
		// Finds the first item after this branch by climbing until an ancestor has a next sibling.
		// Its old row is where the new item now belongs, so measurements from there on are stale.
		// If nothing follows, or it was not measured, rows.size() means that none are dropped.
		const TreeItem *item = this;
		while (item && !item->next) {
			item = item->parent;
		}
		tree->_drop_rows(item && tree->_is_measured(item->next) ? item->next->row : tree->rows.size());
	}
}

// Depth first: children, then the next sibling, then the next sibling of the nearest ancestor that
// has one. p_all enters folded items too. p_top bounds the climb: for a top with children A and B,
// and A1 under A, the order is A, A1, B, null.
TreeItem *TreeItem::_get_following(bool p_all, const TreeItem *p_top) const {
	if (children && (p_all || !collapsed)) {
		return children;
	}
	for (const TreeItem *item = this; item && item != p_top; item = item->parent) {
		if (item->next) {
			return item->next;
		}
	}
	return nullptr;
}

// An item lies within itself. For a null p_top the climb runs out and the result is false.
bool TreeItem::_is_within(const TreeItem *p_top) const {
	const TreeItem *item = this;
	while (item && item != p_top) {
		item = item->parent;
	}
	return item;
}

// Resets the value, text and icon as well as the mode, so it has to come before set_text, set_icon
// or set_range. Colours, buttons, tooltip and the editable and selectable flags are kept.
void TreeItem::set_cell_mode(int p_column, TreeCellMode p_mode) {
	FAIL_INDEX(p_column, cells.size());
	Cell &cell = cells.write[p_column];
	cell.mode = p_mode;
	cell.min = 0;
	cell.max = 100;
	cell.step = 1;
	cell.val = 0;
	cell.checked = false;
	cell.icon.unref();
	cell.text = String();
	cell.icon_max_w = 0;
	_changed();
}

void TreeItem::set_text(int p_column, const String &p_text, const String &p_x_label) {
	FAIL_INDEX(p_column, cells.size());
	Cell &cell = cells.write[p_column];
	cell.text = p_text;
	cell.x_label = p_x_label;
	if (cell.mode == CELL_MODE_RANGE) {
		const Vector<String> options = p_text.split(",");
		// In a range cell the text is a list of options and the limits come from their values.
		// Starting from the opposite extremes lets the first option replace both: values 0, 1 and
		// 2 give min 0 and max 2. A step of 0 makes set_range skip its rounding.
		cell.min = std::numeric_limits<int>::max();
		cell.max = std::numeric_limits<int>::min();
		for (int i = 0; i < options.size(); ++i) {
			const int value = Tree::get_option_value(options[i], i);
			cell.min = MIN(cell.min, double(value));
			cell.max = MAX(cell.max, double(value));
		}
		cell.step = 0;
	}
	_changed();
}

// Stored in whole pixels, so get_icon_region does not give back fractions that were passed in.
void TreeItem::set_icon_region(int p_column, const Rect2 &p_region) {
	const Rect2i region(Point2i(to_pixels(p_region.position.x), to_pixels(p_region.position.y)),
			Size2i(to_pixels(p_region.size.x), to_pixels(p_region.size.y)));
	_write(p_column, &Cell::icon_region, region);
}

Rect2 TreeItem::get_icon_region(int p_column) const {
	const Rect2i region = _read(p_column, &Cell::icon_region);
	return Rect2(region.position.x, region.position.y, region.size.x, region.size.y);
}

void TreeItem::set_range(int p_column, double p_value) {
	FAIL_INDEX(p_column, cells.size());
	Cell &cell = cells.write[p_column];
	// Rounding comes before clamping, so the limits hold even where they are not multiples of the
	// step: with min 0, max 10 and step 4, a value of 11 rounds to 12 and is cut to 10.
	const double value = cell.step > 0 ? Math::stepify(p_value, cell.step) : p_value;
	cell.val = MIN(MAX(value, cell.min), cell.max);
	_changed();
}

// The current value is not clamped to the new limits; that happens at the next set_range. A later
// set_text on a range cell replaces min, max and step.
void TreeItem::set_range_config(int p_column, double p_min, double p_max, double p_step, bool p_expr) {
	FAIL_INDEX(p_column, cells.size());
	Cell &cell = cells.write[p_column];
	cell.min = p_min;
	cell.max = p_max;
	cell.step = p_step;
	cell.expr = p_expr;
	_changed();
}

Dictionary TreeItem::get_range_config(int p_column) {
	// Filled in first, so that a bad column still returns a dictionary with its keys.
	Dictionary config;
	config["min"] = 0.0;
	config["max"] = 0.0;
	config["step"] = 0.0;
	config["expr"] = false;
	FAIL_INDEX_V(p_column, cells.size(), config);
	const Cell &cell = std::as_const(cells)[p_column];
	config["min"] = cell.min;
	config["max"] = cell.max;
	config["step"] = cell.step;
	return config;
}

void TreeItem::set_custom_draw(int p_column, Object *p_object, const StringName &p_callback) {
	FAIL_INDEX(p_column, cells.size());
	FAIL_NULL(p_object);
	// The id is kept instead of a pointer, so that an object freed in the meantime can be noticed
	// by looking it up.
	cells.write[p_column].custom_draw_obj = p_object->get_instance_id();
	cells.write[p_column].custom_draw_callback = p_callback;
}

bool TreeItem::is_selected(int p_column) {
	FAIL_INDEX_V(p_column, cells.size(), false);
	const Cell &cell = std::as_const(cells)[p_column];
	// set_selectable does not clear the selected flag, so a cell can hold it while not selectable.
	// Such a cell counts as not selected here.
	return cell.selectable && cell.selected;
}

void TreeItem::set_custom_color(int p_column, const Color &p_color) {
	FAIL_INDEX(p_column, cells.size());
	// The flag is written straight to the cell, and before _write, whose redraw then covers both.
	// This is why the column is checked here too.
	cells.write[p_column].custom_color = true;
	_write(p_column, &Cell::color, p_color);
}

void TreeItem::clear_custom_color(int p_column) {
	FAIL_INDEX(p_column, cells.size());
	cells.write[p_column].custom_color = false;
	_write(p_column, &Cell::color, Color(0, 0, 0));
}

void TreeItem::set_custom_bg_color(int p_column, const Color &p_color, bool p_just_outline) {
	FAIL_INDEX(p_column, cells.size());
	cells.write[p_column].custom_bg_color = true;
	cells.write[p_column].custom_bg_outline = p_just_outline;
	_write(p_column, &Cell::bg_color, p_color);
}

void TreeItem::clear_custom_bg_color(int p_column) {
	FAIL_INDEX(p_column, cells.size());
	// custom_bg_outline keeps its last value; set_custom_bg_color writes it anew.
	cells.write[p_column].custom_bg_color = false;
	_write(p_column, &Cell::bg_color, Color(0, 0, 0));
}

// Without a custom colour the field holds black.
Color TreeItem::get_custom_color(int p_column) const { return _read(p_column, &Cell::color, Color(0, 0, 0)); }
Color TreeItem::get_custom_bg_color(int p_column) const { return _read(p_column, &Cell::bg_color, Color(0, 0, 0)); }

TreeItem::TreeCellMode TreeItem::get_cell_mode(int p_column) const { return _read(p_column, &Cell::mode); }
void TreeItem::set_checked(int p_column, bool p_checked) { _write(p_column, &Cell::checked, p_checked); }
bool TreeItem::is_checked(int p_column) const { return _read(p_column, &Cell::checked); }
void TreeItem::set_checkable(int p_column, bool p_checkable) { _write(p_column, &Cell::checkable, p_checkable); }
bool TreeItem::get_checkable(int p_column) const { return _read(p_column, &Cell::checkable); }
String TreeItem::get_text(int p_column) const { return _read(p_column, &Cell::text); }
void TreeItem::set_icon(int p_column, const Ref<Texture> &p_icon) { _write(p_column, &Cell::icon, p_icon); }
Ref<Texture> TreeItem::get_icon(int p_column) const { return _read(p_column, &Cell::icon); }
void TreeItem::set_icon_max_width(int p_column, int p_width) { _write(p_column, &Cell::icon_max_w, p_width); }
int TreeItem::get_icon_max_width(int p_column) const { return _read(p_column, &Cell::icon_max_w); }
void TreeItem::set_icon_modulate(int p_column, const Color &p_modulate) { _write(p_column, &Cell::icon_color, p_modulate); }
Color TreeItem::get_icon_modulate(int p_column) const { return _read(p_column, &Cell::icon_color, Color(0, 0, 0)); }
double TreeItem::get_range(int p_column) const { return _read(p_column, &Cell::val); }
void TreeItem::set_metadata(int p_column, const Variant &p_meta) { _write(p_column, &Cell::meta, p_meta, false); }
Variant TreeItem::get_metadata(int p_column) const { return _read(p_column, &Cell::meta); }
void TreeItem::set_selectable(int p_column, bool p_selectable) { _write(p_column, &Cell::selectable, p_selectable, false); }
bool TreeItem::is_selectable(int p_column) const { return _read(p_column, &Cell::selectable); }
void TreeItem::set_editable(int p_column, bool p_editable) { _write(p_column, &Cell::editable, p_editable); }
bool TreeItem::is_editable(int p_column) { return _read(p_column, &Cell::editable); }
void TreeItem::set_custom_as_button(int p_column, bool p_enable) { _write(p_column, &Cell::custom_button, p_enable, false); }
bool TreeItem::is_custom_set_as_button(int p_column) const { return _read(p_column, &Cell::custom_button); }
void TreeItem::set_tooltip(int p_column, const String &p_tooltip) { _write(p_column, &Cell::tooltip, p_tooltip, false); }
String TreeItem::get_tooltip(int p_column) const { return _read(p_column, &Cell::tooltip); }
void TreeItem::set_text_align(int p_column, TextAlign p_align) { _write(p_column, &Cell::text_align, p_align); }
TreeItem::TextAlign TreeItem::get_text_align(int p_column) const { return _read(p_column, &Cell::text_align); }
void TreeItem::set_expand_right(int p_column, bool p_enable) { _write(p_column, &Cell::expand_right, p_enable); }
bool TreeItem::get_expand_right(int p_column) const { return _read(p_column, &Cell::expand_right); }

void TreeItem::add_button(int p_column, const Ref<Texture> &p_button, int p_button_idx, bool p_disabled, const String &p_tooltip) {
	FAIL_INDEX(p_column, cells.size());
	FAIL_IF(!p_button.is_valid());
	Vector<Cell::Button> &buttons = cells.write[p_column].buttons;
	// A negative id becomes the position in the list: with two buttons already there, -1 gives 2.
	// The id is what button_pressed reports, while the other button methods take the position.
	buttons.push_back({ p_button_idx < 0 ? buttons.size() : p_button_idx, p_disabled, p_button, p_tooltip });
	_changed();
}

int TreeItem::get_button_count(int p_column) const {
	// -1 tells a bad column from a cell without buttons, which gives 0.
	FAIL_INDEX_V(p_column, cells.size(), -1);
	return cells[p_column].buttons.size();
}

Ref<Texture> TreeItem::get_button(int p_column, int p_idx) const {
	FAIL_INDEX_V(p_column, cells.size(), Ref<Texture>());
	// The column has to be checked first, since this check already reads its cell.
	FAIL_INDEX_V(p_idx, cells[p_column].buttons.size(), Ref<Texture>());
	return cells[p_column].buttons[p_idx].texture;
}

String TreeItem::get_button_tooltip(int p_column, int p_idx) const {
	FAIL_INDEX_V(p_column, cells.size(), String());
	FAIL_INDEX_V(p_idx, cells[p_column].buttons.size(), String());
	return cells[p_column].buttons[p_idx].tooltip;
}

void TreeItem::set_button(int p_column, int p_idx, const Ref<Texture> &p_button) {
	FAIL_IF(p_button.is_null());
	FAIL_INDEX(p_column, cells.size());
	FAIL_INDEX(p_idx, cells[p_column].buttons.size());
	cells.write[p_column].buttons.write[p_idx].texture = p_button;
	_changed();
}

void TreeItem::set_button_disabled(int p_column, int p_idx, bool p_disabled) {
	FAIL_INDEX(p_column, cells.size());
	FAIL_INDEX(p_idx, cells[p_column].buttons.size());
	cells.write[p_column].buttons.write[p_idx].disabled = p_disabled;
	_changed();
}

bool TreeItem::is_button_disabled(int p_column, int p_idx) const {
	FAIL_INDEX_V(p_column, cells.size(), false);
	FAIL_INDEX_V(p_idx, cells[p_column].buttons.size(), false);
	return cells[p_column].buttons[p_idx].disabled;
}

void TreeItem::erase_button(int p_column, int p_idx) {
	FAIL_INDEX(p_column, cells.size());
	FAIL_INDEX(p_idx, cells[p_column].buttons.size());
	// Later buttons move down by one position but keep their ids, so the two can differ from here
	// on.
	cells.write[p_column].buttons.remove(p_idx);
	_changed();
}

// Looks at the folding of this item alone, not of its ancestors: inside a folded branch it still
// goes to hidden siblings. With p_wrap the last row leads to the root, provided the item has a
// tree.
TreeItem *TreeItem::get_next_visible(bool p_wrap) {
	TreeItem *item = _get_following(false);
	return item || !p_wrap || !tree ? item : tree->root;
}

// The row above is the last open descendant of the previous sibling, or the parent if there is
// none. With A open over A1 and A2, the row before its sibling B is A2; with A folded it is A.
// Under a hidden root the first child has no predecessor, even with p_wrap.
TreeItem *TreeItem::get_prev_visible(bool p_wrap) {
	TreeItem *item = prev;
	if (!item) {
		if (parent) {
			return tree && parent == tree->root && tree->hide_root ? nullptr : parent;
		}
		if (!p_wrap) {
			return nullptr;
		}
		// Only an item without parent and previous sibling gets here, so the descent below ends at
		// the last visible row of its own branch.
		item = this;
	}
	while (!item->collapsed && item->last_child) {
		item = item->last_child;
	}
	return item;
}

void TreeItem::set_collapsed(bool p_collapsed) {
	if (p_collapsed == collapsed || !tree) {
		return;
	}
	collapsed = p_collapsed;
	if (tree->_is_measured(this)) {
		// The item's own row stays in place; what follows it moves.
		tree->_drop_rows(row + 1);
	}
	const ObjectGuard guard(this);
	// A cursor inside the folded branch, or on this item itself, goes to this item. Multi mode
	// moves just the cursor and leaves the selected flags of hidden cells; the other modes select
	// here. Both can run handlers, so the guard comes before the remaining steps.
	if (p_collapsed && tree->selected_item && tree->selected_item->_is_within(this)) {
		if (tree->select_mode == Tree::SELECT_MULTI) {
			tree->selected_item = this;
			tree->emit_signal("cell_selected"_name);
		} else if (tree->selected_column >= 0 && tree->selected_column < cells.size()) {
			select(tree->selected_column);
		}
		if (!guard) {
			return;
		}
	}
	tree->update();
	tree->emit_signal("item_collapsed"_name, this);
}

void TreeItem::set_disable_folding(bool p_disable) {
	disable_folding = p_disable;
	_changed();
}

void TreeItem::set_custom_minimum_height(int p_height) {
	custom_min_height = p_height;
	_changed();
}

// In multi mode the cell joins the selection without clearing others and without a signal, so
// callers send their own. The cursor column moves there, but the cursor item changes only if there
// was none. In the other modes select_cell does the work.
void TreeItem::select(int p_column) {
	FAIL_INDEX(p_column, cells.size());
	if (!tree) {
		return;
	}
	if (tree->select_mode == Tree::SELECT_MULTI) {
		if (!std::as_const(cells)[p_column].selectable) {
			return;
		}
		cells.write[p_column].selected = true;
		tree->selected_column = p_column;
		if (!tree->selected_item) {
			tree->selected_item = this;
		}
		tree->update();
		return;
	}
	// Handlers may free this item while the tree lives on, so the tree is guarded and reached
	// through a local pointer afterwards.
	const ObjectGuard guard(tree);
	Tree *const owner = tree;
	owner->select_cell(this, owner->root, p_column);
	if (guard) {
		owner->update();
	}
}

// Sends no signal. The cursor item is cleared whenever it is this one, whatever the column, so a
// caller that needs it afterwards must copy it first. In row mode the cells are deselected
// together.
void TreeItem::deselect(int p_column) {
	FAIL_INDEX(p_column, cells.size());
	if (!tree) {
		return;
	}
	if (tree->selected_item == this) {
		tree->selected_item = nullptr;
		if (tree->selected_column == p_column) {
			tree->selected_column = -1;
		}
	}
	const bool is_row = tree->select_mode == Tree::SELECT_ROW;
	for (int i = 0; i < cells.size(); ++i) {
		if (is_row || i == p_column) {
			cells.write[i].selected = false;
		}
	}
	tree->update();
}

void TreeItem::move_to_top() {
	if (parent && prev) {
		// Kept because _unlink sets parent to null. An item without a previous sibling is already
		// first and is left alone.
		TreeItem *const owner = parent;
		_unlink();
		_link(owner, 0);
	}
}

void TreeItem::move_to_bottom() {
	if (parent && next) {
		TreeItem *const owner = parent;
		_unlink();
		_link(owner, -1);
	}
}

void TreeItem::remove_child(TreeItem *p_item) {
	FAIL_NULL(p_item);
	if (p_item->parent != this) {
		FAIL_NOW();
	}
	// The child is not freed. It goes to the tree's detached_items; without a tree it is merely
	// unlinked.
	p_item->_unlink();
	if (tree) {
		tree->detached_items.push_back(p_item);
	}
}

Variant TreeItem::_call_recursive(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (p_argcount < 1) {
		r_error.error = Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS;
		r_error.argument = 0;
		return Variant();
	}
	if (p_args[0]->get_type() != Variant::STRING) {
		r_error.error = Variant::CallError::CALL_ERROR_INVALID_ARGUMENT;
		r_error.argument = 0;
		r_error.expected = Variant::STRING;
		return Variant();
	}
	const StringName method = *p_args[0];
	// Calls may free items: those that are left get theirs.
	LocalVector<ObjectID> items;
	// Includes folded items, parents before children. Items added by a call are not visited, since
	// the list is complete before the first call.
	for (const TreeItem *item = this; item; item = item->_get_following(true, this)) {
		items.push_back(item->get_instance_id());
	}
	for (const ObjectID id : items) {
		if (Object *item = ObjectDB::get_instance(id)) {
			// The method name is the first argument, so the rest is passed on from the second.
			// Return values are dropped, and r_error is shared by the calls.
			item->call(method, p_args + 1, p_argcount - 1, r_error);
		}
	}
	return Variant();
}

// Makes the methods known to scripts by name. Values after a method pointer are defaults for its
// last parameters: in add_button, -1 and false stand for button_idx and disabled.
void TreeItem::_bind_methods() {
	ClassDB::bind_method({ "set_cell_mode", "column", "mode" }, &TreeItem::set_cell_mode);
	ClassDB::bind_method({ "get_cell_mode", "column" }, &TreeItem::get_cell_mode);
	ClassDB::bind_method({ "set_checked", "column", "checked" }, &TreeItem::set_checked);
	ClassDB::bind_method({ "is_checked", "column" }, &TreeItem::is_checked);
	ClassDB::bind_method({ "set_text", "column", "text" }, &TreeItem::set_text, "");
	ClassDB::bind_method({ "get_text", "column" }, &TreeItem::get_text);
	ClassDB::bind_method({ "set_icon", "column", "texture" }, &TreeItem::set_icon);
	ClassDB::bind_method({ "get_icon", "column" }, &TreeItem::get_icon);
	ClassDB::bind_method({ "set_icon_region", "column", "region" }, &TreeItem::set_icon_region);
	ClassDB::bind_method({ "get_icon_region", "column" }, &TreeItem::get_icon_region);
	ClassDB::bind_method({ "set_icon_max_width", "column", "width" }, &TreeItem::set_icon_max_width);
	ClassDB::bind_method({ "get_icon_max_width", "column" }, &TreeItem::get_icon_max_width);
	ClassDB::bind_method({ "set_icon_modulate", "column", "modulate" }, &TreeItem::set_icon_modulate);
	ClassDB::bind_method({ "get_icon_modulate", "column" }, &TreeItem::get_icon_modulate);
	ClassDB::bind_method({ "set_range", "column", "value" }, &TreeItem::set_range);
	ClassDB::bind_method({ "get_range", "column" }, &TreeItem::get_range);
	ClassDB::bind_method({ "set_range_config", "column", "min", "max", "step", "expr" }, &TreeItem::set_range_config, false);
	ClassDB::bind_method({ "get_range_config", "column" }, &TreeItem::get_range_config);
	ClassDB::bind_method({ "set_metadata", "column", "meta" }, &TreeItem::set_metadata);
	ClassDB::bind_method({ "get_metadata", "column" }, &TreeItem::get_metadata);
	ClassDB::bind_method({ "set_custom_draw", "column", "object", "callback" }, &TreeItem::_set_custom_draw);
	ClassDB::bind_method({ "set_collapsed", "enable" }, &TreeItem::set_collapsed);
	ClassDB::bind_method({ "is_collapsed" }, &TreeItem::is_collapsed);
	ClassDB::bind_method({ "set_custom_minimum_height", "height" }, &TreeItem::set_custom_minimum_height);
	ClassDB::bind_method({ "get_custom_minimum_height" }, &TreeItem::get_custom_minimum_height);
	ClassDB::bind_method({ "get_next" }, &TreeItem::get_next);
	ClassDB::bind_method({ "get_prev" }, &TreeItem::get_prev);
	ClassDB::bind_method({ "get_parent" }, &TreeItem::get_parent);
	ClassDB::bind_method({ "get_children" }, &TreeItem::get_children);
	ClassDB::bind_method({ "get_next_visible", "wrap" }, &TreeItem::get_next_visible, false);
	ClassDB::bind_method({ "get_prev_visible", "wrap" }, &TreeItem::get_prev_visible, false);
	ClassDB::bind_method({ "remove_child", "child" }, &TreeItem::_remove_child);
	ClassDB::bind_method({ "set_selectable", "column", "selectable" }, &TreeItem::set_selectable);
	ClassDB::bind_method({ "is_selectable", "column" }, &TreeItem::is_selectable);
	ClassDB::bind_method({ "set_checkable", "column", "checkable" }, &TreeItem::set_checkable);
	ClassDB::bind_method({ "get_checkable", "column" }, &TreeItem::get_checkable);
	ClassDB::bind_method({ "is_selected", "column" }, &TreeItem::is_selected);
	ClassDB::bind_method({ "select", "column" }, &TreeItem::select);
	ClassDB::bind_method({ "deselect", "column" }, &TreeItem::deselect);
	ClassDB::bind_method({ "set_editable", "column", "enabled" }, &TreeItem::set_editable);
	ClassDB::bind_method({ "is_editable", "column" }, &TreeItem::is_editable);
	ClassDB::bind_method({ "set_custom_color", "column", "color" }, &TreeItem::set_custom_color);
	ClassDB::bind_method({ "clear_custom_color", "column" }, &TreeItem::clear_custom_color);
	ClassDB::bind_method({ "get_custom_color", "column" }, &TreeItem::get_custom_color);
	ClassDB::bind_method({ "set_custom_bg_color", "column", "color", "just_outline" }, &TreeItem::set_custom_bg_color, false);
	ClassDB::bind_method({ "clear_custom_bg_color", "column" }, &TreeItem::clear_custom_bg_color);
	ClassDB::bind_method({ "get_custom_bg_color", "column" }, &TreeItem::get_custom_bg_color);
	ClassDB::bind_method({ "set_custom_as_button", "column", "enable" }, &TreeItem::set_custom_as_button);
	ClassDB::bind_method({ "is_custom_set_as_button", "column" }, &TreeItem::is_custom_set_as_button);
	ClassDB::bind_method({ "add_button", "column", "button", "button_idx", "disabled", "tooltip" }, &TreeItem::add_button, -1, false, "");
	ClassDB::bind_method({ "get_button_count", "column" }, &TreeItem::get_button_count);
	ClassDB::bind_method({ "get_button_tooltip", "column", "button_idx" }, &TreeItem::get_button_tooltip);
	ClassDB::bind_method({ "get_button", "column", "button_idx" }, &TreeItem::get_button);
	ClassDB::bind_method({ "set_button", "column", "button_idx", "button" }, &TreeItem::set_button);
	ClassDB::bind_method({ "erase_button", "column", "button_idx" }, &TreeItem::erase_button);
	ClassDB::bind_method({ "set_button_disabled", "column", "button_idx", "disabled" }, &TreeItem::set_button_disabled);
	ClassDB::bind_method({ "is_button_disabled", "column", "button_idx" }, &TreeItem::is_button_disabled);
	ClassDB::bind_method({ "set_expand_right", "column", "enable" }, &TreeItem::set_expand_right);
	ClassDB::bind_method({ "get_expand_right", "column" }, &TreeItem::get_expand_right);
	ClassDB::bind_method({ "set_tooltip", "column", "tooltip" }, &TreeItem::set_tooltip);
	ClassDB::bind_method({ "get_tooltip", "column" }, &TreeItem::get_tooltip);
	ClassDB::bind_method({ "set_text_align", "column", "text_align" }, &TreeItem::set_text_align);
	ClassDB::bind_method({ "get_text_align", "column" }, &TreeItem::get_text_align);
	ClassDB::bind_method({ "move_to_top" }, &TreeItem::move_to_top);
	ClassDB::bind_method({ "move_to_bottom" }, &TreeItem::move_to_bottom);
	ClassDB::bind_method({ "set_disable_folding", "disable" }, &TreeItem::set_disable_folding);
	ClassDB::bind_method({ "is_folding_disabled" }, &TreeItem::is_folding_disabled);
	// Takes any number of arguments, because those after the method name are forwarded unchanged;
	// just the name is declared.
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "call_recursive", &TreeItem::_call_recursive,
			MethodInfo("call_recursive", PropertyInfo(Variant::STRING, "method")));

	// The accessors named here are the ones bound above. The range hint guides an editor, while
	// set_custom_minimum_height itself stores any value.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "collapsed"), "set_collapsed", "is_collapsed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disable_folding"), "set_disable_folding", "is_folding_disabled");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "custom_minimum_height", PROPERTY_HINT_RANGE, "0,1000,1"), "set_custom_minimum_height",
			"get_custom_minimum_height");

	BIND_ENUM_CONSTANT(CELL_MODE_STRING);
	BIND_ENUM_CONSTANT(CELL_MODE_CHECK);
	BIND_ENUM_CONSTANT(CELL_MODE_RANGE);
	BIND_ENUM_CONSTANT(CELL_MODE_ICON);
	BIND_ENUM_CONSTANT(CELL_MODE_CUSTOM);
	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
}
