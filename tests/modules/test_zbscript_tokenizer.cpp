/*
 * Checks the script tokenizer in both its forms: the one that reads text and the one that reads a
 * stored byte buffer. Tokens are turned into short words by one helper, and a second helper walks
 * a whole text and joins those words, so that most scanning cases compare two strings. The buffer
 * tests store a text, walk both tokenizers side by side over it, and then damage the bytes to see
 * them refused. Both tokenizers work by cursor: the token under it is read first, and advance()
 * moves on.
 */
#include "core/math/vector2.h"
#include "modules/zbscript/parser/zbscript_tokenizer.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using Tokenizer = ZBScriptTokenizer;

// Describes the token under the cursor without moving it. Tokens that carry something show it: the
// constant 0x1F becomes "int=31", and a line break followed by a tab and two spaces becomes
// "newline3,1", the whole indent and then its tabs. The rest fall back to the token's name.
static std::string describe_token(const Tokenizer &p_tokenizer) {
	const Tokenizer::Token token = p_tokenizer.get_token();
	switch (token) {
		case Tokenizer::TK_IDENTIFIER: return String(p_tokenizer.get_token_identifier()).utf8().get_data();
		case Tokenizer::TK_CONSTANT: {
			const Variant &constant = p_tokenizer.get_token_constant();
			return (Variant::get_type_name(constant.get_type()) + "=" + String(constant)).utf8().get_data();
		}
		case Tokenizer::TK_BUILT_IN_TYPE:
			return std::string("type ") + Variant::get_type_name(p_tokenizer.get_token_type()).utf8().get_data();
		case Tokenizer::TK_BUILT_IN_FUNC:
			return std::string("function ") + ZBScriptFunctions::get_func_name(p_tokenizer.get_token_built_in_func());
		case Tokenizer::TK_NEWLINE:
			return "newline" + std::to_string(p_tokenizer.get_token_line_indent()) + "," +
					std::to_string(p_tokenizer.get_token_line_tab_indent());
		case Tokenizer::TK_ERROR: return std::string("error ") + p_tokenizer.get_token_error().utf8().get_data();
		default: return Tokenizer::get_token_name(token);
	}
}

// Every token up to the end or the first error, with its place.
static std::string scan(const String &p_code, bool p_with_places = false) {
	ZBScriptTokenizerText tokenizer;
	tokenizer.set_code(p_code);
	std::string text;
	while (true) {
		const Tokenizer::Token token = tokenizer.get_token();
		// Without places the end adds no word, so an empty text gives an empty string. With places
		// it is kept, because where the text ends is part of what is checked.
		if (token == Tokenizer::TK_EOF && !p_with_places) {
			return text;
		}
		text += (text.empty() ? "" : " ") + describe_token(tokenizer);
		if (p_with_places) {
			text += "@" + std::to_string(tokenizer.get_token_line()) + ":" + std::to_string(tokenizer.get_token_column());
		}
		// An error is described before the loop stops, so it is the last word of the result and
		// nothing behind it is read.
		if (token == Tokenizer::TK_EOF || token == Tokenizer::TK_ERROR) {
			return text;
		}
		tokenizer.advance();
	}
}

TEST(ZBScriptTokenizer, ScansEveryKindOfToken) {
	// Numbers end where their form ends. In "1e5-3" the minus follows exponent digits and so
	// starts a new token, while in "1e-3" it belongs to the exponent. Only a small x marks
	// hexadecimal: "0X1F" is 0 and then the name X1F, but "0xbe" is 11 * 16 + 14 = 190, its b and
	// e being digits.
	const struct {
		const char *code;
		const char *tokens;
	} cases[] = {
		{ "a<<=b>>c->d!=e&&f||!g", "a '<<=' b '>>' c '->' d '!=' e 'and' f 'or' 'not' g" },
		{ "a<=b>=c^=d~%{}[]();?:$,", "a '<=' b '>=' c '^=' d '~' '%' '{' '}' '[' ']' '(' ')' ';' '?' ':' '$' ','" },
		{ "remote puppet _ and PI if null true", "rpc puppet _ 'and' PI if Nil=Null bool=True" },
		{ "float Float print prints printx", "type float Float function print function prints printx" },
		{ "0x1F 0b101 1_000 1e3 1.5 .5 x.y", "int=31 int=5 int=1000 float=1000 float=1.5 float=0.5 x '.' y" },
		{ "1e-3 1e5-3", "float=0.001 float=100000 '-' int=3" },
		{ "0b12 0X1F 12ab 0xbe", "int=0 int=0 X1F int=12 ab int=190" },
		{ "0x", "error Invalid numeric constant: 0x" },
		{ "1.foo", "error Invalid numeric constant: 1." },
		{ "1.2.3", "error Invalid numeric constant at '.'" },
		{ "0x1.5", "error Invalid hexadecimal constant at '.'" },
		{ "0b1.5", "error Invalid binary constant at '.'" },
		{ "00x1", "error Invalid numeric constant at 'x'" },
		{ "1b1", "error Invalid numeric constant at 'b'" },
		{ "1e1e1", "error Invalid numeric constant at 'e'" },
		{ "1e+-2", "error Invalid numeric constant at '-'" },
		{ "'a\\u0041\\n\\'' @\"Node/Child\"", "String=aA\n' NodePath=Node/Child" },
		{ "\"\"\"a\n\"\"b\"\"\" \"\"", "String=a\n\"\"b String=" },
		{ "'a", "error Unterminated String" },
		{ "'\\u12", "error Unterminated String" },
		{ "'a\nb'", "error Unexpected EOL at String." },
		{ "'\\u00G1'", "error Malformed hex constant in string" },
		{ "'\\q'", "error Invalid escape sequence" },
		{ "@a", "error Unexpected '@'" },
		{ "`", "error Unknown character" },
		{ "a \\\n  + b \\ c", "a '+' b error Expected newline after '\\'." },
		{ "a\n\tb\n\n\t  c", "a newline1,1 b newline0,0 newline3,1 c" },
		{ "a\n \tb", "a error Spaces used before tabs on a line" },
	};
	for (const auto &[code, tokens] : cases) {
		EXPECT_EQ(scan(code), tokens) << code;
	}
	// The escape takes exactly four hex digits, so the 1 after it is a character of its own and
	// becomes part of the name. U+FFFF stands for the editor's cursor and splits "a" from "b".
	EXPECT_EQ(scan(u"\u4e2d1 a\uffffb"), "\u4e2d1 a Cursor b");
}

TEST(ZBScriptTokenizer, SaysWhereTokensStand) {
	EXPECT_EQ(scan("", true), "EOF@1:1");
	// Numbers are placed behind their end, strings at their closing quote.
	EXPECT_EQ(scan("a 12 'b'\n\tc", true), "a@1:1 int=12@1:5 String=b@1:8 newline1,1@2:1 c@2:2 EOF@2:3");
	// The column runs on across a line break inside the string while the line number rises. Three
	// quotes, a, the break, b and three quotes make 9, and after the space c stands at 11.
	EXPECT_EQ(scan("\"\"\"a\nb\"\"\" c", true), "String=a\nb@2:9 c@2:11 EOF@2:12");
	EXPECT_EQ(scan("a \\\n  b", true), "a@1:1 b@2:7 EOF@2:8");
}

TEST(ZBScriptTokenizer, KeepsWhatCommentsSayOfWarnings) {
	ZBScriptTokenizerText tokenizer;
	tokenizer.set_code("x = 1 # warning-ignore:Some_Code\n# warning-ignore-all: Abc\n#  warnings-disable \ny\t= 2\n# warning-ignore:late");
	// Comments yield no tokens of their own; what they say is gathered while the tokenizer passes
	// them, so the text has to be walked to its end before the lists are read.
	while (tokenizer.get_token() != Tokenizer::TK_EOF) {
		tokenizer.advance();
	}
	// Of the two warning-ignore comments just the first counts. The last one is ended by the text
	// itself and not by a line break, and it leaves neither a skip nor an entry in line_texts.
	ASSERT_EQ(tokenizer.get_warning_skips().size(), 1);
	EXPECT_EQ(tokenizer.get_warning_skips()[0].first, 1);
	// Codes are kept in lower case, whatever the comment wrote.
	EXPECT_TRUE(tokenizer.get_warning_skips()[0].second == "some_code");
	EXPECT_TRUE(tokenizer.get_warning_global_skips().has("abc"));
	EXPECT_TRUE(tokenizer.is_ignoring_warnings());
	EXPECT_EQ(tokenizer.line_texts.size(), 4);
	// The key is the line number, counted from 1. The tab before the equals sign is dropped from
	// the stored text, the space after it stays.
	EXPECT_TRUE(tokenizer.line_texts[4] == "y= 2");
}

TEST(ZBScriptTokenizer, TellsNamesFromOtherTokens) {
	const Silence silence;
	Reports reports;
	// The two flags are separate questions: "if" may serve as a name, as after a dot, but not as a
	// variable's name. "slave" is neither, and yet its literal can be read without a report.
	const struct {
		const char *code;
		const char *literal;
		bool is_name;
		bool is_variable_name;
	} cases[] = {
		{ "abc", "abc", true, true },
		{ "puppet", "puppet", true, true },
		{ "remote", "remote", true, true },
		{ "slave", "slave", false, false },
		{ "if", "if", true, false },
		{ "float", "float", true, false },
		{ "print", "print", true, false },
		{ "true", "true", true, true },
		{ "null", "null", true, true },
		{ "5", "", false, false },
		{ "and", "", false, false },
	};
	for (const auto &[code, literal, is_name, is_variable_name] : cases) {
		ZBScriptTokenizerText tokenizer;
		tokenizer.set_code(code);
		EXPECT_EQ(tokenizer.is_token_literal(), is_name) << code;
		EXPECT_EQ(tokenizer.is_token_literal(0, true), is_variable_name) << code;
		EXPECT_TRUE(tokenizer.get_token_literal() == literal) << code;
		// Asking for the literal of a token that has none gives an empty string and a report; the
		// two must come together, so a report is expected exactly where the literal is empty.
		EXPECT_EQ(reports.take().empty(), *literal != 0) << code;
	}
	ZBScriptTokenizerText tokenizer;
	tokenizer.set_code("a b c d e");
	// Offsets 0 to 3 can be looked at. Offset 4 is refused with a report, even though the text
	// does hold a fifth name.
	EXPECT_EQ(tokenizer.get_token(3), Tokenizer::TK_IDENTIFIER);
	EXPECT_EQ(tokenizer.get_token(4), Tokenizer::TK_ERROR);
	EXPECT_EQ(reports.take(), "ZBScriptTokenizerText::get_token: Condition \"p_offset >= MAX_LOOKAHEAD\" is true. Returned: TK_ERROR");
	// The cursor is still on "a", which is no newline, so the question about the indent is
	// reported and answered with 0.
	EXPECT_EQ(tokenizer.get_token_line_indent(), 0);
	EXPECT_EQ(reports.take(),
			"ZBScriptTokenizerText::get_token_line_indent: Condition \"tk_rb[ofs].type != TK_NEWLINE\" is true. Returned: 0");
}

TEST(ZBScriptTokenizerBuffer, StoresTokensInTheirFixedForm) {
	// No identifiers and constants, one line entry, one token.
	EXPECT_TRUE(ZBScriptTokenizerBuffer::parse_code_string("") ==
			(Vector<uint8_t>{
					'Z', 'B', 'S', 'C', 13, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 96 }));
	// Equal names and values are stored once; 5 and 5.0 differ. Whatever carries the number 0 takes one byte.
	const Vector<uint8_t> buffer = ZBScriptTokenizerBuffer::parse_code_string("ab 5 ab 5 5.0 cdef");
	// The header is 24 bytes: mark, version, then four counts of four bytes, lowest byte first.
	// Identifiers are counted at 8, constants at 12, lines at 16 and tokens at 20.
	EXPECT_EQ(buffer[8], 2);
	EXPECT_EQ(buffer[12], 2);
	// A name takes a four-byte length and its padded text, 4 + 4 for "ab" and 4 + 8 for "cdef".
	// The tokens ab, 5, ab, 5 and the end take one byte, while 5.0 and cdef, both number 1 in
	// their tables, take four.
	const int identifiers = 8 + 12, constants = 8 + 8, lines = 8, tokens = 1 + 1 + 1 + 1 + 4 + 4 + 1;
	EXPECT_EQ(buffer.size(), 24 + identifiers + constants + lines + tokens);

	const Silence silence;
	// A text with an error in it gives no bytes at all, not the part before the error.
	EXPECT_TRUE(ZBScriptTokenizerBuffer::parse_code_string("var a = 'b").empty());
}

TEST(ZBScriptTokenizerBuffer, GivesBackWhatWasStored) {
	const String code = "extends Node\n\n# text\nfunc f(a: int):\n\treturn a + 2.5 * \"\u4e2d\" + @'b'\nprint(null)\n";
	ZBScriptTokenizerText text;
	text.set_code(code);
	ZBScriptTokenizerBuffer stored;
	ASSERT_EQ(stored.set_code_buffer(ZBScriptTokenizerBuffer::parse_code_string(code)), OK);
	// Both tokenizers must advance together, or the comparison would slip by one token.
	for (; text.get_token() != Tokenizer::TK_EOF; text.advance(), stored.advance()) {
		ASSERT_EQ(stored.get_token_line(), text.get_token_line());
		const std::string expected = describe_token(text);
		// The count of tabs is not kept.
		ASSERT_EQ(describe_token(stored),
				text.get_token() == Tokenizer::TK_NEWLINE ? expected.substr(0, expected.size() - 1) + "0" : expected);
	}
	EXPECT_EQ(stored.get_token(), Tokenizer::TK_EOF);
	// The buffer answers an offset past its last token with the end, where the text tokenizer
	// would refuse an offset of 5.
	EXPECT_EQ(stored.get_token(5), Tokenizer::TK_EOF);
	const Silence silence;
	stored.advance();
	// Advancing at the end does not move the cursor: one step back is still the last line break,
	// not the end mark.
	EXPECT_EQ(stored.get_token(-1), Tokenizer::TK_NEWLINE);
}

TEST(ZBScriptTokenizerBuffer, RefusesDamagedData) {
	const Silence silence;
	const Vector<uint8_t> good = ZBScriptTokenizerBuffer::parse_code_string("ab 5 cd int print\nx");
	// Any cut loses at least the end mark.
	for (int size = 0; size < good.size(); ++size) {
		Vector<uint8_t> cut = good;
		cut.resize(size);
		EXPECT_NE(ZBScriptTokenizerBuffer().set_code_buffer(cut), OK) << size;
	}
	// Each entry changes one byte of the good buffer. Offsets 11, 15, 19 and 23 are the highest
	// bytes of the four counts, so 0x7f there means more than two thousand million entries. Offset
	// 26 is the third byte of the first length and adds 65536 to it. Version 12 is still read, 14
	// is not.
	const struct {
		int offset;
		uint8_t value;
		Error err;
	} changes[] = {
		{ 0, 'X', ERR_INVALID_DATA },
		{ 4, 14, ERR_INVALID_DATA },
		{ 4, 12, OK },
		// More identifiers, constants, lines or tokens than there can be.
		{ 11, 0x7f, ERR_INVALID_DATA },
		{ 15, 0x7f, ERR_INVALID_DATA },
		{ 19, 0x7f, ERR_INVALID_DATA },
		{ 23, 0x7f, ERR_INVALID_DATA },
		// The first identifier's length.
		{ 24, 0, ERR_INVALID_DATA },
		{ 26, 1, ERR_INVALID_DATA },
		// The end mark, turned into a line break.
		{ good.size() - 1, Tokenizer::TK_NEWLINE, ERR_INVALID_DATA },
	};
	for (const auto &[offset, value, err] : changes) {
		Vector<uint8_t> changed = good;
		changed.set(offset, value);
		EXPECT_EQ(ZBScriptTokenizerBuffer().set_code_buffer(changed), err) << offset << " " << int(value);
	}
}
