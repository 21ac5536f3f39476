// Settings, questions about peers, and what scripts see.
#include "core/object/class_db.h"
#include "modules/enet/networked_multiplayer_enet.h"

// The two getters below report this and return false or 0 instead of a stored value that means
// nothing without a connection.
static constexpr const char *INACTIVE = "The multiplayer instance isn't currently active.";

// A client and an inactive instance both get false, the latter with an error, so false alone
// doesn't prove that this is a client.
bool NetworkedMultiplayerENet::is_server() const {
	FAIL_IF_V(!active, false, INACTIVE);
	return server;
}

int NetworkedMultiplayerENet::get_unique_id() const {
	FAIL_IF_V(!active, 0, INACTIVE);
	return unique_id;
}

// The flag is kept in any state, but the host is told only while active. Before that, the call
// changes nothing but refuse_connections.
void NetworkedMultiplayerENet::set_refuse_new_connections(bool p_enable) {
	refuse_connections = p_enable;
	if (active) {
		ENetSockets::refuse_new_connections(host, p_enable);
	}
}

IP_Address NetworkedMultiplayerENet::get_peer_address(int p_peer_id) const {
	// What find returns is dereferenced at once below, so the ID has to be known to be in peer_map
	// first. The entry may still hold a null pointer, hence the second test before the address is
	// read.
	FAIL_IF_V(!peer_map.has(p_peer_id), IP_Address(), vformat("Peer ID %d not found in the list of peers.", p_peer_id));
	// A client gets past this only with ID 1. Asked about peer 7 it fails here, even if peer_map
	// has an entry for 7.
	FAIL_IF_V(!is_server() && p_peer_id != 1, IP_Address(),
			"Can't get the address of peers other than the server (ID -1) when acting as a client.");
	const ENetPeer *peer = peer_map.find(p_peer_id)->value();
	FAIL_IF_V(!peer, IP_Address(), vformat("Peer ID %d found in the list of peers, but is null.", p_peer_id));
	return ENetSockets::get_ip(host, peer->address);
}

// Makes the same checks in the same order as get_peer_address; a failure gives port 0. The port is
// read straight from the ENet peer.
int NetworkedMultiplayerENet::get_peer_port(int p_peer_id) const {
	FAIL_IF_V(!peer_map.has(p_peer_id), 0, vformat("Peer ID %d not found in the list of peers.", p_peer_id));
	FAIL_IF_V(!is_server() && p_peer_id != 1, 0, "Can't get the address of peers other than the server (ID -1) when acting as a client.");
	const ENetPeer *peer = peer_map.find(p_peer_id)->value();
	FAIL_IF_V(!peer, 0, vformat("Peer ID %d found in the list of peers, but is null.", p_peer_id));
	return peer->address.port;
}

void NetworkedMultiplayerENet::set_peer_timeout(int p_peer_id, int p_timeout_limit, int p_timeout_min, int p_timeout_max) {
	FAIL_IF(!peer_map.has(p_peer_id), vformat("Peer ID %d not found in the list of peers.", p_peer_id));
	FAIL_IF(!is_server() && p_peer_id != 1, "Can't change the timeout of peers other then the server when acting as a client.");
	ENetPeer *peer = peer_map.find(p_peer_id)->value();
	FAIL_IF(!peer, vformat("Peer ID %d found in the list of peers, but is null.", p_peer_id));
	// Equal values pass: 32, 5000, 30000 is accepted, while 6000, 5000, 30000 fails because the
	// limit exceeds the minimum. Three zeros pass too, and ENet then takes its own defaults.
	FAIL_IF(p_timeout_limit > p_timeout_min || p_timeout_min > p_timeout_max,
			"Timeout limit must be less than minimum timeout, which itself must be less then maximum timeout");
	enet_peer_timeout(peer, p_timeout_limit, p_timeout_min, p_timeout_max);
}

void NetworkedMultiplayerENet::set_bind_ip(const IP_Address &p_ip) {
	// The wildcard has a test of its own, so it's accepted even where is_valid says no. Only the
	// value is stored; a running host isn't touched here.
	FAIL_IF(!p_ip.is_valid() && !p_ip.is_wildcard(), vformat("Invalid bind IP address: %s", String(p_ip)));
	bind_ip = p_ip;
}

// This and the next three setters work only while inactive. A refused call leaves the old value in
// place.
void NetworkedMultiplayerENet::set_dtls_enabled(bool p_enabled) {
	FAIL_IF(active);
	dtls_enabled = p_enabled;
}

void NetworkedMultiplayerENet::set_dtls_verify_enabled(bool p_enabled) {
	FAIL_IF(active);
	dtls_verify = p_enabled;
}

void NetworkedMultiplayerENet::set_dtls_key(const Ref<CryptoKey> &p_key) {
	FAIL_IF(active);
	dtls_key = p_key;
}

void NetworkedMultiplayerENet::set_dtls_certificate(const Ref<X509Certificate> &p_cert) {
	FAIL_IF(active);
	dtls_cert = p_cert;
}

void NetworkedMultiplayerENet::set_server_relay_enabled(bool p_enabled) {
	FAIL_IF(active, "Server relaying can't be toggled while the multiplayer instance is active.");
	server_relay = p_enabled;
}

void NetworkedMultiplayerENet::set_channel_count(int p_channel) {
	FAIL_IF(active, "The channel count can't be set while the multiplayer instance is active.");
	// The count includes the reserved channels, so SYSCH_MAX is the least and ENet's protocol
	// limit the most, both allowed.
	FAIL_IF(p_channel < SYSCH_MAX,
			vformat("The channel count must be greater than or equal to %d to account for reserved channels (got %d).", int(SYSCH_MAX),
					p_channel));
	FAIL_IF(p_channel > ENET_PROTOCOL_MAXIMUM_CHANNEL_COUNT);
	channel_count = p_channel;
}

void NetworkedMultiplayerENet::set_transfer_channel(int p_channel) {
	// The range hangs on the present channel_count, so a larger count must be set before a channel
	// that needs it. With a count of 5, -1 to 4 pass this check and 5 is refused.
	FAIL_IF(p_channel < -1 || p_channel >= channel_count,
			vformat("The transfer channel must be set between 0 and %d, inclusive (got %d).", channel_count - 1, p_channel));
	FAIL_IF(p_channel == SYSCH_CONFIG, vformat("The channel %d is reserved.", int(SYSCH_CONFIG)));
	transfer_channel = p_channel;
}

void NetworkedMultiplayerENet::_bind_methods() {
	using Peer = NetworkedMultiplayerENet;
	// The method's name comes first, then its arguments. The values behind the function pointer
	// are defaults for the last arguments: here max_clients is 32 and both bandwidths are 0, while
	// port must be given.
	ClassDB::bind_method({ "create_server", "port", "max_clients", "in_bandwidth", "out_bandwidth" }, &Peer::create_server, 32, 0, 0);
	ClassDB::bind_method(
			{ "create_client", "address", "port", "in_bandwidth", "out_bandwidth", "client_port" }, &Peer::create_client, 0, 0, 0);
	ClassDB::bind_method({ "close_connection", "wait_usec" }, &Peer::close_connection, 100);
	ClassDB::bind_method({ "disconnect_peer", "id", "now" }, &Peer::disconnect_peer, false);
	ClassDB::bind_method({ "set_compression_mode", "mode" }, &Peer::set_compression_mode);
	ClassDB::bind_method({ "get_compression_mode" }, &Peer::get_compression_mode);
	ClassDB::bind_method({ "set_bind_ip", "ip" }, &Peer::_set_bind_ip);
	ClassDB::bind_method({ "set_dtls_enabled", "enabled" }, &Peer::set_dtls_enabled);
	ClassDB::bind_method({ "is_dtls_enabled" }, &Peer::is_dtls_enabled);
	ClassDB::bind_method({ "set_dtls_key", "key" }, &Peer::set_dtls_key);
	ClassDB::bind_method({ "set_dtls_certificate", "certificate" }, &Peer::set_dtls_certificate);
	ClassDB::bind_method({ "set_dtls_verify_enabled", "enabled" }, &Peer::set_dtls_verify_enabled);
	ClassDB::bind_method({ "is_dtls_verify_enabled" }, &Peer::is_dtls_verify_enabled);
	ClassDB::bind_method({ "get_peer_address", "id" }, &Peer::_get_peer_address);
	ClassDB::bind_method({ "get_peer_port", "id" }, &Peer::get_peer_port);
	ClassDB::bind_method({ "set_peer_timeout", "id", "timeout_limit", "timeout_min", "timeout_max" }, &Peer::set_peer_timeout);
	ClassDB::bind_method({ "get_packet_channel" }, &Peer::get_packet_channel);
	ClassDB::bind_method({ "get_last_packet_channel" }, &Peer::get_last_packet_channel);
	ClassDB::bind_method({ "set_transfer_channel", "channel" }, &Peer::set_transfer_channel);
	ClassDB::bind_method({ "get_transfer_channel" }, &Peer::get_transfer_channel);
	ClassDB::bind_method({ "set_channel_count", "channels" }, &Peer::set_channel_count);
	ClassDB::bind_method({ "get_channel_count" }, &Peer::get_channel_count);
	ClassDB::bind_method({ "set_always_ordered", "ordered" }, &Peer::set_always_ordered);
	ClassDB::bind_method({ "is_always_ordered" }, &Peer::is_always_ordered);
	ClassDB::bind_method({ "set_server_relay_enabled", "enabled" }, &Peer::set_server_relay_enabled);
	ClassDB::bind_method({ "is_server_relay_enabled" }, &Peer::is_server_relay_enabled);

	// A property finds its setter and getter by the names bound above, so renaming one means
	// changing both places. The hint's names stand for 0 to 4 by position and must keep the order
	// of the compression enum.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "compression_mode", PROPERTY_HINT_ENUM, "None,Range Coder,FastLZ,ZLib,ZStd"),
			"set_compression_mode", "get_compression_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "transfer_channel"), "set_transfer_channel", "get_transfer_channel");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "channel_count"), "set_channel_count", "get_channel_count");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "always_ordered"), "set_always_ordered", "is_always_ordered");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "server_relay"), "set_server_relay_enabled", "is_server_relay_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "dtls_verify"), "set_dtls_verify_enabled", "is_dtls_verify_enabled");
	// Some property names differ from their methods', as here, and scripts may use either. The
	// key, the certificate and the bind address have setters only.
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_dtls"), "set_dtls_enabled", "is_dtls_enabled");

	BIND_ENUM_CONSTANT(COMPRESS_NONE);
	BIND_ENUM_CONSTANT(COMPRESS_RANGE_CODER);
	BIND_ENUM_CONSTANT(COMPRESS_FASTLZ);
	BIND_ENUM_CONSTANT(COMPRESS_ZLIB);
	BIND_ENUM_CONSTANT(COMPRESS_ZSTD);
}
