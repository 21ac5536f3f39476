// What scripts know as `Directory`: a place in the project, in the user's files or on the disk, which starts in the project. Paths
// that say where they begin are served there and leave the current directory alone. It is used by one thread at a time.
#pragma once

#include "core/files/dir_access.h"
#include "core/object/reference.h"

class _Directory : public Reference {
	OBJECT_CLASS(_Directory, Reference);

	DirAccessRef d = DirAccess::create(DirAccess::ACCESS_RESOURCES);
	// Whether the script has chosen the place. Before that, `copy` takes bare names for those of the working directory.
	bool is_chosen = false;
	// What `get_next` leaves out: "." and "..", and hidden entries.
	bool skip_navigational = false;
	bool skip_hidden = false;

	// The place that serves the path; `r_own` keeps it when it isn't the current directory.
	DirAccess *_get_dir_for(const String &p_path, DirAccessRef &r_own) const;

protected:
	static void _bind_methods();

public:
	// On failure this stays where it is.
	Error open(const String &p_path);

	Error list_dir_begin(bool p_skip_navigational = false, bool p_skip_hidden = false);
	// Empty at the end.
	String get_next();
	bool current_is_dir() const;
	void list_dir_end();

	int get_drive_count();
	String get_drive(int p_drive);
	int get_current_drive();

	Error change_dir(const String &p_dir);
	String get_current_dir();
	Error make_dir(const String &p_dir);
	Error make_dir_recursive(const String &p_dir);
	bool file_exists(const String &p_file);
	bool dir_exists(const String &p_dir);
	// In bytes.
	uint64_t get_space_left();

	Error copy(const String &p_from, const String &p_to);
	// Files only.
	Error rename(const String &p_from, const String &p_to);
	Error remove(const String &p_name);
};
