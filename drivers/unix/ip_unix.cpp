/*
 * Resolves host names, lists network interfaces and finds the machine's own address towards a
 * peer, using the system's resolver and socket calls. All three turn system addresses into
 * `IP_Address` through one helper, which returns an invalid address for families other than IPv4
 * and IPv6.
 */
#include "drivers/unix/ip_unix.h"

#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

// Not valid for other families.
static IP_Address get_address(const sockaddr *p_address) {
	IP_Address address;
	if (p_address && p_address->sa_family == AF_INET) {
		address.set_ipv4(reinterpret_cast<const uint8_t *>(&reinterpret_cast<const sockaddr_in *>(p_address)->sin_addr));
	} else if (p_address && p_address->sa_family == AF_INET6) {
		address.set_ipv6(reinterpret_cast<const uint8_t *>(&reinterpret_cast<const sockaddr_in6 *>(p_address)->sin6_addr));
	}
	return address;
}

IP_Address IP_Unix::_resolve_hostname(const String &p_hostname, Type p_type) {
	addrinfo hints = {};
	hints.ai_family = p_type == TYPE_IPV4 ? AF_INET : p_type == TYPE_IPV6 ? AF_INET6 : AF_UNSPEC;
	// When either family will do, only those are looked up for which this machine has an address.
	// A family that was asked for is looked up regardless.
	hints.ai_flags = hints.ai_family == AF_UNSPEC ? AI_ADDRCONFIG : 0;
	addrinfo *found = nullptr;
	if (getaddrinfo(p_hostname.utf8().get_data(), nullptr, &hints, &found) != 0) {
		PRINT_ERROR("getaddrinfo failed! Cannot resolve hostname.");
		return IP_Address();
	}
	// Frees the whole list on each way out. Only its first entry is used.
	const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> result(found, freeaddrinfo);
	if (!result || !result->ai_addr) {
		PRINT_ERROR("Invalid response from getaddrinfo");
		return IP_Address();
	}
	return get_address(result->ai_addr);
}

void IP_Unix::get_local_interfaces(Map<String, Interface_Info> *r_interfaces) const {
	ifaddrs *found = nullptr;
	const int result = getifaddrs(&found);
	FAIL_IF(result != 0);
	Map<String, Interface_Info> interfaces;
	// One entry for each address.
	for (const ifaddrs *entry = found; entry; entry = entry->ifa_next) {
		const IP_Address address = get_address(entry->ifa_addr);
		// Skips entries without an address and those of other families, such as link-layer ones.
		if (!address.is_valid()) {
			continue;
		}
		const String name = String::utf8(entry->ifa_name);
		Interface_Info &info = interfaces[name];
		info.name = name;
		info.friendly = name;
		// Kept as text; `NetSocketPosix` turns it back into a number to join IPv6 groups.
		info.index = uitos(if_nametoindex(entry->ifa_name));
		info.addresses.push_front(address);
	}
	freeifaddrs(found);
	for (const auto &[name, info] : interfaces) {
		r_interfaces->insert(name, info);
	}
}

IP_Address IP_Unix::get_address_towards(const IP_Address &p_peer) {
	// Any port: nothing is sent.
	sockaddr_storage address = {};
	if (p_peer.is_ipv4()) {
		sockaddr_in &ipv4 = reinterpret_cast<sockaddr_in &>(address);
		ipv4 = { AF_INET, htons(9), {}, {} };
		memcpy(&ipv4.sin_addr, p_peer.get_ipv4(), sizeof(ipv4.sin_addr));
	} else {
		sockaddr_in6 &ipv6 = reinterpret_cast<sockaddr_in6 &>(address);
		ipv6 = { AF_INET6, htons(9), 0, {}, 0 };
		memcpy(&ipv6.sin6_addr, p_peer.get_ipv6(), sizeof(ipv6.sin6_addr));
	}
	const int file = socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
	FAIL_IF_V(file == -1, IP_Address());
	socklen_t size = sizeof(address);
	// `address` holds the peer for the first call and is overwritten with the own address by the
	// second.
	const bool is_found = ::connect(file, reinterpret_cast<const sockaddr *>(&address), size) == 0 &&
			getsockname(file, reinterpret_cast<sockaddr *>(&address), &size) == 0;
	::close(file);
	return is_found ? get_address(reinterpret_cast<const sockaddr *>(&address)) : IP_Address();
}
