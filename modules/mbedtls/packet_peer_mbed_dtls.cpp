#include "modules/mbedtls/packet_peer_mbed_dtls.h"

int PacketPeerMbedDTLS::_bio_send(void *p_peer, const unsigned char *p_data, size_t p_length) {
	const Error err = static_cast<PacketPeerMbedDTLS *>(p_peer)->base->put_packet(p_data, int(p_length));
	if (err == ERR_BUSY) {
		return MBEDTLS_ERR_SSL_WANT_WRITE;
	}
	FAIL_IF_V(err != OK, MBEDTLS_ERR_SSL_INTERNAL_ERROR);
	return int(p_length);
}

// Clients who wait for long say hello again, which may arrive after all the rest. The library would take that for a client that begins
// anew, and forget the connection.
bool PacketPeerMbedDTLS::_is_late_hello(const uint8_t *p_datagram, int p_size) {
	// Of the record that the datagram begins with, and of the message in it.
	constexpr int EPOCH_OFFSET = 3;
	constexpr int MESSAGE_OFFSET = 13;
	constexpr int RANDOM_OFFSET = 27;
	if (p_size < RANDOM_OFFSET + HELLO_RANDOM_SIZE || p_datagram[0] != MBEDTLS_SSL_MSG_HANDSHAKE || p_datagram[EPOCH_OFFSET] != 0 ||
			p_datagram[EPOCH_OFFSET + 1] != 0 || p_datagram[MESSAGE_OFFSET] != MBEDTLS_SSL_HS_CLIENT_HELLO) {
		return false;
	}
	if (status == STATUS_CONNECTED) {
		return memcmp(p_datagram + RANDOM_OFFSET, hello_random, HELLO_RANDOM_SIZE) == 0;
	}
	memcpy(hello_random, p_datagram + RANDOM_OFFSET, HELLO_RANDOM_SIZE);
	return false;
}

int PacketPeerMbedDTLS::_bio_recv(void *p_peer, unsigned char *r_buffer, size_t p_length) {
	PacketPeerMbedDTLS *peer = static_cast<PacketPeerMbedDTLS *>(p_peer);
	PacketPeerUDP *udp = peer->base.ptr();
	int count;
	while ((count = udp->get_available_packet_count()) > 0) {
		const uint8_t *datagram = nullptr;
		int size = 0;
		if (udp->get_packet(&datagram, size) != OK) {
			return MBEDTLS_ERR_SSL_INTERNAL_ERROR;
		}
		// Anybody can send an empty datagram, which the library would take for the end of the connection. Those that don't fit hold
		// no records either.
		if (size > 0 && size_t(size) <= p_length && !peer->_is_late_hello(datagram, size)) {
			memcpy(r_buffer, datagram, size);
			return size;
		}
	}
	FAIL_IF_V(count < 0, MBEDTLS_ERR_SSL_INTERNAL_ERROR);
	return MBEDTLS_ERR_SSL_WANT_READ;
}

void PacketPeerMbedDTLS::_cleanup() {
	tls.clear();
	base.unref();
	status = STATUS_DISCONNECTED;
}

Error PacketPeerMbedDTLS::_start_handshake(const Ref<PacketPeerUDP> &p_base) {
	base = p_base;
	mbedtls_ssl_set_bio(tls.get_context(), this, _bio_send, _bio_recv, nullptr);
	mbedtls_ssl_set_timer_cb(tls.get_context(), &timer, mbedtls_timing_set_delay, mbedtls_timing_get_delay);
	status = STATUS_HANDSHAKING;
	return _do_handshake();
}

Error PacketPeerMbedDTLS::_do_handshake() {
	const int ret = mbedtls_ssl_handshake(tls.get_context());
	if (ret == 0) {
		status = STATUS_CONNECTED;
		return OK;
	}
	if (SSLContextMbedTLS::is_blocked(ret)) {
		return OK;
	}
	// A new client has been asked to come back with its cookie.
	if (ret != MBEDTLS_ERR_SSL_HELLO_VERIFY_REQUIRED && !tls.is_stranger()) {
		PRINT_ERROR("TLS handshake error: " + itos(ret));
		SSLContextMbedTLS::print_tls_error(ret);
	}
	_cleanup();
	status = STATUS_ERROR;
	return FAILED;
}

Error PacketPeerMbedDTLS::connect_to_peer(const Ref<PacketPeerUDP> &p_base, bool p_validate_certs, const String &p_for_hostname,
		const Ref<X509Certificate> &p_valid_certificate) {
	FAIL_IF_V(!p_base.is_valid() || !p_base->is_connected_to_host(), ERR_INVALID_PARAMETER);
	Error err = tls.init_client(MBEDTLS_SSL_TRANSPORT_DATAGRAM, p_validate_certs, p_for_hostname, p_valid_certificate);
	FAIL_IF_V(err != OK, err);
	err = _start_handshake(p_base);
	if (err != OK) {
		status = STATUS_ERROR_HOSTNAME_MISMATCH;
	}
	return err;
}

Error PacketPeerMbedDTLS::accept_peer(const Ref<PacketPeerUDP> &p_base, const Ref<CryptoKey> &p_key,
		const Ref<X509Certificate> &p_certificate, const Ref<CookieContextMbedTLS> &p_cookies) {
	const Error err = tls.init_server(MBEDTLS_SSL_TRANSPORT_DATAGRAM, MBEDTLS_SSL_VERIFY_NONE, p_key, p_certificate, p_cookies);
	FAIL_IF_V(err != OK, err);
	p_base->set_blocking_mode(false);

	// What the cookie proves: the client's address.
	uint8_t client[18];
	const uint16_t port = uint16_t(p_base->get_packet_port());
	memcpy(client, p_base->get_packet_address().get_ipv6(), 16);
	memcpy(client + 16, &port, sizeof(port));
	if (mbedtls_ssl_set_client_transport_id(tls.get_context(), client, sizeof(client)) != 0) {
		_cleanup();
		FAIL_NOW_V(FAILED, "Error setting DTLS client cookie");
	}
	const bool has_come = p_base->get_available_packet_count() > 0;
	const Error handshake = _start_handshake(p_base);
	// Whoever sends anything but a hello would keep the server waiting.
	if (handshake == OK && has_come && tls.is_stranger()) {
		_cleanup();
		status = STATUS_ERROR;
		return FAILED;
	}
	return handshake;
}

void PacketPeerMbedDTLS::poll() {
	if (status == STATUS_HANDSHAKING) {
		_do_handshake();
	} else if (status == STATUS_CONNECTED) {
		FAIL_IF(!base.is_valid());
		// Takes a packet in and leaves it to be read.
		const int ret = mbedtls_ssl_read(tls.get_context(), nullptr, 0);
		if (ret < 0 && !SSLContextMbedTLS::is_blocked(ret)) {
			_fail_transfer(ret);
		}
	}
}

void PacketPeerMbedDTLS::_fail_transfer(int p_result) {
	if (p_result == MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY) {
		disconnect_from_peer();
		return;
	}
	_cleanup();
	status = STATUS_ERROR;
	SSLContextMbedTLS::print_tls_error(p_result);
}

Error PacketPeerMbedDTLS::get_packet(const uint8_t **r_buffer, int &r_buffer_size) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	*r_buffer = packet_buffer;
	r_buffer_size = 0;
	const int ret = mbedtls_ssl_read(tls.get_context(), packet_buffer, PACKET_BUFFER_SIZE);
	if (ret >= 0) {
		r_buffer_size = ret;
	} else if (!SSLContextMbedTLS::is_blocked(ret)) {
		_fail_transfer(ret);
		return ERR_CONNECTION_ERROR;
	}
	return OK;
}

Error PacketPeerMbedDTLS::put_packet(const uint8_t *p_buffer, int p_buffer_size) {
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_UNCONFIGURED);
	if (p_buffer_size == 0) {
		return OK;
	}
	const int ret = mbedtls_ssl_write(tls.get_context(), p_buffer, p_buffer_size);
	// Without room a packet is lost, as on the way.
	if (ret > 0 || SSLContextMbedTLS::is_blocked(ret)) {
		return OK;
	}
	SSLContextMbedTLS::print_tls_error(ret);
	_cleanup();
	return ERR_CONNECTION_ERROR;
}

int PacketPeerMbedDTLS::get_available_packet_count() const {
	FAIL_IF_V(status != STATUS_CONNECTED, 0);
	return tls.get_available_bytes() > 0 ? 1 : 0;
}

void PacketPeerMbedDTLS::disconnect_from_peer() {
	if (status == STATUS_CONNECTED) {
		while (mbedtls_ssl_close_notify(tls.get_context()) == MBEDTLS_ERR_SSL_WANT_WRITE) {
		}
	}
	if (status == STATUS_CONNECTED || status == STATUS_HANDSHAKING) {
		_cleanup();
	}
}
