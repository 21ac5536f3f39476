// Directories on disk.
#pragma once

#include "core/files/dir_access.h"

class DirAccessWindows : public DirAccess {
	struct Listing;
	// Null when none is open.
	Listing *listing = nullptr;
	// Absolute, with forward slashes. The process's own directory is never changed.
	String current_dir;
	bool _cisdir = false;
	bool _cishidden = false;
	bool cislink = false;

	String _get_dir() const;
	// The absolute path of the file system that a caller's path stands for.
	String _resolve(const String &p_path) const;

public:
	DirAccessWindows();
	~DirAccessWindows() override { list_dir_end(); }

	Error list_dir_begin() override;
	String get_next() override;
	bool current_is_dir() const override { return _cisdir; }
	bool current_is_hidden_entry() const override { return _cishidden; }
	bool current_is_link() const override { return cislink; }
	void list_dir_end() override;

	int get_drive_count() override;
	String get_drive(int p_drive) override;

	Error change_dir(const String &p_dir) override;
	String get_current_dir() override;
	String get_current_dir_no_drive() override;
	Error make_dir(const String &p_dir) override;

	bool file_exists(const String &p_file) override;
	bool dir_exists(const String &p_dir) override;
	uint64_t get_space_left() override;
	Error rename(const String &p_path, const String &p_new_path) override;
	Error remove(const String &p_path) override;
	String get_filesystem_type() const override;
};
