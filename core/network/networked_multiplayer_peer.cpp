/*
 * Makes the interface that transports implement usable from scripts, registering methods, two
 * properties, constants and signals by name. No networking is done here: the bound methods are
 * virtual, so a call by name ends in the transport at hand.
 */
#include "core/network/networked_multiplayer_peer.h"

#include "core/object/class_db.h"

// `is_server` and `get_session` stay out of reach for scripts. They can compare `get_unique_id`
// with TARGET_PEER_SERVER instead.
void NetworkedMultiplayerPeer::_bind_methods() {
	ClassDB::bind_method({ "set_transfer_mode", "mode" }, &NetworkedMultiplayerPeer::set_transfer_mode);
	ClassDB::bind_method({ "get_transfer_mode" }, &NetworkedMultiplayerPeer::get_transfer_mode);
	ClassDB::bind_method({ "set_target_peer", "id" }, &NetworkedMultiplayerPeer::set_target_peer);
	ClassDB::bind_method({ "get_packet_peer" }, &NetworkedMultiplayerPeer::get_packet_peer);
	ClassDB::bind_method({ "poll" }, &NetworkedMultiplayerPeer::poll);
	ClassDB::bind_method({ "get_connection_status" }, &NetworkedMultiplayerPeer::get_connection_status);
	ClassDB::bind_method({ "get_unique_id" }, &NetworkedMultiplayerPeer::get_unique_id);
	ClassDB::bind_method({ "set_refuse_new_connections", "enable" }, &NetworkedMultiplayerPeer::set_refuse_new_connections);
	ClassDB::bind_method({ "is_refusing_new_connections" }, &NetworkedMultiplayerPeer::is_refusing_new_connections);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "refuse_new_connections"), "set_refuse_new_connections", "is_refusing_new_connections");
	// The hint names the values by position, so it has to follow the order of `TransferMode`: 0 is
	// Unreliable, 1 Unreliable Ordered, 2 Reliable.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "transfer_mode", PROPERTY_HINT_ENUM, "Unreliable,Unreliable Ordered,Reliable"),
			"set_transfer_mode", "get_transfer_mode");

	BIND_ENUM_CONSTANT(TRANSFER_MODE_UNRELIABLE);
	BIND_ENUM_CONSTANT(TRANSFER_MODE_UNRELIABLE_ORDERED);
	BIND_ENUM_CONSTANT(TRANSFER_MODE_RELIABLE);
	BIND_ENUM_CONSTANT(CONNECTION_DISCONNECTED);
	BIND_ENUM_CONSTANT(CONNECTION_CONNECTING);
	BIND_ENUM_CONSTANT(CONNECTION_CONNECTED);
	BIND_CONSTANT(TARGET_PEER_BROADCAST);
	BIND_CONSTANT(TARGET_PEER_SERVER);

	// Describes the one argument of the two peer signals. The three signals after them carry none.
	const PropertyInfo id(Variant::INT, "id");
	BIND_SIGNAL(MethodInfo("peer_connected", id));
	BIND_SIGNAL(MethodInfo("peer_disconnected", id));
	BIND_SIGNAL(MethodInfo("server_disconnected"));
	BIND_SIGNAL(MethodInfo("connection_succeeded"));
	BIND_SIGNAL(MethodInfo("connection_failed"));
}
