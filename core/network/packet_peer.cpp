/*
 * Builds arrays and encoded values on top of a transport's raw packets, and cuts a byte stream
 * into packets. In `PacketPeerStream` what arrives goes from the stream through `input_buffer`
 * into the ring, and stays there until a whole packet can be copied to `packet`. Sending puts the
 * length and the bytes together in `output_buffer` and hands them over in one call. Both sides
 * have to agree on the framing, and a stream has to be set before packets can pass.
 */
#include "core/network/packet_peer.h"

#include "core/engine/project_settings.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

Error PacketPeer::get_packet_bytes(PoolByteArray &r_buffer) {
	const uint8_t *bytes;
	int size;
	const Error err = get_packet(&bytes, size);
	return err == OK ? r_buffer.load(bytes, size) : err;
}

// The empty case returns before the transport is asked, so it gives OK even when the peer could
// not send.
Error PacketPeer::put_packet_bytes(const PoolByteArray &p_buffer) {
	return p_buffer.empty() ? OK : put_packet(p_buffer.read().ptr(), p_buffer.size());
}

// Either permission is enough: the argument can allow objects for one call, but passing false does
// not override `allow_object_decoding`.
Error PacketPeer::get_var(Variant &r_variant, bool p_allow_objects) {
	const uint8_t *bytes;
	int size;
	const Error err = get_packet(&bytes, size);
	return err == OK ? decode_variant(r_variant, bytes, size, nullptr, p_allow_objects || allow_object_decoding) : err;
}

Error PacketPeer::put_var(const Variant &p_packet, bool p_full_objects) {
	Vector<uint8_t> bytes;
	const Error err = encode_variant(p_packet, bytes, p_full_objects || allow_object_decoding);
	if (err != OK || bytes.empty()) {
		return err;
	}
	const int len = bytes.size();
	// The limit is for the encoded size, which is known only after encoding. A value above it is
	// refused whole, and nothing is sent.
	FAIL_IF_V(len > encode_buffer_max_size, ERR_OUT_OF_MEMORY,
			"Failed to encode variant, encode size is bigger then encode_buffer_max_size. Consider raising it via "
			"'set_encode_buffer_max_size'.");
	return put_packet(bytes.ptr(), len);
}

// 5000 becomes 8192, for example. The upper bound is itself a power of two, so rounding can't go
// past it.
void PacketPeer::set_encode_buffer_max_size(int p_max_size) {
	FAIL_IF(p_max_size < 1024, "Max encode buffer must be at least 1024 bytes");
	FAIL_IF(p_max_size > 256 * 1024 * 1024, "Max encode buffer cannot exceed 256 MiB");
	encode_buffer_max_size = int(next_power_of_2(p_max_size));
}

// Scripts get the value in place of an error code, so a failure looks like a null value that was
// sent. It does not show in `packet_error` either, which only `_get_packet` sets.
Variant PacketPeer::_bnd_get_var(bool p_allow_objects) {
	Variant value;
	const Error err = get_var(value, p_allow_objects);
	FAIL_IF_V(err != OK, Variant());
	return value;
}

// The array is all that can be returned, so the error is kept for `get_packet_error`. The next
// call overwrites it, also with OK.
PoolByteArray PacketPeer::_get_packet() {
	PoolByteArray bytes;
	packet_error = get_packet_bytes(bytes);
	return bytes;
}

void PacketPeer::_bind_methods() {
	ClassDB::bind_method({ "get_var", "allow_objects" }, &PacketPeer::_bnd_get_var, false);
	ClassDB::bind_method({ "put_var", "var", "full_objects" }, &PacketPeer::put_var, false);
	ClassDB::bind_method({ "get_packet" }, &PacketPeer::_get_packet);
	ClassDB::bind_method({ "put_packet", "buffer" }, &PacketPeer::put_packet_bytes);
	ClassDB::bind_method({ "get_packet_error" }, &PacketPeer::get_packet_error);
	ClassDB::bind_method({ "get_available_packet_count" }, &PacketPeer::get_available_packet_count);
	ClassDB::bind_method({ "set_allow_object_decoding", "enable" }, &PacketPeer::set_allow_object_decoding);
	ClassDB::bind_method({ "is_object_decoding_allowed" }, &PacketPeer::is_object_decoding_allowed);
	ClassDB::bind_method({ "get_encode_buffer_max_size" }, &PacketPeer::get_encode_buffer_max_size);
	ClassDB::bind_method({ "set_encode_buffer_max_size", "max_size" }, &PacketPeer::set_encode_buffer_max_size);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "encode_buffer_max_size"), "set_encode_buffer_max_size", "get_encode_buffer_max_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "allow_object_decoding"), "set_allow_object_decoding", "is_object_decoding_allowed");
}

PacketPeerStream::PacketPeerStream() {
	// The setting is an exponent: the default of 16 makes buffers of 65536 bytes, which leaves
	// 65532 for what is sent in one packet. The clamp keeps the shift within an int.
	const int power = CLAMP(int(global_def("network/limits/packet_peer_stream/max_buffer_po2", 16, true)), 0, MAX_BUFFER_POWER);
	_resize_input(power);
	output_buffer.resize(1 << power);
}

// The ring takes an exponent, the vector a number of bytes. With 16 the ring gets 131072 bytes and
// the input buffer 65536, so a packet of the full 65536 and its length fit the ring together. At
// the largest power both get the same size.
void PacketPeerStream::_resize_input(int p_power) {
	ring_buffer.resize(MIN(p_power + 1, MAX_BUFFER_POWER));
	input_buffer.resize(1 << p_power);
}

Error PacketPeerStream::_poll_buffer() const {
	FAIL_IF_V(peer.is_null(), ERR_UNCONFIGURED);
	int read = 0;
	// Bounded twice: by the scratch buffer that the stream writes to, and by the room in the ring,
	// so that the write below can take all of it. The rest stays in the stream for a later call.
	const Error err = peer->get_partial_data(input_buffer.ptrw(), MIN(ring_buffer.space_left(), input_buffer.size()), read);
	if (err != OK || read == 0) {
		return err;
	}
	const int w = ring_buffer.write(input_buffer.ptr(), read);
	FAIL_IF_V(w != read, ERR_BUG);
	return OK;
}

// Looks at a length without consuming it; the caller makes sure that four bytes are there. The
// comparison is unsigned, so 0xFFFFFFFF is too long and not -1. `is_blocked` keeps the report to
// one for each stream, as the same length is seen again with every call.
uint32_t PacketPeerStream::_get_length(int p_offset) const {
	uint8_t bytes[LENGTH_SIZE];
	ring_buffer.copy(bytes, p_offset, LENGTH_SIZE);
	const uint32_t length = decode_uint32(bytes);
	if (length > uint32_t(input_buffer.size()) && !is_blocked) {
		is_blocked = true;
		PRINT_ERROR("A packet of " + String::num_uint64(length) + " bytes is too long for the input buffer of " +
				itos(get_input_buffer_max_size()) + ". It can't be received, nor can what comes after it.");
	}
	return length;
}

// Walks from length to length without taking anything. With packets of 5 and 7 bytes the offset
// goes 0, 9, 20: 20 bytes in the ring give 2. With only 18 there the second is incomplete, and the
// `break` leaves before it is counted.
int PacketPeerStream::get_available_packet_count() const {
	_poll_buffer();
	int count = 0;
	const int64_t end = ring_buffer.data_left();
	for (int64_t offset = 0; offset + LENGTH_SIZE <= end; ++count) {
		const uint32_t length = _get_length(int(offset));
		// In 64 bits, as a length near 4 GiB would overflow an int.
		offset += LENGTH_SIZE + int64_t(length);
		if (offset > end || length > uint32_t(input_buffer.size())) {
			break;
		}
	}
	return count;
}

// All checks come before the ring is advanced, so a packet that is still incomplete stays whole
// for a later call. The result of polling is not looked at: packets that have already arrived can
// be taken even after the stream has failed.
Error PacketPeerStream::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	FAIL_IF_V(peer.is_null(), ERR_UNCONFIGURED);
	_poll_buffer();
	int remaining = ring_buffer.data_left();
	FAIL_IF_V(remaining < 4, ERR_UNAVAILABLE);
	const uint32_t len = _get_length(0);
	remaining -= LENGTH_SIZE;
	FAIL_IF_V(uint32_t(remaining) < len, ERR_UNAVAILABLE);
	FAIL_IF_V(input_buffer.size() < int(len), ERR_UNAVAILABLE);

	// Grows but never shrinks, so the length of the packet is in `r_buffer_size` and not in the
	// size of `packet`.
	if (packet.size() < int(len)) {
		const Error err = packet.resize(int(len));
		FAIL_IF_V(err != OK, err);
	}
	ring_buffer.advance_read(LENGTH_SIZE);
	ring_buffer.read(packet.ptrw(), int(len));
	*r_buffer = packet.ptr();
	r_buffer_size = int(len);
	return OK;
}

Error PacketPeerStream::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(peer.is_null(), ERR_UNCONFIGURED);
	// An error of the stream ends the call here, before anything is sent.
	const Error err = _poll_buffer();
	if (err != OK || p_buffer_size == 0) {
		return err;
	}
	FAIL_IF_V(p_buffer_size < 0, ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_buffer_size > output_buffer.size() - LENGTH_SIZE, ERR_INVALID_PARAMETER);
	uint8_t *frame = output_buffer.ptrw();
	// Five bytes make a frame of nine: 05 00 00 00, then the data.
	encode_uint32(p_buffer_size, frame);
	std::copy_n(p_buffer, p_buffer_size, frame + LENGTH_SIZE);
	return peer->put_data(frame, p_buffer_size + LENGTH_SIZE);
}

void PacketPeerStream::set_stream_peer(const Ref<StreamPeer> &p_peer) {
	// Setting the same stream again keeps what was read. Dropping part of a frame would make the
	// next bytes pass for a length.
	if (p_peer.ptr() != peer.ptr()) {
		ring_buffer.advance_read(ring_buffer.data_left());
		is_blocked = false;
	}
	peer = p_peer;
}

// Room for the length is added before rounding up: 1000 becomes 1004, then 1024, and the getter
// says 1020. Fails while the ring holds bytes, even those of an unfinished packet.
void PacketPeerStream::set_input_buffer_max_size(int p_max_size) {
	FAIL_IF(p_max_size < 0, "Max size of input buffer size cannot be smaller than 0.");
	FAIL_IF(p_max_size > (1 << MAX_BUFFER_POWER) - LENGTH_SIZE);
	FAIL_IF(ring_buffer.data_left(), "Buffer in use, resizing would cause loss of data.");
	_resize_input(std::countr_zero(next_power_of_2(p_max_size + LENGTH_SIZE)));
}

void PacketPeerStream::set_output_buffer_max_size(int p_max_size) {
	FAIL_IF(p_max_size > (1 << MAX_BUFFER_POWER) - LENGTH_SIZE);
	// Nothing waits in this buffer between calls, so it can be resized at any time. From -4 down
	// it becomes empty, and `put_packet` then refuses all but empty packets.
	output_buffer.resize(p_max_size > -LENGTH_SIZE ? int(next_power_of_2(p_max_size + LENGTH_SIZE)) : 0);
}

void PacketPeerStream::_bind_methods() {
	ClassDB::bind_method({ "set_stream_peer", "peer" }, &PacketPeerStream::set_stream_peer);
	ClassDB::bind_method({ "get_stream_peer" }, &PacketPeerStream::get_stream_peer);
	ClassDB::bind_method({ "set_input_buffer_max_size", "max_size_bytes" }, &PacketPeerStream::set_input_buffer_max_size);
	ClassDB::bind_method({ "set_output_buffer_max_size", "max_size_bytes" }, &PacketPeerStream::set_output_buffer_max_size);
	ClassDB::bind_method({ "get_input_buffer_max_size" }, &PacketPeerStream::get_input_buffer_max_size);
	ClassDB::bind_method({ "get_output_buffer_max_size" }, &PacketPeerStream::get_output_buffer_max_size);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "input_buffer_max_size"), "set_input_buffer_max_size", "get_input_buffer_max_size");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "output_buffer_max_size"), "set_output_buffer_max_size", "get_output_buffer_max_size");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "stream_peer", PROPERTY_HINT_RESOURCE_TYPE, "StreamPeer", 0), "set_stream_peer",
			"get_stream_peer");
}
