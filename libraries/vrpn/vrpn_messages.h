// What the programs of VRPN, which tell each other where tracked devices are, say over a TCP connection: a greeting, then messages.
// Bytes only, no sockets.
//
// Names of devices and of kinds of messages travel once. Each side gives them numbers of its own and describes these first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vrpn {

// Of the text in a text message, with its final zero.
constexpr int TEXT_SIZE = 1024;
// Nothing that is said takes more.
constexpr int MAX_MESSAGE_SIZE = 65536;

constexpr int32_t TYPE_SENDER_DESCRIPTION = -1;
constexpr int32_t TYPE_TYPE_DESCRIPTION = -2;

struct Message {
	int32_t seconds = 0;
	int32_t microseconds = 0;
	int32_t sender = 0;
	int32_t type = 0;
	std::string_view payload;
};

// Both sides of a connection begin with this, without waiting for the other's.
std::string_view get_greeting();
// Of at least the greeting's size.
bool is_greeting_understood(std::string_view p_bytes);

void append_message(std::string &r_bytes, const Message &p_message);
void append_description(std::string &r_bytes, int32_t p_type, int32_t p_number, std::string_view p_name);
// The size of the message that the bytes begin with: 0 when some of it is missing, -1 when no message begins so. Its payload points
// into the bytes.
int read_message(std::string_view p_bytes, Message &r_message);

class PayloadWriter {
	std::string bytes;

public:
	PayloadWriter &add_int(int32_t p_value);
	// Filled up with zeros.
	PayloadWriter &add_text(std::string_view p_text, int p_size);
	std::string_view get_bytes() const { return bytes; }
};

class PayloadReader {
	std::string_view bytes;
	bool complete = true;

	uint64_t _take(int p_size);

public:
	explicit PayloadReader(std::string_view p_payload) : bytes(p_payload) {}

	int32_t take_int() { return int32_t(_take(4)); }
	double take_double();
	// The name in a description.
	std::string_view take_name();
	size_t get_size_left() const { return bytes.size(); }
	// Whether all that was taken was there.
	bool is_complete() const { return complete; }
};

} // namespace vrpn
