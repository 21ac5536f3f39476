/*
 * Gives scripts the methods, signals and states of a peer connection; the methods are pure
 * virtual, so the bound calls land in whatever class `_create` supplies.
 */
#include "modules/webrtc/webrtc_peer_connection.h"

#include "core/object/class_db.h"

void WebRTCPeerConnection::_bind_methods() {
	// Bound calls don't see the default argument of the C++ declaration, so the empty dictionary
	// is given again here; keep both alike.
	ClassDB::bind_method({ "initialize", "configuration" }, &WebRTCPeerConnection::initialize, Dictionary());
	ClassDB::bind_method({ "create_data_channel", "label", "options" }, &WebRTCPeerConnection::create_data_channel, Dictionary());
	ClassDB::bind_method({ "create_offer" }, &WebRTCPeerConnection::create_offer);
	ClassDB::bind_method({ "set_local_description", "type", "sdp" }, &WebRTCPeerConnection::set_local_description);
	ClassDB::bind_method({ "set_remote_description", "type", "sdp" }, &WebRTCPeerConnection::set_remote_description);
	ClassDB::bind_method({ "add_ice_candidate", "media", "index", "name" }, &WebRTCPeerConnection::add_ice_candidate);
	ClassDB::bind_method({ "poll" }, &WebRTCPeerConnection::poll);
	ClassDB::bind_method({ "close" }, &WebRTCPeerConnection::close);
	ClassDB::bind_method({ "get_connection_state" }, &WebRTCPeerConnection::get_connection_state);

	// The arguments stand in the order in which `set_local_description`, `set_remote_description`
	// and, for the next signal, `add_ice_candidate` take them, so a handler can pass them on
	// unchanged.
	BIND_SIGNAL(MethodInfo("session_description_created", PropertyInfo(Variant::STRING, "type"), PropertyInfo(Variant::STRING, "sdp")));
	BIND_SIGNAL(MethodInfo("ice_candidate_created", PropertyInfo(Variant::STRING, "media"), PropertyInfo(Variant::INT, "index"),
			PropertyInfo(Variant::STRING, "name")));
	BIND_SIGNAL(MethodInfo("data_channel_received", PropertyInfo(Variant::OBJECT, "channel")));

	BIND_ENUM_CONSTANT(STATE_NEW);
	BIND_ENUM_CONSTANT(STATE_CONNECTING);
	BIND_ENUM_CONSTANT(STATE_CONNECTED);
	BIND_ENUM_CONSTANT(STATE_DISCONNECTED);
	BIND_ENUM_CONSTANT(STATE_FAILED);
	BIND_ENUM_CONSTANT(STATE_CLOSED);
}
