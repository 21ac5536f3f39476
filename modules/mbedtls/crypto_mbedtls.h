// Random bytes, keys and certificates by means of Mbed TLS.
#pragma once

#include "core/crypto/crypto.h"

#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>
#include <mbedtls/x509_crt.h>

// A generator of random bytes that the system's entropy seeds. It gives none before `seed` has succeeded.
class RandomMbedTLS {
	mbedtls_entropy_context entropy;
	mbedtls_ctr_drbg_context ctr_drbg;
	// The library's records are there from the first `seed` on: making them takes long.
	bool is_made = false;
	bool seeded = false;

	void _free();

public:
	RandomMbedTLS() = default;
	~RandomMbedTLS() { _free(); }
	RandomMbedTLS(const RandomMbedTLS &) = delete;
	RandomMbedTLS &operator=(const RandomMbedTLS &) = delete;

	// 0 or the library's error code, as `fill`, which has the form that the library wants: `p_random` is the generator.
	int seed();
	static int fill(void *p_random, unsigned char *r_bytes, size_t p_size);
};

class CryptoKeyMbedTLS : public CryptoKey {
public:
	mbedtls_pk_context pkey;
	// How many connections use the key.
	int locks = 0;

	CryptoKeyMbedTLS() { mbedtls_pk_init(&pkey); }
	~CryptoKeyMbedTLS() override { mbedtls_pk_free(&pkey); }

	Error load(const String &p_path) override;
	Error save(const String &p_path) override;
};

class X509CertificateMbedTLS : public X509Certificate {
public:
	// The first of the chain.
	mbedtls_x509_crt cert;
	// How many connections use the certificate.
	int locks = 0;

	X509CertificateMbedTLS() { mbedtls_x509_crt_init(&cert); }
	~X509CertificateMbedTLS() override { mbedtls_x509_crt_free(&cert); }

	Error load(const String &p_path) override;
	Error load_from_memory(const uint8_t *p_buffer, int p_length) override;
	Error save(const String &p_path) override;
};

class CryptoMbedTLS : public Crypto {
	RandomMbedTLS random;

public:
	CryptoMbedTLS();

	PoolByteArray generate_random_bytes(int p_size) override;
	Ref<CryptoKey> generate_rsa(int p_size) override;
	Ref<X509Certificate> generate_self_signed_certificate(
			const Ref<CryptoKey> &p_key, const String &p_issuer_name, const String &p_not_before, const String &p_not_after) override;
};
