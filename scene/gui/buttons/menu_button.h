// Opens a menu of commands below it. Its shortcuts work while it is closed, too.
//
// The pointer moves from one open menu to that of the next button; the viewport's GUI sees to that.
#pragma once

#include "scene/gui/buttons/button.h"
#include "scene/gui/controls/child_part.h"
#include "scene/gui/popups/popup_menu.h"

class MenuButton : public Button {
	OBJECT_CLASS(MenuButton, Button);

	// Kept for those who ask; menus switch in any case.
	bool switch_on_hover = false;
	bool disable_shortcuts = false;
	ChildPart<PopupMenu> menu;

	void _set_items(const Array &p_items);
	Array _get_items() const;
	void _unhandled_key_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	MenuButton();

	void on_pressed() override;

	PopupMenu *get_popup() const { return menu.get(); }
	void set_switch_on_hover(bool p_enable) { switch_on_hover = p_enable; }
	bool is_switch_on_hover() { return switch_on_hover; }
	void set_disable_shortcuts(bool p_disabled) { disable_shortcuts = p_disabled; }
};
