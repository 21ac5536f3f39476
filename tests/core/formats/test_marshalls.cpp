/*
 * Pins the binary form of Variants to the byte and checks that damaged or endless input is
 * refused. encode() measures, writes and appends a value and compares the three, so the tests that
 * use it cover them together. The tables give the bytes in hex: a type first, then the content in
 * little-endian order, filled up to a multiple of four. Table values are read back, cut short and
 * changed at each byte; the last test sends objects, whole or as their id.
 */
#include "core/formats/marshalls.h"
#include "core/object/class_db.h"
#include "core/object/encoded_object_as_id.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using Bytes = std::vector<uint8_t>;

static Bytes from_hex(const char *p_hex) {
	Bytes bytes;
	// Takes two digits at a time and steps over blanks, so each group needs an even number of
	// digits; an odd one would carry c past the terminating zero.
	for (const char *c = p_hex; *c; c += *c == ' ' ? 1 : 2) {
		if (*c != ' ') {
			bytes.push_back(uint8_t(strtol(std::string(c, 2).c_str(), nullptr, 16)));
		}
	}
	return bytes;
}

// What lies in the buffer before is not part of the encoding.
static Bytes encode(const Variant &p_value, bool p_full_objects = false) {
	int measured, written;
	EXPECT_EQ(encode_variant(p_value, nullptr, measured, p_full_objects), OK);
	// The filler shows up in the comparison with the table if the encoder skips a byte, such as
	// one of padding.
	Bytes bytes(measured, 0xEE);
	EXPECT_EQ(encode_variant(p_value, bytes.data(), written, p_full_objects), OK);
	EXPECT_EQ(measured, written);
	// The size must be the same with a limit that is just met and with one that is a byte too
	// small.
	for (const int limit : { measured, measured - 1 }) {
		EXPECT_EQ(measure_variant(p_value, limit, p_full_objects), measured);
	}

	// The other form appends the same bytes.
	Vector<uint8_t> appended = { 7 };
	EXPECT_EQ(encode_variant(p_value, appended, p_full_objects), OK);
	EXPECT_EQ(Bytes(appended.begin() + 1, appended.end()), bytes);
	return bytes;
}

template <typename T>
static PoolVector<T> pool(std::initializer_list<T> p_elements) {
	PoolVector<T> array;
	for (const T &element : p_elements) {
		array.push_back(element);
	}
	return array;
}

static Dictionary dictionary(std::initializer_list<std::pair<Variant, Variant>> p_entries) {
	Dictionary entries;
	for (const auto &[key, value] : p_entries) {
		entries[key] = value;
	}
	return entries;
}

TEST(Marshalls, WritesEveryTypeToTheByteAndReadsItBack) {
	// The low byte of the first word is the type, and 01 in its third byte announces 64 bits:
	// INT32_MAX + 1 no longer fits and takes eight bytes, as does 0.1, while 0.5 is exact in four.
	// A string has its length in bytes and is padded, so "abc" is 3, 616263 and one zero. Strings
	// in a pool array count their terminator: "ab" has length 3 there.
	const struct {
		Variant value;
		const char *hex;
	} cases[] = {
		{ Variant(), "00000000" },
		{ true, "01000000 01000000" },
		{ -1, "02000000 FFFFFFFF" },
		{ INT32_MIN, "02000000 00000080" },
		{ int64_t(INT32_MAX) + 1, "02000100 0000008000000000" },
		{ int64_t(1) << 32, "02000100 0000000001000000" },
		{ 0.5, "03000000 0000003F" },
		{ 0.1, "03000100 9A9999999999B93F" },
		{ "", "04000000 00000000" },
		{ "abc", "04000000 03000000 61626300" },
		{ String(u"\u4e2d\u6587"), "04000000 06000000 E4B8ADE6 96870000" },
		{ Vector2(1, 2), "05000000 0000803F 00000040" },
		{ Rect2(1, 2, 3, 4), "06000000 0000803F 00000040 00004040 00008040" },
		{ Vector3(1, 2, 3), "07000000 0000803F 00000040 00004040" },
		{ Transform2D(1, 2, 3, 4, 5, 6), "08000000 0000803F 00000040 00004040 00008040 0000A040 0000C040" },
		{ Plane(1, 2, 3, 4), "09000000 0000803F 00000040 00004040 00008040" },
		{ Quat(1, 2, 3, 4), "0A000000 0000803F 00000040 00004040 00008040" },
		{ AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)), "0B000000 0000803F 00000040 00004040 00008040 0000A040 0000C040" },
		{ Basis(1, 2, 3, 4, 5, 6, 7, 8, 0), "0C000000 0000803F 00000040 00004040 00008040 0000A040 0000C040 0000E040 00000041 00000000" },
		{ Transform(Basis(1, 2, 3, 4, 5, 6, 7, 8, 0), Vector3(1, 2, 3)),
				"0D000000 0000803F 00000040 00004040 00008040 0000A040 0000C040 0000E040 00000041 00000000 0000803F 00000040 00004040" },
		{ Color(1, 2, 3, 4), "0E000000 0000803F 00000040 00004040 00008040" },
		{ NodePath("a:b"), "0F000000 01000080 01000000 00000000 01000000 61000000 01000000 62000000" },
		{ RID(), "10000000" },
		{ dictionary({}), "12000000 00000000" },
		{ dictionary({ { "b", 1 }, { 7, true } }),
				"12000000 02000000 04000000 01000000 62000000 02000000 01000000 02000000 07000000 01000000 01000000" },
		{ Array{ 1 }, "13000000 01000000 02000000 01000000" },
		{ pool<uint8_t>({ 1, 2, 3, 4, 5 }), "14000000 05000000 01020304 05000000" },
		{ pool<int>({ 1, -1 }), "15000000 02000000 01000000 FFFFFFFF" },
		{ pool<real_t>({ 1 }), "16000000 01000000 0000803F" },
		{ pool<String>({ "", "ab" }), "17000000 02000000 01000000 00000000 03000000 61620000" },
		{ pool<Vector2>({ Vector2(1, 2) }), "18000000 01000000 0000803F 00000040" },
		{ pool<Vector3>({ Vector3(1, 2, 3) }), "19000000 01000000 0000803F 00000040 00004040" },
		{ pool<Color>({ Color(1, 2, 3, 4) }), "1A000000 01000000 0000803F 00000040 00004040 00008040" },
	};
	for (const auto &c : cases) {
		const Bytes expected = from_hex(c.hex);
		EXPECT_EQ(encode(c.value), expected) << c.hex;

		// Behind the value stands another one.
		Bytes longer = expected;
		// Eight more bytes follow, so the length has to come from the value and not from the end
		// of the buffer.
		longer.resize(longer.size() + 8, 0x13);
		Variant decoded = "before";
		int length = 0;
		EXPECT_EQ(decode_variant(decoded, longer.data(), int(longer.size()), &length), OK) << c.hex;
		EXPECT_EQ(length, int(expected.size())) << c.hex;
		EXPECT_EQ(decoded.get_type(), c.value.get_type()) << c.hex;
		EXPECT_EQ(encode(decoded), expected) << c.hex;

		// The sanitizers see to it that nothing behind these bytes is read.
		const Silence silence;
		for (size_t cut = 0; cut < expected.size(); ++cut) {
			const Bytes shorter(expected.begin(), expected.begin() + cut);
			// The five elements end at 4 + 4 + 5 = 13 of 16 bytes. From there on just padding is
			// lacking, which is accepted, and the length is then what there was.
			const bool lacks_only_padding = c.value.get_type() == Variant::POOL_BYTE_ARRAY && cut >= 13;
			Variant untouched = "before";
			EXPECT_EQ(decode_variant(untouched, shorter.data(), int(cut), &length) == OK, lacks_only_padding) << c.hex << " " << cut;
			EXPECT_TRUE(lacks_only_padding ? length == int(cut) : String(untouched) == "before");
		}
		for (size_t i = 0; i < expected.size(); ++i) {
			for (uint8_t change : { 0x01, 0x10, 0x80, 0xFF }) {
				Bytes damaged = expected;
				damaged[i] ^= change;
				// The result does not matter, since changed bytes may form another valid value;
				// the call has to return without reading past the end.
				decode_variant(decoded, damaged.data(), int(damaged.size()));
			}
		}
	}
	EXPECT_EQ(encode(NAN).size(), 12u);
}

TEST(Marshalls, ReadsWhatOnlyOthersWrite) {
	// A bool of 5 is true, and padding need not be zero. A leading EFBBBF is dropped, and a string
	// ends at its first zero, so 610062 is "a". The path counts one name and nothing behind the
	// colon, yet the 2 in its third word brings one more string, which becomes b. The top bit of
	// an array's count is ignored, and a count of -1 for strings gives an empty array.
	const struct {
		const char *hex;
		Variant value;
	} cases[] = {
		{ "01000000 05000000", true },
		{ "02000001 07000000", 7 },
		{ "04000000 01000000 61FFFFFF", "a" },
		{ "04000000 04000000 EFBBBF61", "a" },
		{ "04000000 03000000 61006200", "a" },
		{ "0F000000 01000080 00000000 02000000 01000000 61000000 01000000 62000000", NodePath("a:b") },
		{ "13000000 00000080", Array() },
		{ "17000000 FFFFFFFF", PoolStringArray() },
	};
	for (const auto &c : cases) {
		const Bytes bytes = from_hex(c.hex);
		Variant decoded;
		EXPECT_EQ(decode_variant(decoded, bytes.data(), int(bytes.size())), OK) << c.hex;
		EXPECT_TRUE(decoded == c.value) << c.hex;
	}
}

TEST(Marshalls, RefusesDamage) {
	// 1B is one more than the highest type in use, 1A. A string of five bytes needs three of
	// padding, and 5 + 3 exceeds the five that are there. The largest count, 7FFFFFFF, must fail
	// for lack of data; for Vector3 it stands for 12 * 2147483647 bytes, more than 32 bits can
	// hold.
	const struct {
		const char *hex;
		Error error;
		const char *report;
	} cases[] = {
		{ "1B000000", ERR_INVALID_DATA,
				"decode_variant: Condition \"(type & 0xFF) >= Variant::VARIANT_MAX\" is true. Returned: ERR_INVALID_DATA" },
		{ "04000000 05000000 6162636465", ERR_FILE_EOF,
				"_decode_string: Condition \"strlen < 0 || strlen + pad > len\" is true. Returned: ERR_FILE_EOF" },
		{ "04000000 FFFFFFFF 61626364", ERR_FILE_EOF,
				"_decode_string: Condition \"strlen < 0 || strlen + pad > len\" is true. Returned: ERR_FILE_EOF" },
		{ "0F000000 01000000 00000000 00000000", ERR_INVALID_DATA, "decode_variant: Method failed. Returning: ERR_INVALID_DATA" },
		{ "0F000000 FFFFFFFF FFFFFFFF 00000000", ERR_INVALID_DATA,
				"_decode_string: Condition \"len < 4\" is true. Returned: ERR_INVALID_DATA" },
		{ "11000000 01000000 41000000 00000000", ERR_UNAUTHORIZED,
				"decode_variant: Condition \"!p_allow_objects\" is true. Returned: ERR_UNAUTHORIZED" },
		{ "13000000 FFFFFF7F", ERR_INVALID_DATA,
				"decode_variant: Condition \"len < 4\" is true. Returned: ERR_INVALID_DATA\n"
				"decode_variant: Condition \"err != OK\" is true. Returned: err: Error when trying to decode Variant." },
		{ "17000000 FFFFFF7F", ERR_INVALID_DATA, "_decode_string: Condition \"len < 4\" is true. Returned: ERR_INVALID_DATA" },
		{ "19000000 FFFFFF7F 00000000", ERR_INVALID_DATA,
				"decode_variant: Condition \"count < 0 || size > len\" is true. Returned: ERR_INVALID_DATA" },
	};
	for (const auto &c : cases) {
		const Bytes bytes = from_hex(c.hex);
		Reports reports;
		Variant decoded;
		EXPECT_EQ(decode_variant(decoded, bytes.data(), int(bytes.size()), nullptr, false), c.error) << c.hex;
		EXPECT_EQ(reports.take(), c.report) << c.hex;
	}
}

TEST(Marshalls, EndsInsideValuesWithoutEnd) {
	const Silence silence;
	Array array;
	array.push_back(array);
	// Two references double the elements with each level, so the size has to be bounded and not
	// just the depth.
	array.push_back(array);
	EXPECT_LT(encode(array).size(), 20000u);
	array.clear();

	Bytes deep;
	for (int i = 0; i < 100000; ++i) {
		// Each level is an array whose one element is the next array. The decoder must give up
		// before the stack runs out.
		const Bytes level = from_hex("13000000 01000000");
		deep.insert(deep.end(), level.begin(), level.end());
	}
	Variant decoded;
	EXPECT_EQ(decode_variant(decoded, deep.data(), int(deep.size())), ERR_INVALID_DATA);
}

namespace {

// Holds one value of any type as a property and counts its living instances, so that a test can
// see whether a failed decode left one behind.
class Parcel : public Object {
	OBJECT_CLASS(Parcel, Object);

	Variant content;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_content", "content" }, &Parcel::set_content);
		ClassDB::bind_method({ "get_content" }, &Parcel::get_content);
		BIND_PROPERTY(PropertyInfo(Variant::NIL, "content", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE),
				"set_content", "get_content");
	}

public:
	static inline int alive = 0;
	Parcel() { ++alive; }
	~Parcel() override { --alive; }
	void set_content(const Variant &p_content) { content = p_content; }
	Variant get_content() const { return content; }
};

}

TEST(Marshalls, SendsObjectsWholeOrAsTheirId) {
	ClassDB::register_class<Parcel>();
	ClassDB::register_class<EncodedObjectAsID>();
	// Not reference counted, so the test has to free both this one and the decoded copy.
	Parcel *parcel = memnew(Parcel);
	const Variant held = parcel;

	Variant decoded;
	Bytes bytes = encode(held);
	ASSERT_EQ(bytes.size(), 12u);
	EXPECT_EQ(decode_variant(decoded, bytes.data(), 12), OK);
	const Ref<EncodedObjectAsID> stand_in = decoded;
	ASSERT_TRUE(stand_in.is_valid());
	EXPECT_EQ(stand_in->get_object_id(), parcel->get_instance_id());
	// An id of 0 gives a null object that still has the type OBJECT.
	bytes = from_hex("11000100 00000000 00000000");
	EXPECT_EQ(decode_variant(decoded, bytes.data(), 12), OK);
	EXPECT_TRUE(decoded.get_type() == Variant::OBJECT && !static_cast<Object *>(decoded));

	// Puts an object inside the object, so that the whole form has to nest.
	parcel->set_content(Array{ "inside", Variant(stand_in) });
	bytes = encode(held, true);
	EXPECT_EQ(decode_variant(decoded, bytes.data(), int(bytes.size()), nullptr, true), OK);
	Parcel *copy = Object::cast_to<Parcel>(decoded);
	ASSERT_NE(copy, nullptr);
	EXPECT_EQ(encode(Variant(copy), true), bytes);
	memdelete(copy);

	// An object whose properties are damaged is not left behind.
	const Silence silence;
	for (size_t cut = 0; cut < bytes.size(); ++cut) {
		EXPECT_NE(decode_variant(decoded, bytes.data(), int(cut), nullptr, true), OK);
	}
	EXPECT_EQ(Parcel::alive, 1);

	// An object that holds itself ends, too; a freed one is nil.
	parcel->set_content(held);
	EXPECT_LT(encode(held, true).size(), 40000u);
	memdelete(parcel);
	// The variant still refers to the freed parcel, and the encoder has to notice.
	EXPECT_EQ(encode(held), from_hex("00000000"));
}
