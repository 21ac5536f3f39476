// Hands out an XML document one node at a time:
//
//	Ref<XMLParser> parser; parser.instance(); parser->open("res://menu.xml");
//	while (parser->read() == OK) {
//		if (parser->get_node_type() == XMLParser::NODE_ELEMENT) ... parser->get_node_name() ...
//	}
//
// It checks nothing: not whether tags match, nor what a document may hold; damage only makes odd nodes. What it says of a node
// lasts until the next `read`; the attributes are those of the last tag, also while a text or a comment is read. Texts come with
// the five predefined entities replaced. Blank text of less than three bytes between tags is no node.
#pragma once

#include "core/containers/local_vector.h"
#include "core/object/reference.h"

class XMLParser : public Reference {
	OBJECT_CLASS(XMLParser, Reference);

public:
	enum NodeType : int {
		NODE_NONE,
		NODE_ELEMENT,
		NODE_ELEMENT_END,
		NODE_TEXT,
		// "<!" and whatever follows it: declarations, too. Its first and last two characters are cut off.
		NODE_COMMENT,
		NODE_CDATA,
		// "<?", up to the next ">".
		NODE_UNKNOWN,
	};

private:
	struct Attribute {
		String name;
		String value;
	};

	// The document and a final zero, where every search ends.
	Vector<uint8_t> buffer;
	const char *data = nullptr;
	const char *cursor = nullptr;
	int64_t length = 0;

	String node_name;
	bool node_empty = false;
	NodeType node_type = NODE_NONE;
	int64_t node_offset = 0;
	LocalVector<Attribute> attributes;

	Error _set_document(Vector<uint8_t> p_bytes);
	bool _is_at_end() const { return !cursor || cursor - data >= length - 1 || *cursor == 0; }
	void _skip_to(char p_char);
	String _take_up_to(char p_char);
	void _parse_node();
	void _parse_closing_tag();
	void _parse_cdata();
	void _parse_comment();
	void _parse_opening_tag();
	bool _parse_attribute();
	int _find_attribute(const String &p_name) const;

protected:
	static void _bind_methods();

public:
	Error open(const String &p_path);
	// Keeps a copy.
	Error open_buffer(const Vector<uint8_t> &p_buffer);

	// ERR_FILE_EOF at the end.
	Error read();
	NodeType get_node_type() { return node_type; }
	// Of anything but text: a tag's name, or the content of a comment, a CDATA section or a "<?" section.
	String get_node_name() const;
	// Of text.
	String get_node_data() const;
	// In bytes; `seek` goes back there.
	int64_t get_node_offset() const { return node_offset; }
	int get_attribute_count() const { return int(attributes.size()); }
	String get_attribute_name(int p_idx) const;
	String get_attribute_value(int p_idx) const;
	bool has_attribute(const String &p_name) const { return _find_attribute(p_name) >= 0; }
	String get_attribute_value(const String &p_name) const;
	// Empty when there is none, without a report.
	String get_named_attribute_value_safe(const String &p_name) const;
	// Whether the last tag closed itself.
	bool is_empty() const { return node_empty; }
	// Lines are not counted.
	int get_current_line() const { return 0; }

	// From an opening tag to the closing tag that matches it by count.
	void skip_section();
	// Reads the node at that place.
	Error seek(int64_t p_pos);
};
