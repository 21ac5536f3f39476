#include "core/crypto/crypto_core.h"

#include <mbedtls/aes.h>
#include <mbedtls/base64.h>
#include <mbedtls/md5.h>
#include <mbedtls/sha1.h>
#include <mbedtls/sha256.h>

static Error to_error(int p_result) { return p_result == 0 ? OK : FAILED; }

static void init(mbedtls_md5_context *p_state) { mbedtls_md5_init(p_state); }
static void init(mbedtls_sha1_context *p_state) { mbedtls_sha1_init(p_state); }
static void init(mbedtls_sha256_context *p_state) { mbedtls_sha256_init(p_state); }
static void init(mbedtls_aes_context *p_state) { mbedtls_aes_init(p_state); }

static void release(mbedtls_md5_context *p_state) { mbedtls_md5_free(p_state); }
static void release(mbedtls_sha1_context *p_state) { mbedtls_sha1_free(p_state); }
static void release(mbedtls_sha256_context *p_state) { mbedtls_sha256_free(p_state); }
static void release(mbedtls_aes_context *p_state) { mbedtls_aes_free(p_state); }

template <typename T>
CryptoCore::Context<T>::Context() : state(static_cast<T *>(Memory::alloc_static(sizeof(T)))) {
	CRASH_IF(!state);
	init(state);
}

template <typename T>
CryptoCore::Context<T>::~Context() {
	release(state);
	Memory::free_static(state);
}

template class CryptoCore::Context<mbedtls_md5_context>;
template class CryptoCore::Context<mbedtls_sha1_context>;
template class CryptoCore::Context<mbedtls_sha256_context>;
template class CryptoCore::Context<mbedtls_aes_context>;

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

Error CryptoCore::AESContext::set_encryption_key(const uint8_t *p_key, size_t p_bits) {
	return to_error(mbedtls_aes_setkey_enc(state, p_key, unsigned(p_bits)));
}

Error CryptoCore::AESContext::set_decryption_key(const uint8_t *p_key, size_t p_bits) {
	return to_error(mbedtls_aes_setkey_dec(state, p_key, unsigned(p_bits)));
}

Error CryptoCore::AESContext::encrypt_block(const uint8_t p_source[16], uint8_t r_block[16]) {
	return to_error(mbedtls_aes_crypt_ecb(state, MBEDTLS_AES_ENCRYPT, p_source, r_block));
}

Error CryptoCore::AESContext::decrypt_block(const uint8_t p_source[16], uint8_t r_block[16]) {
	return to_error(mbedtls_aes_crypt_ecb(state, MBEDTLS_AES_DECRYPT, p_source, r_block));
}

Error CryptoCore::md5(const uint8_t *p_source, int p_length, uint8_t r_digest[16]) {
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
	return to_error(mbedtls_base64_decode(r_buffer, p_buffer_size, r_length, p_source, p_length));
}
