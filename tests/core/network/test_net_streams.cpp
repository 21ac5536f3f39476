/*
 * Tests how values, packets and connections turn into bytes and back. The first tests work on
 * buffers in memory, written as hex, and compare exact bytes, or feed in lengths that the data
 * can't keep. The later ones open real sockets on loopback, where a Connection holds both ends,
 * and loop or wait wherever the system may need time to pass on a change. Many steps build on the
 * position or the connections that the step before has left, so their order matters.
 */
#include "core/network/packet_peer.h"
#include "tests/loopback.h"
#include "tests/reports.h"

#include <functional>
#include <gtest/gtest.h>
#include <sys/resource.h>

// Makes a buffer from pairs of hex digits with spaces between them. Writing moves the position, so
// it goes back to 0 for the reads that follow.
static Ref<StreamPeerBuffer> make_buffer(const char *p_hex = "") {
	Ref<StreamPeerBuffer> buffer;
	buffer.instance();
	for (const String &byte : String(p_hex).split(" ", false)) {
		buffer->put_u8(byte.hex_to_int(false));
	}
	buffer->seek(0);
	return buffer;
}

static String get_hex(const PoolByteArray &p_bytes) { return String::hex_encode_buffer(p_bytes.read().ptr(), p_bytes.size()); }

static String get_hex(const Ref<StreamPeerBuffer> &p_buffer) { return get_hex(p_buffer->get_data_array()); }

// What a script gets from a read: the error and the bytes.
static String get_result(const Array &p_result) { return itos(p_result[0]) + " " + get_hex(p_result[1].operator PoolByteArray()); }

TEST(NetStreams, ValuesHaveFixedBytes) {
	// The bytes expected in either order. 300 keeps its low byte, 300 - 256 = 44 or 2c.
	// put_string() writes a length and the low byte of each character, so U+0141 becomes 41. For
	// put_var() only the length in front follows the chosen order; the value behind it has the
	// same bytes in both.
	const struct {
		std::function<void(StreamPeer &)> put;
		const char *little;
		const char *big;
	} cases[] = {
		{ [](StreamPeer &s) { s.call("put_8", 300); }, "2c", "2c" },
		{ [](StreamPeer &s) { s.put_u16(0x1234); }, "3412", "1234" },
		{ [](StreamPeer &s) { s.put_32(-2); }, "feffffff", "fffffffe" },
		{ [](StreamPeer &s) { s.put_64(1); }, "0100000000000000", "0000000000000001" },
		{ [](StreamPeer &s) { s.put_float(1); }, "0000803f", "3f800000" },
		{ [](StreamPeer &s) { s.put_string(String(u"\u0141\u00e9")); }, "0200000041e9", "0000000241e9" },
		{ [](StreamPeer &s) { s.put_utf8_string(String(u"\u00e9")); }, "02000000c3a9", "00000002c3a9" },
		{ [](StreamPeer &s) { s.put_var(true); }, "080000000100000001000000", "000000080100000001000000" },
	};
	for (const auto &c : cases) {
		for (const bool is_big : { false, true }) {
			const Ref<StreamPeerBuffer> buffer = make_buffer();
			buffer->set_big_endian(is_big);
			c.put(*buffer.ptr());
			EXPECT_EQ(get_hex(buffer), is_big ? c.big : c.little);
		}
	}
	// Read from front to back: four bytes, four, eight, one and one, then three of text. The text
	// ends at its zero byte, but all three bytes are used up, and E9 is widened with its sign to
	// FFE9.
	const Ref<StreamPeerBuffer> buffer = make_buffer("FE FF FF FF FE FF FF FF FF FF FF FF FF FF FF FF FF FF E9 00 41");
	EXPECT_EQ(buffer->get_u32(), 4294967294u);
	EXPECT_EQ(buffer->get_32(), -2);
	EXPECT_EQ(int64_t(buffer->call("get_u64")), -1);
	EXPECT_EQ(buffer->get_8(), -1);
	EXPECT_EQ(buffer->get_u8(), 255);
	const String text = buffer->get_string(3);
	EXPECT_EQ(text.length(), 1);
	EXPECT_EQ(text[0], 0xFFE9);
	EXPECT_EQ(buffer->get_available_bytes(), 0);
}

TEST(NetStreams, AnnouncedLengthsAreNotTrusted) {
	Reports reports;
	const Silence silence;
	// The highest use of the pool so far. The check below lets it grow by 1 MiB at most, so memory
	// for an announced length of 2 GiB must not be taken before the length is compared with what
	// is there.
	const uint64_t max_memory = MemoryPool::max_memory;
	// The largest positive length, one that is -1 when signed, and a plausible 5, with a single
	// byte behind each. A read moves the position, so each gets a fresh buffer.
	for (const char *bytes : { "FF FF FF 7F 41", "FF FF FF FF 41", "05 00 00 00 41" }) {
		EXPECT_EQ(make_buffer(bytes)->get_string(), "");
		EXPECT_EQ(make_buffer(bytes)->get_utf8_string(), "");
		EXPECT_EQ(make_buffer(bytes)->get_var(), Variant());
		EXPECT_FALSE(reports.take().empty()) << bytes;
	}
	EXPECT_EQ(int(make_buffer("41")->call("get_data", INT32_MAX).operator Array()[0]), ERR_INVALID_PARAMETER);
	EXPECT_EQ(get_result(make_buffer("41")->call("get_partial_data", INT32_MAX)), "0 41");
	EXPECT_LE(MemoryPool::max_memory, max_memory + (1 << 20));

	const Ref<StreamPeerBuffer> buffer = make_buffer("01 02");
	EXPECT_EQ(get_result(buffer->call("get_partial_data", 10)), "0 0102");
	buffer->seek(0);
	// Asking for more than there is fails, yet the array keeps its four bytes: the two that were
	// read, then zeros. The partial read above takes what it finds and succeeds.
	EXPECT_EQ(get_result(buffer->call("get_data", 4)), itos(ERR_INVALID_PARAMETER) + " 01020000");
	EXPECT_EQ(int(buffer->call("get_data", -1).operator Array()[0]), ERR_OUT_OF_MEMORY);
	// Shrinking leaves the position at 2, behind the end, hence 1 - 2 = -1 bytes available. The
	// next write fills the gap with a zero and ends at 3, and a seek to 4 gets no further than
	// that.
	buffer->resize(1);
	EXPECT_EQ(buffer->get_available_bytes(), -1);
	buffer->put_u8(9);
	EXPECT_EQ(get_hex(buffer), "010009");
	buffer->seek(4);
	EXPECT_EQ(buffer->get_position(), 3);
}

TEST(NetStreams, PacketsComeWholeAndInOrder) {
	Reports reports;
	const Silence silence;
	Ref<PacketPeerStream> packets;
	packets.instance();
	EXPECT_EQ(packets->put_packet(nullptr, 0), ERR_UNCONFIGURED);

	Ref<StreamPeerBuffer> stream = make_buffer();
	packets->set_stream_peer(stream);
	reports.take();
	EXPECT_EQ(packets->put_packet(reinterpret_cast<const uint8_t *>("abc"), 3), OK);
	EXPECT_EQ(get_hex(stream), "03000000616263");
	Vector<uint8_t> large;
	large.resize(65537);
	// A packet travels behind four bytes of length, and both must fit the output limit: 65532 + 4
	// is 65536, and one byte more is refused.
	EXPECT_EQ(packets->put_packet(large.ptr(), 65532), OK);
	EXPECT_EQ(packets->put_packet(large.ptr(), 65533), ERR_INVALID_PARAMETER);

	// The longest one comes back; one that is longer than told is named once.
	for (const int size : { 65532, 65537 }) {
		stream = make_buffer();
		// Raises the limit for writing alone. The reader keeps its own, so 65537 bytes can be sent
		// but are refused on arrival.
		packets->set_output_buffer_max_size(size);
		packets->set_stream_peer(stream);
		EXPECT_EQ(packets->put_packet(large.ptr(), size), OK);
		stream->seek(0);
		reports.take();
		packets->get_available_packet_count();
		EXPECT_EQ(packets->get_available_packet_count(), size == 65532);
		EXPECT_EQ(reports.take().find("A packet of 65537 bytes is too long") != std::string::npos, size == 65537);
		packets->get_available_packet_count();
		EXPECT_EQ(reports.take(), "");
	}

	// Two whole packets, then the beginning of one that can't end.
	packets->set_stream_peer(make_buffer("02 00 00 00 41 42 00 00 00 00 FF FF FF FF 43 44"));
	EXPECT_EQ(packets->get_available_packet_count(), 2);
	EXPECT_EQ(get_hex(packets->call("get_packet").operator PoolByteArray()), "4142");
	EXPECT_EQ(get_hex(packets->call("get_packet").operator PoolByteArray()), "");
	// An empty packet and a missing one both give an empty array, so the error is what tells them
	// apart.
	EXPECT_EQ(packets->get_packet_error(), OK);
	EXPECT_EQ(packets->get_available_packet_count(), 0);
	packets->call("get_packet");
	EXPECT_EQ(packets->get_packet_error(), ERR_UNAVAILABLE);

	// What was taken stays while it is answered.
	stream = make_buffer("02 00 00 00 41 42 01 00 00 00 43");
	packets->set_stream_peer(stream);
	const uint8_t *taken;
	int size;
	ASSERT_EQ(packets->get_packet(&taken, size), OK);
	// The packet was handed out as a pointer, not as a copy. Its bytes must outlast both the new
	// content of the stream and the write that sends them back.
	stream->set_data_array(make_buffer("FF FF FF FF FF")->get_data_array());
	EXPECT_EQ(packets->put_packet(taken, size), OK);
	EXPECT_TRUE(get_hex(stream).ends_with("020000004142"));

	stream = make_buffer();
	packets->set_stream_peer(stream);
	// Too small a limit is refused and leaves the default of 8 MiB. With 1024, a byte array of
	// 1016 just fits behind its eight bytes of type and length, and one of 1017 doesn't.
	packets->set_encode_buffer_max_size(1000);
	EXPECT_EQ(packets->get_encode_buffer_max_size(), 8 * 1024 * 1024);
	packets->set_encode_buffer_max_size(1024);
	PoolByteArray bytes;
	bytes.resize(1016);
	EXPECT_EQ(packets->put_var(bytes), OK);
	stream->seek(0);
	EXPECT_EQ(packets->call("get_var").operator PoolByteArray().size(), 1016);
	bytes.resize(1017);
	EXPECT_EQ(packets->put_var(bytes), ERR_OUT_OF_MEMORY);
}

class Tcp : public testing::Test {
protected:
	Ref<TCP_Server> server{ memnew(TCP_Server) };
	const uint16_t port = listen_anywhere(*server.ptr());
};

TEST_F(Tcp, CarriesBytesUntilOneSideCloses) {
	Connection c(*server.ptr(), port);
	EXPECT_EQ(String(c.client->call("get_connected_host")), "127.0.0.1");
	EXPECT_EQ(c.server->get_status(), StreamPeerTCP::STATUS_CONNECTED);
	uint8_t bytes[8];
	int received = -1;
	EXPECT_EQ(c.client->get_partial_data(bytes, 8, received), OK);
	EXPECT_EQ(received, 0);
	c.client->put_utf8_string("hello");
	EXPECT_EQ(c.server->get_utf8_string(), "hello");

	// More than the system buffers: the other side isn't reading.
	Vector<uint8_t> block;
	block.resize(16 << 20);
	int sent = 0;
	// Must not block: it sends what fits and tells how much, which is more than nothing and less
	// than the 16 MiB.
	EXPECT_EQ(c.client->put_partial_data(block.ptr(), block.size(), sent), OK);
	EXPECT_GT(sent, 0);
	EXPECT_LT(sent, block.size());

	// The other direction still works while this one is jammed.
	c.server->put_u8(7);
	EXPECT_EQ(c.client->get_u8(), 7);
	c.client->disconnect_from_host();
	// What was sent before the close still arrives, so the server has to read through it, 64 KiB
	// at a time, before it meets the end. The block serves as the place to read into.
	while (c.server->get_data(block.ptrw(), 1 << 16) == OK) {
	}
	EXPECT_EQ(c.server->get_status(), StreamPeerTCP::STATUS_NONE);
}

TEST_F(Tcp, WritingToAClosedConnectionFails) {
	Connection c(*server.ptr(), port);
	c.server->disconnect_from_host();
	// The first writes may succeed, because the system accepts bytes until it hears that the other
	// side is gone.
	while (c.client->put_data(reinterpret_cast<const uint8_t *>("x"), 1) == OK) {
	}
	EXPECT_EQ(c.client->get_status(), StreamPeerTCP::STATUS_NONE);

	Connection idle(*server.ptr(), port);
	idle.server->disconnect_from_host();
	// Without reading or writing, waiting for input is enough to notice that the other side has
	// closed.
	idle.client->wait(NetSocket::POLL_TYPE_IN);
	EXPECT_EQ(idle.client->get_status(), StreamPeerTCP::STATUS_NONE);
}

TEST_F(Tcp, PortsAreTakenRefusedAndFreed) {
	Reports reports;
	const Silence silence;
	Ref<TCP_Server> second{ memnew(TCP_Server) };
	// Neither another server nor the same one can listen on the port again, and the failed attempt
	// leaves the first listening.
	EXPECT_EQ(second->listen(port, IP_Address("127.0.0.1")), ERR_ALREADY_IN_USE);
	EXPECT_EQ(server->listen(port), ERR_ALREADY_IN_USE);
	EXPECT_TRUE(server->is_listening());

	// The side that closes first keeps the port busy for a while; a server starts again all the same.
	Connection c(*server.ptr(), port);
	c.server->disconnect_from_host();
	c.client->disconnect_from_host();
	server->stop();
	EXPECT_EQ(second->listen(port, IP_Address("127.0.0.1")), OK);
	second->stop();

	Ref<StreamPeerTCP> client{ memnew(StreamPeerTCP) };
	// A refusal may come at once or while connecting, depending on the system, and both are
	// accepted.
	if (client->connect_to_host(IP_Address("127.0.0.1"), port) == OK) {
		while (client->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
			client->wait(NetSocket::POLL_TYPE_OUT);
		}
		EXPECT_EQ(client->get_status(), StreamPeerTCP::STATUS_ERROR);
	}
	EXPECT_FALSE(client->get_connected_host().is_valid());

	// Without an address it listens on all of them, and the client's address still reads as plain
	// IPv4.
	EXPECT_EQ(second->listen(port), OK);
	Connection any(*second.ptr(), port);
	EXPECT_EQ(String(any.server->get_connected_host()), "127.0.0.1");
}

// Whoever calls then waits until somebody else has gone.
TEST_F(Tcp, ConnectionsLeaveDescriptorsForFiles) {
	Connection first(*server.ptr(), port);
	// The duplicate gets the lowest free descriptor, which shows how many are in use. With 10 the
	// limit becomes 10 + 1 + 11 = 22: one for the second client's socket and 11 left over, which
	// the server must not touch. From 31 on it is 32 that are left.
	const int next = dup(0);
	close(next);
	rlimit usual;
	getrlimit(RLIMIT_NOFILE, &usual);
	const rlimit few{ rlim_t(next + 1 + MIN(next + 1, 32)), usual.rlim_max };
	setrlimit(RLIMIT_NOFILE, &few);
	const Ref<StreamPeerTCP> second(memnew(StreamPeerTCP));
	second->connect_to_host(IP_Address("127.0.0.1"), port);
	// The client gets connected though the server hasn't taken it, since the system completes
	// connections by itself.
	while (second->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
		second->wait(NetSocket::POLL_TYPE_OUT);
	}
	EXPECT_FALSE(server->is_connection_available());
	EXPECT_TRUE(server->take_connection().is_null());
	first.server->disconnect_from_host();
	EXPECT_TRUE(server->take_connection().is_valid());
	// The limit holds for the whole process, so later tests would suffer from it. Only the soft
	// limit was lowered, which is why it can be raised again.
	setrlimit(RLIMIT_NOFILE, &usual);
}
