// A random sequence of a script's own. A new one starts with the same seed in every run until it is seeded or randomized.
#pragma once

#include "core/algorithms/random_pcg.h"
#include "core/object/reference.h"

class RandomNumberGenerator : public Reference {
	OBJECT_CLASS(RandomNumberGenerator, Reference);

	PcgGenerator generator;

protected:
	static void _bind_methods();

public:
	void set_seed(uint64_t p_seed) { generator.seed(p_seed); }
	uint64_t get_seed() { return generator.get_seed(); }
	void set_state(uint64_t p_state) { generator.set_state(p_state); }
	uint64_t get_state() const { return generator.get_state(); }

	uint32_t randi() { return generator.rand(); }
	float randf() { return generator.randf(); }
	float randfn(float p_mean = 0, float p_deviation = 1) { return generator.randfn(p_mean, p_deviation); }
	float randf_range(float p_from, float p_to) { return generator.random(p_from, p_to); }
	int randi_range(int p_from, int p_to) { return generator.random(p_from, p_to); }
	void randomize() { generator.randomize(); }
};
