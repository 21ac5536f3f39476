// What an ENet host sends and receives through: UDP of both families, bare or encrypted.
//
// The library calls socket functions by name (enet_platform.cpp has ours). It knows a socket by a number, and hosts by four bytes: an
// IPv4 address is its own bytes, any other gets a number out of a range that no sender has, for as long as the socket lives.
//
// A socket belongs to the thread of its host.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "core/network/dtls_server.h"
#include "core/network/udp_server.h"

#include <enet/enet.h>

class ENetTarvoSocket {
public:
	virtual Error bind(const IP_Address &p_ip, uint16_t p_port) = 0;
	// ERR_BUSY: not now.
	virtual Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) = 0;
	virtual Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) = 0;
	// 0 when it is done.
	virtual int set_option(ENetSocketOption p_option, int p_value) { return -1; }
	virtual void close() = 0;
	virtual void set_refuse_new_connections(bool p_refuse) {}
	// The host is about to take in what has arrived, for these peers.
	virtual void begin_poll(const ENetHost *p_host) {}
	virtual ~ENetTarvoSocket() = default;
};

class ENetUDP : public ENetTarvoSocket {
	friend class ENetDTLSClient;
	friend class ENetDTLSServer;

	Ref<NetSocket> sock;
	// Where the socket was bound, for what takes its place.
	IP_Address local_address;
	uint16_t local_port = 0;
	bool bound = false;

public:
	ENetUDP();
	~ENetUDP() override { close(); }
	Error bind(const IP_Address &p_ip, uint16_t p_port) override;
	Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) override;
	Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) override;
	int set_option(ENetSocketOption p_option, int p_value) override;
	void close() override;
};

// Encrypted towards one server; the first packet begins the handshake.
class ENetDTLSClient : public ENetTarvoSocket {
	Ref<PacketPeerUDP> udp;
	Ref<PacketPeerDTLS> peer;
	bool verify;
	String for_hostname;
	Ref<X509Certificate> cert;
	bool connected = false;

public:
	ENetDTLSClient(ENetUDP *p_base, const Ref<X509Certificate> &p_cert, bool p_verify, const String &p_for_hostname);
	~ENetDTLSClient() override { close(); }
	Error bind(const IP_Address &p_ip, uint16_t p_port) override { return udp->listen(p_port, p_ip, 65536); }
	Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) override;
	Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) override;
	void close() override;
};

// Encrypted towards each client.
class ENetDTLSServer : public ENetTarvoSocket {
	struct Peer {
		Ref<PacketPeerDTLS> dtls;
		IP_Address address;
		uint16_t port = 0;
		// When the host last had this peer, or when it came, in milliseconds.
		uint64_t last_known = 0;
	};

	Ref<DTLSServer> server;
	Ref<UDPServer> udp_server;
	Map<String, Peer> peers;
	// The peer whose turn it is in this poll; empty when all have had theirs.
	String next_key;

	static String _make_key(const IP_Address &p_ip, uint16_t p_port) { return String(p_ip) + ":" + itos(p_port); }

public:
	ENetDTLSServer(ENetUDP *p_base, const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_cert);
	~ENetDTLSServer() override { close(); }
	Error bind(const IP_Address &p_ip, uint16_t p_port) override { return udp_server->listen(p_port, p_ip); }
	Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) override;
	Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port) override;
	void close() override;
	void set_refuse_new_connections(bool p_refuse) override;
	void begin_poll(const ENetHost *p_host) override;
};

// For whoever owns a host. Hosts are made through this, so that they are bound where they should be.
namespace ENetSockets {

ENetHost *create_host(
		const IP_Address &p_bind_ip, int p_port, int p_peers, int p_channels, uint32_t p_in_bandwidth, uint32_t p_out_bandwidth);
ENetAddress get_enet_address(const ENetHost *p_host, const IP_Address &p_ip, uint16_t p_port);
IP_Address get_ip(const ENetHost *p_host, const ENetAddress &p_address);
void make_dtls_client(ENetHost *p_host, const Ref<X509Certificate> &p_cert, bool p_verify, const String &p_for_hostname);
void make_dtls_server(ENetHost *p_host, const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_cert);
void refuse_new_connections(ENetHost *p_host, bool p_refuse);
// Call it before the host is serviced.
void begin_poll(ENetHost *p_host);

}
