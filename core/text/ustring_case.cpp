// Upper and lower case, and the orders that look past it.
#include "core/text/case_runs.h"
#include "core/text/characters.h"
#include "core/text/ustring.h"

// For every character the distance to its other case, in pages of 256 characters of which most are the empty page 0.
struct CaseMap {
	static constexpr int PAGE_COUNT = 12;

	uint8_t page_of[256] = {};
	CharType distance[PAGE_COUNT][256] = {};
	int used_pages = 1;

	constexpr void add(CharType p_from, CharType p_to) {
		uint8_t &page = page_of[p_from >> 8];
		if (page == 0) {
			page = uint8_t(used_pages++);
		}
		distance[page][p_from & 0xFF] = CharType(p_to - p_from);
	}
	ALWAYS_INLINE CharType map(CharType p_char) const { return p_char + distance[page_of[p_char >> 8]][p_char & 0xFF]; }
};

static constexpr CaseMap make_case_map(bool p_upper) {
	CaseMap map;
	for (const CaseRun &run : CASE_RUNS) {
		for (int lower = run.first, upper = run.upper; lower <= run.last; lower += run.step, upper += run.step) {
			if (p_upper) {
				map.add(CharType(lower), CharType(upper));
			} else if (lower != 0x0131) {
				// The dotless i shares its capital with the plain one, which gets it back.
				map.add(CharType(upper), CharType(lower));
			}
		}
	}
	return map;
}

static constexpr CaseMap UPPER = make_case_map(true);
static constexpr CaseMap LOWER = make_case_map(false);

CharType String::find_upper(CharType p_char) { return UPPER.map(p_char); }

CharType String::find_lower(CharType p_char) { return LOWER.map(p_char); }

// Stays shared with its source when there is nothing to change.
static String map_case(const String &p_text, const CaseMap &p_map) {
	const int count = p_text.length();
	const CharType *units = p_text.c_str();
	int i = 0;
	while (i < count && p_map.map(units[i]) == units[i]) {
		++i;
	}
	String mapped = p_text;
	if (i < count) {
		CharType *written = mapped.ptrw();
		for (; i < count; ++i) {
			written[i] = p_map.map(written[i]);
		}
	}
	return mapped;
}

String String::to_upper() const { return map_case(*this, UPPER); }

String String::to_lower() const { return map_case(*this, LOWER); }

static int8_t compare(int p_a, int p_b) { return int8_t((p_a > p_b) - (p_a < p_b)); }

int8_t String::casecmp_to(const String &p_other) const {
	if (empty() || p_other.empty()) {
		return compare(!empty(), !p_other.empty());
	}
	const CharType *a = c_str(), *b = p_other.c_str();
	while (*a && *a == *b) {
		++a;
		++b;
	}
	return compare(*a, *b);
}

int8_t String::nocasecmp_to(const String &p_other) const {
	if (empty() || p_other.empty()) {
		return compare(!empty(), !p_other.empty());
	}
	const CharType *a = c_str(), *b = p_other.c_str();
	while (*a && UPPER.map(*a) == UPPER.map(*b)) {
		++a;
		++b;
	}
	return compare(UPPER.map(*a), UPPER.map(*b));
}

// Compares the numbers at both places by value, whatever their length, and moves behind them.
static int8_t compare_numbers(const CharType *&r_a, const CharType *&r_b) {
	const auto skip_zeros = [](const CharType *p_digit) {
		while (*p_digit == '0') {
			++p_digit;
		}
		return p_digit;
	};
	const auto skip_digits = [](const CharType *p_digit) {
		while (is_digit(*p_digit)) {
			++p_digit;
		}
		return p_digit;
	};
	const CharType *a = skip_zeros(r_a), *b = skip_zeros(r_b);
	r_a = skip_digits(a);
	r_b = skip_digits(b);
	if (r_a - a != r_b - b) {
		return r_a - a < r_b - b ? -1 : 1;
	}
	while (a != r_a && *a == *b) {
		++a;
		++b;
	}
	return a == r_a ? 0 : compare(*a, *b);
}

// For lists of files: names that begin with a dot come first, then digits before letters, and digits count as numbers.
int8_t String::naturalnocasecmp_to(const String &p_other) const {
	const CharType *a = c_str(), *b = p_other.c_str();
	while (*a == '.' || *b == '.') {
		if (*a != *b) {
			return *a == '.' ? -1 : 1;
		}
		++a;
		++b;
		if (!*b) {
			return 1;
		}
		if (!*a) {
			return -1;
		}
	}
	while (*a) {
		if (!*b) {
			return 1;
		}
		if (is_digit(*a) && is_digit(*b)) {
			if (const int8_t order = compare_numbers(a, b)) {
				return order;
			}
			continue;
		}
		if (is_digit(*a) || is_digit(*b)) {
			return is_digit(*a) ? -1 : 1;
		}
		if (const int8_t order = compare(UPPER.map(*a), UPPER.map(*b))) {
			return order;
		}
		++a;
		++b;
	}
	return *b ? -1 : 0;
}
