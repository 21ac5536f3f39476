// One of the system's sockets, TCP or UDP. The platform supplies the class behind it.
//
// Closed until `open`, and again after `close` and after a `bind`, `listen` or `connect_to_host` that the system refused; it may
// then be opened anew. ERR_BUSY says that a call on a non-blocking socket would have to wait. A socket belongs to one stream, server
// or packet peer and is used by one thread at a time.
#pragma once

#include "core/network/ip.h"
#include "core/object/reference.h"

class NetSocket : public Reference {
protected:
	static inline NetSocket *(*_create)() = nullptr;

public:
	enum Type : int {
		TYPE_TCP = 1,
		TYPE_UDP,
	};

	enum PollType : int {
		POLL_TYPE_IN,
		POLL_TYPE_OUT,
		POLL_TYPE_IN_OUT,
	};

	// Null on a platform without sockets.
	static NetSocket *create() {
		if (_create) {
			return _create();
		}
		PRINT_ERROR("Unable to create network socket, platform not supported");
		return nullptr;
	}

	// TYPE_ANY takes peers of both families; it becomes TYPE_IPV4 where the system has no IPv6.
	virtual Error open(Type p_type, IP::Type &r_ip_type) = 0;
	virtual void close() = 0;
	virtual Error bind(const IP_Address &p_addr, uint16_t p_port) = 0;
	virtual Error listen(int p_max_pending) = 0;
	// Called again while a non-blocking attempt is under way it tells how that stands.
	virtual Error connect_to_host(const IP_Address &p_addr, uint16_t p_port) = 0;
	// In seconds; -1 waits without limit.
	virtual Error poll(PollType p_type, int p_timeout) const = 0;
	// No bytes from a TCP socket mean that the other side has closed the connection.
	virtual Error recv(uint8_t *p_buffer, int p_len, int &r_read) = 0;
	virtual Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port, bool p_peek = false) = 0;
	virtual Error send(const uint8_t *p_buffer, int p_len, int &r_sent) = 0;
	virtual Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) = 0;
	// Null when no connection waits.
	virtual Ref<NetSocket> accept(IP_Address &r_ip, uint16_t &r_port) = 0;

	virtual bool is_open() const = 0;
	// -1 on failure.
	virtual int get_available_bytes() const = 0;

	virtual Error set_broadcasting_enabled(bool p_enabled) = 0;
	virtual void set_blocking_enabled(bool p_enabled) = 0;
	virtual void set_ipv6_only_enabled(bool p_enabled) = 0;
	virtual void set_tcp_no_delay_enabled(bool p_enabled) = 0;
	virtual void set_reuse_address_enabled(bool p_enabled) = 0;
	virtual Error join_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) = 0;
	virtual Error leave_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) = 0;
	// Through which interface datagrams to groups leave, or the system's choice without a name, and how many routers pass them on.
	virtual Error set_multicast_way(const String &p_if_name, int p_hops) = 0;
	virtual void set_reuse_port_enabled(bool p_enabled) = 0;
};
