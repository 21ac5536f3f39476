#include "core/network/http_client.h"

#include "core/engine/os.h"
#include "core/engine/version.h"
#include "core/network/stream_peer_ssl.h"
#include "core/object/class_db.h"

// What would start a line of its own in a request's head.
static bool has_line_break(const String &p_text) { return p_text.find_char('\r') >= 0 || p_text.find_char('\n') >= 0; }

HTTPClient::HTTPClient() { tcp_peer.instance(); }

HTTPClient::~HTTPClient() { close(); }

Error HTTPClient::connect_to_host(const String &p_host, int p_port, bool p_use_ssl, bool p_verify_host) {
	close();
	FAIL_IF_V(has_line_break(p_host), ERR_INVALID_PARAMETER);
	host_port = p_port;
	conn_host = p_host;
	tls_enabled = p_use_ssl;
	tls_verify_host = p_verify_host;

	const String lower_host = p_host.to_lower();
	if (lower_host.begins_with("http://")) {
		conn_host = p_host.right(7);
	} else if (lower_host.begins_with("https://")) {
		tls_enabled = true;
		conn_host = p_host.right(8);
	}
	FAIL_IF_V(conn_host.length() < HOST_MIN_LEN, ERR_INVALID_PARAMETER);
	if (conn_host.begins_with("[") && conn_host.ends_with("]")) {
		// As URLs write addresses with colons.
		conn_host = conn_host.substr(1, conn_host.length() - 2);
	}
	if (host_port < 0) {
		host_port = tls_enabled ? 443 : 80;
	}

	connection = tcp_peer;
	if (conn_host.is_valid_ip_address()) {
		return _connect_to_address(IP_Address(conn_host));
	}
	resolving = IP::get_singleton()->try_to_queue_hostname(conn_host);
	status = STATUS_RESOLVING;
	return OK;
}

Error HTTPClient::_connect_to_address(const IP_Address &p_address) {
	const Error err = tcp_peer->connect_to_host(p_address, uint16_t(host_port));
	status = err == OK ? STATUS_CONNECTING : STATUS_CANT_CONNECT;
	return err;
}

void HTTPClient::set_connection(const Ref<StreamPeer> &p_connection) {
	FAIL_IF(p_connection.is_null(), "Connection is not a reference to a valid StreamPeer object.");
	if (tls_enabled) {
		FAIL_NULL(Object::cast_to<StreamPeerSSL>(p_connection.ptr()), "Connection is not a reference to a valid StreamPeerSSL object.");
	}
	if (connection == p_connection) {
		return;
	}
	// Closing may drop the last other reference.
	const Ref<StreamPeer> kept = p_connection;
	close();
	connection = kept;
	status = STATUS_CONNECTED;
}

// `chunked_body` stays: callers ask how the body came also after its end.
void HTTPClient::_reset_body() {
	chunk_buffer.clear();
	chunk_remaining = 0;
	in_chunk_trailer = false;
	body_length = -1;
	body_remaining = 0;
	body_until_close = false;
}

void HTTPClient::close() {
	if (tcp_peer->get_status() != StreamPeerTCP::STATUS_NONE) {
		tcp_peer->disconnect_from_host();
	}
	connection.unref();
	status = STATUS_DISCONNECTED;
	method = METHOD_GET;
	if (resolving != IP::RESOLVER_INVALID_ID) {
		IP::get_singleton()->erase_resolve_item(resolving);
		resolving = IP::RESOLVER_INVALID_ID;
	}
	header_lines.clear();
	head_buffer.clear();
	response_code = 0;
	_reset_body();
}

Error HTTPClient::_break_connection() {
	close();
	status = STATUS_CONNECTION_ERROR;
	return ERR_CONNECTION_ERROR;
}

Error HTTPClient::poll() {
	switch (status) {
		case STATUS_DISCONNECTED: return ERR_UNCONFIGURED;
		case STATUS_RESOLVING: return _poll_resolving();
		case STATUS_CANT_RESOLVE: return ERR_CANT_RESOLVE;
		case STATUS_CONNECTING: return _poll_connecting();
		case STATUS_CANT_CONNECT: return ERR_CANT_CONNECT;
		case STATUS_CONNECTED:
		case STATUS_BODY: return _poll_connected();
		case STATUS_REQUESTING: return _read_head();
		case STATUS_CONNECTION_ERROR:
		case STATUS_SSL_HANDSHAKE_ERROR: break;
	}
	return ERR_CONNECTION_ERROR;
}

Error HTTPClient::_poll_resolving() {
	if (resolving == IP::RESOLVER_INVALID_ID) {
		resolving = IP::get_singleton()->try_to_queue_hostname(conn_host);
		return OK;
	}
	const IP::ResolverStatus answer = IP::get_singleton()->get_resolve_item_status(resolving);
	if (answer == IP::RESOLVER_STATUS_WAITING) {
		return OK;
	}
	if (answer != IP::RESOLVER_STATUS_DONE) {
		close();
		status = STATUS_CANT_RESOLVE;
		return ERR_CANT_RESOLVE;
	}
	const IP_Address address = IP::get_singleton()->get_resolve_item_address(resolving);
	IP::get_singleton()->erase_resolve_item(resolving);
	resolving = IP::RESOLVER_INVALID_ID;
	return _connect_to_address(address);
}

Error HTTPClient::_poll_connecting() {
	const StreamPeerTCP::Status peer_status = tcp_peer->get_status();
	if (peer_status == StreamPeerTCP::STATUS_CONNECTING) {
		return OK;
	}
	if (peer_status != StreamPeerTCP::STATUS_CONNECTED) {
		close();
		status = STATUS_CANT_CONNECT;
		return ERR_CANT_CONNECT;
	}
	if (tls_enabled) {
		return _poll_handshake();
	}
	status = STATUS_CONNECTED;
	return OK;
}

Error HTTPClient::_poll_handshake() {
	Ref<StreamPeerSSL> tls = connection;
	if (tls.is_valid()) {
		tls->poll();
	} else if (StreamPeerSSL *created = StreamPeerSSL::create()) {
		connection = tls = created;
		tls->set_blocking_handshake_enabled(false);
		tls->connect_to_stream(tcp_peer, tls_verify_host, conn_host);
	} else {
		PRINT_ERROR("TLS connections are not available.");
	}

	const StreamPeerSSL::Status tls_status = tls.is_valid() ? tls->get_status() : StreamPeerSSL::STATUS_ERROR;
	if (tls_status == StreamPeerSSL::STATUS_CONNECTED) {
		status = STATUS_CONNECTED;
	} else if (tls_status != StreamPeerSSL::STATUS_HANDSHAKING) {
		close();
		status = STATUS_SSL_HANDSHAKE_ERROR;
		return ERR_CANT_CONNECT;
	}
	return OK;
}

Error HTTPClient::_poll_connected() {
	// A server may close as soon as it has sent everything: what is still to be read, if anything, ends there.
	if (status == STATUS_BODY && !chunked_body && body_remaining == 0) {
		return OK;
	}
	// Other streams than these can't be asked.
	bool is_broken = false;
	if (StreamPeerSSL *tls = Object::cast_to<StreamPeerSSL>(connection.ptr())) {
		tls->poll();
		is_broken = tls->get_status() != StreamPeerSSL::STATUS_CONNECTED;
	} else if (StreamPeerTCP *peer = Object::cast_to<StreamPeerTCP>(connection.ptr())) {
		is_broken = peer->get_status() != StreamPeerTCP::STATUS_CONNECTED;
	}
	if (is_broken) {
		status = STATUS_CONNECTION_ERROR;
		return ERR_CONNECTION_ERROR;
	}
	return OK;
}

// What is there now, or everything in blocking mode.
Error HTTPClient::_receive_bytes(uint8_t *p_buffer, int p_bytes, int &r_received) {
	if (!blocking_mode_enabled) {
		return connection->get_partial_data(p_buffer, p_bytes, r_received);
	}
	const StreamPeerTCP *peer = Object::cast_to<StreamPeerTCP>(connection.ptr());
	if (!peer && tcp_peer->is_connected_to_host()) {
		// An encrypted connection lies on a TCP one.
		peer = tcp_peer.ptr();
	}
	r_received = 0;
	while (r_received < p_bytes) {
		int received = 0;
		const Error err = connection->get_partial_data(p_buffer + r_received, p_bytes - r_received, received);
		if (err == OK || err == ERR_FILE_EOF) {
			r_received += received;
		}
		if (err != OK) {
			return err;
		}
		if (received == 0 && peer) {
			peer->wait(NetSocket::POLL_TYPE_IN);
		}
	}
	return OK;
}

bool HTTPClient::_check_request_url(Method p_method, const String &p_url) {
	if (has_line_break(p_url)) {
		return false;
	}
	if (p_method == METHOD_CONNECT) {
		const int colon = p_url.find_char(':');
		return colon > 0 && colon < p_url.length() - 1;
	}
	return (p_method == METHOD_OPTIONS && p_url == "*") || p_url.begins_with("/") || p_url.begins_with("http://") ||
			p_url.begins_with("https://");
}

static bool has_line_break(const Vector<String> &p_lines) {
	return std::any_of(p_lines.begin(), p_lines.end(), [](const String &line) { return has_line_break(line); });
}

// `p_name` ends in its colon.
static bool has_header(const Vector<String> &p_headers, const char *p_name) {
	return std::any_of(p_headers.begin(), p_headers.end(), [p_name](const String &line) { return line.findn(p_name) == 0; });
}

// A macro, so that reports name the method that was called.
#define CHECK_REQUEST()                                                                                                                    \
	FAIL_INDEX_V(p_method, METHOD_MAX, ERR_INVALID_PARAMETER);                                                                             \
	FAIL_IF_V(!_check_request_url(p_method, p_url), ERR_INVALID_PARAMETER);                                                                \
	FAIL_IF_V(has_line_break(p_headers), ERR_INVALID_PARAMETER);                                                                           \
	FAIL_IF_V(status != STATUS_CONNECTED, ERR_INVALID_PARAMETER);                                                                          \
	FAIL_IF_V(connection.is_null(), ERR_INVALID_DATA)

Error HTTPClient::request(Method p_method, const String &p_url, const Vector<String> &p_headers, const String &p_body) {
	CHECK_REQUEST();
	const CharString body = p_body.utf8();
	return _send_request(p_method, p_url, p_headers,
			has_header(p_headers, "Content-Type:")
					? ""
					: "Content-Type: multipart/form-data; boundary=----WebKitFormBoundaryu4sv2H5BK6VH0Uts\r\n",
			reinterpret_cast<const uint8_t *>(body.get_data()), body.length());
}

Error HTTPClient::request_raw(Method p_method, const String &p_url, const Vector<String> &p_headers, const PoolByteArray &p_body) {
	CHECK_REQUEST();
	const PoolByteArray::Read body = p_body.read();
	return _send_request(p_method, p_url, p_headers, "", body.ptr(), body.size());
}

#undef CHECK_REQUEST

Error HTTPClient::_send_request(Method p_method, const String &p_url, const Vector<String> &p_headers, const char *p_last_header,
		const uint8_t *p_body, int p_body_size) {
	static constexpr const char *method_names[METHOD_MAX] = { "GET", "HEAD", "POST", "PUT", "DELETE", "OPTIONS", "TRACE", "CONNECT",
		"PATCH" };

	String head = String(method_names[p_method]) + " " + p_url + " HTTP/1.1\r\n";
	for (const String &header : p_headers) {
		// An empty line would end the head.
		if (!header.empty()) {
			head += header + "\r\n";
		}
	}
	if (!has_header(p_headers, "Host:")) {
		const bool is_default_port = host_port == (tls_enabled ? 443 : 80);
		const bool has_brackets = conn_host.find_char(':') >= 0 && conn_host.is_valid_ip_address();
		head += "Host: " + (has_brackets ? "[" + conn_host + "]" : conn_host) + (is_default_port ? String() : ":" + itos(host_port)) +
				"\r\n";
	}
	if (p_body_size > 0 && !has_header(p_headers, "Content-Length:")) {
		head += "Content-Length: " + itos(p_body_size) + "\r\n";
	}
	if (!has_header(p_headers, "User-Agent:")) {
		head += "User-Agent: QuenraEngine/" STRINGIFY(VERSION_MAJOR) "." STRINGIFY(VERSION_MINOR) "." VERSION_STATUS "." VERSION_BUILD
																								  " (" +
				OS::get_singleton()->get_name() + ")\r\n";
	}
	if (!has_header(p_headers, "Accept:")) {
		head += "Accept: */*\r\n";
	}
	const CharString head_bytes = (head + p_last_header + "\r\n").utf8();

	// In one write: a second small one would wait for the server to confirm the first.
	Vector<uint8_t> bytes;
	FAIL_IF_V(int64_t(head_bytes.length()) + p_body_size > INT_MAX, ERR_OUT_OF_MEMORY);
	if (bytes.resize(head_bytes.length() + p_body_size) != OK) {
		return ERR_OUT_OF_MEMORY;
	}
	std::copy_n(p_body, p_body_size, std::copy_n(head_bytes.get_data(), head_bytes.length(), bytes.ptrw()));
	const Error err = connection->put_data(bytes.ptr(), bytes.size());
	if (err != OK) {
		_break_connection();
		return err;
	}
	method = p_method;
	status = STATUS_REQUESTING;
	return OK;
}

String HTTPClient::query_string_from_dict(const Dictionary &p_fields) const {
	String query;
	const auto add = [&query](const String &p_key, Variant p_value) { query += "&" + p_key + "=" + String(p_value).http_escape(); };
	// On copies: an object's text comes from its script, which may change the dictionary.
	const Dictionary fields = p_fields.duplicate();
	for (Dictionary::Entry entry; fields.next_entry(entry);) {
		const String key = String(*entry.key).http_escape();
		if (entry.value->get_type() == Variant::NIL) {
			query += "&" + key;
		} else if (entry.value->get_type() == Variant::ARRAY) {
			const Array values = *entry.value;
			for (int i = 0; i < values.size(); ++i) {
				add(key, values[i]);
			}
		} else {
			add(key, *entry.value);
		}
	}
	return query.right(1);
}

void HTTPClient::_bind_methods() {
	ClassDB::bind_method({ "connect_to_host", "host", "port", "use_ssl", "verify_host" }, &HTTPClient::connect_to_host, -1, false, true);
	ClassDB::bind_method({ "set_connection", "connection" }, &HTTPClient::set_connection);
	ClassDB::bind_method({ "get_connection" }, &HTTPClient::get_connection);
	ClassDB::bind_method({ "request_raw", "method", "url", "headers", "body" }, &HTTPClient::request_raw);
	ClassDB::bind_method({ "request", "method", "url", "headers", "body" }, &HTTPClient::request, "");
	ClassDB::bind_method({ "close" }, &HTTPClient::close);
	ClassDB::bind_method({ "has_response" }, &HTTPClient::has_response);
	ClassDB::bind_method({ "is_response_chunked" }, &HTTPClient::is_response_chunked);
	ClassDB::bind_method({ "get_response_code" }, &HTTPClient::get_response_code);
	ClassDB::bind_method({ "get_response_headers" }, &HTTPClient::_get_response_headers);
	ClassDB::bind_method({ "get_response_headers_as_dictionary" }, &HTTPClient::get_response_headers_as_dictionary);
	ClassDB::bind_method({ "get_response_body_length" }, &HTTPClient::get_response_body_length);
	ClassDB::bind_method({ "read_response_body_chunk" }, &HTTPClient::read_response_body_chunk);
	ClassDB::bind_method({ "set_read_chunk_size", "bytes" }, &HTTPClient::set_read_chunk_size);
	ClassDB::bind_method({ "get_read_chunk_size" }, &HTTPClient::get_read_chunk_size);
	ClassDB::bind_method({ "set_blocking_mode", "enabled" }, &HTTPClient::set_blocking_mode);
	ClassDB::bind_method({ "is_blocking_mode_enabled" }, &HTTPClient::is_blocking_mode_enabled);
	ClassDB::bind_method({ "get_status" }, &HTTPClient::get_status);
	ClassDB::bind_method({ "poll" }, &HTTPClient::poll);
	ClassDB::bind_method({ "query_string_from_dict", "fields" }, &HTTPClient::query_string_from_dict);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "blocking_mode_enabled"), "set_blocking_mode", "is_blocking_mode_enabled");
	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "connection", PROPERTY_HINT_RESOURCE_TYPE, "StreamPeer", 0), "set_connection", "get_connection");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "read_chunk_size", PROPERTY_HINT_RANGE, "256,16777216"), "set_read_chunk_size",
			"get_read_chunk_size");

	BIND_ENUM_CONSTANT(METHOD_GET);
	BIND_ENUM_CONSTANT(METHOD_HEAD);
	BIND_ENUM_CONSTANT(METHOD_POST);
	BIND_ENUM_CONSTANT(METHOD_PUT);
	BIND_ENUM_CONSTANT(METHOD_DELETE);
	BIND_ENUM_CONSTANT(METHOD_OPTIONS);
	BIND_ENUM_CONSTANT(METHOD_TRACE);
	BIND_ENUM_CONSTANT(METHOD_CONNECT);
	BIND_ENUM_CONSTANT(METHOD_PATCH);
	BIND_ENUM_CONSTANT(METHOD_MAX);

	BIND_ENUM_CONSTANT(STATUS_DISCONNECTED);
	BIND_ENUM_CONSTANT(STATUS_RESOLVING);
	BIND_ENUM_CONSTANT(STATUS_CANT_RESOLVE);
	BIND_ENUM_CONSTANT(STATUS_CONNECTING);
	BIND_ENUM_CONSTANT(STATUS_CANT_CONNECT);
	BIND_ENUM_CONSTANT(STATUS_CONNECTED);
	BIND_ENUM_CONSTANT(STATUS_REQUESTING);
	BIND_ENUM_CONSTANT(STATUS_BODY);
	BIND_ENUM_CONSTANT(STATUS_CONNECTION_ERROR);
	BIND_ENUM_CONSTANT(STATUS_SSL_HANDSHAKE_ERROR);

	static constexpr struct {
		const char *name;
		int code;
	} response_codes[] = {
#define RESPONSE_CODE_ENTRY(m_name, m_code) { #m_name, m_code },
		HTTP_RESPONSE_CODES(RESPONSE_CODE_ENTRY)
#undef RESPONSE_CODE_ENTRY
	};
	for (const auto &response : response_codes) {
		ClassDB::bind_integer_constant(get_class_static(), enum_class_name<ResponseCode>(), response.name, response.code);
	}
}
