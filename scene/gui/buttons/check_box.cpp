/*
 * Adds a mark or a switch to what `Button` draws. A reserved margin keeps the text clear of the
 * picture, and `get_minimum_size` adds the room that `Button` doesn't count for it. The pictures
 * come from the theme, so the margin is set in the constructor and again when the theme changes.
 */
#include "scene/gui/buttons/check_box.h"

#include "scene/gui/controls/look.h"

// Takes width and height separately: 16 x 20 and 24 x 12 give 24 x 20. Room of that size fits each
// picture, so switching between them moves nothing.
static Size2 get_largest(std::initializer_list<Ref<Texture>> p_pictures) {
	Size2 size;
	for (const Ref<Texture> &picture : p_pictures) {
		const Size2 other = get_picture_size(picture);
		size = Size2(MAX(size.x, other.x), MAX(size.y, other.y));
	}
	return size;
}

// What a button needs with a picture beside its content.
static Size2 add_mark(const Button *p_button, Size2 p_size, const Size2 &p_mark) {
	const Ref<StyleBox> box = p_button->get_stylebox("normal"_name);
	p_size.x += p_mark.x + (p_button->get_text().empty() ? 0 : p_button->get_constant("hseparation"_name));
	// `p_size` already contains the box, so the mark's height needs the box's margins before the
	// two compare: a mark of 20 with margins of 4 and 4 needs 28.
	p_size.y = MAX(p_size.y, p_mark.y + get_box_margin(box, MARGIN_TOP) + get_box_margin(box, MARGIN_BOTTOM));
	return p_size;
}

CheckBox::CheckBox(const String &p_text) : Button(p_text) {
	set_toggle_mode(true);
	set_text_align(ALIGN_LEFT);
	_set_reserved_margin(MARGIN_LEFT, _get_mark_size().x);
}

Size2 CheckBox::_get_mark_size() const {
	return get_largest(
			{ get_icon("checked"_name), get_icon("unchecked"_name), get_icon("radio_checked"_name), get_icon("radio_unchecked"_name) });
}

Size2 CheckBox::get_minimum_size() const { return add_mark(this, Button::get_minimum_size(), _get_mark_size()); }

void CheckBox::_notification(int p_what) {
	if (p_what == NOTIFICATION_THEME_CHANGED) {
		_set_reserved_margin(MARGIN_LEFT, _get_mark_size().x);
	} else if (p_what == NOTIFICATION_DRAW) {
		const bool is_radio = get_button_group().is_valid();
		const Ref<Texture> mark = is_pressed() ? get_icon(is_radio ? "radio_checked"_name : "checked"_name)
											   : get_icon(is_radio ? "radio_unchecked"_name : "unchecked"_name);
		// Centred by the largest mark, not the shown one, so that checked and unchecked pictures
		// start at the same height. In a button 30 high, marks of 20 start at 5, before
		// "check_vadjust" moves them.
		const int top = to_pixels((get_size().y - _get_mark_size().y) * 0.5);
		draw_picture(mark, this,
				Point2(get_box_margin(get_stylebox("normal"_name), MARGIN_LEFT), float(get_constant("check_vadjust"_name) + double(top))));
	}
}

CheckButton::CheckButton() {
	set_toggle_mode(true);
	set_text_align(ALIGN_LEFT);
	_set_reserved_margin(MARGIN_RIGHT, _get_switch_size().x);
}

Size2 CheckButton::_get_switch_size() const {
	// Only the pair that fits the current state is measured, the same pair from which the drawing
	// picks.
	return is_disabled() ? get_largest({ get_icon("on_disabled"_name), get_icon("off_disabled"_name) })
						 : get_largest({ get_icon("on"_name), get_icon("off"_name) });
}

Size2 CheckButton::get_minimum_size() const { return add_mark(this, Button::get_minimum_size(), _get_switch_size()); }

void CheckButton::_notification(int p_what) {
	if (p_what == NOTIFICATION_THEME_CHANGED) {
		_set_reserved_margin(MARGIN_RIGHT, _get_switch_size().x);
	} else if (p_what == NOTIFICATION_DRAW) {
		const Ref<Texture> picture = is_pressed() ? get_icon(is_disabled() ? "on_disabled"_name : "on"_name)
												  : get_icon(is_disabled() ? "off_disabled"_name : "off"_name);
		const Size2 size = _get_switch_size();
		// Counted from the right edge: a width of 200, a box margin of 8 and a switch of 40 put it
		// at 152.
		draw_picture(picture, this,
				Point2(get_size().x - (get_box_margin(get_stylebox("normal"_name), MARGIN_RIGHT) + size.x),
						get_constant("check_vadjust"_name) + (get_size().y - size.y) * 0.5f));
	}
}
