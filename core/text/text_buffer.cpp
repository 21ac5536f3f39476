/*
 * Moves text that outgrows the inline array into an allocated buffer, and writes real numbers with
 * the fewest digits that still read back as the same value.
 */
#include "core/text/text_buffer.h"

#include <cmath>

void TextBuffer::_grow(int64_t p_length) {
	const int64_t capacity = next_power_of_2(uint32_t(p_length));
	CRASH_IF(capacity >= INT32_MAX || _long.resize(int(capacity)) != OK, "The text is too long.");
	CharType *text = _long.ptrw();
	// Only the first growth copies; later ones find the text in `_long` already, where `resize`
	// carries it over.
	if (_text == _short) {
		memcpy(text, _short, _length * sizeof(CharType));
	}
	_text = text;
	_capacity = int(capacity);
}

template <typename T>
static void append_shortest(TextBuffer &r_text, T p_number) {
	// Beyond these, an exponent is easier to read than the zeros.
	constexpr T SMALLEST = T(1e-5), LARGEST = T(1e15);
	const T magnitude = ABS(p_number);
	const bool is_plain = magnitude == 0 || (magnitude >= SMALLEST && magnitude < LARGEST);
	// Drops the sign that `to_chars` could write for a NaN. Infinities go on to it, in the
	// scientific branch.
	if (std::isnan(p_number)) {
		r_text.append("nan");
		return;
	}
	char text[64];
	const auto format = is_plain ? std::chars_format::fixed : std::chars_format::scientific;
	r_text.append(text, int(std::to_chars(text, text + sizeof(text), p_number, format).ptr - text));
}

void TextBuffer::append_real(double p_number) { append_shortest(*this, p_number); }

void TextBuffer::append_real(float p_number) { append_shortest(*this, p_number); }
