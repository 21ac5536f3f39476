/*
 * Keeps a list of choices in a child popup menu and shows the chosen one's text and icon on the
 * button itself. A press opens the menu below the button, and the menu's signals come back to
 * _selected, _focused and set_pressed. Picks, scripts and stored scenes choose through _select,
 * which ticks the item, copies its look and, for picks, emits item_selected. The items are stored
 * as one flat array, five values to an item.
 */
#include "scene/gui/buttons/option_button.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

// Of each item in the stored array.
static constexpr int STORED_VALUES = 5;

OptionButton::OptionButton() {
	// Toggling keeps the button down while the menu is open; popup_hide, connected below, lets it
	// up again.
	set_toggle_mode(true);
	set_text_align(ALIGN_LEFT);
	set_action_mode(ACTION_MODE_BUTTON_PRESS);
	_reserve_arrow();

	PopupMenu *popup = memnew(PopupMenu);
	add_child(popup);
	menu = ChildPart<PopupMenu>(popup);
	// The click that closes it must not open it again.
	popup->set_pass_on_modal_close_click(false);
	popup->set_notify_transform(true);
	popup->set_allow_search(true);
	popup->connect("index_pressed"_name, this, "_selected"_name);
	popup->connect("id_focused"_name, this, "_focused"_name);
	Vector<Variant> unpressed;
	unpressed.push_back(false);
	popup->connect("popup_hide"_name, this, "set_pressed"_name, unpressed);
}

// Keeps the arrow's width free at the right. Runs again when the theme changes, as the new arrow
// may have another width.
void OptionButton::_reserve_arrow() {
	if (has_icon("arrow"_name)) {
		_set_reserved_margin(MARGIN_RIGHT, get_picture_size(get_icon("arrow"_name)).x);
	}
}

void OptionButton::on_pressed() {
	PopupMenu *popup = menu.get();
	if (!popup) {
		return;
	}
	// Moving or resizing the popup can run code that frees it, so the guard is asked after both
	// steps.
	const ObjectGuard guard(popup);
	const Size2 size = get_size();
	const Size2 scale = get_global_transform().get_scale();
	// The height is in the button's own units but the position is global: 30 high at a scale of 2
	// puts the menu 60 below the button's top.
	popup->set_global_position(get_global_position() + Vector2(0, size.y * scale.y));
	if (guard) {
		popup->set_size(Size2(size.x, 0));
	}
	if (guard) {
		popup->set_scale(scale);
		popup->popup();
	}
}

void OptionButton::_focused(int p_which) { emit_signal("item_focused"_name, p_which); }

// Makes an item the choice. A negative index does nothing, and neither does the current one, so
// picking the same item twice in a row emits one signal. After remove_item the same index may hold
// another item, and then it goes through. An index past the end fails before anything is changed.
void OptionButton::_select(int p_which, bool p_emit) {
	if (p_which < 0 || (p_which == current && !is_choice_outdated)) {
		return;
	}
	PopupMenu *popup = menu.get();
	FAIL_NULL(popup);
	FAIL_INDEX(p_which, popup->get_item_count());
	for (int i = 0; i < popup->get_item_count(); ++i) {
		popup->set_item_checked(i, i == p_which);
	}
	current = p_which;
	is_choice_outdated = false;
	set_text(popup->get_item_text(p_which));
	set_button_icon(popup->get_item_icon(p_which));
	if (p_emit && is_inside_tree()) {
		emit_signal("item_selected"_name, current);
	}
}

// Setter of the stored property. Unlike select, it passes over an index beyond the items without
// an error.
void OptionButton::_select_int(int p_which) {
	if (p_which >= 0 && p_which < get_item_count()) {
		_select(p_which, false);
	}
}

// Runs after an item is added, so a count of 1 means that the new one stands alone. If the sole
// item was chosen and then removed, current is still 0, but remove_item has marked it outdated, so
// select(0) takes on the new item.
void OptionButton::_select_first() {
	if (get_item_count() == 1) {
		select(0);
	}
}

void OptionButton::add_item(const String &p_label, int p_id) {
	menu.call<&PopupMenu::add_radio_check_item>(p_label, p_id, 0u);
	_select_first();
}

void OptionButton::add_icon_item(const Ref<Texture> &p_texture, const String &p_label, int p_id) {
	menu.call<&PopupMenu::add_icon_radio_check_item>(p_texture, p_label, p_id, 0u);
	_select_first();
}

void OptionButton::remove_item(int p_idx) {
	// With current 2, removing item 1 moves the old item 3 to index 2, so select(2) must not be
	// taken for a repeat. Removing item 3 leaves the chosen item in place.
	is_choice_outdated |= p_idx >= 0 && p_idx <= current;
	menu.call<&PopupMenu::remove_item>(p_idx);
}

void OptionButton::clear() {
	menu.call<&PopupMenu::clear>();
	set_text("");
	current = -1;
}

void OptionButton::set_item_text(int p_idx, const String &p_text) {
	menu.call<&PopupMenu::set_item_text>(p_idx, p_text);
	if (p_idx == current) {
		set_text(p_text);
	}
}

void OptionButton::set_item_icon(int p_idx, const Ref<Texture> &p_texture) {
	menu.call<&PopupMenu::set_item_icon>(p_idx, p_texture);
	if (p_idx == current) {
		set_button_icon(p_texture);
	}
}

void OptionButton::_set_items(const Array &p_items) {
	FAIL_IF(p_items.size() % 5);
	if (p_items.empty() && get_item_count() == 0 && current == -1) {
		return; // A text may stand there until a script adds items.
	}
	clear();
	for (int at = 0; at < p_items.size(); at += STORED_VALUES) {
		// Taken before the item is added, this is the index it will get. add_item selects the
		// first item while it has no icon yet; set_item_icon then puts the icon on the button too,
		// since that index is current.
		const int index = get_item_count();
		add_item(p_items[at], p_items[at + 3]);
		set_item_icon(index, Ref<Texture>(cast_to<Texture>(p_items[at + 1])));
		set_item_disabled(index, p_items[at + 2]);
		set_item_metadata(index, p_items[at + 4]);
	}
}

Array OptionButton::_get_items() const {
	Array stored;
	for (int i = 0; i < get_item_count(); ++i) {
		// The order must match what _set_items reads: text, icon, disabled, id, metadata. Two
		// items make ten values.
		const Variant values[STORED_VALUES] = { get_item_text(i), get_item_icon(i), is_item_disabled(i), get_item_id(i),
			get_item_metadata(i) };
		for (const Variant &value : values) {
			stored.push_back(value);
		}
	}
	return stored;
}

void OptionButton::collect_translatable_strings(List<String> *p_strings) const {
	if (const PopupMenu *popup = menu.get()) {
		popup->collect_translatable_strings(p_strings);
	}
}

Size2 OptionButton::get_minimum_size() const {
	const Size2 size = Button::get_minimum_size();
	if (!has_icon("arrow"_name)) {
		return size;
	}
	const Size2 arrow = get_picture_size(get_icon("arrow"_name));
	// A base of 60 by 20, an arrow of 12 by 12, a separation of 4 and a box 10 high give 76 by 22.
	return Size2(size.x + arrow.x + get_constant("hseparation"_name), MAX(size.y, arrow.y + get_box_size(get_stylebox("normal"_name)).y));
}

void OptionButton::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_DRAW: {
			const Ref<Texture> arrow = get_icon("arrow"_name);
			if (!has_icon("arrow"_name) || arrow.is_null()) {
				break;
			}
			Color color(1, 1, 1);
			if (get_constant("modulate_arrow"_name)) {
				const DrawMode mode = get_draw_mode();
				color = get_color(mode == DRAW_PRESSED	? "font_color_pressed"_name
								: mode == DRAW_HOVER	? "font_color_hover"_name
								: mode == DRAW_DISABLED ? "font_color_disabled"_name
														: "font_color"_name);
			}
			const Size2 size = get_size();
			arrow->draw(get_canvas_item(),
					Point2(size.x - arrow->get_width() - get_constant("arrow_margin"_name),
							to_pixels(ABS((size.y - arrow->get_height()) / 2))),
					color);
			break;
		}
		case NOTIFICATION_VISIBILITY_CHANGED:
			// The pointer is null while the button is visible, so nothing happens then. Once the
			// button or a parent is hidden, its menu must not stay open.
			if (PopupMenu *popup = is_visible_in_tree() ? nullptr : menu.get()) {
				popup->hide();
			}
			break;
		case NOTIFICATION_THEME_CHANGED: _reserve_arrow(); break;
	}
}

void OptionButton::_bind_methods() {
	// These two are bound because the constructor connects the menu's signals to them by name.
	ClassDB::bind_method({ "_selected" }, &OptionButton::_selected);
	ClassDB::bind_method({ "_focused" }, &OptionButton::_focused);
	ClassDB::bind_method({ "add_item", "label", "id" }, &OptionButton::add_item, -1);
	ClassDB::bind_method({ "add_icon_item", "texture", "label", "id" }, &OptionButton::add_icon_item, -1);
	ClassDB::bind_method({ "set_item_text", "idx", "text" }, &OptionButton::set_item_text);
	ClassDB::bind_method({ "set_item_icon", "idx", "texture" }, &OptionButton::set_item_icon);
	ClassDB::bind_method({ "set_item_disabled", "idx", "disabled" }, &OptionButton::set_item_disabled);
	ClassDB::bind_method({ "set_item_id", "idx", "id" }, &OptionButton::set_item_id);
	ClassDB::bind_method({ "set_item_metadata", "idx", "metadata" }, &OptionButton::set_item_metadata);
	ClassDB::bind_method({ "get_item_text", "idx" }, &OptionButton::get_item_text);
	ClassDB::bind_method({ "get_item_icon", "idx" }, &OptionButton::get_item_icon);
	ClassDB::bind_method({ "get_item_id", "idx" }, &OptionButton::get_item_id);
	ClassDB::bind_method({ "get_item_index", "id" }, &OptionButton::get_item_index);
	ClassDB::bind_method({ "get_item_metadata", "idx" }, &OptionButton::get_item_metadata);
	ClassDB::bind_method({ "is_item_disabled", "idx" }, &OptionButton::is_item_disabled);
	ClassDB::bind_method({ "get_item_count" }, &OptionButton::get_item_count);
	ClassDB::bind_method({ "add_separator" }, &OptionButton::add_separator);
	ClassDB::bind_method({ "clear" }, &OptionButton::clear);
	ClassDB::bind_method({ "select", "idx" }, &OptionButton::select);
	ClassDB::bind_method({ "get_selected" }, &OptionButton::get_selected);
	ClassDB::bind_method({ "get_selected_id" }, &OptionButton::get_selected_id);
	ClassDB::bind_method({ "get_selected_metadata" }, &OptionButton::get_selected_metadata);
	ClassDB::bind_method({ "remove_item", "idx" }, &OptionButton::remove_item);
	ClassDB::bind_method({ "_select_int" }, &OptionButton::_select_int);
	ClassDB::bind_method({ "get_popup" }, &OptionButton::get_popup);
	ClassDB::bind_method({ "_set_items" }, &OptionButton::_set_items);
	ClassDB::bind_method({ "_get_items" }, &OptionButton::_get_items);

	// Stored in this order: the selection needs the items.
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "items", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_items", "_get_items");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "selected"), "_select_int", "get_selected");

	BIND_SIGNAL(MethodInfo("item_selected", PropertyInfo(Variant::INT, "index")));
	BIND_SIGNAL(MethodInfo("item_focused", PropertyInfo(Variant::INT, "index")));
}
