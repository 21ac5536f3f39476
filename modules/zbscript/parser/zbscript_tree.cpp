/*
 * Turns static types into text, compares them and fills them in. The kind decides which of the
 * other fields counts, so naming and comparing both branch on it once has_type is known to be set.
 * What a script supplies is added to a type that already exists.
 */
#include "modules/zbscript/parser/zbscript_tree.h"

#include "modules/zbscript/zbscript.h"

String ZBScriptTree::DataType::to_string() const {
	if (!has_type) {
		return "var";
	}
	switch (kind) {
		case BUILTIN: return builtin_type == Variant::NIL ? "null" : Variant::get_type_name(builtin_type);
		case NATIVE: return is_meta_type ? "ZBScriptNativeClass" : String(native_type);
		case ZBSCRIPT:
		case SCRIPT: {
			const QNRScript *own_script = Object::cast_to<QNRScript>(script_type.ptr());
			// A script's own class name wins even when the value is the script itself, as the meta
			// type is only looked at further down.
			if (kind == ZBSCRIPT && own_script && !own_script->get_script_class_name().empty()) {
				return own_script->get_script_class_name();
			}
			if (script_type.is_null()) {
				return native_type;
			}
			if (is_meta_type) {
				return script_type->get_class_name();
			}
			const String name = script_type->get_name();
			const String file = script_type->get_path().get_file();
			return !name.empty() ? name : (!file.empty() ? file : String(native_type));
		}
		case CLASS:
			FAIL_IF_V(!class_type, String());
			if (is_meta_type) {
				return "QNRScript";
			}
			return class_type->name ? String(class_type->name) : "self";
		case UNRESOLVED: break;
	}
	return "Unresolved";
}

bool ZBScriptTree::DataType::operator==(const DataType &p_other) const {
	// Equality is therefore not transitive: an untyped value equals both an int and a String,
	// which differ from each other.
	if (!has_type || !p_other.has_type) {
		return true;
	}
	if (kind != p_other.kind) {
		return false;
	}
	switch (kind) {
		case BUILTIN: return builtin_type == p_other.builtin_type;
		case NATIVE: return native_type == p_other.native_type;
		case SCRIPT:
		case ZBSCRIPT: return script_type == p_other.script_type;
		case CLASS: return class_type == p_other.class_type;
		case UNRESOLVED: break;
	}
	// Two unresolved types that have has_type set end here and are unequal.
	return false;
}

ZBScriptTree::DataType ZBScriptTree::DataType::make_builtin(Variant::Type p_type) {
	DataType type;
	type.has_type = true;
	type.kind = BUILTIN;
	type.builtin_type = p_type;
	return type;
}

ZBScriptTree::ArrayNode::ArrayNode() : TypedNode(TYPE_ARRAY) { datatype = DataType::make_builtin(Variant::ARRAY); }

ZBScriptTree::DictionaryNode::DictionaryNode() : TypedNode(TYPE_DICTIONARY) { datatype = DataType::make_builtin(Variant::DICTIONARY); }

// Leaves has_type, native_type and is_meta_type to the caller. A null script changes nothing.
bool ZBScriptTree::DataType::set_script(const Ref<Script> &p_script) {
	if (p_script.is_null()) {
		return false;
	}
	kind = Object::cast_to<QNRScript>(p_script.ptr()) ? ZBSCRIPT : SCRIPT;
	script_type = p_script;
	class_type = nullptr;
	return true;
}
