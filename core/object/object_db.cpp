#include "core/base/mutex.h"
#include "core/base/spin_lock.h"
#include "core/containers/local_vector.h"
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/object_freeing.h"
#include "core/text/print_string.h"

namespace {

constexpr uint32_t SHARD_BITS = 6;

// Live objects by a key that each object carries. Chained through the objects themselves, so only growth allocates; split by key,
// so that threads that look up different objects touch different locks.
template <Object *Object::*NEXT>
class ObjectIndex {
	struct alignas(64) Shard {
		SpinLock lock;
		uint32_t count = 0;
		uint32_t bucket_count = 0;
		Object **buckets = nullptr;
	};

	Shard shards[1 << SHARD_BITS];

	static Object *&_bucket(const Shard &p_shard, uint64_t p_key) {
		return p_shard.buckets[(p_key >> SHARD_BITS) & (p_shard.bucket_count - 1)];
	}

	template <typename GetKey>
	static void _grow(Shard &p_shard, GetKey p_get_key) {
		const uint32_t old_bucket_count = p_shard.bucket_count;
		Object **old_buckets = p_shard.buckets;
		p_shard.bucket_count = MAX(old_bucket_count * 2, 8u);
		p_shard.buckets = memnew_arr(Object *, p_shard.bucket_count);
		CRASH_IF(!p_shard.buckets, "Out of memory.");
		memset(p_shard.buckets, 0, sizeof(Object *) * p_shard.bucket_count);
		for (uint32_t i = 0; i < old_bucket_count; ++i) {
			Object *object = old_buckets[i];
			while (object) {
				Object *next = object->*NEXT;
				object->*NEXT = std::exchange(_bucket(p_shard, p_get_key(object)), object);
				object = next;
			}
		}
		memdelete_arr(old_buckets);
	}

	Shard &_shard(uint64_t p_key) { return shards[p_key & ((1 << SHARD_BITS) - 1)]; }

public:
	template <typename GetKey>
	void add(Object *p_object, GetKey p_get_key, bool p_may_be_there = false) {
		const uint64_t key = p_get_key(p_object);
		Shard &shard = _shard(key);
		const MutexLock lock(shard.lock);
		if (p_may_be_there && shard.buckets) {
			for (const Object *other = _bucket(shard, key); other; other = other->*NEXT) {
				if (other == p_object) {
					return;
				}
			}
		}
		if (shard.count == shard.bucket_count) {
			_grow(shard, p_get_key);
		}
		++shard.count;
		p_object->*NEXT = std::exchange(_bucket(shard, key), p_object);
	}

	void remove(Object *p_object, uint64_t p_key) {
		Shard &shard = _shard(p_key);
		const MutexLock lock(shard.lock);
		// Absent after `clear`.
		for (Object **link = shard.buckets ? &_bucket(shard, p_key) : nullptr; link && *link; link = &((*link)->*NEXT)) {
			if (*link == p_object) {
				*link = p_object->*NEXT;
				--shard.count;
				return;
			}
		}
	}

	// Calls `p_use` with the object while it can't leave the index.
	template <typename IsMatch, typename Use>
	void find(uint64_t p_key, IsMatch p_is_match, Use p_use) {
		Shard &shard = _shard(p_key);
		const MutexLock lock(shard.lock);
		if (shard.buckets) {
			for (Object *object = _bucket(shard, p_key); object; object = object->*NEXT) {
				if (p_is_match(object)) {
					p_use(object);
					return;
				}
			}
		}
	}

	template <typename Visit>
	void visit_all(Visit p_visit) {
		for (Shard &shard : shards) {
			const MutexLock lock(shard.lock);
			for (uint32_t i = 0; i < shard.bucket_count; ++i) {
				for (Object *object = shard.buckets[i]; object; object = object->*NEXT) {
					p_visit(object);
				}
			}
		}
	}

	int get_count() const {
		int count = 0;
		for (const Shard &shard : shards) {
			const MutexLock lock(shard.lock);
			count += int(shard.count);
		}
		return count;
	}

	void clear() {
		for (Shard &shard : shards) {
			const MutexLock lock(shard.lock);
			memdelete_arr(std::exchange(shard.buckets, nullptr));
			shard.count = shard.bucket_count = 0;
		}
	}
};

uint64_t hash_address(const Object *p_object) { return (reinterpret_cast<uintptr_t>(p_object) >> 4) * 0x9E3779B97F4A7C15u >> 20; }

std::atomic<ObjectID> last_instance_id = 1;

} // namespace

struct ObjectDB::Indexes {
	ObjectIndex<&Object::next_by_id> by_id;
	// Made when somebody asks for an address the first time, which few projects ever do.
	ObjectIndex<&Object::_next_by_address> by_address;
	std::atomic<bool> has_addresses = false;
	// Whether the objects that were there before have been entered, too.
	std::atomic<bool> has_all_addresses = false;
	BinaryMutex making_addresses;

	void make_addresses() {
		const MutexLock lock(making_addresses);
		if (!has_addresses.exchange(true)) {
			// What is made meanwhile may come from both sides.
			by_id.visit_all([this](Object *p_object) { by_address.add(p_object, hash_address, true); });
			has_all_addresses = true;
		}
	}

	// On other threads than the main one. What dies together leaves the main thread at once: a call to one of these objects may go on to
	// the others.
	bool predelete_elsewhere(Object *p_object) {
		const ObjectFreeing::ListDependents list_dependents = ObjectFreeing::list_dependents;
		LocalVector<Object *> dying{ p_object };
		LocalVector<ObjectID> ids;
		bool may_die = true;
		for (uint32_t i = 0; i < dying.size() && may_die; ++i) {
			may_die = !list_dependents || list_dependents(dying[i], dying);
			ids.push_back(dying[i]->instance_id);
		}
		const auto change = [&](auto p_change) {
			for (const ObjectID id : ids) {
				by_id.find(
						id, [=](const Object *p_any) { return p_any->instance_id == id; }, p_change);
			}
		};
		const auto show = [](Object *p_any) { p_any->freeing &= ~ObjectFreeing::ELSEWHERE; };
		if (may_die) {
			change([](Object *p_any) { p_any->freeing |= ObjectFreeing::ELSEWHERE; });
			may_die = !ObjectFreeing::is_any_in_use(ids);
			for (uint32_t i = 0; i < dying.size() && may_die; ++i) {
				may_die = dying[i]->main_thread_calls.load(std::memory_order_acquire) == 0;
			}
			if (!may_die) {
				change(show);
			}
		}
		if (!may_die) {
			p_object->queued_for_deletion = true;
			ObjectFreeing::postpone(p_object->instance_id);
			return false;
		}
		const bool dies = p_object->_predelete();
		if (dies) {
			ids[0] = 0;
		}
		// Handlers may have saved some of them.
		change(show);
		return dies;
	}
};

constinit ObjectDB::Indexes ObjectDB::indexes;

static bool is_hidden(uint8_t p_freeing) {
	return unlikely(p_freeing) && p_freeing & (Thread::is_main_thread() ? ObjectFreeing::ELSEWHERE : ObjectFreeing::ON_MAIN_THREAD);
}

ObjectID ObjectDB::add_instance(Object *p_object) {
	p_object->instance_id = ++last_instance_id;
	indexes.by_id.add(p_object, [](const Object *p_any) { return p_any->instance_id; });
	if (unlikely(indexes.has_addresses)) {
		indexes.by_address.add(p_object, hash_address, true);
	}
	return p_object->instance_id;
}

void ObjectDB::remove_instance(Object *p_object) {
	indexes.by_id.remove(p_object, p_object->instance_id);
	if (unlikely(indexes.has_addresses)) {
		indexes.by_address.remove(p_object, hash_address(p_object));
	}
}

bool Object::_predelete() {
	const uint8_t marks = freeing.load(std::memory_order_relaxed);
	if (unlikely(marks & ObjectFreeing::POSTPONED)) {
		if (!Thread::is_main_thread()) {
			// That one sees to it.
			return false;
		}
	} else {
		// A handler of the notification, or what it calls, may want the same.
		FAIL_IF_V(predelete_ok, false, "The object is being freed already.");
		if (!is_reference && !Thread::is_main_thread() && !(marks & ObjectFreeing::ELSEWHERE)) {
			return ObjectDB::indexes.predelete_elsewhere(this);
		}
		predelete_ok = true;
		notification(NOTIFICATION_PREDELETE, true);
		if (!predelete_ok) {
			return false;
		}
	}
	if (!is_reference && Thread::is_main_thread()) {
		bool is_in_use = false;
		if (SharedListsLock::are_threads_expected()) {
			freeing |= ObjectFreeing::ON_MAIN_THREAD;
			is_in_use = ObjectFreeing::is_in_use_elsewhere(instance_id);
		}
		// Handlers have had the chance to wait for threads that work for the object.
		if (unlikely(is_in_use || other_thread_calls.load(std::memory_order_acquire))) {
			freeing = ObjectFreeing::POSTPONED;
			queued_for_deletion = true;
			ObjectFreeing::postpone(instance_id);
			return false;
		}
	}
	class_name_ptr = nullptr;
	if (is_reference) {
		// Nobody may take a reference from here on, even if there never was one.
		static_cast<Reference *>(this)->holders.store(0, std::memory_order_relaxed);
	}
	return true;
}

Object *ObjectDB::get_instance(ObjectID p_instance_id) {
	Object *found = nullptr;
	indexes.by_id.find(
			p_instance_id, [=](const Object *p_any) { return p_any->instance_id == p_instance_id; },
			[&](Object *p_object) { found = is_hidden(p_object->freeing) ? nullptr : p_object; });
	return found;
}

bool ObjectDB::is_valid_instance(const Object *p_object) {
	if (unlikely(!indexes.has_all_addresses)) {
		indexes.make_addresses();
	}
	bool is_found = false;
	indexes.by_address.find(
			hash_address(p_object), [=](const Object *p_any) { return p_any == p_object; }, [&](Object *) { is_found = true; });
	return is_found;
}

int ObjectDB::get_object_count() { return indexes.by_id.get_count(); }

void ObjectDB::debug_objects(void (*p_func)(Object *p_object)) { indexes.by_id.visit_all(p_func); }

void ObjectDB::cleanup() {
	if (get_object_count() > 0) {
		PRINT_WARNING("ObjectDB instances leaked at exit (run with --verbose for details).");
		if (OS::get_singleton() && OS::get_singleton()->is_stdout_verbose()) {
			// Native methods only: what is left may have a script, which must not run any more.
			const MethodBind *node_get_name = ClassDB::get_method("Node", "get_name");
			const MethodBind *resource_get_path = ClassDB::get_method("Resource", "get_path");
			indexes.by_id.visit_all([=](Object *p_object) {
				Variant::CallError error;
				String extra;
				if (node_get_name && p_object->is_class("Node")) {
					extra = " - Node name: " + String(node_get_name->call(p_object, nullptr, 0, error));
				} else if (resource_get_path && p_object->is_class("Resource")) {
					extra = " - Resource path: " + String(resource_get_path->call(p_object, nullptr, 0, error));
				}
				print_line("Leaked instance: " + p_object->get_class() + ":" + uitos(p_object->get_instance_id()) + extra);
			});
			print_line("Hint: Leaked instances typically happen when nodes are removed from the scene tree (with `remove_child()`) but not "
					   "freed (with `free()` or `queue_free()`).");
		}
	}
	indexes.by_id.clear();
	indexes.by_address.clear();
}

void ObjectHolder::_take(ObjectID p_instance_id) {
	uint32_t count = 0;
	ObjectDB::indexes.by_id.find(
			p_instance_id, [=](const Object *p_any) { return p_any->instance_id == p_instance_id; },
			[&](Object *p_object) {
				if (!p_object->is_reference) {
					_object = is_hidden(p_object->freeing) ? nullptr : p_object;
				} else if ((count = static_cast<Reference *>(p_object)->_add_holder())) {
					_object = held = static_cast<Reference *>(p_object);
				}
			});
	// Scripts are told when the index is free again: they may make objects.
	if (count == Reference::SHARED && held->is_count_heard) {
		held->_tell_shared();
	}
}

void ObjectHolder::_release() {
	if (held->unreference()) {
		memdelete(held);
	}
}
