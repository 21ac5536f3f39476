// The engine's in-place sort: quicksort with median-of-three pivots, heap sort past a depth limit, and one insertion pass at
// the end. It is not stable, and its exact steps decide how equal elements end up: callers' results depend on them.
//
// The comparator says whether its first argument comes before its second. One that contradicts itself is reported and leaves
// the elements in some order; it never leads outside the range.
#pragma once

#include "core/base/error_macros.h"

#include <algorithm>

template <typename T, typename C = Comparator<T>>
class SortArray {
	static constexpr int64_t INSERTION_THRESHOLD = 16;

	static int _bitlog(int64_t p_n) { return 63 - __builtin_clzll(uint64_t(p_n)); }

	NEVER_INLINE static void _report_bad_comparison() { PRINT_ERROR("bad comparison function; sorting will be broken"); }

	const T &_median_of_3(const T &p_a, const T &p_b, const T &p_c) const {
		if (compare(p_a, p_b)) {
			return compare(p_b, p_c) ? p_b : (compare(p_a, p_c) ? p_c : p_a);
		}
		return compare(p_a, p_c) ? p_a : (compare(p_b, p_c) ? p_c : p_b);
	}

	void _push_heap(T *p_heap, int64_t p_hole, int64_t p_top, T p_value) const {
		int64_t parent = (p_hole - 1) / 2;
		while (p_hole > p_top && compare(p_heap[parent], p_value)) {
			p_heap[p_hole] = std::move(p_heap[parent]);
			p_hole = parent;
			parent = (p_hole - 1) / 2;
		}
		p_heap[p_hole] = std::move(p_value);
	}

	void _adjust_heap(T *p_heap, int64_t p_hole, int64_t p_len, T p_value) const {
		const int64_t top = p_hole;
		int64_t child = 2 * p_hole + 2;
		while (child < p_len) {
			if (compare(p_heap[child], p_heap[child - 1])) {
				--child;
			}
			p_heap[p_hole] = std::move(p_heap[child]);
			p_hole = child;
			child = 2 * (child + 1);
		}
		if (child == p_len) {
			p_heap[p_hole] = std::move(p_heap[child - 1]);
			p_hole = child - 1;
		}
		_push_heap(p_heap, p_hole, top, std::move(p_value));
	}

	void _linear_insert(T *p_first, T *p_element) const {
		T value = std::move(*p_element);
		if (compare(value, *p_first)) {
			std::move_backward(p_first, p_element, p_element + 1);
			*p_first = std::move(value);
		} else {
			unguarded_linear_insert(p_first, p_element, std::move(value));
		}
	}

public:
	[[no_unique_address]] C compare;

	void sort(T *p_array, int64_t p_count) const { sort_range(p_array, p_array + p_count); }

	// All ranges are half-open: p_last is the first element behind them.
	void sort_range(T *p_first, T *p_last) const {
		if (p_first == p_last) {
			return;
		}
		introsort(p_first, p_last, 2 * _bitlog(p_last - p_first));
		if (p_last - p_first > INSERTION_THRESHOLD) {
			insertion_sort(p_first, p_first + INSERTION_THRESHOLD);
			unguarded_insertion_sort(p_first, p_first + INSERTION_THRESHOLD, p_last);
		} else {
			insertion_sort(p_first, p_last);
		}
	}

	// Leaves short runs unsorted inside; the runs themselves are in order.
	void introsort(T *p_first, T *p_last, int p_max_depth) const {
		while (p_last - p_first > INSERTION_THRESHOLD) {
			if (p_max_depth == 0) {
				partial_sort(p_first, p_last, p_last);
				return;
			}
			--p_max_depth;
			T *cut = partitioner(p_first, p_last, _median_of_3(*p_first, p_first[(p_last - p_first) / 2], p_last[-1]));
			introsort(cut, p_last, p_max_depth);
			p_last = cut;
		}
	}

	// The pivot is a copy: its original moves.
	T *partitioner(T *p_first, T *p_last, T p_pivot) const {
		T *const lowest = p_first;
		T *const highest = p_last - 1;
		while (true) {
			while (compare(*p_first, p_pivot)) {
				if (unlikely(p_first == highest)) {
					_report_bad_comparison();
					break;
				}
				++p_first;
			}
			--p_last;
			while (compare(p_pivot, *p_last)) {
				if (unlikely(p_last == lowest)) {
					_report_bad_comparison();
					break;
				}
				--p_last;
			}
			if (p_first >= p_last) {
				return p_first;
			}
			SWAP(*p_first, *p_last);
			++p_first;
		}
	}

	// Puts the smallest p_middle - p_first elements in order at the front.
	void partial_sort(T *p_first, T *p_last, T *p_middle) const {
		const int64_t len = p_middle - p_first;
		for (int64_t parent = (len - 2) / 2; len >= 2 && parent >= 0; --parent) {
			_adjust_heap(p_first, parent, len, std::move(p_first[parent]));
		}
		for (T *element = p_middle; element < p_last; ++element) {
			if (compare(*element, *p_first)) {
				T value = std::move(*element);
				*element = std::move(*p_first);
				_adjust_heap(p_first, 0, len, std::move(value));
			}
		}
		for (int64_t last = len - 1; last > 0; --last) {
			T value = std::move(p_first[last]);
			p_first[last] = std::move(*p_first);
			_adjust_heap(p_first, 0, last, std::move(value));
		}
	}

	void insertion_sort(T *p_first, T *p_last) const {
		if (p_first == p_last) {
			return;
		}
		for (T *element = p_first + 1; element != p_last; ++element) {
			_linear_insert(p_first, element);
		}
	}

	// Something that is not greater than any element from p_from on must stand before p_from; p_first only guards against bad
	// comparators.
	void unguarded_insertion_sort(T *p_first, T *p_from, T *p_last) const {
		for (T *element = p_from; element != p_last; ++element) {
			unguarded_linear_insert(p_first, element, std::move(*element));
		}
	}

	void unguarded_linear_insert(T *p_first, T *p_hole, T p_value) const {
		T *next = p_hole - 1;
		while (compare(p_value, *next)) {
			if (unlikely(next == p_first)) {
				_report_bad_comparison();
				break;
			}
			*p_hole = std::move(*next);
			p_hole = next;
			--next;
		}
		*p_hole = std::move(p_value);
	}
};
