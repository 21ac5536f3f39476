/*
 * Times Variant in three settings: as key and value in a Dictionary, when copied or assigned, and
 * as operand of evaluate(). The first two have yardsticks built here, an unordered_map with the
 * same hash and a struct that does the least a copy needs. The operators are held to a fixed time
 * instead.
 */
#include "benchmarks/benchmark.h"
#include "core/variant/variant.h"

#include <string>
#include <unordered_map>
#include <vector>

// Hands the engine's own hash to the standard map, so that both sides hash alike and the ratio
// shows the tables.
struct VariantHashStd {
	size_t operator()(const Variant &p_value) const { return p_value.hash(); }
};
struct VariantEqualStd {
	bool operator()(const Variant &p_a, const Variant &p_b) const { return p_a.hash_compare(p_b); }
};

static void _compare_dictionaries(const char *p_kind, const std::vector<Variant> &p_keys) {
	const std::string kind = " " + std::to_string(p_keys.size()) + " " + p_kind;
	// 10 keys take 10001 rounds, 1000 keys 101, and 100000 keys 2.
	const int rounds = int(100000 / p_keys.size()) + 1;
	Dictionary ours;
	std::unordered_map<Variant, Variant, VariantHashStd, VariantEqualStd> yardstick;
	const auto fill = [&](auto &r_map) {
		for (int i = 0; i < rounds; ++i) {
			r_map = std::remove_reference_t<decltype(r_map)>();
			for (const Variant &key : p_keys) {
				r_map[key] = i;
			}
		}
	};
	compare(("insert" + kind).c_str(), 1, [&] { fill(ours); }, [&] { fill(yardstick); });
	const auto find = [&](auto p_find) {
		int64_t sum = 0;
		for (int i = 0; i < rounds; ++i) {
			for (const Variant &key : p_keys) {
				// Reads the type of the value found, so the lookup has to reach the stored entry.
				sum += p_find(key).get_type();
			}
		}
		keep(sum);
	};
	// The explicit return type keeps this a reference: a plain lambda would copy the Variant and
	// time that too. Neither finder tests for a miss, so both may be asked only for keys that
	// fill() stored.
	const auto find_ours = [&](const Variant &p_key) -> const Variant & { return *ours.getptr(p_key); };
	const auto find_yardstick = [&](const Variant &p_key) -> const Variant & { return yardstick.find(p_key)->second; };
	compare(("find" + kind).c_str(), 1, [&] { find(find_ours); }, [&] { find(find_yardstick); });
}

BENCHMARK(dictionary) {
	for (const int count : { 10, 1000, 100000 }) {
		std::vector<Variant> integers, texts;
		for (int i = 0; i < count; ++i) {
			integers.push_back(i);
			texts.push_back("key_" + itos(i));
		}
		_compare_dictionaries("integers", integers);
		_compare_dictionaries("texts", texts);
	}
}

// What a copy of a plain value must do at the least: look at the type, and copy the bytes. An assignment also looks at the type
// that it replaces.
struct Tagged {
	int32_t type = 0;
	uint64_t data[2] = {};

	static void check(int32_t p_type) {
		// The traps are never reached with the integers, reals and vectors used here. They keep
		// the compiler from removing the test of the type.
		switch (p_type) {
			case Variant::STRING:
			case Variant::OBJECT:
			case Variant::ARRAY: __builtin_trap();
			default: break;
		}
	}
	Tagged() = default;
	Tagged(const Tagged &p_from) : type(p_from.type), data{ p_from.data[0], p_from.data[1] } { check(type); }
	Tagged &operator=(const Tagged &p_from) {
		check(type);
		check(p_from.type);
		type = p_from.type;
		data[0] = p_from.data[0];
		data[1] = p_from.data[1];
		return *this;
	}
};

template <typename T>
static void _assign_values(const std::vector<T> &p_from, std::vector<T> &r_to) {
	for (int round = 0; round < 100; ++round) {
		for (size_t i = 0; i < p_from.size(); ++i) {
			// Assigns over a living element, so the old value is looked at too.
			r_to[i] = p_from[i];
		}
		keep(r_to.data());
	}
}

template <typename T>
static void _copy_values(const std::vector<T> &p_from, std::vector<T> &r_to) {
	for (int round = 0; round < 100; ++round) {
		for (size_t i = 0; i < p_from.size(); ++i) {
			// Constructs over the old element without destroying it, which is only right for
			// values that own nothing. r_to must already have as many elements as p_from.
			new (&r_to[i]) T(p_from[i]);
		}
		keep(r_to.data());
	}
}

BENCHMARK(variant_copy) {
	const int count = 1000;
	std::vector<Variant> values(count), copies(count);
	std::vector<Tagged> tagged(count), tagged_copies(count);
	for (int i = 0; i < count; ++i) {
		// Mixes three plain types by turns: 3 gives an integer, 4 the real 2.0, and 5 the vector
		// (5, 0, 0). The tagged twin takes over the type alone and its data stay zero.
		values[i] = i % 3 == 0 ? Variant(i) : (i % 3 == 1 ? Variant(i * 0.5) : Variant(Vector3(i, 0, 0)));
		tagged[i].type = values[i].get_type();
	}
	compare(
			"copy plain values", 1.1, [&] { _copy_values(values, copies); }, [&] { _copy_values(tagged, tagged_copies); });
	// Follows the copying, so each element already holds a value of the type it is assigned.
	compare(
			"assign plain values", 1.2, [&] { _assign_values(values, copies); }, [&] { _assign_values(tagged, tagged_copies); });
}

// Has no second piece of work to compare with, so its ratio depends on the machine, unlike those
// of compare(). The limit of 1 allows 5 ns for each evaluation, or 0.5 ms for the 100000 of a
// round: a best round of 0.4 ms gives 0.8.
static void _evaluate(const char *p_name, Variant::Operator p_op, const Variant &p_a, const Variant &p_b) {
	const int count = 100000;
	const auto work = [&] {
		Variant result;
		bool valid;
		for (int i = 0; i < count; ++i) {
			Variant::evaluate(p_op, p_a, p_b, result, valid);
			keep(result);
		}
	};
	double best = 1e9;
	for (int round = 0; round < 50; ++round) {
		const auto start = std::chrono::steady_clock::now();
		work();
		// The best of 50 rounds is the one least disturbed by other work on the machine.
		best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
	}
	print_ratio(p_name, best, 5e-9 * count, 1);
}

BENCHMARK(variant_evaluate) {
	_evaluate("integer + integer, of 5 ns", Variant::OP_ADD, 1, 2);
	_evaluate("integer < integer, of 5 ns", Variant::OP_LESS, 1, 2);
	_evaluate("real * real, of 5 ns", Variant::OP_MULTIPLY, 1.5, 2.5);
	_evaluate("integer / real, of 5 ns", Variant::OP_DIVIDE, 1, 2.5);
	_evaluate("vector + vector, of 5 ns", Variant::OP_ADD, Vector3(1, 2, 3), Vector3(4, 5, 6));
}
