/*
 * Puts the functions for dictionaries into the core tables of versions 1.0, 1.1 and 1.2. Most
 * entries lead straight to a method of `Dictionary`; reading, writing and stepping through the
 * keys are written out. Some entries give out pointers into the dictionary itself, which the
 * library must not use after the element is gone.
 */
#include "core/formats/json.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

// A null key asks for the first one, and each key given back leads to the next. A loop starts with
// null and passes on what it got until null comes back.
static const quenra_variant *get_next_key(const quenra_dictionary *p_self, const quenra_variant *p_key) {
	const BlockAccess<const Dictionary> self(p_self);
	return as_block(p_key ? self->next(&*BlockAccess<const Variant>(p_key)) : self->next());
}

void fill_dictionaries(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_dictionary_new = construct<Dictionary>;
	core.quenra_dictionary_new_copy = construct<Dictionary, const Dictionary &>;
	core.quenra_dictionary_destroy = destructor<Dictionary>;
	core.quenra_dictionary_size = method<&Dictionary::size>;
	core.quenra_dictionary_empty = method<&Dictionary::empty>;
	core.quenra_dictionary_clear = method<&Dictionary::clear>;
	core.quenra_dictionary_has = method<&Dictionary::has>;
	core.quenra_dictionary_has_all = method<&Dictionary::has_all>;
	core.quenra_dictionary_erase = method<&Dictionary::erase>;
	core.quenra_dictionary_hash = method<&Dictionary::hash>;
	core.quenra_dictionary_keys = method<&Dictionary::keys>;
	core.quenra_dictionary_values = method<&Dictionary::values>;
	// Gives a copy of the value. It goes through the indexing operator, so asking for a key that
	// is missing adds it; `quenra_dictionary_get_with_default` goes through `get` instead.
	core.quenra_dictionary_get = from([](Dictionary &r_dictionary, const Variant &p_key) -> Variant { return r_dictionary[p_key]; });
	core.quenra_dictionary_set =
			from([](Dictionary &r_dictionary, const Variant &p_key, const Variant &p_value) { r_dictionary[p_key] = p_value; });
	// Gives the address of the stored value, so the library can change it in place.
	core.quenra_dictionary_operator_index = from([](Dictionary &r_dictionary, const Variant &p_key) { return &r_dictionary[p_key]; });
	// Inserts what is missing, too.
	core.quenra_dictionary_operator_index_const = from([](const Dictionary &p_dictionary, const Variant &p_key) -> const Variant * {
		// The operator that inserts needs a dictionary that isn't const. The copy shares its
		// contents with the original, so the pointer stays valid after the copy is gone.
		Dictionary shared = p_dictionary;
		return &shared[p_key];
	});
	core.quenra_dictionary_next = get_next_key;
	core.quenra_dictionary_operator_equal = is_equal<Dictionary>;
	core.quenra_dictionary_to_json = from([](const Dictionary &p_dictionary) { return JSON::print(p_dictionary, String(), true); });

	r_interface.core_1_1.quenra_dictionary_get_with_default = method<&Dictionary::get>;
	r_interface.core_1_1.quenra_dictionary_erase_with_return = method<&Dictionary::erase>;
	r_interface.core_1_2.quenra_dictionary_duplicate = method<&Dictionary::duplicate>;
}
