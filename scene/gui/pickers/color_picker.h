// Edits a colour: in a square of saturation and value beside a strip of hues, with sliders and fields, as text, from presets, or by
// taking it from what the program shows.
//
// A grey has no hue and black no saturation, so these are remembered: `hsv_hue`, `hsv_saturation` and `hsv_value` belong to
// `last_hsv_color`. Whoever edits in these terms writes both before storing the colour. Only what the user does is told with
// "color_changed".
//
// Sources: color_picker.cpp (channels, text, binding), color_picker_surfaces.cpp (what the pointer works on).
#pragma once

#include "scene/gui/buttons/check_box.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/separator.h"
#include "scene/gui/controls/slider.h"
#include "scene/gui/controls/texture_rect.h"
#include "scene/gui/text/spin_box.h"

class ColorPicker : public BoxContainer {
	OBJECT_CLASS(ColorPicker, BoxContainer);

	static constexpr int CHANNEL_COUNT = 4;

	// Over the whole window while a colour is taken from there. Made when it is first needed, below the root.
	ChildPart<Control> screen_overlay;
	ChildPart<Control> sv_square;
	ChildPart<Control> hue_strip;
	ChildPart<TextureRect> sample_swatch;
	ChildPart<TextureRect> preset_swatches;
	ChildPart<HBoxContainer> preset_row;
	ChildPart<HBoxContainer> add_preset_row;
	ChildPart<HSeparator> preset_separator;
	ChildPart<Button> add_preset_button;
	ChildPart<ToolButton> pick_button;
	ChildPart<CheckButton> hsv_toggle;
	ChildPart<CheckButton> raw_toggle;
	// Red, green, blue and alpha, or hue, saturation, value and alpha. The slider and the box of a row share one value.
	ChildPart<HSlider> channel_sliders[CHANNEL_COUNT];
	ChildPart<SpinBox> channel_spin_boxes[CHANNEL_COUNT];
	ChildPart<Label> channel_labels[CHANNEL_COUNT];
	// Shows "#" before the text.
	ChildPart<Button> text_mode_button;
	ChildPart<LineEdit> text_field;

	// No colour twice; the newest comes last.
	Vector<Color> presets;
	Color color = Color(0, 0, 0, 1);
	Color last_hsv_color = Color(0, 0, 0, 1);
	float hsv_hue = 0;
	float hsv_saturation = 0;
	float hsv_value = 0;
	bool edit_alpha = true;
	// The text is a call of the constructor in place of digits.
	bool code_text_mode = false;
	bool raw_mode = false;
	bool hsv_mode = false;
	// Dragging tells only at its end.
	bool deferred_mode = false;
	// The controls are being set from the colour, and must not write back.
	bool refreshing = true;
	// On the square or the strip.
	bool dragging = false;
	// How far it has moved into its parent. The next one begins with that.
	int parent_margin = 0;
	bool presets_enabled = true;
	bool presets_visible = true;
	// What the program showed in a frame in which a colour was taken from it.
	Ref<Image> screen_picture;
	uint64_t screen_picture_frame = 0;

	void _add_surfaces();
	void _add_sample();
	void _add_channel(int p_channel, Control *p_parent);
	void _add_modes(Control *p_parent);
	void _add_presets();

	void store_color(const Color &p_color, bool p_with_sliders = true);
	void refresh_color(bool p_with_sliders = true);
	void refresh_mode_controls();
	void refresh_text();
	void _refresh_sliders();
	void _apply_icons();
	void _fit_popup();
	String _get_digits(const Color &p_color) const { return p_color.to_html(edit_alpha && p_color.a < 1); }
	void _tell_color() { emit_signal("color_changed", color); }

	void _value_changed(double);
	void _html_entered(const String &p_text);
	void _html_focus_exit();
	void _text_type_toggled();
	void _focus_enter();
	void _focus_exit();
	void _sample_draw();

	void _store_hsv();
	void _hsv_draw(int p_which, Control *p_control);
	void _uv_input(const Ref<InputEvent> &p_event);
	void _w_input(const Ref<InputEvent> &p_event);
	Rect2 _get_preset_cell(int p_preset) const;
	int _find_preset_at(const Point2 &p_position) const;
	void _update_presets();
	void _preset_input(const Ref<InputEvent> &p_event);
	void _add_preset_pressed();
	void _screen_pick_pressed();
	void _screen_input(const Ref<InputEvent> &p_event);
	void _pick_from_screen(const Point2 &p_position);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ColorPicker();

	// A picker that has no parent yet moves by its margin once more.
	Variant get_stored_value(const StringName &p_property, Receiver p_receiver) const override;

	void set_pick_color(const Color &p_color) { store_color(p_color); }
	Color get_pick_color() const { return color; }
	void set_edit_alpha(bool p_show);
	bool is_editing_alpha() const { return edit_alpha; }
	// The two modes exclude one another. Raw channels are fractions, which may exceed 1.
	void set_hsv_mode(bool p_mode);
	bool is_hsv_mode() const { return hsv_mode; }
	void set_raw_mode(bool p_mode);
	bool is_raw_mode() const { return raw_mode; }
	void set_deferred_mode(bool p_mode) { deferred_mode = p_mode; }
	bool is_deferred_mode() const { return deferred_mode; }

	void add_preset(const Color &p_color);
	void erase_preset(const Color &p_color);
	PoolColorArray get_presets() const;
	// Whether the user may add and remove some.
	void set_presets_enabled(bool p_enabled);
	bool are_presets_enabled() const { return presets_enabled; }
	void set_presets_visible(bool p_visible);
	bool are_presets_visible() const { return presets_visible; }

	// For whoever opens the picker, to put the focus there.
	LineEdit *get_text_field() const { return text_field.get(); }
};
