// The buttons of a device that a VRPN server has.
#pragma once

#include "modules/hvk_vrpn/vrpn_client.h"

namespace hvk {

class VrpnButtonRemote : public Reference {
	OBJECT_CLASS(VrpnButtonRemote, Reference);

	// Null until it is connected.
	std::shared_ptr<vrpn_Button_Remote> p_btn;

protected:
	static void _bind_methods();

public:
	static void handle_button_cb(void *p_instance, const vrpn_BUTTONCB &p_report);

	void vrpn_connect(const String &p_name);
	void mainloop();
};

} // namespace hvk
