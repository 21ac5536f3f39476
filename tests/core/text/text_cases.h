// Tables of texts and what an operation makes of them. Literals here are UTF-8.
#pragma once

#include "core/text/ustring.h"

#include <gtest/gtest.h>
#include <string>

inline std::string plain(const String &p_text) { return p_text.utf8().get_data(); }

// "a|b|" for "a", "b" and an empty piece.
inline std::string plain(const Vector<String> &p_texts) {
	std::string joined;
	for (const String &text : p_texts) {
		joined += (&text == p_texts.begin() ? "" : "|") + plain(text);
	}
	return p_texts.empty() ? "(none)" : joined;
}

struct TextCase {
	const char *text;
	const char *expected;
};

// Calls the operation with each text.
template <typename F>
void expect_texts(std::initializer_list<TextCase> p_cases, F p_operation) {
	for (const TextCase &c : p_cases) {
		EXPECT_EQ(plain(p_operation(String::utf8(c.text))), c.expected) << "for \"" << c.text << '"';
	}
}

// Every text in the first list passes the test, every one in the second fails it.
template <typename F>
void expect_told_apart(std::initializer_list<const char *> p_good, std::initializer_list<const char *> p_bad, F p_test) {
	for (const char *text : p_good) {
		EXPECT_TRUE(p_test(String::utf8(text))) << text;
	}
	for (const char *text : p_bad) {
		EXPECT_FALSE(p_test(String::utf8(text))) << text;
	}
}
