/*
 * Keeps a map of players, each with a connection and three channels, and makes one packet peer of
 * them. A player enters through `add_peer`, but counts as connected only after `poll` has seen all
 * three channels open; `poll` also drops those whose connection or channels have failed. Signals
 * run foreign code that may change the map, so entries are checked again before use, and `session`
 * shows whether `initialize` or `close` ran meanwhile. Reading takes turns among the players
 * through `next_packet_peer`, while writing goes by the target and the transfer mode.
 */
#include "modules/webrtc/webrtc_multiplayer.h"

#include "core/object/class_db.h"

// The players.

Error WebRTCMultiplayer::initialize(int p_self_id, bool p_server_compatibility) {
	FAIL_IF_V(p_self_id < 0 || p_self_id > ~(1 << 31), ERR_INVALID_PARAMETER);
	++session;
	unique_id = p_self_id;
	server_compat = p_server_compatibility;
	// With server compatibility a client waits for player 1, and `poll` lifts it to connected; all
	// others are connected at once, even without players.
	connection_status = server_compat && !is_server() ? CONNECTION_CONNECTING : CONNECTION_CONNECTED;
	return OK;
}

// Only lets go of the connections and emits nothing. Raising `session` tells a `remove_peer` that
// is still emitting that its state is out of date.
void WebRTCMultiplayer::close() {
	++session;
	unique_id = 0;
	target_peer = TARGET_PEER_BROADCAST;
	next_packet_peer = 0;
	connection_status = CONNECTION_DISCONNECTED;
	peer_map.clear();
}

Error WebRTCMultiplayer::add_peer(const Ref<WebRTCPeerConnection> &p_peer, int p_peer_id, int p_unreliable_lifetime) {
	FAIL_IF_V(p_peer_id < 0 || p_peer_id > ~(1 << 31), ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_unreliable_lifetime < 0, ERR_INVALID_PARAMETER);
	FAIL_IF_V(refuse_connections, ERR_UNAUTHORIZED);
	FAIL_IF_V(!p_peer.is_valid(), ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_peer->get_connection_state() != WebRTCPeerConnection::STATE_NEW, ERR_INVALID_PARAMETER);

	const Ref<ConnectedPeer> peer(memnew(ConnectedPeer));
	peer->connection = p_peer;
	// Both sides make the same channels and needn't tell each other.
	Dictionary options;
	options["negotiated"] = true;
	options["ordered"] = true;
	options["id"] = 1;
	peer->channels[CH_RELIABLE] = p_peer->create_data_channel("reliable", options);
	FAIL_IF_V(!peer->channels[CH_RELIABLE].is_valid(), FAILED);
	options["id"] = 2;
	options["maxPacketLifetime"] = p_unreliable_lifetime;
	peer->channels[CH_ORDERED] = p_peer->create_data_channel("ordered", options);
	FAIL_IF_V(!peer->channels[CH_ORDERED].is_valid(), FAILED);
	options["id"] = 3;
	options["ordered"] = false;
	peer->channels[CH_UNRELIABLE] = p_peer->create_data_channel("unreliable", options);
	FAIL_IF_V(!peer->channels[CH_UNRELIABLE].is_valid(), FAILED);
	// Entered only now, so a failure above leaves the map as it was and no peer in it lacks a
	// channel.
	peer_map[p_peer_id] = peer;
	return OK;
}

void WebRTCMultiplayer::remove_peer(int p_peer_id) {
	FAIL_IF(!peer_map.has(p_peer_id));
	// Handlers may let go of this object.
	const Ref<WebRTCMultiplayer> self(this);
	const Ref<ConnectedPeer> peer = peer_map[p_peer_id];
	// Erased before the signals, so a handler already finds the player gone.
	peer_map.erase(p_peer_id);
	if (next_packet_peer == p_peer_id) {
		next_packet_peer = 0;
	}
	// Clearing the flag also keeps `_announce` from reporting him later. A player whose channels
	// were never all open goes without a signal.
	if (!std::exchange(peer->connected, false)) {
		return;
	}
	const uint32_t here = session;
	emit_signal("peer_disconnected", p_peer_id);
	if (server_compat && p_peer_id == TARGET_PEER_SERVER && session == here) {
		emit_signal("server_disconnected");
		// A handler may have called `initialize` again; its new status must not be overwritten.
		if (session == here) {
			connection_status = CONNECTION_DISCONNECTED;
		}
	}
}

Dictionary WebRTCMultiplayer::_make_peer_dict(const Ref<ConnectedPeer> &p_peer) {
	Array channels;
	for (const Ref<WebRTCDataChannel> &channel : p_peer->channels) {
		channels.push_back(channel);
	}
	Dictionary dictionary;
	dictionary["connection"] = p_peer->connection;
	dictionary["connected"] = p_peer->connected;
	dictionary["channels"] = channels;
	return dictionary;
}

Dictionary WebRTCMultiplayer::get_peer(int p_peer_id) const {
	FAIL_IF_V(!peer_map.has(p_peer_id), Dictionary());
	return _make_peer_dict(peer_map[p_peer_id]);
}

Dictionary WebRTCMultiplayer::get_peers() const {
	Dictionary peers;
	for (const auto &[id, peer] : peer_map) {
		peers[id] = _make_peer_dict(peer);
	}
	return peers;
}

int WebRTCMultiplayer::get_unique_id() const {
	FAIL_IF_V(connection_status == CONNECTION_DISCONNECTED, 1);
	return unique_id;
}

// What libraries and handlers do on the way may change the map: walks go over this.
LocalVector<WebRTCMultiplayer::Entry> WebRTCMultiplayer::_list_peers() const {
	LocalVector<Entry> entries;
	entries.reserve(peer_map.size());
	for (const auto &[id, peer] : peer_map) {
		entries.push_back({ id, peer });
	}
	return entries;
}

// The id alone isn't enough: if a handler removed player 5 and added a new one under 5, the old
// entry must not stand for him.
bool WebRTCMultiplayer::_is_present(const Entry &p_entry) const {
	const auto *present = peer_map.find(p_entry.id);
	return present && present->value() == p_entry.peer;
}

void WebRTCMultiplayer::poll() {
	if (peer_map.empty()) {
		return;
	}
	const Ref<WebRTCMultiplayer> self(this);
	LocalVector<Entry> gone, joined;
	for (const Entry &entry : _list_peers()) {
		ConnectedPeer &peer = *entry.peer.ptr();
		peer.connection->poll();
		const WebRTCPeerConnection::ConnectionState state = peer.connection->get_connection_state();
		if (state == WebRTCPeerConnection::STATE_NEW || state == WebRTCPeerConnection::STATE_CONNECTING) {
			continue;
		}
		bool is_working = state == WebRTCPeerConnection::STATE_CONNECTED;
		int ready_count = 0;
		// Open, open, connecting gives a count of 2 and the player waits on; one closing or closed
		// channel ends the loop and he goes to `gone`.
		for (int i = 0; i < CH_RESERVED_MAX && is_working; ++i) {
			const WebRTCDataChannel::ChannelState channel_state = peer.channels[i]->get_ready_state();
			ready_count += channel_state == WebRTCDataChannel::STATE_OPEN;
			is_working = channel_state == WebRTCDataChannel::STATE_OPEN || channel_state == WebRTCDataChannel::STATE_CONNECTING;
		}
		if (!is_working) {
			gone.push_back(entry);
		} else if (ready_count == CH_RESERVED_MAX && !peer.connected) {
			peer.connected = true;
			joined.push_back(entry);
		}
	}
	for (const Entry &entry : gone) {
		if (_is_present(entry)) {
			remove_peer(entry.id);
		}
	}
	for (const Entry &entry : joined) {
		// While a client waits for the server, others who join are only marked as connected. If 2
		// is ready before 1, nothing is emitted for 2 until 1 comes: then it is peer_connected for
		// 1, connection_succeeded, and peer_connected for 2.
		if (connection_status == CONNECTION_CONNECTED) {
			_announce(entry);
		}
		if (server_compat && entry.id == TARGET_PEER_SERVER && _is_present(entry)) {
			connection_status = CONNECTION_CONNECTED;
			_announce(entry);
			if (_is_present(entry)) {
				emit_signal("connection_succeeded");
			}
			for (const Entry &other : _list_peers()) {
				if (other.id != TARGET_PEER_SERVER) {
					_announce(other);
				}
			}
			// The list above already held the rest of `joined`; going on would announce them
			// twice.
			break;
		}
	}
	if (next_packet_peer == 0) {
		_find_next_peer();
	}
}

// Unless a handler has removed the player meanwhile.
void WebRTCMultiplayer::_announce(const Entry &p_entry) {
	if (p_entry.peer->connected && _is_present(p_entry)) {
		emit_signal("peer_connected", p_entry.id);
	}
}

// Packets.

bool WebRTCMultiplayer::ConnectedPeer::has_packets() const {
	for (const Ref<WebRTCDataChannel> &channel : channels) {
		if (channel->get_available_packet_count() > 0) {
			return true;
		}
	}
	return false;
}

// The players take turns; the present one comes last.
void WebRTCMultiplayer::_find_next_peer() {
	// With 2, 5 and 9 in the map and 5 present, the order is 9, 2, 5. If the present one is gone
	// or 0, the second walk covers the whole map.
	const auto *present = peer_map.find(next_packet_peer);
	for (const auto *E = present ? present->next() : nullptr; E; E = E->next()) {
		if (E->value()->has_packets()) {
			next_packet_peer = E->key();
			return;
		}
	}
	for (const auto *E = peer_map.front(); E; E = E == present ? nullptr : E->next()) {
		if (E->value()->has_packets()) {
			next_packet_peer = E->key();
			return;
		}
	}
	next_packet_peer = 0;
}

int WebRTCMultiplayer::get_available_packet_count() const {
	if (next_packet_peer == 0) {
		return 0;
	}
	int count = 0;
	for (const auto &[id, peer] : peer_map) {
		for (const Ref<WebRTCDataChannel> &channel : peer->channels) {
			count += channel->get_available_packet_count();
		}
	}
	return count;
}

// Moves the turn on after the packet is taken, so `get_packet_peer` names the sender only if it is
// asked before this call. Without a valid turn it picks a peer for the next call and fails this
// one.
Error WebRTCMultiplayer::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	const auto *E = next_packet_peer ? peer_map.find(next_packet_peer) : nullptr;
	if (!E) {
		_find_next_peer();
		FAIL_NOW_V(ERR_UNAVAILABLE);
	}
	for (const Ref<WebRTCDataChannel> &channel : E->value()->channels) {
		if (channel->get_available_packet_count() > 0) {
			const Error err = channel->get_packet(r_buffer, r_buffer_size);
			_find_next_peer();
			return err;
		}
	}
	_find_next_peer();
	FAIL_NOW_V(ERR_BUG);
}

Error WebRTCMultiplayer::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(connection_status == CONNECTION_DISCONNECTED, ERR_UNCONFIGURED);
	int channel = CH_RELIABLE;
	switch (transfer_mode) {
		case TRANSFER_MODE_RELIABLE: break;
		case TRANSFER_MODE_UNRELIABLE_ORDERED: channel = CH_ORDERED; break;
		case TRANSFER_MODE_UNRELIABLE: channel = CH_UNRELIABLE; break;
	}
	if (target_peer > 0) {
		const auto *E = peer_map.find(target_peer);
		FAIL_IF_V(!E, ERR_INVALID_PARAMETER, "Invalid target peer: " + itos(target_peer) + ".");
		// Held by a reference of its own, since the call into the channel may end in the peer's
		// removal.
		const Ref<WebRTCDataChannel> receiver = E->value()->channels[channel];
		return receiver->put_packet(p_buffer, p_buffer_size);
	}
	// A negative target means everybody but that one: -5 skips player 5. The 64 bits are for the
	// lowest int, whose negation doesn't fit in 32.
	const int64_t excluded = -int64_t(target_peer);
	for (const Entry &entry : _list_peers()) {
		if (target_peer == TARGET_PEER_BROADCAST || entry.id != excluded) {
			entry.peer->channels[channel]->put_packet(p_buffer, p_buffer_size);
		}
	}
	return OK;
}

void WebRTCMultiplayer::_bind_methods() {
	ClassDB::bind_method({ "initialize", "peer_id", "server_compatibility" }, &WebRTCMultiplayer::initialize, false);
	ClassDB::bind_method({ "add_peer", "peer", "peer_id", "unreliable_lifetime" }, &WebRTCMultiplayer::add_peer, 1);
	ClassDB::bind_method({ "remove_peer", "peer_id" }, &WebRTCMultiplayer::remove_peer);
	ClassDB::bind_method({ "has_peer", "peer_id" }, &WebRTCMultiplayer::has_peer);
	ClassDB::bind_method({ "get_peer", "peer_id" }, &WebRTCMultiplayer::get_peer);
	ClassDB::bind_method({ "get_peers" }, &WebRTCMultiplayer::get_peers);
	ClassDB::bind_method({ "close" }, &WebRTCMultiplayer::close);
}
