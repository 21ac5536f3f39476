/*
 * Wraps one TCP or UDP socket over the POSIX calls. `open` comes first and fixes the address
 * family and kind, which later calls consult to check addresses and choose options; a socket for
 * both families is an IPv6 one that also takes IPv4. Addresses pass through `_set_addr_storage` on
 * the way out and `_set_ip_port` on the way in. Reading and writing share `_transfer`, which
 * repeats interrupted calls and reports ERR_BUSY when a call would block. When `bind`, `listen` or
 * `connect_to_host` fails in the system, the socket is closed and must be opened again.
 */
#include "drivers/unix/net_socket_posix.h"

#include "core/text/print_string.h"

#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Left to files and the like by connections from outside.
static constexpr rlim_t RESERVED_DESCRIPTORS = 32;

// Reads `errno`, so it has to follow the failed call directly, before anything else can overwrite
// it. Some callers want only the log entry that it makes for unexpected errors.
NetSocketPosix::NetError NetSocketPosix::_get_socket_error() {
	switch (errno) {
		case EISCONN: return ERR_NET_IS_CONNECTED;
		case EINPROGRESS:
		case EALREADY: return ERR_NET_IN_PROGRESS;
		case EAGAIN: return ERR_NET_WOULD_BLOCK;
		default: print_verbose("Socket error: " + itos(errno)); return ERR_NET_OTHER;
	}
}

// The wildcard is good for binding only, since it names no peer. Other addresses must match the
// family of the socket unless it is open to both: an IPv4 socket refuses ::1.
bool NetSocketPosix::_can_use_ip(const IP_Address &p_ip, bool p_for_bind) const {
	if (!p_ip.is_valid() && !(p_for_bind && p_ip.is_wildcard())) {
		return false;
	}
	return _ip_type == IP::TYPE_ANY || p_ip.is_wildcard() || _ip_type == (p_ip.is_ipv4() ? IP::TYPE_IPV4 : IP::TYPE_IPV6);
}

// Returns the size of the address that was filled in, or 0 when the address doesn't fit the family
// of the socket.
uint32_t NetSocketPosix::_set_addr_storage(sockaddr_storage &r_addr, const IP_Address &p_ip, uint16_t p_port, IP::Type p_ip_type) {
	r_addr = {};
	// A socket for both families is an AF_INET6 one and takes only such addresses, so IPv4 peers
	// too are written in 16 bytes, in the mapped form ::ffff:a.b.c.d.
	if (p_ip_type == IP::TYPE_IPV6 || p_ip_type == IP::TYPE_ANY) {
		FAIL_IF_V(!p_ip.is_wildcard() && p_ip_type == IP::TYPE_IPV6 && p_ip.is_ipv4(), 0);
		sockaddr_in6 &addr = reinterpret_cast<sockaddr_in6 &>(r_addr);
		addr.sin6_family = AF_INET6;
		addr.sin6_port = htons(p_port);
		// All zeros for the wildcard.
		memcpy(&addr.sin6_addr, p_ip.get_ipv6(), 16);
		return sizeof(addr);
	}
	FAIL_IF_V(!p_ip.is_wildcard() && !p_ip.is_ipv4(), 0);
	sockaddr_in &addr = reinterpret_cast<sockaddr_in &>(r_addr);
	addr.sin_family = AF_INET;
	addr.sin_port = htons(p_port);
	// For the wildcard the address stays at the zeros from above, which is INADDR_ANY.
	if (p_ip.is_valid()) {
		memcpy(&addr.sin_addr, p_ip.get_ipv4(), 4);
	}
	return sizeof(addr);
}

// Leaves address and port untouched and returns false for other families.
bool NetSocketPosix::_set_ip_port(const sockaddr_storage &p_addr, IP_Address &r_ip, uint16_t &r_port) {
	if (p_addr.ss_family == AF_INET) {
		const sockaddr_in &addr = reinterpret_cast<const sockaddr_in &>(p_addr);
		r_ip.set_ipv4(reinterpret_cast<const uint8_t *>(&addr.sin_addr));
		r_port = ntohs(addr.sin_port);
		return true;
	}
	if (p_addr.ss_family == AF_INET6) {
		const sockaddr_in6 &addr = reinterpret_cast<const sockaddr_in6 &>(p_addr);
		r_ip.set_ipv6(reinterpret_cast<const uint8_t *>(&addr.sin6_addr));
		r_port = ntohs(addr.sin6_port);
		return true;
	}
	return false;
}

Error NetSocketPosix::open(Type p_type, IP::Type &r_ip_type) {
	FAIL_IF_V(is_open(), ERR_ALREADY_IN_USE);
	FAIL_IF_V(r_ip_type > IP::TYPE_ANY || r_ip_type < IP::TYPE_NONE, ERR_INVALID_PARAMETER);

	const int kind = (p_type == TYPE_TCP ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC;
	_sock = ::socket(r_ip_type == IP::TYPE_IPV4 ? AF_INET : AF_INET6, kind, 0);
	// Without IPv6 on the machine, a socket for both families falls back to IPv4. The caller
	// learns of it through `r_ip_type`.
	if (_sock < 0 && r_ip_type == IP::TYPE_ANY) {
		r_ip_type = IP::TYPE_IPV4;
		_sock = ::socket(AF_INET, kind, 0);
	}
	FAIL_IF_V(_sock < 0, FAILED);

	// Set before the options, whose setters check the family and kind.
	_ip_type = r_ip_type;
	_is_stream = p_type == TYPE_TCP;
	// Set explicitly both ways, because the default is a setting of the system.
	if (_ip_type != IP::TYPE_IPV4) {
		set_ipv6_only_enabled(_ip_type != IP::TYPE_ANY);
	}
	if (!_is_stream) {
		set_broadcasting_enabled(false);
	}
	return OK;
}

// Puts all state back to that of a socket never opened, so `open` can be used again. A second call
// changes nothing.
void NetSocketPosix::close() {
	if (_sock >= 0) {
		::close(_sock);
	}
	_sock = -1;
	_ip_type = IP::TYPE_NONE;
	_is_stream = false;
	_is_listening = false;
}

Error NetSocketPosix::bind(const IP_Address &p_addr, uint16_t p_port) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	FAIL_IF_V(!_can_use_ip(p_addr, true), ERR_INVALID_PARAMETER);
	sockaddr_storage addr;
	// The size can't be 0 here, since the check above has refused addresses of the wrong family.
	const uint32_t size = _set_addr_storage(addr, p_addr, p_port, _ip_type);
	if (::bind(_sock, reinterpret_cast<sockaddr *>(&addr), size) != 0) {
		_get_socket_error();
		print_verbose("Failed to bind socket.");
		close();
		return ERR_UNAVAILABLE;
	}
	return OK;
}

Error NetSocketPosix::listen(int p_max_pending) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	if (::listen(_sock, p_max_pending) != 0) {
		_get_socket_error();
		print_verbose("Failed to listen from socket.");
		close();
		return FAILED;
	}
	// From now on `poll` also looks at how many descriptors are left.
	_is_listening = true;
	return OK;
}

// On a socket that doesn't block, the first call usually returns ERR_BUSY. Calling again with the
// same address tells how it went: still ERR_BUSY while the attempt runs, OK once connected.
Error NetSocketPosix::connect_to_host(const IP_Address &p_addr, uint16_t p_port) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	FAIL_IF_V(!_can_use_ip(p_addr, false), ERR_INVALID_PARAMETER);
	sockaddr_storage addr;
	const uint32_t size = _set_addr_storage(addr, p_addr, p_port, _ip_type);
	int result;
	do {
		result = ::connect(_sock, reinterpret_cast<sockaddr *>(&addr), size);
	} while (result != 0 && errno == EINTR);
	if (result == 0) {
		return OK;
	}
	switch (_get_socket_error()) {
		case ERR_NET_IS_CONNECTED: return OK;
		case ERR_NET_WOULD_BLOCK:
		case ERR_NET_IN_PROGRESS: return ERR_BUSY;
		default: break;
	}
	print_verbose("Connection to remote host failed!");
	close();
	return FAILED;
}

// Tells whether the process can take another connection and still keep some descriptors for
// itself. With a limit of 1024 the next free number must be below 992. With a limit of 40 the
// reserve is half of it, 20, so a small limit doesn't shut out all connections.
bool NetSocketPosix::_has_descriptors_to_spare() const {
	rlimit limit;
	// Without a known limit nothing is held back.
	if (getrlimit(RLIMIT_NOFILE, &limit) != 0) {
		return true;
	}
	// The system hands out the lowest number that is free.
	const int next = fcntl(_sock, F_DUPFD_CLOEXEC, 0);
	if (next < 0) {
		return false;
	}
	::close(next);
	return rlim_t(next) + MIN(RESERVED_DESCRIPTORS, limit.rlim_cur / 2) < limit.rlim_cur;
}

// The timeout is in seconds: a negative one waits without end, and 0 only looks. ERR_BUSY means
// that nothing was ready in time.
Error NetSocketPosix::poll(PollType p_type, int p_timeout) const {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	pollfd entry = { _sock, 0, 0 };
	if (p_type != POLL_TYPE_OUT) {
		entry.events |= POLLIN;
	}
	if (p_type != POLL_TYPE_IN) {
		entry.events |= POLLOUT;
	}
	// A fixed end, so that waits cut short by signals or stale errors don't add up to more than
	// the timeout.
	const steady_clock::time_point end = steady_clock::now() + std::chrono::seconds(MAX(p_timeout, 0));
	for (;;) {
		int64_t wait = -1;
		if (p_timeout >= 0) {
			// Rounded up: with 0.4 ms left, rounding down would give 0 and end the wait too early.
			// After 500 ms of a timeout of 2 s, 1500 ms remain.
			wait = p_timeout == 0 ? 0 : std::chrono::ceil<milliseconds>(end - steady_clock::now()).count();
			wait = CLAMP(wait, int64_t(0), int64_t(INT32_MAX));
		}
		const int ready = ::poll(&entry, 1, int(wait));
		if (ready == 0) {
			return ERR_BUSY;
		}
		if (ready < 0) {
			if (errno == EINTR) {
				continue;
			}
			_get_socket_error();
			return FAILED;
		}
		// A hang-up alone isn't an error here: the caller reads what is left and then learns of
		// the end from `recv`.
		if (!(entry.revents & (POLLERR | POLLNVAL))) {
			// With few descriptors left, a listening socket claims to have nothing, and the
			// connection stays in the system's queue until a later call.
			return _is_listening && !_has_descriptors_to_spare() ? ERR_BUSY : OK;
		}
		if (!_is_stream) {
			// Nobody listens where an earlier datagram went: that says nothing about the next one. Asking takes the error away.
			int error = 0;
			socklen_t size = sizeof(error);
			if (getsockopt(_sock, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == ECONNREFUSED) {
				continue;
			}
		} else if ((entry.events & POLLIN) && get_available_bytes() > 0) {
			// What came before the connection broke can still be read.
			return OK;
		}
		print_verbose("Exception when polling socket.");
		return FAILED;
	}
}

template <typename F>
Error NetSocketPosix::_transfer(int &r_count, F p_call) {
	// A refusal answers an earlier datagram, perhaps while the other side restarts, and is told only once.
	do {
		r_count = int(p_call());
	} while (r_count < 0 && (errno == EINTR || (!_is_stream && errno == ECONNREFUSED)));
	// 0 is a success too. On failure the count stays at -1, and ERR_BUSY tells a call that would
	// block from a real error.
	if (r_count >= 0) {
		return OK;
	}
	return _get_socket_error() == ERR_NET_WOULD_BLOCK ? ERR_BUSY : FAILED;
}

// OK with 0 bytes on a stream means that the other side has finished sending, provided that
// `p_len` isn't 0.
Error NetSocketPosix::recv(uint8_t *p_buffer, int p_len, int &r_read) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	return _transfer(r_read, [&] { return ::recv(_sock, p_buffer, p_len, 0); });
}

// With `p_peek` the datagram stays in the queue and the next call gets it again.
Error NetSocketPosix::recvfrom(uint8_t *p_buffer, int p_len, int &r_read, IP_Address &r_ip, uint16_t &r_port, bool p_peek) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	sockaddr_storage from = {};
	const Error err = _transfer(r_read, [&] {
		// Set anew for each try, because the system replaces it with the length of the address
		// that it wrote.
		socklen_t size = sizeof(from);
		return ::recvfrom(_sock, p_buffer, p_len, p_peek ? MSG_PEEK : 0, reinterpret_cast<sockaddr *>(&from), &size);
	});
	if (err == OK && !_set_ip_port(from, r_ip, r_port)) {
		FAIL_NOW_V(FAILED);
	}
	return err;
}

// Without the flag, writing to a connection that the other side has closed would end the process.
Error NetSocketPosix::send(const uint8_t *p_buffer, int p_len, int &r_sent) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	// A stream may take fewer bytes than offered. `r_sent` tells how many, and the caller has to
	// send the rest.
	return _transfer(r_sent, [&] { return ::send(_sock, p_buffer, p_len, MSG_NOSIGNAL); });
}

Error NetSocketPosix::sendto(const uint8_t *p_buffer, int p_len, int &r_sent, const IP_Address &p_ip, uint16_t p_port) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	sockaddr_storage addr;
	const uint32_t size = _set_addr_storage(addr, p_ip, p_port, _ip_type);
	// Unlike `bind`, nothing has checked the address before, so an IPv6 address on an IPv4 socket
	// ends here. The count is set by hand, since `_transfer` isn't reached.
	if (size == 0) {
		r_sent = -1;
		return FAILED;
	}
	return _transfer(r_sent, [&] { return ::sendto(_sock, p_buffer, p_len, MSG_NOSIGNAL, reinterpret_cast<sockaddr *>(&addr), size); });
}

// Returns a null reference on failure, which includes having no connection waiting on a socket
// that doesn't block.
Ref<NetSocket> NetSocketPosix::accept(IP_Address &r_ip, uint16_t &r_port) {
	const Ref<NetSocket> out;
	FAIL_IF_V(!is_open(), out);
	sockaddr_storage from = {};
	int accepted;
	do {
		socklen_t size = sizeof(from);
		// The new socket doesn't take over these flags from the listening one, so they are given
		// here. It therefore never blocks at first, whatever the listener does.
		accepted = ::accept4(_sock, reinterpret_cast<sockaddr *>(&from), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
	} while (accepted < 0 && errno == EINTR);
	if (accepted < 0) {
		_get_socket_error();
		print_verbose("Error when accepting socket connection.");
		return out;
	}
	_set_ip_port(from, r_ip, r_port);
	// Takes over family and kind from the listener, since `open` isn't called for it. Without them
	// the checks of addresses and options would go wrong.
	NetSocketPosix *socket = memnew(NetSocketPosix);
	socket->_sock = accepted;
	socket->_ip_type = _ip_type;
	socket->_is_stream = _is_stream;
	return Ref<NetSocket>(socket);
}

// -1 on failure. `poll` relies on this to tell whether a broken stream still has something to
// read.
int NetSocketPosix::get_available_bytes() const {
	FAIL_IF_V(!is_open(), -1);
	int count = 0;
	if (ioctl(_sock, FIONREAD, &count) != 0) {
		_get_socket_error();
		print_verbose("Error when checking available bytes on socket.");
		return -1;
	}
	return count;
}

bool NetSocketPosix::_set_option(int p_level, int p_option, int p_value) {
	return setsockopt(_sock, p_level, p_option, &p_value, sizeof(p_value)) == 0;
}

Error NetSocketPosix::set_broadcasting_enabled(bool p_enabled) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	// IPv6 has no broadcast.
	if (_ip_type == IP::TYPE_IPV6) {
		return ERR_UNAVAILABLE;
	}
	if (!_set_option(SOL_SOCKET, SO_BROADCAST, p_enabled)) {
		PRINT_WARNING("Unable to change broadcast setting");
		return FAILED;
	}
	return OK;
}

void NetSocketPosix::set_blocking_enabled(bool p_enabled) {
	FAIL_IF(!is_open());
	// The system's flag asks for the opposite: 1 turns blocking off.
	int is_non_blocking = !p_enabled;
	if (ioctl(_sock, FIONBIO, &is_non_blocking) != 0) {
		PRINT_WARNING("Unable to change non-block mode");
	}
}

// When disabled, an IPv6 socket also talks to IPv4 peers. An IPv4 socket has no such option.
void NetSocketPosix::set_ipv6_only_enabled(bool p_enabled) {
	FAIL_IF(!is_open());
	FAIL_IF(_ip_type == IP::TYPE_IPV4);
	if (!_set_option(IPPROTO_IPV6, IPV6_V6ONLY, p_enabled)) {
		PRINT_WARNING("Unable to change IPv4 address mapping over IPv6 option");
	}
}

void NetSocketPosix::set_tcp_no_delay_enabled(bool p_enabled) {
	FAIL_IF(!is_open());
	FAIL_IF(!_is_stream);
	if (!_set_option(IPPROTO_TCP, TCP_NODELAY, p_enabled)) {
		PRINT_ERROR("Unable to set TCP no delay option");
	}
}

// Matters only before `bind`. For datagram sockets it does nothing, without a warning.
void NetSocketPosix::set_reuse_address_enabled(bool p_enabled) {
	FAIL_IF(!is_open());
	if (_is_stream && !_set_option(SOL_SOCKET, SO_REUSEADDR, p_enabled)) {
		PRINT_WARNING("Unable to set socket REUSEADDR option!");
	}
}

void NetSocketPosix::set_reuse_port_enabled(bool p_enabled) {
	FAIL_IF(!is_open());
	if (!_set_option(SOL_SOCKET, SO_REUSEPORT, p_enabled)) {
		PRINT_WARNING("Unable to set socket REUSEPORT option!");
	}
}

// The two families name the interface differently: IPv4 by one of its addresses, IPv6 by its
// index.
Error NetSocketPosix::_change_multicast_group(const IP_Address &p_ip, const String &p_if_name, bool p_add) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	FAIL_IF_V(!_can_use_ip(p_ip, false), ERR_INVALID_PARAMETER);

	Map<String, IP::Interface_Info> interfaces;
	IP::get_singleton()->get_local_interfaces(&interfaces);
	const auto *found = interfaces.find(p_if_name);
	int ret;
	if (p_ip.is_ipv4()) {
		IP_Address if_ip;
		if (found) {
			for (const IP_Address &address : found->value().addresses) {
				if (address.is_ipv4()) {
					if_ip = address;
					break;
				}
			}
		}
		// An unknown interface, or one without an IPv4 address, is an error for IPv4 groups, while
		// IPv6 below falls back to the system's choice.
		FAIL_IF_V(!if_ip.is_valid(), ERR_INVALID_PARAMETER);
		ip_mreq request;
		memcpy(&request.imr_multiaddr, p_ip.get_ipv4(), 4);
		memcpy(&request.imr_interface, if_ip.get_ipv4(), 4);
		ret = setsockopt(_sock, IPPROTO_IP, p_add ? IP_ADD_MEMBERSHIP : IP_DROP_MEMBERSHIP, &request, sizeof(request));
	} else {
		ipv6_mreq request;
		memcpy(&request.ipv6mr_multiaddr, p_ip.get_ipv6(), 16);
		// 0 leaves the choice to the system.
		request.ipv6mr_interface = found ? unsigned(found->value().index.to_int64()) : 0;
		ret = setsockopt(_sock, IPPROTO_IPV6, p_add ? IPV6_JOIN_GROUP : IPV6_LEAVE_GROUP, &request, sizeof(request));
	}
	FAIL_IF_V(ret != 0, FAILED);
	return OK;
}

Error NetSocketPosix::join_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) {
	return _change_multicast_group(p_multi_address, p_if_name, true);
}

Error NetSocketPosix::leave_multicast_group(const IP_Address &p_multi_address, const String &p_if_name) {
	return _change_multicast_group(p_multi_address, p_if_name, false);
}

// Chooses the interface by which multicast datagrams leave and how many hops they may travel; with
// 1 they stay in the local network. An empty name leaves the interface to the system.
Error NetSocketPosix::set_multicast_way(const String &p_if_name, int p_hops) {
	FAIL_IF_V(!is_open(), ERR_UNCONFIGURED);
	const unsigned index = p_if_name.empty() ? 0 : if_nametoindex(p_if_name.utf8().get_data());
	// 0 is also what the lookup returns for an unknown name, so only an empty name may go on with
	// it.
	if (index == 0 && !p_if_name.empty()) {
		return ERR_INVALID_PARAMETER;
	}
	bool is_chosen;
	bool is_limited;
	if (_ip_type == IP::TYPE_IPV4) {
		ip_mreqn way = {};
		way.imr_ifindex = int(index);
		is_chosen = setsockopt(_sock, IPPROTO_IP, IP_MULTICAST_IF, &way, sizeof(way)) == 0;
		is_limited = _set_option(IPPROTO_IP, IP_MULTICAST_TTL, p_hops);
	} else {
		is_chosen = _set_option(IPPROTO_IPV6, IPV6_MULTICAST_IF, int(index));
		is_limited = _set_option(IPPROTO_IPV6, IPV6_MULTICAST_HOPS, p_hops);
	}
	// Both options are tried even if the first fails, so after FAILED one of them may be in force.
	return is_chosen && is_limited ? OK : FAILED;
}
