// Shows a colour and opens a `ColorPicker` for it. Popup and picker are made when they are first needed.
#pragma once

#include "scene/gui/buttons/button.h"
#include "scene/gui/controls/child_part.h"

class ColorPicker;
class PopupPanel;

class ColorPickerButton : public Button {
	OBJECT_CLASS(ColorPickerButton, Button);

	ChildPart<PopupPanel> popup;
	ChildPart<ColorPicker> picker;
	Color color;
	bool edit_alpha = true;

	void ensure_popup();
	void _draw_swatch();
	void _color_changed(const Color &p_color);
	void _modal_closed() { emit_signal("popup_closed"); }

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ColorPickerButton() { set_toggle_mode(true); }

	void on_pressed() override;

	void set_pick_color(const Color &p_color);
	Color get_pick_color() const { return color; }
	void set_edit_alpha(bool p_show);
	bool is_editing_alpha() const { return edit_alpha; }
	ColorPicker *get_picker();
	PopupPanel *get_popup();
};
