// Packs of the engine's own format, as bytes.
#pragma once

#include <cstdint>
#include <map>
#include <string>

// Lowest byte first: 0x0103 in 4 bytes gives 3, 1, 0, 0. Widths above 8 are filled up with zeros,
// which the headers use for their reserved space.
inline std::string little_endian(uint64_t p_value, int p_bytes) {
	std::string bytes;
	for (int i = 0; i < p_bytes; ++i, p_value >>= 8) {
		bytes += char(p_value);
	}
	return bytes;
}

struct PackOptions {
	uint32_t minor = 3;
	uint32_t flags = 0;
	// In front of the pack, which then ends in the mark that says where it begins.
	std::string executable;
};

// Builds the header, the directory of files and then their contents, in the order of the map,
// which is sorted by path.
inline std::string make_pack(const std::map<std::string, std::string> &p_files, const PackOptions &p_options = {}) {
	std::string header = "ZBPC" + little_endian(1, 4) + little_endian(3, 4) + little_endian(p_options.minor, 4) + little_endian(0, 4) +
			little_endian(0, 60) + little_endian(p_options.flags, 4) + little_endian(p_files.size(), 4);
	// Contents begin after the whole directory, so its size must be known before the first entry
	// is written. Offsets count from the start of the executable, not of the pack.
	uint64_t offset = p_options.executable.size() + header.size();
	for (const auto &[path, content] : p_files) {
		// The length of the path, the path, then 8 bytes of offset, 8 of size and 16 zeros. This
		// must match the entries written below.
		offset += 4 + path.size() + 32;
	}
	std::string contents;
	for (const auto &[path, content] : p_files) {
		header += little_endian(path.size(), 4) + path + little_endian(offset + contents.size(), 8) + little_endian(content.size(), 8) +
				little_endian(0, 16);
		contents += content;
	}
	const std::string pack = header + contents;
	// The size in front of the closing mark lets a reader that starts at the end find the
	// beginning of the pack.
	return p_options.executable.empty() ? pack : p_options.executable + pack + little_endian(pack.size(), 8) + "ZBPC";
}
