/*
 * Carries a stream of bytes through TLS over another stream. Connecting or accepting sets up the
 * context and starts a handshake, which either blocks or is carried on by `poll`. The library
 * moves encrypted bytes through two static callbacks, which report an idle stream below as a
 * reason to try again later. The transfer methods share one loop for each direction, which goes on
 * until all is done or stops after one attempt. Fatal results lead to `disconnect_from_stream`,
 * which frees the context and lets go of the stream below.
 */
#include "modules/mbedtls/stream_peer_mbedtls.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/network/stream_peer_tcp.h"

int StreamPeerMbedTLS::_bio_send(void *p_peer, const unsigned char *p_data, size_t p_length) {
	int sent = 0;
	if (static_cast<StreamPeerMbedTLS *>(p_peer)->base->put_partial_data(p_data, int(p_length), sent) != OK) {
		return MBEDTLS_ERR_SSL_INTERNAL_ERROR;
	}
	return sent > 0 ? sent : MBEDTLS_ERR_SSL_WANT_WRITE;
}

int StreamPeerMbedTLS::_bio_recv(void *p_peer, unsigned char *r_buffer, size_t p_length) {
	int received = 0;
	if (static_cast<StreamPeerMbedTLS *>(p_peer)->base->get_partial_data(r_buffer, int(p_length), received) != OK) {
		return MBEDTLS_ERR_SSL_INTERNAL_ERROR;
	}
	// Zero must not be passed on: the library would take it for the end of the connection.
	return received > 0 ? received : MBEDTLS_ERR_SSL_WANT_READ;
}

// Until the stream below can go on, or for a moment: the owner of that stream may have closed it, or given up connecting.
void StreamPeerMbedTLS::_wait(int p_result) const {
	const StreamPeerTCP *tcp = Object::cast_to<StreamPeerTCP>(base.ptr());
	if (tcp && tcp->is_connected_to_host()) {
		// Waits for the direction that the library asked for, which needn't be that of the caller:
		// a read may have to send first.
		tcp->wait(p_result == MBEDTLS_ERR_SSL_WANT_WRITE ? NetSocket::POLL_TYPE_OUT : NetSocket::POLL_TYPE_IN, 1);
	} else if (!tcp) {
		// Other streams offer nothing to wait on, so a millisecond's sleep keeps the caller's loop
		// from spinning. A TCP stream that isn't connected gets no pause at all.
		OS::get_singleton()->delay_usec(1000);
	}
}

Error StreamPeerMbedTLS::_start_handshake(const Ref<StreamPeer> &p_base) {
	// The handshake below may send at once, and the callbacks reach the stream through `base`, so
	// this comes first. The context must have been set up already.
	base = p_base;
	// What was blocked on an earlier connection must not limit the first write on this one.
	blocked_bytes = 0;
	mbedtls_ssl_set_bio(tls.get_context(), this, _bio_send, _bio_recv, nullptr);
	status = STATUS_HANDSHAKING;
	return _do_handshake();
}

Error StreamPeerMbedTLS::_do_handshake() {
	const auto fail = [this]() {
		// The order matters: disconnecting works only while the status is still handshaking or
		// connected, and it leaves the status as disconnected, which the error then replaces.
		disconnect_from_stream();
		status = STATUS_ERROR;
		return FAILED;
	};
	const uint64_t patience = global_def("network/limits/tcp/connect_timeout_seconds", 30);
	// Counted anew from each call, and looked at only when the handshake blocks. The default of 30
	// seconds gives 30000 milliseconds.
	const uint64_t deadline = OS::get_singleton()->get_ticks_msec() + patience * 1000;
	// Nothing comes into a buffer while its owner waits here.
	const bool can_wait = !Object::cast_to<StreamPeerBuffer>(base.ptr());
	int ret;
	while ((ret = mbedtls_ssl_handshake(tls.get_context())) != 0) {
		if (!SSLContextMbedTLS::is_blocked(ret)) {
			PRINT_ERROR("TLS handshake error: " + itos(ret));
			SSLContextMbedTLS::print_tls_error(ret);
			return fail();
		}
		// Here OK means no more than that nothing has failed: the status stays at handshaking, and
		// `poll` comes back to go on.
		if (!blocking_handshake) {
			return OK;
		}
		if (!can_wait || OS::get_singleton()->get_ticks_msec() > deadline) {
			PRINT_ERROR("TLS handshake error: the other side doesn't answer.");
			return fail();
		}
		_wait(ret);
	}
	status = STATUS_CONNECTED;
	return OK;
}

Error StreamPeerMbedTLS::connect_to_stream(const Ref<StreamPeer> &p_base, bool p_validate_certs, const String &p_for_hostname,
		const Ref<X509Certificate> &p_valid_certificate) {
	FAIL_IF_V(p_base.is_null(), ERR_INVALID_PARAMETER);
	Error err = tls.init_client(MBEDTLS_SSL_TRANSPORT_STREAM, p_validate_certs, p_for_hostname, p_valid_certificate);
	FAIL_IF_V(err != OK, err);
	err = _start_handshake(p_base);
	if (err != OK) {
		status = STATUS_ERROR_HOSTNAME_MISMATCH;
	}
	return err;
}

Error StreamPeerMbedTLS::accept_stream(const Ref<StreamPeer> &p_base, const Ref<CryptoKey> &p_private_key,
		const Ref<X509Certificate> &p_certificate, const Ref<X509Certificate> &p_chain) {
	FAIL_IF_V(p_base.is_null(), ERR_INVALID_PARAMETER);
	// The server asks its clients for no certificate.
	Error err = tls.init_server(MBEDTLS_SSL_TRANSPORT_STREAM, MBEDTLS_SSL_VERIFY_NONE, p_private_key, p_certificate);
	FAIL_IF_V(err != OK, err);
	err = _start_handshake(p_base);
	if (err == OK) {
		status = STATUS_CONNECTED;
	}
	return err;
}

void StreamPeerMbedTLS::poll() {
	FAIL_IF(status != STATUS_CONNECTED && status != STATUS_HANDSHAKING);
	FAIL_IF(!base.is_valid());
	if (status == STATUS_HANDSHAKING) {
		_do_handshake();
		// The handshake may just have failed and let go of `base`, so nothing below may run in the
		// same call.
		return;
	}
	// Takes a record in and leaves its bytes to be read.
	const int ret = mbedtls_ssl_read(tls.get_context(), nullptr, 0);
	if (ret < 0 && !SSLContextMbedTLS::is_blocked(ret)) {
		_fail_transfer(ret);
		return;
	}
	// What came before the end is still to be read.
	StreamPeerTCP *tcp = Object::cast_to<StreamPeerTCP>(base.ptr());
	if (tcp && tcp->get_status() != StreamPeerTCP::STATUS_CONNECTED && tls.get_available_bytes() == 0) {
		disconnect_from_stream();
	}
}

Error StreamPeerMbedTLS::_fail_transfer(int p_result) {
	const bool is_end = p_result == MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY;
	if (!is_end) {
		SSLContextMbedTLS::print_tls_error(p_result);
	}
	disconnect_from_stream();
	// A goodbye from the other side is an orderly end and gets its own code, without a message.
	// Either way the connection is already gone when the caller sees the result.
	return is_end ? ERR_FILE_EOF : ERR_CONNECTION_ERROR;
}

Error StreamPeerMbedTLS::_write(const uint8_t *p_data, int p_bytes, int &r_sent, bool p_block) {
	r_sent = 0;
	while (r_sent < p_bytes) {
		// More than the last time would count as sent with it.
		const int offered = blocked_bytes > 0 ? MIN(blocked_bytes, p_bytes - r_sent) : p_bytes - r_sent;
		const int ret = mbedtls_ssl_write(tls.get_context(), p_data + r_sent, offered);
		// The library has already made a record of the blocked bytes and finishes that one at the
		// next call, so the caller must offer the same bytes again. If 1000 were blocked and 1500
		// come next, 1000 are offered first, and the other 500 only after those have gone.
		blocked_bytes = SSLContextMbedTLS::is_blocked(ret) ? offered : 0;
		if (ret > 0) {
			r_sent += ret;
		} else if (!SSLContextMbedTLS::is_blocked(ret)) {
			// Bytes that went out before the failure stay counted in `r_sent`.
			return _fail_transfer(ret);
		}
		if (!p_block) {
			break;
		}
		if (ret < 0) {
			_wait(ret);
		}
	}
	return OK;
}

Error StreamPeerMbedTLS::_read(uint8_t *p_buffer, int p_bytes, int &r_received, bool p_block) {
	r_received = 0;
	while (r_received < p_bytes) {
		const int ret = mbedtls_ssl_read(tls.get_context(), p_buffer + r_received, p_bytes - r_received);
		// One call gives at most the rest of one record. Of two records of 60 bytes, a blocking
		// read of 100 takes 60 and then 40, and 20 stay for the next read.
		if (ret >= 0) {
			r_received += ret;
		} else if (!SSLContextMbedTLS::is_blocked(ret)) {
			return _fail_transfer(ret);
		}
		// A single attempt, so OK may come with nothing received.
		if (!p_block) {
			break;
		}
		if (ret < 0) {
			_wait(ret);
		}
	}
	return OK;
}

Error StreamPeerMbedTLS::put_data(const uint8_t *p_data, int p_bytes) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	int sent;
	// Unlike the handshake, this has no deadline: it returns when all is sent or the connection
	// fails.
	return _write(p_data, p_bytes, sent, true);
}

Error StreamPeerMbedTLS::put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	return _write(p_data, p_bytes, r_sent, false);
}

Error StreamPeerMbedTLS::get_data(uint8_t *p_buffer, int p_bytes) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	int received;
	return _read(p_buffer, p_bytes, received, true);
}

Error StreamPeerMbedTLS::get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	return _read(p_buffer, p_bytes, r_received, false);
}

int StreamPeerMbedTLS::get_available_bytes() const {
	FAIL_IF_V(status != STATUS_CONNECTED, 0);
	// Counts decrypted bytes alone. What still lies in the stream below shows up after `poll` or a
	// read has taken its record in.
	return tls.get_available_bytes();
}

void StreamPeerMbedTLS::disconnect_from_stream() {
	// Makes repeated calls harmless and leaves an error status as it is.
	if (status != STATUS_CONNECTED && status != STATUS_HANDSHAKING) {
		return;
	}
	StreamPeerTCP *tcp = Object::cast_to<StreamPeerTCP>(base.ptr());
	if (tcp && tcp->get_status() == StreamPeerTCP::STATUS_CONNECTED) {
		// Must come before the context is freed. It is tried once, without waiting for room, so
		// the other side may not get the goodbye.
		mbedtls_ssl_close_notify(tls.get_context());
	}
	tls.clear();
	base.unref();
	status = STATUS_DISCONNECTED;
}
