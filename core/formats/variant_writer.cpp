// Values into text.
#include "core/formats/variant_parser.h"
#include "core/object/object_guard.h"
#include "core/object/resource.h"
#include "core/text/text_buffer.h"
#include "core/variant/value_depth.h"

namespace {

// Builds the text of a value in one buffer. `put` chooses by type and is called again for the
// elements of arrays, the entries of dictionaries and the properties of objects, so nested values
// land in `_text` in reading order. Once the buffer is long enough, `put` hands it to `store`
// before the next value; without a `store` it stays whole until take_text. Whoever passes a
// `store` has to call store_text at the end, for the rest.
class ValueWriter {
	// Whoever stores the text gets it in pieces of about this many characters.
	static constexpr int PIECE_LENGTH = 4096;

	TextBuffer _text;
	const VariantWriter::StoreTextFunc store;
	void *const store_userdata;
	const VariantWriter::ResourceEncodeFunc encode;
	void *const encode_userdata;

	void _put(const char *p_text) { _text.append(p_text); }
	void _put_quoted(const String &p_escaped);
	void _put_number(int64_t p_number) { _text.append_int(p_number); }
	template <typename Real>
	void _put_number(Real p_number);
	void _put_real(double p_number);
	// Numbers with commas between them, in parentheses.
	template <typename T>
	void _put_numbers(const char *p_name, const T *p_numbers, int64_t p_count);
	// Reads the value as a plain row of numbers, so T may hold nothing but real_t: a Vector2 gives
	// 2 of them, a Rect2 4.
	template <typename T>
	void _put_math(const char *p_name, const T &p_value) {
		_put_numbers(p_name, reinterpret_cast<const real_t *>(&p_value), sizeof(T) / sizeof(real_t));
	}
	template <typename T, typename Number>
	void _put_pool_array(const char *p_name, const PoolVector<T> &p_array) {
		// What read() returns lives until the end of this statement, which keeps the pointer valid
		// during the call. Three Vector2 give 3 * 2 = 6 numbers.
		_put_numbers(p_name, reinterpret_cast<const Number *>(p_array.read().ptr()), p_array.size() * int64_t(sizeof(T) / sizeof(Number)));
	}
	void _put_string_array(const PoolStringArray &p_array);
	void _put_object(Object *p_object);
	void _put_dictionary(const Dictionary &p_dictionary);
	void _put_array(const Array &p_array);

public:
	ValueWriter(VariantWriter::StoreTextFunc p_store, void *p_store_userdata, VariantWriter::ResourceEncodeFunc p_encode,
			void *p_encode_userdata) :
			store(p_store),
			store_userdata(p_store_userdata), encode(p_encode), encode_userdata(p_encode_userdata) {}

	void put(const Variant &p_value);
	String take_text() { return _text.take(); }
	void store_text() {
		if (_text.length()) {
			store(store_userdata, _text.take());
		}
	}
};

// Replaces nothing but zeros; quotes and backslashes must have been escaped before.
void ValueWriter::_put_quoted(const String &p_escaped) {
	const CharType *unit = p_escaped.c_str();
	const CharType *const end = unit + p_escaped.length();
	_text.append('"');
	while (true) {
		const CharType *zero = std::find(unit, end, CharType(0));
		_text.append(unit, int(zero - unit));
		if (zero == end) {
			break;
		}
		// A zero would be the end of the text for readers.
		_put("\\u0000");
		unit = zero + 1;
	}
	_text.append('"');
}

// Infinities are written so that every reader gets one back; there is no number for "not a number".
template <typename Real>
void ValueWriter::_put_number(Real p_number) {
	// Negative zero becomes "0" too. 1e400 lies beyond the largest double, about 1.8e308, and is
	// spelled with characters that read_number accepts.
	if (p_number == 0 || std::isnan(p_number)) {
		_put("0");
	} else if (std::isinf(p_number)) {
		_put(p_number < 0 ? "-1e400" : "1e400");
	} else {
		_text.append_real(p_number);
	}
}

// A value of its own shows that it is no integer.
void ValueWriter::_put_real(double p_number) {
	if (std::isnan(p_number)) {
		return _put("nan");
	}
	// Minus infinity goes on to _put_number and becomes "-1e400": get_token would split "-inf"
	// into a number and an identifier.
	if (p_number == double(INFINITY)) {
		return _put("inf");
	}
	const int start = _text.length();
	_put_number(p_number);
	const CharType *text = _text.c_str();
	// Without '.' or 'e' read_number would return an integer, so "2" becomes "2.0". The search
	// begins at `start`, as earlier text may hold such characters.
	if (std::none_of(text + start, text + _text.length(), [](CharType p_char) { return p_char == '.' || p_char == 'e'; })) {
		_put(".0");
	}
}

// Integers are widened to int64_t to reach the integer overload of _put_number; a uint8_t would
// otherwise match the template for reals.
template <typename T>
void ValueWriter::_put_numbers(const char *p_name, const T *p_numbers, int64_t p_count) {
	using Number = std::conditional_t<std::is_integral_v<T>, int64_t, T>;
	_put(p_name);
	_put("( ");
	for (int64_t i = 0; i < p_count; ++i) {
		if (i > 0) {
			_put(", ");
		}
		_put_number(Number(p_numbers[i]));
	}
	_put(" )");
}

void ValueWriter::_put_string_array(const PoolStringArray &p_array) {
	_put("PoolStringArray( ");
	bool is_first = true;
	for (const String &text : p_array.read()) {
		if (!is_first) {
			_put(", ");
		}
		is_first = false;
		_put_quoted(text.c_escape());
	}
	_put(" )");
}

void ValueWriter::_put_object(Object *p_object) {
	if (const Ref<Resource> resource = Object::cast_to<Resource>(p_object); resource.is_valid()) {
		// The caller's text goes first, then the path, if is_resource_file accepts it. When
		// neither gives anything, the resource is written out with its properties like other
		// objects.
		String reference = encode ? encode(encode_userdata, resource) : String();
		if (reference.empty() && resource->get_path().is_resource_file()) {
			reference = "Resource( \"" + resource->get_path() + "\")";
		}
		if (!reference.empty()) {
			_text.append(reference);
			return;
		}
	}
	_put("Object(");
	_text.append(p_object->get_class());
	_put(",");
	List<PropertyInfo> properties;
	p_object->get_property_list(&properties);
	bool is_first = true;
	// What one property holds may free the object while it is asked for its own.
	const ObjectGuard guard(p_object);
	for (const PropertyInfo &property : properties) {
		// Asked before each property, since writing the previous one may have freed the object.
		// The closing parenthesis still follows, after the properties written so far.
		if (!guard) {
			break;
		}
		if (property.usage & (PROPERTY_USAGE_STORAGE | PROPERTY_USAGE_SCRIPT_VARIABLE)) {
			if (!is_first) {
				_put(",");
			}
			is_first = false;
			_put_quoted(property.name);
			_put(":");
			put(p_object->get(property.name));
		}
	}
	_put(")\n");
}

// In the order of the keys, so that the text depends on nothing but the entries.
void ValueWriter::_put_dictionary(const Dictionary &p_dictionary) {
	struct Entry {
		Variant key;
		Variant value;
		bool operator<(const Entry &p_other) const { return key < p_other.key; }
	};
	const Array keys = p_dictionary.keys();
	const Array values = p_dictionary.values();
	Vector<Entry> entries;
	for (int i = 0; i < keys.size(); ++i) {
		// All pairs are held here before the first is written, so a getter that changes the
		// dictionary doesn't disturb the loop below.
		entries.push_back({ keys.get(i), values.get(i) });
	}
	entries.sort();

	_put("{\n");
	for (int i = 0; i < entries.size(); ++i) {
		put(entries[i].key);
		_put(": ");
		put(entries[i].value);
		_put(i + 1 < entries.size() ? ",\n" : "\n");
	}
	_put("}");
}

void ValueWriter::_put_array(const Array &p_array) {
	// Getters of objects inside may change the array: what is walked is a copy.
	const Vector<Variant> elements = p_array.get_elements();
	_put("[ ");
	for (int i = 0; i < elements.size(); ++i) {
		if (i > 0) {
			_put(", ");
		}
		put(elements[i]);
	}
	_put(" ]");
}

void ValueWriter::put(const Variant &p_value) {
	// Checked only before a value, so a long string goes out in one piece, however long. _put_real
	// relies on this too: the position it remembers must not be emptied away.
	if (store && _text.length() >= PIECE_LENGTH) {
		store_text();
	}
	switch (p_value.get_type()) {
		case Variant::NIL: return _put("null");
		case Variant::BOOL: return _put(p_value ? "true" : "false");
		case Variant::INT: return _put_number(int64_t(p_value));
		case Variant::REAL: return _put_real(p_value);
		case Variant::STRING: return _put_quoted(String(p_value).c_escape_multiline());
		case Variant::VECTOR2: return _put_math("Vector2", Vector2(p_value));
		case Variant::RECT2: return _put_math("Rect2", Rect2(p_value));
		case Variant::VECTOR3: return _put_math("Vector3", Vector3(p_value));
		case Variant::TRANSFORM2D: return _put_math("Transform2D", Transform2D(p_value));
		case Variant::PLANE: return _put_math("Plane", Plane(p_value));
		case Variant::QUAT: return _put_math("Quat", Quat(p_value));
		case Variant::AABB: return _put_math("AABB", AABB(p_value));
		case Variant::BASIS: return _put_math("Basis", Basis(p_value));
		case Variant::TRANSFORM: return _put_math("Transform", Transform(p_value));
		case Variant::COLOR: return _put_math("Color", Color(p_value));
		case Variant::NODE_PATH:
			_put("NodePath(");
			_put_quoted(String(NodePath(p_value)).c_escape());
			return _put(")");
		// Only the number is written, so it reads back as an integer.
		case Variant::_RID: return _put_number(int64_t(RID(p_value).get_id()));
		case Variant::POOL_BYTE_ARRAY: return _put_pool_array<uint8_t, uint8_t>("PoolByteArray", p_value);
		case Variant::POOL_INT_ARRAY: return _put_pool_array<int, int>("PoolIntArray", p_value);
		case Variant::POOL_REAL_ARRAY: return _put_pool_array<real_t, real_t>("PoolRealArray", p_value);
		case Variant::POOL_STRING_ARRAY: return _put_string_array(p_value);
		case Variant::POOL_VECTOR2_ARRAY: return _put_pool_array<Vector2, real_t>("PoolVector2Array", p_value);
		case Variant::POOL_VECTOR3_ARRAY: return _put_pool_array<Vector3, real_t>("PoolVector3Array", p_value);
		case Variant::POOL_COLOR_ARRAY: return _put_pool_array<Color, real_t>("PoolColorArray", p_value);
		default: break;
	}

	// Objects, arrays and dictionaries come this far, and `depth` lasts while their contents are
	// written. An array that contains itself thus ends in "null" at the limit instead of recursing
	// without end. A new type without a case above would be taken for a dictionary.
	const ValueDepth depth;
	Object *object = p_value;
	if (depth.is_exceeded() || (p_value.get_type() == Variant::OBJECT && !object)) {
		_put("null");
	} else if (object) {
		_put_object(object);
	} else if (p_value.get_type() == Variant::ARRAY) {
		_put_array(p_value);
	} else {
		_put_dictionary(p_value);
	}
}

}

Error VariantWriter::write(
		const Variant &p_value, StoreTextFunc p_store, void *p_store_userdata, ResourceEncodeFunc p_encode, void *p_encode_userdata) {
	ValueWriter writer(p_store, p_store_userdata, p_encode, p_encode_userdata);
	writer.put(p_value);
	// Hands over what is left since the last full piece; a short value is stored only here.
	// `p_store` must not be null.
	writer.store_text();
	return OK;
}

Error VariantWriter::write_to_string(const Variant &p_value, String &r_text, ResourceEncodeFunc p_encode, void *p_encode_userdata) {
	// With no `store`, `put` never empties the buffer, so the whole text is there to take. It
	// replaces what `r_text` held.
	ValueWriter writer(nullptr, nullptr, p_encode, p_encode_userdata);
	writer.put(p_value);
	r_text = writer.take_text();
	return OK;
}
