// Players connect by WebRTC: a script does what a project does, and a made-up native library carries the packets.
#include "modules/webrtc/register_types.h"
#include "modules/webrtc/webrtc_data_channel_zbnative.h"
#include "modules/webrtc/webrtc_peer_connection_zbnative.h"
#include "modules/zbscript/zbscript_language.h"
#include "scene/network/multiplayer_api.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <deque>

namespace {

struct Line;

// One end of a data channel. The engine sees the table alone and hands its data pointer back to
// each function, so a channel must stay at its address while the table is in use.
struct Channel {
	quenra_net_webrtc_data_channel table = {};
	Line *line = nullptr;
	std::string label;
	int id = 0;
	std::deque<std::string> arrived;
	// Owns the bytes that get_packet() last gave out a pointer to; the next call overwrites them.
	std::string taken;

	Channel();
	Channel *get_other() const;
};

// A connection is described by its place in this list.
std::vector<std::unique_ptr<Line>> lines;
// What the library was asked for.
std::string asked;

// One side of a connection. It is connected when each side has the other as its remote and both
// have set their local description.
struct Line {
	quenra_net_webrtc_peer_connection table = {};
	Object *const object;
	std::vector<std::unique_ptr<Channel>> channels;
	Line *other = nullptr;
	std::string next_description;
	bool is_described = false;
	bool is_closed = false;

	explicit Line(Object *p_object);

	int get_state() const {
		if (is_closed) {
			return WebRTCPeerConnection::STATE_CLOSED;
		}
		// The side that offers sets its local description before it knows the other, and counts as
		// connecting from then on.
		if (!other) {
			return is_described ? WebRTCPeerConnection::STATE_CONNECTING : WebRTCPeerConnection::STATE_NEW;
		}
		// This side's own closing was handled above, so here the other one left: the closer sees
		// CLOSED, its partner DISCONNECTED.
		return other->is_closed										  ? WebRTCPeerConnection::STATE_DISCONNECTED
				: other->other && is_described && other->is_described ? WebRTCPeerConnection::STATE_CONNECTED
																	  : WebRTCPeerConnection::STATE_CONNECTING;
	}
};

// The tables pass some pointers as const and some not; taking both here saves each function the
// cast.
Channel &channel_of(const void *p_data) { return *static_cast<Channel *>(const_cast<void *>(p_data)); }
Line &line_of(const void *p_data) { return *static_cast<Line *>(const_cast<void *>(p_data)); }

Channel *Channel::get_other() const {
	// Both sides create their channels themselves and are paired by equal ids. Without a partner
	// the loop runs over its own channels, but the check inside lets none of them match.
	for (const auto &channel : line->other ? line->other->channels : line->channels) {
		if (line->other && channel->id == id) {
			return channel.get();
		}
	}
	return nullptr;
}

Channel::Channel() {
	// The functions are lambdas without captures, as plain function pointers require, so this
	// pointer is their one way back to the channel.
	table.data = this;
	table.get_packet = [](void *p_data, const uint8_t **r_buffer, quenra_int *r_size) -> quenra_error {
		Channel &channel = channel_of(p_data);
		// The packet moves out of the queue before its address is given away. The queue must not
		// be empty here, so callers ask for the packet count first.
		channel.taken = channel.arrived.front();
		channel.arrived.pop_front();
		*r_buffer = reinterpret_cast<const uint8_t *>(channel.taken.data());
		*r_size = int(channel.taken.size());
		return OK;
	};
	table.put_packet = [](void *p_data, const uint8_t *p_buffer, quenra_int p_size) -> quenra_error {
		Channel *other = channel_of(p_data).get_other();
		if (!other) {
			return ERR_UNAVAILABLE;
		}
		other->arrived.emplace_back(p_buffer, p_buffer + p_size);
		return OK;
	};
	table.get_available_packet_count = [](const void *p_data) { return quenra_int(channel_of(p_data).arrived.size()); };
	table.get_max_packet_size = [](const void *) -> quenra_int { return 70000; };
	table.get_ready_state = [](const void *p_data) -> quenra_int {
		const Channel &channel = channel_of(p_data);
		// A connection alone isn't enough: the channel opens when the other side has one with the
		// same id.
		return channel.line->get_state() == WebRTCPeerConnection::STATE_CONNECTED && channel.get_other()
				? WebRTCDataChannel::STATE_OPEN
				: WebRTCDataChannel::STATE_CONNECTING;
	};
	table.get_label = [](const void *p_data) { return channel_of(p_data).label.c_str(); };
	table.get_protocol = [](const void *) -> const char * { return nullptr; };
}

Line::Line(Object *p_object) : object(p_object) {
	table.data = this;
	table.get_connection_state = [](const void *p_data) -> quenra_int { return line_of(p_data).get_state(); };
	table.initialize = [](void *, const quenra_dictionary *p_configuration) -> quenra_error {
		asked += "initialize " + std::to_string(reinterpret_cast<const Dictionary *>(p_configuration)->size()) + "\n";
		return OK;
	};
	table.create_data_channel = [](void *p_data, const char *p_label, const quenra_dictionary *p_options) -> quenra_object * {
		const Dictionary &options = *reinterpret_cast<const Dictionary *>(p_options);
		// The label and options are noted before the refusal below, so a refused channel shows up
		// in the notes as well.
		asked += std::string(p_label) + " " + String(Variant(options)).utf8().get_data() + "\n";
		if (strcmp(p_label, "refused") == 0) {
			return nullptr;
		}
		// Held by unique_ptr, so that the table's address stays valid when the vector grows.
		Channel *channel = line_of(p_data).channels.emplace_back(std::make_unique<Channel>()).get();
		channel->line = &line_of(p_data);
		channel->label = p_label;
		channel->id = options.get("id", 0);
		WebRTCDataChannelZBNative *made = memnew(WebRTCDataChannelZBNative);
		made->set_native_webrtc_data_channel(&channel->table);
		// The cast to Object comes first, because reinterpret_cast wouldn't adjust the pointer to
		// the base class.
		return reinterpret_cast<quenra_object *>(static_cast<Object *>(made));
	};
	table.create_offer = [](void *p_data) -> quenra_error {
		// Only remembers the offer; the signal comes with the next poll(). An answer is put off in
		// the same way.
		line_of(p_data).next_description = "offer";
		return OK;
	};
	table.set_remote_description = [](void *p_data, const char *p_type, const char *p_sdp) -> quenra_error {
		// The made-up description is the index of a line in the list, as poll() sends it, so "1"
		// leads to the second connection.
		line_of(p_data).other = lines[atoi(p_sdp)].get();
		if (strcmp(p_type, "offer") == 0) {
			line_of(p_data).next_description = "answer";
		}
		return OK;
	};
	table.set_local_description = [](void *p_data, const char *, const char *) -> quenra_error {
		line_of(p_data).is_described = true;
		return OK;
	};
	table.poll = [](void *p_data) -> quenra_error {
		Line &line = line_of(p_data);
		for (size_t i = 0; i < lines.size() && !line.next_description.empty(); ++i) {
			if (lines[i].get() == &line) {
				// Emptied before the signal goes out, because its handlers may set descriptions at
				// once. The empty text also ends the loop.
				const std::string type = std::exchange(line.next_description, "");
				line.object->emit_signal("session_description_created", type.c_str(), itos(i));
			}
		}
		return OK;
	};
	table.close = [](void *p_data) { line_of(p_data).is_closed = true; };
}

constexpr quenra_net_webrtc_library LIBRARY = {
	.unregistered = [] { asked += "unregistered\n"; },
	.create_peer_connection = [](quenra_object *p_object) -> quenra_error {
		auto *connection = static_cast<WebRTCPeerConnectionZBNative *>(reinterpret_cast<Object *>(p_object));
		// The list owns the line and the engine's object borrows its table, so the list may be
		// cleared only when the connections are gone.
		connection->set_native_webrtc_peer_connection(&lines.emplace_back(std::make_unique<Line>(connection))->table);
		return OK;
	},
};

// Each player has a branch of the tree, with connections of its own.
const char *const ROOM = R"(
extends Node
var players = []
var heard = []

class Avatar extends Node:
	remote func greet(text):
		var who = multiplayer.get_rpc_sender_id()
		get_node("../..").heard.append("%d hears %s from %d" % [multiplayer.get_network_unique_id(), text, who])
		if text != "thanks":
			rpc_id(who, "greet", "thanks")

func hear(a, b = null, c = null):
	heard.append("%s" % a if b == null else "%s %s" % [a, b] if c == null else "%s %s %s" % [b, c, a])

func tell():
	var text = PoolStringArray(heard).join(", ")
	heard = []
	return text

func add_player(id, is_client = false):
	var player = WebRTCMultiplayer.new()
	player.initialize(id, is_client)
	for what in ["peer_connected", "peer_disconnected", "connection_succeeded", "server_disconnected"]:
		player.connect(what, self, "hear", [id, what])
	var branch = Node.new()
	add_child(branch)
	branch.custom_multiplayer = MultiplayerAPI.new()
	branch.custom_multiplayer.root_node = branch
	branch.custom_multiplayer.network_peer = player
	var avatar = Avatar.new()
	avatar.name = "Avatar"
	avatar.custom_multiplayer = branch.custom_multiplayer
	branch.add_child(avatar)
	players.append(player)
	return player

func join(a, b):
	for pair in [[a, b], [b, a]]:
		var connection = WebRTCPeerConnection.new()
		connection.initialize()
		connection.connect("session_description_created", self, "carry", pair)
		pair[0].add_peer(connection, pair[1].get_unique_id())
	a.get_peer(b.get_unique_id()).connection.create_offer()

func carry(type, sdp, from, to):
	from.get_peer(to.get_unique_id()).connection.set_local_description(type, sdp)
	to.get_peer(from.get_unique_id()).connection.set_remote_description(type, sdp)

func poll(times = 4):
	for i in times:
		for branch in get_children():
			branch.custom_multiplayer.poll()

func send(from, target, mode, text):
	from.set_target_peer(target)
	from.transfer_mode = mode
	return from.put_packet(text.to_utf8())

func read(player):
	player.poll()
	while player.get_available_packet_count() > 0:
		var who = player.get_packet_peer()
		heard.append("%d %s" % [who, player.get_packet().get_string_from_utf8()])
	return tell()

func leave():
	for branch in get_children():
		branch.custom_multiplayer.network_peer = null
		branch.free()
	players = []

func calls():
	var a = add_player(1)
	var b = add_player(2)
	join(a, b)
	poll()
	get_child(0).get_node("Avatar").rpc("greet", "hello")
	poll()
	a.get_peer(2).connection.close()
	poll()
	return tell()

func packets():
	for i in 4:
		add_player(i + 2)
	for i in 3:
		join(players[i + 1], players[0])
	poll()
	tell()
	var result = []
	# The reliable channel is read first, and the players take turns.
	for i in [1, 2]:
		send(players[i], 2, 0, "late")
		send(players[i], 0, 1, "then")
		send(players[i], 2, 2, "first")
	result.append(read(players[0]))
	send(players[0], -3, 2, "not to 3")
	for i in [1, 2, 3]:
		result.append(read(players[i]))
	result.append(send(players[0], 7, 2, "nobody"))
	return PoolStringArray(result).join("\n")

# A client knows nobody before the server.
func server():
	var client = add_player(3, true)
	var friend = add_player(2)
	var server = add_player(1)
	join(client, friend)
	poll()
	heard.append("status %d" % client.get_connection_status())
	join(client, server)
	poll()
	client.remove_peer(1)
	heard.append("status %d" % client.get_connection_status())
	return tell()

func close_all(_id = null):
	heard.append("closing")
	for player in players:
		player.close()

func drop(_id = null):
	heard.append("dropping")
	leave()

func replace(_id, player):
	heard.append("replacing")
	player.add_peer(WebRTCPeerConnection.new(), 2)

func handlers():
	var result = []
	for what in ["peer_connected", "connection_succeeded", "peer_disconnected", "server_disconnected"]:
		for handler in ["close_all", "drop"]:
			var server = add_player(1)
			var client = add_player(3, true)
			client.connect(what, self, handler)
			join(client, server)
			join(client, add_player(2))
			client = null
			server = null
			poll()
			if players.size() > 0 and players[1].has_peer(1):
				players[1].get_peer(1).connection.close()
				poll()
			result.append("left" if "closing" in heard or "dropping" in heard else "stayed")
			tell()
			leave()
	var player = add_player(1)
	join(player, add_player(2))
	player.connect("peer_connected", self, "replace", [player], CONNECT_ONESHOT)
	poll()
	result.append(player.get_peer(2).connected)
	leave()
	return PoolStringArray(result).join(" ")
)";

// Runs one function of the ROOM script for each scenario and compares the text it returns. Its
// players share one tree and one thread, so packets move when the script polls.
class WebRTC : public testing::Test {
protected:
	SceneStage stage;
	ZBScriptLanguage *language = nullptr;
	Node *room = nullptr;

	void SetUp() override {
		register_webrtc_types();
		ClassDB::register_class<QNRScript>();
		ClassDB::register_virtual_class<ZBScriptFunctionState>();
		WebRTCPeerConnectionZBNative::set_default_library(&LIBRARY);
		language = memnew(ZBScriptLanguage);
		// The language has to be running before the script is compiled, and the script compiled
		// before the room takes it.
		language->init();
		Ref<QNRScript> script(memnew(QNRScript));
		script->set_source_code(ROOM);
		ASSERT_EQ(script->reload(), OK);
		room = stage.add<Node>();
		room->set_script(script.get_ref_ptr());
		// Each test starts with empty notes; the former TearDown() has left "unregistered" in
		// them.
		asked.clear();
	}
	void TearDown() override {
		// The players go first, then the room with its script instance, then the language. The
		// lines are cleared last, since the connections use their tables.
		room->call("leave");
		memdelete(room);
		memdelete(language);
		WebRTCPeerConnectionZBNative::set_default_library(nullptr);
		lines.clear();
	}
	std::string run(const char *p_function) { return String(room->call(p_function)).utf8().get_data(); }
};

} // namespace

TEST_F(WebRTC, CarriesRemoteCalls) {
	// Player 2 is polled after player 1, so it answers the offer and sees the connection within
	// the same round, before player 1 does. Closing one side is heard by both.
	EXPECT_EQ(run("calls"),
			"2 peer_connected 1, 1 peer_connected 2, 2 hears hello from 1, 1 hears thanks from 2, 1 peer_disconnected 2, "
			"2 peer_disconnected 1");
	const std::string channels = "initialize 0\n"
								 "reliable {id:1, negotiated:True, ordered:True}\n"
								 "ordered {id:2, maxPacketLifetime:1, negotiated:True, ordered:True}\n"
								 "unreliable {id:3, maxPacketLifetime:1, negotiated:True, ordered:False}\n";
	// Each side initializes its own connection and creates the same three channels, so the notes
	// come twice.
	EXPECT_EQ(asked, channels + channels);
}

TEST_F(WebRTC, DeliversToWhomIsMeant) {
	Reports reports;
	const Silence silence;
	// Player 2 reads from 3 and 4. Then it sends to -3, which means everybody but 3: the empty
	// line is what 3 read, and 4 and 5 have the message. The last line is the error code for the
	// unknown peer 7.
	EXPECT_EQ(run("packets"), "3 first, 4 first, 3 then, 4 then, 3 late, 4 late\n\n2 not to 3\n2 not to 3\n31");
	EXPECT_TRUE(reports.has("Invalid target peer: 7."));
}

TEST_F(WebRTC, CanLookLikeAServersGame) {
	// The friend hears of the client at once, but the client stays at status 1 and tells of nobody
	// until the server is there. Then it announces the server, its success and the friend, in that
	// order. Losing the server brings it to status 0.
	EXPECT_EQ(run("server"),
			"2 peer_connected 3, status 1, 1 peer_connected 3, 3 peer_connected 1, 3 connection_succeeded, 3 peer_connected 2, "
			"3 peer_disconnected 1, 3 server_disconnected, status 0");
}

TEST_F(WebRTC, HandlersMayLeave) {
	const Silence silence;
	// Four signals with two handlers each give eight times "left". False comes from the last
	// scenario: a handler puts a new connection in the place of peer 2, and the new one must not
	// be marked as connected.
	EXPECT_EQ(run("handlers"), "left left left left left left left left False");
}

TEST_F(WebRTC, PassesTextsToLibraries) {
	const Ref<WebRTCPeerConnection> connection(WebRTCPeerConnection::create());
	const Ref<WebRTCDataChannel> channel = connection->create_data_channel(String::utf8("grün"));
	EXPECT_EQ(asked, "grün {}\n");
	// The label comes back byte by byte.
	EXPECT_EQ(channel->get_label(), String("gr\xc3\xbcn"));
	EXPECT_EQ(channel->get_protocol(), "");
	EXPECT_TRUE(connection->create_data_channel("refused").is_null());
}

TEST_F(WebRTC, NeedsALibrary) {
	Reports reports;
	const Silence silence;
	asked.clear();
	// Taking the library away calls its unregistered function, which writes the note checked
	// below.
	WebRTCPeerConnectionZBNative::set_default_library(nullptr);
	EXPECT_EQ(asked, "unregistered\n");
	// An object comes back even without a library. Its calls have to report the empty interface
	// and return a fixed answer.
	const Ref<WebRTCPeerConnection> connection(WebRTCPeerConnection::create());
	EXPECT_TRUE(reports.has("Default ZBNative WebRTC implementation not defined."));
	reports.take();
	EXPECT_EQ(connection->get_connection_state(), WebRTCPeerConnection::STATE_DISCONNECTED);
	EXPECT_EQ(reports.take(),
			"WebRTCPeerConnectionZBNative::get_connection_state: Condition \"interface == 0\" is true. Returned: STATE_DISCONNECTED");
	EXPECT_TRUE(connection->create_data_channel("x").is_null());
	// A channel that was given no table counts as closed.
	const Ref<WebRTCDataChannel> channel(memnew(WebRTCDataChannelZBNative));
	EXPECT_EQ(channel->get_ready_state(), WebRTCDataChannel::STATE_CLOSED);
}
