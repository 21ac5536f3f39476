// Makes encrypted connections of the peers that a `UDPServer` hands out. A module installs what makes the objects; without it
// `create` gives null.
//
//	while (udp_server->is_connection_available()) {
//		const Ref<PacketPeerDTLS> peer = dtls_server->take_connection(udp_server->take_connection());
//		if (peer->get_status() == PacketPeerDTLS::STATUS_HANDSHAKING) ... keep it and poll it ...
//	}
//
// A new client's first connection ends in STATUS_ERROR: it is asked to prove its address, and comes back as a new peer once the
// first one is dropped.
#pragma once

#include "core/network/packet_peer_dtls.h"

class DTLSServer : public Reference {
	OBJECT_CLASS(DTLSServer, Reference);

protected:
	static void _bind_methods();

public:
	static inline DTLSServer *(*_create)() = nullptr;
	static DTLSServer *create() { return _create ? _create() : nullptr; }

	// Connections show all that `p_certificate` holds; `p_chain` is not used.
	virtual Error setup(
			const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_certificate, const Ref<X509Certificate> &p_chain = nullptr) = 0;
	// Connections that were taken live on.
	virtual void stop() = 0;
	virtual Ref<PacketPeerDTLS> take_connection(const Ref<PacketPeerUDP> &p_udp_peer) = 0;
};
