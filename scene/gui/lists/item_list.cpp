/*
 * Manages the items of a list, which of them are selected and the settings of its layout, and
 * makes them available to scripts. The current item is an index of its own beside each item's
 * selected flag: single mode moves both together in `select`, while multi mode lets them differ.
 * Whatever moves items must therefore correct `current` as well. Changes that can affect the
 * layout go through `_items_changed`, which notes the first item concerned, while plain changes of
 * colour just redraw. For storage the items are flattened into one array and read back from it.
 */
#include "scene/gui/lists/item_list.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/gui/controls/look.h"

// Of each item in the stored array.
static constexpr int STORED_VALUES = 3;

// The scroll bar is a child of the list, and its changes come back through "_scroll_changed",
// which is connected by name and so must stay bound in `_bind_methods`. Clipping keeps items that
// are partly scrolled out from being drawn outside the list.
ItemList::ItemList() {
	VScrollBar *bar = memnew(VScrollBar);
	add_child(bar);
	v_scroll = ChildPart<VScrollBar>(bar);
	bar->connect("value_changed"_name, this, "_scroll_changed"_name);
	set_focus_mode(FOCUS_ALL);
	set_clip_contents(true);
}

// Does no layout itself but marks it as due. The lowest index wins over several calls, so changing
// item 5 and then item 2 leaves 2, and everything from there on counts as changed.
void ItemList::_items_changed(int p_from) {
	update();
	layout_dirty = true;
	first_changed = MIN(first_changed, p_from);
}

// Both public ways to add an item end here, an icon item being one with an empty text. The new
// item goes to the end and starts out unselected, and `current` stays as it is.
void ItemList::_add(const String &p_text, const Ref<Texture> &p_icon, bool p_selectable, bool p_downloaded, const String &p_asset_id) {
	Item item;
	item.icon = p_icon;
	item.text = p_text;
	item.selectable = p_selectable;
	// The flag becomes 1 or -1, never 0, for an item that is added here.
	item.download_state = p_downloaded ? 1 : -1;
	item.asset_id = p_asset_id;
	items.push_back(item);
	// Only the new last item is reported, since those before it keep their places.
	_items_changed(get_item_count() - 1);
}

void ItemList::add_item(const String &p_text, const Ref<Texture> &p_icon, bool p_selectable, bool p_downloaded, const String &p_asset_id) {
	_add(p_text, p_icon, p_selectable, p_downloaded, p_asset_id);
}

void ItemList::add_icon_item(const Ref<Texture> &p_icon, bool p_selectable, bool p_downloaded, const String &p_asset_id) {
	_add(String(), p_icon, p_selectable, p_downloaded, p_asset_id);
}

void ItemList::remove_item(int p_idx) {
	FAIL_INDEX(p_idx, items.size());
	items.remove(p_idx);
	// Keeps `current` on the same item. When it is 3, removing item 1 makes it 2, removing item 3
	// itself makes it -1, and removing item 5 leaves it alone.
	if (current >= p_idx) {
		current = current == p_idx ? -1 : current - 1;
	}
	// This is an index too and might now mean another item, so it is given up rather than
	// corrected.
	pending_select = -1;
	_items_changed(p_idx);
}

// Indices into the list are all set to -1 here, because none of them would be valid in an empty
// one. The settings of the list stay.
void ItemList::clear() {
	items.clear();
	current = -1;
	ensure_current_visible = false;
	pending_select = -1;
	hovered_item = -1;
	_items_changed();
}

void ItemList::move_item(int p_from_idx, int p_to_idx) {
	FAIL_INDEX(p_from_idx, items.size());
	FAIL_INDEX(p_to_idx, items.size());
	// The items between the two places shift by one, and `current` has to follow. Moving item 1 to
	// 4 shifts 2 to 4 up, so a current 3 becomes 2. Moving item 4 to 1 shifts 1 to 3 down, so a
	// current 2 becomes 3.
	if (current == p_from_idx) {
		current = p_to_idx;
	} else if (current > p_from_idx && current <= p_to_idx) {
		--current;
	} else if (current >= p_to_idx && current < p_from_idx) {
		++current;
	}
	// Copied first, since the removal destroys the original. The target is the index after the
	// move: in A B C D, moving 0 to 2 leaves B C D and then gives B C A D.
	const Item item = items[p_from_idx];
	items.remove(p_from_idx);
	items.insert(p_to_idx, item);
	_items_changed();
}

void ItemList::sort_items_by_text() {
	// Sorting moves the items but not the index, so the current item carries a mark through the
	// sort and is looked up by it afterwards.
	if (_is_item(current)) {
		items[current].is_current = true;
	}
	items.sort();
	for (uint32_t i = 0; i < items.size(); ++i) {
		// Reads the mark and clears it in one step, so that none is left over for the next sort.
		if (std::exchange(items[i].is_current, false)) {
			current = int(i);
		}
	}
	_items_changed();
	const int selected = _find_selected();
	// In single mode the current item is tied to the selected one again, as the two can differ,
	// for instance after a change from multi mode. `select` also drops any further selected flags.
	if (select_mode == SELECT_SINGLE && selected >= 0) {
		select(selected);
	}
}

void ItemList::set_item_text(int p_idx, const String &p_text) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].text = p_text;
	// The measured size belonged to the old text, and the negative values mark it as not known.
	items[p_idx].text_size = Size2(-1, -1);
	_items_changed(p_idx);
}

void ItemList::set_item_icon(int p_idx, const Ref<Texture> &p_icon) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].icon = p_icon;
	_items_changed(p_idx);
}

void ItemList::set_item_icon_transposed(int p_idx, bool p_transposed) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].icon_transposed = p_transposed;
	_items_changed(p_idx);
}

void ItemList::set_item_icon_region(int p_idx, const Rect2 &p_region) {
	FAIL_INDEX(p_idx, items.size());
	// All four numbers are brought to whole pixels, so the getter can return a region slightly
	// different from the one that was set.
	items[p_idx].icon_region =
			Rect2(to_pixels(p_region.position.x), to_pixels(p_region.position.y), to_pixels(p_region.size.x), to_pixels(p_region.size.y));
	_items_changed(p_idx);
}

void ItemList::set_item_icon_modulate(int p_idx, const Color &p_modulate) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].icon_modulate = p_modulate;
	// A tint doesn't change any size, so a redraw is enough and the layout stays valid.
	update();
}

// Applies to later calls of `select` only. An item that is selected already stays so.
void ItemList::set_item_selectable(int p_idx, bool p_selectable) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].selectable = p_selectable;
}

void ItemList::set_item_disabled(int p_idx, bool p_disabled) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].disabled = p_disabled;
	// Disabling changes the look but not the size, and it doesn't take away an existing selection.
	update();
}

void ItemList::set_item_metadata(int p_idx, const Variant &p_metadata) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].metadata = p_metadata;
	_items_changed(p_idx);
}

void ItemList::set_item_custom_bg_color(int p_idx, const Color &p_color) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].custom_bg_color = p_color;
	update();
}

void ItemList::set_item_custom_fg_color(int p_idx, const Color &p_color) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].custom_fg_color = p_color;
	update();
}

void ItemList::set_item_tooltip_enabled(int p_idx, bool p_enabled) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].tooltip_enabled = p_enabled;
}

void ItemList::set_item_tooltip(int p_idx, const String &p_tooltip) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].tooltip = p_tooltip;
	_items_changed(p_idx);
}

// This and the getters below answer a bad index with an error and a neutral value: an empty text,
// a null icon, false, or opaque black for the colours.
String ItemList::get_item_text(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), String());
	return items[p_idx].text;
}

Ref<Texture> ItemList::get_item_icon(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Ref<Texture>());
	return items[p_idx].icon;
}

bool ItemList::is_item_icon_transposed(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].icon_transposed;
}

Rect2 ItemList::get_item_icon_region(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Rect2());
	return items[p_idx].icon_region;
}

Color ItemList::get_item_icon_modulate(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Color(0, 0, 0, 1));
	return items[p_idx].icon_modulate;
}

bool ItemList::is_item_selectable(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].selectable;
}

bool ItemList::is_item_disabled(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].disabled;
}

Variant ItemList::get_item_metadata(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Variant());
	return items[p_idx].metadata;
}

Color ItemList::get_item_custom_bg_color(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Color(0, 0, 0, 1));
	return items[p_idx].custom_bg_color;
}

Color ItemList::get_item_custom_fg_color(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Color(0, 0, 0, 1));
	return items[p_idx].custom_fg_color;
}

bool ItemList::is_item_tooltip_enabled(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].tooltip_enabled;
}

String ItemList::get_item_tooltip(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), String());
	return items[p_idx].tooltip;
}

bool ItemList::is_selected(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].selected;
}

// In single mode, or with `p_single`, the item replaces the whole selection and becomes current.
// Otherwise it joins the selection and `current` stays. No signal is emitted from here, so callers
// that act for the user must do that themselves.
void ItemList::select(int p_idx, bool p_single) {
	FAIL_INDEX(p_idx, items.size());
	const bool can_be_selected = items[p_idx].can_be_selected();
	if (p_single || select_mode == SELECT_SINGLE) {
		// Leaves before anything is cleared, so trying to select an item that can't be selected
		// keeps the old selection.
		if (!can_be_selected) {
			return;
		}
		for (Item &item : items) {
			item.selected = false;
		}
		current = p_idx;
		// Drops an earlier request to bring the current item into view. Whoever wants the new one
		// in view must call `ensure_current_is_visible` after `select`, not before.
		ensure_current_visible = false;
	}
	if (can_be_selected) {
		items[p_idx].selected = true;
	}
	update();
}

void ItemList::unselect(int p_idx) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].selected = false;
	// Outside multi mode the current item goes together with the selection. In multi mode it
	// stays, so that moving on from it is still possible.
	if (select_mode != SELECT_MULTI) {
		current = -1;
	}
	update();
}

void ItemList::unselect_all() {
	if (items.empty()) {
		return;
	}
	for (Item &item : items) {
		item.selected = false;
	}
	// Unlike `unselect`, this forgets the current item in multi mode as well.
	current = -1;
	update();
}

// The first one, or -1.
int ItemList::_find_selected() const {
	for (uint32_t i = 0; i < items.size(); ++i) {
		if (items[i].selected) {
			return int(i);
		}
	}
	return -1;
}

// The indices come in ascending order.
Vector<int> ItemList::get_selected_items() const {
	Vector<int> selected;
	for (uint32_t i = 0; i < items.size(); ++i) {
		if (items[i].selected) {
			selected.push_back(int(i));
			// Several flags can be set even in single mode, because `set_select_mode` leaves them
			// as they are. With items 1 and 4 flagged, multi mode returns both and single mode
			// only 1.
			if (select_mode == SELECT_SINGLE) {
				break;
			}
		}
	}
	return selected;
}

// In single mode this is a selection and is refused for items that can't be selected. In multi
// mode just the index moves and no flag changes. It can't be used to have no current item, as -1
// is out of range.
void ItemList::set_current(int p_current) {
	FAIL_INDEX(p_current, items.size());
	if (select_mode == SELECT_SINGLE) {
		select(p_current);
	} else {
		current = p_current;
		update();
	}
}

// Only leaves a request and asks for a redraw. The view hasn't moved yet when this returns.
void ItemList::ensure_current_is_visible() {
	ensure_current_visible = true;
	update();
}

void ItemList::set_fixed_column_width(int p_size) {
	// Zero is allowed, here and for the number of columns, while at least one line of text is
	// required in `set_max_text_lines`.
	FAIL_IF(p_size < 0);
	fixed_column_width = p_size;
	_items_changed();
}

void ItemList::set_same_column_width(bool p_enable) {
	same_column_width = p_enable;
	_items_changed();
}

void ItemList::set_max_text_lines(int p_lines) {
	FAIL_IF(p_lines < 1);
	max_text_lines = p_lines;
	_items_changed();
}

void ItemList::set_max_columns(int p_amount) {
	FAIL_IF(p_amount < 0);
	max_columns = p_amount;
	_items_changed();
}

void ItemList::set_select_mode(SelectMode p_mode) {
	// Flags and `current` are kept, so going from multi to single can leave more than one item
	// flagged until the next `select`.
	select_mode = p_mode;
	update();
}

void ItemList::set_icon_mode(IconMode p_mode) {
	// The limit is the number of icon modes and has to grow with the enum.
	FAIL_INDEX((int)p_mode, 2);
	icon_mode = p_mode;
	_items_changed();
}

void ItemList::set_icon_scale(float p_scale) {
	icon_scale = p_scale;
	_items_changed();
}

void ItemList::set_fixed_icon_size(const Size2 &p_size) {
	fixed_icon_size = p_size;
	_items_changed();
}

void ItemList::set_auto_height(bool p_enable) {
	auto_height = p_enable;
	_items_changed();
}

// Writes text, icon and disabled state of each item one after another, so two items give six
// values. Tooltips, metadata, colours and the selection aren't part of it. `_set_items` relies on
// this order.
Array ItemList::_get_items() const {
	Array stored;
	for (const Item &item : items) {
		stored.push_back(item.text);
		stored.push_back(item.icon);
		stored.push_back(item.disabled);
	}
	return stored;
}

void ItemList::_set_items(const Array &p_items) {
	// An array that doesn't divide into whole items is refused before `clear`, so the list keeps
	// what it had. The 3 here must stay equal to `STORED_VALUES`.
	FAIL_IF(p_items.size() % 3);
	// The array may be this list's own.
	const Array stored = p_items;
	clear();
	for (int at = 0; at < stored.size(); at += STORED_VALUES) {
		// A stored value that is no texture becomes a null icon, and the item is added all the
		// same.
		add_item(stored[at], Ref<Texture>(cast_to<Texture>(stored[at + 1])));
		// `add_item` has no parameter for this, so it is set afterwards on the item just added,
		// which is the last one.
		items[items.size() - 1].disabled = stored[at + 2];
	}
}

void ItemList::_bind_methods() {
	// The four values are defaults for the last four parameters, so a script needs to give only
	// the text. The last two parameters have no name here.
	ClassDB::bind_method({ "add_item", "text", "icon", "selectable" }, &ItemList::add_item, Variant(), true, true, String());
	// Three defaults here, because the icon has to be given.
	ClassDB::bind_method({ "add_icon_item", "icon", "selectable" }, &ItemList::add_icon_item, true, true, String());
	ClassDB::bind_method({ "set_item_text", "idx", "text" }, &ItemList::set_item_text);
	ClassDB::bind_method({ "get_item_text", "idx" }, &ItemList::get_item_text);
	ClassDB::bind_method({ "set_item_icon", "idx", "icon" }, &ItemList::set_item_icon);
	ClassDB::bind_method({ "get_item_icon", "idx" }, &ItemList::get_item_icon);
	ClassDB::bind_method({ "set_item_icon_transposed", "idx", "transposed" }, &ItemList::set_item_icon_transposed);
	ClassDB::bind_method({ "is_item_icon_transposed", "idx" }, &ItemList::is_item_icon_transposed);
	ClassDB::bind_method({ "set_item_icon_region", "idx", "rect" }, &ItemList::set_item_icon_region);
	ClassDB::bind_method({ "get_item_icon_region", "idx" }, &ItemList::get_item_icon_region);
	ClassDB::bind_method({ "set_item_icon_modulate", "idx", "modulate" }, &ItemList::set_item_icon_modulate);
	ClassDB::bind_method({ "get_item_icon_modulate", "idx" }, &ItemList::get_item_icon_modulate);
	ClassDB::bind_method({ "set_item_selectable", "idx", "selectable" }, &ItemList::set_item_selectable);
	ClassDB::bind_method({ "is_item_selectable", "idx" }, &ItemList::is_item_selectable);
	ClassDB::bind_method({ "set_item_disabled", "idx", "disabled" }, &ItemList::set_item_disabled);
	ClassDB::bind_method({ "is_item_disabled", "idx" }, &ItemList::is_item_disabled);
	ClassDB::bind_method({ "set_item_metadata", "idx", "metadata" }, &ItemList::set_item_metadata);
	ClassDB::bind_method({ "get_item_metadata", "idx" }, &ItemList::get_item_metadata);
	ClassDB::bind_method({ "set_item_custom_bg_color", "idx", "custom_bg_color" }, &ItemList::set_item_custom_bg_color);
	ClassDB::bind_method({ "get_item_custom_bg_color", "idx" }, &ItemList::get_item_custom_bg_color);
	ClassDB::bind_method({ "set_item_custom_fg_color", "idx", "custom_fg_color" }, &ItemList::set_item_custom_fg_color);
	ClassDB::bind_method({ "get_item_custom_fg_color", "idx" }, &ItemList::get_item_custom_fg_color);
	ClassDB::bind_method({ "set_item_tooltip_enabled", "idx", "enable" }, &ItemList::set_item_tooltip_enabled);
	ClassDB::bind_method({ "is_item_tooltip_enabled", "idx" }, &ItemList::is_item_tooltip_enabled);
	ClassDB::bind_method({ "set_item_tooltip", "idx", "tooltip" }, &ItemList::set_item_tooltip);
	ClassDB::bind_method({ "get_item_tooltip", "idx" }, &ItemList::get_item_tooltip);

	// With this default, a script that names only the index replaces the selection, in multi mode
	// too. It must pass false to add to it.
	ClassDB::bind_method({ "select", "idx", "single" }, &ItemList::select, true);
	ClassDB::bind_method({ "unselect", "idx" }, &ItemList::unselect);
	ClassDB::bind_method({ "unselect_all" }, &ItemList::unselect_all);
	ClassDB::bind_method({ "is_selected", "idx" }, &ItemList::is_selected);
	ClassDB::bind_method({ "get_selected_items" }, &ItemList::get_selected_items);
	ClassDB::bind_method({ "move_item", "from_idx", "to_idx" }, &ItemList::move_item);
	ClassDB::bind_method({ "get_item_count" }, &ItemList::get_item_count);
	ClassDB::bind_method({ "remove_item", "idx" }, &ItemList::remove_item);
	ClassDB::bind_method({ "clear" }, &ItemList::clear);
	ClassDB::bind_method({ "sort_items_by_text" }, &ItemList::sort_items_by_text);

	ClassDB::bind_method({ "set_fixed_column_width", "width" }, &ItemList::set_fixed_column_width);
	ClassDB::bind_method({ "get_fixed_column_width" }, &ItemList::get_fixed_column_width);
	ClassDB::bind_method({ "set_same_column_width", "enable" }, &ItemList::set_same_column_width);
	ClassDB::bind_method({ "is_same_column_width" }, &ItemList::is_same_column_width);
	ClassDB::bind_method({ "set_max_text_lines", "lines" }, &ItemList::set_max_text_lines);
	ClassDB::bind_method({ "get_max_text_lines" }, &ItemList::get_max_text_lines);
	ClassDB::bind_method({ "set_max_columns", "amount" }, &ItemList::set_max_columns);
	ClassDB::bind_method({ "get_max_columns" }, &ItemList::get_max_columns);
	ClassDB::bind_method({ "set_select_mode", "mode" }, &ItemList::set_select_mode);
	ClassDB::bind_method({ "get_select_mode" }, &ItemList::get_select_mode);
	ClassDB::bind_method({ "set_icon_mode", "mode" }, &ItemList::set_icon_mode);
	ClassDB::bind_method({ "get_icon_mode" }, &ItemList::get_icon_mode);
	ClassDB::bind_method({ "set_fixed_icon_size", "size" }, &ItemList::set_fixed_icon_size);
	ClassDB::bind_method({ "get_fixed_icon_size" }, &ItemList::get_fixed_icon_size);
	ClassDB::bind_method({ "set_icon_scale", "scale" }, &ItemList::set_icon_scale);
	ClassDB::bind_method({ "get_icon_scale" }, &ItemList::get_icon_scale);
	ClassDB::bind_method({ "set_allow_rmb_select", "allow" }, &ItemList::set_allow_rmb_select);
	ClassDB::bind_method({ "get_allow_rmb_select" }, &ItemList::get_allow_rmb_select);
	ClassDB::bind_method({ "set_allow_reselect", "allow" }, &ItemList::set_allow_reselect);
	ClassDB::bind_method({ "get_allow_reselect" }, &ItemList::get_allow_reselect);
	ClassDB::bind_method({ "set_auto_height", "enable" }, &ItemList::set_auto_height);
	ClassDB::bind_method({ "has_auto_height" }, &ItemList::has_auto_height);
	ClassDB::bind_method({ "is_anything_selected" }, &ItemList::is_anything_selected);
	ClassDB::bind_method({ "get_item_at_position", "position", "exact" }, &ItemList::get_item_at_position, false);
	ClassDB::bind_method({ "ensure_current_is_visible" }, &ItemList::ensure_current_is_visible);
	ClassDB::bind_method({ "get_v_scroll" }, &ItemList::get_v_scroll);
	// Bound because the constructor connects the scroll bar to it by name.
	ClassDB::bind_method({ "_scroll_changed" }, &ItemList::_scroll_changed);
	ClassDB::bind_method({ "_gui_input" }, &ItemList::_gui_input);
	ClassDB::bind_method({ "_set_items" }, &ItemList::_set_items);
	ClassDB::bind_method({ "_get_items" }, &ItemList::_get_items);

	// Goes into the saved scene but isn't shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "items", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_items", "_get_items");
	// The position of a name in the hint is its number in the enum, so both lists must keep the
	// same order. The same goes for "icon_mode" below.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "select_mode", PROPERTY_HINT_ENUM, "Single,Multi"), "set_select_mode", "get_select_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_reselect"), "set_allow_reselect", "get_allow_reselect");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_rmb_select"), "set_allow_rmb_select", "get_allow_rmb_select");
	// The range starts at 1, like the check in `set_max_text_lines`. The 10 limits only the
	// slider, since "or_greater" lets larger numbers be entered.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_text_lines", PROPERTY_HINT_RANGE, "1,10,1,or_greater"), "set_max_text_lines",
			"get_max_text_lines");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "auto_height"), "set_auto_height", "has_auto_height");
	// A group takes in the properties bound after it, up to the next group, so the order of these
	// calls decides where each one appears in the inspector.
	BIND_GROUP("Columns", "");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "max_columns", PROPERTY_HINT_RANGE, "0,10,1,or_greater"), "set_max_columns", "get_max_columns");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "same_column_width"), "set_same_column_width", "is_same_column_width");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "fixed_column_width", PROPERTY_HINT_RANGE, "0,100,1,or_greater"), "set_fixed_column_width",
			"get_fixed_column_width");
	BIND_GROUP("Icon", "");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "icon_mode", PROPERTY_HINT_ENUM, "Top,Left"), "set_icon_mode", "get_icon_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "icon_scale"), "set_icon_scale", "get_icon_scale");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "fixed_icon_size"), "set_fixed_icon_size", "get_fixed_icon_size");

	BIND_ENUM_CONSTANT(ICON_MODE_TOP);
	BIND_ENUM_CONSTANT(ICON_MODE_LEFT);
	BIND_ENUM_CONSTANT(SELECT_SINGLE);
	BIND_ENUM_CONSTANT(SELECT_MULTI);

	// Shared by the signals below, so that their arguments have the same names and types
	// throughout.
	const PropertyInfo index(Variant::INT, "index");
	const PropertyInfo position(Variant::VECTOR2, "at_position");
	BIND_SIGNAL(MethodInfo("item_selected", index));
	BIND_SIGNAL(MethodInfo("item_rmb_selected", index, position));
	BIND_SIGNAL(MethodInfo("multi_selected", index, PropertyInfo(Variant::BOOL, "selected")));
	BIND_SIGNAL(MethodInfo("item_activated", index));
	BIND_SIGNAL(MethodInfo("rmb_clicked", position));
	BIND_SIGNAL(MethodInfo("nothing_selected"));
	BIND_SIGNAL(MethodInfo("item_download_asset", PropertyInfo(Variant::STRING, "id")));

	// One constant serves both calls, as the hint has to be attached to the very setting that was
	// defined. The setting starts at 2000, and its range lets it go down to 0.
	constexpr const char *interval = "gui/timers/incremental_search_max_interval_msec";
	global_def_hidden(interval, 2, 2000);
	ProjectSettings::get_singleton()->set_custom_property_info(
			interval, PropertyInfo(Variant::INT, interval, PROPERTY_HINT_RANGE, "0,10000,1,or_greater"));
}
