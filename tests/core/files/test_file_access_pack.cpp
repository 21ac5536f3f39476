/*
 * Tests how packs are mounted and how their files are read. make_pack() builds the bytes, mount()
 * stores them on disk and hands them to PackedData, and read() opens a path through FileAccess,
 * which finds the mounted files without being given the PackedData. The order of mounting counts:
 * a path stays with the first pack that brings it unless a later one is mounted to replace it.
 */
#include "core/files/file_access_pack.h"
#include "tests/make_pack.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>
#include <map>

class Packs : public testing::Test {
protected:
	TemporaryDir dir;
	PackedData data;
	Reports reports;

	Error mount(const std::string &p_pack, bool p_replace = false, uint64_t p_offset = 0) {
		// Mounted packs are still read from their own files later, so each needs a new name;
		// writing over an earlier one would change what it delivers.
		static int serial = 0;
		const std::string name = "pack" + std::to_string(++serial);
		dir.write(name, p_pack);
		return data.add_pack(dir.path(name), p_replace, p_offset);
	}
	static std::string read(const char *p_path) {
		FileAccessRef file = FileAccess::open(p_path, FileAccess::READ);
		return file ? file->get_as_utf8_string().utf8().get_data() : "(none)";
	}
};

TEST_F(Packs, FilesComeFromTheFirstPackUnlessReplaced) {
	EXPECT_EQ(mount(make_pack({ { "res://a.txt", "first" }, { "res://sub/b.txt", "b" } })), OK);
	EXPECT_EQ(mount(make_pack({ { "res://a.txt", "second" }, { "res://c.txt", "c" } })), OK);
	EXPECT_EQ(read("res://a.txt"), "first");
	// Only c.txt counts as added, because a.txt was already there and this mount didn't replace
	// it.
	EXPECT_EQ(data.get_added_paths().size(), 1);
	EXPECT_EQ(mount(make_pack({ { "res://a.txt", "third" } }, { 3, 0, "an executable" }), true), OK);
	EXPECT_EQ(read("res://a.txt"), "third");
	// A directory of a pack has no time, and the rights of a packed file can't be changed.
	EXPECT_EQ(FileAccess::get_modified_time("res://sub"), 0u);
	EXPECT_EQ(FileAccess::set_unix_permissions("res://a.txt", 0), ERR_UNAVAILABLE);

	DirAccessPack tree;
	std::string names;
	tree.list_dir_begin();
	for (String name = tree.get_next(); !name.empty(); name = tree.get_next()) {
		names += std::string(name.utf8().get_data()) + (tree.current_is_dir() ? "/ " : " ");
	}
	// Directories come before files here, unlike in a plain sorted list.
	EXPECT_EQ(names, "sub/ a.txt c.txt ");
	EXPECT_EQ(tree.change_dir(".."), ERR_INVALID_PARAMETER);
	EXPECT_EQ(tree.change_dir("res://sub"), OK);
	EXPECT_TRUE(tree.file_exists("b.txt"));
	EXPECT_TRUE(tree.file_exists("../a.txt"));
	EXPECT_EQ(tree.get_current_dir(), "res://sub");

	dir.write("guest", make_pack({ { "res://a.txt", "fourth" }, { "res://d.txt", "d" } }));
	ASSERT_EQ(data.add_pack(dir.path("guest"), true, 0), OK);
	// The list of replaced files has to be fetched after the pack is added. Putting back returns
	// a.txt to the third pack, while d.txt, which replaced nothing, stays.
	data.put_back(dir.path("guest"), data.get_replaced_files());
	EXPECT_EQ(read("res://a.txt"), "third");
	EXPECT_EQ(read("res://d.txt"), "d");
	EXPECT_EQ(reports.take(), "");
}

TEST_F(Packs, WhatAPackBringsDoesNotChangeWherePacksAre) {
	// The pack inside holds a file under its own path. Paths outside of the project are never a pack's.
	const std::string name = dir.native("self.pck");
	const std::string inner = make_pack({ { "res://inner.pck", "not it" }, { "res://b.txt", "b" } });
	dir.write("self.pck", make_pack({ { name, "old" }, { "res://a.txt", "a" }, { "res://inner.pck", inner } }));
	ASSERT_EQ(data.add_pack(dir.path("self.pck"), true, 0), OK);
	ASSERT_EQ(data.add_pack("res://inner.pck", true, 0), OK);
	EXPECT_EQ(read("res://a.txt"), "a");
	EXPECT_EQ(read("res://b.txt"), "b");
	EXPECT_EQ(read("res://inner.pck"), "not it");
	EXPECT_NE(read(name.c_str()), "old");
}

TEST_F(Packs, AFileEndsWhereItsEntrySays) {
	mount(make_pack({ { "res://a", "abc" }, { "res://b", "secret" } }));
	FileAccessRef file = FileAccess::open("res://a", FileAccess::READ);
	uint8_t bytes[8] = {};
	file->seek(1);
	// Both files lie in one pack. From position 1 only "bc" belongs to the first, and a read of 8
	// must not run on into the second.
	EXPECT_EQ(file->get_buffer(bytes, 8), 2);
	EXPECT_TRUE(file->eof_reached());
	EXPECT_EQ(file->get_8(), 0);
	file->seek_end(-1);
	EXPECT_EQ(file->get_8(), 'c');
	// The seek cleared the end-of-file flag, and reading the last byte doesn't set it again.
	EXPECT_FALSE(file->eof_reached());
	EXPECT_EQ(file->get_error(), OK);
}

TEST_F(Packs, ACutFileSaysSo) {
	dir.write("cut.pck", make_pack({ { "res://a", "abcdef" } }));
	ASSERT_EQ(data.add_pack(dir.path("cut.pck"), false, 0), OK);
	// The pack is cut after mounting, since mounting itself refuses a pack that is too short. Half
	// of the content is lost.
	std::filesystem::resize_file(dir.native("cut.pck"), std::filesystem::file_size(dir.native("cut.pck")) - 3);
	// Reading by single bytes and reading in one piece must both tell a cut file from a normal
	// end.
	for (const bool is_read_by_bytes : { true, false }) {
		FileAccessRef file = FileAccess::open("res://a", FileAccess::READ);
		uint8_t bytes[6] = {};
		if (is_read_by_bytes) {
			EXPECT_EQ(file->get_line(), "abc");
		} else {
			EXPECT_EQ(file->get_buffer(bytes, 6), 3);
		}
		EXPECT_TRUE(file->eof_reached());
		EXPECT_EQ(file->get_error(), ERR_FILE_CANT_READ);
	}
}

TEST_F(Packs, LetterCaseIsAMatterOfEachPack) {
	mount(make_pack({ { "res://Wood.png", "wood" } }, { 3, PackedSourcePCK::FLAG_IGNORE_CASE }));
	mount(make_pack({ { "res://Stone.png", "stone" } }));
	EXPECT_EQ(read("res://wood.PNG"), "wood");
	EXPECT_EQ(read("res://Stone.png"), "stone");
	// Only the first pack carries the flag, so its presence must not loosen the names of the
	// second.
	EXPECT_EQ(read("res://stone.png"), "(none)");
}

TEST_F(Packs, NothingOfADamagedPackIsMounted) {
	const std::string pack = make_pack({ { "res://a", "a" }, { "res://b", "bbbb" } });
	std::string huge_path = pack;
	// At 84 stands the number of files and at 88 the length of the first path; both become
	// 0x7FFFFFFF.
	huge_path.replace(88, 4, "\xFF\xFF\xFF\x7F");
	std::string many_files = pack;
	many_files.replace(84, 4, "\xFF\xFF\xFF\x7F");
	std::string wrong_size = pack;
	wrong_size.replace(88 + 4 + 7 + 8, 8, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF");
	for (const std::string &damaged : { pack.substr(0, pack.size() - 1), pack.substr(0, 130), huge_path, many_files, wrong_size }) {
		EXPECT_EQ(mount(damaged), ERR_FILE_UNRECOGNIZED);
		EXPECT_NE(reports.take(), "");
		// The first entry may be sound, but it must not stay mounted when a later part fails.
		EXPECT_EQ(read("res://a"), "(none)");
	}

	EXPECT_EQ(mount("no pack at all"), ERR_FILE_UNRECOGNIZED);
	// A file that is no pack is refused without a report, unlike a damaged pack.
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(mount(make_pack({}, { 4 })), ERR_FILE_UNRECOGNIZED);
	EXPECT_NE(reports.take().find("Pack created with a newer version of the engine: 3.4."), std::string::npos);
	// Format 7 is accepted although 4 is refused, so the check can't be a plain upper limit.
	EXPECT_EQ(mount(make_pack({}, { 7 })), OK);
}
