/*
 * Writes packs with PCKPacker and mounts them with PackedData to prove that the two agree, then
 * makes each step fail. pck_start() names the target, add_file() notes the sources, and flush()
 * reads them and writes the pack, so a source must stay unchanged until then. The old pack is
 * replaced only when flush() succeeds.
 */
#include "core/files/file_access_pack.h"
#include "core/files/pck_packer.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

TEST(PCKPacker, WritesWhatThePackReaderMounts) {
	TemporaryDir dir;
	Reports reports;
	dir.write("a", "first");
	dir.write("b", std::string(100000, 'b'));
	dir.write("empty", "");
	// 0 asks for no alignment, and 100 is no power of two, so rounding with bit masks would fail.
	for (const int alignment : { 0, 16, 100 }) {
		Ref<PCKPacker> packer(memnew(PCKPacker));
		ASSERT_EQ(packer->pck_start(dir.path("out.pck"), alignment), OK);
		ASSERT_EQ(packer->add_file("res://a.txt", dir.path("a")), OK);
		ASSERT_EQ(packer->add_file("res://empty", dir.path("empty")), OK);
		ASSERT_EQ(packer->add_file(String(u"res://ä/b"), dir.path("b")), OK);
		// A missing source is refused at once and doesn't spoil the pack: the flush still
		// succeeds.
		EXPECT_EQ(packer->add_file("res://c", dir.path("c")), ERR_FILE_CANT_OPEN);
		ASSERT_EQ(packer->flush(), OK);

		PackedData packs;
		ASSERT_EQ(packs.add_pack(dir.path("out.pck"), false, 0), OK);
		EXPECT_TRUE(FileAccessRef(FileAccess::open("res://a.txt", FileAccess::READ))->get_as_utf8_string() == "first");
		EXPECT_EQ(FileAccessRef(FileAccess::open(String(u"res://ä/b"), FileAccess::READ))->get_as_utf8_string().count("b"), 100000);
		EXPECT_EQ(FileAccessRef(FileAccess::open("res://empty", FileAccess::READ))->get_len(), 0u);
		if (alignment) {
			const std::string pack = dir.read("out.pck");
			EXPECT_EQ(pack.size() % alignment, 0u);
			// Content begins at a multiple of the alignment, and the end of the pack is padded to
			// one as well.
			EXPECT_EQ(pack.find("first") % alignment, 0u);
		}
	}
	EXPECT_EQ(reports.take(), "");
}

TEST(PCKPacker, AFailureKeepsTheOldPack) {
	TemporaryDir dir;
	Reports reports;
	Silence silence;
	dir.write("a", std::string(100000, 'a'));
	dir.write("out.pck", "old");
	Ref<PCKPacker> packer(memnew(PCKPacker));
	// A failed ASSERT_EQ leaves only this lambda, not the test.
	const auto start = [&] {
		ASSERT_EQ(packer->pck_start(dir.path("out.pck")), OK);
		ASSERT_EQ(packer->add_file("res://a", dir.path("a")), OK);
	};
	start();
	{
		const FullDisk full(4096);
		EXPECT_EQ(packer->flush(), ERR_FILE_CANT_WRITE);
	}
	// A failed flush ends the pack, so pck_start() has to come first again.
	EXPECT_EQ(packer->flush(), ERR_INVALID_PARAMETER);
	start();
	// The file had 100000 bytes when it was added and has 5 now, so the size noted for it can't be
	// filled.
	dir.write("a", "short");
	EXPECT_EQ(packer->flush(), ERR_FILE_CANT_READ);
	start();
	std::filesystem::remove(dir.native("a"));
	EXPECT_EQ(packer->flush(), ERR_FILE_CANT_OPEN);
	// Given up without a word.
	packer->pck_start(dir.path("out.pck"));
	// Dropping the last reference to a started pack must leave neither a report nor a temporary
	// file.
	packer.unref();
	EXPECT_EQ(dir.read("out.pck"), "old");
	EXPECT_EQ(dir.list(), "out.pck");
}
