/*
 * Implements the built-ins that deal with objects, bytes, ranges, resources, JSON and the
 * conversion of script instances to dictionaries and back. Each function checks its arguments,
 * does its work in locals and sets the result at the end; failures leave through `fail` with a
 * text or through an error code. `inst2dict` and `dict2inst` are a pair: the keys `@path` and
 * `@subpath` written by the one lead the other to the class, and members are matched by name.
 * Loading is wrapped in a `ForeignLoad` guard whose setting differs between scripts' own loads and
 * dictionaries.
 */
#include "core/formats/json.h"
#include "core/formats/marshalls.h"
#include "core/object/func_ref.h"
#include "core/resources/foreign_load.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/runtime/zbscript_functions_internal.h"
#include "modules/zbscript/zbscript_instance.h"
#include "modules/zbscript/zbscript_language.h"

namespace ScriptFunctions {

void weakref(const Call &p_call) {
	if (p_call[0].get_type() != Variant::NIL && !p_call.check(0, Variant::OBJECT)) {
		return;
	}
	Ref<WeakRef> reference;
	reference.instance();
	// Counted references are handed over as such, other objects by pointer. Nil passes the check
	// above, so the result is then a weak reference without a target.
	if (p_call[0].is_ref()) {
		reference->set_target_ref(Ref<Reference>(p_call[0]));
	} else if (Object *object = p_call[0]) {
		reference->set_target_object(object);
	}
	p_call.ret = reference;
}

void funcref(const Call &p_call) {
	// The name may be a node path or a string. The second check runs only for what is not a path,
	// so the error names a string as the expected type.
	if (!p_call.check(0, Variant::OBJECT) || (p_call[1].get_type() != Variant::NODE_PATH && !p_call.check(1, Variant::STRING))) {
		return;
	}
	Ref<FuncRef> reference;
	reference.instance();
	reference->set_instance(p_call[0]);
	reference->set_function(p_call[1]);
	p_call.ret = reference;
}

void var2bytes(const Call &p_call) {
	if (p_call.count > 1 && !p_call.check(1, Variant::BOOL)) {
		return;
	}
	Vector<uint8_t> bytes;
	// The last argument lets whole objects be encoded and is false when the script leaves it out.
	if (encode_variant(p_call[0], bytes, p_call.count > 1 && p_call[1]) != OK) {
		p_call.fail(0, Variant::NIL, "Unexpected error encoding variable to bytes, likely unserializable type found (Object or RID).");
		return;
	}
	p_call.ret = bytes;
}

void bytes2var(const Call &p_call) {
	if ((p_call.count > 1 && !p_call.check(1, Variant::BOOL)) || !p_call.check(0, Variant::POOL_BYTE_ARRAY)) {
		return;
	}
	const PoolByteArray bytes = p_call[0];
	// The read access has to outlive the decoding, which works on its raw pointer.
	const PoolByteArray::Read read = bytes.read();
	Variant value;
	if (decode_variant(value, read.ptr(), bytes.size(), nullptr, p_call.count > 1 && p_call[1]) != OK) {
		p_call.fail(0, Variant::POOL_BYTE_ARRAY, translated("Not enough bytes for decoding bytes, or invalid format."));
		return;
	}
	p_call.ret = value;
}

void range(const Call &p_call) {
	if (!p_call.check_numbers(0, p_call.count)) {
		return;
	}
	// With a single argument that argument is the end and the start is 0: the comparison used as
	// an index gives 0 for one argument and 1 for more.
	const int64_t from = p_call.count > 1 ? int(p_call[0]) : 0, to = int(p_call[p_call.count > 1]);
	const int64_t step = p_call.count > 2 ? int(p_call[2]) : 1;
	if (step == 0) {
		p_call.error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		p_call.ret = translated("Step argument is zero!");
		return;
	}
	int64_t count = 0;
	if (step > 0 && from < to) {
		// From 0 to 10 by 3 this is 9 / 3 + 1 = 4 values: 0, 3, 6 and 9. Taking one off first
		// keeps the end itself out. The other branch mirrors it: from 5 to 0 by -2 there are 4 / 2
		// + 1 = 3 values. A step that leads away from the end leaves the count at 0.
		count = (to - from - 1) / step + 1;
	} else if (step < 0 && from > to) {
		count = (from - to - 1) / -step + 1;
	}
	Array values;
	// The span of two ints can exceed what an int holds, so the count is tested before it is
	// narrowed for the array.
	if (count > INT32_MAX || values.resize(int(count)) != OK) {
		p_call.error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
		p_call.ret = Variant();
		return;
	}
	for (int i = 0; i < count; ++i) {
		values[i] = from + i * step;
	}
	p_call.ret = values;
}

void load(const Call &p_call) {
	if (p_call.check(0, Variant::STRING)) {
		ZBScriptLanguage::get_singleton()->let_go_of_file(p_call[0]);
		// Holds until the block ends and thus around the load below.
		const ForeignLoad unrestricted(false);
		p_call.ret = ResourceLoader::load(p_call[0]);
	}
}

void inst2dict(const Call &p_call) {
	if (p_call[0].get_type() != Variant::NIL && !p_call.check(0, Variant::OBJECT)) {
		return;
	}
	Object *object = p_call[0];
	if (!object) {
		p_call.ret = Variant();
		return;
	}
	ScriptInstance *instance = object->get_script_instance();
	if (!instance || instance->get_language() != ZBScriptLanguage::get_singleton()) {
		p_call.fail(0, Variant::DICTIONARY, translated("Not a script with an instance"));
		return;
	}
	const Ref<QNRScript> script = instance->get_script();
	if (script.is_null()) {
		p_call.fail(0, Variant::DICTIONARY, translated("Not based on a script"));
		return;
	}
	Vector<StringName> class_names;
	const QNRScript *outermost = script.ptr();
	// Collected from the inside out and then turned round: for class C within B of a file the path
	// is B, C, the order in which `dict2inst` descends.
	while (outermost->get_owner_class()) {
		class_names.push_back(outermost->get_script_class_name());
		outermost = outermost->get_owner_class();
	}
	class_names.invert();
	// What a delivered project calls the script's file is only for scripts that have left their path to another one.
	const String path = outermost->get_path().empty() ? outermost->get_script_path() : outermost->get_path();
	if (!path.is_resource_file()) {
		p_call.fail(0, Variant::DICTIONARY, translated("Not based on a resource file"));
		return;
	}
	Dictionary values;
	values["@subpath"] = NodePath(class_names, false);
	values["@path"] = path;
	const Variant *members = static_cast<ZBScriptInstance *>(instance)->get_members();
	for (const auto &[name, member] : script->get_member_indices()) {
		const Variant key = String(name);
		// An entry that is already there wins, so no member can replace the two keys that locate
		// the class.
		if (!values.has(key)) {
			values[key] = members[member.index];
		}
	}
	p_call.ret = values;
}

// Dictionaries of instances lie in saved games.
static Ref<Script> load_script_of_saved(const String &p_path) {
	const ForeignLoad restriction(true);
	return ResourceLoader::load(p_path);
}

void dict2inst(const Call &p_call) {
	if (!p_call.check(0, Variant::DICTIONARY)) {
		return;
	}
	const Dictionary values = p_call[0];
	const auto fail = [&](const char *p_text) { p_call.fail(0, Variant::OBJECT, translated(p_text)); };
	if (!values.has("@path")) {
		return fail("Invalid instance dictionary format (missing @path)");
	}
	const Ref<Script> loaded = load_script_of_saved(values.get_valid("@path"));
	if (loaded.is_null()) {
		return fail("Invalid instance dictionary format (can't load script at @path)");
	}
	Ref<QNRScript> script = loaded;
	if (script.is_null()) {
		return fail("Invalid instance dictionary format (invalid script at @path)");
	}
	const NodePath subpath = values.get_valid("@subpath");
	for (int i = 0; i < subpath.get_name_count(); ++i) {
		// Each step goes into one nested class; a name that is not found ends the call rather than
		// creating an instance of the outer class.
		const auto *inner = script->get_subclasses().find(subpath.get_name(i));
		if (!inner || inner->value().is_null()) {
			return fail("Invalid instance dictionary (invalid subclasses)");
		}
		script = Ref<QNRScript>(inner->value());
	}
	// The constructor runs without arguments, before the saved values are put in. If it refuses,
	// its error is already in the call's error.
	const Variant created = script->_new(nullptr, 0, p_call.error);
	if (p_call.error.error != Variant::CallError::CALL_OK) {
		p_call.ret = Variant();
		return;
	}
	if (Object *object = created) {
		Variant *members = static_cast<ZBScriptInstance *>(object->get_script_instance())->get_members();
		for (const auto &[name, member] : script->get_member_indices()) {
			// Values are written straight into the members. Names that the dictionary lacks keep
			// what the constructor gave them, and keys that match no member are ignored.
			if (const Variant *value = values.getptr(String(name))) {
				members[member.index] = *value;
			}
		}
	}
	p_call.ret = created;
}

void validate_json(const Call &p_call) {
	if (!p_call.check(0, Variant::STRING)) {
		return;
	}
	Variant value;
	String error_text;
	int line = 0;
	const Error error = JSON::parse(p_call[0], value, error_text, line);
	// Empty text means valid; otherwise the line comes first, as in "3:" followed by the message.
	p_call.ret = error == OK ? String() : itos(line) + ":" + error_text;
}

void parse_json(const Call &p_call) {
	if (!p_call.check(0, Variant::STRING)) {
		return;
	}
	Variant value;
	String error_text;
	int line = 0;
	if (JSON::parse(p_call[0], value, error_text, line) != OK) {
		// Drops whatever the parser may have stored before it failed.
		value = Variant();
		err_print_error_with_string_error("ZBScriptFunctions::call", "modules/zbscript/zbscript_functions", __LINE__,
				vformat("Error parsing JSON at line %s: %s", line, error_text));
	}
	p_call.ret = value;
}

void to_json(const Call &p_call) { p_call.ret = JSON::print(p_call[0], String(), true); }

void instance_from_id(const Call &p_call) {
	if (!p_call[0].is_num()) {
		p_call.fail_type(0, Variant::INT);
		return;
	}
	const ObjectHolder object{ ObjectID(p_call[0]) };
	p_call.ret = Variant(object.get());
}

void is_instance_valid(const Call &p_call) {
	// Other types answer false instead of failing the call.
	const Object *object = p_call[0].get_type() == Variant::OBJECT ? p_call[0].operator Object *() : nullptr;
	p_call.give(object != nullptr);
}

} // namespace ScriptFunctions
