// The connection to one device of a VRPN server, by a name as in "Wand@trackers.local:3883".
//
// "device@tcp://host" connects to the server. Without "tcp://" the server does: it is told where each second, until it calls. A name
// without "@" is both the device and the host. Lost connections are made anew after a while. Nothing here ever waits; all of it
// happens inside `mainloop`, which also tells of what has come.
#pragma once

#include "core/network/packet_peer_udp.h"
#include "core/network/tcp_server.h"
#include "libraries/vrpn/vrpn_messages.h"

#include <span>
#include <vector>

class vrpn_Remote {
	static constexpr int32_t NO_NUMBER = -1;

	std::string device;
	String host;
	uint16_t port = 0;
	bool connects_itself = false;
	bool is_closed = false;

	IP_Address address;
	int resolve_item = IP::RESOLVER_INVALID_ID;
	// In ticks of milliseconds.
	uint64_t next_attempt = 0;
	// The server is asked through the first for a connection to the second.
	Ref<PacketPeerUDP> request;
	Ref<TCP_Server> listener;
	String request_text;
	Ref<StreamPeerTCP> stream;
	bool is_connected = false;
	bool is_greeted = false;
	// A server that talks nonsense is reported once.
	bool is_reported = false;

	std::string incoming;
	// What was read of it.
	size_t incoming_position = 0;
	std::string outgoing;

	// The kinds of messages that this device sends or understands, whose indices are our own numbers, and the server's numbers.
	const std::span<const char *const> types;
	std::vector<int32_t> server_types;
	int32_t server_sender = NO_NUMBER;

	bool _is_due(int p_pause_msec);
	bool _resolve();
	bool _listen();
	void _call_server();
	bool _connect();
	void _greet();
	void _hang_up(const char *p_reason = nullptr);
	void _write();
	bool _read();
	bool _handle_next_message();
	void _learn(const vrpn::Message &p_message);

protected:
	explicit vrpn_Remote(std::span<const char *const> p_types) : types(p_types) {}

	// A report of the device; the type is an index.
	virtual void _receive(int p_type, const vrpn::Message &p_message) {}
	// Kept until there is a connection. -1 when too much waits already.
	int _send(int p_type, std::string_view p_payload, int32_t p_seconds = 0, int32_t p_microseconds = 0);

public:
	virtual ~vrpn_Remote() { close(); }
	vrpn_Remote(const vrpn_Remote &) = delete;
	vrpn_Remote &operator=(const vrpn_Remote &) = delete;

	// False when the name names no host.
	bool open(const String &p_name);
	void mainloop();
	// For good, also from inside `mainloop`.
	void close();
};
