/*
 * Turns variants into text, and failed calls into messages. `stringify` chooses a form by type:
 * numbers are joined from the variant's components, packed arrays are listed, and arrays and
 * dictionaries go to helpers that call `stringify` again for what they hold. One list of container
 * ids is handed down through all these calls. `ContainerGuard` adds to it and takes away again, so
 * a container that holds itself ends in a short mark instead of endless recursion.
 */
#include "core/formats/variant_parser.h"
#include "core/script/script.h"
#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

String Variant::get_type_name(Type p_type) {
	static constexpr const char *NAMES[] = { "Nil", "bool", "int", "float", "String", "Vector2", "Rect2", "Vector3", "Transform2D", "Plane",
		"Quat", "AABB", "Basis", "Transform", "Color", "NodePath", "RID", "Object", "Dictionary", "Array", "PoolByteArray", "PoolIntArray",
		"PoolRealArray", "PoolStringArray", "PoolVector2Array", "PoolVector3Array", "PoolColorArray" };
	// Catches a missing name but not a swapped one: the names must stand in the order of the enum.
	// The unsigned cast below turns negative values into huge ones, so one comparison refuses both
	// ends.
	static_assert(std::size(NAMES) == VARIANT_MAX);
	return uint32_t(p_type) < VARIANT_MAX ? NAMES[p_type] : "";
}

// The numbers between the separators.
static String _join(VariantOp::Components p_components, const char *p_separator = ", ") {
	String text;
	for (int64_t i = 0; i < p_components.count; ++i) {
		if (i > 0) {
			text += p_separator;
		}
		text += rtos(p_components.first[i]);
	}
	return text;
}

// The numbers in groups of `p_size`, each in parentheses.
static String _join_groups(VariantOp::Components p_components, int p_size) {
	String text;
	// The count must be a multiple of `p_size`, since each round reads a whole group: six numbers
	// in twos give "(a, b), (c, d), (e, f)".
	for (int64_t i = 0; i < p_components.count; i += p_size) {
		text += i > 0 ? ", (" : "(";
		text += _join({ p_components.first + i, p_size });
		text += ")";
	}
	return text;
}

template <typename T, typename F>
static String _join_elements(const PoolVector<T> &p_array, F p_to_text) {
	String text = "[";
	bool is_first = true;
	for (const T &element : p_array.read()) {
		if (!is_first) {
			text += ", ";
		}
		text += p_to_text(element);
		is_first = false;
	}
	text += "]";
	return text;
}

namespace {

// Lists a container while it is written, so that it is not entered again from inside. Objects write themselves with script
// code, which may change the container: what is walked is a copy.
class ContainerGuard {
	List<const void *> &stack;
	List<const void *>::Element *entry = nullptr;
	ValueDepth depth;

public:
	ContainerGuard(List<const void *> &p_stack, const void *p_id) : stack(p_stack) {
		// Without an entry the destructor removes nothing, so a refused inner guard leaves the
		// outer guard's entry for the same id in place.
		if (p_id && !depth.is_exceeded() && !stack.find(p_id)) {
			entry = stack.push_back(p_id);
		}
	}
	~ContainerGuard() {
		if (entry) {
			stack.erase(entry);
		}
	}
	bool is_entered() const { return entry != nullptr; }
};

struct EntryText {
	String key;
	String value;
	// Different keys can have the same text, as the number 1 and the string "1" do. Both entries
	// are kept, and nothing here decides which comes first.
	bool operator<(const EntryText &p_other) const { return key < p_other.key; }
};

String write_array(const Array &p_array, List<const void *> &p_stack) {
	if (p_array.empty()) {
		return "[]";
	}
	// Holds until the function returns. An array whose only element is itself gives "[[...]]",
	// while one array held twice side by side is written in full both times.
	const ContainerGuard guard(p_stack, p_array.id());
	if (!guard.is_entered()) {
		return "[...]";
	}
	const Vector<Variant> elements = p_array.get_elements();
	String text = "[";
	for (int i = 0; i < elements.size(); ++i) {
		if (i > 0) {
			text += ", ";
		}
		text += elements[i].stringify(p_stack);
	}
	text += "]";
	return text;
}

// In the order of the keys' texts.
String write_dictionary(const Dictionary &p_dictionary, List<const void *> &p_stack) {
	if (p_dictionary.empty()) {
		return "{}";
	}
	const ContainerGuard guard(p_stack, p_dictionary.id());
	if (!guard.is_entered()) {
		return "{...}";
	}
	// Both lists are taken before the first text is made, so place i still means the same pair if
	// a script changes the dictionary meanwhile.
	const Array keys = p_dictionary.keys(), values = p_dictionary.values();
	Vector<EntryText> entries;
	for (int i = 0; i < keys.size(); ++i) {
		String key = keys[i].stringify(p_stack);
		entries.push_back({ key, values[i].stringify(p_stack) });
	}
	// Texts are compared, not values: the key 10 comes before 9.
	entries.sort();
	String text = "{";
	for (int i = 0; i < entries.size(); ++i) {
		if (i > 0) {
			text += ", ";
		}
		text += entries[i].key + ":" + entries[i].value;
	}
	text += "}";
	return text;
}

}

// `p_stack` holds the containers that are being written further out. Nested calls must get the
// same list, or cycles go unnoticed.
String Variant::stringify(List<const void *> &p_stack) const {
	const VariantOp::Components components = VariantOp::get_components(*this);
	switch (_type) {
		case NIL: return "Null";
		case BOOL: return _data.boolean ? "True" : "False";
		case INT: return itos(_data.integer);
		case REAL: return rtos(_data.real);
		case STRING: return _as<String>();
		case VECTOR2:
		case RECT2:
		case VECTOR3:
		case QUAT: return "(" + _join(components) + ")";
		case PLANE: return _join(components);
		case COLOR: return _join(components, ",");
		case TRANSFORM2D: return "(" + _join_groups(components, 2) + ")";
		case BASIS: return "(" + _join_groups(components, 3) + ")";
		case AABB: return _join({ components.first, 3 }) + " - " + _join({ components.first + 3, 3 });
		case TRANSFORM: return _join({ components.first, 9 }) + " - " + _join({ components.first + 9, 3 });
		case NODE_PATH: return _as<NodePath>();
		case OBJECT: {
			// Null covers two cases, an object that is gone and one that was never set, and they
			// get different texts.
			Object *object = *this;
			if (!object) {
				return VariantOp::is_freed_object_reported(*this) ? "[Deleted Object]" : "[Object:null]";
			}
			// A plain pointer doesn't keep its object alive. Unless this is a reference, the
			// instance id has to be found in `ObjectDB` before the pointer is followed.
			return is_ref() || ObjectDB::get_instance(get_object_instance_id()) ? object->to_string() : String("[Deleted Object]");
		}
		case DICTIONARY: return write_dictionary(_as<Dictionary>(), p_stack);
		case ARRAY: return write_array(_as<Array>(), p_stack);
		case POOL_INT_ARRAY: return _join_elements(_as<PoolIntArray>(), itos);
		case POOL_REAL_ARRAY: return _join_elements(_as<PoolRealArray>(), rtos);
		// Strings get no quotes, so "a, b" and "c" come out as "[a, b, c]", which can't be split
		// again.
		case POOL_STRING_ARRAY: return _join_elements(_as<PoolStringArray>(), [](const String &p_text) { return p_text; });
		case POOL_VECTOR2_ARRAY: return "[" + _join_groups(components, 2) + "]";
		case POOL_VECTOR3_ARRAY: return "[" + _join_groups(components, 3) + "]";
		// Reached by RIDs and by the byte and colour arrays, which show only their type, as in
		// "[PoolByteArray]".
		default: return "[" + get_type_name(_type) + "]";
	}
}

// Builds texts such as "'Node2D(player.gd)::jump': Method not found.". Except for `CALL_OK`,
// `p_base` is followed and must not be null.
String Variant::get_call_error_text(
		const Object *p_base, const StringName &p_method, const Variant **p_argptrs, int p_argcount, const CallError &p_error) {
	String detail;
	switch (p_error.error) {
		case CallError::CALL_OK: return "Call OK";
		case CallError::CALL_ERROR_INVALID_METHOD: {
			// A script that has the method has said why it failed.
			const ScriptInstance *instance = p_base->get_script_instance();
			detail = instance && instance->has_method(p_method) ? "The method has failed." : "Method not found.";
			break;
		}
		case CallError::CALL_ERROR_INVALID_ARGUMENT: {
			// The place is checked against the arguments really passed before the pointer is read.
			// It counts from 0, and the message from 1.
			const bool is_given = p_argptrs && p_error.argument >= 0 && p_error.argument < p_argcount;
			const String given = is_given ? get_type_name(p_argptrs[p_error.argument]->_type) : String("[missing argptr, type unknown]");
			detail = "Cannot convert argument " + itos(p_error.argument + 1) + " from " + given + " to " + get_type_name(p_error.expected) +
					".";
			break;
		}
		case CallError::CALL_ERROR_TOO_MANY_ARGUMENTS:
		case CallError::CALL_ERROR_TOO_FEW_ARGUMENTS:
			// For these two errors `argument` is the number of arguments expected, not a place.
			detail = "Method expected " + itos(p_error.argument) + " arguments, but called with " + itos(p_argcount) + ".";
			break;
		case CallError::CALL_ERROR_INSTANCE_IS_NULL: detail = "Instance is null"; break;
	}

	String class_text = p_base->get_class();
	const Ref<Script> script = p_base->get_script();
	if (script.is_valid() && script->get_path().is_resource_file()) {
		class_text += "(" + script->get_path().get_file() + ")";
	}
	return "'" + class_text + "::" + p_method + "': " + detail;
}

// Goes through `VariantWriter`, since the text of `stringify` drops quotes and shortens some types
// to their names.
String Variant::get_construct_string() const {
	String text;
	VariantWriter::write_to_string(*this, text);
	return text;
}
