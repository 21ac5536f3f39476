/*
 * Turns mouse input, theme entries and viewport changes into a popup that is drawn, moved, resized
 * and closed like a small window. A left press stores in drag_kind what was grabbed; motion then
 * goes to _drag until the release, and otherwise only picks the cursor. Both the press and the
 * cursor ask _drag_area_at, so the cursor announces what a press would do. Points are local to the
 * content, so the title bar has negative y. After steps that can run foreign code, an ObjectGuard
 * is asked before the dialog is touched again.
 */
#include "scene/gui/popups/window_dialog.h"

#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/styles/style_box_texture.h"
#include "scene/viewport/viewport.h"

// All dialogs share the look of this class.
static const StringName &type() { return "WindowDialog"_name; }

WindowDialog::WindowDialog() {
	TextureButton *button = memnew(TextureButton);
	add_child(button);
	close_button = ChildPart<TextureButton>(button);
	button->connect("pressed"_name, this, "_closed"_name);
	// The title bar lies above the rectangle; the renderer must know of it to draw what is on the bar afterwards.
	set_visibility_clip_disabled(true);
}

void WindowDialog::_closed() {
	// _on_close is virtual and may free the dialog, so the guard has to exist before the call and
	// be asked after it.
	const ObjectGuard guard(this);
	_on_close();
	if (guard) {
		hide();
	}
}

void WindowDialog::_apply_theme() {
	TextureButton *button = close_button.get();
	if (!button) {
		return;
	}
	button->set_normal_texture(get_icon("close"_name, type()));
	button->set_pressed_texture(get_icon("close"_name, type()));
	button->set_hover_texture(get_icon("close_highlight"_name, type()));
	// Anchored to the right edge, the button keeps its distance when the width changes: with a
	// close_h_ofs of 18 and a width of 200 its left side is at 182. The negative vertical offset
	// lifts it onto the title bar.
	button->set_anchor(MARGIN_LEFT, ANCHOR_END);
	button->set_begin(Point2(-get_constant("close_h_ofs"_name, type()), -get_constant("close_v_ofs"_name, type())));
}

void WindowDialog::_draw() {
	const Ref<StyleBox> panel = get_stylebox("panel"_name, type());
	draw_box(panel, this, Rect2(Point2(), get_size()));
	const Ref<Font> font = get_font("title_font"_name, type());
	if (font.is_valid()) {
		const int height = to_pixels(font->get_height() - font->get_descent() * 2);
		// The baseline that centres the text in the bar. A title_height of 20 and a text height of
		// 10 give -5, which is half the text below the bar's middle at -10. The text height is
		// also the indent from the left.
		const int y = (height - get_constant("title_height"_name, type())) / 2;
		font->draw(get_canvas_item(), Point2(height, y), translated_title, get_color("title_color"_name, type()),
				to_pixels(get_size().x - get_box_size(panel).x));
	}
}

bool WindowDialog::has_point(const Point2 &p_point) const {
	const float title_height = get_constant("title_height"_name, type());
	const Rect2 window(0, -title_height, get_size().x, get_size().y + title_height);
	// Without the title bar in this area, presses on it would miss the dialog. For a size of 200
	// by 100, a title_height of 20 and a border of 4, a resizable dialog takes x from -4 to 204
	// and y from -24 to 104.
	return window.grow(resizable ? get_constant("scaleborder_size"_name, type()) : 0).has_point(p_point);
}

int WindowDialog::_drag_area_at(const Point2 &p_point) const {
	if (resizable) {
		const int border = get_constant("scaleborder_size"_name, type());
		int edges = DRAG_KIND_NONE;
		// The top border is the upper strip of the title bar, not of the content: with a border of
		// 4 and a title_height of 20 it is y below -16. Edges are tested before the move area, so
		// the rest of the bar moves the dialog.
		if (p_point.y < border - get_constant("title_height"_name, type())) {
			edges |= DRAG_KIND_TOP;
		} else if (p_point.y >= get_size().y - border) {
			edges |= DRAG_KIND_BOTTOM;
		}
		if (p_point.x < border) {
			edges |= DRAG_KIND_LEFT;
		} else if (p_point.x >= get_size().x - border) {
			edges |= DRAG_KIND_RIGHT;
		}
		if (edges) {
			return edges;
		}
	}
	return p_point.y < 0 ? DRAG_KIND_MOVE : DRAG_KIND_NONE;
}

void WindowDialog::_press(const InputEventMouseButton &p_event) {
	const Point2 pointer = get_global_mouse_position();
	drag_kind = _drag_area_at(p_event.get_position());
	if (drag_kind) {
		drag_offset = pointer - get_position();
	}
	// Adding this to a later pointer gives the far corner again, so the grabbed edge does not jump
	// to the pointer.
	drag_offset_far = get_position() + get_size() - pointer;
}

void WindowDialog::_drag() {
	Point2 pointer = get_global_mouse_position();
	// Keeps the pointer from pulling the title bar out of reach above the shown area.
	pointer.y = MAX(pointer.y, get_shown_canvas_rect().position.y);
	Rect2 rect = get_rect();
	const Size2 minimum = get_combined_minimum_size();
	if (drag_kind == DRAG_KIND_MOVE) {
		rect.position = pointer - drag_offset;
	} else {
		const int near_edges[2] = { DRAG_KIND_LEFT, DRAG_KIND_TOP };
		const int far_edges[2] = { DRAG_KIND_RIGHT, DRAG_KIND_BOTTOM };
		for (int axis = 0; axis < 2; ++axis) {
			if (drag_kind & near_edges[axis]) {
				// The other edge stays.
				const int end = to_pixels(rect.position[axis] + rect.size[axis]);
				// Stops the near edge where the minimum size is reached; otherwise the dialog
				// would be pushed along. From position 100, size 200 and minimum 120, the end is
				// 300 and the position goes no further than 180.
				rect.position[axis] = MIN(pointer[axis] - drag_offset[axis], float(to_pixels(end - minimum[axis])));
				rect.size[axis] = end - rect.position[axis];
			} else if (drag_kind & far_edges[axis]) {
				rect.size[axis] = pointer[axis] - rect.position[axis] + drag_offset_far[axis];
			}
		}
	}
	// Resizing can run code that frees the dialog, hence the test before the position is set.
	const ObjectGuard guard(this);
	set_size(rect.size);
	if (guard) {
		set_position(rect.position);
	}
}

void WindowDialog::_show_cursor(const Point2 &p_position) {
	CursorShape shape = CURSOR_ARROW;
	if (resizable) {
		switch (_drag_area_at(p_position)) {
			case DRAG_KIND_TOP:
			case DRAG_KIND_BOTTOM: shape = CURSOR_VSIZE; break;
			case DRAG_KIND_LEFT:
			case DRAG_KIND_RIGHT: shape = CURSOR_HSIZE; break;
			case DRAG_KIND_TOP | DRAG_KIND_RIGHT:
			case DRAG_KIND_BOTTOM | DRAG_KIND_LEFT: shape = CURSOR_BDIAGSIZE; break;
			case DRAG_KIND_TOP | DRAG_KIND_LEFT:
			case DRAG_KIND_BOTTOM | DRAG_KIND_RIGHT: shape = CURSOR_FDIAGSIZE; break;
		}
	}
	if (get_cursor_shape() != shape) {
		set_default_cursor_shape(shape);
	}
}

void WindowDialog::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	if (const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr())) {
		if (button->get_button_index() == BUTTON_LEFT) {
			if (button->is_pressed()) {
				_press(*button);
			} else {
				drag_kind = DRAG_KIND_NONE;
			}
		}
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		// While something is dragged the cursor is left alone, even when the pointer gets off the
		// edge it grabbed.
		drag_kind ? _drag() : _show_cursor(motion->get_position());
	}
}

void WindowDialog::set_title(const String &p_title) {
	if (title != p_title) {
		title = p_title;
		_translate_title();
	}
}

void WindowDialog::_translate_title() {
	const String translation = tr(title);
	// Also reached when the language changes; layout and drawing are only bothered if the visible
	// text differs.
	if (translated_title != translation) {
		translated_title = translation;
		minimum_size_changed();
		update();
	}
}

int WindowDialog::_get_title_width() const {
	const int button = to_pixels(close_button.call<&TextureButton::get_combined_minimum_size>().x);
	// One and a half button widths on either side of the text, so that a centred title would clear
	// the button. A button of 16 adds 48.
	return to_pixels(get_text_size(get_font("title_font"_name, type()), translated_title).x) + 2 * (button + button / 2);
}

void WindowDialog::_clamp_to_viewport() {
	// What the frame draws around the rectangle.
	const Ref<StyleBox> panel = get_stylebox("panel"_name, type());
	const StyleBoxTexture *textured = cast_to<StyleBoxTexture>(panel.ptr());
	const StyleBoxFlat *flat = cast_to<StyleBoxFlat>(panel.ptr());
	const auto get_frame = [&](int p_margin) {
		return textured ? textured->get_expand_margin_size(Margin(p_margin)) : flat ? flat->get_expand_margin_size(Margin(p_margin)) : 0;
	};
	const Rect2 room = get_shown_canvas_rect();
	Point2 position = get_global_position() - room.position;
	Size2 size = get_size();
	for (int axis = 0; axis < 2; ++axis) {
		// Relies on the order of Margin: top follows left and bottom follows right, as y follows
		// x.
		const float begin = get_frame(MARGIN_LEFT + axis);
		const float end = get_frame(MARGIN_RIGHT + axis);
		const int available = to_pixels(room.size[axis]);
		const int length = to_pixels(size[axis]);
		// The near side wins when the dialog is too long. With 800 available and frames of 10, a
		// length of 300 may begin between 10 and 490; a length of 900 begins at 10 and is cut to
		// 780 below.
		position[axis] = to_pixels(MAX(begin, MIN(float(to_pixels(position[axis])), available - length - end)));
		size[axis] = to_pixels(MIN(float(length), available - begin - end));
	}
	const ObjectGuard guard(this);
	set_global_position(room.position + position);
	if (guard && resizable) {
		set_size(size);
	}
}

void WindowDialog::_on_viewport_resized() {
	if (is_visible()) {
		_clamp_to_viewport();
	}
}

void WindowDialog::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			if (!is_inside_tree()) {
				break;
			}
			// Must stay paired with the disconnect on leaving, since the dialog may enter another
			// viewport later.
			get_viewport()->connect("size_changed"_name, this, "_on_viewport_resized"_name);
			_apply_theme();
			break;
		case NOTIFICATION_EXIT_TREE:
			if (!is_inside_tree()) {
				break;
			}
			get_viewport()->disconnect("size_changed"_name, this, "_on_viewport_resized"_name);
			// A release that comes after the removal would not be seen, and the drag would go on
			// when the dialog returns.
			drag_kind = DRAG_KIND_NONE;
			break;
		case NOTIFICATION_THEME_CHANGED: _apply_theme(); break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_TRANSLATION_CHANGED: _translate_title(); break;
		case NOTIFICATION_MOUSE_EXIT:
			if (resizable && !drag_kind && get_default_cursor_shape() != CURSOR_ARROW) {
				set_default_cursor_shape(CURSOR_ARROW);
			}
			break;
	}
}

void WindowDialog::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &WindowDialog::_gui_input);
	ClassDB::bind_method({ "set_title", "title" }, &WindowDialog::set_title);
	ClassDB::bind_method({ "get_title" }, &WindowDialog::get_title);
	ClassDB::bind_method({ "set_resizable", "resizable" }, &WindowDialog::set_resizable);
	ClassDB::bind_method({ "get_resizable" }, &WindowDialog::get_resizable);
	// This and _on_viewport_resized are bound because signals are connected to them by name.
	ClassDB::bind_method({ "_closed" }, &WindowDialog::_closed);
	ClassDB::bind_method({ "_on_viewport_resized" }, &WindowDialog::_on_viewport_resized);
	ClassDB::bind_method({ "get_close_button" }, &WindowDialog::get_close_button);

	BIND_PROPERTY(
			PropertyInfo(Variant::STRING, "window_title", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT_INTL), "set_title", "get_title");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "resizable", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT_INTL), "set_resizable",
			"get_resizable");
}

void PopupDialog::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW) {
		// No type is passed here, so the WindowDialog look is not asked for.
		draw_box(get_stylebox("panel"_name), this, Rect2(Point2(), get_size()));
	}
}
