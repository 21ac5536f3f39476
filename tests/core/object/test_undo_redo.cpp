/*
 * Checks an undo history and a by-name function reference against one small object that logs the
 * calls it gets. Notebook binds its methods and its page property under names, and the code under
 * test reaches it through those names. The history tests commit actions, step back and forth, and
 * then read the letters left in the notebook, whose order shows which calls ran and when. The
 * fixture holds the clock still, because merging depends on the time between two actions.
 */
#include "core/object/class_db.h"
#include "core/object/func_ref.h"
#include "core/object/undo_redo.h"
#include "tests/headless_os.h"

#include <gtest/gtest.h>

// Writes down how it is called.
class Notebook : public Object {
	OBJECT_CLASS(Notebook, Object);

protected:
	static void _bind_methods() {
		// The default for the last argument lets the history call this with a single letter.
		ClassDB::bind_method({ "write", "a", "b" }, &Notebook::write, Variant());
		ClassDB::bind_method({ "choose", "thing" }, &Notebook::choose);
		ClassDB::bind_method({ "set_page" }, &Notebook::set_page);
		ClassDB::bind_method({ "get_page" }, &Notebook::get_page);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "page"), "set_page", "get_page");
	}

public:
	String text;
	int page = 0;
	Variant chosen;

	// Returns the length of all text gathered since the last take, not that of p_a: "abc" gives 3,
	// and "de" after it gives 5.
	int write(const String &p_a, const Variant &p_b) {
		text += p_a;
		return text.length();
	}
	void choose(const Variant &p_thing) { chosen = p_thing; }
	void set_page(int p_page) { page = p_page; }
	int get_page() const { return page; }

	// Reading also empties the text, so each check sees just what was written since the one
	// before.
	String take() { return std::exchange(text, String()); }
};

class UndoRedoTest : public testing::Test {
protected:
	Notebook *notebook = memnew(Notebook);
	UndoRedo *history = memnew(UndoRedo);

	// Writes `p_do` when done and `p_undo` when undone.
	void record(const char *p_name, UndoRedo::MergeMode p_mode, const char *p_do, const char *p_undo) {
		// The commit runs the do calls at once, so p_do is already in the notebook when this
		// returns.
		history->create_action(p_name, p_mode);
		history->add_do_method(notebook, "write", p_do);
		history->add_undo_method(notebook, "write", p_undo);
		history->commit_action();
	}

	// With a fixed tick, actions count as simultaneous until a test moves the clock itself,
	// however slowly it runs.
	void SetUp() override { HeadlessOS::get()->fake_ticks = 5'000'000; }
	void TearDown() override {
		HeadlessOS::get()->fake_ticks = 0;
		// The history goes first, while the notebook that its actions name still exists.
		memdelete(history);
		memdelete(notebook);
	}
};

TEST_F(UndoRedoTest, StepsBackAndForth) {
	EXPECT_FALSE(history->undo() || history->redo());
	history->create_action("both");
	// An action opened inside another becomes part of it. The inner commit runs nothing, and undo
	// is refused until the outer commit, which leaves one step named "both".
	history->create_action("inner");
	// The method takes two arguments; the surplus third has to be dropped for the "a" to arrive.
	history->add_do_method(notebook, "write", "a", Variant(), "never passed");
	history->commit_action();
	history->add_do_property(notebook, "page", 5);
	// Undo sets the value given here, 4, and not the 0 that the page had before.
	history->add_undo_property(notebook, "page", 4);
	history->add_undo_method(notebook, "write", "x");
	history->add_undo_method(notebook, "write", "y");
	EXPECT_FALSE(history->undo());
	EXPECT_TRUE(notebook->text == "");
	history->commit_action();

	EXPECT_TRUE(notebook->take() == "a" && notebook->page == 5);
	EXPECT_TRUE(history->get_current_action_name() == "both");
	EXPECT_EQ(history->get_version(), 2u);
	EXPECT_TRUE(history->undo());
	// Undo calls run in the order they were added: "xy", not "yx".
	EXPECT_TRUE(notebook->take() == "xy" && notebook->page == 4);
	EXPECT_EQ(history->get_version(), 1u);
	EXPECT_TRUE(history->redo() && !history->redo());
	EXPECT_TRUE(notebook->take() == "a");

	// Null is a value where the method asks for one.
	history->create_action("choose");
	history->add_do_method(notebook, "choose", "hat");
	// The argument is read now, before the commit, so it is still null. If undo took it for a
	// missing argument, "hat" would stay.
	history->add_undo_method(notebook, "choose", notebook->chosen);
	history->commit_action();
	EXPECT_TRUE(notebook->chosen == Variant("hat"));
	history->undo();
	EXPECT_EQ(notebook->chosen.get_type(), Variant::NIL);
}

TEST_F(UndoRedoTest, MergesActionsOfOneName) {
	record("type", UndoRedo::MERGE_ALL, "a", "1");
	record("type", UndoRedo::MERGE_ALL, "b", "2");
	// The second commit joins the first action and runs it whole again: "a", then "a" and "b". One
	// undo then takes back both.
	EXPECT_TRUE(notebook->take() == "aab");
	EXPECT_EQ(history->get_version(), 2u);
	history->undo();
	EXPECT_TRUE(notebook->take() == "12");
	EXPECT_FALSE(history->has_undo());

	record("move", UndoRedo::MERGE_ENDS, "a", "1");
	record("move", UndoRedo::MERGE_ENDS, "b", "2");
	record("other", UndoRedo::MERGE_ENDS, "c", "3");
	// Here each do call runs once, but the merged "move" keeps only its first undo and its last
	// do. Hence undo gives "3" and then "1", and redo gives "b".
	EXPECT_TRUE(notebook->take() == "abc");
	history->undo();
	history->undo();
	EXPECT_TRUE(notebook->take() == "31");
	EXPECT_FALSE(history->has_undo());
	history->redo();
	EXPECT_TRUE(notebook->take() == "b");

	// After 799'000 ticks "d" still joins "move"; after another 800'000 "e" starts an action of
	// its own. The undo calls are therefore "5" and the "1" from the very first "move".
	HeadlessOS::get()->fake_ticks += 799'000;
	record("move", UndoRedo::MERGE_ENDS, "d", "4");
	HeadlessOS::get()->fake_ticks += 800'000;
	record("move", UndoRedo::MERGE_ENDS, "e", "5");
	EXPECT_TRUE(notebook->take() == "de");
	history->undo();
	history->undo();
	EXPECT_TRUE(notebook->take() == "51");
}

TEST_F(UndoRedoTest, OwnsReferencedObjectsWhileTheyAreOutOfUse) {
	Object *made = memnew(Object), *removed = memnew(Object);
	// The pointers may dangle later, so life and death are checked through the ids.
	const ObjectID made_id = made->get_instance_id(), removed_id = removed->get_instance_id();
	const Ref<Resource> shared(memnew(Resource));

	history->create_action("swap");
	history->add_do_reference(made);
	history->add_do_reference(shared.ptr());
	history->add_undo_reference(removed);
	history->commit_action();
	history->undo();
	EXPECT_TRUE(ObjectDB::get_instance(made_id) && ObjectDB::get_instance(removed_id));
	history->redo();
	// The action is in its done state when it is dropped, so the object needed for undoing dies
	// with it and the one in use survives.
	history->clear_history(false);
	EXPECT_TRUE(ObjectDB::get_instance(made_id) && !ObjectDB::get_instance(removed_id));

	history->create_action("add");
	history->add_do_reference(made);
	history->add_do_reference(shared.ptr());
	history->commit_action();
	history->undo();
	// Left open: the history closes it when it dies.
	history->create_action("next");
	// Opening a new action already discards the undone one, and with it the object that only a
	// redo would have needed. The counted resource merely loses the history's reference.
	EXPECT_FALSE(ObjectDB::get_instance(made_id));
	EXPECT_EQ(shared->get_reference_count(), 1);
	history->add_do_reference(memnew(Object));
}

TEST(FuncRef, CallsWhileTheTargetLives) {
	const Ref<FuncRef> function(memnew(FuncRef));
	Notebook *notebook = memnew(Notebook);
	const Variant text = "abc";
	const Variant *args[] = { &text };
	Variant::CallError error;

	EXPECT_FALSE(function->is_valid());
	function->call_func(args, 1, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL);

	function->set_instance(notebook);
	function->set_function("tear");
	// The target lives but has no method of this name.
	EXPECT_FALSE(function->is_valid());
	function->set("function", "write");
	EXPECT_TRUE(function->is_valid());
	EXPECT_EQ(int(function->call_func(args, 1, error)), 3);
	EXPECT_EQ(int(function->call_funcv({ "de" })), 5);

	memdelete(notebook);
	// The reference doesn't keep its target alive, and has to notice that it is gone instead of
	// calling into freed memory.
	EXPECT_FALSE(function->is_valid());
	EXPECT_TRUE(function->call_funcv({ "f" }) == Variant());
	function->call_func(args, 1, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL);
}
