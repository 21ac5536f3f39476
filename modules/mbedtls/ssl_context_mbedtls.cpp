#include "modules/mbedtls/ssl_context_mbedtls.h"

#include "core/text/print_string.h"
#include "modules/mbedtls/default_certificates.h"

// The text brings its own end of line.
static void tls_debug_print(void *, int p_level, const char *p_source, int p_line, const char *p_text) {
	const String text = String::utf8(p_text).trim_suffix("\n");
	// No errors: the other side has said goodbye, or the network has brought a datagram twice.
	const bool is_usual = text.find("returned " + itos(MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY) + " ") >= 0 ||
			text.find("replayed record") >= 0 || text.find("discarding unexpected record") >= 0;
	if (!is_usual) {
		print_line(String(p_source) + ":" + itos(p_line).pad_zeros(4) + ": " + text);
	}
}

void SSLContextMbedTLS::print_tls_error(int p_result) {
	print_line("mbedtls error: returned -0x" + String::num_int64(-p_result, 16) + "\n");
}

Error CookieContextMbedTLS::setup() {
	FAIL_IF_V(inited, ERR_ALREADY_IN_USE, "This cookie context is already in use");
	mbedtls_ssl_cookie_init(&cookie_ctx);
	inited = true;
	int ret = random.seed();
	if (ret != 0) {
		clear();
		FAIL_NOW_V(FAILED, "mbedtls_ctr_drbg_seed returned an error " + itos(ret));
	}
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
		inited = false;
	}
}

Error SSLContextMbedTLS::_setup(int p_endpoint, int p_transport, int p_authmode) {
	FAIL_IF_V(inited, ERR_ALREADY_IN_USE, "This SSL context is already active");
	mbedtls_ssl_init(&ssl);
	mbedtls_ssl_config_init(&conf);
	inited = true;
	int ret = random.seed();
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
	mbedtls_ssl_conf_rng(&conf, RandomMbedTLS::fill, &random);
	mbedtls_ssl_conf_dbg(&conf, tls_debug_print, nullptr);
	return OK;
}

Error SSLContextMbedTLS::_finish_setup() {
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
	const Error err = _setup(MBEDTLS_SSL_IS_SERVER, p_transport, p_authmode);
	FAIL_IF_V(err != OK, err);

	pkey = p_pkey;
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
	if (certs->cert.next) {
		mbedtls_ssl_conf_ca_chain(&conf, certs->cert.next, nullptr);
	}
	if (p_transport == MBEDTLS_SSL_TRANSPORT_DATAGRAM) {
		if (p_cookies.is_null() || !p_cookies->inited) {
			clear();
			FAIL_NOW_V(ERR_BUG);
		}
		cookies = p_cookies;
		mbedtls_ssl_conf_dtls_cookies(&conf, mbedtls_ssl_cookie_write, mbedtls_ssl_cookie_check, &cookies->cookie_ctx);
	}
	return _finish_setup();
}

Error SSLContextMbedTLS::init_client(
		int p_transport, bool p_verify, const String &p_hostname, const Ref<X509CertificateMbedTLS> &p_ca_certs) {
	Error err = _setup(MBEDTLS_SSL_IS_CLIENT, p_transport, p_verify ? MBEDTLS_SSL_VERIFY_REQUIRED : MBEDTLS_SSL_VERIFY_NONE);
	FAIL_IF_V(err != OK, err);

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
	inited = false;
}
