// Takes in WebSocket connections, and gives each an id.
//
//	server->listen(8080)                                      or with the multiplayer mode, for `MultiplayerAPI`
//	server->poll();                                           once a frame; it emits the signals
//	server->get_peer(id)->put_packet(...)
#pragma once

#include "core/crypto/crypto.h"
#include "modules/websocket/websocket_multiplayer_peer.h"

class WebSocketServer : public WebSocketMultiplayerPeer {
	OBJECT_CLASS(WebSocketServer, WebSocketMultiplayerPeer);

	void _set_bind_ip_bind(const String &p_bind_ip) { set_bind_ip(p_bind_ip); }
	String _get_bind_ip_bind() const { return bind_ip; }
	String _get_peer_address_bind(int p_peer_id) const { return get_peer_address(p_peer_id); }

protected:
	IP_Address bind_ip = IP_Address("*");
	// Connections are encrypted when there are both, key and certificate.
	Ref<CryptoKey> private_key;
	Ref<X509Certificate> ssl_certificate;
	Ref<X509Certificate> ca_chain;

	static void _bind_methods();

public:
	WebSocketServer() { _own_id = TARGET_PEER_SERVER; }

	static inline WebSocketServer *(*_create)() = nullptr;
	static WebSocketServer *create() { return _create ? _create() : nullptr; }

	virtual Error listen(int p_port, const Vector<String> &p_protocols = Vector<String>(), bool zb_mp_api = false) = 0;
	// Closes all connections, and tells nobody.
	virtual void stop() = 0;
	virtual bool is_listening() const = 0;
	virtual bool has_peer(int p_peer_id) const = 0;
	virtual IP_Address get_peer_address(int p_peer_id) const = 0;
	virtual int get_peer_port(int p_peer_id) const = 0;
	virtual void disconnect_peer(int p_peer_id, int p_code = 1000, const String &p_reason = "") = 0;

	bool is_server() const override { return true; }
	ConnectionStatus get_connection_status() const override { return is_listening() ? CONNECTION_CONNECTED : CONNECTION_DISCONNECTED; }

	// All of these only while it doesn't listen.
	void set_bind_ip(const IP_Address &p_bind_ip);
	IP_Address get_bind_ip() const { return bind_ip; }
	void set_private_key(const Ref<CryptoKey> &p_key);
	Ref<CryptoKey> get_private_key() const { return private_key; }
	void set_ssl_certificate(const Ref<X509Certificate> &p_certificate);
	Ref<X509Certificate> get_ssl_certificate() const { return ssl_certificate; }
	void set_ca_chain(const Ref<X509Certificate> &p_chain);
	Ref<X509Certificate> get_ca_chain() const { return ca_chain; }

	// What the connections tell; each becomes a signal or a step of the multiplayer mode.
	void _on_peer_message(int p_peer_id);
	void _on_handshake_done(int p_peer_id, const String &p_protocol);
	void _on_close_frame(int p_peer_id, int p_code, const String &p_reason);
	void _on_connection_closed(int p_peer_id, bool p_was_clean);
};
