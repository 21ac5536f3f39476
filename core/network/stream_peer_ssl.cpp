#include "core/network/stream_peer_ssl.h"

#include "core/object/class_db.h"

void StreamPeerSSL::_bind_methods() {
	ClassDB::bind_method({ "poll" }, &StreamPeerSSL::poll);
	ClassDB::bind_method({ "accept_stream", "stream", "private_key", "certificate", "chain" }, &StreamPeerSSL::accept_stream, Variant());
	ClassDB::bind_method({ "connect_to_stream", "stream", "validate_certs", "for_hostname", "valid_certificate" },
			&StreamPeerSSL::connect_to_stream, false, "", Variant());
	ClassDB::bind_method({ "get_status" }, &StreamPeerSSL::get_status);
	ClassDB::bind_method({ "disconnect_from_stream" }, &StreamPeerSSL::disconnect_from_stream);
	ClassDB::bind_method({ "set_blocking_handshake_enabled", "enabled" }, &StreamPeerSSL::set_blocking_handshake_enabled);
	ClassDB::bind_method({ "is_blocking_handshake_enabled" }, &StreamPeerSSL::is_blocking_handshake_enabled);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "blocking_handshake"), "set_blocking_handshake_enabled", "is_blocking_handshake_enabled");

	BIND_ENUM_CONSTANT(STATUS_DISCONNECTED);
	BIND_ENUM_CONSTANT(STATUS_HANDSHAKING);
	BIND_ENUM_CONSTANT(STATUS_CONNECTED);
	BIND_ENUM_CONSTANT(STATUS_ERROR);
	BIND_ENUM_CONSTANT(STATUS_ERROR_HOSTNAME_MISMATCH);
}
