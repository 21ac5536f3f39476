// Paths, as text: nothing here touches a file system. Both slashes part names; "res://" and its kin, and drives, are kept.
#include "core/text/ustring.h"

// Counts down from the end, so a text without the character, or an empty one, gives -1.
static int find_last_char(const String &p_path, CharType p_char) {
	int i = p_path.length() - 1;
	while (i >= 0 && p_path.ptr()[i] != p_char) {
		--i;
	}
	return i;
}

static int find_last_separator(const String &p_path) { return MAX(find_last_char(p_path, '/'), find_last_char(p_path, '\\')); }

// Where "res://", "C:/" and the like have their colon.
static int find_scheme(const String &p_path) {
	const int colon = p_path.find(":/");
	return colon >= 0 ? colon : p_path.find(":\\");
}

String String::get_base_dir() const {
	const int colon = find_scheme(*this);
	int root = begins_with("/") ? 1 : 0;
	if (colon >= 0) {
		// Two characters were found from the colon on, so this index is at most that of the final
		// zero.
		const CharType behind = (*this)[colon + 2];
		root = colon + (behind == '/' || behind == '\\' ? 3 : 2);
	}
	return left(MAX(root, find_last_separator(*this)));
}

// Without a separator the -1 becomes 0 and the whole text is the name.
String String::get_file() const { return right(find_last_separator(*this) + 1); }

String String::get_basename() const {
	// A dot before the last separator belongs to a directory, so "a.b/c" stays whole.
	const int dot = find_last_char(*this, '.');
	return dot < 0 || dot < find_last_separator(*this) ? *this : left(dot);
}

String String::get_extension() const {
	const int dot = find_last_char(*this, '.');
	return dot < 0 || dot < find_last_separator(*this) ? String() : right(dot + 1);
}

String String::plus_file(const String &p_file) const {
	if (empty()) {
		return p_file;
	}
	return ends_with("/") || p_file.begins_with("/") ? *this + p_file : *this + "/" + p_file;
}

bool String::is_abs_path() const { return begins_with("/") || begins_with("\\") || find_scheme(*this) >= 0; }

bool String::is_rel_path() const { return !is_abs_path(); }

bool String::is_resource_file() const { return begins_with("res://") && find("::") < 0; }

String String::simplify_path() const {
	int root = 0;
	for (const char *scheme : { "local://", "res://", "user://" }) {
		if (begins_with(scheme)) {
			root = int(strlen(scheme));
		}
	}
	if (root == 0) {
		const int colon = find_scheme(*this);
		// A drive counts only if its colon comes before the first "/": "C:/a" has a root of 3
		// characters, "a/b:/c" has none.
		root = begins_with("/") || begins_with("\\") ? 1 : colon >= 0 && colon < find("/") ? colon + 2 : 0;
	}

	Vector<String> names;
	for (const String &name : right(root).replace("\\", "/").split("/", false)) {
		if (name == "..") {
			// Never above the root.
			names.resize(MAX(names.size() - 1, 0));
		} else if (name != ".") {
			names.push_back(name);
		}
	}
	return left(root) + String("/").join(names);
}

// From this directory to another one. The other's own path where there is no way.
String String::path_to(const String &p_path) const {
	String from = replace("\\", "/"), to = p_path.replace("\\", "/");
	from += from.ends_with("/") ? "" : "/";
	to += to.ends_with("/") ? "" : "/";
	if (from.begins_with("res://") && to.begins_with("res://")) {
		from = from.replace("res://", "/");
		to = to.replace("res://", "/");
	} else if (from.begins_with("user://") && to.begins_with("user://")) {
		from = from.replace("user://", "/");
		to = to.replace("user://", "/");
	} else if (!from.begins_with("/") || !to.begins_with("/")) {
		// What stands before the first slash, such as "C:", must be equal. It is cut off so that
		// both texts begin with a slash, which the `substr` calls below skip.
		const String drive = from.get_slicec('/', 0);
		if (drive != to.get_slicec('/', 0)) {
			return p_path;
		}
		from = from.right(drive.length());
		to = to.right(drive.length());
	}

	const Vector<String> from_names = from.substr(1, MAX(from.length() - 2, 0)).split("/");
	const Vector<String> to_names = to.substr(1, MAX(to.length() - 2, 0)).split("/");
	int common = 0;
	while (common < MIN(from_names.size(), to_names.size()) && from_names[common] == to_names[common]) {
		++common;
	}
	String way = String("../").repeat(from_names.size() - common);
	for (int i = common; i < to_names.size(); ++i) {
		way += to_names[i] + "/";
	}
	return way.empty() ? "./" : way;
}

String String::path_to_file(const String &p_path) const {
	const String to = p_path.replace("\\", "/").get_base_dir();
	// `path_to` gives its argument back when there is no way, and then the full path is the
	// answer.
	const String way = replace("\\", "/").path_to(to);
	return way == to ? p_path : way + p_path.get_file();
}
