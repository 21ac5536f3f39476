// One UDP port, sorted by sender: the first datagram from a new address and port makes a peer, which waits to be taken. All
// peers send and receive through the server's socket; they get only what `poll` hands them, so call it every frame.
//
// Whoever takes a peer owns it. The server and its peers belong to one thread.
#pragma once

#include "core/containers/list.h"
#include "core/network/packet_peer_udp.h"

class UDPServer : public Reference {
	OBJECT_CLASS(UDPServer, Reference);

	friend class PacketPeerUDP;

	struct Peer {
		PacketPeerUDP *peer = nullptr;
		IP_Address remote_address;
		uint16_t remote_port = 0;

		bool operator==(const Peer &p_other) const {
			return remote_address == p_other.remote_address && remote_port == p_other.remote_port;
		}
	};

	uint8_t receive_scratch[65536];
	// Taken, and not closed by their owners yet.
	List<Peer> connected_peers;
	// The server's own until they are taken; the oldest first.
	List<Peer> pending_peers;
	int max_pending_connections = 16;
	// Null on a platform without sockets.
	Ref<NetSocket> _sock;

	void _handle_packet(const IP_Address &p_ip, uint16_t p_port, int p_size);
	void remove_peer(const IP_Address &p_ip, int p_port);

protected:
	static void _bind_methods();

public:
	UDPServer();
	~UDPServer() override { stop(); }

	Error listen(uint16_t p_port, const IP_Address &p_bind_address = IP_Address("*"));
	Error poll();
	bool is_listening() const;
	bool is_connection_available() const;
	// Null when none waits.
	Ref<PacketPeerUDP> take_connection();
	// Peers that were taken live on, closed.
	void stop();

	// Datagrams from new senders are dropped while so many wait; 0 refuses all.
	void set_max_pending_connections(int p_max);
	int get_max_pending_connections() const { return max_pending_connections; }
};
