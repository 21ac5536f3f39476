/*
 * Sends arrays as their encoded bytes behind a 4-byte length, and passes them through two buffers
 * so that no call waits for the network. `poll` writes out what waits in `outgoing` and appends
 * what has come to `incoming`. `take` then hands out one complete value per call and only moves
 * `taken` forward; the next receive drops the bytes before it. `close` puts an empty link in place
 * of this one, after which `send` does nothing and `poll` gives false.
 */
#include "modules/visual_script/task_flow/message_link.h"

#include "core/formats/marshalls.h"

static constexpr int LENGTH_SIZE = 4;

void MessageLink::close() {
	if (stream.is_valid()) {
		stream->disconnect_from_host();
	}
	*this = MessageLink();
}

bool MessageLink::poll() {
	if (stream.is_null()) {
		return false;
	}
	if (stream->get_status() == StreamPeerTCP::STATUS_CONNECTED) {
		_flush();
		_receive();
	}
	// What came before the other side went is still to be taken.
	if (!stream->is_connected_to_host() && _get_next_length() < 0) {
		close();
	}
	return stream.is_valid();
}

void MessageLink::_flush() {
	int sent = 0;
	if (!outgoing.empty() && stream->put_partial_data(outgoing.ptr(), outgoing.size(), sent) == OK && sent > 0) {
		const int left = outgoing.size() - sent;
		memmove(outgoing.ptrw(), outgoing.ptr() + sent, left);
		outgoing.resize(left);
	}
}

void MessageLink::_receive() {
	if (taken > 0) {
		const int left = incoming.size() - taken;
		memmove(incoming.ptrw(), incoming.ptr() + taken, left);
		incoming.resize(left);
		taken = 0;
	}
	const int size = incoming.size();
	// The buffer stops growing at `MAX_BYTES`. What doesn't fit stays with the socket until values
	// have been taken.
	const int available = MIN(stream->get_available_bytes(), MAX_BYTES - size);
	if (available > 0) {
		int received = 0;
		incoming.resize(size + available);
		stream->get_partial_data(incoming.ptrw() + size, available, received);
		incoming.resize(size + received);
	}
}

void MessageLink::send(const Array &p_message) {
	if (stream.is_null()) {
		return;
	}
	Vector<uint8_t> bytes;
	bytes.resize(LENGTH_SIZE);
	// The array is encoded behind four bytes left free for the length, which is known only
	// afterwards.
	if (encode_variant(p_message, bytes) != OK || int64_t(outgoing.size()) + bytes.size() > MAX_BYTES) {
		close();
		return;
	}
	encode_uint32(bytes.size() - LENGTH_SIZE, bytes.ptrw());
	outgoing.append_array(bytes);
	if (stream->get_status() == StreamPeerTCP::STATUS_CONNECTED) {
		_flush();
	}
}

// -1 until all of the next value has come.
int MessageLink::_get_next_length() const {
	const int left = incoming.size() - taken - LENGTH_SIZE;
	// With 10 bytes there and a length of 8, `left` is 6 and the value isn't complete; with 12
	// bytes it is.
	const uint32_t length = left >= 0 ? decode_uint32(incoming.ptr() + taken) : 0;
	return left >= 0 && length <= uint32_t(left) ? int(length) : -1;
}

bool MessageLink::take(Array &r_message) {
	const int length = _get_next_length();
	if (length < 0) {
		// A value of this length could never fit into `incoming`, so waiting for the rest would
		// have no end.
		if (incoming.size() - taken >= LENGTH_SIZE && decode_uint32(incoming.ptr() + taken) > MAX_BYTES - LENGTH_SIZE) {
			close();
		}
		return false;
	}
	Variant message;
	const bool is_read = decode_variant(message, incoming.ptr() + taken + LENGTH_SIZE, length) == OK;
	r_message = is_read && message.get_type() == Variant::ARRAY ? Array(message) : Array();
	taken += LENGTH_SIZE + length;
	return true;
}
