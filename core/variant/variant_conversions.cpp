/*
 * Defines what a value gives when it is read as another type and which types may stand for which.
 * Each operator looks at the type held, returns the stored value or one computed from it, and
 * falls back to a default value for types that have nothing to offer, without any error. Numbers
 * and arrays share templates, so that all widths and element types follow the same rules. The
 * operators don't ask `can_convert`; callers that must refuse a value, such as `check_args`, ask
 * it first.
 */
#include "core/object/core_string_names.h"
#include "core/object/reference.h"
#include "core/text/parsed_paths.h"
#include "core/variant/variant_internal.h"

// Numbers.

int64_t VariantOp::truncate(double p_value) {
	// Casting a real that doesn't fit the integer type is undefined in C++, so the range is
	// checked first. The upper bound is excluded, because 2^63 is already one too many.
	if (p_value >= -0x1p63 && p_value < 0x1p63) {
		return int64_t(p_value);
	}
	// Reals from 2^63 up to 2^64 keep their bits as unsigned: 3 * 2^62 becomes -2^62 here, and a
	// cast to `uint64_t` brings 3 * 2^62 back. Everything else, NaN included, gives INT64_MIN.
	return p_value >= 0x1p63 && p_value < 0x1p64 ? int64_t(uint64_t(p_value)) : INT64_MIN;
}

// Narrow types take the low bits of 64, but an `int` tells that a real number does not fit.
template <typename T>
T VariantOp::to_integer(const Variant &p_value) {
	switch (p_value._type) {
		case Variant::BOOL: return p_value._data.boolean;
		// The integer 300 read as `unsigned char` gives 44, which is 300 - 256.
		case Variant::INT: return T(p_value._data.integer);
		case Variant::REAL:
			if constexpr (std::is_same_v<T, int>) {
				const double value = p_value._data.real;
				// The bounds lie one outside the range and are excluded, as the cast cuts off the
				// fraction: 2147483647.9 still gives INT_MAX, while 2147483648.0 gives INT_MIN.
				// NaN fails both comparisons and gives INT_MIN too.
				return value > INT_MIN - 1.0 && value < INT_MAX + 1.0 ? int(value) : INT_MIN;
			}
			// Goes through 64 bits first, so the real 300.7 read as `unsigned char` gives 44, just
			// like the integer 300.
			return T(truncate(p_value._data.real));
		case Variant::STRING:
			// Text for `uint32_t` is read with 64 bits, because a number like 4000000000 fits the
			// type but not an `int`.
			if constexpr (sizeof(T) == 8 || std::is_same_v<T, uint32_t>) {
				return T(get<String>(p_value).to_int64());
			} else {
				return T(get<String>(p_value).to_int());
			}
		default: return 0;
	}
}

template <typename T>
T VariantOp::to_real(const Variant &p_value) {
	switch (p_value._type) {
		case Variant::BOOL: return p_value._data.boolean;
		// Large integers are rounded: a `float` holds them all only up to 2^24, so 16777217
		// becomes 16777216, and a `double` up to 2^53.
		case Variant::INT: return T(p_value._data.integer);
		case Variant::REAL: return T(p_value._data.real);
		case Variant::STRING: return T(get<String>(p_value).to_double());
		default: return 0;
	}
}

Variant::operator signed char() const { return VariantOp::to_integer<signed char>(*this); }

Variant::operator unsigned char() const { return VariantOp::to_integer<unsigned char>(*this); }

Variant::operator short() const { return VariantOp::to_integer<short>(*this); }

Variant::operator unsigned short() const { return VariantOp::to_integer<unsigned short>(*this); }

Variant::operator CharType() const { return VariantOp::to_integer<CharType>(*this); }

Variant::operator int() const { return VariantOp::to_integer<int>(*this); }

Variant::operator unsigned int() const { return VariantOp::to_integer<unsigned int>(*this); }

Variant::operator int64_t() const { return VariantOp::to_integer<int64_t>(*this); }

Variant::operator uint64_t() const { return VariantOp::to_integer<uint64_t>(*this); }

Variant::operator float() const { return VariantOp::to_real<float>(*this); }

Variant::operator double() const { return VariantOp::to_real<double>(*this); }

// Math values.

Variant::operator Vector2() const {
	// Dropping z works only for a direct read. `can_convert` doesn't accept VECTOR3 for VECTOR2,
	// so a method that declares a Vector2 refuses a Vector3.
	switch (_type) {
		case VECTOR2: return _as<Vector2>();
		case VECTOR3: return Vector2(_as<Vector3>().x, _as<Vector3>().y);
		default: return Vector2();
	}
}

Variant::operator Vector3() const {
	switch (_type) {
		case VECTOR3: return _as<Vector3>();
		case VECTOR2: return Vector3(_as<Vector2>().x, _as<Vector2>().y, 0);
		default: return Vector3();
	}
}

Variant::operator Rect2() const { return _type == RECT2 ? _as<Rect2>() : Rect2(); }

Variant::operator Plane() const { return _type == PLANE ? _as<Plane>() : Plane(); }

// Inside `Variant` the plain name `AABB` is the type tag, so the class needs the leading colons.
Variant::operator ::AABB() const { return _type == AABB ? *_data.aabb : ::AABB(); }

// Only the rotation of a transform is used; its origin is lost.
Variant::operator Quat() const {
	switch (_type) {
		case QUAT: return _as<Quat>();
		case BASIS: return _data.basis->get_quat();
		case TRANSFORM: return _data.transform->basis.get_quat();
		default: return Quat();
	}
}

Variant::operator Transform2D() const {
	if (_type == TRANSFORM2D) {
		return *_data.transform2d;
	}
	if (_type != TRANSFORM) {
		return Transform2D();
	}
	const Basis &basis = _data.transform->basis;
	const Vector3 &origin = _data.transform->origin;
	// `basis[0]` and `basis[1]` are rows, while `Transform2D` takes its axes one after the other,
	// so the x axis is made of the first number of each row. Everything along z is dropped.
	return Transform2D(basis[0].x, basis[1].x, basis[0].y, basis[1].y, origin.x, origin.y);
}

Variant::operator Basis() const {
	switch (_type) {
		case BASIS: return *_data.basis;
		case TRANSFORM: return _data.transform->basis;
		case QUAT: return Basis(_as<Quat>());
		case VECTOR3: return Basis(_as<Vector3>());
		default: return Basis();
	}
}

Variant::operator Transform() const {
	switch (_type) {
		case TRANSFORM: return *_data.transform;
		case BASIS: return Transform(*_data.basis);
		case QUAT: return Transform(Basis(_as<Quat>()));
		case TRANSFORM2D: {
			const Transform2D &t = *_data.transform2d;
			// The reverse of `operator Transform2D`: the 2D axes become the first two columns, z
			// keeps its unit axis and the origin gets z = 0. Going there and back gives the same
			// `Transform2D`.
			return Transform(t[0].x, t[1].x, 0, t[0].y, t[1].y, 0, 0, 0, 1, t[2].x, t[2].y, 0);
		}
		default: return Transform();
	}
}

Variant::operator Color() const {
	switch (_type) {
		case COLOR: return _as<Color>();
		case STRING: return Color::html(_as<String>());
		// Only the low 32 bits of the integer count.
		case INT: return Color::hex(uint32_t(_data.integer));
		default: return Color();
	}
}

// Text and names.

Variant::operator String() const {
	if (_type == STRING) {
		return _as<String>();
	}
	List<const void *> stack;
	return stringify(stack);
}

Variant::operator StringName() const {
	// A path that is a single name hands that name over directly; all others go through their
	// text.
	if (_type == NODE_PATH) {
		const NodePath &path = _as<NodePath>();
		if (path.get_name_count() == 1 && path.get_subname_count() == 0) {
			return path.get_name(0);
		}
	}
	return StringName(operator String());
}

// Only paths and text give a path. Other types give an empty one, although `operator String` could
// turn them into text.
Variant::operator NodePath() const {
	switch (_type) {
		case NODE_PATH: return _as<NodePath>();
		case STRING: return ParsedPaths::get(_as<String>());
		default: return NodePath();
	}
}

// Objects and handles. `operator Node *` and `operator Control *` are defined beside their classes, and so is what turns an `IP_Address`
// into a value and back.

Variant::operator Object *() const { return _type == OBJECT ? _as<ObjectSlot>().get_object() : nullptr; }

Variant::operator RefPtr() const { return _type == OBJECT ? RefPtr(_as<ObjectSlot>().get_reference()) : RefPtr(); }

// A reference is asked for its RID directly. Any other live object is asked by calling its
// `get_rid` method by name.
Variant::operator RID() const {
	if (_type == _RID) {
		return _as<RID>();
	}
	if (_type != OBJECT) {
		return RID();
	}
	if (is_ref()) {
		return _as<ObjectSlot>().reference.get_rid();
	}
	Object *object = *this;
	if (!object) {
		if (VariantOp::is_freed_object_reported(*this)) {
			PRINT_ERROR("Attempted get RID on a deleted object.");
		}
		return RID();
	}
	CallError error;
	const Variant rid = object->call(CoreNames::get_singleton()->get_rid, nullptr, 0, error);
	// An object without that method, or one that returns something else, counts as having no RID.
	return error.error == CallError::CALL_OK && rid._type == _RID ? rid._as<RID>() : RID();
}

Variant::operator Dictionary() const { return _type == DICTIONARY ? _as<Dictionary>() : Dictionary(); }

// Arrays.

// Element by element from whatever array the value holds; empty for everything else.
template <typename D>
D VariantOp::to_array(const Variant &p_value) {
	D result;
	if (!p_value.is_array()) {
		return result;
	}
	dispatch(p_value._type, [&]<typename S>() {
		// The same type is taken over whole. For an `Array` this means that the result shares its
		// elements with the value, while one made from a pool array is new.
		if constexpr (std::is_same_v<S, D>) {
			result = get<S>(p_value);
		} else if constexpr (std::is_same_v<S, Array> || IS_POOL_ARRAY<S>) {
			// Held, because an object's text form is script code, which may change the source.
			const S source = get<S>(p_value);
			// Kept in a variable, so that the read access to a pool array lasts for the whole
			// loop.
			const auto elements = [&] {
				if constexpr (std::is_same_v<S, Array>) {
					return source.get_elements();
				} else {
					return source.read();
				}
			}();
			// The size has to be set before `write`, as the loops below only assign to elements
			// that exist.
			if (result.resize(source.size()) != OK) {
				return;
			}
			if constexpr (std::is_same_v<D, Array>) {
				int i = 0;
				for (const auto &element : elements) {
					result[i++] = element;
				}
			} else {
				const auto w = result.write();
				using Element = std::remove_reference_t<decltype(w[0])>;
				int i = 0;
				for (const auto &element : elements) {
					// Each element becomes a `Variant` and is then read by the operators above, so
					// one that doesn't fit gives a default instead of stopping the loop. An array
					// of 1, "2" and nil gives the integers 1, 2 and 0.
					w[i++] = Variant(element).operator Element();
				}
			}
		}
	});
	return result;
}

Variant::operator Array() const { return VariantOp::to_array<Array>(*this); }

template <typename T>
static PoolVector<T> _to_pool(const Vector<T> &p_vector) {
	PoolVector<T> pool;
	if (pool.resize(p_vector.size()) == OK) {
		// The object from `write()` lives until the end of this statement, so access stays open
		// while the elements are copied.
		std::copy(p_vector.begin(), p_vector.end(), pool.write().ptr());
	}
	return pool;
}

// Defines the pool array's operator, the one for a `Vector` of its elements and the constructor
// from such a `Vector`. The `Vector` is filled from the pool array, so it follows the same element
// rules, at the price of a second copy.
#define VARIANT_POOL_CONVERSIONS(m_pool, m_element)                                                                                        \
	Variant::operator m_pool() const { return VariantOp::to_array<m_pool>(*this); }                                                        \
	Variant::operator Vector<m_element>() const {                                                                                          \
		const m_pool pool = *this;                                                                                                         \
		const m_pool::Read r = pool.read();                                                                                                \
		Vector<m_element> vector;                                                                                                          \
		if (vector.resize(pool.size()) == OK) {                                                                                            \
			std::copy(r.begin(), r.end(), vector.ptrw());                                                                                  \
		}                                                                                                                                  \
		return vector;                                                                                                                     \
	}                                                                                                                                      \
	Variant::Variant(const Vector<m_element> &p_array) : Variant(_to_pool(p_array)) {}

VARIANT_POOL_CONVERSIONS(PoolByteArray, uint8_t)
VARIANT_POOL_CONVERSIONS(PoolIntArray, int)
VARIANT_POOL_CONVERSIONS(PoolRealArray, real_t)
VARIANT_POOL_CONVERSIONS(PoolStringArray, String)
VARIANT_POOL_CONVERSIONS(PoolVector2Array, Vector2)
VARIANT_POOL_CONVERSIONS(PoolVector3Array, Vector3)
VARIANT_POOL_CONVERSIONS(PoolColorArray, Color)

Variant::operator Vector<StringName>() const {
	// Names are read as text first, so every kind of array that converts to strings works here.
	const Vector<String> texts = *this;
	Vector<StringName> names;
	names.resize(texts.size());
	std::copy(texts.begin(), texts.end(), names.ptrw());
	return names;
}

Variant::operator Vector<Plane>() const {
	const Array array = *this;
	Vector<Plane> planes;
	planes.resize(array.size());
	// The assignment runs `operator Plane` on each element; one that isn't a plane becomes a
	// default `Plane`.
	std::copy(array.begin(), array.end(), planes.ptrw());
	return planes;
}

Variant::operator Vector<RID>() const {
	const Vector<Variant> elements = *this;
	Vector<RID> rids;
	rids.resize(elements.size());
	// Each element goes through `operator RID`, so the array may mix RIDs and objects that have
	// one.
	std::copy(elements.begin(), elements.end(), rids.ptrw());
	return rids;
}

Variant::operator Vector<Variant>() const { return operator Array().get_elements(); }

// Needs nothing but iteration, so it serves a `Vector` as well as the read access of a
// `PoolVector`.
template <typename C>
static Array _to_array(const C &p_elements) {
	Array array;
	for (const auto &element : p_elements) {
		array.push_back(element);
	}
	return array;
}

// Names are stored as a pool array of strings, so the value's type no longer shows that they were
// names.
Variant::Variant(const Vector<StringName> &p_array) : Variant() {
	PoolStringArray texts;
	if (texts.resize(p_array.size()) == OK) {
		std::copy(p_array.begin(), p_array.end(), texts.write().ptr());
	}
	*this = texts;
}

Variant::Variant(const Vector<Plane> &p_array) : Variant(_to_array(p_array)) {}

Variant::Variant(const Vector<RID> &p_array) : Variant(_to_array(p_array)) {}

Variant::Variant(const Vector<Variant> &p_array) : Variant(Array(p_array)) {}

Variant::Variant(const PoolVector<Plane> &p_array) : Variant(_to_array(p_array.read())) {}

// Faces become a flat list of vertices, three for each: two faces give six, and face `i` starts at
// `3 * i`. Only the position tells which vertices belong together.
Variant::Variant(const PoolVector<Face3> &p_array) : Variant() {
	PoolVector3Array vertices;
	if (vertices.resize(p_array.size() * 3) == OK) {
		Vector3 *vertex = vertices.write().ptr();
		for (const Face3 &face : p_array.read()) {
			vertex = std::copy_n(face.vertex, 3, vertex);
		}
	}
	*this = vertices;
}

// Which types may stand for which.

bool Variant::can_convert_strict(Type p_from, Type p_to) {
	// Nil as the target means that any type will do. As the source it passes only for nil itself
	// and for OBJECT, where it is a null object.
	if (p_from == p_to || p_to == NIL) {
		return true;
	}
	// This list is narrower than what the operators can do. A TRANSFORM is refused for QUAT, for
	// example, though `operator Quat` reads one.
	switch (p_to) {
		case BOOL: return p_from == INT || p_from == REAL;
		case INT: return p_from == BOOL || p_from == REAL;
		case REAL: return p_from == BOOL || p_from == INT;
		case STRING: return p_from == NODE_PATH;
		case TRANSFORM2D: return p_from == TRANSFORM;
		case QUAT: return p_from == BASIS;
		case BASIS: return p_from == QUAT || p_from == VECTOR3;
		case TRANSFORM: return p_from == TRANSFORM2D || p_from == QUAT || p_from == BASIS;
		case COLOR: return p_from == STRING || p_from == INT;
		case NODE_PATH: return p_from == STRING;
		case _RID: return p_from == OBJECT;
		case OBJECT: return p_from == NIL;
		// Relies on the pool array types standing next to each other in the enum, from
		// POOL_BYTE_ARRAY to POOL_COLOR_ARRAY.
		case ARRAY: return p_from >= POOL_BYTE_ARRAY && p_from <= POOL_COLOR_ARRAY;
		// A pool array type accepts an ARRAY but no other pool array, even though `to_array` could
		// copy between them.
		default: return p_to >= POOL_BYTE_ARRAY && p_to <= POOL_COLOR_ARRAY && p_from == ARRAY;
	}
}

// Adds the conversions through text to the strict ones: all types but nil and objects may become a
// STRING, and a STRING may become a bool or a number. Whether the text really holds a number isn't
// checked, as only types are known here.
bool Variant::can_convert(Type p_from, Type p_to) {
	if (can_convert_strict(p_from, p_to)) {
		return true;
	}
	if (p_to == STRING) {
		return p_from != NIL && p_from != OBJECT;
	}
	return p_from == STRING && (p_to == BOOL || p_to == INT || p_to == REAL);
}
