// Input methods show in a window of their own what is being typed.
#pragma once

#include "core/engine/os.h"
#include "scene/gui/controls/control.h"
#include "scene/viewport/viewport.h"

// At a place in the field's own coordinates.
inline void place_input_method(const Control *p_field, const Point2 &p_place) {
	const Point2 seen = p_field->get_global_transform_with_canvas().xform(p_place);
	OS::get_singleton()->set_ime_position(p_field->get_viewport()->get_place_in_window(seen));
}
