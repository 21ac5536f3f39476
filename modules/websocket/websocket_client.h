// Opens a WebSocket to a server.
//
//	client->connect_to_url("wss://play.example/room")         or with the multiplayer mode, for `MultiplayerAPI`
//	client->poll();                                           once a frame; it emits the signals
//	client->get_peer(1)->put_packet(...)
#pragma once

#include "core/crypto/crypto.h"
#include "modules/websocket/websocket_multiplayer_peer.h"

class WebSocketClient : public WebSocketMultiplayerPeer {
	OBJECT_CLASS(WebSocketClient, WebSocketMultiplayerPeer);

	String _get_connected_host_bind() const { return get_connected_host(); }

protected:
	bool verify_ssl = true;
	// In place of the default ones.
	Ref<X509Certificate> trusted_ssl_certificate;

	static void _bind_methods();

public:
	static inline WebSocketClient *(*_create)() = nullptr;
	static WebSocketClient *create() { return _create ? _create() : nullptr; }

	// Without "wss://" in front the connection is not encrypted. A custom header is a whole line.
	Error connect_to_url(const String &p_url, const Vector<String> &p_protocols = Vector<String>(), bool zb_mp_api = false,
			const Vector<String> &p_custom_headers = Vector<String>());
	virtual Error connect_to_host(const String &p_host, const String &p_path, uint16_t p_port, bool p_use_tls,
			const Vector<String> &p_protocols, const Vector<String> &p_custom_headers) = 0;
	virtual void disconnect_from_host(int p_code = 1000, const String &p_reason = "") = 0;
	virtual IP_Address get_connected_host() const = 0;
	virtual uint16_t get_connected_port() const = 0;

	bool is_server() const override { return false; }

	// Both hold for the next connection.
	void set_verify_ssl_enabled(bool p_enabled) { verify_ssl = p_enabled; }
	bool is_verify_ssl_enabled() const { return verify_ssl; }
	void set_trusted_ssl_certificate(const Ref<X509Certificate> &p_certificate);
	Ref<X509Certificate> get_trusted_ssl_certificate() const { return trusted_ssl_certificate; }

	// What the connection tells; each becomes a signal or a step of the multiplayer mode.
	void _on_peer_message();
	void _on_handshake_done(const String &p_protocol);
	void _on_close_frame(int p_code, const String &p_reason);
	void _on_connection_closed(bool p_was_clean);
	void _on_connection_error();
};
