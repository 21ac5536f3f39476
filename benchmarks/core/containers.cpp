/*
 * Times the engine's HashMap, Map, Vector and PoolVector against the containers of the standard
 * library. The hash maps go through one template for three kinds of keys and three sizes, with a
 * limit of 1, while the others print their ratio without a limit. Steps share their maps: filling
 * comes first, and the lookups and erasures then work on what it left.
 */
#include "benchmarks/benchmark.h"
#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "core/containers/oa_hash_map.h"
#include "core/containers/pool_vector.h"
#include "core/containers/vector.h"

#include <map>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

// The fixed seed gives the same keys in every run of the program.
static std::vector<uint64_t> _random_keys(int p_count) {
	std::mt19937_64 random(42);
	std::vector<uint64_t> keys(p_count);
	for (uint64_t &key : keys) {
		key = random();
	}
	return keys;
}

template <typename Key>
static void _compare_hash_maps(const char *p_kind, const std::vector<Key> &p_keys, const std::vector<Key> &p_missing) {
	const std::string kind = " " + std::to_string(p_keys.size()) + " " + p_kind;
	// Repeats small maps until a timing is long enough to measure: 10 keys take 20001 rounds, 1000
	// keys 201, and 100000 keys 3.
	const int rounds = int(200000 / p_keys.size()) + 1;
	HashMap<Key, int> ours;
	std::unordered_map<Key, int> yardstick;
	const auto fill = [&](auto &r_map) {
		for (int i = 0; i < rounds; ++i) {
			// Each round assigns a newly made map, so the growth from empty is part of the time.
			r_map = std::remove_reference_t<decltype(r_map)>();
			for (const Key &key : p_keys) {
				r_map[key] = i;
			}
		}
	};
	compare(("insert" + kind).c_str(), 1, [&] { fill(ours); }, [&] { fill(yardstick); });

	const auto look_up = [&](const std::vector<Key> &p_wanted) {
		const auto find_ours = [&] {
			int64_t sum = 0;
			for (int i = 0; i < rounds; ++i) {
				for (const Key &key : p_wanted) {
					const int *value = ours.getptr(key);
					// A miss adds 1, so the sum depends on every lookup and none can be dropped.
					sum += value ? *value : 1;
				}
			}
			keep(sum);
		};
		const auto find_yardstick = [&] {
			int64_t sum = 0;
			for (int i = 0; i < rounds; ++i) {
				for (const Key &key : p_wanted) {
					const auto found = yardstick.find(key);
					sum += found != yardstick.end() ? found->second : 1;
				}
			}
			keep(sum);
		};
		// The address tells the two cases apart, so the stored keys must be passed as p_keys
		// itself: a copy of them would be labelled as a miss.
		compare(((&p_wanted == &p_keys ? "find" : "miss") + kind).c_str(), 1, find_ours, find_yardstick);
	};
	look_up(p_keys);
	look_up(p_missing);

	const auto erase = [&](auto &r_map) {
		for (const Key &key : p_keys) {
			r_map.erase(key);
		}
		// Puts all keys back, so that the next timed run again erases keys that are present.
		for (const Key &key : p_keys) {
			r_map[key] = 1;
		}
	};
	compare(("erase and refill" + kind).c_str(), 1, [&] { erase(ours); }, [&] { erase(yardstick); });
}

BENCHMARK(hash_map) {
	for (const int count : { 10, 1000, 100000 }) {
		std::vector<int> integers(count), missing_integers(count);
		for (int i = 0; i < count; ++i) {
			integers[i] = i;
			// Starts where the stored keys end: with a count of 10, the map holds 0 to 9 and the
			// misses are 10 to 19.
			missing_integers[i] = i + count;
		}
		_compare_hash_maps("integers in a row", integers, missing_integers);

		// One sequence cut in half: the first half is stored, the second is looked up as missing.
		std::vector<uint64_t> keys = _random_keys(2 * count);
		_compare_hash_maps("random 64-bit numbers", std::vector<uint64_t>(keys.begin(), keys.begin() + count),
				std::vector<uint64_t>(keys.begin() + count, keys.end()));

		std::vector<const void *> pointers(count), missing_pointers(count);
		for (int i = 0; i < count; ++i) {
			// Only hashed and compared, never followed. Steps of 64 leave the low six bits zero,
			// as in aligned objects. Even 100000 steps span just 6.4 million bytes, so this range
			// stays clear of the one for missing pointers.
			pointers[i] = reinterpret_cast<void *>(uintptr_t(0x55550000) + 64 * i);
			missing_pointers[i] = reinterpret_cast<void *>(uintptr_t(0x99990000) + 64 * i);
		}
		_compare_hash_maps("pointers", pointers, missing_pointers);
	}
}

BENCHMARK(map) {
	const std::vector<uint64_t> keys = _random_keys(10000);
	Map<uint64_t, int> ours;
	std::map<uint64_t, int> yardstick;
	const auto fill = [&](auto &r_map) {
		r_map.clear();
		for (const uint64_t key : keys) {
			r_map[key] = 1;
		}
	};
	compare(
			"insert 10000 random numbers", 0, [&] { fill(ours); }, [&] { fill(yardstick); });
	// Relies on the comparison above having left both maps full.
	const auto find = [&](auto &p_map) {
		for (const uint64_t key : keys) {
			keep(p_map.find(key));
		}
	};
	compare(
			"find 10000 random numbers", 0, [&] { find(ours); }, [&] { find(yardstick); });
}

BENCHMARK(vector) {
	// A constant known at compile time, which the lambdas below can use without capturing it.
	const int count = 100000;
	compare(
			"append 100000 integers", 0,
			[] {
				Vector<int> ours;
				for (int i = 0; i < count; ++i) {
					ours.push_back(i);
				}
				keep(ours.ptr());
			},
			[] {
				std::vector<int> yardstick;
				for (int i = 0; i < count; ++i) {
					yardstick.push_back(i);
				}
				keep(yardstick.data());
			});
	compare(
			"append 100000 integers to a pool array", 0,
			[] {
				PoolVector<int> ours;
				for (int i = 0; i < count; ++i) {
					ours.push_back(i);
				}
				keep(ours.read().ptr());
			},
			[] {
				std::vector<int> yardstick;
				for (int i = 0; i < count; ++i) {
					yardstick.push_back(i);
				}
				keep(yardstick.data());
			});
}
