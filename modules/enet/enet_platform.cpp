// The functions that the ENet library calls for sockets, time and its seed: these take the place of its own, which know IPv4 alone.
// `ENetSockets` lives in the same file, because the linker takes these functions only together with something that is asked for.
#include "core/base/mutex.h"
#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "modules/enet/enet_sockets.h"

// Hosts without an IPv4 address are numbered from here on, out of a range that is reserved for ever.
static constexpr uint32_t FIRST_NUMBER = 0xf0000001;
static constexpr uint32_t LAST_NUMBER = 0xfffffffe;

struct SocketRecord {
	ENetTarvoSocket *socket = nullptr;
	// Known once it is made; its peers' numbers are kept.
	const ENetHost *host = nullptr;
	HashMap<String, uint32_t> numbers;
	HashMap<uint32_t, IP_Address> addresses;
	uint32_t next_number = FIRST_NUMBER;

	uint32_t get_number(const IP_Address &p_ip);
	IP_Address get_ip(uint32_t p_host) const;
	void forget_strangers();
};

// Hosts live on several threads; each uses its own sockets.
static Mutex records_mutex;
static HashMap<ENetSocket, SocketRecord *> records;
static ENetSocket last_socket = 0;
// Where the host that is being made on this thread shall listen.
static thread_local const IP_Address *bind_address = nullptr;

static SocketRecord *find_record(ENetSocket p_socket) {
	const MutexLock lock(records_mutex);
	SocketRecord **found = records.getptr(p_socket);
	return found ? *found : nullptr;
}

uint32_t SocketRecord::get_number(const IP_Address &p_ip) {
	if (p_ip.is_ipv4()) {
		uint32_t host;
		memcpy(&host, p_ip.get_ipv4(), sizeof(host));
		return host;
	}
	const String key = p_ip;
	if (const uint32_t *known = numbers.getptr(key)) {
		return *known;
	}
	// Any sender gets a number, so that a flood would fill the memory.
	if (host && size_t(numbers.size()) > host->peerCount * 2 + 16) {
		forget_strangers();
	}
	uint32_t number;
	do {
		number = ENET_HOST_TO_NET_32(next_number);
		next_number = next_number == LAST_NUMBER ? FIRST_NUMBER : next_number + 1;
	} while (addresses.has(number));
	numbers[key] = number;
	addresses[number] = p_ip;
	return number;
}

void SocketRecord::forget_strangers() {
	HashMap<String, uint32_t> kept_numbers;
	HashMap<uint32_t, IP_Address> kept_addresses;
	for (size_t i = 0; i < host->peerCount; ++i) {
		const uint32_t number = host->peers[i].address.host;
		if (const IP_Address *ip = addresses.getptr(number)) {
			kept_numbers[String(*ip)] = number;
			kept_addresses[number] = *ip;
		}
	}
	numbers = kept_numbers;
	addresses = kept_addresses;
}

IP_Address SocketRecord::get_ip(uint32_t p_host) const {
	if (const IP_Address *known = addresses.getptr(p_host)) {
		return *known;
	}
	IP_Address ip;
	ip.set_ipv4(reinterpret_cast<const uint8_t *>(&p_host));
	return ip;
}

// Called by the library.

extern "C" {

ENetSocket enet_socket_create(ENetSocketType) {
	SocketRecord *record = memnew(SocketRecord);
	record->socket = memnew(ENetUDP);
	const MutexLock lock(records_mutex);
	records[++last_socket] = record;
	return last_socket;
}

int enet_socket_bind(ENetSocket p_socket, const ENetAddress *p_address) {
	const IP_Address ip = bind_address ? *bind_address : IP_Address("*");
	return find_record(p_socket)->socket->bind(ip, p_address ? p_address->port : 0) == OK ? 0 : -1;
}

int enet_socket_get_address(ENetSocket, ENetAddress *) { return -1; }

int enet_socket_set_option(ENetSocket p_socket, ENetSocketOption p_option, int p_value) {
	return find_record(p_socket)->socket->set_option(p_option, p_value);
}

int enet_socket_send(ENetSocket p_socket, const ENetAddress *address, const ENetBuffer *p_buffers, size_t p_count) {
	FAIL_IF_V(address == 0, -1);
	const PeerReports about_peer;
	SocketRecord *record = find_record(p_socket);
	uint8_t datagram[ENET_PROTOCOL_MAXIMUM_MTU + 64];
	size_t size = 0;
	for (size_t i = 0; i < p_count; ++i) {
		FAIL_IF_V(p_buffers[i].dataLength > sizeof(datagram) - size, -1);
		memcpy(datagram + size, p_buffers[i].data, p_buffers[i].dataLength);
		size += p_buffers[i].dataLength;
	}
	int sent = 0;
	const Error err = record->socket->sendto(datagram, size, sent, record->get_ip(address->host), address->port);
	if (err == OK) {
		return sent;
	}
	if (err != ERR_BUSY) {
		PRINT_WARNING("Sending failed!");
	}
	return err == ERR_BUSY ? 0 : -1;
}

int enet_socket_receive(ENetSocket p_socket, ENetAddress *p_address, ENetBuffer *p_buffers, size_t bufferCount) {
	FAIL_IF_V(bufferCount != 1, -1);
	const PeerReports about_peer;
	SocketRecord *record = find_record(p_socket);
	int read = 0;
	IP_Address ip;
	uint16_t port = 0;
	const Error err = record->socket->recvfrom(static_cast<uint8_t *>(p_buffers[0].data), p_buffers[0].dataLength, read, ip, port);
	if (err != OK) {
		return err == ERR_BUSY ? 0 : -1;
	}
	p_address->host = record->get_number(ip);
	p_address->port = port;
	return read;
}

void enet_socket_destroy(ENetSocket p_socket) {
	SocketRecord *record = find_record(p_socket);
	if (!record) {
		return;
	}
	{
		const MutexLock lock(records_mutex);
		records.erase(p_socket);
	}
	memdelete(record->socket);
	memdelete(record);
}

enet_uint32 enet_time_get(void) { return OS::get_singleton()->get_ticks_msec(); }

enet_uint32 enet_host_random_seed(void) { return OS::get_singleton()->get_unix_time(); }
}

// Called by the owner of a host.

ENetHost *ENetSockets::create_host(
		const IP_Address &p_bind_ip, int p_port, int p_peers, int p_channels, uint32_t p_in_bandwidth, uint32_t p_out_bandwidth) {
	bind_address = &p_bind_ip;
	const ENetAddress address{ ENET_HOST_ANY, uint16_t(p_port) };
	ENetHost *host = enet_host_create(p_port < 0 ? nullptr : &address, p_peers, p_channels, p_in_bandwidth, p_out_bandwidth);
	bind_address = nullptr;
	if (host) {
		find_record(host->socket)->host = host;
	}
	return host;
}

ENetAddress ENetSockets::get_enet_address(const ENetHost *p_host, const IP_Address &p_ip, uint16_t p_port) {
	return { find_record(p_host->socket)->get_number(p_ip), p_port };
}

IP_Address ENetSockets::get_ip(const ENetHost *p_host, const ENetAddress &p_address) {
	return find_record(p_host->socket)->get_ip(p_address.host);
}

// The plain socket of a new host gives its place to another one.
template <typename T, typename... Args>
static void replace_socket(ENetHost *p_host, const Args &...p_settings) {
	SocketRecord *record = find_record(p_host->socket);
	ENetUDP *base = static_cast<ENetUDP *>(record->socket);
	record->socket = memnew(T(base, p_settings...));
	memdelete(base);
}

void ENetSockets::make_dtls_client(ENetHost *p_host, const Ref<X509Certificate> &p_cert, bool p_verify, const String &p_for_hostname) {
	replace_socket<ENetDTLSClient>(p_host, p_cert, p_verify, p_for_hostname);
}

void ENetSockets::make_dtls_server(ENetHost *p_host, const Ref<CryptoKey> &p_key, const Ref<X509Certificate> &p_cert) {
	replace_socket<ENetDTLSServer>(p_host, p_key, p_cert);
}

void ENetSockets::refuse_new_connections(ENetHost *p_host, bool p_refuse) {
	find_record(p_host->socket)->socket->set_refuse_new_connections(p_refuse);
}

void ENetSockets::begin_poll(ENetHost *p_host) {
	const PeerReports about_peer;
	find_record(p_host->socket)->socket->begin_poll(p_host);
}
