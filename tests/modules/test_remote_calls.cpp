// Two processes of this program play together: the tests here are the server, and start the other player with a test of its own.
#include "core/engine/os.h"
#include "core/formats/marshalls.h"
#include "modules/zbscript/zbscript_language.h"
#include "scene/network/multiplayer_api.h"
#include "tests/loopback.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <filesystem>
#include <random>
#include <spawn.h>
#include <sys/wait.h>

namespace {

constexpr const char *PORT_VARIABLE = "REMOTE_CALLS_PORT";
// For a longer siege than a test has time for.
constexpr const char *SECONDS_VARIABLE = "REMOTE_CALLS_HOSTILE_SECONDS";

// One TCP connection between the peers 1 and 2.
class TcpPeer : public NetworkedMultiplayerPeer {
	OBJECT_CLASS(TcpPeer, NetworkedMultiplayerPeer);

	const Ref<PacketPeerStream> packets{ memnew(PacketPeerStream) };
	Ref<StreamPeerTCP> stream;
	int id = 0;
	int available = 0;
	bool is_announced = false;

	int _other() const { return 3 - id; }

public:
	void open(const Ref<StreamPeerTCP> &p_stream, int p_id) {
		stream = p_stream;
		packets->set_stream_peer(p_stream);
		id = p_id;
	}
	// Until something comes, or the other side is gone; too long a silence means that the test has failed.
	void wait() const {
		if (packets->get_available_packet_count() == 0 && stream->get_status() == StreamPeerTCP::STATUS_CONNECTED) {
			ASSERT_EQ(stream->wait(NetSocket::POLL_TYPE_IN, 10), OK);
		}
	}
	void close() {
		available = 0;
		stream->disconnect_from_host();
	}

	void set_transfer_mode(TransferMode p_mode) override {}
	TransferMode get_transfer_mode() const override { return TRANSFER_MODE_RELIABLE; }
	void set_target_peer(int p_peer_id) override {}
	int get_packet_peer() const override { return _other(); }
	bool is_server() const override { return id == TARGET_PEER_SERVER; }
	void poll() override {
		if (!std::exchange(is_announced, true)) {
			emit_signal("peer_connected", _other());
		}
		available = packets->get_available_packet_count();
		if (available == 0 && get_connection_status() == CONNECTION_DISCONNECTED) {
			emit_signal("peer_disconnected", _other());
		}
	}
	int get_unique_id() const override { return id; }
	void set_refuse_new_connections(bool p_enable) override {}
	bool is_refusing_new_connections() const override { return false; }
	ConnectionStatus get_connection_status() const override {
		return available > 0 || stream->get_status() == StreamPeerTCP::STATUS_CONNECTED ? CONNECTION_CONNECTED : CONNECTION_DISCONNECTED;
	}

	int get_available_packet_count() const override { return available; }
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override {
		--available;
		return packets->get_packet(r_buffer, r_buffer_size);
	}
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override { return packets->put_packet(p_buffer, p_buffer_size); }
	int get_max_packet_size() const override { return packets->get_max_packet_size(); }
};

// What both sides run. The server is the master: nobody may order it, nor touch its gold.
const char *const PLAYER = R"(
extends Node
var heard = []
var broken = []
remote var note = ""
puppet var gold = 100 setget set_gold
var key = "hidden" setget set_key

func set_gold(value):
	gold = value
	broken.append("gold")
func set_key(value):
	key = value
	broken.append("key")
remote func greet(name):
	heard.append("%s from %d" % [name, get_tree().get_rpc_sender_id()])
	if is_network_master():
		rpc_id(get_tree().get_rpc_sender_id(), "greet", "You too, " + str(name))
master func ask(question = ""):
	heard = ["asked"]
puppetsync func order(what = ""):
	broken.append("order")
func secret(what = ""):
	broken.append("secret")
)";

class RemoteCalls : public testing::Test {
protected:
	SceneStage stage;
	ZBScriptLanguage *language = nullptr;
	Ref<TcpPeer> peer{ memnew(TcpPeer) };
	Node *player = nullptr;

	void SetUp() override {
		ClassDB::register_class<QNRScript>();
		ClassDB::register_virtual_class<ZBScriptFunctionState>();
		language = memnew(ZBScriptLanguage);
		language->init();
		Ref<QNRScript> script(memnew(QNRScript));
		script->set_source_code(PLAYER);
		ASSERT_EQ(script->reload(), OK);
		player = stage.add<Node>();
		player->set_name("Player");
		player->set_script(script.get_ref_ptr());
	}
	void TearDown() override {
		stage.tree->set_network_peer(nullptr);
		memdelete(player);
		memdelete(language);
	}

	// Starts the other player, which runs the named test.
	void serve(const char *p_guest, pid_t &r_guest) {
		const Ref<TCP_Server> server(memnew(TCP_Server));
		setenv(PORT_VARIABLE, std::to_string(listen_anywhere(*server.ptr())).c_str(), 1);
		const std::string program = std::filesystem::read_symlink("/proc/self/exe");
		const std::string filter = std::string("--gtest_filter=RemoteCalls.DISABLED_") + p_guest;
		const char *args[] = { "sh", "-c", "unset GTEST_TOTAL_SHARDS GTEST_SHARD_INDEX; exec $EMULATOR \"$0\" \"$@\"", program.c_str(),
			filter.c_str(), "--gtest_also_run_disabled_tests", "--gtest_brief=1", nullptr };
		ASSERT_EQ(posix_spawn(&r_guest, "/bin/sh", nullptr, nullptr, const_cast<char **>(args), environ), 0);
		Ref<StreamPeerTCP> stream;
		while (stream.is_null()) {
			ASSERT_EQ(waitpid(r_guest, nullptr, WNOHANG), 0) << "The guest ended early.";
			OS::get_singleton()->delay_usec(1000);
			stream = server->take_connection();
		}
		join(stream, 1);
	}
	void join_server() {
		const char *port = getenv(PORT_VARIABLE);
		ASSERT_TRUE(port) << "This runs as the guest of another test.";
		const Ref<StreamPeerTCP> stream(memnew(StreamPeerTCP));
		stream->connect_to_host(IP_Address("127.0.0.1"), uint16_t(atoi(port)));
		while (stream->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
			stream->wait(NetSocket::POLL_TYPE_OUT);
		}
		join(stream, 2);
	}
	void join(const Ref<StreamPeerTCP> &p_stream, int p_id) {
		ASSERT_EQ(p_stream->get_status(), StreamPeerTCP::STATUS_CONNECTED);
		p_stream->set_no_delay(true);
		peer->open(p_stream, p_id);
		stage.tree->set_network_peer(peer);
		stage.step();
	}
	bool is_playing() const {
		return peer->get_connection_status() == NetworkedMultiplayerPeer::CONNECTION_CONNECTED && !HasFatalFailure();
	}
	void wait_for_guest(pid_t p_guest) {
		peer->close();
		int status = -1;
		EXPECT_EQ(waitpid(p_guest, &status, 0), p_guest);
		EXPECT_EQ(status, 0);
	}
	std::string get(const char *p_property) const { return String(player->get(p_property)).utf8().get_data(); }
};

} // namespace

TEST_F(RemoteCalls, TravelBetweenProcesses) {
	pid_t guest = 0;
	serve("Friend", guest);
	while (is_playing()) {
		peer->wait();
		stage.step();
	}
	wait_for_guest(guest);
	EXPECT_EQ(get("heard"), "[Ann from 2]");
	EXPECT_EQ(get("note"), "hello");
}

TEST_F(RemoteCalls, DISABLED_Friend) {
	join_server();
	player->rset("note", "hello");
	player->call("rpc", "greet", "Ann");
	while (is_playing() && get("heard") == "[]") {
		peer->wait();
		stage.step();
	}
	EXPECT_EQ(get("heard"), "[You too, Ann from 1]");
}

TEST_F(RemoteCalls, SurviveAHostilePeer) {
	const Silence silence;
	Reports reports;
	pid_t guest = 0;
	serve("Enemy", guest);
	const int node_count = stage.tree->get_node_count();
	while (is_playing() && get("heard").find("goodbye") == std::string::npos) {
		peer->wait();
		stage.step();
	}
	wait_for_guest(guest);
	EXPECT_EQ(get("broken"), "[]");
	EXPECT_EQ(get("gold"), "100");
	EXPECT_EQ(get("key"), "hidden");
	EXPECT_EQ(player->get_name(), "Player");
	EXPECT_EQ(stage.tree->get_node_count(), node_count);
	// What is allowed got through to the last.
	EXPECT_EQ(get("heard"), "[asked, goodbye from 2]");
	EXPECT_LT(reports.take().size(), 1u << 20);
}

// Sends packets that are right, damaged, cut short or nothing but noise.
TEST_F(RemoteCalls, DISABLED_Enemy) {
	join_server();
	std::mt19937 random(20);
	const auto pick = [&random](int p_count) { return int(random() % uint32_t(p_count)); };
	const auto append = [](std::string &r_packet, const Variant &p_value) {
		Vector<uint8_t> bytes;
		encode_variant(p_value, bytes, true);
		r_packet.append(reinterpret_cast<const char *>(bytes.ptr()), bytes.size());
	};
	const Variant values[] = { Variant(), 7, "text", 0.5, Array{ Array{ 1 }, Dictionary() }, NodePath("/root"), Ref<TcpPeer>(peer),
		PoolStringArray(), Transform() };
	const char *names[] = { "greet", "ask", "order", "secret", "set_gold", "queue_free", "free", "set_name", "call", "rpc", "note", "gold",
		"key", "name", "script", "multiplayer" };
	const char *paths[] = { "Player", "/root/Player", ".", "..", "Player:gold", "" };
	const auto number = [](uint32_t p_number) { return std::string(reinterpret_cast<const char *>(&p_number), sizeof(p_number)); };

	const auto drop_answers = [this] {
		for (peer->poll(); peer->get_available_packet_count() > 0;) {
			const uint8_t *answer;
			int size;
			peer->get_packet(&answer, size);
		}
	};
	const char *seconds = getenv(SECONDS_VARIABLE);
	const uint64_t end = OS::get_singleton()->get_ticks_usec() + uint64_t((seconds ? atof(seconds) : 0.3) * 1e6);
	int64_t count = 0;
	while (OS::get_singleton()->get_ticks_usec() < end) {
		std::string packet;
		const char kind = char(pick(5));
		if (kind < 2) {
			packet = names[pick(std::size(names))] + std::string(1, '\0');
			const int value_count = kind == 1 ? 1 : pick(3);
			if (kind == 0) {
				packet += char(value_count);
			}
			for (int i = 0; i < value_count; ++i) {
				append(packet, values[pick(std::size(values))]);
			}
			const bool has_path = pick(4) > 0;
			packet = kind + number(has_path ? 0x80000000u | uint32_t(5 + packet.size()) : pick(8)) + packet;
		} else if (kind == 2) {
			packet = kind + number(pick(8));
		} else {
			packet = kind;
		}
		packet += paths[pick(2) ? 0 : pick(std::size(paths))] + std::string(1, '\0');

		for (int damage = pick(3) ? 0 : pick(8); damage > 0; --damage) {
			packet[pick(int(packet.size()))] = char(random());
		}
		if (pick(4) == 0) {
			packet.resize(pick(int(packet.size())) + 1);
		}
		if (pick(16) == 0) {
			packet.resize(1 + pick(2000));
			std::generate(packet.begin() + pick(2), packet.end(), [&random] { return char(random()); });
		}
		ASSERT_EQ(peer->put_packet(reinterpret_cast<const uint8_t *>(packet.data()), int(packet.size())), OK);
		++count;
		// They must not fill the line.
		drop_answers();
	}
	if (seconds) {
		printf("Sent %lld packets.\n", static_cast<long long>(count));
	}
	player->rpcp(1, false, "ask", nullptr, 0);
	player->call("rpc", "greet", "goodbye");
	// Leaving with answers unread would break the connection before the server has read the last packets.
	while (is_playing()) {
		drop_answers();
		peer->wait();
	}
}
