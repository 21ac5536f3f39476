#include "modules/websocket/wsl_peer.h"

#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/text/print_string.h"
#include "modules/websocket/websocket_client.h"
#include "modules/websocket/wsl_server.h"

#include <bit>
#include <random>

// How long the other side may leave a goodbye unread or unanswered.
static constexpr uint64_t CLOSE_TIMEOUT_MSEC = 5000;
// In one pass; the buffer counts where it is larger.
static constexpr int MAX_PASS_BYTES = 1 << 20;
static constexpr uint64_t MAX_PASS_USEC = 8000;
// At a time. The shortest messages have two bytes.
static constexpr int MAX_READ_BYTES = 4096;
static constexpr int MAX_READ_MESSAGES_POWER = 11;
// How long the buffer for incoming messages may be full before some are left out.
static constexpr uint64_t LONGEST_FULL_MSEC = 5000;
// Who leaves that many full buffers unread, as a power of two, is given up.
static constexpr int MAX_BUFFERS_WAITING_POWER = 9;
// What a message that waits takes beside its bytes.
static constexpr int64_t MESSAGE_SIZE = 128;

static int _get_power(int p_value, int p_max) { return std::bit_width(uint32_t(CLAMP(p_value, 1, p_max) - 1)); }

static constexpr int MAX_KIB = 1 << 19;
static constexpr int MAX_PACKETS = 1 << 20;

WSLBufferSizes::WSLBufferSizes(int p_in_buffer_kb, int p_in_packets, int p_out_buffer_kb, int p_out_packets) :
		in_buffer_power(10 + _get_power(p_in_buffer_kb, MAX_KIB)), in_packets_power(_get_power(p_in_packets, MAX_PACKETS)),
		out_buffer_power(10 + _get_power(p_out_buffer_kb, MAX_KIB)), out_packets_power(_get_power(p_out_packets, MAX_PACKETS)) {}

WSLBufferSizes WSLBufferSizes::of_project(const String &p_side) {
	const String limits = "network/limits/" + p_side + "/";
	return WSLBufferSizes(global_def(limits + "max_in_buffer_kb", 64), global_def(limits + "max_in_packets", 1024),
			global_def(limits + "max_out_buffer_kb", 64), global_def(limits + "max_out_packets", 1024));
}

// What the library calls.

const wslay_event_callbacks WSLPeer::conn_callbacks = { conn_recv_callback, conn_send_callback, conn_genmask_callback, nullptr, nullptr,
	nullptr, conn_msg_recv_callback };

static ssize_t _fail_callback(wslay_event_context_ptr p_context, int p_error) {
	wslay_event_set_error(p_context, p_error);
	return -1;
}

// Whether everything finds room that the next bytes may bring: a large message that has arrived but for its end, and short ones.
bool WSLPeer::_has_room() const {
	return incoming.packet_count() * 2 <= max_incoming && incoming.get_bytes_left() >= largest_incoming + MAX_READ_BYTES;
}

ssize_t WSLPeer::conn_recv_callback(wslay_event_context_ptr p_context, uint8_t *r_buffer, size_t p_length, int, void *p_data) {
	const PeerReports about_peer;
	WSLConnectionData *data = static_cast<WSLConnectionData *>(p_data);
	if (!data->owner_alive) {
		return _fail_callback(p_context, WSLAY_ERR_CALLBACK_FAILURE);
	}
	if (data->bytes_left <= 0 || data->messages_left <= 0 || OS::get_singleton()->get_ticks_usec() > data->end_usec) {
		return _fail_callback(p_context, WSLAY_ERR_WOULDBLOCK);
	}
	// Nothing is kept any more after a goodbye.
	if (data->close_started || data->peer->_has_room()) {
		data->full_msec = 0;
	} else {
		// The other side can wait for whoever reads slowly. Who reads nothing at all loses messages, but still hears of the end.
		const uint64_t now = OS::get_singleton()->get_ticks_msec();
		data->full_msec = data->full_msec == 0 ? now : data->full_msec;
		if (now - data->full_msec < LONGEST_FULL_MSEC) {
			return _fail_callback(p_context, WSLAY_ERR_WOULDBLOCK);
		}
	}
	int received = 0;
	const Error err = data->stream->get_partial_data(r_buffer, MIN(int(p_length), MAX_READ_BYTES), received);
	if (err != OK) {
		print_verbose("Websocket get data error: " + itos(err) + ", read (should be 0!): " + itos(received));
		return _fail_callback(p_context, WSLAY_ERR_CALLBACK_FAILURE);
	}
	data->bytes_left -= received;
	return received > 0 ? received : _fail_callback(p_context, WSLAY_ERR_WOULDBLOCK);
}

ssize_t WSLPeer::conn_send_callback(wslay_event_context_ptr p_context, const uint8_t *p_bytes, size_t p_length, int, void *p_data) {
	WSLConnectionData *data = static_cast<WSLConnectionData *>(p_data);
	int sent = 0;
	if (!data->owner_alive || data->stream->put_partial_data(p_bytes, int(p_length), sent) != OK) {
		return _fail_callback(p_context, WSLAY_ERR_CALLBACK_FAILURE);
	}
	if (sent == 0) {
		return _fail_callback(p_context, WSLAY_ERR_WOULDBLOCK);
	}
	data->sent_msec = OS::get_singleton()->get_ticks_msec();
	return sent;
}

int WSLPeer::conn_genmask_callback(wslay_event_context_ptr, uint8_t *r_buffer, size_t p_length, void *) {
	std::random_device random;
	std::generate_n(r_buffer, p_length, [&random]() { return uint8_t(random()); });
	return 0;
}

void WSLPeer::conn_msg_recv_callback(wslay_event_context_ptr p_context, const wslay_event_on_msg_recv_arg *p_message, void *p_data) {
	WSLConnectionData *data = static_cast<WSLConnectionData *>(p_data);
	--data->messages_left;
	if (!data->owner_alive || data->close_started) {
		return;
	}
	// Handlers may free the peer, so nothing follows them.
	WSLPeer *peer = data->peer;
	WebSocketServer *server = data->server_side ? static_cast<WebSocketServer *>(data->owner) : nullptr;
	WebSocketClient *client = data->server_side ? nullptr : static_cast<WebSocketClient *>(data->owner);
	if (p_message->opcode == WSLAY_CONNECTION_CLOSE) {
		const int code = p_message->status_code;
		String reason;
		if (p_message->msg_length > 2) {
			reason.parse_utf8(reinterpret_cast<const char *>(p_message->msg) + 2, int(p_message->msg_length) - 2);
		}
		peer->received_close_code = code;
		peer->received_close_reason = reason;
		if (wslay_event_get_close_sent(p_context)) {
			return;
		}
		if (server) {
			server->_on_close_frame(data->peer_id, code, reason);
		} else {
			client->_on_close_frame(code, reason);
		}
	} else if (p_message->opcode == WSLAY_TEXT_FRAME || p_message->opcode == WSLAY_BINARY_FRAME) {
		{
			const PeerReports about_peer;
			peer->incoming.write_packet(p_message->msg, uint32_t(p_message->msg_length), p_message->opcode == WSLAY_TEXT_FRAME);
		}
		if (server) {
			server->_on_peer_message(data->peer_id);
		} else {
			client->_on_peer_message();
		}
	}
}

// The connection's life.

void WSLPeer::make_context(WSLConnectionData *p_data, const WSLBufferSizes &p_sizes) {
	FAIL_IF(_data != nullptr);
	FAIL_IF(p_data == nullptr);
	// See `_has_room`. One slot of a ring stays free.
	max_incoming = 1 << p_sizes.in_packets_power;
	largest_incoming = 1 << p_sizes.in_buffer_power;
	incoming.set_capacity(MAX(p_sizes.in_packets_power, MAX_READ_MESSAGES_POWER) + 1, MAX(p_sizes.in_buffer_power + 1, 14));
	last_packet.resize(1 << MAX(p_sizes.in_buffer_power, p_sizes.out_buffer_power));
	max_waiting_bytes = size_t(1) << (p_sizes.out_buffer_power + MAX_BUFFERS_WAITING_POWER);
	max_waiting_messages = size_t(1) << (p_sizes.out_packets_power + MAX_BUFFERS_WAITING_POWER);
	_data = p_data;
	_data->peer = this;
	_data->owner_alive = true;
	_data->sent_msec = OS::get_singleton()->get_ticks_msec();
	const auto init = _data->server_side ? wslay_event_context_server_init : wslay_event_context_client_init;
	CRASH_IF(init(&_data->context, &conn_callbacks, _data) != 0);
	wslay_event_config_set_max_recv_msg_length(_data->context, uint64_t(1) << p_sizes.in_buffer_power);
}

// While a pass runs that is left to its end.
void WSLPeer::release_data(WSLConnectionData **p_data) {
	WSLConnectionData *data = *p_data;
	if (!data) {
		return;
	}
	if (data->in_poll) {
		data->release_pending = true;
		return;
	}
	wslay_event_context_free(data->context);
	memdelete(data);
	*p_data = nullptr;
}

bool WSLPeer::_is_too_slow() const {
	return wslay_event_get_queued_msg_length(_data->context) > max_waiting_bytes ||
			wslay_event_get_queued_msg_count(_data->context) > max_waiting_messages;
}

int64_t WSLPeer::get_waiting_bytes() const {
	if (!_data || _data->release_pending) {
		return 0;
	}
	return int64_t(wslay_event_get_queued_msg_length(_data->context)) +
			int64_t(wslay_event_get_queued_msg_count(_data->context)) * MESSAGE_SIZE;
}

void WSLPeer::give_up() {
	if (_data) {
		wslay_event_shutdown_write(_data->context);
		release_data(&_data);
	}
}

bool WSLPeer::_is_over() const {
	const wslay_event_context_ptr context = _data->context;
	// After the other side's goodbye, and after a frame that breaks the rules.
	const bool is_read = wslay_event_get_read_enabled(context);
	if (!is_read && wslay_event_get_close_sent(context)) {
		return true;
	}
	const bool is_closing = !is_read || _data->close_started;
	return (is_closing && OS::get_singleton()->get_ticks_msec() - _data->sent_msec > CLOSE_TIMEOUT_MSEC) || _is_too_slow();
}

void WSLPeer::poll() {
	WSLConnectionData *data = _data;
	if (!data || data->in_poll) {
		return;
	}
	if (data->unread_at_end >= 0) {
		_end();
		return;
	}
	data->in_poll = true;
	data->bytes_left = MAX(MAX_PASS_BYTES, last_packet.size());
	data->messages_left = MAX_PASS_BYTES / 1024;
	data->end_usec = OS::get_singleton()->get_ticks_usec() + MAX_PASS_USEC;
	int err = wslay_event_recv(data->context);
	if (err == 0) {
		err = wslay_event_send(data->context);
	}
	data->in_poll = false;
	if (err != 0) {
		print_verbose("Websocket (wslay) poll error: " + itos(err));
	}
	if (!data->owner_alive) {
		// The owner has gone, and this object with it.
		release_data(&data);
	} else if (err != 0 || data->release_pending || _is_over()) {
		const PeerReports about_peer;
		// Nobody else tells a game why its players vanish. Who refuses a message says so first, and the other side repeats it.
		if (wslay_event_get_status_code_received(data->context) == WSLAY_CODE_MESSAGE_TOO_BIG) {
			PRINT_WARNING("A WebSocket connection was closed because this side sent a message that is larger than the other side's buffer "
						  "for incoming ones. The settings below \"network/limits/\" of the project there may allow more.");
		} else if (wslay_event_get_status_code_sent(data->context) == WSLAY_CODE_MESSAGE_TOO_BIG) {
			PRINT_WARNING("A WebSocket connection was closed because the other side sent a message that is larger than the buffer for "
						  "incoming ones. The project's settings below \"network/limits/\" allow more.");
		}
		_end();
	}
}

// Who reads between polls gets the last messages, too, as long as he goes on reading.
void WSLPeer::_end() {
	const int unread = incoming.packet_count();
	const int unread_before = std::exchange(_data->unread_at_end, unread);
	if (unread == 0 || (unread_before >= 0 && unread >= unread_before)) {
		release_data(&_data);
	}
}

void WSLPeer::close(int p_code, const String &p_reason) {
	if (_data && !wslay_event_get_close_sent(_data->context)) {
		// A frame holds so many bytes of it, with the zero that ends it; half a letter would break the rules.
		constexpr int MAX_REASON = 122;
		const CharString utf8 = p_reason.utf8();
		int length = utf8.length();
		if (length > MAX_REASON) {
			for (length = MAX_REASON; length > 0 && (utf8[length] & 0xC0) == 0x80;) {
				--length;
			}
		}
		uint8_t reason[MAX_REASON + 1] = {};
		std::copy_n(utf8.get_data(), length, reason);
		wslay_event_queue_close(_data->context, uint16_t(p_code), reason, length > 0 ? length + 1 : 0);
		_data->sent_msec = OS::get_singleton()->get_ticks_msec();
		wslay_event_send(_data->context);
		_data->close_started = true;
	}
	incoming.reset();
	last_packet.resize(0);
}

void WSLPeer::close_immediately() {
	close();
	release_data(&_data);
}

void WSLPeer::detach() {
	if (_data) {
		_data->owner_alive = false;
		release_data(&_data);
		_data = nullptr;
	}
}

WSLPeer::~WSLPeer() {
	close();
	detach();
}

// Messages.

Error WSLPeer::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	r_buffer_size = 0;
	FAIL_IF_V(!is_connected_to_host(), FAILED);
	if (incoming.packet_count() == 0) {
		return ERR_UNAVAILABLE;
	}
	const Error err = incoming.read_packet(last_packet.ptrw(), last_packet.size(), _last_was_text, r_buffer_size);
	*r_buffer = last_packet.ptr();
	return err;
}

Error WSLPeer::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(!is_connected_to_host(), FAILED);
	const uint8_t opcode = write_mode == WRITE_MODE_TEXT ? WSLAY_TEXT_FRAME : WSLAY_BINARY_FRAME;
	const wslay_event_msg message{ opcode, p_buffer, size_t(p_buffer_size) };
	if (wslay_event_queue_msg(_data->context, &message) != 0) {
		// The connection is closing.
		return FAILED;
	}
	if (wslay_event_send(_data->context) < 0 || _is_too_slow()) {
		give_up();
	} else if (_data->server_side && wslay_event_get_queued_msg_count(_data->context) > 0) {
		static_cast<WSLServer *>(_data->owner)->_on_message_waiting(p_buffer_size + MESSAGE_SIZE);
	}
	return _data && !_data->release_pending ? OK : FAILED;
}

// The other side.

IP_Address WSLPeer::get_connected_host() const {
	FAIL_IF_V(!is_connected_to_host() || _data->tcp.is_null(), IP_Address());
	return _data->tcp->get_connected_host();
}

uint16_t WSLPeer::get_connected_port() const {
	FAIL_IF_V(!is_connected_to_host() || _data->tcp.is_null(), 0);
	return _data->tcp->get_connected_port();
}

void WSLPeer::set_no_delay(bool p_enabled) {
	FAIL_IF(!is_connected_to_host() || _data->tcp.is_null());
	_data->tcp->set_no_delay(p_enabled);
}
