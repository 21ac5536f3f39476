// Assembles one long text from many pieces and copies each character once, when the text is built.
#pragma once

#include "core/text/ustring.h"

class StringBuilder {
	int total_length = 0;
	Vector<String> parts;
	Vector<const char *> cstring_parts;
	// For every piece in order: the length of the next C string, or -1 for the next `String`.
	Vector<int> part_order;

public:
	StringBuilder &append_string(const String &p_text);
	// The text is not copied: it has to live, unchanged, until the last `build`.
	StringBuilder &append_cstring(const char *p_text);

	// More can be added afterwards.
	String build() const;
};
