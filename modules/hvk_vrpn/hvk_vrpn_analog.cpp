/*
 * Turns the analog reports of a VRPN device into signals. `vrpn_connect` registers the callback
 * with `this`, `mainloop` lets the device call it, and the callback emits the signal on that
 * instance.
 */
#include "modules/hvk_vrpn/hvk_vrpn_analog.h"

#include "core/object/class_db.h"

namespace hvk {

void VrpnAnalogRemote::handle_analog_cb(void *p_instance, const vrpn_ANALOGCB &p_report) {
	FAIL_NULL(p_instance, "VRPN device instance doesn't exist.");
	PoolRealArray channels;
	for (const double value : p_report.channel) {
		channels.push_back(real_t(value));
	}
	// The cast holds only because `vrpn_connect` registers a pointer of exactly this class.
	static_cast<VrpnAnalogRemote *>(p_instance)
			->emit_signal("vrpn_ANALOGCB", p_report.msg_time.tv_sec, p_report.msg_time.tv_usec, p_report.num_channel, channels);
}

void VrpnAnalogRemote::vrpn_connect(const String &p_name) {
	// The former device is closed first, so after a failure there is none at all, and `mainloop`
	// reports an error.
	vrpn_replace(p_ana, p_name);
	FAIL_NULL(p_ana);
	p_ana->register_change_handler(this, handle_analog_cb);
}

void VrpnAnalogRemote::mainloop() {
	FAIL_NULL(p_ana, "No VRPN device connected yet.");
	vrpn_run(Ref<Reference>(this), p_ana);
}

void VrpnAnalogRemote::_bind_methods() {
	ClassDB::bind_method({ "vrpn_connect", "name" }, &VrpnAnalogRemote::vrpn_connect);
	ClassDB::bind_method({ "mainloop" }, &VrpnAnalogRemote::mainloop);

	// Names and order must match what `handle_analog_cb` emits.
	BIND_SIGNAL(MethodInfo("vrpn_ANALOGCB", PropertyInfo(Variant::INT, "msg_time_sec"), PropertyInfo(Variant::INT, "msg_time_usec"),
			PropertyInfo(Variant::INT, "num_channel"), PropertyInfo(Variant::POOL_REAL_ARRAY, "channel")));
}

} // namespace hvk
