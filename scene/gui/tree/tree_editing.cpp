/*
 * Turns presses, drags and keys on cells into new values and reports them. A press or _edit_row
 * chooses the cell, keeps it in `editor_item` and `editor_column` and opens the menu or the text
 * field with its slider; the handlers of these write their result back into that cell. Check and
 * number cells can also change at once, without an editor. Changes are reported through
 * emit_cell_edited, and since its listeners may free the tree, members are touched afterwards only
 * if the result or an ObjectGuard allows it.
 */
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/number_text.h"
#include "scene/gui/tree/tree.h"
#include "scene/tree/scene_tree.h"

static Vector2 cut_fractions(const Vector2 &p_vector) { return Vector2(to_pixels(p_vector.x), to_pixels(p_vector.y)); }

// "High:5" has the value 5, while "High" and "High:" take their place in the list. _draw_range and
// _open_options both ask here, so the label shown matches the entry chosen.
int Tree::get_option_value(const String &p_option, int p_index) {
	const String value = p_option.get_slicec(':', 1);
	return p_option.find(":") < 0 || value.empty() ? p_index : value.to_int();
}

// The cell is stored before the signal goes out, so that listeners can ask which one it was.
// Callers go on with the tree only if the result is true.
bool Tree::emit_cell_edited(int p_column, TreeItem *p_item, bool p_left_button) {
	edited_item = p_item;
	edited_column = p_column;
	return _tell(p_left_button ? "item_edited"_name : "item_rmb_edited"_name);
}

void Tree::_toggle_check(TreeItem *p_item, int p_column) {
	p_item->set_checked(p_column, !p_item->is_checked(p_column));
	if (emit_cell_edited(p_column, p_item)) {
		// Listeners of the first signal may have edited another cell, so the pair is set again for
		// the second one.
		edited_item = p_item;
		edited_column = p_column;
		_tell("item_checked"_name);
	}
}

void Tree::_press_cell(const Press &p_press) {
	TreeItem *const item = p_press.item;
	const int column = p_press.column;
	const TreeItem::Cell &cell = std::as_const(item->cells)[column];
	// Needs a cell that is selected; where reselecting is allowed, it must have been so before
	// this press, or the selecting click would edit at once.
	bool is_editor_cell = cell.selected && (!allow_reselect || p_press.already_selected);
	const bool gave_focus = is_inside_tree() && get_tree()->get_input_event_serial() == pointer.focus_event_id;
	// The arrow's zone is half a row height wide: in a cell of 100 with a row height of 20 it
	// begins at 90.
	const bool on_arrow = p_press.x >= p_press.w - p_press.row_height / 2;
	const bool reacts =
			cell.mode == TreeItem::CELL_MODE_CUSTOM || (cell.mode == TreeItem::CELL_MODE_RANGE && (on_arrow || !cell.text.empty()));
	// What reacts to the press isn't edited by the same click.
	pointer.click_edit_cancelled |= reacts && p_press.button == BUTTON_LEFT;
	switch (cell.mode) {
		// With multiple selection, a click that merely brings the focus or moves the cursor here
		// must not start editing.
		case TreeItem::CELL_MODE_STRING: is_editor_cell &= select_mode != SELECT_MULTI || (!gave_focus && p_press.already_cursor); break;
		case TreeItem::CELL_MODE_CHECK:
			// Both flags are set before the toggle, whose listeners may free the tree.
			pointer.press_handled = true;
			pointer.click_consumed = true;
			_toggle_check(item, column);
			return;
		case TreeItem::CELL_MODE_RANGE:
			if (!cell.text.empty()) {
				pointer.press_handled = true;
				// Has to be known before the menu opens, because _popup_select writes the chosen
				// value to this cell.
				editor_item = item;
				editor_column = column;
				_open_options(cell,
						Point2(p_press.column_offset, _get_title_button_height() + p_press.row_y + p_press.row_height) - scroll_offset,
						p_press.w);
				return;
			}
			if (on_arrow) {
				_press_range(p_press);
				return;
			}
			is_editor_cell &= select_mode != SELECT_MULTI || !gave_focus;
			pointer.press_handled = true;
			break;
		case TreeItem::CELL_MODE_ICON: return;
		case TreeItem::CELL_MODE_CUSTOM: _press_custom(p_press); return;
	}
	// Just remembers the cell as held; no editor is opened here.
	if (is_editor_cell && p_press.button == BUTTON_LEFT) {
		pointer.press_handled = true;
		editor_item = item;
		editor_column = column;
		pointer.holds_editor_cell = true;
	}
}

// The upper half of the row raises the value and the lower one reduces it. The left button moves
// by one step, other buttons jump to the maximum or minimum.
void Tree::_press_range(const Press &p_press) {
	const TreeItem::Cell &cell = std::as_const(p_press.item->cells)[p_press.column];
	const bool is_up = p_press.y < p_press.row_height / 2;
	double value = is_up ? cell.max : cell.min;
	if (p_press.button == BUTTON_LEFT) {
		Timer *timer = range_click_timer.get();
		// A timer at rest means a new press: it fixes the direction and starts the wait of 0.6
		// seconds. While it runs, presses on the other half are ignored, so a held button doesn't
		// turn round when the mouse slips across the middle.
		if (timer && timer->get_time_left() == 0) {
			pointer.range_click_item = p_press.item;
			pointer.range_click_up = is_up;
			timer->set_one_shot(true);
			timer->start(0.6f);
		} else if (is_up != pointer.range_click_up) {
			return;
		}
		value = cell.val + (is_up ? cell.step : -cell.step);
	}
	pointer.press_handled = true;
	p_press.item->set_range(p_press.column, value);
	emit_cell_edited(p_press.column, p_press.item);
}

void Tree::_press_custom(const Press &p_press) {
	const bool is_button = std::as_const(p_press.item->cells)[p_press.column].custom_button;
	const bool on_arrow = p_press.x > p_press.w - get_picture_size(cache.select_arrow).x;
	pointer.press_handled = true;
	edited_item = p_press.item;
	edited_column = p_press.column;
	_set_custom_popup_rect(Rect2(p_press.column_offset, _get_title_button_height() + p_press.row_y + p_press.row_height - scroll_offset.y,
			get_column_width(p_press.column), p_press.row_height));
	// A cell without a button sends both signals. With one, the arrow sends just the popup signal
	// and the rest of the cell just the edited one.
	if ((on_arrow || !is_button) && !_tell("custom_popup_edited"_name, p_press.x >= p_press.w - p_press.row_height / 2)) {
		return;
	}
	if (!on_arrow || !is_button) {
		emit_cell_edited(p_press.column, p_press.item, p_press.button == BUTTON_LEFT);
	}
}

void Tree::_range_click_timeout() {
	Timer *timer = range_click_timer.get();
	if (!timer) {
		return;
	}
	const Point2 position = get_local_mouse_position() - _get_content_begin() - Point2(0, _get_title_button_height());
	// Holding ends when the item is gone, a drag has taken over, the button is up or the mouse has
	// moved above the rows.
	if (!pointer.range_click_item || pointer.range_drag_active || !Input::get_singleton()->is_mouse_button_pressed(BUTTON_LEFT) ||
			position.y < 0) {
		timer->stop();
		return;
	}
	// Cleared so that after the repeated press it tells whether something took it; if not, the
	// timer is stopped below.
	pointer.press_handled = false;
	pointer.activate_after_press = false;
	const ObjectGuard guard(this);
	++blocked;
	const Point2 pressed = position + get_scroll();
	dispatch_press(Point2i(to_pixels(pressed.x), to_pixels(pressed.y)), false, BUTTON_LEFT, false, false);
	if (!guard) {
		return;
	}
	--blocked;
	// Fetched again, as listeners may have freed the timer during the press.
	timer = range_click_timer.get();
	if (!timer) {
		return;
	}
	// The first timeout ends the long wait; from then on the press repeats every 0.05 seconds.
	if (timer->is_one_shot()) {
		timer->set_one_shot(false);
		timer->start(0.05f);
	}
	if (!pointer.press_handled) {
		timer->stop();
	}
}

// Needs a valid `editor_item`. The first 2 pixels count as a shaky click; beyond them the mouse is
// captured and its relative motion changes the value.
void Tree::_drag_range(const InputEventMouseMotion &p_event) {
	const TreeItem::Cell &cell = std::as_const(editor_item->cells)[editor_column];
	if (!pointer.range_drag_active) {
		if (p_event.get_position().distance_to(pointer.press_position) > 2) {
			pointer.range_drag_active = true;
			pointer.range_drag_position = p_event.get_position();
			pointer.range_drag_value = cell.val;
			Input::get_singleton()->set_mouse_mode(Input::MOUSE_MODE_CAPTURED);
		}
		return;
	}
	const double way = -p_event.get_relative().y;
	// Fast moves count more than in proportion, and upwards is positive. A move of 1 pixel gives
	// 0.1 steps, one of 10 gives about 6.3.
	const double steps = std::pow(std::abs(way), 1.8) * (way < 0 ? -0.1 : 0.1);
	// Sums up apart from the cell's value, so fractions of a step from slow moves add up whatever
	// set_range makes of them.
	pointer.range_drag_value = MIN(MAX(pointer.range_drag_value + cell.step * steps, cell.min), cell.max);
	editor_item->set_range(editor_column, pointer.range_drag_value);
	emit_cell_edited(editor_column, editor_item);
}

void Tree::_open_options(const TreeItem::Cell &p_cell, const Point2 &p_position, float p_width) {
	PopupMenu *menu = popup_menu.get();
	if (!menu) {
		return;
	}
	const Vector<String> options = p_cell.text.split(",");
	menu->clear();
	for (int i = 0; i < options.size(); ++i) {
		menu->add_item(options[i].get_slicec(':', 0), get_option_value(options[i], i));
	}
	menu->open_for(this, p_position, Size2(p_width, 0));
}

void Tree::_set_custom_popup_rect(const Rect2 &p_rect) {
	const Transform2D to_canvas = get_global_transform();
	custom_popup_rect = Rect2(cut_fractions(to_canvas.xform(p_rect.position)), cut_fractions(p_rect.size * to_canvas.get_scale()));
}

// The cursor's cell, or that of another column in its row.
bool Tree::_edit_row(int p_column) {
	TreeItem *const s = selected_item;
	FAIL_IF_V(!s, false, "No item selected.");
	const ObjectGuard guard(this);
	// Scrolling comes first, since the editor's rectangle depends on it. It may tell handlers, so
	// the cursor is compared afterwards.
	ensure_cursor_is_visible();
	if (!guard || selected_item != s) {
		return false;
	}
	const int col = p_column < 0 ? selected_column : p_column;
	FAIL_INDEX_V(col, columns.size(), false, "No item column selected.");
	const TreeItem::Cell cell = std::as_const(s->cells)[col];
	if (!cell.editable || cell.mode == TreeItem::CELL_MODE_ICON) {
		return false;
	}
	const Rect2 rect = _get_editor_rect(s, col);
	editor_item = s;
	editor_column = col;
	if (cell.mode == TreeItem::CELL_MODE_CHECK) {
		_toggle_check(s, col);
	} else if (cell.mode == TreeItem::CELL_MODE_CUSTOM) {
		edited_item = s;
		edited_column = col;
		_set_custom_popup_rect(rect);
		if (_tell("custom_popup_edited"_name, false)) {
			emit_cell_edited(col, s);
		}
	} else if (cell.mode == TreeItem::CELL_MODE_RANGE && !cell.text.empty()) {
		_open_options(cell, rect.position + Point2(0, to_pixels(rect.size.y)), rect.size.x);
	} else {
		_open_editor(cell, rect);
	}
	return true;
}

// Centres the field on the cell: one 30 high on a cell of 20 starts 5 higher. The result is in
// global coordinates.
Point2 Tree::_get_editor_position(const LineEdit &p_editor, const Rect2 &p_rect) const {
	const float above = (p_editor.get_size().y - p_rect.size.y) * 0.5f;
	return cut_fractions(get_global_transform().xform(p_rect.position - Point2(0, above)));
}

void Tree::_open_editor(const TreeItem::Cell &p_cell, const Rect2 &p_rect) {
	// Each of the calls below tells handlers, who may free the tree and its parts.
	const ObjectGuard guard(this);
	const ChildPart<LineEdit> text = text_editor;
	const ChildPart<HSlider> slider = value_editor;
	if (!text.get() || !slider.get()) {
		return;
	}
	const bool is_range = p_cell.mode == TreeItem::CELL_MODE_RANGE;
	const Vector2 scale = get_global_transform().get_scale();
	const Point2 position = _get_editor_position(*text.get(), p_rect);
	editor_position = position;
	text.call<&Control::set_scale>(scale);
	text.call<&Control::set_position>(position, false);
	text.call<&Control::set_size>(p_rect.size, false);
	text.call<&LineEdit::clear>();
	text.call<&LineEdit::set_text>(is_range ? get_number_text(p_cell.val, p_cell.step) : p_cell.text);
	text.call<&LineEdit::select_all>();
	if (is_range) {
		slider.call<&Control::set_scale>(scale);
		slider.call<&Control::set_position>(position + Point2(0, to_pixels(text.call<&Control::get_size>().y * scale.y)), false);
		slider.call<&Control::set_size>(Size2(p_rect.size.x, 1), false);
		slider.call<&Control::show_modal>(false);
		if (!guard) {
			return;
		}
		// Setting up the slider changes its value, which _value_editor_changed would otherwise
		// store and report as an edit. The limits are set before the value, because a Range clamps
		// it to them.
		value_editor_updating = true;
		slider.call<&Range::set_min>(p_cell.min);
		slider.call<&Range::set_max>(p_cell.max);
		slider.call<&Range::set_step>(p_cell.step);
		slider.call<&Range::set_value>(p_cell.val);
		slider.call<&Range::set_exp_ratio>(p_cell.expr);
		if (!guard) {
			return;
		}
		value_editor_updating = false;
	}
	text.call<&Control::show_modal>(false);
	text.call<&Control::grab_focus>();
}

void Tree::text_editor_enter(const String &p_text) {
	// Hiding ends the modal state, which may come here again and tell handlers.
	const ObjectGuard guard(this);
	// Copied first, as `p_text` may refer to something that handlers change or free while the
	// field is hidden.
	const String text = p_text;
	if (LineEdit *editor = text_editor.get()) {
		editor->hide();
	}
	if (!guard) {
		return;
	}
	if (HSlider *slider = value_editor.get()) {
		slider->hide();
	}
	if (!editor_item || editor_column < 0 || editor_column >= columns.size()) {
		return;
	}
	TreeItem::Cell &cell = editor_item->cells.write[editor_column];
	if (cell.mode == TreeItem::CELL_MODE_STRING) {
		cell.text = text;
		// draw_item_rect prefers a filled `x_label`, so the old one would hide the new text.
		if (translation) {
			cell.x_label = String();
		}
	} else if (cell.mode == TreeItem::CELL_MODE_RANGE) {
		editor_item->set_range(editor_column, text.to_double());
	} else if (cell.mode != TreeItem::CELL_MODE_CHECK) {
		FAIL_NOW();
	}
	update();
	emit_cell_edited(editor_column, editor_item);
}

// Leaving the field by a click elsewhere stores its text. With Escape or Enter down nothing is
// stored here, nor with the mouse on the visible slider, which belongs to the same edit.
void Tree::_text_editor_modal_close() {
	const Input *input = Input::get_singleton();
	const LineEdit *text = text_editor.get();
	const HSlider *slider = value_editor.get();
	if (!text || input->is_key_pressed(KEY_ESCAPE) || input->is_key_pressed(KEY_KP_ENTER) || input->is_key_pressed(KEY_ENTER) ||
			(slider && slider->is_visible() && slider->has_point(slider->get_local_mouse_position()))) {
		return;
	}
	text_editor_enter(text->get_text());
}

// Stores and reports each move of the slider at once, while the editors stay open.
void Tree::_value_editor_changed(double p_value) {
	if (!value_editor_updating && editor_item && editor_column < columns.size()) {
		editor_item->cells.write[editor_column].val = p_value;
		update();
		emit_cell_edited(editor_column, editor_item);
	}
}

// `p_id` is the option's value, as _open_options gave it to the menu, not its place in the list.
void Tree::_popup_select(int p_id) {
	if (editor_item && editor_column >= 0 && editor_column < columns.size()) {
		editor_item->cells.write[editor_column].val = p_id;
		update();
		emit_cell_edited(editor_column, editor_item);
	}
}
