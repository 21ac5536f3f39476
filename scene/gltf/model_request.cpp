/*
 * Runs one download inside the scene tree and writes its result to disk. Entering the tree sends
 * the request, and from then on the processing step watches whether the byte count still moves.
 * When the request is over, the owner passes its outcome to `save`, which touches the file only
 * after a complete, non-empty answer.
 */
#include "scene/gltf/model_request.h"

#include "core/engine/os.h"
#include "core/files/dir_access.h"

ModelRequest::ModelRequest(const String &p_url, const String &p_path) : url(p_url), path(p_path) {
	set_use_threads(true);
	set_body_size_limit(MAX_SIZE);
}

void ModelRequest::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			last_bytes = 0;
			last_progress_usec = OS::get_singleton()->get_ticks_usec();
			set_process(true);
			if (request(url) != OK) {
				// Deferred, so that a request that can't start reports after the node has finished
				// entering the tree.
				call_deferred("_request_done", RESULT_REQUEST_FAILED, 0, PoolStringArray(), PoolByteArray());
			}
			break;
		case NOTIFICATION_PROCESS: {
			const uint64_t now = OS::get_singleton()->get_ticks_usec();
			if (get_downloaded_bytes() != last_bytes) {
				last_bytes = get_downloaded_bytes();
				last_progress_usec = now;
			} else if (now - last_progress_usec > MAX_SILENCE_USEC) {
				set_process(false);
				_timeout();
			}
		} break;
	}
}

Error ModelRequest::save(int p_result, int p_response_code, const PoolByteArray &p_body, String &r_fault) const {
	if (p_result != RESULT_SUCCESS || p_response_code != 200) {
		r_fault = "download failed";
		return ERR_TIMEOUT;
	}
	if (p_body.size() == 0) {
		r_fault = "file's size = 0 ";
		return ERR_FILE_EOF;
	}
	// Filled before the attempt, so it also holds this text on success: the returned error
	// decides.
	r_fault = "Couldn't write file: " + path;
	Error err = OK;
	FileAccessRef file = FileAccess::open_for_download(path, &err);
	if (!file) {
		return err;
	}
	file->store_buffer(p_body.read().ptr(), p_body.size());
	file->close();
	return file->get_error();
}

// The host stays in front: "host/models/a.glb" after the "//" is returned whole. A name like "..
// ." is refused, while "..a" passes.
String ModelRequest::get_remote_path(const String &p_url) {
	const Vector<String> pieces = p_url.split("//");
	if (pieces.size() != 2 || pieces[1].find("\\") >= 0) {
		return "";
	}
	for (const String &name : pieces[1].split("/")) {
		// Some systems drop blanks and dots at the end of a name.
		if (name.begins_with("..") && name.replace(".", "").strip_edges().empty()) {
			return "";
		}
	}
	return pieces[1];
}

Error ModelRequest::make_folder(const String &p_path) {
	return DirAccess::exists(p_path) ? OK : DirAccessRef(DirAccess::create_for_path(p_path))->make_dir_recursive(p_path);
}
