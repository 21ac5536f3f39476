// A delivered project is a pack: one file that holds every file of "res://" with a table of contents, alone or at the end of the
// executable. `PackedData` knows the files of all mounted packs; `FileAccess` asks it before the disk.
//
// Made at start-up, deleted at shut-down. Packs may be mounted while other threads read, and are never taken off again as a whole.
#pragma once

#include "core/base/rw_lock.h"
#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/files/dir_access.h"

#include <memory>

class PackSource;

class PackedData {
	friend class DirAccessPack;

public:
	struct PackedFile {
		String pack;
		// In the pack's own file; 0 for a file that was erased.
		uint64_t offset = 0;
		uint64_t size = 0;
		uint8_t md5[16] = {};
		PackSource *src = nullptr;
		// The pack itself, opened when it was mounted: an update of the game may have put another one in its place since, and other packs
		// may have brought one of its name.
		std::shared_ptr<const FileAccess> host;
		// Found whatever the letter case of the path.
		bool ignores_case = false;
	};

	// What was found under paths before a pack brought its own; without a source where that lies on disk.
	using ReplacedFiles = Map<String, PackedFile>;

private:
	struct PackedDir {
		PackedDir *parent = nullptr;
		String name;
		Map<String, PackedDir *> subdirs;
		Set<String> files;
	};

	// Files are looked up by the digest of their path.
	struct PathMD5 {
		uint8_t digest[16];
		explicit PathMD5(const String &p_path);
		bool operator<(const PathMD5 &p_other) const { return memcmp(digest, p_other.digest, sizeof(digest)) < 0; }
	};

	static PackedData *singleton;

	Vector<String> added_paths;
	// Of those, the ones that came from other packs before.
	ReplacedFiles replaced_files;
	Map<PathMD5, PackedFile> files;
	Vector<PackSource *> sources;
	PackedDir *root;
	bool disabled = false;
	RWLock lock;

	static void _free_packed_dirs(PackedDir *p_dir);
	void _set_listed(const String &p_path, bool p_is_there);
	const Map<PathMD5, PackedFile>::Element *_find_entry(const String &p_path) const;
	bool _find_path(const String &p_path, PackedFile &r_file) const;

public:
	// Null also when packs are switched off.
	static PackedData *get_singleton() { return singleton && !singleton->disabled ? singleton : nullptr; }

	PackedData();
	~PackedData();

	void set_disabled(bool p_disabled) { disabled = p_disabled; }

	// Takes the source over. The first source that knows a pack's format mounts it.
	void add_pack_source(PackSource *p_source);
	// `p_offset` is where the pack begins in that file.
	Error add_pack(const String &p_path, bool p_replace_files, uint64_t p_offset);
	// For the sources: the pack's file to read for one of its files.
	static FileAccess *open_pack(const PackedFile &p_file);
	// What the sources call for each file; one that is there already stays unless `p_replace_files` is set.
	void add_path(const String &p_path, const PackedFile &p_file, bool p_replace_files);
	// The files that the last pack brought.
	Vector<String> get_added_paths() const { return added_paths; }
	void clear_added_paths();
	// The files that these hide.
	ReplacedFiles get_replaced_files() const;
	// Takes the files of a pack off again where they hide these.
	void put_back(const String &p_pack, const ReplacedFiles &p_files);

	// Null when no pack has the file.
	FileAccess *try_open_path(const String &p_path);
	bool has_path(const String &p_path) const;
	bool has_directory(const String &p_path) const;
};

// Reads one format of packs.
class PackSource {
public:
	// False when the file is no such pack, or is damaged; then nothing of it is mounted.
	virtual bool try_open_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) = 0;
	virtual FileAccess *get_file(const String &p_path, const PackedData::PackedFile &p_file) = 0;
	virtual ~PackSource() = default;
};

// The engine's own format.
class PackedSourcePCK : public PackSource {
public:
	static constexpr uint32_t MAGIC = 0x4350425A; // "ZBPC"
	static constexpr uint32_t FORMAT_VERSION = 1;
	static constexpr uint32_t FLAG_IGNORE_CASE = 1;

	bool try_open_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) override;
	FileAccess *get_file(const String &p_path, const PackedData::PackedFile &p_file) override;
};

// One file of a pack, read from the pack's file.
class FileAccessPack : public FileAccess {
	PackedData::PackedFile pf;
	mutable uint64_t pos = 0;
	mutable bool eof = false;
	// The pack has less than the entry promises.
	mutable bool is_cut = false;
	FileAccessRef f;

	uint32_t _get_unix_permissions(const String &p_file) override { return 0; }
	Error _set_unix_permissions(const String &p_file, uint32_t p_permissions) override { return FAILED; }
	uint64_t _get_modified_time(const String &p_file) override { return 0; }

public:
	// Takes the pack's file over.
	FileAccessPack(const PackedData::PackedFile &p_file, FileAccess *p_pack_file);

	Error _open(const String &p_path, int p_mode_flags) override;
	FileAccess *open_twin() const override { return pf.src->get_file("", pf); }
	void close() override { f->close(); }
	bool is_open() const override { return f->is_open(); }

	void seek(uint64_t p_position) override;
	void seek_end(int64_t p_position = 0) override { seek(pf.size + p_position); }
	uint64_t get_position() const override { return pos; }
	uint64_t get_len() const override { return pf.size; }
	bool eof_reached() const override { return eof; }
	Error get_error() const override { return is_cut ? ERR_FILE_CANT_READ : eof ? ERR_FILE_EOF : OK; }
	bool file_exists(const String &p_name) override { return false; }

	uint8_t get_8() const override;
	int get_buffer(uint8_t *p_dst, int p_length) const override;
	void flush() override;
	void store_8(uint8_t p_dest) override;
	void store_buffer(const uint8_t *p_src, int p_length) override;
};

// The directories of all mounted packs as one tree.
class DirAccessPack : public DirAccess {
	PackedData::PackedDir *current;
	List<String> list_dirs;
	List<String> list_files;
	bool cdir = false;

	// Called with the registry's lock held. Null when there is none.
	PackedData::PackedDir *_find_dir(const String &p_dir) const;

public:
	DirAccessPack();

	Error list_dir_begin() override;
	String get_next() override;
	bool current_is_dir() const override { return cdir; }
	bool current_is_hidden_entry() const override { return false; }
	void list_dir_end() override;

	int get_drive_count() override { return 0; }
	String get_drive(int p_drive) override { return ""; }

	Error change_dir(const String &p_dir) override;
	String get_current_dir() override;
	bool file_exists(const String &p_file) override;
	bool dir_exists(const String &p_dir) override;

	Error make_dir(const String &p_dir) override { return ERR_UNAVAILABLE; }
	Error rename(const String &p_from, const String &p_to) override { return ERR_UNAVAILABLE; }
	Error remove(const String &p_name) override { return ERR_UNAVAILABLE; }
	uint64_t get_space_left() override { return 0; }
	String get_filesystem_type() const override { return "PCK"; }
};
