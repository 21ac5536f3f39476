// A message and a row of buttons. Other controls that are put in fill the room between them.
#pragma once

#include "scene/gui/buttons/button.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/popups/window_dialog.h"

class AcceptDialog : public WindowDialog {
	OBJECT_CLASS(AcceptDialog, WindowDialog);

	static inline bool swap_ok_cancel = false;

	ChildPart<HBoxContainer> button_row;
	ChildPart<Label> label;
	ChildPart<Button> ok;
	bool hide_on_ok = true;

	Control *_get_content(int p_child) const;
	void _layout_children();
	void _ok();
	void _builtin_text_entered(const String &) { _ok(); }
	void _custom_action(const String &p_action);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void _after_popup() override;
	void _on_close() override { _on_cancel(); }
	// Before "confirmed", when the dialog is closed without that, and after "custom_action".
	virtual void _on_ok() {}
	virtual void _on_cancel() {}
	virtual void _on_custom_action(const String &p_action) {}

public:
	AcceptDialog();

	// Whether OK comes before Cancel, as the platform has it.
	static void set_swap_ok_cancel(bool p_swap) { swap_ok_cancel = p_swap; }

	Size2 get_minimum_size() const override;

	Button *get_ok() const { return ok.get(); }
	Label *get_label() const { return label.get(); }
	// Beside the others; "custom_action" tells of it when it has an action. It closes nothing.
	Button *add_button(const String &p_text, bool p_right = false, const String &p_action = String());
	// Closes the dialog.
	Button *add_cancel(const String &p_name = String());
	// Enter in this field is as good as OK.
	void register_text_enter(Node *p_line_edit);
	void set_hide_on_ok(bool p_enabled) { hide_on_ok = p_enabled; }
	bool get_hide_on_ok() const { return hide_on_ok; }
	void set_text(const String &p_text);
	String get_text() const { return label.call<&Label::get_text>(); }
	void set_autowrap(bool p_autowrap) { label.call<&Label::set_autowrap>(p_autowrap); }
	bool has_autowrap() const { return label.call<&Label::has_autowrap>(); }
};

class ConfirmationDialog : public AcceptDialog {
	OBJECT_CLASS(ConfirmationDialog, AcceptDialog);

	ChildPart<Button> cancel;

protected:
	static void _bind_methods();

public:
	ConfirmationDialog();

	Button *get_cancel() const { return cancel.get(); }
};
