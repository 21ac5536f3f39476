/*
 * Runs a small visual script whose steps log a letter each, and checks how the input singleton
 * passes triggers between players. A call that runs a trigger node leaves that node's path to be
 * read as the local trigger; a path set as the remote trigger makes the next call start behind
 * that node. The language and the input are made before the graph and deleted after the inner
 * block has destroyed it.
 */
#include "core/input/input_default.h"
#include "tests/modules/visual_script_graph.h"

#include <gtest/gtest.h>

// What follows a trigger is told to other players, whose calls then begin there.
TEST(VisualScriptTriggers, ReachOtherPlayers) {
	ClassDB::register_class<QNRVisualScript>();
	ClassDB::register_class<VisualScriptFunctionState>();
	ClassDB::register_class<QNRVisualScriptFunction>();
	ClassDB::register_class<StepNode>();
	VisualScriptLanguage *language = memnew(VisualScriptLanguage);
	InputDefault *input = memnew(InputDefault);
	{
		std::string log;
		Graph graph;
		const auto add = [&](char p_letter) {
			const int id = graph.flow(0, 1, [&log, p_letter](Step &) {
				log += p_letter;
				return 0;
			});
			// The path is what identifies a node to other players; it ends in the number of the
			// node.
			graph.script->get_node(graph.function, id)->set_path("res://graph.qvs::" + itos(id));
			return id;
		};
		const int key = add('k'), door = add('d'), last = add('l');
		Object::cast_to<StepNode>(graph.script->get_node("f", key).ptr())->task_kind = VisualScriptNodeInstance::TASK_KIND_TRIGGER;
		graph.chain({ 0, key, door, last });
		const int other = graph.add_function("g");
		graph.chain({ other, add('g') });

		const Ref<Reference> object = graph.attach();
		object->call("f");
		EXPECT_EQ(input->get_recent_local_trigger_input(), "res://graph.qvs::2");
		// Reading the trigger takes it away.
		EXPECT_EQ(input->get_recent_local_trigger_input(), "");

		log.clear();
		input->set_remote_trigger_input("res://graph.qvs::2");
		object->call("f");
		object->call("f");
		// The first call starts behind 'k' and logs "dl". That uses up the remote trigger, so the
		// second runs in full and logs "kdl".
		EXPECT_EQ(log, "dlkdl");
		// A node of another function, and one that nobody knows.
		for (const char *path : { "res://graph.qvs::2", "elsewhere@a@b", "@@" }) {
			log.clear();
			input->set_remote_trigger_input(path);
			object->call("g");
			// A path that does not fit leaves the call to run from its own beginning, and is
			// dropped rather than kept for a later call.
			EXPECT_EQ(log, "g");
			EXPECT_FALSE(input->has_remote_trigger_input());
		}
	}
	memdelete(input);
	memdelete(language);
}
