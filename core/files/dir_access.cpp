/*
 * Provides the directory operations that can be built from a few basic ones, such as listing,
 * changing directory and removing. `create` makes the object through the function registered for
 * its access kind, and the static helpers start from such an object. The recursive operations walk
 * a tree by changing the current directory of this very object and going back with "..", so it
 * can't serve another purpose meanwhile. They finish each listing before they descend, because the
 * level below starts a listing on the same object. File contents go through FileAccess, which
 * replaces a target only once it is complete.
 */
#include "core/files/dir_access.h"

#include "core/containers/list.h"

DirAccess::CreateFunc DirAccess::create_func[ACCESS_MAX];

// Translates just paths of the kind this object was made for; others pass through unchanged.
String DirAccess::to_os_path(const String &p_path) const {
	return access_kind == FileAccess::get_access_kind(p_path) ? FileAccess::globalize_path(p_path) : p_path;
}

DirAccess *DirAccess::create(AccessKind p_kind) {
	DirAccess *dir = create_func[p_kind] ? create_func[p_kind]() : nullptr;
	if (dir) {
		// Set here, after construction, and `to_os_path` depends on it. A kind without a
		// registered function gives null.
		dir->access_kind = p_kind;
	}
	return dir;
}

DirAccess *DirAccess::open(const String &p_path, Error *r_error) {
	DirAccessRef dir = create_for_path(p_path);
	FAIL_IF_V(!dir, nullptr, "Cannot create DirAccess for path '" + p_path + "'.");
	const Error err = dir->change_dir(p_path);
	if (r_error) {
		*r_error = err;
	}
	// On success the caller takes over ownership; otherwise the object is deleted on return. If no
	// object could be made, `r_error` isn't written.
	return err == OK ? dir.release() : nullptr;
}

bool DirAccess::exists(const String &p_dir) {
	DirAccessRef dir = create_for_path(p_dir);
	return dir && dir->change_dir(p_dir) == OK;
}

// A file that doesn't exist counts as removed.
void DirAccess::remove_file_or_error(const String &p_path) {
	DirAccessRef dir = create(ACCESS_FILESYSTEM);
	if (dir->file_exists(p_path) && dir->remove(p_path) != OK) {
		FAIL_NOW("Cannot remove file or directory: " + p_path);
	}
}

// Compares without regard to case. The answer is also 0 when no drive matches.
int DirAccess::get_current_drive() {
	const String path = get_current_dir().to_lower();
	for (int i = 0; i < get_drive_count(); ++i) {
		if (path.begins_with(get_drive(i).to_lower())) {
			return i;
		}
	}
	return 0;
}

Error DirAccess::make_dir_recursive(const String &p_dir) {
	if (p_dir.empty()) {
		return OK;
	}
	const String full_dir = (p_dir.is_rel_path() ? get_current_dir().plus_file(p_dir) : p_dir).replace("\\", "/");

	String base;
	const int drive_end = full_dir.find(":/");
	if (full_dir.begins_with("res://")) {
		base = "res://";
	} else if (full_dir.begins_with("user://")) {
		base = "user://";
	} else if (full_dir.begins_with("/")) {
		base = "/";
	} else if (drive_end >= 0) {
		base = full_dir.left(drive_end + 2);
	} else {
		FAIL_NOW_V(ERR_INVALID_PARAMETER);
	}

	String path = base;
	// Creates one level after the other, "C:/a" and then "C:/a/b". Levels that exist already are
	// no error.
	for (const String &part : full_dir.right(base.length()).simplify_path().split("/", false)) {
		path = path.plus_file(part);
		const Error err = make_dir(path);
		FAIL_IF_V(err != OK && err != ERR_ALREADY_EXISTS, err, "Could not create directory: " + path);
	}
	return OK;
}

// Empties the current directory but leaves the directory itself. It stops at the first error, with
// whatever was deleted before gone.
Error DirAccess::erase_tree_contents() {
	Error err = list_dir_begin();
	if (err != OK) {
		return err;
	}
	List<String> dirs;
	List<String> files;
	for (String name = get_next(); !name.empty(); name = get_next()) {
		// A link to a directory goes with the files, so the link is removed and what it points to
		// stays.
		if (name != "." && name != "..") {
			(current_is_dir() && !current_is_link() ? dirs : files).push_back(name);
		}
	}
	list_dir_end();

	for (const String &name : dirs) {
		err = change_dir(name);
		if (err != OK) {
			return err;
		}
		err = erase_tree_contents();
		// Goes back even after a failure, so the caller finds its own directory current. The first
		// error is the one kept.
		const Error back_err = change_dir("..");
		if (err == OK) {
			err = back_err;
		}
		if (err == OK) {
			err = remove(get_current_dir().plus_file(name));
		}
		if (err != OK) {
			return err;
		}
	}
	for (const String &name : files) {
		err = remove(get_current_dir().plus_file(name));
		if (err != OK) {
			return err;
		}
	}
	return OK;
}

Error DirAccess::copy(const String &p_from, const String &p_to, int p_chmod_flags) {
	Error err;
	FileAccessRef from = FileAccess::open(p_from, FileAccess::READ, &err);
	FAIL_IF_V(!from, err, "Failed to open " + p_from);
	// Even a file copied onto itself is safe: the target is replaced at the end.
	FileAccessRef to = FileAccess::open_to_replace(p_to, &err);
	FAIL_IF_V(!to, err, "Failed to open " + p_to);

	uint64_t left = from->get_len();
	uint8_t block[32768];
	while (left > 0) {
		// 70000 bytes are copied as 32768, 32768 and 4464.
		const int count = from->get_buffer(block, int(MIN<uint64_t>(left, sizeof(block))));
		if (count <= 0) {
			// The source ended before its stated length, so the incomplete copy is dropped and an
			// existing target stays as it was.
			to->abandon();
			FAIL_NOW_V(ERR_FILE_CANT_READ, "Failed to read " + p_from);
		}
		to->store_buffer(block, count);
		if (to->get_error() != OK) {
			break;
		}
		left -= count;
	}
	to->close();
	err = to->get_error();
	// -1 leaves the permissions alone. A platform without such permissions doesn't make the copy
	// fail.
	if (err == OK && p_chmod_flags != -1) {
		err = FileAccess::set_unix_permissions(p_to, p_chmod_flags);
		if (err == ERR_UNAVAILABLE) {
			err = OK;
		}
	}
	return err;
}

// This object walks the source while `p_target` makes the directories. `p_to` must end with a
// slash, because names are simply appended to it.
Error DirAccess::_copy_tree(DirAccess *p_target, const String &p_to, int p_chmod_flags) {
	Error err = list_dir_begin();
	if (err != OK) {
		return err;
	}
	List<String> dirs;
	for (String name = get_next(); !name.empty() && err == OK; name = get_next()) {
		if (name == "." || name == "..") {
			continue;
		}
		if (current_is_dir()) {
			dirs.push_back(name);
		} else {
			err = name.is_rel_path() ? copy(get_current_dir().plus_file(name), p_to + name, p_chmod_flags) : ERR_BUG;
		}
	}
	list_dir_end();
	if (err != OK) {
		return err;
	}

	for (const String &name : dirs) {
		const String target_dir = p_to + name;
		if (!p_target->dir_exists(target_dir)) {
			err = p_target->make_dir(target_dir);
			FAIL_IF_V(err != OK, err, "Cannot create directory '" + target_dir + "'.");
		}
		err = change_dir(name);
		FAIL_IF_V(err != OK, err, "Cannot change current directory to '" + name + "'.");
		err = _copy_tree(p_target, target_dir + "/", p_chmod_flags);
		// Goes back before either error is looked at, so the position is restored on failure too.
		const Error back_err = change_dir("..");
		FAIL_IF_V(err != OK, err, "Failed to copy recursively.");
		FAIL_IF_V(back_err != OK, back_err, "Failed to go back.");
	}
	return OK;
}

Error DirAccess::copy_dir(const String &p_from, const String &p_to, int p_chmod_flags) {
	FAIL_IF_V(!dir_exists(p_from), ERR_FILE_NOT_FOUND, "Source directory doesn't exist.");
	DirAccessRef target = create_for_path(p_to);
	FAIL_IF_V(!target, ERR_CANT_CREATE, "Cannot create DirAccess for path '" + p_to + "'.");

	const String previous_dir = get_current_dir();
	Error err = change_dir(p_from);
	if (err == OK) {
		// A copy inside of what is copied would never end.
		const String from = FileAccess::globalize_path(get_current_dir()).plus_file("");
		const String to = FileAccess::globalize_path(p_to.is_rel_path() ? target->get_current_dir().plus_file(p_to) : p_to).simplify_path();
		// Both paths end with a slash here, so "/a/bc" isn't taken to lie in "/a/b". Copying a
		// directory onto itself is refused as well.
		err = to.plus_file("").begins_with(from) ? ERR_INVALID_PARAMETER : OK;
	}
	if (err == OK && !target->dir_exists(p_to)) {
		err = target->make_dir_recursive(p_to);
		if (err != OK) {
			PRINT_ERROR("Cannot create directory '" + p_to + "'.");
		}
	}
	if (err == OK) {
		err = _copy_tree(target.ptr(), p_to.ends_with("/") ? p_to : p_to + "/", p_chmod_flags);
	}
	// Reached on failure too, so the caller's current directory doesn't change.
	change_dir(previous_dir);
	return err;
}
