#include "core/files/hvk_file_util.h"

#include "core/engine/os.h"
#include "core/files/file_access_zip.h"

#include <minizip/unzip.h>

// Members may only lie below the target.
static bool is_path_inside(const String &p_name) {
	if (p_name.empty() || p_name.begins_with("/") || p_name.find(":") >= 0) {
		return false;
	}
	return !p_name.split("/").has("..");
}

static Error write_member(unzFile p_zip, uint64_t p_size, const String &p_path) {
	if (unzOpenCurrentFile(p_zip) != UNZ_OK) {
		return ERR_FILE_CORRUPT;
	}
	Error err;
	const FileAccessRef file = FileAccess::open_to_replace(p_path, &err);
	if (!file) {
		unzCloseCurrentFile(p_zip);
		return ERR_FILE_CANT_WRITE;
	}
	uint8_t block[16384];
	uint64_t written = 0;
	int count;
	while ((count = unzReadCurrentFile(p_zip, block, sizeof(block))) > 0 && file->get_error() == OK) {
		file->store_buffer(block, count);
		written += count;
	}
	const bool failed = file->get_error() != OK;
	// Closing the entry compares its checksum.
	const bool damaged = unzCloseCurrentFile(p_zip) != UNZ_OK || count < 0 || written != p_size;
	if (failed || damaged) {
		file->abandon();
		return failed ? ERR_FILE_CANT_WRITE : ERR_FILE_CORRUPT;
	}
	file->close();
	return file->get_error() == OK ? OK : ERR_FILE_CANT_WRITE;
}

Error HvkFileUtil::unzip_file(const String &p_zip_path, const String &p_target_dir, bool p_remove_zip) {
	if (p_zip_path.empty() || !p_zip_path.to_upper().ends_with(".ZIP") || !FileAccess::exists(p_zip_path)) {
		return ERR_FILE_BAD_PATH;
	}
	const String target = p_target_dir.empty() ? p_zip_path.get_base_dir() : p_target_dir;
	const DirAccessRef dir = DirAccess::create_for_path(target);
	if (!dir->dir_exists(target) && dir->make_dir_recursive(target) != OK) {
		PRINT_WARNING("Can't make folder: " + target);
		return ERR_FILE_BAD_PATH;
	}

	unzFile zip = open_zip(p_zip_path);
	FAIL_IF_V(!zip, ERR_FILE_CORRUPT, "Not a zip archive: '" + p_zip_path + "'.");
	Error result = OK;
	unz_global_info64 info;
	int err = unzGetGlobalInfo64(zip, &info);
	if (err == UNZ_OK && info.number_entry > 0) {
		Vector<char> native_name;
		native_name.resize(65537);
		for (err = unzGoToFirstFile(zip); err == UNZ_OK; err = unzGoToNextFile(zip)) {
			unz_file_info64 member;
			err = unzGetCurrentFileInfo64(zip, &member, native_name.ptrw(), native_name.size(), nullptr, 0, nullptr, 0);
			if (err != UNZ_OK) {
				break;
			}
			const String name = OS::get_singleton()->string_from_native(native_name.ptr()).replace("\\", "/");
			const String path = target.plus_file(name);
			if (!is_path_inside(name)) {
				PRINT_ERROR("Archive wants to write outside of its folder: " + name);
				result = ERR_FILE_CANT_WRITE;
			} else if (name.ends_with("/")) {
				if (!dir->dir_exists(path) && dir->make_dir(path) != OK) {
					PRINT_WARNING("Can't make folder: " + path);
				}
			} else {
				const Error written = write_member(zip, member.uncompressed_size, path);
				if (written != OK) {
					PRINT_ERROR("can not write file for: " + path);
					result = result == ERR_FILE_CORRUPT ? result : written;
				}
			}
		}
	}
	unzClose(zip);
	FAIL_IF_V(err != UNZ_OK && err != UNZ_END_OF_LIST_OF_FILE, ERR_FILE_CORRUPT, "Zip archive is damaged: '" + p_zip_path + "'.");
	if (result == OK && p_remove_zip) {
		dir->remove(p_zip_path);
	}
	return result;
}
