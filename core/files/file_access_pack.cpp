/*
 * Mounting reads a pack's table of contents and enters its files in a map by path digest, which
 * answers lookups, and in a tree of directories, which answers listings. Opening a path copies the
 * entry out under the read lock, then has the entry's source open the pack again and wrap it in a
 * reader limited to that file's range. Each mount also records what it hid, so that it can be put
 * back, until the next successful mount clears that record.
 */
#include "core/files/file_access_pack.h"

PackedData *PackedData::singleton = nullptr;

PackedData::PathMD5::PathMD5(const String &p_path) {
	const Vector<uint8_t> md5 = p_path.md5_buffer();
	memcpy(digest, md5.ptr(), sizeof(digest));
}

PackedData::PackedData() : root(memnew(PackedDir)) {
	singleton = this;
	add_pack_source(memnew(PackedSourcePCK));
}

PackedData::~PackedData() {
	singleton = nullptr;
	for (PackSource *source : sources) {
		memdelete(source);
	}
	_free_packed_dirs(root);
}

void PackedData::_free_packed_dirs(PackedDir *p_dir) {
	for (const auto &[name, dir] : p_dir->subdirs) {
		_free_packed_dirs(dir);
	}
	memdelete(p_dir);
}

void PackedData::add_pack_source(PackSource *p_source) {
	if (p_source) {
		sources.push_back(p_source);
	}
}

Error PackedData::add_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) {
	for (PackSource *source : sources) {
		if (source->try_open_pack(p_path, p_replace_files, p_offset)) {
			return OK;
		}
	}
	return ERR_FILE_UNRECOGNIZED;
}

FileAccess *PackedData::open_pack(const PackedFile &p_file) {
	// The twin comes from the file opened at mounting, so the offsets still fit when another pack
	// has taken its name. The path serves only when the host gives no twin.
	FileAccess *twin = p_file.host->open_twin();
	return twin ? twin : FileAccess::open_unpacked(p_file.pack, FileAccess::READ);
}

// Of "res://". Most paths are simple already.
static String _simplify(const String &p_path) {
	static constexpr int LAST_SLASH = 5;
	const bool is_simple = p_path.find("//", LAST_SLASH) < 0 && p_path.find("/.", LAST_SLASH) < 0 && p_path.find("\\") < 0;
	return is_simple ? p_path : p_path.simplify_path();
}

void PackedData::add_path(const String &p_path, const PackedFile &p_file, bool p_replace_files) {
	// What users save, and the rest of the disk, is no pack's business.
	if (!p_path.begins_with("res://")) {
		return;
	}
	const String path = _simplify(p_path);
	const auto get_key = [&p_file](const String &p_name) { return PathMD5(p_file.ignores_case ? p_name.to_lower() : p_name); };
	const PathMD5 key = get_key(path);
	RWLockWrite guard(lock);
	const Map<PathMD5, PackedFile>::Element *former = files.find(key);
	if (former && !p_replace_files) {
		return;
	}
	// Read before `files[key]` is assigned, because `former` points at that same element.
	const bool is_listed = former && former->get().offset != 0;
	// Of a pack that is mounted again the new version counts.
	if (former && former->get().pack != p_file.pack) {
		replaced_files[p_path] = former->get();
	}
	files[key] = p_file;
	added_paths.push_back(p_path);

	// What an earlier pack has in the place of this file doesn't count any more.
	Map<PathMD5, PackedFile>::Element *remap = p_replace_files && p_file.offset != 0 ? files.find(get_key(path + ".remap")) : nullptr;
	// Hosts are compared, not names: the pack's own ".remap", entered before this file, has the
	// same host and must stay.
	const bool is_remap_old = remap && remap->get().host != p_file.host;
	if (is_remap_old) {
		if (remap->get().pack != p_file.pack) {
			replaced_files[p_path + ".remap"] = remap->get();
			// The file itself is new here, so `put_back` has to erase it when the old ".remap"
			// returns.
			if (!former) {
				replaced_files[p_path] = PackedFile();
			}
		}
		// The whole entry is replaced, not just its offset, because `put_back` only touches
		// entries that belong to the pack it takes off.
		remap->get() = p_file;
		remap->get().offset = 0;
		_set_listed(path + ".remap", false);
	}
	if (!is_listed) {
		_set_listed(path, true);
	}
}

void PackedData::_set_listed(const String &p_path, bool p_is_there) {
	const String local_path = p_path.trim_prefix("res://");
	PackedDir *dir = root;
	for (const String &name : local_path.get_base_dir().split("/", false)) {
		PackedDir *&subdir = dir->subdirs[name];
		if (!subdir) {
			subdir = memnew(PackedDir);
			subdir->name = name;
			subdir->parent = dir;
		}
		dir = subdir;
	}
	const String file = local_path.get_file();
	if (!p_is_there) {
		dir->files.erase(file);
	} else if (!file.empty()) {
		dir->files.insert(file);
	}
}

void PackedData::clear_added_paths() {
	added_paths.clear();
	replaced_files.clear();
}

PackedData::ReplacedFiles PackedData::get_replaced_files() const {
	// A project that runs from a pack has nothing on disk.
	const bool has_disk = !FileAccess::get_root_path(FileAccess::ACCESS_RESOURCES).empty();
	const FileAccessRef disk = has_disk ? FileAccess::create(FileAccess::ACCESS_RESOURCES) : nullptr;
	ReplacedFiles found = replaced_files;
	for (const String &path : added_paths) {
		// What says that a file has moved hides the file as well.
		const String moved = path.trim_suffix(".remap");
		if (!found.has(path) && ((disk && (disk->file_exists(path) || disk->file_exists(moved))) || (moved != path && has_path(moved)))) {
			found[path] = PackedFile();
		}
	}
	return found;
}

void PackedData::put_back(const String &p_pack, const ReplacedFiles &p_files) {
	RWLockWrite guard(lock);
	for (const auto &[path, former] : p_files) {
		const Map<PathMD5, PackedFile>::Element *entry = _find_entry(path);
		if (!entry || entry->get().pack != p_pack) {
			continue;
		}
		// A copy, because erasing destroys the element it comes from.
		const PathMD5 key = entry->key();
		if (former.src) {
			files[key] = former;
		} else {
			files.erase(key);
		}
		_set_listed(_simplify(path), former.offset != 0);
	}
}

const Map<PackedData::PathMD5, PackedData::PackedFile>::Element *PackedData::_find_entry(const String &p_path) const {
	if (files.empty() || !p_path.begins_with("res://")) {
		return nullptr;
	}
	const String path = _simplify(p_path);
	if (const Map<PathMD5, PackedFile>::Element *entry = files.find(PathMD5(path))) {
		return entry;
	}
	const Map<PathMD5, PackedFile>::Element *entry = files.find(PathMD5(path.to_lower()));
	return entry && entry->get().ignores_case ? entry : nullptr;
}

bool PackedData::_find_path(const String &p_path, PackedFile &r_file) const {
	RWLockRead guard(lock);
	const Map<PathMD5, PackedFile>::Element *entry = _find_entry(p_path);
	if (!entry) {
		return false;
	}
	// Copied, so that `try_open_path` can open the file after the lock is released.
	r_file = entry->get();
	return r_file.offset != 0;
}

FileAccess *PackedData::try_open_path(const String &p_path) {
	PackedFile file;
	return _find_path(p_path, file) ? file.src->get_file(p_path, file) : nullptr;
}

bool PackedData::has_path(const String &p_path) const {
	PackedFile file;
	return _find_path(p_path, file);
}

bool PackedData::has_directory(const String &p_path) const { return p_path.begins_with("res://") && DirAccessPack().dir_exists(p_path); }

// Old packs are read, and those of the versions that keep this format.
static bool _is_engine_version_known(uint32_t p_major, uint32_t p_minor) {
	return p_major <= 2 || p_major == 6 || (p_major == 3 && (p_minor <= 3 || p_minor == 7));
}

bool PackedSourcePCK::try_open_pack(const String &p_path, bool p_replace_files, uint64_t p_offset) {
	// The entries share this as their host, which keeps the pack open as long as one of them is
	// left.
	const std::shared_ptr<FileAccess> f(FileAccess::open(p_path, FileAccess::READ), memdelete<FileAccess>);
	if (!f) {
		return false;
	}
	const uint64_t length = f->get_len();

	f->seek(p_offset);
	if (f->get_32() != MAGIC) {
		FAIL_IF_V(p_offset != 0, false, "Loading self-contained executable with offset not supported.");
		// At the end of an executable: the pack, its size and once more the magic word.
		if (length < 12) {
			return false;
		}
		// The last 12 bytes are 8 of size and 4 of magic: with a length of 1000 and a size of 600
		// the pack begins at 1000 - 12 - 600 = 388. `p_offset` stays 0, so the offsets in such a
		// pack count from the start of the executable.
		f->seek(length - 12);
		const uint64_t size = f->get_64();
		if (f->get_32() != MAGIC || size > length - 12) {
			return false;
		}
		f->seek(length - 12 - size);
		if (f->get_32() != MAGIC) {
			return false;
		}
	}

	const uint32_t version = f->get_32();
	const uint32_t major = f->get_32();
	const uint32_t minor = f->get_32();
	f->get_32();
	FAIL_IF_V(version != FORMAT_VERSION, false, "Pack version unsupported: " + itos(version) + ".");
	FAIL_IF_V(!_is_engine_version_known(major, minor), false,
			"Pack created with a newer version of the engine: " + itos(major) + "." + itos(minor) + ".");
	f->seek(f->get_position() + 15 * 4);
	const bool ignores_case = f->get_32() & FLAG_IGNORE_CASE;
	const int32_t file_count = int32_t(f->get_32());

	// The whole table is read before anything is mounted.
	PackedData *packed_data = PackedData::get_singleton();
	const String damaged = "Pack is damaged: '" + p_path + "'.";
	Vector<Pair<String, PackedData::PackedFile>> entries;
	for (int32_t i = 0; i < file_count; ++i) {
		// These 36 bytes are path length, offset, size and digest. An entry at 500 in a file of
		// 600 leaves at most 64 for the path; a greater length is refused before memory is asked
		// for.
		static constexpr uint64_t FIXED_SIZE = 4 + 8 + 8 + 16;
		const uint64_t position = f->get_position();
		FAIL_IF_V(length < position + FIXED_SIZE, false, damaged);
		const uint32_t path_length = f->get_32();
		Vector<uint8_t> path;
		FAIL_IF_V(path_length > MIN<uint64_t>(length - position - FIXED_SIZE, INT32_MAX) || path.resize(int(path_length)) != OK, false,
				damaged);
		f->get_buffer(path.ptrw(), path_length);

		PackedData::PackedFile file;
		file.pack = p_path;
		file.offset = f->get_64();
		file.size = f->get_64();
		f->get_buffer(file.md5, sizeof(file.md5));
		file.src = this;
		file.host = f;
		file.ignores_case = ignores_case;
		// An erased file keeps its 0, which adding `p_offset` would destroy. Limits are tested by
		// subtracting, as sums of damaged values could wrap: with 900 bytes from the pack's start,
		// offset 850 and size 100 fail, since only 50 are left.
		if (file.offset != 0) {
			FAIL_IF_V(file.offset > length - p_offset || file.size > length - p_offset - file.offset, false, damaged);
			file.offset += p_offset;
		}
		entries.push_back({ String::utf8(reinterpret_cast<const char *>(path.ptr()), path_length), file });
	}

	// Done only once the table has proved whole, so a damaged pack leaves the previous record
	// alone.
	packed_data->clear_added_paths();
	for (const auto &[path, file] : entries) {
		packed_data->add_path(path, file, p_replace_files);
	}
	return true;
}

FileAccess *PackedSourcePCK::get_file(const String &p_path, const PackedData::PackedFile &p_file) {
	FileAccess *pack_file = PackedData::open_pack(p_file);
	FAIL_IF_V(!pack_file, nullptr, "Can't open pack-referenced file '" + p_file.pack + "'.");
	return memnew(FileAccessPack(p_file, pack_file));
}

FileAccessPack::FileAccessPack(const PackedData::PackedFile &p_file, FileAccess *p_pack_file) : pf(p_file), f(p_pack_file) {
	// Reads inside the entry rely on the pack's file standing at `pf.offset + pos`.
	f->seek(pf.offset);
}

Error FileAccessPack::_open(const String &p_path, int p_mode_flags) { FAIL_NOW_V(ERR_UNAVAILABLE); }

void FileAccessPack::seek(uint64_t p_position) {
	eof = p_position > pf.size;
	f->seek(pf.offset + p_position);
	pos = p_position;
}

uint8_t FileAccessPack::get_8() const {
	if (pos >= pf.size) {
		eof = true;
		return 0;
	}
	++pos;
	const uint8_t byte = f->get_8();
	// A zero may be content or the end of the pack's file; `eof_reached` tells them apart.
	if (byte == 0 && f->eof_reached()) {
		is_cut = eof = true;
	}
	return byte;
}

int FileAccessPack::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	// `MIN` keeps this from wrapping after a seek past the end. With size 100 and position 90, a
	// request for 16 is cut to 10 and sets `eof`.
	const uint64_t left = pf.size - MIN(pos, pf.size);
	if (uint64_t(p_length) > left) {
		eof = true;
		p_length = int(left);
	}
	if (p_length == 0) {
		return 0;
	}
	const int count = f->get_buffer(p_dst, p_length);
	// A failed read may give -1, which mustn't move the position back; it counts as a cut pack
	// below.
	pos += MAX(count, 0);
	if (count < p_length) {
		is_cut = eof = true;
	}
	return count;
}

void FileAccessPack::flush() { FAIL_NOW(); }

void FileAccessPack::store_8(uint8_t p_dest) { FAIL_NOW(); }

void FileAccessPack::store_buffer(const uint8_t *p_src, int p_length) { FAIL_NOW(); }

DirAccessPack::DirAccessPack() : current(PackedData::singleton->root) {}

PackedData::PackedDir *DirAccessPack::_find_dir(const String &p_dir) const {
	// Null at the root, so `change_dir` fails there, while a ".." inside a longer path stays at
	// the root.
	if (p_dir == "..") {
		return current->parent;
	}
	const String path = p_dir.replace("\\", "/");
	PackedData::PackedDir *dir = path.begins_with("res://") || path.begins_with("/") ? PackedData::singleton->root : current;
	for (const String &name : path.trim_prefix("res://").split("/", false)) {
		if (name == ".") {
			continue;
		}
		if (name == "..") {
			dir = dir->parent ? dir->parent : dir;
			continue;
		}
		const Map<String, PackedData::PackedDir *>::Element *E = dir->subdirs.find(name);
		if (!E) {
			return nullptr;
		}
		dir = E->get();
	}
	return dir;
}

Error DirAccessPack::list_dir_begin() {
	list_dir_end();
	// The names are copied under the lock, so `get_next` needs none and a pack mounted meanwhile
	// doesn't disturb the listing.
	RWLockRead guard(PackedData::singleton->lock);
	for (const auto &[name, dir] : current->subdirs) {
		list_dirs.push_back(name);
	}
	for (const String &name : current->files) {
		list_files.push_back(name);
	}
	return OK;
}

String DirAccessPack::get_next() {
	// Directories come first, then files. `current_is_dir` speaks of the name returned last, and
	// an empty name ends the listing.
	cdir = !list_dirs.empty();
	List<String> &list = cdir ? list_dirs : list_files;
	if (list.empty()) {
		return "";
	}
	const String name = list.front()->get();
	list.pop_front();
	return name;
}

void DirAccessPack::list_dir_end() {
	list_dirs.clear();
	list_files.clear();
}

Error DirAccessPack::change_dir(const String &p_dir) {
	RWLockRead guard(PackedData::singleton->lock);
	PackedData::PackedDir *dir = _find_dir(p_dir);
	if (!dir) {
		return ERR_INVALID_PARAMETER;
	}
	current = dir;
	return OK;
}

String DirAccessPack::get_current_dir() {
	String path;
	// Climbs to the root, the one directory without a parent, putting names in front: "b", then
	// "a/b".
	for (const PackedData::PackedDir *dir = current; dir->parent; dir = dir->parent) {
		path = path.empty() ? dir->name : dir->name + "/" + path;
	}
	return "res://" + path;
}

bool DirAccessPack::file_exists(const String &p_file) {
	RWLockRead guard(PackedData::singleton->lock);
	const PackedData::PackedDir *dir = _find_dir(p_file.get_base_dir());
	return dir && dir->files.has(p_file.get_file());
}

bool DirAccessPack::dir_exists(const String &p_dir) {
	RWLockRead guard(PackedData::singleton->lock);
	return _find_dir(p_dir) != nullptr;
}
