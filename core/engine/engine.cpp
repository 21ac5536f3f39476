/*
 * Keeps the registry of singletons and puts together the version info. Each registration goes into
 * a list, which keeps the order, and into a map, which answers lookups by name.
 */
#include "core/engine/engine.h"

#include "core/engine/version.h"
#include "core/object/reference.h"

Engine *Engine::singleton = nullptr;

Engine::Singleton::Singleton(const StringName &p_name, Object *p_ptr) : name(p_name), ptr(p_ptr) {
	const Reference *reference = Object::cast_to<Reference>(p_ptr);
	// The registry holds a bare pointer, which doesn't keep a `Reference` alive; a `Ref<>`
	// elsewhere must. This only warns.
	if (reference && !reference->is_referenced()) {
		PRINT_WARNING("You must use Ref<> to ensure the lifetime of a Reference object intended to be used as a singleton.");
	}
}

void Engine::set_iterations_per_second(int p_ips) {
	FAIL_IF(p_ips <= 0, "Engine iterations per second must be greater than 0.");
	ips = p_ips;
}

void Engine::add_singleton(const Singleton &p_singleton) {
	// A null pointer is registered as well: its name then exists and looks up as null without an
	// error.
	if (p_singleton.ptr) {
		p_singleton.ptr->set_engine_owned();
	}
	singletons.push_back(p_singleton);
	singleton_ptrs[p_singleton.name] = p_singleton.ptr;
}

Object *Engine::get_singleton_object(const String &p_name) const {
	const Map<StringName, Object *>::Element *E = singleton_ptrs.find(p_name);
	FAIL_IF_V(!E, nullptr, "Failed to retrieve non-existent singleton '" + p_name + "'.");
	return E->get();
}

void Engine::get_singletons(List<Singleton> *p_singletons) const {
	for (const Singleton &entry : singletons) {
		p_singletons->push_back(entry);
	}
}

Dictionary Engine::get_version_info() const {
	Dictionary info;
	info["major"] = VERSION_MAJOR;
	info["minor"] = VERSION_MINOR;
	info["patch"] = VERSION_PATCH;
	// One byte for each part: 3.2.1 gives 0x030201, so later versions compare as greater.
	info["hex"] = VERSION_MAJOR << 16 | VERSION_MINOR << 8 | VERSION_PATCH;
	info["status"] = VERSION_STATUS;
	info["build"] = VERSION_BUILD;
	info["year"] = VERSION_YEAR;
	info["hash"] = *VERSION_HASH ? VERSION_HASH : "unknown";
	String text = itos(VERSION_MAJOR) + "." + itos(VERSION_MINOR);
	// A patch of 0 is left out: "3.2", but "3.2.1".
	if (VERSION_PATCH != 0) {
		text += "." + itos(VERSION_PATCH);
	}
	info["string"] = text + "-" + VERSION_STATUS + " (" + VERSION_BUILD + ")";
	return info;
}
