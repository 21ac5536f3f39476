/*
 * Gives each new UDP peer a DTLS connection of its own, which shares the server's key, certificate
 * and cookies.
 */
#include "modules/mbedtls/dtls_server_mbedtls.h"

Error DTLSServerMbedTLS::setup(
		const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_certificate, const Ref<X509Certificate> &p_chain) {
	// The cookies refuse a second setup until `stop` has cleared them.
	FAIL_IF_V(cookies->setup() != OK, ERR_ALREADY_IN_USE);
	key = p_key;
	certificate = p_certificate;
	return OK;
}

Ref<PacketPeerDTLS> DTLSServerMbedTLS::take_connection(const Ref<PacketPeerUDP> &p_udp_peer) {
	Ref<PacketPeerMbedDTLS> out;
	out.instance();
	FAIL_IF_V(!p_udp_peer.is_valid(), out);
	// A failure shows only in the status of the connection that is returned.
	out->accept_peer(p_udp_peer, key, certificate, cookies);
	return out;
}
