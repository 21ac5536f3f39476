/*
 * Runs a client connection as a state machine that advances only in `poll`. `connect_to_host`
 * prepares the request and starts TCP; later polls wait for it, set up TLS if wanted, send the
 * request and read the answer. Then the stream goes to `_peer`, and `poll` just drives that until
 * it ends. `_connection` marks an attempt or a connection in use, and `disconnect_from_host`
 * resets the progress counters for the next one.
 */
#include "modules/websocket/wsl_client.h"

#include "core/network/ip.h"

// `_verify_headers` looks for the server's choice among these names by exact match, so " chat" has
// to be kept as "chat".
static Vector<String> _strip_edges(const Vector<String> &p_names) {
	Vector<String> stripped;
	for (const String &name : p_names) {
		stripped.push_back(name.strip_edges());
	}
	return stripped;
}

WSLClient::~WSLClient() {
	// Scripts may hold on to it.
	_peer->close_immediately();
	// If a pass is running, the line above only marks the record for release; this keeps the
	// callbacks from using the destroyed client.
	_peer->detach();
}

Error WSLClient::connect_to_host(const String &p_host, const String &p_path, uint16_t p_port, bool p_use_tls,
		const Vector<String> &p_protocols, const Vector<String> &p_custom_headers) {
	FAIL_IF_V(_connection.is_valid(), ERR_ALREADY_IN_USE);
	// The last one may still be saying goodbye, and nobody would poll it any more.
	_peer->close_immediately();
	_peer = Ref<WSLPeer>(memnew(WSLPeer));
	peers.clear();
	++session;

	const String key = WebSocketHandshake::make_handshake_key();
	// The port is named only where it differs from the scheme's own: 443 is left out with TLS, but
	// written as ":443" without.
	const bool is_usual_port = p_port == (p_use_tls ? 443 : 80);
	const String request = WebSocketHandshake::make_request(
			p_host + (is_usual_port ? String() : ":" + itos(p_port)), p_path, key, p_protocols, p_custom_headers);
	FAIL_IF_V(request.empty(), ERR_INVALID_PARAMETER, "Neither the address nor a protocol nor a header may hold a line break.");
	const IP_Address addr = p_host.is_valid_ip_address() ? IP_Address(p_host) : IP::get_singleton()->resolve_hostname(p_host);
	FAIL_IF_V(!addr.is_valid(), ERR_INVALID_PARAMETER);
	const Error err = _tcp_stream->connect_to_host(addr, p_port);
	if (err != OK) {
		_tcp_stream->disconnect_from_host();
		_on_connection_error();
		return err;
	}
	// From here on the status is "connecting" and `poll` has work. Every failure above leaves this
	// null, so another attempt is possible at once.
	_connection = _tcp_stream;
	use_tls = p_use_tls;
	_host_name = p_host.trim_prefix("[").trim_suffix("]");
	protocols = _strip_edges(p_protocols);
	_key = key;
	request_bytes = request.utf8();
	return OK;
}

void WSLClient::disconnect_from_host(int p_code, const String &p_reason) {
	_peer->close(p_code, p_reason);
	_connection.unref();
	// Replaced rather than closed, as the peer's record may still hold the old stream for its
	// goodbye. `poll` goes on driving that peer.
	_tcp_stream = Ref<StreamPeerTCP>(memnew(StreamPeerTCP));
	_key = String();
	_host_name = String();
	request_bytes = CharString();
	protocols.clear();
	use_tls = false;
	is_open = false;
	_request_sent = 0;
	_response_pos = 0;
}

void WSLClient::_fail() {
	disconnect_from_host(1000, "");
	_on_connection_error();
}

void WSLClient::poll() {
	// Handlers may let go of the client, leave, or dial anew.
	const Ref<WSLClient> self(this);
	const Ref<WSLPeer> peer = _peer;
	if (is_open || peer->is_connected_to_host()) {
		peer->poll();
		// A handler may have dialled anew during the pass; then `_peer` is another one, and its
		// attempt mustn't be torn down.
		if (peer == _peer && !peer->is_connected_to_host()) {
			disconnect_from_host(1000, "");
			// Told after the reset, so a handler can connect again. It counts as clean if a close
			// frame came: code 1000 gives true, a lost connection leaves -1 and gives false.
			_on_connection_closed(peer->received_close_code != -1);
		}
		return;
	}
	if (_connection.is_null()) {
		return;
	}
	switch (_tcp_stream->get_status()) {
		case StreamPeerTCP::STATUS_CONNECTING: break;
		case StreamPeerTCP::STATUS_CONNECTED:
			if (use_tls) {
				_poll_tls();
			} else {
				_do_handshake();
			}
			break;
		default: _fail(); break;
	}
}

void WSLClient::_poll_tls() {
	Ref<StreamPeerSSL> ssl;
	// Still the plain stream, so TLS hasn't begun. Later passes find the encrypted one here and
	// carry its handshake on without blocking.
	if (_connection.ptr() == _tcp_stream.ptr()) {
		ssl = Ref<StreamPeerSSL>(StreamPeerSSL::create());
		FAIL_IF(ssl.is_null(), "SSL is not available in this build.");
		ssl->set_blocking_handshake_enabled(false);
		if (ssl->connect_to_stream(_tcp_stream, verify_ssl, _host_name, trusted_ssl_certificate) != OK) {
			_fail();
			return;
		}
		_connection = ssl;
	} else {
		ssl = _connection;
		FAIL_IF(ssl.is_null());
		ssl->poll();
	}
	if (ssl->get_status() == StreamPeerSSL::STATUS_CONNECTED) {
		_do_handshake();
	} else if (ssl->get_status() != StreamPeerSSL::STATUS_HANDSHAKING) {
		_fail();
	}
}

void WSLClient::_do_handshake() {
	if (_request_sent < request_bytes.length()) {
		const uint8_t *rest = reinterpret_cast<const uint8_t *>(request_bytes.get_data()) + _request_sent;
		int sent = 0;
		if (_connection->put_partial_data(rest, request_bytes.length() - _request_sent, sent) != OK) {
			_fail();
			return;
		}
		// A send may be partial: if 200 of 300 bytes went out, the next poll starts at 200. The
		// answer is read in a later poll than the last send.
		_request_sent += sent;
		return;
	}
	const Error err = WebSocketHandshake::read_headers(*_connection.ptr(), _response_bytes, _response_pos);
	if (err == ERR_BUSY) {
		return;
	}
	String protocol;
	if (err != OK || !_verify_headers(protocol)) {
		_fail();
		if (err == FAILED) {
			return;
		}
		FAIL_NOW(err == OK ? "Invalid response headers." : "Response headers too big.");
	}
	WSLConnectionData *data = memnew(WSLConnectionData);
	data->owner = this;
	data->stream = _connection;
	data->tcp = _tcp_stream;
	_peer->make_context(data, buffer_sizes);
	_peer->set_no_delay(true);
	// Set before the handler runs, since that may disconnect; set afterwards, it would undo the
	// reset.
	is_open = true;
	_on_handshake_done(protocol);
}

bool WSLClient::_verify_headers(String &r_protocol) const {
	WebSocketHandshake response;
	const String fault = response.parse_response(_response_bytes, _key);
	FAIL_IF_V(!fault.empty(), false, fault);
	const bool has_protocol = response.has_header("sec-websocket-protocol");
	// Equal means a mismatch: either a protocol came though none was offered, or some were offered
	// and none came back.
	FAIL_IF_V(has_protocol == protocols.empty(), false);
	r_protocol = response.get_header("sec-websocket-protocol");
	return !has_protocol || protocols.has(r_protocol);
}

NetworkedMultiplayerPeer::ConnectionStatus WSLClient::get_connection_status() const {
	if (_peer->is_connected_to_host()) {
		return CONNECTION_CONNECTED;
	}
	// Still "connecting" after sending has failed: nobody polls what is disconnected, and `poll` has yet to tell.
	return _connection.is_valid() ? CONNECTION_CONNECTING : CONNECTION_DISCONNECTED;
}

IP_Address WSLClient::get_connected_host() const {
	FAIL_IF_V(!_peer->is_connected_to_host(), IP_Address());
	return _peer->get_connected_host();
}

uint16_t WSLClient::get_connected_port() const {
	FAIL_IF_V(!_peer->is_connected_to_host(), 0);
	return _peer->get_connected_port();
}

// Takes effect at the next `make_context`. Sizes are rounded up to powers of two, so 100 KiB
// becomes 128.
Error WSLClient::set_buffers(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) {
	FAIL_IF_V(_connection.is_valid(), FAILED, "Buffers sizes can only be set before listening or connecting.");
	buffer_sizes = WSLBufferSizes(p_in_buffer_kb, p_in_packets, p_out_buffer_kb, p_out_packets);
	return OK;
}

// The server is the sole peer, with id 1. Each new attempt that gets past the in-use check
// replaces the object, so an earlier result may belong to an old connection.
Ref<WebSocketPeer> WSLClient::get_peer(int p_peer_id) const {
	FAIL_IF_V(p_peer_id != 1, nullptr);
	return _peer;
}
