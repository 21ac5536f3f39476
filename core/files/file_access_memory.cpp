/*
 * Reads and writes go straight to the caller's bytes, with a position that may run past the end,
 * which is how `eof_reached` notices an overrun.
 */
#include "core/files/file_access_memory.h"

Error FileAccessMemory::open_custom(const uint8_t *p_data, int p_len) {
	data = const_cast<uint8_t *>(p_data);
	length = p_len;
	pos = 0;
	return OK;
}

void FileAccessMemory::seek(uint64_t p_position) {
	FAIL_IF(!data);
	// Half of the range leaves room for later requests to move the position without overflowing.
	pos = int64_t(MIN<uint64_t>(p_position, INT64_MAX / 2));
}

void FileAccessMemory::seek_end(int64_t p_position) {
	FAIL_IF(!data);
	pos = MAX<int64_t>(length + p_position, 0);
}

uint64_t FileAccessMemory::get_position() const {
	FAIL_IF_V(!data, 0);
	return uint64_t(pos);
}

uint64_t FileAccessMemory::get_len() const {
	FAIL_IF_V(!data, 0);
	return uint64_t(length);
}

int FileAccessMemory::_advance(int p_length) const {
	// With 10 bytes, position 7 and a request for 5, 3 lie inside and the position becomes 12.
	// `p_length` must not be negative.
	const int inside = int(CLAMP<int64_t>(length - pos, 0, p_length));
	pos += p_length;
	return inside;
}

uint8_t FileAccessMemory::get_8() const {
	FAIL_IF_V(!data, 0);
	return pos < length ? data[pos++] : (++pos, 0);
}

int FileAccessMemory::get_buffer(uint8_t *p_dst, int p_length) const {
	FAIL_IF_V(!p_dst && p_length > 0, -1);
	FAIL_IF_V(p_length < 0, -1);
	FAIL_IF_V(!data, -1);
	// Taken before `_advance` moves the position, and held at the end when that lies beyond it.
	const uint8_t *source = data + MIN<int64_t>(pos, length);
	const int count = _advance(p_length);
	if (count < p_length) {
		PRINT_WARNING("Reading less data than requested");
	}
	if (count) {
		memcpy(p_dst, source, count);
	}
	return count;
}

void FileAccessMemory::store_8(uint8_t p_byte) {
	FAIL_IF(!data);
	// Refused without moving the position, unlike `store_buffer`, which writes what fits.
	FAIL_IF(pos >= length);
	data[pos++] = p_byte;
}

void FileAccessMemory::store_buffer(const uint8_t *p_src, int p_length) {
	FAIL_IF(!data);
	FAIL_IF(p_length < 0);
	uint8_t *target = data + MIN<int64_t>(pos, length);
	const int count = _advance(p_length);
	if (count < p_length) {
		PRINT_WARNING("Writing less data than requested");
	}
	if (count) {
		memcpy(target, p_src, count);
	}
}
