// get_stylebox("normal"_name): a `StringName` that is made at the first call, so that no later one searches for the name.
#pragma once

#include "core/text/string_name.h"

#include <algorithm>

template <size_t N>
struct NameText {
	char text[N];
	constexpr NameText(const char (&p_text)[N]) { std::copy_n(p_text, N, text); }
};

template <NameText T>
const StringName &operator""_name() {
	static const StringName name = StringName::create_static(T.text);
	return name;
}
