/*
 * Times SortArray against std::sort with a limit of 1.2, on integers, records and texts of three
 * sizes, and on integers already in order or in reverse. Both sides sort the same copy of the
 * input.
 */
#include "benchmarks/benchmark.h"
#include "core/containers/sort_array.h"

#include <random>
#include <string>
#include <vector>

template <typename T>
static void _compare_sorts(const char *p_kind, const std::vector<T> &p_elements) {
	std::vector<T> elements = p_elements;
	// 10 elements are sorted 10001 times in each timed run, 100000 elements twice.
	const int rounds = int(100000 / p_elements.size()) + 1;
	const auto sort = [&](auto p_sort) {
		for (int i = 0; i < rounds; ++i) {
			// Without a fresh copy, every round after the first would sort elements already in
			// order. The copying counts on both sides alike.
			std::copy(p_elements.begin(), p_elements.end(), elements.begin());
			p_sort();
		}
		keep(elements.data());
	};
	const std::string name = "sort " + std::to_string(p_elements.size()) + " " + p_kind;
	compare(
			name.c_str(), 1.2, [&] { sort([&] { SortArray<T>().sort(elements.data(), int64_t(elements.size())); }); },
			[&] { sort([&] { std::sort(elements.begin(), elements.end()); }); });
}

BENCHMARK(sorting) {
	// The key and seven integers make 4 + 28 = 32 bytes, so moving an element costs more than
	// comparing it.
	struct Record {
		float key;
		int payload[7];
		bool operator<(const Record &p_other) const { return key < p_other.key; }
	};
	std::mt19937 random(42);
	for (const int count : { 10, 1000, 100000 }) {
		std::vector<int> integers(count);
		std::vector<Record> records(count);
		std::vector<std::string> texts(count);
		for (int i = 0; i < count; ++i) {
			integers[i] = int(random());
			records[i].key = float(random());
			texts[i] = std::to_string(random());
		}
		_compare_sorts("integers", integers);
		_compare_sorts("32-byte records", records);
		_compare_sorts("texts", texts);
		// Reuses the random integers, so it must follow their own comparison.
		std::sort(integers.begin(), integers.end());
		_compare_sorts("integers in order", integers);
		std::reverse(integers.begin(), integers.end());
		_compare_sorts("integers in reverse", integers);
	}
}
