// JSON text into values and back.
//
// Every number becomes a real. The reader also takes a comma before a closing bracket, any control character as a blank, and
// whatever follows the first value; the writer gives reals the fewest digits that read back the same and makes every key a string. Both
// may run on any thread.
#pragma once

#include "core/variant/variant.h"

class JSON {
public:
	// On failure the value stays as it was. Lines count from 0.
	static Error parse(const String &p_text, Variant &r_value, String &r_error_text, int &r_error_line);
	// With an indent every entry gets a line of its own. Keys come in the dictionary's order unless they are sorted.
	static String print(const Variant &p_value, const String &p_indent = String(), bool p_sort_keys = false);
};
