// For readers that open files themselves: "res://input" is the fuzzer's input, whatever follows in its name. Nothing else is there.
#pragma once

#include "core/files/file_access_memory.h"
#include "tests/fuzz/fuzz.h"

#include <cstdio>

class InputFile : public FileAccessMemory {
	static inline const uint8_t *data = nullptr;
	static inline int size = 0;

	Error _open(const String &p_path, int p_mode_flags) override {
		return p_mode_flags == READ && p_path.begins_with("res://input") ? open_custom(data, size) : ERR_FILE_NOT_FOUND;
	}

	// Reading past the end is reported, which takes longer than all the rest.
	int get_buffer(uint8_t *p_dst, int p_length) const override {
		return FileAccessMemory::get_buffer(p_dst, MIN(p_length, int(get_len() - get_position())));
	}

public:
	static void set(const uint8_t *p_data, int p_size) {
		data = p_data;
		size = p_size;
		FileAccess::set_create_func(FileAccess::ACCESS_RESOURCES, []() -> FileAccess * { return memnew(InputFile); });
	}
};

// What a writer leaves at the path that it is given.
template <typename F>
void add_written_seed(F p_write) {
	const String path = "/tmp/quenra-fuzz-" + itos(getpid());
	p_write(path);
	const Vector<uint8_t> bytes = FileAccess::get_file_as_array(path);
	expect(!bytes.empty());
	add_seed(bytes);
	remove(path.utf8().get_data());
}

// Reads all of a file, in pieces and from several places.
inline void read_whole(FileAccess *p_file) {
	uint8_t bytes[1000];
	uint64_t left = MIN<uint64_t>(p_file->get_len(), 1 << 20);
	while (left > 0) {
		const int count = p_file->get_buffer(bytes, sizeof(bytes));
		if (count <= 0) {
			break;
		}
		left -= MIN<uint64_t>(left, count);
	}
	p_file->seek(p_file->get_len() / 2);
	p_file->get_8();
	p_file->seek(0);
	p_file->get_64();
}
