/*
 * Seeds an empty and a longer encrypted file, then opens any input with the same key.
 */
#include "core/files/file_access_encrypted.h"

#include "tests/fuzz/input_file.h"

static const Vector<uint8_t> get_key() { return FileAccessEncrypted::get_password_key("password"); }

void make_seeds() {
	for (const char *content : { "", "more than one block of text" }) {
		add_written_seed([=](const String &p_path) {
			Error err;
			FileAccessRef file = FileAccessEncrypted::open_encrypted(p_path, get_key(), FileAccessEncrypted::MODE_WRITE_AES256, &err);
			file->store_string(content);
		});
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	InputFile::set(p_data, p_size);
	Error err;
	const FileAccessRef file = FileAccessEncrypted::open_encrypted("res://input", get_key(), FileAccessEncrypted::MODE_READ, &err);
	// A file and an error exclude each other: a failed opening gives no file, and success always
	// gives one.
	expect(bool(file) == (err == OK));
	if (file) {
		read_whole(file.ptr());
	}
}
