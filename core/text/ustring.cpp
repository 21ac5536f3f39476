/*
 * Builds, compares, hashes and converts 16-bit text and its 8-bit companion. Code that writes text
 * measures its input, sizes a buffer with one element more, and writes the closing zero itself. A
 * replacement is built in a buffer of its own and moved in last, so the source may be part of the
 * text it replaces. UTF-8 is decoded in two passes, the first of which only measures and checks.
 */
#include "core/text/ustring.h"

#include "core/text/print_string.h"

#include <algorithm>
#include <climits>
#include <string>

using UnitTraits = std::char_traits<CharType>;

// The strict limit leaves room in an int for the closing zero: the longest length is INT_MAX - 1,
// its buffer size INT_MAX.
static int checked_length(size_t p_length) {
	CRASH_IF(p_length >= INT_MAX);
	return int(p_length);
}

static int text_length(const char *p_text) { return p_text ? checked_length(strlen(p_text)) : 0; }

// Up to the first zero, and no further than a limit that is not negative.
static int text_length(const CharType *p_text, int p_limit = -1) {
	if (!p_text) {
		return 0;
	}
	if (p_limit < 0) {
		return checked_length(UnitTraits::length(p_text));
	}
	const CharType *zero = UnitTraits::find(p_text, p_limit, 0);
	return zero ? int(zero - p_text) : p_limit;
}

// Bytes are signed: those above 127 become units from 0xFF80 on.
static void widen(const char *p_text, int p_count, CharType *r_units) {
	for (int i = 0; i < p_count; ++i) {
		r_units[i] = CharType((signed char)p_text[i]);
	}
}

void CharString::copy_from(const char *p_text) {
	const int count = text_length(p_text);
	CowData<char> bytes;
	if (count && bytes.resize(count + 1) == OK) {
		memcpy(bytes.ptrw(), p_text, count + 1);
	}
	cowdata = std::move(bytes);
}

CharString &CharString::operator+=(char p_char) {
	const int count = length();
	if (resize(count + 2) == OK) {
		char *bytes = ptrw();
		bytes[count] = p_char;
		bytes[count + 1] = 0;
	}
	return *this;
}

bool CharString::operator==(const CharString &p_other) const {
	return length() == p_other.length() && memcmp(get_data(), p_other.get_data(), length()) == 0;
}

bool CharString::operator<(const CharString &p_other) const {
	const int difference = memcmp(get_data(), p_other.get_data(), MIN(length(), p_other.length()));
	return difference ? difference < 0 : length() < p_other.length();
}

void String::_copy_units(const CharType *p_units, int p_count) {
	// The units may lie in the buffer that this text leaves.
	CowData<CharType> copy;
	if (p_count > 0 && copy.resize(p_count + 1) == OK) {
		CharType *units = copy.ptrw();
		memcpy(units, p_units, size_t(p_count) * sizeof(CharType));
		units[p_count] = 0;
	}
	cowdata = std::move(copy);
}

void String::_append_units(const CharType *p_units, int p_count) {
	if (p_count <= 0) {
		return;
	}
	const int count = length();
	FAIL_IF(p_count > INT_MAX - 1 - count, "The text is too long.");
	// Appending a part of itself: the buffer may move.
	const CharType *old = ptr();
	// Settled before `resize`, which may give up the old buffer: a source at `old + 2` is read
	// from `units + 2` afterwards.
	const bool inside = old && p_units >= old && p_units <= old + count;
	if (resize(count + p_count + 1) != OK) {
		return;
	}
	CharType *units = ptrw();
	memcpy(units + count, inside ? units + (p_units - old) : p_units, size_t(p_count) * sizeof(CharType));
	units[count + p_count] = 0;
}

// Apart, so that the caller can keep its character in a register.
void String::_append_unit(CharType p_unit) { _append_units(&p_unit, 1); }

// A zero within the limit still ends the text, also for a `CharRange`, which comes through here.
String::String(const CharType *p_text, int p_limit) { _copy_units(p_text, text_length(p_text, p_limit)); }

String::String(const CharRange &p_range) : String(p_range.units, p_range.length) {}

String &String::operator=(const char *p_text) {
	copy_from(p_text);
	return *this;
}

String &String::operator=(const CharType *p_text) {
	_copy_units(p_text, text_length(p_text));
	return *this;
}

void String::copy_from(const char *p_text) {
	const int count = text_length(p_text);
	CowData<CharType> copy;
	if (count && copy.resize(count + 1) == OK) {
		widen(p_text, count + 1, copy.ptrw());
	}
	cowdata = std::move(copy);
}

// A zero character gives the empty text, as the length stops at it.
String String::chr(CharType p_char) { return String(&p_char, 1); }

CharType String::ord_at(int p_idx) const {
	FAIL_INDEX_V(p_idx, length(), 0);
	return ptr()[p_idx];
}

// Compares by length instead of stopping at a zero, so texts that differ after an inner zero are
// unequal. Sharing a buffer settles it without reading the units.
bool String::operator==(const String &p_other) const {
	return length() == p_other.length() &&
			(ptr() == p_other.ptr() || memcmp(c_str(), p_other.c_str(), size_t(length()) * sizeof(CharType)) == 0);
}

bool String::operator==(const char *p_text) const {
	const int count = length();
	const CharType *units = c_str();
	for (int i = 0; i < count; ++i) {
		const int byte = p_text ? (signed char)p_text[i] : 0;
		// The test for zero keeps the loop from reading past the end of `p_text`, even if this
		// text holds a zero there. A byte above 127 is negative here and matches no unit, so only
		// ASCII can be equal.
		if (byte == 0 || byte != units[i]) {
			return false;
		}
	}
	return !p_text || p_text[count] == 0;
}

bool String::operator==(const CharType *p_text) const {
	const int count = text_length(p_text);
	return count == length() && UnitTraits::compare(c_str(), p_text, count) == 0;
}

bool String::operator<(const String &p_other) const {
	if (empty() || p_other.empty()) {
		return empty() && !p_other.empty();
	}
	// The closing zero settles prefixes: for "ab" and "abc" the loop ends at 0 against c, and 0 is
	// less.
	const CharType *a = c_str(), *b = p_other.c_str();
	while (*a && *a == *b) {
		++a;
		++b;
	}
	return *a < *b;
}

bool String::operator<=(const String &p_other) const { return *this < p_other || *this == p_other; }

String &String::operator+=(const String &p_other) {
	if (empty()) {
		cowdata.ref(p_other.cowdata);
	} else {
		_append_units(p_other.c_str(), p_other.length());
	}
	return *this;
}

String &String::operator+=(const char *p_text) {
	const int added = text_length(p_text);
	const int count = length();
	FAIL_IF_V(added > INT_MAX - 1 - count, *this, "The text is too long.");
	if (added && resize(count + added + 1) == OK) {
		// Starts on the old closing zero and brings a new one: "ab" plus "cd" is resized to 5 and
		// gets c, d, 0 from index 2.
		widen(p_text, added + 1, ptrw() + count);
	}
	return *this;
}

String &String::operator+=(const CharType *p_text) {
	_append_units(p_text, text_length(p_text));
	return *this;
}

String String::operator+(const String &p_other) const {
	if (empty()) {
		return p_other;
	}
	if (p_other.empty()) {
		return *this;
	}
	const int count = length(), added = p_other.length();
	FAIL_IF_V(added > INT_MAX - 1 - count, *this, "The text is too long.");
	String joined;
	if (joined.resize(count + added + 1) == OK) {
		CharType *units = joined.ptrw();
		memcpy(units, ptr(), size_t(count) * sizeof(CharType));
		memcpy(units + count, p_other.ptr(), size_t(added + 1) * sizeof(CharType));
	}
	return joined;
}

String operator+(const char *p_text, const String &p_string) { return String(p_text) += p_string; }

String operator+(CharType p_char, const String &p_string) { return String::chr(p_char) += p_string; }

static constexpr uint32_t HASH_SEED = 5381;

// Unsigned arithmetic wraps, so the low half of the 64-bit hash is the 32-bit hash of the same
// units. The text "a" gives 5381 * 33 + 97 = 177670, an empty one the seed.
template <typename H, typename C>
static H hash_until_zero(const C *p_text) {
	H hash = HASH_SEED;
	for (; *p_text; ++p_text) {
		hash = hash * 33 + H(*p_text);
	}
	return hash;
}

template <typename C>
static uint32_t hash_counted(const C *p_elements, int p_count) {
	uint32_t hash = HASH_SEED;
	for (int i = 0; i < p_count; ++i) {
		hash = hash * 33 + uint32_t(p_elements[i]);
	}
	return hash;
}

// Bytes are signed, so that the hash of 8-bit text is that of the `String` made from it wherever the two are equal.
uint32_t String::hash(const char *p_text) { return hash_until_zero<uint32_t>(reinterpret_cast<const signed char *>(p_text)); }

uint32_t String::hash(const char *p_bytes, int p_count) { return hash_counted(reinterpret_cast<const signed char *>(p_bytes), p_count); }

uint32_t String::hash(const CharType *p_text) { return hash_until_zero<uint32_t>(p_text); }

uint32_t String::hash(const CharType *p_units, int p_count) { return hash_counted(p_units, p_count); }

uint32_t String::hash() const { return hash_until_zero<uint32_t>(c_str()); }

uint64_t String::hash64() const { return hash_until_zero<uint64_t>(c_str()); }

// Bytes in the sequence that a lead byte opens; 0 for a byte that can't lead.
static int utf8_sequence_length(uint8_t p_lead) {
	if (p_lead < 0x80) {
		return 1;
	}
	// Counts the leading ones: 0xC3 is 11000011, which gives 2. The inversion turns the low 24
	// bits into ones, so `__builtin_clz` never gets 0, for which its result is undefined.
	const int ones = __builtin_clz(~(uint32_t(p_lead) << 24));
	return ones >= 2 && ones <= 6 ? ones : 0;
}

static bool utf8_failed(const char *p_reason) {
	print_line(String("Unicode error: ") + p_reason);
	return true;
}

bool String::parse_utf8(const char *p_utf8, int p_length) {
	if (!p_utf8) {
		return true;
	}
	// The text ends at a zero byte, also inside a given length.
	size_t byte_count = p_length < 0 ? strlen(p_utf8) : strnlen(p_utf8, p_length);
	const uint8_t *bytes = reinterpret_cast<const uint8_t *>(p_utf8);
	if (byte_count >= 3 && bytes[0] == 0xEF && bytes[1] == 0xBB && bytes[2] == 0xBF) {
		bytes += 3;
		byte_count -= 3;
	}
	const uint8_t *end = bytes + byte_count;

	// Counts the characters for the allocation and makes sure that each sequence ends by `end`, so
	// that the second pass can read continuation bytes without a bounds check. A failure here
	// leaves the old text in place.
	size_t chars = 0;
	for (const uint8_t *lead = bytes; lead != end; ++chars) {
		const int length = utf8_sequence_length(*lead);
		if (length == 0) {
			return utf8_failed("invalid skip");
		}
		// 0xC0 and 0xC1 carry at most 7 bits with their continuation byte, which a single byte can
		// hold.
		if (length == 2 && (*lead & 0x1E) == 0) {
			return utf8_failed("overlong rejected");
		}
		if (end - lead < length) {
			return utf8_failed("no space left");
		}
		lead += length;
	}
	if (chars == 0) {
		resize(0);
		return false;
	}

	CowData<CharType> decoded;
	if (chars >= INT_MAX || decoded.resize(int(chars) + 1) != OK) {
		return true;
	}
	CharType *unit = decoded.ptrw();
	CharType *const last = unit + chars;
	*last = 0;
	const char *fault = nullptr;
	while (bytes != end && !fault) {
		if (*bytes < 0x80) {
			*unit++ = *bytes++;
			continue;
		}
		const int length = utf8_sequence_length(*bytes);
		// Keeps the payload of the lead byte: for length 2 the mask is 0xFF >> 3 = 0x1F, so 0xC3
		// gives 3.
		uint32_t value = *bytes & (0xFF >> (length + 1));
		for (int i = 1; i < length && !fault; ++i) {
			if ((bytes[i] & 0xC0) != 0x80) {
				fault = "invalid utf8";
			} else if (value == 0 && i == 2 && ((bytes[i] & 0x7F) >> (7 - length)) == 0) {
				fault = "invalid utf8 overlong";
			}
			value = value << 6 | (bytes[i] & 0x3F);
		}
		// Each sequence fills one unit, as counted. A character above U+FFFF doesn't fit and
		// becomes a space.
		if (!fault) {
			*unit++ = value > 0xFFFF ? u' ' : CharType(value);
			bytes += length;
		}
	}
	// After a fault, zeros take the place of the units not reached; otherwise `unit` has arrived
	// at `last` and nothing is filled.
	std::fill(unit, last, CharType(0));
	cowdata = std::move(decoded);
	return fault && utf8_failed(fault);
}

String String::utf8(const char *p_utf8, int p_length) {
	String text;
	return text.parse_utf8(p_utf8, p_length) ? String() : text;
}

CharString String::utf8() const {
	CharString encoded;
	const int count = length();
	const CharType *units = ptr();
	int64_t byte_count = 0;
	for (int i = 0; i < count; ++i) {
		// U+0041 takes 1 byte, U+00E9 takes 2, U+20AC takes 3. The sum is 64-bit because it can
		// exceed an int.
		byte_count += 1 + (units[i] >= 0x80) + (units[i] >= 0x800);
	}
	FAIL_IF_V(byte_count >= INT_MAX, encoded, "The text is too long.");
	if (byte_count == 0 || encoded.resize(int(byte_count) + 1) != OK) {
		return encoded;
	}
	char *byte = encoded.ptrw();
	// As many bytes as units means pure ASCII, so a narrowing copy will do, closing zero included.
	if (byte_count == count) {
		std::copy(units, units + count + 1, byte);
		return encoded;
	}
	for (int i = 0; i < count; ++i) {
		const CharType unit = units[i];
		if (unit < 0x80) {
			*byte++ = char(unit);
		} else {
			// U+00E9 becomes C3 A9, and U+20AC becomes E2 82 AC.
			if (unit < 0x800) {
				*byte++ = char(0xC0 | unit >> 6);
			} else {
				*byte++ = char(0xE0 | unit >> 12);
				*byte++ = char(0x80 | (unit >> 6 & 0x3F));
			}
			*byte++ = char(0x80 | (unit & 0x3F));
		}
	}
	*byte = 0;
	return encoded;
}

CharString String::ascii(bool p_allow_extended) const {
	CharString narrowed;
	if (!empty() && narrowed.resize(size()) == OK) {
		// Keeps the low byte of each unit: this undoes `widen`, as 0xFFE9 becomes 0xE9 again, but
		// turns U+0141 into 0x41, the letter A. `size` takes the closing zero along.
		std::copy(ptr(), ptr() + size(), narrowed.ptrw());
	}
	return narrowed;
}
