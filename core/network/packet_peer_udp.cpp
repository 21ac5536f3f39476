/*
 * Moves datagrams between a socket and a queue in memory. `_poll` empties the socket into the
 * ring, each datagram behind a `Record` with its sender and size, and `get_packet` takes the
 * oldest one out. The socket is opened by `listen`, or else by the first call that needs it. A
 * peer of a `UDPServer` has no socket to itself: the server fills its queue through
 * `enqueue_packet`, and the code for sending, closing and polling treats it apart.
 */
#include "core/network/packet_peer_udp.h"

#include "core/network/udp_server.h"
#include "core/object/class_db.h"

PacketPeerUDP::PacketPeerUDP() : _sock(NetSocket::create()) {}

// For sending to that address, from a port that the system picks.
Error PacketPeerUDP::_open(const IP_Address &p_for) {
	// A socket that is already open is kept, with the address family and port it has.
	if (_sock->is_open()) {
		return OK;
	}
	IP::Type ip_type = p_for.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6;
	const Error err = _sock->open(NetSocket::TYPE_UDP, ip_type);
	if (err == OK) {
		// `_poll` reads until the socket says ERR_BUSY; a blocking socket would stop it there once
		// nothing is left.
		_sock->set_blocking_enabled(false);
		_sock->set_broadcasting_enabled(broadcast_enabled);
	}
	return err;
}

Error PacketPeerUDP::listen(int p_port, const IP_Address &p_bind_address, int p_recv_buffer_size) {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(_sock->is_open(), ERR_ALREADY_IN_USE);
	// The wildcard does not count as a valid address, so it is let through by name.
	FAIL_IF_V(!p_bind_address.is_valid() && !p_bind_address.is_wildcard(), ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_recv_buffer_size < 0 || p_recv_buffer_size >= 1 << 30, ERR_INVALID_PARAMETER);

	IP::Type ip_type = p_bind_address.is_wildcard() ? IP::TYPE_ANY : p_bind_address.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6;
	Error err = _sock->open(NetSocket::TYPE_UDP, ip_type);
	if (err != OK) {
		return ERR_CANT_CREATE;
	}
	_sock->set_blocking_enabled(false);
	_sock->set_broadcasting_enabled(broadcast_enabled);
	err = _sock->bind(p_bind_address, uint16_t(p_port));
	if (err != OK) {
		// Left open, the socket would make the next `listen` fail with ERR_ALREADY_IN_USE.
		_sock->close();
		return err;
	}
	// Gives a power of two above the size asked for: 65535 makes 65536 bytes, 65536 makes 131072.
	// The check above keeps the exponent at 30 or less.
	receive_ring.resize(std::bit_width(uint32_t(p_recv_buffer_size)));
	return OK;
}

// The ring and the count go together: `get_packet` trusts the count to say that a whole record is
// there.
void PacketPeerUDP::_clear_queue() {
	receive_ring.clear();
	queued_count = 0;
}

// A peer of a server signs off there and swaps the shared socket for a fresh one. Closing the
// shared one would cut off the server and its other peers. The destination and the broadcast
// setting outlast this, so a later `put_packet` opens the socket again.
void PacketPeerUDP::close() {
	if (udp_server) {
		udp_server->remove_peer(peer_addr, peer_port);
		udp_server = nullptr;
		_sock = Ref<NetSocket>(NetSocket::create());
	} else if (_sock.is_valid()) {
		_sock->close();
	}
	_clear_queue();
	receive_ring.resize(DEFAULT_RING_POWER);
	connected = false;
}

// Watches the socket only: datagrams that are already in the queue do not end the wait.
Error PacketPeerUDP::wait() {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	return _sock->poll(NetSocket::POLL_TYPE_IN, -1);
}

bool PacketPeerUDP::is_listening() const { return _sock.is_valid() && _sock->is_open(); }

// An open socket is reused, so a `listen` before this settles the local port. A refused connection
// closes the peer altogether.
Error PacketPeerUDP::connect_to_host(const IP_Address &p_host, int p_port) {
	FAIL_IF_V(udp_server, ERR_LOCKED);
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(!p_host.is_valid(), ERR_INVALID_PARAMETER);
	Error err = _open(p_host);
	FAIL_IF_V(err != OK, ERR_CANT_OPEN);
	err = _sock->connect_to_host(p_host, uint16_t(p_port));
	if (err != OK) {
		close();
		FAIL_NOW_V(FAILED, "Unable to connect");
	}
	connected = true;
	peer_addr = p_host;
	peer_port = p_port;
	// The queue may hold datagrams from other senders, taken in before the socket was bound to
	// this one.
	_clear_queue();
	return OK;
}

void PacketPeerUDP::set_dest_address(const IP_Address &p_address, int p_port) {
	FAIL_IF(connected, "Destination address cannot be set for connected sockets");
	peer_addr = p_address;
	peer_port = p_port;
}

// The version for scripts, which also takes host names; a literal address needs no lookup. If the
// name can't be resolved, the old destination stays.
Error PacketPeerUDP::_set_dest_address(const String &p_address, int p_port) {
	const IP_Address ip = p_address.is_valid_ip_address() ? IP_Address(p_address) : IP::get_singleton()->resolve_hostname(p_address);
	if (!ip.is_valid()) {
		return ERR_CANT_RESOLVE;
	}
	set_dest_address(ip, p_port);
	return OK;
}

Error PacketPeerUDP::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(!peer_addr.is_valid(), ERR_UNCONFIGURED);
	Error err = _open(peer_addr);
	FAIL_IF_V(err != OK, err);
	// Goes round only when the socket is busy and `blocking_send` is on: it waits until there is
	// room, then tries the whole datagram again.
	for (;;) {
		int sent = -1;
		// A server's peer counts as connected, but the shared socket serves many addresses, so the
		// destination has to be named.
		if (connected && !udp_server) {
			err = _sock->send(p_buffer, p_buffer_size, sent);
		} else {
			err = _sock->sendto(p_buffer, p_buffer_size, sent, peer_addr, uint16_t(peer_port));
		}
		if (err == OK || (err == ERR_BUSY && !blocking_send)) {
			return err;
		}
		if (err != ERR_BUSY || _sock->poll(NetSocket::POLL_TYPE_OUT, -1) != OK) {
			return FAILED;
		}
	}
}

Error PacketPeerUDP::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	const Error err = _poll();
	if (err != OK) {
		return err;
	}
	if (queued_count == 0) {
		return ERR_UNAVAILABLE;
	}
	Record record;
	// The record comes first and tells how many bytes follow. They are copied out of the ring, so
	// datagrams that are queued later don't touch the packet that was handed out.
	receive_ring.read(reinterpret_cast<uint8_t *>(&record), sizeof(record));
	receive_ring.read(last_packet_data, record.size);
	--queued_count;
	last_packet_address.set_ipv6(record.address);
	last_packet_port = int(record.port);
	*r_buffer = last_packet_data;
	r_buffer_size = record.size;
	return OK;
}

int PacketPeerUDP::get_available_packet_count() const {
	// Counting takes in what has come meanwhile.
	PacketPeerUDP *self = const_cast<PacketPeerUDP *>(this);
	return self->_poll() == OK ? queued_count : -1;
}

Error PacketPeerUDP::_poll() {
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	if (!_sock->is_open()) {
		return FAILED;
	}
	// The server reads the shared socket. Reading it here would take datagrams meant for other
	// peers.
	if (udp_server) {
		return OK;
	}
	for (;;) {
		int read = 0;
		// `recv` names no sender, so a connected peer records its destination as such. `recvfrom`
		// replaces both values.
		IP_Address ip = peer_addr;
		uint16_t port = uint16_t(peer_port);
		const Error err = connected ? _sock->recv(receive_scratch, sizeof(receive_scratch), read)
									: _sock->recvfrom(receive_scratch, sizeof(receive_scratch), read, ip, port);
		if (err != OK) {
			return err == ERR_BUSY ? OK : FAILED;
		}
		// The result is dropped on purpose of going on: with a full ring the loop still empties
		// the socket.
		enqueue_packet(ip, port, receive_scratch, read);
	}
}

// Room for the record and the data is checked at once, before either is written: 100 bytes need
// 124. Half an entry would make all later reads start at the wrong place.
Error PacketPeerUDP::enqueue_packet(const IP_Address &p_ip, uint32_t p_port, const uint8_t *p_buffer, int p_size) {
	Record record = { {}, p_port, p_size };
	if (receive_ring.space_left() < int(sizeof(record)) + p_size) {
		return ERR_OUT_OF_MEMORY;
	}
	memcpy(record.address, p_ip.get_ipv6(), sizeof(record.address));
	receive_ring.write(reinterpret_cast<const uint8_t *>(&record), sizeof(record));
	receive_ring.write(p_buffer, p_size);
	++queued_count;
	return OK;
}

// Marked as connected, so that `set_dest_address` refuses to redirect it. The sender is known from
// the start, before a packet is taken.
void PacketPeerUDP::attach_to_server(const Ref<NetSocket> &p_sock, const IP_Address &p_ip, uint16_t p_port, UDPServer *p_server) {
	udp_server = p_server;
	connected = true;
	_sock = p_sock;
	peer_addr = last_packet_address = p_ip;
	peer_port = last_packet_port = p_port;
}

// For the server's use. The pointer is cleared first, so that `close` does not call back into
// `remove_peer`, and the socket is replaced, so that `close` leaves the shared one open.
void PacketPeerUDP::detach_from_server() {
	udp_server = nullptr;
	_sock = Ref<NetSocket>(NetSocket::create());
	close();
}

// The setting is remembered while the socket is closed, and applied when `_open` or `listen` opens
// it.
void PacketPeerUDP::set_broadcast_enabled(bool p_enabled) {
	FAIL_IF(udp_server);
	broadcast_enabled = p_enabled;
	if (is_listening()) {
		_sock->set_broadcasting_enabled(p_enabled);
	}
}

// Opens a socket of the group's address family if there is none. Its port is then the system's
// choice, so `listen` has to come first when the port matters.
Error PacketPeerUDP::join_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) {
	FAIL_IF_V(udp_server, ERR_LOCKED);
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(!p_multi_address.is_valid(), ERR_INVALID_PARAMETER);
	const Error err = _open(p_multi_address);
	FAIL_IF_V(err != OK, err);
	return _sock->join_multicast_group(p_multi_address, p_if_name);
}

Error PacketPeerUDP::leave_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) {
	FAIL_IF_V(udp_server, ERR_LOCKED);
	FAIL_IF_V(!_sock.is_valid(), ERR_UNAVAILABLE);
	FAIL_IF_V(!_sock->is_open(), ERR_UNCONFIGURED);
	return _sock->leave_multicast_group(p_multi_address, p_if_name);
}

// Under the name `set_dest_address` scripts get the version that resolves names, and under
// `get_packet_ip` a string.
void PacketPeerUDP::_bind_methods() {
	ClassDB::bind_method({ "listen", "port", "bind_address", "recv_buf_size" }, &PacketPeerUDP::listen, "*", 65536);
	ClassDB::bind_method({ "close" }, &PacketPeerUDP::close);
	ClassDB::bind_method({ "wait" }, &PacketPeerUDP::wait);
	ClassDB::bind_method({ "is_listening" }, &PacketPeerUDP::is_listening);
	ClassDB::bind_method({ "connect_to_host", "host", "port" }, &PacketPeerUDP::connect_to_host);
	ClassDB::bind_method({ "is_connected_to_host" }, &PacketPeerUDP::is_connected_to_host);
	ClassDB::bind_method({ "get_packet_ip" }, &PacketPeerUDP::_get_packet_ip);
	ClassDB::bind_method({ "get_packet_port" }, &PacketPeerUDP::get_packet_port);
	ClassDB::bind_method({ "set_dest_address", "host", "port" }, &PacketPeerUDP::_set_dest_address);
	ClassDB::bind_method({ "set_broadcast_enabled", "enabled" }, &PacketPeerUDP::set_broadcast_enabled);
	ClassDB::bind_method({ "join_multicast_group", "multicast_address", "interface_name" }, &PacketPeerUDP::join_multicast_group);
	ClassDB::bind_method({ "leave_multicast_group", "multicast_address", "interface_name" }, &PacketPeerUDP::leave_multicast_group);
}
