/*
 * Supports compiled functions around their execution, which itself is handed on to the
 * interpreter. It checks values against declared types, turns such a type into a property
 * description and words the messages for failed calls. Each function is in the language's list
 * from construction to destruction, and the language's lock guards both changes. For the debugger,
 * recorded declarations are replayed up to a line to find the locals visible there.
 */
#include "modules/zbscript/runtime/zbscript_function.h"

#include "core/object/class_db.h"
#include "modules/zbscript/runtime/zbscript_interpreter.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

// Types.

static bool is_or_extends(Ref<Script> p_script, const Script *p_wanted) {
	// Walks from the script to its bases. Running off the end leaves the reference null, which is
	// the negative answer, so a null `p_wanted` never matches.
	while (p_script.is_valid() && p_script.ptr() != p_wanted) {
		p_script = p_script->get_base_script();
	}
	return p_script.is_valid();
}

bool ZBScriptDataType::accepts(const Variant &p_value, bool p_allow_strict_conversion) const {
	if (!has_type) {
		return true;
	}
	if (kind == BUILTIN) {
		const Variant::Type type = p_value.get_type();
		// This only tells whether a strict conversion exists; the value stays as it is and the
		// caller has to convert it.
		return type == builtin_type || (p_allow_strict_conversion && Variant::can_convert_strict(type, builtin_type));
	}
	if (kind == UNINITIALIZED) {
		return false;
	}
	// Nil fits every native and script type, whereas an object value that gives a null pointer is
	// refused below.
	if (p_value.get_type() == Variant::NIL) {
		return true;
	}
	Object *object = p_value.get_type() == Variant::OBJECT ? p_value.operator Object *() : nullptr;
	if (!object) {
		return false;
	}
	if (kind == NATIVE) {
		// Some classes that scripts use are registered with a leading underscore.
		return ClassDB::is_parent_class(object->get_class_name(), native_type) ||
				ClassDB::is_parent_class(object->get_class_name(), "_" + String(native_type));
	}
	ScriptInstance *instance = object->get_script_instance();
	return instance && is_or_extends(instance->get_script(), script_type);
}

ZBScriptDataType::operator PropertyInfo() const {
	PropertyInfo info;
	if (!has_type) {
		// The type stays nil here, so the usage flag is what tells "any value" from "no value".
		info.usage |= PROPERTY_USAGE_ANY_TYPE;
		return info;
	}
	switch (kind) {
		case UNINITIALIZED: break;
		case BUILTIN: info.type = builtin_type; break;
		case NATIVE:
			info.type = Variant::OBJECT;
			info.class_name = native_type;
			break;
		case SCRIPT:
		case QNRSCRIPT:
			info.type = Variant::OBJECT;
			// Reads through `script_type`, which must therefore be set for both script kinds.
			info.class_name = script_type->get_instance_base_type();
			break;
	}
	return info;
}

// The record.

ZBScriptFunction::ZBScriptFunction() : name("<anonymous>"), function_list(this) {
	const MutexLock lock(ZBScriptLanguage::lock);
	ZBScriptLanguage::get_singleton()->function_list.add(&function_list);
}

ZBScriptFunction::~ZBScriptFunction() {
	// The record owns both decoded forms, so no call of this function may still be running.
	for (std::atomic<ZBScriptCode *> &decoded : _decoded) {
		memdelete(decoded.load());
	}
	const MutexLock lock(ZBScriptLanguage::lock);
	function_list.remove_from_list();
}

Variant ZBScriptFunction::call(
		ZBScriptInstance *p_instance, const Variant **p_args, int p_argcount, Variant::CallError &r_err, SuspendedCall *p_state) {
	return ZBScriptInterpreter::call(*this, p_instance, p_args, p_argcount, r_err, p_state);
}

ZBScriptDataType ZBScriptFunction::get_argument_type(int p_idx) const {
	FAIL_INDEX_V(p_idx, argument_types.size(), ZBScriptDataType());
	return argument_types[p_idx];
}

void ZBScriptFunction::debug_get_stack_member_state(int p_line, List<StackDebug> *r_locals) const {
	// A name declared again in an inner block hides the outer one until that block ends.
	struct Local {
		StringName identifier;
		LocalVector<const StackDebug *> declarations;
	};
	LocalVector<Local> locals;
	for (const StackDebug &change : stack_debug) {
		if (change.line > p_line) {
			break;
		}
		// The block's last line is still inside of it.
		if (change.line == p_line && !change.declared) {
			continue;
		}
		uint32_t index = 0;
		while (index < locals.size() && locals[index].identifier != change.identifier) {
			++index;
		}
		if (change.declared) {
			if (index == locals.size()) {
				locals.push_back({ change.identifier, {} });
			}
			locals[index].declarations.push_back(&change);
			continue;
		}
		CONTINUE_IF(index == locals.size());
		LocalVector<const StackDebug *> &declarations = locals[index].declarations;
		declarations.resize(declarations.size() - 1);
		// An emptied entry has to go, because the last loop reads the newest declaration of each
		// entry.
		if (declarations.size() == 0) {
			locals.remove(index);
		}
	}
	for (const Local &local : locals) {
		r_locals->push_back(*local.declarations[local.declarations.size() - 1]);
	}
}

// Messages.

String ZBScriptFunction::describe_value_type(const Variant &p_value) {
	if (p_value.get_type() != Variant::OBJECT) {
		return Variant::get_type_name(p_value.get_type());
	}
	Object *object = p_value;
	if (!object) {
		return p_value.get_object_instance_id() ? "previously freed instance" : "null instance";
	}
	ScriptInstance *instance = object->get_script_instance();
	return instance ? object->get_class() + " (" + instance->get_script()->get_path().get_file() + ")" : object->get_class();
}

String ZBScriptFunction::get_call_error_text(
		const Variant::CallError &p_error, const String &p_where, const Variant **p_args, int p_argcount) {
	switch (p_error.error) {
		case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT: {
			const String text = "Invalid type in " + p_where + ". ", number = itos(p_error.argument + 1);
			// The index counts from 0 and the message from 1. An index outside the given arguments
			// must not reach `p_args`, so the text then leaves out the type it was converted from.
			if (p_error.argument < 0 || p_error.argument >= p_argcount) {
				return text + "Cannot convert argument " + number + " to " + Variant::get_type_name(p_error.expected) + ".";
			}
			const Variant &argument = *p_args[p_error.argument];
			if (p_error.expected == Variant::OBJECT && argument.get_type() == Variant::OBJECT) {
				return text + "The Object-derived class of argument " + number + " (" + describe_value_type(argument) +
						") is not a subclass of the expected argument class.";
			}
			return text + "Cannot convert argument " + number + " from " + Variant::get_type_name(argument.get_type()) + " to " +
					Variant::get_type_name(p_error.expected) + ".";
		}
		case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS:
		case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS:
			// For a wrong count, `argument` holds the expected number of arguments and not an
			// index.
			return "Invalid call to " + p_where + ". Expected " + itos(p_error.argument) + " arguments.";
		case Variant::CallError::CALL_ERROR_INVALID_METHOD: return "Invalid call. Nonexistent " + p_where + ".";
		case Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL: return "Attempt to call " + p_where + " on a null instance.";
		default: return "Bug, call error: #" + itos(p_error.error);
	}
}
