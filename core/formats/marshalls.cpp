/*
 * Turns a Variant into bytes and back. Each value starts with a 32-bit header, whose low byte is
 * the type, followed by its content filled up to a multiple of 4 bytes. The Encoder walks a value
 * once and, depending on its constructor, measures, writes into the caller's buffer or grows a
 * Vector. The decoding functions pass one shared position along and call each other for nested
 * values, so the layout each one reads must stay in step with the Encoder method that writes it.
 * On both sides ValueDepth limits the recursion.
 */
#include "core/formats/marshalls.h"

#include "core/object/class_db.h"
#include "core/object/encoded_object_as_id.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_collector.h"
#include "core/resources/resource_loader.h"
#include "core/script/script.h"
#include "core/variant/value_depth.h"

// Bits of the header. What the flag says depends on the type: numbers take 8 bytes, an object is only its id.
static constexpr uint32_t TYPE_MASK = 0xFF;
static constexpr uint32_t FLAG_64 = 1 << 16;
static constexpr uint32_t FLAG_OBJECT_AS_ID = 1 << 16;

// Bit 31 is not part of a container's count.
static constexpr uint32_t COUNT_MASK = 0x7FFFFFFF;

// A node path's first word carries this bit, and its third these flags.
static constexpr uint32_t NODE_PATH_MARK = 0x80000000;
static constexpr uint32_t NODE_PATH_ABSOLUTE = 1;
// One subname more than is counted.
static constexpr uint32_t NODE_PATH_EXTRA_SUBNAME = 2;

// The bytes missing to the next multiple of 4: a length of 5 gives 3, and 8 gives 0.
static constexpr int get_pad(int64_t p_length) { return int(-p_length & 3); }

namespace {

// Counts bytes, and writes them where it has a place for them.
class Encoder {
	// Where the encoding begins; null while it is only measured.
	uint8_t *buffer = nullptr;
	// Has 64 bits so that it can pass INT32_MAX and still be compared with the limit.
	int64_t length = 0;
	// Grows with the encoding, which begins at `_start`. Null when the buffer is the caller's.
	Vector<uint8_t> *bytes = nullptr;
	int _start = 0;
	const bool full_objects;
	// Whoever only measures may not care what comes after that many bytes.
	const int64_t limit = INT32_MAX;

	NEVER_INLINE void _grow(int64_t p_count) {
		// Sizes go up in powers of two, so many small values cause few reallocations: 100 bytes
		// get room for 128. Above 2^30 the next power would be 2^31, which no longer fits an int,
		// hence the cap at INT32_MAX.
		const int64_t size = _start + length + p_count;
		const bool is_grown = size <= INT32_MAX && bytes->resize(int(MIN<int64_t>(next_power_of_2(uint32_t(size)), INT32_MAX))) == OK;
		if (is_grown) {
			// Resizing may move the bytes, so the old pointer is no longer usable.
			buffer = bytes->ptrw() + _start;
		} else {
			// Goes on as a measurement that comes out too long.
			buffer = nullptr;
			bytes = nullptr;
			// One more than the limit of this mode. As the length never shrinks, is_too_long stays
			// true from here on.
			length = int64_t(INT32_MAX) + 1;
		}
	}

	// All output passes through here. A caller's buffer has to be large enough for the whole
	// encoding, as its size is not known here; measure_variant tells how much is needed.
	void _put(const void *p_bytes, int64_t p_count) {
		if (bytes && _start + length + p_count > bytes->size()) {
			_grow(p_count);
		}
		// Tested after growing, since a failed _grow clears the buffer. The count is tested
		// because an empty array may have no data to copy from.
		if (buffer && p_count) {
			memcpy(buffer + length, p_bytes, p_count);
		}
		length += p_count;
	}
	// Goes by the length of this encoding, not by the place in the Vector, so the result is the
	// same whatever stood there before.
	void _pad() {
		static constexpr uint8_t zeros[3] = {};
		_put(zeros, get_pad(length));
	}
	// Copies the value as it lies in memory, which is how take reads it back.
	template <typename T>
	void _put_value(const T &p_value) {
		_put(&p_value, sizeof(T));
	}
	void _put_32(uint32_t p_value) { _put_value(p_value); }

	// The count covers the text without padding or final zero: "hello" takes 4 + 5 + 3 = 12 bytes.
	void _put_string(const String &p_text) {
		const CharString utf8 = p_text.utf8();
		_put_32(utf8.length());
		_put(utf8.get_data(), utf8.length());
		_pad();
	}

	// Counts elements, not bytes. Three single bytes take 4 + 3 + 1 = 8.
	template <typename T>
	void _put_array(const PoolVector<T> &p_array) {
		_put_32(p_array.size());
		_put(p_array.read().ptr(), p_array.size() * int64_t(sizeof(T)));
		_pad();
	}

	void _put_string_array(const PoolStringArray &p_array);
	void _put_node_path(const NodePath &p_path);
	void _put_object(Object *p_object);
	void _put_nested(const Variant &p_variant);

public:
	// The constructors choose the mode: a caller's buffer, a measurement up to a limit, or a
	// Vector that is appended to.
	Encoder(uint8_t *p_buffer, bool p_full_objects) : buffer(p_buffer), full_objects(p_full_objects) {}
	Encoder(int p_limit, bool p_full_objects) : full_objects(p_full_objects), limit(p_limit) {}
	Encoder(Vector<uint8_t> &r_bytes, bool p_full_objects) : bytes(&r_bytes), _start(r_bytes.size()), full_objects(p_full_objects) {}

	void put_variant(const Variant &p_variant);
	int64_t get_length() const { return length; }
	bool is_too_long() const { return length > limit; }
};

// Unlike all other texts these count and store their final zero.
void Encoder::_put_string_array(const PoolStringArray &p_array) {
	_put_32(p_array.size());
	for (const String &text : p_array.read()) {
		const CharString utf8 = text.utf8();
		// Even an empty text takes 8 bytes here: the count 1, the zero and 3 bytes of padding.
		_put_32(utf8.length() + 1);
		_put(utf8.get_data(), utf8.length() + 1);
		_pad();
	}
}

void Encoder::_put_node_path(const NodePath &p_path) {
	// The mark shares the word with the count. An absolute path with two names and one subname
	// starts with 0x80000002, 1, 1.
	_put_32(p_path.get_name_count() | NODE_PATH_MARK);
	_put_32(p_path.get_subname_count());
	_put_32(p_path.is_absolute() ? NODE_PATH_ABSOLUTE : 0);
	for (int i = 0; i < p_path.get_name_count(); ++i) {
		_put_string(p_path.get_name(i));
	}
	for (int i = 0; i < p_path.get_subname_count(); ++i) {
		_put_string(p_path.get_subname(i));
	}
}

void Encoder::_put_object(Object *p_object) {
	_put_string(p_object->get_class());
	// Such a script is stored as its path alone, in the shape of an object with one property. When
	// decoding, load_named_script recognises it and loads the file.
	if (const Resource *resource = Object::cast_to<Resource>(p_object); ResourceCollector::is_compiled_script(resource)) {
		_put_32(1);
		_put_string("resource_path");
		put_variant(resource->get_path());
		return;
	}
	List<PropertyInfo> properties;
	p_object->get_property_list(&properties);
	const auto is_stored = [](const PropertyInfo &p_property) { return (p_property.usage & PROPERTY_USAGE_STORAGE) != 0; };
	// The count stands before the pairs, so it must use the same test as the loop below.
	_put_32(uint32_t(std::count_if(properties.begin(), properties.end(), is_stored)));
	// What one property holds may free the object while it is asked for its own.
	const ObjectGuard guard(p_object);
	for (const PropertyInfo &property : properties) {
		// Stopping early breaks the promise of the count, but an encoding that is too long is not
		// handed out anyway.
		if (is_stored(property) && !is_too_long()) {
			_put_string(property.name);
			// Once the object is gone, nil fills the remaining pairs so that they still match the
			// count.
			put_variant(guard ? p_object->get(property.name) : Variant());
		}
	}
}

void Encoder::put_variant(const Variant &p_variant) {
	const Variant::Type type = p_variant.get_type();
	if (type == Variant::OBJECT || type == Variant::DICTIONARY || type == Variant::ARRAY) {
		_put_nested(p_variant);
		return;
	}
	// A number takes 8 bytes only if 4 would change it. 3000000000 would come back as -1294967296
	// and is wide; 0.5 is the same as a float, 0.1 is not. NaN differs even from itself and is
	// therefore wide.
	const bool is_wide = (type == Variant::INT && int64_t(p_variant) != int32_t(int64_t(p_variant))) ||
			(type == Variant::REAL && double(p_variant) != float(double(p_variant)));
	_put_32(type | (is_wide ? FLAG_64 : 0));
	switch (type) {
		// A bool takes a whole word, which keeps what follows aligned.
		case Variant::BOOL: return _put_32(bool(p_variant));
		case Variant::INT: return is_wide ? _put_value(int64_t(p_variant)) : _put_value(int32_t(int64_t(p_variant)));
		case Variant::REAL: return is_wide ? _put_value(double(p_variant)) : _put_value(float(double(p_variant)));
		case Variant::STRING: return _put_string(p_variant);
		case Variant::VECTOR2: return _put_value(Vector2(p_variant));
		case Variant::RECT2: return _put_value(Rect2(p_variant));
		case Variant::VECTOR3: return _put_value(Vector3(p_variant));
		case Variant::TRANSFORM2D: return _put_value(Transform2D(p_variant));
		case Variant::PLANE: return _put_value(Plane(p_variant));
		case Variant::QUAT: return _put_value(Quat(p_variant));
		case Variant::AABB: return _put_value(AABB(p_variant));
		case Variant::BASIS: return _put_value(Basis(p_variant));
		case Variant::TRANSFORM: return _put_value(Transform(p_variant));
		case Variant::COLOR: return _put_value(Color(p_variant));
		case Variant::NODE_PATH: return _put_node_path(p_variant);
		case Variant::POOL_BYTE_ARRAY: return _put_array(PoolByteArray(p_variant));
		case Variant::POOL_INT_ARRAY: return _put_array(PoolIntArray(p_variant));
		case Variant::POOL_REAL_ARRAY: return _put_array(PoolRealArray(p_variant));
		case Variant::POOL_STRING_ARRAY: return _put_string_array(p_variant);
		case Variant::POOL_VECTOR2_ARRAY: return _put_array(PoolVector2Array(p_variant));
		case Variant::POOL_VECTOR3_ARRAY: return _put_array(PoolVector3Array(p_variant));
		case Variant::POOL_COLOR_ARRAY: return _put_array(PoolColorArray(p_variant));
		// The header is all there is for these types. An RID loses its value this way and is
		// decoded as an empty one.
		default: return;
	}
}

// Getters of objects inside may change the containers: what is walked is a copy.
void Encoder::_put_nested(const Variant &p_variant) {
	const Variant::Type type = p_variant.get_type();
	Object *object = p_variant;
	// Ids call no getters and lead no deeper, so this comes before the depth is counted.
	if (object && !full_objects) {
		_put_32(type | FLAG_OBJECT_AS_ID);
		_put_value(object->get_instance_id());
		return;
	}
	const ValueDepth depth;
	// A null object is written as nil, and so is whatever lies too deep, which ends the walk
	// through a container that holds itself. Past the limit there is no point in descending
	// further.
	if ((type == Variant::OBJECT && !object) || depth.is_exceeded() || is_too_long()) {
		_put_32(Variant::NIL);
		return;
	}
	_put_32(type);
	if (object) {
		_put_object(object);
	} else if (type == Variant::ARRAY) {
		const Vector<Variant> elements = Array(p_variant).get_elements();
		_put_32(elements.size());
		for (int i = 0; i < elements.size() && !is_too_long(); ++i) {
			put_variant(elements[i]);
		}
	} else {
		// The copy is needed only with full objects; where they are stored as ids, no getter runs
		// that could change the dictionary.
		const Dictionary dictionary = full_objects ? Dictionary(p_variant).duplicate() : Dictionary(p_variant);
		_put_32(dictionary.size());
		for (Dictionary::Entry entry; !is_too_long() && dictionary.next_entry(entry);) {
			put_variant(*entry.key);
			put_variant(*entry.value);
		}
	}
}

}

// Appends to what the Vector already holds. If the encoding gets too long, the Vector is cut back
// to its earlier size.
Error encode_variant(const Variant &p_variant, Vector<uint8_t> &r_bytes, bool p_full_objects) {
	const int start = r_bytes.size();
	Encoder encoder(r_bytes, p_full_objects);
	encoder.put_variant(p_variant);
	if (encoder.is_too_long()) {
		r_bytes.resize(start);
		FAIL_NOW_V(ERR_OUT_OF_MEMORY, "The encoded value would pass 2 GiB.");
	}
	// Cuts off the spare room that _grow has left. The sum fits an int, as _grow refuses anything
	// longer.
	return r_bytes.resize(int(start + encoder.get_length()));
}

// With a null buffer nothing is written and r_len still receives the size. After a failure r_len
// is 0.
Error encode_variant(const Variant &p_variant, uint8_t *r_buffer, int &r_len, bool p_full_objects) {
	r_len = 0;
	Encoder encoder(r_buffer, p_full_objects);
	encoder.put_variant(p_variant);
	FAIL_IF_V(encoder.is_too_long(), ERR_OUT_OF_MEMORY, "The encoded value would pass 2 GiB.");
	r_len = int(encoder.get_length());
	return OK;
}

// Exact up to the limit; beyond it the walk stops early and the answer is one more than the limit.
// With a limit of 100, a value of 5000 bytes gives 101.
int measure_variant(const Variant &p_variant, int p_limit, bool p_full_objects) {
	Encoder encoder(p_limit, p_full_objects);
	encoder.put_variant(p_variant);
	return encoder.is_too_long() ? p_limit + 1 : int(encoder.get_length());
}

// The decoding functions take the place in the input and the bytes left there, and move both past what they read. They share a
// name so that reports name the one that was called.

template <typename T>
static T take(const uint8_t *&buf, int &len) {
	// Does not look at `len`, so each caller must have checked that sizeof(T) bytes are left.
	// Copying, rather than casting the pointer, makes it work at any alignment.
	static_assert(std::is_trivially_copyable_v<T>);
	T value;
	memcpy(static_cast<void *>(&value), buf, sizeof(T));
	buf += sizeof(T);
	len -= int(sizeof(T));
	return value;
}

static Error _decode_string(const uint8_t *&buf, int &len, String &r_string) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const int32_t strlen = take<int32_t>(buf, len);
	// In 64 bits, because a length of 2147483647 plus its 1 byte of padding would overflow an int.
	// Unlike the pool arrays below, a string must have its padding even at the end of the input.
	const int64_t pad = get_pad(strlen);
	FAIL_IF_V(strlen < 0 || strlen + pad > len, ERR_FILE_EOF);
	String str;
	FAIL_IF_V(str.parse_utf8((const char *)buf, strlen), ERR_INVALID_DATA);
	r_string = str;
	buf += strlen + pad;
	len -= int(strlen + pad);
	return OK;
}

static Error decode_variant(const uint8_t *&buf, int &len, Variant &r_variant, bool p_allow_objects);

template <typename T>
static Error decode_variant(const uint8_t *&buf, int &len, PoolVector<T> &r_array) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const int32_t count = take<int32_t>(buf, len);
	// A count of 2^30 with 12-byte elements makes 12 GiB, which only 64 bits can hold. Comparing
	// it with `len` before loading means that memory is requested only for elements that are
	// really there.
	const int64_t size = count * int64_t(sizeof(T));
	FAIL_IF_V(count < 0 || size > len, ERR_INVALID_DATA);
	FAIL_IF_V(r_array.load(buf, count) != OK, ERR_OUT_OF_MEMORY);
	// The last value of an input may lack its padding.
	const int used = int(MIN<int64_t>(size + get_pad(size), len));
	buf += used;
	len -= used;
	return OK;
}

static Error decode_variant(const uint8_t *&buf, int &len, PoolStringArray &r_array) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const int32_t count = take<int32_t>(buf, len);
	if (count <= 0) {
		return OK;
	}
	// Every string takes 4 bytes at least: a count that promises more runs out of input below.
	const int room = MIN(count, len / 4);
	FAIL_IF_V(r_array.resize(room) != OK, ERR_OUT_OF_MEMORY);
	const PoolStringArray::Write w = r_array.write();
	String surplus;
	for (int i = 0; i < count; ++i) {
		// With 8 bytes left and a count of 100 there is room for two strings. If both are empty
		// they use up the input, and the third, read into `surplus`, fails.
		const Error err = _decode_string(buf, len, i < room ? w[i] : surplus);
		if (err != OK) {
			return err;
		}
	}
	return OK;
}

static Error decode_variant(const uint8_t *&buf, int &len, NodePath &r_path) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	// Looks at the first word without moving on; the mark is removed when the word is taken below.
	if (!(decode_uint32(buf) & NODE_PATH_MARK)) {
		FAIL_NOW_V(ERR_INVALID_DATA);
	}
	FAIL_IF_V(len < 12, ERR_INVALID_DATA);
	const uint32_t name_count = take<uint32_t>(buf, len) & ~NODE_PATH_MARK;
	const uint32_t subname_count = take<uint32_t>(buf, len);
	const uint32_t flags = take<uint32_t>(buf, len);

	// Both counts come from the input, and their sum may not fit 32 bits.
	const uint64_t total = uint64_t(name_count) + subname_count + (flags & NODE_PATH_EXTRA_SUBNAME ? 1 : 0);
	Vector<StringName> names;
	Vector<StringName> subnames;
	// Names come first: with counts of 2 and 1, strings 0 and 1 are names and string 2 is a
	// subname. No room is reserved for the counts, so one that is too high simply runs out of
	// input.
	for (uint64_t i = 0; i < total; ++i) {
		String text;
		const Error err = _decode_string(buf, len, text);
		if (err != OK) {
			return err;
		}
		(i < name_count ? names : subnames).push_back(text);
	}
	r_path = NodePath(names, subnames, flags & NODE_PATH_ABSOLUTE);
	return OK;
}

static Error decode_variant(const uint8_t *&buf, int &len, Array &r_array, bool p_allow_objects) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const uint32_t count = take<uint32_t>(buf, len) & COUNT_MASK;
	Vector<Variant> elements;
	// Grows element by element instead of trusting the count for a reservation. Every element
	// takes at least its 4-byte header, so the input limits the loop.
	for (uint32_t i = 0; i < count; ++i) {
		Variant element;
		const Error err = decode_variant(buf, len, element, p_allow_objects);
		FAIL_IF_V(err != OK, err, "Error when trying to decode Variant.");
		elements.push_back(std::move(element));
	}
	r_array = Array(elements);
	return OK;
}

static Error decode_variant(const uint8_t *&buf, int &len, Dictionary &r_dictionary, bool p_allow_objects) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const uint32_t count = take<uint32_t>(buf, len) & COUNT_MASK;
	for (uint32_t i = 0; i < count; ++i) {
		Variant key;
		Variant value;
		Error err = decode_variant(buf, len, key, p_allow_objects);
		FAIL_IF_V(err != OK, err, "Error when trying to decode Variant.");
		err = decode_variant(buf, len, value, p_allow_objects);
		FAIL_IF_V(err != OK, err, "Error when trying to decode Variant.");
		// A key that occurs twice keeps its later value.
		r_dictionary[key] = std::move(value);
	}
	return OK;
}

// Scripts without a source are named by their file in the project.
static Ref<Script> load_named_script(const Object *p_object, const String &p_property, const String &p_path) {
	// Answers with null unless all three hold: the property is the path, the object is a script
	// and the path lies in the project. Other properties are then set in the usual way.
	const bool is_named = p_property == "resource_path" && Object::cast_to<Script>(p_object) && p_path.begins_with("res://");
	return is_named ? Ref<Script>(ResourceLoader::load(p_path)) : Ref<Script>();
}

// Takes the object in a Variant because the loaded script may replace it, and because the Variant
// is asked anew for the object at each property.
static Error _decode_properties(const uint8_t *&buf, int &len, Variant &r_object) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const int32_t count = take<int32_t>(buf, len);
	for (int32_t i = 0; i < count; ++i) {
		String name;
		Error err = _decode_string(buf, len, name);
		if (err != OK) {
			return err;
		}
		Variant value;
		// Objects are allowed here, since an object with properties is only decoded where they
		// are.
		err = decode_variant(buf, len, value, true);
		if (err != OK) {
			return err;
		}
		// A setter may have freed it.
		Object *object = r_object;
		// After the object is gone the remaining pairs are still read, so the position ends up
		// behind them, but they set nothing.
		if (const Ref<Script> script = load_named_script(object, name, value); script.is_valid()) {
			r_object = script;
		} else if (object) {
			object->set(name, value);
		}
	}
	return OK;
}

static Error _decode_object(const uint8_t *&buf, int &len, Variant &r_variant) {
	String class_name;
	Error err = _decode_string(buf, len, class_name);
	if (err != OK) {
		return err;
	}
	if (class_name.empty()) {
		r_variant = Variant(static_cast<Object *>(nullptr));
		return OK;
	}
	Object *obj = ClassDB::instance(class_name);
	FAIL_IF_V(!obj, ERR_UNAVAILABLE);
	// Holds a reference-counted object while its properties are set. It is also null for all other
	// objects, which tells them apart below.
	const Ref<Reference> reference = Object::cast_to<Reference>(obj);
	Variant object = reference.is_valid() ? Variant(reference) : Variant(obj);
	err = _decode_properties(buf, len, object);
	if (err == OK) {
		// By now this may be the loaded script instead of the new instance.
		r_variant = object;
	} else if (reference.is_null()) {
		// A counted object goes away with its last reference; any other would be left over after a
		// failure. It is taken from the Variant, as a setter may have freed it.
		memdelete(static_cast<Object *>(object));
	}
	return err;
}

// For types that are decoded by one of the functions above.
template <typename T, typename... Args>
static Error decode_as(const uint8_t *&buf, int &len, Variant &r_variant, Args... p_args) {
	// The type of this local picks the overload. The result reaches r_variant only after success,
	// so a half-filled container is dropped.
	T value;
	const Error err = decode_variant(buf, len, value, p_args...);
	if (err == OK) {
		r_variant = value;
	}
	return err;
}

static Error decode_variant(const uint8_t *&buf, int &len, Variant &r_variant, bool p_allow_objects) {
	FAIL_IF_V(len < 4, ERR_INVALID_DATA);
	const uint32_t type = decode_uint32(buf);
	// Turns away every number that is not a type, which is why the VARIANT_MAX case below cannot
	// be reached.
	FAIL_IF_V((type & 0xFF) >= Variant::VARIANT_MAX, ERR_INVALID_DATA);
	buf += 4;
	len -= 4;

	const Variant::Type variant_type = Variant::Type(type & TYPE_MASK);
	switch (variant_type) {
		case Variant::NIL: r_variant = Variant(); return OK;
		case Variant::_RID: r_variant = RID(); return OK;
		case Variant::BOOL:
			FAIL_IF_V(len < 4, ERR_INVALID_DATA);
			// Any word other than 0 counts as true.
			r_variant = take<uint32_t>(buf, len) != 0;
			return OK;
		case Variant::INT:
			if (type & FLAG_64) {
				FAIL_IF_V(len < 8, ERR_INVALID_DATA);
				r_variant = take<int64_t>(buf, len);
			} else {
				FAIL_IF_V(len < 4, ERR_INVALID_DATA);
				r_variant = take<int32_t>(buf, len);
			}
			return OK;
		case Variant::REAL:
			if (type & FLAG_64) {
				FAIL_IF_V(len < 8, ERR_INVALID_DATA);
				r_variant = take<double>(buf, len);
			} else {
				FAIL_IF_V(len < 4, ERR_INVALID_DATA);
				r_variant = take<float>(buf, len);
			}
			return OK;
		case Variant::STRING: {
			String text;
			const Error err = _decode_string(buf, len, text);
			if (err == OK) {
				r_variant = text;
			}
			return err;
		}
		case Variant::VECTOR2:
			// These checks count components of 4 bytes and have to cover the whole type, because
			// take copies sizeof(T) without checking: 8 bytes for a Vector2, 48 for a Transform.
			FAIL_IF_V(len < 4 * 2, ERR_INVALID_DATA);
			r_variant = take<Vector2>(buf, len);
			return OK;
		case Variant::RECT2:
			FAIL_IF_V(len < 4 * 4, ERR_INVALID_DATA);
			r_variant = take<Rect2>(buf, len);
			return OK;
		case Variant::VECTOR3:
			FAIL_IF_V(len < 4 * 3, ERR_INVALID_DATA);
			r_variant = take<Vector3>(buf, len);
			return OK;
		case Variant::TRANSFORM2D:
			FAIL_IF_V(len < 4 * 6, ERR_INVALID_DATA);
			r_variant = take<Transform2D>(buf, len);
			return OK;
		case Variant::PLANE:
			FAIL_IF_V(len < 4 * 4, ERR_INVALID_DATA);
			r_variant = take<Plane>(buf, len);
			return OK;
		case Variant::QUAT:
			FAIL_IF_V(len < 4 * 4, ERR_INVALID_DATA);
			r_variant = take<Quat>(buf, len);
			return OK;
		case Variant::AABB:
			FAIL_IF_V(len < 4 * 6, ERR_INVALID_DATA);
			r_variant = take<AABB>(buf, len);
			return OK;
		case Variant::BASIS:
			FAIL_IF_V(len < 4 * 9, ERR_INVALID_DATA);
			r_variant = take<Basis>(buf, len);
			return OK;
		case Variant::TRANSFORM:
			FAIL_IF_V(len < 4 * 12, ERR_INVALID_DATA);
			r_variant = take<Transform>(buf, len);
			return OK;
		case Variant::COLOR:
			FAIL_IF_V(len < 4 * 4, ERR_INVALID_DATA);
			r_variant = take<Color>(buf, len);
			return OK;
		case Variant::NODE_PATH: return decode_as<NodePath>(buf, len, r_variant);
		case Variant::OBJECT:
			// Does not depend on p_allow_objects: only the number is kept, wrapped in an
			// EncodedObjectAsID, and no class named by the input is created. The id 0 gives a null
			// reference.
			if (type & FLAG_OBJECT_AS_ID) {
				FAIL_IF_V(len < 8, ERR_INVALID_DATA);
				const ObjectID id = take<uint64_t>(buf, len);
				Ref<EncodedObjectAsID> object;
				if (id != 0) {
					object.instance();
					object->set_object_id(id);
				}
				r_variant = object;
				return OK;
			}
			// Refused before the class name is even read.
			FAIL_IF_V(!p_allow_objects, ERR_UNAUTHORIZED);
			break;
		case Variant::DICTIONARY:
		case Variant::ARRAY: break;
		case Variant::POOL_BYTE_ARRAY: return decode_as<PoolByteArray>(buf, len, r_variant);
		case Variant::POOL_INT_ARRAY: return decode_as<PoolIntArray>(buf, len, r_variant);
		case Variant::POOL_REAL_ARRAY: return decode_as<PoolRealArray>(buf, len, r_variant);
		case Variant::POOL_STRING_ARRAY: return decode_as<PoolStringArray>(buf, len, r_variant);
		case Variant::POOL_VECTOR2_ARRAY: return decode_as<PoolVector2Array>(buf, len, r_variant);
		case Variant::POOL_VECTOR3_ARRAY: return decode_as<PoolVector3Array>(buf, len, r_variant);
		case Variant::POOL_COLOR_ARRAY: return decode_as<PoolColorArray>(buf, len, r_variant);
		case Variant::VARIANT_MAX: __builtin_unreachable();
	}

	// Only objects, dictionaries and arrays get past the switch, so they alone count as levels,
	// and the default below can only be an array.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return ERR_INVALID_DATA;
	}
	switch (variant_type) {
		case Variant::OBJECT: return _decode_object(buf, len, r_variant);
		case Variant::DICTIONARY: return decode_as<Dictionary>(buf, len, r_variant, p_allow_objects);
		default: return decode_as<Array>(buf, len, r_variant, p_allow_objects);
	}
}

// Works on copies of the position and reports the bytes used only on success. Input may go on
// behind the value: if 20 bytes start with a 32-bit integer, r_len becomes 8, where the next value
// begins. After a failure r_variant is unchanged.
Error decode_variant(Variant &r_variant, const uint8_t *p_buffer, int p_len, int *r_len, bool p_allow_objects) {
	const uint8_t *buf = p_buffer;
	int len = p_len;
	const Error err = decode_variant(buf, len, r_variant, p_allow_objects);
	if (err == OK && r_len) {
		*r_len = p_len - len;
	}
	return err;
}
