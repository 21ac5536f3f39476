// A button that looks like a link in a text.
#pragma once

#include "scene/gui/controls/base_button.h"

// A clickable text whose colour and underline follow the button's state.
class LinkButton : public BaseButton {
	OBJECT_CLASS(LinkButton, BaseButton);

public:
	// The "underline" property stores these as numbers and its hint lists names in the same order,
	// so a new mode has to be added in both places.
	enum UnderlineMode : int {
		UNDERLINE_MODE_ALWAYS,
		UNDERLINE_MODE_ON_HOVER,
		UNDERLINE_MODE_NEVER,
	};

private:
	String text;
	UnderlineMode underline_mode = UNDERLINE_MODE_ALWAYS;

	void _draw();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	LinkButton();

	Size2 get_minimum_size() const override;

	void set_text(const String &p_text);
	String get_text() const { return text; }
	void set_underline_mode(UnderlineMode p_mode);
	UnderlineMode get_underline_mode() const { return underline_mode; }
};
