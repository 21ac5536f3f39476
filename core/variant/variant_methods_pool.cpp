/*
 * Builds the method tables of the pool arrays and registers them by variant type. One table
 * template serves every element type, and byte and string arrays get a second table on top. The
 * functions in front of the tables add what the arrays' own methods don't do: clearing new
 * numbers, and sizing the buffers for compression before and after the work.
 */
#include "core/files/compression.h"
#include "core/variant/variant_call.h"

// The name of the element argument of each array type.
template <typename T>
static constexpr const char *ELEMENT = "value";
// Element types without a specialization, here `real_t`, keep "value". The specializations have to
// stand before `COMMON` uses them.
template <>
constexpr const char *ELEMENT<uint8_t> = "byte";
template <>
constexpr const char *ELEMENT<int> = "integer";
template <>
constexpr const char *ELEMENT<String> = "string";
template <>
constexpr const char *ELEMENT<Vector2> = "vector2";
template <>
constexpr const char *ELEMENT<Vector3> = "vector3";
template <>
constexpr const char *ELEMENT<Color> = "color";

template <typename T>
static void resize(PoolVector<T> &p_array, int p_size) {
	// Read before resizing, as it marks where the new elements begin.
	const int old_size = p_array.size();
	const Error err = p_array.resize(p_size);
	// Scripts must not see what lay in the memory before.
	if constexpr (std::is_arithmetic_v<T>) {
		// Growing from 2 to 5 clears the elements 2 to 4. After a failed resize nothing is
		// written, since the room may not be there.
		if (err == OK && p_size > old_size) {
			std::fill_n(p_array.write().ptr() + old_size, p_size - old_size, T(0));
		}
	}
}

struct PoolMethods : _VariantCall {
	template <typename T>
	static constexpr FuncData COMMON[] = {
		METHOD(PoolVector<T>, size),
		METHOD(PoolVector<T>, empty),
		METHOD(PoolVector<T>, set, { "idx", ELEMENT<T> }),
		METHOD(PoolVector<T>, push_back, { ELEMENT<T> }),
		METHOD(PoolVector<T>, append, { ELEMENT<T> }),
		METHOD(PoolVector<T>, append_array, { "array" }),
		METHOD(PoolVector<T>, remove, { "idx" }),
		METHOD(PoolVector<T>, insert, { "idx", ELEMENT<T> }),
		method("resize", [](PoolVector<T> &array, int size) { resize(array, size); }, { "idx" }),
		METHOD(PoolVector<T>, invert),
		{},
	};

	// Defined further down, because the byte table needs `compress` and `decompress`.
	static const FuncData BYTES[];
	static const FuncData STRINGS[];
};

static PoolByteArray compress(const PoolByteArray &p_bytes, int p_mode) {
	const Compression::Mode mode = Compression::Mode(p_mode);
	PoolByteArray compressed;
	// Makes room for the worst case first, as the real size is known only afterwards. Empty input,
	// or a buffer that can't be had, gives an empty array.
	if (!p_bytes.empty() && compressed.resize(Compression::get_max_compressed_buffer_size(p_bytes.size(), mode)) == OK) {
		const int size = Compression::compress(compressed.write().ptr(), p_bytes.read().ptr(), p_bytes.size(), mode);
		// A negative size becomes 0, so a failure gives an empty array too. The read and write
		// accesses ended with the statement above, so none is open while the array shrinks.
		compressed.resize(MAX(size, 0));
	}
	return compressed;
}

// The caller has to know how much room the result needs: `compress` doesn't put the original size
// in front of its output.
static PoolByteArray decompress(const PoolByteArray &p_bytes, int p_buffer_size, int p_mode) {
	if (p_buffer_size <= 0) {
		FAIL_NOW_V(PoolByteArray(), "Decompression buffer size must be greater than zero.");
	}
	PoolByteArray bytes;
	if (!p_bytes.empty() && bytes.resize(p_buffer_size) == OK) {
		const int size = Compression::decompress(
				bytes.write().ptr(), p_buffer_size, p_bytes.read().ptr(), p_bytes.size(), Compression::Mode(p_mode));
		// Cuts the buffer to what was filled: with room for 100, a result of 40 leaves 40 bytes
		// and -1 leaves none.
		bytes.resize(CLAMP(size, 0, p_buffer_size));
	}
	return bytes;
}

constinit const _VariantCall::FuncData PoolMethods::BYTES[] = {
	METHOD(PoolByteArray, subarray, { "from", "to" }),
	method("get_string_from_ascii",
			[](const PoolByteArray &bytes) {
				CharString text;
				// One byte more for the closing zero. The string is made from a bare pointer and
				// so ends at the first zero: 72, 105, 0, 33 gives "Hi".
				if (!bytes.empty() && text.resize(bytes.size() + 1) == OK) {
					memcpy(text.ptrw(), bytes.read().ptr(), bytes.size());
					text.ptrw()[bytes.size()] = 0;
				}
				return String(text.get_data());
			}),
	method("get_string_from_utf8",
			[](const PoolByteArray &bytes) { return String::utf8(reinterpret_cast<const char *>(bytes.read().ptr()), bytes.size()); }),
	method("hex_encode", [](const PoolByteArray &bytes) { return String::hex_encode_buffer(bytes.read().ptr(), bytes.size()); }),
	method("compress", [](const PoolByteArray &bytes, int mode) { return compress(bytes, mode); }, { "compression_mode" }, { 0 }),
	method("decompress", [](const PoolByteArray &bytes, int buffer_size, int mode) { return decompress(bytes, buffer_size, mode); },
			{ "buffer_size", "compression_mode" }, { 0 }),
	{},
};

constinit const _VariantCall::FuncData PoolMethods::STRINGS[] = {
	METHOD(PoolStringArray, join, { "delimiter" }),
	{},
};

// The element type must be the one that arrays of that variant type hold, as the methods work on
// the stored value as a `PoolVector` of it.
void _VariantCall::register_pool_array_methods() {
	register_methods(Variant::POOL_BYTE_ARRAY, PoolMethods::COMMON<uint8_t>);
	register_methods(Variant::POOL_BYTE_ARRAY, PoolMethods::BYTES);
	register_methods(Variant::POOL_INT_ARRAY, PoolMethods::COMMON<int>);
	register_methods(Variant::POOL_REAL_ARRAY, PoolMethods::COMMON<real_t>);
	register_methods(Variant::POOL_STRING_ARRAY, PoolMethods::COMMON<String>);
	register_methods(Variant::POOL_STRING_ARRAY, PoolMethods::STRINGS);
	register_methods(Variant::POOL_VECTOR2_ARRAY, PoolMethods::COMMON<Vector2>);
	register_methods(Variant::POOL_VECTOR3_ARRAY, PoolMethods::COMMON<Vector3>);
	register_methods(Variant::POOL_COLOR_ARRAY, PoolMethods::COMMON<Color>);
}
