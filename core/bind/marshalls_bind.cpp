/*
 * Turns values, raw bytes and text into base64 and back for scripts. Every encoder first gets its
 * input as bytes and passes them to `CryptoCore`; every decoder starts with `decode_base64` and
 * then reads the bytes in its own way. Failures give an empty string, nil or an empty array.
 */
#include "core/bind/marshalls_bind.h"

#include "core/crypto/crypto_core.h"
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"

// Sizes the array for the most that can come out, decodes into it and then cuts it to the real
// length. Text of 8 characters gets 8 / 4 * 3 + 1 = 7 bytes, of which at most 6 are used.
static Error decode_base64(const String &p_text, PoolByteArray &r_bytes) {
	const CharString text = p_text.ascii(true);
	// Room for whole groups only: text that was cut in the middle of one is refused.
	Error err = r_bytes.resize(text.length() / 4 * 3 + 1);
	if (err != OK) {
		return err;
	}
	size_t length = 0;
	PoolByteArray::Write w = r_bytes.write();
	err = CryptoCore::b64_decode(w.ptr(), w.size(), &length, reinterpret_cast<const uint8_t *>(text.get_data()), text.length());
	// Writing has to end before the array is resized in the next line.
	w.release();
	return err == OK ? r_bytes.resize(int(length)) : err;
}

String _Marshalls::variant_to_base64(const Variant &p_variant, bool p_full_objects) {
	Vector<uint8_t> bytes;
	const Error err = encode_variant(p_variant, bytes, p_full_objects);
	FAIL_IF_V(err != OK, "", "Error when trying to encode Variant.");
	const String ret = CryptoCore::b64_encode_string(bytes.ptr(), bytes.size());
	// An empty result counts as a failure in all three encoders.
	FAIL_IF_V(ret == "", ret);
	return ret;
}

// A value that was encoded with its full objects needs `p_allow_objects` to be read back.
Variant _Marshalls::base64_to_variant(const String &p_base64_str, bool p_allow_objects) {
	PoolByteArray bytes;
	FAIL_IF_V(decode_base64(p_base64_str, bytes) != OK, Variant());
	Variant v;
	const Error err = decode_variant(v, bytes.read().ptr(), bytes.size(), nullptr, p_allow_objects);
	FAIL_IF_V(err != OK, Variant(), "Error when trying to decode Variant.");
	return v;
}

String _Marshalls::raw_to_base64(const PoolByteArray &p_array) {
	const String ret = CryptoCore::b64_encode_string(p_array.read().ptr(), p_array.size());
	FAIL_IF_V(ret == "", ret);
	return ret;
}

PoolByteArray _Marshalls::base64_to_raw(const String &p_base64_str) {
	PoolByteArray bytes;
	FAIL_IF_V(decode_base64(p_base64_str, bytes) != OK, PoolVector<uint8_t>());
	return bytes;
}

String _Marshalls::utf8_to_base64(const String &p_utf8_str) {
	const CharString text = p_utf8_str.utf8();
	// The length leaves out the closing zero, so "hi" is encoded as 2 bytes, "aGk=". That is why
	// `base64_to_utf8` has to add a zero again.
	const String ret = CryptoCore::b64_encode_string(reinterpret_cast<const uint8_t *>(text.get_data()), text.length());
	FAIL_IF_V(ret == "", ret);
	return ret;
}

String _Marshalls::base64_to_utf8(const String &p_base64_str) {
	PoolByteArray bytes;
	FAIL_IF_V(decode_base64(p_base64_str, bytes) != OK, String());
	// The text ends at its first zero.
	bytes.push_back(0);
	return String::utf8(reinterpret_cast<const char *>(bytes.read().ptr()));
}

void _Marshalls::_bind_methods() {
	ClassDB::bind_method({ "variant_to_base64", "variant", "full_objects" }, &_Marshalls::variant_to_base64, false);
	ClassDB::bind_method({ "base64_to_variant", "base64_str", "allow_objects" }, &_Marshalls::base64_to_variant, false);
	ClassDB::bind_method({ "raw_to_base64", "array" }, &_Marshalls::raw_to_base64);
	ClassDB::bind_method({ "base64_to_raw", "base64_str" }, &_Marshalls::base64_to_raw);
	ClassDB::bind_method({ "utf8_to_base64", "utf8_str" }, &_Marshalls::utf8_to_base64);
	ClassDB::bind_method({ "base64_to_utf8", "base64_str" }, &_Marshalls::base64_to_utf8);
}
