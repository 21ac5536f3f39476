// The sensors of a tracker that a VRPN server has.
//
//	var wand = VrpnTrackerRemote.new()
//	wand.connect("vrpn_TRACKERCB", self, "on_wand_moved") # seconds, microseconds, sensor, place, turn
//	wand.vrpn_connect("Wand@192.168.0.7")
//	... each frame: wand.mainloop()
//
// Signals come inside `mainloop` only. All classes of this module work like that.
#pragma once

#include "modules/hvk_vrpn/vrpn_client.h"

namespace hvk {

class VrpnTrackerRemote : public Reference {
	OBJECT_CLASS(VrpnTrackerRemote, Reference);

	// Null until it is connected.
	std::shared_ptr<vrpn_Tracker_Remote> p_tkr;

protected:
	static void _bind_methods();

public:
	static void handle_tracker_cb(void *p_instance, const vrpn_TRACKERCB &p_report);
	static void handle_tracker_vel_cb(void *p_instance, const vrpn_TRACKERVELCB &p_report);
	static void handle_tracker_acc_cb(void *p_instance, const vrpn_TRACKERACCCB &p_report);
	static void handle_tracker_2room_cb(void *p_instance, const vrpn_TRACKERTRACKER2ROOMCB &p_report);
	static void handle_tracker_2sensor_cb(void *p_instance, const vrpn_TRACKERUNIT2SENSORCB &p_report);
	static void handle_tracker_workspace_cb(void *p_instance, const vrpn_TRACKERWORKSPACECB &p_report);

	void vrpn_connect(const String &p_name);
	void mainloop();
	// 0 when the request is on its way, -1 when it can't be sent. Signals bring the answers.
	int request_t2r_xform();
	int request_u2s_xform();
	int request_workspace();
};

} // namespace hvk
