/*
 * Carries out directory work for scripts through the access held in `d`. Most operations on a path
 * pick their access with `_get_dir_for`: a relative path uses `d`, any other a temporary access
 * that ends with the call. A listing runs from `list_dir_begin`, which stores the filters, through
 * repeated `get_next`, which applies them, to `list_dir_end`. A successful `open` or `change_dir`
 * also sets `is_chosen`, which changes how `copy` reads relative names.
 */
#include "core/bind/directory_bind.h"

#include "core/object/class_db.h"

// Both macros look up the name `d` where they stand and return from the calling method, so they
// must come before any local variable of that name, as in `rename`.
#define FAIL_IF_CLOSED() FAIL_IF(!d, "Directory must be opened before use.")
#define FAIL_IF_CLOSED_V(m_value) FAIL_IF_V(!d, m_value, "Directory must be opened before use.")

// The caller must keep `r_own` alive for as long as it uses the returned pointer. "sub/x" leaves
// it empty and yields `d`; "/tmp/x" fills it and yields the new access. Should no access come back
// for the path, `d` serves after all.
DirAccess *_Directory::_get_dir_for(const String &p_path, DirAccessRef &r_own) const {
	if (!p_path.is_rel_path()) {
		r_own = DirAccess::create_for_path(p_path);
	}
	return r_own ? r_own.ptr() : d.ptr();
}

Error _Directory::open(const String &p_path) {
	// Starts as a failure, so that success has to be reported explicitly.
	Error err = ERR_CANT_OPEN;
	DirAccess *opened = DirAccess::open(p_path, &err);
	if (opened) {
		d = opened;
		is_chosen = true;
	}
	return err;
}

// The filters are stored here and stay in force for later `get_next` calls until another listing
// begins.
Error _Directory::list_dir_begin(bool p_skip_navigational, bool p_skip_hidden) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	skip_navigational = p_skip_navigational;
	skip_hidden = p_skip_hidden;
	return d->list_dir_begin();
}

String _Directory::get_next() {
	FAIL_IF_CLOSED_V("");
	String next = d->get_next();
	// The empty name is tested first, since it marks the end and must stop the loop whatever the
	// filters say. The hidden check asks about the entry just read, so it has to come before the
	// next read. With `skip_navigational` set, the entries ".", ".." and "a.txt" give "a.txt" on
	// the first call.
	while (!next.empty() && ((skip_navigational && (next == "." || next == "..")) || (skip_hidden && d->current_is_hidden_entry()))) {
		next = d->get_next();
	}
	return next;
}

bool _Directory::current_is_dir() const {
	FAIL_IF_CLOSED_V(false);
	return d->current_is_dir();
}

void _Directory::list_dir_end() {
	FAIL_IF_CLOSED();
	d->list_dir_end();
}

int _Directory::get_drive_count() {
	FAIL_IF_CLOSED_V(0);
	return d->get_drive_count();
}

String _Directory::get_drive(int p_drive) {
	FAIL_IF_CLOSED_V("");
	return d->get_drive(p_drive);
}

int _Directory::get_current_drive() {
	FAIL_IF_CLOSED_V(0);
	return d->get_current_drive();
}

Error _Directory::change_dir(const String &p_dir) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	const Error err = d->change_dir(p_dir);
	// A failed change doesn't take back an earlier choice.
	is_chosen = is_chosen || err == OK;
	return err;
}

String _Directory::get_current_dir() {
	FAIL_IF_CLOSED_V("");
	return d->get_current_dir();
}

Error _Directory::make_dir(const String &p_dir) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	// Declared outside the call expression so that a temporary access outlives the work done
	// through it.
	DirAccessRef own;
	return _get_dir_for(p_dir, own)->make_dir(p_dir);
}

Error _Directory::make_dir_recursive(const String &p_dir) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	DirAccessRef own;
	return _get_dir_for(p_dir, own)->make_dir_recursive(p_dir);
}

bool _Directory::file_exists(const String &p_file) {
	FAIL_IF_CLOSED_V(false);
	// Files of the project may lie in packs.
	return p_file.is_rel_path() ? d->file_exists(p_file) : FileAccess::exists(p_file);
}

bool _Directory::dir_exists(const String &p_dir) {
	FAIL_IF_CLOSED_V(false);
	DirAccessRef own;
	return _get_dir_for(p_dir, own)->dir_exists(p_dir);
}

uint64_t _Directory::get_space_left() {
	FAIL_IF_CLOSED_V(0);
	return d->get_space_left();
}

Error _Directory::copy(const String &p_from, const String &p_to) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	const auto get_path = [this](const String &p_path) {
		return is_chosen && p_path.is_rel_path() ? d->get_current_dir().plus_file(p_path) : p_path;
	};
	return d->copy(get_path(p_from), get_path(p_to));
}

Error _Directory::rename(const String &p_from, const String &p_to) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	DirAccessRef own;
	// This local `d` hides the member for the rest of the method. The source path alone picks the
	// access; `p_to` has no part in it.
	DirAccess *d = _get_dir_for(p_from, own);
	FAIL_IF_V(!d->file_exists(p_from), ERR_DOES_NOT_EXIST, "File does not exist.");
	return d->rename(p_from, p_to);
}

Error _Directory::remove(const String &p_name) {
	FAIL_IF_CLOSED_V(ERR_UNCONFIGURED);
	DirAccessRef own;
	return _get_dir_for(p_name, own)->remove(p_name);
}

void _Directory::_bind_methods() {
	ClassDB::bind_method({ "open", "path" }, &_Directory::open);
	// Both filters are off unless the script asks for them, so "." and ".." may turn up in a plain
	// listing.
	ClassDB::bind_method({ "list_dir_begin", "skip_navigational", "skip_hidden" }, &_Directory::list_dir_begin, false, false);
	ClassDB::bind_method({ "get_next" }, &_Directory::get_next);
	ClassDB::bind_method({ "current_is_dir" }, &_Directory::current_is_dir);
	ClassDB::bind_method({ "list_dir_end" }, &_Directory::list_dir_end);
	ClassDB::bind_method({ "get_drive_count" }, &_Directory::get_drive_count);
	ClassDB::bind_method({ "get_drive", "idx" }, &_Directory::get_drive);
	ClassDB::bind_method({ "get_current_drive" }, &_Directory::get_current_drive);
	ClassDB::bind_method({ "change_dir", "todir" }, &_Directory::change_dir);
	ClassDB::bind_method({ "get_current_dir" }, &_Directory::get_current_dir);
	ClassDB::bind_method({ "make_dir", "path" }, &_Directory::make_dir);
	ClassDB::bind_method({ "make_dir_recursive", "path" }, &_Directory::make_dir_recursive);
	ClassDB::bind_method({ "file_exists", "path" }, &_Directory::file_exists);
	ClassDB::bind_method({ "dir_exists", "path" }, &_Directory::dir_exists);
	ClassDB::bind_method({ "get_space_left" }, &_Directory::get_space_left);
	ClassDB::bind_method({ "copy", "from", "to" }, &_Directory::copy);
	ClassDB::bind_method({ "rename", "from", "to" }, &_Directory::rename);
	ClassDB::bind_method({ "remove", "path" }, &_Directory::remove);
}
