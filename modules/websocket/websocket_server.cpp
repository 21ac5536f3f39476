/*
 * Guards the settings of a WebSocket server, turns events on its connections into signals, and
 * registers all this for scripts. `WSLPeer` calls the message and close-frame handlers from inside
 * its own poll. With `_is_multiplayer` set, messages, joins and leaves go through the multiplayer
 * steps; otherwise scripts get them as signals. The setters refuse changes while the server
 * listens.
 */
#include "modules/websocket/websocket_server.h"

#include "core/object/class_db.h"

void WebSocketServer::set_bind_ip(const IP_Address &p_bind_ip) {
	FAIL_IF(is_listening());
	// The wildcard has a test of its own, so it passes whatever `is_valid()` says of it.
	FAIL_IF(!p_bind_ip.is_valid() && !p_bind_ip.is_wildcard());
	bind_ip = p_bind_ip;
}

void WebSocketServer::set_private_key(const Ref<CryptoKey> &p_key) {
	FAIL_IF(is_listening());
	// Null is stored like any other value. Encryption needs a certificate as well, so both setters
	// have to run before `listen`.
	private_key = p_key;
}

void WebSocketServer::set_ssl_certificate(const Ref<X509Certificate> &p_certificate) {
	FAIL_IF(is_listening());
	ssl_certificate = p_certificate;
}

void WebSocketServer::set_ca_chain(const Ref<X509Certificate> &p_chain) {
	FAIL_IF(is_listening());
	ca_chain = p_chain;
}

// The packet already lies in the peer's buffer here. The signal carries only the id, so its
// receiver fetches the packet through `get_peer`.
void WebSocketServer::_on_peer_message(int p_peer_id) {
	if (_is_multiplayer) {
		_process_multiplayer(get_peer(p_peer_id), p_peer_id);
	} else {
		emit_signal("data_received", p_peer_id);
	}
}

void WebSocketServer::_on_handshake_done(int p_peer_id, const String &p_protocol) {
	if (_is_multiplayer) {
		_announce_join(p_peer_id);
		emit_signal("peer_connected", p_peer_id);
	} else {
		emit_signal("client_connected", p_peer_id, p_protocol);
	}
}

// Goes out in both modes, but only when the other side says goodbye first: `WSLPeer` skips this
// call once its own close frame is sent.
void WebSocketServer::_on_close_frame(int p_peer_id, int p_code, const String &p_reason) {
	emit_signal("client_close_request", p_peer_id, p_code, p_reason);
}

void WebSocketServer::_on_connection_closed(int p_peer_id, bool p_was_clean) {
	if (_is_multiplayer) {
		// Announced before the signal, so handlers run after that step. `p_was_clean` reaches only
		// the plain mode.
		_announce_leave(p_peer_id);
		emit_signal("peer_disconnected", p_peer_id);
	} else {
		emit_signal("client_disconnected", p_peer_id, p_was_clean);
	}
}

void WebSocketServer::_bind_methods() {
	ClassDB::bind_method({ "is_listening" }, &WebSocketServer::is_listening);
	ClassDB::bind_method({ "listen", "port", "protocols", "zb_mp_api" }, &WebSocketServer::listen, Vector<String>(), false);
	ClassDB::bind_method({ "stop" }, &WebSocketServer::stop);
	ClassDB::bind_method({ "has_peer", "id" }, &WebSocketServer::has_peer);
	ClassDB::bind_method({ "get_peer_address", "id" }, &WebSocketServer::_get_peer_address_bind);
	ClassDB::bind_method({ "get_peer_port", "id" }, &WebSocketServer::get_peer_port);
	ClassDB::bind_method({ "disconnect_peer", "id", "code", "reason" }, &WebSocketServer::disconnect_peer, 1000, "");
	// Scripts handle the address as a String; the setter's wrapper still ends in the checks of
	// `set_bind_ip`.
	ClassDB::bind_method({ "get_bind_ip" }, &WebSocketServer::_get_bind_ip_bind);
	ClassDB::bind_method({ "set_bind_ip" }, &WebSocketServer::_set_bind_ip_bind);
	ClassDB::bind_method({ "get_private_key" }, &WebSocketServer::get_private_key);
	ClassDB::bind_method({ "set_private_key" }, &WebSocketServer::set_private_key);
	ClassDB::bind_method({ "get_ssl_certificate" }, &WebSocketServer::get_ssl_certificate);
	ClassDB::bind_method({ "set_ssl_certificate" }, &WebSocketServer::set_ssl_certificate);
	ClassDB::bind_method({ "get_ca_chain" }, &WebSocketServer::get_ca_chain);
	ClassDB::bind_method({ "set_ca_chain" }, &WebSocketServer::set_ca_chain);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "bind_ip"), "set_bind_ip", "get_bind_ip");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "private_key", PROPERTY_HINT_RESOURCE_TYPE, "CryptoKey", 0), "set_private_key",
			"get_private_key");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "ssl_certificate", PROPERTY_HINT_RESOURCE_TYPE, "X509Certificate", 0),
			"set_ssl_certificate", "get_ssl_certificate");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "ca_chain", PROPERTY_HINT_RESOURCE_TYPE, "X509Certificate", 0), "set_ca_chain", "get_ca_chain");

	const PropertyInfo id(Variant::INT, "id");
	BIND_SIGNAL(MethodInfo("client_close_request", id, PropertyInfo(Variant::INT, "code"), PropertyInfo(Variant::STRING, "reason")));
	BIND_SIGNAL(MethodInfo("client_disconnected", id, PropertyInfo(Variant::BOOL, "was_clean_close")));
	BIND_SIGNAL(MethodInfo("client_connected", id, PropertyInfo(Variant::STRING, "protocol")));
	BIND_SIGNAL(MethodInfo("data_received", id));
}
