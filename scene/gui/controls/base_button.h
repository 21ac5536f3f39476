// What all buttons do but drawing: they turn the mouse, "ui_accept" and a shortcut into "pressed" and, in toggle mode, "toggled".
//
// A button that was pressed is held until the release, and fires there when the pointer is still on it, or at once in the mode
// ACTION_MODE_BUTTON_PRESS. Subclasses draw what `get_draw_mode` says. Of a group of buttons in toggle mode one is pressed at a time.
#pragma once

#include "core/containers/set.h"
#include "scene/gui/controls/control.h"

class BaseButton;
class ShortCut;

// The buttons of which one at a time is pressed. They hold the group. Each instance of a scene has groups of its own.
class ButtonGroup : public Resource {
	OBJECT_CLASS(ButtonGroup, Resource);

	friend class BaseButton;

	Set<BaseButton *> members;

	Array _get_buttons() const;

protected:
	static void _bind_methods();

public:
	ButtonGroup() { set_local_to_scene(true); }

	// Null when none is.
	BaseButton *get_pressed_button() const;
	void get_buttons(List<BaseButton *> *r_buttons) const;
};

class BaseButton : public Control {
	OBJECT_CLASS(BaseButton, Control);

public:
	enum ActionMode : int {
		ACTION_MODE_BUTTON_PRESS,
		ACTION_MODE_BUTTON_RELEASE,
	};

	enum DrawMode : int {
		DRAW_NORMAL,
		DRAW_PRESSED,
		DRAW_HOVER,
		DRAW_DISABLED,
		DRAW_HOVER_PRESSED,
	};

private:
	// Of the mouse buttons that press it.
	int button_mask = 1;
	bool toggle_mode = false;
	bool shortcut_in_tooltip = true;
	bool keep_pressed_outside = false;
	Ref<ShortCut> shortcut;
	// Of the key that the shortcut began a press with, until it is let go; 0 for none. Hands may let go of Ctrl before it.
	uint32_t shortcut_key = 0;
	ActionMode action_mode = ACTION_MODE_BUTTON_RELEASE;

	struct Status {
		// In toggle mode.
		bool pressed = false;
		// The pointer is over the button, or the button has taken the focus.
		bool hovered = false;
		// From a press until its release.
		bool held = false;
		// The pointer is over the button, then.
		bool held_inside = false;
		bool disabled = false;
	} status;

	Ref<ButtonGroup> button_group;

	void process_press_event(const Ref<InputEvent> &p_event, bool p_is_press);
	void notify_pressed();
	void notify_toggled(bool p_pressed);
	void unpress_group_peers();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// Subclasses that override these call them, too.
	virtual void _gui_input(const Ref<InputEvent> &p_event);
	virtual void _unhandled_input(const Ref<InputEvent> &p_event);

public:
	BaseButton();
	~BaseButton() override;

	// Before the signals "pressed" and "toggled".
	virtual void on_pressed() {}
	virtual void on_toggled(bool p_pressed) {}

	// Whether it is pressed for good in toggle mode, held otherwise. Setting it works only in toggle mode, and presses nothing.
	void set_pressed(bool p_pressed);
	bool is_pressed() const { return toggle_mode ? status.pressed : status.held; }
	bool is_hovered() const { return status.hovered; }
	void set_disabled(bool p_disabled);
	bool is_disabled() const { return status.disabled; }
	void set_toggle_mode(bool p_enabled) { toggle_mode = p_enabled; }
	bool is_toggle_mode() const { return toggle_mode; }
	void set_action_mode(ActionMode p_mode) { action_mode = p_mode; }
	ActionMode get_action_mode() const { return action_mode; }
	void set_button_mask(int p_mask) { button_mask = p_mask; }
	int get_button_mask() const { return button_mask; }
	// Only looks pressed then: a release outside never fires.
	void set_keep_pressed_outside(bool p_enabled) { keep_pressed_outside = p_enabled; }
	bool is_keep_pressed_outside() const { return keep_pressed_outside; }
	DrawMode get_draw_mode() const;

	void set_shortcut(const Ref<ShortCut> &p_shortcut);
	Ref<ShortCut> get_shortcut() const;
	void set_shortcut_in_tooltip(bool p_enabled) { shortcut_in_tooltip = p_enabled; }
	bool is_shortcut_in_tooltip_enabled() const { return shortcut_in_tooltip; }
	String get_tooltip(const Point2 &p_at_position = Point2()) const override;

	void set_button_group(const Ref<ButtonGroup> &p_group);
	Ref<ButtonGroup> get_button_group() const { return button_group; }
};
