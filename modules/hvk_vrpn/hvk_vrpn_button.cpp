/*
 * Turns the button reports of a VRPN device into signals, one for each report. The device keeps a
 * plain pointer to this object from `vrpn_connect` on and passes it back to the static callback
 * during `mainloop`.
 */
#include "modules/hvk_vrpn/hvk_vrpn_button.h"

#include "core/object/class_db.h"

namespace hvk {

void VrpnButtonRemote::handle_button_cb(void *p_instance, const vrpn_BUTTONCB &p_report) {
	FAIL_NULL(p_instance, "VRPN device instance doesn't exist.");
	static_cast<VrpnButtonRemote *>(p_instance)
			->emit_signal("vrpn_BUTTONCB", p_report.msg_time.tv_sec, p_report.msg_time.tv_usec, p_report.button, p_report.state);
}

void VrpnButtonRemote::vrpn_connect(const String &p_name) {
	vrpn_replace(p_btn, p_name);
	FAIL_NULL(p_btn);
	// Handlers belong to the device, so each newly opened one needs its own registration.
	p_btn->register_change_handler(this, handle_button_cb);
}

void VrpnButtonRemote::mainloop() {
	FAIL_NULL(p_btn, "No VRPN device connected yet.");
	vrpn_run(Ref<Reference>(this), p_btn);
}

void VrpnButtonRemote::_bind_methods() {
	ClassDB::bind_method({ "vrpn_connect", "name" }, &VrpnButtonRemote::vrpn_connect);
	ClassDB::bind_method({ "mainloop" }, &VrpnButtonRemote::mainloop);

	// The order must be that of `emit_signal` in `handle_button_cb`, as scripts receive the
	// arguments by position.
	BIND_SIGNAL(MethodInfo("vrpn_BUTTONCB", PropertyInfo(Variant::INT, "msg_time_sec"), PropertyInfo(Variant::INT, "msg_time_usec"),
			PropertyInfo(Variant::INT, "button"), PropertyInfo(Variant::INT, "state")));
}

} // namespace hvk
