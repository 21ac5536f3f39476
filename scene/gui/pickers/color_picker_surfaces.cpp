/*
 * Draws the square, the hue strip and the presets, and turns mouse events on them and on the
 * screen overlay into colours. The square and the strip change the remembered hue, saturation and
 * value, which `_store_hsv` makes into the colour; a preset or a pixel from the screen is stored
 * directly. Storing and telling are separate steps, so a drag in deferred mode and a pick from the
 * screen can store many colours and tell of the last one. Either step may run handlers that free
 * the picker, so a guard is asked before members are used again.
 */
#include "core/engine/engine.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/pickers/color_picker.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

static constexpr int swatches_per_row = 10;

// Draws the square for 0 and the strip for 1.
void ColorPicker::_hsv_draw(int p_which, Control *p_control) {
	const Size2 size = p_control ? p_control->get_size() : Size2();
	if (size.x <= 0 || size.y <= 0) {
		return;
	}
	const Color hue = Color::from_hsv(hsv_hue, 1, 1);
	if (p_which == 0) {
		const Vector<Vector2> corners = { Vector2(), Vector2(size.x, 0), size, Vector2(0, size.y) };
		const Color white(1, 1, 1);
		const Color black(0, 0, 0);
		p_control->draw_polygon(corners, { white, white, black, black });
		// The layer below runs from white at the top to black at the bottom; this one lays the hue
		// over it, from clear at the left to opaque at the right. The top right corner becomes the
		// pure hue. The clear corner keeps the hue's channels, since blending from clear black
		// would darken the middle.
		p_control->draw_polygon(corners, { Color(hue.r, hue.g, hue.b, 0), hue, black, Color(0, 0, 0, 0) });
		const int x = to_pixels(CLAMP(size.x * hsv_saturation, 0.0f, size.x));
		// Value grows upwards while y grows downwards: in a square 200 high, 0.75 lies at 50. A
		// value of 1.5 would lie at -100 and is held at the top edge.
		const int y = to_pixels(CLAMP(size.y - size.y * hsv_value, 0.0f, size.y));
		const Color cursor(1 - color.r, 1 - color.g, 1 - color.b);
		p_control->draw_line(Point2(x, 0), Point2(x, size.y), cursor);
		p_control->draw_line(Point2(0, y), Point2(size.x, y), cursor);
	} else if (p_which == 1) {
		p_control->draw_texture_rect(get_icon("color_hue"_name), Rect2(Point2(), size), false);
		// This equals size.y * hsv_hue, the inverse of what `_w_input` reads: a hue of 0.25 lies
		// at 50 on a strip 200 high.
		const int y = to_pixels(size.y - size.y * (1 - hsv_hue));
		p_control->draw_line(Point2(0, y), Point2(size.x, y), hue.inverted());
	}
}

// The remembered terms become the colour.
void ColorPicker::_store_hsv() {
	// Alpha comes from the current colour, as neither the square nor the strip edits it.
	last_hsv_color = Color::from_hsv(hsv_hue, hsv_saturation, hsv_value, color.a);
	store_color(last_hsv_color);
}

// 0 to 1 along one axis.
static float get_fraction(float p_place, float p_length) { return p_length > 0 ? CLAMP(p_place, 0.0f, p_length) / p_length : 0; }

// A left press starts a drag and already sets the colour, and motion carries it on. The release
// changes nothing, because the colour is stored by then; in deferred mode it is the moment to
// tell.
void ColorPicker::_uv_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	if (button) {
		const bool is_left = button->get_button_index() == BUTTON_LEFT;
		dragging = is_left && button->is_pressed();
		if (!dragging) {
			if (deferred_mode && is_left) {
				_tell_color();
			}
			return;
		}
	} else if (!dragging || !cast_to<InputEventMouseMotion>(p_event.ptr())) {
		return;
	}
	// Only a button or motion event gets this far, and both derive from the class cast to, so the
	// result is not null.
	const Point2 position = cast_to<InputEventMouse>(p_event.ptr())->get_position();
	const Size2 size = sv_square.call<&Control::get_size>();
	// Places outside the square count as its edge: x = 250 in a square 200 wide gives a saturation
	// of 1.
	hsv_saturation = get_fraction(position.x, size.x);
	hsv_value = 1 - get_fraction(position.y, size.y);
	const ObjectGuard guard(this);
	_store_hsv();
	if (guard && !deferred_mode) {
		_tell_color();
	}
}

// Unlike in `_uv_input`, a release runs through to the end. It leaves the hue alone, as `dragging`
// is false by then, but stores the colour again and tells of it in both modes.
void ColorPicker::_w_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	bool is_end = false;
	if (button) {
		const bool is_left = button->get_button_index() == BUTTON_LEFT;
		dragging = is_left && button->is_pressed();
		is_end = is_left && !button->is_pressed();
	} else if (!dragging || !cast_to<InputEventMouseMotion>(p_event.ptr())) {
		return;
	}
	if (dragging) {
		hsv_hue = get_fraction(cast_to<InputEventMouse>(p_event.ptr())->get_position().y, hue_strip.call<&Control::get_size>().y);
	}
	const ObjectGuard guard(this);
	_store_hsv();
	if (guard && (!deferred_mode || is_end)) {
		_tell_color();
	}
}

// Cells fill row by row and are as large as the add button. With cells of 20 x 20, preset 13 is in
// column 3 of row 1, at (60, 20).
Rect2 ColorPicker::_get_preset_cell(int p_preset) const {
	const Size2 size = add_preset_button.call<&Control::get_size>();
	return Rect2(Point2(to_pixels(p_preset % swatches_per_row * size.x), to_pixels(p_preset / swatches_per_row * size.y)), size);
}

// Drawing calls work only while the swatches are being drawn, so `add_preset` and `erase_preset`
// ask for a redraw with `update` and do not call this.
void ColorPicker::_update_presets() {
	TextureRect *swatches = preset_swatches.get();
	if (!swatches) {
		return;
	}
	const Size2 cell = _get_preset_cell(0).size;
	// Rounded up: 10 presets need one row, 11 need two and none need no row.
	const int row_count = (presets.size() + swatches_per_row - 1) / swatches_per_row;
	const Size2 area(cell.x * MIN(presets.size(), swatches_per_row), cell.y * row_count);
	swatches->set_custom_minimum_size(area);
	preset_row.call<&Control::set_custom_minimum_size>(area);
	for (int i = 0; i < presets.size(); ++i) {
		swatches->draw_rect(_get_preset_cell(i), presets[i]);
	}
	_fit_popup();
}

void ColorPicker::add_preset(const Color &p_color) {
	// Erasing first moves a colour that is already listed to the end, where it would otherwise
	// stand twice.
	presets.erase(p_color);
	presets.push_back(p_color);
	preset_swatches.call<&CanvasItem::update>();
}

void ColorPicker::erase_preset(const Color &p_color) {
	const int at = presets.find(p_color);
	if (at >= 0) {
		presets.remove(at);
		preset_swatches.call<&CanvasItem::update>();
	}
}

PoolColorArray ColorPicker::get_presets() const {
	PoolColorArray list;
	list.resize(presets.size());
	PoolColorArray::Write write = list.write();
	for (int i = 0; i < presets.size(); ++i) {
		write[i] = presets[i];
	}
	return list;
}

// This covers adding; removal by right click is checked in `_preset_input`.
void ColorPicker::set_presets_enabled(bool p_enabled) {
	presets_enabled = p_enabled;
	add_preset_button.call<&BaseButton::set_disabled>(!p_enabled);
	add_preset_button.call<&Control::set_focus_mode>(p_enabled ? FOCUS_ALL : FOCUS_NONE);
}

void ColorPicker::set_presets_visible(bool p_visible) {
	presets_visible = p_visible;
	preset_separator.call<&CanvasItem::set_visible>(p_visible);
	preset_row.call<&CanvasItem::set_visible>(p_visible);
	add_preset_row.call<&CanvasItem::set_visible>(p_visible);
}

// The last one that begins before the position; the edges count to the cells before.
int ColorPicker::_find_preset_at(const Point2 &p_position) const {
	// Counting down finds the latest match: with 13 presets in cells of 20 x 20, (45, 30) gives
	// 12, which begins at (40, 20). Preset 0 is not tested, being what remains when no other fits.
	for (int i = presets.size() - 1; i > 0; --i) {
		const Point2 begin = _get_preset_cell(i).position;
		if (begin.x < p_position.x && begin.y < p_position.y) {
			return i;
		}
	}
	return presets.empty() ? -1 : 0;
}

void ColorPicker::_preset_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouse *mouse = cast_to<InputEventMouse>(p_event.ptr());
	const int preset = mouse ? _find_preset_at(mouse->get_position()) : -1;
	if (preset < 0) {
		return;
	}
	// Taken as a copy, because the colour is still needed for the signal after `erase_preset` has
	// removed the entry.
	const Color chosen = presets[preset];
	const ObjectGuard guard(this);
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	if (!button) {
		preset_swatches.call<&Control::set_tooltip>(
				vformat(tr("Color: #%s\nLMB: Set color\nRMB: Remove preset"), chosen.to_html(chosen.a < 1)));
	} else if (button->is_pressed() && button->get_button_index() == BUTTON_LEFT) {
		store_color(chosen);
		if (guard) {
			_tell_color();
		}
	} else if (button->is_pressed() && button->get_button_index() == BUTTON_RIGHT && presets_enabled) {
		erase_preset(chosen);
		emit_signal("preset_removed", chosen);
		if (guard) {
			add_preset_button.call<&CanvasItem::show>();
		}
	}
}

void ColorPicker::_add_preset_pressed() {
	add_preset(color);
	emit_signal("preset_added", color);
}

void ColorPicker::_screen_pick_pressed() {
	if (!is_inside_tree()) {
		return;
	}
	Control *overlay = screen_overlay.get();
	if (!overlay) {
		overlay = memnew(Control);
		screen_overlay = ChildPart<Control>(overlay);
		get_tree()->get_root()->add_child(overlay);
		overlay->set_as_toplevel(true);
		overlay->set_anchors_and_margins_preset(PRESET_WIDE);
		overlay->set_default_cursor_shape(CURSOR_POINTING_HAND);
		overlay->connect("gui_input"_name, this, "_screen_input"_name);
		if (ToolButton *button = pick_button.get()) {
			// The button is just being pressed.
			overlay->call_deferred("connect"_name, "hide", button, "set_pressed", Array({ false }));
		}
	}
	// The overlay is kept between uses, so it has to be lifted above whatever the root has been
	// given since.
	overlay->raise();
	overlay->show_modal();
}

void ColorPicker::_screen_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (!is_inside_tree()) {
		return;
	}
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	if (button && button->get_button_index() == BUTTON_LEFT && !button->is_pressed()) {
		const ObjectGuard guard(this);
		_tell_color();
		if (guard) {
			// Nothing needs the picture once the pick is over, and an empty reference makes the
			// next pick read a new one.
			screen_picture.unref();
			screen_overlay.call<&CanvasItem::hide>();
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		_pick_from_screen(motion->get_global_position());
	}
}

// The picker must be in the tree, which `_screen_input` checks. The colour is stored without
// telling, as that waits for the release.
void ColorPicker::_pick_from_screen(const Point2 &p_position) {
	const Viewport *root = get_tree()->get_root();
	const Rect2 shown = root->get_visible_rect();
	if (!shown.has_point(p_position)) {
		return;
	}
	// Reading it back is slow, and the mouse moves several times a frame.
	const uint64_t frame = Engine::get_singleton()->get_frames_drawn();
	if (screen_picture.is_null() || screen_picture_frame != frame) {
		screen_picture = root->get_texture()->get_data();
		screen_picture_frame = frame;
	}
	if (screen_picture.is_null() || screen_picture->is_empty()) {
		return;
	}
	// The picture's rows run upwards, and it may have another size than what it shows.
	const Size2 size = screen_picture->get_size();
	// With 800 x 600 shown from the origin and a picture of 1600 x 1200, the point (100, 150)
	// becomes (200, 900).
	const Point2 place = Point2(p_position.x - shown.position.x, shown.get_end().y - p_position.y) * size / shown.size;
	// Pixels can be read only between `lock` and `unlock`.
	screen_picture->lock();
	// At the top edge of the window y comes out as the full height, one past the last row, so both
	// coordinates are limited to the last pixel.
	const Color picked =
			screen_picture->get_pixel(MIN(to_pixels(place.x), to_pixels(size.x) - 1), MIN(to_pixels(place.y), to_pixels(size.y) - 1));
	screen_picture->unlock();
	store_color(picked);
}
