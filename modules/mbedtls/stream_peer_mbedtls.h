// A TLS stream by means of Mbed TLS.
#pragma once

#include "core/network/stream_peer_ssl.h"
#include "modules/mbedtls/ssl_context_mbedtls.h"

class StreamPeerMbedTLS : public StreamPeerSSL {
	// Stays disconnected until another method changes it; `get_status()` hands out this stored
	// value.
	Status status = STATUS_DISCONNECTED;
	// A counted reference, so the stream beneath lives at least as long as this object holds it.
	Ref<StreamPeer> base;
	SSLContextMbedTLS tls;
	// Bytes that the library has encrypted and could not send. It must be offered them again, and says then that they are sent.
	int blocked_bytes = 0;

	// Static, as Mbed TLS calls back through plain C function pointers and passes its context
	// along as `void *`.
	static int _bio_send(void *p_peer, const unsigned char *p_data, size_t p_length);
	static int _bio_recv(void *p_peer, unsigned char *r_buffer, size_t p_length);

	Error _start_handshake(const Ref<StreamPeer> &p_base);
	Error _do_handshake();
	void _wait(int p_result) const;
	Error _fail_transfer(int p_result);
	Error _write(const uint8_t *p_data, int p_bytes, int &r_sent, bool p_block);
	Error _read(uint8_t *p_buffer, int p_bytes, int &r_received, bool p_block);

public:
	// Runs while `base` and `tls` still exist, since members are destroyed after the destructor's
	// body.
	~StreamPeerMbedTLS() override { disconnect_from_stream(); }

	Error put_data(const uint8_t *p_data, int p_bytes) override;
	Error put_partial_data(const uint8_t *p_data, int p_bytes, int &r_sent) override;
	Error get_data(uint8_t *p_buffer, int p_bytes) override;
	Error get_partial_data(uint8_t *p_buffer, int p_bytes, int &r_received) override;
	int get_available_bytes() const override;

	void poll() override;
	Error accept_stream(const Ref<StreamPeer> &p_base, const Ref<CryptoKey> &p_private_key, const Ref<X509Certificate> &p_certificate,
			const Ref<X509Certificate> &p_chain) override;
	Error connect_to_stream(const Ref<StreamPeer> &p_base, bool p_validate_certs, const String &p_for_hostname,
			const Ref<X509Certificate> &p_valid_certificate) override;
	// Does no work on the connection, so a caller sees a change only after some other call has
	// stored it.
	Status get_status() const override { return status; }
	void disconnect_from_stream() override;
};
