// A field for one line of text, with a caret, a selection, undo, a context menu and, for secrets, a character that hides all others.
//
// The text scrolls so that the caret stays in view: `scroll_offset` is the first character that is drawn. Widths are whole pixels.
//
// Typing emits "text_changed" at once, deleting a range and pasting with the next flush of the message queue. `set_text` tells nobody.
//
// Sources: line_edit.cpp (text, selection, history, binding), line_edit_input.cpp, line_edit_drawing.cpp.
#pragma once

#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/text/caret_blink.h"
#include "scene/gui/text/text_history.h"

class FontDrawer;
class InputEventKey;
class InputEventMouseButton;
class InputEventMouseMotion;

class LineEdit : public Control {
	OBJECT_CLASS(LineEdit, Control);

public:
	enum Align : int {
		ALIGN_LEFT,
		ALIGN_CENTER,
		ALIGN_RIGHT,
		ALIGN_FILL,
	};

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

private:
	struct Selection {
		// Up to `end`, without it.
		int begin = 0;
		int end = 0;
		// Where the selection started; the other end follows the caret.
		int anchor = 0;
		bool active = false;
		// By the mouse or with Shift.
		bool extending = false;
		bool double_click = false;
		// The press was inside: moving the mouse drags the text away.
		bool drag_pending = false;
	};

	// What drawing needs for each character.
	struct Pen;

	Align align = ALIGN_LEFT;
	bool editable = true;
	bool secret = false;
	// A call of `_text_changed` is on its way.
	bool text_change_pending = false;
	String text;
	String placeholder;
	String translated_placeholder;
	String secret_character = "*";
	float placeholder_alpha = 0.6f;
	// What an input method is putting together, and which part of it is selected: begin and length.
	String ime_text;
	Vector2 ime_selection;
	bool selecting_enabled = true;
	bool context_menu_enabled = true;
	ChildPart<PopupMenu> menu;
	// Characters before the caret.
	int cursor_position = 0;
	int scroll_offset = 0;
	// 0 for no limit.
	int max_length = 0;
	int text_width = 0;
	int placeholder_width = 0;
	bool clear_button_enabled = false;
	bool shortcut_keys_enabled = true;
	bool virtual_keyboard_enabled = true;
	Ref<Texture> right_icon;
	Selection selection;
	TextHistory history;
	struct ClearButton {
		// The pointer's button went down over it and is still held.
		bool press_attempt = false;
		// The pointer is still over the button.
		bool pressing_inside = false;
	} clear_button_state;
	CaretBlink caret;
	bool expand_to_text_length = false;

	void _push_step() { history.push(text, { cursor_position, scroll_offset }); }
	void _text_changed();
	void _emit_text_changed();
	void _queue_text_changed();
	void _show_step(const TextHistory::View *p_view);
	void _reset_text();
	bool _refuse_text(const String &p_added, int p_removed);
	void _clip_selection();
	void _update_widths();
	void _delete_selection();
	void _fill_selection_to_cursor();
	void _begin_shift_selection(bool p_shift);
	void _end_shift_selection(bool p_shift);
	void _select_range(int p_begin, int p_end);
	String _get_selected_text() const { return text.substr(selection.begin, selection.end - selection.begin); }

	// Letters as they are shown.
	CharType _get_shown_char(int p_at) const { return secret ? secret_character[0] : text[p_at]; }
	int _get_char_width(const Ref<Font> &p_font, int p_at) const;
	bool _shows_clear_button() const { return !text.empty() && editable && clear_button_enabled; }
	Ref<Texture> _get_shown_icon() const;
	Ref<StyleBox> _get_shown_box() const;
	int _get_text_begin(int p_text_width) const;
	int _get_cursor_x() const;

	void _press(const InputEventMouseButton &p_event);
	void _release(const InputEventMouseButton &p_event);
	void _move(const InputEventMouseMotion &p_event);
	bool _handle_shortcut(const InputEventKey &p_event);
	bool _handle_key(const InputEventKey &p_event);
	void _type(const InputEventKey &p_event);
	void _place_cursor_at(float p_x);
	int _find_word_edge(int p_direction) const;
	bool _is_over_clear_button(const Point2 &p_position) const;
	void _open_menu(const Point2 &p_position);
	void _rebuild_context_menu();
	void _request_virtual_keyboard();
	void _hide_virtual_keyboard();

	void _draw();
	void _draw_text(Pen &r_pen, const String &p_shown, const Color &p_color, bool p_is_placeholder);
	void _draw_composition(Pen &r_pen, const Color &p_color);
	void _toggle_draw_caret() { caret.toggle(this); }
	void _focus_changed(bool p_has_focus);
	// For editors that share their settings with their fields.
	void _editor_settings_changed() {}

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

	// May change the text; "text_entered" then still tells what was typed.
	virtual void _before_text_entered() {}

public:
	LineEdit();

	Size2 get_minimum_size() const override;
	CursorShape get_cursor_shape(const Point2 &p_position = Point2()) const override;
	Variant get_drag_data(const Point2 &p_position) override;
	bool can_drop_data(const Point2 &p_position, const Variant &p_data) const override;
	void drop_data(const Point2 &p_position, const Variant &p_data) override;

	void set_align(Align p_align);
	Align get_align() const { return align; }
	void set_text(const String &p_text);
	String get_text() const { return text; }
	// What would make the text too long is refused as a whole.
	void append_at_cursor(const String &p_text);
	void delete_char_at_cursor();
	void delete_text(int p_from_column, int p_to_column);
	// Can be undone, unlike `set_text`.
	void clear();
	void undo();
	void redo();
	void cut_selection();
	void copy_selection() const;
	void paste_clipboard();
	void menu_option(int p_option);
	PopupMenu *get_menu() const { return menu.get(); }

	// Up to `p_to`, which is the end of the text when it is negative.
	void select(int p_from = 0, int p_to = -1);
	void select_all();
	void deselect();
	void set_cursor_position(int p_position);
	int get_cursor_position() const { return cursor_position; }
	int get_scroll_offset() const { return scroll_offset; }

	void set_placeholder(const String &p_text);
	String get_placeholder() const { return placeholder; }
	void set_placeholder_alpha(float p_alpha);
	float get_placeholder_alpha() const { return placeholder_alpha; }
	void set_max_length(int p_max_length);
	int get_max_length() const { return max_length; }
	void set_editable(bool p_enabled);
	bool is_editable() const { return editable; }
	void set_secret(bool p_enabled);
	bool is_secret() const { return secret; }
	void set_secret_character(const String &p_string);
	String get_secret_character() const { return secret_character; }
	void set_expand_to_text_length(bool p_enabled);
	bool get_expand_to_text_length() const { return expand_to_text_length; }
	void set_context_menu_enabled(bool p_enable) { context_menu_enabled = p_enable; }
	bool is_context_menu_enabled() { return context_menu_enabled; }
	void set_virtual_keyboard_enabled(bool p_enable) { virtual_keyboard_enabled = p_enable; }
	bool is_virtual_keyboard_enabled() const { return virtual_keyboard_enabled; }
	void set_clear_button_enabled(bool p_enable);
	bool is_clear_button_enabled() const { return clear_button_enabled; }
	void set_shortcut_keys_enabled(bool p_enable);
	bool is_shortcut_keys_enabled() const { return shortcut_keys_enabled; }
	void set_selecting_enabled(bool p_enable);
	bool is_selecting_enabled() const { return selecting_enabled; }
	// At the right end, unless the button that clears the text is there.
	void set_right_icon(const Ref<Texture> &p_icon);
	Ref<Texture> get_right_icon() { return right_icon; }

	void cursor_set_blink_enabled(bool p_enabled) { caret.set_enabled(this, p_enabled); }
	bool cursor_get_blink_enabled() const { return caret.is_enabled(); }
	// In seconds.
	void cursor_set_blink_speed(float p_speed) { caret.set_speed(p_speed); }
	float cursor_get_blink_speed() const { return caret.get_speed(); }
};
