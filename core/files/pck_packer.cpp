#include "core/files/pck_packer.h"

#include "core/engine/os.h"
#include "core/engine/version.h"
#include "core/files/file_access_pack.h"
#include "core/object/class_db.h"

static constexpr int RESERVED_FIELDS = 15;

PCKPacker::~PCKPacker() {
	if (file) {
		file->abandon();
	}
}

Error PCKPacker::pck_start(const String &p_file, int p_alignment) {
	if (file) {
		file->abandon();
	}
	files.clear();
	file.reset(FileAccess::open_to_replace(p_file));
	FAIL_IF_V(!file, ERR_CANT_CREATE, "Can't open file to write: " + p_file + ".");
	alignment = MAX(p_alignment, 0);
	return OK;
}

Error PCKPacker::add_file(const String &p_file, const String &p_src) {
	const FileAccessRef source = FileAccess::open(p_src, FileAccess::READ);
	if (!source) {
		return ERR_FILE_CANT_OPEN;
	}
	files.push_back({ p_file, p_src, source->get_len() });
	return OK;
}

uint64_t PCKPacker::_align(uint64_t p_position) const {
	return alignment > 1 ? (p_position + alignment - 1) / alignment * alignment : p_position;
}

void PCKPacker::_pad(uint64_t p_to) {
	static constexpr uint8_t ZEROS[4096] = {};
	for (uint64_t position = file->get_position(); position < p_to;) {
		const int part = int(MIN<uint64_t>(sizeof(ZEROS), p_to - position));
		file->store_buffer(ZEROS, part);
		position += part;
	}
}

Error PCKPacker::_copy(const File &p_file) {
	const FileAccessRef source = FileAccess::open(p_file.src_path, FileAccess::READ);
	FAIL_IF_V(!source, ERR_FILE_CANT_OPEN, "Can't open file to pack: " + p_file.src_path + ".");
	Vector<uint8_t> block;
	block.resize(65536);
	for (uint64_t left = p_file.size; left > 0;) {
		const int count = source->get_buffer(block.ptrw(), int(MIN<uint64_t>(left, block.size())));
		FAIL_IF_V(count <= 0, ERR_FILE_CANT_READ, "File became shorter while it was packed: " + p_file.src_path + ".");
		file->store_buffer(block.ptr(), count);
		left -= count;
	}
	return OK;
}

Error PCKPacker::_write(bool p_verbose) {
	for (const uint32_t word : { PackedSourcePCK::MAGIC, PackedSourcePCK::FORMAT_VERSION, uint32_t(VERSION_MAJOR), uint32_t(VERSION_MINOR),
				 uint32_t(VERSION_PATCH) }) {
		file->store_32(word);
	}
	// The reserved fields, and no flags.
	for (int i = 0; i < RESERVED_FIELDS + 1; ++i) {
		file->store_32(0);
	}
	file->store_32(files.size());

	// Behind a path: offset, size and digest.
	static constexpr int ENTRY_SIZE = 8 + 8 + 16;
	uint64_t offset = file->get_position();
	for (const File &entry : files) {
		offset += 4 + entry.path.utf8().length() + ENTRY_SIZE;
	}
	offset = _align(offset);
	const uint64_t data_begin = offset;
	for (const File &entry : files) {
		file->store_pascal_string(entry.path);
		file->store_64(offset);
		file->store_64(entry.size);
		file->store_64(0);
		file->store_64(0);
		offset = _align(offset + entry.size);
	}

	_pad(data_begin);
	for (int i = 0; i < files.size(); ++i) {
		const Error err = _copy(files[i]);
		if (err != OK) {
			return err;
		}
		_pad(_align(file->get_position()));
		if (p_verbose && (i + 1) % 100 == 0) {
			OS::get_singleton()->print("%i/%i (%.2f)\r", i + 1, files.size(), (i + 1) * 100.0 / files.size());
		}
	}
	if (p_verbose) {
		OS::get_singleton()->print("\n");
	}
	return OK;
}

Error PCKPacker::flush(bool p_verbose) {
	FAIL_IF_V(!file, ERR_INVALID_PARAMETER, "File must be opened before use.");
	Error err = _write(p_verbose);
	if (err == OK) {
		file->close();
		err = file->get_error();
	} else {
		file->abandon();
	}
	file.reset();
	return err;
}

void PCKPacker::_bind_methods() {
	ClassDB::bind_method({ "pck_start", "pck_name", "alignment" }, &PCKPacker::pck_start, 0);
	ClassDB::bind_method({ "add_file", "pck_path", "source_path" }, &PCKPacker::add_file);
	ClassDB::bind_method({ "flush", "verbose" }, &PCKPacker::flush, false);
}
