// Tells where the program crashed: a backtrace with names and lines on standard error. Then the main loop hears of it, and the
// program ends as it would have without us.
#pragma once

#include "core/text/ustring.h"

// The switch that the platform holds, and what it has to say.
class CrashGuard {
	bool disabled = false;
	// In UTF-8 beforehand: in a crash nothing can be relied on, memory least of all.
	CharString message;

public:
	void disable() { disabled = true; }
	bool is_disabled() const { return disabled; }
	// Follows on the first line of the backtrace.
	void set_message(const String &p_message) { message = p_message.utf8(); }
	const char *get_message() const { return message.get_data(); }

	// For the whole process, until it ends. The guard must live as long; called on the main thread.
	void install() const;
};
