// Values, tags and assignments out of tokens.
#include "core/formats/variant_parser.h"

#include "core/input/keyboard.h"
#include "core/object/class_db.h"
#include "core/resources/foreign_load.h"
#include "core/resources/resource_loader.h"
#include "core/text/text_buffer.h"
#include "core/variant/value_depth.h"

namespace {

// One reading of one value, with whatever is nested in it. `_token` is the last one read.
class ValueReader {
	using TokenType = VariantParser::TokenType;
	using ReadWord = Error (ValueReader::*)(Variant &r_value);

	VariantParser::Token _token;
	VariantParser::Stream *_stream;
	// The caller's own counter and text, shared by all nested reads, so both are up to date
	// wherever the reading stops.
	int &_line;
	String &_error_text;
	// May be null. `_refuse` also takes their presence as the sign of a file that declares its
	// resources.
	VariantParser::ResourceCallbacks *callbacks;
	// What belongs to an object that is refused is read, but not made.
	bool _is_skipping = false;

	Error _fail(const String &p_error_text, Error p_error = ERR_PARSE_ERROR) {
		_error_text = p_error_text;
		return p_error;
	}
	Error _next() { return VariantParser::get_token(_stream, _token, _line, _error_text); }
	Error _refuse(const String &p_reason, Variant &r_value);
	// Reads a token that must be of this type.
	Error _expect(TokenType p_type, const char *p_error_text) {
		// The result of `_next` isn't looked at: any other type counts as a failure, and the text
		// given here replaces what the tokenizer reported.
		_next();
		return _token.type == p_type ? OK : _fail(p_error_text);
	}

	Error _read_array(Variant &r_value);
	Error _read_dictionary(Variant &r_value);
	template <typename F>
	Error _read_entries(TokenType p_end, const char *p_eof_text, F p_read_entry);
	Error _read_value_of_entry(const char *p_eof_text, Variant &r_value);

	template <typename T>
	Error _parse_number_list(Vector<T> &r_list);
	template <typename T>
	Error _read_math(Variant &r_value);
	template <typename T, typename Number>
	Error _read_pool_array(Variant &r_value);

	// The value is a template argument so that both words fit into the table of `_read_word`,
	// whose entries take nothing but the result.
	template <bool Value>
	Error _read_bool(Variant &r_value) {
		r_value = Value;
		return OK;
	}
	Error _read_null(Variant &r_value) {
		r_value = Variant();
		return OK;
	}
	Error _read_infinity(Variant &r_value) {
		r_value = double(INFINITY);
		return OK;
	}
	Error _read_nan(Variant &r_value) {
		r_value = -double(NAN);
		return OK;
	}
	Error _read_node_path(Variant &r_value);
	Error _read_rid(Variant &r_value);
	Error _read_string_array(Variant &r_value);
	Error _read_object(Variant &r_value);
	Error _read_properties(const Variant &p_object);
	Error _read_resource_reference(Variant &r_value, VariantParser::ResourceReadFunc p_func);
	template <VariantParser::ResourceReadFunc VariantParser::ResourceCallbacks::*Func>
	Error _read_resource(Variant &r_value) {
		// Without callbacks, or with this one unset, the reference is read as a plain path.
		return _read_resource_reference(r_value, callbacks ? callbacks->*Func : nullptr);
	}
	Error _read_input_event(Variant &r_value);
	Error _read_key_event(Variant &r_value);
	Error _read_button_event(const char *p_class, Variant &r_value);
	Error _read_axis_event(Variant &r_value);

	Error _read_word(Variant &r_value);

public:
	ValueReader(const VariantParser::Token &p_token, VariantParser::Stream *p_stream, int &r_line, String &r_error_text,
			VariantParser::ResourceCallbacks *p_callbacks) :
			_token(p_token),
			_stream(p_stream), _line(r_line), _error_text(r_error_text), callbacks(p_callbacks) {}

	// The value that begins with the current token.
	Error read(Variant &r_value);
};

// Each branch reads through the last token of its value and no further, so the caller goes on with
// what follows. After an error `r_value` may already have been changed and is not to be used.
Error ValueReader::read(Variant &r_value) {
	switch (_token.type) {
		case VariantParser::TK_BRACE_OPEN: return _read_dictionary(r_value);
		case VariantParser::TK_BRACKET_OPEN: return _read_array(r_value);
		case VariantParser::TK_IDENTIFIER: return _read_word(r_value);
		case VariantParser::TK_STRING:
		case VariantParser::TK_NUMBER:
		case VariantParser::TK_COLOR: r_value = _token.value; return OK;
		default: return _fail(String("Expected value, got ") + VariantParser::token_names[_token.type] + ".");
	}
}

static constexpr const char *TOO_DEEP = "Values are nested too deeply";

Error ValueReader::_read_array(Variant &r_value) {
	// `read` and the container readers call each other, so the input decides how deep the stack
	// grows; this bounds it.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return _fail(TOO_DEEP);
	}
	Vector<Variant> elements;
	bool needs_comma = false;
	while (true) {
		if (_stream->is_eof()) {
			return _fail("Unexpected End of File while parsing array", ERR_FILE_CORRUPT);
		}
		Error err = _next();
		if (err != OK) {
			return err;
		}
		// Tested before the comma, so the array may close after an element or after a comma: `[1,
		// 2,]` has two elements. `[1 2]` fails for lack of a comma, and `[,]` because a comma
		// begins no value.
		if (_token.type == VariantParser::TK_BRACKET_CLOSE) {
			r_value = Array(elements);
			return OK;
		}
		if (needs_comma) {
			if (_token.type != VariantParser::TK_COMMA) {
				return _fail("Expected ','");
			}
			needs_comma = false;
			continue;
		}
		Variant element;
		err = read(element);
		if (err != OK) {
			return err;
		}
		elements.push_back(std::move(element));
		needs_comma = true;
	}
}

// Entries with commas between them, up to the closing token. `p_read_entry` reads one whose key begins with the current token.
template <typename F>
Error ValueReader::_read_entries(TokenType p_end, const char *p_eof_text, F p_read_entry) {
	// Guards dictionaries and objects alike, as both read their entries through here.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return _fail(TOO_DEEP);
	}
	bool needs_comma = false;
	while (true) {
		if (_stream->is_eof()) {
			return _fail(p_eof_text, ERR_FILE_CORRUPT);
		}
		Error err = _next();
		if (err != OK) {
			return err;
		}
		// Accepted after an entry as well as after a comma, so `{"a": 1,}` is complete.
		if (_token.type == p_end) {
			return OK;
		}
		if (needs_comma) {
			if (_token.type != VariantParser::TK_COMMA) {
				return _fail("Expected '}' or ','");
			}
			needs_comma = false;
			continue;
		}
		// It must leave the last token of the entry's value as the current one, because the loop
		// reads on from there.
		err = p_read_entry();
		if (err != OK) {
			return err;
		}
		needs_comma = true;
	}
}

// Expects the key's last token to be the current one, and reads the colon and then the whole
// value.
Error ValueReader::_read_value_of_entry(const char *p_eof_text, Variant &r_value) {
	Error err = _next();
	if (err != OK) {
		return err;
	}
	if (_token.type != VariantParser::TK_COLON) {
		return _fail("Expected ':'");
	}
	if (_stream->is_eof()) {
		return _fail(p_eof_text, ERR_FILE_CORRUPT);
	}
	err = _next();
	return err == OK ? read(r_value) : err;
}

Error ValueReader::_read_dictionary(Variant &r_value) {
	static constexpr const char *EOF_TEXT = "Unexpected End of File while parsing dictionary";
	Dictionary dictionary;
	const Error err = _read_entries(VariantParser::TK_BRACE_CLOSE, EOF_TEXT, [&]() {
		Variant key;
		Variant value;
		Error entry_err = read(key);
		if (entry_err == OK) {
			entry_err = _read_value_of_entry(EOF_TEXT, value);
		}
		if (entry_err == OK) {
			// A key that occurs twice keeps the later value: `{"a": 1, "a": 2}` gives 2.
			dictionary[key] = std::move(value);
		}
		return entry_err;
	});
	// The result is handed over only when the closing brace was found, so a broken dictionary
	// leaves `r_value` alone.
	if (err == OK) {
		r_value = dictionary;
	}
	return err;
}

template <typename T>
Error ValueReader::_parse_number_list(Vector<T> &r_list) {
	// Reads from the opening parenthesis through the closing one. `()` gives an empty list, but a
	// comma must be followed by a number, so `(1,)` fails, unlike in arrays.
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '(' in constructor");
	if (err != OK) {
		return err;
	}
	for (bool is_first = true;; is_first = false) {
		if (!is_first) {
			_next();
			if (_token.type == VariantParser::TK_PAREN_CLOSE) {
				return OK;
			}
			if (_token.type != VariantParser::TK_COMMA) {
				return _fail("Expected ',' or ')' in constructor");
			}
		}
		_next();
		if (is_first && _token.type == VariantParser::TK_PAREN_CLOSE) {
			return OK;
		}
		if (_token.type != VariantParser::TK_NUMBER) {
			return _fail("Expected float in constructor");
		}
		// Each number is converted to the element type on its own, before anything is copied as
		// raw memory.
		r_list.push_back(T(_token.value));
	}
}

// A math type is written as its components, in the order in which they lie in memory.
template <typename T>
Error ValueReader::_read_math(Variant &r_value) {
	// Derived from the size: a Vector2 of two 4-byte reals gives 8 / 4 = 2. This holds only for
	// types that consist of nothing but `real_t` members without gaps.
	constexpr int COUNT = sizeof(T) / sizeof(real_t);
	Vector<real_t> components;
	const Error err = _parse_number_list(components);
	if (err != OK) {
		return err;
	}
	// Must come before the copy, which takes `sizeof(T)` bytes from the list however many numbers
	// were read.
	if (components.size() != COUNT) {
		return _fail("Expected " + itos(COUNT) + " arguments for constructor");
	}
	T value;
	memcpy(static_cast<void *>(&value), components.ptr(), sizeof(T));
	r_value = value;
	return OK;
}

// Numbers that don't make up a whole element are left out.
template <typename T, typename Number>
Error ValueReader::_read_pool_array(Variant &r_value) {
	Vector<Number> numbers;
	const Error err = _parse_number_list(numbers);
	if (err != OK) {
		return err;
	}
	PoolVector<T> array;
	// The division drops the remainder: `PoolVector2Array(1, 2, 3)` has 3 / 2 = 1 element, and the
	// 3 is lost. The size is cast to int to keep the division signed like the count.
	if (array.resize(numbers.size() / int(sizeof(T) / sizeof(Number))) != OK) {
		return ERR_OUT_OF_MEMORY;
	}
	if (!array.empty()) {
		memcpy(static_cast<void *>(array.write().ptr()), numbers.ptr(), array.size() * sizeof(T));
	}
	r_value = array;
	return OK;
}

Error ValueReader::_read_string_array(Variant &r_value) {
	const Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err != OK) {
		return err;
	}
	Vector<String> texts;
	while (true) {
		// An empty list means that no string was read yet, so no comma is due. As the closing
		// parenthesis is also accepted after a comma, `("a",)` is valid here.
		if (!texts.empty()) {
			_next();
			if (_token.type == VariantParser::TK_PAREN_CLOSE) {
				break;
			}
			if (_token.type != VariantParser::TK_COMMA) {
				return _fail("Expected ',' or ')'");
			}
		}
		_next();
		if (_token.type == VariantParser::TK_PAREN_CLOSE) {
			break;
		}
		if (_token.type != VariantParser::TK_STRING) {
			return _fail("Expected string");
		}
		texts.push_back(_token.value);
	}
	r_value = texts;
	return OK;
}

Error ValueReader::_read_node_path(Variant &r_value) {
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err == OK) {
		err = _expect(VariantParser::TK_STRING, "Expected string as argument for NodePath()");
	}
	if (err == OK) {
		// Stored before the closing parenthesis is checked, because reading that replaces the
		// token.
		r_value = NodePath(String(_token.value));
		err = _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
	}
	return err;
}

// An id means nothing in another run: what comes back is the number.
Error ValueReader::_read_rid(Variant &r_value) {
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err == OK) {
		err = _expect(VariantParser::TK_NUMBER, "Expected number as argument");
	}
	if (err == OK) {
		r_value = _token.value;
		err = _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
	}
	return err;
}

// Null takes its place. But files that declare their resources stay in the cache once they are loaded, and fail rather than lack one.
Error ValueReader::_refuse(const String &p_reason, Variant &r_value) {
	r_value = Variant();
	// What lies inside a refused object is passed over silently: the refusal of the outer one was
	// reported already.
	if (_is_skipping) {
		return OK;
	}
	if (callbacks) {
		return _fail(p_reason, ERR_UNAUTHORIZED);
	}
	PRINT_WARNING(_stream->get_source() + ":" + itos(_line) + " is read as null: " + p_reason);
	return OK;
}

Error ValueReader::_read_object(Variant &r_value) {
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err == OK) {
		err = _expect(VariantParser::TK_IDENTIFIER, "Expected identifier with type of object");
	}
	if (err != OK) {
		return err;
	}
	// Copied now, since the tokens of the properties replace the current one. The other readers
	// take names and numbers out early for the same reason.
	const String class_name = _token.value;
	// Inside a refused object `r_value` is still the nil that the entry or element began with, so
	// the properties are read and set on nothing.
	if (_is_skipping) {
		return _read_properties(r_value);
	}
	if (_stream->origin == VariantParser::FROM_FORMULA || !ForeignLoad::may_make(class_name)) {
		err = _refuse("Only the project's own files make objects of type " + class_name + ".", r_value);
		if (err == OK) {
			// The text of the object must still be consumed, or its properties would be taken for
			// what follows it. Nested objects return further up and don't get here, so resetting
			// the flag can't end an outer skip too early.
			_is_skipping = true;
			err = _read_properties(r_value);
			_is_skipping = false;
		}
		return err;
	}
	Object *object = ClassDB::instance(class_name);
	if (!object) {
		return _fail("Can't instance Object() of type: " + class_name);
	}
	// Takes hold of a counted object before any setter runs. Other objects aren't counted: on
	// success they belong to the caller, and on failure they are deleted below.
	const Ref<Reference> reference = Object::cast_to<Reference>(object);
	const Variant value = reference.is_valid() ? Variant(reference) : Variant(object);
	err = _read_properties(value);
	if (err == OK) {
		r_value = value;
	} else if (reference.is_null()) {
		// Asks the Variant again instead of using `object`, which a setter may have freed by now.
		memdelete(static_cast<Object *>(value));
	}
	return err;
}

// Up to the closing parenthesis. The object may be null.
Error ValueReader::_read_properties(const Variant &p_object) {
	static constexpr const char *EOF_TEXT = "Unexpected End of File while parsing Object()";
	// The comma is required even without properties: `Object(Node,)` is read, `Object(Node)` is
	// not.
	const Error err = _expect(VariantParser::TK_COMMA, "Expected ',' after object type");
	if (err != OK) {
		return err;
	}
	return _read_entries(VariantParser::TK_PAREN_CLOSE, EOF_TEXT, [&]() {
		if (_token.type != VariantParser::TK_STRING) {
			return _fail("Expected property name as string");
		}
		const StringName name = _token.value;
		Variant property;
		const Error entry_err = _read_value_of_entry(EOF_TEXT, property);
		// A setter may have freed it.
		Object *target = p_object;
		// Properties are set one by one in the order of the text, so those before a faulty entry
		// have been set already. Going through `ForeignLoad` keeps the restriction that
		// `parse_value` set up in play.
		if (entry_err == OK && target) {
			ForeignLoad::set_property(target, name, property);
		}
		return entry_err;
	});
}

Error ValueReader::_read_resource_reference(Variant &r_value, VariantParser::ResourceReadFunc p_func) {
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err != OK) {
		return err;
	}
	Ref<Resource> resource;
	if (p_func) {
		// Only the opening parenthesis has been read. The callback has to consume everything
		// through the closing one, because nothing behind it is checked here.
		err = p_func(callbacks->userdata, _stream, resource, _line, _error_text);
		if (err == OK) {
			r_value = resource;
		}
		return err;
	}
	err = _expect(VariantParser::TK_STRING, "Expected string as argument for Resource().");
	if (err != OK) {
		return err;
	}
	const String path = _token.value;
	err = _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
	if (err != OK) {
		return err;
	}
	// While skipping, and for formulas, nothing is loaded. The reference stays null and takes the
	// same way through `_refuse` as a path that failed to load.
	if (!_is_skipping && _stream->origin != VariantParser::FROM_FORMULA) {
		resource = ResourceLoader::load(path);
	}
	if (resource.is_null()) {
		return _refuse("Can't load resource at path: '" + path + "'.", r_value);
	}
	r_value = resource;
	return OK;
}

// Input events in the form that old projects hold them. They are made by name: the core's values know nothing of their classes.
Error ValueReader::_read_input_event(Variant &r_value) {
	Error err = _expect(VariantParser::TK_PAREN_OPEN, "Expected '('");
	if (err == OK) {
		err = _expect(VariantParser::TK_IDENTIFIER, "Expected identifier");
	}
	if (err != OK) {
		return err;
	}
	const String kind = _token.value;
	if (kind == "NONE") {
		// An Object variant that holds null, not nil, so its type still tells that an event was
		// meant.
		r_value = Variant(static_cast<Object *>(nullptr));
		return _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
	}
	if (kind == "KEY") {
		return _read_key_event(r_value);
	}
	if (kind == "MBUTTON") {
		return _read_button_event("InputEventMouseButton", r_value);
	}
	if (kind == "JBUTTON") {
		return _read_button_event("InputEventJoypadButton", r_value);
	}
	if (kind == "JAXIS") {
		return _read_axis_event(r_value);
	}
	return _fail("Invalid input event type.");
}

// Null when the class can't be made or isn't a Reference; the callers then return
// `ERR_UNAVAILABLE`.
static Ref<Reference> create_event(const char *p_class) { return Object::cast_to<Reference>(ClassDB::instance(p_class)); }

// The key is either a name, which `find_scancode` looks up, or the number itself. Modifiers are
// optional, so both `KEY, 65)` and `KEY, 65, CS)` can end it.
Error ValueReader::_read_key_event(Variant &r_value) {
	Error err = _expect(VariantParser::TK_COMMA, "Expected ','");
	if (err != OK) {
		return err;
	}
	const Ref<Reference> event = create_event("InputEventKey");
	FAIL_IF_V(event.is_null(), ERR_UNAVAILABLE);
	_next();
	if (_token.type == VariantParser::TK_IDENTIFIER) {
		event->set("scancode", find_scancode(_token.value));
	} else if (_token.type == VariantParser::TK_NUMBER) {
		event->set("scancode", uint32_t(_token.value));
	} else {
		return _fail("Expected string or integer for keycode");
	}

	_next();
	if (_token.type == VariantParser::TK_COMMA) {
		err = _expect(VariantParser::TK_IDENTIFIER, "Expected identifier with modifier flas");
		if (err != OK) {
			return err;
		}
		static constexpr struct {
			const char *letter;
			const char *property;
		} MODIFIERS[] = { { "C", "control" }, { "A", "alt" }, { "S", "shift" }, { "M", "meta" } };
		// The letters may come in any order and case, and unknown ones are ignored: `cs` becomes
		// `CS` and sets `control` and `shift`.
		const String letters = String(_token.value).to_upper();
		for (const auto &modifier : MODIFIERS) {
			if (letters.find(modifier.letter) >= 0) {
				event->set(modifier.property, true);
			}
		}
		err = _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
	} else if (_token.type != VariantParser::TK_PAREN_CLOSE) {
		err = _fail("Expected ')' or modifier flags.");
	}
	r_value = event;
	return err;
}

// Serves mouse and joypad buttons, since the property is called `button_index` in both classes.
Error ValueReader::_read_button_event(const char *p_class, Variant &r_value) {
	Error err = _expect(VariantParser::TK_COMMA, "Expected ','");
	if (err == OK) {
		err = _expect(VariantParser::TK_NUMBER, "Expected button index");
	}
	if (err != OK) {
		return err;
	}
	const Ref<Reference> event = create_event(p_class);
	FAIL_IF_V(event.is_null(), ERR_UNAVAILABLE);
	event->set("button_index", int(_token.value));
	r_value = event;
	return _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')'");
}

Error ValueReader::_read_axis_event(Variant &r_value) {
	Error err = _expect(VariantParser::TK_COMMA, "Expected ','");
	if (err == OK) {
		err = _expect(VariantParser::TK_NUMBER, "Expected axis index");
	}
	// Read before the error is checked, because the next tokens replace this one; after an error
	// the number goes unused.
	const int axis = _token.value;
	if (err == OK) {
		err = _expect(VariantParser::TK_COMMA, "Expected ',' after axis index");
	}
	if (err == OK) {
		err = _expect(VariantParser::TK_NUMBER, "Expected axis sign");
	}
	if (err != OK) {
		return err;
	}
	const Ref<Reference> event = create_event("InputEventJoypadMotion");
	FAIL_IF_V(event.is_null(), ERR_UNAVAILABLE);
	event->set("axis", axis);
	// The sign is stored as the position of the axis: -1 becomes -1.0.
	event->set("axis_value", float(_token.value));
	r_value = event;
	return _expect(VariantParser::TK_PAREN_CLOSE, "Expected ')' for jaxis");
}

Error ValueReader::_read_word(Variant &r_value) {
	using Reader = ValueReader;
	using Callbacks = VariantParser::ResourceCallbacks;
	// Several types have two names that lead to the same reader, such as `Matrix32` and
	// `Transform2D`, so texts with either one load. The comparison is exact, with regard to case.
	// A new type needs just a line here.
	static constexpr struct {
		const char *word;
		ReadWord read;
	} WORDS[] = {
		{ "true", &Reader::_read_bool<true> },
		{ "false", &Reader::_read_bool<false> },
		{ "null", &Reader::_read_null },
		{ "nil", &Reader::_read_null },
		{ "inf", &Reader::_read_infinity },
		{ "nan", &Reader::_read_nan },
		{ "Vector2", &Reader::_read_math<Vector2> },
		{ "Rect2", &Reader::_read_math<Rect2> },
		{ "Vector3", &Reader::_read_math<Vector3> },
		{ "Transform2D", &Reader::_read_math<Transform2D> },
		{ "Matrix32", &Reader::_read_math<Transform2D> },
		{ "Plane", &Reader::_read_math<Plane> },
		{ "Quat", &Reader::_read_math<Quat> },
		{ "AABB", &Reader::_read_math<AABB> },
		{ "Rect3", &Reader::_read_math<AABB> },
		{ "Basis", &Reader::_read_math<Basis> },
		{ "Matrix3", &Reader::_read_math<Basis> },
		{ "Transform", &Reader::_read_math<Transform> },
		{ "Color", &Reader::_read_math<Color> },
		{ "NodePath", &Reader::_read_node_path },
		{ "RID", &Reader::_read_rid },
		{ "Object", &Reader::_read_object },
		{ "Resource", &Reader::_read_resource<&Callbacks::resource_func> },
		{ "SubResource", &Reader::_read_resource<&Callbacks::sub_resource_func> },
		{ "ExtResource", &Reader::_read_resource<&Callbacks::ext_resource_func> },
		{ "InputEvent", &Reader::_read_input_event },
		{ "PoolByteArray", &Reader::_read_pool_array<uint8_t, uint8_t> },
		{ "ByteArray", &Reader::_read_pool_array<uint8_t, uint8_t> },
		{ "PoolIntArray", &Reader::_read_pool_array<int, int> },
		{ "IntArray", &Reader::_read_pool_array<int, int> },
		{ "PoolRealArray", &Reader::_read_pool_array<real_t, real_t> },
		{ "FloatArray", &Reader::_read_pool_array<real_t, real_t> },
		{ "PoolStringArray", &Reader::_read_string_array },
		{ "StringArray", &Reader::_read_string_array },
		{ "PoolVector2Array", &Reader::_read_pool_array<Vector2, real_t> },
		{ "Vector2Array", &Reader::_read_pool_array<Vector2, real_t> },
		{ "PoolVector3Array", &Reader::_read_pool_array<Vector3, real_t> },
		{ "Vector3Array", &Reader::_read_pool_array<Vector3, real_t> },
		{ "PoolColorArray", &Reader::_read_pool_array<Color, real_t> },
		{ "ColorArray", &Reader::_read_pool_array<Color, real_t> },
	};
	const String identifier = _token.value;
	for (const auto &word : WORDS) {
		if (identifier == word.word) {
			const Error err = (this->*word.read)(r_value);
			// Judges the result and not the word, so it covers events and resources from callbacks
			// too, even an object that is null. Nested values pass through here on their own, so
			// an object inside an array is replaced alone.
			const bool is_unwanted = _stream->origin == VariantParser::FROM_FORMULA && r_value.get_type() == Variant::OBJECT;
			return err == OK && is_unwanted ? _refuse("Formulas don't make objects.", r_value) : err;
		}
	}
	return _fail("Unexpected identifier: '" + identifier + "'.");
}

}

// Reads one value and leaves the rest of the stream. `ERR_FILE_EOF` means that there was no value
// at all, as opposed to a broken one.
Error VariantParser::parse(Stream *p_stream, Variant &r_value, String &r_error_text, int &r_line, ResourceCallbacks *p_callbacks) {
	Token token;
	const Error err = get_token(p_stream, token, r_line, r_error_text);
	if (err != OK) {
		return err;
	}
	if (token.type == TK_EOF) {
		return ERR_FILE_EOF;
	}
	return parse_value(token, r_value, p_stream, r_line, r_error_text, p_callbacks);
}

Error VariantParser::parse_value(
		const Token &p_token, Variant &r_value, Stream *p_stream, int &r_line, String &r_error_text, ResourceCallbacks *p_callbacks) {
	// In force for the whole reading, nested values included. A restriction that already holds is
	// kept: a stream from the project, read during a restricted load, gives false || true and
	// stays restricted.
	const ForeignLoad restriction(p_stream->origin != FROM_PROJECT || ForeignLoad::is_restricted());
	return ValueReader(p_token, p_stream, r_line, r_error_text, p_callbacks).read(r_value);
}

// Names that don't come back as they stand: what ends them, blanks around them, and what looks like a string literal.
static bool is_plain_section(const String &p_name) {
	const CharType *name = p_name.c_str();
	const CharType *end = name + p_name.length();
	// The empty name counts as plain, and testing for it first keeps `*name` and `end[-1]` inside
	// the text. Blanks in the middle do no harm: `a b` is plain, ` a` is not.
	return name == end || (*name > ' ' && *name != '"' && end[-1] > ' ' && std::none_of(name, end, [](CharType p_char) {
		return p_char == ']' || p_char < ' ';
	}));
}

String VariantWriter::get_section_text(const String &p_name) {
	if (is_plain_section(p_name)) {
		return p_name;
	}
	// Without the bracket, so that the header ends where readers that know no literals look for its end.
	TextBuffer text;
	text.append('"');
	for (int i = 0; i < p_name.length(); ++i) {
		const CharType c = p_name[i];
		if (c == ']' || c < ' ') {
			text.append(String("\\u00") + String::num_int64(c >> 4, 16) + String::num_int64(c & 15, 16));
			continue;
		}
		if (c == '"' || c == '\\') {
			text.append('\\');
		}
		text.append(c);
	}
	text.append('"');
	return text.take();
}

// Takes only literals that the writer needed: others are names with quotes around them.
static String read_section_text(const String &p_text) {
	VariantParser::StreamString stream;
	stream.text = p_text;
	VariantParser::Token token;
	int line = 0;
	String error_text;
	// The literal must fill the whole text: in `"a" b` the token ends before the text does, so all
	// of it is the name, quotes included.
	if (p_text.length() < 2 || p_text[0] != '"' || VariantParser::get_token(&stream, token, line, error_text) != OK ||
			stream.pos != p_text.length()) {
		return p_text;
	}
	const String name = token.value;
	// `"a"` decodes to `a`, which the writer would have left bare, so the quotes belong to the
	// name. A name that really is `"a"` was written as `"\"a\""` and decodes to something that
	// isn't plain.
	return is_plain_section(name) ? p_text : name;
}

// Everything up to the bracket is the name.
static Error parse_simple_tag(VariantParser::Stream *p_stream, int &r_line, String &r_error_text, VariantParser::Tag &r_tag) {
	TextBuffer name;
	while (true) {
		const CharType c = p_stream->get_char();
		if (p_stream->is_eof()) {
			r_error_text = "Unexpected EOF while parsing simple tag";
			return ERR_PARSE_ERROR;
		}
		if (c == ']') {
			// Blanks around the name are removed before the literal is read, so those inside its
			// quotes survive.
			r_tag.name = read_section_text(p_stream->decode(name.take().strip_edges()));
			return OK;
		}
		r_line += c == '\n';
		name.append(c);
	}
}

// What stands behind the opening bracket.
Error VariantParser::_parse_tag_body(
		Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, ResourceCallbacks *p_callbacks, bool p_simple_tag) {
	// Emptied first, so that a Tag used again carries nothing over. After an error it may be
	// partly filled.
	r_tag.name = String();
	r_tag.fields.clear();
	if (p_simple_tag) {
		return parse_simple_tag(p_stream, r_line, r_error_text, r_tag);
	}

	Token token;
	get_token(p_stream, token, r_line, r_error_text);
	if (token.type != TK_IDENTIFIER) {
		r_error_text = "Expected identifier (tag name)";
		return ERR_PARSE_ERROR;
	}
	r_tag.name = token.value;
	// Parts of the name are joined by "." or ":"; the first token that is neither begins the fields.
	bool is_in_name = true;
	while (true) {
		if (p_stream->is_eof()) {
			r_error_text = "Unexpected End of File while parsing tag: " + r_tag.name;
			return ERR_FILE_CORRUPT;
		}
		get_token(p_stream, token, r_line, r_error_text);
		if (token.type == TK_BRACKET_CLOSE) {
			return OK;
		}
		// Once false it stays false. In `[a.b x=1]` the period extends the name to `a.b`, then `x`
		// ends it and becomes the first field; a period after that is an error.
		is_in_name = is_in_name && (token.type == TK_PERIOD || token.type == TK_COLON);
		if (is_in_name) {
			r_tag.name += token.type == TK_PERIOD ? "." : ":";
			get_token(p_stream, token, r_line, r_error_text);
		}
		if (token.type != TK_IDENTIFIER) {
			r_error_text = "Expected Identifier";
			return ERR_PARSE_ERROR;
		}
		const String identifier = token.value;
		if (is_in_name) {
			r_tag.name += identifier;
			continue;
		}
		get_token(p_stream, token, r_line, r_error_text);
		if (token.type != TK_EQUAL) {
			return ERR_PARSE_ERROR;
		}
		get_token(p_stream, token, r_line, r_error_text);
		Variant value;
		// Field values go through the same restriction and callbacks as assigned ones.
		const Error err = parse_value(token, value, p_stream, r_line, r_error_text, p_callbacks);
		if (err != OK) {
			return err;
		}
		r_tag.fields[identifier] = value;
	}
}

Error VariantParser::parse_tag(
		Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, ResourceCallbacks *p_callbacks, bool p_simple_tag) {
	Token token;
	get_token(p_stream, token, r_line, r_error_text);
	// No further tag, which callers can tell from a malformed one by the error code.
	if (token.type == TK_EOF) {
		return ERR_FILE_EOF;
	}
	if (token.type != TK_BRACKET_OPEN) {
		r_error_text = "Expected '['";
		return ERR_PARSE_ERROR;
	}
	return _parse_tag_body(p_stream, r_line, r_error_text, r_tag, p_callbacks, p_simple_tag);
}

Error VariantParser::parse_tag_assign_eof(Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, String &r_key, Variant &r_value,
		ResourceCallbacks *p_callbacks, bool p_simple_tag) {
	// Each call reads one tag or one assignment, and callers repeat it until `ERR_FILE_EOF`. The
	// key stays empty when a tag was read; an assignment leaves `r_tag` as it was.
	r_key = String();
	TextBuffer key;
	int key_line = r_line;
	bool is_quoted = false;
	// A quoted key was decoded by the tokenizer and must not be decoded twice. The flag is reset
	// along with it, so the next key starts afresh.
	const auto take_key = [&] { return std::exchange(is_quoted, false) ? key.take() : p_stream->decode(key.take()); };
	// Since the last character of the key.
	bool is_new_line = false;
	bool is_comment_over = false;
	Token token;
	while (true) {
		// A character that was put back comes first, or it would be lost between the tokenizer and
		// this loop, which reads characters directly.
		CharType c = std::exchange(p_stream->saved, CharType(0));
		if (c == 0) {
			c = p_stream->get_char();
		}
		if (p_stream->is_eof()) {
			return ERR_FILE_EOF;
		}
		// A comment may even stand in the middle of a key.
		if (c == ';') {
			is_comment_over = true;
			// Stops with `c` at the line's end, so the branch for blanks below counts the line.
			while (c != '\n') {
				c = p_stream->get_char();
				if (p_stream->is_eof()) {
					return ERR_FILE_EOF;
				}
			}
		}
		// Blanks are dropped even inside a key: `a b = 1` sets `ab`. A key that needs them has to
		// be quoted.
		if (c <= 32) {
			r_line += c == '\n';
			is_new_line |= c == '\n';
			continue;
		}
		// A stray line would else become part of the next key, and a section's header with it.
		if (key.length() > 0 && is_new_line && (c == '[' || (c != '=' && !is_comment_over))) {
			// In `abc`, a new line and `x=1`, the `x` causes `abc` to be dropped with a warning
			// and becomes the key. A `=` on the next line still belongs to the key before it.
			const String skipped = take_key();
			PRINT_WARNING(vformat("Skipped in '%s:%d', as it has no value: %s", p_stream->get_source(), key_line, skipped.left(100)));
		}
		is_new_line = is_comment_over = false;
		if (key.length() == 0) {
			key_line = r_line;
		}

		// Opens a tag only where no key has begun; in `a[0]=1` it is part of the key `a[0]`. It is
		// put back because `parse_tag` expects to read the bracket itself.
		if (c == '[' && key.length() == 0) {
			p_stream->saved = c;
			return parse_tag(p_stream, r_line, r_error_text, r_tag, p_callbacks, p_simple_tag);
		} else if (c == '"') {
			p_stream->saved = c;
			const Error err = get_token(p_stream, token, r_line, r_error_text);
			if (err != OK) {
				return err;
			}
			// The string replaces whatever stood before it: `ab"c"=1` sets `c`.
			key.clear();
			key.append(String(token.value));
			is_quoted = true;
		} else if (c == '=') {
			// Taken before the value is read, so the caller has the key even if the value turns
			// out to be broken.
			r_key = take_key();
			get_token(p_stream, token, r_line, r_error_text);
			return parse_value(token, r_value, p_stream, r_line, r_error_text, p_callbacks);
		} else {
			key.append(c);
		}
	}
}
