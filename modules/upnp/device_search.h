// Asks the local network which devices of some kinds there are.
//
// Devices answer within the time that the question tells. Whoever goes on after that isn't waited for.
#pragma once

#include "core/containers/vector.h"
#include "core/text/ustring.h"

struct DeviceSearch {
	struct Answer {
		// Where the device describes itself.
		String url;
		// The kind as which it answers.
		String type;
	};

	// For each answer to a question; a question takes a second at least.
	int timeout_msec = 0;
	int hops = 0;
	// This machine's interface, by its name or address; empty is the system's choice.
	String interface_name;
	// 0 is any, 1 the one at which devices listen.
	int local_port = 0;
	bool use_ipv6 = false;
	// What an answer's type must have in it to be kept.
	String filter;

	// In the order in which they came, each once.
	Vector<Answer> answers;
	bool is_answered = false;

	// Asks for one kind after the other until somebody answers. False without a way to ask.
	bool run(const Vector<String> &p_types);

private:
	void _take(const String &p_text);
};
