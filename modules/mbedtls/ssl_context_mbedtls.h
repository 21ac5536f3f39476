// One end of a TLS or DTLS connection as Mbed TLS sees it: what it is set up with, and its state. Keys and certificates can't be loaded
// anew while a context uses them.
#pragma once

#include "modules/mbedtls/crypto_mbedtls.h"

#include <mbedtls/ssl.h>
#include <mbedtls/ssl_cookie.h>

// What a DTLS server recognises clients by that have proved their address. All its connections share it.
class CookieContextMbedTLS : public Reference {
	friend class SSLContextMbedTLS;

	bool inited = false;
	RandomMbedTLS random;
	mbedtls_ssl_cookie_ctx cookie_ctx;

public:
	~CookieContextMbedTLS() override { clear(); }

	Error setup();
	void clear();
};

class SSLContextMbedTLS {
	bool inited = false;
	// Null for a client that trusts the default certificates.
	Ref<X509CertificateMbedTLS> certs;
	// Seeded unless there are cookies, which bring a generator for all connections: strangers must not cost much.
	RandomMbedTLS random;
	mbedtls_ssl_context ssl;
	mbedtls_ssl_config conf;
	Ref<CookieContextMbedTLS> cookies;
	Ref<CryptoKeyMbedTLS> pkey;
	// The client has brought the right cookie.
	bool is_address_proved = false;

	static int _write_cookie(void *p_context, uint8_t **r_position, uint8_t *p_end, const uint8_t *p_client, size_t p_size);
	static int _check_cookie(void *p_context, const uint8_t *p_cookie, size_t p_cookie_size, const uint8_t *p_client, size_t p_size);
	Error _setup(int p_endpoint, int p_transport, int p_authmode, RandomMbedTLS *p_random);
	Error _finish_setup();

public:
	SSLContextMbedTLS() = default;
	~SSLContextMbedTLS() { clear(); }
	SSLContextMbedTLS(const SSLContextMbedTLS &) = delete;
	SSLContextMbedTLS &operator=(const SSLContextMbedTLS &) = delete;

	// The transport and the mode of verification are the library's. A server that takes datagrams needs cookies.
	Error init_server(int p_transport, int p_authmode, const Ref<CryptoKeyMbedTLS> &p_pkey, const Ref<X509CertificateMbedTLS> &p_cert,
			const Ref<CookieContextMbedTLS> &p_cookies = nullptr);
	// Trusts the default certificates when there are no others. An empty name stands for none, unless it is to be verified.
	Error init_client(int p_transport, bool p_verify, const String &p_hostname, const Ref<X509CertificateMbedTLS> &p_ca_certs);
	// Null before it is set up.
	mbedtls_ssl_context *get_context();
	// Of what was decrypted and not taken yet.
	int get_available_bytes() const { return inited ? int(mbedtls_ssl_get_bytes_avail(&ssl)) : 0; }
	void clear();
	// For a server that takes datagrams: anybody may have sent them, in any name.
	bool is_stranger() const { return cookies.is_valid() && !is_address_proved; }

	// Whether a call of the library is to be made again once data can move.
	static bool is_blocked(int p_result) { return p_result == MBEDTLS_ERR_SSL_WANT_READ || p_result == MBEDTLS_ERR_SSL_WANT_WRITE; }
	static void print_tls_error(int p_result);
};
