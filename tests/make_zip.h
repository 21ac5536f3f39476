// Zip archives as bytes, their members stored as they are.
#pragma once

#include "tests/make_pack.h"

#include <utility>
#include <vector>
#include <zlib.h>

inline std::string make_zip(const std::vector<std::pair<std::string, std::string>> &p_members) {
	std::string bytes;
	std::string directory;
	for (const auto &[name, content] : p_members) {
		const uint32_t checksum = crc32(0, reinterpret_cast<const Bytef *>(content.data()), content.size());
		// Version, flags, method, time and date; checksum and sizes; lengths of the name and of more fields.
		const std::string head = little_endian(20, 2) + little_endian(0, 8) + little_endian(checksum, 4) +
				little_endian(content.size(), 4) + little_endian(content.size(), 4) + little_endian(name.size(), 2) + little_endian(0, 2);
		directory += "PK\1\2" + little_endian(20, 2) + head + little_endian(0, 10) + little_endian(bytes.size(), 4) + name;
		bytes += "PK\3\4" + head + name + content;
	}
	return bytes + directory + "PK\5\6" + little_endian(0, 4) + little_endian(p_members.size(), 2) + little_endian(p_members.size(), 2) +
			little_endian(directory.size(), 4) + little_endian(bytes.size(), 4) + little_endian(0, 2);
}
