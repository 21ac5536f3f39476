/*
 * Keeps the items of a menu: adds them, changes and reads them by index, and turns them into a
 * flat array for storing and back. An index is the place in the list, while an id is a number the
 * caller may choose. Items come in through `_add` or `add_separator`, and changes end in
 * `_items_changed`, which asks for a redraw and, if wanted, for a new minimum size. An item's
 * shortcut is connected to that redraw for as long as the item holds it, so each `_ref_shortcut`
 * needs its `_unref_shortcut`.
 */
#include "scene/gui/popups/popup_menu.h"

#include "core/input/keyboard.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "scene/gui/controls/look.h"

// Of each item in the stored array.
static constexpr int STORED_VALUES = 10;

PopupMenu::PopupMenu() {
	set_focus_mode(FOCUS_ALL);
	Timer *timer = memnew(Timer);
	timer->set_wait_time(0.3f);
	// One start leads to one `_submenu_timeout` at most; the timer does not run on by itself.
	timer->set_one_shot(true);
	timer->connect("timeout"_name, this, "_submenu_timeout"_name);
	add_child(timer);
	submenu_timer = ChildPart<Timer>(timer);
}

void PopupMenu::_items_changed(bool p_in_size) {
	// Just queues the redraw, so callers of `_add` may still fill in icon and check type
	// afterwards and have them drawn.
	update();
	if (p_in_size) {
		minimum_size_changed();
	}
}

PopupMenu::Item &PopupMenu::_add(const String &p_text, int p_id, uint32_t p_accel) {
	Item item;
	item.text = p_text;
	item.translated_text = tr(p_text);
	// Taken before the item is in the list, so the count is the index it is about to get: the
	// third item without an id gets 2. Ids are not checked for being unique, and after a removal a
	// counted one may be there already.
	item.id = p_id == -1 ? get_item_count() : p_id;
	item.accel = p_accel;
	items.push_back(item);
	_items_changed();
	// Refers to the copy in the list, not to the local item. It holds until the list changes, so
	// callers must be done with it before they add or remove anything.
	return items[items.size() - 1];
}

void PopupMenu::add_item(const String &p_label, int p_id, uint32_t p_accel) { _add(p_label, p_id, p_accel); }

void PopupMenu::add_icon_item(const Ref<Texture> &p_texture, const String &p_label, int p_id, uint32_t p_accel) {
	_add(p_label, p_id, p_accel).icon = p_texture;
}

void PopupMenu::add_check_item(const String &p_label, int p_id, uint32_t p_accel) { _add(p_label, p_id, p_accel).check_type = CHECK_BOX; }

void PopupMenu::add_icon_check_item(const Ref<Texture> &p_texture, const String &p_label, int p_id, uint32_t p_accel) {
	Item &item = _add(p_label, p_id, p_accel);
	item.icon = p_texture;
	item.check_type = CHECK_BOX;
}

void PopupMenu::add_radio_check_item(const String &p_label, int p_id, uint32_t p_accel) {
	_add(p_label, p_id, p_accel).check_type = CHECK_RADIO;
}

void PopupMenu::add_icon_radio_check_item(const Ref<Texture> &p_texture, const String &p_label, int p_id, uint32_t p_accel) {
	Item &item = _add(p_label, p_id, p_accel);
	item.icon = p_texture;
	item.check_type = CHECK_RADIO;
}

void PopupMenu::add_multistate_item(const String &p_label, int p_max_states, int p_default_state, int p_id, uint32_t p_accel) {
	Item &item = _add(p_label, p_id, p_accel);
	// The states run from 0 to `p_max_states` - 1. With 0 states `toggle_item_multistate` leaves
	// the item alone. The first state is taken as given, without a check against that range.
	item.max_states = p_max_states;
	item.state = p_default_state;
}

void PopupMenu::_add_shortcut(
		const Ref<ShortCut> &p_shortcut, int p_id, bool p_global, CheckType p_check_type, const Ref<Texture> &p_icon) {
	// Has to come first, as the item takes its text from the shortcut. The other `add_*_shortcut`
	// methods all end here and differ in check type and icon.
	FAIL_IF(p_shortcut.is_null(), "Cannot add item with invalid ShortCut.");
	_ref_shortcut(p_shortcut);
	Item &item = _add(p_shortcut->get_name(), p_id);
	item.shortcut = p_shortcut;
	item.shortcut_global = p_global;
	item.check_type = p_check_type;
	item.icon = p_icon;
}

void PopupMenu::add_shortcut(const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_NONE, Ref<Texture>());
}

void PopupMenu::add_icon_shortcut(const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_NONE, p_texture);
}

void PopupMenu::add_check_shortcut(const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_BOX, Ref<Texture>());
}

void PopupMenu::add_icon_check_shortcut(const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_BOX, p_texture);
}

void PopupMenu::add_radio_check_shortcut(const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_RADIO, Ref<Texture>());
}

void PopupMenu::add_icon_radio_check_shortcut(const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id, bool p_global) {
	_add_shortcut(p_shortcut, p_id, p_global, CHECK_RADIO, p_texture);
}

// Keeps the string as it is; nothing is looked up at this point.
void PopupMenu::add_submenu_item(const String &p_label, const String &p_submenu, int p_id) { _add(p_label, p_id).submenu = p_submenu; }

void PopupMenu::add_separator(const String &p_label, int p_id) {
	// Does not go through `_add`, so an id of -1 stays -1 and is not replaced by the index. The
	// separator still takes a place in the list: after one item and one separator, the next item
	// without an id gets 2.
	Item item;
	item.separator = true;
	item.id = p_id;
	if (!p_label.empty()) {
		item.text = p_label;
		item.translated_text = tr(p_label);
	}
	items.push_back(item);
	_items_changed(false);
}

// A changed key is drawn anew. Several items may hold the same shortcut.
void PopupMenu::_ref_shortcut(const Ref<ShortCut> &p_shortcut) {
	// Items without a shortcut come here too, from `clear`, `remove_item` and `set_item_shortcut`.
	if (p_shortcut.is_valid()) {
		// Connections are counted: when two items hold one shortcut and one of them goes, the
		// other is still redrawn. A plain connection could not be made twice.
		p_shortcut->connect(CoreNames::get_singleton()->changed, this, "update"_name, Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	}
}

void PopupMenu::_unref_shortcut(const Ref<ShortCut> &p_shortcut) {
	if (p_shortcut.is_valid()) {
		p_shortcut->disconnect(CoreNames::get_singleton()->changed, this, "update"_name);
	}
}

void PopupMenu::remove_item(int p_idx) {
	FAIL_INDEX(p_idx, items.size());
	// Must come before the removal, which takes the item's reference to the shortcut with it.
	_unref_shortcut(items[p_idx].shortcut);
	items.remove(p_idx);
	// With three items and the last one current, removing any of them leaves a count of 2, and the
	// index 2 would point past the end. -1 stands for no current item.
	if (current_index >= get_item_count()) {
		current_index = -1;
	}
	_items_changed();
}

void PopupMenu::clear() {
	// Dropping the items alone would leave their shortcuts connected to this menu.
	for (const Item &item : items) {
		_unref_shortcut(item.shortcut);
	}
	items.clear();
	current_index = -1;
	_items_changed();
}

void PopupMenu::set_item_text(int p_idx, const String &p_text) {
	// An index outside of the list changes nothing. The same goes for the other setters.
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].text = p_text;
	// The translation is kept beside the text, so both have to change together. `get_item_text`
	// gives back the untranslated one.
	items[p_idx].translated_text = tr(p_text);
	_items_changed();
}

void PopupMenu::set_item_icon(int p_idx, const Ref<Texture> &p_icon) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].icon = p_icon;
	_items_changed();
}

void PopupMenu::set_item_checked(int p_idx, bool p_checked) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].checked = p_checked;
	_items_changed();
}

void PopupMenu::set_item_id(int p_idx, int p_id) {
	FAIL_INDEX(p_idx, items.size());
	// May repeat the id of another item; `get_item_index` then finds the first of them.
	items[p_idx].id = p_id;
	_items_changed();
}

void PopupMenu::set_item_accelerator(int p_idx, uint32_t p_accel) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].accel = p_accel;
	_items_changed();
}

void PopupMenu::set_item_metadata(int p_idx, const Variant &p_metadata) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].metadata = p_metadata;
	_items_changed();
}

void PopupMenu::set_item_disabled(int p_idx, bool p_disabled) {
	FAIL_INDEX(p_idx, items.size());
	// Setting the same value again costs no redraw and no new layout, so callers may do it as
	// often as they like.
	if (items[p_idx].disabled != p_disabled) {
		items[p_idx].disabled = p_disabled;
		_items_changed();
	}
}

void PopupMenu::set_item_submenu(int p_idx, const String &p_submenu) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].submenu = p_submenu;
	_items_changed();
}

void PopupMenu::set_item_as_separator(int p_idx, bool p_enable) {
	FAIL_INDEX(p_idx, items.size());
	// Text, id and the rest stay in the item, so it can be turned back.
	items[p_idx].separator = p_enable;
	_items_changed(false);
}

void PopupMenu::set_item_as_checkable(int p_idx, bool p_enable) {
	FAIL_INDEX(p_idx, items.size());
	// Replaces the kind of mark, whatever it was: enabling turns a radio item into a check box,
	// and disabling takes a radio mark away as well. `checked` keeps its value.
	items[p_idx].check_type = p_enable ? CHECK_BOX : CHECK_NONE;
	_items_changed(false);
}

void PopupMenu::set_item_as_radio_checkable(int p_idx, bool p_enable) {
	FAIL_INDEX(p_idx, items.size());
	// The counterpart of `set_item_as_checkable`: disabling this takes a check box away too.
	items[p_idx].check_type = p_enable ? CHECK_RADIO : CHECK_NONE;
	_items_changed(false);
}

void PopupMenu::set_item_tooltip(int p_idx, const String &p_tooltip) {
	FAIL_INDEX(p_idx, items.size());
	items[p_idx].tooltip = p_tooltip;
	_items_changed(false);
}

void PopupMenu::set_item_shortcut(int p_idx, const Ref<ShortCut> &p_shortcut, bool p_global) {
	FAIL_INDEX(p_idx, items.size());
	// Connected before the old one is let go. If both are the same shortcut, its count goes from 1
	// to 2 and back to 1 and the connection is not lost. A null shortcut is skipped by
	// `_ref_shortcut`, so passing one just removes the old. The item's text stays, unlike in
	// `_add_shortcut`, which takes the shortcut's name.
	_ref_shortcut(p_shortcut);
	_unref_shortcut(items[p_idx].shortcut);
	items[p_idx].shortcut = p_shortcut;
	items[p_idx].shortcut_global = p_global;
	_items_changed(false);
}

void PopupMenu::set_item_multistate(int p_idx, int p_state) {
	FAIL_INDEX(p_idx, items.size());
	// Not checked against `max_states`; `toggle_item_multistate` copes with a state beyond the
	// end.
	items[p_idx].state = p_state;
	_items_changed(false);
}

void PopupMenu::set_item_shortcut_disabled(int p_idx, bool p_disabled) {
	FAIL_INDEX(p_idx, items.size());
	// A flag of its own, apart from `disabled`: setting one leaves the other as it is.
	items[p_idx].shortcut_disabled = p_disabled;
	_items_changed(false);
}

void PopupMenu::toggle_item_checked(int p_idx) {
	FAIL_INDEX(p_idx, items.size());
	// Flips the flag whether or not the item has a check type.
	items[p_idx].checked = !items[p_idx].checked;
	_items_changed();
}

void PopupMenu::toggle_item_multistate(int p_idx) {
	FAIL_INDEX(p_idx, items.size());
	Item &item = items[p_idx];
	if (item.max_states > 0) {
		// With three states this goes 0, 1, 2 and back to 0. The comparison is >= so that a state
		// set too high, such as 7, also starts again at 0.
		item.state = item.state >= item.max_states - 1 ? 0 : item.state + 1;
		_items_changed(false);
	}
}

String PopupMenu::get_item_text(int p_idx) const {
	// An index outside of the list gives an empty value of the type in question, here and in the
	// getters below.
	FAIL_INDEX_V(p_idx, items.size(), "");
	return items[p_idx].text;
}

Ref<Texture> PopupMenu::get_item_icon(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Ref<Texture>());
	return items[p_idx].icon;
}

bool PopupMenu::is_item_checked(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].checked;
}

int PopupMenu::get_item_id(int p_idx) const {
	// 0 is also a proper id, so the result alone does not tell that the index was wrong.
	FAIL_INDEX_V(p_idx, items.size(), 0);
	return items[p_idx].id;
}

int PopupMenu::get_item_index(int p_id) const {
	// The first match wins when ids repeat. Asking for -1 can find a separator that was added
	// without an id, while a result of -1 means that there is none.
	for (uint32_t i = 0; i < items.size(); ++i) {
		if (items[i].id == p_id) {
			return int(i);
		}
	}
	return -1;
}

uint32_t PopupMenu::get_item_accelerator(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), 0);
	return items[p_idx].accel;
}

Variant PopupMenu::get_item_metadata(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Variant());
	return items[p_idx].metadata;
}

bool PopupMenu::is_item_disabled(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].disabled;
}

String PopupMenu::get_item_submenu(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), "");
	return items[p_idx].submenu;
}

bool PopupMenu::is_item_separator(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].separator;
}

bool PopupMenu::is_item_checkable(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	// True for radio items as well; `is_item_radio_checkable` tells the two apart.
	return items[p_idx].check_type != CHECK_NONE;
}

bool PopupMenu::is_item_radio_checkable(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].check_type == CHECK_RADIO;
}

bool PopupMenu::is_item_shortcut_disabled(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), false);
	return items[p_idx].shortcut_disabled;
}

String PopupMenu::get_item_tooltip(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), "");
	return items[p_idx].tooltip;
}

Ref<ShortCut> PopupMenu::get_item_shortcut(int p_idx) const {
	FAIL_INDEX_V(p_idx, items.size(), Ref<ShortCut>());
	return items[p_idx].shortcut;
}

String PopupMenu::_get_accel_text(int p_item) const {
	FAIL_INDEX_V(p_item, items.size(), "");
	const Item &item = items[p_item];
	// A shortcut goes before the item's own key, which is not shown as long as there is one. With
	// neither, the text is empty.
	if (item.shortcut.is_valid()) {
		return item.shortcut->get_as_text();
	}
	return item.accel ? scancode_get_string(int32_t(item.accel)) : String();
}

void PopupMenu::set_submenu_popup_delay(float p_seconds) {
	if (Timer *timer = submenu_timer.get()) {
		// A timer needs a time above zero, so 0 and less become a hundredth of a second, which is
		// as good as at once.
		timer->set_wait_time(p_seconds > 0 ? p_seconds : 0.01f);
	}
}

void PopupMenu::collect_translatable_strings(List<String> *p_strings) const {
	for (const Item &item : items) {
		// Leaves out separators without a label, among others.
		if (!item.translated_text.empty()) {
			p_strings->push_back(item.translated_text);
		}
	}
}

Array PopupMenu::_get_items() const {
	Array stored;
	for (const Item &item : items) {
		// The order is the stored format, and `_set_items` reads by the same places. Value f of
		// item i lies at i * 10 + f, so the id of the third item is at 25. A new value in the
		// middle would shift all that follow and make stored menus unreadable. Tooltip, shortcut
		// and the states of multistate items are not among the ten, so they have to be set again
		// after loading.
		const Variant values[STORED_VALUES] = { item.text, item.icon, int(item.check_type), item.checked, item.disabled, item.id,
			item.accel, item.metadata, item.submenu, item.separator };
		for (const Variant &value : values) {
			stored.push_back(value);
		}
	}
	return stored;
}

void PopupMenu::_set_items(const Array &p_items) {
	// Checked before `clear`, so an array with a broken item at its end leaves the menu as it was.
	// The 10 has to change together with `STORED_VALUES`.
	FAIL_IF(p_items.size() % 10);
	clear();
	for (int at = 0; at < p_items.size(); at += STORED_VALUES) {
		const Variant &check_type = p_items[at + 2];
		const int id = p_items[at + 5];
		// Going through `_add` translates the text anew; that is why the translation need not be
		// stored.
		Item &item = _add(p_items[at], id, p_items[at + 6]);
		// Anything that is no texture gives null here, and the item then has no icon.
		item.icon = Ref<Texture>(cast_to<Texture>(p_items[at + 1]));
		// Older projects stored true for a check box.
		item.check_type = !bool(check_type) ? CHECK_NONE : int(check_type) == CHECK_RADIO ? CHECK_RADIO : CHECK_BOX;
		item.checked = p_items[at + 3];
		item.disabled = p_items[at + 4];
		// Set once more because `_add` replaces -1 by the index. A separator that was stored with
		// -1 gets it back this way.
		item.id = id;
		item.metadata = p_items[at + 7];
		item.submenu = p_items[at + 8];
		item.separator = p_items[at + 9];
	}
}

void PopupMenu::_bind_methods() {
	ClassDB::bind_method({ "_gui_input", "event" }, &PopupMenu::_gui_input);
	// The values at the end are defaults for the last parameters, in order: here -1 for the id,
	// which lets `_add` count, and 0 for no key. The same pattern holds for the methods below.
	ClassDB::bind_method({ "add_item", "label", "id", "accel" }, &PopupMenu::add_item, -1, 0);
	ClassDB::bind_method({ "add_icon_item", "texture", "label", "id", "accel" }, &PopupMenu::add_icon_item, -1, 0);
	ClassDB::bind_method({ "add_check_item", "label", "id", "accel" }, &PopupMenu::add_check_item, -1, 0);
	ClassDB::bind_method({ "add_icon_check_item", "texture", "label", "id", "accel" }, &PopupMenu::add_icon_check_item, -1, 0);
	ClassDB::bind_method({ "add_radio_check_item", "label", "id", "accel" }, &PopupMenu::add_radio_check_item, -1, 0);
	ClassDB::bind_method({ "add_icon_radio_check_item", "texture", "label", "id", "accel" }, &PopupMenu::add_icon_radio_check_item, -1, 0);
	ClassDB::bind_method(
			{ "add_multistate_item", "label", "max_states", "default_state", "id", "accel" }, &PopupMenu::add_multistate_item, 0, -1, 0);
	ClassDB::bind_method({ "add_shortcut", "shortcut", "id", "global" }, &PopupMenu::add_shortcut, -1, false);
	ClassDB::bind_method({ "add_icon_shortcut", "texture", "shortcut", "id", "global" }, &PopupMenu::add_icon_shortcut, -1, false);
	ClassDB::bind_method({ "add_check_shortcut", "shortcut", "id", "global" }, &PopupMenu::add_check_shortcut, -1, false);
	ClassDB::bind_method(
			{ "add_icon_check_shortcut", "texture", "shortcut", "id", "global" }, &PopupMenu::add_icon_check_shortcut, -1, false);
	ClassDB::bind_method({ "add_radio_check_shortcut", "shortcut", "id", "global" }, &PopupMenu::add_radio_check_shortcut, -1, false);
	ClassDB::bind_method({ "add_icon_radio_check_shortcut", "texture", "shortcut", "id", "global" },
			&PopupMenu::add_icon_radio_check_shortcut, -1, false);
	ClassDB::bind_method({ "add_submenu_item", "label", "submenu", "id" }, &PopupMenu::add_submenu_item, -1);

	ClassDB::bind_method({ "set_item_text", "idx", "text" }, &PopupMenu::set_item_text);
	ClassDB::bind_method({ "set_item_icon", "idx", "icon" }, &PopupMenu::set_item_icon);
	ClassDB::bind_method({ "set_item_checked", "idx", "checked" }, &PopupMenu::set_item_checked);
	ClassDB::bind_method({ "set_item_id", "idx", "id" }, &PopupMenu::set_item_id);
	ClassDB::bind_method({ "set_item_accelerator", "idx", "accel" }, &PopupMenu::set_item_accelerator);
	ClassDB::bind_method({ "set_item_metadata", "idx", "metadata" }, &PopupMenu::set_item_metadata);
	ClassDB::bind_method({ "set_item_disabled", "idx", "disabled" }, &PopupMenu::set_item_disabled);
	ClassDB::bind_method({ "set_item_submenu", "idx", "submenu" }, &PopupMenu::set_item_submenu);
	ClassDB::bind_method({ "set_item_as_separator", "idx", "enable" }, &PopupMenu::set_item_as_separator);
	ClassDB::bind_method({ "set_item_as_checkable", "idx", "enable" }, &PopupMenu::set_item_as_checkable);
	ClassDB::bind_method({ "set_item_as_radio_checkable", "idx", "enable" }, &PopupMenu::set_item_as_radio_checkable);
	ClassDB::bind_method({ "set_item_tooltip", "idx", "tooltip" }, &PopupMenu::set_item_tooltip);
	ClassDB::bind_method({ "set_item_shortcut", "idx", "shortcut", "global" }, &PopupMenu::set_item_shortcut, false);
	ClassDB::bind_method({ "set_item_multistate", "idx", "state" }, &PopupMenu::set_item_multistate);
	ClassDB::bind_method({ "set_item_shortcut_disabled", "idx", "disabled" }, &PopupMenu::set_item_shortcut_disabled);
	ClassDB::bind_method({ "toggle_item_checked", "idx" }, &PopupMenu::toggle_item_checked);
	ClassDB::bind_method({ "toggle_item_multistate", "idx" }, &PopupMenu::toggle_item_multistate);

	ClassDB::bind_method({ "get_item_text", "idx" }, &PopupMenu::get_item_text);
	ClassDB::bind_method({ "get_item_icon", "idx" }, &PopupMenu::get_item_icon);
	ClassDB::bind_method({ "is_item_checked", "idx" }, &PopupMenu::is_item_checked);
	ClassDB::bind_method({ "get_item_id", "idx" }, &PopupMenu::get_item_id);
	ClassDB::bind_method({ "get_item_index", "id" }, &PopupMenu::get_item_index);
	ClassDB::bind_method({ "get_item_accelerator", "idx" }, &PopupMenu::get_item_accelerator);
	ClassDB::bind_method({ "get_item_metadata", "idx" }, &PopupMenu::get_item_metadata);
	ClassDB::bind_method({ "is_item_disabled", "idx" }, &PopupMenu::is_item_disabled);
	ClassDB::bind_method({ "get_item_submenu", "idx" }, &PopupMenu::get_item_submenu);
	ClassDB::bind_method({ "is_item_separator", "idx" }, &PopupMenu::is_item_separator);
	ClassDB::bind_method({ "is_item_checkable", "idx" }, &PopupMenu::is_item_checkable);
	ClassDB::bind_method({ "is_item_radio_checkable", "idx" }, &PopupMenu::is_item_radio_checkable);
	ClassDB::bind_method({ "is_item_shortcut_disabled", "idx" }, &PopupMenu::is_item_shortcut_disabled);
	ClassDB::bind_method({ "get_item_tooltip", "idx" }, &PopupMenu::get_item_tooltip);
	ClassDB::bind_method({ "get_item_shortcut", "idx" }, &PopupMenu::get_item_shortcut);
	ClassDB::bind_method({ "get_current_index" }, &PopupMenu::get_current_index);
	ClassDB::bind_method({ "get_item_count" }, &PopupMenu::get_item_count);
	ClassDB::bind_method({ "remove_item", "idx" }, &PopupMenu::remove_item);
	ClassDB::bind_method({ "add_separator", "label", "id" }, &PopupMenu::add_separator, String(), -1);
	ClassDB::bind_method({ "clear" }, &PopupMenu::clear);
	// Bound because the "items" property names its setter and getter by string.
	ClassDB::bind_method({ "_set_items", "items" }, &PopupMenu::_set_items);
	ClassDB::bind_method({ "_get_items" }, &PopupMenu::_get_items);

	ClassDB::bind_method({ "set_hide_on_item_selection", "enable" }, &PopupMenu::set_hide_on_item_selection);
	ClassDB::bind_method({ "is_hide_on_item_selection" }, &PopupMenu::is_hide_on_item_selection);
	ClassDB::bind_method({ "set_hide_on_checkable_item_selection", "enable" }, &PopupMenu::set_hide_on_checkable_item_selection);
	ClassDB::bind_method({ "is_hide_on_checkable_item_selection" }, &PopupMenu::is_hide_on_checkable_item_selection);
	ClassDB::bind_method({ "set_hide_on_state_item_selection", "enable" }, &PopupMenu::set_hide_on_state_item_selection);
	ClassDB::bind_method({ "is_hide_on_state_item_selection" }, &PopupMenu::is_hide_on_state_item_selection);
	ClassDB::bind_method({ "set_submenu_popup_delay", "seconds" }, &PopupMenu::set_submenu_popup_delay);
	ClassDB::bind_method({ "get_submenu_popup_delay" }, &PopupMenu::get_submenu_popup_delay);
	// Has no property below, unlike the other settings, so it is not stored with a scene and has
	// to be set by code.
	ClassDB::bind_method({ "set_hide_on_window_lose_focus", "enable" }, &PopupMenu::set_hide_on_window_lose_focus);
	ClassDB::bind_method({ "is_hide_on_window_lose_focus" }, &PopupMenu::is_hide_on_window_lose_focus);
	ClassDB::bind_method({ "set_allow_search", "allow" }, &PopupMenu::set_allow_search);
	ClassDB::bind_method({ "get_allow_search" }, &PopupMenu::get_allow_search);
	// The timer from the constructor calls this by name, which needs the binding.
	ClassDB::bind_method({ "_submenu_timeout" }, &PopupMenu::_submenu_timeout);

	// Stored with the scene but not shown in the inspector, as the flat array is no form to edit
	// by hand.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "items", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_items", "_get_items");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hide_on_item_selection"), "set_hide_on_item_selection", "is_hide_on_item_selection");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hide_on_checkable_item_selection"), "set_hide_on_checkable_item_selection",
			"is_hide_on_checkable_item_selection");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hide_on_state_item_selection"), "set_hide_on_state_item_selection",
			"is_hide_on_state_item_selection");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "submenu_popup_delay"), "set_submenu_popup_delay", "get_submenu_popup_delay");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_search"), "set_allow_search", "get_allow_search");

	// Carries the id, while "index_pressed" carries the place in the list. The two differ as soon
	// as ids are chosen by the caller or items are removed.
	BIND_SIGNAL(MethodInfo("id_pressed", PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("id_focused", PropertyInfo(Variant::INT, "id")));
	BIND_SIGNAL(MethodInfo("index_pressed", PropertyInfo(Variant::INT, "index")));
}
