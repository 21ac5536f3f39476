/*
 * Turns picking of physics objects on or off; turning it off also empties the picking queue.
 */
#include "core/input/input_event.h"
#include "scene/tree/viewport.h"

void Viewport::set_physics_object_picking(bool p_enable) {
	physics_object_picking = p_enable;
	if (!p_enable) {
		picking_queue.clear();
	}
}

void Viewport::_process_picking(bool p_ignore_paused) {}
void Viewport::release_pick_hover(bool p_paused_only) {}
