#include "scene/gui/text/line_edit.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"

LineEdit::LineEdit() {
	_push_step();
	set_focus_mode(FOCUS_ALL);
	set_default_cursor_shape(CURSOR_IBEAM);
	set_mouse_filter(MOUSE_FILTER_STOP);

	caret.create_timer(this, "_toggle_draw_caret"_name);

	PopupMenu *popup = memnew(PopupMenu);
	add_child(popup);
	menu = ChildPart<PopupMenu>(popup);
	_rebuild_context_menu();
	popup->connect("id_pressed"_name, this, "menu_option"_name);
}

void LineEdit::_emit_text_changed() {
	const ObjectGuard guard(this);
	emit_signal("text_changed"_name, text);
	if (guard) {
		text_change_pending = false;
	}
}

void LineEdit::_text_changed() {
	const ObjectGuard guard(this);
	if (expand_to_text_length) {
		minimum_size_changed();
	}
	_emit_text_changed();
	if (guard) {
		_push_step();
	}
}

void LineEdit::_queue_text_changed() {
	if (!text_change_pending && is_inside_tree()) {
		text_change_pending = true;
		MessageQueue::get_singleton()->push_call(this, "_text_changed"_name);
	}
}

void LineEdit::_show_step(const TextHistory::View *p_view) {
	if (!p_view) {
		return;
	}
	text = history.get_text();
	scroll_offset = p_view->scroll_offset;
	_update_widths();
	_clip_selection();
	set_cursor_position(p_view->cursor_position);
	if (expand_to_text_length) {
		minimum_size_changed();
	}
	_emit_text_changed();
}

void LineEdit::undo() { _show_step(history.undo()); }
void LineEdit::redo() { _show_step(history.redo()); }

// What was there becomes the first step of a new history.
void LineEdit::_reset_text() {
	deselect();
	history.clear();
	_push_step();
	text = "";
	text_width = 0;
	cursor_position = 0;
	scroll_offset = 0;
}

void LineEdit::set_text(const String &p_text) {
	// The text may be the field's own.
	const String new_text = p_text;
	const ObjectGuard guard(this);
	_reset_text();
	append_at_cursor(new_text);
	if (!guard) {
		return;
	}
	// A refused text leaves the old one to be brought back.
	if (text == new_text) {
		history.clear();
		_push_step();
	}
	if (expand_to_text_length) {
		minimum_size_changed();
	}
	update();
	cursor_position = 0;
	scroll_offset = 0;
}

void LineEdit::clear() {
	const ObjectGuard guard(this);
	_reset_text();
	_text_changed();
	if (guard && has_focus()) {
		_request_virtual_keyboard();
	}
}

// Tells whoever listens that the text would get too long.
bool LineEdit::_refuse_text(const String &p_added, int p_removed) {
	if (max_length <= 0 || text.length() - p_removed + p_added.length() <= max_length) {
		return false;
	}
	emit_signal("text_change_rejected"_name);
	return true;
}

void LineEdit::append_at_cursor(const String &p_text) {
	if (_refuse_text(p_text, 0)) {
		return;
	}
	const int added = p_text.length();
	text = text.substr(0, cursor_position) + p_text + text.substr(cursor_position);
	_update_widths();
	set_cursor_position(cursor_position + added);
}

void LineEdit::delete_char_at_cursor() {
	if (text.empty() || cursor_position == 0) {
		return;
	}
	text.erase(cursor_position - 1, 1);
	_update_widths();
	_clip_selection();
	set_cursor_position(cursor_position - 1);
	if (align == ALIGN_CENTER || align == ALIGN_RIGHT) {
		scroll_offset = CLAMP(scroll_offset - 1, 0, MAX(text.length() - 1, 0));
	}
	_text_changed();
}

void LineEdit::delete_text(int p_from_column, int p_to_column) {
	FAIL_IF(p_from_column < 0 || p_from_column > p_to_column || p_to_column > text.length(),
			vformat("Positional parameters (from: %d, to: %d) are inverted or outside the text length (%d).", p_from_column, p_to_column,
					text.length()));
	const int count = p_to_column - p_from_column;
	text.erase(p_from_column, count);
	_update_widths();
	_clip_selection();
	cursor_position = MIN(cursor_position - CLAMP(cursor_position - p_from_column, 0, count), text.length());
	scroll_offset = MIN(scroll_offset, cursor_position);
	if (align == ALIGN_CENTER || align == ALIGN_RIGHT) {
		scroll_offset = CLAMP(scroll_offset - count, 0, MAX(text.length() - 1, 0));
	}
	_queue_text_changed();
}

int LineEdit::_get_char_width(const Ref<Font> &p_font, int p_at) const {
	const CharType next = p_at + 1 < text.length() ? _get_shown_char(p_at + 1) : CharType(0);
	return to_pixels(p_font->get_char_size(_get_shown_char(p_at), next).x);
}

void LineEdit::_update_widths() {
	text_width = 0;
	placeholder_width = 0;
	const Ref<Font> font = get_font("font"_name);
	if (font.is_null()) {
		return;
	}
	for (int i = 0; i < text.length(); ++i) {
		text_width += _get_char_width(font, i);
	}
	for (int i = 0; i < translated_placeholder.length(); ++i) {
		placeholder_width += to_pixels(font->get_char_size(translated_placeholder[i], translated_placeholder[i + 1]).x);
	}
}

// Keeps the caret in view, with one character before it.
void LineEdit::set_cursor_position(int p_position) {
	cursor_position = CLAMP(p_position, 0, text.length());
	if (!is_inside_tree()) {
		scroll_offset = cursor_position;
		return;
	}
	update();
	if (cursor_position <= scroll_offset) {
		scroll_offset = MAX(cursor_position - 1, 0);
		return;
	}
	int room = to_pixels(get_size().x - get_box_size(get_stylebox("normal"_name)).x);
	room -= to_pixels(get_picture_size(_get_shown_icon()).x);
	const Ref<Font> font = get_font("font"_name);
	if (room < 0 || font.is_null()) {
		return;
	}
	int width = 0;
	int first = scroll_offset;
	for (int i = cursor_position; i >= scroll_offset; --i) {
		if (i < text.length()) {
			width += _get_char_width(font, i);
		}
		if (width > room) {
			break;
		}
		first = i;
	}
	scroll_offset = first;
}

void LineEdit::_clip_selection() {
	selection.begin = MIN(selection.begin, text.length());
	selection.end = MIN(selection.end, text.length());
	selection.anchor = MIN(selection.anchor, text.length());
	selection.active = selection.active && selection.begin < selection.end;
}

void LineEdit::_select_range(int p_begin, int p_end) {
	selection.begin = p_begin;
	selection.end = p_end;
	selection.active = true;
	update();
}

void LineEdit::select(int p_from, int p_to) {
	if (!selecting_enabled) {
		return;
	}
	if (p_from == 0 && p_to == 0) {
		deselect();
		return;
	}
	const int length = text.length();
	const int from = CLAMP(p_from, 0, length);
	const int to = p_to < 0 || p_to > length ? length : p_to;
	if (from < to) {
		_select_range(from, to);
		selection.extending = false;
		selection.double_click = false;
	}
}

void LineEdit::select_all() {
	if (selecting_enabled && !text.empty()) {
		_select_range(0, text.length());
	}
}

void LineEdit::deselect() {
	const bool is_drag_pending = selection.drag_pending;
	selection = Selection();
	selection.drag_pending = is_drag_pending;
	update();
}

void LineEdit::_delete_selection() {
	if (selection.active) {
		delete_text(selection.begin, selection.end);
	}
	deselect();
}

void LineEdit::_fill_selection_to_cursor() {
	if (selecting_enabled) {
		selection.begin = MIN(cursor_position, selection.anchor);
		selection.end = MAX(cursor_position, selection.anchor);
		selection.active = selection.begin != selection.end;
	}
}

// Around a move of the caret: with Shift the selection follows it.
void LineEdit::_begin_shift_selection(bool p_shift) {
	if (!p_shift) {
		deselect();
	} else if (!selection.active) {
		selection.anchor = cursor_position;
	}
}

void LineEdit::_end_shift_selection(bool p_shift) {
	if (p_shift) {
		_fill_selection_to_cursor();
	}
}

void LineEdit::copy_selection() const {
	if (selection.active && !secret) {
		OS::get_singleton()->set_clipboard(_get_selected_text());
	}
}

void LineEdit::cut_selection() {
	if (selection.active && !secret) {
		copy_selection();
		_delete_selection();
	}
}

void LineEdit::paste_clipboard() {
	const String clipboard = OS::get_singleton()->get_clipboard();
	String pasted;
	for (int i = 0; i < clipboard.length(); ++i) {
		if (clipboard[i] >= ' ') {
			pasted += clipboard[i];
		}
	}
	if (pasted.empty() || _refuse_text(pasted, selection.active ? selection.end - selection.begin : 0)) {
		return;
	}
	if (selection.active) {
		_delete_selection();
	}
	append_at_cursor(pasted);
	_queue_text_changed();
}

void LineEdit::set_max_length(int p_max_length) {
	FAIL_IF(p_max_length < 0);
	max_length = p_max_length;
	set_text(text);
}

void LineEdit::set_secret(bool p_enabled) {
	secret = p_enabled;
	_update_widths();
	update();
}

void LineEdit::set_secret_character(const String &p_string) {
	FAIL_IF(p_string.length() != 1,
			"Secret character must be exactly one character long (" + itos(p_string.length()) + " characters given).");
	secret_character = p_string;
	_update_widths();
	update();
}

void LineEdit::set_placeholder(const String &p_text) {
	placeholder = p_text;
	translated_placeholder = tr(p_text);
	_update_widths();
	update();
}

void LineEdit::set_placeholder_alpha(float p_alpha) {
	placeholder_alpha = p_alpha;
	update();
}

void LineEdit::set_expand_to_text_length(bool p_enabled) {
	expand_to_text_length = p_enabled;
	minimum_size_changed();
	scroll_offset = 0;
}

void LineEdit::set_editable(bool p_enabled) {
	if (editable == p_enabled) {
		return;
	}
	editable = p_enabled;
	_rebuild_context_menu();
	minimum_size_changed();
	update();
}

void LineEdit::set_selecting_enabled(bool p_enable) {
	selecting_enabled = p_enable;
	if (!p_enable) {
		deselect();
	}
	_rebuild_context_menu();
}

void LineEdit::set_shortcut_keys_enabled(bool p_enable) {
	shortcut_keys_enabled = p_enable;
	_rebuild_context_menu();
}

void LineEdit::set_align(Align p_align) {
	FAIL_INDEX((int)p_align, 4);
	align = p_align;
	update();
}

void LineEdit::set_clear_button_enabled(bool p_enable) {
	if (clear_button_enabled != p_enable) {
		clear_button_enabled = p_enable;
		minimum_size_changed();
		update();
	}
}

void LineEdit::set_right_icon(const Ref<Texture> &p_icon) {
	if (right_icon != p_icon) {
		right_icon = p_icon;
		minimum_size_changed();
		update();
	}
}

void LineEdit::_bind_methods() {
	ClassDB::bind_method({ "_text_changed" }, &LineEdit::_text_changed);
	ClassDB::bind_method({ "_toggle_draw_caret" }, &LineEdit::_toggle_draw_caret);
	ClassDB::bind_method({ "_editor_settings_changed" }, &LineEdit::_editor_settings_changed);
	ClassDB::bind_method({ "set_align", "align" }, &LineEdit::set_align);
	ClassDB::bind_method({ "get_align" }, &LineEdit::get_align);
	ClassDB::bind_method({ "_gui_input" }, &LineEdit::_gui_input);
	ClassDB::bind_method({ "clear" }, &LineEdit::clear);
	ClassDB::bind_method({ "select", "from", "to" }, &LineEdit::select, 0, -1);
	ClassDB::bind_method({ "select_all" }, &LineEdit::select_all);
	ClassDB::bind_method({ "deselect" }, &LineEdit::deselect);
	ClassDB::bind_method({ "set_text", "text" }, &LineEdit::set_text);
	ClassDB::bind_method({ "get_text" }, &LineEdit::get_text);
	ClassDB::bind_method({ "set_placeholder", "text" }, &LineEdit::set_placeholder);
	ClassDB::bind_method({ "get_placeholder" }, &LineEdit::get_placeholder);
	ClassDB::bind_method({ "set_placeholder_alpha", "alpha" }, &LineEdit::set_placeholder_alpha);
	ClassDB::bind_method({ "get_placeholder_alpha" }, &LineEdit::get_placeholder_alpha);
	ClassDB::bind_method({ "set_cursor_position", "position" }, &LineEdit::set_cursor_position);
	ClassDB::bind_method({ "get_cursor_position" }, &LineEdit::get_cursor_position);
	ClassDB::bind_method({ "get_scroll_offset" }, &LineEdit::get_scroll_offset);
	ClassDB::bind_method({ "set_expand_to_text_length", "enabled" }, &LineEdit::set_expand_to_text_length);
	ClassDB::bind_method({ "get_expand_to_text_length" }, &LineEdit::get_expand_to_text_length);
	ClassDB::bind_method({ "cursor_set_blink_enabled", "enabled" }, &LineEdit::cursor_set_blink_enabled);
	ClassDB::bind_method({ "cursor_get_blink_enabled" }, &LineEdit::cursor_get_blink_enabled);
	ClassDB::bind_method({ "cursor_set_blink_speed", "blink_speed" }, &LineEdit::cursor_set_blink_speed);
	ClassDB::bind_method({ "cursor_get_blink_speed" }, &LineEdit::cursor_get_blink_speed);
	ClassDB::bind_method({ "set_max_length", "chars" }, &LineEdit::set_max_length);
	ClassDB::bind_method({ "get_max_length" }, &LineEdit::get_max_length);
	ClassDB::bind_method({ "append_at_cursor", "text" }, &LineEdit::append_at_cursor);
	ClassDB::bind_method({ "delete_char_at_cursor" }, &LineEdit::delete_char_at_cursor);
	ClassDB::bind_method({ "delete_text", "from_column", "to_column" }, &LineEdit::delete_text);
	ClassDB::bind_method({ "set_editable", "enabled" }, &LineEdit::set_editable);
	ClassDB::bind_method({ "is_editable" }, &LineEdit::is_editable);
	ClassDB::bind_method({ "set_secret", "enabled" }, &LineEdit::set_secret);
	ClassDB::bind_method({ "is_secret" }, &LineEdit::is_secret);
	ClassDB::bind_method({ "set_secret_character", "character" }, &LineEdit::set_secret_character);
	ClassDB::bind_method({ "get_secret_character" }, &LineEdit::get_secret_character);
	ClassDB::bind_method({ "menu_option", "option" }, &LineEdit::menu_option);
	ClassDB::bind_method({ "get_menu" }, &LineEdit::get_menu);
	ClassDB::bind_method({ "set_context_menu_enabled", "enable" }, &LineEdit::set_context_menu_enabled);
	ClassDB::bind_method({ "is_context_menu_enabled" }, &LineEdit::is_context_menu_enabled);
	ClassDB::bind_method({ "set_virtual_keyboard_enabled", "enable" }, &LineEdit::set_virtual_keyboard_enabled);
	ClassDB::bind_method({ "is_virtual_keyboard_enabled" }, &LineEdit::is_virtual_keyboard_enabled);
	ClassDB::bind_method({ "set_clear_button_enabled", "enable" }, &LineEdit::set_clear_button_enabled);
	ClassDB::bind_method({ "is_clear_button_enabled" }, &LineEdit::is_clear_button_enabled);
	ClassDB::bind_method({ "set_shortcut_keys_enabled", "enable" }, &LineEdit::set_shortcut_keys_enabled);
	ClassDB::bind_method({ "is_shortcut_keys_enabled" }, &LineEdit::is_shortcut_keys_enabled);
	ClassDB::bind_method({ "set_selecting_enabled", "enable" }, &LineEdit::set_selecting_enabled);
	ClassDB::bind_method({ "is_selecting_enabled" }, &LineEdit::is_selecting_enabled);
	ClassDB::bind_method({ "set_right_icon", "icon" }, &LineEdit::set_right_icon);
	ClassDB::bind_method({ "get_right_icon" }, &LineEdit::get_right_icon);

	BIND_SIGNAL(MethodInfo("text_changed", PropertyInfo(Variant::STRING, "new_text")));
	BIND_SIGNAL(MethodInfo("text_change_rejected"));
	BIND_SIGNAL(MethodInfo("text_entered", PropertyInfo(Variant::STRING, "new_text")));

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
	BIND_ENUM_CONSTANT(ALIGN_FILL);
	BIND_ENUM_CONSTANT(MENU_CUT);
	BIND_ENUM_CONSTANT(MENU_COPY);
	BIND_ENUM_CONSTANT(MENU_PASTE);
	BIND_ENUM_CONSTANT(MENU_CLEAR);
	BIND_ENUM_CONSTANT(MENU_SELECT_ALL);
	BIND_ENUM_CONSTANT(MENU_UNDO);
	BIND_ENUM_CONSTANT(MENU_REDO);
	BIND_ENUM_CONSTANT(MENU_MAX);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "text"), "set_text", "get_text");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "align", PROPERTY_HINT_ENUM, "Left,Center,Right,Fill"), "set_align", "get_align");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_length"), "set_max_length", "get_max_length");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editable"), "set_editable", "is_editable");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "secret"), "set_secret", "is_secret");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "secret_character"), "set_secret_character", "get_secret_character");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "expand_to_text_length"), "set_expand_to_text_length", "get_expand_to_text_length");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "context_menu_enabled"), "set_context_menu_enabled", "is_context_menu_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "virtual_keyboard_enabled"), "set_virtual_keyboard_enabled", "is_virtual_keyboard_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "clear_button_enabled"), "set_clear_button_enabled", "is_clear_button_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "shortcut_keys_enabled"), "set_shortcut_keys_enabled", "is_shortcut_keys_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "selecting_enabled"), "set_selecting_enabled", "is_selecting_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "right_icon", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_right_icon", "get_right_icon");
	BIND_GROUP("Placeholder", "placeholder_");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "placeholder_text"), "set_placeholder", "get_placeholder");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "placeholder_alpha", PROPERTY_HINT_RANGE, "0,1,0.001"), "set_placeholder_alpha",
			"get_placeholder_alpha");
	BIND_GROUP("Caret", "caret_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "caret_blink"), "cursor_set_blink_enabled", "cursor_get_blink_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "caret_blink_speed", PROPERTY_HINT_RANGE, "0.1,10,0.01"), "cursor_set_blink_speed",
			"cursor_get_blink_speed");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "caret_position"), "set_cursor_position", "get_cursor_position");
}
