#include "core/engine/os.h"
#include "scene/fonts/font_drawer.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/input_method.h"
#include "scene/gui/text/line_edit.h"

static constexpr int CARET_WIDTH = 1;
static constexpr int UNDERLINE = 1;
static constexpr int UNDERLINE_SELECTED = 3;

struct LineEdit::Pen {
	const Ref<Font> &font;
	FontDrawer &drawer;
	int x;
	// Of the line.
	const int top;
	const int height;
	const int baseline;
	// Where there is no more room.
	const int right;
	const Color &caret_color;
	const bool shows_caret;
};

Ref<StyleBox> LineEdit::_get_shown_box() const { return get_stylebox(editable ? "normal"_name : "read_only"_name); }

Ref<Texture> LineEdit::_get_shown_icon() const { return _shows_clear_button() ? get_icon("clear"_name) : right_icon; }

// Where the first character is drawn.
int LineEdit::_get_text_begin(int p_text_width) const {
	const Ref<StyleBox> box = _get_shown_box();
	const float left = get_box_margin(box, MARGIN_LEFT);
	const float right = get_box_margin(box, MARGIN_RIGHT);
	const Ref<Texture> icon = _get_shown_icon();
	const float icon_room = icon.is_valid() ? icon->get_width() + right : 0;
	const float width = get_size().x;
	const int offset = box.is_valid() ? to_pixels(box->get_offset().x) : 0;
	switch (align) {
		case ALIGN_LEFT:
		case ALIGN_FILL: return offset;
		case ALIGN_CENTER:
			if (scroll_offset != 0) {
				return offset;
			}
			return to_pixels(MAX(left, float(to_pixels(width - p_text_width - (icon.is_valid() ? icon_room + right : 0)) / 2)));
		case ALIGN_RIGHT: return to_pixels(MAX(left, width - right - p_text_width - icon_room));
	}
	return offset;
}

void LineEdit::_draw_composition(Pen &r_pen, const Color &p_color) {
	const bool is_hidden = secret && !text.empty();
	for (int i = 0; i < ime_text.length(); ++i) {
		const CharType character = is_hidden ? secret_character[0] : ime_text[i];
		const CharType next = is_hidden ? secret_character[0] : ime_text[i + 1];
		const int width = to_pixels(r_pen.font->get_char_size(character, next).x);
		if (r_pen.x + width > r_pen.right) {
			break;
		}
		const bool is_selected = i >= ime_selection.x && i < ime_selection.x + ime_selection.y;
		draw_rect(Rect2(r_pen.x, r_pen.top + r_pen.height, width, is_selected ? UNDERLINE_SELECTED : UNDERLINE), p_color);
		r_pen.drawer.draw_char(get_canvas_item(), Point2(r_pen.x, r_pen.baseline), character, next, p_color);
		r_pen.x += width;
	}
}

void LineEdit::_draw_text(Pen &r_pen, const String &p_shown, const Color &p_color, bool p_is_placeholder) {
	const Color selection_color = get_color("selection_color"_name);
	const Color selected_color = get_color("font_color_selected"_name);
	const bool is_hidden = secret && !text.empty();
	int at = scroll_offset;
	for (; at < p_shown.length(); ++at) {
		if (at == cursor_position && !ime_text.empty()) {
			_draw_composition(r_pen, p_color);
		}
		const CharType character = is_hidden ? secret_character[0] : p_shown[at];
		const CharType next = is_hidden ? secret_character[0] : p_shown[at + 1];
		const int width = to_pixels(r_pen.font->get_char_size(character, next).x);
		if (r_pen.x + width > r_pen.right) {
			break;
		}
		const bool is_selected = selection.active && at >= selection.begin && at < selection.end;
		if (is_selected) {
			draw_rect(Rect2(r_pen.x, r_pen.top, width, r_pen.height), selection_color);
		}
		r_pen.drawer.draw_char(get_canvas_item(), Point2(r_pen.x, r_pen.baseline), character, next, is_selected ? selected_color : p_color);
		if (at == cursor_position && r_pen.shows_caret && !p_is_placeholder) {
			draw_rect(Rect2(r_pen.x, r_pen.top, CARET_WIDTH, r_pen.height), r_pen.caret_color);
		}
		r_pen.x += width;
	}
	if (at == cursor_position && !ime_text.empty()) {
		_draw_composition(r_pen, p_color);
	}
	if (!r_pen.shows_caret || (at != cursor_position && !p_is_placeholder)) {
		return;
	}
	int x = r_pen.x;
	if (p_is_placeholder) {
		const Ref<StyleBox> box = _get_shown_box();
		x = align == ALIGN_CENTER	   ? r_pen.right / 2
				: align == ALIGN_RIGHT ? r_pen.right
				: box.is_valid()	   ? to_pixels(box->get_offset().x)
									   : 0;
	}
	draw_rect(Rect2(x, r_pen.top, CARET_WIDTH, r_pen.height), r_pen.caret_color);
}

void LineEdit::_draw() {
	const Ref<StyleBox> box = _get_shown_box();
	const Ref<Font> font = get_font("font"_name);
	const int width = to_pixels(get_size().x);
	const int height = to_pixels(get_size().y);
	draw_box(box, this, Rect2(Point2(), get_size()));
	if (has_focus()) {
		draw_box(get_stylebox("focus"_name), this, Rect2(Point2(), get_size()));
	}

	const bool is_placeholder = text.empty() && ime_text.empty();
	const float right_margin = get_box_margin(box, MARGIN_RIGHT);
	int right = to_pixels(width - right_margin);
	if (const Ref<Texture> icon = _get_shown_icon(); icon.is_valid()) {
		Color color(1, 1, 1, editable ? 0.9f : 0.45f);
		if (_shows_clear_button()) {
			const bool is_pressed = clear_button_state.press_attempt && clear_button_state.pressing_inside;
			color = get_color(is_pressed ? "clear_button_color_pressed"_name : "clear_button_color"_name);
		}
		icon->draw(get_canvas_item(), Point2(width - icon->get_width() - right_margin, height / 2 - icon->get_height() / 2), color);
		right -= icon->get_width();
	}
	if (font.is_null()) {
		return;
	}

	Color color = get_color(editable ? "font_color"_name : "font_color_uneditable"_name);
	if (is_placeholder) {
		color.a *= placeholder_alpha;
	}
	const float font_height = font->get_height();
	const int room = to_pixels(height - get_box_size(box).y);
	const int top = to_pixels((room - font_height) * 0.5f + (box.is_valid() ? box->get_offset().y : 0));
	const int caret_height = MIN(room, to_pixels(font_height));
	const PopupMenu *popup = menu.get();
	const bool is_active = has_focus() || (popup && popup->has_focus());
	const Color caret_color = get_color("cursor_color"_name);
	FontDrawer drawer(font, Color(1, 1, 1));
	Pen pen{ font, drawer, _get_text_begin(is_placeholder ? placeholder_width : text_width), top, caret_height,
		to_pixels((caret_height - font_height) * 0.5f + top) + to_pixels(font->get_ascent()), right, caret_color,
		caret.visible && editable && is_active && caret.window_focused && ime_text.empty() };
	_draw_text(pen, is_placeholder ? translated_placeholder : text, color, is_placeholder);

	if (has_focus()) {
		OS::get_singleton()->set_ime_active(true);
		place_input_method(this, Point2(is_placeholder ? 0 : pen.x, top + caret_height));
	}
}

Size2 LineEdit::get_minimum_size() const {
	Size2 size;
	if (const Ref<Font> font = get_font("font"_name); font.is_valid()) {
		const int space = to_pixels(font->get_char_size(' ').x);
		size = Size2(space * get_constant("minimum_spaces"_name), font->get_height());
		if (expand_to_text_length) {
			size.x = MAX(size.x, font->get_string_size(text).x + space);
		}
	}
	const auto make_room = [&](const Ref<Texture> &p_icon) {
		const Size2 icon = get_picture_size(p_icon);
		size = Size2(MAX(size.x, icon.x), MAX(size.y, icon.y));
	};
	if (_shows_clear_button()) {
		make_room(get_icon("clear"_name));
	}
	make_room(right_icon);
	return get_box_size(get_stylebox("normal"_name)) + size;
}

void LineEdit::_focus_changed(bool p_has_focus) {
	OS *os = OS::get_singleton();
	if (p_has_focus) {
		os->set_ime_active(true);
		const float height = get_minimum_size().y;
		place_input_method(this, Point2(cursor_position * height, height));
		_request_virtual_keyboard();
	} else {
		// Its own menu is asked to cut or copy what is selected.
		if (const PopupMenu *popup = menu.get(); !popup || !popup->is_visible_in_tree()) {
			deselect();
		}
		os->set_ime_position(Point2());
		os->set_ime_active(false);
		ime_text = "";
		ime_selection = Vector2();
		_hide_virtual_keyboard();
	}
	caret.focus_changed(p_has_focus);
}

void LineEdit::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_THEME_CHANGED:
			// The font may be another one.
			_update_widths();
			break;
		case NOTIFICATION_TRANSLATION_CHANGED: set_placeholder(placeholder); break;
		case NOTIFICATION_ENTER_TREE:
			// Outside of the tree the text begins at the caret, and nobody tells of a size.
			_update_widths();
			[[fallthrough]];
		case NOTIFICATION_RESIZED:
			scroll_offset = 0;
			set_cursor_position(cursor_position);
			break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_FOCUS_ENTER: _focus_changed(true); break;
		case NOTIFICATION_FOCUS_EXIT: _focus_changed(false); break;
		case NOTIFICATION_WM_FOCUS_IN:
		case NOTIFICATION_WM_FOCUS_OUT: caret.window_focus_changed(this, p_what == NOTIFICATION_WM_FOCUS_IN); break;
		case NOTIFICATION_OS_IME_UPDATE:
			if (has_focus()) {
				ime_text = OS::get_singleton()->get_ime_text();
				ime_selection = OS::get_singleton()->get_ime_selection();
				update();
			}
			break;
	}
}
