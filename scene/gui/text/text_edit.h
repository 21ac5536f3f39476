// An editor for text of many lines: wrapping, folding, line marks, colours, a small map of the text, undo.
//
// What it is made of can be used without it: the lines with their measures (text_edit_lines.h), the history (text_edit_history.h) and the
// colours (text_edit_colors.h).
//
// Whatever edits text or moves the caret does so within an `Edit`. Until the outermost one ends nothing outside the editor is called: then
// the scroll bars follow, the view goes to the caret, and "breakpoint_toggled" is told. That may free the editor, so the end of an `Edit`
// is the end of its function. "text_changed" and "cursor_changed" come with the next flush of the message queue, once.
//
// Sources: text_edit.cpp (life, settings, marks), text_edit_editing.cpp, text_edit_caret.cpp (with selection and clipboard),
// text_edit_rows.cpp (wrapping, folding), text_edit_scrolling.cpp, text_edit_keys.cpp, text_edit_mouse.cpp, text_edit_drawing.cpp,
// text_edit_minimap.cpp, text_edit_search.cpp, text_edit_binding.cpp.
#pragma once

#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/text/caret_blink.h"
#include "scene/gui/text/text_edit_colors.h"
#include "scene/gui/text/text_edit_history.h"
#include "scene/gui/text/text_edit_lines.h"

class InputEventKey;
class InputEventMouseButton;

class TextEdit : public Control {
	OBJECT_CLASS(TextEdit, Control);

public:
	enum MenuItems : int {
		MENU_CUT,
		MENU_COPY,
		MENU_PASTE,
		MENU_CLEAR,
		MENU_SELECT_ALL,
		MENU_UNDO,
		MENU_REDO,
		MENU_MAX,
	};

	enum SearchFlags : int {
		SEARCH_MATCH_CASE = 1,
		SEARCH_WHOLE_WORDS = 2,
		SEARCH_BACKWARDS = 4,
	};

	// Places in the array that `search` gives to scripts.
	enum SearchResult : int {
		SEARCH_RESULT_COLUMN,
		SEARCH_RESULT_LINE,
	};

private:
	// A change of the text or the caret, as told at the top.
	class Edit {
		TextEdit &editor;
		// All that happens meanwhile is undone at once.
		const bool is_group;

	public:
		explicit Edit(TextEdit *p_editor, bool p_group = false) : editor(*p_editor), is_group(p_group) {
			++editor.edit_depth;
			if (is_group) {
				editor.history.start_complex_operation();
			}
		}
		~Edit() {
			if (is_group) {
				editor.history.end_complex_operation();
			}
			if (--editor.edit_depth == 0) {
				editor._end_edit();
			}
		}
		Edit(const Edit &) = delete;
		Edit &operator=(const Edit &) = delete;
	};

	struct Key {
		uint32_t code;
		uint32_t unicode;
		bool shift;
		bool alt;
		bool control;
		bool meta;

		bool is_plain() const { return !shift && !alt && !control; }
		bool is_shortcut() const { return control && !shift && !alt; }
	};

	struct RowPen;
	using TextOperation = TextEditHistory::TextOperation;

	struct Place {
		int line;
		int column;

		auto operator<=>(const Place &p_other) const = default;
	};

	enum SelectionMode : int {
		SELECT_NONE,
		// By keys.
		SELECT_SHIFT,
		// By the mouse.
		SELECT_DRAG,
		SELECT_WORDS,
		SELECT_LINES,
	};

	struct Cursor {
		// Where in a row the caret wants to be when it moves up or down.
		int preferred_x = 0;
		int line = 0;
		int column = 0;
		// The view: what was scrolled out at the left, in pixels, and the first row.
		int scroll_x = 0;
		int top_line = 0;
		int top_wrap = 0;
	};

	struct Selection {
		SelectionMode mode = SELECT_NONE;
		// The end that stays.
		int anchor_line = 0;
		int anchor_column = 0;
		// The word of a double click, and what parts dragging to the left from dragging to the right.
		int word_begin = 0;
		int word_end = 0;
		int word_origin = 0;
		bool active = false;
		int from_line = 0;
		int from_column = 0;
		int to_line = 0;
		int to_column = 0;
		// Which end follows the caret.
		bool caret_at_end = true;
	};

	// Items of the theme, as they were when it last changed.
	struct ThemeCache {
		Ref<StyleBox> normal;
		Ref<StyleBox> focus;
		Ref<StyleBox> read_only;
		Ref<Font> font;
		Color caret_color;
		Color caret_background_color;
		Color line_number_color;
		Color safe_line_number_color;
		Color font_color;
		Color font_color_selected;
		Color font_color_readonly;
		Color selection_color;
		Color current_line_color;
		Color breakpoint_color;
		Color code_folding_color;
		Color word_highlighted_color;
		Color background_color;
		int line_spacing = 1;
		Ref<Texture> tab;
		Ref<Texture> space;
		Ref<Texture> folded;
		Ref<Texture> fold;
		Ref<Texture> folded_eol;
	};

	// In pixels, from left to right; 0 for what isn't shown. Those of the last drawing.
	struct DrawGeometry {
		int breakpoints_width = 0;
		int numbers_width = 1;
		int fold_width = 0;
		int minimap_reserved = 0;
	};

	TextEditLines text;
	TextEditColors colors{ text };
	TextEditHistory history;
	Cursor cursor;
	Selection selection;
	ThemeCache cache;
	DrawGeometry geometry;

	int edit_depth = 0;
	// What the end of the outermost edit has to see to.
	bool rows_changed = false;
	bool follows_caret = false;
	LocalVector<int> toggled_breakpoints;
	bool in_set_text = false;
	bool text_changed_pending = false;
	bool cursor_changed_pending = false;
	ChildPart<Timer> idle_detect_timer;
	// What was copied without a selection.
	String whole_line_clipboard;

	ChildPart<HScrollBar> h_scroll;
	ChildPart<VScrollBar> v_scroll;
	bool syncing_scrollbars = false;
	// The value of the vertical bar that `cursor` shows.
	double shown_v_scroll = 0;
	bool smooth_scrolling = false;
	// In rows a second.
	float v_scroll_speed = 80;
	bool scroll_animating = false;
	double scroll_target = 0;

	CaretBlink caret;
	bool caret_block_mode = false;
	bool overwrite_mode = false;
	bool right_click_moves_caret = true;
	ChildPart<Timer> click_select_timer;
	bool mouse_selecting = false;
	// Since the last double click, until a triple one.
	bool was_double_clicked = false;
	uint64_t last_double_click_msec = 0;

	bool minimap_draw = false;
	int minimap_width = 80;
	bool minimap_click_scrolling = false;
	bool minimap_dragging = false;
	// At the part that is shown.
	bool minimap_grabbed = false;
	double minimap_grab_ratio = 0;
	double minimap_grab_y = 0;

	bool readonly = false;
	bool syntax_coloring = false;
	bool show_line_numbers = false;
	bool breakpoint_gutter = false;
	bool fold_gutter = false;
	bool draw_tabs = false;
	bool draw_spaces = false;
	bool highlight_current_line = false;
	bool highlight_all_occurrences = false;
	bool override_selected_font_color = false;
	bool hiding_enabled = false;
	bool selecting_enabled = true;
	bool shortcut_keys_enabled = true;
	bool context_menu_enabled = true;
	bool virtual_keyboard_enabled = true;
	ChildPart<PopupMenu> menu;
	bool first_draw_pending = true;

	// Editing.
	void _text_edited(int p_line, bool p_moves_lines);
	void _end_edit();
	void _clip_places();
	String _base_get_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column) const;
	void _base_insert_text(int p_line, int p_column, const String &p_text, int &r_end_line, int &r_end_column);
	void _base_remove_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column);
	void _undoable_insert_text(int p_line, int p_column, const String &p_text, int *r_end_line = nullptr, int *r_end_column = nullptr);
	void _undoable_remove_text(int p_from_line, int p_from_column, int p_to_line, int p_to_column);
	void _edit_recorded();
	void _insert_at_cursor(const String &p_text);
	void _push_current_op() { history.push_current_op(); }
	void _do_text_op(const TextOperation &p_operation, bool p_reverse);
	void _text_changed_emit();
	void _delete_selection();
	void _clear_text();
	int _get_last_indented_line() const;
	void indent_selected_lines();
	void unindent_selected_lines();

	// Caret and selection.
	void _set_caret(int p_line, int p_column);
	int _find_shown_line(int p_line) const;
	void _queue_cursor_changed();
	void _cursor_changed_emit();
	void _toggle_draw_caret() { caret.toggle(this); }
	void _set_selecting(bool p_active);

	// Rows.
	void _update_wrap_at();
	int _get_room_for_rows() const;
	int _char_index_at_x(int p_x, const String &p_text, int p_begin, int p_end) const;
	int column_x_offset(const String &p_text, int p_begin, int p_column) const;
	int get_line_wrap_index_at_col(int p_line, int p_column) const;
	int get_char_pos_for_line(int p_x, int p_line, int p_wrap_index) const;
	int get_column_x_offset_for_line(int p_column, int p_line) const;
	int _clip_to_row(int p_line, int p_wrap_index, int p_column) const;

	// The view. Rows are counted from the top of the text, those of hidden lines not at all.
	int get_text_row_height() const;
	int text_area_height() const;
	int get_visible_row_count() const { return text_area_height() / get_text_row_height(); }
	double visible_rows_fraction() const;
	double get_v_scroll_fraction() const;
	int first_visible_line() const { return CLAMP(cursor.top_line, 0, text.size() - 1); }
	int _get_top_row() const { return text.get_row_of_line(first_visible_line()) + cursor.top_wrap; }
	int _get_caret_row() const { return text.get_row_of_line(cursor.line) + get_line_wrap_index_at_col(cursor.line, cursor.column); }
	int last_unhidden_line() const;
	int _find_next_shown_line(int p_line, int p_direction) const;
	void _scroll_moved(double p_value = 0);
	void _apply_v_scroll();
	void _v_scroll_input() { _stop_scrolling(); }
	void _stop_scrolling();
	void _scroll_smoothly();
	// Up with a negative number.
	void _scroll_rows(double p_delta);
	void _scroll_to_column();
	void scroll_to_cursor();
	void _update_scrollbars();
	void _place_scrollbars();

	// Keys.
	bool _handle_key(const Key &p_key);
	void _handle_key_event(const InputEventKey &p_event);
	void _type(CharType p_char, bool p_replaces);
	void _break_line(const Key &p_key);
	void _unindent_line();
	void _erase_back(bool p_word);
	void _erase_forward(bool p_word);
	int _find_erased_edge(int p_direction) const;
	int _find_word_edge(int p_direction) const;
	void erase_before_cursor();
	void begin_shift_selection();
	void end_shift_selection();
	bool _move_caret(const Key &p_key);
	void _move_left(bool p_word);
	void _move_right(bool p_word);
	void _move_up();
	void _move_down();
	void _move_page(int p_direction);
	void _move_home(bool p_to_top);
	void _move_end(bool p_to_bottom);
	void _scroll_past_caret(int p_direction);
	Point2 cursor_popup_position() const;
	void _open_menu(const Point2 &p_position, bool p_focus_menu);

	// Mouse.
	void _handle_mouse_button(const InputEventMouseButton &p_event);
	void _scroll_sideways(float p_distance);
	void _press_left(const InputEventMouseButton &p_event);
	bool _press_gutter(float p_x, int p_line);
	void _press_right(const Point2 &p_position);
	void _extend_selection(const Place &p_former);
	void _drag();
	void drag_select_chars();
	void drag_select_words();
	void drag_select_lines();
	Place _start_mouse_selection();
	void _click_selection_held();
	Place point_to_line_column(const Point2 &p_point) const;
	float _get_text_left() const;
	bool _is_over_breakpoints(float p_x) const;
	bool _is_over_folds(float p_x) const;
	bool _is_over_folded_mark(float p_x, int p_line) const;
	bool _is_over_minimap(float p_x) const;
	void minimap_press();
	void _minimap_drag();
	int minimap_point_to_line(const Point2 &p_point) const;

	// Looks.
	void _refresh_theme_cache();
	bool _update_geometry();
	void _draw();
	void _draw_lines(int p_text_right);
	void _draw_gutters(const RowPen &p_pen);
	void _draw_row(RowPen &r_pen);
	void _draw_occurrences(const RowPen &p_pen);
	void _draw_caret(RowPen &r_pen);
	void _draw_characters(const RowPen &p_pen);
	void _draw_icon(const Ref<Texture> &p_icon, float p_x, const RowPen &p_pen, const Color &p_color) const;
	int _get_minimap_top(int &r_marker_y) const;
	int _get_marker_height() const;
	void _draw_minimap(int p_text_right);
	void _draw_minimap_row(int p_line, int p_begin, int p_end, int p_left, int p_right, int p_y);
	int _find_word_in_text(const String &p_key, const String &p_text, int p_flags, int p_from) const;
	void _focus_changed(bool p_has_focus);
	void _set_switch(bool &r_switch, bool p_enable);

	void _build_context_menu(bool p_as_constructed);
	static void _define_settings();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

public:
	TextEdit();

	Size2 get_minimum_size() const override;
	CursorShape get_cursor_shape(const Point2 &p_position = Point2()) const override;

	// Tells nobody. Can be undone.
	void set_text(const String &p_text);
	String get_text() const;
	int get_line_count() const { return text.size(); }
	// Empty for lines that there aren't.
	String get_line(int p_line) const;
	void set_line(int p_line, const String &p_new_text);
	void insert_text_at_cursor(const String &p_text);
	void undo();
	void redo();
	void clear_undo_history() { history.clear(); }

	// Goes to the column that is nearest to where the caret was before it moved up or down.
	void cursor_set_line(int p_line, bool p_adjust_viewport = true, bool p_can_be_hidden = true, int p_wrap_index = 0);
	void cursor_set_column(int p_column, bool p_adjust_viewport = true);
	int cursor_get_line() const { return cursor.line; }
	int cursor_get_column() const { return cursor.column; }
	void center_viewport_to_cursor();
	void select(int p_from_line, int p_from_column, int p_to_line, int p_to_column);
	void select_all();
	void deselect() { _set_selecting(false); }
	bool is_selection_active() const { return selection.active; }
	int get_selection_from_line() const;
	int get_selection_from_column() const;
	int get_selection_to_line() const;
	int get_selection_to_column() const;
	String get_selection_text() const;
	String get_word_under_cursor() const;
	// Without a selection `cut` and `copy` take the whole line.
	void cut();
	void copy();
	void paste();
	void menu_option(int p_option);
	PopupMenu *get_menu() const { return menu.get(); }

	// From there on, round the end of the text.
	bool search(const String &p_key, uint32_t p_flags, int p_from_line, int p_from_column, int &r_line, int &r_column) const;
	PoolVector<int> _search(const String &p_key, uint32_t p_flags, int p_from_line, int p_from_column) const;

	// Marks of lines. Neither blank lines nor comments get breakpoints.
	void set_line_as_breakpoint(int p_line, bool p_breakpoint);
	bool is_line_set_as_breakpoint(int p_line) const;
	void set_line_as_bookmark(int p_line, bool p_bookmark);
	bool is_line_set_as_bookmark(int p_line) const;
	void set_line_as_safe(int p_line, bool p_safe);
	bool is_line_set_as_safe(int p_line) const;
	Array get_breakpoints() const;
	void remove_breakpoints() { text.clear_marks(TextEditLines::MARK_BREAKPOINT); }
	void set_line_info_icon(int p_line, const Ref<Texture> &p_icon, const String &p_info);

	void set_hiding_enabled(bool p_enable);
	bool is_hiding_enabled() const { return hiding_enabled; }
	void set_line_as_hidden(int p_line, bool p_enable);
	bool is_line_hidden(int p_line) const;
	void unhide_all_lines();
	// What is indented more than the line, below it.
	bool can_fold(int p_line) const;
	bool is_folded(int p_line) const;
	void fold_line(int p_line);
	void unfold_line(int p_line);
	void toggle_fold_line(int p_line);
	void fold_all_lines();
	void set_wrap_enabled(bool p_enable) {
		text.set_wrap_enabled(p_enable);
		update();
	}
	bool is_wrap_enabled() const { return text.is_wrap_enabled(); }

	void set_v_scroll(double p_value);
	double get_v_scroll() const { return v_scroll.call<&VScrollBar::get_value>(); }
	void set_h_scroll(int p_value);
	int get_h_scroll() const { return int(h_scroll.call<&HScrollBar::get_value>()); }
	void set_smooth_scroll_enable(bool p_enable);
	bool is_smooth_scroll_enabled() const { return smooth_scrolling; }
	void set_v_scroll_speed(float p_speed) { v_scroll_speed = p_speed; }
	float get_v_scroll_speed() const { return v_scroll_speed; }

	void set_syntax_coloring(bool p_enable) { _set_switch(syntax_coloring, p_enable); }
	bool is_syntax_coloring_enabled() const { return syntax_coloring; }
	void add_keyword_color(const String &p_keyword, const Color &p_color);
	bool has_keyword_color(const String &p_keyword) const { return colors.has_keyword(p_keyword); }
	Color get_keyword_color(const String &p_keyword) const { return colors.get_keyword_color(p_keyword); }
	void add_color_region(const String &p_begin_key, const String &p_end_key, const Color &p_color, bool p_line_only = false);
	void clear_colors();

	void set_readonly(bool p_enable);
	bool is_readonly() const { return readonly; }
	void set_selecting_enabled(bool p_enable);
	bool is_selecting_enabled() const { return selecting_enabled; }
	void set_shortcut_keys_enabled(bool p_enable);
	bool is_shortcut_keys_enabled() const { return shortcut_keys_enabled; }
	void set_context_menu_enabled(bool p_enable) { context_menu_enabled = p_enable; }
	bool is_context_menu_enabled() { return context_menu_enabled; }
	void set_virtual_keyboard_enabled(bool p_enable) { virtual_keyboard_enabled = p_enable; }
	bool is_virtual_keyboard_enabled() const { return virtual_keyboard_enabled; }
	void set_right_click_moves_caret(bool p_enable) { right_click_moves_caret = p_enable; }
	bool is_right_click_moving_caret() const { return right_click_moves_caret; }

	void cursor_set_blink_enabled(bool p_enable) { caret.set_enabled(this, p_enable); }
	bool cursor_get_blink_enabled() const { return caret.is_enabled(); }
	void cursor_set_blink_speed(float p_speed) { caret.set_speed(p_speed); }
	float cursor_get_blink_speed() const { return caret.get_speed(); }
	void cursor_set_block_mode(bool p_enable) { _set_switch(caret_block_mode, p_enable); }
	bool cursor_is_block_mode() const { return caret_block_mode; }

	void set_show_line_numbers(bool p_enable) { _set_switch(show_line_numbers, p_enable); }
	bool is_show_line_numbers_enabled() const { return show_line_numbers; }
	void set_draw_tabs(bool p_enable) { _set_switch(draw_tabs, p_enable); }
	bool is_drawing_tabs() const { return draw_tabs; }
	// From the next drawing on, like `set_override_selected_font_color`.
	void set_draw_spaces(bool p_enable) { draw_spaces = p_enable; }
	bool is_drawing_spaces() const { return draw_spaces; }
	void set_breakpoint_gutter_enabled(bool p_enable) { _set_switch(breakpoint_gutter, p_enable); }
	bool is_breakpoint_gutter_enabled() const { return breakpoint_gutter; }
	void set_draw_fold_gutter(bool p_enable) { _set_switch(fold_gutter, p_enable); }
	bool is_drawing_fold_gutter() const { return fold_gutter; }
	void set_highlight_current_line(bool p_enable) { _set_switch(highlight_current_line, p_enable); }
	bool is_highlight_current_line_enabled() const { return highlight_current_line; }
	void set_highlight_all_occurrences(bool p_enable) { _set_switch(highlight_all_occurrences, p_enable); }
	bool is_highlight_all_occurrences_enabled() const { return highlight_all_occurrences; }
	void set_override_selected_font_color(bool p_enable) { override_selected_font_color = p_enable; }
	bool is_overriding_selected_font_color() const { return override_selected_font_color; }
	void draw_minimap(bool p_draw) { _set_switch(minimap_draw, p_draw); }
	bool is_drawing_minimap() const { return minimap_draw; }
	void set_minimap_width(int p_width);
	int get_minimap_width() const { return minimap_width; }
};
