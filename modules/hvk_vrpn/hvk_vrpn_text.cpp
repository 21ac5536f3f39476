/*
 * Sends texts through a VRPN device that `vrpn_connect` opens. It registers no handler and emits
 * no signal.
 */
#include "modules/hvk_vrpn/hvk_vrpn_text.h"

#include "core/object/class_db.h"

namespace hvk {

void VrpnTextSender::vrpn_connect(const String &p_name) {
	vrpn_replace(p_sender, p_name);
	FAIL_NULL(p_sender);
}

void VrpnTextSender::mainloop() {
	FAIL_NULL(p_sender, "No VRPN device connected yet.");
	vrpn_run(Ref<Reference>(this), p_sender);
}

int VrpnTextSender::send_message(const String &p_msg, vrpn_TEXT_SEVERITY p_type, int p_level) {
	FAIL_NULL_V(p_sender, -1, "No VRPN device connected yet.");
	// The ASCII copy lives until the call returns. A negative level wraps around: -1 becomes
	// 4294967295.
	return p_sender->send_message(p_msg.ascii().get_data(), p_type, uint32_t(p_level));
}

void VrpnTextSender::_bind_methods() {
	ClassDB::bind_method({ "vrpn_connect", "name" }, &VrpnTextSender::vrpn_connect);
	ClassDB::bind_method({ "mainloop" }, &VrpnTextSender::mainloop);
	// The defaults are for the last two arguments; keep them equal to those in the header, which
	// serve C++ callers.
	ClassDB::bind_method({ "send_message", "msg", "type", "level" }, &VrpnTextSender::send_message, vrpn_TEXT_NORMAL, 0);

	BIND_CONSTANT(vrpn_TEXT_NORMAL);
	BIND_CONSTANT(vrpn_TEXT_WARNING);
	BIND_CONSTANT(vrpn_TEXT_ERROR);
}

} // namespace hvk
