/*
 * Reads addresses from text, numbers or raw bytes into 16 bytes and writes them as text again. An
 * IPv4 address fills bytes 12 to 15 behind a fixed prefix, which is also how is_ipv4 knows it.
 * Text with a colon is parsed as IPv6 in two passes: the first finds where the parts begin and
 * counts the groups, the second fills the bytes. A Variant holds an address as its text, so it is
 * parsed anew on the way back.
 */
#include "core/network/ip_address.h"

#include "core/text/characters.h"
#include "core/variant/variant.h"

static constexpr int GROUP_COUNT = 8;
static constexpr uint8_t IPV4_PREFIX[12] = { 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF };

IP_Address::IP_Address(uint32_t p_a, uint32_t p_b, uint32_t p_c, uint32_t p_d, bool p_is_v6) {
	const uint32_t words[4] = { p_a, p_b, p_c, p_d };
	if (!p_is_v6) {
		const uint8_t octets[4] = { uint8_t(p_a), uint8_t(p_b), uint8_t(p_c), uint8_t(p_d) };
		set_ipv4(octets);
		return;
	}
	for (int i = 0; i < 16; ++i) {
		// The highest byte of a word comes first: 0x20010db8 gives 0x20, 0x01, 0x0d, 0xb8.
		field8[i] = uint8_t(words[i / 4] >> (24 - i % 4 * 8));
	}
	valid = true;
}

IP_Address::IP_Address(const String &p_text) {
	if (p_text == "*") {
		// valid stays false for the wildcard, so is_valid alone doesn't tell it from an empty
		// address.
		wildcard = true;
	} else if (p_text.find_char(':') >= 0) {
		valid = _parse_ipv6(p_text);
	} else if (p_text.get_slice_count(".") == 4) {
		memcpy(field8, IPV4_PREFIX, sizeof(IPV4_PREFIX));
		_parse_ipv4(p_text, 0, field8 + sizeof(IPV4_PREFIX));
		valid = true;
	} else {
		PRINT_ERROR("Invalid IP address.");
	}
}

void IP_Address::_parse_ipv4(const String &p_text, int p_start, uint8_t *r_bytes) {
	const String piece = p_text.substr(p_start);
	const int slices = piece.get_slice_count(".");
	FAIL_IF(slices != 4, "Invalid IP address string: " + piece + ".");
	for (int i = 0; i < 4; ++i) {
		r_bytes[i] = uint8_t(piece.get_slicec('.', i).to_int());
	}
}

// Digits beyond the fourth are left out.
void IP_Address::_parse_hex(const String &p_text, int p_start, uint8_t *r_bytes) {
	int group = 0;
	for (int i = p_start; i < MIN(p_start + 4, p_text.length()) && p_text[i] != ':'; ++i) {
		const int digit = get_hex_digit(p_text[i]);
		FAIL_IF(digit < 0, "Invalid character in IPv6 address: " + p_text + ".");
		group = group * 16 + digit;
	}
	// "db8" makes 0x0db8, stored as 0x0d and 0xb8.
	r_bytes[0] = uint8_t(group >> 8);
	r_bytes[1] = uint8_t(group);
}

bool IP_Address::_parse_ipv6(const String &p_text) {
	// Where each part begins; -1 stands for the run of zeros that "::" leaves out.
	int starts[GROUP_COUNT];
	int count = 0;
	int group_count = 0;
	bool has_run = false;
	bool is_dotted = false;
	bool is_inside = false;
	const auto add = [&](int p_start) {
		// Counting goes on when starts is full, so the surplus is noticed after the loop.
		if (count < GROUP_COUNT) {
			starts[count] = p_start;
		}
		++count;
	};
	bool is_too_long = false;
	for (int i = 0; i < p_text.length(); ++i) {
		const CharType character = p_text[i];
		if (character == ':') {
			// A colon outside a part is the second of "::". The one at index 0 is passed over, so
			// "::1" gets one run, not two, and a second run is refused.
			if (i > 0 && !is_inside) {
				is_too_long |= has_run;
				has_run = true;
				add(-1);
			}
			is_inside = false;
		} else if (character == '.') {
			// The octets of an IPv4 tail are one part that fills two groups.
			group_count += !is_dotted;
			// is_inside stays set, so the digits after a dot open no new part.
			is_dotted = true;
		} else {
			FAIL_IF_V(get_hex_digit(character) < 0, true, "Invalid character in IPv6 address: " + p_text + ".");
			if (!is_inside) {
				add(i);
				++group_count;
			}
			is_inside = true;
		}
	}
	is_too_long |= count > GROUP_COUNT || group_count > GROUP_COUNT;
	FAIL_IF_V(is_too_long, false, "Invalid character in IPv6 address: " + p_text + ".");

	uint8_t *group = field8;
	for (int i = 0; i < count; ++i) {
		if (starts[i] < 0) {
			group += (GROUP_COUNT - group_count) * 2;
		} else if (is_dotted && i == count - 1) {
			_parse_ipv4(p_text, starts[i], group);
		} else {
			_parse_hex(p_text, starts[i], group);
			group += 2;
		}
	}
	return true;
}

bool IP_Address::is_ipv4() const { return memcmp(field8, IPV4_PREFIX, sizeof(IPV4_PREFIX)) == 0; }

const uint8_t *IP_Address::get_ipv4() const {
	FAIL_IF_V(!is_ipv4(), &(field8[12]), "IPv4 requested, but current IP is IPv6.");
	return &(field8[12]);
}

void IP_Address::set_ipv4(const uint8_t *p_bytes) {
	// Also drops the wildcard. p_bytes must not point into this object, since its bytes are wiped
	// first.
	clear();
	memcpy(field8, IPV4_PREFIX, sizeof(IPV4_PREFIX));
	memcpy(field8 + sizeof(IPV4_PREFIX), p_bytes, 4);
	valid = true;
}

void IP_Address::set_ipv6(const uint8_t *p_bytes) {
	clear();
	memcpy(field8, p_bytes, sizeof(field8));
	valid = true;
}

bool IP_Address::operator==(const IP_Address &p_other) const {
	return valid && p_other.valid && memcmp(field8, p_other.field8, sizeof(field8)) == 0;
}

IP_Address::operator String() const {
	if (!valid) {
		return wildcard ? "*" : "";
	}
	String text;
	if (is_ipv4()) {
		for (int i = 12; i < 16; ++i) {
			text += (i > 12 ? "." : "") + itos(field8[i]);
		}
		return text;
	}
	// Zeros are written out: "::1" becomes "0:0:0:0:0:0:0:1".
	for (int i = 0; i < 16; i += 2) {
		text += (i > 0 ? ":" : "") + String::num_int64(field8[i] << 8 | field8[i + 1], 16);
	}
	return text;
}

Variant::Variant(const IP_Address &p_address) : Variant(String(p_address)) {}

Variant::operator IP_Address() const {
	if (_type == POOL_BYTE_ARRAY || _type == POOL_INT_ARRAY || _type == POOL_REAL_ARRAY) {
		const PoolIntArray octets = *this;
		// Four numbers are taken as IPv4 octets; everything else goes through its text.
		if (octets.size() == 4) {
			return IP_Address(octets[0], octets[1], octets[2], octets[3]);
		}
	}
	return IP_Address(operator String());
}
