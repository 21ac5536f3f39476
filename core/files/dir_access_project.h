// The directories of "res://" while packs lie over the project's folder: they hold what the packs bring and what the folder has.
// Changes are made in the folder.
#pragma once

#include "core/files/file_access_pack.h"

class DirAccessProject : public DirAccess {
	struct Entry {
		String name;
		bool is_dir;
		bool is_hidden;
	};

	DirAccessPack packs;
	// Of the file system.
	const DirAccessRef folder{ create(ACCESS_FILESYSTEM) };
	String current = "res://";
	// Entries that are still to be returned, and the last one that was.
	List<Entry> entries;
	Entry entry = {};

	String _resolve(const String &p_path) const;
	static String _in_folder(const String &p_path) { return FileAccess::globalize_path(p_path); }

public:
	Error list_dir_begin() override;
	String get_next() override;
	bool current_is_dir() const override { return entry.is_dir; }
	bool current_is_hidden_entry() const override { return entry.is_hidden; }
	void list_dir_end() override { entries.clear(); }

	int get_drive_count() override { return folder->get_drive_count(); }
	String get_drive(int p_drive) override { return folder->get_drive(p_drive); }

	Error change_dir(const String &p_dir) override;
	String get_current_dir() override { return current; }
	bool file_exists(const String &p_file) override;
	bool dir_exists(const String &p_dir) override;

	Error make_dir(const String &p_dir) override { return folder->make_dir(_in_folder(_resolve(p_dir))); }
	Error rename(const String &p_from, const String &p_to) override;
	Error remove(const String &p_name) override { return folder->remove(_in_folder(_resolve(p_name))); }
	uint64_t get_space_left() override;
	String get_filesystem_type() const override { return folder->get_filesystem_type(); }
};
