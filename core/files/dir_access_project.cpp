#include "core/files/dir_access_project.h"

String DirAccessProject::_resolve(const String &p_path) const {
	const String path = p_path.replace("\\", "/");
	return (path.is_rel_path() ? current.plus_file(path) : path).simplify_path();
}

Error DirAccessProject::list_dir_begin() {
	list_dir_end();
	Set<String> names;
	const auto list = [&](DirAccess &r_dir) {
		if (r_dir.list_dir_begin() != OK) {
			return;
		}
		for (String name = r_dir.get_next(); !name.empty(); name = r_dir.get_next()) {
			if (!names.has(name)) {
				names.insert(name);
				entries.push_back({ name, r_dir.current_is_dir(), r_dir.current_is_hidden_entry() });
			}
		}
		r_dir.list_dir_end();
	};
	if (folder->change_dir(_in_folder(current)) == OK) {
		list(*folder);
	}
	if (packs.change_dir(current) == OK) {
		list(packs);
	}
	return OK;
}

String DirAccessProject::get_next() {
	if (entries.empty()) {
		return "";
	}
	entry = entries.front()->get();
	entries.pop_front();
	return entry.name;
}

Error DirAccessProject::change_dir(const String &p_dir) {
	if ((p_dir == ".." && current == "res://") || !dir_exists(p_dir)) {
		return ERR_INVALID_PARAMETER;
	}
	current = _resolve(p_dir);
	return OK;
}

bool DirAccessProject::file_exists(const String &p_file) {
	const String path = _resolve(p_file);
	return packs.file_exists(path) || folder->file_exists(_in_folder(path));
}

bool DirAccessProject::dir_exists(const String &p_dir) {
	const String path = _resolve(p_dir);
	return path.begins_with("res://") && (packs.dir_exists(path) || folder->dir_exists(_in_folder(path)));
}

Error DirAccessProject::rename(const String &p_from, const String &p_to) {
	return folder->rename(_in_folder(_resolve(p_from)), _in_folder(_resolve(p_to)));
}

uint64_t DirAccessProject::get_space_left() {
	folder->change_dir(_in_folder("res://"));
	return folder->get_space_left();
}
