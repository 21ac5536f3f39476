/*
 * Checks how an HTTP client writes requests and reads answers, mostly without a network. The tests
 * put a CannedServer in as the client's connection; fetch then sends a request, polls through head
 * and body, and sums up the outcome in one string to compare. The server's read position carries
 * on from one answer to the next, so bytes that the client takes too many or too few of show up in
 * the following answer. The last test uses real sockets on this machine, to cover name lookup,
 * connecting and closing.
 */
#include "core/network/http_client.h"
#include "tests/loopback.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// A server in memory: keeps what it is sent, and answers with fixed bytes, a few at a time, before it closes.
class CannedServer : public StreamPeer {
	OBJECT_CLASS(CannedServer, StreamPeer);

public:
	std::string answer;
	// Only moves forward: text appended to the answer later is read next, after whatever was left
	// over.
	size_t position = 0;
	std::string requests;
	int piece_size = 1;

	Error put_data(const uint8_t *p_data, int p_bytes) override {
		requests.append(reinterpret_cast<const char *>(p_data), p_bytes);
		return OK;
	}
	// The assignment inside the call reports all bytes as sent, so a request never has to be sent
	// in parts.
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override { return put_data(p_data, r_sent = p_bytes); }
	// Bytes come out only through get_partial_data.
	Error get_data(uint8_t *, int) override { return FAILED; }
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override {
		// The smallest of three limits: room in the buffer, the piece size and what is left.
		// Nothing received counts as the end of the stream, which is how the server closes.
		r_received = MIN(p_bytes, MIN(piece_size, get_available_bytes()));
		std::copy_n(answer.data() + position, r_received, p_buffer);
		position += r_received;
		return r_received > 0 ? OK : ERR_FILE_EOF;
	}
	int get_available_bytes() const override { return int(answer.size() - position); }
};

// Both read handles live until the string has copied the bytes, and zero bytes are kept.
static std::string to_text(const PoolByteArray &p_bytes) { return std::string(p_bytes.read().begin(), p_bytes.read().end()); }

static Ref<HTTPClient> make_client(const Ref<StreamPeer> &p_connection) {
	Ref<HTTPClient> client;
	client.instance();
	client->set_connection(p_connection);
	return client;
}

// The code and the body, then the status: "200 abc 5".
static std::string fetch(HTTPClient &p_client, HTTPClient::Method p_method = HTTPClient::METHOD_GET) {
	EXPECT_EQ(p_client.request_raw(p_method, "/", Vector<String>(), PoolByteArray()), OK);
	// Each poll may take in only a small piece of the head, so one is not enough.
	while (p_client.get_status() == HTTPClient::STATUS_REQUESTING) {
		p_client.poll();
	}
	const int code = p_client.get_response_code();
	std::string body;
	// Ends when the body is complete, the connection has closed or an error turns up. A chunk may
	// be empty while its bytes are still on the way.
	while (p_client.get_status() == HTTPClient::STATUS_BODY && p_client.poll() == OK) {
		body += to_text(p_client.read_response_body_chunk());
	}
	return std::to_string(code) + " " + body + " " + std::to_string(p_client.get_status());
}

TEST(HTTPClient, ReadsAnswers) {
	const std::string ok = "HTTP/1.1 200 OK\r\n";
	// Chunk sizes are bare hex digits: 0A means ten bytes, while a sign or an extension such as
	// 3;a=b is refused. 1000001 is 16777217, one byte above 16 MiB, and sixteen f digits must not
	// pass as -1 in a signed 64-bit number. Chunked coding wins over a Content-Length given beside
	// it.
	const std::string chunked = ok + "Transfer-Encoding: chunked\r\n\r\n";
	const struct {
		// A std::string, since one head contains a zero byte and needs its length of 11 spelled
		// out. 4294967299 is 2^32 + 3: cut to 32 bits it would be 3, and the answer would seem
		// complete after abc instead of broken off.
		std::string answer;
		// Two spaces in a row mean an empty body. A final 5 goes with a connection that can take
		// another request, 0 with one that ended along with the body, and 8 with an answer that
		// was refused or stopped within its head. With no length given, the body runs to the
		// close, unless the head asks for keep-alive; then there is none.
		const char *result;
		// The message without its method prefix; left empty, it demands that nothing at all is
		// reported.
		const char *report = "";
	} cases[] = {
		{ "HTTP/1.1 404 Not Found\r\nContent-Length: 3\r\n\r\nabc", "404 abc 5" },
		{ "HTTP/1.1 404 Not Found\ncontent-length:3\n\nabcdef", "404 abc 5" },
		{ ok + "Content-Length: 0\r\n\r\n", "200  5" },
		{ ok + "\r\nabc", "200 abc 0" },
		{ ok + "CONNECTION:Close\r\n\r\nabc", "200 abc 0" },
		{ ok + "connection:Keep-Alive\r\n\r\nnext", "200  5" },
		{ "HTTP/1.0 200 OK\r\n\r\nabc", "200 abc 0" },
		{ "HTTP/1.0 200 OK\r\nConnection: Keep-Alive\r\n\r\nnext", "200  5" },
		// Latin-1.
		{ "HTTP/1.1 404 Not Found\r\nName: caf\xe9\r\nContent-Length: 3\r\n\r\nabc", "404 abc 5" },
		// After word that it will come.
		{ "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: </a>\r\n\r\n" + ok + "Content-Length: 3\r\n\r\nabc",
				"200 abc 5" },
		{ "HTTP/1.1 101 Switching Protocols\r\nUpgrade: other\r\n\r\nabc", "101  5" },
		// Without a body, whatever the head says.
		{ "HTTP/1.1 304 Not Modified\r\nContent-Length: 3\r\n\r\n", "304  5" },
		{ "HTTP/1.1 204 No Content\r\n\r\n", "204  5" },

		{ chunked + "3\r\nabc\r\n0A\r\n0123456789\r\n0\r\n\r\n", "200 abc0123456789 5" },
		{ ok + "Transfer-Encoding:Gzip, Chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n", "200 abc 5" },
		{ chunked + "3\r\nabc\r\n0\r\nExpires: never\r\nA: b\r\n\r\nnext", "200 abc 5" },
		{ ok + "Content-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n", "200 abc 5" },
		{ chunked + "3;a=b\r\nabc\r\n", "200  8", "HTTP Chunk len not in hex!!" },
		{ chunked + "-3\r\nabc\r\n", "200  8", "HTTP Chunk len not in hex!!" },
		{ chunked + "1000001\r\nabc", "200  8", "HTTP Chunk too big!! >16mb" },
		{ chunked + "ffffffffffffffff\r\nabc", "200  8", "HTTP Chunk too big!! >16mb" },
		{ chunked + std::string(33, '0'), "200  8", "HTTP Invalid chunk hex len" },
		{ chunked + "3\r\nabcde", "200  8", "HTTP Invalid chunk terminator (not \\r\\n)" },
		{ chunked + "0\r\n" + std::string(1 << 19, 'x'), "200  8", "HTTP Chunk trailer too big!!" },

		// Cut off.
		{ "", "0  8" },
		{ "HTTP/1.1 200 OK\r\nContent-Le", "0  8" },
		{ ok + "Content-Length: 5\r\n\r\nabc", "200 abc 0" },
		{ chunked + "3\r\nabc\r\n5\r\nab", "200 abc 0" },

		// Lengths that are none, and a head without end.
		{ ok + "Content-Length: -2\r\n\r\nabc", "0  8" },
		{ ok + "Content-Length: 1, 2\r\n\r\nabc", "0  8" },
		{ ok + "Content-Length:\r\n\r\nabc", "0  8" },
		{ ok + "Content-Length: 99999999999999999999\r\n\r\nabc", "0  8" },
		{ ok + "Content-Length: 4294967299\r\n\r\nabc", "200 abc 0" },
		{ ok + std::string(1 << 19, 'x'), "0  8" },
		{ ok + std::string("A: \0\r\n\r\nabc", 11), "0  8" },
	};
	const Silence silence;
	Reports reports;
	for (const auto &c : cases) {
		// Single bytes split every line end and chunk size across reads, 4 cuts at changing
		// places, and 1 << 20 delivers even the half-megabyte answers whole, head and body
		// together.
		for (const int piece_size : { 1, 4, 1 << 20 }) {
			for (const bool is_blocking : { false, true }) {
				// Shortened, as some answers are half a megabyte long.
				SCOPED_TRACE(c.answer.substr(0, 90) + (is_blocking ? " blocking " : " ") + std::to_string(piece_size));
				// A new server and client for each run, so that no position or connection state
				// carries over.
				Ref<CannedServer> server;
				server.instance();
				server->answer = c.answer;
				server->piece_size = piece_size;
				const Ref<HTTPClient> client = make_client(server);
				client->set_blocking_mode(is_blocking);
				EXPECT_EQ(fetch(*client.ptr()), c.result);
				EXPECT_EQ(reports.take(), *c.report ? std::string("HTTPClient::read_response_body_chunk: ") + c.report : "");
			}
		}
	}
}

TEST(HTTPClient, KeepsAnswersApart) {
	Ref<CannedServer> server;
	server.instance();
	const Ref<HTTPClient> client = make_client(server);
	// Three answers in one stream. The first belongs to a HEAD request: it announces a body, but
	// the next head follows at once.
	server->answer = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\nTransfer-Encoding: chunked\r\n\r\n"
					 "HTTP/1.1 201 Created\r\nConnection: keep-alive\r\nSet-Cookie: a=1\r\nServer: x:y \r\nSet-Cookie: b=2\r\nodd\r\n\r\n"
					 "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n";
	EXPECT_EQ(fetch(*client.ptr(), HTTPClient::METHOD_HEAD), "200  5");
	EXPECT_EQ(client->get_response_body_length(), 0);

	EXPECT_EQ(fetch(*client.ptr()), "201  5");
	// -1 stands for a length that the head did not give.
	EXPECT_EQ(client->get_response_body_length(), -1);
	EXPECT_TRUE(client->has_response());
	const Dictionary headers = client->get_response_headers_as_dictionary();
	// Names are split off at the first colon and values are trimmed, the later Set-Cookie replaces
	// the earlier, and the line without a colon is dropped.
	EXPECT_EQ(String(Variant(headers)), "{Connection:keep-alive, Server:x:y, Set-Cookie:b=2}");
	// Fetching the headers also empties them, so a second call finds none.
	EXPECT_FALSE(client->has_response());

	EXPECT_EQ(fetch(*client.ptr()), "200 a 5");
	EXPECT_EQ(PoolStringArray(client->call("get_response_headers")).join("|"), "Transfer-Encoding: chunked");
	EXPECT_EQ(PoolStringArray(client->call("get_response_headers")).size(), 0);

	// A chunk that broke off leaves nothing behind.
	server->answer += "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nab";
	// Two of five bytes arrived, and an unfinished chunk is not handed out.
	EXPECT_EQ(fetch(*client.ptr()), "200  0");
	client->set_connection(server);
	server->answer += "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n";
	// Had the two bytes been kept, they would be taken for the start of this chunk.
	EXPECT_EQ(fetch(*client.ptr()), "200 a 5");
}

TEST(HTTPClient, ComposesRequests) {
	Ref<CannedServer> server;
	server.instance();
	const Ref<HTTPClient> client = make_client(server);
	// Contains the engine's version and build, so it has to change with them.
	const std::string agent = "User-Agent: QuenraEngine/3.3.stable.custom_build (Headless)\r\n";
	// The connection's own host and port; nothing listens there.
	String host = "HTTP://127.0.0.1";
	const auto send = [&](HTTPClient::Method p_method, const String &p_url, const Vector<String> &p_headers, const String &p_body) {
		// Supplies the host and port for the Host line. The canned server then takes over as the
		// connection before anything is polled.
		client->connect_to_host(host, 8080);
		client->set_connection(server);
		server->requests.clear();
		const Error err = client->request(p_method, p_url, p_headers, p_body);
		// Gives the request as sent, or the error number as text.
		return err == OK ? server->requests : std::to_string(err);
	};
	// The client adds this type when the caller names none; the POST below brings its own and goes
	// without it.
	const std::string form = "Content-Type: multipart/form-data; boundary=----WebKitFormBoundaryu4sv2H5BK6VH0Uts\r\n\r\n";
	EXPECT_EQ(send(HTTPClient::METHOD_GET, "/a?b", {}, ""),
			"GET /a?b HTTP/1.1\r\nHost: 127.0.0.1:8080\r\n" + agent + "Accept: */*\r\n" + form);
	// The caller's headers come first, the empty one is skipped, and names match in any case, so
	// no second Host or Accept is added. The length counts UTF-8 bytes, two for this one
	// character.
	EXPECT_EQ(send(HTTPClient::METHOD_PATCH, "/", { "X-Host: a", "host: b", "", "ACCEPT: c" }, String(u"\u00e9")),
			"PATCH / HTTP/1.1\r\nX-Host: a\r\nhost: b\r\nACCEPT: c\r\nContent-Length: 2\r\n" + agent + form + "\xc3\xa9");

	EXPECT_EQ(send(HTTPClient::METHOD_POST, "/", { "host: b", "content-type: application/json" }, "{}"),
			"POST / HTTP/1.1\r\nhost: b\r\ncontent-type: application/json\r\nContent-Length: 2\r\n" + agent + "Accept: */*\r\n\r\n{}");

	host = "[::1]";
	// 36 characters reach just into the User-Agent line, enough to show that the brackets stay
	// around the address.
	EXPECT_EQ(send(HTTPClient::METHOD_GET, "/", {}, "").substr(0, 36), "GET / HTTP/1.1\r\nHost: [::1]:8080\r\nUs");

	const Silence silence;
	const std::string refused = std::to_string(ERR_INVALID_PARAMETER);
	// A target is a path, with two exceptions: * for OPTIONS and host:port for CONNECT. A line
	// break in it would end the request line early and add a header of its own.
	const struct {
		HTTPClient::Method method;
		const char *url;
		bool is_valid;
	} urls[] = {
		{ HTTPClient::METHOD_GET, "a", false },
		{ HTTPClient::METHOD_GET, "*", false },
		{ HTTPClient::METHOD_OPTIONS, "*", true },
		{ HTTPClient::METHOD_CONNECT, "a:1", true },
		{ HTTPClient::METHOD_CONNECT, "a:", false },
		{ HTTPClient::METHOD_CONNECT, "/a", false },
		{ HTTPClient::METHOD_GET, "/ HTTP/1.1\r\nX: y", false },
		{ HTTPClient::METHOD_GET, "/\nX: y", false },
		{ HTTPClient::METHOD_MAX, "/", false },
	};
	for (const auto &c : urls) {
		EXPECT_EQ(send(c.method, c.url, {}, "") != refused, c.is_valid) << c.url;
	}
	EXPECT_EQ(send(HTTPClient::METHOD_GET, "/", { "A: b\r\nX: y" }, ""), refused);
	EXPECT_EQ(client->connect_to_host("example.org\r\nX: y"), ERR_INVALID_PARAMETER);
	EXPECT_EQ(client->connect_to_host("http://abc"), ERR_INVALID_PARAMETER);

	Dictionary fields;
	EXPECT_EQ(client->query_string_from_dict(fields), "");
	fields["a"] = 1;
	Array values;
	values.push_back(2);
	values.push_back(3);
	fields["b"] = values;
	fields["none"] = Array();
	fields["c"] = Variant();
	fields["d e"] = "x&y";
	// An array repeats its key for each value and vanishes when empty, null leaves the bare key,
	// and both keys and values are percent-encoded.
	EXPECT_EQ(client->query_string_from_dict(fields), "a=1&b=2&b=3&c&d%20e=x%26y");
}

TEST(HTTPClient, TalksToAServer) {
	Ref<TCP_Server> listener;
	listener.instance();
	const uint16_t port = listen_anywhere(*listener.ptr());
	for (const char *host : { "127.0.0.1", "localhost" }) {
		Ref<HTTPClient> client;
		client.instance();
		EXPECT_EQ(client->poll(), ERR_UNCONFIGURED);
		// A name waits for its turn while others take all places in the queue.
		Reports reports;
		int places[IP::RESOLVER_MAX_QUERIES];
		for (int &place : places) {
			// With every place taken, connect_to_host cannot queue its own lookup. The poll must
			// still succeed without a report, and go on once the places are free.
			place = IP::get_singleton()->resolve_hostname_queue_item("localhost");
		}
		ASSERT_EQ(client->connect_to_host(host, port), OK);
		EXPECT_EQ(client->poll(), OK);
		for (const int place : places) {
			IP::get_singleton()->erase_resolve_item(place);
		}
		EXPECT_EQ(reports.take(), "");
		while (client->get_status() != HTTPClient::STATUS_CONNECTED) {
			ASSERT_EQ(client->poll(), OK);
		}
		Ref<StreamPeerTCP> server;
		while (server.is_null()) {
			server = listener->take_connection();
		}
		ASSERT_EQ(client->request(HTTPClient::METHOD_GET, "/", {}), OK);
		EXPECT_EQ(client->poll(), OK);
		EXPECT_EQ(client->get_status(), HTTPClient::STATUS_REQUESTING);
		uint8_t request[4096];
		int received = 0;
		server->wait(NetSocket::POLL_TYPE_IN);
		// The request has to be read before the server closes: closing a TCP socket with unread
		// data can reset the connection and lose the answer.
		EXPECT_EQ(server->get_partial_data(request, sizeof(request), received), OK);

		// The server is gone before the body is read.
		const std::string answer = "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nabc";
		server->put_data(reinterpret_cast<const uint8_t *>(answer.data()), int(answer.size()));
		server->disconnect_from_host();
		client->set_blocking_mode(true);
		EXPECT_EQ(client->poll(), OK);
		EXPECT_EQ(client->poll(), OK);
		EXPECT_EQ(to_text(client->read_response_body_chunk()), "abc");
		EXPECT_EQ(client->get_status(), HTTPClient::STATUS_DISCONNECTED);
	}

	// No request goes out in the clear that was to be encrypted, here without the module that does it.
	const Silence silence;
	Ref<HTTPClient> client;
	client.instance();
	ASSERT_EQ(client->connect_to_host("https://127.0.0.1", port), OK);
	Error err = OK;
	while (err == OK) {
		err = client->poll();
	}
	EXPECT_EQ(err, ERR_CANT_CONNECT);
	EXPECT_EQ(client->get_status(), HTTPClient::STATUS_SSL_HANDSHAKE_ERROR);
	// A plain buffer is not accepted in place of the encrypted stream that https asked for.
	client->set_connection(memnew(StreamPeerBuffer));
	EXPECT_TRUE(client->get_connection().is_null());
}
