/*
 * Copies the arguments of a call into one allocation, Variant bytes first and the pointers to them
 * behind, so that one free ends both without running destructors.
 */
#include "modules/native/adapters.h"

void BlockArguments::_copy(const quenra_variant **p_args, int p_count) {
	copies = static_cast<uint8_t *>(Memory::alloc_static((sizeof(Variant) + sizeof(Variant *)) * p_count));
	arguments = reinterpret_cast<const Variant **>(copies + sizeof(Variant) * p_count);
	for (int i = 0; i < p_count; ++i) {
		uint8_t *const copy = copies + sizeof(Variant) * i;
		memcpy(copy, p_args[i], sizeof(Variant));
		arguments[i] = reinterpret_cast<const Variant *>(copy);
	}
}

BlockArguments::~BlockArguments() {
	if (copies) {
		Memory::free_static(copies);
	}
}
