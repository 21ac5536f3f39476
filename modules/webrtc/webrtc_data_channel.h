// One of the channels of a `WebRTCPeerConnection`, which makes them. Its packets are whole messages, text or binary, and come in order
// and for certain, or not, as the channel was made.
#pragma once

#include "core/network/packet_peer.h"

class WebRTCDataChannel : public PacketPeer {
	OBJECT_CLASS(WebRTCDataChannel, PacketPeer);

protected:
	// Of the bytes that an implementation should keep for a reader who is late: the power of two that the project's limit asks for.
	int in_buffer_shift;

	static void _bind_methods();

public:
	enum WriteMode : int {
		WRITE_MODE_TEXT,
		WRITE_MODE_BINARY,
	};
	enum ChannelState : int {
		STATE_CONNECTING,
		STATE_OPEN,
		STATE_CLOSING,
		STATE_CLOSED,
	};

	WebRTCDataChannel();

	// Of the messages that are put from now on.
	virtual void set_write_mode(WriteMode p_mode) = 0;
	virtual WriteMode get_write_mode() const = 0;
	// Whether the message that was taken last was text.
	virtual bool was_string_packet() const = 0;

	virtual ChannelState get_ready_state() const = 0;
	virtual String get_label() const = 0;
	virtual bool is_ordered() const = 0;
	virtual int get_id() const = 0;
	// In milliseconds: how long a lost message is sent again, or how often. One of them at most is set.
	virtual int get_max_packet_life_time() const = 0;
	virtual int get_max_retransmits() const = 0;
	virtual String get_protocol() const = 0;
	// Both sides made it under the same id, instead of one telling the other.
	virtual bool is_negotiated() const = 0;

	virtual Error poll() = 0;
	virtual void close() = 0;
};
