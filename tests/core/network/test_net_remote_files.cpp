/*
 * Tests the client that mounts a remote file system, with the other side played by a thread of
 * this process. A test fills the server's map of files, then mount() starts the thread and logs in
 * over loopback, and from there FileAccess calls become requests on that one connection. The map
 * has no lock, so it has to be complete before mount(). At the end the client must go before the
 * server, whose destructor waits until the client has hung up.
 */
#include "core/engine/project_settings.h"
#include "core/network/file_access_network.h"
#include "tests/loopback.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <map>

// Serves files to one client. What it does with a read depends on the name: "short" sends a byte too few, "lost" hangs up.
class FileServer {
	Ref<TCP_Server> listener{ memnew(TCP_Server) };
	std::thread thread;

	// Takes the password, then answers requests in turn: 0 opens, 1 reads, 2 closes, 3 asks
	// whether a path exists and 4 when it was modified. A wrong password is answered with 1
	// instead of 0, and the loop still runs until the client hangs up.
	void _serve(Ref<StreamPeerTCP> p_client) {
		p_client->set_no_delay(true);
		p_client->put_u32(p_client->get_utf8_string() != "secret");
		std::map<int, std::string> open;
		for (;;) {
			const int id = p_client->get_32();
			const int command = p_client->get_32();
			if (!p_client->is_connected_to_host()) {
				return;
			}
			// Reads and closes name their file by id alone. Waiting here for a path that they
			// don't send would block both sides.
			const String path = command == 1 || command == 2 ? String() : p_client->get_utf8_string();
			const auto file = files.find(path.utf8().get_data());
			const uint64_t offset = command == 1 ? p_client->get_u64() : 0;
			const uint32_t size = command == 1 ? p_client->get_u32() : 0;
			if (command == 2) {
				open.erase(id);
				continue;
			}
			if (command == 1 && open[id] == "res://lost") {
				p_client->disconnect_from_host();
				return;
			}
			p_client->put_32(id);
			// Closing has no reply, so replies are numbered without a gap: request 3 is answered
			// as 2 and request 4 as 3, while 0 and 1 stay.
			p_client->put_32(command == 3 ? 2 : command == 4 ? 3 : command);
			if (command == 0) {
				p_client->put_32(file == files.end() ? ERR_FILE_NOT_FOUND : OK);
				if (file != files.end()) {
					p_client->put_u64(file->second.size());
					open[id] = file->first;
				}
			} else if (command == 1) {
				// The comparison counts as 1 for the short file, so a request for 1000 bytes gets
				// 999. For the others substr() cuts at the end of the text: 1000 bytes from offset
				// 10000 of 10500 are 500.
				const std::string block = files[open[id]].substr(offset, size - (open[id] == "res://short"));
				p_client->put_u64(offset);
				p_client->put_u32(block.size());
				p_client->put_data(reinterpret_cast<const uint8_t *>(block.data()), int(block.size()));
			} else if (command == 3) {
				p_client->put_u32(file != files.end());
			} else {
				p_client->put_u64(1234567890123);
			}
		}
	}

public:
	std::map<std::string, std::string> files;
	const uint16_t port = listen_anywhere(*listener.ptr());

	void start() {
		thread = std::thread([this] {
			Ref<StreamPeerTCP> client;
			while (client.is_null()) {
				std::this_thread::yield();
				client = listener->take_connection();
			}
			_serve(client);
		});
	}
	// Needs start() to have run, since a thread that was never started can't be joined.
	~FileServer() { thread.join(); }
};

class RemoteFiles : public testing::Test {
protected:
	FileServer server;
	Reports reports;
	Silence silence;

	void mount() {
		server.start();
		ASSERT_EQ(FileAccessNetworkClient::mount("[::ffff:127.0.0.1]:" + itos(server.port), "secret"), OK);
		ProjectSettings::get_singleton()->set_setting("network/remote_fs/page_size", 1000);
	}
	// This body runs before the members are destroyed. Deleting the client closes the connection,
	// and without that the server's thread would not end and its join would hang.
	~RemoteFiles() override {
		if (FileAccessNetworkClient::get_singleton()) {
			memdelete(FileAccessNetworkClient::get_singleton());
		}
	}
};

TEST_F(RemoteFiles, AreReadInPages) {
	std::string &text = server.files["res://big"];
	// The numbers up to 999 take 3890 bytes and 1322 more take five each, so the text has exactly
	// 10500 bytes: ten pages of 1000 and a half one.
	for (int i = 0; text.size() < 10500; ++i) {
		text += std::to_string(i) + "\n";
	}
	server.files["res://empty"] = "";
	server.files["res://project.quenra"] = "config_version=4\n[remote]\nname=\"far\"\n";
	mount();

	const FileAccessRef file = FileAccess::open("res://big", FileAccess::READ);
	ASSERT_TRUE(file);
	EXPECT_EQ(file->get_len(), text.size());
	EXPECT_EQ(file->get_as_utf8_string(), text.c_str());
	file->seek_end(-4);
	uint8_t bytes[10];
	EXPECT_EQ(file->get_buffer(bytes, 10), 4);
	EXPECT_TRUE(file->eof_reached());
	file->seek(text.size() + 5);
	EXPECT_EQ(file->get_position(), text.size());
	// The last byte of the first page and the first byte of the second, so the second read has to
	// cross into another page.
	file->seek(999);
	EXPECT_EQ(file->get_8(), uint8_t(text[999]));
	EXPECT_EQ(file->get_8(), uint8_t(text[1000]));

	const FileAccessRef empty = FileAccess::open("res://empty", FileAccess::READ);
	EXPECT_EQ(empty->get_buffer(bytes, 10), 0);
	Error err = OK;
	EXPECT_FALSE(FileAccess::open("res://none", FileAccess::READ, &err));
	EXPECT_EQ(err, ERR_FILE_NOT_FOUND);
	EXPECT_TRUE(FileAccess::exists("res://big"));
	EXPECT_FALSE(FileAccess::exists("res://none"));
	EXPECT_EQ(FileAccess::get_modified_time("res://big"), 1234567890123u);
	EXPECT_EQ(reports.take(), "");

	// With a client mounted, the project file comes from the server too. The setting is removed
	// afterwards because the singleton outlives this test.
	EXPECT_EQ(ProjectSettings::get_singleton()->setup("", ""), OK);
	EXPECT_EQ(String(ProjectSettings::get_singleton()->get_setting("remote/name")), "far");
	ProjectSettings::get_singleton()->clear("remote/name");
}

TEST_F(RemoteFiles, FailInsteadOfHanging) {
	for (const char *name : { "res://good", "res://short", "res://lost" }) {
		server.files[name] = std::string(2500, 'x');
	}
	mount();
	uint8_t bytes[2500];
	const FileAccessRef good = FileAccess::open("res://good", FileAccess::READ);
	const FileAccessRef damaged = FileAccess::open("res://short", FileAccess::READ);
	// The reply is a byte shorter than the page asked for, so the whole read counts as failed. The
	// connection stays in step, which the read from the other file shows.
	EXPECT_EQ(damaged->get_buffer(bytes, 2500), 0);
	EXPECT_EQ(damaged->get_error(), ERR_FILE_CANT_READ);
	EXPECT_EQ(good->get_buffer(bytes, 100), 100);

	const FileAccessRef lost = FileAccess::open("res://lost", FileAccess::READ);
	// Has to come last, because the server hangs up here and that ends the connection for all
	// files: even one that it has can't be opened or found any more.
	EXPECT_EQ(lost->get_buffer(bytes, 2500), 0);
	Error err = OK;
	EXPECT_FALSE(FileAccess::open("res://good", FileAccess::READ, &err));
	EXPECT_EQ(err, ERR_CONNECTION_ERROR);
	EXPECT_FALSE(FileAccess::exists("res://good"));
	EXPECT_TRUE(reports.has("The connection to the remote file server is lost."));
}

TEST_F(RemoteFiles, NeedThePassword) {
	server.start();
	EXPECT_EQ(FileAccessNetworkClient::mount("127.0.0.1:" + itos(server.port), "guess"), ERR_INVALID_PARAMETER);
	EXPECT_EQ(FileAccessNetworkClient::get_singleton(), nullptr);
}

// The system completes the connection for a listening socket though nobody takes it, so the client
// connects and then waits in vain for the answer to its password. This test does without the
// fixture, whose server would join a thread that never started.
TEST(RemoteFileServer, MustAnswerInTime) {
	const Reports reports;
	const char *setting = "network/limits/tcp/connect_timeout_seconds";
	const Variant former = global_def(setting, 30);
	ProjectSettings::get_singleton()->set_setting(setting, 1);
	TCP_Server silent;
	const uint16_t port = listen_anywhere(silent);
	EXPECT_EQ(FileAccessNetworkClient::mount("127.0.0.1:" + itos(port), "secret"), ERR_TIMEOUT);
	EXPECT_EQ(FileAccessNetworkClient::get_singleton(), nullptr);
	ProjectSettings::get_singleton()->set_setting(setting, former);
}
