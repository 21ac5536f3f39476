// Writes a pack, for content that a running project gathers and mounts later.
//
//	packer->pck_start("user://mod.pck");
//	packer->add_file("res://mod/a.txt", "user://a.txt");
//	packer->flush();
//
// The pack appears under its name when `flush` succeeds; until then, and when it fails, an old one stays as it is.
#pragma once

#include "core/files/file_access.h"
#include "core/object/reference.h"

class PCKPacker : public Reference {
	OBJECT_CLASS(PCKPacker, Reference);

	struct File {
		// In the pack.
		String path;
		String src_path;
		uint64_t size;
	};

	// Open between `pck_start` and `flush`.
	FileAccessRef file;
	// What the contents begin at multiples of; 0 and 1 for none.
	uint64_t alignment = 0;
	Vector<File> files;

	uint64_t _align(uint64_t p_position) const;
	void _pad(uint64_t p_to);
	Error _copy(const File &p_file);
	Error _write(bool p_verbose);

protected:
	static void _bind_methods();

public:
	~PCKPacker() override;

	Error pck_start(const String &p_file, int p_alignment = 0);
	// `flush` reads the source file, which must still have the same length then.
	Error add_file(const String &p_file, const String &p_src);
	Error flush(bool p_verbose = false);
};
