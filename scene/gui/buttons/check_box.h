// Buttons that are on or off: `CheckBox` with a mark at the left, a round one in a group, and `CheckButton` with a switch at the right.
#pragma once

#include "scene/gui/buttons/button.h"

class CheckBox : public Button {
	OBJECT_CLASS(CheckBox, Button);

	// Of the largest mark, whichever is shown.
	Size2 _get_mark_size() const;

protected:
	void _notification(int p_what);

public:
	explicit CheckBox(const String &p_text = String());

	Size2 get_minimum_size() const override;
};

class CheckButton : public Button {
	OBJECT_CLASS(CheckButton, Button);

	Size2 _get_switch_size() const;

protected:
	void _notification(int p_what);

public:
	CheckButton();

	Size2 get_minimum_size() const override;
};
