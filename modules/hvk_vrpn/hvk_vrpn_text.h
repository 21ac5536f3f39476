// A device of the project's own that sends texts to a VRPN server.
#pragma once

#include "modules/hvk_vrpn/vrpn_client.h"

namespace hvk {

class VrpnTextSender : public Reference {
	OBJECT_CLASS(VrpnTextSender, Reference);

	// Null until it is connected.
	std::shared_ptr<vrpn_Text_Sender> p_sender;

protected:
	static void _bind_methods();

public:
	void vrpn_connect(const String &p_name);
	void mainloop();
	// 0, or -1 when the text can't be sent.
	int send_message(const String &p_msg, vrpn_TEXT_SEVERITY p_type = vrpn_TEXT_NORMAL, int p_level = 0);
};

} // namespace hvk
