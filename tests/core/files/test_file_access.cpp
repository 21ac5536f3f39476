/*
 * Tests files on disk, the buffer-backed FileAccessMemory and the _File class. Content goes in
 * through store calls or TemporaryDir and is compared after get calls or straight from the disk.
 * For a safe replacement, open_to_replace() is followed by stores and then either close(), which
 * puts the new content in place, or abandon(), which keeps the old. FullDisk makes writes fail for
 * as long as its scope lasts, and Reports collects the messages that failures cause.
 */
#include "core/bind/file_bind.h"
#include "core/files/file_access.h"
#include "core/files/file_access_memory.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <functional>
#include <gtest/gtest.h>
#include <unistd.h>

static std::string _text(const String &p_string) { return p_string.utf8().get_data(); }

TEST(FileAccess, NumbersInBothByteOrders) {
	TemporaryDir dir;
	for (const bool swap : { false, true }) {
		FileAccessRef file = FileAccess::open(dir.path("n"), FileAccess::WRITE_READ);
		ASSERT_TRUE(file);
		file->set_endian_swap(swap);
		file->store_32(0x01020304);
		file->store_16(0xFFFE);
		file->store_64(0x0102030405060708);
		file->store_float(-0.5);
		file->store_double(1e300);
		file->seek(0);
		// The first byte shows the order on disk: 0x01020304 begins with 4 by default and with 1
		// when swapped.
		EXPECT_EQ(file->get_8(), swap ? 1 : 4);
		file->seek(0);
		EXPECT_EQ(file->get_32(), 0x01020304u);
		EXPECT_EQ(file->get_16(), 0xFFFE);
		EXPECT_EQ(file->get_64(), 0x0102030405060708u);
		EXPECT_EQ(file->get_float(), -0.5);
		EXPECT_EQ(file->get_double(), 1e300);
		// The numbers fill 4 + 2 + 8 + 4 + 8 = 26 bytes, and all are read now. Only a read beyond
		// the end sets the end-of-file flag, not arriving there.
		EXPECT_FALSE(file->eof_reached());
		EXPECT_EQ(file->get_16(), 0);
		EXPECT_TRUE(file->eof_reached());
	}
}

TEST(FileAccess, LinesWordsAndText) {
	TemporaryDir dir;
	const std::string long_line(1000, 'x');
	dir.write("t", "a\r\n" + long_line + "\n\n \xC3\xA9t\xC3\xA9  end");
	FileAccessRef file = FileAccess::open(dir.path("t"), FileAccess::READ);
	// The carriage return before the line break is dropped.
	EXPECT_EQ(file->get_line(), "a");
	EXPECT_EQ(_text(file->get_line()), long_line);
	EXPECT_EQ(file->get_line(), "");
	EXPECT_EQ(file->get_word(), u"été");
	EXPECT_FALSE(file->eof_reached());
	// get_word() skipped the space before the word and took one of the two after it, so one is
	// left here.
	EXPECT_EQ(file->get_line(), " end");
	EXPECT_TRUE(file->eof_reached());
	file->seek(0);
	// Counts characters, not bytes: été is 3, though it takes 5 bytes. The whole text keeps the
	// carriage return that get_line() drops, hence 3 for the first line.
	EXPECT_EQ(file->get_as_utf8_string().length(), 3 + 1001 + 1 + 1 + 3 + 5);
}

TEST(FileAccess, CsvComesBackAsItWasStored) {
	TemporaryDir dir;
	// Each value tries one reason for quotes: a quote, the delimiter, a line break, nothing at
	// all, and a quote alone.
	const Vector<String> values = { "a", "b\"c", "d,e", "two\nlines", "", "\"" };
	{
		FileAccessRef file = FileAccess::open(dir.path("c"), FileAccess::WRITE);
		file->store_csv_line(values);
		file->store_csv_line({ "x", "y;z" }, ";");
	}
	// Values are quoted only where needed, and quotes inside are doubled, so a lone quote becomes
	// four. The second line quotes y;z because its delimiter is a semicolon.
	EXPECT_EQ(dir.read("c"), "a,\"b\"\"c\",\"d,e\",\"two\nlines\",,\"\"\"\"\nx;\"y;z\"\n");
	FileAccessRef file = FileAccess::open(dir.path("c"), FileAccess::READ);
	const Vector<String> read = file->get_csv_line();
	ASSERT_EQ(read.size(), values.size());
	for (int i = 0; i < values.size(); ++i) {
		EXPECT_EQ(read[i], values[i]);
	}
	// The line break inside quotes belonged to the first record, so this call starts at x.
	EXPECT_EQ(file->get_csv_line(";").size(), 2);
	Reports reports;
	// A delimiter of two characters is refused.
	EXPECT_TRUE(file->get_csv_line("::").empty());
	EXPECT_NE(reports.take(), "");
}

TEST(FileAccess, ALengthFromTheFileIsNotTrusted) {
	TemporaryDir dir;
	// Each string follows a 4-byte length, lowest byte first. The second claims 0x7FFFFFFF bytes
	// where 3 are left. The size 13 is given because the literal contains zero bytes.
	dir.write("p", std::string("\2\0\0\0ab\xFF\xFF\xFF\x7Fxyz", 13));
	FileAccessRef file = FileAccess::open(dir.path("p"), FileAccess::READ);
	EXPECT_EQ(file->get_pascal_string(), "ab");
	Reports reports;
	EXPECT_EQ(file->get_pascal_string(), "");
	EXPECT_NE(reports.take(), "");
}

TEST(FileAccess, WhatCanNotBeOpened) {
	TemporaryDir dir;
	dir.write("file", "");
	// "file/below" fails because "file" is no directory, and a directory itself can't be read as a
	// file. Mode 5 is no mode that open() knows.
	const struct {
		String path;
		int mode;
		Error error;
	} cases[] = {
		{ dir.path("missing"), FileAccess::READ, ERR_FILE_NOT_FOUND },
		{ dir.path("missing"), FileAccess::READ_WRITE, ERR_FILE_NOT_FOUND },
		{ dir.path("file/below"), FileAccess::WRITE, ERR_FILE_CANT_OPEN },
		{ dir.path(), FileAccess::READ, ERR_FILE_CANT_OPEN },
		{ dir.path("file"), 5, ERR_INVALID_PARAMETER },
	};
	for (const auto &test : cases) {
		Error err = OK;
		EXPECT_FALSE(FileAccessRef(FileAccess::open(test.path, test.mode, &err)));
		EXPECT_EQ(err, test.error) << _text(test.path);
	}
	EXPECT_FALSE(FileAccess::exists(dir.path()));
	EXPECT_EQ(FileAccess::get_md5(dir.path("missing")), "");
	EXPECT_EQ(FileAccess::get_md5(dir.path("file")), "d41d8cd98f00b204e9800998ecf8427e");
}

TEST(FileAccess, ReadingAndWritingTakeTurns) {
	TemporaryDir dir;
	dir.write("rw", "abcdef");
	FileAccessRef file = FileAccess::open(dir.path("rw"), FileAccess::READ_WRITE);
	EXPECT_EQ(file->get_8(), 'a');
	// No seek or flush stands between reading and writing, so the class itself must keep one
	// position for both: a is read at 0, B written at 1, c read at 2.
	file->store_8('B');
	EXPECT_EQ(file->get_8(), 'c');
	file->seek_end();
	file->store_string("g");
	// The length must count the stored byte before the file is closed.
	EXPECT_EQ(file->get_len(), 7u);
	EXPECT_EQ(file->get_position(), 7u);
	file->close();
	EXPECT_EQ(dir.read("rw"), "aBcdefg");
}

TEST(FileAccess, AReplacedFileIsNeverHalfWritten) {
	TemporaryDir dir;
	dir.write("old", "old");
	std::filesystem::permissions(dir.native("old"), std::filesystem::perms(0640));
	// The link target is relative, so it means the "old" beside the link.
	std::filesystem::create_symlink("old", dir.native("link"));
	const std::string content(100000, 'n');
	Reports reports;

	{
		FullDisk full_disk(50000);
		FileAccessRef file = FileAccess::open_to_replace(dir.path("old"));
		file->store_string(content.c_str());
		// What is lost stays lost.
		file->seek(0);
		// This single byte could fit, but it must not clear the earlier failure. Otherwise close()
		// would put broken content in place of the old file.
		file->store_8('n');
		file->close();
		EXPECT_EQ(file->get_error(), ERR_FILE_CANT_WRITE);
	}
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(dir.read("old"), "old");

	FileAccessRef file = FileAccess::open_to_replace(dir.path("old"));
	file->store_string("half");
	file->abandon();
	EXPECT_EQ(dir.read("old"), "old");
	// abandon() must leave no temporary file behind.
	EXPECT_EQ(dir.list(), "link old");

	file.reset(FileAccess::open_to_replace(dir.path("link")));
	file->store_string(content.c_str());
	// Until close() the old content stays readable under its name.
	EXPECT_EQ(dir.read("old"), "old");
	file->close();
	EXPECT_EQ(file->get_error(), OK);
	EXPECT_EQ(dir.read("old"), content);
	// The replacement takes over the rights of the old file. Opened through the link, it replaces
	// the target and leaves the link a link.
	EXPECT_EQ(std::filesystem::status(dir.native("old")).permissions(), std::filesystem::perms(0640));
	EXPECT_EQ(dir.list(), "link old");
	EXPECT_TRUE(std::filesystem::is_symlink(dir.native("link")));
	EXPECT_EQ(reports.take(), "");
}

TEST(FileAccess, RightsOfAReplacedFileCount) {
	TemporaryDir dir;
	dir.write("protected", "old");
	dir.write("open", "old");
	dir.write("other.99999999-1.tmp", "of a player that is gone");
	dir.write("open.99999999-1.tmp", "of a player that is gone");
	dir.write("open.2020-01.tmp", "the user's own");
	// Opening clears the leftover of the same file only: open.99999999-1.tmp goes, while the
	// leftover of "other" and open.2020-01.tmp stay.
	FileAccessRef(FileAccess::open_to_replace(dir.path("open")))->abandon();
	EXPECT_EQ(dir.list(), "open open.2020-01.tmp other.99999999-1.tmp protected");
	std::filesystem::permissions(dir.native("protected"), std::filesystem::perms(0444));
	std::filesystem::permissions(dir.native("open"), std::filesystem::perms(0666));
	// Without write permission on the directory, no file can be added to it. This comes last,
	// after the files are made and while the test still runs as their owner.
	std::filesystem::permissions(dir.native(), std::filesystem::perms(0555));
	const uid_t user = geteuid();
	// The administrator may do everything.
	ASSERT_TRUE(user != 0 || seteuid(65534) == 0);

	Error err = OK;
	EXPECT_FALSE(FileAccessRef(FileAccess::open_to_replace(dir.path("protected"), &err)));
	EXPECT_EQ(err, ERR_FILE_CANT_OPEN);
	EXPECT_FALSE(FileAccessRef(FileAccess::open_to_replace(dir.path("new"), &err)));

	// Nothing can be put beside this one, and still it isn't lost.
	FileAccessRef file = FileAccess::open_to_replace(dir.path("open"));
	file->store_string("half");
	file->abandon();
	EXPECT_EQ(dir.read("open"), "old");
	file.reset(FileAccess::open_to_replace(dir.path("open")));
	file->store_string("a new one");
	file->close();
	EXPECT_EQ(file->get_error(), OK);
	EXPECT_EQ(dir.read("open"), "a new one");

	// The first user must be back before the rights are restored, since another user may not
	// change them, and the directory could then not be emptied.
	ASSERT_EQ(seteuid(user), 0);
	std::filesystem::permissions(dir.native(), std::filesystem::perms(0755));
}

TEST(File, TellsThatSavingHasFailed) {
	TemporaryDir dir;
	_File file;
	const std::function<Error(const String &)> openings[] = {
		[&](const String &p_path) { return file.open(p_path, _File::WRITE); },
		[&](const String &p_path) { return file.open_compressed(p_path, _File::WRITE); },
		[&](const String &p_path) { return file.open_encrypted_with_pass(p_path, _File::WRITE, "word"); },
	};
	for (const auto &open : openings) {
		{
			const Silence silence;
			const FullDisk full_disk(10);
			EXPECT_EQ(open(dir.path("save")), OK);
			file.store_string("more than ten letters");
			// The comparison holds for the first way of opening only. A plain file notices the
			// lost bytes at once; the compressed and encrypted ones show OK until close() writes
			// them out.
			EXPECT_EQ(file.get_error(), &open == openings ? ERR_FILE_CANT_WRITE : OK);
			file.close();
			// The failure must outlive close(), or a script could not learn of it.
			EXPECT_EQ(file.get_error(), ERR_FILE_CANT_WRITE);
		}
		EXPECT_EQ(open(dir.path("save")), OK);
		file.close();
		// Opening again has cleared the failure, so what remains is the error for having no file
		// open.
		EXPECT_EQ(file.get_error(), ERR_UNCONFIGURED);
	}
}

TEST(FileAccessMemory, TheBufferIsTheLimit) {
	uint8_t bytes[] = { 1, 2, 3 };
	FileAccessMemory file;
	file.open_custom(bytes, 3);
	// The three calls may run in any order, but the sum is 6 either way.
	EXPECT_EQ(file.get_8() + file.get_8() + file.get_8(), 6);
	EXPECT_FALSE(file.eof_reached());
	EXPECT_EQ(file.get_8(), 0);
	EXPECT_TRUE(file.eof_reached());

	Reports reports;
	uint8_t read[10] = {};
	file.seek(1);
	// From position 1 only two of the ten bytes exist, so read begins with 2 and 3.
	EXPECT_EQ(file.get_buffer(read, 10), 2);
	EXPECT_EQ(read[1], 3);
	EXPECT_EQ(file.get_buffer(read, 10), 0);
	file.seek(3);
	file.store_8(9);
	file.seek(2);
	file.store_buffer(read, 2);
	// The byte stored at position 3 had no room. Of the two stored from position 2, the first fits
	// and puts read[0], which is 2, into the caller's own array.
	EXPECT_EQ(bytes[2], 2);
	EXPECT_NE(reports.take(), "");
}
