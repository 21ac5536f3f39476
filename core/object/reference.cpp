/*
 * Handles the rarer steps of reference counting: a new object's first handle, and scripts that are
 * told when a second holder comes or goes. The inline `reference` and `unreference` come here for
 * the telling only when `is_count_heard` is set. A weak reference stores just an id, so it adds no
 * holder.
 */
#include "core/object/reference.h"

#include "core/object/class_db.h"
#include "core/script/script_language.h"

void Reference::_bind_methods() {
	ClassDB::bind_method({ "init_ref" }, &Reference::init_ref);
	ClassDB::bind_method({ "reference" }, &Reference::reference);
	ClassDB::bind_method({ "unreference" }, &Reference::unreference);
}

// What scripts keep for the object, as `p_tell(language, binding)`.
template <typename Tell>
void Reference::_tell_bindings(Tell p_tell) {
	const Extras *made = extras.load(std::memory_order_acquire);
	if (made && !ScriptServer::are_languages_finished()) {
		for (int i = 0; i < MAX_SCRIPT_INSTANCE_BINDINGS; ++i) {
			if (made->script_instance_bindings[i]) {
				p_tell(ScriptServer::get_language(i));
			}
		}
	}
}

void Reference::_tell_shared() {
	if (script_instance) {
		script_instance->refcount_incremented();
	}
	_tell_bindings([this](ScriptLanguage *p_language) { p_language->refcount_incremented_instance_binding(this); });
}

bool Reference::_tell_dropped() {
	bool may_die = !script_instance || script_instance->refcount_decremented();
	// The language is asked first and `may_die` comes second: the other way round, one refusal
	// would keep the languages after it from being told.
	_tell_bindings([&](ScriptLanguage *p_language) { may_die = p_language->refcount_decremented_instance_binding(this) && may_die; });
	return may_die;
}

bool Reference::_unreference_heard() {
	uint32_t count = holders.load(std::memory_order_acquire);
	while (true) {
		// Told while this holder is still there: once it is gone, the other one may delete the object at any moment.
		const bool is_told = (count & ~UNTAKEN) == SHARED;
		if (is_told) {
			_tell_dropped();
		}
		if (holders.compare_exchange_strong(count, count - 1, std::memory_order_acq_rel, std::memory_order_acquire)) {
			break;
		}
		// Others have come or gone meanwhile.
		if (is_told && (count & ~UNTAKEN) > SHARED) {
			_tell_shared();
		}
	}
	// `count` is still the value before the subtraction: at 1 the last holder has gone, and the
	// scripts' answer decides whether the caller deletes the object.
	return (count & ~UNTAKEN) == 1 && _tell_dropped();
}

// Clears the mark but leaves the count, so that the first handle owns the holder already counted:
// `1 | UNTAKEN` becomes 1. One thread gets true; the others go on to `reference`.
bool Reference::_take_over() {
	uint32_t count = holders.load(std::memory_order_relaxed);
	while (count & UNTAKEN && count != UNTAKEN) {
		if (holders.compare_exchange_weak(count, count & ~UNTAKEN, std::memory_order_acquire, std::memory_order_relaxed)) {
			return true;
		}
	}
	return false;
}

void WeakRef::_bind_methods() { ClassDB::bind_method({ "get_ref" }, &WeakRef::get_ref); }

Variant WeakRef::get_ref() const {
	const ObjectHolder target(target_id);
	return target ? Variant(target.get()) : Variant();
}

void WeakRef::set_target_object(const Object *p_object) { target_id = p_object ? p_object->get_instance_id() : 0; }

void WeakRef::set_target_ref(const Ref<Reference> &p_ref) { set_target_object(p_ref.ptr()); }
