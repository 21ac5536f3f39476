// What scripts know as `JSON`. There is one, which the core makes; its calls keep no state and may run on any thread.
#pragma once

#include "core/object/reference.h"

// What came of a text, whether it could be parsed or not.
class JSONParseResult : public Reference {
	OBJECT_CLASS(JSONParseResult, Reference);

	friend class _JSON;

	Error error = OK;
	String error_string;
	// Counted from 0; -1 before anything was parsed.
	int error_line = -1;
	Variant result;

protected:
	static void _bind_methods();

public:
	void set_error(Error p_error) { error = p_error; }
	Error get_error() const { return error; }
	void set_error_string(const String &p_error_string) { error_string = p_error_string; }
	String get_error_string() const { return error_string; }
	void set_error_line(int p_error_line) { error_line = p_error_line; }
	int get_error_line() const { return error_line; }
	void set_result(const Variant &p_result) { result = p_result; }
	Variant get_result() const { return result; }
};

class _JSON : public Object {
	OBJECT_CLASS(_JSON, Object);

protected:
	static void _bind_methods();

public:
	String print(const Variant &p_value, const String &p_indent = "", bool p_sort_keys = false);
	Ref<JSONParseResult> parse(const String &p_json);
};
