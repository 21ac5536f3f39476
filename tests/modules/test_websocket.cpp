/*
 * Plays the far side of WebSocket connections in memory and checks what the server's side makes of
 * handshakes, frames, slow readers and broken input. A test appends bytes to the wire's arriving
 * text, lets the peer poll, and then looks at the packets it holds and the bytes in sent. The
 * handshake tests use the parser directly or through a pending peer, without the fixture. Time
 * limits are tested with the clock of HeadlessOS, which the tests share, so whoever sets
 * fake_ticks has to put it back to 0.
 */
#include "modules/websocket/wsl_server.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <random>

namespace {

// A stream whose other side is the test.
class Wire : public StreamPeer {
public:
	std::string arriving;
	std::string sent;
	// How many more bytes the wire takes. It shrinks with each write, and a test lowers it to play
	// somebody who doesn't read.
	size_t room = SIZE_MAX;

	// The calls that would wait for all bytes fail, so the code under test has to get along with
	// the partial ones.
	Error put_data(const uint8_t *, int) override { return FAILED; }
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override {
		// A full wire is no error: with room for 100, a write of 1000 reports 100 sent, and the
		// next one 0, both with OK.
		r_sent = int(MIN(size_t(p_bytes), room));
		room -= r_sent;
		sent.append(reinterpret_cast<const char *>(p_data), r_sent);
		return OK;
	}
	Error get_data(uint8_t *, int) override { return FAILED; }
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override {
		r_received = int(MIN(size_t(p_bytes), arriving.size()));
		std::copy_n(arriving.data(), r_received, p_buffer);
		arriving.erase(0, r_received);
		return OK;
	}
	int get_available_bytes() const override { return int(arriving.size()); }
};

// FIN is the top bit of a frame's first byte and is joined with a kind: FIN | TEXT is 0x81. A kind
// of 0 continues the message begun before.
constexpr int FIN = 0x80, TEXT = 1, BINARY = 2, CLOSE = 8, PING = 9, PONG = 10;

// As a client sends it, with a mask of zeros.
std::string frame(int p_first_byte, const std::string &p_payload) {
	// Sizes below 126 fit the second byte; 126 announces two more bytes and 127 eight. So 1024 is
	// written as FE 04 00, where the top bit of FE says that a mask follows.
	const size_t size = p_payload.size();
	std::string head{ char(p_first_byte) };
	if (size < 126) {
		head += char(0x80 | size);
	} else {
		head += char(0x80 | (size < 65536 ? 126 : 127));
		for (int shift = size < 65536 ? 8 : 56; shift >= 0; shift -= 8) {
			head += char(uint64_t(size) >> shift);
		}
	}
	// The payload is combined with the mask by XOR, so four zeros leave it readable.
	return head + std::string(4, '\0') + p_payload;
}

// A server's end of an open connection, with room for 1 KiB and 16 messages.
class WebSocketFrames : public testing::Test {
protected:
	// The connection data keeps a plain pointer to the server, so the server is declared first and
	// destroyed last.
	const Ref<WSLServer> server{ memnew(WSLServer) };
	Ref<Wire> wire;
	Ref<WSLPeer> peer;

	WebSocketFrames() { open(); }
	// Starts over with a new wire and peer, for tests that need several connections.
	void open() {
		wire = Ref<Wire>(memnew(Wire));
		peer = Ref<WSLPeer>(memnew(WSLPeer));
		WSLConnectionData *data = memnew(WSLConnectionData);
		data->owner = server.ptr();
		data->server_side = true;
		data->stream = wire;
		peer->make_context(data, WSLBufferSizes(1, 16, 1, 16));
	}
	void receive(const std::string &p_bytes) {
		wire->arriving += p_bytes;
		peer->poll();
	}
	std::string take() {
		const uint8_t *bytes = nullptr;
		int size = 0;
		// An empty message is a message too, so its absence needs a word of its own.
		return peer->get_packet(&bytes, size) == OK ? std::string(bytes, bytes + size) : "nothing";
	}
};

// The blank line that ends the headers is left out, so tests that send this through a wire add it.
// The mixed capitals and the list in "Connection" have to be accepted.
constexpr const char *REQUEST = "GET /room HTTP/1.1\r\nUPGRADE: WebSocket\r\nConnection: keep-alive, Upgrade\r\n"
								"Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13";
constexpr const char *RESPONSE = "HTTP/1.1 101 Sure\r\nUpgrade: websocket\r\nConnection: UPGRADE\r\n"
								 "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=";
constexpr const char *KEY = "dGhlIHNhbXBsZSBub25jZQ==";

std::string replace(std::string p_text, const std::string &p_what, const std::string &p_with) {
	// Changes the first occurrence. The text has to be there, otherwise replace() throws.
	return p_text.replace(p_text.find(p_what), p_what.size(), p_with);
}

} // namespace

TEST(WebSocketHandshake, ChecksRequestsAndResponses) {
	struct Case {
		const char *what;
		const char *with;
		const char *fault;
	};
	// The first row changes nothing and shows that the request itself is accepted. In the last one
	// the request line and two headers remain, hence "got: 3".
	const Case requests[] = {
		{ "GET", "GET", "" },
		{ "GET", "get", "Invalid method or HTTP version." },
		{ "HTTP/1.1", "HTTP/1.0", "Invalid method or HTTP version." },
		{ "/room ", "", "Invalid protocol or status code." },
		{ "WebSocket\r\n", "WebSocket, h2c\r\n", "Missing or invalid header 'upgrade'. Expected value 'websocket'." },
		{ "13", "8", "Missing or invalid header 'sec-websocket-version'. Expected value '13'." },
		{ "-Key", "-Kex", "Missing header 'sec-websocket-key'." },
		{ "Connection", "Connexion", "Missing header 'connection'." },
		{ " WebSocket", "", "Invalid header -> UPGRADE:." },
		{ "UPGRADE:", "UPGRADE", "Invalid header -> UPGRADE WebSocket." },
		{ "\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13", "",
				"Not enough response headers, got: 3, expected >= 4." },
	};
	for (const Case &c : requests) {
		EXPECT_EQ(WebSocketHandshake().parse_request(replace(REQUEST, c.what, c.with).c_str()), c.fault);
	}
	// Capitals don't matter in the "Connection" value but do in the accept value, which is Base64:
	// "S3p" is another value than "s3p".
	const Case responses[] = {
		{ "HTTP", "HTTP", "" },
		{ "101", "200", "Invalid protocol or status code." },
		{ "UPGRADE", "keep-alive, Upgrade", "" },
		{ "UPGRADE", "keep-alive", "Missing or invalid header 'connection'. Expected value 'upgrade'." },
		{ "s3p", "S3p", "Missing or invalid header 'sec-websocket-accept'. Expected value 's3pPLMBiTxaQ9kYGzzhZRbK+xOo='." },
	};
	for (const Case &c : responses) {
		EXPECT_EQ(WebSocketHandshake().parse_response(replace(RESPONSE, c.what, c.with).c_str(), KEY), c.fault);
	}
	const String key = WebSocketHandshake::make_handshake_key();
	// Sixteen bytes in Base64 make 24 characters with "==" at the end, and no two requests may
	// share a key.
	EXPECT_TRUE(key.length() == 24 && key.ends_with("==") && key != WebSocketHandshake::make_handshake_key());
	// A line break in the path would add a header of its own, so no request is made at all.
	EXPECT_EQ(WebSocketHandshake::make_request("a", "/ HTTP/1.1\r\nCookie: x", key, Vector<String>(), Vector<String>()), "");
}

TEST(WebSocketHandshake, ChoosesProtocolsInTheClientsOrder) {
	// "none" stands for a refusal. It comes when just one side names protocols; when neither does,
	// the empty choice is fine. Two headers with protocols count as one list.
	const struct {
		const char *offered;
		std::vector<const char *> known;
		const char *chosen;
	} cases[] = {
		{ "", {}, "" },
		{ "", { "chat" }, "none" },
		{ "\r\nSec-WebSocket-Protocol: chat, superchat", {}, "none" },
		{ "\r\nSec-WebSocket-Protocol: chat, superchat", { "superchat", "chat" }, "chat" },
		{ "\r\nSec-WebSocket-Protocol: a\r\nsec-websocket-protocol: b", { "b" }, "b" },
	};
	for (const auto &c : cases) {
		WebSocketHandshake request;
		EXPECT_EQ(request.parse_request((REQUEST + std::string(c.offered)).c_str()), "");
		Vector<String> known;
		for (const char *name : c.known) {
			known.push_back(name);
		}
		String protocol;
		EXPECT_EQ(request.choose_protocol(known, protocol) ? protocol : "none", c.chosen);
	}
}

TEST(WebSocketHandshake, ReadsNothingBehindTheHeaders) {
	char bytes[WebSocketHandshake::MAX_SIZE];
	for (const int size : { 100, 4096, 4097 }) {
		// Carries the progress from one call to the next, since the headers may come in pieces.
		int position = 0;
		const Ref<Wire> wire(memnew(Wire));
		EXPECT_EQ(WebSocketHandshake::read_headers(*wire.ptr(), bytes, position), ERR_BUSY);
		// The size includes the blank line, so 4096 is the largest that passes. The word behind it
		// must stay in the wire, because it belongs to the first frame.
		wire->arriving = std::string(size - 4, 'x') + "\r\n\r\nframe";
		EXPECT_EQ(WebSocketHandshake::read_headers(*wire.ptr(), bytes, position), size > 4096 ? ERR_OUT_OF_MEMORY : OK);
		EXPECT_TRUE(size > 4096 || (wire->arriving == "frame" && strlen(bytes) == size_t(size - 4)));
	}
}

// A server that loads a level meanwhile can't blame those who ask.
TEST(WebSocketHandshake, HasASecondWithoutLongFrames) {
	const uint64_t &ticks = HeadlessOS::get()->fake_ticks = 1000000;
	const Ref<Wire> wire(memnew(Wire));
	WSLServer::PendingPeer pending;
	pending.connection = wire;
	pending.looked_msec = ticks / 1000;
	// Moves the clock, then lets the server look once, as if it had been busy for that long.
	const auto wait = [&](int p_msec) {
		HeadlessOS::get()->fake_ticks += p_msec * 1000;
		return pending.do_handshake({}) == ERR_BUSY && pending.has_time_left();
	};
	// These waits add up to 7660 ms and still leave time, so a long gap between two looks must not
	// count in full.
	for (const int msec : { 1300, 5000, 1300, 60 }) {
		EXPECT_TRUE(wait(msec));
	}
	wire->arriving = std::string(REQUEST) + "\r\n\r\n";
	// The request came during another long gap and has to be read before the time is judged.
	HeadlessOS::get()->fake_ticks += 5000000;
	EXPECT_EQ(pending.do_handshake({}), OK);

	WSLServer::PendingPeer silent;
	silent.connection = wire;
	silent.looked_msec = ticks / 1000;
	int looks = 0;
	// With short gaps the time does run out: after 20 looks of 50 ms exactly 1000 ms are gone,
	// which is still allowed, and the 21st look is too late.
	do {
		HeadlessOS::get()->fake_ticks += 50000;
		EXPECT_EQ(silent.do_handshake({}), ERR_BUSY);
		++looks;
	} while (silent.has_time_left());
	EXPECT_EQ(looks, 21);
	HeadlessOS::get()->fake_ticks = 0;
}

TEST_F(WebSocketFrames, PutsMessagesTogether) {
	const std::string largest(1024, 'x');
	// Byte by byte, each frame is cut at every possible place. The ping stands between the parts
	// of a message and must neither end it nor get into it.
	for (const char byte : frame(FIN | TEXT, "text") + frame(BINARY, "in ") + frame(FIN | PING, "?") + frame(0, "three ") +
					frame(FIN, "parts") + frame(FIN | BINARY, "") + frame(FIN | PONG, "")) {
		receive(std::string(1, byte));
	}
	EXPECT_EQ(peer->get_available_packet_count(), 3);
	EXPECT_EQ(take(), "text");
	EXPECT_TRUE(peer->was_string_packet());
	EXPECT_EQ(take(), "in three parts");
	EXPECT_FALSE(peer->was_string_packet());
	EXPECT_EQ(take(), "");
	EXPECT_EQ(take(), "nothing");
	// The answer to the ping is FIN | PONG, size 1 and the same payload, without a mask because a
	// server sends it. The pong gets no answer.
	EXPECT_EQ(wire->sent, "\x8A\x01?");
	receive(frame(FIN | BINARY, largest));
	EXPECT_EQ(take(), largest);
}

// More than there is room for stays with the other side until somebody reads.
TEST_F(WebSocketFrames, LosesNothingOnSlowReaders) {
	HeadlessOS::get()->fake_ticks = 1000000;
	// A fixed seed gives the same messages in each run.
	std::mt19937 random(3);
	std::string sent, taken;
	for (int i = 0; i < 600; ++i) {
		// Many are so short that a few bytes hold more of them than there is room for.
		const std::string message = std::to_string(i) + std::string(random() % 8 ? 0 : random() % 1000, 'x');
		wire->arriving += frame(FIN | BINARY, message);
		sent += message + " ";
	}
	// One poll() and one take() per message have to be enough, and the numbers in the messages
	// show any that is lost or out of order.
	for (int i = 0; i < 600; ++i) {
		peer->poll();
		taken += take() + " ";
	}
	EXPECT_EQ(taken, sent);

	// Who reads nothing at all still hears of the end.
	const Silence silence;
	for (int i = 0; i < 5000; ++i) {
		wire->arriving += frame(FIN | BINARY, "unread");
	}
	// The close frame, with code 1000 as 03 E8, lies behind 5000 messages that don't fit, so the
	// first poll() can't reach it.
	wire->arriving += frame(FIN | CLOSE, "\x03\xE8");
	peer->poll();
	EXPECT_TRUE(peer->is_connected_to_host());
	HeadlessOS::get()->fake_ticks += 6000000;
	for (int i = 0; i < 10; ++i) {
		peer->poll();
	}
	EXPECT_FALSE(peer->is_connected_to_host());
	HeadlessOS::get()->fake_ticks = 0;
}

TEST_F(WebSocketFrames, EndsWithWhoeverBreaksTheRules) {
	// Both parts of the second case fit but their sum doesn't, and the third announces 2^63 - 1
	// bytes and brings 20. Code 1007 is for text that isn't UTF-8; 1002 is for a continuation
	// without a beginning, a missing mask and an unknown kind.
	const struct {
		std::string bytes;
		int code;
	} cases[] = {
		{ frame(FIN | BINARY, std::string(1025, 'x')), 1009 },
		{ frame(BINARY, std::string(1000, 'x')) + frame(0, std::string(1000, 'x')), 1009 },
		{ "\x82\xFF\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF" + std::string(20, 'x'), 1009 },
		{ frame(FIN | TEXT, "\xC3("), 1007 },
		{ frame(FIN, "goes on with nothing"), 1002 },
		{ "\x82\x01x", 1002 },
		{ frame(FIN | 3, ""), 1002 },
		{ frame(FIN | CLOSE, "\x03\xE8"), 1000 },
	};
	const Silence silence;
	Reports reports;
	for (const auto &c : cases) {
		open();
		receive(c.bytes);
		EXPECT_EQ(reports.take().find("larger than the buffer") != std::string::npos, c.code == 1009);
		ASSERT_GE(wire->sent.size(), 4u);
		// The code follows the two bytes of the frame's head, high byte first: 03 F1 is 1009.
		EXPECT_EQ(uint8_t(wire->sent[2]) << 8 | uint8_t(wire->sent[3]), c.code);
		EXPECT_FALSE(peer->is_connected_to_host());
		// Stays -1 when this side ended the connection and the other sent no code.
		EXPECT_EQ(peer->received_close_code, c.code == 1000 ? 1000 : -1);
	}
	open();
	receive(frame(FIN | CLOSE, "\x03\xF1"));
	EXPECT_TRUE(reports.has("this side sent a message that is larger"));
}

TEST_F(WebSocketFrames, WaitsForNobodyForever) {
	HeadlessOS::get()->fake_ticks = 1000000;
	peer->close(4000, "bye");
	// Code 4000 is 0F A0. The literal is split because the "b" would be read as another hex digit,
	// and its size is given because of the zero inside.
	EXPECT_EQ(wire->sent,
			std::string("\x88\x06\x0F\xA0"
						"bye\0",
					8));
	EXPECT_EQ(peer->put_packet(nullptr, 0), FAILED);
	receive(frame(FIN | BINARY, "ignored"));
	EXPECT_EQ(peer->get_available_packet_count(), 0);
	// The peer still waits for the other side's close frame, but six seconds later it must have
	// given up.
	EXPECT_TRUE(peer->is_connected_to_host());
	HeadlessOS::get()->fake_ticks += 6000000;
	peer->poll();
	EXPECT_FALSE(peer->is_connected_to_host());
	HeadlessOS::get()->fake_ticks = 0;

	// Somebody reads nothing.
	open();
	wire->room = 100;
	const uint8_t message[1000] = {};
	int count = 0;
	// Messages are accepted until too many wait, then the connection ends. With four bytes of head
	// each, 524 messages come to 526096 bytes, of which the wire took 100.
	while (peer->put_packet(message, sizeof(message)) == OK) {
		++count;
	}
	EXPECT_EQ(count, 524);
	EXPECT_FALSE(peer->is_connected_to_host());
}

// Ten clients that read nothing must not cost 320 MB, nor the connection of somebody who reads.
TEST(WebSocketServers, GiveUpThoseWhoReadNothing) {
	struct Server : WSLServer {
		using WSLServer::peers;
	};
	const Ref<Server> server(memnew(Server));
	const std::string message(65000, 'x');
	std::vector<Ref<WSLPeer>> clients;
	for (int i = 0; i <= 10; ++i) {
		const Ref<Wire> wire(memnew(Wire));
		// The first client reads everything, the other ten nothing.
		wire->room = i == 0 ? SIZE_MAX : 0;
		WSLConnectionData *data = memnew(WSLConnectionData);
		data->owner = server.ptr();
		data->server_side = true;
		data->stream = wire;
		clients.push_back(Ref<WSLPeer>(memnew(WSLPeer)));
		clients[i]->make_context(data, WSLBufferSizes(1, 16, 64, 1024));
		server->peers[i + 2] = clients[i];
	}
	int64_t most = 0;
	// Left alone, each silent client would have 480 * 65000 bytes waiting, together 312 MB and
	// more than the limit of 257 MiB below, so somebody has to be given up on the way.
	for (int round = 0; round < 480; ++round) {
		int64_t waiting = 0;
		for (const Ref<WSLPeer> &client : clients) {
			if (client->is_connected_to_host()) {
				client->put_packet(reinterpret_cast<const uint8_t *>(message.data()), int(message.size()));
			}
			waiting += client->get_waiting_bytes();
		}
		most = MAX(most, waiting);
	}
	EXPECT_LE(most, 257 << 20);
	// The lower bound makes sure that nobody is given up long before memory runs short.
	EXPECT_GE(most, 200 << 20);
	EXPECT_TRUE(clients[0]->is_connected_to_host());
	EXPECT_LT(std::count_if(clients.begin(), clients.end(), [](const Ref<WSLPeer> &c) { return c->is_connected_to_host(); }), 11);
}

TEST_F(WebSocketFrames, BearsRubbish) {
	const Silence silence;
	std::mt19937 random(1);
	const auto mutate = [&random](std::string p_bytes) {
		for (int i = random() % 4; i >= 0; --i) {
			// The size must not be 0 here. One to four changes remove at most 16 bytes, and the
			// texts passed in are much longer.
			const size_t at = random() % p_bytes.size();
			switch (random() % 3) {
				case 0: p_bytes[at] = char(random()); break;
				case 1: p_bytes.erase(at, 1 + random() % 4); break;
				default: p_bytes.insert(at, p_bytes.substr(random() % p_bytes.size(), random() % 40));
			}
		}
		return p_bytes + " ";
	};
	// Valid frames of many kinds to start from: a ping inside a message, a size that needs two
	// more bytes, and a close frame with a reason.
	const std::string frames = frame(TEXT, "a\xC3\xBC") + frame(FIN | PING, "?") + frame(FIN, std::string(130, 'b')) +
			frame(FIN | BINARY, "c") + frame(FIN | CLOSE, "\x03\xE8yes");
	const char *const rounds = getenv("WEBSOCKET_RUBBISH_ROUNDS");
	for (int round = rounds ? atoi(rounds) : 500; round > 0; --round) {
		WebSocketHandshake handshake;
		// The results don't matter, since damaged input may still be valid. The test passes if
		// nothing crashes or hangs.
		handshake.parse_request(mutate(REQUEST).c_str());
		handshake.parse_response(mutate(RESPONSE).c_str(), KEY);
		open();
		receive(mutate(frames));
		for (int i = peer->get_available_packet_count(); i > 0; --i) {
			take();
		}
		peer->put_packet(nullptr, 0);
	}
}
