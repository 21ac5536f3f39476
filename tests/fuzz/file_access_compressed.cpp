/*
 * Writes seeds in four compression modes with blocks of 16 bytes, so that the short text spans
 * several, and reads any input back in full if it opens.
 */
#include "core/files/file_access_compressed.h"

#include "tests/fuzz/input_file.h"

void make_seeds() {
	for (const int mode : { 0, 1, 2, 3 }) {
		add_written_seed([=](const String &p_path) {
			FileAccessCompressed file;
			file.setup_format("TEST", Compression::Mode(mode), 16);
			file._open(p_path, FileAccess::WRITE);
			file.store_string("fifty letters or so, which make a few small blocks");
		});
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	InputFile::set(p_data, p_size);
	FileAccessCompressed file;
	file.setup_format("TEST", Compression::MODE_ZSTD);
	if (file._open("res://input", FileAccess::READ) == OK) {
		read_whole(&file);
	}
}
