/*
 * Reads binary resources through a window of buffered bytes and writes them into a growing array.
 * Failures set `damaged` or `full`, which callers can check after a run of calls.
 */
#include "core/resources/resource_binary_streams.h"

void BinaryInput::open(FileAccess *p_file) {
	file.reset(p_file);
	// The window holds the `filled` bytes of the file that end at `window_end`; `cursor` counts
	// from its start.
	window_end = p_file->get_position();
	length = MAX(p_file->get_len(), window_end);
	filled = cursor = 0;
	damaged = false;
}

void BinaryInput::seek(uint64_t p_position) {
	if (p_position > length) {
		damaged = true;
		p_position = length;
	}
	if (p_position <= window_end && p_position >= window_end - filled) {
		// With `window_end` 8192 and `filled` 4096, position 5000 gives cursor 904 without
		// touching the file.
		cursor = int(p_position - (window_end - filled));
		return;
	}
	file->seek(p_position);
	window_end = p_position;
	filled = cursor = 0;
}

bool BinaryInput::read(void *r_bytes, uint64_t p_size) {
	uint8_t *to = static_cast<uint8_t *>(r_bytes);
	const uint64_t held = MIN<uint64_t>(p_size, filled - cursor);
	if (held > 0) {
		memcpy(to, window + cursor, held);
		cursor += int(held);
		to += held;
		p_size -= held;
	}
	if (p_size == 0) {
		return true;
	}
	if (p_size > length - window_end || p_size > INT32_MAX) {
		return _fail();
	}
	const bool is_small = p_size < WINDOW_SIZE;
	const int wanted = int(is_small ? MIN<uint64_t>(WINDOW_SIZE, length - window_end) : p_size);
	// Large reads go straight to the target and leave the window empty.
	const int count = MAX(file->get_buffer(is_small ? window : to, wanted), 0);
	window_end += count;
	filled = cursor = is_small ? count : 0;
	if (uint64_t(count) < p_size) {
		return _fail();
	}
	if (is_small) {
		memcpy(to, window, p_size);
		cursor = int(p_size);
	}
	return true;
}

uint32_t BinaryInput::get_count(int p_min_size) {
	const uint32_t count = get_32();
	// Multiplied in 64 bits, so a huge count can't wrap round and pass.
	if (count > INT32_MAX || count * uint64_t(p_min_size) > get_left()) {
		damaged = true;
		return 0;
	}
	return count;
}

String BinaryInput::get_text(uint32_t p_size) {
	const char *from = reinterpret_cast<const char *>(window + cursor);
	if (p_size <= uint32_t(filled - cursor)) {
		cursor += int(p_size);
	} else {
		if (p_size > get_left() || p_size > INT32_MAX || (int(p_size) > text.size() && text.resize(int(p_size)) != OK)) {
			damaged = true;
			return String();
		}
		read(text.ptrw(), p_size);
		from = text.ptr();
	}
	// The text ends at the first zero byte, though all `p_size` bytes are consumed.
	const int size = int(strnlen(from, p_size));
	return size > 0 ? String::utf8(from, size) : String();
}

bool BinaryOutput::_grow(uint64_t p_size) {
	// Doubling keeps resizes rare: 1000 bytes used and 100 more give 2048.
	const uint64_t size = MAX<uint64_t>(std::bit_ceil(used + p_size), 1024);
	if (full || size > 1u << 31 || bytes.resize(int(MIN<uint64_t>(size, INT32_MAX))) != OK || used + p_size > uint64_t(bytes.size())) {
		full = true;
		return false;
	}
	// Resizing may have moved the bytes.
	begin = bytes.ptrw();
	return true;
}
