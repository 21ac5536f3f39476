#include "core/files/file_access_zip.h"

#include "core/engine/os.h"

#include <minizip/unzip.h>

static FileAccess *as_file(voidpf p_stream) { return static_cast<FileAccess *>(p_stream); }

unzFile open_zip(const String &p_path) { return open_zip(FileAccess::open(p_path, FileAccess::READ), p_path); }

unzFile open_zip(FileAccess *p_file, const String &p_path) {
	if (!p_file) {
		return nullptr;
	}
	zlib_filefunc64_def io = {};
	io.opaque = p_file;
	io.zopen64_file = [](voidpf p_opaque, const void *, int) { return p_opaque; };
	io.zread_file = [](voidpf, voidpf p_stream, void *r_bytes, uLong p_size) {
		return uLong(MAX(as_file(p_stream)->get_buffer(static_cast<uint8_t *>(r_bytes), int(MIN<uLong>(p_size, INT32_MAX))), 0));
	};
	io.zwrite_file = [](voidpf, voidpf, const void *, uLong) { return uLong(0); };
	io.ztell64_file = [](voidpf, voidpf p_stream) { return ZPOS64_T(as_file(p_stream)->get_position()); };
	io.zseek64_file = [](voidpf, voidpf p_stream, ZPOS64_T p_offset, int p_origin) {
		FileAccess *f = as_file(p_stream);
		const uint64_t base = p_origin == ZLIB_FILEFUNC_SEEK_CUR ? f->get_position()
				: p_origin == ZLIB_FILEFUNC_SEEK_END			 ? f->get_len()
																 : 0;
		if (base + p_offset > f->get_len()) {
			return -1L;
		}
		f->seek(base + p_offset);
		return 0L;
	};
	io.zclose_file = [](voidpf, voidpf p_stream) {
		memdelete(as_file(p_stream));
		return 0;
	};
	io.zerror_file = [](voidpf, voidpf) { return 0; };
	return unzOpen2_64(p_path.utf8().get_data(), &io);
}

bool ZipArchive::try_open_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) {
	const String extension = p_path.get_extension().to_lower();
	if (extension != "zip" && extension != "pcz") {
		return false;
	}
	FAIL_IF_V(p_offset != 0, false, "Invalid PCK data. Note that loading files with a non-zero offset isn't supported with ZIP archives.");
	PackedData::PackedFile file;
	file.pack = p_path;
	file.src = this;
	file.host.reset(FileAccess::open(p_path, FileAccess::READ), memdelete<FileAccess>);
	if (!file.host) {
		return false;
	}
	unzFile zfile = open_zip(PackedData::open_pack(file), p_path);
	FAIL_IF_V(!zfile, false, "Not a zip archive: '" + p_path + "'.");

	// The whole directory is read before anything is mounted.
	Vector<Pair<String, PackedData::PackedFile>> entries;
	unz_global_info64 info;
	int err = unzGetGlobalInfo64(zfile, &info);
	if (err == UNZ_OK && info.number_entry > 0) {
		Vector<char> name;
		// The longest there can be, and a zero.
		name.resize(65536);
		for (err = unzGoToFirstFile(zfile); err == UNZ_OK; err = unzGoToNextFile(zfile)) {
			unz_file_info64 member;
			unz64_file_pos place;
			err = unzGetCurrentFileInfo64(zfile, &member, name.ptrw(), name.size(), nullptr, 0, nullptr, 0);
			if (err != UNZ_OK || unzGetFilePos64(zfile, &place) != UNZ_OK) {
				err = UNZ_BADZIPFILE;
				break;
			}
			// In the archive's directory. 0 would be an erased file.
			file.offset = place.pos_in_zip_directory + 1;
			file.size = member.uncompressed_size;
			entries.push_back({ "res://" + OS::get_singleton()->string_from_native(name.ptr()), file });
		}
	}
	unzClose(zfile);
	FAIL_IF_V(err != UNZ_OK && err != UNZ_END_OF_LIST_OF_FILE, false, "Zip archive is damaged: '" + p_path + "'.");
	for (const auto &[path, file] : entries) {
		PackedData::get_singleton()->add_path(path, file, p_replace_files);
	}
	return true;
}

FileAccess *ZipArchive::get_file(const String &p_path, const PackedData::PackedFile &p_file) {
	unzFile zfile = open_zip(PackedData::open_pack(p_file), p_file.pack);
	FAIL_IF_V(!zfile, nullptr, "Cannot open file '" + p_file.pack + "'.");
	const unz64_file_pos place = { p_file.offset - 1, 0 };
	if (unzGoToFilePos64(zfile, &place) != UNZ_OK || unzOpenCurrentFile(zfile) != UNZ_OK) {
		unzClose(zfile);
		FAIL_NOW_V(nullptr, "Cannot open '" + p_path + "' in '" + p_file.pack + "'.");
	}
	return memnew(FileAccessZip(zfile, p_file));
}

void FileAccessZip::close() {
	if (zfile) {
		unzClose(std::exchange(zfile, nullptr));
	}
}

void FileAccessZip::seek(uint64_t p_position) {
	FAIL_IF(!zfile);
	at_eof = false;
	if (p_position < position) {
		unzCloseCurrentFile(zfile);
		position = 0;
		error = OK;
		if (unzOpenCurrentFile(zfile) != UNZ_OK) {
			close();
			FAIL_NOW();
		}
	}
	uint8_t skipped[4096];
	while (position < p_position && !at_eof) {
		get_buffer(skipped, int(MIN<uint64_t>(sizeof(skipped), p_position - position)));
	}
}

uint8_t FileAccessZip::get_8() const {
	uint8_t byte = 0;
	get_buffer(&byte, 1);
	return byte;
}

int FileAccessZip::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	FAIL_IF_V(!zfile, -1);
	int count = 0;
	while (count < p_length) {
		if (position == length || error != OK) {
			at_eof = true;
			break;
		}
		const int part = unzReadCurrentFile(zfile, p_dst + count, unsigned(MIN<uint64_t>(p_length - count, length - position)));
		count += MAX(part, 0);
		position += MAX(part, 0);
		// Closing at the end compares the checksum.
		if (part <= 0 || (position == length && unzCloseCurrentFile(zfile) != UNZ_OK)) {
			error = ERR_FILE_CORRUPT;
			PRINT_ERROR("File in a zip archive is damaged.");
		}
	}
	return count;
}
