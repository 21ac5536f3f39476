/*
 * Turns numbers, strings and values into bytes on a stream and back. All of it ends in `put_data`
 * and `get_data`, which the kind of stream supplies. Numbers follow `big_endian`, the sizes in
 * front of strings and values too, so both sides need the same setting. Nothing marks where a
 * number starts or how wide it is: reads have to repeat the order and types of the writes.
 * `StreamPeerBuffer` is a stream in memory, with one position for reading and writing, so what was
 * written is read back after a `seek`.
 */
#include "core/network/stream_peer.h"

#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

// Takes the bytes as they lie in memory. On a little-endian machine 0x01020304 goes out as 04 03
// 02 01, and reversed as 01 02 03 04. The error of `put_data` is not passed on.
template <typename T>
void StreamPeer::_put_number(T p_value) {
	uint8_t bytes[sizeof(T)];
	memcpy(bytes, &p_value, sizeof(T));
	if (big_endian) {
		std::reverse(bytes, bytes + sizeof(T));
	}
	put_data(bytes, sizeof(T));
}

// The bytes start as zero, so a read that brings nothing gives 0, which can't be told from a 0
// that was sent. Where the buffer in memory has only two bytes left for a 32-bit number, those two
// are taken and the others stay zero.
template <typename T>
T StreamPeer::_get_number() {
	uint8_t bytes[sizeof(T)] = {};
	get_data(bytes, sizeof(T));
	if (big_endian) {
		std::reverse(bytes, bytes + sizeof(T));
	}
	T value;
	memcpy(&value, bytes, sizeof(T));
	return value;
}

// The size may come from the other side: memory grows with the bytes that arrive.
static constexpr int FIRST_STEP = 1 << 16;

// Each step at most doubles what is there, once the first 64 KiB have come. 200000 bytes are read
// as 65536, 65536 and 68928. A size that was made up thus costs little memory when the bytes don't
// follow.
Error StreamPeer::_get_bytes(int p_bytes, PoolByteArray &r_bytes) {
	// A negative size is one that the array refuses.
	for (int done = 0; done != p_bytes;) {
		const int step = MIN(p_bytes - done, MAX(done, FIRST_STEP));
		if (r_bytes.resize(done + step) != OK) {
			r_bytes = PoolByteArray();
			return ERR_OUT_OF_MEMORY;
		}
		uint8_t *bytes = r_bytes.write().ptr() + done;
		// A failed read returns with the array at its present length, and `_get_data` passes that
		// on. Zeros keep old memory out of it.
		std::fill_n(bytes, step, uint8_t(0));
		const Error err = get_data(bytes, step);
		if (err != OK) {
			return err;
		}
		done += step;
	}
	return OK;
}

// Signed and unsigned numbers of one width send the same bytes, and floating-point numbers go as
// their bit pattern. The reader's choice of getter decides what they mean.
void StreamPeer::put_8(int8_t p_value) { _put_number(p_value); }
void StreamPeer::put_u8(uint8_t p_value) { _put_number(p_value); }
void StreamPeer::put_16(int16_t p_value) { _put_number(p_value); }
void StreamPeer::put_u16(uint16_t p_value) { _put_number(p_value); }
void StreamPeer::put_32(int32_t p_value) { _put_number(p_value); }
void StreamPeer::put_u32(uint32_t p_value) { _put_number(p_value); }
void StreamPeer::put_64(int64_t p_value) { _put_number(p_value); }
void StreamPeer::put_u64(uint64_t p_value) { _put_number(p_value); }
void StreamPeer::put_float(float p_value) { _put_number(p_value); }
void StreamPeer::put_double(double p_value) { _put_number(p_value); }

int8_t StreamPeer::get_8() { return _get_number<int8_t>(); }
uint8_t StreamPeer::get_u8() { return _get_number<uint8_t>(); }
int16_t StreamPeer::get_16() { return _get_number<int16_t>(); }
uint16_t StreamPeer::get_u16() { return _get_number<uint16_t>(); }
int32_t StreamPeer::get_32() { return _get_number<int32_t>(); }
uint32_t StreamPeer::get_u32() { return _get_number<uint32_t>(); }
int64_t StreamPeer::get_64() { return _get_number<int64_t>(); }
uint64_t StreamPeer::get_u64() { return _get_number<uint64_t>(); }
float StreamPeer::get_float() { return _get_number<float>(); }
double StreamPeer::get_double() { return _get_number<double>(); }

// Keeps the low byte of each character: U+0141 goes out as 0x41. `put_utf8_string` is for text
// beyond one byte a character. Memory is obtained before the size is sent, so a failure sends
// nothing at all.
void StreamPeer::put_string(const String &p_string) {
	Vector<uint8_t> bytes;
	FAIL_IF(bytes.resize(p_string.length()) != OK);
	std::copy_n(p_string.ptr(), bytes.size(), bytes.ptrw());
	put_u32(bytes.size());
	put_data(bytes.ptr(), bytes.size());
}

// The size in front counts the encoded bytes and not the characters: a lone U+00E9 is announced as
// 2.
void StreamPeer::put_utf8_string(const String &p_string) {
	const CharString text = p_string.utf8();
	put_u32(text.length());
	put_data(reinterpret_cast<const uint8_t *>(text.get_data()), text.length());
}

void StreamPeer::put_var(const Variant &p_variant, bool p_full_objects) {
	Vector<uint8_t> bytes;
	// Encoding comes first: if it fails, the other side does not see a size without a value.
	if (encode_variant(p_variant, bytes, p_full_objects) == OK) {
		put_32(bytes.size());
		put_data(bytes.ptr(), bytes.size());
	}
}

String StreamPeer::get_string(int p_bytes) {
	// A negative argument, the default for scripts, means that the size is in the stream. Sizes
	// from 2^31 on turn negative in the int and fail the check below.
	if (p_bytes < 0) {
		p_bytes = get_u32();
	}
	FAIL_IF_V(p_bytes < 0, String());
	PoolByteArray bytes;
	const Error err = _get_bytes(p_bytes, bytes);
	FAIL_IF_V(err != OK, String());
	const PoolByteArray::Read r = bytes.read();
	// The text ends at the first zero byte, but all of the bytes are used up. Four bytes `a b 0 c`
	// give "ab", and the next read starts after the `c`.
	const int length = int(std::find(r.begin(), r.end(), 0) - r.begin());
	String text;
	// One more than the text, for the zero at its end.
	if (length > 0 && text.resize(length + 1) == OK) {
		CharType *characters = text.ptrw();
		// Bytes are signed here: those from 0x80 on become 0xFF80 and so on.
		std::copy_n(reinterpret_cast<const int8_t *>(r.ptr()), length, characters);
		characters[length] = 0;
	}
	return text;
}

String StreamPeer::get_utf8_string(int p_bytes) {
	if (p_bytes < 0) {
		p_bytes = get_u32();
	}
	FAIL_IF_V(p_bytes < 0, String());
	PoolByteArray bytes;
	const Error err = _get_bytes(p_bytes, bytes);
	FAIL_IF_V(err != OK, String());
	String text;
	// `parse_utf8` returns true on an error, so malformed text gives an empty string, the same as
	// no bytes. Unlike `get_string` this does not search for a zero byte itself.
	if (bytes.empty() || text.parse_utf8(reinterpret_cast<const char *>(bytes.read().ptr()), bytes.size())) {
		return String();
	}
	return text;
}

// Reads what `put_var` wrote. A negative size is turned down by `_get_bytes`. When decoding fails,
// the bytes are already taken, so the next read starts behind this value.
Variant StreamPeer::get_var(bool p_allow_objects) {
	const int length = get_32();
	PoolByteArray bytes;
	Error err = _get_bytes(length, bytes);
	FAIL_IF_V(err != OK, Variant());
	Variant value;
	err = decode_variant(value, bytes.read().ptr(), bytes.size(), nullptr, p_allow_objects);
	FAIL_IF_V(err != OK, Variant(), "Error when trying to decode Variant.");
	return value;
}

// Scripts get one return value, so the error and the result travel as a pair, the error first.
static Array make_result(Error p_error, const Variant &p_value) {
	Array result;
	result.push_back(p_error);
	result.push_back(p_value);
	return result;
}

Error StreamPeer::_put_data(const PoolByteArray &p_data) { return p_data.empty() ? OK : put_data(p_data.read().ptr(), p_data.size()); }

Array StreamPeer::_put_partial_data(const PoolByteArray &p_data) {
	int sent = 0;
	const Error err = p_data.empty() ? OK : put_partial_data(p_data.read().ptr(), p_data.size(), sent);
	// The count means something only on success; a failure reports 0.
	return make_result(err, err == OK ? sent : 0);
}

Array StreamPeer::_get_data(int p_bytes) {
	PoolByteArray bytes;
	// `_get_bytes` has nothing to do for zero bytes and would say OK without asking the stream.
	// The direct call lets the stream answer.
	const Error err = p_bytes == 0 ? get_data(nullptr, 0) : _get_bytes(p_bytes, bytes);
	return make_result(err, bytes);
}

// Returns what is there, which may be less than was asked for. A large request is cut to what is
// available, but not below 64 KiB: of 1000000 bytes with 70000 available it asks for 70000, with
// 100 available for 65536. A negative size fails in `resize`.
Array StreamPeer::_get_partial_data(int p_bytes) {
	PoolByteArray bytes;
	const int size = p_bytes > FIRST_STEP ? MIN(p_bytes, MAX(get_available_bytes(), FIRST_STEP)) : p_bytes;
	if (bytes.resize(size) != OK) {
		return make_result(ERR_OUT_OF_MEMORY, PoolByteArray());
	}
	uint8_t *zeros = bytes.write().ptr();
	std::fill_n(zeros, size, uint8_t(0));
	int received = 0;
	const Error err = get_partial_data(zeros, size, received);
	// Cut to what came, so that the zeros behind it are not taken for data.
	bytes.resize(err == OK ? received : 0);
	return make_result(err, bytes);
}

// The four transfers of raw bytes are bound to the underscore versions, which work with arrays.
// The -1 of the string getters asks for the size in the stream.
void StreamPeer::_bind_methods() {
	ClassDB::bind_method({ "put_data", "data" }, &StreamPeer::_put_data);
	ClassDB::bind_method({ "put_partial_data", "data" }, &StreamPeer::_put_partial_data);
	ClassDB::bind_method({ "get_data", "bytes" }, &StreamPeer::_get_data);
	ClassDB::bind_method({ "get_partial_data", "bytes" }, &StreamPeer::_get_partial_data);
	ClassDB::bind_method({ "get_available_bytes" }, &StreamPeer::get_available_bytes);
	ClassDB::bind_method({ "set_big_endian", "enable" }, &StreamPeer::set_big_endian);
	ClassDB::bind_method({ "is_big_endian_enabled" }, &StreamPeer::is_big_endian_enabled);

	ClassDB::bind_method({ "put_8", "value" }, &StreamPeer::put_8);
	ClassDB::bind_method({ "put_u8", "value" }, &StreamPeer::put_u8);
	ClassDB::bind_method({ "put_16", "value" }, &StreamPeer::put_16);
	ClassDB::bind_method({ "put_u16", "value" }, &StreamPeer::put_u16);
	ClassDB::bind_method({ "put_32", "value" }, &StreamPeer::put_32);
	ClassDB::bind_method({ "put_u32", "value" }, &StreamPeer::put_u32);
	ClassDB::bind_method({ "put_64", "value" }, &StreamPeer::put_64);
	ClassDB::bind_method({ "put_u64", "value" }, &StreamPeer::put_u64);
	ClassDB::bind_method({ "put_float", "value" }, &StreamPeer::put_float);
	ClassDB::bind_method({ "put_double", "value" }, &StreamPeer::put_double);
	ClassDB::bind_method({ "put_string", "value" }, &StreamPeer::put_string);
	ClassDB::bind_method({ "put_utf8_string", "value" }, &StreamPeer::put_utf8_string);
	ClassDB::bind_method({ "put_var", "value", "full_objects" }, &StreamPeer::put_var, false);

	ClassDB::bind_method({ "get_8" }, &StreamPeer::get_8);
	ClassDB::bind_method({ "get_u8" }, &StreamPeer::get_u8);
	ClassDB::bind_method({ "get_16" }, &StreamPeer::get_16);
	ClassDB::bind_method({ "get_u16" }, &StreamPeer::get_u16);
	ClassDB::bind_method({ "get_32" }, &StreamPeer::get_32);
	ClassDB::bind_method({ "get_u32" }, &StreamPeer::get_u32);
	ClassDB::bind_method({ "get_64" }, &StreamPeer::get_64);
	ClassDB::bind_method({ "get_u64" }, &StreamPeer::get_u64);
	ClassDB::bind_method({ "get_float" }, &StreamPeer::get_float);
	ClassDB::bind_method({ "get_double" }, &StreamPeer::get_double);
	ClassDB::bind_method({ "get_string", "bytes" }, &StreamPeer::get_string, -1);
	ClassDB::bind_method({ "get_utf8_string", "bytes" }, &StreamPeer::get_utf8_string, -1);
	ClassDB::bind_method({ "get_var", "allow_objects" }, &StreamPeer::get_var, false);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "big_endian"), "set_big_endian", "is_big_endian_enabled");
}

// Overwrites from the position on and grows only past the end: with 10 bytes and position 8,
// writing 5 gives 13 bytes and position 13. If growing fails, the position stays.
Error StreamPeerBuffer::put_data(const uint8_t *p_data, int p_bytes) {
	if (p_bytes <= 0) {
		return OK;
	}
	// Written as a subtraction, since the sum itself could overflow.
	FAIL_IF_V(p_bytes > INT32_MAX - pointer, ERR_OUT_OF_MEMORY);
	if (pointer + p_bytes > data.size()) {
		const Error err = _resize(pointer + p_bytes);
		if (err != OK) {
			return err;
		}
	}
	const PoolByteArray::Write w = data.write();
	FAIL_IF_V(!w.ptr(), ERR_OUT_OF_MEMORY);
	std::copy_n(p_data, p_bytes, w.ptr() + pointer);
	pointer += p_bytes;
	return OK;
}

// Memory takes all of it or fails, so the count holds only when the result is OK.
Error StreamPeerBuffer::put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) {
	r_sent = p_bytes;
	return put_data(p_data, p_bytes);
}

// When too little is left, that part is copied and the position moves on all the same, although
// the result is an error.
Error StreamPeerBuffer::get_data(uint8_t *p_buffer, int p_bytes) {
	int received = 0;
	get_partial_data(p_buffer, p_bytes, received);
	return received == p_bytes ? OK : ERR_INVALID_PARAMETER;
}

Error StreamPeerBuffer::get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) {
	// A negative request counts as none. Too few bytes are no error here, so callers have to look
	// at the count.
	r_received = MAX(MIN(p_bytes, get_available_bytes()), 0);
	if (r_received > 0) {
		std::copy_n(data.read().ptr() + pointer, r_received, p_buffer);
		pointer += r_received;
	}
	return OK;
}

void StreamPeerBuffer::seek(int p_pos) {
	FAIL_IF(p_pos < 0);
	// The end itself is allowed: writing there appends.
	FAIL_IF(p_pos > data.size());
	pointer = p_pos;
}

// New bytes are zero.
Error StreamPeerBuffer::_resize(int p_size) {
	// Needed from before the resize, as the zeros start there. The position is left to the caller.
	const int old_size = data.size();
	const Error err = data.resize(p_size);
	if (err == OK && p_size > old_size) {
		const PoolByteArray::Write w = data.write();
		std::fill(w.begin() + old_size, w.end(), uint8_t(0));
	}
	return err;
}

void StreamPeerBuffer::clear() {
	data.resize(0);
	// Left at 8, the position would make the next two bytes land behind eight zeros.
	pointer = 0;
}

void StreamPeerBuffer::set_data_array(const PoolByteArray &p_data) {
	data = p_data;
	pointer = 0;
}

// Takes over the data only. The position and the byte order of this stream are not passed on.
Ref<StreamPeerBuffer> StreamPeerBuffer::duplicate() const {
	Ref<StreamPeerBuffer> copy;
	copy.instance();
	copy->data = data;
	return copy;
}

void StreamPeerBuffer::_bind_methods() {
	ClassDB::bind_method({ "seek", "position" }, &StreamPeerBuffer::seek);
	ClassDB::bind_method({ "get_size" }, &StreamPeerBuffer::get_size);
	ClassDB::bind_method({ "get_position" }, &StreamPeerBuffer::get_position);
	ClassDB::bind_method({ "resize", "size" }, &StreamPeerBuffer::resize);
	ClassDB::bind_method({ "set_data_array", "data" }, &StreamPeerBuffer::set_data_array);
	ClassDB::bind_method({ "get_data_array" }, &StreamPeerBuffer::get_data_array);
	ClassDB::bind_method({ "clear" }, &StreamPeerBuffer::clear);
	ClassDB::bind_method({ "duplicate" }, &StreamPeerBuffer::duplicate);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_BYTE_ARRAY, "data_array"), "set_data_array", "get_data_array");
}
