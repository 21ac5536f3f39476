/*
 * Passes the calls of a stream or multiplayer peer on to the table of C functions that a library
 * has bound to the object. The first line of each body brings `library` into scope and names what
 * the caller gets when the call cannot go through. After it the slot of the same name is called,
 * with the library's own `data` pointer in front. The packet methods of `MultiplayerPeerNative`
 * come from `PacketPeerBridge` in the header, which works the same way.
 */
#include "modules/native/bridges/network_peers.h"

Error StreamPeerNative::put_data(const uint8_t *p_data, int p_bytes) {
	USE_FUNCTION(put_data, ERR_UNCONFIGURED);
	// The library's number becomes an `Error` as it is, so the library has to count its errors as
	// the engine does.
	return Error(library->put_data(library->data, p_data, p_bytes));
}

Error StreamPeerNative::put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) {
	USE_FUNCTION(put_partial_data, ERR_UNCONFIGURED);
	// C has no references, hence the address. When the line above returns early, `r_sent` keeps
	// what the caller had put there.
	return Error(library->put_partial_data(library->data, p_data, p_bytes, &r_sent));
}

Error StreamPeerNative::get_data(uint8_t *p_buffer, int p_bytes) {
	USE_FUNCTION(get_data, ERR_UNCONFIGURED);
	return Error(library->get_data(library->data, p_buffer, p_bytes));
}

Error StreamPeerNative::get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) {
	USE_FUNCTION(get_partial_data, ERR_UNCONFIGURED);
	return Error(library->get_partial_data(library->data, p_buffer, p_bytes, &r_received));
}

int StreamPeerNative::get_available_bytes() const {
	USE_FUNCTION(get_available_bytes, 0);
	return library->get_available_bytes(library->data);
}

void MultiplayerPeerNative::set_transfer_mode(TransferMode p_mode) {
	USE_FUNCTION(set_transfer_mode);
	library->set_transfer_mode(library->data, p_mode);
}

NetworkedMultiplayerPeer::TransferMode MultiplayerPeerNative::get_transfer_mode() const {
	// The same value that `bind_defaults_of` registers for this property.
	USE_FUNCTION(get_transfer_mode, TRANSFER_MODE_UNRELIABLE);
	return TransferMode(library->get_transfer_mode(library->data));
}

void MultiplayerPeerNative::set_target_peer(int p_peer_id) {
	USE_FUNCTION(set_target_peer);
	library->set_target_peer(library->data, p_peer_id);
}

int MultiplayerPeerNative::get_packet_peer() const {
	USE_FUNCTION(get_packet_peer, 0);
	return library->get_packet_peer(library->data);
}

bool MultiplayerPeerNative::is_server() const {
	USE_FUNCTION(is_server, false);
	return library->is_server(library->data);
}

void MultiplayerPeerNative::poll() {
	USE_FUNCTION(poll);
	library->poll(library->data);
}

int MultiplayerPeerNative::get_unique_id() const {
	USE_FUNCTION(get_unique_id, 0);
	return library->get_unique_id(library->data);
}

void MultiplayerPeerNative::set_refuse_new_connections(bool p_enable) {
	USE_FUNCTION(set_refuse_new_connections);
	library->set_refuse_new_connections(library->data, p_enable);
}

bool MultiplayerPeerNative::is_refusing_new_connections() const {
	// Without a library nobody can join, so the answer is true, which also agrees with the default
	// in `bind_defaults_of`.
	USE_FUNCTION(is_refusing_new_connections, true);
	return library->is_refusing_new_connections(library->data);
}

NetworkedMultiplayerPeer::ConnectionStatus MultiplayerPeerNative::get_connection_status() const {
	USE_FUNCTION(get_connection_status, CONNECTION_DISCONNECTED);
	return ConnectionStatus(library->get_connection_status(library->data));
}
