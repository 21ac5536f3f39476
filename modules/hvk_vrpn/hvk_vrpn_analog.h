// The analog channels of a device that a VRPN server has.
#pragma once

#include "modules/hvk_vrpn/vrpn_client.h"

namespace hvk {

class VrpnAnalogRemote : public Reference {
	OBJECT_CLASS(VrpnAnalogRemote, Reference);

	// Null until it is connected.
	std::shared_ptr<vrpn_Analog_Remote> p_ana;

protected:
	static void _bind_methods();

public:
	static void handle_analog_cb(void *p_instance, const vrpn_ANALOGCB &p_report);

	void vrpn_connect(const String &p_name);
	void mainloop();
};

} // namespace hvk
