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

// Orders pairs by `first`, then by `second`.
template <typename F, typename S>
struct PairSort {
	bool operator()(const Pair<F, S> &p_a, const Pair<F, S> &p_b) const {
		if (p_a.first < p_b.first) {
			return true;
		}
		return !(p_b.first < p_a.first) && p_a.second < p_b.second;
	}
};

// What a loop over a map sees: `for (const auto &[key, value] : map)`.
template <typename K, typename V>
struct KeyValue {
	const K key;
	V value;
};
