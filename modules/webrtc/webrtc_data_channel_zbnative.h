// A data channel of a native library, which binds a table of functions to the object. Without one everything fails with a report and
// the channel counts as closed.
#pragma once

#include "modules/native/bridges/network_peers.h"
#include "modules/webrtc/webrtc_data_channel.h"

class WebRTCDataChannelZBNative : public PacketPeerBridge<WebRTCDataChannel, quenra_net_webrtc_data_channel> {
	OBJECT_CLASS(WebRTCDataChannelZBNative, WebRTCDataChannel);

protected:
	static void _bind_methods();

public:
	// Null takes the present one back. The table that goes is told nothing.
	void set_native_webrtc_data_channel(const quenra_net_webrtc_data_channel *p_interface) { interface.set(p_interface); }

	void set_write_mode(WriteMode p_mode) override;
	WriteMode get_write_mode() const override;
	bool was_string_packet() const override;

	ChannelState get_ready_state() const override;
	// One letter for each byte that the library gives.
	String get_label() const override;
	bool is_ordered() const override;
	int get_id() const override;
	int get_max_packet_life_time() const override;
	int get_max_retransmits() const override;
	String get_protocol() const override;
	bool is_negotiated() const override;

	Error poll() override;
	void close() override;
};
