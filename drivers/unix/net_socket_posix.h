// Sockets by the POSIX calls.
#pragma once

#include "core/network/net_socket.h"

struct sockaddr_storage;

class NetSocketPosix : public NetSocket {
	enum NetError : int {
		ERR_NET_WOULD_BLOCK,
		ERR_NET_IS_CONNECTED,
		ERR_NET_IN_PROGRESS,
		ERR_NET_OTHER,
	};

	// -1 while closed.
	int _sock = -1;
	IP::Type _ip_type = IP::TYPE_NONE;
	bool _is_stream = false;
	bool _is_listening = false;

	static NetSocket *_create_func() { return memnew(NetSocketPosix); }

	static NetError _get_socket_error();
	// 0 when the address is of another family than the socket.
	static uint32_t _set_addr_storage(sockaddr_storage &r_addr, const IP_Address &p_ip, uint16_t p_port, IP::Type p_ip_type);
	// False for other families than IPv4 and IPv6.
	static bool _set_ip_port(const sockaddr_storage &p_addr, IP_Address &r_ip, uint16_t &r_port);

	bool _has_descriptors_to_spare() const;
	bool _can_use_ip(const IP_Address &p_ip, bool p_for_bind) const;
	bool _set_option(int p_level, int p_option, int p_value);
	template <typename F>
	Error _transfer(int &r_count, F p_call);
	Error _change_multicast_group(const IP_Address &p_ip, const String &p_if_name, bool p_add);

public:
	~NetSocketPosix() override { close(); }

	Error open(Type p_type, IP::Type &r_ip_type) override;
	void close() override;
	Error bind(const IP_Address &p_addr, uint16_t p_port) override;
	Error listen(int p_max_pending) override;
	Error connect_to_host(const IP_Address &p_addr, uint16_t p_port) override;
	// Somebody who calls a listening socket waits while the process has hardly any descriptors left, so that it can still open files.
	Error poll(PollType p_type, int p_timeout) const override;
	Error recv(uint8_t *p_buffer, int p_len, int &r_read) override;
	Error recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port, bool p_peek) override;
	Error send(const uint8_t *p_buffer, int p_len, int &r_sent) override;
	Error sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) override;
	Ref<NetSocket> accept(IP_Address &r_ip, uint16_t &r_port) override;

	bool is_open() const override { return _sock >= 0; }
	int get_available_bytes() const override;

	Error set_broadcasting_enabled(bool p_enabled) override;
	void set_blocking_enabled(bool p_enabled) override;
	void set_ipv6_only_enabled(bool p_enabled) override;
	void set_tcp_no_delay_enabled(bool p_enabled) override;
	// For TCP only: it would let two UDP sockets take the same port.
	void set_reuse_address_enabled(bool p_enabled) override;
	Error join_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) override;
	Error leave_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) override;
	Error set_multicast_way(const String &p_if_name, int p_hops) override;
	void set_reuse_port_enabled(bool p_enabled) override;

	static void make_default() { _create = _create_func; }
	static void cleanup() { _create = nullptr; }
};
