// A flat list of items with texts and icons, in one or more columns, to select one or several from.
//
// An index is a place, not an item: what is removed, moved or sorted renumbers the others.
//
// Items are laid out at the next drawing after a change. Until then the pointer meets them where they were.
//
// Sources: item_list.cpp (items, binding), item_list_layout.cpp (places, drawing), item_list_input.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "core/input/input_event.h"
#include "scene/fonts/font.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/textures/texture.h"

class ItemList : public Control {
	OBJECT_CLASS(ItemList, Control);

public:
	// The numbers are stored in projects.
	enum IconMode : int {
		ICON_MODE_TOP,
		ICON_MODE_LEFT,
	};
	enum SelectMode : int {
		SELECT_SINGLE,
		SELECT_MULTI,
	};

private:
	struct Item {
		Ref<Texture> icon;
		bool icon_transposed = false;
		// In whole pixels; without an area it is the whole picture.
		Rect2 icon_region;
		Color icon_modulate = Color(1, 1, 1, 1);
		String text;
		// Negative until it is measured.
		Size2 text_size = Size2(-1, -1);
		bool selectable = true;
		bool selected = false;
		bool disabled = false;
		// Only set while the items are sorted.
		bool is_current = false;
		bool tooltip_enabled = true;
		Variant metadata;
		String tooltip;
		// Opaque black is the theme's colour.
		Color custom_fg_color = Color(0, 0, 0, 1);
		Color custom_bg_color = Color(0, 0, 0, 0);
		// From the corner of the content, whatever is scrolled.
		Rect2 layout_rect;
		// What the item itself needs; only the size counts.
		Rect2 content_rect;
		// -1: its asset isn't there, 0: it was asked for, 1: it is there.
		int download_state = 1;
		String asset_id;
		float download_progress = 0;
		// As drawn last, in the control's coordinates.
		Rect2 download_button_rect;

		bool can_be_selected() const { return selectable && !disabled; }
		bool has_region() const { return icon_region.size.x != 0 && icon_region.size.y != 0; }
		Size2 get_icon_size() const;
		bool operator<(const Item &p_other) const { return text < p_other.text; }
	};

	struct Look;

	// Where keys go on from, or -1.
	int current = -1;
	bool layout_dirty = true;
	// The first one that has changed since the last layout, or any before it.
	int first_changed = 0;
	bool ensure_current_visible = false;
	bool same_column_width = false;
	bool auto_height = false;
	float fitted_height = 0;
	LocalVector<Item> items;
	// What the texts were measured with.
	Ref<Font> measured_font;
	float measured_height = 0;
	// Of the lines between rows.
	LocalVector<int> guide_positions;
	SelectMode select_mode = SELECT_SINGLE;
	IconMode icon_mode = ICON_MODE_LEFT;
	ChildPart<VScrollBar> v_scroll;
	// Of the last letter, in milliseconds.
	uint64_t incremental_search_time = 0;
	String incremental_search_text;
	// Of the last layout; the largest int when all items fit in one row.
	int column_count = 1;
	int fixed_column_width = 0;
	int max_text_lines = 1;
	// 0: as many as fit.
	int max_columns = 1;
	Size2 fixed_icon_size;
	// Pressed while several are selected: it is selected alone when the button is let go, unless the pointer moves.
	int pending_select = -1;
	bool allow_rmb_select = false;
	bool allow_reselect = false;
	float icon_scale = 1;
	int hovered_item = -1;

	void _items_changed(int p_from = 0);
	void _add(const String &p_text, const Ref<Texture> &p_icon, bool p_selectable, bool p_downloaded, const String &p_asset_id);
	int _find_selected() const;
	bool _is_item(int p_index) const { return p_index >= 0 && p_index < get_item_count(); }
	// By keys. Where several can be selected, items that can't be may still be pressed.
	bool _can_be_current(int p_index) const {
		return !items[p_index].disabled && (items[p_index].selectable || select_mode == SELECT_MULTI);
	}
	void _scroll_changed(double p_value) { update(); }
	void _set_items(const Array &p_items);
	Array _get_items() const;

	bool _has_fixed_icon_size() const { return fixed_icon_size.x > 0 && fixed_icon_size.y > 0; }
	Size2 _get_shown_icon_size(const Item &p_item) const;
	Rect2 _get_hit_rect(int p_index) const;
	void _forget_text_sizes();
	float _measure_items(const Look &p_look, int p_from);
	Size2 _place_items(const Look &p_look, int p_from, float p_widest, int p_width);
	void _layout(const Look &p_look);
	void _scroll_to_current();
	void _draw();
	void _draw_item(int p_index, const Look &p_look, const Rect2 &p_cell);
	Vector2 _draw_icon(Item &r_item, const Look &p_look);
	void _draw_text(const Item &p_item, const Look &p_look, const Vector2 &p_offset);
	void _draw_text_lines(const Item &p_item, const Look &p_look, const Point2 &p_position, int p_room, const Color &p_color);

	void _gui_input(const Ref<InputEvent> &p_event);
	void _handle_event(const Ref<InputEvent> &p_event);
	bool _press(const InputEventMouseButton *p_button);
	void _press_item(int p_index, const InputEventMouseButton *p_button, const Point2 &p_position);
	void _select_range(int p_to, bool p_by_right_button);
	void _press_download_button(int p_index, const Point2 &p_position);
	void _scroll_by(double p_steps);
	double _get_scroll() const { return v_scroll.call<&VScrollBar::get_value>(); }
	void _move_to(int p_index, bool p_accept = true);
	void _navigate(const Ref<InputEvent> &p_event);
	bool _step_search(int p_step);
	void _search(CharType p_character);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ItemList();

	Size2 get_minimum_size() const override;
	String get_tooltip(const Point2 &p_at_position = Point2()) const override;

	// An item whose asset isn't downloaded has a button for that on its icon; "item_download_asset" tells the id.
	void add_item(const String &p_text, const Ref<Texture> &p_icon = Ref<Texture>(), bool p_selectable = true, bool p_downloaded = true,
			const String &p_asset_id = String());
	void add_icon_item(const Ref<Texture> &p_icon, bool p_selectable = true, bool p_downloaded = true, const String &p_asset_id = String());
	void remove_item(int p_idx);
	void clear();
	void move_item(int p_from_idx, int p_to_idx);
	// Upper case comes before lower case.
	void sort_items_by_text();
	int get_item_count() const { return int(items.size()); }

	void set_item_text(int p_idx, const String &p_text);
	void set_item_icon(int p_idx, const Ref<Texture> &p_icon);
	void set_item_icon_transposed(int p_idx, bool p_transposed);
	void set_item_icon_region(int p_idx, const Rect2 &p_region);
	void set_item_icon_modulate(int p_idx, const Color &p_modulate);
	void set_item_selectable(int p_idx, bool p_selectable);
	void set_item_disabled(int p_idx, bool p_disabled);
	void set_item_metadata(int p_idx, const Variant &p_metadata);
	void set_item_custom_bg_color(int p_idx, const Color &p_color);
	void set_item_custom_fg_color(int p_idx, const Color &p_color);
	void set_item_tooltip_enabled(int p_idx, bool p_enabled);
	void set_item_tooltip(int p_idx, const String &p_tooltip);

	String get_item_text(int p_idx) const;
	Ref<Texture> get_item_icon(int p_idx) const;
	bool is_item_icon_transposed(int p_idx) const;
	Rect2 get_item_icon_region(int p_idx) const;
	Color get_item_icon_modulate(int p_idx) const;
	bool is_item_selectable(int p_idx) const;
	bool is_item_disabled(int p_idx) const;
	Variant get_item_metadata(int p_idx) const;
	Color get_item_custom_bg_color(int p_idx) const;
	Color get_item_custom_fg_color(int p_idx) const;
	bool is_item_tooltip_enabled(int p_idx) const;
	String get_item_tooltip(int p_idx) const;

	// Alone, or in addition to the others when several can be selected. Emits nothing.
	void select(int p_idx, bool p_single = true);
	void unselect(int p_idx);
	void unselect_all();
	bool is_selected(int p_idx) const;
	bool is_anything_selected() const { return _find_selected() >= 0; }
	Vector<int> get_selected_items() const;
	void set_current(int p_current);
	int get_current() const { return current; }
	// At the next drawing.
	void ensure_current_is_visible();

	void set_fixed_column_width(int p_size);
	int get_fixed_column_width() const { return fixed_column_width; }
	void set_same_column_width(bool p_enable);
	bool is_same_column_width() const { return same_column_width; }
	void set_max_text_lines(int p_lines);
	int get_max_text_lines() const { return max_text_lines; }
	void set_max_columns(int p_amount);
	int get_max_columns() const { return max_columns; }
	void set_select_mode(SelectMode p_mode);
	SelectMode get_select_mode() const { return select_mode; }
	void set_icon_mode(IconMode p_mode);
	IconMode get_icon_mode() const { return icon_mode; }
	void set_fixed_icon_size(const Size2 &p_size);
	Size2 get_fixed_icon_size() const { return fixed_icon_size; }
	void set_icon_scale(float p_scale);
	float get_icon_scale() const { return icon_scale; }
	void set_allow_rmb_select(bool p_allow) { allow_rmb_select = p_allow; }
	bool get_allow_rmb_select() const { return allow_rmb_select; }
	void set_allow_reselect(bool p_allow) { allow_reselect = p_allow; }
	bool get_allow_reselect() const { return allow_reselect; }
	// Whether the list is as high as its content.
	void set_auto_height(bool p_enable);
	bool has_auto_height() const { return auto_height; }

	// -1 when nothing is there. Unless it must be exact, the closest item.
	int get_item_at_position(const Point2 &p_position, bool p_exact = false) const;
	VScrollBar *get_v_scroll() const { return v_scroll.get(); }
};
