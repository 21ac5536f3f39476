#include "core/files/file_access_zip.h"
#include "core/files/hvk_file_util.h"
#include "tests/full_disk.h"
#include "tests/make_zip.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

class ZipFiles : public testing::Test {
protected:
	TemporaryDir dir;
	Reports reports;
	Silence silence;
};

TEST_F(ZipFiles, MembersAreFilesOfTheProject) {
	PackedData packs;
	packs.add_pack_source(memnew(ZipArchive));
	// Longer than a name buffer of 256 bytes could hold.
	const std::string long_name = std::string(300, 'n');
	dir.write("a.ZIP",
			make_zip({ { "dir/", "" }, { "dir/a.txt", "0123456789" }, { "\xC3\xA4.txt", "utf-8" }, { "\xE4", "latin" },
					{ long_name, "long" } }));
	dir.write("a.pck", make_zip({ { "b", "b" } }));
	ASSERT_EQ(packs.add_pack(dir.path("a.ZIP"), false, 0), OK);
	// The extension decides, in any letter case: a.ZIP is mounted, but a zip named .pck is
	// refused.
	EXPECT_EQ(packs.add_pack(dir.path("a.pck"), false, 0), ERR_FILE_UNRECOGNIZED);

	FileAccessRef first = FileAccess::open("res://dir/a.txt", FileAccess::READ);
	FileAccessRef second = FileAccess::open("res://dir/a.txt", FileAccess::READ);
	ASSERT_TRUE(first && second);
	for (const int place : { 5, 2, 9, 0 }) {
		first->seek(place);
		EXPECT_EQ(first->get_8(), '0' + place);
		EXPECT_EQ(first->get_position(), uint64_t(place + 1));
	}
	// Two handles on one member keep separate positions: the jumps of the first, some of them
	// backwards, leave the second at its start.
	EXPECT_EQ(second->get_8(), '0');
	uint8_t bytes[20];
	EXPECT_EQ(second->get_buffer(bytes, 9), 9);
	// The 9 bytes left were read exactly, so the flag is set only by the next read, which gets
	// nothing.
	EXPECT_FALSE(second->eof_reached());
	EXPECT_EQ(second->get_buffer(bytes, 20), 0);
	EXPECT_TRUE(second->eof_reached());

	// Bytes that form valid UTF-8 are read as such, and the lone \xE4 as Latin-1, so both names
	// contain ä.
	for (const char16_t *path : { u"res://ä.txt", u"res://ä" }) {
		EXPECT_TRUE(FileAccess::exists(path));
	}
	EXPECT_TRUE(FileAccessRef(FileAccess::open(("res://" + long_name).c_str(), FileAccess::READ))->get_as_utf8_string() == "long");
	EXPECT_TRUE(packs.has_directory("res://dir"));
	EXPECT_EQ(reports.take(), "");
}

TEST_F(ZipFiles, NothingOfADamagedArchiveIsMounted) {
	const std::string zip = make_zip({ { "a", "1111" }, { "b", "2222" } });
	std::string bad_entry = zip;
	// The last such signature belongs to the directory entry of the second member. The first is
	// intact and still must not be mounted.
	bad_entry.replace(bad_entry.rfind("PK\1\2"), 4, "????");
	for (const std::string &damaged : { zip.substr(0, zip.size() - 10), zip.substr(0, 50), bad_entry, std::string("no zip") }) {
		PackedData packs;
		packs.add_pack_source(memnew(ZipArchive));
		dir.write("a.zip", damaged);
		EXPECT_EQ(packs.add_pack(dir.path("a.zip"), false, 0), ERR_FILE_UNRECOGNIZED);
		EXPECT_FALSE(packs.has_path("res://a"));
	}

	std::string bad_content = zip;
	bad_content.replace(bad_content.find("1111"), 4, "xxxx");
	PackedData packs;
	packs.add_pack_source(memnew(ZipArchive));
	dir.write("a.zip", bad_content);
	ASSERT_EQ(packs.add_pack(dir.path("a.zip"), false, 0), OK);
	FileAccessRef file = FileAccess::open("res://a", FileAccess::READ);
	// Mounting doesn't check content, so the damage shows only on reading: the four letters x
	// arrive, and the checksum that no longer fits sets the error.
	EXPECT_EQ(file->get_32(), 0x78787878u);
	EXPECT_EQ(file->get_error(), ERR_FILE_CORRUPT);
	dir.write("a.zip", "");
	EXPECT_FALSE(FileAccess::exists("res://a"));
}

TEST_F(ZipFiles, ArchivesAreUnpackedBelowTheTarget) {
	// The name is split because the e would otherwise count as a further hex digit of \xDF.
	dir.write("a.zip",
			make_zip({ { "sub/", "" }, { "sub/a.txt", "a" }, { "b.txt", std::string(50000, 'b') },
					{ "Gr\xF6\xDF"
					  "e",
							"latin" } }));
	EXPECT_EQ(HvkFileUtil::unzip_file(dir.path("a.zip"), dir.path("new/target"), true), OK);
	// The archive is deleted after it was unpacked, and the missing parent of the target was made.
	EXPECT_EQ(dir.list(), "new");
	EXPECT_EQ(dir.read("new/target/sub/a.txt"), "a");
	EXPECT_EQ(dir.read("new/target/b.txt"), std::string(50000, 'b'));
	EXPECT_EQ(dir.read("new/target/Größe"), "latin");

	for (const char *path : { "", "missing.zip", "new/target/b.txt" }) {
		// These are refused for their path before the content counts; bad content under a .zip
		// name gives ERR_FILE_CORRUPT instead.
		EXPECT_EQ(HvkFileUtil::unzip_file(*path ? dir.path(path) : String(), "", true), ERR_FILE_BAD_PATH);
	}

	std::string damaged = make_zip({ { "a", "1111" }, { "b", "2222" } });
	damaged.replace(damaged.find("1111"), 4, "xxxx");
	// One bad member doesn't stop the others: b is written in each archive that can be read, and
	// the error is still returned. Names that lead upwards, start at a root or a drive, or need a
	// folder that no entry makes are left out.
	const struct {
		std::string archive;
		Error expected;
		const char *written;
	} cases[] = {
		{ make_zip({ { "../outside", "x" }, { "/tmp/outside", "x" }, { "sub\\..\\..\\outside", "x" }, { "C:/x", "x" }, { "b", "b" } }),
				ERR_FILE_CANT_WRITE, "b" },
		{ make_zip({ { "no_such_folder/a", "x" }, { "b", "b" } }), ERR_FILE_CANT_WRITE, "b" },
		{ damaged, ERR_FILE_CORRUPT, "b" },
		{ "no zip", ERR_FILE_CORRUPT, "" },
	};
	for (const auto &c : cases) {
		dir.write("target/a.zip", c.archive);
		EXPECT_EQ(HvkFileUtil::unzip_file(dir.path("target/a.zip"), "", true), c.expected);
		// The archive is still there, since it is deleted only after success.
		EXPECT_EQ(dir.list("target"), std::string("a.zip") + (*c.written ? " " : "") + c.written);
		std::filesystem::remove_all(dir.native("target"));
	}
	// A member written one level above the target would show up here.
	EXPECT_EQ(dir.list(), "new");
}
