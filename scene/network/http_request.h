// Fetches one thing from a web server at a time and tells the outcome by "request_completed". It follows redirects, can write what
// comes to a file, and gives up on what takes too long or gets too big.
//
//	http_request.connect("request_completed", self, "_on_page")
//	http_request.request("https://example.org/page")
//
// The request advances with each frame, or on a thread of its own. A node that leaves the tree gives its request up silently. A file is
// written only by an answer that comes whole: until then, the one that was there before stays.
#pragma once

#include "core/base/thread.h"
#include "core/files/file_access.h"
#include "core/network/http_client.h"
#include "scene/tree/node.h"

class Timer;

class HTTPRequest : public Node {
	OBJECT_CLASS(HTTPRequest, Node);

public:
	enum Result : int {
		RESULT_SUCCESS,
		RESULT_CHUNKED_BODY_SIZE_MISMATCH,
		RESULT_CANT_CONNECT,
		RESULT_CANT_RESOLVE,
		RESULT_CONNECTION_ERROR,
		RESULT_SSL_HANDSHAKE_ERROR,
		RESULT_NO_RESPONSE,
		RESULT_BODY_SIZE_LIMIT_EXCEEDED,
		// For scripts.
		RESULT_REQUEST_FAILED,
		RESULT_DOWNLOAD_FILE_CANT_OPEN,
		RESULT_DOWNLOAD_FILE_WRITE_ERROR,
		RESULT_REDIRECT_LIMIT_REACHED,
		RESULT_TIMEOUT,
	};

private:
	struct Target {
		String host;
		int port = 80;
		bool use_ssl = false;
		// With the query.
		String path;

		// Sites move from their name to the one with "www.", and back.
		bool is_same_host(const Target &p_other) const {
			return host.to_lower().trim_prefix("www.") == p_other.host.to_lower().trim_prefix("www.");
		}
		bool is_same_server(const Target &p_other) const {
			return host.nocasecmp_to(p_other.host) == 0 && port == p_other.port && use_ssl == p_other.use_ssl;
		}
	};

	// While a thread runs, all but the atomic members from here to `file` belong to it.
	Target target;
	bool validate_ssl = false;
	HTTPClient::Method method = HTTPClient::METHOD_GET;
	Vector<String> headers;
	String request_data;
	Ref<HTTPClient> client;
	bool request_sent = false;
	bool got_response = false;
	int response_code = 0;
	PoolStringArray response_headers;
	PoolByteArray body;
	FileAccessRef file;
	// -1 while none is announced.
	std::atomic<int64_t> body_length = -1;
	std::atomic<int64_t> downloaded = 0;
	int redirections = 0;

	bool requesting = false;
	// Counts requests, so that what is left of an old one can't be taken for a newer one's outcome.
	int64_t request_number = 0;
	String download_to_file;
	int64_t body_size_limit = -1;
	int max_redirects = 8;
	// In seconds; 0 to wait for ever.
	int timeout = 0;
	Timer *timer;

	bool use_threads = false;
	std::atomic<bool> thread_request_quit = false;
	Thread thread;

	static Error _parse_url(const String &p_url, Target &r_target);
	bool _redirect(const String &p_location);
	void _keep_from_others(const Target &p_former);
	void _reset_response();
	void _drop_file();

	// Goes on as long as something arrives, but not for long. True when the request has ended, as with the steps below.
	bool _advance();
	bool _update_connection();
	bool _send_or_finish();
	bool _read_body();
	bool _finish_body();
	bool _examine_response(bool &r_has_ended);
	// Both tell how the request went, and return true like the steps that end it.
	bool _end(Result p_result);
	bool _end_with_response(Result p_result, const PoolByteArray &p_body = PoolByteArray());
	void _worker_main();

	void _request_done(int p_result, int p_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, int64_t p_number);
	void _redirect_request(const String &p_url) {}

protected:
	// Ends a request that takes too long.
	void _timeout();
	static void _bind_methods();
	void _notification(int p_what);

public:
	HTTPRequest();
	~HTTPRequest() override;

	Error request(const String &p_url, const Vector<String> &p_custom_headers = Vector<String>(), bool p_ssl_validate_domain = true,
			HTTPClient::Method p_method = HTTPClient::METHOD_GET, const String &p_request_data = "");
	// Without a signal.
	void cancel_request();
	HTTPClient::Status get_http_client_status() const { return client->get_status(); }

	// Settings can't change during a request.
	void set_use_threads(bool p_use);
	bool is_using_threads() const { return use_threads; }
	// In bytes; -1 for none.
	void set_body_size_limit(int64_t p_bytes);
	int64_t get_body_size_limit() const { return body_size_limit; }
	// Empty to keep what comes in memory.
	void set_download_file(const String &p_file);
	String get_download_file() const { return download_to_file; }
	// The most that is read at once, in bytes.
	void set_download_chunk_size(int p_chunk_size);
	int get_download_chunk_size() const { return client->get_read_chunk_size(); }

	// -1 for no limit.
	void set_max_redirects(int p_max) { max_redirects = p_max; }
	int get_max_redirects() const { return max_redirects; }
	void set_timeout(int p_timeout);
	int get_timeout() const { return timeout; }

	int64_t get_downloaded_bytes() const { return downloaded; }
	int64_t get_body_size() const { return body_length; }
};
