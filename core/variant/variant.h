// The one dynamic value type: whatever a script holds, a property stores or a bound method takes or returns.
//
// 24 bytes: a type and 16 bytes of data. Numbers, the small math types and RIDs lie inline; the four matrix types own a
// block each; text, containers, pool arrays and references are shared handles. A plain `Object` is held weakly, through its
// `ObjectWatch`, a `Reference` strongly.
//
// One value is not safe for two threads at once; what it shares with other values is counted atomically.
//
// Sources: variant.cpp (life), variant_conversions.cpp, variant_op.cpp (operators and blends), variant_access.cpp (members,
// elements, iteration), variant_hash.cpp, variant_text.cpp, variant_call.cpp (built-in methods, constructors and constants).
#pragma once

#include "core/containers/pool_vector.h"
#include "core/containers/rid.h"
#include "core/math/aabb.h"
#include "core/math/basis.h"
#include "core/math/color.h"
#include "core/math/face3.h"
#include "core/math/plane.h"
#include "core/math/quat.h"
#include "core/math/rect2.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "core/math/vector2.h"
#include "core/math/vector3.h"
#include "core/text/node_path.h"
#include "core/text/string_name.h"
#include "core/text/ustring.h"
#include "core/variant/array.h"
#include "core/variant/dictionary.h"
#include "core/variant/ref_ptr.h"

#include <concepts>

class Control;
class Node;
class Object;
struct IP_Address;
struct MethodInfo;
struct ObjectWatch;
struct PropertyInfo;

using ObjectID = uint64_t;

using PoolByteArray = PoolVector<uint8_t>;
using PoolIntArray = PoolVector<int>;
using PoolRealArray = PoolVector<real_t>;
using PoolStringArray = PoolVector<String>;
using PoolVector2Array = PoolVector<Vector2>;
using PoolVector3Array = PoolVector<Vector3>;
using PoolColorArray = PoolVector<Color>;

// Always 24 bytes: the script interpreter counts on the low bits of their distances.
class alignas(8) Variant {
public:
	// The numbers are seen by scripts and stored in files.
	enum Type : int32_t {
		NIL,
		BOOL,
		INT,
		REAL,
		STRING,
		VECTOR2,
		RECT2,
		VECTOR3,
		TRANSFORM2D,
		PLANE,
		QUAT,
		AABB,
		BASIS,
		TRANSFORM,
		COLOR,
		NODE_PATH,
		_RID,
		OBJECT,
		DICTIONARY,
		ARRAY,
		POOL_BYTE_ARRAY,
		POOL_INT_ARRAY,
		POOL_REAL_ARRAY,
		POOL_STRING_ARRAY,
		POOL_VECTOR2_ARRAY,
		POOL_VECTOR3_ARRAY,
		POOL_COLOR_ARRAY,
		VARIANT_MAX,
	};

	enum Operator : int32_t {
		OP_EQUAL,
		OP_NOT_EQUAL,
		OP_LESS,
		OP_LESS_EQUAL,
		OP_GREATER,
		OP_GREATER_EQUAL,
		OP_ADD,
		OP_SUBTRACT,
		OP_MULTIPLY,
		OP_DIVIDE,
		OP_NEGATE,
		OP_POSITIVE,
		OP_MODULE,
		OP_STRING_CONCAT,
		OP_SHIFT_LEFT,
		OP_SHIFT_RIGHT,
		OP_BIT_AND,
		OP_BIT_OR,
		OP_BIT_XOR,
		OP_BIT_NEGATE,
		OP_AND,
		OP_OR,
		OP_XOR,
		OP_NOT,
		OP_IN,
		OP_MAX,
	};

	// Outcome of a call by name.
	struct CallError {
		enum Error : int32_t {
			CALL_OK,
			CALL_ERROR_INVALID_METHOD,
			CALL_ERROR_INVALID_ARGUMENT,
			CALL_ERROR_TOO_MANY_ARGUMENTS,
			CALL_ERROR_TOO_FEW_ARGUMENTS,
			CALL_ERROR_INSTANCE_IS_NULL,
		};
		Error error = CALL_OK;
		// The offending argument's index, or the expected count when there are too many or too few.
		int argument = 0;
		// What the offending argument should have been.
		Type expected = NIL;
	};

private:
	// Copying a plain object costs no more than copying a number.
	struct ObjectSlot {
		// Of a plain object.
		ObjectWatch *watch = nullptr;
		union {
			// With a watch: which object it was, because watches are used again.
			ObjectID instance_id;
			// Without one.
			RefPtr reference;
		};

		ObjectSlot() : reference() {}
		explicit ObjectSlot(const Object *p_object);
		ObjectSlot(const ObjectSlot &p_other);
		~ObjectSlot() {
			if (!watch) {
				reference.~RefPtr();
			}
		}
		ObjectSlot &operator=(const ObjectSlot &p_other) = delete;
		// Null once the object has died.
		Object *get_object() const;
		// Null for a plain object.
		Reference *get_reference() const { return watch ? nullptr : reference.get_reference(); }
	};

	Type _type = NIL;
	union alignas(8) Data {
		bool boolean;
		int64_t integer;
		double real;
		// Blocks of the matrix types, owned by this value.
		Transform2D *transform2d;
		::AABB *aabb;
		Basis *basis;
		Transform *transform;
		uint8_t bytes[16];
		size_t words[16 / sizeof(size_t)];

		Data() {}
		Data(const Data &p_from) { *this = p_from; }
		// Word by word: the processor waits when it reads in one piece what it has just written in several.
		Data &operator=(const Data &p_from) {
			for (size_t i = 0; i < std::size(words); ++i) {
				// Atomic only so that compilers don't join the words again.
				__atomic_store_n(&words[i], __atomic_load_n(&p_from.words[i], __ATOMIC_RELAXED), __ATOMIC_RELAXED);
			}
			return *this;
		}
	} _data;

	// For types whose copy is a copy of their bytes.
	template <typename T>
	Variant(Type p_type, const T &p_value) : Variant() {
		_type = p_type;
		_as<T>() = p_value;
	}

	template <typename T>
	T &_as() {
		static_assert(sizeof(T) <= sizeof(_data));
		return *reinterpret_cast<T *>(_data.bytes);
	}
	template <typename T>
	const T &_as() const {
		static_assert(sizeof(T) <= sizeof(_data));
		return *reinterpret_cast<const T *>(_data.bytes);
	}

	// Types whose copy is a copy of their bytes.
	static constexpr uint32_t INLINE_TYPES = 1u << NIL | 1u << BOOL | 1u << INT | 1u << REAL | 1u << VECTOR2 | 1u << RECT2 | 1u << VECTOR3 |
			1u << PLANE | 1u << QUAT | 1u << COLOR | 1u << _RID;
	static constexpr bool _is_inline(Type p_type) { return INLINE_TYPES >> p_type & 1; }

	void _copy_shared(const Variant &p_other);
	void _assign_shared(const Variant &p_other);
	void _clear_shared();

	friend struct _VariantCall;
	friend struct VariantOp;

public:
	Variant() {
		for (size_t &word : _data.words) {
			word = 0;
		}
	}
	Variant(const Variant &p_other) : _type(p_other._type), _data(p_other._data) {
		if (!_is_inline(_type)) {
			_type = NIL;
			_copy_shared(p_other);
		}
	}
	Variant(Variant &&p_other) noexcept : _type(std::exchange(p_other._type, NIL)), _data(p_other._data) {}
	~Variant() {
		if (!_is_inline(_type)) {
			_clear_shared();
		}
	}
	Variant &operator=(const Variant &p_other) {
		if (INLINE_TYPES >> _type & INLINE_TYPES >> p_other._type & 1) {
			_type = p_other._type;
			_data = p_other._data;
		} else {
			_assign_shared(p_other);
		}
		return *this;
	}
	Variant &operator=(Variant &&p_other) noexcept {
		SWAP(_type, p_other._type);
		SWAP(_data, p_other._data);
		return *this;
	}

	template <std::integral T>
	Variant(T p_value) : Variant() {
		if constexpr (std::is_same_v<T, bool>) {
			_type = BOOL;
			_data.boolean = p_value;
		} else {
			_type = INT;
			_data.integer = int64_t(p_value);
		}
	}
	template <std::floating_point T>
	Variant(T p_value) : Variant() {
		_type = REAL;
		_data.real = double(p_value);
	}
	template <typename T>
	requires std::is_enum_v<T> Variant(T p_value) : Variant(int64_t(p_value)) {}
	Variant(const char *p_text);
	Variant(const CharType *p_text);
	Variant(const String &p_string);
	Variant(String &&p_string) : Variant() {
		new (_data.bytes) String(std::move(p_string));
		_type = STRING;
	}
	Variant(const StringName &p_name);
	Variant(const NodePath &p_path);
	Variant(const IP_Address &p_address);
	Variant(const Vector2 &p_value) : Variant(VECTOR2, p_value) {}
	Variant(const Rect2 &p_value) : Variant(RECT2, p_value) {}
	Variant(const Vector3 &p_value) : Variant(VECTOR3, p_value) {}
	Variant(const Plane &p_value) : Variant(PLANE, p_value) {}
	Variant(const Quat &p_value) : Variant(QUAT, p_value) {}
	Variant(const Color &p_value) : Variant(COLOR, p_value) {}
	Variant(const Transform2D &p_value);
	Variant(const ::AABB &p_value);
	Variant(const Basis &p_value);
	Variant(const Transform &p_value);
	Variant(const RID &p_rid) : Variant(_RID, p_rid) {}
	Variant(const Object *p_object);
	Variant(const RefPtr &p_reference);
	Variant(const Dictionary &p_dictionary);
	Variant(const Array &p_array);
	Variant(const PoolByteArray &p_array);
	Variant(const PoolIntArray &p_array);
	Variant(const PoolRealArray &p_array);
	Variant(const PoolStringArray &p_array);
	Variant(const PoolVector2Array &p_array);
	Variant(const PoolVector3Array &p_array);
	Variant(const PoolColorArray &p_array);
	Variant(const PoolVector<Face3> &p_array);
	Variant(const PoolVector<Plane> &p_array);
	Variant(const Vector<uint8_t> &p_array);
	Variant(const Vector<int> &p_array);
	Variant(const Vector<real_t> &p_array);
	Variant(const Vector<Color> &p_array);
	Variant(const Vector<Vector2> &p_array);
	Variant(const Vector<Vector3> &p_array);
	Variant(const Vector<String> &p_array);
	Variant(const Vector<StringName> &p_array);
	Variant(const Vector<Plane> &p_array);
	Variant(const Vector<RID> &p_array);
	Variant(const Vector<Variant> &p_array);

	Type get_type() const { return _type; }
	static String get_type_name(Type p_type);
	bool is_num() const { return _type == INT || _type == REAL; }
	bool is_array() const { return _type >= ARRAY; }
	// Whether it holds a `Reference`.
	bool is_ref() const { return _type == OBJECT && _as<ObjectSlot>().get_reference(); }
	// The identifier of the held object, also after a plain object has died; 0 when there is none.
	ObjectID get_object_instance_id() const;

	void reference(const Variant &p_other) { *this = p_other; }
	void clear() {
		if (!_is_inline(_type)) {
			_clear_shared();
		}
		_type = NIL;
	}
	// The zero of the value's own type.
	void zero();
	bool is_zero() const;

	// Conversions never fail: a value that can't stand for the target gives the target's default.
	operator bool() const { return _type == BOOL ? _data.boolean : !is_zero(); }
	operator signed char() const;
	operator unsigned char() const;
	operator short() const;
	operator unsigned short() const;
	operator CharType() const;
	operator int() const;
	operator unsigned int() const;
	operator int64_t() const;
	operator uint64_t() const;
	operator float() const;
	operator double() const;
	operator String() const;
	operator StringName() const;
	operator NodePath() const;
	operator IP_Address() const;
	operator Vector2() const;
	operator Rect2() const;
	operator Vector3() const;
	operator Plane() const;
	operator Quat() const;
	operator Color() const;
	operator Transform2D() const;
	operator ::AABB() const;
	operator Basis() const;
	operator Transform() const;
	operator RID() const;
	operator Object *() const;
	operator Node *() const;
	operator Control *() const;
	operator RefPtr() const;
	operator Dictionary() const;
	operator Array() const;
	operator PoolByteArray() const;
	operator PoolIntArray() const;
	operator PoolRealArray() const;
	operator PoolStringArray() const;
	operator PoolVector2Array() const;
	operator PoolVector3Array() const;
	operator PoolColorArray() const;
	operator Vector<uint8_t>() const;
	operator Vector<int>() const;
	operator Vector<real_t>() const;
	operator Vector<Color>() const;
	operator Vector<Vector2>() const;
	operator Vector<Vector3>() const;
	operator Vector<String>() const;
	operator Vector<StringName>() const;
	operator Vector<Plane>() const;
	operator Vector<RID>() const;
	operator Vector<Variant>() const;

	// Whether a value of one type may be passed where the other is expected: built-in methods and scripts ask the first,
	// bound native methods the second.
	static bool can_convert(Type p_from, Type p_to);
	static bool can_convert_strict(Type p_from, Type p_to);

	// Equal type and equal value: 1 and 1.0 differ here, though `evaluate` calls them equal.
	bool operator==(const Variant &p_other) const;
	bool operator!=(const Variant &p_other) const;
	bool operator<(const Variant &p_other) const;
	// The same in every run, and what scripts see. Dictionaries hash their keys by a secret, as strangers may choose them (`KeyHash`).
	uint32_t hash() const;
	// How dictionaries compare their keys.
	bool hash_compare(const Variant &p_other) const;

	// Writes the result and whether the operator knows these types. Constant time, no copies of the operands.
	static void evaluate(const Operator &p_op, const Variant &p_a, const Variant &p_b, Variant &r_ret, bool &r_valid);
	static String get_operator_name(Operator p_op);
	static void interpolate(const Variant &p_a, const Variant &p_b, float p_c, Variant &r_dst);
	// a + b * c.
	static void add_weighted(const Variant &p_a, const Variant &p_b, float p_c, Variant &r_dst);
	Variant duplicate(bool p_deep = false) const;

	// Elements, entries and members. `r_valid` may be null.
	Variant get(const Variant &p_key, bool *r_valid = nullptr) const;
	void set(const Variant &p_key, const Variant &p_value, bool *r_valid = nullptr);
	Variant get_named(const StringName &p_name, bool *r_valid = nullptr) const;
	void set_named(const StringName &p_name, const Variant &p_value, bool *r_valid = nullptr);
	bool in(const Variant &p_key, bool *r_valid = nullptr) const;
	void get_property_list(List<PropertyInfo> *p_list) const;

	// The iterator is the caller's: `init` and `next` say whether there is an element for `get`.
	bool iter_init(Variant &r_iter, bool &r_valid) const;
	bool iter_next(Variant &r_iter, bool &r_valid) const;
	Variant iter_get(const Variant &p_iter, bool &r_valid) const;

	// Built-in methods. `p_args` holds `p_argcount` pointers.
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, CallError &r_error);
	void call_ptr(const StringName &p_method, const Variant **p_args, int p_argcount, Variant *r_ret, CallError &r_error);
	bool has_method(const StringName &p_method) const;
	void get_method_list(List<MethodInfo> *p_list) const;
	static Vector<Type> get_method_argument_types(Type p_type, const StringName &p_method);
	static Vector<StringName> get_method_argument_names(Type p_type, const StringName &p_method);
	static Vector<Variant> get_method_default_arguments(Type p_type, const StringName &p_method);
	static Type get_method_return_type(Type p_type, const StringName &p_method, bool *r_has_return = nullptr);
	static bool is_method_const(Type p_type, const StringName &p_method);

	static Variant construct(Type p_type, const Variant **p_args, int p_argcount, CallError &r_error, bool p_strict = true);
	static void get_constructor_list(Type p_type, List<MethodInfo> *p_list);

	static bool has_constant(Type p_type, const StringName &p_name);
	static Variant get_constant_value(Type p_type, const StringName &p_name, bool *r_valid = nullptr);
	static void get_constants_for_type(Type p_type, List<StringName> *p_constants);

	static String get_call_error_text(
			const Object *p_base, const StringName &p_method, const Variant **p_argptrs, int p_argcount, const CallError &p_error);
	// The text form; containers on `p_stack` are being written and are not entered again.
	String stringify(List<const void *> &p_stack) const;
	// An expression that constructs the value.
	String get_construct_string() const;
};

static_assert(sizeof(Variant) == 24);

// What walks over lists call for each element.
struct Array::Body {
	SafeRefCount refcount;
	// Places in front that `pop_front` left empty; never more than there are elements behind them.
	int free_in_front = 0;
	Vector<Variant> elements;

	Body() { refcount.init(); }
};
inline int Array::size() const { return _p->elements.size() - _p->free_in_front; }
inline bool Array::empty() const { return _p->elements.empty(); }
inline const Variant *Array::begin() const { return _p->elements.begin() + _p->free_in_front; }
inline const Variant *Array::end() const { return _p->elements.end(); }
inline const Variant &Array::operator[](int p_index) const {
	CRASH_INDEX(p_index, size());
	return begin()[p_index];
}
inline Variant &Array::operator[](int p_index) {
	CRASH_INDEX(p_index, size());
	return _p->elements.ptrw()[_p->free_in_front + p_index];
}
inline void Array::push_back(const Variant &p_value) { _p->elements.push_back(p_value); }

struct VariantHasher {
	static uint32_t hash(const Variant &p_variant) { return p_variant.hash(); }
};

struct VariantComparator {
	static bool compare(const Variant &p_a, const Variant &p_b) { return p_a.hash_compare(p_b); }
};

// Fills the tables of built-in methods, constructors and constants; once, at start-up, and back.
void register_builtin_methods();
void unregister_builtin_methods();

Vector<Variant> make_variant_vector(const Variant &p_a);
Vector<Variant> make_variant_vector(const Variant &p_a, const Variant &p_b);
Vector<Variant> make_variant_vector(const Variant &p_a, const Variant &p_b, const Variant &p_c);

// `String::sprintf` with the arguments up to the first nil one.
String vformat(const String &p_text, const Variant &p1 = Variant(), const Variant &p2 = Variant(), const Variant &p3 = Variant(),
		const Variant &p4 = Variant(), const Variant &p5 = Variant());
