/*
 * Reads the input as tags and assignments from three kinds of stream: characters, UTF-8 bytes and
 * a file. Each value that is found is written, read back and written again, and the two texts must
 * agree. The byte and file streams must also stop at the same line, as they hold the same data.
 */
#include "core/formats/variant_parser.h"

#include "tests/fuzz/input_file.h"

void make_seeds() {
	// Files are read in blocks.
	add_seed(std::string(4090, '\n') + "[a]\nb=\"text\"\nc=12\n");
	add_seed("[node name=\"a\" index=3 a.b:c]\nposition = Vector2( 1, -2.5e3 )\n; comment\n\"a b\"=[1, {2: null}, #ff0000]\n");
	add_seed("a=PoolStringArray( \"a\", \"\\u0001\" )\nb=PoolByteArray( 1, 2 )\nc=NodePath(\"a\")\nd=Color( 1, 1, 1, 1 )");
	add_seed("[ simple tag ]x=Object(Resource,\"resource_name\":\"a\")\ny=InputEvent(NONE)\nz=Transform( 1,0,0,0,1,0,0,0,1,0,0,0 )");
}

// Says that its characters are bytes of UTF-8, as those of a file are, which makes its result
// comparable to that of StreamFile.
struct ByteStream : public VariantParser::StreamString {
	bool is_utf8() const override { return true; }
};

// Returns the line where it ended.
static int read_all(VariantParser::Stream *p_stream, bool p_simple_tags) {
	VariantParser::Tag tag;
	String key;
	Variant value;
	String error_text;
	int line = 0;
	// The end of the input and a syntax error both end the loop, since neither returns OK.
	while (VariantParser::parse_tag_assign_eof(p_stream, line, error_text, tag, key, value, nullptr, p_simple_tags) == OK) {
		// A tag comes without a key and has no value to check.
		if (key.empty()) {
			continue;
		}
		// What was written once reads back the same.
		String text;
		VariantWriter::write_to_string(value, text);
		VariantParser::StreamString written;
		written.text = text;
		int written_line = 0;
		Variant again;
		expect(VariantParser::parse(&written, again, error_text, written_line) == OK);
		String text_again;
		VariantWriter::write_to_string(again, text_again);
		expect(text == text_again);
	}
	return line;
}

void read_input(const uint8_t *p_data, int p_size) {
	VariantParser::StreamString text;
	text.text = widen_input(p_data, p_size);
	read_all(&text, false);
	ByteStream bytes;
	bytes.text = text.text;
	const int line = read_all(&bytes, true);
	InputFile::set(p_data, p_size);
	const FileAccessRef file(FileAccess::open("res://input", FileAccess::READ));
	VariantParser::StreamFile stream;
	// The stream only borrows the pointer; `file` is declared first and so outlives it.
	stream.file = file.ptr();
	// Files may begin with a byte order mark.
	expect(read_all(&stream, true) == line || p_data[0] == 0xef);
}
