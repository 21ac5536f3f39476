// What shows a tooltip, unless the control makes its own: a panel with a text. They are classes only to have a look of their own in
// themes.
#pragma once

#include "scene/gui/controls/container.h"
#include "scene/gui/controls/label.h"

class TooltipPanel : public PanelContainer {
	OBJECT_CLASS(TooltipPanel, PanelContainer);
};

class TooltipLabel : public Label {
	OBJECT_CLASS(TooltipLabel, Label);
};
