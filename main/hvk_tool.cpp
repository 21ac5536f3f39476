#include "main/hvk_tool.h"

#include "core/containers/set.h"
#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/files/file_access.h"
#include "core/resources/resource_loader.h"
#include "scene/scenes/resource_format_text.h"

namespace {

struct Extension {
	const char *old_name;
	const char *new_name;
};

constexpr Extension EXTENSIONS[] = {
	{ "tarvo", "quenra" },
	{ "zbignore", "qnrignore" },
	{ "zb", "qs" },
	{ "vs", "qvs" },
	{ "zbc", "qsc" },
	{ "zbe", "qse" },
	{ "scn", "scene" },
	{ "tscn", "tscene" },
	{ "res", "resource" },
	{ "tres", "tresource" },
};

void print_failure(const char *p_format, const String &p_path) { OS::get_singleton()->printerr(p_format, p_path.utf8().get_data()); }

// The path with its new extension, or nothing when that stays.
String get_new_path(const String &p_path) {
	const String extension = p_path.get_extension();
	for (const Extension &known : EXTENSIONS) {
		if (extension == known.old_name) {
			return p_path.substr(0, p_path.length() - extension.length()) + known.new_name;
		}
	}
	return String();
}

// Hidden files are none of the project's, except for those that are named by nothing but their extension.
void find_files(DirAccess *p_dir, List<String> &r_files) {
	const String directory = p_dir->get_current_dir();
	List<String> directories;
	p_dir->list_dir_begin();
	for (String name = p_dir->get_next(); !name.empty(); name = p_dir->get_next()) {
		const bool is_known = !get_new_path(name).empty();
		if (p_dir->current_is_hidden_entry() && !(is_known && name == "." + name.get_extension())) {
			continue;
		}
		if (!p_dir->current_is_dir() && is_known) {
			r_files.push_back(directory.plus_file(name));
		} else if (p_dir->current_is_dir() && name != "." && name != ".." && !p_dir->current_is_link()) {
			directories.push_back(name);
		}
	}
	p_dir->list_dir_end();
	for (const String &name : directories) {
		if (p_dir->change_dir(name) != OK) {
			print_failure("Cannot go into subdir '%s'\n", name);
			continue;
		}
		find_files(p_dir, r_files);
		p_dir->change_dir(directory);
	}
}

bool rename_file(DirAccess *p_dir, const String &p_path, const String &p_new_path) {
	if (p_dir->file_exists(p_new_path)) {
		return false;
	}
	if (p_path.get_extension() != "tscn") {
		return p_dir->rename(p_path, p_new_path) == OK;
	}
	return ResourceFormatLoaderText::convert_file_to_binary(p_path, p_new_path) == OK && p_dir->remove(p_path) == OK;
}

// The files that could not be renamed keep their names in the list.
bool rename_extensions(DirAccess *p_dir, List<String> &r_files) {
	int count = 0;
	for (String &file : r_files) {
		const String new_path = get_new_path(file);
		if (!rename_file(p_dir, file, new_path)) {
			print_failure("Cannot rename '%s'\n", file);
			continue;
		}
		OS::get_singleton()->print("[Extension Renamed] %s -> %s\n", file.utf8().get_data(), new_path.utf8().get_data());
		file = new_path;
		++count;
	}
	OS::get_singleton()->print("Done, totally %d places renamed.\n", count);
	return count == r_files.size();
}

void print_renamed(const String &p_file, const String &p_path, const String &p_new_path) {
	OS::get_singleton()->print(
			"[Dependency Renamed] %s: %s -> %s\n", p_file.utf8().get_data(), p_path.utf8().get_data(), p_new_path.utf8().get_data());
}

// In scripts and the project's settings, which name files in quotes. Only files that have been renamed are meant.
bool rename_paths_in_text(const String &p_file, const Set<String> &p_new_paths, int &r_count) {
	Error err;
	const Vector<uint8_t> bytes = FileAccess::get_file_as_array(p_file, &err);
	String text;
	// What is no UTF-8 would not survive being written again.
	if (err != OK || text.parse_utf8(reinterpret_cast<const char *>(bytes.ptr()), bytes.size())) {
		return false;
	}
	String changed;
	int copied = 0;
	for (int begin = text.find("res://"); begin != -1; begin = text.find("res://", begin + 1)) {
		int end = begin;
		while (end < text.length() && text[end] != '"' && text[end] != '\'') {
			++end;
		}
		const String path = text.substr(begin, end - begin);
		if (const String new_path = get_new_path(path); p_new_paths.has(new_path)) {
			print_renamed(p_file, path, new_path);
			changed += text.substr(copied, begin - copied) + new_path;
			copied = end;
			++r_count;
		}
	}
	if (copied == 0) {
		return true;
	}
	const FileAccessRef file(FileAccess::open_to_replace(p_file));
	if (!file) {
		return false;
	}
	file->store_string(changed + text.substr(copied));
	file->close();
	return file->get_error() == OK;
}

bool rename_paths_in_resource(const String &p_project, const String &p_file, int &r_count) {
	List<String> dependencies;
	ResourceLoader::get_dependencies(p_file, &dependencies);
	Map<String, String> new_paths;
	for (const String &dependency : dependencies) {
		// What could not be renamed is still there under its old name.
		const bool is_old = dependency.begins_with("res://") && FileAccess::exists(p_project.plus_file(dependency.trim_prefix("res://")));
		if (const String new_path = get_new_path(dependency); !new_path.empty() && !is_old) {
			new_paths[dependency] = new_path;
		}
	}
	if (!new_paths.empty() && ResourceLoader::rename_dependencies(p_file, new_paths) != OK) {
		return false;
	}
	for (const auto &[dependency, new_path] : new_paths) {
		print_renamed(p_file, dependency, new_path);
		++r_count;
	}
	return true;
}

bool rename_dependencies(const String &p_project, const List<String> &p_files) {
	Set<String> new_paths;
	for (const String &file : p_files) {
		new_paths.insert("res:/" + file.substr(p_project.length()));
	}
	bool is_complete = true;
	int count = 0;
	for (const String &file : p_files) {
		const String extension = file.get_extension();
		const bool is_text = extension == "qs" || extension == "quenra";
		if (!(is_text ? rename_paths_in_text(file, new_paths, count) : rename_paths_in_resource(p_project, file, count))) {
			print_failure("Cannot rename the dependencies of '%s'\n", file);
			is_complete = false;
		}
	}
	OS::get_singleton()->print("Done, totally %d places renamed.\n", count);
	return is_complete;
}

// In place when there is no destination.
bool run_tarvo_to_quenra_project(const String &p_source, const String &p_destination) {
	OS *os = OS::get_singleton();
	const DirAccessRef dir(DirAccess::create(DirAccess::ACCESS_FILESYSTEM));
	if (dir->change_dir(p_source) != OK) {
		print_failure("Cannot go into dir '%s'\n", p_source);
		return false;
	}
	const String source = dir->get_current_dir();
	String project = source;
	os->print("开始运行扫描文件...\n");
	List<String> files;
	find_files(dir.ptr(), files);
	os->print("Done, %d files found for renaming.\n\n", files.size());
	if (files.empty()) {
		return true;
	}

	if (!p_destination.empty()) {
		const String destination = p_destination.is_rel_path()
				? DirAccessRef(DirAccess::create(DirAccess::ACCESS_FILESYSTEM))->get_current_dir().plus_file(p_destination)
				: p_destination;
		if (dir->copy_dir(source, destination) != OK) {
			os->printerr("Cannot copy dir from '%s' into '%s'\n", p_source.utf8().get_data(), p_destination.utf8().get_data());
			return false;
		}
		project = destination.simplify_path();
		for (String &file : files) {
			file = project + file.substr(source.length());
		}
	}
	os->print("开始转换后缀名...\n");
	const bool are_renamed = rename_extensions(dir.ptr(), files);
	os->print("\n开始转换文件内依赖...\n");
	return rename_dependencies(project, files) && are_renamed;
}

}

HvkToolOptions parse_hvk_tool_options(int p_count, char **p_arguments) {
	HvkToolOptions options;
	List<String> *values = nullptr;
	for (int i = 0; i < p_count; ++i) {
		const String argument = String::utf8(p_arguments[i]);
		if (argument.begins_with("-")) {
			values = &options[argument];
		} else if (values) {
			values->push_back(argument);
		}
	}
	return options;
}

bool run_hvk_tool(const HvkToolOptions &p_options) {
	if (p_options.has("-h")) {
		OS::get_singleton()->print("  --t2q <source> [destination]     Give a project's files their new names, in place or in a copy.\n");
		return true;
	}
	const HvkToolOptions::Element *paths = p_options.find("--t2q");
	if (!paths || paths->get().empty()) {
		OS::get_singleton()->printerr("No tool has run.\n");
		return false;
	}
	const List<String> &values = paths->get();
	return run_tarvo_to_quenra_project(values.front()->get(), values.size() == 2 ? values.back()->get() : String());
}
