// Connects many players for `MultiplayerAPI`, each directly with each other. The project makes one `WebRTCPeerConnection` for each of
// the others, adds it while it is new, and then negotiates it. A player who is added becomes known once all his channels are open.
//
// With server compatibility it looks like a game with a server, which is the player 1: nobody is known before he is, and losing him
// ends it.
//
// All signals come from inside `poll` and `remove_peer`; whoever hears them may add, remove and close.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/network/networked_multiplayer_peer.h"
#include "modules/webrtc/webrtc_peer_connection.h"

class WebRTCMultiplayer : public NetworkedMultiplayerPeer {
	OBJECT_CLASS(WebRTCMultiplayer, NetworkedMultiplayerPeer);

	// One for each transfer mode, read in this order.
	enum {
		CH_RELIABLE,
		CH_ORDERED,
		CH_UNRELIABLE,
		CH_RESERVED_MAX,
	};

	struct ConnectedPeer : public Reference {
		Ref<WebRTCPeerConnection> connection;
		// Never null.
		Ref<WebRTCDataChannel> channels[CH_RESERVED_MAX];
		// All channels have been seen open.
		bool connected = false;

		bool has_packets() const;
	};
	// A peer as it was when a walk began.
	struct Entry {
		int id;
		Ref<ConnectedPeer> peer;
	};

	int unique_id = 0;
	int target_peer = TARGET_PEER_BROADCAST;
	bool refuse_connections = false;
	ConnectionStatus connection_status = CONNECTION_DISCONNECTED;
	TransferMode transfer_mode = TRANSFER_MODE_RELIABLE;
	// The peer whose channels are read next; 0 when nobody had packets.
	int next_packet_peer = 0;
	bool server_compat = false;
	Map<int, Ref<ConnectedPeer>> peer_map;

	LocalVector<Entry> _list_peers() const;
	bool _is_present(const Entry &p_entry) const;
	void _find_next_peer();
	void _announce(const Entry &p_entry);
	static Dictionary _make_peer_dict(const Ref<ConnectedPeer> &p_peer);

protected:
	static void _bind_methods();

public:
	// The id is this player's own.
	Error initialize(int p_self_id, bool p_server_compatibility = false);
	// Unreliable packets are sent again for so many milliseconds. A player who has this id already is replaced.
	Error add_peer(const Ref<WebRTCPeerConnection> &p_peer, int p_peer_id, int p_unreliable_lifetime = 1);
	// Leaves the connection open for whoever else holds it.
	void remove_peer(int p_peer_id);
	bool has_peer(int p_peer_id) const { return peer_map.has(p_peer_id); }
	// "connection", "connected" and "channels".
	Dictionary get_peer(int p_peer_id) const;
	Dictionary get_peers() const;
	void close();

	void set_transfer_mode(TransferMode p_mode) override { transfer_mode = p_mode; }
	TransferMode get_transfer_mode() const override { return transfer_mode; }
	void set_target_peer(int p_peer_id) override { target_peer = p_peer_id; }
	int get_packet_peer() const override { return next_packet_peer; }
	bool is_server() const override { return unique_id == TARGET_PEER_SERVER; }
	void poll() override;
	int get_unique_id() const override;
	void set_refuse_new_connections(bool p_enable) override { refuse_connections = p_enable; }
	bool is_refusing_new_connections() const override { return refuse_connections; }
	ConnectionStatus get_connection_status() const override { return connection_status; }

	int get_available_packet_count() const override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	int get_max_packet_size() const override { return 1200; }
};
