// Connects many players by UDP through the ENet library: one is the server, whose id is 1, the others know it alone. With
// `server_relay` the server tells clients of each other and passes on what they send.
//
//	peer->create_server(4242);                          or peer->create_client("play.example", 4242)
//	multiplayer->set_network_peer(peer);                which polls it once a frame
//
// All signals come from inside `poll` and `disconnect_peer`; whoever hears them may close the peer or dial anew.
#pragma once

#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "core/network/networked_multiplayer_peer.h"
#include "modules/enet/enet_sockets.h"

class NetworkedMultiplayerENet : public NetworkedMultiplayerPeer {
	OBJECT_CLASS(NetworkedMultiplayerENet, NetworkedMultiplayerPeer);

public:
	enum CompressionMode : int {
		COMPRESS_NONE,
		COMPRESS_RANGE_CODER,
		COMPRESS_FASTLZ,
		COMPRESS_ZLIB,
		COMPRESS_ZSTD,
	};

private:
	enum SystemMessage : uint32_t {
		SYSMSG_ADD_PEER,
		SYSMSG_REMOVE_PEER,
	};
	enum SystemChannel {
		SYSCH_CONFIG,
		SYSCH_RELIABLE,
		SYSCH_UNRELIABLE,
		SYSCH_MAX,
	};
	// The sender's id and the target, in front of each packet.
	static constexpr int HEADER_SIZE = 8;

	struct Packet {
		// Owned.
		ENetPacket *packet = nullptr;
		int from = 0;
		int channel = -1;
	};

	// What one look at the sockets has brought: packets, and then a connection that begins or ends.
	struct ServiceEvent : ENetEvent {
		LocalVector<ENetEvent> packets;
	};

	bool active = false;
	bool server = false;
	uint32_t unique_id = 0;
	int target_peer = 0;
	TransferMode transfer_mode = TRANSFER_MODE_RELIABLE;
	int transfer_channel = -1;
	int channel_count = SYSCH_MAX;
	bool always_ordered = false;
	ENetHost *host = nullptr;
	// A client's connection; null elsewhere.
	ENetPeer *server_peer = nullptr;
	bool refuse_connections = false;
	bool server_relay = true;
	// More was sent than peers can take at once: nothing more is flushed until the next poll.
	bool is_crowded = false;
	int flush_count = 0;
	ConnectionStatus connection_status = CONNECTION_DISCONNECTED;
	// A client tells it with the next poll, as the server's last packets wait to be taken.
	bool has_server_left = false;
	// On a server all clients; on a client all others, without a connection but for the server's.
	Map<int, ENetPeer *> peer_map;
	CompressionMode compression_mode = COMPRESS_NONE;
	List<Packet> incoming_packets;
	// The server tells its clients of each other on a channel of its own, so that their packets may come first. Those wait here.
	List<Packet> early_packets;
	int64_t early_size = 0;
	// All whom the server has told of. Last packets may come after the news that somebody has left.
	Set<int> announced_ids;
	// What was handed out last.
	Packet current_packet;
	Vector<uint8_t> src_compressor_mem;
	Vector<uint8_t> dst_compressor_mem;
	ENetCompressor enet_compressor;
	IP_Address bind_ip = IP_Address("*");
	bool dtls_enabled = false;
	Ref<CryptoKey> dtls_key;
	Ref<X509Certificate> dtls_cert;
	bool dtls_verify = true;

	// A connection keeps the id of who is behind it; 0 is nobody yet.
	static int _get_id(const ENetPeer *p_peer) { return int(reinterpret_cast<intptr_t>(p_peer->data)); }
	static void _set_id(ENetPeer *p_peer, int p_id) { p_peer->data = reinterpret_cast<void *>(intptr_t(p_id)); }

	uint32_t _gen_unique_id() const;
	void _set_callbacks();
	void _pop_current_packet();
	void _send_system_message(ENetPeer *p_peer, SystemMessage p_message, int p_id);
	void _tell_others(SystemMessage p_message, int p_id);
	bool _send(ENetPeer *p_peer, int p_channel, ENetPacket *p_packet);
	void _send_to_others(int p_channel, ENetPacket *p_packet, int64_t p_except, int64_t p_and_except);
	void _process_connect(const ENetEvent &event);
	void _process_disconnect(const ENetEvent &event);
	void _leave_server();
	void _process_config(const ENetEvent &event);
	void _process_data(const ENetEvent &event);
	void _take_early_packets(int p_from);
	void _flush();
	ENetPeer *_find_peer(int p_peer_id) const;

	static int ENET_CALLBACK enet_keep_packets(ENetHost *p_host, ENetEvent *p_event);
	static size_t ENET_CALLBACK enet_compress(void *p_context, const ENetBuffer *p_in_buffers, size_t p_in_buffer_count, size_t p_in_limit,
			enet_uint8 *p_out_data, size_t p_out_limit);
	static size_t ENET_CALLBACK enet_decompress(
			void *p_context, const enet_uint8 *p_in_data, size_t p_in_limit, enet_uint8 *p_out_data, size_t p_out_limit);
	static void ENET_CALLBACK enet_compressor_destroy(void *) {}

	void _set_bind_ip(const String &p_ip) { set_bind_ip(p_ip); }
	String _get_peer_address(int p_peer_id) const { return get_peer_address(p_peer_id); }

protected:
	static void _bind_methods();

public:
	NetworkedMultiplayerENet();
	~NetworkedMultiplayerENet() override;

	// Bandwidths in bytes a second; 0 is no limit.
	Error create_server(int p_port, int p_max_clients = 32, int p_in_bandwidth = 0, int p_out_bandwidth = 0);
	// Connecting goes on in `poll`. A client port of 0 is any.
	Error create_client(const String &p_address, int p_port, int p_in_bandwidth = 0, int p_out_bandwidth = 0, int p_client_port = 0);
	void close_connection(uint32_t p_wait_usec = 100);
	void disconnect_peer(int p_peer, bool now = false);

	bool is_server() const override;
	void poll() override;
	int get_unique_id() const override;
	ConnectionStatus get_connection_status() const override { return connection_status; }
	void set_refuse_new_connections(bool p_enable) override;
	bool is_refusing_new_connections() const override { return refuse_connections; }

	void set_transfer_mode(TransferMode p_mode) override { transfer_mode = p_mode; }
	TransferMode get_transfer_mode() const override { return transfer_mode; }
	void set_target_peer(int p_peer) override { target_peer = p_peer; }
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	int get_available_packet_count() const override { return incoming_packets.size(); }
	int get_max_packet_size() const override { return 1 << 24; }
	int get_packet_peer() const override;
	// Of the next packet, and of the one that was taken last.
	int get_packet_channel() const;
	int get_last_packet_channel() const;

	virtual IP_Address get_peer_address(int p_peer_id) const;
	virtual int get_peer_port(int p_peer_id) const;
	// In milliseconds; 0 is the library's default.
	void set_peer_timeout(int p_peer_id, int p_timeout_limit, int p_timeout_min, int p_timeout_max);

	void set_bind_ip(const IP_Address &p_ip);
	void set_dtls_enabled(bool p_enabled);
	bool is_dtls_enabled() const { return dtls_enabled; }
	void set_dtls_verify_enabled(bool p_enabled);
	bool is_dtls_verify_enabled() const { return dtls_verify; }
	void set_dtls_key(const Ref<CryptoKey> &p_key);
	void set_dtls_certificate(const Ref<X509Certificate> &p_cert);
	void set_server_relay_enabled(bool p_enabled);
	bool is_server_relay_enabled() const { return server_relay; }
	void set_channel_count(int p_channel);
	int get_channel_count() const { return channel_count; }
	// In place of the one that belongs to the transfer mode; -1 is none.
	void set_transfer_channel(int p_channel);
	int get_transfer_channel() const { return transfer_channel; }
	void set_compression_mode(CompressionMode p_mode) { compression_mode = p_mode; }
	CompressionMode get_compression_mode() const { return compression_mode; }
	void set_always_ordered(bool p_ordered) { always_ordered = p_ordered; }
	bool is_always_ordered() const { return always_ordered; }
};
