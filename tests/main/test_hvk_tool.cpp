/*
 * Runs the project converter behind "--t2q" and compares what it prints and what it leaves on the
 * disk. Each test writes a small project whose files refer to one another, hands the tool its
 * arguments as a command line would, and then reads names and contents. One test converts into a
 * new directory; the other covers refusals, names that are taken and scenes that can't be loaded.
 */
#include "core/resources/resource_loader.h"
#include "main/hvk_tool.h"
#include "scene/scenes/resource_format_text.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// The text loader is registered for as long as the project lives, as the converter has to load
// scenes and resources before it can save them in binary form.
struct Project {
	const TemporaryDir dir;
	const Ref<ResourceFormatLoaderText> loader{ memnew(ResourceFormatLoaderText) };

	~Project() { ResourceLoader::remove_resource_format_loader(loader); }
	Project() {
		ResourceLoader::add_resource_format_loader(loader, true);
		dir.write("old/project.tarvo", "config_version=4\n\n[application]\n\nrun/main_scene=\"res://room.tscn\"\n");
		dir.write("old/sub/.zbignore", "");
		// dim.tres exists and other.tres doesn't, so only the first reference may change.
		dir.write("old/sub/lamp.zb", "var dim = load('res://dim.tres')\nvar other = \"res://other.tres\"\n");
		dir.write("old/sub/LOUD.TRES", "");
		dir.write("old/.git/notes.res", "");
		dir.write("old/dim.tres", "[zb_resource type=\"Resource\" format=2]\n\n[resource]\nresource_name = \"dim\"\n");
		dir.write("old/room.tscn",
				"[zb_scene format=2]\n\n[ext_resource path=\"res://sub/lamp.zb\" type=\"Script\" id=1]\n"
				"[ext_resource path=\"res://dim.tres\" type=\"Resource\" id=2]\n\n[node name=\"Room\" type=\"Node\"]\n");
	}

	// What was printed, and the answer.
	std::string run(std::vector<std::string> p_arguments) const {
		// The pointers lead into p_arguments, a copy of this call's own, which outlives the run.
		std::vector<char *> arguments;
		for (std::string &argument : p_arguments) {
			arguments.push_back(argument.data());
		}
		testing::internal::CaptureStdout();
		testing::internal::CaptureStderr();
		const bool is_done = run_hvk_tool(parse_hvk_tool_options(int(arguments.size()), arguments.data()));
		fflush(stdout);
		fflush(stderr);
		// Text from stdout comes before that from stderr, whichever was printed first.
		return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr() + (is_done ? "done" : "failed");
	}
};

bool has(const std::string &p_text, const char *p_part) { return p_text.find(p_part) != std::string::npos; }

}

TEST(HvkTool, ConvertsACopyOfAProject) {
	const Project project;
	const std::string said = project.run({ "--t2q", project.dir.native("old"), project.dir.native("new") });
	// The five are project.tarvo, .zbignore, lamp.zb, dim.tres and room.tscn. LOUD.TRES, in
	// capitals, and the file below .git don't count.
	EXPECT_TRUE(has(said, "Done, 5 files found for renaming.\n")) << said;
	EXPECT_TRUE(has(said, "Done, totally 5 places renamed.\n"));
	EXPECT_TRUE(has(said, "res://sub/lamp.zb -> res://sub/lamp.qs\n"));
	// These are references: the main scene, the one in lamp.zb and the two in room.tscn.
	EXPECT_TRUE(has(said, "Done, totally 4 places renamed.\ndone"));
	EXPECT_EQ(project.dir.list("old"), ".git dim.tres project.tarvo room.tscn sub");
	EXPECT_EQ(project.dir.list("new"), ".git dim.tresource project.quenra room.tscene sub");
	EXPECT_EQ(project.dir.list("new/sub"), ".qnrignore LOUD.TRES lamp.qs");
	EXPECT_TRUE(has(project.dir.read("new/project.quenra"), "main_scene=\"res://room.tscene\"\n"));
	EXPECT_EQ(project.dir.read("new/sub/lamp.qs"), "var dim = load('res://dim.tresource')\nvar other = \"res://other.tres\"\n");
	const std::string room = project.dir.read("new/room.tscene");
	EXPECT_TRUE(room.starts_with("RSRC") && has(room, "res://dim.tresource") && !has(room, "res://dim.tres\n"));
}

TEST(HvkTool, SaysWhatFailed) {
	const Project project;
	const std::string old = project.dir.native("old");
	EXPECT_EQ(project.run({}), "No tool has run.\nfailed");
	EXPECT_EQ(project.run({ "--t2q" }), "No tool has run.\nfailed");
	EXPECT_EQ(project.run({ "--t2q", old + "/none" }), "Cannot go into dir '" + old + "/none'\nfailed");
	// The target lies inside the source, so the copy would have to contain itself.
	EXPECT_TRUE(has(project.run({ "--t2q", old, old + "/copy" }), "Cannot copy dir from"));

	// What is there already stays, and so does a scene that can't be read.
	project.dir.write("old/sub/lamp.qs", "mine");
	// Without a node there is no scene to load, so this file must keep its old name.
	project.dir.write("old/room.tscn", "[zb_scene format=2]\n");
	// A lone 0xE9 isn't UTF-8. The file gets its new name, but its bytes stay, and with them the
	// old reference.
	project.dir.write("old/latin.zb", "# caf\xe9\nload(\"res://dim.tres\")\n");
	project.dir.write("old/hall.tscn",
			"[zb_scene format=2]\n\n[ext_resource path=\"res://room.tscn\" type=\"PackedScene\" id=1]\n"
			"[ext_resource path=\"res://dim.tres\" type=\"Resource\" id=2]\n\n[node name=\"Hall\" type=\"Node\"]\n");
	// Five of the seven files get new names; lamp.zb and room.tscn stay. Hence hall.tscene must
	// still refer to room.tscn, but to the new name of dim.tres.
	const std::string said = project.run({ "--t2q", old });
	EXPECT_TRUE(has(said, "Done, totally 5 places renamed.\n")) << said;
	EXPECT_TRUE(has(said, "failed"));
	EXPECT_EQ(project.dir.read("old/sub/lamp.qs"), "mine");
	EXPECT_EQ(project.dir.read("old/latin.qs"), "# caf\xe9\nload(\"res://dim.tres\")\n");
	EXPECT_EQ(project.dir.list("old/sub"), ".qnrignore LOUD.TRES lamp.qs lamp.zb");
	EXPECT_EQ(project.dir.list("old"), ".git dim.tresource hall.tscene latin.qs project.quenra room.tscn sub");
	const std::string hall = project.dir.read("old/hall.tscene");
	EXPECT_TRUE(has(hall, "res://room.tscn") && has(hall, "res://dim.tresource"));
}
