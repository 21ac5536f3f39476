// How the client reads answers. Nothing here trusts the server: every length is checked before it counts.
#include "core/network/http_client.h"

#include <string_view>

static bool ends_with(const Vector<uint8_t> &p_bytes, std::string_view p_end) {
	return std::string_view(reinterpret_cast<const char *>(p_bytes.ptr()), p_bytes.size()).ends_with(p_end);
}

// Byte by byte, so that nothing of the body is taken.
Error HTTPClient::_read_head() {
	for (;;) {
		uint8_t byte = 0;
		int received = 0;
		const Error err = _receive_bytes(&byte, 1, received);
		// Nothing more has come for now. head_buffer keeps the part that has, and the next call
		// goes on from there.
		if (err == OK && received == 0) {
			return OK;
		}
		if (err != OK || byte == 0 || head_buffer.size() == HEAD_MAX_LEN) {
			return _break_connection();
		}
		head_buffer.push_back(byte);
		if (byte == '\n' && (ends_with(head_buffer, "\n\n") || ends_with(head_buffer, "\r\n\r\n"))) {
			return _parse_head() ? OK : _break_connection();
		}
	}
}

static String decode_head(const Vector<uint8_t> &p_bytes) {
	String text;
	if (text.parse_utf8(reinterpret_cast<const char *>(p_bytes.ptr()), p_bytes.size())) {
		// Old servers write names in Latin-1, whose bytes are the characters.
		text = String();
		for (const uint8_t byte : p_bytes) {
			text += CharType(byte);
		}
	}
	return text;
}

// 18 digits always fit.
static bool parse_length(const String &p_text, int64_t &r_length) {
	const CharType *text = p_text.c_str();
	const bool is_number = std::all_of(text, text + p_text.length(), [](CharType unit) { return unit >= '0' && unit <= '9'; });
	// all_of holds for an empty text too, so that is refused apart. A sign is no digit: "-1" fails
	// and can't pass for the -1 that means no length.
	if (!is_number || p_text.empty() || p_text.length() > 18) {
		return false;
	}
	r_length = p_text.to_int64();
	return true;
}

// False when the body's length makes no sense.
bool HTTPClient::_parse_head() {
	const Vector<String> pieces = decode_head(head_buffer).split("\n");
	_reset_body();
	chunked_body = false;
	head_buffer.clear();
	header_lines.clear();
	// Stands when the first line doesn't begin with "HTTP"; that line is then kept among the
	// headers.
	response_code = 200;
	bool keep_alive = false;

	for (int i = 0; i < pieces.size(); ++i) {
		const String line = pieces[i].strip_edges();
		if (line.empty()) {
			continue;
		}
		const String key = line.to_lower();
		const String value = line.right(line.find_char(':') + 1).strip_edges();
		if (key.begins_with("content-length:")) {
			if (!parse_length(value, body_length)) {
				return false;
			}
		} else if (key.begins_with("transfer-encoding:")) {
			// Only the last coding matters: "gzip, chunked" counts, and a further line of this
			// name can't undo it.
			chunked_body |= value.to_lower().ends_with("chunked");
		} else if (key.begins_with("connection:")) {
			keep_alive = value.to_lower().begins_with("keep-alive");
		}
		if (i == 0 && pieces[i].begins_with("HTTP")) {
			response_code = pieces[i].get_slicec(' ', 1).to_int();
		} else {
			header_lines.push_back(line);
		}
	}

	// Word that the answer will come: that one is read next.
	if (response_code >= 100 && response_code < 200 && response_code != RESPONSE_SWITCHING_PROTOCOLS) {
		// The status stays as it is and head_buffer is empty already, so _read_head can start on
		// the next head. With the lines gone, has_response stays false meanwhile.
		header_lines.clear();
		return true;
	}
	// Some answers have no body, whatever they announce.
	if (method == METHOD_HEAD) {
		chunked_body = false;
		// A length of 0 still leads to STATUS_BODY; the first read then returns nothing and sets
		// STATUS_CONNECTED.
		body_length = 0;
	} else if (response_code == RESPONSE_NO_CONTENT || response_code == RESPONSE_NOT_MODIFIED) {
		chunked_body = false;
		// An announced 1234 becomes 0, while -1 stays -1, which skips STATUS_BODY altogether.
		body_length = MIN(body_length, int64_t(0));
	}
	body_remaining = MAX(body_length, int64_t(0));
	// What tells no length ends with the connection, unless that is to go on.
	const bool can_have_body = method != METHOD_CONNECT && response_code != RESPONSE_SWITCHING_PROTOCOLS &&
			response_code != RESPONSE_NO_CONTENT && response_code != RESPONSE_NOT_MODIFIED;
	body_until_close = body_length < 0 && !chunked_body && !keep_alive && can_have_body;
	status = body_length >= 0 || chunked_body || body_until_close ? STATUS_BODY : STATUS_CONNECTED;
	return true;
}

// Fails when the lines were fetched before, as well as when no answer has come. Fetching clears
// them, which also turns has_response false.
Error HTTPClient::get_response_headers(List<String> *r_headers) {
	if (header_lines.empty()) {
		return ERR_INVALID_PARAMETER;
	}
	for (const String &line : header_lines) {
		r_headers->push_back(line);
	}
	header_lines.clear();
	return OK;
}

PoolStringArray HTTPClient::_get_response_headers() {
	PoolStringArray lines;
	lines.resize(header_lines.size());
	std::copy(header_lines.begin(), header_lines.end(), lines.write().ptr());
	header_lines.clear();
	return lines;
}

// Splits at the first colon only, so "Host: a:80" gives "a:80". A later line replaces an earlier
// one of exactly the same name, and lines without a colon are dropped.
Dictionary HTTPClient::get_response_headers_as_dictionary() {
	Dictionary headers;
	for (const String &line : header_lines) {
		const int colon = line.find_char(':');
		if (colon >= 0) {
			headers[line.left(colon).strip_edges()] = line.right(colon + 1).strip_edges();
		}
	}
	header_lines.clear();
	return headers;
}

PoolByteArray HTTPClient::read_response_body_chunk() {
	FAIL_IF_V(status != STATUS_BODY, PoolByteArray());
	PoolByteArray piece;
	const char *fault = nullptr;
	const Error err = chunked_body ? _read_chunked_body(piece, fault) : _read_plain_body(piece);
	if (fault) {
		PRINT_ERROR(fault);
		status = STATUS_CONNECTION_ERROR;
	} else if (err != OK) {
		// close comes first, so the status set below is the one that stays.
		close();
		status = err == ERR_FILE_EOF ? STATUS_DISCONNECTED : STATUS_CONNECTION_ERROR;
	} else if (!chunked_body && body_remaining == 0 && !body_until_close) {
		// A chunked body sets this itself after its trailer. One that lasts until the connection
		// closes keeps body_remaining at 0, so it must be left out here.
		status = STATUS_CONNECTED;
	}
	return piece;
}

// At most one chunk, when it is complete.
Error HTTPClient::_read_chunked_body(PoolByteArray &r_chunk, const char *&r_fault) {
	int received = 0;
	while (chunk_remaining == 0) {
		uint8_t byte = 0;
		const Error err = _receive_bytes(&byte, 1, received);
		if (err != OK || received == 0) {
			return err;
		}
		chunk_buffer.push_back(byte);
		if (!in_chunk_trailer) {
			r_fault = _parse_chunk_size();
			if (r_fault || in_chunk_trailer) {
				// After the size 0 this returns an empty piece while the status is still
				// STATUS_BODY; the trailer is read by the next call.
				return OK;
			}
		} else if (chunk_buffer.size() == 2 ? ends_with(chunk_buffer, "\r\n") : ends_with(chunk_buffer, "\r\n\r\n")) {
			// Without trailer lines just "\r\n" follows the size 0; with them the end looks like
			// "A: 1\r\n\r\n".
			in_chunk_trailer = false;
			chunk_buffer.clear();
			status = STATUS_CONNECTED;
			return OK;
		} else if (chunk_buffer.size() == HEAD_MAX_LEN) {
			r_fault = "HTTP Chunk trailer too big!!";
			return OK;
		}
	}

	const int size = chunk_buffer.size();
	// The missing bytes are the last ones of the buffer. For a chunk of 5 bytes it holds 7; when 3
	// have come, 4 remain and the next goes to 7 - 4 = 3.
	const Error err = _receive_bytes(chunk_buffer.ptrw() + size - chunk_remaining, chunk_remaining, received);
	chunk_remaining -= received;
	if (chunk_remaining == 0) {
		if (ends_with(chunk_buffer, "\r\n")) {
			r_chunk.load(chunk_buffer.ptr(), size - 2);
			chunk_buffer.clear();
		} else {
			r_fault = "HTTP Invalid chunk terminator (not \\r\\n)";
		}
	}
	return err;
}

// Makes room for the chunk when its first line is complete. Returns what is wrong with that line, or null.
const char *HTTPClient::_parse_chunk_size() {
	const int line_length = chunk_buffer.size() - 2;
	// No size has that many digits, even with a short extension behind it.
	if (line_length > 30) {
		return "HTTP Invalid chunk hex len";
	}
	if (line_length <= 0 || !ends_with(chunk_buffer, "\r\n")) {
		return nullptr;
	}
	int size = 0;
	for (int i = 0; i < line_length; ++i) {
		const uint8_t byte = chunk_buffer[i];
		// Turns 'A' to 'F' into 'a' to 'f'. "1A" gives 1, then 1 * 16 + 10 = 26.
		const uint8_t letter = byte | 0x20;
		if (byte >= '0' && byte <= '9') {
			size = size * 16 + byte - '0';
		} else if (letter >= 'a' && letter <= 'f') {
			size = size * 16 + letter - 'a' + 10;
		} else {
			return "HTTP Chunk len not in hex!!";
		}
		// Tested at every digit, so size can't overflow: at most 16777216 * 16 + 15 is reached,
		// which fits an int.
		if (size > CHUNK_MAX_LEN) {
			return "HTTP Chunk too big!! >16mb";
		}
	}
	if (size == 0) {
		in_chunk_trailer = true;
		chunk_buffer.clear();
	} else if (chunk_buffer.resize(size + 2) == OK) {
		// The two extra bytes are the line break behind the chunk. Its data overwrites the size
		// line, and a value above 0 ends the loop in _read_chunked_body.
		chunk_remaining = size + 2;
	} else {
		return "There is no memory for the chunk.";
	}
	return nullptr;
}

Error HTTPClient::_read_plain_body(PoolByteArray &r_piece) {
	// With 100000 bytes left and pieces of 65536 this reads 65536, then 34464. The smaller value
	// fits an int, so the cast loses nothing.
	const int wanted = body_until_close ? read_chunk_size : int(MIN(body_remaining, int64_t(read_chunk_size)));
	Error err = r_piece.resize(wanted);
	if (err != OK) {
		return err;
	}
	PoolByteArray::Write bytes = r_piece.write();
	int count = 0;
	// count grows before err is looked at, so bytes that arrive together with an error are kept.
	for (int received = 0; err == OK && count < wanted; count += received) {
		err = _receive_bytes(bytes.ptr() + count, wanted - count, received);
		if (received == 0) {
			break;
		}
	}
	// The write access must end before the array can be resized.
	bytes.release();
	r_piece.resize(count);
	body_remaining -= body_until_close ? 0 : count;
	return err;
}

void HTTPClient::set_read_chunk_size(int p_size) {
	FAIL_IF(p_size < 256 || p_size > (1 << 24));
	read_chunk_size = p_size;
}
