/*
 * Turns JSON text into a Variant by recursive descent and a Variant back into text. In the Reader,
 * _get_token leaves the next token and its content in members; _parse_value acts on that current
 * token and calls the array and object parsers, which fetch tokens and call it again for what they
 * contain. The Writer mirrors this: put chooses by type, and the container methods come back to it
 * for each element, all appending to one buffer. Before writing, has_objects looks through the
 * whole value to decide whether dictionaries must be copied first.
 */
#include "core/formats/json.h"

#include "core/containers/local_vector.h"
#include "core/text/characters.h"
#include "core/text/text_buffer.h"
#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

#include <string_view>

namespace {

class Reader {
	enum TokenType {
		TK_BRACE_OPEN,
		TK_BRACE_CLOSE,
		TK_BRACKET_OPEN,
		TK_BRACKET_CLOSE,
		TK_IDENTIFIER,
		TK_STRING,
		TK_NUMBER,
		TK_COLON,
		TK_COMMA,
		TK_EOF,
		TK_MAX,
	};
	// Indexed by TokenType, so both lists must keep the same order.
	static constexpr const char *TOKEN_NAMES[TK_MAX] = { "'{'", "'}'", "'['", "']'", "identifier", "string", "number", "':'", "','",
		"EOF" };

	// A zero stands at the end.
	const CharType *at;
	// Initialised from `at`, and therefore has to stay declared after it.
	const CharType *const _end;
	// The caller's counter. The Reader only adds to it, for newlines between tokens as well as
	// inside strings.
	int &line;
	String &error_text;

	// The last token, and what it holds.
	TokenType token = TK_EOF;
	// Points into the text instead of copying it, so the text must outlive the Reader.
	std::u16string_view identifier;
	String string;
	double number = 0;

	Error _fail(const String &p_error_text) {
		error_text = p_error_text;
		return ERR_PARSE_ERROR;
	}

	Error _take_mark(TokenType p_token) {
		token = p_token;
		++at;
		return OK;
	}
	Error _get_token();
	Error _get_string();
	Error _get_escaped_string(const CharType *p_start);
	Error _parse_value(Variant &r_value);
	Error _parse_array(Variant &r_value);
	Error _parse_object(Variant &r_value);

public:
	Reader(const String &p_text, int &r_line, String &r_error_text) :
			at(p_text.c_str()), _end(at + p_text.length()), line(r_line), error_text(r_error_text) {}

	Error parse(Variant &r_value) {
		// Text made of blanks alone passes this test and fails later with "Expected value, got
		// EOF.".
		if (at == _end) {
			return ERR_PARSE_ERROR;
		}
		const Error err = _get_token();
		return err == OK ? _parse_value(r_value) : err;
	}
};

constexpr const char *UNTERMINATED = "Unterminated String";

Error Reader::_get_token() {
	// Zero is left out of the blanks, or the loop would run past the end of the text.
	while (*at > 0 && *at <= 32) {
		line += *at++ == '\n';
	}
	switch (*at) {
		// The zero is not stepped over, so asking again gives TK_EOF again.
		case 0: token = TK_EOF; return OK;
		case '{': return _take_mark(TK_BRACE_OPEN);
		case '}': return _take_mark(TK_BRACE_CLOSE);
		case '[': return _take_mark(TK_BRACKET_OPEN);
		case ']': return _take_mark(TK_BRACKET_CLOSE);
		case ':': return _take_mark(TK_COLON);
		case ',': return _take_mark(TK_COMMA);
		case '"': return _get_string();
		default: break;
	}
	if (*at == '-' || is_digit(*at)) {
		const CharType *start = at;
		token = TK_NUMBER;
		number = String::to_double(start, &at);
		if (at == start) {
			// A lone minus.
			number = -0.0;
		}
		return OK;
	}
	// Takes any word; _parse_value decides whether it means something, and can then quote it in
	// the error.
	if (is_ascii_letter(*at)) {
		const CharType *start = at;
		while (is_ascii_letter(*at)) {
			++at;
		}
		token = TK_IDENTIFIER;
		identifier = std::u16string_view(start, at - start);
		return OK;
	}
	return _fail("Unexpected character.");
}

// A string without escapes is copied from the text in one piece. The first backslash, or the end
// of the text, hands over to _get_escaped_string together with the start, so that the part already
// passed is kept and its newlines are not counted twice.
Error Reader::_get_string() {
	token = TK_STRING;
	const CharType *start = ++at;
	while (*at != '"') {
		if (*at == '\\' || *at == 0) {
			return _get_escaped_string(start);
		}
		line += *at++ == '\n';
	}
	string = String(String::CharRange{ start, int(at - start) });
	++at;
	return OK;
}

Error Reader::_get_escaped_string(const CharType *p_start) {
	TextBuffer text;
	text.append(p_start, int(at - p_start));
	while (*at != '"') {
		CharType c = *at++;
		const bool is_escape = c == '\\';
		if (is_escape) {
			c = *at++;
		}
		if (c == 0) {
			--at;
			return _fail(UNTERMINATED);
		}
		// Counted while an escape is still untranslated: a backslash followed by n is not a new
		// line in the text.
		line += c == '\n';
		if (is_escape) {
			switch (c) {
				case 'a': c = '\a'; break;
				case 'b': c = '\b'; break;
				case 't': c = '\t'; break;
				case 'n': c = '\n'; break;
				case 'v': c = '\v'; break;
				case 'f': c = '\f'; break;
				case 'r': c = '\r'; break;
				case 'u':
					c = 0;
					// Each digit shifts the earlier ones up by four bits: 0041 goes 0, 0, 4, 0x41,
					// which is 'A'. `at` moves on only after a valid digit, so it cannot pass the
					// final zero. A character outside 16 bits takes two such escapes, which become
					// two units side by side.
					for (int i = 0; i < 4; ++i, ++at) {
						const int digit = get_hex_digit(*at);
						if (digit < 0) {
							return _fail(*at ? "Malformed hex constant in string" : UNTERMINATED);
						}
						c = CharType(c << 4 | digit);
					}
					break;
				// Any other character stands for itself, which covers the quote, the slash and the
				// backslash.
				default: break;
			}
		}
		text.append(c);
	}
	++at;
	string = text.take();
	return OK;
}

// Expects the first token of the value to be read already, and stops right behind its last one.
// The result is assigned only once the value is complete.
Error Reader::_parse_value(Variant &r_value) {
	switch (token) {
		case TK_BRACE_OPEN: return _parse_object(r_value);
		case TK_BRACKET_OPEN: return _parse_array(r_value);
		case TK_IDENTIFIER:
			if (identifier == u"true" || identifier == u"false") {
				r_value = identifier == u"true";
			} else if (identifier == u"null") {
				r_value = Variant();
			} else {
				return _fail("Expected 'true','false' or 'null', got '" +
						String(String::CharRange{ identifier.data(), int(identifier.size()) }) + "'.");
			}
			return OK;
		case TK_STRING: r_value = string; return OK;
		case TK_NUMBER: r_value = number; return OK;
		default: return _fail(String("Expected value, got ") + TOKEN_NAMES[token] + ".");
	}
}

constexpr const char *TOO_DEEP = "Values are nested too deeply";

Error Reader::_parse_array(Variant &r_value) {
	// Each nested container is one more recursion, so this bounds the stack that a text like
	// "[[[[" can use.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return _fail(TOO_DEEP);
	}
	Vector<Variant> elements;
	bool needs_comma = false;
	while (at < _end) {
		Error err = _get_token();
		if (err != OK) {
			return err;
		}
		if (token == TK_BRACKET_CLOSE) {
			r_value = Array(elements);
			return OK;
		}
		// The flag is set after an element and cleared by a comma. "[1 2]" fails with "Expected
		// ','", while in "[,1]" the comma reaches _parse_value and gives "Expected value, got
		// ','.".
		if (needs_comma) {
			if (token != TK_COMMA) {
				return _fail("Expected ','");
			}
			needs_comma = false;
			continue;
		}
		Variant element;
		err = _parse_value(element);
		if (err != OK) {
			return err;
		}
		elements.push_back(std::move(element));
		needs_comma = true;
	}
	return _fail("Expected ']'");
}

Error Reader::_parse_object(Variant &r_value) {
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return _fail(TOO_DEEP);
	}
	Dictionary entries;
	bool needs_comma = false;
	while (at < _end) {
		Error err = _get_token();
		if (err != OK) {
			return err;
		}
		if (token == TK_BRACE_CLOSE) {
			r_value = entries;
			return OK;
		}
		if (needs_comma) {
			if (token != TK_COMMA) {
				return _fail("Expected '}' or ','");
			}
			needs_comma = false;
			continue;
		}
		if (token != TK_STRING) {
			return _fail("Expected key");
		}
		// Copied now, because a string as the value would overwrite `string`.
		const Variant key = string;
		err = _get_token();
		if (err != OK) {
			return err;
		}
		if (token != TK_COLON) {
			return _fail("Expected ':'");
		}
		// Text that ends right behind the colon is reported as a missing brace, not as a missing
		// value.
		if (at == _end) {
			break;
		}
		err = _get_token();
		if (err != OK) {
			return err;
		}
		Variant value;
		err = _parse_value(value);
		if (err != OK) {
			return err;
		}
		// A repeated key keeps the last value: {"a":1,"a":2} gives 2.
		entries[key] = std::move(value);
		needs_comma = true;
	}
	return _fail("Expected '}'");
}

// Whether writing the value runs code of scripts, which may change any container meanwhile.
bool has_objects(const Variant &p_value);

bool container_has_objects(const Variant &p_value) {
	const ValueDepth depth;
	// What lies deeper is not looked at, so the answer is the one that makes the Writer copy. This
	// also ends the search in a container that holds itself.
	if (depth.is_exceeded()) {
		return true;
	}
	if (p_value.get_type() == Variant::ARRAY) {
		const Array &array = VariantOp::get<Array>(p_value);
		return std::any_of(array.begin(), array.end(), has_objects);
	}
	const Dictionary &dictionary = VariantOp::get<Dictionary>(p_value);
	for (Dictionary::Entry entry; dictionary.next_entry(entry);) {
		if (has_objects(*entry.key) || has_objects(*entry.value)) {
			return true;
		}
	}
	return false;
}

inline bool has_objects(const Variant &p_value) {
	const Variant::Type type = p_value.get_type();
	return type == Variant::OBJECT || ((type == Variant::ARRAY || type == Variant::DICTIONARY) && container_has_objects(p_value));
}

class Writer {
	TextBuffer _text;
	const String &indent;
	const bool sort_keys;
	const bool runs_scripts;

	// Plain characters are collected into runs and appended at once; only a quote, a backslash or
	// a control character interrupts a run. For a"b that means the run a, the escaped quote, then
	// the run b.
	void _put_string(const String &p_text) {
		const CharType *unit = p_text.c_str();
		const CharType *const end = unit + p_text.length();
		_text.append('"');
		while (true) {
			const CharType *run = unit;
			while (unit != end && *unit >= 32 && *unit != '"' && *unit != '\\') {
				++unit;
			}
			_text.append(run, int(unit - run));
			if (unit == end) {
				break;
			}
			const CharType c = *unit++;
			if (c == '\n') {
				_text.append("\\n", 2);
			} else {
				_text.append(String::chr(c).json_escape());
			}
		}
		_text.append('"');
	}
	// Serves keys, and values without a JSON form of their own: the key 1 becomes "1".
	void _put_as_string(const Variant &p_value) {
		if (p_value.get_type() == Variant::STRING) {
			_put_string(VariantOp::get<String>(p_value));
		} else {
			_put_string(p_value);
		}
	}
	// There is no word for infinity, but a number that is too large reads as it.
	template <typename Real>
	void _put_real(Real p_number) {
		// NaN reads back as nil.
		if (std::isnan(p_number)) {
			_text.append("null");
		} else if (std::isinf(p_number)) {
			_text.append(p_number < 0 ? "-1e400" : "1e400");
		} else {
			_text.append_real(p_number);
		}
	}
	// Without an indent everything stands on one line.
	void _end_line() {
		if (!indent.empty()) {
			_text.append('\n');
		}
	}
	void _put_indent(int p_depth) {
		for (int i = 0; i < p_depth && !indent.empty(); ++i) {
			_text.append(indent);
		}
	}
	template <typename Elements, typename Put>
	void _put_elements(const Elements &p_elements, int p_depth, Put p_put);
	void _put_array(const Array &p_array, int p_depth);
	void _put_entry(const Variant &p_key, const Variant &p_value, bool p_is_first, int p_depth);
	void _put_dictionary(const Dictionary &p_dictionary, int p_depth);

public:
	Writer(const String &p_indent, bool p_sort_keys, bool p_runs_scripts) :
			indent(p_indent), sort_keys(p_sort_keys), runs_scripts(p_runs_scripts) {}

	void put(const Variant &p_value, int p_depth);
	String take_text() { return _text.take(); }
};

// With a tab as indent, two numbers at depth 0 give "[\n\t1,\n\t2\n]", and no elements give
// "[\n\n]". The closing bracket stands one level further out than the elements.
template <typename Elements, typename Put>
void Writer::_put_elements(const Elements &p_elements, int p_depth, Put p_put) {
	_text.append('[');
	_end_line();
	bool is_first = true;
	for (const auto &element : p_elements) {
		if (!is_first) {
			_text.append(',');
			_end_line();
		}
		is_first = false;
		_put_indent(p_depth + 1);
		p_put(element);
	}
	_end_line();
	_put_indent(p_depth);
	_text.append(']');
}

void Writer::_put_array(const Array &p_array, int p_depth) {
	// Holds the elements apart from the array, so a script that runs for one of them can change
	// the array without disturbing the loop.
	const Vector<Variant> elements = p_array.get_elements();
	_put_elements(elements, p_depth, [&](const Variant &p_element) { put(p_element, p_depth + 1); });
}

void Writer::_put_entry(const Variant &p_key, const Variant &p_value, bool p_is_first, int p_depth) {
	if (!p_is_first) {
		_text.append(',');
		_end_line();
	}
	_put_indent(p_depth);
	_put_as_string(p_key);
	_text.append(':');
	if (!indent.empty()) {
		_text.append(' ');
	}
	put(p_value, p_depth);
}

void Writer::_put_dictionary(const Dictionary &p_dictionary, int p_depth) {
	struct KeyOrder {
		bool operator()(const Dictionary::Entry &p_a, const Dictionary::Entry &p_b) const { return *p_a.key < *p_b.key; }
	};
	// The entries are pointers into the dictionary, which must therefore not change until the loop
	// below is done; put passes a copy when scripts may run.
	LocalVector<Dictionary::Entry> entries;
	entries.reserve(p_dictionary.size());
	for (Dictionary::Entry entry; p_dictionary.next_entry(entry);) {
		entries.push_back(entry);
	}
	if (sort_keys) {
		// Compares the keys as values, before they become text: 2 comes before 10, though "10"
		// would come before "2".
		entries.sort_custom<KeyOrder>();
	}
	bool is_first = true;
	_text.append('{');
	_end_line();
	for (const Dictionary::Entry &entry : entries) {
		_put_entry(*entry.key, *entry.value, std::exchange(is_first, false), p_depth + 1);
	}
	_end_line();
	_put_indent(p_depth);
	_text.append('}');
}

void Writer::put(const Variant &p_value, int p_depth) {
	switch (p_value.get_type()) {
		case Variant::NIL: _text.append("null"); return;
		case Variant::BOOL: _text.append(p_value ? "true" : "false"); return;
		case Variant::INT: _text.append_int(VariantOp::get<int64_t>(p_value)); return;
		case Variant::REAL: _put_real(VariantOp::get<double>(p_value)); return;
		case Variant::DICTIONARY:
		case Variant::ARRAY:
		case Variant::POOL_BYTE_ARRAY:
		case Variant::POOL_INT_ARRAY:
		case Variant::POOL_REAL_ARRAY:
		case Variant::POOL_STRING_ARRAY:
		case Variant::POOL_COLOR_ARRAY: break;
		default: _put_as_string(p_value); return;
	}
	// Only containers get this far, so plain values do not count as a level. One that is too deep
	// becomes null, which keeps the text well formed and ends the walk through a container that
	// holds itself.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		_text.append("null");
	} else if (p_value.get_type() == Variant::DICTIONARY) {
		const Dictionary &dictionary = VariantOp::get<Dictionary>(p_value);
		if (runs_scripts) {
			// The copy lives until the call returns, as the entries taken from it need.
			// Dictionaries further down are copied when put reaches them.
			_put_dictionary(dictionary.duplicate(), p_depth);
		} else {
			_put_dictionary(dictionary, p_depth);
		}
	} else if (p_value.get_type() == Variant::ARRAY) {
		_put_array(VariantOp::get<Array>(p_value), p_depth);
	} else if (p_value.get_type() == Variant::POOL_REAL_ARRAY) {
		// The numbers go out as real_t. Widened to double first, a 32-bit 0.1 would need the
		// digits 0.10000000149011612.
		_put_elements(PoolRealArray(p_value).read(), p_depth, [this](real_t p_element) { _put_real(p_element); });
	} else {
		_put_array(p_value, p_depth);
	}
}

}

Error JSON::parse(const String &p_text, Variant &r_value, String &r_error_text, int &r_error_line) {
	// Has to be reset here, since the Reader only counts up from what it finds.
	r_error_line = 0;
	return Reader(p_text, r_error_line, r_error_text).parse(r_value);
}

String JSON::print(const Variant &p_value, const String &p_indent, bool p_sort_keys) {
	Writer writer(p_indent, p_sort_keys, has_objects(p_value));
	writer.put(p_value, 0);
	return writer.take_text();
}
