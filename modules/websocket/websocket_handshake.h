// The exchange of HTTP headers that opens a WebSocket, as text and for both sides.
//
//	WebSocketHandshake request;
//	const String fault = request.parse_request(text);
//	if (fault.empty() && request.choose_protocol(known, protocol)) send(make_response(request.get_header("sec-websocket-key"), protocol));
#pragma once

#include "core/containers/map.h"
#include "core/network/stream_peer.h"

class WebSocketHandshake {
	// By their names in lower case. What comes more than once is joined by commas.
	Map<String, String> headers;

	String _parse_headers(const Vector<String> &p_lines);
	String _expect(const char *p_name, const String &p_value, bool p_any_case = true) const;

public:
	// Of either side's headers, with the empty line that ends them.
	static constexpr int MAX_SIZE = 4096;

	// Reads on into `r_bytes`, where `r_position` bytes are already, and nothing behind the empty line. OK when that has come: the text
	// ends in a zero then. ERR_BUSY when more is to come.
	static Error read_headers(StreamPeer &p_stream, char (&r_bytes)[MAX_SIZE], int &r_position);

	// A random one for the client's request, and what the server makes of it.
	static String make_handshake_key();
	static String compute_key_response(const String &p_key);

	// The host goes with its port where that isn't the usual one. Empty when a part holds a line break, which would begin a header.
	static String make_request(const String &p_host, const String &p_path, const String &p_key, const Vector<String> &p_protocols,
			const Vector<String> &p_custom_headers);
	static String make_response(const String &p_key, const String &p_protocol);

	// Both say what is wrong; an empty text means nothing. Protocols are looked at apart.
	String parse_request(const char *p_text);
	String parse_response(const char *p_text, const String &p_key);

	bool has_header(const char *p_name) const { return headers.has(p_name); }
	String get_header(const char *p_name) const;
	// The first one in the client's order that the server knows, or none when neither side names any. False when they don't get
	// together.
	bool choose_protocol(const Vector<String> &p_known, String &r_protocol) const;
};
