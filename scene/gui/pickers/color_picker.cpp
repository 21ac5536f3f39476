/*
 * Builds a colour picker out of child controls and keeps them in step with one stored colour.
 * Input from the sliders or the text field changes the colour, store_color() brings the HSV values
 * and the children up to date, and _tell_color() follows. While refresh_color() writes to the
 * children, the refreshing flag keeps their signals from coming back as input. HSV values are kept
 * beside the colour, because a grey has no hue to recover. Children are looked up at each use and
 * guards are asked after calls that can run listeners, since either side may be gone by then.
 */
#include "scene/gui/pickers/color_picker.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/popup.h"

// The parent owns the child from here on; the returned pointer is only for setting it up.
template <typename T>
static T *make_child(Node *p_parent) {
	T *child = memnew(T);
	p_parent->add_child(child);
	return child;
}

ColorPicker::ColorPicker() : BoxContainer(true) {
	_add_surfaces();
	_add_sample();
	make_child<VBoxContainer>(this);
	make_child<HSeparator>(this);
	Control *channels = make_child<VBoxContainer>(this);
	channels->set_h_size_flags(SIZE_EXPAND_FILL);
	for (int i = 0; i < CHANNEL_COUNT; ++i) {
		_add_channel(i, channels);
	}
	// The alpha label never changes. The other three get their letters from
	// refresh_mode_controls(), depending on the mode.
	channel_labels[3].get()->set_text("A");
	_add_modes(channels);
	// Needs the labels, sliders and both toggles, so it follows _add_channel() and _add_modes().
	refresh_mode_controls();
	// From here on slider changes count as input. _value_changed() reads all channels at once, so
	// they must all exist by now.
	refreshing = false;
	set_pick_color(Color(1, 1, 1));
	_add_presets();
}

void ColorPicker::_add_surfaces() {
	Control *row = make_child<HBoxContainer>(this);
	row->set_v_size_flags(SIZE_EXPAND_FILL);

	Control *square = make_child<Control>(row);
	// Kept as a ChildPart rather than a bare pointer; get() is tested for null before each direct
	// use.
	sv_square = ChildPart<Control>(square);
	square->connect("gui_input"_name, this, "_uv_input"_name);
	square->set_mouse_filter(MOUSE_FILTER_PASS);
	square->set_h_size_flags(SIZE_EXPAND_FILL);
	square->set_v_size_flags(SIZE_EXPAND_FILL);
	square->set_custom_minimum_size(Size2(get_constant("sv_width"_name), get_constant("sv_height"_name)));
	// The bound number tells _hsv_draw() which surface it is to paint, 0 for the square and 1 for
	// the strip, and the control is passed along to draw on.
	square->connect("draw"_name, this, "_hsv_draw"_name, { 0, square });

	Control *strip = make_child<Control>(row);
	hue_strip = ChildPart<Control>(strip);
	// Only the width is demanded; the height follows from the row, which the square keeps tall
	// enough.
	strip->set_custom_minimum_size(Size2(get_constant("h_width"_name), 0));
	strip->set_h_size_flags(SIZE_FILL);
	strip->set_v_size_flags(SIZE_EXPAND_FILL);
	strip->connect("gui_input"_name, this, "_w_input"_name);
	strip->connect("draw"_name, this, "_hsv_draw"_name, { 1, strip });
}

void ColorPicker::_add_sample() {
	Control *row = make_child<HBoxContainer>(this);
	TextureRect *swatch = make_child<TextureRect>(row);
	sample_swatch = ChildPart<TextureRect>(swatch);
	swatch->set_h_size_flags(SIZE_EXPAND_FILL);
	swatch->connect("draw"_name, this, "_sample_draw"_name);

	ToolButton *button = make_child<ToolButton>(row);
	pick_button = ChildPart<ToolButton>(button);
	button->set_toggle_mode(true);
	button->set_tooltip(tr("Pick a color from the editor window."));
	button->connect("pressed"_name, this, "_screen_pick_pressed"_name);
}

void ColorPicker::_add_channel(int p_channel, Control *p_parent) {
	Control *row = make_child<HBoxContainer>(p_parent);
	Label *label = make_child<Label>(row);
	channel_labels[p_channel] = ChildPart<Label>(label);
	label->set_custom_minimum_size(Size2(get_constant("label_width"_name), 0));
	label->set_v_size_flags(SIZE_SHRINK_CENTER);

	HSlider *slider = make_child<HSlider>(row);
	channel_sliders[p_channel] = ChildPart<HSlider>(slider);
	slider->set_v_size_flags(SIZE_SHRINK_CENTER);
	// Dragging a slider leaves the keyboard focus where it is.
	slider->set_focus_mode(FOCUS_NONE);

	SpinBox *spin_box = make_child<SpinBox>(row);
	channel_spin_boxes[p_channel] = ChildPart<SpinBox>(spin_box);
	// Slider and spin box share one range from here on. The limits, step and value set on the
	// slider reach the spin box too, and one value_changed connection covers both.
	slider->share(spin_box);
	spin_box->get_line_edit()->connect("focus_entered"_name, this, "_focus_enter"_name);
	spin_box->get_line_edit()->connect("focus_exited"_name, this, "_focus_exit"_name);

	slider->set_min(0);
	// A page would be taken off the upper end, and the value could not reach its maximum.
	slider->set_page(0);
	slider->set_h_size_flags(SIZE_EXPAND_FILL);
	slider->connect("value_changed"_name, this, "_value_changed"_name);
}

void ColorPicker::_add_modes(Control *p_parent) {
	Control *row = make_child<HBoxContainer>(p_parent);
	CheckButton *hsv = make_child<CheckButton>(row);
	hsv_toggle = ChildPart<CheckButton>(hsv);
	hsv->set_text(tr("HSV"));
	// The toggle calls the setter directly, and the setter presses the toggle in turn. The
	// setter's test for an equal mode ends that circle.
	hsv->connect("toggled"_name, this, "set_hsv_mode"_name);
	CheckButton *raw = make_child<CheckButton>(row);
	raw_toggle = ChildPart<CheckButton>(raw);
	raw->set_text(tr("Raw"));
	raw->connect("toggled"_name, this, "set_raw_mode"_name);

	Button *mark = make_child<Button>(row);
	text_mode_button = ChildPart<Button>(mark);
	mark->set_text("#");
	mark->set_flat(true);
	// Takes no mouse input, so it serves as a sign before the digits.
	mark->set_mouse_filter(MOUSE_FILTER_IGNORE);

	LineEdit *field = make_child<LineEdit>(row);
	text_field = ChildPart<LineEdit>(field);
	field->set_h_size_flags(SIZE_EXPAND_FILL);
	field->connect("text_entered"_name, this, "_html_entered"_name);
	field->connect("focus_entered"_name, this, "_focus_enter"_name);
	// Leaving the field enters its text just as the enter key does, unless the focus went to the
	// field's own menu.
	field->connect("focus_exited"_name, this, "_html_focus_exit"_name);
}

void ColorPicker::_add_presets() {
	preset_separator = ChildPart<HSeparator>(make_child<HSeparator>(this));
	HBoxContainer *row = make_child<HBoxContainer>(this);
	preset_row = ChildPart<HBoxContainer>(row);
	row->set_h_size_flags(SIZE_EXPAND_FILL);
	TextureRect *swatches = make_child<TextureRect>(row);
	preset_swatches = ChildPart<TextureRect>(swatches);
	// One control serves the presets: clicks on it go to _preset_input() and its drawing to
	// _update_presets().
	swatches->connect("gui_input"_name, this, "_preset_input"_name);
	swatches->connect("draw"_name, this, "_update_presets"_name);

	row = make_child<HBoxContainer>(this);
	add_preset_row = ChildPart<HBoxContainer>(row);
	row->set_h_size_flags(SIZE_EXPAND_FILL);
	Button *button = make_child<Button>(row);
	add_preset_button = ChildPart<Button>(button);
	button->set_tooltip(tr("Add current color as a preset."));
	button->connect("pressed"_name, this, "_add_preset_pressed"_name);
}

void ColorPicker::store_color(const Color &p_color, bool p_with_sliders) {
	color = p_color;
	// HSV values are derived only from a colour that did not come from them. With the saturation
	// at 0 a hue of 200 gives plain grey, and deriving it again would throw the hue slider back.
	if (color != last_hsv_color) {
		hsv_hue = color.get_h();
		hsv_saturation = color.get_s();
		hsv_value = color.get_v();
		last_hsv_color = color;
	}
	// Outside the tree only the values are stored; entering the tree refreshes the children.
	if (is_inside_tree()) {
		refresh_color(p_with_sliders);
	}
}

// p_with_sliders is false when the sliders themselves are the source, so that they are not
// rewritten during a drag. If a listener frees the picker meanwhile, nothing may be touched any
// more, not even the flag.
void ColorPicker::refresh_color(bool p_with_sliders) {
	const ObjectGuard guard(this);
	refreshing = true;
	if (p_with_sliders) {
		_refresh_sliders();
	}
	if (!guard) {
		return;
	}
	refresh_text();
	sample_swatch.call<&CanvasItem::update>();
	sv_square.call<&CanvasItem::update>();
	hue_strip.call<&CanvasItem::update>();
	refreshing = false;
}

// One less than the power of two that holds the value; at least a byte.
static double get_byte_limit(double p_value) {
	double limit = 256;
	// A red of 1 gives 255 and keeps the limit at 255. A red of 2 gives 510, so the limit doubles
	// once to 511. The second condition ends the loop for an infinite value.
	while (limit < std::floor(p_value) && limit < std::numeric_limits<float>::max()) {
		limit *= 2;
	}
	return limit - 1;
}

void ColorPicker::_refresh_sliders() {
	struct Channel {
		double max, value;
	} channels[CHANNEL_COUNT];
	for (int i = 0; i < CHANNEL_COUNT; ++i) {
		const double byte = color[i] * 255;
		// Raw mode shows the stored numbers themselves, with alpha up to 1 and the others up to
		// 100. Otherwise they appear as bytes, with room for colours brighter than 1.
		channels[i] = raw_mode ? Channel{ i == 3 ? 1.0 : 100.0, color[i] } : Channel{ get_byte_limit(byte), byte };
	}
	// Replaces all four channels. The stored hue runs from 0 to 1, so 0.5 shows as 180 degrees.
	if (hsv_mode) {
		channels[0] = { 359, hsv_hue * 360 };
		channels[1] = { 100, hsv_saturation * 100 };
		channels[2] = { 100, hsv_value * 100 };
		channels[3] = { 255, color.a * 255 };
	}
	const double step = raw_mode ? 0.01 : 1;
	const ObjectGuard guard(this);
	for (int i = 0; guard && i < CHANNEL_COUNT; ++i) {
		// A copy, so that the remaining calls do not read a member of a picker that a listener has
		// just freed.
		const ChildPart<HSlider> slider = channel_sliders[i];
		slider.call<&Range::set_step>(step);
		// The maximum must be set before the value, which would otherwise be cut to the old limit:
		// 510 would not get past 255.
		slider.call<&Range::set_max>(channels[i].max);
		slider.call<&Range::set_value>(channels[i].value);
	}
}

void ColorPicker::refresh_mode_controls() {
	for (int i = 0; i < 3; ++i) {
		// Picks one letter of the mode's name, so channel 1 shows S or G.
		channel_labels[i].call<&Label::set_text>(String(hsv_mode ? "HSV" : "RGB").substr(i, 1));
	}
	// The modes exclude each other. Each setter refuses while the other mode is on, and the
	// disabled toggle shows that.
	raw_toggle.call<&BaseButton::set_disabled>(hsv_mode);
	hsv_toggle.call<&BaseButton::set_disabled>(raw_mode);
	channel_spin_boxes[3].call<&CanvasItem::set_visible>(edit_alpha);
	channel_sliders[3].call<&CanvasItem::set_visible>(edit_alpha);
	channel_labels[3].call<&CanvasItem::set_visible>(edit_alpha);
}

void ColorPicker::refresh_text() {
	if (code_text_mode) {
		String text = "Color(" + String::num(color.r) + ", " + String::num(color.g) + ", " + String::num(color.b);
		// Alpha is written only if it can be edited and differs from opaque, as in Color(1, 0.5,
		// 0, 0.25).
		if (edit_alpha && color.a < 1) {
			text += ", " + String::num(color.a);
		}
		text_field.call<&LineEdit::set_text>(text + ")");
	}
	// Digits say nothing of what lies beyond.
	const bool is_in_range = MAX(color.r, MAX(color.g, color.b)) <= 1 && MIN(color.r, MIN(color.g, color.b)) >= 0;
	if (is_in_range && !code_text_mode) {
		text_field.call<&LineEdit::set_text>(_get_digits(color));
	}
	// For a colour such as (2, 0, 0) the field is hidden in both text modes. _html_entered()
	// ignores a hidden field, so its outdated digits cannot replace the colour.
	text_mode_button.call<&CanvasItem::set_visible>(is_in_range);
	text_field.call<&CanvasItem::set_visible>(is_in_range);
}

void ColorPicker::set_edit_alpha(bool p_show) {
	edit_alpha = p_show;
	refresh_mode_controls();
	if (is_inside_tree()) {
		// The text depends on edit_alpha too, so it has to be written again.
		refresh_color();
	}
}

void ColorPicker::set_hsv_mode(bool p_mode) {
	if (p_mode == hsv_mode || raw_mode) {
		return;
	}
	// Must be set before the toggle is pressed. The toggled signal calls this method again, and
	// the call returns at once because the mode is already equal.
	hsv_mode = p_mode;
	const ObjectGuard guard(this);
	hsv_toggle.call<&BaseButton::set_pressed>(p_mode);
	if (guard && is_inside_tree()) {
		refresh_mode_controls();
		refresh_color();
	}
}

// The counterpart of set_hsv_mode(), with the same order of steps; it does nothing while HSV mode
// is on.
void ColorPicker::set_raw_mode(bool p_mode) {
	if (p_mode == raw_mode || hsv_mode) {
		return;
	}
	raw_mode = p_mode;
	const ObjectGuard guard(this);
	raw_toggle.call<&BaseButton::set_pressed>(p_mode);
	if (guard && is_inside_tree()) {
		refresh_mode_controls();
		refresh_color();
	}
}

void ColorPicker::_value_changed(double) {
	// The sliders are being written one after another by a refresh, so together they do not yet
	// make up a colour.
	if (refreshing) {
		return;
	}
	float values[CHANNEL_COUNT];
	for (int i = 0; i < CHANNEL_COUNT; ++i) {
		values[i] = float(channel_sliders[i].call<&Range::get_value>());
	}
	if (hsv_mode) {
		hsv_hue = values[0] / 360;
		hsv_saturation = values[1] / 100;
		hsv_value = values[2] / 100;
		color = Color::from_hsv(hsv_hue, hsv_saturation, hsv_value, values[3] / 255);
		// Marks the colour as made from these HSV values, so that store_color() leaves them alone.
		last_hsv_color = color;
	} else {
		for (int i = 0; i < CHANNEL_COUNT; ++i) {
			// Back from the scale of _refresh_sliders(): a byte of 127.5 would be 0.5, while raw
			// values are taken as they are.
			color[i] = raw_mode ? values[i] : values[i] / 255;
		}
	}
	store_color(color, false);
	_tell_color();
}

void ColorPicker::_html_entered(const String &p_text) {
	if (refreshing || code_text_mode || !text_field.call<&CanvasItem::is_visible>()) {
		return;
	}
	// The digits of the present colour are less exact than it is. They come back whenever the focus leaves the field.
	if (p_text != _get_digits(color)) {
		const float alpha = color.a;
		color = Color::html(p_text);
		// Without alpha editing the typed text cannot change the alpha, whatever it contains.
		if (!edit_alpha) {
			color.a = alpha;
		}
	}
	if (!is_inside_tree()) {
		return;
	}
	const ObjectGuard guard(this);
	store_color(color);
	if (guard) {
		_tell_color();
	}
}

// The field's context menu takes the focus while it is open, which does not count as leaving the
// field. A null field has no menu.
static bool is_menu_open(const LineEdit *p_field) {
	const PopupMenu *menu = p_field ? p_field->get_menu() : nullptr;
	return menu && menu->is_visible();
}

void ColorPicker::_html_focus_exit() {
	const LineEdit *field = text_field.get();
	if (!field || is_menu_open(field)) {
		return;
	}
	// Entering the text tells the new colour to listeners, which may free the picker before the
	// selection is cleared.
	const ObjectGuard guard(this);
	_html_entered(field->get_text());
	if (guard) {
		_focus_exit();
	}
}

void ColorPicker::_text_type_toggled() {
	code_text_mode = !code_text_mode;
	text_mode_button.call<&Button::set_text>(String(code_text_mode ? "" : "#"));
	text_mode_button.call<&Button::set_button_icon>(code_text_mode ? get_icon("Script", "EditorIcons") : Ref<Texture>());
	// Code text is only for reading; _html_entered() refuses it as well.
	text_field.call<&LineEdit::set_editable>(!code_text_mode);
	// Writes the text anew in the form just chosen.
	refresh_color();
}

static void select_text(LineEdit *p_field, bool p_all) {
	if (p_field && p_all) {
		p_field->select_all();
	} else if (p_field) {
		p_field->deselect();
	}
}

// Selects the whole text of the field that has the focus, so typing replaces it, and clears the
// selection in the others.
void ColorPicker::_focus_enter() {
	const bool is_text = text_field.call<&Control::has_focus>();
	select_text(text_field.get(), is_text);
	for (const ChildPart<SpinBox> &spin_box : channel_spin_boxes) {
		LineEdit *field = spin_box.call<&SpinBox::get_line_edit>();
		select_text(field, !is_text && field && field->has_focus());
	}
}

void ColorPicker::_focus_exit() {
	for (const ChildPart<SpinBox> &spin_box : channel_spin_boxes) {
		LineEdit *field = spin_box.call<&SpinBox::get_line_edit>();
		// A field with its menu open keeps its selection, because commands such as copying work on
		// it.
		if (!is_menu_open(field)) {
			select_text(field, false);
		}
	}
	select_text(text_field.get(), false);
}

void ColorPicker::_sample_draw() {
	TextureRect *swatch = sample_swatch.get();
	if (!swatch) {
		return;
	}
	// The width comes from the square above, so the sample ends where the square ends and leaves
	// the rest of the swatch empty.
	const Rect2 rect(0, 0, sv_square.call<&Control::get_size>().x, swatch->get_size().y * 0.95f);
	// The pattern has to be painted first to show through a translucent colour.
	if (color.a < 1) {
		swatch->draw_texture_rect(get_icon("preset_bg"_name), rect, true);
	}
	swatch->draw_rect(rect, color);
	// A channel above 1 cannot be shown at its true brightness, so the sample is marked.
	if (MAX(color.r, MAX(color.g, color.b)) > 1) {
		draw_picture(get_icon("overbright_indicator"_name), swatch, Point2());
	}
}

void ColorPicker::_apply_icons() {
	pick_button.call<&Button::set_button_icon>(get_icon("screen_picker"_name));
	add_preset_button.call<&Button::set_button_icon>(get_icon("add_preset"_name));
	refresh_mode_controls();
}

void ColorPicker::_fit_popup() {
	if (Popup *popup = cast_to<Popup>(get_parent())) {
		// Counted twice, once for each side: a margin of 4 makes the popup 8 larger both ways.
		const float margin = get_constant("margin"_name) * 2;
		popup->set_size(get_combined_minimum_size() + Size2(margin, margin));
	}
}

Variant ColorPicker::get_stored_value(const StringName &p_property, Receiver p_receiver) const {
	const Variant value = BoxContainer::get_stored_value(p_property, p_receiver);
	// The margin added on being parented is taken off again for everyone but a placed child.
	// Stored with it, the margins would grow each time the value is loaded and parented again.
	if (p_receiver != Receiver::PLACED_CHILD) {
		for (const char *margin : { "margin_left", "margin_top", "margin_right", "margin_bottom" }) {
			if (p_property == margin) {
				return double(value) - parent_margin;
			}
		}
	}
	return value;
}

void ColorPicker::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			_apply_icons();
			// Makes up for the refreshes that were skipped while the picker was outside the tree.
			refresh_color();
			break;
		case NOTIFICATION_THEME_CHANGED: _apply_icons(); break;
		case NOTIFICATION_PARENTED: {
			const int margin = get_constant("margin"_name);
			// Only the difference from the margin already applied is added. Starting from 0, a
			// theme margin of 4 adds 4, a second parent with the same margin adds 0, and one with
			// 6 adds 2.
			const int change = margin - std::exchange(parent_margin, margin);
			for (int i = 0; i < 4; ++i) {
				set_margin(Margin(i), get_margin(Margin(i)) + change);
			}
			break;
		}
		case NOTIFICATION_VISIBILITY_CHANGED: _fit_popup(); break;
		// Nobody could close the overlay any more.
		case NOTIFICATION_EXIT_TREE: dragging = false; [[fallthrough]];
		case NOTIFICATION_WM_QUIT_REQUEST: screen_overlay.call<&CanvasItem::hide>(); break;
		case NOTIFICATION_PREDELETE:
			// Queued rather than deleted at once, so the overlay is not destroyed in the middle of
			// work on the tree.
			if (Control *overlay = screen_overlay.get(); overlay && overlay->is_inside_tree()) {
				overlay->queue_free();
			}
			break;
	}
}

// The connections above name their methods by text, so the private handlers must be bound here
// too. Renaming one means changing both places.
void ColorPicker::_bind_methods() {
	ClassDB::bind_method({ "set_pick_color", "color" }, &ColorPicker::set_pick_color);
	ClassDB::bind_method({ "get_pick_color" }, &ColorPicker::get_pick_color);
	ClassDB::bind_method({ "set_hsv_mode", "mode" }, &ColorPicker::set_hsv_mode);
	ClassDB::bind_method({ "is_hsv_mode" }, &ColorPicker::is_hsv_mode);
	ClassDB::bind_method({ "set_raw_mode", "mode" }, &ColorPicker::set_raw_mode);
	ClassDB::bind_method({ "is_raw_mode" }, &ColorPicker::is_raw_mode);
	ClassDB::bind_method({ "set_deferred_mode", "mode" }, &ColorPicker::set_deferred_mode);
	ClassDB::bind_method({ "is_deferred_mode" }, &ColorPicker::is_deferred_mode);
	ClassDB::bind_method({ "set_edit_alpha", "show" }, &ColorPicker::set_edit_alpha);
	ClassDB::bind_method({ "is_editing_alpha" }, &ColorPicker::is_editing_alpha);
	ClassDB::bind_method({ "set_presets_enabled", "enabled" }, &ColorPicker::set_presets_enabled);
	ClassDB::bind_method({ "are_presets_enabled" }, &ColorPicker::are_presets_enabled);
	ClassDB::bind_method({ "set_presets_visible", "visible" }, &ColorPicker::set_presets_visible);
	ClassDB::bind_method({ "are_presets_visible" }, &ColorPicker::are_presets_visible);
	ClassDB::bind_method({ "add_preset", "color" }, &ColorPicker::add_preset);
	ClassDB::bind_method({ "erase_preset", "color" }, &ColorPicker::erase_preset);
	ClassDB::bind_method({ "get_presets" }, &ColorPicker::get_presets);
	ClassDB::bind_method({ "_value_changed" }, &ColorPicker::_value_changed);
	ClassDB::bind_method({ "_html_entered" }, &ColorPicker::_html_entered);
	ClassDB::bind_method({ "_text_type_toggled" }, &ColorPicker::_text_type_toggled);
	ClassDB::bind_method({ "_add_preset_pressed" }, &ColorPicker::_add_preset_pressed);
	ClassDB::bind_method({ "_screen_pick_pressed" }, &ColorPicker::_screen_pick_pressed);
	ClassDB::bind_method({ "_sample_draw" }, &ColorPicker::_sample_draw);
	ClassDB::bind_method({ "_update_presets" }, &ColorPicker::_update_presets);
	ClassDB::bind_method({ "_hsv_draw" }, &ColorPicker::_hsv_draw);
	ClassDB::bind_method({ "_uv_input" }, &ColorPicker::_uv_input);
	ClassDB::bind_method({ "_w_input" }, &ColorPicker::_w_input);
	ClassDB::bind_method({ "_preset_input" }, &ColorPicker::_preset_input);
	ClassDB::bind_method({ "_screen_input" }, &ColorPicker::_screen_input);
	ClassDB::bind_method({ "_focus_enter" }, &ColorPicker::_focus_enter);
	ClassDB::bind_method({ "_focus_exit" }, &ColorPicker::_focus_exit);
	ClassDB::bind_method({ "_html_focus_exit" }, &ColorPicker::_html_focus_exit);

	// The accessors are named by text as well and must match methods bound above.
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_pick_color", "get_pick_color");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "edit_alpha"), "set_edit_alpha", "is_editing_alpha");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "hsv_mode"), "set_hsv_mode", "is_hsv_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "raw_mode"), "set_raw_mode", "is_raw_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "deferred_mode"), "set_deferred_mode", "is_deferred_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "presets_enabled"), "set_presets_enabled", "are_presets_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "presets_visible"), "set_presets_visible", "are_presets_visible");

	BIND_SIGNAL(MethodInfo("color_changed", PropertyInfo(Variant::COLOR, "color")));
	BIND_SIGNAL(MethodInfo("preset_added", PropertyInfo(Variant::COLOR, "color")));
	BIND_SIGNAL(MethodInfo("preset_removed", PropertyInfo(Variant::COLOR, "color")));
}
