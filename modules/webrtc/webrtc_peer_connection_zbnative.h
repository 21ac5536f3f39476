// A connection of a native library, which binds a table of functions to the object. Every connection that a project makes is one: the
// library that set itself as the default gets the new object and binds its table. Without a table everything fails with a report and
// the connection counts as disconnected.
//
// The library emits the signals on the object, mostly from inside `poll`.
#pragma once

#include "modules/native/bridges/native_webrtc.h"
#include "modules/webrtc/webrtc_peer_connection.h"

class WebRTCPeerConnectionZBNative : public WebRTCPeerConnection {
	OBJECT_CLASS(WebRTCPeerConnectionZBNative, WebRTCPeerConnection);

	LibraryTable<quenra_net_webrtc_peer_connection> interface;

public:
	static WebRTCPeerConnection *_create();
	// Null leaves none. The one before is told that it was replaced.
	static Error set_default_library(const quenra_net_webrtc_library *p_library) {
		NativeWebRTC::set_library(p_library);
		return OK;
	}
	// Null takes the present one back. The table that goes is told nothing.
	void set_native_webrtc_peer_connection(const quenra_net_webrtc_peer_connection *p_interface) { interface.set(p_interface); }

	ConnectionState get_connection_state() const override;
	Error initialize(const Dictionary &p_configuration = Dictionary()) override;
	Ref<WebRTCDataChannel> create_data_channel(const String &p_label, const Dictionary &p_options = Dictionary()) override;
	Error create_offer() override;
	Error set_remote_description(const String &p_type, const String &p_sdp) override;
	Error set_local_description(const String &p_type, const String &p_sdp) override;
	Error add_ice_candidate(const String &p_media, int p_index, const String &p_name) override;
	Error poll() override;
	void close() override;
};
