// Connects many players by WebSocket, for `MultiplayerAPI`: clients know the server alone, which is 1, gives them their ids, tells them
// of each other and passes on what they send. That is the multiplayer mode, which connecting or listening chooses. Without it scripts
// talk to each `WebSocketPeer`, and packets can't be exchanged here.
//
// Every message of that mode begins with a type (one byte), the sender and the target (32 bits each, little-endian).
#pragma once

#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/network/networked_multiplayer_peer.h"
#include "modules/websocket/websocket_peer.h"

class WebSocketMultiplayerPeer : public NetworkedMultiplayerPeer {
	OBJECT_CLASS(WebSocketMultiplayerPeer, NetworkedMultiplayerPeer);

	enum MessageType : uint8_t {
		SYS_NONE,
		SYS_JOIN,
		SYS_LEAVE,
		SYS_SET_ID,
	};

	struct Packet {
		int source = 0;
		Vector<uint8_t> data;
	};

	List<Packet> _incoming_packets;
	// What was handed out last.
	Packet _delivered_packet;
	int target = TARGET_PEER_BROADCAST;
	bool _refuse_new = false;

	static Vector<uint8_t> _frame_packet(MessageType p_type, int p_from, int p_to, const uint8_t *p_payload, int p_size);
	static void _send_sys(const Ref<WebSocketPeer> &p_peer, MessageType p_type, int p_id);
	void _queue_incoming(int p_source, const uint8_t *p_message, int p_size);
	Error _server_relay(int p_from, int p_to, const uint8_t *p_message, int p_size);
	void _process_system_message(uint8_t p_type, const uint8_t *p_payload, int p_size);

protected:
	// In front of the payload.
	static constexpr int PROTO_SIZE = 9;

	// A server's clients. A client has the others here, without connections.
	Map<int, Ref<WebSocketPeer>> peers;
	bool _is_multiplayer = false;
	int _own_id = 0;

	// Takes one message from a connection.
	void _process_multiplayer(const Ref<WebSocketPeer> &p_peer, int p_peer_id);
	void _announce_join(int p_id);
	void _announce_leave(int p_id);
	int _make_peer_id() const;

	static void _bind_methods();

public:
	// Kibibytes and numbers of messages, for connections that are yet to come.
	virtual Error set_buffers(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) = 0;
	virtual Ref<WebSocketPeer> get_peer(int p_peer_id) const = 0;

	int get_available_packet_count() const override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	int get_packet_peer() const override;

	void set_transfer_mode(TransferMode) override {}
	TransferMode get_transfer_mode() const override { return TRANSFER_MODE_RELIABLE; }
	void set_target_peer(int p_peer_id) override { target = p_peer_id; }
	int get_unique_id() const override { return _own_id; }
	void set_refuse_new_connections(bool p_enable) override { _refuse_new = p_enable; }
	bool is_refusing_new_connections() const override { return _refuse_new; }
};
