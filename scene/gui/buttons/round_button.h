// The button of dialogs. A theme may give it boxes of its own, by the names of a button's with "_round" behind them.
#pragma once

#include "scene/gui/buttons/button.h"

class RoundButton : public Button {
	OBJECT_CLASS(RoundButton, Button);

protected:
	void _notification(int p_what);

public:
	explicit RoundButton(const String &p_text = String()) : Button(p_text) {}
};
