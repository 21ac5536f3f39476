// Digests, the AES block cipher and base64, as Mbed TLS computes them. No state is shared: the static calls may run on any
// thread at once, a context belongs to one thread at a time. Nothing here prints; callers decide what to report.
#pragma once

#include "core/text/ustring.h"

struct mbedtls_aes_context;
struct mbedtls_md5_context;
struct mbedtls_sha1_context;
struct mbedtls_sha256_context;

class CryptoCore {
	// Owns one of the library's structures.
	template <typename T>
	class Context {
	protected:
		T *state;

		Context();
		~Context();

	public:
		Context(const Context &) = delete;
		Context &operator=(const Context &) = delete;
	};

public:
	// `start`, any number of `update`, `finish`: the digest of all the bytes in order.
	class MD5Context : Context<mbedtls_md5_context> {
	public:
		Error start();
		Error update(const uint8_t *p_source, size_t p_length);
		Error finish(uint8_t r_digest[16]);
	};

	class SHA1Context : Context<mbedtls_sha1_context> {
	public:
		Error start();
		Error update(const uint8_t *p_source, size_t p_length);
		Error finish(uint8_t r_digest[20]);
	};

	class SHA256Context : Context<mbedtls_sha256_context> {
	public:
		Error start();
		Error update(const uint8_t *p_source, size_t p_length);
		Error finish(uint8_t r_digest[32]);
	};

	// Single blocks of 16 bytes. A key of 128, 192 or 256 bits serves the direction it was set for.
	class AESContext : Context<mbedtls_aes_context> {
	public:
		Error set_encryption_key(const uint8_t *p_key, size_t p_bits);
		Error set_decryption_key(const uint8_t *p_key, size_t p_bits);
		Error encrypt_block(const uint8_t p_source[16], uint8_t r_block[16]);
		Error decrypt_block(const uint8_t p_source[16], uint8_t r_block[16]);
	};

	static Error md5(const uint8_t *p_source, int p_length, uint8_t r_digest[16]);
	static Error sha1(const uint8_t *p_source, int p_length, uint8_t r_digest[20]);
	static Error sha256(const uint8_t *p_source, int p_length, uint8_t r_digest[32]);

	// Empty on failure. One line, with padding.
	static String b64_encode_string(const uint8_t *p_source, int p_length);
	// Fails on anything that is not base64, and when the result does not fit. On failure neither output is to be used.
	static Error b64_decode(uint8_t *r_buffer, int p_buffer_size, size_t *r_length, const uint8_t *p_source, int p_length);
};
