// Describes native types to the registry and carries values across the border between `Variant` and native code. For a
// parameter or result type T:
//
//	TypeInfoOf<T>     the Variant type, the width of its native form, and the full `PropertyInfo`
//	VariantCast<T>    a T out of a `Variant` and back
//	PtrSlot<T>        a T out of an untyped argument slot, for callers that already hold native values
//
// All three ignore const and references. Everything here is instantiated for each of thousands of signatures: keep it thin.
#pragma once

#include "core/object/reference.h"

#include <string_view>

// Tells a native caller how wide a number is; 0 for everything that is not a number.
enum ArgumentMetadata : int {
	ARGUMENT_NONE = 0,
	ARGUMENT_INT8 = 1,
	ARGUMENT_INT16 = 2,
	ARGUMENT_INT32 = 3,
	ARGUMENT_INT64 = 4,
	ARGUMENT_UINT8 = 5,
	ARGUMENT_UINT16 = 6,
	ARGUMENT_UINT32 = 7,
	ARGUMENT_UINT64 = 8,
	ARGUMENT_FLOAT = 9,
	ARGUMENT_DOUBLE = 10,
};

// "Image::Format" becomes "Image.Format"; that is how enumerations are named in the registry.
StringName enum_class_name(std::string_view p_function_signature);

template <typename E>
StringName enum_class_name() {
	return enum_class_name(std::string_view(__PRETTY_FUNCTION__));
}

template <typename T>
constexpr Variant::Type variant_type_of() {
	if constexpr (std::is_void_v<T> || std::is_same_v<T, Variant>) {
		return Variant::NIL;
	} else if constexpr (std::is_same_v<T, bool>) {
		return Variant::BOOL;
	} else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
		return Variant::INT;
	} else if constexpr (std::is_floating_point_v<T>) {
		return Variant::REAL;
	} else if constexpr (std::is_pointer_v<T> || std::is_same_v<T, RefPtr>) {
		return Variant::OBJECT;
	} else {
		return T::VARIANT_TYPE;
	}
}

#define _VARIANT_TYPE_OF(m_type, m_variant_type)                                                                                           \
	template <>                                                                                                                            \
	constexpr Variant::Type variant_type_of<m_type>() {                                                                                    \
		return Variant::m_variant_type;                                                                                                    \
	}

_VARIANT_TYPE_OF(String, STRING)
_VARIANT_TYPE_OF(StringName, STRING)
_VARIANT_TYPE_OF(IP_Address, STRING)
_VARIANT_TYPE_OF(Vector2, VECTOR2)
_VARIANT_TYPE_OF(Rect2, RECT2)
_VARIANT_TYPE_OF(Vector3, VECTOR3)
_VARIANT_TYPE_OF(Transform2D, TRANSFORM2D)
_VARIANT_TYPE_OF(Plane, PLANE)
_VARIANT_TYPE_OF(Quat, QUAT)
_VARIANT_TYPE_OF(AABB, AABB)
_VARIANT_TYPE_OF(Basis, BASIS)
_VARIANT_TYPE_OF(Transform, TRANSFORM)
_VARIANT_TYPE_OF(Color, COLOR)
_VARIANT_TYPE_OF(NodePath, NODE_PATH)
_VARIANT_TYPE_OF(RID, _RID)
_VARIANT_TYPE_OF(Dictionary, DICTIONARY)
_VARIANT_TYPE_OF(Array, ARRAY)
_VARIANT_TYPE_OF(PoolByteArray, POOL_BYTE_ARRAY)
_VARIANT_TYPE_OF(PoolIntArray, POOL_INT_ARRAY)
_VARIANT_TYPE_OF(PoolRealArray, POOL_REAL_ARRAY)
_VARIANT_TYPE_OF(PoolStringArray, POOL_STRING_ARRAY)
_VARIANT_TYPE_OF(PoolVector2Array, POOL_VECTOR2_ARRAY)
_VARIANT_TYPE_OF(PoolVector3Array, POOL_VECTOR3_ARRAY)
_VARIANT_TYPE_OF(PoolColorArray, POOL_COLOR_ARRAY)
_VARIANT_TYPE_OF(PoolVector<Face3>, POOL_VECTOR3_ARRAY)
_VARIANT_TYPE_OF(Vector<uint8_t>, POOL_BYTE_ARRAY)
_VARIANT_TYPE_OF(Vector<int>, POOL_INT_ARRAY)
_VARIANT_TYPE_OF(Vector<real_t>, POOL_REAL_ARRAY)
_VARIANT_TYPE_OF(Vector<String>, POOL_STRING_ARRAY)
_VARIANT_TYPE_OF(Vector<StringName>, POOL_STRING_ARRAY)
_VARIANT_TYPE_OF(Vector<Vector2>, POOL_VECTOR2_ARRAY)
_VARIANT_TYPE_OF(Vector<Vector3>, POOL_VECTOR3_ARRAY)
_VARIANT_TYPE_OF(Vector<Color>, POOL_COLOR_ARRAY)
_VARIANT_TYPE_OF(Vector<Plane>, ARRAY)
_VARIANT_TYPE_OF(Vector<RID>, ARRAY)
_VARIANT_TYPE_OF(Vector<Variant>, ARRAY)
#undef _VARIANT_TYPE_OF

template <typename T>
constexpr int argument_metadata_of() {
	if constexpr (std::is_same_v<T, float>) {
		return ARGUMENT_FLOAT;
	} else if constexpr (std::is_same_v<T, double>) {
		return ARGUMENT_DOUBLE;
	} else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
		constexpr int log2_size = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
		return (std::is_signed_v<T> ? ARGUMENT_INT8 : ARGUMENT_UINT8) + log2_size;
	} else {
		return ARGUMENT_NONE;
	}
}

template <typename T>
struct is_ref : std::false_type {};
template <typename T>
struct is_ref<Ref<T>> : std::true_type {
	using object_type = T;
};

// Core classes may bind methods that deal in nodes without seeing their class.
template <typename T>
constexpr const char *class_name_of() {
	if constexpr (std::is_same_v<T, Node>) {
		return "Node";
	} else {
		return T::get_class_static();
	}
}

template <typename Native>
struct TypeInfoOf {
	using T = std::remove_cvref_t<Native>;

	static constexpr Variant::Type type() {
		if constexpr (is_ref<T>::value) {
			return Variant::OBJECT;
		} else {
			return variant_type_of<T>();
		}
	}
	static constexpr int metadata() { return argument_metadata_of<T>(); }

	static PropertyInfo property_info() {
		if constexpr (std::is_same_v<T, Variant>) {
			return PropertyInfo(Variant::NIL, String(), PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE);
		} else if constexpr (std::is_enum_v<T>) {
			return PropertyInfo(Variant::INT, String(), PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ENUM_TYPE,
					enum_class_name<T>());
		} else if constexpr (is_ref<T>::value) {
			return PropertyInfo(Variant::OBJECT, String(), PROPERTY_HINT_RESOURCE_TYPE, is_ref<T>::object_type::get_class_static());
		} else if constexpr (std::is_pointer_v<T>) {
			return PropertyInfo(Variant::OBJECT, String(), PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_DEFAULT,
					class_name_of<std::remove_cv_t<std::remove_pointer_t<T>>>());
		} else {
			return PropertyInfo(type(), String());
		}
	}
};

template <typename Native>
struct VariantCast {
	using T = std::remove_cvref_t<Native>;

	static _FORCE_INLINE_ decltype(auto) from(const Variant &p_value) {
		if constexpr (std::is_same_v<T, Variant>) {
			return (p_value);
		} else if constexpr (std::is_enum_v<T>) {
			static_assert(
					requires { T{ 0 }; }, "Scripts pass any number: give the enumeration a fixed type, as in `enum Mode : int`.");
			return T(int64_t(p_value));
		} else if constexpr (std::is_same_v<T, Node *>) {
			return p_value.operator Node *();
		} else if constexpr (std::is_pointer_v<T>) {
			return Object::cast_to<std::remove_cv_t<std::remove_pointer_t<T>>>(static_cast<Object *>(p_value));
		} else if constexpr (is_ref<T>::value) {
			return T(p_value);
		} else {
			return p_value.operator T();
		}
	}
	static _FORCE_INLINE_ Variant to(const T &p_value) {
		if constexpr (std::is_pointer_v<T>) {
			// Every class begins with its `Object`, also one that is not complete here.
			return Variant(reinterpret_cast<const Object *>(p_value));
		} else {
			return Variant(p_value);
		}
	}
};

// What a list travels as: `Array`, or the pool array of its elements.
template <typename T>
struct ListSlot {
	using type = void;
};
template <typename E>
struct ListSlot<Vector<E>> {
	using type = std::conditional_t<std::is_same_v<E, Variant> || std::is_same_v<E, RID> || std::is_same_v<E, Plane>, Array,
			PoolVector<std::conditional_t<std::is_same_v<E, StringName>, String, E>>>;
};

// How callers with native values lay them out: small integers and reals have 64-bit slots, names travel as
// `String`s, lists as `ListSlot` tells, objects as the pointer itself.
template <typename Native>
struct PtrSlot {
	using T = std::remove_cvref_t<Native>;

	static _FORCE_INLINE_ T read(const void *p_slot) {
		if constexpr (std::is_same_v<T, StringName>) {
			return StringName(*static_cast<const String *>(p_slot));
		} else if constexpr (std::is_enum_v<T>) {
			return T(*static_cast<const int *>(p_slot));
		} else if constexpr (std::is_pointer_v<T>) {
			return static_cast<T>(const_cast<void *>(p_slot));
		} else if constexpr (std::is_same_v<T, RefPtr>) {
			return RefPtr(static_cast<Reference *>(const_cast<void *>(p_slot)));
		} else if constexpr (is_ref<T>::value) {
			return T(static_cast<typename is_ref<T>::object_type *>(const_cast<void *>(p_slot)));
		} else if constexpr (!std::is_void_v<typename ListSlot<T>::type>) {
			return Variant(*static_cast<const typename ListSlot<T>::type *>(p_slot)).operator T();
		} else if constexpr (std::is_same_v<T, float>) {
			return float(*static_cast<const double *>(p_slot));
		} else {
			return *static_cast<const T *>(p_slot);
		}
	}

	static _FORCE_INLINE_ void write(const T &p_value, void *p_slot) {
		if constexpr (std::is_same_v<T, StringName>) {
			*static_cast<String *>(p_slot) = String(p_value);
		} else if constexpr (std::is_enum_v<T>) {
			*static_cast<int *>(p_slot) = int(p_value);
		} else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
			*static_cast<int64_t *>(p_slot) = int64_t(p_value);
		} else if constexpr (is_ref<T>::value) {
			*static_cast<Ref<Reference> *>(p_slot) = p_value;
		} else if constexpr (std::is_same_v<T, RefPtr>) {
			*static_cast<Ref<Reference> *>(p_slot) = Ref<Reference>(p_value);
		} else if constexpr (!std::is_void_v<typename ListSlot<T>::type>) {
			*static_cast<typename ListSlot<T>::type *>(p_slot) = Variant(p_value).operator typename ListSlot<T>::type();
		} else if constexpr (std::is_same_v<T, float>) {
			*static_cast<double *>(p_slot) = p_value;
		} else {
			*static_cast<T *>(p_slot) = p_value;
		}
	}
};
