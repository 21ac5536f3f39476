/*
 * Wraps PCRE2 for scripts. RegEx::compile() turns a pattern into `code`, which the searching
 * methods read without changing it; each call makes its own match data, so they share nothing that
 * they write. search() copies the offsets out of that data into a RegExMatch, which therefore
 * needs neither the RegEx nor its code later on. search_all() repeats search(), while sub() leaves
 * matching and replacing to the library.
 */
#include "modules/regex/regex.h"

#include "core/object/class_db.h"

// Has to stand before the include, as the header chooses its types and functions by it. units_of()
// relies on the same width when it casts the text of a String.
#define PCRE2_CODE_UNIT_WIDTH 16
#include <pcre2.h>

static void *allocate(PCRE2_SIZE p_size, void *) { return Memory::alloc_static(p_size); }

static void release(void *p_memory, void *) {
	if (p_memory) {
		Memory::free_static(p_memory);
	}
}

// The pointer belongs to the String and is good only while that lives unchanged.
static PCRE2_SPTR units_of(const String &p_text) { return reinterpret_cast<PCRE2_SPTR>(p_text.c_str()); }

// A negative end, or one behind the text, means the whole text: for 10 characters, -1 and 25 both
// give 10, and 4 gives 4.
static PCRE2_SIZE length_until(const String &p_subject, int p_end) {
	return p_end >= 0 && p_end < p_subject.length() ? p_end : p_subject.length();
}

static const pcre2_code *compiled(const void *p_code) { return static_cast<const pcre2_code *>(p_code); }

// Numbers are used as indexes and strings go through `names`; any other type leaves -1 and so
// gives null. As `names` leaves out groups that took no part, looking one up by name gives null,
// while its number gives a range of -1. Callers answer both alike.
const RegExMatch::Range *RegExMatch::_find(const Variant &p_name) const {
	int group = -1;
	if (p_name.is_num()) {
		group = p_name;
	} else if (p_name.get_type() == Variant::STRING) {
		const auto *found = names.find(p_name);
		group = found ? found->value() : -1;
	}
	return group >= 0 && group < data.size() ? &data[group] : nullptr;
}

String RegExMatch::_get_text(const Range &p_range) const {
	// Ranges are half open, so 3 to 7 takes the 4 characters from 3 on. The test keeps -1 away
	// from substr().
	return p_range.start < 0 ? String() : subject.substr(p_range.start, p_range.end - p_range.start);
}

Dictionary RegExMatch::get_names() const {
	Dictionary result;
	for (const auto &[name, group] : names) {
		result[name] = group;
	}
	return result;
}

// Groups that took no part stay in as empty strings, so that an index in the array is the number
// of the group.
Array RegExMatch::get_strings() const {
	Array result;
	for (const Range &range : data) {
		result.push_back(_get_text(range));
	}
	return result;
}

String RegExMatch::get_string(const Variant &p_name) const {
	const Range *range = _find(p_name);
	return range ? _get_text(*range) : String();
}

int RegExMatch::get_start(const Variant &p_name) const {
	const Range *range = _find(p_name);
	return range ? range->start : -1;
}

int RegExMatch::get_end(const Variant &p_name) const {
	const Range *range = _find(p_name);
	return range ? range->end : -1;
}

void RegExMatch::_bind_methods() {
	ClassDB::bind_method({ "get_subject" }, &RegExMatch::get_subject);
	ClassDB::bind_method({ "get_group_count" }, &RegExMatch::get_group_count);
	ClassDB::bind_method({ "get_names" }, &RegExMatch::get_names);
	ClassDB::bind_method({ "get_strings" }, &RegExMatch::get_strings);
	// The default 0 makes a call without a name ask for the whole match.
	ClassDB::bind_method({ "get_string", "name" }, &RegExMatch::get_string, 0);
	ClassDB::bind_method({ "get_start", "name" }, &RegExMatch::get_start, 0);
	ClassDB::bind_method({ "get_end", "name" }, &RegExMatch::get_end, 0);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "subject"), "", "get_subject");
	BIND_PROPERTY(PropertyInfo(Variant::DICTIONARY, "names"), "", "get_names");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "strings"), "", "get_strings");
}

// PCRE2 takes memory through this context, so what it allocates for patterns and matches comes
// from Memory.
RegEx::RegEx() : general_ctx(pcre2_general_context_create(&allocate, &release, nullptr)) {}

RegEx::RegEx(const String &p_pattern) : RegEx() { compile(p_pattern); }

RegEx::~RegEx() {
	clear();
	pcre2_general_context_free(static_cast<pcre2_general_context *>(general_ctx));
}

// May be called repeatedly, as pcre2_code_free() ignores null. Setting null is what makes
// is_valid() false.
void RegEx::clear() {
	pcre2_code_free(static_cast<pcre2_code *>(code));
	code = nullptr;
}

Error RegEx::compile(const String &p_pattern) {
	// Kept even when compiling fails, so get_pattern() then returns the refused pattern while
	// is_valid() is false. The old code is gone by then, too.
	pattern = p_pattern;
	clear();

	int error = 0;
	PCRE2_SIZE offset = 0;
	pcre2_compile_context *context = pcre2_compile_context_create(static_cast<pcre2_general_context *>(general_ctx));
	// PCRE2_DUPNAMES lets several groups share a name, as in "(?<n>a)|(?<n>b)". search() then
	// decides which of them the name stands for.
	code = pcre2_compile(units_of(pattern), pattern.length(), PCRE2_DUPNAMES, &error, &offset, context);
	pcre2_compile_context_free(context);
	if (!code) {
		PCRE2_UCHAR message[256] = {};
		pcre2_get_error_message(error, message, 256);
		// Prints where in the pattern the trouble was met, then the library's message.
		PRINT_ERROR(String::num_uint64(offset) + ": " + String(reinterpret_cast<const CharType *>(message)));
		return FAILED;
	}
	return OK;
}

int RegEx::get_group_count() const {
	FAIL_IF_V(!is_valid(), 0);
	// The count leaves out group 0, which agrees with RegExMatch::get_group_count().
	uint32_t count = 0;
	pcre2_pattern_info(compiled(code), PCRE2_INFO_CAPTURECOUNT, &count);
	return count;
}

// Calls `p_visit` with every name and its group's number. A name may belong to several groups.
template <typename Visit>
void RegEx::_visit_names(Visit p_visit) const {
	uint32_t count = 0, entry_size = 0;
	const CharType *entry = nullptr;
	pcre2_pattern_info(compiled(code), PCRE2_INFO_NAMECOUNT, &count);
	pcre2_pattern_info(compiled(code), PCRE2_INFO_NAMEENTRYSIZE, &entry_size);
	pcre2_pattern_info(compiled(code), PCRE2_INFO_NAMETABLE, &entry);
	// Entries have a fixed size, counted in 16 bit units: the group's number, the name, a final
	// zero and padding. When the longest name is "month", an entry takes 1 + 5 + 1 = 7 units.
	for (uint32_t i = 0; i < count; ++i, entry += entry_size) {
		p_visit(String(entry + 1), int(entry[0]));
	}
}

Array RegEx::get_names() const {
	Array result;
	FAIL_IF_V(!is_valid(), result);
	_visit_names([&result](const String &p_name, int) {
		// A name that belongs to several groups is visited once for each of them but listed once.
		if (!result.has(p_name)) {
			result.push_back(p_name);
		}
	});
	return result;
}

Ref<RegExMatch> RegEx::search(const String &p_subject, int p_offset, int p_end) const {
	FAIL_IF_V(!is_valid(), nullptr);

	// Made from the pattern, so it has room for every group.
	pcre2_match_data *match = pcre2_match_data_create_from_pattern(compiled(code), static_cast<pcre2_general_context *>(general_ctx));
	// A negative offset becomes one behind the end, which never matches.
	const int found =
			pcre2_match(compiled(code), units_of(p_subject), length_until(p_subject, p_end), PCRE2_SIZE(p_offset), 0, match, nullptr);
	// No match and a failed match are both negative, and both end as null without a message.
	if (found < 0) {
		pcre2_match_data_free(match);
		return nullptr;
	}

	Ref<RegExMatch> result;
	result.instance();
	result->subject = p_subject;
	result->data.resize(pcre2_get_ovector_count(match));
	// A group that took no part has the largest offset there is, which is -1 here.
	const PCRE2_SIZE *offsets = pcre2_get_ovector_pointer(match);
	RegExMatch::Range *ranges = result->data.ptrw();
	for (int i = 0; i < result->data.size(); ++i) {
		// Offsets come in pairs: group 1 has its start at index 2 and its end at index 3.
		ranges[i] = { int(offsets[i * 2]), int(offsets[i * 2 + 1]) };
	}
	pcre2_match_data_free(match);

	_visit_names([&result](const String &p_name, int p_group) {
		// The first group that took part gets the name. With "(?<n>a)|(?<n>b)" on "b", group 1
		// starts at -1 and is passed over, so "n" stands for group 2.
		if (result->data[p_group].start >= 0 && !result->names.has(p_name)) {
			result->names[p_name] = p_group;
		}
	});
	return result;
}

Array RegEx::search_all(const String &p_subject, int p_offset, int p_end) const {
	Array result;
	int last_end = -1;
	Ref<RegExMatch> match = search(p_subject, p_offset, p_end);
	// For "\\d+" on "a1b22" the matches end at 2 and 5, and the search from 5 finds nothing. The
	// comparison is needed for empty matches, which the next search would find again at the same
	// place forever.
	while (match.is_valid() && match->get_end(0) != last_end) {
		result.push_back(match);
		last_end = match->get_end(0);
		match = search(p_subject, last_end, p_end);
	}
	return result;
}

String RegEx::sub(const String &p_subject, const String &p_replacement, bool p_all, int p_offset, int p_end) const {
	FAIL_IF_V(!is_valid(), String());

	// With PCRE2_SUBSTITUTE_OVERFLOW_LENGTH a buffer that is too small makes the library store the
	// length it needs in `length`, which the second attempt uses.
	const uint32_t options = PCRE2_SUBSTITUTE_OVERFLOW_LENGTH | (p_all ? PCRE2_SUBSTITUTE_GLOBAL : 0);
	pcre2_match_data *match = pcre2_match_data_create_from_pattern(compiled(code), static_cast<pcre2_general_context *>(general_ctx));
	// The library counts the final zero on the way in, and in what it asks for, but not in what it wrote.
	PCRE2_SIZE length = p_subject.length() + 1;
	Vector<CharType> output;
	int result = PCRE2_ERROR_NOMEMORY;
	// Replacing each "a" of "aaa" by "bb" starts with room for 4, fails and asks for 7; the second
	// attempt fits and sets `length` to 6. Starting with PCRE2_ERROR_NOMEMORY lets the first
	// attempt run, and makes an early break count as a failure.
	for (int attempt = 0; attempt < 2 && result == PCRE2_ERROR_NOMEMORY; ++attempt) {
		if (length >= INT32_MAX || output.resize(int(length)) != OK) {
			break;
		}
		result = pcre2_substitute(compiled(code), units_of(p_subject), length_until(p_subject, p_end), PCRE2_SIZE(p_offset), options, match,
				nullptr, units_of(p_replacement), p_replacement.length(), reinterpret_cast<PCRE2_UCHAR *>(output.ptrw()), &length);
	}
	pcre2_match_data_free(match);
	// Otherwise this is the number of replacements. 0 is no error: the output is then the
	// unchanged text.
	if (result < 0) {
		return String();
	}
	// The library saw the text up to the end alone, so the rest is put back here. For "aab" with
	// the end 1 and "a" replaced by "x", it writes "x", and "ab" follows.
	return String(String::CharRange{ output.ptr(), int(length) }) + p_subject.substr(int(length_until(p_subject, p_end)));
}

void RegEx::_bind_methods() {
	ClassDB::bind_method({ "clear" }, &RegEx::clear);
	ClassDB::bind_method({ "compile", "pattern" }, &RegEx::compile);
	ClassDB::bind_method({ "search", "subject", "offset", "end" }, &RegEx::search, 0, -1);
	ClassDB::bind_method({ "search_all", "subject", "offset", "end" }, &RegEx::search_all, 0, -1);
	ClassDB::bind_method({ "sub", "subject", "replacement", "all", "offset", "end" }, &RegEx::sub, false, 0, -1);
	ClassDB::bind_method({ "is_valid" }, &RegEx::is_valid);
	ClassDB::bind_method({ "get_pattern" }, &RegEx::get_pattern);
	ClassDB::bind_method({ "get_group_count" }, &RegEx::get_group_count);
	ClassDB::bind_method({ "get_names" }, &RegEx::get_names);
}
