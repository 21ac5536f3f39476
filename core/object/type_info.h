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

#define DECLARE_VARIANT_TYPE(m_type, m_variant_type)                                                                                       \
	template <>                                                                                                                            \
	constexpr Variant::Type variant_type_of<m_type>() {                                                                                    \
		return Variant::m_variant_type;                                                                                                    \
	}

DECLARE_VARIANT_TYPE(String, STRING)
DECLARE_VARIANT_TYPE(StringName, STRING)
DECLARE_VARIANT_TYPE(IP_Address, STRING)
DECLARE_VARIANT_TYPE(Vector2, VECTOR2)
DECLARE_VARIANT_TYPE(Rect2, RECT2)
DECLARE_VARIANT_TYPE(Vector3, VECTOR3)
DECLARE_VARIANT_TYPE(Transform2D, TRANSFORM2D)
DECLARE_VARIANT_TYPE(Plane, PLANE)
DECLARE_VARIANT_TYPE(Quat, QUAT)
DECLARE_VARIANT_TYPE(AABB, AABB)
DECLARE_VARIANT_TYPE(Basis, BASIS)
DECLARE_VARIANT_TYPE(Transform, TRANSFORM)
DECLARE_VARIANT_TYPE(Color, COLOR)
DECLARE_VARIANT_TYPE(NodePath, NODE_PATH)
DECLARE_VARIANT_TYPE(RID, _RID)
DECLARE_VARIANT_TYPE(Dictionary, DICTIONARY)
DECLARE_VARIANT_TYPE(Array, ARRAY)
DECLARE_VARIANT_TYPE(PoolByteArray, POOL_BYTE_ARRAY)
DECLARE_VARIANT_TYPE(PoolIntArray, POOL_INT_ARRAY)
DECLARE_VARIANT_TYPE(PoolRealArray, POOL_REAL_ARRAY)
DECLARE_VARIANT_TYPE(PoolStringArray, POOL_STRING_ARRAY)
DECLARE_VARIANT_TYPE(PoolVector2Array, POOL_VECTOR2_ARRAY)
DECLARE_VARIANT_TYPE(PoolVector3Array, POOL_VECTOR3_ARRAY)
DECLARE_VARIANT_TYPE(PoolColorArray, POOL_COLOR_ARRAY)
DECLARE_VARIANT_TYPE(PoolVector<Face3>, POOL_VECTOR3_ARRAY)
DECLARE_VARIANT_TYPE(Vector<uint8_t>, POOL_BYTE_ARRAY)
DECLARE_VARIANT_TYPE(Vector<int>, POOL_INT_ARRAY)
DECLARE_VARIANT_TYPE(Vector<real_t>, POOL_REAL_ARRAY)
DECLARE_VARIANT_TYPE(Vector<String>, POOL_STRING_ARRAY)
DECLARE_VARIANT_TYPE(Vector<StringName>, POOL_STRING_ARRAY)
DECLARE_VARIANT_TYPE(Vector<Vector2>, POOL_VECTOR2_ARRAY)
DECLARE_VARIANT_TYPE(Vector<Vector3>, POOL_VECTOR3_ARRAY)
DECLARE_VARIANT_TYPE(Vector<Color>, POOL_COLOR_ARRAY)
DECLARE_VARIANT_TYPE(Vector<Plane>, ARRAY)
DECLARE_VARIANT_TYPE(Vector<RID>, ARRAY)
DECLARE_VARIANT_TYPE(Vector<Variant>, ARRAY)
#undef DECLARE_VARIANT_TYPE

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

	static ALWAYS_INLINE decltype(auto) from(const Variant &p_value) {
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
	static ALWAYS_INLINE Variant to(const T &p_value) {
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

	static ALWAYS_INLINE T read(const void *p_slot) {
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

	static ALWAYS_INLINE void write(const T &p_value, void *p_slot) {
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
