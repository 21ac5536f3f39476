/*
 * Offers the input as a zip pack and reads every path that the pack adds; input that is refused as
 * a pack ends there.
 */
#include "core/files/file_access_zip.h"

#include "tests/fuzz/input_file.h"
#include "tests/make_zip.h"

void make_seeds() {
	add_seed(make_zip({ { "dir/", "" }, { "dir/a", "first" }, { "b", "second" } }));
	// One deflated member.
	std::string zip = make_zip({ { "a", "\x4B\x4C\x44\x05\x00" } });
	for (const char *head : { "PK\3\4", "PK\1\2" }) {
		// In a local header the method is at byte 8 and the unpacked size at 22; a central header
		// has both two bytes later.
		const size_t begin = zip.find(head) + (head[2] == 1 ? 2 : 0);
		zip.replace(begin + 8, 1, "\x08");
		zip.replace(begin + 22, 1, "\x0A");
	}
	add_seed(zip);
}

void read_input(const uint8_t *p_data, int p_size) {
	InputFile::set(p_data, p_size);
	PackedData packs;
	packs.add_pack_source(memnew(ZipArchive));
	if (packs.add_pack("res://input.zip", false, 0) != OK) {
		return;
	}
	for (const String &path : packs.get_added_paths()) {
		if (const FileAccessRef file = packs.try_open_path("res://" + path.trim_prefix("res://"))) {
			read_whole(file.ptr());
		}
	}
}
