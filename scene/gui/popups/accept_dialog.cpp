/*
 * Builds a dialog from a label and a row of buttons, and gives the room between them to the other
 * controls among its children. `_layout_children` places content and row whenever the size, the
 * theme or the text changes, and `get_minimum_size` reports the room needed. OK and Enter in a
 * registered field both end in `_ok`, while added buttons with an action end in `_custom_action`.
 * Handlers may free the dialog at any of these steps, so a guard is asked before going on. The
 * confirmation dialog adds a cancel button and its own title.
 */
#include "scene/gui/popups/accept_dialog.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/buttons/round_button.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/text/line_edit.h"

static constexpr Size2 BUTTON_SIZE = Size2(100, 20);

static int get_margin_of(const Control *p_dialog) { return p_dialog->get_constant("margin"_name, "Dialogs"_name); }

AcceptDialog::AcceptDialog() {
	const int margin = get_margin_of(this);
	Label *message = memnew(Label);
	message->set_anchor(MARGIN_RIGHT, ANCHOR_END);
	message->set_anchor(MARGIN_BOTTOM, ANCHOR_END);
	message->set_begin(Point2(margin, margin));
	// With the anchors set above, this counts back from the lower right corner: a "button_margin"
	// of 32 ends the label 42 above the bottom.
	message->set_end(Point2(-margin, -get_constant("button_margin"_name, "Dialogs"_name) - 10));
	add_child(message);
	label = ChildPart<Label>(message);

	HBoxContainer *row = memnew(HBoxContainer);
	add_child(row);
	button_row = ChildPart<HBoxContainer>(row);
	// This spacer and the one after the button share the free width, which keeps OK in the middle.
	row->add_spacer(false);
	Button *button = memnew(RoundButton(tr("OK")));
	button->set_custom_minimum_size(BUTTON_SIZE);
	row->add_child(button);
	ok = ChildPart<Button>(button);
	row->add_spacer(false);
	button->connect("pressed"_name, this, "_ok"_name);

	set_as_toplevel(true);
	set_title(tr("Alert!"));
}

// Null for the dialog's own parts, and what has a place of its own.
Control *AcceptDialog::_get_content(int p_child) const {
	Control *child = cast_to<Control>(get_child(p_child));
	const bool is_content =
			child && child != button_row.get() && child != label.get() && !_is_close_button(child) && !child->is_set_as_toplevel();
	return is_content ? child : nullptr;
}

// From top to bottom come margin, message, content, margin, row, margin. In a dialog of 300 x 200
// with a margin of 8, a message 14 high and a row 20 high, the content lies at (8, 22) with a size
// of 284 x 142, and the row at y = 172. Each content control gets this same rectangle, so several
// of them lie on top of one another.
void AcceptDialog::_layout_children() {
	// An empty label takes no height, so the content then begins right below the margin.
	const Size2 message = get_text().empty() ? Size2() : label.call<&Label::get_minimum_size>();
	const float margin = get_margin_of(this);
	const float row_height = button_row.call<&HBoxContainer::get_combined_minimum_size>().y;
	const Point2 position(margin, margin + message.y);
	const Size2 size(get_size().x - 2 * margin, get_size().y - 3 * margin - row_height - message.y);
	const ObjectGuard guard(this);
	const auto place = [](Control *p_control, const Point2 &p_position, const Size2 &p_size) {
		const ObjectGuard control_guard(p_control);
		p_control->set_position(p_position);
		if (control_guard) {
			p_control->set_size(p_size);
		}
	};
	// Handlers of "resized" may free any of them.
	for (int i = 0; guard && i < get_child_count(); ++i) {
		// The child is looked up anew on each turn, as a handler may have changed the list.
		if (Control *content = _get_content(i)) {
			place(content, position, size);
		}
	}
	// The row is a member, so it may be read only if the dialog outlived the loop.
	if (HBoxContainer *row = guard ? button_row.get() : nullptr) {
		place(row, position + Vector2(0, size.y + margin), Size2(size.x, row_height));
	}
}

Size2 AcceptDialog::get_minimum_size() const {
	const float margin = get_margin_of(this);
	Size2 size = label.call<&Label::get_combined_minimum_size>();
	for (int i = 0; i < get_child_count(); ++i) {
		if (const Control *content = _get_content(i)) {
			const Size2 needed = content->get_combined_minimum_size();
			size = Size2(MAX(size.x, needed.x), MAX(size.y, needed.y));
		}
	}
	const Size2 row = button_row.call<&HBoxContainer::get_combined_minimum_size>();
	// The title can decide the width: with a margin of 8, content 150 wide and a row 100 wide need
	// 166, but a title of 180 makes it 180. The three margins in the height are those of
	// `_layout_children`.
	return Size2(MAX(2 * margin + MAX(size.x, row.x), float(_get_title_width())), size.y + row.y + 3 * margin);
}

void AcceptDialog::_ok() {
	const ObjectGuard guard(this);
	// Hiding comes first, so a handler of "confirmed" can show the dialog again and it stays open.
	if (hide_on_ok) {
		hide();
	}
	if (guard) {
		_on_ok();
	}
	if (guard) {
		emit_signal("confirmed"_name);
	}
}

void AcceptDialog::_custom_action(const String &p_action) {
	const ObjectGuard guard(this);
	emit_signal("custom_action"_name, p_action);
	if (guard) {
		_on_custom_action(p_action);
	}
}

void AcceptDialog::_after_popup() {
	WindowDialog::_after_popup();
	Button *button = ok.get();
	// `get_ok` hands the button out, so it may have been freed or taken out of the tree, where it
	// cannot take the focus.
	if (button && button->is_inside_tree()) {
		button->grab_focus();
	}
}

Button *AcceptDialog::add_button(const String &p_text, bool p_right, const String &p_action) {
	HBoxContainer *row = button_row.get();
	FAIL_NULL_V(row, nullptr);
	Button *button = memnew(RoundButton(p_text));
	button->set_custom_minimum_size(BUTTON_SIZE);
	row->add_child(button);
	// The new button comes with a spacer on its outer side, so the buttons stay evenly spread.
	// From spacer, OK, spacer the row becomes spacer, new, spacer, OK, spacer, or with `p_right`
	// spacer, OK, spacer, new, spacer.
	if (!p_right) {
		row->move_child(button, 0);
	}
	row->add_spacer(!p_right);
	// The action is bound to the connection, so one method can serve many buttons. Without an
	// action nothing is connected, and the caller has to do that with the returned button.
	if (!p_action.empty()) {
		Vector<Variant> binds;
		binds.push_back(p_action);
		button->connect("pressed"_name, this, "_custom_action"_name, binds);
	}
	return button;
}

Button *AcceptDialog::add_cancel(const String &p_name) {
	// Cancel goes to the right of OK if the swap is set, else to the left. The setting is read
	// here, so changing it later does not move a button that exists.
	Button *button = add_button(p_name.empty() ? String(tr("Cancel")) : p_name, swap_ok_cancel);
	FAIL_NULL_V(button, nullptr);
	button->connect("pressed"_name, this, "_closed"_name);
	return button;
}

void AcceptDialog::register_text_enter(Node *p_line_edit) {
	FAIL_NULL(p_line_edit);
	// A node of another class is passed over silently. The entered text is not used, as
	// `_builtin_text_entered` drops it and calls `_ok`.
	if (LineEdit *field = cast_to<LineEdit>(p_line_edit)) {
		field->connect("text_entered"_name, this, "_builtin_text_entered"_name);
	}
}

void AcceptDialog::set_text(const String &p_text) {
	label.call<&Label::set_text>(p_text);
	minimum_size_changed();
	// A new text may change the message's height while the dialog keeps its size, and then no
	// resize would move the content.
	_layout_children();
}

void AcceptDialog::_notification(int p_what) {
	switch (p_what) {
		// Nobody tells of a size that was set outside of the tree.
		case NOTIFICATION_POST_ENTER_TREE:
		// Scripts add children in `_ready`.
		case NOTIFICATION_READY:
		case NOTIFICATION_THEME_CHANGED:
		case NOTIFICATION_RESIZED: _layout_children(); break;
		// Dismissing the modal dialog counts as cancelling, just as `_on_close` does.
		case NOTIFICATION_MODAL_CLOSE: _on_cancel(); break;
	}
}

void AcceptDialog::_bind_methods() {
	ClassDB::bind_method({ "_ok" }, &AcceptDialog::_ok);
	ClassDB::bind_method({ "get_ok" }, &AcceptDialog::get_ok);
	ClassDB::bind_method({ "get_label" }, &AcceptDialog::get_label);
	ClassDB::bind_method({ "set_hide_on_ok", "enabled" }, &AcceptDialog::set_hide_on_ok);
	ClassDB::bind_method({ "get_hide_on_ok" }, &AcceptDialog::get_hide_on_ok);
	// The defaults belong to `right` and `action` and must match those in the header, or scripts
	// and C++ would get different buttons.
	ClassDB::bind_method({ "add_button", "text", "right", "action" }, &AcceptDialog::add_button, false, String());
	ClassDB::bind_method({ "add_cancel", "name" }, &AcceptDialog::add_cancel);
	// Bound because `register_text_enter` connects to it by name.
	ClassDB::bind_method({ "_builtin_text_entered" }, &AcceptDialog::_builtin_text_entered);
	ClassDB::bind_method({ "register_text_enter", "line_edit" }, &AcceptDialog::register_text_enter);
	ClassDB::bind_method({ "_custom_action" }, &AcceptDialog::_custom_action);
	ClassDB::bind_method({ "set_text", "text" }, &AcceptDialog::set_text);
	ClassDB::bind_method({ "get_text" }, &AcceptDialog::get_text);
	ClassDB::bind_method({ "set_autowrap", "autowrap" }, &AcceptDialog::set_autowrap);
	ClassDB::bind_method({ "has_autowrap" }, &AcceptDialog::has_autowrap);

	BIND_SIGNAL(MethodInfo("confirmed"));
	BIND_SIGNAL(MethodInfo("custom_action", PropertyInfo(Variant::STRING, "action")));

	BIND_GROUP("Dialog", "dialog");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "dialog_text", PROPERTY_HINT_MULTILINE_TEXT, "", PROPERTY_USAGE_DEFAULT_INTL), "set_text",
			"get_text");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "dialog_hide_on_ok"), "set_hide_on_ok", "get_hide_on_ok");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "dialog_autowrap"), "set_autowrap", "has_autowrap");
}

ConfirmationDialog::ConfirmationDialog() {
	set_title(tr("Please Confirm..."));
	// The base constructor has already made the button row, without which `add_cancel` would
	// return null.
	cancel = ChildPart<Button>(add_cancel());
}

void ConfirmationDialog::_bind_methods() { ClassDB::bind_method({ "get_cancel" }, &ConfirmationDialog::get_cancel); }
