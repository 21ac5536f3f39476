#include "modules/websocket/websocket_client.h"

#include "core/object/class_db.h"

Error WebSocketClient::connect_to_url(
		const String &p_url, const Vector<String> &p_protocols, bool zb_mp_api, const Vector<String> &p_custom_headers) {
	_is_multiplayer = zb_mp_api;
	const bool use_tls = p_url.begins_with("wss://");
	const String url = p_url.trim_prefix(use_tls ? "wss://" : "ws://").get_slice("#", 0);
	String host = url.get_slice("/", 0).get_slice("?", 0);
	const String path = url.right(host.length()).trim_prefix("/");
	int port = use_tls ? 443 : 80;
	// With more than one colon it is an IPv6 address. In brackets it may have a port, too.
	const int colon = host.find_char(':', MAX(host.find_char(']'), 0));
	if (colon >= 0 && host.find_char(':', colon + 1) < 0) {
		port = host.right(colon).to_int();
		host = host.left(colon);
	}
	return connect_to_host(host, "/" + path, uint16_t(port), use_tls, p_protocols, p_custom_headers);
}

void WebSocketClient::set_trusted_ssl_certificate(const Ref<X509Certificate> &p_certificate) {
	FAIL_IF(get_connection_status() != CONNECTION_DISCONNECTED);
	trusted_ssl_certificate = p_certificate;
}

void WebSocketClient::_on_peer_message() {
	if (_is_multiplayer) {
		_process_multiplayer(get_peer(TARGET_PEER_SERVER), TARGET_PEER_SERVER);
	} else {
		emit_signal("data_received");
	}
}

void WebSocketClient::_on_handshake_done(const String &p_protocol) {
	// With others there, the server tells when all is ready.
	if (!_is_multiplayer) {
		emit_signal("connection_established", p_protocol);
	}
}

void WebSocketClient::_on_close_frame(int p_code, const String &p_reason) { emit_signal("server_close_request", p_code, p_reason); }

void WebSocketClient::_on_connection_closed(bool p_was_clean) {
	if (_is_multiplayer) {
		emit_signal("connection_failed");
	} else {
		emit_signal("connection_closed", p_was_clean);
	}
}

void WebSocketClient::_on_connection_error() { emit_signal(_is_multiplayer ? "connection_failed" : "connection_error"); }

void WebSocketClient::_bind_methods() {
	ClassDB::bind_method({ "connect_to_url", "url", "protocols", "zb_mp_api", "custom_headers" }, &WebSocketClient::connect_to_url,
			Vector<String>(), false, Vector<String>());
	ClassDB::bind_method({ "disconnect_from_host", "code", "reason" }, &WebSocketClient::disconnect_from_host, 1000, "");
	ClassDB::bind_method({ "get_connected_host" }, &WebSocketClient::_get_connected_host_bind);
	ClassDB::bind_method({ "get_connected_port" }, &WebSocketClient::get_connected_port);
	ClassDB::bind_method({ "set_verify_ssl_enabled", "enabled" }, &WebSocketClient::set_verify_ssl_enabled);
	ClassDB::bind_method({ "is_verify_ssl_enabled" }, &WebSocketClient::is_verify_ssl_enabled);
	ClassDB::bind_method({ "get_trusted_ssl_certificate" }, &WebSocketClient::get_trusted_ssl_certificate);
	ClassDB::bind_method({ "set_trusted_ssl_certificate" }, &WebSocketClient::set_trusted_ssl_certificate);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "verify_ssl", PROPERTY_HINT_NONE, "", 0), "set_verify_ssl_enabled", "is_verify_ssl_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "trusted_ssl_certificate", PROPERTY_HINT_RESOURCE_TYPE, "X509Certificate", 0),
			"set_trusted_ssl_certificate", "get_trusted_ssl_certificate");

	BIND_SIGNAL(MethodInfo("data_received"));
	BIND_SIGNAL(MethodInfo("connection_established", PropertyInfo(Variant::STRING, "protocol")));
	BIND_SIGNAL(MethodInfo("server_close_request", PropertyInfo(Variant::INT, "code"), PropertyInfo(Variant::STRING, "reason")));
	BIND_SIGNAL(MethodInfo("connection_closed", PropertyInfo(Variant::BOOL, "was_clean_close")));
	BIND_SIGNAL(MethodInfo("connection_error"));
}
