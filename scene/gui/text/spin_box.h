// A number as text, with arrows that step it. What is typed is worked out as an expression.
//
// A press on the arrows steps once, and again while it is held; moving the pointer up and down from there changes the value the faster
// the further it goes.
#pragma once

#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/range.h"
#include "scene/gui/text/line_edit.h"

class InputEventMouseMotion;

class SpinBox : public Range {
	OBJECT_CLASS(SpinBox, Range);

	class Field;

	ChildPart<LineEdit> line_edit;
	ChildPart<Timer> range_click_timer;
	// What the arrows take from the text.
	int last_icon_width = 0;
	String prefix;
	String suffix;
	// The value is that of the text for which the field is about to tell "text_entered".
	bool is_entered = false;

	struct Drag {
		float base_value = 0;
		// The button is held.
		bool allowed = false;
		// The pointer has moved since the press: it is hidden and stays where it is.
		bool enabled = false;
		Vector2 capture_position;
		// How far the pointer went down since it was hidden.
		float distance = 0;
	} drag;

	void _take_text(const String &p_text);
	void _text_entered(const String &p_text);
	void _line_edit_focus_exit();
	void _line_edit_input(const Ref<InputEvent> &) {}
	void _range_click_timeout();
	void _start_timer(float p_time, bool p_one_shot);
	void _press(const InputEventMouseButton &p_event);
	void _move(const InputEventMouseMotion &p_event);
	void _release_mouse();
	void _step_typed(double p_steps);
	void _step(double p_steps) { set_value(get_value() + get_step() * p_steps); }
	void _reserve_icon();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void _gui_input(const Ref<InputEvent> &p_event);

	// Shows the value.
	void _value_changed(double) override;

public:
	SpinBox();

	Size2 get_minimum_size() const override;

	void set_align(LineEdit::Align p_align) { line_edit.call<&LineEdit::set_align>(p_align); }
	LineEdit::Align get_align() const { return line_edit.call<&LineEdit::get_align>(); }
	void set_editable(bool p_editable) { line_edit.call<&LineEdit::set_editable>(p_editable); }
	bool is_editable() const { return line_edit.call<&LineEdit::is_editable>(); }
	// Shown before and behind the number, with a blank between.
	void set_prefix(const String &p_prefix);
	String get_prefix() const { return prefix; }
	void set_suffix(const String &p_suffix);
	String get_suffix() const { return suffix; }
	// Takes over what has been typed so far.
	void apply() { _take_text(line_edit.call<&LineEdit::get_text>()); }
	LineEdit *get_line_edit() const { return line_edit.get(); }
};
