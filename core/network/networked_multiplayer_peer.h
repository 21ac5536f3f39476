// A connection among many parties, for `MultiplayerAPI`: packets go to a peer or to several, and say whom they come from.
//
// Ids: the server is 1. As a target 0 means everybody, and a negative id everybody but that peer. Transports implement this; they
// emit the signals when they notice the event, mostly inside `poll`.
#pragma once

#include "core/network/packet_peer.h"

class NetworkedMultiplayerPeer : public PacketPeer {
	OBJECT_CLASS(NetworkedMultiplayerPeer, PacketPeer);

protected:
	// Transports count it up between one connection and the next.
	uint32_t session = 0;

	static void _bind_methods();

public:
	enum {
		TARGET_PEER_BROADCAST = 0,
		TARGET_PEER_SERVER = 1,
	};

	enum TransferMode : int {
		TRANSFER_MODE_UNRELIABLE,
		TRANSFER_MODE_UNRELIABLE_ORDERED,
		TRANSFER_MODE_RELIABLE,
	};

	enum ConnectionStatus : int {
		CONNECTION_DISCONNECTED,
		CONNECTION_CONNECTING,
		CONNECTION_CONNECTED,
	};

	// Both hold for all packets that are put from now on.
	virtual void set_transfer_mode(TransferMode p_mode) = 0;
	virtual TransferMode get_transfer_mode() const = 0;
	virtual void set_target_peer(int p_peer_id) = 0;
	// Who sent the packet that `get_packet` will return next.
	virtual int get_packet_peer() const = 0;

	virtual bool is_server() const = 0;
	// Takes in what has arrived.
	virtual void poll() = 0;
	virtual int get_unique_id() const = 0;
	virtual void set_refuse_new_connections(bool p_enable) = 0;
	virtual bool is_refusing_new_connections() const = 0;
	virtual ConnectionStatus get_connection_status() const = 0;
	// Tells connections apart, also when one follows another at once.
	uint32_t get_session() const { return session; }
};
