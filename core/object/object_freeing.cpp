/*
 * Notes which object ids the main thread and the other threads may be calling, and which objects
 * wait for the main thread to free them. `CallTarget` enters an id before it looks the object up,
 * while whoever frees an object hides it before asking here, so at least one side notices the
 * other. What can't die at once goes through `postpone` to `free_postponed`.
 */
#include "core/object/object_freeing.h"

#include "core/base/mutex.h"
#include "core/base/spin_lock.h"

#include <algorithm>
#include <vector>

// What the main thread may be using, the innermost call's object last. Beyond the list's end it only counts.
static constexpr int MAX_LISTED = 64;
static std::atomic<ObjectID> used[MAX_LISTED] = {};
static std::atomic<int> use_count = 0;

// What the other threads may be using.
static SpinLock used_elsewhere_lock;
static std::vector<ObjectID> used_elsewhere;

static BinaryMutex postponed_mutex;
static std::vector<ObjectID> postponed;
static std::atomic<bool> is_any_postponed = false;

ObjectID ObjectFreeing::_begin_use(ObjectID p_id) {
	if (!Thread::is_main_thread()) {
		const MutexLock lock(used_elsewhere_lock);
		used_elsewhere.push_back(p_id);
		return p_id;
	}
	const int position = use_count.load(std::memory_order_relaxed);
	if (likely(position < MAX_LISTED)) {
		used[position].store(p_id, std::memory_order_release);
	}
	// Raised after the id is in place, so that a thread that acquires the new count also reads the
	// id.
	use_count.store(position + 1, std::memory_order_release);
	return p_id;
}

void ObjectFreeing::_end_use(ObjectID p_id) {
	if (Thread::is_main_thread()) {
		use_count.store(use_count.load(std::memory_order_relaxed) - 1, std::memory_order_release);
		return;
	}
	const MutexLock lock(used_elsewhere_lock);
	// The last of them is the likeliest.
	const auto found = std::find(used_elsewhere.rbegin(), used_elsewhere.rend(), p_id);
	*found = used_elsewhere.back();
	used_elsewhere.pop_back();
}

bool ObjectFreeing::is_in_use_elsewhere(ObjectID p_id) {
	const MutexLock lock(used_elsewhere_lock);
	return std::find(used_elsewhere.begin(), used_elsewhere.end(), p_id) != used_elsewhere.end();
}

bool ObjectFreeing::is_any_in_use(const LocalVector<ObjectID> &p_ids) {
	const int count = use_count.load(std::memory_order_acquire);
	for (int i = 0; i < MIN(count, MAX_LISTED); ++i) {
		if (p_ids.find(used[i].load(std::memory_order_acquire)) >= 0) {
			return true;
		}
	}
	// With 65 calls nested the innermost id isn't listed, so the answer is yes for whatever was
	// asked.
	return count > MAX_LISTED;
}

void ObjectFreeing::postpone(ObjectID p_id) {
	const MutexLock lock(postponed_mutex);
	postponed.push_back(p_id);
	is_any_postponed = true;
}

void ObjectFreeing::free_postponed() {
	if (likely(!is_any_postponed.load(std::memory_order_relaxed))) {
		return;
	}
	std::vector<ObjectID> ids;
	{
		const MutexLock lock(postponed_mutex);
		// Taken out first: freeing an object below may call `postpone` again, which needs this
		// mutex and leaves the object to the next round.
		ids.swap(postponed);
		is_any_postponed = false;
	}
	for (const ObjectID id : ids) {
		const CallTarget object(id);
		memdelete(object.get());
	}
}
