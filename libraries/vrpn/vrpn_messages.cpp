/*
 * Writes and reads messages as a header of six 32-bit words, a payload and zeros up to a multiple
 * of 8 bytes, with the highest byte of a number first. PayloadWriter and PayloadReader handle the
 * payload and must go through its fields in the same order.
 */
#include "libraries/vrpn/vrpn_messages.h"

#include <cstring>

namespace vrpn {

static constexpr int HEADER_SIZE = 24;
static constexpr size_t ALIGNMENT = 8;
static constexpr char GREETING[24] = "vrpn: ver. 07.35  0";

static void append_number(std::string &r_bytes, uint64_t p_value, int p_size) {
	for (int shift = (p_size - 1) * 8; shift >= 0; shift -= 8) {
		r_bytes += char(p_value >> shift);
	}
}

// The zeros that fill up the array belong to the greeting.
std::string_view get_greeting() { return std::string_view(GREETING, sizeof(GREETING)); }

// What follows the last dot may differ.
bool is_greeting_understood(std::string_view p_bytes) {
	// The last dot is at 13, so "vrpn: ver. 07" has to match.
	const size_t size = get_greeting().rfind('.');
	return p_bytes.substr(0, size) == get_greeting().substr(0, size);
}

void append_message(std::string &r_bytes, const Message &p_message) {
	// The size leaves out the padding: a payload of 13 bytes gives 37, and 3 zeros make it 40.
	const int32_t words[] = { int32_t(HEADER_SIZE + p_message.payload.size()), p_message.seconds, p_message.microseconds, p_message.sender,
		p_message.type, 0 };
	for (const int32_t word : words) {
		append_number(r_bytes, uint32_t(word), 4);
	}
	r_bytes += p_message.payload;
	r_bytes.append(-p_message.payload.size() % ALIGNMENT, 0);
}

void append_description(std::string &r_bytes, int32_t p_type, int32_t p_number, std::string_view p_name) {
	const int size = int(p_name.size()) + 1;
	append_message(r_bytes, { 0, 0, p_number, p_type, PayloadWriter().add_int(size).add_text(p_name, size).get_bytes() });
}

int read_message(std::string_view p_bytes, Message &r_message) {
	if (p_bytes.size() < HEADER_SIZE) {
		return 0;
	}
	PayloadReader header(p_bytes);
	const int32_t size = header.take_int();
	// Checked before waiting for more, or a bad size could keep the caller waiting for bytes that
	// never come.
	if (size < HEADER_SIZE || size > MAX_MESSAGE_SIZE) {
		return -1;
	}
	const size_t padded_size = (size + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
	if (p_bytes.size() < padded_size) {
		return 0;
	}
	r_message.seconds = header.take_int();
	r_message.microseconds = header.take_int();
	r_message.sender = header.take_int();
	r_message.type = header.take_int();
	r_message.payload = p_bytes.substr(HEADER_SIZE, size - HEADER_SIZE);
	return int(padded_size);
}

PayloadWriter &PayloadWriter::add_int(int32_t p_value) {
	append_number(bytes, uint32_t(p_value), 4);
	return *this;
}

// `p_size` must not be less than the length of the text, as the difference is unsigned.
PayloadWriter &PayloadWriter::add_text(std::string_view p_text, int p_size) {
	bytes += p_text;
	bytes.append(p_size - p_text.size(), 0);
	return *this;
}

uint64_t PayloadReader::_take(int p_size) {
	if (bytes.size() < size_t(p_size)) {
		// Dropping the rest makes later numbers 0 too, so one look at is_complete at the end is
		// enough.
		bytes = std::string_view();
		complete = false;
		return 0;
	}
	uint64_t value = 0;
	for (int i = 0; i < p_size; ++i) {
		value = value << 8 | uint8_t(bytes[i]);
	}
	bytes.remove_prefix(p_size);
	return value;
}

double PayloadReader::take_double() {
	const uint64_t bits = _take(8);
	double value;
	memcpy(&value, &bits, sizeof(value));
	return value;
}

std::string_view PayloadReader::take_name() {
	const int32_t size = take_int();
	complete &= size >= 0 && size_t(size) <= bytes.size();
	// The name is not removed from the bytes left.
	const std::string_view name = complete ? bytes.substr(0, size) : std::string_view();
	return name.substr(0, name.find('\0'));
}

} // namespace vrpn
