// Fetches the file of a model from a web server, as a child of any node: it starts in the tree and tells the end by
// "request_completed", then `save` puts the file where it belongs.
//
//	ModelRequest *request = memnew(ModelRequest(url, path));
//	request->connect("request_completed", this, "download_file_completed", { request });
//	add_child(request);
//
// Addresses and servers are other people's: a file stays in its folder, is not larger than 1 GiB, and half a minute without a byte
// ends the request.
#pragma once

#include "scene/network/http_request.h"

class ModelRequest : public HTTPRequest {
	OBJECT_CLASS(ModelRequest, HTTPRequest);

	static constexpr int64_t MAX_SIZE = int64_t(1) << 30;
	static constexpr uint64_t MAX_SILENCE_USEC = 30'000'000;

	const String url;
	const String path;
	int64_t last_bytes = 0;
	// When something came last.
	uint64_t last_progress_usec = 0;

protected:
	static void _bind_methods() {}
	void _notification(int p_what);

public:
	ModelRequest(const String &p_url, const String &p_path);

	const String &get_path() const { return path; }
	// Writes what has come. On failure the old file stays, and `r_fault` says why.
	Error save(int p_result, int p_response_code, const PoolByteArray &p_body, String &r_fault) const;

	// What follows "//" in an address: the place of its file in a folder of such files. Empty when there is not exactly one "//", or
	// when it would lead out of that folder.
	static String get_remote_path(const String &p_url);
	// Makes the folder and those above it, unless it is there.
	static Error make_folder(const String &p_path);
};
