// The player as an editor sees it: each test listens, starts the player on tests/projects/debugged and talks to it.
#include "core/network/packet_peer.h"
#include "core/object/encoded_object_as_id.h"
#include "tests/loopback.h"
#include "tests/process.h"
#include "tests/temporary_dir.h"

#include <chrono>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

// The text is copied into the std::string before the temporary that holds it goes. Arrays come out
// as "[1, total, 7]", the form that the expected values below rely on.
std::string to_text(const Variant &p_value) { return String(p_value).utf8().get_data(); }

// The order of the members matters: the command line of the player is made from dir and port, so
// both must be declared before it, and the server listens before the player looks for it.
struct Editor {
	TemporaryDir dir;
	Ref<TCP_Server> server{ memnew(TCP_Server) };
	const uint16_t port = listen_anywhere(*server.ptr());
	Process player;
	Ref<StreamPeerTCP> connection;
	Ref<PacketPeerStream> packets{ memnew(PacketPeerStream) };
	// All messages that came, in short.
	std::string heard;
	// 0 means not found yet; the constructor asks until the player names the node.
	int64_t game = 0;
	// One clock for the whole test: every loop that asks is_late() shares the same 300 seconds.
	const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();

	// Only a player that hangs is: a busy machine may take a minute for what else takes a second.
	bool is_late() const { return std::chrono::steady_clock::now() - begin > std::chrono::seconds(300); }

	static std::vector<std::string> make_command(const std::string &p_dir, uint16_t p_port, const std::vector<std::string> &p_options) {
		// The shell takes the first argument after its script as $0, here the file for the output,
		// and the rest as "$@". $EMULATOR stays unquoted so that it vanishes when empty and may
		// hold several words. Thanks to exec the player replaces the shell, and its exit status is
		// the one that get_output() sees.
		std::vector<std::string> command = { "env", "XDG_DATA_HOME=" + p_dir, "XDG_CONFIG_HOME=" + p_dir, "sh", "-c",
			"exec $EMULATOR \"$@\" >\"$0\" 2>&1", p_dir + "/output",
			std::filesystem::read_symlink("/proc/self/exe").replace_filename("player"), "--no-window", "--audio-driver", "Dummy",
			"--fixed-fps", "60", "--path", std::filesystem::absolute("tests/projects/debugged"), "--remote-debug",
			"localhost:" + std::to_string(p_port) };
		command.insert(command.end(), p_options.begin(), p_options.end());
		return command;
	}

	explicit Editor(const std::vector<std::string> &p_options = {}) :
			player(make_command(dir.path("").utf8().get_data(), port, p_options)) {
		while (!server->is_connection_available() && !is_late()) {
			usleep(1000);
		}
		connection = server->take_connection();
		// Nobody came in time. An unconnected peer lets the calls below work on an object, and
		// take() then returns false.
		if (connection.is_null()) {
			connection.instance();
		}
		while (connection->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
			usleep(1000);
		}
		// A packet must fit into the buffer whole, and the order "fill" makes for an answer of
		// about 5000000 bytes.
		packets->set_input_buffer_max_size(16 * 1024 * 1024);
		packets->set_stream_peer(connection);
		// It answers before the scene is there.
		while (game == 0 && !is_late()) {
			game = find_node("Game");
		}
	}

	void send(const Array &p_command) { packets->put_var(p_command); }
	// Goes past the packets, so the bytes arrive without a length in front.
	void write(const std::vector<uint8_t> &p_bytes) { connection->put_data(p_bytes.data(), int(p_bytes.size())); }

	// False when the player has nothing to say any more.
	bool take(Variant &r_value) {
		// Packets are counted before the connection is looked at, so what came before a
		// disconnection is still delivered.
		while (packets->get_available_packet_count() == 0) {
			if (!connection->is_connected_to_host() || is_late()) {
				return false;
			}
			usleep(1000);
		}
		return packets->get_var(r_value) == OK;
	}

	// The values of the next message with that name.
	Array wait_for(const std::string &p_name) {
		// A message is a row of packets: its name, the number of values, then each value. The
		// values of unwanted messages must be read too, or the next name would be taken from among
		// them. Those messages are then gone, except for their trace in heard, so callers must
		// wait in the order in which messages come.
		Variant name, count, value;
		while (take(name) && take(count)) {
			Array values;
			for (int i = 0; i < int(count) && take(value); ++i) {
				values.push_back(value);
			}
			heard += to_text(name) + " " + to_text(values).substr(0, 200) + "\n";
			if (to_text(name) == p_name) {
				return values;
			}
		}
		ADD_FAILURE() << "No " << p_name << " after:\n" << heard.substr(heard.length() > 1500 ? heard.length() - 1500 : 0);
		return Array();
	}
	std::string hear(const std::string &p_name) { return to_text(wait_for(p_name)); }
	void hear_until(const std::string &p_name, const char *p_text) {
		// Without the check for failures this would never end once the player is gone, as
		// wait_for() then returns an empty list at once.
		while (hear(p_name).find(p_text) == std::string::npos && !testing::Test::HasFailure()) {
		}
	}

	// An answer is recognised by its name alone. If an earlier question of the same kind was sent
	// without reading its answer, that one is returned here.
	Array ask(const Array &p_command, const std::string &p_answer) {
		send(p_command);
		return wait_for(p_answer);
	}

	// 0 when the scene has no such node.
	int64_t find_node(const char *p_name) {
		const Array tree = ask({ "request_scene_tree" }, "message:scene_tree");
		// The tree is a flat list with four values for each node, the name second and the id last.
		// The first node with the name wins.
		for (int i = 0; i + 3 < tree.size(); i += 4) {
			if (String(tree[i + 1]) == p_name) {
				return tree[i + 3];
			}
		}
		return 0;
	}
	// Type, hint, hint string, usage and value, or an empty list.
	Array inspect(int64_t p_id, const char *p_property) {
		const Array answer = ask({ "inspect_object", p_id }, "message:inspect_object");
		for (const Variant &entry : answer.size() == 3 ? Array(answer[2]) : Array()) {
			if (String(Array(entry)[0]) == p_property) {
				// The end of slice() is included, so this gives five values, 1 to 5, without the
				// name at 0.
				return Array(entry).slice(1, 5);
			}
		}
		return Array();
	}
	// Ends a game that stays alone, once it has reported this.
	void end_after(const char *p_report) {
		// Reads the file, not the connection, which may be closed by now. An empty report is found
		// at once.
		while (dir.read("output").find(p_report) == std::string::npos && !is_late()) {
			usleep(10000);
		}
		dir.write("end", "");
	}
	// What the player has printed, once it has ended as it should.
	std::string get_output() {
		// The status 7 tells the game's own ending from a crash or an ordinary exit. Waiting comes
		// first, so that the output is complete.
		EXPECT_EQ(player.wait(), 7);
		const std::string output = dir.read("output");
		EXPECT_EQ(output.find("Sanitizer"), std::string::npos) << output;
		return output;
	}
	void order(const char *p_order) { send({ "set_object_property", game, "order", p_order }); }
	// Comes back when it is done: the player may take further commands before the frame that does it.
	void order_and_wait(const char *p_order) {
		order(p_order);
		// The script replaces the order when it has carried it out, so the last value of the
		// inspection, the property's own, differs from then on.
		while (to_text(inspect(game, "order").back()) == p_order && !is_late()) {
		}
	}
	// Function and line of each level.
	std::string get_stack() {
		std::string text;
		for (const Variant &level : ask({ "get_stack_dump" }, "stack_dump")) {
			text += to_text(Dictionary(level)["function"]) + ":" + to_text(Dictionary(level)["line"]) + " ";
		}
		return text;
	}
};

} // namespace

TEST(ScriptDebuggerRemote, StopsAndShowsScripts) {
	Editor editor;
	editor.send({ "breakpoint", "res://game.qs", 29, true });
	editor.order("count");
	EXPECT_EQ(editor.hear("debug_enter"), "[True, Breakpoint]");
	EXPECT_EQ(editor.get_stack(), "count:29 _process:22 ");
	editor.send({ "step" });
	editor.wait_for("debug_enter");
	EXPECT_EQ(editor.get_stack(), "add:25 count:29 _process:22 ");
	// "next" stays in the function, and at its end goes on in the caller: after add:26 comes
	// count:30.
	for (const char *place : { "add:26 count:29 _process:22 ", "count:30 _process:22 ", "count:31 _process:22 " }) {
		editor.send({ "next" });
		editor.wait_for("debug_exit");
		editor.wait_for("debug_enter");
		EXPECT_EQ(editor.get_stack(), place);
	}
	const Array variables = editor.ask({ "get_stack_frame_vars", 0 }, "stack_frame_vars");
	// One local variable, named total, with the value 7. The pair for self follows at 4 and 5, its
	// object sent as a mere id.
	EXPECT_EQ(to_text(variables.slice(0, 2)), "[1, total, 7]");
	EXPECT_EQ(String(variables[4]), "self");
	EXPECT_EQ(int64_t(Ref<EncodedObjectAsID>(variables[5])->get_object_id()), editor.game);

	// While it is stopped.
	const String saved = editor.dir.path("game.tscn");
	editor.send({ "save_node", editor.game, saved });
	EXPECT_EQ(to_text(editor.inspect(editor.game, "Members/base.qs/rounds")), "[2, 0, , 7, 1]");
	// Commands are handled in turn, so the answer to the inspection above shows that saving is
	// over.
	EXPECT_TRUE(std::filesystem::exists(saved.utf8().get_data()));
	editor.send({ "breakpoint", "res://game.qs", 29, false });
	editor.send({ "continue" });
	editor.wait_for("debug_exit");
	EXPECT_EQ(to_text(editor.inspect(editor.game, "Members/base.qs/rounds")), "[2, 0, , 7, 7]");

	// An error stops even where breakpoints don't.
	editor.send({ "set_skip_breakpoints", true });
	editor.send({ "breakpoint", "res://game.qs", 34, true });
	editor.order("fail");
	EXPECT_EQ(editor.hear("debug_enter"), "[False, Division By Zero in operator '/'.]");
	editor.send({ "set_skip_breakpoints", false });
	// During a stop "break" ends it, whereas below it interrupts a running script.
	editor.send({ "break" });
	editor.wait_for("debug_exit");

	// A script that never returns.
	editor.order("spin");
	// The break may come before spin() has begun. Then the script is continued and interrupted
	// again until spin is the innermost function.
	const auto is_spinning = [&] {
		editor.send({ "break" });
		editor.wait_for("debug_enter");
		return editor.get_stack().starts_with("spin:");
	};
	while (!is_spinning() && !editor.is_late()) {
		editor.send({ "continue" });
	}
	editor.order("nothing");
	editor.send({ "continue" });

	// One that was drawn.
	editor.send({ "breakpoint", "res://main.tscn::3", 1, true });
	editor.order("open");
	EXPECT_EQ(editor.hear("debug_enter"), "[True, Breakpoint]");
	EXPECT_EQ(editor.get_stack(), "open:1 ");
	const std::string drawn = to_text(editor.ask({ "get_stack_frame_vars", 0 }, "stack_frame_vars"));
	EXPECT_NE(drawn.find("variables/width, 5"), std::string::npos) << drawn;
	editor.send({ "continue" });

	editor.order("leave");
	editor.hear_until("output", "goodbye");
	editor.get_output();
}

TEST(ScriptDebuggerRemote, WatchesAndChangesTheScene) {
	Editor editor;
	// What lies in every lamp.
	editor.send({ "live_set_root", "/root/Game", "res://lamp.tscn" });
	// Gives the path the number 1, by which the next command refers to it.
	editor.send({ "live_node_path", "Bulb", 1 });
	editor.send({ "live_node_prop", 1, "wait_time", 3 });
	const int64_t bulb = editor.find_node("Bulb");
	const Array wait_time = editor.inspect(bulb, "wait_time");
	EXPECT_EQ(to_text(wait_time.back()), "3");
	EXPECT_EQ(to_text(editor.inspect(bulb, "Node/path")), "[15, 0, , 7, /root/Game/Lamp/Bulb]");
	EXPECT_EQ(to_text(editor.inspect(editor.game, "Constants/base.qs/LIMIT")), "[2, 0, , 7, 3]");
	EXPECT_EQ(to_text(editor.inspect(editor.game, "Constants/SCENE").slice(0, 2)), "[2, 23, Object]");
	editor.order_and_wait("fill");
	const Array attic = editor.inspect(editor.game, "Members/attic"), cellar = editor.inspect(editor.game, "Members/cellar");
	constexpr int TOO_LARGE = 34;
	// Only one of the two arrays is sent, whichever it is: 34 + 0 for the hints and 5000000 + 0
	// for the sizes.
	EXPECT_EQ(int(attic[1]) + int(cellar[1]), TOO_LARGE);
	EXPECT_EQ(PoolByteArray(attic[4]).size() + PoolByteArray(cellar[4]).size(), 5000000);
	editor.send({ "live_remove_and_keep_node", "Bulb", 5 });
	EXPECT_EQ(editor.find_node("Bulb"), 0);

	// A getter frees what is being inspected; an edit frees the object whose script is stopped.
	editor.order_and_wait("hang");
	const Ref<EncodedObjectAsID> rest = editor.inspect(editor.game, "Members/rest").back();
	ASSERT_TRUE(rest.is_valid());
	// Sent without waiting, since an object that is freed meanwhile may leave no answer.
	editor.send({ "inspect_object", rest->get_object_id() });
	editor.send({ "breakpoint", "res://lamp.qs", 12, true });
	editor.order("shine");
	editor.wait_for("debug_enter");
	editor.send({ "live_remove_node", "." });
	editor.send({ "continue" });
	editor.wait_for("debug_exit");
	EXPECT_EQ(editor.find_node("Lamp"), 0);

	EXPECT_EQ(Array(editor.wait_for("performance")[0]).size(), 31);
	EXPECT_EQ(editor.ask({ "request_video_mem" }, "message:video_mem").size() % 4, 0);
	editor.send({ "start_profiling", 2 });
	EXPECT_EQ(editor.hear("profile_sig"), "[res://game.qs::10::_process, 0]");
	const Array frame = editor.wait_for("profile_frame");
	// Two lists of varying length follow 8 fixed values. With 4 at index 6 and 2 at index 7 that
	// makes 8 + 8 + 8 = 24.
	EXPECT_EQ(frame.size(), 8 + 2 * int(frame[6]) + 4 * int(frame[7]));
	// Functions go by the number from profile_sig, so 0 is _process.
	EXPECT_EQ(to_text(frame.slice(frame.size() - 4, frame.size() - 3)), "[0, 1]");
	const Array total = editor.ask({ "stop_profiling" }, "profile_total");
	// Two functions of four values each, the limit given to start_profiling.
	EXPECT_EQ(total.size(), 8 + 4 * 2);
	// Of all functions those that take longest, the first of them last.
	EXPECT_EQ(int(total[total.size() - 4]), 0);
	editor.send({ "start_network_profiling" });
	EXPECT_EQ(editor.hear("network_bandwidth"), "[0, 0]");
	EXPECT_EQ(editor.hear("network_profile"), "[]");
	editor.send({ "stop_network_profiling" });

	// More than fits into a second.
	editor.order("complain");
	editor.hear_until("output", "[output overflow, print less text!], 1]");
	const Array error = editor.wait_for("error");
	EXPECT_EQ(error.size(), int(error[1]) + 2);
	editor.hear_until("error", "TOO_MANY_ERRORS");

	editor.send({ "reload_scripts" });
	editor.order("leave");
	editor.get_output();
}

// The game goes on whatever the editor does.
TEST(ScriptDebuggerRemote, SurvivesTheEditor) {
	const struct {
		const char *name;
		void (*misbehave)(Editor &p_editor);
		const char *report;
	} CASES[] = {
		{ "leaves while a script is stopped",
				[](Editor &p_editor) {
					p_editor.wait_for("debug_enter");
					p_editor.send({ "set_object_property", p_editor.game, "rest", "fail" });
					// Its answer proves that the player has taken the change before the connection
					// closes.
					p_editor.find_node("Game");
					p_editor.connection->disconnect_from_host();
				},
				"Division By Zero in operator '/'." },
		{ "sends rubbish, and announces more than it could ever send",
				[](Editor &p_editor) {
					std::vector<uint8_t> rubbish;
					for (int i = 0; i < 256; ++i) {
						// A length of 4, a value that is only its type i, and then a packet of
						// length 0.
						rubbish.insert(rubbish.end(), { 4, 0, 0, 0, uint8_t(i), 0, 0, 0, 0, 0, 0, 0 });
					}
					p_editor.send({});
					p_editor.send({ 5 });
					p_editor.send({ "breakpoint", "res://game.qs" });
					p_editor.send({ "get_stack_dump" });
					p_editor.write(rubbish);
					// As a little-endian length this is 0x80000000, the 2147483648 of the report.
					p_editor.write({ 0, 0, 0, 0x80 });
				},
				"A command of 2147483648 bytes is too long." },
		{ "asks and never listens",
				[](Editor &p_editor) {
					p_editor.send({ "set_object_property", p_editor.game, "rest", "fill" });
					for (int i = 0; i < 500; ++i) {
						p_editor.send({ "inspect_object", p_editor.game });
					}
					// The first answer is far larger than what the system keeps for a listener.
					while (p_editor.connection->get_available_bytes() == 0 && !p_editor.is_late()) {
						usleep(1000);
					}
				},
				"" },
	};
	for (const auto &c : CASES) {
		SCOPED_TRACE(c.name);
		// Only the first case needs a breakpoint from the start, to have a script stopped.
		Editor editor(&c == &CASES[0] ? std::vector<std::string>{ "--breakpoints", "res://game.qs:30" } : std::vector<std::string>());
		// Must come before the misbehaviour, after which the player may take no more orders.
		editor.order("stay_alone");
		c.misbehave(editor);
		editor.end_after(c.report);
		const std::string output = editor.get_output();
		EXPECT_NE(output.find(c.report), std::string::npos) << output;
	}
}
