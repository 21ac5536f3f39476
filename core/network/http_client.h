// One connection to a web server that carries one request at a time. It is a state machine, and nothing runs in the background: call `poll`
// until the status tells the outcome, then read the body piece by piece.
//
//	client->connect_to_host("example.org");
//	... poll() until STATUS_CONNECTED ...
//	client->request(HTTPClient::METHOD_GET, "/index.html", headers);
//	... poll() while STATUS_REQUESTING ...
//	while (client->get_status() == HTTPClient::STATUS_BODY) ... read_response_body_chunk() ...
//
// When all is read the status is STATUS_CONNECTED again, ready for the next request, or STATUS_DISCONNECTED when the server has
// closed the connection. A client belongs to one thread at a time; in blocking mode that thread waits for what it reads.
#pragma once

#include "core/network/http_response_codes.h"
#include "core/network/ip.h"
#include "core/network/stream_peer_tcp.h"

#include <atomic>

class HTTPClient : public Reference {
	OBJECT_CLASS(HTTPClient, Reference);

public:
	enum Status : int {
		STATUS_DISCONNECTED,
		STATUS_RESOLVING,
		STATUS_CANT_RESOLVE,
		STATUS_CONNECTING,
		STATUS_CANT_CONNECT,
		STATUS_CONNECTED,
		STATUS_REQUESTING,
		STATUS_BODY,
		STATUS_CONNECTION_ERROR,
		STATUS_SSL_HANDSHAKE_ERROR,
	};

	enum Method : int {
		METHOD_GET,
		METHOD_HEAD,
		METHOD_POST,
		METHOD_PUT,
		METHOD_DELETE,
		METHOD_OPTIONS,
		METHOD_TRACE,
		METHOD_CONNECT,
		METHOD_PATCH,
		METHOD_MAX,
	};

	enum ResponseCode : int {
#define RESPONSE_CODE_ENTRY(m_name, m_code) m_name = m_code,
		HTTP_RESPONSE_CODES(RESPONSE_CODE_ENTRY)
#undef RESPONSE_CODE_ENTRY
	};

private:
	enum {
		HOST_MIN_LEN = 4,
		// Of an answer's head, and of the trailer of its body, in bytes.
		HEAD_MAX_LEN = 1 << 18,
		CHUNK_MAX_LEN = 1 << 24,
	};

	// Others may ask while a thread works on the request.
	std::atomic<Status> status = STATUS_DISCONNECTED;
	// The place in the queue of names; none while all are taken.
	int resolving = IP::RESOLVER_INVALID_ID;
	int host_port = -1;
	String conn_host;
	bool tls_enabled = false;
	bool tls_verify_host = false;
	bool blocking_mode_enabled = false;

	// Of the request under way: some are answered without a body.
	Method method = METHOD_GET;
	Vector<uint8_t> head_buffer;
	int response_code = 0;
	// The lines of the last answer, until they are fetched.
	Vector<String> header_lines;

	bool chunked_body = false;
	// The line with the chunk's size, then the chunk with its line break, at last the trailer.
	Vector<uint8_t> chunk_buffer;
	int chunk_remaining = 0;
	bool in_chunk_trailer = false;
	// As announced; -1 when it was not.
	int64_t body_length = -1;
	int64_t body_remaining = 0;
	bool body_until_close = false;
	int read_chunk_size = 65536;

	Ref<StreamPeerTCP> tcp_peer;
	// What requests are written to: `tcp_peer`, a TLS stream over it, or what `set_connection` was given.
	Ref<StreamPeer> connection;

	void _reset_body();
	Error _break_connection();
	Error _connect_to_address(const IP_Address &p_address);
	Error _poll_resolving();
	Error _poll_connecting();
	Error _poll_handshake();
	Error _poll_connected();
	Error _receive_bytes(uint8_t *p_buffer, int p_bytes, int &r_received);

	static bool _check_request_url(Method p_method, const String &p_url);
	Error _send_request(Method p_method, const String &p_url, const Vector<String> &p_headers, const char *p_last_header,
			const uint8_t *p_body, int p_body_size);

	Error _read_head();
	bool _parse_head();
	Error _read_chunked_body(PoolByteArray &r_chunk, const char *&r_fault);
	const char *_parse_chunk_size();
	Error _read_plain_body(PoolByteArray &r_piece);

	PoolStringArray _get_response_headers();

protected:
	static void _bind_methods();

public:
	HTTPClient();
	~HTTPClient() override;

	// The port is the scheme's own when it is negative. "http://" and "https://" in front of the host are understood.
	Error connect_to_host(const String &p_host, int p_port = -1, bool p_use_ssl = false, bool p_verify_host = true);
	// Takes a connection that stands already.
	void set_connection(const Ref<StreamPeer> &p_connection);
	Ref<StreamPeer> get_connection() const { return connection; }
	void close();
	Error poll();
	Status get_status() const { return status; }
	void set_blocking_mode(bool p_enabled) { blocking_mode_enabled = p_enabled; }
	bool is_blocking_mode_enabled() const { return blocking_mode_enabled; }

	// Header lines are sent as they are given; those that a request needs are added when they are missing.
	Error request(Method p_method, const String &p_url, const Vector<String> &p_headers, const String &p_body = String());
	Error request_raw(Method p_method, const String &p_url, const Vector<String> &p_headers, const PoolByteArray &p_body);
	String query_string_from_dict(const Dictionary &p_fields) const;

	bool has_response() const { return !header_lines.empty(); }
	bool is_response_chunked() const { return chunked_body; }
	int get_response_code() const { return response_code; }
	// Header lines can be fetched once, in one of the two forms.
	Error get_response_headers(List<String> *r_headers);
	Dictionary get_response_headers_as_dictionary();
	int64_t get_response_body_length() const { return body_length; }
	// Empty while nothing has come.
	PoolByteArray read_response_body_chunk();
	// The most that one read returns, in bytes; chunks that the server made come whole.
	void set_read_chunk_size(int p_size);
	int get_read_chunk_size() const { return read_chunk_size; }
};
