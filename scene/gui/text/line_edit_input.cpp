/*
 * Turns mouse, key, drop and menu input into changes of a line of text, its caret and its
 * selection. Events enter at `_gui_input`, which sorts them by kind; a key is offered to the
 * shortcuts, then to the editing keys, then to typing, until one of them takes it. What a left
 * press means is kept in `selection` and `clear_button_state`, and the motion, drag or release
 * that follows acts on those flags. Signals and popups reached from here may run code that frees
 * the control, so an `ObjectGuard` is asked before going on after them.
 */
#include "core/engine/os.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/line_edit.h"
#include "scene/gui/viewport_gui.h"

void LineEdit::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const ObjectGuard guard(this);
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->get_button_index() == BUTTON_RIGHT && button->is_pressed() && context_menu_enabled) {
			accept_event();
			// Whoever has the focus when the menu opens gets it back when it closes.
			grab_focus();
			if (guard) {
				_open_menu(button->get_position());
			}
			if (guard) {
				grab_focus();
			}
		} else if (button->get_button_index() == BUTTON_LEFT) {
			caret.restart(this);
			button->is_pressed() ? _press(*button) : _release(*button);
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		_move(*motion);
	} else if (const InputEventKey *key = cast_to<InputEventKey>(p_event.ptr())) {
		if (!key->is_pressed()) {
			return;
		}
		// Keys known to `_handle_shortcut` count as taken even when read-only text leaves them
		// without effect, so they don't get as far as `_handle_key`. With shortcuts disabled they
		// do, and `_type` then drops them because Control is held.
		if (key->get_command() && shortcut_keys_enabled && _handle_shortcut(*key)) {
			if (guard) {
				accept_event();
			}
			return;
		}
		caret.restart(this);
		if (key->get_metakey()) {
			return;
		}
		const bool is_handled = _handle_key(*key);
		if (guard && is_handled) {
			accept_event();
			update();
		} else if (guard) {
			_type(*key);
		}
	}
}

void LineEdit::_press(const InputEventMouseButton &p_event) {
	accept_event();
	update();
	if (_shows_clear_button() && _is_over_clear_button(p_event.get_position())) {
		clear_button_state = { true, true };
		return;
	}
	const bool shift = p_event.get_shift();
	if (shift) {
		_begin_shift_selection(true);
	}
	_place_cursor_at(p_event.get_position().x);
	if (shift) {
		_fill_selection_to_cursor();
		selection.extending = true;
		return;
	}
	if (p_event.is_doubleclick() && selecting_enabled) {
		select_all();
		selection.double_click = true;
	}
	// With 2 to 5 selected, a press at 4 keeps the selection so that it can be dragged; both ends
	// count as inside. A press at 7 drops it and makes 7 the anchor of a new one, which `_move`
	// extends.
	selection.drag_pending = selection.active && selection.begin <= cursor_position && cursor_position <= selection.end;
	if (!selection.drag_pending) {
		deselect();
		selection.anchor = cursor_position;
		selection.extending = true;
	}
}

void LineEdit::_release(const InputEventMouseButton &p_event) {
	update();
	const bool was_attempted = std::exchange(clear_button_state.press_attempt, false);
	if (_shows_clear_button() && was_attempted && clear_button_state.pressing_inside && _is_over_clear_button(p_event.get_position()) &&
			!ViewportGUI::is_taking_mouse()) {
		clear();
		return;
	}
	// A click into the selection that dragged nothing.
	if (!selection.extending && !selection.double_click) {
		// `double_click` spares the text that the second press of a double click has just
		// selected.
		deselect();
	}
	selection.extending = false;
	selection.double_click = false;
	_request_virtual_keyboard();
}

void LineEdit::_move(const InputEventMouseMotion &p_event) {
	if (_shows_clear_button()) {
		const bool is_inside = clear_button_state.press_attempt && _is_over_clear_button(p_event.get_position());
		if (clear_button_state.pressing_inside != is_inside) {
			clear_button_state.pressing_inside = is_inside;
			update();
		}
	}
	if (p_event.get_button_mask() & BUTTON_MASK_LEFT && selection.extending) {
		_place_cursor_at(p_event.get_position().x);
		_fill_selection_to_cursor();
	}
}

// Keys that do something together with Control. Returns whether the key is one.
bool LineEdit::_handle_shortcut(const InputEventKey &p_event) {
	switch (p_event.get_scancode()) {
		case KEY_A:
			if (selecting_enabled && !text.empty()) {
				select(0, text.length());
			}
			return true;
		case KEY_C: copy_selection(); return true;
		case KEY_X:
			if (editable) {
				cut_selection();
			}
			return true;
		case KEY_V:
		case KEY_Y:
			if (editable) {
				paste_clipboard();
			}
			return true;
		case KEY_Z:
			if (editable) {
				p_event.get_shift() ? redo() : undo();
			}
			return true;
		// All after the caret, and all before it.
		case KEY_K:
		case KEY_U:
			if (editable) {
				const bool keeps_begin = p_event.get_scancode() == KEY_K;
				// The selection's positions belong to the old text, so it goes before the text is
				// cut. With the caret at 5 in "hello world", K leaves "hello" and the caret at its
				// end; U leaves " world", which starts where the caret was, so the caret has to go
				// to 0.
				deselect();
				text = keeps_begin ? text.substr(0, cursor_position) : text.substr(cursor_position);
				_update_widths();
				if (!keeps_begin) {
					set_cursor_position(0);
				}
				update();
				_text_changed();
			}
			return true;
	}
	return false;
}

// Blanks and symbols next to the caret, and the word behind them.
int LineEdit::_find_word_edge(int p_direction) const {
	// Crosses symbols until it meets a word, then stops at the first symbol after that word. In
	// "ab, cd", going left from 4 passes the blank, the comma and "ab" and gives 0; going right
	// from 0 stops at 2. At either end of the text the caret's own position comes back.
	int at = cursor_position;
	bool is_in_word = false;
	while (p_direction < 0 ? at > 0 : at < text.length()) {
		const bool is_of_word = !is_symbol(text[p_direction < 0 ? at - 1 : at]);
		if (is_in_word && !is_of_word) {
			break;
		}
		is_in_word = is_of_word;
		at += p_direction;
	}
	return at;
}

// Keys that edit and move. What is left may be text, or something for the focus.
bool LineEdit::_handle_key(const InputEventKey &p_event) {
	const bool shift = p_event.get_shift();
	const bool alt = p_event.get_alt();
	const bool command = p_event.get_command();
	// Left at the start passes -1 and Right at the end passes the length plus 1, so keeping the
	// caret inside the text is left to `set_cursor_position`.
	const auto move_to = [&](int p_position) {
		_begin_shift_selection(shift);
		set_cursor_position(p_position);
		_end_shift_selection(shift);
	};
	uint32_t key = p_event.get_scancode();
	// The keypad's digits move when they type nothing.
	const struct {
		uint32_t digit, key;
	} keypad[] = { { KEY_KP_4, KEY_LEFT }, { KEY_KP_6, KEY_RIGHT }, { KEY_KP_7, KEY_HOME }, { KEY_KP_1, KEY_END } };
	for (const auto &entry : keypad) {
		if (key == entry.digit && p_event.get_unicode() == 0) {
			key = entry.key;
			break;
		}
	}
	switch (key) {
		case KEY_ENTER:
		case KEY_KP_ENTER: {
			const ObjectGuard guard(this);
			const String typed = text;
			_before_text_entered();
			if (guard) {
				emit_signal("text_entered"_name, typed);
			}
			if (guard) {
				_hide_virtual_keyboard();
			}
			return true;
		}
		case KEY_BACKSPACE:
			if (!editable) {
				return true;
			}
			if (selection.active) {
				_delete_selection();
			} else if (alt) {
				return false;
			} else if (command) {
				const int start = _find_word_edge(-1);
				delete_text(start, cursor_position);
				set_cursor_position(start);
			} else {
				delete_char_at_cursor();
			}
			return true;
		case KEY_DELETE:
			if (!editable) {
				return true;
			}
			// Tested ahead of the plain selection, which would otherwise be deleted instead of
			// cut.
			if (shift && !command && !alt) {
				cut_selection();
			} else if (selection.active) {
				_delete_selection();
			} else if (cursor_position == text.length()) {
				return true;
			} else if (alt) {
				return false;
			} else if (command) {
				delete_text(cursor_position, _find_word_edge(1));
			} else {
				// Deletes forward by stepping over the character and then doing what Backspace
				// does. The test for the end of the text above makes sure that there is one to
				// step over.
				set_cursor_position(cursor_position + 1);
				delete_char_at_cursor();
			}
			return true;
		case KEY_LEFT:
			if (alt) {
				return false;
			}
			move_to(command ? _find_word_edge(-1) : cursor_position - 1);
			return true;
		case KEY_RIGHT:
			if (alt) {
				_begin_shift_selection(shift);
				return false;
			}
			move_to(command ? _find_word_edge(1) : cursor_position + 1);
			return true;
		case KEY_HOME: move_to(0); return true;
		case KEY_END: move_to(text.length()); return true;
		case KEY_UP:
		case KEY_DOWN: {
			// From the end the focus moves on.
			const int former = cursor_position;
			// Up with the caret at 0, or Down with it at the end, moves nothing and returns false,
			// which leaves the event unaccepted.
			move_to(key == KEY_UP ? 0 : text.length());
			return cursor_position != former;
		}
		case KEY_MENU:
			if (context_menu_enabled) {
				const Ref<Font> font = get_font("font"_name);
				const float height = font.is_valid() ? font->get_height() : 0;
				const ObjectGuard guard(this);
				// The height is the lower edge of a row of text centred in the control: a font
				// height of 14 in a control of 30 gives 22.
				_open_menu(Point2(_get_cursor_x(), (height + get_size().y) / 2));
				PopupMenu *popup = guard ? menu.get() : nullptr;
				if (popup && popup->is_inside_tree()) {
					popup->grab_focus();
				}
			}
			return true;
	}
	return false;
}

void LineEdit::_type(const InputEventKey &p_event) {
	if (p_event.get_command()) {
		update();
		return;
	}
	// Codes below the blank are control characters. Delete is named because its character, 127,
	// would pass that test.
	if (p_event.get_unicode() < ' ' || p_event.get_scancode() == KEY_DELETE) {
		return;
	}
	update();
	if (!editable) {
		return;
	}
	accept_event();
	_delete_selection();
	// Measured after the selection is gone, so the comparison below tells only whether the
	// character went in. From "abcd" with "bc" selected it is 2, and 3 after typing.
	const int length = text.length();
	const ObjectGuard guard(this);
	append_at_cursor(String::chr(CharType(p_event.get_unicode())));
	if (guard && text.length() != length) {
		_text_changed();
	}
}

void LineEdit::_place_cursor_at(float p_x) {
	const Ref<Font> font = get_font("font"_name);
	// `x` runs along the right edges of the characters, from the first one scrolled into view. If
	// they begin at 10 and are 8 wide, a point at 20 is past 18 but before 26, so the caret goes
	// before the second one. A point left of the text gives `scroll_offset`.
	int x = _get_text_begin(text_width);
	int at = scroll_offset;
	while (at < text.length()) {
		x += font.is_valid() ? _get_char_width(font, at) : 0;
		if (p_x < x) {
			break;
		}
		++at;
	}
	set_cursor_position(at);
}

int LineEdit::_get_cursor_x() const {
	const Ref<Font> font = get_font("font"_name);
	int x = _get_text_begin(text_width);
	for (int i = scroll_offset; i < cursor_position && font.is_valid(); ++i) {
		x += _get_char_width(font, i);
	}
	return x;
}

bool LineEdit::_is_over_clear_button(const Point2 &p_position) const {
	if (!clear_button_enabled || !has_point(p_position)) {
		return false;
	}
	const Ref<StyleBox> box = get_stylebox("normal"_name);
	const int offset = box.is_valid() ? to_pixels(box->get_offset().x) : 0;
	// The button reaches to the right edge of the control, margin included: with a width of 200, a
	// picture of 16 and an offset of 4 it is everything right of 180.
	return p_position.x > get_size().x - get_picture_size(get_icon("clear"_name)).x - offset;
}

Control::CursorShape LineEdit::get_cursor_shape(const Point2 &p_position) const {
	return _shows_clear_button() && _is_over_clear_button(p_position) ? CURSOR_ARROW : Control::get_cursor_shape(p_position);
}

Variant LineEdit::get_drag_data(const Point2 &p_position) {
	// Secrets stay here, as they do when copied.
	if (!selection.drag_pending || !selection.active || secret) {
		return Control::get_drag_data(p_position);
	}
	const String dragged = _get_selected_text();
	set_drag_preview(memnew(Label(dragged)));
	return dragged;
}

bool LineEdit::can_drop_data(const Point2 &p_position, const Variant &p_data) const {
	return Control::can_drop_data(p_position, p_data) || (editable && p_data.get_type() == Variant::STRING);
}

void LineEdit::drop_data(const Point2 &p_position, const Variant &p_data) {
	const ObjectGuard guard(this);
	Control::drop_data(p_position, p_data);
	if (!guard || !editable || p_data.get_type() != Variant::STRING) {
		return;
	}
	// The dropped text takes the place of the selected one, which it may be itself.
	const String dropped = p_data;
	const int begin = selection.begin;
	const int removed = selection.active ? selection.end - begin : 0;
	// Asked before the text is touched, and told how many characters will make room, so a refused
	// drop doesn't cost the selected text.
	if (_refuse_text(dropped, removed)) {
		return;
	}
	_place_cursor_at(p_position.x);
	// Removing the selection shifts a caret behind it. In "abcdef" with "bc" selected and a drop
	// at 5, this is 5 - 2 = 3, which gives "adebcf". A caret in front of the selection stays, and
	// one inside falls back to its start.
	const int place = cursor_position - CLAMP(cursor_position - begin, 0, removed);
	text.erase(begin, removed);
	cursor_position = place;
	append_at_cursor(dropped);
	selection.begin = cursor_position - dropped.length();
	selection.end = cursor_position;
	selection.active = selection.active && !dropped.empty();
	_queue_text_changed();
}

void LineEdit::_request_virtual_keyboard() {
	if (OS::get_singleton()->has_virtual_keyboard() && virtual_keyboard_enabled) {
		OS::get_singleton()->show_virtual_keyboard(text, get_global_rect());
	}
}

void LineEdit::_hide_virtual_keyboard() {
	if (OS::get_singleton()->has_virtual_keyboard() && virtual_keyboard_enabled) {
		OS::get_singleton()->hide_virtual_keyboard();
	}
}

void LineEdit::_open_menu(const Point2 &p_position) {
	if (PopupMenu *popup = menu.get()) {
		popup->open_for(this, p_position);
	}
}

void LineEdit::_rebuild_context_menu() {
	PopupMenu *popup = menu.get();
	if (!popup) {
		return;
	}
	const auto add = [&](const char *p_text, MenuItems p_id, uint32_t p_key) {
		// A key of 0 stands for an entry without a shortcut. The keys given below must agree with
		// `_handle_shortcut`, which acts on them.
		popup->add_item(p_text, p_id, shortcut_keys_enabled && p_key ? KEY_MASK_CMD | p_key : 0);
	};
	popup->clear();
	if (editable) {
		add("Cut", MENU_CUT, KEY_X);
	}
	add("Copy", MENU_COPY, KEY_C);
	if (editable) {
		add("Paste", MENU_PASTE, KEY_V);
	}
	popup->add_separator();
	if (selecting_enabled) {
		add("Select All", MENU_SELECT_ALL, KEY_A);
	}
	if (editable) {
		add("Clear", MENU_CLEAR, 0);
		popup->add_separator();
		add("Undo", MENU_UNDO, KEY_Z);
		add("Redo", MENU_REDO, uint32_t(KEY_MASK_SHIFT) | KEY_Z);
	}
}

void LineEdit::menu_option(int p_option) {
	if (p_option == MENU_COPY) {
		copy_selection();
	} else if (p_option == MENU_SELECT_ALL) {
		select_all();
	} else if (editable) {
		// `editable` is tested again here, since the menu may have been built before the text
		// became read-only.
		switch (p_option) {
			case MENU_CUT: cut_selection(); break;
			case MENU_PASTE: paste_clipboard(); break;
			case MENU_CLEAR: clear(); break;
			case MENU_UNDO: undo(); break;
			case MENU_REDO: redo(); break;
		}
	}
}
