/*
 * Walks a cursor through a zero-terminated copy of the document and takes one node from it at a
 * time. `open` and `open_buffer` both end in `_set_document`, which has to succeed before `read`
 * can yield a node. `read` calls `_parse_node`, which hands out the text before a '<', or else
 * chooses a parser by the character behind it. The parsers leave their results in shared fields,
 * which the getters only look at. No search goes past the final zero, so damaged input ends there
 * at the latest.
 */
#include "core/formats/xml_parser.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/text/text_buffer.h"

static constexpr bool is_blank(char p_char) { return p_char == ' ' || p_char == '\t' || p_char == '\n' || p_char == '\r'; }

static String decode(const char *p_from, const char *p_to) { return String::utf8(p_from, int(p_to - p_from)); }

// What was put in is not looked at again, so "&amp;lt;" becomes "&lt;" and not '<'. An ampersand
// that starts none of the five is kept: "&#65;" stays as it is.
static String _replace_entities(const String &p_text) {
	static constexpr struct {
		const char *text;
		CharType character;
	} ENTITIES[] = { { "&amp;", '&' }, { "&lt;", '<' }, { "&gt;", '>' }, { "&quot;", '"' }, { "&apos;", '\'' } };

	int pos = p_text.find_char('&');
	if (pos < 0) {
		return p_text;
	}
	const CharType *units = p_text.c_str();
	TextBuffer replaced;
	replaced.append(units, pos);
	while (pos < p_text.length()) {
		CharType unit = units[pos];
		int used = 1;
		if (unit == '&') {
			for (const auto &entity : ENTITIES) {
				// The final zero of the text differs from every entity.
				int matched = 0;
				while (entity.text[matched] && units[pos + matched] == CharType(entity.text[matched])) {
					++matched;
				}
				if (!entity.text[matched]) {
					unit = entity.character;
					used = matched;
					break;
				}
			}
		}
		replaced.append(unit);
		pos += used;
	}
	return replaced.take();
}

// Moves to the next such character, or to the end of the document.
void XMLParser::_skip_to(char p_char) {
	while (*cursor && *cursor != p_char) {
		++cursor;
	}
}

// The text before the next such character, which is passed over.
String XMLParser::_take_up_to(char p_char) {
	const char *start = cursor;
	_skip_to(p_char);
	const String text = decode(start, cursor);
	cursor += *cursor != 0;
	return text;
}

void XMLParser::_parse_node() {
	const char *start = cursor;
	node_offset = start - data;
	_skip_to('<');
	if (!*cursor) {
		return;
	}
	// Three blank bytes or more do make a text node: "\n\t" before a tag is dropped, "\n\t\t" is
	// handed out. The cursor stays on the '<', so the next read finds no text before it and goes
	// on to the tag.
	if (cursor - start >= 3 || !std::all_of(start, cursor, is_blank)) {
		node_type = NODE_TEXT;
		node_name = _replace_entities(decode(start, cursor));
		return;
	}

	++cursor;
	switch (*cursor) {
		case '/': _parse_closing_tag(); break;
		case '?':
			node_type = NODE_UNKNOWN;
			node_name = _take_up_to('>');
			break;
		case '!':
			if (cursor[1] == '[') {
				_parse_cdata();
			} else {
				_parse_comment();
			}
			break;
		default: _parse_opening_tag(); break;
	}
}

void XMLParser::_parse_closing_tag() {
	node_type = NODE_ELEMENT_END;
	node_empty = false;
	attributes.clear();
	++cursor;
	node_name = _take_up_to('>');
}

void XMLParser::_parse_cdata() {
	node_type = NODE_CDATA;
	for (size_t i = 0; i < strlen("![CDATA["); ++i) {
		if (!*cursor) {
			return;
		}
		++cursor;
	}
	const char *end = strstr(cursor, "]]>");
	// The content is taken as it stands, entities included. Without an end mark the name is empty
	// and the cursor goes to the final zero.
	node_name = end ? decode(cursor, end) : String();
	cursor = end ? end + strlen("]]>") : cursor + strlen(cursor);
}

// Declarations are told as comments, too; they end where the angle brackets inside them are balanced.
void XMLParser::_parse_comment() {
	node_type = NODE_COMMENT;
	const char *start = ++cursor;
	if (start[0] == '-' && start[1] == '-') {
		const char *end = strstr(start, "-->");
		// For "<!-- a -->" the end lies five characters after `start`, and the name is " a ". In
		// "<!-->" and "<!--->" the end mark overlaps the opening dashes, so the name is empty.
		node_name = end > start + 2 ? decode(start + 2, end) : String();
		cursor = end ? end + strlen("-->") : cursor + strlen(cursor);
		return;
	}
	// The '<' of the declaration itself is already passed, hence the 1. "<!DOCTYPE a [<!ELEMENT
	// b>]>" goes to 2 at the inner '<', back to 1 at the inner '>', and ends with 0 at the last
	// one.
	for (int64_t depth = 1; *cursor; ++cursor) {
		depth += *cursor == '<' ? 1 : *cursor == '>' ? -1 : 0;
		if (depth == 0) {
			node_name = cursor - start >= 4 ? decode(start + 2, cursor - 2) : String();
			++cursor;
			return;
		}
	}
	node_name = String();
}

void XMLParser::_parse_opening_tag() {
	node_type = NODE_ELEMENT;
	node_empty = false;
	attributes.clear();

	const char *start = cursor;
	// A slash does not end the name: "<br/>" is first taken as "br/", and the check after the
	// attributes cuts the slash off. In "<br />" the loop below meets the slash instead.
	while (*cursor && *cursor != '>' && !is_blank(*cursor)) {
		++cursor;
	}
	const char *end = cursor;
	while (*cursor && *cursor != '>') {
		if (*cursor == '/') {
			node_empty = true;
			++cursor;
			break;
		}
		if (is_blank(*cursor)) {
			++cursor;
		} else if (!_parse_attribute()) {
			return;
		}
	}
	if (end > start && end[-1] == '/') {
		node_empty = true;
		--end;
	}
	node_name = decode(start, end);
	cursor += *cursor != 0;
}

// Everything between the name and the first quote is passed over. False when the document ends inside.
bool XMLParser::_parse_attribute() {
	const char *name = cursor;
	while (*cursor && *cursor != '=' && !is_blank(*cursor)) {
		++cursor;
	}
	const char *name_end = cursor;
	while (*cursor && *cursor != '"' && *cursor != '\'') {
		++cursor;
	}
	if (!*cursor) {
		return false;
	}
	// The value ends at the same kind of quote, so it may hold the other kind. Entities are
	// replaced only after the end is found; a "&quot;" inside therefore doesn't close it.
	const char quote = *cursor++;
	const char *value = cursor;
	_skip_to(quote);
	if (!*cursor) {
		return false;
	}
	attributes.push_back({ decode(name, name_end), _replace_entities(decode(value, cursor)) });
	++cursor;
	return true;
}

// The end is also reported before a document is set, and when the cursor is at a zero byte or at
// the document's last byte.
Error XMLParser::read() {
	if (_is_at_end()) {
		return ERR_FILE_EOF;
	}
	_parse_node();
	return OK;
}

void XMLParser::skip_section() {
	if (node_empty) {
		return;
	}
	// In "<a><b/><b></b></a>", started on "<a>", the count stays 1 at "<b/>", goes to 2 and back
	// to 1 at the next pair, and ends with 0 on "</a>", which is then the current node. Names are
	// not compared.
	for (int64_t open_tags = 1; open_tags > 0 && read() == OK;) {
		if (node_type == NODE_ELEMENT && !node_empty) {
			++open_tags;
		} else if (node_type == NODE_ELEMENT_END) {
			--open_tags;
		}
	}
}

Error XMLParser::seek(int64_t p_pos) {
	FAIL_IF_V(!data, ERR_FILE_EOF);
	FAIL_IF_V(p_pos < 0, ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_pos >= length, ERR_FILE_EOF);
	cursor = data + p_pos;
	return read();
}

String XMLParser::get_node_name() const {
	FAIL_IF_V(node_type == NODE_TEXT, "");
	return node_name;
}

String XMLParser::get_node_data() const {
	FAIL_IF_V(node_type != NODE_TEXT, "");
	return node_name;
}

String XMLParser::get_attribute_name(int p_idx) const {
	FAIL_INDEX_V(p_idx, attributes.size(), "");
	return attributes[p_idx].name;
}

String XMLParser::get_attribute_value(int p_idx) const {
	FAIL_INDEX_V(p_idx, attributes.size(), "");
	return attributes[p_idx].value;
}

// The first of several attributes with the same name wins; -1 if there is none.
int XMLParser::_find_attribute(const String &p_name) const {
	for (uint32_t i = 0; i < attributes.size(); ++i) {
		if (attributes[i].name == p_name) {
			return int(i);
		}
	}
	return -1;
}

String XMLParser::get_attribute_value(const String &p_name) const {
	const int idx = _find_attribute(p_name);
	FAIL_IF_V(idx < 0, "", "Attribute not found: " + p_name + ".");
	return attributes[idx].value;
}

String XMLParser::get_named_attribute_value_safe(const String &p_name) const {
	const int idx = _find_attribute(p_name);
	return idx < 0 ? String() : attributes[idx].value;
}

Error XMLParser::open(const String &p_path) {
	Error err;
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &err);
	FAIL_IF_V(err != OK, err, "Cannot open file '" + p_path + "'.");
	length = file->get_len();
	FAIL_IF_V(length < 1, ERR_FILE_CORRUPT);

	Vector<uint8_t> bytes;
	// The bytes and the final zero together must fit an int, so INT32_MAX - 1 bytes are the most.
	if (length >= INT32_MAX || bytes.resize(int(length)) != OK || file->get_buffer(bytes.ptrw(), int(length)) != length) {
		// With 0 here `read` reports the end, though `data` and `cursor` may still be those of an
		// earlier document.
		length = 0;
		FAIL_NOW_V(ERR_FILE_CANT_READ, "Cannot read file '" + p_path + "'.");
	}
	return _set_document(bytes);
}

Error XMLParser::open_buffer(const Vector<uint8_t> &p_buffer) {
	FAIL_IF_V(p_buffer.size() == 0, ERR_INVALID_DATA);
	return _set_document(p_buffer);
}

Error XMLParser::_set_document(Vector<uint8_t> p_bytes) {
	length = 0;
	buffer = std::move(p_bytes);
	FAIL_IF_V(buffer.push_back(0), ERR_OUT_OF_MEMORY);
	length = buffer.size() - 1;
	// Taken only now, since `push_back` may move the bytes. `length` doesn't count the zero.
	data = cursor = reinterpret_cast<const char *>(buffer.ptr());
	return OK;
}

void XMLParser::_bind_methods() {
	ClassDB::bind_method({ "read" }, &XMLParser::read);
	ClassDB::bind_method({ "get_node_type" }, &XMLParser::get_node_type);
	ClassDB::bind_method({ "get_node_name" }, &XMLParser::get_node_name);
	ClassDB::bind_method({ "get_node_data" }, &XMLParser::get_node_data);
	ClassDB::bind_method({ "get_node_offset" }, &XMLParser::get_node_offset);
	ClassDB::bind_method({ "get_attribute_count" }, &XMLParser::get_attribute_count);
	ClassDB::bind_method({ "get_attribute_name", "idx" }, &XMLParser::get_attribute_name);
	ClassDB::bind_method({ "get_attribute_value", "idx" }, static_cast<String (XMLParser::*)(int) const>(&XMLParser::get_attribute_value));
	ClassDB::bind_method({ "has_attribute", "name" }, &XMLParser::has_attribute);
	ClassDB::bind_method({ "get_named_attribute_value", "name" },
			static_cast<String (XMLParser::*)(const String &) const>(&XMLParser::get_attribute_value));
	ClassDB::bind_method({ "get_named_attribute_value_safe", "name" }, &XMLParser::get_named_attribute_value_safe);
	ClassDB::bind_method({ "is_empty" }, &XMLParser::is_empty);
	ClassDB::bind_method({ "get_current_line" }, &XMLParser::get_current_line);
	ClassDB::bind_method({ "skip_section" }, &XMLParser::skip_section);
	ClassDB::bind_method({ "seek", "position" }, &XMLParser::seek);
	ClassDB::bind_method({ "open", "file" }, &XMLParser::open);
	ClassDB::bind_method({ "open_buffer", "buffer" }, &XMLParser::open_buffer);

	BIND_ENUM_CONSTANT(NODE_NONE);
	BIND_ENUM_CONSTANT(NODE_ELEMENT);
	BIND_ENUM_CONSTANT(NODE_ELEMENT_END);
	BIND_ENUM_CONSTANT(NODE_TEXT);
	BIND_ENUM_CONSTANT(NODE_COMMENT);
	BIND_ENUM_CONSTANT(NODE_CDATA);
	BIND_ENUM_CONSTANT(NODE_UNKNOWN);
}
