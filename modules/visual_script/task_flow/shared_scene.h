// Keeps the current scene alike on several machines: one is the server, the others are its clients. Nodes take part when their
// `hvk_get_multiplayer_sync_enable` is on, each with what its other flags name. Those of two machines belong together when they have the
// same name and the same instance id, that is, when both machines made the same nodes in the same order.
//
// Sources: shared_scene.cpp (the connections), shared_scene_data.cpp (nodes and messages).
#pragma once

#include "modules/visual_script/task_flow/custom_node_base.h"
#include "modules/visual_script/task_flow/message_link.h"

class TCP_Server;

class QNRVisualScriptCustomNodeMultiPlayer : public HVKCustomNodeBase {
	OBJECT_CLASS(QNRVisualScriptCustomNodeMultiPlayer, QNRVisualScriptNode);

public:
	int get_output_sequence_port_count() const override { return 1; }
	int get_input_value_port_count() const override { return 5; }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_port) const override;
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(Variant::BOOL, ""); }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

// The one connection of the process, behind all nodes of that kind.
//
// A message is an array that begins with its kind. Numbers are 64-bit, and nothing in a message is trusted: what isn't of the right type
// is left out, and a server hears nothing but the password until that is right.
class HVKVisualScriptNodeInstanceCustomMultiPlayer : public Object {
	OBJECT_CLASS(HVKVisualScriptNodeInstanceCustomMultiPlayer, Object);

	enum MessageKind : int {
		// From the server: what has changed.
		MESSAGE_SERVER_SYNC,
		// From a client.
		MESSAGE_CLIENT_SYNC,
		MESSAGE_PASSWORD = 3,
		MESSAGE_PASSWORD_REFUSED,
		MESSAGE_CLIENT_ID,
	};

	// What is shared of a node.
	struct SyncDataInfo {
		Transform transform;
		Transform2D transform_2d;
		bool visible = true;
		// By surface; white where there is no such material.
		Vector<Color> albedo_colors;
		// Of the surfaces that have a texture; empty for one that was made at run time.
		Map<int, String> albedo_texture_paths;

		bool operator==(const SyncDataInfo &p_other) const;
	};
	// The same with the node that it is meant for.
	struct SyncEntry {
		ObjectID id = 0;
		String name;
		SyncDataInfo info;
	};
	class MessageReader;

	struct Client {
		MessageLink link;
		bool is_accepted = false;
		bool is_refused = false;
		// In ticks of milliseconds, until it is accepted: it has that long to say the password, or to read why it was refused.
		uint64_t closing_time = 0;
	};

	bool started = false;
	bool running = false;
	bool password_rejected = false;
	bool is_server = false;
	bool is_stepping = false;
	Ref<TCP_Server> tcp_server;
	// By the ids that they were given.
	Map<uint64_t, Client> clients;
	MessageLink server;
	uint64_t unique_id = 0;

	NodeLink<Node> sync_scene;
	// As they were sent or received last.
	Map<ObjectID, SyncDataInfo> synced_nodes;

	static SyncDataInfo _take_snapshot(const Node *p_node);
	void _collect_changes(const Node *p_node, Vector<SyncEntry> &r_changes);
	static Array _write_sync(MessageKind p_kind, const Vector<SyncEntry> &p_entries);
	static Vector<SyncEntry> _read_sync(MessageReader &r_reader);
	void _apply(const SyncEntry &p_entry);
	static void _apply_materials(const NodeLink<Node> &p_node, const SyncDataInfo &p_info);

	void _start_server(int p_port, int p_max_clients, Variant::CallError &r_error, String &r_error_text);
	void _start_client(const String &p_address, int p_port, int p_password, Variant::CallError &r_error, String &r_error_text);
	void _accept_client();
	void _send_to_clients(const Array &p_message, uint64_t p_except = 0);
	void _hear_server();
	void _hear_clients(int p_password);
	void _hear_client(uint64_t p_id, Client &r_client, int p_password);

protected:
	static void _bind_methods();

public:
	// For scripts that want a line in the log.
	void peer_connected(int p_id);
	void peer_disconnected(int p_id);
	void client_connected_to_server();
	void client_connection_failed();
	void client_server_disconnected();
	void rpc_call_test_func();

	int step(Node *p_owner, const Variant **p_inputs, Variant &r_running, Variant::CallError &r_error, String &r_error_text);

	// Made when it is first asked for.
	static HVKVisualScriptNodeInstanceCustomMultiPlayer *get_shared();
	static void free_shared();
};
