// A lazy value, made when somebody first asks for it: by the first thread that does, for all. Others wait for it meanwhile, the main thread
// without leaving anybody unanswered. Once it is made, asking takes no lock.
//
//	mutable FirstUse<Ref<TriangleMesh>> triangle_mesh;
//
//	return triangle_mesh.get([this] { return _make_triangle_mesh(); });
//	triangle_mesh.drop(); // after each change of what it is made from
//
// Everybody gets a copy, and keeps it when the value changes. So `T` is small or a handle: a `Ref`, a `Vector`, a `std::shared_ptr`.
//
// The maker runs under a lock. It tells nobody of the change, which its caller does afterwards, and asks for no other value whose maker
// may ask for this one. When it returns an empty `std::optional`, the next one who asks tries again.
#pragma once

#include "core/base/patient_lock.h"

#include <atomic>
#include <optional>
#include <utility>

template <typename T>
class FirstUse {
	class Reader {
		std::atomic<int> &count;

	public:
		explicit Reader(std::atomic<int> &p_count) : count(p_count) { ++count; }
		~Reader() { --count; }
		Reader(const Reader &) = delete;
		Reader &operator=(const Reader &) = delete;
	};

	// For all changes of what follows.
	Mutex mutex;
	// Read without the lock while it is current.
	T value = T();
	std::atomic<bool> is_current = false;
	// Who copies the value without the lock.
	std::atomic<int> reader_count = 0;
	bool is_under_way = false;

	void _exchange(T &r_value) {
		is_current = false;
		while (reader_count != 0) {
			std::this_thread::yield();
		}
		std::swap(value, r_value);
	}
	template <typename F>
	bool _make(const F &p_make) {
		is_under_way = true;
		std::optional<T> made = p_make();
		is_under_way = false;
		if (made) {
			_exchange(*made);
			is_current = true;
		}
		return made.has_value();
	}

public:
	// Whether asking takes no lock.
	bool is_made() const { return is_current; }

	// A maker that asks for its own value gets the last one.
	template <typename F>
	T get(const F &p_make) {
		{
			const Reader reader(reader_count);
			if (is_current) {
				return value;
			}
		}
		const PatientLock lock(mutex);
		if (!is_current && !is_under_way) {
			_make(p_make);
		}
		return value;
	}
	// What was made last, though it may have expired.
	T get_last() {
		const PatientLock lock(mutex);
		return value;
	}
	// Makes the value anew. False when the maker had none; then the last one stays.
	template <typename F>
	bool renew(const F &p_make) {
		const PatientLock lock(mutex);
		return _make(p_make);
	}

	// The next one who asks gets a new value.
	void expire() {
		const PatientLock lock(mutex);
		is_current = false;
	}
	// The same, and lets go of the last one.
	void drop() {
		T old = T();
		const PatientLock lock(mutex);
		_exchange(old);
	}
};
