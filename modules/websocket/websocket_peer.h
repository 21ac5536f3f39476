// One open WebSocket connection. Its packets are whole messages, text or binary. `WebSocketClient` and `WebSocketServer` make these;
// polling them moves the connection on.
#pragma once

#include "core/network/ip_address.h"
#include "core/network/packet_peer.h"

class WebSocketPeer : public PacketPeer {
	OBJECT_CLASS(WebSocketPeer, PacketPeer);

	String _get_connected_host_bind() const { return get_connected_host(); }

protected:
	static void _bind_methods();

public:
	enum WriteMode : int {
		WRITE_MODE_TEXT,
		WRITE_MODE_BINARY,
	};

	static inline WebSocketPeer *(*_create)() = nullptr;
	static WebSocketPeer *create() { return _create ? _create() : nullptr; }

	// Of the messages that are put from now on.
	virtual WriteMode get_write_mode() const = 0;
	virtual void set_write_mode(WriteMode p_mode) = 0;
	// Says goodbye; what arrives afterwards is ignored.
	virtual void close(int p_code = 1000, const String &p_reason = "") = 0;
	// Until the other side has said goodbye, too.
	virtual bool is_connected_to_host() const = 0;
	virtual IP_Address get_connected_host() const = 0;
	virtual uint16_t get_connected_port() const = 0;
	// Whether the message that was taken last was text.
	virtual bool was_string_packet() const = 0;
	virtual void set_no_delay(bool p_enabled) = 0;
};
