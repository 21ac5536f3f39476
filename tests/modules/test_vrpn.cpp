// Trackers, buttons and channels of a VRPN server that the test plays, honest or not.
#include "modules/hvk_vrpn/hvk_vrpn_analog.h"
#include "modules/hvk_vrpn/hvk_vrpn_button.h"
#include "modules/hvk_vrpn/hvk_vrpn_text.h"
#include "modules/hvk_vrpn/hvk_vrpn_tracker.h"
#include "tests/headless_os.h"
#include "tests/loopback.h"
#include "tests/modules/heard_signals.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

// The length is given because a view made from the pointer alone would end at the first zero: 24
// bytes are 19 visible characters and five zeros.
constexpr std::string_view GREETING("vrpn: ver. 07.35  0\0\0\0\0\0", 24);

// Packs each number as four bytes, highest first: 24 becomes 00 00 00 18.
std::string words(std::initializer_list<int32_t> p_words) {
	std::string bytes;
	for (const int32_t word : p_words) {
		for (const int shift : { 24, 16, 8, 0 }) {
			bytes += char(word >> shift);
		}
	}
	return bytes;
}

std::string doubles(std::initializer_list<double> p_numbers) {
	std::string bytes;
	for (const double number : p_numbers) {
		// Walking back from the last byte turns a little-endian host's double into big-endian
		// bytes: 1.5 becomes 3F F8 and six zeros.
		const char *end = reinterpret_cast<const char *>(&number) + sizeof(number);
		bytes += std::string(std::reverse_iterator(end), std::reverse_iterator(end - sizeof(number)));
	}
	return bytes;
}

// Six words of header, then the payload. The length leaves out the padding, and 100 and 200 are
// the time that the expected signals show.
std::string message(int32_t p_sender, int32_t p_type, const std::string &p_payload) {
	std::string bytes = words({ int32_t(24 + p_payload.size()), 100, 200, p_sender, p_type, 0 }) + p_payload;
	// Rounds up to a multiple of eight: the description of "Wand" has 24 + 4 + 5 = 33 bytes and
	// takes 40.
	bytes.resize((bytes.size() + 7) / 8 * 8);
	return bytes;
}

// Type -1 names a sender and -2 a message type. The number being named travels in the sender
// field, and the counted length includes the closing zero.
std::string description(int32_t p_type, int32_t p_number, const std::string &p_name) {
	return message(p_number, p_type, words({ int32_t(p_name.size() + 1) }) + p_name + '\0');
}

struct Server {
	TCP_Server listener;
	PacketPeerUDP requests;
	// Has to stay declared below the listener, because members are initialised in that order.
	const uint16_t port = listen_anywhere(listener);
	Ref<StreamPeerTCP> client;

	Server() { requests.listen(port, IP_Address("127.0.0.1")); }
	String get_name(const char *p_device) const { return String(p_device) + "@tcp://127.0.0.1:" + itos(port); }
	template <typename Client>
	void accept(const Ref<Client> &p_client) {
		// Without letting go of the former connection the loop would end at once. Both sides share
		// this thread, so the client's mainloop() has to run between looks.
		client.unref();
		while (client.is_null()) {
			p_client->mainloop();
			client = listener.take_connection();
		}
	}
	void send(const std::string &p_bytes) const {
		ASSERT_EQ(client->put_data(reinterpret_cast<const uint8_t *>(p_bytes.data()), int(p_bytes.size())), OK);
	}
	// Waits for that many bytes.
	std::string take(int p_size) const {
		std::string bytes(p_size, 0);
		EXPECT_EQ(client->get_data(reinterpret_cast<uint8_t *>(bytes.data()), p_size), OK);
		return bytes;
	}
};

// Until a signal came.
template <typename Client>
std::string hear(HeardSignals &r_signals, const Ref<Client> &p_client) {
	// Call this when a signal is due, since nothing else ends the loop. Several signals from one
	// mainloop() come back as one text.
	std::string text;
	while (text.empty()) {
		p_client->mainloop();
		text = r_signals.take();
	}
	return text;
}

// The server picks the numbers, so the client has to find "Wand" as 4 and the message types as 7
// to 14 by their names. "Control" is there to be somebody else.
const std::string HELLO = std::string(GREETING) + description(-1, 0, "Control") + description(-1, 4, "Wand") +
		description(-2, 7, "vrpn_Tracker Pos_Quat") + description(-2, 8, "vrpn_Tracker Velocity") +
		description(-2, 9, "vrpn_Tracker Acceleration") + description(-2, 10, "vrpn_Tracker To_Room") +
		description(-2, 11, "vrpn_Tracker Unit_To_Sensor") + description(-2, 12, "vrpn_Tracker Workspace") +
		description(-2, 13, "vrpn_Button Change") + description(-2, 14, "vrpn_Analog Channel");
const std::string BUTTON = message(4, 13, words({ 2, 1 }));

constexpr const char *TRACKER_SIGNALS[] = { "vrpn_TRACKERCB", "vrpn_TRACKERVELCB", "vrpn_TRACKERACCCB", "vrpn_TRACKERTRACKER2ROOMCB",
	"vrpn_TRACKERUNIT2SENSORCB", "vrpn_TRACKERWORKSPACECB" };

struct VRPN : testing::Test {
	Server server;
	HeardSignals signals;
	const Ref<hvk::VrpnTrackerRemote> tracker{ memnew(hvk::VrpnTrackerRemote) };
	const Ref<hvk::VrpnButtonRemote> button{ memnew(hvk::VrpnButtonRemote) };

	VRPN() {
		for (const char *signal : TRACKER_SIGNALS) {
			signals.listen(tracker.ptr(), signal);
		}
		signals.listen(button.ptr(), "vrpn_BUTTONCB");
	}
};

} // namespace

TEST_F(VRPN, BringsReportsOfTheDeviceThatWasNamed) {
	const std::string place = doubles({ 1.5, -2, 0.25 });
	const std::string turn = doubles({ 0.5, -0.5, 0.5, 0.5 });
	// The word after sensor 3 keeps the doubles aligned to eight bytes. Types 8 and 9 carry one
	// more double and type 11 a sensor, which their signals don't show.
	const struct {
		int32_t type;
		std::string payload;
		const char *expected;
	} CASES[] = {
		{ 7, words({ 3, 0 }) + place + turn, "vrpn_TRACKERCB(100, 200, 3, (1.5, -2, 0.25), (0.5, -0.5, 0.5, 0.5))" },
		{ 8, words({ 3, 0 }) + place + turn + doubles({ 9 }), "vrpn_TRACKERVELCB(100, 200, 3, (1.5, -2, 0.25), (0.5, -0.5, 0.5, 0.5))" },
		{ 9, words({ 3, 0 }) + place + turn + doubles({ 9 }), "vrpn_TRACKERACCCB(100, 200, 3, (1.5, -2, 0.25), (0.5, -0.5, 0.5, 0.5))" },
		{ 10, place + turn, "vrpn_TRACKERTRACKER2ROOMCB(100, 200, (1.5, -2, 0.25), (0.5, -0.5, 0.5, 0.5))" },
		{ 11, words({ 3, 0 }) + place + turn, "vrpn_TRACKERUNIT2SENSORCB(100, 200, (1.5, -2, 0.25), (0.5, -0.5, 0.5, 0.5))" },
		{ 12, place + place, "vrpn_TRACKERWORKSPACECB(100, 200, (1.5, -2, 0.25), (1.5, -2, 0.25))" },
	};
	tracker->vrpn_connect(server.get_name("Wand"));
	EXPECT_EQ(tracker->request_t2r_xform(), 0) << "It waits for the connection.";
	server.accept(tracker);
	server.send(HELLO);
	for (const auto &[type, payload, expected] : CASES) {
		// Another device's, one that is cut short, and one that comes in two pieces.
		const std::string report = message(4, type, payload);
		// The full payloads have 48 to 72 bytes, so 40 cut each of them short, though the
		// message's own length is right. The last 30 bytes are a header and six bytes of payload.
		server.send(message(0, type, payload) + message(4, type, payload.substr(0, 40)) + report.substr(0, 30));
		tracker->mainloop();
		EXPECT_EQ(signals.take(), "");
		server.send(report.substr(30));
		EXPECT_EQ(hear(signals, tracker), expected);
	}

	EXPECT_EQ(server.take(24), GREETING);
	const std::string sender = description(-1, 0, "Wand");
	EXPECT_EQ(server.take(int(sender.size())).substr(12), sender.substr(12));
	int32_t type = 0;
	const char *const REQUEST = "vrpn_Tracker Request_Tracker_To_Room";
	// Passes over the client's descriptions of types until the first other message, which has to
	// be the request made before the connection stood.
	for (std::string head = server.take(24);; head = server.take(24)) {
		if (head.substr(16, 4) != words({ -2 })) {
			EXPECT_EQ(head, words({ 24, 0, 0, 0, type, 0 }));
			break;
		}
		// The lengths are below 256, so their last byte is enough. The request's name has 36
		// characters: 24 + 4 + 37 = 65 bytes, padded to 72, leave 48 after the head.
		const int size = (uint8_t(head[3]) + 7) / 8 * 8 - 24;
		if (server.take(size).find(REQUEST) != std::string::npos) {
			// Byte 15 is the low end of the sender field, where a description carries the number
			// it gives.
			type = uint8_t(head[15]);
		}
	}
	EXPECT_GT(type, 0);
}

TEST_F(VRPN, IsCalledBackByServersThatAreAskedTo) {
	button->vrpn_connect("Wand@127.0.0.1:" + itos(server.port));
	while (server.requests.get_available_packet_count() == 0) {
		button->mainloop();
	}
	const uint8_t *packet = nullptr;
	int size = 0;
	ASSERT_EQ(server.requests.get_packet(&packet, size), OK);
	ASSERT_EQ(packet[size - 1], 0);
	const String request(reinterpret_cast<const char *>(packet));
	ASSERT_TRUE(request.begins_with("127.0.0.1 "));
	server.client.instance();
	ASSERT_EQ(server.client->connect_to_host(IP_Address("127.0.0.1"), uint16_t(request.get_slice(" ", 1).to_int())), OK);
	while (server.client->get_status() == StreamPeerTCP::STATUS_CONNECTING) {
	}
	server.send(HELLO + BUTTON);
	EXPECT_EQ(hear(signals, button), "vrpn_BUTTONCB(100, 200, 2, 1)");
}

TEST_F(VRPN, SurvivesServersThatLieOrLeave) {
	const Ref<hvk::VrpnAnalogRemote> analog(memnew(hvk::VrpnAnalogRemote));
	signals.listen(analog.ptr(), "vrpn_ANALOGCB");
	analog->vrpn_connect(server.get_name("Wand"));
	server.accept(analog);
	server.send(HELLO);
	// Counts that don't fit what follows.
	for (const double count : { 3.0, 1e300, -1e300, double(NAN) }) {
		// A count of 3 has two numbers behind it, and the others fit no int. None may bring a
		// signal, so hear() has to return just the two that follow.
		server.send(message(4, 14, doubles({ count, 1, 2 })));
	}
	server.send(message(4, 14, doubles({ -1 })) + message(4, 14, doubles({ 3, 0.25, -1, 2 })));
	EXPECT_EQ(hear(signals, analog), "vrpn_ANALOGCB(100, 200, -1, []) vrpn_ANALOGCB(100, 200, 3, [0.25, -1, 2])");

	Reports reports;
	const Silence silence;
	HeadlessOS *os = HeadlessOS::get();
	os->fake_ticks = os->get_ticks_usec();
	// A length of 23 is shorter than the header itself, the third case also has a name of length
	// -1, and the last two are 24 bytes, just as long as a greeting.
	const struct {
		std::string bytes;
		const char *report;
	} CASES[] = {
		{ std::string(GREETING) + words({ 23, 0, 0, 0, 0, 0 }), "sends broken messages" },
		{ std::string(GREETING) + words({ INT32_MAX, 0, 0, 0, 0, 0 }), "" },
		{ std::string(GREETING) + message(4, -1, words({ -1 })) + words({ -1, 0, 0, 0, 0, 0 }), "" },
		{ "vrpn: ver. 06.35  0     ", "" },
		{ "HTTP/1.1 400 Bad Request", "" },
	};
	for (const auto &[bytes, report] : CASES) {
		button->vrpn_connect(server.get_name("Wand"));
		server.accept(button);
		server.send(bytes);
		while (server.client->get_status() == StreamPeerTCP::STATUS_CONNECTED) {
			button->mainloop();
			uint8_t rest[1000];
			int received = 0;
			// The end of a TCP stream comes after the bytes before it, so what the client sent has
			// to be read first.
			server.client->get_partial_data(rest, sizeof(rest), received);
		}
		EXPECT_TRUE(reports.has(report));
		// It tries again after a while; an honest one is heard then.
		button->mainloop();
		// The fake clock stands still, so no new attempt is due until the test adds a second.
		EXPECT_FALSE(server.listener.is_connection_available());
		os->fake_ticks += 1000000;
		server.accept(button);
		server.send(HELLO + BUTTON);
		while (signals.take().empty()) {
			button->mainloop();
		}
	}
	os->fake_ticks = 0;
}

TEST_F(VRPN, LetsReceiversDoWhatTheyLike) {
	Server other;
	button->vrpn_connect(server.get_name("Wand"));
	server.accept(button);
	// From the first report on the other server's device counts, and a nested call finds nothing new.
	signals.then = [&] {
		// Replaces the connection while mainloop() is still handing out its reports. The old
		// server's second BUTTON must not be heard any more.
		button->vrpn_connect(other.get_name("Wand"));
		button->mainloop();
	};
	server.send(HELLO + BUTTON + BUTTON);
	EXPECT_EQ(hear(signals, button), "vrpn_BUTTONCB(100, 200, 2, 1)");
	Ref<hvk::VrpnButtonRemote> dropped = button;
	// Leaves the last reference to dropped, so that the next handler gives up the client in the
	// middle of its own mainloop().
	const_cast<Ref<hvk::VrpnButtonRemote> &>(button).unref();
	signals.then = [&] { dropped.unref(); };
	other.accept(dropped);
	other.send(HELLO + BUTTON);
	// The call goes through a plain pointer because dropped is empty when mainloop() returns. The
	// pointer is of no use after the loop.
	hvk::VrpnButtonRemote *client = dropped.ptr();
	while (dropped.is_valid()) {
		client->mainloop();
	}
	EXPECT_EQ(signals.take(), "vrpn_BUTTONCB(100, 200, 2, 1)");
}

TEST_F(VRPN, SendsTexts) {
	const Ref<hvk::VrpnTextSender> sender(memnew(hvk::VrpnTextSender));
	Reports reports;
	const Silence silence;
	EXPECT_EQ(sender->send_message("lost"), -1);
	sender->mainloop();
	tracker->mainloop();
	EXPECT_EQ(tracker->request_workspace(), 0);
	tracker->vrpn_connect("Wand@");
	EXPECT_EQ(reports.take(),
			"hvk::VrpnTextSender::send_message: Parameter \"p_sender\" is null.: No VRPN device connected yet.\n"
			"hvk::VrpnTextSender::mainloop: Parameter \"p_sender\" is null.: No VRPN device connected yet.\n"
			"hvk::VrpnTrackerRemote::mainloop: Parameter \"p_tkr\" is null.: No VRPN device connected yet.\n"
			"hvk::VrpnTrackerRemote::request_workspace: Parameter \"p_tkr\" is null.: No VRPN device connected yet.\n"
			"hvk::VrpnTrackerRemote::vrpn_connect: Parameter \"p_tkr\" is null.");

	sender->vrpn_connect(server.get_name("Game"));
	// The text field has 1024 bytes with its closing zero, so 1024 characters are one too many.
	EXPECT_EQ(sender->send_message(String("x").repeat(1024)), -1);
	EXPECT_EQ(sender->send_message("Lights on", vrpn_TEXT_ERROR, 5), 0);
	server.accept(sender);
	sender->mainloop();
	const std::string introduction = std::string(GREETING) + description(-1, 0, "Game") + description(-2, 0, "vrpn_Base text_message");
	server.take(int(introduction.size()));
	const std::string sent = server.take(24 + 8 + 1024);
	EXPECT_EQ(sent.substr(0, 4), words({ 24 + 8 + 1024 }));
	// Eight bytes for the kind of text and the level 5, then nine letters and a zero.
	EXPECT_EQ(sent.substr(24, 18), words({ 2, 5 }) + "Lights on" + '\0');

	// A server that doesn't read isn't waited for.
	int result = 0;
	// The count is a limit for the test: 100000 messages of 1056 bytes are over 100 MB, far more
	// than socket buffers usually take.
	for (int i = 0; i < 100000 && result == 0; ++i) {
		result = sender->send_message("Hello?");
	}
	EXPECT_EQ(result, -1);
}
