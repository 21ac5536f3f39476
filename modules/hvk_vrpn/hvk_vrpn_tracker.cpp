/*
 * Turns six kinds of tracker reports into signals. `vrpn_connect` registers a static callback for
 * each kind; during `mainloop` the device calls them with the instance, and they convert the
 * numbers to engine types and pass them to `emit`. Signal names and arguments are written twice,
 * in the callbacks and in `_bind_methods`, and must agree.
 */
#include "modules/hvk_vrpn/hvk_vrpn_tracker.h"

#include "core/object/class_db.h"

namespace hvk {

static Vector3 to_vector(const std::array<double, 3> &p_numbers) { return Vector3(p_numbers[0], p_numbers[1], p_numbers[2]); }
// VRPN and `Quat` both put the real part last, so the numbers keep their order: 0, 0, 0, 1 is no
// turn.
static Quat to_quat(const std::array<double, 4> &p_numbers) { return Quat(p_numbers[0], p_numbers[1], p_numbers[2], p_numbers[3]); }

// Puts the report's time in front of the other arguments, so each signal starts with seconds and
// microseconds. `p_instance` must be the `VrpnTrackerRemote` that was registered, as the cast
// can't check it.
template <typename... Args>
static void emit(void *p_instance, const char *p_signal, const vrpn_Time &p_time, const Args &...p_args) {
	FAIL_NULL(p_instance, "VRPN device instance doesn't exist.");
	static_cast<VrpnTrackerRemote *>(p_instance)->emit_signal(p_signal, p_time.tv_sec, p_time.tv_usec, p_args...);
}

void VrpnTrackerRemote::handle_tracker_cb(void *p_instance, const vrpn_TRACKERCB &p_report) {
	emit(p_instance, "vrpn_TRACKERCB", p_report.msg_time, p_report.sensor, to_vector(p_report.pos), to_quat(p_report.quat));
}

void VrpnTrackerRemote::handle_tracker_vel_cb(void *p_instance, const vrpn_TRACKERVELCB &p_report) {
	emit(p_instance, "vrpn_TRACKERVELCB", p_report.msg_time, p_report.sensor, to_vector(p_report.vel), to_quat(p_report.vel_quat));
}

void VrpnTrackerRemote::handle_tracker_acc_cb(void *p_instance, const vrpn_TRACKERACCCB &p_report) {
	emit(p_instance, "vrpn_TRACKERACCCB", p_report.msg_time, p_report.sensor, to_vector(p_report.acc), to_quat(p_report.acc_quat));
}

// This signal and the next two carry no sensor number, so their third argument is already a
// vector.
void VrpnTrackerRemote::handle_tracker_2room_cb(void *p_instance, const vrpn_TRACKERTRACKER2ROOMCB &p_report) {
	emit(p_instance, "vrpn_TRACKERTRACKER2ROOMCB", p_report.msg_time, to_vector(p_report.tracker2room),
			to_quat(p_report.tracker2room_quat));
}

void VrpnTrackerRemote::handle_tracker_2sensor_cb(void *p_instance, const vrpn_TRACKERUNIT2SENSORCB &p_report) {
	emit(p_instance, "vrpn_TRACKERUNIT2SENSORCB", p_report.msg_time, to_vector(p_report.unit2sensor), to_quat(p_report.unit2sensor_quat));
}

// Two opposite corners instead of a place and a turn, hence no quaternion.
void VrpnTrackerRemote::handle_tracker_workspace_cb(void *p_instance, const vrpn_TRACKERWORKSPACECB &p_report) {
	emit(p_instance, "vrpn_TRACKERWORKSPACECB", p_report.msg_time, to_vector(p_report.workspace_min), to_vector(p_report.workspace_max));
}

void VrpnTrackerRemote::vrpn_connect(const String &p_name) {
	// Closes the former device and drops its handlers with it. If the new one can't be opened, the
	// pointer stays null and nothing is registered.
	vrpn_replace(p_tkr, p_name);
	FAIL_NULL(p_tkr);
	// The type of the report that a callback takes decides which kind it gets. No sensor is chosen
	// here, so scripts tell sensors apart by the signal's `sensor` argument.
	p_tkr->register_change_handler(this, handle_tracker_cb);
	p_tkr->register_change_handler(this, handle_tracker_vel_cb);
	p_tkr->register_change_handler(this, handle_tracker_acc_cb);
	p_tkr->register_change_handler(this, handle_tracker_2room_cb);
	p_tkr->register_change_handler(this, handle_tracker_2sensor_cb);
	p_tkr->register_change_handler(this, handle_tracker_workspace_cb);
}

void VrpnTrackerRemote::mainloop() {
	FAIL_NULL(p_tkr, "No VRPN device connected yet.");
	// The callbacks run inside this call, and so does the script code connected to their signals;
	// a slow handler holds up the caller.
	vrpn_run(Ref<Reference>(this), p_tkr);
}

// Only asks: the answer arrives during `mainloop`, as the signal `vrpn_TRACKERTRACKER2ROOMCB`.
int VrpnTrackerRemote::request_t2r_xform() {
	FAIL_NULL_V(p_tkr, 0, "No VRPN device connected yet.");
	return p_tkr->request_t2r_xform();
}

// Answered by `vrpn_TRACKERUNIT2SENSORCB`.
int VrpnTrackerRemote::request_u2s_xform() {
	FAIL_NULL_V(p_tkr, 0, "No VRPN device connected yet.");
	return p_tkr->request_u2s_xform();
}

// Answered by `vrpn_TRACKERWORKSPACECB`.
int VrpnTrackerRemote::request_workspace() {
	FAIL_NULL_V(p_tkr, 0, "No VRPN device connected yet.");
	return p_tkr->request_workspace();
}

void VrpnTrackerRemote::_bind_methods() {
	ClassDB::bind_method({ "vrpn_connect", "name" }, &VrpnTrackerRemote::vrpn_connect);
	ClassDB::bind_method({ "mainloop" }, &VrpnTrackerRemote::mainloop);
	ClassDB::bind_method({ "request_t2r_xform" }, &VrpnTrackerRemote::request_t2r_xform);
	ClassDB::bind_method({ "request_u2s_xform" }, &VrpnTrackerRemote::request_u2s_xform);
	ClassDB::bind_method({ "request_workspace" }, &VrpnTrackerRemote::request_workspace);

	// Shared by the signals below, whose arguments must stand in the order in which `emit` passes
	// them.
	const PropertyInfo sec(Variant::INT, "msg_time_sec");
	const PropertyInfo usec(Variant::INT, "msg_time_usec");
	const PropertyInfo sensor(Variant::INT, "sensor");
	const auto vector = [](const char *p_name) { return PropertyInfo(Variant::VECTOR3, p_name); };
	const auto quat = [](const char *p_name) { return PropertyInfo(Variant::QUAT, p_name); };
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERCB", sec, usec, sensor, vector("pos"), quat("quat")));
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERVELCB", sec, usec, sensor, vector("vel"), quat("vel_quat")));
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERACCCB", sec, usec, sensor, vector("acc"), quat("acc_quat")));
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERTRACKER2ROOMCB", sec, usec, vector("tracker2room"), quat("tracker2room_quat")));
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERUNIT2SENSORCB", sec, usec, vector("unit2sensor"), quat("unit2sensor_quat")));
	BIND_SIGNAL(MethodInfo("vrpn_TRACKERWORKSPACECB", sec, usec, vector("workspace_min"), vector("workspace_max")));
}

} // namespace hvk
