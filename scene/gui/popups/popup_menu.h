// A list of items to choose from: commands, check boxes, separators, and submenus beside it.
//
// An item's index is its place; its id is whatever the caller likes. A choice is told by "id_pressed" and "index_pressed" and changes no
// item: to check it is the owner's business.
//
// While a menu with submenus is open, the rest of the parent menu counts as part of the submenu, so that moving there closes nothing
// but the submenu.
//
// Sources: popup_menu.cpp (items, binding), popup_menu_input.cpp, popup_menu_drawing.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/popup.h"
#include "scene/gui/short_cut.h"
#include "scene/tree/timer.h"

class PopupMenu : public Popup {
	OBJECT_CLASS(PopupMenu, Popup);

	// The numbers are stored in projects.
	enum CheckType : int {
		CHECK_NONE,
		CHECK_BOX,
		CHECK_RADIO,
	};

	struct Item {
		Ref<Texture> icon;
		String text;
		// What is shown.
		String translated_text;
		bool checked = false;
		CheckType check_type = CHECK_NONE;
		// 0 for items without states.
		int max_states = 0;
		int state = 0;
		bool separator = false;
		bool disabled = false;
		int id = 0;
		Variant metadata;
		// The path to a popup that the item opens.
		String submenu;
		String tooltip;
		// A key with `KEY_MASK_*`.
		uint32_t accel = 0;
		// Where it was drawn last.
		int y_offset = 0;
		Ref<ShortCut> shortcut;
		// Works from behind open popups, too.
		bool shortcut_global = false;
		bool shortcut_disabled = false;

		bool is_selectable() const { return !separator && !disabled; }
		bool shows_accel() const { return accel != 0 || (shortcut.is_valid() && shortcut->is_valid()); }
	};

	struct Look;

	ChildPart<Timer> submenu_timer;
	// In the menu's own coordinates, like `opener_rect`: the pointer closes the menu there.
	LocalVector<Rect2> hide_zones;
	LocalVector<Item> items;
	// The mouse buttons that were held when the menu appeared; 0 after the first release.
	int popup_button_mask = 0;
	bool popup_click_held = false;
	// The highlighted one, or -1.
	int current_index = -1;
	// The item whose submenu waits for the timer, or -1.
	int pending_submenu = -1;
	Rect2 opener_rect;
	// The release of the click that opened the menu chooses nothing, unless the pointer has moved.
	bool release_guard = false;
	Vector2 guard_motion;
	// Where the pointer was as the menu opened, on the canvas.
	Vector2 opening_point;
	bool hide_on_item_selection = true;
	bool hide_on_checkable_item_selection = true;
	bool hide_on_state_item_selection = false;
	bool hide_on_window_lose_focus = true;
	bool allow_search = false;
	// In milliseconds.
	uint64_t search_time = 0;
	String search_text;
	int min_item_height = 0;

	void _items_changed(bool p_in_size = true);
	Item &_add(const String &p_text, int p_id, uint32_t p_accel = 0);
	void _add_shortcut(const Ref<ShortCut> &p_shortcut, int p_id, bool p_global, CheckType p_check_type, const Ref<Texture> &p_icon);
	void _ref_shortcut(const Ref<ShortCut> &p_shortcut);
	void _unref_shortcut(const Ref<ShortCut> &p_shortcut);
	void _set_items(const Array &p_items);
	Array _get_items() const;

	void _move_into_view(int p_index);
	void _highlight(int p_index);
	int _find_selectable(int p_from, int p_to) const;
	void _navigate(const Ref<InputEvent> &p_event);
	void _release(int p_button, const Point2 &p_position);
	void _move(const Point2 &p_position, const Vector2 &p_relative);
	void _search(char32_t p_character);
	void _scroll_menu(float p_factor, const Point2 &p_position);
	bool _activate_for_event(
			const Ref<InputEvent> &p_event, uint32_t p_code, bool p_global_only, LocalVector<const PopupMenu *> &r_visited);
	bool _hides_after(CheckType p_check_type, bool p_has_states) const;
	void _activate_submenu(int p_index);
	void _submenu_timeout();

	String _get_accel_text(int p_index) const;
	float _get_row_height(const Item &p_item, float p_font_height) const;
	int _item_index_at(const Point2 &p_point) const;
	void _draw();
	void _draw_separator(const Look &p_look, const Item &p_item, const Point2 &p_position, float p_height) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

public:
	PopupMenu();

	void popup(const Rect2 &p_bounds = Rect2()) override;
	// For a control, at a place in that one's coordinates and as large as that is drawn. Handlers may free both.
	void open_for(const Control *p_owner, const Point2 &p_position, const Size2 &p_size = Size2(1, 1));
	// Another control has heard of the release.
	void end_opening_click();
	Size2 get_minimum_size() const override;
	bool has_point(const Point2 &p_point) const override;
	String get_tooltip(const Point2 &p_at_position = Point2()) const override;
	void collect_translatable_strings(List<String> *p_strings) const override;

	// An id of -1 becomes the index.
	void add_item(const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_icon_item(const Ref<Texture> &p_texture, const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_check_item(const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_icon_check_item(const Ref<Texture> &p_texture, const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_radio_check_item(const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_icon_radio_check_item(const Ref<Texture> &p_texture, const String &p_label, int p_id = -1, uint32_t p_accel = 0);
	void add_multistate_item(const String &p_label, int p_max_states, int p_default_state = 0, int p_id = -1, uint32_t p_accel = 0);
	// The label is the shortcut's name.
	void add_shortcut(const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_icon_shortcut(const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_check_shortcut(const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_icon_check_shortcut(const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_radio_check_shortcut(const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_icon_radio_check_shortcut(
			const Ref<Texture> &p_texture, const Ref<ShortCut> &p_shortcut, int p_id = -1, bool p_global = false);
	void add_submenu_item(const String &p_label, const String &p_submenu, int p_id = -1);
	void add_separator(const String &p_label = String(), int p_id = -1);
	void remove_item(int p_idx);
	void clear();

	void set_item_text(int p_idx, const String &p_text);
	void set_item_icon(int p_idx, const Ref<Texture> &p_icon);
	void set_item_checked(int p_idx, bool p_checked);
	void set_item_id(int p_idx, int p_id);
	void set_item_accelerator(int p_idx, uint32_t p_accel);
	void set_item_metadata(int p_idx, const Variant &p_metadata);
	void set_item_disabled(int p_idx, bool p_disabled);
	void set_item_submenu(int p_idx, const String &p_submenu);
	void set_item_as_separator(int p_idx, bool p_enable);
	void set_item_as_checkable(int p_idx, bool p_enable);
	void set_item_as_radio_checkable(int p_idx, bool p_enable);
	void set_item_tooltip(int p_idx, const String &p_tooltip);
	void set_item_shortcut(int p_idx, const Ref<ShortCut> &p_shortcut, bool p_global = false);
	void set_item_multistate(int p_idx, int p_state);
	void set_item_shortcut_disabled(int p_idx, bool p_disabled);
	void toggle_item_checked(int p_idx);
	void toggle_item_multistate(int p_idx);

	String get_item_text(int p_idx) const;
	Ref<Texture> get_item_icon(int p_idx) const;
	bool is_item_checked(int p_idx) const;
	int get_item_id(int p_idx) const;
	// -1 when there is none.
	int get_item_index(int p_id) const;
	uint32_t get_item_accelerator(int p_idx) const;
	Variant get_item_metadata(int p_idx) const;
	bool is_item_disabled(int p_idx) const;
	String get_item_submenu(int p_idx) const;
	bool is_item_separator(int p_idx) const;
	bool is_item_checkable(int p_idx) const;
	bool is_item_radio_checkable(int p_idx) const;
	bool is_item_shortcut_disabled(int p_idx) const;
	String get_item_tooltip(int p_idx) const;
	Ref<ShortCut> get_item_shortcut(int p_idx) const;
	int get_current_index() const { return current_index; }
	int get_item_count() const { return int(items.size()); }

	void set_hide_on_item_selection(bool p_enable) { hide_on_item_selection = p_enable; }
	bool is_hide_on_item_selection() const { return hide_on_item_selection; }
	void set_hide_on_checkable_item_selection(bool p_enable) { hide_on_checkable_item_selection = p_enable; }
	bool is_hide_on_checkable_item_selection() const { return hide_on_checkable_item_selection; }
	void set_hide_on_state_item_selection(bool p_enable) { hide_on_state_item_selection = p_enable; }
	bool is_hide_on_state_item_selection() const { return hide_on_state_item_selection; }
	void set_hide_on_window_lose_focus(bool p_enable) { hide_on_window_lose_focus = p_enable; }
	bool is_hide_on_window_lose_focus() const { return hide_on_window_lose_focus; }
	// How long the pointer rests on an item before its submenu opens.
	void set_submenu_popup_delay(float p_seconds);
	float get_submenu_popup_delay() const { return submenu_timer.call<&Timer::get_wait_time>(); }
	// Whether typing finds items.
	void set_allow_search(bool p_allow) { allow_search = p_allow; }
	bool get_allow_search() const { return allow_search; }
	void set_min_item_height(int p_height) { min_item_height = p_height; }

	// Where a click counts as one inside the menu, in the menu's coordinates.
	void set_opener_rect(const Rect2 &p_rect) { opener_rect = p_rect; }
	void add_hide_zone(const Rect2 &p_rect) { hide_zones.push_back(p_rect); }
	void clear_hide_zones() { hide_zones.clear(); }

	// As if it had been clicked. Handlers may free the menu.
	void activate_item(int p_item);
	// The first item, here or in the submenus, whose shortcut or accelerator the event is. Returns whether there is one.
	bool activate_item_for_event(const Ref<InputEvent> &p_event, bool p_global_only = false);
};
