/*
 * Takes TCP clients in, brings them through TLS and the WebSocket handshake without blocking, and
 * keeps them as peers under an id from then on. The work is driven by poll(), which serves open
 * peers first, then pending clients, then new connections, so a client taken in one poll gets its
 * first try in the next. A client moves from `_pending` to `peers` in _open_connection(). Handlers
 * called on the way may stop the server, so the loops look at these lists again after calling out.
 */
#include "modules/websocket/wsl_server.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/network/stream_peer_ssl.h"

static constexpr uint64_t HANDSHAKE_TIMEOUT_MSEC = 1000;
// What counts of a frame. Nobody can answer a server that is busy with something else.
static constexpr uint64_t LONGEST_FRAME_MSEC = 200;
// More connections wait until some of these are through.
static constexpr int MAX_PENDING_PEERS = 256;
// For all clients together.
static constexpr int64_t MAX_WAITING_BYTES = 256 << 20;

// The handshake.

bool WSLServer::PendingPeer::_parse_request(const Vector<String> &p_protocols) {
	WebSocketHandshake request;
	const String fault = request.parse_request(request_bytes);
	FAIL_IF_V(!fault.empty(), false, fault);
	key = request.get_header("sec-websocket-key");
	return request.choose_protocol(p_protocols, protocol);
}

bool WSLServer::PendingPeer::has_time_left() {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	// The gap since the last look counts for 200 ms at most: a frame of 16 ms adds 16, a stall of
	// 3 seconds adds 200. Five such stalls make 1000, which still passes; any further wait ends
	// it.
	waited_msec += MIN(now - std::exchange(looked_msec, now), LONGEST_FRAME_MSEC);
	return waited_msec <= HANDSHAKE_TIMEOUT_MSEC;
}

// Goes on where the last call stopped: `req_pos`, `has_request` and `response_sent` remember how
// far it came. ERR_BUSY alone is worth another try; _poll_pending() drops the client on other
// errors.
Error WSLServer::PendingPeer::do_handshake(const Vector<String> &p_protocols) {
	const PeerReports about_peer;
	if (use_tls) {
		const Ref<StreamPeerSSL> ssl = connection;
		if (ssl.is_null()) {
			return FAILED;
		}
		ssl->poll();
		if (ssl->get_status() != StreamPeerSSL::STATUS_CONNECTED) {
			return ssl->get_status() == StreamPeerSSL::STATUS_HANDSHAKING ? ERR_BUSY : FAILED;
		}
	}
	if (!has_request) {
		const Error err = WebSocketHandshake::read_headers(*connection.ptr(), request_bytes, req_pos);
		FAIL_IF_V(err == ERR_OUT_OF_MEMORY, err, "Response headers too big.");
		if (err != OK) {
			return err;
		}
		if (!_parse_request(p_protocols)) {
			return FAILED;
		}
		response = WebSocketHandshake::make_response(key, protocol).utf8();
		has_request = true;
	}
	// If 100 of 150 bytes went out, the result is ERR_BUSY, and the next call skips the parsing
	// and goes on from byte 100.
	const uint8_t *rest = reinterpret_cast<const uint8_t *>(response.get_data()) + response_sent;
	int sent = 0;
	const Error err = connection->put_partial_data(rest, response.length() - response_sent, sent);
	if (err != OK) {
		return err;
	}
	response_sent += sent;
	return response_sent < response.length() ? ERR_BUSY : OK;
}

// Connections.

WSLServer::~WSLServer() { WSLServer::stop(); }

Error WSLServer::listen(int p_port, const Vector<String> &p_protocols, bool zb_mp_api) {
	FAIL_IF_V(is_listening(), ERR_ALREADY_IN_USE);
	++session;
	_is_multiplayer = zb_mp_api;
	protocols.clear();
	for (const String &protocol : p_protocols) {
		protocols.push_back(protocol.strip_edges());
	}
	return _server->listen(uint16_t(p_port), bind_ip);
}

void WSLServer::stop() {
	_server->stop();
	for (const auto &[id, peer] : peers) {
		_find_peer(id)->close_immediately();
	}
	_pending.clear();
	peers.clear();
	protocols.clear();
}

void WSLServer::poll() {
	// Handlers may stop the server or let go of it. One that polls would hear of everything twice.
	if (is_polling) {
		return;
	}
	// Without this reference, a handler that lets go of the last one would leave the lines below
	// working on a deleted object.
	const Ref<WSLServer> self(this);
	is_polling = true;
	_poll_peers();
	_poll_pending();
	_take_connections();
	is_polling = false;
}

void WSLServer::_poll_peers() {
	// The ids are copied, as handlers may change `peers` during the walk.
	Vector<int> ids;
	for (const auto &[id, peer] : peers) {
		ids.push_back(id);
	}
	for (const int id : ids) {
		const Ref<WSLPeer> peer = _find_peer(id);
		if (peer.is_null()) {
			continue;
		}
		peer->poll();
		// Polling may have emptied `peers` through stop(); nothing is reported then. The handler
		// runs before the removal, so it can still ask about the peer.
		if (!peer->is_connected_to_host() && has_peer(id)) {
			_on_connection_closed(id, peer->received_close_code != -1);
			peers.erase(id);
		}
	}
}

void WSLServer::_poll_pending() {
	// Clients that aren't through go to the end of the list; the order stays, and a handler may clear it.
	for (int left = _pending.size(); left > 0 && !_pending.empty(); --left) {
		const Ref<PendingPeer> pending = _pending.front()->get();
		// Off the list first: a client that fails or runs out of time is simply not put back.
		_pending.pop_front();
		const Error err = pending->do_handshake(protocols);
		if (err == OK) {
			_open_connection(pending);
		} else if (err == ERR_BUSY && pending->has_time_left()) {
			_pending.push_back(pending);
		}
	}
}

void WSLServer::_open_connection(const Ref<PendingPeer> &p_pending) {
	const int id = _make_peer_id();
	WSLConnectionData *data = memnew(WSLConnectionData);
	data->owner = this;
	data->stream = p_pending->connection;
	data->tcp = p_pending->tcp;
	data->server_side = true;
	data->peer_id = id;
	const Ref<WSLPeer> peer(memnew(WSLPeer));
	peer->make_context(data, buffer_sizes);
	peer->set_no_delay(true);
	// Has to be in the map before the handler runs, which may use the new id at once.
	peers[id] = peer;
	_on_handshake_done(id, p_pending->protocol);
}

void WSLServer::_on_message_waiting(int64_t p_bytes) {
	waiting_bytes += p_bytes;
	while (waiting_bytes > MAX_WAITING_BYTES) {
		// Who reads takes some of it now and then.
		const uint64_t now = OS::get_singleton()->get_ticks_msec();
		Ref<WSLPeer> slowest;
		double most = 0;
		waiting_bytes = 0;
		for (const auto &[id, peer] : peers) {
			const Ref<WSLPeer> other = _find_peer(id);
			const int64_t bytes = other->get_waiting_bytes();
			// With 100 MiB waiting and the last sending 9 ms ago the burden is 100 * 10 = 1000,
			// with 1 MiB and 4999 ms it is 5000, so the second peer goes. The added 1 keeps a peer
			// that sent in this very millisecond from weighing nothing.
			const double burden = double(bytes) * double(now - other->get_sent_msec() + 1);
			if (burden > most) {
				most = burden;
				slowest = other;
			}
			waiting_bytes += bytes;
		}
		if (waiting_bytes > MAX_WAITING_BYTES) {
			// The recount is above the limit, so some peer had a burden and `slowest` is set. Its
			// bytes are taken off before it gives up, and the loop goes on only if the others
			// still hold too much.
			waiting_bytes -= slowest->get_waiting_bytes();
			slowest->give_up();
		}
	}
}

void WSLServer::_take_connections() {
	const PeerReports about_peer;
	while (_server->is_listening() && _pending.size() < MAX_PENDING_PEERS && _server->is_connection_available()) {
		const Ref<StreamPeerTCP> tcp = _server->take_connection();
		if (tcp.is_null()) {
			// The client still waits, for a free descriptor perhaps.
			return;
		}
		if (is_refusing_new_connections()) {
			continue;
		}
		const Ref<PendingPeer> pending(memnew(PendingPeer));
		pending->tcp = tcp;
		pending->connection = tcp;
		// Left at 0, the first look would already count a full 200 ms.
		pending->looked_msec = OS::get_singleton()->get_ticks_msec();
		if (private_key.is_valid() && ssl_certificate.is_valid()) {
			const Ref<StreamPeerSSL> ssl(StreamPeerSSL::create());
			// Without a TLS object `connection` stays null and do_handshake() fails, so the client
			// never falls back to plain text.
			if (ssl.is_valid()) {
				ssl->set_blocking_handshake_enabled(false);
				ssl->accept_stream(tcp, private_key, ssl_certificate, ca_chain);
			}
			pending->connection = ssl;
			pending->use_tls = true;
		}
		_pending.push_back(pending);
	}
}

// Questions about peers.

Ref<WSLPeer> WSLServer::_find_peer(int p_peer_id) const {
	const auto *E = peers.find(p_peer_id);
	return E ? Ref<WSLPeer>(static_cast<WSLPeer *>(E->value().ptr())) : Ref<WSLPeer>();
}

Ref<WebSocketPeer> WSLServer::get_peer(int p_id) const {
	FAIL_IF_V(!has_peer(p_id), nullptr);
	return _find_peer(p_id);
}

IP_Address WSLServer::get_peer_address(int p_peer_id) const {
	FAIL_IF_V(!has_peer(p_peer_id), IP_Address());
	return _find_peer(p_peer_id)->get_connected_host();
}

int WSLServer::get_peer_port(int p_peer_id) const {
	FAIL_IF_V(!has_peer(p_peer_id), 0);
	return _find_peer(p_peer_id)->get_connected_port();
}

void WSLServer::disconnect_peer(int p_peer_id, int p_code, const String &p_reason) {
	FAIL_IF(!has_peer(p_peer_id));
	// Only begins the closing; the peer stays in `peers` until _poll_peers() finds it
	// disconnected.
	_find_peer(p_peer_id)->close(p_code, p_reason);
}

Error WSLServer::set_buffers(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) {
	FAIL_IF_V(_server->is_listening(), FAILED, "Buffers sizes can only be set before listening or connecting.");
	buffer_sizes = WSLBufferSizes(p_in_buffer_kb, p_in_packets, p_out_buffer_kb, p_out_packets);
	return OK;
}
