/*
 * Registers the methods and status constants of the encrypted peer for scripts; the calls go to
 * the implementation that `create` supplies. A script that passes only the base peer to
 * `connect_to_peer` gets validation, with no certificate given.
 */
#include "core/network/packet_peer_dtls.h"

#include "core/object/class_db.h"

void PacketPeerDTLS::_bind_methods() {
	ClassDB::bind_method({ "poll" }, &PacketPeerDTLS::poll);
	ClassDB::bind_method({ "connect_to_peer", "packet_peer", "validate_certs", "for_hostname", "valid_certificate" },
			&PacketPeerDTLS::connect_to_peer, true, "", Variant());
	ClassDB::bind_method({ "get_status" }, &PacketPeerDTLS::get_status);
	ClassDB::bind_method({ "disconnect_from_peer" }, &PacketPeerDTLS::disconnect_from_peer);

	BIND_ENUM_CONSTANT(STATUS_DISCONNECTED);
	BIND_ENUM_CONSTANT(STATUS_HANDSHAKING);
	BIND_ENUM_CONSTANT(STATUS_CONNECTED);
	BIND_ENUM_CONSTANT(STATUS_ERROR);
	BIND_ENUM_CONSTANT(STATUS_ERROR_HOSTNAME_MISMATCH);
}
