/*
 * Keeps the current scene alike in several processes, with one of them as the server. Each
 * multiplayer node passes its step to a single shared object, which collects local changes, opens
 * the connection on the first step, sends the changes and then applies what has come. Clients send
 * their changes to the server, which applies them and passes them on to the other clients. A
 * client takes part only after its password was accepted; until then it is a stranger with a time
 * limit.
 */
#include "modules/visual_script/task_flow/shared_scene.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/network/tcp_server.h"
#include "modules/visual_script/task_flow/shared_scene_message.h"

using SharedScene = HVKVisualScriptNodeInstanceCustomMultiPlayer;

static constexpr int MAX_CLIENTS = 32;
// Clients that haven't said the password. More wait until some of these are through.
static constexpr int MAX_STRANGERS = 32;
// How long a client has to say the password: it may be loading its own scene.
static constexpr uint64_t LONGEST_SILENCE_MSEC = 10000;
// And to read why it was refused.
static constexpr uint64_t FAREWELL_MSEC = 5000;

static SharedScene *shared = nullptr;

#define LOG(...) OS::get_singleton()->print(__VA_ARGS__)

// Strangers may come and go as often as they like.
static void log_client(const char *p_format, uint64_t p_id) {
	const PeerReports about_peer;
	int64_t left_out;
	if (PeerReports::may_tell(__FILE__, __LINE__, left_out)) {
		LOG(p_format, (long long)p_id);
	}
}

// The node

class MultiPlayerStep : public CustomNodeInstance {
public:
	using CustomNodeInstance::CustomNodeInstance;
	// The node has no state of its own: all such nodes in the process drive the same connection
	// and the same scene.
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		return SharedScene::get_shared()->step(get_owner_node(), p_inputs, *p_outputs[0], r_error, r_error_text);
	}
};

VisualScriptNodeInstance *QNRVisualScriptCustomNodeMultiPlayer::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(MultiPlayerStep(p_instance));
}

PropertyInfo QNRVisualScriptCustomNodeMultiPlayer::get_input_value_port_info(int p_port) const {
	// The inputs: whether this is the server, the server's address, the port, how many clients may come, the password.
	static constexpr Variant::Type TYPES[] = { Variant::BOOL, Variant::STRING, Variant::INT, Variant::INT, Variant::INT };
	return p_port >= 0 && p_port < 5 ? PropertyInfo(TYPES[p_port], "") : PropertyInfo();
}

// The connections

SharedScene *SharedScene::get_shared() {
	if (!shared) {
		shared = memnew(HVKVisualScriptNodeInstanceCustomMultiPlayer);
	}
	return shared;
}

void SharedScene::free_shared() {
	if (shared) {
		// The pointer is cleared before the object is deleted, so nothing that runs during the
		// deletion can reach it through `shared`.
		memdelete(std::exchange(shared, nullptr));
	}
}

static void refuse(int p_argument, Variant::Type p_type, const char *p_text, Variant::CallError &r_error, String &r_error_text) {
	// The argument is the number of the node's input port, counted from 0.
	r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, p_argument, p_type };
	r_error_text = p_text;
}

void SharedScene::_start_server(int p_port, int p_max_clients, Variant::CallError &r_error, String &r_error_text) {
	if (p_max_clients > MAX_CLIENTS) {
		refuse(3, Variant::INT, "[HVK]max connect num is 32", r_error, r_error_text);
		return;
	}
	tcp_server.instance();
	// A port outside 0 to 65535 never gets to `listen`. Failure shows in `running`, which becomes
	// the node's output.
	running = p_port >= 0 && p_port <= UINT16_MAX && tcp_server->listen(p_port) == OK;
	if (running) {
		LOG("create server succeed\n");
	}
}

void SharedScene::_start_client(const String &p_address, int p_port, int p_password, Variant::CallError &r_error, String &r_error_text) {
	// Port 0 is allowed for a server but not here, as nobody can be reached on it.
	const bool has_port = p_port > 0 && p_port <= UINT16_MAX;
	Ref<StreamPeerTCP> stream;
	stream.instance();
	// True means that connecting has begun, not that the server has answered.
	running = has_port && !p_address.empty() && stream->connect_to_host(IP_Address(p_address), p_port) == OK;
	if (running) {
		server = MessageLink(stream);
		// The link keeps this until the connection stands. Being first in its queue, the password
		// arrives ahead of any change, which the server would ignore without it.
		server.send(Array{ int(MESSAGE_PASSWORD), p_password });
		LOG("create client succeed\n");
	} else if (p_address.empty()) {
		refuse(1, Variant::STRING, "[HVK]invalid ip str", r_error, r_error_text);
	} else if (!has_port) {
		refuse(2, Variant::INT, "[HVK]invalid port num", r_error, r_error_text);
	} else {
		refuse(1, Variant::STRING, "[HVK]create client failed", r_error, r_error_text);
	}
}

void SharedScene::_accept_client() {
	int strangers = 0;
	for (const auto &[id, client] : clients) {
		// Refused clients that are still reading their farewell count as strangers too.
		strangers += !client.is_accepted;
	}
	// At most one connection is taken per step; the others stay queued in the TCP server.
	if (strangers >= MAX_STRANGERS || tcp_server.is_null() || !tcp_server->is_connection_available()) {
		return;
	}
	const Ref<StreamPeerTCP> stream = tcp_server->take_connection();
	if (stream.is_null()) {
		return;
	}
	// The stream's instance id serves as the client's id. It stays unique because the client's
	// link keeps the stream.
	const uint64_t id = stream->get_instance_id();
	Client &client = clients[id];
	client.link = MessageLink(stream);
	// This limit applies only until the client is accepted.
	client.closing_time = OS::get_singleton()->get_ticks_msec() + LONGEST_SILENCE_MSEC;
	client.link.send(Array{ int(MESSAGE_CLIENT_ID), int64_t(id) });
	log_client("[HVK]new client connected[%lld]\n", id);
}

void SharedScene::_send_to_clients(const Array &p_message, uint64_t p_except) {
	for (auto &[id, client] : clients) {
		if (client.is_accepted && id != p_except) {
			client.link.send(p_message);
		}
	}
}

void SharedScene::_hear_server() {
	Array message;
	// The result isn't needed: `poll` keeps a lost connection open while a complete message is
	// left, and the loop below ends when nothing can be taken.
	server.poll();
	while (server.take(message)) {
		MessageReader reader(message);
		switch (reader.read_number(-1)) {
			case MESSAGE_SERVER_SYNC:
				for (const SyncEntry &entry : _read_sync(reader)) {
					_apply(entry);
				}
				break;
			case MESSAGE_PASSWORD_REFUSED:
				// From now on `step` returns early, so this client doesn't try again.
				password_rejected = true;
				server.close();
				LOG("client password wrong, disconnected...\n");
				return;
			case MESSAGE_CLIENT_ID:
				unique_id = reader.read_number(0);
				LOG("[HVK]set client unique id[%lld]\n", (long long)unique_id);
				break;
			default: break;
		}
	}
}

void SharedScene::_hear_client(uint64_t p_id, Client &r_client, int p_password) {
	Array message;
	while (r_client.link.take(message)) {
		MessageReader reader(message);
		const int64_t kind = reader.read_number(-1);
		// Messages from a refused client are still taken but dropped, which also keeps a second
		// password from being tried.
		if (r_client.is_refused) {
			continue;
		}
		if (kind == MESSAGE_PASSWORD) {
			int64_t password = 0;
			// The value has to be an integer as well as equal. An accepted client that sends
			// another password is checked again and can lose its place.
			r_client.is_accepted = reader.read(Variant::INT, password) && password == p_password;
			if (!r_client.is_accepted) {
				r_client.is_refused = true;
				// The client isn't removed at once, so that the refusal has time to go out.
				r_client.closing_time = OS::get_singleton()->get_ticks_msec() + FAREWELL_MSEC;
				r_client.link.send(Array{ int(MESSAGE_PASSWORD_REFUSED) });
				log_client("server delete client[%lld]\n", p_id);
			}
		} else if (kind == MESSAGE_CLIENT_SYNC && r_client.is_accepted) {
			const Vector<SyncEntry> entries = _read_sync(reader);
			for (const SyncEntry &entry : entries) {
				_apply(entry);
			}
			if (!entries.empty()) {
				// The sender is left out, as the changes came from there.
				_send_to_clients(_write_sync(MESSAGE_SERVER_SYNC, entries), p_id);
			}
		}
	}
}

void SharedScene::_hear_clients(int p_password) {
	Vector<uint64_t> gone;
	for (auto &[id, client] : clients) {
		const bool is_there = client.link.poll();
		_hear_client(id, client, p_password);
		// Time runs out only for clients that aren't accepted; the others stay until their link is
		// gone.
		if (!is_there || (!client.is_accepted && client.closing_time < OS::get_singleton()->get_ticks_msec())) {
			gone.push_back(id);
		}
	}
	// Erasing inside the loop above would invalidate the iterator it stands on.
	for (const uint64_t id : gone) {
		clients.erase(id);
	}
}

int SharedScene::step(Node *p_owner, const Variant **p_inputs, Variant &r_running, Variant::CallError &r_error, String &r_error_text) {
	is_server = *p_inputs[0];
	if (password_rejected) {
		return 0;
	}
	// Looked up at the first step and again when the scene has gone. The list of synced nodes
	// belonged to the old scene and starts empty.
	if (!sync_scene) {
		if (!p_owner) {
			return fail_step(r_error, r_error_text, "[HVK]can't get instance node");
		}
		const Node *scene = find_current_scene(p_owner);
		if (!scene) {
			return fail_step(r_error, r_error_text, "[HVK]can't get root node");
		}
		sync_scene = scene;
		synced_nodes.clear();
	}
	// A nested step could erase clients while `_hear_clients` is still going through them.
	if (is_stepping) {
		// Something that was applied has called the graph.
		r_running = running;
		return 0;
	}
	// Every way out after this line has to clear the flag, or all later steps would end at the
	// check above.
	is_stepping = true;
	const int password = *p_inputs[4];
	Vector<SyncEntry> changes;
	// Local changes are read before anything received is applied, so that incoming values can't
	// overwrite them first.
	if (sync_scene.get()->is_inside_tree()) {
		_collect_changes(sync_scene.get(), changes);
	}
	// The connection is attempted once. If it fails, later steps don't repeat it.
	if (!std::exchange(started, true)) {
		if (is_server) {
			_start_server(*p_inputs[2], *p_inputs[3], r_error, r_error_text);
		} else {
			_start_client(*p_inputs[1], *p_inputs[2], password, r_error, r_error_text);
		}
	}
	if (is_server) {
		// A client taken here is still a stranger when the changes go out below; its password can
		// be heard at the end of this step at the earliest.
		_accept_client();
	}
	if (!changes.empty()) {
		const Array message = _write_sync(is_server ? MESSAGE_SERVER_SYNC : MESSAGE_CLIENT_SYNC, changes);
		if (is_server) {
			_send_to_clients(message);
		} else {
			// Without a stream this does nothing, so a client that failed to connect can go on
			// stepping.
			server.send(message);
		}
	}
	if (is_server) {
		_hear_clients(password);
	} else {
		_hear_server();
	}
	r_running = running;
	is_stepping = false;
	return 0;
}

// This and the five methods after it only write to the log; the connection doesn't depend on them.
void SharedScene::peer_connected(int p_id) { LOG("peer connected[%d]..\n", p_id); }
void SharedScene::peer_disconnected(int p_id) { LOG("peer disconnected[%d]..\n", p_id); }
void SharedScene::client_connected_to_server() { LOG("client, connected to server\n"); }
void SharedScene::client_connection_failed() { LOG("client, connection failed\n"); }
void SharedScene::client_server_disconnected() { LOG("client, server disconnected\n"); }
void SharedScene::rpc_call_test_func() { LOG("rpc test call func\n"); }

// Binding makes these methods callable by name, so renaming one here breaks callers that use its
// name.
void SharedScene::_bind_methods() {
	ClassDB::bind_method({ "peer_connected", "id" }, &SharedScene::peer_connected);
	ClassDB::bind_method({ "peer_disconnected", "id" }, &SharedScene::peer_disconnected);
	ClassDB::bind_method({ "client_connected_to_server" }, &SharedScene::client_connected_to_server);
	ClassDB::bind_method({ "client_connection_failed" }, &SharedScene::client_connection_failed);
	ClassDB::bind_method({ "client_server_disconnected" }, &SharedScene::client_server_disconnected);
	ClassDB::bind_method({ "rpc_call_test_func" }, &SharedScene::rpc_call_test_func);
}
