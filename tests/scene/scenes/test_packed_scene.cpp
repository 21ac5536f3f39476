/*
 * Checks that a tree of nodes survives being packed, instanced, saved and loaded, and that damaged
 * input is refused without leaking nodes. Two small classes, a resource and a node, each carry one
 * property that takes any value, so every kind of content can travel through the formats. One
 * helper builds a sample tree, another turns a tree into text, and the tests compare that text
 * with a constant after each round trip. Refusals are recognized by the reports they leave and by
 * the count of orphan nodes, which has to return to its earlier value.
 */
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/tree/instance_placeholder.h"
#include "scene/tree/node.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// A resource that holds any value, even other resources or itself, and counts how often it was set
// up for a scene.
class Sticker : public Resource {
	OBJECT_CLASS(Sticker, Resource);

	Variant payload;
	int setups = 0;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_payload", "payload" }, &Sticker::set_payload);
		ClassDB::bind_method({ "get_payload" }, &Sticker::get_payload);
		// NIL together with PROPERTY_USAGE_ANY_TYPE lets the property take values of every type;
		// the default usage has it saved.
		BIND_PROPERTY(PropertyInfo(Variant::NIL, "payload", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE),
				"set_payload", "get_payload");
	}

public:
	void set_payload(const Variant &p_payload) { payload = p_payload; }
	Variant get_payload() const { return payload; }
	void setup_local_to_scene() override { ++setups; }
	int get_setups() const { return setups; }
};

// The node counterpart of Sticker. Its content starts as Null, and a Null that changes nothing
// isn't written to a file.
class Box : public Node {
	OBJECT_CLASS(Box, Node);

	Variant content;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_content", "content" }, &Box::set_content);
		ClassDB::bind_method({ "get_content" }, &Box::get_content);
		BIND_PROPERTY(PropertyInfo(Variant::NIL, "content", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE),
				"set_content", "get_content");
	}

public:
	void set_content(const Variant &p_content) { content = p_content; }
	Variant get_content() const { return content; }
};

struct TestTypes : public testing::Environment {
	void SetUp() override {
		ClassDB::register_class<Sticker>();
		ClassDB::register_class<Box>();
	}
};
// Environments are set up in the order they were added. The one in scene_types.h is added first,
// as its header is included above, so the scene's classes are registered before these two derive
// from them.
testing::Environment *const test_types = testing::AddGlobalTestEnvironment(new TestTypes);

// Owns a tree that is outside any SceneTree and frees it at the end of the scope, also when an
// ASSERT leaves the test early. Copying is forbidden, since two owners would free the same root
// twice.
struct Tree {
	Node *root;

	explicit Tree(Node *p_root) : root(p_root) {}
	~Tree() { memdelete(root); }
	Tree(const Tree &) = delete;
	Node *operator->() const { return root; }
};

Box *add(Node *p_parent, const char *p_name, const Variant &p_content, Node *p_owner) {
	Box *box = memnew(Box);
	box->set_name(p_name);
	box->set_content(p_content);
	p_parent->add_child(box);
	// Comes after add_child, because an owner has to be an ancestor of the node. Without an owner
	// the box is left out when the tree is packed.
	box->set_owner(p_owner);
	return box;
}

// Everything that a scene keeps of a tree, a line for each node.
std::string describe(const Node *p_root, const Node *p_node = nullptr) {
	// Callers leave p_node out to start at the root; the recursion passes each child with the same
	// root, so all paths stay relative to it.
	const Node *node = p_node ? p_node : p_root;
	std::string text = (String(node == p_root ? NodePath(".") : p_root->get_path_to(node)) + " " + node->get_class()).utf8().get_data();
	if (const Box *box = Object::cast_to<Box>(node)) {
		// Null when the content is no Sticker, and then the content itself is shown. The prefix
		// tells a Sticker holding a text from the bare text.
		const Ref<Sticker> sticker = box->get_content();
		const Variant shown = sticker.is_valid() ? sticker->get_payload() : box->get_content();
		text += std::string(sticker.is_valid() ? " sticker " : " ") + String(shown).utf8().get_data();
	}
	// The set sorts the names, so the text doesn't depend on the order in which groups were
	// joined.
	std::set<std::string> groups;
	List<Node::GroupInfo> infos;
	node->get_groups(&infos);
	for (const Node::GroupInfo &group : infos) {
		groups.insert(String(group.name).utf8().get_data());
	}
	for (const std::string &group : groups) {
		text += " #" + group;
	}
	if (node->get_owner()) {
		text += std::string(" of ") + String(p_root->get_path_to(node->get_owner())).utf8().get_data();
	}
	List<Object::Connection> connections;
	node->get_all_signal_connections(&connections);
	for (const Object::Connection &c : connections) {
		// Reads as signal->target:method/flags/number of binds. A one-shot persistent connection
		// with two binds ends in /6/2, a merely persistent one without binds in /2/0.
		text += (" " + c.signal + "->" + String(p_root->get_path_to(Object::cast_to<Node>(c.target))) + ":" + c.method + "/" +
				itos(c.flags) + "/" + itos(c.binds.size()))
						.utf8()
						.get_data();
	}
	text += "\n";
	for (int i = 0; i < node->get_child_count(); ++i) {
		text += describe(p_root, node->get_child(i));
	}
	return text;
}

Ref<PackedScene> pack(Node *p_root) {
	Ref<PackedScene> scene;
	// Ref::instance makes the empty PackedScene object; scene->instance(), used by the tests,
	// builds a new tree of nodes from it.
	scene.instance();
	EXPECT_EQ(scene->pack(p_root), OK);
	return scene;
}

// A little of everything.
Node *make_room() {
	Box *room = memnew(Box);
	// The quote here, and the quotes and line break in the payload below, have to be escaped or
	// kept by the text format.
	room->set_name("Bo's room");
	Ref<Sticker> sticker;
	sticker.instance();
	sticker->set_payload("on 'it'\nand ?");
	Node *table = add(room, "Table", sticker, room);
	add(table, "Lamp", Array{ 1, 2.5, "x" }, room);
	// Holds the same Sticker as Table, so that tests can see whether one shared resource stays
	// one.
	add(table, "Lamp2", sticker, room);
	add(room, "Visitor", "not saved", nullptr);
	table->add_to_group("wood", true);
	table->add_to_group("big", true);
	// Joined without the persistent flag, so this group must be missing after packing, just like
	// the Visitor without an owner and the last connection below, which lacks CONNECT_PERSIST.
	table->add_to_group("passing");
	table->connect("renamed", room, "queue_free", { 7, "seven" }, Object::CONNECT_PERSIST | Object::CONNECT_ONESHOT);
	room->connect("ready", table->get_child(0), "raise", {}, Object::CONNECT_PERSIST);
	room->connect("ready", table->get_child(1), "raise");
	return room;
}

// What describe gives for the room once it was packed. The payload contains a line break, so the
// two nodes with the Sticker take two lines each.
const char *const ROOM = ". Box Null ready->Table/Lamp:raise/2/0\n"
						 "Table Box sticker on 'it'\nand ? #big #wood of . renamed->.:queue_free/6/2\n"
						 "Table/Lamp Box [1, 2.5, x] of .\n"
						 "Table/Lamp2 Box sticker on 'it'\nand ? of .\n";

}

TEST(PackedScene, KeepsTheTreeThroughEveryForm) {
	const TemporaryDir dir;
	const Tree room(make_room());
	const Ref<PackedScene> scene = pack(room.root);
	// The temporary Tree lives until the end of the full expression, so the nodes are freed only
	// after describe has read them.
	EXPECT_EQ(describe(Tree(scene->instance()).root), ROOM);

	Ref<PackedScene> copy;
	copy.instance();
	// The whole state passes through one dictionary property, and a scene filled from it must
	// build the same tree.
	copy->set("_bundled", scene->get("_bundled"));
	EXPECT_EQ(describe(Tree(copy->instance()).root), ROOM);

	for (const char *name : { "room.tscn", "room.tscene", "room.scene" }) {
		ASSERT_EQ(ResourceSaver::save(dir.path(name), scene), OK) << name;
		const std::string first = dir.read(name);
		const Ref<PackedScene> loaded = ResourceLoader::load(dir.path(name));
		ASSERT_TRUE(loaded.is_valid()) << first;
		const Tree instance(loaded->instance());
		EXPECT_EQ(describe(instance.root), ROOM) << first;
		EXPECT_TRUE(instance->get_name() == "Bo's room" && instance->get_filename() == dir.path(name));
		// One resource stays one.
		EXPECT_TRUE(instance->get_node("Table")->get("content") == instance->get_node("Table/Lamp2")->get("content"));
		ASSERT_EQ(ResourceSaver::save(dir.path(name), loaded), OK);
		// Only the text form starts with a bracket. It has to come out byte for byte the same when
		// the loaded scene is saved again; for another form the tree check above is enough.
		if (first[0] == '[') {
			EXPECT_EQ(dir.read(name), first);
		}
	}
}

TEST(PackedScene, IsWrittenForPeople) {
	const TemporaryDir dir;
	const Tree room(make_room());
	ASSERT_EQ(ResourceSaver::save(dir.path("room.tscn"), pack(room.root)), OK);
	// The room itself has no content line because Null is the default. Flags are written for the
	// connection with 6 but not for the one with CONNECT_PERSIST alone.
	EXPECT_EQ(dir.read("room.tscn"), R"([zb_scene load_steps=2 format=2]

[sub_resource type="Sticker" id=1]
payload = "on 'it'
and ?"

[node name="Bo\'s room" type="Box"]

[node name="Table" type="Box" parent="." groups=[
"big",
"wood",
]]
content = SubResource( 1 )

[node name="Lamp" type="Box" parent="Table"]
content = [ 1, 2.5, "x" ]

[node name="Lamp2" type="Box" parent="Table"]
content = SubResource( 1 )

[connection signal="ready" from="." to="Table/Lamp" method="raise"]
[connection signal="renamed" from="Table" to="." method="queue_free" flags=6 binds= [ 7, "seven" ]]
)");
}

// What comes in front of the others doesn't renumber them.
TEST(PackedScene, ResourcesKeepTheirNumbers) {
	const TemporaryDir dir;
	const Ref<Sticker> album(memnew(Sticker)), old(memnew(Sticker)), added(memnew(Sticker));
	old->set_payload("old");
	added->set_payload("added");
	// The first save gives the old sticker number 1. When another comes in front of it, that one
	// gets 2 and the reference to the old one stays as it was, which keeps differences between
	// saved files small.
	album->set_payload(Array{ old });
	ASSERT_EQ(ResourceSaver::save(dir.path("album.tresource"), album), OK);
	album->set_payload(Array{ added, old });
	ASSERT_EQ(ResourceSaver::save(dir.path("album.tresource"), album), OK);
	const std::string text = dir.read("album.tresource");
	EXPECT_NE(text.find("payload = [ SubResource( 2 ), SubResource( 1 ) ]"), std::string::npos) << text;
	// The same once it was loaded.
	const Ref<Resource> loaded = ResourceLoader::load(dir.path("album.tresource"));
	ASSERT_EQ(ResourceSaver::save(dir.path("album.tresource"), loaded), OK);
	EXPECT_EQ(dir.read("album.tresource"), text);
}

TEST(PackedScene, InstancesShareNothingThatChanges) {
	const Tree room(make_room());
	const Ref<Sticker> sticker = room->get_node("Table")->get("content");
	sticker->set_local_to_scene(true);
	const Ref<PackedScene> scene = pack(room.root);
	const Tree a(scene->instance()), b(scene->instance());
	// An Array shares its storage when copied, so push_back reaches the Lamp of the first
	// instance. The other instance and the packed room must still have their three elements.
	Array list = a->get_node("Table/Lamp")->get("content");
	list.push_back("more");
	EXPECT_EQ(Array(b->get_node("Table/Lamp")->get("content")).size(), 3);
	EXPECT_EQ(Array(room->get_node("Table/Lamp")->get("content")).size(), 3);

	const Ref<Sticker> own = a->get_node("Table")->get("content");
	// Being local to the scene, the Sticker is copied once per instance: both nodes of one tree
	// share the copy, and a second tree has another. The setup therefore runs once, not once per
	// node.
	EXPECT_TRUE(own.is_valid() && !(own == sticker) && own == Ref<Sticker>(a->get_node("Table/Lamp2")->get("content")));
	EXPECT_FALSE(own == Ref<Sticker>(b->get_node("Table")->get("content")));
	EXPECT_EQ(own->get_setups(), 1);
	EXPECT_EQ(own->get_local_scene(), a.root);
}

// A node whose class is gone keeps its place, and so does what is below it.
TEST(ResourceFormatText, StandsInForUnknownClasses) {
	const TemporaryDir dir;
	dir.write("level.tscn",
			"[zb_scene format=2]\n[node name=\"R\" type=\"Node2D\"]\n[node name=\"Gun\" type=\"Gone\" parent=\".\"]\n"
			"[node name=\"Sight\" type=\"Gone\" parent=\"Gun\"]\n");
	const Ref<PackedScene> scene = ResourceLoader::load(dir.path("level.tscn"));
	const Silence silence;
	const Tree level(scene->instance());
	EXPECT_EQ(level->get_node("Gun")->get_class(), "Node2D");
	EXPECT_EQ(level->get_node("Gun/Sight")->get_class(), "Node2D");
}

TEST(PackedScene, InstancesAndChangesOtherScenes) {
	const TemporaryDir dir;
	{
		const Tree lamp(memnew(Box));
		lamp->set_name("Lamp");
		lamp->set("content", "lit");
		add(lamp.root, "Bulb", "dim", lamp.root);
		lamp->get_node("Bulb")->connect("ready", lamp.root, "get_name", Vector<Variant>(), Object::CONNECT_PERSIST);
		// Saved and loaded again below, because an instance is stored in another scene as a
		// reference to the path of its file.
		ASSERT_EQ(ResourceSaver::save(dir.path("it's a lamp.tscn"), pack(lamp.root)), OK);
	}
	const Ref<PackedScene> lamp = ResourceLoader::load(dir.path("it's a lamp.tscn"));
	ASSERT_TRUE(lamp.is_valid());
	{
		const Tree room(memnew(Node));
		room->set_name("Room");
		for (const char *name : { "Left", "Right", "Later" }) {
			Node *instance = lamp->instance();
			instance->set_name(name);
			room->add_child(instance);
			// Only the root of each instance belongs to the room; a Bulb stays owned by its own
			// Lamp.
			instance->set_owner(room.root);
		}
		// Changes below the root of an instance are kept only where it is editable. So the Left
		// Bulb stays bright, while the Right one falls back from lost to the dim of its own scene.
		room->set_editable_instance(room->get_node("Left"), true);
		room->get_node("Left/Bulb")->set("content", "bright");
		room->get_node("Right/Bulb")->set("content", "lost");
		// Null is the default of the class but differs from the lit of the instanced scene, so it
		// has to be stored as a change.
		room->get_node("Right")->set("content", Variant());
		add(room->get_node("Left/Bulb"), "Moth", 1, room.root);
		// Such an instance isn't built on loading. An InstancePlaceholder takes its place and
		// remembers the path and the changed values, which is why no Bulb appears below Later.
		room->get_node("Later")->set_scene_instance_load_placeholder(true);
		room->get_node("Later")->set("content", "kept");
		ASSERT_EQ(ResourceSaver::save(dir.path("room.tscn"), pack(room.root)), OK);
	}
	const Ref<PackedScene> scene = ResourceLoader::load(dir.path("room.tscn"));
	ASSERT_TRUE(scene.is_valid());
	Reports reports;
	const Tree room(scene->instance());
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(describe(room.root),
			". Node\n"
			"Left Box lit of .\n"
			"Left/Bulb Box bright of Left ready->Left:get_name/2/0\n"
			"Left/Bulb/Moth Box 1 of .\n"
			"Right Box Null of .\n"
			"Right/Bulb Box dim of Right ready->Right:get_name/2/0\n"
			"Later InstancePlaceholder of .\n")
			<< dir.read("room.tscn");
	// What isn't default is kept, even where the instanced scene says the same: that one may change.
	EXPECT_EQ(scene->get_state()->get_node_property_count(1), 1);
	EXPECT_TRUE(room->is_editable_instance(room->get_node("Left")));
	const InstancePlaceholder *later = Object::cast_to<InstancePlaceholder>(room->get_node("Later"));
	ASSERT_TRUE(later);
	EXPECT_TRUE(later->get_instance_path() == dir.path("it's a lamp.tscn") && later->get_stored_values()["content"] == Variant("kept"));

	// A scene that extends another one.
	dir.write("big.tscn", R"([zb_scene format=2]
[ext_resource path="it's a lamp.tscn" type="PackedScene" id=4]
[node name="Big" instance=ExtResource( 4 )]
content = 5
[node name="Bulb" parent="."]
content = "huge"
[node name="Gone" parent="."]
[node name="Stray" type="Box" parent="Missing"]
)");
	const Silence silence;
	const Ref<PackedScene> big = ResourceLoader::load(dir.path("big.tscn"));
	ASSERT_TRUE(big.is_valid()) << reports.take();
	// Gone has no type and nothing to match in the lamp, and the parent of Stray doesn't exist.
	// Both are reported and dropped, and nodes made for them on the way must not be left over.
	const int count = Node::orphan_node_count;
	{
		const Tree tree(big->instance());
		EXPECT_EQ(describe(tree.root), ". Box 5\nBulb Box huge of . ready->.:get_name/2/0\n");
		EXPECT_TRUE(tree->get_name() == "Big");
	}
	EXPECT_EQ(Node::orphan_node_count, count);
	EXPECT_TRUE(reports.has("./Gone' was modified from inside an instance") && reports.has("Parent path './Missing' for node 'Stray'"));

	List<String> dependencies;
	// The last argument adds the type, so an entry reads path::PackedScene, with the relative path
	// of the file made complete.
	ResourceFormatLoaderText().get_dependencies(dir.path("big.tscn"), &dependencies, true);
	ASSERT_EQ(dependencies.size(), 1);
	EXPECT_TRUE(dependencies[0] == dir.path("it's a lamp.tscn") + "::PackedScene");
	Map<String, String> renames;
	renames[dir.path("it's a lamp.tscn")] = dir.path("sub/lamp.tscn");
	// There is no file at the new path; the rename works on the text alone. The full path given
	// here is written relative to the folder of the scene, as sub/lamp.tscn.
	EXPECT_EQ(ResourceFormatLoaderText().rename_dependencies(dir.path("big.tscn"), renames), OK);
	const std::string renamed = dir.read("big.tscn");
	EXPECT_EQ(renamed.substr(0, renamed.find("content")), R"([zb_scene load_steps=0 format=2]

[ext_resource path="sub/lamp.tscn" type="PackedScene" id=4]
[node name="Big" instance=ExtResource( 4 )]
)");
}

TEST(PackedScene, RefusesDamagedDictionaries) {
	const Tree room(make_room());
	const Ref<PackedScene> scene = pack(room.root);
	Dictionary good = scene->get("_bundled");
	const int node_words = PoolIntArray(good["nodes"]).size(), connection_words = PoolIntArray(good["conns"]).size();
	const Silence silence;
	Reports reports;
	Ref<PackedScene> other;
	other.instance();

	for (const char *key : { "names", "variants", "node_count", "nodes", "conn_count", "conns" }) {
		// A Dictionary shares its storage when copied, so without duplicate the damage would pile
		// up in the good one.
		Dictionary damaged = good.duplicate();
		damaged.erase(key);
		scene->set("_bundled", damaged);
		EXPECT_TRUE(reports.has(key)) << key;
		reports.take();
	}
	// The room has 4 saved nodes and 2 saved connections, so the counts 5 and 3 are each just one
	// too many, and 1 << 30 would overflow if multiplied carelessly.
	const struct {
		const char *key;
		Variant value;
	} cases[] = { { "version", 3 }, { "node_count", -1 }, { "node_count", 5 }, { "node_count", 1 << 30 }, { "conn_count", -1 },
		{ "conn_count", 3 }, { "names", PoolStringArray() }, { "variants", Array() }, { "base_scene", 99 } };
	for (const auto &c : cases) {
		Dictionary damaged = good.duplicate();
		damaged[c.key] = c.value;
		scene->set("_bundled", damaged);
		EXPECT_FALSE(reports.take().empty()) << c.key;
		// A refused dictionary must leave the state from before untouched, with its 4 nodes.
		EXPECT_EQ(scene->get_state()->get_node_count(), 4);
	}
	// Any single word may be wrong: either it is refused, or what is made of it is sound.
	const int count = Node::orphan_node_count;
	// One index runs through both arrays: from node_words on, it points into the connections at i
	// - node_words.
	for (int i = 0; i < node_words + connection_words; ++i) {
		for (const int word : { -1, -2, 0, 1, 3, 1000, INT32_MAX, INT32_MIN, 1 << 30, 1 << 30 | 77 }) {
			Dictionary damaged = good.duplicate();
			const char *key = i < node_words ? "nodes" : "conns";
			PoolIntArray words = damaged[key];
			words.set(i < node_words ? i : i - node_words, word);
			damaged[key] = words;
			other->set("_bundled", damaged);
			const SceneState &state = *other->get_state().ptr();
			// The paths are asked for without looking at the result: a wrong parent or owner must
			// lead neither to an endless walk nor outside the arrays.
			for (int node = 0; node < state.get_node_count(); ++node) {
				state.get_node_path(node);
				state.get_node_owner_path(node);
			}
			// Null is a fine answer to damage. A tree that was built is freed, so that any orphan
			// counted below was left behind by instance().
			if (Node *root = other->instance()) {
				memdelete(root);
			}
			ASSERT_EQ(Node::orphan_node_count, count) << key << " " << i << " " << word;
		}
	}
}

TEST(PackedScene, RefusesToHoldItself) {
	Ref<PackedScene> scene;
	scene.instance();
	SceneState &state = *scene->get_state().ptr();
	const int name = state.add_name("Node");
	// The scene becomes a value in its own state, and the second node, a child of the first,
	// instances it. The scene then holds a reference to itself, which state.clear() below has to
	// break so that it can be freed.
	const int value = state.add_value(scene);
	state.add_node(-1, -1, name, name, -1, -1);
	state.add_node(0, 0, name, name, value, -1);
	const int count = Node::orphan_node_count;
	const Silence silence;
	Reports reports;
	EXPECT_EQ(scene->instance(), nullptr);
	EXPECT_TRUE(reports.has("is an instance within itself"));
	state.clear();

	// Through another file, too.
	const TemporaryDir dir;
	const auto write_holder = [&](const char *p_name, const std::string &p_held) {
		dir.write(p_name, "[zb_scene format=2]\n[ext_resource path=\"" + p_held + R"(" type="PackedScene" id=1]
[node name="Room" type="Node"]
[node name="Inner" parent="." instance=ExtResource( 1 )]
)");
	};
	write_holder("a.tscn", "b.tscn");
	write_holder("b.tscn", "a.tscn");
	// Loading a ring of two files works; only instancing it fails, when a.tscn comes up again
	// inside b.tscn. Nodes built up to that point must be freed.
	const Ref<PackedScene> outer = ResourceLoader::load(dir.path("a.tscn"));
	EXPECT_EQ(outer->instance(), nullptr);
	EXPECT_TRUE(reports.has("a.tscn' is an instance within itself"));
	EXPECT_EQ(Node::orphan_node_count, count);
}

TEST(ResourceFormatText, RefusesDamagedFiles) {
	const TemporaryDir dir;
	const struct {
		const char *text;
		// A part of the expected report. Some give the line as well: a property without a name on
		// the third line is reported with :3.
		const char *report;
	} cases[] = {
		{ "", ":1 - Parse Error: The file is empty" },
		{ "[zb_scene format=3]\n[node name=\"A\"]", "Saved with newer format version" },
		{ "[zb_stone format=2]\n[node name=\"A\"]", "Unrecognized file type: zb_stone" },
		{ "[zb_resource format=2]\n[resource]", "Missing 'type' field" },
		{ "[zb_scene format=2]\n", ":2 - Parse Error: Unexpected end of file" },
		{ "[zb_scene]\n[ext_resource path=\"a\" type=\"b\"]", "Missing 'id' in external resource tag" },
		{ "[zb_scene]\n[sub_resource type=\"Sticker\" id=1]\npayload = 1", "Unexpected end of file" },
		{ "[zb_scene]\n[sub_resource type=\"Box\" id=1]\n", "because not a resource: Box" },
		{ "[zb_scene]\n[sub_resource type=\"Nothing\" id=1]\n", "Can't create sub resource of type: Nothing" },
		{ "[zb_scene]\n[node name=\"A\" type=\"Box\"]\ncontent = SubResource( 3 )", "Can't load cached sub-resource: " },
		{ "[zb_scene]\n[node name=\"A\" type=\"Box\"]\ncontent = ExtResource( 3 )", "Can't load cached ext-resource #3" },
		{ "[zb_scene]\n[node name=\"A\" type=\"Box\"]\n= 5\n", ":3 - Parse Error: Expected a property name" },
		{ "[zb_scene]\n[node name=\"A\" type=\"Box\"]\ncontent = ", "Parse Error" },
		{ "[zb_scene]\n[node name=\"A\" instance_placeholder=\"x\"]", "can't be used for inheritance" },
		{ "[zb_scene]\n[node name=\"A\"]\n[connection from=\".\" to=\".\" signal=\"ready\"]", "missing 'method' field" },
		{ "[zb_scene]\n[resource]", "on a scene file" },
		{ "[zb_resource type=\"Sticker\"]\n[node name=\"A\"]", "on a resource file" },
		{ "[zb_resource type=\"Sticker\"]\n[resource]\npayload = 1\n[resource]", "Extra tag found" },
	};
	const Silence silence;
	Reports reports;
	for (const auto &c : cases) {
		dir.write("damaged.tscn", c.text);
		Error err = OK;
		EXPECT_TRUE(ResourceLoader::load(dir.path("damaged.tscn"), "", false, &err).is_null()) << c.text;
		EXPECT_TRUE(err != OK && reports.has(c.report)) << c.text << "\n" << reports.take();
		// The message above takes the reports only if the check fails, so they are emptied here
		// for the next case.
		reports.take();
	}
}

TEST(ResourceFormatText, SavesResourcesThatHoldEachOther) {
	const TemporaryDir dir;
	Ref<Sticker> main, first, second;
	main.instance();
	first.instance();
	second.instance();
	main->set_payload(Array{ first, second, "a \"b\" \\" });
	first->set_payload(Dictionary());
	// The temporary Dictionary shares its storage with the payload, so this adds the second
	// Sticker as a key to what the first one holds.
	Dictionary(first->get_payload())[second] = 1;
	second->set_payload(Array{ first, second });
	const Silence silence;
	ASSERT_EQ(ResourceSaver::save(dir.path("ring.tresource"), main), OK);
	// The second Sticker held the first and itself; emptying it breaks the ring of references,
	// which would otherwise keep them alive forever.
	second->set_payload(Variant());
	const std::string text = dir.read("ring.tresource");
	const Ref<Sticker> loaded = ResourceLoader::load(dir.path("ring.tresource"));
	ASSERT_TRUE(loaded.is_valid()) << text;
	const Array payload = loaded->get_payload();
	ASSERT_EQ(payload.size(), 3);
	EXPECT_TRUE(payload[2] == Variant("a \"b\" \\"));
	const Ref<Sticker> loaded_first = payload[0];
	ASSERT_TRUE(loaded_first.is_valid());
	// The key has to be the very object found in the main payload, so a reference inside a
	// dictionary key is resolved like any other.
	EXPECT_TRUE(Dictionary(loaded_first->get_payload()).has(payload[1])) << text;

	// Who holds itself would never be freed.
	dir.write("self.tresource", R"([zb_resource type="Sticker" format=2]
[sub_resource type="Sticker" id=1]
payload = SubResource( 1 )
[resource]
payload = SubResource( 1 )
)");
	const Ref<Sticker> holder = ResourceLoader::load(dir.path("self.tresource"));
	const Ref<Sticker> held = holder.is_valid() ? Ref<Sticker>(holder->get_payload()) : nullptr;
	EXPECT_TRUE(held.is_valid() && Ref<Sticker>(held->get_payload()).is_null());

	// What can't be saved leaves the old file.
	Array deep;
	// Each turn wraps the array into another one, which ends at twice the depth that values may
	// have, so the save must fail.
	for (int i = 0; i < 2 * MAX_VALUE_DEPTH; ++i) {
		Array outer;
		outer.push_back(deep);
		deep = outer;
	}
	main->set_payload(deep);
	EXPECT_NE(ResourceSaver::save(dir.path("ring.tresource"), main), OK);
	EXPECT_EQ(dir.read("ring.tresource"), text);
	// Besides the unchanged old file, the failed save must not leave a half-written one in the
	// folder.
	EXPECT_EQ(dir.list(), "ring.tresource self.tresource");
}
