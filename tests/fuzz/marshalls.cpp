/*
 * Decodes the input as a marshalled Variant and checks that encoding settles. Every value that
 * decodes is encoded and decoded once to normalise it, and a further round must then give
 * identical bytes. The helpers trap on any error, since they only see bytes that encode itself has
 * made.
 */
#include "core/formats/marshalls.h"

#include "core/object/resource.h"
#include "tests/fuzz/fuzz.h"

static Vector<uint8_t> encode(const Variant &p_value) {
	Vector<uint8_t> bytes;
	expect(encode_variant(p_value, bytes, true) == OK);
	return bytes;
}

static Variant decode(const Vector<uint8_t> &p_bytes) {
	Variant value;
	int length;
	expect(decode_variant(value, p_bytes.ptr(), p_bytes.size(), &length, true) == OK);
	// Our own encoding has to be used up to its last byte, unlike the input, which may have more
	// behind the value.
	expect(length == p_bytes.size());
	return value;
}

void make_seeds() {
	Dictionary entries;
	entries["key"] = Array{ 1, int64_t(1) << 40, 0.1, 0.5, true, Variant() };
	entries[Vector2(1, 2)] = Array{ Rect2(), Vector3(), Transform2D(), Plane(), Quat(), AABB(), Basis(), Transform(), Color() };
	entries[NodePath("/a/b:c")] = RID();
	add_seed(encode(entries));
	PoolStringArray texts;
	texts.push_back("text");
	add_seed(encode(Array{ texts, Vector<uint8_t>{ 1, 2, 3 }, Vector<int>{ 4 }, Vector<real_t>{ 5 }, Vector<Vector2>{ Vector2() },
			Vector<Vector3>{ Vector3() }, Vector<Color>{ Color() } }));
	Ref<Resource> resource;
	resource.instance();
	add_seed(encode(resource));
}

void read_input(const uint8_t *p_data, int p_size) {
	Variant value;
	int length = 0;
	if (decode_variant(value, p_data, p_size, &length, true) != OK) {
		return;
	}
	expect(length > 0 && length <= p_size);
	// Null objects become nil, and may then be the same key as another; from there on nothing changes.
	value = decode(encode(value));
	// Bytes are compared because a NaN among the values would not equal itself.
	const Vector<uint8_t> bytes = encode(value);
	expect(encode(decode(bytes)) == bytes);
}
