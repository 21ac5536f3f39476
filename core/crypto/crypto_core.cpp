/*
 * Puts a thin layer over Mbed TLS: bytes go straight to the library, and its result codes come
 * back as `OK` or `FAILED`. Streaming digests and AES keep the library's structure on the heap,
 * made and freed by `Context`, while the one-shot digests need no object. Base64 is encoded by the
 * library, but decoded by a table here as far as whole plain groups go, with the library finishing
 * the rest.
 */
#include "core/crypto/crypto_core.h"

#include <array>
#include <mbedtls/aes.h>
#include <mbedtls/base64.h>
#include <mbedtls/md5.h>
#include <mbedtls/sha1.h>
#include <mbedtls/sha256.h>

// The library's particular error code is lost here; callers learn only that the call failed.
static Error to_error(int p_result) { return p_result == 0 ? OK : FAILED; }

// Overloads, so that `Context` finds the right library call from the pointer's type. Another kind
// of context needs an `init`, a `release` and an instantiation below.
static void init(mbedtls_md5_context *p_state) { mbedtls_md5_init(p_state); }
static void init(mbedtls_sha1_context *p_state) { mbedtls_sha1_init(p_state); }
static void init(mbedtls_sha256_context *p_state) { mbedtls_sha256_init(p_state); }
static void init(mbedtls_aes_context *p_state) { mbedtls_aes_init(p_state); }

static void release(mbedtls_md5_context *p_state) { mbedtls_md5_free(p_state); }
static void release(mbedtls_sha1_context *p_state) { mbedtls_sha1_free(p_state); }
static void release(mbedtls_sha256_context *p_state) { mbedtls_sha256_free(p_state); }
static void release(mbedtls_aes_context *p_state) { mbedtls_aes_free(p_state); }

// The header only declares the library's structures, so their size is known here and not to its
// users. The memory is raw until `init` has run.
template <typename T>
CryptoCore::Context<T>::Context() : state(static_cast<T *>(Memory::alloc_static(sizeof(T)))) {
	CRASH_IF(!state);
	init(state);
}

template <typename T>
CryptoCore::Context<T>::~Context() {
	// The library's free also wipes the structure, with any key in it, so it must run before the
	// memory is given back.
	release(state);
	Memory::free_static(state);
}

// The bodies of the template are in this file alone; without these lines other files that make a
// context would not link.
template class CryptoCore::Context<mbedtls_md5_context>;
template class CryptoCore::Context<mbedtls_sha1_context>;
template class CryptoCore::Context<mbedtls_sha256_context>;
template class CryptoCore::Context<mbedtls_aes_context>;

// Sets the library's starting values, which `init` doesn't do. The same context can therefore
// begin another digest after `finish`.
Error CryptoCore::MD5Context::start() { return to_error(mbedtls_md5_starts_ret(state)); }

Error CryptoCore::MD5Context::update(const uint8_t *p_source, size_t p_length) {
	return to_error(mbedtls_md5_update_ret(state, p_source, p_length));
}

Error CryptoCore::MD5Context::finish(uint8_t r_digest[16]) { return to_error(mbedtls_md5_finish_ret(state, r_digest)); }

Error CryptoCore::SHA1Context::start() { return to_error(mbedtls_sha1_starts_ret(state)); }

Error CryptoCore::SHA1Context::update(const uint8_t *p_source, size_t p_length) {
	return to_error(mbedtls_sha1_update_ret(state, p_source, p_length));
}

Error CryptoCore::SHA1Context::finish(uint8_t r_digest[20]) { return to_error(mbedtls_sha1_finish_ret(state, r_digest)); }

// The library's switch to the shorter SHA-224 stays off.
Error CryptoCore::SHA256Context::start() { return to_error(mbedtls_sha256_starts_ret(state, 0)); }

Error CryptoCore::SHA256Context::update(const uint8_t *p_source, size_t p_length) {
	return to_error(mbedtls_sha256_update_ret(state, p_source, p_length));
}

Error CryptoCore::SHA256Context::finish(uint8_t r_digest[32]) { return to_error(mbedtls_sha256_finish_ret(state, r_digest)); }

// The size is in bits: a key of 32 bytes is passed as 256. The library refuses sizes other than
// its three, which gives `FAILED`.
Error CryptoCore::AESContext::set_encryption_key(const uint8_t *p_key, size_t p_bits) {
	return to_error(mbedtls_aes_setkey_enc(state, p_key, unsigned(p_bits)));
}

Error CryptoCore::AESContext::set_decryption_key(const uint8_t *p_key, size_t p_bits) {
	return to_error(mbedtls_aes_setkey_dec(state, p_key, unsigned(p_bits)));
}

// Each block stands alone, so equal blocks under one key give equal output. Chaining blocks is up
// to the caller.
Error CryptoCore::AESContext::encrypt_block(const uint8_t p_source[16], uint8_t r_block[16]) {
	return to_error(mbedtls_aes_crypt_ecb(state, MBEDTLS_AES_ENCRYPT, p_source, r_block));
}

Error CryptoCore::AESContext::decrypt_block(const uint8_t p_source[16], uint8_t r_block[16]) {
	return to_error(mbedtls_aes_crypt_ecb(state, MBEDTLS_AES_DECRYPT, p_source, r_block));
}

Error CryptoCore::md5(const uint8_t *p_source, int p_length, uint8_t r_digest[16]) {
	// As a `size_t`, a negative length would turn into a huge one and the library would read far
	// past the source.
	if (p_length < 0) {
		return FAILED;
	}
	return to_error(mbedtls_md5_ret(p_source, p_length, r_digest));
}

Error CryptoCore::sha1(const uint8_t *p_source, int p_length, uint8_t r_digest[20]) {
	if (p_length < 0) {
		return FAILED;
	}
	return to_error(mbedtls_sha1_ret(p_source, p_length, r_digest));
}

Error CryptoCore::sha256(const uint8_t *p_source, int p_length, uint8_t r_digest[32]) {
	if (p_length < 0) {
		return FAILED;
	}
	return to_error(mbedtls_sha256_ret(p_source, p_length, r_digest, 0));
}

String CryptoCore::b64_encode_string(const uint8_t *p_source, int p_length) {
	// Four characters for three bytes, and the library's own final zero.
	const int64_t size = (int64_t(p_length) + 2) / 3 * 4 + 1;
	CharString encoded;
	// Five bytes need (5 + 2) / 3 * 4 + 1 = 9. The sum is done in 64 bits because 1700000000 bytes
	// would need 2266666669, more than an `int` holds.
	if (p_length <= 0 || size > INT32_MAX || encoded.resize(int(size)) != OK) {
		return String();
	}
	size_t written = 0;
	if (mbedtls_base64_encode(reinterpret_cast<uint8_t *>(encoded.ptrw()), size, &written, p_source, p_length) != 0) {
		return String();
	}
	return encoded.get_data();
}

Error CryptoCore::b64_decode(uint8_t *r_buffer, int p_buffer_size, size_t *r_length, const uint8_t *p_source, int p_length) {
	if (p_buffer_size < 0 || p_length < 0) {
		return FAILED;
	}
	// Built at compile time: 0 to 63 for the base64 alphabet, -1 for other bytes, "=" and line
	// breaks included.
	static constexpr auto VALUES = [] {
		std::array<int8_t, 256> values;
		values.fill(-1);
		for (int i = 0; i < 26; ++i) {
			values['A' + i] = int8_t(i);
			values['a' + i] = int8_t(26 + i);
		}
		for (int i = 0; i < 10; ++i) {
			values['0' + i] = int8_t(52 + i);
		}
		values['+'] = 62;
		values['/'] = 63;
		return values;
	}();
	// Four characters are three bytes of their own. From the first group with anything else in it on the library decodes, which takes
	// the same time for each value, as keys want it, and so several times as long.
	int read = 0;
	int written = 0;
	// Needs room for three whole bytes. With two left, "TWE=" still fits, but that is for the
	// library to work out.
	for (; p_length - read >= 4 && p_buffer_size - written >= 3; read += 4, written += 3) {
		const uint8_t *group = p_source + read;
		// "TWFu" is 19, 22, 5 and 46, which join to 0x4D616E, the bytes of "Man". Valid values
		// fill only 24 bits, so the result is negative exactly when one of the four is -1.
		const int bits = VALUES[group[0]] << 18 | VALUES[group[1]] << 12 | VALUES[group[2]] << 6 | VALUES[group[3]];
		if (bits < 0) {
			// Nothing of this group is written or counted yet, so the library starts at its first
			// character.
			break;
		}
		r_buffer[written] = uint8_t(bits >> 16);
		r_buffer[written + 1] = uint8_t(bits >> 8);
		r_buffer[written + 2] = uint8_t(bits);
	}
	size_t rest = 0;
	const int result = mbedtls_base64_decode(r_buffer + written, p_buffer_size - written, &rest, p_source + read, p_length - read);
	*r_length = written + rest;
	return to_error(result);
}
