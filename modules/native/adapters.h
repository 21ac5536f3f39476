// Makes the C functions of `quenra_native.h` out of the engine's own. What stands on the left says which function is wanted, and
// one that doesn't fit does not compile:
//
//	core.quenra_color_inverted = method<&Color::inverted>;
//	core.quenra_string_find = from([](const String &p_self, const String &p_what) { return p_self.find(p_what); });
//	core.quenra_color_new_rgb = constructor([](float p_r, float p_g, float p_b) { return Color(p_r, p_g, p_b); });
//	core.quenra_string_destroy = destructor<String>;
//
// Lambdas name engine types. An argument that is taken by reference without `const` is the library's own value, which they change.
// What they return goes over to the library. Lambdas capture nothing, but may use the template arguments around them.
#pragma once

#include "core/variant/variant.h"
#include "modules/native/quenra_native.h"

#include <new>

class MethodBind;

// What stands for an engine type in C. Scalars stand for themselves.
template <typename T>
struct Form {
	using type = T;
	static constexpr bool is_block = false;
};

#define NATIVE_BLOCK(m_type, m_form)                                                                                                       \
	template <>                                                                                                                            \
	struct Form<m_type> {                                                                                                                  \
		static_assert(sizeof(m_type) == sizeof(m_form));                                                                                   \
		using type = m_form;                                                                                                               \
		static constexpr bool is_block = true;                                                                                             \
	}
#define NATIVE_OPAQUE(m_type, m_form)                                                                                                      \
	template <>                                                                                                                            \
	struct Form<m_type> {                                                                                                                  \
		using type = m_form;                                                                                                               \
		static constexpr bool is_block = false;                                                                                            \
	}

NATIVE_BLOCK(Variant, quenra_variant);
NATIVE_BLOCK(String, quenra_string);
NATIVE_BLOCK(CharString, quenra_char_string);
NATIVE_BLOCK(StringName, quenra_string_name);
NATIVE_BLOCK(Array, quenra_array);
NATIVE_BLOCK(Dictionary, quenra_dictionary);
NATIVE_BLOCK(NodePath, quenra_node_path);
NATIVE_BLOCK(RID, quenra_rid);
NATIVE_BLOCK(PoolByteArray, quenra_pool_byte_array);
NATIVE_BLOCK(PoolIntArray, quenra_pool_int_array);
NATIVE_BLOCK(PoolRealArray, quenra_pool_real_array);
NATIVE_BLOCK(PoolStringArray, quenra_pool_string_array);
NATIVE_BLOCK(PoolVector2Array, quenra_pool_vector2_array);
NATIVE_BLOCK(PoolVector3Array, quenra_pool_vector3_array);
NATIVE_BLOCK(PoolColorArray, quenra_pool_color_array);
NATIVE_BLOCK(Vector2, quenra_vector2);
NATIVE_BLOCK(Vector3, quenra_vector3);
NATIVE_BLOCK(Color, quenra_color);
NATIVE_BLOCK(Rect2, quenra_rect2);
NATIVE_BLOCK(Plane, quenra_plane);
NATIVE_BLOCK(Quat, quenra_quat);
NATIVE_BLOCK(AABB, quenra_aabb);
NATIVE_BLOCK(Transform2D, quenra_transform2d);
NATIVE_BLOCK(Basis, quenra_basis);
NATIVE_BLOCK(Transform, quenra_transform);
NATIVE_OPAQUE(Object, quenra_object);
NATIVE_OPAQUE(MethodBind, quenra_method_bind);
NATIVE_OPAQUE(CharType, uint16_t);

#undef NATIVE_BLOCK
#undef NATIVE_OPAQUE

// A library's block as the engine value that it holds. Blocks needn't be aligned: such a one is used through a copy of its bytes,
// which neither copies nor ends the value.
template <typename T>
class BlockAccess {
	using Value = std::remove_const_t<T>;
	using Block = std::conditional_t<std::is_const_v<T>, const typename Form<Value>::type, typename Form<Value>::type>;

	alignas(Value) uint8_t _copy[sizeof(Value)];
	Block *_block;
	T *_value;

public:
	explicit BlockAccess(Block *p_block) : _block(p_block) {
		if (likely(uintptr_t(p_block) % alignof(Value) == 0)) {
			_value = reinterpret_cast<T *>(p_block);
		} else {
			memcpy(_copy, p_block, sizeof(Value));
			_value = reinterpret_cast<T *>(_copy);
		}
	}
	~BlockAccess() {
		if constexpr (!std::is_const_v<T>) {
			if (unlikely(reinterpret_cast<uint8_t *>(_value) == _copy)) {
				memcpy(_block, _copy, sizeof(Value));
			}
		}
	}
	BlockAccess(const BlockAccess &) = delete;
	BlockAccess &operator=(const BlockAccess &) = delete;

	operator T &() const { return *_value; }
	T &operator*() const { return *_value; }
	T *operator->() const { return _value; }
};

// A value for the library, which has to destroy it.
template <typename T>
typename Form<std::remove_cvref_t<T>>::type to_block(T &&p_value) {
	using Value = std::remove_cvref_t<T>;
	static_assert(Form<Value>::is_block);
	alignas(Value) uint8_t bytes[sizeof(Value)];
	new (bytes) Value(std::forward<T>(p_value));
	typename Form<Value>::type block;
	memcpy(&block, bytes, sizeof(block));
	return block;
}

// Takes over the value in a block that a library returned, or left in a record that is the player's.
template <typename T>
T from_block(const typename Form<T>::type &p_block) {
	alignas(T) uint8_t bytes[sizeof(T)];
	memcpy(bytes, &p_block, sizeof(T));
	T *const value = reinterpret_cast<T *>(bytes);
	T result(std::move(*value));
	value->~T();
	return result;
}

// A copy of the value in a block that stays the library's.
template <typename T>
T copy_block(const typename Form<T>::type &p_block) {
	return *BlockAccess<const T>(&p_block);
}

// The engine's own values for a library to read or change.
template <typename T>
auto as_block(T *p_value) {
	using Block = typename Form<std::remove_const_t<T>>::type;
	return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const Block *, Block *>>(p_value);
}

// The arguments of a call by name.
class BlockArguments {
	const Variant **arguments;
	// Only when one of them isn't aligned: copies of their bytes, and pointers to these.
	uint8_t *copies = nullptr;

	NEVER_INLINE void _copy(const quenra_variant **p_args, int p_count);

public:
	BlockArguments(const quenra_variant **p_args, int p_count) : arguments(reinterpret_cast<const Variant **>(p_args)) {
		for (int i = 0; i < p_count; ++i) {
			if (unlikely(uintptr_t(p_args[i]) % alignof(Variant) != 0)) {
				_copy(p_args, p_count);
				break;
			}
		}
	}
	~BlockArguments();
	BlockArguments(const BlockArguments &) = delete;
	BlockArguments &operator=(const BlockArguments &) = delete;

	operator const Variant **() const { return arguments; }
};

namespace native_adapters {

template <typename T>
using Bare = std::remove_cvref_t<T>;

// Numbers have to have the same size and kind on both sides; signs may differ.
template <typename From, typename To>
To convert_scalar(From p_value) {
	if constexpr (std::is_pointer_v<From> || std::is_pointer_v<To>) {
		using FromTarget = std::remove_const_t<std::remove_pointer_t<From>>;
		using ToTarget = std::remove_const_t<std::remove_pointer_t<To>>;
		static_assert(std::is_same_v<FromTarget, ToTarget> || std::is_same_v<typename Form<FromTarget>::type, ToTarget> ||
						std::is_same_v<FromTarget, typename Form<ToTarget>::type> || std::is_void_v<ToTarget>,
				"These pointers point at different things.");
		return reinterpret_cast<To>(p_value);
	} else {
		static_assert(sizeof(From) == sizeof(To) && std::is_floating_point_v<From> == std::is_floating_point_v<To> &&
						std::is_same_v<From, bool> == std::is_same_v<To, bool>,
				"These numbers differ.");
		return static_cast<To>(p_value);
	}
}

// `P` is what the engine's function takes, `C` what the library gives.
template <typename P, typename C>
decltype(auto) take(C &p_argument) {
	if constexpr (Form<Bare<P>>::is_block) {
		static_assert(std::is_same_v<std::remove_const_t<std::remove_pointer_t<C>>, typename Form<Bare<P>>::type>, "This is another type.");
		constexpr bool is_changed = std::is_lvalue_reference_v<P> && !std::is_const_v<std::remove_reference_t<P>>;
		using Value = std::conditional_t<is_changed, Bare<P>, const Bare<P>>;
		if constexpr (std::is_pointer_v<C>) {
			return BlockAccess<Value>(p_argument);
		} else {
			return BlockAccess<Value>(&p_argument);
		}
	} else {
		return convert_scalar<C, Bare<P>>(p_argument);
	}
}

template <typename C, typename R>
C give(R &&p_value) {
	if constexpr (Form<Bare<R>>::is_block) {
		static_assert(std::is_same_v<C, typename Form<Bare<R>>::type>, "This is another type.");
		return to_block(std::forward<R>(p_value));
	} else {
		return convert_scalar<Bare<R>, C>(p_value);
	}
}

template <typename R, typename... P>
struct Signature {
	template <typename F, typename CR, typename... CP>
	static CR call(CP... p_args) {
		static_assert(sizeof...(CP) == sizeof...(P), "It takes more or fewer arguments.");
		if constexpr (std::is_void_v<CR>) {
			F()(static_cast<P>(take<P>(p_args))...);
		} else {
			return give<CR>(F()(static_cast<P>(take<P>(p_args))...));
		}
	}
	template <typename F, typename Block, typename... CP>
	static void construct(Block *p_dest, CP... p_args) {
		static_assert(sizeof...(CP) == sizeof...(P), "It takes more or fewer arguments.");
		Block value = give<Block>(F()(static_cast<P>(take<P>(p_args))...));
		if (likely(p_dest)) {
			*p_dest = value;
		} else {
			from_block<Bare<R>>(value);
		}
	}
};

template <typename F>
struct SignatureOf : SignatureOf<decltype(&F::operator())> {};
template <typename T, typename R, typename... P>
struct SignatureOf<R (T::*)(P...) const> {
	using Plain = Signature<R, P...>;
	using Method = Signature<R, const T &, P...>;
};
template <typename T, typename R, typename... P>
struct SignatureOf<R (T::*)(P...)> {
	using Method = Signature<R, T &, P...>;
};

template <auto METHOD>
struct MethodCall {
	template <typename T, typename... P>
	decltype(auto) operator()(T &p_self, P &&...p_args) const {
		return (p_self.*METHOD)(std::forward<P>(p_args)...);
	}
};

template <typename R, typename... P>
using Function = R (*)(P...);

template <typename F, typename S>
struct Adapter {
	template <typename R, typename... P>
	constexpr operator Function<R, P...>() const {
		return &S::template call<F, R, P...>;
	}
};

template <typename F, typename S>
struct ConstructorAdapter {
	template <typename Block, typename... P>
	constexpr operator Function<void, Block *, P...>() const {
		return &S::template construct<F, Block, P...>;
	}
};

template <typename T>
struct DestructorAdapter {
	static void call(typename Form<T>::type *p_self) {
		const typename Form<T>::type block = *p_self;
		// Bytes that hold nothing; before the value ends, for that may come back here.
		memset(static_cast<void *>(p_self), 0, sizeof(T));
		from_block<T>(block);
	}
	constexpr operator Function<void, typename Form<T>::type *>() const { return &call; }
};

} // namespace native_adapters

// A method that isn't overloaded, with all of its arguments.
template <auto METHOD>
constexpr native_adapters::Adapter<native_adapters::MethodCall<METHOD>, typename native_adapters::SignatureOf<decltype(METHOD)>::Method>
		method;

template <typename F>
constexpr native_adapters::Adapter<F, typename native_adapters::SignatureOf<F>::Plain> from(F) {
	return {};
}

// The lambda returns what is to lie at `dest`, the function's first argument. A null `dest` gets nothing.
template <typename F>
constexpr native_adapters::ConstructorAdapter<F, typename native_adapters::SignatureOf<F>::Plain> constructor(F) {
	return {};
}

template <typename T>
constexpr native_adapters::DestructorAdapter<T> destructor;
