// The compiled form of a script: its tokens, with names and constants pooled. All numbers are 32-bit little-endian.
//
//	header        "ZBSC", version, then the counts of identifiers, constants, line entries and tokens
//	identifiers   length (a multiple of 4), then as many scrambled bytes: UTF-8 text and zeros, at least one
//	constants     as `encode_variant` writes them
//	line entries  index of a line's first token, then the line in the low 24 bits and the column above
//	tokens        one byte when the datum is 0, else four with bit 7 set; the last is TK_EOF
#include "core/containers/hash_map.h"
#include "core/formats/marshalls.h"
#include "modules/zbscript/parser/zbscript_tokenizer.h"

// Turns the token stream of a source text into one byte buffer, and reads such a buffer back into
// a token stream for the parser. Writing pools names and constants first, so that a token is one
// number: its type plus a datum, which may be an index into a pool. Reading goes through the
// sections in the order they were written, since tokens can only be checked once both pools are
// loaded. The getters then look up tokens relative to a shared cursor, which `advance` moves.
static constexpr char MAGIC[] = { 'Z', 'B', 'S', 'C' };
static constexpr int VERSION = 13;
static constexpr int HEADER_SIZE = 24;
// XOR with the same value undoes itself, so writer and reader share this constant.
static constexpr uint8_t IDENTIFIER_SCRAMBLE = 0x5a;

static constexpr uint32_t TOKEN_BITS = 8;
static constexpr uint32_t TOKEN_MASK = (1 << TOKEN_BITS) - 1;
// This bit lies inside the type's 8 bits, so it is free only while token numbers stay below 128.
// Little-endian order puts it in the first byte, where the reader can tell the two forms apart.
static constexpr uint32_t TOKEN_LONG_FORM = 0x80;
static constexpr uint32_t LINE_BITS = 24;
static constexpr uint32_t LINE_MASK = (1 << LINE_BITS) - 1;

// Equal values share one number, counted in the order of their first appearance.
template <typename T, typename M>
static uint32_t pool_value(M &r_numbers, Vector<T> &r_pool, const T &p_value) {
	// The names a, b, a get the numbers 0, 1, 0, and the pool holds a, b.
	if (const int *number = r_numbers.getptr(p_value)) {
		return *number;
	}
	r_numbers[p_value] = r_pool.size();
	r_pool.push_back(p_value);
	return r_pool.size() - 1;
}

// Grows the buffer and returns the start of the new bytes for the caller to fill. The pointer
// holds only until the buffer next grows.
static uint8_t *append_bytes(Vector<uint8_t> &r_buffer, int p_count) {
	const int size = r_buffer.size();
	r_buffer.resize(size + p_count);
	return r_buffer.ptrw() + size;
}

// Scans the whole text into pools and a token list before writing anything, because the header
// needs the final counts. An error token, or a constant that can't be encoded, gives an empty
// result.
Vector<uint8_t> ZBScriptTokenizerBuffer::parse_code_string(const String &p_code) {
	Vector<StringName> identifiers;
	HashMap<StringName, int> identifier_numbers;
	Vector<Variant> constants;
	HashMap<Variant, int, VariantHasher, VariantComparator> constant_numbers;
	Vector<Pair<uint32_t, uint32_t>> lines;
	Vector<uint32_t> tokens;

	ZBScriptTokenizerText source;
	source.set_code(p_code);
	int line = -1;
	// The condition is tested after the body, so TK_EOF is itself stored before the loop ends, as
	// the reader requires.
	for (Token type = TK_EMPTY; type != TK_EOF; source.advance()) {
		// An entry is added only when the line changes. Each pass adds one token, so the entries'
		// token indices rise strictly, which the reader's order check and binary search rely on.
		if (source.get_token_line() != line) {
			line = source.get_token_line();
			lines.push_back({ uint32_t(tokens.size()), uint32_t(line) });
		}
		type = source.get_token();
		uint32_t datum = 0;
		switch (type) {
			case TK_IDENTIFIER: datum = pool_value(identifier_numbers, identifiers, source.get_token_identifier()); break;
			case TK_CONSTANT: datum = pool_value(constant_numbers, constants, source.get_token_constant()); break;
			case TK_BUILT_IN_TYPE: datum = source.get_token_type(); break;
			case TK_BUILT_IN_FUNC: datum = source.get_token_built_in_func(); break;
			case TK_NEWLINE: datum = source.get_token_line_indent(); break;
			case TK_ERROR: FAIL_NOW_V(Vector<uint8_t>());
			default: break;
		}
		// The shift binds tighter than the OR. TK_IDENTIFIER is 1, so the name numbered 3 gives
		// 0x301.
		tokens.push_back(type | datum << TOKEN_BITS);
	}

	Vector<uint8_t> buffer;
	uint8_t *header = append_bytes(buffer, HEADER_SIZE);
	memcpy(header, MAGIC, sizeof(MAGIC));
	encode_uint32(VERSION, header + 4);
	encode_uint32(identifiers.size(), header + 8);
	encode_uint32(constants.size(), header + 12);
	encode_uint32(lines.size(), header + 16);
	encode_uint32(tokens.size(), header + 20);

	for (const StringName &identifier : identifiers) {
		const CharString text = String(identifier).utf8();
		// Rounds up to a multiple of 4 with room for a closing zero: 3 bytes of text take 4, but 4
		// bytes take 8.
		const int length = (text.length() + 4) / 4 * 4;
		uint8_t *record = append_bytes(buffer, 4 + length);
		encode_uint32(length, record);
		for (int i = 0; i < length; ++i) {
			record[4 + i] = uint8_t(i < text.length() ? text[i] : 0) ^ IDENTIFIER_SCRAMBLE;
		}
	}
	for (const Variant &constant : constants) {
		const Error err = encode_variant(constant, buffer);
		FAIL_IF_V(err != OK, Vector<uint8_t>(), "Error when trying to encode Variant.");
	}
	for (const Pair<uint32_t, uint32_t> &entry : lines) {
		uint8_t *record = append_bytes(buffer, 8);
		encode_uint32(entry.first, record);
		encode_uint32(entry.second & LINE_MASK, record + 4);
	}
	for (const uint32_t value : tokens) {
		// Any nonzero datum puts the value above 0xff. So 0x301 is written as 0x381, the bytes 81
		// 03 00 00, while the name numbered 0 is the single byte 01.
		if (value > TOKEN_MASK) {
			encode_uint32(value | TOKEN_LONG_FORM, append_bytes(buffer, 4));
		} else {
			buffer.push_back(uint8_t(value));
		}
	}
	return buffer;
}

// Throughout, `buf` and `total_len` move together, so that `total_len` is the number of bytes
// left, and each section compares its needs with it before reading.
Error ZBScriptTokenizerBuffer::set_code_buffer(const Vector<uint8_t> &p_buffer) {
	const uint8_t *buf = p_buffer.ptr();
	FAIL_IF_V(p_buffer.size() < HEADER_SIZE || memcmp(buf, MAGIC, sizeof(MAGIC)) != 0, ERR_INVALID_DATA);
	const int version = int(decode_uint32(buf + 4));
	FAIL_IF_V(version > 13, ERR_INVALID_DATA, "Bytecode is too recent! Please use a newer engine version.");
	const uint32_t identifier_count = decode_uint32(buf + 8);
	const uint32_t constant_count = decode_uint32(buf + 12);
	// 64 bits keep `line_count * 8` from wrapping: in 32 bits, a count of 0x20000000 would give 0
	// and pass the size check.
	const uint64_t line_count = decode_uint32(buf + 16);
	const uint32_t token_count = decode_uint32(buf + 20);
	// Each identifier takes 8 bytes or more, each constant 4, each token 1: no count may claim more than there is.
	uint32_t total_len = p_buffer.size() - HEADER_SIZE;
	FAIL_IF_V(identifier_count > total_len / 8, ERR_INVALID_DATA);
	FAIL_IF_V(constant_count > total_len / 4, ERR_INVALID_DATA);
	FAIL_IF_V(token_count > total_len || token_count == 0, ERR_INVALID_DATA);
	buf += HEADER_SIZE;

	identifiers.resize(identifier_count);
	Vector<char> text;
	for (uint32_t i = 0; i < identifier_count; ++i) {
		// Too few bytes for a length count as length 0, so one check rejects both. A zero must not
		// get through, as the terminator is written at `len - 1`.
		const uint32_t len = total_len < 4 ? 0 : decode_uint32(buf);
		FAIL_IF_V(len == 0, ERR_INVALID_DATA);
		buf += 4;
		total_len -= 4;
		FAIL_IF_V(len > total_len, ERR_INVALID_DATA);
		text.resize(len);
		char *text_ptr = text.ptrw();
		for (uint32_t j = 0; j < len; ++j) {
			text_ptr[j] = char(buf[j] ^ IDENTIFIER_SCRAMBLE);
		}
		// Ends the text inside its own bytes even if the stored data has no zero.
		text_ptr[len - 1] = 0;
		identifiers.write[i] = String::utf8(text_ptr);
		FAIL_IF_V(identifiers[i].empty(), ERR_INVALID_DATA);
		buf += len;
		total_len -= len;
	}

	constants.resize(constant_count);
	for (Variant *constant = constants.ptrw(), *end = constant + constant_count; constant != end; ++constant) {
		int len = 0;
		// `len` receives the number of bytes the constant took, which is how the next one is
		// found.
		const Error err = decode_variant(*constant, buf, total_len, &len);
		if (err != OK) {
			return err;
		}
		buf += len;
		total_len -= len;
	}

	FAIL_IF_V(line_count * 8 > total_len, ERR_INVALID_DATA);
	for (uint64_t i = 0; i < line_count; ++i, buf += 8) {
		const uint32_t first_token = decode_uint32(buf);
		// Stored lines are sorted by token; inserting them in any other order would take quadratic time.
		FAIL_IF_V(!lines.empty() && first_token < lines.getk(lines.size() - 1), ERR_INVALID_DATA);
		lines.insert(first_token, decode_uint32(buf + 4));
	}
	total_len -= line_count * 8;

	tokens.resize(token_count);
	uint32_t *value = tokens.ptrw();
	for (uint32_t i = 0; i < token_count; ++i, ++value) {
		FAIL_IF_V(total_len < 1, ERR_INVALID_DATA);
		if (*buf & TOKEN_LONG_FORM) {
			FAIL_IF_V(total_len < 4, ERR_INVALID_DATA);
			*value = decode_uint32(buf) & ~TOKEN_LONG_FORM;
			buf += 4;
			total_len -= 4;
		} else {
			*value = *buf++;
			--total_len;
		}
		// The datum is checked against the sizes of the pools filled above, so this loop must stay
		// after them.
		FAIL_IF_V(!_is_valid_token(*value), ERR_INVALID_DATA);
	}
	// Compares the whole value, so the last token must also have a datum of 0. `token_count` is at
	// least 1 here, which keeps the index valid.
	FAIL_IF_V(tokens[token_count - 1] != TK_EOF, ERR_INVALID_DATA);
	token = 0;
	return OK;
}

// Whether a stored token is one that a source text gives, with a datum that can be looked up.
bool ZBScriptTokenizerBuffer::_is_valid_token(uint32_t p_value) const {
	const uint32_t datum = p_value >> TOKEN_BITS;
	switch (p_value & TOKEN_MASK) {
		case TK_IDENTIFIER: return datum < uint32_t(identifiers.size());
		case TK_CONSTANT: return datum < uint32_t(constants.size());
		// NIL is refused as a type, whereas function number 0 is accepted below.
		case TK_BUILT_IN_TYPE: return datum > Variant::NIL && datum < Variant::VARIANT_MAX;
		case TK_BUILT_IN_FUNC: return datum < ZBScriptFunctions::FUNC_MAX;
		case TK_EMPTY:
		case TK_ERROR: return false;
		default: return (p_value & TOKEN_MASK) < TK_MAX;
	}
}

ZBScriptTokenizer::Token ZBScriptTokenizerBuffer::get_token(int p_offset) const {
	const int offset = token + p_offset;
	// Positions before the first token also read as TK_EOF, so looking around the cursor needs no
	// bounds check by the caller.
	return offset < 0 || offset >= tokens.size() ? TK_EOF : Token(tokens[offset] & TOKEN_MASK);
}

// The datum is taken as a name's number whatever the token's type, so check `get_token` first. The
// same holds for the other datum getters.
StringName ZBScriptTokenizerBuffer::get_token_identifier(int p_offset) const {
	const int offset = token + p_offset;
	FAIL_INDEX_V(offset, tokens.size(), StringName());
	const uint32_t identifier = tokens[offset] >> TOKEN_BITS;
	FAIL_INDEX_V(identifier, (uint32_t)identifiers.size(), StringName());
	return identifiers[identifier];
}

const Variant &ZBScriptTokenizerBuffer::get_token_constant(int p_offset) const {
	const int offset = token + p_offset;
	// The result is a reference, so the fallback is a member that lives as long as the tokenizer.
	FAIL_INDEX_V(offset, tokens.size(), nil);
	const uint32_t constant = tokens[offset] >> TOKEN_BITS;
	FAIL_INDEX_V(constant, (uint32_t)constants.size(), nil);
	return constants[constant];
}

ZBScriptFunctions::Function ZBScriptTokenizerBuffer::get_token_built_in_func(int p_offset) const {
	const int offset = token + p_offset;
	FAIL_INDEX_V(offset, tokens.size(), ZBScriptFunctions::FUNC_MAX);
	return ZBScriptFunctions::Function(tokens[offset] >> TOKEN_BITS);
}

Variant::Type ZBScriptTokenizerBuffer::get_token_type(int p_offset) const {
	const int offset = token + p_offset;
	FAIL_INDEX_V(offset, tokens.size(), Variant::NIL);
	return Variant::Type(tokens[offset] >> TOKEN_BITS);
}

int ZBScriptTokenizerBuffer::get_token_line_indent(int p_offset) const {
	const int offset = token + p_offset;
	FAIL_INDEX_V(offset, tokens.size(), 0);
	return int(tokens[offset] >> TOKEN_BITS);
}

// The entry of the line that the token is on; there is at least one.
uint32_t ZBScriptTokenizerBuffer::_get_position(int p_offset) const {
	// Signed and wider than the unsigned keys, so a negative offset compares below them all and
	// ends at the first entry.
	const int64_t offset = token + p_offset;
	int low = 0, high = lines.size();
	// Narrows to the last entry whose key is not above the offset. With keys 0, 4, 9 and offset 5,
	// `low` becomes 1, then `high` becomes 2, and entry 1 is the answer.
	while (high - low > 1) {
		const int middle = (low + high) / 2;
		if (lines.getk(middle) <= offset) {
			low = middle;
		} else {
			high = middle;
		}
	}
	return lines.getv(low);
}

// A buffer without line entries is accepted on loading, and the search needs one, hence the -1.
int ZBScriptTokenizerBuffer::get_token_line(int p_offset) const { return lines.empty() ? -1 : int(_get_position(p_offset) & LINE_MASK); }

int ZBScriptTokenizerBuffer::get_token_column(int p_offset) const { return lines.empty() ? -1 : int(_get_position(p_offset) >> LINE_BITS); }

// Loading refuses TK_ERROR, so a loaded stream has no error text to give.
String ZBScriptTokenizerBuffer::get_token_error(int p_offset) const { FAIL_NOW_V(String()); }

void ZBScriptTokenizerBuffer::advance(int p_amount) {
	// A move that would leave the stream is refused whole and the cursor stays put. Negative
	// amounts step back, as far as token 0.
	FAIL_INDEX(p_amount + token, tokens.size());
	token += p_amount;
}

const Vector<Pair<int, String>> &ZBScriptTokenizerBuffer::get_warning_skips() const {
	// Static because a reference is returned. The compiled form stores no warning comments, so the
	// list stays empty.
	static const Vector<Pair<int, String>> none;
	return none;
}

const Set<String> &ZBScriptTokenizerBuffer::get_warning_global_skips() const {
	static const Set<String> none;
	return none;
}
