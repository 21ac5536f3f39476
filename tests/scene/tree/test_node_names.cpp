/*
 * Changes nodes at random or in a set order and compares what the tree answers with a simple model
 * kept beside it. For names the model is a map from name to child, rebuilt from the child list at
 * each check. For groups it is a vector from which the leaving node is erased. This way, faster
 * lookups kept by the tree can't drift from the real children unnoticed.
 */
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

// However many children there are and whatever happens to them, a name finds the first that has it, and new names don't clash.
TEST(NodeNames, StayRightAmongManyChildren) {
	SceneStage stage;
	Node *parent = stage.add<Node>();
	uint32_t state = 1;
	const auto pick = [&](int p_count) {
		// A fixed seed makes a failing run repeatable. The lowest 8 bits are dropped because they
		// repeat quickly in this kind of generator.
		state = state * 1664525 + 1013904223;
		return int((state >> 8) % uint32_t(p_count));
	};
	const auto check = [&] {
		std::map<std::string, Node *> first;
		for (int i = parent->get_child_count() - 1; i >= 0; --i) {
			Node *child = parent->get_child(i);
			const bool is_new = first.emplace(String(child->get_name()).utf8().get_data(), child).second;
			EXPECT_TRUE(is_new) << String(child->get_name()).utf8().get_data();
			EXPECT_EQ(child->get_index(), i);
		}
		// Covers the 120 names that name() can give, so names that are not in use have to yield
		// null as well.
		for (int i = 0; i < 120; ++i) {
			const std::string name = "thing" + std::to_string(i);
			const auto expected = first.find(name);
			EXPECT_EQ(parent->get_node_or_null(NodePath(name.c_str())), expected == first.end() ? nullptr : expected->second) << name;
		}
	};
	const auto name = [&] { return "thing" + itos(pick(120)); };
	// The targets swing up and down and pass through 0, so the children grow and shrink repeatedly
	// across the same counts.
	for (int target : { 20, 90, 10, 60, 0, 40 }) {
		while (parent->get_child_count() != target) {
			if (parent->get_child_count() < target) {
				Node *child = memnew(Node);
				child->set_name(name());
				parent->add_child(child, pick(2));
			} else {
				memdelete(parent->get_child(pick(parent->get_child_count())));
			}
			// Each addition or removal is followed by a renaming, which often asks for a taken
			// name, and a move.
			if (parent->get_child_count() > 1) {
				parent->get_child(pick(parent->get_child_count()))->set_name(name());
				parent->move_child(parent->get_child(0), pick(parent->get_child_count()));
			}
		}
		check();
	}
}

TEST(NodeGroups, KeepTheirOrderWhoeverLeaves) {
	SceneStage stage;
	Reports reports;
	std::vector<Node *> nodes;
	for (int i = 0; i < 7; ++i) {
		nodes.push_back(stage.add<Node>());
		nodes.back()->add_to_group("crew");
	}
	// Joining twice is reported and must not list the node twice.
	stage.tree->add_to_group("crew", nodes[0]);
	EXPECT_NE(reports.take(), "");
	// Indexes refer to the shrinking vector, so a middle, the first, the last and again an inner
	// node leave. Odd ones leave just the group, even ones are deleted.
	for (int leaving : { 3, 0, 4, 2 }) {
		if (leaving % 2) {
			nodes[leaving]->remove_from_group("crew");
		} else {
			memdelete(nodes[leaving]);
		}
		nodes.erase(nodes.begin() + leaving);
		Array expected;
		for (Node *node : nodes) {
			expected.push_back(node);
		}
		EXPECT_TRUE(stage.tree->get_nodes_in_group("crew") == expected) << leaving;
	}

	// With what is above them, too.
	Node *branches[] = { stage.add<Node>(), stage.add<Node>() };
	Node *mates[] = { stage.add<Node>(branches[0]), stage.add<Node>(stage.add<Node>(branches[1])) };
	for (Node *mate : mates) {
		mate->add_to_group("mates");
	}
	EXPECT_TRUE(stage.tree->get_nodes_in_group("mates")[0] == Variant(mates[0]));
	// The mates keep their own parents and places; just a node above them moves. The group still
	// has to be sorted anew, as it follows the order of the tree.
	branches[0]->raise();
	EXPECT_TRUE(stage.tree->get_nodes_in_group("mates")[0] == Variant(mates[1]));
}
