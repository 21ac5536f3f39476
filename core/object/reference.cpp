#include "core/object/reference.h"

#include "core/object/class_db.h"
#include "core/script/script_language.h"

void Reference::_bind_methods() {
	ClassDB::bind_method({ "init_ref" }, &Reference::init_ref);
	ClassDB::bind_method({ "reference" }, &Reference::reference);
	ClassDB::bind_method({ "unreference" }, &Reference::unreference);
}

Reference::Reference() {
	is_reference = true;
	reference_count.init();
	initial_reference.init();
}

void Reference::_notify_shared() {
	if (script_instance) {
		script_instance->refcount_incremented();
	}
	if (instance_binding_count > 0 && !ScriptServer::are_languages_finished()) {
		for (int i = 0; i < MAX_SCRIPT_INSTANCE_BINDINGS; ++i) {
			if (script_instance_bindings[i]) {
				ScriptServer::get_language(i)->refcount_incremented_instance_binding(this);
			}
		}
	}
}

bool Reference::reference() {
	const uint32_t count = reference_count.refval();
	if (count == SHARED) {
		_notify_shared();
	}
	return count != 0;
}

bool Reference::unreference() {
	const auto notify = [this] {
		bool may_die = !script_instance || script_instance->refcount_decremented();
		if (instance_binding_count > 0 && !ScriptServer::are_languages_finished()) {
			for (int i = 0; i < MAX_SCRIPT_INSTANCE_BINDINGS; ++i) {
				if (script_instance_bindings[i]) {
					may_die = ScriptServer::get_language(i)->refcount_decremented_instance_binding(this) && may_die;
				}
			}
		}
		return may_die;
	};
	// While this holder is still there: once it is gone, the other one may delete the object at any moment.
	if (reference_count.get() == SHARED) {
		notify();
	}
	return reference_count.unref() && notify();
}

bool Reference::init_ref() {
	// The first holder takes over the count that a new object starts with, unless the object is dying without ever having had one.
	return (initial_reference.get() == 1 && reference_count.get() != 0 && initial_reference.unref()) || reference();
}

void WeakRef::_bind_methods() { ClassDB::bind_method({ "get_ref" }, &WeakRef::get_ref); }

Variant WeakRef::get_ref() const {
	const ObjectHolder target(target_id);
	return target ? Variant(target.get()) : Variant();
}

void WeakRef::set_target_object(const Object *p_object) { target_id = p_object ? p_object->get_instance_id() : 0; }

void WeakRef::set_target_ref(const Ref<Reference> &p_ref) { set_target_object(p_ref.ptr()); }
