// The bytes of binary resources, which their reader and writer share.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/files/file_access.h"

#include <bit>

namespace BinaryFormat {

constexpr char MAGIC[] = "RSRC";
constexpr char COMPRESSED_MAGIC[] = "RSCC";
constexpr int MAGIC_LENGTH = 4;
constexpr uint32_t ENGINE_MAJOR = 3;
constexpr uint32_t ENGINE_MINOR = 3;
constexpr uint32_t FORMAT_VERSION = 3;
constexpr int RESERVED_FIELDS = 14;
// Paths of resources that belong to the file: this and a number.
constexpr char LOCAL_PREFIX[] = "local://";
// Marks a name that stands in place, with its length, instead of an index.
constexpr uint32_t INLINE_NAME = 1u << 31;
// In the count of a node path's subnames.
constexpr uint16_t ABSOLUTE_PATH = 1 << 15;

enum Tag : uint32_t {
	TAG_NIL = 1,
	TAG_BOOL = 2,
	TAG_INT = 3,
	TAG_REAL = 4,
	TAG_STRING = 5,
	TAG_VECTOR2 = 10,
	TAG_RECT2 = 11,
	TAG_VECTOR3 = 12,
	TAG_PLANE = 13,
	TAG_QUAT = 14,
	TAG_AABB = 15,
	TAG_BASIS = 16,
	TAG_TRANSFORM = 17,
	TAG_TRANSFORM2D = 18,
	TAG_COLOR = 20,
	// In old files only.
	TAG_IMAGE = 21,
	TAG_NODE_PATH = 22,
	TAG_RID = 23,
	TAG_OBJECT = 24,
	TAG_DICTIONARY = 26,
	TAG_ARRAY = 30,
	// A length, the bytes, and zeros up to the next multiple of 4.
	TAG_BYTES = 31,
	TAG_INTS = 32,
	TAG_REALS = 33,
	TAG_STRINGS = 34,
	TAG_VECTOR3S = 35,
	TAG_COLORS = 36,
	TAG_VECTOR2S = 37,
	TAG_INT64 = 40,
	TAG_DOUBLE = 41,
};

enum ObjectKind : uint32_t {
	OBJECT_EMPTY = 0,
	// Named by the path: a resource that has one of its own but is kept in this file.
	OBJECT_PATH = 1,
	// Named by the number in this file.
	OBJECT_LOCAL = 2,
	// Named by the index among the other files.
	OBJECT_EXTERNAL = 3,
};

enum ImageEncoding : uint32_t {
	IMAGE_EMPTY,
	IMAGE_RAW,
	IMAGE_LOSSLESS,
	IMAGE_LOSSY,
};

}

// Reads a file through a window. Nothing is read past the end: what is missing is zero, and `is_damaged` stays true from then on.
class BinaryInput {
	static constexpr int WINDOW_SIZE = 4096;

	FileAccessRef file;
	uint64_t length = 0;
	// Where the file stands: at the end of the window.
	uint64_t window_end = 0;
	int filled = 0;
	int cursor = 0;
	bool is_swapped = false;
	bool damaged = false;
	Vector<char> text;
	uint8_t window[WINDOW_SIZE];

	bool _fail() {
		damaged = true;
		return false;
	}

public:
	// Takes over an open file and goes on where it stands.
	void open(FileAccess *p_file);
	void close() { file.reset(); }
	bool is_open() const { return bool(file); }
	void set_swapped(bool p_swapped) { is_swapped = p_swapped; }

	uint64_t get_position() const { return window_end - filled + cursor; }
	uint64_t get_left() const { return length - get_position(); }
	void seek(uint64_t p_position);
	bool is_damaged() const { return damaged; }
	void set_damaged() { damaged = true; }

	bool read(void *r_bytes, uint64_t p_size);
	void skip(uint64_t p_size) { seek(get_position() + p_size); }

	template <typename T>
	T get() {
		uint8_t bytes[sizeof(T)] = {};
		read(bytes, sizeof(T));
		if (is_swapped) {
			std::reverse(bytes, bytes + sizeof(T));
		}
		return std::bit_cast<T>(bytes);
	}
	uint32_t get_32() { return get<uint32_t>(); }
	// Made of nothing but floats.
	template <typename T>
	T get_reals() {
		static_assert(sizeof(T) % sizeof(real_t) == 0);
		T value;
		real_t *reals = reinterpret_cast<real_t *>(&value);
		for (size_t i = 0; i < sizeof(T) / sizeof(real_t); ++i) {
			reals[i] = get<real_t>();
		}
		return value;
	}
	// A count of things that take at least so many bytes each; 0 when there can't be as many.
	uint32_t get_count(int p_min_size);
	// Of that many bytes, up to the first zero.
	String get_text(uint32_t p_size);
	String get_string() { return get_text(get_32()); }
	// A count, and elements made of 4-byte numbers.
	template <typename T>
	PoolVector<T> get_array() {
		PoolVector<T> array;
		const uint32_t count = get_count(sizeof(T));
		if (count == 0 || array.resize(int(count)) != OK) {
			return array;
		}
		const typename PoolVector<T>::Write w = array.write();
		read(w.ptr(), count * sizeof(T));
		if (is_swapped && sizeof(T) > 1) {
			uint32_t *words = reinterpret_cast<uint32_t *>(w.ptr());
			std::transform(words, words + count * sizeof(T) / 4, words, [](uint32_t p_word) { return __builtin_bswap32(p_word); });
		}
		return array;
	}
};

// Gathers bytes in memory. Once there is no room for more, `is_full` is true and the rest is dropped.
class BinaryOutput {
	Vector<uint8_t> bytes;
	uint8_t *begin = nullptr;
	int used = 0;
	bool is_swapped = false;
	bool full = false;

	bool _grow(uint64_t p_size);

public:
	void set_swapped(bool p_swapped) { is_swapped = p_swapped; }
	int size() const { return used; }
	bool is_full() const { return full; }
	const uint8_t *ptr() const { return begin; }

	void store(const void *p_bytes, uint64_t p_size) {
		if (p_size > 0 && (p_size <= uint64_t(bytes.size() - used) || _grow(p_size))) {
			memcpy(begin + used, p_bytes, p_size);
			used += int(p_size);
		}
	}
	template <typename T>
	void put(T p_value) {
		uint8_t raw[sizeof(T)];
		memcpy(raw, &p_value, sizeof(T));
		if (is_swapped) {
			std::reverse(raw, raw + sizeof(T));
		}
		store(raw, sizeof(T));
	}
	void put_32(uint32_t p_value) { put(p_value); }
	// Puts a number in the place of one that was put there before.
	void patch_64(int p_position, uint64_t p_value) {
		const int end = std::exchange(used, p_position);
		put(p_value);
		used = end;
	}
	void put_text(const CharString &p_text, uint32_t p_flags = 0) {
		put_32((p_text.length() + 1) | p_flags);
		store(p_text.length() ? p_text.get_data() : "", p_text.length() + 1);
	}
	void put_string(const String &p_text) { put_text(p_text.utf8()); }
	// 4-byte numbers.
	void put_words(const void *p_words, uint64_t p_count) {
		if (!is_swapped) {
			store(p_words, p_count * 4);
			return;
		}
		for (uint64_t i = 0; i < p_count; ++i) {
			put(static_cast<const uint32_t *>(p_words)[i]);
		}
	}
	template <typename T>
	void put_reals(const T &p_value) {
		put_words(&p_value, sizeof(T) / 4);
	}
	template <typename T>
	void put_array(const PoolVector<T> &p_array) {
		put_32(p_array.size());
		put_words(p_array.read().ptr(), uint64_t(p_array.size()) * sizeof(T) / 4);
	}
};
