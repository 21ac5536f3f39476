// Servers and connections inside this machine.
#pragma once

#include "core/network/tcp_server.h"

#include <unistd.h>

// Lets a server or a peer listen on a free port, and returns that.
template <typename T>
uint16_t listen_anywhere(T &p_server, const char *p_address = "127.0.0.1") {
	static uint16_t port = uint16_t(20000 + getpid() % 10000);
	while (p_server.listen(++port, IP_Address(p_address)) != OK) {
	}
	return port;
}

// Both ends of a connection.
struct Connection {
	Ref<StreamPeerTCP> client;
	Ref<StreamPeerTCP> server;

	explicit Connection(TCP_Server &p_server, uint16_t p_port) {
		client.instance();
		client->connect_to_host(IP_Address("127.0.0.1"), p_port);
		while (client->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
			client->wait(NetSocket::POLL_TYPE_OUT);
		}
		while (server.is_null()) {
			server = p_server.take_connection();
		}
	}
};
