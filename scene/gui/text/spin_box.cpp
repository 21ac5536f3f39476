/*
 * Shows the value of a Range in a LineEdit child and changes it by typing, clicking, holding,
 * wheel and dragging. Typed text goes through _take_text, which evaluates it, sets the value and
 * has _value_changed write the field anew. Mouse input enters at _gui_input: a press steps once
 * and starts the timer whose timeouts repeat the step, and motion with the button held turns into
 * a drag that ends the repeating. Setting the value can run handlers that free the box, so code
 * that goes on afterwards checks an ObjectGuard first.
 */
#include "scene/gui/text/spin_box.h"

#include "core/algorithms/expression.h"
#include "core/input/input.h"
#include "core/input/input_codes.h"
#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/controls/number_text.h"

// In seconds.
static constexpr float FIRST_REPEAT = 0.6f;
static constexpr float NEXT_REPEATS = 0.075f;
// How far the pointer moves before it drags.
static constexpr float DRAG_THRESHOLD = 2;

// Dialogs and others may hear "text_entered" before the box does, and then ask for the value.
class SpinBox::Field final : public LineEdit {
	// Runs ahead of the signal, so its listeners already find the new value. The flag is set
	// before apply(), because handlers of the value may free the box and nothing may touch it
	// afterwards.
	void _before_text_entered() override {
		if (SpinBox *box = cast_to<SpinBox>(get_parent())) {
			box->is_entered = true;
			box->apply();
		}
	}
};

SpinBox::SpinBox() {
	LineEdit *field = memnew(Field);
	add_child(field);
	line_edit = ChildPart<LineEdit>(field);
	field->set_anchors_and_margins_preset(PRESET_WIDE);
	field->set_mouse_filter(MOUSE_FILTER_PASS);
	field->connect("text_entered"_name, this, "_text_entered"_name);
	// Deferred, so that the handler looks at the field's menu after the change of focus is
	// through.
	field->connect("focus_exited"_name, this, "_line_edit_focus_exit"_name, Vector<Variant>(), CONNECT_DEFERRED);
	field->connect("gui_input"_name, this, "_line_edit_input"_name);

	Timer *timer = memnew(Timer);
	timer->connect("timeout"_name, this, "_range_click_timeout"_name);
	add_child(timer);
	range_click_timer = ChildPart<Timer>(timer);
}

// Ignores its argument and reads get_value(), which is why others can pass 0 just to refresh the
// text. With prefix "x" and suffix "m", a 5 is shown as "x 5 m".
void SpinBox::_value_changed(double) {
	String text = get_number_text(get_value(), get_step());
	if (!prefix.empty()) {
		text = prefix + " " + text;
	}
	if (!suffix.empty()) {
		text += " " + suffix;
	}
	line_edit.call<&LineEdit::set_text>(text);
}

void SpinBox::_take_text(const String &p_text) {
	const Ref<Expression> expression(memnew(Expression));
	// With prefix "x", the text "x 2*8" is evaluated as "2*8" and gives 16. Text that can't be
	// parsed is left in the field as typed.
	if (expression->parse(p_text.trim_prefix(prefix + " ").trim_suffix(" " + suffix)) != OK) {
		return;
	}
	const Variant result = expression->execute(Array(), nullptr, false);
	const double value = result;
	const ObjectGuard guard(this);
	// A failed, empty, infinite or NaN result leaves the value alone. The text is still rewritten
	// below, so the field goes back to the old number.
	if (!expression->has_execute_failed() && result.get_type() != Variant::NIL && std::isfinite(value)) {
		set_value(value);
	}
	if (guard) {
		_value_changed(0);
	}
}

void SpinBox::_text_entered(const String &p_text) {
	// The field has already applied this text if the flag is set. Clearing it here lets a later
	// signal that comes without that step be taken normally.
	if (!std::exchange(is_entered, false)) {
		_take_text(p_text);
	}
}

void SpinBox::_line_edit_focus_exit() {
	const LineEdit *field = line_edit.get();
	const PopupMenu *menu = field ? field->get_menu() : nullptr;
	// The focus may just be in the field's menu.
	if (field && !(menu && menu->is_visible())) {
		_take_text(field->get_text());
	}
}

void SpinBox::set_prefix(const String &p_prefix) {
	prefix = p_prefix;
	_value_changed(0);
}

void SpinBox::set_suffix(const String &p_suffix) {
	suffix = p_suffix;
	_value_changed(0);
}

void SpinBox::_start_timer(float p_time, bool p_one_shot) {
	if (Timer *timer = range_click_timer.get()) {
		timer->set_wait_time(p_time);
		timer->set_one_shot(p_one_shot);
		timer->start();
	}
}

void SpinBox::_range_click_timeout() {
	Timer *timer = range_click_timer.get();
	// Ends the repeating once a drag has begun, or when the button is up though no release arrived
	// here.
	if (drag.enabled || !Input::get_singleton()->is_mouse_button_pressed(BUTTON_LEFT)) {
		if (timer) {
			timer->stop();
		}
		return;
	}
	const ObjectGuard guard(this);
	// The side is that of the pointer now, not at the press, so moving to the other half turns the
	// direction round.
	_step(get_local_mouse_position().y < get_size().y / 2 ? 1 : -1);
	timer = guard ? range_click_timer.get() : nullptr;
	// The first timeout is one-shot and switches to the short, repeating interval. Holding the
	// button steps at 0, 0.6, 0.675 and 0.75 seconds, and so on.
	if (timer && timer->is_one_shot()) {
		_start_timer(NEXT_REPEATS, false);
	}
}

void SpinBox::_release_mouse() {
	// Does nothing without a drag, so both the release and leaving the tree may call it. The
	// pointer goes back to where the button was pressed.
	if (std::exchange(drag.enabled, false)) {
		Input::get_singleton()->set_mouse_mode(Input::MOUSE_MODE_VISIBLE);
		warp_mouse(drag.capture_position);
	}
}

// From what has been typed so far.
void SpinBox::_step_typed(double p_steps) {
	const ObjectGuard guard(this);
	apply();
	if (guard) {
		_step(p_steps);
	}
}

void SpinBox::_press(const InputEventMouseButton &p_event) {
	LineEdit *field = line_edit.get();
	const bool is_above = p_event.get_position().y < get_size().y / 2;
	const ObjectGuard guard(this);
	switch (p_event.get_button_index()) {
		case BUTTON_LEFT:
			field->grab_focus();
			if (!guard) {
				return;
			}
			// Before handlers of the value may take the box away.
			_start_timer(FIRST_REPEAT, true);
			drag.allowed = true;
			drag.capture_position = p_event.get_position();
			_step_typed(is_above ? 1 : -1);
			break;
		case BUTTON_RIGHT:
			field->grab_focus();
			if (guard) {
				set_value(is_above ? get_max() : get_min());
			}
			break;
		case BUTTON_WHEEL_UP:
		case BUTTON_WHEEL_DOWN:
			if (field->has_focus()) {
				// Keeps the wheel from scrolling a container around the box as well.
				accept_event();
				_step_typed(p_event.get_button_index() == BUTTON_WHEEL_UP ? p_event.get_factor() : -p_event.get_factor());
			}
			break;
	}
}

void SpinBox::_move(const InputEventMouseMotion &p_event) {
	if (drag.enabled) {
		drag.distance += p_event.get_relative().y;
		// Worked out from the whole way since the drag began, not added up per event, so coming
		// back to 0 restores the starting value. Up is negative: -10 gives about 0.63 steps, -100
		// about 40.
		const float speed = -0.01f * std::pow(std::abs(drag.distance), 1.8f) * (drag.distance < 0 ? -1 : 1);
		set_value(CLAMP(drag.base_value + get_step() * speed, get_min(), get_max()));
	} else if (drag.allowed && p_event.get_position().distance_to(drag.capture_position) > DRAG_THRESHOLD) {
		Input::get_singleton()->set_mouse_mode(Input::MOUSE_MODE_CAPTURED);
		drag.enabled = true;
		drag.base_value = float(get_value());
		drag.distance = 0;
	}
}

void SpinBox::_gui_input(const Ref<InputEvent> &p_event) {
	FAIL_IF(p_event.is_null());
	const InputEventMouseButton *button = cast_to<InputEventMouseButton>(p_event.ptr());
	// A release counts even when the value can't be changed any more: the pointer must not stay captured.
	if (button && button->get_button_index() == BUTTON_LEFT && !button->is_pressed()) {
		if (Timer *timer = range_click_timer.get()) {
			timer->stop();
		}
		_release_mouse();
		drag.allowed = false;
	} else if (!is_editable()) {
		return;
	} else if (button && button->is_pressed()) {
		_press(*button);
	} else if (const InputEventMouseMotion *motion = cast_to<InputEventMouseMotion>(p_event.ptr())) {
		if (motion->get_button_mask() & BUTTON_MASK_LEFT) {
			_move(*motion);
		}
	}
}

void SpinBox::_reserve_icon() {
	const int width = to_pixels(get_picture_size(get_icon("updown"_name)).x);
	// Also called while drawing, which is how an icon from a new theme is noticed. The comparison
	// keeps a redraw from setting the margin again for the same width.
	if (width != last_icon_width) {
		last_icon_width = width;
		line_edit.call<&LineEdit::set_margin>(MARGIN_RIGHT, -float(width));
	}
}

Size2 SpinBox::get_minimum_size() const { return line_edit.call<&LineEdit::get_combined_minimum_size>() + Size2(last_icon_width, 0); }

void SpinBox::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			_reserve_icon();
			_value_changed(0);
			break;
		case NOTIFICATION_EXIT_TREE: _release_mouse(); break;
		case NOTIFICATION_DRAW: {
			_reserve_icon();
			const Size2 icon = get_picture_size(get_icon("updown"_name));
			draw_picture(get_icon("updown"_name), this,
					Point2(to_pixels(get_size().x) - icon.x, (to_pixels(get_size().y) - to_pixels(icon.y)) / 2));
			break;
		}
		case NOTIFICATION_THEME_CHANGED:
			call_deferred("minimum_size_changed"_name);
			if (LineEdit *field = line_edit.get()) {
				field->call_deferred("minimum_size_changed"_name);
			}
			break;
	}
}

// Signals are connected by name, so a handler has to be bound here to be reached.
void SpinBox::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &SpinBox::_gui_input);
	ClassDB::bind_method({ "_text_entered" }, &SpinBox::_text_entered);
	ClassDB::bind_method({ "set_align", "align" }, &SpinBox::set_align);
	ClassDB::bind_method({ "get_align" }, &SpinBox::get_align);
	ClassDB::bind_method({ "set_suffix", "suffix" }, &SpinBox::set_suffix);
	ClassDB::bind_method({ "get_suffix" }, &SpinBox::get_suffix);
	ClassDB::bind_method({ "set_prefix", "prefix" }, &SpinBox::set_prefix);
	ClassDB::bind_method({ "get_prefix" }, &SpinBox::get_prefix);
	ClassDB::bind_method({ "set_editable", "editable" }, &SpinBox::set_editable);
	ClassDB::bind_method({ "is_editable" }, &SpinBox::is_editable);
	ClassDB::bind_method({ "apply" }, &SpinBox::apply);
	ClassDB::bind_method({ "_line_edit_focus_exit" }, &SpinBox::_line_edit_focus_exit);
	ClassDB::bind_method({ "get_line_edit" }, &SpinBox::get_line_edit);
	ClassDB::bind_method({ "_line_edit_input" }, &SpinBox::_line_edit_input);
	ClassDB::bind_method({ "_range_click_timeout" }, &SpinBox::_range_click_timeout);

	// The names must follow the order of the values of LineEdit::Align, since the hint counts them
	// from 0.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "align", PROPERTY_HINT_ENUM, "Left,Center,Right,Fill"), "set_align", "get_align");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "editable"), "set_editable", "is_editable");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "prefix"), "set_prefix", "get_prefix");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "suffix"), "set_suffix", "get_suffix");
}
