// Values as tests write them down: the type and the text form, "int 3" or "Array [1, 2]".
#pragma once

#include "core/variant/variant.h"

#include <gtest/gtest.h>
#include <string>

inline std::string describe(const Variant &p_value) {
	return (Variant::get_type_name(p_value.get_type()) + " " + String(p_value)).utf8().get_data();
}

inline void PrintTo(const Variant &p_value, std::ostream *p_stream) { *p_stream << describe(p_value); }
