// Accepts DTLS connections by means of Mbed TLS.
#pragma once

#include "core/network/dtls_server.h"
#include "modules/mbedtls/packet_peer_mbed_dtls.h"

class DTLSServerMbedTLS : public DTLSServer {
	Ref<CryptoKey> key;
	Ref<X509Certificate> certificate;
	// Connections keep it alive.
	Ref<CookieContextMbedTLS> cookies = memnew(CookieContextMbedTLS);

public:
	~DTLSServerMbedTLS() override { stop(); }

	Error setup(const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_certificate, const Ref<X509Certificate> &p_chain) override;
	void stop() override { cookies->clear(); }
	Ref<PacketPeerDTLS> take_connection(const Ref<PacketPeerUDP> &p_udp_peer) override;
};
