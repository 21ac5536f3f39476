// The text form of values, in which scenes, settings and configuration files are kept for people to read.
//
//	VariantParser::StreamString stream;
//	stream.text = "Vector2( 1, 2 )";
//	Error err = VariantParser::parse(&stream, value, error_text, line);
//
// Files in this form hold tags, "[node name="Hero"]", and assignments, "position = Vector2( 1, 2 )". Tags come in two kinds: a
// structured one has a name and fields of its own, a simple one is nothing but the name of a section.
//
// A text can make objects and load resources. Those that its origin doesn't allow, and those that can't be loaded, are null, after a
// warning: nobody shall lose a file over one value.
//
// Readers count line feeds into the caller's `line`, which they never reset. On an error the text says what was wrong, and the
// stream stays where it was found. Nothing is shared between streams: each may be read on a thread of its own.
//
// Sources: variant_tokens.cpp (streams and tokens), variant_parser.cpp (values, tags and assignments), variant_writer.cpp.
#pragma once

#include "core/containers/map.h"
#include "core/variant/variant.h"

class FileAccess;
class Resource;
template <typename T>
class Ref;

class VariantParser {
public:
	// What a text may bring to life.
	enum Origin : uint8_t {
		// Anybody, as with saved games and settings: what `ForeignLoad` leaves.
		FROM_ANYBODY,
		// The project's own files: any object.
		FROM_PROJECT,
		// Formulas: plain values only.
		FROM_FORMULA,
	};

	struct Stream {
		Origin origin = FROM_ANYBODY;
		// A character that had to be read to see the end of a token; taken first by the next read. 0 when there is none.
		CharType saved = 0;

		// 0 at the end, which shows in `is_eof` once a read went past it.
		virtual CharType get_char() = 0;
		// Whether characters are bytes, from which string literals are decoded.
		virtual bool is_utf8() const = 0;
		virtual bool is_eof() const = 0;
		// For messages.
		virtual String get_source() const = 0;
		// The text of what was read: where that were the bytes of UTF-8, it becomes characters. Anything else stays as it is.
		String decode(const String &p_read) const;
		virtual ~Stream() = default;
	};

	// Reads ahead, in blocks: who goes on with the file itself asks here for the position.
	struct StreamFile : public Stream {
		// Open, and closed by whoever opened it.
		FileAccess *file = nullptr;

		CharType get_char() override { return next < end || _read_block() ? *next++ : 0; }
		bool is_utf8() const override { return true; }
		bool is_eof() const override { return past_end; }
		String get_source() const override;
		// Behind the last character that was read.
		uint64_t get_position() const;

	private:
		const uint8_t *next = nullptr;
		const uint8_t *end = nullptr;
		bool past_end = false;
		uint8_t block[4096];

		// False at the end of the file.
		bool _read_block();
	};

	struct StreamString : public Stream {
		String text;
		int pos = 0;

		CharType get_char() override;
		bool is_utf8() const override { return false; }
		bool is_eof() const override { return pos > text.length(); }
		String get_source() const override { return "<string>"; }
	};

	// Reads a reference to a resource from behind its opening to behind its closing parenthesis.
	using ResourceReadFunc = Error (*)(void *p_userdata, Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text);

	// For files that declare their resources themselves. Without one of these a reference holds the path to load.
	struct ResourceCallbacks {
		void *userdata = nullptr;
		ResourceReadFunc resource_func = nullptr;
		ResourceReadFunc ext_resource_func = nullptr;
		ResourceReadFunc sub_resource_func = nullptr;
	};

	enum TokenType : int {
		TK_BRACE_OPEN,
		TK_BRACE_CLOSE,
		TK_BRACKET_OPEN,
		TK_BRACKET_CLOSE,
		TK_PAREN_OPEN,
		TK_PAREN_CLOSE,
		TK_IDENTIFIER,
		TK_STRING,
		TK_NUMBER,
		TK_COLOR,
		TK_COLON,
		TK_COMMA,
		TK_PERIOD,
		TK_EQUAL,
		TK_EOF,
		TK_ERROR,
		TK_MAX,
	};

	struct Token {
		TokenType type = TK_EOF;
		// Of identifiers, strings, numbers and colours.
		Variant value;
	};

	struct Tag {
		String name;
		Map<String, Variant> fields;
	};

	// How messages call each kind of token.
	static const char *const token_names[TK_MAX];

	static Error get_token(Stream *p_stream, Token &r_token, int &r_line, String &r_error_text);

	// The next value; ERR_FILE_EOF when there is none.
	static Error parse(Stream *p_stream, Variant &r_value, String &r_error_text, int &r_line, ResourceCallbacks *p_callbacks = nullptr);
	// The value that begins with a token already read.
	static Error parse_value(const Token &p_token, Variant &r_value, Stream *p_stream, int &r_line, String &r_error_text,
			ResourceCallbacks *p_callbacks = nullptr);

	static Error parse_tag(Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, ResourceCallbacks *p_callbacks = nullptr,
			bool p_simple_tag = false);
	// The next tag or assignment: `r_key` is empty after a tag. ERR_FILE_EOF when there is none.
	static Error parse_tag_assign_eof(Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, String &r_key, Variant &r_value,
			ResourceCallbacks *p_callbacks = nullptr, bool p_simple_tag = false);

private:
	static Error _parse_tag_body(
			Stream *p_stream, int &r_line, String &r_error_text, Tag &r_tag, ResourceCallbacks *p_callbacks, bool p_simple_tag);
};

class VariantWriter {
public:
	// What stands between the brackets of a simple tag: the name, or a string literal for one that would not come back.
	static String get_section_text(const String &p_name);

	// Receives the text piece by piece.
	using StoreTextFunc = Error (*)(void *p_userdata, const String &p_text);
	// What to write for a resource; empty for its path or its properties.
	using ResourceEncodeFunc = String (*)(void *p_userdata, const Ref<Resource> &p_resource);

	// Always OK. What is nested too deeply becomes "null".
	static Error write(const Variant &p_value, StoreTextFunc p_store, void *p_store_userdata, ResourceEncodeFunc p_encode = nullptr,
			void *p_encode_userdata = nullptr);
	static Error write_to_string(
			const Variant &p_value, String &r_text, ResourceEncodeFunc p_encode = nullptr, void *p_encode_userdata = nullptr);
};
