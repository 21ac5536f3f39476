/*
 * Loads a whole file as UTF-8 text, and replaces the old text and path only when every step has
 * succeeded.
 */
#include "scene/worlds/text_file.h"

#include "core/files/file_access.h"

Error TextFile::load_text(const String &p_path) {
	Error err;
	const FileAccessRef f(FileAccess::open(p_path, FileAccess::READ, &err));
	FAIL_IF_V(err, err, "Cannot open TextFile '" + p_path + "'.");
	const uint64_t len = f->get_len();
	PoolVector<uint8_t> bytes;
	// The limit leaves room in an int for one more byte, the zero that ends the text for
	// `parse_utf8`, which gets no length.
	FAIL_IF_V(len >= INT32_MAX || bytes.resize(int(len) + 1) != OK, ERR_OUT_OF_MEMORY);
	const PoolVector<uint8_t>::Write w = bytes.write();
	const uint64_t r = f->get_buffer(w.ptr(), len);
	FAIL_IF_V(r != len, ERR_CANT_OPEN);
	w[len] = 0;

	String s;
	FAIL_IF_V(s.parse_utf8((const char *)w.ptr()), ERR_INVALID_DATA,
			"Script '" + p_path +
					"' contains invalid unicode (UTF-8), so it was not loaded. Please ensure that scripts are saved in valid UTF-8 "
					"unicode.");
	text = s;
	path = p_path;
	return OK;
}
