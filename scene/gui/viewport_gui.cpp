#include "scene/gui/viewport_gui.h"

#include "core/engine/project_settings.h"
#include "core/input/input_event.h"

ViewportGUI::Drag ViewportGUI::drag;

ViewportGUI::ViewportGUI(Viewport *p_viewport) : viewport(p_viewport) {
	constexpr const char *delay = "gui/timers/tooltip_delay_sec";
	tooltip_delay = global_def_hidden(delay, 2, 0.5);
	ProjectSettings::get_singleton()->set_custom_property_info(
			delay, PropertyInfo(Variant::REAL, delay, PROPERTY_HINT_RANGE, "0,5,0.01,or_greater"));
	tooltip_vr_mode = global_def("gui/timers/tooltip_vr_mode", false);
}

void ViewportGUI::_gui_input_event(const Ref<InputEvent> &p_event) {}

void ViewportGUI::_drop_mouse_focus() { mouse_focus = nullptr; }

void ViewportGUI::_gui_cancel_tooltip() { tooltip_timer = -1; }

void ViewportGUI::_gui_show_tooltip() {}

void ViewportGUI::step_tooltip(float p_delta) {
	if (tooltip_timer >= 0) {
		tooltip_timer -= p_delta;
		if (tooltip_timer < 0) {
			_gui_show_tooltip();
		}
	}
}
