/*
 * Takes an `HTTPClient` through connecting, sending, the answer's head and its body, one small
 * step at a time. `_advance` runs the steps, called by the frame notification or by `_worker_main`
 * on a thread, and `_update_connection` picks each from the client's status. A redirect rewrites
 * `target` and starts over within the same request. A step that ends the request queues
 * `_request_done`, which cleans up through `cancel_request` on the main thread and then emits the
 * signal. The worker must be joined before anyone else touches what it works on.
 */
#include "scene/network/http_request.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "scene/tree/timer.h"

HTTPRequest::HTTPRequest() : client(memnew(HTTPClient)), timer(memnew(Timer)) {
	timer->set_one_shot(true);
	timer->connect("timeout", this, "_timeout");
	add_child(timer);
}

// The worker uses this object's members, so it has to be gone before they are. Without the flag,
// the wait would last until the request ends by itself.
HTTPRequest::~HTTPRequest() {
	thread_request_quit = true;
	if (thread.is_started()) {
		thread.wait_to_finish();
	}
	_drop_file();
}

// What a URL has behind "#" is for whoever shows the page.
static String cut_fragment(const String &p_url) { return p_url.substr(0, p_url.find("#")); }

Error HTTPRequest::_parse_url(const String &p_url, Target &r_target) {
	const String scheme = p_url.substr(0, 8).to_lower();
	const bool use_ssl = scheme == "https://";
	if (!use_ssl && !scheme.begins_with("http://")) {
		FAIL_NOW_V(ERR_INVALID_PARAMETER, "Malformed URL: " + p_url + ".");
	}
	// Without a "#", `find` gives -1, which `substr` takes as everything up to the end.
	String url = cut_fragment(p_url.substr(use_ssl ? 8 : 7));
	FAIL_IF_V(url.length() < 1, ERR_INVALID_PARAMETER, "URL too short: " + url + ".");
	// The host ends at the first "/" or "?", whichever comes first: "a.b?x=/y" has the host "a.b".
	const int host_length = url.get_slice("/", 0).get_slice("?", 0).length();
	String path = url.substr(host_length);
	if (!path.begins_with("/")) {
		path = "/" + path;
	}
	url = url.substr(0, host_length);
	int port = use_ssl ? 443 : 80;
	// An address in brackets has colons of its own.
	if (const int colon = url.find(":", MAX(url.find("]"), 0)); colon != -1) {
		// In "[::1]:8080" the search starts at the "]", so the port is 8080 and the host keeps its
		// brackets. An empty port, as in "a.b:", reads as 0 and is refused below.
		port = url.substr(colon + 1).to_int();
		url = url.substr(0, colon);
		FAIL_IF_V(port < 1 || port > 65535, ERR_INVALID_PARAMETER);
	}
	r_target = { url, port, use_ssl, path };
	return OK;
}

// Runs before each attempt, redirected ones included. That is why `redirections` isn't reset here:
// the limit would never be reached.
void HTTPRequest::_reset_response() {
	request_sent = false;
	got_response = false;
	body_length = -1;
	body = PoolByteArray();
	downloaded = 0;
}

Error HTTPRequest::request(const String &p_url, const Vector<String> &p_custom_headers, bool p_ssl_validate_domain,
		HTTPClient::Method p_method, const String &p_request_data) {
	FAIL_IF_V(!is_inside_tree(), ERR_UNCONFIGURED);
	FAIL_IF_V(requesting, ERR_BUSY, "HTTPRequest is processing a request. Wait for completion or cancel it before attempting a new one.");
	method = p_method;
	_reset_response();
	redirections = 0;
	if (timeout > 0) {
		timer->stop();
		timer->start(timeout);
	}
	if (const Error err = _parse_url(p_url, target); err != OK) {
		return err;
	}
	validate_ssl = p_ssl_validate_domain;
	headers = p_custom_headers;
	request_data = p_request_data;
	requesting = true;
	// The number has to be raised before anything can end the request, since `_end` sends it
	// along.
	++request_number;

	if (use_threads) {
		// The last cancelled request may have left this set, and the new worker would stop at
		// once.
		thread_request_quit = false;
		thread.start([](void *p_request) { static_cast<HTTPRequest *>(p_request)->_worker_main(); }, this);
		// Tells only that the worker has started. If it can't connect, that comes by the signal.
		return OK;
	}
	if (client->connect_to_host(target.host, target.port, target.use_ssl, validate_ssl) != OK) {
		// The failure is told twice, by the return value and later by the signal. Until that has
		// been handled, the node counts as busy.
		_end(RESULT_CANT_CONNECT);
		return ERR_CANT_CONNECT;
	}
	set_process_internal(true);
	return OK;
}

// Works for about 2 ms at most, apart from the last step, which isn't interrupted. It stops
// earlier when a step has changed neither the status nor the number of bytes, as then there is
// nothing to do but wait.
bool HTTPRequest::_advance() {
	const OS &os = *OS::get_singleton();
	const uint64_t end = os.get_ticks_usec() + 2000;
	HTTPClient::Status former_status;
	int64_t former_bytes;
	do {
		former_status = client->get_status();
		former_bytes = downloaded;
		if (_update_connection()) {
			return true;
		}
	} while ((client->get_status() != former_status || downloaded != former_bytes) && os.get_ticks_usec() < end);
	return false;
}

void HTTPRequest::_worker_main() {
	if (client->connect_to_host(target.host, target.port, target.use_ssl, validate_ssl) != OK) {
		_end(RESULT_CANT_CONNECT);
		return;
	}
	// Not in the client's blocking mode: a server that keeps silent would hold up whoever cancels the request, as the timeout does.
	while (!thread_request_quit && !_advance()) {
		// Keeps a waiting worker from using up a processor core. The quit flag is looked at once
		// per round, so whoever joins the thread waits for one round at most.
		OS::get_singleton()->delay_usec(200);
	}
}

// Also runs after a success, as `_request_done` cleans up by cancelling. By then `_finish_body`
// has closed the file, and this relies on `abandon` leaving a closed one in place.
void HTTPRequest::_drop_file() {
	if (file) {
		file->abandon();
		file.reset();
	}
}

void HTTPRequest::cancel_request() {
	timer->stop();
	if (!requesting) {
		return;
	}
	if (thread.is_started()) {
		thread_request_quit = true;
		// Everything below belongs to the worker while it runs, so the wait has to come first. The
		// worker never calls this itself, as it would wait for its own end.
		thread.wait_to_finish();
	} else {
		set_process_internal(false);
	}
	_drop_file();
	client->close();
	body = PoolByteArray();
	got_response = false;
	response_code = -1;
	request_sent = false;
	requesting = false;
}

// Deferred, so that the signal comes on the main thread and the worker can return and be joined.
// There is no response code or header to pass on, hence 0 and empty lists.
bool HTTPRequest::_end(Result p_result) {
	call_deferred("_request_done", p_result, 0, PoolStringArray(), PoolByteArray(), request_number);
	return true;
}

bool HTTPRequest::_end_with_response(Result p_result, const PoolByteArray &p_body) {
	call_deferred("_request_done", p_result, response_code, response_headers, p_body, request_number);
	return true;
}

void HTTPRequest::_request_done(int p_result, int p_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, int64_t p_number) {
	// If request 3 has queued its outcome but is cancelled and followed by request 4 before the
	// queue runs, 3 no longer matches and is dropped. A negative number, the bound default, always
	// passes.
	if (p_number >= 0 && p_number != request_number) {
		return;
	}
	// Before the signal, so that its receiver can start the next request right away. The arguments
	// are the call's own and outlast the cleared members.
	cancel_request();
	emit_signal("request_completed", p_result, p_code, p_headers, p_body);
}

void HTTPRequest::_timeout() {
	// Cancelling emits nothing, so the outcome is queued separately.
	cancel_request();
	_end(RESULT_TIMEOUT);
}

bool HTTPRequest::_update_connection() {
	switch (client->get_status()) {
		case HTTPClient::STATUS_DISCONNECTED: return _end(RESULT_CANT_CONNECT);
		case HTTPClient::STATUS_RESOLVING:
		case HTTPClient::STATUS_CONNECTING:
		// What the poll brings shows in the status, which the next step looks at.
		case HTTPClient::STATUS_REQUESTING: client->poll(); return false;
		case HTTPClient::STATUS_CANT_RESOLVE: return _end(RESULT_CANT_RESOLVE);
		case HTTPClient::STATUS_CANT_CONNECT: return _end(RESULT_CANT_CONNECT);
		case HTTPClient::STATUS_CONNECTED: return _send_or_finish();
		case HTTPClient::STATUS_BODY: return _read_body();
		case HTTPClient::STATUS_CONNECTION_ERROR: return _end(RESULT_CONNECTION_ERROR);
		case HTTPClient::STATUS_SSL_HANDSHAKE_ERROR: return _end(RESULT_SSL_HANDSHAKE_ERROR);
	}
	FAIL_NOW_V(false);
}

// With nothing to read, either the request is still to be sent or the answer is complete.
bool HTTPRequest::_send_or_finish() {
	if (!request_sent) {
		// Stays false when sending fails, which ends the request. After a success the step returns
		// false, to wait for the answer.
		request_sent = client->request(method, target.path, headers, request_data) == OK;
		return !request_sent && _end(RESULT_CONNECTION_ERROR);
	}
	if (got_response) {
		// An announced body ends in `_read_body` once all its bytes are there, so coming here with
		// a length means that some are missing. Without one, this is how a chunked body ends.
		return body_length < 0 ? _finish_body() : _end_with_response(RESULT_CHUNKED_BODY_SIZE_MISMATCH);
	}
	bool has_ended = false;
	// The client has gone past the body, so there is none, as after a HEAD request. If the head
	// didn't settle the matter, the request has succeeded.
	return _examine_response(has_ended) ? has_ended : _end_with_response(RESULT_SUCCESS);
}

bool HTTPRequest::_read_body() {
	if (!got_response) {
		bool has_ended = false;
		if (_examine_response(has_ended)) {
			return has_ended;
		}
		if (!client->is_response_chunked() && client->get_response_body_length() == 0) {
			return _end_with_response(RESULT_SUCCESS);
		}
		body_length = client->get_response_body_length();
		// An announced size over the limit ends the request before any of the body is read.
		if (body_size_limit >= 0 && body_length > body_size_limit) {
			return _end_with_response(RESULT_BODY_SIZE_LIMIT_EXCEEDED);
		}
		if (!download_to_file.empty()) {
			// Opened only for the final answer: redirects that are followed and sizes that are
			// refused never get here.
			file.reset(FileAccess::open_for_download(download_to_file));
			if (!file) {
				return _end_with_response(RESULT_DOWNLOAD_FILE_CANT_OPEN);
			}
		}
	}

	client->poll();
	// The poll may have found the end or an error; the next step deals with it.
	if (client->get_status() != HTTPClient::STATUS_BODY) {
		return false;
	}
	const PoolByteArray chunk = client->read_response_body_chunk();
	downloaded += chunk.size();
	if (file) {
		file->store_buffer(chunk.read().ptr(), chunk.size());
		if (file->get_error() != OK) {
			return _end_with_response(RESULT_DOWNLOAD_FILE_WRITE_ERROR);
		}
	} else {
		body.append_array(chunk);
	}
	// Needed besides the check above for bodies of unknown length. With a limit of 1000, 900 bytes
	// and a chunk of 200 end the request at 1100, while exactly 1000 are allowed.
	if (body_size_limit >= 0 && downloaded > body_size_limit) {
		return _end_with_response(RESULT_BODY_SIZE_LIMIT_EXCEEDED);
	}
	// What has no announced length ends with the connection, unless it comes in chunks, the last of which says so.
	const bool is_complete = body_length >= 0 ? downloaded == body_length
											  : client->get_status() == HTTPClient::STATUS_DISCONNECTED && !client->is_response_chunked();
	// Chunked bodies are never complete here; `_send_or_finish` notices their end.
	return is_complete && _finish_body();
}

// A file is complete only once it is closed.
bool HTTPRequest::_finish_body() {
	if (file) {
		file->close();
		if (file->get_error() != OK) {
			return _end_with_response(RESULT_DOWNLOAD_FILE_WRITE_ERROR);
		}
	}
	// `body` is empty when the bytes went to a file.
	return _end_with_response(RESULT_SUCCESS, body);
}

// Takes over the answer's head. True when that was all for this step, since the request has ended or goes on elsewhere.
bool HTTPRequest::_examine_response(bool &r_has_ended) {
	// Set for all the early ends below; only a redirect that goes on clears it. When the function
	// returns false, callers ignore it and go on to the body.
	r_has_ended = true;
	if (client->get_response_code() == 0) {
		return _end(RESULT_NO_RESPONSE);
	}
	got_response = true;
	response_code = client->get_response_code();
	response_headers = PoolStringArray();
	List<String> lines;
	client->get_response_headers(&lines);
	for (const String &line : lines) {
		response_headers.push_back(line);
	}
	downloaded = 0;
	// Other codes, 303 and 307 among them, are handed to the caller like any answer.
	if (response_code != 301 && response_code != 302) {
		return false;
	}
	// With a limit of 8, eight redirects are followed and the ninth ends the request. 0 follows
	// none, a negative limit all of them.
	if (max_redirects >= 0 && redirections >= max_redirects) {
		return _end_with_response(RESULT_REDIRECT_LIMIT_REACHED);
	}

	String location;
	for (const String &line : lines) {
		if (line.get_slice(":", 0).strip_edges().to_lower() == "location") {
			// Cuts at the first colon only, as the URL has more. If the header comes several
			// times, the last one counts.
			location = line.substr(line.find(":") + 1).strip_edges();
		}
	}
	// Without a place to go, this is an ordinary answer, body included.
	if (location.empty()) {
		return false;
	}
	// A copy, since `_redirect` overwrites `target`.
	const Target former = target;
	client->close();
	if (!_redirect(location)) {
		return _end_with_response(RESULT_CANT_CONNECT);
	}
	_keep_from_others(former);
	if (client->connect_to_host(target.host, target.port, target.use_ssl, validate_ssl) != OK) {
		return false;
	}
	// Without this, the request wouldn't be sent again and the next answer's head wouldn't be
	// looked at.
	_reset_response();
	++redirections;
	r_has_ended = false;
	return true;
}

// After a redirect: what the caller lets one server know is not for another. What it sends may still go to the same host, but not over a
// connection that is no longer encrypted.
void HTTPRequest::_keep_from_others(const Target &p_former) {
	// On the same server everything is repeated, method and data included.
	if (target.is_same_server(p_former)) {
		return;
	}
	const bool can_have_body = target.is_same_host(p_former) && (target.use_ssl || !p_former.use_ssl);
	if (!can_have_body) {
		// Without its data the request becomes a GET. HEAD has none and can stay.
		method = method == HTTPClient::METHOD_HEAD ? method : HTTPClient::METHOD_GET;
		request_data = String();
	}
	Vector<String> kept;
	for (const String &line : headers) {
		const String name = line.get_slice(":", 0).strip_edges().to_lower();
		const bool is_about_body = name.begins_with("content-") || name == "transfer-encoding";
		// Credentials are dropped with any change of server, even where the body is kept. As
		// `headers` is overwritten, they don't return if a later redirect leads back.
		if (name != "authorization" && name != "cookie" && (can_have_body || !is_about_body)) {
			kept.push_back(line);
		}
	}
	headers = kept;
}

// Moves on to another URL, or to a path seen from the current one. False after a report.
bool HTTPRequest::_redirect(const String &p_location) {
	const String location = cut_fragment(p_location);
	const String start = location.substr(0, 8).to_lower();
	if (start.begins_with("http://") || start == "https://") {
		return _parse_url(location, target) == OK;
	}
	// Has to be tested before the single "/", which would match too and take the host for a path.
	if (location.begins_with("//")) {
		return _parse_url((target.use_ssl ? "https:" : "http:") + location, target) == OK;
	}
	if (location.begins_with("/")) {
		target.path = location;
		return true;
	}
	if (location.empty()) {
		return true;
	}
	const String path = target.path.get_slice("?", 0);
	if (location.begins_with("?")) {
		target.path = path + location;
		return true;
	}
	// From "/a/b/c?x=1", the location "../d" starts with the folder "/a/b/", goes up to "/a/" and
	// gives "/a/d". In the root folder, "../" changes nothing. Dots further inside the location
	// are sent as they are.
	String folder = path.substr(0, path.rfind("/") + 1);
	String rest = location;
	while (rest.begins_with("./") || rest.begins_with("../")) {
		if (rest.begins_with("../")) {
			folder = folder.substr(0, MAX(folder.rfind("/", folder.length() - 2), 0) + 1);
		}
		rest = rest.substr(rest.find("/") + 1);
	}
	target.path = folder + rest;
	return true;
}

void HTTPRequest::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_INTERNAL_PROCESS:
			if (!use_threads && _advance()) {
				// The outcome is only queued at this point; another step could queue a second one.
				set_process_internal(false);
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			if (requesting) {
				cancel_request();
			}
			break;
	}
}

// A worker that has only just begun or ended has no connection either.
#define FAIL_IF_REQUESTING()                                                                                                               \
	FAIL_IF(get_http_client_status() != HTTPClient::STATUS_DISCONNECTED);                                                                  \
	FAIL_IF(requesting)

void HTTPRequest::set_use_threads(bool p_use) {
	FAIL_IF_REQUESTING();
	use_threads = p_use;
}

void HTTPRequest::set_body_size_limit(int64_t p_bytes) {
	FAIL_IF_REQUESTING();
	body_size_limit = p_bytes;
}

void HTTPRequest::set_download_file(const String &p_file) {
	FAIL_IF_REQUESTING();
	download_to_file = p_file;
}

void HTTPRequest::set_download_chunk_size(int p_chunk_size) {
	FAIL_IF_REQUESTING();
	// Kept by the client, which a running worker would be using.
	client->set_read_chunk_size(p_chunk_size);
}

// Can be called during a request, but counts from the next one, as only `request` starts the
// timer.
void HTTPRequest::set_timeout(int p_timeout) {
	FAIL_IF(p_timeout < 0);
	timeout = p_timeout;
}

void HTTPRequest::_bind_methods() {
	// The defaults belong to the last four parameters; the URL has none.
	ClassDB::bind_method({ "request", "url", "custom_headers", "ssl_validate_domain", "method", "request_data" }, &HTTPRequest::request,
			PoolStringArray(), true, HTTPClient::METHOD_GET, "");
	ClassDB::bind_method({ "cancel_request" }, &HTTPRequest::cancel_request);
	ClassDB::bind_method({ "get_http_client_status" }, &HTTPRequest::get_http_client_status);
	ClassDB::bind_method({ "set_use_threads", "enable" }, &HTTPRequest::set_use_threads);
	ClassDB::bind_method({ "is_using_threads" }, &HTTPRequest::is_using_threads);
	ClassDB::bind_method({ "set_body_size_limit", "bytes" }, &HTTPRequest::set_body_size_limit);
	ClassDB::bind_method({ "get_body_size_limit" }, &HTTPRequest::get_body_size_limit);
	ClassDB::bind_method({ "set_max_redirects", "amount" }, &HTTPRequest::set_max_redirects);
	ClassDB::bind_method({ "get_max_redirects" }, &HTTPRequest::get_max_redirects);
	ClassDB::bind_method({ "set_download_file", "path" }, &HTTPRequest::set_download_file);
	ClassDB::bind_method({ "get_download_file" }, &HTTPRequest::get_download_file);
	ClassDB::bind_method({ "get_downloaded_bytes" }, &HTTPRequest::get_downloaded_bytes);
	ClassDB::bind_method({ "get_body_size" }, &HTTPRequest::get_body_size);
	ClassDB::bind_method({ "_redirect_request" }, &HTTPRequest::_redirect_request);
	// Deferred calls and connections find methods by name, so this one and `_timeout` have to be
	// bound although they are internal.
	ClassDB::bind_method({ "_request_done" }, &HTTPRequest::_request_done, -1);
	ClassDB::bind_method({ "set_timeout", "timeout" }, &HTTPRequest::set_timeout);
	ClassDB::bind_method({ "get_timeout" }, &HTTPRequest::get_timeout);
	ClassDB::bind_method({ "set_download_chunk_size" }, &HTTPRequest::set_download_chunk_size);
	ClassDB::bind_method({ "get_download_chunk_size" }, &HTTPRequest::get_download_chunk_size);
	ClassDB::bind_method({ "_timeout" }, &HTTPRequest::_timeout);

	// The ranges below guide the editor. The setters don't enforce them, except that `set_timeout`
	// refuses negative values.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "download_file", PROPERTY_HINT_FILE), "set_download_file", "get_download_file");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "download_chunk_size", PROPERTY_HINT_RANGE, "256,16777216"), "set_download_chunk_size",
			"get_download_chunk_size");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_threads"), "set_use_threads", "is_using_threads");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "body_size_limit", PROPERTY_HINT_RANGE, "-1,2000000000"), "set_body_size_limit",
			"get_body_size_limit");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "max_redirects", PROPERTY_HINT_RANGE, "-1,64"), "set_max_redirects", "get_max_redirects");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "timeout", PROPERTY_HINT_RANGE, "0,86400"), "set_timeout", "get_timeout");

	// In the order in which `_request_done` passes them.
	BIND_SIGNAL(MethodInfo("request_completed", PropertyInfo(Variant::INT, "result"), PropertyInfo(Variant::INT, "response_code"),
			PropertyInfo(Variant::POOL_STRING_ARRAY, "headers"), PropertyInfo(Variant::POOL_BYTE_ARRAY, "body")));

	// A new result needs a line here before scripts can use its name.
	BIND_ENUM_CONSTANT(RESULT_SUCCESS);
	BIND_ENUM_CONSTANT(RESULT_CHUNKED_BODY_SIZE_MISMATCH);
	BIND_ENUM_CONSTANT(RESULT_CANT_CONNECT);
	BIND_ENUM_CONSTANT(RESULT_CANT_RESOLVE);
	BIND_ENUM_CONSTANT(RESULT_CONNECTION_ERROR);
	BIND_ENUM_CONSTANT(RESULT_SSL_HANDSHAKE_ERROR);
	BIND_ENUM_CONSTANT(RESULT_NO_RESPONSE);
	BIND_ENUM_CONSTANT(RESULT_BODY_SIZE_LIMIT_EXCEEDED);
	BIND_ENUM_CONSTANT(RESULT_REQUEST_FAILED);
	BIND_ENUM_CONSTANT(RESULT_DOWNLOAD_FILE_CANT_OPEN);
	BIND_ENUM_CONSTANT(RESULT_DOWNLOAD_FILE_WRITE_ERROR);
	BIND_ENUM_CONSTANT(RESULT_REDIRECT_LIMIT_REACHED);
	BIND_ENUM_CONSTANT(RESULT_TIMEOUT);
}
