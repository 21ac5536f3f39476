// Approximate comparison of math values, with both texts when it fails.
#pragma once

#include "core/text/ustring.h"

#include <gtest/gtest.h>

template <typename T>
testing::AssertionResult is_near(const T &p_value, const T &p_expected) {
	if (p_expected.is_equal_approx(p_value)) {
		return testing::AssertionSuccess();
	}
	return testing::AssertionFailure() << String(p_value).utf8().get_data() << " is not " << String(p_expected).utf8().get_data();
}
