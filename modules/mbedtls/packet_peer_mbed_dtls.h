// A DTLS connection by means of Mbed TLS.
#pragma once

#include "core/network/packet_peer_dtls.h"
#include "modules/mbedtls/ssl_context_mbedtls.h"

#include <mbedtls/timing.h>

class PacketPeerMbedDTLS : public PacketPeerDTLS {
	static constexpr int PACKET_BUFFER_SIZE = 65536;
	static constexpr int MAX_PACKET_SIZE = 488;

	// The packet that was taken last.
	uint8_t packet_buffer[PACKET_BUFFER_SIZE];
	Status status = STATUS_DISCONNECTED;
	Ref<PacketPeerUDP> base;
	SSLContextMbedTLS tls;
	// When datagrams of the handshake are sent again.
	mbedtls_timing_delay_context timer;
	// From the hello of a server's client, which tells it from others of the same address.
	static constexpr int HELLO_RANDOM_SIZE = 32;
	uint8_t hello_random[HELLO_RANDOM_SIZE] = {};

	static int _bio_send(void *p_peer, const unsigned char *p_data, size_t p_length);
	static int _bio_recv(void *p_peer, unsigned char *r_buffer, size_t p_length);

	bool _is_late_hello(const uint8_t *p_datagram, int p_size);
	void _cleanup();
	Error _start_handshake(const Ref<PacketPeerUDP> &p_base);
	Error _do_handshake();
	void _fail_transfer(int p_result);

public:
	~PacketPeerMbedDTLS() override { disconnect_from_peer(); }

	int get_available_packet_count() const override;
	Error get_packet(const uint8_t **r_buffer, int &r_buffer_size) override;
	Error put_packet(const uint8_t *p_buffer, int p_buffer_size) override;
	int get_max_packet_size() const override { return MAX_PACKET_SIZE; }

	void poll() override;
	Error connect_to_peer(const Ref<PacketPeerUDP> &p_base, bool p_validate_certs, const String &p_for_hostname,
			const Ref<X509Certificate> &p_valid_certificate) override;
	// As the server that made these cookies.
	Error accept_peer(const Ref<PacketPeerUDP> &p_base, const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_certificate,
			const Ref<CookieContextMbedTLS> &p_cookies);
	void disconnect_from_peer() override;
	Status get_status() const override { return status; }
};
