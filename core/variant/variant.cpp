/*
 * Covers how a `Variant` is built, copied, assigned and released when its data is more than plain
 * bytes. The inline paths in the header hand over to `_copy_shared`, `_assign_shared` and
 * `_clear_shared`, where `VariantOp::dispatch` turns the type tag into a native type. From there,
 * matrix types go through a heap block of their own, and the rest are constructed or destroyed in
 * place. Objects sit in an `ObjectSlot`, which counts a `Reference` but merely watches a plain
 * object.
 */
#include "core/object/resource.h"
#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

// Here because values copy and drop it all the time.

RefPtr::RefPtr(Reference *p_reference) : _reference(p_reference && p_reference->init_ref() ? p_reference : nullptr) {}

RefPtr::RefPtr(const RefPtr &p_other) : _reference(p_other._reference && p_other._reference->reference() ? p_other._reference : nullptr) {}

RefPtr &RefPtr::operator=(const RefPtr &p_other) {
	if (_reference != p_other._reference) {
		// The new count is taken before the old one is dropped; the old object is released when
		// `copy` dies, after `_reference` has changed.
		RefPtr copy(p_other);
		SWAP(_reference, copy._reference);
	}
	return *this;
}

void RefPtr::unref() {
	Reference *reference = std::exchange(_reference, nullptr);
	if (reference && reference->unreference()) {
		delete_nested(reference);
	}
}

RID RefPtr::get_rid() const {
	const Resource *resource = Object::cast_to<Resource>(_reference);
	return resource ? resource->get_rid() : RID();
}

Variant::ObjectSlot::ObjectSlot(const Object *p_object) : reference() {
	Object *object = const_cast<Object *>(p_object);
	// `watch` tells which union member is in use. Null, or a `Reference` that refuses a new count,
	// leaves it null with an empty `reference`.
	if (Reference *counted = Object::cast_to<Reference>(object)) {
		reference = RefPtr(counted);
	} else if (object) {
		watch = object->watch();
		instance_id = object->get_instance_id();
	}
}

Variant::ObjectSlot::ObjectSlot(const ObjectSlot &p_other) : watch(p_other.watch) {
	if (watch) {
		instance_id = p_other.instance_id;
	} else {
		// Constructed, not assigned: no `RefPtr` exists in the union yet, and assignment would
		// release whatever bytes lie there.
		new (&reference) RefPtr(p_other.reference);
	}
}

// This value must own nothing on entry, as its data is overwritten without release. The type is
// set last, so until the copy is complete this value is nil.
void Variant::_copy_shared(const Variant &p_other) {
	VariantOp::dispatch(p_other._type, [&]<typename T>() {
		if constexpr (VariantOp::IS_BLOCK<T>) {
			_as<T *>() = memnew(T(VariantOp::get<T>(p_other)));
		} else {
			new (_data.bytes) T(VariantOp::get<T>(p_other));
		}
	});
	_type = p_other._type;
}

void Variant::_assign_shared(const Variant &p_other) {
	// Three cases: text over an integer has nothing to release and is copied in; text over text
	// uses the native assignment, which for matrix types keeps the block; an integer over an
	// array, or anything over an object, goes through a temporary.
	if (_is_inline(_type)) {
		_copy_shared(p_other);
	} else if (_type == p_other._type && _type != OBJECT) {
		VariantOp::dispatch(_type, [&]<typename T>() {
			// Objects never get here at run time, but the lambda is compiled for them too, and
			// `ObjectSlot` has no assignment.
			if constexpr (!std::is_same_v<T, ObjectSlot>) {
				VariantOp::get<T>(*this) = VariantOp::get<T>(p_other);
			}
		});
	} else {
		// The other value may lie in what this one gives up.
		Variant copy(p_other);
		*this = std::move(copy);
	}
}

void Variant::_clear_shared() {
	// Releasing an object runs code that may come back to this value: it finds nil.
	Data released = _data;
	VariantOp::dispatch(std::exchange(_type, NIL), [&]<typename T>() {
		if constexpr (VariantOp::IS_BLOCK<T>) {
			memdelete(reinterpret_cast<T *>(released.words[0]));
		} else {
			reinterpret_cast<T *>(released.bytes)->~T();
		}
	});
}

#define VARIANT_CONSTRUCTOR(m_type, m_native)                                                                                              \
	Variant::Variant(const m_native &p_value) : Variant() {                                                                                \
		new (_data.bytes) m_native(p_value);                                                                                               \
		_type = m_type;                                                                                                                    \
	}

VARIANT_CONSTRUCTOR(STRING, String)
VARIANT_CONSTRUCTOR(NODE_PATH, NodePath)
VARIANT_CONSTRUCTOR(DICTIONARY, Dictionary)
VARIANT_CONSTRUCTOR(ARRAY, Array)
VARIANT_CONSTRUCTOR(POOL_BYTE_ARRAY, PoolByteArray)
VARIANT_CONSTRUCTOR(POOL_INT_ARRAY, PoolIntArray)
VARIANT_CONSTRUCTOR(POOL_REAL_ARRAY, PoolRealArray)
VARIANT_CONSTRUCTOR(POOL_STRING_ARRAY, PoolStringArray)
VARIANT_CONSTRUCTOR(POOL_VECTOR2_ARRAY, PoolVector2Array)
VARIANT_CONSTRUCTOR(POOL_VECTOR3_ARRAY, PoolVector3Array)
VARIANT_CONSTRUCTOR(POOL_COLOR_ARRAY, PoolColorArray)

#define VARIANT_BLOCK_CONSTRUCTOR(m_type, m_native)                                                                                        \
	Variant::Variant(const m_native &p_value) : Variant() {                                                                                \
		_as<m_native *>() = memnew(m_native(p_value));                                                                                     \
		_type = m_type;                                                                                                                    \
	}

VARIANT_BLOCK_CONSTRUCTOR(TRANSFORM2D, Transform2D)
VARIANT_BLOCK_CONSTRUCTOR(AABB, ::AABB)
VARIANT_BLOCK_CONSTRUCTOR(BASIS, Basis)
VARIANT_BLOCK_CONSTRUCTOR(TRANSFORM, Transform)

Variant::Variant(const char *p_text) : Variant(String(p_text)) {}

Variant::Variant(const CharType *p_text) : Variant(String(p_text)) {}

// Names have no type of their own here: they are stored as STRING.
Variant::Variant(const StringName &p_name) : Variant(String(p_name)) {}

Variant::Variant(const Object *p_object) : Variant() {
	new (_data.bytes) ObjectSlot(p_object);
	// Also for a null pointer: the result has type OBJECT, not nil, though `is_zero` is true for
	// it.
	_type = OBJECT;
}

Variant::Variant(const RefPtr &p_reference) : Variant() {
	(new (_data.bytes) ObjectSlot)->reference = p_reference;
	_type = OBJECT;
}

ObjectID Variant::get_object_instance_id() const {
	if (_type != OBJECT) {
		return 0;
	}
	const ObjectSlot &slot = _as<ObjectSlot>();
	// A plain object may be dead by now, so its identifier comes from the slot and the object is
	// not touched.
	if (slot.watch) {
		return slot.instance_id;
	}
	const Reference *reference = slot.get_reference();
	return reference ? reference->get_instance_id() : 0;
}

void Variant::zero() {
	switch (_type) {
		case NIL: break;
		case BOOL: *this = false; break;
		case INT: *this = 0; break;
		case REAL: *this = 0.0; break;
		case VECTOR2: *this = Vector2(); break;
		case RECT2: *this = Rect2(); break;
		case VECTOR3: *this = Vector3(); break;
		case PLANE: *this = Plane(); break;
		case QUAT: *this = Quat(); break;
		case COLOR: *this = Color(); break;
		// The types listed above keep their type; others, such as STRING or OBJECT, release what
		// they hold and become nil.
		default: clear(); break;
	}
}

bool Variant::is_zero() const {
	if (_type == NIL) {
		return true;
	}
	return VariantOp::dispatch(_type, [&]<typename T>() -> bool {
		const T &value = VariantOp::get<T>(*this);
		if constexpr (std::is_same_v<T, ObjectSlot>) {
			// The watch stays set after a plain object has died, so such a value is not zero and
			// still converts to true.
			return !value.watch && value.reference.is_null();
		} else if constexpr (std::is_same_v<T, NodePath>) {
			return value.is_empty();
		} else if constexpr (requires { value.empty(); }) {
			// Text and containers count as zero when they have no elements: [] is zero, [0] is
			// not.
			return value.empty();
		} else {
			return value == T();
		}
	});
}

Variant Variant::duplicate(bool p_deep) const {
	switch (_type) {
		case DICTIONARY: return _as<Dictionary>().duplicate(p_deep);
		case ARRAY: return _as<Array>().duplicate(p_deep);
		// Other types give an ordinary copy: an object is not cloned, both values refer to the
		// same one.
		default: return *this;
	}
}

Vector<Variant> make_variant_vector(const Variant &p_a) { return { p_a }; }

Vector<Variant> make_variant_vector(const Variant &p_a, const Variant &p_b) { return { p_a, p_b }; }

Vector<Variant> make_variant_vector(const Variant &p_a, const Variant &p_b, const Variant &p_c) { return { p_a, p_b, p_c }; }
