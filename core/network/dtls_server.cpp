/*
 * Binds `setup`, whose chain may be left out, and `take_connection` for scripts.
 */
#include "core/network/dtls_server.h"

#include "core/object/class_db.h"

void DTLSServer::_bind_methods() {
	ClassDB::bind_method({ "setup", "key", "certificate", "chain" }, &DTLSServer::setup, Variant());
	ClassDB::bind_method({ "take_connection", "udp_peer" }, &DTLSServer::take_connection);
}
