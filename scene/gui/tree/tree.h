// Rows in a hierarchy, with columns: they fold, are selected, and their cells can be edited in place.
//
// The cursor is one cell (`selected_item`, `selected_column`); which cells are selected stands in the cells. Where the rows lie is kept in
// `rows`: a change drops what is below it, and the next query measures that again.
//
// Handlers of signals may free items and the tree: after `_tell` has returned false nothing that was held before may be touched. While a
// press is under way (`blocked`) rows and columns can't be replaced.
//
// Sources: tree.cpp (items, columns, selection, binding), tree_layout.cpp, tree_drawing.cpp, tree_input.cpp, tree_editing.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/controls/slider.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/text/line_edit.h"
#include "scene/gui/tree/tree_item.h"
#include "scene/tree/timer.h"

#include <array>

class InputEventMouseButton;
class InputEventMouseMotion;
class InputEventWithModifiers;

class Tree : public Control {
	OBJECT_CLASS(Tree, Control);
	friend class TreeItem;

public:
	// The numbers are stored in projects.
	enum SelectMode : int {
		SELECT_SINGLE,
		SELECT_ROW,
		SELECT_MULTI,
	};

	enum DropModeFlags : int {
		DROP_MODE_DISABLED = 0,
		DROP_MODE_ON_ITEM = 1,
		DROP_MODE_INBETWEEN = 2,
	};

private:
	enum PressKind : int {
		PRESS_NOTHING,
		PRESS_TITLE,
		PRESS_BUTTON,
	};

	struct ColumnInfo {
		int min_width = 100;
		bool expand = true;
		String title;
	};

	// An item that isn't folded away: its indentation, where it begins, and its height with both separations.
	struct Row {
		TreeItem *item;
		int x;
		int y;
		int height;
		// Some cell is drawn by a callback, which is called out of sight, too.
		bool is_custom;

		int get_end() const { return y + height; }
	};

	// A cell that was pressed.
	struct Press {
		TreeItem *item;
		int column;
		// In the cell's content, which is `w` wide and begins at `column_offset`.
		int x;
		int y;
		int w;
		int column_offset;
		int row_y;
		int row_height;
		int button;
		bool already_selected;
		bool already_cursor;
	};

	TreeItem *root = nullptr;
	Vector<ColumnInfo> columns;
	// From the top, as far as they have been measured since the last change.
	mutable LocalVector<Row> rows;
	mutable bool all_rows_measured = false;
	// What heights and indentations follow from.
	std::array<float, 6> row_measures = {};
	// The places of custom ones in `rows`.
	mutable LocalVector<uint32_t> custom_rows;
	// Taken out of the hierarchy; they go with the tree.
	LocalVector<TreeItem *> detached_items;
	// Grows when items go or columns change.
	uint32_t changes = 0;
	int blocked = 0;

	TreeItem *selected_item = nullptr;
	int selected_column = -1;
	// The cell that the editors work on.
	TreeItem *editor_item = nullptr;
	int editor_column = 0;
	Point2 editor_position;
	ChildPart<LineEdit> text_editor;
	ChildPart<HSlider> value_editor;
	bool value_editor_updating = false;
	ChildPart<PopupMenu> popup_menu;
	// The cell that handlers were told of last.
	TreeItem *edited_item = nullptr;
	int edited_column = -1;
	Rect2 custom_popup_rect;

	ChildPart<HScrollBar> h_scroll;
	ChildPart<VScrollBar> v_scroll;
	// As of the last `update_scroll_bars`; `get_scroll` asks the bars.
	Point2 scroll_offset;
	ChildPart<Timer> left_click_timer;
	ChildPart<Timer> range_click_timer;

	SelectMode select_mode = SELECT_SINGLE;
	int drop_mode_flags = 0;
	bool column_titles_visible = false;
	bool hide_root = false;
	bool hide_folding = false;
	bool allow_rmb_select = false;
	bool allow_reselect = false;
	bool translation = false;

	// Items of the theme, as of its last change or the last drawing.
	struct ThemeCache {
		Ref<Font> font, title_button_font;
		Ref<StyleBox> bg, selected, selected_focus, hover, button_pressed;
		Ref<StyleBox> title_button, title_button_hover, title_button_pressed;
		Ref<StyleBox> custom_button, custom_button_hover, custom_button_pressed, item_mode_range_bg;
		Ref<Texture> checked, unchecked, arrow_collapsed, arrow, select_arrow, updown;
		Color title_button_color, guide_color, drop_position_color, relationship_line_color, custom_button_font_highlight;
		Color font_color, font_color_selected;
		int hseparation = 0;
		int vseparation = 0;
		int item_margin = 0;
		int button_margin = 0;
		int draw_relationship_lines = 0;
		int draw_guides = 0;
		int scroll_border = 0;
		int scroll_speed = 0;
		int item_min_height = 0;
	} cache;

	// What the pointer is over, has pressed and drags.
	struct Pointer {
		// The column whose title is under it, or -1.
		int hovered_title = -1;
		TreeItem *hovered_item = nullptr;
		int hovered_column = -1;
		// Something dragged would be dropped above the item (-1), on it or below (1).
		TreeItem *drop_target_item = nullptr;
		int drop_target_section = 0;
		// What is dragged scrolls the tree at its edges.
		bool drag_scrolling = false;

		// What the button is held on, and where it went down.
		PressKind press_kind = PRESS_NOTHING;
		Point2 press_position;
		int pressed_title = -1;
		// The button of a cell that was pressed last: its place among the cell's buttons, or -1 for one that is disabled, and its id.
		TreeItem *button_item = nullptr;
		int button_column = 0;
		int button_index = -1;
		int button_id = -1;
		// The cell reacts to the press: no finger drags the rows from there.
		bool press_handled = false;
		// A double click tells "item_activated" once the press is through.
		bool activate_after_press = false;
		// A click inside a selection of several cells waits for the release.
		TreeItem *deferred_select_item = nullptr;
		int deferred_select_column = 0;
		// The input event that gave the tree the focus.
		int64_t focus_event_id = 0;

		// Where the last click was. Another one there edits the cell when `left_click_timer` ends, unless a double click comes first.
		TreeItem *last_clicked_item = nullptr;
		int last_clicked_column = 0;
		// The press did something else, and counts as no click on the cell.
		bool click_consumed = false;
		// The next end of the timer edits nothing.
		bool click_edit_cancelled = false;

		// The arrow of a number that is held: `range_click_timer` repeats its step.
		TreeItem *range_click_item = nullptr;
		bool range_click_up = false;
		// The button is held on the cell of `editor_item`: moving drags its number, if it has one.
		bool holds_editor_cell = false;
		bool range_drag_active = false;
		double range_drag_value = 0;
		// Where the pointer was hidden, and appears again.
		Vector2 range_drag_position;

		// A finger drags the rows, or has let go of them while they still move.
		bool touch_dragging = false;
		bool touch_decelerating = false;
		// Pixels a second.
		Vector2 touch_speed;
		// Where the rows were scrolled to at the press, and how far the finger has gone since.
		Vector2 touch_drag_origin;
		Vector2 touch_drag_travel;
	} pointer;

	template <typename... Args>
	bool _tell(const StringName &p_signal, const Args &...p_args);
	bool _is_hidden(const TreeItem *p_item) const { return hide_root && p_item == root; }
	void _forget(TreeItem *p_item);
	bool _select_alone(TreeItem *p_item, int p_column);
	TreeItem *_make_item();
	void _resize_item_cells(TreeItem *p_top);
	void _end_range_drag();
	void _forget_hovered();
	TreeItem *_create_item(Object *p_parent, int p_idx) { return create_item(cast_to<TreeItem>(p_parent), p_idx); }
	TreeItem *_get_next_selected(Object *p_from) { return get_next_selected(cast_to<TreeItem>(p_from)); }
	Rect2 _get_item_area_rect(Object *p_item, int p_column) const { return get_item_rect(cast_to<TreeItem>(p_item), p_column); }
	void _scroll_to_item(Object *p_item) { scroll_to_item(cast_to<TreeItem>(p_item)); }

	void _refresh_theme_cache();
	bool _is_measured(const TreeItem *p_item) const { return p_item->row < rows.size() && rows[p_item->row].item == p_item; }
	bool _measure_next_row() const;
	uint32_t _count_rows() const;
	// The first one that ends below.
	const Row *_find_row(float p_y) const;
	Row _measure_row(TreeItem *p_item, int p_x, int p_y) const;
	// All rows from there on have to be measured again.
	void _drop_rows(uint32_t p_from);
	// The item may have another height.
	void _update_row(TreeItem *p_item);
	int compute_item_height(const TreeItem *p_item) const;
	int get_item_offset(const TreeItem *p_item) const;
	Size2 get_content_size() const;
	Range *_get_bar(int p_axis) const { return p_axis == 0 ? static_cast<Range *>(h_scroll.get()) : v_scroll.get(); }
	void update_scroll_bars();
	int _get_title_button_height() const;
	Point2 _get_content_begin() const;
	Point2 _to_rows(const Point2 &p_position) const;
	TreeItem *find_item_at(const Point2 &p_point, int &r_column, int &r_section) const;
	int _get_title_at(const Point2 &p_position) const;
	int _get_columns_width(int p_count) const;
	Rect2i _get_cell_rect(const Row &p_row, int p_begin, int &r_column) const;
	Rect2i _cut_pictures(const TreeItem::Cell &p_cell, Rect2i p_box) const;
	Rect2 _get_editor_rect(const TreeItem *p_item, int p_column) const;
	Vector2 _get_cursor_scroll() const;

	void _draw();
	void _draw_titles(int p_height);
	void _draw_rows(const Point2i &p_shift);
	bool _draw_custom_rows(uint32_t p_from, uint32_t p_to, const Point2i &p_shift);
	void _draw_relationship(const TreeItem *p_item, const Point2i &p_shift);
	// False when a callback has changed what there is to draw.
	bool _draw_row(const Row &p_row, const Point2i &p_shift, bool p_visible);
	bool _draw_cell(const Row &p_row, int p_column, Rect2i p_rect, const Rect2i &p_box, bool p_visible);
	void _draw_buttons(const Row &p_row, int p_column, const Rect2i &p_rect, bool p_visible, int &r_width) const;
	void _draw_selection(TreeItem *p_item, int p_column, const Rect2i &p_rect, const Rect2i &p_box, bool p_visible);
	void _draw_drop_marks(const Rect2 &p_rect) const;
	void _draw_range(const TreeItem::Cell &p_cell, const Rect2i &p_rect, const Rect2i &p_box, const Color &p_color) const;
	void draw_item_rect(const TreeItem::Cell &p_cell, Rect2i p_rect, const Color &p_color, const Color &p_icon_color) const;
	void _scroll_by_touch(float p_delta);
	void _scroll_by_drag(float p_delta);
	void _place_editors();

	void _act(const Ref<InputEvent> &p_event);
	void cursor_down();
	void cursor_up();
	void cursor_left();
	void cursor_right();
	TreeItem *_get_cursor_row() const;
	void _move_cursor(TreeItem *p_item, bool p_down, int p_column);
	bool _move_along_row(int p_step);
	void _move_page(bool p_down);
	void _fold_all(bool p_collapsed);
	void _toggle_selection();
	void _move(const InputEventMouseMotion &p_event);
	void _press(const InputEventMouseButton &p_event);
	void _release(const InputEventMouseButton &p_event);
	void _click_to_edit();
	void _scroll_step(const Vector2 &p_pages);
	void _end_touch();
	// Whether the press ended in a row. Look at nothing but the tree's own state after it, and at that only if it still lives.
	bool dispatch_press(const Point2i &p_point, bool p_double_click, int p_button, bool p_shift, bool p_command);
	bool _press_cell_button(const Press &p_press, int &r_width);
	bool _select_pressed(const Press &p_press, bool p_double_click, bool p_shift, bool p_command);
	void _hvk_timeout_clicked_left_button();

	void _press_cell(const Press &p_press);
	void _toggle_check(TreeItem *p_item, int p_column);
	void _press_range(const Press &p_press);
	void _press_custom(const Press &p_press);
	void _drag_range(const InputEventMouseMotion &p_event);
	void _open_options(const TreeItem::Cell &p_cell, const Point2 &p_position, float p_width);
	bool _edit_row(int p_column);
	void _open_editor(const TreeItem::Cell &p_cell, const Rect2 &p_rect);
	// On the canvas, for a cell in the tree's coordinates.
	Point2 _get_editor_position(const LineEdit &p_editor, const Rect2 &p_rect) const;
	void _set_custom_popup_rect(const Rect2 &p_rect);
	bool emit_cell_edited(int p_column, TreeItem *p_item, bool p_left_button = true);
	void text_editor_enter(const String &p_text);
	void _text_editor_modal_close();
	void _value_editor_changed(double p_value);
	void _popup_select(int p_id);
	void _range_click_timeout();
	void _scroll_moved(float) { update(); }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

public:
	Tree();
	~Tree() override;

	// What the option "Fast:20" of a range stands for; without a number it is its place.
	static int get_option_value(const String &p_option, int p_index);

	Size2 get_minimum_size() const override { return Size2(1, 1); }
	String get_tooltip(const Point2 &p_at_position = Point2()) const override;

	// Without a parent: the root, or a child of it.
	TreeItem *create_item(TreeItem *p_parent = nullptr, int p_idx = -1);
	void clear();
	TreeItem *get_root() { return root; }

	void set_columns(int p_amount);
	int get_columns() const { return columns.size(); }
	// A column that expands shares the free width by it.
	void set_column_min_width(int p_column, int p_min_width);
	void set_column_expand(int p_column, bool p_expand);
	int get_column_width(int p_column) const;
	void set_column_title(int p_column, const String &p_title);
	String get_column_title(int p_column) const;
	void set_column_titles_visible(bool p_visible);
	bool are_column_titles_visible() const { return column_titles_visible; }

	void set_hide_root(bool p_enable);
	bool is_root_hidden() const { return hide_root; }
	void set_hide_folding(bool p_hide);
	bool is_folding_hidden() const { return hide_folding; }
	void set_select_mode(SelectMode p_mode) { select_mode = p_mode; }
	SelectMode get_select_mode() const { return select_mode; }
	void set_allow_reselect(bool p_allow) { allow_reselect = p_allow; }
	bool get_allow_reselect() const { return allow_reselect; }
	void set_allow_rmb_select(bool p_allow) { allow_rmb_select = p_allow; }
	bool get_allow_rmb_select() const { return allow_rmb_select; }
	// Falls back to 0 after every drag.
	void set_drop_mode_flags(int p_flags);
	int get_drop_mode_flags() const { return drop_mode_flags; }
	void hvk_set_tree_translation(bool p_translation) { translation = p_translation; }
	bool hvk_get_tree_translation() const { return translation; }

	TreeItem *get_selected() const { return selected_item; }
	int get_selected_column() const { return selected_column; }
	bool has_selected_item() const { return selected_item; }
	// The next item with a selected cell, folded ones too; from the root for null.
	TreeItem *get_next_selected(TreeItem *p_from);
	void deselect_all();
	// Selects one cell or row, or with `p_range_end` the cells of all rows between both, and tells. Returns what `_tell` does.
	bool select_cell(TreeItem *p_selected, TreeItem *p_current, int p_column, TreeItem *p_range_end = nullptr);
	int count_selected_cells() const;
	int get_pressed_button() const { return pointer.button_index; }
	TreeItem *get_edited() const { return edited_item; }
	int get_edited_column() const { return edited_column; }
	Rect2 get_custom_popup_rect() const { return custom_popup_rect; }
	// Opens the editor of the cursor's cell, or toggles its check box.
	bool edit_selected() { return _edit_row(-1); }

	TreeItem *get_item_at_position(const Point2 &p_position) const;
	int get_column_at_position(const Point2 &p_position) const;
	// -1 above the item, 0 on it, 1 below; -100 without one.
	int get_drop_section_at_position(const Point2 &p_position) const;
	// Counted from the top of the titles, not scrolled.
	Rect2 get_item_rect(const TreeItem *p_item, int p_column = -1) const;
	void scroll_to_item(const TreeItem *p_item);
	void scroll_to_top() { v_scroll.call<&Range::set_value>(0); }
	void ensure_cursor_is_visible();
	Vector2 get_scroll() const;
};

template <typename... Args>
bool Tree::_tell(const StringName &p_signal, const Args &...p_args) {
	const ObjectID id = get_instance_id();
	const uint32_t before = changes;
	emit_signal(p_signal, p_args...);
	return ObjectDB::get_instance(id) && changes == before;
}
