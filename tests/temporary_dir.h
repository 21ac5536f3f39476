// A directory of the test's own, gone at its end.
#pragma once

#include "core/text/ustring.h"

#include <filesystem>
#include <fstream>
#include <string>

// Makes a directory with a unique name when constructed and removes it with all its contents when
// destroyed. Names given to the methods are relative to it, and an empty one means the directory
// itself.
class TemporaryDir {
	std::string _path = (std::filesystem::temp_directory_path() / "quenra-test-XXXXXX").string();

public:
	// mkdtemp replaces the six X in place, so _path holds the real name afterwards.
	TemporaryDir() { mkdtemp(_path.data()); }
	~TemporaryDir() { std::filesystem::remove_all(_path); }

	std::string native(const std::string &p_name = "") const { return p_name.empty() ? _path : _path + "/" + p_name; }
	String path(const std::string &p_name = "") const { return String::utf8(native(p_name).c_str()); }

	void write(const std::string &p_name, const std::string &p_bytes) const {
		// Lets a name such as "a/b" be written without making "a" first.
		std::filesystem::create_directories(std::filesystem::path(native(p_name)).parent_path());
		std::ofstream(native(p_name), std::ios::binary) << p_bytes;
	}
	std::string read(const std::string &p_name) const {
		// A file that doesn't exist reads as empty text.
		std::ifstream file(native(p_name), std::ios::binary);
		return { std::istreambuf_iterator<char>(file), {} };
	}
	// The names of all entries, sorted, a space between them.
	std::string list(const std::string &p_name = "") const {
		std::vector<std::string> names;
		for (const auto &entry : std::filesystem::directory_iterator(native(p_name))) {
			names.push_back(entry.path().filename().string());
		}
		// The iterator promises no order, so tests could not compare the text without this.
		std::sort(names.begin(), names.end());
		std::string text;
		for (const std::string &name : names) {
			text += (text.empty() ? "" : " ") + name;
		}
		return text;
	}
};
