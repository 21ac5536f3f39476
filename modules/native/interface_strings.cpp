// Text. `findmk` and the splits take their keys as an array; what gives several texts or numbers gives an array of them.
#include "modules/native/adapters.h"
#include "modules/native/interface.h"

// Carries the lists from `bigrams` and the core table's splits over to an Array. The size is set
// once, then each element becomes a Variant at its old index. An empty Vector gives an Array of
// size 0, so a caller can loop over the result without a special case.
template <typename T>
static Array to_array(const Vector<T> &p_values) {
	Array array;
	array.resize(p_values.size());
	for (int i = 0; i < p_values.size(); ++i) {
		array[i] = p_values[i];
	}
	return array;
}

// The way back from `to_array`, for the keys of `findmk` and the `mk` splits. Each element is read
// through the Variant's own conversion to String, so one that isn't text is converted and not
// skipped. Order and count are kept, so an index into the Vector also fits the caller's array.
static Vector<String> to_strings(const Array &p_array) {
	Vector<String> strings;
	strings.resize(p_array.size());
	for (int i = 0; i < p_array.size(); ++i) {
		strings.write[i] = p_array.get(i);
	}
	return strings;
}

// Valid indexes run from 0 to the length itself, one more than the writable access in `fill_life`
// allows. For "abc" the size is 4: index 2 gives c, index 3 the closing zero, and index 4 is
// refused and gives 0 too. The result alone can't tell a refused index from the end.
static CharType get_character(const String &p_text, int p_index) {
	// With the zero at the end.
	const auto size = [&] { return p_text.length() + 1; };
	LEAVE_IF_OUTSIDE(p_index, size(), true, return 0);
	return p_text[p_index];
}

// CharString is what the `ascii` and `utf8` entries of `fill_encodings` hand out. The caller reads
// it by length and data pointer, then ends it with the destroy entry here; the one for String runs
// a different destructor.
static void fill_char_strings(quenra_core_api_1_0 &r_core) {
	r_core.quenra_char_string_length = method<&CharString::length>;
	r_core.quenra_char_string_get_data = method<&CharString::get_data>;
	r_core.quenra_char_string_destroy = destructor<CharString>;
}

// `method` takes the address of a String member as it stands. A lambda makes the call where a name
// is overloaded or a default argument should apply, because the address of an overloaded name is
// ambiguous and a member pointer carries no defaults. The other fillers choose between the two in
// the same way.
static void fill_life(quenra_core_api_1_0 &r_core) {
	r_core.quenra_string_new = constructor([] { return String(); });
	r_core.quenra_string_new_copy = constructor([](const String &p_text) { return p_text; });
	r_core.quenra_string_new_with_wide_string = constructor([](const CharType *p_text, int p_size) { return String(p_text, p_size); });
	r_core.quenra_string_destroy = destructor<String>;
	r_core.quenra_string_chr = from([](CharType p_character) { return String::chr(p_character); });
	// Gives a pointer to write through, so the closing zero is kept out of reach: for "abc"
	// indexes 0 to 2 work and 3 gives null. The return type is spelled out because `nullptr` and a
	// CharType pointer would otherwise deduce two different types and not compile. The pointer
	// leads into the text's own storage, so don't keep it past a change to the text or its end.
	r_core.quenra_string_operator_index = from([](String &p_text, int p_index) -> CharType * {
		FAIL_INDEX_V(p_index, p_text.length(), nullptr);
		return p_text.ptrw() + p_index;
	});
	r_core.quenra_string_operator_index_const = from([](const String &p_text, int p_index) { return get_character(p_text, p_index); });
	r_core.quenra_string_wide_str = method<&String::c_str>;
	r_core.quenra_string_length = method<&String::length>;
	r_core.quenra_string_empty = method<&String::empty>;
	r_core.quenra_string_ord_at = method<&String::ord_at>;
	// `hash` is a member and also a set of static functions over raw characters, so the parameters
	// of each lambda pick the overload.
	r_core.quenra_string_hash = from([](const String &p_text) { return p_text.hash(); });
	r_core.quenra_string_hash64 = method<&String::hash64>;
	r_core.quenra_string_hash_chars = from([](const char *p_text) { return String::hash(p_text); });
	r_core.quenra_string_hash_chars_with_len = from([](const char *p_text, int p_length) { return String::hash(p_text, p_length); });
	r_core.quenra_string_hash_wide_chars = from([](const CharType *p_text) { return String::hash(p_text); });
	r_core.quenra_string_hash_wide_chars_with_len =
			from([](const CharType *p_text, int p_length) { return String::hash(p_text, p_length); });
}

static void fill_comparisons(quenra_core_api_1_0 &r_core) {
	r_core.quenra_string_operator_equal = from([](const String &p_a, const String &p_b) { return p_a == p_b; });
	r_core.quenra_string_operator_less = from([](const String &p_a, const String &p_b) { return p_a < p_b; });
	r_core.quenra_string_casecmp_to = method<&String::casecmp_to>;
	r_core.quenra_string_nocasecmp_to = method<&String::nocasecmp_to>;
	r_core.quenra_string_naturalnocasecmp_to = method<&String::naturalnocasecmp_to>;
	// The parameter type picks between the String and the char array overload; the second spares
	// the caller from making a String first.
	r_core.quenra_string_begins_with = from([](const String &p_text, const String &p_start) { return p_text.begins_with(p_start); });
	r_core.quenra_string_begins_with_char_array =
			from([](const String &p_text, const char *p_start) { return p_text.begins_with(p_start); });
	r_core.quenra_string_ends_with = method<&String::ends_with>;
	r_core.quenra_string_match = method<&String::match>;
	r_core.quenra_string_matchn = method<&String::matchn>;
	r_core.quenra_string_is_subsequence_of = method<&String::is_subsequence_of>;
	r_core.quenra_string_is_subsequence_ofi = method<&String::is_subsequence_ofi>;
	r_core.quenra_string_similarity = method<&String::similarity>;
	r_core.quenra_string_bigrams = from([](const String &p_text) { return to_array(p_text.bigrams()); });
	r_core.quenra_string_is_numeric = method<&String::is_numeric>;
	r_core.quenra_string_is_valid_float = method<&String::is_valid_float>;
	r_core.quenra_string_is_valid_hex_number = method<&String::is_valid_hex_number>;
	r_core.quenra_string_is_valid_html_color = method<&String::is_valid_html_color>;
	r_core.quenra_string_is_valid_identifier = method<&String::is_valid_identifier>;
	r_core.quenra_string_is_valid_integer = method<&String::is_valid_integer>;
	r_core.quenra_string_is_valid_ip_address = method<&String::is_valid_ip_address>;
}

// Takes the whole interface because the two count entries belong to the 1.2 table. A short entry
// leaves the start to the default of the String member, and its `_from` partner passes the
// caller's start on. The `mk` entries convert the keys anew on each call, which a caller that
// repeats a search pays for each time.
static void fill_searches(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_string_find = from([](const String &p_text, const String &p_what) { return p_text.find(p_what); });
	core.quenra_string_find_from = from([](const String &p_text, const String &p_what, int p_from) { return p_text.find(p_what, p_from); });
	core.quenra_string_findmk = from([](const String &p_text, const Array &p_keys) { return p_text.find_any(to_strings(p_keys)); });
	core.quenra_string_findmk_from =
			from([](const String &p_text, const Array &p_keys, int p_from) { return p_text.find_any(to_strings(p_keys), p_from); });
	core.quenra_string_findmk_from_in_place = from([](const String &p_text, const Array &p_keys, int p_from, int *r_key) {
		return p_text.find_any(to_strings(p_keys), p_from, r_key);
	});
	core.quenra_string_findn = from([](const String &p_text, const String &p_what) { return p_text.findn(p_what); });
	core.quenra_string_findn_from = method<&String::findn>;
	core.quenra_string_find_last = method<&String::find_last>;
	core.quenra_string_rfind = from([](const String &p_text, const String &p_what) { return p_text.rfind(p_what); });
	core.quenra_string_rfindn = from([](const String &p_text, const String &p_what) { return p_text.rfindn(p_what); });
	core.quenra_string_rfind_from = method<&String::rfind>;
	core.quenra_string_rfindn_from = method<&String::rfindn>;
	r_interface.core_1_2.quenra_string_count = method<&String::count>;
	r_interface.core_1_2.quenra_string_countn = method<&String::countn>;
}

// Entries with `char` or `wchar` in the name read straight from the caller's characters through
// static functions, so no String has to be made first. The ones without a length need characters
// that end in a zero.
static void fill_numbers(quenra_core_api_1_0 &r_core) {
	// The inner assignment runs first and its value goes to the outer one, so both entries hold
	// the same function and pass true. The 64-bit entries are two functions: the plain one passes
	// false and the `with_prefix` one true. Changing the lambda here changes both 32-bit entries
	// at once.
	r_core.quenra_string_hex_to_int = r_core.quenra_string_hex_to_int_prefixed =
			from([](const String &p_text) { return p_text.hex_to_int(true); });
	r_core.quenra_string_hex_to_int64 = from([](const String &p_text) { return p_text.hex_to_int64(false); });
	r_core.quenra_string_hex_to_int64_with_prefix = from([](const String &p_text) { return p_text.hex_to_int64(true); });
	r_core.quenra_string_to_double = from([](const String &p_text) { return p_text.to_double(); });
	r_core.quenra_string_to_float = method<&String::to_float>;
	r_core.quenra_string_to_int = from([](const String &p_text) { return p_text.to_int(); });
	r_core.quenra_string_to_int64 = method<&String::to_int64>;
	r_core.quenra_string_char_to_double = from([](const char *p_text) { return String::to_double(p_text); });
	r_core.quenra_string_char_to_int = from([](const char *p_text) { return String::to_int(p_text); });
	r_core.quenra_string_char_to_int_with_len = from([](const char *p_text, int p_length) { return String::to_int(p_text, p_length); });
	r_core.quenra_string_wchar_to_int = from([](const CharType *p_text) { return String::to_int(p_text); });
	r_core.quenra_string_wchar_to_int64_with_len =
			from([](const CharType *p_text, int p_length) { return String::to_int(p_text, p_length); });
	r_core.quenra_string_unicode_char_to_double = [](const uint16_t *p_text, const uint16_t **r_end) {
		// The parser gets a place for its end even when the caller passes a null `r_end`. Starting
		// from null means a caller who asked for the end gets a null pointer, not a stray value,
		// if the parser sets none.
		const CharType *end = nullptr;
		const double number = String::to_double(reinterpret_cast<const CharType *>(p_text), &end);
		if (r_end) {
			*r_end = reinterpret_cast<const uint16_t *>(end);
		}
		return number;
	};
	r_core.quenra_string_num = from([](double p_number) { return String::num(p_number); });
	r_core.quenra_string_num_with_decimals = from([](double p_number, int p_decimals) { return String::num(p_number, p_decimals); });
	r_core.quenra_string_num_int64 = from([](int64_t p_number, int p_base) { return String::num_int64(p_number, p_base); });
	// The third argument asks for capital digits, which shows only in bases above 10: 255 in base
	// 16 is "FF" here and "ff" from the entry above.
	r_core.quenra_string_num_int64_capitalized =
			from([](int64_t p_number, int p_base) { return String::num_int64(p_number, p_base, true); });
	r_core.quenra_string_num_real = from([](double p_number) { return String::num_real(p_number); });
	r_core.quenra_string_num_scientific = from([](double p_number) { return String::num_scientific(p_number); });
	r_core.quenra_string_humanize_size = from([](uint64_t p_size) { return String::humanize_size(p_size); });
	r_core.quenra_string_pad_decimals = method<&String::pad_decimals>;
	r_core.quenra_string_pad_zeros = method<&String::pad_zeros>;
}

// In the core splits that take separators, the last argument says whether empty pieces stay:
// entries named `allow_empty` pass true, their partners false. The `mk` entries turn the
// separators into a Vector first and the numbers into an Array afterwards.
static void fill_slices(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_string_substr = method<&String::substr>;
	core.quenra_string_left = method<&String::left>;
	core.quenra_string_right = method<&String::right>;
	core.quenra_string_get_slice_count = method<&String::get_slice_count>;
	core.quenra_string_get_slice = method<&String::get_slice>;
	core.quenra_string_get_slicec = method<&String::get_slicec>;
	// For "a,,b" cut at "," this gives "a" and "b", while the `allow_empty` entry gives "a", ""
	// and "b". Use that one where the position of a piece matters.
	core.quenra_string_split = from([](const String &p_text, const String &p_at) { return to_array(p_text.split(p_at, false)); });
	core.quenra_string_split_allow_empty =
			from([](const String &p_text, const String &p_at) { return to_array(p_text.split(p_at, true)); });
	core.quenra_string_split_floats =
			from([](const String &p_text, const String &p_at) { return to_array(p_text.split_floats(p_at, false)); });
	core.quenra_string_split_floats_allow_empty =
			from([](const String &p_text, const String &p_at) { return to_array(p_text.split_floats(p_at, true)); });
	core.quenra_string_split_floats_mk =
			from([](const String &p_text, const Array &p_at) { return to_array(p_text.split_floats_any(to_strings(p_at), false)); });
	core.quenra_string_split_floats_mk_allow_empty =
			from([](const String &p_text, const Array &p_at) { return to_array(p_text.split_floats_any(to_strings(p_at), true)); });
	core.quenra_string_split_ints = from([](const String &p_text, const String &p_at) { return to_array(p_text.split_ints(p_at, false)); });
	core.quenra_string_split_ints_allow_empty =
			from([](const String &p_text, const String &p_at) { return to_array(p_text.split_ints(p_at, true)); });
	core.quenra_string_split_ints_mk =
			from([](const String &p_text, const Array &p_at) { return to_array(p_text.split_ints_any(to_strings(p_at), false)); });
	core.quenra_string_split_ints_mk_allow_empty =
			from([](const String &p_text, const Array &p_at) { return to_array(p_text.split_ints_any(to_strings(p_at), true)); });
	core.quenra_string_split_spaces = from([](const String &p_text) { return to_array(p_text.split_spaces()); });
	// The result is a PoolStringArray, so `to_array` doesn't fit; the Vector goes into a Variant,
	// which is then read as the pool type. The caller decides about empty pieces here, where the
	// core splits fix that in the entry itself.
	r_interface.core_1_1.quenra_string_rsplit = from([](const String &p_text, const String &p_at, bool p_allow_empty, int p_max) {
		return PoolStringArray(Variant(p_text.rsplit(p_at, p_allow_empty, p_max)));
	});
}

// The lambdas that take a text take it by const reference and return their result, so the caller's
// text stays as it was. The last four entries lie in the 1.1 table, hence the whole interface as
// parameter.
static void fill_edits(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_string_operator_plus = from([](const String &p_a, const String &p_b) { return p_a + p_b; });
	core.quenra_string_insert = method<&String::insert>;
	core.quenra_string_erase = method<&String::erase>;
	core.quenra_string_replace =
			from([](const String &p_text, const String &p_what, const String &p_with) { return p_text.replace(p_what, p_with); });
	core.quenra_string_replacen = method<&String::replacen>;
	core.quenra_string_replace_first = method<&String::replace_first>;
	core.quenra_string_lpad = from([](const String &p_text, int p_length) { return p_text.lpad(p_length); });
	core.quenra_string_lpad_with_custom_character = method<&String::lpad>;
	core.quenra_string_rpad = from([](const String &p_text, int p_length) { return p_text.rpad(p_length); });
	core.quenra_string_rpad_with_custom_character = method<&String::rpad>;
	core.quenra_string_strip_edges = method<&String::strip_edges>;
	core.quenra_string_capitalize = method<&String::capitalize>;
	core.quenra_string_camelcase_to_underscore = from([](const String &p_text) { return p_text.camelcase_to_underscore(false); });
	core.quenra_string_camelcase_to_underscore_lowercased = from([](const String &p_text) { return p_text.camelcase_to_underscore(true); });
	core.quenra_string_to_lower = method<&String::to_lower>;
	core.quenra_string_to_upper = method<&String::to_upper>;
	core.quenra_string_char_lowercase = from([](CharType p_character) { return String::find_lower(p_character); });
	core.quenra_string_char_uppercase = from([](CharType p_character) { return String::find_upper(p_character); });
	core.quenra_string_word_wrap = method<&String::word_wrap>;
	// The values travel as one Variant, so a single entry serves whatever containers `format`
	// accepts. The placeholder is left to the default of `format`; the next entry takes it from
	// the caller.
	core.quenra_string_format = from([](const String &p_text, const Variant &p_values) { return p_text.format(p_values); });
	core.quenra_string_format_with_custom_placeholder = from([](const String &p_text, const Variant &p_values, const char *p_placeholder) {
		return p_text.format(p_values, p_placeholder);
	});
	core.quenra_string_sprintf = method<&String::sprintf>;
	r_interface.core_1_1.quenra_string_dedent = method<&String::dedent>;
	r_interface.core_1_1.quenra_string_trim_prefix = method<&String::trim_prefix>;
	r_interface.core_1_1.quenra_string_trim_suffix = method<&String::trim_suffix>;
	r_interface.core_1_1.quenra_string_rstrip = method<&String::rstrip>;
}

static void fill_encodings(quenra_core_api_1_0 &r_core) {
	r_core.quenra_string_ascii = from([](const String &p_text) { return p_text.ascii(); });
	r_core.quenra_string_ascii_extended = from([](const String &p_text) { return p_text.ascii(true); });
	r_core.quenra_string_utf8 = from([](const String &p_text) { return p_text.utf8(); });
	// Fills a String that already exists and returns what `parse_utf8` reports, whereas
	// `from_utf8_chars` makes a new String and returns that. Without a length, both need bytes
	// that end in a zero.
	r_core.quenra_string_parse_utf8 = from([](String &p_text, const char *p_utf8) { return p_text.parse_utf8(p_utf8); });
	r_core.quenra_string_parse_utf8_with_len = method<&String::parse_utf8>;
	r_core.quenra_string_from_utf8_chars = from([](const char *p_utf8) { return String::utf8(p_utf8); });
	r_core.quenra_string_from_utf8_chars_with_len = from([](const char *p_utf8, int p_length) { return String::utf8(p_utf8, p_length); });
	r_core.quenra_string_hex_encode_buffer =
			from([](const uint8_t *p_bytes, int p_length) { return String::hex_encode_buffer(p_bytes, p_length); });
	// Hashes nothing: it writes out a digest that is already finished. No length is passed, so the
	// caller must supply all 16 bytes of an MD5 digest.
	r_core.quenra_string_md5 = from([](const uint8_t *p_digest) { return String::md5(p_digest); });
	// Gives the raw digest of the text, 16 bytes for MD5 and 32 for SHA-256 below, turned into a
	// PoolByteArray by way of a Variant. The `_text` entries give hex digits, two per byte.
	r_core.quenra_string_md5_buffer = from([](const String &p_text) { return PoolByteArray(Variant(p_text.md5_buffer())); });
	r_core.quenra_string_md5_text = method<&String::md5_text>;
	r_core.quenra_string_sha256_buffer = from([](const String &p_text) { return PoolByteArray(Variant(p_text.sha256_buffer())); });
	r_core.quenra_string_sha256_text = method<&String::sha256_text>;
	r_core.quenra_string_strip_escapes = method<&String::strip_escapes>;
	r_core.quenra_string_c_escape = method<&String::c_escape>;
	r_core.quenra_string_c_escape_multiline = method<&String::c_escape_multiline>;
	r_core.quenra_string_c_unescape = method<&String::c_unescape>;
	r_core.quenra_string_http_escape = method<&String::http_escape>;
	r_core.quenra_string_http_unescape = method<&String::http_unescape>;
	r_core.quenra_string_json_escape = method<&String::json_escape>;
	r_core.quenra_string_xml_escape = from([](const String &p_text) { return p_text.xml_escape(); });
	r_core.quenra_string_xml_escape_with_quotes = from([](const String &p_text) { return p_text.xml_escape(true); });
	r_core.quenra_string_xml_unescape = method<&String::xml_unescape>;
	r_core.quenra_string_percent_decode = method<&String::percent_decode>;
	r_core.quenra_string_percent_encode = method<&String::percent_encode>;
}

// These are String members taken as they are, so an entry has exactly the member's parameters and
// no defaults.
static void fill_file_paths(quenra_core_api_1_0 &r_core) {
	r_core.quenra_string_get_base_dir = method<&String::get_base_dir>;
	r_core.quenra_string_get_file = method<&String::get_file>;
	r_core.quenra_string_get_basename = method<&String::get_basename>;
	r_core.quenra_string_get_extension = method<&String::get_extension>;
	r_core.quenra_string_plus_file = method<&String::plus_file>;
	r_core.quenra_string_is_abs_path = method<&String::is_abs_path>;
	r_core.quenra_string_is_rel_path = method<&String::is_rel_path>;
	r_core.quenra_string_is_resource_file = method<&String::is_resource_file>;
	r_core.quenra_string_path_to = method<&String::path_to>;
	r_core.quenra_string_path_to_file = method<&String::path_to_file>;
	r_core.quenra_string_simplify_path = method<&String::simplify_path>;
}

// A name can be made from a String or a char array, and each lambda's parameter picks the
// constructor. Either way it ends with the name's own destroy entry, while the String from
// `get_name` needs the String one.
static void fill_names(quenra_core_api_1_0 &r_core) {
	r_core.quenra_string_name_new = constructor([](const String &p_text) { return StringName(p_text); });
	r_core.quenra_string_name_new_data = constructor([](const char *p_text) { return StringName(p_text); });
	r_core.quenra_string_name_get_name = from([](const StringName &p_name) { return String(p_name); });
	r_core.quenra_string_name_get_hash = method<&StringName::hash>;
	r_core.quenra_string_name_get_data_unique_pointer = method<&StringName::data_unique_pointer>;
	r_core.quenra_string_name_operator_equal = from([](const StringName &p_a, const StringName &p_b) { return p_a == p_b; });
	r_core.quenra_string_name_operator_less = from([](const StringName &p_a, const StringName &p_b) { return p_a < p_b; });
	r_core.quenra_string_name_destroy = destructor<StringName>;
}

// No two fillers write the same entry, so their order is free. An entry that no filler sets keeps
// the value it had before. New entries for the 1.1 or 1.2 table need a filler that takes the whole
// interface.
void fill_strings(NativeInterface &r_interface) {
	fill_char_strings(r_interface.core);
	fill_life(r_interface.core);
	fill_comparisons(r_interface.core);
	fill_searches(r_interface);
	fill_numbers(r_interface.core);
	fill_slices(r_interface);
	fill_edits(r_interface);
	fill_encodings(r_interface.core);
	fill_file_paths(r_interface.core);
	fill_names(r_interface.core);
}
