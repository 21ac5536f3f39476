/*
 * Tests FileAccessCompressed, which splits content into blocks and compresses each. setup_format()
 * must come before _open(). On disk come the magic, the mode, the block size and the content
 * length, 4 bytes each, then a 4-byte compressed size for each block, the blocks, and the magic
 * again. The tests compare what the fixture writes and reads, then look at these bytes or change
 * them directly.
 */
#include "core/files/file_access_compressed.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

// GoogleTest builds a new fixture for each test, so directory and reports start out fresh.
class CompressedFiles : public testing::Test {
protected:
	TemporaryDir dir;
	Reports reports;
	Silence silence;

	Error write(const std::string &p_name, const std::string &p_content, Compression::Mode p_mode, int p_block_size = 64) {
		FileAccessCompressed file;
		file.setup_format("TEST", p_mode, p_block_size);
		const Error err = file._open(dir.path(p_name), FileAccess::WRITE);
		file.store_buffer(reinterpret_cast<const uint8_t *>(p_content.data()), int(p_content.size()));
		file.close();
		// An error from opening goes first. Otherwise the error is asked for after close(),
		// because a failed write may show only then.
		return err ? err : file.get_error();
	}
	std::string read(const std::string &p_name, Error *r_error = nullptr) {
		FileAccessCompressed file;
		// Only the magic has to match. Mode and block size come from the header, so this reads
		// files of each mode.
		file.setup_format("TEST", Compression::MODE_ZSTD);
		if (const Error err = file._open(dir.path(p_name), FileAccess::READ)) {
			return "(error " + std::to_string(err) + ")";
		}
		// Asks for 10 bytes more than the content has, so that the read runs into the end and sets
		// the flag; then the text is cut to the count returned.
		std::string content(file.get_len() + 10, 0);
		content.resize(file.get_buffer(reinterpret_cast<uint8_t *>(content.data()), int(content.size())));
		EXPECT_TRUE(file.eof_reached());
		if (r_error) {
			*r_error = file.get_error();
		}
		return content;
	}
};

TEST_F(CompressedFiles, ContentOfEveryLengthComesBack) {
	std::string content;
	for (int i = 0; i < 200; ++i) {
		content += char(i * 7 % 31);
	}
	for (const int mode : { 0, 1, 2, 3 }) {
		// Around the ends of blocks, where the last one is empty.
		for (const int length : { 0, 1, 15, 63, 64, 65, 128, 200 }) {
			ASSERT_EQ(write("a", content.substr(0, length), Compression::Mode(mode)), OK);
			Error error;
			EXPECT_EQ(read("a", &error), content.substr(0, length)) << mode << " " << length;
			EXPECT_EQ(error, ERR_FILE_EOF);
		}
	}
	const std::string bytes = dir.read("a");
	// The last file written had mode 3, blocks of 64 (0x40) and 200 bytes (0xC8), with the lowest
	// byte first.
	EXPECT_EQ(bytes.substr(0, 16), std::string("TEST\3\0\0\0\x40\0\0\0\xC8\0\0\0", 16));
	EXPECT_EQ(bytes.substr(bytes.size() - 4), "TEST");
	EXPECT_EQ(reports.take(), "");
}

TEST_F(CompressedFiles, AnyPlaceCanBeReadAndWritten) {
	{
		FileAccessCompressed file;
		file.setup_format("TEST", Compression::MODE_ZSTD, 16);
		ASSERT_EQ(file._open(dir.path("a"), FileAccess::WRITE), OK);
		for (int i = 0; i < 100; ++i) {
			file.store_8(uint8_t(i));
		}
		file.seek(50);
		file.store_8(200);
		// A writer may go back and overwrite. The position follows the changed byte, while the
		// length stays 100.
		EXPECT_EQ(file.get_position(), 51u);
		EXPECT_EQ(file.get_8(), 0);
		EXPECT_TRUE(reports.has("File has not been opened in read mode."));
	}
	FileAccessCompressed file;
	file.setup_format("TEST", Compression::MODE_ZSTD);
	ASSERT_EQ(file._open(dir.path("a"), FileAccess::READ), OK);
	// Blocks hold 16 bytes, so 15 and 16 lie on both sides of a border, 99 is in the short last
	// block, and several steps go backwards.
	for (const int place : { 99, 0, 15, 16, 50, 49, 33 }) {
		file.seek(place);
		EXPECT_EQ(file.get_8(), place == 50 ? 200 : place);
		EXPECT_EQ(file.get_position(), uint64_t(place + 1));
	}
	file.seek_end();
	// The end itself is a valid place and doesn't set the flag; one further, 101, is refused.
	EXPECT_EQ(file.get_position(), 100u);
	EXPECT_FALSE(file.eof_reached());
	EXPECT_EQ(file.get_8(), 0);
	EXPECT_TRUE(file.eof_reached());
	reports.take();
	file.seek(101);
	EXPECT_TRUE(reports.has("p_position > read_total"));
	EXPECT_EQ(file._open(dir.path("a"), FileAccess::READ_WRITE), ERR_UNAVAILABLE);
}

TEST_F(CompressedFiles, DamageIsNoticed) {
	const std::string content(150, 'x');
	ASSERT_EQ(write("whole", content, Compression::MODE_ZSTD), OK);
	const std::string whole = dir.read("whole");
	// Starts from the whole file each time, so the changes don't add up.
	const auto read_changed = [&](int p_offset, const std::string &p_bytes, Error *r_error = nullptr) {
		std::string changed = whole;
		changed.replace(p_offset, p_bytes.size(), p_bytes);
		dir.write("changed", changed);
		return read("changed", r_error);
	};
	const std::string refused = "(error " + std::to_string(ERR_FILE_UNRECOGNIZED) + ")";
	// Magic, mode, block size, length, and a compressed size.
	EXPECT_EQ(read_changed(0, "REST"), refused);
	EXPECT_EQ(read_changed(4, "\x09"), refused);
	EXPECT_EQ(read_changed(8, std::string(4, 0)), refused);
	// Blocks of one byte and a length of 0xFFFFFFFF would call for a table of over four billion
	// sizes.
	EXPECT_EQ(read_changed(8, std::string("\x01\0\0\0\xFF\xFF\xFF\xFF", 8)), refused);
	// Block size and length are each near the limit of 32 bits, so their sum overflows there.
	EXPECT_EQ(read_changed(8, "\xFF\xFF\xFF\xFF\xFE\xFF\xFF\xFF"), refused);
	EXPECT_EQ(read_changed(16, "\xFF\xFF\xFF\xFF"), refused);

	// In the second block: what lies before it is good.
	const int first_size = uint8_t(whole[16]);
	Error error = OK;
	// 150 bytes make blocks of 64, 64 and 22, so three sizes (12 bytes) follow the 16-byte header,
	// and the second block begins after the first one's compressed bytes. One byte of that size is
	// enough, as 64 equal letters shrink far below 256.
	EXPECT_EQ(read_changed(16 + 12 + first_size, "????", &error), std::string(64, 'x'));
	EXPECT_EQ(error, ERR_FILE_CORRUPT);
	EXPECT_TRUE(reports.has("Compressed file is damaged"));

	const FullDisk full(10);
	EXPECT_EQ(write("whole", content, Compression::MODE_ZSTD), ERR_FILE_CANT_WRITE);
	// A failed write must leave the earlier file as it was.
	EXPECT_EQ(dir.read("whole"), whole);
}
