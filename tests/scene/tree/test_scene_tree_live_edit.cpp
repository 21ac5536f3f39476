/*
 * Applies the scene tree's live-edit calls to two instances of the same scene file and compares
 * the children of both afterwards. The fixture puts both below the root first and then names the
 * edited root and the scene's path, because the edits look up their targets by path inside
 * matching instances. Messages for the debugger pile up as text in `heard`, which the last test
 * compares word for word.
 */
#include "core/input/input_event.h"
#include "core/input/keyboard.h"
#include "core/resources/resource_saver.h"
#include "core/script/script_debugger.h"
#include "scene/scenes/packed_scene.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

namespace {

// Keeps what an editor would be sent.
struct Editor : ScriptDebugger {
	std::string heard;

	void debug(ScriptLanguage *, bool, bool) override {}
	void send_message(const String &p_message, const Array &p_args) override {
		// Messages are joined without a separator, so a test that wants one message alone has to
		// clear `heard` first.
		heard += (p_message + " " + Variant(p_args)).utf8().get_data();
	}
	void send_error(const String &, const String &, int, const String &, const String &, ErrorType,
			const Vector<ScriptLanguage::StackInfo> &) override {}
	bool is_remote() const override { return true; }
	void request_quit() override { heard += "quit"; }
	bool is_profiling() const override { return false; }
	void add_profiling_frame_data(const StringName &, const Array &) override {}
	void profiling_start() override {}
	void profiling_end() override {}
	void profiling_set_frame_times(float, float, float, float) override {}
};

struct LiveEdit : testing::Test {
	// The order of these members matters: `tree` is read from `stage`, and the two instances need
	// `tree`. On the way out the stage goes before the debugger.
	Editor editor;
	SceneStage stage;
	SceneTree *tree = stage.tree;
	Node *first = make_instance(tree->get_root());
	Node *second = make_instance(tree->get_root());

	static Node *make_instance(Node *p_parent) {
		Node *instance = memnew(Node);
		instance->set_name("lamp");
		// The file name is what ties an instance to the edited scene; a node with another one is
		// left untouched.
		instance->set_filename("res://lamp.tscn");
		for (const char *name : { "bulb", "foot" }) {
			Node *part = memnew(Node);
			part->set_name(name);
			instance->add_child(part);
		}
		p_parent->add_child(instance);
		return instance;
	}
	// The children, with theirs in brackets.
	static std::string describe(const Node *p_node) {
		// Works depth first, and a node without children gets no brackets: a clock below bulb,
		// followed by foot, gives "bulb(clock) foot". The name of `p_node` itself is left out.
		std::string text;
		for (int i = 0; i < p_node->get_child_count(); ++i) {
			const Node *child = p_node->get_child(i);
			const std::string below = describe(child);
			text += (i ? " " : "") + std::string(String(child->get_name()).utf8().get_data()) + (below.empty() ? "" : "(" + below + ")");
		}
		return text;
	}
	void expect_both(const char *p_parts) {
		EXPECT_EQ(describe(first), p_parts);
		EXPECT_EQ(describe(second), p_parts);
	}

	LiveEdit() { tree->live_edit_set_root(NodePath("/root"), "res://lamp.tscn"); }
};

}

TEST_F(LiveEdit, RepeatsEveryChange) {
	// Edits refer to a node by number once its path has been registered. Nothing is registered as
	// 8, so the priority of 4 must reach no node and the 3 stays.
	tree->live_edit_node_path(NodePath("bulb"), 7);
	tree->live_edit_node_set(7, "process_priority", 3);
	tree->live_edit_node_set(8, "process_priority", 4);
	EXPECT_EQ(first->get_child(0)->get_process_priority(), 3);
	tree->live_edit_node_call(7, "set_process_priority", 5);
	EXPECT_EQ(second->get_child(0)->get_process_priority(), 5);

	tree->live_edit_create_node(NodePath("bulb"), "Timer", "clock");
	// SceneTree is a class but no Node, so neither instance gets a forest.
	tree->live_edit_create_node(NodePath("bulb"), "SceneTree", "forest");
	expect_both("bulb(clock) foot");
	tree->live_edit_duplicate_node(NodePath("foot"), "toe");
	// The toe gets its new name on the way and lands at index 0, in front of the clock.
	tree->live_edit_reparent_node(NodePath("toe"), NodePath("bulb"), "tip", 0);
	expect_both("bulb(tip clock) foot");
	{
		Reports reports;
		const Silence silence;
		tree->live_edit_reparent_node(NodePath("bulb"), NodePath("bulb/tip"), "ring", 0);
		EXPECT_TRUE(reports.has("Can't move 'bulb' below itself."));
	}

	Node *bulb = first->get_child(0);
	// Takes the part out of both instances without freeing it and keeps it under the number 5, one
	// for each instance.
	tree->live_edit_remove_and_keep_node(NodePath("bulb"), 5);
	expect_both("foot");
	// Of one instance only, which has the part.
	second->get_child(0)->set_name("base");
	// The second instance has no foot to restore to, since its last child is now called base. Its
	// bulb therefore stays in keeping, which the orphan count below relies on.
	tree->live_edit_restore_node(5, NodePath("foot"), 0);
	EXPECT_EQ(describe(first), "foot(bulb(tip clock))");
	// The very same node comes back, not a copy, so pointers to it still hold.
	EXPECT_EQ(first->get_child(0)->get_child(0), bulb);
	EXPECT_EQ(describe(second), "base");
	// The project has freed it meanwhile.
	tree->live_edit_remove_and_keep_node(NodePath("foot/bulb"), 6);
	memdelete(bulb);
	// The number 6 now stands for a freed node; restoring it must neither touch that memory nor
	// add anything.
	tree->live_edit_restore_node(6, NodePath("foot"), 0);
	EXPECT_EQ(describe(first), "foot");
	tree->live_edit_remove_node(NodePath("foot"));
	EXPECT_EQ(describe(first), "");

	// The part that was kept goes with its instance.
	const int orphans = Node::orphan_node_count;
	// Bulb, tip and clock of the second instance are still kept outside of the tree, which makes
	// the three orphans that have to go.
	memdelete(second);
	EXPECT_EQ(Node::orphan_node_count, orphans - 3);
}

TEST_F(LiveEdit, KeepsToTheEditedScene) {
	Node *room = stage.add<Node>();
	room->set_name("room");
	make_instance(room);
	tree->live_edit_set_root(NodePath("/root/room"), "res://lamp.tscn");
	// The path "." means the instance itself, so room loses its child, while the two lamps outside
	// of room stay whole.
	tree->live_edit_remove_node(NodePath("."));
	EXPECT_EQ(describe(room), "");
	expect_both("bulb foot");
	tree->live_edit_set_root(NodePath("/root"), "res://other.tscn");
	tree->live_edit_remove_node(NodePath("bulb"));
	expect_both("bulb foot");

	const TemporaryDir dir;
	const Ref<PackedScene> scene(memnew(PackedScene));
	// Bulb and foot have no owner, so they are not packed and the saved scene is a single node.
	// That is why shade has no brackets below.
	scene->pack(first);
	ASSERT_EQ(ResourceSaver::save(dir.path("shade.tscn"), scene), OK);
	// The new nodes are instances of the scene that is being edited, and are left as they are.
	tree->live_edit_set_root(NodePath("/root"), "res://lamp.tscn");
	tree->live_edit_instance_node(NodePath("foot"), dir.path("shade.tscn"), "shade");
	expect_both("bulb foot(shade)");
}

TEST_F(LiveEdit, ShowsTheTreeAndStops) {
	tree->get_root()->remove_child(second);
	memdelete(second);
	// The GUI's background.
	memdelete(tree->get_root()->get_child(0));
	tree->debugger_request_tree();
	const auto id = [](const Node *p_node) { return std::to_string(p_node->get_instance_id()); };
	// Four values for each node: number of children, name, class and instance ID. A parent comes
	// before its children, so the counts are enough to rebuild the tree.
	EXPECT_EQ(editor.heard,
			"scene_tree [1, root, Viewport, " + id(tree->get_root()) + ", 2, lamp, Node, " + id(first) + ", 0, bulb, Node, " +
					id(first->get_child(0)) + ", 0, foot, Node, " + id(first->get_child(1)) + "]");
	editor.heard.clear();
	// A new key event is not pressed, so F8 does nothing until `set_pressed`: releasing the key
	// must not quit.
	const Ref<InputEventKey> key(memnew(InputEventKey));
	key->set_scancode(KEY_F8);
	tree->input_event(key);
	EXPECT_EQ(editor.heard, "");
	key->set_pressed(true);
	tree->input_event(key);
	EXPECT_EQ(editor.heard, "quit");
}
