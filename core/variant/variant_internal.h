// How the sources of `Variant`, those that write values out, the script language, whose speed depends on it, and native libraries, whose
// values know more, reach the native value inside one. Nobody else includes this.
#pragma once

#include "core/object/object.h"
#include "core/object/type_info.h"
#include "core/script/script_debugger.h"

struct VariantOp {
	using ObjectSlot = Variant::ObjectSlot;

	// The native type of the type code, as `p_function.template operator()<T>()`. There is none for nil.
	template <typename F>
	static ALWAYS_INLINE auto dispatch(Variant::Type p_type, F &&p_function) {
		switch (p_type) {
			case Variant::BOOL: return p_function.template operator()<bool>();
			case Variant::INT: return p_function.template operator()<int64_t>();
			case Variant::REAL: return p_function.template operator()<double>();
			case Variant::STRING: return p_function.template operator()<String>();
			case Variant::VECTOR2: return p_function.template operator()<Vector2>();
			case Variant::RECT2: return p_function.template operator()<Rect2>();
			case Variant::VECTOR3: return p_function.template operator()<Vector3>();
			case Variant::TRANSFORM2D: return p_function.template operator()<Transform2D>();
			case Variant::PLANE: return p_function.template operator()<Plane>();
			case Variant::QUAT: return p_function.template operator()<Quat>();
			case Variant::AABB: return p_function.template operator()<AABB>();
			case Variant::BASIS: return p_function.template operator()<Basis>();
			case Variant::TRANSFORM: return p_function.template operator()<Transform>();
			case Variant::COLOR: return p_function.template operator()<Color>();
			case Variant::NODE_PATH: return p_function.template operator()<NodePath>();
			case Variant::_RID: return p_function.template operator()<RID>();
			case Variant::OBJECT: return p_function.template operator()<ObjectSlot>();
			case Variant::DICTIONARY: return p_function.template operator()<Dictionary>();
			case Variant::ARRAY: return p_function.template operator()<Array>();
			case Variant::POOL_BYTE_ARRAY: return p_function.template operator()<PoolByteArray>();
			case Variant::POOL_INT_ARRAY: return p_function.template operator()<PoolIntArray>();
			case Variant::POOL_REAL_ARRAY: return p_function.template operator()<PoolRealArray>();
			case Variant::POOL_STRING_ARRAY: return p_function.template operator()<PoolStringArray>();
			case Variant::POOL_VECTOR2_ARRAY: return p_function.template operator()<PoolVector2Array>();
			case Variant::POOL_VECTOR3_ARRAY: return p_function.template operator()<PoolVector3Array>();
			case Variant::POOL_COLOR_ARRAY: return p_function.template operator()<PoolColorArray>();
			default: __builtin_unreachable();
		}
	}

	// Types that lie in a block of their own.
	template <typename T>
	static constexpr bool IS_BLOCK =
			std::is_same_v<T, Transform2D> || std::is_same_v<T, AABB> || std::is_same_v<T, Basis> || std::is_same_v<T, Transform>;

	template <typename T>
	static constexpr bool IS_POOL_ARRAY = requires {
		typename T::Read;
	};

	// The value must be of the type that holds a T.
	template <typename T>
	static ALWAYS_INLINE const T &get(const Variant &p_value) {
		if constexpr (IS_BLOCK<T>) {
			return *p_value._as<T *>();
		} else {
			return p_value._as<T>();
		}
	}
	template <typename T>
	static ALWAYS_INLINE T &get(Variant &p_value) {
		return const_cast<T &>(get<T>(static_cast<const Variant &>(p_value)));
	}

	// Values whose copy is a copy of their bytes.
	static ALWAYS_INLINE bool are_inline(const Variant &p_a, const Variant &p_b) {
		return (Variant::INLINE_TYPES >> p_a._type & Variant::INLINE_TYPES >> p_b._type) & 1;
	}
	static ALWAYS_INLINE void copy_inline(Variant &r_to, const Variant &p_from) {
		r_to._type = p_from._type;
		r_to._data = p_from._data;
	}

	// A value that takes over what the reference holds.
	static Variant take(RefPtr &r_reference) {
		Variant value;
		(new (value._data.bytes) ObjectSlot)->reference = std::move(r_reference);
		value._type = Variant::OBJECT;
		return value;
	}

	// A value that knows an object without holding it, as those of plain objects do: for references that are dying.
	static Variant watch(Object *p_object) {
		Variant value;
		ObjectSlot *slot = new (value._data.bytes) ObjectSlot;
		slot->watch = p_object->watch();
		slot->instance_id = p_object->get_instance_id();
		value._type = Variant::OBJECT;
		return value;
	}

	// Makes a value where there was none, without touching what nil has no use for.
	static ALWAYS_INLINE void make_nil(Variant &r_place) { r_place._type = Variant::NIL; }

	template <typename T>
	static ALWAYS_INLINE void store(Variant &r_value, const T &p_result) {
		constexpr Variant::Type TYPE = variant_type_of<T>();
		if constexpr (Variant::_is_inline(TYPE)) {
			r_value.clear();
			r_value._type = TYPE;
			r_value._as<T>() = p_result;
		} else {
			r_value = Variant(p_result);
		}
	}

	// Cuts the fraction off. What doesn't fit in 64 bits gives the lowest integer.
	static int64_t truncate(double p_value);
	template <typename T>
	static T to_integer(const Variant &p_value);
	template <typename T>
	static T to_real(const Variant &p_value);
	template <typename D>
	static D to_array(const Variant &p_value);

	// The types that are nothing but 32-bit floats, pool arrays among them, as those floats in storage order.
	struct Components {
		const real_t *first;
		int64_t count;

		Components(const real_t *p_first, int64_t p_count) : first(p_first), count(p_count) {}
		template <typename T>
		explicit Components(const PoolVector<T> &p_array) :
				first(reinterpret_cast<const real_t *>(p_array.read().ptr())), count(p_array.size() * int64_t(sizeof(T) / sizeof(real_t))) {
		}
	};
	static Components get_components(const Variant &p_value) {
		switch (p_value._type) {
			case Variant::VECTOR2: return { &p_value._as<real_t>(), 2 };
			case Variant::VECTOR3: return { &p_value._as<real_t>(), 3 };
			case Variant::RECT2:
			case Variant::PLANE:
			case Variant::QUAT:
			case Variant::COLOR: return { &p_value._as<real_t>(), 4 };
			case Variant::TRANSFORM2D:
			case Variant::AABB: return { p_value._as<real_t *>(), 6 };
			case Variant::BASIS: return { p_value._as<real_t *>(), 9 };
			case Variant::TRANSFORM: return { p_value._as<real_t *>(), 12 };
			case Variant::POOL_REAL_ARRAY: return Components(get<PoolRealArray>(p_value));
			case Variant::POOL_VECTOR2_ARRAY: return Components(get<PoolVector2Array>(p_value));
			case Variant::POOL_VECTOR3_ARRAY: return Components(get<PoolVector3Array>(p_value));
			case Variant::POOL_COLOR_ARRAY: return Components(get<PoolColorArray>(p_value));
			default: return { nullptr, 0 };
		}
	}

	// Null when the key is missing. Without a call for the commonest keys.
	static Variant *find(const Dictionary &p_dictionary, const Variant &p_key);

	// Which object the value holds, for comparing: stays the same after a plain object has died.
	static uint64_t get_object_key(const Variant &p_value) {
		const ObjectSlot &slot = get<ObjectSlot>(p_value);
		return slot.watch ? slot.instance_id << 1 | 1 : reinterpret_cast<uintptr_t>(slot.get_reference());
	}

	// Using an object that no longer exists is reported while a script debugger is there to hear it.
	static bool is_freed_object_reported(const Variant &p_value) {
		return ScriptDebugger::get_singleton() && p_value._type == Variant::OBJECT && get<ObjectSlot>(p_value).watch;
	}
};

// How dictionaries hash their keys, which may come from anybody: nobody can foresee which ones share a hash, as with `Variant::hash`. It is
// built up from the words that a key consists of, and what a difference between two keys does to it depends on the secret.
class KeyHash {
	// Random and odd; another one in each run.
	static uint64_t secret;

	uint64_t state = secret;

	// Chooses the secret before the program's other objects are made: there may be tables among them.
	struct Start {
		Start();
	};
	static const Start start;

public:
	void add(uint64_t p_word) {
		const uint64_t mixed = state ^ p_word;
		state = (uint32_t(mixed) + (secret >> 32)) * ((mixed >> 32) + uint32_t(secret));
	}
	void add_bytes(const void *p_bytes, int64_t p_size);
	uint32_t get() const { return uint32_t(state >> 32) ^ uint32_t(state); }

	static uint32_t of(const Variant &p_key);
	// 64 numbers in a row stay side by side in a table, for those who go through it by number.
	static uint32_t of_integer(int64_t p_value) { return uint32_t((uint64_t(p_value) >> 6) * secret >> 32) + uint32_t(p_value & 63); }
};

struct Dictionary::Body {
	// Integers are the commonest keys besides texts, and what is done with them is less than a call.
	struct KeyHasher {
		static uint32_t hash(const Variant &p_key) {
			return p_key.get_type() == Variant::INT ? KeyHash::of_integer(VariantOp::get<int64_t>(p_key)) : KeyHash::of(p_key);
		}
	};
	struct KeyComparator {
		static bool compare(const Variant &p_a, const Variant &p_b) {
			return p_a.get_type() == Variant::INT && p_b.get_type() == Variant::INT
					? VariantOp::get<int64_t>(p_a) == VariantOp::get<int64_t>(p_b)
					: p_a.hash_compare(p_b);
		}
	};

	SafeRefCount refcount;
	HashMap<Variant, Variant, KeyHasher, KeyComparator> entries;

	Body() { refcount.init(); }
};

inline Variant *VariantOp::find(const Dictionary &p_dictionary, const Variant &p_key) { return p_dictionary._p->entries.getptr(p_key); }

inline Object *Variant::ObjectSlot::get_object() const { return watch ? watch->get_object(instance_id) : reference.get_reference(); }
