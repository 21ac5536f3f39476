#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/file_access_pack.h"
#include "core/object/core_string_names.h"
#include "tests/full_disk.h"
#include "tests/make_pack.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

// Each test has a store of its own, in a directory of its own.
class Settings : public testing::Test {
protected:
	TemporaryDir dir;
	Reports reports;
	// Follows start_again(), which deletes the object this points to.
	ProjectSettings *settings = ProjectSettings::get_singleton();

	Settings() { start_again(); }
	// Leaves a fresh store to whatever runs next. The folder is still there, as members go after
	// this body.
	~Settings() override { start_again(); }
	Error load() { return settings->setup(dir.path(), ""); }
	void start_again() {
		// The old store goes first, since both act as the one singleton.
		memdelete(settings);
		settings = memnew(ProjectSettings);
	}
};

// What a saved text file begins with. Whole files are compared with it, so each blank and line
// break counts.
static const std::string HEADER = "; Engine configuration file.\n"
								  "; It's best edited using the editor UI and not directly,\n"
								  "; since the parameters that go here are not all obvious.\n"
								  ";\n"
								  "; Format:\n"
								  ";   [section] ; section goes between []\n"
								  ";   param=value ; assign values to parameters\n"
								  "\n"
								  "config_version=4\n"
								  "hvk_version=\"3.3.0\"\n";

TEST_F(Settings, TheEnginesSettingsComeFirst) {
	EXPECT_EQ(settings->get_order("application/config/name"), 0);
	EXPECT_EQ(settings->get_order("display/window/stereo/hmd_resolution"), 32);
	EXPECT_EQ(settings->get_order("android/modules"), 39);
	settings->set_setting("my/own", 1);
	// A setting that nobody has defined sorts behind the defined ones, from 65536 on.
	EXPECT_GE(settings->get_order("my/own"), 65536);
	// Defining it keeps the value 1 and only records 5 as its default. The setting also moves up
	// to 40, right behind the engine's last, 39.
	EXPECT_EQ(int(global_def("my/own", 5)), 1);
	EXPECT_EQ(settings->get_order("my/own"), 40);
	EXPECT_TRUE(settings->property_can_revert("my/own"));
	EXPECT_EQ(settings->property_get_revert("my/own"), Variant(5));
	EXPECT_EQ(reports.take(), "");

	List<PropertyInfo> list;
	settings->get_property_list(&list);
	std::string names;
	for (const PropertyInfo &info : list) {
		names += std::string(info.name.utf8().get_data()) + " ";
	}
	// Some settings are kept out of the list.
	EXPECT_EQ(names.find("disable_stdout"), std::string::npos);
	EXPECT_LT(names.find("android/modules"), names.find("my/own"));
}

TEST_F(Settings, FeatureTagsAnswerForTheirBase) {
	settings->set_setting("a/b.debug", "tagged");
	// Only the tagged name is stored: has_setting() looks for the exact name, whereas
	// get_setting() also tries the tags.
	EXPECT_FALSE(settings->has_setting("a/b"));
	EXPECT_EQ(settings->get_setting("a/b"), Variant("tagged"));
	EXPECT_EQ(global_def("a/b", "plain"), Variant("tagged"));
	settings->set_setting("_custom_features", "kiosk");
	// One tag that holds is enough, so "kiosk" makes up for "unknown".
	settings->set_setting("a/c.unknown.kiosk", 3);
	settings->set_setting("a/d.unknown", 4);
	EXPECT_EQ(settings->get_setting("a/c"), Variant(3));
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(settings->get_setting("a/d"), Variant());
	EXPECT_NE(reports.take().find("Property not found: a/d"), std::string::npos);
	// Setting a null Variant removes the setting, which is why ordering it fails next.
	settings->set_setting("a/d.unknown", Variant());
	settings->set_order("a/d.unknown", 1);
	EXPECT_NE(reports.take().find("Request for nonexistent project setting: a/d.unknown."), std::string::npos);

	// What holds here must not become what holds everywhere.
	settings->set_setting("a/b", "mine");
	EXPECT_EQ(settings->save_custom(dir.path("a.quenra")), OK);
	// The file gets the value of a/b itself, not the "tagged" that a/b.debug puts in its place on
	// this machine.
	EXPECT_NE(dir.read("a.quenra").find("b=\"mine\"\n"), std::string::npos) << dir.read("a.quenra");
}

TEST_F(Settings, PathsOfTheProject) {
	dir.write("proj/project.quenra", "config_version=4\n");
	dir.write("proj/sub/a.png", "");
	dir.write("proj_data/x.png", "");
	// Before setup() no project folder is known, so the path comes back unchanged.
	EXPECT_EQ(settings->localize_path("/anywhere"), "/anywhere");
	ASSERT_EQ(settings->setup(dir.path("proj"), ""), OK);
	// A folder that exists gets a final slash, and a file need not exist. proj_data begins with
	// the same letters as proj but lies beside it, so a match has to end at a separator.
	const struct {
		String path;
		String local;
	} cases[] = {
		{ dir.path("proj"), "res://" },
		{ dir.path("proj/sub"), "res://sub/" },
		{ dir.path("proj/sub/../sub/a.png"), "res://sub/a.png" },
		{ dir.path("proj/new/b.png"), "res://new/b.png" },
		{ dir.path("proj_data/x.png"), dir.path("proj_data/x.png") },
		{ "/other/x.png", "/other/x.png" },
		{ "a.png", "res://a.png" },
		{ "res://a/../b", "res://b" },
	};
	for (const auto &test : cases) {
		EXPECT_EQ(settings->localize_path(test.path), test.local) << test.path.utf8().get_data();
	}
	EXPECT_EQ(settings->globalize_path("res://sub/a.png"), dir.path("proj/sub/a.png"));
}

TEST_F(Settings, TheTextFormIsWhatPeopleKnow) {
	dir.write("project.quenra", "config_version=4\n");
	ASSERT_EQ(load(), OK);
	EXPECT_EQ(settings->save(), OK);
	// Settings that still have their defaults are not written.
	EXPECT_EQ(dir.read("project.quenra"), HEADER + "\n");

	settings->set_setting("application/config/name", "My \"Game\"");
	settings->set_setting("display/window/size/width", 800);
	settings->set_setting("lonely", true);
	// The blanks and the "=" in this name would break the line, so the file has it in quotes.
	settings->set_setting("display/odd = key", 0.5);
	// Features lose blanks, quotes and line breaks, so the first becomes "vr". The setting without
	// a section must come before the first header, or it would be read as part of that section.
	EXPECT_EQ(settings->save_custom(dir.path("a.quenra"), ProjectSettings::CustomMap(), { " v\"r\n", "kiosk" }), OK);
	EXPECT_EQ(dir.read("a.quenra"),
			HEADER +
					"custom_features=\"vr,kiosk\"\n\n"
					"lonely=true\n\n"
					"[application]\n\nconfig/name=\"My \\\"Game\\\"\"\n\n"
					"[display]\n\nwindow/size/width=800\n\"odd = key\"=0.5\n");
}

TEST_F(Settings, BothFormsBringEverythingBack) {
	Dictionary dictionary;
	dictionary["key"] = Vector2(1, -2);
	// The number needs more than 32 bits, and the first text has a line break, quotes and a letter
	// outside ASCII.
	const std::map<std::string, Variant> values = {
		{ "a/text", u"line\nand \"quotes\" é" },
		{ "a/b/number", int64_t(1) << 40 },
		{ "b/odd = key", Variant(0.25) },
		// Hidden from lists.
		{ "application/config/use_custom_user_dir", true },
		{ "lonely", dictionary },
	};
	for (const char *file : { "project.quenra", "project.binary" }) {
		for (const auto &[name, value] : values) {
			settings->set_setting(name.c_str(), value);
		}
		ASSERT_EQ(settings->save_custom(dir.path(file)), OK);
		start_again();
		ASSERT_EQ(load(), OK) << file;
		for (const auto &[name, value] : values) {
			const Variant read = settings->get_setting(name.c_str());
			// The text alone could match for values of different types.
			EXPECT_EQ(read.get_type(), value.get_type()) << name;
			EXPECT_EQ(String(read), String(value)) << name;
		}
		// Otherwise the next round could load this form instead of its own.
		std::filesystem::remove(dir.native(file));
		start_again();
	}
	EXPECT_EQ(reports.take(), "");
}

TEST_F(Settings, OverridesAreReadAfterTheProject) {
	dir.write("project.quenra",
			"config_version=4\n[a]\nx=1\ny=1\nz=1\n[application]\nconfig/project_settings_override=\"" + dir.native("more.cfg") + "\"\n");
	dir.write("override.cfg", "[a]\ny=2\nz=2\n");
	dir.write("more.cfg", "[a]\nz=3\n");
	dir.write("sub/file", "");
	// The project lies one folder up, and only the third argument makes setup() look there.
	ASSERT_EQ(settings->setup(dir.path("sub"), ""), ERR_FILE_NOT_FOUND);
	start_again();
	ASSERT_EQ(settings->setup(dir.path("sub"), "", true), OK);
	EXPECT_EQ(settings->get_project_dir(), dir.path());
	// Each file overrides the one before: x stays 1 from the project, y is 2 from override.cfg,
	// and z goes from 1 over 2 to 3 in more.cfg, which gives 123.
	EXPECT_EQ(int(settings->get_setting("a/x")) * 100 + int(settings->get_setting("a/y")) * 10 + int(settings->get_setting("a/z")), 123);
}

TEST_F(Settings, AProjectRunsFromAPack) {
	PackedData packs;
	dir.write("game.pck", make_pack({ { "res://project.quenra", "config_version=4\n[a]\nx=1\ny=1\n" }, { "res://sub/a.txt", "a" } }));
	dir.write("override.cfg", "[a]\ny=2\n");
	EXPECT_EQ(settings->setup("", dir.path("missing.pck")), ERR_CANT_OPEN);
	EXPECT_NE(reports.take(), "");
	const DirAccess::CreateFunc create_func = DirAccess::get_create_func(DirAccess::ACCESS_RESOURCES);
	EXPECT_EQ(settings->setup("", dir.path("game.pck")), OK);
	EXPECT_TRUE(settings->is_from_pack());
	EXPECT_EQ(settings->get_project_dir(), "");
	// x comes from the pack, y from the override.cfg that lies beside it on disk.
	EXPECT_EQ(int(settings->get_setting("a/x")) * 10 + int(settings->get_setting("a/y")), 12);
	EXPECT_TRUE(DirAccess::exists("res://sub"));
	DirAccess::set_create_func(DirAccess::ACCESS_RESOURCES, create_func);
}

TEST_F(Settings, APackLiesOverTheProjectsFolder) {
	PackedData packs;
	dir.write("project.quenra", "config_version=4\n");
	dir.write("both/disk.txt", "");
	dir.write("both/same.txt", "");
	dir.write("disk/a.txt", "");
	// One file is only in the pack, one is also on disk, and one is in a folder the disk lacks.
	dir.write("more/more.pck", make_pack({ { "res://both/pack.txt", "" }, { "res://both/same.txt", "" }, { "res://pack/b.txt", "" } }));
	const DirAccess::CreateFunc create_func = DirAccess::get_create_func(DirAccess::ACCESS_RESOURCES);
	ASSERT_EQ(settings->setup(dir.path(), ""), OK);
	ASSERT_TRUE(settings->load_resource_pack("res://more/more.pck"));
	const auto list = [](const char *p_dir) {
		const DirAccessRef opened(DirAccess::open(p_dir));
		std::set<std::string> names;
		opened->list_dir_begin();
		for (String name = opened->get_next(); !name.empty(); name = opened->get_next()) {
			if (!name.begins_with(".")) {
				// The set sorts the names, as folders list them in no fixed order. insert() fails
				// for a name listed twice, which would happen to same.txt if disk and pack were
				// merely joined.
				EXPECT_TRUE(names.insert((name + (opened->current_is_dir() ? "/" : "")).utf8().get_data()).second);
			}
		}
		std::string text;
		for (const std::string &name : names) {
			text += name + " ";
		}
		return text;
	};
	EXPECT_EQ(list("res://"), "both/ disk/ more/ pack/ project.quenra ");
	EXPECT_EQ(list("res://both"), "disk.txt pack.txt same.txt ");
	EXPECT_EQ(list("res://pack"), "b.txt ");
	{
		const DirAccessRef opened(DirAccess::open("res://both"));
		// From a folder that both have to one that only the pack has.
		EXPECT_EQ(opened->change_dir("../pack"), OK);
		EXPECT_EQ(opened->get_current_dir(), "res://pack");
		EXPECT_EQ(opened->change_dir(".."), OK);
		EXPECT_EQ(opened->change_dir(".."), ERR_INVALID_PARAMETER);
		EXPECT_EQ(opened->make_dir("new"), OK);
		EXPECT_EQ(opened->rename("both/disk.txt", "new/moved.txt"), OK);
		// Changes reach the disk only; a file in the pack can't be removed.
		EXPECT_EQ(opened->remove("pack/b.txt"), FAILED);
	}
	EXPECT_EQ(dir.list("new"), "moved.txt");
	DirAccess::set_create_func(DirAccess::ACCESS_RESOURCES, create_func);
}

// What looks like a comment, a header or a literal, and blanks, quotes and letters of all kinds.
TEST_F(Settings, NamesMayHaveAnyCharacters) {
	// The fixed seed gives the same names in each run, so a failure can be repeated.
	std::mt19937 random(1);
	static constexpr char16_t CHARACTERS[] = u"ab]][;;=\"\"\\ \t\n\r/.'#u\u00e9\u4e2d\u0007";
	for (int round = 0; round < 10; ++round) {
		std::map<std::string, int> expected;
		for (int i = 0; i < 300; ++i) {
			String name;
			for (int length = 1 + random() % 8; length > 0; --length) {
				// The last element of the array is the terminating null, which is left out.
				name += CHARACTERS[random() % (std::size(CHARACTERS) - 1)];
			}
			// A "." begins the feature that a setting is for.
			name = name.replace(".", "a");
			settings->set_setting(name, i);
			// A name may come up twice. The store and this map then both keep the later number.
			expected[name.utf8().get_data()] = i;
		}
		ASSERT_EQ(settings->save_custom(dir.path("project.quenra")), OK);
		start_again();
		ASSERT_EQ(load(), OK);
		for (const auto &[name, value] : expected) {
			ASSERT_EQ(settings->get_setting(String::utf8(name.c_str())), Variant(value)) << name << "\n" << dir.read("project.quenra");
		}
		start_again();
	}
}

// Version 3 kept an action as a bare list of events. Loading turns it into a dictionary with that
// list and a deadzone of 0.5.
TEST_F(Settings, OldInputActionsAreUpgraded) {
	dir.write("project.quenra", "config_version=3\n[input]\njump=[ 1 ]\n");
	ASSERT_EQ(load(), OK);
	Dictionary action = settings->get_setting("input/jump");
	EXPECT_EQ(action["deadzone"], Variant(0.5));
	EXPECT_EQ(Array(action["events"]).size(), 1);

	// Nobody has changed it.
	EXPECT_EQ(settings->save_custom(dir.path("override.cfg")), OK);
	EXPECT_EQ(dir.read("override.cfg"), HEADER + "\n");
	// The Array shares its elements with the stored setting, so this changes the setting without a
	// call to set_setting(). Saving has to notice it by the content.
	Array(action["events"]).push_back(2);
	EXPECT_EQ(settings->save_custom(dir.path("override.cfg")), OK);
	EXPECT_NE(dir.read("override.cfg").find("jump="), std::string::npos);
}

TEST_F(Settings, ADamagedOrNewerFileSaysSo) {
	const struct {
		const char *file;
		// Binary contents are given with their length, because a plain literal would end at its
		// first zero byte.
		std::string content;
		Error error;
		const char *report;
	} cases[] = {
		{ "project.quenra", "config_version=5\n", ERR_FILE_CANT_OPEN,
				"(5) is from a more recent and incompatible version of the engine. Expected config version: 4." },
		{ "project.quenra", "config_version=4\n[a]\nb=\"1\"\nc=Vector2( 1,\n", ERR_PARSE_ERROR,
				"at line 5: Expected float in constructor File might be corrupted." },
		{ "project.binary", "ECFX", ERR_FILE_NOT_FOUND, "Corrupted header in binary project.binary (not ECFG)." },
		{ "project.binary", std::string("ECFG\xFF\xFF\xFF\xFF\x05\0\0\0ab", 14), ERR_FILE_NOT_FOUND, "ends too early." },
		{ "project.binary", std::string("ECFG\1\0\0\0\1\0\0\0a\xFF\xFF\xFF\x7F", 17), ERR_FILE_NOT_FOUND, "ends too early." },
	};
	for (const auto &test : cases) {
		dir.write(test.file, test.content);
		EXPECT_EQ(load(), test.error);
		// The error code is the same for the binary cases, so only the report tells one kind of
		// damage from another.
		EXPECT_NE(reports.take().find(test.report), std::string::npos) << test.report;
		std::filesystem::remove(dir.native(test.file));
	}
}

TEST_F(Settings, AFailedSaveKeepsTheOldFile) {
	dir.write("project.quenra", "config_version=4\n[a]\nb=1\n");
	ASSERT_EQ(load(), OK);
	const std::string old = dir.read("project.quenra");
	{
		const Silence silence;
		// Lasts only for this block, so the disk works again for what follows.
		const FullDisk full(10);
		EXPECT_NE(settings->save(), OK);
	}
	// A save that fails midway must not have touched the file that was there.
	EXPECT_EQ(dir.read("project.quenra"), old);
	EXPECT_EQ(settings->save_custom(""), ERR_INVALID_PARAMETER);
	// The extension decides which form is written, and this one stands for neither.
	EXPECT_EQ(settings->save_custom("settings.txt"), ERR_FILE_UNRECOGNIZED);
}
