// A line between groups of controls. `HSeparator` lies between those above and below.
#pragma once

#include "core/base/alignment.h"
#include "scene/gui/controls/control.h"

class Separator : public Control {
	OBJECT_CLASS(Separator, Control);

	// Of the line.
	const Orientation orientation;

protected:
	void _notification(int p_what);

	explicit Separator(Orientation p_orientation) : orientation(p_orientation) {}

public:
	Size2 get_minimum_size() const override;
};

class HSeparator : public Separator {
	OBJECT_CLASS(HSeparator, Separator);

public:
	HSeparator() : Separator(HORIZONTAL) {}
};

class VSeparator : public Separator {
	OBJECT_CLASS(VSeparator, Separator);

public:
	VSeparator() : Separator(VERTICAL) {}
};
