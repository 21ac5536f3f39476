// Shows how far something is: a bar that fills, with the percentage over it.
#pragma once

#include "scene/gui/controls/range.h"

class ProgressBar : public Range {
	OBJECT_CLASS(ProgressBar, Range);

	bool percent_visible = true;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	ProgressBar();

	Size2 get_minimum_size() const override;
	void set_percent_visible(bool p_visible);
	bool is_percent_visible() const { return percent_visible; }
};
