// Objects that are freed when nobody holds them any more, and the handles that hold them.
//
// A new `Reference` has a count of 1 that nobody owns; the first `Ref` takes it over. Handles may be copied and dropped on any
// thread.
#pragma once

#include "core/object/object.h"

class Reference : public Object {
	OBJECT_CLASS(Reference, Object);

	friend class Object;
	friend class ObjectHolder;

	// The count at which the object has a second holder; scripts are told when it is reached and left.
	static constexpr uint32_t SHARED = 2;
	// Added to the count until the first `Ref` has taken the object.
	static constexpr uint32_t UNTAKEN = 1u << 31;

	// How many hold the object. A count of 0 is never raised again: then the object is being freed.
	std::atomic<uint32_t> holders = 1 | UNTAKEN;

	// Adds a holder; returns the new count, or 0 when the object is being freed.
	uint32_t _add_holder() {
		uint32_t count = holders.load(std::memory_order_relaxed);
		while (likely((count & ~UNTAKEN) != 0)) {
			if (likely(holders.compare_exchange_weak(count, count + 1, std::memory_order_acquire, std::memory_order_relaxed))) {
				return (count & ~UNTAKEN) + 1;
			}
		}
		return 0;
	}
	bool _take_over();
	template <typename Tell>
	void _tell_bindings(Tell p_tell);
	void _tell_shared();
	bool _tell_dropped();
	NEVER_INLINE bool _unreference_heard();

protected:
	static void _bind_methods();

public:
	Reference() { is_reference = true; }

	// Both are false when the object is dying. The first takes over the count that a new object starts with.
	bool init_ref() { return (holders.load(std::memory_order_relaxed) & UNTAKEN && _take_over()) || reference(); }
	bool reference() {
		const uint32_t count = _add_holder();
		if (unlikely(is_count_heard.load(std::memory_order_relaxed)) && count == SHARED) {
			_tell_shared();
		}
		return count != 0;
	}
	// True when the caller must delete the object now.
	bool unreference() {
		return likely(!is_count_heard.load(std::memory_order_relaxed)) ? (holders.fetch_sub(1, std::memory_order_acq_rel) & ~UNTAKEN) == 1
																	   : _unreference_heard();
	}

	int get_reference_count() const { return int(holders.load(std::memory_order_acquire) & ~UNTAKEN); }
	bool is_referenced() const { return !(holders.load(std::memory_order_acquire) & UNTAKEN); }
};

template <typename T>
class Ref {
	T *_reference = nullptr;

	// Takes over from a handle or object of another class; empty when it is no T.
	void _ref_cast(Reference *p_reference) {
		T *cast = Object::cast_to<T>(p_reference);
		if (cast == _reference) {
			return;
		}
		T *taken = cast && cast->reference() ? cast : nullptr;
		unref();
		_reference = taken;
	}

	template <typename>
	friend class Ref;

public:
	constexpr Ref() = default;
	Ref(std::nullptr_t) {}
	Ref(T *p_reference) {
		if (p_reference && p_reference->init_ref()) {
			_reference = p_reference;
		}
	}
	Ref(const Ref &p_from) : _reference(p_from._reference && p_from._reference->reference() ? p_from._reference : nullptr) {}
	Ref(Ref &&p_from) noexcept : _reference(std::exchange(p_from._reference, nullptr)) {}
	template <typename U>
	Ref(const Ref<U> &p_from) {
		if constexpr (std::is_base_of_v<T, U>) {
			_reference = p_from._reference && p_from._reference->reference() ? p_from._reference : nullptr;
		} else {
			_ref_cast(p_from._reference);
		}
	}
	Ref(const RefPtr &p_from) { _ref_cast(p_from.get_reference()); }
	Ref(const Variant &p_variant) { _ref_cast(RefPtr(p_variant).get_reference()); }
	~Ref() { unref(); }

	Ref &operator=(const Ref &p_from) {
		if (_reference != p_from._reference) {
			Ref copy(p_from);
			SWAP(_reference, copy._reference);
		}
		return *this;
	}
	Ref &operator=(Ref &&p_from) noexcept {
		SWAP(_reference, p_from._reference);
		return *this;
	}

	void unref() {
		T *reference = std::exchange(_reference, nullptr);
		if (reference && reference->unreference()) {
			memdelete(reference);
		}
	}
	// Holds a new T.
	void instance() { *this = Ref(memnew(T)); }

	T *ptr() const { return _reference; }
	T *operator->() const { return _reference; }
	T &operator*() const { return *_reference; }
	bool is_valid() const { return _reference != nullptr; }
	bool is_null() const { return _reference == nullptr; }

	template <typename U>
	bool operator==(const Ref<U> &p_other) const {
		return _reference == p_other._reference;
	}
	bool operator==(const T *p_other) const { return _reference == p_other; }
	bool operator<(const Ref &p_other) const { return _reference < p_other._reference; }

	RefPtr get_ref_ptr() const { return RefPtr(_reference); }
	operator RefPtr() const { return RefPtr(_reference); }
	operator Variant() const { return Variant(RefPtr(_reference)); }
	uint32_t hash() const { return HashMapHasherDefault::hash(_reference); }
};

// Names another object without keeping it alive.
class WeakRef : public Reference {
	OBJECT_CLASS(WeakRef, Reference);

	ObjectID target_id = 0;

protected:
	static void _bind_methods();

public:
	// Nil once the target has died.
	Variant get_ref() const;
	void set_target_object(const Object *p_object);
	void set_target_ref(const Ref<Reference> &p_ref);
};
