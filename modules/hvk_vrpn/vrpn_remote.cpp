/*
 * Each `mainloop` goes through `_connect`, which resolves the host, gets a stream in one of two
 * ways and greets once; then it writes, reads and handles messages until no whole one is left.
 * Bytes wait in `outgoing` and `incoming` between the calls. The server numbers its senders and
 * types itself, so `_learn` must have seen their descriptions before `_handle_next_message` can
 * match a report. `_hang_up` goes back to the start but keeps the resolved address.
 */
#include "modules/hvk_vrpn/vrpn_remote.h"

#include "core/engine/os.h"
#include "drivers/unix/ip_unix.h"

static constexpr int DEFAULT_PORT = 3883;
static constexpr int RETRY_MSEC = 1000;
static constexpr int RESOLVE_RETRY_MSEC = 10000;
static constexpr int READ_SIZE = 65536;
// In one call of `mainloop`: a server that never stops must not stop the game.
static constexpr int MAX_READS = 16;
static constexpr size_t MAX_OUTGOING_SIZE = 1 << 18;

bool vrpn_Remote::open(const String &p_name) {
	const String name(p_name.ascii().get_data());
	const int at = name.find("@");
	device = name.substr(0, at == -1 ? name.length() : at).ascii().get_data();
	host = name.substr(at + 1);
	connects_itself = host.begins_with("tcp://");
	host = connects_itself ? host.substr(6) : host;
	int port_number = DEFAULT_PORT;
	if (const int colon = host.rfind(":"); colon != -1) {
		port_number = host.substr(colon + 1).to_int();
		host = host.substr(0, colon);
	}
	port = uint16_t(port_number);
	// Checks the wide number, as the narrow one has wrapped: 70000 would look like 4464.
	return !host.empty() && port_number > 0 && port_number < 65536;
}

void vrpn_Remote::close() {
	// Comes first, so that `_send` refuses and the loops of a `mainloop` further up the stack end.
	is_closed = true;
	_hang_up();
	if (resolve_item != IP::RESOLVER_INVALID_ID) {
		IP::get_singleton()->erase_resolve_item(std::exchange(resolve_item, IP::RESOLVER_INVALID_ID));
	}
}

// Whether the next attempt may be made; the one after it comes no earlier than after the pause.
bool vrpn_Remote::_is_due(int p_pause_msec) {
	const uint64_t now = OS::get_singleton()->get_ticks_msec();
	if (now < next_attempt) {
		return false;
	}
	// Resolving and connecting share this time.
	next_attempt = now + p_pause_msec;
	return true;
}

bool vrpn_Remote::_resolve() {
	if (address.is_valid()) {
		return true;
	}
	if (host.is_valid_ip_address()) {
		address = IP_Address(host);
		return true;
	}
	IP *ip = IP::get_singleton();
	if (resolve_item == IP::RESOLVER_INVALID_ID) {
		if (_is_due(RESOLVE_RETRY_MSEC)) {
			// Only queues the question; a later call looks at the answer.
			resolve_item = ip->resolve_hostname_queue_item(host, IP::TYPE_IPV4);
		}
		return false;
	}
	if (ip->get_resolve_item_status(resolve_item) == IP::RESOLVER_STATUS_WAITING) {
		return false;
	}
	address = ip->get_resolve_item_address(resolve_item);
	ip->erase_resolve_item(std::exchange(resolve_item, IP::RESOLVER_INVALID_ID));
	// Lifts the long pause, so that the first attempt to connect follows at once. After a failure
	// the pause stays.
	next_attempt = address.is_valid() ? 0 : next_attempt;
	return address.is_valid();
}

// On any free port.
bool vrpn_Remote::_listen() {
	static constexpr int FIRST_PORT = 49152;
	static constexpr int PORT_COUNT = 65536 - FIRST_PORT;
	static constexpr int MAX_ATTEMPTS = 100;
	const IP_Address own_address = IP_Unix::get_address_towards(address);
	if (!own_address.is_valid()) {
		return false;
	}
	listener.instance();
	const uint64_t start = OS::get_singleton()->get_ticks_usec();
	for (int i = 0; i < MAX_ATTEMPTS; ++i) {
		// The clock picks where to begin, and the remainder wraps around: 20000 % 16384 is 3616,
		// which gives port 52768.
		const int own_port = FIRST_PORT + int((start + i) % PORT_COUNT);
		if (listener->listen(uint16_t(own_port), own_address) == OK) {
			request_text = String(own_address) + " " + itos(own_port);
			request.instance();
			request->set_blocking_mode(false);
			request->set_dest_address(address, port);
			return true;
		}
	}
	// `_call_server` takes a valid listener as the sign that `request` and its text are ready, so
	// none may stay after a failure.
	listener.unref();
	return false;
}

void vrpn_Remote::_call_server() {
	// The pause is checked first, so failed attempts to listen are spaced out as well.
	if (_is_due(RETRY_MSEC) && (listener.is_valid() || _listen())) {
		const CharString text = request_text.ascii();
		// The packet includes the final zero.
		request->put_packet(reinterpret_cast<const uint8_t *>(text.get_data()), text.length() + 1);
	}
	while (listener.is_valid() && listener->is_connection_available()) {
		const Ref<StreamPeerTCP> caller = listener->take_connection();
		// Nobody else was asked.
		if (caller.is_valid() && caller->get_connected_host() == address) {
			stream = caller;
			// Also ends the loop, and with it the requests.
			listener.unref();
			request.unref();
		}
	}
}

bool vrpn_Remote::_connect() {
	if (stream.is_null()) {
		if (!_resolve()) {
			return false;
		}
		if (!connects_itself) {
			_call_server();
		} else if (_is_due(RETRY_MSEC)) {
			stream.instance();
			stream->connect_to_host(address, port);
		}
	}
	if (stream.is_null()) {
		return false;
	}
	const StreamPeerTCP::Status status = stream->get_status();
	if (status == StreamPeerTCP::STATUS_CONNECTED) {
		// True only the first time that this connection is seen to stand, so it is greeted once.
		if (!std::exchange(is_connected, true)) {
			_greet();
		}
		return true;
	}
	if (status != StreamPeerTCP::STATUS_CONNECTING) {
		// A failed or lost stream is dropped here; a later call begins anew when the pause is
		// over.
		_hang_up();
	}
	return false;
}

// In front of what waits already.
void vrpn_Remote::_greet() {
	stream->set_no_delay(true);
	std::string greeting(vrpn::get_greeting());
	// Tells the server our numbers: 0 for the device, as `_send` uses, and the index for each
	// type. Queued messages make no sense to it before that.
	vrpn::append_description(greeting, vrpn::TYPE_SENDER_DESCRIPTION, 0, device);
	for (size_t i = 0; i < types.size(); ++i) {
		vrpn::append_description(greeting, vrpn::TYPE_TYPE_DESCRIPTION, int32_t(i), types[i]);
	}
	outgoing.insert(0, greeting);
	// Numbers from an earlier connection no longer count.
	server_types.assign(types.size(), NO_NUMBER);
	server_sender = NO_NUMBER;
}

void vrpn_Remote::_hang_up(const char *p_reason) {
	if (p_reason && !std::exchange(is_reported, true)) {
		PRINT_WARNING("The VRPN server at " + host + " " + p_reason);
	}
	// What waits for a first connection is kept. After a connection it goes, as its front may be
	// the rest of a message that was cut.
	if (std::exchange(is_connected, false)) {
		outgoing.clear();
	}
	is_greeted = false;
	incoming.clear();
	incoming_position = 0;
	stream.unref();
	listener.unref();
	request.unref();
}

void vrpn_Remote::_write() {
	int sent = 0;
	if (!outgoing.empty()) {
		stream->put_partial_data(reinterpret_cast<const uint8_t *>(outgoing.data()), int(outgoing.size()), sent);
		// What the stream didn't take stays for the next call.
		outgoing.erase(0, sent);
	}
}

int vrpn_Remote::_send(int p_type, std::string_view p_payload, int32_t p_seconds, int32_t p_microseconds) {
	if (is_closed || outgoing.size() + p_payload.size() > MAX_OUTGOING_SIZE) {
		return -1;
	}
	vrpn::append_message(outgoing, { p_seconds, p_microseconds, 0, p_type, p_payload });
	// Tries at once instead of waiting for `mainloop`. 0 means queued, not delivered.
	if (is_connected) {
		_write();
	}
	return 0;
}

bool vrpn_Remote::_read() {
	// Drops what was handled, so that only an unfinished message stays in front of the new bytes.
	incoming.erase(0, std::exchange(incoming_position, 0));
	const size_t size = incoming.size();
	incoming.resize(size + READ_SIZE);
	int received = 0;
	stream->get_partial_data(reinterpret_cast<uint8_t *>(incoming.data() + size), READ_SIZE, received);
	// Cuts the unused room: 100 old bytes and 500 received leave 600.
	incoming.resize(size + received);
	return received > 0;
}

void vrpn_Remote::_learn(const vrpn::Message &p_message) {
	const std::string_view name = vrpn::PayloadReader(p_message.payload).take_name();
	const int32_t number = p_message.sender;
	if (p_message.type == vrpn::TYPE_SENDER_DESCRIPTION) {
		// Three cases: our name brings its number; another name that takes over our number makes
		// it unknown; anything else changes nothing. If we had 3 and 3 now goes to another device,
		// `NO_NUMBER` follows.
		server_sender = name == device ? number : server_sender == number ? NO_NUMBER : server_sender;
		return;
	}
	for (size_t i = 0; i < types.size(); ++i) {
		server_types[i] = name == types[i] ? number : server_types[i] == number ? NO_NUMBER : server_types[i];
	}
}

// True when something was consumed and another message may follow.
bool vrpn_Remote::_handle_next_message() {
	const std::string_view bytes = std::string_view(incoming).substr(incoming_position);
	if (!is_greeted) {
		// The greeting may come in pieces.
		if (bytes.size() < vrpn::get_greeting().size()) {
			return false;
		}
		if (!vrpn::is_greeting_understood(bytes)) {
			_hang_up("speaks another language.");
			return false;
		}
		is_greeted = true;
		incoming_position = vrpn::get_greeting().size();
		return true;
	}
	vrpn::Message message;
	const int size = vrpn::read_message(bytes, message);
	// -1 is a broken message, 0 one that hasn't come completely; both end the loop.
	if (size == -1) {
		_hang_up("sends broken messages.");
	}
	if (size <= 0) {
		return false;
	}
	// Before a receiver gets it, who may call `mainloop`, too.
	incoming_position += size;
	if (message.type == vrpn::TYPE_SENDER_DESCRIPTION || message.type == vrpn::TYPE_TYPE_DESCRIPTION) {
		_learn(message);
	} else if (message.type >= 0 && message.sender >= 0 && message.sender == server_sender) {
		// `NO_NUMBER` is negative, so the checks above keep unknown numbers from matching. The
		// position found is our own index in `types`.
		const auto type = std::find(server_types.begin(), server_types.end(), message.type);
		if (type != server_types.end()) {
			// The payload is a view into `incoming`, which a nested `mainloop` changes, so
			// receivers copy what they need before they call a handler.
			_receive(int(type - server_types.begin()), message);
		}
	}
	return true;
}

void vrpn_Remote::mainloop() {
	// At most 16 reads of 65536 bytes, 1 MiB, in one call.
	for (int i = 0; i < MAX_READS && !is_closed && _connect(); ++i) {
		_write();
		const bool has_read = _read();
		while (!is_closed && _handle_next_message()) {
		}
		if (!has_read) {
			break;
		}
	}
}
