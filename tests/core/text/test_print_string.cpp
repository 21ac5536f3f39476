// Lines for people, and who listens to them.
#include "core/text/print_string.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// Joins the handlers on construction but does not leave them on destruction, so it must be removed
// by hand before it goes out of scope.
struct Listener : PrintHandler {
	std::string &heard;
	char name;
	Listener *to_remove = nullptr;

	Listener(std::string &r_heard, char p_name) : heard(r_heard), name(p_name) {
		callback = [](void *p_self, const String &p_text, bool p_error) {
			Listener *self = static_cast<Listener *>(p_self);
			self->heard += std::string(1, self->name) + (p_error ? "!" : ":") + p_text.utf8().get_data() + " ";
			// Cleared before anything is printed, because the nested line reaches this callback
			// again and would otherwise repeat the removal.
			if (Listener *removed = std::exchange(self->to_remove, nullptr)) {
				remove_print_handler(removed);
				// A walk that read next from a removed handler after its callback would now end
				// early and miss a.
				removed->next = nullptr;
				print_line("nested");
			}
		};
		user_data = this;
		add_print_handler(this);
	}
};

TEST(PrintString, HandlersHearEveryLine) {
	std::string heard;
	Listener a(heard, 'a'), b(heard, 'b'), c(heard, 'c');
	print_line("one");
	EXPECT_EQ(std::exchange(heard, ""), "c:one b:one a:one ");
	print_error("");
	EXPECT_EQ(std::exchange(heard, ""), "c! b! a! ");
	print_verbose("quiet");
	print_line_enabled = false;
	print_line("off");
	print_line_enabled = true;
	EXPECT_EQ(heard, "");

	// One that is next in the walk goes, and then one that removes itself.
	c.to_remove = &b;
	print_line("two");
	// The newest handler hears first. The nested line runs to its end inside c's callback, and
	// then the outer walk skips b and goes on to a.
	EXPECT_EQ(std::exchange(heard, ""), "c:two c:nested a:nested a:two ");
	c.to_remove = &c;
	print_line("three");
	EXPECT_EQ(std::exchange(heard, ""), "c:three a:nested a:three ");

	remove_print_handler(&a);
	Reports reports;
	remove_print_handler(&a);
	EXPECT_EQ(reports.take(), "remove_print_handler: Condition \"l == 0\" is true.");
}
