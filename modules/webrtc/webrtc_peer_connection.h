// A direct connection with one other player. The project carries what both sides have to know of each other by a way of its own, such
// as a server that both have reached:
//
//	connection->create_data_channel("chat", { "negotiated": true, "id": 1 });         on both sides
//	connection->create_offer();                                                        on one
//	    "session_description_created" (type, sdp)  ->  set_local_description(type, sdp) here, set_remote_description there,
//	                                                   which makes the other side's answer
//	    "ice_candidate_created" (media, index, name)  ->  add_ice_candidate there
//
// and calls `poll` in every frame. The signals come from whoever implements this. The player has only the road to native libraries
// that do (`WebRTCPeerConnectionZBNative`).
#pragma once

#include "modules/webrtc/webrtc_data_channel.h"

class WebRTCPeerConnection : public Reference {
	OBJECT_CLASS(WebRTCPeerConnection, Reference);

protected:
	static void _bind_methods();

public:
	enum ConnectionState : int {
		STATE_NEW,
		STATE_CONNECTING,
		STATE_CONNECTED,
		STATE_DISCONNECTED,
		STATE_FAILED,
		STATE_CLOSED,
	};

	static inline WebRTCPeerConnection *(*_create)() = nullptr;
	static WebRTCPeerConnection *create() { return _create ? _create() : nullptr; }

	virtual ConnectionState get_connection_state() const = 0;
	virtual Error initialize(const Dictionary &p_configuration = Dictionary()) = 0;
	// Null when it can't be made.
	virtual Ref<WebRTCDataChannel> create_data_channel(const String &p_label, const Dictionary &p_options = Dictionary()) = 0;
	virtual Error create_offer() = 0;
	virtual Error set_remote_description(const String &p_type, const String &p_sdp) = 0;
	virtual Error set_local_description(const String &p_type, const String &p_sdp) = 0;
	virtual Error add_ice_candidate(const String &p_media, int p_index, const String &p_name) = 0;
	virtual Error poll() = 0;
	virtual void close() = 0;
};
