/*
 * Draws a themed line through the middle of the control, along its full length; the theme's
 * "separation" sets the least size across the line, and 3 pixels are the least along it.
 */
#include "scene/gui/controls/separator.h"

#include "scene/gui/controls/look.h"

Size2 Separator::get_minimum_size() const {
	Size2 size(3, 3);
	size[1 - orientation] = get_constant("separation"_name);
	return size;
}

void Separator::_notification(int p_what) {
	if (p_what != NOTIFICATION_DRAW) {
		return;
	}
	const int across = 1 - orientation;
	const Ref<StyleBox> line = get_stylebox("separator"_name);
	const int thickness = to_pixels(get_whole_box_size(line)[across]);
	Rect2 rect(0, 0, to_pixels(get_size().x), to_pixels(get_size().y));
	rect.position[across] = (to_pixels(rect.size[across]) - thickness) / 2;
	rect.size[across] = thickness;
	draw_box(line, this, rect);
}
