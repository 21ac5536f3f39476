/*
 * Exercises the text form of Variants: the writer, the parser for values and the one for tags and
 * assignments. write() turns a value into text, and read() parses a text and writes the result
 * again, or gives line, error number and message, so that tables of plain text describe both
 * directions. read_items() does the same for a whole text of tags and assignments. Further tests
 * pass callbacks for resources and rebuild objects from their properties.
 */
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "core/object/resource.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// Delivers bytes, as a file does.
struct ByteStream : public VariantParser::StreamString {
	explicit ByteStream(const char *p_bytes) {
		for (; *p_bytes; ++p_bytes) {
			// Each byte becomes a character of its own, and is_utf8() tells the parser that they
			// still have to be joined. The cast to uint8_t keeps bytes from 0x80 on from turning
			// negative and becoming other characters.
			text += CharType(uint8_t(*p_bytes));
		}
	}
	bool is_utf8() const override { return true; }
};

static std::string write(const Variant &p_value) {
	String text;
	EXPECT_EQ(VariantWriter::write_to_string(p_value, text), OK);
	return text.utf8().get_data();
}

// The text of what was read, or the error.
static std::string read(VariantParser::Stream &p_stream, VariantParser::ResourceCallbacks *p_callbacks = nullptr) {
	Variant value;
	String error_text;
	// The parser counts on from the number it is given, so the first line is 1 here.
	int line = 1;
	const Error err = VariantParser::parse(&p_stream, value, error_text, line, p_callbacks);
	return err == OK ? write(value) : std::to_string(line) + "(" + std::to_string(err) + ") " + error_text.utf8().get_data();
}
static std::string read(const String &p_text, VariantParser::ResourceCallbacks *p_callbacks = nullptr) {
	VariantParser::StreamString stream;
	stream.text = p_text;
	return read(stream, p_callbacks);
}

TEST(VariantWriter, WritesTextThatReadsBack) {
	Dictionary dictionary;
	dictionary["b"] = Array{ 1, 0.5 };
	dictionary["a"] = Variant();
	dictionary[3] = Dictionary();
	PoolStringArray texts;
	texts.push_back(u"tab\t, bell\a, 'quotes\"?");
	texts.push_back("\v");
	PoolVector2Array points;
	points.push_back(Vector2(1, 0.1f));
	points.push_back(Vector2(1e10f, -INFINITY));
	PoolByteArray bytes;
	bytes.push_back(255);

	// Each text must be read back as the same text. A whole real keeps its .0 to stay apart from
	// an integer, but not inside a constructor. Infinity there is 1e400, which overflows when
	// read, since the name inf is refused as an argument. 16777217 is 2^24 + 1, the first whole
	// number a 32-bit float cannot hold. Plain strings escape quotes and backslashes and leave
	// newlines raw, while a PoolStringArray escapes tab and bell, too. Dictionary keys come out
	// sorted, 3 before "a".
	const struct {
		Variant value;
		const char *text;
	} cases[] = {
		{ Variant(), "null" },
		{ true, "true" },
		{ INT64_MIN, "-9223372036854775808" },
		{ 0.0, "0.0" },
		{ -0.0, "0.0" },
		{ 1, "1" },
		{ 1.0, "1.0" },
		{ 100000.0, "100000.0" },
		{ 1000000.0, "1000000.0" },
		{ 0.1234567, "0.1234567" },
		{ 16777217.0, "16777217.0" },
		{ 1e-6, "1e-06" },
		{ INFINITY, "inf" },
		{ -INFINITY, "-1e400" },
		{ NAN, "nan" },
		{ -NAN, "nan" },
		{ "a \"b\"\n\\\t", "\"a \\\"b\\\"\n\\\\\t\"" },
		{ Vector2(1, 0), "Vector2( 1, 0 )" },
		{ Vector2(INFINITY, -INFINITY), "Vector2( 1e400, -1e400 )" },
		{ Rect2(1, 2, 3, 4), "Rect2( 1, 2, 3, 4 )" },
		{ Vector3(1, 2.5, 3), "Vector3( 1, 2.5, 3 )" },
		{ Transform2D(1, 2, 3, 4, 5, 6), "Transform2D( 1, 2, 3, 4, 5, 6 )" },
		{ Plane(1, 2, 3, 4), "Plane( 1, 2, 3, 4 )" },
		{ Quat(1, 2, 3, 4), "Quat( 1, 2, 3, 4 )" },
		{ AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)), "AABB( 1, 2, 3, 4, 5, 6 )" },
		{ Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), "Basis( 1, 2, 3, 4, 5, 6, 7, 8, 9 )" },
		{ Transform(Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Vector3(1, 2, 3)), "Transform( 1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3 )" },
		{ Color(1, 0.5, 0, 1), "Color( 1, 0.5, 0, 1 )" },
		{ NodePath("../a/b:c"), "NodePath(\"../a/b:c\")" },
		{ Array(), "[  ]" },
		{ Array{ 1, Array{ "a" } }, "[ 1, [ \"a\" ] ]" },
		{ Dictionary(), "{\n}" },
		{ dictionary, "{\n3: {\n},\n\"a\": null,\n\"b\": [ 1, 0.5 ]\n}" },
		{ PoolIntArray(), "PoolIntArray(  )" },
		{ bytes, "PoolByteArray( 255 )" },
		{ texts, "PoolStringArray( \"tab\\t, bell\\a, \\'quotes\\\"\\?\", \"\\v\" )" },
		{ points, "PoolVector2Array( 1, 0.1, 10000000000, -1e400 )" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(write(c.value), c.text);
		EXPECT_EQ(read(String::utf8(c.text)), c.text);
	}
	// These lose what they were: an RID becomes the number 0, as does NaN inside a vector.
	EXPECT_EQ(write(RID()), "0");
	EXPECT_EQ(write(Vector2(NAN, 1)), "Vector2( 0, 1 )");
}

TEST(VariantWriter, EndsInsideContainersThatHoldThemselves) {
	Reports reports;
	Array array;
	array.push_back(array);
	// Two references double the text at each level. The cut-off text must still be readable, so
	// the writer may not nest deeper than the parser accepts.
	array.push_back(array);
	const std::string text = write(array);
	EXPECT_EQ(read(String(text.c_str())), text);
	EXPECT_NE(reports.take(), "");
	array.clear();
}

TEST(VariantParser, ReadsWhatPeopleWrite) {
	const struct {
		const char *text;
		const char *value;
	} cases[] = {
		{ "007", "7" },
		{ "5.", "5.0" },
		{ "1.5e-3 ", "0.0015" },
		{ "1e", "1.0" },
		{ "-", "0" },
		{ "2a", "2" },
		{ "1E5", "1" },
		{ "; comment\n nil", "null" },
		{ "\"\\q\\u0041\\n\\\n\"", "\"qA\n\n\"" },
		{ "\"a\\u0000b\"", "\"a\\u0000b\"" },
		{ "[1,2,]", "[ 1, 2 ]" },
		{ "{\"a\":1,\"a\":[],[1]:{},}", "{\n\"a\": [  ],\n[ 1 ]: {\n}\n}" },
		{ "#ff0000", "Color( 1, 0, 0, 1 )" },
		{ "#ff0000 ", "Color( 1, 0, 0, 1 )" },
		{ "Matrix32(1,2,3,4,5,6)", "Transform2D( 1, 2, 3, 4, 5, 6 )" },
		{ "Rect3(1,2,3,4,5,6)", "AABB( 1, 2, 3, 4, 5, 6 )" },
		{ "ByteArray(256,-1,2.9)", "PoolByteArray( 0, 255, 2 )" },
		{ "IntArray(1)", "PoolIntArray( 1 )" },
		{ "FloatArray()", "PoolRealArray(  )" },
		{ "StringArray(\"a\",)", "PoolStringArray( \"a\" )" },
		{ "Vector2Array(1,2,3)", "PoolVector2Array( 1, 2 )" },
		{ "Vector3Array(1,2,3,4)", "PoolVector3Array( 1, 2, 3 )" },
		{ "ColorArray(1,2,3)", "PoolColorArray(  )" },
		{ "RID(5)", "5" },
		{ "", "1(18) " },
		{ " ;", "1(18) " },
		{ "+1", "1(43) Unexpected character." },
		{ "\n'a'", "2(43) Unexpected character." },
		{ "; comment\n\"\\\n\n", "4(43) Unterminated String" },
		{ "\"\\u00x0\"", "1(43) Malformed hex constant in string" },
		{ "\"\\u00", "1(43) Unterminated String" },
		{ "[,1]", "1(43) Expected value, got ','." },
		{ "[1 2]", "1(43) Expected ','" },
		{ "[1", "1(16) Unexpected End of File while parsing array" },
		{ "{1:", "1(43) Expected value, got EOF." },
		{ "{1:2 3:4}", "1(43) Expected '}' or ','" },
		{ "{1 2}", "1(43) Expected ':'" },
		{ "Vector2(1)", "1(43) Expected 2 arguments for constructor" },
		{ "Vector2(1,)", "1(43) Expected float in constructor" },
		{ "Vector2(inf,1)", "1(43) Expected float in constructor" },
		{ "Vector2 1", "1(43) Expected '(' in constructor" },
		{ "IntArray(1 2)", "1(43) Expected ',' or ')' in constructor" },
		{ "StringArray(1)", "1(43) Expected string" },
		{ "NodePath(1)", "1(43) Expected string as argument for NodePath()" },
		{ "RID(5", "1(43) Expected ')'" },
		{ "Vector4(1)", "1(43) Unexpected identifier: 'Vector4'." },
		{ "ExtResource(1)", "1(43) Expected string as argument for Resource()." },
		{ "InputEvent(TOUCH)", "1(43) Invalid input event type." },
		{ "InputEvent(NONE)", "null" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(read(String(c.text)), c.value) << c.text;
	}

	const Silence silence;
	std::string deep(100000, '[');
	EXPECT_EQ(read(String(deep.c_str())), "1(43) Values are nested too deeply");
	// Overwrites four characters at a time, so the length stays; each group opens a dictionary
	// whose key starts as an array.
	for (int i = 0; i < 100000; i += 4) {
		deep.replace(i, 4, "{[1:");
	}
	EXPECT_NE(read(String(deep.c_str())).find("(43)"), std::string::npos);
}

TEST(VariantParser, DecodesTextOfFiles) {
	// One character comes as three bytes and the other as an escape; joining the bytes must not
	// harm what the escape stands for.
	ByteStream chinese("\"\u4e2d\\u6587\"");
	EXPECT_EQ(read(chinese), "\"\u4e2d\u6587\"");
	Reports reports;
	// E9 alone is not valid UTF-8 and is kept as the character of that number.
	ByteStream latin("\"\xE9\"");
	EXPECT_EQ(read(latin), "\"\u00E9\"");
	ByteStream outside("\u4e2d");
	EXPECT_EQ(read(outside), "1(43) Unexpected character.");
	VariantParser::StreamString text;
	text.text = u"\"\u4e2d\"";
	EXPECT_EQ(read(text), "\"\u4e2d\"");
}

TEST(VariantParser, AsksTheCallerForResources) {
	// Takes everything up to the parenthesis for the name.
	const auto read_name = [](void *p_userdata, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line,
								   String &r_error_text) -> Error {
		// Runs after the opening parenthesis has been read and has to take the closing one, or the
		// array would find it in place of its comma.
		VariantParser::Token token;
		String name = static_cast<const char *>(p_userdata);
		while (token.type != VariantParser::TK_PAREN_CLOSE) {
			const Error err = VariantParser::get_token(p_stream, token, r_line, r_error_text);
			if (err != OK || token.type == VariantParser::TK_EOF) {
				r_error_text = "No such resource";
				return ERR_FILE_MISSING_DEPENDENCIES;
			}
			// The token of the closing parenthesis keeps the value of the one before, so the 7 is
			// added twice and the name becomes "found 77".
			name += String(token.value);
		}
		r_resource.instance();
		r_resource->set_name(name);
		return OK;
	};
	VariantParser::ResourceCallbacks callbacks;
	callbacks.userdata = const_cast<char *>("found ");
	callbacks.ext_resource_func = read_name;

	VariantParser::StreamString stream;
	stream.text = "[ ExtResource( 7 ), 1 ]";
	Variant value;
	String error_text;
	int line = 0;
	ASSERT_EQ(VariantParser::parse(&stream, value, error_text, line, &callbacks), OK);
	const Array array = value;
	ASSERT_EQ(array.size(), 2);
	const Ref<Resource> resource = array[0];
	ASSERT_TRUE(resource.is_valid());
	EXPECT_TRUE(resource->get_name() == "found 77");
	// The callback's own error and text come through unchanged.
	EXPECT_EQ(read(String("ExtResource( 7"), &callbacks), "1(" + std::to_string(ERR_FILE_MISSING_DEPENDENCIES) + ") No such resource");

	// The writer asks, too, and falls back on the path, then on the properties.
	const auto encode = [](void *, const Ref<Resource> &p_resource) {
		return p_resource->get_name() == "known" ? String("ExtResource( 3 )") : String();
	};
	String text;
	resource->set_name("known");
	VariantWriter::write_to_string(resource, text, encode);
	EXPECT_TRUE(text == "ExtResource( 3 )");
	resource->set_path("res://a.resource");
	EXPECT_EQ(write(resource), "Resource( \"res://a.resource\")");
}

TEST(VariantParser, ReadsObjectsWithTheirProperties) {
	// The parser creates objects by class name, so the class has to be registered first.
	ClassDB::register_class<Resource>();
	// The written text may hold more properties than the short one, so just parts are compared.
	// The second round starts from the full text and must repeat it.
	const std::string text = read(String("Object(Resource, \"resource_name\":\"a\", \"resource_local_to_scene\":true)"));
	EXPECT_EQ(text.substr(0, 16), "Object(Resource,");
	EXPECT_NE(text.find("\"resource_name\":\"a\""), std::string::npos);
	EXPECT_EQ(read(String(text.c_str())), text);

	Reports reports;
	EXPECT_EQ(read(String("Object(Nothing, )")), "1(43) Can't instance Object() of type: Nothing");
	EXPECT_EQ(read(String("Object(Resource, 1:2)")), "1(43) Expected property name as string");
	EXPECT_EQ(read(String("Object(Resource, \"a\":1 ")), "1(43) Expected '}' or ','");
	// Differs from the case before by the missing blank: the number now runs up to the end, and
	// that counts as a cut-off text, not as a wrong token.
	EXPECT_EQ(read(String("Object(Resource, \"a\":1")), "1(16) Unexpected End of File while parsing Object()");
}

TEST(VariantParser, ReadsInputEventsOfOldProjects) {
	// The strings are searched for in the written object. The flags cs set control and shift, and
	// a key may be given by name or by number.
	const struct {
		const char *text;
		const char *properties[3];
	} cases[] = {
		{ "InputEvent(KEY, Escape, cs)", { "\"scancode\":16777217", "\"control\":true", "\"shift\":true" } },
		{ "InputEvent(KEY, 65)", { "\"scancode\":65", "\"control\":false", "\"alt\":false" } },
		{ "InputEvent(MBUTTON, 2)", { "Object(InputEventMouseButton", "\"button_index\":2", "" } },
		{ "InputEvent(JBUTTON, 3)", { "Object(InputEventJoypadButton", "\"button_index\":3", "" } },
		{ "InputEvent(JAXIS, 1, -1)", { "Object(InputEventJoypadMotion", "\"axis\":1", "\"axis_value\":-1.0" } },
	};
	for (const auto &c : cases) {
		const std::string written = read(String(c.text));
		for (const char *property : c.properties) {
			EXPECT_NE(written.find(property), std::string::npos) << c.text << " " << property << " " << written;
		}
	}
	EXPECT_EQ(read(String("InputEvent(KEY, 65 65)")), "1(43) Expected ')' or modifier flags.");
	EXPECT_EQ(read(String("InputEvent(JAXIS, 1, 1, 1)")), "1(43) Expected ')' for jaxis");
}

// Everything in the text: "name{field=value}" for a tag, "key=value" for an assignment.
static std::string read_items(const char *p_text, bool p_simple_tags, int *r_line = nullptr) {
	VariantParser::StreamString stream;
	stream.text = p_text;
	std::string items;
	String error_text;
	int line = 0;
	Error err = OK;
	while (err == OK) {
		// New for each round, so that no field, key or value of the item before remains. A key
		// that stays empty means that a tag was read.
		VariantParser::Tag tag;
		String key;
		Variant value;
		err = VariantParser::parse_tag_assign_eof(&stream, line, error_text, tag, key, value, nullptr, p_simple_tags);
		if (err == OK && !key.empty()) {
			items += std::string(key.utf8().get_data()) + "=" + write(value) + "|";
		} else if (err == OK) {
			items += std::string(tag.name.utf8().get_data()) + "{";
			for (const auto &[field, field_value] : tag.fields) {
				items += std::string(field.utf8().get_data()) + "=" + write(field_value) + " ";
			}
			items += "}|";
		}
	}
	if (r_line) {
		*r_line = line;
	}
	// The end of the text is the normal way out and adds nothing; another error adds its message.
	return items + (err == ERR_FILE_EOF ? "" : std::string(error_text.utf8().get_data()));
}

TEST(VariantParser, ReadsTagsAndAssignments) {
	const Silence silence;
	// Fields are listed by name, index before name. A simple tag takes everything up to the ] as
	// its name. Blanks in a key vanish unless it is quoted, and a quoted key replaces what stood
	// before it. A newline drops a word without a value, unless a = follows, but a comment
	// swallows the newline at its end: in a;b=1 the a is kept and joined to the c of the next
	// line.
	const struct {
		const char *text;
		bool simple_tags;
		const char *items;
	} cases[] = {
		{ "[node name=\"Hero\" index=3]\n\nposition = Vector2( 1, 2 )\n; comment\nb=1", false,
				"node{index=3 name=\"Hero\" }|position=Vector2( 1, 2 )|b=1|" },
		{ "[a.b:c d=1]", false, "a.b:c{d=1 }|" },
		{ "[ a = b; ]x=1[b]", true, "a = b;{}|x=1|b{}|" },
		{ "a b/c.d:e[0] = 1", true, "ab/c.d:e[0]=1|" },
		{ "x\"a b = \\\"\"=1", true, "a b = \"=1|" },
		{ "a;b=1\nc=2", true, "ac=2|" },
		{ "a\nb=1\nc\n[d]\n\"e\" ; f\n[g]\nh\n=2", true, "b=1|d{}|g{}|h=2|" },
		{ "half a key", true, "" },
		{ "a=", true, "Expected value, got EOF." },
		{ "[a", true, "Unexpected EOF while parsing simple tag" },
		{ "[a b=1", false, "Unexpected End of File while parsing tag: a" },
		{ "[1]", false, "Expected identifier (tag name)" },
		{ "[a 1]", false, "Expected Identifier" },
		{ "[a b 1]", false, "" },
		{ "\"a", false, "Unterminated String" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(read_items(c.text, c.simple_tags), c.items) << c.text;
	}

	int line;
	// Seven newlines stand before the ?, among them some in a tag, a quoted key and a value, and
	// each has to be counted.
	read_items("; 1\n[a\n]\n\"b\n\"=\"\\\n\" ; 5\n\n?", true, &line);
	EXPECT_EQ(line, 7);
	Reports reports;
	read_items("a=1\n\nb:2\n; c\n[d]", true);
	// Lines count from 0 here, so the third line is 2.
	EXPECT_TRUE(reports.has("Skipped in '<string>:2', as it has no value: b:2"));

	VariantParser::StreamString stream;
	stream.text = "a";
	VariantParser::Tag tag;
	String error_text;
	EXPECT_EQ(VariantParser::parse_tag(&stream, line, error_text, tag), ERR_PARSE_ERROR);
	EXPECT_TRUE(error_text == "Expected '['");
	// The first call has used up the a, so the second finds the end.
	EXPECT_EQ(VariantParser::parse_tag(&stream, line, error_text, tag), ERR_FILE_EOF);
}
