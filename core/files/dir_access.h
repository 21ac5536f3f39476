// A place in a tree of directories: it lists, makes, copies, renames and removes what lies there. Paths are those of
// `FileAccess`; relative ones count from the current directory. A directory of "res://" or "user://" never leaves that root.
//
//	DirAccessRef dir = DirAccess::open("user://levels");
//	dir->list_dir_begin();
//	for (String name = dir->get_next(); !name.empty(); name = dir->get_next()) ...
//
// The platform registers a creator for each kind of path at start-up. Whoever opens a directory deletes it. It is used by one
// thread at a time.
#pragma once

#include "core/files/file_access.h"

class DirAccess {
public:
	using AccessKind = FileAccess::AccessKind;
	using enum FileAccess::AccessKind;
	using CreateFunc = DirAccess *(*)();

private:
	static CreateFunc create_func[ACCESS_MAX];

	AccessKind access_kind = ACCESS_FILESYSTEM;

	template <typename T>
	static DirAccess *_create() {
		return memnew(T);
	}
	Error _copy_tree(DirAccess *p_target, const String &p_to, int p_chmod_flags);

protected:
	String get_root_path() const { return FileAccess::get_root_path(access_kind); }
	String get_root_string() const { return FileAccess::get_root_string(access_kind); }
	String to_os_path(const String &p_path) const;

public:
	virtual ~DirAccess() = default;
	DirAccess() = default;
	DirAccess(const DirAccess &) = delete;
	DirAccess &operator=(const DirAccess &) = delete;

	virtual Error list_dir_begin() = 0;
	// "." and ".." come too. Empty at the end. The tests below are about the entry returned last.
	virtual String get_next() = 0;
	virtual bool current_is_dir() const = 0;
	virtual bool current_is_hidden_entry() const = 0;
	virtual bool current_is_link() const { return false; }
	virtual void list_dir_end() = 0;

	virtual int get_drive_count() = 0;
	virtual String get_drive(int p_drive) = 0;
	virtual int get_current_drive();
	virtual bool drives_are_links() { return false; }

	virtual Error change_dir(const String &p_dir) = 0;
	virtual String get_current_dir() = 0;
	virtual String get_current_dir_no_drive() { return get_current_dir(); }
	virtual Error make_dir(const String &p_dir) = 0;
	virtual Error make_dir_recursive(const String &p_dir);
	// Everything in the current directory, but not what links lead to.
	virtual Error erase_tree_contents();

	virtual bool file_exists(const String &p_file) = 0;
	virtual bool dir_exists(const String &p_dir) = 0;
	virtual uint64_t get_space_left() = 0;
	virtual Error copy(const String &p_from, const String &p_to, int p_chmod_flags = -1);
	Error copy_dir(const String &p_from, const String &p_to, int p_chmod_flags = -1);
	// Replaces a file that has the new name.
	virtual Error rename(const String &p_from, const String &p_to) = 0;
	// A file or an empty directory.
	virtual Error remove(const String &p_name) = 0;
	virtual String get_filesystem_type() const = 0;

	static DirAccess *create(AccessKind p_kind);
	static DirAccess *create_for_path(const String &p_path) { return create(FileAccess::get_access_kind(p_path)); }
	static DirAccess *open(const String &p_path, Error *r_error = nullptr);
	static bool exists(const String &p_dir);
	// Reports a file that stays; one that isn't there is fine.
	static void remove_file_or_error(const String &p_path);
	static CreateFunc get_create_func(AccessKind p_kind) { return create_func[p_kind]; }
	static void set_create_func(AccessKind p_kind, CreateFunc p_func) { create_func[p_kind] = p_func; }
	// Registers T for every kind of path, or for one.
	template <typename T>
	static void make_default() {
		for (CreateFunc &func : create_func) {
			func = &_create<T>;
		}
	}
	template <typename T>
	static void make_default(AccessKind p_kind) {
		create_func[p_kind] = &_create<T>;
	}
};

using DirAccessRef = ScopedPtr<DirAccess>;
