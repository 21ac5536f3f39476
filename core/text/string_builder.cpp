/*
 * Appending only notes the pieces and their order; `build` allocates once and then merges both
 * lists of pieces by `part_order`.
 */
#include "core/text/string_builder.h"

#include <algorithm>

StringBuilder &StringBuilder::append_string(const String &p_text) {
	if (!p_text.empty()) {
		// The total stays at INT32_MAX - 1 or less, so that adding the closing zero in `build`
		// can't overflow.
		FAIL_IF_V(p_text.length() >= INT32_MAX - total_length, *this, "The text is too long.");
		parts.push_back(p_text);
		part_order.push_back(-1);
		total_length += p_text.length();
	}
	return *this;
}

StringBuilder &StringBuilder::append_cstring(const char *p_text) {
	const size_t length = strlen(p_text);
	FAIL_IF_V(length >= size_t(INT32_MAX - total_length), *this, "The text is too long.");
	cstring_parts.push_back(p_text);
	// An empty C string is noted with length 0, as `build` must still step past its pointer.
	part_order.push_back(int(length));
	total_length += int(length);
	return *this;
}

String StringBuilder::build() const {
	String text;
	// No pieces and a failed allocation both give an empty text.
	if (total_length == 0 || text.resize(total_length + 1) != OK) {
		return String();
	}
	CharType *unit = text.ptrw();
	const String *part = parts.begin();
	const char *const *cstring = cstring_parts.begin();
	for (int length : part_order) {
		if (length < 0) {
			unit = std::copy_n(part->c_str(), part->length(), unit);
			++part;
		} else {
			unit = std::copy_n(reinterpret_cast<const signed char *>(*cstring), length, unit);
			++cstring;
		}
	}
	*unit = 0;
	return text;
}
