// An encrypted connection for datagrams (DTLS) over a `PacketPeerUDP` that deals with one other side. Each packet is one datagram. A
// module installs what makes the objects; without it `create` gives null.
//
// Nothing waits: the handshake, and the loss of its datagrams, are dealt with in `poll`.
#pragma once

#include "core/crypto/crypto.h"
#include "core/network/packet_peer_udp.h"

class PacketPeerDTLS : public PacketPeer {
	OBJECT_CLASS(PacketPeerDTLS, PacketPeer);

protected:
	static void _bind_methods();

public:
	enum Status : int {
		STATUS_DISCONNECTED,
		STATUS_HANDSHAKING,
		STATUS_CONNECTED,
		STATUS_ERROR,
		// Any failure of the handshake that `connect_to_peer` itself has seen.
		STATUS_ERROR_HOSTNAME_MISMATCH,
	};

	static inline PacketPeerDTLS *(*_create)() = nullptr;
	static PacketPeerDTLS *create() { return _create ? _create() : nullptr; }

	virtual void poll() = 0;
	// To validate is to ask for a certificate in the name of `p_for_hostname` that `p_valid_certificate` vouches for, or one of the
	// default certificates when that is null.
	virtual Error connect_to_peer(const Ref<PacketPeerUDP> &p_base, bool p_validate_certs = true, const String &p_for_hostname = "",
			const Ref<X509Certificate> &p_valid_certificate = nullptr) = 0;
	virtual void disconnect_from_peer() = 0;
	virtual Status get_status() const = 0;
};
