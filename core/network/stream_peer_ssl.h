// An encrypted stream (TLS) over another one, as a rule a connected `StreamPeerTCP`. A module installs what makes the objects; without
// it `create` gives null.
//
// The handshake waits for the other side, or with `blocking_handshake` off goes on in `poll`. Data moves while the status is
// STATUS_CONNECTED; after a failure or the end of the connection the object may connect anew.
#pragma once

#include "core/crypto/crypto.h"
#include "core/network/stream_peer.h"

class StreamPeerSSL : public StreamPeer {
	OBJECT_CLASS(StreamPeerSSL, StreamPeer);

protected:
	bool blocking_handshake = true;

	static void _bind_methods();

public:
	enum Status : int {
		STATUS_DISCONNECTED,
		STATUS_HANDSHAKING,
		STATUS_CONNECTED,
		STATUS_ERROR,
		// Any failure of the handshake that `connect_to_stream` itself has seen.
		STATUS_ERROR_HOSTNAME_MISMATCH,
	};

	static inline StreamPeerSSL *(*_create)() = nullptr;
	static StreamPeerSSL *create() { return _create ? _create() : nullptr; }

	virtual void poll() = 0;
	// As a server, which shows all that `p_certificate` holds; `p_chain` is not used. Without blocking the status is
	// STATUS_CONNECTED before the handshake has ended, and reading goes on with it.
	virtual Error accept_stream(const Ref<StreamPeer> &p_base, const Ref<CryptoKey> &p_private_key,
			const Ref<X509Certificate> &p_certificate, const Ref<X509Certificate> &p_chain = nullptr) = 0;
	// As a client. To validate is to ask for a certificate in the name of `p_for_hostname` that `p_valid_certificate` vouches for, or
	// one of the default certificates when that is null.
	virtual Error connect_to_stream(const Ref<StreamPeer> &p_base, bool p_validate_certs = false, const String &p_for_hostname = "",
			const Ref<X509Certificate> &p_valid_certificate = nullptr) = 0;
	virtual Status get_status() const = 0;
	virtual void disconnect_from_stream() = 0;

	void set_blocking_handshake_enabled(bool p_enabled) { blocking_handshake = p_enabled; }
	bool is_blocking_handshake_enabled() const { return blocking_handshake; }
};
