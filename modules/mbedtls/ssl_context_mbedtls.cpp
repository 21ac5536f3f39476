/*
 * Prepares the library's context and configuration for one end of a connection and takes them down
 * again. A server or a client first passes through `_setup`, then adds certificates, key and
 * cookies, and `_finish_setup` binds the configuration to the context. Once the context is marked
 * as set up, a failing step ends in `clear`, which gives back what was taken so far. The library
 * calls back for cookies and messages with the context as first argument, and a cookie that passes
 * its check ends the silence kept about strangers.
 */
#include "modules/mbedtls/ssl_context_mbedtls.h"

#include "core/base/peer_reports.h"
#include "core/text/print_string.h"
#include "modules/mbedtls/default_certificates.h"

// The text brings its own end of line.
static void tls_debug_print(void *p_context, int p_level, const char *p_source, int p_line, const char *p_text) {
	int64_t left_out;
	// Before its address is proved, anybody could fill the log in a client's name, so nothing is
	// printed about it.
	if (static_cast<SSLContextMbedTLS *>(p_context)->is_stranger() || !PeerReports::may_tell(p_source, p_line, left_out)) {
		return;
	}
	const String text = String::utf8(p_text).trim_suffix("\n");
	// No errors: the other side has said goodbye, or the network has brought a datagram twice.
	const bool is_usual = text.find("returned " + itos(MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY) + " ") >= 0 ||
			text.find("replayed record") >= 0 || text.find("discarding unexpected record") >= 0;
	if (!is_usual) {
		// The line number gets at least four digits: 42 becomes 0042.
		print_line(String(p_source) + ":" + itos(p_line).pad_zeros(4) + ": " + text);
	}
}

void SSLContextMbedTLS::print_tls_error(int p_result) {
	int64_t left_out;
	if (PeerReports::may_tell(__FILE__, __LINE__, left_out)) {
		// The library's codes are negative and usually looked up in hexadecimal: -30848 is printed
		// as -0x7880.
		print_line("mbedtls error: returned -0x" + String::num_int64(-p_result, 16) + "\n");
	}
}

Error CookieContextMbedTLS::setup() {
	FAIL_IF_V(inited, ERR_ALREADY_IN_USE, "This cookie context is already in use");
	mbedtls_ssl_cookie_init(&cookie_ctx);
	// Set before the steps that can fail, since `clear` does nothing without it.
	inited = true;
	int ret = random.seed();
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ctr_drbg_seed returned an error " + itos(ret));
	}
	// The secret behind the cookies is drawn from the generator here, so the seeding has to come
	// first.
	ret = mbedtls_ssl_cookie_setup(&cookie_ctx, RandomMbedTLS::fill, &random);
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ssl_cookie_setup returned an error " + itos(ret));
	}
	return OK;
}

void CookieContextMbedTLS::clear() {
	if (inited) {
		mbedtls_ssl_cookie_free(&cookie_ctx);
		// The generator is left as it is: connections that began with these cookies hold a pointer
		// to it and may still draw from it.
		inited = false;
	}
}

int SSLContextMbedTLS::_write_cookie(void *p_context, uint8_t **r_position, uint8_t *p_end, const uint8_t *p_client, size_t p_size) {
	return mbedtls_ssl_cookie_write(&static_cast<SSLContextMbedTLS *>(p_context)->cookies->cookie_ctx, r_position, p_end, p_client, p_size);
}

int SSLContextMbedTLS::_check_cookie(
		void *p_context, const uint8_t *p_cookie, size_t p_cookie_size, const uint8_t *p_client, size_t p_size) {
	SSLContextMbedTLS *self = static_cast<SSLContextMbedTLS *>(p_context);
	const int ret = mbedtls_ssl_cookie_check(&self->cookies->cookie_ctx, p_cookie, p_cookie_size, p_client, p_size);
	// Once proved, an address stays proved: a later hello with a wrong cookie doesn't make the
	// client a stranger again.
	self->is_address_proved = self->is_address_proved || ret == 0;
	return ret;
}

// The configuration keeps the pointer `p_random`, so the generator must live as long as the
// context. Only the context's own is seeded here; the one that comes with cookies was seeded by
// their setup.
Error SSLContextMbedTLS::_setup(int p_endpoint, int p_transport, int p_authmode, RandomMbedTLS *p_random) {
	FAIL_IF_V(inited, ERR_ALREADY_IN_USE, "This SSL context is already active");
	mbedtls_ssl_init(&ssl);
	mbedtls_ssl_config_init(&conf);
	// Both records must be initialised by now, because `clear` frees the two together.
	inited = true;
	int ret = p_random == &random ? random.seed() : 0;
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ctr_drbg_seed returned an error " + itos(ret));
	}
	ret = mbedtls_ssl_config_defaults(&conf, p_endpoint, p_transport, MBEDTLS_SSL_PRESET_DEFAULT);
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ssl_config_defaults returned an error" + itos(ret));
	}
	mbedtls_ssl_conf_authmode(&conf, p_authmode);
	mbedtls_ssl_conf_rng(&conf, RandomMbedTLS::fill, p_random);
	mbedtls_ssl_conf_dbg(&conf, tls_debug_print, this);
	return OK;
}

Error SSLContextMbedTLS::_finish_setup() {
	// The context refers to `conf` from here on instead of copying it, so the configuration has to
	// be complete.
	const int ret = mbedtls_ssl_setup(&ssl, &conf);
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ssl_setup returned an error " + itos(ret));
	}
	return OK;
}

Error SSLContextMbedTLS::init_server(int p_transport, int p_authmode, const Ref<CryptoKeyMbedTLS> &p_pkey,
		const Ref<X509CertificateMbedTLS> &p_cert, const Ref<CookieContextMbedTLS> &p_cookies) {
	FAIL_IF_V(!p_pkey.is_valid(), ERR_INVALID_PARAMETER);
	FAIL_IF_V(!p_cert.is_valid(), ERR_INVALID_PARAMETER);
	// Cookies that aren't set up count as none: a stream then uses the context's own generator,
	// and datagrams are refused below.
	const bool has_cookies = p_cookies.is_valid() && p_cookies->inited;
	const Error err = _setup(MBEDTLS_SSL_IS_SERVER, p_transport, p_authmode, has_cookies ? &p_cookies->random : &random);
	FAIL_IF_V(err != OK, err);

	pkey = p_pkey;
	// Counted only after `_setup` has succeeded, so that each lock is matched by the one that
	// `clear` takes back.
	++pkey->locks;
	certs = p_cert;
	++certs->locks;
	// The library itself takes any key for any certificate.
	int ret = mbedtls_pk_check_pair(&certs->cert.pk, &pkey->pkey);
	if (ret == 0) {
		ret = mbedtls_ssl_conf_own_cert(&conf, &certs->cert, &pkey->pkey);
	}
	if (ret != 0) {
		clear();
		FAIL_NOW_V(ERR_INVALID_PARAMETER, "Invalid cert/key combination " + itos(ret));
	}
	// In a chain of A, B and C, A is the server's own certificate and the list of authorities
	// begins at B.
	if (certs->cert.next) {
		mbedtls_ssl_conf_ca_chain(&conf, certs->cert.next, nullptr);
	}
	if (p_transport == MBEDTLS_SSL_TRANSPORT_DATAGRAM) {
		if (!has_cookies) {
			clear();
			FAIL_NOW_V(ERR_BUG);
		}
		// Kept for datagrams alone. Holding them is what makes the other side a stranger until its
		// cookie is checked; over a stream nobody is one.
		cookies = p_cookies;
		mbedtls_ssl_conf_dtls_cookies(&conf, _write_cookie, _check_cookie, this);
	}
	return _finish_setup();
}

Error SSLContextMbedTLS::init_client(
		int p_transport, bool p_verify, const String &p_hostname, const Ref<X509CertificateMbedTLS> &p_ca_certs) {
	Error err = _setup(MBEDTLS_SSL_IS_CLIENT, p_transport, p_verify ? MBEDTLS_SSL_VERIFY_REQUIRED : MBEDTLS_SSL_VERIFY_NONE, &random);
	FAIL_IF_V(err != OK, err);

	// Given certificates replace the default ones and are not added to them.
	const Ref<X509CertificateMbedTLS> trusted = p_ca_certs.is_valid() ? p_ca_certs : get_default_certificates();
	if (trusted.is_null()) {
		clear();
		FAIL_NOW_V(ERR_UNCONFIGURED, "SSL module failed to initialize!");
	}
	if (p_ca_certs.is_valid()) {
		certs = p_ca_certs;
		++certs->locks;
	}
	mbedtls_ssl_conf_ca_chain(&conf, &trusted->cert, nullptr);
	err = _finish_setup();
	// Servers may refuse an empty name. To verify none at all, though, would be to trust every certificate.
	if (err == OK && (p_verify || !p_hostname.empty())) {
		const int ret = mbedtls_ssl_set_hostname(&ssl, p_hostname.utf8().get_data());
		if (ret != 0) {
			clear();
			FAIL_NOW_V(ERR_INVALID_PARAMETER, "Invalid host name " + itos(ret));
		}
	}
	return err;
}

mbedtls_ssl_context *SSLContextMbedTLS::get_context() {
	FAIL_IF_V(!inited, nullptr);
	return &ssl;
}

void SSLContextMbedTLS::clear() {
	if (!inited) {
		return;
	}
	// The context points to the configuration, and that to the certificates, the key and the
	// cookies. Each is freed before what it points to, as the references below may be the last
	// ones.
	mbedtls_ssl_free(&ssl);
	mbedtls_ssl_config_free(&conf);
	if (certs.is_valid()) {
		--certs->locks;
		certs.unref();
	}
	if (pkey.is_valid()) {
		--pkey->locks;
		pkey.unref();
	}
	cookies.unref();
	is_address_proved = false;
	inited = false;
}
