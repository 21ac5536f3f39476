/*
 * Carries the datagrams of an ENet host over plain UDP or DTLS, behind the methods that the
 * library's socket functions call. A host starts with ENetUDP; a DTLS class takes its place by
 * closing it and binding to the same address and port. ERR_BUSY means that nothing can be done
 * yet, which enet_socket_send and enet_socket_receive turn into 0, and other errors into -1. The
 * server receives only after begin_poll, which takes in new clients, drops forgotten ones and sets
 * next_key, where recvfrom starts.
 */
#include "modules/enet/enet_sockets.h"

#include "core/engine/os.h"

// UDP.

ENetUDP::ENetUDP() : sock(NetSocket::create()) {
	IP::Type type = IP::TYPE_ANY;
	if (sock.is_valid()) {
		sock->open(NetSocket::TYPE_UDP, type);
	}
}

Error ENetUDP::bind(const IP_Address &p_ip, uint16_t p_port) {
	// Kept for the DTLS classes, whose constructors bind to the same place once this socket is
	// closed.
	local_address = p_ip;
	local_port = p_port;
	bound = true;
	return sock.is_valid() ? sock->bind(p_ip, p_port) : ERR_UNAVAILABLE;
}

Error ENetUDP::sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) {
	return sock.is_valid() ? sock->sendto(p_buffer, p_len, r_sent, p_ip, p_port) : ERR_UNAVAILABLE;
}

Error ENetUDP::recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) {
	const Error err = sock.is_valid() ? sock->poll(NetSocket::POLL_TYPE_IN, 0) : ERR_UNAVAILABLE;
	return err == OK ? sock->recvfrom(p_buffer, p_len, r_read, r_ip, r_port) : err;
}

int ENetUDP::set_option(ENetSocketOption p_option, int p_value) {
	if (sock.is_null()) {
		return -1;
	}
	switch (p_option) {
		case ENET_SOCKOPT_NONBLOCK: sock->set_blocking_enabled(p_value == 0); return 0;
		case ENET_SOCKOPT_BROADCAST: sock->set_broadcasting_enabled(p_value != 0); return 0;
		case ENET_SOCKOPT_REUSEADDR: sock->set_reuse_address_enabled(p_value != 0); return 0;
		case ENET_SOCKOPT_NODELAY: sock->set_tcp_no_delay_enabled(p_value != 0); return 0;
		default: return -1;
	}
}

void ENetUDP::close() {
	if (sock.is_valid()) {
		sock->close();
	}
}

// DTLS, client.

ENetDTLSClient::ENetDTLSClient(ENetUDP *p_base, const Ref<X509Certificate> &p_cert, bool p_verify, const String &p_for_hostname) :
		udp(memnew(PacketPeerUDP)), peer(PacketPeerDTLS::create()), verify(p_verify), for_hostname(p_for_hostname), cert(p_cert) {
	// The old socket must let go of the port before it can be bound again. Without an earlier bind
	// there is no address to take over.
	p_base->close();
	if (p_base->bound) {
		bind(p_base->local_address, p_base->local_port);
	}
}

Error ENetDTLSClient::sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) {
	if (peer.is_null()) {
		return ERR_UNAVAILABLE;
	}
	// The first datagram tells whom to connect to; addresses given later aren't looked at.
	if (!connected) {
		udp->connect_to_host(p_ip, p_port);
		peer->connect_to_peer(udp, verify, for_hostname, cert);
		connected = true;
	}
	peer->poll();
	if (peer->get_status() != PacketPeerDTLS::STATUS_CONNECTED) {
		// While the handshake lasts, the datagram is dropped and enet_socket_send reports 0. The
		// library sends reliable commands again by itself.
		return peer->get_status() == PacketPeerDTLS::STATUS_HANDSHAKING ? ERR_BUSY : FAILED;
	}
	r_sent = p_len;
	return peer->put_packet(p_buffer, p_len);
}

Error ENetDTLSClient::recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) {
	if (peer.is_null()) {
		return ERR_UNAVAILABLE;
	}
	if (!connected) {
		return ERR_BUSY;
	}
	peer->poll();
	if (peer->get_status() != PacketPeerDTLS::STATUS_CONNECTED) {
		return peer->get_status() == PacketPeerDTLS::STATUS_HANDSHAKING ? ERR_BUSY : FAILED;
	}
	const int count = peer->get_available_packet_count();
	if (count <= 0) {
		return count == 0 ? ERR_BUSY : FAILED;
	}
	const uint8_t *packet = nullptr;
	const Error err = peer->get_packet(&packet, r_read);
	FAIL_IF_V(err != OK, err);
	FAIL_IF_V(p_len < r_read, ERR_OUT_OF_MEMORY);
	memcpy(p_buffer, packet, r_read);
	r_ip = udp->get_packet_address();
	r_port = udp->get_packet_port();
	return OK;
}

void ENetDTLSClient::close() {
	if (peer.is_valid()) {
		peer->disconnect_from_peer();
	}
	udp->close();
}

// DTLS, server.

// How long a client may be known to the socket alone. On bad lines the library tries to connect for the last time after 16 seconds. Those
// who leave say goodbye to the host first and then to the socket, which would take the latter for somebody new if it forgot them at once.
constexpr uint64_t LONGEST_STRANGER_MSEC = 20000;

ENetDTLSServer::ENetDTLSServer(ENetUDP *p_base, const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_cert) :
		server(DTLSServer::create()), udp_server(memnew(UDPServer)) {
	p_base->close();
	if (p_base->bound) {
		bind(p_base->local_address, p_base->local_port);
	}
	if (server.is_valid()) {
		server->setup(p_key, p_cert);
	}
}

Error ENetDTLSServer::sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) {
	const String key = _make_key(p_ip, p_port);
	// Only begin_poll adds clients, so a datagram to one that it hasn't taken in, or that was
	// dropped since, fails here.
	FAIL_IF_V(!peers.has(key), ERR_UNAVAILABLE);
	const Error err = peers.find(key)->value().dtls->put_packet(p_buffer, p_len);
	r_sent = err == OK ? p_len : err == ERR_BUSY ? 0 : -1;
	return err;
}

void ENetDTLSServer::begin_poll(const ENetHost *p_host) {
	udp_server->poll();
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	while (server.is_valid() && udp_server->is_connection_available()) {
		const Ref<PacketPeerUDP> udp = udp_server->take_connection();
		Peer peer;
		peer.address = udp->get_packet_address();
		peer.port = udp->get_packet_port();
		// A newcomer may not be among the host's peers yet, so its time as a stranger starts here.
		peer.last_known = now;
		peer.dtls = server->take_connection(udp);
		const PacketPeerDTLS::Status status = peer.dtls.is_valid() ? peer.dtls->get_status() : PacketPeerDTLS::STATUS_ERROR;
		if (status == PacketPeerDTLS::STATUS_HANDSHAKING || status == PacketPeerDTLS::STATUS_CONNECTED) {
			peers[_make_key(peer.address, peer.port)] = peer;
		}
	}
	// Clients that the host doesn't know any more, or never came to know.
	Set<String> known;
	for (size_t i = 0; i < p_host->peerCount; ++i) {
		if (p_host->peers[i].state != ENET_PEER_STATE_DISCONNECTED) {
			// The key has to be made from the real IP, as above, since ENet's own address holds
			// only a number for an IPv6 host.
			known.insert(_make_key(ENetSockets::get_ip(p_host, p_host->peers[i].address), p_host->peers[i].address.port));
		}
	}
	// Being known to the host renews last_known. A client last known at 5000 stays until 25000 and
	// goes when `now` is later. The next element is fetched first because erasing ends the current
	// one.
	for (auto *E = peers.front(); E;) {
		auto *next = E->next();
		if (known.has(E->key())) {
			E->value().last_known = now;
		} else if (now - E->value().last_known > LONGEST_STRANGER_MSEC) {
			E->value().dtls->disconnect_from_peer();
			peers.erase(E);
		}
		E = next;
	}
	next_key = peers.empty() ? String() : peers.front()->key();
}

Error ENetDTLSServer::recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) {
	Error result = ERR_BUSY;
	// Goes on where the last call stopped. After a whole walk next_key is empty, so later calls
	// return ERR_BUSY at once until begin_poll sets it again.
	for (auto *E = next_key.empty() ? nullptr : peers.find(next_key); E;) {
		Peer &peer = E->value();
		auto *next = E->next();
		peer.dtls->poll();
		const PacketPeerDTLS::Status status = peer.dtls->get_status();
		// A client whose connection has ended is dropped without making the call fail.
		bool is_lost = status != PacketPeerDTLS::STATUS_HANDSHAKING && status != PacketPeerDTLS::STATUS_CONNECTED;
		if (status == PacketPeerDTLS::STATUS_CONNECTED && peer.dtls->get_available_packet_count() > 0) {
			const uint8_t *packet = nullptr;
			if (peer.dtls->get_packet(&packet, r_read) == OK && r_read <= p_len) {
				memcpy(p_buffer, packet, r_read);
				r_ip = peer.address;
				r_port = peer.port;
				// The same peer may have more.
				next_key = E->key();
				return OK;
			}
			// A failed read, or a packet longer than the buffer, costs the client its place. The
			// walk still goes on, and FAILED is returned only if no later client has a packet.
			is_lost = true;
			result = FAILED;
		}
		if (is_lost) {
			peers.erase(E);
		}
		E = next;
	}
	next_key = String();
	return result;
}

void ENetDTLSServer::close() {
	for (const auto &[key, peer] : peers) {
		// Comes first, while the UDP server that the clients came through still runs.
		Ref<PacketPeerDTLS>(peer.dtls)->disconnect_from_peer();
	}
	peers.clear();
	next_key = String();
	udp_server->stop();
	if (server.is_valid()) {
		server->stop();
	}
}

// With 0 no newcomer may wait for begin_poll, while clients already in `peers` stay.
void ENetDTLSServer::set_refuse_new_connections(bool p_refuse) { udp_server->set_max_pending_connections(p_refuse ? 0 : 16); }
