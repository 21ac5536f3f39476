// Handlers that free, move or take away the very nodes that are coming, going or changing.
#include "scene/2d/node_2d.h"
#include "scene/3d/spatial.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// Wraps a node as the bound argument of a connection, so that a handler such as remove_child
// receives it.
Vector<Variant> with(Node *p_node) {
	Vector<Variant> binds;
	binds.push_back(p_node);
	return binds;
}

}

// Each block sets up a few nodes under the parent, connects a handler that upsets the operation
// under way, triggers it and checks what is left. Pointers are reused, because many of the nodes
// are gone after their block.
TEST(NodeChanges, SurviveWhatTheirHandlersDo) {
	SceneStage stage;
	Node *parent = stage.add<Node>();
	const int count = stage.tree->get_node_count();

	Node *family = stage.add<Node>(parent);
	Node *entering = memnew(Node);
	entering->connect("tree_entered", family, "free");
	// The handler frees the family, and the entering child with it, while add_child() is still
	// running. Both pointers are dead afterwards.
	family->add_child(entering);
	EXPECT_EQ(parent->get_child_count(), 0);

	// Whoever comes after a child that takes the whole family out stays outside as well.
	family = memnew(Node);
	entering = memnew(Node);
	family->add_child(entering);
	family->add_child(memnew(Node2D));
	entering->connect("tree_entered", parent, "remove_child", with(family));
	parent->add_child(family);
	// The first child's handler took the family out of the parent, so the tree must not go on to
	// let the second child in.
	EXPECT_FALSE(family->get_child(1)->is_inside_tree());
	memdelete(family);

	family = stage.add<Node>(parent);
	Node *exited = stage.add<Node>(family);
	exited->connect("tree_exited", family, "free");
	family->remove_child(exited);
	EXPECT_EQ(parent->get_child_count(), 0);
	// It had already left the family when that was freed, so it survives and has to be deleted
	// here.
	memdelete(exited);

	Node *place = stage.add<Node>(parent);
	family = stage.add<Node>(place);
	Node *heir = stage.add<Node>(family);
	heir->set_owner(family);
	heir->connect("tree_exited", place, "free");
	// Would hand the heir on to the place above, but the heir's own exit frees that place first.
	// The heir therefore ends up without a parent and is deleted by hand.
	family->remove_and_skip();
	EXPECT_EQ(parent->get_child_count(), 0);
	EXPECT_EQ(heir->get_parent(), nullptr);
	memdelete(heir);

	Node *renamed = stage.add<Node>(parent);
	renamed->connect("renamed", parent, "remove_child", with(renamed));
	// The handler takes the node out in the middle of set_name(), which must not rely on the
	// parent afterwards.
	renamed->set_name("other");
	EXPECT_EQ(renamed->get_parent(), nullptr);
	memdelete(renamed);

	stage.add<Node>(parent);
	Node *moved = stage.add<Node>(parent);
	stage.tree->connect("tree_changed", moved, "free", Vector<Variant>(), Object::CONNECT_ONESHOT);
	// The moved node is freed by the signal its own move sends. The sibling has to close the gap
	// and be numbered 0 again.
	parent->move_child(moved, 0);
	EXPECT_EQ(parent->get_child_count(), 1);
	EXPECT_EQ(parent->get_child(0)->get_index(), 0);
	memdelete(parent->get_child(0));

	family = stage.add<Node>(parent);
	stage.add<Node>(family);
	moved = stage.add<Node>(family);
	stage.tree->connect("tree_changed", family, "free", Vector<Variant>(), Object::CONNECT_ONESHOT);
	// Here it is the parent of the moved node that is freed while it rearranges its children.
	family->move_child(moved, 0);
	EXPECT_EQ(parent->get_child_count(), 0);

	// Handlers find the children numbered.
	Node *last = nullptr;
	for (int i = 0; i < 4; ++i) {
		last = stage.add<Node>(parent);
	}
	// raise() moves the node back to the end from within the first move, so two moves are nested.
	// The outer one must not write outdated numbers over the inner one's: the node ends at 3, not
	// 0.
	stage.tree->connect("tree_changed", last, "raise", Vector<Variant>(), Object::CONNECT_ONESHOT);
	parent->move_child(last, 0);
	EXPECT_EQ(last->get_index(), 3);
	// Goes from the end so that deleting a child doesn't renumber those still to be checked.
	for (int i = 3; i >= 0; --i) {
		EXPECT_EQ(parent->get_child(i)->get_index(), i);
		memdelete(parent->get_child(i));
	}

	Node2D *hidden = stage.add<Node2D>(parent);
	stage.add<Node2D>(parent);
	hidden->connect("visibility_changed", parent, "add_child", with(memnew(Node)));
	// Leads to the visibility_changed of the first child, whose handler adds a third node to the
	// parent at that moment.
	parent->hvk_set_function_property_enable(false);
	EXPECT_EQ(parent->get_child_count(), 3);

	// A group that a node joins while it leaves doesn't list it.
	Node *leaving = stage.add<Node>(parent);
	stage.tree->connect("tree_changed", leaving, "add_to_group", { "crowd" }, Object::CONNECT_ONESHOT);
	parent->remove_child(leaving);
	EXPECT_TRUE(leaving->is_in_group("crowd"));
	// The node remembers the group for itself, while the tree must not be left with an entry for a
	// node outside it.
	EXPECT_FALSE(stage.tree->has_group("crowd"));
	memdelete(leaving);

	// What leaves with the nodes above hears no more that these are hidden.
	Spatial *room = stage.add<Spatial>(parent);
	Spatial *lamp = stage.add<Spatial>(room);
	Spatial *table = stage.add<Spatial>(room);
	lamp->connect("visibility_changed", parent->get_parent(), "remove_child", with(parent));
	table->connect("visibility_changed", table, "set_name", { "told" });
	// The lamp is told first, and its handler takes the parent out together with the room and the
	// table. The table would rename itself to "told" if the news still reached it.
	room->hide();
	EXPECT_FALSE(room->is_inside_tree());
	EXPECT_NE(table->get_name(), StringName("told"));

	memdelete(parent);
	// Just the parent is missing from the first count, so no block left a node behind in the tree.
	EXPECT_EQ(stage.tree->get_node_count(), count - 1);
}

TEST(NodeChanges, AreRefusedWhileTheChildrenAreWalkedOver) {
	SceneStage stage;
	Reports reports;
	Node *parent = stage.add<Node>();
	Node *child = stage.add<Node>(parent);
	child->set_owner(parent);
	// propagate_call() visits the parent and then its children. Removing or replacing a node on
	// the way would change the list being walked, so both calls are refused with a report and
	// parents and owners stay as they were.
	parent->propagate_call("remove_and_skip");
	EXPECT_NE(reports.take(), "");
	Array replacement;
	replacement.push_back(memnew(Node));
	parent->propagate_call("replace_by", replacement);
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(child->get_parent(), parent);
	EXPECT_EQ(child->get_owner(), parent);
	EXPECT_EQ(parent->get_parent(), stage.tree->get_root());
	// The refused replacement never joined the tree, so it still belongs to the test.
	memdelete(static_cast<Object *>(replacement[0]));
}

TEST(NodeChanges, DontStartOverWhileANodeLeaves) {
	SceneStage stage;
	Reports reports;
	const int count = stage.tree->get_node_count();
	Node *top = stage.add<Node>();
	Node *parent = stage.add<Node>(top);
	Node *child = stage.add<Node>(parent);
	// Both handlers run while remove_child() is already letting the child go: one asks for the
	// same removal again, the other frees the parent whose list is in use. Both are refused, and
	// the first removal still completes.
	child->connect("tree_exiting", parent, "remove_child", with(child));
	child->connect("tree_exiting", parent, "free");
	parent->remove_child(child);
	EXPECT_NE(reports.take(), "");
	EXPECT_EQ(child->get_parent(), nullptr);
	EXPECT_EQ(parent->get_parent(), top);

	// Only the node that is just letting go of its child outlives its own parent.
	child->disconnect("tree_exiting", parent, "remove_child");
	child->disconnect("tree_exiting", parent, "free");
	parent->add_child(child);
	// Freeing the top node would normally take the parent with it, but the parent is still busy in
	// remove_child(). It is detached instead, so it has no parent afterwards and can be used again
	// below.
	child->connect("tree_exiting", top, "free");
	parent->remove_child(child);
	EXPECT_EQ(child->get_parent(), nullptr);
	EXPECT_EQ(parent->get_parent(), nullptr);
	EXPECT_EQ(stage.tree->get_node_count(), count);

	// What a leaving node gets stays outside with it, and nobody takes in a dying one.
	top = stage.add<Node>();
	// Set while the parent is outside the tree. When it is deleted, the first handler gives it a
	// new child on its way out, and the second offers the dying node to the top node, which has to
	// refuse it.
	parent->connect("tree_exiting", parent, "add_child", with(child));
	parent->connect("tree_exited", top, "add_child", with(parent));
	top->add_child(parent);
	memdelete(parent);
	EXPECT_EQ(top->get_child_count(), 0);
	// Only the new top node has been added since the count was taken.
	EXPECT_EQ(stage.tree->get_node_count(), count + 1);
}

TEST(Pause, StopsPhysics) {
	SceneStage stage;
	const RID space = stage.physics->space_create();
	stage.physics->space_set_active(space, true);
	const RID body = stage.physics->body_create();
	stage.physics->body_set_space(body, space);
	stage.physics->body_set_state(body, Physics2DServer::BODY_STATE_LINEAR_VELOCITY, Vector2(60, 0));
	// Advances physics by a sixtieth of a second and returns how far the body has come. At 60
	// units a second a step is worth about 1, so 0 shows that the pause held.
	const auto step = [&] {
		stage.physics->step(1 / 60.0f);
		return Transform2D(stage.physics->body_get_state(body, Physics2DServer::BODY_STATE_TRANSFORM)).get_origin().x;
	};
	stage.tree->set_pause(true);
	EXPECT_EQ(step(), 0);
	stage.tree->set_pause(false);
	EXPECT_GT(step(), 0);
	stage.physics->free(body);
	stage.physics->free(space);
}
