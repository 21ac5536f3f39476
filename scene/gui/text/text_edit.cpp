/*
 * Builds the text editor's child controls and ties its settings, theme, focus and context menu to
 * the parts that do the work. The lines and their marks are kept in `text`, the syntax coloring in
 * `colors`, and looked-up theme values in `cache`, which has to be refreshed before anything is
 * measured with a new font. Notifications drive the rest: entering the tree, a new theme or a new
 * size leads to _update_wrap_at, while drawing, smooth scrolling and the caret are passed on.
 * Setters store their value and ask for a redraw or rebuild the menu.
 */
#include "scene/gui/text/text_edit.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/input/keyboard.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/input_method.h"

// Read by each editor when it is made.
static Variant define_undo_limit() { return global_def_hidden("gui/common/text_edit_undo_stack_max_size", 2, 1024); }
static Variant define_idle_time() { return global_def_hidden("gui/timers/text_edit_idle_detect_sec", 2, 3); }

void TextEdit::_define_settings() {
	// Both settings are defined first, so that they exist when the editor hints are attached to
	// them.
	define_idle_time();
	define_undo_limit();
	const PropertyInfo infos[] = {
		PropertyInfo(Variant::REAL, "gui/timers/text_edit_idle_detect_sec", PROPERTY_HINT_RANGE, "0,10,0.01,or_greater"),
		PropertyInfo(Variant::INT, "gui/common/text_edit_undo_stack_max_size", PROPERTY_HINT_RANGE, "0,10000,1,or_greater"),
	};
	for (const PropertyInfo &info : infos) {
		ProjectSettings::get_singleton()->set_custom_property_info(info.name, info);
	}
}

// The undo limit and the idle time are read here once, so a change to these settings reaches just
// the editors made later.
TextEdit::TextEdit() : history(define_undo_limit()) {
	set_focus_mode(FOCUS_ALL);
	_refresh_theme_cache();
	set_default_cursor_shape(CURSOR_IBEAM);

	HScrollBar *h_bar = memnew(HScrollBar);
	VScrollBar *v_bar = memnew(VScrollBar);
	add_child(h_bar);
	add_child(v_bar);
	h_bar->connect("value_changed"_name, this, "_scroll_moved"_name);
	v_bar->connect("value_changed"_name, this, "_scroll_moved"_name);
	v_bar->connect("scrolling"_name, this, "_v_scroll_input"_name);
	// The children are kept as ChildPart, and code that uses one later asks for it anew, as
	// _build_context_menu does, and copes with getting null.
	h_scroll = ChildPart<HScrollBar>(h_bar);
	v_scroll = ChildPart<VScrollBar>(v_bar);

	caret.create_timer(this, "_toggle_draw_caret"_name);

	Timer *idle_timer = memnew(Timer);
	add_child(idle_timer);
	// One-shot: a pause in editing ends the current undo operation once, and the timer has to be
	// started again for the next one.
	idle_timer->set_one_shot(true);
	idle_timer->set_wait_time(define_idle_time());
	idle_timer->connect("timeout"_name, this, "_push_current_op"_name);
	idle_detect_timer = ChildPart<Timer>(idle_timer);

	Timer *click_timer = memnew(Timer);
	add_child(click_timer);
	click_timer->set_wait_time(0.05f);
	click_timer->connect("timeout"_name, this, "_click_selection_held"_name);
	click_select_timer = ChildPart<Timer>(click_timer);

	PopupMenu *popup = memnew(PopupMenu);
	add_child(popup);
	menu = ChildPart<PopupMenu>(popup);
	// Has to come after `menu` is set, because the items are added through it.
	_build_context_menu(true);
	popup->connect("id_pressed"_name, this, "menu_option"_name);
}

// Copies the theme's values into `cache` and passes the font on to `text` and the main colors to
// `colors`, so those two don't look at the theme themselves. A new theme value that is cached has
// to be fetched here, or it would keep its old state after a change of theme.
void TextEdit::_refresh_theme_cache() {
	cache.normal = get_stylebox("normal"_name);
	cache.focus = get_stylebox("focus"_name);
	cache.read_only = get_stylebox("read_only"_name);
	cache.font = get_font("font"_name);
	cache.caret_color = get_color("caret_color"_name);
	cache.caret_background_color = get_color("caret_background_color"_name);
	cache.line_number_color = get_color("line_number_color"_name);
	cache.safe_line_number_color = get_color("safe_line_number_color"_name);
	cache.font_color = get_color("font_color"_name);
	cache.font_color_selected = get_color("font_color_selected"_name);
	cache.font_color_readonly = get_color("font_color_readonly"_name);
	cache.selection_color = get_color("selection_color"_name);
	cache.current_line_color = get_color("current_line_color"_name);
	cache.breakpoint_color = get_color("breakpoint_color"_name);
	cache.code_folding_color = get_color("code_folding_color"_name);
	cache.word_highlighted_color = get_color("word_highlighted_color"_name);
	cache.background_color = get_color("background_color"_name);
	cache.line_spacing = get_constant("line_spacing"_name);
	cache.tab = get_icon("tab"_name);
	cache.space = get_icon("space"_name);
	cache.folded = get_icon("folded"_name);
	cache.fold = get_icon("fold"_name);
	cache.folded_eol = get_icon("GuiEllipsis"_name, "EditorIcons"_name);
	text.set_font(cache.font);
	// The palette is filled by position, so the order of these colors matters.
	colors.set_palette({ cache.font_color, get_color("member_variable_color"_name), get_color("function_color"_name),
			get_color("symbol_color"_name), get_color("number_color"_name) });
}

void TextEdit::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			_refresh_theme_cache();
			// A change that was still waiting to be told is announced now. It goes through the
			// message queue, so listeners hear of it after this notification is through.
			if (cursor_changed_pending) {
				MessageQueue::get_singleton()->push_call(this, "_cursor_changed_emit"_name);
			}
			if (text_changed_pending) {
				MessageQueue::get_singleton()->push_call(this, "_text_changed_emit"_name);
			}
			_update_wrap_at();
			break;
		case NOTIFICATION_THEME_CHANGED:
			// The font may be the same one, in another size.
			text.forget_widths();
			// The new font must be in place before the wrapping is worked out from it.
			_refresh_theme_cache();
			_update_wrap_at();
			break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (is_visible()) {
				// Queued instead of called, so the wrapping is worked out after the change of
				// visibility has been dealt with.
				MessageQueue::get_singleton()->push_call(this, "_update_wrap_at"_name);
			}
			break;
		case NOTIFICATION_RESIZED: _update_wrap_at(); break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _scroll_smoothly(); break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_FOCUS_ENTER: _focus_changed(true); break;
		case NOTIFICATION_FOCUS_EXIT: _focus_changed(false); break;
		case NOTIFICATION_WM_FOCUS_IN: caret.window_focus_changed(this, true); break;
		case NOTIFICATION_WM_FOCUS_OUT: caret.window_focus_changed(this, false); break;
	}
}

void TextEdit::_focus_changed(bool p_has_focus) {
	OS *os = OS::get_singleton();
	// Needs both a platform that has such a keyboard and the editor's own switch.
	const bool uses_keyboard = os->has_virtual_keyboard() && virtual_keyboard_enabled;
	if (p_has_focus) {
		caret.focus_changed(true);
		os->set_ime_active(true);
		place_input_method(this, Point2(cursor.column, cursor.line) * get_text_row_height());
		if (uses_keyboard) {
			// The keyboard gets the whole text and the editor's place on the screen.
			os->show_virtual_keyboard(get_text(), get_global_rect());
		}
	} else {
		caret.focus_changed(false);
		os->set_ime_position(Point2());
		os->set_ime_active(false);
		if (uses_keyboard) {
			os->hide_virtual_keyboard();
		}
	}
}

// Just the frame of the style box. The text doesn't count, so a long one doesn't make the editor
// grow.
Size2 TextEdit::get_minimum_size() const { return get_box_size(cache.normal); }

// Relies on there being at least one line, even in an empty editor: with none, the last index
// would be -1.
String TextEdit::get_text() const { return text.get_text(0, 0, text.size() - 1, text[text.size() - 1].length()); }

// A line out of range gives an empty string without an error, unlike the methods for marks below,
// which report a bad index.
String TextEdit::get_line(int p_line) const { return p_line < 0 || p_line >= text.size() ? String() : text[p_line]; }

void TextEdit::set_line_as_breakpoint(int p_line, bool p_breakpoint) {
	FAIL_INDEX(p_line, text.size());
	// On a blank line or a comment the call changes nothing and reports no error. Bookmarks and
	// safe marks have no such condition.
	if (!text.is_blank(p_line) && !text.is_comment(p_line)) {
		text.set_mark(p_line, TextEditLines::MARK_BREAKPOINT, p_breakpoint);
		update();
	}
}

bool TextEdit::is_line_set_as_breakpoint(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	return text.has_mark(p_line, TextEditLines::MARK_BREAKPOINT);
}

void TextEdit::set_line_as_bookmark(int p_line, bool p_bookmark) {
	FAIL_INDEX(p_line, text.size());
	text.set_mark(p_line, TextEditLines::MARK_BOOKMARK, p_bookmark);
	update();
}

bool TextEdit::is_line_set_as_bookmark(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	return text.has_mark(p_line, TextEditLines::MARK_BOOKMARK);
}

void TextEdit::set_line_as_safe(int p_line, bool p_safe) {
	FAIL_INDEX(p_line, text.size());
	text.set_mark(p_line, TextEditLines::MARK_SAFE, p_safe);
	update();
}

bool TextEdit::is_line_set_as_safe(int p_line) const {
	FAIL_INDEX_V(p_line, text.size(), false);
	return text.has_mark(p_line, TextEditLines::MARK_SAFE);
}

Array TextEdit::get_breakpoints() const {
	Array breakpoints;
	// Copied into an Array, the form that scripts can take.
	for (const int line : text.find_marked(TextEditLines::MARK_BREAKPOINT)) {
		breakpoints.push_back(line);
	}
	return breakpoints;
}

void TextEdit::set_line_info_icon(int p_line, const Ref<Texture> &p_icon, const String &p_info) {
	FAIL_INDEX(p_line, text.size());
	text.set_icon_and_info(p_line, p_icon, p_info);
	update();
}

void TextEdit::add_keyword_color(const String &p_keyword, const Color &p_color) {
	colors.add_keyword(p_keyword, p_color);
	update();
}

void TextEdit::add_color_region(const String &p_begin_key, const String &p_end_key, const Color &p_color, bool p_line_only) {
	colors.add_color_region({ p_begin_key, p_end_key, p_color, p_line_only });
	update();
}

void TextEdit::clear_colors() {
	colors.clear();
	update();
}

// Shared by switches that need nothing but a redraw. r_switch is the member itself, so it is
// changed in place.
void TextEdit::_set_switch(bool &r_switch, bool p_enable) {
	r_switch = p_enable;
	update();
}

void TextEdit::set_minimap_width(int p_width) {
	minimap_width = p_width;
	update();
}

void TextEdit::set_readonly(bool p_enable) {
	// Nothing is done for the same value, which spares rebuilding the menu.
	if (readonly != p_enable) {
		readonly = p_enable;
		_build_context_menu(true);
		update();
	}
}

void TextEdit::set_selecting_enabled(bool p_enable) {
	selecting_enabled = p_enable;
	// A selection made earlier would otherwise stay, with selecting switched off.
	if (!p_enable) {
		deselect();
	}
	_build_context_menu(false);
}

void TextEdit::set_shortcut_keys_enabled(bool p_enable) {
	shortcut_keys_enabled = p_enable;
	_build_context_menu(false);
}

// The order at first, and after the text was locked, differs from the one that the other settings lead to. That one heeds them, too.
void TextEdit::_build_context_menu(bool p_as_constructed) {
	PopupMenu *popup = menu.get();
	if (!popup) {
		return;
	}
	// Rebuilt from nothing, so calling this again doesn't double the items.
	popup->clear();
	const auto add = [&](const char *p_text, MenuItems p_id, uint32_t p_key = 0) {
		// As constructed, the keys are shown even if shortcuts are switched off. "Clear" passes no
		// key and so shows none in either case.
		const bool shows_key = p_key && (p_as_constructed || shortcut_keys_enabled);
		popup->add_item(tr(p_text), p_id, shows_key ? KEY_MASK_CMD | p_key : 0);
	};
	const auto add_history = [&] {
		add("Undo", MENU_UNDO, KEY_Z);
		add("Redo", MENU_REDO, uint32_t(KEY_MASK_SHIFT) | KEY_Z);
	};
	const bool is_editable = !readonly;
	// As constructed, the order is Undo, Redo, Cut, Copy, Paste, Select All, Clear. Otherwise Undo
	// and Redo come last, and "Select All" is there only while selecting is enabled. A locked text
	// keeps Copy and "Select All" under the same conditions.
	if (is_editable && p_as_constructed) {
		add_history();
		popup->add_separator();
	}
	if (is_editable) {
		add("Cut", MENU_CUT, KEY_X);
	}
	add("Copy", MENU_COPY, KEY_C);
	if (is_editable) {
		add("Paste", MENU_PASTE, KEY_V);
	}
	popup->add_separator();
	if (selecting_enabled || p_as_constructed) {
		add("Select All", MENU_SELECT_ALL, KEY_A);
	}
	if (is_editable) {
		add("Clear", MENU_CLEAR);
	}
	if (is_editable && !p_as_constructed) {
		popup->add_separator();
		add_history();
	}
}

// Takes the ids given to the items in _build_context_menu; a number that is none of them does
// nothing.
void TextEdit::menu_option(int p_option) {
	switch (p_option) {
		case MENU_COPY: copy(); break;
		case MENU_SELECT_ALL: select_all(); break;
		case MENU_UNDO: undo(); break;
		case MENU_REDO: redo(); break;
	}
	// Cut, Paste and Clear stop here when the text is locked. Their missing from the menu isn't
	// relied on, since the option arrives as a plain number.
	if (readonly) {
		return;
	}
	switch (p_option) {
		case MENU_CUT: cut(); break;
		case MENU_PASTE: paste(); break;
		case MENU_CLEAR: _clear_text(); break;
	}
}
