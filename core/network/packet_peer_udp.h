// Sends and receives UDP datagrams, one a packet. In one of three roles:
//
// - `listen`, or the first packet sent to `set_dest_address`: takes datagrams from anyone.
// - `connect_to_host`: deals with that one address only.
// - handed out by a `UDPServer`: shares the server's socket, and receives what the server's `poll` sorts out for it.
//
// Datagrams that come when the queue is full are lost. Packets from 512 bytes on may not reach every host.
#pragma once

#include "core/network/net_socket.h"
#include "core/network/packet_peer.h"

class UDPServer;

class PacketPeerUDP : public PacketPeer {
	OBJECT_CLASS(PacketPeerUDP, PacketPeer);

	friend class UDPServer;

	static constexpr int PACKET_BUFFER_SIZE = 65536;
	static constexpr int DEFAULT_RING_POWER = 16;
	static constexpr int MAX_PACKET_SIZE = 512;

	// In front of each datagram in the ring.
	struct Record {
		uint8_t address[16];
		uint32_t port;
		int32_t size;
	};

	RingBuffer<uint8_t> receive_ring{ DEFAULT_RING_POWER };
	uint8_t receive_scratch[PACKET_BUFFER_SIZE];
	uint8_t last_packet_data[PACKET_BUFFER_SIZE];
	IP_Address last_packet_address;
	int last_packet_port = 0;
	int queued_count = 0;

	// Where packets go.
	IP_Address peer_addr;
	int peer_port = 0;
	bool connected = false;
	bool blocking_send = true;
	bool broadcast_enabled = false;
	// The server whose socket this peer uses; null when it has one of its own.
	UDPServer *udp_server = nullptr;
	// Null on a platform without sockets.
	Ref<NetSocket> _sock;

	Error _open(const IP_Address &p_for);
	Error _poll();
	void _clear_queue();

	Error enqueue_packet(const IP_Address &p_ip, uint32_t p_port, const uint8_t *p_buffer, int p_size);
	void attach_to_server(const Ref<NetSocket> &p_sock, const IP_Address &p_ip, uint16_t p_port, UDPServer *p_server);
	void detach_from_server();

	String _get_packet_ip() const { return last_packet_address; }
	Error _set_dest_address(const String &p_address, int p_port);

protected:
	static void _bind_methods();

public:
	PacketPeerUDP();
	~PacketPeerUDP() override { close(); }

	Error listen(int p_port, const IP_Address &p_bind_address = IP_Address("*"), int p_recv_buffer_size = 65536);
	void close();
	// Until a datagram comes.
	Error wait();
	bool is_listening() const;
	Error connect_to_host(const IP_Address &p_host, int p_port);
	bool is_connected_to_host() const { return connected; }

	// The sender of the last packet that was taken.
	IP_Address get_packet_address() const { return last_packet_address; }
	int get_packet_port() const { return last_packet_port; }
	void set_dest_address(const IP_Address &p_address, int p_port);

	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	// -1 while closed.
	int get_available_packet_count() const override;
	int get_max_packet_size() const override { return MAX_PACKET_SIZE; }

	// Whether `put_packet` waits for room, or says ERR_BUSY.
	void set_blocking_mode(bool p_enable) { blocking_send = p_enable; }
	void set_broadcast_enabled(bool p_enabled);
	Error join_multicast_group(const IP_Address &p_multi_address, const String &p_if_name);
	Error leave_multicast_group(const IP_Address &p_multi_address, const String &p_if_name);
};
