// Listens on a TCP port and hands out the connections that come in. It never waits: ask once a frame.
#pragma once

#include "core/network/stream_peer_tcp.h"

class TCP_Server : public Reference {
	OBJECT_CLASS(TCP_Server, Reference);

	static constexpr int MAX_PENDING_CONNECTIONS = 8;

	// Null on a platform without sockets.
	Ref<NetSocket> _sock;

protected:
	static void _bind_methods();

public:
	TCP_Server();
	~TCP_Server() override { stop(); }

	// The wildcard takes clients of both address families.
	Error listen(uint16_t p_port, const IP_Address &p_bind_address = IP_Address("*"));
	bool is_listening() const;
	bool is_connection_available() const;
	// Null when none waits.
	Ref<StreamPeerTCP> take_connection();
	// Connections that were taken stay open.
	void stop();
};
