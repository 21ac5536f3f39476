/*
 * Whatever parses as JSON must still parse after being printed, both plainly and with indentation.
 */
#include "core/formats/json.h"

#include "tests/fuzz/fuzz.h"

void make_seeds() {
	add_seed("{\"a\": [1, -2.5e3, true, null], \"b\": {\"c\": \"\\u0041\\n\"}, }");
	add_seed("[[], {}, \"\", 0.1234567, -1e999, false,]");
}

void read_input(const uint8_t *p_data, int p_size) {
	Variant value;
	String error_text;
	int error_line;
	if (JSON::parse(widen_input(p_data, p_size), value, error_text, error_line) != OK) {
		return;
	}
	// This replaces `value`, so the next line prints what was read back.
	expect(JSON::parse(JSON::print(value), value, error_text, error_line) == OK);
	expect(JSON::parse(JSON::print(value, "\t", true), value, error_text, error_line) == OK);
}
