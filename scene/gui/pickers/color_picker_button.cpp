/*
 * Shows a colour on a button and opens a popup with a picker when the button is pressed.
 * `on_pressed`, `get_picker` and `get_popup` all go through `ensure_popup`, which makes the two
 * parts together and connects them. The button keeps its own copy of the colour: a change in the
 * picker comes back by signal to `_color_changed`, while one set from code is passed down to a
 * picker that exists. Signal handlers may free the button or its parts, so these are checked again
 * after each step that can run them.
 */
#include "scene/gui/pickers/color_picker_button.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/pickers/color_picker.h"
#include "scene/gui/popups/popup.h"

// Colour and alpha setting may have been changed while there was no picker, so they are handed
// over before "picker_created" is emitted. A handler thus finds a finished picker.
void ColorPickerButton::ensure_popup() {
	if (picker.get()) {
		return;
	}
	// Without its picker a popup is of no use.
	if (PopupPanel *old_popup = popup.get()) {
		old_popup->queue_free();
	}
	PopupPanel *new_popup = memnew(PopupPanel);
	ColorPicker *new_picker = memnew(ColorPicker);
	popup = ChildPart<PopupPanel>(new_popup);
	picker = ChildPart<ColorPicker>(new_picker);
	// The click that closes it must not open it again.
	new_popup->set_pass_on_modal_close_click(false);
	new_popup->add_child(new_picker);
	add_child(new_popup);
	new_picker->connect("color_changed"_name, this, "_color_changed"_name);
	new_popup->connect("modal_closed"_name, this, "_modal_closed"_name);
	// The toggle state follows the popup, not the click, so the button is released however the
	// popup gets closed.
	new_popup->connect("about_to_show"_name, this, "set_pressed"_name, { true });
	new_popup->connect("popup_hide"_name, this, "set_pressed"_name, { false });
	new_picker->set_pick_color(color);
	new_picker->set_edit_alpha(edit_alpha);
	emit_signal("picker_created"_name);
}

// Above the button and to its left.
void ColorPickerButton::on_pressed() {
	const ObjectGuard guard(this);
	ensure_popup();
	// A handler of "picker_created" may have freed the button, so the guard is asked before any
	// member is read.
	PopupPanel *shown = guard ? popup.get() : nullptr;
	if (!shown || !picker.get()) {
		return;
	}
	// This copy lives on the stack, so the last step can still ask for the picker if the calls in
	// between end the button.
	const ChildPart<ColorPicker> opened = picker;
	const ObjectGuard popup_guard(shown);
	const Vector2 scale = get_global_transform().get_scale();
	// The minimum size is in the picker's own units and needs the scale: 300 x 400 at a scale of 2
	// moves the popup 600 to the left and 800 up.
	shown->set_position(get_global_position() - opened.get()->get_combined_minimum_size() * scale);
	if (popup_guard) {
		shown->set_scale(scale);
		shown->popup();
	}
	if (LineEdit *field = opened.call<&ColorPicker::get_text_field>()) {
		field->call_deferred("grab_focus"_name);
	}
}

// The picker already has this colour, so it is not passed down again as `set_pick_color` would do.
void ColorPickerButton::_color_changed(const Color &p_color) {
	color = p_color;
	update();
	emit_signal("color_changed"_name, color);
}

void ColorPickerButton::set_pick_color(const Color &p_color) {
	color = p_color;
	picker.call<&ColorPicker::set_pick_color>(p_color);
	update();
}

void ColorPickerButton::set_edit_alpha(bool p_show) {
	edit_alpha = p_show;
	picker.call<&ColorPicker::set_edit_alpha>(p_show);
}

ColorPicker *ColorPickerButton::get_picker() {
	// Whoever hears that there is a picker may free the button.
	const ObjectGuard guard(this);
	ensure_popup();
	return guard ? picker.get() : nullptr;
}

PopupPanel *ColorPickerButton::get_popup() {
	const ObjectGuard guard(this);
	ensure_popup();
	return guard ? popup.get() : nullptr;
}

void ColorPickerButton::_draw_swatch() {
	const Ref<StyleBox> box = get_stylebox("normal"_name);
	const Rect2 swatch(box.is_valid() ? box->get_offset() : Point2(), get_size() - get_box_size(box));
	// Drawn first, so that the tiles show through a colour whose alpha is below 1.
	draw_texture_rect(get_icon("bg"_name), swatch, true);
	draw_rect(swatch, color);
	// A colour such as (1.5, 0, 0) is brighter than the swatch can show and gets a mark; (1, 1, 1)
	// does not.
	if (MAX(color.r, MAX(color.g, color.b)) > 1) {
		draw_picture(get_icon("overbright_indicator"_name, "ColorPicker"_name), this, swatch.position);
	}
}

void ColorPickerButton::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_DRAW: _draw_swatch(); break;
		case NOTIFICATION_WM_QUIT_REQUEST: popup.call<&CanvasItem::hide>(); break;
		// Also sent when a parent is hidden, in which case the popup must go too.
		case NOTIFICATION_VISIBILITY_CHANGED:
			if (!is_visible_in_tree()) {
				popup.call<&CanvasItem::hide>();
			}
			break;
	}
}

void ColorPickerButton::_bind_methods() {
	ClassDB::bind_method({ "set_pick_color", "color" }, &ColorPickerButton::set_pick_color);
	ClassDB::bind_method({ "get_pick_color" }, &ColorPickerButton::get_pick_color);
	ClassDB::bind_method({ "get_picker" }, &ColorPickerButton::get_picker);
	ClassDB::bind_method({ "get_popup" }, &ColorPickerButton::get_popup);
	ClassDB::bind_method({ "set_edit_alpha", "show" }, &ColorPickerButton::set_edit_alpha);
	ClassDB::bind_method({ "is_editing_alpha" }, &ColorPickerButton::is_editing_alpha);
	// These two are bound because `ensure_popup` connects signals to them by name.
	ClassDB::bind_method({ "_color_changed" }, &ColorPickerButton::_color_changed);
	ClassDB::bind_method({ "_modal_closed" }, &ColorPickerButton::_modal_closed);

	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_pick_color", "get_pick_color");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "edit_alpha"), "set_edit_alpha", "is_editing_alpha");

	BIND_SIGNAL(MethodInfo("color_changed", PropertyInfo(Variant::COLOR, "color")));
	BIND_SIGNAL(MethodInfo("popup_closed"));
	BIND_SIGNAL(MethodInfo("picker_created"));
}
