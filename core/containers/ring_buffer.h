// Queue in a ring of 2 to the power of N slots; one slot always stays free, so it holds one element less. One thread may write
// while another reads, without a lock. Only `resize` and `clear` need both to stand still.
#pragma once

#include "core/containers/vector.h"

#include <atomic>

template <typename T>
class RingBuffer {
	Vector<T> data;
	std::atomic<int> read_pos = 0;
	std::atomic<int> write_pos = 0;
	int size_mask = 0;

	// Calls p_part(position, offset, count) for the stretch before the end of the ring and for the one behind its start.
	template <typename F>
	void _for_parts(int p_from, int p_count, F p_part) const {
		const int first = MIN(p_count, size() - p_from);
		p_part(p_from, 0, first);
		p_part(0, first, p_count - first);
	}

public:
	explicit RingBuffer(int p_power = 0) { resize(p_power); }

	int size() const { return size_mask + 1; }
	int data_left() const { return (write_pos.load(std::memory_order_acquire) - read_pos.load(std::memory_order_acquire)) & size_mask; }
	int space_left() const { return size_mask - data_left(); }

	// Returns how many elements were copied. They stay in the ring when p_advance is false.
	int read(T *p_buf, int p_size, bool p_advance = true) {
		const int count = copy(p_buf, 0, p_size);
		if (p_advance) {
			advance_read(count);
		}
		return count;
	}
	// Copies without taking out, starting p_offset elements behind the oldest.
	int copy(T *p_buf, int p_offset, int p_size) const {
		const int count = CLAMP(p_size, 0, MAX(data_left() - p_offset, 0));
		const int from = (read_pos.load(std::memory_order_relaxed) + p_offset) & size_mask;
		_for_parts(from, count, [&](int p_pos, int p_done, int p_count) { std::copy_n(data.ptr() + p_pos, p_count, p_buf + p_done); });
		return count;
	}
	// The oldest element; a default one when the ring is empty.
	T read() {
		T element{};
		read(&element, 1);
		return element;
	}
	// Drops elements unread; returns how many.
	int advance_read(int p_n) {
		const int count = CLAMP(p_n, 0, data_left());
		read_pos.store((read_pos.load(std::memory_order_relaxed) + count) & size_mask, std::memory_order_release);
		return count;
	}
	// How far behind the oldest element the value is, -1 when it is not among the first p_max_size behind p_offset.
	int find(const T &p_val, int p_offset, int p_max_size) const {
		const int end = MIN(data_left(), p_offset + p_max_size);
		for (int i = p_offset; i < end; ++i) {
			if (data.ptr()[(read_pos.load(std::memory_order_relaxed) + i) & size_mask] == p_val) {
				return i;
			}
		}
		return -1;
	}

	// Returns how many elements found room.
	int write(const T *p_buf, int p_size) {
		const int count = CLAMP(p_size, 0, space_left());
		const int from = write_pos.load(std::memory_order_relaxed);
		T *elements = data.ptrw();
		_for_parts(from, count, [&](int p_pos, int p_done, int p_count) { std::copy_n(p_buf + p_done, p_count, elements + p_pos); });
		write_pos.store((from + count) & size_mask, std::memory_order_release);
		return count;
	}
	Error write(const T &p_v) {
		FAIL_IF_V(space_left() < 1, FAILED);
		write(&p_v, 1);
		return OK;
	}

	void clear() {
		read_pos = 0;
		write_pos = 0;
	}

	// A larger ring keeps its elements in order; a smaller one keeps as many of the oldest as it can hold.
	void resize(int p_power) {
		FAIL_INDEX(p_power, 31);
		const int new_size = 1 << p_power;
		if (new_size == data.size()) {
			return;
		}
		Vector<T> resized;
		FAIL_IF(resized.resize(new_size) != OK);
		const int kept = data.empty() ? 0 : read(resized.ptrw(), new_size - 1);
		data = std::move(resized);
		size_mask = new_size - 1;
		read_pos = 0;
		write_pos = kept;
	}
};
