/*
 * Runs one ENet host as a server or as a client, and carries packets between it and the engine's
 * multiplayer interface. `poll` services the host, turns connections that begin or end into
 * signals, and sorts each packet by channel: news about peers is acted on at once, data is queued
 * for `get_packet`, relayed or dropped. `put_packet` goes the other way, putting sender and target
 * in front of the payload, and on a server the same two numbers decide where a client's packet
 * goes. Signal handlers may close the connection or open another in the middle of a poll, so code
 * that goes on after a signal compares `session` with the value it saw before.
 */
#include "modules/enet/networked_multiplayer_enet.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/files/compression.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

static constexpr const char *INACTIVE = "The multiplayer instance isn't currently active.";
// How long a poll takes in what has come, since others may send faster than that. The rest waits for the next one.
static constexpr uint64_t MAX_POLL_USEC = 8000;
// So many packets leave at once between two polls, even while others wait for a slow peer.
static constexpr int HASTY_PACKETS = 32;
// Of packets that wait for the news of who sent them. More aren't held back.
static constexpr int64_t MAX_EARLY_SIZE = 8 << 20;

// The callbacks get this object as their context, so a host that uses them must be destroyed
// before it. The destroy callback does nothing, as the library doesn't own the context.
NetworkedMultiplayerENet::NetworkedMultiplayerENet() : enet_compressor{ this, enet_compress, enet_decompress, enet_compressor_destroy } {}

NetworkedMultiplayerENet::~NetworkedMultiplayerENet() {
	if (active) {
		close_connection();
	}
}

// Beginning and end.

Error NetworkedMultiplayerENet::create_server(int p_port, int p_max_clients, int p_in_bandwidth, int p_out_bandwidth) {
	// Nothing but `host` is set before the last check that can fail, so a failed call leaves the
	// instance inactive and it can be tried again.
	FAIL_IF_V(active, ERR_ALREADY_IN_USE, "The multiplayer instance is already active.");
	FAIL_IF_V(p_port < 0 || p_port > 65535, ERR_INVALID_PARAMETER, "The port number must be set between 0 and 65535 (inclusive).");
	// The protocol numbers its peers with 12 bits.
	FAIL_IF_V(p_max_clients < 1 || p_max_clients > 4095, ERR_INVALID_PARAMETER,
			"The number of clients must be set between 1 and 4095 (inclusive).");
	FAIL_IF_V(p_in_bandwidth < 0, ERR_INVALID_PARAMETER,
			"The incoming bandwidth limit must be greater than or equal to 0 (0 disables the limit).");
	FAIL_IF_V(p_out_bandwidth < 0, ERR_INVALID_PARAMETER,
			"The outgoing bandwidth limit must be greater than or equal to 0 (0 disables the limit).");
	// A server must show a certificate and prove it with its key, so both have to be there before
	// a host is made.
	FAIL_IF_V(dtls_enabled && (dtls_key.is_null() || dtls_cert.is_null()), ERR_INVALID_PARAMETER);
	host = ENetSockets::create_host(bind_ip, p_port, p_max_clients, channel_count, p_in_bandwidth, p_out_bandwidth);
	FAIL_IF_V(!host, ERR_CANT_CREATE, "Couldn't create an ENet multiplayer server.");
	if (dtls_enabled) {
		ENetSockets::make_dtls_server(host, dtls_key, dtls_cert);
	}
	ENetSockets::refuse_new_connections(host, refuse_connections);
	_set_callbacks();
	active = true;
	server = true;
	refuse_connections = false;
	unique_id = TARGET_PEER_SERVER;
	connection_status = CONNECTION_CONNECTED;
	return OK;
}

Error NetworkedMultiplayerENet::create_client(
		const String &p_address, int p_port, int p_in_bandwidth, int p_out_bandwidth, int p_client_port) {
	FAIL_IF_V(active, ERR_ALREADY_IN_USE, "The multiplayer instance is already active.");
	FAIL_IF_V(p_port < 0 || p_port > 65535, ERR_INVALID_PARAMETER, "The server port number must be set between 0 and 65535 (inclusive).");
	FAIL_IF_V(p_client_port < 0 || p_client_port > 65535, ERR_INVALID_PARAMETER,
			"The client port number must be set between 0 and 65535 (inclusive).");
	FAIL_IF_V(p_in_bandwidth < 0, ERR_INVALID_PARAMETER,
			"The incoming bandwidth limit must be greater than or equal to 0 (0 disables the limit).");
	FAIL_IF_V(p_out_bandwidth < 0, ERR_INVALID_PARAMETER,
			"The outgoing bandwidth limit must be greater than or equal to 0 (0 disables the limit).");
	const IP_Address ip = p_address.is_valid_ip_address() ? IP_Address(p_address) : IP::get_singleton()->resolve_hostname(p_address);
	FAIL_IF_V(!ip.is_valid(), ERR_CANT_RESOLVE, "Couldn't resolve the server IP address or domain name.");
	// The one peer slot is for the server. A client port of 0 becomes -1, which leaves the choice
	// of the port open.
	host = ENetSockets::create_host(bind_ip, p_client_port ? p_client_port : -1, 1, channel_count, p_in_bandwidth, p_out_bandwidth);
	FAIL_IF_V(!host, ERR_CANT_CREATE, "Couldn't create the ENet client host.");
	if (dtls_enabled) {
		ENetSockets::make_dtls_client(host, dtls_cert, dtls_verify, p_address);
	}
	ENetSockets::refuse_new_connections(host, refuse_connections);
	_set_callbacks();

	// The number travels as the data of the connection request, and the server reads it in
	// `_process_connect` to learn this client's id.
	unique_id = _gen_unique_id();
	// The address has to come from this host, as the number that stands for an address other than
	// IPv4 has a meaning only for its socket.
	const ENetAddress address = ENetSockets::get_enet_address(host, ip, p_port);
	ENetPeer *peer = enet_host_connect(host, &address, channel_count, unique_id);
	// Without a connection the host is of no use. It is destroyed here because `active` is still
	// false, so `close_connection` would refuse to do it.
	if (!peer) {
		enet_host_destroy(host);
		host = nullptr;
	}
	FAIL_IF_V(!peer, ERR_CANT_CREATE, "Couldn't connect to the ENet multiplayer server.");
	server_peer = peer;
	connection_status = CONNECTION_CONNECTING;
	active = true;
	server = false;
	refuse_connections = false;
	return OK;
}

void NetworkedMultiplayerENet::close_connection(uint32_t p_wait_usec) {
	FAIL_IF(!active, INACTIVE);
	// This ends the life of the buffer that the last `get_packet` handed out.
	_pop_current_packet();
	// Those who are disconnected get nothing more.
	enet_host_flush(host);
	bool peers_disconnected = false;
	// A client also has entries without a connection, for the other clients. Those are passed
	// over.
	for (const auto &[id, peer] : peer_map) {
		if (peer) {
			_set_id(peer, 0);
			enet_peer_disconnect_now(peer, unique_id);
			peers_disconnected = true;
		}
	}
	if (peers_disconnected) {
		enet_host_flush(host);
		// Gives the last datagrams a moment to leave before the socket is closed with the host.
		if (p_wait_usec > 0) {
			OS::get_singleton()->delay_usec(p_wait_usec);
		}
	}
	enet_host_destroy(host);
	host = nullptr;
	server_peer = nullptr;
	// A poll or handler further up the stack sees by this that its host is gone. `active` alone
	// wouldn't tell, since a handler may have opened a new connection by then.
	++session;
	active = false;
	// Both lists own their packets, so these are freed before the lists are cleared.
	for (List<Packet> *packets : { &incoming_packets, &early_packets }) {
		for (const Packet &packet : *packets) {
			enet_packet_destroy(packet.packet);
		}
		packets->clear();
	}
	early_size = 0;
	announced_ids.clear();
	peer_map.clear();
	unique_id = TARGET_PEER_SERVER;
	connection_status = CONNECTION_DISCONNECTED;
	refuse_connections = false;
	has_server_left = false;
	is_crowded = false;
	flush_count = 0;
}

// Mixes clocks, the user's data directory and two memory addresses, multiplying by 33 at each
// step. Two clients can still get the same number; the server then turns the second away.
uint32_t NetworkedMultiplayerENet::_gen_unique_id() const {
	uint32_t hash = 0;
	// 0 means nobody and 1 is the server, so either result is thrown away and drawn again.
	while (hash < 2) {
		hash = 5381 * 33 + uint32_t(OS::get_singleton()->get_ticks_usec());
		hash = hash * 33 + uint32_t(OS::get_singleton()->get_unix_time());
		hash = hash * 33 + uint32_t(OS::get_singleton()->get_user_data_dir().hash64());
		hash = hash * 33 + uint32_t(reinterpret_cast<uintptr_t>(this));
		hash = hash * 33 + uint32_t(reinterpret_cast<uintptr_t>(&hash));
		// Keeps 31 bits, so that the id is positive as an int. A negative target means everyone
		// but that peer, which needs the sign to be free.
		hash &= 0x7fffffff;
	}
	return hash;
}

// Others.

void NetworkedMultiplayerENet::_send_system_message(ENetPeer *p_peer, SystemMessage p_message, int p_id) {
	// Eight bytes, the message and then the id it is about. Reliable, since a client that missed
	// one would have a wrong list of peers from then on.
	ENetPacket *packet = enet_packet_create(nullptr, HEADER_SIZE, ENET_PACKET_FLAG_RELIABLE);
	encode_uint32(p_message, packet->data);
	encode_uint32(p_id, packet->data + 4);
	_send(p_peer, SYSCH_CONFIG, packet);
}

void NetworkedMultiplayerENet::_tell_others(SystemMessage p_message, int p_id) {
	for (const auto &[id, peer] : peer_map) {
		if (id != p_id && peer) {
			_send_system_message(peer, p_message, p_id);
		}
	}
}

void NetworkedMultiplayerENet::disconnect_peer(int p_peer, bool now) {
	FAIL_IF(!active, INACTIVE);
	FAIL_IF(!is_server(), "Can't disconnect a peer when not acting as a server.");
	FAIL_IF(!peer_map.has(p_peer), vformat("Peer ID %d not found in the list of peers.", p_peer));
	ENetPeer *peer = peer_map.find(p_peer)->value();
	// The library first sends what is queued for the peer. The entry stays until the disconnect
	// event arrives, and `_process_disconnect` then does the erasing, telling and signalling.
	if (!now) {
		enet_peer_disconnect_later(peer, 0);
		return;
	}
	// An immediate disconnect drops what is still queued, so that is sent first. It also brings no
	// event on this side, which is why the steps below are done here.
	enet_host_flush(host);
	_set_id(peer, 0);
	enet_peer_disconnect_now(peer, 0);
	peer_map.erase(p_peer);
	if (server_relay) {
		_tell_others(SYSMSG_REMOVE_PEER, p_peer);
	}
	// Comes last, when the map is already right and the others are told, because a handler may
	// close the whole connection.
	emit_signal("peer_disconnected", p_peer);
}

void NetworkedMultiplayerENet::poll() {
	FAIL_IF(!active, INACTIVE);
	// Handlers may let go of the peer.
	const Ref<NetworkedMultiplayerENet> self(this);
	// A buffer from `get_packet` is good only until the next poll, so its content must be used or
	// copied before that.
	_pop_current_packet();
	is_crowded = false;
	flush_count = 0;
	// The server left during an earlier poll while packets were waiting. The caller has had its
	// chance to take them; what remains is freed with the connection.
	if (std::exchange(has_server_left, false)) {
		_leave_server();
		return;
	}
	const uint32_t polled_session = session;
	const uint64_t end = OS::get_singleton()->get_ticks_usec() + MAX_POLL_USEC;
	ENetSockets::begin_poll(host);
	ServiceEvent event;
	// The time is looked at between rounds only, so a round that has begun is finished even if its
	// handlers run past the end.
	while (active && session == polled_session && OS::get_singleton()->get_ticks_usec() < end) {
		// A timeout of 0 means that this doesn't wait. The library hands `event` on to
		// `enet_keep_packets`, which fills its list of packets.
		const int result = enet_host_service(host, &event, 0);
		if (result > 0 && event.type == ENET_EVENT_TYPE_RECEIVE) {
			// The packet that the library returned goes behind those kept during the same call, so
			// that the order of arrival holds. Only the plain event part is copied.
			event.packets.push_back(event);
		}
		// Zero is no event and a negative result is an error. Either ends the poll, unless packets
		// were kept along the way, which are handled first.
		if (result < 1 && event.packets.empty()) {
			return;
		}
		for (const ENetEvent &received : event.packets) {
			if (session != polled_session) {
				// A handler has closed the connection. The packets left in this list belong to no
				// queue yet, so nobody else would free them.
				enet_packet_destroy(received.packet);
			} else if (received.channelID == SYSCH_CONFIG) {
				_process_config(received);
			} else {
				_process_data(received);
			}
		}
		event.packets.clear();
		// Without an event there is only another look to take. After a change of session
		// `event.peer` points into a host that is destroyed, and the loop ends.
		if (result < 1 || session != polled_session) {
			continue;
		}
		if (event.type == ENET_EVENT_TYPE_CONNECT) {
			_process_connect(event);
		} else if (event.type == ENET_EVENT_TYPE_DISCONNECT) {
			_process_disconnect(event);
		}
	}
}

// Comes before each datagram is read. One that disconnects its sender makes the library drop all that it has of him.
int ENET_CALLBACK NetworkedMultiplayerENet::enet_keep_packets(ENetHost *p_host, ENetEvent *p_event) {
	// It begins with the sender's place among the peers, and four flags.
	const size_t place =
			p_host->receivedDataLength < 2 ? p_host->peerCount : (p_host->receivedData[0] & 0xf) << 8 | p_host->receivedData[1];
	// The low four bits of the first byte are the high bits of the place: 0x81 0x02 gives 1 << 8 |
	// 2, which is 258. A datagram under two bytes gets `peerCount` and fails this test, as does a
	// request to connect, which carries 4095.
	if (place < p_host->peerCount) {
		ENetEvent received{ ENET_EVENT_TYPE_RECEIVE, &p_host->peers[place] };
		while ((received.packet = enet_peer_receive(received.peer, &received.channelID))) {
			// The cast holds because `poll` passes a ServiceEvent. Servicing this host with a
			// plain event or null elsewhere would break it.
			static_cast<ServiceEvent *>(p_event)->packets.push_back(received);
		}
	}
	// Zero tells the library to go on and handle the datagram itself.
	return 0;
}

void NetworkedMultiplayerENet::_process_connect(const ENetEvent &event) {
	const uint32_t here = session;
	if (!server) {
		if (event.peer != server_peer) {
			// Nobody else has a business with a client.
			enet_peer_disconnect_now(event.peer, 0);
			return;
		}
		// The connection has its id, its place in the map and its status before any signal, so
		// that handlers can send at once.
		_set_id(event.peer, TARGET_PEER_SERVER);
		peer_map[TARGET_PEER_SERVER] = event.peer;
		connection_status = CONNECTION_CONNECTED;
		emit_signal("peer_connected", int(TARGET_PEER_SERVER));
		// The first handler may have closed the connection, and the second signal would then speak
		// of one that is gone.
		if (session == here) {
			emit_signal("connection_succeeded");
		}
		return;
	}

	const int id = int(event.data);
	// The id is the client's own choice. The lower bound shuts out 0, the server's 1, and values
	// above 0x7fffffff, which turn negative as an int.
	const bool is_id_free = id >= 2 && !peer_map.has(id);
	if (refuse_connections || !is_id_free) {
		enet_peer_disconnect_now(event.peer, 0);
		const PeerReports about_peer;
		// Only a bad or taken id is reported. Turning somebody away because connections are
		// refused is ordinary.
		FAIL_IF(!refuse_connections && !is_id_free);
		return;
	}
	_set_id(event.peer, id);
	peer_map[id] = event.peer;
	emit_signal("peer_connected", id);
	if (session != here || !server_relay) {
		return;
	}
	// Looked up again, since a handler of the signal may have disconnected the newcomer. Then
	// nobody is told of it.
	const auto *joined = peer_map.find(id);
	for (const auto &[other, peer] : peer_map) {
		if (joined && other != id) {
			// With 5 and 7 present and 9 joining, 9 hears of 5 and of 7, and each of them hears of
			// 9.
			_send_system_message(joined->value(), SYSMSG_ADD_PEER, other);
			_send_system_message(peer, SYSMSG_ADD_PEER, id);
		}
	}
}

void NetworkedMultiplayerENet::_process_disconnect(const ENetEvent &event) {
	const int id = _get_id(event.peer);
	if (id == 0) {
		// A connection without a number never came about.
		if (!server && event.peer == server_peer) {
			emit_signal("connection_failed");
		}
		return;
	}
	_set_id(event.peer, 0);
	if (!server) {
		// Its last packets come first.
		if (incoming_packets.empty()) {
			_leave_server();
		} else {
			// The connection is gone, but the instance stays active so that `get_packet` can still
			// hand out what is queued. The next poll finishes this.
			has_server_left = true;
		}
		return;
	}
	peer_map.erase(id);
	if (server_relay) {
		_tell_others(SYSMSG_REMOVE_PEER, id);
	}
	emit_signal("peer_disconnected", id);
}

// The signal goes out while the instance is still active. A handler may close it or connect anew,
// and a new connection must not be closed here.
void NetworkedMultiplayerENet::_leave_server() {
	const uint32_t here = session;
	emit_signal("server_disconnected");
	if (active && session == here) {
		close_connection();
	}
}

void NetworkedMultiplayerENet::_process_config(const ENetEvent &event) {
	const bool is_message = event.packet->dataLength >= HEADER_SIZE;
	const uint32_t message = is_message ? decode_uint32(event.packet->data) : 0;
	const int id = is_message ? int(decode_uint32(event.packet->data + 4)) : 0;
	// Both numbers have been copied out, so the packet can go before any return or signal below.
	enet_packet_destroy(event.packet);
	if (!is_message || server) {
		const PeerReports about_peer;
		FAIL_IF(!is_message);
		// Only the server sends these.
		FAIL_IF(server);
	}
	// The server's entry comes from `_process_connect` and holds the real connection. An
	// announcement would replace it with null, and a removal would erase it.
	if (id == TARGET_PEER_SERVER) {
		return;
	}
	if (message == SYSMSG_ADD_PEER) {
		// Null, because a client has no connection to the others and reaches them through the
		// server.
		peer_map[id] = nullptr;
		announced_ids.insert(id);
		// Moved before the signal, so that a handler already finds the newcomer's packets in the
		// queue.
		_take_early_packets(id);
		emit_signal("peer_connected", id);
	} else if (message == SYSMSG_REMOVE_PEER) {
		// The id stays in `announced_ids`, so a packet that arrives after this is still delivered
		// and not held back for an announcement.
		peer_map.erase(id);
		emit_signal("peer_disconnected", id);
	}
}

// Packets.

// The library owns the packet afterwards, whatever comes of it.
bool NetworkedMultiplayerENet::_send(ENetPeer *p_peer, int p_channel, ENetPacket *p_packet) {
	// On success the library takes the packet over. On failure, for example when the peer is no
	// longer connected, it is still ours and is freed below.
	if (enet_peer_send(p_peer, p_channel, p_packet) == 0) {
		return true;
	}
	enet_packet_destroy(p_packet);
	return false;
}

// One packet for all of them, which the library frees with the last.
void NetworkedMultiplayerENet::_send_to_others(int p_channel, ENetPacket *p_packet, int64_t p_except, int64_t p_and_except) {
	// The exceptions are 64 bits wide so that the negated lowest int fits. An exception of 0
	// leaves out nobody, as no id is 0.
	for (const auto &[id, peer] : peer_map) {
		if (id != p_except && id != p_and_except && peer) {
			enet_peer_send(peer, p_channel, p_packet);
		}
	}
	// Each send that succeeds raises the count. At zero nobody took the packet, so the library
	// will never free it.
	if (p_packet->referenceCount == 0) {
		enet_packet_destroy(p_packet);
	}
}

// Counts the packet's own structure too, so that a great many tiny packets also use up the limit.
static int64_t _get_size(const ENetPacket *p_packet) { return int64_t(sizeof(ENetPacket) + p_packet->dataLength); }

// Takes over the packet: each way out queues it, sends it on or destroys it. On a server one
// packet may be both relayed and kept.
void NetworkedMultiplayerENet::_process_data(const ENetEvent &event) {
	const PeerReports about_peer;
	ENetPacket *packet = event.packet;
	const bool is_whole = event.channelID < channel_count && packet->dataLength >= HEADER_SIZE;
	const uint32_t source = is_whole ? decode_uint32(packet->data) : 0;
	const int target = is_whole ? int(decode_uint32(packet->data + 4)) : 0;
	// A server knows the sender by the connection and drops a packet whose header says otherwise,
	// so a client can't speak for another. A client has to go by the header, as everything reaches
	// it through the server.
	const int sender = server ? _get_id(event.peer) : int(source);
	if (!is_whole || int(source) != sender) {
		enet_packet_destroy(packet);
		FAIL_IF(!is_whole);
		FAIL_IF(int(source) != sender);
	}
	// Target 0 is everyone and a negative one is everyone but that peer. From sender 5 with target
	// -7, all clients but 5 and 7 get it.
	if (server && server_relay && target <= 0) {
		const uint32_t flags = packet->flags & (ENET_PACKET_FLAG_RELIABLE | ENET_PACKET_FLAG_UNSEQUENCED);
		// A copy, since the original may go into the server's own queue below. The header is kept,
		// so receivers still see who sent it.
		_send_to_others(event.channelID, enet_packet_create(packet->data, packet->dataLength, flags), sender, -int64_t(target));
	}
	// The sender's announcement travels on another channel and may come later. Once the limit
	// would be passed, the packet goes straight to the queue below, ahead of the announcement.
	if (!server && sender != TARGET_PEER_SERVER && !announced_ids.has(sender) && early_size + _get_size(packet) <= MAX_EARLY_SIZE) {
		early_packets.push_back({ packet, sender, event.channelID });
		early_size += _get_size(packet);
		return;
	}
	// A client keeps whatever it gets. A server keeps what is meant for it, for everyone, or for
	// everyone but some client; -1 is everyone but the server.
	if (!server || target == TARGET_PEER_SERVER || (target <= 0 && target != -TARGET_PEER_SERVER)) {
		incoming_packets.push_back({ packet, sender, event.channelID });
		return;
	}
	// On a server the only target of 0 or less that gets here is -1, which has been relayed above
	// if relaying is on.
	if (!server_relay || target <= 0) {
		enet_packet_destroy(packet);
		return;
	}
	const auto *receiver = peer_map.find(target);
	if (receiver) {
		// One client is meant. The packet itself is passed on with its header and flags, so no
		// copy is needed.
		_send(receiver->value(), event.channelID, packet);
	} else {
		enet_packet_destroy(packet);
		FAIL_IF(!peer_map.has(target));
	}
}

void NetworkedMultiplayerENet::_take_early_packets(int p_from) {
	// Walks from the front so that the sender's packets keep their order. The next element is
	// fetched first because erasing frees the current one.
	for (auto *E = early_packets.front(); E;) {
		auto *next = E->next();
		if (E->get().from == p_from) {
			early_size -= _get_size(E->get().packet);
			incoming_packets.push_back(E->get());
			early_packets.erase(E);
		}
		E = next;
	}
}

Error NetworkedMultiplayerENet::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(!active, ERR_UNCONFIGURED, INACTIVE);
	FAIL_IF_V(connection_status != CONNECTION_CONNECTED, ERR_UNCONFIGURED,
			"The multiplayer instance isn't currently connected to any server or client.");
	int channel = SYSCH_RELIABLE;
	uint32_t flags = 0;
	switch (transfer_mode) {
		case TRANSFER_MODE_UNRELIABLE:
			// With no flag the library drops late packets and so keeps the order. Unsequenced ones
			// are delivered as they come.
			flags = always_ordered ? 0 : ENET_PACKET_FLAG_UNSEQUENCED;
			channel = SYSCH_UNRELIABLE;
			break;
		case TRANSFER_MODE_UNRELIABLE_ORDERED: channel = SYSCH_UNRELIABLE; break;
		case TRANSFER_MODE_RELIABLE: flags = ENET_PACKET_FLAG_RELIABLE; break;
	}
	// Replaces the channel but not the flags of the mode. Channel 0 can't be chosen, as it carries
	// the news about peers, and -1 leaves the mode's own.
	if (transfer_channel > SYSCH_CONFIG) {
		channel = transfer_channel;
	}
	ENetPeer *receiver = server_peer;
	if (target_peer != 0) {
		// Widened before the sign is dropped, as the lowest int has no positive counterpart in 32
		// bits. Its 2147483648 fails the range test and is refused as an unknown peer.
		const int64_t named = std::abs(int64_t(target_peer));
		const auto *E = named <= INT32_MAX ? peer_map.find(int(named)) : nullptr;
		FAIL_IF_V(!E, ERR_INVALID_PARAMETER, vformat("Invalid target peer: %d", target_peer));
		// On a client the lookup only checks that the target is known. The receiver stays the
		// server, which reads the target from the header.
		if (server) {
			receiver = E->value();
		}
	}

	ENetPacket *packet = enet_packet_create(nullptr, p_buffer_size + HEADER_SIZE, flags);
	FAIL_NULL_V(packet, ERR_OUT_OF_MEMORY);
	// From client 5 to client 7 the packet is 5, 7 and then the payload. `_process_data` on the
	// other side reads them in this order.
	encode_uint32(unique_id, packet->data);
	encode_uint32(target_peer, packet->data + 4);
	memcpy(packet->data + HEADER_SIZE, p_buffer, p_buffer_size);
	bool is_sent = true;
	if (server && target_peer == 0) {
		enet_host_broadcast(host, channel, packet);
	} else if (server && target_peer < 0) {
		_send_to_others(channel, packet, -int64_t(target_peer), 0);
	} else {
		// Clients send all to the server, which knows what to do with it.
		is_sent = _send(receiver, channel, packet);
	}
	_flush();
	// Tells whether the library took a packet for a single receiver. Sending to many gives OK even
	// if nobody was there to get it.
	return is_sent ? OK : FAILED;
}

// A flush walks through all that waits. What is left waits for answers, which come with the next poll.
void NetworkedMultiplayerENet::_flush() {
	if (is_crowded) {
		return;
	}
	enet_host_flush(host);
	// The first 31 flushes after a poll return here. From the 32nd on the queues are looked at,
	// and if one still holds something, later packets wait until the next poll.
	if (++flush_count < HASTY_PACKETS) {
		return;
	}
	for (const auto &[id, peer] : peer_map) {
		is_crowded = is_crowded || (peer && !enet_list_empty(&peer->outgoingCommands));
	}
}

void NetworkedMultiplayerENet::_pop_current_packet() {
	if (current_packet.packet) {
		enet_packet_destroy(current_packet.packet);
		// Emptied so that the same packet isn't destroyed again by the next call.
		current_packet = Packet();
	}
}

Error NetworkedMultiplayerENet::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	FAIL_IF_V(incoming_packets.size() == 0, ERR_UNAVAILABLE, "No incoming packets available.");
	// Comes after the check, so a call on an empty queue leaves the previous buffer valid.
	_pop_current_packet();
	current_packet = incoming_packets.front()->get();
	incoming_packets.pop_front();
	*r_buffer = current_packet.packet->data + HEADER_SIZE;
	// Can't be negative, because `_process_data` queues no packet that is shorter than its header.
	r_buffer_size = current_packet.packet->dataLength - HEADER_SIZE;
	return OK;
}

// Tells of the packet that `get_packet` would hand out next, so ask before taking it. The 1
// returned on failure is also the server's id; check the packet count first.
int NetworkedMultiplayerENet::get_packet_peer() const {
	FAIL_IF_V(!active, 1, INACTIVE);
	FAIL_IF_V(incoming_packets.size() == 0, 1);
	return incoming_packets.front()->get().from;
}

int NetworkedMultiplayerENet::get_packet_channel() const {
	FAIL_IF_V(!active, -1, INACTIVE);
	FAIL_IF_V(incoming_packets.size() == 0, -1);
	return incoming_packets.front()->get().channel;
}

// Works from `get_packet` until the next poll, which lets go of the packet.
int NetworkedMultiplayerENet::get_last_packet_channel() const {
	FAIL_IF_V(!active, -1, INACTIVE);
	FAIL_IF_V(!current_packet.packet, -1);
	return current_packet.channel;
}

// Compression: the library calls these for each datagram.

void NetworkedMultiplayerENet::_set_callbacks() {
	// Belongs to the host, so it has to be set again for each new one. Without it a datagram that
	// disconnects its sender would take his unread packets along.
	host->intercept = enet_keep_packets;
	switch (compression_mode) {
		case COMPRESS_NONE: enet_host_compress(host, nullptr); break;
		case COMPRESS_RANGE_CODER: enet_host_compress_with_range_coder(host); break;
		case COMPRESS_FASTLZ:
		case COMPRESS_ZLIB:
		// These three share the callbacks, which look up the mode for each datagram. Both ends
		// must use the same one, since the receiver unpacks with its own setting.
		case COMPRESS_ZSTD: enet_host_compress(host, &enet_compressor); break;
	}
}

static bool get_codec(NetworkedMultiplayerENet::CompressionMode p_mode, Compression::Mode &r_codec) {
	switch (p_mode) {
		case NetworkedMultiplayerENet::COMPRESS_FASTLZ: r_codec = Compression::MODE_FASTLZ; return true;
		case NetworkedMultiplayerENet::COMPRESS_ZLIB: r_codec = Compression::MODE_DEFLATE; return true;
		case NetworkedMultiplayerENet::COMPRESS_ZSTD: r_codec = Compression::MODE_ZSTD; return true;
		default: return false;
	}
}

// Joins the pieces of a datagram in one buffer and packs them. A result of 0 makes the library
// send the datagram as it is.
size_t NetworkedMultiplayerENet::enet_compress(void *p_context, const ENetBuffer *p_in_buffers, size_t p_in_buffer_count, size_t p_in_limit,
		enet_uint8 *p_out_data, size_t p_out_limit) {
	NetworkedMultiplayerENet *peer = static_cast<NetworkedMultiplayerENet *>(p_context);
	Vector<uint8_t> &source = peer->src_compressor_mem;
	// The two work buffers only grow and are kept, so that not every datagram needs new memory.
	if (size_t(source.size()) < p_in_limit) {
		source.resize(p_in_limit);
	}
	size_t size = 0;
	for (size_t i = 0; i < p_in_buffer_count && size < p_in_limit; ++i) {
		const size_t part = MIN(p_in_buffers[i].dataLength, p_in_limit - size);
		memcpy(source.ptrw() + size, p_in_buffers[i].data, part);
		size += part;
	}
	Compression::Mode mode;
	if (!get_codec(peer->compression_mode, mode)) {
		FAIL_NOW_V(0, vformat("Invalid ENet compression mode: %d", int(peer->compression_mode)));
	}
	Vector<uint8_t> &packed = peer->dst_compressor_mem;
	// The worst case can be larger than the library's own buffer. Packing therefore goes to a work
	// buffer, and the result is copied only if it fits.
	const int needed = Compression::get_max_compressed_buffer_size(size, mode);
	if (packed.size() < needed) {
		packed.resize(needed);
	}
	const int result = Compression::compress(packed.ptrw(), source.ptr(), size, mode);
	if (result < 0 || size_t(result) > p_out_limit) {
		return 0;
	}
	memcpy(p_out_data, packed.ptr(), result);
	return result;
}

size_t NetworkedMultiplayerENet::enet_decompress(
		void *p_context, const enet_uint8 *p_in_data, size_t p_in_limit, enet_uint8 *p_out_data, size_t p_out_limit) {
	Compression::Mode mode;
	if (!get_codec(static_cast<NetworkedMultiplayerENet *>(p_context)->compression_mode, mode)) {
		return 0;
	}
	// Failure is negative and would become a huge size when turned into `size_t`. As 0 it makes
	// the library drop the datagram.
	return MAX(Compression::decompress(p_out_data, p_out_limit, p_in_data, p_in_limit, mode), 0);
}
