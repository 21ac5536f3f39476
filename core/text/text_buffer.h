// Text under construction, one piece after the other. A short one stays inside this object, so that making many short texts
// allocates nothing but the results.
#pragma once

#include "core/text/ustring.h"

#include <charconv>

class TextBuffer {
	static constexpr int SHORT_SIZE = 64;

	CharType _short[SHORT_SIZE];
	// Takes over when the text no longer fits.
	String _long;
	CharType *_text = _short;
	int _length = 0;
	int _capacity = SHORT_SIZE;

	NEVER_INLINE void _grow(int64_t p_length);

	CharType *_extend(int p_count) {
		if (unlikely(_length + int64_t(p_count) > _capacity)) {
			_grow(_length + int64_t(p_count));
		}
		return _text + std::exchange(_length, _length + p_count);
	}

public:
	TextBuffer() = default;
	TextBuffer(const TextBuffer &) = delete;
	TextBuffer &operator=(const TextBuffer &) = delete;

	void append(CharType p_char) { *_extend(1) = p_char; }
	void append(const CharType *p_units, int p_count) { memcpy(_extend(p_count), p_units, p_count * sizeof(CharType)); }
	void append(const String &p_text) { append(p_text.c_str(), p_text.length()); }
	// Must be ASCII.
	void append(const char *p_text, int p_count) { std::copy_n(p_text, p_count, _extend(p_count)); }
	void append(const char *p_text) { append(p_text, int(strlen(p_text))); }
	void append_int(int64_t p_number) {
		char text[24];
		append(text, int(std::to_chars(text, text + sizeof(text), p_number).ptr - text));
	}

	// The shortest digits that read back as the same number. A whole number is written like an integer.
	void append_real(double p_number);
	void append_real(float p_number);

	int length() const { return _length; }
	// Ends in a zero that the length does not count.
	const CharType *c_str() {
		append(CharType(0));
		--_length;
		return _text;
	}
	// Keeps the room.
	void clear() { _length = 0; }

	// The text; this is empty afterwards.
	String take() {
		String text;
		if (_length == 0) {
			return text;
		}
		append(CharType(0));
		if (_text == _short) {
			if (text.resize(_length) == OK) {
				memcpy(text.ptrw(), _short, _length * sizeof(CharType));
			}
		} else {
			_long.resize(_length);
			text = std::move(_long);
			_text = _short;
			_capacity = SHORT_SIZE;
		}
		_length = 0;
		return text;
	}
};
