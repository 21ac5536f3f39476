/*
 * Checks how text scenes and resources are converted to the binary form, using files in a
 * temporary directory. The first test converts a scene, lists its dependencies, then loads and
 * instances it to compare properties, group, metadata and connection with the text. The second
 * feeds in damaged texts and expects an error, a matching report and no file besides the source.
 * Both tests convert through one helper with fixed file names, so a directory listing tells
 * whether a result was left behind.
 */
#include "core/resources/resource_loader.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/tree/node.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

Error convert(const TemporaryDir &p_dir, const std::string &p_text) {
	p_dir.write("old", p_text);
	return ResourceFormatLoaderText::convert_file_to_binary(p_dir.path("old"), p_dir.path("new.tscene"));
}

std::string get_dependencies(const String &p_path) {
	List<String> paths;
	ResourceLoader::get_dependencies(p_path, &paths, true);
	std::string text;
	for (const String &path : paths) {
		text += path.utf8().get_data() + std::string(" ");
	}
	return text;
}

}

TEST(TextToBinary, KeepsScenesAndTheirReferences) {
	const TemporaryDir dir;
	// Nothing that it refers to exists.
	ASSERT_EQ(convert(dir, R"([zb_scene load_steps=4 format=2]

[ext_resource path="res://glass.tres" type="Texture" id=9]
[ext_resource path="shade.tres" type="Resource" id=2]

[sub_resource type="Resource" id=3]
resource_name = "wire"
 = 3

[node name="Lamp" type="Node" groups=["lights"]]
process_priority = 4

[node name="Bulb" type="Timer" parent="."]
wait_time = 2.5
__meta__ = { "wire": SubResource( 3 ), "path": NodePath("../a:b"), "numbers": [ 1, 5000000000, 0.1 ] }

[connection signal="timeout" from="Bulb" to="." method="queue_free"]
)"),
			OK);
	EXPECT_EQ(dir.list(), "new.tscene old");
	// The order is that of the text, not of the ids: 9 comes before 2.
	EXPECT_EQ(get_dependencies(dir.path("new.tscene")), "res://glass.tres::Texture shade.tres::Resource ");

	const Silence silence;
	// The missing external resources must not keep the scene itself from loading.
	const Ref<PackedScene> scene = ResourceLoader::load(dir.path("new.tscene"));
	ASSERT_TRUE(scene.is_valid());
	Node *lamp = scene->instance();
	Node *bulb = lamp->get_child(0);
	EXPECT_TRUE(lamp->is_in_group("lights"));
	EXPECT_EQ(lamp->get_process_priority(), 4);
	EXPECT_EQ(double(bulb->get("wait_time")), 2.5);
	EXPECT_EQ(Ref<Resource>(bulb->get_meta("wire"))->get_name(), "wire");
	EXPECT_EQ(NodePath(bulb->get_meta("path")), NodePath("../a:b"));
	// 5000000000 needs more than 32 bits, so this fails if integers are narrowed on the way.
	EXPECT_EQ(Array(bulb->get_meta("numbers"))[1], Variant(int64_t(5000000000)));
	EXPECT_TRUE(bulb->is_connected("timeout", lamp, "queue_free"));
	// Deleting the root takes the child with it.
	memdelete(lamp);
}

TEST(TextToBinary, LeavesNothingOfWhatIsDamaged) {
	const TemporaryDir dir;
	const Silence silence;
	Reports reports;
	const struct {
		const char *text;
		const char *report;
	} CASES[] = {
		{ "", "The file is empty" },
		{ "[zb_scene format=2]\n[sub_resource type=\"Resource\" id=1]\n", "Unexpected end of file" },
		{ "[zb_scene format=2]\n[resource]\n", "Unexpected tag: resource" },
		{ "[zb_resource type=\"Resource\" format=2]\n[node name=\"a\"]\n", "Unexpected tag: node" },
		{ "[zb_resource type=\"Resource\" format=2]\n[resource]\n[sub_resource type=\"Resource\" id=1]\n", "Extra tag found" },
		{ "[zb_resource type=\"Resource\" format=2]\n[ext_resource path=\"a\" id=1]\n", "Missing 'type' in external resource tag" },
		{ "[zb_resource type=\"Resource\" format=2]\n[resource]\na = ExtResource( 1 )\n", "Can't load cached ext-resource #1" },
	};
	for (const auto &c : CASES) {
		EXPECT_NE(convert(dir, c.text), OK) << c.text;
		// What follows << is evaluated only on failure, so take() normally doesn't run here.
		EXPECT_TRUE(reports.has(c.report)) << c.report << ": " << reports.take();
		EXPECT_EQ(dir.list(), "old");
	}
	// A resource may refer to what comes nowhere.
	EXPECT_EQ(convert(dir, "[zb_resource type=\"Resource\" format=2]\n[resource]\na = SubResource( 7 )\n"), OK);
}
