// Puts its children in rows of as many columns as it is told. Columns and rows with a child that expands share what is left.
#pragma once

#include "scene/gui/controls/container.h"

class GridContainer : public Container {
	OBJECT_CLASS(GridContainer, Container);

	int columns = 1;

	void _resort();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	GridContainer() { set_mouse_filter(MOUSE_FILTER_PASS); }

	Size2 get_minimum_size() const override;

	void set_columns(int p_columns);
	int get_columns() const { return columns; }
};
