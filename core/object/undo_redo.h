// A history of actions that can be undone and done again.
//
//	history->create_action("Move hero");
//	history->add_do_property(hero, "position", new_position);
//	history->add_undo_property(hero, "position", old_position);
//	history->commit_action();                     // does it
//
// Undo operations run in the order in which they were added. Objects are remembered by id and may die; resources are kept
// alive. An object given to `add_do_reference` belongs to the history while its action is undone, one given to
// `add_undo_reference` while it is done: it is deleted when the action is forgotten in that state.
#pragma once

#include "core/object/resource.h"

class UndoRedo : public Object {
	OBJECT_CLASS(UndoRedo, Object);

public:
	// What becomes of an action that follows one of the same name within 800 ms.
	enum MergeMode : int {
		MERGE_DISABLE,
		// One action with the first one's undo operations and the last one's do operations.
		MERGE_ENDS,
		// One action with the operations of both.
		MERGE_ALL,
	};

private:
	static constexpr uint64_t MERGE_MSEC = 800;
	static constexpr int MAX_ARGS = 5;

	enum OperationKind : int {
		OP_METHOD,
		OP_PROPERTY,
		OP_REFERENCE,
	};

	struct Operation {
		OperationKind kind = OP_REFERENCE;
		ObjectID object_id = 0;
		// Keeps the object alive when it is a resource.
		Ref<Resource> held_resource;
		StringName member_name;
		// A property's value is the first.
		Variant args[MAX_ARGS];
		int argcount = 0;
	};

	struct Action {
		String name;
		Vector<Operation> do_operations;
		Vector<Operation> undo_operations;
		uint64_t last_tick = 0;
	};

	// Oldest first. The one being recorded stands behind `current_action`.
	Vector<Action> actions;
	// The last one done; -1 when there is none.
	int current_action = -1;
	int action_level = 0;
	MergeMode merge_mode = MERGE_DISABLE;
	bool merging = false;
	uint64_t version = 1;
	int commit_depth = 0;

	static void _delete_referenced(const Vector<Operation> p_operations);
	void _discard_redo();
	void _add_operation(bool p_undo, OperationKind p_kind, Object *p_object, const StringName &p_member = StringName(),
			const Variant *const *p_args = nullptr, int p_argcount = 0);
	Variant _add_method_bind(bool p_undo, const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _add_do_method(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
		return _add_method_bind(false, p_args, p_argcount, r_error);
	}
	Variant _add_undo_method(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
		return _add_method_bind(true, p_args, p_argcount, r_error);
	}
	// By value: operations may record into this history.
	static void _process_operation_list(const Vector<Operation> p_operations);
	void _change_version(int p_by);

protected:
	static void _bind_methods();

public:
	~UndoRedo() override;

	// Actions created inside another one are part of it.
	void create_action(const String &p_name, MergeMode p_mode = MERGE_DISABLE);
	void commit_action();
	// Tells code that runs during `commit_action` that this is the first time.
	bool is_commiting_action() const { return commit_depth > 0; }

	// Calls pass the values up to the first nil one.
	void add_do_method(Object *p_object, const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void add_undo_method(Object *p_object, const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	void add_do_property(Object *p_object, const StringName &p_property, const Variant &p_value);
	void add_undo_property(Object *p_object, const StringName &p_property, const Variant &p_value);
	void add_do_reference(Object *p_object) { _add_operation(false, OP_REFERENCE, p_object); }
	void add_undo_reference(Object *p_object) { _add_operation(true, OP_REFERENCE, p_object); }

	// False when there is nothing left in that direction.
	bool redo();
	bool undo();
	bool has_undo() const { return current_action >= 0; }
	bool has_redo() const { return current_action + 1 < actions.size(); }
	void clear_history(bool p_increase_version = true);

	String get_current_action_name() const;
	// Changes with every step, and back with the opposite one.
	uint64_t get_version() const { return version; }
};
