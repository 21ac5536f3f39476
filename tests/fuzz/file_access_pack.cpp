/*
 * Seeds a plain pack and one made with an executable, then adds any input as a pack and reads each
 * path it lists, as far as it opens.
 */
#include "core/files/file_access_pack.h"

#include "tests/fuzz/input_file.h"
#include "tests/make_pack.h"

void make_seeds() {
	add_seed(make_pack({ { "res://a", "first" }, { "res://dir/b", "second" } }));
	add_seed(make_pack({ { "res://a", "first" } }, { 3, 1, "an executable" }));
}

void read_input(const uint8_t *p_data, int p_size) {
	InputFile::set(p_data, p_size);
	PackedData packs;
	if (packs.add_pack("res://input", false, 0) != OK) {
		return;
	}
	for (const String &path : packs.get_added_paths()) {
		if (const FileAccessRef file = packs.try_open_path(path)) {
			read_whole(file.ptr());
		}
	}
}
