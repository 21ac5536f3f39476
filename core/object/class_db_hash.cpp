/*
 * Computes a number that changes when the exposed API of one kind changes, so that two builds can
 * be compared. `get_api_hash` starts with the engine version, then feeds each exposed class of
 * that kind and its members into an `ApiHash`. The result depends on the order of the calls to
 * `add`, so adding, dropping or swapping a value changes the hashes.
 */
#include "core/engine/version.h"
#include "core/object/class_db.h"

namespace {

// Every value enters as 64 bits: unsigned ones widened with zeros, signed ones with their sign.
class ApiHash {
	uint64_t _hash = 5381;

public:
	void add(uint32_t p_value) { _hash = _hash * 33 + p_value; }
	// Sums wrap at 64 bits. As the first value, -1 gives 5381 * 33 - 1 = 177572, while the
	// unsigned overload would add 4294967295 for the same 32 bits.
	void add(int p_value) { _hash = _hash * 33 + uint64_t(int64_t(p_value)); }
	void add(const String &p_text) { add(p_text.hash()); }
	void add(const StringName &p_name) { add(p_name.hash()); }
	uint64_t get() const { return _hash; }
};

// The keys in alphabetical order, so that the order of registration makes no difference.
template <typename V>
List<StringName> sorted_keys(const HashMap<StringName, V> &p_map) {
	List<StringName> keys;
	p_map.get_key_list(&keys);
	keys.sort_custom<StringName::AlphCompare>();
	return keys;
}

void add_method(ApiHash &r_hash, const MethodBind *p_method) {
	const int argument_count = p_method->get_argument_count();
	r_hash.add(p_method->get_name());
	r_hash.add(argument_count);
	r_hash.add(int(p_method->get_argument_type(-1)));
	for (int i = 0; i < argument_count; ++i) {
		const PropertyInfo argument = p_method->get_argument_info(i);
		r_hash.add(int(argument.type));
		r_hash.add(argument.name);
		r_hash.add(int(argument.hint));
		r_hash.add(argument.hint_string);
	}
	r_hash.add(p_method->get_default_argument_count());
	// Counted from the first argument, not from the first one with a default: the published hashes are made so.
	for (int i = 0; i < p_method->get_default_argument_count(); ++i) {
		r_hash.add(p_method->get_default_argument(i).hash());
	}
	// Flags count too, so `set_method_flags` on an exposed class changes its hash.
	r_hash.add(p_method->get_hint_flags());
}

} // namespace

uint64_t ClassDB::get_api_hash(ApiKind p_api) {
	ApiHash hash;
	hash.add(String::hash(STRINGIFY(VERSION_MAJOR) "." STRINGIFY(VERSION_MINOR) "." VERSION_STATUS));

	// Held to the end, because the loops use references into the records.
	const RWLockRead read(registry_lock);
	for (const StringName &class_name : sorted_keys(classes)) {
		const ClassInfo &info = classes[class_name];
		if (info.api_kind != p_api || !info.exposed) {
			continue;
		}
		hash.add(info.name);
		hash.add(info.inherits);
		for (const StringName &name : sorted_keys(info.method_map)) {
			// Methods with a leading underscore stay out; constants, signals and properties have
			// no such filter.
			if (!String(name).begins_with("_")) {
				add_method(hash, info.method_map[name]);
			}
		}
		for (const StringName &name : sorted_keys(info.constant_map)) {
			hash.add(name);
			hash.add(info.constant_map[name]);
		}
		for (const StringName &name : sorted_keys(info.signal_map)) {
			hash.add(name);
			// Only the types of a signal's arguments enter, so renaming an argument makes no
			// difference.
			for (const PropertyInfo &argument : info.signal_map[name].args) {
				hash.add(int(argument.type));
			}
		}
		for (const StringName &name : sorted_keys(info.property_setget)) {
			const PropertySetGet &accessors = info.property_setget[name];
			hash.add(name);
			hash.add(accessors.setter);
			hash.add(accessors.getter);
		}
		// Goes in the order of declaration, unlike the sorted loops above: moving a property or a
		// group changes the hash.
		for (const PropertyInfo &property : info.property_list) {
			hash.add(property.name);
			hash.add(int(property.type));
			hash.add(int(property.hint));
			hash.add(property.hint_string);
			hash.add(property.usage);
		}
	}
	return hash.get();
}
