// Two values side by side.
#pragma once

template <typename F, typename S>
struct Pair {
	F first{};
	S second{};

	bool operator==(const Pair &p_pair) const = default;
};

template <typename F, typename S>
Pair(F, S) -> Pair<F, S>;

// What a loop over a map sees: `for (const auto &[key, value] : map)`.
template <typename K, typename V>
struct KeyValue {
	const K key;
	V value;
};
