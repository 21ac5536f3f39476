/*
 * Puts the Mbed TLS classes behind the engine's general ones by filling in their creation hooks,
 * and empties these hooks again at the end.
 */
#include "modules/mbedtls/register_types.h"

#include "modules/mbedtls/default_certificates.h"
#include "modules/mbedtls/dtls_server_mbedtls.h"
#include "modules/mbedtls/stream_peer_mbedtls.h"

#include <mbedtls/debug.h>

void register_mbedtls_types() {
	// Errors alone.
	mbedtls_debug_set_threshold(1);
	Crypto::_create = []() -> Crypto * { return memnew(CryptoMbedTLS); };
	// Only hands over the function: no certificates are loaded until somebody calls the hook with
	// a path.
	Crypto::_load_default_certificates = load_default_certificates;
	X509Certificate::_create = []() -> X509Certificate * { return memnew(X509CertificateMbedTLS); };
	CryptoKey::_create = []() -> CryptoKey * { return memnew(CryptoKeyMbedTLS); };
	StreamPeerSSL::_create = []() -> StreamPeerSSL * { return memnew(StreamPeerMbedTLS); };
	PacketPeerDTLS::_create = []() -> PacketPeerDTLS * { return memnew(PacketPeerMbedDTLS); };
	DTLSServer::_create = []() -> DTLSServer * { return memnew(DTLSServerMbedTLS); };
}

void unregister_mbedtls_types() {
	DTLSServer::_create = nullptr;
	PacketPeerDTLS::_create = nullptr;
	StreamPeerSSL::_create = nullptr;
	Crypto::_create = nullptr;
	Crypto::_load_default_certificates = nullptr;
	// The shared set is an object of this module's own class, so it is let go along with the hooks
	// that make such objects.
	free_default_certificates();
	CryptoKey::_create = nullptr;
	X509Certificate::_create = nullptr;
}
