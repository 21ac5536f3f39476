/*
 * Lets scripts write values as JSON text and read them back through the engine's `JSON`. Printing
 * returns the text directly, while parsing fills a `JSONParseResult`, which scripts then read
 * through the properties bound here.
 */
#include "core/bind/json_bind.h"

#include "core/formats/json.h"
#include "core/object/class_db.h"

void JSONParseResult::_bind_methods() {
	ClassDB::bind_method({ "get_error" }, &JSONParseResult::get_error);
	ClassDB::bind_method({ "get_error_string" }, &JSONParseResult::get_error_string);
	ClassDB::bind_method({ "get_error_line" }, &JSONParseResult::get_error_line);
	ClassDB::bind_method({ "get_result" }, &JSONParseResult::get_result);
	ClassDB::bind_method({ "set_error", "error" }, &JSONParseResult::set_error);
	ClassDB::bind_method({ "set_error_string", "error_string" }, &JSONParseResult::set_error_string);
	ClassDB::bind_method({ "set_error_line", "error_line" }, &JSONParseResult::set_error_line);
	ClassDB::bind_method({ "set_result", "result" }, &JSONParseResult::set_result);

	// The setters and getters named here as strings must already be bound above under the same
	// names.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "error", PROPERTY_HINT_NONE, "Error", PROPERTY_USAGE_ENUM_TYPE), "set_error", "get_error");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "error_string"), "set_error_string", "get_error_string");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "error_line"), "set_error_line", "get_error_line");
	BIND_PROPERTY(PropertyInfo(Variant::NIL, "result", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_ANY_TYPE), "set_result", "get_result");
}

String _JSON::print(const Variant &p_value, const String &p_indent, bool p_sort_keys) {
	return JSON::print(p_value, p_indent, p_sort_keys);
}

Ref<JSONParseResult> _JSON::parse(const String &p_json) {
	Ref<JSONParseResult> result;
	result.instance();
	// The parser writes straight into the fields of the new object, which works because `_JSON` is
	// its friend. A failure is returned in the same object, so callers check `error` and not for a
	// null reference.
	result->error = JSON::parse(p_json, result->result, result->error_string, result->error_line);
	if (result->error != OK) {
		PRINT_ERROR(vformat("Error parsing JSON at line %s: %s", result->error_line, result->error_string));
	}
	return result;
}

void _JSON::_bind_methods() {
	ClassDB::bind_method({ "print", "value", "indent", "sort_keys" }, &_JSON::print, "", false);
	ClassDB::bind_method({ "parse", "json" }, &_JSON::parse);
}
