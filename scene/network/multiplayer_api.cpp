/*
 * Carries remote calls, remote property sets and raw bytes between network peers, naming nodes by
 * their path from a root node. Outgoing calls go from rpcp or rsetp through _send_rpc, which
 * builds the packet, to _put_rpc, which fills in the target for its receivers; poll takes incoming
 * packets and _process_packet hands them on by their first byte. A path is first sent in full
 * while its short id is announced, and once a peer has confirmed the id, the id alone is sent.
 * Both path caches and the list of connected peers belong to one session and are emptied together
 * when another begins. Signal handlers and called methods may come back into this object or
 * replace its peer, so state is looked up again after such calls.
 */
#include "scene/network/multiplayer_api.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"
#include "core/script/script_language.h"
#include "core/variant/argument_pointers.h"
#include "scene/tree/node.h"

// The target field of a call or set: a path's id, or the flag and where the path stands.
static constexpr int TARGET_OFFSET = 1;
// The method's or property's name, or the path that is announced.
static constexpr int NAME_OFFSET = 5;

// A text ends with a zero byte, or with the packet.
static int _get_text_length(const uint8_t *p_packet, int p_packet_len, int p_offset) {
	// The offset must not lie beyond the packet, as a negative remainder would turn into a huge
	// limit for strnlen. An offset equal to the packet's length gives 0, and a text without a zero
	// byte gives all that is left.
	return int(strnlen(reinterpret_cast<const char *>(p_packet + p_offset), p_packet_len - p_offset));
}

static String _read_text(const uint8_t *p_packet, int p_packet_len, int p_offset) {
	const int length = _get_text_length(p_packet, p_packet_len, p_offset);
	return length > 0 ? String::utf8(reinterpret_cast<const char *>(p_packet + p_offset), length) : String();
}

// The bytes must not lie in the packet itself, because the resize may move its memory before they
// are copied.
static void _append(LocalVector<uint8_t> &r_packet, const void *p_bytes, int p_size) {
	const uint32_t offset = r_packet.size();
	r_packet.resize(offset + p_size);
	std::copy_n(static_cast<const uint8_t *>(p_bytes), p_size, r_packet.ptr() + offset);
}

// The zero byte marks where _get_text_length stops, so "hit" takes four bytes.
static void _append_text(LocalVector<uint8_t> &r_packet, const String &p_text) {
	const CharString utf8 = p_text.utf8();
	_append(r_packet, utf8.get_data(), utf8.length());
	r_packet.push_back(0);
}

// Appends the encoded value, leaving what is already in the packet. After an error the packet may
// have grown by bytes that mean nothing, so the caller has to drop it.
static Error _append_variant(LocalVector<uint8_t> &r_packet, const Variant &p_value, bool p_full_objects) {
	// The getters of a whole object may answer differently each time: that takes a buffer which grows.
	if (p_full_objects) {
		Vector<uint8_t> bytes;
		const Error err = encode_variant(p_value, bytes, true);
		if (err == OK) {
			_append(r_packet, bytes.ptr(), bytes.size());
		}
		return err;
	}
	// Without a buffer the encoder just reports the size it needs. The second pass then writes
	// straight into the packet, with no buffer in between.
	int size = 0;
	const Error err = encode_variant(p_value, nullptr, size);
	if (err != OK) {
		return err;
	}
	const uint32_t offset = r_packet.size();
	r_packet.resize(offset + size);
	return encode_variant(p_value, r_packet.ptr() + offset, size);
}

// "All but this peer", and back.
static int _opposite(int p_id) { return int(0u - uint32_t(p_id)); }

// Target and mode are settings that stay on the peer, so they are set anew right before each
// packet. The size is separate from the packet because _put_rpc leaves the path at the end out for
// peers that know its id.
static Error _put(NetworkedMultiplayerPeer *p_peer, int p_to, NetworkedMultiplayerPeer::TransferMode p_mode,
		const LocalVector<uint8_t> &p_packet, int p_size) {
	p_peer->set_target_peer(p_to);
	p_peer->set_transfer_mode(p_mode);
	return p_peer->put_packet(p_packet.ptr(), p_size);
}

// Connections.

void MultiplayerAPI::set_root_node(Node *p_node) { root_node_id = p_node ? p_node->get_instance_id() : 0; }

// The root is kept as an id and looked up on each use, so a root that has been freed gives null
// and not a dangling pointer.
Node *MultiplayerAPI::get_root_node() const { return root_node_id ? Object::cast_to<Node>(ObjectDB::get_instance(root_node_id)) : nullptr; }

// Null takes the current peer away. A peer that is already disconnected is refused before anything
// changes, so the old one stays in use.
void MultiplayerAPI::set_network_peer(const Ref<NetworkedMultiplayerPeer> &p_peer) {
	if (p_peer == network_peer) {
		return;
	}
	FAIL_IF(p_peer.is_valid() && p_peer->get_connection_status() == NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED,
			"Supplied NetworkedMultiplayerPeer must be connecting or connected.");

	// These methods are connected by name, so each must also be registered under the same name in
	// _bind_methods.
	static constexpr const char *slots[][2] = {
		{ "peer_connected", "_add_peer" },
		{ "peer_disconnected", "_del_peer" },
		{ "connection_succeeded", "_connected_to_server" },
		{ "connection_failed", "_connection_failed" },
		{ "server_disconnected", "_server_disconnected" },
	};
	// The old peer is cut off before the state is cleared, so that its later signals can't add
	// peers to the new connection.
	if (network_peer.is_valid()) {
		for (const auto &[signal, method] : slots) {
			network_peer->disconnect(signal, this, method);
		}
		clear();
	}
	network_peer = p_peer;
	if (network_peer.is_valid()) {
		// Noting the session here keeps the next _begin_session from clearing everything again, as
		// long as the peer stays in that session.
		session = network_peer->get_session();
		for (const auto &[signal, method] : slots) {
			network_peer->connect(signal, this, method);
		}
	}
}

// The ids and both caches have to go together: if next_path_id went back to 1 while old entries
// stayed, one id could stand for two paths. The peer itself and the profiling data are left alone.
void MultiplayerAPI::clear() {
	connected_peer_ids.clear();
	received_paths.clear();
	sent_paths.clear();
	send_buffer.reset();
	next_path_id = 1;
}

// Drops what was agreed in an earlier session when the same peer object has started another. Both
// poll and _add_peer call it, so whichever comes first does the clearing and the other finds
// nothing to do.
void MultiplayerAPI::_begin_session() {
	if (network_peer.is_valid() && session != network_peer->get_session()) {
		clear();
		session = network_peer->get_session();
	}
}

void MultiplayerAPI::_forget_peer(int p_id) {
	connected_peer_ids.erase(p_id);
	// The received paths are stamped and not erased, as packets sent before the peer left may
	// still arrive and refer to them by id. _forget_received_paths removes them later.
	if (auto *E = received_paths.find(p_id)) {
		E->value().left_msec = OS::get_singleton()->get_ticks_msec();
	}
	// Without this, a peer that joins later under the same id would be sent path ids that it has
	// never heard of.
	for (auto &[path, cache] : sent_paths) {
		cache.peer_confirmed.erase(p_id);
	}
}

// The session is checked first, since clearing afterwards would remove the new peer again. The
// signal comes last, so a handler can already send calls to the peer.
void MultiplayerAPI::_add_peer(int p_id) {
	_begin_session();
	_forget_peer(p_id);
	connected_peer_ids.insert(p_id);
	// Starts with an empty cache in place of one that an earlier peer with this id may have left
	// behind, including its time of leaving and its used-up size.
	received_paths.insert(p_id, PathGetCache());
	emit_signal("network_peer_connected", p_id);
}

void MultiplayerAPI::_del_peer(int p_id) {
	// By the time handlers hear of it, the peer is no longer a target, so a broadcast sent from a
	// handler leaves it out.
	_forget_peer(p_id);
	emit_signal("network_peer_disconnected", p_id);
}

void MultiplayerAPI::_connection_failed() {
	// With no session noted, the next live one counts as new, and _begin_session clears the caches
	// of this one.
	session.reset();
	emit_signal("connection_failed");
}

void MultiplayerAPI::_server_disconnected() {
	session.reset();
	emit_signal("server_disconnected");
}

int MultiplayerAPI::get_network_unique_id() const {
	FAIL_IF_V(!network_peer.is_valid(), 0, "No network peer is assigned. Unable to get unique network ID.");
	return network_peer->get_unique_id();
}

bool MultiplayerAPI::is_network_server() const {
	FAIL_IF_V(!network_peer.is_valid(), false, "No network peer is assigned. I can't be a server.");
	return network_peer->is_server();
}

Vector<int> MultiplayerAPI::get_network_connected_peers() const {
	FAIL_IF_V(!network_peer.is_valid(), Vector<int>(), "No network peer is assigned. Assume no peers are connected.");
	Vector<int> ids;
	for (const int id : connected_peer_ids) {
		ids.push_back(id);
	}
	return ids;
}

void MultiplayerAPI::set_refuse_new_network_connections(bool p_refuse) {
	FAIL_IF(!network_peer.is_valid(), "No network peer is assigned. Unable to set 'refuse_new_connections'.");
	network_peer->set_refuse_new_connections(p_refuse);
}

bool MultiplayerAPI::is_refusing_new_network_connections() const {
	FAIL_IF_V(!network_peer.is_valid(), false, "No network peer is assigned. Unable to get 'refuse_new_connections'.");
	return network_peer->is_refusing_new_connections();
}

// Receiving.

void MultiplayerAPI::poll() {
	// Handlers may let go of the peer, and of this object.
	Ref<NetworkedMultiplayerPeer> peer = network_peer;
	if (peer.is_null()) {
		return;
	}
	// Packets that still wait in a disconnected peer are not read. Dropping the session makes a
	// reconnect start with empty caches.
	if (peer->get_connection_status() == NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED) {
		session.reset();
		return;
	}
	_begin_session();
	const Ref<MultiplayerAPI> self(this);
	peer->poll();

	// The member is tested again for each packet, because a handler run by the last one may have
	// removed or exchanged the peer.
	while (network_peer.is_valid() && network_peer->get_available_packet_count() > 0) {
		// Holding the peer here keeps it alive, and with it the packet's memory, even if a handler
		// drops the member while the packet is being processed.
		peer = network_peer;
		// Of the packet that comes next, so it has to be asked first.
		const int sender = peer->get_packet_peer();
		const uint8_t *packet;
		int len;
		if (peer->get_packet(&packet, len) != OK) {
			PRINT_ERROR("Error getting packet!");
			break;
		}
		// The peer was exchanged while the packet was fetched. The packet belongs to the old
		// connection and is dropped, and the loop goes on with the new peer.
		if (network_peer != peer) {
			continue;
		}
		// The earlier sender is put back afterwards, because a called method may poll again. If a
		// call from peer 5 leads to one from peer 7, the sender is 5 again once the inner one is
		// done.
		const int outer_sender = std::exchange(current_sender_id, sender);
		_process_packet(sender, packet, len);
		current_sender_id = outer_sender;
	}
	_forget_received_paths();
}

void MultiplayerAPI::_forget_received_paths() {
	// Each connected peer has an entry in received_paths, so when there are no more entries than
	// peers, nobody who has left is among them and the walk can be skipped.
	if (received_paths.size() <= connected_peer_ids.size()) {
		return;
	}
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	for (auto *E = received_paths.front(); E;) {
		// Taken before the erase, which would leave the entry unusable for finding its neighbour.
		auto *next = E->next();
		// Entries of peers that have left stay for LAST_PACKETS_MSEC, so that late packets can
		// still be resolved.
		if (!connected_peer_ids.has(E->key()) && now - E->value().left_msec > LAST_PACKETS_MSEC) {
			received_paths.erase(E);
		}
		E = next;
	}
}

// Checks what all packets share, then dispatches by the first byte. The packet's memory belongs to
// the peer and holds just until the peer is used again.
void MultiplayerAPI::_process_packet(int p_from, const uint8_t *p_packet, int p_packet_len) {
	const PeerReports about_peer;
	FAIL_IF(!get_root_node(),
			"Multiplayer root node was not initialized. If you are using custom multiplayer, remember to set the root node via "
			"MultiplayerAPI.set_root_node before using it.");
	FAIL_IF(p_packet_len < 1, "Invalid packet received. Size too small.");
	if (profiling_active) {
		_record_packet(incoming_frames, incoming_cursor, p_packet_len);
	}

	const uint8_t kind = p_packet[0];
	switch (kind) {
		case PACKET_REMOTE_CALL:
		case PACKET_REMOTE_SET: {
			// One byte for the kind, four for the target and at least the zero byte that ends the
			// name.
			FAIL_IF(p_packet_len < 6, "Invalid packet received. Size too small.");
			Node *node = _process_get_node(p_from, p_packet, p_packet_len);
			FAIL_IF(!node, "Invalid packet received. Requested node was not found.");
			// The index of the name's zero byte. For "hit" the text is at 5 to 7, so this is 8 and
			// the payload starts at 9. Without a zero byte it equals the packet's length, and the
			// packet is refused.
			const int len_end = NAME_OFFSET + _get_text_length(p_packet, p_packet_len, NAME_OFFSET);
			FAIL_IF(len_end >= p_packet_len, "Invalid packet received. Size too small.");
			const StringName name = _read_text(p_packet, p_packet_len, NAME_OFFSET);
			// The setters of a whole object may use the peer, whose packet is gone then.
			LocalVector<uint8_t> kept;
			// Node and name have been read by now, so just the payload still depends on these
			// bytes. The copy lives until the call or set has returned.
			if (_are_objects_allowed()) {
				_append(kept, p_packet, p_packet_len);
				p_packet = kept.ptr();
			}
			if (kind == PACKET_REMOTE_CALL) {
				_process_rpc(node, name, p_from, p_packet, p_packet_len, len_end + 1);
			} else {
				_process_rset(node, name, p_from, p_packet, p_packet_len, len_end + 1);
			}
		} break;
		case PACKET_SIMPLIFY_PATH: _process_simplify_path(p_from, p_packet, p_packet_len); break;
		case PACKET_CONFIRM_PATH: _process_confirm_path(p_from, p_packet, p_packet_len); break;
		case PACKET_RAW: _process_raw(p_from, p_packet, p_packet_len); break;
		// A kind that is not known here is ignored without an error.
		default: break;
	}
}

// Paths may lead out of the branch that the peers were given, to nodes that belong to others.
Node *MultiplayerAPI::_find_node(const NodePath &p_path) const {
	// The root is used without a test, because _process_packet has already refused packets that
	// come while there is none.
	const Node *root = get_root_node();
	Node *node = root->get_node(p_path);
	// Accepts the root, what is below it, and nodes elsewhere that use this same multiplayer
	// object. A path such as "../Other" may well lead to a node, but it gives null unless that
	// node uses this object.
	return node && (node == root || root->is_a_parent_of(node) || node->get_multiplayer().ptr() == this) ? node : nullptr;
}

// The target field has two forms. With the flag, its other bits say where in the packet the full
// path starts, so flag | 20 means that the path's text is at byte 20. Without it, the field is an
// id that the sender has announced before.
Node *MultiplayerAPI::_process_get_node(int p_from, const uint8_t *p_packet, int p_packet_len) {
	const uint32_t target = decode_uint32(p_packet + TARGET_OFFSET);
	if (target & FULL_PATH_FLAG) {
		const int ofs = int(target & ~FULL_PATH_FLAG);
		FAIL_IF_V(ofs >= p_packet_len, nullptr, "Invalid packet received. Size smaller than declared.");
		const NodePath path = _read_text(p_packet, p_packet_len, ofs);
		Node *node = _find_node(path);
		if (!node) {
			PRINT_ERROR("Failed to get path from RPC: " + String(path) + ".");
		}
		return node;
	}

	// Ids are counted by the sender, so they are looked up per peer: id 3 from two peers may stand
	// for two different paths.
	const auto *E = received_paths.find(p_from);
	FAIL_IF_V(!E, nullptr, "Invalid packet received. Requests invalid peer cache.");
	const auto *F = E->value().nodes.find(int(target));
	FAIL_IF_V(!F, nullptr, "Invalid packet received. Unabled to find requested cached node.");
	Node *node = _find_node(F->value());
	if (!node) {
		PRINT_ERROR("Failed to get cached path from RPC: " + String(F->value()) + ".");
	}
	return node;
}

void MultiplayerAPI::_process_simplify_path(int p_from, const uint8_t *p_packet, int p_packet_len) {
	// One byte for the kind and four for the id.
	FAIL_IF(p_packet_len < 5, "Invalid packet received. Size too small.");
	const int id = int(decode_uint32(p_packet + TARGET_OFFSET));
	const NodePath path = _read_text(p_packet, p_packet_len, NAME_OFFSET);
	// Adds an entry if the sender has none.
	PathGetCache &cache = received_paths[p_from];
	// What an entry takes beside its text.
	constexpr int ENTRY_SIZE = 64;
	// Each announcement counts, even a repeated one, and the sum is not lowered while the entry
	// lives. A path of 30 plain letters makes a packet of 36 bytes and so counts as 100.
	cache.size += p_packet_len + ENTRY_SIZE;
	// Beyond the limit the path is neither stored nor confirmed. The sender then keeps sending the
	// full path, so its calls still arrive.
	if (cache.size > MAX_RECEIVED_PATHS_SIZE) {
		return;
	}
	cache.nodes.insert(id, path);
	// The path is still stored for the last packets of a peer that has left, but there is nobody
	// to send an answer to.
	if (cache.left_msec) {
		return;
	}

	// The answer repeats the path and not the id, since _process_confirm_path looks it up by path
	// in the announcing peer's cache.
	LocalVector<uint8_t> answer;
	answer.push_back(PACKET_CONFIRM_PATH);
	_append_text(answer, path);
	_put(network_peer.ptr(), p_from, NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE, answer, int(answer.size()));
}

void MultiplayerAPI::_process_confirm_path(int p_from, const uint8_t *p_packet, int p_packet_len) {
	FAIL_IF(p_packet_len < 2, "Invalid packet received. Size too small.");
	// The entry has to outlive the way there and back, which is why _forget_gone_paths does not
	// drop a path the first time it finds it gone.
	PathSentCache *psc = sent_paths.getptr(_read_text(p_packet, p_packet_len, 1));
	FAIL_IF(!psc, "Invalid packet received. Tries to confirm a path which was not found in cache.");
	auto *E = psc->peer_confirmed.find(p_from);
	if (!E && !connected_peer_ids.has(p_from)) {
		// Its last packets come after the news that it has left.
		return;
	}
	FAIL_IF(!E, "Invalid packet received. Source peer was not found in cache for the given path.");
	// From here on _put_rpc sends this peer the id without the path.
	E->value() = true;
}

void MultiplayerAPI::_process_raw(int p_from, const uint8_t *p_packet, int p_packet_len) {
	// One byte for the kind and at least one of data, just as send_bytes refuses to send an empty
	// array.
	FAIL_IF(p_packet_len < 2, "Invalid packet received. Size too small.");
	PoolByteArray bytes;
	// If the bytes can't be loaded, the packet is dropped and no signal is sent.
	if (bytes.load(p_packet + 1, p_packet_len - 1) == OK) {
		emit_signal("network_peer_packet", p_from, bytes);
	}
}

// What peers may do.

MultiplayerAPI::RPCMode MultiplayerAPI::_get_remote_mode(Node *p_node, const StringName &p_name, bool p_set) const {
	// A mode set on the node itself wins. The script is asked just when the node says disabled, so
	// a script can open a name but can't restrict one that the node has opened.
	const RPCMode mode = p_set ? p_node->get_rset_mode_entry(p_name) : p_node->get_rpc_mode_entry(p_name);
	const ScriptInstance *script = p_node->get_script_instance();
	if (mode != RPC_MODE_DISABLED || !script) {
		return mode;
	}
	return p_set ? script->get_rset_mode(p_name) : script->get_rpc_mode(p_name);
}

// Judges an incoming packet from the receiver's side. Master modes ask whether this peer is the
// node's master, whoever sends. Puppet modes ask for the opposite and also that the master is the
// sender: with master 1, peer 5 takes a puppet call from 1 but not from 7.
bool MultiplayerAPI::_remote_mode_allows(const Node *p_node, RPCMode p_mode, int p_from) const {
	switch (p_mode) {
		case RPC_MODE_REMOTE:
		case RPC_MODE_REMOTESYNC: return true;
		case RPC_MODE_MASTER:
		case RPC_MODE_MASTERSYNC: return p_node->is_network_master();
		case RPC_MODE_PUPPET:
		case RPC_MODE_PUPPETSYNC: return !p_node->is_network_master() && p_from == p_node->get_network_master();
		default: return false;
	}
}

// Whether what goes to others runs here too. `r_skip_rpc` is set when it goes nowhere else.
static bool _mode_runs_locally(RPCMode p_mode, bool p_is_master, bool &r_skip_rpc) {
	// The flag is combined with |= so that a true from the caller, who may be calling just itself,
	// is kept. Master modes on the master stay here, as no other peer would accept them. Remote
	// and disabled give false but leave the flag alone, so the packet is still sent and the
	// receiver decides.
	switch (p_mode) {
		case RPC_MODE_MASTER: r_skip_rpc |= p_is_master; return p_is_master;
		case RPC_MODE_PUPPET: return !p_is_master;
		case RPC_MODE_MASTERSYNC: r_skip_rpc |= p_is_master; return true;
		case RPC_MODE_REMOTESYNC:
		case RPC_MODE_PUPPETSYNC: return true;
		default: return false;
	}
}

static String _describe_refusal(const char *p_kind, const Node *p_node, const StringName &p_name, int p_from, RPCMode p_mode) {
	return String(p_kind) + " '" + p_name + "' is not allowed on node " + String(p_node->get_path()) + " from: " + itos(p_from) +
			". Mode is " + itos(p_mode) + ", master is " + itos(p_node->get_network_master()) + ".";
}

// The mode is checked before any argument is decoded, so a refused call doesn't create values. The
// offset comes in pointing at the byte that holds the argument count.
void MultiplayerAPI::_process_rpc(
		Node *p_node, const StringName &p_name, int p_from, const uint8_t *p_packet, int p_packet_len, int p_offset) {
	FAIL_IF(p_offset >= p_packet_len, "Invalid packet received. Size too small.");
	const RPCMode rpc_mode = _get_remote_mode(p_node, p_name, false);
	const bool can_call = _remote_mode_allows(p_node, rpc_mode, p_from);
	FAIL_IF(!can_call, _describe_refusal("RPC", p_node, p_name, p_from, rpc_mode));

	const int argc = p_packet[p_offset++];
	if (profiling_active) {
		++_ensure_node_profile(p_node).rpc_in;
	}
	// The argument pointers lead into this vector, so it gets its full size first and must not be
	// resized until the call is over.
	LocalVector<Variant> values;
	values.resize(argc);
	ArgumentPointers args(argc);
	for (int i = 0; i < argc; ++i) {
		// Tested for each argument, as the count comes from the packet and may promise more than
		// there is. One bad argument ends the whole call before it runs. Bytes after the last one
		// are not read here, since a full path may follow.
		FAIL_IF(p_offset >= p_packet_len, "Invalid packet received. Size too small.");
		int used;
		const Error err = decode_variant(values[i], p_packet + p_offset, p_packet_len - p_offset, &used, _are_objects_allowed());
		FAIL_IF(err != OK, "Invalid packet received. Unable to decode RPC argument.");
		args[i] = &values[i];
		p_offset += used;
	}

	Variant::CallError error;
	p_node->call(p_name, args, argc, error);
	if (error.error != Variant::CallError::CALL_OK) {
		PRINT_ERROR("RPC - " + Variant::get_call_error_text(p_node, p_name, args, argc, error));
	}
}

// Works like _process_rpc, but the payload is a single value without a count. Its length isn't
// asked for, as nothing is decoded after it.
void MultiplayerAPI::_process_rset(
		Node *p_node, const StringName &p_name, int p_from, const uint8_t *p_packet, int p_packet_len, int p_offset) {
	FAIL_IF(p_offset >= p_packet_len, "Invalid packet received. Size too small.");
	const RPCMode rset_mode = _get_remote_mode(p_node, p_name, true);
	const bool can_call = _remote_mode_allows(p_node, rset_mode, p_from);
	FAIL_IF(!can_call, _describe_refusal("RSET", p_node, p_name, p_from, rset_mode));

	if (profiling_active) {
		++_ensure_node_profile(p_node).rset_in;
	}
	Variant value;
	const Error err = decode_variant(value, p_packet + p_offset, p_packet_len - p_offset, nullptr, _are_objects_allowed());
	FAIL_IF(err != OK, "Invalid packet received. Unable to decode RSET value.");

	bool valid;
	p_node->set(p_name, value, &valid);
	if (!valid) {
		PRINT_ERROR("Error setting remote property '" + String(p_name) + "', not found in object of type " + p_node->get_class() + ".");
	}
}

// Sending.

bool MultiplayerAPI::_is_self_targeted(int p_to) const {
	// 0 means everybody, a positive number one peer, a negative one all but that peer. With own id
	// 5, the targets 0, 5 and -3 include this peer, while 7 and -5 don't.
	const int own_id = network_peer->get_unique_id();
	return p_to == 0 || p_to == own_id || (p_to < 0 && p_to != _opposite(own_id));
}

// Applies the same rule to the connected peers: with 2, 3 and 5 connected, -3 gives 2 and 5. The
// list is a copy, so callers can go through it while sending makes peers leave.
LocalVector<int> MultiplayerAPI::_get_targets(int p_to) const {
	LocalVector<int> targets;
	for (const int id : connected_peer_ids) {
		if (p_to == 0 || p_to == id || (p_to < 0 && p_to != _opposite(id))) {
			targets.push_back(id);
		}
	}
	return targets;
}

// Settles first what runs here and what is sent, then sends, and makes the local call last. Calls
// made by the local method therefore go out after this one. An error in the local call doesn't
// take back what was sent.
void MultiplayerAPI::rpcp(
		Node *p_node, int p_peer_id, bool p_unreliable, const StringName &p_method, const Variant **p_args, int p_argcount) {
	FAIL_IF(!network_peer.is_valid(), "Trying to call an RPC while no network peer is active.");
	FAIL_IF(!p_node->is_inside_tree(), "Trying to call an RPC on a node which is not inside SceneTree.");
	FAIL_IF(network_peer->get_connection_status() != NetworkedMultiplayerPeer::CONNECTION_CONNECTED,
			"Trying to call an RPC via a network peer which is not connected.");

	const int own_id = network_peer->get_unique_id();
	bool skip_rpc = p_peer_id == own_id;
	bool call_local_native = false;
	bool call_local_script = false;
	if (_is_self_targeted(p_peer_id)) {
		const bool is_master = p_node->is_network_master();
		call_local_native = _mode_runs_locally(p_node->get_rpc_mode_entry(p_method), is_master, skip_rpc);
		// The script's mode counts just when the node's own mode doesn't run the method here, so
		// it is called at most once. Both may set skip_rpc.
		if (!call_local_native && p_node->get_script_instance()) {
			call_local_script = _mode_runs_locally(p_node->get_script_instance()->get_rpc_mode(p_method), is_master, skip_rpc);
		}
	}

	if (!skip_rpc) {
		if (profiling_active) {
			++_ensure_node_profile(p_node).rpc_out;
		}
		_send_rpc(p_node, p_peer_id, p_unreliable, false, p_method, p_args, p_argcount);
	}

	if (call_local_native || call_local_script) {
		// During the local call this peer counts as the sender. If all this happens inside a
		// received call, that call gets its own sender back afterwards.
		const int outer_sender = std::exchange(current_sender_id, own_id);
		Variant::CallError error;
		if (call_local_native) {
			p_node->call(p_method, p_args, p_argcount, error);
		} else {
			p_node->get_script_instance()->call(p_method, p_args, p_argcount, error);
		}
		current_sender_id = outer_sender;
		if (error.error != Variant::CallError::CALL_OK) {
			PRINT_ERROR(String(call_local_native ? "rpc() aborted in local call:  - " : "rpc() aborted in script local call:  - ") +
					Variant::get_call_error_text(p_node, p_method, p_args, p_argcount, error) + ".");
			return;
		}
	}
	// Reached when nothing was sent and nothing ran, as when a peer targets its own id with a
	// method in remote mode.
	FAIL_IF(skip_rpc && !(call_local_native || call_local_script),
			"RPC '" + String(p_method) + "' on yourself is not allowed by selected mode.");
}

// Unlike rpcp, this sets the local value before it sends, and a local set that fails returns
// early, so nothing is sent to the others either.
void MultiplayerAPI::rsetp(Node *p_node, int p_peer_id, bool p_unreliable, const StringName &p_property, const Variant &p_value) {
	FAIL_IF(!network_peer.is_valid(), "Trying to RSET while no network peer is active.");
	FAIL_IF(!p_node->is_inside_tree(), "Trying to RSET on a node which is not inside SceneTree.");
	FAIL_IF(network_peer->get_connection_status() != NetworkedMultiplayerPeer::CONNECTION_CONNECTED,
			"Trying to send an RSET via a network peer which is not connected.");

	const int own_id = network_peer->get_unique_id();
	bool skip_rset = p_peer_id == own_id;
	bool set_local = false;
	if (_is_self_targeted(p_peer_id)) {
		const bool is_master = p_node->is_network_master();
		const int outer_sender = current_sender_id;
		// The node's own mode is tried first and the script's just if that one doesn't set the
		// value here, as in rpcp.
		set_local = _mode_runs_locally(p_node->get_rset_mode_entry(p_property), is_master, skip_rset);
		if (set_local) {
			current_sender_id = own_id;
			bool valid;
			p_node->set(p_property, p_value, &valid);
			current_sender_id = outer_sender;
			if (!valid) {
				PRINT_ERROR("rset() aborted in local set, property not found:  - " + String(p_property) + ".");
				return;
			}
		} else if (ScriptInstance *script = p_node->get_script_instance()) {
			set_local = _mode_runs_locally(script->get_rset_mode(p_property), is_master, skip_rset);
			if (set_local) {
				current_sender_id = own_id;
				const bool valid = script->set(p_property, p_value);
				current_sender_id = outer_sender;
				if (!valid) {
					PRINT_ERROR("rset() aborted in local script set, property not found:  - " + String(p_property) + ".");
					return;
				}
			}
		}
	}

	if (skip_rset) {
		FAIL_IF(!set_local, "RSET for '" + String(p_property) + "' on yourself is not allowed by selected mode.");
		return;
	}
	if (profiling_active) {
		++_ensure_node_profile(p_node).rset_out;
	}
	// A set travels as a call with one argument, which lets both share _send_rpc.
	const Variant *args[] = { &p_value };
	_send_rpc(p_node, p_peer_id, p_unreliable, true, p_property, args, 1);
}

// Everything but the target field.
Error MultiplayerAPI::_build_rpc(
		LocalVector<uint8_t> &r_packet, bool p_set, const StringName &p_name, const Variant **p_args, int p_argcount) const {
	const bool full_objects = _are_objects_allowed();
	// The buffer may still hold an earlier packet, so it is cut to the header first. A call of
	// "hit" has its kind at 0, the target at 1 to 4, the name with its zero byte at 5 to 8, the
	// count at 9 and the arguments from 10 on. _put_rpc writes the target later.
	r_packet.resize(NAME_OFFSET);
	r_packet[0] = p_set ? PACKET_REMOTE_SET : PACKET_REMOTE_CALL;
	_append_text(r_packet, p_name);
	if (p_set) {
		const Error err = _append_variant(r_packet, *p_args[0], full_objects);
		FAIL_IF_V(err != OK, err, "Unable to encode RSET value. THIS IS LIKELY A BUG IN THE ENGINE!");
		return OK;
	}
	// The count fits into one byte because _send_rpc has refused more than 255 arguments.
	r_packet.push_back(uint8_t(p_argcount));
	for (int i = 0; i < p_argcount; ++i) {
		const Error err = _append_variant(r_packet, *p_args[i], full_objects);
		FAIL_IF_V(err != OK, err, "Unable to encode RPC argument. THIS IS LIKELY A BUG IN THE ENGINE!");
	}
	return OK;
}

void MultiplayerAPI::_send_rpc(
		Node *p_node, int p_to, bool p_unreliable, bool p_set, const StringName &p_name, const Variant **p_args, int p_argcount) {
	FAIL_IF(network_peer.is_null(), "Attempt to remote call/set when networking is not active in SceneTree.");
	FAIL_IF(network_peer->get_connection_status() == NetworkedMultiplayerPeer::CONNECTION_CONNECTING,
			"Attempt to remote call/set when networking is not connected yet in SceneTree.");
	FAIL_IF(network_peer->get_connection_status() == NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED,
			"Attempt to remote call/set when networking is disconnected.");
	FAIL_IF(p_argcount > 255, "Too many arguments >255.");
	// A single target has to be connected, and so does the peer that a negative target leaves out:
	// for -3 it is 3 that is looked up.
	if (p_to != 0 && !connected_peer_ids.has(p_to < 0 ? _opposite(p_to) : p_to)) {
		FAIL_IF(p_to == network_peer->get_unique_id(), "Attempt to remote call/set yourself! unique ID: " + itos(p_to) + ".");
		FAIL_NOW("Attempt to remote call unexisting ID: " + itos(p_to) + ".");
	}
	Node *root_node = get_root_node();
	FAIL_IF(!root_node,
			"Multiplayer root node was not initialized. If you are using custom multiplayer, remember to set the root node via "
			"MultiplayerAPI.set_root_node before using it.");
	// Relative to the root, since receivers resolve the path from their own root, which may be
	// placed elsewhere in their tree.
	const NodePath from_path = root_node->get_path().rel_path_to(p_node->get_path());
	FAIL_IF(from_path.is_empty(), "Unable to send RPC. Relative path is empty. THIS IS LIKELY A BUG IN THE ENGINE!");

	// The buffer is moved out while in use, because encoding or sending may lead to another call
	// through here. That one then finds the member empty and can't overwrite this packet. Giving
	// it back lets later packets reuse the memory.
	LocalVector<uint8_t> packet = std::move(send_buffer);
	// A packet that couldn't be encoded is not sent, but its buffer is still given back below.
	if (_build_rpc(packet, p_set, p_name, p_args, p_argcount) == OK) {
		const int end = int(packet.size());
		if (profiling_active) {
			_record_packet(outgoing_frames, outgoing_cursor, end);
		}
		_put_rpc(packet, from_path, p_to, p_unreliable);
	}
	send_buffer = std::move(packet);
}

// Each put may drop peers, whose handlers may even close the connection: everything is looked up again.
void MultiplayerAPI::_put_rpc(LocalVector<uint8_t> &r_packet, const NodePath &p_path, int p_to, bool p_unreliable) {
	const Ref<NetworkedMultiplayerPeer> peer = network_peer;
	// Encoding whole objects runs their getters, which may have closed the connection since the
	// checks in _send_rpc.
	if (peer.is_null()) {
		return;
	}
	if (!sent_paths.has(p_path)) {
		// Room is made before the new entry is added, so the sweep can't touch the path that is
		// about to be used.
		if (uint32_t(sent_paths.size()) >= max_sent_paths) {
			_forget_gone_paths();
		}
		// Ids go on counting and are not handed out again within a session, so a late packet can't
		// reach another node through the id of a forgotten path.
		sent_paths[p_path].path_id = next_path_id++;
	}
	const uint32_t path_id = sent_paths[p_path].path_id;
	const int end = int(r_packet.size());
	const auto mode = p_unreliable ? NetworkedMultiplayerPeer::TRANSFER_MODE_UNRELIABLE : NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE;

	// When all targets know the id, one packet with the original target serves them all.
	if (_announce_path(p_path, p_to)) {
		encode_uint32(path_id, r_packet.ptr() + TARGET_OFFSET);
		_put(peer.ptr(), p_to, mode, r_packet, end);
		return;
	}
	// The path goes behind the payload, so one buffer serves both kinds of receiver. With a
	// payload end of 20 and the path "Foo/Bar", peers that know the id get 20 bytes, the others 28
	// with the flag and 20 as their target.
	_append_text(r_packet, p_path);
	for (const int id : _get_targets(p_to)) {
		// Looked up for each receiver, as an earlier put may have cleared or changed the cache. If
		// the peer was exchanged, the remaining receivers are skipped.
		const PathSentCache *cache = network_peer == peer ? sent_paths.getptr(p_path) : nullptr;
		const auto *F = cache ? cache->peer_confirmed.find(id) : nullptr;
		// A peer that left during the loop has lost its entry and gets nothing.
		CONTINUE_IF(!F);
		encode_uint32(F->value() ? path_id : FULL_PATH_FLAG | uint32_t(end), r_packet.ptr() + TARGET_OFFSET);
		_put(peer.ptr(), id, mode, r_packet, F->value() ? end : int(r_packet.size()));
	}
}

// A long game would keep the path of everything that it ever spawned. Nodes that come back to a forgotten path get another id.
void MultiplayerAPI::_forget_gone_paths() {
	const Node *root_node = get_root_node();
	for (auto *E = sent_paths.front(); E;) {
		auto *next = E->next();
		// Without a root, all paths count as gone.
		const bool is_gone = !root_node || !root_node->has_node(E->key());
		// Answers may still be on their way, so it has to be gone for long.
		if (is_gone && E->value().was_gone) {
			sent_paths.erase(E);
		} else {
			E->value().was_gone = is_gone;
		}
		E = next;
	}
	// The limit grows with what is left, so that a game with many live paths doesn't sweep on each
	// new one. If 3000 remain, the next sweep waits for 6000 entries, or for FEW_SENT_PATHS if
	// that is more.
	max_sent_paths = MAX(FEW_SENT_PATHS, uint32_t(sent_paths.size()) * 2);
}

// Whether everybody who is targeted knows the path's id.
bool MultiplayerAPI::_announce_path(const NodePath &p_path, int p_to) {
	const Ref<NetworkedMultiplayerPeer> peer = network_peer;
	// This reference is used just up to the first put, which may clear the cache. After that the
	// entry is looked up by its path.
	const PathSentCache &cache = sent_paths[p_path];
	// Stays true if there are no targets, in which case _put_rpc sends a single packet with the
	// id.
	bool has_all_peers = true;
	LocalVector<int> unaware;
	for (const int id : _get_targets(p_to)) {
		// No entry means that the peer was never told, false that it was told but has not
		// answered, and true that it has confirmed. Just the first needs an announcement, but the
		// first two both need the full path.
		const auto *confirmed = cache.peer_confirmed.find(id);
		if (!confirmed) {
			unaware.push_back(id);
		}
		has_all_peers = has_all_peers && confirmed && confirmed->value();
	}
	if (unaware.empty()) {
		return has_all_peers;
	}

	// A packet of its own, since the call that is waiting to be sent is in the other buffer.
	LocalVector<uint8_t> packet;
	packet.resize(NAME_OFFSET);
	packet[0] = PACKET_SIMPLIFY_PATH;
	encode_uint32(cache.path_id, packet.ptr() + TARGET_OFFSET);
	_append_text(packet, p_path);
	for (const int id : unaware) {
		// The answer can only come with the next poll.
		_put(peer.ptr(), id, NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE, packet, int(packet.size()));
		PathSentCache *sent = sent_paths.getptr(p_path);
		// The put may have made this peer leave or cleared the cache. An entry added now would
		// make a later peer with the same id look as if it had been told.
		if (sent && connected_peer_ids.has(id)) {
			sent->peer_confirmed[id] = false;
		}
	}
	// The new entries are still unconfirmed, so this call has to carry the full path for them.
	return false;
}

// Sends the bytes behind a single kind byte and returns the peer's own result. The target is
// passed on to the peer as it is, without a look at connected_peer_ids.
Error MultiplayerAPI::send_bytes(const PoolByteArray &p_data, int p_to, NetworkedMultiplayerPeer::TransferMode p_mode) {
	FAIL_IF_V(p_data.size() < 1, ERR_INVALID_DATA, "Trying to send an empty raw packet.");
	FAIL_IF_V(!network_peer.is_valid(), ERR_UNCONFIGURED, "Trying to send a raw packet while no network peer is active.");
	FAIL_IF_V(network_peer->get_connection_status() != NetworkedMultiplayerPeer::CONNECTION_CONNECTED, ERR_UNCONFIGURED,
			"Trying to send a raw packet via a network peer which is not connected.");
	// Moved out for the same reason as in _send_rpc: a handler that sends during the put must not
	// write into this packet.
	LocalVector<uint8_t> packet = std::move(send_buffer);
	packet.resize(0);
	packet.push_back(PACKET_RAW);
	_append(packet, p_data.read().ptr(), p_data.size());
	// Keeps the peer alive through the put, even if a handler removes it from this object
	// meanwhile.
	const Ref<NetworkedMultiplayerPeer> peer = network_peer;
	const Error err = _put(peer.ptr(), p_to, p_mode, packet, int(packet.size()));
	send_buffer = std::move(packet);
	return err;
}

// Profiling.

void MultiplayerAPI::begin_network_profile() {
	profiling_active = true;
	node_profiles.clear();
	for (Vector<BandwidthFrame> *frames : { &incoming_frames, &outgoing_frames }) {
		frames->clear();
		// Both rings get their full length at once, as _record_packet divides by it and writes
		// without growing them.
		frames->resize(PROFILE_RING_FRAMES);
	}
	incoming_cursor = 0;
	outgoing_cursor = 0;
}

// Recording is switched off before the rings are emptied. The node profiles stay, so what was
// counted can still be taken.
void MultiplayerAPI::end_network_profile() {
	profiling_active = false;
	incoming_frames.clear();
	outgoing_frames.clear();
}

// Hands over at most p_capacity profiles and erases them here, so a node's next count starts
// afresh. What doesn't fit stays for the next call.
int MultiplayerAPI::take_profiling_frame(ProfilingInfo *r_info, int p_capacity) {
	int count = 0;
	while (count < p_capacity && !node_profiles.empty()) {
		r_info[count++] = node_profiles.front()->value();
		node_profiles.erase(node_profiles.front());
	}
	return count;
}

void MultiplayerAPI::_record_packet(Vector<BandwidthFrame> &r_frames, int &r_cursor, int p_size) {
	// The cursor marks the next slot to write, which holds the oldest packet once the ring is
	// full. In a ring of 4 it goes from 3 back to 0.
	r_frames.ptrw()[r_cursor] = { uint32_t(OS::get_singleton()->get_ticks_msec()), p_size };
	r_cursor = (r_cursor + 1) % r_frames.size();
}

// Adds up the bytes of the last 1000 milliseconds by walking back from the newest packet. The
// pointer is the ring's cursor, so the newest packet is one slot before it.
int MultiplayerAPI::_get_bandwidth_usage(const Vector<BandwidthFrame> &p_frames, int p_pointer) {
	const int size = p_frames.size();
	if (size == 0) {
		return 0;
	}
	const uint32_t now = uint32_t(OS::get_singleton()->get_ticks_msec());
	const BandwidthFrame *frames = p_frames.ptr();
	int total_bandwidth = 0;
	// The size is added so that the remainder can't be negative: in a ring of 4 with the cursor at
	// 0, this gives 3.
	int i = (p_pointer + size - 1) % size;
	// A size of 0 marks a slot that has not been written yet, so the walk ends there.
	while (i != p_pointer && frames[i].packet_size > 0) {
		// The clock's 32 bits may have wrapped in between.
		if (now - frames[i].timestamp_ms > 1000) {
			return total_bandwidth;
		}
		total_bandwidth += frames[i].packet_size;
		i = (i + size - 1) % size;
	}
	// Having come round to the cursor, the walk found the whole ring within the last second. Older
	// packets of that second may have been overwritten, so the sum is reported as possibly too
	// low.
	FAIL_IF_V(i == p_pointer, total_bandwidth, "Reached the end of the bandwidth profiler buffer, values might be inaccurate.");
	return total_bandwidth;
}

MultiplayerAPI::ProfilingInfo &MultiplayerAPI::_ensure_node_profile(Node *p_node) {
	const ObjectID id = p_node->get_instance_id();
	if (auto *found = node_profiles.find(id)) {
		return found->value();
	}
	// The path is noted when the node is first counted and isn't updated if the node moves. The
	// reference holds until take_profiling_frame erases the entry, so callers use it at once.
	ProfilingInfo &info = node_profiles[id];
	info.node_id = id;
	info.node_path = p_node->get_path();
	return info;
}

void MultiplayerAPI::_bind_methods() {
	ClassDB::bind_method({ "set_root_node", "node" }, &MultiplayerAPI::set_root_node);
	ClassDB::bind_method({ "get_root_node" }, &MultiplayerAPI::get_root_node);
	// The two defaults belong to the last two arguments, so a script that passes just the bytes
	// sends them reliably to everybody.
	ClassDB::bind_method({ "send_bytes", "bytes", "id", "mode" }, &MultiplayerAPI::send_bytes,
			NetworkedMultiplayerPeer::TARGET_PEER_BROADCAST, NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE);
	ClassDB::bind_method({ "has_network_peer" }, &MultiplayerAPI::has_network_peer);
	ClassDB::bind_method({ "get_network_peer" }, &MultiplayerAPI::get_network_peer);
	ClassDB::bind_method({ "get_network_unique_id" }, &MultiplayerAPI::get_network_unique_id);
	ClassDB::bind_method({ "is_network_server" }, &MultiplayerAPI::is_network_server);
	ClassDB::bind_method({ "get_rpc_sender_id" }, &MultiplayerAPI::get_rpc_sender_id);
	// Bound although scripts have no need to call it: set_network_peer connects the peer's signals
	// to this and the other underscored methods by name.
	ClassDB::bind_method({ "_add_peer", "id" }, &MultiplayerAPI::_add_peer);
	ClassDB::bind_method({ "_del_peer", "id" }, &MultiplayerAPI::_del_peer);
	ClassDB::bind_method({ "set_network_peer", "peer" }, &MultiplayerAPI::set_network_peer);
	ClassDB::bind_method({ "poll" }, &MultiplayerAPI::poll);
	ClassDB::bind_method({ "clear" }, &MultiplayerAPI::clear);
	ClassDB::bind_method({ "_connected_to_server" }, &MultiplayerAPI::_connected_to_server);
	ClassDB::bind_method({ "_connection_failed" }, &MultiplayerAPI::_connection_failed);
	ClassDB::bind_method({ "_server_disconnected" }, &MultiplayerAPI::_server_disconnected);
	ClassDB::bind_method({ "get_network_connected_peers" }, &MultiplayerAPI::get_network_connected_peers);
	ClassDB::bind_method({ "set_refuse_new_network_connections", "refuse" }, &MultiplayerAPI::set_refuse_new_network_connections);
	ClassDB::bind_method({ "is_refusing_new_network_connections" }, &MultiplayerAPI::is_refusing_new_network_connections);
	ClassDB::bind_method({ "set_allow_object_decoding", "enable" }, &MultiplayerAPI::set_allow_object_decoding);
	ClassDB::bind_method({ "is_object_decoding_allowed" }, &MultiplayerAPI::is_object_decoding_allowed);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_object_decoding"), "set_allow_object_decoding", "is_object_decoding_allowed");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "refuse_new_network_connections"), "set_refuse_new_network_connections",
			"is_refusing_new_network_connections");
	// Asking an object without a peer would report an error.
	ClassDB::set_property_default_value(get_class_static(), "refuse_new_network_connections", false);
	// A usage of 0 sets neither the storage nor the editor flag, so the peer is not saved with the
	// object or shown for editing. The root node below is treated the same.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "network_peer", PROPERTY_HINT_RESOURCE_TYPE, "NetworkedMultiplayerPeer", 0),
			"set_network_peer", "get_network_peer");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "root_node", PROPERTY_HINT_RESOURCE_TYPE, "Node", 0), "set_root_node", "get_root_node");

	const PropertyInfo id(Variant::INT, "id");
	BIND_SIGNAL(MethodInfo("network_peer_connected", id));
	BIND_SIGNAL(MethodInfo("network_peer_disconnected", id));
	BIND_SIGNAL(MethodInfo("network_peer_packet", id, PropertyInfo(Variant::POOL_BYTE_ARRAY, "packet")));
	BIND_SIGNAL(MethodInfo("connected_to_server"));
	BIND_SIGNAL(MethodInfo("connection_failed"));
	BIND_SIGNAL(MethodInfo("server_disconnected"));

	// Two names are aliases: RPC_MODE_SLAVE has the value of RPC_MODE_PUPPET, and RPC_MODE_SYNC
	// that of RPC_MODE_REMOTESYNC. Scripts get the same mode under either name.
	const struct {
		const char *name;
		RPCMode mode;
	} modes[] = {
		{ "RPC_MODE_DISABLED", RPC_MODE_DISABLED },
		{ "RPC_MODE_REMOTE", RPC_MODE_REMOTE },
		{ "RPC_MODE_MASTER", RPC_MODE_MASTER },
		{ "RPC_MODE_PUPPET", RPC_MODE_PUPPET },
		{ "RPC_MODE_SLAVE", RPC_MODE_PUPPET },
		{ "RPC_MODE_REMOTESYNC", RPC_MODE_REMOTESYNC },
		{ "RPC_MODE_SYNC", RPC_MODE_REMOTESYNC },
		{ "RPC_MODE_MASTERSYNC", RPC_MODE_MASTERSYNC },
		{ "RPC_MODE_PUPPETSYNC", RPC_MODE_PUPPETSYNC },
	};
	for (const auto &m : modes) {
		ClassDB::bind_integer_constant(get_class_static(), enum_class_name<RPCMode>(), m.name, m.mode);
	}
}
