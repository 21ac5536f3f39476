/*
 * Feeds small documents from memory to the XML parser and compares what it reports with expected
 * text. read_all turns a string into bytes, opens them and calls read until it no longer returns
 * OK, adding describe's text for the current node each time, so a table row can hold a whole
 * document and its nodes. The second test moves one parser about by hand with read, skip_section
 * and seek, and empties the collected reports on the way so that older ones don't reach a later
 * check.
 */
#include "core/formats/xml_parser.h"
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

static Vector<uint8_t> to_bytes(const std::string &p_text) {
	Vector<uint8_t> bytes;
	bytes.resize(int(p_text.size()));
	std::copy(p_text.begin(), p_text.end(), bytes.ptrw());
	return bytes;
}

// The current node: "<a x='1'>", "<a/>", "</a>", "'text'", "(comment)", "[cdata]" or "?unknown".
static std::string describe(const Ref<XMLParser> &p_parser) {
	const XMLParser::NodeType type = p_parser->get_node_type();
	// A text node is asked for its data, since get_node_name reports an error on text and returns
	// an empty string.
	const String content = type == XMLParser::NODE_TEXT ? p_parser->get_node_data() : p_parser->get_node_name();
	std::string text = content.utf8().get_data();
	switch (type) {
		case XMLParser::NODE_ELEMENT:
			for (int i = 0; i < p_parser->get_attribute_count(); ++i) {
				text += std::string(" ") + p_parser->get_attribute_name(i).utf8().get_data() + "='" +
						p_parser->get_attribute_value(i).utf8().get_data() + "'";
			}
			return "<" + text + (p_parser->is_empty() ? "/>" : ">");
		case XMLParser::NODE_ELEMENT_END: return "</" + text + ">";
		case XMLParser::NODE_TEXT: return "'" + text + "'";
		case XMLParser::NODE_COMMENT: return "(" + text + ")";
		case XMLParser::NODE_CDATA: return "[" + text + "]";
		// The name of such a node already begins with the question mark read from the document.
		default: return text;
	}
}

static std::string read_all(const std::string &p_document) {
	Ref<XMLParser> parser;
	parser.instance();
	EXPECT_EQ(parser->open_buffer(to_bytes(p_document)), OK);
	std::string nodes;
	while (parser->read() == OK) {
		nodes += describe(parser);
	}
	return nodes;
}

TEST(XMLParser, ReadsNodeByNode) {
	// Entities are decoded once: &amp;amp; becomes &amp;, while &#65; and &foo; stay as written.
	// Attributes keep duplicates and their order, an equals sign may be absent, and a value
	// without quotes is passed over up to the next quoted one.
	const struct {
		const char *document;
		const char *nodes;
	} cases[] = {
		{ "<?xml version=\"1.0\"?><a/>", "?xml version=\"1.0\"?<a/>" },
		{ "<a />", "<a/>" },
		{ "<a b='1'/>", "<a b='1'/>" },
		{ "<a\tx = \"1'\" y '&lt;2'\nx='3'>", "<a x='1'' y='<2' x='3'>" },
		{ "<a b=x c='y'>", "<a b='y'>" },
		{ "<>", "<>" },
		{ "<a>\n</a >", "<a></a >" },
		{ "<a>\n   </a>", "<a>'\n   '</a>" },
		{ "<a>x</a>y", "<a>'x'</a>" },
		{ "<a>a &lt;b&gt; &amp;amp; &#65; &foo; &quot;&apos;&</a>", "<a>'a <b> &amp; &#65; &foo; \"'&'</a>" },
		{ "<![CDATA[a<b]]><![CDATA[]]>", "[a<b][]" },
		{ "<!-- x --><!DOCTYPE html><!-- a > b --><b/>", "( x )(CTYPE ht)( a > b )<b/>" },
		{ "<!-- a < b --><b/>", "( a < b )<b/>" },
		{ "<!DOCTYPE d [<!ENTITY e 'f'>]>", "(CTYPE d [<!ENTITY e 'f')" },
		{ "<!><!-->", "()()" },
		{ "\xEF\xBB\xBF<a/>", "''<a/>" },
		{ "<a>\u4e2d</a>", "<a>'\u4e2d'</a>" },
		// Documents that end too early.
		{ "<![CDATA[abc", "[]" },
		{ "<![CD", "[]" },
		{ "<!-- x", "()" },
		{ "<?x", "?x" },
		{ "</a", "</a>" },
		{ "<a", "<a>" },
		{ "<a x='1' y", "< x='1'>" },
		{ "<a x='1", "<>" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(read_all(c.document), c.nodes) << c.document;
	}
}

TEST(XMLParser, MovesAbout) {
	Ref<XMLParser> parser;
	parser.instance();
	Reports reports;
	// Without a document read fails quietly, seek with a report.
	EXPECT_EQ(parser->read(), ERR_FILE_EOF);
	EXPECT_EQ(parser->seek(0), ERR_FILE_EOF);
	EXPECT_EQ(reports.take(), "XMLParser::seek: Condition \"!data\" is true. Returned: ERR_FILE_EOF");

	const std::string document = "<a x='1'><b/><c>text</c></a><d/>yz";
	parser->open_buffer(to_bytes(document));
	parser->read();
	parser->skip_section();
	EXPECT_EQ(describe(parser), "</a>");
	parser->read();
	EXPECT_EQ(describe(parser), "<d/>");
	const int64_t offset = parser->get_node_offset();
	EXPECT_EQ(offset, 28);
	// No tag follows the two characters left: read returns OK and moves the offset from 28 to 32,
	// but the node stays as it was.
	EXPECT_EQ(parser->read(), OK);
	EXPECT_EQ(describe(parser), "<d/>");
	EXPECT_EQ(parser->get_node_offset(), 32);
	EXPECT_EQ(parser->read(), ERR_FILE_EOF);
	EXPECT_EQ(parser->seek(13), OK);
	EXPECT_EQ(describe(parser), "<c>");
	EXPECT_EQ(parser->seek(-1), ERR_INVALID_PARAMETER);
	EXPECT_EQ(parser->seek(document.size()), ERR_FILE_EOF);
	reports.take();

	// Attributes stay while the tag's text is read.
	parser->open_buffer(to_bytes("<a x='1'>text</a>"));
	parser->read();
	parser->read();
	EXPECT_EQ(parser->get_attribute_count(), 1);
	EXPECT_TRUE(parser->has_attribute("x") && !parser->has_attribute("X"));
	EXPECT_TRUE(parser->get_named_attribute_value_safe("z").empty() && parser->get_node_data() == "text");
	EXPECT_EQ(reports.take(), "");
	// Each getter returns an empty string on error, so && goes on to the next and the three
	// reports come in this order.
	EXPECT_TRUE(parser->get_node_name().empty() && parser->get_attribute_value("z").empty() && parser->get_attribute_value(1).empty());
	EXPECT_EQ(reports.take(),
			"XMLParser::get_node_name: Condition \"node_type == NODE_TEXT\" is true. Returned: \"\"\n"
			"XMLParser::get_attribute_value: Condition \"idx < 0\" is true. Returned: \"\": Attribute not found: z.\n"
			"XMLParser::get_attribute_value: Index p_idx = 1 is out of bounds (attributes.size() = 1).");
	// An empty buffer is refused and the old document stays open, so the next read goes on from
	// its text to the closing tag.
	EXPECT_EQ(parser->open_buffer(Vector<uint8_t>()), ERR_INVALID_DATA);
	parser->read();
	EXPECT_EQ(describe(parser), "</a>");
}
