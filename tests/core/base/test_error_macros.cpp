/*
 * Makes checks fail on purpose and compares the reports and return values with the expected ones.
 * Reports gathers the text, and take() hands over what came since the last take, so each
 * expectation sees only its own failures. The later tests cover the limit on repeated reports and
 * the chain of handlers.
 */
#include "core/base/peer_reports.h"
#include "core/containers/list.h"
#include "core/text/ustring.h"
#include "tests/reports.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

struct Checker {
	static int check(int p_id) {
		// Stands before the index check, which would also refuse -5 but return -2.
		FAIL_IF_V(p_id < 0, -1, "Negative.");
		FAIL_INDEX_V(p_id, 3, -2);
		return p_id;
	}
	template <typename T>
	T operator()(T *p_pointer) const {
		FAIL_NULL_V(p_pointer, T());
		return *p_pointer;
	}
	static int count(const List<int> &p_numbers) {
		int count = 0;
		for (const int number : p_numbers) {
			CONTINUE_IF(number == 0);
			// The message may be a String built on the spot, not just a literal.
			BREAK_IF(number > 9, String("Too ") + "big");
			++count;
		}
		return count;
	}
};

}

TEST(ErrorMacros, ReportTheirOwnText) {
	Reports reports;
	EXPECT_EQ(Checker::check(-5), -1);
	EXPECT_EQ(reports.take(), "{anonymous}::Checker::check: Condition \"p_id < 0\" is true. Returned: -1: Negative.");
	EXPECT_EQ(Checker::check(3), -2);
	EXPECT_EQ(reports.take(), "{anonymous}::Checker::check: Index p_id = 3 is out of bounds (3 = 3).");
	EXPECT_EQ(Checker()(static_cast<int *>(nullptr)), 0);
	EXPECT_EQ(reports.take(), "{anonymous}::Checker::operator(): Parameter \"p_pointer\" is null.");

	List<int> numbers;
	for (const int number : { 1, 0, 2, 10, 3 }) {
		numbers.push_back(number);
	}
	// 1 and 2 count, 0 is skipped, and 10 ends the loop before 3 is seen.
	EXPECT_EQ(Checker::count(numbers), 2);
	EXPECT_EQ(reports.take(),
			"{anonymous}::Checker::count: Condition \"number == 0\" is true. Continuing.\n"
			"{anonymous}::Checker::count: Condition \"number > 9\" is true. Breaking.: Too big");
}

TEST(ErrorMacros, PeersCantFillTheLog) {
	const Silence silence;
	Reports reports;
	const auto count_lines = [&reports](auto p_report) {
		for (int i = 0; i < 1000; ++i) {
			p_report();
		}
		const std::string text = reports.take();
		// Newlines only stand between reports, hence the one more; without the test for empty
		// text, silence would count as one line.
		return text.empty() ? 0 : std::count(text.begin(), text.end(), '\n') + 1;
	};
	const auto fail = [] { PRINT_ERROR("Nonsense."); };
	{
		// Limits reports for as long as it lives; after the block all 1000 come through again.
		const PeerReports about_peer;
		const int64_t told = count_lines(fail);
		EXPECT_GE(told, 20);
		EXPECT_LE(told, 200);
		// Each place counts for itself.
		EXPECT_GE(count_lines([] { PRINT_ERROR("Something else."); }), 20);
	}
	EXPECT_EQ(count_lines(fail), 1000);
}

TEST(ErrorMacros, TheLastHandlerIsCalledFirst) {
	// Static, so that the handler needs no capture and can become a plain function pointer.
	static std::string calls;
	const auto handler = [](void *p_userdata, const char *, const char *, int, const char *, const char *, ErrorType, bool) {
		calls += static_cast<const char *>(p_userdata);
	};
	ErrorHandlerList a{ handler, const_cast<char *>("a") };
	ErrorHandlerList b{ handler, const_cast<char *>("b") };
	add_error_handler(&a);
	add_error_handler(&b);
	PRINT_WARNING("Both.");
	remove_error_handler(&b);
	// Removing a handler that is already gone must leave the other in place.
	remove_error_handler(&b);
	PRINT_WARNING("One.");
	remove_error_handler(&a);
	// "Both." reaches b and then a, "One." only a.
	EXPECT_EQ(calls, "baa");
}
