// Lets nodes call methods and set properties of the nodes that stand at the same path on other peers.
//
// One object ties a `NetworkedMultiplayerPeer` to the nodes below a root. The scene tree has one and polls it in every idle step;
// scripts may make their own for a part of the tree, and poll it themselves. Main thread only.
//
// What a peer may call is up to the receiver: each method and property has an `RPCMode`, from the node's own tables or else from its
// script. A node is named by its path below the root, which travels once to each peer; after that an id stands for it.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/network/networked_multiplayer_peer.h"
#include "core/object/type_info.h"
#include "core/script/rpc_mode.h"
#include "core/text/node_path.h"

#include <optional>

// The class registry lists the modes under `MultiplayerAPI`.
template <>
inline StringName enum_class_name<RPCMode>() {
	return "MultiplayerAPI.RPCMode";
}

class MultiplayerAPI : public Reference {
	OBJECT_CLASS(MultiplayerAPI, Reference);

public:
	using RPCMode = ::RPCMode;

	// What one node sent and received.
	struct ProfilingInfo {
		ObjectID node_id = 0;
		String node_path;
		int rpc_in = 0;
		int rset_in = 0;
		int rpc_out = 0;
		int rset_out = 0;
	};

private:
	enum PacketKind : uint8_t {
		PACKET_REMOTE_CALL,
		PACKET_REMOTE_SET,
		PACKET_SIMPLIFY_PATH,
		PACKET_CONFIRM_PATH,
		PACKET_RAW,
	};

	// In the target field of a packet: the rest is where the node's path stands in it, not an id.
	static constexpr uint32_t FULL_PATH_FLAG = 0x80000000;
	static constexpr int PROFILE_RING_FRAMES = 16384;
	// Of the paths that one peer may have stored here, in bytes. What comes later is not confirmed, so that the peer goes on sending
	// whole paths.
	static constexpr int64_t MAX_RECEIVED_PATHS_SIZE = 8 * 1024 * 1024;

	// How long the last packets of a peer may come after the news that it has left.
	static constexpr uint64_t LAST_PACKETS_MSEC = 10000;

	struct BandwidthFrame {
		uint32_t timestamp_ms = 0;
		// -1 where there was no packet yet.
		int packet_size = -1;
	};

	struct PathSentCache {
		// False while the peer was told and has not answered.
		Map<int, bool> peer_confirmed;
		int path_id = 0;
		// When nodes were last looked for.
		bool was_gone = false;
	};

	struct PathGetCache {
		Map<int, NodePath> nodes;
		int64_t size = 0;
		// When the peer left; 0 while it is there.
		uint64_t left_msec = 0;
	};

	int incoming_cursor = 0;
	Vector<BandwidthFrame> incoming_frames;
	int outgoing_cursor = 0;
	Vector<BandwidthFrame> outgoing_frames;
	Map<ObjectID, ProfilingInfo> node_profiles;
	bool profiling_active = false;

	Ref<NetworkedMultiplayerPeer> network_peer;
	// The peer's connection that all below is about; none once it is over. Scripts may ask who was there until the next one begins.
	std::optional<uint32_t> session;
	int current_sender_id = 0;
	Set<int> connected_peer_ids;
	HashMap<NodePath, PathSentCache> sent_paths;
	// With so many of them, those of nodes that are gone are forgotten.
	static constexpr uint32_t FEW_SENT_PATHS = 4096;
	uint32_t max_sent_paths = FEW_SENT_PATHS;
	// By sender.
	Map<int, PathGetCache> received_paths;
	int next_path_id = 1;
	// Kept for its room. A send takes it away meanwhile, since getters and handlers that run inside may send as well.
	LocalVector<uint8_t> send_buffer;
	ObjectID root_node_id = 0;
	bool allow_object_decoding = false;

	void _begin_session();
	void _forget_peer(int p_id);
	void _forget_received_paths();
	void _add_peer(int p_id);
	void _del_peer(int p_id);
	void _connected_to_server() { emit_signal("connected_to_server"); }
	void _connection_failed();
	void _server_disconnected();

	bool _are_objects_allowed() const { return allow_object_decoding || network_peer->is_object_decoding_allowed(); }
	RPCMode _get_remote_mode(Node *p_node, const StringName &p_name, bool p_set) const;
	bool _remote_mode_allows(const Node *p_node, RPCMode p_mode, int p_from) const;
	// Whether this peer is among those that a target id means.
	bool _is_self_targeted(int p_to) const;
	LocalVector<int> _get_targets(int p_to) const;

	void _process_packet(int p_from, const uint8_t *p_packet, int p_packet_len);
	Node *_find_node(const NodePath &p_path) const;
	Node *_process_get_node(int p_from, const uint8_t *p_packet, int p_packet_len);
	void _process_rpc(Node *p_node, const StringName &p_name, int p_from, const uint8_t *p_packet, int p_packet_len, int p_offset);
	void _process_rset(Node *p_node, const StringName &p_name, int p_from, const uint8_t *p_packet, int p_packet_len, int p_offset);
	void _process_simplify_path(int p_from, const uint8_t *p_packet, int p_packet_len);
	void _process_confirm_path(int p_from, const uint8_t *p_packet, int p_packet_len);
	void _process_raw(int p_from, const uint8_t *p_packet, int p_packet_len);

	void _send_rpc(Node *p_node, int p_to, bool p_unreliable, bool p_set, const StringName &p_name, const Variant **p_args, int p_argcount);
	Error _build_rpc(LocalVector<uint8_t> &r_packet, bool p_set, const StringName &p_name, const Variant **p_args, int p_argcount) const;
	void _put_rpc(LocalVector<uint8_t> &r_packet, const NodePath &p_path, int p_to, bool p_unreliable);
	bool _announce_path(const NodePath &p_path, int p_to);
	void _forget_gone_paths();

	static void _record_packet(Vector<BandwidthFrame> &r_frames, int &r_cursor, int p_size);
	static int _get_bandwidth_usage(const Vector<BandwidthFrame> &p_frames, int p_pointer);
	ProfilingInfo &_ensure_node_profile(Node *p_node);

protected:
	static void _bind_methods();

public:
	// Not owned; may be freed at any time.
	void set_root_node(Node *p_node);
	Node *get_root_node() const;

	// Must be connecting or connected. Another peer, or none, forgets everything about the last one.
	void set_network_peer(const Ref<NetworkedMultiplayerPeer> &p_peer);
	Ref<NetworkedMultiplayerPeer> get_network_peer() const { return network_peer; }
	bool has_network_peer() const { return network_peer.is_valid(); }
	// Takes the packets that have arrived, and makes the calls in them.
	void poll();
	void clear();

	// Bytes of the project's own, which arrive as the signal "network_peer_packet".
	Error send_bytes(const PoolByteArray &p_data, int p_to = NetworkedMultiplayerPeer::TARGET_PEER_BROADCAST,
			NetworkedMultiplayerPeer::TransferMode p_mode = NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE);
	// For nodes. A call goes out before it runs here; a property is set here first, and stays unsent when that fails.
	void rpcp(Node *p_node, int p_peer_id, bool p_unreliable, const StringName &p_method, const Variant **p_args, int p_argcount);
	void rsetp(Node *p_node, int p_peer_id, bool p_unreliable, const StringName &p_property, const Variant &p_value);

	int get_network_unique_id() const;
	bool is_network_server() const;
	// The peer whose call is running: this peer's own id when it called itself, 0 outside calls.
	int get_rpc_sender_id() const { return current_sender_id; }
	Vector<int> get_network_connected_peers() const;
	void set_refuse_new_network_connections(bool p_refuse);
	bool is_refusing_new_network_connections() const;
	// Whole objects pass both ways. Whoever sends them creates instances of any class here.
	void set_allow_object_decoding(bool p_enable) { allow_object_decoding = p_enable; }
	bool is_object_decoding_allowed() const { return allow_object_decoding; }

	// For the debugger.
	void begin_network_profile();
	void end_network_profile();
	// Writes what was counted since the last time, in the order of node ids, and returns for how many nodes. What has no room waits for
	// the next call.
	int take_profiling_frame(ProfilingInfo *r_info, int p_capacity);
	// Bytes of the last second; 0 while there is no profile.
	int get_incoming_bandwidth() const { return _get_bandwidth_usage(incoming_frames, incoming_cursor); }
	int get_outgoing_bandwidth() const { return _get_bandwidth_usage(outgoing_frames, outgoing_cursor); }
};
