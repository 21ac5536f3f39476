#include "platform/windows/gl_3dvision_manager.h"

HVKGL3DVisionManager::HVKGL3DVisionManager(HWND p_window, const Size2 &p_size, bool p_can_be_used) :
		window(p_window), size(p_size), can_be_used(p_can_be_used) {
	singleton = this;
}

void HVKGL3DVisionManager::set_enabled(bool p_enabled) {
	is_start_wanted = p_enabled;
	use_quad_buffer = p_enabled;
}

// Anew, if there was one.
void HVKGL3DVisionManager::start_output() {
	interop.release();
	active = interop.ensure_ready(window, int(size.width), int(size.height), true);
}

// What was made stays when a script wants it no more, until it wants it again.
bool HVKGL3DVisionManager::is_active() {
	if (!can_be_used || !use_quad_buffer) {
		return false;
	}
	if (is_start_wanted.exchange(false)) {
		start_output();
	}
	return active;
}
