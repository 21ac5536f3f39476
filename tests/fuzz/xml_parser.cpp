/*
 * Feeds arbitrary bytes to the XML parser and reads node after node until it returns something
 * other than OK, looking up each attribute's value by its name. Offsets must grow strictly, which
 * also rules out endless loops.
 */
#include "core/formats/xml_parser.h"

#include "tests/fuzz/fuzz.h"

void make_seeds() {
	add_seed("<?xml version=\"1.0\"?><!-- x --><a b='1' c=\"&lt;\">text &amp; more<b/><![CDATA[d]]></a> ");
	add_seed("<!DOCTYPE d [<!ENTITY e 'f'>]><a><b></b></a>");
}

void read_input(const uint8_t *p_data, int p_size) {
	Vector<uint8_t> bytes;
	bytes.resize(p_size);
	std::copy_n(p_data, p_size, bytes.ptrw());
	Ref<XMLParser> parser;
	parser.instance();
	if (parser->open_buffer(bytes) != OK) {
		return;
	}
	int64_t last_offset = -1;
	while (parser->read() == OK) {
		// Every step leads on.
		expect(parser->get_node_offset() > last_offset);
		last_offset = parser->get_node_offset();
		for (int i = 0; i < parser->get_attribute_count(); ++i) {
			parser->get_attribute_value(parser->get_attribute_name(i));
		}
	}
	parser->seek(0);
	parser->skip_section();
}
