/*
 * Carries out script instructions that the interpreter cannot finish in a few machine steps:
 * operators, element and member access, type checks and casts, construction, calls, loop starts
 * and debugger stops. Operands name slots of the frame, and a result goes to the slot given by the
 * instruction, commonly after passing through a local because that slot may also be an operand. A
 * failing operation hands its text to the frame's fail() and returns what that returns. Calls try
 * a directly bound method first and fall back to a call by name, and both routes report errors
 * through one routine. Name lookups are remembered per thread and in the instruction itself, where
 * atomics publish them to other threads.
 */
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/variant/variant_call.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_binding.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

// What a name stands for in a script.

const ZBScriptBinding *ZBScriptInterpreter::_bind(
		Thread &p_thread, const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script) {
	const StringName &name = p_frame.get_name(p_instruction.c);
	// Mixes the addresses of the name and the script, so that one name used on two scripts tends
	// to land in different places. Two pairs may still share a place; then the later one replaces
	// the earlier, and the check below compares both name and script before an entry is used.
	const uintptr_t key = reinterpret_cast<uintptr_t>(name.data_unique_pointer()) / 16 + reinterpret_cast<uintptr_t>(p_script) / 64;
	auto &recent = p_thread.recent_bindings[key % std::size(p_thread.recent_bindings)];
	// An unused entry has the name of an empty text.
	if (unlikely(!recent.binding || recent.name != name.data_unique_pointer() ||
				recent.binding->script.load(std::memory_order_acquire) != p_script)) {
		// Only a miss asks the script. The entry takes the name pointer and the binding together,
		// since the check above needs both to recognise it later.
		recent = { name.data_unique_pointer(), p_script->get_binding(name) };
	}
	// Where objects of several classes come by, the instruction stays bound to one of them.
	if (!__atomic_load_n(&p_instruction.binding, __ATOMIC_ACQUIRE)->script.load(std::memory_order_relaxed)) {
		// Written only while the instruction's binding belongs to no script. The release order
		// pairs with the acquiring loads of this field, so a thread that sees the pointer also
		// sees the contents of the binding behind it.
		__atomic_store_n(&p_instruction.binding, recent.binding, __ATOMIC_RELEASE);
	}
	return recent.binding;
}

// Empties only this thread's table, so that the next _bind() of a name asks its script again.
// Bindings already stored in instructions stay as they are.
void ZBScriptInterpreter::forget_bindings() {
	for (auto &recent : thread.recent_bindings) {
		recent = {};
	}
}

// Operators.

bool ZBScriptInterpreter::_evaluate(
		ZBScriptFrame &p_frame, Variant::Operator p_operator, const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	// For `text += more`, where the left operand is also the destination. With `text += text` the
	// right operand would be the very string that is growing, so that case takes the general way
	// below.
	if (&p_a == &r_ret && &p_b != &r_ret && p_operator == Variant::OP_ADD && p_a.get_type() == Variant::STRING &&
			p_b.get_type() == Variant::STRING) {
		// Text that grows in place.
		VariantOp::get<String>(r_ret) += VariantOp::get<String>(p_b);
		return true;
	}
	// Kept apart from r_ret, which may be one of the operands: a failed evaluation must leave both
	// untouched, as the message below names their types.
	Variant result;
	bool is_valid;
	Variant::evaluate(p_operator, p_a, p_b, result, is_valid);
	if (likely(is_valid)) {
		r_ret = std::move(result);
		return true;
	}
	const String in_operator = " in operator '" + Variant::get_operator_name(p_operator) + "'.";
	// A failed evaluation may leave a text as its result. That text is the reason and takes the
	// place of the general message about operand types.
	if (result.get_type() == Variant::STRING) {
		return p_frame.fail(String(result) + in_operator);
	}
	return p_frame.fail("Invalid operands '" + Variant::get_type_name(p_a.get_type()) + "' and '" + Variant::get_type_name(p_b.get_type()) +
			"'" + in_operator);
}

// The return value says whether the comparison could be made at all; its outcome is in r_result,
// which is not set on failure.
bool ZBScriptInterpreter::_compare(
		ZBScriptFrame &p_frame, Variant::Operator p_operator, const Variant &p_a, const Variant &p_b, bool &r_result) {
	if (p_operator <= Variant::OP_NOT_EQUAL && p_a.get_type() == Variant::STRING && p_b.get_type() == Variant::STRING) {
		// One expression serves both operators. For "a" and "b" the texts are unequal, so the left
		// side is false: OP_EQUAL gives false == true, which is false, and OP_NOT_EQUAL gives
		// false == false, which is true.
		r_result = (VariantOp::get<String>(p_a) == VariantOp::get<String>(p_b)) == (p_operator == Variant::OP_EQUAL);
		return true;
	}
	if (p_operator <= Variant::OP_NOT_EQUAL && p_b.get_type() == Variant::NIL) {
		// A value of type OBJECT that has no object key counts as null, although its type is not
		// NIL. Only a null on the right is handled here; a null on the left with something else on
		// the right goes to _evaluate().
		const bool is_nil = p_a.get_type() == Variant::OBJECT ? !VariantOp::get_object_key(p_a) : p_a.get_type() == Variant::NIL;
		r_result = is_nil == (p_operator == Variant::OP_EQUAL);
		return true;
	}
	Variant result;
	if (!_evaluate(p_frame, p_operator, p_a, p_b, result)) {
		return false;
	}
	r_result = result;
	return true;
}

// The right operand is a number stored in the instruction itself, so only slot a is read. The
// temporary made from it can never be the destination, which leaves the in-place branch of
// _evaluate() to texts alone.
bool ZBScriptInterpreter::_evaluate_integer(
		ZBScriptFrame &p_frame, Variant::Operator p_operator, const ZBScriptInstruction &p_instruction) {
	return _evaluate(p_frame, p_operator, p_frame.at(p_instruction.a), Variant(p_instruction.integer), p_frame.at(p_instruction.d));
}

bool ZBScriptInterpreter::_compare_integer(
		ZBScriptFrame &p_frame, Variant::Operator p_operator, const ZBScriptInstruction &p_instruction, bool &r_result) {
	return _compare(p_frame, p_operator, p_frame.at(p_instruction.a), Variant(p_instruction.integer), r_result);
}

// Elements and members.

static String quote_key(const Variant &p_key) {
	const String key = p_key;
	// A key whose text is empty would appear in the message as a bare pair of quotes, so its type
	// is named instead.
	return key.empty() ? "of type '" + ZBScriptFunction::describe_value_type(p_key) + "'" : "'" + key + "'";
}

bool ZBScriptInterpreter::_get_keyed(ZBScriptFrame &p_frame, const Variant &p_base, const Variant &p_key, Variant &r_ret) {
	bool is_valid;
	// Read into a local first: r_ret may be the slot of the base or the key, and the message below
	// still describes both.
	Variant value = p_base.get(p_key, &is_valid);
	if (unlikely(!is_valid)) {
		return p_frame.fail(
				"Invalid get index " + quote_key(p_key) + " (on base: '" + ZBScriptFunction::describe_value_type(p_base) + "').");
	}
	r_ret = std::move(value);
	return true;
}

// After `node.multiplayer.refuse_new_network_connections = true` the object comes back to a property that may hold no other.
static bool is_held_already(const Variant &p_base, const StringName &p_name, const Variant &p_value) {
	if (p_base.get_type() != Variant::OBJECT || p_value.get_type() != Variant::OBJECT) {
		return false;
	}
	const Object *object = p_base;
	bool is_valid = false;
	// The order matters: get() fills in is_valid, which is therefore read last. A null object ends
	// the test before anything is read from it, and the caller then goes on to its error.
	return object && object->get(p_name, &is_valid) == p_value && is_valid;
}

bool ZBScriptInterpreter::_set_keyed(ZBScriptFrame &p_frame, Variant &p_base, const Variant &p_key, const Variant &p_value) {
	// Dictionaries skip the general setter. A key that is not there yet is inserted, so this
	// branch cannot fail.
	if (likely(p_base.get_type() == Variant::DICTIONARY)) {
		VariantOp::get<Dictionary>(p_base)[p_key] = p_value;
		return true;
	}
	bool is_valid;
	p_base.set(p_key, p_value, &is_valid);
	return likely(is_valid) || is_held_already(p_base, p_key, p_value) ||
			p_frame.fail("Invalid set index " + quote_key(p_key) + " (on base: '" + ZBScriptFunction::describe_value_type(p_base) +
					"') with value of type '" + ZBScriptFunction::describe_value_type(p_value) + "'");
}

// True only for two pool arrays of the same type that read from the same memory, which means that
// one is a copy of the other and neither has been written since. Every other type gives false.
static bool share_elements(const Variant &p_a, const Variant &p_b) {
	return p_a.get_type() == p_b.get_type() && VariantOp::dispatch(p_a.get_type(), [&]<typename T>() {
		if constexpr (VariantOp::IS_POOL_ARRAY<T>) {
			return VariantOp::get<T>(p_a).read().ptr() == VariantOp::get<T>(p_b).read().ptr();
		}
		return false;
	});
}

// For `holder.array[key] = value`, where the array was loaded into a slot and a later instruction
// stores it back. Writing to the slot would copy all elements, as holder and slot share them, so
// the element is written in the holder itself. True means that this is done. False means that the
// holder is unchanged and the slot still has the array, so the ordinary steps can follow.
bool ZBScriptInterpreter::_set_held_element(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	Variant &array = p_frame.at(p_instruction.a);
	const Variant &key = p_frame.at(p_instruction.b), &value = p_frame.at(p_instruction.c);
	// Making a text of an object may run a script.
	if (array.get_type() < Variant::POOL_BYTE_ARRAY || value.get_type() >= Variant::OBJECT) {
		// Relies on the order of Variant::Type: pool arrays come last, and OBJECT, DICTIONARY and
		// the arrays follow the plain values. So only pool arrays with a plain value as the new
		// element go on from here.
		return false;
	}
	const void *const *handlers = get_handlers();
	// Here d is no slot but a distance in instructions: with d = 3 the store is the third
	// instruction after this one, and the loop below looks at the two in between.
	const ZBScriptInstruction &store = (&p_instruction)[p_instruction.d];
	// What it is held by may have a constant's name.
	for (const ZBScriptInstruction *step = &p_instruction + 1; step < &store; ++step) {
		if (step->handler == handlers[ZBScriptCode::LOAD_CLASS_CONSTANT]) {
			// Done ahead of its turn, since the store's container or key may be the slot that this
			// constant fills. A name without a constant gives null, which matches no kind of
			// holder below.
			const Variant *constant = _bind(thread, p_frame, *step, p_frame.script)->constant;
			p_frame.at(step->d) = constant ? *constant : Variant();
		}
	}
	// A named store has its key as a name in c; the other kind has it as a value in slot b.
	const bool is_named = store.handler == handlers[ZBScriptCode::SET_NAMED];
	Variant &container = p_frame.at(store.a);
	Variant *holder = nullptr;
	if (container.get_type() == Variant::DICTIONARY) {
		const Dictionary &table = VariantOp::get<Dictionary>(container);
		// Names are looked up as plain strings, so that `table.points` finds the entry "points".
		// An entry that is missing leaves no holder, and the ordinary store has to create it.
		holder = VariantOp::find(table, is_named ? Variant(String(p_frame.get_name(store.c))) : p_frame.at(store.b));
	} else if (container.get_type() == Variant::ARRAY && !is_named) {
		Array &list = VariantOp::get<Array>(container);
		const int64_t index = p_frame.at(store.b);
		// The cast folds two checks into one: an index of -1 becomes the largest unsigned number,
		// which is beyond every size. Negative indices thus find no holder and are left to the
		// ordinary steps.
		holder = uint64_t(index) < uint64_t(list.size()) ? &list[int(index)] : nullptr;
	} else if (container.get_type() == Variant::OBJECT && is_named) {
		const Object *object = container;
		ScriptInstance *instance = object ? object->get_script_instance() : nullptr;
		if (instance && ZBScriptInstance::is_own(*instance)) {
			ZBScriptInstance *typed = static_cast<ZBScriptInstance *>(instance);
			const auto *member = typed->script->get_member_indices().find(p_frame.get_name(store.c));
			// A member with a setter is passed over, because writing into its memory directly
			// would keep the setter from running.
			holder = member && member->value().setter.empty() ? &typed->members.ptrw()[member->value().index] : nullptr;
		}
	}
	// The holder may have received another value since the slot was loaded. Only while both share
	// their elements does a write to the holder mean the same as changing the slot and storing it
	// back.
	if (!holder || !share_elements(*holder, array)) {
		return false;
	}
	// Gives up the slot's share before the write, so that it no longer forces the holder to copy
	// its elements. It has to come after the comparison above, which needs the slot's array.
	array.clear();
	bool is_valid;
	holder->set(key, value, &is_valid);
	if (unlikely(!is_valid)) {
		// The key or value was refused, for example an index past the end. The slot gets its array
		// back, so that the ordinary steps meet the same state and can report the error.
		array = *holder;
	}
	return is_valid;
}

bool ZBScriptInterpreter::_get_named(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &base = p_frame.at(p_instruction.a);
	const StringName &name = p_frame.get_name(p_instruction.c);
	bool is_valid;
	// The destination may be the slot of the base, so the value waits in a local until the base is
	// no longer needed for the message.
	Variant value = base.get_named(name, &is_valid);
	if (unlikely(!is_valid)) {
		String text = "Invalid get index '" + name + "' (on base: '" + ZBScriptFunction::describe_value_type(base) + "').";
		// Reading a method as if it were a property is answered with a hint: for a method `size`,
		// the text suggests `.size()` or a funcref.
		if (base.has_method(name)) {
			text += " Did you mean '." + name + "()' or funcref(obj, \"" + name + "\") ?";
		}
		return p_frame.fail(text);
	}
	p_frame.at(p_instruction.d) = std::move(value);
	return true;
}

bool ZBScriptInterpreter::_set_named(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	Variant &base = p_frame.at(p_instruction.a);
	const Variant &value = p_frame.at(p_instruction.b);
	const StringName &name = p_frame.get_name(p_instruction.c);
	bool is_valid;
	base.set_named(name, value, &is_valid);
	// The three parts run in order and stop at the first that holds: the setter accepted the
	// value, or the property already has this same object, or the frame fails.
	return likely(is_valid) || is_held_already(base, name, value) ||
			p_frame.fail("Invalid set index '" + name + "' (on base: '" + ZBScriptFunction::describe_value_type(base) +
					"') with value of type '" + ZBScriptFunction::describe_value_type(value) + "'.");
}

// Asks ClassDB for the property of the owner's engine class, so the owner's script has no part in
// the lookup.
bool ZBScriptInterpreter::get_owner_property(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const StringName &name = p_frame.get_name(p_instruction.c);
	Variant value;
	Object *owner = p_frame.get_owner();
	if (unlikely(!owner || !ClassDB::get_property(owner, name, value))) {
		return p_frame.fail("Internal error getting property: " + name);
	}
	p_frame.at(p_instruction.d) = std::move(value);
	return true;
}

bool ZBScriptInterpreter::set_owner_property(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const StringName &name = p_frame.get_name(p_instruction.c);
	const Variant &value = p_frame.at(p_instruction.a);
	bool is_valid = true;
	Object *owner = p_frame.get_owner();
	// Two different failures are told apart: set_property() returns false when the class has no
	// such property, while is_valid turns false when the property refuses the value. The second is
	// judged further below.
	if (unlikely(!owner || !ClassDB::set_property(owner, name, value, &is_valid))) {
		return p_frame.fail("Internal error setting property: " + name);
	}
	// After `root.name = "top"` the object comes back to a property that may hold no other.
	Variant held;
	// The owner is fetched again rather than reused, as the setter that has just run may have done
	// away with it. Reading the property back is worth it only for objects; any other refused
	// value fails at once.
	return likely(is_valid) ||
			(value.get_type() == Variant::OBJECT && (owner = p_frame.get_owner()) && ClassDB::get_property(owner, name, held) &&
					held == value) ||
			p_frame.fail("Error setting property '" + name + "' with value of type " + Variant::get_type_name(value.get_type()) + ".");
}

// Types.

static bool is_script_of(Object *p_object, const Script *p_script) {
	// Climbs from the object's own script through its bases. If C extends B and B extends A, a
	// test against A visits C, B and A and stops there with a valid reference; a test against an
	// unrelated script runs off the end and stops with none.
	ScriptInstance *instance = p_object->get_script_instance();
	Ref<Script> script = instance ? instance->get_script() : Ref<Script>();
	while (script.is_valid() && script.ptr() != p_script) {
		script = script->get_base_script();
	}
	return script.is_valid();
}

// Null and values that are no objects give false without an error. Errors are kept for a right
// operand that is no class and for a left operand whose object is gone.
bool ZBScriptInterpreter::is_instance(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a), &type = p_frame.at(p_instruction.b);
	Object *class_object = type.get_type() == Variant::OBJECT ? type.operator Object *() : nullptr;
	if (!class_object) {
		return p_frame.fail("Right operand of 'is' is not a class.");
	}
	bool is_instance = false;
	if (value.get_type() == Variant::OBJECT && value.get_object_instance_id()) {
		Object *object = value;
		// The value has an instance id but yields no object: it once referred to one that has
		// since been freed. A plain null has no id and never gets here.
		if (!object) {
			return p_frame.fail("Left operand of 'is' was already freed.");
		}
		if (const QNRScript *script = Object::cast_to<QNRScript>(class_object)) {
			ScriptInstance *instance = object->get_script_instance();
			// The language is compared first, so that an instance of another script language gives
			// false without a walk through its bases.
			is_instance = instance && instance->get_language() == ZBScriptLanguage::get_singleton() && is_script_of(object, script);
		} else if (const ZBScriptNativeClass *native = Object::cast_to<ZBScriptNativeClass>(class_object)) {
			is_instance = ClassDB::is_parent_class(object->get_class_name(), native->get_name());
		} else {
			return p_frame.fail("Right operand of 'is' is not a class (type: '" + class_object->get_class() + "').");
		}
	}
	p_frame.at(p_instruction.d) = is_instance;
	return true;
}

bool ZBScriptInterpreter::is_builtin_type(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	// Here b is the number of a type, not a slot. The match is exact: the real number 1.0 is no
	// INT, although it could be converted to one.
	const bool is_type = p_frame.at(p_instruction.a).get_type() == p_instruction.b;
	p_frame.at(p_instruction.d) = is_type;
	return true;
}

// Converts the value to the declared type instead of merely checking it: the integer 3 assigned to
// a variable of type REAL is stored as 3.0.
bool ZBScriptInterpreter::_typed_assign(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a);
	const Variant::Type type = Variant::Type(p_instruction.c);
	// Has to come before construct(), which also accepts conversions that an assignment must
	// refuse. A cast leaves this test out and relies on construct() alone.
	if (!Variant::can_convert_strict(value.get_type(), type)) {
		return p_frame.fail("Trying to assign value of type '" + Variant::get_type_name(value.get_type()) + "' to a variable of type '" +
				Variant::get_type_name(type) + "'.");
	}
	const Variant *args[] = { &value };
	Variant::CallError error;
	p_frame.at(p_instruction.d) = Variant::construct(type, args, 1, error);
	return true;
}

// Null passes as an object in assignments and casts to classes, so callers must expect a null
// pointer once they have taken the object out.
static bool is_object_or_nil(const Variant &p_value) { return p_value.get_type() == Variant::OBJECT || p_value.get_type() == Variant::NIL; }

// Logs the given condition and then fails the frame. It returns what fail() returns, so that a
// caller can leave with it in one statement.
static bool fail_missing_class(ZBScriptFrame &p_frame, const char *p_condition) {
	err_print_error_with_string_error("ZBScriptFunction::call", "modules/zbscript/zbscript_function", 0,
			"Condition ' " + String(p_condition) + " ' is true. Breaking..:");
	return p_frame.fail("Internal Script Error! - not a class (report please).");
}

static String get_script_file(const Ref<Script> &p_script) { return p_script.is_valid() ? p_script->get_path().get_file() : String(); }

// Slot b holds the engine class as an object, and c is not used. Unlike cast_native(), an object
// of another class is an error here, not a null.
bool ZBScriptInterpreter::typed_assign_native(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a);
	const ZBScriptNativeClass *type = Object::cast_to<ZBScriptNativeClass>(p_frame.at(p_instruction.b).operator Object *());
	if (!type) {
		return fail_missing_class(p_frame, "!nc");
	}
	const auto fail = [&](const String &p_given) {
		return p_frame.fail("Trying to assign value of type '" + p_given + "' to a variable of type '" + type->get_name() + "'.");
	};
	if (!is_object_or_nil(value)) {
		return fail(Variant::get_type_name(value.get_type()));
	}
	Object *object = value;
	// Compares class names along the engine's inheritance, so a derived class fits a variable of
	// its base. A null object fits every class.
	if (object && !ClassDB::is_parent_class(object->get_class_name(), type->get_name())) {
		return fail(object->get_class());
	}
	p_frame.at(p_instruction.d) = value;
	return true;
}

bool ZBScriptInterpreter::typed_assign_script(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a);
	const Ref<Script> type = p_frame.at(p_instruction.b);
	if (type.is_null()) {
		return fail_missing_class(p_frame, "!base_type");
	}
	const String to_type = "to a variable of type '" + get_script_file(type) + "'.";
	if (!is_object_or_nil(value)) {
		return p_frame.fail("Trying to assign a non-object value " + to_type);
	}
	Object *object = value;
	if (object && !is_script_of(object, type.ptr())) {
		ScriptInstance *instance = object->get_script_instance();
		// For the message only: an object with a script is named by its script's file, one without
		// by its engine class.
		const String given = instance ? get_script_file(instance->get_script()) : object->get_class();
		return p_frame.fail("Trying to assign value of type '" + given + "' " + to_type);
	}
	p_frame.at(p_instruction.d) = value;
	return true;
}

bool ZBScriptInterpreter::cast_builtin(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant::Type type = Variant::Type(p_instruction.c);
	const Variant *args[] = { &p_frame.at(p_instruction.a) };
	Variant::CallError error;
	// The destination is written before the outcome is known, so it also changes when the cast
	// fails.
	p_frame.at(p_instruction.d) = Variant::construct(type, args, 1, error);
	return error.error == Variant::CallError::CALL_OK ||
			p_frame.fail("Invalid cast: could not convert value to '" + Variant::get_type_name(type) + "'.");
}

// An object of another class becomes null and the script goes on, while a value that is no object
// at all fails.
bool ZBScriptInterpreter::cast_native(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a);
	const ZBScriptNativeClass *type = Object::cast_to<ZBScriptNativeClass>(p_frame.at(p_instruction.b).operator Object *());
	if (!type) {
		return fail_missing_class(p_frame, "!nc");
	}
	if (!is_object_or_nil(value)) {
		return p_frame.fail("Invalid cast: can't convert a non-object value to an object type.");
	}
	Object *object = value;
	const bool fits = !object || ClassDB::is_parent_class(object->get_class_name(), type->get_name());
	p_frame.at(p_instruction.d) = fits ? value : Variant();
	return true;
}

bool ZBScriptInterpreter::cast_script(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const Variant &value = p_frame.at(p_instruction.a);
	const Ref<Script> type = p_frame.at(p_instruction.b);
	if (type.is_null()) {
		return fail_missing_class(p_frame, "!base_type");
	}
	if (!is_object_or_nil(value)) {
		return p_frame.fail("Trying to assign a non-object value to a variable of type '" + get_script_file(type) + "'.");
	}
	Object *object = value;
	// Null stays null, and an object whose script is not derived from the type becomes null as
	// well. Neither is an error.
	p_frame.at(p_instruction.d) = object && is_script_of(object, type.ptr()) ? value : Variant();
	return true;
}

// Making values.

void ZBScriptInterpreter::_collect_arguments(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	// The operand list starts with its own length: a call with two arguments has 2 at index b,
	// followed by two slots. The same count is read again as operands[b] by the functions that use
	// the arguments.
	const int *operands = p_frame.code->operands.ptr() + p_instruction.b;
	const int count = *operands++;
	const Variant **args = p_frame.get_call_args();
	for (int i = 0; i < count; ++i) {
		// Pointers to the slots are passed, not copies. Anything written to one of these slots
		// before the call is over, the destination included, would change an argument.
		args[i] = &p_frame.at(operands[i]);
	}
}

bool ZBScriptInterpreter::construct(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	_collect_arguments(p_frame, p_instruction);
	const Variant::Type type = Variant::Type(p_instruction.c);
	Variant::CallError error;
	// The destination may be the slot of an argument, so it is written only after the error text,
	// which describes the arguments, can no longer be needed.
	Variant value = Variant::construct(type, p_frame.get_call_args(), p_frame.code->operands[p_instruction.b], error);
	if (unlikely(error.error != Variant::CallError::CALL_OK)) {
		return p_frame.fail(ZBScriptFunction::get_call_error_text(error, "'" + Variant::get_type_name(type) + "' constructor",
				p_frame.get_call_args(), p_frame.code->operands[p_instruction.b]));
	}
	p_frame.at(p_instruction.d) = std::move(value);
	return true;
}

bool ZBScriptInterpreter::construct_array(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const int *operands = p_frame.code->operands.ptr() + p_instruction.b;
	const int count = *operands++;
	Vector<Variant> elements;
	elements.resize(count);
	Variant *element = elements.ptrw();
	for (int i = 0; i < count; ++i) {
		// A negative operand means that the slot may give up its value: -6 stands for ~(-6), which
		// is slot 5. The complement is used rather than the minus sign so that slot 0 can be
		// marked too, as -1. Such a slot must not be read again before it gets a new value.
		if (operands[i] < 0) {
			element[i] = std::move(p_frame.at(~operands[i]));
		} else {
			element[i] = p_frame.at(operands[i]);
		}
	}
	p_frame.at(p_instruction.d) = Array(elements);
	return true;
}

bool ZBScriptInterpreter::construct_dictionary(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const int *operands = p_frame.code->operands.ptr() + p_instruction.b;
	const int count = *operands++;
	Dictionary dictionary;
	// Follows the same sign rule as construct_array() and returns a value of its own in both
	// cases.
	const auto take = [&](int p_operand) { return p_operand < 0 ? std::move(p_frame.at(~p_operand)) : Variant(p_frame.at(p_operand)); };
	for (int i = 0; i < count; i += 2) {
		// Operands alternate between key and value, so a count of 4 means two pairs. The key is
		// taken in a statement of its own, which fixes the order. If a key comes twice, the later
		// value replaces the earlier.
		const Variant key = take(operands[i]);
		dictionary[key] = take(operands[i + 1]);
	}
	p_frame.at(p_instruction.d) = dictionary;
	return true;
}

// Calls.

bool ZBScriptInterpreter::_fail_call(
		ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const Variant &p_base, Variant::CallError p_error) {
	const Variant **args = p_frame.get_call_args();
	const int count = p_frame.code->operands[p_instruction.b];
	const bool has_arguments = count > 0;
	String method = p_frame.get_name(p_instruction.c);
	// The method really meant: for `thing.call("open", 1)` it is `open`. It is worked out here
	// because `method` is rewritten below to serve the message.
	const StringName called = method == "call" && has_arguments ? StringName(*args[0]) : StringName(method);
	const String base = ZBScriptFunction::describe_value_type(p_base);
	const auto name_indirect_call = [&](const char *p_via) {
		// In an indirect call the first argument is the method's name, so the error counts from
		// the one after it. Argument 0 of `open` in `thing.call("open", 1)` is args[1], and adding
		// one makes the message describe the 1 and not the name.
		method = String(*args[0]) + p_via;
		if (p_error.error == Variant::CallError::CALL_ERROR_INVALID_ARGUMENT) {
			++p_error.argument;
		}
	};
	if (method == "call" && has_arguments) {
		name_indirect_call(" (via call)");
	} else if (method == "free" && p_error.error == Variant::CallError::CALL_ERROR_INVALID_METHOD) {
		// A refused free() comes back as an invalid method, which would read as if free() did not
		// exist. The actual reasons are told apart here, from the most specific to the last that
		// is left.
		if (p_base.is_ref()) {
			return p_frame.fail("Attempted to free a reference.");
		}
		if (const Object *object = p_base; object && object->belongs_to_engine()) {
			return p_frame.fail("Attempted to free an object that belongs to the engine.");
		}
		if (p_base.get_type() == Variant::OBJECT) {
			return p_frame.fail("Attempted to free a locked object (calling or emitting).");
		}
	} else if (method == "call_recursive" && base == "TreeItem" && has_arguments) {
		name_indirect_call(" (via TreeItem.call_recursive)");
	}
	const String where = "function '" + method + "' in base '" + base + "'";
	// A base that is no object gives a null pointer here, and then only the general message
	// remains.
	const Object *object = p_base;
	const ScriptInstance *script = object ? object->get_script_instance() : nullptr;
	if (p_error.error == Variant::CallError::CALL_ERROR_INVALID_METHOD && script && script->has_method(called)) {
		// A script of another language, which has said why.
		return p_frame.fail("The " + where + " has failed.");
	}
	return p_frame.fail(ZBScriptFunction::get_call_error_text(p_error, where, args, count));
}

// Calls the function behind a built-in type's method directly, without a search by name or any
// conversion of arguments.
bool ZBScriptInterpreter::_call_builtin_method(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Variant &p_base) {
	const Variant::Type type = p_base.get_type();
	const ZBScriptBinding *binding = __atomic_load_n(&p_instruction.binding, __ATOMIC_ACQUIRE);
	// The binding is valid for one type only. Unlike bindings to scripts, it is replaced whenever
	// another type comes by, so a call that meets changing types looks its method up at each
	// change.
	if (unlikely(binding->builtin_type != type)) {
		binding = ZBScriptLanguage::get_singleton()->get_builtin_binding(type, p_frame.get_name(p_instruction.c));
		__atomic_store_n(&p_instruction.binding, binding, __ATOMIC_RELEASE);
	}
	const _VariantCall::Method *method = static_cast<const _VariantCall::Method *>(binding->builtin_method);
	const int *operands = p_frame.code->operands.ptr() + p_instruction.b;
	const int count = *operands++;
	// Whatever needs more than the call itself takes the long way, and so do the methods of arrays that call back: these take several
	// arguments.
	bool fits = method && method->data->arg_count == count && (count < 2 || type != Variant::ARRAY);
	const Variant **args = p_frame.get_call_args();
	for (int i = 0; i < count && fits; ++i) {
		args[i] = &p_frame.at(operands[i]);
		const Variant::Type declared = method->data->args[i].type;
		// NIL as the declared type accepts anything; otherwise the types must be equal. An integer
		// given where a real number is declared therefore takes the long way, which converts it.
		// So does a call that leaves out optional arguments, as the counts then differ.
		fits = declared == Variant::NIL || declared == args[i]->get_type();
	}
	if (unlikely(!fits)) {
		return _call_by_name(p_frame, p_instruction, p_base);
	}
	Variant result;
	// Nothing is checked from here on: the function trusts the count and types established above.
	// Its result waits in a local because the destination may be the slot of the base or of an
	// argument.
	method->data->func(result, p_base, args);
	p_frame.at(p_instruction.d) = std::move(result);
	return true;
}

bool ZBScriptInterpreter::_call_by_name(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Variant &p_base) {
	_collect_arguments(p_frame, p_instruction);
	const Variant **args = p_frame.get_call_args();
	const int count = p_frame.code->operands[p_instruction.b];
	// The methods of arrays that call back take several arguments.
	Variant held;
	if ((p_instruction.a & ZBScriptCode::BASE_MASK) != ZBScriptCode::BASE_FRAME &&
			(p_base.get_type() == Variant::OBJECT || (p_base.get_type() == Variant::ARRAY && count > 1))) {
		// A base outside the frame, such as a member, can be replaced by the code that is called.
		// The copy keeps the object or array alive until the call is over.
		held = p_base;
	}
	// Zero stands for not measuring, and the test after the call relies on it.
	const uint64_t start_time = ZBScriptLanguage::profiling ? OS::get_singleton()->get_ticks_usec() : 0;
	Variant::CallError error;
	// The result goes straight to its slot, unlike in the direct calls. The arguments are pointers
	// into the frame, so it is call_ptr() that reads them before this slot is written.
	p_base.call_ptr(p_frame.get_name(p_instruction.c), args, count, &p_frame.at(p_instruction.d), error);
	if (unlikely(start_time && p_frame.flags & ZBScriptFrame::IS_OBSERVED)) {
		p_frame.observation.call_time += OS::get_singleton()->get_ticks_usec() - start_time;
	}
	return likely(error.error == Variant::CallError::CALL_OK) || _fail_call(p_frame, p_instruction, p_base, error);
}

// Finds the method for the object's class, in the instruction's binding if possible. Null tells
// _call_engine_method() to call by name.
const MethodBind *ZBScriptInterpreter::_find_engine_method(
		const ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const Object *p_object) {
	const StringName &class_name = p_object->get_class_name(), &name = p_frame.get_name(p_instruction.c);
	const ZBScriptBinding *binding = __atomic_load_n(&p_instruction.binding, __ATOMIC_ACQUIRE);
	if (likely(binding->engine_class == class_name.data_unique_pointer())) {
		return binding->engine_method;
	}
	// A script object can also answer to functions and constants of the script it stands for,
	// which the engine's class does not list. It is therefore left to the call by name.
	if (Object::cast_to<Script>(p_object)) {
		return nullptr;
	}
	// Where objects of several classes come by, the instruction stays bound to one of them.
	if (!binding->engine_class && !binding->script.load(std::memory_order_relaxed)) {
		// Only a binding that is still free is replaced. If objects of two classes alternate at
		// this call, the first class seen stays bound, and the second is looked up in ClassDB each
		// time.
		binding = ZBScriptLanguage::get_singleton()->get_engine_binding(class_name, name);
		__atomic_store_n(&p_instruction.binding, binding, __ATOMIC_RELEASE);
		return binding->engine_method;
	}
	return ClassDB::get_method(class_name, name);
}

bool ZBScriptInterpreter::_call_engine_method(
		ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, Object *p_object, Variant &p_base, const MethodBind *p_method) {
	// While profiling, every call takes the way by name, because that is where its time is
	// measured.
	if (unlikely(!p_method || ZBScriptLanguage::profiling)) {
		return _call_by_name(p_frame, p_instruction, p_base);
	}
	_collect_arguments(p_frame, p_instruction);
	// Keeps a reference-counted object alive during the call if the base lies outside the frame,
	// where the method might cause it to be replaced. An object without a reference count yields
	// an empty reference.
	const RefPtr held = (p_instruction.a & ZBScriptCode::BASE_MASK) != ZBScriptCode::BASE_FRAME
			? RefPtr(VariantOp::get<VariantOp::ObjectSlot>(p_base).get_reference())
			: RefPtr();
	Variant::CallError error;
	Variant result;
	{
		// As long as the lock exists the object cannot be freed, and free() reports it as locked.
		// The braces end it before the result is stored, since the destination may be the slot
		// that held the object.
		const Object::CallLock lock(p_object);
		result = p_method->call(p_object, p_frame.get_call_args(), p_frame.code->operands[p_instruction.b], error);
	}
	if (unlikely(error.error != Variant::CallError::CALL_OK)) {
		return _fail_call(p_frame, p_instruction, p_base, error);
	}
	p_frame.at(p_instruction.d) = std::move(result);
	return true;
}

bool ZBScriptInterpreter::_call_own_engine_method(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	Object *owner = p_frame.instance->owner;
	// The owner has no slot of its own, so a local value serves as the base for the call and for
	// error texts. The frame must have an instance here.
	Variant self = owner;
	if (Object::cast_to<Script>(owner)) {
		return _call_by_name(p_frame, p_instruction, self);
	}
	// Looked up on each call; the instruction's binding is neither read nor changed.
	const MethodBind *method = ClassDB::get_method(owner->get_class_name(), p_frame.get_name(p_instruction.c));
	return _call_engine_method(p_frame, p_instruction, owner, self, method);
}

bool ZBScriptInterpreter::_call_former_owner(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	// For a frame that cannot rely on its instance: the owner is asked for anew and may be gone,
	// which is an error and not a null base.
	Object *owner = p_frame.get_owner();
	if (!owner) {
		return p_frame.fail("Cannot access self without instance.");
	}
	Variant self = owner;
	return _call_by_name(p_frame, p_instruction, self);
}

bool ZBScriptInterpreter::_call_builtin(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	_collect_arguments(p_frame, p_instruction);
	// Here c is the number of the built-in function, not the index of a name.
	const ZBScriptFunctions::Function function = ZBScriptFunctions::Function(p_instruction.c);
	// Not in its place yet, which may be an argument's: messages name the types of arguments.
	Variant result;
	Variant::CallError error;
	ZBScriptFunctions::call(function, p_frame.get_call_args(), p_frame.code->operands[p_instruction.b], result, error);
	if (likely(error.error == Variant::CallError::CALL_OK)) {
		p_frame.at(p_instruction.d) = std::move(result);
		return true;
	}
	const String name = ZBScriptFunctions::get_func_name(function);
	// A function that fails may leave a text as its result. It explains more than the error code
	// does, so it is preferred.
	if (result.get_type() == Variant::STRING) {
		return p_frame.fail("Error calling built-in function '" + name + "': " + String(result));
	}
	return p_frame.fail(ZBScriptFunction::get_call_error_text(
			error, "built-in function '" + name + "'", p_frame.get_call_args(), p_frame.code->operands[p_instruction.b]));
}

bool ZBScriptInterpreter::_fail_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const String where = "function '" + p_frame.get_name(p_instruction.c) + "'";
	// Takes the error and clears it in one step, so that a later failure on this thread does not
	// find an old one. The arguments must still be those collected for this call.
	const Variant::CallError error = std::exchange(thread.call_error, Variant::CallError());
	return p_frame.fail(
			ZBScriptFunction::get_call_error_text(error, where, p_frame.get_call_args(), p_frame.code->operands[p_instruction.b]));
}

// No script among the bases has the method: the engine's class may.
bool ZBScriptInterpreter::_call_super(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const StringName &name = p_frame.get_name(p_instruction.c);
	// A base need not have a constructor, so calling a missing one does nothing and is no error.
	// The destination is left as it was.
	if (name == ZBScriptLanguage::get_singleton()->strings._init) {
		return true;
	}
	_collect_arguments(p_frame, p_instruction);
	Variant::CallError error;
	// Set in advance: if there is no engine base, no owner or no such method, nothing is called,
	// and this error leads to the failure below.
	error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	// Starts from the script that contains the running function, not from the owner's script. If C
	// inherits a function from B, a call to the base inside it must go to what lies below B.
	const ZBScriptNativeClass *native = p_frame.code->function->_script->get_native_base();
	Object *owner = p_frame.get_owner();
	const MethodBind *method = native && owner ? ClassDB::get_method(native->get_name(), name) : nullptr;
	Variant result;
	if (method) {
		result = method->call(owner, p_frame.get_call_args(), p_frame.code->operands[p_instruction.b], error);
	}
	if (unlikely(error.error != Variant::CallError::CALL_OK)) {
		// Passed on through the thread, because that is where _fail_super() takes its error from.
		thread.call_error = error;
		return _fail_super(p_frame, p_instruction);
	}
	p_frame.at(p_instruction.d) = std::move(result);
	return true;
}

void ZBScriptInterpreter::_fail_class_constant(ZBScriptFrame &p_frame) {
	_raise_fault(
			p_frame, { "Method failed. Returning: 0: ZBScriptCompiler bug.", "Internal Script Error! - class constant (report please)." });
}

void ZBScriptInterpreter::_fail_script_call(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const void *const *handlers = get_handlers();
	// The handler tells which kind of call has failed. This branch comes before the exchange
	// below, since _fail_super() takes the error from the thread itself and would otherwise find
	// it cleared.
	if (p_instruction.handler == handlers[ZBScriptCode::CALL_SUPER]) {
		_fail_super(p_frame, p_instruction);
		return;
	}
	const Variant::CallError error = std::exchange(thread.call_error, Variant::CallError());
	// A call on self has no slot for its base, so the owner stands in for it, or null if the frame
	// has no instance.
	if (p_instruction.handler == handlers[ZBScriptCode::CALL_SELF]) {
		_fail_call(p_frame, p_instruction, p_frame.instance ? Variant(p_frame.instance->owner) : Variant(), error);
	} else {
		_fail_call(p_frame, p_instruction, p_frame.at(p_instruction.a), error);
	}
}

// Prepares `Thing.new()` so that the constructor can run in the next frame. Null means that
// nothing has been created and the caller has to make the object in another way.
ZBScriptInstance *ZBScriptInterpreter::_begin_new(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, QNRScript *p_script) {
	const ZBScriptCode *code = p_script->get_constructor();
	ZBScriptFrame *next = p_frame.get_next();
	// All three must hold: there is a constructor, the argument count is exactly the one it takes
	// without further work, and its frame fits. With 200 bytes left before frames_end and a frame
	// of 256, the sum lies past the end and the answer is null.
	if (!code || code->plain_argument_count != p_frame.code->operands[p_instruction.b] ||
			reinterpret_cast<char *>(next) + code->frame_bytes > thread.frames_end) {
		return nullptr;
	}
	// Created only once the checks are passed, so that returning null leaves nothing to release.
	Reference *owner = memnew(Reference);
	// Before the script could hold and release it.
	new (&next->held) RefPtr(owner);
	// From here on the next frame's `held` owns the object. Whoever sets up that frame must not
	// construct the field anew, or the reference would be lost.
	return p_script->_attach_instance(owner, true);
}

// `Thing.new()`, and whatever else a class has that is no function of its script.
bool ZBScriptInterpreter::_call_class(
		ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, const ZBScriptBinding &p_binding, QNRScript *p_script) {
	// Everything but a `new` that the script has not defined as a function goes by name, including
	// its other methods.
	if (unlikely(p_binding.function || p_frame.get_name(p_instruction.c) != ZBScriptLanguage::get_singleton()->strings._new)) {
		return _call_by_name(p_frame, p_instruction, p_frame.at(p_instruction.a));
	}
	_collect_arguments(p_frame, p_instruction);
	// The constructor may replace the variable through which the class was reached. If that lies
	// outside the frame, this reference keeps the script alive until _new() has returned.
	const Ref<QNRScript> held((p_instruction.a & ZBScriptCode::BASE_MASK) == ZBScriptCode::BASE_FRAME ? nullptr : p_script);
	Variant::CallError error;
	Variant result = p_script->_new(p_frame.get_call_args(), p_frame.code->operands[p_instruction.b], error);
	if (unlikely(error.error != Variant::CallError::CALL_OK)) {
		return _fail_call(p_frame, p_instruction, p_frame.at(p_instruction.a), error);
	}
	p_frame.at(p_instruction.d) = std::move(result);
	return true;
}

bool ZBScriptInterpreter::resume_value(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	// The state, and with it the value handed in on resuming, is used only if the frame was really
	// resumed; otherwise this is an error.
	if (!(p_frame.flags & ZBScriptFrame::IS_RESUMED)) {
		return p_frame.fail("Invalid Resume (bug?)");
	}
	p_frame.at(p_instruction.d) = p_frame.state->result;
	return true;
}

// Loops.

bool ZBScriptInterpreter::_iterate(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool p_begin, bool &r_has_element) {
	Variant &counter = p_frame.at(p_instruction.a);
	const Variant &container = p_frame.at(p_instruction.b);
	// The short way for the second and later letters. The counter is the index of the current
	// letter: for "abc" it goes from 0 to 1, 2 and 3, and 3 < 3 being false ends the loop. The
	// first letter takes the general way, which sets the counter up.
	if (!p_begin && container.get_type() == Variant::STRING && counter.get_type() == Variant::INT) {
		const String &text = VariantOp::get<String>(container);
		const int64_t next = ++VariantOp::get<int64_t>(counter);
		r_has_element = next < text.length();
		if (r_has_element) {
			Variant &item = p_frame.at(p_instruction.item);
			// The slot is checked anew each time, because the loop's body may have assigned
			// something else to it.
			if (item.get_type() == Variant::STRING && VariantOp::get<String>(item).length() == 1) {
				// The last letter's text, unless somebody has kept it.
				VariantOp::get<String>(item).ptrw()[0] = text[int(next)];
			} else {
				item = String::chr(text[int(next)]);
			}
		}
		return true;
	}
	const auto fail = [&](const char *p_text, const char *p_first, const char *p_later) {
		return p_frame.fail(
				String(p_text) + " object of type '" + Variant::get_type_name(container.get_type()) + "'" + (p_begin ? p_first : p_later));
	};
	bool is_valid;
	// False can mean either the end or an error, and is_valid tells which. An empty container thus
	// ends the loop at once without a message.
	r_has_element = p_begin ? container.iter_init(counter, is_valid) : container.iter_next(counter, is_valid);
	if (!r_has_element) {
		return is_valid || fail("Unable to iterate on", ".", " (type changed since first iteration?).");
	}
	p_frame.at(p_instruction.item) = container.iter_get(counter, is_valid);
	return is_valid || fail("Unable to obtain iterator", ".", " (but was obtained on first iteration?).");
}

// Slot a is followed by three more, which hold start, end and step at first. If there is an
// element, they are turned into the current number, how many more follow, and the step, while slot
// a itself gets the first number.
bool ZBScriptInterpreter::_begin_range(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction, bool &r_has_element) {
	Variant *item = &p_frame.at(p_instruction.a);
	for (int i = 1; i <= 3; ++i) {
		// Real numbers are accepted as well and become integers below. The error counts arguments
		// from zero, hence i - 1.
		if (!item[i].is_num()) {
			const Variant *args[] = { &item[1], &item[2], &item[3] };
			const Variant::CallError error{ Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, i - 1, Variant::REAL };
			return p_frame.fail(ZBScriptFunction::get_call_error_text(error, "built-in function 'range'", args, 3));
		}
	}
	const int64_t from = item[1], to = item[2], step = item[3];
	// The end is exclusive in both directions. A step of zero matches neither case, so it gives an
	// empty loop and not an endless one.
	r_has_element = step > 0 ? from < to : (step < 0 && from > to);
	if (r_has_element) {
		// Without sign, where the distance of any two integers fits.
		const uint64_t distance = step > 0 ? uint64_t(to) - uint64_t(from) : uint64_t(from) - uint64_t(to);
		item[0] = from;
		item[1] = from;
		// How many numbers follow the first. From 0 to 10 by 3 the distance is 10 and (10 - 1) / 3
		// is 3: after 0 come 3, 6 and 9. From 5 to 0 by -2 it is (5 - 1) / 2 = 2: after 5 come 3
		// and 1. The distance is at least 1 here, so the subtraction cannot wrap, and negating
		// without sign also works for the lowest integer.
		item[2] = int64_t((distance - 1) / (step > 0 ? uint64_t(step) : -uint64_t(step)));
		item[3] = step;
	}
	return true;
}

// Assertions and the debugger.

bool ZBScriptInterpreter::assert_condition(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	if (likely(p_frame.at(p_instruction.a))) {
		return true;
	}
	// A c other than zero says that slot b has a message; otherwise b must not be used as one. An
	// empty message gives the same text as none.
	const String message = p_instruction.c ? String(p_frame.at(p_instruction.b)) : String();
	return p_frame.fail(message.empty() ? String("Assertion failed.") : "Assertion failed: " + message);
}

bool ZBScriptInterpreter::break_statement(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	// Without a debugger the statement has no effect and the script goes on.
	if (ScriptDebugger::get_singleton()) {
		ZBScriptLanguage::get_singleton()->debug_break("Breakpoint Statement");
	}
	return true;
}

bool ZBScriptInterpreter::enter_line(ZBScriptFrame &p_frame, const ZBScriptInstruction &p_instruction) {
	const int line = p_instruction.a;
	ScriptDebugger *debugger = ScriptDebugger::get_singleton();
	if (!debugger || !(p_frame.flags & ZBScriptFrame::IS_OBSERVED)) {
		return true;
	}
	// Recorded before the thread is checked, so other threads keep their line up to date too,
	// although only the main thread can stop at one.
	p_frame.observation.line = line;
	if (!::Thread::is_main_thread()) {
		return true;
	}
	bool is_step_over = false;
	if (debugger->get_lines_left() > 0) {
		// Lines are counted only at depth zero or above, so stepping over a call does not stop
		// inside it. With one line left at depth 0 the count drops to 0 and this line stops; at
		// depth 1 it stays at 1 and the script runs on.
		if (debugger->get_depth() <= 0) {
			debugger->set_lines_left(debugger->get_lines_left() - 1);
		}
		is_step_over = debugger->get_lines_left() <= 0;
	}
	if (is_step_over || debugger->is_breakpoint(line, p_frame.code->function->source)) {
		// An inherited function's line lies in the base's file.
		if (p_frame.code->function->_script->is_line_breakable(line)) {
			ZBScriptLanguage::get_singleton()->debug_break("Breakpoint");
		} else {
			// The next line that can.
			debugger->set_lines_left(1);
		}
	}
	debugger->line_poll();
	return true;
}
