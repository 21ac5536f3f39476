/*
 * Saves resources in the binary format to a temporary directory, loads them again and compares
 * what comes back. The fixture wraps a tested value in a resource, and saving and loading go
 * through the general ResourceSaver and ResourceLoader, so paths and the cache take part as well.
 * Some tests then move, cut or alter the written files, or limit the disk, to see how errors end.
 * Messages are collected in reports, which tests compare with the expected text or with nothing. A
 * loaded resource that is still held is returned again for its path, so references must be dropped
 * before a rewritten file is read.
 */
#include "core/resources/resource_format_binary.h"
#include "tests/core/text/text_cases.h"
#include "tests/core/variant/value_text.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

// Resources carry what is tested as metadata, which is stored like any property.
class BinaryResources : public testing::Test {
protected:
	TemporaryDir dir;
	Reports reports;
	Silence silence;

	static Ref<Resource> make(const Variant &p_content, const String &p_name = "") {
		const Ref<Resource> resource(memnew(Resource));
		resource->set_meta("content", p_content);
		resource->set_name(p_name);
		return resource;
	}
	static Variant content(const Ref<Resource> &p_resource) {
		// The text makes a failed load show up as a plain mismatch. A value that is no resource
		// arrives here as a null reference and gives the same.
		return p_resource.is_valid() ? p_resource->get_meta("content") : Variant("(not loaded)");
	}
	Error save(const std::string &p_name, const Ref<Resource> &p_resource, uint32_t p_flags = 0) {
		return ResourceSaver::save(dir.path(p_name), p_resource, p_flags);
	}
	Ref<Resource> load(const std::string &p_name) { return ResourceLoader::load(dir.path(p_name)); }
};

TEST_F(BinaryResources, EveryValueComesBack) {
	Dictionary entries;
	entries["key"] = Array{ 1, "two", Variant() };
	entries[3] = Dictionary();
	// The numbers lie on both sides of what fits into 32 bits, and 0.1, unlike 0.5, would change
	// if it were stored in single precision. The byte arrays have lengths on and off a multiple of
	// four, and several containers are empty.
	const Array values = { Variant(), true, 0, -1, INT32_MAX, int64_t(INT32_MAX) + 1, INT64_MIN, 0.5, 0.1, "", String(u"äöü 汉字"),
		Vector2(1, 2), Rect2(1, 2, 3, 4), Vector3(1, 2, 3), Plane(1, 2, 3, 4), Quat(1, 2, 3, 4), AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)),
		Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Transform(Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Vector3(1, 2, 3)), Transform2D(1, 2, 3, 4, 5, 6),
		Color(0.1, 0.2, 0.3, 0.4), NodePath("/root/a:b"), NodePath("a/b:c:d"), NodePath(), entries, Array(),
		PoolByteArray({ 1, 2, 3, 4, 5 }), PoolByteArray({ 1, 2, 3, 4 }), PoolByteArray(), PoolIntArray({ 1, -2 }), PoolRealArray({ 0.5 }),
		PoolStringArray({ "a", "" }), PoolVector2Array({ Vector2(1, 2) }), PoolVector3Array({ Vector3(1, 2, 3) }),
		PoolColorArray({ Color(1, 2, 3, 4) }) };
	// The last round sets two flag bits at once, and its file is the one whose first letters are
	// checked after the loop.
	for (const uint32_t flags : { 0, int(ResourceSaver::FLAG_COMPRESS), int(ResourceSaver::FLAG_SAVE_BIG_ENDIAN), 32 + 16 }) {
		ASSERT_EQ(save("all.resource", make(values, "name"), flags), OK);
		// Released at the end of each round; otherwise the next load of this path would get it
		// from the cache and leave the new file unread.
		const Ref<Resource> loaded = load("all.resource");
		ASSERT_TRUE(loaded.is_valid()) << reports.take();
		EXPECT_EQ(plain(loaded->get_name()), "name");
		const Array back = content(loaded);
		ASSERT_EQ(back.size(), values.size());
		for (int i = 0; i < values.size(); ++i) {
			// The description names the type as well, as in "String sub", so an integer that came
			// back as a real would not pass.
			EXPECT_EQ(describe(back[i]), describe(values[i])) << flags;
		}
	}
	EXPECT_EQ(dir.read("all.resource").substr(0, 4), "RSCC");
	EXPECT_EQ(plain(ResourceFormatLoaderBinary().get_resource_type(dir.path("all.resource"))), "Resource");
	EXPECT_EQ(reports.take(), "");
}

TEST_F(BinaryResources, ResourcesStayOneAndKeepTheirPlace) {
	for (const char *folder : { "far", "near", "x" }) {
		// All three must exist beforehand, since renaming into "x" doesn't create it.
		std::filesystem::create_directories(dir.native(folder));
	}
	ASSERT_EQ(save("far/other.resource", make("far")), OK);
	{
		const Ref<Resource> sub = make("sub");
		const Ref<Resource> numbered = make("numbered");
		// The path claims number 4 inside another file. That number is kept in the new file, and
		// sub, which has no path, gets 5 although it comes first in the array.
		numbered->set_path("/elsewhere.resource::4");
		ASSERT_EQ(save("near/main.resource", make(Array{ sub, numbered, sub, load("far/other.resource") }),
						  ResourceSaver::FLAG_RELATIVE_PATHS),
				OK);
	}
	// Both folders move together, so the relative way from one to the other stays right while the
	// old absolute path leads nowhere.
	std::filesystem::rename(dir.native("near"), dir.native("x/near"));
	std::filesystem::rename(dir.native("far"), dir.native("x/far"));

	const Ref<Resource> main = load("x/near/main.resource");
	const Array back = content(main);
	ASSERT_EQ(back.size(), 4) << reports.take();
	// The resource listed twice was stored once and is one object again.
	EXPECT_TRUE(back[0] == back[2]);
	EXPECT_EQ(describe(content(back[0])), "String sub");
	EXPECT_EQ(plain(Ref<Resource>(back[0])->get_path()), dir.native("x/near/main.resource::5"));
	EXPECT_EQ(plain(Ref<Resource>(back[1])->get_path()), dir.native("x/near/main.resource::4"));
	EXPECT_EQ(plain(Ref<Resource>(back[3])->get_path()), dir.native("x/far/other.resource"));
	EXPECT_TRUE(load("x/near/main.resource") == main);
	EXPECT_EQ(reports.take(), "");
}

TEST_F(BinaryResources, BundledResourcesComeWithTheFile) {
	{
		const Ref<Resource> other = make("bundled");
		// With a path of its own it would normally be saved as a reference to that file. The file
		// doesn't exist and the resource is gone after this block, so its content can come only
		// from main.resource.
		other->set_path(dir.path("never_written.resource"));
		ASSERT_EQ(save("main.resource", make(Array{ other, other }), ResourceSaver::FLAG_BUNDLE_RESOURCES), OK);
	}
	const Array back = content(load("main.resource"));
	ASSERT_EQ(back.size(), 2) << reports.take();
	EXPECT_EQ(describe(content(back[0])), "String bundled");
	EXPECT_TRUE(back[0] == back[1]);
}

TEST_F(BinaryResources, CirclesAreCut) {
	const Ref<Resource> a = make(Variant());
	const Ref<Resource> b = make(a);
	a->set_meta("content", b);
	// The save succeeds despite the report: the reference back from b to a is stored as null.
	EXPECT_EQ(save("circle.resource", a), OK);
	EXPECT_TRUE(reports.has("most likely due to circular reference"));
	// Two counted resources that hold each other would never be freed.
	a->set_meta("content", Variant());
	const Ref<Resource> inner = content(load("circle.resource"));
	ASSERT_TRUE(inner.is_valid());
	EXPECT_EQ(describe(content(inner)), "Nil Null");

	// A file that makes a resource its own content: the inner reference is turned from number 1 to number 2.
	ASSERT_EQ(save("self.resource", make(make(make(1)))), OK);
	std::string bytes = dir.read("self.resource");
	// The length is given because the text contains zero bytes, at the first of which it would
	// otherwise end. Byte 8 is the lowest byte of the third little-endian number, the 1 that is
	// replaced.
	const size_t reference = bytes.find(std::string("\x18\0\0\0\2\0\0\0\1\0\0\0", 12));
	ASSERT_NE(reference, std::string::npos);
	bytes[reference + 8] = 2;
	dir.write("self.resource", bytes);
	// The reference to itself loads as a null object instead of recursing without end.
	EXPECT_EQ(describe(content(content(load("self.resource")))), "Object [Object:null]");

	Array endless;
	// Arrays share their contents, so this one now contains itself and writing it could never
	// finish. Clearing it at the end breaks the circle, so that its memory can be freed.
	endless.push_back(endless);
	dir.write("old.resource", "old");
	EXPECT_EQ(save("old.resource", make(endless)), ERR_INVALID_DATA);
	EXPECT_EQ(dir.read("old.resource"), "old");
	endless.clear();
}

TEST_F(BinaryResources, DependenciesAreRenamedInPlace) {
	ASSERT_EQ(save("a.resource", make("a")), OK);
	// The new name is longer than the old one, so everything behind it in the file shifts. Loading
	// both parts afterwards shows that they are still found.
	ASSERT_EQ(save("longer_name.resource", make("b")), OK);
	for (const uint32_t flags : { 0, 1, 32, 16, 32 + 16 + 1 }) {
		// The loaded resource has a path and is stored as a dependency; the one just made has none
		// and goes into the file.
		ASSERT_EQ(save("main.resource", make(Array{ make("sub"), load("a.resource") }), flags), OK);
		Map<String, String> renames;
		renames[dir.path("a.resource")] = dir.path("longer_name.resource");
		EXPECT_EQ(ResourceLoader::rename_dependencies(dir.path("main.resource"), renames), OK);
		List<String> dependencies;
		ResourceLoader::get_dependencies(dir.path("main.resource"), &dependencies, true);
		ASSERT_EQ(dependencies.size(), 1);
		// With the lowest flag bit set the renamed path is stored relative to the file, so it
		// begins with "." instead of the directory.
		EXPECT_EQ(plain(dependencies.front()->get()), (flags & 1 ? "." : dir.native()) + "/longer_name.resource::Resource");
		const Array back = content(load("main.resource"));
		ASSERT_EQ(back.size(), 2) << reports.take();
		EXPECT_EQ(describe(content(back[0])), "String sub");
		EXPECT_EQ(describe(content(back[1])), "String b");
	}
	// Renaming must not leave a temporary file behind.
	EXPECT_EQ(dir.list(), "a.resource longer_name.resource main.resource");
}

TEST_F(BinaryResources, AFullDiskKeepsTheOldFile) {
	PoolByteArray bytes;
	bytes.resize(1 << 16);
	PoolByteArray::Write w = bytes.write();
	for (int i = 0; i < bytes.size(); ++i) {
		// Uneven bytes, so that even the compressed file exceeds the 8192 allowed below. The cast
		// is needed for the square: 65535 * 65535 is 4294836225, which fits into 32 bits only
		// without a sign.
		w[i] = uint8_t(uint32_t(i) * i >> 7);
	}
	w.release();
	dir.write("a.resource", "old");
	for (const uint32_t flags : { 0, int(ResourceSaver::FLAG_COMPRESS) }) {
		const FullDisk full(8192);
		EXPECT_EQ(save("a.resource", make(bytes), flags), ERR_FILE_CANT_WRITE);
		EXPECT_EQ(dir.read("a.resource"), "old");
		EXPECT_EQ(dir.list(), "a.resource");
	}
}

TEST_F(BinaryResources, DamagedFilesAreRefused) {
	for (const uint32_t flags : { 0, int(ResourceSaver::FLAG_COMPRESS) }) {
		ASSERT_EQ(save("whole.resource", make(Array{ make(PoolIntArray({ 1, 2 })), "text", NodePath("a:b") }), flags), OK);
		const std::string whole = dir.read("whole.resource");
		// All but the mark at the end is needed.
		const size_t needed = whole.size() - 4;
		// Starts with an empty file and samples every 17th length.
		for (size_t size = 0; size < needed; size += 17) {
			dir.write("cut.resource", whole.substr(0, size));
			EXPECT_TRUE(load("cut.resource").is_null()) << size;
		}
		// Nothing is expected of the result, as some changes hit harmless bytes; loading only has
		// to return. The steps of 7 alternate between even and odd, so position 0 gets 0x10, 7
		// gets 0xFF and 14 gets 0x10 again.
		for (size_t i = 0; i < whole.size(); i += 7) {
			std::string changed = whole;
			changed[i] = char(i % 2 ? 0xFF : 0x10);
			dir.write("changed.resource", changed);
			load("changed.resource");
		}
	}

	// Each case alters one byte of the header to reach one check. At offset 12 the major version 3
	// becomes 4, hence "4.3" in the message.
	const struct {
		int offset;
		char value;
		const char *expected;
	} cases[] = {
		{ 0, 'X', "Unrecognized binary resource file" },
		{ 12, 4, "engine version (4.3) which are not supported by your engine version (3.3)" },
		{ 20, 4, "format version (4)" },
	};
	ASSERT_EQ(save("whole.resource", make(1)), OK);
	for (const auto &c : cases) {
		// Read anew each time, so that changes don't add up.
		std::string changed = dir.read("whole.resource");
		changed[c.offset] = c.value;
		dir.write("changed.resource", changed);
		Error error = OK;
		reports.take();
		EXPECT_TRUE(ResourceLoader::load(dir.path("changed.resource"), "", false, &error).is_null());
		EXPECT_EQ(error, ERR_FILE_UNRECOGNIZED);
		EXPECT_TRUE(reports.has(c.expected)) << reports.take();
	}
}
