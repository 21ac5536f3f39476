/*
 * Finds devices by SSDP, with multicast questions over UDP. `run` opens a socket, asks for one
 * type at a time and gathers replies until they stop; `_take` reads each reply, sets `is_answered`
 * and adds to `answers` what is new and passes the filter. `run` empties neither field and asks
 * nothing once `is_answered` is set, so each search wants a fresh object.
 */
#include "modules/upnp/device_search.h"

#include "core/engine/os.h"
#include "core/network/net_socket.h"

static constexpr int PORT = 1900;
static constexpr int MAX_ANSWERS = 256;

// `run` chooses the interface by name, so an address is traced back to its owner. An address that
// no interface has gives an empty name, and the search fails.
static String find_interface(const String &p_address) {
	Map<String, IP::Interface_Info> interfaces;
	IP::get_singleton()->get_local_interfaces(&interfaces);
	for (const auto &[name, info] : interfaces) {
		if (info.addresses.find(IP_Address(p_address))) {
			return name;
		}
	}
	return String();
}

void DeviceSearch::_take(const String &p_text) {
	Answer answer;
	for (const String &line : p_text.split("\n")) {
		const int colon = line.find_char(':');
		const String name = line.substr(0, colon).to_lower();
		if (name == "location") {
			// Only the first colon splits the line, so those inside the URL stay. Stripping also
			// takes off the `\r` that splitting at `\n` leaves.
			answer.url = line.substr(colon + 1).strip_edges();
		} else if (name == "st") {
			answer.type = line.substr(colon + 1).strip_edges();
		}
	}
	if (answer.url.empty() || answer.type.empty()) {
		return;
	}
	// Set before the filter is applied: a reply that is then dropped still keeps `run` from asking
	// for the next type.
	is_answered = true;
	const bool is_known = std::any_of(
			answers.begin(), answers.end(), [&](const Answer &other) { return other.url == answer.url && other.type == answer.type; });
	if (!is_known && answers.size() < MAX_ANSWERS && (filter.empty() || answer.type.find(filter) >= 0)) {
		answers.push_back(answer);
	}
}

bool DeviceSearch::run(const Vector<String> &p_types) {
	const bool is_address = interface_name.is_valid_ip_address();
	const String way = is_address ? find_interface(interface_name) : interface_name;
	const Ref<NetSocket> socket(NetSocket::create());
	IP::Type ip_type = use_ipv6 ? IP::TYPE_IPV6 : IP::TYPE_IPV4;
	// Where a system can't be told the way, an address that the socket has says as much.
	if (socket.is_null() || socket->open(NetSocket::TYPE_UDP, ip_type) != OK || (is_address && way.empty()) ||
			socket->set_multicast_way(way, hops) == ERR_INVALID_PARAMETER ||
			socket->bind(IP_Address(is_address ? interface_name : "*"), uint16_t(local_port == 1 ? PORT : local_port)) != OK) {
		return false;
	}
	// Waiting inside a receive would overrun the deadlines below.
	socket->set_blocking_enabled(false);

	const OS &os = *OS::get_singleton();
	// The question tells this in whole seconds: 2500 ms asks for answers within 2, and 200 ms is
	// raised to 1000 and asks for 1.
	const uint64_t patience = MAX(timeout_msec, 1000);
	// In IPv6 the neighbours are one group, and the whole site another.
	const Vector<String> groups = use_ipv6 ? Vector<String>{ "FF02::C", "FF05::C" } : Vector<String>{ "239.255.255.250" };
	bool is_asked = false;
	for (int i = 0; i < p_types.size() && !is_answered; ++i) {
		for (const String &group : groups) {
			const CharString question = ("M-SEARCH * HTTP/1.1\r\nHOST: " + (use_ipv6 ? "[" + group + "]" : group) + ":" + itos(PORT) +
					"\r\nST: " + p_types[i] + "\r\nMAN: \"ssdp:discover\"\r\nMX: " + uitos(patience / 1000) + "\r\n\r\n")
												.utf8();
			int sent = 0;
			is_asked |= socket->sendto(reinterpret_cast<const uint8_t *>(question.get_data()), question.length(), sent, group, PORT) == OK;
		}
		// One group that took a question is enough to go on.
		if (!is_asked) {
			return false;
		}
		// Who answers late may have more to say, but not forever.
		const uint64_t last_end = os.get_ticks_msec() + patience * 2;
		// With a patience of 2000 ms, silence ends the wait after 2 seconds, and a steady stream
		// of packets after 4.
		uint64_t end = os.get_ticks_msec() + patience;
		while (os.get_ticks_msec() < MIN(end, last_end)) {
			char bytes[1536];
			int size = 0;
			IP_Address address;
			uint16_t port = 0;
			// One byte is kept free for the zero that ends the text.
			if (socket->recvfrom(reinterpret_cast<uint8_t *>(bytes), sizeof(bytes) - 1, size, address, port) == OK) {
				bytes[size] = 0;
				_take(bytes);
				end = os.get_ticks_msec() + patience;
			} else {
				os.delay_usec(500);
			}
		}
	}
	return true;
}
