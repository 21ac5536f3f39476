/*
 * Checks keys, certificates and encrypted connections over streams and datagrams, first between
 * peers of the engine and then against OpenSSL and a web server in Python. One key and one Crypto
 * are made for the whole suite, and certificates for them are signed as each case needs them.
 * Peers of the engine share one thread, so the tests poll both sides in turn and keep them from
 * blocking. The tests that need other programs are skipped where these are not installed. Default
 * authorities are global, and the last test replaces them by registering the module anew.
 */
#include "core/engine/project_settings.h"
#include "core/network/dtls_server.h"
#include "core/network/http_client.h"
#include "core/network/stream_peer_ssl.h"
#include "core/network/udp_server.h"
#include "modules/enet/networked_multiplayer_enet.h"
#include "modules/enet/register_types.h"
#include "modules/mbedtls/register_types.h"
#include "tests/full_disk.h"
#include "tests/headless_os.h"
#include "tests/loopback.h"
#include "tests/process.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// Never looked up, since connections go to 127.0.0.1. Clients compare it with the name in the
// certificate. make_chain() spells it out once more, so the two have to change together.
constexpr const char *HOST = "player.test";

class MbedTLS : public testing::Test {
protected:
	// Making a key takes long.
	static inline Ref<CryptoKey> key;
	// Shared like the key. A test that keeps the key in use by an open connection would get in the
	// way of others, as it can't be loaded anew until then.
	static inline Ref<Crypto> crypto;
	TemporaryDir dir;
	Silence silence;

	static void SetUpTestSuite() {
		register_mbedtls_types();
		// Without default authorities a client may fail before it verifies anything, as the test
		// of the web server shows after it has registered the module anew.
		Crypto::load_default_certificates("");
		crypto = Ref<Crypto>(Crypto::create());
		key = crypto->generate_rsa(2048);
	}
	static void TearDownTestSuite() {
		// Both objects come from the module, and being static they would otherwise live on after
		// it is gone.
		key.unref();
		crypto.unref();
		unregister_mbedtls_types();
	}

	static Ref<X509Certificate> make_certificate(const String &p_host = HOST, const String &p_not_after = "20990101000000") {
		// Signed by its own key, so a client trusts it if it gets this very certificate as its
		// authority. The start lies in 2014, which lets a case choose an end that is past and
		// still after the start.
		return crypto->generate_self_signed_certificate(key, "CN=" + p_host, "20140101000000", p_not_after);
	}
	// A certificate for the test's host, the authority behind it, and the one behind that.
	void make_chain() const {
		// Needs bash for "${@:2}", which passes on what follows the name. Each request writes a
		// key and a certificate of that name, and those with -CA are signed by the one made
		// before. chain.crt holds the leaf first and then the authority that signed it. The root
		// is left out, so a client has to know it already.
		const std::string command = "cd " + dir.native() + R"( && exec 2>/dev/null
			request() { openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 9 -keyout $1.key -out $1.crt "${@:2}"; }
			request root -subj /CN=root
			request middle -subj /CN=middle -CA root.crt -CAkey root.key
			request leaf -subj /CN=leaf -CA middle.crt -CAkey middle.key -addext basicConstraints=CA:FALSE \
				-addext subjectAltName=DNS:player.test,DNS:localhost
			cat leaf.crt middle.crt >chain.crt)";
		// Reading to the end waits for the shell, so the files are complete when this returns.
		// Errors were sent to /dev/null and show only as files that don't load.
		Process({ "bash", "-c", command }).read_all();
	}
	static bool has_programs(std::initializer_list<const char *> p_programs) {
		return std::all_of(p_programs.begin(), p_programs.end(), Process::exists);
	}
};

// One end of a line in memory, which holds only so many bytes that are not taken yet.
class LineEnd : public StreamPeer {
public:
	// A plain pointer, because two references would keep both ends alive forever. The test holds
	// both ends for as long as either is used.
	LineEnd *other = nullptr;
	std::string arrived;
	// Limits what this end may leave waiting at the other one, not what waits here. It must not be
	// set below what is waiting there already, since the difference in put_partial_data() has no
	// sign.
	size_t room = 1 << 20;

	// The calls that wait for all of the data fail, so a peer that passes its test works with the
	// partial ones alone.
	Error put_data(const uint8_t *, int) override { return FAILED; }
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override {
		// Takes what fits and still returns OK. With 50 of room and 30 bytes waiting, 20 of 100
		// are taken. On a full line it is 0, which the sender has to understand as "try again
		// later".
		r_sent = int(MIN(size_t(p_bytes), room - other->arrived.size()));
		other->arrived.append(reinterpret_cast<const char *>(p_data), r_sent);
		return OK;
	}
	Error get_data(uint8_t *, int) override { return FAILED; }
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override {
		// An empty line gives 0 bytes and OK, so silence is not mistaken for the end.
		r_received = MIN(p_bytes, int(arrived.size()));
		std::copy_n(arrived.data(), r_received, p_buffer);
		arrived.erase(0, r_received);
		return OK;
	}
	int get_available_bytes() const override { return int(arrived.size()); }
};

// The pointer is good as long as the string is. A temporary lasts until the end of the call that
// it is passed to, which is enough for sending.
const uint8_t *bytes(const std::string &p_text) { return reinterpret_cast<const uint8_t *>(p_text.data()); }

// What there is now.
std::string read_some(StreamPeer &p_peer) {
	// Larger than the 16384 bytes that a TLS record may carry. An error is ignored and gives an
	// empty string, as received stays 0.
	uint8_t buffer[20000];
	int received = 0;
	p_peer.get_partial_data(buffer, sizeof(buffer), received);
	return std::string(buffer, buffer + received);
}

std::string read_packet(PacketPeer &p_peer) {
	// The packet belongs to the peer, so it is copied before the next call. If there is none, the
	// pointer and the size stay zero and the result is empty.
	const uint8_t *buffer = nullptr;
	int size = 0;
	p_peer.get_packet(&buffer, size);
	return std::string(buffer, buffer + size);
}

Ref<StreamPeerTCP> connect(uint16_t p_port) {
	Ref<StreamPeerTCP> tcp;
	tcp.instance();
	// The address is given in numbers, so no name has to be resolved first.
	tcp->connect_to_host(IP_Address("127.0.0.1"), p_port);
	return tcp;
}

Ref<PacketPeerUDP> connect_udp(uint16_t p_port) {
	Ref<PacketPeerUDP> udp;
	udp.instance();
	// Ties the socket to one partner, which a DTLS client needs: connect_to_peer() refuses a
	// socket without one.
	udp->connect_to_host(IP_Address("127.0.0.1"), p_port);
	return udp;
}

} // namespace

TEST_F(MbedTLS, RandomBytes) {
	const PoolByteArray random = crypto->generate_random_bytes(4096);
	ASSERT_EQ(random.size(), 4096);
	// Each quarter is a request of its own.
	for (int i = 0; i < 4096; i += 1024) {
		int zeros = 0;
		for (int j = i; j < i + 1024; ++j) {
			zeros += random[j] == 0;
		}
		// About 1024 / 256 = 4 zeros are to be expected in a quarter. 40 is far beyond chance,
		// while a quarter that was never filled would have 1024.
		EXPECT_LT(zeros, 40);
	}
	EXPECT_EQ(crypto->generate_random_bytes(0).size(), 0);
	EXPECT_EQ(crypto->generate_random_bytes(-1).size(), 0);
}

TEST_F(MbedTLS, RefusesBadCertificateRequests) {
	// Made but neither generated nor loaded, so it is an object without a key in it.
	const Ref<CryptoKey> empty = CryptoKey::create();
	// A case spells out the values up to the one that is wrong, and the defaults fill in the rest.
	// The wrong ones are a name without a type, a date that is too short, a month 13, a letter in
	// a date, an empty key and no key.
	const struct {
		const char *name = "CN=a";
		const char *not_before = "20140101000000";
		const char *not_after = "20340101000000";
		Ref<CryptoKey> key = MbedTLS::key;
	} cases[] = {
		{ "nonsense" },
		{ "CN=a", "2014" },
		{ "CN=a", "20141301000000" },
		{ "CN=a", "20140101000000", "2034010100000x" },
		{ "CN=a", "20140101000000", "20340101000000", empty },
		{ "CN=a", "20140101000000", "20340101000000", nullptr },
	};
	Reports reports;
	for (const auto &c : cases) {
		EXPECT_TRUE(crypto->generate_self_signed_certificate(c.key, c.name, c.not_before, c.not_after).is_null());
		// Taking the reports also clears them, so every case has to bring its own.
		EXPECT_NE(reports.take(), "") << c.name << c.not_before << c.not_after;
	}
	EXPECT_TRUE(crypto->generate_rsa(-2048).is_null());
	EXPECT_TRUE(crypto->generate_rsa(1).is_null());
}

TEST_F(MbedTLS, FilesAsResources) {
	const Ref<X509Certificate> certificate = make_certificate();
	// The odd case of the extensions is on purpose: saving and loading must both recognize them.
	ASSERT_EQ(ResourceSaver::save(dir.path("a.KEY"), key), OK);
	ASSERT_EQ(ResourceSaver::save(dir.path("a.Crt"), certificate), OK);
	const Ref<CryptoKey> loaded_key = ResourceLoader::load(dir.path("a.KEY"));
	const Ref<X509Certificate> loaded = ResourceLoader::load(dir.path("a.Crt"));
	ASSERT_TRUE(loaded_key.is_valid() && loaded.is_valid());
	using std::filesystem::perms;
	const auto others_may = [&](const char *p_file) {
		// Keeps only the bits for the group and for others. A private key must have none of them,
		// while a certificate is public and may be read.
		return std::filesystem::status(dir.native(p_file)).permissions() & (perms::group_all | perms::others_all);
	};
	EXPECT_EQ(others_may("a.KEY"), perms::none);
	EXPECT_NE(others_may("a.Crt"), perms::none);

	// Loading adds to a chain, and takes the place of a key.
	EXPECT_EQ(loaded->load(dir.path("a.Crt")), OK);
	EXPECT_EQ(loaded->save(dir.path("two.crt")), OK);
	// The file holds the same certificate twice, one after the other, as the second load was added
	// to the first.
	EXPECT_EQ(dir.read("two.crt"), dir.read("a.Crt") + dir.read("a.Crt"));
	EXPECT_EQ(loaded_key->load(dir.path("a.KEY")), OK);
	EXPECT_EQ(loaded_key->save(dir.path("b.key")), OK);
	EXPECT_EQ(dir.read("b.key"), dir.read("a.KEY"));

	// What fails leaves keys and files as they are.
	Reports reports;
	dir.write("bad.key", "nonsense");
	const Ref<CryptoKey> empty = ResourceLoader::load(dir.path("bad.key"));
	// The loader hands out an object even for nonsense. It holds no key, which makes it useful for
	// the failing save below.
	ASSERT_TRUE(empty.is_valid());
	EXPECT_TRUE(reports.has("Error parsing private key '-"));
	// b.key holds a good key by now. An empty key, an empty certificate and a full disk each fail
	// to replace it, and the comparison after them covers all three.
	EXPECT_EQ(empty->save(dir.path("b.key")), FAILED);
	EXPECT_EQ(Ref<X509Certificate>(X509Certificate::create())->save(dir.path("b.key")), FAILED);
	EXPECT_EQ(loaded_key->load(dir.path("bad.key")), FAILED);
	{
		// The braces end the shortage before anything else is read or written.
		const FullDisk full_disk(100);
		EXPECT_NE(loaded_key->save(dir.path("b.key")), OK);
	}
	EXPECT_EQ(dir.read("b.key"), dir.read("a.KEY"));
	// What can't be opened is ERR_INVALID_PARAMETER, what opens but makes no sense is FAILED.
	// Later tests use this to learn whether a key or certificate is in use, without changing it.
	EXPECT_EQ(loaded_key->load(dir.path("none.key")), ERR_INVALID_PARAMETER);
	EXPECT_EQ(loaded_key->save(dir.path("none/a.key")), ERR_INVALID_PARAMETER);
	EXPECT_EQ(loaded->load(dir.path("bad.key")), FAILED);
	EXPECT_EQ(loaded->load(dir.path("none.crt")), ERR_INVALID_PARAMETER);
}

TEST_F(MbedTLS, OpenSSLReadsKeysAndCertificates) {
	if (!has_programs({ "openssl" })) {
		GTEST_SKIP();
	}
	ASSERT_EQ(key->save(dir.path("a.key")), OK);
	// -check recomputes how the parts of the key belong together, so a file that is merely well
	// formed is not enough.
	const std::string checked = Process({ "openssl", "rsa", "-in", dir.native("a.key"), "-check", "-noout", "-text" }).read_all();
	EXPECT_NE(checked.find("RSA key ok"), std::string::npos) << checked;
	EXPECT_NE(checked.find("publicExponent: 65537"), std::string::npos) << checked;

	// Called by name, as a script does, so the bound default values for the name and the dates are
	// used. The text below has to agree with them.
	const Ref<X509Certificate> certificate = crypto->call("generate_self_signed_certificate", key);
	ASSERT_TRUE(certificate.is_valid());
	ASSERT_EQ(certificate->save(dir.path("a.crt")), OK);
	EXPECT_EQ(Process({ "openssl", "x509", "-in", dir.native("a.crt"), "-noout", "-subject", "-issuer", "-dates", "-ext",
							  "basicConstraints" })
					  .read_all(),
			"subject=CN = myserver, O = myorganisation, C = IT\nissuer=CN = myserver, O = myorganisation, C = IT\n"
			"notBefore=Jan  1 00:00:00 2014 GMT\nnotAfter=Jan  1 00:00:00 2034 GMT\n"
			"X509v3 Basic Constraints: critical\n    CA:TRUE, pathlen:0\n");
	// The certificate is its own authority, which works because it is marked as CA:TRUE.
	const std::string verified = Process({ "openssl", "verify", "-CAfile", dir.native("a.crt"), dir.native("a.crt") }).read_all();
	EXPECT_NE(verified.find(": OK"), std::string::npos) << verified;

	// DER, which has no end that could be looked for.
	Process({ "openssl", "pkey", "-in", dir.native("a.key"), "-outform", "DER", "-out", dir.native("der.key") }).read_all();
	Process({ "openssl", "x509", "-in", dir.native("a.crt"), "-outform", "DER", "-out", dir.native("der.crt") }).read_all();
	const Ref<CryptoKey> der_key = CryptoKey::create();
	const Ref<X509Certificate> der_certificate = X509Certificate::create();
	EXPECT_EQ(der_key->load(dir.path("der.key")), OK);
	EXPECT_EQ(der_certificate->load(dir.path("der.crt")), OK);
	EXPECT_EQ(der_certificate->save(dir.path("b.crt")), OK);
	// Loaded from DER and saved as PEM it is the same text again, so nothing got lost at its end.
	EXPECT_EQ(dir.read("b.crt"), dir.read("a.crt"));
}

TEST_F(MbedTLS, StreamsOverANarrowLine) {
	Ref<LineEnd> ends[2];
	Ref<StreamPeerSSL> peers[2];
	for (int i = 0; i < 2; ++i) {
		ends[i].instance();
		peers[i] = Ref<StreamPeerSSL>(StreamPeerSSL::create());
		// A blocking handshake would wait here for an answer that the other peer can't give before
		// it gets its turn in this thread.
		peers[i]->set_blocking_handshake_enabled(false);
	}
	ends[0]->other = ends[1].ptr();
	ends[1]->other = ends[0].ptr();
	StreamPeerSSL &client = *peers[0].ptr(), &server = *peers[1].ptr();
	const Ref<X509Certificate> certificate = make_certificate();

	EXPECT_EQ(client.connect_to_stream(nullptr), ERR_INVALID_PARAMETER);
	EXPECT_EQ(server.accept_stream(ends[1], nullptr, certificate), ERR_INVALID_PARAMETER);
	// A key that does not belong to the certificate.
	EXPECT_EQ(server.accept_stream(ends[1], crypto->generate_rsa(1024), certificate), ERR_INVALID_PARAMETER);
	EXPECT_EQ(server.get_status(), StreamPeerSSL::STATUS_DISCONNECTED);
	// Fails for want of the file and not because of use, so the failed attempts have let go of the
	// certificate.
	EXPECT_EQ(certificate->load("none"), ERR_INVALID_PARAMETER);

	// The first message of the client goes into the line here and is waiting when the server
	// accepts.
	ASSERT_EQ(client.connect_to_stream(ends[0], true, HOST, certificate), OK);
	EXPECT_EQ(client.get_status(), StreamPeerSSL::STATUS_HANDSHAKING);
	EXPECT_EQ(client.put_data(bytes("a"), 1), ERR_UNCONFIGURED);
	ASSERT_EQ(server.accept_stream(ends[1], key, certificate), OK);
	// The server counts as connected at once, though the client is still shaking hands. This is
	// why the loop below watches the client.
	EXPECT_EQ(server.get_status(), StreamPeerSSL::STATUS_CONNECTED);
	// While a connection uses them, a key and a certificate can't be loaded anew. The check for
	// this comes before the file is opened, or the missing file would give the other error.
	EXPECT_EQ(certificate->load("none"), ERR_ALREADY_IN_USE);
	EXPECT_EQ(key->load("none"), ERR_ALREADY_IN_USE);
	// The limit turns a handshake that gets stuck into a failure instead of a test that never
	// ends.
	for (int i = 0; i < 20 && client.get_status() == StreamPeerSSL::STATUS_HANDSHAKING; ++i) {
		server.poll();
		client.poll();
	}
	ASSERT_EQ(client.get_status(), StreamPeerSSL::STATUS_CONNECTED);
	// Refused, and the connection goes on.
	EXPECT_EQ(client.connect_to_stream(ends[1]), ERR_ALREADY_IN_USE);

	// What finds no room is offered again, with more behind it, and all of it arrives once.
	std::string text;
	for (int i = 0; i < 30000; ++i) {
		// A pattern of 23 letters does not line up with buffers whose sizes are powers of two, so
		// a block that is lost, doubled or misplaced changes the text.
		text += char('a' + i % 23);
	}
	// Less than the record for the 100 bytes offered first, so even that one leaves in several
	// pieces.
	ends[0]->room = 50;
	std::string arrived;
	// When count is 0 the same place is offered again, seven bytes longer each time. The peer must
	// finish the record that it has begun and report just the bytes in it. Otherwise text would
	// arrive twice or not at all. The loop goes on after the last byte is sent until all of it has
	// arrived.
	for (int sent = 0, offered = 100; sent < int(text.size()) || arrived.size() < text.size(); offered += 7) {
		int count = 0;
		ASSERT_EQ(client.put_partial_data(bytes(text) + sent, MIN(offered, int(text.size()) - sent), count), OK);
		sent += count;
		arrived += read_some(server);
	}
	EXPECT_EQ(arrived, text);
	// Starts at 1 to show that the call really sets it to 0.
	int count = 1;
	EXPECT_EQ(server.get_partial_data(nullptr, 0, count), OK);
	EXPECT_EQ(count, 0);

	// Not a record.
	ends[0]->arrived = "HTTP/1.1 400 Bad Request\r\n\r\n";
	// Plain text in place of a record ends the connection instead of waiting for more.
	EXPECT_EQ(client.get_partial_data(reinterpret_cast<uint8_t *>(text.data()), 10, count), ERR_CONNECTION_ERROR);
	EXPECT_EQ(client.get_status(), StreamPeerSSL::STATUS_DISCONNECTED);
	server.disconnect_from_stream();
	// With both sides disconnected the certificate is free again, so the error is that of the
	// missing file.
	EXPECT_EQ(certificate->load("none"), ERR_INVALID_PARAMETER);
}

TEST_F(MbedTLS, StreamsEndAfterTheirData) {
	Ref<TCP_Server> listener;
	listener.instance();
	const uint16_t port = listen_anywhere(*listener.ptr());
	// Either the server says that it is done, or its TCP connection just ends, as it would if
	// somebody had cut it.
	for (const bool says_goodbye : { true, false }) {
		const Connection tcp(*listener.ptr(), port);
		const Ref<StreamPeerSSL> client = StreamPeerSSL::create(), server = StreamPeerSSL::create();
		client->set_blocking_handshake_enabled(false);
		server->set_blocking_handshake_enabled(false);
		ASSERT_EQ(client->connect_to_stream(tcp.client), OK);
		ASSERT_EQ(server->accept_stream(tcp.server, key, make_certificate()), OK);
		while (client->get_status() == StreamPeerSSL::STATUS_HANDSHAKING) {
			server->poll();
			client->poll();
		}
		ASSERT_EQ(server->put_data(bytes("abc"), 3), OK);
		if (says_goodbye) {
			server->disconnect_from_stream();
		}
		tcp.server->disconnect_from_host();

		// Waits until the data has been decrypted, which may take several rounds.
		while (client->get_available_bytes() == 0) {
			client->poll();
		}
		// One more round may already meet the end of the connection. The data that was not read
		// yet must survive that.
		client->poll();
		EXPECT_EQ(read_some(*client.ptr()), "abc");
		uint8_t byte;
		// The next byte is where the two differ: an end that was announced is ERR_FILE_EOF, a cut
		// is an error, so a caller can tell whole data from torn data.
		EXPECT_EQ(client->get_data(&byte, 1), says_goodbye ? ERR_FILE_EOF : ERR_CONNECTION_ERROR);
		EXPECT_EQ(client->get_status(), StreamPeerSSL::STATUS_DISCONNECTED);
	}
}

TEST_F(MbedTLS, BlockingHandshakesEnd) {
	const Silence silence;
	Ref<StreamPeerBuffer> buffer;
	buffer.instance();
	// An empty buffer neither answers nor blocks, and the handshake has to fail instead of asking
	// it forever.
	EXPECT_EQ(Ref<StreamPeerSSL>(StreamPeerSSL::create())->connect_to_stream(buffer), FAILED);

	// The client says nothing.
	const char *setting = "network/limits/tcp/connect_timeout_seconds";
	// Settings are global, so the old value is put back at the end of the test.
	const Variant patience = ProjectSettings::get_singleton()->get_setting(setting);
	// With no patience at all, the wait for the silent client ends right away.
	ProjectSettings::get_singleton()->set_setting(setting, 0);
	Ref<TCP_Server> listener;
	listener.instance();
	const Connection tcp(*listener.ptr(), listen_anywhere(*listener.ptr()));
	const Ref<StreamPeerSSL> server = StreamPeerSSL::create();
	EXPECT_EQ(server->accept_stream(tcp.server, key, make_certificate()), FAILED);
	EXPECT_EQ(server->get_status(), StreamPeerSSL::STATUS_ERROR);
	ProjectSettings::get_singleton()->set_setting(setting, patience);
}

// Remembers with what a client has begun.
struct HelloKeeper : PacketPeerUDP {
	// A later hello replaces an earlier one, so after the handshake this is the one that carried
	// the cookie.
	std::string hello;

	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override {
		// A DTLS record has a head of 13 bytes that starts with its type, and 22 is a handshake.
		// The byte behind the head is the kind of message, where 1 is the client's hello. The size
		// is checked first so that byte 13 exists.
		if (p_buffer_size > 13 && p_buffer[0] == 22 && p_buffer[13] == 1) {
			hello.assign(p_buffer, p_buffer + p_buffer_size);
		}
		// Everything is sent on unchanged, so the peer notices nothing of the copy.
		return PacketPeerUDP::put_packet(p_buffer, p_buffer_size);
	}
};

TEST_F(MbedTLS, ServersAndClientsOfDatagrams) {
	Ref<UDPServer> udp_server;
	udp_server.instance();
	const uint16_t port = listen_anywhere(*udp_server.ptr());
	const Ref<DTLSServer> dtls_server = DTLSServer::create();
	const Ref<X509Certificate> certificate = make_certificate();
	ASSERT_EQ(dtls_server->setup(key, certificate), OK);
	EXPECT_EQ(dtls_server->setup(key, certificate), ERR_ALREADY_IN_USE);
	// Even without a partner there is an object to ask for its status.
	EXPECT_EQ(dtls_server->take_connection(nullptr)->get_status(), PacketPeerDTLS::STATUS_DISCONNECTED);

	const Ref<PacketPeerDTLS> client = PacketPeerDTLS::create();
	EXPECT_EQ(client->get_max_packet_size(), 488);
	EXPECT_EQ(client->connect_to_peer(memnew(PacketPeerUDP)), ERR_INVALID_PARAMETER);
	const Ref<HelloKeeper> udp(memnew(HelloKeeper));
	ASSERT_EQ(udp->connect_to_host(IP_Address("127.0.0.1"), port), OK);
	ASSERT_EQ(client->connect_to_peer(udp, true, HOST, certificate), OK);
	// Sending has to wait for the end of the handshake.
	EXPECT_EQ(client->put_packet(bytes("a"), 1), ERR_UNCONFIGURED);

	Ref<PacketPeerDTLS> server;
	Reports reports;
	// Strangers who don't even say hello.
	for (const char *datagram : { "", "x", "nonsense that is longer than the head of a record" }) {
		// The socket lives just for this line, but its datagram is on its way by then.
		connect_udp(port)->put_packet(bytes(datagram), int(strlen(datagram)));
		while (!udp_server->is_connection_available()) {
			udp_server->poll();
		}
		// Each connection has to be taken, as it would otherwise wait in line before the ones that
		// matter. A failed handshake gives a peer with an error, never a null.
		EXPECT_EQ(dtls_server->take_connection(udp_server->take_connection())->get_status(), PacketPeerDTLS::STATUS_ERROR);
	}
	// The server answers a first hello with a cookie and forgets about it. The client repeats its
	// hello with the cookie, which comes as a new connection. This proves that the sender can
	// receive at its address before the server spends any work on it.
	int attempts = 0;
	while (client->get_status() == PacketPeerDTLS::STATUS_HANDSHAKING) {
		udp_server->poll();
		if (udp_server->is_connection_available()) {
			++attempts;
			// Replaces the peer of the earlier attempt, so the one that remains is the one that
			// gets connected.
			server = dtls_server->take_connection(udp_server->take_connection());
		}
		if (server.is_valid()) {
			server->poll();
		}
		client->poll();
	}
	// The first was to fetch a cookie.
	EXPECT_EQ(attempts, 2);
	ASSERT_EQ(client->get_status(), PacketPeerDTLS::STATUS_CONNECTED);
	ASSERT_EQ(server->get_status(), PacketPeerDTLS::STATUS_CONNECTED);
	EXPECT_EQ(reports.take(), "");

	// One that was said again while the server was slow.
	const std::string hello = udp->hello;
	// Bypasses the client's encryption and sends the old bytes through the same socket, so for the
	// server they come from its partner.
	EXPECT_EQ(udp->put_packet(bytes(hello), int(hello.size())), OK);
	// Anybody may send these in the client's name.
	EXPECT_EQ(udp->put_packet(bytes(""), 0), OK);
	// Larger than a DTLS record may be, yet it still fits into one UDP datagram.
	EXPECT_EQ(udp->put_packet(bytes(std::string(40000, 'x')), 40000), OK);
	EXPECT_EQ(udp->put_packet(bytes("nonsense"), 8), OK);
	// Sent behind all the junk, so these two arrive only if the server has skipped it and kept the
	// connection.
	EXPECT_EQ(client->put_packet(bytes("abc"), 3), OK);
	EXPECT_EQ(client->put_packet(bytes("de"), 2), OK);
	for (const char *packet : { "abc", "de" }) {
		while (server->get_available_packet_count() == 0) {
			// Leaves the loop if the connection breaks, as no packet would come then.
			ASSERT_EQ(server->get_status(), PacketPeerDTLS::STATUS_CONNECTED);
			udp_server->poll();
			server->poll();
		}
		// Each packet comes out as it was sent, not joined with the next one.
		EXPECT_EQ(read_packet(*server.ptr()), packet);
	}
	EXPECT_EQ(read_packet(*server.ptr()), "");

	server->disconnect_from_peer();
	while (client->get_status() == PacketPeerDTLS::STATUS_CONNECTED) {
		client->poll();
	}
	// Not STATUS_ERROR, because the server has said goodbye.
	EXPECT_EQ(client->get_status(), PacketPeerDTLS::STATUS_DISCONNECTED);
}

TEST_F(MbedTLS, SaysGoodbyeToPlayersWhoAreSentAway) {
	// The inner block destroys both peers before the types are unregistered.
	register_enet_types();
	{
		const Ref<NetworkedMultiplayerENet> server(memnew(NetworkedMultiplayerENet)), client(memnew(NetworkedMultiplayerENet));
		for (const auto &peer : { server, client }) {
			peer->set_dtls_enabled(true);
			// The server signs its own certificate and the client knows no authority for it, so
			// checking it would fail.
			peer->set_dtls_verify_enabled(false);
		}
		server->set_dtls_key(key);
		server->set_dtls_certificate(make_certificate());
		// Starts between 20000 and 29999 depending on the process, so tests that run side by side
		// seldom meet. A port that is taken leads to the next one.
		int port = 20000 + getpid() % 10000;
		while (server->create_server(port) != OK) {
			++port;
		}
		// A reference to the clock that the engine reads, so the test can let time pass without
		// waiting. It is set back to 0 at the end for the tests that follow.
		uint64_t &ticks = HeadlessOS::get()->fake_ticks;
		ticks = 1000000;
		ASSERT_EQ(client->create_client("127.0.0.1", port), OK);
		const auto play = [&](int p_frames) {
			for (int i = 0; i < p_frames; ++i) {
				server->poll();
				// A client that has been sent away is not polled any more.
				if (client->get_connection_status() != NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED) {
					client->poll();
				}
				// Every frame moves the clock on by 10000 ticks: 2200 frames are 22 million ticks
				// and take only as long as the polling.
				ticks += 10000;
			}
		};
		play(200);
		ASSERT_EQ(client->get_connection_status(), NetworkedMultiplayerPeer::CONNECTION_CONNECTED);
		// Longer than strangers are kept.
		play(2200);
		Reports reports;
		// The server drops the player at once, so its goodbye has to leave in the same call. 50
		// frames are 500000 ticks, in which the client must hear of it.
		server->disconnect_peer(client->get_unique_id(), true);
		play(50);
		EXPECT_EQ(client->get_connection_status(), NetworkedMultiplayerPeer::CONNECTION_DISCONNECTED);
		EXPECT_EQ(reports.take(), "");
		ticks = 0;
	}
	unregister_enet_types();
}

// How a client of ours gets on with a server that shows a certificate for that host and time.
struct ServerCase {
	// The defaults describe a good server and a client that trusts it, so a case names just what
	// differs. connects is false by default, as most cases spoil something.
	const char *name;
	const char *host = HOST;
	const char *not_after = "20990101000000";
	// Whether the client gets the server's certificate as an authority.
	bool is_trusted = true;
	// Whether the client checks the certificate at all. Without this, a wrong name, a wrong date
	// and a missing trust all go unnoticed together.
	bool is_validated = true;
	bool connects = false;
};
// Used in both directions, with our client against OpenSSL's server and the other way round.
static const ServerCase SERVER_CASES[] = {
	{ .name = "right", .connects = true },
	{ .name = "expired", .not_after = "20150101000000" },
	{ .name = "other host", .host = "other.test" },
	{ .name = "self-signed", .is_trusted = false },
	{ .name = "not validated",
			.host = "other.test",
			.not_after = "20150101000000",
			.is_trusted = false,
			.is_validated = false,
			.connects = true },
};

// A quick server may answer before the call that connects has ended.
template <typename T>
static typename T::Status get_failure(Error p_connect_result) {
	// If the call itself failed, the peer stays with STATUS_ERROR_HOSTNAME_MISMATCH, also when the
	// date or the trust was wrong. If the call was fine and a later poll() failed, it is the plain
	// STATUS_ERROR. The tests accept either, but each only with its own result.
	return p_connect_result == OK ? T::STATUS_ERROR : T::STATUS_ERROR_HOSTNAME_MISMATCH;
}

TEST_F(MbedTLS, ClientsOfOpenSSL) {
	if (!has_programs({ "openssl" })) {
		GTEST_SKIP();
	}
	ASSERT_EQ(key->save(dir.path("a.key")), OK);
	for (const ServerCase &c : SERVER_CASES) {
		const Ref<X509Certificate> certificate = make_certificate(c.host, c.not_after);
		ASSERT_EQ(certificate->save(dir.path("a.crt")), OK);
		// The certificate signs itself, so as an authority it vouches for itself and no other one
		// is needed.
		const Ref<X509Certificate> trusted = c.is_trusted ? certificate : nullptr;
		for (const bool is_blocking : { true, false }) {
			SCOPED_TRACE(std::string(c.name) + (is_blocking ? ", blocking" : ""));
			// Port 0 lets the system choose a free one, which the program prints behind the text
			// that is waited for. -rev makes it send back every line reversed.
			Process program(
					{ "openssl", "s_server", "-accept", "127.0.0.1:0", "-cert", dir.native("a.crt"), "-key", dir.native("a.key"), "-rev" });
			program.read_until("ACCEPT 127.0.0.1:");
			const Ref<StreamPeerSSL> client = StreamPeerSSL::create();
			client->set_blocking_handshake_enabled(is_blocking);
			const Error err = client->connect_to_stream(connect(std::stoi(program.read_until("\n"))), c.is_validated, HOST, trusted);
			// Only a blocking call knows the outcome when it returns. Without blocking it may
			// still be open, so the status is checked after the loop.
			EXPECT_TRUE(!is_blocking || err == (c.connects ? OK : FAILED));
			while (client->get_status() == StreamPeerSSL::STATUS_HANDSHAKING) {
				client->poll();
			}
			EXPECT_EQ(client->get_status(), c.connects ? StreamPeerSSL::STATUS_CONNECTED : get_failure<StreamPeerSSL>(err));
			if (c.connects) {
				// Four characters and a zero that ends them for the comparison.
				char answer[5] = {};
				EXPECT_EQ(client->put_data(bytes("abc\n"), 4), OK);
				EXPECT_EQ(client->get_data(reinterpret_cast<uint8_t *>(answer), 4), OK);
				EXPECT_STREQ(answer, "cba\n");
			}
		}

		SCOPED_TRACE(std::string(c.name) + ", datagrams");
		// -listen makes the server ask for a cookie first, so our client has to repeat its hello.
		// There is no -rev here: the program prints what it gets and sends what it is given to
		// read.
		Process program({ "openssl", "s_server", "-dtls", "-listen", "-accept", "127.0.0.1:0", "-cert", dir.native("a.crt"), "-key",
				dir.native("a.key") });
		program.read_until("ACCEPT 127.0.0.1:");
		const Ref<PacketPeerDTLS> client = PacketPeerDTLS::create();
		const Error err = client->connect_to_peer(connect_udp(std::stoi(program.read_until("\n"))), c.is_validated, HOST, trusted);
		while (client->get_status() == PacketPeerDTLS::STATUS_HANDSHAKING) {
			client->poll();
		}
		EXPECT_EQ(client->get_status(), c.connects ? PacketPeerDTLS::STATUS_CONNECTED : get_failure<PacketPeerDTLS>(err));
		if (c.connects) {
			EXPECT_EQ(client->put_packet(bytes("abc\n"), 4), OK);
			// Waits for the client's packet to be printed, so both directions are checked one
			// after the other.
			program.read_until("abc\n");
			program.write("def\n");
			while (client->get_available_packet_count() == 0) {
				client->poll();
			}
			EXPECT_EQ(read_packet(*client.ptr()), "def\n");
		}
	}
}

TEST_F(MbedTLS, ServersForOpenSSL) {
	if (!has_programs({ "openssl" })) {
		GTEST_SKIP();
	}
	// trusted.crt is named here but written later, anew for each case, and each program reads it
	// when it starts. -verify_return_error makes a bad certificate end the handshake. -connect
	// stands last because the address is appended behind it.
	const std::vector<std::string> command = { "openssl", "s_client", "-CAfile", dir.native("trusted.crt"), "-verify_hostname", HOST,
		"-verify_return_error", "-connect" };
	// Takes the receiving and the sending as functions, so streams and datagrams share it. The
	// program sends what it reads, and prints what it gets along with the result of its check.
	const auto expect_connection = [](Process &p_program, const auto &p_receive, const auto &p_answer) {
		p_program.write("abc\n");
		EXPECT_EQ(p_receive(), "abc\n");
		p_answer(bytes("def\n"), 4);
		// The text up to the answer includes the report on the certificate, so a connection that
		// came about without a valid one is noticed.
		const std::string output = p_program.read_until("def\n");
		EXPECT_NE(output.find("Verify return code: 0 (ok)"), std::string::npos) << output;
	};

	Ref<TCP_Server> listener;
	listener.instance();
	std::vector<std::string> tcp_command = command;
	// One listener serves all the TCP cases, so the port stays the same in the command.
	tcp_command.push_back("127.0.0.1:" + std::to_string(listen_anywhere(*listener.ptr())));
	const auto accept = [&](const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_certificate, bool p_connects) {
		Process program(tcp_command);
		Ref<StreamPeerTCP> tcp;
		while (tcp.is_null()) {
			tcp = listener->take_connection();
		}
		const Ref<StreamPeerSSL> server = StreamPeerSSL::create();
		// The handshake blocks here, so the result is already that of the client's check. This
		// works in one thread because the client is a process of its own.
		ASSERT_EQ(server->accept_stream(tcp, p_key, p_certificate), p_connects ? OK : FAILED);
		if (p_connects) {
			const auto receive = [&] {
				std::string text(4, ' ');
				EXPECT_EQ(server->get_data(reinterpret_cast<uint8_t *>(text.data()), 4), OK);
				return text;
			};
			expect_connection(program, receive, [&](const uint8_t *p_data, int p_bytes) { server->put_data(p_data, p_bytes); });
		}
	};
	for (const ServerCase &c : SERVER_CASES) {
		// The command always verifies, so the case without validation does not apply.
		if (c.is_validated) {
			SCOPED_TRACE(c.name);
			const Ref<X509Certificate> certificate = make_certificate(c.host, c.not_after);
			// The untrusted case puts another certificate with the same name and key into the
			// file. The client has to insist on the one it knows.
			ASSERT_EQ((c.is_trusted ? certificate : make_certificate())->save(dir.path("trusted.crt")), OK);
			accept(key, certificate, c.connects);
		}
	}

	// The client knows only the first of the authorities behind the certificate.
	make_chain();
	const Ref<CryptoKey> leaf_key = CryptoKey::create();
	const Ref<X509Certificate> chain = X509Certificate::create();
	ASSERT_EQ(leaf_key->load(dir.path("leaf.key")), OK);
	ASSERT_EQ(chain->load(dir.path("chain.crt")), OK);
	// Overwrites the file of the last case with the root alone. The client can reach it from the
	// leaf only if the server sends the certificate in the middle too.
	std::filesystem::copy_file(dir.native("root.crt"), dir.native("trusted.crt"), std::filesystem::copy_options::overwrite_existing);
	accept(leaf_key, chain, true);

	Ref<UDPServer> udp_server;
	udp_server.instance();
	std::vector<std::string> udp_command = command;
	udp_command.push_back("127.0.0.1:" + std::to_string(listen_anywhere(*udp_server.ptr())));
	udp_command.push_back("-dtls");
	Process program(udp_command);
	const Ref<DTLSServer> dtls_server = DTLSServer::create();
	ASSERT_EQ(dtls_server->setup(leaf_key, chain), OK);
	Ref<PacketPeerDTLS> server;
	const auto receive = [&] {
		// Runs until there is a packet to read. The first hello fetches a cookie and the second
		// brings another connection, so server may be replaced on the way.
		while (server.is_null() || server->get_status() != PacketPeerDTLS::STATUS_CONNECTED || server->get_available_packet_count() == 0) {
			udp_server->poll();
			if (udp_server->is_connection_available()) {
				server = dtls_server->take_connection(udp_server->take_connection());
			}
			if (server.is_valid()) {
				server->poll();
			}
		}
		return read_packet(*server.ptr());
	};
	expect_connection(program, receive, [&](const uint8_t *p_data, int p_bytes) { server->put_packet(p_data, p_bytes); });
}

TEST_F(MbedTLS, HTTPClientOfAWebServer) {
	if (!has_programs({ "openssl", "python3" })) {
		GTEST_SKIP();
	}
	// The certificate has to name localhost, which those of make_certificate() don't.
	make_chain();
	// More than the 16384 bytes of one record, so the page has to be put together from several.
	const std::string text(100000, 'x');
	dir.write("www/page", text);
	// The script binds to port 0 and prints the port it got. It flushes at once, as the output
	// would otherwise stay in a buffer while the server runs and the test waits for it.
	Process program({ "python3", "-c", R"(
import functools, http.server, ssl, sys
handler = functools.partial(http.server.SimpleHTTPRequestHandler, directory=sys.argv[1] + "/www")
server = http.server.HTTPServer(("127.0.0.1", 0), handler)
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[1] + "/chain.crt", sys.argv[1] + "/leaf.key")
server.socket = context.wrap_socket(server.socket, server_side=True)
print(server.server_port, flush=True)
server.serve_forever()
)",
			dir.native() });
	const int port = std::stoi(program.read_until("\n"));

	// Returns the page, or the number of the status if no connection came about, so one comparison
	// covers both results. The client is gone when this returns, which matters because the server
	// handles one connection after the other.
	const auto fetch = [&](const char *p_host, bool p_verify, bool p_block) {
		Ref<HTTPClient> client;
		client.instance();
		client->set_blocking_mode(p_block);
		client->connect_to_host(p_host, port, true, p_verify);
		while (client->get_status() == HTTPClient::STATUS_RESOLVING || client->get_status() == HTTPClient::STATUS_CONNECTING) {
			client->poll();
		}
		if (client->get_status() != HTTPClient::STATUS_CONNECTED) {
			return std::to_string(client->get_status());
		}
		EXPECT_EQ(client->request(HTTPClient::METHOD_GET, "/page", {}), OK);
		while (client->get_status() == HTTPClient::STATUS_REQUESTING) {
			client->poll();
		}
		std::string body;
		// Ends when the status leaves STATUS_BODY after the last piece, or when poll() fails. A
		// piece may be empty while nothing has arrived, and adding it does no harm.
		while (client->get_status() == HTTPClient::STATUS_BODY && client->poll() == OK) {
			const PoolByteArray piece = client->read_response_body_chunk();
			body.append(piece.read().begin(), piece.read().end());
		}
		return body;
	};
	const std::string refused = std::to_string(HTTPClient::STATUS_SSL_HANDSHAKE_ERROR);
	// The default authorities don't know the root made for this test. The same connection without
	// verification shows that nothing else is wrong.
	EXPECT_EQ(fetch("localhost", true, false), refused);
	EXPECT_EQ(fetch("localhost", false, false), text);

	// A project's own authorities take the place of the built-in ones.
	Reports reports;
	Crypto::load_default_certificates(dir.path("root.crt"));
	// Authorities that are already loaded stay, and the second attempt is reported. The fetch
	// after it is still refused, so the root was not added.
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(fetch("localhost", true, false), refused);
	// Registering anew is the way to get rid of the loaded authorities. Until others are loaded,
	// even a client that does not verify is refused. The pair also leaves the module registered
	// for the end of the suite.
	unregister_mbedtls_types();
	register_mbedtls_types();
	EXPECT_EQ(fetch("localhost", false, false), refused);
	Crypto::load_default_certificates(dir.path("root.crt"));
	EXPECT_EQ(fetch("localhost", true, false), text);
	EXPECT_EQ(fetch("https://localhost", true, true), text);
	// The same server, but the certificate names only hosts and not this address.
	EXPECT_EQ(fetch("127.0.0.1", true, true), refused);
}
