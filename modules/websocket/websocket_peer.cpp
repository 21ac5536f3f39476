#include "modules/websocket/websocket_peer.h"

#include "core/object/class_db.h"

void WebSocketPeer::_bind_methods() {
	ClassDB::bind_method({ "get_write_mode" }, &WebSocketPeer::get_write_mode);
	ClassDB::bind_method({ "set_write_mode", "mode" }, &WebSocketPeer::set_write_mode);
	ClassDB::bind_method({ "is_connected_to_host" }, &WebSocketPeer::is_connected_to_host);
	ClassDB::bind_method({ "was_string_packet" }, &WebSocketPeer::was_string_packet);
	ClassDB::bind_method({ "close", "code", "reason" }, &WebSocketPeer::close, 1000, "");
	ClassDB::bind_method({ "get_connected_host" }, &WebSocketPeer::_get_connected_host_bind);
	ClassDB::bind_method({ "get_connected_port" }, &WebSocketPeer::get_connected_port);
	ClassDB::bind_method({ "set_no_delay", "enabled" }, &WebSocketPeer::set_no_delay);

	BIND_ENUM_CONSTANT(WRITE_MODE_TEXT);
	BIND_ENUM_CONSTANT(WRITE_MODE_BINARY);
}
