#include "modules/websocket/websocket_handshake.h"

#include "core/crypto/crypto_core.h"

#include <algorithm>
#include <random>

static constexpr const char *PROTOCOL_HEADER = "sec-websocket-protocol";

Error WebSocketHandshake::read_headers(StreamPeer &p_stream, char (&r_bytes)[MAX_SIZE], int &r_position) {
	while (r_position < MAX_SIZE) {
		int received = 0;
		// One by one: what follows is for whoever reads frames.
		if (p_stream.get_partial_data(reinterpret_cast<uint8_t *>(r_bytes) + r_position, 1, received) != OK) {
			return FAILED;
		}
		if (received == 0) {
			return ERR_BUSY;
		}
		++r_position;
		if (r_position > 4 && memcmp(r_bytes + r_position - 4, "\r\n\r\n", 4) == 0) {
			r_bytes[r_position - 4] = 0;
			return OK;
		}
	}
	return ERR_OUT_OF_MEMORY;
}

String WebSocketHandshake::make_handshake_key() {
	// Backed by the processor's or the system's generator, as masks are.
	std::random_device random;
	uint32_t bytes[4];
	for (uint32_t &four : bytes) {
		four = random();
	}
	return CryptoCore::b64_encode_string(reinterpret_cast<const uint8_t *>(bytes), sizeof(bytes));
}

String WebSocketHandshake::compute_key_response(const String &p_key) {
	const Vector<uint8_t> digest = (p_key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11").sha1_buffer();
	return CryptoCore::b64_encode_string(digest.ptr(), digest.size());
}

String WebSocketHandshake::make_request(const String &p_host, const String &p_path, const String &p_key, const Vector<String> &p_protocols,
		const Vector<String> &p_custom_headers) {
	Vector<String> lines;
	lines.push_back("GET " + p_path + " HTTP/1.1");
	lines.push_back("Host: " + p_host);
	lines.push_back("Upgrade: websocket");
	lines.push_back("Connection: Upgrade");
	lines.push_back("Sec-WebSocket-Key: " + p_key);
	lines.push_back("Sec-WebSocket-Version: 13");
	if (!p_protocols.empty()) {
		lines.push_back("Sec-WebSocket-Protocol: " + String(",").join(p_protocols));
	}
	lines.append_array(p_custom_headers);
	String request;
	for (const String &line : lines) {
		if (line.find_char('\r') >= 0 || line.find_char('\n') >= 0) {
			return String();
		}
		request += line + "\r\n";
	}
	return request + "\r\n";
}

String WebSocketHandshake::make_response(const String &p_key, const String &p_protocol) {
	return "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: " +
			compute_key_response(p_key) + "\r\n" + (p_protocol.empty() ? String() : "Sec-WebSocket-Protocol: " + p_protocol + "\r\n") +
			"\r\n";
}

String WebSocketHandshake::_parse_headers(const Vector<String> &p_lines) {
	headers.clear();
	for (int i = 1; i < p_lines.size(); ++i) {
		const String &line = p_lines[i];
		const int colon = line.find_char(':');
		if (colon < 1 || colon == line.length() - 1) {
			return "Invalid header -> " + line + ".";
		}
		const String name = line.left(colon).to_lower(), value = line.right(colon + 1).strip_edges();
		if (auto *E = headers.find(name)) {
			E->value() += "," + value;
		} else {
			headers[name] = value;
		}
	}
	return String();
}

String WebSocketHandshake::get_header(const char *p_name) const {
	const auto *E = headers.find(p_name);
	return E ? E->value() : String();
}

String WebSocketHandshake::_expect(const char *p_name, const String &p_value, bool p_any_case) const {
	const String value = get_header(p_name);
	return (p_any_case ? value.to_lower() : value) == p_value
			? String()
			: String("Missing or invalid header '") + p_name + "'. Expected value '" + p_value + "'.";
}

static String _find_first(std::initializer_list<String> p_faults) {
	for (const String &fault : p_faults) {
		if (!fault.empty()) {
			return fault;
		}
	}
	return String();
}

static String _check_count(const Vector<String> &p_lines) {
	return p_lines.size() < 4 ? "Not enough response headers, got: " + itos(p_lines.size()) + ", expected >= 4." : String();
}

String WebSocketHandshake::parse_request(const char *p_text) {
	const Vector<String> lines = String(p_text).split("\r\n");
	String fault = _check_count(lines);
	if (!fault.empty()) {
		return fault;
	}
	const Vector<String> words = lines[0].split(" ", false);
	if (words.size() < 3) {
		return "Invalid protocol or status code.";
	}
	if (words[0] != "GET" || words[2] != "HTTP/1.1") {
		return "Invalid method or HTTP version.";
	}
	fault = _parse_headers(lines);
	if (!fault.empty()) {
		return fault;
	}
	const auto require = [this](const char *name) { return has_header(name) ? String() : String("Missing header '") + name + "'."; };
	return _find_first({ _expect("upgrade", "websocket"), _expect("sec-websocket-version", "13"), require("sec-websocket-key"),
			require("connection") });
}

String WebSocketHandshake::parse_response(const char *p_text, const String &p_key) {
	const Vector<String> lines = String(p_text).split("\r\n");
	String fault = _check_count(lines);
	if (!fault.empty()) {
		return fault;
	}
	const Vector<String> words = lines[0].split(" ", false);
	if (words.size() < 2 || words[0] != "HTTP/1.1" || words[1] != "101") {
		return "Invalid protocol or status code.";
	}
	fault = _parse_headers(lines);
	if (!fault.empty()) {
		return fault;
	}
	// It may be one of several options.
	const Vector<String> options = get_header("connection").to_lower().split(",");
	const bool is_upgrade = std::any_of(
			options.ptr(), options.ptr() + options.size(), [](const String &option) { return option.strip_edges() == "upgrade"; });
	return _find_first({ is_upgrade ? String() : _expect("connection", "upgrade"), _expect("upgrade", "websocket"),
			_expect("sec-websocket-accept", compute_key_response(p_key), false) });
}

bool WebSocketHandshake::choose_protocol(const Vector<String> &p_known, String &r_protocol) const {
	if (!has_header(PROTOCOL_HEADER)) {
		return p_known.empty();
	}
	for (const String &offered : get_header(PROTOCOL_HEADER).split(",")) {
		const String name = offered.strip_edges();
		if (p_known.find(name) >= 0) {
			r_protocol = name;
			return true;
		}
	}
	return false;
}
