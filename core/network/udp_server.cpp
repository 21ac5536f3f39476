#include "core/network/udp_server.h"

#include "core/object/class_db.h"

UDPServer::UDPServer() : _sock(NetSocket::create()) {}

Error UDPServer::listen(uint16_t p_port, const IP_Address &p_bind_address) {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(_sock->is_open(), ERR_ALREADY_IN_USE);
	FAIL_IF_V(!p_bind_address.is_valid() && !p_bind_address.is_wildcard(), ERR_INVALID_PARAMETER);

	IP::Type ip_type = p_bind_address.is_wildcard() ? IP::TYPE_ANY : p_bind_address.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6;
	if (_sock->open(NetSocket::TYPE_UDP, ip_type) != OK) {
		return ERR_CANT_CREATE;
	}
	_sock->set_blocking_enabled(false);
	const Error err = _sock->bind(p_bind_address, p_port);
	if (err != OK) {
		stop();
	}
	return err;
}

Error UDPServer::poll() {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	if (!_sock->is_open()) {
		return ERR_UNCONFIGURED;
	}
	for (;;) {
		int read = 0;
		IP_Address ip;
		uint16_t port = 0;
		const Error err = _sock->recvfrom(receive_scratch, sizeof(receive_scratch), read, ip, port);
		if (err != OK) {
			return err == ERR_BUSY ? OK : FAILED;
		}
		_handle_packet(ip, port, read);
	}
}

void UDPServer::_handle_packet(const IP_Address &p_ip, uint16_t p_port, int p_size) {
	Peer sender = { nullptr, p_ip, p_port };
	const auto *known = connected_peers.find(sender);
	if (!known) {
		known = pending_peers.find(sender);
	}
	if (known) {
		sender = known->get();
	} else if (pending_peers.size() < max_pending_connections) {
		sender.peer = memnew(PacketPeerUDP);
		sender.peer->attach_to_server(_sock, p_ip, p_port, this);
		pending_peers.push_back(sender);
	} else {
		return;
	}
	sender.peer->enqueue_packet(p_ip, p_port, receive_scratch, p_size);
}

bool UDPServer::is_listening() const {
	FAIL_IF_V(!_sock.is_valid(), false);
	return _sock->is_open();
}

bool UDPServer::is_connection_available() const { return is_listening() && !pending_peers.empty(); }

Ref<PacketPeerUDP> UDPServer::take_connection() {
	if (!is_connection_available()) {
		return Ref<PacketPeerUDP>();
	}
	const Peer taken = pending_peers.front()->get();
	pending_peers.pop_front();
	connected_peers.push_back(taken);
	return Ref<PacketPeerUDP>(taken.peer);
}

void UDPServer::remove_peer(const IP_Address &p_ip, int p_port) { connected_peers.erase(Peer{ nullptr, p_ip, uint16_t(p_port) }); }

void UDPServer::stop() {
	if (_sock.is_valid()) {
		_sock->close();
	}
	// Detached peers don't come back to these lists.
	for (const Peer &taken : connected_peers) {
		taken.peer->detach_from_server();
	}
	connected_peers.clear();
	for (const Peer &pending : pending_peers) {
		pending.peer->detach_from_server();
		memdelete(pending.peer);
	}
	pending_peers.clear();
}

void UDPServer::set_max_pending_connections(int p_max) {
	FAIL_IF(p_max < 0, "Max pending connections value must be a positive number (0 means refuse new connections).");
	max_pending_connections = p_max;
	while (pending_peers.size() > p_max) {
		memdelete(pending_peers.back()->get().peer);
		pending_peers.pop_back();
	}
}

void UDPServer::_bind_methods() {
	ClassDB::bind_method({ "listen", "port", "bind_address" }, &UDPServer::listen, "*");
	ClassDB::bind_method({ "poll" }, &UDPServer::poll);
	ClassDB::bind_method({ "is_connection_available" }, &UDPServer::is_connection_available);
	ClassDB::bind_method({ "is_listening" }, &UDPServer::is_listening);
	ClassDB::bind_method({ "take_connection" }, &UDPServer::take_connection);
	ClassDB::bind_method({ "stop" }, &UDPServer::stop);
	ClassDB::bind_method({ "set_max_pending_connections", "max_pending_connections" }, &UDPServer::set_max_pending_connections);
	ClassDB::bind_method({ "get_max_pending_connections" }, &UDPServer::get_max_pending_connections);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_pending_connections", PROPERTY_HINT_RANGE, "0,256,1"), "set_max_pending_connections",
			"get_max_pending_connections");
}
