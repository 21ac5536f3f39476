#include "core/text/text_buffer.h"

#include <bit>

void TextBuffer::_grow(int64_t p_length) {
	const int64_t capacity = next_power_of_2(uint32_t(p_length));
	CRASH_IF(capacity >= INT32_MAX || _long.resize(int(capacity)) != OK, "The text is too long.");
	CharType *text = _long.ptrw();
	if (_text == _short) {
		memcpy(text, _short, _length * sizeof(CharType));
	}
	_text = text;
	_capacity = int(capacity);
}

// A number below 2^40 times a million is computed to the last bit, which gives the same digits as the long way and takes a
// fraction of its time.
void TextBuffer::append_real(double p_number) {
	constexpr uint64_t MILLION = 1000000;
	constexpr int MANTISSA_BITS = 52;
	constexpr int EXPONENT_BIAS = 1023 + MANTISSA_BITS;
	constexpr double EXACT_LIMIT = double(uint64_t(1) << 40);

	const uint64_t bits = std::bit_cast<uint64_t>(p_number);
	const int exponent = int(bits >> MANTISSA_BITS & 0x7FF);
	if (!(ABS(p_number) < EXACT_LIMIT) || exponent == 0) {
		append(p_number == 0 && !(bits >> 63) ? String("0") : rtos(p_number));
		return;
	}
	// The number is mantissa / 2^shift.
	const uint64_t mantissa = (bits & ((uint64_t(1) << MANTISSA_BITS) - 1)) | uint64_t(1) << MANTISSA_BITS;
	const int shift = EXPONENT_BIAS - exponent;
	uint64_t millionths = 0;
	if (shift < 100) {
		using Wide = unsigned __int128;
		const Wide scaled = Wide(mantissa) * MILLION;
		const Wide rest = scaled & ((Wide(1) << shift) - 1);
		const Wide half = Wide(1) << (shift - 1);
		millionths = uint64_t(scaled >> shift);
		millionths += rest > half || (rest == half && millionths & 1);
	}

	char text[24];
	char *end = text;
	if (bits >> 63) {
		*end++ = '-';
	}
	end = std::to_chars(end, text + sizeof(text), millionths / MILLION).ptr;
	uint64_t fraction = millionths % MILLION;
	if (fraction) {
		*end++ = '.';
		for (uint64_t place = MILLION / 10; fraction; place /= 10) {
			*end++ = char('0' + fraction / place);
			fraction %= place;
		}
	}
	append(text, int(end - text));
}
