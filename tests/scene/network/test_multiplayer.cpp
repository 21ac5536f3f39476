/*
 * Checks remote calls and remote property sets down to the bytes that travel. A fake peer records
 * what the API sends and hands it packets that the tests build by hand, while a small node notes
 * which calls reached it and from whom. A test either makes a call on the node and compares the
 * recorded packets, or queues a packet, polls the API and compares the notes. The take functions
 * empty what they return, so a check sees what has come since the last reading. Signals emitted on
 * the peer stand for others joining and leaving.
 */
#include "core/formats/marshalls.h"
#include "core/variant/argument_pointers.h"
#include "scene/network/multiplayer_api.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <deque>

namespace {

constexpr auto RELIABLE = NetworkedMultiplayerPeer::TRANSFER_MODE_RELIABLE;
constexpr auto UNRELIABLE = NetworkedMultiplayerPeer::TRANSFER_MODE_UNRELIABLE;

// To or from which peer, how, and what.
using Packet = std::tuple<int, int, std::string>;

// Keeps what is sent, and receives what the test gives it.
class TestPeer : public NetworkedMultiplayerPeer {
	OBJECT_CLASS(TestPeer, NetworkedMultiplayerPeer);

	TransferMode mode = RELIABLE;
	// Target and mode stay as last set and are stamped on a packet when it is put, so both have to
	// be set beforehand. A target of 0 is everybody, 2 is that peer, and -3 is everybody but 3.
	int target = 0;
	bool is_refusing = false;
	// Holds the bytes of the packet taken last. The pointer that get_packet() gives out leads in
	// here, so it is good until the next packet is taken.
	std::string taken;

public:
	int id = 1;
	ConnectionStatus status = CONNECTION_CONNECTED;
	std::vector<Packet> sent;
	std::deque<Packet> incoming;

	void set_transfer_mode(TransferMode p_mode) override { mode = p_mode; }
	TransferMode get_transfer_mode() const override { return mode; }
	void set_target_peer(int p_peer_id) override { target = p_peer_id; }
	// Looks at the front of the queue without removing it, so the sender must be asked for before
	// get_packet() pops the packet. Neither function may be called on an empty queue.
	int get_packet_peer() const override { return std::get<0>(incoming.front()); }
	bool is_server() const override { return id == TARGET_PEER_SERVER; }
	void poll() override {}
	int get_unique_id() const override { return id; }
	void set_refuse_new_connections(bool p_enable) override { is_refusing = p_enable; }
	bool is_refusing_new_connections() const override { return is_refusing; }
	ConnectionStatus get_connection_status() const override { return status; }

	int get_available_packet_count() const override { return int(incoming.size()); }
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override {
		// Copied before the pop, which destroys the string in the queue.
		taken = std::get<2>(incoming.front());
		incoming.pop_front();
		*r_buffer = reinterpret_cast<const uint8_t *>(taken.data());
		r_buffer_size = int(taken.size());
		return OK;
	}
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override {
		sent.emplace_back(target, mode, std::string(reinterpret_cast<const char *>(p_buffer), p_buffer_size));
		return OK;
	}
	// Neither put_packet() nor the incoming queue holds packets to this size, so a test can hand
	// in longer ones.
	int get_max_packet_size() const override { return 65536; }
	// Closes, and connects again at once.
	void redial() { ++session; }
};

// Notes what happens to it, and who did it.
class Actor : public Node {
	OBJECT_CLASS(Actor, Node);

	int health = 0;

	// Builds a list such as "hit 5 by 2, health 6 by 1". The sender is asked for while the handler
	// runs, and from the API that this node uses, which need not be the one that runs the handler.
	void _note(const String &p_event) {
		events += std::string(events.empty() ? "" : ", ") + p_event.utf8().get_data() + " by " +
				std::to_string(get_multiplayer()->get_rpc_sender_id());
	}

protected:
	static void _bind_methods() {
		// Remote calls and sets find their target by name, so a handler has to be bound here. That
		// alone does not open it to others: a mode must be set for it with rpc_config() or
		// rset_config().
		ClassDB::bind_method({ "hit", "points" }, &Actor::hit);
		ClassDB::bind_method({ "take_item", "item" }, &Actor::take_item);
		ClassDB::bind_method({ "leave" }, &Actor::leave);
		ClassDB::bind_method({ "set_health", "health" }, &Actor::set_health);
		ClassDB::bind_method({ "get_health" }, &Actor::get_health);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "health"), "set_health", "get_health");
	}

public:
	std::string events;

	void hit(int p_points) { _note("hit " + itos(p_points)); }
	void take_item(Object *p_item) { _note(p_item->get_class()); }
	// Takes the peer away from inside a handler, that is, while the API is still polling.
	void leave() { get_tree()->set_network_peer(nullptr); }
	void set_health(int p_health) {
		health = p_health;
		_note("health " + itos(p_health));
	}
	int get_health() const { return health; }
	std::string take() { return std::exchange(events, std::string()); }
};

// The four bytes as they lie in memory, so in the byte order of the machine that runs the test.
std::string number(uint32_t p_number) { return std::string(reinterpret_cast<const char *>(&p_number), sizeof(p_number)); }

// Gives the type in four bytes and then the value, so encode(5) has 8 bytes.
std::string encode(const Variant &p_value) {
	Vector<uint8_t> bytes;
	EXPECT_EQ(encode_variant(p_value, bytes), OK);
	return std::string(reinterpret_cast<const char *>(bytes.ptr()), bytes.size());
}

std::string text(const char *p_text) { return p_text + std::string(1, '\0'); }

// A call or set that names its node by the whole path.
std::string whole(char p_kind, const std::string &p_body, const char *p_path = "Level/Actor") {
	// The top bit says that the rest of the number is an offset into the packet and not an id. The
	// offset skips the kind (1 byte), the number (4) and the body: with the 13 bytes of HIT_5 it
	// is 18, where the path begins.
	return p_kind + number(0x80000000u | uint32_t(5 + p_body.size())) + p_body + text(p_path);
}

// The name with its zero (4 bytes), the count of arguments (1) and the argument (8). A property
// set has no count between name and value.
const std::string HIT_5 = text("hit") + '\1' + encode(5);

class Multiplayer : public testing::Test {
protected:
	// Declared before the nodes, which are made through it while the fixture is constructed.
	SceneStage stage;
	Ref<TestPeer> peer{ memnew(TestPeer) };
	Node *level = stage.add<Node>();
	Actor *actor = stage.add<Actor>(level);

	// The server, with the peers 2 and 3.
	void SetUp() override {
		level->set_name("Level");
		actor->set_name("Actor");
		stage.tree->set_network_peer(peer);
		// The API learns of other peers through this signal, so the tree must have been given the
		// peer before.
		peer->emit_signal("peer_connected", 2);
		peer->emit_signal("peer_connected", 3);
	}
	// One poll goes through the queue in order, so packets that a test put there beforehand are
	// handled before this one.
	void receive(int p_from, const std::string &p_bytes) {
		peer->incoming.emplace_back(p_from, RELIABLE, p_bytes);
		stage.tree->get_multiplayer()->poll();
	}
	std::vector<Packet> take_sent() { return std::exchange(peer->sent, {}); }
};

} // namespace

TEST_F(Multiplayer, APathTravelsOnceAndThenItsIdStandsForIt) {
	const std::string call_by_id = '\0' + number(1) + HIT_5, call_by_path = whole('\0', HIT_5);
	const std::string announcement = '\2' + number(1) + text("Level/Actor"), confirmation = '\3' + text("Level/Actor");

	actor->call("rpc_id", 2, "hit", 5);
	// Peer 2 has not confirmed the path yet, so the call carries it whole and does not depend on
	// the announcement.
	EXPECT_EQ(take_sent(), (std::vector<Packet>{ { 2, RELIABLE, announcement }, { 2, RELIABLE, call_by_path } }));
	receive(2, confirmation);
	// Peer 2 has confirmed and 3 has not, so one call to everybody becomes a packet for each. The
	// announcement is reliable even though the call is not.
	actor->call("rpc_unreliable", "hit", 5);
	EXPECT_EQ(take_sent(),
			(std::vector<Packet>{ { 3, RELIABLE, announcement }, { 2, UNRELIABLE, call_by_id }, { 3, UNRELIABLE, call_by_path } }));
	receive(3, confirmation);
	// Now that both know the id, a single packet serves them all, with target 0, or -3 to leave
	// out peer 3.
	actor->call("rpc", "hit", 5);
	actor->call("rpc_id", -3, "hit", 5);
	actor->rset_unreliable_id(3, "health", 7);
	EXPECT_EQ(take_sent(),
			(std::vector<Packet>{ { 0, RELIABLE, call_by_id }, { -3, RELIABLE, call_by_id },
					{ 3, UNRELIABLE, '\1' + number(1) + text("health") + encode(7) } }));

	// Who comes back has forgotten the path.
	peer->emit_signal("peer_disconnected", 3);
	peer->emit_signal("peer_connected", 3);
	actor->call("rpc_id", 3, "hit", 5);
	EXPECT_EQ(take_sent(), (std::vector<Packet>{ { 3, RELIABLE, announcement }, { 3, RELIABLE, call_by_path } }));

	// The other direction: each sender has ids of its own.
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	// Peer 2 picks 9 for a path that this side numbers 1. The confirmation names the path and not
	// the id.
	receive(2, '\2' + number(9) + text("Level/Actor"));
	EXPECT_EQ(take_sent(), (std::vector<Packet>{ { 2, RELIABLE, confirmation } }));
	receive(2, '\0' + number(9) + HIT_5);
	EXPECT_EQ(actor->take(), "hit 5 by 2");
	// The last calls of a peer come after the news that it has left. It hears no answer.
	peer->emit_signal("peer_disconnected", 2);
	// Id 8 is learned without a confirmation, and 9 still works, so the news of leaving must not
	// wipe what the peer had announced.
	receive(2, '\2' + number(8) + text("Level/Actor"));
	receive(2, '\0' + number(8) + HIT_5);
	receive(2, '\0' + number(9) + HIT_5);
	EXPECT_EQ(actor->take(), "hit 5 by 2, hit 5 by 2");
	EXPECT_EQ(take_sent().size(), 0u);
	const Silence silence;
	Reports reports;
	// Peer 3 has announced no 9, and the one of peer 2 does not count for it.
	receive(3, '\0' + number(9) + HIT_5);
	EXPECT_TRUE(reports.has("Requested node was not found."));
	EXPECT_EQ(actor->take(), "");
}

// What each mode makes of a call to everybody, and of a call that comes in.
TEST_F(Multiplayer, ModesSayWhoMayCall) {
	// Take RPC_MODE_MASTERSYNC as an example. The master's own call runs "here" and is not sent,
	// while a puppet's call is "sent here". A call from 2 is accepted when this peer is master,
	// but when 2 is master it is refused from both 2 and 3. RPCMode(7) is outside the named modes
	// and has to behave like RPC_MODE_DISABLED.
	const struct {
		RPCMode mode;
		// "sent", "here" or both, when this peer is the node's master and when it is not.
		const char *master_calls;
		const char *puppet_calls;
		// Whether peer 2 may call the master, peer 2 as master may call, and peer 3 may call when 2 is the master.
		bool to_master;
		bool from_master;
		bool between_puppets;
	} cases[] = {
		{ RPC_MODE_DISABLED, "sent", "sent", false, false, false },
		{ RPC_MODE_REMOTE, "sent", "sent", true, true, true },
		{ RPC_MODE_MASTER, "here", "sent", true, false, false },
		{ RPC_MODE_PUPPET, "sent", "sent here", false, true, false },
		{ RPC_MODE_REMOTESYNC, "sent here", "sent here", true, true, true },
		{ RPC_MODE_MASTERSYNC, "here", "sent here", true, false, false },
		{ RPC_MODE_PUPPETSYNC, "sent here", "sent here", false, true, false },
		{ RPCMode(7), "sent", "sent", false, false, false },
	};
	const Silence silence;
	for (const auto &c : cases) {
		for (const bool is_set : { false, true }) {
			SCOPED_TRACE("mode " + std::to_string(c.mode) + (is_set ? " of a property" : " of a method"));
			is_set ? actor->rset_config("health", c.mode) : actor->rpc_config("hit", c.mode);
			const std::string event = is_set ? "health 5 by " : "hit 5 by ";
			// Describes one call to everybody: packets alone give "sent", a note alone gives
			// "here", and both give "sent here". A local run must be noted under 1, this peer's
			// own id. The master is set on Level and passes down to Actor.
			const auto call = [&](int p_master) {
				level->set_network_master(p_master);
				// The cast makes both arms void, which the conditional operator needs when one of
				// them is.
				is_set ? actor->rset("health", 5) : (void)actor->call("rpc", "hit", 5);
				const std::string events = actor->take();
				EXPECT_TRUE(events.empty() || events == event + "1");
				return std::string(take_sent().empty() ? "" : events.empty() ? "sent" : "sent ") + (events.empty() ? "" : "here");
			};
			EXPECT_EQ(call(1), c.master_calls);
			EXPECT_EQ(call(2), c.puppet_calls);
			// Delivers a packet from p_from while p_master is the master. Exactly one of two
			// things must happen: the handler runs and is noted under p_from, or a refusal is
			// reported.
			const auto is_allowed = [&](int p_master, int p_from) {
				level->set_network_master(p_master);
				Reports reports;
				receive(p_from, is_set ? whole('\1', text("health") + encode(5)) : whole('\0', HIT_5));
				const bool did_run = !actor->events.empty();
				EXPECT_EQ(actor->take(), did_run ? event + std::to_string(p_from) : "");
				EXPECT_EQ(reports.has("' is not allowed on node /root/Level/Actor from: "), !did_run);
				return did_run;
			};
			EXPECT_EQ(is_allowed(1, 2), c.to_master);
			EXPECT_EQ(is_allowed(2, 2), c.from_master);
			EXPECT_EQ(is_allowed(2, 3), c.between_puppets);
		}
	}
}

TEST_F(Multiplayer, CallsToOneselfStayHere) {
	const Silence silence;
	Reports reports;
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	// 1 is this peer's own id, and RPC_MODE_REMOTE has no local part, so there is nowhere for the
	// call to go.
	actor->call("rpc_id", 1, "hit", 5);
	EXPECT_TRUE(reports.has("RPC 'hit' on yourself is not allowed by selected mode."));
	actor->rset_id(1, "health", 5);
	EXPECT_TRUE(reports.has("RSET for 'health' on yourself is not allowed by selected mode."));
	EXPECT_EQ(actor->take(), "");

	actor->rpc_config("hit", RPC_MODE_REMOTESYNC);
	actor->rset_config("health", RPC_MODE_REMOTESYNC);
	// Actor has no such property. The mode is taken all the same, and the mistake shows up when
	// the set is made.
	actor->rset_config("wealth", RPC_MODE_REMOTESYNC);
	reports.take();
	actor->call("rpc_id", 1, "hit", 5);
	actor->rset_id(1, "health", 6);
	EXPECT_EQ(actor->take(), "hit 5 by 1, health 6 by 1");
	EXPECT_TRUE(reports.empty());
	// What can't be set here is not sent.
	actor->rset("wealth", 5);
	EXPECT_TRUE(reports.has("rset() aborted in local set, property not found:  - wealth."));
	EXPECT_TRUE(peer->sent.empty());
	// A call that fails here was sent before.
	actor->call("rpc", "hit");
	EXPECT_TRUE(reports.has("rpc() aborted in local call:  - "));
	// An announcement and a call with the whole path for each of the peers 2 and 3 make 4.
	EXPECT_EQ(take_sent().size(), 4u);
}

TEST_F(Multiplayer, RefusesWhatCannotBeSent) {
	const Silence silence;
	Reports reports;
	// Takes the reports, so that a message is looked for among those of its own step, and checks
	// that nothing went out before the failure was found.
	const auto fails = [&](const char *p_report) {
		const std::string text = reports.take();
		EXPECT_NE(text.find(p_report), std::string::npos) << text;
		EXPECT_TRUE(peer->sent.empty());
	};
	// 4 is not connected, and -4 and -1 would leave out somebody who is not among the connected
	// peers. INT_MIN has no positive counterpart in an int, so plain negation to find the peer
	// would overflow.
	for (const int id : { 4, -4, -1, INT_MIN }) {
		actor->call("rpc_id", id, "hit", 5);
		fails(("Attempt to remote call unexisting ID: " + std::to_string(id) + ".").c_str());
	}
	const Variant value;
	// The count travels in one byte, as in HIT_5, so 256 is the first number of arguments that
	// does not fit. All the pointers lead to the same empty value.
	ArgumentPointers args(256);
	std::fill_n(static_cast<const Variant **>(args), 256, &value);
	actor->rpcp(2, false, "hit", args, 256);
	fails("Too many arguments >255.");

	Variant::CallError error;
	const Variant two = 2, hit = "hit";
	// The name stands where the id belongs. The second call below passes only the first of the
	// two, so the method is missing altogether.
	const Variant *swapped[] = { &hit, &two };
	actor->call("rpc_id", swapped, 2, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INVALID_ARGUMENT);
	actor->call("rpc_id", swapped, 1, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS);
	EXPECT_TRUE(peer->sent.empty());

	const Ref<MultiplayerAPI> api = stage.tree->get_multiplayer();
	EXPECT_EQ(api->send_bytes(PoolByteArray()), ERR_INVALID_DATA);
	// From here the connection gets worse step by step: first connecting, then no peer at all, and
	// last a disconnected peer, which the tree must not keep.
	peer->status = NetworkedMultiplayerPeer::CONNECTION_CONNECTING;
	actor->call("rpc", "hit", 5);
	fails("Trying to call an RPC via a network peer which is not connected.");
	stage.tree->set_network_peer(nullptr);
	actor->rset("health", 5);
	fails("Trying to RSET while no network peer is active.");
	EXPECT_FALSE(actor->is_network_master());
	EXPECT_EQ(stage.tree->get_network_connected_peers().size(), 0);
	peer->status = NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED;
	stage.tree->set_network_peer(peer);
	EXPECT_FALSE(stage.tree->has_network_peer());
}

TEST_F(Multiplayer, BrokenPacketsChangeNothing) {
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	actor->rset_config("health", RPC_MODE_REMOTE);
	std::string nested;
	// Ten thousand arrays, each holding the next, in 80,000 bytes. Decoding has to give up at some
	// depth and report it, since following every level could use up the stack.
	for (int i = 0; i < 10000; ++i) {
		nested += number(Variant::ARRAY) + number(1);
	}
	// Some of the sizes: 5 bytes hold a kind and a number but no name. Offset 5 puts the path
	// where the name should be, so the body is empty. Offset 17 is the very end of a packet of 5 +
	// 12 bytes, so no path is left. The count '\2' before one value promises an argument that is
	// not there. "free" and "set_health" exist but have no mode, and the mode of the property
	// "health" does not open its setter to calls.
	const struct {
		std::string bytes;
		const char *report;
	} cases[] = {
		{ "", "Size too small." },
		{ std::string("\0\0\0\0\0", 5), "Size too small." },
		{ '\0' + number(7) + HIT_5, "Requested node was not found." },
		{ '\0' + number(0x80000000u | 5) + "Level/Actor", "Size too small." },
		{ '\0' + number(0x80000000u | 17) + std::string("hit123456789"), "Size smaller than declared." },
		{ '\0' + number(0xffffffffu) + HIT_5, "Size smaller than declared." },
		{ whole('\0', HIT_5, "Level/Nobody"), "Failed to get path from RPC: Level/Nobody." },
		{ whole('\0', text("hit") + '\2' + encode(5), ""), "Requested node was not found." },
		{ whole('\0', text("hit") + '\1' + number(99)), "Unable to decode RPC argument." },
		{ whole('\0', text("hit") + '\1' + nested), "Unable to decode RPC argument." },
		{ whole('\0', text("hit") + '\2' + encode(5)), "Unable to decode RPC argument." },
		{ whole('\0', text("hit") + '\0'), "RPC - " },
		{ whole('\0', text("free") + '\0'), "RPC 'free' is not allowed on node /root/Level/Actor from: 2. Mode is 0, master is 1." },
		{ whole('\0', text("set_health") + '\1' + encode(5)), "RPC 'set_health' is not allowed" },
		{ whole('\1', text("name") + encode("X")), "RSET 'name' is not allowed" },
		{ whole('\1', text("health") + number(99)), "Unable to decode RSET value." },
		{ "\2abc", "Size too small." },
		{ "\3", "Size too small." },
		{ "\3Level/Actor", "Tries to confirm a path which was not found in cache." },
		{ "\4", "Size too small." },
	};
	const Silence silence;
	for (const auto &c : cases) {
		Reports reports;
		receive(2, c.bytes);
		const std::string text = reports.take();
		EXPECT_NE(text.find(c.report), std::string::npos) << c.report << "\nbut:\n" << text;
		EXPECT_EQ(actor->take(), "");
	}
	Reports reports;
	// An unknown kind is passed over without a report, unlike the known kinds above that are cut
	// short.
	receive(2, "\5 is for later versions");
	EXPECT_TRUE(reports.empty());
	EXPECT_TRUE(peer->sent.empty());
	// A path without an end is one all the same, and so is an empty one.
	receive(2, '\2' + number(1) + "Level/Actor");
	receive(2, '\2' + number(2));
	EXPECT_EQ(take_sent(), (std::vector<Packet>{ { 2, RELIABLE, '\3' + text("Level/Actor") }, { 2, RELIABLE, '\3' + text("") } }));
}

TEST_F(Multiplayer, WholeObjectsPassOnlyWhenAllowed) {
	const Ref<MultiplayerAPI> api = stage.tree->get_multiplayer();
	actor->rpc_config("take_item", RPC_MODE_REMOTE);
	const Ref<Resource> item(memnew(Resource));
	std::string packet;
	for (const bool is_allowed : { false, true }) {
		api->set_allow_object_decoding(is_allowed);
		actor->call("rpc_id", 2, "take_item", item);
		// The call is the last packet, since an announcement goes before it in the first round.
		// Peer 2 confirms nothing, so both rounds carry the whole path, and the packet can be
		// played back as if 2 had sent it.
		packet = std::get<2>(take_sent().back());
		receive(2, packet);
		EXPECT_EQ(actor->take(), is_allowed ? "Resource by 2" : "EncodedObjectAsID by 2");
	}
	api->set_allow_object_decoding(false);
	const Silence silence;
	Reports reports;
	// This is the packet of the second round, with the whole object in it. The receiver's own
	// setting decides, whatever the sender allowed.
	receive(2, packet);
	EXPECT_TRUE(reports.has("Unable to decode RPC argument."));
	EXPECT_EQ(actor->take(), "");
}

// The object is the same, but who was there before has gone, and knows nothing any more.
TEST_F(Multiplayer, APeerThatConnectsAnewStartsFromNothing) {
	const Ref<MultiplayerAPI> api = stage.tree->get_multiplayer();
	// The old peers stay listed until a poll notices the change and drops them. Then 2 and 3 join
	// again: each gets the whole path until it confirms, and the path is numbered from 1 once
	// more. Both are left connected, as the next use expects.
	const auto begin_anew = [&](const char *p_how) {
		SCOPED_TRACE(p_how);
		EXPECT_EQ(api->get_network_connected_peers().size(), 2);
		api->poll();
		EXPECT_EQ(api->get_network_connected_peers().size(), 0);
		for (const int id : { 2, 3 }) {
			peer->emit_signal("peer_connected", id);
			actor->call("rpc_id", id, "hit", 5);
			EXPECT_EQ(std::get<2>(take_sent().back()), whole('\0', HIT_5));
			receive(id, '\3' + text("Level/Actor"));
		}
		actor->call("rpc", "hit", 5);
		EXPECT_EQ(take_sent(), (std::vector<Packet>{ { 0, RELIABLE, '\0' + number(1) + HIT_5 } }));
	};
	// The status stays connected throughout, so the change has to be noticed by the session and
	// not by the status.
	peer->redial();
	begin_anew("at once");
	// The poll in between sees the disconnected peer, yet 2 and 3 are still listed when
	// begin_anew() starts.
	peer->status = NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED;
	api->poll();
	peer->status = NetworkedMultiplayerPeer::CONNECTION_CONNECTED;
	begin_anew("later");
	peer->emit_signal("server_disconnected");
	begin_anew("when the server is lost");
	// Some poll their peer themselves until somebody is there.
	peer->redial();
	// Peer 4 joins before the API has noticed the new session. The poll must drop 2 and 3 but keep
	// 4, so it can't simply empty the list.
	peer->emit_signal("peer_connected", 4);
	api->poll();
	EXPECT_EQ(api->get_network_connected_peers().size(), 1);
}

TEST_F(Multiplayer, PeersOfABranchStayInIt) {
	const Ref<MultiplayerAPI> custom(memnew(MultiplayerAPI));
	const Ref<TestPeer> branch_peer(memnew(TestPeer));
	custom->set_network_peer(branch_peer);
	// Paths in packets are looked up from this node, so "../Outside" leads out of the branch.
	custom->set_root_node(level);
	Actor *outside = stage.add<Actor>();
	outside->set_name("Outside");
	outside->rpc_config("hit", RPC_MODE_REMOTE);
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	// Tries both ways to reach a node, by the path in the call and by an announced id. Every use
	// announces id 1 again, so a later path has to replace the earlier one.
	const auto call = [&](const char *p_path) {
		branch_peer->incoming.emplace_back(2, RELIABLE, whole('\0', HIT_5, p_path));
		branch_peer->incoming.emplace_back(2, RELIABLE, '\2' + number(1) + text(p_path));
		branch_peer->incoming.emplace_back(2, RELIABLE, '\0' + number(1) + HIT_5);
		custom->poll();
	};
	const Silence silence;
	for (const char *path : { "../Outside", "/root/Outside" }) {
		call(path);
		EXPECT_EQ(outside->take(), "") << path;
	}
	// The path leaves the branch and comes back, so what counts is where the node is and not how
	// the path is written. The sender is not compared, because actor asks the tree's API for it
	// while custom runs the call.
	call("../Level/Actor");
	EXPECT_NE(actor->take(), "");
	// Unless a node was given to them.
	outside->set_custom_multiplayer(custom);
	call("../Outside");
	EXPECT_EQ(outside->take(), "hit 5 by 2, hit 5 by 2");
}

// Whoever announces paths without end stops being answered, and can still call.
TEST_F(Multiplayer, PathsOfAPeerHaveABound) {
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	const std::string path(60000, 'a');
	// The paths come to 200 * 60,000 = 12 million characters. Fewer than 150 confirmations means
	// that the bound must lie below 9 million. No node has this name, and an announcement is
	// confirmed all the same.
	for (int i = 0; i < 200; ++i) {
		receive(2, '\2' + number(i) + path);
	}
	EXPECT_LT(take_sent().size(), 150u);
	receive(2, whole('\0', HIT_5));
	EXPECT_EQ(actor->take(), "hit 5 by 2");
	// The bound is counted for each peer, so what 2 has used up does not silence the answer to 3.
	receive(3, '\2' + number(1) + path);
	EXPECT_EQ(take_sent().size(), 1u);
}

TEST_F(Multiplayer, PathsOfSpawnedNodesAreForgotten) {
	level->call("rpc_id", 2, "hit", 5);
	// Renaming gives one node 9000 paths in turn, as if nodes came and went. Peer 2 confirms none
	// of them.
	for (int i = 0; i < 9000; ++i) {
		actor->set_name("Bullet" + itos(i));
		actor->call("rpc_id", 2, "hit", 5);
	}
	take_sent();
	// Each is announced once.
	level->call("rpc_id", 2, "hit", 5);
	actor->call("rpc_id", 2, "hit", 5);
	// One packet for each call, so neither path is announced again: not Level, though it is older
	// than all the bullets, and not the current Bullet8999.
	EXPECT_EQ(take_sent().size(), 2u);
	actor->set_name("Bullet0");
	actor->call("rpc_id", 2, "hit", 5);
	// Here the two packets are an announcement and a call, so Bullet0 had been forgotten in the
	// meantime.
	EXPECT_EQ(take_sent().size(), 2u);
}

TEST_F(Multiplayer, HandlersMayCloseTheConnectionAndFreeTheRoot) {
	actor->rpc_config("leave", RPC_MODE_REMOTE);
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	const Ref<MultiplayerAPI> api = stage.tree->get_multiplayer();
	peer->incoming.emplace_back(2, RELIABLE, whole('\0', text("leave") + '\0'));
	// Both packets are waiting when the poll begins. The first handler takes the peer away, so the
	// second packet must stay in the queue. The API must also let go of the peer: the one
	// reference left is the fixture's.
	receive(2, whole('\0', HIT_5));
	EXPECT_EQ(actor->take(), "");
	EXPECT_EQ(peer->incoming.size(), 1u);
	EXPECT_EQ(peer->get_reference_count(), 1);

	// A part of the tree may have a connection of its own, below its own root.
	const Ref<MultiplayerAPI> custom(memnew(MultiplayerAPI));
	custom->set_network_peer(peer);
	custom->set_root_node(level);
	actor->set_custom_multiplayer(custom);
	peer->incoming.clear();
	// Relative to the custom root, so "Actor" and not "Level/Actor".
	peer->incoming.emplace_back(2, RELIABLE, whole('\0', HIT_5, "Actor"));
	custom->poll();
	EXPECT_EQ(actor->take(), "hit 5 by 2");
	// Deletes Actor along with its parent, so neither pointer may be used from here on. The API
	// has to notice by itself that its root is gone.
	memdelete(level);
	EXPECT_EQ(custom->get_root_node(), nullptr);
	const Silence silence;
	Reports reports;
	peer->incoming.emplace_back(2, RELIABLE, whole('\0', HIT_5, "Actor"));
	custom->poll();
	EXPECT_TRUE(reports.has("Multiplayer root node was not initialized."));
}

TEST_F(Multiplayer, TheTreePassesOnWhatTheConnectionTells) {
	SignalCounter *counter = stage.add<SignalCounter>();
	const Ref<MultiplayerAPI> old = stage.tree->get_multiplayer();
	for (const char *signal : { "connected_to_server", "connection_failed", "server_disconnected" }) {
		stage.tree->connect(signal, counter, "count");
	}
	// The peer's "connection_succeeded" comes out of the tree as "connected_to_server"; the other
	// two keep their names.
	for (const char *signal : { "connection_succeeded", "connection_failed", "server_disconnected" }) {
		peer->emit_signal(signal);
	}
	EXPECT_EQ(counter->take(), 3);
	EXPECT_EQ(stage.tree->get_network_connected_peers(), (Vector<int>{ 2, 3 }));
	// The tree must stop listening to the API it had before, which the peer still belongs to.
	stage.tree->set_multiplayer(Ref<MultiplayerAPI>(memnew(MultiplayerAPI)));
	peer->emit_signal("server_disconnected");
	EXPECT_EQ(counter->take(), 0);

	// An idle step polls.
	stage.tree->set_multiplayer(old);
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	peer->incoming.emplace_back(3, RELIABLE, whole('\0', HIT_5));
	// The packet waits in the queue through the step without polling, and the step after delivers
	// it.
	stage.tree->set_multiplayer_poll_enabled(false);
	stage.step();
	EXPECT_EQ(actor->take(), "");
	stage.tree->set_multiplayer_poll_enabled(true);
	stage.step();
	EXPECT_EQ(actor->take(), "hit 5 by 3");
}

TEST_F(Multiplayer, CountsTrafficWhileProfiling) {
	const Ref<MultiplayerAPI> api = stage.tree->get_multiplayer();
	EXPECT_EQ(api->get_incoming_bandwidth(), 0);
	// The clock's 32 bits of milliseconds wrap within the second.
	HeadlessOS::get()->fake_ticks = ((uint64_t(1) << 32) - 500) * 1000;
	api->begin_network_profile();
	actor->rpc_config("hit", RPC_MODE_REMOTE);
	// A kind (1 byte), a number (4) and the body (13) make 18. Outgoing traffic is counted without
	// the path and once for each call, although two peers are sent to.
	const int size = int(5 + HIT_5.size());
	actor->call("rpc", "hit", 5);
	receive(2, whole('\0', HIT_5));
	receive(2, "\5");
	HeadlessOS::get()->delay_usec(900000);
	actor->call("rpc", "hit", 5);
	EXPECT_EQ(api->get_outgoing_bandwidth(), 2 * size);
	// Incoming packets count in full: beyond the 18 bytes there are 12 for "Level/Actor" with its
	// zero, and 1 for the packet of unknown kind.
	EXPECT_EQ(api->get_incoming_bandwidth(), size + 13);
	HeadlessOS::get()->delay_usec(200000);
	// The first call is now 1100 ms old and the second 200 ms, so one is left within the last
	// second.
	EXPECT_EQ(api->get_outgoing_bandwidth(), size);
	EXPECT_EQ(api->get_incoming_bandwidth(), 0);
	// Put back before the ASSERT below, which leaves the test at once when it fails.
	HeadlessOS::get()->fake_ticks = 0;

	MultiplayerAPI::ProfilingInfo infos[2];
	// With no room for a result nothing is handed out, and the counts must still be there for the
	// next line. Taking them clears them, so the last attempt finds none.
	EXPECT_EQ(api->take_profiling_frame(infos, 0), 0);
	ASSERT_EQ(api->take_profiling_frame(infos, 2), 1);
	EXPECT_EQ(infos[0].node_path, "/root/Level/Actor");
	EXPECT_EQ(infos[0].rpc_out, 2);
	EXPECT_EQ(infos[0].rpc_in, 1);
	EXPECT_EQ(api->take_profiling_frame(infos, 2), 0);
	api->end_network_profile();
	EXPECT_EQ(api->get_outgoing_bandwidth(), 0);
}
