/*
 * Drives ConfigFile through memory, text files and encrypted files, and compares the outcome with
 * exact text, values and error reports. The fixture gives each test a temporary directory and a
 * new config, and get_saved_text() turns the current values into the bytes on disk. Round trips go
 * through save(), clear() and load() in that order, because loading adds to the values already
 * held and leftovers would hide a loss.
 */
#include "core/files/file_access.h"
#include "core/formats/config_file.h"
#include "core/object/class_db.h"
#include "tests/full_disk.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

class ConfigFileTest : public testing::Test {
protected:
	const TemporaryDir dir;
	const String path = dir.path("test.cfg");
	Ref<ConfigFile> config;

	void SetUp() override { config.instance(); }

	std::string get_saved_text() {
		EXPECT_EQ(config->save(path), OK);
		return dir.read("test.cfg");
	}
};

TEST_F(ConfigFileTest, WritesSectionsAndKeysInOrder) {
	EXPECT_EQ(get_saved_text(), "");
	// Setting z again keeps its place before "x = 1" and changes the value to 4. Setting nil takes
	// a key away, and c disappears with its last key, while erase_section_key() leaves d behind as
	// an empty section.
	config->set_value("b", "z", 1);
	config->set_value("a", "y", "text");
	config->set_value("", "first", true);
	config->set_value("b", "x = 1", 2);
	config->set_value("b", String(u"\u4e2d"), 3);
	config->set_value("b", "z", 4);
	config->set_value("a", "gone", 1);
	config->set_value("a", "gone", Variant());
	config->set_value("c", "gone", 1);
	config->set_value("c", "gone", Variant());
	config->set_value("d", "gone", 1);
	config->erase_section_key("d", "gone");
	const std::string text = "[]\n\nfirst=true\n\n[b]\n\nz=4\n\"x = 1\"=2\n\"\u4e2d\"=3\n\n[a]\n\ny=\"text\"\n\n[d]\n\n";
	EXPECT_EQ(get_saved_text(), text);

	config->clear();
	EXPECT_EQ(config->load(path), OK);
	// Reading makes no section without a key, so d is missing after the load. Cutting before the
	// newline in front of [d] leaves the one that ends the last value.
	EXPECT_EQ(get_saved_text(), text.substr(0, text.find("\n[d]")));
}

TEST_F(ConfigFileTest, AddsWhatItReadsToWhatIsThere) {
	config->set_value("a", "old", 1);
	config->set_value("a", "lost", 1);
	// A null in the text erases lost, as set_value() would. The section without keys does not come
	// into being, and [] does not lead back to the first section: x=3 lands in b.
	EXPECT_EQ(config->parse("top=1\n[a]\nlost=null\nnew=2\n[\u4e2d]\n[b]\n[]\nx=3\n"), OK);
	EXPECT_EQ(get_saved_text(), "[]\n\ntop=1\n\n[a]\n\nold=1\nnew=2\n\n[b]\n\nx=3\n");

	Reports reports;
	EXPECT_EQ(config->parse("[c]\nx=1\ny=?"), ERR_PARSE_ERROR);
	EXPECT_EQ(reports.take(), "ConfigFile::_parse: ConfigFile parse error at <string>:3: Expected value, got ERROR..");
	EXPECT_TRUE(config->has_section_key("c", "x"));

	// Names of sections come as UTF-8 from a file.
	config->clear();
	config->set_value(String(u"\u4e2d"), "x", 1);
	get_saved_text();
	config->clear();
	EXPECT_EQ(config->load(path), OK);
	EXPECT_TRUE(config->has_section(String(u"\u4e2d")));

	// As text editors leave it.
	dir.write("test.cfg", "\xef\xbb\xbf[a]\r\nx=1\r\n");
	config->clear();
	EXPECT_EQ(config->load(path), OK);
	EXPECT_TRUE(config->has_section_key("a", "x"));

	// Longer than what is read at once, which ends in the middle of anything.
	for (int length = 4070; length < 4100; ++length) {
		// Seven bytes precede the x's, so the closing quote moves from offset 4077 to 4106, and
		// the 14 bytes from it to the end pass offset 4096 one at a time. The config is not
		// cleared between rounds; a new x replaces the old one.
		dir.write("test.cfg", "[a]\nx=\"" + std::string(length, 'x') + "\"\n[b]\ny=12\nz=?");
		EXPECT_EQ(config->load(path), ERR_PARSE_ERROR);
		EXPECT_TRUE(reports.take().find("test.cfg:5:") != std::string::npos);
		EXPECT_EQ(String(config->get_value("a", "x")).length(), length);
		EXPECT_TRUE(config->get_value("b", "y") == Variant(12));
	}
}

TEST_F(ConfigFileTest, ReportsWhatIsMissing) {
	Reports reports;
	config->set_value("a", "x", 1);
	EXPECT_TRUE(config->get_value("a", "x", 2) == Variant(1));
	EXPECT_TRUE(config->get_value("a", "y", 2) == Variant(2));
	EXPECT_EQ(reports.take(), "");
	EXPECT_TRUE(config->get_value("b", "y") == Variant());
	EXPECT_EQ(reports.take(),
			"ConfigFile::get_value: Condition \"p_default.get_type() == Variant::NIL\" is true. Returned: Variant(): "
			"Couldn't find the given section \"b\" and key \"y\", and no default was given.");
	config->erase_section_key("a", "y");
	EXPECT_EQ(reports.take(),
			"ConfigFile::erase_section_key: Condition \"!values[p_section].has(p_key)\" is true.: "
			"Cannot erase nonexistent key \"y\" from section \"a\".");
	config->erase_section("b");
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(config->load("/nowhere/at/all.cfg"), ERR_FILE_NOT_FOUND);
}

TEST_F(ConfigFileTest, NamesMayHaveAnyCharacters) {
	config->set_value("Level [1]", "[Clan]Bob", 7);
	config->set_value("\"quoted\"", "a;b", 8);
	EXPECT_EQ(get_saved_text(), "[\"Level [1\\u005d\"]\n\n\"[Clan]Bob\"=7\n\n[\"\\\"quoted\\\"\"]\n\n\"a;b\"=8\n");
	// Names that only look like literals are none.
	config->clear();
	EXPECT_EQ(config->parse("[\"a\"]\nx=1\n[\"a]\nx=2"), OK);
	EXPECT_TRUE(config->has_section("\"a\""));
	EXPECT_TRUE(config->has_section("\"a"));

	std::mt19937 random(1);
	// Mixes letters with characters that the format gives a meaning, some of them twice to come up
	// more often. None is zero, since the names pass through C strings below.
	static constexpr char16_t CHARACTERS[] = u"ab]][;;=\"\"\\ \t\n\r/.'#u\u00e9\u4e2d\u0007";
	const auto make_name = [&] {
		String name;
		for (int length = random() % 7; length > 0; --length) {
			name += CHARACTERS[random() % (std::size(CHARACTERS) - 1)];
		}
		return name;
	};
	for (int round = 0; round < 300; ++round) {
		config->clear();
		std::map<std::pair<std::string, std::string>, int> expected;
		for (int i = 0; i < 30; ++i) {
			const String section = make_name(), key = make_name();
			config->set_value(section, key, i);
			expected[{ section.utf8().get_data(), key.utf8().get_data() }] = i;
		}
		const std::string text = get_saved_text();
		config->clear();
		ASSERT_EQ(config->load(path), OK);
		for (const auto &[name, value] : expected) {
			// The default of -1 is never stored, as i runs from 0 to 29, so a lost name shows up
			// as a mismatch.
			ASSERT_EQ(config->get_value(String::utf8(name.first.c_str()), String::utf8(name.second.c_str()), -1), Variant(value)) << text;
		}
	}
}

TEST_F(ConfigFileTest, TwoPlayersMaySaveTheSameFile) {
	// Each writes one letter, many times.
	const auto save_and_load = [&](char p_letter) {
		Ref<ConfigFile> file;
		file.instance();
		for (int i = 0; i < 60; ++i) {
			file->set_value("a", "x", String::chr(p_letter).repeat(20000 + i));
			bool is_whole = file->save(path) == OK && file->load(path) == OK;
			const String text = file->get_value("a", "x");
			// The letter may be that of another writer, but it has to be the same throughout. The
			// load must succeed as well, so no writer may leave the path without a file for a
			// moment.
			is_whole &= text.length() >= 20000 && text == text.left(1).repeat(text.length());
			if (!is_whole) {
				return false;
			}
		}
		return true;
	};
	// Forked before the thread starts, so that the child does not copy a process with that thread
	// at work. The child answers through its exit code, since test failures noted there would not
	// reach this process, and _exit() skips the destructors and exit handlers it inherited.
	const pid_t other = fork();
	if (other == 0) {
		_exit(save_and_load('b') ? 0 : 1);
	}
	bool is_thread_right = false;
	std::thread thread([&] { is_thread_right = save_and_load('c'); });
	EXPECT_TRUE(save_and_load('a'));
	thread.join();
	EXPECT_TRUE(is_thread_right);
	int status = -1;
	waitpid(other, &status, 0);
	EXPECT_EQ(status, 0);
	EXPECT_EQ(dir.list(), "test.cfg");
}

TEST_F(ConfigFileTest, KeepsSecrets) {
	config->set_value("a", "x", "secret");
	ASSERT_EQ(config->save_encrypted_pass(path, "password"), OK);
	const std::string bytes = dir.read("test.cfg");
	EXPECT_EQ(bytes.find("secret"), std::string::npos);
	// "[a]\n\nx="secret"\n" has 16 characters.
	EXPECT_EQ(bytes.size(), 32u + 16u);

	config->clear();
	const Silence silence;
	EXPECT_EQ(config->load_encrypted_pass(path, "another"), ERR_FILE_CORRUPT);
	EXPECT_EQ(config->load_encrypted(path, Vector<uint8_t>{ 1, 2, 3 }), ERR_INVALID_PARAMETER);
	// A bad key leaves the old file as it was.
	EXPECT_EQ(config->save_encrypted(path, Vector<uint8_t>{ 1, 2, 3 }), ERR_INVALID_PARAMETER);
	EXPECT_EQ(config->load_encrypted_pass(path, "password"), OK);
	EXPECT_TRUE(config->get_value("a", "x") == Variant("secret"));

	// Every cut and every damaged byte is found out.
	for (size_t i = 0; i < bytes.size(); ++i) {
		// Each i gives two files: one with the top bit of byte i flipped, and one with the first i
		// bytes, from none up to 47.
		std::string damaged = bytes;
		damaged[i] ^= 0x80;
		for (const std::string &content : { damaged, bytes.substr(0, i) }) {
			dir.write("test.cfg", content);
			EXPECT_NE(config->load_encrypted_pass(path, "password"), OK) << i;
		}
	}
}

TEST_F(ConfigFileTest, KeepsTheOldFileWhenTheDiskIsFull) {
	config->set_value("a", "x", 1);
	const std::string text = get_saved_text();
	config->set_value("a", "x", String("long").repeat(10000));
	const Silence silence;
	// Comes after the first save, which has to succeed. The 40000 characters of the new value go
	// far beyond the 1000 given here.
	const FullDisk full(1000);
	EXPECT_NE(config->save(path), OK);
	EXPECT_NE(config->save_encrypted_pass(path, "password"), OK);
	EXPECT_EQ(dir.read("test.cfg"), text);
	EXPECT_EQ(dir.list(), "test.cfg");
}
