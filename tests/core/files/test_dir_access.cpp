/*
 * Checks directory work on disk: listing, making, renaming, removing, copying and erasing. The
 * tests set up files through TemporaryDir, act through a DirAccess opened on that path, and mostly
 * look at the outcome through TemporaryDir again, so that DirAccess isn't its own witness. One
 * test redirects the user data directory of the shared HeadlessOS and has to put it back for the
 * tests after it.
 */
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

// The names that a directory lists, "/" after those of directories.
static std::string _list(DirAccess *p_dir) {
	std::string text;
	EXPECT_EQ(p_dir->list_dir_begin(), OK);
	// current_is_dir() speaks of the name that get_next() returned last, so it must be asked
	// before the next step. An empty name ends the list.
	for (String name = p_dir->get_next(); !name.empty(); name = p_dir->get_next()) {
		text += (text.empty() ? "" : " ") + std::string(name.utf8().get_data()) + (p_dir->current_is_dir() ? "/" : "");
	}
	return text;
}

TEST(DirAccess, ListsMakesRenamesAndRemoves) {
	TemporaryDir temp;
	temp.write("b.txt", "b");
	temp.write("A.txt", "a");
	DirAccessRef dir = DirAccess::open(temp.path());
	ASSERT_TRUE(dir);
	EXPECT_EQ(dir->make_dir_recursive("sub/deep"), OK);
	EXPECT_EQ(dir->make_dir("sub"), ERR_ALREADY_EXISTS);
	// The list is sorted, with A.txt first although b.txt was written before it.
	EXPECT_EQ(_list(dir.ptr()), "./ ../ A.txt b.txt sub/");

	// A rename takes the place of an existing file, but not of a directory, as the call with "sub"
	// shows.
	EXPECT_EQ(dir->rename("A.txt", "b.txt"), OK);
	EXPECT_EQ(temp.read("b.txt"), "a");
	EXPECT_EQ(dir->rename("b.txt", "sub"), FAILED);
	// "sub" still holds "deep", and remove() doesn't take what is inside along.
	EXPECT_EQ(dir->remove("sub"), FAILED);
	EXPECT_EQ(dir->change_dir("sub/deep"), OK);
	EXPECT_EQ(dir->get_current_dir(), temp.path("sub/deep"));
	EXPECT_EQ(dir->change_dir("missing"), ERR_INVALID_PARAMETER);
	// The failed change to "missing" must leave the current directory at sub/deep, or this
	// relative path would lead elsewhere.
	EXPECT_TRUE(dir->file_exists("../../b.txt"));
	EXPECT_FALSE(dir->dir_exists("../../b.txt"));
}

TEST(DirAccess, AnyNameOnDiskCanBeUsed) {
	// Beyond the 16-bit characters, and no UTF-8 at all.
	for (const std::string name : { "\xF0\x9F\x98\x80.txt", "\xFFx\xC3", "\xE4\xBD\xA0\xE5\xA5\xBD" }) {
		TemporaryDir temp;
		temp.write(name, "found");
		DirAccessRef dir = DirAccess::open(temp.path());
		dir->list_dir_begin();
		String found;
		// Skips "." and "..". This works because none of the names under test begins with a dot.
		while ((found = dir->get_next()).begins_with(".")) {
		}
		EXPECT_TRUE(dir->file_exists(found));
		EXPECT_EQ(dir->rename(found, "plain"), OK);
		EXPECT_EQ(temp.read("plain"), "found");
	}
}

TEST(DirAccess, StaysInsideItsRoot) {
	TemporaryDir temp;
	temp.write("user/file", "");
	// "user2" begins with the name of the root, so a check that only compares the starts of paths
	// would let it through.
	temp.write("user2/file", "");
	HeadlessOS::get()->user_data_dir = temp.path("user");
	DirAccessRef dir = DirAccess::open("user://");
	ASSERT_TRUE(dir);
	EXPECT_EQ(dir->get_current_dir(), "user://");
	EXPECT_EQ(dir->change_dir(".."), ERR_INVALID_PARAMETER);
	EXPECT_EQ(dir->change_dir("../user2"), ERR_INVALID_PARAMETER);
	EXPECT_EQ(dir->make_dir_recursive("user://a/b"), OK);
	EXPECT_EQ(dir->change_dir("a/b"), OK);
	EXPECT_EQ(dir->get_current_dir(), "user://a/b");
	// Two steps up from a/b end exactly at the root, which is still allowed.
	EXPECT_EQ(dir->change_dir("../.."), OK);
	EXPECT_TRUE(FileAccess::exists("user://file"));
	HeadlessOS::get()->user_data_dir = ".";
}

TEST(DirAccess, CopiesAndErasesTrees) {
	TemporaryDir temp;
	temp.write("from/a", "a");
	temp.write("from/sub/b", std::string(100000, 'b'));
	temp.write("kept/c", "c");
	DirAccessRef dir = DirAccess::open(temp.path());
	EXPECT_EQ(dir->copy_dir("from", temp.path("to/new")), OK);
	EXPECT_EQ(dir->get_current_dir(), temp.path());
	EXPECT_EQ(temp.read("to/new/sub/b"), temp.read("from/sub/b"));
	// Copying a file onto itself must not empty it before it is read.
	EXPECT_EQ(dir->copy(temp.path("from/a"), temp.path("from/a")), OK);
	EXPECT_EQ(temp.read("from/a"), "a");

	// What a link leads to is not ours to erase.
	std::filesystem::create_directory_symlink(temp.native("kept"), temp.native("to/link"));
	EXPECT_EQ(dir->change_dir("to"), OK);
	EXPECT_EQ(dir->erase_tree_contents(), OK);
	EXPECT_EQ(temp.list("to"), "");
	EXPECT_EQ(temp.read("kept/c"), "c");

	Reports reports;
	EXPECT_EQ(dir->copy_dir(temp.path("missing"), temp.path("x")), ERR_FILE_NOT_FOUND);
	EXPECT_NE(reports.take(), "");
	// A copy into its own source would keep finding new files to copy. It is refused before
	// anything is made.
	EXPECT_EQ(dir->copy_dir(temp.path("from"), temp.path("from/sub/copy")), ERR_INVALID_PARAMETER);
	EXPECT_EQ(temp.list("from/sub"), "b");
}
