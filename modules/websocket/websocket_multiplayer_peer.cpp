#include "modules/websocket/websocket_multiplayer_peer.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

// Packets.

int WebSocketMultiplayerPeer::get_available_packet_count() const {
	FAIL_IF_V(!_is_multiplayer, 0,
			"Please use get_peer(ID).get_available_packet_count to get available packet count from peers when not using the "
			"MultiplayerAPI.");
	return _incoming_packets.size();
}

Error WebSocketMultiplayerPeer::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	FAIL_IF_V(!_is_multiplayer, ERR_UNCONFIGURED,
			"Please use get_peer(ID).get_packet/var to communicate with peers when not using the MultiplayerAPI.");
	r_buffer_size = 0;
	_delivered_packet = Packet();
	if (_incoming_packets.empty()) {
		return ERR_UNAVAILABLE;
	}
	_delivered_packet = std::move(_incoming_packets.front()->get());
	_incoming_packets.pop_front();
	*r_buffer = _delivered_packet.data.ptr();
	r_buffer_size = _delivered_packet.data.size();
	return OK;
}

Error WebSocketMultiplayerPeer::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(!_is_multiplayer, ERR_UNCONFIGURED,
			"Please use get_peer(ID).put_packet/var to communicate with peers when not using the MultiplayerAPI.");
	const Vector<uint8_t> message = _frame_packet(SYS_NONE, _own_id, target, p_buffer, p_buffer_size);
	return is_server() ? _server_relay(TARGET_PEER_SERVER, target, message.ptr(), message.size())
					   : get_peer(TARGET_PEER_SERVER)->put_packet(message.ptr(), message.size());
}

int WebSocketMultiplayerPeer::get_packet_peer() const {
	FAIL_IF_V(!_is_multiplayer, 1, "This function is not available when not using the MultiplayerAPI.");
	FAIL_IF_V(_incoming_packets.size() == 0, 1);
	return _incoming_packets.front()->get().source;
}

// Messages.

Vector<uint8_t> WebSocketMultiplayerPeer::_frame_packet(MessageType p_type, int p_from, int p_to, const uint8_t *p_payload, int p_size) {
	Vector<uint8_t> message;
	message.resize(PROTO_SIZE + p_size);
	uint8_t *bytes = message.ptrw();
	bytes[0] = p_type;
	encode_uint32(p_from, bytes + 1);
	encode_uint32(p_to, bytes + 5);
	std::copy_n(p_payload, p_size, bytes + PROTO_SIZE);
	return message;
}

void WebSocketMultiplayerPeer::_queue_incoming(int p_source, const uint8_t *p_message, int p_size) {
	Packet packet;
	packet.source = p_source;
	packet.data.resize(p_size - PROTO_SIZE);
	std::copy(p_message + PROTO_SIZE, p_message + p_size, packet.data.ptrw());
	_incoming_packets.push_back(packet);
	emit_signal("peer_packet", p_source);
}

void WebSocketMultiplayerPeer::_process_multiplayer(const Ref<WebSocketPeer> &p_peer, int p_peer_id) {
	FAIL_IF(!p_peer.is_valid());
	const uint8_t *message;
	int size = 0;
	{
		const PeerReports about_peer;
		const Error err = p_peer->get_packet(&message, size);
		FAIL_IF(err != OK);
		FAIL_IF(size < PROTO_SIZE);
	}
	const uint8_t type = message[0];
	const int from = int(decode_uint32(message + 1));
	const int to = int(decode_uint32(message + 5));
	if (!is_server()) {
		if (type == SYS_NONE) {
			_queue_incoming(from, message, size);
		} else {
			_process_system_message(type, message + PROTO_SIZE, size - PROTO_SIZE);
		}
		return;
	}
	{
		const PeerReports about_peer;
		// Clients speak in their own name, and only the server tells who comes and goes.
		FAIL_IF(type != SYS_NONE);
		FAIL_IF(from != p_peer_id);
		// Handlers of the signal may close the peer, to which the bytes belong.
		_server_relay(from, to, message, size);
	}
	if (to == TARGET_PEER_SERVER || (to <= 0 && to != -TARGET_PEER_SERVER)) {
		_queue_incoming(from, message, size);
	}
}

void WebSocketMultiplayerPeer::_process_system_message(uint8_t p_type, const uint8_t *p_payload, int data_size) {
	FAIL_IF(data_size < 4);
	const int id = int(decode_uint32(p_payload));
	switch (p_type) {
		case SYS_JOIN:
			peers[id] = Ref<WebSocketPeer>();
			emit_signal("peer_connected", id);
			if (id == TARGET_PEER_SERVER) {
				emit_signal("connection_succeeded");
			}
			break;
		case SYS_LEAVE:
			peers.erase(id);
			emit_signal("peer_disconnected", id);
			break;
		case SYS_SET_ID: _own_id = id; break;
		default: FAIL_NOW("Invalid multiplayer message.");
	}
}

// What a server does for its clients.

Error WebSocketMultiplayerPeer::_server_relay(int p_from, int p_to, const uint8_t *p_message, int p_size) {
	if (p_to == TARGET_PEER_SERVER) {
		return OK;
	}
	if (p_to <= 0) {
		const int64_t excluded = -int64_t(p_to);
		for (const auto &[id, peer] : peers) {
			// One that has just gone is still here while its end is told.
			if (id != p_from && id != excluded && peer->is_connected_to_host()) {
				peer->put_packet(p_message, p_size);
			}
		}
		return OK;
	}
	FAIL_IF_V(p_to == p_from, FAILED);
	const Ref<WebSocketPeer> peer_to = get_peer(p_to);
	FAIL_IF_V(peer_to.is_null(), FAILED);
	return peer_to->put_packet(p_message, p_size);
}

void WebSocketMultiplayerPeer::_send_sys(const Ref<WebSocketPeer> &p_peer, MessageType p_type, int p_id) {
	FAIL_IF(!p_peer.is_valid());
	// Several may go at once, and each end is told by itself.
	if (!p_peer->is_connected_to_host()) {
		return;
	}
	uint8_t id[4];
	encode_uint32(p_id, id);
	const Vector<uint8_t> message = _frame_packet(p_type, TARGET_PEER_SERVER, TARGET_PEER_BROADCAST, id, sizeof(id));
	p_peer->put_packet(message.ptr(), message.size());
}

void WebSocketMultiplayerPeer::_announce_join(int p_id) {
	const Ref<WebSocketPeer> joined = get_peer(p_id);
	_send_sys(joined, SYS_SET_ID, p_id);
	_send_sys(joined, SYS_JOIN, TARGET_PEER_SERVER);
	for (const auto &[id, peer] : peers) {
		if (id != p_id) {
			_send_sys(peer, SYS_JOIN, p_id);
			_send_sys(joined, SYS_JOIN, id);
		}
	}
}

void WebSocketMultiplayerPeer::_announce_leave(int p_id) {
	for (const auto &[id, peer] : peers) {
		if (id != p_id) {
			_send_sys(peer, SYS_LEAVE, p_id);
		}
	}
}

int WebSocketMultiplayerPeer::_make_peer_id() const {
	uint32_t hash = 0;
	while (hash < 2 || peers.has(int(hash))) {
		const OS *os = OS::get_singleton();
		hash = 5381;
		for (const uint64_t value : { os->get_ticks_usec(), uint64_t(os->get_unix_time()), os->get_data_path().hash64(),
					 uint64_t(reinterpret_cast<uintptr_t>(this)), uint64_t(reinterpret_cast<uintptr_t>(&os)) }) {
			hash = hash * 33 + uint32_t(value);
		}
		hash &= 0x7fffffff;
	}
	return int(hash);
}

void WebSocketMultiplayerPeer::_bind_methods() {
	ClassDB::bind_method({ "set_buffers", "input_buffer_size_kb", "input_max_packets", "output_buffer_size_kb", "output_max_packets" },
			&WebSocketMultiplayerPeer::set_buffers);
	ClassDB::bind_method({ "get_peer", "peer_id" }, &WebSocketMultiplayerPeer::get_peer);
	BIND_SIGNAL(MethodInfo("peer_packet", PropertyInfo(Variant::INT, "peer_source")));
}
