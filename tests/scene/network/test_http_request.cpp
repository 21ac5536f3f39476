/*
 * Runs HTTPRequest against a small server in the same process. A step lets the server read and
 * answer, then advances the scene, and finish() repeats this until Outcome has heard the signal.
 * fetch() turns a request into one string of result, code and body for the tests to compare. The
 * server also notes what it was sent, so that paths, headers and bodies can be checked.
 */
#include "core/engine/os.h"
#include "scene/network/http_request.h"
#include "scene/tree/timer.h"
#include "tests/full_disk.h"
#include "tests/loopback.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// Answers each path with fixed bytes and closes. It works while the test polls it.
class WebServer {
	Ref<TCP_Server> server{ memnew(TCP_Server) };
	// Each connection with the text received so far. The peer becomes null once it has been
	// answered.
	std::vector<std::pair<Ref<StreamPeerTCP>, std::string>> clients;

public:
	std::map<std::string, std::string> pages;
	// The path of each with its body and what is worth noting: "POST /form(cookie)text ".
	std::string requests;
	// Members are initialised in the order of their declaration: the port needs the server, and
	// the url needs the port.
	const uint16_t port = listen_anywhere(*server.ptr());
	const std::string url = "http://127.0.0.1:" + std::to_string(port);

	void poll() {
		while (server->is_connection_available()) {
			clients.emplace_back(server->take_connection(), "");
		}
		for (auto &[peer, text] : clients) {
			uint8_t byte = 0;
			int received = 0;
			// Takes what has arrived and stops when there is nothing more for now, so a request
			// may be put together over several polls.
			while (peer.is_valid() && peer->get_partial_data(&byte, 1, received) == OK && received == 1) {
				text += char(byte);
			}
			if (peer.is_null() || text.find("\r\n\r\n") == std::string::npos) {
				continue;
			}
			// For "POST /form HTTP/1.1" begin is 5: the path runs from there to the next space,
			// and the text before it is "POST ".
			const size_t begin = text.find(' ') + 1;
			const std::string path = text.substr(begin, text.find(' ', begin) - begin);
			requests += (text.starts_with("GET") ? "" : text.substr(0, begin)) + path;
			for (const std::string name : { "cookie", "content-length" }) {
				// The search minds upper and lower case, so a header is noted just when it is
				// spelled small, as the tests spell their own.
				requests += text.find("\n" + name + ":") == std::string::npos ? "" : "(" + name + ")";
			}
			requests += text.substr(text.find("\r\n\r\n") + 4) + " ";
			// A path without a page gets no answer and its connection stays open, which the tests
			// of cancelling and timeouts rely on.
			if (const auto page = pages.find(path); page != pages.end()) {
				peer->put_data(reinterpret_cast<const uint8_t *>(page->second.data()), int(page->second.size()));
				peer->disconnect_from_host();
				peer = Ref<StreamPeerTCP>();
			}
		}
	}
};

class Outcome : public Node {
	OBJECT_CLASS(Outcome, Node);

protected:
	static void _bind_methods() { ClassDB::bind_method({ "take" }, &Outcome::take); }

public:
	// "result code body", each on a line.
	std::string heard;

	void take(int p_result, int p_code, const PoolStringArray &, const PoolByteArray &p_body) {
		EXPECT_TRUE(Thread::is_main_thread());
		const PoolByteArray::Read bytes = p_body.read();
		// Outcomes are added up, so a signal sent twice would show as a second line.
		heard += std::to_string(p_result) + " " + std::to_string(p_code) + " " +
				std::string(reinterpret_cast<const char *>(bytes.ptr()), p_body.size()) + "\n";
	}
};

std::string plain(const std::string &p_body) {
	return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(p_body.size()) + "\r\n\r\n" + p_body;
}

std::string moved(const std::string &p_lines) { return "HTTP/1.1 302 Found\r\n" + p_lines + "\r\nContent-Length: 0\r\n\r\n"; }

struct HTTPRequestTest : testing::Test {
	SceneStage stage;
	WebServer server;
	HTTPRequest *http = stage.add<HTTPRequest>();
	Outcome *outcome = stage.add<Outcome>();

	HTTPRequestTest() { http->connect("request_completed", outcome, "take"); }

	Error request(const std::string &p_url, const Vector<String> &p_headers = Vector<String>()) {
		return http->request(p_url.c_str(), p_headers);
	}
	int steps = 0;
	void step() {
		++steps;
		server.poll();
		stage.step();
	}
	std::string finish() {
		while (outcome->heard.empty()) {
			step();
		}
		// Empties what was heard, so that the next call waits for a new outcome.
		return std::exchange(outcome->heard, "");
	}
	std::string fetch(const std::string &p_path, const Vector<String> &p_headers = Vector<String>()) {
		EXPECT_EQ(request(server.url + p_path, p_headers), OK);
		return finish();
	}
};

}

TEST_F(HTTPRequestTest, ReadsWhatServersSend) {
	server.pages = {
		{ "/", plain("front") },
		{ "/chunks?a=1", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n2\r\nde\r\n0\r\n\r\n" },
		{ "/?query", "HTTP/1.1 200 OK\r\n\r\nuntil the end" },
		{ "/nothing", "HTTP/1.1 204 No Content\r\n\r\n" },
		{ "/cut", "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nabc" },
		{ "/cut_chunks", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n5\r\n" },
		{ "/other", "HTTP/1.1 303 See Other\r\nLocation: /\r\nContent-Length: 0\r\n\r\n" },
		{ "/here", "HTTP/1.1 301 Moved\r\nContent-Length: 0\r\n\r\n" },
	};
	std::string &many = server.pages["/many"] = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
	for (int i = 0; i < 2000; ++i) {
		many += "1\r\na\r\n";
	}
	many += "0\r\n\r\n";
	EXPECT_EQ(fetch("/many"), "0 200 " + std::string(2000, 'a') + "\n");
	// To read 2000 chunks in fewer than 1000 steps, one step must take several. The steps are
	// counted from the start of the test, so this has to stay the first request.
	EXPECT_LT(steps, 1000);

	for (const bool use_threads : { false, true }) {
		http->set_use_threads(use_threads);
		EXPECT_EQ(fetch(""), "0 200 front\n");
		EXPECT_EQ(http->get_body_size(), 5);
		EXPECT_EQ(http->get_downloaded_bytes(), 5);
		EXPECT_EQ(fetch("/chunks?a=1"), "0 200 abcde\n");
		// The part after # isn't sent, and a query without a path goes to "/", so the page is
		// "/?query".
		EXPECT_EQ(fetch("?query#part"), "0 200 until the end\n");
		EXPECT_EQ(fetch("/nothing"), "0 204 \n");
		// Which failure it is depends on when the client notices.
		EXPECT_EQ(fetch("/cut").substr(1), " 0 \n");
		// The first character is the result, which is left out. What remains shows that the part
		// of the body that did arrive isn't handed over.
		EXPECT_EQ(fetch("/cut_chunks").substr(1), " 0 \n");
		// The 303 is handed over although it names a location. The 301 below names none, so there
		// is nowhere to go.
		EXPECT_EQ(fetch("/other"), "0 303 \n");
		EXPECT_EQ(fetch("/here"), "0 301 \n");
	}
}

TEST_F(HTTPRequestTest, FollowsRedirects) {
	// Another name for the same machine: the host counts as different, yet the same server notes
	// the requests.
	const std::string elsewhere = "http://localhost:" + std::to_string(server.port);
	server.pages = {
		{ "/a/b?x=1", moved("Content-Location: /wrong\r\nlocation:../c/./d") },
		{ "/c/./d", moved("Location: ?page=2#part") },
		{ "/c/./d?page=2", moved("Location: " + elsewhere + "/end") },
		{ "/end", moved("Location: /last") },
		{ "/last", plain("there") },
		{ "/loop", moved("Location: /loop") },
		{ "/bad", moved("Location: http://127.0.0.1:99999/") },
		{ "/colons", moved("Location: http://[::ffff:127.0.0.1]:" + std::to_string(server.port) + "/last") },
	};
	// What is posted goes along, but not to another server.
	http->request((server.url + "/a/b?x=1").c_str(), { "cookie: secret", "content-length: 2" }, true, HTTPClient::METHOD_POST, "me");
	EXPECT_EQ(finish(), "0 200 there\n");
	// From /a/b, "../c/./d" leads to /c/./d, and "?page=2" then replaces just the query. With the
	// change to localhost the method, headers and body are dropped, and they don't come back for
	// /last.
	EXPECT_EQ(server.requests,
			"POST /a/b?x=1(cookie)(content-length)me POST /c/./d(cookie)(content-length)me "
			"POST /c/./d?page=2(cookie)(content-length)me /end /last ");

	EXPECT_EQ(fetch("/colons"), "0 200 there\n");

	// The same host may have moved to another port.
	WebServer new_server;
	new_server.pages = { { "/last", plain("here") } };
	server.pages["/moved"] = moved("Location: " + new_server.url + "/last");
	http->request((server.url + "/moved").c_str(), { "cookie: secret" }, true, HTTPClient::METHOD_POST, "me");
	// finish() polls one server, so this loop drives both. Afterwards finish() has nothing left to
	// wait for.
	while (outcome->heard.empty()) {
		new_server.poll();
		step();
	}
	EXPECT_EQ(finish(), "0 200 here\n");
	// Method and body go along to the other port, but the cookie doesn't.
	EXPECT_EQ(new_server.requests, "POST /lastme ");

	server.requests.clear();
	EXPECT_EQ(fetch("/loop"), "11 302 \n");
	// Nine requests are the first one and eight redirects. With a maximum of 0 the first 302 is
	// already the end.
	EXPECT_EQ(server.requests, "/loop /loop /loop /loop /loop /loop /loop /loop /loop ");
	http->set_max_redirects(0);
	EXPECT_EQ(fetch("/loop"), "11 302 \n");
	http->set_max_redirects(-1);
	Silence silence;
	EXPECT_EQ(fetch("/bad"), "2 302 \n");
}

TEST_F(HTTPRequestTest, KeepsToLimitsAndWritesFiles) {
	const TemporaryDir dir;
	server.pages = { { "/", plain("0123456789") }, { "/open", "HTTP/1.0 200 OK\r\nConnection: close\r\n\r\n0123456789" },
		{ "/big", plain(std::string(300000, 'x')) }, { "/cut", "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nabc" } };
	// The header of the first page tells its length of 10, so it is refused before any of the body
	// counts as downloaded. The other page tells no length, and its ten bytes still go over the
	// limit.
	http->set_body_size_limit(9);
	EXPECT_EQ(fetch("/"), "7 200 \n");
	EXPECT_EQ(http->get_downloaded_bytes(), 0);
	EXPECT_EQ(fetch("/open"), "7 200 \n");
	http->set_body_size_limit(10);
	EXPECT_EQ(fetch("/open"), "0 200 0123456789\n");
	http->set_body_size_limit(-1);

	http->set_download_file(dir.path("page"));
	EXPECT_EQ(fetch("/big"), "0 200 \n");
	EXPECT_EQ(fetch("/cut").substr(1), " 0 \n");
	Silence silence;
	{
		// Too little for the page of 300000 bytes. The block ends the shortage before the next
		// request.
		FullDisk disk(100000);
		EXPECT_EQ(fetch("/big"), "10 200 \n");
	}
	// Only a whole answer takes the old file's place.
	EXPECT_EQ(dir.read("page"), std::string(300000, 'x'));
	http->set_download_file(dir.path("no/page"));
	EXPECT_EQ(fetch("/"), "9 200 \n");
}

TEST_F(HTTPRequestTest, RefusesAndGivesUp) {
	Reports reports;
	Silence silence;
	http->set_timeout(1);
	EXPECT_EQ(request("ftp://example.org"), ERR_INVALID_PARAMETER);
	EXPECT_TRUE(reports.has("Malformed URL: ftp://example.org."));
	EXPECT_EQ(request("HTTP://"), ERR_INVALID_PARAMETER);
	EXPECT_TRUE(reports.has("Condition \"url.length() < 1\" is true. Returned: ERR_INVALID_PARAMETER"));
	EXPECT_EQ(request("http://example.org:0/"), ERR_INVALID_PARAMETER);
	EXPECT_TRUE(reports.has("Condition \"port < 1 || port > 65535\" is true. Returned: ERR_INVALID_PARAMETER"));
	// Whoever waits for the outcome hears of it when the time is up.
	EXPECT_FALSE(Object::cast_to<Timer>(http->get_child(0))->is_stopped());
	http->cancel_request();
	http->set_timeout(0);

	// The server knows no such page and keeps silent.
	server.pages = { { "/", plain("new") } };
	EXPECT_EQ(request(server.url + "/old"), OK);
	EXPECT_EQ(request(server.url), ERR_BUSY);
	// The file can't be changed while a request is running, so it stays empty.
	http->set_download_file("x");
	EXPECT_EQ(http->get_download_file(), "");
	while (server.requests.empty()) {
		step();
	}
	http->cancel_request();
	step();
	EXPECT_EQ(outcome->heard, "");

	// An outcome that comes late is not the next request's.
	http->call("_timeout");
	EXPECT_EQ(fetch(""), "0 200 new\n");

	for (const bool use_threads : { false, true }) {
		http->set_use_threads(use_threads);
		http->set_timeout(1);
		EXPECT_EQ(request(server.url + "/old"), OK);
		if (use_threads) {
			// The thread must be waiting for the answer when the time is up.
			while (http->get_http_client_status() != HTTPClient::STATUS_REQUESTING) {
				// The server isn't polled here. The system completes connections to a listening
				// socket by itself, so the thread still gets as far as sending its request.
				OS::get_singleton()->delay_usec(1000);
			}
			// The status may change a moment before the thread starts to wait, so it gets some
			// more time.
			OS::get_singleton()->delay_usec(20000);
		}
		EXPECT_EQ(finish(), "12 0 \n");
		EXPECT_EQ(request(server.url + "/old"), OK);
		// Leaving the tree drops the running request: the client is disconnected, no outcome is
		// heard, and a new request is refused until the node is back.
		stage.tree->get_root()->remove_child(http);
		step();
		EXPECT_EQ(http->get_http_client_status(), HTTPClient::STATUS_DISCONNECTED);
		EXPECT_EQ(request(server.url), ERR_UNCONFIGURED);
		stage.tree->get_root()->add_child(http);
	}
	EXPECT_EQ(outcome->heard, "");
}
