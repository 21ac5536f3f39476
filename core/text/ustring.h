// Text. `String` is a copy-on-write array of 16-bit characters, `CharString` its 8-bit companion that carries text out to
// C interfaces. Both end in a zero that their length does not count; empty ones have no buffer.
//
// One 16-bit unit is one character: there are no surrogate pairs, and what lies above U+FFFF can't be held. Positions and
// lengths count characters; a search that finds nothing gives -1. An 8-bit literal is widened byte for byte and must be
// ASCII; everything else comes in through `String::utf8`.
//
// Values that share a buffer may live on different threads; one value is not safe for two threads at once.
#pragma once

#include "core/containers/cowdata.h"
#include "core/containers/vector.h"

class Array;
class Variant;

class CharString {
	CowData<char> cowdata;

public:
	CharString() = default;
	CharString(const char *p_text) { copy_from(p_text); }
	CharString &operator=(const char *p_text) {
		copy_from(p_text);
		return *this;
	}

	int size() const { return cowdata.size(); }
	Error resize(int p_size) { return cowdata.resize(p_size); }
	char *ptrw() { return cowdata.ptrw(); }
	const char *ptr() const { return cowdata.ptr(); }
	const char &operator[](int p_index) const { return cowdata.get(p_index); }

	int length() const { return size() ? size() - 1 : 0; }
	bool empty() const { return length() == 0; }
	// Never null.
	const char *get_data() const { return size() ? cowdata.ptr() : ""; }

	void copy_from(const char *p_text);
	CharString &operator+=(char p_char);
	bool operator==(const CharString &p_other) const;
	bool operator<(const CharString &p_other) const;
};

class String {
	CowData<CharType> cowdata;

	void _copy_units(const CharType *p_units, int p_count);
	void _append_units(const CharType *p_units, int p_count);
	void _append_unit(CharType p_unit);
	template <typename F>
	String _replace(int p_what_length, const String &p_with, F p_find) const;

public:
	// A run of characters that need not end in a zero; a negative length reads up to the first zero.
	struct CharRange {
		const CharType *units;
		int length;
	};

	String() = default;
	String(const char *p_text) { copy_from(p_text); }
	String(const CharType *p_text, int p_limit = -1);
	String(const CharRange &p_range);
	String &operator=(const char *p_text);
	String &operator=(const CharType *p_text);

	void copy_from(const char *p_text);
	static String chr(CharType p_char);

	// The buffer: `size` counts the final zero; whoever resizes writes that zero.
	int size() const { return cowdata.size(); }
	Error resize(int p_size) { return cowdata.resize(p_size); }
	const CharType *ptr() const { return cowdata.ptr(); }
	CharType *ptrw() { return cowdata.ptrw(); }
	void set(int p_index, CharType p_char) { cowdata.set(p_index, p_char); }

	int length() const {
		const int count = size();
		return count ? count - 1 : 0;
	}
	bool empty() const { return size() < 2; }
	// Never null.
	const CharType *c_str() const { return size() ? cowdata.ptr() : u""; }
	CharType operator[](int p_index) const { return p_index == size() ? CharType(0) : cowdata.get(p_index); }
	CharType ord_at(int p_idx) const;

	bool operator==(const String &p_other) const;
	bool operator==(const char *p_text) const;
	bool operator==(const CharType *p_text) const;
	bool operator<(const String &p_other) const;
	bool operator<=(const String &p_other) const;
	bool operator>(const String &p_other) const { return p_other < *this; }
	bool operator>=(const String &p_other) const { return p_other <= *this; }
	// -1, 0 or 1.
	int8_t casecmp_to(const String &p_other) const;
	int8_t nocasecmp_to(const String &p_other) const;
	int8_t naturalnocasecmp_to(const String &p_other) const;

	String &operator+=(const String &p_other);
	String &operator+=(const char *p_text);
	String &operator+=(const CharType *p_text);
	String &operator+=(CharType p_char) {
		if (CharType *end = cowdata.extend(1)) {
			end[-1] = p_char;
			end[0] = 0;
		} else {
			_append_unit(p_char);
		}
		return *this;
	}
	String operator+(const String &p_other) const;

	static uint32_t hash(const char *p_text);
	static uint32_t hash(const char *p_bytes, int p_count);
	static uint32_t hash(const CharType *p_text);
	static uint32_t hash(const CharType *p_units, int p_count);
	uint32_t hash() const;
	uint64_t hash64() const;

	// Unicode and 8-bit text.
	static String utf8(const char *p_utf8, int p_length = -1);
	// True on failure; what it leaves behind then is of no use.
	bool parse_utf8(const char *p_utf8, int p_length = -1);
	CharString utf8() const;
	CharString ascii(bool p_allow_extended = false) const;

	// Case, by one fixed table and no locale.
	static CharType find_upper(CharType p_char);
	static CharType find_lower(CharType p_char);
	String to_upper() const;
	String to_lower() const;

	// Numbers.
	int to_int() const;
	int64_t to_int64() const;
	static int to_int(const char *p_text, int p_length = -1);
	static int64_t to_int(const CharType *p_text, int p_length = -1);
	int hex_to_int(bool p_with_prefix = true) const;
	int64_t hex_to_int64(bool p_with_prefix = true) const;
	int64_t bin_to_int64(bool p_with_prefix = true) const;
	float to_float() const;
	double to_double() const;
	static double to_double(const CharType *p_text, const CharType **r_end = nullptr);
	static double to_double(const char *p_text, const char **r_end = nullptr);
	static String num(double p_num, int p_decimals = -1);
	static String num_scientific(double p_num);
	static String num_real(double p_num);
	static String num_int64(int64_t p_num, int p_base = 10, bool p_capitalize_hex = false);
	static String num_uint64(uint64_t p_num, int p_base = 10, bool p_capitalize_hex = false);
	static String humanize_size(uint64_t p_size);
	String pad_decimals(int p_digits) const;
	String pad_zeros(int p_digits) const;

	// Escapes, encodings and digests.
	String c_escape() const;
	String c_escape_multiline() const;
	String c_unescape() const;
	String json_escape() const;
	String xml_escape(bool p_escape_quotes = false) const;
	String xml_unescape() const;
	String http_escape() const;
	String http_unescape() const;
	String percent_encode() const;
	String percent_decode() const;
	bool is_quoted() const;
	String unquote() const;
	String property_name_encode() const;
	String strip_escapes() const;
	static String hex_encode_buffer(const uint8_t *p_buffer, int p_length);
	static String md5(const uint8_t *p_digest);
	String md5_text() const;
	String sha1_text() const;
	String sha256_text() const;
	Vector<uint8_t> md5_buffer() const;
	Vector<uint8_t> sha1_buffer() const;
	Vector<uint8_t> sha256_buffer() const;

	// Searching and matching.
	int find(const String &p_what, int p_from = 0) const;
	int find(const char *p_what, int p_from = 0) const;
	int find_char(CharType p_char, int p_from = 0) const;
	int find_any(const Vector<String> &p_keys, int p_from = 0, int *r_key = nullptr) const;
	int findn(const String &p_what, int p_from = 0) const;
	int rfind(const String &p_what, int p_from = -1) const;
	int rfindn(const String &p_what, int p_from = -1) const;
	int find_last(const String &p_what) const;
	int count(const String &p_what, int p_from = 0, int p_to = 0) const;
	int countn(const String &p_what, int p_from = 0, int p_to = 0) const;
	bool begins_with(const String &p_text) const;
	bool begins_with(const char *p_text) const;
	bool ends_with(const String &p_text) const;
	bool match(const String &p_pattern) const;
	bool matchn(const String &p_pattern) const;
	bool is_subsequence_of(const String &p_text) const;
	bool is_subsequence_ofi(const String &p_text) const;
	Vector<String> bigrams() const;
	float similarity(const String &p_text) const;
	bool select_word(int p_cursor, int *r_begin, int *r_end) const;

	// Slicing, splitting and joining.
	String substr(int p_from, int p_length = -1) const;
	String left(int p_position) const;
	// From the position to the end.
	String right(int p_position) const;
	String get_slice(const String &p_delimiter, int p_slice) const;
	String get_slicec(CharType p_delimiter, int p_slice) const;
	int get_slice_count(const String &p_delimiter) const;
	Vector<String> split(const String &p_delimiter, bool p_allow_empty = true, int p_maxsplit = 0) const;
	Vector<String> rsplit(const String &p_delimiter, bool p_allow_empty = true, int p_maxsplit = 0) const;
	Vector<String> split_spaces() const;
	Vector<float> split_floats(const String &p_delimiter, bool p_allow_empty = true) const;
	Vector<float> split_floats_any(const Vector<String> &p_delimiters, bool p_allow_empty = true) const;
	Vector<int> split_ints(const String &p_delimiter, bool p_allow_empty = true) const;
	Vector<int> split_ints_any(const Vector<String> &p_delimiters, bool p_allow_empty = true) const;
	String join(const Vector<String> &p_parts) const;

	// Paths.
	String get_base_dir() const;
	String get_file() const;
	String get_basename() const;
	String get_extension() const;
	String plus_file(const String &p_file) const;
	bool is_abs_path() const;
	bool is_rel_path() const;
	String simplify_path() const;
	String path_to(const String &p_path) const;
	String path_to_file(const String &p_path) const;
	bool is_resource_file() const;

	// Tests of what the text may stand for.
	bool is_valid_identifier() const;
	bool is_valid_integer() const;
	bool is_valid_float() const;
	bool is_valid_hex_number(bool p_with_prefix = false) const;
	bool is_valid_html_color() const;
	bool is_valid_ip_address() const;
	bool is_valid_filename() const;
	bool is_numeric() const;
	// The text without the characters that a node's name can't hold.
	String validate_node_name() const;

	// Editing. All but `erase` return the result and leave the text as it was.
	String replace(const String &p_what, const String &p_with) const;
	String replace(const char *p_what, const char *p_with) const;
	String replacen(const String &p_what, const String &p_with) const;
	String replace_first(const String &p_what, const String &p_with) const;
	String insert(int p_position, const String &p_what) const;
	void erase(int p_position, int p_chars);
	String repeat(int p_count) const;
	String strip_edges(bool p_left = true, bool p_right = true) const;
	String lstrip(const String &p_chars) const;
	String rstrip(const String &p_chars) const;
	String trim_prefix(const String &p_prefix) const;
	String trim_suffix(const String &p_suffix) const;
	String capitalize() const;
	String dedent() const;
	String quote(const String &p_quote = "\"") const;
	String lpad(int p_min_length, const String &p_pad = " ") const;
	String rpad(int p_min_length, const String &p_pad = " ") const;
	String camelcase_to_underscore(bool p_lowercase = true) const;
	String word_wrap(int p_chars_per_line) const;

	// "%s" and its kin, filled from an array. On an error the result is the error's text and `r_error` is true.
	String sprintf(const Array &p_values, bool *r_error) const;
	// "{name}" placeholders, filled from an array or a dictionary.
	String format(const Variant &p_values, const String &p_placeholder = "{_}") const;
};

String operator+(const char *p_text, const String &p_string);
String operator+(CharType p_char, const String &p_string);

// A character that ends a word: punctuation and the like.
bool is_symbol(CharType p_char);

String itos(int64_t p_num);
String uitos(uint64_t p_num);
String rtos(double p_num);
