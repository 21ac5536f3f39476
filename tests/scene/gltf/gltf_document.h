// Writes a small glTF document piece by piece. Each call answers the index of what it has added.
//
//	GltfDocument document;
//	const int mesh = document.add("meshes", R"({"primitives": [{"attributes": {"POSITION": )" + document.add_vec3({ ... }) + "}}]}");
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

// Entries are kept as raw JSON under the name of their list and put together when the text is
// asked for. Nothing is checked, so tests can write broken documents on purpose, and an entry may
// refer to one that is added later.
class GltfDocument {
	std::map<std::string, std::vector<std::string>> _lists;

	// Three bytes make 24 bits, which give four digits of 6. Missing bytes count as zero, and
	// digits made of nothing else become '=': the single byte 77 gives TQ==.
	static std::string _to_base64(const std::string &p_bytes) {
		static const char DIGITS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
		std::string text;
		for (size_t i = 0; i < p_bytes.size(); i += 3) {
			uint32_t word = 0;
			for (size_t j = 0; j < 3; ++j) {
				// Without the cast, a byte from 128 on could be negative and set the higher bits
				// of the word.
				word = word << 8 | (i + j < p_bytes.size() ? uint8_t(p_bytes[i + j]) : 0);
			}
			for (size_t j = 0; j < 4; ++j) {
				text += i + j <= p_bytes.size() ? DIGITS[word >> (18 - 6 * j) & 63] : '=';
			}
		}
		return text;
	}
	static void _add_word(std::string &r_bytes, uint32_t p_word) { r_bytes.append(reinterpret_cast<const char *>(&p_word), 4); }

public:
	std::string bytes;
	// In place of the one that lists all nodes.
	std::string scenes = R"("scenes": [{"nodes": [0]}], "scene": 0)";
	// More members, each with a comma behind it.
	std::string more;

	std::string add(const std::string &p_list, const std::string &p_entry) {
		_lists[p_list].push_back(p_entry);
		return std::to_string(_lists[p_list].size() - 1);
	}
	// Asking for a list that isn't there creates it empty, and it is then written as [].
	int count(const std::string &p_list) { return int(_lists[p_list].size()); }
	template <typename T>
	std::string add_accessor(
			const char *p_type, int p_component_type, int p_count, const std::vector<T> &p_numbers, const char *p_more = "") {
		// Data begins at a multiple of four (5 bytes become 8), as glTF wants its numbers aligned.
		// The view takes the size of bytes as its offset, so it is added between the padding and
		// the data.
		bytes.resize((bytes.size() + 3) / 4 * 4);
		const size_t size = p_numbers.size() * sizeof(T);
		const std::string view = add("bufferViews",
				R"({"buffer": 0, "byteOffset": )" + std::to_string(bytes.size()) + R"(, "byteLength": )" + std::to_string(size) + "}");
		bytes.append(reinterpret_cast<const char *>(p_numbers.data()), size);
		return add("accessors",
				R"({"bufferView": )" + view + R"(, "componentType": )" + std::to_string(p_component_type) + R"(, "count": )" +
						std::to_string(p_count) + R"(, "type": ")" + p_type + "\"" + p_more + "}");
	}
	std::string add_floats(const char *p_type, int p_count, const std::vector<float> &p_numbers) {
		return add_accessor(p_type, 5126, p_count, p_numbers);
	}
	std::string add_indices(const std::vector<uint16_t> &p_indices) {
		return add_accessor("SCALAR", 5123, int(p_indices.size()), p_indices);
	}
	// One triangle; more of its description follows the attributes.
	std::string add_triangle(
			const std::string &p_more_attributes = "", const std::string &p_more = "", const std::string &p_mesh_more = "") {
		const std::string positions = add_floats("VEC3", 3, { 0, 0, 0, 1, 0, 0, 0, 1, 0 });
		return add("meshes",
				R"({"primitives": [{"attributes": {"POSITION": )" + positions + p_more_attributes + "}" + p_more + "}]" + p_mesh_more +
						"}");
	}

	// p_buffer is the rest of the buffer's entry: a data URI in text, nothing in a binary file,
	// where the buffer is the BIN chunk.
	std::string get_text(const std::string &p_buffer) const {
		std::string text = "{\"asset\": {\"version\": \"2.0\"}, " + more + scenes;
		for (const auto &[list, entries] : _lists) {
			text += ", \"" + list + "\": [";
			for (const std::string &entry : entries) {
				text += (&entry == entries.data() ? "" : ", ") + entry;
			}
			text += "]";
		}
		return text + (bytes.empty() ? "" : R"(, "buffers": [{"byteLength": )" + std::to_string(bytes.size()) + p_buffer + "}]") + "}";
	}
	std::string get_text() const { return get_text(R"(, "uri": "data:application/octet-stream;base64,)" + _to_base64(bytes) + "\""); }
	std::string get_binary() const {
		std::string text = get_text("");
		// Chunks of a binary file have lengths that are multiples of four, and JSON is filled up
		// with spaces.
		text.resize((text.size() + 3) / 4 * 4, ' ');
		std::string file = "glTF";
		_add_word(file, 2);
		_add_word(file, 0);
		_add_word(file, uint32_t(text.size()));
		file += "JSON" + text;
		if (!bytes.empty()) {
			_add_word(file, uint32_t(bytes.size()));
			// The length is given because the chunk's name ends in a zero byte, where a plain C
			// string would stop.
			file += std::string("BIN\0", 4) + bytes;
		}
		return file;
	}
};
