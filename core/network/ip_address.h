// One host's address: IPv4, IPv6, or the wildcard "*", which stands for all of a machine's addresses when a socket is bound.
//
// An IPv4 address is kept in its form inside IPv6 (::ffff:1.2.3.4), which sockets for both families take as it is. Scripts see
// only the text.
#pragma once

#include "core/text/ustring.h"

struct IP_Address {
private:
	// In network order.
	uint8_t field8[16] = {};
	bool valid = false;
	bool wildcard = false;

	void _parse_ipv4(const String &p_text, int p_start, uint8_t *r_bytes);
	void _parse_hex(const String &p_text, int p_start, uint8_t *r_bytes);
	// False when the text holds more than an address has room for.
	bool _parse_ipv6(const String &p_text);

public:
	IP_Address() = default;
	// Reports a text that is no address; host names are none.
	IP_Address(const String &p_text);
	IP_Address(const char *p_text) : IP_Address(String(p_text)) {}
	// Four octets, or the four 32-bit words of an IPv6 address.
	IP_Address(uint32_t p_a, uint32_t p_b, uint32_t p_c, uint32_t p_d, bool p_is_v6 = false);

	void clear() { *this = IP_Address(); }
	bool is_valid() const { return valid; }
	bool is_wildcard() const { return wildcard; }
	bool is_ipv4() const;

	// 4 and 16 bytes.
	const uint8_t *get_ipv4() const;
	void set_ipv4(const uint8_t *p_bytes);
	const uint8_t *get_ipv6() const { return field8; }
	void set_ipv6(const uint8_t *p_bytes);

	// Nothing equals an address that isn't valid.
	bool operator==(const IP_Address &p_other) const;
	operator String() const;
};
