/*
 * Keeps a list of recorded actions and plays their operations forwards or backwards.
 * `create_action` opens a slot just behind `current_action`, the add methods fill it through
 * `_add_operation`, and the outermost `commit_action` runs it by way of `redo`, so the first doing
 * and later ones take the same path. `current_action` splits the list into done and undone parts,
 * and this split also decides which referenced objects are deleted when actions are forgotten.
 * While `action_level` is above 0, undoing, redoing and clearing are refused.
 */
#include "core/object/undo_redo.h"

#include "core/engine/os.h"
#include "core/object/call_up_to_null.h"
#include "core/object/class_db.h"

UndoRedo::~UndoRedo() {
	// An action that is still being recorded goes the way of those that are undone.
	action_level = 0;
	// `clear_history` refuses to run while `action_level` is above 0, so the reset has to come
	// first.
	clear_history();
}

void UndoRedo::_delete_referenced(const Vector<Operation> p_operations) {
	for (const Operation &operation : p_operations) {
		// The lookup by id gives null for an object that has died meanwhile, so one that is listed
		// twice is deleted once.
		Object *object = operation.kind == OP_REFERENCE ? ObjectDB::get_instance(operation.object_id) : nullptr;
		// A `Reference` dies with its last holder.
		if (object && !Object::cast_to<Reference>(object)) {
			memdelete(object);
		}
	}
}

// Forgets the actions behind `current_action`: of four actions with `current_action` at 1, the
// first two stay and the do references of the last two are deleted. The list is copied and cut
// first, so a destructor that reaches this history no longer finds them.
void UndoRedo::_discard_redo() {
	const Vector<Action> all = actions;
	const int kept = current_action + 1;
	actions.resize(kept);
	for (int i = kept; i < all.size(); ++i) {
		_delete_referenced(all[i].do_operations);
	}
}

// Callers settle `current_action` first, so that listeners to the signal see the finished step.
void UndoRedo::_change_version(int p_by) {
	version += p_by;
	emit_signal("version_changed");
}

void UndoRedo::create_action(const String &p_name, MergeMode p_mode) {
	if (action_level == 0) {
		const uint64_t ticks = OS::get_singleton()->get_ticks_msec();
		_discard_redo();
		const int last = actions.size() - 1;
		// The time counts from the latest recording: after a tick of 1000, an action at 1799 still
		// merges and one at 1800 does not, and each merge renews the tick. Since `_discard_redo`
		// has run, the last action is one that is done, never an undone one.
		if (p_mode != MERGE_DISABLE && last >= 0 && actions[last].name == p_name && actions[last].last_tick + MERGE_MSEC > ticks) {
			// Recorded on, and done as a whole when it is committed.
			current_action = last - 1;
			Action &action = actions.write[last];
			action.last_tick = ticks;
			merge_mode = p_mode;
			merging = true;
			if (p_mode == MERGE_ENDS) {
				const Vector<Operation> replaced = action.do_operations;
				action.do_operations.clear();
				_delete_referenced(replaced);
			}
		} else {
			Action action;
			action.name = p_name;
			action.last_tick = ticks;
			actions.push_back(action);
			merge_mode = MERGE_DISABLE;
		}
	}
	// Only the outermost call chooses name and mode; an inner one just raises the level, and its
	// operations land in the same action.
	++action_level;
}

void UndoRedo::_add_operation(
		bool p_undo, OperationKind p_kind, Object *p_object, const StringName &p_member, const Variant *const *p_args, int p_argcount) {
	FAIL_NULL(p_object);
	FAIL_IF(action_level <= 0);
	FAIL_IF(current_action + 1 >= actions.size());
	FAIL_IF(p_kind == OP_REFERENCE && p_object->belongs_to_engine(), "The object belongs to the engine and can't be freed.");
	// The first recording already holds the way back to the start, so the undo operations of later
	// ones are left out.
	if (p_undo && merge_mode == MERGE_ENDS) {
		return;
	}
	Operation operation;
	operation.kind = p_kind;
	operation.object_id = p_object->get_instance_id();
	// The cast gives null for anything but a resource; other objects are remembered by id alone.
	operation.held_resource = Ref<Resource>(Object::cast_to<Resource>(p_object));
	operation.member_name = p_member;
	operation.argcount = MIN(p_argcount, MAX_ARGS);
	for (int i = 0; i < operation.argcount; ++i) {
		operation.args[i] = *p_args[i];
	}
	Action &action = actions.write[current_action + 1];
	(p_undo ? action.undo_operations : action.do_operations).push_back(operation);
}

void UndoRedo::add_do_method(Object *p_object, const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3,
		const Variant &p4, const Variant &p5) {
	const Variant *args[MAX_ARGS] = { &p1, &p2, &p3, &p4, &p5 };
	_add_operation(false, OP_METHOD, p_object, p_method, args, MAX_ARGS);
}

void UndoRedo::add_undo_method(Object *p_object, const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3,
		const Variant &p4, const Variant &p5) {
	const Variant *args[MAX_ARGS] = { &p1, &p2, &p3, &p4, &p5 };
	_add_operation(true, OP_METHOD, p_object, p_method, args, MAX_ARGS);
}

void UndoRedo::add_do_property(Object *p_object, const StringName &p_property, const Variant &p_value) {
	const Variant *args = &p_value;
	_add_operation(false, OP_PROPERTY, p_object, p_property, &args, 1);
}

void UndoRedo::add_undo_property(Object *p_object, const StringName &p_property, const Variant &p_value) {
	const Variant *args = &p_value;
	_add_operation(true, OP_PROPERTY, p_object, p_property, &args, 1);
}

Variant UndoRedo::_add_method_bind(bool p_undo, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	constexpr Variant::Type expected[] = { Variant::OBJECT, Variant::STRING };
	r_error.argument = 0;
	if (p_argcount < 2) {
		r_error.error = Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS;
		return Variant();
	}
	// Checked here because a vararg call arrives with unchecked types; `argument` tells the caller
	// which of the two was wrong.
	for (int i = 0; i < 2; ++i) {
		if (p_args[i]->get_type() != expected[i]) {
			r_error.error = Variant::CallError::CALL_ERROR_INVALID_ARGUMENT;
			r_error.argument = i;
			r_error.expected = expected[i];
			return Variant();
		}
	}
	r_error.error = Variant::CallError::CALL_OK;
	// The values to pass begin behind object and method: a call with an object, a method, 3 and 4
	// has a `p_argcount` of 4 and stores two values.
	_add_operation(p_undo, OP_METHOD, *p_args[0], *p_args[1], p_args + 2, p_argcount - 2);
	return Variant();
}

void UndoRedo::commit_action() {
	FAIL_IF(action_level <= 0);
	if (--action_level > 0) {
		return;
	}
	// The merged action was counted when it was first done. At version 5 this goes down to 4, and
	// `redo` brings it back to 5.
	if (merging) {
		// Doing the action again counts it up again.
		--version;
		merging = false;
	}
	// A counter instead of a flag, because an operation may commit another action while this one
	// is being done.
	++commit_depth;
	redo();
	--commit_depth;
}

void UndoRedo::_process_operation_list(const Vector<Operation> p_operations) {
	for (const Operation &operation : p_operations) {
		const ObjectHolder object(operation.object_id);
		if (!object) {
			continue;
		}
		// References match neither branch: they do nothing when an action runs and matter only
		// when it is forgotten.
		if (operation.kind == OP_METHOD) {
			const Variant *args[MAX_ARGS];
			for (int i = 0; i < MAX_ARGS; ++i) {
				args[i] = &operation.args[i];
			}
			Variant::CallError error;
			const int count = call_up_to_null(object.get(), operation.member_name, args, operation.argcount, error);
			if (error.error != Variant::CallError::CALL_OK) {
				PRINT_ERROR("Error calling method from signal '" + operation.member_name +
						"': " + Variant::get_call_error_text(object.get(), operation.member_name, args, count, error));
			}
		} else if (operation.kind == OP_PROPERTY) {
			object->set(operation.member_name, operation.args[0]);
		}
	}
}

bool UndoRedo::redo() {
	FAIL_IF_V(action_level > 0, false);
	if (!has_redo()) {
		return false;
	}
	// Moved before the operations run: if one of them creates an action, `_discard_redo` then
	// keeps the action being done, and if one clears the history, the index stays at -1.
	++current_action;
	_process_operation_list(actions[current_action].do_operations);
	_change_version(1);
	return true;
}

bool UndoRedo::undo() {
	FAIL_IF_V(action_level > 0, false);
	if (!has_undo()) {
		return false;
	}
	// Here the index moves afterwards. When an operation has cleared the history it is already -1,
	// and the limit below keeps it from becoming -2.
	_process_operation_list(actions[current_action].undo_operations);
	// An operation may have cleared the history.
	current_action = MAX(current_action - 1, -1);
	_change_version(-1);
	return true;
}

// Deletes what the history owns on both sides: the do references of undone actions through
// `_discard_redo`, then the undo references of those that are done. The list is emptied before the
// second round, so destructors find no stale actions.
void UndoRedo::clear_history(bool p_increase_version) {
	FAIL_IF(action_level > 0);
	_discard_redo();
	const Vector<Action> forgotten = actions;
	actions.clear();
	current_action = -1;
	for (const Action &action : forgotten) {
		_delete_referenced(action.undo_operations);
	}
	if (p_increase_version) {
		_change_version(1);
	}
}

String UndoRedo::get_current_action_name() const {
	FAIL_IF_V(action_level > 0, "");
	return has_undo() ? actions[current_action].name : String();
}

void UndoRedo::_bind_methods() {
	// Only object and method are declared for the two vararg methods; the values behind them are
	// free in number and type.
	const auto method_info = [](const char *p_name) {
		return MethodInfo(p_name, PropertyInfo(Variant::OBJECT, "object"), PropertyInfo(Variant::STRING, "method"));
	};
	ClassDB::bind_method({ "create_action", "name", "merge_mode" }, &UndoRedo::create_action, MERGE_DISABLE);
	ClassDB::bind_method({ "commit_action" }, &UndoRedo::commit_action);
	ClassDB::bind_method({ "is_commiting_action" }, &UndoRedo::is_commiting_action);
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "add_do_method", &UndoRedo::_add_do_method, method_info("add_do_method"), Vector<Variant>(), false);
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "add_undo_method", &UndoRedo::_add_undo_method, method_info("add_undo_method"), Vector<Variant>(), false);
	ClassDB::bind_method({ "add_do_property", "object", "property", "value" }, &UndoRedo::add_do_property);
	ClassDB::bind_method({ "add_undo_property", "object", "property", "value" }, &UndoRedo::add_undo_property);
	ClassDB::bind_method({ "add_do_reference", "object" }, &UndoRedo::add_do_reference);
	ClassDB::bind_method({ "add_undo_reference", "object" }, &UndoRedo::add_undo_reference);
	ClassDB::bind_method({ "clear_history", "increase_version" }, &UndoRedo::clear_history, true);
	ClassDB::bind_method({ "get_current_action_name" }, &UndoRedo::get_current_action_name);
	ClassDB::bind_method({ "has_undo" }, &UndoRedo::has_undo);
	ClassDB::bind_method({ "has_redo" }, &UndoRedo::has_redo);
	ClassDB::bind_method({ "get_version" }, &UndoRedo::get_version);
	ClassDB::bind_method({ "redo" }, &UndoRedo::redo);
	ClassDB::bind_method({ "undo" }, &UndoRedo::undo);

	BIND_SIGNAL(MethodInfo("version_changed"));
	BIND_ENUM_CONSTANT(MERGE_DISABLE);
	BIND_ENUM_CONSTANT(MERGE_ENDS);
	BIND_ENUM_CONSTANT(MERGE_ALL);
}
